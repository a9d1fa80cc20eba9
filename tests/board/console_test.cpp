// What an operator sees at the command line of the real program.
#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <future>
#include <list>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "board/console/consoles.h"
#include "board/console/door.h"
#include "board/console/link.h"
#include "file/startup/point_base.h"
#include "session/session.h"
#include "tests/fixture/board.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/model.h"
#include "tests/fixture/terminal.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// These tests start the real program on the folder that the fixture has prepared. Each RunProgram
// is a run of its own, so what a later one shows has come through the files in the folder or from
// a board still running there.
class Console : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        home = Real("home/");
        // The fixture's own board has to end first, because the program is to run a board on the
        // same folder.
        ShutDown();
    }
    std::string home;
};

TEST_F(Console, ACheckpointHasOneNumberEverywhere)
{
    // Three commits give the checkpoints 1000000001 to 1000000003. The second run must find them
    // under the same numbers in the list, in the history and in a rollback: number 2 is the change
    // to 2002, one step back from 2003 gives 2002, and number 1 gives 2001.
    RunProgram(folder, "port port1 mtu 2001\ncommit\nport port1 mtu 2002\ncommit\nport port1 mtu 2003\ncommit");
    const std::string shown = RunProgram(folder, "display checkpoints\ndisplay history 1000000002\n"
                                                 "rollback last 1\ndisplay\nrollback 1000000001\ndisplay");
    EXPECT_THAT(shown, HasSubstr("\n1000000003 "));
    EXPECT_THAT(shown, Not(HasSubstr("1000000004"))) << "a start with the same configuration adds none";
    EXPECT_THAT(shown, testing::EndsWith("port port1 mtu 2002\n"
                                         "port port0 mtu 1500\nport port1 mtu 2002\n"
                                         "port port0 mtu 1500\nport port1 mtu 2001\n"));
}

TEST_F(Console, SaysWhyThereIsNoBoard)
{
    EXPECT_THAT(RunProgram(folder + "/new", "", "--like " + folder + "/nothing"),
                HasSubstr("there is no board in " + folder + "/nothing"));
    EXPECT_FALSE(std::filesystem::exists(folder + "/nothing"));
    EXPECT_THAT(RunProgram(folder, "", "--stanby"), HasSubstr("--stanby is no option"));
    std::filesystem::remove(folder + "/board.lock");
    std::filesystem::create_directory(folder + "/board.lock"); // as on a disk that takes no writes: it cannot be opened
    EXPECT_THAT(RunProgram(folder, ""), HasSubstr("no board can run in " + folder + ": Is a directory"));
}

TEST_F(Console, EndsWithItsTerminalThoughThereAreChanges)
{
    AtTerminal operators(folder);
    operators.ShownUntil("> ");
    operators.Type("port port1 descr a\r");
    // The star in the prompt stands for changes that are not committed.
    operators.ShownUntil("\n*> ");
    EXPECT_TRUE(operators.EndsWithTerminal());
    AtTerminal next(folder); // the board goes on
    // The second terminal reaches the board that the first one has left behind. Its greeting also
    // lists the changes that were lost with the first.
    EXPECT_THAT(next.ShownUntil("> "),
                testing::AllOf(HasSubstr("runs already"), HasSubstr("changes were not committed:\r\nport port1")));
    // Without this the board would outlive the test.
    next.Type("shutdown\r");
    next.ShownUntil("ended");
}

TEST_F(Console, KeepsTheLineWhenTheWindowChangesAndTheQuestionMarksOfAPastedOne)
{
    AtTerminal operators(folder);
    operators.ShownUntil("> ");
    operators.Type("port port1 descr a\r");
    operators.ShownUntil("\n*> ");
    // No return is typed, so the window changes in the middle of a line. The missing "22" follows
    // after both changes, and the 2222 shown later proves that nothing of the line was lost.
    operators.Type("port port1 mtu 22");
    operators.ShownUntil("22");
    for (const unsigned short columns : {60, 70}) {
        // Each new width must draw the line once more. The pattern allows no star between a
        // carriage return and the prompt, so the line is not drawn behind the remains of another
        // one.
        operators.Resize(columns);
        EXPECT_THAT(operators.ShownUntil("*> port port1 mtu 22"), testing::ContainsRegex("\r[^*]*\\*> port"))
            << "in its own place";
    }
    operators.Type("22\r");
    operators.ShownUntil("\n*> ");
    // With 90 letters the line is wider than the 70 columns of the last change and takes more than
    // one row. The help and the new prompt must come below all of them.
    operators.Type("port port1 descr \"" + std::string(90, 'a') + "\" ");
    operators.ShownUntil("a\" ");
    operators.Type("?");
    EXPECT_THAT(operators.ShownUntil("*> port"), testing::EndsWith("\r\n*> port")) << "not over the help";
    operators.Type("\x03");
    operators.ShownUntil("*> ");
    // Sent in one go, as a paste arrives, so the question mark must stay part of the text and not
    // call for help. Tab completes the name together with its closing quotation mark. Home, a word
    // to the right and Delete take out the blank behind "port", and the blank typed next puts it
    // back: the line is right only if all these keys are understood.
    operators.Type("port \"my port\"\rport \"my p\tdescr ready?" // Tab; Home, Ctrl and an arrow, Delete
                   "\x1b[1~\x1b[1;5C\x1b[3~ \rchanges\r");
    EXPECT_THAT(operators.ShownUntil("port port1 mtu 2222 descr a\r\n*> "),
                HasSubstr("\nport \"my port\" descr \"ready?\"\r\n"));
    operators.Type("discard\r");
    operators.ShownUntil("> ");
    operators.Type("shutdown\r");
    EXPECT_THAT(operators.ShownUntil("ended"), HasSubstr("The board ends")) << "and the terminal with it";
}

TEST_F(Console, GivesALineUpThoughItsHelpIsStillOnItsWay)
{
    // Here the test plays the board: it listens in the folder, so the program at the terminal
    // connects to it, and it decides when the help is sent.
    const board::Link door = board::Link::Listen(folder);
    AtTerminal operators(folder);
    const board::Link terminal = door.Accept();
    terminal.Send(board::Packet::PROMPT, "> ");
    operators.Type("port ?");
    board::Packet kind = board::Packet::HELLO;
    // Whatever the program sends first is passed over until its request for choices has come.
    for (std::string text; kind != board::Packet::CHOICES;)
        ASSERT_TRUE(terminal.Receive(kind, text));
    operators.Type("\x03");
    usleep(50000); // so it comes first
    terminal.Send(board::Packet::CHOICES, "port0\t");
    // The board has sent one prompt, so the second one on the screen is the program's own. The
    // choices that came too late must not appear between the two.
    constexpr char NEXT_LINE[] = "> port \r\n\x1b[J> ";
    EXPECT_THAT(operators.ShownUntil(NEXT_LINE), testing::EndsWith(NEXT_LINE));
}

TEST_F(Console, ShowsNoSecretAndSavesUnderNoBadName)
{
    const std::string longName = std::string(130, 'x') + ".cfg";
    const std::string shown =
        RunProgram(folder, "saveserver 1 0 address 127.0.0.1 password hush\nchanges\ncommit\ndisplay history\n"
                           "display board\nsave ../data/x.zip\nsave x.txt\nsave " +
                               longName);
    // The password has four letters and is shown as six stars, so its length is not told either.
    // It is looked for in three places: the changes, the history and the whole board.
    EXPECT_THAT(shown, testing::ContainsRegex("password \\*{6}.*password \\*{6}.*password \\*{6}"));
    EXPECT_THAT(shown, Not(HasSubstr("hush")));
    // The first name would lead out of the folder, the second has a wrong ending and the third has
    // 134 characters.
    for (const std::string &name : {std::string("../data/x.zip"), std::string("x.txt"), longName})
        EXPECT_FALSE(std::filesystem::exists(home + name)) << name;
}

TEST_F(Console, SaysInWordsWhyItRefuses)
{
    const std::string upgrade = UpgradeTo(NextProduct());
    // The cases run in this order on one folder, and what a case commits is there for those behind
    // it. The first one needs a board without any commit, so it has to stay at the top.
    const struct {
        std::string lines;
        const char *words;
    } CASES[] = {
        {"display history", "no commit is recorded yet"},
        {"prot port1", "no such command or class: prot"},
        {"display prot port1", "no such command or class: prot"},
        {"shutdown port0", "usage: shutdown"},
        {"display port port9", "there is no such object"},
        {"rollback 77", "there is no such checkpoint"},
        {"portaddr port1 1.2.3.4\nundo port port1", "portaddr port1 1.2.3.4 refers to it"},
        {"port port1 speed 500000\ncommit", "an application has refused a change"},
        {"commit trial 1", "from 60 to 65535 seconds"},
        {"commit trial 60", "There was nothing to try: no trial runs."},
        {"commit label 12", "a label does not begin with a digit"},
        {"commit label a\ncommit label a", "another checkpoint has that label"},
        {"port port1 mtu 2000\ncommit trial 60\nrollback last 1", "a trial runs"},
        {"port port1 descr \"\\xc2\\x9b2J\"\nchanges", "port port1 descr \"\\xc2\\x9b2J\"\n"},
        {"portaddr port1 1.2.3", "portaddr port1: ip must be an address, not 1.2.3"},
        {"port port1 mtu 16001", "port port1: mtu must be a number from 0 to 16000, not 16001"},
        {"portaddr port1 1.2.3.4 mask 33", "portaddr port1 1.2.3.4: mask must be a number from 0 to 32"},
        {"portaddr port1 ::1 mask 64\nportaddr port1 ::1 mask 129", "portaddr port1 ::1: mask must be"},
        {"autocheckpoint 0 hour 24", "autocheckpoint 0: hour must be a number from 0 to 23, not 24"},
        {"timerangeabs 7 2026-02-30T09:00:00 2026-03-01T09:00:00", "start must be a time like"},
        {"savecycle 0 day 0", "savecycle 0: day must be a number from 1 to 31, not 0"},
        {"saveserver 1 0 password ******", "give the real one"},
        {"port port1 mtu 2001\ncommit trial 60\n" + upgrade, "a trial runs"},
        {"upgrade\nport port1", "usage: upgrade MODEL..."},
        {"upgrade abort", "there is no upgrade to confirm"},
        {"save old.db\nport new\ncommit\nstartup old.db\n" + upgrade, "the next start is to give old.db"},
        {"port port1 mtu 2002\ncommit\n" + upgrade + "\nrollback last 1", "an upgrade is under way"},
    };
    // No answer may contain a bare error code, hence the check for "0x".
    for (const auto &[lines, words] : CASES)
        EXPECT_THAT(RunProgram(folder, lines), testing::AllOf(HasSubstr(words), Not(HasSubstr("0x")))) << lines;
}

// Somebody goes back to a file from before an upgrade.
TEST_F(Console, SaysWhatAFileOfAnotherVersionWouldLose)
{
    const std::string head = "!Version = V0\n!Model = SAMPLE V0R1\n#\nundo port gone\nundo port port0 colour\n";
    std::ofstream(home + "whole.cfg") << head << "port a mtu 2000\n";
    // A file that can be read in full gives no warning, neither when it is chosen nor when it is
    // gone back to.
    EXPECT_EQ(RunProgram(folder, "startup whole.cfg\nrollback file whole.cfg\nstartup whole.cfg").find("Not all"),
              std::string::npos);
    EXPECT_THAT(RunProgram(folder, "display port a"),
                testing::AllOf(HasSubstr("port a mtu 2000"), Not(HasSubstr("not restored in full"))));

    constexpr std::pair<const char *, const char *> LINES[] = {
        {"port b colour red", "line 7: no such field: colour"},
        {"port b mtu 17000", "line 7: port b: mtu must be a number"},
        {"wire b", "line 7: no such class: wire"},
    };
    std::string choices;
    for (const auto &[line, words] : LINES) {
        // The text of the choices grows with every file, so its length makes a new name each time.
        // It is 0 for the first, which is why the rollback below asks for part0.cfg.
        const std::string name = "part" + std::to_string(choices.size()) + ".cfg";
        std::ofstream(home + name) << head << "port a mtu 3000\n" << line << "\n";
        choices += "startup " + name + "\n";
    }
    // Each startup replaces the choice before it, so the next run starts from the last file.
    // Choosing such a file is allowed with a warning, but a rollback to it is refused.
    const std::string shown = RunProgram(folder, choices + "rollback file part0.cfg");
    for (const auto &[line, words] : LINES)
        EXPECT_THAT(shown, HasSubstr(words));
    EXPECT_THAT(shown, HasSubstr(std::string("no place for all of it: ") + LINES[0].second));

    // This run has started from a file with a line left out and says so. Its commit makes the
    // running configuration the one for the next start, and the run after it has nothing to
    // report.
    EXPECT_THAT(RunProgram(folder, "port later\ncommit"), HasSubstr("not restored in full"));
    EXPECT_THAT(RunProgram(folder, "display"),
                testing::AllOf(HasSubstr("port later"), Not(HasSubstr("not restored in full"))));
}

TEST_F(Console, AScriptEndsWhereALineIsRefused)
{
    std::string many; // more than the program reads at once
    for (int i = 1; i <= 500; ++i)
        many += "port many" + std::to_string(i) + "\n";
    const std::pair<std::string, const char *> CASES[] = {
        {"prot x",
         "no such command or class: prot; \"help\" lists them\nthat was line 501; nothing behind it was done\n"},
        {"exit", "\nport many500\n"},
        {std::string(64001, 'x'), "a line has at most 64000 characters\n"},
    };
    for (const auto &[line, words] : CASES)
        EXPECT_THAT(RunProgram(folder, many + line + "\ncommit"), HasSubstr(words));
    EXPECT_THAT(RunProgram(folder, "display"), Not(HasSubstr("many")));
    // Lines may end with a carriage return and a line feed.
    EXPECT_THAT(RunProgram(folder, "port port7\r\nvalidate\r\ncommit\r\ndisplay port\r\n"), HasSubstr("port port7"));
    // Blanks and tabs at the end of a line are dropped, but the blank within the quotation marks
    // is kept.
    EXPECT_THAT(RunProgram(folder, "port port8 descr \"a \" \ncommit label a \nsave all \ndisplay history \n"
                                   "display files \t\ndisplay portaddr \nhelp port \ndisplay port port8 "),
                testing::EndsWith("\nport port8 descr \"a \"\n"));
}

// Somebody has written his configuration by hand.
TEST_F(Console, FindsInTheLogWhichLinesAStartHasLeftOut)
{
    // Two of the three lines cannot be read, and the board starts with the third. The log must
    // name what was left out, but the password in the second line must not get into it.
    std::ofstream(home + "typed.cfg") << "port port0 mut 9\nsaveserver 1 0 password hush to 3\nport port9\n";
    RunProgram(folder, "startup typed.cfg");
    EXPECT_THAT(RunProgram(folder, "display"),
                testing::AllOf(HasSubstr("the log in " + folder + "/qebv8/os/run/var/log names the commands"),
                               HasSubstr("\nport port9\n")));
    std::stringstream log;
    log << std::ifstream(folder + "/qebv8/os/run/var/log/cfg_R1L1.log").rdbuf();
    EXPECT_THAT(log.str(), testing::AllOf(HasSubstr("port port0 mut 9: no such field: mut"), HasSubstr("to 3: no such"),
                                          Not(HasSubstr("hush"))));
}

// Who calls a board that is ending gets the next one.
TEST_F(Console, WaitsForTheEndOfABoardThatServesNobodyAnyMore)
{
    // The test listens in place of a board that is about to end. The program needs a thread of its
    // own, since it waits for an answer while the test accepts its call.
    board::Link ending = board::Link::Listen(folder);
    std::future<std::string> script =
        std::async(std::launch::async, [this] { return RunProgram(folder, "display port port0"); });
    EXPECT_TRUE(ending.Accept().IsOpen()); // and closed without a word
    // Giving up the listening link leaves the folder to the next board. The program must try again
    // by itself and then answer as if nothing had happened.
    ending = board::Link();
    EXPECT_EQ(script.get(), "port port0 mtu 1500\n");
}

TEST_F(Console, HelpTellsHowToWriteAnObject)
{
    const std::string shown = RunProgram(folder, "help\nhelp saveserver\nportaddr port1 1.2.3.4 mask 24\nchanges");
    EXPECT_THAT(shown, HasSubstr("  portaddr PORT IP [mask NUMBER]\n"));
    EXPECT_THAT(shown, testing::ContainsRegex(" saveserver.*\nsaveserver [^\n]* \\[password TEXT\\]"));
    EXPECT_THAT(shown, testing::EndsWith("\nportaddr port1 1.2.3.4 mask 24\n"));
}

TEST_F(Console, AVirtualSystemOffersOnlyWhatItHas)
{
    // A second folder beside the fixture's, which the program sets up with virtual systems. It is
    // removed at the end of the test.
    const std::string larger = folder + ".new";
    const std::string shown =
        RunProgram(larger,
                   "vscontainer 3 mode 1 name red state 1\nvscontainer 4 mode 1 name blue state 1\ncommit\n"
                   "enter blue\nvlan 4 7\ncommit\nenter \"red\"\nvlan 3 100\ncommit\n"
                   "display vlan 4 7\ndisplay vlan 3 100\nhelp\nport red1",
                   "--virtual");
    EXPECT_THAT(shown, testing::AllOf(HasSubstr("\n  vlan VS ID "), Not(HasSubstr("\n  port NAME ")),
                                      HasSubstr("vlan 3 100\n"), Not(HasSubstr("vlan 4 7")),
                                      HasSubstr("\nthis system has no such objects")));
    // A virtual system needs a usable name of its own; "red" is still held by number 3 from the
    // run before.
    for (const auto &[name, words] :
         {std::pair("", "needs a name"), {" name a/b", "needs a name"}, {" name red", "belongs to another"}})
        EXPECT_THAT(RunProgram(larger, std::string("vscontainer 5 mode 1") + name), HasSubstr(words));
    EXPECT_THAT(RunProgram(larger, "undo vscontainer 3\ncommit\nrollback last 1"),
                testing::AllOf(HasSubstr("the changes are taken back"), HasSubstr("A virtual system was made anew")));
    std::filesystem::remove_all(larger);
}

TEST_F(Console, ShowsObjectsThatNoFileKeepsAndWhatIsSavedBehindAnyStart)
{
    const std::string larger = folder + ".new";
    // A lease can be displayed while the board runs. The second run then starts from what was
    // saved and must be able to show it.
    EXPECT_THAT(RunProgram(larger, "lease 1 seconds 5\nport a\ncommit\nsave\ndisplay lease 1", "--virtual"),
                HasSubstr("lease 1 seconds 5\n"));
    EXPECT_THAT(RunProgram(larger, "display startup"), HasSubstr("port a\n"));
    std::filesystem::remove_all(larger);
}

// A board that runs by itself, as a service has it.
class Service : public Console
{
protected:
    void SetUp() override
    {
        Console::SetUp();
        // The base has ended the fixture's board by now, so the service finds the folder free. It
        // may still be starting when this returns; a Person waits for it.
        process = StartService(folder);
    }
    // To be called while the service runs: with process at 0, kill would signal the test's own
    // process group. The exchange sets it to 0, so TearDown does not end the service a second
    // time. The result is the raw status from waitpid, 0 for a normal end without an error.
    int End()
    {
        int status = -1;
        kill(process, SIGTERM);
        waitpid(std::exchange(process, 0), &status, 0);
        return status;
    }
    void TearDown() override
    {
        if (process > 0)
            End();
        Console::TearDown();
    }
    pid_t process = 0;
};

// Somebody at a terminal of it.
class Person
{
public:
    Person(const std::string &folder, const std::string &name)
    {
        // The service may still be starting, so the connection is tried every millisecond, for
        // about two minutes at most. If none comes about, the greeting stays empty and the test
        // fails on that.
        for (int patience = 120000; patience && !link.IsOpen(); --patience, usleep(1000))
            link = board::Link::Connect(folder);
        link.Send(board::Packet::HELLO, "t" + name);
        greeting = Listen();
    }
    // What is shown until the next prompt, and the prompt.
    std::string Say(const std::string &line)
    {
        link.Send(board::Packet::LINE, line);
        return Listen();
    }
    // Asks what may follow the words begun, as a terminal does for its help, without carrying out
    // a line.
    std::string Ask(const std::string &begun)
    {
        link.Send(board::Packet::CHOICES, begun);
        return Listen();
    }
    std::string greeting;

private:
    std::string Listen()
    {
        board::Packet kind = board::Packet::TEXT;
        std::string text, all;
        // Packets of text are strung together until one of another kind comes. The text of that
        // one is added as well, which is why the answers end with the prompt or, after an exit,
        // with "0". If the connection closes, what has come so far is returned.
        while (kind == board::Packet::TEXT && link.Receive(kind, text))
            all += text;
        return all;
    }
    board::Link link;
};

TEST_F(Service, HasSeveralPeopleWhoMeetEachOther)
{
    Person anna(folder, "anna");
    EXPECT_THAT(anna.greeting, testing::EndsWith("\n> "));
    EXPECT_EQ(anna.Say("port port1 mtu 2000"), "*> ");
    {
        // The block decides when bert leaves: at its end his link closes while mtu 3001 is still
        // not committed.
        Person bert(folder, "bert");
        EXPECT_EQ(bert.Say("port port1 mtu 3000"), "*> ");
        EXPECT_EQ(bert.Say("commit"), "> ");
        // Both have changed port1 and bert was first. Anna's commit is held back until she has
        // taken his state over with "update"; her own value then stands on top of it.
        EXPECT_THAT(anna.Say("commit"), HasSubstr("have changed meanwhile"));
        EXPECT_EQ(anna.Say("update"), "*> ");
        EXPECT_EQ(anna.Say("changes"), "port port1 mtu 2000\n*> ");
        // A deletion cannot be merged this way: her change has lost its object, so the update
        // names the port.
        bert.Say("undo port port1");
        EXPECT_EQ(bert.Say("commit"), "> ");
        EXPECT_THAT(anna.Say("update"), HasSubstr("port port1 is in the way\nsomebody has made or deleted"));
        bert.Say("port port1 mtu 3000");
        EXPECT_EQ(bert.Say("commit"), "> ");
        EXPECT_EQ(anna.Say("discard"), "> ");
        EXPECT_EQ(anna.Say("lock"), "> ");
        EXPECT_THAT(bert.Say("port port1 mtu 3001"), HasSubstr("held by anna"));
        EXPECT_EQ(anna.Say("unlock"), "> ");
        EXPECT_EQ(bert.Say("port port1 mtu 3001"), "*> ");
        EXPECT_THAT(bert.Say("exit"), HasSubstr("commit or discard them first"));
    } // the window is closed
    // The script reaches the running service. It sees the 3000 that bert committed and not the
    // 3001 he left behind, which are told to the next person who comes.
    EXPECT_THAT(RunProgram(folder, "display port port1\nportaddr port1 1.2.3"),
                testing::AllOf(testing::StartsWith("port port1 mtu 3000\n"), HasSubstr("must be an address")));
    EXPECT_THAT(Person(folder, "carl").greeting,
                HasSubstr("bert's changes were not committed:\nport port1 mtu 3001\n"));
    // Making and deleting a port leaves no change, so the exit is not refused, as it was for bert.
    EXPECT_EQ(anna.Say("port more"), "*> ");
    EXPECT_EQ(anna.Say("undo port more"), "*> ");
    EXPECT_EQ(anna.Say("exit"), "0") << "there is nothing to commit";
    Person bert(folder, "bert");
    EXPECT_EQ(bert.Say("port port1 mtu 1400"), "*> ");
    EXPECT_EQ(bert.Say("commit trial 60"), "> ");
    EXPECT_THAT(Person(folder, "bert").greeting, HasSubstr("A trial runs: \"commit\" keeps its changes"));
    EXPECT_EQ(End(), 0);
}

// A supervisor's probe, a console that is killed as it starts, and a client that speaks another language.
TEST_F(Service, GoesOnWhateverItsVisitorsSay)
{
    Person anna(folder, "anna");
    const auto descriptors = [this] {
        // The entries under /proc are the descriptors the service holds open. Counted before and
        // after the visits, they show whether it has closed every connection.
        return std::distance(std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/fd"), {});
    };
    const auto before = descriptors();
    // Each letter is sent as the kind of a packet with nothing in it, known or not, and the first
    // visitor leaves without a word. The link closes at the end of each turn.
    for (const std::string packets : {"", "h", "hh", "l", "e", "x", "lh"})
        for (int times = 0; times < 5; ++times) {
            const board::Link visitor = board::Link::Connect(folder);
            ASSERT_TRUE(visitor.IsOpen());
            for (const char kind : packets)
                visitor.Send(static_cast<board::Packet>(kind), "");
        }
    // The service notices the closed links in its own time, so the count is given about two
    // minutes to fall back.
    for (int patience = 120000; patience && descriptors() > before; --patience)
        usleep(1000);
    EXPECT_EQ(descriptors(), before);
    // Somebody who was there before the visitors is still served.
    EXPECT_EQ(anna.Say("port more"), "*> ");
}

TEST_F(Service, LetsScriptsThatCommitAtTheSameMomentWaitForEachOther)
{
    const Person anna(folder, "anna"); // the board is ready once she is greeted
    std::vector<std::future<std::string>> scripts;
    // Four scripts with 20 commits each, every script on a port of its own, so they get in each
    // other's way by the moment alone. A script that waits its turn says nothing, and any
    // complaint would show in its output.
    for (const std::string name : {"port2", "port3", "port4", "port5"}) {
        std::string lines;
        for (int mtu = 1501; mtu <= 1520; ++mtu)
            lines += "port " + name + " mtu " + std::to_string(mtu) + "\ncommit\n";
        // The lines are copied into the task, because the variable is gone before the thread may
        // have read it.
        scripts.push_back(std::async(std::launch::async, [=, this] { return RunProgram(folder, lines); }));
    }
    for (std::future<std::string> &script : scripts)
        EXPECT_EQ(script.get(), "");
}

TEST_F(Service, TellsWhatMayFollow)
{
    constexpr struct {
        const char *begun, *choices;
    } CASES[] = {
        {"rollb", "rollback\t"},
        {"display c", "current\t"},
        {"commit trial ", "\tSECONDS\n"},
        {"port ", "port0\t\nport1\t\n"},
        {"portaddr p", "port0\t\nport1\t\n"},
        {"undo portaddr port1 ", "192.0.2.1\t\n"},
        {"display portaddr port1 ", "192.0.2.1\t\n"},
        {"display current port p", "port0\t\nport1\t\n"},
        {"undo port \"a", "\"a b\"\t\n"},
        {"port port1 descr \"a", "\tdescr: a text"},
        {"help comm", "commit\t"},
        {"enter ", "root\t"},
        {"save ", "\tNAME.cfg\n"},
        {"port port1 ", "mtu\ta number from 0 to 16000; 1500 unless it is set\n"},
        {"port port1 mtu 9000 ", "speed\t"},
    };
    Person anna(folder, "anna");
    anna.Say("port \"a b\"");
    anna.Say("portaddr port1 192.0.2.1");
    for (const auto &[begun, choices] : CASES)
        EXPECT_THAT(anna.Ask(begun), HasSubstr(choices)) << begun;
    // The keys already typed narrow the choice: the address was given to port1 and must not be
    // offered for port0.
    EXPECT_THAT(anna.Ask("undo portaddr port0 "), Not(HasSubstr("192.0.2.1"))) << "it is another port's";
    EXPECT_THAT(anna.Say("undo port port1 mtu 1500"), HasSubstr("usage: undo CLASS KEY... [FIELD]..."));
}

// Beside the test's own sessions, as another operator.
class SecondOperator : public BoardScenario
{
protected:
    // Runs the lines on a console of its own inside the test's board and returns what it was
    // shown. Only packets of text are kept, so prompts are left out and a command that has nothing
    // to say gives "". The console is gone when this returns, but a commit or a trial it has begun
    // goes on in the board.
    std::string Type(const std::vector<const char *> &lines)
    {
        board::Consoles consoles(Host().Line(), [] { return true; });
        std::string shown;
        board::Console &console = consoles.Open({}, [&](board::Packet kind, std::string_view text) {
            if (kind == board::Packet::TEXT)
                shown += text;
        });
        for (const char *line : lines)
            console.Take(line ? std::optional<std::string>(line) : std::nullopt); // null: he leaves
        // The lines are just handed over above; the board works on them while its time is moved
        // on.
        PLT_Advance(1000);
        return shown;
    }
};

TEST_F(SecondOperator, HearsWhoHoldsTheLock)
{
    User anna(*this, false, {.user = "anna"});
    ASSERT_EQ(anna.Lock(), 0u);
    EXPECT_THAT(Type({"port port1 mtu 1600"}),
                testing::StartsWith("somebody else has locked the configuration\nit is held by anna ("));
    EXPECT_THAT(Type({"rollback last 1"}), HasSubstr("\nit is held by anna ("));
    ASSERT_EQ(anna.Unlock(), 0u);
    ASSERT_EQ(anna.Edit("port tried"), 0u);
    // The trial holds the configuration as a lock does, so the rollback is refused again, this
    // time with the reason added behind her name.
    ASSERT_EQ(anna.Commit({.kind = 3, .trialSeconds = 60}), 0u);
    EXPECT_THAT(Type({"rollback last 1"}), HasSubstr(") for a trial\n"));
}

TEST_F(SecondOperator, HearsWhatSomebodyElseHasMadeOfHisChanges)
{
    board::Consoles consoles(Host().Line(), [] { return true; });
    std::string shown;
    // This console stays open from line to line, unlike those of Type, because bert's changes must
    // still be there when anna has committed hers.
    board::Console &bert = consoles.Open({.isAtTerminal = true}, [&](board::Packet kind, std::string_view text) {
        if (kind == board::Packet::TEXT)
            shown += text;
    });
    const auto type = [&](const char *line) {
        shown.clear();
        bert.Take(line);
        PLT_Advance(1000);
        return shown;
    };
    // Bert wants to delete the port and anna gives it an address first. His deletion would leave
    // the address without its port, so both validate and commit name the address, and his edit
    // stays as it was.
    type("undo port port1");
    User anna(*this, false, {.user = "anna"});
    ASSERT_EQ(anna.Edit("portaddr port1 10.5.5.5"), 0u);
    ASSERT_EQ(anna.Commit(), 0u);
    for (const char *line : {"validate", "commit"})
        EXPECT_THAT(type(line), testing::StartsWith("portaddr port1 10.5.5.5: its port is to be deleted\n"));
    EXPECT_EQ(type("changes"), "undo port port1\n");
}

// Otherwise the second console stays when the first one's end has closed his connection.
TEST_F(SecondOperator, GetsOneConsoleHoweverOftenHeSaysHello)
{
    const auto sessions = [] {
        uint32_t count = 0;
        for ([[maybe_unused]] const CFG_SESSION_CB &session : Sessions())
            ++count;
        return count;
    };
    board::Consoles consoles(Host().Line(), [] { return true; });
    board::Door door(folder, consoles);
    const uint32_t before = sessions();
    const board::Link visitor = board::Link::Connect(folder);
    visitor.Send(board::Packet::HELLO, "sme");
    visitor.Send(board::Packet::END_OF_INPUT, "");
    std::atomic<bool> isSentOff = false;
    // The visitor has already ended his input and keeps greeting until the door closes the link
    // and Send fails. He needs his own thread, since the board gets on only while the test's
    // thread moves its time.
    std::thread eager([&] {
        while (visitor.Send(board::Packet::HELLO, "tme") && visitor.Send(board::Packet::LINE, "display port"))
            ;
        isSentOff = true;
    });
    for (; !isSentOff; usleep(1000))
        PLT_Advance(10);
    eager.join();
    PLT_Advance(1000);
    // A console opened by one of the later greetings would leave its session behind and raise the
    // count.
    EXPECT_EQ(sessions(), before);
}

TEST_F(SecondOperator, GoesBackToWhatIsListed)
{
    const QEB_SYSTIME time{.usYear = 2027, .ucMonth = 1, .ucDay = 1, .ucHour = 2, .ucMinute = 28};
    PLT_SetWallClock(&time);
    // The three commits get the numbers 1000000001 to 1000000003, the first one the label as well.
    // The second asks for an automatic checkpoint at 02:30, two minutes after the time set above.
    EXPECT_EQ(Type({"port port1 mtu 1111", "commit label first", "autocheckpoint 0 hour 2 minute 30", "commit",
                    "port port1 mtu 2222", "commit"}),
              "");
    // Four minutes take the clock past 02:30. The checkpoint made then is counted apart, as
    // 2000000001, and holds mtu 2222. The commit of 3333 follows as 1000000004.
    Run([] { return false; }, 240000);
    EXPECT_EQ(Type({"port port1 mtu 3333", "commit"}), "");
    const std::string listed = Type({"display checkpoints"});
    for (const auto &[id, mtu] : {std::pair("2000000001", "2222"), {"1000000001", "1111"}, {"1000000004", "3333"}}) {
        EXPECT_THAT(listed, HasSubstr(std::string("\n") + id + " ")) << listed;
        EXPECT_EQ(Type({(std::string("rollback ") + id).c_str()}), "");
        EXPECT_THAT(Running(), HasSubstr(std::string("port1 mtu ") + mtu)) << id;
    }
    EXPECT_THAT(Type({"rollback 1"}), HasSubstr("there is no such checkpoint")) << "nobody has seen that number";
    EXPECT_THAT(Type({"display history 1000000001"}), HasSubstr("mtu 1111"));
    EXPECT_THAT(Type({"display history 2000000001"}), testing::StartsWith("what had changed by then is not known\n"));
    // The automatic checkpoint carries its date as its label and can be deleted by it. The one
    // labelled "first" must stay.
    EXPECT_EQ(Type({"delete label 20270101"}), "");
    EXPECT_THAT(Type({"display checkpoints"}), testing::AllOf(HasSubstr("first"), Not(HasSubstr("2000000001"))));
}

TEST_F(SecondOperator, FindsAPlaceHoweverManySessionsAgentsHaveOpened)
{
    std::list<board::Session> sessions;
    // Sessions are opened until one is refused; the bound of 1000 keeps the loop from running on
    // if none ever is. The list holds them all open while the console looks for its place.
    while (Wait(sessions.emplace_back(Agent()).Open({})) == 0u)
        ASSERT_LT(sessions.size(), 1000u);
    EXPECT_EQ(Type({"port rescue", "commit"}), "");
}

TEST_F(SecondOperator, HearsWhenHisCommitIsNotKeptYet)
{
    // Without room on the disk the commit takes effect but cannot be kept for the next start. Once
    // there is room again the board makes up for it by itself within the five seconds.
    PLT_SetDiskFree(0);
    EXPECT_THAT(Type({"port more", "commit"}),
                HasSubstr("until there is some, the next start comes without this change"));
    PLT_SetDiskFree(UINT32_MAX);
    PLT_Advance(5000);
    EXPECT_TRUE(DoesNextStartContinue(Local()));
    EXPECT_EQ(Type({"port last", "commit"}), "");
}

// Whoever has begun a trial may have cut himself off by it.
TEST_F(SecondOperator, EndsTheTrialOfAnotherConsole)
{
    const struct {
        std::vector<const char *> lines;
        const char *words;
        bool stays;
    } CASES[] = {
        {{"commit"}, "", true},
        {{"commit abort"}, "the trial's changes are taken back\n", false},
        {{"port other", "commit"}, "admin: a trial runs; it must be confirmed or aborted first\n", false},
        {{"port other", "commit abort"}, "the trial's changes are taken back\n", false},
        {{}, "", false},
    };
    for (const auto &[lines, words, stays] : CASES) {
        SCOPED_TRACE(lines.empty() ? "nobody" : lines[0]);
        EXPECT_EQ(Type({"port port1 mtu 1400", "commit trial 60"}), "");
        EXPECT_THAT(Type(lines), testing::StartsWith(words));
        PLT_Advance(60000);
        EXPECT_EQ(Running().find("port port1 mtu 1400") != std::string::npos, stays);
        // Takes every case back to the same state, without the 1400 that the next one looks for.
        EXPECT_EQ(Type({"port port1 mtu 9000", "commit"}), "");
    }
}

class OperatorOfSystems : public WithVirtualSystems<SecondOperator>
{
};

TEST_F(OperatorOfSystems, HearsWhereTheTrialRunsThatHeWantsToEnd)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Type({"enter red", "vlan 3 9", "commit trial 60"}), "");
    // A console in root does not end the trial in red, but says where it runs. The same holds the
    // other way round below.
    EXPECT_THAT(Type({"commit"}), testing::StartsWith("A trial runs in red: \"enter red\" to confirm or abort it.\n"));
    EXPECT_EQ(Type({"enter red", "commit"}), "");
    EXPECT_EQ(Type({"port more", "commit trial 60"}), "");
    EXPECT_THAT(Type({"enter red", "commit abort"}), HasSubstr("A trial runs in root"));
    // The trial in red was confirmed and the one in root was not, so after the 60 seconds just the
    // vlan is left.
    PLT_Advance(60000);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("vlan 3 9"), Not(HasSubstr("port more"))));
}

// The board writes by itself into the startup file only.
TEST_F(OperatorOfSystems, KeepsACopyBesideTheStartupFile)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_THAT(Type({"enter red", "save", "save copy.cfg", "display files"}),
                testing::StartsWith("copy.cfg\nstartup.cfg  (for the next start"));
    // The board is to start from another configuration, and red then starts from its own startup file.
    EXPECT_THAT(Type({"save old.cfg", "port more", "commit", "enter red", "vlan 3 9", "commit", "enter root",
                      "startup old.cfg"}),
                HasSubstr("It loses what was committed in red"));
    EXPECT_THAT(Type({"enter red", "save copy.cfg"}), HasSubstr("copy.cfg is a copy"));
    // A save without a name writes red's startup file. It now holds the vlan, so the choice of
    // old.cfg loses nothing in red any more and the note is gone.
    EXPECT_EQ(Type({"enter red", "save"}), "");
    EXPECT_THAT(board::NoteOnChoice(), Not(HasSubstr("It loses")));
}

TEST_F(SecondOperator, HearsWhatBecomesOfATrialWhoseConsoleIsGone)
{
    EXPECT_EQ(Type({"port port1 mtu 1400", "commit trial 60", nullptr}), "");
    // Type has already moved the time by one second, so the trial stands at 59.5 of its 60
    // seconds. It runs out while the next console is open, and that one hears of it.
    PLT_Advance(58500);
    const std::string end = "the trial's time is up\nthe trial's changes are taken back\n";
    EXPECT_EQ(Type({}), end);
    board::Consoles consoles(Host().Line(), [] { return true; });
    board::Console &only = consoles.Open({}, [](board::Packet, std::string_view) {});
    only.Take("port port1 mtu 1400\ncommit trial 60");
    // Nobody is there when this trial ends, so the words are kept in lost.
    only.Take(std::nullopt);
    PLT_Advance(62000);
    EXPECT_EQ(consoles.lost, end) << "for the next one who comes";
}

TEST_F(SecondOperator, HearsWhoseTrialRuns)
{
    User anna(*this, false, {.user = "anna"});
    ASSERT_EQ(anna.Edit("port port1 mtu 1400"), 0u);
    ASSERT_EQ(anna.Commit({.kind = 3, .trialSeconds = 60}), 0u);
    // A trial that anna's session has begun is not ended from a console, unlike that of another
    // console. Her own commit must still be able to confirm it afterwards.
    for (const char *line : {"commit", "commit abort", "commit trial 60"})
        EXPECT_THAT(Type({line}), testing::StartsWith("anna: a trial runs")) << line;
    EXPECT_EQ(anna.Commit(), 0u);
}

TEST_F(SecondOperator, HearsWhatHisCommitMeansAfterAChoice)
{
    User anna(*this);
    // The running configuration moves on after this save, so going back to old.cfg makes a
    // difference.
    ASSERT_EQ(Ask(anna.Session().Save("old.cfg"), 60000).result, 0u);
    ASSERT_EQ(anna.Edit("port more"), 0u);
    ASSERT_EQ(anna.Commit(), 0u);
    std::ofstream(Real("home/hand.cfg")) << "#\nport more\n#\n";
    std::ifstream saved(Real("home/old.cfg"));
    std::string changed{std::istreambuf_iterator<char>(saved), {}};
    // Five characters take the place of five, so the change is not to be seen from the length of
    // the file. The text must contain "port0", else replace throws.
    std::ofstream(Real("home/changed.cfg")) << changed.replace(changed.find("port0"), 5, "portX");
    EXPECT_THAT(Type({"startup changed.cfg"}), HasSubstr("it was changed since it was saved"));
    // A file without the lines about its version has nothing to be compared with, and no remark
    // about a change comes first.
    EXPECT_THAT(Type({"startup hand.cfg"}), testing::StartsWith("The next start gives the configuration of hand.cfg"));
    EXPECT_THAT(Type({"startup old.cfg"}), HasSubstr("gives the configuration of old.cfg"));
    // A commit without changes leaves the choice of old.cfg as it is and says so.
    EXPECT_THAT(Type({"commit"}), testing::StartsWith("There was nothing to commit: the next start still gives"));
    EXPECT_THAT(Type({"save copy.cfg", "display files"}), testing::AllOf(testing::StartsWith("copy.cfg is a copy"),
                                                                         HasSubstr("old.cfg  (for the next start)\n")));
    // The first real commit ends the choice. The whole output is one line, so the second commit
    // must not repeat it.
    EXPECT_EQ(Type({"port later", "commit", "port last", "commit"}),
              "The next start gives the running configuration, and no longer that of old.cfg.\n");
    EXPECT_THAT(Type({"display files"}), HasSubstr("old.cfg  (for the next start, which gives the running conf"));
    EXPECT_EQ(board::NoteOnChoice(), "");
    // A rollback changes what runs and ends the choice just as a commit does.
    EXPECT_THAT(Type({"startup old.cfg", "rollback last 1"}), HasSubstr("and no longer that of old.cfg."));
    EXPECT_THAT(Type({"startup old.cfg", "save startup.dat", "display files"}),
                HasSubstr("startup.dat  (for the next start"));
}

class OperatorWithoutPoints : public OperatorOfSystems
{
    std::string MoreModel() const override { return "row extpolicy 10=0"; }
};

TEST_F(OperatorWithoutPoints, HearsWhichSaveKeepsHisCommits)
{
    // A save under a name of his own makes a copy, and the next start still reads startup.dat. The
    // port committed after the first save is in the copy alone, so he must be told.
    EXPECT_THAT(Type({"save", "port more", "commit", "save lab.dat", "display files"}),
                testing::AllOf(HasSubstr("lab.dat is a copy"), HasSubstr("startup.dat  (for the next start)\n")));
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_THAT(Type({"enter red", "save"}), HasSubstr("what the board itself has saved"));
    // The commit came after old.cfg was saved, and neither choosing that file nor saving a copy
    // keeps it. The answer has to end with the one command that does.
    EXPECT_THAT(Type({"enter red", "save old.cfg", "vlan 3 9", "commit", "startup old.cfg", "save copy.cfg"}),
                testing::EndsWith("\"save\" alone keeps what runs.\n"))
        << "whatever the board has saved";
}

} // namespace

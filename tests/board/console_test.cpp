// What an operator sees at the command line of the real program.
#include <filesystem>
#include <unistd.h>

#include "board/console/console.h"
#include "board/console/start.h"
#include "tests/fixture/board.h"
#include "tests/fixture/disk.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

class Console : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        home = Real("home/");
        ShutDown();
    }
    std::string home;
};

TEST_F(Console, ACheckpointHasOneNumberEverywhere)
{
    RunProgram(folder, "port port1 mtu 2001\ncommit\nport port1 mtu 2002\ncommit\nport port1 mtu 2003\ncommit");
    const std::string shown = RunProgram(folder, "display checkpoints\ndisplay history 1000000002\n"
                                                 "rollback last 1\ndisplay\nrollback 1000000001\ndisplay");
    EXPECT_THAT(shown, HasSubstr("\n1000000003 "));
    EXPECT_THAT(shown, Not(HasSubstr("1000000004"))) << "a start with the same configuration adds none";
    EXPECT_THAT(shown, testing::EndsWith("port port1 mtu 2002\n"
                                         "port port0 mtu 1500\nport port1 mtu 2002\n"
                                         "port port0 mtu 1500\nport port1 mtu 2001\n"));
}

TEST_F(Console, ShowsNoSecretAndSavesUnderNoBadName)
{
    const std::string longName = std::string(130, 'x') + ".cfg";
    const std::string shown =
        RunProgram(folder, "saveserver 1 0 address 127.0.0.1 password hush\nchanges\ncommit\ndisplay history\n"
                           "display board\nsave ../data/x.zip\nsave x.txt\nsave " +
                               longName);
    EXPECT_THAT(shown, testing::ContainsRegex("password \\*{6}.*password \\*{6}.*password \\*{6}"));
    EXPECT_THAT(shown, Not(HasSubstr("hush")));
    for (const std::string &name : {std::string("../data/x.zip"), std::string("x.txt"), longName})
        EXPECT_FALSE(std::filesystem::exists(home + name)) << name;
}

TEST_F(Console, SaysInWordsWhyItRefuses)
{
    constexpr struct {
        const char *lines, *words;
    } CASES[] = {
        {"rollback 77", "there is no such checkpoint"},
        {"commit trial 1", "from 60 to 65535 seconds"},
        {"commit label 12", "a label does not begin with a digit"},
        {"commit label a\ncommit label a", "another checkpoint has that label"},
        {"port port1 mtu 2000\ncommit trial 60\nrollback last 1", "a trial runs"},
        {"portaddr port1 1.2.3", "portaddr port1: ip must be an address, not 1.2.3"},
        {"port port1 mtu 16001", "port port1: mtu must be a number from 0 to 16000, not 16001"},
        {"portaddr port1 1.2.3.4 mask 33", "portaddr port1 1.2.3.4: mask must be a number from 0 to 32"},
        {"portaddr port1 ::1 mask 64\nportaddr port1 ::1 mask 129", "portaddr port1 ::1: mask must be"},
        {"autocheckpoint 0 hour 24", "autocheckpoint 0: hour must be a number from 0 to 23, not 24"},
        {"savecycle 0 day 0", "savecycle 0: day must be a number from 1 to 31, not 0"},
        {"saveserver 1 0 password ******", "give the real one"},
        {"port port1 mtu 2001\ncommit trial 60\nupgrade", "a trial runs"},
        {"port port1 mtu 2002\ncommit\nupgrade\nrollback last 1", "not all changes could be taken back"},
    };
    for (const auto &[lines, words] : CASES)
        EXPECT_THAT(RunProgram(folder, lines), testing::AllOf(HasSubstr(words), Not(HasSubstr("0x")))) << lines;
}

TEST_F(Console, HelpTellsHowToWriteAnObject)
{
    const std::string shown = RunProgram(folder, "help\nhelp saveserver\nportaddr port1 1.2.3.4 mask 24\nchanges");
    EXPECT_THAT(shown, HasSubstr("  portaddr PORT IP [mask NUMBER]\n"));
    EXPECT_THAT(shown, testing::ContainsRegex(" saveserver.*\nsaveserver [^\n]* \\[password TEXT\\]"));
    EXPECT_THAT(shown, testing::EndsWith("\nportaddr port1 1.2.3.4 mask 24\n"));
}

// Beside the test's own sessions, as another operator.
class SecondOperator : public BoardScenario
{
protected:
    std::string Type(const char *lines)
    {
        int input[2];
        EXPECT_EQ(pipe(input), 0);
        dprintf(input[1], "%s\n", lines);
        close(input[1]);
        testing::internal::CaptureStdout();
        {
            board::Console console(
                Host().Line(), [] { return true; }, input[0], false);
            for (int i = 0; i < 10000 && !console.IsDone(); ++i) {
                PLT_Advance(1);
                usleep(1000); // the reader is a thread of its own
            }
        }
        close(input[0]);
        return testing::internal::GetCapturedStdout();
    }
};

TEST_F(SecondOperator, HearsWhoHoldsTheLock)
{
    User anna(*this, false, {.user = "anna"});
    ASSERT_EQ(anna.Lock(), 0u);
    EXPECT_THAT(Type("port port1 mtu 1600"),
                testing::StartsWith("somebody else has locked the configuration\nit is held by anna ("));
}

TEST_F(SecondOperator, HearsWhatHisCommitMeansAfterAChoice)
{
    User anna(*this);
    ASSERT_EQ(Ask(anna.Session().Save("old.cfg"), 60000).result, 0u);
    ASSERT_EQ(anna.Edit("port more"), 0u);
    ASSERT_EQ(anna.Commit(), 0u);
    ASSERT_EQ(Ask(anna.Session().SetStartup("old.cfg"), 60000).result, 0u);
    EXPECT_THAT(board::NoteOnChoice(), HasSubstr("gives the configuration of old.cfg"));
    EXPECT_EQ(Type("port later\ncommit\nport last\ncommit"),
              "The next start gives the running configuration, and no longer that of old.cfg.\n");
    EXPECT_EQ(board::NoteOnChoice(), "");
}

} // namespace

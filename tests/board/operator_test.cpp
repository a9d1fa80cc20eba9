// Somebody who runs two boards: starts them in the wrong role, and types at the wrong one.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

#include "board/console/consoles.h"
#include "board/host/software.h"
#include "frame/entry/component_machine.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/pair.h"

namespace
{

using testing::HasSubstr;

// Runs the board program and a pair of boards as an operator would, with wrong options, unsuitable
// folders, a model of his own and commands typed at the standby. The first tests start further
// programs and read what they print. The later ones switch roles and check which board is active
// and whose configuration holds. Terminal adds a console to the board in this process, and its
// tests compare the text that a person would see.
constexpr uint32_t MINUTE_MS = 60000;

TEST_F(BoardPair, AStartThatWouldBeInTheWayOfARunningBoardIsRefused)
{
    const std::string third = other.Folder() + ".third";
    EXPECT_THAT(RunProgram(third, "", "--board 2"), HasSubstr("start this one with --standby"));
    Fill();
    for (const char *options : {"--standby", "--board 2 --standby"}) {
        EXPECT_THAT(RunProgram(third, "", options), HasSubstr("a board with this number runs")) << options;
        // The refused start must not have disturbed the pair either, so it gets a minute in which
        // to fall apart.
        Pass(MINUTE_MS);
        EXPECT_TRUE(HasStandby()) << options;
        EXPECT_TRUE(Alike()) << options;
    }
    std::filesystem::remove_all(third);
}

// Whoever may write there could put his own board into its place.
TEST_F(BoardScenario, AFolderOpenToOthersIsNoBoards)
{
    namespace fs = std::filesystem;
    const std::string mine = folder + ".new/one";
    // With a mask of 0 the system takes no permissions away, so those found below are the
    // program's own choice. The mask is put back right after the run.
    const mode_t mask = umask(0); // as daemons have it
    EXPECT_EQ(RunProgram(mine + "/", ""), "");
    umask(mask);
    EXPECT_EQ(fs::status(mine).permissions(), fs::perms::owner_all);
    EXPECT_EQ(fs::status(mine + "/..").permissions() & fs::perms::others_write, fs::perms::none);
    fs::permissions(mine, fs::perms::all);
    EXPECT_THAT(RunProgram(mine, ""), HasSubstr("open to others"));
    fs::remove_all(folder + ".new");
}

// Whoever brings a data model of his own.
TEST_F(BoardScenario, AModelMakesAWholeNewBoardOrNone)
{
    namespace fs = std::filesystem;
    const std::string mine = folder + ".new", bad = folder + "/bad.model";
    std::ofstream(bad) << "class 1 port\n";
    const auto make = [&](const std::string &model) {
        // The programs are looked for two levels above the running test, so a test in bin/tests
        // would use bin/cfgdb.
        const std::string programs = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
        return system(
            (programs + "/cfgdb board " + board::ModelPath("component.model") + " " + model + " " + mine).c_str());
    };
    EXPECT_NE(make(bad), 0);
    EXPECT_FALSE(fs::exists(mine));
    EXPECT_EQ(make(board::ModelPath("sample.model")), 0);
    EXPECT_EQ(RunProgram(mine, "port more\ncommit"), "");
    EXPECT_NE(make(board::ModelPath("sample.model")), 0) << "what is configured there might not fit it";
    EXPECT_THAT(RunProgram(mine, "display"), HasSubstr("port more"));
    fs::remove_all(mine);
}

TEST_F(BoardPair, AStandbyThatSleptThroughTheActiveBoardsRestartStaysTheStandby)
{
    Fill();
    SwitchOver();
    other.Stop(SIGKILL);
    other.Start(folder, true);
    // This board does not run while it waits here in real time, so it next looks when the other
    // one is already back.
    while (!std::filesystem::exists(std::string(getenv("PLT_BUS")) + "/00cb0001"))
        usleep(1000);
    Pass(MINUTE_MS);
    ASSERT_EQ(Local()->stBackupCb.HaRole, CFG_HA_ROLE_STANDBY);
    EXPECT_EQ(AskOther("port port1 mtu 1600\ncommit"), "");
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 1600"));
}

// Only a standby that fails again and again has to wait for its next batch.
TEST_F(BoardPair, AStandbyThatIsRenewedOnPurposeIsFilledAtOnce)
{
    constexpr uint32_t LESS_THAN_A_PAUSE_MS = 4000;
    Fill();
    SwitchOver();
    Pass(MINUTE_MS);
    for (int round = 0; round < 3; ++round) {
        PLT_HaRenewStandby();
        // Lets the renewal begin before the four seconds are counted.
        PLT_Step();
        Pass(LESS_THAN_A_PAUSE_MS);
        // The filling after the switch-over has logged one end already, so the rounds expect 2, 3
        // and 4.
        ASSERT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "BATCHBAK_END"), round + 2u);
    }
}

// A person at the test's board.
class Terminal : public BoardPair
{
protected:
    void SetUp() override
    {
        BoardPair::SetUp();
        Fill();
        consoles = std::make_unique<board::Consoles>(Host().Line(), [this] { return Host().IsReady(); });
        console =
            &consoles->Open({.isAtTerminal = true}, [this](board::Packet, std::string_view text) { shown += text; });
    }
    void TearDown() override
    {
        // The consoles use the board's line and host, so they go before the board does.
        consoles.reset();
        BoardPair::TearDown();
    }
    // All that was shown since the last look. No time passes.
    std::string Look()
    {
        PLT_RunUntilIdle(1000);
        return std::exchange(shown, "");
    }
    // The same up to the prompt behind this line.
    std::string Say(const std::string &line)
    {
        // What was shown earlier is collected first and its length noted. A prompt that stood
        // there before is thus not taken for the answer to this line.
        std::string all = Look();
        console->Take(line);
        const size_t before = all.size();
        // Gives up after 120000 looks, at least two minutes of real time, and returns what has
        // come until then.
        for (int patience = 120000; patience && (all.size() == before || !all.ends_with("> ")); --patience) {
            usleep(1000); // the other board is a process of its own
            all += Look();
        }
        return all;
    }

    std::string shown;
    std::unique_ptr<board::Consoles> consoles;
    board::Console *console = nullptr;
};

TEST_F(Terminal, OfAStandbyRefusesAndDoesNotKeepItForTheTakeOver)
{
    // Not committed, so the switch-over drops it and port1 keeps its mtu of 9000.
    Say("port port1 mtu 1600");
    SwitchOver();
    EXPECT_THAT(Say("port port2 mtu 1700"),
                testing::AllOf(HasSubstr("the changes that were not committed are lost\n"),
                               testing::EndsWith("standby> this board is the standby: the configuration is the other "
                                                 "one's\nstandby> ")));
    EXPECT_THAT(Say("display board"), HasSubstr("port port1 mtu 9000"));
    TakeOver();
    EXPECT_THAT(Say("port port3 mtu 1800"), HasSubstr("Has taken over"));
    EXPECT_EQ(Say("commit"), "> ");
    // Neither the lost change nor the line refused on the standby has come through the take-over:
    // port1 is unchanged and port2 is absent.
    EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 9000\nport port3 mtu 1800\n");
}

TEST_F(Terminal, TellsOfACommandThatAStepDownHasCutOff)
{
    Say("port port1 mtu 1600");
    // With the other board silent the commit cannot finish, so the step down meets it half way.
    other.Silence(true);
    console->Take("commit");
    // The log line shows that the commit has begun; switching earlier would not cut anything off.
    StepUntil([] { return PLT_LogCount(PLT_SINK_OPERATION, 0, "Commit Configuration") != 0; });
    PLT_HaSwitch();
    EXPECT_THAT(Look(), testing::AllOf(HasSubstr("has become the standby"), testing::EndsWith("standby> ")));
    other.Silence(false);
    ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_INIT; }, MINUTE_MS));
    // The console must take commands again after the one that was cut off.
    EXPECT_THAT(Say("help probe"), HasSubstr("probe ID"));
}

} // namespace

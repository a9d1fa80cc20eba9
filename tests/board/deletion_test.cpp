// The deletion of a board's configuration data, and the initialisation that ends with a reboot.
#include "debug/alarm/active_alarm.h"
#include "platform/system/board_service.h"
#include "restore/board_state.h"
#include "restore/delete_data.h"
#include "session/config_init_all.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/starts.h"

using testing::HasSubstr;
using testing::Not;

namespace
{

// Made a template because the same deletions are tested on one board and on a pair. `Act` and
// `Local` need `this->`, since the base class depends on the scenario.
template <class Scenario> class Deleting : public Starting<Scenario>
{
protected:
    // The 4 is the number of fields in the request: board, kind, tag and alarm. By default the
    // request names board 1 and the master; tests pass board 7 to have it refused.
    uint32_t Delete(uint32_t kind, uint32_t tag = CFG_BOARD_MASTER, uint32_t board = 1)
    {
        return this->Act(CFG_ACTION_DELETE_CONFIG_DATA, CFG_DELETE_DATA_REQ{board, kind, tag, CFG_DELDATA_ALARM}, 4);
    }
    // Looks for the entry of board 1 only, and a null pointer means that no deletion is noted. A
    // test that deletes for another board needs a lookup of its own.
    bool IsNoted() const { return CFG_GetDbStateByBoardId(1, this->Local()); }
};
using Deletion = Deleting<BoardScenario>;
using DeletionBesideStandby = Deleting<BoardPair>;

TEST_F(Deletion, LeavesNothingForTheNextStart)
{
    // Read before the first Configure, as this is what a start with nothing saved has to show
    // again.
    const std::string factory = Running();
    Configure({"port port5 mtu 5000", "probe 7 level 2"}, "mine.cfg");
    Configure({"port port6"});
    EXPECT_EQ(Delete(CFG_DELDATA_DELETE), 0u);
    EXPECT_TRUE(IsNoted());
    // The deletion takes files away and leaves the running configuration as it is; port5 goes with
    // the restart.
    EXPECT_THAT(Running(), HasSubstr("port5"));
    // A saved file has a copy under ../runbak, and neither of the two may be left.
    EXPECT_FALSE(Exists("home/mine.cfg") || Exists("../runbak/home/mine.cfg"));
    Restart();
    EXPECT_EQ(Running(), factory);
}

// A deletion that is refused, or that no start has followed for two days, is taken back by a save.
TEST_F(Deletion, IsNotTakenBackOverAFileThatSomebodyHasChosen)
{
    constexpr uint32_t HOUR_MS = 3600000;
    Configure({"port port5 mtu 5000"}, "old.cfg");
    // The order differs between the rounds. First the file is chosen and then a deletion is
    // refused; after that a deletion is accepted and the file is chosen afterwards. Neither may
    // lead to a save that replaces the choice.
    for (const bool isRefused : {true, false}) {
        SCOPED_TRACE(isRefused);
        Configure({"port port5 mtu 6000"}, "new.cfg");
        if (!isRefused) {
            EXPECT_EQ(Delete(CFG_DELDATA_DELETE), 0u);
        }
        // After an accepted deletion this works only because old.cfg was not the startup file at
        // that time and has survived it.
        EXPECT_EQ(Ask(User(*this).Session().SetStartup("old.cfg"), ENOUGH_MS).result, 0u);
        if (isRefused) {
            EXPECT_EQ(Delete(CFG_DELDATA_NEW_STARTUP, CFG_BOARD_MASTER, 7), CFG_ERR_PARA_INVALID); // no such board
        }
        // 49 hours go one past the 48 after which a deletion is taken back, so a save that was due
        // would have happened by now.
        for (int hour = 0; hour < 49; ++hour)
            PLT_Advance(HOUR_MS);
        EXPECT_FALSE(IsNoted());
        Restart();
        // mtu 5000 comes from old.cfg. With new.cfg, or with a save of what was running, it would
        // be 6000.
        EXPECT_THAT(Running(), HasSubstr("mtu 5000"));
    }
}

// The first name goes into the model as the default file, the second is the file that the test
// saves to. In the last pair both are the same, so the next startup file is the default one
// itself.
struct Files {
    const char *byDefault, *next;
};
class NewStartupFile : public Deletion, public testing::WithParamInterface<Files>
{
    std::string MoreModel() const override { return std::string("row extpolicy 6=") + GetParam().byDefault; }
};

TEST_P(NewStartupFile, KeepsTheManagementNetwork)
{
    Configure({"probe 7 level 2"});
    // Read before port0 is removed and port5 and port6 are added. After the deletion port0 has to
    // be back and the other two gone, while the probe stays.
    const std::string kept = Running();
    Configure({"port port5 mtu 5000", "undo port port0"}, GetParam().next);
    Configure({"port port6"});
    EXPECT_EQ(Delete(CFG_DELDATA_NEW_STARTUP), 0u);
    // The second restart shows that the result lasts and is not used up by the first start.
    for (int start = 0; start < 2; ++start) {
        Restart();
        EXPECT_EQ(Running(), kept);
    }
}
INSTANTIATE_TEST_SUITE_P(Deletion, NewStartupFile,
                         testing::Values(Files{"qebcfg.zip", "mine.cfg"}, Files{"qebcfg.dat", "mine.cfg"},
                                         Files{"qebcfg.dat", "mine.zip"}, Files{"qebcfg.dat", "qebcfg.dat"}));

TEST_F(Deletion, ThatFailsIsFollowedByASave)
{
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    EXPECT_EQ(Delete(CFG_DELDATA_NEW_STARTUP, CFG_BOARD_MASTER, 7), CFG_ERR_PARA_INVALID);
    // The save follows the answer to the refused request, so it has to be waited for. It goes to
    // qebcfg.zip, although the configuration was saved as mine.cfg before.
    EXPECT_TRUE(Run([] { return Exists("home/qebcfg.zip"); }, ENOUGH_MS));
    // Changes made after that save must survive the restart as well, next to port5.
    Configure({"port port6"});
    Restart();
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port5"), HasSubstr("port6")));
}

TEST_F(Deletion, IsTakenBackByASaveAfterTwoDays)
{
    constexpr uint32_t HOUR_MS = 3600000;
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    EXPECT_EQ(Delete(CFG_DELDATA_DELETE), 0u);
    // 47 hours leave the deletion noted. The next one makes 48 * 3600000 = 172800000 ms, which is
    // two days, and the save becomes due.
    for (int hour = 0; hour < 47; ++hour)
        PLT_Advance(HOUR_MS);
    EXPECT_TRUE(IsNoted());
    PLT_Advance(HOUR_MS);
    // Both are awaited together: the note has gone and the file is there. Either one alone would
    // be half a withdrawal.
    EXPECT_TRUE(Run([&] { return !IsNoted() && Exists("home/qebcfg.zip"); }, ENOUGH_MS));
    Configure({"port port6"});
    Restart();
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port5"), HasSubstr("port6")));
}

TEST_F(DeletionBesideStandby, IsToldToItAndCanBeRepeated)
{
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    Fill();
    // Events logged so far must not count, as the loop below expects exact totals.
    PLT_LogReset();
    // The log is not cleared between the rounds, so the loop value is also the total: the same
    // deletion is accepted a second time and logs one more event.
    for (uint32_t alarms : {1, 2}) {
        EXPECT_EQ(Delete(CFG_DELDATA_NEW_STARTUP, CFG_BOARD_SLAVE), 0u);
        EXPECT_EQ(PLT_LogCount(PLT_SINK_EVENT, 0x08151034, nullptr), alarms);
    }
    // The request named the standby, yet the note is kept on this board too.
    EXPECT_TRUE(IsNoted());
    StartOtherAlone();
    EXPECT_THAT(Running(), Not(HasSubstr("port5")));
}

// Whoever comes up alone has a startup file that the other board lacks. What was deleted there is gone here, too, once
// that board has started without it; what a disk has lost is not.
TEST_F(DeletionBesideStandby, IsToldFromALostFileByTheNextStart)
{
    const std::string factory = Running();
    // The file vanishes from this board in both rounds, first without a deletion and then with
    // one. Only the deletion may make the other board start without port5.
    for (const bool isDeleted : {false, true}) {
        Configure({"port port5 mtu 5000"}, "mine.cfg");
        Fill();
        const std::string expected = isDeleted ? factory : Running();
        if (isDeleted) {
            EXPECT_EQ(Delete(CFG_DELDATA_DELETE, CFG_BOARD_MASTER, configuration.uiBoard), 0u);
        }
        other.Stop(SIGKILL);
        SwitchOff();
        // Removed by hand in both rounds, so that this board's start looks the same each time.
        // Where the deletion has already taken a file, remove only returns false.
        for (const char *area : {"home/", "../runbak/home/"})
            std::filesystem::remove(Real(std::string(area) + "mine.cfg"));
        Start();
        EXPECT_EQ(Running(), factory);
        Fill();
        StartOtherAlone();
        EXPECT_EQ(Running(), expected) << isDeleted;
    }
}

class DeletionWithDefaultFile : public DeletionBesideStandby
{
    std::string MoreModel() const override { return "row extpolicy 1=1"; } // a start takes that file without being told
};

TEST_F(DeletionWithDefaultFile, KeepsTheOtherBoardFromTakingIt)
{
    const std::string factory = Running();
    Configure({"port port5 mtu 5000"}, "qebcfg.zip");
    Fill();
    EXPECT_EQ(Delete(CFG_DELDATA_DELETE), 0u);
    StartThisAlone();
    Fill();
    StartOtherAlone();
    EXPECT_EQ(Running(), factory);
    // The deletion is used up by now: what is configured after it is there again after a restart.
    Configure({"port port6"});
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port6"));
}

class SharedDeletion : public DeletionBesideStandby
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.dat"; }
};

TEST_F(SharedDeletion, LeavesNothingOnEitherBoardUntilASaveTakesItBack)
{
    const std::string factory = Running();
    // The standby is present at the deletion, or is killed before it and filled after it, or sees
    // a save to the same file afterwards. Only the save brings the configuration back.
    for (std::string standby : {"follows", "comes late", "sees a save"}) {
        Configure({"port port5 mtu 5000"}, "qebcfg.dat");
        Fill();
        Configure({"port port6"});
        if (standby == "comes late")
            KillStandby();
        // Sent with board 0 instead of a board's number, and afterwards both boards have to come
        // up without the file.
        EXPECT_EQ(Delete(CFG_DELDATA_DELETE, CFG_BOARD_MASTER, 0), 0u);
        if (standby == "comes late")
            Fill();
        if (standby == "sees a save") {
            EXPECT_EQ(Ask(User(*this).Session().Save("qebcfg.dat"), ENOUGH_MS).result, 0u);
        }
        // Read after the save, so in that case it holds port6 as well as port5.
        const std::string expected = standby == "sees a save" ? Running() : factory;
        for (int board = 0; board < 2; ++board) {
            StartOtherAlone();
            EXPECT_EQ(Running(), expected) << standby << board;
        }
    }
}

TEST_F(SharedDeletion, ItsTwoDaysGoOnThroughATakeOver)
{
    constexpr uint32_t HOUR_MS = 3600000;
    Configure({"port port5 mtu 5000"}, "qebcfg.dat");
    Fill();
    SwitchOver();
    EXPECT_EQ(Delete(CFG_DELDATA_NEW_STARTUP, CFG_BOARD_MASTER, other.number), 0u);
    // IsNoted looks at board 1, but this deletion names the other board.
    const auto isNoted = [&] { return CFG_GetDbStateByBoardId(other.number, Local()) != nullptr; };
    ASSERT_TRUE(isNoted());
    // One hour passes before the takeover and 46 after it, which makes 47 with the note still
    // there. The 48th hour ends it. If the count began anew at the takeover, it would still be
    // noted then.
    Pass(HOUR_MS);
    TakeOver();
    for (int hour = 0; hour < 46; ++hour)
        PLT_Advance(HOUR_MS);
    EXPECT_TRUE(isNoted());
    PLT_Advance(HOUR_MS);
    EXPECT_TRUE(Run([&] { return !isNoted(); }, ENOUGH_MS));
    Pass(1000);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port5"));
}

TEST_F(DeletionBesideStandby, AnInitialisationByRebootEndsWithTwoNewBoards)
{
    constexpr uint32_t INITIALISE = 0x08156098;
    // Static because the reset hook is a lambda without captures. It keeps its value when the test
    // is repeated in one process, so it is cleared first.
    static bool hasRebooted;
    hasRebooted = false;
    const std::string factory = Running();
    Configure({"port port5 mtu 5000", "probe 7 level 2"}, "mine.cfg");
    Fill();
    PLT_SetResetHook([](uint32_t) { hasRebooted = true; });
    {
        User user(*this);
        const CFG_INITALL_ACTION byReboot{0, 0, CFG_INITALL_REBOOT};
        // The coroutine reads its captures from this lambda, so `ask` must outlive the task. It
        // does, being declared before it.
        const auto ask = [&]() -> board::Task<board::Reply> {
            co_return co_await user.Session().Act(INITIALISE, board::BytesOf(byReboot), 3);
        };
        // The board reboots instead of answering, so the task is held but never awaited. The end
        // of the block drops it, and the user with it, before the boards are started again.
        const board::Task<board::Reply> unanswered = ask();
        EXPECT_TRUE(Run([] { return hasRebooted; }, ENOUGH_MS));
    }
    PLT_SetResetHook(nullptr);
    EXPECT_TRUE(Run([&] { return !HasStandby(); }, ENOUGH_MS)) << "it would take over, with all that was running";
    // Each pass starts one board alone, and both must show the factory configuration and an
    // initialisation that is done.
    for (int board = 0; board < 2; ++board) {
        StartOtherAlone();
        EXPECT_EQ(Running(), factory) << board;
        EXPECT_EQ(Local()->stSession.stConfigInit.uiState, CFG_INITALL_DONE) << board;
    }
}

} // namespace

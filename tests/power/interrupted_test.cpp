// Starts and deletions in whose middle a partner says nothing, or the power fails.
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <ostream>
#include <string>
#include <utility>

#include "board/console/start.h"
#include "board/host/product.h"
#include "board/partner/action.h"
#include "cut.h"
#include "frame/entry/component_machine.h"
#include "held_back.h"
#include "query/long_action.h"
#include "restore/board_state.h"
#include "restore/dcn.h"
#include "restore/delete_data.h"
#include "restore/replay/auto_execution.h"
#include "restore/replay/first_buildrun.h"
#include "restore/translation/translation_task.h"
#include "session/config_init_all.h"
#include "session/session.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/starts.h"

using testing::AllOf;
using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;

namespace
{

// The stage is the 16-bit field right behind the message header, and it is read after the type has
// matched, since other types carry something else there.
HeldBack::Choice Stage(uint16_t stage)
{
    return [stage](const DMS_MSG &message) {
        return message.ucMsgType == CFG_CFGI_AUTO_EXEC &&
               MsgField<uint16_t>(&message, sizeof(CFG_CFGI_MSG_HDR)) == stage;
    };
}

// Tells requests of one message type apart by the class of the object they carry.
HeldBack::Choice Action(uint32_t cid)
{
    return [cid](const DMS_MSG &message) {
        return message.ucMsgType == CFG_CFGI_ACTION && board::ObjectOf(message)->uiClassId == cid;
    };
}

// ---- Starts

TEST_F(BoardScenario, AProcessThatDiesWhileItMakesABoardCostsNothing)
{
    ShutDown();
    folder += "/new";
    std::filesystem::create_directory(folder);
    // Each of these disks is what a cut at some moment of the making leaves. Making the board
    // again on top of it must succeed without any cleaning up first.
    const std::vector<std::string> disks = DisksOfEveryCut(folder, [&] { EXPECT_EQ(board::MakeBoard(folder), 0u); });
    for (const std::string &disk : disks) {
        SCOPED_TRACE(disk + " of " + std::to_string(disks.size()));
        PutDiskBack(disk, folder);
        EXPECT_EQ(board::MakeBoard(folder), 0u);
        Start();
        EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9000"));
        ShutDown();
    }
    // Takes off again what was appended above, so that the fixture ends with the folder it began
    // with.
    folder.resize(folder.size() - strlen("/new"));
}

// port5 is the mark of these tests: if it runs after a start, the configuration has been restored.
class SlowStart : public Starting<BoardScenario>
{
protected:
    void SetUp() override
    {
        Starting::SetUp();
        Configure({"port port5 mtu 5000"}, "mine.cfg");
    }
    // Looks at the whole log since the last PLT_LogReset(), so a test that asks this has to reset
    // the log before its start.
    static bool HasFailed() { return PLT_LogCount(0, 0, "AUTOEXE_TIMEOUT") != 0; }
};

// With true the held request is delivered after all. With false it is destroyed with its holder,
// and the start can go on only by a further request.
class FirstBuildrun : public SlowStart, public testing::WithParamInterface<bool>
{
};

// The DBMS gets its request late, or only when it is asked again.
TEST_P(FirstBuildrun, PutsACommitOffAndKeepsItsEdits)
{
    LeaveOnlyText();
    {
        board::Host host(folder, configuration);
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_DATA_READY; }, 0));
        // Set up between the two states, before the request goes out. The component then stays in
        // the waiting state for as long as the test wants.
        std::optional<HeldBack> request(std::in_place, CFG_CFGI_DATA_READY);
        ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT; }, ENOUGH_MS));
        User user(*this, host.Line());
        EXPECT_EQ(user.Edit("port early"), 0u);
        // The commit is refused, but the edit stays in the session. The second commit below
        // carries both "early" and "late", which is what the restart at the end looks for.
        EXPECT_EQ(user.Commit(), CFG_ERR_RESERVEDD);
        EXPECT_EQ(Local()->CompState, CFG_COMP_STATE_FIRST_BUILDRUN_WAIT);
        if (GetParam())
            request->Release();
        // Ends the holding in both cases. Without this a repeated request would be caught as well,
        // and the board would not become ready.
        request.reset();
        EXPECT_TRUE(Run([&] { return host.IsReady(); }, ENOUGH_MS));
        EXPECT_EQ(user.Edit("port late"), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(Ask(user.Session().Save("mine.cfg"), ENOUGH_MS).result, 0u);
    }
    Start();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port5"), HasSubstr("early"), HasSubstr("late")));
}
INSTANTIATE_TEST_SUITE_P(LateOrNever, FirstBuildrun, testing::Bool());

// Takes over the late and lost variants of the request, but here the user's edits are what
// disturbs the start.
class EarlyCommit : public FirstBuildrun
{
protected:
    static unsigned TemporarySessions()
    {
        unsigned count = 0;
        for (const CFG_SESSION_CB &session : Sessions())
            count += CFG_IsSysTempSession(&session);
        return count;
    }
    std::string MoreModel() const override
    {
        // The second field is the wait before the first build-run, set to the very step by which
        // the test moves the clock.
        return "row extpolicy 31=1\nrow cfgpolicy 1=15 2=" + std::to_string(CFG_FIRST_BUILDRUN_STEP_MS);
    }
};

TEST_P(EarlyCommit, PutsTheFirstBuildrunOffAndOutlastsAPowerCut)
{
    const std::string disk = folder + ".cut";
    // Counted on a board that has finished its start, as the measure for the count at the end.
    const unsigned usual = TemporarySessions();
    SwitchOff();
    {
        board::Host host(folder, configuration);
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_DATA_READY; }, 0));
        // The last argument makes edits take effect at once, so no commit follows them in this
        // test.
        User user(*this, host.Line(), true);
        PLT_Advance(CFG_FIRST_BUILDRUN_STEP_MS - 1000);
        EXPECT_EQ(user.Edit("port before"), 0u);
        std::optional<HeldBack> request(std::in_place, CFG_CFGI_DATA_READY);
        // Two advances of a step less one second are together longer than a step, provided a step
        // exceeds two seconds. Had the edit between them not restarted the wait, the request would
        // be out by now.
        PLT_Advance(CFG_FIRST_BUILDRUN_STEP_MS - 1000);
        EXPECT_EQ(request->Count(), 0u) << "its wait has begun anew";
        ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT; }, ENOUGH_MS));
        EXPECT_EQ(user.Edit("port during"), 0u);
        // An edit that comes while the DBMS is being asked takes the component back a state, and
        // its wait starts over.
        EXPECT_EQ(Local()->CompState, CFG_COMP_STATE_DATA_READY);
        if (GetParam())
            request->Release();
        request.reset();
        PLT_Advance(1000);
        // An answer to the request that was given up must not finish the start. One second is too
        // short for the new wait to have ended.
        EXPECT_FALSE(host.IsReady());
        // The copy is made before the board is ready and before "after" is edited. The start from
        // it below is therefore asked for "before" and "during" alone.
        CopyDisk(folder, disk);
        EXPECT_TRUE(Run([&] { return host.IsReady(); }, ENOUGH_MS));
        EXPECT_EQ(user.Edit("port after"), 0u);
        EXPECT_EQ(user.End(), 0u);
        EXPECT_EQ(TemporarySessions(), usual) << "the build-run that was put off leaves none";
    }
    Start();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port5"), HasSubstr("before"), HasSubstr("during"), HasSubstr("after")));
    ShutDown();
    PutDiskBack(disk, folder);
    Start();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port5"), HasSubstr("before"), HasSubstr("during")));
}
INSTANTIATE_TEST_SUITE_P(LateOrNever, EarlyCommit, testing::Bool());

class AutoExecution : public SlowStart, public testing::WithParamInterface<uint16_t>
{
};

TEST_P(AutoExecution, IsAwaitedForHalfAnHour)
{
    // Thirty minutes. The clock first goes to ten seconds before the limit, where nothing may have
    // failed, and then a minute on, which is fifty seconds past it.
    constexpr uint32_t WAIT_MS = 1800000;
    for (bool isAnswered : {true, false}) {
        // The first round uses the board that SetUp() left running. Its host is gone at the end of
        // the round, so the second has to start the board again.
        if (!isAnswered)
            Start();
        LeaveOnlyText();
        PLT_LogReset();
        board::Host host(folder, configuration);
        // Declared after the host and so destroyed before it: a request that is still held is lost
        // while the host exists.
        HeldBack request(Stage(GetParam()));
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        ASSERT_TRUE(Run([&] { return request.Count() != 0; }, ENOUGH_MS));
        PLT_Advance(WAIT_MS - 10000);
        EXPECT_FALSE(host.IsReady());
        EXPECT_FALSE(HasFailed());
        if (isAnswered) {
            request.Release();
            EXPECT_TRUE(Run([&] { return host.IsReady(); }, ENOUGH_MS));
            EXPECT_THAT(Running(), HasSubstr("port5"));
        }
        PLT_Advance(60000);
        // The minute has passed in both rounds, so this also shows that an answer given in time
        // puts an end to the timeout.
        EXPECT_EQ(HasFailed(), !isAnswered);
    }
}
INSTANTIATE_TEST_SUITE_P(Stages, AutoExecution,
                         testing::Values(CFG_AUTOEXEC_BEFORE_BUILDRUN, CFG_AUTOEXEC_RESTORED,
                                         CFG_AUTOEXEC_FIRST_BUILDRUN));

TEST_F(SlowStart, ABoardWhoseCommandLineDiesInTheReplaySaysThatItHasFailed)
{
    LeaveOnlyText();
    PLT_LogReset();
    board::Host host(folder, configuration);
    PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
    const auto isReplaying = [] {
        for (const CFG_SESSION_CB &session : Sessions())
            if (session.uiType == CFG_SSN_KIND_BUILDRUN)
                return true;
        return false;
    };
    // Single steps, so that the command line is taken away as soon as the session of the replay
    // exists. If nothing is left to do before that, the test ends here instead of looping.
    while (!isReplaying())
        ASSERT_TRUE(PLT_Step());
    PLT_RemovePeer(host.Line().Id(), true);
    EXPECT_TRUE(Run([] { return PLT_LogCount(0, 0, "BUILDRUN_RESTORE_CLI_UNAVAIL") != 0; }, 15000));
    // Uses up the whole minute, since the board must not become ready at any time in it.
    EXPECT_FALSE(Run([&] { return host.IsReady(); }, 60000)) << "not with half of its configuration";
}

// The data are gone by then, and the board goes on running.
TEST_F(SlowStart, AnInitialisationWhoseRebootNeverComesSavesWhatRuns)
{
    const std::string before = Running();
    {
        HeldBack reboot(Action(CFG_CLASS_UNDO_OR_REBOOT));
        // The action fails because its last request, the reboot, gets no answer. The count below
        // makes sure that it got that far and asked once.
        EXPECT_NE(Act(CFG_ACTION_INIT_ALL, CFG_INITALL_ACTION{0, 0, CFG_INITALL_REBOOT}, 3), 0u);
        EXPECT_EQ(reboot.Count(), 1u);
    }
    // The held reboot has been lost with its holder by now, so nothing but the component's own
    // handling can follow in this minute.
    PLT_Advance(60000);
    EXPECT_EQ(Local()->stSession.stConfigInit.uiState, CFG_INITALL_FAILED);
    Restart();
    // The restart shows that the running configuration was written back, although the
    // initialisation had already deleted the saved data.
    EXPECT_EQ(Running(), before);
}

// It is held at its last step, after which it would end the program.
TEST_F(SlowStart, ATranslatorTellsThatItIsStillRunning)
{
    constexpr uint32_t STATUS_MS = 30000;
    for (const char *path : {"data/lr/cfgTrans.txt", "data_ex/lr/cfgTrans.txt"})
        Put(path, "Translate stage:\r\nTranslate progress:\r\nTranslate result:\r\n");
    // Copied while the files are still in place, before LeaveOnlyText() changes what is on the
    // disk.
    for (const std::string file : {"mine.cfg", "device.sys"})
        Put("home_ex/" + file, Content("home/" + file));
    LeaveOnlyText();
    setenv("PLT_CFG_TRANS", "1", 1);
    setenv("SWM_CFG_FILE_NAME", "mine.cfg", 1);
    {
        board::Host host(folder, configuration);
        unsigned asked = 0;
        // The choice is called for every first request, so it can count one kind while it holds
        // another. The sum is taken before the decision and does not affect it.
        HeldBack last([&](const DMS_MSG &message) {
            asked += Action(CFG_CLASS_TRANS_PROGRESS)(message);
            return Stage(CFG_AUTOEXEC_RESTORED)(message);
        });
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        EXPECT_TRUE(Run([&] { return last.Count() != 0; }, ENOUGH_MS));
        PLT_Advance(3 * STATUS_MS);
        // Three intervals of 30 seconds give three reports. As the count began with the start,
        // this also says that none was sent before the hold.
        EXPECT_EQ(asked, 3u);
        EXPECT_THAT(Content("data_ex/lr/cfgTrans.txt"), HasSubstr("stage:running"));
    }
    // The environment belongs to the process, so later tests would otherwise start as translators
    // too.
    unsetenv("PLT_CFG_TRANS");
    unsetenv("SWM_CFG_FILE_NAME");
}

// ---- Starts that delete

class StartThatGivesUp : public Starting<BoardScenario>, public testing::WithParamInterface<int>
{
};

TEST_P(StartThatGivesUp, DoesSoThroughPowerCuts)
{
    // One whole start: if it comes up without a startup database, that is made through a session
    // of its own, which is closed before restore mode ends.
    const auto Begin = [&] {
        Start();
        if (board::LacksStartupDatabase()) {
            User user(*this);
            EXPECT_EQ(Wait(board::MakeStartupDatabase(user.Session()), ENOUGH_MS), 0u);
        }
        board::EndRestoreMode();
    };
    Configure({"port port5 mtu 5000"}, "mine.dat");
    SwitchOff();
    // Set while the board is off and before the disks are collected, so that the starts to be
    // interrupted find the mode.
    PLT_SysSet("sys", "restore_mode", std::to_string(GetParam()).c_str());
    for (const std::string &disk : DisksOfDifferentStarts(folder, Begin)) {
        SwitchOff();
        PutDiskBack(disk, folder);
        Begin();
        EXPECT_THAT(Running(), Not(HasSubstr("port5")));
    }
    // Only this start does so.
    Configure({"port later"});
    // A mode that outlived its start would delete this port as well.
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port later"));
}
INSTANTIATE_TEST_SUITE_P(Modes, StartThatGivesUp, testing::Values(int{CFG_DCN_DELETE}, int{CFG_DCN_NULL}));

// ---- Deletions

struct DeletionCase {
    uint32_t kind;
    // byDefault goes into the model's extpolicy row, next is the file that SetUp() saves to. Some
    // cases name the same file in both.
    std::string byDefault, next;
    // GoogleTest finds this by the type of its argument and uses it to describe the case.
    friend void PrintTo(const DeletionCase &one, std::ostream *out)
    {
        *out << one.kind << " " << one.byDefault << " " << one.next;
    }
};

class BrokenDeletion : public Starting<BoardScenario>, public testing::WithParamInterface<DeletionCase>
{
    std::string MoreModel() const override { return "row extpolicy 6=" + GetParam().byDefault; }

protected:
    void SetUp() override
    {
        Starting::SetUp();
        // What must be left after a deletion is recorded as SetUp() goes along. For a new startup
        // it is taken again below, because there the probe's setting outlives the deletion.
        deleted = Running();
        Configure({"probe 7 level 2"});
        if (GetParam().kind == CFG_DELDATA_NEW_STARTUP)
            deleted = Running();
        Configure({"port port5 mtu 5000"}, GetParam().next);
        // Saved to no named file, yet part of what a deletion that failed has to leave intact.
        Configure({"port unsaved"});
        all = Running();
    }
    uint32_t Delete()
    {
        return Act(CFG_ACTION_DELETE_CONFIG_DATA, CFG_DELETE_DATA_REQ{1, GetParam().kind, CFG_BOARD_MASTER, 0}, 4);
    }
    std::string all, deleted;
};

TEST_P(BrokenDeletion, APowerCutLeavesAllOrNothing)
{
    bool isAnswered = false;
    std::vector<bool> wasAnswered;
    // The second callback notes at each cut whether the deletion had been answered, so
    // wasAnswered[i] belongs to disks[i].
    const std::vector<std::string> disks = DisksOfEveryCut(
        folder,
        [&] {
            EXPECT_EQ(Delete(), 0u);
            isAnswered = true;
        },
        [&] { wasAnswered.push_back(isAnswered); });
    for (size_t i = 0; i < disks.size(); ++i) {
        StartOnDisk(disks[i]);
        // Before the answer either state will do. After it both alternatives are the same, and the
        // old configuration may not come back.
        EXPECT_THAT(Running(), AnyOf(wasAnswered[i] ? deleted : all, deleted)) << "cut " << i;
    }
}

TEST_P(BrokenDeletion, ASilentPartnerCostsNothing)
{
    for (bool isDbms : {false, true}) {
        // The DBMS is asked to save in the deletion for a new startup, so the second round is for
        // that kind alone.
        if (isDbms && GetParam().kind != CFG_DELDATA_NEW_STARTUP)
            continue;
        {
            // Holds the first save and lets later ones through: the exchange yields false once and
            // true from then on. It is reached for saves alone, so other messages do not use it
            // up.
            const HeldBack::Choice firstSave = [done = false](const DMS_MSG &message) mutable {
                return message.ucMsgType == CFG_CFGI_SAVE && !std::exchange(done, true);
            };
            HeldBack request(isDbms ? firstSave : Action(CFG_CLASS_DELETE_BOARD_DATA));
            EXPECT_NE(Delete(), 0u);
            EXPECT_EQ(request.Count(), 1u);
        }
        EXPECT_FALSE(CFG_GetDbStateByBoardId(1, Local()));
        // Each round adds a port of its own, since the first round's port is still there in the
        // second. It shows that the board takes and keeps changes after the failed deletion.
        Configure({isDbms ? "port later2" : "port later1"});
        all = Running();
        Restart();
        EXPECT_EQ(Running(), all);
    }
    // The failed attempts must not stand in the way of a later one.
    EXPECT_EQ(Delete(), 0u);
    Restart();
    EXPECT_EQ(Running(), deleted);
}
INSTANTIATE_TEST_SUITE_P(Kinds, BrokenDeletion,
                         testing::Values(DeletionCase{CFG_DELDATA_DELETE, "qebcfg.zip", "mine.cfg"},
                                         DeletionCase{CFG_DELDATA_DELETE, "qebcfg.zip", "qebcfg.zip"},
                                         DeletionCase{CFG_DELDATA_NEW_STARTUP, "qebcfg.zip", "mine.cfg"},
                                         DeletionCase{CFG_DELDATA_NEW_STARTUP, "qebcfg.dat", "mine.zip"},
                                         DeletionCase{CFG_DELDATA_NEW_STARTUP, "qebcfg.dat", "qebcfg.dat"}));

} // namespace

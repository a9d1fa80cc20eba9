// An operator wants every lock recycled that he sees, all through the work that has taken it.
#include <functional>
#include <list>
#include <map>
#include <optional>
#include <ostream>
#include <set>
#include <string>
#include <utility>

#include "checkpoint/user_label.h"
#include "commit/trial/testrun_abort.h"
#include "frame/list.h"
#include "ha/upgrade/upgrade.h"
#include "held_back.h"
#include "query/action.h"
#include "restore/board_state.h"
#include "restore/delete_data.h"
#include "session/lock/lock.h"
#include "session/lock/lock_recycle.h"
#include "session/session.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/virtual_systems.h"
#include "vs/reset.h"

namespace
{

// Told uses NO_ANSWER for a question still open; a reply with result 0 and no info code looks the
// same.
constexpr uint32_t NO_ANSWER = 0, RESTART = CFG_INFO_RECYCLE_RESTART;
constexpr uint8_t TRIAL = 3;

// Each public method runs one piece of work that takes a lock, and Look asks for the recycling of
// the locks it finds meanwhile. Watch makes Look run before each message; Until and Follow also
// call it as they wait. The answers gather in told, and the test compares them once the locks are
// gone.
class Watched : public WithVirtualSystems<BoardPair>
{
public:
    void StartFromAFile()
    {
        ASSERT_EQ(Configure(0, {"port a"}), 0u);
        ASSERT_EQ(SaveForNextStart(0, "kept.cfg"), 0u);
        SwitchOff();
        // Watch stands before Start, or the locks of the start itself would go unseen.
        Watch();
        Start();
    }
    void Batch()
    {
        Watch();
        other.Start(folder);
        StepUntil([&] { return Look(); });
        ASSERT_TRUE(Until([&] { return HasStandby(); }));
    }
    void TakeOverInACommit()
    {
        Fill();
        SwitchOver();
        other.Type("tunnel 0 1 delay 20\ncommit");
        // The kill must fall while a commit is taking effect, so the steps go on until some
        // session is in that state.
        StepUntil([] {
            for (const CFG_SESSION_CB &session : Sessions())
                if (session.usState == CFG_SESSION_STATE_COMMIT_EFFECT)
                    return true;
            return false;
        });
        Watch();
        other.Stop(SIGKILL);
        ASSERT_TRUE(Until([&] { return Host().IsReady() && !Local()->stBackupCb.pvPromptLockTimer; }));
    }
    void StartOfAVirtualSystem()
    {
        SaveRed();
        ASSERT_EQ(SaveForNextStart(0, "kept.cfg"), 0u);
        SwitchOff();
        Watch();
        RestartFromText();
    }
    // Serves both Reset and ResetByRollback; the mode comes from the row that MoreModel adds.
    void ResetOfAVirtualSystem()
    {
        SaveRed();
        Watch();
        ASSERT_EQ(Reset(RED), 0u);
        EXPECT_TRUE(ComesToRun(RED));
    }
    void CommitBesideAStandby()
    {
        Fill();
        User user(*this);
        ASSERT_EQ(user.Edit("port a"), 0u);
        EXPECT_EQ(Follow(user.Session().Commit()), 0u);
    }
    void CheckpointBesideAStandby()
    {
        Fill();
        ASSERT_EQ(Configure(0, {"port a"}), 0u);
        User user(*this);
        CFG_USER_LABEL_CKP_REC record{};
        CopyText(record.szLabel, "mine");
        EXPECT_EQ(Follow(user.Session().Act(CFG_ACTION_USER_LABEL_CKP, board::BytesOf(record), 3)), 0u);
    }
    void RollbackBesideAStandby()
    {
        Fill();
        ASSERT_EQ(SaveForNextStart(0, "kept.cfg"), 0u);
        ASSERT_EQ(Configure(0, {"port a"}), 0u);
        User user(*this);
        const board::Session::Earlier earlier{.file = "kept.cfg"};
        EXPECT_EQ(Follow(user.Session().Rollback(earlier)), 0u);
    }
    // No Watch here: Look asks once while the script holds the lock. The other user's edit must
    // then be refused and the script's own unlock must succeed, as they would with no question
    // asked.
    template <uint32_t transaction> void Script()
    {
        User script(*this);
        const CFG_SCRIPT_LOCK_PARA lock{transaction, script.Id(), 0, CFG_SCRIPT_LOCK_EXCLUSIVE, 0};
        ASSERT_EQ(Ask(script.Session().LockForScript(lock)).result, 0u);
        Look();
        EXPECT_NE(User(*this, true).Edit("port a"), 0u);
        EXPECT_EQ(Ask(script.Session().LockForScript(lock, CFG_BLOCK_SCRIPT_UNLOCK)).result, 0u);
    }
    void ObjectsForAnApplication()
    {
        Watch();
        EXPECT_EQ(Wait(Host().App().FetchObjects(), MINUTE_MS), 0u);
    }
    void FileForAnApplication()
    {
        std::string path;
        Watch();
        EXPECT_EQ(Wait(Host().App().FetchFile(path), MINUTE_MS), 0u);
    }
    void VerificationByTheStandby()
    {
        Fill();
        const CFG_ISSU_STATE_REC state{CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_SERVES};
        ASSERT_EQ(Ask(board::Session(Agent()).Act(CFG_ACTION_ISSU_STATE, board::BytesOf(state), 2)).result, 0u);
        // The standby is silenced before the check begins, so that the lock lasts while Look asks.
        // The comma makes the condition false throughout, so it does not cut the 1000 short.
        other.Silence(true);
        board::Task<uint32_t> check = Host().App().CheckCode(true);
        PassBesideSilence(1000, [&] { return Look(), false; });
        other.Silence(false);
        EXPECT_EQ(Wait(std::move(check), MINUTE_MS), 0u);
    }
    void DeletionOfData()
    {
        User user(*this);
        const CFG_DELETE_DATA_REQ request{1, CFG_DELDATA_DELETE, CFG_BOARD_MASTER, 0};
        Watch();
        EXPECT_EQ(Ask(user.Session().Act(CFG_ACTION_DELETE_CONFIG_DATA, board::BytesOf(request), 4), MINUTE_MS).result,
                  0u);
    }
    // Both sides set the mtu of port1, 1111 against 2222, and the later commit must meet the
    // conflict. Nothing looks for locks here: the first question comes from the test itself, after
    // this method has returned.
    void Conflict()
    {
        User user(*this);
        ASSERT_EQ(user.EndTransaction(), 0u);
        ASSERT_EQ(Ask(user.Session().Begin(false, 5, 10)).result, 0u);
        ASSERT_EQ(user.Edit("port port1 mtu 1111"), 0u);
        ASSERT_EQ(Configure(0, {"port port1 mtu 2222"}), 0u);
        ASSERT_EQ(user.Commit(), CFG_ERR_CONFIG_CONFLICT);
    }
    void TrialThatRunsOut()
    {
        User user(*this);
        ASSERT_EQ(user.Edit("port a"), 0u);
        Watch();
        ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 60}), 0u);
        // Until waits three minutes at most, enough for the trial of 60 seconds to run out and the
        // port to go.
        EXPECT_TRUE(Until([] { return Running().find("port a\n") == std::string::npos; }));
    }
    void TrialThatAManagerEnds()
    {
        User user(*this), manager(*this, false, {.userGroup = 1});
        ASSERT_EQ(user.Edit("port a"), 0u);
        // At 600 seconds the trial cannot run out during the minute that Ask waits below, so its
        // end is the manager's doing.
        ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 600}), 0u);
        const CFG_ABORT_TRIAL_REC record{.usTargetSession = user.Id(), .ucAbortType = CFG_ABORT_BY_ACTION};
        Watch();
        EXPECT_EQ(Ask(manager.Session().Act(CFG_ACTION_ABORT_TRIAL, board::BytesOf(record), 3), MINUTE_MS).result, 0u);
    }
    // Two trials with an edit each, a third without one and a plain commit to confirm, all with
    // Watch on. Here the table expects the lock of a commit to be answered with the trial's code,
    // not with RESTART.
    void TrialThatGrows()
    {
        User user(*this);
        Watch();
        for (const char *line : {"port a", "port b"}) {
            ASSERT_EQ(user.Edit(line), 0u);
            ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 600}), 0u);
        }
        EXPECT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 600, .label = "again"}), 0u);
        EXPECT_EQ(user.Commit({.label = "kept"}), 0u);
    }

protected:
    // The watch goes first, since it could start new questions while the old ones are cleared. The
    // tasks hold sessions and refer to this object, so they must go before the base tears down.
    void TearDown() override
    {
        watch.reset();
        questions.clear();
        BoardPair::TearDown();
    }
    // Asks for each lock that no question is under way for; whether there is any lock.
    bool Look()
    {
        bool any = false;
        for (const CFG_VR_CTRL_CB &domain : ListOf<CFG_VR_CTRL_CB>(Local()->stVrList))
            for (const CFG_LOCK_NODE &lock : ListOf<CFG_LOCK_NODE>(domain.stCfgLock.stLockList)) {
                any = true;
                // open has the pairs of event and session still unanswered. A lock found twice
                // before its answer gives one question; once Recycle has erased the pair, the next
                // Look asks again. Locks already asked about still count for the return value.
                if (open.emplace(lock.LockEvt, lock.SessionID).second)
                    questions.push_back(Recycle(lock.LockEvt, lock.SessionID));
            }
        return any;
    }
    // The question then arrives before the answer to what the component is sending.
    void Watch()
    {
        watch.emplace([this] { Look(); });
    }
    bool Until(const std::function<bool()> &isSo)
    {
        // The comma throws away what Look returns; isSo alone decides whether the wait is over.
        return Run([&] { return Look(), isSo(); }, 3 * MINUTE_MS);
    }
    // What he was told, with the event of the lock.
    std::set<std::pair<uint32_t, uint32_t>> Told() const
    {
        std::set<std::pair<uint32_t, uint32_t>> all = told;
        for (const auto &[event, session] : open)
            all.emplace(event, NO_ANSWER);
        return all;
    }

private:
    // The file gets vlan 3 1 while vlan 3 2 runs, so what is saved differs from what is running.
    void SaveRed()
    {
        EXPECT_EQ(Create(RED, "red"), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
        EXPECT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
    }
    // He asks without a pause, and so also while the work waits for the standby.
    uint32_t Follow(board::Asker::Question &&question)
    {
        constexpr uint32_t MESSAGES = 5000;
        // ResultOf keeps a reference to the question, which lives no longer than the caller's
        // expression; hence the work is waited for before returning.
        board::Task<uint32_t> work = ResultOf(question);
        Watch();
        StepUntil([&] { return Look(), work.Done(); }, MESSAGES);
        return Wait(std::move(work), MINUTE_MS);
    }
    static board::Task<uint32_t> ResultOf(board::Asker::Question &question)
    {
        board::Reply reply = co_await question;
        co_return reply.result;
    }
    // record and asking live in the coroutine's frame and so last until the reply. An info code in
    // the message takes precedence over the result in told. Erasing the pair from open lets Look
    // ask for the same lock again.
    board::Task<uint32_t> Recycle(uint32_t event, uint16_t holder)
    {
        const CFG_RECYCLE_REC record{0, holder};
        board::Session asking(Agent());
        board::Asker::Question question = asking.Act(CFG_ACTION_RECYCLE, board::BytesOf(record), 2);
        board::Reply reply = co_await question;
        const CFGI_INFOCODE_ITEM *item = CMF_GetInfoCodeHandle(reply.message.get(), 0);
        told.emplace(event, item ? item->uiInfoCode : reply.result);
        open.erase({event, holder});
        co_return reply.result;
    }

    std::optional<BeforeEachMessage> watch;
    std::list<board::Task<uint32_t>> questions;
    std::set<std::pair<uint32_t, uint16_t>> open;
    std::set<std::pair<uint32_t, uint32_t>> told;
};

struct Work {
    const char *name;
    void (Watched::*run)();
    // A minimum: other events may turn up, and one event may get several answers, but each pair
    // here must be among them.
    std::map<uint32_t, uint32_t> answers; // by the events of its locks
    CFG_VS_RESET_MODE reset = CFG_VS_RESET_REPLACE;
};
// The name becomes part of the test's name through PrintToStringParamName, so it has to be unique
// and made of letters, digits or underscores.
void PrintTo(const Work &work, std::ostream *out)
{
    *out << work.name;
}

const Work WORKS[] = {
    {"Start", &Watched::StartFromAFile, {{CFG_ERR_FIRST_BUILDRUN_LOCK, NO_ANSWER}, {CFG_ERR_RESERVEDD, RESTART}}},
    {"Batch", &Watched::Batch, {{CFG_ERR_IS_BATCH_BAK_LOCK, RESTART}}},
    {"TakeOverInACommit", &Watched::TakeOverInACommit, {{CFG_ERR_IS_COMMIT, RESTART}}},
    {"Restore", &Watched::StartOfAVirtualSystem, {{CFG_ERR_IS_VS_RESTORE, RESTART}}},
    {"Reset",
     &Watched::ResetOfAVirtualSystem,
     {{CFG_ERR_IS_VS_RESTORE, RESTART}, {CFG_ERR_IS_VS_SAVE_RESTORECKP, RESTART}}},
    {"ResetByRollback", &Watched::ResetOfAVirtualSystem, {{CFG_ERR_IS_ROLLBACK, RESTART}}, CFG_VS_RESET_ROLLBACK},
    {"Commit", &Watched::CommitBesideAStandby, {{CFG_ERR_IS_COMMIT, RESTART}}},
    {"Checkpoint", &Watched::CheckpointBesideAStandby, {{CFG_ERR_IS_COMMIT, RESTART}}},
    {"Rollback", &Watched::RollbackBesideAStandby, {{CFG_ERR_IS_ROLLBACK, RESTART}}},
    {"Script", &Watched::Script<CFG_SSN_TRANS_NONE>, {{CFG_ERR_IS_LOCK_CONFIG, RESTART}}},
    {"Download", &Watched::Script<7>, {{CFG_ERR_IS_LOCK_CONFIG, RESTART}}},
    {"Objects", &Watched::ObjectsForAnApplication, {{CFG_ERR_IS_REQUEST_APPDATA, RESTART}}},
    {"File", &Watched::FileForAnApplication, {{CFG_ERR_IS_GET_APPCONFIGDATA, RESTART}}},
    {"Verification", &Watched::VerificationByTheStandby, {{CFG_ERR_IS_LOCCFGVERI, RESTART}}},
    {"Deletion", &Watched::DeletionOfData, {{CFG_LOCKEVT_DEL_CONFIG_DATA, RESTART}}},
    {"Conflict", &Watched::Conflict, {{CFG_ERR_CONFIG_CONFLICT, CFG_INFO_RECYCLE_KILLUSER}}},
    {"TrialRunsOut",
     &Watched::TrialThatRunsOut,
     {{CFG_ERR_IS_TESTRUN, CFG_INFO_RECYCLE_TESTRUN}, {CFG_ERR_IS_ROLLBACK, RESTART}}},
    {"TrialEnded", &Watched::TrialThatAManagerEnds, {{CFG_ERR_IS_ROLLBACK, RESTART}}},
    {"TrialGrows", &Watched::TrialThatGrows, {{CFG_ERR_IS_COMMIT, CFG_INFO_RECYCLE_TESTRUN}}},
};

class Recycling : public Watched, public testing::WithParamInterface<Work>
{
    std::string MoreModel() const override { return "row cfgpolicy 1=45 2=" + std::to_string(GetParam().reset); }
};

TEST_P(Recycling, LeavesALockToTheWorkThatHoldsIt)
{
    // An ASSERT that fails in the work leaves just that method; this ends the test as well.
    ASSERT_NO_FATAL_FAILURE((this->*GetParam().run)());
    EXPECT_TRUE(Until([&] { return !Look(); }));
    EXPECT_THAT(Told(), testing::IsSupersetOf(GetParam().answers));
    // This covers locks outside the table too: none may be reported as recycled while its work
    // goes on.
    for (const auto &[event, answer] : Told())
        EXPECT_NE(answer, CFG_INFO_RECYCLE_COMPLETED) << std::hex << event;
}

INSTANTIATE_TEST_SUITE_P(Kinds, Recycling, testing::ValuesIn(WORKS), testing::PrintToStringParamName());

} // namespace

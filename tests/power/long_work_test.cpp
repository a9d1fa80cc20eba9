// Work that takes many steps, disturbed at each of them: by a partner that is slow or silent, by the end
// of its session, and by an operator who wants its locks recycled.
#include <list>
#include <optional>
#include <ostream>
#include <string>
#include <utility>

#include "checkpoint/checkpoint_file.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/user_label.h"
#include "frame/list.h"
#include "held_back.h"
#include "query/action.h"
#include "query/long_action.h"
#include "session/config_init_all.h"
#include "session/lock/lock_recycle.h"
#include "tests/commit/scripted_fixture.h"

namespace
{

using board::Session;
using Question = board::Asker::Question;

constexpr uint8_t ABORT = 2, TRIAL = 3;
constexpr uint32_t MINUTE_MS = 60000;

// Each begins after a commit of "port a".
struct Work {
    const char *name;
    // Whether "port a" has to be gone once the work has succeeded.
    bool takesThePortAway;
    Question (*begin)(Session &session);
    // The commit that comes before is then a trial one, which the work can abort.
    bool isOnTrial = false;
    // For how long each request may be delayed without making the work fail. With 0 it is released
    // without the clock being moved.
    uint32_t mayWaitMinutes = 2;
};
// The names of the tests are made from this, so each has to be unique and of letters, digits and
// underscores.
void PrintTo(const Work &work, std::ostream *out)
{
    *out << work.name;
}

// Used in two ways: as the parameters of the tests, and by index as the second work that gets in
// the way of the first.
const Work WORKS[] = {
    {"Rollback", true, [](Session &session) { return session.Rollback({.commits = 1}); }},
    {"Abort", true, [](Session &session) { return session.Commit({.kind = ABORT}); }, true},
    {"Clear", true, ClearPort},
    {"Initialisation", true,
     [](Session &session) {
         return session.Act(CFG_ACTION_INIT_ALL, board::BytesOf(CFG_INITALL_ACTION{0, 0, CFG_INITALL_ROLLBACK}), 3);
     }},
    {"Save", false, [](Session &session) { return session.Save("mine.dat"); }},
    {"LabelledCommit", false,
     [](Session &session) { return session.Commit({.label = "s" + std::to_string(session.Id())}); }},
    {"LabelledCheckpoint", false,
     [](Session &session) {
         CFG_USER_LABEL_CKP_REC record{};
         // The session's number keeps the labels of sessions with different numbers apart.
         snprintf(record.szLabel, sizeof record.szLabel, "s%u", session.Id());
         return session.Act(CFG_ACTION_USER_LABEL_CKP, board::BytesOf(record), 3);
     },
     false, 0},
    {"DeletionOfCheckpoints", false,
     [](Session &session) { return session.Act(CFG_ACTION_DEL_CKP, board::BytesOf(uint32_t{1}), 1); }, false, 0},
};

class LongWork : public ScriptedBoard, public testing::WithParamInterface<Work>
{
protected:
    void SetUp() override
    {
        ScriptedBoard::SetUp();
        manager.emplace(PLT_TYPE_SNMP); // waits for a clear's end
    }
    void TearDown() override
    {
        // The manager is a peer of the board and has to go before the board does.
        manager.reset();
        ScriptedBoard::TearDown();
    }
    bool HasPort() const { return Running().find("port a\n") != std::string::npos; }
    void Prepare(User &user)
    {
        // A port left by an earlier round is removed first, so that the last commit really adds it
        // and there is something to take back.
        if (HasPort()) {
            ASSERT_EQ(user.Edit("undo port a"), 0u);
            ASSERT_EQ(user.Commit(), 0u);
        }
        ASSERT_EQ(user.Edit("port a"), 0u);
        ASSERT_EQ(GetParam().isOnTrial ? user.Commit({.kind = TRIAL, .trialSeconds = 600}) : user.Commit(), 0u);
    }
    static board::Task<uint32_t> Begin(User &user)
    {
        // The question is kept in the coroutine while it waits for the reply.
        Question question = GetParam().begin(user.Session());
        board::Reply reply = co_await question;
        co_return reply.result;
    }
    static void Leap(uint32_t minutes, const std::function<bool()> &isEnough)
    {
        // Goes by single minutes, so that what falls due is handled in between and the leap can
        // end early. With 0 minutes nothing moves.
        while (minutes-- && !isEnough()) {
            PLT_ClockMove(MINUTE_MS);
            PLT_RunUntilIdle(20000);
        }
    }

    // Each request of the component in turn is held up for so long.
    void HoldEachRequest(uint32_t minutes, bool mustSucceed)
    {
        unsigned step = 0;
        for (; !HasFailure(); ++step) {
            User user(*this, *manager);
            ASSERT_NO_FATAL_FAILURE(Prepare(user));
            unsigned sent = 0;
            std::string which;
            HeldBack held([&](const DMS_MSG &message) {
                // With step 1 the first request raises sent to 1 and passes, the second raises it
                // to 2 and is held, and later ones exceed it. The name is kept for the trace.
                if (sent++ == step)
                    which = "request " + std::to_string(step) + " of type " + std::to_string(message.ucMsgType);
                return sent == step + 1;
            });
            board::Task<uint32_t> work = Begin(user);
            Run([&] { return work.Done() || held.Count(); }, MINUTE_MS);
            // The work ended before it sent that many requests, so all have had their turn.
            if (!held.Count())
                break;
            SCOPED_TRACE(which);
            Leap(minutes, [&] { return work.Done(); });
            // A partner that stays silent must not keep the work open: it has to be over before
            // the request is released.
            EXPECT_TRUE(mustSucceed || work.Done());
            // Let go even if the work has given up by now, so a request that comes much too late
            // is tried too.
            held.Release();
            const uint32_t result = Wait(std::move(work), MINUTE_MS);
            EXPECT_TRUE(result == CFG_OK || !mustSucceed) << std::hex << result;
            EXPECT_TRUE(Run([&] { return !IsLocked(); }, 11 * MINUTE_MS));
            // After an error the port may be there or not. After success its presence must fit the
            // kind of work.
            EXPECT_TRUE(result || HasPort() != GetParam().takesThePortAway);
            EXPECT_EQ(StateOf(user), CFG_SESSION_STATE_READY);
            EXPECT_EQ(user.End(), 0u);
        }
        // A kind of work that asks nobody would pass without having tested anything.
        EXPECT_GT(step, 0u);
    }

    std::optional<board::Agent> manager;
};

TEST_P(LongWork, ASlowPartnerOnlyDelaysIt)
{
    HoldEachRequest(GetParam().mayWaitMinutes, true);
}

TEST_P(LongWork, ASilentPartnerEndsItAndLeavesNothingLocked)
{
    // Eleven hours.
    HoldEachRequest(11 * 60, false);
}

// The partner has done its part. The component gives up, or hears of it too late: what it says is true all the same,
// for the applications and the checkpoints, too.
TEST_P(LongWork, SaysWhatHasBecomeOfItWhenAnAnswerIsLostOrLate)
{
    for (unsigned number = 0; !HasFailure(); ++number) {
        User user(*this, *manager);
        ASSERT_NO_FATAL_FAILURE(Prepare(user));
        // Counts answers of all partners from the moment the work begins, as Prepare() is already
        // done.
        HeldAnswer held(number);
        board::Task<uint32_t> work = Begin(user);
        Run([&] { return work.Done() || held.HasCome(); }, MINUTE_MS);
        if (!held.HasCome())
            break;
        // Even numbers stay lost, odd ones are delivered after the work has ended.
        SCOPED_TRACE(std::to_string(number) + ", " + held.Name() + (number % 2 ? ", late" : ", lost"));
        Leap(11 * 60, [&] { return work.Done(); });
        const uint32_t result = Wait(std::move(work), MINUTE_MS);
        // With these two codes the caller is told that the outcome is unknown, so the port is not
        // checked.
        const bool isOpen =
            result == CFG_ERR_MSG_PROC_TIME_OUT || result == CFG_ERR_ROLLBACK_TIMEOUT; // "look yourself"
        if (GetParam().takesThePortAway && !isOpen) {
            // For result 0 the port must be gone, and likewise for the code that says that the
            // rollback finished without a checkpoint. With any other error it must still be there.
            EXPECT_EQ(HasPort(), result && result != CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT) << std::hex << result;
        }
        if (number % 2)
            held.Release();
        EXPECT_TRUE(Run([&] { return !IsLocked(); }, 60 * MINUTE_MS)); // so long a commit within the work may take
        // The condition is never met, so a full minute passes in which what is left over can be
        // worked off.
        Run([&] { return false; }, MINUTE_MS);
        EXPECT_EQ(Wait(Host().App().CheckCode(), MINUTE_MS), 0u) << "the application holds something else";
        // A checkpoint in the list without a file, or with an empty one, could not be rolled back
        // to.
        for (const CFG_CKP_INFO &one : ListOf<CFG_CKP_INFO>(CFG_GetCurVsCkpCb(0, Local())->stNormalList))
            EXPECT_NE(CFG_GetCkpFileSize(0, one.stRec.uiCommitId, Local()), 0u) << one.stRec.uiCommitId;
        EXPECT_EQ(user.End(), 0u);
    }
}

TEST_P(LongWork, LeavesNothingWhenItsSessionEndsOrItsAgentDies)
{
    const auto sessions = [] {
        unsigned count = 0;
        for ([[maybe_unused]] const CFG_SESSION_CB &session : Sessions())
            ++count;
        return count;
    };
    // Counted with the manager present and no user's session open, which is the state that each
    // round has to come back to.
    const unsigned usual = sessions();
    for (const bool dies : {false, true}) {
        bool wasDone = false;
        for (unsigned steps = 0; !wasDone && !HasFailure(); ++steps) {
            SCOPED_TRACE(std::to_string(steps) + (dies ? " steps, then death" : " steps"));
            {
                User user(*this, *manager);
                ASSERT_NO_FATAL_FAILURE(Prepare(user));
                board::Task<uint32_t> work = Begin(user);
                unsigned taken = 0;
                // The step is the last condition, so none is taken once the count is reached or
                // the work is done.
                while (taken < steps && !work.Done() && PLT_Step())
                    ++taken;
                // Fewer steps than allowed means that the work ran out of them. More would change
                // nothing, so this round is the last.
                wasDone = taken < steps;
                if (dies) {
                    PLT_RemovePeer(manager->Id(), true);
                } else {
                    EXPECT_EQ(Wait(user.Session().End(), MINUTE_MS), 0u);
                }
            }
            // Comes after the block, in which the session and the unfinished work have been given
            // up.
            EXPECT_TRUE(Run([&] { return !IsLocked() && sessions() == usual; }, 11 * MINUTE_MS));
            // The dead agent is of no more use, and the next round opens its session through the
            // manager.
            if (dies)
                manager.emplace(PLT_TYPE_SNMP);
        }
    }
}

// Whichever of the two is refused: the newest checkpoint is what runs, and so is the next start.
TEST_P(LongWork, MeetsAnothersWorkAtAnyStep)
{
    bool wasDone = false;
    for (unsigned steps = 0; !wasDone && !HasFailure(); steps += 2) {
        // Steps rise by two and the eight works and the plain commit make nine kinds, so all of
        // them get their turn: 0, 2, 4, 6, 8, then 10 gives 1, 12 gives 3. Kind 8 is the commit.
        const size_t kind = steps % (std::size(WORKS) + 1);
        SCOPED_TRACE(std::to_string(steps) + " steps, then " +
                     (kind < std::size(WORKS) ? WORKS[kind].name : "a commit"));
        User user(*this, *manager), other(*this, *manager);
        ASSERT_NO_FATAL_FAILURE(Prepare(user));
        // The mtu differs from round to round, so that the plain commit has something to change
        // each time.
        ASSERT_EQ(other.Edit(kind < std::size(WORKS) ? "port port1" : "port port1 mtu " + std::to_string(2000 + steps)),
                  0u);
        board::Task<uint32_t> work = Begin(user);
        unsigned taken = 0;
        while (taken < steps && !work.Done() && PLT_Step())
            ++taken;
        wasDone = taken < steps;
        const uint32_t second =
            Ask(kind < std::size(WORKS) ? WORKS[kind].begin(other.Session()) : other.Session().Commit(), MINUTE_MS)
                .result;
        const uint32_t first = Wait(std::move(work), MINUTE_MS);
        // One of them may be refused for the sake of the other, but not both.
        EXPECT_TRUE(first == CFG_OK || second == CFG_OK) << std::hex << first << " " << second;
        EXPECT_EQ(user.End(), 0u);
        EXPECT_EQ(other.End(), 0u);
        EXPECT_TRUE(Run([&] { return !IsLocked(); }, 11 * MINUTE_MS));
        User tidy(*this);
        // Taken before a further commit, whose rollback has to lead back to exactly this. If the
        // newest checkpoint were not what runs, the difference would show here.
        const std::string running = Running();
        EXPECT_EQ(tidy.Edit("port last"), 0u);
        EXPECT_EQ(tidy.Commit(), 0u);
        EXPECT_EQ(Ask(tidy.Session().Rollback({.commits = 1}), MINUTE_MS).result, 0u);
        EXPECT_EQ(Running(), running);
        // Clears the checkpoints away, so that they do not pile up over the rounds.
        EXPECT_EQ(Ask(tidy.Session().Act(CFG_ACTION_DEL_CKP, board::BytesOf(CFG_DEL_CKP_ALL), 1)).result, 0u);
        EXPECT_EQ(tidy.End(), 0u);
        if (wasDone) {
            // The manager is attached to the board that is about to end, so it goes first and
            // comes back after the start.
            manager.reset();
            Restart();
            manager.emplace(PLT_TYPE_SNMP);
            EXPECT_EQ(Running(), running);
        }
    }
}

TEST_P(LongWork, KeepsItsLocksWhileItGoesOn)
{
    User user(*this, *manager), asking(*this);
    ASSERT_NO_FATAL_FAILURE(Prepare(user));
    // The coroutine uses its captures through this closure. It is declared before the list of
    // answers and so outlives the tasks in it.
    const auto recycle = [&](uint32_t session) -> board::Task<uint32_t> {
        const CFG_RECYCLE_REC record{0, session};
        Question question = asking.Session().Act(CFG_ACTION_RECYCLE, board::BytesOf(record), 2);
        board::Reply reply = co_await question;
        const CFGI_INFOCODE_ITEM *item = CMF_GetInfoCodeHandle(reply.message.get(), 0);
        // An answer without an info code counts as 0, which is not the code for a completed
        // recycling.
        co_return item ? item->uiInfoCode : 0;
    };
    std::list<board::Task<uint32_t>> answers;
    board::Task<uint32_t> work = Begin(user);
    // After each step the holders of all locks are named for recycling, but not before the last
    // request has been answered, or the questions would pile up.
    while (!work.Done() && PLT_Step())
        if (answers.empty() || answers.back().Done())
            for (const auto &lock : ListOf<CFG_LOCK_NODE>(CFG_GetLrCtrlCB(0, 0, Local())->stCfgLock.stLockList))
                answers.push_back(recycle(lock.SessionID));
    EXPECT_EQ(Wait(std::move(work), MINUTE_MS), 0u);
    EXPECT_NE(HasPort(), GetParam().takesThePortAway);
    // Awaited at the end because some may still be open when the work is done.
    for (board::Task<uint32_t> &answer : answers)
        EXPECT_NE(Wait(std::move(answer)), CFG_INFO_RECYCLE_COMPLETED);
}

INSTANTIATE_TEST_SUITE_P(Kinds, LongWork, testing::ValuesIn(WORKS), testing::PrintToStringParamName());

using SlowApplication = ScriptedBoard;

// Its signs of life go through ADM, component and command line to the rollback's job, for over an hour.
TEST_F(SlowApplication, OnlyDelaysARollback)
{
    User user(*this);
    // 4000 seconds are 66 minutes and 40 seconds, hence the limit of 70 minutes. The second commit
    // is the one rolled back, which makes the application take the long delay once more.
    for (const char *line : {"fabric 1 delay 4000", "fabric 1 delay 1"}) {
        ASSERT_EQ(user.Edit(line), 0u);
        ASSERT_EQ(Ask(user.Session().Commit(), 70 * MINUTE_MS).result, 0u);
    }
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), 70 * MINUTE_MS).result, 0u);
    EXPECT_THAT(Running(), testing::HasSubstr("fabric 1 delay 4000"));
    EXPECT_FALSE(IsLocked());
}

// The parameter is the type of the request that is held, and it also decides which of the two
// endings is begun.
class Ending : public ScriptedBoard, public testing::WithParamInterface<uint8_t>
{
};

// The partners have not yet agreed to the end of the transaction, or of the session.
TEST_P(Ending, NothingIsTakenAnyMore)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port a"), 0u);
    HeldBack held(GetParam());
    const auto endTransaction = [&]() -> board::Task<uint32_t> {
        board::Reply reply = co_await user.Session().EndTransaction();
        co_return reply.result;
    };
    // Read before the end begins, as the raw requests below still have to name the session.
    const uint16_t id = user.Id();
    board::Task<uint32_t> end = GetParam() == CFG_CFGI_DELETE_TRANS ? endTransaction() : user.Session().End();
    ASSERT_TRUE(Run([&] { return held.Count() != 0; }, 0));
    // An edit through the user is refused, and so are the raw requests below, which go straight to
    // the component with the session's number.
    EXPECT_NE(user.Edit("port b"), 0u);
    for (const uint8_t type : {CFG_CFGI_DISCARD, CFG_CFGI_UPDATE, CFG_CFGI_VALIDATE, CFG_CFGI_COMMIT}) {
        board::Writer request(Agent().Id(), type, id, Agent().NextTransNo());
        // The plus makes a number of the type, which would otherwise be printed as a character.
        EXPECT_NE(Ask(Agent().Ask(request.Add(1).Take())).result, 0u) << +type;
    }
    held.Release();
    // The refused requests must not have spoilt the end itself, which succeeds once the partner
    // has its request.
    EXPECT_EQ(Wait(std::move(end)), 0u);
    EXPECT_THAT(Running(), testing::Not(testing::HasSubstr("port a")));
}
INSTANTIATE_TEST_SUITE_P(TransactionOrSession, Ending, testing::Values(CFG_CFGI_DELETE_TRANS, CFG_CFGI_DELETE_SESSION));

} // namespace

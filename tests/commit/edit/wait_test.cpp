// Commits and validations that have to wait: for a partner that keeps silent, for a busy system.
#include "tests/fixture/board.h"

#include "commit/commit_context.h"
#include "commit/commit_timeout.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// Drives commits, validations and edits as coroutine tasks on a simulated clock and stops them at
// a chosen point, by removing a partner or by holding the configuration's lock. The tests step the
// board until a session reaches the wanted state, cause the delay, advance the time and look at
// the answer. Afterwards they check what a failure must leave behind: a session that is ready, an
// unchanged running configuration and no lock.
constexpr uint32_t DBMS = PLT_MakeCid(PLT_TYPE_DBMS, 0, 1), ECM = PLT_MakeCid(PLT_TYPE_ECM, 0, 1),
                   ADM = PLT_MakeCid(PLT_TYPE_ADM, 0, 1);

class WaitScenario : public BoardScenario
{
protected:
    // The task keeps a reference to the user, who therefore has to outlive it. Unlike User's own
    // Commit, it lets the test go on while the answer is pending.
    static board::Task<uint32_t> Commit(User &user)
    {
        board::Reply reply = co_await user.Session().Commit();
        co_return reply.result;
    }
    static board::Task<uint32_t> Edit(User &user, std::string line)
    {
        board::Reply reply = co_await user.Session().Edit(std::move(line));
        co_return reply.result;
    }
    static board::Task<uint32_t> Validate(User &user)
    {
        board::Reply reply = co_await user.Session().Validate();
        co_return reply.result;
    }
    uint16_t StateOf(const User &user) const
    {
        uint16_t state = 0;
        CFG_GetSessionState(user.Id(), &state, Local());
        return state;
    }
};

TEST_F(WaitScenario, AValidationSaysWhatACommitWouldMeet)
{
    const std::string before = Running();
    User user(*this);
    EXPECT_EQ(user.Validate(), 0u);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Validate(), 0u);
    EXPECT_EQ(StateOf(user), CFG_SESSION_STATE_READY);
    // Neither validation has touched the running configuration, though the second one had a change
    // to look at.
    EXPECT_EQ(Running(), before);
    // The edit itself is accepted although nothing has the number 99; the validation is the first
    // to report the missing record. Undoing the line makes the candidate valid again.
    EXPECT_EQ(user.Edit("portaddr #99 10.0.0.1"), 0u);
    EXPECT_EQ(user.Validate(), CFG_ERR_RECORD_NOT_EXIST);
    EXPECT_EQ(user.Edit("undo portaddr #99 10.0.0.1"), 0u);
    EXPECT_EQ(user.Validate(), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
}

// One case: the session state at which the partner falls silent, and whether a validation is under
// way instead of a commit.
struct Silence {
    uint16_t state;
    uint32_t partner;
    bool validates;
};

class SilentPartner : public WaitScenario, public testing::WithParamInterface<Silence>
{
};

TEST_P(SilentPartner, IsGivenUpAfterHalfAnHour)
{
    const std::string before = Running();
    User user(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    board::Task<uint32_t> answer = GetParam().validates ? Validate(user) : Commit(user);
    // The partner is removed only when its stage is reached, so that it still answers what comes
    // before. The loop also ends when the answer arrives early, and the assertion below then
    // tells.
    while (StateOf(user) != GetParam().state && !answer.Done() && PLT_Step())
        ;
    ASSERT_EQ(StateOf(user), GetParam().state);
    PLT_RemovePeer(GetParam().partner, false);
    // The limit is tested from both sides: one second before it the answer must be missing, and
    // within the next two seconds it must come.
    PLT_Advance(CFG_COMMIT_WAIT_MS - 1000);
    EXPECT_FALSE(answer.Done());
    EXPECT_EQ(Wait(std::move(answer), 2000), CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_EQ(StateOf(user), CFG_SESSION_STATE_READY);
    EXPECT_EQ(Running(), before);
    CFG_LOCK_CB *lock = nullptr;
    EXPECT_EQ(CFG_WhoLockRDB(Local()->uiLrID, 0, Local(), &lock), 0u);
    // Shared and exclusive holders are added up, so a single leftover of either kind fails the
    // test.
    EXPECT_EQ(lock->usExclusiveNum + lock->usShareNum, 0);
}

// The DBMS occurs twice among the commits, as it is needed both at the beginning and for the
// persistent stage.
INSTANTIATE_TEST_SUITE_P(Stages, SilentPartner,
                         testing::Values(Silence{CFG_SESSION_STATE_PRE_COMMIT, DBMS, false},
                                         Silence{CFG_SESSION_STATE_COMMIT_CHECK, ECM, false},
                                         Silence{CFG_SESSION_STATE_COMMIT_EFFECT, ADM, false},
                                         Silence{CFG_SESSION_STATE_COMMIT_PERSISTENT, DBMS, false},
                                         Silence{CFG_SESSION_STATE_PRE_COMMIT, DBMS, true},
                                         Silence{CFG_SESSION_STATE_COMMIT_CHECK, ECM, true}));

// The component itself holds the configuration, for how long?
TEST_F(WaitScenario, ACommitWaitsTenSecondsForABusySystem)
{
    const struct {
        uint32_t busyMs, answer;
    } cases[] = {{4200, 0}, {60000, CFG_ERR_SYSTEM_BUSY}};
    for (const auto &[busyMs, answer] : cases) {
        SCOPED_TRACE(busyMs);
        User user(*this);
        uint16_t system = CFG_SESSION_NONE;
        CFG_LOCK_REQ lock{};
        // A temporary session of the component takes the exclusive lock, which is what makes the
        // system busy for the user's commit.
        ASSERT_EQ(CFG_CreateSysTempSession(Local()->ThisPid, Local(), Local()->uiLrID, 0, &system), 0u);
        ASSERT_EQ(CFG_SetLockEvent(system, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_ROLLBACK, &lock, Local()), 0u);
        ASSERT_EQ(CFG_Lock(Local()->uiLrID, 0, &lock, Local()), 0u);

        // Each round needs a value of its own to be a real change: 4200 % 7 is 0 and gives 9100,
        // 60000 % 7 is 3 and gives 9103.
        const std::string mtu = "port port1 mtu " + std::to_string(9100 + busyMs % 7), before = Running();
        ASSERT_EQ(user.Edit(mtu), 0u);
        board::Task<uint32_t> commit = Commit(user);
        // The first round waits 4.2 seconds and then frees the lock. The second waits 9 and keeps
        // it, so the two seconds of Wait carry it past the limit of ten.
        PLT_Advance(std::min(busyMs, 9000u));
        EXPECT_FALSE(commit.Done());
        if (answer == 0)
            CFG_UnLock(Local()->uiLrID, 0, system, CFG_UNLOCK_PLAIN, Local());
        EXPECT_EQ(Wait(std::move(commit), 2000), answer);
        EXPECT_EQ(Running() == before, answer != 0);
        EXPECT_EQ(StateOf(user), CFG_SESSION_STATE_READY);
        // In the second round the lock is still held here, and the repeated commit could not
        // succeed without this.
        CFG_UnLock(Local()->uiLrID, 0, system, CFG_UNLOCK_PLAIN, Local());
        EXPECT_EQ(user.Commit(), 0u); // his edits are still there
        EXPECT_THAT(Running(), HasSubstr(mtu));
    }
}

// Somebody's commit waits for a slow application, and his next edit for that.
TEST_F(WaitScenario, AnEditWaitsForNobodyElsesCommit)
{
    User anna(*this), ben(*this);
    ASSERT_EQ(anna.Edit("port a"), 0u);
    board::Task<uint32_t> commit = Commit(anna);
    while (StateOf(anna) != CFG_SESSION_STATE_COMMIT_EFFECT && PLT_Step())
        ;
    // With the ADM gone Anna's commit stays in its effect stage, and her next edit stays behind
    // it.
    PLT_RemovePeer(ADM, false);
    board::Task<uint32_t> own = Edit(anna, "port b");
    PLT_Advance(1000);
    board::Task<uint32_t> first = Edit(ben, "bundle x count 2"), second = Edit(ben, "port c");
    EXPECT_EQ(Wait(std::move(first), 5000), 0u);
    EXPECT_EQ(Wait(std::move(second), 5000), 0u);
    // Ben's edits are through while both of Anna's tasks are still open, so he has not merely
    // profited from her commit's end.
    EXPECT_FALSE(own.Done());
    EXPECT_FALSE(commit.Done());
}

// An edit that is committed at once meets a busy system. When its commit is refused in the end, the
// next edit must not bring it along.
TEST_F(WaitScenario, AnEditWhoseCommitWaitedInVainIsGone)
{
    // This user's edits are committed at once, so it is the answer to the edit that waits for the
    // lock.
    User user(*this, true);
    uint16_t system = CFG_SESSION_NONE;
    CFG_LOCK_REQ lock{};
    ASSERT_EQ(CFG_CreateSysTempSession(Local()->ThisPid, Local(), Local()->uiLrID, 0, &system), 0u);
    ASSERT_EQ(CFG_SetLockEvent(system, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_ROLLBACK, &lock, Local()), 0u);
    ASSERT_EQ(CFG_Lock(Local()->uiLrID, 0, &lock, Local()), 0u);
    board::Task<board::Reply> edit = user.Session().Edit("port port1 mtu 9100");
    PLT_Advance(2200);
    ASSERT_FALSE(edit.Done());

    // Meanwhile the system has begun to start anew.
    const uint32_t ready = std::exchange(Local()->DbmsState, 0),
                   expired = std::exchange(Local()->uiFirstBuildrunExpired, 1);
    // The lock is freed only after the state has changed, so that the waiting commit meets a
    // system that is not ready and is refused.
    CFG_UnLock(Local()->uiLrID, 0, system, CFG_UNLOCK_PLAIN, Local());
    EXPECT_EQ(Wait(std::move(edit), 1000).result, CFG_ERR_RESERVEDD);
    // The old state has to be back before the next edit, which is expected to succeed.
    Local()->DbmsState = ready;
    Local()->uiFirstBuildrunExpired = expired;
    EXPECT_EQ(user.Edit("port port2 mtu 1600"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port2 mtu 1600"));
    EXPECT_THAT(Running(), Not(HasSubstr("9100")));
}

TEST_F(WaitScenario, AnEditTimesOutAlsoWhenItsSessionHasBegunAnewDuringItsCommit)
{
    User user(*this, true), other(*this);
    board::Task<uint32_t> edit = Edit(user, "port later");
    while (StateOf(user) != CFG_SESSION_STATE_COMMIT_EFFECT && PLT_Step())
        ;
    PLT_RemovePeer(ADM, false);
    // The session is set back to ready in the middle of the commit, so its state no longer shows
    // that one is under way. The time limit must end the edit all the same.
    ASSERT_EQ(CFG_UpdateSessionState(user.Id(), CFG_SESSION_STATE_READY, Local()), 0u);
    EXPECT_EQ(Wait(std::move(edit), CFG_COMMIT_WAIT_MS + 1000), CFG_ERR_MSG_PROC_TIME_OUT);
    // Another user gets the lock, so the commit that was given up does not hold it any more.
    EXPECT_EQ(other.Lock(), 0u);
}

} // namespace

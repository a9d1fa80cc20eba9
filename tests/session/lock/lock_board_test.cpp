// Who keeps whom out, on a whole board: user locks, the locks of edits, trials, and work that takes time.
#include "commit/edit/wait_commit.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "query/action.h"
#include "query/long_action.h"
#include "session/cli_gone.h"
#include "session/config_init_all.h"
#include "session/end_session.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock_config.h"
#include "session/lock/lock_recycle.h"
#include "session/lock/startup_lock.h"
#include "session/lock/user_lock.h"
#include "session/transaction.h"
#include "tests/commit/scripted_fixture.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// Lets several users with sessions of their own compete on a simulated board and checks who is
// refused, who waits and for how long. Requests become tasks: a test starts one, moves the board's
// time on and looks whether it is done, which places a time limit between two moments. Locks holds
// the requests that the users do not offer themselves, and derived fixtures change the model or
// the settings. The order matters throughout, since a lock left by one step is what the next step
// meets.
constexpr uint8_t ABORT = 2, TRIAL = 3;

class Locks : public ScriptedBoard
{
protected:
    // What the operator is told who wants the session's lock recycled.
    uint32_t Recycle(User &asking, uint32_t session)
    {
        // The reply's first information code is the answer that counts here. Without one the
        // result is 0, which none of the expected codes should be mistaken for.
        const CFG_RECYCLE_REC record{0, session};
        const board::Reply reply = Ask(asking.Session().Act(CFG_ACTION_RECYCLE, board::BytesOf(record), 2));
        const CFGI_INFOCODE_ITEM *item = CMF_GetInfoCodeHandle(reply.message.get(), 0);
        return item ? item->uiInfoCode : 0;
    }
    // A new transaction whose requests wait so long for a lock.
    void Patient(User &user, bool oneStage, uint16_t seconds, uint16_t updateSeconds = 0)
    {
        // The waiting times belong to a transaction and are given when it is created, so the
        // user's present one has to end first.
        ASSERT_EQ(user.EndTransaction(), 0u);
        CFG_CREATE_TRANS_BLOCK block{};
        block.ucEffectMode = oneStage;
        const CFG_SSN_WAIT_PARA wait{.ucWaitMode = 2, .usWaitTime = seconds, .usUpdateTime = updateSeconds};
        board::Writer request(Agent().Id(), CFG_CFGI_CREATE_TRANS, user.Id(), Agent().NextTransNo());
        // The struct for the transaction begins with a block head, which is cut off because Add is
        // given the type apart. The waiting parameters have no such head and go in whole.
        request.Add(1, board::BytesOf(block).subspan(sizeof(CFG_CFGI_BLOCK)))
            .Add(CFG_SSN_BLOCK_WAIT, board::BytesOf(wait));
        ASSERT_EQ(Ask(Agent().Ask(request.Take())).result, 0u);
    }
    // The coroutine keeps a reference to the user, who must therefore outlive the task.
    static board::Task<uint32_t> Validate(User &user)
    {
        board::Reply reply = co_await user.Session().Validate();
        co_return reply.result;
    }
    static board::Task<uint32_t> EndTransaction(User &user)
    {
        board::Reply reply = co_await user.Session().EndTransaction();
        co_return reply.result;
    }
    board::Writer Request(const User &user, uint8_t type)
    {
        return {Agent().Id(), type, user.Id(), Agent().NextTransNo()};
    }
    // The message is taken by value, so that it lives in the coroutine for as long as the agent
    // waits. The agent is only referred to and must outlive the task.
    static board::Task<uint32_t> ResultOf(board::Agent &agent, board::Message request)
    {
        board::Reply reply = co_await agent.Ask(std::move(request));
        co_return reply.result;
    }
    // Takes the message out of the writer before returning, so a temporary writer may end with the
    // caller's expression while the task goes on.
    board::Task<uint32_t> Send(board::Writer &request) { return ResultOf(Agent(), request.Take()); }
    board::Task<uint32_t> Update(const User &user) { return Send(Request(user, CFG_CFGI_UPDATE).Add(1)); }
    // The request is made in the session of the one who asks, and the body names the session that
    // is to end. Whether he has the right is therefore judged by his own session.
    board::Task<uint32_t> AskToEnd(const User &asking, const User &other)
    {
        CFG_DELETE_SESSION_BODY body{};
        body.stValue.usSessionId = other.Id();
        const board::Bytes value = board::BytesOf(body).subspan(sizeof(CFG_CFGI_BLOCK));
        return Send(Request(asking, CFG_CFGI_DELETE_SESSION).Add(CFG_BLOCK_DELETE_SESSION, value));
    }
    uint32_t EndOther(const User &asking, const User &other) { return Wait(AskToEnd(asking, other), 60000); }
    // Searches the running configuration as text. A part of a line such as "1802" will do,
    // provided that it occurs nowhere else.
    bool InForce(const char *line) { return Running().find(line) != std::string::npos; }
};

// A product whose edits hold the lock until their commit.
class EditLocks : public Locks
{
protected:
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.zip 10=1 27=1\n"; }
};

// The agent counts the requests of each session for itself, and gives their answers to the wrong one of the two tasks.
TEST_F(EditLocks, EachRequestWaitsForItsOwnTime)
{
    User holder(*this), first(*this), second(*this);
    ASSERT_EQ(holder.Edit("port h"), 0u);
    // Drawn once and used for both edits, so that their sender and number are the same and the
    // session alone distinguishes them.
    const uint32_t number = Agent().NextTransNo();
    const auto edit = [&](const User &user, const char *line) {
        std::string mistake;
        const board::Configuration mine = board::ViewOf(user.Id());
        const std::vector<uint8_t> block = board::BlockOf(board::ReadCommand(line, mine, mistake).value(), mine);
        return ResultOf(Agent(),
                        board::Writer(Agent().Id(), CFG_CFGI_EDIT_CONFIG, user.Id(), number).AddWhole(block, 1).Take());
    };
    board::Task<uint32_t> one = edit(first, "port a");
    // Lets 50 seconds pass, so that the two waits of a minute begin far enough apart to be told
    // from each other.
    Run([] { return false; }, 50000);
    board::Task<uint32_t> other = edit(second, "port b");
    ASSERT_EQ(holder.Discard(), 0u);
    // The freed lock goes to the first edit, which keeps it. The second edit's minute began at 50
    // seconds and ends at 110, so it is open at 105 and over by 115. Measured by the first one's
    // time it would have ended at 60.
    EXPECT_FALSE(Run([&] { return one.Done() && other.Done(); }, 55000));
    EXPECT_TRUE(Run([&] { return one.Done() && other.Done(); }, 10000));
}

class EitherProduct : public EditLocks, public testing::WithParamInterface<bool>
{
    // Runs the test below once with the lock of edits and once without, as a user lock has to win
    // in both.
    std::string MoreModel() const override { return GetParam() ? EditLocks::MoreModel() : ""; }
};

TEST_P(EitherProduct, AUserLockKeepsTheEditsOfOthersOutAndNamesItsHolder)
{
    // The bits below the shift are 0, and the holder is named with "CON 0" in the refusals below.
    constexpr uint32_t CONSOLE_0 = CFG_CHANNEL_CONSOLE << 15;
    User holder(*this, Host().Line(), false, {.channel = CONSOLE_0, .user = "anna"});
    User twoStage(*this), oneStage(*this, true), person(*this, Host().Line());
    ASSERT_EQ(holder.Lock(), 0u);
    const std::string before = Running();
    for (User *other : {&twoStage, &oneStage, &person}) {
        EXPECT_EQ(other->Edit("port port1 mtu 1801"), CFG_ERR_OTHER_USER_LOCK);
        EXPECT_EQ(other->Session().NameHolder(other->Reply()), "anna (CON 0)");
        // The refused edit has left nothing behind, so this commit has nothing to do and succeeds
        // in spite of the lock.
        EXPECT_EQ(other->Commit(), 0u);
    }
    EXPECT_EQ(Running(), before);

    EXPECT_EQ(Wait(ConfigureInside(Host().App(), "port inner mtu 1500")), 0u) << "the device's own work goes on";
    EXPECT_EQ(holder.Edit("port port1 mtu 1802"), 0u);
    EXPECT_EQ(holder.Commit({.label = "mine"}), 0u);
    // The holder's rollback passes his own lock, too, and takes the commit with 1802 back.
    EXPECT_EQ(Ask(holder.Session().Rollback({.commits = 1}), 60000).result, 0u);
    EXPECT_FALSE(InForce("1802"));
    EXPECT_EQ(holder.Unlock(), 0u);
    EXPECT_EQ(oneStage.Edit("port port1 mtu 1803"), 0u);
}
INSTANTIATE_TEST_SUITE_P(EditLock, EitherProduct, testing::Bool());

TEST_F(Locks, ALockThatAComponentHasRequestedKeepsEditsOutForItsTime)
{
    User asking(*this), user(*this, true);
    const CFG_CMF_LOCK_PARA lock{.uiLockTime = 20000, .uiInfoCode = 4711, .ucLockType = CFG_CMFLOCK_USER};
    ASSERT_EQ(Wait(Send(Request(asking, CFG_CFGI_CMF_LOCK).Add(CFG_BLOCK_CMF_LOCK, board::BytesOf(lock)))), 0u);
    ASSERT_EQ(user.Edit("port a"), CFG_ERR_OTHER_USER_LOCK);
    EXPECT_EQ(CMF_GetInfoCodeHandle(user.Reply().message.get(), 0)->uiInfoCode, 4711u);
    EXPECT_EQ(user.Session().NameHolder(user.Reply()), "") << "its own words stand for the name";
    EXPECT_FALSE(InForce("port a"));
    // One second more than the 20000 ms that were asked for, after which the same edit must pass
    // without any unlock.
    PLT_Advance(21000);
    EXPECT_EQ(user.Edit("port a"), 0u);
}

// Sessions of the component's own hold them, and no time ends them.
TEST_F(Locks, ThoseThatADeadComponentHasRequestedEndWithIt)
{
    auto dying = std::make_unique<board::Agent>(PLT_TYPE_SNMP);
    board::Session session(*dying);
    ASSERT_EQ(Wait(session.Open({})), 0u);
    // Both kinds are requested without a time, so that what lifts them later can only be the end
    // of the agent.
    for (const uint8_t type : {CFG_CMFLOCK_USER, CFG_CMFLOCK_STARTUP}) {
        const CFG_CMF_LOCK_PARA lock{.ucLockType = type};
        board::Writer request(dying->Id(), CFG_CFGI_CMF_LOCK, session.Id(), dying->NextTransNo());
        ASSERT_EQ(Ask(dying->Ask(request.Add(CFG_BLOCK_CMF_LOCK, board::BytesOf(lock)).Take())).result, 0u);
    }
    User user(*this, true);
    ASSERT_EQ(user.Edit("port a"), CFG_ERR_OTHER_USER_LOCK);
    dying.reset();
    PLT_Advance(1000);
    EXPECT_EQ(user.Edit("port a"), 0u);
    // The save shows that the startup lock is gone, as the edit before it does for the user lock.
    EXPECT_EQ(Ask(user.Session().Save("a.cfg"), 60000).result, 0u);
}

TEST_F(Locks, OnlyWhoHasTheRightEndsAnotherSessionWithItsTrial)
{
    // Neither of the two owns the trial. The user group is what chief has beyond plain, and it
    // decides who may end it.
    User trying(*this), plain(*this, false, {.user = "bert"}), chief(*this, false, {.user = "carl", .userGroup = 1});
    ASSERT_EQ(trying.Edit("port tried"), 0u);
    ASSERT_EQ(trying.Commit({.kind = TRIAL, .trialSeconds = 600}), 0u);
    EXPECT_NE(plain.Lock(), 0u);
    EXPECT_NE(EndOther(plain, trying), 0u);
    EXPECT_TRUE(InForce("port tried"));
    EXPECT_EQ(EndOther(chief, trying), 0u);
    EXPECT_FALSE(InForce("port tried"));
    EXPECT_FALSE(DEP_GetSessionCB(trying.Id()));
    EXPECT_FALSE(IsLocked());
}

// Its agent does not answer the question, and is killed for it.
TEST_F(Locks, ASessionGoesWithItsAgentAlsoWhileSomebodyEndsIt)
{
    struct Mute : board::Agent {
        using Agent::Agent;
        void HandleRequest(const DMS_MSG &) override {}
    };
    auto mute = std::make_unique<Mute>(PLT_TYPE_SNMP);
    User chief(*this, false, {.userGroup = 1}), hung(*this, *mute);
    ASSERT_EQ(hung.Lock(), 0u);
    board::Task<uint32_t> end = AskToEnd(chief, hung);
    PLT_Advance(60000);
    // A minute without an answer is not yet an end. The request stays open until the agent itself
    // is gone.
    EXPECT_FALSE(end.Done());
    mute.reset();
    EXPECT_EQ(Wait(std::move(end), 15000), 0u);
    EXPECT_FALSE(DEP_GetSessionCB(hung.Id()));
    EXPECT_EQ(chief.Edit("port a"), 0u);
}

TEST_F(Locks, ASessionEndsWithItsWorkHoweverLongThatTakes)
{
    constexpr uint32_t HOUR = 3600000;
    for (const bool dies : {false, true}) {
        SCOPED_TRACE(dies);
        auto agent = std::make_unique<board::Agent>(PLT_TYPE_SNMP);
        User leaving(*this, *agent);
        // The delay is in seconds. The second round takes another value than the first, so that
        // its edit is a change again.
        ASSERT_EQ(leaving.Edit("fabric 1 delay " + std::to_string(dies ? 8000 : 7000)), 0u);
        board::Task<uint32_t> commit = Commit(leaving), end;
        PLT_Advance(5000);
        if (dies) {
            // Drops the waiting task before the agent that it belongs to is destroyed.
            commit = {};
            agent.reset();
        } else {
            end = leaving.Session().End();
        }
        PLT_Advance(HOUR);
        PLT_Advance(HOUR / 2);
        // 5 seconds and an hour and a half make 5405, short of the 7000 that the work takes. One
        // more hour leads to 9005, beyond the 8000 of the second round as well.
        EXPECT_TRUE(DEP_GetSessionCB(leaving.Id()));
        EXPECT_TRUE(Run([&] { return !DEP_GetSessionCB(leaving.Id()); }, HOUR));
        EXPECT_FALSE(IsLocked());
    }
}

TEST_F(Locks, ANamedTrialOutlivesItsSessionUntilItIsConfirmedAbortedOrOver)
{
    for (const std::string end : {"confirmed", "aborted", "over", "killed"}) {
        SCOPED_TRACE(end);
        User trying(*this), other(*this, false, {.userGroup = 1});
        const uint16_t id = trying.Id();
        ASSERT_EQ(trying.Edit("port " + end), 0u);
        ASSERT_EQ(trying.Commit({.kind = TRIAL, .trialSeconds = 60, .persist = "token"}), 0u);
        if (end == "killed") {
            // Killing is not the same as leaving: it takes the trial back even though the trial
            // has a name.
            EXPECT_EQ(EndOther(other, trying), 0u);
        } else {
            EXPECT_EQ(trying.End(), 0u);
            PLT_Advance(30000);
            // Half of the trial's 60 seconds are over. A wrong name must neither confirm the trial
            // nor disturb it.
            EXPECT_NE(other.Commit({.persistId = "wrong"}), 0u);
            EXPECT_TRUE(InForce(end.c_str()));
        }
        if (end == "confirmed" || end == "aborted") {
            const uint8_t kind = end == "aborted" ? ABORT : 1;
            EXPECT_EQ(Wait(Commit(other, {.kind = kind, .persistId = "token"}), 10000), 0u);
        }
        // 30 and 35 seconds make 65, past the trial's 60. By now an unconfirmed change is gone,
        // and a confirmed one shows that it has become permanent.
        PLT_Advance(35000);
        EXPECT_EQ(InForce(end.c_str()), end == "confirmed");
        EXPECT_FALSE(DEP_GetSessionCB(id));
        EXPECT_FALSE(IsLocked());
    }
}

TEST_F(Locks, ALockForAUserHoldsInAllHisSessionsUntilItIsLifted)
{
    User anna(*this, false, {.user = "anna"}), annaAgain(*this, true, {.user = "anna"}),
        bert(*this, true, {.user = "bert"});
    const auto act = [&](User &user, uint32_t operation) {
        return Ask(user.Session().Act(CFG_ACTION_LOCK_BY_USER, board::BytesOf(CFG_ACTION_LOCK_REC{600, operation}), 2))
            .result;
    };
    ASSERT_EQ(act(anna, 0), 0u);
    EXPECT_NE(bert.Edit("port b"), 0u);
    EXPECT_EQ(annaAgain.Edit("port a"), 0u);
    // The lock belongs to the name and not to the session that asked for it, so another session of
    // the same user can lift it.
    EXPECT_EQ(act(annaAgain, CFG_ACTION_LOCK_UNLOCK), 0u);
    EXPECT_EQ(bert.Edit("port b"), 0u);
    // It has been lifted already, which is reported with a code of its own and not as a success.
    EXPECT_EQ(act(anna, CFG_ACTION_LOCK_UNLOCK), CFG_ERR_IS_USER_UNLOCKED);
}

// People are told of a conflict. A management station is not: its edits are made again.
TEST_F(Locks, AStationsEditsArePlayedOnWhatOthersHaveCommittedMeanwhile)
{
    board::Agent manager(PLT_TYPE_SNMP);
    User station(*this, manager), other(*this, true);
    ASSERT_EQ(station.Edit("port port1 mtu 1801"), 0u);
    ASSERT_EQ(station.Edit("bundle b count 2"), 0u);
    // Changes another field of the same port. Neither of the two may overwrite the other, so the
    // line must show mtu and speed together afterwards.
    ASSERT_EQ(other.Edit("port port1 speed 100"), 0u);
    ASSERT_EQ(other.Edit("port other"), 0u);
    EXPECT_EQ(station.Commit(), 0u);
    const std::string running = Running();
    EXPECT_THAT(running, testing::AllOf(HasSubstr("port port1 mtu 1801 speed 100"), HasSubstr("port b-2"),
                                        HasSubstr("port other")));
    // The configuration is read anew, which shows that what was stored is also what was running.
    Restart();
    EXPECT_EQ(Running(), running);
}

TEST_F(Locks, AskingBeforeGivingUpDiscardsNothing)
{
    board::Agent &line = Host().Line();
    User user(*this, line);
    const auto candidate = [&] {
        // The additional block turns the discard into a mere question about what would be lost.
        board::Writer question(line.Id(), CFG_CFGI_DISCARD, user.Id(), line.NextTransNo());
        const board::Reply reply = Ask(line.Ask(question.Add(CFG_BLOCK_TRANS_GIVEUP).Take()));
        // The plus makes an int of the byte, so that a failed comparison prints a number and not a
        // character.
        return +MsgField<uint8_t>(reply.message.get(),
                                  sizeof(CFG_CFGI_MSG_HDR) + offsetof(CFG_GIVEUP_RSP, ucCandidate));
    };
    constexpr int CHANGED = 0, EMPTY = 1, CHANGED_ON_TRIAL = 2;
    EXPECT_EQ(candidate(), EMPTY);
    ASSERT_EQ(user.Edit("port a"), 0u);
    EXPECT_EQ(candidate(), CHANGED);
    ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 600}), 0u);
    ASSERT_EQ(user.Edit("port b"), 0u);
    EXPECT_EQ(candidate(), CHANGED_ON_TRIAL);
    // Still there after being asked about: had one of the questions discarded anything, this edit
    // would be missing.
    EXPECT_EQ(Changes(user), "port b\n");
}

TEST_F(Locks, AnUpdateInWaitModeHoldsOthersUpUntilItsCommitOrItsTimeIsOver)
{
    User user(*this), other(*this, Host().Line(), true);
    // 5 seconds of waiting for a lock, and 20 for which an update may keep others out.
    Patient(user, false, 5, 20);
    ASSERT_EQ(other.EndTransaction(), 0u);
    // The other one waits up to 60 seconds, longer than the update can hold, so that its own limit
    // does not blur the result.
    ASSERT_EQ(Ask(other.Session().Begin(true, 60)).result, 0u);
    ASSERT_EQ(Wait(Update(user)), 0u);
    board::Task<uint32_t> first = Edit(other, "port b");
    PLT_Advance(10000);
    EXPECT_FALSE(first.Done());
    EXPECT_EQ(user.Edit("port a"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Wait(std::move(first), 2000), 0u);

    ASSERT_EQ(Wait(Update(user)), 0u);
    board::Task<uint32_t> second = Edit(other, "port c");
    // This time nobody commits. After 19 seconds the edit still waits, and within 3 more it
    // passes, which puts the end at about 20.
    PLT_Advance(19000);
    EXPECT_FALSE(second.Done());
    EXPECT_EQ(Wait(std::move(second), 3000), 0u);
    EXPECT_FALSE(IsLocked());
}

TEST_F(Locks, AnUpdateThatTheDbmsDoesNotAnswerLeavesTheSessionItsEdits)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port a"), 0u);
    PLT_RemovePeer(PLT_MakeCid(PLT_TYPE_DBMS, 0, 1), false);
    // Half an hour and a second: the update has to give up by itself within that time, and the
    // session must be ready for work again with its edits kept.
    EXPECT_EQ(Wait(Update(user), 1801000), CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_EQ(StateOf(user), CFG_SESSION_STATE_READY);
    EXPECT_EQ(Changes(user), "port a\n");
}

TEST_F(Locks, ACommitPassesAUserLockAndSoDoesItsWayBack)
{
    User holder(*this), early(*this);
    // Edited before the lock is taken, since an edit made afterwards would be refused. What is
    // tested is the commit alone.
    ASSERT_EQ(early.Edit("port port1 mtu 1801"), 0u);
    ASSERT_EQ(holder.Lock(), 0u);
    EXPECT_EQ(early.Commit({.kind = TRIAL, .trialSeconds = 60}), 0u);
    EXPECT_TRUE(InForce("1801"));
    // Nobody confirms, so the old value comes back after 60 seconds. That change has to pass the
    // lock as well, or the trial would stay in force.
    EXPECT_TRUE(Run([&] { return !InForce("1801"); }, 65000));
}

TEST_F(EditLocks, AnEditHoldsOthersUpUntilItsCommitOrItsTimeIsOver)
{
    User first(*this), second(*this);
    ASSERT_EQ(first.Edit("port a"), 0u);
    board::Task<uint32_t> waiting = Edit(second, "port b");
    PLT_Advance(30000);
    EXPECT_FALSE(waiting.Done());
    EXPECT_EQ(first.Commit(), 0u);
    EXPECT_EQ(Wait(std::move(waiting)), 0u);

    // The second one forgets to commit.
    EXPECT_EQ(Wait(Edit(first, "port c"), 61000), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Recycle(first, second.Id()), CFG_INFO_RECYCLE_KILLUSER);
    // About 60 seconds have gone by in the wait above, which leaves some 2 seconds until the
    // limit. The edit is still there now, and within 3 seconds lock and edit are both gone.
    PLT_Advance(CFG_WAIT_COMMIT_MS - 62000);
    EXPECT_EQ(Changes(second), "port b\n");
    EXPECT_TRUE(Run([&] { return !IsLocked(); }, 3000));
    EXPECT_EQ(Changes(second), "");

    // What fails or commits at once keeps no lock.
    EXPECT_NE(first.Edit("undo port nowhere"), 0u);
    EXPECT_FALSE(IsLocked());
    EXPECT_NE(first.Edit("card 1 speed 500000"), 0u);
    EXPECT_FALSE(IsLocked());
    // This line takes effect without a commit, as the running configuration below shows, so there
    // is nothing for which a lock would have to be kept.
    EXPECT_EQ(first.Edit("card 1"), 0u);
    EXPECT_FALSE(IsLocked());
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port a"), HasSubstr("card 1"), Not(HasSubstr("port b"))));
}

// The work passes the lock of the edits, which keep it.
TEST_F(EditLocks, WhoHoldsTheLockCanRollBackClearAndInitialise)
{
    constexpr uint32_t MINUTE = 60000;
    User user(*this, Host().Line()), other(*this);
    for (const char *line : {"port a", "port b"}) {
        ASSERT_EQ(user.Edit(line), 0u);
        ASSERT_EQ(user.Commit(), 0u);
    }
    // This edit stays uncommitted and keeps the lock throughout the rollback and the clear that
    // follow.
    ASSERT_EQ(user.Edit("port c"), 0u);
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), MINUTE).result, 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port a"), Not(HasSubstr("port b"))));
    EXPECT_EQ(Ask(ClearPort(user.Session()), MINUTE).result, 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port a")));
    // The holder's work has passed the lock without giving it up: others are still kept out after
    // it.
    EXPECT_EQ(Wait(Edit(other, "port d"), 61000), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Changes(user), "port c\n");
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_FALSE(IsLocked());

    ASSERT_EQ(user.Edit("port d"), 0u);
    const CFG_INITALL_ACTION undo{0, 0, CFG_INITALL_ROLLBACK};
    EXPECT_EQ(Ask(user.Session().Act(CFG_ACTION_INIT_ALL, board::BytesOf(undo), 3), MINUTE).result, 0u);
    // Unlike the rollback and the clear, the initialisation also ends the edit's hold on the lock.
    EXPECT_THAT(Running(), Not(HasSubstr("port c")));
    EXPECT_FALSE(IsLocked());
}

TEST_F(EditLocks, AnInitialisationThatIsGivenUpIsNotDoneLater)
{
    constexpr uint32_t MINUTE = 60000;
    User slow(*this), other(*this);
    ASSERT_EQ(other.Edit("port a"), 0u);
    ASSERT_EQ(other.Commit(), 0u);
    // The commit of this edit keeps the board busy for ten minutes, longer than the initialisation
    // is willing to wait.
    ASSERT_EQ(slow.Edit("fabric 1 delay 600"), 0u);
    board::Task<uint32_t> commit = Commit(slow);
    const CFG_INITALL_ACTION undo{0, 0, CFG_INITALL_ROLLBACK};
    EXPECT_NE(Ask(other.Session().Act(CFG_ACTION_INIT_ALL, board::BytesOf(undo), 3), 5 * MINUTE).result, 0u);
    EXPECT_EQ(Wait(std::move(commit), 10 * MINUTE), 0u);
    // Time for a request that was left over to start after all. If it did, the committed port
    // would disappear.
    PLT_Advance(MINUTE);
    EXPECT_TRUE(InForce("port a"));
}

// Without the timer that limits its wait for the commit, an edit's lock would stay for hours.
TEST_F(EditLocks, ALockThatNothingLimitsCanBeRecycled)
{
    User forgetful(*this), asking(*this);
    uint32_t answer = 0;
    // Which of the timers started by an edit is the one in question is not fixed. One after the
    // other is made to fail until the lock turns out to be recyclable.
    for (uint32_t nth = 1; nth < 10 && answer != CFG_INFO_RECYCLE_COMPLETED; ++nth) {
        ASSERT_EQ(forgetful.Discard(), 0u);
        PLT_FailNext(PLT_FAIL_TIMER, nth);
        // The result is ignored, because the failure may hit a timer that the edit cannot do
        // without.
        forgetful.Edit("port a");
        // Switched off again at once, so that the failure does not reach the recycling or the next
        // round.
        PLT_FailNext(PLT_FAIL_TIMER, 0);
        answer = Recycle(asking, forgetful.Id());
    }
    EXPECT_EQ(answer, CFG_INFO_RECYCLE_COMPLETED);
    EXPECT_EQ(asking.Edit("port b"), 0u);
    EXPECT_EQ(asking.Commit(), 0u);
    EXPECT_FALSE(InForce("port a"));
}

TEST_F(Locks, SessionsInWaitModeWaitForALockAsLongAsTheyHaveSaid)
{
    User slow(*this, true);
    for (const uint16_t seconds : {30, 5}) {
        SCOPED_TRACE(seconds);
        // The work ahead takes about 10 seconds. Waiting for 30 outlasts it and leads to success,
        // whereas waiting for 5 ends as busy.
        const uint32_t result = seconds > 10 ? CFG_OK : CFG_ERR_SYSTEM_BUSY;
        const std::string number = std::to_string(seconds);
        User quick(*this), careful(*this);
        Patient(quick, true, seconds);
        Patient(careful, false, seconds);
        board::Task<uint32_t> work = Edit(slow, "fabric 1 delay 10 speed 500000"); // refused in the end: no conflict
        // Lets the slow edit take its lock first, so that the others really have to wait.
        PLT_Advance(100);
        ASSERT_EQ(careful.Edit("port checked"), 0u);
        board::Task<uint32_t> validate = Validate(careful), edit = Edit(quick, "port p" + number);
        EXPECT_EQ(Wait(std::move(validate), 11000), result);
        EXPECT_EQ(Wait(std::move(edit), 1000), result);
        EXPECT_EQ(Wait(std::move(work), 11000), CFG_ERR_ROLLBACK_SUCCESS);
        // Neither the wait that failed nor the work that was undone may leave a lock behind.
        EXPECT_EQ(quick.Edit("port next" + number), 0u);
        EXPECT_EQ(InForce(("port p" + number).c_str()), result == CFG_OK);
    }
}

TEST_F(Locks, SessionsAndTransactionsEndAfterTheirEditAlsoDuringAnothersTrial)
{
    User trying(*this), leaving(*this), closing(*this);
    ASSERT_EQ(trying.Edit("port port1 mtu 1801"), 0u);
    ASSERT_EQ(trying.Commit({.kind = TRIAL, .trialSeconds = 7200}), 0u);
    const uint16_t id = leaving.Id();
    // The end is requested while the edit is still open. It has to wait for the edit and not for
    // the trial, which lasts two hours, hence the limit of one second.
    board::Task<uint32_t> edit = Edit(leaving, "bundle b count 2"), end = leaving.Session().End();
    EXPECT_EQ(Wait(std::move(end), 1000), 0u);
    EXPECT_TRUE(edit.Done());
    EXPECT_FALSE(DEP_GetSessionCB(id));

    board::Task<uint32_t> other = Edit(closing, "bundle c count 2"), close = EndTransaction(closing);
    EXPECT_EQ(Wait(std::move(close), 1000), 0u);
    EXPECT_EQ(StateOf(closing), CFG_SESSION_STATE_IDLE);
}

TEST_F(Locks, AnAbortThatCouldNotBeMadeIsNoSuccess)
{
    User user(*this), chief(*this, false, {.userGroup = 1});
    ASSERT_EQ(user.Edit("fabric 1 delay 20"), 0u);
    // With this delay in force, the fetch further down lasts long enough for an abort to meet its
    // lock.
    ASSERT_EQ(Wait(Commit(user), 30000), 0u);
    ASSERT_EQ(user.Edit("port port1 mtu 1801"), 0u);
    ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 600}), 0u);
    board::Task<uint32_t> fetch = Host().App().FetchObjects(); // holds a shared lock for those 20 seconds
    PLT_Advance(1000);
    ASSERT_FALSE(fetch.Done());
    // The way back is blocked by the shared lock. The refusal must be reported and the trial must
    // stay, so that the abort can be repeated later.
    EXPECT_EQ(user.Commit({.kind = ABORT}), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(EndOther(chief, user), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(Wait(std::move(fetch), 30000), 0u);
    EXPECT_TRUE(InForce("1801"));
    EXPECT_EQ(Wait(Commit(user, {.kind = ABORT}), 60000), 0u);
    EXPECT_FALSE(InForce("1801"));
}

TEST_F(Locks, TheDevicesOwnCommitsNeitherProlongNorShortenATrial)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 1801"), 0u);
    ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 100}), 0u);
    PLT_Advance(70000);
    EXPECT_EQ(Wait(ConfigureInside(Host().App(), "port inner mtu 1500")), 0u);
    // The full length of 100 seconds in milliseconds, not the 30 that are left.
    EXPECT_EQ(CFG_GetCurTestrunHandle(0, Local())->uiTimeLen, 100000u) << "for when its own session begins it again";
    // 98 seconds since the commit: had the device's own commit shortened the trial, it would be
    // over. The 4 seconds after that reach 102, so it has not been prolonged either.
    PLT_Advance(28000);
    EXPECT_TRUE(InForce("1801"));
    EXPECT_TRUE(Run([&] { return !InForce("1801"); }, 4000));
}

TEST_F(Locks, NoLockIsRecycledWhoseWorkGoesOn)
{
    User user(*this), asking(*this);
    EXPECT_EQ(Recycle(asking, user.Id()), CFG_INFO_RECYCLE_NO_LOCK);
    EXPECT_EQ(Recycle(asking, 9999), CFG_INFO_RECYCLE_NO_SESSION);

    ASSERT_EQ(user.Edit("fabric 1 delay 5"), 0u);
    board::Task<uint32_t> commit = Commit(user);
    // The work needs the lock until it is done, so it is not taken away; the answer points to a
    // restart instead.
    EXPECT_EQ(Recycle(asking, user.Id()), CFG_INFO_RECYCLE_RESTART);
    EXPECT_EQ(Wait(std::move(commit), 6000), 0u);

    // The device's own work runs in sessions whose ids the test does not know, so the id is read
    // from the head of the lock list.
    const auto holder = [&] {
        return ListHead<CFG_LOCK_NODE>(CFG_GetLrCtrlCB(0, 0, Local())->stCfgLock.stLockList)->SessionID;
    };
    for (const bool fetches : {true, false}) {
        board::Task<uint32_t> work =
            fetches ? Host().App().FetchObjects() : ConfigureInside(Host().App(), "fabric 2 delay 5");
        // Gives the work time to take its lock, as an empty list would have no head to read.
        PLT_Advance(1000);
        ASSERT_TRUE(IsLocked());
        EXPECT_EQ(Recycle(asking, holder()), CFG_INFO_RECYCLE_RESTART);
        EXPECT_EQ(Wait(std::move(work), 11000), 0u);
    }

    Patient(user, false, 5, 20);
    ASSERT_EQ(Wait(Update(user)), 0u);
    EXPECT_EQ(Recycle(asking, user.Id()), CFG_INFO_RECYCLE_KILLUSER);
    // Lets the update's 20 seconds run out, so that the next part starts without its lock.
    PLT_Advance(21000);

    ASSERT_EQ(user.Lock(), 0u);
    EXPECT_EQ(Recycle(asking, user.Id()), CFG_INFO_RECYCLE_KILLUSER);
    EXPECT_EQ(asking.Edit("port a"), CFG_ERR_OTHER_USER_LOCK);
    ASSERT_EQ(user.Unlock(), 0u);

    ASSERT_EQ(user.Edit("port a"), 0u);
    ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 60}), 0u);
    EXPECT_EQ(Recycle(asking, user.Id()), CFG_INFO_RECYCLE_TESTRUN);
    EXPECT_TRUE(IsLocked());
}

class Downgrade : public Locks
{
    std::string Settings() const override { return "install_mode=load_next\n"; }
};

TEST_F(Downgrade, ItsRollbackAlonePassesTheLockOfAName)
{
    User installer(*this), bob(*this, Host().Line(), true, {.user = "bob"});
    // This user works in one stage, so the lock in his name is in force at once and is contained
    // in both files saved next.
    ASSERT_EQ(bob.Edit("userlock 0 locked 1 user bob"), 0u);
    for (const char *name : {"plain.cfg", "feature_downgrade@1.cfg"})
        ASSERT_EQ(Ask(bob.Session().Save(name), 60000).result, 0u);
    // Made after both saves, so that a rollback to either file would remove it. Its absence tells
    // whether the rollback has been carried out.
    ASSERT_EQ(bob.Edit("port feature"), 0u);
    EXPECT_NE(Ask(installer.Session().Rollback({.file = "plain.cfg"}), 60000).result, 0u);
    EXPECT_TRUE(InForce("port feature"));
    EXPECT_EQ(Ask(installer.Session().Rollback({.file = "feature_downgrade@1.cfg"}), 60000).result, 0u);
    EXPECT_FALSE(InForce("port feature"));
    EXPECT_EQ(installer.Edit("port again"), 0u);
    // The edit is accepted but its commit is not: the lock in bob's name holds again for the same
    // session that has just passed it.
    EXPECT_NE(installer.Commit(), 0u) << "it is over";
}

TEST_F(Locks, TheLockOfANameThatNamesNobodyKeepsNobodyOut)
{
    User anna(*this, false, {.user = "anna"}), bob(*this, true, {.user = "bob"});
    // Locked, but without a user. There is nobody to compare others with, so it must neither
    // refuse them nor keep them from removing it.
    ASSERT_EQ(anna.Edit("userlock 0 locked 1"), 0u);
    ASSERT_EQ(anna.Commit(), 0u);
    EXPECT_EQ(bob.Edit("port a"), 0u);
    EXPECT_EQ(bob.Edit("undo userlock 0"), 0u);
}

class GuardedClear : public Locks
{
    std::string MoreModel() const override { return "row extpolicy 8=1\n"; }
};

TEST_F(GuardedClear, IsRefusedWhileAnotherHoldsTheStartupLock)
{
    constexpr uint16_t KIND_OF_LOCK = 17;
    User holder(*this), other(*this);
    ASSERT_EQ(holder.Edit("port a"), 0u);
    ASSERT_EQ(holder.Commit(), 0u);
    ASSERT_EQ(
        Wait(Send(Request(holder, CFG_CFGI_LOCK_CONFIG).Add(KIND_OF_LOCK, board::BytesOf(CFG_LOCK_KIND_STARTUP)))), 0u);
    EXPECT_EQ(Ask(ClearPort(other.Session())).result, CFG_INFO_STARTUP_LOCKED);
    EXPECT_TRUE(InForce("port a"));
    // There is no explicit unlock: the startup lock goes with the session that holds it, and the
    // same clear is then accepted.
    ASSERT_EQ(holder.End(), 0u);
    EXPECT_EQ(Ask(ClearPort(other.Session())).result, 0u);
    EXPECT_TRUE(Run([&] { return !InForce("port a"); }, 10000));
}

// The command line's program dies in the midst of work that it does for somebody else.
class CommandLineDies : public Locks, public testing::WithParamInterface<bool>
{
protected:
    static board::Task<uint32_t> Work(User &user, bool rollback)
    {
        const board::Session::Earlier earlier{.commits = 1};
        // Both kinds of work are requested by a manager but lead to edits by the command line,
        // which makes them depend on a program that is not the user's own.
        board::Asker::Question question = rollback ? user.Session().Rollback(earlier) : ClearPort(user.Session());
        board::Reply reply = co_await question;
        co_return reply.result;
    }
    static bool HasEditedForOthers()
    {
        // Looks for a session of the command line that already holds edits, the sign that its part
        // of the work has begun.
        for (const CFG_SESSION_CB &session : Sessions())
            if (session.usAgentType == CFG_AGENT_CLI && DEP_SessionGetAtomNum(session.usSsnId))
                return true;
        return false;
    }
};

TEST_P(CommandLineDies, AndItsWorkEndsAtOnce)
{
    board::Agent manager(PLT_TYPE_SNMP); // waits for a clear's end
    User user(*this, manager);
    ASSERT_EQ(user.Edit("port a"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    const std::string before = Running();
    board::Task<uint32_t> work = Work(user, GetParam());
    // Goes on one step at a time, to stop right after the first such edit and before the work can
    // finish. It also stops when there is nothing left to do.
    while (!HasEditedForOthers() && PLT_Step())
        ;
    ASSERT_TRUE(HasEditedForOthers());
    PLT_RemovePeer(Host().Line().Id(), true);
    EXPECT_EQ(Wait(std::move(work), 15000), CFG_INFO_CLI_UNAVAILABLE);
    EXPECT_FALSE(IsLocked());
    // The edits of the dead program must not be committed in part; the lock is free and the
    // configuration is the same as before.
    EXPECT_EQ(Running(), before);
    EXPECT_EQ(user.Edit("port b"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
}
INSTANTIATE_TEST_SUITE_P(RollbackOrClear, CommandLineDies, testing::Bool());

} // namespace

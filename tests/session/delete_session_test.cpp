// Sessions end: by their own wish, by somebody else's, or because their agent has gone. Nothing
// of them stays.
#include "tests/fixture/agents.h"
#include "tests/fixture/partner.h"

#include "commit/edit/wait_commit.h"
#include "session/candidate.h"
#include "session/end_session.h"
#include "session/lock/edit_lock.h"
#include "session/lock/lock.h"
#include "session/new_session.h"
#include "session/system_session.h"

namespace
{

// Adds deletions in which requester and target can be chosen freely, which session.End() does not
// offer. Ask leaves the question open so that a test can step in while it waits; Delete waits for
// the result. Waiting and Lock help to check and to set up what a session may leave behind.
class DeleteSession : public SessionTest
{
protected:
    // "Delete that session", as an agent asks who has one of his own, or none.
    static board::Task<uint32_t> Ask(board::Agent &agent, uint16_t usRequester, CFG_SESSION_CREATE_BLOCK stDelete)
    {
        // The lambda runs after this function has returned, so it copies the numbers and the
        // block. The agent is held by reference and must outlive the task.
        return ResultOf([=, &agent] {
            CFG_DELETE_SESSION_BODY stBody{};
            stBody.stValue = stDelete;
            auto *pucValue = reinterpret_cast<const uint8_t *>(&stBody.stValue);
            board::Writer request(agent.Id(), CFG_CFGI_DELETE_SESSION, usRequester, agent.NextTransNo());
            // The value starts behind stBlock and runs to the end of the body, so the size is that
            // of the body less stBlock.
            request.Add(CFG_BLOCK_DELETE_SESSION, {pucValue, sizeof(stBody) - sizeof(stBody.stBlock)});
            return agent.Ask(request.Take());
        });
    }
    uint32_t Delete(board::Agent &agent, uint16_t usRequester, uint16_t usSessionId)
    {
        return Wait(Ask(agent, usRequester, {.usSessionId = usSessionId}));
    }
    // What the component still keeps for anybody.
    uint32_t Waiting()
    {
        // Adds up the messages in all wait queues. Zero means that no request is still held back
        // for an answer.
        uint32_t uiNum = 0;
        for (uint16_t usId = 0; usId < pstLocal->QueueNum; ++usId)
            uiNum += pstLocal->pstWaitQueue[usId].stMsgList.uiCount;
        return uiNum;
    }
    bool Lock(const board::Session &session)
    {
        CFG_LOCK_REQ stReq{};
        // The assignment in the middle is meant as one: it marks the request as a transaction's
        // lock after CFG_SetLockEvent has succeeded and before CFG_Lock reads it. The && keeps the
        // three in this order and stops at the first failure.
        return CFG_SetLockEvent(session.Id(), CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_COMMIT, &stReq, pstLocal) == CFG_OK &&
               (stReq.IsTransLock = 1) && CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal) == CFG_OK;
    }
};

TEST_F(DeleteSession, NothingStaysOfASession)
{
    board::Agent agent(202);
    board::Session session(agent);
    // Taken before the session opens, so that timers the component runs for itself are not
    // mistaken for leftovers.
    const uint32_t uiTimers = pstLocal->stTimerList.uiCount;
    ASSERT_EQ(Open(session), CFG_OK);
    ASSERT_EQ(Wait(ResultOf([&] { return session.Begin(); })), CFG_OK);
    // From here the session collects what its end has to clear away: candidate data, a lock and
    // the timer of a waiting commit.
    ASSERT_EQ(CFG_CreateCDB2Session(session.Id(), pstLocal), CFG_OK);
    ASSERT_TRUE(Lock(session)); // with the lock of a running transaction
    ASSERT_EQ(CFG_StartWaitCommitTimer(session.Id(), pstLocal), CFG_OK);
    ASSERT_EQ(CFG_GetWaitCommitTimerSessionID(pstLocal), session.Id());
    uint32_t uiRdbId = 0, uiCandidates = 0, uiLeft = 0;
    CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal);
    // Counted while the session's candidate is active. Others may be active as well, so the check
    // below expects one less, not zero.
    CMF_TPC_GetActiveCDBNum(uiRdbId, &uiCandidates);

    EXPECT_EQ(Wait(session.End()), CFG_OK);
    EXPECT_EQ(SessionNum(), 0u);
    EXPECT_EQ(pstDomain->stCfgLock.stLockList.uiCount, 0u);
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 0);
    CMF_TPC_GetActiveCDBNum(uiRdbId, &uiLeft);
    EXPECT_EQ(uiLeft, uiCandidates - 1);
    EXPECT_EQ(CFG_GetWaitCommitTimerSessionID(pstLocal), CFG_SESSION_NONE);
    EXPECT_EQ(Waiting(), 0u);
    EXPECT_EQ(pstLocal->stTimerList.uiCount, uiTimers);
    EXPECT_EQ(pstLocal->UserSsnCounter, 0);

    // Asked once more, there is nothing left to do.
    EXPECT_EQ(Delete(agent, session.Id(), session.Id()), CFG_OK);
    // A number that no session has counts as deleted already, even when the requester has no
    // session.
    EXPECT_EQ(Delete(agent, CFG_SESSION_NONE, 1000), CFG_OK);
}

TEST_F(DeleteSession, WaitsForTheCommandPartnersButNotForEver)
{
    // The fixture's partner leaves, so that the answer comes from one that the test holds back as
    // long as it likes.
    ecm.reset();
    TestPartner commands(204);
    board::Agent agent(202);
    board::Session session(agent);
    // The first round ends with the partner's answer, the second with the time limit. The
    // requester sees CFG_OK in both.
    for (bool bAnswers : {true, false}) {
        ASSERT_EQ(Open(session), CFG_OK);
        auto task = session.End();
        PLT_RunUntilIdle(5000);
        ASSERT_GT(commands.Asked(CFG_CFGI_DELETE_SESSION), 0u);
        EXPECT_EQ(commands.Requests().back().At<uint16_t>(52), session.Id());
        EXPECT_FALSE(task.Done());
        EXPECT_EQ(StateOf(session), CFG_SESSION_STATE_FAILOVER);
        if (bAnswers) {
            commands.Answer(CFG_OK);
        } else {
            // The limit is 10000 milliseconds: after 9999 the request still waits, and one more
            // ends it.
            PLT_Advance(9999);
            EXPECT_FALSE(task.Done());
            PLT_Advance(1);
        }
        ASSERT_TRUE(task.Done());
        EXPECT_EQ(task.Value(), CFG_OK);
        EXPECT_EQ(SessionNum(), 0u);
        EXPECT_EQ(Waiting(), 0u);
    }
}

TEST_F(DeleteSession, AnotherAgentsSessionNeedsHisConsent)
{
    board::Agent agent(202);
    board::Session own(agent);
    ASSERT_EQ(Open(own), CFG_OK);
    TestPartner tool(213);
    uint16_t usSessionId = 0;
    CFG_SESSION_CREATE_BLOCK stCreate{.uiChannelID = 0x100};
    // The tool has opened a session and now listens only.
    ASSERT_EQ(CFG_CreateSessionIns(PLT_MakeCid(213, 0, 1), 0, &stCreate, pstLocal, &usSessionId), CFG_OK);
    // No transaction was begun for this session, so its state is set by hand. It is also the state
    // to which a refused deletion must return.
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);

    // The refusal comes first because it leaves the session in place for the second round; the
    // consent then removes it. The agent's answer, 0x99 or 0, reaches the requester unchanged.
    for (uint32_t uiAnswer : {0x99u, 0u}) {
        auto task = Ask(agent, own.Id(), {.usSessionId = usSessionId});
        PLT_RunUntilIdle(5000);
        ASSERT_GT(tool.Asked(CFG_CFGI_DELETE_SESSION), 0u);
        EXPECT_FALSE(task.Done());
        // Meanwhile nobody else gets in between.
        EXPECT_EQ(Delete(agent, own.Id(), usSessionId), CFG_ERR_SYSTEM_BUSY);
        tool.Answer(uiAnswer);
        ASSERT_TRUE(task.Done());
        EXPECT_EQ(task.Value(), uiAnswer);
        // The same reading as in StateOf, which cannot be used here because the tool's session is
        // known by its number and not as a board::Session.
        const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
        EXPECT_EQ(pstSession ? pstSession->usState : CFG_SESSION_NONE,
                  uiAnswer ? static_cast<uint16_t>(CFG_SESSION_STATE_READY) : CFG_SESSION_NONE);
    }
    EXPECT_EQ(Waiting(), 0u);
}

TEST_F(DeleteSession, TheAgentsConsentCountsAlsoWhenTheRequesterHasLeft)
{
    board::Agent agent(202);
    TestPartner tool(213);
    for (uint32_t uiAnswer : {0x99u, 0u}) {
        // The requester's session is made anew in each round, since each round ends it before the
        // tool has answered.
        board::Session own(agent);
        ASSERT_EQ(Open(own), CFG_OK);
        uint16_t usSessionId = 0;
        CFG_SESSION_CREATE_BLOCK stCreate{.uiChannelID = 0x100};
        ASSERT_EQ(CFG_CreateSessionIns(PLT_MakeCid(213, 0, 1), 0, &stCreate, pstLocal, &usSessionId), CFG_OK);
        CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
        auto task = Ask(agent, own.Id(), {.usSessionId = usSessionId});
        PLT_RunUntilIdle(5000);
        // The requester's session goes while its question is still open. The question belongs to
        // the agent, so the answer must still arrive there, and the tool's word still decides
        // about the other session.
        ASSERT_EQ(Wait(own.End()), CFG_OK);

        tool.Answer(uiAnswer);
        ASSERT_TRUE(task.Done());
        EXPECT_EQ(task.Value(), uiAnswer);
        const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
        EXPECT_EQ(pstSession ? pstSession->usState : CFG_SESSION_NONE,
                  uiAnswer ? static_cast<uint16_t>(CFG_SESSION_STATE_READY) : CFG_SESSION_NONE);
        EXPECT_EQ(Waiting(), 0u);
    }
}

TEST_F(DeleteSession, RefusesWhatIsNotTheRequestersToEnd)
{
    board::Agent agent(202);
    board::Session own(agent), busy(agent), elsewhere(agent);
    ASSERT_EQ(Open(own), CFG_OK);
    ASSERT_EQ(Open(busy), CFG_OK);
    ASSERT_EQ(Open(elsewhere), CFG_OK);
    // The states are written straight into the control blocks; no commit runs in this test.
    DEP_GetSessionCB(busy.Id())->usState = CFG_SESSION_STATE_COMMIT_EFFECT;
    DEP_GetSessionCB(elsewhere.Id())->uiVrId = 7; // a detached virtual system, as far as anybody knows
    uint16_t usTemp = 0;
    ASSERT_EQ(CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, pstLocal->uiLrID, 0, &usTemp), CFG_OK);
    // Taken after everything is set up. The same number further down shows that the refusals have
    // removed nothing.
    const uint32_t uiSessions = SessionNum();

    EXPECT_EQ(Delete(agent, own.Id(), busy.Id()), CFG_ERR_SYSTEM_BUSY);
    // The requester's virtual system matters as well as the target's. Between system 7 and the
    // component's own a session is answered as not existing, in this direction and, in the last
    // check, in the other.
    EXPECT_EQ(Delete(agent, elsewhere.Id(), own.Id()), CFG_ERR_SESSION_IS_NOT_EXIST);
    EXPECT_EQ(Delete(agent, own.Id(), usTemp), CFG_ERR_SESSION_IS_NOT_EXIST);
    // Without a session of its own to ask from, the agent is refused even for a session that it
    // opened itself.
    EXPECT_EQ(Delete(agent, CFG_SESSION_NONE, own.Id()), CFG_ERR_SESSION_IS_NOT_EXIST);
    // Saying that a virtual system is being reloaded does not help.
    EXPECT_NE(Wait(Ask(agent, 1, {.usSessionId = elsewhere.Id(), .uiSessionType = 2})), CFG_OK);
    EXPECT_EQ(Delete(agent, own.Id(), 2), CFG_ERR_SESSION_IS_NOT_EXIST); // the component's own: stays
    EXPECT_NE(DEP_GetSessionCB(2), nullptr);
    EXPECT_EQ(SessionNum(), uiSessions);
    EXPECT_EQ(Delete(agent, own.Id(), elsewhere.Id()), CFG_ERR_SESSION_IS_NOT_EXIST);
}

TEST_F(DeleteSession, ABusySessionEndsAfterItsWork)
{
    board::Agent agent(202);
    board::Session session(agent);
    ASSERT_EQ(Open(session), CFG_OK);
    ASSERT_TRUE(Lock(session));
    DEP_GetSessionCB(session.Id())->usState = CFG_SESSION_STATE_COMMIT_EFFECT;
    auto task = session.End();
    PLT_RunUntilIdle(5000);
    EXPECT_FALSE(task.Done());
    // The wish to end is kept as a flag in the session, which stays whole as long as the commit is
    // at work.
    EXPECT_TRUE(DEP_GetSessionCB(session.Id())->ucDeleteFlags & CFG_SSN_DELETE_PENDING);

    // Plays the end of the commit by hand: the state goes back and the transaction's lock is
    // released. Opening another session then lets the board run, and by the time that is done the
    // postponed deletion must have been answered.
    DEP_GetSessionCB(session.Id())->usState = CFG_SESSION_STATE_READY;
    CFG_UnLock(pstLocal->uiLrID, 0, session.Id(), CFG_UNLOCK_TRANS, pstLocal);
    board::Session other(agent);
    EXPECT_EQ(Open(other), CFG_OK);
    ASSERT_TRUE(task.Done());
    EXPECT_EQ(StateOf(session), CFG_SESSION_NONE);
}

TEST_F(DeleteSession, AllOfATerminalGoAtOnceWithOneAnswer)
{
    board::Agent agent(202);
    board::Session first(agent), second(agent), other(agent);
    ASSERT_EQ(Open(first, {.channel = 0x8020}), CFG_OK);
    ASSERT_EQ(Open(second, {.channel = 0x8020}), CFG_OK);
    ASSERT_EQ(Open(other, {.channel = 0x8040}), CFG_OK);
    TestAgent tool(213);
    // With CFG_SESSION_NONE as the target, the channel says what is to go: all sessions on 0x8020.
    // The block's header is filled in by hand because the body is sent as it stands, header
    // included.
    CFG_DELETE_SESSION_BODY stBody{{16, 316}, {.usSessionId = CFG_SESSION_NONE, .uiChannelID = 0x8020}, {}};
    auto *pucBody = reinterpret_cast<const uint8_t *>(&stBody);
    tool.Send(tool.Make(CFG_CFGI_DELETE_SESSION, CFG_SESSION_NONE, 0, {pucBody, pucBody + sizeof(stBody)}, 1));
    PLT_RunUntilIdle(5000);
    // Two sessions end, but there was one request, so a second answer would be one too many.
    ASSERT_EQ(tool.answers.size(), 1u);
    EXPECT_EQ(tool.answers[0].Result(), CFG_OK);
    EXPECT_EQ(SessionNum(), 1u);
    EXPECT_EQ(StateOf(other), CFG_SESSION_STATE_IDLE);
}

TEST_F(DeleteSession, AnAgentThatDiesLeavesNothingBehind)
{
    // The three sessions die in different states: one idle, one with a transaction and a lock, one
    // in the middle of a commit. The survivor's session shows that the others are told apart by
    // their agent.
    board::Agent agent(213), survivor(202);
    std::vector<board::Session> sessions(3, board::Session(agent));
    for (board::Session &session : sessions)
        ASSERT_EQ(Open(session), CFG_OK);
    ASSERT_EQ(Wait(ResultOf([&] { return sessions[1].Begin(); })), CFG_OK);
    ASSERT_TRUE(Lock(sessions[1]));
    DEP_GetSessionCB(sessions[2].Id())->usState = CFG_SESSION_STATE_COMMIT_EFFECT;
    board::Session other(survivor);
    ASSERT_EQ(Open(other), CFG_OK);

    // Stands for the death of the agent: the component is told directly, and the agent object
    // itself lives on.
    EXPECT_EQ(CFG_DeleteAllSsnByAgentPid(agent.Id(), pstLocal), CFG_OK);
    PLT_RunUntilIdle(5000);
    // The two are the committing session and the survivor's. The lock of sessions[1] must be free
    // already, without waiting for the commit.
    EXPECT_EQ(SessionNum(), 2u); // one still commits
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 0);
    // Once the commit is over, work for another agent is enough to let the last session go. The
    // survivor's transaction begins in the same run and is not disturbed by it.
    DEP_GetSessionCB(sessions[2].Id())->usState = CFG_SESSION_STATE_READY;
    EXPECT_EQ(Wait(ResultOf([&] { return other.Begin(); })), CFG_OK);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(SessionNum(), 1u);
    EXPECT_EQ(StateOf(other), CFG_SESSION_STATE_READY);
}

} // namespace

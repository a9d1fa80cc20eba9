// The way of a message: from the entry to its handler, into a queue and out again, to an answer.
#include "frame/entry/dispatch.h"

#include <optional>

#include "frame/entry/long_tick.h"
#include "frame/entry/session_machine.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/message/response.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/component.h"

namespace
{

// Sends messages through the component and checks what an agent hears, what stays queued and in
// which state a request is handled. The fixture gives the agent session 40 in a trial commit; Park
// puts a discard into a queue directly, WaitForLock gets it there through a refused lock. A queued
// request leaves when a message comes in after the unlock, or when its time has run out on the
// clock that PLT_Advance moves. The lock or its counter therefore has to be set before anything is
// queued.
constexpr uint16_t SESSION = 40, HOLDER = 41;

class Dispatch : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        // Held in an optional so that the agent is made after the base fixture has been set up,
        // and not together with the fixture's members.
        agent.emplace();
        AddSession(SESSION)->usState = CFG_SESSION_STATE_COMMIT_TESTRUN;
    }

    // A discard during a trial has no handler: what comes of it depends on nothing but the entry.
    CFG_WAIT_MSG_BUF *Park(uint16_t usQueueId, uint32_t uiMs = 600000)
    {
        Msg msg(agent->Make(CFG_CFGI_DISCARD, SESSION));
        // The message goes into the queue without being sent, so receiver and sender are filled in
        // by hand. The sender is the agent that later gets the answer.
        CFG_CommMsgRecvIdSet(msg.get(), CID);
        CfgiHead(msg.get())->uiSenderId = agent->id;
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        EXPECT_EQ(CFG_Insert2Queue(msg.get(), pstLocal, usQueueId, uiMs, &pstContext), CFG_OK);
        return pstContext;
    }
    void LockBy(uint16_t usSessionId)
    {
        AddSession(usSessionId);
        // The event records why the lock is held. SaysWhoHadTheLockThatARequestNeverGot expects to
        // find this one, the save, in the answer to the request that waited.
        CFG_LOCK_REQ stReq = {.SsnID = usSessionId, .Type = CFG_LOCK_EXCLUSIVE, .Evt = CFG_ERR_IS_SAVE};
        EXPECT_EQ(CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal), CFG_OK);
    }
    // What a handler does whose request needs the configuration for itself.
    void WaitForLock()
    {
        DEP_GetSessionCB(SESSION)->ucWaitMode = 1;
        DEP_GetSessionCB(SESSION)->usWaitTime = 20;
        Msg msg(agent->Make(CFG_CFGI_DISCARD, SESSION));
        CFG_CommMsgRecvIdSet(msg.get(), CID);
        CfgiHead(msg.get())->uiSenderId = agent->id;
        CFG_LOCK_REQ stReq = {.SsnID = SESSION, .Type = CFG_LOCK_EXCLUSIVE, .Evt = CFG_ERR_IS_COMMIT, .IsWait = 1};
        // The refusal is the expected result and does not end the request: with IsWait and the
        // session's wait mode set, it is put into the MsgExQID queue. LockBy has to come first, or
        // there is nothing to wait for.
        EXPECT_EQ(CFG_LockRDB(pstLocal->uiLrID, 0, &stReq, msg.get(), pstLocal), CFG_ERR_SYSTEM_LOCKED);
    }
    uint32_t Waiting(uint16_t usQueueId) { return pstLocal->pstWaitQueue[usQueueId].stMsgList.uiCount; }
    // With no answer yet, 0xFFFFFFFF keeps a missing answer from passing for CFG_OK.
    uint32_t LastResult() { return agent->answers.empty() ? 0xFFFFFFFF : agent->answers.back().Result(); }

    std::optional<TestAgent> agent;
};

TEST_F(Dispatch, AnswersAnAgentWhoseRequestNoStateKnows)
{
    // Ask gives the number of answers so far. It is 1 here and still 1 after the two messages at
    // the end, so neither of those was answered.
    ASSERT_EQ(agent->Ask(CFG_CFGI_DISCARD, SESSION), 1u);
    const TestAgent::Answer &answer = agent->answers[0];
    EXPECT_EQ(answer.Result(), CFG_ERR_SSN_FSM_FOULUP);
    EXPECT_EQ(answer.Phase(), CFG_MSGTRANS_TYPE_TER_RSP);
    EXPECT_EQ(answer.Head().uiSenderId, CID);
    // The header carries the transaction number with its bytes in the opposite order to the
    // agent's own count.
    EXPECT_EQ(answer.Head().uiTransNo, __builtin_bswap32(agent->transNo));
    // Answers, and the type that is only reserved, stay without one.
    EXPECT_EQ(agent->Ask(CFG_CFGI_DISCARD, SESSION, CFG_MSGTRANS_TYPE_TER_RSP), 1u);
    EXPECT_EQ(agent->Ask(38, SESSION), 1u);
}

TEST_F(Dispatch, RunsAParkedRequestAsSoonAsTheLockIsGone)
{
    LockBy(HOLDER);
    WaitForLock();
    // Type 38 gets no answer of its own, so it sets the dispatcher going without adding to the
    // agent's list. While HOLDER has the lock, the discard has to stay in the queue.
    agent->Ask(38, SESSION);
    EXPECT_EQ(Waiting(pstDomain->MsgExQID), 1u);
    EXPECT_TRUE(agent->answers.empty());

    EXPECT_EQ(CFG_UnLock(pstLocal->uiLrID, 0, HOLDER, CFG_UNLOCK_END, pstLocal), CFG_OK);
    agent->Ask(38, SESSION); // any message will do
    EXPECT_EQ(Waiting(pstDomain->MsgExQID), 0u);
    // The code is the one a discard gets when sent directly, which shows that the parked request
    // went through the dispatcher and was not just dropped.
    EXPECT_EQ(LastResult(), CFG_ERR_SSN_FSM_FOULUP);
}

TEST_F(Dispatch, SaysWhoHadTheLockThatARequestNeverGot)
{
    pstLocal->stPolicy.ucProductFeature = CFG_FEATURE_DETAILED_BUSY;
    LockBy(HOLDER);
    WaitForLock();
    PLT_Advance(3600000);
    ASSERT_EQ(agent->answers.size(), 1u);
    EXPECT_EQ(LastResult(), CFG_ERR_SYSTEM_BUSY);
    uint32_t uiCode = 0;
    // Derived from CFG_ERR_IS_SAVE, the holder's event, and not from CFG_ERR_IS_COMMIT, with which
    // the waiting request asked for the lock.
    CMF_GetInfoCodeByBusyEvent(CMF_GetSysLockRetByLockEvent(CFG_ERR_IS_SAVE), &uiCode);
    EXPECT_EQ(agent->answers[0].InfoCode(), uiCode);
}

TEST_F(Dispatch, AnswersARequestThatHasWaitedTooLong)
{
    // The counter alone makes the queue act as if an exclusive lock were held, so the request can
    // leave by its timeout and in no other way.
    pstDomain->stCfgLock.usExclusiveNum = 1;
    Park(pstDomain->MsgExQID, 3000);
    // Checks the limit to the millisecond: nothing at 2999 of 3000, the answer at 3000.
    PLT_Advance(2999);
    EXPECT_TRUE(agent->answers.empty());
    PLT_Advance(1);
    EXPECT_EQ(Waiting(pstDomain->MsgExQID), 0u);
    ASSERT_EQ(agent->answers.size(), 1u);
    EXPECT_EQ(LastResult(), CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_EQ(agent->answers[0].InfoCode(), CFG_INFOCODE_TIMEOUT);

    // Its session has gone meanwhile; the agent waits all the same.
    Park(pstDomain->MsgExQID, 3000);
    DEP_DeleteSession(SESSION);
    PLT_Advance(3000);
    EXPECT_EQ(agent->answers.size(), 2u);
}

TEST_F(Dispatch, KeepsAnAgentWaitingWhileItsRequestIsQueued)
{
    pstDomain->stCfgLock.usExclusiveNum = 1;
    Park(pstDomain->MsgExQID);
    // This second request comes from the component itself. Two ticks bring the agent two messages,
    // one a tick for its own request, so the component's request adds none.
    Msg own(agent->Make(CFG_CFGI_DISCARD, SESSION));
    CFG_CommMsgSendIdSet(own.get(), CID);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_Insert2Queue(own.get(), pstLocal, pstDomain->MsgExQID, 600000, &pstContext);

    ASSERT_EQ(CFG_InitLongTimeProcTimer(pstLocal), CFG_OK);
    PLT_Advance(2 * CFG_LONGTICK_MS);
    ASSERT_EQ(agent->answers.size(), 2u);
    const TestAgent::Answer &answer = agent->answers[1];
    EXPECT_EQ(answer.body.size(), 52u);
    EXPECT_EQ(answer.Head().ucMsgType, CFG_CFGI_PROCESS_MIDRSP);
    EXPECT_EQ(answer.Phase(), CFG_MSGTRANS_TYPE_MID_RSP);
    CFG_StopLongTimeProcTimer(pstLocal);
    // Both requests are still queued, so a count that stays at 2 shows that the timer has stopped
    // and not that the queue ran empty.
    PLT_Advance(CFG_LONGTICK_MS);
    EXPECT_EQ(agent->answers.size(), 2u);
}

TEST_F(Dispatch, TakesOnlyItsOwnThreadsAtTheirWord)
{
    Msg msg(agent->Make(17, SESSION, 0, std::vector<uint8_t>(8), 0));
    // The same message is judged by the id in the first argument: the agent's is refused, the
    // component's own accepted.
    EXPECT_EQ(CFG_OnMsgSmpSubIfIsMThread(agent->id, msg.get(), pstLocal), CFG_ERR_COMPMSG_INVALID);
    EXPECT_EQ(CFG_OnMsgSmpSubIfIsMThread(CID, msg.get(), pstLocal), CFG_OK); // of no pool that it knows
}

// An expiry that was on its way when its timer was stopped or started again is nobody's.
TEST_F(Dispatch, DropsExpiriesOfOldTimers)
{
    CFG_TIMER stTimer{};
    stTimer.stPara.uiEvt = CFG_TIMER_LONGTIME;
    ASSERT_EQ(
        CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, 50, &stTimer.stPara, 0, 0, CFG_TIMER_ONCE, pstLocal),
        CFG_OK);
    // Starting the timer stored its name in stPara. One more than that is a name the block does
    // not carry, as with an expiry of another start, and it has to be refused.
    EXPECT_EQ(CFG_TimerEvtProc(stTimer.stPara.uiTimerName + 1, &stTimer.stPara, pstLocal), CFG_ERR_COMPMSG_UNKNOWN);
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);

    // A message that claims more records than it has, and one of them of a block long gone.
    Msg msg(CFG_MsgCreate(CID, sizeof(CFG_TIMER_MSG) + sizeof(CFG_TIMER_MSG_REC)));
    auto *pstExpiry = reinterpret_cast<CFG_TIMER_MSG *>(msg.get());
    pstExpiry->ucKind = 0;
    // The message has room for one record, so the handler cannot go by uiNum alone. That record
    // points to the block of the timer stopped above.
    pstExpiry->uiNum = 0xFFFFFFFF;
    pstExpiry->astRec[0].pstPara = &stTimer.stPara;
    EXPECT_EQ(CFG_TimeOutMsgProc(msg.get(), pstLocal), CFG_OK);
}

TEST_F(Dispatch, FindsTheStateInWhichARequestIsHandled)
{
    // A row says that a message of this type and phase, finding the session in usFrom, is handled
    // in usTo: an edit request in state 8 goes to 31, one in state 22 to 5. Rows without a fifth
    // value have usCmdFlag 0; with the template flag the edit in state 8 goes to 33 instead.
    struct Case {
        uint8_t ucType, ucPhase;
        uint16_t usFrom, usTo;
        uint16_t usCmdFlag;
    } cases[] = {
        {CFG_CFGI_CREATE_SESSION, 0, 8, 0},
        {CFG_CFGI_EDIT_CONFIG, 0, 8, 31},
        {CFG_CFGI_EDIT_CONFIG, 0, 5, 5},
        {CFG_CFGI_EDIT_CONFIG, 0, 22, 5}, // parked like an edit behind another
        {CFG_CFGI_EDIT_CONFIG, 0, 8, 33, CFG_CMD_FLAG_TEMPLATE},
        {CFG_CFGI_EDIT_CONFIG, 0, 23, 23, CFG_CMD_FLAG_TEMPLATE},
        {CFG_CFGI_EDIT_CONFIG, 3, 5, 5},
        {CFG_CFGI_COMMIT, 0, 21, 31},
        {CFG_CFGI_COMMIT, 3, 8, 8},
        {CFG_CFGI_UPDATE, 0, 12, 12},
        {CFG_CFGI_CREATE_TRANS, 0, 15, 32},
        {CFG_CFGI_CREATE_TRANS, 0, 3, 29},
        {CFG_CFGI_SAVE, 3, 16, 16},
        {CFG_CFGI_SAVE, 0, 3, 29},
        {CFG_CFGI_GET_DIFF, 3, 19, 29},
        {CFG_CFGI_DISCARD_EDIT, 0, 0, 1},
        {CFG_CFGI_VALIDATE, 0, 1, 33},
        {CFG_CFGI_ACTION, 3, 10, 10},
        {CFG_CFGI_ACTION, 0, 10, 29},
        {CFG_CFGI_AUTO_EXEC, 3, 0, 29},
        {CFG_CFGI_QUERY_DATA, 0, 0, 0},
        {CFG_CFGI_QUERY_DATA, 0, 7, 29},
        {CFG_CFGI_PRE_COMMIT, 3, 27, 27},
    };
    for (const Case &c : cases) {
        Msg msg(agent->Make(c.ucType, SESSION, c.ucPhase));
        CfgiHead(msg.get())->usCmdFlag = c.usCmdFlag;
        uint16_t usState = c.usFrom;
        // The state goes in and comes out through the pointer. CFG_OK is returned for each row,
        // whether the state changes or not, so the outcome is in usState alone.
        EXPECT_EQ(CFG_AdjustSsnState(msg.get(), pstLocal, &usState), CFG_OK);
        EXPECT_EQ(usState, c.usTo) << "type " << int{c.ucType} << ", phase " << int{c.ucPhase} << ", state "
                                   << c.usFrom;
    }
    // An answer of the component to itself.
    Msg msg(agent->Make(CFG_CFGI_EDIT_CONFIG, SESSION, 3));
    // Sender and receiver are both CID, which sets this answer apart from the agent's messages in
    // the table.
    CFG_CommMsgSendIdSet(msg.get(), CID);
    CFG_CommMsgRecvIdSet(msg.get(), CID);
    uint16_t usState = 8;
    CFG_AdjustSsnState(msg.get(), pstLocal, &usState);
    EXPECT_EQ(usState, CFG_SESSION_STATE_READY);
}

} // namespace

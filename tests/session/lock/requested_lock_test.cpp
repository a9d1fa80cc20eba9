// Locks that other components request by message.
#include <optional>

#include "frame/failure.h"
#include "restore/domain.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/system_session.h"
#include "tests/fixture/agents.h"

namespace
{

// An agent sends lock and release requests as messages, and the tests compare its replies with the
// domain's lock block and with the records of running, ended and failed locks. Lock and Release
// fill in the parameters, Ask runs the exchange to its end, and the coroutine Reply builds and
// sends the message. The session number in a reply is the handle for the later release. Locks can
// also end by time, by a shared trigger or with their session, and the records must then agree
// with the lock block.
constexpr uint8_t USER = CFG_CMFLOCK_USER, STARTUP = CFG_CMFLOCK_STARTUP;
constexpr uint32_t ALL = CFG_VS_ALL;

class RequestedLock : public SessionTest
{
protected:
    // The agent and sessions are optionals because they can be built only after the base class has
    // set up. The sessions are built on the agent, so it comes first.
    void SetUp() override
    {
        SessionTest::SetUp();
        agent.emplace(202);
        for (auto *pSession : {&anna, &bert}) {
            pSession->emplace(*agent);
            ASSERT_EQ(Open(**pSession), CFG_OK);
        }
        ANNA = anna->Id();
        BERT = bert->Id();
    }
    // Taken down in reverse: the sessions go before the agent they were built on, and the lock
    // records go while the base class still keeps pstLocal alive.
    void TearDown() override
    {
        anna.reset();
        bert.reset();
        agent.reset();
        CFG_CmfLockCtrlCBDestroy(pstLocal);
        SessionTest::TearDown();
    }
    struct Result {
        uint32_t code;
        uint16_t session;
    };
    // The session number is taken from offset 52, and only if byte 50 is not zero. A refusal, or a
    // reply without a message, therefore yields CFG_SESSION_NONE.
    template <class Para> Result Ask(uint16_t usBlock, uint16_t usId, const Para &stPara)
    {
        board::Reply reply = Wait(Reply(usBlock, usId, board::BytesOf(stPara)));
        auto *pucRsp = reinterpret_cast<const uint8_t *>(reply.message.get());
        Result result{reply.result, CFG_SESSION_NONE};
        if (pucRsp && pucRsp[50])
            memcpy(&result.session, pucRsp + 52, sizeof(result.session));
        return result;
    }
    // The parameter bytes come by value, so the coroutine's frame owns them for as long as it is
    // suspended.
    board::Task<board::Reply> Reply(uint16_t usBlock, uint16_t usId, board::Bytes para)
    {
        board::Writer request(agent->Id(), CFG_CFGI_CMF_LOCK, usId, agent->NextTransNo());
        request.Add(usBlock, para);
        board::Asker::Question question = agent->Ask(request.Take());
        co_return co_await question;
    }
    Result Lock(uint16_t usId, uint8_t ucType, CFG_CMF_LOCK_PARA stPara = {})
    {
        stPara.ucLockType = ucType;
        return Ask(CFG_BLOCK_CMF_LOCK, usId, stPara);
    }
    // The request is sent as ANNA whoever asked for the lock; the handle, type and trigger decide
    // what is released. UINT32_MAX as the handle leaves the choice to the trigger.
    uint32_t Release(uint32_t uiHandle, uint8_t ucType, uint32_t uiTrigger = 0)
    {
        return Ask(CFG_BLOCK_CMF_UNLOCK, ANNA, CFG_CMF_UNLOCK_PARA{uiHandle, uiTrigger, ucType}).code;
    }
    const CFG_CMF_LOCK_CB &Records() { return pstLocal->stSession.stCmfLock; }

    CFG_LOCK_CB &Cb() { return pstDomain->stCfgLock; }

    std::optional<board::Agent> agent;
    std::optional<board::Session> anna, bert;
    uint16_t ANNA = 0, BERT = 0;
};

TEST_F(RequestedLock, IsHeldByASessionOfItsOwnUntilItIsReleased)
{
    const Result lock = Lock(ANNA, USER, {.uiInfoCode = 4711});
    ASSERT_EQ(lock.code, CFG_OK);
    ASSERT_NE(DEP_GetSessionCB(lock.session), nullptr);
    EXPECT_EQ(Cb().usLockRDBSsnID, lock.session);
    EXPECT_EQ(CFG_CmfLockGetLockInfoCode(lock.session, pstLocal), 4711u);
    const Result refused = Lock(BERT, USER);
    EXPECT_EQ(refused.code, CFG_ERR_OTHER_USER_LOCK);
    EXPECT_EQ(refused.session, CFG_SESSION_NONE);
    EXPECT_EQ(Records().stHistoryFailed.uiCount, 1u);

    // Both wrong types are refused with different codes and must leave the lock alone, since the
    // third call still finds it.
    EXPECT_EQ(Release(lock.session, STARTUP), CFG_INFO_CMFLOCK_NOT_FOUND);
    EXPECT_EQ(Release(lock.session, CFG_CMFLOCK_ANY), CFG_INFO_CMFLOCK_TYPE) << "only sessions end that way";
    EXPECT_EQ(Release(lock.session, USER), CFG_OK);
    EXPECT_EQ(Cb().usLockRDBSsnID, CFG_SESSION_NONE);
    EXPECT_EQ(DEP_GetSessionCB(lock.session), nullptr);
    EXPECT_EQ(Records().stHistoryRunning.uiCount, 1u);
}

TEST_F(RequestedLock, EndsAfterItsTime)
{
    ASSERT_EQ(Lock(ANNA, USER, {.uiLockTime = 5000}).code, CFG_OK);
    ASSERT_EQ(Lock(ANNA, STARTUP).code, CFG_OK);
    // The lock time is in milliseconds: at 4900 it still holds, at 4900 + 200 = 5100 it has ended.
    // Moving the clock is not enough; the run until idle lets the expired timer do its work.
    PLT_ClockMove(4900), PLT_RunUntilIdle(5000);
    EXPECT_NE(Cb().usLockRDBSsnID, CFG_SESSION_NONE);
    PLT_ClockMove(200), PLT_RunUntilIdle(5000);
    EXPECT_EQ(Cb().usLockRDBSsnID, CFG_SESSION_NONE);
    EXPECT_EQ(Records().stRunning.uiCount, 1u) << "time 0 never ends";
}

TEST_F(RequestedLock, OneTriggerReleasesAllOfItsLocks)
{
    pstLocal->uiVsMode = 1;
    const uint32_t uiLrID = pstLocal->uiLrID;
    ASSERT_EQ(CFG_RestoreVRCB(pstLocal, uiLrID, 1, 1), CFG_OK);
    DEP_VsCommCBGet(uiLrID, 1)->uiVsMode = 1;
    CFG_VR_CTRL_CB *pstOne = CFG_GetRealVrCtrlCB(uiLrID, 1, pstLocal);
    for (uint32_t uiVrID : {0, 1})
        ASSERT_EQ(Lock(ANNA, STARTUP, {.uiLockVsId = uiVrID, .uiLockTrigger = 9}).code, CFG_OK);
    // Two startup locks, one in domain 0 and one in domain 1, share trigger 9, so this single call
    // empties the list of running locks.
    EXPECT_EQ(Release(UINT32_MAX, STARTUP, 9), CFG_OK);
    EXPECT_EQ(Records().stRunning.uiCount, 0u);

    // For all domains or for none.
    CFG_ExecStartupLock(uiLrID, 1, BERT, pstLocal);
    EXPECT_EQ(Lock(ANNA, STARTUP, {.uiLockVsId = ALL}).code, CFG_INFO_STARTUP_LOCKED);
    // BERT's lock in domain 1 made the request for all domains fail. Domain 0 was free and must
    // not stay locked by the failed attempt.
    EXPECT_EQ(pstDomain->stStartupLock.uiLocked, 0u);
    CFG_UndoStartupLock(uiLrID, 1, BERT, pstLocal);
    ASSERT_EQ(Lock(ANNA, STARTUP, {.uiLockVsId = ALL, .uiLockTrigger = 9}).code, CFG_OK);
    EXPECT_EQ(pstOne->stStartupLock.uiLocked, 1u);

    // Not during an upgrade; but afterwards it can still be released.
    pstLocal->uiIssuState = 3;
    // The refused release must keep the record and its trigger, because the same call is repeated
    // below and has to succeed.
    EXPECT_EQ(Release(UINT32_MAX, STARTUP, 9), CFG_ERR_UNLOCK_FAILED);
    pstLocal->uiIssuState = 0;
    EXPECT_EQ(Release(UINT32_MAX, STARTUP, 9), CFG_OK);
    EXPECT_EQ(pstOne->stStartupLock.uiLocked, 0u);

    // BERT now belongs to domain 1 and may not lock domain 0, whereas ANNA may lock domain 1 from
    // outside.
    DEP_GetSessionCB(BERT)->uiVrId = 1;
    EXPECT_EQ(Lock(BERT, USER, {.uiLockVsId = 0}).code, CFG_INFO_CMFLOCK_OTHER_VS);
    // With ucCurSsnLock set no extra session is made: the lock belongs to ANNA's own session, and
    // the reply names it.
    EXPECT_EQ(Lock(ANNA, USER, {.uiLockVsId = 1, .ucCurSsnLock = 1}).session, ANNA);
    EXPECT_EQ(pstOne->stCfgLock.usLockRDBSsnID, ANNA) << "the domain that was asked for";
}

TEST_F(RequestedLock, TheEndOfItsSessionEndsIt)
{
    const Result lock = Lock(ANNA, USER);
    EXPECT_EQ(CFG_DeleteSysTempSession(lock.session, pstLocal), CFG_OK);
    EXPECT_EQ(Cb().usLockRDBSsnID, CFG_SESSION_NONE);
    EXPECT_EQ(Records().stRunning.uiCount, 0u);
    // Locks go on ending, but the history stops growing at CFG_CMFLOCK_ENDED_NUM.
    for (int n = 0; n < 55; ++n)
        Release(Lock(ANNA, USER).session, USER);
    EXPECT_EQ(Records().stHistoryRunning.uiCount, CFG_CMFLOCK_ENDED_NUM);
}

// Each round lets a later allocation fail, from the first to the twelfth. The handler is called
// directly and the request is built beforehand, so the failure strikes the handler and not the
// agent's side.
TEST_F(RequestedLock, LackOfMemoryLeavesNoLock)
{
    const CFG_CMF_LOCK_PARA stPara{.uiLockTime = 5000, .ucLockType = USER, .ucCurSsnLock = 1};
    for (uint32_t uiNth = 1; uiNth <= 12; ++uiNth) {
        board::Writer writer(agent->Id(), CFG_CFGI_CMF_LOCK, ANNA, agent->NextTransNo());
        board::Message request = writer.Add(CFG_BLOCK_CMF_LOCK, board::BytesOf(stPara)).Take();
        DMS_MSG *pstRsp = nullptr;
        PLT_FailNext(PLT_FAIL_ALLOC, uiNth);
        uint32_t uiRet = CFG_CmfLockReqMsgProc(request.get(), pstLocal, &pstRsp);
        PLT_FailNext(PLT_FAIL_ALLOC, 0);
        DMS_MsgFree(pstRsp);
        // Code, holder and record must agree: an error leaves neither holder nor record, success
        // leaves both. A lock that was granted is released, or the next round would start with it.
        EXPECT_EQ(Cb().usLockRDBSsnID, uiRet ? CFG_SESSION_NONE : ANNA) << uiNth;
        EXPECT_EQ(Records().stRunning.uiCount, uiRet ? 0u : 1u) << uiNth;
        if (uiRet == 0)
            Release(ANNA, USER);
    }
}

} // namespace

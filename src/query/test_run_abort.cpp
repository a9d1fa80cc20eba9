/*
 * Takes a running trial back to its checkpoint before it is confirmed. An abort that comes as a
 * message, from the component or from an expired timer ends up in CFG_ActionAbortTrialProc, which
 * checks state, token and target, has a waiting context made and starts the rollback. The trial's
 * handle is the shared state: it turns from running to aborting once the rollback has started,
 * while a failed start leads to a later try or to giving the trial up. A timeout acts through a
 * temporary session, which must be deleted when no abort was begun or queued. Success here means
 * begun, not finished.
 */
#include "query/test_run_abort.h"

#include "backup/type/save_state_type.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_end.h"
#include "checkpoint/rollback/rollback_target.h"
#include "commit/trial/testrun.h"
#include "commit/trial/testrun_abort.h"
#include "frame/failure.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "platform/log/trace_record.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/reach.h"

namespace
{

// One hour, the longest that a queued abort waits for its turn. CFG_TestRun_TimeOut derives its
// fallback timer from the same value, so the two change together.
constexpr uint32_t QUEUE_MS = 3600000;

// An abort without a token is refused, and so is one with a wrong one; they differ in the answer.
uint32_t ComparePersistId(const CFG_TESTRUN_HANDLE &stHandle, const char *szPersistId)
{
    // With "abc" stored, "abc" passes, "abd" gives CFG_INFO_WRONG_PERSIST_ID and "" gives
    // CFG_ERR_TESTRUN_NO_PERMISSION. An empty token does pass when the stored one is empty too,
    // because equality is tested first.
    if (strcmp(stHandle.szPersistId, szPersistId) == 0)
        return CFG_OK;
    return szPersistId[0] ? CFG_INFO_WRONG_PERSIST_ID : CFG_ERR_TESTRUN_NO_PERMISSION;
}

// The trial's configuration stays: there is no way back any more.
void GiveUp(CFG_TESTRUN_HANDLE &stHandle, const CFG_ABORT_TRIAL_PARA &stPara, CFG_LOCAL_DATA *pstLocal)
{
    // The reset comes first, so that CFG_BakTestrunHandle is handed the ended trial and not the
    // running one.
    ResetTrial(stHandle, pstLocal);
    CFG_BakTestrunHandle(stPara.usSessionId, &stHandle, pstLocal);
    CFG_TestRun_ReportNetconfConfirmedCommit(stPara.usSessionId, stPara.uiVrID, 0, CFG_TESTRUN_EVT_COMPLETE, pstLocal);
}

// The rollback could not be started. It is tried again later, as long as there is a way back.
uint32_t RollbackNotStarted(CFG_TESTRUN_HANDLE &stHandle, CFG_WAIT_MSG_BUF *pstContext,
                            const CFG_ABORT_TRIAL_PARA &stPara, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    Fail(uiRet, "uiRollbackRslt");
    // Undoes what the preparation left behind: the context leaves its queue and the aborting
    // session gives up its lock. Nothing below may use pstContext any more; the ids come from
    // stPara, which belongs to the caller.
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    CFG_UnLock(stPara.uiLrID, stPara.uiVrID, stPara.usSessionId, CFG_UNLOCK_END, pstLocal);
    if (IsWayBackLost(stHandle)) {
        GiveUp(stHandle, stPara, pstLocal);
        return uiRet;
    }
    // The lock released above was held for usSessionId. This one is taken for usTargetSession, so
    // the configuration is locked for the trial again while it waits for the next try.
    CFG_LockTestRun(&stPara, pstLocal);
    TakeBackLater(stHandle, CFG_TESTRUN_RETRY_SECONDS, pstLocal);
    return uiRet;
}

// A trial whose time is up ends some day, whatever keeps it from ending now.
void TryAgainLater(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint32_t uiSeconds = CFG_TESTRUN_RETRY_SECONDS)
{
    // Does nothing unless the session still exists and its domain's trial is running and belongs
    // to this very session. A trial that is already aborting, or a newer one of another session,
    // thus gets no timer from here.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    CFG_TESTRUN_HANDLE *pstHandle = pstSession ? CFG_GetCurTestrunHandle(pstSession->uiVrId, pstLocal) : nullptr;
    if (pstHandle && pstHandle->enTestrunState == CFG_TESTRUN_RUNNING && pstHandle->usSessionId == usSessionId)
        TakeBackLater(*pstHandle, uiSeconds, pstLocal);
}

// A session in which the component aborts, in the name of the trial's owner.
uint32_t CreateAborter(const CFG_SESSION_CB &stOwner, uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // On failure the caller has nothing to clean up: either no session was made, or it is deleted
    // again below when its control block can't be fetched.
    if (uint32_t uiRet =
            CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, stOwner.uiLrId, stOwner.uiVrId, pusSessionId))
        return Fail(uiRet, "CreateSysTempSession");
    CFG_SESSION_CB *pstAborter = nullptr;
    if (uint32_t uiRet = DEP_GetSession(*pusSessionId, &pstAborter)) {
        CFG_DeleteSysTempSession(*pusSessionId, pstLocal);
        return Fail(uiRet, "GetSession");
    }
    // The owner's name, channel and agent type go into the "current" fields of the new session;
    // its other fields stay as they were created.
    memcpy(pstAborter->aucCurUserName, stOwner.aucUserName, sizeof(pstAborter->aucCurUserName));
    pstAborter->uiCurChannelID = stOwner.uiChannelID;
    pstAborter->usCurAgentType = stOwner.usAgentType;
    return CFG_OK;
}

bool IsSystemInTheWay(uint32_t uiRet)
{
    // These results mean that somebody else holds the system for now, so waiting in a queue can
    // help. For other errors the timeout falls back on its retry timer.
    return uiRet == CFG_ERR_SYSTEM_BUSY || uiRet == CFG_ERR_SYSTEM_LOCKED || uiRet == CFG_ERR_OTHER_USER_LOCK;
}

// The abort runs as soon as nobody holds the configuration; the trial's own lock makes way.
uint32_t QueueAbort(const CFG_SESSION_CB &stOwner, DMS_MSG *pstAction, CFG_LOCAL_DATA *pstLocal)
{
    // The abort goes to the head of the exclusive queue, ahead of whatever waits there already.
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_GetExcludeQueueID(stOwner.uiLrId, stOwner.uiVrId, pstLocal, &usQueueId);
    if (uiRet == CFG_OK)
        uiRet = CFG_InsertAppMsg2QueueHead(pstAction, pstLocal, usQueueId, QUEUE_MS, 0, &pstContext);
    if (uiRet)
        return Fail(uiRet, "InsertAppMsg");
    // Released only after the abort is in the queue, so it already stands in front when the lock
    // falls away. If queueing fails, the function has returned above and the trial keeps its lock.
    CFG_UnLock(stOwner.uiLrId, stOwner.uiVrId, stOwner.usSsnId, CFG_UNLOCK_TRANS, pstLocal);
    return CFG_OK;
}

} // namespace

uint32_t CFG_CheckAbortTrialPeristId(uint32_t uiVrID, const char *szPersistId, CFG_LOCAL_DATA *pstLocal)
{
    // A null token means that no check is wanted, as for a timeout. An empty text is different: it
    // is compared, and refused if the trial has a token.
    if (!szPersistId)
        return CFG_OK;
    const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    // A trial without a token lets any text pass at this point. A non-empty one is still refused a
    // step later, when CFG_GetAbortTrialSessionLrVr compares it with the empty stored token.
    return pstHandle->szPersistId[0] ? ComparePersistId(*pstHandle, szPersistId) : CFG_OK;
}

uint32_t CFG_GetAbortTrialSessionLrVr(CFG_ABORT_TRIAL_PARA *pstPara, uint8_t ucAbortType, const char *szPersistId,
                                      CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(pstPara->uiVrID, pstLocal);
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    // A matching token stands in for naming the session: the target becomes the trial's own
    // session, whatever the caller had put there. Null and empty both count as no token.
    const bool bNamed = szPersistId && szPersistId[0];
    if (bNamed) {
        if (uint32_t uiRet = ComparePersistId(*pstHandle, szPersistId))
            return uiRet;
        pstPara->usTargetSession = pstHandle->usSessionId;
    }
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(pstPara->usTargetSession, &pstPara->uiTargetLrID,
                                                        &pstPara->uiTargetVrID, pstLocal))
        return Fail(uiRet, "GetSession");
    // Whoever showed the right token, or aborts for its own session, needs no further check of the
    // target.
    if (bNamed || pstPara->usTargetSession == pstPara->usSessionId)
        return CFG_OK;
    return CFG_ActionAbortTrialCheckSession(pstPara, ucAbortType, pstLocal);
}

uint32_t CFG_ActionAbortTrialCheckSession(const CFG_ABORT_TRIAL_PARA *pstPara, uint8_t ucAbortType, CFG_LOCAL_DATA *)
{
    // A timeout may aim at a session that is not a user's, since a trial can belong to one; other
    // aborts may not.
    const CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(pstPara->usTargetSession);
    if (!pstTarget || (ucAbortType != CFG_ABORT_BY_TIMEOUT && !CFG_IsUserSession(pstTarget)))
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "ucAbortType");
    // The serving systems are compared, not the raw ids, so two domains served by the same one
    // count as equal. The answer is the same as for a session that does not exist.
    if (ServingVs(pstPara->uiTargetLrID, pstPara->uiTargetVrID) != ServingVs(pstPara->uiLrID, pstPara->uiVrID))
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "uiCurVrID");
    return CFG_OK;
}

uint32_t CFG_LockTestRun(const CFG_ABORT_TRIAL_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    return LockForTrial(pstPara->usTargetSession, pstLocal);
}

uint32_t CFG_TestrunRollback(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiVrID = pstContext->uiVrId;
    CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstRollback || !pstTrial)
        return CFG_ERR_PARA_NULLPTR;
    // Marked as running before the start, so the handle already shows it while
    // CFG_Rollback2SpeciFile works. A failure is settled by CFG_RollbackEnd below.
    pstRollback->uiLastResult = CFG_ROLLBACK_RUNNING;
    GiveRoom(*pstTrial);
    uint32_t uiRet = CFG_Rollback2SpeciFile(pstContext, CFG_TESTRUN_CKP_FILE, CFG_CKP_FILE_NAME_LEN,
                                            pstTrial->uiTestrunCkpCRC, CFG_ROLLBACK_TESTRUN, pstLocal);
    if (uiRet == CFG_OK) {
        // The timer drives the rollback on and repeats until it is stopped. Its owner is derived
        // from the waiting context, which ties each event to this request.
        CFG_TIMER &stTimer = pstRollback->astTimer[CFG_ROLLBACK_TIMER_ACTION];
        stTimer.stPara.uiEvt = CFG_TIMER_ROLLBACK_ACTION;
        stTimer.stPara.ullOwner = TimerOwnerOf(pstContext);
        uiRet = CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, CFG_ROLLBACK_ACTION_MS, &stTimer.stPara, 0, 0,
                                  CFG_TIMER_LOOP, pstLocal);
    }
    if (uiRet == CFG_OK) {
        pstRollback->uiStartConfigId = DEP_VsUserConfigIDGetByVsMode(pstContext->uiLrId, uiVrID);
        return CFG_OK;
    }
    // Reached both when the rollback did not start and when only its timer failed, so a rollback
    // that had begun is ended here too. No request is passed, and a response that comes back all
    // the same is freed.
    DMS_MSG *pstNone = nullptr;
    CFG_RollbackEnd(nullptr, uiVrID, uiRet, pstLocal, &pstNone);
    DMS_MsgFree(pstNone);
    return uiRet;
}

uint32_t CFG_ActionAbortTrialProc(DMS_MSG *pstAgentReq, DMS_MSG *pstAction, uint16_t usTargetSession,
                                  uint8_t ucAbortType, const char *szPersistId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAction || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_ABORT_TRIAL_PARA stPara{.usSessionId = CMF_GetSessionID(pstAction), .usTargetSession = usTargetSession};
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(stPara.usSessionId, &stPara.uiLrID, &stPara.uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = CFG_GetAppQueueID(stPara.uiLrID, stPara.uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(stPara.uiVrID, pstLocal);
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    // CFG_ERR_TESTRUN_CANCEL tells the caller that an abort is under way already;
    // CFG_TestRun_TimeOut relies on it to stop trying. A trial in another state gives
    // CFG_ERR_TESTRUN_INVALID.
    if (pstHandle->enTestrunState != CFG_TESTRUN_RUNNING)
        return pstHandle->enTestrunState == CFG_TESTRUN_ABORTING ? CFG_ERR_TESTRUN_CANCEL : CFG_ERR_TESTRUN_INVALID;
    if (uint32_t uiRet = CFG_CheckAbortTrialPeristId(stPara.uiVrID, szPersistId, pstLocal))
        return Fail(uiRet, "CheckPersistId");
    if (uint32_t uiRet = CFG_GetAbortTrialSessionLrVr(&stPara, ucAbortType, szPersistId, pstLocal))
        return Fail(uiRet, "GetSessionLrVr");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet =
            CFG_TestRun_AbortPrepare(pstAgentReq, pstAction, usQueueId, &stPara, ucAbortType, &pstContext, pstLocal))
        return Fail(uiRet, "AbortPrepare");
    // From here a plain return is not enough, as the context is waiting and the lock may be held;
    // RollbackNotStarted undoes both.
    if (uint32_t uiRet = CFG_TestrunRollback(pstContext, pstLocal))
        return RollbackNotStarted(*pstHandle, pstContext, stPara, uiRet, pstLocal);

    CFG_DEBUG("[TEST_RUN]beging abort trial...");
    // The trial's timers are stopped only now that the rollback runs. The handle is changed before
    // CFG_BakTestrunHandle, so that the copy shows the trial as aborting.
    CFG_TimerTestrun_Stop(pstHandle, pstLocal);
    CFG_TimerTestrunBroadCast_Stop(pstHandle, pstLocal);
    pstHandle->usCancelSessionId = stPara.usSessionId;
    pstHandle->enTestrunState = CFG_TESTRUN_ABORTING;
    pstHandle->ucAbortType = ucAbortType;
    CFG_BakTestrunHandle(pstHandle->usSessionId, pstHandle, pstLocal);
    return CFG_OK;
}

uint32_t CFG_OnActionAbortTrial(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    CFG_ABORT_TRIAL_REC stRec;
    uint32_t uiRet = ReadRecord(pstAtom, stRec);
    if (uiRet)
        return CFG_CreateInfoAppcfgiRspOnTestRun(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
    EndText(stRec.szPersistId);
    // Only the component itself knows that the time is up; it needs no right and no token.
    const bool bTimeout =
        stRec.ucAbortType == CFG_ABORT_BY_TIMEOUT && CFG_CommMsgSendIdGet(pstReq) == pstLocal->ThisCid;
    // A sender other than the component that claims a timeout is treated as an ordinary action,
    // and its token is checked like any other.
    if (stRec.ucAbortType == CFG_ABORT_BY_TIMEOUT && !bTimeout)
        stRec.ucAbortType = CFG_ABORT_BY_ACTION;
    uiRet = CFG_ActionAbortTrialProc(nullptr, pstReq, stRec.usTargetSession, stRec.ucAbortType,
                                     bTimeout ? nullptr : stRec.szPersistId, pstLocal);
    if (uiRet == CFG_OK) {
        AnswerLater(ppstRsp); // when the configuration is back
        return CFG_OK;
    }
    Fail(uiRet, "ActionAbort");
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiLrID = 0, uiVrID = 0;
    // Asked before the temporary session is deleted below, because the ids are looked up through
    // that session and are still needed for the lock information.
    DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal);
    // An abort that CFG_TestRun_TimeOut had queued arrives here later. When it fails, this is the
    // place that removes its temporary session and sets the next try.
    if (bTimeout) {
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        TryAgainLater(stRec.usTargetSession, pstLocal);
    }
    if (uiRet != CFG_ERR_SYSTEM_LOCKED)
        return CFG_CreateInfoAppcfgiRspOnTestRun(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
    CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
    DMS_MSG *pstRsp = CFG_CreateAppcfgRspTakeInfoCode(pstReq, pstAtom, uiRet, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateAppcfg");
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = pstRsp;
    return CFG_OK;
}

uint32_t CFG_OnActionAbortTrialFromSelf(DMS_MSG *pstAgentReq, uint16_t usSessionId, uint16_t usTargetSession,
                                        uint8_t ucAbortType, const char *szPersistId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    // The simulated action is built without the token, which goes straight to
    // CFG_ActionAbortTrialProc instead.
    Msg action(CFG_Testrun_SimulateActAbortTrialOrgReq(usSessionId, uiTransNo, usTargetSession, ucAbortType, pstLocal));
    if (!action)
        return Fail(CFG_ERR_MALLOC_FAILED, "pActReqMsg");
    uint32_t uiRet =
        CFG_ActionAbortTrialProc(pstAgentReq, action.get(), usTargetSession, ucAbortType, szPersistId, pstLocal);
    return uiRet ? Fail(uiRet, "ActionAbortTrial") : CFG_OK;
}

uint32_t CFG_OnActionAbortTrialFromSelfCheck(const char *szPersistId, uint16_t *pusTarget, uint16_t usDefaultSession,
                                             uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstHandle || !szPersistId || !pusTarget)
        return CFG_ERR_PARA_NULLPTR;
    if (pstHandle->enTestrunState != CFG_TESTRUN_RUNNING)
        return CFG_INFO_NO_TRIAL;
    // Stricter than CFG_CheckAbortTrialPeristId: a non-empty token is refused for a trial that has
    // none. If session 7 runs a trial with token "t1", "t1" gives target 7; if neither side has a
    // token, the target is usDefaultSession.
    if (uint32_t uiRet = ComparePersistId(*pstHandle, szPersistId))
        return uiRet;
    *pusTarget = pstHandle->szPersistId[0] ? pstHandle->usSessionId : usDefaultSession;
    return CFG_OK;
}

uint32_t CFG_TestRun_TimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || pstPara->ullOwner == 0)
        return CFG_ERR_PARA_INVALID;
    const auto usOwner = static_cast<uint16_t>(pstPara->ullOwner);
    const CFG_SESSION_CB *pstOwner = DEP_GetSessionCB(usOwner);
    if (!pstOwner)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(pstOwner->uiVrId, pstLocal);
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    // Compared by address: an event counts only if it carries the parameter block inside the
    // current handle. Others are dropped without an error.
    if (pstPara != &pstHandle->stTimer.stPara) {
        CFG_DEBUG("[TEST_RUN]invalid timer, cur trasno %u, testrun trasno %u.\n", pstPara->uiTimerName,
                  pstHandle->stTimer.stPara.uiTimerName);
        return CFG_OK;
    }
    if (!CFG_TestRun_IsTestrunSession(usOwner, pstLocal)) {
        CFG_DEBUG("[TEST_RUN]invalid testrun session %u.\n", usOwner);
        return CFG_OK;
    }
    CFG_TimerTestrun_Stop(pstHandle, pstLocal);
    // The counter is raised on each expiry and tested before that: the first one sees 0, later
    // ones 1, 2 and so on. Only the first informs the owner, so retries don't repeat the notice.
    const bool bFirst = pstHandle->uiRollbackRetry++ == 0;

    uint16_t usAborter = CFG_SESSION_NONE;
    uint32_t uiTransNo = 0, uiRet = CreateAborter(*pstOwner, &usAborter, pstLocal);
    if (uiRet) {
        TryAgainLater(usOwner, pstLocal);
        return uiRet;
    }
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    Msg action(CFG_Testrun_SimulateActAbortTrialOrgReq(usAborter, uiTransNo, usOwner, CFG_ABORT_BY_TIMEOUT, pstLocal));
    uiRet = action ? CFG_ActionAbortTrialProc(nullptr, action.get(), usOwner, CFG_ABORT_BY_TIMEOUT, nullptr, pstLocal)
                   : CFG_ERR_MALLOC_FAILED;
    // Recorded before a busy system is turned into a queued abort, so the entry shows the result
    // of the direct attempt.
    CMF_InsertDebugInfo(CFG_DBGTYPE_TESTRUN, pstHandle, CFG_TESTRUN_EVT_ABORT, uiRet);
    if (uiRet == CFG_ERR_TESTRUN_CANCEL) {
        CFG_DEBUG("[TEST_RUN] testrun is canceling by session %u....\n", pstHandle->usCancelSessionId);
        CFG_DeleteSysTempSession(usAborter, pstLocal);
        return CFG_OK;
    }
    if (IsSystemInTheWay(uiRet)) {
        uiRet = QueueAbort(*pstOwner, action.get(), pstLocal);
        // 3600000 / 1000 + 10 gives 3610 seconds, ten more than the abort may wait in the queue.
        // The timer thus comes into play only after the queue has had its full time.
        if (uiRet == CFG_OK) // in case the queue gives up first
            TryAgainLater(usOwner, pstLocal, QUEUE_MS / 1000 + CFG_TESTRUN_RETRY_SECONDS);
    }
    // On success the temporary session stays, because the running or queued abort still acts under
    // it. On failure nothing uses it any more.
    if (uiRet) {
        Fail(uiRet, "pActReqMsg");
        CFG_DeleteSysTempSession(usAborter, pstLocal);
        TryAgainLater(usOwner, pstLocal);
    }
    if (!bFirst)
        return CFG_OK;
    return CFG_NotifyInfoMsg2AgentByPID(pstOwner->uiAgentId, usOwner,
                                        uiRet ? CFG_INFO_TRIAL_ABORT_FAILED : CFG_INFO_TRIAL_ABORT_BEGUN, nullptr,
                                        pstLocal);
}

/*
 * Takes a running trial back in two halves, one before and one after a rollback. First
 * CFG_TestRun_AbortPrepare checks the trial's handle and the aborting session, and
 * CFG_TestRun_AbortLock parks the action in a queue and moves the lock from the trial's session to
 * the aborting one. Once the rollback has a result, CFG_TestRun_AbortEnd frees the aborting
 * session, lets the trial go on or end, and answers whoever asked. The halves share the handle,
 * which must be in CFG_TESTRUN_ABORTING by the time of the second, and the parked context, which
 * owns a copy of the agent's request if there was one.
 */
#include "commit/trial/testrun_abort.h"

#include <algorithm>
#include <utility>

#include "backup/type/save_state_type.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "commit/commit_context.h"
#include "commit/edit/edit_response.h"
#include "commit/trial/commit_testrun.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "platform/log/trace_record.h"
#include "query/action.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/reach.h"

namespace
{

// One hour. The parked action and the agent's request behind it get the same limit.
constexpr uint32_t WAIT_MS = 3600000;

// Results of a rollback that are no failure: what was found says the information code.
constexpr uint32_t NO_FAILURES[] = {
    CFG_ERR_CONFIG_CONFLICT,           CFG_ERR_ROLLBACK_NO_DIFF,           CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING,
    CFG_ERR_ROLLBACK_FINISH_WITH_DIFF, CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT};

template <size_t N> bool IsOneOf(uint32_t uiResult, const uint32_t (&auiCodes)[N])
{
    return std::find(auiCodes, auiCodes + N, uiResult) != auiCodes + N;
}

// Keeps only the pointer, so the value must outlive the last use of stParas. That is why callers
// pass in storage of their own for a session or a number. Once CFG_INFOPARA_MAX is reached, a
// further parameter is dropped silently.
void AddPara(CFG_INFOCODE_PARAS &stParas, uint32_t uiType, uint32_t uiLen, const void *pvValue)
{
    if (stParas.uiParaNum >= CFG_INFOPARA_MAX)
        return;
    stParas.auiType[stParas.uiParaNum] = uiType;
    stParas.auiLen[stParas.uiParaNum] = uiLen;
    stParas.apvValue[stParas.uiParaNum++] = pvValue;
}

// Who holds the user lock of a session's domain, or which platform lock that session has.
void NameLockHolder(uint16_t usSessionId, CFG_INFOCODE_PARAS &stParas, uint16_t *pusHolder, CFG_LOCAL_DATA *pstLocal)
{
    // A session that is gone, or a domain without a lock, leaves CFG_SESSION_NONE as the holder.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const CFG_LOCK_CB *pstLock = pstSession ? LockOf(pstSession->uiLrId, pstSession->uiVrId, pstLocal) : nullptr;
    *pusHolder = pstLock ? pstLock->usLockRDBSsnID : CFG_SESSION_NONE;
    // A code for the platform lock replaces the one in stParas and takes no parameter. Only when
    // there is none is the holder itself added, by pointer to the caller's storage.
    if (uint32_t uiInfoCode = CFG_CmfLockGetLockInfoCode(*pusHolder, pstLocal))
        stParas.uiInfoCode = uiInfoCode;
    else
        AddPara(stParas, CFG_INFOPARA_SESSION, sizeof(*pusHolder), pusHolder);
}

// ---- The lock passes from the trial to its abort ---------------------------------------------------

// Who else holds the configuration keeps the abort from its work.
uint32_t CheckHolders(const CFG_ABORT_TRIAL_PARA &stPara, uint8_t ucAbortType, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLock = nullptr;
    if (uint32_t uiRet = CFG_WhoLockRDB(stPara.uiLrID, stPara.uiVrID, pstLocal, &pstLock))
        return Fail(uiRet, "WhoLockRDB");
    // Exclusive use always stops the abort, but one shared holder does not: with usShareNum 1 it
    // goes on, with 2 it ends in CFG_ERR_SYSTEM_LOCKED.
    if (pstLock->usExclusiveNum)
        return Fail(CFG_ERR_SYSTEM_LOCKED, "usExclusiveNum");
    if (pstLock->usShareNum >= 2)
        return Fail(CFG_ERR_SYSTEM_LOCKED, "usShareNum");
    // Only an agent's abort from another session is held up by the user lock of the trial's own
    // session. A timeout passes this check, as does the session that aborts its own trial.
    if (ucAbortType == CFG_ABORT_BY_AGENT && stPara.usSessionId != stPara.usTargetSession &&
        pstLock->usLockRDBSsnID == stPara.usTargetSession)
        return Fail(CFG_ERR_OTHER_USER_LOCK, "ucAbortType");
    return CFG_OK;
}

// The action waits for the end of the rollback, and with it the agent's request that it stands for.
uint32_t Park(DMS_MSG *pstReq, DMS_MSG *pstAction, uint16_t usQueueID, CFG_WAIT_MSG_BUF **ppstContext,
              CFG_LOCAL_DATA *pstLocal)
{
    // The number is fetched before anything is queued, so a failure here leaves nothing to undo.
    uint32_t uiTransNo = CFG_TRANS_NONE;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    CFG_WAIT_MSG_BUF *pstContext = nullptr, *pstWaiting = nullptr;
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstAction, pstLocal, usQueueID, WAIT_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    // From here on the caller gets the context even if a later step fails, because it is the
    // caller who removes it from the queue again.
    pstContext->uiTransNo = uiTransNo;
    *ppstContext = pstContext;
    if (!pstReq)
        return CFG_OK;
    // The context gets a copy of its own, while the original goes to the wait queue. AbortEnd
    // later answers from this copy.
    pstContext->pUserData = CFG_CopyCommMsg(pstReq, pstLocal);
    uint32_t uiRet = pstContext->pUserData ? CFG_InsertMsg2WaitQueue(pstReq, WAIT_MS, &pstWaiting, pstLocal)
                                           : CFG_ERR_COPY_MSG_FAILED;
    // Set even when the step before has failed, so that deleting the context also releases the
    // copy. CFG_FreeDiscCommMsg accepts a null copy.
    pstContext->pfnDestroy = CFG_FreeDiscCommMsg;
    return uiRet ? Fail(uiRet, "InsertMsg") : CFG_OK;
}

// ---- The end ---------------------------------------------------------------------------------------

bool IsOwnAction(const CFG_WAIT_MSG_BUF *pstContext, const CFG_LOCAL_DATA *pstLocal)
{
    // An action with this component as its sender was made here, so there is no outside sender to
    // answer. AbortEnd then looks for the agent's request kept in the context.
    return CFG_CommMsgSendIdGet(pstContext->pMsg) == pstLocal->ThisCid;
}

// The agent whose request the component has made an action of.
void AnswerAgent(const DMS_MSG *pstReq, uint32_t uiResult, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiLrID = 0, uiVrID = 0;
    // The holder of the lock is named only if the result, the information code and the lookup of
    // the domain all fit. Otherwise the plain answer with uiInfoCode is built.
    if (uiResult == CFG_ERR_SYSTEM_LOCKED && uiInfoCode == CFG_INFOCODE_BUSY &&
        DEP_SessionGetDomainIDBySessId(CfgiHead(pstReq)->usSessionId, &uiLrID, &uiVrID, pstLocal) == CFG_OK) {
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
        pstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
    } else {
        CFG_CreateInfoCfgiRspOnTestRun(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, uiInfoCode, pstLocal, &pstRsp);
    }
    // The abort is already decided at this point, so trouble with the answer is only logged and
    // does not change its result.
    if (!pstRsp) {
        Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRsp");
        return;
    }
    CfgiHead(pstRsp)->uiSenderId = pstLocal->ThisCid;
    Report(CFG_MsgSend(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal), "MsgSend");
}

// On CFG_OK the caller owns *ppstRsp. On an error *ppstRsp gets no new message. A locked system
// takes a path of its own, because its answer also describes the lock.
uint32_t AnswerAction(DMS_MSG *pstAction, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(pstAction, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    if (uiResult == CFG_ERR_SYSTEM_LOCKED) {
        uint32_t uiLrID = 0, uiVrID = 0;
        DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstAction), &uiLrID, &uiVrID, pstLocal);
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
        *ppstRsp = CFG_CreateAppcfgRspTakeInfoCode(pstAction, pstAtom, uiResult, pstLocal);
        return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateAppcfg");
    }
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet =
            CMF_CreateOneMsgEx(pstAction, CFG_CommMsgRecvIdGet(pstAction), CFG_MSGTRANS_TYPE_TER_RSP, &pstRsp))
        return Fail(uiRet, "CreateOneMsgEx");
    // Owns the message until it is complete, so an error below frees it. The call that follows
    // fills the message through &pstRsp but does not exchange it; if it did, rsp would hold the
    // wrong one.
    Msg rsp(pstRsp);
    if (uint32_t uiRet = CFG_CreateInfoAppcfgiRspOnTestRun(pstAction, pstAtom, uiResult, pstLocal, &pstRsp))
        return uiRet;
    *ppstRsp = rsp.release();
    return CFG_OK;
}

// The session that has aborted the trial is free again, or gone.
void ReleaseCanceller(const CFG_TESTRUN_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = stHandle.usCancelSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // If the session has gone in the meantime, there is nothing to unlock, report or restore.
    if (!pstSession)
        return;
    // A failed unlock is only reported, so that the session still gets its state back or is
    // deleted.
    Report(CFG_UnLock(pstSession->uiLrId, pstSession->uiVrId, usSessionId, CFG_UNLOCK_PLAIN, pstLocal), "CFG_UnLock");
    CFG_TestRun_ReportNetconfConfirmedCommit(usSessionId, pstSession->uiVrId, 0,
                                             CFG_TestRun_GetTestRunEventByAbortType(stHandle.ucAbortType), pstLocal);
    // A timeout runs under a temporary system session, which ends with the abort; pstSession must
    // not be used after that. Any other session returns to the state that CFG_TestRun_AbortPrepare
    // saved, unless CFG_TESTRUN_NO_STATE says there is none.
    if (stHandle.ucAbortType == CFG_ABORT_BY_TIMEOUT)
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
    else if (stHandle.usSavedSessionState != CFG_TESTRUN_NO_STATE)
        CFG_UpdateSessionState(usSessionId, stHandle.usSavedSessionState, pstLocal);
}

} // namespace

// ---- Before the rollback ---------------------------------------------------------------------------

uint32_t CFG_TestRun_AbortPrepare(DMS_MSG *pstReq, DMS_MSG *pstAction, uint16_t usQueueID,
                                  CFG_ABORT_TRIAL_PARA *pstPara, uint8_t ucAbortType, CFG_WAIT_MSG_BUF **ppstContext,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(pstPara->uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstTestrunHdl");
    // Checked ahead of the general state test, so that a second abort learns that one is already
    // under way and not merely that no trial is running.
    if (pstHandle->enTestrunState == CFG_TESTRUN_ABORTING)
        return Fail(CFG_ERR_TESTRUN_CANCEL, "CANCEL_STATE");
    if (pstHandle->enTestrunState != CFG_TESTRUN_RUNNING)
        return Fail(CFG_ERR_TESTRUN_INVALID, "ING_STATE");
    if (pstHandle->usSessionId != pstPara->usTargetSession)
        return Fail(CFG_ERR_TESTRUN_NOT_THIS_SESSION, "TESTRUN_SESSION");
    // Neither a timeout nor a session that aborts its own trial needs a permission; only somebody
    // else's abort does.
    const bool bNeedsRight = ucAbortType != CFG_ABORT_BY_TIMEOUT && pstPara->usSessionId != pstPara->usTargetSession;
    if (bNeedsRight && !CFG_TestRun_CheckPermission(pstPara->usSessionId, pstPara->usTargetSession, pstLocal))
        return Fail(CFG_ERR_TESTRUN_NO_PERMISSION, "CheckPermission");

    // Read before the lock changes hands but stored in the handle only after that has worked. A
    // refused abort thus leaves the handle as it was.
    uint16_t usState = 0;
    CFG_GetSessionState(pstPara->usSessionId, &usState, pstLocal);
    if (uint32_t uiRet = RefuseWhileAtWork(pstPara->usSessionId, pstLocal))
        return uiRet;
    if (uint32_t uiRet =
            CFG_TestRun_AbortLock(pstReq, pstAction, usQueueID, pstPara, ucAbortType, ppstContext, pstLocal))
        return uiRet;
    pstHandle->usSavedSessionState = usState;
    return CFG_OK;
}

// Three conditions must hold together: the aborting session belongs to one of the listed user
// groups, both sessions have the same uiLrId, and the same virtual system serves both. A missing
// session counts as a refusal.
bool CFG_TestRun_CheckPermission(uint16_t usCancelSessionId, uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    constexpr uint32_t MANAGERS[] = {1, 65281, 65290};
    const CFG_SESSION_CB *pstCanceller = DEP_GetSessionCB(usCancelSessionId);
    const CFG_SESSION_CB *pstOwner = DEP_GetSessionCB(usSessionId);
    if (!pstCanceller || !pstOwner) {
        Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
        return false;
    }
    if (std::find(std::begin(MANAGERS), std::end(MANAGERS), pstCanceller->uiUserGroupId) == std::end(MANAGERS)) {
        CFG_DEBUG("[TEST_RUN]It is not manage usergroup.");
        return false;
    }
    if (pstCanceller->uiLrId != pstOwner->uiLrId) {
        CFG_DEBUG("[TEST_RUN]Cur session lr is %u, abort session lr is %u.", pstCanceller->uiLrId, pstOwner->uiLrId);
        return false;
    }
    // Compares the serving virtual systems and not uiVrId itself, so two different ids pass if
    // ServingVs gives the same result for both.
    return ServingVs(pstCanceller->uiLrId, pstCanceller->uiVrId) == ServingVs(pstOwner->uiLrId, pstOwner->uiVrId);
}

uint32_t CFG_TestRun_AbortLock(DMS_MSG *pstReq, DMS_MSG *pstAction, uint16_t usQueueID, CFG_ABORT_TRIAL_PARA *pstPara,
                               uint8_t ucAbortType, CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Both the check of the holders and the preparation of the lock request come before the first
    // change, so their errors can return directly without undoing anything.
    if (uint32_t uiRet = CheckHolders(*pstPara, ucAbortType, pstLocal))
        return uiRet;
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet =
            CFG_SetLockEvent(pstPara->usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_TESTRUN_ABORT, &stReq, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    stReq.IsReLock = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Parking comes before the locks are touched: if it fails, the trial still has its lock and
    // only the context must go.
    uint32_t uiRet = Park(pstReq, pstAction, usQueueID, &pstContext, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_UnLock(pstPara->uiTargetLrID, pstPara->uiTargetVrID, pstPara->usTargetSession, CFG_UNLOCK_TRANS,
                           pstLocal);
    // The trial's lock has been given up by now. If the new one is refused, the trial's session
    // has to get its lock back, or others could change what the trial changed.
    if (uiRet == CFG_OK && (uiRet = CFG_Lock(pstPara->uiLrID, pstPara->uiVrID, &stReq, pstLocal))) {
        Fail(uiRet, "CFG_Lock");
        LockForTrial(pstPara->usTargetSession, pstLocal); // without it the trial goes on all the same
    }
    if (uiRet == CFG_OK) {
        *ppstContext = pstContext;
        return CFG_OK;
    }
    // Park may have failed halfway and still have set the context, hence the test of the pointer
    // and not of the step that failed. *ppstContext is written on success only, so the caller
    // never sees a deleted one.
    if (pstContext)
        CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);
    return uiRet;
}

// Destroys the copy that Park stores in a context. The copy is needed to find the original in the
// wait queue, so it is freed last. AbortEnd passes this same function to DataOf when it fetches
// the copy; a change of the destroy function must be made in both places.
void CFG_FreeDiscCommMsg(void *pvMsg, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCopy = static_cast<DMS_MSG *>(pvMsg);
    if (!pstCopy)
        return;
    CFG_DeleteOrignMsgFromWaitQueue(pstCopy, pstLocal);
    CFG_FreeCommMsg(pstCopy, pstLocal);
}

// Builds the abort as an action of the component itself. usCancelSessionId becomes the target
// session of the record, while usSessionId is the one the action runs under.
DMS_MSG *CFG_Testrun_SimulateActAbortTrialOrgReq(uint16_t usSessionId, uint32_t uiTransNo, uint16_t usCancelSessionId,
                                                 uint8_t ucAbortType, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ABORT_TRIAL_REC stRec{
        .usTargetSession = usCancelSessionId, .szPersistId = "", .ucAbortType = ucAbortType};
    return NewOwnAction(usSessionId, uiTransNo, pstLocal->ThisCid, CFG_ACTION_ABORT_TRIAL, &stRec, sizeof(stRec), 1,
                        pstLocal);
}

// ---- After the rollback ----------------------------------------------------------------------------

uint32_t CFG_TestRun_GetTestRunEventByAbortType(uint8_t ucAbortType)
{
    return ucAbortType == CFG_ABORT_BY_TIMEOUT ? CFG_TESTRUN_EVT_TIMEOUT : CFG_TESTRUN_EVT_CANCEL;
}

// True only if the checkpoint is shown to be missing or damaged. Whatever leaves this open, such
// as a path that cannot be built or a lack of memory, gives false, and the trial keeps its chance
// of another try.
bool IsWayBackLost(const CFG_TESTRUN_HANDLE &stHandle)
{
    char szPath[CFG_PATH_LEN];
    uint32_t uiCrc = 0;
    if (CFG_GetTargetCkpMngFileFullPath(szPath, CFG_TESTRUN_CKP_FILE, stHandle.Vs))
        return false;
    if (!KEL_VFS_IsFileExist(szPath))
        return true;
    const uint32_t uiRet = CMF_GetZipCfgFileCRC(szPath, &uiCrc);
    // A stored checksum of 0 means there is nothing to compare with, so a readable archive then
    // counts as intact. With 7 stored and 5 calculated the way back is lost; with 0 stored and 5
    // calculated it is not.
    if (uiRet == CFG_OK)
        return stHandle.uiTestrunCkpCRC && uiCrc != stHandle.uiTestrunCkpCRC;
    // What can be read and is no archive is damaged. Any other trouble may pass.
    return uiRet != CFG_ERR_MALLOC_FAILED && CFG_CalculateFileCRCCode(szPath, &uiCrc, nullptr) == CFG_OK;
}

uint32_t CFG_TestRun_AbortEnd(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVrID, uint32_t uiResult,
                              CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstHandle) {
        CFG_DEBUG("TESTRUN_HANDLE_NULL");
        return CFG_ERR_PARA_NULLPTR;
    }
    // In any other state nothing is touched, not even pstContext.
    if (pstHandle->enTestrunState != CFG_TESTRUN_ABORTING)
        return CFG_OK;
    Note("CfgFinAbortTrial", uiResult);
    // The trial goes on only after a real failure with its checkpoint still usable. CFG_OK and
    // CFG_ERR_ROLLBACK_NO_DIFF end it. Another error lets it run on, but the same error with the
    // checkpoint file gone ends it, because no later try could succeed.
    const bool bGoesOn = uiResult && !IsOneOf(uiResult, NO_FAILURES) && !IsWayBackLost(*pstHandle);
    const CFG_SESSION_CB *pstOwner = DEP_GetSessionCB(pstHandle->usSessionId);
    const bool bLeft = pstOwner && (pstOwner->ucDeleteFlags & CFG_SSN_DELETE_AFTER_TRIAL);
    const bool bOfOthers =
        pstHandle->ucAbortType == CFG_ABORT_BY_TIMEOUT || pstHandle->usCancelSessionId != pstHandle->usSessionId;
    // Copied, like the flags above, while the handle still describes the trial; ResetTrial below
    // clears it.
    const uint16_t usOwner = pstHandle->usSessionId;
    // Recorded before the handle is changed, so that the record shows the abort as it was.
    CMF_InsertDebugInfo(CFG_DBGTYPE_TESTRUN, pstHandle, CFG_TESTRUN_EVT_ABORT, uiResult);
    ReleaseCanceller(*pstHandle, pstLocal);

    CFG_INFOCODE_PARAS stParas{};
    uint32_t uiCode = uiResult;
    CFG_InfoCodeParas_InitByErrCode4Testrun(&stParas, &uiCode, pstLocal);
    // The owner hears of an abort that it did not ask for itself. While tries keep failing, it is
    // told with uiRollbackRetry at 1 and no more from 2 on; the final outcome is told in any case.
    if (pstOwner && bOfOthers && !(bGoesOn && pstHandle->uiRollbackRetry > 1)) // told once
        CFG_NotifyInfoMsg2AgentByPID(pstOwner->uiAgentId, usOwner, stParas.uiInfoCode, nullptr, pstLocal);
    if (bGoesOn) {
        // ReleaseCanceller has just given up the lock of the abort, so the owner takes it again
        // before the trial runs on.
        LockForTrial(usOwner, pstLocal);
        TakeBackLater(*pstHandle, CFG_TESTRUN_RETRY_SECONDS, pstLocal);
    } else {
        ResetTrial(*pstHandle, pstLocal);
        // Follows the reset, so that the handle is passed on without a trial.
        CFG_BakTestrunHandle(usOwner, pstHandle, pstLocal);
        // The owner was marked for deletion once its trial is over. That is now, and not in the
        // branch above, where it still has a trial.
        if (bLeft)
            CFG_SendDelSsnReq2CFG(usOwner, 0, pstLocal);
    }
    if (!pstContext)
        return CFG_OK;

    uint32_t uiRet = CFG_OK;
    if (!IsOwnAction(pstContext, pstLocal))
        uiRet = AnswerAction(pstContext->pMsg, uiResult, pstLocal, ppstRsp);
    else if (DMS_MSG *pstAsked = DataOf<DMS_MSG>(pstContext, CFG_FreeDiscCommMsg))
        AnswerAgent(pstAsked, uiResult, stParas.uiInfoCode, pstLocal);
    // Comes after the answer, since pstAsked and the action belong to the context and go with it.
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    CFG_DEBUG("[TEST_RUN]finish abort trial.");
    return uiRet;
}

// ---- Answers ---------------------------------------------------------------------------------------

uint32_t CFG_CreateInfoCfgiRspOnTestRun(const DMS_MSG *pstMsg, uint8_t ucPhase, uint32_t uiResult, uint32_t uiInfoCode,
                                        CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    CFG_INFOCODE_PARAS stParas{.uiInfoCode = uiInfoCode};
    // stParas will point here, so the value must live until CMF_InfoCodeParas_WriteItem has run.
    uint32_t uiValue = 0;
    if (uiInfoCode == CFG_INFO_TESTRUN_STARTED)
        CFG_CfgiGetSuccessInfoCodeParasOnTestRun(pstMsg, &stParas, &uiValue, pstLocal);
    else
        CFG_CfgiGetInfoCodeParasOnTestRun(pstMsg, uiResult, &stParas, &uiValue, pstLocal);

    // The length of the parameters is needed before the message is created, because they are
    // written straight behind the result block in the same buffer.
    const uint32_t uiItemLen = CMF_InfoCodeParas_GetItemLength(&stParas), uiOwner = CFG_CommMsgSendIdGet(pstMsg);
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiOwner, pstMsg, ucPhase, sizeof(CFG_INFO_BLOCK) + uiItemLen, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstRsp);
    stHead.usBlockNum = 1;
    CFG_INFO_BLOCK stBlock{};
    stBlock.stHead.usType = CFG_BLOCK_RESULT;
    // Counts what follows the head of the block: the result and the parameters, but not the head
    // itself.
    stBlock.stHead.usLen = static_cast<uint16_t>(sizeof(CFG_CFGI_RESULT) + uiItemLen);
    stBlock.stResult = {uiResult, 0, 1, 0};
    auto *pucBlock = reinterpret_cast<uint8_t *>(&stHead + 1);
    memcpy(pucBlock, &stBlock, sizeof(stBlock));
    CMF_InfoCodeParas_WriteItem(&stParas, pucBlock + sizeof(stBlock), uiItemLen, pstLocal);
    // The old message is freed only when the new one is complete, and an error above leaves it in
    // place. *ppstRsp must therefore be null or an owned message on entry, never uninitialised.
    DMS_MsgFree(std::exchange(*ppstRsp, pstRsp));
    return CFG_OK;
}

// Adds what the information code needs to be readable, stored in *puiValue. Results without a case
// of their own get no parameter, which is no error.
uint32_t CFG_CfgiGetInfoCodeParasOnTestRun(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_INFOCODE_PARAS *pstParas,
                                           uint32_t *puiValue, CFG_LOCAL_DATA *pstLocal)
{
    auto *pusSession = reinterpret_cast<uint16_t *>(puiValue);
    switch (uiResult) {
    case CFG_ERR_TESTRUN_NOT_THIS_SESSION:
        *pusSession = CfgiHead(pstMsg)->usSessionId;
        AddPara(*pstParas, CFG_INFOPARA_SESSION, sizeof(*pusSession), pusSession);
        break;
    case CFG_ERR_OTHER_USER_LOCK:
        NameLockHolder(CfgiHead(pstMsg)->usSessionId, *pstParas, pusSession, pstLocal);
        break;
    case CFG_ERR_COMMIT_FAILED:
        // Of the reasons for a failed commit only this one has a number to tell, the greatest
        // number of labels.
        if (pstParas->uiInfoCode != CFG_INFOCODE_TOO_MANY_LABELS)
            break;
        *puiValue = pstLocal->stCheckpoint.uiMaxLabelNum;
        AddPara(*pstParas, CFG_INFOPARA_NUMBER, sizeof(*puiValue), puiValue);
        break;
    default:
        break;
    }
    return CFG_OK;
}

uint32_t CFG_CfgiGetSuccessInfoCodeParasOnTestRun(const DMS_MSG *pstMsg, CFG_INFOCODE_PARAS *pstParas,
                                                  uint32_t *puiValue, CFG_LOCAL_DATA *)
{
    // The answer names the time the trial was given, and 0 if the request carries no commit
    // information.
    const CFG_COMMIT_INFO *pstInfo = CFG_GetCommitInfo(pstMsg);
    *puiValue = pstInfo ? pstInfo->uiTimeoutLen : 0;
    AddPara(*pstParas, CFG_INFOPARA_NUMBER, sizeof(*puiValue), puiValue);
    return CFG_OK;
}

uint32_t CFG_CreateInfoAppcfgiRspOnTestRun(DMS_MSG *pstAction, CMF_ATOM *pstAtom, uint32_t uiResult,
                                           CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Unlike CFG_CreateInfoCfgiRspOnTestRun, this one fills a message that must already exist and
    // stays with the caller, also on an error.
    if (!pstAction || !pstAtom || !ppstRsp || !*ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    // usSession is declared out here because stParas may point to it until the loop below has
    // copied the fields.
    uint16_t usOpCode = 0, usSeq = 0, usSession = CFG_SESSION_NONE;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    if (uint32_t uiRet = CMF_GetAtomSeq(pstAtom, &usSeq))
        return Fail(uiRet, "GetAtomSeq");
    if (uint32_t uiRet = CMF_AddOpInfoArea(*ppstRsp, usOpCode, uiResult, usSeq))
        return Fail(uiRet, "AddOpInfoArea");
    CFG_INFOCODE_PARAS stParas{};
    uint32_t uiCode = uiResult;
    if (uint32_t uiRet =
            CFG_AppcfgiGetInfoCodeParasOnTestRun(pstAction, pstAtom, &stParas, &uiCode, &usSession, pstLocal))
        return Fail(uiRet, "GetInfoCode");
    if (uint32_t uiRet = CMF_AddInfoItemEx(*ppstRsp, stParas.uiInfoCode, CFG_INFOITEM_KIND))
        return Fail(uiRet, "AddInfoItemEx");
    for (uint32_t n = 0; n < stParas.uiParaNum; ++n)
        if (uint32_t uiRet = CMF_AddInfoFieldEx(*ppstRsp, static_cast<uint16_t>(stParas.auiType[n]),
                                                static_cast<uint16_t>(stParas.auiLen[n]), stParas.apvValue[n]))
            return Fail(uiRet, "CMF_AddInfoField");
    // The operation's area keeps the exact result, for instance CFG_ERR_ROLLBACK_NO_DIFF, while
    // the message as a whole reports success.
    if (IsOneOf(uiResult, NO_FAILURES))
        CMF_SetRetCode(*ppstRsp, 0, CFG_OK);
    return CFG_OK;
}

uint32_t CFG_AppcfgiGetInfoCodeParasOnTestRun(DMS_MSG *pstAction, CMF_ATOM *pstAtom, CFG_INFOCODE_PARAS *pstParas,
                                              uint32_t *puiResult, uint16_t *pusSession, CFG_LOCAL_DATA *pstLocal)
{
    // Kept aside because the next call gets puiResult and may change it, while the cases below
    // depend on the original result.
    const uint32_t uiResult = *puiResult;
    if (uint32_t uiRet = CFG_InfoCodeParas_InitByErrCode4Testrun(pstParas, puiResult, pstLocal))
        return uiRet;
    if (uiResult == CFG_ERR_TESTRUN_NOT_THIS_SESSION) {
        void *pvRec = nullptr;
        uint32_t uiLen = 0;
        if (uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen))
            return Fail(uiRet, "GetRecData");
        // The record comes from the sender, so its length is checked before the first two bytes
        // are read as the session.
        if (!pvRec || uiLen < sizeof(*pusSession))
            return Fail(CFG_ERR_COMPMSG_INVALID, "GetRecData");
        memcpy(pusSession, pvRec, sizeof(*pusSession));
        AddPara(*pstParas, CFG_INFOPARA_SESSION, sizeof(*pusSession), pusSession);
    }
    // Here the lock is looked up by the session of the action, not by one from the record.
    // NameLockHolder may also replace the information code set above.
    if (uiResult == CFG_ERR_OTHER_USER_LOCK)
        NameLockHolder(CMF_GetSessionID(pstAction), *pstParas, pusSession, pstLocal);
    return CFG_OK;
}

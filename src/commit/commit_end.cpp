/*
 * Ends a commit at whatever point it stops: before its request is queued, before the effect
 * starts, after a refusal or rollback, once the change is stored, or when it carries only a label.
 * These endings release the session through ReleaseCommit, build the agent's answer from the
 * waiting request and take that request off its queue. The answer has to be built before the
 * removal, because the context supplies the message and session it is made from.
 * CFG_ContinueCommitCDB is the shared path for stored and refused commits; some functions hand the
 * answer back through ppstRsp and others send it themselves.
 */
#include "commit/commit_end.h"

#include "backup/event/checkpoint_event.h"
#include "backup/event/held_answer.h"
#include "backup/tell_standby.h"
#include "checkpoint/file_name.h"
#include "commit/commit_effect.h"
#include "commit/commit_response.h"
#include "commit/commit_time.h"
#include "commit/edit/edit_config.h"
#include "commit/edit/edit_end.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "debug/trace/packet_trace_handle.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/own_request.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "platform/model/master_atom.h"
#include "platform/model/result_table.h"
#include "session/candidate.h"
#include "session/session.h"

namespace
{

// A stored change takes the success variant. An unstored one with CFG_ERR_COMMIT_FAILED or
// CFG_INFO_COMMIT_NOT_DONE takes the create variant, and other results keep the default failure
// variant. The choice therefore needs the raw result, before CFG_UpdateCommitRetCode folds it.
void ClearOperVr(uint16_t usSessionId, bool bStored, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!DEP_IsOperateVR(usSessionId))
        return;
    auto *pfnClear = CFG_ClearOperVRListAndIndexOnFail;
    if (bStored)
        pfnClear = CFG_ClearOperVRListAndIndexOnSuccess;
    else if (uiResult == CFG_ERR_COMMIT_FAILED || uiResult == CFG_INFO_COMMIT_NOT_DONE)
        pfnClear = CFG_ClearOperVRListAndIndexForCreate;
    Report(pfnClear(usSessionId, pstLocal), "CfgClearOper");
}

} // namespace

// Gives back what a commit holds on its session: the configuration lock, the domain's change mark,
// the session state and the result table. Failures are reported but do not stop the later steps,
// so one failing step cannot keep the rest from being released.
void ReleaseCommit(uint16_t usSessionId, CFG_UNLOCK_MODE enMode, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    GetSessionDomain(usSessionId, uiLrID, uiVrID, pstLocal);
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // Read before the state is set to READY below; afterwards it could no longer tell whether this
    // session had begun a commit.
    const bool bBegun = pstSession && pstSession->usState != CFG_SESSION_STATE_READY;

    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, enMode, pstLocal), "UnLock");
    if (bBegun) // else the mark may be that of another session's commit
        CFG_ResetVsChangeLsConfig(uiLrID, uiVrID, pstLocal);
    Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal), "SessionState");
    Report(CMF_ClearCfgRsltSeqTab(usSessionId, pstLocal), "ClearCfgRslt");
}

// The queue number comes from the context itself, so no domain lookup is needed. Callers must not
// use the context afterwards.
uint32_t RemoveCommitRequest(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal), "DeleteMsg");
}

// Fills the object's domain, context and session from the message. A request that is found but has
// no commit context counts as missing, and usSessionId is set only when the whole search succeeds.
uint32_t WokenCommit::Find()
{
    if (!pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsg");
    if (uint32_t uiRet = CFG_FindCommit(pstMsg, &uiLrID, &uiVrID, &pstContext, pstLocal))
        return uiRet;
    if (!Commit())
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "CommitContext");
    usSessionId = pstContext->usSessionId;
    return CFG_OK;
}

// Returns CFG_OK even if ending the commit failed; that failure is only reported.
uint32_t WokenCommit::Drop(uint32_t uiResult) const
{
    Report(CFG_EndCommitWithOutCDB(pstMsg, pstContext, uiResult, pstLocal), "EndCommit");
    return CFG_OK;
}

// ---- Before the request was queued

uint32_t CFG_ClearResExceptContext(uint32_t, uint32_t, uint32_t uiResult, uint16_t usSessionId,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp)
{
    // The session is released even if building the answer then fails. The waiting request is left
    // alone, which is what CFG_ClearResOrgReqOnReady adds to this.
    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    Report(CFG_CreateCommitRspOnReady(pstMsg, uiResult, pstEditRsp, pstLocal, ppstRsp), "CommitRsp");
    return CFG_OK;
}

uint32_t CFG_ClearResOrgReqOnReady(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, uint16_t usSessionId,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp)
{
    CFG_ClearResExceptContext(uiLrID, uiVrID, uiResult, usSessionId, pstLocal, pstMsg, pstEditRsp, ppstRsp);
    uint32_t uiTransNo = MsgTransNo(pstMsg); // the message may go with its context
    uint16_t usQueueId = CFG_QUEUE_NONE;
    Report(CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId), "GetWaitQueueID");
    // The number indexes pstWaitQueue below, so it must be under QueueNum. Without a usable queue
    // there is nothing to remove, and the answer has already been built.
    if (usQueueId >= pstLocal->QueueNum)
        return CFG_OK;
    // Both session and transaction number must match. If an edit and its commit both wait as
    // transaction 7 of this session, the commit's entry is deleted, while the edit's stays because
    // its destroy function is CFG_DeleteCfgEditContext.
    for (CFG_WAIT_MSG_BUF &stWaiting : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList)) {
        // A commit in one stage has the number of its edit, which has an end of its own.
        if (stWaiting.usSessionId == usSessionId && stWaiting.uiTransNo == uiTransNo &&
            stWaiting.pfnDestroy != CFG_DeleteCfgEditContext)
            Report(CFG_DeleteMsgFromQueueByContext(usQueueId, &stWaiting, pstLocal), "DeleteMsg");
    }
    return CFG_OK;
}

// ---- Before the effect has started

uint32_t CFG_CommitAbnormalEndBeforeAdmEffect(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                              uint32_t uiDestroyDep, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    GetSessionDomain(pstContext->usSessionId, uiLrID, uiVrID, pstLocal);
    // The deletion is timed only if the depository is really to be destroyed. Otherwise the
    // standby is sent CFG_ERR_RECORD_NOT_EXIST in place of the commit's result.
    if (uiDestroyDep)
        CFG_InitBeginDeleteDepositoryTime(CommitContext(pstContext), pstLocal);
    CFG_EndStandbyDepository(pstContext, uiDestroyDep ? uiResult : CFG_ERR_RECORD_NOT_EXIST, pstLocal);
    ReleaseCommit(pstContext->usSessionId, CFG_UNLOCK_END, pstLocal);
    // Must come before the removal, since the answer is made from the context and its message.
    Report(CFG_CommitAbnormalProcRetCode(pstContext, uiResult, uiInfoCode, uiVrID, ppstRsp, pstLocal), "CommitRsp");
    return RemoveCommitRequest(pstContext, pstLocal);
}

// Picks the form of the answer from the result first and the info code second. A conflict or a
// busy system gets the plain answer whatever the info code says.
uint32_t CFG_CommitAbnormalProcRetCode(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                       uint32_t uiVrID, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    if (uiResult == CFG_ERR_CONFIG_CONFLICT || uiResult == CFG_ERR_SYSTEM_BUSY)
        return CFG_CreateCommitRspOnReady(pstContext->pMsg, uiResult, nullptr, pstLocal, ppstRsp);

    switch (uiInfoCode) {
    case CFG_INFO_COMMIT_CHECK: {
        const uint32_t uiRet = CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_COMMIT_CHECK, pstLocal, ppstRsp);
        // The candidate is dropped only after the answer has been created, and the creation's
        // return value is kept so that the drop does not hide it.
        if (CFG_IsCLiRollBackSession(uiVrID, usSessionId, pstLocal))
            DropCandidate(usSessionId, pstLocal);
        return uiRet;
    }
    // Answered as a commit check, unlike CFG_INFO_DIST_UOI, which keeps its own info code.
    case CFG_INFO_DIST_CES:
        return CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_COMMIT_CHECK, pstLocal, ppstRsp);
    case CFG_INFO_DIST_UOI:
        return CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_DIST_UOI, pstLocal, ppstRsp);
    default:
        return CFG_CreateCommitRspOnReady(pstContext->pMsg, uiResult, nullptr, pstLocal, ppstRsp);
    }
}

// Works without a commit context or commit info too: the change log flag is then sent as 0.
uint32_t CFG_EndStandbyDepository(const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    CFG_DESTROY_DEP_BAK stEnd{};
    stEnd.usSessionId = pstContext->usSessionId;
    stEnd.ucChangeLog = pstCommit && pstCommit->pstInfo ? pstCommit->pstInfo->ucChangeLog : 0;
    stEnd.uiResult = uiResult;
    return TellStandby(CFG_BAKEVT_DESTROY_DEP, &stEnd, pstLocal, stEnd.usSessionId);
}

// ---- Afterwards

uint32_t CFG_EndCommitWithOutCDB(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                 CFG_LOCAL_DATA *pstLocal)
{
    // Nothing has been released when one of these checks fails, so the commit is still as it was.
    if (!pstMsg || !pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsgContext");
    uint16_t usSessionId = pstContext->usSessionId;
    // Copied now because the clearing below removes the context that owns the path to this
    // message.
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "DEP_GetSession");

    // Decided before the clearing, which changes the session's state. Sessions that are not user
    // sessions, and user sessions whose mode is CFG_EFFECT_NONE or above, get a renewed candidate;
    // the others lose theirs.
    const bool bHoldsCandidate = !CFG_IsUserSession(pstSession) || pstSession->usEMode >= CFG_EFFECT_NONE;
    DMS_MSG *pstRsp = nullptr;
    Report(CFG_ClearCommitResAll(0, 0, 0, uiResult, pstLocal, pstContext, 0, &pstRsp), "ClearCommit");
    (bHoldsCandidate ? RenewCandidate : DropCandidate)(usSessionId, pstLocal);
    SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ClearCommitResAll(uint32_t, uint32_t, uint32_t, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                               CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCdbDropped, DMS_MSG **ppstRsp)
{
    // The standby hears only whether the candidate was dropped, not uiResult: a nonzero
    // uiCdbDropped sends CFG_OK, 0 sends CFG_ERR_BASE.
    CFG_EndStandbyDepository(pstContext, uiCdbDropped ? CFG_OK : CFG_ERR_BASE, pstLocal);
    return CFG_ContinueCommitCDB(pstContext, uiResult, pstLocal, ppstRsp);
}

// Stores the effect's info code first, so that it is in the context when the answer is created.
// The standby is then asked to roll back. If memory runs out or the request cannot be made, the
// rollback goes on at once without the standby.
uint32_t CFG_DealWithRollbcak(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                              CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "StoreEffect");
    auto *pstHandle = NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal);
    if (!pstHandle) {
        Fail(CFG_ERR_MALLOC_FAILED, "pstCommitCDB");
        return CFG_ContinueRollback(pstContext, uiResult, pstLocal);
    }
    pstHandle->uiCommitRet = uiResult;
    pstHandle->usSessionId = pstContext->usSessionId;
    // The handle carries a key to the request, not a pointer to the context.
    pstHandle->stRequest = RequestKey(*pstContext);
    // On CFG_OK the commit is not finished: its session stays held and its request stays queued.
    // Ownership of the handle passes into the Block, so neither path frees it here.
    if (AskStandby(CFG_BAKEVT_ROLLBACK, Block<void>(pstHandle), *pstContext, pstLocal) == CFG_OK)
        return CFG_OK;
    return CFG_ContinueRollback(pstContext, uiResult, pstLocal);
}

// Finishes a rollback: releases the session, answers the agent, then removes the request. The
// context must stay valid until that last step.
uint32_t CFG_ContinueRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
    if (!pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4MsgNull");
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    if (DEP_IsOperateVR(usSessionId))
        Report(CFG_ClearOperVRListAndIndexOnFail(usSessionId, pstLocal), "ClearOperVR");

    DMS_MSG *pstRsp = nullptr;
    Report(CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_PLAIN_COMMIT, pstLocal, &pstRsp), "CreateCommitRsp");
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // A one-stage commit also needs its operation type set in the answer, which is possible only
    // if an answer was created and the session still exists.
    if (pstRsp && pstSession && pstSession->usEMode == CFG_EFFECT_1STAGE)
        CFG_SetInfoCodeOpTypeForRspMsg(pstRsp, pstLocal);
    CFG_ClearCDBInfo(usSessionId, pstLocal);
    SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
    return RemoveCommitRequest(pstContext, pstLocal);
}

// ---- The standby has the commit, and the agent gets its answer

uint32_t CheckCommitRequest(const CFG_WAIT_MSG_BUF *pstContext)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
    return pstContext->pMsg ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "Ret4MsgNull");
}

// Expects a context that has passed CheckCommitRequest, since the message is read without a test.
// The agent's id is taken first because CFG_ContinueCommitCDB removes the context.
uint32_t EndMirroredCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = CFG_ContinueCommitCDB(pstContext, uiResult, pstLocal, &pstRsp);
    if (uiRet)
        Fail(uiRet, "ContinueCommitCDB");
    // Stays null when the commit failed before an answer was built, and may be null when the
    // answer is being held back.
    if (pstRsp)
        SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
    // Done for every result, whereas CFG_ContinueCommitCDB does it only for a nonzero one.
    DEP_ClearBuildrunHaBySessionId(usSessionId);
    return uiRet;
}

// Common end of a stored or refused commit. On success the context is gone and the caller has the
// answer in *ppstRsp to send. On an early error no answer is created and the request stays in its
// queue.
uint32_t CFG_ContinueCommitCDB(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG **ppstRsp)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
    uint16_t usSessionId = pstContext->usSessionId;
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    CFG_GetDeleteDepositoryTime(pstCommit, pstLocal);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;

    bool bStored = pstCommit && pstCommit->uiStored;
    // Has to run while uiResult is still the original code, as CFG_ERR_COMMIT_FAILED selects a
    // different clearing and would be folded further down.
    ClearOperVr(usSessionId, bStored, uiResult, pstLocal);
    if (bStored && DEP_SessionIsPatchMim(usSessionId))
        MIM_UpdateGlobalMasterAtom(static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(usSessionId)), pstLocal);
    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    if (uiResult)
        DEP_ClearBuildrunHaBySessionId(usSessionId);
    if (bStored && pstContext->pMsg->ucMsgType == CFG_CFGI_EDIT_CONFIG)
        CFG_SetOnePhaseCommitSign(usSessionId, pstCommit->usEffectMode, uiLrID, uiVrID, pstLocal);

    // Tested only after the release, so a commit without its info still gives up the session's
    // lock before the error is returned.
    if (!pstCommit || !pstCommit->pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateContextNull");
    const TrialOutcome stOutcome =
        SettleTrial(*pstContext->pMsg, bStored ? CommitEnd::STORED : CommitEnd::REFUSED, pstLocal);
    // The trial's outcome is merged before the folding below, so an error from the trial is folded
    // like one from the commit.
    uiResult = stOutcome.ResultWith(uiResult);

    CFG_UpdateCommitRetCode(&uiResult);
    Report(CFG_CreateCommitRsp(pstContext, uiResult, stOutcome.uiInfoCode, pstLocal, ppstRsp), "CreateCommitRsp");
    DEP_SessionClearDepositoryWithLock(usSessionId);

    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueueID");
    // The context may not be used from here on; the trial's outcome was returned by value and
    // remains usable.
    Report(CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal), "DeleteMsg");
    // Gets the address of the answer pointer so that it can keep the answer back.
    HoldAnswerOfConfirmation(stOutcome, ppstRsp, pstLocal);
    PerfEndCommit(pstLocal);
    CFG_ProPktTrcHandleOnRealTime(pstLocal);
    return CFG_OK;
}

// Folds errors into CFG_ERR_EFFECT_WITH_ERR, except the two about disk space and file writing,
// which the agent sees unchanged. For example, CFG_ERR_COMMIT_FAILED becomes
// CFG_ERR_EFFECT_WITH_ERR, CFG_ERR_FILE_WRITE_FAIL stays, and 0 stays 0.
void CFG_UpdateCommitRetCode(uint32_t *puiResult)
{
    if (!puiResult) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return;
    }
    if (*puiResult && *puiResult != CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE && *puiResult != CFG_ERR_FILE_WRITE_FAIL)
        *puiResult = CFG_ERR_EFFECT_WITH_ERR;
}

// Settles the trial according to whether the change was stored, then returns the handle current
// after that. The commit info argument is not used.
CFG_TESTRUN_HANDLE *CFG_UpdateTestRunOnImmediate(CFG_WAIT_MSG_BUF *pstContext, const CFG_COMMIT_INFO *,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    const bool bStored = pstCommit && pstCommit->uiStored;
    SettleTrial(*pstContext->pMsg, bStored ? CommitEnd::STORED : CommitEnd::REFUSED, pstLocal);
    return CFG_GetCurTestrunHandle(pstContext->uiVrId, pstLocal);
}

// ---- The end of one that has only a label

void EndLabelledCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (CheckCommitRequest(pstContext))
        return;
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    Report(DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal), "GetDomainID");
    // Nothing has been released at this point, so the session stays locked and the request stays
    // queued until that answer arrives.
    if (CFG_SendSaveTestRunCkpOnCommitLabelNotify(uiVrID, pstContext, pstLocal))
        return; // the answer to that carries the commit on

    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    // Settled as EMPTY, since a label alone changes no configuration. Unlike in
    // CFG_ContinueCommitCDB, the result is not folded afterwards.
    const TrialOutcome stOutcome = SettleTrial(*pstContext->pMsg, CommitEnd::EMPTY, pstLocal);
    DMS_MSG *pstRsp = nullptr;
    Report(CFG_CreateCommitRsp(pstContext, stOutcome.ResultWith(uiResult), stOutcome.uiInfoCode, pstLocal, &pstRsp),
           "CreateCommitRsp");
    HoldAnswerOfConfirmation(stOutcome, &pstRsp, pstLocal);
    // The agent's id is read from the context's message, so sending must precede the removal.
    if (pstRsp)
        SendCommitRsp(CFG_CommMsgSendIdGet(pstContext->pMsg), pstLocal->ThisCid, pstRsp, pstLocal);
    RemoveCommitRequest(pstContext, pstLocal);
}

// Returns true only if a checkpoint request is on its way and the commit must wait for it. That
// takes a trial commit in a virtual system whose trial state is idle.
bool CFG_SendSaveTestRunCkpOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsTrial(CommitContext(pstContext)) || TrialStateOf(uiVrID, pstLocal) != CFG_TESTRUN_IDLE)
        return false;
    // Set before the request goes out, so the context already says what the checkpoint is for when
    // its answer is handled.
    CommitContext(pstContext)->uiCkpFlags = CFG_COMMITCKP_LABEL | CFG_COMMITCKP_TESTRUN;
    uint32_t uiRet = CFG_SendSaveCkpReq(pstContext->usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid,
                                        CFG_TESTRUN_CKP_FILE, pstLocal);
    Report(uiRet, "SendSaveCkp");
    // A return code of 0 gives true and the caller waits; any error gives false and the caller
    // ends the commit at once.
    return !uiRet; // no answer would ever come
}

// Passes on only the info code of the settled trial; any result the outcome carries is not
// reported to the caller.
void CFG_BeginTestrunOnCommitLabelNotify(uint32_t, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiInfoCode,
                                         CFG_LOCAL_DATA *pstLocal)
{
    *puiInfoCode = SettleTrial(*pstContext->pMsg, CommitEnd::EMPTY, pstLocal).uiInfoCode;
}

/*
 * Decides whether an edit request may go on now, has to wait or is refused, and takes the
 * exclusive lock of its domain where the edit needs one. CFG_EffectModeProc runs the checks from
 * the cheap state tests to the lock, and sessions whose edits need no lock leave it early after a
 * look at who holds the lock. CFG_ERR_SYSTEM_LOCKED is the shared sign that a request was parked
 * or already has its response, so CFG_EffectModeProcFail adds none for it. CFG_ProcessEditAbnormal
 * gives the lock back when an admitted edit ends abnormally.
 */
#include "commit/edit/edit_admission.h"

#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/rollback/rollback_commit.h"
#include "commit/commit_request.h"
#include "commit/commit_timeout.h"
#include "commit/edit/edit_config.h"
#include "commit/edit/edit_end.h"
#include "commit/edit/edit_response.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun_abort.h"
#include "debug/log_id.h"
#include "debug/registration.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "restore/board_state.h"
#include "session/candidate.h"
#include "session/config_init.h"
#include "session/lock/edit_lock.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

bool IsReserved(uint16_t usSessionId, const CFG_LOCAL_DATA *pstLocal)
{
    // The limit itself is outside: with MaxDefSsnNum at 10, session 9 is reserved and session 10
    // is not.
    return usSessionId < pstLocal->MaxDefSsnNum;
}

bool IsTestRunning(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // A virtual system without a trial handle counts as one without a running trial.
    const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetVsTestrunHandle(uiVrID, pstLocal);
    return pstHandle && pstHandle->enTestrunState == CFG_TESTRUN_RUNNING;
}

// What the DBMS generates after a start comes before edits.
uint32_t CheckFirstBuildrun(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiState = pstLocal->CompState;
    if (CommitsGoBeforeBuildrun(pstLocal->stPolicy)) {
        // The last case is a component that is ready itself while its DBMS partner is not. In a
        // state outside these four the edit passes at once.
        bool bWaits = uiState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT ||
                      uiState == CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT ||
                      uiState == CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU ||
                      (uiState == CFG_COMP_STATE_DATA_READY && pstLocal->DbmsState != CFG_PARTNER_DATA_READY);
        if (!bWaits)
            return CFG_OK;
        // While this flag is not 1, the edit goes first: the lock of the data-ready session is
        // released so that it can't block the edit. With 1 the code falls through to the refusal
        // at the end.
        if (pstLocal->uiFirstBuildrunExpired != 1) {
            CFG_UnLockSsn(pstLocal->uiLrID, 0, pstLocal->usDataReadySsnId, CFG_UNLOCK_PLAIN, pstLocal);
            return CFG_OK;
        }
    } else if (!CFG_IsEditConfigLock(usSessionId, pstLocal) ||
               CFG_IsSysBuildrunEnvforCommitReady(usSessionId, pstLocal)) {
        // Under the other policy only edits that take the edit lock depend on the buildrun
        // environment, the rest pass whatever its state.
        return CFG_OK;
    }
    CFG_DEBUG("error: CFG_IsSysBuildrunEnvforCommitReady false uiRet = 0x%x", CFG_ERR_RESERVEDD);
    return CFG_ERR_RESERVEDD;
}

// The component's own requests don't overtake those that wait for the exclusive lock.
uint32_t WaitBehindOthers(DMS_MSG *pstMsg, const CFG_SESSION_CB &stSession, uint16_t usQueueId,
                          CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t NO_WAIT = CFG_EDITFLAG_REPLAYED | CFG_EDITFLAG_NO_WAIT;
    // Any one of these lets the request go on: nobody waits, the session isn't reserved, the
    // request is a replay or must not wait, or the session does the buildrun itself and would
    // otherwise queue behind work that may depend on it.
    if (CFG_IsNullQueue(usQueueId, pstLocal) || !IsReserved(stSession.usSsnId, pstLocal) ||
        (CfgiHead(pstMsg)->usFlag & NO_WAIT) || SessionKind(stSession) == CFG_SSN_KIND_BUILDRUN)
        return CFG_OK;
    CFG_DEBUG("ExcludeQueue is not null, need insert to queue. \r\n");
    // usWaitTime is in seconds and the queue wants milliseconds: 30 becomes 30000, and 0 selects
    // the default. Even the largest 16-bit value, 65535, gives 65535000 and fits in 32 bits.
    uint32_t uiMs = stSession.usWaitTime ? stSession.usWaitTime * 1000u : CFG_EDIT_PARK_MS;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, uiMs, &pstContext);
    // Successful parking is reported as an error code too, because the caller must stop working on
    // a message that now sits in the queue.
    return uiRet ? Fail(uiRet, "Insert2Queue") : CFG_ERR_SYSTEM_LOCKED;
}

// An edit that takes no lock still stays out of a domain that somebody has reserved. Work that holds
// the lock already goes on, and so does the replay of an edit's templates.
uint32_t RespectUserLock(const DMS_MSG *pstMsg, const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = stSession.usSsnId;
    CFG_LOCK_CB *pstLock = nullptr;
    if (uint32_t uiRet = CFG_WhoLockRDB(stSession.uiLrId, stSession.uiVrId, pstLocal, &pstLock))
        return Fail(uiRet, "WhoLockRDB");
    // These cases pass without a comparison: nobody holds the lock, or the edit is part of work
    // that runs under it.
    if (pstLock->usLockRDBSsnID == CFG_SESSION_NONE || IsTemplateEdit(pstMsg) ||
        DEP_SessionIsClearPartCfg(usSessionId) || DEP_SessionIsRollback(usSessionId) ||
        DEP_SessionIsConfigInit(usSessionId))
        return CFG_OK;
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_LOCKEVT_EDIT_CONFIG, &stReq, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    // The request is filled in only to be compared with the holder's lock. This path never calls
    // CFG_LockRDB, so there is nothing to release after it.
    return CFG_CheckUserLock(stSession.uiLrId, stSession.uiVrId, pstLock, &stReq, pstLocal);
}

// The queue of the domain, its lock, and the conflict that the lock lets the session resolve.
uint32_t TakeLocks(DMS_MSG *pstMsg, CFG_SESSION_CB *pstSession, bool bConflict, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstSession->usSsnId, usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetExcludeQueueID(pstSession->uiLrId, pstSession->uiVrId, pstLocal, &usQueueId))
        return Fail(uiRet, "ExcludeQueue");
    // Must come before the lock is tried, otherwise a new request could take it ahead of those
    // already queued.
    if (uint32_t uiRet = WaitBehindOthers(pstMsg, *pstSession, usQueueId, pstLocal))
        return uiRet;
    uint32_t uiLocked = 0;
    if (uint32_t uiRet = CFG_EditConfigLockProc(pstMsg, pstSession, usQueueId, &uiLocked, pstLocal))
        return uiRet;
    bool bTwoStage = pstSession->usEMode != CFG_EFFECT_1STAGE;
    // Resolving a conflict changes the session's configuration, so it waits until the lock step
    // has succeeded. A one-stage session that isn't reserved is left with its conflict, which the
    // caller still sees in *pucConflict.
    if (bConflict &&
        (IsReserved(usSessionId, pstLocal) || (bTwoStage && CFG_IsEditConfigLock(usSessionId, pstLocal)))) {
        if (uint32_t uiRet = CFG_ReleaseConfigConflict(usSessionId, pstLocal)) {
            // Only a lock obtained by this call is released. For a clear, rollback or
            // initialization session uiLocked is 0, as the lock belongs to the larger operation
            // and must survive this failure.
            if (uiLocked)
                CFG_UnLock(pstSession->uiLrId, pstSession->uiVrId, usSessionId, CFG_UNLOCK_END, pstLocal);
            return Fail(uiRet, "ReleaseConfig");
        }
    }
    // Stopped only once all has succeeded, so a refused edit leaves a running timer as it was.
    CFG_StopWaitCommitTimer(usSessionId, pstLocal);
    return CFG_OK;
}

} // namespace

// CFG_OK means that the edit may go on. The effect mode, conflict flag and session flags are
// filled in as the checks proceed, so after an early error some of them may not have been set.
uint32_t CFG_EffectModeProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusEffectMode, uint8_t *pucConflict,
                            uint32_t *puiSsnFlags, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pusEffectMode || !pucConflict || !puiSsnFlags)
        return Fail(CFG_ERR_PARA_NULLPTR, "EffectMode");
    *pucConflict = 0;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    *pusEffectMode = pstSession->usEMode;
    *puiSsnFlags = pstSession->uiSsnFlags;
    // While configuration data is being deleted, user sessions are kept out, except those used for
    // inner configuration.
    if (CFG_IsDeleteConfigDataState(pstLocal) && CFG_IsUserSession(pstSession) &&
        !CFG_IsInnerConfigSessionTypeByID(usSessionId, pstLocal)) {
        CFG_DEBUG("Error :  cannot proc edit config when delete config state,  sessionid : %u \r\n", usSessionId);
        return Fail(CFG_INFO_DELETING_DATA, "CONFIGDATA");
    }
    // During a device restore, parallel reserved sessions skip the conflict check and all locking,
    // and *pucConflict stays 0.
    if (pstLocal->CompState == CFG_COMP_STATE_DEVICE_RESTORE && IsReserved(usSessionId, pstLocal) &&
        (pstSession->uiSsnFlags & CFG_SSNFLAG_PARALLEL))
        return CFG_OK;
    // True means that the message was queued; a response in *ppstRsp means that queueing ended
    // with an answer. Both stop the edit with the code for which no further response is created.
    if (CFG_JudgeSessionInSystemBusy(pstMsg, pstLocal, ppstRsp) || *ppstRsp)
        return Fail(CFG_ERR_SYSTEM_LOCKED, "SystemBusy");
    // The session flags are copied again after this check, so that the caller gets them as the
    // check left them.
    if (uint32_t uiRet = CFG_CheckConfigConflict(usSessionId, pstLocal, pucConflict))
        return Fail(uiRet, "ConfigConflict");
    *puiSsnFlags = pstSession->uiSsnFlags;

    bool bEditLock = CFG_IsEditConfigLock(usSessionId, pstLocal);
    // A two-stage edit without the edit lock changes only the candidate, so the buildrun and trial
    // checks below don't apply to it.
    if (pstSession->usEMode != CFG_EFFECT_1STAGE && !bEditLock)
        return RespectUserLock(pstMsg, *pstSession, pstLocal);
    if (uint32_t uiRet = CheckFirstBuildrun(usSessionId, pstLocal))
        return uiRet;
    // Comes after the buildrun check, so these one-stage user sessions still wait for it, but they
    // skip the trial check and the exclusive lock. SNMP sessions are excepted and go on to both.
    if (CFG_IsUserSession(pstSession) && pstLocal->ConfigSchMode == 0 && !bEditLock &&
        pstSession->usAgentType != CFG_AGENT_SNMP)
        return RespectUserLock(pstMsg, *pstSession, pstLocal);
    if (uint32_t uiRet = CFG_JudgeConfigTestrunState(usSessionId, pstSession->uiLrId, pstSession->uiVrId, pstLocal))
        return uiRet;
    return TakeLocks(pstMsg, pstSession, *pucConflict == 1, pstLocal);
}

uint32_t CFG_EffectModeProcFail(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t, uint32_t uiResult, void *pvDebug,
                                DMS_MSG **ppstRsp)
{
    // The request is waiting in a queue or has its response already, so a second answer here would
    // be wrong.
    if (uiResult == CFG_ERR_SYSTEM_LOCKED)
        return CFG_OK;
    CMF_InsertDebugInfo(CFG_DBG_TYPE_EDIT_ERROR, pstMsg, uiResult, reinterpret_cast<uintptr_t>(pvDebug));
    if (uiResult != CFG_ERR_IS_TESTRUN) {
        Fail(uiResult, "EffectMode");
        return CFG_CreateEditConfigRspOnReady(pstMsg, uiResult, pstLocal, ppstRsp);
    }
    Fail(uiResult, "IS_TESTRUN");
    // A running trial is no plain failure: the answer carries an information code and its own
    // message type instead of the usual edit response.
    return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, CFG_INFO_IS_TESTRUN, pstLocal,
                                          ppstRsp);
}

void CFG_ProcessEditAbnormal(uint16_t usEffectMode, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg)
{
    // A template's replay belongs to an edit that goes on.
    if (IsTemplateEdit(pstMsg))
        return;
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    // Without the domain and session of the message it is unknown whose lock to release, so
    // nothing is done.
    if (CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return;
    // Mirrors the choice made on admission: the edit lock has its own release, a one-stage edit
    // gives back the plain lock, and a two-stage edit without the edit lock holds none.
    if (CFG_IsEditConfigLock(usSessionId, pstLocal))
        CFG_LockPolicyEdit_ReleaseRes(usSessionId, pstLocal);
    else if (usEffectMode == CFG_EFFECT_1STAGE)
        CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
}

uint32_t CFG_IsFlowIdMatch(const DMS_MSG *pstMsg, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !ppstRsp || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "FlowId");
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    uint32_t uiCompType = 0, uiFlowId = 0;
    // The comparison is for NETCONF sessions that sent a flow id. An id of 0, another agent type
    // or one that can't be determined counts as a match.
    if (stHead.uiFlowId == 0 || CFG_GetAgentCompTypeBySsID(stHead.usSessionId, &uiCompType, pstLocal) ||
        uiCompType != PLT_TYPE_NETCONF)
        return 1;
    // If the current id can't be read, that counts as a difference. A client that sends 7 while
    // the session is at 8 gets CFG_ERR_FLOW_ID_DIFFERS and has to catch up first.
    if (CFG_GetConfigChgFlowIdBySession(stHead.usSessionId, &uiFlowId) == CFG_OK && uiFlowId == stHead.uiFlowId)
        return 1;
    Fail(CFG_ERR_FLOW_ID_DIFFERS, "FlowIdNotMatch");
    // With a return of 0 the caller must not go on with the edit; the refusal is already in
    // *ppstRsp.
    CFG_CreateCommRspMsg(pstMsg, CFG_ERR_FLOW_ID_DIFFERS, pstLocal, ppstRsp);
    return 0;
}

bool CFG_JudgeSessionInSystemBusy(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_BASE_TIMER *pstTimer = pstLocal->stCommit.pstSystemBusyTimer;
    // The busy context is found from the address of the parameter inside its timer, so no timer
    // means no context.
    auto *pstBusy = pstTimer ? TimerOwner<CFG_SYSTEM_BUSY_CTX>(&pstTimer->stPara) : nullptr;
    // Only the session whose own message is held in the busy context is affected; others go on to
    // the normal checks.
    if (!pstBusy || !pstBusy->pstMsg || CfgiHead(pstBusy->pstMsg)->usSessionId != CfgiHead(pstMsg)->usSessionId)
        return false;
    // False can also mean that a response was made, so callers have to look at *ppstRsp as well.
    return CFG_EditConfigOrgReqInsertQueue(pstMsg, pstLocal, ppstRsp) == CFG_OK && !*ppstRsp;
}

uint32_t CFG_JudgeConfigTestrunState(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiType = 0;
    // For built-in session ids only the kind bits decide, for others the whole type does, and a
    // nonzero result skips the trial check. A built-in session with kind 0 is therefore checked
    // even if other type bits are set.
    if (uint32_t uiRet = DEP_SessionGetSsnTypeBySessId(usSessionId, &uiType))
        return Fail(uiRet, "SsnType");
    // The component's own sessions hear of the trial, too: they go on without the lock that it holds.
    if (usSessionId <= CFG_SSN_LAST_BUILT_IN ? uiType & CFG_SSN_TYPE_KIND_MASK : uiType)
        return CFG_OK;
    // In this mode a trial in another virtual system can matter too, so the single test below
    // isn't enough.
    if (pstLocal->uiVsMode)
        return CFG_JudgeConfigTestrunStateOnDettached(uiLrID, uiVrID, pstLocal);
    if (!CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "LrCtrlCB");
    if (!IsTestRunning(uiVrID, pstLocal))
        return CFG_OK;
    CFG_DEBUG("Warning, Session %u is testrun !\r\n", usSessionId);
    return CFG_ERR_IS_TESTRUN;
}

uint32_t CFG_JudgeConfigTestrunStateOnDettached(uint32_t, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Virtual system 0 and the others block each other: a trial in 0 stops an edit in 3, and a
    // trial in 3 stops edits in 3 and 0, but not in 5.
    bool bRunning = IsTestRunning(uiVrID, pstLocal) || IsTestRunning(0, pstLocal);
    if (uiVrID == 0) // its edits concern all of them
        for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
            bRunning = bRunning || IsTestRunning(stVrCb.uiVrID, pstLocal);
    return bRunning ? CFG_ERR_IS_TESTRUN : CFG_OK;
}

uint32_t CFG_EditConfigLockProc(DMS_MSG *pstMsg, CFG_SESSION_CB *pstSession, uint16_t, uint32_t *puiLocked,
                                CFG_LOCAL_DATA *pstLocal)
{
    *puiLocked = 0;
    uint16_t usSessionId = pstSession->usSsnId;
    uint32_t uiLrID = pstSession->uiLrId, uiVrID = pstSession->uiVrId;
    // Work that holds the lock already has sessions of its own.
    if (DEP_SessionIsClearPartCfg(usSessionId))
        return CFG_CheckCommitLockForClearPartCfg(uiLrID, uiVrID, usSessionId, pstLocal);
    if (DEP_SessionIsRollback(usSessionId))
        return CFG_CheckCommitLockForRollback(uiLrID, uiVrID, usSessionId, pstLocal);
    // These three kinds of session only have their existing lock checked, and *puiLocked stays 0
    // so that the caller won't release it on an error.
    if (DEP_SessionIsConfigInit(usSessionId))
        return CFG_CheckCommitLockForConfigInit(uiLrID, uiVrID, usSessionId, pstLocal);

    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_LOCKEVT_EDIT_CONFIG, &stReq, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    // Also a session that is lent for inner configuration waits, as long as its requester wants.
    stReq.IsWait = IsReserved(usSessionId, pstLocal) && !(CfgiHead(pstMsg)->usFlag & CFG_EDITFLAG_NO_WAIT);
    // *puiLocked becomes 1 only for CFG_OK; any other result tells the caller that it has no lock
    // to give back.
    uint32_t uiRet = CFG_LockRDB(uiLrID, uiVrID, &stReq, pstMsg, pstLocal);
    *puiLocked = uiRet == CFG_OK;
    if (uiRet != CFG_ERR_SYSTEM_BUSY)
        return uiRet;
    // The lookup serves the log alone. With no busy event or no text for it nothing is written,
    // and the busy result is returned unchanged.
    uint32_t uiBusyEvt = CFG_GetSysLockBusyEvt(uiLrID, uiVrID, pstLocal);
    const char *szWhy = uiBusyEvt == CFG_BUSY_NONE ? nullptr : CMF_GetSysBusyDescByEvent(uiBusyEvt);
    if (szWhy)
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_BUSY, "%s", szWhy);
    return uiRet;
}

/*
 * Creates, lends and ends the component's own sessions, and keeps one counter for the reserved
 * kind and one for the temporary kind in the local data. A loan runs in two steps: an idle
 * reserved session is found and bound to the borrower's VR, then its in-use flag, candidate,
 * configuration ID and state are set. If the second step fails, the flag and the VR are set back
 * to 0. Whether a session is lent out is read from its ucTransType, on which the search, the mutex
 * check and the all-idle check all rest. Both kinds end through EndSession, after their own delete
 * function has lowered the right counter.
 */
#include "session/system_session.h"

#include "backup/tell_standby.h"
#include "checkpoint/file_name.h"
#include "commit/edit/edit_flow.h"
#include "debug/trace/mass_log.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/script_lock.h"
#include "session/candidate.h"
#include "session/end_session.h"
#include "session/new_session.h"

namespace
{

// Only CopyText can fail here, and its result is handed on as it is; callers take anything but 0
// for a failure. They pass a zeroed block, so fields not set here stay 0.
uint32_t FillCreateBlock(CFG_SESSION_CREATE_BLOCK &stCreate, uint32_t uiLrID, uint32_t uiVrID, const char *szUser)
{
    stCreate.uiLrId = uiLrID;
    stCreate.uiVrId = uiVrID;
    return CopyText(stCreate.aucUserName, szUser);
}

// One bit of ucTransType marks the loan; PrepareLoan ORs the kind of work into the same byte.
// Writing 0 to the byte therefore clears both at once.
bool IsInUse(const CFG_SESSION_CB &stSession)
{
    return stSession.ucTransType & CFG_SSN_TRANS_IN_USE;
}

// The reserved sessions that are lent out, whether in use or not.
template <class Test> bool AnyLendable(const CFG_LOCAL_DATA *pstLocal, Test Matches)
{
    for (const CFG_SESSION_CB &stSession : Sessions(CFG_SYSRESV_LENT_FIRST)) {
        // Stopping here relies on the sessions coming in ascending order. With MaxDefSsnNum 3,
        // sessions 2 and 3 are tested and the walk ends at the first one above 3.
        if (stSession.usSsnId > pstLocal->MaxDefSsnNum)
            break;
        if (Matches(stSession))
            return true;
    }
    return false;
}

// Writes the VR but not the in-use bit, so the session still counts as idle until PrepareLoan has
// run. Whoever fails after this has to set the VR back, as CFG_AllocSysResvSessionID does.
void Bind(CFG_SESSION_CB &stSession, uint32_t uiVrID, uint16_t *pusSessionId)
{
    stSession.uiVrId = stSession.uiActVr = uiVrID;
    *pusSessionId = stSession.usSsnId;
}

// What a lent session needs before its borrower may use it. The step that failed is named.
uint32_t PrepareLoan(uint16_t usSessionId, uint8_t ucTransKind, uint32_t uiConfigID, const char **pszItem,
                     CFG_LOCAL_DATA *pstLocal)
{
    *pszItem = "UpdateTrans";
    // The flag comes first, so the session counts as in use before its candidate is renewed.
    if (uint32_t uiRet = CFG_UpdateTransFlag(usSessionId, ucTransKind | CFG_SSN_TRANS_IN_USE, pstLocal))
        return uiRet;
    *pszItem = "CreateCDB";
    if (uint32_t uiRet = RenewCandidate(usSessionId, pstLocal))
        return uiRet;
    *pszItem = "UpdateConifg";
    if (uint32_t uiRet = CFG_UpdateConifgID2Session(usSessionId, uiConfigID, pstLocal))
        return uiRet;
    *pszItem = "UpdateSession";
    // READY comes last, when the candidate and the configuration ID are already in place.
    return CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
}

// The end that both kinds share, once their counter is right.
uint32_t EndSession(const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = stSession.usSsnId;
    DropCandidate(usSessionId, pstLocal);
    MIM_DeleteCDBNode(usSessionId);
    CFG_UnLockThisSession(stSession.uiLrId, stSession.uiVrId, usSessionId, pstLocal);
    // The record goes last, because the unlock above still reads its LR and VR. Only the result of
    // this step is returned; the earlier ones run whatever happens.
    return Report(CFG_DeleteSessionRecbyKey(usSessionId, pstLocal), "DeleteSession");
}

// Has to run before EndSession, since the work flows are reached through the session record that
// EndSession deletes.
void DestroyEdits(CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    CfgWFlowDestory(pstLocal, stSession.apWorkFlow, CFG_SSN_FLOW_NUM, stSession.usSsnId);
}

// Makes room by finishing temporary sessions that were left in the DELETING state. The results are
// not looked at; the caller reads the counter again to learn whether a place became free.
void RecycleDeleting(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        if (!CFG_IsSysTempSession(&stSession) || stSession.usState != CFG_SESSION_STATE_DELETING)
            continue;
        Note("TempSsnRecycle", pstLocal->MaxCommSsnNum);
        CFG_DeleteSysTempSession(stSession.usSsnId, pstLocal);
    }
}

} // namespace

// Sets up the record under the given identifier, opens a transaction in it and makes it READY.
// Until the counter is raised a failure just returns; after that it goes through
// CFG_DeleteSysResvSession, so that count and record are taken back together.
uint32_t CFG_CreateSysResvSession(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiEffectMode,
                                  CFG_LOCAL_DATA *pstLocal)
{
    // With MaxDefSsnNum 4, a counter of 3 lets one more session in and a counter of 4 is refused.
    if (pstLocal->MaxDefSsnNum <= pstLocal->ResvSsnCounter)
        return Fail(CFG_ERR_OVER_MAX_SESSION, "usResSsnNum");
    CFG_SESSION_CREATE_BLOCK stCreate{};
    if (uint32_t uiRet = FillCreateBlock(stCreate, uiLrID, uiVrID, CFG_SYSRESV_USER))
        return Fail(uiRet, "CopyUserName");
    if (uint32_t uiRet = CFG_SetSessionInfo(pstLocal->ThisPid, &stCreate, usSessionId, CFG_SSN_TYPE_RESERVED, pstLocal))
        return Fail(uiRet, "SetSession");
    // Counted as soon as the record is set, because the deletion on the failure path below lowers
    // the counter again.
    ++pstLocal->ResvSsnCounter;
    uint16_t usTransId = 0;
    const char *szItem = "CreateTrans";
    uint32_t uiRet = CFG_CreateTransaction(usSessionId, static_cast<uint8_t>(uiEffectMode), 0, pstLocal, &usTransId);
    if (uiRet == CFG_OK) {
        szItem = "UpdateSession";
        uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
    }
    if (uiRet) {
        // The result of this deletion is dropped, so the caller gets the error that stopped the
        // creation.
        CFG_DeleteSysResvSession(usSessionId, pstLocal);
        return Fail(uiRet, szItem);
    }
    return CFG_OK;
}

uint32_t CFG_DeleteSysResvSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Mirrors the test in CFG_DeleteSysTempSession: an identifier belongs to one of the two
    // functions, so neither lowers the other's counter.
    if (usSessionId > CFG_SSN_LAST_BUILT_IN)
        return CFG_IgnoreSessionDeletion(usSessionId);
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    DestroyEdits(*pstSession, pstLocal);
    // Lowered only after the session was found; a call for a missing session leaves the count as
    // it is.
    LowerSessionCount(pstLocal->ResvSsnCounter);
    return EndSession(*pstSession, pstLocal);
}

uint32_t CFG_AllocSysResvSessionID(uint8_t ucTransKind, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiConfigID,
                                   uint32_t uiParallelFactor, uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal)
{
    *pusSessionId = CFG_SESSION_NONE;
    uint16_t usSessionId = CFG_SESSION_NONE;
    // Only during a device restore does the parallel factor choose the session. Otherwise the
    // factor is ignored and the first idle session is taken, with the mutex check switched off by
    // the 0.
    uint32_t uiRet =
        pstLocal->CompState == CFG_COMP_STATE_DEVICE_RESTORE
            ? CFG_GetIdleSysResvSessionIDByParallelFactor(uiLrID, uiVrID, uiParallelFactor, &usSessionId, pstLocal)
            : CFG_GetIdleSysResvSessionIDByNormal(uiLrID, uiVrID, 0, &usSessionId, pstLocal);
    if (uiRet == CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED)
        return uiRet; // all are busy: nothing to report
    if (uiRet)
        return Fail(uiRet, "GetIdleSession");
    const char *szItem = nullptr;
    if ((uiRet = PrepareLoan(usSessionId, ucTransKind, uiConfigID, &szItem, pstLocal))) {
        // Takes the loan back whichever step failed: the first call frees the session, the second
        // removes the VR that Bind wrote. The identifier was kept in a local until now, so the
        // caller still sees CFG_SESSION_NONE.
        CFG_UpdateTransFlag(usSessionId, 0, pstLocal);
        CFG_SetSysResvSsnVr(usSessionId, 0, pstLocal);
        return Fail(uiRet, szItem);
    }
    *pusSessionId = usSessionId;
    return CFG_OK;
}

// Takes the lowest idle session of 2 and 3: if 2 is in use and 3 is not, it takes 3. A non-zero
// uiCheckMutex also demands that no parallel loan is running.
uint32_t CFG_GetIdleSysResvSessionIDByNormal(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiCheckMutex,
                                             uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstIdle = nullptr;
    for (uint16_t usId = CFG_SYSRESV_LENT_FIRST; usId <= 3 && !pstIdle; ++usId) {
        CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usId);
        if (pstSession && !IsInUse(*pstSession))
            pstIdle = pstSession;
    }
    if (!pstIdle) {
        CFG_DEBUG("CFG_SESSION_MNG getIdleSsn failed for VR %d\r\n", uiVrID);
        return CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED;
    }
    // Asked before Bind, so a refusal leaves the idle session untouched.
    if (uiCheckMutex && CFG_IsSysResvSessionParallelMutex(uiLrID, uiVrID, pstIdle->usSsnId, 0, pstLocal))
        return CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED;
    Bind(*pstIdle, uiVrID, pusSessionId);
    CFG_DEBUG("CFG_SESSION_MNG getIdleSsn %d for VR %d, \r\n", *pusSessionId, uiVrID);
    return CFG_OK;
}

// Ties a factor to one session and does not look for another when that one is busy. Work with
// equal factors thus runs one after the other as long as the number of lanes stays the same.
uint32_t CFG_GetIdleSysResvSessionIDByParallelFactor(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiParallelFactor,
                                                     uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Without a factor, or with a single ECM, there is nothing to spread, so the plain search
    // serves; the 1 makes it respect parallel loans still running.
    if (uiParallelFactor == CFG_PARALLEL_FACTOR_NONE || g_uiEcmRunningNum == 1)
        return CFG_GetIdleSysResvSessionIDByNormal(uiLrID, uiVrID, 1, pusSessionId, pstLocal);
    const uint32_t uiLanes = g_uiEcmRunningNum >= 2 ? 2 : 1;
    // With two or more ECMs, factor 5 gives 5 % 2 + 2 = session 3 and factor 4 gives session 2.
    // With g_uiEcmRunningNum 0 there is one lane, and every factor gives session 2.
    const auto usId = static_cast<uint16_t>(uiParallelFactor % uiLanes + CFG_SYSRESV_LENT_FIRST);
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usId);
    if (!pstSession) {
        CFG_DEBUG("CFG_GetIdleSysResvSessionIDByParallelFactor Session %u is null\r\n", usId);
        return CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED;
    }
    if (IsInUse(*pstSession)) {
        CFG_DEBUG("CFG_GetIdleSysResvSessionIDByParallelFactor Session %u not idle %u\r\n", usId,
                  pstSession->ucTransType);
        return CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED;
    }
    if (CFG_IsSysResvSessionParallelMutex(uiLrID, uiVrID, usId, 1, pstLocal))
        return CFG_ERR_ALLOC_DEFAULT_SESSION_FAILED;
    Bind(*pstSession, uiVrID, pusSessionId);
    // CFG_IsSysResvSessionParallelMutex reads this mark to tell parallel loans from plain ones.
    pstSession->uiSsnFlags |= CFG_SSNFLAG_PARALLEL;
    CFG_DEBUG("CFG_GetIdleSysResvSessionIDByParallelFactor Session %u\r\n", usId);
    return CFG_OK;
}

// Parallel and plain loans exclude each other, whatever their LR and VR. If session 2 is in use
// with the parallel mark, a plain request for 3 conflicts, while a parallel request for 3 does
// not.
bool CFG_IsSysResvSessionParallelMutex(uint32_t, uint32_t, uint16_t usExceptSessionId, uint32_t uiParallel,
                                       CFG_LOCAL_DATA *pstLocal)
{
    return AnyLendable(pstLocal, [=](const CFG_SESSION_CB &stSession) {
        const bool bLentParallel = stSession.uiSsnFlags & CFG_SSNFLAG_PARALLEL;
        return stSession.usSsnId != usExceptSessionId && IsInUse(stSession) && bLentParallel != (uiParallel != 0);
    });
}

// A loan to any VR makes this false, since LR and VR are not looked at.
bool CFG_IsSysResvSessionAllIdle(uint32_t, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    return !AnyLendable(pstLocal, IsInUse);
}

uint32_t CFG_GetSysResvSsnListByOrder(uint16_t **ppusList, uint16_t *pusCount, CFG_LOCAL_DATA *pstLocal)
{
    auto *pusList = NewBlock<uint16_t>(pstLocal, CFG_SSN_RESERVED_LIMIT);
    if (!pusList)
        return Fail(CFG_ERR_MALLOC_FAILED, "ResvSsnList");
    uint16_t usCount = 0;
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        // Relies on the reserved sessions coming first in the walk. The bound on the identifier
        // also keeps usCount within the block, which has CFG_SSN_RESERVED_LIMIT places.
        if (!CFG_IsSysResvSession(&stSession) || stSession.usSsnId >= CFG_SSN_RESERVED_LIMIT)
            break;
        pusList[usCount++] = stSession.usSsnId;
    }
    *ppusList = pusList;
    *pusCount = usCount;
    return CFG_OK;
}

// Unlike a reserved session, a temporary one gets its identifier from CFG_CreateSessionIns,
// belongs to the given agent process and starts IDLE, without a transaction.
uint32_t CFG_CreateSysTempSession(uint32_t uiAgentPid, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                  uint16_t *pusSessionId)
{
    if (!pstLocal || !pusSessionId)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateSysTempSession");
    CFG_SESSION_CREATE_BLOCK stCreate{};
    if (uint32_t uiRet = FillCreateBlock(stCreate, uiLrID, uiVrID, CFG_SYSTEMP_USER))
        return Fail(uiRet, "CopyUserName");
    if (pstLocal->SysTempSsnCounter >= pstLocal->MaxCommSsnNum)
        RecycleDeleting(pstLocal);
    // Tested again because recycling may have helped: at a limit of 10, a counter brought down
    // from 10 to 9 passes here.
    if (pstLocal->SysTempSsnCounter >= pstLocal->MaxCommSsnNum) {
        CMF_DiagLogReportFailure(pstLocal->ThisCid ? pstLocal->ThisCid : uint32_t{PLT_TYPE_CFG},
                                 CFG_ERR_OVER_MAX_SESSION,
                                 "System temp session reached max, alloc wrong.(hAgentPID=0x%x)", uiAgentPid);
        return Fail(CFG_ERR_OVER_MAX_SESSION, "NoTempSsn");
    }
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_CreateSessionIns(uiAgentPid, CFG_SSN_TYPE_TEMPORARY, &stCreate, pstLocal, &usSessionId))
        return Fail(uiRet, "CreateSession");
    // Raised before the state is set, so that the deletion on failure finds this session counted.
    ++pstLocal->SysTempSsnCounter;
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_IDLE, pstLocal)) {
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return Fail(uiRet, "UpdateSession");
    }
    *pusSessionId = usSessionId;
    return CFG_OK;
}

uint32_t CFG_DeleteSysTempSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Done before the identifier is tested, so it also happens for built-in sessions, whose
    // deletion is then ignored.
    ForgetScriptSession(usSessionId, pstLocal);
    if (usSessionId <= CFG_SSN_LAST_BUILT_IN)
        return CFG_IgnoreSessionDeletion(usSessionId);
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    DestroyEdits(*pstSession, pstLocal);
    CFG_ECMSLT_DeleteSession(usSessionId, 1, pstLocal);
    LowerSessionCount(pstLocal->SysTempSsnCounter);
    return EndSession(*pstSession, pstLocal);
}

// Looks the session up only to learn its kind, so it has to be called while the record still
// exists. Other kinds are left alone with CFG_OK, and a failure to reach the standby does not show
// in the result.
uint32_t CFG_DeleteBackupSysTempSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession.");
    if (CFG_IsSysTempSession(pstSession))
        CFG_BackupSessionDeletion(usSessionId, "MasterBakDelSession.", pstLocal);
    return CFG_OK;
}

void CFG_BackupSessionDeletion(uint16_t usSessionId, const char *szFailure, CFG_LOCAL_DATA *pstLocal)
{
    // A failure goes no further than this log line, where the code stands directly before the
    // text, as in "5MasterBakDelSession." for code 5.
    if (uint32_t uiRet = TellStandby(CFG_BAKEVT_DELETE_SESSION, CFG_BakHandle(usSessionId), pstLocal, usSessionId))
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, szFailure);
}

// Every step runs even if an earlier one failed. A failure to clear the flag is only reported; the
// return value is that of resetting the VR.
uint32_t ReturnReservedSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_UpdateTransFlag(usSessionId, 0, pstLocal), "UpdateTrans");
    uint32_t uiRet = CFG_SetSysResvSsnVr(usSessionId, 0, pstLocal);
    if (uiRet)
        Fail(uiRet, "SetSysResv");
    CFG_SetUsrCfgChgFlag(usSessionId, 0, pstLocal);
    CFG_ResetSysRescSession4InnerConfig(usSessionId, pstLocal);
    CFG_SetCkpSaveFlag(usSessionId, 0);
    return uiRet;
}

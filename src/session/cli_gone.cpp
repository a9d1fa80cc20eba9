#include "session/cli_gone.h"

#include "debug/trace/mass_log.h"
#include "file/operation/operation_row.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/app_context.h"
#include "frame/queue/queue_inspection.h"
#include "frame/state/local_data.h"
#include "platform/log/box.h"
#include "session/app_trans.h"
#include "session/end_session.h"
#include "session/session.h"

namespace
{

// The two jobs that name the command line's session in a handle of the virtual system.
struct Job {
    const char *szName;
    uint16_t usCliSession, usWorker;
    uint32_t uiWorkTrans;
};

bool IsOfThisSession(const Job &stJob, const CFG_SESSION_CB &stSession, const CFG_LOCAL_DATA *pstLocal)
{
    if (stJob.usCliSession != stSession.usSsnId) {
        CFG_DEBUG("%s on cli unavailable vs %u, sessionid 0x%x, cli sessionid 0x%x.", stJob.szName, stSession.uiVrId,
                  stSession.usSsnId, stJob.usCliSession);
        return false;
    }
    CMF_Diag(pstLocal->ThisCid, CFG_INFO_CLI_UNAVAILABLE,
             "%s on cli unavailable vs %u, sessionid 0x%x, usWorksession 0x%x, uiWorkTrans 0x%x.", stJob.szName,
             stSession.uiVrId, stSession.usSsnId, stJob.usWorker, stJob.uiWorkTrans);
    return true;
}

// The step that waits for the command line ends, and its job goes on from there.
uint32_t EndStep(const char *szName, const CFG_APP_TRANS_CTX &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("%s on cli unavailable uiSubTransId 0x%x, usAppTransType %u.", szName, stTrans.uiSubTransId,
              stTrans.usAppTransType);
    CFG_SUB_TRANS_CTX *pstStep = nullptr;
    if (uint32_t uiRet = CFG_GetSubTransMsgContextByTransId(stTrans.uiSubTransId, &pstStep, pstLocal))
        return Fail(uiRet, "GetSubTrans");
    CFG_DEBUG("%s on cli unavailable uiSubTransId 0x%x, usSubTransType 0x%x.", szName, stTrans.uiSubTransId,
              pstStep->usSubTransType);
    return Report(CFG_SubTransSchduler(pstStep, CFG_SUB_EVT_FINISH, CFG_INFO_CLI_UNAVAILABLE, nullptr, pstLocal),
                  "SubTrans");
}

void NoHandle(const char *szName, const CFG_SESSION_CB &stSession)
{
    CFG_DEBUG("%s on cli unavailable vs %u, sessionid 0x%x handle is null.", szName, stSession.uiVrId,
              stSession.usSsnId);
}

} // namespace

uint32_t CFG_ProcOnCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstSession->usSsnId;
    // A job that ends may take the session with it.
    const auto StillThere = [=] { return DEP_GetSessionCB(usSessionId) == pstSession; };
    if (DEP_SessionIsRollback(usSessionId)) {
        CFG_DEBUG("Rollback config cli unavailable sessionid 0x%x.", usSessionId);
        if (uint32_t uiRet = CFG_RollbackOnCliUnavail(pstSession, pstLocal))
            return Fail(uiRet, "Rollback");
    }
    if (DEP_SessionIsClearPartCfg(usSessionId)) {
        CFG_DEBUG("Clear config cli unavailable sessionid 0x%x.", usSessionId);
        if (uint32_t uiRet = CFG_ClearPartCfgOnCliUnavail(pstSession, pstLocal))
            return Fail(uiRet, "ClearPartCfg");
    }
    if (StillThere() && pstSession->uiType == CFG_SSN_KIND_NET2RUN) {
        CFG_DEBUG("QVCM net2running cli unavailable sessionid 0x%x.", usSessionId);
        if (uint32_t uiRet = CFG_QVCMOnCliUnavail(pstSession, pstLocal))
            return Fail(uiRet, "QVCM");
    }
    if (StillThere() && CFG_IsActBlockDelSessionInWaitQue4Session(usSessionId, pstLocal)) {
        CFG_DEBUG("Action block cli unavailable sessionid 0x%x.", usSessionId);
        if (uint32_t uiRet = CFG_NotifyMultiEcmDeleteSession(usSessionId, nullptr, pstLocal))
            return Fail(uiRet, "NotifyEcm");
    }
    return CFG_OK;
}

uint32_t CFG_RollbackOnCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    constexpr char NAME[] = "Rollback";
    const CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(pstSession->uiVrId, pstLocal);
    if (!pstHandle) {
        NoHandle(NAME, *pstSession);
        return CFG_OK;
    }
    const Job stJob{NAME, pstHandle->TempSessionForCli, pstHandle->Worksession, pstHandle->WorkTrans};
    if (!IsOfThisSession(stJob, *pstSession, pstLocal))
        return CFG_OK;
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    if (uint32_t uiRet = CFG_GetAppTransByAppTransType(stJob.usWorker, CFG_APP_TRANS_ROLLBACK, &pstTrans, pstLocal))
        return Fail(uiRet, "GetAppTrans");
    return EndStep(NAME, *pstTrans, pstLocal);
}

uint32_t CFG_ClearPartCfgOnCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    constexpr char NAME[] = "Clear config";
    const CFG_CLEAR_PART_CB *pstHandle = CFG_GetCurClearPartHandle(pstSession->uiVrId, pstLocal);
    if (!pstHandle) {
        NoHandle(NAME, *pstSession);
        return CFG_OK;
    }
    const Job stJob{NAME, pstHandle->usCliSession, pstHandle->usWorksession, pstHandle->uiWorkTrans};
    if (!IsOfThisSession(stJob, *pstSession, pstLocal))
        return CFG_OK;
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    if (uint32_t uiRet = CFG_GetAppTransMsgContext(stJob.usWorker, stJob.uiWorkTrans, &pstTrans, pstLocal))
        return Fail(uiRet, "GetAppTrans");
    return EndStep(NAME, *pstTrans, pstLocal);
}

uint32_t CFG_QVCMOnCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
    if (!pstQvcm) {
        CFG_DEBUG("QVCM net2running on cli unavailable vs %u, sessionid 0x%x CB is null.", pstSession->uiVrId,
                  pstSession->usSsnId);
        return CFG_OK;
    }
    CMF_Diag(pstLocal->ThisCid, CFG_INFO_CLI_UNAVAILABLE, "QVCM net2running on cli unavailable vs %u, sessionid 0x%x.",
             pstSession->uiVrId, pstSession->usSsnId);
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    if (uint32_t uiRet = CFG_GetAppTransMsgContext(pstQvcm->usAppSessionId, pstQvcm->uiAppTransId, &pstTrans, pstLocal))
        return Fail(uiRet, "GetAppTrans");
    return EndStep("QVCM net2running", *pstTrans, pstLocal);
}

uint32_t CFG_BuildrunRestoreCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Buildrun restore cli unavailable comp state %u.\r\n", pstLocal->CompState);
    // Up to that state the board itself is starting.
    return Report(pstLocal->CompState > CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT_SMALLSYS
                      ? CFG_BuildrunRestoreCliUnavailVsStart(pstSession, pstLocal)
                      : CFG_BuildrunRestoreCliUnavailLsStart(pstSession, pstLocal),
                  "BuildrunRestore");
}

uint32_t EndVsRestoresWithoutCli(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLastRet = CFG_OK;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (CFG_SESSION_CB *pstSession = stVrCb.pstRestoreEnv ? DEP_GetSessionCB(stVrCb.VsRestoreSession) : nullptr)
            if (uint32_t uiRet = CFG_BuildrunRestoreCliUnavail(pstSession, pstLocal))
                uiLastRet = uiRet;
    return uiLastRet;
}

uint32_t CFG_BuildrunRestoreCliUnavailVsStart(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Buildrun restore cli unavailable vs start.\r\n");
    CMF_Diag(pstLocal->ThisCid, CFG_INFO_CLI_UNAVAILABLE, "Vs %u buildrun restore on cli unavailable sessinid 0x%x.",
             pstSession->uiVrId, pstSession->usSsnId);
    return CFG_BuildrunRestoreEndForVs(pstSession->uiLrId, pstSession->uiVrId, CFG_INFO_CLI_UNAVAILABLE, pstLocal);
}

uint32_t CFG_BuildrunRestoreCliUnavailLsStart(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Buildrun restore cli unavailable ls start.\r\n");
    char szText[512];
    snprintf(szText, sizeof(szText),
             "BUILDRUN_RESTORE_CLI_UNAVAIL(SessionId: 0x%x, VrID: %u, CompState: %u, CliPid: 0x%x)",
             pstSession->usSsnId, pstSession->uiVrId, pstLocal->CompState, pstLocal->CliPid);
    const uint32_t uiCid = pstLocal->ThisCid;
    SSP_DiagLog(uiCid, CFG_LOG_COMP_MSG, "%u%s", CFG_INFO_CLI_UNAVAILABLE, szText);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, 0, CFG_INFO_CLI_UNAVAILABLE, "%s", szText);
    constexpr uint32_t RECORDS[] = {0, 19, 20, 56};
    CMF_WriteDebugInfoToBox(CFG_INFO_CLI_UNAVAILABLE, std::size(RECORDS), RECORDS);
    SSP_DiagLog(uiCid, CFG_LOG_COMP_MSG, "%u%s", 0, szText);
    SSP_WriteStdBuff("[L:%u][MID:0x%02x][WARNING]buildrun restore cli unavailable\n", pstLocal->LocID, uiCid);
    // Without its configuration the board can't come up.
    return Report(HAF_ReportSelfFailureWithLog(uiCid, 3, 0, szText), "ReportSelf");
}

uint32_t CFG_BuildrunRestoreEndForVs(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_BuildrunRestoreEndForVs, VsID = %u, RetCode = 0x%08x \r\n ", uiVrID, uiResult);
    DEP_VsRestoreCounterSet(uiLrID, uiVrID, 0);
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb || !pstVrCb->pstRestoreEnv)
        return CFG_OK;
    for (CFG_SUB_TRANS_CTX &stStep : ListOf<CFG_SUB_TRANS_CTX>(pstLocal->stSubTransList)) {
        if (stStep.pvPrivate != pstVrCb->pstRestoreEnv)
            continue;
        return Report(CFG_SubTransSchduler(&stStep, CFG_SUB_EVT_FINISH, uiResult, nullptr, pstLocal), "SubTrans");
    }
    return CFG_OK;
}

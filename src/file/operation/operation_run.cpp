#include "file/operation/operation_run.h"

#include "file/inner_transaction.h"
#include "file/operation/fetched_file.h"
#include "file/operation/operation_file.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_step.h"
#include "file/save/save_prohibition.h"
#include "file/server/backup_server.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"
#include "platform/depository/configuration_file.h"
#include "platform/system/protected_file.h"
#include "query/dispatch.h"
#include "session/app_trans.h"
#include "session/cli_gone.h"
#include "session/lock/startup_lock.h"

namespace
{

constexpr uint32_t END_TRAP = 1;

uint32_t Finish(void *pvQvcm, void *pvLocal)
{
    return CFG_UpdateOptSubStatus(static_cast<CFG_QVCM_CB *>(pvQvcm), CFG_QVCM_STEP_FINISHED,
                                  static_cast<CFG_LOCAL_DATA *>(pvLocal));
}

// A save gives the startup file back itself, but one that was never admitted cannot.
void EndRefusedSave(const CFG_QVCM_CB &stQvcm, CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (stQvcm.stEntry.Type == CFG_QVCM_RUN2STARTUP &&
        CFG_WhoLockStartupFile(stQvcm.uiLrID, stQvcm.uiVrID, pstLocal, &pstLock) == CFG_OK &&
        pstLock->uiOperation == CFG_STARTUP_OPER_RUN2STARTUP)
        CFG_ResetStartupLockStatus(stQvcm.uiLrID, stQvcm.uiVrID, pstLock->usOperSsnID, pstLocal);
}

// Null when its virtual system has been deleted; one of the same number may have another operation.
CFG_QVCM_CB *BlockOf(const CFG_APP_TRANS_CTX &stContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(stContext.uiLrId, stContext.uiVrId, pstLocal);
    return pstQvcm && pstQvcm->uiAppTransId == stContext.uiAppTransId ? pstQvcm : nullptr;
}

bool IsAnyRunning(const CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (IsRunning(stVrCb.stQvcm))
            return true;
    return false;
}

void Tell(const CFG_QVCM_CB &stQvcm, const CFG_QVCM_RSLT_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_QVCFG_OPT_RESULT stResult = stRec.stResult;
    if (stQvcm.stEntry.EndTrap == END_TRAP)
        CFG_QvCfgOptCompletion_Trap(stQvcm.uiVrID, &stResult, pstLocal);
    CFG_UserLog_QvCfgOptCompletion(stQvcm.uiVrID, stResult.uiType, stResult.uiElapsed, stResult.uiState,
                                   stResult.uiEndTime, pstLocal);
}

} // namespace

// ---- The steps of each type ----------------------------------------------------------------------

constexpr uint16_t START = CFG_QVCM_EVT_START, OVER = CFG_QVCM_EVT_STEP_OVER;

const CFG_FSM_ROW g_astQvCfgOptRun2StartupSubFsm[3] = {
    {CFG_QVCM_STEP_STARTED, START, CFG_QVOPT_Run2StartExecStart},
    {CFG_QVCM_STEP_SAVE, OVER, CFG_QVOPT_Run2StartSaveOver},
    {CFG_FSM_END, 0, nullptr},
};

const CFG_FSM_ROW g_astQvCfgOptRun2NetSubFsm[5] = {
    {CFG_QVCM_STEP_STARTED, START, CFG_QVOPT_Run2NetExecStart},
    {CFG_QVCM_STEP_SAVE, OVER, CFG_QVOPT_Run2NetSaveOver},
    {CFG_QVCM_STEP_TRANSFER, OVER, CFG_QVOPT_Run2NetTransOver},
    {CFG_QVCM_STEP_ZFTP_WAIT, OVER, CFG_QVOPT_Run2NetTransOver},
    {CFG_FSM_END, 0, nullptr},
};

const CFG_FSM_ROW g_astQvCfgOptNet2RunSubFsm[4] = {
    {CFG_QVCM_STEP_STARTED, START, CFG_QVOPT_Net2RunExecStart},
    {CFG_QVCM_STEP_TRANSFER, OVER, CFG_QVOPT_Net2RunTransOver},
    {CFG_QVCM_STEP_CLI_BATCH, OVER, CFG_QVOPT_Net2RunBatchOver},
    {CFG_FSM_END, 0, nullptr},
};

const CFG_FSM_ROW g_astQvCfgOptNet2StartupSubFsm[5] = {
    {CFG_QVCM_STEP_STARTED, START, CFG_QVOPT_Net2StartExecStart},
    {CFG_QVCM_STEP_TRANSFER, OVER, CFG_QVOPT_Net2StartTransOver},
    {CFG_QVCM_STEP_ZFTP_WAIT, OVER, CFG_QVOPT_Net2StartTransOver},
    {CFG_QVCM_STEP_SET_STARTUP, OVER, CFG_QVOPT_Net2StartSetStartupOver},
    {CFG_FSM_END, 0, nullptr},
};

const CFG_FSM_ROW g_astQvCfgOptStartup2NetSubFsm[3] = {
    {CFG_QVCM_STEP_STARTED, START, CFG_QVOPT_Start2NetExecStart},
    {CFG_QVCM_STEP_TRANSFER, OVER, CFG_QVOPT_Start2NetTransOver},
    {CFG_FSM_END, 0, nullptr},
};

const CFG_FSM_ROW *CFG_GetQvCfgOptSubFsm(uint32_t uiKey, CFG_LOCAL_DATA *)
{
    switch (uiKey) {
    case CFG_QVCM_RUN2STARTUP:
        return g_astQvCfgOptRun2StartupSubFsm;
    case CFG_QVCM_RUN2NET:
        return g_astQvCfgOptRun2NetSubFsm;
    case CFG_QVCM_NET2RUN:
        return g_astQvCfgOptNet2RunSubFsm;
    case CFG_QVCM_NET2STARTUP:
        return g_astQvCfgOptNet2StartupSubFsm;
    case CFG_QVCM_STARTUP2NET:
        return g_astQvCfgOptStartup2NetSubFsm;
    case CFG_QVCM_NET2STARTUP + CFG_QVCM_END_KEY:
        return g_astQvCfgOptNet2StartupEndFsm;
    default:
        return nullptr;
    }
}

bool IsRunning(const CFG_QVCM_CB &stQvcm)
{
    return stQvcm.usOptSubStatus != CFG_QVCM_STEP_NONE && stQvcm.usOptSubStatus != CFG_QVCM_STEP_FINISHED;
}

void DropStationFile(const CFG_QVCM_CB &stQvcm, uint32_t uiStep)
{
    char szPath[CFG_PATH_LEN] = "";
    const bool bSent = uiStep == CFG_QVCM_STEP_FINISHED && stQvcm.stEntry.Type == CFG_QVCM_RUN2NET;
    if (stQvcm.stEntry.Protocol == CFG_TRANSFER_ZFTP && (bSent || uiStep == CFG_QVCM_STEP_ZFTP_WAIT) &&
        MakeStationPath(stQvcm.stEntry.FileName, szPath) == CFG_OK)
        PLT_RemoveFile(szPath);
}

bool IsAtLastStep(const CFG_APP_TRANS_CTX &stContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_QVCM_CB *pstQvcm = BlockOf(stContext, pstLocal);
    if (!pstQvcm)
        return false;
    const uint32_t uiType = pstQvcm->stEntry.Type;
    switch (pstQvcm->usOptSubStatus) {
    case CFG_QVCM_STEP_SAVE:
        return uiType == CFG_QVCM_RUN2STARTUP;
    case CFG_QVCM_STEP_TRANSFER:
    case CFG_QVCM_STEP_ZFTP_WAIT:
        return uiType == CFG_QVCM_RUN2NET || uiType == CFG_QVCM_STARTUP2NET;
    default:
        return pstQvcm->usOptSubStatus != CFG_QVCM_STEP_STARTED;
    }
}

uint32_t CFG_QVOPT_Run2StartSaveOver(void *pvQvcm, void *, void *pvLocal)
{
    return Finish(pvQvcm, pvLocal);
}

uint32_t CFG_QVOPT_Run2NetTransOver(void *pvQvcm, void *, void *pvLocal)
{
    return Finish(pvQvcm, pvLocal);
}

uint32_t CFG_QVOPT_Net2RunBatchOver(void *pvQvcm, void *, void *pvLocal)
{
    return Finish(pvQvcm, pvLocal);
}

uint32_t CFG_QVOPT_Start2NetTransOver(void *pvQvcm, void *, void *pvLocal)
{
    return Finish(pvQvcm, pvLocal);
}

// ---- Start and end -------------------------------------------------------------------------------

uint32_t CFG_QVCM_QvOperateExecStart(CFG_QVCM_CB *pstQvcm, uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQvcm || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateExecStart");
    if (pstQvcm->stEntry.Index != uiIndex)
        return Fail(CFG_ERR_PARA_INVALID, "iOptTblIndex");
    if (uint32_t uiRet = CFG_StartQvOptExecMtnTrans(pstQvcm, &uiIndex, pstLocal))
        return Fail(uiRet, "QvOptExecMtnTrans");
    if (uint32_t uiRet =
            CFG_QVCM_QvCfgOptRsltAddRow(pstQvcm, uiIndex, pstQvcm->stEntry.Type, CFG_QVCM_STATE_ACTIVE, pstLocal)) {
        CFG_TerminateSubTrans(pstQvcm->uiSubTransId, uiRet, pstLocal);
        return Fail(uiRet, "OptRsltAddRow");
    }
    return CFG_UpdateOptSubStatus(pstQvcm, CFG_QVCM_STEP_STARTED, pstLocal);
}

uint32_t CFG_QVCM_QvCfgOperateExecOver(CFG_APP_TRANS_CTX *pstContext, uint32_t uiRet, DMS_MSG **ppstRsp,
                                       CFG_LOCAL_DATA *pstLocal)
{
    CFG_QVCM_CB *pstQvcm = BlockOf(*pstContext, pstLocal);
    // Only a remark: the file had no integrity code, and is set all the same.
    if (pstQvcm && pstQvcm->usOptSubStatus == CFG_QVCM_STEP_SET_STARTUP && uiRet == DEP_HMAC_NONE)
        return CFG_QvCfgOperExecFsmHandle(pstContext, CFG_QVCM_EVT_STEP_OVER, pstLocal);
    if (pstQvcm)
        CFG_QVCM_QvOptExecEnd(pstQvcm, uiRet, ppstRsp, pstLocal);
    Report(CFG_CreateAndSendActionFinalRspMsg(pstContext, uiRet, pstLocal), "ActionFinalRsp");
    CFG_DestoryAppTransMsgContext(pstContext, uiRet, pstLocal);
    return CFG_OK;
}

uint32_t CFG_QVCM_QvOptExecEnd(CFG_QVCM_CB *pstQvcm, uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQvcm || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "QvOptExecEnd");
    if (uiRet == CFG_INFO_CLI_UNAVAILABLE) {
        Fail(uiRet, "CliUnavail");
        CFG_DEBUG("[QVCM]finish on cli unavailable...");
    }
    CFG_ResetStartupLock4Net2Startup(pstQvcm, uiRet, pstLocal);
    EndRefusedSave(*pstQvcm, pstLocal);
    pstQvcm->usAppSessionId = CFG_SESSION_NONE;
    pstQvcm->uiAppTransId = CFG_QVCM_TRANS_NONE;
    const uint32_t uiStep = pstQvcm->usOptSubStatus;
    pstQvcm->usOptSubStatus = CFG_QVCM_STEP_FINISHED;
    const CFG_QVCM_RSLT_REC *pstRec = CFG_QVCM_UpdateCurRsltRec(pstQvcm, uiStep, uiRet, ppstRsp, pstLocal);
    if (pstRec)
        Tell(*pstQvcm, *pstRec, pstLocal);
    CFG_QVCM_DelTempFile(pstQvcm->uiLrID, pstQvcm->uiVrID, pstLocal);
    CFG_DeleteTmpZftpFileifError(pstQvcm, uiRet, uiStep, pstLocal);
    CFG_DeleteNet2StartupFileifError(pstQvcm, uiRet, uiStep, pstLocal);
    DropStationFile(*pstQvcm, uiStep);
    if (!IsAnyRunning(pstLocal)) // all domains have that folder in common
        CFG_DeleteTmpZftpDir(pstLocal);
    return pstRec ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "UpdateCurRslt");
}

void CFG_ResetStartupLock4Net2Startup(CFG_QVCM_CB *pstQvcm, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (uiRet == CFG_OK || pstQvcm->stEntry.Type != CFG_QVCM_NET2STARTUP)
        return;
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (uint32_t uiLockRet = CFG_WhoLockStartupFile(pstQvcm->uiLrID, pstQvcm->uiVrID, pstLocal, &pstLock)) {
        Fail(uiLockRet, "GetlockstartupFail");
        return;
    }
    if (pstLock->usOperSsnID == pstQvcm->usAppSessionId && pstLock->uiOperation == CFG_STARTUP_OPER_NET2STARTUP)
        pstLock->uiOperation = CFG_STARTUP_OPER_NONE;
    pstLock->usOperSsnID = CFG_SESSION_NONE;
}

#include "session/config_init_all.h"

#include <algorithm>

#include "backup/execute.h"
#include "backup/registry.h"
#include "commit/trial/testrun.h"
#include "file/inner_transaction.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/role/take_over_lock.h"
#include "ha/upgrade/script_lock.h"
#include "query/dispatch.h"
#include "restore/board_state.h"
#include "restore/delete_data.h"
#include "session/app_trans.h"
#include "session/lock/edit_lock.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t BACKUP_MS = 20000;
constexpr uint32_t NO_HANDLE = CFG_TRANS_NONE;
constexpr uint32_t KEEP_ALIVE_MS = 30000, STEP_MS = 240000;
constexpr uint16_t SUB_TRANS_INIT_ALL = 20;

constexpr uint32_t LOCKEVT_INIT_ALL = 0x00801F24;
constexpr uint32_t ERR_SAVE_LOCKED = 18;
constexpr uint32_t BUSY_BUILDRUN = 49;
constexpr uint32_t INFO_NO_SPACE = 4635;
constexpr uint32_t LOG_START = 0x08151091;

CFG_CONFIG_INIT_CTX &Init(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stSession.stConfigInit;
}

uint32_t FindRun(CFG_LOCAL_DATA *pstLocal, CFG_APP_TRANS_CTX **ppstCtx)
{
    uint32_t uiRet =
        CFG_GetAppTransMsgContext(Init(pstLocal).usCfgInitAllSsnId, Init(pstLocal).uiTransNo, ppstCtx, pstLocal);
    return uiRet ? Fail(uiRet, "GetAppTrans") : CFG_OK;
}

void Record(uint32_t uiResult, uint32_t uiNewState, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    CFG_RefreshConfigInitRslt(uiResult, uiNewState, &Init(pstLocal), uiInfoCode);
    CFG_MirrorConfigInit(pstLocal);
}

void StopTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = Init(pstLocal).stAllTimer;
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
}

void StartTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = Init(pstLocal).stAllTimer;
    stTimer.stPara = {.uiEvt = CFG_TIMER_CONFIG_INIT};
    Report(CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, KEEP_ALIVE_MS, &stTimer.stPara, 0, 0,
                             CFG_TIMER_LOOP, pstLocal),
           "InitAllTimer"); // the work goes on all the same
}

uint32_t FirstInfoCode(DMS_MSG **ppstRsp)
{
    const CFGI_INFOCODE_ITEM *pstItem = ppstRsp && *ppstRsp ? CMF_GetInfoCodeHandle(*ppstRsp, 0) : nullptr;
    return pstItem ? CMF_GetInfoCodeID(pstItem) : 0;
}

uint32_t LockForReboot(const CFG_APP_TRANS_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stReq{};
    uint32_t uiRet = CFG_SetLockEvent(stCtx.usAppSessionId, CFG_LOCK_EXCLUSIVE, LOCKEVT_INIT_ALL, &stReq, pstLocal);
    if (uiRet == CFG_OK) {
        stReq.IsReLock = 0;
        uiRet = CFG_Lock(stCtx.uiLrId, stCtx.uiVrId, &stReq, pstLocal);
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    Fail(uiRet, "CFG_Lock");
    if (uiRet == CFG_INFO_BUILDRUN_PATCH)
        CFG_AddSysBusyInfoCodeParas(pstLocal, BUSY_BUILDRUN);
    else
        CFG_AddSysLockInfoCodeParas(stCtx.uiLrId, stCtx.uiVrId, pstLocal);
    return CFG_ERR_SYSTEM_BUSY;
}

// A run that could not be started at all.
void EndUnstarted(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    CFG_UnLock(pstLocal->uiLrID, Init(pstLocal).uiVrId, pstCtx->usAppSessionId, CFG_UNLOCK_END, pstLocal);
    Record(uiResult, CFG_INITALL_FAILED, 0, pstLocal);
    CFG_CreateAndSendActionFinalRspMsg(pstCtx, uiResult, pstLocal);
    CFG_DestoryAppTransMsgContext(pstCtx, uiResult, pstLocal);
}

uint32_t EndRun(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    StopTimer(pstLocal);
    CFG_CreateAndSendRspWithInfocode(pstCtx, uiResult, uiInfoCode, pstLocal);
    CFG_DestoryAppTransMsgContext(pstCtx, uiResult, pstLocal);
    Init(pstLocal).usOwnerSsnId = Init(pstLocal).usCfgInitSsnId = CFG_SESSION_NONE;
    return CFG_OK;
}

// The data are gone, or partly: what runs becomes the startup file, so that the next start finds one.
uint32_t EndFailedReboot(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    Fail(uiResult, "CfgInitallFail");
    Record(uiResult, CFG_INITALL_FAILED, uiInfoCode, pstLocal);
    CFG_UnLock(pstCtx->uiLrId, pstCtx->uiVrId, pstCtx->usAppSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    CFG_TriggerSaveAfterDelDataFailed(pstCtx->uiLrId, pstCtx->uiVrId, pstLocal);
    return EndRun(pstCtx, uiResult, uiInfoCode, pstLocal);
}

bool IsRefusal(uint32_t uiResult)
{
    constexpr uint32_t REFUSALS[] = {
        ERR_SAVE_LOCKED, CFG_ERR_SYSTEM_BUSY,        CFG_ERR_RESERVEDD,      CFG_ERR_SYSTEM_LOCKED, CFG_ERR_IS_SAVE,
        CFG_ERR_IS_ISSU, CFG_ERR_IS_ON_BATCH_BACKUP, CFG_ERR_IS_LOCK_CONFIG, CFG_INFO_DELETING_DATA};
    return std::find(std::begin(REFUSALS), std::end(REFUSALS), uiResult) != std::end(REFUSALS);
}

} // namespace

uint32_t CFG_IsEnableToRunConfigInitAll(CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                        uint16_t usSessionId)
{
    if (pstLocal->DbmsState != CFG_PARTNER_DATA_READY)
        return CFG_ERR_RESERVEDD;
    if (CFG_IsDeleteConfigDataState(pstLocal))
        return CFG_INFO_DELETING_DATA;
    if (DEP_IsOnIssuState())
        return CFG_ERR_IS_ISSU;
    if (PDT_GetLockSaveCfgFlag && PDT_GetLockSaveCfgFlag())
        return ERR_SAVE_LOCKED;
    uint32_t uiSaving = 0;
    if (uint32_t uiRet = DEP_GetDoingSaveOpFlag(uiLrID, uiVrID, &uiSaving))
        return Fail(uiRet, "GetDoingSave");
    if (uiSaving)
        return CFG_ERR_IS_SAVE;
    if (IsBatchRunning(pstLocal->stBackupCb))
        return CFG_ERR_IS_ON_BATCH_BACKUP;
    const CFG_SCRIPT_LOCK &stScript = pstLocal->stScriptLock;
    if (stScript.usSsnId != CFG_SESSION_NONE && stScript.ucScriptLockType == CFG_SCRIPT_LOCK_SAVE)
        return CFG_ERR_IS_LOCK_CONFIG;
    uint32_t uiType = 0;
    if (uint32_t uiRet = DEP_SessionGetSsnTypeBySessId(usSessionId, &uiType))
        return Fail(uiRet, "GetSsnType");
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetVsTestrunHandle(uiVrID, pstLocal);
    if (pstTrial && pstTrial->enTestrunState == CFG_TESTRUN_RUNNING && (uiType & CFG_SSN_TYPE_KIND_MASK) == 0) {
        CFG_DEBUG("Warning, Session %u is testrun !\r\n", usSessionId);
        return CFG_ERR_IS_TESTRUN;
    }
    constexpr uint32_t ANYWHERE = UINT32_MAX;
    if ((uiType & CFG_SSN_TYPE_KIND_MASK) == 0 && IsTrialElsewhere(ANYWHERE, pstLocal)) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_TESTRUN);
        return CFG_ERR_SYSTEM_BUSY;
    }
    return CFG_OK;
}

uint32_t CFG_ActionConfigInitAllProc(CFG_APP_TRANS_CTX *pstCtx, DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    if (uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen))
        return Fail(uiRet, "GetRecData");
    CFG_INITALL_ACTION stAction{};
    if (!pvRec || uiLen < sizeof(stAction))
        return Fail(CFG_ERR_COMPMSG_INVALID, "GetRecData");
    memcpy(&stAction, pvRec, sizeof(stAction));
    const bool bReboot = stAction.clearMode == CFG_INITALL_REBOOT;
    if (bReboot && !MayReachVs(pstCtx->usAppSessionId, 0, pstLocal)) // the data of all virtual systems
        return Fail(CFG_ERR_PARA_INVALID, "InitAllVs");
    if (bReboot) {
        if (uint32_t uiRet = LockForReboot(*pstCtx, pstLocal))
            return uiRet;
    } else if (CFG_IsEditConfigLock(pstCtx->usAppSessionId, pstLocal)) {
        // The script that undoes everything would wait for the lock of the requester's own edits.
        CFG_LockPolicyEdit_ReleaseRes(pstCtx->usAppSessionId, pstLocal);
    }

    CFG_CONFIG_INIT_CTX &stInit = Init(pstLocal);
    stInit.uiVrId = pstCtx->uiVrId;
    stInit.usCfgInitAllSsnId = pstCtx->usAppSessionId;
    stInit.usCfgInitOption = stAction.usOption;
    stInit.uiTransNo = pstCtx->uiAppTransId;
    stInit.clearMode = bReboot ? CFG_INITALL_REBOOT : CFG_INITALL_ROLLBACK;
    stInit.uiStage = CFG_INITALL_STAGE_STARTED;
    stInit.usOwnerSsnId = stInit.usCfgInitSsnId = CFG_SESSION_NONE;
    stInit.uiState = CFG_INITALL_RUNNING;

    const uint32_t uiLrID = pstCtx->uiLrId, uiVrID = pstCtx->uiVrId;
    const uint16_t usSessionId = pstCtx->usAppSessionId;
    uint32_t uiBakTrans = CFG_TRANS_NONE;
    uint32_t uiRet =
        CFG_ExecBackupNew(0, CFG_BAKEVT_CONFIG_INIT, CFG_BakHandle(stInit.uiTransNo), BACKUP_MS, &uiBakTrans, pstLocal);
    if (uiRet != CFG_ERR_BAK_TYPE_NOT_REG && uiRet != CFG_ERR_IS_ON_BATCH_BACKUP)
        return CFG_OK; // the notify goes on with it, or has ended it already
    CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_END, pstLocal);
    return Fail(uiRet, "cfginitall");
}

uint32_t CFG_Bakevt_ConfigInitAllNotify(uint32_t uiStatus, uint32_t uiResult, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto uiTransNo = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvHandle));
    CFG_DEBUG("[cfg-init-all]backup notify Ret=0x%08x, TransID=0x%08x", uiResult, uiTransNo);
    CFG_DEBUG("[cfg-init-all]backup notify Local TransID=0x%08x", Init(pstLocal).uiTransNo);
    if (uiTransNo == NO_HANDLE)
        return CFG_OK;
    if (uiTransNo != Init(pstLocal).uiTransNo) {
        Note("CfgInitBakTrans", uiTransNo);
        return CFG_OK;
    }
    uint32_t uiOutcome = CFG_ERR_BASE;
    if (uiStatus == CFG_BAK_NOTIFY_FINISHED)
        uiOutcome = uiResult;
    else if (uiStatus == CFG_BAK_NOTIFY_STANDBY_GONE)
        uiOutcome = CFG_OK;
    return CFG_ActionConfigInitAllAfterRunningBackup(uiOutcome, pstLocal);
}

uint32_t CFG_ActionConfigInitAllAfterRunningBackup(uint32_t uiOutcome, CFG_LOCAL_DATA *pstLocal)
{
    CFG_APP_TRANS_CTX *pstCtx = nullptr;
    if (uint32_t uiRet = FindRun(pstLocal, &pstCtx))
        return uiRet;
    if (uiOutcome == CFG_OK)
        uiOutcome = CFG_ConfigInitAllSch(pstCtx, pstLocal);
    if (uiOutcome)
        EndUnstarted(pstCtx, uiOutcome, pstLocal);
    else
        StartTimer(pstLocal);
    return uiOutcome;
}

uint32_t CFG_ConfigInitAllSch(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AppTransSchduler(pstCtx->usAppSessionId, pstCtx->uiAppTransId, CFG_APP_EVT_START, CFG_OK, nullptr,
                                pstLocal);
}

uint32_t CFG_ConfigInitAllStart(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    const bool bReboot = Init(pstLocal).clearMode == CFG_INITALL_REBOOT;
    SSP_DiagLog(pstLocal->ThisCid, LOG_START, "%s", bReboot ? "reboot" : "rollback");
    if (uint32_t uiRet =
            bReboot ? CFG_DelConfigDataProcessTrigger(pstCtx, pstLocal) : CFG_ConfigInitByUndoProcess(pstCtx, pstLocal))
        return uiRet;
    Init(pstLocal).uiStage = CFG_INITALL_STAGE_SENT;
    return CFG_OK;
}

uint32_t CFG_ConfigInitByUndoProcess(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_INIT_CTX &stInit = Init(pstLocal);
    const uint16_t ausRec[] = {stInit.usCfgInitAllSsnId, stInit.usCfgInitOption};
    return CFG_StartInnerStep(pstCtx, SUB_TRANS_INIT_ALL, STEP_MS,
                              {CFG_ATOM_DELETE, CFG_CLASS_UNDO_OR_REBOOT, ausRec, sizeof(ausRec), 2, stInit.uiVrId},
                              pstLocal);
}

uint32_t CFG_DelConfigDataProcessTrigger(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t REC[] = {0, 2, 0, 14};
    return CFG_StartInnerStep(
        pstCtx, SUB_TRANS_INIT_ALL, STEP_MS,
        {CFG_ATOM_ACTION, CFG_ACTION_DELETE_CONFIG_DATA, REC, sizeof(REC), 4, Init(pstLocal).uiVrId}, pstLocal);
}

uint32_t CFG_ConfigInitStartSubTrans4ScriptReboot(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t REC[] = {0, 3};
    return CFG_StartInnerStep(pstCtx, SUB_TRANS_INIT_ALL, STEP_MS,
                              {CFG_ATOM_ACTION, CFG_CLASS_UNDO_OR_REBOOT, REC, sizeof(REC), 2, Init(pstLocal).uiVrId},
                              pstLocal);
}

uint32_t CFG_ConfigInitAllFinish(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal)
{
    return Init(pstLocal).clearMode == CFG_INITALL_REBOOT
               ? CFG_ConfigInitAllFinish4Reboot(pstCtx, uiResult, ppstRsp, pstLocal)
               : CFG_ConfigInitAllFinish4Undo(pstCtx, uiResult, ppstRsp, pstLocal);
}

uint32_t CFG_ConfigInitAllFinish4Undo(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, DMS_MSG **ppstRsp,
                                      CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiInfoCode = FirstInfoCode(ppstRsp);
    if (uiResult)
        Fail(uiResult, "cfg-Init-all undo Fail");
    Record(uiResult, uiResult ? CFG_INITALL_FAILED : CFG_INITALL_DONE, uiInfoCode, pstLocal);
    return EndRun(pstCtx, uiResult, uiInfoCode, pstLocal);
}

uint32_t CFG_ConfigInitAllFinish4Reboot(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, DMS_MSG **ppstRsp,
                                        CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiStage = Init(pstLocal).uiStage;
    const uint32_t uiInfoCode = FirstInfoCode(ppstRsp);
    if (uiStage == CFG_INITALL_STAGE_SENT) {
        CFG_DEBUG("[cfg-init-all]DcnDelConfigOver result=0x%08x", uiResult);
        if (uiResult == CFG_OK && (uiResult = CFG_ConfigInitStartSubTrans4ScriptReboot(pstCtx, pstLocal)) == CFG_OK) {
            CFG_DEBUG("[cfg-init-all]SendScriptReboot Success");
            uiStage = CFG_INITALL_STAGE_REBOOT_SENT;
            return CFG_OK;
        }
        CFG_DEBUG("[cfg-init-all]SendScriptReboot result=0x%08x", uiResult);
    } else if (uiStage == CFG_INITALL_STAGE_REBOOT_SENT) {
        CFG_DEBUG("[cfg-init-all]ScriptRebootOver result=0x%08x", uiResult);
        if (uiResult == CFG_OK) {
            Note("CfgInitAllCorner"); // the reboot takes over
            return CFG_OK;
        }
    }
    return EndFailedReboot(pstCtx, uiResult, uiInfoCode, pstLocal);
}

uint32_t CFG_CreateAndSendRspWithInfocode(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, uint32_t uiInfoCode,
                                          CFG_LOCAL_DATA *pstLocal)
{
    if (uiInfoCode == 0)
        return CFG_CreateAndSendActionFinalRspMsg(pstCtx, uiResult, pstLocal);
    Msg request(CFG_CopyRelMsg(pstCtx->pstReq));
    CMF_ATOM *pstAtom = nullptr;
    if (!request || CMF_GetNextAtom(request.get(), &pstAtom) != CFG_OK)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "GetNextAtom");
    CFG_InfoCodeParas_AddInfoCode(pstLocal, uiInfoCode, 0);
    DMS_MSG *pstRsp = CFG_CreateActionRspMsgTakeInfoCode(request.get(), pstAtom, uiResult, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "ActionRsp");
    return CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal);
}

void CFG_RefreshConfigInitRslt(uint32_t uiResult, uint32_t uiNewState, CFG_CONFIG_INIT_CTX *pstInit,
                               uint32_t uiInfoCode)
{
    CFG_DEBUG("[cfg-init-all]State Changed old=%d", pstInit->uiState);
    pstInit->uiState = CFG_INITALL_FAILED;
    if (uiResult == CFG_OK) {
        pstInit->uiState = uiNewState;
        Note("InitAllSucc", uiNewState);
    } else if (IsRefusal(uiResult)) {
        pstInit->uiState = CFG_INITALL_REFUSED;
    } else if (uiResult == CFG_ERR_NOT_ENOUGH_DISK_SPACE) {
        pstInit->uiState = CFG_INITALL_NO_SPACE;
    } else if (uiResult == CFG_ERR_MALLOC_FAILED) {
        pstInit->uiState = CFG_INITALL_NO_MEMORY;
    } else if (uiResult == CFG_ERR_OPERATION_CANCELED) {
        pstInit->uiState = CFG_INITALL_CANCELED;
    } else {
        CFG_RefreshCfgInitStateByInfocode(pstInit, uiInfoCode);
    }
    if (uiResult)
        Fail(uiResult, "InitAllFail");
    CFG_DEBUG("[cfg-init-all]State Changed new=%d", pstInit->uiState);
}

void CFG_RefreshCfgInitStateByInfocode(CFG_CONFIG_INIT_CTX *pstInit, uint32_t uiInfoCode)
{
    if (uiInfoCode == CFG_INFOCODE_BUSY)
        pstInit->uiState = CFG_INITALL_REFUSED;
    else if (uiInfoCode == INFO_NO_SPACE)
        pstInit->uiState = CFG_INITALL_NO_SPACE;
    else if (uiInfoCode)
        pstInit->uiState = CFG_INITALL_FAILED;
}

uint32_t CFG_QueryConfigInitRslt(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiState = Init(pstLocal).uiState;
    uint32_t uiRet = CFG_CreateQueryCfgRsp(pstMsg, CFG_OK, CFG_CLASS_INIT_ALL_RESULT, sizeof(uiState), 1, &uiState,
                                           pstLocal, ppstRsp);
    return uiRet ? CFG_CreateQueryCfgRsp(pstMsg, uiRet, CFG_CLASS_INIT_ALL_RESULT, 0, 0, nullptr, pstLocal, ppstRsp)
                 : CFG_OK;
}

uint32_t CFG_DBG_FormatCfgInitAllLocalData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    constexpr uint32_t LINES = 1;
    pfnPrint(LINES, pvOutput, "\r\n--------------------------------------------------------------------------------");
    pfnPrint(LINES, pvOutput, "\r\ncfg-init-all: ");
    pfnPrint(LINES, pvOutput, "\r\nState : %d", g_pstCfgThis ? Init(g_pstCfgThis).uiState : 0);
    return CFG_OK;
}

uint32_t CFG_ActionConfigInitTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_APP_TRANS_CTX *pstCtx = nullptr;
    if (uint32_t uiRet = FindRun(pstLocal, &pstCtx))
        return uiRet;
    Note("ActCfgInitTimeout", pstCtx->uiAppTransId);
    // The script that undoes everything has an end of its own. Who is told before it that it has failed would lose his
    // configuration all the same.
    CFG_SUB_TRANS_CTX *pstStep = nullptr;
    if (Init(pstLocal).usCfgInitSsnId != CFG_SESSION_NONE &&
        CFG_GetSubTransMsgContextByTransId(pstCtx->uiSubTransId, &pstStep, pstLocal) == CFG_OK)
        CFG_ResetSubTransTimer(pstStep, pstLocal);
    return CFG_CreateAndSendActionMidRspMsg(pstCtx, pstLocal);
}

// --- After a switch-over -----------------------------------------------------------------------------

uint32_t CFG_StartTimerForCfgInitAllAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CONFIG_INIT_CTX &stInit = Init(pstLocal);
    if (stInit.usCfgInitAllSsnId == CFG_SESSION_NONE || stInit.uiState != CFG_INITALL_RUNNING || stInit.pstPromptTimer)
        return CFG_OK;
    stInit.pstPromptTimer =
        CFG_CreateNStartLoopTimer(CFG_TIMER_CFGINITALL_PROMPT, CFG_PROMPT_LOCK_MS, nullptr, pstLocal);
    return stInit.pstPromptTimer ? CFG_OK : Fail(CFG_ERR_START_TIMER_FAILED, "PromptTimer");
}

uint32_t CFG_CfgInitAllPromptTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stBackupCb.PromtPrimaryLockEvt == CFG_PROMPT_LOCK_SESSIONS)
        return CFG_OK; // commits of the old master are still being ended
    Note("CfgInitPrompStar");
    CFG_BASE_TIMER *&pstTimer = Init(pstLocal).pstPromptTimer;
    CFG_StopTimer(pstTimer, pstLocal);
    FreeBlock(pstTimer);
    pstTimer = nullptr;
    return CFG_CfgInitAllAfterPromptPrimary(pstLocal);
}

void CFG_CfgInitAllSetCommitFlagAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    Init(pstLocal).uiStage = CFG_INITALL_STAGE_COMMITTED;
}

uint32_t CFG_CfgInitAllAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CONFIG_INIT_CTX &stInit = Init(pstLocal);
    uint32_t uiRet = CFG_OK;
    if (stInit.clearMode == CFG_INITALL_REBOOT) {
        Note("CfgInitPrompBoot");
        stInit.uiState = CFG_INITALL_CANCELED;
        uiRet = CFG_TriggerSaveAfterDelDataFailed(pstLocal->uiLrID, stInit.uiVrId, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "cfg-Init-all reboot promptPrimary");
    } else {
        const bool bCommitted = stInit.uiStage == CFG_INITALL_STAGE_COMMITTED;
        Note(bCommitted ? "CfgInitPmpUsp" : "CfgInitPmpOth", stInit.uiStage);
        stInit.uiState = bCommitted ? CFG_INITALL_DONE : CFG_INITALL_CANCELED;
    }
    stInit.usCfgInitAllSsnId = stInit.usOwnerSsnId = stInit.usCfgInitSsnId = CFG_SESSION_NONE;
    stInit.uiStage = CFG_INITALL_STAGE_IDLE;
    CFG_MirrorConfigInit(pstLocal);
    return uiRet;
}

// --- The state on the standby ------------------------------------------------------------------------

uint32_t CFG_Bakevt_ConfigInitAllCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_INIT_CTX &stInit = Init(pstLocal);
    CFG_DEBUG("[cfg-init-all]backup");
    CFG_DEBUG("[cfg-init-all]backup state=%d, clearMode=%d", stInit.uiState, stInit.clearMode);
    const CFG_INITALL_BAK stBak{.uiState = stInit.uiState,
                                .clearMode = stInit.clearMode,
                                .uiVrId = stInit.uiVrId,
                                .usCfgInitAllSsnId = stInit.usCfgInitAllSsnId,
                                .usOwnerSsnId = stInit.usOwnerSsnId,
                                .usCfgInitSsnId = stInit.usCfgInitSsnId};
    return CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_CONFIG_INIT, &stBak, sizeof(stBak), pstLocal);
}

uint32_t CFG_Baktype_ConfigInitAllExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                              CFG_LOCAL_DATA *)
{
    if (!pvData || !pusLen || !pvOut || !pucIsEnd || *pusLen < sizeof(CFG_INITALL_BAK))
        return Fail(CFG_ERR_PARA_INVALID, "ConfigInitAllBak");
    memcpy(pvOut, pvData, sizeof(CFG_INITALL_BAK));
    *pusLen = sizeof(CFG_INITALL_BAK);
    *pucIsEnd = 1;
    return CFG_OK;
}

uint32_t CFG_Baktype_ConfigInitAllRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvData || !pstLocal || uiLen < sizeof(CFG_INITALL_BAK))
        return Fail(UINT32_MAX, "ConfigInitAllBak");
    CFG_INITALL_BAK stBak{};
    memcpy(&stBak, pvData, sizeof(stBak));
    CFG_CONFIG_INIT_CTX &stInit = Init(pstLocal);
    stInit.uiState = stBak.uiState;
    stInit.clearMode = stBak.clearMode;
    stInit.uiVrId = stBak.uiVrId;
    stInit.usCfgInitAllSsnId = stBak.usCfgInitAllSsnId;
    stInit.usOwnerSsnId = stBak.usOwnerSsnId;
    stInit.usCfgInitSsnId = stBak.usCfgInitSsnId;
    if (stBak.usCfgInitSsnId == CFG_SESSION_NONE)
        stInit.uiStage = CFG_INITALL_STAGE_IDLE; // nobody has committed for this one yet
    return CFG_OK;
}

uint32_t CFG_BO_HA_ConfigInitAllBakReverse(uint32_t uiLen, void *pvData, uint32_t, CFG_LOCAL_DATA *)
{
    if (!pvData || uiLen < sizeof(CFG_INITALL_BAK))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "ConfigInitAllBak");
    CFG_INITALL_BAK stBak{};
    memcpy(&stBak, pvData, sizeof(stBak));
    stBak.uiState = __builtin_bswap32(stBak.uiState);
    stBak.clearMode = __builtin_bswap32(stBak.clearMode);
    stBak.uiVrId = __builtin_bswap32(stBak.uiVrId);
    stBak.usCfgInitAllSsnId = __builtin_bswap16(stBak.usCfgInitAllSsnId);
    stBak.usOwnerSsnId = __builtin_bswap16(stBak.usOwnerSsnId);
    stBak.usCfgInitSsnId = __builtin_bswap16(stBak.usCfgInitSsnId);
    memcpy(pvData, &stBak, sizeof(stBak));
    return CFG_OK;
}

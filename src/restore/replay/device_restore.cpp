#include "restore/replay/device_restore.h"

#include "debug/log_id.h"
#include "debug/system_box.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/long_tick.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/message.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/awaited_partner.h"
#include "ha/role/self_failure.h"
#include "platform/log/box.h"
#include "platform/log/mass_log.h"
#include "query/inner/inner_config.h"
#include "restore/ready_road.h"
#include "restore/replay/buildrun.h"
#include "restore/replay/second_restore.h"
#include "restore/smooth_over.h"
#include "restore/source/chain.h"
#include "session/lock/lock.h"
#include "session/new_session.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t PERF_DEVICE_RESTORE = 8;
constexpr uint32_t SPEC_2ND_RESTORE = 0x08160007;

// The running configuration is about to be another one: nobody may take his copy for equal.
uint32_t RenewIdentity(const char *szWhy, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = OwnLogicalSystem();
    Note("UpdateLocCfgVeri", CMF_UpdateAllLocCfgVeriCodeRec(uiLrID, 0, pstLocal));
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[locverify]%s.", szWhy);
    Note("UpdateConfigID", CFG_UpdateConfigID(uiLrID, 0, 1, pstLocal));
    return uiLrID;
}

uint32_t NotifyApplication(const CFG_APP_STATUS_REC &stApp, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = CFG_TRANS_NONE;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    CFG_DEBUG("Notify Location %u, Appcfg 0x%x", stApp.uiLocId, stApp.hCid);
    CMF_FileLog(pstLocal->uiFileLogId, "Notify L:%u, Appcfg:0x%x", stApp.uiLocId, stApp.hCid);
    DMS_MSG *pstMsg = nullptr;
    if (uint32_t uiRet = CFG_CreateLocCfgVerifyMsg(usSessionId, uiTransNo, CFG_APP_OP_VERIFY, 0, stApp.uiLocId,
                                                   stApp.hCid, &pstMsg, pstLocal))
        return Fail(uiRet, "LocCfgVerifyMsg");
    return Report(CFG_SendAppcfgiMsg(stApp.hCid, pstMsg, pstLocal), "SendAppcfgiMsg");
}

// The second restore begins when the product is ready for it, unless it was made or none is wanted.
uint32_t Begin2ndRestore(CFG_LOCAL_DATA *pstLocal)
{
    if (!SecondRestoreRuns(pstLocal))
        return CFG_INFO_2ND_RESTORE_NONE;
    if (pstLocal->CompState != CFG_COMP_STATE_DATA_READY)
        return CFG_INFO_2ND_RESTORE_LATER;
    return CFG_RunCompFsm(CFG_COMP_STATE_DATA_READY, CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_BEGIN, nullptr, pstLocal);
}

uint32_t SecondRestoreValue(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiValue = 0;
    return CFG_GetSpecPafVal(pstLocal, SPEC_2ND_RESTORE, &uiValue) ? 0 : uiValue;
}

bool IsSmallSystemUp(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->CompState == CFG_COMP_STATE_SMALLSYS_RUNNING ||
           pstLocal->CompState == CFG_COMP_STATE_DEVICE_RESTORE;
}

void ReportTimeOut(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t CODE = 0x00801FE8;
    constexpr uint32_t TRACES[] = {56, 11, 13, 7, 47, 4};
    const uint32_t uiState = pstLocal->CompState, uiMs = pstLocal->uiStateTicks * CFG_LONGTICK_MS;
    CMF_SystemBoxSyncEnable();
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CODE, "COMP_STATE_FSM_TIMEOUT");
    CMF_WriteDebugInfoToBox(CODE, std::size(TRACES), TRACES);
    CMF_SystemBoxSyncDisable();
    SSP_STLogToFile(CFG_START_LOG, "[CMF]comp_state(%u)_timeout(%ums).", uiState, uiMs);
    WarnOnConsole(pstLocal, "Cfg Comp State %u time out", uiState);
    ReportSelfFailure(CFG_SELF_FAILURE_START, CODE, "Cfg fsm State time out", pstLocal);
    CMF_DiagLogReportFailure(pstLocal->ThisCid, CODE, "Cfg Comp State %u time out, report failure(%u ms).", uiState,
                             uiMs);
}

} // namespace

// ---- What the product tells

bool InitOverStarts2ndRestore(CFG_LOCAL_DATA *pstLocal)
{
    const uint8_t ucPolicy = pstLocal->stPolicy.ucPdtStartup;
    return ucPolicy == CFG_PDT_STARTS_2ND_RESTORE ||
           (ucPolicy != CFG_PDT_ENDS_DEVICE_RESTORE && SecondRestoreValue(pstLocal) == 1);
}

uint32_t CFG_ActionDeviceRestoreProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeviceRestore");
    const bool bReady = CFG_bReadyToSwitchDeviceRestore(pstReq, pstLocal);
    CFG_DEVICE_RESTORE_REC stRec{};
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    CFG_DEBUG("cfg recv an  device restore action, bIsBeginRestore= %u\r\n", stRec.bIsBeginRestore);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "cfg recv an device restore action, beginrestore= %u\r\n",
             stRec.bIsBeginRestore);
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiResult = CFG_OK; // also for what was done before
    if (stRec.bIsBeginRestore == 1 && pstLocal->CompState == CFG_COMP_STATE_SMALLSYS_RUNNING)
        uiResult = CFG_ActionDeviceRestoreBegin(usSessionId, bReady, pstLocal);
    else if (stRec.bIsBeginRestore != 1 && pstLocal->CompState == CFG_COMP_STATE_DEVICE_RESTORE)
        uiResult = CFG_ActionDeviceRestoreEnd(usSessionId, bReady, pstLocal);
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiResult, pstLocal, ppstRsp);
}

bool CFG_bReadyToSwitchDeviceRestore(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiFromBlock = 0;
    CFG_GetDomainIdForInnerConfig(pstReq, &uiLrID, &uiVrID, &uiFromBlock, pstLocal);
    return CFG_IsSysResvSessionAllIdle(uiLrID, uiVrID, pstLocal);
}

uint32_t CFG_ActionDeviceRestoreBegin(uint16_t, uint32_t uiReady, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiReady)
        return Fail(CFG_ERR_SYSTEM_BUSY, "DeviceRestoreBegin");
    ShowProgress("\r\nCFG starts device restoring");
    MIM_EndStartupPerfNode(CFG_STARTUP_NODE_SMALL_SYSTEM);
    MIM_BeginStartupPerfNode(PERF_DEVICE_RESTORE);
    return CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_DEVICE_RESTORE_BEGIN, nullptr, pstLocal);
}

uint32_t CFG_ActionDeviceRestoreEnd(uint16_t usSessionId, uint32_t uiReady, CFG_LOCAL_DATA *pstLocal)
{
    return uiReady ? CFG_Comp_SmallSysRestoreOver(usSessionId, pstLocal)
                   : Fail(CFG_ERR_SYSTEM_BUSY, "DeviceRestoreEnd");
}

uint32_t CFG_Comp_SmallSysRestoreOver(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t &ucMarked = pstLocal->stRestore.ucSmallSysOverMarked;
    if (pstLocal->stPolicy.ucPdtStartup == CFG_PDT_ENDS_DEVICE_RESTORE && !ucMarked) {
        ucMarked = 1;
        return CFG_OK;
    }
    if (uint32_t uiRet = CFG_NotiAppcfgRestartFsm(usSessionId, pstLocal))
        return Fail(uiRet, "NotiAppcfg");
    MIM_EndStartupPerfNode(PERF_DEVICE_RESTORE);
    uint32_t uiEvent = CFG_COMP_EVENT_DEVICE_RESTORE_OVER_NORMAL;
    if (pstLocal->CurrStartupPolicy == CFG_STARTUP_SMALLSYS_BUILDRUN) {
        ShowProgress("\r\nCFG device restore[OK]");
        MIM_BeginStartupPerfNode(CFG_STARTUP_NODE_BUILDRUN);
        MIM_UpdateStartupPerfNode(CFG_STARTUP_NODE_BUILDRUN, 0, 0);
        uiEvent = CFG_COMP_EVENT_DEVICE_RESTORE_OVER_BUILDRUN;
    }
    pstLocal->uiStateTicks = 0;
    return CFG_RunCompFsm(pstLocal->CompState, uiEvent, nullptr, pstLocal);
}

uint32_t CFG_NotiAppcfgRestartFsm(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t READY = 0;
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "NotiAppcfg");
    uint32_t uiDepDbId = CFG_DB_NONE, uiNum = 0;
    CFG_APP_STATUS_REC *pstRec = nullptr;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal))
        return Fail(uiRet, "GetDepositoryDB");
    const uint32_t uiRet =
        CFG_GetAppStatusRecByCTypeState(uiDepDbId, PLT_TYPE_APPCFG, READY, &uiNum, &pstRec, pstLocal);
    const Block<CFG_APP_STATUS_REC> records(pstRec);
    if (uiRet)
        return Fail(uiRet, "GetAppStatus");
    for (uint32_t n = 0; n < uiNum; ++n)
        if (uint32_t uiSent = NotifyApplication(pstRec[n], usSessionId, pstLocal))
            return uiSent;
    return CFG_OK;
}

uint32_t CFG_ActionPdtInitOverProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "PdtInitOver");
    const uint8_t ucPolicy = pstLocal->stPolicy.ucPdtStartup;
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiResult = CFG_OK;
    if (ucPolicy == CFG_PDT_ENDS_DEVICE_RESTORE) {
        if (IsSmallSystemUp(pstLocal))
            uiResult = CFG_Comp_SmallSysRestoreOver(usSessionId, pstLocal);
    } else {
        uiResult = InitOverStarts2ndRestore(pstLocal) ? Begin2ndRestore(pstLocal) : CFG_INFO_2ND_RESTORE_NONE;
        Dep_Set2NDRestoreNotify();
    }
    CMF_Diag(pstLocal->ThisCid, uiResult,
             "Receive pdt init over msg. StartupPolicy:%u, uiPafVal:%u, CompState:%u, SessionId:%u\r\n", ucPolicy,
             SecondRestoreValue(pstLocal), pstLocal->CompState, usSessionId);
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiResult, pstLocal, ppstRsp);
}

// ---- The steps of the state machine

uint32_t CFG_Comp_BeginDeviceRestoreOnSmallSysRunning(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->uiStateTicks = 0;
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_DeviceRestoreNormalOnDeviceRestore(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = RenewIdentity("device restore normal", pstLocal);
    if (uint32_t uiRet =
            LockUntilPartnersAreReady(uiLrID, "CFG lock DB wrong", "lock system failed for dataready", pstLocal))
        return uiRet;
    const uint32_t uiRet = AskAdms(pstLocal);
    MIM_UpdateStartupPerfNode(CFG_STARTUP_NODE_SMALL_SYSTEM, 0, 0);
    if (uiRet) {
        CFG_UnLock(uiLrID, 0, 0, CFG_UNLOCK_PLAIN, pstLocal);
        return uiRet;
    }
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_DeviceRestoreBuildrunOnDeviceRestore(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    RenewIdentity("device restore buildrun", pstLocal);
    *puiSwitch = 1;
    return Report(CFG_StartLrBuildRunNotify2CLI(pstLocal, pstLocal->CliPid, CFG_BUILDRUN_DOMAIN), "StartLrBuild");
}

uint32_t CFG_DetectFsmStateTimeOut(CFG_LOCAL_DATA *pstLocal)
{
    const bool bSmallSystem =
        pstLocal->CompState == CFG_COMP_STATE_ADM_DATA_READY_WAIT_SMALLSYS || IsSmallSystemUp(pstLocal);
    ++pstLocal->uiStateTicks;
    WatchAwaitedPartner(pstLocal);
    if (!bSmallSystem || pstLocal->uiStateTicks < CFG_SMALLSYS_MAX_TICKS)
        return CFG_OK;
    ReportTimeOut(pstLocal);
    pstLocal->uiStateTicks = 0;
    return CFG_OK;
}

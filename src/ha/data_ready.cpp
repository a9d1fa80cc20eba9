// First the ADM components, then the DBMS component are asked whether their data are ready. Their
// answers, messages of one type, move the component's state machine; a timer asks the DBMS again.
#include "ha/data_ready.h"

#include <sys/resource.h>

#include "backup/execute.h"
#include "checkpoint/control_block.h"
#include "checkpoint/restore_checkpoint.h"
#include "debug/log_id.h"
#include "debug/system_box.h"
#include "file/change_record.h"
#include "file/save/background_save.h"
#include "file/save/own_save.h"
#include "file/save/save_detection.h"
#include "file/startup/boot_startup.h"
#include "file/startup/startup_file.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/construct.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/state/product_hook.h"
#include "frame/time/named_timer.h"
#include "ha/partner.h"
#include "ha/partner_connection.h"
#include "ha/role/self_failure.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/box.h"
#include "platform/log/mass_log.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"
#include "restore/ready_road.h"
#include "restore/replay/auto_execution.h"
#include "restore/replay/first_buildrun.h"
#include "restore/replay/second_restore.h"
#include "restore/source/chain.h"
#include "restore/source/text_source.h"
#include "session/lock/lock.h"
#include "session/system_session.h"
#include "vs/config_restore.h"
#include "vs/startup_source.h"

namespace
{

constexpr uint32_t PERF_FIRST_BUILDRUN = 12;
constexpr uint32_t WHITE_LIST_2ND_RESTORE = 1, CLASS_2ND_RESTORE = 0x328E;
constexpr uint32_t RESEND_MS = 1000;
constexpr uint32_t ADM_NOT_READY_YET = 0x00801FC4; // not the board's failure
constexpr uint32_t BOX_RECORD = 6;

// The DBMS is asked under a temporary session. Without one the timer tries again.
uint32_t AskDbms(uint32_t uiTimerEvent, uint16_t &usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    usSessionId = CFG_SESSION_NONE;
    const bool bSwitch = uiTimerEvent == CFG_TIMER_DBMS_SWITCH_DATAREADY;
    if (uint32_t uiRet = CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, pstLocal->uiLrID, 0, &usSessionId)) {
        Fail(uiRet, "CrtSsn4Vr");
        CFG_TimerDbmsDataready_Start(pstLocal, CFG_SESSION_NONE, uiTimerEvent, CFG_DBMS_READY_MS);
        return CFG_OK;
    }
    if (bSwitch) {
        pstLocal->usDataReadySsnId = usSessionId;
        BackupBuildrunStart(pstLocal);
    }
    if (uint32_t uiRet = CFG_SendDataReadyReq(pstLocal->uiDbmsCid, usSessionId, CFG_DATA_READY_DBMS, pstLocal)) {
        Fail(uiRet, "SndMsg");
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        if (bSwitch)
            pstLocal->usDataReadySsnId = CFG_SESSION_NONE;
        return uiRet;
    }
    CFG_TimerDbmsDataready_Start(pstLocal, usSessionId, uiTimerEvent, CFG_DBMS_READY_MS);
    return CFG_OK;
}

// The ADMs are ready, the DBMS is asked next. A board that cannot ask cannot start.
uint32_t GoOnWithDbms(uint32_t (*pfnNotify)(CFG_LOCAL_DATA *, uint16_t *), const char *szItem, const char *szRecord,
                      uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->AdmState = CFG_PARTNER_DATA_READY;
    uint16_t usSessionId = CFG_SESSION_NONE;
    const uint32_t uiRet = pfnNotify(pstLocal, &usSessionId);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_DATA_READY, uiRet);
    if (uiRet) {
        Fail(uiRet, szItem);
        ReportStartStopped(uiRet, szRecord, "notify dataready failed", pstLocal);
        return uiRet;
    }
    *puiSwitch = 1;
    return CFG_OK;
}

void RecordStartupFiles(const char *szWhen, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (!DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID))
            continue;
        const char *szFile = stVrCb.LsStartupFile;
        if (*szFile == '/')
            szFile = strrchr(szFile, '/') + 1;
        char szText[512];
        snprintf(szText, sizeof(szText), "[Cfg data ready when %s,LsStartupFile=%s]", szWhen, szFile);
        LogTrouble(0, szText, pstLocal);
    }
}

void MarkSystemReady(const char *szWhen, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->DbmsState = CFG_PARTNER_DATA_READY;
    pstLocal->ucIsFirstBuildRun = 1;
    DEP_SetSystemReady(1);
    RecordStartupFiles(szWhen, pstLocal);
}

// Startup files that are at risk are saved, one virtual system after another.
bool SaveStartupFilesAtRisk(CFG_LOCAL_DATA *pstLocal)
{
    auto *pstPara = NewBlock<CFG_RISK_SAVE_PARA>(pstLocal);
    if (!pstPara)
        return false;
    pstPara->uiVrID = UINT32_MAX;
    CFG_CycleStartRiskAutoSaveForVsCurStartupFile(pstPara, nullptr, CFG_OK, pstLocal);
    return true;
}

// What the DBMS has saved of a configuration that came as text.
void TakeSavedDatabase(const DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetDatSavePathFromDbmsDataRdyMsg(pstRsp, szPath, pstLocal)) {
        Fail(uiRet, "getpathErrdatrdy");
        return;
    }
    if (!*szPath)
        return;
    const uint32_t uiRet = CFG_MoveConfigFileToWorkDirAndBackup(szPath, pstLocal);
    // The folder was made for this file alone.
    if (char szDir[CFG_PATH_LEN]; PLT_PathIn(szPath, {PLT_PLACE_TEMPORARY}) &&
                                  CMF_GetDirPathFromFullPath_Safe(szPath, szDir, sizeof(szDir)) == CFG_OK)
        CMF_DeleteDir(szDir);
    if (uiRet) {
        CFG_DEBUG("Failed to move temp config file to workdir,tempfilepath = \"%s\" uiRet = 0x%x .", szPath, uiRet);
        Fail(uiRet, "movetempfilefail");
        CFG_DEBUG("Move temp config file or backup file failed, when dataready. \r\n  uiret = 0x%08x, temppath: %s",
                  uiRet, szPath);
    }
    Note("SucSavInitDat", uiRet);
}

void StartFirstBuildrunTimers(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMs = CFG_FIRST_BUILDRUN_STEP_MS;
    CFG_GetCfgPolicyByType(&uiMs, CFG_POLICY_FIRST_BUILDRUN_MS, pstLocal);
    CFG_TimerDbmsDataready_Start(pstLocal, 0, CFG_TIMER_DBMS_FIRST_BUILDRUN, uiMs);
    CFG_TimerFirstBuildrunLong_Start(pstLocal);
    CFG_WaitCliNotifyFirstBuildrunTimer_Start(pstLocal);
}

uint32_t OnReady(DMS_MSG *pstMsg, uint32_t uiCid, uint32_t uiLeadAdm, CFG_LOCAL_DATA *pstLocal)
{
    if (uiCid == uiLeadAdm)
        CFG_ProcAdmDatareadyRsp(pstMsg, pstLocal);
    else if (uiCid == pstLocal->uiDbmsCid)
        CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_DBMS_DATA_READY_OVER, pstMsg, pstLocal);
    else if (!CFG_IsEcmPid(uiCid, 0, pstLocal))
        CFG_DEBUG("Unknown data-ready rsp.");
    else if (!CFG_IsPartnerEcmInactive(uiCid, pstLocal))
        CFG_SetEcmState(uiCid, CFG_ECM_DATA_READY, pstLocal);
    return CFG_OK;
}

uint32_t OnNotReady(uint32_t uiCid, uint32_t uiLeadAdm, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    Fail(uiRet, "GetMsgResult");
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet, "parter 0x%x data-ready failed...",
                          uiCid);
    CMF_WriteDebugInfoToBox(uiRet, BOX_RECORD, nullptr);
    char szText[64];
    snprintf(szText, sizeof(szText), "parter 0x%x data-ready wrong...", uiCid);
    LogTrouble(uiRet, szText, pstLocal);
    if (uiRet != ADM_NOT_READY_YET) {
        WarnOnConsole(pstLocal, "comp(0x%08x) response dataready error(0x%x)", uiCid, uiRet);
        CFG_ReportFailureForDataReady(uiCid, uiLeadAdm, uiRet, szText, pstLocal);
    }
    return uiRet;
}

uint32_t AskAdmAfterSwitch(uint32_t uiCid, uint32_t uiLoop, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_SendDataReadyReq(uiCid, 0, CFG_DATA_READY_PEER, pstLocal);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_DATA_READY, uiRet);
    CMF_DiagLogBootEvent("SwitchConnectWait", "ReceivePid:0x%08x, Loop = %u", uiCid, uiLoop);
    if (uiRet == CFG_OK)
        return CFG_OK;
    KEL_TaskDelay(RESEND_MS);
    uiRet = CFG_SendDataReadyReq(uiCid, 0, CFG_DATA_READY_PEER, pstLocal);
    CMF_DiagLogBootEvent("SwitchConnectWait", "Resend-RecId:0x%08x, Loop = %u", uiCid, uiLoop);
    return uiRet;
}

} // namespace

uint32_t CFG_NotifyDbmsDataReady(CFG_LOCAL_DATA *pstLocal, uint16_t *pusSessionId)
{
    return AskDbms(CFG_TIMER_DBMS_DATAREADY, *pusSessionId, pstLocal);
}

uint32_t CFG_NotifyDbmsSwitchDataReady(CFG_LOCAL_DATA *pstLocal, uint16_t *pusSessionId)
{
    return AskDbms(CFG_TIMER_DBMS_SWITCH_DATAREADY, *pusSessionId, pstLocal);
}

uint32_t CFG_Comp_AdmDataReadyOverOnAdmDataReadyWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet =
        GoOnWithDbms(CFG_NotifyDbmsDataReady, "NotifyDbms", "notify dbms data-ready wrong...", puiSwitch, pstLocal);
    if (uiRet == CFG_OK)
        CFG_BakSystemboxToHome(pstLocal);
    return uiRet;
}

uint32_t CFG_Comp_AdmDataReadyOverOnSwitchAdmDataReadyWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    return GoOnWithDbms(CFG_NotifyDbmsSwitchDataReady, "NotifyDbmsSwitch", "notify dbms switch data-ready wrong...",
                        puiSwitch, pstLocal);
}

uint32_t CFG_Comp_AdmDataReadyOverSmallSysOnAdmDataReadyWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->AdmState = CFG_PARTNER_DATA_READY;
    CFG_UnLock(pstLocal->uiLrID, 0, 0, CFG_UNLOCK_PLAIN, pstLocal);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_DATA_READY, CFG_OK);
    MIM_UpdateStartupPerfNode(CFG_STARTUP_NODE_SMALL_SYSTEM, 0, 1);
    *puiSwitch = 1;
    ShowProgress("\r\nCFG starts small system running");
    return CFG_OK;
}

uint32_t CFG_Comp_OnSwitchBuildRunWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->AdmState = CFG_PARTNER_DATA_READY;
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_ProcAdmDatareadyRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDelay = 0;
    CFG_GetCfgPolicyByType(&uiDelay, CFG_POLICY_BUILDRUN_ON_UPGRADE, pstLocal);
    if (IsUpgrading(pstLocal) && uiDelay && pstLocal->CompState == CFG_COMP_STATE_SWITCH_ADM_DATA_READY_WAIT) {
        CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_ISSU_BUILDRUN_WAIT, pstRsp, pstLocal);
        return CFG_StartBuildrunDelayTimer(pstLocal);
    }
    return CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_ADM_DATA_READY_OVER, pstRsp, pstLocal);
}

uint32_t CFG_Comp_DbmsDataReadyOverOnDbmsDataReadyWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRsp = static_cast<const DMS_MSG *>(pvArg);
    if (!pstRsp || !puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "DbmsDataReady");
    CFG_TimerDbmsDataready_Stop(pstLocal);
    CFG_DeleteSysTempSession(CfgiHead(pstRsp)->usSessionId, pstLocal);
    CFG_UnLock(pstLocal->uiLrID, 0, 0, CFG_UNLOCK_PLAIN, pstLocal);
    CFG_VsStartupSectionClean(pstLocal->uiLrID, pstLocal);
    CFG_DbmsDataReadyOverOnDbmsDataReadyWait_HOOK(pvArg, puiSwitch, pstLocal);
    pstLocal->DbmsState = CFG_DBMS_WAIT_FIRST_BUILDRUN;
    *puiSwitch = 1;
    if (pstLocal->ucRestoreFlags & CFG_2ND_RESTORE) {
        Note("StartWait2Rst", pstLocal->ucRestoreFlags);
        CFG_Timer2ndRestoreLong_Start(pstLocal);
        MIM_ClassWhiteList_MakeReadyByCond(WHITE_LIST_2ND_RESTORE, CLASS_2ND_RESTORE, pstLocal);
    } else {
        StartFirstBuildrunTimers(pstLocal);
    }
    CMF_FileLog_Flush();
    return CFG_OK;
}

uint32_t CFG_Comp_StartFirstBuildrunOnDataReady(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstReq = static_cast<DMS_MSG *>(pvArg);
    if (!pstReq || !puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "FirstBuildrun");
    CFG_CopyStartupFile(0, pstLocal);
    const uint16_t usSessionId = CfgiHead(pstReq)->usSessionId; // the message is gone once it is sent
    CFG_DEBUG("CFG_Comp_StartFirstBuildrunOnDataReady  Session = %u", usSessionId);
    if (uint32_t uiRet = CFG_MsgSend(pstLocal->uiDbmsCid, pstReq, pstLocal))
        return Fail(uiRet, "CFG_MsgSend");
    CFG_TimerDbmsDataready_Start(pstLocal, usSessionId, CFG_TIMER_DBMS_DATAREADY, CFG_DBMS_READY_MS);
    if (IsActiveBoard(pstLocal) && CFG_CheckEfficientSaveFeatureValue(pstLocal)) {
        const int iRet = setpriority(PRIO_PROCESS, 0, 0);
        LogTrouble(static_cast<uint32_t>(iRet), "CfgRestorePriorityOver", pstLocal);
    }
    MIM_EndStartupPerfNode(CFG_STARTUP_NODE_RESTORED);
    MIM_BeginStartupPerfNode(PERF_FIRST_BUILDRUN);
    CMF_FileLog_Flush();
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_FinishFirstBuildrunOnFirstBuildrunWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRsp = static_cast<const DMS_MSG *>(pvArg);
    if (!pstRsp || !puiSwitch || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "FinishBuildrun");
    MarkSystemReady("first buildrun over", pstLocal);
    CFG_SetSupportVsFlag(pstLocal);
    TakeSavedDatabase(pstRsp, pstLocal);
    // Until this request is out the DBMS is asked again and again, and its answer comes back here.
    if (uint32_t uiRet = CFG_AutoExec(CFG_AUTOEXEC_FIRST_BUILDRUN, pstLocal))
        return Fail(uiRet, "CFG_AutoExec");
    CFG_TimerDbmsDataready_Stop(pstLocal);
    CFG_DbmsDataReadyRspProc(CfgiHead(pstRsp)->usSessionId, pstLocal);
    if (SaveStartupFilesAtRisk(pstLocal)) {
        char szText[80];
        snprintf(szText, sizeof(szText), "[Auto save when first buildrun over, StartupSaveMode=%u]",
                 pstLocal->stPolicy.ucStartupSaveMode);
        LogTrouble(0, szText, pstLocal);
    }
    if (pstLocal->stPolicy.ucProductFeature & CFG_FEATURE_FIRST_SAVE)
        CFG_StartFirstSave(pstLocal);
    Note("SaveBaseDiff", CFG_RecChg_BeginProcSaveDiffFile(pstLocal));
    Report(CFG_FinishFirstBuildrunOnFirstBuildrunWait_HOOK(pvArg, puiSwitch, pstLocal),
           "BuildWaitHook"); // the answer to the script would find no state that waits for it
    MIM_EndStartupPerfNode(PERF_FIRST_BUILDRUN);
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_MoveConfigFileToWorkDirAndBackup(const char *szTmpPath, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[256] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFileFullPathFromFlash(szPath))
        return Fail(uiRet, "GetNextStartup");
    if (!KEL_VFS_IsFileExist(szTmpPath)) {
        CFG_DEBUG("Temp config file (%s) doesn't exist .", szTmpPath);
        return Fail(CFG_ERR_FILE_NOT_EXIST, "IsFileExist");
    }
    // The default configuration runs because the startup file could not be used: that one is kept.
    if (pstLocal->uiFinalRestoreType >= CFG_RESTORE_FROM_DEF_TEXT && KEL_VFS_IsFileExist(szPath))
        return CFG_DeleteFile(szTmpPath, pstLocal);
    CFG_DEBUG("Begin to move file from temp folder (%s) to work dir (%s).", szTmpPath, szPath);
    const uint32_t uiRet = PLT_MoveOver(szTmpPath, szPath);
    CFG_ProtectStartupFile(pstLocal->uiLrID, 0, pstLocal);
    return uiRet ? Fail(uiRet, "movtempFileErr") : CFG_OK;
}

uint32_t CFG_DbmsDataReadyRspProc(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    CFG_GetCkpNum(0, &uiNum, pstLocal);
    if (uiNum && !AreCheckpointsOff(pstLocal)) {
        return Report(CFG_NotifyDbmsSaveRestoreCkp(pstLocal->uiLrID, 0, usSessionId, pstLocal), "CrtResCkpFail");
    }
    CFG_UnLock(pstLocal->uiLrID, 0, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    pstLocal->usDataReadySsnId = CFG_SESSION_NONE;
    return CFG_OK;
}

uint32_t CFG_Comp_SwitchConnectOnSwitchConnectWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRsp = static_cast<DMS_MSG *>(pvArg);
    if (!pstRsp || !puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "SwitchConnect");
    ReturnReservedSession(CfgiHead(pstRsp)->usSessionId, pstLocal);
    if (uint32_t uiRet = EndAutoExecRequest(
            pstRsp,
            {CFG_LIFE_SCRIPT_ANSWERED, "PromptPrimary before-AutoExecFail", "PromptPrimary before-AutoExecWrong"},
            pstLocal))
        return uiRet;
    CFG_DEBUG("Auto-Exec end on prompt primary before!\r\n");
    const PARALLEL_SELECTER &stAdm = pstLocal->stHa.stAdm;
    CFG_DEBUG("[CFG_Comp_SwitchConnectOnSwitchConnectWait] ParallelAdmNum == 0x%x.", stAdm.uiCount);
    const uint32_t uiLeadAdm = CFG_GetParallelLeaderByCompType(CFG_COMP_TYPE_ADM);
    for (uint32_t uiAt = 0; uiAt < stAdm.uiCount && uiAt < std::size(stAdm.auiCid); ++uiAt) {
        const uint32_t uiRet = AskAdmAfterSwitch(stAdm.auiCid[uiAt], uiAt, pstLocal);
        if (uiRet && stAdm.auiCid[uiAt] == uiLeadAdm) // only its answer counts
            ReportStartStopped(uiRet, "notify adm data-ready wrong...", "notify dataready failed", pstLocal);
    }
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_DbmsDataReadyOverOnSwitchDbmsDataReadyWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRsp = static_cast<const DMS_MSG *>(pvArg);
    if (!pstRsp || !puiSwitch || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SwitchDataReady");
    MarkSystemReady("dbms switch", pstLocal);
    if (uint32_t uiRet = CFG_AutoExec(CFG_AUTOEXEC_SWITCH_READY, pstLocal))
        return Fail(uiRet, "CFG_AutoExec");
    CFG_TimerDbmsDataready_Stop(pstLocal);
    if (pstLocal->usDataReadySsnId != CFG_SESSION_NONE) {
        CFG_UnLockSsn(pstLocal->uiLrID, 0, pstLocal->usDataReadySsnId, CFG_UNLOCK_PLAIN, pstLocal);
        CFG_DeleteSysTempSession(pstLocal->usDataReadySsnId, pstLocal);
        pstLocal->usDataReadySsnId = CFG_SESSION_NONE;
    }
    // The new version's text of the same configuration may be another one; its batch has told which states are not
    // kept.
    if (!IsUpgrading(pstLocal))
        KeepStatesTakenOver(pstLocal);
    SaveStartupFilesAtRisk(pstLocal);
    KeepMissedCommits(pstLocal);
    DEP_SetAutoexecProcessStatus(0, 2);
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_MsgNotifyDataReadyProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const uint32_t uiLeadAdm = CFG_GetParallelLeaderByCompType(CFG_COMP_TYPE_ADM);
    const uint32_t uiCid = CfgiHead(pstMsg)->uiSenderId;
    CFG_DEBUG("[CFG_FSM]Receive 0x%x data-ready.", uiCid);
    if (uiCid == CFG_GetPartnerCompCliPid(pstLocal)) {
        pstLocal->uiCliNotifiedFirstBuildrun = 1;
        LogTrouble(0, "recieve cli buildrun ready msg.", pstLocal);
        return CFG_OK;
    }
    const uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    return uiResult ? OnNotReady(uiCid, uiLeadAdm, uiResult, pstLocal) : OnReady(pstMsg, uiCid, uiLeadAdm, pstLocal);
}

void CFG_ReportFailureForDataReady(uint32_t uiCid, uint32_t uiLeadAdmCid, uint32_t uiRet, const char *szText,
                                   CFG_LOCAL_DATA *pstLocal)
{
    char szLast[128] = "";
    if (uiCid == uiLeadAdmCid)
        szText = DEP_GetLastStr(szLast, sizeof(szLast)) ? szLast : "first hello timeout";
    ReportSelfFailure(CFG_SELF_FAILURE_START, uiRet, szText, pstLocal);
}

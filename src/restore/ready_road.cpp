// The actions of the road are short: most end one auto-execution stage and ask for the next step.
#include "restore/ready_road.h"

#include <unistd.h>

#include <cstdio>

#include "backup/tell_standby.h"
#include "debug/log_id.h"
#include "debug/system_box.h"
#include "file/local_backup/local_backup.h"
#include "file/server/periodic_backup.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/named_timer.h"
#include "ha/smoothing/smoothing_timer.h"
#include "platform/log/box.h"
#include "platform/log/mass_log.h"
#include "restore/replay/auto_execution.h"
#include "restore/replay/buildrun.h"
#include "restore/replay/first_buildrun.h"
#include "restore/smooth_over.h"
#include "restore/translation/translation.h"
#include "session/lock/lock.h"
#include "session/system_session.h"
#include "vs/home_folder.h"
#include "vs/reset.h"

namespace
{

constexpr uint32_t DAILY_DETECTION = 5;

void BackupMaxVsId(CFG_LOCAL_DATA *pstLocal)
{
    TellStandby(CFG_BAKEVT_MAX_VSYS_ID, nullptr, pstLocal);
}

// CFG_BUILDRUN_ALL asks for the whole configuration, CFG_BUILDRUN_DEVICE for the device
// configuration alone. A failure is reported here, so the callers hand the code on without logging
// it again.
uint32_t AskForBuildrun(uint32_t uiKind, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_StartLrBuildRunNotify2CLI(pstLocal, pstLocal->CliPid, uiKind), "StartLrBuild");
}

// A start that only translates text into a database is over here, and so is the process.
[[noreturn]] void EndTranslation(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CfgTransDatExit("success", pstLocal);
    constexpr uint32_t TRACES[] = {0, 56, 7, 9, 13, 19, 21, 34, 38};
    CMF_SystemBoxSyncEnable();
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_OK, "cfg2db_exit");
    CMF_WriteDebugInfoToBox(CFG_OK, std::size(TRACES), TRACES);
    CMF_SystemBoxSyncDisable();
    // _exit does not flush stdio buffers, so whatever is still buffered in the open output streams
    // would be lost without this.
    fflush(nullptr);
    _exit(0); // other threads still run: nothing may be destroyed under them
}

} // namespace

void ShowProgress(const char *szText)
{
    // A product need not supply this hook; without it the text is dropped silently. The length
    // passed on leaves out the terminating zero.
    if (QEB_PdtDoAction)
        QEB_PdtDoAction(0, szText, static_cast<uint32_t>(strlen(szText)));
}

uint32_t CFG_Comp_AutoExecOverOnBuildrunAutoExecWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvArg || !puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoExecOver");
    if (uint32_t uiRet = CFG_AutoExecOverOnBuildrunAutoExecEnd(static_cast<DMS_MSG *>(pvArg), pstLocal))
        return Fail(uiRet, "AutoExecEnd");
    // On failure the switch stays untouched and the stage does not count as over.
    if (uint32_t uiRet = AskForBuildrun(CFG_BUILDRUN_ALL, pstLocal))
        return uiRet;
    // From now on CFG_AutoExecGetSmallSysEvent answers with the normal event under the
    // CFG_STARTUP_SMALLSYS_BUILDRUN policy, so a later script's end is not taken for the one
    // before the build-run.
    pstLocal->stRestore.ucDevCfgStageOver = 1;
    *puiSwitch = 1;
    CFG_DEBUG("Auto-Exec End!\r\n");
    return CFG_OK;
}

uint32_t CFG_Comp_AutoExecOverOnBuildrunAutoExecSmallNoDevicesys(void *pvArg, uint32_t *puiSwitch,
                                                                 CFG_LOCAL_DATA *pstLocal)
{
    // A null answer is refused inside this call, so pvArg needs no test of its own here; puiSwitch
    // has to be valid.
    if (uint32_t uiRet = CFG_AutoExecOverOnBuildrunAutoExecEnd(static_cast<DMS_MSG *>(pvArg), pstLocal))
        return Fail(uiRet, "AutoExecEnd");
    // There is no device configuration to replay, so smoothing ends at once. Its code is returned,
    // but a failure holds back neither the flag nor the switch.
    const uint32_t uiRet = CFG_SmoothOver(pstLocal);
    pstLocal->stRestore.ucDevCfgStageOver = 1;
    CFG_DEBUG("\r\n device.sys not exist, comp state=%u!\r\n", pstLocal->CompState);
    CFG_DEBUG("Auto-Exec End!\r\n");
    *puiSwitch = 1;
    return uiRet;
}

uint32_t CFG_Comp_AutoExecOverOnBuildrunAutoExecSmallWithDevicesys(void *pvArg, uint32_t *puiSwitch,
                                                                   CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AutoExecOverOnBuildrunAutoExecEnd(static_cast<DMS_MSG *>(pvArg), pstLocal))
        return Fail(uiRet, "AutoExecEnd");
    if (DMF_IsCfgTransMode())
        CMF_UpdateFileByKeyword("Translate progress:", "20");
    // ucDevCfgStageOver stays unset here, because the device configuration is only now being asked
    // for. CFG_Comp_SmallSysBuildrunRestoreOverDeicesys sets it when the replay has ended.
    if (uint32_t uiRet = AskForBuildrun(CFG_BUILDRUN_DEVICE, pstLocal))
        return uiRet;
    *puiSwitch = 1;
    ShowProgress("\r\nCFG starts device configuration restoring");
    CFG_DEBUG("Auto-Exec End!\r\n");
    return CFG_OK;
}

uint32_t CFG_Comp_BuildrunRestoreOverOnBuildrunRestoreWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    // This only sends the request for the next scripts; their end comes later as an event of its
    // own. If it cannot be sent, the switch is not set.
    if (uint32_t uiRet = CFG_AutoExec(CFG_AUTOEXEC_RESTORED, pstLocal))
        return Fail(uiRet, "AutoExec");
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_SmallSysBuildrunRestoreOverDeicesys(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    // The same ending as without a device.sys, reached after the replay: the code of the smoothing
    // is handed back while the flag and the switch are set in either case.
    const uint32_t uiRet = CFG_SmoothOver(pstLocal);
    pstLocal->stRestore.ucDevCfgStageOver = 1;
    *puiSwitch = 1;
    ShowProgress("\r\nCFG device configuration restore[OK]");
    return uiRet;
}

uint32_t CFG_Comp_AutoExecOverOnAutoExecWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRsp = static_cast<DMS_MSG *>(pvArg);
    if (!pstRsp || !puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoExecOver");
    // Given back before anything can fail, so that an answer without a waiting request does not
    // keep the session lent.
    ReturnReservedSession(CfgiHead(pstRsp)->usSessionId, pstLocal);
    BackupMaxVsId(pstLocal);
    // Returns early only when the waiting request is not found. A script that failed is logged in
    // there, and the start goes on.
    if (uint32_t uiRet =
            EndAutoExecRequest(pstRsp, {CFG_LIFE_SCRIPT_ANSWERED, "AutoExecFail", "AutoExecWrong"}, pstLocal))
        return uiRet;
    // The result is ignored, as the start does not depend on this request and waits for no answer
    // to it.
    CFG_SendAutoExecPreWork(pstLocal);
    if (uint32_t uiRet = CFG_SmoothOver(pstLocal))
        return Fail(uiRet, "SmoothOver");
    CFG_DEBUG("Auto-Exec End!\r\n");
    *puiSwitch = 1;
    DEP_SetAutoexecProcessStatus(0, 0);
    // Has to stay at the end, since EndTranslation does not return: the smoothing and the
    // auto-execution status must be settled before it.
    if (DMF_IsCfgTransMode())
        EndTranslation(pstLocal);
    return CFG_OK;
}

uint32_t CFG_Comp_CommitOnFirstBuildrunWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->DbmsState = CFG_DBMS_WAIT_FIRST_BUILDRUN;
    CFG_UnLockSsn(pstLocal->uiLrID, 0, pstLocal->usDataReadySsnId, CFG_UNLOCK_PLAIN, pstLocal);
    CFG_TimerDbmsDataready_Stop(pstLocal);
    // A preset for the case that the lookup below brings no value, as its result is not checked.
    uint32_t uiMs = CFG_FIRST_BUILDRUN_STEP_MS;
    CFG_GetCfgPolicyByType(&uiMs, CFG_POLICY_FIRST_BUILDRUN_MS, pstLocal);
    CFG_TimerDbmsDataready_Start(pstLocal, 0, CFG_TIMER_DBMS_FIRST_BUILDRUN, uiMs);
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_AutoExecOverOnSystemInitReadyAutoExecWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRsp = static_cast<DMS_MSG *>(pvArg);
    if (!pstRsp || !puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoExecOver");
    // Set before the answer is judged, so both checks are pending even when the function returns
    // early below.
    pstLocal->stFile.uiCheckCfgPending = pstLocal->stFile.uiCheckPafPending = 1;
    CFG_SmoothAutoDailyDetectTimerStart(pstLocal, DAILY_DETECTION);
    if (uint32_t uiRet =
            EndAutoExecRequest(pstRsp, {CFG_LIFE_SYSTEM_READY, "AutoExecFail", "SysInit-AutoExecWrong"}, pstLocal))
        return uiRet;
    CMF_FileLog_Flush();
    CFG_DEBUG("System init ready auto-Exec End!\r\n");
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_AutoExecBeforeOnSwitchConnectWait(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    // The result is ignored, unlike in CFG_Comp_BuildrunRestoreOverOnBuildrunRestoreWait: a
    // request that could not be sent is logged by CFG_AutoExec and does not hold up the switch.
    CFG_AutoExec(CFG_AUTOEXEC_SWITCH_CONNECTED, pstLocal);
    *puiSwitch = 1;
    CFG_VsHomeDirTransStartOnPromptPrimary(pstLocal);
    return CFG_OK;
}

uint32_t CFG_Comp_AutoExecOverOnSwitchAutoExecWait(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRsp = static_cast<DMS_MSG *>(pvArg);
    if (!pstRsp || !puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoExecOver");
    // Whatever fails below, the new active board must come to work.
    *puiSwitch = 1;
    CFG_SetCurrentCompFsm(pstLocal);
    ReturnReservedSession(CfgiHead(pstRsp)->usSessionId, pstLocal);
    // If the waiting request is missing, the backup server, the local backup and the restores of
    // virtual systems below are not started from here, though the switch is already set.
    if (uint32_t uiRet = EndAutoExecRequest(
            pstRsp, {CFG_LIFE_SCRIPT_ANSWERED, "PromptPrimary-AutoExecFail", "PromptPrimary-AutoExecWrong"}, pstLocal))
        return Fail(uiRet, "GetMsgCon");
    CFG_ActiveBackUpServerFunc(pstLocal);
    CFG_AutoBakLoc_OnPromptPrimary(pstLocal);
    GoOnWithVsRestores(pstLocal);
    // The hook also gets puiSwitch and can thus still change the value set above.
    CFG_AutoExecOverOnSwitchAutoExecWait_HOOK(pstRsp, puiSwitch, pstLocal);
    CFG_SmoothAutoDailyDetectTimerStart(pstLocal, DAILY_DETECTION);
    DEP_SetAutoexecProcessStatus(0, 0);
    CMF_FileLog_Flush();
    CFG_DEBUG("Auto-Exec end on prompt primary!\r\n");
    return CFG_OK;
}

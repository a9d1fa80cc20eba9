#include "restore/replay/buildrun_end.h"

#include <filesystem>

#include "debug/log_id.h"
#include "file/security_context.h"
#include "file/startup/mini_system.h"
#include "file/startup/point_base.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "restore/replay/second_restore.h"
#include "restore/restored_id.h"
#include "restore/smooth_over.h"
#include "restore/source/chain.h"
#include "restore/source/statistics.h"
#include "restore/startup_record.h"
#include "vs/config_restore.h"
#include "vs/system_start.h"

namespace
{

constexpr uint32_t PERF_DEVICE_BUILDRUN = 6;

// Only the end of the first of two passes leaves these to the second.
bool IsLeftToSecond(uint8_t ucSecond, uint32_t uiNeed2nd)
{
    return !ucSecond && uiNeed2nd == 1;
}

CFG_BUILDRUN_REPORT ReadReport(const DMS_MSG *pstReq)
{
    CFG_BUILDRUN_REPORT stReport{};
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetNextBlock(pstReq, &pstBlock) == CFG_OK && pstBlock && pstBlock->usLen >= sizeof(stReport))
        memcpy(&stReport, pstBlock + 1, sizeof(stReport));
    return stReport;
}

bool IsGood(uint32_t uiResult)
{
    return uiResult == CFG_RECOVER_OK || uiResult == CFG_RECOVER_WARNING;
}

void LogRestoreFailed(const CFG_RECOVER_INFO &stRecover, uint32_t uiResult, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    SSP_EventLog(pstLocal->ThisCid, CFG_LOG_RESTORE_FAILED, "%s%lu%_VSID", stRecover.szFile, uiResult, uiVrID);
}

// The text is replayed: what the domain runs with now is the startup file.
void RecordStartupFile(const CFG_VR_CTRL_CB &stVrCb, const CFG_RECOVER_INFO &stRecover, CFG_LOCAL_DATA *pstLocal)
{
    if (stRecover.ucType == CFG_RECOVER_STATE_DEFAULT)
        return;
    CFG_VsSetLoginRiskTipsFlg(pstLocal->uiLrID, 0, pstLocal);
    CFG_UpdateStartupInfoWhenVsRestoreEnd(stVrCb.uiLrID, stVrCb.uiVrID, stRecover.szFile, pstLocal);
}

} // namespace

void DeleteStartupFolder(const CFG_VR_CTRL_CB &stVrCb)
{
    namespace fs = std::filesystem;
    char szTmp[CFG_PATH_LEN] = "";
    if (!*stVrCb.LsStartupFile || CMF_GetTmpDirByBoard(szTmp, sizeof(szTmp)) || !*szTmp)
        return;
    const fs::path folder = fs::path(stVrCb.LsStartupFile).lexically_normal().parent_path();
    const fs::path below = folder.lexically_relative(fs::path(szTmp) / "");
    if (!below.empty() && *below.begin() != ".." && *below.begin() != ".")
        CMF_DeleteDir_Safe(folder.c_str());
}

bool IsFromTemporaryFile(const CFG_VR_CTRL_CB &stVrCb)
{
    return stVrCb.DatStart || stVrCb.IsMergeDefCfgRestore || stVrCb.IsStartupDefCfgRestore;
}

uint32_t CFG_BuildrunRestoreEndForLs(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "BuildrunEnd");
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_REPLAY_END, CFG_OK);
    DEP_VsRestoreCounterSet(uiLrID, uiVrID, 0);
    auto Answer = [=](uint32_t uiResult) {
        return CFG_CreateBuildrunRestoreRsp(pstReq, uiResult, CFG_BLOCK_BUILDRUN_END, pstLocal, ppstRsp);
    };
    if (!pstLocal->stRestore.ucDevCfgStageOver) { // only the devices' configuration has been replayed
        Answer(CFG_OK);
        CFG_BuildrunRestoreEndSwitchState(pstLocal);
        return CFG_OK;
    }
    const CFG_BUILDRUN_REPORT stReport = ReadReport(pstReq);
    const uint32_t uiResult = stReport.uiResult;
    pstLocal->ucRestoreFlags =
        static_cast<uint8_t>((pstLocal->ucRestoreFlags & ~CFG_2ND_RESTORE) | (stReport.uiNeed2nd & CFG_2ND_RESTORE));
    Note("Need2ndRst", uiResult);
    CFG_RECOVER_INFO *pstRecover = CFG_GetVsRecoverInfo(uiLrID, uiVrID, pstLocal);
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstRecover || !pstVrCb) {
        CFG_BuildrunRestoreEndSwitchState(pstLocal);
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "BuildrunRestore");
        return Answer(CFG_OK);
    }
    if (CFG_IsNextStartupMiniSystemMode(pstLocal))
        pstRecover->szFile[0] = '\0';
    CFG_ProcBuildrunRestoreEndForLs(uiLrID, uiVrID, uiResult, &stReport, pstVrCb, pstLocal);
    if (uiResult)
        CFG_ConfigRestorePolicyExec(uiLrID, uiVrID, pstRecover->ucResult, pstLocal);
    if (!IsGood(uiResult)) {
        CFG_UnProtectAllNoUsedCfgFile(uiLrID, uiVrID, pstLocal);
        LogRestoreFailed(*pstRecover, uiResult, uiVrID, pstLocal);
        CFG_BuildrunRestoreEndSwitchState(pstLocal);
        Note("RECOVER_OK", uiResult);
        return Answer(uiResult);
    }
    RecordStartupFile(*pstVrCb, *pstRecover, pstLocal);
    CFG_UnProtectAllNoUsedCfgFile(uiLrID, uiVrID, pstLocal);
    Answer(CFG_OK);
    CFG_MakeNeedBuildRunRestorVsList(uiLrID, pstLocal);
    if (CFG_VsRestoreOnLsStart(uiLrID, pstLocal) == CFG_ERR_LRVR_NO_VS_NEED_RESTORE)
        CFG_AllVsAndLsBuildrunRestoreOver(uiLrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ProcBuildrunRestoreEndForLs(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult,
                                         const CFG_BUILDRUN_REPORT *pstReport, CFG_VR_CTRL_CB *pstVrCb,
                                         CFG_LOCAL_DATA *pstLocal)
{
    const bool bLacksCommits = pstVrCb->stRecover.ucResult == CFG_RECOVER_WARNING; // however good the text is
    CFG_SetVsRecoverRst(uiLrID, uiVrID, uiResult == CFG_OK && bLacksCommits ? CFG_RECOVER_WARNING : uiResult, pstLocal);
    CFG_InitVsAllConfigIDAfterBuildrunRestore(uiLrID, uiVrID, pstLocal);
    if (bLacksCommits)
        LeaveToNextStart("buildrun restore", pstLocal);
    else
        SetPointsAside("buildrun restore", pstLocal);
    CFG_BuildrunRestoreEndAlarmProc(0, pstReport->uiNeed2nd, uiLrID, uiVrID, pstLocal);
    CFG_BuildrunRestoreEndDelTempMiniSystemDir(0, pstReport->uiNeed2nd, pstVrCb, pstLocal);
    return CFG_OK;
}

void CFG_BuildrunRestoreEndAlarmProc(uint8_t ucSecond, uint32_t uiNeed2nd, uint32_t uiLrID, uint32_t uiVrID,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (IsLeftToSecond(ucSecond, uiNeed2nd))
        return;
    CFG_GenerateMiniSystemConfigRecoveryAlarm(pstLocal);
    CFG_JudgeAndReportAlarmForRestoreFailed(uiLrID, uiVrID, pstLocal);
}

void CFG_BuildrunRestoreEndDelTempMiniSystemDir(uint8_t ucSecond, uint32_t uiNeed2nd, CFG_VR_CTRL_CB *pstVrCb,
                                                CFG_LOCAL_DATA *pstLocal)
{
    if (!IsLeftToSecond(ucSecond, uiNeed2nd) && CFG_IsNextStartupMiniSystemMode(pstLocal))
        DeleteStartupFolder(*pstVrCb);
}

uint32_t CFG_AllVsAndLsBuildrunRestoreOver(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, 0, pstLocal);
    if (!pstVrCb) {
        CFG_BuildrunRestoreEndSwitchState(pstLocal);
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrl");
    }
    pstVrCb->LsState = CFG_LS_RESTORED;
    if (!(pstLocal->ucRestoreFlags & CFG_2ND_RESTORE) && !DMF_IsCfgTransMode() && IsFromTemporaryFile(*pstVrCb)) {
        DeleteStartupFolder(*pstVrCb);
        CFG_DeleteTmpDefautCfgDir();
    }
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_ALL_REPLAYS_OVER, CFG_OK);
    CMF_UpdateAllLocCfgVeriCodeRec(uiLrID, 0, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[locverify]buildrun restore over.");
    return CFG_BuildrunRestoreEndSwitchState(pstLocal);
}

uint32_t CFG_BuildrunRestoreEndSwitchState(CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usState = pstLocal->CompState;
    if (pstLocal->CurrStartupPolicy == CFG_STARTUP_SMALLSYS_BUILDRUN && !pstLocal->stRestore.ucDevCfgStageOver) {
        pstLocal->stRestore.ucDevCfgStageOver = 1;
        MIM_EndStartupPerfNode(PERF_DEVICE_BUILDRUN);
        MIM_BeginStartupPerfNode(CFG_STARTUP_NODE_SMALL_SYSTEM);
        return CFG_RunCompFsm(usState, CFG_COMP_EVENT_SMALLSYS_BUILDRUN_RESTORE_OVER, nullptr, pstLocal);
    }
    if (usState != CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT) {
        MIM_EndStartupPerfNode(CFG_STARTUP_NODE_BUILDRUN);
        return CFG_RunCompFsm(usState, CFG_COMP_EVENT_BUILDRUN_RESTORE_OVER, nullptr, pstLocal);
    }
    pstLocal->ucRestoreFlags |= CFG_2ND_RESTORE_FINISH;
    return CFG_RunCompFsm(usState, CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_OVER, nullptr, pstLocal);
}

void CFG_DeleteTmpDefautCfgDir(void)
{
    char szTmp[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN];
    if (CMF_GetTmpDirByBoard(szTmp, sizeof(szTmp)) || !*szTmp)
        return;
    if (snprintf(szPath, sizeof(szPath), "%s/defconf", szTmp) < static_cast<int>(sizeof(szPath)))
        CMF_DeleteDir_Safe(szPath);
}

uint32_t CFG_2ndBuildrunRestoreEndForLs(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                        DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "2ndBuildrunEnd");
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_REPLAY_END, CFG_OK);
    const uint32_t uiResult = ReadReport(pstReq).uiResult;
    const CFG_RECOVER_INFO *pstRecover = CFG_GetVsRecoverInfo(uiLrID, uiVrID, pstLocal);
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstRecover || !pstVrCb) {
        CFG_BuildrunRestoreEndSwitchState(pstLocal);
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "2ndBuildrunRestore");
        return CFG_CreateBuildrunRestoreRsp(pstReq, CFG_OK, CFG_BLOCK_BUILDRUN_END_2ND, pstLocal, ppstRsp);
    }
    CFG_SetVsRecoverRst(uiLrID, uiVrID, uiResult, pstLocal);
    CFG_BuildrunRestoreEndAlarmProc(1, 0, uiLrID, uiVrID, pstLocal);
    CFG_BuildrunRestoreEndDelTempMiniSystemDir(1, 0, pstVrCb, pstLocal);
    if (!IsGood(uiResult))
        LogRestoreFailed(*pstRecover, uiResult, uiVrID, pstLocal);
    SetPointsAside("buildrun restore", pstLocal);
    if (IsGood(uiResult) && pstRecover->ucType != CFG_RECOVER_STATE_DEFAULT) {
        if (!DEP_VsLoginRiskSavTipsFlgGet(uiLrID, uiVrID))
            CFG_VsSetLoginRiskTipsFlg(pstLocal->uiLrID, 0, pstLocal);
        CFG_UpdateStartupInfoWhenVsRestoreEnd(pstVrCb->uiLrID, pstVrCb->uiVrID, pstRecover->szFile, pstLocal);
    }
    if (IsFromTemporaryFile(*pstVrCb)) {
        DeleteStartupFolder(*pstVrCb);
        CFG_DeleteTmpDefautCfgDir();
    }
    CFG_BuildrunRestoreEndSwitchState(pstLocal);
    Note("RECOVER_OK", uiResult);
    CFG_CreateBuildrunRestoreRsp(pstReq, uiResult, CFG_BLOCK_BUILDRUN_END_2ND, pstLocal, ppstRsp);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_ALL_REPLAYS_OVER, CFG_OK);
    return CFG_OK;
}

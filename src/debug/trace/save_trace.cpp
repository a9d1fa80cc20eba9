#include "debug/trace/save_trace.h"

#include "backup/event/checkpoint_event.h"
#include "checkpoint/control_block.h"
#include "debug/alarm/health_record.h"
#include "debug/name_table.h"
#include "debug/trace_record.h"
#include "file/save/save.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint16_t REASON_ALL_VS = 2; // a save of all virtual systems after a commit

constexpr uint32_t REASON_SIZE = 64, OPERATION_SIZE = 20, SYSTEM_NAME_SIZE = 44;
constexpr uint32_t SAVE_COMMON = 0, SAVE_VSYS = 13;
constexpr const char *SAVE_RESTORE_STATES[] = {"SAVE_INTERRUPTED",
                                               "SAVE_RESTORE_BEGIN",
                                               "SAVE_RESTORE_END_OK",
                                               "SAVE_RESTORE_END_SET_STARTUP",
                                               "SAVE_RESTORE_END_RESET_STARTUP",
                                               "SAVE_RESTORE_END_MSG_FAIL",
                                               "SAVE_RESTORE_END_SAVE_FAIL",
                                               "SAVE_CONTINUE_CAN_NOT_SAVE"};

uint32_t CommitIdOf(const CFG_CKP_INFO *pstCkp)
{
    return pstCkp ? pstCkp->stRec.uiCommitId : 0;
}

uint32_t ConfigIdOf(const CFG_AUTO_SAVE_TRACE &stRec)
{
    if (stRec.StartReason == REASON_ALL_VS)
        return g_pstCfgThis ? g_pstCfgThis->uiConfigID : 0;
    return DEP_VsConfigIDGet(OwnLogicalSystem(), stRec.Vs);
}

} // namespace

// ---- Steps of the component's state machine

uint32_t CFG_DBG_InsertCompFsmRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "CompFsmRec");
    auto stRec = *static_cast<const CFG_COMP_FSM_TRACE *>(pvData);
    stRec.RunTime = Now();
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_FormatCompFsmRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The cfg fsm information: \r\n",
        "RunTime                            CurState                                    Event              "
        "                            ActionRslt NewState\r\n",
        [&] {
            OldestFirst<const CFG_COMP_FSM_TRACE>(uiType, [&](const CFG_COMP_FSM_TRACE &stRec) {
                output.Line("%s%-42s  %-45s  0x%08x %-36s", TimeColumn(stRec.RunTime).szText,
                            CFG_GetFsmStatusName(stRec.CurState), CFG_GetFsmEvtName(stRec.Event), stRec.ActionRslt,
                            CFG_GetFsmStatusName(stRec.NewState));
                output.Line("\r\n");
            });
        });
}

// ---- Checks of the applications' databases

uint32_t CFG_DBG_InsertAppdbRdbVeriLog(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "AppdbVeriLog");
    auto stRec = *static_cast<const CFG_APPDB_CHECK_TRACE *>(pvData);
    stRec.TimeStamp = Now();
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_FormatAppdbRdbVeriLog(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                       const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER_WIDE,
                     "The app-config-data and running-config-data check results information: \r\n",
                     "TimeStamp                          LocationID      App-config-data MagicNum          "
                     "Running-config-data MagicNum            Result\r\n",
                     [&] {
                         OldestFirst<const CFG_APPDB_CHECK_TRACE>(uiType, [&](const CFG_APPDB_CHECK_TRACE &stRec) {
                             output.Line("%s%-8u        0x%016llx                0x%016llx                      %s",
                                         TimeColumn(stRec.TimeStamp).szText, stRec.LocationID,
                                         static_cast<unsigned long long>(stRec.ullAppMagicNum),
                                         static_cast<unsigned long long>(stRec.ullRunningMagicNum),
                                         stRec.Result ? "Failed" : "Passed");
                             output.Line("\r\n");
                         });
                     });
}

// ---- Changes of the checkpoints

uint32_t CFG_DBG_InsertCkpMngInfoRec(uint32_t uiType, void *pvLocal, uintptr_t uChange, uintptr_t uUpdate)
{
    auto *pstLocal = static_cast<CFG_LOCAL_DATA *>(pvLocal);
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CkpMngInfo");
    constexpr CFG_CKP_UPDATE_REC NOTHING{};
    const auto *pstUpdate = reinterpret_cast<const CFG_CKP_UPDATE_REC *>(uUpdate);
    const CFG_CKP_UPDATE_REC &stUpdate = pstUpdate ? *pstUpdate : NOTHING;
    const CFG_VS_CKP_CB *pstCb = CFG_GetCurVsCkpCb(stUpdate.uiVrID, pstLocal);
    if (!pstCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "CkpCb");
    CFG_CKP_MNG_TRACE stRec{};
    stRec.StartTime = Now();
    stRec.VsId = stUpdate.uiVrID;
    stRec.Type = static_cast<uint32_t>(uChange);
    stRec.LastCkp = CommitIdOf(CFG_GetLastCkp(&pstCb->stNormalList, pstLocal));
    stRec.FirstCkp = CommitIdOf(CFG_GetFirstCkp(&pstCb->stNormalList, pstLocal));
    stRec.CurBase = CommitIdOf(pstCb->pstBase);
    stRec.LastCkpLabel = CommitIdOf(CFG_GetLastCkp(&pstCb->stLabelList, pstLocal));
    stRec.NextCommitId = pstCb->NextCommitId;
    stRec.PreCommitId = pstCb->PreCommitId;
    CFG_GetCkpNumExt(&stRec.NormalNum, &pstCb->stNormalList, pstLocal);
    CFG_GetCkpNumExt(&stRec.LabelNum, &pstCb->stLabelList, pstLocal);
    stRec.BackupType = stUpdate.enUpdateCkpMng;
    stRec.NewBase = stUpdate.uiNewBaseCommitId;
    stRec.bDelBase = stUpdate.bDelFirCkp;
    stRec.DelBase = stUpdate.baseCommitId;
    stRec.DelCkpNum = stUpdate.uiDelCkpNum;
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_FormatAllCkpMngInfoRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                        const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The trace of ckp mng info from cfg: \r\n",
        "StartTime                           Type LastCkp   FirstCkp    CurBase LastCkpLabel NextCommitId PreCommitId "
        "NormalNum LabelNum | BackupType NewBase bDelBase DelBase DelCkpNum VsId\r\n",
        [&] {
            OldestFirst<const CFG_CKP_MNG_TRACE>(uiType, [&](const CFG_CKP_MNG_TRACE &stRec) {
                output.Line("%s %01u %10u %10u %10u  %10u   %10u  %10u         %02u       %02u |       %01u %10u    "
                            "%01u %10u   %02u      %02u\r\n",
                            TimeColumn(stRec.StartTime).szText, stRec.Type, stRec.LastCkp, stRec.FirstCkp,
                            stRec.CurBase, stRec.LastCkpLabel, stRec.NextCommitId, stRec.PreCommitId, stRec.NormalNum,
                            stRec.LabelNum, stRec.BackupType, stRec.NewBase, stRec.bDelBase, stRec.DelBase,
                            stRec.DelCkpNum, stRec.VsId);
            });
        });
}

// ---- Automatic saves

uint32_t CFG_DBG_InsertAutoSaveInfoRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoSaveInfo");
    auto stRec = *static_cast<const CFG_AUTO_SAVE_TRACE *>(pvData);
    stRec.StartTime = Now();
    stRec.ConfigID = ConfigIdOf(stRec);
    if (stRec.EndReason) { // refused at once
        stRec.EndTime = stRec.StartTime;
        CMF_InsertPadsInfo(CFG_PADS_AUTO_SAVE_FAIL, &stRec.Vs, stRec.StartReason, stRec.EndReason, g_pstCfgThis);
    }
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_UpdateAutoSaveInfoRec(uint32_t uiType, void *pvResult, uintptr_t uTrans, uintptr_t uEndReason)
{
    auto *pstRec = FindNewest<CFG_AUTO_SAVE_TRACE>(
        uiType, [&](const CFG_AUTO_SAVE_TRACE &stRec) { return stRec.Trans == static_cast<uint32_t>(uTrans); });
    if (!pstRec)
        return CFG_OK;
    pstRec->EndTime = Now();
    pstRec->EndReason = static_cast<uint16_t>(uEndReason);
    pstRec->Result = pvResult ? *static_cast<const uint32_t *>(pvResult) : 0;
    return CFG_OK;
}

uint32_t CFG_DBG_FormatAutoSaveInfoRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                       const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER_NARROW, "The trace of auto-save info from cfg: \r\n",
                     "Trans      Vs ConfigID   StartTime                          EndTime                            "
                     "StartReason                      EndReason\r\n",
                     [&] {
                         OldestFirst<const CFG_AUTO_SAVE_TRACE>(uiType, [&](const CFG_AUTO_SAVE_TRACE &stRec) {
                             char szStart[REASON_SIZE], szEnd[REASON_SIZE];
                             CFG_DBG_FormatAutoSaveStartReason(stRec.StartReason, szStart);
                             CFG_DBG_FormatAutoSaveEndReason(stRec.EndReason, szEnd);
                             output.Line("0x%08x %02u 0x%08x %s%s%-32s (0x%08x) %-32s\r\n", stRec.Trans, stRec.Vs,
                                         stRec.ConfigID, TimeColumn(stRec.StartTime).szText,
                                         TimeColumn(stRec.EndTime).szText, szStart, stRec.Result, szEnd);
                         });
                     });
}

// ---- Saves

uint32_t CFG_DBG_InsertSaveInfoRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveInfo");
    return StoreRecord(uiType, CFG_SAVE_TRACE{*static_cast<const CFG_SAVE_RESTORE_TRACE *>(pvData), Now()});
}

uint32_t CFG_DBG_FormatSaveInfoRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER_NARROW, "The trace of save info from cfg: \r\n",
        "SystemName                      Saveoperate                                Time                   "
        "             State\r\n",
        [&] {
            OldestFirst<const CFG_SAVE_TRACE>(uiType, [&](const CFG_SAVE_TRACE &stRec) {
                const CFG_SAVE_RESTORE_TRACE &stSave = stRec.stSave;
                char szSystem[SYSTEM_NAME_SIZE] = "", szOperate[OPERATION_SIZE], szState[REASON_SIZE];
                CFG_DBG_FormatSaveSystemName(stSave.uiVrId, stSave.uiVsysId, stSave.szVsysName, szSystem);
                CFG_DBG_FormatSaveOperate(stSave.uiSaveType, szOperate);
                CFG_DBG_FormatSaveRestorState(stSave.uiReason, szState);
                output.Line("%-32s %-32s %s (0x%08x) %-32s\r\n", szSystem, szOperate, TimeColumn(stRec.Time).szText,
                            stSave.uiRet, szState);
            });
        });
}

// ---- Checks of the next start

uint32_t CFG_DBG_InsertDBModeCheckRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    return pvData ? StoreRecord(uiType, *static_cast<const CFG_STARTUP_MODE_TRACE *>(pvData)) : CFG_ERR_PARA_NULLPTR;
}

uint32_t CFG_DBG_FormatDBModeCheckRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    if (!pvOutput || !pfnPrint)
        return CFG_ERR_PARA_NULLPTR;
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER, "Next startup mode records:\r\n",
                     "SsnID       TimeStamp                          StartupMode  RetCode    \r\n", [&] {
                         OldestFirst<const CFG_STARTUP_MODE_TRACE>(uiType, [&](const CFG_STARTUP_MODE_TRACE &stRec) {
                             output.Line("0x%08x  %s0x%08x   0x%08x\r\n", stRec.SsnID,
                                         TimeColumn(stRec.TimeStamp).szText, stRec.StartupMode, stRec.RetCode);
                         });
                     });
}

uint32_t CFG_DBG_InsertOneDBModeRec(uint32_t uiRetCode, uint32_t uiStartupMode, uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    CFG_STARTUP_MODE_TRACE stRec{usSessionId, Now(), uiStartupMode, uiRetCode};
    return CMF_InsertDebugInfo(CFG_DBG_TYPE_STARTUP_MODE, &stRec, 0, 0);
}

// ---- Words for the columns

void CFG_DBG_FormatAutoSaveStartReason(uint32_t uiValue, char *szOut)
{
    snprintf(szOut, REASON_SIZE, "%s", CFG_GetAutoSaveNameByValue(uiValue));
}

void CFG_DBG_FormatAutoSaveEndReason(uint32_t uiValue, char *szOut)
{
    snprintf(szOut, REASON_SIZE, "%s", CFG_GetAutoSaveEndByValue(uiValue));
}

void CFG_DBG_FormatSaveRestorState(uint32_t uiValue, char *szOut)
{
    const bool bKnown = uiValue < std::size(SAVE_RESTORE_STATES);
    snprintf(szOut, REASON_SIZE, "%s", bKnown ? SAVE_RESTORE_STATES[uiValue] : "UNDEFINE");
}

void CFG_DBG_FormatSaveOperate(uint32_t uiValue, char *szOut)
{
    switch (uiValue) {
    case SAVE_COMMON:
        snprintf(szOut, OPERATION_SIZE, "comm-save");
        break;
    case CFG_SAVE_AUTO:
        snprintf(szOut, OPERATION_SIZE, "auto-save");
        break;
    case SAVE_VSYS:
        snprintf(szOut, OPERATION_SIZE, "vsys-save");
        break;
    default:
        snprintf_truncated_s(szOut, OPERATION_SIZE, "%s %u", "other-save", uiValue);
    }
}

void CFG_DBG_FormatSaveSystemName(uint32_t uiVrID, uint32_t uiFromVsys, const char *szVsysName, char *szOut)
{
    if (uiVrID == 0) {
        if (uiFromVsys)
            snprintf_truncated_s(szOut, SYSTEM_NAME_SIZE, "%s %s", "vsys", szVsysName);
        else
            snprintf(szOut, SYSTEM_NAME_SIZE, "system");
        return;
    }
    if (const char *szName = DEP_VsNameGet(OwnLogicalSystem(), uiVrID))
        snprintf_truncated_s(szOut, SYSTEM_NAME_SIZE, "%s %s", "virtual-system", szName);
    else
        CFG_DEBUG("Virtual system %u has no name.\r\n", uiVrID);
}

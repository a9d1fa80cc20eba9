#include "debug/alarm/alarm_action.h"

#include <algorithm>

#include "debug/alarm/active_alarm.h"
#include "debug/log_id.h"
#include "file/save/save.h"
#include "file/save/unsaved_alarm.h"
#include "frame/failure.h"
#include "frame/message/atom_record.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "ha/verification/verification_file.h"
#include "platform/log/alarm.h"
#include "restore/board_state.h"
#include "restore/source/statistics.h"

namespace
{

constexpr uint32_t KIND_NO_SPACE = 0, KIND_OTHER = 3;

QEB_SYSTIME GmtNow()
{
    QEB_SYSTIME stNow{};
    KEL_SystimeGet(&stNow);
    return stNow;
}

uint32_t RaiseDeletedDatabase(uint16_t usBoardId, CFG_LOCAL_DATA *pstLocal)
{
    QEB_HARD_INFO stHard{};
    if (uint32_t uiRet = QEB_GetHard_Info(&stHard))
        return Fail(uiRet, "DEVINFOERR");
    Report(SSP_EventLog(pstLocal->ThisCid, CFG_LOG_DATABASE_DELETED, ""), "SSP_EventLog");
    const QEB_SYSTIME stNow = GmtNow();
    Report(SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_RAISE, 1, &stNow, CFG_ALARM_DBMS_DELETE_BOARD, 0, 0, "%u%u",
                     stHard.usChassisId, usBoardId),
           "SSP_Alarm");
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, 0, usBoardId, stHard.usChassisId, CFG_ALARM_DBMS_DELETE_BOARD, 1);
    return Report(CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal), "ActiveAlarmAdd");
}

uint32_t ClearDeletedDatabase(uint16_t usBoardId, CFG_LOCAL_DATA *pstLocal)
{
    QEB_HARD_INFO stHard{};
    const uint32_t uiRet = QEB_GetHard_Info(&stHard);
    if (uiRet == CFG_OK) {
        CFG_DeleteDbStateByBoardId(usBoardId, pstLocal);
        if (usBoardId != stHard.usBoardId)
            CFG_BakDeleteDbStateInfos(usBoardId, pstLocal);
    }
    CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_DELETE_BOARD, usBoardId, 1, 1, 1, pstLocal);
    return uiRet;
}

} // namespace

const CFG_KEY_ROW<CFG_ALARM_ACTION> g_astAlarmFuncTbl[5] = {
    {CFG_ALARM_DBMS_DELETE_BOARD, CFG_ActionAlarm_DbmsDeleteBoard},
    {CFG_ALARM_DBMS_ERROR, CFG_ActionAlarm_DbmsError},
    {CFG_ALARM_STARTUP_NOT_SYNC, CFG_ActionAlarm_StartupNotSyn},
    {CFG_ALARM_UNSAVED, CFG_ActionAlarm_ConfigurationUnsaved},
    {},
};

uint32_t CFG_OnActionCfgAlarmOperate(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_ALARM_OPERATE_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    if (stRec.ucFlag > 1)
        return Fail(CFG_ERR_BASE, "AlarmFlag");
    for (const auto *pstRow = g_astAlarmFuncTbl; pstRow->pfn; ++pstRow)
        if (pstRow->uiKey == stRec.uiAlarmId)
            return pstRow->pfn(&stRec, pstLocal);
    return Fail(CFG_ERR_BASE, "AlarmId");
}

uint32_t CFG_ActionAlarm_DbmsDeleteBoard(const CFG_ALARM_OPERATE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    const auto usBoardId = static_cast<uint16_t>(pstRec->uiBoardId);
    if (pstRec->ucOper == CFG_ALARM_RAISE)
        return RaiseDeletedDatabase(usBoardId, pstLocal);
    return pstRec->ucOper == CFG_ALARM_CLEAR ? ClearDeletedDatabase(usBoardId, pstLocal) : CFG_OK;
}

uint32_t CFG_ActionAlarm_DbmsError(const CFG_ALARM_OPERATE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    const auto usBoardId = static_cast<uint16_t>(pstRec->uiBoardId);
    const auto usChassisId = static_cast<uint16_t>(pstRec->uiChassisId);
    if (pstRec->ucOper == CFG_ALARM_CLEAR)
        return CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_ERROR, usBoardId, 1, 1, 1, pstLocal);
    if (pstRec->ucOper != CFG_ALARM_RAISE)
        return CFG_OK;
    const QEB_SYSTIME stNow = GmtNow();
    CFG_ActiveAlarmReportDbmsError(&stNow, pstRec->uiErrorKind, usChassisId, usBoardId, 0, pstLocal);
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, pstRec->uiErrorKind, usBoardId, usChassisId, CFG_ALARM_DBMS_ERROR, 2);
    CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ActionAlarm_StartupNotSyn(const CFG_ALARM_OPERATE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (pstRec->ucOper != CFG_ALARM_CLEAR)
        return CFG_OK;
    if (pstRec->uiAllVs == 1)
        CFG_ReportAllFileMsVerifyAlarmClear(pstLocal);
    else
        CFG_DealWithVsFileVerifyAlarm(pstRec->uiVsId, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ActionAlarm_ConfigurationUnsaved(const CFG_ALARM_OPERATE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    return pstRec->ucOper == CFG_ALARM_CLEAR ? CFG_SaveStartupFileClearConfigurationUnsaved(pstRec, pstLocal) : CFG_OK;
}

uint32_t CFG_SaveStartupFileClearConfigurationUnsaved(const CFG_ALARM_OPERATE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (pstRec->uiAllVs == 1)
        CFG_AllVsConfigurationUnsavedAlarmClear(pstLocal);
    else
        CFG_VsConfigurationUnsavedAlarmEnd(pstRec->uiVsId, 0, pstLocal);
    return CFG_OK;
}

// ---- Decisions about alarms

bool CFG_IsNeedReportDbmsError(const CFG_SAVE_CONTEXT *pstSave, uint32_t *puiKind)
{
    constexpr uint32_t HARMLESS[] = {CFG_OK, CFG_ERR_SYSTEM_BUSY, CFG_ERR_RESERVEDD, CFG_ERR_IS_COMMIT};
    const uint32_t uiRet = pstSave->uiRet;
    if (!pstSave->ucDataObject || std::find(std::begin(HARMLESS), std::end(HARMLESS), uiRet) != std::end(HARMLESS))
        return false;
    const bool bNoSpace = uiRet == CFG_ERR_NOT_ENOUGH_DISK_SPACE;
    *puiKind = bNoSpace ? KIND_NO_SPACE : KIND_OTHER;
    uint32_t uiAlarm = 0;
    return CFG_IsSaveNeedReportAlarm_HOOK(uiRet, &uiAlarm) ? bNoSpace : uiAlarm != 0;
}

uint32_t CFG_DeleteDBRestoreAlarm(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ACTIVE_ALARM *pstAlarm = CFG_ActiveAlarmGet(0, CFG_ALARM_RESTORE_FAILED, 0, 0, 0, pstLocal);
    if (!pstAlarm)
        return CFG_OK;
    uint32_t uiPolicy = 0;
    CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_RESTORE_ALARM, pstLocal);
    const QEB_SYSTIME stNow = GmtNow();
    SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, 2, &stNow, CFG_ALARM_RESTORE_FAILED, uiPolicy == 1 ? 4 : 3, 0,
              "%hu%_T_4%u%_VSID", pstAlarm->usBoardId, &pstAlarm->uiReason, pstAlarm->uiReason, pstAlarm->uiVsId);
    return CFG_ActiveAlarmDelete(pstAlarm->uiVsId, CFG_ALARM_RESTORE_FAILED, 0, pstLocal);
}

#include "debug/alarm/active_alarm.h"

#include <iterator>

#include "backup/backup_cb.h"
#include "backup/tell_standby.h"
#include "debug/alarm/backup_alarm.h"
#include "debug/alarm/health_record.h"
#include "debug/trace/mass_log.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/integrity.h"
#include "file/startup/mini_system.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/change_report.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/verification_file.h"
#include "platform/log/alarm.h"
#include "restore/source/statistics.h"

namespace
{

constexpr uint32_t DETECT_MS = 60000, DBMS_ERROR_MS = 60000, REPORT_MS = 900000;
constexpr uint8_t NOTICE_DBMS_ERROR = 0;
constexpr uint32_t NOTICE_NONE = 0xFFFFFFFF;

bool IsPolicyOn(uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiValue = 0;
    return !CFG_GetCfgPolicyByType(&uiValue, uiType, pstLocal) && uiValue == 1;
}

DLL_LIST &Alarms(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stDebug.stActiveAlarmList;
}

uint32_t TellStandbyOf(const CFG_ACTIVE_ALARM &stAlarm, bool bDelete, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ACTIVE_ALARM_BAK stRec = AlarmRecord(stAlarm, bDelete);
    return TellStandby(CFG_BAKEVT_ACTIVE_ALARM, &stRec, pstLocal);
}

// What tells two alarms with the same identifier and virtual system apart.
bool IsSameCause(const CFG_ACTIVE_ALARM &stAlarm, uint16_t usBoardId, uint32_t uiLocId, uint32_t uiReason)
{
    switch (stAlarm.uiAlarmId) {
    case CFG_ALARM_DBMS_ERROR:
    case CFG_ALARM_DBMS_DELETE_BOARD:
        return stAlarm.usBoardId == usBoardId;
    case CFG_ALARM_APPDATA_NOT_SYNC:
        return stAlarm.uiLocId == uiLocId;
    case CFG_ALARM_STARTUP_INTEGRITY:
        return stAlarm.uiReason == uiReason;
    default:
        return true;
    }
}

CFG_ACTIVE_ALARM *FindById(uint32_t uiAlarmId, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(Alarms(pstLocal)))
        if (stAlarm.uiAlarmId == uiAlarmId)
            return &stAlarm;
    return nullptr;
}

// All that the caller's record says; when it was reported stays.
void CopyAlarm(CFG_ACTIVE_ALARM &stTo, const CFG_ACTIVE_ALARM &stFrom)
{
    stTo.uiVsId = stFrom.uiVsId;
    stTo.uiAlarmId = stFrom.uiAlarmId;
    stTo.usSeverity = stFrom.usSeverity;
    stTo.usBoardId = stFrom.usBoardId;
    stTo.uiReason = stFrom.uiReason;
    stTo.usChassisId = stFrom.usChassisId;
    stTo.uiLocId = stFrom.uiLocId;
    CopyText(stTo.szAlarmText, stFrom.szAlarmText);
}

Block<CFG_ACTIVE_ALARM> TakeOff(CFG_ACTIVE_ALARM &stAlarm, CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListRemove(&Alarms(pstLocal), &stAlarm.stNode);
    return Block<CFG_ACTIVE_ALARM>(&stAlarm);
}

uint32_t DbmsErrorCause(uint32_t uiKind)
{
    return uiKind <= 2 ? 4 + uiKind : 7;
}

uint32_t NotifyDbmsError(uint8_t ucOper, uint32_t uiKind, uint32_t uiBoard, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_CfgEventNtfToApp(NOTICE_DBMS_ERROR, ucOper, uiKind, uiBoard, NOTICE_NONE, NOTICE_NONE, pstLocal);
}

// Once more, as of the time when it was raised first.
template <class... Para>
uint32_t RaiseAgain(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiSeverity, uint32_t uiCause,
                    const char *szFormat, Para... para)
{
    return SSP_Alarm(uiReporter, CFG_ALARM_RAISE, uiSeverity, &pstAlarm->stReportTime, pstAlarm->uiAlarmId, uiCause, 0,
                     szFormat, para...);
}

void RaiseDifference(uint32_t uiLocId, const QEB_SYSTIME &stNow, CFG_LOCAL_DATA *pstLocal)
{
    SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_RAISE, 2, &stNow, CFG_ALARM_APPDATA_NOT_SYNC, 0, 0, "");
    char szText[64];
    snprintf(szText, sizeof(szText), "inconsisten data exist in locid=%u.", uiLocId);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", 0, szText);
    CMF_InsertPadsInfo(CFG_PADS_APPDATA_NOT_SYNC, nullptr, 0, 0, pstLocal);

    // One alarm stands for all locations, so the list names none.
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, 0, 0, 0, CFG_ALARM_APPDATA_NOT_SYNC, 2);
    CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

void ClearDifference(CFG_ACTIVE_ALARM &stAlarm, const QEB_SYSTIME &stNow, CFG_LOCAL_DATA *pstLocal)
{
    const Block<CFG_ACTIVE_ALARM> pstGone = TakeOff(stAlarm, pstLocal);
    TellStandbyOf(*pstGone, true, pstLocal);
    SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, 2, &stNow, CFG_ALARM_APPDATA_NOT_SYNC, 0, 0, "");
}

bool IsQuietUpgrade(CFG_LOCAL_DATA *pstLocal)
{
    return IsUpgrading(pstLocal) && IsPolicyOn(CFG_POLICY_QUIET_UPGRADE, pstLocal);
}

bool IsDue(uint32_t uiTicks, uint32_t uiTickMs, uint32_t uiPeriodMs)
{
    return uint64_t(uiTicks) * uiTickMs % uiPeriodMs == 0;
}

} // namespace

CFG_ACTIVE_ALARM_BAK AlarmRecord(const CFG_ACTIVE_ALARM &stAlarm, bool bDelete)
{
    CFG_ACTIVE_ALARM_BAK stRec{};
    stRec.uiDelete = bDelete;
    stRec.uiVsId = stAlarm.uiVsId;
    stRec.uiAlarmId = stAlarm.uiAlarmId;
    stRec.usSeverity = stAlarm.usSeverity;
    stRec.usBoardId = stAlarm.usBoardId;
    stRec.uiReason = stAlarm.uiReason;
    stRec.uiActiveTicks = stAlarm.uiActiveTicks;
    memcpy(&stRec.stReportTime, &stAlarm.stReportTime, sizeof(stRec.stReportTime));
    stRec.usChassisId = stAlarm.usChassisId;
    stRec.uiLocId = stAlarm.uiLocId;
    return stRec;
}

// ---- The list

void CFG_SetActiveAlarmVal(CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiVsId, uint32_t uiReason, uint16_t usBoardId,
                           uint16_t usChassisId, uint32_t uiAlarmId, uint16_t usSeverity)
{
    pstAlarm->uiVsId = uiVsId;
    pstAlarm->uiReason = uiReason;
    pstAlarm->usBoardId = usBoardId;
    pstAlarm->usChassisId = usChassisId;
    pstAlarm->uiAlarmId = uiAlarmId;
    pstAlarm->usSeverity = usSeverity;
}

uint32_t CFG_ActiveAlarmAdd(const CFG_ACTIVE_ALARM *pstAlarm, const QEB_SYSTIME *pstTime, uint32_t uiBackup,
                            CFG_LOCAL_DATA *pstLocal)
{
    CFG_ACTIVE_ALARM *pstListed = CFG_ActiveAlarmGet(pstAlarm->uiVsId, pstAlarm->uiAlarmId, pstAlarm->usBoardId,
                                                     pstAlarm->uiLocId, pstAlarm->uiReason, pstLocal);
    if (pstListed) {
        CopyAlarm(*pstListed, *pstAlarm);
    } else {
        pstListed = NewBlock<CFG_ACTIVE_ALARM>(pstLocal);
        if (!pstListed)
            return Fail(CFG_ERR_MALLOC_FAILED, "ActiveAlarm");
        CopyAlarm(*pstListed, *pstAlarm);
        if (pstTime)
            pstListed->stReportTime = *pstTime;
        PLT_ListAddTail(&Alarms(pstLocal), &pstListed->stNode);
    }
    if (uiBackup)
        TellStandbyOf(*pstListed, false, pstLocal);
    return CFG_OK;
}

CFG_ACTIVE_ALARM *CFG_ActiveAlarmGet(uint32_t uiVsId, uint32_t uiAlarmId, uint16_t usBoardId, uint32_t uiLocId,
                                     uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(Alarms(pstLocal)))
        if (stAlarm.uiVsId == uiVsId && stAlarm.uiAlarmId == uiAlarmId &&
            IsSameCause(stAlarm, usBoardId, uiLocId, uiReason))
            return &stAlarm;
    return nullptr;
}

bool CFG_IsActAlarmExist(uint32_t uiAlarmId, CFG_LOCAL_DATA *pstLocal)
{
    return FindById(uiAlarmId, pstLocal);
}

bool CFG_AlarmDeleteCondition(const CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiVsId, uint32_t uiAlarmId, uint32_t uiReason,
                              CFG_LOCAL_DATA *)
{
    if (pstAlarm->uiVsId != uiVsId)
        return false;
    if (uiAlarmId == 0)
        return true;
    return pstAlarm->uiAlarmId == uiAlarmId &&
           (uiAlarmId != CFG_ALARM_STARTUP_INTEGRITY || pstAlarm->uiReason == uiReason);
}

uint32_t CFG_ActiveAlarmDelete(uint32_t uiVsId, uint32_t uiAlarmId, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(Alarms(pstLocal)))
        if (CFG_AlarmDeleteCondition(&stAlarm, uiVsId, uiAlarmId, uiReason, pstLocal))
            TellStandbyOf(*TakeOff(stAlarm, pstLocal), true, pstLocal);
    return CFG_OK;
}

void EndAlarmsOfVs(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    for (CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(Alarms(pstLocal))) {
        if (stAlarm.uiVsId != uiVsId)
            continue;
        const Block<CFG_ACTIVE_ALARM> pstGone = TakeOff(stAlarm, pstLocal);
        TellStandbyOf(*pstGone, true, pstLocal);
        if (!IsActiveBoard(pstLocal))
            continue;
        if (pstGone->uiAlarmId == CFG_ALARM_DBMS_ERROR)
            CFG_ActiveAlarmDeleteEndAlarm(pstGone.get(), 1, pstLocal);
        else if (pstGone->uiAlarmId == CFG_ALARM_STARTUP_INTEGRITY)
            SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, pstGone->usSeverity, &stNow, pstGone->uiAlarmId, 0, 0,
                      "%_T_4%_VSID", &pstGone->uiReason, uiVsId);
        else
            SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, pstGone->usSeverity, &stNow, pstGone->uiAlarmId, 0, 0,
                      "%_VSID", uiVsId);
    }
}

uint32_t CFG_ActiveAlarmDeleteByAlarmIdBoardId(uint32_t uiAlarmId, uint16_t usBoardId, uint32_t uiMode,
                                               uint32_t uiClear, uint32_t uiBackup, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(Alarms(pstLocal))) {
        const uint32_t uiIsThisBoard = stAlarm.usBoardId == usBoardId;
        if (stAlarm.uiAlarmId != uiAlarmId || uiIsThisBoard != uiMode)
            continue;
        const Block<CFG_ACTIVE_ALARM> pstGone = TakeOff(stAlarm, pstLocal);
        CFG_BackupActiveAlarmDelete(pstGone.get(), uiBackup, pstLocal);
        CFG_ActiveAlarmDeleteEndAlarm(pstGone.get(), uiClear, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_BackupActiveAlarmDelete(const CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal)
{
    return uiFlag ? TellStandbyOf(*pstAlarm, true, pstLocal) : CFG_OK;
}

uint32_t CFG_ActiveAlarmDeleteEndAlarm(const CFG_ACTIVE_ALARM *pstAlarm, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiFlag)
        return CFG_OK;
    QEB_SYSTIME stNow{};
    KEL_SystimeGet(&stNow);
    if (pstAlarm->uiAlarmId == CFG_ALARM_DBMS_ERROR) {
        SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, 2, &stNow, CFG_ALARM_DBMS_ERROR, 4, 0, "%u%u%_VSID",
                  pstAlarm->usChassisId, pstAlarm->usBoardId, pstAlarm->uiVsId);
        return NotifyDbmsError(CFG_ALARM_CLEAR, pstAlarm->uiReason, pstAlarm->usBoardId, pstLocal);
    }
    if (pstAlarm->uiAlarmId == CFG_ALARM_DBMS_DELETE_BOARD)
        return SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, 1, &stNow, CFG_ALARM_DBMS_DELETE_BOARD, 0, 0, "%u%u",
                         pstAlarm->usChassisId, pstAlarm->usBoardId);
    return CFG_OK;
}

void CFG_ActiveAlarmListFree(CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(Alarms(pstLocal)))
        TakeOff(stAlarm, pstLocal);
}

// ---- Reporting again

uint32_t CFG_ActiveAlarmTimeroutProc(uint32_t uiTickMs, uint32_t uiForce, CFG_LOCAL_DATA *pstLocal)
{
    if (IsQuietUpgrade(pstLocal))
        return CFG_OK;
    uint32_t &uiDetectTicks = pstLocal->stDebug.uiAlarmTicks;
    if (IsDue(++uiDetectTicks, uiTickMs, DETECT_MS) || uiForce) {
        CFG_DetectActiveAlarmProc(pstLocal);
        uiDetectTicks = 0;
    }
    for (CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(Alarms(pstLocal))) {
        ++stAlarm.uiActiveTicks;
        if (stAlarm.uiAlarmId == CFG_ALARM_DBMS_ERROR && IsDue(stAlarm.uiActiveTicks, uiTickMs, DBMS_ERROR_MS))
            CFG_DbmsErrorActiveAlarmReport(pstLocal->ThisCid, &stAlarm);
        if (uiForce || IsDue(stAlarm.uiActiveTicks, uiTickMs, REPORT_MS)) {
            CFG_ActiveAlarmReportProc(&stAlarm, pstLocal);
            stAlarm.uiActiveTicks = 0;
        }
    }
    return CFG_OK;
}

uint32_t CFG_ActiveAlarmReportProc(CFG_ACTIVE_ALARM *pstAlarm, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY)
        return CFG_OK;
    for (const auto &stRow : g_astCfgActAlmReportTbl)
        if (stRow.uiKey == pstAlarm->uiAlarmId)
            return stRow.pfn(pstLocal->ThisCid, pstAlarm);
    return CFG_OK;
}

// Which board is this one? As long as that is unknown, its own alarms can't be told from those of
// the others, and none is removed.
uint32_t CFG_ActiveAlarmProcAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    QEB_HARD_INFO stHard{};
    if (uint32_t uiRet = QEB_GetHard_Info(&stHard))
        return Fail(uiRet, "DEVINFOERR");
    CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_DELETE_BOARD, stHard.usBoardId, 0, 1, 0, pstLocal);
    return CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_ERROR, stHard.usBoardId, 0, 1, 0, pstLocal);
}

uint32_t CFG_ActiveAlarmProcWhenBackupGone(CFG_LOCAL_DATA *pstLocal)
{
    QEB_HARD_INFO stHard{};
    if (uint32_t uiRet = QEB_GetHard_Info(&stHard))
        return Fail(uiRet, "DEVINFOERR");
    return CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_ERROR, stHard.usBoardId, 0, 1, 0, pstLocal);
}

// ---- Broken databases

uint32_t CFG_ActiveAlarmReportDbmsError(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis,
                                        uint32_t uiBoard, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_ActAlmReportDbmsError(pstTime, uiKind, uiChassis, uiBoard, uiVsId, pstLocal->ThisCid);
}

uint32_t CFG_ActiveAlarmReportDbmsErrorEnd(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis,
                                           uint32_t uiBoard, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_ActAlmReportDbmsErrorEnd(pstTime, uiKind, uiChassis, uiBoard, uiVsId, pstLocal->ThisCid);
}

uint32_t CFG_ActAlmReportDbmsError(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis, uint32_t uiBoard,
                                   uint32_t uiVsId, uint32_t uiReporter)
{
    SSP_Alarm(uiReporter, CFG_ALARM_RAISE, 2, pstTime, CFG_ALARM_DBMS_ERROR, DbmsErrorCause(uiKind), 0, "%u%u%_VSID",
              uiChassis, uiBoard, uiVsId);
    return NotifyDbmsError(CFG_ALARM_RAISE, uiKind, uiBoard, g_pstCfgThis);
}

uint32_t CFG_ActAlmReportDbmsErrorEnd(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis, uint32_t uiBoard,
                                      uint32_t uiVsId, uint32_t uiReporter)
{
    return SSP_Alarm(uiReporter, CFG_ALARM_CLEAR, 2, pstTime, CFG_ALARM_DBMS_ERROR, DbmsErrorCause(uiKind), 0,
                     "%u%u%_VSID", uiChassis, uiBoard, uiVsId);
}

// ---- Application data that differ

void CFG_DetectActiveAlarmProc(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DetectAppDataDiffAlarm(pstLocal);
}

void CFG_DetectAppDataDiffAlarm(CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    CFG_ACTIVE_ALARM *pstAlarm = FindById(CFG_ALARM_APPDATA_NOT_SYNC, pstLocal);
    DEP_LOC_NODE stLoc{};
    const bool bDiffers = DEP_ExistSpecifyLocAppDataChkRslt(0, 0, &stLoc);
    if (pstAlarm && !bDiffers)
        ClearDifference(*pstAlarm, stNow, pstLocal);
    else if (!pstAlarm && bDiffers)
        RaiseDifference(stLoc.uiLocId, stNow, pstLocal);
}

// ---- How each alarm is reported again

uint32_t CFG_BackupFailureActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    if (pstAlarm->uiReason >= std::size(g_backupFailReason))
        return Fail(CFG_ERR_PARA_INVALID, "BackupFailReason");
    return RaiseAgain(uiReporter, pstAlarm, 2, 0, "%s", g_backupFailReason[pstAlarm->uiReason].szText);
}

uint32_t CFG_DbmsDeleteActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 1, 0, "%_VSID", pstAlarm->uiVsId);
}

uint32_t CFG_DBRestoreActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    if (IsPolicyOn(CFG_POLICY_RESTORE_ALARM, g_pstCfgThis))
        return CFG_OK;
    return RaiseAgain(uiReporter, pstAlarm, 2, 0, "%hu%_T_4%u%_VSID", pstAlarm->usBoardId, &pstAlarm->uiReason,
                      pstAlarm->uiReason, pstAlarm->uiVsId);
}

uint32_t CFG_SyncFailActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 3, 0, "%u", pstAlarm->uiReason);
}

uint32_t CFG_UnsavedActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 2, 0, "%_VSID", pstAlarm->uiVsId);
}

uint32_t CFG_DbmsErrorActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return CFG_ActAlmReportDbmsError(&pstAlarm->stReportTime, pstAlarm->uiReason, pstAlarm->usChassisId,
                                     pstAlarm->usBoardId, pstAlarm->uiVsId, uiReporter);
}

uint32_t CFG_DbmsProtectNodeActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 1, 1, "");
}

uint32_t CFG_DbmsDeleteBoardActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 1, 0, "%u%u", pstAlarm->usChassisId, pstAlarm->usBoardId);
}

uint32_t CFG_AppDataNotSynActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 2, 0, "");
}

uint32_t CFG_ConfigSlaveNotSynActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 2, NotSyncCause(), "");
}

uint32_t CFG_StartupNotSynActiveAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 2, NotSyncCause(), "%_VSID", pstAlarm->uiVsId);
}

uint32_t CFG_StartupIntegrityFailAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 2, 0, "%_T_4%_VSID", &pstAlarm->uiReason, pstAlarm->uiVsId);
}

uint32_t CFG_GenerateMiniSystemConfigRecoveryAlarmReport(uint32_t uiReporter, const CFG_ACTIVE_ALARM *pstAlarm)
{
    return RaiseAgain(uiReporter, pstAlarm, 2, 0, "");
}

const CFG_KEY_ROW<CFG_ALARM_REPORT> g_astCfgActAlmReportTbl[13] = {
    {CFG_ALARM_RESTORE_FAILED, CFG_DBRestoreActiveAlarmReport},
    {CFG_ALARM_DBMS_DELETE, CFG_DbmsDeleteActiveAlarmReport},
    {CFG_ALARM_DBMS_DELETE_BOARD, CFG_DbmsDeleteBoardActiveAlarmReport},
    {CFG_ALARM_SYNC_FAIL, CFG_SyncFailActiveAlarmReport},
    {CFG_ALARM_DBMS_ERROR, CFG_DbmsErrorActiveAlarmReport},
    {CFG_ALARM_DBMS_PROTECT_NODE, CFG_DbmsProtectNodeActiveAlarmReport},
    {CFG_ALARM_APPDATA_NOT_SYNC, CFG_AppDataNotSynActiveAlarmReport},
    {CFG_ALARM_CONFIG_NOT_SYNC, CFG_ConfigSlaveNotSynActiveAlarmReport},
    {CFG_ALARM_STARTUP_NOT_SYNC, CFG_StartupNotSynActiveAlarmReport},
    {CFG_ALARM_STARTUP_INTEGRITY, CFG_StartupIntegrityFailAlarmReport},
    {CFG_ALARM_MINI_SYSTEM, CFG_GenerateMiniSystemConfigRecoveryAlarmReport},
    {CFG_ALARM_BACKUP_FAIL, CFG_BackupFailureActiveAlarmReport},
    {CFG_ALARM_UNSAVED, CFG_UnsavedActiveAlarmReport},
};

uint32_t NotSyncCause()
{
    return IsPolicyOn(CFG_POLICY_ALARM_CAUSE, g_pstCfgThis) ? 2 : 1;
}

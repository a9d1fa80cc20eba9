#include "debug/alarm/backup_alarm.h"

#include "debug/alarm/active_alarm.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "platform/log/alarm.h"

const CFG_BAK_FAIL_REASON g_backupFailReason[2] = {
    {CFG_BAKFAIL_NO_SPACE, "backup failed due to no enough disk space"},
    {CFG_BAKFAIL_CHECKPOINT, "checkpoint backup failed"},
};

namespace
{

uint32_t SignalAlarm(uint32_t uiAction, uint32_t uiReason, const QEB_SYSTIME &stNow, const CFG_LOCAL_DATA *pstLocal)
{
    return SSP_Alarm(pstLocal->ThisCid, uiAction, CFG_ALARM_SEVERITY, &stNow, CFG_ALARM_BACKUP_FAIL, 0, 0, "%s",
                     g_backupFailReason[uiReason].szText);
}

} // namespace

uint32_t CFG_ReportBackupFailAlarm(uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    if (uiReason > CFG_BAKFAIL_CHECKPOINT)
        return 1;
    if (CFG_IsBackupFailAlarmExist(uiReason, pstLocal))
        return CFG_OK;
    // The list has one place for this alarm: the other reason would never be cleared.
    CFG_ReportBackupFailAlarmClear(uiReason ^ 1, pstLocal);

    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    if (uint32_t uiRet = SignalAlarm(CFG_ALARM_RAISE, uiReason, stNow, pstLocal))
        return Fail(uiRet, "SSP_Alarm");
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, uiReason, 0, 0, CFG_ALARM_BACKUP_FAIL, CFG_ALARM_SEVERITY);
    return CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

bool CFG_IsBackupFailAlarmExist(uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(pstLocal->stDebug.stActiveAlarmList))
        if (stAlarm.uiAlarmId == CFG_ALARM_BACKUP_FAIL && stAlarm.uiReason == uiReason)
            return true;
    return false;
}

uint32_t CFG_ReportBackupFailAlarmClear(uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    if (uiReason > CFG_BAKFAIL_CHECKPOINT)
        return 1;
    if (!CFG_IsBackupFailAlarmExist(uiReason, pstLocal))
        return CFG_OK;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    if (uint32_t uiRet = SignalAlarm(CFG_ALARM_CLEAR, uiReason, stNow, pstLocal))
        return Fail(uiRet, "SSP_Alarm");
    return CFG_ActiveAlarmDelete(0, CFG_ALARM_BACKUP_FAIL, uiReason, pstLocal);
}

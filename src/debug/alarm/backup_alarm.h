// The alarm of a standby that could not be told something: it may lack configuration or checkpoints.
#pragma once
#include "cfg.h"

// Why it was raised.
struct CFG_BAK_FAIL_REASON {
    uint32_t uiReason;
    char szText[256];
};
inline constexpr uint32_t CFG_BAKFAIL_NO_SPACE = 0;
inline constexpr uint32_t CFG_BAKFAIL_CHECKPOINT = 1;
inline constexpr uint32_t CFG_ALARM_BACKUP_FAIL = 0x08152001;

extern "C" {

extern const CFG_BAK_FAIL_REASON g_backupFailReason[2];

// One reason is active at a time.
uint32_t CFG_ReportBackupFailAlarm(uint32_t uiReason, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsBackupFailAlarmExist(uint32_t uiReason, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportBackupFailAlarmClear(uint32_t uiReason, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

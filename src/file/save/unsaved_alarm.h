// A configuration that has been left unsaved for days raises an alarm, one for each virtual
// system.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ALARM_UNSAVED = 0x0815200D;

enum CFG_UNSAVED_END : uint32_t {
    CFG_UNSAVED_END_SAVED = 0,
    CFG_UNSAVED_END_STARTUP_CHANGED = 1, // the configuration stays unsaved
};

// Mirrored to the standby as it stands.
struct CFG_UNSAVED_REC {
    uint32_t uiReserved;
    uint32_t uiUnsavedVsNum;
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiUnsaved;
    uint32_t uiDayCount;
};
static_assert(sizeof(CFG_UNSAVED_REC) == 24);

extern "C" {

bool CFG_IsUnsavedAlarmExist(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportUnsavedAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);      // once
uint32_t CFG_ReportUnsavedAlarmClear(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // if it is active

void CFG_VsConfigurationUnsavedAlarmEnd(uint32_t uiVrID, uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
void CFG_AllVsConfigurationUnsavedAlarmClear(CFG_LOCAL_DATA *pstLocal);
void CFG_unsavedVsCountMinusOne(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupUnsaved(const CFG_UNSAVED_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The settings of a domain's automatic saves, and the times of its last saves.
#pragma once
#include "file/domain.h"

inline constexpr uint32_t CFG_AUTOSAVE_DEFAULT_CPU_LIMIT = 50; // percent

// The settings as they are configured and stored.
#pragma pack(push, 1)
struct CFG_AUTOSAVE_REC {
    uint32_t uiInterval; // minutes
    uint32_t uiDelay;    // minutes
    uint32_t uiCpulimit; // percent
    uint32_t uiVrId;
    uint8_t ucIntervalSw;
    uint8_t ucDelaySw;
    uint8_t ucDailySw;
    uint8_t aucDailyTime[3]; // hour, minute, second
    uint32_t uiIncFileSize;
};
#pragma pack(pop)
static_assert(offsetof(CFG_AUTOSAVE_REC, ucIntervalSw) == 16 && offsetof(CFG_AUTOSAVE_REC, uiIncFileSize) == 22);

extern "C" {

// The block of the domain that holds the virtual system's configuration; null without domain.
CFG_AUTOSAVE_CB *CFG_GetAutoSaveCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// The block of exactly this domain.
CFG_BACKUP_CYCLE_CB *CFG_GetCycleBackupCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

void CFG_AutoSaveDefault(CFG_AUTOSAVE_CB *pstAutoSave);
bool CFG_AutoSaveEnabled(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);

// Take over all settings, or one switch with its value, the CPU limit and the file size.
uint32_t CFG_SetAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetIntervalAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetDelayAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetDailyAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

// Save times: slot 0 automatic saves, 1 all others; null above. The time is a new 11-byte copy
// whose year is in network byte order; the caller frees it. The zone is the slot's own 102 bytes.
uint8_t *CFG_GetQvCfgSaveTime(const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetQvCfgSaveTime(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, CFG_LOCAL_DATA *pstLocal); // to now
char *CFG_GetZoneName(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, CFG_LOCAL_DATA *pstLocal);
void CFG_SetZoneName(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, const char *pcZone, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

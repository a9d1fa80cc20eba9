// Automatic saves of a domain: every so many minutes, some minutes after a change, and daily.
#pragma once
#include "cfg.h"
#include "debug/name_table.h"
#include "file/domain.h"
#include "file/save/save.h"
#include "frame/state/auto_save_settings.h"

// Minutes. What would have to wait longer is not left to automatic saves.
inline constexpr uint32_t CFG_AUTOSAVE_LONG_WAIT = 2880;

// Why an automatic save was started (uiSaveType of the block).
enum CFG_AUTOSAVE_START : uint32_t {
    CFG_AUTOSAVE_START_CYCLE = 0,
    CFG_AUTOSAVE_START_DELAY = 1,
    CFG_AUTOSAVE_START_ALL_VS = 2,
    CFG_AUTOSAVE_START_NET2STARTUP = 3,
    CFG_AUTOSAVE_START_DEL_STARTUP = 4,
    CFG_AUTOSAVE_START_DAILY = 5,
    CFG_AUTOSAVE_START_BACKUP_SERVER = 6,
    CFG_AUTOSAVE_START_CMD_STARTUP = 7,
    CFG_AUTOSAVE_START_REBOOT = 8,
    CFG_AUTOSAVE_START_BACKUP_LOCAL = 9,
    CFG_AUTOSAVE_START_DETECTION = 10,
};

extern "C" {

// What a changed switch means for its timer.
typedef uint32_t CFG_AUTOSAVE_SWITCH_FN(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *pstAtom, const CFG_AUTOSAVE_REC *pstRec,
                                        CFG_LOCAL_DATA *pstLocal);
struct CFG_AUTOSAVE_FUNC_ROW {
    uint32_t uiKind; // CFG_AUTOSAVE_TIMER
    uint32_t uiOldSwitch;
    uint32_t uiNewSwitch;
    CFG_AUTOSAVE_SWITCH_FN *pfn;
};
extern const CFG_AUTOSAVE_FUNC_ROW g_astCfgAutoSaveFuncTbl[12];
extern const CFG_VALUE_TEXT g_astCfgAutoSaveStartDescrMap[12];

CFG_AUTOSAVE_SWITCH_FN *CFG_GetAutoSaveFunc(uint32_t uiKind, uint32_t uiOldSwitch, uint32_t uiNewSwitch,
                                            CFG_LOCAL_DATA *pstLocal);
CFG_AUTOSAVE_SWITCH_FN CFG_CycleAutoSaveDisable2Enable;
CFG_AUTOSAVE_SWITCH_FN CFG_CycleAutoSaveDisable2Disable;
CFG_AUTOSAVE_SWITCH_FN CFG_CycleAutoSaveEnable2Enable;
CFG_AUTOSAVE_SWITCH_FN CFG_CycleAutoSaveEnable2Disable;
CFG_AUTOSAVE_SWITCH_FN CFG_DelayAutoSaveDisable2Enable;
CFG_AUTOSAVE_SWITCH_FN CFG_DelayAutoSaveDisable2Disable;
CFG_AUTOSAVE_SWITCH_FN CFG_DelayAutoSaveEnable2Enable;
CFG_AUTOSAVE_SWITCH_FN CFG_DelayAutoSaveEnable2Disable;
CFG_AUTOSAVE_SWITCH_FN CFG_DailyAutoSaveDisable2Enable;
CFG_AUTOSAVE_SWITCH_FN CFG_DailyAutoSaveDisable2Disable;
CFG_AUTOSAVE_SWITCH_FN CFG_DailyAutoSaveEnable2Enable;
CFG_AUTOSAVE_SWITCH_FN CFG_DailyAutoSaveEnable2Disable;

// The settings: configured, and restored (a CFG_AUTOSAVE_REC).
CFG_ATOM_FN CFG_OnAtomClassIsAutoSave;
uint32_t CFG_AutoSaveProcess(uint16_t usOpCode, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal);

// Only the active board saves.
void CFG_AutoSaveOnPromptPrimary(CFG_LOCAL_DATA *pstLocal);
void CFG_AutoSaveOnStopPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveStartTimerByCB(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
void CFG_AutoSaveDestroyTimer(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiKind, CFG_LOCAL_DATA *pstLocal);
// Ends all that runs for the block: also when the board has just stopped to be the active one.
void CFG_DestroyAutoSaveCB(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);

CFG_TIMEOUT_FN CFG_AutoSaveCycleTimeout;
CFG_TIMEOUT_FN CFG_AutoSaveOnceTimeout;
CFG_TIMEOUT_FN CFG_AutoSaveDailyTimeout;
// Starts the daily save when its minute has come, once.
void CFG_JudgeDailyAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);

void CFG_UpdateSaveTime(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal); // at the end of every save

} // extern "C"

// An automatic save was refused or has failed: if a change was to be saved after a delay, another one follows after that.
void DelaySaveAgain(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);

// The timers of a domain's automatic saves, and the one that holds them back.
#pragma once
#include "file/domain.h"
#include "frame/time/timer.h"

// Which of the timers is meant.
enum CFG_AUTOSAVE_TIMER : uint32_t { CFG_AUTOSAVE_CYCLE = 5, CFG_AUTOSAVE_ONCE = 6, CFG_AUTOSAVE_DAILY = 7 };

// What the forbid timer of automatic saves owns.
struct CFG_AUTOSAVE_FORBID {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint16_t usCount;    // expiries so far
    uint16_t usMaxCount; // the prohibition ends with this one
};

extern "C" {

// By CFG_AUTOSAVE_TIMER. Another type has no timer: null.
CFG_BASE_TIMER *CFG_AutoSaveGetTimer(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiType, uint32_t *puiEvt,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveStartTimer(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiMs, uint32_t uiLoop, uint32_t uiType,
                                CFG_LOCAL_DATA *pstLocal);
bool CFG_AutoSaveTimerStarted(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiType, CFG_LOCAL_DATA *pstLocal);

// While this timer runs there are no automatic saves. Its last expiry starts one.
uint32_t CFG_AutoSaveForbidTimerStart(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiEvt, uint32_t uiMinutes,
                                      uint16_t usMaxCount, uint32_t uiLoop, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveForbidTimerDestroy(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveForbidTimerDestroyForVs(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_AutoSaveForbidTimerOutProc;

} // extern "C"

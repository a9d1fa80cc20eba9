// Two more reasons to save without being asked: a device that was started from a package saves
// once, and changes that nobody saves are noticed.
#pragma once
#include "cfg.h"
#include "file/domain.h"

inline constexpr uint32_t CFG_FIRST_SAVE_RETRY_MS = 60000;

// One byte of the component's state. After a save that could not start, the next attempts come
// 1, 3, 6 and 12 ticks later.
struct CFG_SAVE_DETECTION {
    uint16_t usNeedSave : 1;
    uint16_t usRetreatType : 2;
    uint16_t usAgingCycle : 5; // CFG_SAVE_DETECTION_NOT_COUNTING: the count has not begun
    uint16_t usOther : 8;
};
static_assert(sizeof(CFG_SAVE_DETECTION) == 2);
inline constexpr uint16_t CFG_SAVE_DETECTION_NOT_COUNTING = 31;

extern "C" {

uint32_t CFG_StartFirstSave(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartFirstSaveRetryTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_AutoSaveFirstSaveRetryTimerOut;
void CFG_AutoSaveSubTransFreeForFirstSave(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

void CMF_SAVE_DETECTION_Proc(CFG_LOCAL_DATA *pstLocal); // at every long-time tick
void CMF_SAVE_DETECTION_UpdateAgingCycle(CFG_LOCAL_DATA *pstLocal);
bool CMF_SAVE_DETECTION_IsDoingSave(CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_SAVE_DETECTION_NotifyToSave(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Something is to be saved, and counting when begins anew, unless it has been noted already.
void NoteUnsaved(CFG_LOCAL_DATA *pstLocal);
void ForgetUnsaved(CFG_LOCAL_DATA *pstLocal);
// A save that detection asked for has ended. The need is over once the startup file has all changes: only
// this keeps detection from saving for ever.
void EndDetectedSave(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

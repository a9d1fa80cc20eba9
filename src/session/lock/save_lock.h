// Locks by which somebody keeps the saves of a domain out, as if one ran. They may overlap.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"

struct CFG_SCRIPT_LOCK_PARA;

extern "C" {

uint32_t CFG_LockForSaveExclusive(uint32_t uiLrID, uint32_t uiVrID, const CFG_SCRIPT_LOCK_PARA *pstPara,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnLockForSaveExclusive(uint32_t uiLrID, uint32_t uiVrID, const CFG_SCRIPT_LOCK_PARA *pstPara,
                                    CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_LockSaveExclusiveTimeOut;

} // extern "C"

// A session ends, and with it its locks that have no time of their own.
void EndSaveLocksOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void EndSaveLocks(CFG_LOCAL_DATA *pstLocal); // the component ends

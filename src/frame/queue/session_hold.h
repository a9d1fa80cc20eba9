// After a conflict or an update a session keeps the domain's configuration to itself for a
// while: the exclusive lock is held for the time that the session's record names.
//
// Start takes the lock, stop and expiry give it back; without a timer there is no lock. A
// session has one hold at a time, and its record says which (stWaitEvt.uiEvt, 0 none).
#pragma once
#include "frame/time/timer.h"

struct CFG_SSN_WAIT_PARA; // session/create_session.h

struct CFG_SESSION_HOLD {
    DLL_NODE stNode;
    uint16_t usSessionId;
    CFG_BASE_TIMER stTimer; // owner: this
};

extern "C" {

uint32_t CFG_LockForConfigConflict(uint16_t usSessionId, const CFG_SSN_WAIT_PARA *pstWait, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopConflictProtectTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LockForUpdateHold(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopUpateHoldTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_ConflictProtectTimeOut;
CFG_TIMEOUT_FN CFG_UpdateHoldTimeOut;

} // extern "C"

void FreeSessionHolds(CFG_LOCAL_DATA *pstLocal);

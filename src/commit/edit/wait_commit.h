// The timer that drops edits which lock the configuration and are never committed. There is one in
// the whole component.
#pragma once
#include "frame/time/timer.h"

struct CFG_WAIT_COMMIT_TIMER {
    CFG_TIMER_PARA stPara; // its owner is the session record
    uint64_t hTimer;
    uint32_t uiMs;
};
inline constexpr uint32_t CFG_WAIT_COMMIT_MS = 600000;

extern "C" {

// Starts only for a session that holds the lock of its edits, and while no other one waits.
// Stopping is for the session that it waits for; for any other nothing happens.
uint32_t CFG_StartWaitCommitTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopWaitCommitTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_WaitCommitTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

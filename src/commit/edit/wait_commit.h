// The timers that drop edits which lock the configuration and are never committed: one for each
// session that has some. With virtual systems there may be several. The depository keeps the first.
#pragma once
#include "frame/time/timer.h"

struct CFG_WAIT_COMMIT_TIMER {
    CFG_TIMER_PARA stPara; // its owner is the session record
    uint64_t hTimer;
    uint32_t uiMs;
    CFG_WAIT_COMMIT_TIMER *pstNext;
};
inline constexpr uint32_t CFG_WAIT_COMMIT_MS = 600000;

extern "C" {

// Starts only for a session that holds the lock of its edits; a timer that runs already goes on.
// Stopping does nothing for a session without one.
uint32_t CFG_StartWaitCommitTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopWaitCommitTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_WaitCommitTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether a timer waits for this session's commit.
bool IsCommitAwaited(uint16_t usSessionId);

// Messages that a CPU limit has left in their connections: the limits' timers take them in, round
// by round, while the processor allows.
#pragma once
#include "frame/peer/access_limit.h"

extern "C" {

CFG_TIMEOUT_FN CFG_CpuLimitTimeOut;
CFG_TIMEOUT_FN CFG_AccessOperCpuLimitTimeOut;
// After a round: goes on while there was something to take in.
uint32_t CFG_AccessOperCpuLimitTimer(uint32_t uiLimitedNum, uint32_t uiOtherNum, CFG_ACCESS_CPULIMIT_CB *pstCb,
                                     CFG_LOCAL_DATA *pstLocal);

} // extern "C"

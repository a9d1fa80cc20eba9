// The requests that wait in the queues.
#pragma once
#include "debug/registration.h"

extern "C" {

CFG_DBG_FORMAT_FN CFG_DBG_FormatQueueInfo;

// Now and then they are written to the log.
uint32_t CFG_PADS_InitMutexInfoTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PADS_StopMutexInfoTimer(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_PADS_MutexInfoTimeOut;

} // extern "C"

// The end of the component: everything that construction and the work since then have made is
// released, however far construction came. So each subject's own end accepts that its
// beginning never ran, and that it is called twice.
#pragma once
#include "cfg.h"

extern "C" {

// The framework's entry at shutdown, when the worker threads are done. The local data itself
// stays the framework's.
uint32_t CFG_CompDestruct(CFG_LOCAL_DATA *pstLocal);

// Its steps.
void CFG_CompDestruct1(CFG_LOCAL_DATA *pstLocal);
void CFG_CompDestructTimerStop(CFG_LOCAL_DATA *pstLocal);
void CFG_EnvDestroy(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestoryPerModule(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The whole end but for the report: also what a failed construction leaves to be done.
void ReleaseComponent(CFG_LOCAL_DATA *pstLocal);

// The first build-run waits for the DBMS component, and longer while the processor is busy.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_FIRST_BUILDRUN_STEP_MS = 30000; // unless a policy says otherwise

extern "C" {

CFG_TIMEOUT_FN CFG_TimerDbmsWaitFirstBuildrunStep_Proc;

// uiCores, uiUsage: what the decision to wait was based on.
uint32_t CFG_StartFirstBuildrunDelayTimer(uint32_t uiCid, uint32_t uiCores, uint32_t uiUsage, CFG_LOCAL_DATA *pstLocal);
// After a failed request (uiRet not 0): tries again later. The message may be null.
uint32_t CFG_RestartFirstBuildrunDelayTimer(uint32_t uiRet, uint32_t uiLrID, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

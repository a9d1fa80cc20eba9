// With which configuration identifiers a start goes on: those that its database and the points have reached, or new ones
// behind a text. They tell also whether the startup file is what runs.
#pragma once
#include "cfg.h"

extern "C" {

// uiBuildrun 1: a text has been replayed.
uint32_t CFG_UpdateLrConfigIDAfterRestore(uint32_t uiBuildrun, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CalcStartupConfigIDAfterRestore(const char *szStartup, uint32_t uiBuildrun, uint32_t uiConfigId,
                                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitVsAllConfigIDAfterBuildrunRestore(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// On a standby whose database says nothing.
uint32_t CFG_ResetAllConfigIDForSlave(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

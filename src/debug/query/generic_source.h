// Blocks that generic debug queries read as they stand: the local data and the domains.
#pragma once
#include "cfg.h"
#include "platform/log/debug_query.h"

extern "C" {

extern const GENDBG_SOURCE g_astCfgGenDsTable[2];

uint32_t CFG_RegisterGendbgLib(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLocalDataAllFirst(void **ppvBlock, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAllVrCtrlCBAllFirst(void **ppvBlock, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);
// Behind pvPrevious when uiFromPrevious is 1, else behind *ppvBlock.
uint32_t CFG_GetAllVrCtrlCBAllNext(void **ppvBlock, uint32_t *puiLen, void *pvPrevious, uint32_t uiFromPrevious,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAllVrCtrlCBKey(void *pvBlock, void *pvKey, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

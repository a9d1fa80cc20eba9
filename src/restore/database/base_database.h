// The running database of a domain before any text is replayed: the model's defaults, and for
// mixed startup files what their database holds.
#pragma once
#include "cfg.h"

extern "C" {

uint32_t CFG_BuildBaseRDB(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiMasterDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreBaseRDB(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeDb2BaseRDB(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiMasterDbId, const char *szPath,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_InitVeriCodeData(uint32_t uiMasterDbId, uint32_t uiLrID, uint32_t uiReserved, uint32_t uiRdbId,
                              CFG_LOCAL_DATA *pstLocal);

} // extern "C"

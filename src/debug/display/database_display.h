// The platform's databases: which there are, what was done with them, and their configuration points.
#pragma once
#include "debug/registration.h"

extern "C" {

CFG_DBG_FORMAT_FN CFG_DBG_FormatDBDiffPoints;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgCommtInformation;
CFG_DBG_FORMAT_FN CFG_DBG_FormatDbOperationRecord;

uint32_t CFG_DBG_DisplayALLDbOperationRecord(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint);
uint32_t CFG_DBG_DisplayAllDb(void *pvOutput, CMF_DBG_PRINT pfnPrint);
void CFG_DBG_FreeDbInfo(char **pszNames, uint32_t uiNum);

} // extern "C"

// Empties the stores of trace records. A store with few records is left alone.
#pragma once
#include "debug/registration.h"

extern "C" {

// The action of debug type 84.
CFG_DBG_FORMAT_FN CFG_DBG_FormatClearDebugInfomation;
CFG_DBG_DATA_FN CFG_DBG_ClearDebugInfomation;

uint32_t CFG_DBG_ClearSpecialDebugType(uint32_t uiType);
uint32_t CFG_DBG_ClearCommonDebugType(uint32_t uiPara); // all that may be cleared
bool CFG_DBG_DebugTypeCanBeDeleted(uint32_t uiType);
bool CFG_DBG_IsRecordNumberOK(uint32_t uiType, uint32_t uiPara);

} // extern "C"

// Names of numbers, as logs and displays show them.
#pragma once
#include <span>

#include "cfg.h"

extern "C" {

extern const char *const g_apszCfgErrCodeNameTbl[256]; // by result code minus CFG_ERR_BASE
extern const CFG_VALUE_TEXT g_astCfgAutoSaveStartDescrMap[12];
extern const CFG_VALUE_TEXT g_astCfgAutoSaveEndDescrMap[13];

// Never null: an unknown value has a text of its own.
const char *CFG_DBG_GetSessionStateDes(uint32_t uiState);
const char *CFG_GetNameByValue(uint32_t uiValue, const CFG_NAME_VALUE *pstTbl, uint32_t uiNum);
const char *CFG_GetAutoSaveNameByValue(uint32_t uiValue);
const char *CFG_GetAutoSaveEndByValue(uint32_t uiValue);
const char *CFG_GetFsmStatusName(uint32_t uiState);
const char *CFG_GetFsmEvtName(uint32_t uiEvt);

} // extern "C"

// The name of a number in a table, or the given text when it has none.
const char *NameOf(uint32_t uiValue, std::span<const CFG_NAME_VALUE> rows, const char *szUnknown);
const char *NameOf(uint32_t uiValue, std::span<const CFG_VALUE_TEXT> rows, const char *szUnknown);

// For columns: names without the beginning that all of their kind have.
const char *ShortStateName(uint32_t uiSessionState);
const char *ShortMsgTypeName(uint8_t ucMsgType);
const char *ShortOperName(uint16_t usOper);

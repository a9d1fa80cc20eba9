// Messages, states and reasons in words, for the debug log and the displays.
#pragma once
#include "cfg.h"

extern "C" {

extern const char *const g_apszCfgErrCodeNameTbl[256]; // by result code minus CFG_ERR_BASE
extern const CFG_VALUE_TEXT g_astCfgAutoSaveStartDescrMap[12];
extern const CFG_VALUE_TEXT g_astCfgAutoSaveEndDescrMap[13];

// Print one message at debug level: head, result and blocks. The text says what happens to it.
uint32_t CFG_MsgDebug(uint32_t uiSender, uint32_t uiReceiver, const char *szText, const DMS_MSG *pstMsg);
uint32_t CFG_MsgHeaderDebug(const char *szText, uint32_t uiSender, uint32_t uiReceiver, uint8_t ucMsgType,
                            uint8_t ucPhase, const DMS_MSG *pstMsg);
uint32_t CFG_MsgResultDebug(const DMS_MSG *pstMsg);
uint32_t CFG_MsgBlockDebug(const DMS_MSG *pstMsg);
uint32_t CFG_AppcfgiMsgDebug(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SsnFsmDebug(const char *szText, uint16_t usSessionId, uint32_t uiState, uint8_t ucMsgType,
                         uint8_t ucPhase);

// Never null: an unknown value has a text of its own.
const char *CFG_DBG_GetSessionStateDes(uint32_t uiState);
const char *CFG_GetNameByValue(uint32_t uiValue, const CFG_NAME_VALUE *pstTbl, uint32_t uiNum);
const char *CFG_GetAutoSaveNameByValue(uint32_t uiValue);
const char *CFG_GetAutoSaveEndByValue(uint32_t uiValue);
const char *CFG_GetFsmStatusName(uint32_t uiState);
const char *CFG_GetFsmEvtName(uint32_t uiEvt);

} // extern "C"

// Messages and steps of a session in words, for the debug log.
#pragma once
#include "cfg.h"

extern "C" {

// Print one message at debug level: head, result and blocks. The text says what happens to it.
uint32_t CFG_MsgDebug(uint32_t uiSender, uint32_t uiReceiver, const char *szText, const DMS_MSG *pstMsg);
uint32_t CFG_MsgHeaderDebug(const char *szText, uint32_t uiSender, uint32_t uiReceiver, uint8_t ucMsgType,
                            uint8_t ucPhase, const DMS_MSG *pstMsg);
uint32_t CFG_MsgResultDebug(const DMS_MSG *pstMsg);
uint32_t CFG_MsgBlockDebug(const DMS_MSG *pstMsg);
uint32_t CFG_AppcfgiMsgDebug(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SsnFsmDebug(const char *szText, uint16_t usSessionId, uint32_t uiState, uint8_t ucMsgType,
                         uint8_t ucPhase);

} // extern "C"

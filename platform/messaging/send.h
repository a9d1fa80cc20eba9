// Sending, and holding senders back while a receiver has too much to do.
#pragma once
#include <cstdint>

#include "platform/forward.h"

inline constexpr uint32_t PLT_ERR_NO_RECEIVER = 0x22801001; // unknown or not running
inline constexpr uint32_t QEB_MSG_QUE_ID_APP_1ST = 3;

extern "C" {

// Sends a message of uiLen bytes to a component or process identifier, the sender's own
// included. usRecvIid is interface * 256 + sub-interface. The message belongs to the platform
// from then on, also after a failure. There is one order for all: the queue number is only
// counted, and gives no priority. May be called from any thread.
uint32_t QEB_SEND_MSG(uint32_t uiReceiver, uint32_t uiQueue, uint16_t usRecvIid, DMS_MSG *pstMsg, uint32_t uiLen);

// Sends an application-interface message by what it says itself: interface, sub-interface, length.
uint32_t CMF_SndMsg(uint32_t uiReceiver, DMS_MSG *pstMsg);

// How many messages of a queue number wait at a component; numbers from 31 on count together.
// Of a component in another process: those that this process sent and it has not yet taken.
uint32_t QEB_GetCompQueMsgNum(uint32_t uiCid, uint32_t uiQueue, uint32_t *puiNum);

// A message, or null while the receiver has too much to do: 200 messages wait there, or it
// has held this sender back. Every sender that was refused gets one release notice (interface
// 0, sub-interface 7, the receiver's identifier at offset 8) when he may try again.
DMS_MSG *QEB_MsgFlowCtrlAlloc_F(uint32_t uiSender, uint32_t uiReceiver, uint32_t uiLen, const char *pszFile,
                                uint32_t uiLine);
// 1: hold the sender's flow-controlled messages to this component back; 3: let them go on.
uint32_t DMS_MsgFlowCtrlAdjust(uint32_t uiSenderCid, uint32_t uiOwnPid, uint32_t uiType);

} // extern "C"

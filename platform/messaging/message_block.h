// A message: one block with a body of up to 65,535 bytes and, in front of it where nobody
// looks, the platform's own head with sender, receiver, length and interface.
//
// A DMS_MSG pointer points at the body. Whatever length was asked for, there is room for the
// longest body, so a message grows in place and never moves. The body is zero at first.
// Who writes behind the length that he asked for raises the length, too (DMS_MsgLenSet, the
// send, or the big-endian length in the body's first two bytes).
//
// All functions here may be called from any thread; one message belongs to one thread.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/forward.h"

inline constexpr uint32_t PLT_MSG_MAX = 65535; // the longest body

extern "C" {

// What every body begins with. The length and the transaction number are always big-endian.
struct DMS_MSG {
    uint16_t usLenBe;
    uint8_t ucFlag;
    uint8_t ucMsgType;
    uint32_t uiTransNoBe;
};

// Allocations of messages that failed; those who ask for messages count here.
extern uint32_t g_uiMsgAllocFailCount;

// A new message; the owner is its sender. Null when memory is short or the length is above 65,535.
DMS_MSG *QEB_MsgAlloc_F(uint32_t uiOwner, uint32_t uiLen, const char *pszFile, uint32_t uiLine);
DMS_MSG *QEB_MsgMgntAlloc_F(uint32_t uiOwner, uint32_t uiLen, const char *pszFile, uint32_t uiLine);

// Frees a message; null is allowed. Never for a message that a handler was given or that was sent.
void DMS_MsgFree(DMS_MSG *pstMsg);
void CMF_FreeMsg(DMS_MSG *pstMsg);
DMS_MSG *CMF_FreeMsgRtnPtr(DMS_MSG *pstMsg); // always null, for p = CMF_FreeMsgRtnPtr(p)

// The fields of the platform's head. Getters answer 0 for a null pointer.
// The length is the platform's, not the body's own field. More than 65,535 is not taken.
uint32_t DMS_MsgLenGet(const DMS_MSG *pstMsg);
void DMS_MsgLenSet(DMS_MSG *pstMsg, uint32_t uiLen);
uint32_t DMS_MsgSendCidGet(const DMS_MSG *pstMsg);
void DMS_MsgSendCidSet(DMS_MSG *pstMsg, uint32_t uiCid);
uint32_t DMS_MsgRecvCidGet(const DMS_MSG *pstMsg);
void DMS_MsgRecvCidSet(DMS_MSG *pstMsg, uint32_t uiCid);
uint8_t DMS_QEB_MSG_GET_INTF(const DMS_MSG *pstMsg);
void DMS_QEB_MSG_SET_INTF(DMS_MSG *pstMsg, uint8_t ucIntf);
uint8_t DMS_QEB_MSG_GET_SUB_INTF(const DMS_MSG *pstMsg);
void DMS_QEB_MSG_SET_SUB_INTF(DMS_MSG *pstMsg, uint8_t ucSubIntf);
// Interface * 256 + sub-interface; 3 for a timer message.
uint16_t DMS_MsgRecvIidGet(const DMS_MSG *pstMsg);

// The application's process identifier at offset 40 of an application-interface message.
uint32_t CMF_GetAppPID(const DMS_MSG *pstMsg);

// Whether the body's own length field fits the message and the head of its interface; for
// requests between the boards also whether their block fits. Later readers rely on it.
uint32_t CMF_CheckQEBMsgValidity(const DMS_MSG *pstMsg);

// A private copy of a message with its addresses, from which the message can be built again
// as often as needed. Null on failure; null is allowed in Destruct.
void *CMF_MsgHolder_Construct(const DMS_MSG *pstMsg);
DMS_MSG *CMF_MsgHolder_BuildMsg(const void *pvHolder);
void CMF_MsgHolder_Destruct(void *pvHolder);

// A message of 40 + data length bytes with sender, transaction number and interface filled
// in. Null on failure and when it would be too long.
DMS_MSG *CFG_MsgAlloc(const uint32_t *puiSender, uint32_t uiTransNo, uint8_t ucIntf, uint8_t ucSubIntf,
                      uint32_t uiDataLen);
DMS_MSG *CFG_MsgAlloc_Ext(const uint32_t *puiSender, uint32_t uiTransNo, uint8_t ucIntf, uint8_t ucSubIntf,
                          uint32_t uiDataLen);

// A copy with all addresses, as a platform message. The source may also be a copy that the
// component keeps in its own memory.
DMS_MSG *CFG_CopyMsg(const DMS_MSG *pstMsg);

} // extern "C"

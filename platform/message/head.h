// The head of a message: creating application messages, and the fields that both interfaces have.
// Getters answer 0 for a null pointer and for a field beyond the message, 65535 for a session.
#pragma once
#include <cstdint>

#include "platform/forward.h"

enum PLT_MSG_PHASE : uint8_t {
    PLT_PHASE_REQUEST = 0,
    PLT_PHASE_MID_REQUEST = 1,
    PLT_PHASE_MID_ANSWER = 2, // still working
    PLT_PHASE_ANSWER = 3,
    PLT_PHASE_CANCEL = 6,
};

extern "C" {

// A new request of 44 bytes from uiOwnId; callers fill in the rest.
uint32_t CMF_CreateInitMsg(uint8_t ucMsgType, uint32_t uiOwnId, DMS_MSG **ppstMsg);
// An empty answer, addressed back to the request's sender, with all that an answer repeats.
// CMF_CreateMsg answers in the name of the request's receiver.
uint32_t CMF_CreateOneMsgEx(const DMS_MSG *pstReq, uint32_t uiOwnId, uint8_t ucTransType, DMS_MSG **ppstRsp);
uint32_t CMF_CreateMsg(const DMS_MSG *pstReq, uint8_t ucTransType, DMS_MSG **ppstRsp);

uint8_t CMF_GetMsgType(const DMS_MSG *pstMsg);
uint16_t CMF_GetSessionID(const DMS_MSG *pstMsg);
uint32_t CMF_SetSessionID(DMS_MSG *pstMsg, uint16_t usSessionId);
uint16_t CMF_GetBlockNum(const DMS_MSG *pstMsg);

// The phase (PLT_MSG_PHASE). Setting it keeps the flags beside it.
uint8_t CMF_GetTransType(const DMS_MSG *pstMsg);
uint32_t CMF_SetTransType(DMS_MSG *pstMsg, uint8_t ucTransType);
uint32_t CMF_SetInitReq(DMS_MSG *pstMsg);
uint32_t CMF_SetMidRsp(DMS_MSG *pstMsg);
bool CMF_IsMidRsp(const DMS_MSG *pstMsg);
bool CMF_IsCancelReq(const DMS_MSG *pstMsg);

// Logical and virtual system of an application message.
uint32_t CMF_GetLRID(const DMS_MSG *pstMsg);
uint32_t CMF_SetLRID(DMS_MSG *pstMsg, uint32_t uiLsId);
uint32_t CMF_GetVRID(const DMS_MSG *pstMsg);
uint32_t CMF_SetVRID(DMS_MSG *pstMsg, uint32_t uiVsId);

// The result of an application answer; 0 while there is none.
uint32_t CMF_GetMsgResult(const DMS_MSG *pstMsg);
uint32_t CMF_GetRetCode(const DMS_MSG *pstMsg);

} // extern "C"

// What waits in the queues, and what it is about: resends, transactions that a peer holds,
// classes of actions.
#pragma once
#include "frame/queue/message_context.h"

extern "C" {

// Whether the same message waits already; with the flag its session does not count.
bool CFG_IsResendMsg(const DMS_MSG *pstMsg, uint16_t usQueueId, uint32_t uiIgnoreSession, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCFGIMsgResend(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// A request whose later messages must reach the same peer, and its type for choosing that peer.
bool CFG_IsMidReqSupport(const DMS_MSG *pstMsg, uint8_t *pucMsgType, CFG_LOCAL_DATA *pstLocal);

// Pins every such queued request to the peer that serves it now.
uint32_t CFG_InsertTransAll(CFG_LOCAL_DATA *pstLocal);

// The object tree of a message that came in one piece; the caller deletes it.
uint32_t CFG_GetMoTreeFromUnfragMsg(const DMS_MSG *pstMsg, CMF_MOTREE **ppstTree, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_GetClassIdFromRefAction(const DMS_MSG *pstMsg, uint32_t *puiClassId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetClassIdFromAction(const DMS_MSG *pstMsg, uint32_t *puiClassId);
uint32_t CFG_GetActBlockClassId(const CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiClassId, CFG_LOCAL_DATA *pstLocal);

// An action of the session runs that must not lose it.
bool CFG_IsActBlockDelSessionInWaitQue4Session(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The request that waits under the same session and number; null if there is none. Answers could not
// tell the two apart.
const CFG_WAIT_MSG_BUF *WaitsWithNumberOf(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);

// Length and checksum of a request that names its objects.
CFG_NAMED_DATA NamedData(const DMS_MSG *pstMsg);

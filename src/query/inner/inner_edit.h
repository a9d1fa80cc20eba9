// Turns configuration from inside into an edit of a reserved system session, which the
// component sends to itself. Until the device is ready, and while no session is free, the
// request waits.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_INNER_EDIT_WAIT_MS = 86400000;

extern "C" {

// 0 without an answer: the request was queued or is on its way.
uint32_t CFG_InnerConfigProc(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFromBlock,
                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// The edit for the request's atoms; none when they mean nothing.
uint32_t CFG_TransConfigCmd(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiNewTransNo,
                            DMS_MSG **ppstEdit);
void CFG_SetInnerCfgBitFlag(const DMS_MSG *pstReq, DMS_MSG *pstEdit);

// How the session waits for locks, and whose user lock it may pass.
void CFG_SetSessionInfoForInnerCfg(const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                   uint32_t uiTimeout, CFG_LOCAL_DATA *pstLocal);

// Queue the request: a request that has waited already to the head, others to the end; one of
// the ECM that replays the configuration behind those of the same sender.
uint32_t CFG_InsertAppMsg2QueueOrQueueHead(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueID,
                                           CFG_WAIT_MSG_BUF **ppstContext, uint32_t uiTimeout);
uint32_t CFG_InsertAppMsg2QueueOrQueueSenderID(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueID,
                                               CFG_WAIT_MSG_BUF **ppstContext, uint32_t uiTimeout);

} // extern "C"

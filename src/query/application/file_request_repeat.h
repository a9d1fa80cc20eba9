// File requests that come again: the first one's answer is kept for a while and sent once
// more. Verification-code files are made once for all who ask for the same locations.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_KEPT_ANSWER_MS = 300000;

extern "C" {

// 1: the request is a repetition; it has been answered again or needs no answer.
bool CFG_IsGetCfgFileMsgResend(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSameGetCfgFileMsg(const DMS_MSG *pstReq, uint16_t usQueueID, CFG_LOCAL_DATA *pstLocal,
                             CFG_WAIT_MSG_BUF **ppstContext);
bool CFG_IsSameGetCfgAppdbMsg(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstEntry);

// Sends the kept answer to the request in the context, under that request's transaction number.
uint32_t CFG_ReSendGetCfgFileRsp(const DMS_MSG *pstKept, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

CFG_MSG_FN CFG_MsgGetCfgFileReqProc_VeriCode;
CFG_MSG_FN CFG_MsgGetCfgFileRspProc_Vericode;
uint32_t CFG_GetCfgFileMsgTimeoutProc_Vericode(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

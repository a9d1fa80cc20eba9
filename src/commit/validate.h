// An agent has its candidate checked without a commit.
#pragma once
#include "commit/commit_context.h"

extern "C" {

CFG_MSG_FN CFG_ValidateOrgReqOnReady;
CFG_MSG_FN CFG_ValidateOrgReqOnInvalid;
CFG_MSG_FN CFG_ValidateTerRspOnPreCommit;
CFG_MSG_FN CFG_ValidateTerRspOnCommitCheck;

CFG_WAIT_TIMEOUT_FN CFG_ValidateMsgLockTimeoutProc; // has not got the lock
CFG_WAIT_TIMEOUT_FN CFG_ValidateMsgTimeoutProc;

uint32_t CFG_SendValidateReq(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiReceiver, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateValidateRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_ValidateReleaseResource(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// While a configuration is loaded, edits, discards and commits of others are refused: false
// with the answer in *ppstRsp.
bool CFG_LoadConfigCheckCfgiMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

} // extern "C"

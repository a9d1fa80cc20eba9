// Where edits lock the configuration until the commit: what becomes of that lock when an edit
// ends, when its changes are discarded, and when the transaction is deleted.
#pragma once
#include "cfg.h"

extern "C" {

// Gives back the session's lock and stops the timer that waits for its commit.
uint32_t CFG_LockPolicyEdit_ReleaseRes(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LockPolicyEdit_Discard(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LockPolicyEdit_EditerExit(uint32_t uiEditResult, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// The session that was the last to make others wait for its commit, or CFG_SESSION_NONE; there may be
// more (commit/edit/wait_commit.h). For other components.
uint16_t CFG_GetWaitCommitTimerSessionID(CFG_LOCAL_DATA *pstLocal);

// Asks the component itself to go on undoing the request's edits.
uint32_t CFG_MakeAndSendEditConfigRollBackMsg(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

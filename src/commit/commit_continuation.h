// How a commit goes on each time that the standby has had its turn (backup/event/commit_event.h), and
// how it ends: the unlock, the trial, the answer. Without a standby these run inside the call that
// starts the event.
#pragma once
#include "commit/commit_context.h"

struct CFG_TESTRUN_HANDLE;

// Fails unless the commit is still there, with its request.
uint32_t CheckCommitRequest(const CFG_WAIT_MSG_BUF *pstContext);
// Both end the commit and answer its agent; the second one is for a commit without changes, which has
// its labelled checkpoint now.
uint32_t EndMirroredCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
void EndLabelledCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// The commit goes on; its context may be gone afterwards.
uint32_t CFG_ContinuePreCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ContinueCreateDep(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
// The end: *ppstRsp is the answer, which the caller sends. Whether the change is in force says the
// commit context, uiResult only what the agent hears.
uint32_t CFG_ContinueCommitCDB(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG **ppstRsp);
CFG_TESTRUN_HANDLE *CFG_UpdateTestRunOnImmediate(CFG_WAIT_MSG_BUF *pstContext, const CFG_COMMIT_INFO *pstInfo,
                                                 CFG_LOCAL_DATA *pstLocal);

// After a labelled checkpoint was saved for a trial: true when the trial's own is being saved now.
bool CFG_SendSaveTestRunCkpOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
void CFG_BeginTestrunOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiInfoCode,
                                         CFG_LOCAL_DATA *pstLocal);

} // extern "C"

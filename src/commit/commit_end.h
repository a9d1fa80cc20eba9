// The ways in which a commit ends, and what every one of them gives back. The rest is each end's own: the answer, the
// candidate, what the standby hears.
#pragma once
#include "commit/commit_context.h"
#include "session/lock/lock.h"

struct CFG_TESTRUN_HANDLE;

inline constexpr uint32_t CFG_INFO_COMMIT_CHECK = 0x801F08; // the answer is that of the commit check
inline constexpr uint32_t CFG_INFO_DIST_CES = 0x801FCC;     // these two only choose the answer's form
inline constexpr uint32_t CFG_INFO_DIST_UOI = 0x802000;

// The lock, the domain's mark that the logical system's configuration changes, the session, which is READY
// again, and what the commit would have changed.
void ReleaseCommit(uint16_t usSessionId, CFG_UNLOCK_MODE enMode, CFG_LOCAL_DATA *pstLocal);

// The last step: the request goes, and its context with it.
uint32_t RemoveCommitRequest(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// A commit that an answer has woken, in its domain.
struct WokenCommit {
    DMS_MSG *pstMsg;
    CFG_LOCAL_DATA *pstLocal;
    DMS_MSG **ppstRsp;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint16_t usSessionId = CFG_SESSION_NONE;

    uint32_t Find();
    CFG_COMMIT_CONTEXT *Commit() const { return CommitContext(pstContext); }
    // Ends it after the applications may have taken the change.
    uint32_t Drop(uint32_t uiResult) const;
};

// Fails unless the commit is still there, with its request.
uint32_t CheckCommitRequest(const CFG_WAIT_MSG_BUF *pstContext);
// Both end the commit and answer its agent; the second one is for a commit without changes, which has its
// labelled checkpoint now.
uint32_t EndMirroredCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
void EndLabelledCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// Each end unlocks, answers the agent and removes the request; the context is gone afterwards.
//
// Before the request was queued, or without its context. Edit requests that wait under the same number are left to
// their own end.
uint32_t CFG_ClearResOrgReqOnReady(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, uint16_t usSessionId,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp);
uint32_t CFG_ClearResExceptContext(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, uint16_t usSessionId,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp);
// Before the effect has started.
uint32_t CFG_CommitAbnormalEndBeforeAdmEffect(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                              uint32_t uiDestroyDep, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitAbnormalProcRetCode(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                       uint32_t uiVrID, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
// Afterwards.
uint32_t CFG_EndCommitWithOutCDB(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                 CFG_LOCAL_DATA *pstLocal);
// The applications have taken the change back. The standby hears of it first.
uint32_t CFG_DealWithRollbcak(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ContinueRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

// The standby commits its copy of the candidate (0) or drops it, and its session is free: with CFG_ERR_RECORD_NOT_EXIST
// also when it has no copy yet. Nobody waits for its answer.
uint32_t CFG_EndStandbyDepository(const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
// Releases what the commit holds, before its answer. The first three arguments are not read.
uint32_t CFG_ClearCommitResAll(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiSessionId, uint32_t uiResult,
                               CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCdbDropped,
                               DMS_MSG **ppstRsp);
// The end: *ppstRsp is the answer, which the caller sends. Whether the change is in force says the
// commit context, uiResult only what the agent hears.
uint32_t CFG_ContinueCommitCDB(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG **ppstRsp);
void CFG_UpdateCommitRetCode(uint32_t *puiResult);
CFG_TESTRUN_HANDLE *CFG_UpdateTestRunOnImmediate(CFG_WAIT_MSG_BUF *pstContext, const CFG_COMMIT_INFO *pstInfo,
                                                 CFG_LOCAL_DATA *pstLocal);

// After a labelled checkpoint was saved for a trial: true when the trial's own is being saved now.
bool CFG_SendSaveTestRunCkpOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
void CFG_BeginTestrunOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiInfoCode,
                                         CFG_LOCAL_DATA *pstLocal);

} // extern "C"

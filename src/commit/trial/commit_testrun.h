// What a running trial means for commits and other requests: who may commit, confirm or abort; and what a
// commit means to a trial.
#pragma once
#include "commit/commit_request.h"

struct CFG_CKP_SAVE_RESULT;
struct CFG_TESTRUN_HANDLE;

// Numbers with which the answers tell about a trial.
inline constexpr uint32_t CFG_INFO_IS_TESTRUN = 340;   // refused, a trial runs
inline constexpr uint32_t CFG_INFO_PLAIN_COMMIT = 387; // nothing about a trial
inline constexpr uint32_t CFG_INFO_TESTRUN_NOT_STARTED = 3452;
inline constexpr uint32_t CFG_INFO_TESTRUN_STARTED = 3454; // carries its time
inline constexpr uint32_t CFG_INFO_TESTRUN_CONFIRM = 3456; // the question to the agent
inline constexpr uint32_t CFG_INFO_TESTRUN_CANCELING = 3463;

enum class CommitEnd {
    REFUSED,
    EMPTY, // nothing was changed
    STORED,
};

// What a commit has done to the trial of its virtual system, for the answer to the commit.
struct TrialOutcome {
    uint32_t uiResult = CFG_OK; // a failure: the commit could not begin, prolong or confirm the trial
    uint32_t uiInfoCode = CFG_INFO_PLAIN_COMMIT;
    bool bConfirmed = false;

    // The result for the answer, where uiOwn is the result of the commit itself. A failure to begin or prolong the
    // trial is told by uiInfoCode. There is no such number for a failure to confirm it, so the answer gets uiResult.
    uint32_t ResultWith(uint32_t uiOwn) const
    {
        return uiOwn || uiInfoCode != CFG_INFO_PLAIN_COMMIT ? uiOwn : uiResult;
    }
};

// Lets a commit that has ended begin the trial, prolong it, confirm it, or leave it as it was. Every end of a commit
// calls this after releasing the lock of the commit, and nothing else decides about the trial.
TrialOutcome SettleTrial(const DMS_MSG &stRequest, CommitEnd enEnd, CFG_LOCAL_DATA *pstLocal);
// An answer that confirms the trial waits until no start of either board would still take the trial back. *ppstRsp is
// null when the answer waits.
void HoldAnswerOfConfirmation(const TrialOutcome &stOutcome, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// *puiOutcome is a CFG_COMMIT_OUTCOME.
uint32_t CFG_TestRun_CommitPreProc(uint32_t uiHasLabel, uint32_t uiNull, uint32_t uiNoPrompt, DMS_MSG *pstMsg,
                                   CFG_LOCAL_DATA *pstLocal, uint32_t *puiOutcome, DMS_MSG *pstEditRsp,
                                   DMS_MSG **ppstRsp);
uint32_t CFG_TestRun_CheckPersistId(uint8_t ucKind, uint32_t uiNull, uint16_t usEffectMode, uint32_t *puiOutcome,
                                    const CFG_COMMIT_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_JudgeConfirmedMsgVaild(const DMS_MSG *pstMsg, const CFG_COMMIT_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TestRun_CreateCommitRspOnReady(uint32_t uiHasLabel, uint16_t usSessionId, CFG_SESSION_CB *pstSession,
                                            DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal,
                                            DMS_MSG **ppstRsp);
void CFG_StartTestrunBroadCast(uint16_t usEffectMode, uint32_t uiTimeoutLen, CFG_TESTRUN_HANDLE *pstHandle,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartTestRunOnCommitSave(CFG_WAIT_MSG_BUF *pstContext, CFG_COMMIT_CONTEXT *pstCommit,
                                      CFG_TESTRUN_HANDLE *pstHandle, uint32_t *puiInfoCode, CFG_LOCAL_DATA *pstLocal);
// The checkpoint to which the trial would return has been saved. If that has failed, no trial begins.
uint32_t CFG_SaveTestRunCkpRspOnCommitSave(CFG_WAIT_MSG_BUF *pstContext, CFG_CKP_SAVE_RESULT *pstResult,
                                           DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
// The agent's answer to the question whether to confirm the running trial.
uint32_t CFG_ProcessMidAlterRspOnCommit(uint16_t usQueueID, uint32_t uiCancel, CFG_WAIT_MSG_BUF *pstContext,
                                        DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

CFG_MSG_FN CFG_DeleteSessionOrgReqOnTestRun;
CFG_MSG_FN CFG_InvalidProcReqOnTestRun;

} // extern "C"

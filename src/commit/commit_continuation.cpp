/*
 * Carries a queued commit on after its backup events and brings it to its end. A continuation that
 * succeeds starts the next stage and returns with the request still queued; one that fails cleans
 * up and sends the agent a refusal. At the end the session is released, a trial is begun or
 * prolonged, the answer is built, and the request is taken off the queue last, because the commit
 * context lives as long as the request. Whether the change counts as being in force is read from
 * uiStored in that context, not from the result code. A commit with just a label has its own,
 * shorter end, which may first wait for a trial checkpoint.
 */
#include "commit/commit_continuation.h"

#include "checkpoint/file_name.h"
#include "commit/commit_end.h"
#include "commit/commit_parameter.h"
#include "commit/commit_response.h"
#include "commit/commit_stage.h"
#include "commit/commit_time.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "debug/trace/packet_trace_handle.h"
#include "file/save/background_save.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "platform/model/master_atom.h"
#include "session/candidate.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

// The stored mark outranks the result: a commit that the DBMS has stored gets the success clean-up
// even if uiResult is an error. Of the others, CFG_ERR_COMMIT_FAILED and CFG_INFO_COMMIT_NOT_DONE
// take the create variant, the rest the failure variant. An error here is reported and does not
// stop the end of the commit.
void ClearOperVr(uint16_t usSessionId, bool bStored, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!DEP_IsOperateVR(usSessionId))
        return;
    auto *pfnClear = CFG_ClearOperVRListAndIndexOnFail;
    if (bStored)
        pfnClear = CFG_ClearOperVRListAndIndexOnSuccess;
    else if (uiResult == CFG_ERR_COMMIT_FAILED || uiResult == CFG_INFO_COMMIT_NOT_DONE)
        pfnClear = CFG_ClearOperVRListAndIndexForCreate;
    if (uint32_t uiRet = pfnClear(usSessionId, pstLocal))
        Fail(uiRet, "CfgClearOper");
}

// A trial commit that is in force begins its trial; what was saved for a failed one goes, unless
// an earlier trial still needs it. Gives the number with which the answer tells about it.
uint32_t BeginTrial(const CFG_WAIT_MSG_BUF *pstContext, const CFG_COMMIT_INFO *pstInfo, bool bStored, uint32_t uiVrID,
                    CFG_LOCAL_DATA *pstLocal)
{
    // The mask drops the mode: 0x32 & 0xF0 gives 0x30, a trial of mode 2.
    if ((pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK) != CFG_COMMIT_TRIAL)
        return CFG_INFO_PLAIN_COMMIT;
    // If the trial cannot be started, the stored change stays in force and the agent learns of it
    // through the information number.
    if (bStored) {
        uint32_t uiRet = CFG_TestRun_BeginProc(pstContext->usSessionId, pstInfo->uiTimeoutLen, 0, pstLocal);
        if (!uiRet)
            return CFG_INFO_TESTRUN_STARTED;
        Fail(uiRet, "TestRun");
        return CFG_INFO_TESTRUN_NOT_STARTED;
    }
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstTestrun || pstTestrun->enTestrunState == CFG_TESTRUN_IDLE)
        CFG_DeleteCkpMngFile(uiVrID, CFG_TESTRUN_CKP_FILE);
    return CFG_INFO_PLAIN_COMMIT;
}

// The trial that a commit asks for, in one of its states; or null.
CFG_TESTRUN_HANDLE *FindTrial(uint32_t uiVrID, const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiState,
                              CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    bool bTrial =
        pstCommit && pstCommit->pstInfo && (pstCommit->pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK) == CFG_COMMIT_TRIAL;
    // Callers pass the state to tell the two phases of a labelled trial apart: idle while its
    // checkpoint is still to be saved, running when the timer can be started. A non-null result
    // also proves that the commit context and its pstInfo exist.
    return bTrial && pstTestrun && pstTestrun->enTestrunState == uiState ? pstTestrun : nullptr;
}

} // namespace

uint32_t CheckCommitRequest(const CFG_WAIT_MSG_BUF *pstContext)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
    return pstContext->pMsg ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "Ret4MsgNull");
}

// The result handed in is ignored: the pre-commit is tried whatever became of the backup event.
// Success sends nothing to the agent, since the commit is still under way.
uint32_t CFG_ContinuePreCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CheckCommitRequest(pstContext))
        return uiRet;
    uint16_t usSessionId = pstContext->usSessionId;
    // Copied now because the refusal is sent after the clean-up, when the request may be gone.
    uint32_t uiOwner = CFG_CommMsgRecvIdGet(pstContext->pMsg), uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);

    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    // This code stands if the commit context is missing, so that case takes the same failure path
    // as a refused pre-commit.
    uint32_t uiPreCommit = CFG_ERR_OP_CONTEXT_NOT_EXSIT;
    if (pstCommit) {
        CFG_GetPreCommitBackCfgTime(pstCommit, pstLocal);
        CFG_InitBeginPreCommitDbmsTime(pstCommit, pstLocal);
        uiPreCommit = CFG_PreCommit(pstContext, pstLocal);
        if (!uiPreCommit)
            return CFG_OK;
    }
    Fail(uiPreCommit, "PreCommit");

    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;
    DMS_MSG *pstRsp = nullptr;
    // A one-stage commit ends an edit, so the kept answer to that edit is passed along for the
    // refusal. pstRsp may stay null, and then there is nothing to send.
    if (uint32_t uiRet = CFG_ClearResOrgReqOnReady(uiLrID, uiVrID, uiPreCommit, usSessionId, pstLocal, pstContext->pMsg,
                                                   pstCommit ? pstCommit->pstEditRsp : nullptr, &pstRsp))
        return Fail(uiRet, "ClearRes");
    return pstRsp ? SendCommitRsp(uiAgent, uiOwner, pstRsp, pstLocal) : CFG_OK;
}

uint32_t CFG_ContinueCreateDep(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CheckCommitRequest(pstContext))
        return uiRet;
    CFG_GetCreateDepositoryTime(CommitContext(pstContext), pstLocal);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(pstContext->usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;

    // Conflicts with other configuration are dealt with before the CES stage is started; an error
    // in either step ends the commit below.
    uint32_t uiRet = CFG_ConfigConflictProc4Commit(uiLrID, uiVrID, pstContext->usSessionId, pstLocal);
    if (!uiRet)
        uiRet = CFG_MasterSendCommitReqAtStage(CFG_COMMIT_STAGE_CES, pstContext, pstLocal);
    if (!uiRet)
        return CFG_OK;

    Fail(uiRet, "ContinueFail");
    // Read before the abnormal end, which is given the context and may remove the request with it.
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    DMS_MSG *pstRsp = nullptr;
    CFG_CommitAbnormalEndBeforeAdmEffect(pstContext, uiRet, CFG_OK, 1, &pstRsp, pstLocal);
    return SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
}

// ---- The end of a commit

uint32_t EndMirroredCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    // The session and the agent are copied first, because CFG_ContinueCommitCDB deletes the
    // request from its queue.
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = CFG_ContinueCommitCDB(pstContext, uiResult, pstLocal, &pstRsp);
    if (uiRet)
        Fail(uiRet, "ContinueCommitCDB");
    // The answer is sent even when uiRet is an error: the queue lookup, for example, can fail
    // after the answer has been built.
    if (pstRsp)
        SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
    // Needed here for the good case; CFG_ContinueCommitCDB clears this data itself only when
    // uiResult is an error.
    DEP_ClearBuildrunHaBySessionId(usSessionId);
    return uiRet;
}

// The order follows from what each step reads. Trial and answer need the commit context, so the
// request is deleted after them. The session is unlocked early, so that the later error returns
// leave it released.
uint32_t CFG_ContinueCommitCDB(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG **ppstRsp)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
    uint16_t usSessionId = pstContext->usSessionId;
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    CFG_GetDeleteDepositoryTime(pstCommit, pstLocal);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;

    // Null-tolerant: without a commit context the change counts as not stored.
    bool bStored = pstCommit && pstCommit->uiStored;
    ClearOperVr(usSessionId, bStored, uiResult, pstLocal);
    if (bStored && DEP_SessionIsPatchMim(usSessionId))
        MIM_UpdateGlobalMasterAtom(static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(usSessionId)), pstLocal);
    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    if (uiResult)
        DEP_ClearBuildrunHaBySessionId(usSessionId);

    const CFG_COMMIT_INFO *pstInfo = pstCommit ? pstCommit->pstInfo : nullptr;
    if (!pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateContextNull");
    uint32_t uiInfoCode = BeginTrial(pstContext, pstInfo, bStored, uiVrID, pstLocal);
    // At most one of the two calls touches the trial: BeginTrial acts on a trial commit, this one
    // on a plain commit.
    CFG_UpdateTestRunOnImmediate(pstContext, pstInfo, pstLocal);

    // Converted only now, since ClearOperVr above has to compare the unconverted codes.
    CFG_UpdateCommitRetCode(&uiResult);
    if (uint32_t uiRet = CFG_CreateCommitRsp(pstContext, uiResult, uiInfoCode, pstLocal, ppstRsp))
        Fail(uiRet, "CreateCommitRsp");
    ForgetCommittedEdits(usSessionId, pstLocal);

    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueueID");
    // Read before the deletion, because the commit context ends with the request.
    const bool bSaves = pstCommit->uiAutoSave;
    if (uint32_t uiRet = CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal))
        Fail(uiRet, "DeleteMsg");
    // Gets the address of the answer and so can take it over; callers must test it for null before
    // sending.
    if (bSaves) // that has started it
        AnswerWhenSaved(ppstRsp, pstLocal);
    PerfEnd(pstLocal, CFG_PERF_COMMIT_EFFECT);
    PerfEnd(pstLocal, CFG_PERF_COMMIT);
    CFG_ProPktTrcHandleOnRealTime(pstLocal);
    return CFG_OK;
}

// A plain commit during a running trial restarts or resumes the trial's timer. Commits of other
// kinds, CFG_COMMIT_NO_PROMPT included, leave it alone. The trial's handle is returned in either
// case and may be null.
CFG_TESTRUN_HANDLE *CFG_UpdateTestRunOnImmediate(CFG_WAIT_MSG_BUF *pstContext, const CFG_COMMIT_INFO *pstInfo,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(pstContext->uiVrId, pstLocal);
    if ((pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK) != CFG_COMMIT_PLAIN || !pstTestrun ||
        pstTestrun->enTestrunState != CFG_TESTRUN_RUNNING)
        return pstTestrun;

    // The commits of others must not put the trial's end off for ever.
    const bool bOwn = pstContext->usSessionId == pstTestrun->usSessionId;
    // uiTimeLen is in milliseconds, the broadcast wants seconds. For a trial of 600000 ms with 200
    // s left, a commit of the trial's own session gives it the full 600 s again, while another
    // session's commit leaves it at 200 s.
    const uint32_t uiSeconds = bOwn ? pstTestrun->uiTimeLen / 1000 : TrialSecondsLeft(*pstTestrun);
    Report(bOwn ? CFG_TestRun_BeginProc(pstTestrun->usSessionId, uiSeconds, 1, pstLocal)
                : ResumeTrial(*pstTestrun, pstLocal),
           "TestRun");
    CFG_TestRun_StartBroadCast(uiSeconds, pstTestrun, pstLocal);
    return pstTestrun;
}

// ---- The end of one that has only a label

void EndLabelledCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (CheckCommitRequest(pstContext))
        return;
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    Report(DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal), "GetDomainID");
    // For a trial that has not begun, the first pass stops here and the request stays queued. The
    // rest runs for a commit without a trial, for one whose trial is no longer idle, and when the
    // checkpoint request could not be sent.
    if (CFG_SendSaveTestRunCkpOnCommitLabelNotify(uiVrID, pstContext, pstLocal))
        return; // the answer to that carries the commit on

    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    uint32_t uiInfoCode = CFG_INFO_PLAIN_COMMIT;
    // Changes uiInfoCode only if a running trial is found, hence the plain value set before.
    CFG_BeginTestrunOnCommitLabelNotify(uiVrID, pstContext, &uiInfoCode, pstLocal);
    DMS_MSG *pstRsp = nullptr;
    Report(CFG_CreateCommitRsp(pstContext, uiResult, uiInfoCode, pstLocal, &pstRsp), "CreateCommitRsp");
    if (pstRsp)
        SendCommitRsp(CFG_CommMsgSendIdGet(pstContext->pMsg), pstLocal->ThisCid, pstRsp, pstLocal);
    // Comes last: the agent's id above is still read from the request.
    RemoveCommitRequest(pstContext, pstLocal);
}

bool CFG_SendSaveTestRunCkpOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!FindTrial(uiVrID, pstContext, CFG_TESTRUN_IDLE, pstLocal))
        return false;
    // FindTrial has proved the context to exist. Both marks are set, 4 | 2 = 6, because the commit
    // carries a label and begins a trial.
    CommitContext(pstContext)->uiCkpFlags = CFG_COMMITCKP_LABEL | CFG_COMMITCKP_TESTRUN;
    uint32_t uiRet = CFG_SendSaveCkpReq(pstContext->usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid,
                                        CFG_TESTRUN_CKP_FILE, pstLocal);
    Report(uiRet, "SendSaveCkp");
    return !uiRet; // no answer would ever come
}

// Leaves *puiInfoCode as it was when there is no running trial for this commit, so the caller must
// set it beforehand.
void CFG_BeginTestrunOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiInfoCode,
                                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_TESTRUN_HANDLE *pstTestrun = FindTrial(uiVrID, pstContext, CFG_TESTRUN_RUNNING, pstLocal);
    if (!pstTestrun)
        return;
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    uint32_t uiSeconds = pstCommit->pstInfo->uiTimeoutLen;
    if (uint32_t uiRet = CFG_TestRun_BeginProc(pstContext->usSessionId, uiSeconds, 0, pstLocal)) {
        *puiInfoCode = CFG_INFO_TESTRUN_NOT_STARTED;
        Fail(uiRet, "TestRun");
        return;
    }
    *puiInfoCode = CFG_INFO_TESTRUN_STARTED;
    // The others are told only in one-stage mode, and only after the timer has started.
    if (pstCommit->usEffectMode == CFG_EFFECT_1STAGE)
        CFG_TestRun_StartBroadCast(uiSeconds, pstTestrun, pstLocal);
}

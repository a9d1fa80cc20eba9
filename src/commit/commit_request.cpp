/*
 * Takes a commit request from its arrival to the point where it is queued and the standby is
 * asked, or answers it on the way. CFG_DoCommitOrgReqOnReady wraps Commit, which passes the
 * request through gates in a fixed order: empty commit, start-up, form, trial conditions, lock,
 * conflict, and then CFG_CommitMainFlow. Whatever fails before the lock needs only an answer,
 * while a later failure must also give back the lock and the queued context. The return code alone
 * does not tell the outcome: CFG_OK without *ppstRsp means that the request is parked or running,
 * and CFG_ERR_WAITCOMMIT that it waits. Empty commits that still have a checkpoint to save take a
 * shorter path of their own, with the same lock and queue.
 */
#include "commit/commit_request.h"

#include <algorithm>

#include "backup/tell_standby.h"
#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback_commit.h"
#include "commit/commit_effect.h"
#include "commit/commit_end.h"
#include "commit/commit_response.h"
#include "commit/commit_time.h"
#include "commit/commit_timeout.h"
#include "commit/edit/edit_admission.h"
#include "commit/edit/edit_config.h"
#include "commit/edit/edit_end.h"
#include "commit/edit/edit_trace.h"
#include "commit/edit/wait_commit.h"
#include "commit/pre_commit.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "commit/trial/testrun_abort.h"
#include "file/save/save.h"
#include "file/save/save_completion.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/own_request.h"
#include "frame/queue/session_hold.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/time/named_timer.h"
#include "platform/model/result_table.h"
#include "platform/model/trace.h"
#include "platform/system/board_service.h"
#include "query/test_run_abort.h"
#include "session/candidate.h"
#include "session/config_init.h"
#include "session/lock/edit_lock.h"
#include "session/lock/lock.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/reach.h"

namespace
{

// One hour, in milliseconds, for commits that only save a checkpoint.
constexpr uint32_t CHECKPOINT_WAIT_MS = 3600000;
// The longest length a description block may state: 61 passes and 62 is refused. The text kept
// from it is at most 60 characters, because the field also holds the closing zero.
constexpr uint16_t DESCRIPTION_MAX = 61;
constexpr uint32_t SAVE_POLICY_BESIDE_COMMITS = 1;
constexpr uint32_t OPERATION_COMMIT = 2;

// What a commit request asks, and what there is to commit.
struct Wish {
    uint8_t ucKind = 0;
    // Taken from the session, not from the request.
    uint16_t usEffectMode = CFG_EFFECT_NONE;
    uint32_t uiTimeoutLen = 0;
    // Nonzero while the candidate holds no change. ReadWish clears it when a conflict must not be
    // passed over as an empty commit.
    uint32_t uiEmpty = 0;
    CFG_COMMIT_PARA stPara{};

    // Nothing changed, and nothing else is to be done either.
    bool IsEmpty(uint16_t usSessionId) const
    {
        // An empty candidate is not enough. A label asks for a checkpoint, a persist-id names a
        // trial to confirm or abort, and a trial or a patch session has work of its own, so each
        // of these keeps the request alive.
        return ucKind != CFG_COMMIT_TRIAL && uiEmpty && !DEP_SessionIsPatchMim(usSessionId) && !stPara.szLabel[0] &&
               !stPara.szPersistId[0];
    }
};

// Called by both CFG_JudgeNullCommit and CFG_JudgeConditionOnCommit, each with a fresh Wish, so
// nothing is carried from one to the other. The steps stop at the first error, and that error is
// returned.
uint32_t ReadWish(const DMS_MSG *pstMsg, Wish &stWish, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet =
        CFG_GetCommitCommonInfo(pstMsg, &stWish.ucKind, &stWish.usEffectMode, &stWish.uiTimeoutLen, pstLocal);
    if (!uiRet)
        uiRet = CFG_GetCkpDescriptionFromCommitReq(pstMsg, &stWish.stPara, pstLocal);
    if (!uiRet)
        uiRet = DEP_SessionIsNullDepository(CfgiHead(pstMsg)->usSessionId, &stWish.uiEmpty);
    // Edits whose replay has broken off are not committed, though nothing may be left of them.
    uint8_t ucConflict = 0;
    // Only this one return code counts; the flag in ucConflict is not looked at. Left as empty,
    // such a commit would be answered with success and the lost edits would go unnoticed.
    if (CFG_CheckConfigConflict(CfgiHead(pstMsg)->usSessionId, pstLocal, &ucConflict) == CFG_ERR_CONFIG_CONFLICT)
        stWish.uiEmpty = 0;
    return uiRet ? Fail(uiRet, "GetCommit") : CFG_OK;
}

uint32_t AnswerEmpty(DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_DEBUG("Warning, This commit configuration is empty...\r\n");
    // The edit lock taken under the lock policy is given back before the answer, since no later
    // step of this commit will do it.
    CFG_LockPolicyEdit_ReleaseRes(CfgiHead(pstMsg)->usSessionId, pstLocal);
    return CFG_CreateCommitRspOnReady(pstMsg, CFG_OK, pstEditRsp, pstLocal, ppstRsp);
}

// Aborts the trial: the answer comes when its configuration has gone.
uint32_t AbortTrial(DMS_MSG *pstMsg, const Wish &stWish, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId, usAbortSessionId = CFG_SESSION_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return uiRet;
    // The check finds the session that owns the trial, and the abort below needs that number.
    uint32_t uiRet = CFG_OnActionAbortTrialFromSelfCheck(stWish.stPara.szPersistId, &usAbortSessionId, usSessionId,
                                                         uiVrID, pstLocal);
    if (uiRet) {
        Fail(uiRet, "AbortTrialfail");
        return CFG_CreateCommitRspOnReady(pstMsg, uiRet, nullptr, pstLocal, ppstRsp);
    }
    CFG_DEBUG("usAbortSessionId  is %d\r\n", usAbortSessionId);
    uiRet =
        CFG_OnActionAbortTrialFromSelf(pstMsg, usSessionId, usAbortSessionId, 0, stWish.stPara.szPersistId, pstLocal);
    // *ppstRsp stays unset here, so the caller neither drops the candidate nor lets waiting trials
    // go on yet.
    if (!uiRet)
        return CFG_OK;
    if (uiRet == CFG_ERR_SYSTEM_LOCKED) {
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
        *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, pstLocal);
        return *ppstRsp ? CFG_OK : CFG_ERR_CREATE_RSP_FAILED;
    }
    CFG_INFOCODE_PARAS stParas{};
    // uiRet goes in by address, so the answer carries the code as this call leaves it, together
    // with the information code it chose.
    CFG_InfoCodeParas_InitByErrCode4Testrun(&stParas, &uiRet, pstLocal);
    return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, stParas.uiInfoCode, pstLocal,
                                          ppstRsp);
}

// Shared and exclusive holders both count; a domain that does not exist counts as unlocked.
bool IsLocked(const CFG_VR_CTRL_CB *pstDomain)
{
    return pstDomain && (pstDomain->stCfgLock.usShareNum || pstDomain->stCfgLock.usExclusiveNum);
}

// Which lock keeps a commit from its own: the special kinds of sessions know themselves.
uint32_t CheckOwnLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, bool &bHasOwn, CFG_LOCAL_DATA *pstLocal)
{
    // bHasOwn tells the caller that the session's own check has settled the lock, so that it does
    // not request one again. It is meaningful only when the result is CFG_OK.
    bHasOwn = true;
    if (DEP_SessionIsClearPartCfg(usSessionId))
        return CFG_CheckCommitLockForClearPartCfg(uiLrID, uiVrID, usSessionId, pstLocal);
    if (DEP_SessionIsRollback(usSessionId))
        return CFG_CheckCommitLockForRollback(uiLrID, uiVrID, usSessionId, pstLocal);
    if (DEP_SessionIsConfigInit(usSessionId))
        return CFG_CheckCommitLockForConfigInit(uiLrID, uiVrID, usSessionId, pstLocal);
    bHasOwn = false;
    return CFG_OK;
}

bool IsSaveInTheWay(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiPolicy = 0;
    // If the policy cannot be read, no save is considered to be in the way. Forced saves do not
    // count, and neither does any save for a reserved session or under a save policy that allows
    // commits beside it.
    return !CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_SPARING, pstLocal) && uiPolicy == 1 &&
           !CFG_IsSysResvSession(pstSession) && CFG_GetSavePolicy(pstLocal) != SAVE_POLICY_BESIDE_COMMITS &&
           std::ranges::any_of(RunningSaves(pstLocal),
                               [](auto *pstSave) { return pstSave->ucSaveType != CFG_SAVE_FORCED; });
}

// Queues a request with the context of a commit.
uint32_t Queue(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiMs, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp,
               CFG_WAIT_MSG_BUF *&pstContext, CFG_LOCAL_DATA *pstLocal)
{
    pstContext = nullptr;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueueID");
    if (uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, uiMs, &pstContext))
        return Fail(uiRet, "Insert2Queue");
    // A queued request without a commit context could not be continued by any later step, so it is
    // taken out again.
    if (uint32_t uiRet = CFG_InitCommitContext(pstContext, pstLocal)) {
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return Fail(uiRet, "InitCommitContext");
    }
    CFG_SetEditInfoMsg2CommitContext(pstContext, pstEditRsp, pstLocal);
    return CFG_OK;
}

// Undoes a successful Queue. The queue's number is read from the context, so callers need not keep
// it.
void Unqueue(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
}

// The lock for an empty commit that saves something. False: the request is parked or answered.
bool LockForCheckpoint(DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, uint32_t &uiLrID, uint32_t &uiVrID, uint16_t &usSessionId,
                       uint32_t &uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Names the step that was tried last, for the failure note at the end.
    const char *szItem = "GetMsgSysEnv";
    CFG_LOCK_REQ stReq{};
    uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal);
    if (!uiRet) {
        szItem = "SetLockEvent";
        uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_COMMIT, &stReq, pstLocal);
    }
    if (!uiRet) {
        szItem = "LockRDB";
        // Unlike CFG_PrepareCommitRes, which sets this to 1.
        stReq.IsWait = 0;
        uiRet = CFG_LockRDB(uiLrID, uiVrID, &stReq, pstMsg, pstLocal);
    }
    if (!uiRet)
        return true;
    if (uiRet == CFG_ERR_SYSTEM_LOCKED) {
        // The caller returns uiRet as it is. CFG_OK without an answer tells its own caller that
        // the request is not finished, whereas an error would be taken for a refusal.
        uiRet = CFG_OK;
        return false;
    }
    if (uiRet == CFG_ERR_SYSTEM_BUSY)
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
    Fail(uiRet, szItem);
    // From here uiRet says whether the answer could be made, no longer why the lock was refused;
    // that reason is inside the answer.
    uiRet = CFG_CreateCommitRspOnReady(pstMsg, uiRet, pstEditRsp, pstLocal, ppstRsp);
    return false;
}

// Expects the lock from LockForCheckpoint. On failure it takes back only its queue entry; the lock
// and the answer are left to the caller.
uint32_t SaveLabelledCheckpoint(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, DMS_MSG *pstMsg,
                                DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetCkpSaveFlag(usSessionId, 1);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = Queue(uiLrID, uiVrID, CHECKPOINT_WAIT_MS, pstMsg, pstEditRsp, pstContext, pstLocal))
        return uiRet;
    uint32_t uiCommitId = 0, uiBase = 0;
    // The number is needed although no configuration changes, because the checkpoint file is named
    // after it.
    uint32_t uiRet = CFG_AllocNewCommitId(uiVrID, &uiCommitId, pstLocal);
    if (!uiRet) {
        CFG_IsNeedSaveBaseCkpOnCommit(usSessionId, &uiBase, pstLocal);
        // The label is always wanted, and the base checkpoint is added only if this session needs
        // one. Both are noted before the save is requested, so the context is complete when its
        // answer arrives.
        CommitContext(pstContext)->uiCkpFlags = uiBase | CFG_COMMITCKP_LABEL;
        uiRet = CFG_SendSaveCkpReq(usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid, CkpFileName(uiCommitId),
                                   pstLocal);
    }
    if (!uiRet)
        uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_COMMIT_SAVE_BASECKP, pstLocal);
    // Covers every failure since Queue, including a state change that fails after the save was
    // requested.
    if (uiRet)
        Unqueue(pstContext, pstLocal);
    return uiRet;
}

// The edits stay with their lock, and so does the limit on how long they may.
void WaitForCommitAgain(bool bWaited, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Starts as "not empty", but counts only if the query succeeds. The timer is started again
    // only for a session that was waiting before, still holds its lock and still has edits;
    // otherwise there is nothing to limit.
    uint32_t uiEmpty = 0;
    if (bWaited && CFG_GetSessionLock(uiLrID, uiVrID, usSessionId, pstLocal) &&
        !DEP_SessionIsNullDepository(usSessionId, &uiEmpty) && !uiEmpty)
        CFG_StartWaitCommitTimer(usSessionId, pstLocal);
}

// Whether a start-up that is still going on lets the session commit.
uint32_t CheckBuildrun(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // With this policy a commit may push the start-up aside; without it the commit is refused
    // while the start-up runs.
    bool bCanCancel = CommitsGoBeforeBuildrun(pstLocal->stPolicy);
    if (CFG_IsSysBuildrunEnvforCommitReady(usSessionId, pstLocal)) {
        // The session may commit in any case. A reserved one still winds the start-up back, and a
        // failure of that is reported without stopping the commit.
        if (bCanCancel && DEP_IsSysResvSession(usSessionId))
            Report(CFG_RevertFsmToFirstDataReady(pstLocal), "RevertFSMErr");
        return CFG_OK;
    }
    // Once the first start-up run has expired there is no winding back, whatever the policy says.
    if (pstLocal->uiFirstBuildrunExpired == 1 || !bCanCancel) {
        if (IsModelTraced())
            MIMLIB_VTRACE_OutErrorFmt("System busy in buildrun.");
        return Fail(CFG_ERR_RESERVEDD, "CommitOrgFail");
    }
    // Here the commit depends on the winding back: if it fails, its error refuses the commit.
    return Report(CFG_RevertFsmToFirstDataReady(pstLocal), "RevertFSMErr");
}

// Domain and form of the request are right.
uint32_t CheckRequest(const DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                      CFG_LOCAL_DATA *pstLocal)
{
    // Read only to see that the session has an effect mode; the value is not used.
    uint16_t usEffectMode = CFG_EFFECT_NONE;
    uint32_t uiRet = CFG_CheckCommitReqMsg(pstMsg, pstLocal);
    if (!uiRet)
        uiRet = DEP_SessionGetEffectModeBySessId(usSessionId, &usEffectMode);
    if (!uiRet && !CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal))
        uiRet = CFG_ERR_LRVR_NOT_EXSIT;
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "GetEffectMode");
    // An edit under the lock policy already holds the lock at this point, although
    // CFG_PrepareCommitRes has not run yet. Without this the refused commit would leave it behind.
    if (CFG_IsEditConfigLock(usSessionId, pstLocal))
        CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_END, pstLocal);
    return uiRet;
}

// With the lock held: somebody may have committed since the candidate was begun.
uint32_t CheckConflict(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_ConfigConflictProc4Commit(uiLrID, uiVrID, usSessionId, pstLocal);
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "ConfigConflict");
    bool bConflict = uiRet == CFG_ERR_CONFIG_CONFLICT;
    // A conflict ends the lock in another mode than the other failures, so the two must be kept
    // apart here.
    CFG_UnLock(uiLrID, uiVrID, usSessionId, bConflict ? CFG_UNLOCK_COMMIT : CFG_UNLOCK_END, pstLocal);
    return uiRet;
}

// Returns CFG_OK also for requests that are answered, parked or under way; *ppstRsp and
// *puiNoAnswer tell these apart. The order of the gates matters: those before CFG_PrepareCommitRes
// may simply answer, while those after it must release what it took.
uint32_t Commit(uint32_t uiRerun, uint32_t uiFromAgent, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, uint32_t *puiNoAnswer,
                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    *puiNoAnswer = 0;
    auto Answer = [&](uint32_t uiResult) {
        return CFG_CreateCommitRspOnReady(pstMsg, uiResult, nullptr, pstLocal, ppstRsp);
    };
    // The check may have made its own answer already; one is made here only if it has not, so the
    // agent gets exactly one.
    if (!CFG_IsFlowIdMatch(pstMsg, ppstRsp, pstLocal)) {
        if (!*ppstRsp)
            CFG_CreateCommRspMsg(pstMsg, CFG_ERR_FLOW_ID_DIFFERS, pstLocal, ppstRsp);
        return CFG_ERR_FLOW_ID_DIFFERS;
    }
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    if (IsModelTraced())
        MIMLIB_VTRACE_OutCmfTransBeginFmt("Commit", pstMsg, pstLocal);

    uint32_t uiGoOn = 1;
    // Both an error and uiGoOn 0 mean that the request has been dealt with, so no second answer is
    // made here.
    if (uint32_t uiRet = CFG_JudgeNullCommit(uiFromAgent, pstMsg, pstEditRsp, &uiGoOn, pstLocal, ppstRsp))
        return uiRet;
    if (!uiGoOn) {
        // Sets the node back to no configuration and no session, as this commit has no change to
        // record.
        MIM_CDB_NODE stNode{.uiConfigId = 0, .usSessionId = CFG_SESSION_NONE, .usSpare = 0};
        MIM_UpdateCDBNode(&stNode, pstLocal);
        if (IsModelTraced())
            MIMLIB_VTRACE_OutCmfTransEndFmt(usSessionId, MsgTransNo(pstMsg));
        CFG_LockForUpdateHoldOnNullCommit(usSessionId, pstLocal);
        return CFG_OK;
    }
    if (uint32_t uiRet = CheckBuildrun(usSessionId, pstLocal)) {
        if (IsModelTraced())
            MIMLIB_VTRACE_OutCmfTransEndFmt(usSessionId, MsgTransNo(pstMsg));
        return Answer(uiRet);
    }

    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Answer(Fail(uiRet, "GetMsgSysEnv"));
    if (uint32_t uiRet = CheckRequest(pstMsg, uiLrID, uiVrID, usSessionId, pstLocal))
        return Answer(uiRet);

    uint32_t uiOutcome = CFG_COMMIT_HANDLED;
    // An error is passed on without an answer, because the callee has tried to make one itself.
    // Only an outcome other than handled or asked goes on to the lock.
    if (uint32_t uiRet = CFG_JudgeConditionOnCommit(uiRerun, pstMsg, pstEditRsp, &uiOutcome, pstLocal, ppstRsp))
        return Fail(uiRet, "JudgeCondition");
    if (uiOutcome == CFG_COMMIT_HANDLED)
        return CFG_OK;
    // Somebody has to reply first. This code makes CFG_DoCommitOrgReqOnReady keep the candidate,
    // which the repeated commit will need.
    if (uiOutcome == CFG_COMMIT_ASKED)
        return CFG_ERR_WAITCOMMIT;

    // Read before the timer is stopped, because WaitForCommitAgain must know whether the session
    // was waiting up to now.
    const bool bWaited = IsCommitAwaited(usSessionId);
    CFG_StopWaitCommitTimer(usSessionId, pstLocal);
    uint32_t uiLocked = 0;
    uint32_t uiRet = CFG_PrepareCommitRes(pstMsg, uiLrID, uiVrID, usSessionId, pstEditRsp, &uiLocked, pstLocal);
    if (uiRet == CFG_ERR_WAITCOMMIT)
        return uiRet;
    // No error and no lock: the request is parked until the lock is free, and it will come back
    // later. *puiNoAnswer keeps the caller from expecting a reply.
    if (!uiRet && !uiLocked) {
        *puiNoAnswer = 1;
        return CFG_OK;
    }
    // This has to follow the lock. Checked earlier, another session could commit between the check
    // and the lock.
    if (!uiRet)
        uiRet = CheckConflict(uiLrID, uiVrID, usSessionId, pstLocal);
    if (uiRet) {
        // The refusal goes into the answer, and uiRet now holds only whether that answer could be
        // made. With CFG_OK the wrapper still clears the candidate, since it also looks at
        // *ppstRsp.
        uiRet = Answer(uiRet);
        CFG_DeleteResForPrepareCommit(usSessionId, pstLocal);
        // Must come after the release, so that the timer starts only if the session still has its
        // lock then.
        WaitForCommitAgain(bWaited, uiLrID, uiVrID, usSessionId, pstLocal);
        return uiRet;
    }

    PerfBegin(pstLocal, CFG_PERF_COMMIT);
    PerfBegin(pstLocal, CFG_PERF_PRE_COMMIT);
    uiRet = CFG_CommitMainFlow(uiLrID, uiVrID, usSessionId, pstLocal, pstMsg, pstEditRsp, ppstRsp);
    if (uiRet) {
        Fail(uiRet, "CommitMain");
        // CFG_CommitMainFlow has removed its queue entry when it fails, so this end, which needs
        // no context, is the right one. It unlocks and answers.
        CFG_ClearResOrgReqOnReady(uiLrID, uiVrID, uiRet, usSessionId, pstLocal, pstMsg, pstEditRsp, ppstRsp);
        return uiRet;
    }
    Dep_SetAdmCommitFlagWhenPersistingAppdb();
    return CFG_OK;
}

// The edit for which the component has made this commit; any other commit itself.
const DMS_MSG *RequestBehind(const DMS_MSG *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstEdit = nullptr;
    // The queue is searched only for messages of the edit type. If the edit is no longer there,
    // the commit is judged by itself, so the result is never null for a valid commit.
    const bool bFound = pstCommit->ucMsgType == CFG_CFGI_EDIT_CONFIG &&
                        CFG_GetMsgContextAll(pstCommit, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstEdit) == CFG_OK;
    return bFound ? pstEdit->pMsg : pstCommit;
}

} // namespace

// A commit sent by an agent: the first run, with no edit whose answer would have to be joined. The
// no-answer mark is dropped because the agent gets its reply later.
uint32_t CFG_CommitOrgReqOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiNoAnswer = 0;
    return CFG_DoCommitOrgReqOnReady(0, 1, pstMsg, nullptr, &uiNoAnswer, pstLocal, ppstRsp);
}

// A session in this state cannot commit, so the request is refused without touching any lock or
// candidate.
uint32_t CFG_CommitOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_COMMIT_ON_IDLE, pstLocal, ppstRsp);
}

// An edit is still being worked on, so the commit is refused as busy and not queued behind it.
uint32_t CFG_CommitOrgReqOnEditConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_COMMIT);
    return CFG_CreateCommitRspOnReady(pstMsg, CFG_ERR_SYSTEM_BUSY, nullptr, pstLocal, ppstRsp);
}

uint32_t CFG_CommitOrgReqOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_SYSTEM_LOCKED, pstLocal);
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
}

// Tells the agent which kind of rollback is in the way: a trial being aborted has its own code,
// and any other rollback is reported as a busy system.
uint32_t CFG_CommitOrgReqOnRollbackConfig(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CfgiHead(pstMsg)->usSessionId, &uiLrID, &uiVrID, pstLocal))
        return CFG_CreateCommitRspOnReady(pstMsg, uiRet, nullptr, pstLocal, ppstRsp);
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (pstTestrun && pstTestrun->enTestrunState == CFG_TESTRUN_ABORTING)
        return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_TESTRUN_CANCEL,
                                              CFG_INFO_TESTRUN_CANCELING, pstLocal, ppstRsp);
    CFG_AddRollbackInfoCodeParas(uiVrID, pstLocal);
    return CFG_CreateCommitRspOnReady(pstMsg, CFG_ERR_SYSTEM_BUSY, nullptr, pstLocal, ppstRsp);
}

uint32_t CFG_DoCommitOrgReqOnReady(uint32_t uiRerun, uint32_t uiFromAgent, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp,
                                   uint32_t *puiNoAnswer, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstLocal || !pstMsg || !ppstRsp || !puiNoAnswer)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsg");
    // Copied first, because the commit can run to its end inside Commit, and the message may be
    // gone when it returns.
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    uint32_t uiRet = Commit(uiRerun, uiFromAgent, pstMsg, pstEditRsp, puiNoAnswer, pstLocal, ppstRsp);
    // CFG_OK without an answer means parked or running, and the candidate is still needed then.
    // The same holds for CFG_ERR_WAITCOMMIT, even if an answer was made along with it.
    if (uiRet != CFG_ERR_WAITCOMMIT && (uiRet || *ppstRsp)) // refused, or it had nothing to do
        CFG_ClearCDBInfo(usSessionId, pstLocal);
    if (*ppstRsp) // it is over, and a trial that was to make room for it may go on
        GoOnWithTrials(pstLocal);
    return uiRet;
}

// The caller must hold the lock. Every failure leaves the queue without the request, and lock and
// answer are left to the caller. The last argument is not used: a commit that goes on is answered
// through its context.
uint32_t CFG_CommitMainFlow(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal,
                            DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = Queue(uiLrID, uiVrID, CFG_COMMIT_WAIT_MS, pstMsg, pstEditRsp, pstContext, pstLocal))
        return uiRet;
    // Set only once the request is queued, so a failure of Queue does not leave the mark behind.
    if (CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId))
        pstSession->uiSsnFlags |= CFG_SSNFLAG_COMMITTING;
    // The time limit of a user's lock must not run out in the middle of the commit.
    CFG_StopUserLockTimer(usSessionId, pstLocal);
    CMF_Debugging(3, 2, "info", "LrID=0x%x VrID=0x%x SsnId=0x%x OperType=0x%x Operation=%s.", uiLrID, uiVrID,
                  usSessionId, OPERATION_COMMIT, "Commit Configuration");
    // The state has to change before the standby is asked. Without a standby the next steps run
    // inside that call and would otherwise start from the old state.
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_PRE_COMMIT, pstLocal)) {
        Unqueue(pstContext, pstLocal);
        return Fail(uiRet, "UpdateSession");
    }
    CFG_InitPreCommitBackCfgTime(CommitContext(pstContext), pstLocal);

    // Without a standby the commit goes on inside this call, perhaps to its end. After a failure
    // nothing has gone on.
    uint32_t uiRet = AskStandby(CFG_BAKEVT_PRE_COMMIT, *pstContext, pstLocal);
    // Only here may the context still be used. After success it may already have been removed, so
    // nothing below this may read pstContext.
    if (uiRet) {
        Unqueue(pstContext, pstLocal);
        return uiRet;
    }
    return CFG_OK;
}

uint32_t CFG_CheckCommitReqMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    // Only the short form, information plus one parameter, is checked for a long description. With
    // more blocks an overlong description is cut when it is read, not refused.
    if (CfgiHead(pstMsg)->usBlockNum != 2)
        return CFG_OK;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // Numbered from 0, so this is the block after the commit information.
    if (CFG_GetBlockHeader(pstMsg, 1, &pstBlock) || !pstBlock)
        return CFG_OK; // its blocks are checked when they are read
    bool bTooLong = pstBlock->usType == CFG_COMMITPARA_DESCRIPTION && pstBlock->usLen > DESCRIPTION_MAX;
    return bTooLong ? CFG_ERR_COMMIT_DESCRIPTION : CFG_OK;
}

uint32_t CFG_GetCommitCommonInfo(const DMS_MSG *pstMsg, uint8_t *pucKind, uint16_t *pusEffectMode,
                                 uint32_t *puiTimeoutLen, CFG_LOCAL_DATA *)
{
    if (uint32_t uiRet = DEP_SessionGetEffectModeBySessId(CfgiHead(pstMsg)->usSessionId, pusEffectMode))
        return Fail(uiRet, "GetEffectMode");
    const CFG_COMMIT_INFO *pstInfo = CFG_GetCommitInfo(pstMsg);
    // Must pass before the first field of pstInfo is read below.
    if (uint32_t uiRet = CFG_VerifyCommitInfo(pstInfo))
        return Fail(uiRet, "VerifyCommitInfo");
    *pucKind = pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK;
    *puiTimeoutLen = pstInfo->uiTimeoutLen;
    return CFG_OK;
}

// Settles commits that have nothing to do before start-up, lock or queue are touched. *puiGoOn is
// 0 when the request has been dealt with here, and the caller then stops even if the result is
// CFG_OK.
uint32_t CFG_JudgeNullCommit(uint32_t uiFromAgent, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, uint32_t *puiGoOn,
                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    *puiGoOn = 1;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Wish stWish;
    if (uint32_t uiRet = ReadWish(pstMsg, stWish, pstLocal)) {
        *puiGoOn = 0;
        CFG_CreateCommitRspOnReady(pstMsg, uiRet, nullptr, pstLocal, ppstRsp);
        return uiRet;
    }
    if (!stWish.IsEmpty(usSessionId))
        return CFG_OK;

    bool bOwnTrial = CFG_TestRun_IsTestrunSession(usSessionId, pstLocal);
    // An empty request to cancel that names no trial can only mean the session's own, and it has
    // none. One with a persist-id is not empty and has left above, to be handled in AbortTrial.
    if (stWish.ucKind == CFG_COMMIT_CANCEL && !bOwnTrial) {
        *puiGoOn = 0;
        uint32_t uiRefusal = CFG_ERR_TESTRUN_NOT_THIS_SESSION;
        CFG_INFOCODE_PARAS stParas{};
        CFG_InfoCodeParas_InitByErrCode4Testrun(&stParas, &uiRefusal, pstLocal);
        return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiRefusal, stParas.uiInfoCode,
                                              pstLocal, ppstRsp);
    }
    // For the session of a running trial an empty commit from its agent still has a meaning, so
    // CFG_JudgeConditionOnCommit decides. Without an agent it is answered as empty like any other.
    if (bOwnTrial && uiFromAgent)
        return CFG_OK;
    *puiGoOn = 0;
    // Whether the answer could be made is not passed on; the caller sees only that it must stop.
    AnswerEmpty(pstMsg, pstEditRsp, pstLocal, ppstRsp);
    return CFG_OK;
}

// Decides what is left to do before the lock is taken. *puiOutcome begins as handled, so every
// early return with CFG_OK ends the commit, and only CFG_TestRun_CommitPreProc can let it go on or
// have somebody asked.
uint32_t CFG_JudgeConditionOnCommit(uint32_t uiRerun, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, uint32_t *puiOutcome,
                                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    *puiOutcome = CFG_COMMIT_HANDLED;
    auto Answer = [&](uint32_t uiResult) {
        return CFG_CreateCommitRspOnReady(pstMsg, uiResult, nullptr, pstLocal, ppstRsp);
    };
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Wish stWish;
    // Read afresh, although CFG_JudgeNullCommit has just done so, since this function gets only
    // the message.
    if (uint32_t uiRet = ReadWish(pstMsg, stWish, pstLocal))
        return Answer(uiRet);
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Answer(CFG_ERR_SESSION_IS_NOT_EXIST);

    bool bOnePhase = pstSession->uiSsnFlags & CFG_SSNFLAG_ONEPHASE;
    // In a trial's session an empty commit goes on only if it is a real commit message or the
    // session is not one-phase. An edit that commits at once and changed nothing is answered here.
    if (stWish.IsEmpty(usSessionId) && (!CFG_TestRun_IsTestrunSession(usSessionId, pstLocal) ||
                                        (CfgiHead(pstMsg)->ucMsgType != CFG_CFGI_COMMIT && bOnePhase)))
        return AnswerEmpty(pstMsg, pstEditRsp, pstLocal, ppstRsp);

    if (!stWish.uiEmpty && bOnePhase) {
        uint16_t usQueueId = CFG_QUEUE_NONE;
        uint32_t uiLrID = 0, uiVrID = 0;
        // After a wait the edit has gone. The commit has its agent and its number.
        CFG_WAIT_MSG_BUF stGone{}, *pstContext = &stGone;
        stGone.pMsg = pstMsg;
        // On the first run the real context is looked up by the message. On a rerun stGone is
        // used, with the message as its only content and no queue number.
        if (!uiRerun)
            if (uint32_t uiRet = CFG_GetMsgContextAll(pstMsg, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext))
                return Answer(Fail(uiRet, "CFG_GetMsgContextAll"));
        if (uint32_t uiRet =
                CFG_JudgeOnePhaseTestRunState(usSessionId, pstSession, usQueueId, pstContext, ppstRsp, pstLocal))
            return Fail(uiRet, "OnePhaseTestRun");
    }

    switch (stWish.ucKind) {
    case CFG_COMMIT_PLAIN:
    case CFG_COMMIT_NO_PROMPT:
        break;
    case CFG_COMMIT_CANCEL:
        // The outcome stays handled whatever comes back, so an abort never reaches the lock of an
        // ordinary commit.
        return AbortTrial(pstMsg, stWish, pstLocal, ppstRsp);
    case CFG_COMMIT_TRIAL:
        // A trial with nothing to commit skips this check, except in one-stage mode, where it is
        // made even for an empty candidate.
        if (!stWish.uiEmpty || stWish.usEffectMode == CFG_EFFECT_1STAGE)
            if (uint32_t uiRet = CFG_Testrun_BeginCheckCond(usSessionId, pstLocal))
                return Answer(uiRet);
        break;
    default:
        return Answer(CFG_ERR_PARA_INVALID);
    }
    // A repeated commit has had its question answered and must not ask again: a plain commit gives
    // 0 on the first run and 1 on a rerun.
    uint32_t uiNoPrompt = stWish.ucKind == CFG_COMMIT_NO_PROMPT ? 1 : uiRerun;
    uint32_t uiRet = CFG_TestRun_CommitPreProc(stWish.stPara.szLabel[0] ? 1 : 0, stWish.uiEmpty, uiNoPrompt, pstMsg,
                                               pstLocal, puiOutcome, pstEditRsp, ppstRsp);
    if (!uiRet)
        return CFG_OK;
    *puiOutcome = CFG_COMMIT_HANDLED;
    Fail(uiRet, "CommitPreProc");
    // If an answer exists already, a second one would replace it.
    return *ppstRsp ? CFG_OK : Answer(uiRet);
}

// Gets the commit its lock. CFG_OK has two meanings: with *puiLocked 1 the lock is settled, with 0
// the request is parked. The system's lock and running saves are looked at first, so that nothing
// has to be released when they refuse.
uint32_t CFG_PrepareCommitRes(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                              DMS_MSG *pstEditRsp, uint32_t *puiLocked, CFG_LOCAL_DATA *pstLocal)
{
    *puiLocked = 0;
    // An edit that commits at once is judged by its class, or nobody could lift the system's lock.
    if (!CFG_IsEditConfigLock(usSessionId, pstLocal))
        if (uint32_t uiRet =
                CFG_JudgeSystemLockState(usSessionId, ClassOfEdit(RequestBehind(pstMsg, pstLocal)), pstLocal))
            return uiRet;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return CFG_ERR_SESSION_IS_NOT_EXIST;
    // A save refuses the commit at once; it is not parked until the save ends.
    if (IsSaveInTheWay(pstSession, pstLocal)) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_SAVE);
        Note("DoingSave");
        return CFG_ERR_SYSTEM_BUSY;
    }

    bool bHasOwnLock = false;
    if (uint32_t uiRet = CheckOwnLock(uiLrID, uiVrID, usSessionId, bHasOwnLock, pstLocal))
        return uiRet;
    // Clearing, rollback and configuration-init sessions have passed their own check and count as
    // locked without a new request.
    if (!bHasOwnLock) {
        CFG_LOCK_REQ stReq{};
        if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_COMMIT, &stReq, pstLocal))
            return uiRet;
        // Lets the request be parked if the lock is taken, in contrast to LockForCheckpoint.
        stReq.IsWait = 1;
        uint32_t uiRet = CFG_LockRDB(uiLrID, uiVrID, &stReq, pstMsg, pstLocal);
        // This code stands for a parked request, so it becomes CFG_OK while *puiLocked stays 0.
        if (uiRet == CFG_ERR_SYSTEM_LOCKED) {
            CFG_DEBUG("[CFG_PrepareCommitRes] System has been locked, VrId:0x%x, sessionId:0x%x \r\n", uiVrID,
                      usSessionId);
            return CFG_OK;
        }
        if (uiRet == CFG_ERR_SYSTEM_BUSY) {
            // May turn the refusal into a question or a wait, and CFG_ERR_WAITCOMMIT must then
            // reach the caller unchanged.
            uiRet = CFG_SystemBusyProc(usSessionId, pstMsg, pstEditRsp, pstLocal);
            // The first number belongs to the range, the limit does not.
            bool bInner = usSessionId >= CFG_SYSRESV_LENT_FIRST && usSessionId < CFG_SSN_RESERVED_LIMIT;
            if (uiRet == CFG_ERR_WAITCOMMIT || bInner || stReq.Type != CFG_LOCK_EXCLUSIVE)
                return uiRet;
            // From here only the reason is made more exact, for the agent's benefit. A user's lock
            // goes before the two VS reasons, and if none fits, the code from the busy handling
            // stays.
            if (UserLockHolder(uiLrID, uiVrID, pstLocal) != CFG_SESSION_NONE)
                return CFG_ERR_OTHER_USER_LOCK;
            if (CFG_IsVsnLockedByAdminVs(uiLrID, uiVrID, pstLocal))
                return CFG_INFO_VSN_LOCKED_BY_ADMIN;
            return CFG_IsAdminVsLockedByVsn(uiLrID, uiVrID, pstLocal) ? CFG_INFO_ADMIN_LOCKED_BY_VSN : uiRet;
        }
        if (uiRet)
            return uiRet;
    }
    *puiLocked = 1;
    return CFG_OK;
}

// True when the domain with VR 0 is free itself but another one of the same LR is locked. If VR 3
// holds one shared lock and VR 0 none, a caller for which ServingVs gives 0 is told true. With VR
// 0 locked the cause lies there, and the answer is false.
bool CFG_IsAdminVsLockedByVsn(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (ServingVs(uiLrID, uiVrID) || IsLocked(CFG_GetRealVrCtrlCB(uiLrID, 0, pstLocal)))
        return false;
    for (const CFG_VR_CTRL_CB &stDomain : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (stDomain.uiLrID == uiLrID && stDomain.uiVrID && IsLocked(&stDomain))
            return true;
    return false;
}

// The opposite direction: a caller served by another VS is kept out by a lock on VR 0 of its LR.
bool CFG_IsVsnLockedByAdminVs(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return ServingVs(uiLrID, uiVrID) && IsLocked(CFG_GetRealVrCtrlCB(uiLrID, 0, pstLocal));
}

uint32_t CFG_ClearCDBInfo(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    // Other sessions keep their edits after a refused commit, so that the user can correct them
    // and try again.
    if (!CommitsAtOnce(*pstSession))
        return CFG_OK;
    // A user's session is left without a candidate, while the others get a new one at once.
    return (CFG_IsUserSession(pstSession) ? DropCandidate : RenewCandidate)(usSessionId, pstLocal);
}

// Called after an empty commit, which never reaches the ordinary lock. The result of the hold
// itself is not returned; only a missing session is an error.
uint32_t CFG_LockForUpdateHoldOnNullCommit(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return CFG_ERR_PARA_NULLPTR;
    if (pstSession->ucUpdateHold == 1) {
        CFG_LockForUpdateHold(usSessionId, pstLocal);
        Note("UpdateHold", usSessionId);
    }
    return CFG_OK;
}

// Looks from the general to the particular: data that is ready lets everybody commit, then certain
// start-up states do, and at last only reserved and start-up sessions may. A session that does not
// exist may commit only in the first two cases.
bool CFG_IsSysBuildrunEnvforCommitReady(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->DbmsState == CFG_PARTNER_DATA_READY)
        return true;
    switch (pstLocal->CompState) {
    case CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT:
    case CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT:
    case CFG_COMP_STATE_AUTOEXEC_WAIT:
    case CFG_COMP_STATE_DEVICE_RESTORE:
        return true;
    default:
        break;
    }
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession) {
        Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
        return false;
    }
    return CFG_IsSysResvSession(pstSession) || SessionKind(*pstSession) == CFG_SSN_KIND_BUILDRUN;
}

// What has to be undone depends on how far the start-up has come. States without a case need
// nothing and give CFG_OK, so the commit that called for this goes on.
uint32_t CFG_RevertFsmToFirstDataReady(CFG_LOCAL_DATA *pstLocal)
{
    switch (pstLocal->CompState) {
    case CFG_COMP_STATE_FIRST_BUILDRUN_WAIT: {
        return Report(CFG_CancelFirstBuildrunAndResetFsm(pstLocal->CompState, pstLocal), "RevertFSMErr");
    }
    case CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT:
    case CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU:
        // In these states the start-up's session holds the lock on VR 0. The commit could not get
        // its own lock while that one stays.
        CFG_UnLockSsn(pstLocal->uiLrID, 0, pstLocal->usDataReadySsnId, CFG_UNLOCK_PLAIN, pstLocal);
        return CFG_OK;
    case CFG_COMP_STATE_DATA_READY:
        CFG_AdjustWaitFirstBuildrunState(pstLocal);
        return CFG_OK;
    default:
        return CFG_OK;
    }
}

// The change of state is left to the state machine, which gets no message with the event, only the
// state it is in.
uint32_t CFG_CancelFirstBuildrunAndResetFsm(uint32_t uiCompState, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_RunCompFsm(uiCompState, CFG_COMP_EVENT_COMMIT_ON_FIRST_BUILDRUN, nullptr, pstLocal);
}

// For a commit that changes nothing but carries a label: lock, queue, save. CFG_OK without an
// answer means that the save is under way or the request is parked.
uint32_t CFG_ProcessNullDepositoryWithLabelOnCommit(DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal,
                                                    DMS_MSG **ppstRsp)
{
    // With this switch off no checkpoint is saved, and the commit is answered as done without
    // taking the lock.
    if (!CMF_IsBuildRunSwitchOn())
        return CFG_CreateCommitRspOnReady(pstMsg, CFG_OK, pstEditRsp, pstLocal, ppstRsp);
    uint32_t uiLrID = 0, uiVrID = 0, uiRet = CFG_OK;
    uint16_t usSessionId = CFG_SESSION_NONE;
    // False has already settled the request, so uiRet is returned without any clean-up.
    if (!LockForCheckpoint(pstMsg, pstEditRsp, uiLrID, uiVrID, usSessionId, uiRet, pstLocal, ppstRsp))
        return uiRet;
    uiRet = SaveLabelledCheckpoint(uiLrID, uiVrID, usSessionId, pstMsg, pstEditRsp, pstLocal);
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "NullDepository");
    // SaveLabelledCheckpoint has emptied the queue, but the lock from LockForCheckpoint is still
    // held. This end releases it and answers.
    return CFG_ClearResOrgReqOnReady(uiLrID, uiVrID, uiRet, usSessionId, pstLocal, pstMsg, pstEditRsp, ppstRsp);
}

// Takes the same path as CFG_ProcessNullDepositoryWithLabelOnCommit, but saves the trial's
// checkpoint and does not depend on the buildrun switch.
uint32_t CFG_ProcessNullDepositoryWithOnCommit(DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal,
                                               DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiRet = CFG_OK;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (!LockForCheckpoint(pstMsg, pstEditRsp, uiLrID, uiVrID, usSessionId, uiRet, pstLocal, ppstRsp))
        return uiRet;
    uiRet = CFG_SaveTestRunCkpFile(uiLrID, uiVrID, usSessionId, pstMsg, pstEditRsp, pstLocal);
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "SaveTestRunCkp");
    return CFG_ClearResOrgReqOnReady(uiLrID, uiVrID, uiRet, usSessionId, pstLocal, pstMsg, pstEditRsp, ppstRsp);
}

// Expects the lock to be held and leaves it to the caller on failure. No commit number is
// allocated, because the trial's checkpoint has a fixed file name.
uint32_t CFG_SaveTestRunCkpFile(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, DMS_MSG *pstMsg,
                                DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = Queue(uiLrID, uiVrID, CHECKPOINT_WAIT_MS, pstMsg, pstEditRsp, pstContext, pstLocal))
        return uiRet;
    // The two flags together mark the save as the trial's own, in contrast to
    // SaveLabelledCheckpoint, which sets the label and perhaps the base.
    CommitContext(pstContext)->uiCkpFlags = CFG_COMMITCKP_LABEL | CFG_COMMITCKP_TESTRUN;
    uint32_t uiRet =
        CFG_SendSaveCkpReq(usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid, CFG_TESTRUN_CKP_FILE, pstLocal);
    if (!uiRet)
        uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_COMMIT_SAVE_BASECKP, pstLocal);
    if (!uiRet)
        return CFG_OK;
    // Also reached when the save was requested but the state could not change, so that no context
    // stays queued for a session in the wrong state.
    Unqueue(pstContext, pstLocal);
    return Fail(uiRet, "SendSaveCkp");
}

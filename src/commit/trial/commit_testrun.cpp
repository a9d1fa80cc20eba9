/*
 * Decides what a commit means to the trial of its virtual system, once before the commit takes
 * effect and once when it has ended. For the first step TrialCheck reads the request, chooses a
 * path by the state of the trial and tells through uiOutcome whether the commit goes on, is
 * finished here, or waits for the agent's answer. SettleTrial is the second step: it begins,
 * prolongs or confirms the trial, or leaves it. Both work on the same CFG_TESTRUN_HANDLE, where
 * the first step leaves a pending token that counts only when the second succeeds. Handlers for
 * the saved checkpoint, the agent's answer and requests during a trial lead into these two steps.
 */
#include "commit/trial/commit_testrun.h"

#include <utility>

#include "backup/event/held_answer.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/file_name.h"
#include "commit/commit_end.h"
#include "commit/commit_response.h"
#include "commit/trial/testrun.h"
#include "commit/trial/testrun_abort.h"
#include "debug/registration.h"
#include "file/save/commit_save.h"
#include "frame/entry/session_machine.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/state/local_data.h"
#include "session/candidate.h"
#include "session/create_session.h"
#include "session/lock/lock.h"
#include "session/lock/lock_config.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint32_t ERR_NOTHING_TO_TRY = 0x00801FB1;

// CFG_FreeCommMsg needs the local data, so the deleter carries the pointer to it. A LocalMsg must
// not outlive that data.
struct LocalMsgFree {
    CFG_LOCAL_DATA *pstLocal;
    void operator()(DMS_MSG *pstCopy) const { CFG_FreeCommMsg(pstCopy, pstLocal); }
};
using LocalMsg = std::unique_ptr<DMS_MSG, LocalMsgFree>;

// Decides, before a commit takes effect, whether the trial of its virtual system lets the commit go on.
class TrialCheck
{
public:
    // uiOutcome is bound to the caller's variable, so what a path sets is visible to the caller
    // also after an early return. A path that doesn't touch it leaves the value the caller began
    // with, CFG_COMMIT_GO_ON.
    TrialCheck(DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal, uint32_t &uiOutcome, DMS_MSG **ppstRsp)
        : pstMsg(pstMsg), pstEditRsp(pstEditRsp), pstLocal(pstLocal), uiOutcome(uiOutcome), ppstRsp(ppstRsp)
    {
    }

    // Must succeed before Run, which uses the session, the trial, the parameters, the kind and the
    // effect mode without testing them again. A failure here leaves uiOutcome alone, so the caller
    // has to look at the result first.
    uint32_t Read()
    {
        const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
        uint32_t uiSeconds = 0;
        pstSession = DEP_GetSessionCB(usSessionId);
        if (!pstSession)
            return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
        if (uint32_t uiRet = CFG_GetCommitCommonInfo(pstMsg, &ucKind, &usEffectMode, &uiSeconds, pstLocal))
            return Fail(uiRet, "GetCommitCommonInfo");
        pstTrial = CFG_GetCurTestrunHandle(pstSession->uiVrId, pstLocal);
        if (!pstTrial)
            return Fail(CFG_ERR_PARA_NULLPTR, "pstTestrunHdl");
        return Report(CFG_GetCkpDescriptionFromCommitReq(pstMsg, &stPara, pstLocal), "GetCkpDescription");
    }

    // Checks what holds for each state of the trial first, then hands over to the path for that
    // state. The results differ in kind: an error may come with or without CFG_COMMIT_HANDLED, and
    // CFG_OK with CFG_COMMIT_HANDLED means that the commit has ended well or has its answer
    // already.
    uint32_t Run(bool bHasLabel, bool bEmpty, bool bNoPrompt)
    {
        // A commit that names a token to confirm a trial while none exists must end here. Further
        // down it would be taken for a plain commit and put its changes into effect.
        if (uint32_t uiRet = CFG_JudgeConfirmedMsgVaild(pstMsg, &stPara, pstLocal))
            return Stop(uiRet);
        // The end of a trial cannot bring back the files of a deleted virtual system.
        if (IsTrial() && !bEmpty && DeletesDetachedVs(*pstSession, pstLocal))
            return Stop(Fail(CFG_ERR_TESTRUN_START_FAILED, "VsDeletion"));
        switch (pstTrial->enTestrunState) {
        case CFG_TESTRUN_IDLE:
            return WithoutTrial(bHasLabel, bEmpty);
        case CFG_TESTRUN_RUNNING:
            return DuringTrial(bHasLabel, bEmpty, bNoPrompt);
        case CFG_TESTRUN_ABORTING:
            return DuringAbort();
        default:
            return Fail(CFG_ERR_PARA_INVALID, "enTestrunState");
        }
    }

private:
    // Ends the commit whatever uiRet is. Thus CFG_OK passed through here still keeps the caller
    // from going on, as is needed when an empty commit has already been answered.
    uint32_t Stop(uint32_t uiRet)
    {
        uiOutcome = CFG_COMMIT_HANDLED;
        return uiRet;
    }
    // Releases the lock of usSessionId, which may be the owner of the trial rather than the
    // committing session. A failure doesn't stop the commit: it is passed to Fail, and the result
    // is still CFG_OK.
    uint32_t Unlock(uint16_t usSessionId)
    {
        if (uint32_t uiRet =
                CFG_UnLock(pstSession->uiLrId, pstSession->uiVrId, usSessionId, CFG_UNLOCK_TRANS, pstLocal))
            Fail(uiRet, "CFG_UnLock");
        return CFG_OK;
    }
    // The function sets uiOutcome, which tells whether the commit goes on.
    uint32_t Judge(CFG_COMMIT_JUDGE_FN *pfnJudge)
    {
        return pfnJudge(pstMsg, pstLocal, &uiOutcome, pstEditRsp, ppstRsp);
    }
    bool IsTrial() const { return ucKind == CFG_COMMIT_TRIAL; }

    // While the trial is taken back, the only commit let through is one whose session is in
    // rollback. Others are told that the system is busy.
    uint32_t DuringAbort()
    {
        // The first character is tested because two empty tokens would compare equal, and a commit
        // without a token would then pass for one that names the trial. With a matching token the
        // owner's session is asked about the rollback, otherwise the committing one.
        const bool bNamed = stPara.szPersistId[0] && strcmp(stPara.szPersistId, pstTrial->szPersistId) == 0;
        if (DEP_SessionIsRollback(bNamed ? pstTrial->usSessionId : pstSession->usSsnId))
            return CFG_OK; // this commit is the one that takes the trial back
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_ROLLBACK_TESTRUN);
        return Stop(CFG_ERR_SYSTEM_BUSY);
    }

    // The checks that can refuse come before anything is prepared for a trial: first the label,
    // then the token, then the room on the disk. What remains are the commits without changes.
    uint32_t WithoutTrial(bool bHasLabel, bool bEmpty)
    {
        if (uint32_t uiRet = Judge(CFG_JudgeLabelCkpOnCommit))
            return Stop(uiRet);
        // The label has been refused, and CFG_JudgeLabelCkpOnCommit has made the answer itself.
        // Its result is CFG_OK then, so only the outcome shows that the commit must not go on.
        if (uiOutcome == CFG_COMMIT_HANDLED)
            return CFG_OK;
        // The function sets the outcome when it refuses, so Stop isn't needed here.
        if (uint32_t uiRet = CFG_TestRun_CheckPersistId(ucKind, bEmpty, usEffectMode, &uiOutcome, &stPara, pstLocal))
            return Fail(uiRet, "CheckPersistId");
        if (IsTrial())
            if (uint32_t uiRet = Judge(CFG_CopyPersistOnCommit))
                return Stop(uiRet);
        // The room is claimed now because the commit can still be refused. After it has taken
        // effect, a full disk would leave a trial without a way back. GiveRoom removes what a
        // failed attempt may have left.
        if (IsTrial() && !KeepRoom(*pstTrial)) { // it could not be taken back
            GiveRoom(*pstTrial);
            return Stop(CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE);
        }
        if (!bEmpty)
            return CFG_OK;
        if (bHasLabel)
            return Stop(CFG_ProcessNullDepositoryWithLabelOnCommit(pstMsg, pstEditRsp, pstLocal, ppstRsp));
        // An empty trial commit in another effect mode has been refused by
        // CFG_TestRun_CheckPersistId above. An empty plain commit without a label returns CFG_OK
        // with the outcome unchanged, and its caller deals with it.
        if (IsTrial() && usEffectMode == CFG_EFFECT_1STAGE)
            return Stop(CFG_ProcessNullDepositoryWithOnCommit(pstMsg, pstEditRsp, pstLocal, ppstRsp));
        return CFG_OK;
    }

    // The order matters: first who may commit at all, then the question to the agent, then the
    // label and the token, and the trial is touched last. A refusal up to that point leaves its
    // timers running.
    uint32_t DuringTrial(bool bHasLabel, bool bEmpty, bool bNoPrompt)
    {
        const uint16_t usSessionId = pstSession->usSsnId;
        // Built-in sessions commit in spite of the trial, so its lock is taken away for them.
        // GoOnWithTrials can give it back later, and SettleTrial leaves the trial alone after a
        // plain commit of theirs.
        if (usSessionId <= CFG_SSN_LAST_BUILT_IN)
            return Unlock(pstTrial->usSessionId);
        // Another session has to name a token to take part. Whether it is the right one is decided
        // by CFG_JudgePersistOnCommit below.
        if (usSessionId != pstTrial->usSessionId && !stPara.szPersistId[0])
            return Stop(CFG_ERR_IS_TESTRUN);
        // Such an edit joins the trial instead of confirming it, so neither the question nor the
        // comparison of tokens applies. SettleTrial starts the time of the trial again once the
        // edit is stored.
        if (!bEmpty && usEffectMode == CFG_EFFECT_1STAGE)
            return Unlock(usSessionId);
        // A plain commit would confirm the trial, so a person at the command line is asked first.
        // CFG_ProcessMidAlterRspOnCommit takes the answer and starts the commit again from a copy
        // of the request.
        if (!bNoPrompt && pstSession->usAgentType == CFG_AGENT_CLI && !pstTrial->ucForbidAlter && !IsTrial()) {
            uiOutcome = CFG_COMMIT_ASKED;
            return CFG_TestRun_SendMidAlterReq(pstMsg, usSessionId, pstLocal->uiCliCid, CFG_INFO_TESTRUN_CONFIRM,
                                               pstEditRsp, pstLocal);
        }
        if (uint32_t uiRet = Judge(CFG_JudgeLabelCkpOnCommit))
            return Stop(uiRet);
        if (uiOutcome == CFG_COMMIT_HANDLED)
            return CFG_OK;
        if (uint32_t uiRet = Judge(CFG_JudgePersistOnCommit))
            return Fail(uiRet, "JudgePersist");
        // The token of a commit that prolongs the trial stays pending. The old one remains valid
        // until CFG_TestRun_ResetProc or CFG_TestRun_BeginProc has succeeded.
        if (IsTrial())
            if (uint32_t uiRet = Judge(CFG_CopyPersistOnCommit))
                return Stop(uiRet);
        if (!bEmpty) // the trial gives up its lock for the commit, and goes on until SettleTrial decides
            return CFG_TestRun_UpdateProc(pstTrial->usSessionId, pstLocal);
        return Stop(CFG_TestRun_CreateCommitRspOnReady(bHasLabel, pstTrial->usSessionId, pstSession, pstMsg, pstEditRsp,
                                                       pstLocal, ppstRsp));
    }

    DMS_MSG *pstMsg, *pstEditRsp;
    CFG_LOCAL_DATA *pstLocal;
    uint32_t &uiOutcome;
    DMS_MSG **ppstRsp;
    // Null until Read has succeeded, as is pstTrial.
    CFG_SESSION_CB *pstSession = nullptr;
    CFG_TESTRUN_HANDLE *pstTrial = nullptr;
    CFG_COMMIT_PARA stPara{};
    uint8_t ucKind = 0;
    uint16_t usEffectMode = CFG_EFFECT_NONE;
};

// Only a trial commit without changes, made while a trial runs, prolongs it: the checkpoint stays
// and the time starts anew. After a stored commit CFG_TestRun_BeginProc is called also for a
// running trial, and it checks that the checkpoint file exists.
TrialOutcome BeginOrProlongTrial(uint16_t usSessionId, CFG_TESTRUN_HANDLE &stTrial, uint32_t uiSeconds, bool bStored,
                                 CFG_LOCAL_DATA *pstLocal)
{
    const bool bMoreTime = !bStored && stTrial.enTestrunState == CFG_TESTRUN_RUNNING;
    const uint32_t uiRet = bMoreTime ? CFG_TestRun_ResetProc(usSessionId, uiSeconds, pstLocal)
                                     : CFG_TestRun_BeginProc(usSessionId, uiSeconds, 0, pstLocal);
    if (uiRet)
        return {Fail(uiRet, "TestRun"), CFG_INFO_TESTRUN_NOT_STARTED};
    CFG_StartTestrunBroadCast(DEP_GetSessionCB(usSessionId)->usEMode, uiSeconds, &stTrial, pstLocal);
    return {CFG_OK, CFG_INFO_TESTRUN_STARTED};
}

// The answer is made from the waiting context, so the context may go only afterwards, and the
// caller must not use it again. The result is that of the deletion; a failure to make the answer
// is only reported.
uint32_t Answer(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal,
                DMS_MSG **ppstRsp)
{
    Report(CFG_CreateCommitRsp(pstContext, uiResult, uiInfoCode, pstLocal, ppstRsp), "CreateCommitRsp");
    return Report(CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal), "DeleteMsg");
}

} // namespace

// The kind of the request decides first. A trial commit of 600 seconds that ends EMPTY or STORED
// begins or prolongs a trial of 600 seconds. A plain commit that ends EMPTY confirms a running
// trial, and one that is STORED does so too unless it is a one-stage edit.
TrialOutcome SettleTrial(const DMS_MSG &stRequest, CommitEnd enEnd, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(&stRequest)->usSessionId;
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const CFG_COMMIT_INFO *pstInfo = CFG_GetCommitInfo(&stRequest);
    CFG_TESTRUN_HANDLE *pstTrial = pstSession ? CFG_GetCurTestrunHandle(pstSession->uiVrId, pstLocal) : nullptr;
    if (!pstTrial || !pstInfo)
        return {Fail(CFG_ERR_PARA_NULLPTR, "SettleTrial")};
    const bool bRuns = pstTrial->enTestrunState == CFG_TESTRUN_RUNNING;
    const bool bStored = enEnd == CommitEnd::STORED;

    // The field holds more than the kind, so it must be masked before the comparison.
    if ((pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK) == CFG_COMMIT_TRIAL) {
        if (enEnd != CommitEnd::REFUSED)
            return BeginOrProlongTrial(usSessionId, *pstTrial, pstInfo->uiTimeoutLen, bStored, pstLocal);
        // In another state the room and the checkpoint belong to a trial that began earlier.
        // Deleting them for a refused attempt to prolong it would take its way back.
        if (pstTrial->enTestrunState == CFG_TESTRUN_IDLE) { // the trial has not begun, and needs no way back
            GiveRoom(*pstTrial);
            CFG_DeleteCkpMngFile(pstSession->uiVrId, CFG_TESTRUN_CKP_FILE);
        }
        return {};
    }
    if (!bRuns || enEnd == CommitEnd::REFUSED || usSessionId <= CFG_SSN_LAST_BUILT_IN)
        return {};
    // uiTimeLen is in milliseconds and CFG_TestRun_BeginProc takes seconds: 600000 gives 600, the
    // full time once more. The 1 makes it quiet, so no new begin is logged, and a failure doesn't
    // end the running trial. The owner stays the same, whoever made the edit.
    if (bStored && pstSession->usEMode == CFG_EFFECT_1STAGE) { // the edit joins the trial
        const uint32_t uiSeconds = pstTrial->uiTimeLen / 1000;
        Report(CFG_TestRun_BeginProc(pstTrial->usSessionId, uiSeconds, 1, pstLocal), "TestRun");
        CFG_TestRun_StartBroadCast(uiSeconds, pstTrial, pstLocal);
        return {};
    }
    // This has to succeed before CFG_TestRun_EndProc, which deletes the checkpoint. In the other
    // order a restart could want to take the trial back and find nothing to return to.
    if (PLT_DmEndTrial(pstTrial->Vs)) // the next start would still take the trial back, so the trial goes on
        return {Fail(CFG_ERR_FILE_WRITE_FAIL, "EndTrial")};
    CFG_TestRun_EndProc(pstTrial->usSessionId, pstLocal);
    if (!bStored) // a commit with changes starts the save itself
        SaveAfterTrial(pstSession, pstLocal);
    return {.bConfirmed = true};
}

// Does nothing for other outcomes, so it can follow each call of SettleTrial without a test.
void HoldAnswerOfConfirmation(const TrialOutcome &stOutcome, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (stOutcome.bConfirmed)
        HoldAnswerForStandby(*ppstRsp, pstLocal);
}

uint32_t CFG_TestRun_CommitPreProc(uint32_t uiHasLabel, uint32_t uiNull, uint32_t uiNoPrompt, DMS_MSG *pstMsg,
                                   CFG_LOCAL_DATA *pstLocal, uint32_t *puiOutcome, DMS_MSG *pstEditRsp,
                                   DMS_MSG **ppstRsp)
{
    *puiOutcome = CFG_COMMIT_GO_ON;
    TrialCheck stCheck(pstMsg, pstEditRsp, pstLocal, *puiOutcome, ppstRsp);
    uint32_t uiRet = stCheck.Read();
    return uiRet ? uiRet : stCheck.Run(uiHasLabel, uiNull, uiNoPrompt);
}

// Returns the refusal and sets the outcome with it. A trial commit without changes passes in
// one-stage mode only, and a commit that isn't a trial may not bring a token for one in szPersist.
uint32_t CFG_TestRun_CheckPersistId(uint8_t ucKind, uint32_t uiNull, uint16_t usEffectMode, uint32_t *puiOutcome,
                                    const CFG_COMMIT_PARA *pstPara, CFG_LOCAL_DATA *)
{
    const bool bTrial = ucKind == CFG_COMMIT_TRIAL;
    uint32_t uiRefusal = CFG_OK;
    if (bTrial && uiNull && usEffectMode != CFG_EFFECT_1STAGE)
        uiRefusal = ERR_NOTHING_TO_TRY;
    if (!bTrial && pstPara->szPersist[0])
        uiRefusal = CFG_ERR_TESTRUN_INVALID;
    if (uiRefusal)
        *puiOutcome = CFG_COMMIT_HANDLED;
    return uiRefusal;
}

// Only an idle trial refuses here. While one is being taken back, a named token passes, and
// DuringAbort compares it.
uint32_t CFG_JudgeConfirmedMsgVaild(const DMS_MSG *pstMsg, const CFG_COMMIT_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(pstSession->uiVrId, pstLocal);
    if (!pstTrial)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstTestrunHdl");
    return pstTrial->enTestrunState == CFG_TESTRUN_IDLE && pstPara->szPersistId[0] ? CFG_INFO_NO_TRIAL : CFG_OK;
}

// Finishes a commit without changes during a trial. usSessionId is the owner of the trial and
// holds its lock, while pstSession is the session that commits; the two may differ.
uint32_t CFG_TestRun_CreateCommitRspOnReady(uint32_t uiHasLabel, uint16_t usSessionId, CFG_SESSION_CB *pstSession,
                                            DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal,
                                            DMS_MSG **ppstRsp)
{
    if (uiHasLabel) { // SettleTrial is called when the labelled checkpoint has been saved
        if (uint32_t uiRet =
                CFG_UnLock(pstSession->uiLrId, pstSession->uiVrId, usSessionId, CFG_UNLOCK_TRANS, pstLocal))
            Fail(uiRet, "CFG_UnLock");
        return CFG_ProcessNullDepositoryWithLabelOnCommit(pstMsg, pstEditRsp, pstLocal, ppstRsp);
    }
    // Without memory for the answer the trial stays as it is, so the failure that is answered then is true.
    if (uint32_t uiRet = CFG_CreateCommitRspOnReady(pstMsg, CFG_OK, pstEditRsp, pstLocal, ppstRsp))
        return uiRet;
    const TrialOutcome stOutcome = SettleTrial(*pstMsg, CommitEnd::EMPTY, pstLocal);
    const uint32_t uiWord = stOutcome.uiInfoCode == CFG_INFO_TESTRUN_STARTED ? CFG_INFO_TESTRUN_STARTED : CFG_OK;
    // A plain confirmation gives 0 here and keeps the answer made above. A prolonged trial gives
    // CFG_INFO_TESTRUN_STARTED, a failure its own number, and either needs a new answer.
    if (const uint32_t uiResult = stOutcome.uiResult ? stOutcome.uiResult : uiWord) {
        // The first answer moves into plain, which frees it at the end of the block. *ppstRsp is
        // null meanwhile, so it doesn't point to a freed message if the second answer cannot be
        // made.
        const Msg plain(std::exchange(*ppstRsp, nullptr));
        return CFG_CreateCommitRspOnReady(pstMsg, uiResult, pstEditRsp, pstLocal, ppstRsp);
    }
    HoldAnswerOfConfirmation(stOutcome, ppstRsp, pstLocal);
    return CFG_OK;
}

void CFG_StartTestrunBroadCast(uint16_t usEffectMode, uint32_t uiTimeoutLen, CFG_TESTRUN_HANDLE *pstHandle,
                               CFG_LOCAL_DATA *pstLocal)
{
    if (usEffectMode == CFG_EFFECT_1STAGE)
        CFG_TestRun_StartBroadCast(uiTimeoutLen, pstHandle, pstLocal);
}

uint32_t CFG_StartTestRunOnCommitSave(CFG_WAIT_MSG_BUF *pstContext, CFG_COMMIT_CONTEXT *, CFG_TESTRUN_HANDLE *,
                                      uint32_t *puiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    // No changes came with this commit, hence EMPTY. The trial is found again through the request
    // that the context has kept.
    const TrialOutcome stOutcome = SettleTrial(*pstContext->pMsg, CommitEnd::EMPTY, pstLocal);
    *puiInfoCode = stOutcome.uiInfoCode;
    return stOutcome.uiResult;
}

uint32_t CFG_SaveTestRunCkpRspOnCommitSave(CFG_WAIT_MSG_BUF *pstContext, CFG_CKP_SAVE_RESULT *pstResult,
                                           DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    // The trial takes a lock of its own, so the lock of the commit must go first.
    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);

    // Starts as not started, so each failure before SettleTrial is told to the agent as such.
    uint32_t uiInfoCode = CFG_INFO_TESTRUN_NOT_STARTED, uiResult = pstResult->uiResult;
    CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (uiResult) {
        Fail(uiResult, "saveRslt");
        // A full disk keeps its own number, since the user can do something about it. Other
        // failures become CFG_ERR_TESTRUN_START_FAILED.
        if (uiResult != CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE)
            uiResult = CFG_ERR_TESTRUN_START_FAILED;
    } else if (!pstTrial) {
        uiResult = Fail(CFG_ERR_TESTRUN_START_FAILED, "GetCurTestrun");
    } else {
        // Must be set before the trial begins, because CFG_TestRun_BeginProc passes the handle on
        // to CFG_BakTestrunHandle.
        pstTrial->uiTestrunCkpCRC = pstResult->uiCrc;
        uiResult = CFG_StartTestRunOnCommitSave(pstContext, CommitContext(pstContext), pstTrial, &uiInfoCode, pstLocal);
        if (uiResult)
            Fail(uiResult, "StartTestRun");
    }
    return Answer(pstContext, uiResult, uiInfoCode, pstLocal, ppstRsp);
}

// Takes up a commit that has waited for the agent. Much may have changed meanwhile, so the state
// of the trial and that of the session are looked at again before the commit is repeated.
uint32_t CFG_ProcessMidAlterRspOnCommit(uint16_t usQueueID, uint32_t uiCancel, CFG_WAIT_MSG_BUF *pstContext,
                                        DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = pstContext->usSessionId;
    const bool bEndsEdit = pstContext->pMsg->ucMsgType == CFG_CFGI_EDIT_CONFIG;
    auto refuse = [&](uint32_t uiResult) {
        Report(CFG_CreateCommitRspOnReady(pstContext->pMsg, uiResult, pstEditRsp, pstLocal, ppstRsp),
               "CreateCommitRsp");
        return CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);
    };
    const bool bTooLate = TrialStateOf(pstContext->uiVrId, pstLocal) == CFG_TESTRUN_IDLE;
    if (uiCancel || bTooLate) {
        if (bEndsEdit)
            DropCandidate(usSessionId, pstLocal);
        // A cancel counts before a trial that has ended. Without a cancel the agent hears
        // CFG_INFO_NO_TRIAL, so a late yes doesn't commit as if it confirmed something.
        return refuse(!uiCancel ? CFG_INFO_NO_TRIAL : bEndsEdit ? CFG_ERR_CONFIG_CANCEL : CFG_ERR_RESERVEDB);
    }

    // The request and the edit answer may go with the context, so the commit works on copies. Both
    // are made before the context is deleted, while a refusal can still be made from it.
    Msg request(CFG_CopyRelMsg(pstContext->pMsg));
    LocalMsg editRsp(pstEditRsp ? CFG_CopyCommMsg(pstEditRsp, pstLocal) : nullptr, LocalMsgFree{pstLocal});
    if (!request || (pstEditRsp && !editRsp))
        return refuse(Fail(CFG_ERR_MALLOC_FAILED, "CopyMsg"));
    Report(CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal), "DeleteMsg");
    uint16_t usState = 0;
    CFG_GetSessionState(usSessionId, &usState, pstLocal);
    // The session has moved on while the question was open. Its state machine then decides what
    // the request means now.
    if (usState != CFG_SESSION_STATE_READY) {
        const uint32_t uiRet = CFG_ScheduleSsnFsm(request.get(), pstLocal, ppstRsp);
        if (uiRet == CFG_ERR_SSN_FSM_FOULUP && !*ppstRsp) // as while the session's changes are discarded
            Report(CFG_CreateCommitRspOnReady(request.get(), uiRet, editRsp.get(), pstLocal, ppstRsp),
                   "CreateCommitRsp");
        return uiRet;
    }
    uint32_t uiNoAnswer = 0;
    uint32_t uiRet = CFG_DoCommitOrgReqOnReady(1, 1, request.get(), editRsp.get(), &uiNoAnswer, pstLocal, ppstRsp);
    if (uiNoAnswer)
        Note("CommitOnwait", usSessionId);
    // The commit now waits for others, which is no failure to this caller.
    return uiRet == CFG_ERR_WAITCOMMIT ? CFG_OK : uiRet;
}

// The owner of a trial can't be deleted at once, since the trial refers to the session. It is only
// marked, and SetOwner or CFG_TestRun_EndProc asks for the deletion later.
uint32_t CFG_DeleteSessionOrgReqOnTestRun(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    constexpr uint32_t TARGET =
        sizeof(CFG_CFGI_MSG_HDR) + sizeof(CFG_CFGI_BLOCK) + offsetof(CFG_SESSION_CREATE_BLOCK, usSessionId);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SESSION_OPERATION, pstMsg, 0, 0);
    uint16_t usTarget = CFG_SESSION_NONE;
    // A request too short to hold the number leaves CFG_SESSION_NONE. memcpy is used because the
    // place in the message need not be aligned.
    if (CFG_CommMsgLenGet(pstMsg) >= TARGET + sizeof(usTarget))
        memcpy(&usTarget, reinterpret_cast<const uint8_t *>(pstMsg) + TARGET, sizeof(usTarget));
    CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(usTarget);
    if (!pstTarget)
        return CFG_OK;
    pstTarget->ucDeleteFlags |= CFG_SSN_DELETE_AFTER_TRIAL;
    // The user lock goes now, or it would keep others out until the trial ends. That there was
    // none is no failure.
    uint32_t uiRet = CFG_UndoUserLock(pstTarget->uiLrId, pstTarget->uiVrId, usTarget, 1, 0, pstLocal);
    if (uiRet && uiRet != CFG_ERR_IS_USER_UNLOCKED)
        Fail(uiRet, "UndoUserLock");
    return CFG_OK;
}

// A request for the startup lock is treated as without a trial; the others are refused with
// CFG_ERR_IS_TESTRUN. If the kind can't be read it stays 0 and is compared like any other.
uint32_t CFG_InvalidProcReqOnTestRun(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLockType = 0;
    CFG_GetLockType(pstMsg, &uiLockType, pstLocal);
    if (uiLockType == CFG_LOCK_KIND_STARTUP) {
        return Report(CFG_StartupLockOrgReqOnNormal(pstMsg, pstLocal, ppstRsp), "StartLockTtR");
    }
    return Report(CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_IS_TESTRUN,
                                                 CFG_INFO_IS_TESTRUN, pstLocal, ppstRsp),
                  "UserLockTR");
}

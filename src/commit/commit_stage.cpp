/*
 * Drives a commit from stage to stage by writing the session's new state, stamping the stage's
 * begin time and sending a request, and ends the commit when a stage fails. The commit context
 * reached through pstContext carries checkpoint flags, kept info blocks, the application result
 * and the times from one call to the next. CFG_MasterSendCommitReqAtStage picks the next stage the
 * session asks for, CFG_ParseEffectResult sorts the effect's answer into going on, ending or
 * rolling back, and CFG_StartCommitImmediate sends the request to store. Endings that remove the
 * request do so as their last step, because everything before it still reads the context.
 */
#include "commit/commit_stage.h"

#include "backup/event/checkpoint_event.h"
#include "backup/event/commit_event.h"
#include "backup/tell_standby.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "commit/commit_continuation.h"
#include "commit/commit_end.h"
#include "commit/commit_parameter.h"
#include "commit/commit_request.h"
#include "commit/commit_response.h"
#include "commit/commit_time.h"
#include "commit/edit/edit_config.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "platform/model/result_table.h"
#include "session/candidate.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

// The block type tells the ECM what is asked: CFG_BLOCK_PRECOMMIT from CFG_CommitCheckProc for the
// check, CFG_BLOCK_PRECOMMIT_DIST from CFG_SendPreCommitDistAppCesProc for the distribution.
// szItem serves only as the text for Fail. The ECM is selected anew for the session on each call.
uint32_t SendToEcm(CFG_WAIT_MSG_BUF *pstContext, uint16_t usBlockType, const char *szItem, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiEcmCid = CFG_ECMSLT_Select(pstContext->usSessionId, CFG_CFGI_PRE_COMMIT, pstLocal);
    uint32_t uiRet = CFG_SendPreCommitReq(pstContext, uiEcmCid, usBlockType, pstLocal);
    return uiRet ? Fail(uiRet, szItem) : CFG_OK;
}

} // namespace

// The block type is the same as for the commit check; only the receiver, here the DBMS, makes it a
// different request. Unlike the check, this stage does not write the session's state itself.
uint32_t CFG_PreCommit(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_SendPreCommitReq(pstContext, pstLocal->uiDbmsCid, CFG_BLOCK_PRECOMMIT, pstLocal);
    return uiRet ? Fail(uiRet, "SendPreCommit") : CFG_OK;
}

uint32_t CFG_CommitCheckProc(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // The state is written before anything is sent, so a failure here leaves no request under way
    // whose answer would have to be handled.
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_COMMIT_CHECK, pstLocal))
        return Fail(uiRet, "UpdateSession");
    CFG_InitBeginPreCommitEcmTime(CommitContext(pstContext), pstLocal);
    return SendToEcm(pstContext, CFG_BLOCK_PRECOMMIT, "PreCommitReq", pstLocal);
}

// Searches forward from uiStage for the first stage the session's flags ask for; falling through a
// case means that stage is skipped. With stage 0 and only DEP_PRE_COMMIT_UOI set, the CES test
// fails and the UOI state is returned; with neither flag set, stages 0, 1 and 2 all give
// CFG_SESSION_STATE_COMMIT_EFFECT. A stage above 2 gives CFG_SESSION_STATE_BUTT, which callers
// must treat as an error.
uint16_t CFG_GetNeedUpdateSessionStageAtStage(uint32_t uiStage, uint16_t usSessionId)
{
    switch (uiStage) {
    case CFG_COMMIT_STAGE_CES:
        if (DEP_SessionGetPreCommitFlag(usSessionId, DEP_PRE_COMMIT_CES))
            return CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES;
        [[fallthrough]];
    case CFG_COMMIT_STAGE_UOI:
        if (DEP_SessionGetPreCommitFlag(usSessionId, DEP_PRE_COMMIT_UOI))
            return CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI;
        [[fallthrough]];
    case CFG_COMMIT_STAGE_EFFECT:
        return CFG_SESSION_STATE_COMMIT_EFFECT;
    default:
        return CFG_SESSION_STATE_BUTT;
    }
}

uint32_t CFG_MasterSendCommitReqAtStage(uint32_t uiStage, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    uint16_t usState = CFG_GetNeedUpdateSessionStageAtStage(uiStage, usSessionId);
    // Refused before the state is written, so a bad stage number leaves the session as it was.
    if (usState == CFG_SESSION_STATE_BUTT)
        return Fail(CFG_ERR_PARA_INVALID, "stage");

    // First the state: once the request is out, nothing may end the commit but its answer.
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, usState, pstLocal))
        return Fail(uiRet, "updateState");
    // The state written above is not put back when sending fails; the caller learns of it by the
    // return value and has to end the commit.
    if (uint32_t uiRet = CFG_SendCommitReqBySessionState(pstContext, usState, pstLocal))
        return Fail(uiRet, "sendCommitReq");
    // Comes after the request, so the standby hears only of states whose request was sent. The
    // result is not looked at: a standby that cannot be told does not stop the commit.
    TellStandby(CFG_BAKEVT_SESSION_STATE, CFG_BakHandle(usSessionId), pstLocal, usSessionId);
    CFG_DEBUG("Master send commit req msg,ssid:0x%x, ssstate:%u, ret:0x%x, stage:%u\r\n", usSessionId, usState, 0,
              uiStage);
    return CFG_OK;
}

// Sends the request that belongs to usState and expects one of the three states
// CFG_GetNeedUpdateSessionStageAtStage can choose. Any other state sends nothing and still returns
// CFG_OK, so a new stage needs a branch here as well as a case there.
uint32_t CFG_SendCommitReqBySessionState(CFG_WAIT_MSG_BUF *pstContext, uint16_t usState, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    PerfBegin(pstLocal, usState == CFG_SESSION_STATE_COMMIT_EFFECT ? CFG_PERF_COMMIT_EFFECT : CFG_PERF_COMMIT_DIST);
    if (usState == CFG_SESSION_STATE_COMMIT_EFFECT)
        uiRet = CFG_SendEffectReq2ADM(pstContext, pstLocal);
    else if (usState == CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI)
        uiRet = CFG_SendPreCommitDistAppUoiProc(pstContext, pstLocal);
    else if (usState == CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES)
        uiRet = CFG_SendPreCommitDistAppCesProc(pstContext, pstLocal);
    CFG_DEBUG("Send commit req msg,sstate:%u, ret:0x%x\r\n", usState, uiRet);
    return uiRet;
}

uint32_t CFG_SendPreCommitDistAppCesProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // By way of CFG_MasterSendCommitReqAtStage the session already has this state; the write
    // matters to a caller that comes here directly. The UOI counterpart leaves the state to its
    // caller.
    if (uint32_t uiRet =
            CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES, pstLocal))
        return uiRet;
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (pstCommit && pstCommit->pstTime)
        QEB_SystimeGet(&pstCommit->pstTime->stDistCes);
    return SendToEcm(pstContext, CFG_BLOCK_PRECOMMIT_DIST, "PreDistReq", pstLocal);
}

uint32_t CFG_SendPreCommitDistAppUoiProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (pstCommit && pstCommit->pstTime)
        QEB_SystimeGet(&pstCommit->pstTime->stDistUoi);
    uint32_t uiRet = CFG_SendPreCommitReq(pstContext, CFG_GetAdmCid(pstLocal), CFG_BLOCK_PRECOMMIT_DIST, pstLocal);
    return uiRet ? Fail(uiRet, "PrecommitUoiReq") : CFG_OK;
}

// The return value has to tell three outcomes apart: CFG_ERR_SAVE_CKP when the save request is
// out, CFG_ERR_BASE when there is nothing to save, and other codes when something failed. A caller
// must therefore not take every nonzero value for a failure.
uint32_t CFG_SaveCkpOnCommit(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (!pstCommit || !pstCommit->pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "CommitContext");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstTestrun)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstTestrunHdl");

    // Has to come before the trial flag is added, because it starts by setting uiCkpFlags to 0. A
    // first commit that is also a trial ends up with both CFG_COMMITCKP_BASE and
    // CFG_COMMITCKP_TESTRUN; in the reverse order the trial's flag would be lost.
    CFG_IsNeedSaveBaseCkpOnCommit(usSessionId, &pstCommit->uiCkpFlags, pstLocal);
    bool bTrial = (pstCommit->pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK) == CFG_COMMIT_TRIAL;
    // A trial asks for its checkpoint only while no other test run is in progress, that is, in the
    // state CFG_TESTRUN_IDLE.
    if (bTrial && pstTestrun->enTestrunState == CFG_TESTRUN_IDLE)
        pstCommit->uiCkpFlags |= CFG_COMMITCKP_TESTRUN;
    if (!pstCommit->uiCkpFlags)
        return CFG_ERR_BASE; // nothing to save
    CFG_InitBeginBaseCkpTime(pstCommit, pstLocal);
    uint32_t uiRet = CFG_SendSaveCkpReq2DBMS(usSessionId, pstContext, &pstCommit->uiCkpFlags, pstLocal);
    return uiRet ? Fail(uiRet, "SendSaveCkp") : CFG_ERR_SAVE_CKP;
}

uint32_t CFG_IsNeedSaveBaseCkpOnCommit(uint16_t usSessionId, uint32_t *puiNeed, CFG_LOCAL_DATA *pstLocal)
{
    *puiNeed = 0;
    uint32_t uiSaveCkp = 0, uiLrID = 0, uiVrID = 0;
    // The session counts as saving if it has a checkpoint to save, is a rollback, or clears part
    // of the configuration. A query that fails counts as no checkpoint, but the other two
    // conditions are still tried.
    bool bSaves = (!CFG_IsSaveCheckPoint(usSessionId, &uiSaveCkp, pstLocal) && uiSaveCkp) ||
                  DEP_SessionIsRollback(usSessionId) || DEP_SessionIsClearPartCfg(usSessionId);
    if (!bSaves || DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return CFG_OK;
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    // The missing block is noted, but the answer remains "not needed" with CFG_OK, so the commit
    // is not held up by it.
    if (!pstCkpCb) {
        Fail(CFG_ERR_PARA_NULLPTR, "GetCurVsCkpCb");
        return CFG_OK;
    }
    uint32_t uiNum = 0;
    // A base is needed only if none exists and the normal list was counted successfully and is
    // empty. With no base and uiNum 0 the flag is set; with no base but one normal checkpoint, or
    // with a count that failed, *puiNeed stays 0.
    if (!pstCkpCb->pstBase && !CFG_GetCkpNumExt(&uiNum, &pstCkpCb->stNormalList, pstLocal) && !uiNum)
        *puiNeed = CFG_COMMITCKP_BASE;
    return CFG_OK;
}

// The return value and *puiGoOn answer different questions and have to be read together. A failed
// commit that was ended here gives CFG_OK with 0, while an unexpected result gives an error with
// 1.
uint32_t CFG_ParseEffectResult(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiGoOn,
                               CFG_LOCAL_DATA *pstLocal)
{
    *puiGoOn = 0;
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (!pstCommit)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitContext");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(pstContext->usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;

    uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    // Fail's return value is dropped here, so a nonzero result does not leave the function by
    // itself; the switch decides what follows.
    if (uiResult)
        Fail(uiResult, "SessionID");
    switch (uiResult) {
    case CFG_OK:
    case CFG_ERR_COMMIT_END:
        *puiGoOn = 1;
        Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "StoreEffect"); // words, no reason to fail
        return CFG_OK;
    case CFG_ERR_COMMIT_FAILED:
    case CFG_INFO_COMMIT_NOT_DONE:
        // The info blocks are stored first because the ending builds the answer and then the
        // context is gone. CFG_INFO_COMMIT_NOT_DONE is ended under CFG_ERR_COMMIT_FAILED too, so
        // the agent sees one kind of failure for both.
        Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "StoreEffect");
        Report(CFG_EndCommitWithOutCDB(pstMsg, pstContext, CFG_ERR_COMMIT_FAILED, pstLocal), "WithOutCDB");
        return CFG_OK;
    case CFG_ERR_ROLLBACK_SUCCESS:
    case CFG_ERR_ROLLBACK_FAILED:
        Report(CFG_DealWithRollbcak(pstMsg, pstContext, uiResult, pstLocal), "WithRollbcak");
        return CFG_OK;
    case CFG_ERR_COMMIT_APP_FAILED:
        return CFG_CommitRetAppErrorProc(pstMsg, pstContext, pstCommit, puiGoOn, pstLocal);
    default:
        *puiGoOn = 1;
        Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "StoreEffect");
        return Fail(uiResult, "EffectResult");
    }
}

uint32_t CFG_StoreEffectInfoCode(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // From CFG_ParseEffectResult a commit context is certain, since it was checked there. A caller
    // without one gets a context initialised instead, and the message is not handed on in that
    // case.
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    return pstCommit ? CFG_KeepInfoBlocks(pstCommit, nullptr, pstMsg, pstLocal)
                     : CFG_InitCommitContext(pstContext, pstLocal);
}

uint32_t CFG_CommitRetAppErrorProc(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_COMMIT_CONTEXT *pstCommit,
                                   uint32_t *puiGoOn, CFG_LOCAL_DATA *pstLocal)
{
    *puiGoOn = 1;
    uint32_t uiDrop = 0;
    CFG_IsNeedDropCDB(pstContext->pMsg, CFG_SESSION_NONE, &uiDrop, pstLocal);
    // The failure is kept in the commit context rather than returned, because the commit itself
    // goes on to persistence with *puiGoOn at 1.
    pstCommit->uiAppResult = CFG_ERR_COMMIT_APP_FAILED;
    Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "EffectInfo");
    return CFG_OK;
}

uint32_t CFG_IsNeedDropCDB(const DMS_MSG *, uint16_t, uint32_t *puiDrop, CFG_LOCAL_DATA *)
{
    // An application that failed never takes the others' configuration with it.
    *puiDrop = 0;
    return CFG_OK;
}

// Lets the standby roll back before this side finishes. If the request to the standby is accepted,
// the function returns and the rest waits for the answer; if the memory or the request fails,
// CFG_ContinueRollback runs at once, so the agent is not left without an end.
uint32_t CFG_DealWithRollbcak(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                              CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "StoreEffect");
    auto *pstHandle = NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal);
    if (!pstHandle) {
        Fail(CFG_ERR_MALLOC_FAILED, "pstCommitCDB");
        return CFG_ContinueRollback(pstContext, uiResult, pstLocal);
    }
    // The block carries what the later step needs: the result, the session, and a key of the
    // request in place of a pointer to its context.
    pstHandle->uiCommitRet = uiResult;
    pstHandle->usSessionId = pstContext->usSessionId;
    pstHandle->stRequest = RequestKey(*pstContext);
    if (AskStandby(CFG_BAKEVT_ROLLBACK, Block<void>(pstHandle), *pstContext, pstLocal) == CFG_OK)
        return CFG_OK;
    return CFG_ContinueRollback(pstContext, uiResult, pstLocal);
}

uint32_t CFG_ContinueRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4ContextNull");
    if (!pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "Ret4MsgNull");
    uint16_t usSessionId = pstContext->usSessionId;
    // The agent is read while the original message is still there; the answer is sent to this
    // address further down.
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    if (DEP_IsOperateVR(usSessionId))
        Report(CFG_ClearOperVRListAndIndexOnFail(usSessionId, pstLocal), "ClearOperVR");

    DMS_MSG *pstRsp = nullptr;
    Report(CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_PLAIN_COMMIT, pstLocal, &pstRsp), "CreateCommitRsp");
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (pstRsp && pstSession && pstSession->usEMode == CFG_EFFECT_1STAGE)
        CFG_SetInfoCodeOpTypeForRspMsg(pstRsp, pstLocal);
    CFG_ClearCDBInfo(usSessionId, pstLocal);
    SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
    // Must stay last: the response above is built from pstContext.
    return RemoveCommitRequest(pstContext, pstLocal);
}

uint32_t CFG_StartCommitImmediate(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_COMMIT_PERSISTENT, pstLocal))
        return Fail(uiRet, "UpdateSession");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // The mark works for one commit: it is cleared here and moved to the session. This has to
    // precede CFG_IsSaveCheckPoint below, which is asked about this same session.
    if (pstLocal->stCheckpoint.uiSwitchMark == 1) {
        pstLocal->stCheckpoint.uiSwitchMark = 0;
        pstSession->uiSaveCkp = 1;
    }
    uint32_t uiSaveCkp = 0;
    if (uint32_t uiRet = CFG_IsSaveCheckPoint(usSessionId, &uiSaveCkp, pstLocal))
        return Fail(uiRet, "IsSaveCheckPoint");

    // Commits in one stage that no checkpoint covers yet are saved first, under a number of their own.
    const CFG_ONE_PHASE_INFO *pstOnePhase = CFG_GetOnePhaseConfigInfo(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
    // Holds the index of the last file name, not the number of names: 1 means two names, 0 means
    // one.
    uint32_t uiLastName = pstOnePhase && pstOnePhase->uiOnePhase ? 1 : 0;
    char aszName[2][CFG_CKP_FILE_NAME_LEN] = {};
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(pstSession->uiVrId, pstLocal);
    if (!pstCkpCb)
        uiSaveCkp = 0; // nowhere to record it
    if (uiSaveCkp) {
        uint32_t uiCommitId = 0;
        if (uint32_t uiRet = CFG_AllocNewCommitId(pstSession->uiVrId, &uiCommitId, pstLocal))
            return Fail(uiRet, "AllocNewCommitId");
        // With uiLastName 1 the new commit ID names aszName[0] and the ID that CommitIdBehind
        // gives after it names aszName[1]; with 0 the loop runs once. pstCkpCb cannot be null
        // here, since uiSaveCkp would have been set to 0 above.
        for (uint32_t uiName = 0; uiName <= uiLastName; ++uiName, uiCommitId = CommitIdBehind(pstCkpCb, uiCommitId))
            CFG_GetCkpFileName(uiCommitId, aszName[uiName], CFG_CKP_FILE_NAME_LEN);
    }
    if (uint32_t uiRet = TellPointsOfTrial(pstSession->uiVrId, IsTrial(CommitContext(pstContext)), pstLocal))
        return uiRet;
    CFG_InitBeginDbmsEffectTime(CommitContext(pstContext), pstLocal);
    // Only the start of the names is passed; the second lies directly behind the first, at offset
    // CFG_CKP_FILE_NAME_LEN, so the array must stay contiguous. The length given is that of one
    // name, or 0 when no checkpoint is saved.
    uint32_t uiRet =
        CFG_SendCommitReq(pstContext, uiLastName, aszName[0],
                          static_cast<uint16_t>(uiSaveCkp ? CFG_CKP_FILE_NAME_LEN : 0), pstLocal->uiDbmsCid, pstLocal);
    return uiRet ? Fail(uiRet, "SendCommitReq") : CFG_OK;
}

uint32_t CFG_EndCommitWithOutCDB(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                 CFG_LOCAL_DATA *pstLocal)
{
    // pstMsg is only tested for null; the answer goes to the sender of pstContext->pMsg.
    if (!pstMsg || !pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsgContext");
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "DEP_GetSession");

    // Decided before the commit is cleared, while the session block just fetched is still known to
    // be there. A session that is not a user's, or one with an effect mode from CFG_EFFECT_NONE
    // upwards, gets its candidate renewed; the others have it dropped.
    const bool bHoldsCandidate = !CFG_IsUserSession(pstSession) || pstSession->usEMode >= CFG_EFFECT_NONE;
    DMS_MSG *pstRsp = nullptr;
    Report(CFG_ClearCommitResAll(0, 0, 0, uiResult, pstLocal, pstContext, 0, &pstRsp), "ClearCommit");
    (bHoldsCandidate ? RenewCandidate : DropCandidate)(usSessionId, pstLocal);
    SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
    return CFG_OK;
}

uint32_t CFG_EndStandbyDepository(const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    CFG_DESTROY_DEP_BAK stEnd{};
    stEnd.usSessionId = pstContext->usSessionId;
    // Without a commit context or its info the change log flag is sent as 0, so this can also be
    // called for a commit whose context was never completed.
    stEnd.ucChangeLog = pstCommit && pstCommit->pstInfo ? pstCommit->pstInfo->ucChangeLog : 0;
    stEnd.uiResult = uiResult;
    return TellStandby(CFG_BAKEVT_DESTROY_DEP, &stEnd, pstLocal, stEnd.usSessionId);
}

uint32_t CFG_ClearCommitResAll(uint32_t, uint32_t, uint32_t, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                               CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCdbDropped, DMS_MSG **ppstRsp)
{
    // With uiCdbDropped 0, as CFG_EndCommitWithOutCDB passes it, the standby receives CFG_ERR_BASE
    // and drops its copy; any other value sends CFG_OK, which has the copy committed.
    CFG_EndStandbyDepository(pstContext, uiCdbDropped ? CFG_OK : CFG_ERR_BASE, pstLocal);
    return CFG_ContinueCommitCDB(pstContext, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_CommitAbnormalEndBeforeAdmEffect(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                              uint32_t uiDestroyDep, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    GetSessionDomain(pstContext->usSessionId, uiLrID, uiVrID, pstLocal);
    // Set uiDestroyDep only when the standby has been given a copy. uiResult goes to it unchanged
    // and must be nonzero, because 0 would commit that copy.
    if (uiDestroyDep) {
        CFG_InitBeginDeleteDepositoryTime(CommitContext(pstContext), pstLocal);
        CFG_EndStandbyDepository(pstContext, uiResult, pstLocal);
    }
    ReleaseCommit(pstContext->usSessionId, CFG_UNLOCK_END, pstLocal);
    // The response is left in *ppstRsp for the caller; nothing is sent here. It needs the context
    // and its message, so it is made before the request is removed.
    Report(CFG_CommitAbnormalProcRetCode(pstContext, uiResult, uiInfoCode, uiVrID, ppstRsp, pstLocal), "CommitRsp");
    return RemoveCommitRequest(pstContext, pstLocal);
}

uint32_t CFG_CommitAbnormalProcRetCode(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                       uint32_t uiVrID, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    // These two results override uiInfoCode: whatever stage was reached, the answer takes the form
    // used on READY.
    if (uiResult == CFG_ERR_CONFIG_CONFLICT || uiResult == CFG_ERR_SYSTEM_BUSY)
        return CFG_CreateCommitRspOnReady(pstContext->pMsg, uiResult, nullptr, pstLocal, ppstRsp);

    switch (uiInfoCode) {
    case CFG_INFO_COMMIT_CHECK: {
        const uint32_t uiRet = CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_COMMIT_CHECK, pstLocal, ppstRsp);
        // The candidate goes only after the response has been created. The return value stays that
        // of the response.
        if (CFG_IsCLiRollBackSession(uiVrID, usSessionId, pstLocal))
            DropCandidate(usSessionId, pstLocal);
        return uiRet;
    }
    // Shares the form of the commit check's answer, but without dropping the candidate of a
    // rollback session.
    case CFG_INFO_DIST_CES:
        return CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_COMMIT_CHECK, pstLocal, ppstRsp);
    case CFG_INFO_DIST_UOI:
        return CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_DIST_UOI, pstLocal, ppstRsp);
    default:
        return CFG_CreateCommitRspOnReady(pstContext->pMsg, uiResult, nullptr, pstLocal, ppstRsp);
    }
}

// Unlocks and creates the answer but leaves the request where it is; CFG_ClearResOrgReqOnReady
// adds the removal from the queue. A response that could not be created is reported, and CFG_OK is
// returned all the same.
uint32_t CFG_ClearResExceptContext(uint32_t, uint32_t, uint32_t uiResult, uint16_t usSessionId,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp)
{
    ReleaseCommit(usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    Report(CFG_CreateCommitRspOnReady(pstMsg, uiResult, pstEditRsp, pstLocal, ppstRsp), "CommitRsp");
    return CFG_OK;
}

uint32_t CFG_ClearResOrgReqOnReady(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, uint16_t usSessionId,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp)
{
    CFG_ClearResExceptContext(uiLrID, uiVrID, uiResult, usSessionId, pstLocal, pstMsg, pstEditRsp, ppstRsp);
    uint32_t uiTransNo = MsgTransNo(pstMsg); // the message may go with its context
    uint16_t usQueueId = CFG_QUEUE_NONE;
    Report(CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId), "GetWaitQueueID");
    // Guards the index into pstWaitQueue below. A request that has no queue needs no removal.
    if (usQueueId >= pstLocal->QueueNum)
        return CFG_OK;
    // The loop does not stop at the first match, so several waiting requests of the same session
    // and number are all removed. ListOf must therefore allow the current element to be deleted
    // during the walk.
    for (CFG_WAIT_MSG_BUF &stWaiting : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList)) {
        // A commit in one stage has the number of its edit, which has an end of its own.
        if (stWaiting.usSessionId == usSessionId && stWaiting.uiTransNo == uiTransNo &&
            stWaiting.pfnDestroy != CFG_DeleteCfgEditContext)
            Report(CFG_DeleteMsgFromQueueByContext(usQueueId, &stWaiting, pstLocal), "DeleteMsg");
    }
    return CFG_OK;
}

// Narrows the result in place: 0 stays 0, CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE stays as it is,
// and anything else, such as CFG_ERR_ROLLBACK_FAILED, becomes CFG_ERR_EFFECT_WITH_ERR.
void CFG_UpdateCommitRetCode(uint32_t *puiResult)
{
    if (!puiResult) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return;
    }
    if (*puiResult && *puiResult != CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE)
        *puiResult = CFG_ERR_EFFECT_WITH_ERR;
}

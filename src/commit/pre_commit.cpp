#include "commit/pre_commit.h"

#include "backup/tell_standby.h"
#include "checkpoint/commit_checkpoint.h"
#include "commit/commit_end.h"
#include "commit/commit_parameter.h"
#include "commit/commit_request.h"
#include "commit/commit_response.h"
#include "commit/commit_time.h"
#include "commit/trial/commit_testrun.h"
#include "file/save/commit_save.h"
#include "frame/failure.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/verification/verification.h"
#include "platform/model/master_atom.h"
#include "platform/model/result_table.h"
#include "session/candidate.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/conflict.h"

namespace
{

constexpr uint8_t SKIP_CHECK = 1, SKIP_CHECK_MASK = 0x0F;
constexpr uint32_t LUA_PATCH_EMPTY = 0x14, LOG_BASE_CKP_NO_SPACE = 0x081510B0;

// Whether the DBMS has found changes. A patch of the data model leaves none and counts all the same.
bool HasChanges(uint16_t usSessionId, uint32_t &uiRet, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    uiRet = CMF_GetRsltTblRecNum(usSessionId, &uiNum, pstLocal);
    if (!uiRet && uiNum)
        return true;
    if (DEP_SessionIsPatchMim(usSessionId)) {
        CMF_DBG_InsertLuaPatchErrInfo(LUA_PATCH_EMPTY, uiRet, pstLocal->ThisCid);
        MIM_UpdateGlobalMasterAtom(static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(usSessionId)), pstLocal);
    }
    CFG_DEBUG("There is no record in rslt table, uiRet = 0x%x, session = 0x%x\r\n", uiRet, usSessionId);
    return false;
}

// The session is free again, on the standby, too.
void Release(const WokenCommit &stWoken)
{
    ReleaseCommit(stWoken.usSessionId, CFG_UNLOCK_END, stWoken.pstLocal);
    CFG_PrecommitEndNoRECORD(stWoken.pstContext, CFG_ERR_RECORD_NOT_EXIST, stWoken.pstLocal);
}

// The commit ends here: its request is answered and gone.
uint32_t Refuse(const WokenCommit &stWoken, uint32_t uiResult)
{
    Release(stWoken);
    Report(CFG_CreateCommRspMsgOnPrecommit(stWoken.pstContext->pMsg, uiResult, stWoken.uiVrID, stWoken.usSessionId,
                                           stWoken.pstLocal, stWoken.ppstRsp),
           "CommRspMsg");
    RemoveCommitRequest(stWoken.pstContext, stWoken.pstLocal);
    return uiResult;
}

// The same after its checkpoint had been saved.
uint32_t RefuseAfterSave(const WokenCommit &stWoken, uint32_t uiResult)
{
    CFG_LOCAL_DATA *pstLocal = stWoken.pstLocal;
    Release(stWoken);
    Report(CFG_CreateCommitRspOnReady(stWoken.pstContext->pMsg, uiResult, nullptr, pstLocal, stWoken.ppstRsp),
           "CommitRsp");
    RemoveCommitRequest(stWoken.pstContext, pstLocal);
    return uiResult;
}

// Nothing to commit is a success. What a commit asks for besides, an empty one asks for, too: it goes that road.
uint32_t EndEmpty(const WokenCommit &stWoken)
{
    CFG_LOCAL_DATA *pstLocal = stWoken.pstLocal;
    const uint16_t usSessionId = stWoken.usSessionId;
    const DMS_MSG *pstRequest = stWoken.pstContext->pMsg;
    uint32_t uiWasEmpty = 1, uiNoAnswer = 0;
    DEP_SessionIsNullDepository(usSessionId, &uiWasEmpty);
    const bool bAgain = !uiWasEmpty && pstRequest->ucMsgType == CFG_CFGI_COMMIT;
    Msg request(bAgain ? CFG_CopyRelMsg(pstRequest) : nullptr);
    if (bAgain && !request)
        return Refuse(stWoken, Fail(CFG_ERR_MALLOC_FAILED, "CopyMsg"));
    if (CFG_SESSION_CB *pstSession = uiWasEmpty ? nullptr : DEP_GetSessionCB(usSessionId))
        KeepUnchangedCommit(pstSession, stWoken.Commit(), pstLocal);

    Release(stWoken);
    if (!bAgain)
        Report(CFG_CreateCommitRsp(stWoken.pstContext, CFG_OK, CFG_INFO_PLAIN_COMMIT, pstLocal, stWoken.ppstRsp),
               "CreateCommitRsp");
    DropCandidate(usSessionId, pstLocal);
    const MIM_CDB_NODE stNode{.uiConfigId = 0, .usSessionId = usSessionId, .usSpare = 0};
    MIM_UpdateCDBNode(&stNode, pstLocal);
    RemoveCommitRequest(stWoken.pstContext, pstLocal);
    return bAgain ? CFG_DoCommitOrgReqOnReady(1, 1, request.get(), nullptr, &uiNoAnswer, pstLocal, stWoken.ppstRsp)
                  : CFG_OK;
}

uint32_t SendToEcm(CFG_WAIT_MSG_BUF *pstContext, uint16_t usBlockType, const char *szItem, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiEcmCid = CFG_ECMSLT_Select(pstContext->usSessionId, CFG_CFGI_PRE_COMMIT, pstLocal);
    return Report(CFG_SendPreCommitReq(pstContext, uiEcmCid, usBlockType, pstLocal), szItem);
}

// Nobody else has committed in between; and the domain notes when a virtual system changes what is the logical
// system's.
uint32_t CheckChanges(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_ConfigConflictProc4Commit(uiLrID, uiVrID, usSessionId, pstLocal))
        return Fail(uiRet, "ConfigConflict");
    return Report(CFG_VsChangeLsConfigProc(uiLrID, uiVrID, pstLocal), "VsChangeLs");
}

// The standby gets the changes. After 0 the commit has gone on, perhaps to its end: the context may be gone.
uint32_t SendChanges(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_InitBeginCreateDepositoryTime(CommitContext(pstContext), pstLocal);
    const uint32_t uiRet = AskStandby(CFG_BAKEVT_CREATE_DEP, *pstContext, pstLocal);
    return CFG_IsBackupRefused(uiRet) ? uiRet : CFG_OK;
}

void ForgetSyncedObjects(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSsnType = 0;
    DEP_SessionGetSsnTypeBySessId(usSessionId, &uiSsnType);
    CFG_DEBUG("[CFG_PrecommitTerRspOnPrecommit]uiSsnType=%u.\r\n", uiSsnType);
    if ((uiSsnType & CFG_SSN_TYPE_KIND_MASK) == CFG_SSN_KIND_SYNC_VS)
        CFG_DestructSycLrObjNode(pstLocal);
}

// An application group has answered: the next stage, or the end.
uint32_t GoOnAfterGroup(DMS_MSG *pstMsg, uint32_t uiNextStage, CFG_COMMIT_TIME_FN *pfnTime, uint32_t uiInfoCode,
                        const char *szGroup, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_WAIT_MSG_BUF *pstContext = stWoken.pstContext;
    PerfEnd(pstLocal, CFG_PERF_COMMIT_DIST);
    pfnTime(CommitContext(pstContext), pstLocal);
    uint32_t uiRet = CFG_ParseCommitCheckResult(pstMsg, pstContext, pstLocal);
    if (!uiRet)
        uiRet = CFG_MasterSendCommitReqAtStage(uiNextStage, pstContext, pstLocal);
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "PreDistApp");
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "Pre commit dist %s is not successful(ssid:%u,trans:0x%x)",
                             szGroup, pstContext->usSessionId, pstContext->uiTransNo);
    CFG_CommitAbnormalEndBeforeAdmEffect(pstContext, uiRet, uiInfoCode, 1, ppstRsp, pstLocal);
    return uiRet;
}

} // namespace

// ---- The standby knows that a commit begins

uint32_t CFG_ContinuePreCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CheckCommitRequest(pstContext))
        return uiRet;
    uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiOwner = CFG_CommMsgRecvIdGet(pstContext->pMsg), uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);

    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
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
    if (uint32_t uiRet = CFG_ClearResOrgReqOnReady(uiLrID, uiVrID, uiPreCommit, usSessionId, pstLocal, pstContext->pMsg,
                                                   pstCommit ? pstCommit->pstEditRsp : nullptr, &pstRsp))
        return Fail(uiRet, "ClearRes");
    return pstRsp ? SendCommitRsp(uiAgent, uiOwner, pstRsp, pstLocal) : CFG_OK;
}

uint32_t CFG_PreCommit(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_SendPreCommitReq(pstContext, pstLocal->uiDbmsCid, CFG_BLOCK_PRECOMMIT, pstLocal),
                  "SendPreCommit");
}

// ---- The DBMS has told what changes

uint32_t CFG_PrecommitTerRspOnPrecommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsg");
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    PerfEnd(pstLocal, CFG_PERF_PRE_COMMIT);
    PerfBegin(pstLocal, CFG_PERF_COMMIT_CHECK);
    CFG_GetPreCommitDbmsTime(stWoken.Commit(), pstLocal);
    const uint16_t usSessionId = stWoken.usSessionId;

    uint32_t uiRet = CFG_GetMessageResult(pstMsg);
    if (uiRet)
        return Refuse(stWoken, Fail(uiRet, "GetMsgResult"));
    if (!HasChanges(usSessionId, uiRet, pstLocal))
        return uiRet ? Refuse(stWoken, Fail(uiRet, "GetRsltNum")) : EndEmpty(stWoken);
    if (uint32_t uiLock = CFG_JudgeUserNameLockState(usSessionId, pstLocal))
        return Refuse(stWoken, Fail(uiLock, "UserNameLock"));
    CFG_MsVerify(pstLocal, MS_VERIFY_EVT_INTERUPT, nullptr);
    if (uint32_t uiCheck =
            CFG_PrecommitForCommitCheck(stWoken.uiLrID, stWoken.uiVrID, usSessionId, stWoken.pstContext, pstLocal))
        return Refuse(stWoken, Fail(uiCheck, "CommitCheck"));
    return CFG_OK;
}

uint32_t CFG_PrecommitEndNoRECORD(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsgContext");
    return CFG_EndStandbyDepository(pstContext, uiResult, pstLocal);
}

uint32_t CFG_CreateCommRspMsgOnPrecommit(const DMS_MSG *pstMsg, uint32_t uiResult, uint32_t uiVrID,
                                         uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_INFOCODE_PARAS stParas{};
    if (uiResult == CFG_INFO_USER_LOCKED_BY_NAME)
        CFG_InfoCodeParas_InitByErrCodeForVs(&stParas, pstLocal->uiLrID, uiVrID, &uiResult, usSessionId, pstLocal);
    else if (uiResult == 0x801FAA)
        stParas.uiInfoCode = 31465;
    else if (uiResult == 0x801FA9)
        stParas.uiInfoCode = 31464;
    CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal);
    return CFG_CreateCommRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
}

// ---- The check

uint32_t CFG_PrecommitForCommitCheck(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                     CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsIgnoreCommitCheck(pstContext)) {
        return Report(CFG_CommitCheckProc(pstContext, usSessionId, pstLocal), "CommitCheck");
    }
    uint32_t uiRet = CFG_PrecommitProc(uiLrID, uiVrID, usSessionId, pstContext, pstLocal);
    return uiRet && uiRet != CFG_ERR_SAVE_CKP ? Fail(uiRet, "PrecommitProc") : CFG_OK;
}

bool CFG_IsIgnoreCommitCheck(const CFG_WAIT_MSG_BUF *pstContext)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    bool bIgnore = pstCommit && pstCommit->pstInfo && (pstCommit->pstInfo->ucSkipCheck & SKIP_CHECK_MASK) == SKIP_CHECK;
    CFG_DEBUG("%s\r\n", bIgnore ? "Need to ignore commit check oper" : "Need commit check oper");
    return bIgnore;
}

uint32_t CFG_CommitCheckProc(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_COMMIT_CHECK, pstLocal))
        return Fail(uiRet, "UpdateSession");
    CFG_InitBeginPreCommitEcmTime(CommitContext(pstContext), pstLocal);
    return SendToEcm(pstContext, CFG_BLOCK_PRECOMMIT, "PreCommitReq", pstLocal);
}

uint32_t CFG_PrecommitTerRspOnCheck(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsg");
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    PerfEnd(pstLocal, CFG_PERF_COMMIT_CHECK);
    CFG_GetPreCommitEcmTime(stWoken.Commit(), pstLocal);
    CFG_WAIT_MSG_BUF *pstContext = stWoken.pstContext;
    const uint16_t usSessionId = stWoken.usSessionId;

    uint32_t uiRet = CFG_ParseCommitCheckResult(pstMsg, pstContext, pstLocal);
    if (!uiRet)
        uiRet = CFG_PrecommitProc(stWoken.uiLrID, stWoken.uiVrID, usSessionId, pstContext, pstLocal);
    if (!uiRet || uiRet == CFG_ERR_SAVE_CKP) {
        ForgetSyncedObjects(usSessionId, pstLocal);
        return CFG_OK;
    }
    Fail(uiRet, "PrecommitTer");
    CFG_CommitAbnormalEndBeforeAdmEffect(pstContext, uiRet, CFG_INFO_COMMIT_CHECK, 0, ppstRsp, pstLocal);
    return uiRet;
}

uint32_t CFG_PrecommitProc(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext,
                           CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CheckChanges(uiLrID, uiVrID, usSessionId, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_SetSessionSaveCheckPoint(usSessionId, CFG_IsCommitHasCkpLabel(pstContext->pMsg), pstLocal))
        return Fail(uiRet, "SetSession");

    uint32_t uiSave = CFG_SaveCkpOnCommit(usSessionId, pstContext, pstLocal);
    if (uiSave == CFG_ERR_SAVE_CKP) {
        CFG_DEBUG("Begin Save Ckp On Commit!\r\n");
        return uiSave;
    }
    if (uiSave == CFG_ERR_PARA_NULLPTR)
        return uiSave;
    // A trial without a way back must not begin. A missing base checkpoint stops nobody.
    if (uiSave != CFG_ERR_BASE && (CommitContext(pstContext)->uiCkpFlags & CFG_COMMITCKP_TESTRUN))
        return Fail(CFG_ERR_TESTRUN_START_FAILED, "SaveCkp");
    return SendChanges(pstContext, pstLocal);
}

// ---- The checkpoint before the effect

uint32_t CFG_SaveCkpRspOnCommitSave(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_CKP_SAVE_RESULT stResult{};
    if (!ReadSavedCheckpoint(pstMsg, stResult))
        return stWoken.Drop(Fail(CFG_ERR_PARA_INVALID, "SaveCkpRsp"));
    CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    if (!pstCommit)
        return stWoken.Drop(Fail(CFG_ERR_PARA_NULLPTR, "CommitContext"));
    CFG_GetBaseCkpEffectTime(pstCommit, pstLocal);
    Report(stResult.uiResult, "GenCkpFail");
    if (stResult.uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE)
        SSP_EventLogVs(pstLocal->ThisCid, stWoken.uiVrID, LOG_BASE_CKP_NO_SPACE, "");

    if (pstCommit->uiCkpFlags == (CFG_COMMITCKP_LABEL | CFG_COMMITCKP_TESTRUN))
        return CFG_SaveTestRunCkpRspOnCommitSave(stWoken.pstContext, &stResult, pstMsg, pstLocal, ppstRsp);
    if (pstCommit->uiCkpFlags & CFG_COMMITCKP_LABEL)
        return CFG_SaveLabelCkpRspOnCommitSave(stWoken.pstContext, &stResult, pstMsg, pstLocal, ppstRsp);

    CFG_DEBUG("End Save Ckp On Commit!\r\n");
    if (uint32_t uiRet = CFG_JudgeCkpSaveResultOnCommit(&stResult, pstCommit->uiCkpFlags, stWoken.uiVrID, pstLocal))
        return RefuseAfterSave(stWoken, Fail(uiRet, "JudgeCkpSave"));
    if (uint32_t uiRet = CheckChanges(stWoken.uiLrID, stWoken.uiVrID, stWoken.usSessionId, pstLocal))
        return RefuseAfterSave(stWoken, uiRet);
    if (uint32_t uiRet = SendChanges(stWoken.pstContext, pstLocal))
        return RefuseAfterSave(stWoken, uiRet);
    ForgetSyncedObjects(stWoken.usSessionId, pstLocal);
    return CFG_OK;
}

// ---- The standby has the changes, and the application groups check them

uint32_t CFG_ContinueCreateDep(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CheckCommitRequest(pstContext))
        return uiRet;
    CFG_GetCreateDepositoryTime(CommitContext(pstContext), pstLocal);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(pstContext->usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;

    uint32_t uiRet = CFG_ConfigConflictProc4Commit(uiLrID, uiVrID, pstContext->usSessionId, pstLocal);
    if (!uiRet)
        uiRet = CFG_MasterSendCommitReqAtStage(CFG_COMMIT_STAGE_CES, pstContext, pstLocal);
    if (!uiRet)
        return CFG_OK;

    Fail(uiRet, "ContinueFail");
    uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    DMS_MSG *pstRsp = nullptr;
    CFG_CommitAbnormalEndBeforeAdmEffect(pstContext, uiRet, CFG_OK, 1, &pstRsp, pstLocal);
    return SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal);
}

uint32_t CFG_MasterSendCommitReqAtStage(uint32_t uiStage, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    uint16_t usState = CFG_GetNeedUpdateSessionStageAtStage(uiStage, usSessionId);
    if (usState == CFG_SESSION_STATE_BUTT)
        return Fail(CFG_ERR_PARA_INVALID, "stage");

    // First the state: once the request is out, nothing may end the commit but its answer.
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, usState, pstLocal))
        return Fail(uiRet, "updateState");
    if (uint32_t uiRet = CFG_SendCommitReqBySessionState(pstContext, usState, pstLocal))
        return Fail(uiRet, "sendCommitReq");
    TellStandby(CFG_BAKEVT_SESSION_STATE, CFG_BakHandle(usSessionId), pstLocal, usSessionId);
    CFG_DEBUG("Master send commit req msg,ssid:0x%x, ssstate:%u, ret:0x%x, stage:%u\r\n", usSessionId, usState, 0,
              uiStage);
    return CFG_OK;
}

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
    // Once more: other components call this alone.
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
    return Report(CFG_SendPreCommitReq(pstContext, CFG_GetAdmCid(pstLocal), CFG_BLOCK_PRECOMMIT_DIST, pstLocal),
                  "PrecommitUoiReq");
}

uint32_t CFG_PrecommitTerRspOnPreDistAppCes(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return GoOnAfterGroup(pstMsg, CFG_COMMIT_STAGE_UOI, CFG_GetPreCommitDistEcmTime, CFG_INFO_DIST_CES, "ces", pstLocal,
                          ppstRsp);
}

uint32_t CFG_PrecommitTerRspOnPreDistAppUoi(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return GoOnAfterGroup(pstMsg, CFG_COMMIT_STAGE_EFFECT, CFG_GetPreCommitDistUoiTime, CFG_INFO_DIST_UOI, "uoi",
                          pstLocal, ppstRsp);
}

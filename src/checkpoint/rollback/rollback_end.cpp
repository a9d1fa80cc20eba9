#include "checkpoint/rollback/rollback_end.h"

#include <algorithm>
#include <utility>

#include "backup/tell_standby.h"
#include "checkpoint/file_name.h"
#include "checkpoint/restore_checkpoint.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/rollback/rollback_target.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "commit/trial/testrun_abort.h"
#include "debug/alarm/health_record.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "ha/role/take_over_lock.h"
#include "query/action.h"
#include "session/cli_gone.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"

namespace
{

constexpr uint32_t LOG_ROLLBACK_WITH_DIFF = 0x08150015;
constexpr char CLI_UNAVAILABLE[] = "The latest rollback operation is failed because of CLI service unavailable.";

// Ends that the checks after a pass have mirrored already.
constexpr uint32_t MIRRORED[] = {CFG_OK, CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING, CFG_ERR_ROLLBACK_FINISH_WITH_DIFF,
                                 CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, CFG_ERR_CONFIG_CONFLICT};
constexpr uint32_t WITH_DIFFERENCES[] = {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING, CFG_ERR_ROLLBACK_FINISH_WITH_DIFF,
                                         CFG_ERR_CONFIG_CONFLICT};

template <size_t N> bool IsOneOf(uint32_t uiRet, const uint32_t (&auiCodes)[N])
{
    return std::find(auiCodes, auiCodes + N, uiRet) != auiCodes + N;
}

void NoteResult(CFG_ROLLBACK_HANDLE &stHandle, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (uiRet == CFG_INFO_CLI_UNAVAILABLE) {
        CFG_DEBUG("[ROLLBACK]Write cli unavailable to result file, vrid %u.", stHandle.Vsid);
        stHandle.uiLastResult = CFG_ROLLBACK_CLI_UNAVAIL;
        CFG_WriteCfgDiff2SpeciFile(CLI_UNAVAILABLE, sizeof(CLI_UNAVAILABLE), CFG_ROLLBACK_RESULT_FILE, stHandle.Vsid,
                                   pstLocal);
    } else if (uiRet && stHandle.uiLastResult < CFG_ROLLBACK_OK) {
        stHandle.uiLastResult = CFG_ROLLBACK_FAILED;
    }
}

// As it is between two rollbacks. What the last one was and how it went stays.
void SetIdle(CFG_ROLLBACK_HANDLE &stHandle)
{
    stHandle.Worksession = stHandle.TempSessionForCli = CFG_SESSION_NONE;
    stHandle.uiCliExecRslt = stHandle.bNotifyCommit = stHandle.DiffLen = 0;
    stHandle.bConflictRetry = stHandle.bResetVs = 0;
}

void DropFiles(CFG_ROLLBACK_HANDLE &stHandle)
{
    CFG_DeleteCkpMngFile(stHandle.Vsid, "*.cdf");
    if (stHandle.aucDiffTmpDir[0])
        CMF_DeleteDir(stHandle.aucDiffTmpDir);
    stHandle.aucDiffTmpDir[0] = '\0';
    char szDir[CFG_PATH_LEN];
    const bool bFile =
        stHandle.uiRollbackType == CFG_ROLLBACK_CFG_FILE || stHandle.uiRollbackType == CFG_ROLLBACK_RESET_FILE;
    if (bFile && CFG_GetConfigReplaceDir(stHandle.Vsid, szDir, sizeof(szDir)) == CFG_OK && KEL_VFS_IsDirExist(szDir))
        CMF_DeleteDir(szDir);
}

void StopTimers(CFG_ROLLBACK_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_TIMER &stTimer : stHandle.astTimer)
        CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    CFG_TIMER &stTimer = stHandle.stSaveBaseCkpTimer;
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
}

// The session as it was. It has its state again before the lock lets its next request in.
void ReleaseSession(uint16_t usSessionId, CFG_ROLLBACK_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ReStartUserLockTimer(usSessionId, pstLocal);
    Report(CFG_RestoreSessionState(usSessionId, &stHandle, pstLocal), "RestoreSessionState");
    uint32_t uiLrID = 0, uiVrID = 0;
    uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    if (uiRet)
        Fail(uiRet, "CFG_UnLock");
}

// The request leaves its queue.
uint32_t AnswerRequest(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Msg request(CFG_CopyRelMsg(pstContext->pMsg));
    CMF_ATOM *pstAtom = nullptr;
    uint32_t uiRet = request ? CMF_GetNextAtom(request.get(), &pstAtom) : CFG_ERR_COPY_MSG_FAILED;
    if (uiRet == CFG_OK)
        uiRet = CFG_CreateActionRspMsg(request.get(), pstAtom, uiResult, pstLocal, ppstRsp);
    if (uiRet)
        Fail(uiRet, "CreateActionRsp");
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return uiRet;
}

} // namespace

uint32_t FindRollback(const DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF **ppstContext, CFG_ROLLBACK_HANDLE **ppstHandle,
                      CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstRsp)->usSessionId;
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(usSessionId, MsgTransNo(pstRsp), pstLocal);
    CFG_ROLLBACK_HANDLE *pstHandle = pstContext ? CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal) : nullptr;
    if (!pstHandle || pstHandle->Worksession != usSessionId || pstHandle->WorkTrans != pstContext->uiTransNo)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetMsgContext");
    *ppstContext = pstContext;
    *ppstHandle = pstHandle;
    return CFG_OK;
}

void EndRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_InfoCodeParas_AddInfoCode(pstLocal, uiRet, 0);
    DMS_MSG *pstRsp = nullptr;
    Report(CFG_RollbackEnd(pstContext, pstContext->uiVrId, uiRet, pstLocal, &pstRsp), "RollbackEnd");
    if (pstRsp)
        Report(CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal), "SendAppcfg");
}

bool HasCommittedPass(const CFG_ROLLBACK_HANDLE &stHandle)
{
    const CFG_SESSION_CB *pstWork = DEP_GetSessionCB(stHandle.Worksession);
    return pstWork && DEP_VsUserConfigIDGetByVsMode(pstWork->uiLrId, pstWork->uiVrId) != stHandle.uiStartConfigId;
}

// ---- The end -----------------------------------------------------------------------------------------

uint32_t CFG_RollbackEnd(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                         DMS_MSG **ppstRsp)
{
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVsId, pstLocal);
    if (!pstHandle || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    // A request that still waits for its turn has nothing to do with the rollback that runs.
    if (pstContext &&
        (pstContext->usSessionId != pstHandle->Worksession || pstContext->uiTransNo != pstHandle->WorkTrans))
        return AnswerRequest(pstContext, uiRet, pstLocal, ppstRsp);
    if (pstContext && (pstHandle->usFlags & CFG_ROLLBACK_ENDING))
        return CFG_OK; // as soon as the standby knows
    NoteResult(*pstHandle, uiRet, pstLocal);
    if (pstContext && !IsOneOf(uiRet, MIRRORED)) {
        ClearDowngrade(*pstHandle, pstLocal);
        Block<CFG_CKP_UPDATE_REC> none(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
        if (none) {
            none->uiLrID = pstLocal->uiLrID;
            none->uiVrID = uiVsId;
            if (CFG_RollbackFinishBackup(pstContext, none.get(), uiRet, pstLocal) == CFG_OK)
                return CFG_OK; // released by now, or later
        }
    }
    return CFG_RollbackReleaseRes(pstContext, uiVsId, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_RollbackFinishBackup(CFG_WAIT_MSG_BUF *pstContext, const CFG_CKP_UPDATE_REC *pstUpdate, uint32_t uiRet,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = pstContext ? CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal) : nullptr;
    if (!pstHandle || !pstUpdate)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    auto *pstEnd = NewBlock<CFG_ROLLBACK_FINISH_BAK>(pstLocal);
    if (!pstEnd)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstEnd");
    pstEnd->uiResult = uiRet;
    pstEnd->stRequest = RequestKey(*pstContext);
    pstEnd->stHandle = *pstHandle;
    SetIdle(pstEnd->stHandle);
    pstEnd->stCkp = *pstUpdate;
    pstHandle->usFlags |= CFG_ROLLBACK_ENDING;
    const uint32_t uiBakRet = AskStandby(CFG_BAKEVT_ROLLBACK_FINISH, Block<void>(pstEnd), *pstContext, pstLocal);
    if (uiBakRet)
        pstHandle->usFlags &= ~CFG_ROLLBACK_ENDING;
    return uiBakRet;
}

uint32_t CFG_RollbackReleaseRes(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                                DMS_MSG **ppstRsp)
{
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVsId, pstLocal);
    if (!pstHandle || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    CMF_Diag(pstLocal->ThisCid, uiRet, "[ROLLBACK]End proc; DowngradeFlag reset OK; Vrid = %u.", uiVsId);
    if (IsOneOf(uiRet, WITH_DIFFERENCES))
        SSP_EventLogVs(pstLocal->ThisCid, uiVsId, LOG_ROLLBACK_WITH_DIFF, "");
    if (!IsOneOf(uiRet, MIRRORED) && uiRet != CFG_ERR_ROLLBACK_NO_DIFF)
        CMF_InsertPadsInfo(CFG_PADS_ROLLBACK_ERROR, &uiVsId, uiRet, 0, pstLocal);
    ClearDowngrade(*pstHandle, pstLocal);
    StopTimers(*pstHandle, pstLocal);
    DropFiles(*pstHandle);

    const uint16_t usSessionId = pstHandle->Worksession;
    const bool bAnswered = pstHandle->usFlags & CFG_ROLLBACK_ANSWERED;
    pstHandle->usFlags &=
        ~(CFG_ROLLBACK_ANSWERED | CFG_ROLLBACK_ENDING | CFG_ROLLBACK_VS_ANEW | CFG_ROLLBACK_UNANSWERED);
    SetIdle(*pstHandle);
    DEP_VsRollbackCounterSet(pstLocal->uiLrID, uiVsId, 0);
    // The standby may have taken its time: the request is looked up anew.
    CFG_WAIT_MSG_BUF *pstRequest = pstContext && usSessionId != CFG_SESSION_NONE
                                       ? CFG_GetAppMsgContext(usSessionId, pstHandle->WorkTrans, pstLocal)
                                       : nullptr;
    if (pstHandle->uiRollbackType == CFG_ROLLBACK_TESTRUN)
        return CFG_TestRun_AbortEnd(pstRequest, uiVsId, uiRet, pstLocal, ppstRsp);
    if (usSessionId != CFG_SESSION_NONE)
        ReleaseSession(usSessionId, *pstHandle, pstLocal);
    CFG_DEBUG("CFG_RollbackReleaseRes Worksession=%u, WorkTrans=%u.", usSessionId, pstHandle->WorkTrans);
    if (!pstContext)
        return CFG_OK;
    if (!pstRequest) {
        Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsgContext");
        return CFG_OK;
    }
    CFG_DEBUG("[ROLLBACK]finish rollback.");
    if (!bAnswered)
        return AnswerRequest(pstRequest, uiRet, pstLocal, ppstRsp);
    return CFG_DeleteMsgFromQueueByContext(pstRequest->stWaitPara.usQueueID, pstRequest, pstLocal);
}

uint32_t CFG_RestoreSessionState(uint16_t usSessionId, CFG_ROLLBACK_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    const uint16_t usState = std::exchange(pstHandle->usOrigSessionState, uint16_t{0});
    CFG_DEBUG("[ROLLBACK_OVER]Restore session(%u) state is %u", usSessionId, usState);
    return usState == CFG_ROLLBACK_NO_STATE ? CFG_ERR_SESSION_STATE_INVALID
                                            : CFG_UpdateSessionState(usSessionId, usState, pstLocal);
}

uint32_t CFG_ActRollbackSubTranTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstContext = pstPara ? TimerOwner<CFG_WAIT_MSG_BUF>(pstPara) : nullptr;
    if (!pstContext)
        return Fail(CFG_ERR_PARA_INVALID, "pstContext");
    Note("RollSubTimeout", pstPara->uiEvt);
    GiveUpRollback(pstContext, CFG_ERR_ROLLBACK_TIMEOUT, pstLocal);
    return CFG_OK;
}

// ---- After a switch-over --------------------------------------------------------------------------------

uint32_t CFG_ActionRollbackAfterPromptPrimary(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = pstSession ? CFG_GetCurRollbackHandle(pstSession->uiVrId, pstLocal) : nullptr;
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    if (pstHandle->Worksession == CFG_SESSION_NONE || pstHandle->Worksession != pstSession->usSsnId)
        return Fail(CFG_ERR_PARA_INVALID, "usWorksession");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_SimulateActRollbackMsgContext(pstSession, &pstContext, pstLocal))
        return uiRet;
    pstHandle->WorkTrans = pstContext->uiTransNo;
    if (pstSession->usState == CFG_SESSION_STATE_ROLLBACK_FIR ||
        pstSession->usState == CFG_SESSION_STATE_ROLLBACK_SEC) {
        if (CFG_RollbackSecAfterPromptPrimary(pstHandle, pstContext, pstLocal) == CFG_OK)
            return CFG_OK;
    } else {
        Fail(CFG_ERR_SESSION_STATE_INVALID, "usSessionState");
    }
    StopTimers(*pstHandle, pstLocal); // they name the request
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    if (uint32_t uiRet =
            CFG_RollbackEndAfterPromptPrimary(pstHandle->TempSessionForCli, pstHandle->Worksession, pstLocal))
        Fail(uiRet, "RollbackEnd");
    return CFG_OK;
}

uint32_t CFG_SimulateActRollbackMsgContext(CFG_SESSION_CB *pstSession, CFG_WAIT_MSG_BUF **ppstContext,
                                           CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t WAIT_MS = 36000000;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(pstSession->uiLrId, pstSession->uiVrId, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    uint32_t uiTransNo = CFG_TRANS_NONE;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    Msg request(CFG_SimulateActRollbackOrgReq(pstSession->usSsnId, uiTransNo, pstLocal));
    if (!request)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstActReq");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(request.get(), pstLocal, usQueueId, WAIT_MS, 0, ppstContext))
        return Fail(uiRet, "InsertAppMsg");
    (*ppstContext)->uiTransNo = uiTransNo;
    return CFG_OK;
}

DMS_MSG *CFG_SimulateActRollbackOrgReq(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FIELDS = 4;
    const CFG_ROLLBACK_REC stRec{};
    // By the process that answers the component knows the end of such a rollback, and deletes the session.
    return NewOwnAction(usSessionId, uiTransNo, pstLocal->ThisPid, CFG_ACTION_ROLLBACK, &stRec, sizeof(stRec), FIELDS,
                        pstLocal);
}

bool IsCommitOfRollback(const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t COMMITS = 1u << CFG_SESSION_STATE_COMMIT_EFFECT |
                                 1u << CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES |
                                 1u << CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI;
    const CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(stSession.uiVrId, pstLocal);
    return pstHandle && pstHandle->TempSessionForCli == stSession.usSsnId &&
           CFG_SsnStateIsOneOf(stSession.usState, COMMITS);
}

void NoteVsMadeAnew(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession || !IsCommitOfRollback(*pstSession, pstLocal))
        return;
    CFG_ROLLBACK_HANDLE &stHandle = *CFG_GetCurRollbackHandle(pstSession->uiVrId, pstLocal);
    if (stHandle.uiRollbackType != CFG_ROLLBACK_CFG_FILE) // a file may name new ones
        stHandle.usFlags |= CFG_ROLLBACK_VS_ANEW;
}

uint32_t CFG_RollbackSecAfterPromptPrimary(CFG_ROLLBACK_HANDLE *pstHandle, CFG_WAIT_MSG_BUF *pstContext,
                                           CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t BEFORE_COMMIT = 1u << CFG_SESSION_STATE_IDLE | 1u << CFG_SESSION_STATE_READY |
                                       1u << CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE |
                                       1u << CFG_SESSION_STATE_PRE_COMMIT | 1u << CFG_SESSION_STATE_COMMIT_CHECK;
    CFG_SESSION_CB *pstCli = nullptr;
    const uint32_t uiRet = DEP_GetSession(pstHandle->TempSessionForCli, &pstCli);
    if (uiRet && uiRet != CFG_ERR_SESSION_IS_NOT_EXIST)
        return Fail(uiRet, "GetSession");
    if (uiRet == CFG_OK) {
        Note("RollState", pstCli->usState);
        if (IsCommitOfRollback(*pstCli, pstLocal))
            return CFG_ReSendCommitMsgForPromptPrimary(pstCli->usSsnId, pstLocal);
        if (!CFG_SsnStateIsOneOf(pstCli->usState, BEFORE_COMMIT))
            return Fail(CFG_ERR_SESSION_STATE_INVALID, "Default");
    }
    CFG_SESSION_CB *pstWork = DEP_GetSessionCB(pstHandle->Worksession);
    if (!pstWork)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    if (HasCommittedPass(*pstHandle))
        return CFG_RollbackCheckAfterPromptPrimary(pstContext, pstWork, pstLocal);
    CFG_DEBUG("[ROLLBACK]no configuration change after prompt primary...");
    return Fail(CFG_ERR_SESSION_STATE_INVALID, "RollNoChange");
}

uint32_t CFG_RollbackCheckAfterPromptPrimary(CFG_WAIT_MSG_BUF *pstContext, CFG_SESSION_CB *pstSession,
                                             CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstSession)
        return CFG_ERR_PARA_NULLPTR;
    if (uint32_t uiRet = CFG_CliRollbackFinishProc(pstContext, pstLocal))
        return uiRet;
    const uint16_t usState = pstSession->usState == CFG_SESSION_STATE_ROLLBACK_FIR
                                 ? CFG_SESSION_STATE_ROLLBACK_CHECK_FIR
                                 : CFG_SESSION_STATE_ROLLBACK_CHECK_SEC;
    return CFG_UpdateSessionState(pstSession->usSsnId, usState, pstLocal);
}

uint32_t CFG_RollbackEndAfterPromptPrimary(uint16_t usCliSessionId, uint16_t usWorkSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(usWorkSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    Report(CFG_UnLock(uiLrID, uiVrID, usWorkSessionId, CFG_UNLOCK_PLAIN, pstLocal), "CFG_UnLock");
    if (usCliSessionId != CFG_SESSION_NONE)
        CFG_DeleteSessionByID(usCliSessionId, pstLocal);
    if (pstHandle->uiRollbackType == CFG_ROLLBACK_TESTRUN) {
        if (CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(uiVrID, pstLocal))
            TakeBackLater(*pstTrial, CFG_TESTRUN_RETRY_SECONDS, pstLocal);
    }
    SetIdle(*pstHandle);
    if (pstHandle->uiLastResult < CFG_ROLLBACK_OK)
        pstHandle->uiLastResult = CFG_ROLLBACK_FAILED;
    return CFG_DeleteSessionByID(usWorkSessionId, pstLocal);
}

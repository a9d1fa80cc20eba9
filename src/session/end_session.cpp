#include "session/end_session.h"

#include <array>
#include <cstdio>
#include <vector>

#include "checkpoint/difference/difference_query.h"
#include "checkpoint/rollback/rollback_end.h"
#include "commit/edit/edit_end.h"
#include "commit/edit/edit_flow.h"
#include "debug/trace/operation_store.h"
#include "debug/trace/packet_trace_handle.h"
#include "file/file_list.h"
#include "file/save/save_completion.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/queue/session_hold.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "ha/smoothing/full_sync.h"
#include "query/temporary_database.h"
#include "query/text_reader.h"
#include "session/candidate.h"
#include "session/cli_gone.h"
#include "session/delete_session.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock.h"
#include "session/lock/save_lock.h"
#include "session/lock/startup_lock.h"
#include "session/lock/user_lock.h"
#include "session/new_session.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t ECM_ANSWER_MS = 10000;

uint32_t DeleteResultFile(const char *szPath)
{
    return KEL_VFS_IsFileExist(szPath) ? CMF_DeleteFile(szPath) : CFG_OK;
}

// Nothing of the component may name the session any more.
void ForgetSession(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVrID, pstLocal))
        if (pstRollback->TempSessionForCli == usSessionId)
            pstRollback->TempSessionForCli = CFG_SESSION_NONE;
    if (CFG_IsConfigInitAllSession(usSessionId, pstLocal))
        pstLocal->stSession.stConfigInit.usCfgInitSsnId = CFG_SESSION_NONE;
    CFG_QueryFileEndBySessionDelete(usSessionId);
    EndFileQueriesOf(usSessionId, pstLocal);
    DEP_EDITDB_TryDropDBWhenDelSession(pstLocal);
}

void ReleaseUserLock(CFG_LOCK_CB &stLock, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (stLock.usLockRDBSsnID != usSessionId)
        return;
    CFG_DeleteUserLockTimer(usSessionId, pstLocal);
    stLock.usLockRDBSsnID = CFG_SESSION_NONE;
    stLock.usUserLockTimeLen = UINT16_MAX;
    stLock.ucUserLockMeans = 0;
}

// The session is asked to end by a request of its own, so that what it is doing ends first.
uint32_t AskForDeletion(CFG_SESSION_CB &stSession, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_SendDelSsnReq2CFG(stSession.usSsnId, uiReason, pstLocal);
    if (uiRet)
        Fail(uiRet, "SendDelSsn");
    if (CFG_SsnStateIsOneOf(stSession.usState, CFG_SSN_STATES_INTERRUPTIBLE)) {
        uint32_t uiStateRet = CFG_UpdateSessionState(stSession.usSsnId, CFG_SESSION_STATE_DELETING, pstLocal);
        if (uiStateRet)
            uiRet = Fail(uiStateRet, "UpdateSession");
    }
    return uiRet;
}

bool IsRollbackWorker(const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(stSession.uiVrId, pstLocal);
    return pstRollback && pstRollback->Worksession == stSession.usSsnId;
}

uint32_t EndTempOnPromptPrimary(const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = stSession.usSsnId;
    const bool bRollback = CFG_SsnStateIsOneOf(stSession.usState, CFG_SSN_STATES_ROLLBACK);
    if (bRollback && IsRollbackWorker(stSession, pstLocal))
        return CFG_OK; // the new master ends the rollback with it
    if (bRollback || CFG_SsnStateIsOneOf(stSession.usState, CFG_SSN_STATES_INTERRUPTIBLE))
        return CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return Report(CFG_SendDelSsnReq2CFG(usSessionId, CFG_DELETE_REASON_SWITCHOVER, pstLocal), "SendDelSsn");
}

// Sessions of the component's own hold the locks that the session's agent has requested by message. He has died.
void EndLocksAskedFor(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    std::vector<uint16_t> holders;
    for (const CFG_DLL_DATA_NODE &stNode : ListOf<CFG_DLL_DATA_NODE>(pstLocal->stSession.stCmfLock.stRunning)) {
        const CFG_CMF_LOCK_REC &stLock = *static_cast<const CFG_CMF_LOCK_RUNNING *>(stNode.pvData)->pstRec;
        if (stLock.usTriggerSsnId == usSessionId && !stLock.stPara.ucCurSsnLock)
            holders.push_back(stLock.usLockSsnId);
    }
    for (const uint16_t usHolder : holders)
        Report(CFG_DeleteSysTempSession(usHolder, pstLocal), "DeadLocker");
}

// The processes of the ECMs that have to hear of a session's end.
struct Ecms {
    std::array<uint32_t, CFG_ECM_MAX> auiPid{};
    uint32_t uiNum = 0;
};
uint32_t FindEcms(Ecms &stEcms, CFG_LOCAL_DATA *pstLocal)
{
    DEP_PID_LIST stList{};
    if (uint32_t uiRet = DEP_SelectParallelPid(CFG_COMP_TYPE_ECM, &stList))
        return Fail(uiRet, "SelectAll");
    Block<uint32_t> pids(stList.puiPid);
    for (uint32_t uiAt = 0; uiAt < stList.usCount && uiAt < CFG_ECM_MAX; ++uiAt) {
        const uint32_t uiPid = stList.puiPid[uiAt];
        if (CFG_IsPartnerEcmInactive(uiPid, pstLocal))
            CFG_DEBUG("Ecm 0x%x is inactive no need send delete ssn", uiPid);
        else
            stEcms.auiPid[stEcms.uiNum++] = uiPid;
    }
    return CFG_OK;
}

DMS_MSG *NewNotice(uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstNotice =
        CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(CFG_DELETE_SESSION_BODY));
    if (!pstNotice)
        Fail(CFG_ERR_CREATE_RSP_FAILED, "CFG_MsgAlloc");
    return pstNotice;
}

CFG_DELETE_SESSION_BODY &NoticeBody(DMS_MSG *pstMsg)
{
    return *reinterpret_cast<CFG_DELETE_SESSION_BODY *>(CfgiHead(pstMsg) + 1);
}

// Keeps the request until as many answers as there are notices have come.
uint32_t HoldRequest(DMS_MSG *pstReq, uint32_t uiPidNum, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(pstLocal->uiLrID, 0, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_Insert2Queue(pstReq, pstLocal, usQueueId, ECM_ANSWER_MS, &pstContext))
        return Fail(uiRet, "Insert2Queue");
    pstContext->usAnswersDue = static_cast<uint16_t>(uiPidNum);
    return CFG_OK;
}

} // namespace

uint32_t CFG_IgnoreSessionDeletion(uint16_t usSessionId)
{
    CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", usSessionId, 18, 0);
    CFG_DEBUG("INVALID_DEL_SSN %u", usSessionId);
    return CFG_OK;
}

uint32_t CFG_DeleteSessionByID(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteSessionByID");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    if (CFG_IsSysResvSession(pstSession))
        return CFG_DeleteSysResvSession(usSessionId, pstLocal);
    if (CFG_IsSysTempSession(pstSession))
        return CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return CFG_DeleteUserSession(usSessionId, pstLocal);
}

uint32_t CFG_DeleteUserSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (usSessionId <= CFG_SSN_LAST_BUILT_IN)
        return CFG_IgnoreSessionDeletion(usSessionId);
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    const uint32_t uiLrID = pstSession->uiLrId, uiVrID = pstSession->uiVrId;
    CfgWFlowDestory(pstLocal, pstSession->apWorkFlow, CFG_SSN_FLOW_NUM, usSessionId);
    CFG_ECMSLT_DeleteSession(usSessionId, 1, pstLocal);
    EndFullSyncOf(usSessionId, pstLocal);
    CFG_UnLockThisSession(uiLrID, uiVrID, usSessionId, pstLocal);
    CFG_SessionCountDecrease(pstSession, pstLocal);
    DropCandidate(usSessionId, pstLocal);
    MIM_DeleteCDBNode(usSessionId);
    Report(CFG_DeleteSessionRecbyKey(usSessionId, pstLocal), "DeleteSession");
    ForgetSession(usSessionId, uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DeleteSessionRecbyKey(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_INFO_NO_SESSION, "GetSession");
    EndSavesOfSession(usSessionId, pstLocal);
    if (pstSession->stWaitEvt.uiEvt == CFG_TIMER_UPDATE_HOLD)
        CFG_StopUpateHoldTimer(usSessionId, pstLocal);
    else if (pstSession->stWaitEvt.uiEvt == CFG_TIMER_CONFLICT_PROTECT)
        CFG_StopConflictProtectTimer(usSessionId, pstLocal);
    uint8_t ucTransFlag = 0;
    if (uint32_t uiRet = DEP_SessionGetTransFlag(pstSession, &ucTransFlag))
        return Fail(uiRet, "GetTransFlag");
    CFG_UndoPktTrcOnDeleteSession(usSessionId, ucTransFlag, pstLocal);
    CFG_DropTempDB(pstSession->uiLrId, pstSession->uiVrId, usSessionId, CFG_TRANS_NONE, pstLocal);
    DEP_SessionClearIncrSyncTrans(usSessionId);
    CFG_DeleteLoadMergeRsltFile(usSessionId, pstSession->uiVrId);
    CMF_MoveOperationList2Offline(usSessionId);
    return DEP_DeleteSession(usSessionId);
}

uint32_t CFG_UnLockThisSession(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopWaitCommitTimer(usSessionId, pstLocal); // it points to the session's record
    CFG_UnlockThisSessionCmfLock(usSessionId, pstLocal);
    EndSaveLocksOf(usSessionId, pstLocal);
    if (pstLocal->stSession.usCollectLockSsnId == usSessionId)
        CFG_EndDeviceCollect(pstLocal);
    CFG_STARTUP_LOCK *pstStartup = nullptr;
    if (CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstStartup) == CFG_OK && pstStartup &&
        pstStartup->usLockStartSsnID == usSessionId)
        EndStartupLock(uiLrID, uiVrID, usSessionId, pstLocal);
    CFG_LOCK_CB *pstLock = nullptr;
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLock) != CFG_OK || !pstLock)
        return CFG_OK;
    ReleaseUserLock(*pstLock, usSessionId, pstLocal);
    if (!CFG_IsThisSsnLocked(pstLock, usSessionId))
        return CFG_OK;
    Note("UnlockInDelSession", usSessionId);
    return CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_TRANS, pstLocal);
}

uint32_t CFG_UnlockThisSessionCmfLock(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("cmf unlock when session deleted , %u", usSessionId);
    const CFG_CMF_UNLOCK_PARA stPara{usSessionId, 0, CFG_CMFLOCK_ANY};
    return CFG_CmfUnlockByHandle(&stPara, pstLocal);
}

uint32_t CFG_DeleteLoadMergeRsltFile(uint16_t usSessionId, uint32_t uiVrID)
{
    char szDir[256] = "", szPath[300];
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szDir, sizeof(szDir)))
        return Fail(uiRet, "GetTmpDir");
    snprintf(szPath, sizeof(szPath), "%s/load_config_%u_%u.rslt", szDir, usSessionId, uiVrID);
    return DeleteResultFile(szPath);
}

uint32_t CFG_DeleteLoadConfigRsltFile(uint16_t usSessionId)
{
    char szPath[64];
    snprintf(szPath, sizeof(szPath), "/mnt/tmpfs/load_config_changes_%u.rslt", usSessionId);
    return DeleteResultFile(szPath);
}

uint32_t CFG_DeleteAllSsnByVsId(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLastRet = CFG_OK;
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        if (stSession.uiVrId != uiVrID || !CFG_IsUserSession(&stSession))
            continue;
        if (uint32_t uiRet = CFG_SendDelSessionReqToCFG(CFG_RELOAD_REQUESTER, stSession.usSsnId,
                                                        CFG_DELETE_REASON_VS_RELOAD, pstLocal))
            uiLastRet = Fail(uiRet, "SendDelSession");
    }
    return uiLastRet;
}

uint32_t CFG_DeleteSsnOfAllAgentPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLastRet = CFG_OK;
    for (CFG_SESSION_CB &stSession : Sessions()) {
        stSession.uiSsnFlags &= ~CFG_SSNFLAG_DELETE_QUEUED;
        if (IsCommitOfRollback(stSession, pstLocal))
            continue; // the answer to its commit carries the rollback on, and then ends it
        uint32_t uiRet = CFG_OK;
        if (CFG_IsUserSession(&stSession))
            uiRet = AskForDeletion(stSession, CFG_DELETE_REASON_SWITCHOVER, pstLocal);
        else if (CFG_IsSysTempSession(&stSession))
            uiRet = EndTempOnPromptPrimary(stSession, pstLocal);
        if (uiRet)
            uiLastRet = uiRet;
    }
    return uiLastRet;
}

uint32_t CFG_DisconnectWithToolAgent(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    HAF_PARTNER_INFO stInfo{};
    if (uint32_t uiRet = HAF_GetPartnerInfo(pstMsg, &stInfo))
        return Fail(uiRet, "GetPartnerInfo");
    CFG_DEBUG("[CFG_DisconnectWithToolAgent]uiStatus : 0x%x, hSlaveId : 0x%x\n", stInfo.uiStatus, stInfo.hSlaveId);
    if (stInfo.uiStatus == 0) {
        CFG_DEBUG("[CFG_DisconnectWithToolAgent]The Msg is not valid\r\n");
        return CFG_OK;
    }
    return Report(CFG_DeleteAllSsnByAgentPid(stInfo.hSlaveId, pstLocal), "DeleteAllSsn");
}

uint32_t CFG_DeleteAllSsnByAgentPid(uint32_t uiAgentPid, CFG_LOCAL_DATA *pstLocal)
{
    const bool bCli = uiAgentPid == pstLocal->CliPid;
    uint32_t uiLastRet = bCli ? EndVsRestoresWithoutCli(pstLocal) : CFG_OK;
    for (CFG_SESSION_CB &stSession : Sessions()) {
        const uint16_t usSessionId = stSession.usSsnId;
        CFG_DEBUG("Proc agent 0x%x unavailable sessionid 0x%x sessionAgent 0x%x.", uiAgentPid, usSessionId,
                  stSession.uiAgentId);
        if (bCli && SessionKind(stSession) == CFG_SSN_KIND_BUILDRUN) {
            CFG_DEBUG("Buildrun restore cli unavailable sessionid 0x%x.", usSessionId);
            return CFG_BuildrunRestoreCliUnavail(&stSession, pstLocal);
        }
        if (stSession.uiAgentId != uiAgentPid)
            continue;
        CFG_DEBUG("Proc agent 0x%x unavailable sessionid 0x%x cliPid 0x%x.", uiAgentPid, usSessionId, pstLocal->CliPid);
        if (bCli) {
            CFG_DEBUG("Proc cli unavailable sessionid 0x%x.", usSessionId);
            Report(CFG_ProcOnCliUnavail(&stSession, pstLocal), "CliUnavail");
        }
        EndLocksAskedFor(usSessionId, pstLocal);
        if (CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId)) // it may have ended with its work
            if (uint32_t uiRet = AskForDeletion(*pstSession, CFG_DELETE_REASON_AGENT_GONE, pstLocal))
                uiLastRet = uiRet;
    }
    return uiLastRet;
}

uint32_t CFG_NotifyMultiEcmDeleteSession(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    Ecms stEcms;
    if (uint32_t uiRet = FindEcms(stEcms, pstLocal))
        return uiRet;
    if (stEcms.uiNum == 0) {
        CFG_DEBUG("no ecm need delete session.");
        return CFG_OK;
    }
    uint32_t uiRet =
        pstMsg ? CFG_NotifySessionDeleteByMsg(usSessionId, pstMsg, stEcms.auiPid.data(), stEcms.uiNum, 1, pstLocal)
               : CFG_NotifyEcmSessionDelete(usSessionId, stEcms.auiPid.data(), stEcms.uiNum, pstLocal);
    return uiRet ? Fail(uiRet, "SndEcmDelSess") : CFG_OK;
}

uint32_t CFG_NotifySessionDeleteByMsg(uint16_t usSessionId, DMS_MSG *pstMsg, const uint32_t *puiPid, uint32_t uiPidNum,
                                      uint32_t uiQueue, CFG_LOCAL_DATA *pstLocal)
{
    if (uiPidNum == 0)
        return Fail(CFG_ERR_PARA_INVALID, "NotifySession");
    Msg notice(NewNotice(MsgTransNo(pstMsg), pstLocal));
    if (!notice)
        return CFG_ERR_CREATE_RSP_FAILED;
    CFG_InitSessionDeleteMsg(notice.get(), usSessionId, CfgiHead(pstMsg)->usSessionId, pstLocal);
    if (uiQueue)
        if (uint32_t uiRet = HoldRequest(pstMsg, uiPidNum, pstLocal))
            return uiRet;
    return CFG_SendNotifySessionDeleteMsg(notice.release(), puiPid, uiPidNum, usSessionId, pstLocal);
}

uint32_t CFG_NotifyEcmSessionDelete(uint16_t usSessionId, const uint32_t *puiPid, uint32_t uiPidNum,
                                    CFG_LOCAL_DATA *pstLocal)
{
    if (uiPidNum == 0)
        return Fail(CFG_ERR_PARA_INVALID, "NotifySession");
    uint32_t uiTransNo = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    DMS_MSG *pstNotice = NewNotice(uiTransNo, pstLocal);
    if (!pstNotice)
        return CFG_ERR_CREATE_RSP_FAILED;
    CFG_InitSessionDeleteMsg(pstNotice, usSessionId, usSessionId, pstLocal);
    NoticeBody(pstNotice).stValue.uiSessionType = CFG_DELETE_NOTICE_UNASKED;
    return CFG_SendNotifySessionDeleteMsg(pstNotice, puiPid, uiPidNum, usSessionId, pstLocal);
}

uint32_t CFG_SendNotifySessionDeleteMsg(DMS_MSG *pstMsg, const uint32_t *puiPid, uint32_t uiPidNum, uint16_t,
                                        CFG_LOCAL_DATA *pstLocal)
{
    Msg notice(pstMsg);
    if (uiPidNum == 1)
        return CFG_MsgSend(puiPid[0], notice.release(), pstLocal);
    uint32_t uiLastRet = CFG_OK;
    for (uint32_t uiAt = 0; uiAt < uiPidNum; ++uiAt) {
        DMS_MSG *pstCopy = CFG_CopyMsg(notice.get());
        if (!pstCopy) {
            Fail(CFG_ERR_MALLOC_FAILED, "CFG_CopyMsg");
            continue;
        }
        uiLastRet = CFG_MsgSend(puiPid[uiAt], pstCopy, pstLocal);
        if (uiLastRet)
            Fail(uiLastRet, "CFG_MsgSend");
    }
    return uiLastRet;
}

void CFG_InitSessionDeleteMsg(DMS_MSG *pstMsg, uint16_t usDelSessionId, uint16_t usMsgSessionId,
                              CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_DELETE_SESSION;
    stHead.usSessionId = usMsgSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST;
    stHead.ucBlockSeq = 0;
    stHead.usDataLen = sizeof(CFG_DELETE_SESSION_BODY);
    CFG_DELETE_SESSION_BODY &stBody = NoticeBody(pstMsg);
    stBody.stBlock.usType = CFG_BLOCK_DELETE_SESSION;
    stBody.stBlock.usLen = sizeof(CFG_DELETE_SESSION_BODY) - sizeof(CFG_CFGI_BLOCK);
    stBody.stValue.usSessionId = usDelSessionId;
}

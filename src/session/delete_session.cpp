#include "session/delete_session.h"

#include "backup/transaction.h"
#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/difference/difference_query.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun_abort.h"
#include "debug/trace/mass_log.h"
#include "debug/trace/operation_store.h"
#include "debug/trace/operation_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/queue_inspection.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "ha/smoothing/specific_sync.h"
#include "platform/log/trace_record.h"
#include "platform/system/board_service.h"
#include "query/buildrun.h"
#include "query/display/session_display.h"
#include "query/test_run_abort.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "session/new_session.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

uint32_t Answer(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_CreateDeleteSessionRsp(pstMsg, uiResult, pstLocal, ppstRsp);
    return uiResult;
}

// The session meant and why; false for a request that is too short to say so.
bool ReadDeleteBlock(const DMS_MSG *pstMsg, CFG_SESSION_CREATE_BLOCK &stDelete)
{
    constexpr uint32_t NEEDED = sizeof(CFG_CFGI_MSG_HDR) + sizeof(CFG_CFGI_BLOCK) + sizeof(stDelete);
    if (CFG_CommMsgLenGet(pstMsg) < NEEDED)
        return false;
    memcpy(&stDelete, reinterpret_cast<const CFG_CFGI_BLOCK *>(CfgiHead(pstMsg) + 1) + 1, sizeof(stDelete));
    return true;
}

uint16_t TargetOf(const DMS_MSG *pstMsg)
{
    CFG_SESSION_CREATE_BLOCK stDelete{};
    return ReadDeleteBlock(pstMsg, stDelete) ? stDelete.usSessionId : CFG_SESSION_NONE;
}

// The end of a virtual system may reach into others; nobody but the component may claim it.
bool IsVsReload(const DMS_MSG *pstMsg, const CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CREATE_BLOCK stDelete{};
    return ReadDeleteBlock(pstMsg, stDelete) && stDelete.uiSessionType == CFG_DELETE_REASON_VS_RELOAD &&
           CfgiHead(pstMsg)->usSessionId == CFG_RELOAD_REQUESTER && IsOwnId(CFG_CommMsgSendIdGet(pstMsg), pstLocal);
}

void Log(const char *szHow, const DMS_MSG *pstMsg, const CFG_SESSION_CREATE_BLOCK &stDelete, CFG_LOCAL_DATA *pstLocal)
{
    char szText[512];
    snprintf(szText, sizeof(szText),
             "%s:Ssn=%u, uiLrId=%u, uiVrId=%u, uiChannelID=%u, uiUserGroupId=%u, aucUserName=%.*s, pid=0x%x", szHow,
             stDelete.usSessionId, stDelete.uiLrId, stDelete.uiVrId, stDelete.uiChannelID, stDelete.uiUserGroupId,
             static_cast<int>(sizeof(stDelete.aucUserName)), stDelete.aucUserName, CFG_CommMsgSendIdGet(pstMsg));
    const char *szBoard = !QEB_IsNps ? "CMF" : QEB_IsNps() == 1 ? "VNFP" : "VNFC";
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMMON_DIAG, "%s%s%s", "COMMON", szBoard, szText);
}

bool IsBusy(uint16_t usState, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SsnStateIsOneOf(usState, CFG_SSN_STATES_DELETE_BUSY) || IsClearingFor(usSessionId, pstLocal) ||
           CFG_IsConfigInitAllSession(usSessionId, pstLocal) ||
           CFG_IsActBlockDelSessionInWaitQue4Session(usSessionId, pstLocal);
}

uint32_t DeleteOne(DMS_MSG *pstMsg, const CFG_SESSION_CREATE_BLOCK &stDelete, CFG_LOCAL_DATA *pstLocal,
                   DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = stDelete.usSessionId, usRequester = CfgiHead(pstMsg)->usSessionId;
    Log("Delete Session", pstMsg, stDelete, pstLocal);
    if (DEP_IsSessionBitFlagValid(usSessionId, CFG_SSNFLAG_DELETE_QUEUED))
        return usSessionId == usRequester ? CFG_DelSsnOnBusy(pstMsg, pstLocal, ppstRsp)
                                          : Answer(pstMsg, CFG_ERR_SYSTEM_BUSY, pstLocal, ppstRsp);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SESSION_OPERATION, pstMsg, 0, 0);
    if (SSP_IsOnISSUStateUpgradeSlavePlane(pstLocal->uiIssuState, pstLocal->uiIssuSubState))
        CMF_Diag(pstLocal->ThisCid, CFG_OK,
                 "CFG_DeleteSessionOrgReqOnNormal in issu, DelSessionID = %u MsgSessionID = %u", usSessionId,
                 usRequester);
    if (usSessionId < pstLocal->MaxDefSsnNum && DEP_IsSysResvSession(usSessionId))
        return Answer(pstMsg, CFG_IsUserOperation(pstMsg, pstLocal) ? CFG_ERR_SESSION_IS_NOT_EXIST : CFG_OK, pstLocal,
                      ppstRsp);
    uint16_t usState = 0;
    CFG_GetSessionState(usSessionId, &usState, pstLocal);
    if (usSessionId == usRequester)
        return CFG_DelSelfSession(usState, usSessionId, pstMsg, pstLocal, ppstRsp);
    if (IsVsReload(pstMsg, pstLocal))
        return CFG_DelSsnOnReloadVs(usState, usSessionId, pstMsg, pstLocal, ppstRsp);
    return CFG_DelOtherSession(usState, usSessionId, pstMsg, pstLocal, ppstRsp);
}

// A terminal has gone: each of its sessions deletes itself, and the requester hears once.
uint32_t DeleteByChannel(DMS_MSG *pstMsg, const CFG_SESSION_CREATE_BLOCK &stDelete, CFG_LOCAL_DATA *pstLocal,
                         DMS_MSG **ppstRsp)
{
    uint32_t uiFirstRet = CFG_OK;
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        if (stSession.uiChannelID != stDelete.uiChannelID)
            continue;
        CFG_SESSION_CREATE_BLOCK stOne = stDelete;
        stOne.usSessionId = stSession.usSsnId;
        Msg request(CFG_CopyMsg(pstMsg));
        if (!request) {
            uiFirstRet = Fail(CFG_ERR_MALLOC_FAILED, "CFG_CopyMsg");
            break;
        }
        CfgiHead(request.get())->usSessionId = stOne.usSessionId;
        CFG_CommMsgSendIdSet(request.get(), pstLocal->ThisCid);
        memcpy(reinterpret_cast<CFG_CFGI_BLOCK *>(CfgiHead(request.get()) + 1) + 1, &stOne, sizeof(stOne));
        DMS_MSG *pstNone = nullptr;
        uint32_t uiRet = DeleteOne(request.get(), stOne, pstLocal, &pstNone);
        DMS_MsgFree(pstNone);
        if (uiFirstRet == CFG_OK)
            uiFirstRet = uiRet;
    }
    return Answer(pstMsg, uiFirstRet, pstLocal, ppstRsp);
}

// In the name under which the component was asked.
void SendAnswer(uint32_t uiAsked, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRsp)
        return;
    const uint32_t uiReceiver = CfgiHead(pstRsp)->uiSenderId;
    CfgiHead(pstRsp)->uiSenderId = uiAsked;
    CFG_MsgSend(uiReceiver, pstRsp, pstLocal);
}

// The last steps: standby, answer, record. The request may belong to a context that goes with it.
uint32_t Finish(uint16_t usSessionId, const DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const bool bExists = DEP_GetSessionCB(usSessionId);
    const uint32_t uiResult = bExists ? CFG_OK : Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    if (bExists)
        CFG_BackupSessionDeletion(usSessionId, "MasterBakDelSessionWrong(BakSessLeak).", pstLocal);
    DMS_MSG *pstRsp = nullptr;
    CFG_CreateDeleteSessionRsp(pstReq, uiResult, pstLocal, &pstRsp);
    SendAnswer(CFG_CommMsgRecvIdGet(pstReq), pstRsp, pstLocal);
    if (pstContext)
        Report(CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal),
               "DeleteContext");
    if (!bExists)
        return uiResult;
    uint32_t uiRet = CFG_DeleteSessionByID(usSessionId, pstLocal);
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "Final delete ssn, id=0x%x.", usSessionId);
    return uiRet;
}

// The request that a message belongs to; also when the requester's own session has ended meanwhile.
CFG_WAIT_MSG_BUF *WaitingFor(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (CFG_GetWaitQueueID(pstLocal->uiLrID, 0, pstLocal, &usQueueId) == CFG_OK)
        CFG_GetMsgContextByType(usQueueId, CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), CFG_CFGI_DELETE_SESSION,
                                pstLocal, &pstContext);
    return pstContext;
}

bool IsWithinReach(uint16_t usRequester, const CFG_SESSION_CB &stTarget, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usRequester, &uiLrID, &uiVrID, pstLocal)) {
        Fail(uiRet, "GetDomainID");
        return false;
    }
    return IsSessionWithinReach(uiVrID, stTarget, pstLocal);
}

uint32_t ResponderType(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCompType = 0;
    CFG_GetCompTypeByCompId(pstLocal->uiLrID, 0, CFG_CommMsgSendIdGet(pstMsg), pstLocal, &uiCompType);
    return uiCompType;
}

// What the queued request of another agent comes to, now that the session's own agent has spoken.
uint32_t GoOnAfterAgent(uint32_t uiAgentRet, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usQueueId = pstContext->stWaitPara.usQueueID;
    const uint16_t usTarget = TargetOf(pstContext->pMsg);
    const CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(usTarget);
    Msg request(uiAgentRet == CFG_OK ? CFG_CopyRelMsg(pstContext->pMsg) : nullptr);
    uint32_t uiRet = uiAgentRet;
    if (uiRet == CFG_OK && pstTarget && pstTarget->usState != CFG_SESSION_STATE_FAILOVER)
        uiRet = CFG_ERR_SYSTEM_BUSY; // it lives on
    else if (uiRet == CFG_OK && !request)
        uiRet = Fail(CFG_ERR_MALLOC_FAILED, "CopyRelMsg");
    if (uiRet == CFG_OK && pstTarget) {
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return CFG_DeleteThisSession(usTarget, request.get(), pstLocal, ppstRsp);
    }
    if (uiRet && pstTarget && pstTarget->usState == CFG_SESSION_STATE_FAILOVER)
        CFG_UpdateSessionState(usTarget, pstContext->usOldState, pstLocal);
    Answer(pstContext->pMsg, uiRet, pstLocal, ppstRsp);
    CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return uiRet;
}

// Somebody else's request that waits for the consent of this session's agent; null when none does.
CFG_WAIT_MSG_BUF *WaitingForAgentOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (CFG_GetWaitQueueID(pstLocal->uiLrID, 0, pstLocal, &usQueueId) || CFG_CheckValidQueue(usQueueId, pstLocal))
        return nullptr;
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
        if (stContext.usMsgType == CFG_CFGI_DELETE_SESSION && stContext.usAnswersDue == 0 &&
            TargetOf(stContext.pMsg) == usSessionId)
            return &stContext;
    return nullptr;
}

// The session's agent wants its end, too, or is dead: whoever has asked for his consent need not wait for it.
void GoOnWithoutAgent(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext = WaitingForAgentOf(usSessionId, pstLocal);
    if (!pstContext)
        return;
    const uint32_t uiAsked = CFG_CommMsgRecvIdGet(pstContext->pMsg);
    DMS_MSG *pstRsp = nullptr;
    Report(GoOnAfterAgent(CFG_OK, pstContext, pstLocal, &pstRsp), "GoOnWithoutAgent");
    SendAnswer(uiAsked, pstRsp, pstLocal);
}

// Who asks may have a session or not, and so may who is to go.
uint32_t Delete(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_SESSION_CREATE_BLOCK stDelete{};
    if (!ReadDeleteBlock(pstMsg, stDelete))
        return Answer(pstMsg, Fail(CFG_ERR_COMPMSG_INVALID, "DeleteBlock"), pstLocal, ppstRsp);
    if (stDelete.usSessionId == CFG_DELETE_BY_CHANNEL && stDelete.uiChannelID != 0)
        return DeleteByChannel(pstMsg, stDelete, pstLocal, ppstRsp);
    const CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(stDelete.usSessionId);
    const bool bSelf = stDelete.usSessionId == CfgiHead(pstMsg)->usSessionId;
    if (pstTarget && !(bSelf && pstTarget->usState == CFG_SESSION_STATE_FAILOVER))
        return DeleteOne(pstMsg, stDelete, pstLocal, ppstRsp);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SESSION_OPERATION, pstMsg, 0, 0);
    Log("Delete Session FailOver", pstMsg, stDelete, pstLocal);
    if (pstTarget)
        GoOnWithoutAgent(stDelete.usSessionId, pstLocal);
    return Answer(pstMsg, CFG_OK, pstLocal, ppstRsp);
}

// What a session has asked for and ends with it. All else ends by its own rules.
enum class Leftover { NONE, REQUEST, QUERY };
Leftover KindOfLeftover(uint16_t usMsgType)
{
    switch (usMsgType) {
    case CFG_CFGI_QUERY_DATA:
    case CFG_CFGI_QUERY_DATA_EX:
    case CFG_CFGI_REF_QUERY:
    case CFG_CFGI_BUILDRUN:
    case CFG_CFGI_QUERY_UNCOMMITTED:
    case CFG_CFGI_SYN_CFG_DIFF:
    case CFG_CFGI_QUERY_STARTUP:
        return Leftover::QUERY;
    case CFG_CFGI_MID_ALTER:
    case CFG_CFGI_ACTION:
    case CFG_CFGI_REF_ACTION:
    case CFG_CFGI_MID_INPUT_DATA:
        return Leftover::REQUEST;
    default:
        return Leftover::NONE;
    }
}

// Somebody else may have ended the session: its agent still waits.
uint32_t EndLeftovers(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId) != CFG_OK || CFG_CheckValidQueue(usQueueId, pstLocal))
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GetWaitQueue");
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList)) {
        const Leftover enKind = KindOfLeftover(stContext.usMsgType);
        if (stContext.usSessionId != usSessionId || enKind == Leftover::NONE)
            continue;
        if (enKind == Leftover::QUERY)
            CFG_DealwithCurrentTaskOnQuery(&stContext, pstLocal);
        DMS_MSG *pstRsp = nullptr;
        CFG_CreateCommRspMsg(stContext.pMsg, CFG_ERR_SESSION_IS_NOT_EXIST, pstLocal, &pstRsp);
        SendAnswer(CFG_CommMsgRecvIdGet(stContext.pMsg), pstRsp, pstLocal);
        CFG_DeleteMsgFromQueueByContext(usQueueId, &stContext, pstLocal);
    }
    return CFG_OK;
}

} // namespace

bool OwnsTrial(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const CFG_TESTRUN_HANDLE *pstTrial = pstSession ? CFG_GetCurTestrunHandle(pstSession->uiVrId, pstLocal) : nullptr;
    return pstTrial && pstTrial->enTestrunState != CFG_TESTRUN_IDLE && pstTrial->usSessionId == usSessionId;
}

uint32_t CFG_DeleteSessionOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Delete(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DeleteSessionOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Delete(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DelSelfSession(uint16_t usState, uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                            DMS_MSG **ppstRsp)
{
    if (IsBusy(usState, usSessionId, pstLocal))
        return CFG_DelSsnOnBusy(pstMsg, pstLocal, ppstRsp);
    if (OwnsTrial(usSessionId, pstLocal))
        return CFG_DelSsnOnTestrun(usSessionId, pstMsg, pstLocal, ppstRsp);
    return CFG_DelSsnOnReady(usSessionId, pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DelOtherSession(uint16_t usState, uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG **ppstRsp)
{
    if (!DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId))
        return Answer(pstMsg, Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "Requester"), pstLocal, ppstRsp);
    if (IsBusy(usState, usSessionId, pstLocal) || usState == CFG_SESSION_STATE_DELETING ||
        usState == CFG_SESSION_STATE_FAILOVER)
        return Answer(pstMsg, CFG_ERR_SYSTEM_BUSY, pstLocal, ppstRsp);
    if (OwnsTrial(usSessionId, pstLocal))
        return CFG_DelOtherSsnOnTestrun(usSessionId, pstMsg, pstLocal, ppstRsp);
    return CFG_DelSsnOnReady(usSessionId, pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DelSsnOnReloadVs(uint16_t usState, uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG **ppstRsp)
{
    return CFG_DelSelfSession(usState, usSessionId, pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DelSsnOnReady(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (CFG_GetBackupTransBySvcId(usSessionId, pstLocal))
        return CFG_DelSsnOnBusy(pstMsg, pstLocal, ppstRsp);
    const bool bSelf = usSessionId == CfgiHead(pstMsg)->usSessionId;
    return Report(bSelf ? CFG_DeleteThisSession(usSessionId, pstMsg, pstLocal, ppstRsp)
                        : CFG_DeleteOtherSession(usSessionId, pstMsg, pstLocal, ppstRsp),
                  bSelf ? "DeleteThis" : "DeleteOther");
}

uint32_t CFG_DelSsnOnBusy(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usRequester = CfgiHead(pstMsg)->usSessionId, usTarget = TargetOf(pstMsg);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usRequester, &uiLrID, &uiVrID, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "GetDomainID"), pstLocal, ppstRsp);
    if (usRequester == usTarget) {
        uint32_t uiRet = CFG_UndoUserLock(uiLrID, uiVrID, usRequester, 1, 0, pstLocal);
        if (uiRet && uiRet != CFG_ERR_IS_USER_UNLOCKED)
            Fail(uiRet, "UndoUserLock");
    }
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetExcludeQueueIDByMsg(pstMsg, pstLocal, &usQueueId))
        return Answer(pstMsg, Fail(uiRet, "GetExclude"), pstLocal, ppstRsp);
    if (DEP_IsSessionBitFlagValid(usTarget, CFG_SSNFLAG_DELETE_QUEUED) &&
        CFG_IsDelSsnMsgInQueue(usTarget, usQueueId, pstLocal))
        return CFG_OK;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, CFG_SSN_DELETE_WAIT_MS, &pstContext))
        return Answer(pstMsg, Fail(uiRet, "Insert2Queue"), pstLocal, ppstRsp);
    if (CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(usTarget))
        pstTarget->ucDeleteFlags |= CFG_SSN_DELETE_PENDING;
    return CFG_OK;
}

bool MayEndNow(const CFG_WAIT_MSG_BUF &stParked, CFG_LOCAL_DATA *pstLocal)
{
    const bool bSession = stParked.usMsgType == CFG_CFGI_DELETE_SESSION;
    if ((!bSession && stParked.usMsgType != CFG_CFGI_DELETE_TRANS) ||
        CFG_CommMsgSubIntfGet(stParked.pMsg) != CFG_SUBINTF_CFG)
        return false;
    const uint16_t usTarget = bSession ? TargetOf(stParked.pMsg) : stParked.usSessionId;
    const CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(usTarget);
    return !pstTarget ||
           !(IsBusy(pstTarget->usState, usTarget, pstLocal) || (pstTarget->uiSsnFlags & CFG_SSNFLAG_COMMITTING) ||
             CFG_GetBackupTransBySvcId(usTarget, pstLocal) || OwnsTrial(usTarget, pstLocal));
}

uint32_t CFG_DelSsnOnTestrun(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Answer(pstMsg, Fail(uiRet, "GetSession"), pstLocal, ppstRsp);
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetVsTestrunHandle(pstSession->uiVrId, pstLocal);
    if (!pstTrial)
        return Answer(pstMsg, Fail(CFG_ERR_PARA_NULLPTR, "TestrunHandle"), pstLocal, ppstRsp);
    // Nobody else can confirm a trial without a persist identifier.
    if (pstSession->usAgentType == CFG_AGENT_NETCONF && pstTrial->szPersistId[0] == '\0') {
        if (uint32_t uiRet = CFG_OnActionAbortTrialFromSelf(nullptr, usSessionId, usSessionId, CFG_ABORT_BY_ACTION,
                                                            nullptr, pstLocal)) {
            Fail(uiRet, "AbortTrial");
            Msg again(CFG_CopyMsg(pstMsg)); // it has been answered when it comes up again
            DMS_MSG *pstNone = nullptr;
            if (again) {
                CFG_CommMsgSendIdSet(again.get(), pstLocal->ThisCid);
                if (CFG_DelSsnOnBusy(again.get(), pstLocal, &pstNone) == CFG_OK)
                    return Answer(pstMsg, CFG_OK, pstLocal, ppstRsp);
            }
        }
    }
    return Answer(pstMsg, CFG_DeleteSessionOrgReqOnTestRun(pstMsg, pstLocal, ppstRsp), pstLocal, ppstRsp);
}

uint32_t CFG_DelOtherSsnOnTestrun(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiRet = CFG_OnActionAbortTrialFromSelf(nullptr, CfgiHead(pstMsg)->usSessionId, usSessionId,
                                                    CFG_ABORT_BY_ACTION, nullptr, pstLocal);
    if (uiRet == CFG_OK || uiRet == CFG_ERR_TESTRUN_CANCEL) // it ends with its trial
        return CFG_DelSsnOnBusy(pstMsg, pstLocal, ppstRsp);
    if (uiRet == CFG_ERR_SYSTEM_LOCKED) {
        uint32_t uiLrID = 0, uiVrID = 0;
        DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal);
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
        return Answer(pstMsg, uiRet, pstLocal, ppstRsp);
    }
    CFG_INFOCODE_PARAS stParas{};
    CFG_InfoCodeParas_InitByErrCode4Testrun(&stParas, &uiRet, pstLocal);
    return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, stParas.uiInfoCode, pstLocal,
                                          ppstRsp);
}

uint32_t CFG_DeleteThisSession(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "GetDomainID"), pstLocal, ppstRsp);
    if (uint32_t uiRet = CFG_UnLockThisSession(uiLrID, uiVrID, usSessionId, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "UnLockThis"), pstLocal, ppstRsp);
    CFG_DeleteLoadConfigRsltFile(usSessionId);
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_FAILOVER, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "UpdateSession"), pstLocal, ppstRsp);
    Report(CFG_DealwithCurrentTask(usSessionId, pstMsg, pstLocal), "CurrentTask");
    if (!WaitingFor(pstMsg, pstLocal)) // no ECM has to answer first
        Finish(usSessionId, pstMsg, nullptr, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DeleteOtherSession(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Answer(pstMsg, Fail(uiRet, "GetSession"), pstLocal, ppstRsp);
    const uint32_t uiLrID = pstSession->uiLrId, uiVrID = pstSession->uiVrId;
    const bool bOwnWork = CFG_IsSysTempSession(pstSession) && IsOwnId(pstSession->uiAgentId, pstLocal);
    if (bOwnWork ||
        (!IsVsReload(pstMsg, pstLocal) && !IsWithinReach(CfgiHead(pstMsg)->usSessionId, *pstSession, pstLocal)))
        return Answer(pstMsg, CFG_ERR_SESSION_IS_NOT_EXIST, pstLocal, ppstRsp);

    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Answer(pstMsg, Fail(uiRet, "GetWaitQueue"), pstLocal, ppstRsp);
    if (uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, CFG_SSN_DELETE_WAIT_MS, &pstContext))
        return Answer(pstMsg, Fail(uiRet, "Insert2Queue"), pstLocal, ppstRsp);
    pstContext->usOldState = pstSession->usState;
    uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_FAILOVER, pstLocal);
    if (uiRet == CFG_OK && (uiRet = CFG_SendDelSsnReq2Agent(usSessionId, pstContext, pstLocal)))
        CFG_UpdateSessionState(usSessionId, pstContext->usOldState, pstLocal);
    if (uiRet) {
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return Answer(pstMsg, Fail(uiRet, "SendDelSsn"), pstLocal, ppstRsp);
    }
    return CFG_OK;
}

uint32_t CFG_SendDelSsnReq2Agent(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    DMS_MSG *pstReq = CFG_MsgAlloc(&pstLocal->ThisCid, pstContext->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG,
                                   sizeof(CFG_DELETE_SESSION_BODY));
    if (!pstReq)
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "CFG_MsgAlloc");
    CFG_InitSessionDeleteMsg(pstReq, usSessionId, pstContext->usSessionId, pstLocal);
    CfgiHead(pstReq)->uiSenderId = pstLocal->ThisPid;
    CFG_SESSION_CREATE_BLOCK stDelete{};
    ReadDeleteBlock(pstContext->pMsg, stDelete);
    reinterpret_cast<CFG_DELETE_SESSION_BODY *>(CfgiHead(pstReq) + 1)->stValue.uiSessionType = stDelete.uiSessionType;
    return CFG_MsgSend(pstSession->uiAgentId, pstReq, pstLocal);
}

uint32_t CFG_DealwithCurrentTask(uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = EndLeftovers(usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;
    CFG_DEBUG("finsh to deal with session %d resource", usSessionId);
    if (uint32_t uiRet = CFG_NotifyMultiEcmDeleteSession(usSessionId, pstMsg, pstLocal))
        return Fail(uiRet, "NotifyEcm");
    Report(CFG_NotifySessionDeleteByMsg(usSessionId, pstMsg, &pstLocal->uiDbmsCid, 1, 0, pstLocal), "SndDbmsDelSess");
    CFG_DeleteSpecficLoadRollbackChangesFile(uiVrID, usSessionId, pstLocal);
    return CFG_OK;
}

// The databases of all other queries go with their contexts.
uint32_t CFG_DealwithCurrentTaskOnQuery(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (BuildrunTypeOf(pstContext->pMsg) == CFG_BUILDRUN_SPECIFIC_SYNC)
        EndSpecificSync(*pstContext, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DeleteSessionTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiResponder = ResponderType(pstMsg, pstLocal);
    if (uiResponder == CFG_COMP_TYPE_ECM)
        return CFG_DeleteSessionTerRspOnDeleting(pstMsg, pstLocal, ppstRsp);
    if (uiResponder == PLT_TYPE_DBMS) // was only told
        return CFG_OK;
    CFG_WAIT_MSG_BUF *pstContext = WaitingFor(pstMsg, pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetMsgContext");
    if (pstContext->usAnswersDue != 0) // the ECMs are waited for, and no agent is
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "UnknownResponder");
    const CFG_SESSION_CB *pstTarget = DEP_GetSessionCB(TargetOf(pstContext->pMsg));
    if (pstTarget && pstTarget->uiAgentId != CFG_CommMsgSendIdGet(pstMsg))
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "NotItsAgent");
    return GoOnAfterAgent(CFG_GetMessageResult(pstMsg), pstContext, pstLocal, ppstRsp);
}

uint32_t CFG_DeleteSessionTerRspOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_DeleteSessionTerRspOnNormal(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_DeleteSessionTerRspOnDeleting(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_WAIT_MSG_BUF *pstContext = WaitingFor(pstMsg, pstLocal);
    if (!pstContext || pstContext->usAnswersDue == 0) // nobody waits, or for somebody else
        return CFG_OK;
    return --pstContext->usAnswersDue ? CFG_OK : CFG_DelSessionMsgTimeoutProc(pstContext, nullptr, pstLocal);
}

uint32_t CFG_DelSessionMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal)
{
    if (puiHandled)
        *puiHandled = 1;
    return Finish(TargetOf(pstContext->pMsg), pstContext->pMsg, pstContext, pstLocal);
}

// Who has asked for the end of his own session hears that it takes too long. It ends all the same, as soon as its
// work does.
uint32_t CFG_ParkedDelSsnTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal)
{
    const Msg again(TargetOf(pstContext->pMsg) == pstContext->usSessionId ? CFG_CopyRelMsg(pstContext->pMsg) : nullptr);
    if (!again)
        return CFG_OK;
    *puiHandled = 1;
    DMS_MSG *pstRsp = nullptr;
    Answer(again.get(), CFG_ERR_MSG_PROC_TIME_OUT, pstLocal, &pstRsp);
    SendAnswer(CFG_CommMsgRecvIdGet(again.get()), pstRsp, pstLocal);
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    CFG_CommMsgSendIdSet(again.get(), pstLocal->ThisCid); // nobody waits for an answer any more
    DMS_MSG *pstNone = nullptr;
    return CFG_DelSsnOnBusy(again.get(), pstLocal, &pstNone);
}

uint32_t CFG_CreateDeleteSessionRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp)
{
    Msg rsp(CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal));
    if (!rsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "DeleteSessionRsp");
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_SESSION_OPERATION, rsp.get(), CFG_OPER_UPDATE_RSP, 0);
    if (!IsOwnId(CFG_CommMsgSendIdGet(pstMsg), pstLocal))
        *ppstRsp = rsp.release();
    return CFG_OK;
}

bool CFG_IsDelSsnMsgInQueue(uint16_t usSessionId, uint16_t usQueueID, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_CheckValidQueue(usQueueID, pstLocal) != CFG_OK)
        return false;
    for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueID].stMsgList))
        if (stContext.usMsgType == CFG_CFGI_DELETE_SESSION && TargetOf(stContext.pMsg) == usSessionId)
            return true;
    return false;
}

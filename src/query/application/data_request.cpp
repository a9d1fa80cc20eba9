#include "query/application/data_request.h"

#include <algorithm>
#include <string_view>

#include "frame/entry/component_machine.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue_inspection.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/smoothing/smoothing.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t APP_HEAD = sizeof(CFG_APPCFGI_MSG_HDR), CFGI_HEAD = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t REQUEST_WAIT_MS = 7200000;

CFG_APPDATA_REQ BodyOf(const DMS_MSG *pstReq)
{
    return MsgField<CFG_APPDATA_REQ>(pstReq, APP_HEAD);
}

// The component replays configuration: it would have to hand out something half done.
bool IsExecuting(const CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiState = pstLocal->CompState;
    return (uiState >= CFG_COMP_STATE_LRN_SYNC_LR0_WAIT && uiState <= CFG_COMP_STATE_AUTOEXEC_WAIT) ||
           uiState == CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT;
}

// What a request takes on its way to the ADM, in this order.
struct Job {
    uint32_t uiLrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint16_t usQueueID = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
};

void EndSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_DeleteSysTempSession(usSessionId, pstLocal), "DeleteSysTemp");
}

// A request leaves the ADM, answered or not.
void GiveBack(const CFG_WAIT_MSG_BUF &stContext, CFG_UNLOCK_MODE enMode, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    const uint16_t usSessionId = stContext.usSessionId;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        Fail(uiRet, "GetDomainID");
    else
        Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, enMode, pstLocal), "UnlockAppData");
    EndSession(usSessionId, pstLocal);
    if (pstLocal->stQuery.AppdataProcNum)
        --pstLocal->stQuery.AppdataProcNum;
}

// What the application wants, behind the head.
std::string_view WishOf(const DMS_MSG *pstReq)
{
    const uint32_t uiLen = CFG_CommMsgLenGet(pstReq);
    return {reinterpret_cast<const char *>(pstReq) + APP_HEAD, uiLen > APP_HEAD ? uiLen - APP_HEAD : 0};
}

// The lock, for a session of the request's own. CFG_ERR_SYSTEM_LOCKED: the request waits for it.
uint32_t TakeLock(DMS_MSG *pstReq, Job &stJob, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet =
            CFG_CreateSysTempSession(CFG_CommMsgSendIdGet(pstReq), pstLocal, stJob.uiLrID, 0, &stJob.usSessionId)) {
        CFG_DEBUG("Receive the request for application's data, but no session can be alloc, need to wait.\r\n");
        return uiRet;
    }
    CFG_LOCK_REQ stLock{};
    uint32_t uiRet =
        CFG_SetLockEvent(stJob.usSessionId, CFG_LOCK_SHARED, CFG_ERR_IS_REQUEST_APPDATA, &stLock, pstLocal);
    if (uiRet) {
        Fail(uiRet, "SetLockEvent");
    } else {
        stLock.IsReLock = 0;
        stLock.IsWait = 1;
        uiRet = CFG_LockRDBByApp(stJob.uiLrID, 0, &stLock, pstReq, pstLocal);
        if (uiRet && uiRet != CFG_ERR_SYSTEM_LOCKED)
            Fail(uiRet, "LockRDBByApp");
    }
    if (uiRet)
        EndSession(stJob.usSessionId, pstLocal);
    return uiRet;
}

uint32_t SendToAdm(DMS_MSG *pstReq, Job &stJob, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetAppQueueID(stJob.uiLrID, 0, pstLocal, &stJob.usQueueID))
        return Fail(uiRet, "GetAppQueueID");
    DMS_MSG *pstAdmReq = nullptr;
    if (uint32_t uiRet = CFG_TransRequestAppDataReq(pstReq, stJob.usSessionId, pstLocal, &pstAdmReq))
        return Fail(uiRet, "TransRequest");
    Msg admReq(pstAdmReq);
    const PARALLEL_SELECTER &stAdm = pstLocal->stHa.stAdm;
    const uint32_t uiAdmCid = stAdm.uiCount ? stAdm.auiCid[0] : 0;
    if (uint32_t uiRet =
            CFG_InsertAppMsg2Queue(pstReq, pstLocal, stJob.usQueueID, REQUEST_WAIT_MS, uiAdmCid, &stJob.pstContext))
        return Fail(uiRet, "InsertAppMsg");
    stJob.pstContext->usSessionId = stJob.usSessionId;
    const CFG_APPDATA_REQ stBody = BodyOf(pstReq);
    CFG_DEBUG("Start to process the request for application's data, hAppPid = 0x%08x, hAppCid = 0x%08x, uiAppHaRole = "
              "%u, uiLocId = %u \r\n",
              stBody.hAppPid, stBody.hAppCid, stBody.uiAppHaRole, stBody.uiLocId);
    return Report(uiAdmCid ? CFG_MsgSend(uiAdmCid, admReq.release(), pstLocal) : CFG_ERR_ADM_STATUS_NOT_OK,
                  "CFG_MsgSend");
}

// CFG_OK: the request may be served, in the logical system that is returned. *pbDrop: it gets no
// answer now, and the application asks again.
uint32_t Admit(DMS_MSG *pstReq, uint32_t *puiLrID, bool *pbDrop, CFG_LOCAL_DATA *pstLocal)
{
    *pbDrop = true;
    if (IsExecuting(pstLocal)) {
        CFG_DEBUG("Receive the request for application's data, when CFG is doing auto-exec, need to wait.\r\n");
        return CFG_OK;
    }
    uint32_t uiDepDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal)) {
        *pbDrop = false;
        return Fail(uiRet, "GetDepository");
    }
    if (CFG_AutoSmoothDoing(pstLocal)) {
        CFG_DEBUG("req app data when smooth, return ok\n");
        return CFG_OK;
    }
    CFG_APP_STATUS_REC stApp{};
    if (uint32_t uiRet = CFG_GetAppStatusRecByCid(uiDepDbId, BodyOf(pstReq).hAppCid, &stApp, pstLocal)) {
        CFG_DEBUG("Receive the request for application's data, but the running database maybe not ready, need to "
                  "wait.\r\n");
        *pbDrop = false;
        return uiRet;
    }
    if (CFG_IsGetAppDataMsgResend(stApp.uiLsId, 0, pstReq, pstLocal)) {
        CFG_DEBUG("Receive the request for application's data, but it's a resend message.\r\n");
        return CFG_OK;
    }
    EndOlderRequests(pstReq, stApp.uiLsId, pstLocal);
    if (pstLocal->stQuery.AppdataProcNum >= pstLocal->stQuery.AppdataProcMaxNum) {
        CFG_DEBUG("Now adm is busy in proc appdata.\r\n");
        *pbDrop = false;
        return CFG_INFO_ADM_BUSY;
    }
    if (!CFG_GetLrCtrlCB(stApp.uiLsId, 0, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
    *pbDrop = false;
    const uint32_t uiOwnLs = OwnLogicalSystem();
    if (stApp.uiLsId != uiOwnLs)
        return Fail(CFG_ERR_PARA_INVALID, "GetEnvValue");
    *puiLrID = stApp.uiLsId;
    return CFG_OK;
}

// An answer of 40 data bytes: the body that is given, and the result in it.
uint32_t CreateAnswer(const DMS_MSG *pstReq, CFG_APPDATA_REQ stBody, uint32_t uiResult, DMS_MSG **ppstRsp)
{
    *ppstRsp = CFG_CreateAppcfgRspMsg(CFG_CommMsgRecvIdGet(pstReq), pstReq, CFG_APPCFGI_REQUEST_APPDATA,
                                      CFG_MSGTRANS_TYPE_TER_RSP, sizeof(stBody));
    if (!*ppstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "AppcfgRspMsg");
    stBody.uiResult = uiResult;
    memcpy(AppcfgiHead(*ppstRsp) + 1, &stBody, sizeof(stBody));
    return CFG_OK;
}

} // namespace

void EndOlderRequests(const DMS_MSG *pstReq, uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueID = CFG_QUEUE_NONE;
    if (CFG_GetAppQueueID(uiLrID, 0, pstLocal, &usQueueID) || CFG_CheckValidQueue(usQueueID, pstLocal))
        return;
    for (CFG_WAIT_MSG_BUF &stOlder : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueID].stMsgList))
        if (stOlder.usMsgType == pstReq->ucMsgType && stOlder.uiTransNo != MsgTransNo(pstReq) &&
            stOlder.usSessionId != CFG_SESSION_NONE &&
            CFG_CommMsgSendIdGet(stOlder.pMsg) == CFG_CommMsgSendIdGet(pstReq) &&
            WishOf(stOlder.pMsg) == WishOf(pstReq))
            CFG_ExecAppcfgiMsgWaitTimeOutProc(&stOlder, usQueueID, pstLocal);
}

uint32_t CFG_MsgRequestAppDataReqProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "RequestAppData");
    const CFG_APPDATA_REQ stBody = BodyOf(pstReq);
    CFG_DEBUG("Receive the request for application's data, hAppPid = 0x%08x, hAppCid = 0x%08x, uiAppHaRole = %u, "
              "uiLocId = %u \r\n",
              stBody.hAppPid, stBody.hAppCid, stBody.uiAppHaRole, stBody.uiLocId);
    PerfLine(__func__, "Recv Req ReqAppData Comp=0x%08x, LocId = %u ", stBody.hAppCid, stBody.uiLocId);
    Job stJob;
    bool bDrop = false;
    uint32_t uiRet = Admit(pstReq, &stJob.uiLrID, &bDrop, pstLocal);
    if (bDrop)
        return uiRet;
    if (uiRet == CFG_OK)
        uiRet = TakeLock(pstReq, stJob, pstLocal);
    if (uiRet == CFG_ERR_SYSTEM_LOCKED)
        return uiRet;
    if (uiRet == CFG_OK) {
        uiRet = SendToAdm(pstReq, stJob, pstLocal);
        if (uiRet == CFG_OK) {
            ++pstLocal->stQuery.AppdataProcNum;
            return CFG_OK;
        }
        Report(CFG_UnLock(stJob.uiLrID, 0, stJob.usSessionId, CFG_UNLOCK_END, pstLocal), "CFG_UnLock");
        if (stJob.pstContext)
            CFG_DeleteMsgFromQueueByContext(stJob.usQueueID, stJob.pstContext, pstLocal);
        EndSession(stJob.usSessionId, pstLocal);
    }
    CFG_CreateAppdataRsp(pstReq, uiRet, pstLocal, ppstRsp);
    return uiRet;
}

uint32_t CFG_MsgRequestAppDataRspProc(DMS_MSG *pstAdmRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstAdmRsp || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "RequestAppData");
    const auto stBody = MsgField<CFG_APPDATA_REQ>(pstAdmRsp, CFGI_HEAD);
    const uint32_t uiPhase = CfgiPhase(pstAdmRsp);
    PerfLine(__func__, "Send Rsp ReqAppData Comp=0x%08x, LocId=%u, TransFlag=%u, Ret=%u", stBody.hAppCid,
             stBody.uiLocId, uiPhase, stBody.uiResult);
    if (uiPhase != CFG_MSGTRANS_TYPE_TER_RSP)
        return Fail(CFG_ERR_COMPMSG_INVALID, "GetTansFlag");
    return CFG_RequestAppDataTerRsp(pstAdmRsp, pstLocal, ppstRsp);
}

uint32_t CFG_RequestAppDataTerRsp(DMS_MSG *pstAdmRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_DEBUG("CFG INFO: CFG_RequestAppDataTerRsp\r\n");
    uint16_t usQueueID = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Without its request a late answer has no session either: the number may be somebody else's by now.
    uint32_t uiRet = CFG_GetAppMsgContextAll(pstAdmRsp, pstLocal, &usQueueID, &uiLrID, &uiVrID, &pstContext);
    if (!uiRet && pstContext->usMsgType != CFG_APPCFGI_REQUEST_APPDATA)
        uiRet = CFG_ERR_MSG_CONTEXT_NOT_EXSIT;
    if (uiRet)
        return Fail(uiRet, "GetMsgContext");
    CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_DELETING, pstLocal);
    if (uint32_t uiResult = MsgField<CFG_APPDATA_REQ>(pstAdmRsp, CFGI_HEAD).uiResult)
        Fail(uiResult, "CFGReqDatRspErr");
    uiRet = CFG_SendReqAppdataRsp2Appcfg(pstContext, pstAdmRsp, pstLocal);
    GiveBack(*pstContext, CFG_UNLOCK_PLAIN, pstLocal);
    Report(CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal), "DeleteMsgFrom");
    return uiRet ? Fail(uiRet, "CFGReqDatRspFail") : CFG_OK;
}

uint32_t CFG_RequestAppDataMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AppDataTimeout");
    if (pstContext->stWaitPara.ullPara) // else it has only waited for the lock, and holds nothing
        GiveBack(*pstContext, CFG_UNLOCK_TIMEOUT, pstLocal);
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateAppCfgiReqDataRsp(pstContext->pMsg, pstLocal, &pstRsp))
        return Fail(uiRet, "CreateAppCfg");
    return Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstContext->pMsg), pstRsp, pstLocal), "SendAppcfg");
}

bool CFG_IsGetAppDataMsgResend(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    for (auto *pfnQueue : {CFG_GetShareQueueID, CFG_GetAppQueueID}) {
        uint16_t usQueueID = CFG_QUEUE_NONE;
        if (uint32_t uiRet = pfnQueue(uiLrID, uiVrID, pstLocal, &usQueueID))
            Fail(uiRet, "GetQueueID");
        else if (CFG_IsResendMsg(pstReq, usQueueID, 0, pstLocal))
            return true;
    }
    return false;
}

uint32_t CFG_TransRequestAppDataReq(const DMS_MSG *pstReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstAdmReq)
{
    if (!pstReq || !pstLocal || !ppstAdmReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "TransRequest");
    const CFG_APPCFGI_MSG_HDR &stReq = *AppcfgiHead(pstReq);
    const uint32_t uiLen = CFG_CommMsgLenGet(pstReq);
    if (uiLen < APP_HEAD + sizeof(CFG_APPDATA_REQ) || stReq.usDataLen > uiLen - APP_HEAD)
        return Fail(CFG_ERR_COMPMSG_INVALID, "usDataLen");
    *ppstAdmReq = CFG_MsgAlloc(&pstLocal->ThisCid, MsgTransNo(pstReq), CFG_INTF_SMP, CFG_SUBINTF_CFG, stReq.usDataLen);
    if (!*ppstAdmReq)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(*ppstAdmReq);
    stHead.ucMsgType = CFG_CFGI_REQUEST_APPDATA;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = CFG_CommMsgSendIdGet(pstReq);
    stHead.usBlockNum = stReq.usBlockNum;
    stHead.usTransType = CFG_PHASE_PASSED_ON;
    stHead.ucBlockSeq = stReq.ucBlockSeq;
    stHead.usDataLen = stReq.usDataLen;
    memcpy(&stHead + 1, &stReq + 1, stReq.usDataLen);
    return CFG_OK;
}

uint32_t CFG_SendReqAppdataRsp2Appcfg(const CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstAdmRsp,
                                      CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg || !pstAdmRsp || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AppdataRsp2Appcfg");
    DMS_MSG *pstRsp = CFG_MsgCreate(CFG_CommMsgRecvIdGet(pstContext->pMsg), APP_HEAD + sizeof(CFG_APPDATA_REQ));
    if (!pstRsp)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgCreate");
    const CFG_CFGI_MSG_HDR &stAdm = *CfgiHead(pstAdmRsp);
    const auto stBody = MsgField<CFG_APPDATA_REQ>(pstAdmRsp, CFGI_HEAD);
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(pstRsp);
    stHead.ucMsgType = CFG_APPCFGI_REQUEST_APPDATA;
    stHead.uiTransNo = stAdm.uiTransNo;
    stHead.usSessionId = stAdm.usSessionId;
    stHead.usBlockNum = stAdm.usBlockNum;
    stHead.usTransType = CFG_MSGTRANS_TYPE_TER_RSP;
    stHead.ucBlockSeq = stAdm.ucBlockSeq;
    stHead.usDataLen = std::min<uint16_t>(stAdm.usDataLen, sizeof(stBody)); // there is room for no more
    memcpy(&stHead + 1, &stBody, sizeof(stBody));
    return CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstContext->pMsg), pstRsp, pstLocal);
}

uint32_t CFG_CreateAppdataRsp(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateAppdataRsp");
    if (uint32_t uiCreated = CreateAnswer(pstReq, BodyOf(pstReq), uiRet, ppstRsp))
        return uiCreated;
    AppcfgiHead(*ppstRsp)->usBlockNum = 0;
    return CFG_OK;
}

uint32_t CFG_CreateAppCfgiReqDataRsp(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateReqDataRsp");
    return CreateAnswer(pstReq, {}, CFG_ERR_MSG_PROC_TIME_OUT, ppstRsp);
}

void CFG_LogCFGRcvAppDataReply(const CFG_WAIT_MSG_BUF *pstContext)
{
    if (!pstContext || !pstContext->pMsg)
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
}

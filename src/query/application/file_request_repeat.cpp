#include "query/application/file_request_repeat.h"

#include "debug/trace/transaction_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "ha/partner_connection.h"
#include "platform/log/trace_record.h"
#include "query/application/adm_choice.h"
#include "query/application/file_request.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

enum TraceStep : uint32_t { DROPPED = 0, ANSWERED = 1, REUSED = 2 };

bool IsSameKind(const DMS_MSG *pstA, const DMS_MSG *pstB)
{
    return CFG_CommMsgRecvIIDGet(pstA) == CFG_CommMsgRecvIIDGet(pstB) && pstA->ucMsgType == pstB->ucMsgType;
}

bool IsFrom(const DMS_MSG *pstA, const DMS_MSG *pstB)
{
    return pstA->uiTransNoBe == pstB->uiTransNoBe && CFG_CommMsgSendIdGet(pstA) == CFG_CommMsgSendIdGet(pstB);
}

const DMS_MSG *KeptAnswer(const CFG_WAIT_MSG_BUF &stContext)
{
    return static_cast<const DMS_MSG *>(stContext.pUserData);
}

void TraceNew(DMS_MSG *pstReq, uint32_t uiHasResult, uint32_t uiResult)
{
    CMF_InsertDebugInfo(CFG_DBG_TYPE_CFG_FILE_REQ, pstReq, uiHasResult, uiResult);
}

void TraceOn(const DMS_MSG *pstReq, TraceStep enStep, uint32_t uiResult)
{
    CFG_CFG_FILE_REQ_KEY stKey{.uiTransNo = MsgTransNo(pstReq),
                               .uiReserved = 0,
                               .uiSendPid = CFG_CommMsgSendIdGet(pstReq),
                               .auiReserved = {},
                               .uiResult = uiResult};
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_CFG_FILE_REQ, &stKey, enStep, 0);
}

uint32_t RefuseVeriCode(DMS_MSG *pstReq, uint32_t uiRet, const char *szItem, CFG_LOCAL_DATA *pstLocal,
                        DMS_MSG **ppstRsp)
{
    TraceNew(pstReq, 1, uiRet);
    CFG_CreateCfgFileRsp(pstReq, uiRet, CFG_BLOCK_VERICODE_FILE, pstLocal, ppstRsp);
    return Fail(uiRet, szItem);
}

// The request for the same files from the same application that waits, or has been answered.
CFG_WAIT_MSG_BUF *FindVeriCode(const DMS_MSG *pstReq, uint16_t usQueueID, CFG_LOCAL_DATA *pstLocal)
{
    const CfgFileBlock block(pstReq);
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueID].stMsgList))
        if (stContext.pMsg && IsSameKind(stContext.pMsg, pstReq) &&
            CFG_CommMsgSendIdGet(stContext.pMsg) == CFG_CommMsgSendIdGet(pstReq) &&
            CfgFileBlock(stContext.pMsg) == block)
            return &stContext;
    return nullptr;
}

uint32_t AnswerByFirst(const CFG_WAIT_MSG_BUF &stFirst, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_DEBUG("[locverify]find a resend req, transNum=0x%x, sender=0x%x\r\n", MsgTransNo(pstReq),
              CFG_CommMsgSendIdGet(pstReq));
    if (!KeptAnswer(stFirst)) {
        TraceOn(stFirst.pMsg, DROPPED, 0);
        CFG_DEBUG("[locverify]discard because adm is generating the same file.\r\n");
        return CFG_OK;
    }
    if (uint32_t uiRet = CFG_RelayCfgFileRsp(KeptAnswer(stFirst), pstReq, pstLocal))
        return RefuseVeriCode(pstReq, uiRet, "ReSendGet", pstLocal, ppstRsp);
    TraceOn(stFirst.pMsg, REUSED, 0);
    CFG_DEBUG("[locverify]reuse rsp.\r\n");
    return CFG_OK;
}

uint32_t SendToAdm(const DMS_MSG *pstReq, uint16_t usSessionId, uint32_t uiAdmCid, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstAdmReq = nullptr;
    if (uint32_t uiRet = CFG_TransCfgFileReq(pstReq, pstLocal, &pstAdmReq))
        return uiRet;
    CfgiHead(pstAdmReq)->usSessionId = usSessionId;
    return CFG_MsgSend(uiAdmCid, pstAdmReq, pstLocal);
}

void DeleteTempSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession || !CFG_IsSysTempSession(pstSession))
        return;
    Report(CFG_DeleteSysTempSession(usSessionId, pstLocal), "DeleteSysTemp");
}

} // namespace

// ---- Application databases

bool CFG_IsSameGetCfgFileMsg(const DMS_MSG *pstReq, uint16_t usQueueID, CFG_LOCAL_DATA *pstLocal,
                             CFG_WAIT_MSG_BUF **ppstContext)
{
    if (!pstReq || !pstLocal || !ppstContext || CFG_CheckValidQueue(usQueueID, pstLocal)) {
        Fail(CFG_ERR_INVALID_QUEUE_ID, "usQueueID");
        return false;
    }
    const CfgFileBlock block(pstReq);
    if (block.Num() == 0)
        return false;
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueID].stMsgList)) {
        const CfgFileBlock other(stContext.pMsg);
        if (!stContext.pMsg || !IsSameKind(stContext.pMsg, pstReq) || other.Type() != block.Type() ||
            other.Num() == 0 || other.Location() != block.Location())
            continue;
        if (IsFrom(stContext.pMsg, pstReq)) {
            *ppstContext = &stContext;
            return true;
        }
        if (KeptAnswer(stContext)) // somebody wants the file anew
            CFG_DeleteMsgFromQueueByContext(usQueueID, &stContext, pstLocal);
    }
    return false;
}

bool CFG_IsSameGetCfgAppdbMsg(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstEntry)
{
    const CfgFileBlock block(pstReq);
    if (!pstLocal || !ppstEntry || block.Num() == 0)
        return false;
    for (CFG_WAIT_MSG_BUF &stEntry : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->stQuery.stAppdbReqList))
        if (IsFrom(stEntry.pMsg, pstReq) && CfgFileBlock(stEntry.pMsg).Location() == block.Location()) {
            *ppstEntry = &stEntry;
            return true;
        }
    return false;
}

bool CFG_IsGetCfgFileMsgResend(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueID = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetShareQueueID(uiLrID, uiVrID, pstLocal, &usQueueID)) {
        Fail(uiRet, "GetShareQueue");
        return false;
    }
    const uint16_t usDataQueue = pstLocal->APPCfgDataQID;
    if (CFG_IsSameGetCfgFileMsg(pstReq, usQueueID, pstLocal, &pstContext) ||
        (usDataQueue != CFG_QUEUE_NONE && CFG_IsSameGetCfgFileMsg(pstReq, usDataQueue, pstLocal, &pstContext)) ||
        CFG_IsSameGetCfgAppdbMsg(pstReq, pstLocal, &pstContext)) {
        CFG_DEBUG("It's a rensend msg of get appdb file, and is waiting to schedule.\r\n");
        return true;
    }
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueID)) {
        Fail(uiRet, "GetAppQueueID");
        return false;
    }
    if (!CFG_IsSameGetCfgFileMsg(pstReq, usQueueID, pstLocal, &pstContext)) {
        CFG_DEBUG("It's a new msg of get appdb file.\r\n");
        return false;
    }
    if (!KeptAnswer(*pstContext)) {
        CFG_DEBUG("It's a rensend msg of get appdb file, and it's processing.\r\n");
        return true;
    }
    CFG_DEBUG("It's a rensend msg of get appdb file, and it has been processed.\r\n");
    Report(CFG_ReSendGetCfgFileRsp(KeptAnswer(*pstContext), pstContext, pstLocal), "ReSendGet");
    return true;
}

uint32_t CFG_ReSendGetCfgFileRsp(const DMS_MSG *pstKept, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstKept || !pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReSendGetCfgFile");
    CFG_DEBUG("It's a rensend msg of get appdb file, and system response it directly.\r\n");
    return CFG_RelayCfgFileRsp(pstKept, pstContext->pMsg, pstLocal);
}

// ---- Files with verification codes: no lock, no domain of their own

uint32_t CFG_MsgGetCfgFileReqProc_VeriCode(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetVeriCodeReq");
    auto Refuse = [&](uint32_t uiRet, const char *szItem) {
        return RefuseVeriCode(pstReq, uiRet, szItem, pstLocal, ppstRsp);
    };
    CFG_DEBUG("[locverify]receive req, transNum=0x%x, sender=0x%x\r\n", MsgTransNo(pstReq),
              CFG_CommMsgSendIdGet(pstReq));
    if (pstLocal->AdmState < CFG_PARTNER_CONNECTED)
        return CFG_OK;
    const CFG_CFGFILE_REQ *pstFile = nullptr;
    if (uint32_t uiRet = CFG_CheckCfgFileReqMsgAndGetFileRequest(pstReq, &pstFile, pstLocal))
        return Refuse(uiRet, "CheckCfgFile");
    const uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM);
    uint16_t usQueueID = CFG_QUEUE_NONE, usSessionId = CFG_SESSION_NONE;
    uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueID);
    if (uiRet || (uiRet = CFG_CheckValidQueue(usQueueID, pstLocal)))
        return Refuse(uiRet, "GetAppQueueID");
    if (const CFG_WAIT_MSG_BUF *pstFirst = FindVeriCode(pstReq, usQueueID, pstLocal))
        return AnswerByFirst(*pstFirst, pstReq, pstLocal, ppstRsp);

    const uint32_t uiAdmCid = CFG_GetAdmCid4GetAppdb(pstLocal);
    if (!uiAdmCid)
        return Refuse(CFG_ERR_ADM_STATUS_NOT_OK, "GetAdmCid");
    if ((uiRet = CFG_CreateSysTempSession(CFG_CommMsgSendIdGet(pstReq), pstLocal, uiLrID, 0, &usSessionId)))
        return Refuse(uiRet, "CreateSysTemp");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if ((uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueID, CFG_CFGFILE_WAIT_MS, uiAdmCid, &pstContext))) {
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return Refuse(uiRet, "InsertAppMsg");
    }
    pstContext->usSessionId = usSessionId;
    if ((uiRet = SendToAdm(pstReq, usSessionId, uiAdmCid, pstLocal))) {
        CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return Refuse(uiRet, "SendToAdm");
    }
    TraceNew(pstReq, 0, 0);
    return CFG_OK;
}

uint32_t CFG_MsgGetCfgFileRspProc_Vericode(DMS_MSG *pstAdmRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint16_t usQueueID = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet =
            CFG_GetCfgFileReqContext(pstAdmRsp, CFG_BLOCK_VERICODE_FILE, pstLocal, &usQueueID, &pstContext))
        return uiRet;
    const uint16_t usSessionId = pstContext->usSessionId;
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_DELETING, pstLocal);
    if (CfgFileBlock(pstAdmRsp).Num()) {
        CFG_DEBUG("[locverify]Save the get locverify file rsp of adm");
        CFG_KeepCfgFileRsp(pstContext, pstAdmRsp, pstLocal);
    }
    const uint32_t uiRet = CFG_RelayCfgFileRsp(pstAdmRsp, pstContext->pMsg, pstLocal);
    if (uiRet) {
        TraceNew(pstContext->pMsg, 1, uiRet);
        CFG_SendCfgFileRefusal(pstContext->pMsg, CFG_BLOCK_VERICODE_FILE, pstLocal);
    } else {
        TraceOn(pstContext->pMsg, ANSWERED, 0);
        CFG_DEBUG("[locverify]start reuse timer TransNum=0x%x", pstContext->uiTransNo);
    }
    // It stays also without files: for a while nobody need ask the ADM again.
    if (uiRet || CFG_KeepCfgFileReq(pstContext, pstLocal))
        CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal);
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return uiRet;
}

uint32_t CFG_GetCfgFileMsgTimeoutProc_Vericode(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstContext->usSessionId;
    CFG_DEBUG("[locverify]adm timeout transNum=0x%x\r\n", pstContext->uiTransNo);
    Fail(CFG_ERR_MSG_PROC_TIME_OUT, "getLVCtimeout");
    CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", usSessionId, 18, 0);
    CFG_DEBUG("GET_LOC_VERICODE_TIMEOUT %u", usSessionId);
    DeleteTempSession(usSessionId, pstLocal);
    CFG_SendCfgFileRefusal(pstContext->pMsg, CFG_BLOCK_VERICODE_FILE, pstLocal);
    TraceOn(pstContext->pMsg, ANSWERED, CFG_ERR_MSG_PROC_TIME_OUT);
    return CFG_OK;
}

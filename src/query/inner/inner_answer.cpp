/*
 * Brings an application's configuration edit to its end, either with the agent's final response or
 * because it waited too long. The final response is matched to the waiting request by queue,
 * session and transaction number, turned into an application message and sent; on the way the
 * session's index is dropped, the session goes back and the request leaves its queue. The timeout
 * path answers from the waiting request alone and gives the session back only if it is a reserved
 * one.
 */
#include "query/inner/inner_answer.h"

#include "checkpoint/file_name.h"
#include "debug/trace/inner_config_trace.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "platform/log/trace_record.h"
#include "query/inner/inner_config.h"
#include "query/inner/inner_edit.h"
#include "query/inner/inner_maintenance.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

// The results of an agent's response, each with its own length, lie within its data.
bool AreResultsWhole(const DMS_MSG *pstRsp)
{
    // usLen counts from uiRetCode onwards, so a result takes HEAD plus usLen bytes. If HEAD were 4
    // and usLen 12, the next result would start 16 bytes further on.
    constexpr uint32_t HEAD = offsetof(CFG_APPCFGI_RESULT, uiRetCode);
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstRsp);
    const uint32_t uiEnd = sizeof(stHead) + stHead.usDataLen;
    if (uiEnd > CFG_CommMsgLenGet(pstRsp))
        return false;
    uint32_t uiAt = sizeof(stHead);
    for (uint32_t n = 0; n < stHead.usBlockNum; ++n) {
        const auto stResult = MsgField<CFG_APPCFGI_RESULT>(pstRsp, uiAt);
        // Tested in each round, which ends the walk as soon as a length leads out of the data and
        // keeps uiAt from growing until it wraps. The last result's own length is tested by the
        // final return.
        if (uiAt + sizeof(stResult) > uiEnd)
            return false;
        uiAt += HEAD + stResult.usLen;
    }
    return uiAt <= uiEnd;
}

// A finished edit, and the application's request that it was made for.
struct Finished {
    uint16_t usSessionId, usQueueId;
    CFG_WAIT_MSG_BUF *pstContext;
};

// Looks up the request that this response belongs to. If it fails there is no context, so the
// callers return at once without answering or releasing the session.
uint32_t FindRequest(const DMS_MSG *pstRsp, const char *szQueueItem, Finished &stEdit, CFG_LOCAL_DATA *pstLocal)
{
    stEdit = {CfgiHead(pstRsp)->usSessionId, CFG_QUEUE_NONE, nullptr};
    if (uint32_t uiRet = CFG_GetAppQueueIDByMsg(pstRsp, pstLocal, &stEdit.usQueueId))
        return Fail(uiRet, szQueueItem);
    uint32_t uiRet =
        CFG_GetMsgContext(stEdit.usQueueId, stEdit.usSessionId, MsgTransNo(pstRsp), pstLocal, &stEdit.pstContext);
    return uiRet ? Fail(uiRet, "GetMsgContext") : CFG_OK;
}

void Release(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // The order matters: dropping the index needs the database ids of the session, which are
    // looked up by its number, so it must happen while the session is still held.
    CFG_InnerCfgDropBookTbl(usSessionId, pstLocal);
    ReturnReservedSession(usSessionId, pstLocal);
}

// The application hears of the end; without an answer of its own (uiRet, why) of just that.
uint32_t Finish(const Finished &stEdit, DMS_MSG *pstAnswer, uint32_t uiRet, const char *szSendItem, const char *szFunc,
                CFG_LOCAL_DATA *pstLocal)
{
    // pstReq belongs to the waiting context and is read for the fallback answer and the trace, so
    // the context may be deleted only at the very end.
    const DMS_MSG *pstReq = stEdit.pstContext->pMsg;
    const uint32_t uiReceiver = CFG_CommMsgSendIdGet(pstReq);
    Release(stEdit.usSessionId, pstLocal);
    // Reached when building the proper answer failed; the application then at least gets the error
    // code. If this fails too, nothing is sent, but the request is still removed.
    if (!pstAnswer)
        CFG_CreatEditConfigRspMsg2App(pstReq, uiRet, pstLocal, &pstAnswer);
    if (g_stSmpPerfTrace.uiOn)
        CMF_OutFmtStr(6, "CFG", "%sCFG, Send Rsp InnerCfg, TransId=0x%x  ,to 0x%x", PerfLineStart(szFunc).c_str(),
                      MsgTransNo(pstReq), uiReceiver);
    if (pstAnswer)
        Report(CFG_SendAppcfgiMsg(uiReceiver, pstAnswer, pstLocal), szSendItem);
    const uint32_t uiDeleted = CFG_DeleteMsgFromQueueByContext(stEdit.usQueueId, stEdit.pstContext, pstLocal);
    // An earlier error outranks one from deleting the request.
    return uiRet ? uiRet : uiDeleted;
}

bool HoldsSession(const CFG_WAIT_MSG_BUF &stContext, uint16_t usSsnExcludeQueue)
{
    return stContext.stWaitPara.usQueueID != usSsnExcludeQueue && DEP_IsSysResvSession(stContext.usSessionId);
}

} // namespace

uint32_t CFG_InnerCfgDropBookTbl(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCdbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = DEP_SessionGetDBID(usSessionId, &uiCdbId, &uiRdbId))
        return Fail(uiRet, "GetDBID");
    return Report(CMF_IndexDrop(usSessionId, uiRdbId, uiCdbId, pstLocal), "IndexDrop");
}

// ---- The end of the edit -------------------------------------------------------------------------------

uint32_t CFG_EditConfigTerRspOnReady(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstRsp || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    uint8_t ucConfigType = CFG_CONFIG_TYPE_NONE;
    if (uint32_t uiRet = DEP_SessionGetTransFlag(DEP_GetSessionCB(CfgiHead(pstRsp)->usSessionId), &ucConfigType))
        return Fail(uiRet, "GetTransFlag");
    // Only the masked bits tell the kind of edit, so the other bits have to go before the switch.
    ucConfigType &= CFG_CONFIG_TYPE_MASK;
    CFG_DEBUG("[CFG_EditConfigTerRspOnReady]ucConfigType == %u\r\n", ucConfigType);
    switch (ucConfigType) {
    // A session without such an edit is no error; there is simply nothing to finish. ppstRsp stays
    // untouched on this path and on the others, because the handlers send their answers
    // themselves.
    case CFG_CONFIG_TYPE_NONE:
        return CFG_OK;
    case CFG_CONFIG_TYPE_INNER:
        return CFG_AppInnerCfgRsp(pstRsp, pstLocal, ppstRsp);
    case CFG_CONFIG_TYPE_PARALLEL:
    case CFG_CONFIG_TYPE_APP:
        return CFG_AppConfigRsp(pstRsp, pstLocal, ppstRsp);
    default:
        return Fail(CFG_ERR_PARA_INVALID, "ucConfigType");
    }
}

uint32_t CFG_AppInnerCfgRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    Finished stEdit;
    if (uint32_t uiRet = FindRequest(pstRsp, "GetAppQueueID", stEdit, pstLocal))
        return uiRet;
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstRsp, CFG_INNER_STEP_RSP, CFG_GetMessageResult(pstRsp));
    DMS_MSG *pstAnswer = nullptr;
    // The agent's results are carried over one by one, unlike in CFG_AppConfigRsp, which passes on
    // a single result code.
    const uint32_t uiRet = CFG_CreateInnerCfgRspWithInfoCode(stEdit.pstContext->pMsg, pstRsp, pstLocal, &pstAnswer);
    if (uiRet)
        Fail(uiRet, "CreateInner");
    return Finish(stEdit, pstAnswer, uiRet, "SendAppcfgi", __func__, pstLocal);
}

uint32_t CFG_AppConfigRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    Finished stEdit;
    if (uint32_t uiRet = FindRequest(pstRsp, "GetAppQueue", stEdit, pstLocal))
        return uiRet;
    const uint32_t uiResult = CFG_GetMessageResult(pstRsp);
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstRsp, CFG_INNER_STEP_RSP, uiResult);
    DMS_MSG *pstAnswer = nullptr;
    uint8_t ucConfigType = CFG_CONFIG_TYPE_NONE;
    uint32_t uiRet = CFG_CreatEditConfigRspMsg2App(stEdit.pstContext->pMsg, uiResult, pstLocal, &pstAnswer);
    if (uiRet) {
        Fail(uiRet, "CreatEditConfig");
    } else if ((uiRet = DEP_SessionGetTransFlag(DEP_GetSessionCB(stEdit.usSessionId), &ucConfigType))) {
        Fail(uiRet, "GetTransFlag");
    } else if ((ucConfigType & CFG_CONFIG_TYPE_MASK) == CFG_CONFIG_TYPE_PARALLEL) {
        AppcfgiHead(pstAnswer)->usFlag |= CFG_INNER_FLAG_PARALLEL;
    }
    return Finish(stEdit, pstAnswer, uiRet, "SendAppcfg", __func__, pstLocal);
}

uint32_t CFG_CreateInnerCfgRspWithInfoCode(const DMS_MSG *pstReq, const DMS_MSG *pstCfgiRsp, CFG_LOCAL_DATA *pstLocal,
                                           DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstCfgiRsp || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    const CFG_CFGI_MSG_HDR &stFrom = *CfgiHead(pstCfgiRsp);
    const uint32_t uiDataLen = stFrom.usDataLen;
    // Two conditions on the agent's data before it is converted: there must be room for the
    // claimed number of full results, and their own lengths must stay inside it. With 0 blocks
    // both hold.
    if (stFrom.usBlockNum * sizeof(CFG_APPCFGI_RESULT) > uiDataLen || !AreResultsWhole(pstCfgiRsp))
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "usDataSize");
    // The converted results take as much room as the agent's, so its data length is used for both.
    // The owner frees the message if the conversion fails.
    Msg rsp(CFG_MsgCreate(pstLocal->ThisCid, static_cast<uint32_t>(sizeof(CFG_APPCFGI_MSG_HDR)) + uiDataLen));
    if (!rsp)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgCreate");
    const CFG_APPCFGI_MSG_HDR &stAsked = *AppcfgiHead(pstReq);
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(rsp.get());
    stHead.ucMsgType = CFG_APPCFGI_INNER_CONFIG;
    // Identity and numbering come from the application's request, so that it can match the answer;
    // the transfer type, block count and data length come from the agent's response.
    stHead.uiTransNo = stAsked.uiTransNo;
    stHead.usSessionId = stAsked.usSessionId;
    stHead.ucBlockSeq = stAsked.ucBlockSeq;
    stHead.uiSenderId = stAsked.uiSenderId;
    stHead.uiLrID = stAsked.uiLrID;
    stHead.uiVrID = stAsked.uiVrID;
    stHead.usTransType = CMF_GetTransType(pstCfgiRsp);
    stHead.usBlockNum = stFrom.usBlockNum;
    stHead.usDataLen = static_cast<uint16_t>(uiDataLen);
    CFG_CommMsgRecvIIDSet(rsp.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    CFG_CommMsgRecvIdSet(rsp.get(), CFG_CommMsgSendIdGet(pstReq));
    if (uint32_t uiRet = CFG_InfoCodeCfgi2Appcfgi(&stHead + 1, &stFrom + 1, stFrom.usBlockNum, pstLocal))
        return Fail(uiRet, "InfoCode");
    *ppstRsp = rsp.release();
    return CFG_OK;
}

// ---- Waiting too long ----------------------------------------------------------------------------------

uint32_t CFG_InnerConfigMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg)
        return CFG_ERR_PARA_NULLPTR;
    // The first valid atom of the request decides who handles the timeout: edits and actions each
    // have their own handler. For other requests the application is told the error here.
    const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstContext->pMsg, nullptr, pstLocal);
    if (pstAtom && IsInnerEdit(pstAtom->usOpCode))
        return CFG_InnerConfigTimeout(pstContext, pstLocal);
    if (pstAtom && pstAtom->usOpCode == CFG_ATOM_ACTION)
        return CFG_InnerMtnTimeout(pstContext, pstLocal);
    // A missing atom gives the parameter error, an atom with an operation of neither kind the type
    // error; the same code is sent and returned.
    const uint32_t uiRet = Fail(pstAtom ? CFG_ERR_OP_TYPE_INVALID : CFG_ERR_PARA_INVALID, "usOpCode");
    DMS_MSG *pstRsp = nullptr;
    if (CFG_CreatEditConfigRspMsg2App(pstContext->pMsg, uiRet, pstLocal, &pstRsp) == CFG_OK)
        CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstContext->pMsg), pstRsp, pstLocal);
    return uiRet;
}

uint32_t CFG_InnerConfigTimeout(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Inner config timeout");
    if (!pstContext || !pstContext->pMsg)
        return CFG_ERR_PARA_NULLPTR;
    uint16_t usSsnExcludeQueue = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetSsnExcludeQueueID(pstLocal->uiLrID, pstContext->uiVrId, pstLocal, &usSsnExcludeQueue))
        return Fail(uiRet, "SsnExcludeQueue");
    // The session is released only if it is a reserved one and the request does not wait in the
    // session-exclude queue. A session that fails this test is left alone.
    if (HoldsSession(*pstContext, usSsnExcludeQueue)) {
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstContext, CFG_INNER_STEP_TIMEOUT, CFG_ERR_MSG_PROC_TIME_OUT);
        Release(pstContext->usSessionId, pstLocal);
    }
    const DMS_MSG *pstReq = pstContext->pMsg;
    // Starts with the standard wait, which the call below may replace through the pointer.
    uint32_t uiTimeout = CFG_INNER_EDIT_WAIT_MS;
    CFG_GetConfigParaInfoForInnerConfig(pstReq, &uiTimeout, pstLocal);
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstContext->pMsg, CFG_INNER_STEP_WAIT_TIME, uiTimeout);
    // If the wait is still the standard one, the application hears of a timeout. With any other
    // value it is told that the system is busy.
    const uint32_t uiResult = uiTimeout == CFG_INNER_EDIT_WAIT_MS ? CFG_ERR_MSG_PROC_TIME_OUT : CFG_ERR_SYSTEM_BUSY;
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreatEditConfigRspMsg2App(pstReq, uiResult, pstLocal, &pstRsp))
        return Fail(uiRet, "CreatEdit");
    return Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal), "SendAppcfgi");
}

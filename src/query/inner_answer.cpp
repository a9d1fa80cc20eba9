/*
 * Builds answers for applications whose inner configuration request was passed on.
 * CFG_CreateInnerCfgRspWithInfoCode rewrites a received response as an application message, taking
 * identity from the request and results from the response. CFG_InnerConfigMsgTimeoutProc covers a
 * wait that ran out: it picks the timeout routine by operation code, or answers with an error
 * itself when none fits.
 */
#include "query/inner_answer.h"

#include "frame/application_message.h"
#include "frame/failure.h"
#include "frame/local_data.h"
#include "frame/message.h"
#include "query/inner_config.h"
#include "query/inner_maintenance.h"

uint32_t CFG_CreateInnerCfgRspWithInfoCode(const DMS_MSG *pstReq, const DMS_MSG *pstCfgiRsp, CFG_LOCAL_DATA *pstLocal,
                                           DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstCfgiRsp || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    const CFG_CFGI_MSG_HDR &stFrom = *CfgiHead(pstCfgiRsp);
    const uint32_t uiDataLen = stFrom.usDataLen;
    // The new message gets as many data bytes as the response carries, so the converted results of
    // its blocks must fit into that length.
    if (stFrom.usBlockNum * sizeof(CFG_APPCFGI_RESULT) > uiDataLen)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "usDataSize");
    Msg rsp(CFG_MsgCreate(pstLocal->ThisCid, static_cast<uint32_t>(sizeof(CFG_APPCFGI_MSG_HDR)) + uiDataLen));
    if (!rsp)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgCreate");
    const CFG_APPCFGI_MSG_HDR &stAsked = *AppcfgiHead(pstReq);
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(rsp.get());
    stHead.ucMsgType = CFG_APPCFGI_INNER_CONFIG;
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
    // The answer goes back to whoever sent the request.
    CFG_CommMsgRecvIdSet(rsp.get(), CFG_CommMsgSendIdGet(pstReq));
    // rsp still owns the message here, so the caller's pointer is set only once the results are
    // converted.
    if (uint32_t uiRet = CFG_InfoCodeCfgi2Appcfgi(&stHead + 1, &stFrom + 1, stFrom.usBlockNum, pstLocal))
        return Fail(uiRet, "InfoCode");
    *ppstRsp = rsp.release();
    return CFG_OK;
}

uint32_t CFG_InnerConfigMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t CREATE = 0, SET = 1, DELETE = 2, UPDATE = 25;
    if (!pstContext || !pstContext->pMsg)
        return CFG_ERR_PARA_NULLPTR;
    const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstContext->pMsg, nullptr, pstLocal);
    uint32_t uiRet = CFG_ERR_PARA_INVALID;
    if (pstAtom) {
        switch (pstAtom->usOpCode) {
        case CREATE:
        case SET:
        case DELETE:
        case UPDATE:
            // The called routine takes over the whole timeout; no error answer is sent from here.
            return CFG_InnerConfigTimeout(pstContext, pstLocal);
        case CFG_INNER_OPER_ACTION:
            return CFG_InnerMtnTimeout(pstContext, pstLocal);
        default:
            uiRet = Fail(CFG_ERR_OP_TYPE_INVALID, "usOpCode");
        }
    }
    DMS_MSG *pstRsp = nullptr;
    // A failure to build this answer is not returned; the caller gets the reason for the error.
    if (CFG_CreatEditConfigRspMsg2App(pstContext->pMsg, uiRet, pstLocal, &pstRsp) == CFG_OK)
        CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstContext->pMsg), pstRsp, pstLocal);
    return uiRet;
}

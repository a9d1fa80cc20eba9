#include "query/inner/inner_maintenance.h"

#include <algorithm>
#include <utility>

#include "file/inner_transaction.h"
#include "frame/entry/maintenance.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/app_context.h"
#include "frame/queue/inner_action_queue.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/calendar.h"
#include "platform/log/box.h"
#include "query/inner/inner_answer.h"
#include "query/inner/inner_config.h"
#include "session/app_trans.h"
#include "session/candidate.h"
#include "session/session.h"
#include "session/system_session.h"
#include "vs/reset.h"

namespace
{

constexpr uint32_t CLASS_NAT = 0x0C704025;

// How many blocks the ECM does not see: whose domain and whose session it is.
uint16_t ParameterBlocks(const DMS_MSG *pstReq, uint32_t uiFromBlock, CFG_LOCAL_DATA *pstLocal)
{
    const void *pvInfo = nullptr;
    CFG_GetSessionInfoForInnerConfig(pstReq, &pvInfo, pstLocal);
    return static_cast<uint16_t>((uiFromBlock ? 1 : 0) + (pvInfo ? 1 : 0));
}

// A session of the component for the request, which acts for whoever the request names.
uint32_t OpenSession(const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint16_t &usSessionId,
                     CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_CreateSysTempSession(CFG_CommMsgSendIdGet(pstReq), pstLocal, uiLrID, uiVrID, &usSessionId))
        return Fail(uiRet, "CreateSysTemp");
    const uint32_t uiRet = ActForRequester(pstReq, usSessionId, pstLocal);
    if (uiRet)
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return uiRet;
}

uint32_t ChooseEcm(uint16_t usSessionId, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiEcm = 0;
    if (uiClassId == CLASS_NAT)
        uiEcm = CFG_ECMSLT_SelectByTransIfNatClass(usSessionId, CFG_TRANS_NONE, CFG_CFGI_ACTION, pstLocal);
    return uiEcm ? uiEcm : CFG_ECMSLT_Select(usSessionId, CFG_CFGI_ACTION, pstLocal);
}

// From the queued request on: what fails here leaves the context to the caller.
uint32_t SendToEcm(DMS_MSG *pstReq, CFG_WAIT_MSG_BUF &stContext, uint16_t usSessionId, uint32_t uiFromBlock,
                   CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstAction = nullptr;
    if (uint32_t uiRet = CFG_TranslateInnerMtnMsg(pstReq, usSessionId, pstLocal, &pstAction))
        return Fail(uiRet, "TranslateInner");
    CfgiHead(pstAction)->usBlockNum -= ParameterBlocks(pstReq, uiFromBlock, pstLocal);
    CFG_DEBUG("Start to process a inner action request form 0x%08x, OriTransID = 0x%x, NewTransID = 0x%x, SessionID = "
              "0x%x.\r\n",
              CFG_CommMsgSendIdGet(pstReq), MsgTransNo(pstReq), stContext.uiTransNo, usSessionId);
    const uint32_t uiEcm =
        ChooseEcm(usSessionId, static_cast<const CFG_INNER_MTN_CTX *>(stContext.pUserData)->uiClassId, pstLocal);
    CFG_RecordOrgSessionInfo(usSessionId, CMF_GetSessionID(pstReq), pstLocal);
    CFG_ECMSLT_AddTrans(usSessionId, stContext.uiTransNo, uiEcm, pstLocal); // a cancel must find the same one
    return Report(CFG_MsgSend(uiEcm, pstAction, pstLocal), "CFG_MsgSend");
}

uint32_t FindRunning(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiSender, uint32_t uiTransNo,
                     CFG_WAIT_MSG_BUF *&pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    return CFG_GetInnerMtnMsgContextBySenderInfo(uiSender, uiTransNo, usQueueId, &pstContext, pstLocal);
}

// Answers whoever has asked; the context is the caller's to delete.
uint32_t GiveUp(const CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstReq = stContext.pMsg;
    if (stContext.pUserData) {
        CFG_DeleteWaitQueueCount(pstReq, stContext.usSessionId, pstLocal);
        Report(CFG_DeleteSysTempSession(stContext.usSessionId, pstLocal), "DeleteSysTemp");
    } else { // held back: it has no session of its own yet
        uint32_t uiClassId = 0, uiLrID = 0, uiVrID = 0, uiFromBlock = 0;
        CFG_GetDomainIdForInnerConfig(pstReq, &uiLrID, &uiVrID, &uiFromBlock, pstLocal);
        CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
        if (pstVrCb && CFG_GetInnerActClassID(pstReq, &uiClassId, pstLocal) == CFG_OK)
            CFG_DelInnerActWaitQueueCount(pstVrCb, uiClassId, pstLocal);
    }
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet =
            CFG_CreateInnerMtnRsp(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal, &pstRsp))
        return Fail(uiRet, "CreateInner");
    return Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(pstReq), pstRsp, pstLocal), "SendAppcfgi");
}

struct Load {
    uint32_t uiHeld;    // requests of the class that wait for their turn
    uint32_t uiRunning; // of the class
    uint32_t uiAtEcm;
    uint32_t uiWaiting; // of all kinds
    uint32_t uiActions; // running, of all classes
};

bool IsTooMuch(const Load &stLoad)
{
    constexpr uint32_t ACTIONS = 40, WAITING = 200, OF_CLASS = 20, FLOOD = 300;
    return stLoad.uiHeld || (stLoad.uiActions >= ACTIONS && stLoad.uiWaiting >= WAITING &&
                             stLoad.uiRunning >= OF_CLASS && (stLoad.uiAtEcm >= FLOOD || stLoad.uiWaiting >= FLOOD));
}

} // namespace

// ---- Holding back ------------------------------------------------------------------------------------

uint32_t CFG_innerActionMsgCtrProc(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiServe,
                                   CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !puiServe)
        return CFG_ERR_PARA_NULLPTR;
    if (AppcfgiHead(pstReq)->usFlag & CFG_APPCFGI_FLAG_INNERACT)
        return CFG_OK;
    uint32_t uiClassId = 0;
    if (uint32_t uiRet = CFG_GetInnerActClassID(pstReq, &uiClassId, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "classId is Invalid");
        return CFG_OK;
    }
    Load stLoad{.uiHeld = CFG_GetInnerActQueClassNum(pstReq, uiLrID, uiVrID, uiClassId, pstLocal)};
    if (stLoad.uiHeld >= CFG_INNER_ACT_MAX_HELD) {
        CFG_DEBUG("ClassId = %u send inner action num = %u over limit.", uiClassId, stLoad.uiHeld);
        return CFG_ERR_OVER_MAX_SESSION;
    }
    stLoad.uiRunning = CFG_GetWaitQueueClassNum(pstReq, uiLrID, uiVrID, uiClassId, pstLocal);
    stLoad.uiAtEcm = CFG_GetEcmKalvoQueNum(pstReq, pstLocal);
    stLoad.uiWaiting = CFG_GetWaitQueMsgCount(uiLrID, uiVrID, pstLocal);
    stLoad.uiActions = CFG_GetWaitQueInnerActNum(uiLrID, uiVrID, pstLocal);
    char szText[512];
    snprintf(szText, sizeof(szText), "ClassId =%u waitQueueCount =%u, ecmQueNum =%u,ActClassNum =%u, waitQueClaNum =%u",
             uiClassId, stLoad.uiWaiting, stLoad.uiAtEcm, stLoad.uiHeld, stLoad.uiRunning);
    CFG_DEBUG("CFG_innerActionMsgCtrProc: %s", szText);
    if (!IsTooMuch(stLoad))
        return CFG_OK;
    if (uint32_t uiRet = CFG_InsertInnerActMsgQueue(pstReq, uiLrID, uiVrID, uiClassId, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "ClassId = 0x%08x not insert innerActQue.", uiClassId);
        return CFG_OK; // better too many than one lost
    }
    if (stLoad.uiHeld == 0) {
        CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, 0, CFG_OK, "first enters inner action: %s", szText);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "%s", szText);
    }
    *puiServe = 0;
    return CFG_OK;
}

// ---- Serving -----------------------------------------------------------------------------------------

uint32_t CFG_InnerMtnReqProc(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFromBlock,
                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG("Receive a inner action request form 0x%08x, OriTransID = 0x%x, NewTransID = 0x%x.\r\n",
              CFG_CommMsgSendIdGet(pstReq), MsgTransNo(pstReq), MsgTransNo(pstReq));
    uint16_t usSessionId = CFG_SESSION_NONE, usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = OpenSession(pstReq, uiLrID, uiVrID, usSessionId, pstLocal))
        return CFG_CreatEditConfigRspMsg2App(pstReq, uiRet, pstLocal, ppstRsp);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_CreateInnerMtnContext(pstReq, pstLocal, uiLrID, uiVrID, &pstContext, &usQueueId);
    if (uiRet) {
        Fail(uiRet, "CreateInner");
    } else {
        static_cast<CFG_INNER_MTN_CTX *>(pstContext->pUserData)->usSessionId = pstContext->usSessionId = usSessionId;
        uiRet = SendToEcm(pstReq, *pstContext, usSessionId, uiFromBlock, pstLocal);
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    if (pstContext)
        CFG_DeleteWaitQueueCount(pstReq, usSessionId, pstLocal);
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    if (pstContext)
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return CFG_CreatEditConfigRspMsg2App(pstReq, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_CreateInnerMtnContext(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                   CFG_WAIT_MSG_BUF **ppstContext, uint16_t *pusQueueID)
{
    *ppstContext = nullptr;
    Block<CFG_INNER_MTN_CTX> data(NewBlock<CFG_INNER_MTN_CTX>(pstLocal));
    if (!data)
        return Fail(CFG_ERR_MALLOC_FAILED, "InnerMtnContext");
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, pusQueueID))
        return Fail(uiRet, "GetWaitQueue");
    if (uint32_t uiRet = CFG_GetInnerActClassID(pstReq, &data->uiClassId, pstLocal))
        return Fail(uiRet, "ActClassID");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, *pusQueueID, CFG_INNER_MTN_WAIT_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    CFG_AddWaitQueueCount(pstReq, uiLrID, uiVrID, pstLocal);
    data->uiInUse = 1;
    data->usSessionId = CFG_SESSION_NONE;
    data->uiSender = CFG_CommMsgSendIdGet(pstReq);
    CFG_SetInnerActMsgStartTime(data.get(), pstLocal);
    pstContext->pUserData = data.release();
    pstContext->pfnDestroy = CFG_DeleteAppMtnContext;
    *ppstContext = pstContext;
    return CFG_OK;
}

void CFG_DeleteAppMtnContext(void *pvCtx, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t FIRST_FREE = 4;
    Block<CFG_INNER_MTN_CTX> data(static_cast<CFG_INNER_MTN_CTX *>(pvCtx));
    if (!data)
        return;
    CFG_StatisticInnerActMsgTime(data.get(), pstLocal);
    const CFG_SESSION_CB *pstSession = data->usSessionId >= FIRST_FREE ? DEP_GetSessionCB(data->usSessionId) : nullptr;
    if (!pstSession)
        return;
    const CMF_DATETIME &stTime = pstSession->stCreatTime;
    CMF_Diag(pstLocal ? pstLocal->ThisCid : PLT_TYPE_CFG, CFG_ERR_SESSION_STATE_INVALID,
             "Free missing session.(Ssn=%d, hAgentPID=0x%x, ClassId=0x%x, CreateTime=%02u-%02u %02u:%02u:%02u)",
             data->usSessionId, pstSession->uiAgentId, data->uiClassId, stTime.ucMonth, stTime.ucDay, stTime.ucHour,
             stTime.ucMinute, stTime.ucSecond);
    CFG_DeleteSysTempSession(data->usSessionId, pstLocal);
}

uint32_t CFG_TranslateInnerMtnMsg(DMS_MSG *pstReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstAction)
{
    void *pvObjects = nullptr;
    uint32_t uiLen = 0;
    uint16_t usNum = 0;
    uint32_t uiRet = CMF_TranslateObjFromActionAtom(pstReq, &pvObjects, &uiLen, &usNum, pstLocal);
    Block<void> objects(pvObjects);
    if (uiRet)
        return Fail(uiRet, "TranslateObj");
    DMS_MSG *pstAction =
        uiLen > UINT16_MAX ? nullptr
                           : CFG_MsgAlloc(&pstLocal->ThisCid, MsgTransNo(pstReq), CFG_INTF_SMP, CFG_SUBINTF_CFG, uiLen);
    if (!pstAction)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstAction);
    stHead.ucMsgType = CFG_CFGI_ACTION;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = CMF_GetBlockNum(pstReq);
    stHead.usTransType = CFG_PHASE_PASSED_ON;
    stHead.ucBlockSeq = AppcfgiHead(pstReq)->ucBlockSeq;
    stHead.usDataLen = static_cast<uint16_t>(uiLen);
    if (uiLen)
        memcpy(&stHead + 1, pvObjects, uiLen);
    CFG_SetConfigChgFlowIdBySession(usSessionId, pstAction);
    *ppstAction = pstAction;
    return CFG_OK;
}

// ---- Cancelling --------------------------------------------------------------------------------------

uint32_t CFG_InnerMtnCancelProc(DMS_MSG *pstCancel, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiFromBlock = 0;
    CFG_GetDomainIdForInnerConfig(pstCancel, &uiLrID, &uiVrID, &uiFromBlock, pstLocal);
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstCancel), uiTransNo = MsgTransNo(pstCancel);
    CFG_DEBUG("CFG Recv A Inner Mtn Cancel Msg, Sender: 0x%x, TransID:0x%x.\r\n", uiSender, uiTransNo);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiFound = FindRunning(uiLrID, uiVrID, uiSender, uiTransNo, pstContext, pstLocal);
    // The component's own cancel names no domain.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (uiFound && !uiFromBlock)
            uiFound = FindRunning(stVrCb.uiLrID, stVrCb.uiVrID, uiSender, uiTransNo, pstContext, pstLocal);
    if (uiFound)
        return Fail(uiFound, "GetInnerMtn");
    const uint16_t usSessionId = pstContext->usSessionId;
    DMS_MSG *pstMsg = nullptr;
    if (uint32_t uiRet = CFG_CreateInnerCancelMsg(uiTransNo, pstLocal, usSessionId, &pstMsg)) {
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return Fail(uiRet, "CreateInner");
    }
    CFG_DEBUG("Start to process a inner cancel request form 0x%08x, OriTransID = 0x%x, NewTransID = 0x%x, SessionID = "
              "0x%x.\r\n",
              uiSender, uiTransNo, uiTransNo, usSessionId);
    if (uiFromBlock)
        CfgiHead(pstMsg)->usBlockNum = 0;
    const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstCancel, nullptr, pstLocal); // without one: an action
    const bool bEdit = pstAtom && IsInnerEdit(pstAtom->usOpCode);
    const uint32_t uiEcm =
        CFG_ECMSLT_SelectByTrans(usSessionId, uiTransNo, bEdit ? CFG_CFGI_EDIT_CONFIG : CFG_CFGI_ACTION, pstLocal);
    uint32_t uiRet = CFG_MsgSend(uiEcm, pstMsg, pstLocal);
    if (uiRet) {
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
        return Fail(uiRet, "CFG_MsgSend");
    }
    // The component itself waits no longer; its session is not to wait for an ECM that has lost the action.
    if (IsOwnId(uiSender, pstLocal))
        Report(CFG_AdjustMsgTimeout(pstContext, CFG_MINUTE_MS, pstLocal), "AdjustMsgTimeout");
    return CFG_OK;
}

uint32_t CFG_CreateInnerCancelMsg(uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, DMS_MSG **ppstMsg)
{
    if (!pstLocal || !ppstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "InnerCancelMsg");
    DMS_MSG *pstMsg =
        CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(CFG_CFGI_BLOCK));
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_CANCEL;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_MSGTRANS_TYPE_ORG_REQ;
    stHead.usDataLen = sizeof(CFG_CFGI_BLOCK);
    reinterpret_cast<CFG_CFGI_BLOCK *>(&stHead + 1)->usType = CFG_BLOCK_CANCEL;
    *ppstMsg = pstMsg;
    return CFG_OK;
}

// ---- Answers to the component's own requests -----------------------------------------------------------

uint32_t CFG_AppInnerRspMsgProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiTransNo = MsgTransNo(pstRsp);
    CFG_DEBUG("Receive a Inner RspMsg. TransId = %u", uiTransNo);
    CFG_SUB_TRANS_CTX *pstStep = nullptr;
    if (CFG_GetSubTransMsgContextByTransId(uiTransNo, &pstStep, pstLocal) != CFG_OK) {
        CFG_DEBUG("Drop An Unfound Msg. TransId = %u", uiTransNo);
        return CFG_AppInnerRspMsgProc_HOOK(pstRsp, pstLocal);
    }
    const uint8_t ucPhase = CMF_GetTransType(pstRsp);
    if (ucPhase != CFG_MSGTRANS_TYPE_TER_RSP && ucPhase != CFG_MSGTRANS_TYPE_MID_RSP)
        return CFG_ERR_PARA_INVALID;
    const bool bLast = ucPhase == CFG_MSGTRANS_TYPE_TER_RSP;
    // Whoever keeps the answer takes this copy; the message itself is the dispatcher's.
    DMS_MSG *pstAnswer = CFG_CopyRelMsg(pstRsp);
    if (!pstAnswer)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyRelMsg");
    pstStep->ppstRsp = &pstAnswer;
    const uint32_t uiRet = CFG_SubTransSchduler(pstStep, bLast ? CFG_SUB_EVT_FINISH : CFG_SUB_EVT_CONTINUE,
                                                bLast ? CMF_GetRetCode(pstRsp) : CFG_OK, &pstAnswer, pstLocal);
    if (CFG_GetSubTransMsgContextByTransId(uiTransNo, &pstStep, pstLocal) == CFG_OK)
        pstStep->ppstRsp = nullptr;
    DMS_MsgFree(pstAnswer);
    return uiRet ? Fail(uiRet, "RspMsgProc") : CFG_OK;
}

// ---- Waiting too long ----------------------------------------------------------------------------------

uint32_t CFG_InnerMtnTimeout(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Inner mtn timeout");
    if (!pstContext || !pstContext->pMsg)
        return CFG_ERR_PARA_NULLPTR;
    if (!CFG_ifWaitTimeLongEnough(pstContext, pstLocal)) {
        uint32_t uiRet = CFG_AdjustMsgTimeout(pstContext, CFG_INNER_MTN_WAIT_MS, pstLocal);
        if (uiRet == CFG_OK)
            return CFG_INFO_WAIT_PROLONGED;
        Fail(uiRet, "AdjustMsgTimeout");
    }
    // A step of the component's own has a time of its own, and ends with a cancel.
    CFG_SUB_TRANS_CTX *pstStep = nullptr;
    if (IsOwnId(CFG_CommMsgSendIdGet(pstContext->pMsg), pstLocal) &&
        CFG_GetSubTransMsgContextByTransId(pstContext->uiTransNo, &pstStep, pstLocal) == CFG_OK &&
        CFG_AdjustMsgTimeout(pstContext, CFG_INNER_MTN_WAIT_MS, pstLocal) == CFG_OK)
        return CFG_INFO_WAIT_PROLONGED;
    return GiveUp(*pstContext, pstLocal);
}

uint32_t CFG_CreateInnerMtnRsp(const DMS_MSG *pstReq, uint8_t ucTransType, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG **ppstRsp)
{
    constexpr uint32_t LEN = sizeof(CFG_APPCFGI_MSG_HDR) + sizeof(uiRet);
    DMS_MSG *pstRsp = CFG_MsgCreate(pstLocal->ThisCid, LEN);
    if (!pstRsp)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgCreate");
    const CFG_APPCFGI_MSG_HDR &stAsked = *AppcfgiHead(pstReq);
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(pstRsp);
    stHead.usLen = __builtin_bswap16(LEN);
    stHead.ucMsgType = CFG_APPCFGI_INNER_CONFIG;
    stHead.uiTransNo = stAsked.uiTransNo;
    stHead.usSessionId = stAsked.usSessionId;
    stHead.ucBlockSeq = stAsked.ucBlockSeq;
    stHead.uiSenderId = stAsked.uiSenderId;
    stHead.usTransType = ucTransType;
    stHead.usDataLen = sizeof(uiRet);
    memcpy(&stHead + 1, &uiRet, sizeof(uiRet));
    CFG_CommMsgRecvIIDSet(pstRsp, CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    *ppstRsp = pstRsp;
    return CFG_OK;
}

// The relay: what agents and the peers that work for them say to each other. The special cases
// of some waiting requests are in maintenance_case.cpp.
#include "frame/entry/maintenance.h"

#include <algorithm>

#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/queue_inspection.h"
#include "frame/select.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade_start.h"
#include "platform/message/view.h"
#include "query/inner/inner_maintenance.h"
#include "session/lock/startup_lock.h"
#include "session/session.h"
#include "vs/reach.h"
#include "vs/right.h"

const uint32_t g_EcmNATClassID[6] = {0x0C70400B, 0x0C70402D, 0x0C704009, 0x0C704022, 0x0C704025, 0x0C704023};

namespace
{

constexpr uint32_t LONG_ACTION_CLASS = 0x08166106;
constexpr uint32_t DBU_CLASS = 0x0C626311;
constexpr uint16_t TABLE_ECM_CHANNEL = 14973;

// The request that a message of a running exchange belongs to.
struct Exchange {
    decltype(&CFG_CreateMtnRsp) pfnRefusal = CFG_CreateMtnRsp;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;

    DMS_MSG *Request() const { return pstContext->pMsg; }
    uint32_t Requester() const { return CfgiHead(pstContext->pMsg)->uiSenderId; }
};

uint32_t FindBy(uint16_t usSessionId, uint32_t uiTransNo, Exchange &stOut, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &stOut.usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    if (uint32_t uiRet = CFG_GetMsgContext(stOut.usQueueId, usSessionId, uiTransNo, pstLocal, &stOut.pstContext))
        return Fail(uiRet, "GetMsgContext");
    return CFG_OK;
}

uint32_t Find(const DMS_MSG *pstMsg, Exchange &stOut, CFG_LOCAL_DATA *pstLocal)
{
    return FindBy(CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), stOut, pstLocal);
}

// Answers the agent with the code and ends its request: nothing may wait for an answer that
// will not come.
uint32_t Refuse(const Exchange &stExchange, uint32_t uiRet, const char *szItem, CFG_LOCAL_DATA *pstLocal,
                DMS_MSG **ppstRsp)
{
    stExchange.pfnRefusal(stExchange.Request(), uiRet, pstLocal, ppstRsp);
    CFG_DeleteMsgFromQueueByContext(stExchange.usQueueId, stExchange.pstContext, pstLocal);
    return Fail(uiRet, szItem);
}

uint32_t RestartWait(const Exchange &stExchange, const char *szWho, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("%s will restart a timer", szWho);
    return CFG_AdjustMsgTimeout(stExchange.pstContext, CFG_ACTION_WAIT_MS, pstLocal);
}

// To the agent that asked; never back to the component itself, where it would go round for ever.
uint32_t ToRequester(const Exchange &stExchange, uint32_t uiOwner, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRequester = stExchange.Requester();
    return IsOwnId(uiRequester, pstLocal) ? CFG_OK : CFG_MsgTransfer(uiOwner, uiRequester, pstMsg, pstLocal);
}

bool IsInner(const Exchange &stExchange)
{
    return stExchange.pstContext->pfnDestroy == CFG_DeleteAppMtnContext;
}

// An inner action's progress goes to whoever started it; a failure there stops nothing.
uint32_t ToOriginator(const Exchange &stExchange, DMS_MSG *pstRsp, const char *szItem, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Process inner action mid-rsp, SessionID = 0x%x, TransNum = 0x%x.\r\n", CfgiHead(pstRsp)->usSessionId,
              MsgTransNo(pstRsp));
    Report(CFG_CfgActionMsgRsp(pstRsp, pstLocal, stExchange.pstContext), szItem);
    return CFG_OK;
}

// Forwards a first request. Its later messages must reach the same instance.
uint32_t SendFirst(DMS_MSG *pstMsg, uint32_t uiPeer, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_MsgTransfer(pstLocal->ThisCid, uiPeer, pstMsg, pstLocal))
        return uiRet;
    CFG_ECMSLT_AddTrans(CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), uiPeer, pstLocal);
    return CFG_OK;
}

uint32_t PeerOf(const DMS_MSG *pstMsg, uint32_t uiMsgType, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_ECMSLT_SelectByTrans(CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), uiMsgType, pstLocal);
}

// Queues a first request; a refusal is answered without anything left behind.
uint32_t Park(DMS_MSG *pstMsg, uint32_t uiMs, Exchange &stOut, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiRet = CFG_GetWaitQueueIDByMsg(CfgiHead(pstMsg)->usSessionId, pstLocal, &stOut.usQueueId);
    const char *szItem = "GetWaitQueue";
    if (uiRet == CFG_OK) {
        uiRet = CFG_Insert2Queue(pstMsg, pstLocal, stOut.usQueueId, uiMs, &stOut.pstContext);
        szItem = "Insert2Queue";
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    stOut.pfnRefusal(pstMsg, uiRet, pstLocal, ppstRsp);
    return Fail(uiRet, szItem);
}

uint32_t ClassOf(const DMS_MSG *pstReq)
{
    uint32_t uiClassId = 0;
    return CFG_GetClassIdFromAction(pstReq, &uiClassId) == CFG_OK ? uiClassId : 0;
}

bool IsShorterThanItSays(const DMS_MSG *pstReq)
{
    return CFG_CommMsgLenGet(pstReq) < __builtin_bswap16(pstReq->usLenBe);
}

// The end of an exchange: the response goes to the agent, the request is done.
uint32_t Finish(const Exchange &stExchange, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (uint32_t uiRet = ToRequester(stExchange, CFG_CommMsgRecvIdGet(stExchange.Request()), pstRsp, pstLocal))
        return Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp);
    if (uint32_t uiRet = CFG_DeleteMsgFromQueueByContext(stExchange.usQueueId, stExchange.pstContext, pstLocal))
        return Fail(uiRet, "DeleteMsgFrom");
    return CFG_OK;
}

} // namespace

uint32_t CFG_CreateMtnRsp(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateMtnRsp");
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
}

uint32_t CFG_CheckActionRight(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "CheckAction");
    CFG_SESSION_CB *pstSession = nullptr;
    uint16_t usSessionId = CfgiHead(pstReq)->usSessionId;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    if (CFG_IsSysTempSession(pstSession) && !IsOfUser(*pstSession))
        return CFG_OK;
    const MIM_WHITE_LIST *pstList = MIM_ClassWhiteList_GetInstance();
    uint32_t uiClassId = ClassOf(pstReq);
    if (!MIM_ClassWhiteList_IsWhite(pstList, uiClassId)) {
        Fail(CFG_OK, "ActionOnLock");
        MIM_ClassWhiteList_BuildActionInfoCode(pstList, pstLocal);
        return CFG_INFO_NOT_ALLOWED;
    }
    if (!MayOrder(usSessionId, uiClassId, pstSession->uiVrId, pstLocal))
        return Fail(CFG_INFO_NOT_ALLOWED, "ActionRight");
    void *pvItem = nullptr;
    if (Dep_IsActionInWhiteListBySession(usSessionId, uiClassId, &pvItem))
        return CFG_OK;
    CMF_INFOCODE_MANAGER *pstMng = CMF_LOCATION_GetInfoCodeManager(pstLocal);
    if (!pstMng || !pvItem || CMF_InfoCodeManager_PushItem(pstMng, static_cast<CFGI_INFOCODE_ITEM *>(pvItem), pstLocal))
        FreeBlock(pvItem);
    return CFG_INFO_NOT_ALLOWED;
}

void CFG_CheckActionMsgLen(const DMS_MSG *pstReq, CFG_LOCAL_DATA *)
{
    if (!IsShorterThanItSays(pstReq))
        return;
    Fail(CFG_CommMsgSendIdGet(pstReq), "WrongLenActMsg");
    Fail(ClassOf(pstReq), "WrongCid");
}

void CFG_CheckRefActionMsgLen(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiClassId = 0;
    if (CFG_GetClassIdFromRefAction(pstReq, &uiClassId, pstLocal) == CFG_OK && uiClassId == DBU_CLASS)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[DBU] cfg receive msg.");
    if (IsShorterThanItSays(pstReq))
        Fail(CFG_CommMsgSendIdGet(pstReq), "WrongRefActMsg");
}

uint32_t CFG_GetActionMsgWaitTime(const DMS_MSG *pstReq, uint32_t *puiMs, CFG_LOCAL_DATA *)
{
    *puiMs = CFG_ACTION_WAIT_MS;
    if (!pstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionWaitTime");
    if (ClassOf(pstReq) == LONG_ACTION_CLASS)
        *puiMs = CFG_ACTION_LONG_WAIT_MS;
    return CFG_OK;
}

uint32_t CFG_ActionOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "ActionOrgReq");
    MIMLIB_VTRACE_OutCmfTransBeginFmt("Action", pstMsg, pstLocal);
    CFG_CheckActionMsgLen(pstMsg, pstLocal);
    if (uint32_t uiRet = CFG_CheckActionRight(pstMsg, pstLocal)) {
        CFG_CreateMtnRsp(pstMsg, uiRet, pstLocal, ppstRsp);
        return Fail(uiRet, "CheckAction");
    }
    uint32_t uiMs = 0;
    CFG_GetActionMsgWaitTime(pstMsg, &uiMs, pstLocal);
    Exchange stExchange;
    if (uint32_t uiRet = Park(pstMsg, uiMs, stExchange, pstLocal, ppstRsp))
        return uiRet;
    uint32_t uiPeer = CFG_ECMSLT_Select(CfgiHead(pstMsg)->usSessionId, CFG_CFGI_ACTION, pstLocal);
    uint32_t uiRet = SendFirst(pstMsg, uiPeer, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_ActionMidReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    if (uint32_t uiRet = RestartWait(stExchange, __func__, pstLocal))
        return Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp);
    if (uint32_t uiRet =
            CFG_MsgTransfer(pstLocal->ThisCid, PeerOf(pstMsg, CFG_CFGI_ACTION, pstLocal), pstMsg, pstLocal))
        return Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_ActionMidRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    uint32_t uiRet = RestartWait(stExchange, __func__, pstLocal);
    if (IsUpgradeAction(*stExchange.pstContext, pstLocal))
        return uiRet;
    if (IsInner(stExchange)) {
        if (uiRet)
            Fail(uiRet, "AdjustMsg");
        return ToOriginator(stExchange, pstMsg, "CfgActionMsg", pstLocal);
    }
    if (uiRet)
        return Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp);
    if (uint32_t uiSendRet = ToRequester(stExchange, CFG_CommMsgRecvIdGet(stExchange.Request()), pstMsg, pstLocal))
        return Refuse(stExchange, uiSendRet, "MsgTransfer", pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_ActionTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    CFG_WAIT_MSG_BUF *pstContext = stExchange.pstContext;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    if (IsUpgradeAction(*pstContext, pstLocal)) {
        Note("UpgradeAction", CFG_GetMessageResult(pstMsg));
        return CFG_DeleteMsgFromQueueByContext(stExchange.usQueueId, pstContext, pstLocal);
    }
    if (pstContext->pMsg->ucMsgType == CFG_CFGI_SAVE && pstSession)
        CFG_ResetStartupLockStatus(pstContext->uiLrId, pstContext->uiVrId, pstSession->usOrgSsnId, pstLocal);
    uint32_t uiHandled = 0;
    uint32_t uiRet = CFG_ActionTerRspDispense(pstMsg, pstLocal, pstContext, &uiHandled);
    return uiHandled ? uiRet : Finish(stExchange, pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_RefActionOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "RefActionOrgReq");
    MIMLIB_VTRACE_OutCmfTransBeginFmt("Action", pstMsg, pstLocal);
    CFG_CheckRefActionMsgLen(pstMsg, pstLocal);
    const CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstMsg);
    if (IsOwnId(pstHead->uiSenderId, pstLocal))
        return Fail(CFG_ERR_COMPMSG_INVALID, "RefActionSelf");

    // A repetition does not wait twice, and goes to the instance that has the first one.
    Exchange stExchange;
    uint32_t uiPeer = 0;
    CFG_GetWaitQueueIDByMsg(pstHead->usSessionId, pstLocal, &stExchange.usQueueId);
    if (stExchange.usQueueId != CFG_QUEUE_NONE &&
        CFG_GetMsgContext(stExchange.usQueueId, pstHead->usSessionId, MsgTransNo(pstMsg), pstLocal,
                          &stExchange.pstContext) == CFG_OK) {
        if (uint32_t uiRet = RestartWait(stExchange, __func__, pstLocal))
            return Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp);
        uiPeer = PeerOf(pstMsg, CFG_CFGI_REF_ACTION, pstLocal);
    } else {
        if (uint32_t uiRet = Park(pstMsg, CFG_ACTION_WAIT_MS, stExchange, pstLocal, ppstRsp))
            return uiRet;
        uint32_t uiClassId = 0;
        CFG_GetClassIdFromRefAction(pstMsg, &uiClassId, pstLocal);
        if (CFG_IsNATClass(uiClassId) && CFG_GetECMChannelFromDBRec(pstLocal) == 1)
            uiPeer =
                CFG_ECMSLT_SelectByTransIfNatClass(pstHead->usSessionId, CFG_TRANS_NONE, CFG_CFGI_REF_ACTION, pstLocal);
    }
    if (!uiPeer)
        uiPeer = CFG_ECMSLT_Select(pstHead->usSessionId, CFG_CFGI_REF_ACTION, pstLocal);
    uint32_t uiRet = SendFirst(pstMsg, uiPeer, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_RefActionMidReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_ActionMidReqOnNormal(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_RefActionMidRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_ActionMidRspOnNormal(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_RefActionTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    bool bMore = CfgiHead(pstMsg)->usTransType & message::MoreFragments;
    if (!bMore || IsOwnId(stExchange.Requester(), pstLocal))
        return Finish(stExchange, pstMsg, pstLocal, ppstRsp);
    if (uint32_t uiRet = ToRequester(stExchange, CFG_CommMsgRecvIdGet(stExchange.Request()), pstMsg, pstLocal))
        return Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_MidAlterOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t NO_AGENT_TO_ASK = 0x00801FA8;
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    if (CFG_CommMsgRecvIIDGet(stExchange.Request()) != (CFG_INTF_SMP << 8 | CFG_SUBINTF_CFG))
        return Fail(NO_AGENT_TO_ASK, "MidAlter");
    if (uint32_t uiRet = RestartWait(stExchange, __func__, pstLocal))
        return Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp);
    if (uint32_t uiRet = ToRequester(stExchange, pstLocal->ThisCid, pstMsg, pstLocal))
        return Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_MidAlterMidReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_MidAlterOrgReqOnNormal(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_MidAlterTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    uint32_t uiPeer = PeerOf(pstMsg, stExchange.Request()->ucMsgType, pstLocal);
    if (uint32_t uiRet = RestartWait(stExchange, __func__, pstLocal))
        return Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp);
    uint32_t uiHandled = 0;
    uint32_t uiRet =
        CFG_MidAlterTerMsgDispense(stExchange.usQueueId, pstMsg, pstLocal, stExchange.pstContext, ppstRsp, &uiHandled);
    if (uiHandled)
        return uiRet;
    if (uint32_t uiSendRet = CFG_MsgTransfer(CFG_CommMsgRecvIdGet(stExchange.Request()), uiPeer, pstMsg, pstLocal))
        return Refuse(stExchange, uiSendRet, "MsgTransfer", pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_MidAlterMidRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_MidAlterTerRspOnNormal(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_CancelOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    uint32_t uiHandled = 0;
    uint32_t uiRet =
        CFG_CancelReqDispense(stExchange.usQueueId, pstMsg, pstLocal, stExchange.pstContext, &uiHandled, ppstRsp);
    if (uiHandled)
        return uiRet;
    uint32_t uiPeer = PeerOf(pstMsg, stExchange.Request()->ucMsgType, pstLocal);
    if (uint32_t uiSendRet = CFG_MsgTransfer(pstLocal->ThisCid, uiPeer, pstMsg, pstLocal))
        return Refuse(stExchange, uiSendRet, "MsgTransfer", pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_ProcessMidRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    CFG_DEBUG("CFG_ProcessMidRspOnNormal will restart a timer");
    uint32_t uiMs = stExchange.pstContext->stTimerPara.uiTimeoutLen;
    if (uint32_t uiRet = CFG_AdjustMsgTimeout(stExchange.pstContext, uiMs, pstLocal))
        return Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp);
    if (IsInner(stExchange))
        return ToOriginator(stExchange, pstMsg, "pstMtnContext", pstLocal);
    if (IsOwnId(stExchange.Requester(), pstLocal))
        CFG_DEBUG("No need to transfer the MID-RSP to CFG ! ");
    if (uint32_t uiRet = ToRequester(stExchange, CFG_CommMsgRecvIdGet(stExchange.Request()), pstMsg, pstLocal))
        return Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_SetCliViewOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    MIMLIB_VTRACE_OutCmfTransBeginFmt("CliView", pstMsg, pstLocal);
    Exchange stExchange;
    if (uint32_t uiRet = Park(pstMsg, CFG_CLIVIEW_WAIT_MS, stExchange, pstLocal, ppstRsp))
        return uiRet;
    uint32_t uiPeer = CFG_ECMSLT_Select(CfgiHead(pstMsg)->usSessionId, CFG_CFGI_SET_CLI_VIEW, pstLocal);
    uint32_t uiRet = SendFirst(pstMsg, uiPeer, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "MsgTrans", pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_SetCliViewTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    uint32_t uiRet = Find(pstMsg, stExchange, pstLocal);
    return uiRet ? uiRet : Finish(stExchange, pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_MidInputDataOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_ActionMidReqOnNormal(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_NtfInfoOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(CfgiHead(pstMsg)->usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    if (IsOwnId(pstSession->uiAgentId, pstLocal))
        return Fail(CFG_ERR_COMPMSG_INVALID, "hSendPid");
    return CFG_MsgTransfer(pstLocal->ThisCid, pstSession->uiAgentId, pstMsg, pstLocal);
}

uint32_t CFG_TestOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "TestOrgReq");
    Exchange stExchange{CFG_CreateCommRspMsg};
    if (uint32_t uiRet = Park(pstMsg, CFG_ACTION_WAIT_MS, stExchange, pstLocal, ppstRsp))
        return uiRet;
    uint32_t uiPeer = CFG_ECMSLT_Select(CfgiHead(pstMsg)->usSessionId, CFG_CFGI_QUERY_DATA, pstLocal);
    uint32_t uiRet = CFG_MsgTransfer(pstLocal->ThisCid, uiPeer, pstMsg, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_TestTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange{CFG_CreateCommRspMsg};
    uint32_t uiRet = Find(pstMsg, stExchange, pstLocal);
    return uiRet ? uiRet : Finish(stExchange, pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_TestTerRspOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange{CFG_CreateCommRspMsg};
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    Refuse(stExchange, CFG_ERR_SESSION_STATE_INVALID, "TestOnFailOver", pstLocal, ppstRsp);
    return CFG_OK;
}

uint32_t CFG_DefaultProcOnFailOver(DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return uiRet;
    if (uiResult == CFG_ERR_DO_CANCEL_ON_FAILOVER && stExchange.pstContext->usMsgType == CFG_CFGI_DELETE_SESSION)
        return CFG_OK;
    if (uint32_t uiRet = CFG_CreateMtnRsp(stExchange.Request(), uiResult, pstLocal, ppstRsp))
        return Fail(uiRet, "CreateMtnRsp");
    if (uint32_t uiRet = CFG_DeleteMsgFromQueueByContext(stExchange.usQueueId, stExchange.pstContext, pstLocal))
        return Fail(uiRet, "DeleteMsg");
    return CFG_OK;
}

// The session is gone: a first request is refused at once, a message of a running exchange ends it.
#define ON_FAIL_OVER(name, function, code)                                                                             \
    uint32_t name(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)                                        \
    {                                                                                                                  \
        return function(pstMsg, code, pstLocal, ppstRsp);                                                              \
    }
ON_FAIL_OVER(CFG_ActionOrgReqOnFailOver, CFG_CreateMtnRsp, CFG_ERR_DO_ACTION_ON_FAILOVER)
ON_FAIL_OVER(CFG_SetCliViewOrgReqOnFailOver, CFG_CreateMtnRsp, CFG_ERR_SET_VIEW_ON_FAILOVER)
ON_FAIL_OVER(CFG_ActionMidReqOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_DO_ACTION_ON_FAILOVER)
ON_FAIL_OVER(CFG_ActionMidRspOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_DO_ACTION_ON_FAILOVER)
ON_FAIL_OVER(CFG_ActionTerRspOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_DO_ACTION_ON_FAILOVER)
ON_FAIL_OVER(CFG_MidInputDataOrgReqOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_DO_ACTION_ON_FAILOVER)
ON_FAIL_OVER(CFG_MidAlterOrgReqOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_MIDALTER_ON_FAILOVER)
ON_FAIL_OVER(CFG_MidAlterMidReqOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_MIDALTER_ON_FAILOVER)
ON_FAIL_OVER(CFG_MidAlterMidRspOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_MIDALTER_ON_FAILOVER)
ON_FAIL_OVER(CFG_MidAlterTerRspOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_MIDALTER_ON_FAILOVER)
ON_FAIL_OVER(CFG_CancelOrgReqOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_DO_CANCEL_ON_FAILOVER)
ON_FAIL_OVER(CFG_ProcessMidRspOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_MIDRSP_ON_FAILOVER)
ON_FAIL_OVER(CFG_SetCliViewTerRspOnFailOver, CFG_DefaultProcOnFailOver, CFG_ERR_SET_VIEW_ON_FAILOVER)
ON_FAIL_OVER(CFG_TestOrgReqOnFailOver, CFG_CreateCommRspMsg, CFG_ERR_SESSION_STATE_INVALID)
#undef ON_FAIL_OVER

uint32_t CFG_REL_MtnReqSendFail(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = FindBy(usSessionId, uiTransNo, stExchange, pstLocal))
        return uiRet;
    return Refuse(stExchange, CFG_ERR_DO_CANCEL_ON_FAILOVER, "CreateMtnRsp", pstLocal, ppstRsp);
}

uint32_t CFG_REL_MidAlterOrgReqSend(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp)
{
    Exchange stExchange;
    if (uint32_t uiRet = FindBy(usSessionId, uiTransNo, stExchange, pstLocal))
        return uiRet;
    uint32_t uiRet = RestartWait(stExchange, __func__, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp) : CFG_OK;
}

bool CFG_IsNATClass(uint32_t uiClassId)
{
    return std::find(std::begin(g_EcmNATClassID), std::end(g_EcmNATClassID), uiClassId) != std::end(g_EcmNATClassID);
}

uint32_t CFG_GetECMChannelFromDBRec(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE, uiChannel = 0;
    if (uint32_t uiRet = CFG_GetRDBID(0, 0, &uiRdbId, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "getRDBID");
        return 0;
    }
    constexpr uint8_t CHANNEL = 1;
    Select(uiRdbId, TABLE_ECM_CHANNEL).First<CHANNEL>(uiChannel);
    return uiChannel;
}

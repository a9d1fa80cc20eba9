#include "query/query_data.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "platform/message/view.h"
#include "session/session.h"
#include "vs/reach.h"
#include "vs/right.h"

namespace
{

constexpr uint32_t FIRST_BLOCK = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t CLASS_OFFSET = 212; // of the queried class, without a domain in front
constexpr uint32_t WHITE_LIST_QUERY = 1;
constexpr uint16_t FAILED_OVER_SESSION = 1; // the system's own, in whose name a failed-over session reads

uint16_t FirstBlockType(const DMS_MSG *pstMsg)
{
    return CfgiHead(pstMsg)->usBlockNum ? MsgField<uint16_t>(pstMsg, FIRST_BLOCK) : 0;
}

// The waiting request that a message belongs to.
struct Exchange {
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;

    DMS_MSG *Request() const { return pstContext->pMsg; }
    void Delete(CFG_LOCAL_DATA *pstLocal) const
    {
        Report(CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal), "DeleteMsgFrom");
    }
};

uint32_t Find(const DMS_MSG *pstMsg, Exchange &stOut, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    return CFG_GetMsgContextAll(pstMsg, pstLocal, &stOut.usQueueId, &uiLrID, &uiVrID, &stOut.pstContext);
}

// Answers the waiting request with the code and ends it: what cannot go on must not wait.
uint32_t Refuse(const Exchange &stExchange, uint32_t uiRet, const char *szItem, CFG_LOCAL_DATA *pstLocal,
                DMS_MSG **ppstRsp)
{
    CFG_CreateQueryDataRsp(stExchange.Request(), uiRet, pstLocal, ppstRsp);
    stExchange.Delete(pstLocal);
    return Fail(uiRet, szItem);
}

uint32_t RefuseOnFailOver(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryOnFailOver");
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return Fail(uiRet, "GetMsgContext");
    uint32_t uiRet = CFG_CreateQueryDataRsp(stExchange.Request(), uiResult, pstLocal, ppstRsp);
    stExchange.Delete(pstLocal);
    return uiRet ? Fail(uiRet, "CreateQuery") : CFG_OK;
}

// A query that began while its session was failed over belongs to the system's own one, whatever has become of the other
// since. Gives this message the session and number under which it is known there; false for all other queries.
bool GoOnAsSystem(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (CFG_GetWaitQueueIDByMsg(FAILED_OVER_SESSION, pstLocal, &usQueueId))
        return false;
    for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList)) {
        if (stContext.usSessionId != FAILED_OVER_SESSION || stContext.uiSendId != CFG_CommMsgSendIdGet(pstMsg) ||
            stContext.pMsg->uiTransNoBe != pstMsg->uiTransNoBe ||
            CfgiHead(stContext.pMsg)->usSessionId != CfgiHead(pstMsg)->usSessionId)
            continue;
        CfgiHead(pstMsg)->usSessionId = FAILED_OVER_SESSION;
        pstMsg->uiTransNoBe = __builtin_bswap32(stContext.uiTransNo);
        return true;
    }
    return false;
}

// The session that is being ended reads what it did before. Who has none any more is no user.
uint32_t CheckRightOnFailOver(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstReq)->usSessionId;
    if (!DEP_GetSessionCB(usSessionId))
        return CFG_OK;
    if (!MayReachVs(usSessionId, MsgField<DomainId>(pstReq, FIRST_BLOCK + sizeof(CFG_CFGI_BLOCK)).uiVrID, pstLocal))
        return CFG_ERR_DATAQUERY_ON_FAILOVER;
    return CFG_CheckQueryRight(pstReq, pstLocal);
}

// The first message of a query; all later ones must reach the same ECM.
uint32_t SendFirst(const DMS_MSG *pstMsg, uint32_t uiEcm, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_MsgTransfer(pstLocal->ThisCid, uiEcm, pstMsg, pstLocal))
        return uiRet;
    Report(CFG_ECMSLT_AddTrans(CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), uiEcm, pstLocal), "AddTrans");
    return CFG_OK;
}

// An answer goes to the agent that asked, with the session and number by which he knows his request, and never
// back to the component itself, where it would go round for ever.
uint32_t ToRequester(const Exchange &stExchange, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiAgent = CfgiHead(stExchange.Request())->uiSenderId;
    if (IsOwnId(uiAgent, pstLocal))
        return CFG_OK;
    pstRsp->uiTransNoBe = stExchange.Request()->uiTransNoBe;
    CfgiHead(pstRsp)->usSessionId = CfgiHead(stExchange.Request())->usSessionId;
    return CFG_MsgTransfer(CFG_CommMsgRecvIdGet(stExchange.Request()), uiAgent, pstRsp, pstLocal);
}

uint32_t AnswerFirst(const DMS_MSG *pstReq, uint32_t uiRet, const char *szItem, CFG_LOCAL_DATA *pstLocal,
                     DMS_MSG **ppstRsp)
{
    CFG_CreateQueryDataRsp(pstReq, uiRet, pstLocal, ppstRsp);
    return Fail(uiRet, szItem);
}

} // namespace

uint32_t DomainBlockLen(const DMS_MSG *pstQuery)
{
    if (FirstBlockType(pstQuery) != CFG_QUERY_BLOCK_DOMAIN)
        return 0;
    return sizeof(CFG_CFGI_BLOCK) + MsgField<CFG_CFGI_BLOCK>(pstQuery, FIRST_BLOCK).usLen;
}

uint32_t ClassOfDataQuery(const DMS_MSG *pstQuery)
{
    return MsgField<uint32_t>(pstQuery, CLASS_OFFSET + DomainBlockLen(pstQuery));
}

uint32_t CFG_CreateQueryDataRsp(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDataRsp");
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, pstLocal);
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
}

bool CFG_IsScriptCheckQueryMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    return pstMsg && pstMsg->ucMsgType == CFG_CFGI_QUERY_DATA && FirstBlockType(pstMsg) == CFG_QUERY_BLOCK_SCRIPT;
}

uint32_t CFG_CheckQueryRight(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryRight");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(CfgiHead(pstReq)->usSessionId, &pstSession))
        return uiRet;
    if (CFG_IsSysTempSession(pstSession) && !IsOfUser(*pstSession))
        return CFG_OK;
    const uint32_t uiClassId = ClassOfDataQuery(pstReq);
    // A session is given the records of its own system only. What is no record is answered by an application.
    if ((uiClassId >> 13 & 7) == PLT_KIND_DYNAMIC &&
        !MayQuery(pstSession->usSsnId, uiClassId, pstSession->uiVrId, pstLocal))
        return CFG_INFO_NOT_ALLOWED;
    if (pstReq->ucMsgType != CFG_CFGI_QUERY_DATA || DEP_IsClassWhite(WHITE_LIST_QUERY, uiClassId))
        return CFG_OK;
    Note("QueryOnLock", uiClassId);
    DEP_ClassWhiteBuildInfoCode(WHITE_LIST_QUERY, pstLocal);
    return CFG_INFO_NOT_ALLOWED;
}

uint32_t CFG_CreateQueryContext(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                CFG_WAIT_MSG_BUF **ppstContext, uint16_t *pusQueueID)
{
    if (!pstReq || !pstLocal || !ppstContext || !pusQueueID)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryContext");
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, pusQueueID))
        return Fail(uiRet, "GetWaitQueue");
    return Report(CFG_Insert2Queue(pstReq, pstLocal, *pusQueueID, CFG_QUERY_WAIT_MS, ppstContext), "Insert2Queue");
}

// --- Query data ------------------------------------------------------------------------------------

uint32_t CFG_QueryDataOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDataOrgReq");
    MIMLIB_VTRACE_OutCmfTransBeginFmt(FirstBlockType(pstMsg) == CFG_QUERY_BLOCK_SCRIPT ? "CliCheck" : "Query", pstMsg,
                                      pstLocal);
    MIMLIB_VTRACE_OutQueryInfoFmt(pstMsg, pstLocal);
    if (uint32_t uiRet = CFG_CheckQueryRight(pstMsg, pstLocal))
        return AnswerFirst(pstMsg, uiRet, "CheckQuery", pstLocal, ppstRsp);
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Exchange stExchange;
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &stExchange.usQueueId))
        return AnswerFirst(pstMsg, uiRet, "GetWaitQueue", pstLocal, ppstRsp);
    if (uint32_t uiRet =
            CFG_Insert2Queue(pstMsg, pstLocal, stExchange.usQueueId, CFG_QUERY_WAIT_MS, &stExchange.pstContext))
        return AnswerFirst(pstMsg, uiRet, "Insert2Queue", pstLocal, ppstRsp);
    const uint32_t uiEcm = CFG_ECMSLT_Select(usSessionId, CFG_CFGI_QUERY_DATA, pstLocal);
    uint32_t uiRet = SendFirst(pstMsg, uiEcm, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_QueryDataMidReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDataMidReq");
    GoOnAsSystem(pstMsg, pstLocal);
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Middle query message context not found.Ssn=%u,TranNum=%u.", usSessionId,
                 MsgTransNo(pstMsg));
        return Fail(uiRet, "GetMsgContext");
    }
    const uint32_t uiEcm = CFG_ECMSLT_SelectByTrans(usSessionId, MsgTransNo(pstMsg), CFG_CFGI_QUERY_DATA, pstLocal);
    if (uint32_t uiRet = CFG_AdjustMsgTimeout(stExchange.pstContext, CFG_QUERY_WAIT_MS, pstLocal))
        return Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp);
    uint32_t uiRet = CFG_MsgTransfer(pstLocal->ThisCid, uiEcm, pstMsg, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_QueryDataMidRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDataMidRsp");
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return Fail(uiRet, "GetMsgContext");
    if (uint32_t uiRet = CFG_AdjustMsgTimeout(stExchange.pstContext, CFG_QUERY_WAIT_MS, pstLocal))
        return Refuse(stExchange, uiRet, "AdjustMsg", pstLocal, ppstRsp);
    uint32_t uiRet = ToRequester(stExchange, pstMsg, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_QueryDataTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDataTerRsp");
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return Fail(uiRet, "GetMsgContext");
    if (uint32_t uiRet = ToRequester(stExchange, pstMsg, pstLocal))
        return Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp);
    stExchange.Delete(pstLocal);
    return CFG_OK;
}

// A request that names its domain needs nothing of the failed-over session: the system's own
// session asks for it, and the answers come back to that one.
uint32_t CFG_QueryDataOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDataOrgReq");
    if (FirstBlockType(pstMsg) != CFG_QUERY_BLOCK_DOMAIN ||
        MsgField<uint16_t>(pstMsg, FIRST_BLOCK + 2) < sizeof(DomainId))
        return AnswerFirst(pstMsg, CFG_ERR_DATAQUERY_ON_FAILOVER, "QueryOnFailOver", pstLocal, ppstRsp);
    if (uint32_t uiRet = CheckRightOnFailOver(pstMsg, pstLocal))
        return AnswerFirst(pstMsg, uiRet, "CheckQuery", pstLocal, ppstRsp);

    // It waits where the answers for that session are looked for.
    DomainId stDomain{};
    Exchange stExchange;
    if (uint32_t uiRet =
            DEP_SessionGetDomainIDBySessId(FAILED_OVER_SESSION, &stDomain.uiLrID, &stDomain.uiVrID, pstLocal))
        return AnswerFirst(pstMsg, uiRet, "GetDomainID", pstLocal, ppstRsp);
    if (uint32_t uiRet = CFG_CreateQueryContext(pstMsg, pstLocal, stDomain.uiLrID, stDomain.uiVrID,
                                                &stExchange.pstContext, &stExchange.usQueueId))
        return AnswerFirst(pstMsg, uiRet, "CreateQuery", pstLocal, ppstRsp);
    uint32_t uiTransNo = CFG_TRANS_NONE;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Refuse(stExchange, uiRet, "AllocMsgTrans", pstLocal, ppstRsp);
    stExchange.pstContext->usSessionId = CfgiHead(pstMsg)->usSessionId = FAILED_OVER_SESSION;
    stExchange.pstContext->uiTransNo = uiTransNo;
    pstMsg->uiTransNoBe = __builtin_bswap32(uiTransNo);
    const uint32_t uiEcm = CFG_ECMSLT_Select(FAILED_OVER_SESSION, CFG_CFGI_QUERY_DATA, pstLocal);
    uint32_t uiRet = SendFirst(pstMsg, uiEcm, pstLocal);
    return uiRet ? Refuse(stExchange, uiRet, "MsgTransfer", pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_QueryDataMidReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDataMidReq");
    return GoOnAsSystem(pstMsg, pstLocal) ? CFG_QueryDataMidReqOnNormal(pstMsg, pstLocal, ppstRsp)
                                          : RefuseOnFailOver(pstMsg, CFG_ERR_DATAQUERY_ON_FAILOVER, pstLocal, ppstRsp);
}

uint32_t CFG_QueryDataMidRspOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return RefuseOnFailOver(pstMsg, CFG_ERR_QUERYDATA_RSP_ON_FAILOVER, pstLocal, ppstRsp);
}

// --- Reference queries: everybody may ask, and a repeated request does not wait twice ----------------

uint32_t CFG_RefQueryOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "RefQueryOrgReq");
    MIMLIB_VTRACE_OutCmfTransBeginFmt("Query", pstMsg, pstLocal);
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const uint32_t uiTransNo = MsgTransNo(pstMsg);
    Exchange stExchange;
    auto Start = [&]() -> uint32_t {
        if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &stExchange.usQueueId))
            return uiRet;
        uint32_t uiRet =
            CFG_GetMsgContext(stExchange.usQueueId, usSessionId, uiTransNo, pstLocal, &stExchange.pstContext);
        if (uiRet == CFG_OK)
            uiRet = CFG_AdjustMsgTimeout(stExchange.pstContext, CFG_QUERY_WAIT_MS, pstLocal);
        else
            uiRet = CFG_Insert2Queue(pstMsg, pstLocal, stExchange.usQueueId, CFG_QUERY_WAIT_MS, &stExchange.pstContext);
        if (uiRet)
            return uiRet;
        return SendFirst(pstMsg, CFG_ECMSLT_SelectByTrans(usSessionId, uiTransNo, CFG_CFGI_REF_QUERY, pstLocal),
                         pstLocal);
    };
    uint32_t uiRet = Start();
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_CreateQueryDataRsp(pstMsg, uiRet, pstLocal, ppstRsp);
    if (stExchange.pstContext)
        stExchange.Delete(pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "msg transfer wrong sess %d trans 0x%x ret 0x%x", usSessionId, uiTransNo, uiRet);
    return uiRet;
}

uint32_t CFG_RefQueryTerRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "RefQueryTerRsp");
    Exchange stExchange;
    if (uint32_t uiRet = Find(pstMsg, stExchange, pstLocal))
        return Fail(uiRet, "GetMsgContext");
    if (uint32_t uiRet = ToRequester(stExchange, pstMsg, pstLocal))
        return Refuse(stExchange, uiRet, "transfer-failed", pstLocal, ppstRsp);
    if (!(CfgiHead(pstMsg)->usTransType & message::MoreFragments))
        stExchange.Delete(pstLocal);
    return CFG_OK;
}

extern "C" {
#define SAME_AS(szHandler) __attribute__((alias(szHandler)))
CFG_MSG_FN CFG_QueryDataTerRspOnFailOver SAME_AS("CFG_QueryDataMidRspOnFailOver");
CFG_MSG_FN CFG_RefQueryMidReqOnNormal SAME_AS("CFG_QueryDataMidReqOnNormal");
CFG_MSG_FN CFG_RefQueryMidRspOnNormal SAME_AS("CFG_QueryDataMidRspOnNormal");
CFG_MSG_FN CFG_RefQueryOrgReqOnFailOver SAME_AS("CFG_QueryDataOrgReqOnFailOver");
CFG_MSG_FN CFG_RefQueryMidReqOnFailOver SAME_AS("CFG_QueryDataMidReqOnFailOver");
CFG_MSG_FN CFG_RefQueryMidRspOnFailOver SAME_AS("CFG_QueryDataMidRspOnFailOver");
CFG_MSG_FN CFG_RefQueryTerRspOnFailOver SAME_AS("CFG_QueryDataMidRspOnFailOver");
#undef SAME_AS
} // extern "C"

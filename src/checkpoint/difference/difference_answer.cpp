#include "checkpoint/difference/difference_query.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "session/session.h"

namespace
{

constexpr char MAY_BE_INCOMPLETE[] = "The configuration difference result may be incomplete, please run "
                                     "\"display configuration commit changes last 1\" to check.\n";
constexpr uint16_t AGENT_COMMAND_LINE = 0;

uint32_t AddRecord(DMS_MSG *pstRsp, const void *pvRec, uint32_t uiLen)
{
    uint32_t uiRet = CMF_AddRec(pstRsp, pvRec, uiLen, CFG_CLASS_CFG_DIFF);
    return uiRet > PLT_QUERY_LAST_THAT_FITS ? Fail(uiRet, "CMF_AddRec") : CFG_OK;
}

// The texts of an answer of the DBMS component, behind its result.
uint32_t AddTexts(const DMS_MSG *pstDbmsRsp, DMS_MSG *pstRsp)
{
    for (uint16_t i = 1; i < CfgiHead(pstDbmsRsp)->usBlockNum; ++i) {
        CFG_CFGI_BLOCK *pstBlock = nullptr;
        if (uint32_t uiRet = CFG_GetBlockHeader(pstDbmsRsp, i, &pstBlock))
            return Fail(uiRet, "GetBlockHeader");
        if (!pstBlock)
            return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "GetBlockHeader");
        if (pstBlock->usLen == 0)
            continue;
        if (uint32_t uiRet = AddRecord(pstRsp, pstBlock + 1, pstBlock->usLen))
            return uiRet;
    }
    return CFG_OK;
}

// The last answer; the query is over.
uint32_t End(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiStatus, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_CreateQueryCfgDiffRspMsg(pstContext, nullptr, 0, uiStatus, ppstRsp, pstLocal);
    CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
    return uiRet;
}

} // namespace

uint32_t CFG_CreateQueryCfgDiffRspMsg(CFG_WAIT_MSG_BUF *pstContext, const void *pvRec, uint32_t uiLen,
                                      uint32_t uiStatus, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    *ppstRsp = nullptr;
    if (!pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateDiffMsg");
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstContext->pMsg, pstLocal->ThisCid, CFG_MSGTRANS_TYPE_TER_RSP, &pstRsp))
        return Fail(uiRet, "CreateOneMsgEx");
    Msg rsp(pstRsp);
    if (uint32_t uiRet = CMF_AddQueryRec(pstRsp, uiStatus))
        return Fail(uiRet, "AddQueryRec");
    if (pvRec)
        if (uint32_t uiRet = AddRecord(pstRsp, pvRec, uiLen))
            return uiRet;
    *ppstRsp = rsp.release();
    return CFG_OK;
}

// ---- Signs of life ---------------------------------------------------------------------------------

uint32_t CFG_startMidRspTimerToEcm(CFG_WAIT_MSG_BUF *pstContext, CFG_CFG_DIFF_CURSOR *pstCursor,
                                   CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstCursor->stKeepAliveTimer;
    stTimer.stPara.uiEvt = CFG_TIMER_QUERY_ECM;
    stTimer.stPara.ullOwner = TimerOwnerOf(pstContext);
    return Report(CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, CFG_DIFF_KEEP_ALIVE_MS, &stTimer.stPara, 0,
                                    0, CFG_TIMER_LOOP, pstLocal),
                  "RelTimer");
}

uint32_t CFG_QueryEcmTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstContext = pstPara ? TimerOwner<CFG_WAIT_MSG_BUF>(pstPara) : nullptr;
    if (!pstContext)
        return Fail(CFG_ERR_PARA_INVALID, "QueryEcm");
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateQueryCfgDiffRspMsg(pstContext, nullptr, 0, PLT_QUERY_MORE, &pstRsp, pstLocal))
        return Fail(uiRet, "CreateDiffMsg");
    Msg rsp(pstRsp);
    if (uint32_t uiRet = CMF_AddOptionData(pstRsp, &CFG_TRANS_NONE, sizeof(CFG_TRANS_NONE))) {
        Fail(uiRet, "AddOption"); // without it the agent would ask for a page
        return CFG_OK;
    }
    const uint32_t uiReceiver = CFG_CommMsgRecvIdGet(pstRsp);
    Report(CFG_SendAppcfgiMsg(uiReceiver, rsp.release(), pstLocal), "SendAppcfgi");
    Note("QueryCFGSendECMTimeout");
    return CFG_OK;
}

// ---- Answers of the DBMS component -----------------------------------------------------------------

uint32_t CFG_GetDiffRspOnNormal(DMS_MSG *pstDbmsRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstDbmsRsp || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DiffRsp");
    DMS_MSG *pstRsp = nullptr;
    uint32_t uiRet = CFG_GetDiffRspProForQuery(pstDbmsRsp, pstLocal, &pstRsp);
    if (uiRet)
        Fail(uiRet, "DiffRspPro");
    if (!pstRsp)
        return uiRet;
    const uint32_t uiReceiver = CFG_CommMsgRecvIdGet(pstRsp);
    uint32_t uiSent = CFG_SendAppcfgiMsg(uiReceiver, pstRsp, pstLocal);
    return uiSent ? Fail(uiSent, "SendAppcfgi") : uiRet;
}

uint32_t CFG_GetDiffRspProForQuery(DMS_MSG *pstDbmsRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstDbmsRsp)->usSessionId;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = FindDiffQuery(usSessionId, MsgTransNo(pstDbmsRsp), &pstContext, pstLocal))
        return uiRet;
    if (uint32_t uiResult = CFG_GetMessageResult(pstDbmsRsp)) {
        Fail(uiResult, "SessionID");
        End(pstContext, uiResult, ppstRsp, pstLocal);
        return CFG_OK;
    }
    if (CfgiHead(pstDbmsRsp)->usBlockNum == 0) {
        End(pstContext, CFG_ERR_CONSTRUCTMSG_INVALID, ppstRsp, pstLocal);
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "CFG_GetBlockNum");
    }

    CFG_CFG_DIFF_CURSOR &stCursor = *DiffCursorOf(pstContext);
    const uint8_t ucPhase = CfgiPhase(pstDbmsRsp);
    const bool bMore = stCursor.uiCurPairIdx < stCursor.uiPairNum || ucPhase == CFG_MSGTRANS_TYPE_MID_RSP;
    if (bMore) {
        if (ucPhase == CFG_MSGTRANS_TYPE_TER_RSP)
            stCursor.uiHeadDue = 1;
        CFG_DEBUG("CFG_GetDiffRspProForQuery will restart a timer");
        Report(CFG_AdjustMsgTimeout(pstContext, CFG_DIFF_WAIT_MS, pstLocal), "AdjustMsg");
    }
    uint32_t uiRet =
        CFG_MakeQueryCfgDiffRsp(pstContext, pstDbmsRsp, bMore ? PLT_QUERY_MORE : PLT_QUERY_COMPLETE, ppstRsp, pstLocal);
    if (uiRet == CFG_OK && bMore) {
        stCursor.ucQueryState = ucPhase;
        uiRet = CMF_AddOptionData(*ppstRsp, &pstContext->uiTransNo, sizeof(pstContext->uiTransNo));
        if (uiRet == CFG_OK)
            return CFG_OK;
        Fail(uiRet, "AddOption");
        *ppstRsp = CMF_FreeMsgRtnPtr(*ppstRsp);
    }
    if (uiRet) { // nobody waits for a page that never comes
        End(pstContext, uiRet, ppstRsp, pstLocal);
        return uiRet;
    }
    return CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
}

uint32_t CFG_MakeQueryCfgDiffRsp(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstDbmsRsp, uint32_t uiStatus,
                                 DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFG_DIFF_CURSOR *pstCursor = DiffCursorOf(pstContext);
    if (!pstCursor)
        return Fail(CFG_ERR_PARA_NULLPTR, "CfgDiffCursor");
    Block<uint8_t> head(pstCursor->pucHeadText);
    pstCursor->pucHeadText = nullptr;
    if (uint32_t uiRet = CFG_CreateQueryCfgDiffRspMsg(pstContext, nullptr, 0, uiStatus, ppstRsp, pstLocal))
        return Fail(uiRet, "CreateDiffMsg");
    CFG_AddOnePhCInfo2DiffRsp(pstContext, ppstRsp, pstLocal);
    uint32_t uiRet = head ? AddRecord(*ppstRsp, head.get(), sizeof(CFG_DIFF_REC)) : CFG_OK;
    if (uiRet == CFG_OK)
        uiRet = AddTexts(pstDbmsRsp, *ppstRsp);
    if (uiRet)
        *ppstRsp = CMF_FreeMsgRtnPtr(*ppstRsp);
    return uiRet;
}

uint32_t CFG_AddOnePhCInfo2DiffRsp(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t &ucWarning = pstLocal->stCheckpoint.ucOnePhaseWarning;
    if (ucWarning != 1)
        return CFG_OK;
    ucWarning = 0;
    if (!CFG_IsExistOnePhaseCommit(pstContext->uiLrId, pstContext->uiVrId, pstLocal)) {
        CFG_DEBUG("There is no one phase commit.");
        return CFG_OK;
    }
    uint16_t usAgentType = 0;
    if (uint32_t uiRet = CFG_GetAgentTypeBySessionID(pstContext->usSessionId, &usAgentType, pstLocal))
        return Fail(uiRet, "GetAgentType");
    if (usAgentType != AGENT_COMMAND_LINE) {
        Note("AgentNotCli", usAgentType);
        return CFG_OK;
    }
    Block<CFG_DIFF_REC> rec(NewBlock<CFG_DIFF_REC>(pstLocal));
    if (!rec)
        return Fail(CFG_ERR_MALLOC_FAILED, "pucRec");
    memcpy(rec->szText, MAY_BE_INCOMPLETE, sizeof(MAY_BE_INCOMPLETE));
    return AddRecord(*ppstRsp, rec.get(), sizeof(*rec));
}

uint32_t CFG_GetCfgDiffFromDiffRspMsg(DMS_MSG *pstRsp, const char **pszText, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRsp || !pszText || !puiLen || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    *pszText = nullptr;
    *puiLen = 0;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (uint32_t uiRet = CFG_GetBlockHeader(pstRsp, 1, &pstBlock))
        return Fail(uiRet, "GetBlockHeader");
    if (!pstBlock || pstBlock->usLen == 0)
        return CFG_OK; // no difference
    const auto *pstRec = reinterpret_cast<const CFG_DIFF_REC *>(pstBlock + 1);
    if (pstBlock->usLen < offsetof(CFG_DIFF_REC, aucMore) || pstRec->uiTextLen > sizeof(pstRec->szText))
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "DiffText");
    *pszText = pstRec->szText;
    *puiLen = pstRec->uiTextLen;
    return CFG_OK;
}

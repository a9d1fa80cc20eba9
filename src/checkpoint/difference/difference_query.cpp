#include "checkpoint/difference/difference_query.h"

#include "checkpoint/difference/difference_request.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "query/condition.h"

namespace
{

constexpr uint32_t DBMS_READY = CFG_PARTNER_DATA_READY;

// The condition of a field, or false. One that cannot be read counts as absent.
bool FindCond(const CMF_ATOM *pstConds, uint32_t uiNum, uint8_t ucField, uint32_t *puiValue)
{
    for (uint32_t i = 0; i < uiNum; ++i) {
        QueryCondition condition{};
        if (ReadCondition(pstConds, i, condition))
            return false;
        if (condition.ucField != ucField)
            continue;
        condition.Take(*puiValue);
        return true;
    }
    return false;
}

// The number that goes along with the pages of an answer; false when there is none.
bool TransNoOf(const DMS_MSG *pstReq, uint32_t *puiTransNo)
{
    void *pvOption = nullptr;
    if (CMF_GetOptionSize(pstReq) < sizeof(*puiTransNo) || CMF_GetOptionData(pstReq, &pvOption) || !pvOption)
        return false;
    memcpy(puiTransNo, pvOption, sizeof(*puiTransNo));
    return true;
}

uint32_t Delete(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
}

void Cancel(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SendCancelQueryCfgDiff(pstContext, pstLocal);
    Delete(pstContext, pstLocal);
}

// An agent that has last heard a sign of life knows no number: all queries of its session end.
uint32_t CancelQuery(const DMS_MSG *pstReq, uint16_t usSessionId, uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stCheckpoint.ucOnePhaseWarning = 0;
    CFG_DEBUG("receive ecm cancel query configuration diff.\r\n");
    uint32_t uiTransNo = CFG_TRANS_NONE;
    if (!TransNoOf(pstReq, &uiTransNo))
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "GetOptionData");
    if (uiTransNo == CFG_TRANS_NONE) {
        CFG_DEBUG("receive ecm cancel query but transid invalid.\r\n");
        for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
            if (stContext.usSessionId == usSessionId && DiffCursorOf(&stContext))
                Cancel(&stContext, pstLocal);
        return CFG_OK;
    }
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = FindDiffQuery(usSessionId, uiTransNo, &pstContext, pstLocal))
        return uiRet;
    Cancel(pstContext, pstLocal);
    return CFG_OK;
}

uint32_t BeginQuery(DMS_MSG *pstReq, const CMF_ATOM *pstConds, uint16_t usQueueId, CFG_WAIT_MSG_BUF **ppstContext,
                    DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = CFG_TRANS_NONE;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    pstLocal->stCheckpoint.ucOnePhaseWarning = 0;
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, CFG_DIFF_WAIT_MS, 0, ppstContext))
        return Fail(uiRet, "InsertAppMsg");
    (*ppstContext)->uiTransNo = uiTransNo;
    if (pstLocal->DbmsState != DBMS_READY)
        return Fail(CFG_ERR_RESERVEDD, "DbmsState");
    return CFG_FirstQueryCfgDiffProcPrepare(*ppstContext, pstConds, ppstMsg, pstLocal);
}

uint32_t ContinueQuery(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_QueryCfgDiffProc will restart a timer");
    Report(CFG_AdjustMsgTimeout(pstContext, CFG_DIFF_WAIT_MS, pstLocal), "AdjustMsg");
    return CFG_MidQueryCfgDiffProc(pstContext, ppstMsg, pstLocal);
}

// A request goes to the DBMS component; an answer is the last one, and the handler's.
uint32_t PassOn(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstMsg, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return CFG_OK;
    if (CFG_CommMsgSubIntfGet(pstMsg) == CFG_SUBINTF_CFG) {
        return Report(CFG_MsgSend(CFG_CommMsgRecvIdGet(pstMsg), pstMsg, pstLocal), "MsgSend");
    }
    *ppstRsp = pstMsg;
    return Delete(pstContext, pstLocal);
}

uint32_t EndWithFailure(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_CreateQueryCfgDiffRspMsg(pstContext, nullptr, 0, uiResult, ppstRsp, pstLocal), "CreateQuery");
    Delete(pstContext, pstLocal);
    return uiResult;
}

// ---- Headers ---------------------------------------------------------------------------------------

// Who made the newer checkpoint of the pair, and when.
void WriteHead(const CFG_WAIT_MSG_BUF &stContext, const CFG_CFG_DIFF_CURSOR &stCursor, CFG_DIFF_REC &stRec,
               CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiCommitId = stCursor.astCkpPair[stCursor.uiCurPairIdx].uiRightCommitId;
    CFG_CKP_INFO *pstCkp = nullptr;
    if (CFG_GetCkpListByCommitID(stContext.usSessionId, uiCommitId, &pstCkp, pstLocal))
        return;
    char *szTime = nullptr;
    CFG_GetCommitTimeString(&szTime, &pstCkp->stRec.stTime, pstLocal);
    snprintf(stRec.szText, sizeof(stRec.szText), "%sCommit changes of commitId %u %s by %.254s\n",
             stCursor.uiCurPairIdx ? "\n" : "", uiCommitId + CFG_CKP_SHOWN_BASE_NUM, szTime ? szTime : "",
             pstCkp->stRec.UserName);
    SYS_DataTypeFree(szTime);
}

// Everything older than the base is gone. Numbers that begin anew stand below a base of before.
bool IsOlderThanBase(uint32_t uiCommitId, uint32_t uiBaseId)
{
    constexpr uint32_t LAST_NUMBERS = 81;
    return uiCommitId <= uiBaseId && uiBaseId <= UINT32_MAX - LAST_NUMBERS;
}

// A page without text makes the agent ask for the next one.
uint32_t SendEmptyPage(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_DIFF_REC> rec(NewBlock<CFG_DIFF_REC>(pstLocal));
    if (!rec)
        return Fail(CFG_ERR_MALLOC_FAILED, "pucRec");
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet =
            CFG_CreateQueryCfgDiffRspMsg(pstContext, rec.get(), sizeof(*rec), PLT_QUERY_MORE, &pstRsp, pstLocal))
        return Fail(uiRet, "CreateDiffMsg");
    Msg rsp(pstRsp);
    if (uint32_t uiRet = CMF_AddOptionData(pstRsp, &pstContext->uiTransNo, sizeof(pstContext->uiTransNo)))
        return Fail(uiRet, "AddOption");
    const uint32_t uiReceiver = CFG_CommMsgRecvIdGet(pstRsp);
    return Report(CFG_SendAppcfgiMsg(uiReceiver, rsp.release(), pstLocal), "SendAppcfgi");
}

} // namespace

CFG_CFG_DIFF_CURSOR *DiffCursorOf(const CFG_WAIT_MSG_BUF *pstContext)
{
    return DataOf<CFG_CFG_DIFF_CURSOR>(pstContext, CFG_FreeCfgDiffCursor);
}

uint32_t FindDiffQuery(uint16_t usSessionId, uint32_t uiTransNo, CFG_WAIT_MSG_BUF **ppstContext,
                       CFG_LOCAL_DATA *pstLocal)
{
    *ppstContext = CFG_GetAppMsgContext(usSessionId, uiTransNo, pstLocal);
    return DiffCursorOf(*ppstContext) ? CFG_OK : Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "CfgDiffCursor");
}

uint32_t CFG_QueryCfgDiffProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryCfgDiff");
    CMF_ATOM *pstConds = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstConds))
        return Fail(uiRet, "GetNextAtom");
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    if (CMF_IsCancelReq(pstReq))
        return CancelQuery(pstReq, usSessionId, usQueueId, pstLocal);

    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    DMS_MSG *pstMsg = nullptr;
    uint32_t uiRet = CFG_OK, uiTransNo = CFG_TRANS_NONE;
    if (TransNoOf(pstReq, &uiTransNo)) {
        if (uiTransNo == CFG_TRANS_NONE) {
            CFG_DEBUG("receive ecm query mid req, no need deal with it\r\n");
            return CFG_OK;
        }
        if (uint32_t uiFound = FindDiffQuery(usSessionId, uiTransNo, &pstContext, pstLocal))
            return uiFound;
        uiRet = ContinueQuery(pstContext, &pstMsg, pstLocal);
    } else {
        uiRet = BeginQuery(pstReq, pstConds, usQueueId, &pstContext, &pstMsg, pstLocal);
        if (!pstContext)
            return uiRet;
    }
    if (uiRet == CFG_OK)
        uiRet = PassOn(pstContext, pstMsg, ppstRsp, pstLocal);
    return uiRet && !*ppstRsp ? EndWithFailure(pstContext, uiRet, ppstRsp, pstLocal) : uiRet;
}

uint32_t CFG_FirstQueryCfgDiffProcPrepare(CFG_WAIT_MSG_BUF *pstContext, const CMF_ATOM *pstConds, DMS_MSG **ppstReq,
                                          CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCursor = NewBlock<CFG_CFG_DIFF_CURSOR>(pstLocal);
    if (!pstCursor)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCursor");
    pstContext->pUserData = pstCursor;
    pstContext->pfnDestroy = CFG_FreeCfgDiffCursor;
    if (uint32_t uiRet = CFG_FirstQueryCfgDiffProc(pstContext, pstCursor, pstConds, ppstReq, pstLocal))
        return Fail(uiRet, "FirstQuery");
    uint32_t uiRet = CFG_startMidRspTimerToEcm(pstContext, pstCursor, pstLocal);
    if (uiRet) {
        DMS_MsgFree(*ppstReq);
        *ppstReq = nullptr;
        Fail(uiRet, "startMidRsp");
    }
    return uiRet;
}

uint32_t CFG_FirstQueryCfgDiffProc(CFG_WAIT_MSG_BUF *pstContext, CFG_CFG_DIFF_CURSOR *pstCursor,
                                   const CMF_ATOM *pstConds, DMS_MSG **ppstReq, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t MAX_CONDS = 3;
    uint8_t ucNum = 0;
    if (uint32_t uiRet = CMF_GetCondNum(pstConds, &ucNum))
        return Fail(uiRet, "GetCondNum");
    const bool bTag = CFG_IfDiffWithTag(pstConds, ucNum, pstLocal) == 0;
    const uint32_t uiLatestNum = CFG_IfDiffWithLatestNumFlag(pstConds, ucNum, pstLocal);
    const auto ucUsable = static_cast<uint8_t>(ucNum - bTag - CFG_IfDiffReqMsgWithFlagCond(pstConds, ucNum, pstLocal));
    if (ucUsable > MAX_CONDS)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "GetCondNum");
    if (ucUsable == 0 || uiLatestNum) {
        pstCursor->uiDiffKind = CFG_DIFF_CKP_PAIRS;
        if (uint32_t uiRet = CFG_GetCfgDiffCursorByAllCkp(pstContext->uiVrId, pstCursor, uiLatestNum, pstLocal))
            return Fail(uiRet, "GetCfgDiff");
        return Report(CFG_FirstQueryCfgDiffNoMergeByAllCkp(pstContext, pstCursor, pstLocal), "FirstQuery");
    }

    constexpr CFG_DIFF_KIND BY_NUM[] = {CFG_DIFF_CKP_PAIRS, CFG_DIFF_FILES, CFG_DIFF_FILES_AS_GIVEN};
    pstCursor->uiDiffKind = BY_NUM[ucUsable - 1];
    if (ucUsable == 1) {
        uint16_t usType = 0;
        if (uint32_t uiRet = CMF_GetCondType(pstConds, 0, &usType))
            return Fail(uiRet, "GetCondType");
        if (usType != 0)
            return Fail(CFG_ERR_BASE, "TABLEFIELD");
    }
    if (uint32_t uiRet = CFG_GetCfgDiffCursorByCond(pstConds, ucNum, pstCursor, pstContext->usSessionId, pstLocal))
        return Fail(uiRet, "GetCfgDiffCursor");
    if (pstCursor->uiPairNum && pstCursor->uiDiffKind != CFG_DIFF_CKP_PAIRS) // nobody would count them off
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "uiDiffKind");
    const uint32_t uiLabelFlag = ucUsable == MAX_CONDS ? 0 : CFG_GetLabelFlag(pstConds, ucNum, pstLocal);
    CFG_CorrectDiffCursor(pstCursor, pstLocal);
    return Report(CFG_CreateQueryCfgDiffReqMsg(pstContext->usSessionId, pstCursor, pstContext->uiTransNo, uiLabelFlag,
                                               pstLocal, ppstReq),
                  "CreateQuery");
}

uint32_t CFG_MidQueryCfgDiffProc(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t WITHOUT_TAGS = 1;
    CFG_CFG_DIFF_CURSOR *pstCursor = DiffCursorOf(pstContext);
    if (!pstCursor)
        return Fail(CFG_ERR_PARA_NULLPTR, "CfgDiffCursor");
    if (pstCursor->ucQueryState == CFG_DIFF_MORE)
        return CFG_CreateQueryCfgDiffMidReqMsg(pstContext, pstLocal, ppstMsg);
    if (pstCursor->ucQueryState != CFG_DIFF_PAIR_DONE)
        return Fail(CFG_ERR_BASE, "CfgDiffCursor");
    if (pstCursor->uiCurPairIdx >= pstCursor->uiPairNum)
        return CFG_CreateQueryCfgDiffRspMsg(pstContext, nullptr, 0, PLT_QUERY_COMPLETE, ppstMsg, pstLocal);
    if (pstCursor->uiNoMerge && pstCursor->uiHeadDue)
        return CFG_FirstQueryCfgDiffNoMergeByAllCkp(pstContext, pstCursor, pstLocal);
    return CFG_CreateQueryCfgDiffReqMsg(pstContext->usSessionId, pstCursor, pstContext->uiTransNo, WITHOUT_TAGS,
                                        pstLocal, ppstMsg);
}

uint32_t CFG_FirstQueryCfgDiffNoMergeByAllCkp(CFG_WAIT_MSG_BUF *pstContext, CFG_CFG_DIFF_CURSOR *pstCursor,
                                              CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CKP_INFO *pstBase = CFG_GetBaseCkp(pstContext->uiVrId, pstLocal);
    if (!pstBase)
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "GetBaseCkp");
    if (pstCursor->uiCurPairIdx >= CFG_DIFF_PAIR_NUM)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "uiCurPairIdx");
    if (IsOlderThanBase(pstCursor->astCkpPair[pstCursor->uiCurPairIdx].uiRightCommitId, pstBase->stRec.uiCommitId))
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "LittlerThenBase");
    Block<CFG_DIFF_REC> head(NewBlock<CFG_DIFF_REC>(pstLocal));
    if (!head)
        return Fail(CFG_ERR_MALLOC_FAILED, "pucHeadText");
    WriteHead(*pstContext, *pstCursor, *head, pstLocal);
    if (uint32_t uiRet = SendEmptyPage(pstContext, pstLocal))
        return uiRet;
    FreeBlock(pstCursor->pucHeadText);
    pstCursor->pucHeadText = reinterpret_cast<uint8_t *>(head.release());
    pstCursor->ucQueryState = CFG_DIFF_PAIR_DONE;
    pstCursor->uiHeadDue = 0;
    return CFG_OK;
}

void CFG_FreeCfgDiffCursor(void *pvCursor, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCursor = static_cast<CFG_CFG_DIFF_CURSOR *>(pvCursor);
    if (!pstCursor)
        return void(Fail(CFG_ERR_PARA_NULLPTR, "CfgDiffCursor"));
    if (pstCursor->ucUnzipDirFlag)
        Report(CMF_DeleteDir(pstCursor->acUnzipDir), "DeleteDir");
    CFG_DEBUG("CFG_FreeCfgDiffCursor will stop a timer");
    CFG_TIMER &stTimer = pstCursor->stKeepAliveTimer;
    CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    FreeBlock(pstCursor->pucHeadText);
    FreeBlock(pstCursor);
}

// ---- What else the conditions say ------------------------------------------------------------------

uint32_t CFG_IfDiffWithTag(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_LOCAL_DATA *)
{
    uint32_t uiValue = 0;
    return !FindCond(pstConds, uiNum, CFG_DIFF_COND_TAG, &uiValue);
}

uint32_t CFG_IfDiffReqMsgWithFlagCond(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_LOCAL_DATA *)
{
    uint32_t uiValue = 0;
    return FindCond(pstConds, uiNum, CFG_DIFF_COND_REVERSE, &uiValue);
}

uint32_t CFG_IfDiffWithLatestNumFlag(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_LOCAL_DATA *)
{
    uint32_t uiLatestNum = 0;
    FindCond(pstConds, uiNum, CFG_DIFF_COND_LATEST_NUM, &uiLatestNum);
    return uiLatestNum;
}

uint32_t CFG_GetLabelFlag(const CMF_ATOM *pstConds, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IfDiffWithTag(pstConds, uiNum, pstLocal);
}

/*
 * Answers a tool's request for the differences of a configuration point, page by page, or cancels
 * such a query. A first request carries no option data; it makes a diff handle and is put into a
 * queue, where its context keeps the handle between pages. Each later request names the query by
 * its transaction number and starts the waiting time anew. The query ends with the last page, on a
 * failure while a page is read, or by a cancel. Most failures travel as the return code inside the
 * answer, not as the result of the entry function.
 */
#include "debug/query/point_query.h"

#include <algorithm>

#include "debug/query/tool_answer.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "query/condition.h"

namespace
{

constexpr uint32_t WAIT_MS = 960000; // from one answer to the next request
// Room for what the CMF_DBDiff functions keep between the pages.
constexpr uint32_t HANDLE_SIZE = 48;
constexpr uint32_t DIFF_CHANGED = 1; // its data are those before and those after
// The field number of the first condition chooses what is done: end the running query, or read a
// page.
constexpr uint8_t COND_CANCEL = 1, COND_POINT = 5;

// The request that keeps the query alive, and where it waits.
struct RunningQuery {
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;

    void End(CFG_LOCAL_DATA *pstLocal) const { CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal); }
};

// The queue follows from the domain of the session, so all pages of a session's query look in the
// same one.
uint32_t FindQueue(const DMS_MSG *pstReq, uint16_t &usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLsId = 0, uiVsId = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLsId, &uiVsId, pstLocal))
        return Fail(uiRet, "GetDomainID");
    return Report(CFG_GetAppQueueID(uiLsId, uiVsId, pstLocal, &usQueueId), "GetAppQueueID");
}

uint32_t ContinueQuery(const DMS_MSG *pstReq, RunningQuery &query, CFG_LOCAL_DATA *pstLocal)
{
    void *pvOption = nullptr;
    uint32_t uiTransNo = 0;
    // The option has to be exactly the four bytes of the transaction number. It is copied out
    // because the data need not be aligned.
    if (CMF_GetOptionSize(pstReq) != sizeof(uiTransNo) || CMF_GetOptionData(pstReq, &pvOption) || !pvOption)
        return Fail(CFG_ERR_PARA_INVALID, "OptionData");
    memcpy(&uiTransNo, pvOption, sizeof(uiTransNo));
    if (uint32_t uiRet =
            CFG_GetMsgContext(query.usQueueId, CMF_GetSessionID(pstReq), uiTransNo, pstLocal, &query.pstContext))
        return Fail(uiRet, "GetMsgContext");
    if (query.pstContext->pfnDestroy != CFG_FreeQueryConfigPointHandle) // another request of the session
        return Fail(CFG_ERR_PARA_INVALID, "OptionData");
    CFG_DEBUG("CFG_QueryConfigPointInfoProc will restart a timer");
    // If the time cannot be extended, the query is ended at once. The failures above leave the
    // context as it is, since it may not be this query's.
    if (uint32_t uiRet = CFG_AdjustMsgTimeout(query.pstContext, WAIT_MS, pstLocal)) {
        query.End(pstLocal);
        return Fail(uiRet, "AdjustMsgTimeout");
    }
    return CFG_OK;
}

// Everything that can fail comes before the context gets its handle. The request is queued last,
// so an earlier failure leaves nothing in the queue, and the Block frees the handle.
uint32_t BeginQuery(DMS_MSG *pstReq, RunningQuery &query, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usOtherQueue = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstOther = nullptr;
    // Finding a context is the bad case here: a query is running already, and a second one is
    // refused.
    if (CFG_GetAppMsgContextByClassId(pstReq, pstLocal, &usOtherQueue, &pstOther) == CFG_OK)
        return Fail(CFG_ERR_SYSTEM_BUSY, "PointQueryRuns");
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    Block<uint8_t> pucHandle(NewBlock<uint8_t>(pstLocal, HANDLE_SIZE));
    if (!pucHandle)
        return Fail(CFG_ERR_MALLOC_FAILED, "PointHandle");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, query.usQueueId, WAIT_MS, 0, &query.pstContext))
        return Fail(uiRet, "InsertAppMsg");
    // From here the context owns the handle, and pfnDestroy names the function that closes and
    // frees it. ContinueQuery also knows the query by that function.
    query.pstContext->pUserData = pucHandle.release();
    query.pstContext->pfnDestroy = CFG_FreeQueryConfigPointHandle;
    query.pstContext->uiTransNo = uiTransNo;
    return CFG_OK;
}

uint32_t AddRow(const MIM_DIFF_REC &stDiff, const uint8_t *pucData, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal,
                DMS_MSG *pstRsp)
{
    CFG_POINT_INFO_ROW stRow{};
    stRow.uiKind = stDiff.uiKind;
    // The full length is told even if the data are cut to 128 bytes or left out as a password.
    stRow.uiLen = uiLen;
    stRow.uiValue = stDiff.uiValue;
    if (!CFG_IsPassWordTypeByCid(stDiff.uiValue, pstLocal)) // else nobody may see what it holds
        memcpy(stRow.aucData, pucData, std::min<uint32_t>(uiLen, sizeof(stRow.aucData)));
    const uint32_t uiRet = CMF_AddRec(pstRsp, &stRow, sizeof(stRow), CFG_CLASS_POINT_INFO);
    // Codes up to PLT_QUERY_LAST_THAT_FITS count as success.
    return uiRet > PLT_QUERY_LAST_THAT_FITS ? Fail(uiRet, "AddRec") : CFG_OK;
}

uint32_t AddDifference(const MIM_DIFF_REC &stDiff, uint32_t &uiRowNum, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    // Four bytes of uiLength are not data, and a shorter length counts as no data. A changed
    // record with uiLength 24 has 20 bytes: one row with the first ten, the old data, and one with
    // the last ten, the new.
    const uint32_t uiData = stDiff.uiLength < 4 ? 0 : stDiff.uiLength - 4;
    const uint32_t uiParts = stDiff.uiKind == DIFF_CHANGED ? 2 : 1, uiLen = uiData / uiParts;
    for (uint32_t n = 0; n < uiParts; ++n, ++uiRowNum)
        if (uint32_t uiRet = AddRow(stDiff, stDiff.aucData + n * uiLen, uiLen, pstLocal, pstRsp))
            return uiRet;
    return CFG_OK;
}

uint32_t Answer(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    CMF_ATOM *pstAtom = nullptr;
    uint16_t usType = 0;
    if (uint32_t uiRet = QueryAtom(pstReq, pstAtom))
        return Fail(uiRet, "GetNextAtom");
    if (uint32_t uiRet = CMF_GetCondType(pstAtom, 0, &usType))
        return Fail(uiRet, "GetCondType");
    // The request is not carried out, but CFG_OK leaves the answer as it was made, without rows or
    // an error code.
    if (usType) {
        Fail(CFG_ERR_PARA_INVALID, "GetCondType");
        return CFG_OK;
    }
    QueryCondition condition{};
    if (uint32_t uiRet = ReadCondition(pstAtom, 0, condition))
        return uiRet;
    if (condition.ucField == COND_CANCEL)
        return CFG_QueryConfigPointInfoCancel(pstReq, pstLocal, pstRsp);
    if (condition.ucField == COND_POINT)
        return CFG_QueryConfigPointInfoProc(pstReq, condition.Number(), pstLocal, pstRsp);
    return Fail(CFG_ERR_PARA_INVALID, "QueryConfig");
}

} // namespace

uint32_t CFG_DBG_QueryConfigPointinfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryConfigPoint");
    *ppstRsp = nullptr;
    DMS_MSG *pstMade = nullptr;
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, CFG_CommMsgRecvIdGet(pstReq), CFG_MSGTRANS_TYPE_TER_RSP, &pstMade))
        return Fail(uiRet, "CreateOneMsgEx");
    Msg rsp(pstMade);
    // The answer goes back to the sender of the request.
    CFG_CommMsgRecvIdSet(rsp.get(), CFG_CommMsgSendIdGet(pstReq));
    // The query record goes in first and says that the query is complete; AskForMore is called
    // later if rows are left.
    if (uint32_t uiRet = CMF_AddQueryRec(rsp.get(), PLT_QUERY_COMPLETE))
        return Fail(uiRet, "AddQueryRec");
    // A failure still yields an answer, with the code in it, and the function returns CFG_OK.
    // *ppstRsp stays null only if the answer itself could not be made.
    if (uint32_t uiRet = Answer(pstReq, pstLocal, rsp.get())) {
        Fail(uiRet, "ConfigPointinfo");
        CMF_SetRetCode(rsp.get(), 0, uiRet);
    }
    *ppstRsp = rsp.release();
    return CFG_OK;
}

uint32_t CFG_QueryConfigPointInfoProc(DMS_MSG *pstReq, uint32_t uiPointId, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    RunningQuery query;
    if (uint32_t uiRet = FindQueue(pstReq, query.usQueueId, pstLocal))
        return uiRet;
    // Option data mark a request that goes on with a query; without them a new one begins.
    if (uint32_t uiRet =
            CMF_GetOptionSize(pstReq) ? ContinueQuery(pstReq, query, pstLocal) : BeginQuery(pstReq, query, pstLocal))
        return uiRet;
    uint32_t uiDone = 0;
    uint32_t uiRet = CFG_ExecQueryConfigPoint(query.pstContext->pUserData, uiPointId, &uiDone, pstLocal, pstRsp);
    if (!uiRet && !uiDone)
        uiRet = AskForMore(query.pstContext->uiTransNo, pstRsp);
    // Between pages the context has to stay, so it is removed only after the last page or a
    // failure. The transaction number is read before that.
    if (uiRet || uiDone)
        query.End(pstLocal);
    return uiRet;
}

// Needs no transaction number: a session's query is found by the class of the request.
uint32_t CFG_QueryConfigPointInfoCancel(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG *)
{
    RunningQuery query;
    if (uint32_t uiRet = CFG_GetAppMsgContextByClassId(pstReq, pstLocal, &query.usQueueId, &query.pstContext))
        return Fail(uiRet, "GetAppMsg");
    query.End(pstLocal);
    return CFG_OK;
}

// *puiDone is 1 from the start, so every early return ends the query; only a full page sets it to
// 0. If the rows end exactly with a full page, one more request is needed to learn that nothing is
// left.
uint32_t CFG_ExecQueryConfigPoint(void *pvDiff, uint32_t uiPointId, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                  DMS_MSG *pstRsp)
{
    *puiDone = 1;
    if (uint32_t uiRet = CMF_DBDiff_BeginQuery(uiPointId, pvDiff, pstLocal))
        return Fail(uiRet, "BeginQuery");
    for (uint32_t uiRowNum = 0; uiRowNum < CFG_POINT_INFO_ROW_NUM;) {
        MIM_DIFF_REC *pstNext = nullptr;
        const uint32_t uiRet = CMF_DBDiff_QueryNextRecord(pvDiff, &pstNext, pstLocal);
        if (uiRet == PLT_ERR_NOT_FOUND)
            return CFG_OK;
        if (uiRet)
            return Fail(uiRet, "QueryNextRecord");
        Block<MIM_DIFF_REC> pstDiff(pstNext);
        // A null record makes no row and does not count towards the page.
        if (!pstDiff)
            continue;
        if (uint32_t uiAdded = AddDifference(*pstDiff, uiRowNum, pstLocal, pstRsp))
            return uiAdded;
    }
    *puiDone = 0;
    return CFG_OK;
}

void CFG_FreeQueryConfigPointHandle(void *pvDiff, CFG_LOCAL_DATA *)
{
    if (!pvDiff)
        return;
    // The diff query is closed first, since its state lies in the block that is freed next.
    CMF_DBDiff_EndQuery(pvDiff);
    FreeBlock(pvDiff);
}

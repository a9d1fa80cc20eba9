#include "query/display/operation_display.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "file/inner_transaction.h"
#include "file/operation/backup_recover.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_row.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "query/answer.h"
#include "query/condition.h"
#include "query/display/file_listing.h"

namespace
{

constexpr uint8_t FIELD_INDEX = 1;

// A query for the row of an index: exactly that one, or the one behind it.
struct RowQuery {
    uint32_t uiIndex = 0;
    uint16_t usType = 0;
    bool IsExact() const { return usType == PLT_QUERY_EXACT; }
};

enum class Strict : bool { NO, YES };

uint32_t ReadRowQuery(const char *szWho, Strict enStrict, const DMS_MSG *pstReq, RowQuery &query)
{
    CMF_ATOM *pstAtom = nullptr;
    std::vector<QueryCondition> conditions;
    uint32_t uiRet = QueryAtom(pstReq, pstAtom);
    if (uiRet == CFG_OK)
        uiRet = ReadConditions(pstReq, conditions);
    if (uiRet) {
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
        return uiRet;
    }
    if (conditions.size() != 1) {
        CFG_DEBUG("QueryQvCmCfgOptRslt err(expect 1), ucCondNum = %u\r\n", static_cast<uint32_t>(conditions.size()));
        if (enStrict == Strict::YES || conditions.empty())
            return CFG_ERR_PARA_INVALID;
    }
    if (conditions[0].ucField != FIELD_INDEX) {
        CFG_DEBUG("%s err(expect fid = %u), TblFldCond = %u\r\n", szWho, FIELD_INDEX, conditions[0].ucField);
        return CFG_ERR_PARA_INVALID;
    }
    query.uiIndex = conditions[0].Number();
    query.usType = pstAtom->usOpCode; // the condition area begins with it
    return CFG_OK;
}

// Calls the display with the block of the requester's domain. It may find a row or none.
template <class T>
uint32_t Answer(uint32_t uiClassId, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp,
                uint32_t (*pfnFind)(CFG_QVCM_CB &, const DMS_MSG *, Block<T> &, CFG_LOCAL_DATA *))
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryQvcm");
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(uiLrID, uiVrID, pstLocal);
    Block<T> row;
    uint32_t uiResult = CFG_ERR_PARA_INVALID;
    if (pstQvcm)
        uiResult = pfnFind(*pstQvcm, pstReq, row, pstLocal);
    else
        CFG_DEBUG("CFG receive a GlobalOpt msg with Invalid Domain, LSId:%d, VSId:%d.\r\n", uiLrID, uiVrID);
    return uiResult ? AnswerNothing(pstReq, uiResult, uiClassId, pstLocal, ppstRsp)
                    : AnswerRecords(pstReq, uiClassId, row.get(), row ? 1 : 0, pstLocal, ppstRsp);
}

template <class T> uint32_t Copy(const T *pstFound, Block<T> &row, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstFound)
        return CFG_OK;
    row.reset(NewBlock<T>(pstLocal));
    if (!row)
        return Fail(CFG_ERR_MALLOC_FAILED, "QvcmRow");
    *row = *pstFound;
    return CFG_OK;
}

// Takes ":password" out of "scheme://user:password@host/file".
template <size_t N> void DropPassword(char (&acUrl)[N])
{
    const std::string_view url(acUrl, strnlen(acUrl, N));
    const size_t scheme = url.find("://"), colon = url.find(':', scheme + 1), at = url.rfind('@');
    if (scheme != url.npos && at != url.npos && colon < at)
        std::fill(std::copy(acUrl + at, acUrl + url.size(), acUrl + colon), acUrl + N, '\0');
}

uint32_t FindGlobal(CFG_QVCM_CB &stQvcm, const DMS_MSG *, Block<CFG_QVCM_GLOBAL_DISP_REC> &row,
                    CFG_LOCAL_DATA *pstLocal)
{
    const CFG_QVCM_GLOBAL_DISP_REC stRec{stQvcm.ucOption1, stQvcm.ucAgeTime, stQvcm.ucMaxResult};
    return Copy(&stRec, row, pstLocal);
}

uint32_t FindOperation(CFG_QVCM_CB &stQvcm, const DMS_MSG *pstReq, Block<CFG_QVCM_OPT_ENTRY> &row,
                       CFG_LOCAL_DATA *pstLocal)
{
    RowQuery query;
    if (uint32_t uiRet = ReadRowQuery("QueryQvCmCfgOptTbl", Strict::NO, pstReq, query))
        return uiRet;
    const auto iAsked = static_cast<int32_t>(query.uiIndex), iCurrent = static_cast<int32_t>(stQvcm.stEntry.Index);
    CFG_DEBUG("QueryQvCmCfgOptTbl Query Index = %d, Current Index = %d, QueryType = %d\r\n", iAsked, iCurrent,
              query.usType);
    if (query.IsExact() ? iAsked != iCurrent : iAsked >= iCurrent)
        return CFG_OK;
    const uint32_t uiRet = Copy(&stQvcm.stEntry, row, pstLocal);
    if (row) {
        memset_s(row->PassWd, sizeof(row->PassWd), 0, sizeof(row->PassWd));
        DropPassword(row->acUrl);
    }
    return uiRet;
}

uint32_t FindTransfer(CFG_QVCM_CB &stQvcm, const DMS_MSG *pstReq, Block<CFG_QVCM_TRANSFILE_REC> &row,
                      CFG_LOCAL_DATA *pstLocal)
{
    RowQuery query;
    if (uint32_t uiRet = ReadRowQuery("QueryQvCmCfgOptRslt", Strict::YES, pstReq, query))
        return uiRet;
    if (!query.IsExact())
        return CFG_OK;
    const uint32_t uiRet = Copy(CFG_QVCM_GetTransFileByTblIndex(&stQvcm, query.uiIndex, pstLocal), row, pstLocal);
    if (row) {
        memset_s(row->acPasswd, sizeof(row->acPasswd), 0, sizeof(row->acPasswd));
        DropPassword(row->acUrl);
    }
    return uiRet;
}

uint32_t FindResult(CFG_QVCM_CB &stQvcm, const DMS_MSG *pstReq, Block<CFG_QVCM_RSLT_REC> &row, CFG_LOCAL_DATA *pstLocal)
{
    RowQuery query;
    if (uint32_t uiRet = ReadRowQuery("QueryQvCmCfgOptRslt", Strict::YES, pstReq, query))
        return uiRet;
    return Copy((query.IsExact() ? CFG_QVCM_GetCfgOptRsltRecByTblIndex
                                 : CFG_QVCM_GetNextCfgOptRsltRecByTblIndex)(&stQvcm, query.uiIndex, pstLocal),
                row, pstLocal);
}

} // namespace

uint32_t CFG_QueryQvCmOptGlobal(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Answer(CFG_CLASS_QVCM_GLOBAL, pstReq, pstLocal, ppstRsp, FindGlobal);
}

uint32_t CFG_QueryQvCmCfgOptTbl(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Answer(CFG_CLASS_QVCM_OPT, pstReq, pstLocal, ppstRsp, FindOperation);
}

uint32_t CFG_QueryQvCmTransFile(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Answer(CFG_ACTION_TRANSFILE, pstReq, pstLocal, ppstRsp, FindTransfer);
}

uint32_t CFG_QueryQvCmCfgOptRslt(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return Answer(CFG_CLASS_QVCM_RESULT, pstReq, pstLocal, ppstRsp, FindResult);
}

// --- Backups to servers, and recovery from them -------------------------------------------------------

uint32_t CFG_GetBakRcovQueryCond(const DMS_MSG *pstReq, uint32_t *puiByIndex, uint32_t *puiByName, uint32_t *puiIndex,
                                 char *szName, CFG_LOCAL_DATA *)
{
    constexpr uint8_t FIELD_NAME = 7, EQUAL = 0;
    *puiByIndex = *puiByName = *puiIndex = 0;
    szName[0] = '\0';
    std::vector<QueryCondition> conditions;
    if (uint32_t uiRet = ReadConditions(pstReq, conditions))
        return uiRet;
    if (conditions.empty())
        return CFG_OK;
    if (conditions.size() > 1)
        return Fail(CFG_ERR_INVLID_QUERY_COND, "ucCondNum");
    const QueryCondition &condition = conditions[0];
    if (condition.ucCompare != EQUAL || (condition.ucField != FIELD_INDEX && condition.ucField != FIELD_NAME))
        return Fail(CFG_ERR_INVLID_QUERY_COND, "ucFieldCond");
    if (condition.ucField == FIELD_INDEX) {
        *puiByIndex = 1;
        *puiIndex = condition.Number();
        return CFG_OK;
    }
    *puiByName = 1;
    strncpy_s(szName, sizeof(CFG_BAKRCOV_DISP_REC::szFileName), condition.Text().c_str(),
              sizeof(CFG_BAKRCOV_DISP_REC::szFileName) - 1);
    return CFG_OK;
}

void CFG_SetBakRcovStateRec(const CFG_QVCM_RSLT_NODE *pstResult, CFG_BAKRCOV_DISP_REC *pstRec)
{
    constexpr uint32_t LAST_STEP = 7, UNITS_PER_SECOND = 100;
    const CFG_QVCM_RSLT_REC &stRslt = pstResult->stRslt;
    *pstRec = {};
    pstRec->uiIndex = stRslt.stResult.uiRowIndex;
    pstRec->uiState = CFG_BAKRCOVOPER_GetOperateState(stRslt.stResult.uiState);
    pstRec->uiPercent = stRslt.uiStep * 100 / LAST_STEP;
    pstRec->uiType = stRslt.stResult.uiType;
    pstRec->stTime = RecTime(pstResult->stCreateTime);
    pstRec->uiElapsed = stRslt.stResult.uiElapsed / UNITS_PER_SECOND;
    Report(CopyText(pstRec->szFileName, stRslt.szFileName), "strcpy_s");
    pstRec->uiWait = stRslt.uiWait;
}

uint32_t CFG_SetBakRcovStateRecord(const DLL_LIST *pstResultList, uint32_t uiByIndex, uint32_t uiByName,
                                   uint32_t uiIndex, const char *szName, uint32_t *puiNum, CFG_BAKRCOV_DISP_REC *pstRec)
{
    const uint32_t uiRoom = *puiNum;
    const bool bAll = !uiByIndex && !uiByName;
    *puiNum = 0;
    for (const CFG_QVCM_RSLT_NODE &stNode : ListOf<CFG_QVCM_RSLT_NODE>(*pstResultList)) {
        const CFG_QVCM_RSLT_REC &stRslt = stNode.stRslt;
        if (uiByIndex && stRslt.stResult.uiRowIndex != uiIndex)
            continue;
        if (uiByName && strncmp(stRslt.szFileName, szName, sizeof(stRslt.szFileName)) != 0)
            continue;
        // Of several results of one operation or file the last one counts.
        const uint32_t uiAt = bAll ? *puiNum : 0;
        if (uiAt >= uiRoom)
            break;
        CFG_SetBakRcovStateRec(&stNode, &pstRec[uiAt]);
        *puiNum = uiAt + 1;
    }
    return CFG_OK;
}

uint32_t CFG_QueryCfgBakRcovState(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryBakRcov");
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    const auto answerNone = [&](uint32_t uiResult) {
        return AnswerNothing(pstReq, uiResult == CFG_ERR_RECORD_NOT_EXIST ? 0 : uiResult, CFG_CLASS_BAKRCOV_STATE,
                             pstLocal, ppstRsp);
    };
    const CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(uiLrID, uiVrID, pstLocal);
    if (!pstQvcm) {
        CFG_DEBUG("CFG query bakrcovstate msg with Invalid Domain, LSId:%d, VSId:%d.\r\n", uiLrID, uiVrID);
        return answerNone(CFG_ERR_PARA_INVALID);
    }
    uint32_t uiByIndex = 0, uiByName = 0, uiIndex = 0;
    char szName[sizeof(CFG_BAKRCOV_DISP_REC::szFileName)] = "";
    if (uint32_t uiRet = CFG_GetBakRcovQueryCond(pstReq, &uiByIndex, &uiByName, &uiIndex, szName, pstLocal)) {
        Fail(uiRet, "GetBakRcov");
        return answerNone(uiRet);
    }
    uint32_t uiNum = pstQvcm->stResultList.uiCount;
    if (uiNum == 0)
        return answerNone(CFG_OK);
    const Block<CFG_BAKRCOV_DISP_REC> rows(NewBlock<CFG_BAKRCOV_DISP_REC>(pstLocal, uiNum));
    if (!rows)
        return answerNone(CFG_ERR_MALLOC_FAILED);
    CFG_SetBakRcovStateRecord(&pstQvcm->stResultList, uiByIndex, uiByName, uiIndex, szName, &uiNum, rows.get());
    const uint32_t uiRet = AnswerRecords(pstReq, CFG_CLASS_BAKRCOV_STATE, rows.get(), uiNum, pstLocal, ppstRsp);
    return uiRet ? answerNone(uiRet) : CFG_OK;
}

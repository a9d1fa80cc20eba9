// What the listings of a database query share: a page of text that becomes the answer's record,
// and rows of fixed columns.
#pragma once
#include <algorithm>
#include <string_view>

#include "debug/display/field_print.h"
#include "debug/query/database_query.h"
#include "debug/query/tool_answer.h"
#include "frame/failure.h"

// The text of a page, written by one function after the other.
struct QueryText {
    char *pcNext;
    uint32_t uiLeft;

    // fnWrite(text, room, &length) as all writers of the listings.
    template <class Write> uint32_t Add(Write fnWrite)
    {
        uint32_t uiLen = 0;
        const uint32_t uiRet = fnWrite(pcNext, uiLeft, &uiLen);
        pcNext += uiRet ? 0 : uiLen;
        uiLeft -= uiRet ? 0 : uiLen;
        return uiRet;
    }
};

// The tool asks again with the query's number.
inline uint32_t AnnounceNextPage(const CFG_DBG_QUERY_DB_INFO &stQuery, uint32_t *puiDone, DMS_MSG *pstRsp)
{
    if (uint32_t uiRet = AskForMore(stQuery.uiTransNo, pstRsp))
        return uiRet;
    *puiDone = 0;
    return CFG_OK;
}

// One page: fnWrite(QueryText &) writes it, fnHasMore() tells afterwards whether others follow.
template <class Write, class HasMore>
uint32_t AnswerPage(const CFG_DBG_QUERY_DB_INFO &stQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                    Write fnWrite, HasMore fnHasMore)
{
    Block<CFG_DBG_QUERY_DB_REC> pstRec(NewBlock<CFG_DBG_QUERY_DB_REC>(pstLocal));
    if (!pstRec)
        return Fail(CFG_ERR_MALLOC_FAILED, "QueryDbRec");
    QueryText text{pstRec->szText, sizeof(pstRec->szText)};
    if (uint32_t uiRet = fnWrite(text))
        return uiRet;
    const uint32_t uiRet = CMF_AddRec(pstRsp, pstRec.get(), sizeof(*pstRec), CFG_CLASS_DBG_QUERY_DB);
    if (uiRet > PLT_QUERY_LAST_THAT_FITS)
        return Fail(uiRet, "AddRec");
    return fnHasMore() ? AnnounceNextPage(stQuery, puiDone, pstRsp) : CFG_OK;
}

// Columns one after the other, each filled with blanks behind its value.
class QueryRow
{
public:
    QueryRow(char *pcText, uint32_t uiSize) : pcText(pcText), uiSize(uiSize) {}

    // fnPrint(text, width) gives the length of what it wrote. False: there is no room for the column.
    template <class Print> bool Add(uint32_t uiWidth, Print fnPrint)
    {
        if (uiWidth > uiSize - uiLen)
            return false;
        char *pcColumn = pcText + uiLen;
        const uint32_t uiUsed = std::min<uint32_t>(fnPrint(pcColumn, uiWidth), uiWidth);
        memset(pcColumn + uiUsed, ' ', uiWidth - uiUsed);
        uiLen += uiWidth;
        return true;
    }
    bool Value(CFG_DBG_PRINT_VALUE_FN *pfnPrint, const void *pvValue, uint16_t usWidth)
    {
        return Add(usWidth, [&](char *pcColumn, uint32_t) {
            uint32_t uiUsed = 0;
            pfnPrint(pcColumn, pvValue, usWidth, &uiUsed);
            return uiUsed;
        });
    }
    bool Text(const char *szText, uint16_t usWidth) { return Value(CFG_DBG_PrintFldValueOfString, szText, usWidth); }
    bool End()
    {
        if (uiSize - uiLen < 2)
            return false;
        memcpy(pcText + uiLen, "\r\n", 2);
        uiLen += 2;
        return true;
    }
    uint32_t Length() const { return uiLen; }

private:
    char *pcText;
    uint32_t uiSize, uiLen = 0;
};

// How far a page of rows goes: one character stays free for the text's end.
inline uint32_t EndOfRows(uint32_t uiPos, uint32_t uiNum, uint32_t uiSize, uint32_t uiWidth)
{
    const uint32_t uiFit = uiSize ? (uiSize - 1) / uiWidth : 0;
    return std::min(uiNum, uiPos + uiFit);
}

// A table's figures and fields, in record order.
inline uint32_t ReadFields(const CMF_DB_REF &stRef, uint16_t usTblId, CMF_DB_TBLINFO &stTable,
                           Block<CMF_DB_FIELD> &pstFields, uint32_t &uiNum, const CFG_LOCAL_DATA *pstLocal,
                           std::source_location at = std::source_location::current())
{
    uiNum = 0;
    if (uint32_t uiRet = CMF_DBInfo_GetTableInfo(&stRef, usTblId, &stTable))
        return Fail(uiRet, "GetTableInfo", at);
    pstFields.reset(NewBlock<CMF_DB_FIELD>(pstLocal, stTable.usFieldNum));
    if (!pstFields)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstAllFieldInfo", at);
    uiNum = stTable.usFieldNum;
    return Report(CMF_DBInfo_GetAllFields(&stRef, usTblId, &uiNum, pstFields.get()), "GetAllFields", at);
}

inline void EndQuerySelect(CFG_DBG_QUERY_DB_INFO &stQuery)
{
    if (stQuery.uiSelect != CFG_DB_NONE)
        CMF_DBEndSelect(stQuery.uiSelect);
    stQuery.uiSelect = CFG_DB_NONE;
}

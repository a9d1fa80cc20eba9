#include "debug/query/table_listing.h"

#include "debug/query/query_page.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint16_t COLUMN = 16, WIDE_COLUMN = 48;
constexpr uint32_t LINE_END = 2;
constexpr uint32_t TABLE_ROW = 7 * COLUMN + LINE_END, FIELD_ROW = 6 * COLUMN + LINE_END,
                   INDEX_ROW = 4 * COLUMN + WIDE_COLUMN + LINE_END;
constexpr uint32_t MIN_HEAD_SIZE = 4, TITLE_SIZE = 24;
constexpr uint8_t TYPE_TEXT = 7, TYPE_TEXT_2 = 18, TYPE_TEXT_3 = 26;
constexpr uint32_t FIRST_EXTENDED_TYPE = 32, EXTENDED_TYPE_OFFSET = 7904;
constexpr uint32_t LONGEST_VALUE = 32; // that a printer reads whatever the record says

// A heading as a list of fields.
template <size_t N> struct Heading {
    CMF_DB_FIELD astField[N]{};
    constexpr explicit Heading(const char *const (&apszName)[N])
    {
        for (size_t n = 0; n < N; ++n) {
            for (size_t c = 0; apszName[n][c]; ++c)
                astField[n].acName[c] = apszName[n][c];
            astField[n].usFieldId = static_cast<uint16_t>(n + 1);
            astField[n].usStoredLen = COLUMN;
            astField[n].ucType = TYPE_TEXT;
        }
    }
};
constexpr Heading<7> TABLE_HEAD({"Table_Name", "Table_Id", "MaxRecNum", "ActRecNum", "RecLength", "FieldNum",
                                 "IndexNum"});
constexpr Heading<6> FIELD_HEAD({"FieldName", "DefValue", "FldID", "DefLen", "StoredLen", "DataType"});
constexpr Heading<5> INDEX_HEAD({"IndexName", "NumOfFlds", "Type", "UniqueFlag", "FieldIDs"});

uint32_t NoRoom(const char *szItem, std::source_location at = std::source_location::current())
{
    return Fail(CFG_ERR_OVER_MAX_DESCRIPTION_LENGTH, szItem, at);
}

// ---- Columns of records

uint32_t WidthOf(const CMF_DB_FIELD &stField)
{
    const uint32_t uiLen = stField.usStoredLen;
    if (stField.ucType == TYPE_TEXT || stField.ucType == TYPE_TEXT_2 || stField.ucType == TYPE_TEXT_3)
        return uiLen < 16 ? 17 : uiLen + 1;
    return 2 * std::max<uint32_t>(uiLen, 7) + 3;
}

bool IsNamed(const CMF_DB_FIELD &stField, const char *szName)
{
    return strncmp(stField.acName, szName, sizeof(stField.acName)) == 0;
}

bool IsShown(const CFG_DBG_QUERY_DB_INFO &stQuery, const CMF_DB_FIELD &stField)
{
    return !stQuery.uiOneField || IsNamed(stField, stQuery.szField);
}

uint32_t RowWidth(const CFG_DBG_QUERY_DB_INFO &stQuery)
{
    return LINE_END + (stQuery.uiOneField
                           ? CFG_DBG_GetOneFieldRecordWidth(stQuery.pstFields, stQuery.uiFieldNum, stQuery.szField)
                           : CFG_DBG_GetRecordWidth(stQuery.pstFields, stQuery.uiFieldNum));
}

// Tables have fields of their own in front of the class's and behind them, so the name decides.
bool IsSecret(const CFG_DBG_QUERY_DB_INFO &stQuery, const CMF_DB_FIELD &stField, CFG_LOCAL_DATA *pstLocal)
{
    const MIM_CLASS_INFO *pstClass = stQuery.uiClassId ? MIM_LIB_SearchClassInfoByCid(stQuery.uiClassId) : nullptr;
    if (!pstClass)
        return stQuery.uiClassId != 0;
    for (uint16_t n = 0; n < pstClass->usFieldNum; ++n)
        if (IsNamed(stField, pstClass->pstField[n].acName))
            return CFG_IsPassWordTypeByCidFid(stQuery.uiDbKind, stQuery.uiClassId, n, pstLocal);
    return false;
}

uint32_t PrintField(const CFG_DBG_QUERY_DB_INFO &stQuery, uint32_t uiField, const uint8_t *pucValue, char *pcColumn,
                    uint32_t uiWidth, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiType = stQuery.pstFields[uiField].ucType, uiLen = 0;
    const bool bHidden =
        IsSecret(stQuery, stQuery.pstFields[uiField], pstLocal) ||
        (uiType >= FIRST_EXTENDED_TYPE && CFG_DBG_GetDbBaseTypeFromDbExtType(uiType, &uiType) != CFG_OK);
    if (!bHidden)
        return CFG_DBG_FormatRecStr(uiType, pcColumn, pucValue, stQuery.pstFields, uiWidth, uiField);
    uint32_t uiNum = 0;
    CFG_DBG_GetPrintFldValueSize(&uiNum);
    g_astCfgDbgPrintFldValue[uiNum - 1].pfn(pcColumn, pucValue, static_cast<uint16_t>(uiWidth), &uiLen);
    return uiLen;
}

// One heading line over the columns of the shown fields; fnTitle(position, text of TITLE_SIZE bytes).
template <class Title>
uint32_t WriteDataHead(const CFG_DBG_QUERY_DB_INFO &stQuery, QueryRow &row, uint32_t *puiLen, Title fnTitle)
{
    for (uint32_t n = 0; n < stQuery.uiFieldNum; ++n) {
        if (!IsShown(stQuery, stQuery.pstFields[n]))
            continue;
        char szTitle[TITLE_SIZE] = "";
        fnTitle(n, szTitle);
        if (!row.Text(szTitle, static_cast<uint16_t>(std::min<uint32_t>(WidthOf(stQuery.pstFields[n]), UINT16_MAX))))
            return NoRoom("usFieldLen");
    }
    if (!row.End())
        return NoRoom("usFieldLen");
    *puiLen = row.Length();
    return CFG_OK;
}

// ---- Fetching records

class Fetcher
{
public:
    Fetcher(CFG_DBG_QUERY_DB_INFO &stQuery, uint16_t usNum, const CFG_LOCAL_DATA *pstLocal)
        : stQuery(stQuery), usNum(usNum), pucBuf(NewBlock<uint8_t>(pstLocal, stQuery.uiRecLen * usNum + LONGEST_VALUE))
    {
    }
    explicit operator bool() const { return pucBuf != nullptr; }
    // Up to as many as fit; the number that came goes to uiGot.
    uint32_t Next(uint32_t uiWanted, uint32_t &uiGot)
    {
        memset(pucBuf.get(), 0, stQuery.uiRecLen * usNum);
        CMF_DB_RECBUF stBuf{};
        stBuf.usRecNum = static_cast<uint16_t>(std::min<uint32_t>(uiWanted, usNum));
        stBuf.uiBufLen = stQuery.uiRecLen * usNum;
        stBuf.pucBuf = pucBuf.get();
        const uint32_t uiRet = CMF_DBInfo_FetchSelect(&stQuery.stRef, stQuery.uiSelect, &stBuf);
        uiGot = uiRet ? 0 : stBuf.usRecNum;
        return uiRet;
    }
    const uint8_t *Record() const { return pucBuf.get(); }

private:
    CFG_DBG_QUERY_DB_INFO &stQuery;
    const uint16_t usNum;
    Block<uint8_t> pucBuf;
};

uint32_t SkipRecords(CFG_DBG_QUERY_DB_INFO &stQuery, const CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t AT_ONCE = 64;
    if (stQuery.uiSkip == 0)
        return CFG_OK;
    Fetcher fetcher(stQuery, AT_ONCE, pstLocal);
    if (!fetcher)
        return Fail(CFG_ERR_MALLOC_FAILED, "SkipRecords");
    for (uint32_t uiLeft = stQuery.uiSkip, uiGot = 0; uiLeft; uiLeft -= std::min(uiLeft, uiGot)) {
        const uint32_t uiRet = fetcher.Next(uiLeft, uiGot);
        if (uiRet || !uiGot)
            return Fail(uiRet ? uiRet : uint32_t{PLT_ERR_NOT_FOUND}, "FetchSelect");
    }
    return CFG_OK;
}

// Opens the table and writes the heading, as far as it fits.
uint32_t BeginTable(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, QueryText &text, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_DBG_GetDbFieldList(pstQuery, usTblId, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CMF_DBInfo_BeginSelect(&pstQuery->stRef, usTblId, nullptr, nullptr, &pstQuery->uiSelect)) {
        pstQuery->uiSelect = CFG_DB_NONE;
        return Fail(uiRet, "BeginSelect");
    }
    if (uint32_t uiRet = SkipRecords(*pstQuery, pstLocal))
        return uiRet;
    const uint32_t uiRoom = text.uiLeft;
    if (uint32_t uiRet = text.Add([&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
            return CFG_DBG_FmtTblDataHeadField(pstQuery, szText, uiSize, puiLen);
        }))
        return uiRet;
    pstQuery->uiNameLineDue = text.uiLeft <= uiRoom - text.uiLeft;
    return CFG_OK;
}

uint32_t WriteDataPage(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, QueryText &text, CFG_LOCAL_DATA *pstLocal,
                       bool &bHead)
{
    auto WriteNames = [&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
        return CFG_DBG_FmtTblDataHeadName(pstQuery, szText, uiSize, puiLen);
    };
    bHead = true;
    if (!pstQuery->pstFields) {
        const uint32_t uiRet = BeginTable(pstQuery, usTblId, text, pstLocal);
        return uiRet || pstQuery->uiNameLineDue ? uiRet : text.Add(WriteNames);
    }
    if (pstQuery->uiNameLineDue) {
        pstQuery->uiNameLineDue = 0;
        return text.Add(WriteNames);
    }
    bHead = false;
    return text.Add([&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
        return CFG_DBG_FillRecords(pstQuery, szText, uiSize, puiLen, pstLocal);
    });
}

// ---- Lists

uint32_t RefuseDevelopTable(const CFG_DBG_QUERY_DB_INFO &stQuery, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal,
                            std::source_location at = std::source_location::current())
{
    const bool bRunning = stQuery.uiDbKind == CFG_DB_CANDIDATE || stQuery.uiDbKind == CFG_CONFIG_DATA_RUNNING;
    return bRunning && CFG_DBG_IsDevelopTable(usTblId, pstLocal) ? Fail(PLT_DB_NO_TABLE, "IsDevelopTable", at) : CFG_OK;
}

void AddTableRow(QueryRow &row, const char *szName, uint16_t usTblId, const CMF_DB_TBLINFO &stTable)
{
    row.Text(szName, COLUMN);
    row.Value(CFG_DBG_PrintFldValueOfUint16, &usTblId, COLUMN);
    for (const uint32_t *puiValue : {&stTable.uiMaxRec, &stTable.uiActRec, &stTable.uiRecLen})
        row.Value(CFG_DBG_PrintFldValueOfUint32, puiValue, COLUMN);
    row.Value(CFG_DBG_PrintFldValueOfUint16, &stTable.usFieldNum, COLUMN);
    row.Value(CFG_DBG_PrintFldValueOfUint16, &stTable.usIndexNum, COLUMN);
    row.End();
}

void AddFieldRow(QueryRow &row, const CMF_DB_FIELD &stField)
{
    row.Text(stField.acName, COLUMN);
    row.Value(CFG_DBG_PrintFldValueOfUint32, &stField.uiDefault, COLUMN);
    for (const uint16_t *pusValue : {&stField.usFieldId, &stField.usDefLen, &stField.usStoredLen})
        row.Value(CFG_DBG_PrintFldValueOfUint16, pusValue, COLUMN);
    row.Value(CFG_DBG_PrintFldValueOfUint8, &stField.ucType, COLUMN);
    row.End();
}

uint32_t PrintFieldIds(const CMF_DB_INDEX &stIndex, char *pcColumn, uint32_t uiWidth)
{
    const uint32_t uiNum = std::min<uint32_t>(stIndex.usFieldNum, std::size(stIndex.ausField));
    uint32_t uiUsed = 0;
    for (uint32_t n = 0; n < uiNum; ++n) {
        char szId[8];
        const auto uiLen = static_cast<uint32_t>(snprintf(szId, sizeof(szId), "%x ", stIndex.ausField[n]));
        if (uiUsed + uiLen > uiWidth)
            break;
        memcpy(pcColumn + uiUsed, szId, uiLen);
        uiUsed += uiLen;
    }
    return uiUsed;
}

void AddIndexRow(QueryRow &row, const CMF_DB_INDEX &stIndex)
{
    row.Text(stIndex.acName, COLUMN);
    row.Value(CFG_DBG_PrintFldValueOfUint16, &stIndex.usFieldNum, COLUMN);
    row.Value(CFG_DBG_PrintFldValueOfUint8, &stIndex.ucType, COLUMN);
    row.Value(CFG_DBG_PrintFldValueOfUint8, &stIndex.ucUnique, COLUMN);
    row.Add(WIDE_COLUMN, [&](char *pcColumn, uint32_t uiWidth) { return PrintFieldIds(stIndex, pcColumn, uiWidth); });
    row.End();
}

// A page of a list: heading and entries come first, with the first page.
template <class Head, class Fetch, class Rows>
uint32_t AnswerList(const CFG_DBG_QUERY_DB_INFO &stQuery, bool bFirst, const uint32_t &uiPos, const uint32_t &uiNum,
                    uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp, Head fnHead, Fetch fnFetch,
                    Rows fnRows)
{
    auto Write = [&](QueryText &text) -> uint32_t {
        if (bFirst) {
            if (uint32_t uiRet = text.Add(fnHead))
                return uiRet;
            if (uint32_t uiRet = fnFetch())
                return uiRet;
        }
        return text.Add(fnRows);
    };
    return AnswerPage(stQuery, puiDone, pstLocal, pstRsp, Write, [&] { return uiPos < uiNum; });
}

} // namespace

// ---- Records

uint32_t CFG_DBG_GetRecordWidth(const CMF_DB_FIELD *pstFields, uint32_t uiNum)
{
    uint32_t uiWidth = 0;
    for (uint32_t n = 0; n < uiNum; ++n)
        uiWidth += WidthOf(pstFields[n]);
    return uiWidth;
}

uint32_t CFG_DBG_GetOneFieldRecordWidth(const CMF_DB_FIELD *pstFields, uint32_t uiNum, const char *szField)
{
    for (uint32_t n = 0; n < uiNum; ++n)
        if (IsNamed(pstFields[n], szField))
            return WidthOf(pstFields[n]);
    return 0;
}

uint32_t CFG_DBG_GetDbBaseTypeFromDbExtType(uint32_t uiExtType, uint32_t *puiBaseType)
{
    const uint32_t uiRet = SYS_GetDBTypeByQebDataType(uiExtType + EXTENDED_TYPE_OFFSET, puiBaseType);
    return uiRet ? Fail(CFG_ERR_PARA_NULLPTR, "DataTypeInfo") : CFG_OK;
}

bool CFG_DBG_IsQueryEnd(const CFG_DBG_QUERY_DB_INFO *pstQuery)
{
    return pstQuery->uiSent >= pstQuery->uiAvailable || (pstQuery->uiMaxRow && pstQuery->uiSent >= pstQuery->uiMaxRow);
}

uint32_t CFG_DBG_GetDbFieldList(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = RefuseDevelopTable(*pstQuery, usTblId, pstLocal))
        return uiRet;
    CMF_DB_TBLINFO stTable{};
    Block<CMF_DB_FIELD> pstFields;
    uint32_t uiFieldNum = 0, uiRecNum = 0;
    if (uint32_t uiRet = ReadFields(pstQuery->stRef, usTblId, stTable, pstFields, uiFieldNum, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CMF_DBInfo_CountRecords(&pstQuery->stRef, usTblId, &uiRecNum))
        return Fail(uiRet, "CountRecords");
    if (uiRecNum <= pstQuery->uiSkip)
        return Fail(PLT_ERR_NOT_FOUND, "CountRecords");
    pstQuery->pstFields = pstFields.release();
    pstQuery->uiFieldNum = uiFieldNum;
    pstQuery->uiRecLen = stTable.uiRecLen;
    pstQuery->uiAvailable = uiRecNum - pstQuery->uiSkip;
    return CFG_OK;
}

uint32_t CFG_DBG_FmtTblDataHeadField(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    if (uiSize < MIN_HEAD_SIZE)
        return NoRoom("uiBufLeft");
    QueryRow row(szText, uiSize);
    row.End();
    return WriteDataHead(*pstQuery, row, puiLen, [](uint32_t uiField, char(&szTitle)[TITLE_SIZE]) {
        snprintf(szTitle, sizeof(szTitle), "Field(%u)", uiField);
    });
}

uint32_t CFG_DBG_FmtTblDataHeadName(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    if (uiSize < MIN_HEAD_SIZE)
        return NoRoom("uiBufLeft");
    QueryRow row(szText, uiSize);
    return WriteDataHead(*pstQuery, row, puiLen, [&](uint32_t uiField, char(&szTitle)[TITLE_SIZE]) {
        memcpy(szTitle, pstQuery->pstFields[uiField].acName, COLUMN);
    });
}

uint32_t CFG_DBG_StoreRecStr(CFG_DBG_QUERY_DB_INFO *pstQuery, const uint8_t *pucRec, char *szText, uint32_t uiSize,
                             CFG_LOCAL_DATA *pstLocal)
{
    QueryRow row(szText, uiSize);
    uint32_t uiOffset = 0;
    for (uint32_t n = 0; n < pstQuery->uiFieldNum; ++n) {
        const CMF_DB_FIELD &stField = pstQuery->pstFields[n];
        if (uiOffset + stField.usStoredLen > pstQuery->uiRecLen)
            return Fail(CFG_ERR_PARA_INVALID, "usStoredLen");
        if (IsShown(*pstQuery, stField)) {
            if (!row.Add(WidthOf(stField), [&](char *pcColumn, uint32_t uiWidth) {
                    return PrintField(*pstQuery, n, pucRec + uiOffset, pcColumn, uiWidth, pstLocal);
                }))
                return NoRoom("usFieldLen");
            if (pstQuery->uiOneField)
                break;
        }
        uiOffset += stField.usStoredLen;
    }
    return row.End() ? CFG_OK : NoRoom("usFieldLen");
}

uint32_t CFG_DBG_FillRecords(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen,
                             CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiWidth = RowWidth(*pstQuery);
    uint32_t uiNum = EndOfRows(pstQuery->uiSent, pstQuery->uiAvailable, uiSize, uiWidth) - pstQuery->uiSent;
    if (pstQuery->uiMaxRow)
        uiNum = std::min(uiNum, pstQuery->uiMaxRow - pstQuery->uiSent);
    Fetcher fetcher(*pstQuery, 1, pstLocal);
    if (!fetcher)
        return Fail(CFG_ERR_MALLOC_FAILED, "FillRecords");
    *puiLen = 0;
    for (uint32_t n = 0, uiGot = 0; n < uiNum; ++n) {
        const uint32_t uiRet = fetcher.Next(1, uiGot);
        if (uiRet == PLT_ERR_NOT_FOUND) { // records have gone since they were counted
            pstQuery->uiSent = pstQuery->uiAvailable;
            return CFG_OK;
        }
        if (uiRet)
            return Fail(uiRet, "FetchSelect");
        if (uint32_t uiStored =
                CFG_DBG_StoreRecStr(pstQuery, fetcher.Record(), szText + *puiLen, uiSize - *puiLen, pstLocal))
            return uiStored;
        *puiLen += uiWidth;
    }
    pstQuery->uiSent += uiNum;
    return CFG_OK;
}

uint32_t CFG_DBG_QueryTblData(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, uint32_t *puiDone,
                              CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    bool bHead = false;
    const uint32_t uiRet = AnswerPage(
        *pstQuery, puiDone, pstLocal, pstRsp,
        [&](QueryText &text) { return WriteDataPage(pstQuery, usTblId, text, pstLocal, bHead); },
        [&] { return bHead || !CFG_DBG_IsQueryEnd(pstQuery); });
    if (uiRet || *puiDone)
        EndQuerySelect(*pstQuery);
    return uiRet;
}

// ---- Tables

uint32_t CFG_DBG_FmtTblHead(const CMF_DB_FIELD *pstTemplate, uint32_t uiNum, char *szText, uint32_t uiSize,
                            uint32_t *puiLen)
{
    if (uiSize < MIN_HEAD_SIZE)
        return NoRoom("uiBufLeft");
    QueryRow row(szText, uiSize);
    row.End();
    for (uint32_t n = 0; n < uiNum; ++n) {
        char szTitle[TITLE_SIZE];
        snprintf(szTitle, sizeof(szTitle), "Field(%u)", n);
        if (!row.Text(szTitle, COLUMN))
            return NoRoom("usFieldLen");
    }
    if (!row.End())
        return NoRoom("usFieldLen");
    for (uint32_t n = 0; n < uiNum; ++n)
        if (!row.Text(pstTemplate[n].acName, COLUMN))
            return NoRoom("usFieldLen");
    if (!row.End())
        return NoRoom("usFieldLen");
    *puiLen = row.Length();
    return CFG_OK;
}

uint32_t CFG_DBG_FmtTblListHead(char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    return CFG_DBG_FmtTblHead(TABLE_HEAD.astField, std::size(TABLE_HEAD.astField), szText, uiSize, puiLen);
}

uint32_t CFG_DBG_FmtTblFieldHead(char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    return CFG_DBG_FmtTblHead(FIELD_HEAD.astField, std::size(FIELD_HEAD.astField), szText, uiSize, puiLen);
}

uint32_t CFG_DBG_FmtTblIndexHead(char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    return CFG_DBG_FmtTblHead(INDEX_HEAD.astField, std::size(INDEX_HEAD.astField), szText, uiSize, puiLen);
}

uint32_t CFG_DBG_QueryTblName(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen,
                              CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiEnd = EndOfRows(pstQuery->uiNamePos, pstQuery->uiNameNum, uiSize, TABLE_ROW);
    QueryRow row(szText, uiSize);
    for (uint32_t n = pstQuery->uiNamePos; n < uiEnd; ++n) {
        const char *szName = pstQuery->ppcNames[n];
        uint16_t usTblId = 0;
        if (uint32_t uiRet = CMF_DBInfo_GetTableId(&pstQuery->stRef, szName, &usTblId))
            return Fail(uiRet, "GetTableId");
        if (CMF_IsDimDevelopClass(szName, pstLocal)) {
            CFG_DEBUG("\r\n CMF_IsDimDevelopClass %s\r\n", szName);
            continue;
        }
        CMF_DB_TBLINFO stTable{};
        if (uint32_t uiRet = CMF_DBInfo_GetTableInfo(&pstQuery->stRef, usTblId, &stTable))
            return Fail(uiRet, "GetTableInfo");
        AddTableRow(row, szName, usTblId, stTable);
    }
    pstQuery->uiNamePos = uiEnd;
    *puiLen = row.Length();
    return CFG_OK;
}

uint32_t CFG_DBG_QueryTblList(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG *pstRsp)
{
    return AnswerList(
        *pstQuery, pstQuery->uiNameNum == 0, pstQuery->uiNamePos, pstQuery->uiNameNum, puiDone, pstLocal, pstRsp,
        CFG_DBG_FmtTblListHead, [&] { return CFG_DBG_GetTblNameList(pstQuery, pstLocal); },
        [&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
            return CFG_DBG_QueryTblName(pstQuery, szText, uiSize, puiLen, pstLocal);
        });
}

// ---- Fields

uint32_t CFG_DBG_GetTblFiledInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal)
{
    CMF_DB_TBLINFO stTable{};
    Block<CMF_DB_FIELD> pstFields;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = ReadFields(pstQuery->stRef, usTblId, stTable, pstFields, uiNum, pstLocal))
        return uiRet;
    pstQuery->pstListFields = pstFields.release();
    pstQuery->uiListFieldNum = uiNum;
    pstQuery->uiListFieldPos = 0;
    return CFG_OK;
}

uint32_t CFG_DBG_QueryTblFldList(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    const uint32_t uiEnd = EndOfRows(pstQuery->uiListFieldPos, pstQuery->uiListFieldNum, uiSize, FIELD_ROW);
    QueryRow row(szText, uiSize);
    for (uint32_t &uiPos = pstQuery->uiListFieldPos; uiPos < uiEnd; ++uiPos)
        AddFieldRow(row, pstQuery->pstListFields[uiPos]);
    *puiLen = row.Length();
    return CFG_OK;
}

uint32_t CFG_DBG_QueryTblField(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, uint32_t *puiDone,
                               CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    if (uint32_t uiRet = RefuseDevelopTable(*pstQuery, usTblId, pstLocal))
        return uiRet;
    return AnswerList(
        *pstQuery, !pstQuery->pstListFields, pstQuery->uiListFieldPos, pstQuery->uiListFieldNum, puiDone, pstLocal,
        pstRsp, CFG_DBG_FmtTblFieldHead, [&] { return CFG_DBG_GetTblFiledInfo(pstQuery, usTblId, pstLocal); },
        [&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
            return CFG_DBG_QueryTblFldList(pstQuery, szText, uiSize, puiLen);
        });
}

// ---- Indexes

uint32_t CFG_DBG_GetTblIdxInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal)
{
    CMF_DB_TBLINFO stTable{};
    if (uint32_t uiRet = CMF_DBInfo_GetTableInfo(&pstQuery->stRef, usTblId, &stTable))
        return Fail(uiRet, "GetTableInfo");
    uint32_t uiNum = stTable.usIndexNum;
    if (uiNum == 0)
        return CFG_OK;
    Block<CMF_DB_INDEX> pstIndices(NewBlock<CMF_DB_INDEX>(pstLocal, uiNum));
    if (!pstIndices)
        return Fail(CFG_ERR_MALLOC_FAILED, "TblIdxInfo");
    if (uint32_t uiRet = CMF_DBInfo_GetAllIndices(&pstQuery->stRef, usTblId, &uiNum, pstIndices.get()))
        return Fail(uiRet, "GetAllIndices");
    pstQuery->pstIndices = pstIndices.release();
    pstQuery->uiIndexNum = uiNum;
    pstQuery->uiIndexPos = 0;
    return CFG_OK;
}

uint32_t CFG_DBG_QueryTblIndexList(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    const uint32_t uiEnd = EndOfRows(pstQuery->uiIndexPos, pstQuery->uiIndexNum, uiSize, INDEX_ROW);
    QueryRow row(szText, uiSize);
    for (uint32_t &uiPos = pstQuery->uiIndexPos; uiPos < uiEnd; ++uiPos)
        AddIndexRow(row, pstQuery->pstIndices[uiPos]);
    *puiLen = row.Length();
    return CFG_OK;
}

uint32_t CFG_DBG_QueryTblIndex(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, uint32_t *puiDone,
                               CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    if (uint32_t uiRet = RefuseDevelopTable(*pstQuery, usTblId, pstLocal))
        return uiRet;
    return AnswerList(
        *pstQuery, !pstQuery->pstIndices, pstQuery->uiIndexPos, pstQuery->uiIndexNum, puiDone, pstLocal, pstRsp,
        CFG_DBG_FmtTblIndexHead, [&] { return CFG_DBG_GetTblIdxInfo(pstQuery, usTblId, pstLocal); },
        [&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
            return CFG_DBG_QueryTblIndexList(pstQuery, szText, uiSize, puiLen);
        });
}

/*
 * Adds up, for sixteen fixed tables, how many bytes of records belong to each model, and writes
 * the sums as text rows, largest first. The first page makes the block of counters, lists the
 * table names, reads the records of the counted tables and sorts the models; later pages only go
 * on writing rows. What lasts between pages is the block behind pstQuery->pstModelMem. Its uiPos
 * tells where to go on and, while it is 0, that the first page's work is still due. Counting has
 * to come before sorting, and sorting before the first row.
 */
#include "debug/query/model_memory.h"

#include <numeric>
#include <utility>

#include "debug/query/query_page.h"

namespace
{

// A table's place here is its slot in the arrays of the block and its column in a row, so this
// list, TITLES and the arguments in WriteRow must keep one order. Slot 0 is table 8 and stands
// under Defaultrec.
constexpr uint16_t TABLES[CFG_MODEL_MEM_TBL_NUM] = {8, 14, 12, 2, 34, 20, 42, 16, 21, 11, 13, 3, 1, 18, 19, 15};
// ROW_WIDTH is what the columns in WriteRow take with their gaps, 214, and two bytes for the line
// end. A change to that format has to change these numbers too.
constexpr uint32_t HEAD_SIZE = 1024, HYPHEN_NUM = 214, ROW_WIDTH = 216;
constexpr char TITLES[] = "ModelID  RecMemory(B)  Defaultrec  ComplexcmdField  DynField  Field    ScriptControl  "
                          "DamviewField  classinfoex  Actioncmdfield  Damdirsub  Dynclass  Complexcmd  Classrelation  "
                          "Classinfo  Viewfield  Damview  Actioncmd  Memory(B)";
constexpr uint16_t FETCH_NUM = 100;
constexpr uint32_t MODEL_SHIFT = 16, MODEL_MASK = 0x8FFF; // of a class identifier

// What a record adds to its model's entry; the item is the identifier of the record's class.
struct TableCount {
    CFG_DBG_MODEL_MEM_INFO &stInfo;
    uint32_t uiSlot;
    uint16_t usTblId;
    uint32_t uiRecNum, uiRecLen;
    CFG_DBG_MODEL_MEM_ENTRY *pstEntry = nullptr; // of the record before

    // Charges one record to its model, both in the slot of the table and in the sum over all
    // slots.
    void Add(uint32_t uiClassId)
    {
        // The model is the upper half of the identifier without its bits 12 to 14: 0x0815212B
        // gives 0x0815.
        const auto usModelId = static_cast<uint16_t>(uiClassId >> MODEL_SHIFT & MODEL_MASK);
        // Records of one model that follow each other reuse the entry and save the search through
        // up to 1024 others.
        if (!pstEntry || pstEntry->usModelId != usModelId)
            pstEntry = CFG_DBG_getMasterDbModelMemoryHandle(&stInfo, usModelId);
        // No room for another model: the record is left out of the sums.
        if (!pstEntry)
            return;
        CFG_DBG_MODEL_MEM_SLOT &stSlot = pstEntry->astSlot[uiSlot];
        stSlot.uiTblId = usTblId;
        // The total of the table is kept beside the model's own count because the estimate in the
        // last column needs both.
        stSlot.uiTblRecNum = uiRecNum;
        ++stSlot.uiModelRecNum;
        // Each record counts with the same length: three records of 40 bytes add 120 here and to
        // the entry.
        stSlot.uiMem += uiRecLen;
        pstEntry->uiMem += uiRecLen;
    }
};

// Only PLT_ERR_NOT_FOUND ends the loop well, not a page that is short. 250 records in full pages
// take three fetches and a fourth that finds nothing.
uint32_t CountRecords(uint32_t uiSelect, TableCount &count)
{
    for (;;) {
        uint32_t auiClassId[FETCH_NUM] = {};
        // Set up anew for each fetch, since usRecNum goes in as the room and comes back as the
        // number of records read.
        CMF_DB_RECBUF stBuf{};
        stBuf.usRecNum = FETCH_NUM;
        stBuf.uiBufLen = sizeof(auiClassId);
        stBuf.pucBuf = reinterpret_cast<uint8_t *>(auiClassId);
        const uint32_t uiRet = TPC_FetchSelectRec(CFG_DB_NONE, uiSelect, &stBuf);
        if (uiRet == PLT_ERR_NOT_FOUND)
            return CFG_OK;
        if (uiRet)
            return Fail(uiRet, "FetchSelectRec");
        for (uint32_t n = 0; n < std::min(stBuf.usRecNum, FETCH_NUM); ++n)
            count.Add(auiClassId[n]);
    }
}

// Needs ROW_WIDTH + 1 bytes, the last for the terminator, which the next row overwrites. A number
// wider than its column pushes the others to the right, and the row is cut at ROW_WIDTH.
void WriteRow(const CFG_DBG_MODEL_MEM_INFO &stInfo, const CFG_DBG_MODEL_MEM_ENTRY &stEntry, char *szText)
{
    const CFG_DBG_MODEL_MEM_SLOT(&s)[CFG_MODEL_MEM_TBL_NUM] = stEntry.astSlot;
    snprintf_truncated_s(szText, ROW_WIDTH + 1,
                         "0x%-5x %-9u %-10u %-15u %-8u %-8u %-13u %-12u %-11u %-14u %-9u %-8u  %-10u  %-13u  %-9u  "
                         "%-9u  %-7u  %-9u %-9u\r\n",
                         stEntry.usModelId, stEntry.uiMem, s[0].uiMem, s[1].uiMem, s[2].uiMem, s[3].uiMem, s[4].uiMem,
                         s[5].uiMem, s[6].uiMem, s[7].uiMem, s[8].uiMem, s[9].uiMem, s[10].uiMem, s[11].uiMem,
                         s[12].uiMem, s[13].uiMem, s[14].uiMem, s[15].uiMem,
                         CFG_DBG_CalTruelyModelMemByModelRecNum(&stInfo, &stEntry));
}

} // namespace

// Sets only the table numbers. Counting and showing add to uiNum, uiPos and the entries as they
// find them, so the block has to come zeroed.
uint32_t CFG_DBG_InitModelTableMemoryInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstInfo = NewBlock<CFG_DBG_MODEL_MEM_INFO>(pstLocal);
    if (!pstInfo)
        return Fail(CFG_ERR_MALLOC_FAILED, "ModelMemInfo");
    std::copy(std::begin(TABLES), std::end(TABLES), pstInfo->ausTblId);
    pstQuery->pstModelMem = pstInfo;
    return CFG_OK;
}

// ---- Counting

uint32_t CFG_DBG_filterTblForStatisticModelMemoryByTblID(const CFG_DBG_MODEL_MEM_INFO *pstInfo, uint16_t usTblId,
                                                         uint32_t *puiSlot)
{
    const uint16_t *pusEnd = std::end(pstInfo->ausTblId);
    const uint16_t *pusFound = std::find(std::begin(pstInfo->ausTblId), pusEnd, usTblId);
    if (pusFound == pusEnd)
        return PLT_ERR_NOT_FOUND;
    *puiSlot = static_cast<uint32_t>(pusFound - pstInfo->ausTblId);
    return CFG_OK;
}

// The select is opened last, so a failure leaves none open; after CFG_OK the caller has to end it.
// Only field 0 is selected, which lets CountRecords read the records as a plain array of numbers.
uint32_t CFG_DBG_statisticModelMemoryGetTbl(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, uint32_t *puiRecNum,
                                            uint32_t *puiRecLen, uint32_t *puiSelect)
{
    const uint32_t uiDbId = pstQuery->stRef.uiDbId;
    CMF_DB_TBLINFO stTable{};
    if (uint32_t uiRet = TPC_GetTblInfo(CFG_DB_NONE, uiDbId, usTblId, &stTable))
        return Fail(uiRet, "GetTblInfo");
    const CMF_DB_FIELDS stClassId{1, {0}};
    if (uint32_t uiRet = TPC_BeginSelect(CFG_DB_NONE, uiDbId, usTblId, nullptr, &stClassId, puiSelect))
        return Fail(uiRet, "BeginSelect");
    *puiRecNum = stTable.uiActRec;
    *puiRecLen = stTable.uiRecLen;
    return CFG_OK;
}

// Finds the model's entry or takes the next free one. Entries do not move afterwards, as sorting
// changes auiOrder alone, so TableCount may keep the pointer from record to record.
CFG_DBG_MODEL_MEM_ENTRY *CFG_DBG_getMasterDbModelMemoryHandle(CFG_DBG_MODEL_MEM_INFO *pstInfo, uint16_t usModelId)
{
    for (uint32_t n = 0; n < pstInfo->uiNum; ++n)
        if (pstInfo->astEntry[n].usModelId == usModelId)
            return &pstInfo->astEntry[n];
    if (pstInfo->uiNum == CFG_MODEL_MEM_MAX_NUM)
        return nullptr;
    CFG_DBG_MODEL_MEM_ENTRY &stEntry = pstInfo->astEntry[pstInfo->uiNum++];
    stEntry.usModelId = usModelId;
    return &stEntry;
}

uint32_t CFG_DBG_statisticModelMemory(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, const char *szTblName,
                                      CFG_LOCAL_DATA *)
{
    uint32_t uiSlot = 0, uiRecNum = 0, uiRecLen = 0, uiSelect = CFG_DB_NONE;
    // A table outside the sixteen is no failure; it is passed over.
    if (CFG_DBG_filterTblForStatisticModelMemoryByTblID(pstQuery->pstModelMem, usTblId, &uiSlot))
        return CFG_OK;
    if (uint32_t uiRet = CFG_DBG_statisticModelMemoryGetTbl(pstQuery, usTblId, &uiRecNum, &uiRecLen, &uiSelect))
        return uiRet;
    TableCount count{*pstQuery->pstModelMem, uiSlot, usTblId, uiRecNum, uiRecLen};
    const uint32_t uiRet = CountRecords(uiSelect, count);
    // Ended before the result is looked at, so that a failed fetch leaves no select open either.
    TPC_EndSelect(CFG_DB_NONE, uiSelect);
    CFG_DEBUG("\r\nModel memory of %s: %u records, result 0x%x.\r\n", szTblName, uiRecNum, uiRet);
    return uiRet;
}

// A table that cannot be counted is missing in the sums; the others are still worth showing.
uint32_t CFG_DBG_StatisticMasterDbSpecalTblMemInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t n = 0; n < pstQuery->uiNameNum; ++n) {
        const char *szName = pstQuery->ppcNames[n];
        uint16_t usTblId = 0;
        // A name without a table number stops the whole count, unlike a failure in the call below,
        // whose result is dropped.
        if (uint32_t uiRet = CMF_DBInfo_GetTableId(&pstQuery->stRef, szName, &usTblId))
            return Fail(uiRet, "GetTableId");
        CFG_DBG_statisticModelMemory(pstQuery, usTblId, szName, pstLocal);
    }
    return CFG_OK;
}

// ---- Showing

uint32_t CFG_DBG_FmtDBMemInfoModelDispHead(char *szText, uint32_t uiSize, uint32_t *puiLen)
{
    // The whole HEAD_SIZE must be free although the head takes 662 bytes: two lines of 216 and the
    // titles with 230, line ends included.
    if (uiSize < HEAD_SIZE)
        return Fail(CFG_ERR_PARA_INVALID, "uiBufLeft");
    char szLine[HYPHEN_NUM + 1] = "";
    memset(szLine, '-', HYPHEN_NUM);
    snprintf_truncated_s(szText, HEAD_SIZE, "%s\r\n%s\r\n%s\r\n", szLine, TITLES, szLine);
    *puiLen = static_cast<uint32_t>(strlen(szText));
    return CFG_OK;
}

// Brings the largest of the entries from this place on to it.
void CFG_DBG_FmtDBMemInfoByModel_QSR(CFG_DBG_MODEL_MEM_INFO *pstInfo, uint32_t uiFrom)
{
    uint32_t(&auiOrder)[CFG_MODEL_MEM_MAX_NUM] = pstInfo->auiOrder;
    // One pass of a selection sort. With 10, 30 and 20 bytes in entries 0, 1 and 2, the pass from
    // place 0 makes the order 1, 0, 2 and the pass from place 1 makes it 1, 2, 0.
    for (uint32_t n = uiFrom + 1; n < pstInfo->uiNum; ++n)
        if (pstInfo->astEntry[auiOrder[n]].uiMem > pstInfo->astEntry[auiOrder[uiFrom]].uiMem)
            std::swap(auiOrder[n], auiOrder[uiFrom]);
}

void CFG_DBG_FmtDBMemInfoByModel_Sort(CFG_DBG_MODEL_MEM_INFO *pstInfo)
{
    std::iota(std::begin(pstInfo->auiOrder), std::end(pstInfo->auiOrder), 0u);
    // Written as n + 1 because uiNum - 1 would wrap around when no model was found.
    for (uint32_t n = 0; n + 1 < pstInfo->uiNum; ++n)
        CFG_DBG_FmtDBMemInfoByModel_QSR(pstInfo, n);
}

void CFG_DBG_GetStaticTblTruelyMem(CFG_DBG_QUERY_DB_INFO *pstQuery)
{
    CFG_DBG_MODEL_MEM_INFO &stInfo = *pstQuery->pstModelMem;
    // A size that cannot be read becomes 0; the table then adds nothing to the last column, and
    // the display goes on.
    for (uint32_t n = 0; n < CFG_MODEL_MEM_TBL_NUM; ++n)
        if (DBDBG_GetTblMemSize(pstQuery->stRef.uiDbId, stInfo.ausTblId[n], &stInfo.auiTblMem[n]))
            stInfo.auiTblMem[n] = 0;
}

// Estimates the model's share of the memory the tables really take, by its share of their records.
// A table of 1000 bytes with 300 records, 50 of them the model's, gives 1000 / 300 * 50 = 150.
// Dividing first rounds down but keeps the product from overflowing.
uint32_t CFG_DBG_CalTruelyModelMemByModelRecNum(const CFG_DBG_MODEL_MEM_INFO *pstInfo,
                                                const CFG_DBG_MODEL_MEM_ENTRY *pstEntry)
{
    uint32_t uiMem = 0;
    for (uint32_t n = 0; n < CFG_MODEL_MEM_TBL_NUM; ++n) {
        const CFG_DBG_MODEL_MEM_SLOT &stSlot = pstEntry->astSlot[n];
        // Slots without records are skipped, which also keeps the division from meeting a zero.
        if (stSlot.uiModelRecNum && stSlot.uiTblRecNum)
            uiMem += pstInfo->auiTblMem[n] / stSlot.uiTblRecNum * stSlot.uiModelRecNum;
    }
    return uiMem;
}

uint32_t CFG_DBG_FmtMemInfoOfModelTbales(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize,
                                         uint32_t *puiLen)
{
    CFG_DBG_MODEL_MEM_INFO &stInfo = *pstQuery->pstModelMem;
    if (stInfo.uiPos == 0) {
        CFG_DBG_FmtDBMemInfoByModel_Sort(&stInfo);
        CFG_DBG_GetStaticTblTruelyMem(pstQuery);
    }
    const uint32_t uiEnd = EndOfRows(stInfo.uiPos, stInfo.uiNum, uiSize, ROW_WIDTH);
    // Each row takes exactly ROW_WIDTH bytes, so the third row of a page starts at 432. uiPos
    // moves on with the rows and is where the next page begins.
    for (*puiLen = 0; stInfo.uiPos < uiEnd; ++stInfo.uiPos, *puiLen += ROW_WIDTH) {
        WriteRow(stInfo, stInfo.astEntry[stInfo.auiOrder[stInfo.uiPos]], szText + *puiLen);
        // A row that is shorter than its width goes on with blanks.
        const size_t ulRow = strlen(szText + *puiLen);
        memset(szText + *puiLen + ulRow, ' ', ROW_WIDTH - ulRow);
    }
    return CFG_OK;
}

uint32_t CFG_DBG_QueryNomalMasterMemInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                         DMS_MSG *pstRsp)
{
    CFG_DBG_MODEL_MEM_INFO &stInfo = *pstQuery->pstModelMem;
    auto Write = [&](QueryText &text) -> uint32_t {
        if (stInfo.uiPos == 0) {
            if (uint32_t uiRet = text.Add(CFG_DBG_FmtDBMemInfoModelDispHead))
                return uiRet;
            // The count below walks through the names that this call lists, so the two cannot
            // change places.
            if (uint32_t uiRet = CFG_DBG_GetTblNameList(pstQuery, pstLocal))
                return uiRet;
            if (uint32_t uiRet = CFG_DBG_StatisticMasterDbSpecalTblMemInfo(pstQuery, pstLocal))
                return uiRet;
        }
        return text.Add([&](char *szText, uint32_t uiSize, uint32_t *puiLen) {
            return CFG_DBG_FmtMemInfoOfModelTbales(pstQuery, szText, uiSize, puiLen);
        });
    };
    // If no model was found, uiPos and uiNum are both 0 and no further rows are announced.
    return AnswerPage(*pstQuery, puiDone, pstLocal, pstRsp, Write, [&] { return stInfo.uiPos < stInfo.uiNum; });
}

uint32_t CFG_DBG_QueryMasterDBMemInfoByModel(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone,
                                             CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    // A block that is already there belongs to a display under way; a new one would start it again
    // at the first row.
    if (!pstQuery->pstModelMem)
        if (uint32_t uiRet = CFG_DBG_InitModelTableMemoryInfo(pstQuery, pstLocal))
            return uiRet;
    return CFG_DBG_QueryNomalMasterMemInfo(pstQuery, puiDone, pstLocal, pstRsp);
}

/*
 * Formats database information as text for the debug displays, part of it by handing the request
 * on to platform routines with the local data. The operation display puts together three parts:
 * the names of the databases, the records of the requested type, and the records of the candidate
 * databases. Its parts are functions that build their own TraceOutput from the same pvOutput and
 * pfnPrint, so their lines land in the same stream in call order.
 */
#include "debug/display/database_display.h"

#include <algorithm>

#include "debug/trace_record.h"
#include "frame/state/local_data.h"

namespace
{

// Size of the block that receives one name. It has to agree with the %.64s that prints the name:
// the precision stops at 64 characters, so a name that fills its block without a terminating zero
// is still not read beyond it.
constexpr uint32_t DATABASE_NAME_SIZE = 64;
constexpr char OPERATION_COLUMNS[] =
    "CdbID       DbID        StartTime                CloseTime                DropTime                 CommitTime     "
    "          OpenRet     CloseRet    DropRet     CommitRet   DbName\r\n";

} // namespace

uint32_t CFG_DBG_FormatDBDiffPoints(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    if (uint32_t uiRet = CheckDump({pvOutput, pfnPrint}))
        return uiRet;
    return MIMLIB_DBG_FormatDBDiffPoints(uiType, pvOutput, pfnPrint, g_pstCfgThis);
}

uint32_t CFG_DBG_FormatCfgCommtInformation(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    output.Line(TRACE_BANNER.szBegin);
    MIM_DBG_FormatDBInformation(pvOutput, pfnPrint, g_pstCfgThis);
    output.Line(DUMP_END);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatDbOperationRecord(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                         const uint32_t *)
{
    constexpr char END[] = "\r\n******************************END****************************\r\n";
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    output.Head("\r\n**********************DB INFORMATION BEGIN********************\r\n");
    output.Line("Number DbName\r\n");
    CFG_DBG_DisplayAllDb(pvOutput, pfnPrint);
    output.Line(END);
    output.Line("\r\n**********************DB OPERATION BEGIN*********************\r\n\r\n");
    output.Line(OPERATION_COLUMNS);
    CFG_DBG_DisplayALLDbOperationRecord(uiType, pvOutput, pfnPrint);
    output.Foot(END);

    // Neither lookup can stop the display. If the ID of the running database is not found, the
    // heading shows CFG_DB_NONE and 0; if just the count fails, it shows the real ID and 0.
    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0;
    if (CFG_GetRDBID(OwnLogicalSystem(), 0, &uiRdbId, g_pstCfgThis))
        uiRdbId = CFG_DB_NONE;
    else if (CMF_TPC_GetActiveCDBNum(uiRdbId, &uiNum))
        uiNum = 0;
    output.Line("\r\n*******CDB OPERATION BEGIN  Curr CDB num %u from rdb %u***************\r\n\r\n", uiNum, uiRdbId);
    output.Line(OPERATION_COLUMNS);
    CFG_DBG_DisplayALLDbOperationRecord(CFG_DBG_TYPE_CANDIDATE_OPERATION, pvOutput, pfnPrint);
    output.Foot(END);
    return CFG_OK;
}

uint32_t CFG_DBG_DisplayALLDbOperationRecord(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output)
        return CFG_ERR_BASE;
    // The record type chooses which trace OldestFirst walks, so the same row layout serves both
    // tables above, and OPERATION_COLUMNS has to stay in step with this format.
    OldestFirst<const CMF_DB_OPER_REC>(uiType, [&](const CMF_DB_OPER_REC &stRec) {
        output.Line("0x%08x  0x%08x  %s  %s  %s  %s  0x%08x  0x%08x  0x%08x  0x%08x  %s\r\n", stRec.uiCdbId,
                    stRec.uiDbId, TimeText(stRec.stStart).szText, TimeText(stRec.stClose).szText,
                    TimeText(stRec.stDrop).szText, TimeText(stRec.stCommit).szText, stRec.uiOpenRet, stRec.uiCloseRet,
                    stRec.uiDropRet, stRec.uiCommitRet, stRec.szName);
    });
    return CFG_OK;
}

uint32_t CFG_DBG_DisplayAllDb(void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    const TraceOutput output(pvOutput, pfnPrint);
    uint32_t uiNum = 0;
    if (!g_pstCfgThis || !output)
        return 1;
    // The names are fetched in two calls: this one passes no array and learns the count, the
    // second fills the blocks made for that count. No databases, or a failed count, is reported as
    // 0 with nothing printed.
    if (DBINIT_GetDatabaseNamesEx(&uiNum, nullptr) || uiNum == 0)
        return 0;
    // The second call writes uiNum again, so the room is kept apart. With room for 3 names and a
    // second answer of 5, std::min limits the rows to 3, and the release still covers the 3 slots
    // that were made.
    const uint32_t uiRoom = uiNum;
    char **ppcNames = NewBlock<char *>(g_pstCfgThis, uiRoom);
    if (!ppcNames)
        return 1;
    bool bDone = true;
    for (uint32_t n = 0; n < uiRoom && bDone; ++n)
        bDone = (ppcNames[n] = NewBlock<char>(g_pstCfgThis, DATABASE_NAME_SIZE)) != nullptr;
    bDone = bDone && DBINIT_GetDatabaseNamesEx(&uiNum, ppcNames) == CFG_OK;
    for (uint32_t n = 0; bDone && n < std::min(uiNum, uiRoom); ++n)
        output.Line("%u      %.64s\r\n", n + 1, ppcNames[n]);
    CFG_DBG_FreeDbInfo(ppcNames, uiRoom);
    return bDone ? 0 : 1;
}

void CFG_DBG_FreeDbInfo(char **ppcNames, uint32_t uiNum)
{
    if (!ppcNames)
        return;
    // The names go before the array, because the array is what leads to them.
    for (uint32_t n = 0; n < uiNum; ++n)
        FreeBlock(ppcNames[n]);
    FreeBlock(ppcNames);
}

/*
 * Carries the table of renumbered indexes to the other board in chunks, and has two helpers for
 * opening and emptying databases. Extraction walks the depository's table and keeps its place
 * between calls in the walk structure. The header of a chunk tells the receiver whether it begins
 * the table or continues it; restore empties its own table for a beginning chunk and then inserts
 * record by record. The backup type for the model's version takes part with functions that move no
 * data.
 */
#include "restore/database/index_refresh.h"

#include "backup/payload.h"
#include "debug/system_box.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/table_order.h"
#include "platform/database/databases.h"
#include "platform/database/records.h"
#include "platform/database/running.h"
#include "platform/log/box.h"
#include "restore/database/database_load.h"

namespace
{

constexpr uint32_t BOX_RECORDS = 34;

uint32_t DepositoryId(uint32_t &uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_GetDepositoryDBID(&uiDbId, pstLocal);
    if (uiRet)
        CFG_DEBUG("IndexFresh: no depository database, 0x%x\r\n", uiRet);
    return uiRet;
}

uint32_t ReportRecord(uint32_t uiRet, uint32_t uiNo, uint32_t uiNum, const CFG_INDEX_FRESH_REC &stRec,
                      CFG_LOCAL_DATA *pstLocal)
{
    // The fixed text has 84 characters, and six decimal numbers of up to 10 digits and one of 8
    // hexadecimal digits add at most 68, so the line fits uncut.
    char szText[192];
    snprintf(szText, sizeof(szText),
             "Backup IndexFresh result wrong. Loop=%u num=%u pkgindex=%u cid=0x%08x fid=%u oldindex=%u newindex=%u",
             uiNo, uiNum, stRec.uiPkgIndex, stRec.uiClassId, stRec.uiFieldId, stRec.uiOldIndex, stRec.uiNewIndex);
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "%s", szText);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet, "%s", szText);
    CMF_WriteDebugInfoToBox(uiRet, BOX_RECORDS, nullptr);
    return Fail(uiRet, "InsertOne");
}

} // namespace

uint32_t CFG_DRM_RestoreAndOpenSpecDB(const char *szPath, CFG_SPECMERGE_DB *pstDb)
{
    if (!szPath || !pstDb)
        return Fail(CFG_ERR_PARA_NULLPTR, "SpecDB");
    *pstDb = {CFG_DB_NONE, CFG_DB_NONE, 0};
    // The result is reset before this call and uiOpen is set from its return code, so after a
    // failure uiOpen is 0 and the identifier must not be used.
    const uint32_t uiRet = RestoreAndOpen(szPath, CFG_SPECMERGE_DB_NAME, "", &pstDb->uiDbId);
    pstDb->uiOpen = uiRet == CFG_OK;
    return uiRet;
}

uint32_t CFG_DeleteAllRecord(uint32_t uiDbId, uint32_t uiTblId, CFG_LOCAL_DATA *)
{
    const auto usTblId = static_cast<uint16_t>(uiTblId);
    uint32_t uiNum = 0;
    // Counting first makes an empty table a success without a delete call.
    if (uint32_t uiRet = CMF_TPC_CountMatchingRecs(CFG_DB_NONE, uiDbId, usTblId, nullptr, &uiNum))
        return Fail(uiRet, "CountRecs");
    return Report(uiNum ? CMF_TPC_DeleteRec(CFG_DB_NONE, uiDbId, usTblId, nullptr, nullptr) : CFG_OK, "DeleteRec");
}

// ---- The model's version: both boards read it from their own packages

uint32_t CFG_Baktype_CreateMimVersionExtractNext(void *, uint16_t *pusLen, void *, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    *pusLen = 0;
    *pucIsEnd = 1;
    return CFG_OK;
}

uint32_t CFG_Baktype_CreateMimVersionRestore(uint32_t, void *, CFG_LOCAL_DATA *)
{
    return CFG_OK;
}

uint32_t CFG_BO_HA_CreateMimVersionReverse(uint32_t, void *, uint32_t, CFG_LOCAL_DATA *)
{
    return CFG_OK;
}

// ---- Renumbered indexes

uint32_t CFG_Baktype_CreateIndexFreshExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t HEAD = sizeof(CFG_INDEX_FRESH_CHUNK), REC = sizeof(CFG_INDEX_FRESH_REC);
    auto *pstWalk = static_cast<CFG_BAK_WALK *>(pvData);
    // The buffer must hold the header and at least one record, 4 + 20 = 24 bytes, or the walk
    // could never advance.
    if (!pstWalk || *pusLen < HEAD + REC)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "IndexFresh");
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = DepositoryId(uiDbId, pstLocal))
        return uiRet;
    // With 1024 bytes of room, (1024 - 4) / 20 gives 51 records, which fill the 1020 bytes behind
    // the header.
    const auto usMax = static_cast<uint16_t>((*pusLen - HEAD) / REC);
    CMF_DB_RECBUF stBuf{REC, usMax, usMax * REC, REC, static_cast<uint8_t *>(pvOut) + HEAD};
    auto *puiSelect = static_cast<uint32_t *>(pstWalk->pvWalk);
    // Has to be read before the extraction, which replaces the handle. A null handle means that
    // this is the first chunk.
    const uint16_t usContinued = puiSelect != nullptr;
    const uint32_t uiRet = CMF_DbDataExtractNext(CFG_DB_NONE, uiDbId, CFG_TBL_INDEX_FRESH, nullptr, &stBuf, &puiSelect);
    pstWalk->uiDbId = CFG_DB_NONE;
    pstWalk->pvWalk = puiSelect;
    // A non-zero result makes the chunk empty: the length becomes 0 and the end mark is set. The
    // receiver takes a length of 0 as nothing to do.
    const uint16_t usNum = uiRet ? 0 : stBuf.usRecNum;
    const CFG_INDEX_FRESH_CHUNK stHead{usContinued, usNum};
    memcpy(pvOut, &stHead, HEAD);
    *pusLen = usNum ? static_cast<uint16_t>(HEAD + usNum * REC) : 0;
    *pucIsEnd = !usNum || !puiSelect;
    return CFG_OK;
}

uint32_t CFG_Baktype_CreateIndexFreshRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiLen)
        return CFG_OK;
    PayloadReader reader(pvData, uiLen);
    uint16_t ausHead[2];
    // The count in the header is not believed until the bytes are there: 3 records need 60 bytes
    // behind the 4 of the header.
    if (!reader.Take(ausHead) || reader.Left() < ausHead[1] * sizeof(CFG_INDEX_FRESH_REC))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "IndexFresh");
    const auto [usContinued, usNum] = ausHead;
    if (!usNum)
        return CFG_OK;
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = DepositoryId(uiDbId, pstLocal))
        return uiRet;
    // Only a beginning chunk empties the table. Doing it for a continuing one would delete what
    // the chunks before it brought.
    if (!usContinued)
        if (uint32_t uiRet = CFG_DeleteAllRecord(uiDbId, CFG_TBL_INDEX_FRESH, pstLocal))
            return uiRet;
    CFG_INDEX_FRESH_REC stRec;
    for (uint32_t uiNo = 0; uiNo < usNum && reader.Take(stRec); ++uiNo) {
        const uint32_t uiRet = CFG_InsertOneRecord(uiDbId, CFG_TBL_INDEX_FRESH, sizeof(stRec), &stRec);
        // A record that exists already counts as stored, so the loop goes on. Another error ends
        // it, and the records inserted up to then stay.
        if (uiRet && uiRet != PLT_ERR_EXISTS)
            return ReportRecord(uiRet, uiNo, usNum, stRec, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_BO_HA_CreateIndexFreshReverse(uint32_t uiLen, void *pvData, uint32_t uiIsLocalOrder,
                                           CFG_LOCAL_DATA *pstLocal)
{
    return CFG_BO_HA_TableRecReverse(CFG_HA_TBL_INDEX_FRESH, uiLen, pvData, uiIsLocalOrder, pstLocal);
}

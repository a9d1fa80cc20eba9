// Reading and writing records.
//
// A candidate's identifier first reads and writes through that candidate; PLT_DB_NONE means
// the database itself. No conditions: every record. No field list: whole records. Records
// come in the order of the table's key. A select whose conditions give a key, its first
// fields, or a whole index by value takes a time that does not grow with the table.
//
// CMF_TPC_, CMF_DB and CMF_DBInfo_ name the database in three ways and do the same.
#pragma once
#include "platform/database/types.h"

extern "C" {

// ---- At once ----------------------------------------------------------------------------

// As many matches as the buffer wants and takes; PLT_ERR_NOT_FOUND for none.
uint32_t CMF_TPC_SelectAllRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                              const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBSelectAllRec(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                            const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBInfo_SelectAllRecord(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                    const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
// The first match.
uint32_t CMF_TPC_SelectFirstRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBSelectFirstRec(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                              const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBInfo_SelectFirst(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
// A missing record is false and success.
uint32_t CMF_DBInfo_IsRecordExists(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                   bool *pbExists);
// The number may be 0. A missing table is PLT_ERR_NOT_FOUND here.
uint32_t CMF_TPC_CountMatchingRecs(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                   uint32_t *puiNum);
uint32_t CMF_TPC_GetRecordNum(uint32_t uiDbId, uint16_t usTblId, uint32_t *puiNum);
uint32_t CMF_DBGetRecNum(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds, uint32_t *puiNum);
uint32_t CMF_DBInfo_CountRecords(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum);

// Inserts; PLT_ERR_EXISTS when the key is taken.
uint32_t CFG_InsertOneRecord(uint32_t uiDbId, uint16_t usTblId, uint32_t uiLen, const void *pvRec);
uint32_t CMF_MergeTblData(const CMF_DB_TBLREQ *pstReq, const uint8_t *pucRec);
// All matches or, after a failure, none. The number may be left out; 0 is success.
uint32_t CMF_TPC_DeleteRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           uint32_t *puiNum);
// Writes the listed fields, packed in the buffer (uiBufLen says how much is there), into every
// match. PLT_ERR_NOT_FOUND without a match; PLT_ERR_EXISTS, and nothing changed, when a key would
// be there twice.
uint32_t CMF_TPC_UpdateRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           const CMF_DB_FIELDS *pstFields, const CMF_DB_RECBUF *pstBuf);

// ---- Step by step -----------------------------------------------------------------------
// A select goes on behind the last record that it delivered, so others may write between two
// fetches. It ends with its database or candidate.

uint32_t CMF_TPC_BeginSelect(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                             const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect);
uint32_t TPC_BeginSelect(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                         const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect);
uint32_t CMF_DBBeginSelect(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect);
uint32_t CMF_DBInfo_BeginSelect(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect);
// The next records, at most usRecNum; fewer at the end are success. The call after that gives
// PLT_ERR_NOT_FOUND and touches nothing. Only the select's number is looked at.
uint32_t CMF_TPC_FetchSelectRec(uint32_t uiCdbId, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf);
uint32_t TPC_FetchSelectRec(uint32_t uiCdbId, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBFetchSelectRec(uint32_t uiSelect, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBInfo_FetchSelect(const CMF_DB_REF *pstRef, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf);
// An unknown number is success.
uint32_t CMF_TPC_EndSelect(uint32_t uiCdbId, uint32_t uiSelect);
uint32_t TPC_EndSelect(uint32_t uiCdbId, uint32_t uiSelect);
uint32_t CMF_DBEndSelect(uint32_t uiSelect);
// Ends every select on that candidate.
uint32_t CMF_TPC_ReleaseAllHandles(uint32_t uiCdbId);

// Whole records in chunks. *ppuiSelect is null at the start; in between it points to a block
// with the select's number, which the caller frees with QEB_Free_F when it breaks off. It is
// null again as soon as the last record was delivered, so an end mark can go with that chunk.
// An empty table: success and 0 records.
uint32_t CMF_DbDataExtractNext(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                               CMF_DB_RECBUF *pstBuf, uint32_t **ppuiSelect);

} // extern "C"

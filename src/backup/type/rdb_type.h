// The running database itself travels to the standby and replaces the one there.
#pragma once
#include "backup/type/file_object.h"

// What a running database needs and its file does not hold: the numbers in use, the temporary tables.
uint32_t RebuildBesideRecords(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_BAK_EXTRACT_FN CFG_Baktype_RestoreRdbExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_RestoreRdbRestore;
CFG_BAK_FREE_FN CFG_RestoreRdbBakFree;
uint32_t CFG_SlaveRestoreRDB(const CFG_BAK_FILE_REC *pstHead, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetRDBDesOnIssu(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportLastDbError(uint32_t uiError, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);

// Tables that are not part of the database's file.
CFG_BAK_EXTRACT_FN CFG_Baktype_SyncTmpTblDataExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_SyncTmpTblDataRestore;
uint32_t CFG_ExtractTblData(CMF_TMPQUERY *pstCursor, void *pvOut, uint16_t *pusLen, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

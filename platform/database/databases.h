// Databases: their life, their files, their names and descriptions.
//
// A database lives in memory until it is dropped; opening and closing change nothing about
// that. A name that is used again gets the identifier that it had before. Folders, modes,
// parameter blocks and reserved arguments are accepted and not looked at.
#pragma once
#include "platform/database/types.h"

extern "C" {

// ---- Life -------------------------------------------------------------------------------

// An empty database. The name has at most 63 characters; one in use is PLT_ERR_EXISTS.
uint32_t CMF_TPC_CreateDB(const char *pcDbName, const char *pcPath, const CMF_DB_DEF *pstDef, CFG_LOCAL_DATA *pstLocal);
// The identifier of a created or restored database; PLT_DB_NO_NAME when there is none.
uint32_t CMF_TPC_OpenDB(const char *pcDir, const char *pcDbName, uint32_t *puiDbId);
uint32_t CMF_DBOpenDB(const char *pcDir, const char *pcDbName, uint32_t *puiDbId);
uint32_t CMF_TPC_GetDBId(const char *pcDbName, uint32_t *puiDbId);
// Content and identifier stay good until the drop.
uint32_t CMF_TPC_CloseDB(uint32_t uiDbId);
uint32_t CMF_DBCloseDB(uint32_t uiDbId);
// Removes the database with its candidates and selects, open or not. Files stay.
uint32_t CMF_TPC_DropDB(const char *pcDbName, uint32_t uiMode);
uint32_t CMF_DBDropDB(const char *pcDbName, uint32_t uiMode);
uint32_t CMF_DBInfo_DropDB(const CMF_DB_REF *pstRef, uint32_t uiMode);
// Keep all other threads out of the store, for work that takes more than one call.
uint32_t CMF_OperRdbSema_P(void);
uint32_t CMF_OperRdbSema_V(void);

// ---- Files ------------------------------------------------------------------------------
// A restore reads the file, checks all of it and makes a database of that name. After a
// failure there is none; a name in use is PLT_ERR_EXISTS and its database stays.

// Also out of an archive, as PLT_StoreLoad.
uint32_t CMF_TPC_Restore(const char *pcFile, const char *pcDbName, const char *pcDir, uint32_t uiMode, void *pvPara,
                         uint32_t uiRsv1, uint32_t uiRsv2);
// The same, and its data model must be the master database's. *puiOpenFailed: 1 when the file
// itself could not be read, 0 otherwise, also for another model.
uint32_t CMF_TPC_RestoreWithMimCheck(const char *pcFile, const char *pcDbName, const char *pcDir, uint32_t uiMode,
                                     void *pvPara, uint32_t uiRsv, uint32_t uiCid, uint32_t *puiOpenFailed);
// Restores and opens.
uint32_t MIM_DRM_RestoreWholeDb(const char *pcFile, const char *pcDbName, uint32_t uiNameLen, uint32_t *puiDbId,
                                uint32_t uiMode);
// From plain database files only.
uint32_t CMF_TPC_Restore_NotZip(const char *pcFile, const char *pcDbName, const char *pcDir, uint32_t uiMode,
                                void *pvPara, uint32_t uiRsv);
uint32_t CMF_DBRestoreFile(const char *pcFile, const char *pcDbName, const char *pcDir, uint32_t uiMode, void *pvPara,
                           uint32_t uiRsv);
uint32_t DB_Restore(const char *pcFile, const char *pcDbName);
// An application's master database; a missing file is PLT_DB_NO_APPLICATION_FILE.
uint32_t CMF_DBRestoreDB(const char *pcFile, const char *pcDbName);

// Opens the applications' base information, "data/baseinfo", as "PR_APPDATA" and makes it the
// board's application database (environment value 2). The host does it before the component
// is constructed.
uint32_t PLT_OpenAppDatabase(void);
// While it is locked, writes to its records give PLT_DB_LOCKED.
void PLT_LockAppDatabase(bool bLocked);

// As PLT_StoreSave; KEL_ErrorNoGet says why a write failed. The caller has stored the indexes
// and holds the lock for physical copies.
uint32_t CMF_TPC_BkpPhy(uint32_t uiDbId, const char *pcFile);
uint32_t CMF_DBInfo_ResetBkpProgress(const CMF_DB_REF *pstRef);
// The folder of applications' database files, with a slash at its end; room for 256 bytes.
uint32_t CMF_GetMainAppdbFullPath(char *pcPath);
// 1 while a file is read or written.
extern uint32_t g_bCmfDbBusyFlag;

// ---- Names and descriptions -------------------------------------------------------------

// At most 16 bytes with the zero; a longer name is PLT_ERR_ARGUMENT.
uint32_t CMF_TPC_GetDBName(uint32_t uiDbId, char *pcDbName);
uint32_t CMF_DBGetDBName(uint32_t uiDbId, char *pcDbName);
uint32_t CMF_DBInfo_GetDBName(const CMF_DB_REF *pstRef, char *pcDbName);
// At most 64 bytes.
uint32_t DB_GetDBName(uint32_t uiDbId, char *pcDbName);
// The names of all databases, 64 bytes each, in the order of their identifiers. In: room; out:
// names written. Without an array: only the number.
uint32_t DBINIT_GetDatabaseNamesEx(uint32_t *puiNum, char **ppcNames);

// Copies the description and fills the rest of the room with zeros, so that a shorter, older
// one can be completed and written back whole. The length stays as it was.
uint32_t CMF_TPC_GetDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc);
uint32_t CMF_TPC_GetRDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc);
uint32_t CMF_DBGetDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc);
// A running database's description, 15,572 bytes.
uint32_t MIM_RDB_ReadDescOf(uint32_t uiDbId, uint8_t *pucDesc);
// Replaces it; at most 24,576 bytes.
uint32_t CMF_TPC_SetDBDesc(const char *pcDbName, const uint8_t *pucDesc, uint32_t uiLen);
// The fixed description, 256 bytes: what a specification database says of itself.
uint32_t CMF_TPC_GetDBFixDesc(const char *pcDbName, uint8_t *pucDesc);

} // extern "C"

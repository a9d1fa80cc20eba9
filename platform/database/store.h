// The store behind all database services, for what lies deeper than they: the data model,
// the depository, the program that saves, tests.
//
// Copies of a database share what is equal. So a snapshot takes one step, a candidate costs
// what it changes, and a difference between two databases that come from one another costs
// what differs. None of it grows with the number of records.
#pragma once
#include "platform/database/types.h"

extern "C" {

// The one insert behind all others. The record has the table's length; PLT_ERR_EXISTS when its
// key is taken. Candidate PLT_DB_NONE: into the database itself.
uint32_t PLT_StoreInsert(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const void *pvRec, uint32_t uiLen);

// Every change of a candidate, in table and key order: the record when the key was first
// touched, and the one now. What was changed back is no change. The visitor may write into
// the databases; the walk goes on over what was there at its beginning.
uint32_t PLT_StoreChanges(uint32_t uiCdbId, PLT_CHANGE_FN pfnVisit, void *pvCtx);
// The same between two databases, A being the older one.
uint32_t PLT_StoreDiff(uint32_t uiDbIdA, uint32_t uiDbIdB, PLT_CHANGE_FN pfnVisit, void *pvCtx);
// Writes one change, whatever stands there: the new record takes the place of the one with
// its key, or the old one is deleted. One that is gone already is success.
uint32_t PLT_StoreApply(uint32_t uiCdbId, uint32_t uiDbId, const PLT_CHANGE *pstChange);
// Two candidates of one database exchange their changes.
uint32_t PLT_StoreExchange(uint32_t uiCdbId, uint32_t uiOtherId);
// A further database with the content of this moment. It is dropped like any other.
uint32_t PLT_StoreSnapshot(uint32_t uiDbId, const char *szDbName, uint32_t *puiDbId);

// Writes the database as it is at this moment, without temporary tables. Others go on reading
// and writing meanwhile. Whatever happens, the old file or the new one stands there whole.
uint32_t PLT_StoreSave(uint32_t uiDbId, const char *szPath);
// From a database file, or an archive with a member "config.dat", which may be such an archive
// once more. PLT_DB_DAMAGED for a file that is none, PLT_ERR_EXISTS for a name in use; then no
// database is made.
uint32_t PLT_StoreLoad(const char *szPath, const char *szDbName, uint32_t *puiDbId);
// The description of such a file. In: room; out: length.
uint32_t PLT_ReadDesc(const char *szPath, uint8_t *pucDesc, uint32_t *puiLen);

// A table with a fixed number.
uint32_t PLT_CreateTblById(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_TBLDEF *pstDef);
// The table is left out of files from now on.
uint32_t PLT_SetTblTemporary(uint32_t uiDbId, uint16_t usTblId);

} // extern "C"

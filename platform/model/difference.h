// Difference databases, from which the ECM writes command text, and the cache of prepared ones.
//
// Such a database has, for each changed class, the class's table with the new rows (the old
// ones of deleted objects), and the table "difflist": u32 number, u32 class, u32 object, u16
// operation (0 create, 1 set, 2 delete), u32 virtual system. Rows that are not listed are those of
// objects that changed ones refer to, so that a text can name them.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

struct MIM_DIFFDB_CACHE {
    uint32_t uiTdbId /* 0xFFFFFFFF none */, uiSourcePoint, uiTargetPoint;
    uint16_t usSessionId;
    int32_t iUseCount; // the component counts it down itself
    uint32_t uiIdle;   // minutes
};

// The session's uncommitted changes.
uint32_t CMF_DiffDB_InitForPreview(uint32_t uiTdbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// What leads from one database to the other; made for a worker thread.
uint32_t CMF_DiffDB_InitForCheckPoint(uint32_t uiTdbId, uint16_t usSessionId, uint32_t uiSourceDbId,
                                      uint32_t uiTargetDbId, CFG_LOCAL_DATA *pstLocal);
// The same for the changes of the candidate that was moved to the session (uiSyncTgtDB).
uint32_t CMF_DiffDB_InitForSpecificSync(uint32_t uiTdbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Two databases with the objects that changed between two configuration identifiers of the
// session's virtual system, as they were at each, with what they refer to. Both stand in the session's record, too;
// DEP_SessionClearIncrSyncTrans drops them. A missing checkpoint: PLT_ERR_CHECKPOINT_MISSING.
uint32_t CMF_CreateIncrSyncSourceAndTargetDB(uint16_t usSessionId, uint32_t uiSourcePoint, uint32_t uiTargetPoint,
                                             uint32_t *puiSourceDbId, uint32_t *puiTargetDbId,
                                             CFG_LOCAL_DATA *pstLocal);

// Empties the slot, which gets its object when it has none; drops no database.
void CMF_DiffDBCache_Init(MIM_DIFFDB_CACHE **ppstSlot);
// Keeps the database, in use once, in the place of the one that the slot had.
uint32_t CMF_DiffDBCache_Cache(MIM_DIFFDB_CACHE **ppstSlot, uint32_t uiTdbId, uint32_t uiSourcePoint,
                               uint32_t uiTargetPoint, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// The database when all three fit, in use once more; else 0xFFFFFFFF.
uint32_t CMF_DiffDBCache_ObtainTDB(MIM_DIFFDB_CACHE *pstCache, uint32_t uiSourcePoint, uint32_t uiTargetPoint,
                                   uint16_t usSessionId);
// Once a minute: drops a database that nobody has used for 10 minutes.
void CMF_DiffDBCache_Aging(MIM_DIFFDB_CACHE **ppstSlot, CFG_LOCAL_DATA *pstLocal);
// Drops the database and frees the slot's object.
void CMF_DiffDBCache_Destruct(MIM_DIFFDB_CACHE **ppstSlot, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

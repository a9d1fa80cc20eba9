// Indexes that a new specification renumbered: the standby gets the list of old and new ones.
#pragma once
#include "backup/registry.h"

inline constexpr char CFG_SPECMERGE_DB_NAME[] = "specmerge";
inline constexpr uint16_t CFG_TBL_INDEX_FRESH = 50; // of the depository's database

#pragma pack(push, 1)
struct CFG_INDEX_FRESH_REC {
    uint32_t uiPkgIndex;
    uint32_t uiClassId;
    uint32_t uiFieldId;
    uint32_t uiOldIndex;
    uint32_t uiNewIndex;
};
struct CFG_INDEX_FRESH_CHUNK {
    uint16_t usContinued; // not 0: more of what came before, which stays
    uint16_t usNum;
    CFG_INDEX_FRESH_REC astRec[];
};
#pragma pack(pop)
static_assert(sizeof(CFG_INDEX_FRESH_REC) == 20 && offsetof(CFG_INDEX_FRESH_CHUNK, astRec) == 4);

struct CFG_SPECMERGE_DB {
    uint32_t uiReserved; // 0xFFFFFFFF
    uint32_t uiDbId;
    uint32_t uiOpen; // 1 once it was restored
};

extern "C" {

uint32_t CFG_DRM_RestoreAndOpenSpecDB(const char *szPath, CFG_SPECMERGE_DB *pstDb); // for other components
uint32_t CFG_DeleteAllRecord(uint32_t uiDbId, uint32_t uiTblId, CFG_LOCAL_DATA *pstLocal);

// Backup types 94, which carries nothing, and 95.
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateMimVersionExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateMimVersionRestore;
CFG_BAK_REVERSE_FN CFG_BO_HA_CreateMimVersionReverse;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateIndexFreshExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateIndexFreshRestore;
CFG_BAK_REVERSE_FN CFG_BO_HA_CreateIndexFreshReverse;

} // extern "C"

// When the application databases are ready, the component restores its own classes from them:
// a table names the function for each class.
#pragma once
#include "frame/state/product_hook.h"

#pragma pack(push, 4)
struct CFG_CLASS_RESTORE_ENTRY {
    uint32_t uiClassId; // 0 ends the table
    uint32_t uiRecLen;
    CFG_CLASS_RESTORE pfn; // null: nothing to restore
};
#pragma pack(pop)
static_assert(sizeof(CFG_CLASS_RESTORE_ENTRY) == 16);

inline constexpr uint32_t CFG_ENV_APPDB_ID = 2; // platform value that names the application database

extern "C" {

extern const CFG_CLASS_RESTORE_ENTRY g_astCfgRestoreTypeFuncTbl[21];

CFG_MSG_FN CFG_AppDbReadyNotifyMsgProc;
uint32_t CFG_ProcAppDbReadyNotify(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_RestoreDataOnAppDbReadyNtf(uint32_t uiDbId, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreClassData(uint32_t uiSelect, uint32_t uiNum, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
// From the table, then from the product; 0 and null when nobody knows the class.
void CFG_GetRestoreInfoByClassId(uint32_t uiClassId, uint32_t *puiLen, CFG_CLASS_RESTORE *ppfnRestore);

// Up to uiNum records of uiLen bytes that match.
uint32_t CFG_GetRecordFromAppDB(uint32_t uiClassId, const CMF_DB_CONDS *pstConds, void *pvRec, uint32_t uiLen,
                                uint32_t uiNum);

// Virtual systems after a start.
uint32_t CFG_AdjustVsStatus(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // one that was stopped
// It has its configuration from the former active board. A file that is chosen for it waits for the next start.
bool StandsStillInTakeOver(uint32_t uiLrID, uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsCfg2DBPrepareRestoreAfterLsStart(const CMF_VS_REC *pstVs, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsRestoreAfterLsStartByDat(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal);

// Checkpoints: those of virtual systems that are gone are deleted, all others write-protected.
void CFG_ClearCrapVsCkpDir(CFG_LOCAL_DATA *pstLocal);
void CFG_ChmodCkpFile(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

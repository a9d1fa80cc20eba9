// The standby rebuilds sessions and candidate databases from the master's images.
#pragma once
#include "cfg.h"

#pragma pack(push, 1)
// A depository begins, and ends with the master's result.
struct CFG_BAK_DEP_START {
    uint16_t usSessionId;
    uint32_t uiSaveCkp;
};
struct CFG_DESTROY_DEP_BAK {
    uint16_t usSessionId;
    uint8_t ucChangeLog;
    uint8_t ucIsTrial; // older peers send 0
    uint32_t uiResult;
};
// Rows of a temporary table; they follow.
struct CFG_BAK_TBL_BLOCK {
    uint32_t uiMark; // 0xFFFFFFFF
    uint32_t uiRes;
    uint16_t usTableId;
    uint16_t usRecNum;
    uint32_t uiRecLen;
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_DEP_START) == 6 && sizeof(CFG_DESTROY_DEP_BAK) == 8 && sizeof(CFG_BAK_TBL_BLOCK) == 16);

extern "C" {

// pvImage: a CFG_BAK_SSN_REC of today's layout. The first argument is not read.
uint32_t CFG_BakRestoreCreateSsn(uint32_t uiRes, const void *pvImage, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreSession(CFG_LOCAL_DATA *pstLocal, const CFG_BAK_DEP_START *pstStart);
// Commits or drops the copy, as the master's result says.
uint32_t CFG_BakRestoreDelDep(CFG_LOCAL_DATA *pstLocal, const CFG_DESTROY_DEP_BAK *pstEnd);
uint32_t CFG_BakRestoreTblData(CFG_LOCAL_DATA *pstLocal, const void *pvBlock, uint32_t uiLen);
// What finds the record that has the same key. No conditions: the table has none.
uint32_t CFG_BuildKeyCondForRDB(uint32_t uiDbId, uint16_t usTableId, uint32_t uiRecLen, const void *pvRec,
                                CMF_DB_CONDS *pstConds);
uint32_t CFG_UpdateCfgChgId(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DelAllCdbFromSession(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DelAllCdbFromVsCreate(uint32_t uiLrID, uint32_t uiVrID); // for other components

} // extern "C"

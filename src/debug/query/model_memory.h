// How much memory of the master database each data model takes, summed over sixteen tables.
#pragma once
#include "debug/query/database_query.h"

// Size of the slot arrays; a slot number means the same table in ausTblId, auiTblMem and astSlot.
inline constexpr uint32_t CFG_MODEL_MEM_TBL_NUM = 16;
// Models beyond this number are not shown, and their records are not counted.
inline constexpr uint32_t CFG_MODEL_MEM_MAX_NUM = 1024;

// One table's part in one model, filled while its records are read; it stays zero if the model has
// none there.
struct CFG_DBG_MODEL_MEM_SLOT {
    uint32_t uiTblId;
    // With uiTblRecNum it gives the model's share of the table, so both must come from the same
    // count.
    uint32_t uiModelRecNum;
    uint32_t uiTblRecNum;
    uint32_t uiMem; // of the model's records
};
struct CFG_DBG_MODEL_MEM_ENTRY {
    uint16_t usModelId;
    // Sum of uiMem over the slots; the rows are sorted by it.
    uint32_t uiMem;
    CFG_DBG_MODEL_MEM_SLOT astSlot[CFG_MODEL_MEM_TBL_NUM];
};
// State of one display from its first page to its last. With 1024 entries of some 264 bytes it is
// too large for a stack.
struct CFG_DBG_MODEL_MEM_INFO {
    uint32_t uiNum;
    uint32_t uiPos;                           // rows shown
    // Holds places in astEntry; only the first uiNum of them are used.
    uint32_t auiOrder[CFG_MODEL_MEM_MAX_NUM]; // largest first
    uint16_t ausTblId[CFG_MODEL_MEM_TBL_NUM];
    // Read once, before the first row, and 0 where the size could not be read.
    uint32_t auiTblMem[CFG_MODEL_MEM_TBL_NUM]; // of the whole tables
    CFG_DBG_MODEL_MEM_ENTRY astEntry[CFG_MODEL_MEM_MAX_NUM];
};

extern "C" {

CFG_DBG_QUERY_DB_FN CFG_DBG_QueryMasterDBMemInfoByModel;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryNomalMasterMemInfo;
uint32_t CFG_DBG_InitModelTableMemoryInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal);

// Counting.
uint32_t CFG_DBG_StatisticMasterDbSpecalTblMemInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_statisticModelMemory(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, const char *szTblName,
                                      CFG_LOCAL_DATA *pstLocal);
// Any result but 0 means that the table is not one of the sixteen, and *puiSlot is left alone.
uint32_t CFG_DBG_filterTblForStatisticModelMemoryByTblID(const CFG_DBG_MODEL_MEM_INFO *pstInfo, uint16_t usTblId,
                                                         uint32_t *puiSlot); // 0: it counts
uint32_t CFG_DBG_statisticModelMemoryGetTbl(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, uint32_t *puiRecNum,
                                            uint32_t *puiRecLen, uint32_t *puiSelect);
CFG_DBG_MODEL_MEM_ENTRY *CFG_DBG_getMasterDbModelMemoryHandle(CFG_DBG_MODEL_MEM_INFO *pstInfo,
                                                              uint16_t usModelId); // null: no room

// Showing.
uint32_t CFG_DBG_FmtDBMemInfoModelDispHead(char *szText, uint32_t uiSize, uint32_t *puiLen);
uint32_t CFG_DBG_FmtMemInfoOfModelTbales(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize,
                                         uint32_t *puiLen);
void CFG_DBG_FmtDBMemInfoByModel_Sort(CFG_DBG_MODEL_MEM_INFO *pstInfo);
void CFG_DBG_FmtDBMemInfoByModel_QSR(CFG_DBG_MODEL_MEM_INFO *pstInfo, uint32_t uiFrom);
// Has to run before CFG_DBG_CalTruelyModelMemByModelRecNum, which divides these sizes.
void CFG_DBG_GetStaticTblTruelyMem(CFG_DBG_QUERY_DB_INFO *pstQuery);
uint32_t CFG_DBG_CalTruelyModelMemByModelRecNum(const CFG_DBG_MODEL_MEM_INFO *pstInfo,
                                                const CFG_DBG_MODEL_MEM_ENTRY *pstEntry);

} // extern "C"

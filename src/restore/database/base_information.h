// Merges the tables of the base-information database into a running database, record by record.
#pragma once
#include "cfg.h"

struct CFG_MERGE_ENTRY {
    uint32_t uiClassId;
    uint32_t uiClassId2; // the same
};

extern "C" {

// *pucDone 1: the running database has the base information now.
uint32_t CFG_VerifyBaseInfo(uint32_t uiBaseInfoDbId, uint32_t uiRdbId, uint32_t uiReserved, uint8_t *pucDone,
                            CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeDB(uint32_t uiSrcDbId, uint32_t uiDstDbId, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CountMergeNum(uint32_t uiSrcDbId, uint32_t uiReserved, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
// *puiNum comes in as the room of the list.
uint32_t CFG_GetMergeList(uint32_t uiMasterDbId, uint32_t uiSrcDbId, uint32_t uiDstDbId, uint32_t *puiNum,
                          CFG_MERGE_ENTRY *pstList, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeTbl2DB(const MIM_CLASS_INFO *pstClass, uint32_t uiSrcDbId, uint32_t uiDstDbId, uint32_t uiReserved,
                         CFG_LOCAL_DATA *pstLocal);
// The select is the caller's to end.
uint32_t CFG_BeginMergeSelect(uint32_t uiClassId, uint32_t uiSrcDbId, uint32_t uiDstDbId, uint32_t *puiSelect,
                              CMF_DB_TBLINFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BeginMergeData(const MIM_CLASS_INFO *pstClass, uint32_t uiSrcDbId, uint32_t uiDstDbId, uint32_t uiReserved,
                            uint32_t uiSelect, const CMF_DB_TBLINFO *pstInfo, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

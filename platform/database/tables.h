// Tables: making them, and what they say of themselves.
#pragma once
#include "platform/database/types.h"

extern "C" {

// Gives the lowest free number from 1001 on. PLT_ERR_EXISTS when the name is taken.
uint32_t CMF_TPC_CreateTbl(uint32_t uiDbId, const CMF_DB_TBLDEF *pstDef, uint16_t *pusTblId);
uint32_t CMF_TPC_DropTbl(uint32_t uiDbId, uint16_t usTblId);

// By name; PLT_DB_NO_TABLE when there is none.
uint32_t CMF_TPC_GetTblId(uint32_t uiDbId, const char *pcTblName, uint16_t *pusTblId);
uint32_t CMF_DBGetTblId(uint32_t uiDbId, const char *pcTblName, uint16_t *pusTblId);
uint32_t CMF_DBInfo_GetTableId(const CMF_DB_REF *pstRef, const char *pcTblName, uint16_t *pusTblId);

// Number and names of all tables, in the order of their numbers. Names have 16 bytes with the
// zero. In: room; out: names written.
uint32_t CMF_TPC_GetTblCount(uint32_t uiDbId, uint32_t *puiNum);
uint32_t CMF_DBGetTblNum(uint32_t uiDbId, uint32_t *puiNum);
uint32_t CMF_DBInfo_GetTableCount(const CMF_DB_REF *pstRef, uint32_t *puiNum);
uint32_t CMF_TPC_GetTblNames(uint32_t uiDbId, uint32_t *puiNum, char **ppcNames);
uint32_t CMF_DBInfo_GetTableNames(const CMF_DB_REF *pstRef, uint32_t *puiNum, char **ppcNames);
uint32_t DB_GetTblNamesAndCount(uint32_t uiDbId, uint32_t *puiNum, char (*pacNames)[16]);
// All of them in one block that the caller frees.
uint32_t CMF_DBInfo_GetAllTableName(const CMF_DB_REF *pstRef, uint32_t *puiNum, char (**ppacNames)[16]);

// Name, number and length of records, number of fields and indexes.
uint32_t CMF_TPC_GetTblInfo(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo);
uint32_t TPC_GetTblInfo(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo);
uint32_t CMF_DBGetTblInfo(uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo);
uint32_t CMF_DBInfo_GetTableInfo(const CMF_DB_REF *pstRef, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo);
// Fields in record order, and indexes. In: room; out: entries written.
uint32_t CMF_DBInfo_GetAllFields(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum, CMF_DB_FIELD *pstFields);
uint32_t CMF_DBInfo_GetAllIndices(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum,
                                  CMF_DB_INDEX *pstIndices);
// Fields and key in one block that the caller frees.
uint32_t MIM_LIB_GetTblInfo(uint32_t uiDbId, uint16_t usTblId, MIM_TBL_INFO **ppstInfo);
// Tables whose records do not fit their definition. Each record is measured before it is kept, so
// these were damaged in memory. In: room; out: entries written.
uint32_t DB_CheckDBAllRelDes(uint32_t uiDbId, uint16_t *pusTblIds, uint32_t *puiNum);

// The number of a class's table in the running database, and the class of a table;
// PLT_ERR_NOT_FOUND when the model has none.
uint16_t CMF_GetTabIdByClassId(uint32_t uiClassId);
uint32_t MIM_LIB_GetDimCidByDBTblId(uint32_t uiMasterDbId, uint16_t usTblId, uint32_t *puiClassId);
// Bytes of all field values of a class.
uint32_t CMF_GetRecordLen(uint32_t uiClassId, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);
// The numbers of all fields of a class, for selects on its table.
uint32_t CFG_GetFilterFieldListAll(const MIM_CLASS_INFO *pstClass, CMF_DB_FIELDS *pstFields, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

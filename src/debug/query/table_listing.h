// Pages of a database query: records in columns, and the lists of tables, fields and indexes.
// Fields that hold secrets are not shown.
//
// szText has room for uiSize characters; *puiLen gets how many were written.
#pragma once
#include "debug/query/database_query.h"

extern "C" {

uint32_t CFG_DBG_QueryTblData(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, uint32_t *puiDone,
                              CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp);
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryTblList;
uint32_t CFG_DBG_QueryTblField(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, uint32_t *puiDone,
                               CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp);
uint32_t CFG_DBG_QueryTblIndex(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, uint32_t *puiDone,
                               CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp);

// Records.
uint32_t CFG_DBG_GetDbFieldList(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_FmtTblDataHeadField(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen);
uint32_t CFG_DBG_FmtTblDataHeadName(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen);
uint32_t CFG_DBG_FillRecords(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_StoreRecStr(CFG_DBG_QUERY_DB_INFO *pstQuery, const uint8_t *pucRec, char *szText, uint32_t uiSize,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_GetRecordWidth(const CMF_DB_FIELD *pstFields, uint32_t uiNum);
uint32_t CFG_DBG_GetOneFieldRecordWidth(const CMF_DB_FIELD *pstFields, uint32_t uiNum, const char *szField); // 0 none
uint32_t CFG_DBG_GetDbBaseTypeFromDbExtType(uint32_t uiExtType, uint32_t *puiBaseType);
bool CFG_DBG_IsQueryEnd(const CFG_DBG_QUERY_DB_INFO *pstQuery);

// The other lists.
uint32_t CFG_DBG_FmtTblHead(const CMF_DB_FIELD *pstTemplate, uint32_t uiNum, char *szText, uint32_t uiSize,
                            uint32_t *puiLen);
uint32_t CFG_DBG_FmtTblListHead(char *szText, uint32_t uiSize, uint32_t *puiLen);
uint32_t CFG_DBG_FmtTblFieldHead(char *szText, uint32_t uiSize, uint32_t *puiLen);
uint32_t CFG_DBG_FmtTblIndexHead(char *szText, uint32_t uiSize, uint32_t *puiLen);
uint32_t CFG_DBG_QueryTblName(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_GetTblFiledInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_QueryTblFldList(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen);
uint32_t CFG_DBG_GetTblIdxInfo(CFG_DBG_QUERY_DB_INFO *pstQuery, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_QueryTblIndexList(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen);

} // extern "C"

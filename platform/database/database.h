#pragma once
#include "platform/database/types.h"
#include "platform/forward.h"
#include "platform/system/system.h"
#include <cstddef>
#include <cstdint>
#include <cstdio>

extern "C" {

extern uint32_t g_uiMasterDBId;
extern uint32_t g_bCmfDbBusyFlag;

// Inside interface
uint32_t PLT_StoreInsert(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const void *pvRec, uint32_t uiLen);
uint32_t PLT_StoreChanges(uint32_t uiCdbId, PLT_CHANGE_FN pfnVisit, void *pvCtx);
uint32_t PLT_StoreDiff(uint32_t uiDbIdA, uint32_t uiDbIdB, PLT_CHANGE_FN pfnVisit, void *pvCtx);
uint32_t PLT_StoreApply(uint32_t uiCdbId, uint32_t uiDbId, const PLT_CHANGE *pstChange);
uint32_t PLT_StoreSave(uint32_t uiDbId, const char *szPath);
uint32_t PLT_StoreLoad(const char *szPath, const char *szDbName, uint32_t *puiDbId);
uint32_t PLT_StoreSnapshot(uint32_t uiDbId, const char *szDbName, uint32_t *puiDbId);
uint32_t PLT_CreateTmpTblById(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_TBLDEF *pstDef);
uint32_t PLT_ReadDesc(const char *szPath, uint8_t *pucDesc, uint32_t *puiLen);

// Databases: life cycle
uint32_t CMF_TPC_CreateDB(const char *pcDbName, const char *pcPath, const CMF_DB_DEF *pstDef, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_TPC_OpenDB(const char *pcDir, const char *pcDbName, uint32_t *puiDbId);
uint32_t CMF_DBOpenDB(const char *pcDir, const char *pcDbName, uint32_t *puiDbId);
uint32_t CMF_TPC_CloseDB(uint32_t uiDbId);
uint32_t CMF_DBCloseDB(uint32_t uiDbId);
uint32_t CMF_TPC_DropDB(const char *pcDbName, uint32_t uiMode);
uint32_t CMF_DBDropDB(const char *pcDbName, uint32_t uiMode);
uint32_t CMF_DBInfo_DropDB(const CMF_DB_REF *pstRef, uint32_t uiMode);
uint32_t CMF_TPC_GetDBId(const char *pcDbName, uint32_t *puiDbId);
uint32_t CMF_OperRdbSema_P(void);
uint32_t CMF_OperRdbSema_V(void);

// Databases from and to files
uint32_t CMF_TPC_Restore(const char *pcFile, const char *pcDbName, const char *pcDir, uint32_t uiMode, void *pvPara,
                         uint32_t uiRsv1, uint32_t uiRsv2);
uint32_t CMF_TPC_Restore_NotZip(const char *pcFile, const char *pcDbName, const char *pcDir, uint32_t uiMode,
                                void *pvPara, uint32_t uiRsv);
uint32_t CMF_TPC_RestoreWithMimCheck(const char *pcFile, const char *pcDbName, const char *pcDir, uint32_t uiMode,
                                     void *pvPara, uint32_t uiRsv, uint32_t uiCid, uint32_t *puiOpenFailed);
uint32_t CMF_DBRestoreFile(const char *pcFile, const char *pcDbName, const char *pcDir, uint32_t uiMode, void *pvPara,
                           uint32_t uiRsv);
uint32_t CMF_DBRestoreDB(const char *pcFile, const char *pcDbName);
uint32_t MIM_DRM_RestoreWholeDb(const char *pcFile, const char *pcDbName, uint32_t uiNameLen, uint32_t *puiDbId,
                                uint32_t uiMode);
uint32_t CMF_TPC_BkpPhy(uint32_t uiDbId, const char *pcFile);
uint32_t CMF_DBInfo_ResetBkpProgress(const CMF_DB_REF *pstRef);
uint32_t CMF_GetMainAppdbFullPath(char *pcPath);

// Names and descriptions
uint32_t CMF_TPC_GetDBName(uint32_t uiDbId, char *pcDbName);
uint32_t CMF_DBGetDBName(uint32_t uiDbId, char *pcDbName);
uint32_t CMF_DBInfo_GetDBName(const CMF_DB_REF *pstRef, char *pcDbName);
uint32_t CMF_TPC_GetDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc);
uint32_t CMF_TPC_GetRDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc);
uint32_t CMF_DBGetDBDesc(const char *pcDbName, uint32_t *puiLen, uint8_t *pucDesc);
uint32_t CMF_TPC_SetDBDesc(const char *pcDbName, const uint8_t *pucDesc, uint32_t uiLen);
uint32_t CMF_TPC_GetDBFixDesc(const char *pcDbName, uint8_t *pucDesc);
uint32_t MIM_RDB_ReadDescOf(uint32_t uiDbId, uint8_t *pucDesc);
uint32_t CMF_GetMasterDbVersionByDBId(uint32_t uiMasterDbId, char *pcVersion);
uint32_t CMF_GetMasterDbVersion(char *pcVersion);

// Tables
uint32_t CMF_TPC_CreateTbl(uint32_t uiDbId, const CMF_DB_TBLDEF *pstDef, uint16_t *pusTblId);
uint32_t CMF_TPC_DropTbl(uint32_t uiDbId, uint16_t usTblId);
uint32_t CMF_TPC_GetTblId(uint32_t uiDbId, const char *pcTblName, uint16_t *pusTblId);
uint32_t CMF_DBGetTblId(uint32_t uiDbId, const char *pcTblName, uint16_t *pusTblId);
uint32_t CMF_DBInfo_GetTableId(const CMF_DB_REF *pstRef, const char *pcTblName, uint16_t *pusTblId);
uint32_t CMF_TPC_GetTblCount(uint32_t uiDbId, uint32_t *puiNum);
uint32_t CMF_DBGetTblNum(uint32_t uiDbId, uint32_t *puiNum);
uint32_t CMF_DBInfo_GetTableCount(const CMF_DB_REF *pstRef, uint32_t *puiNum);
uint32_t CMF_TPC_GetTblNames(uint32_t uiDbId, uint32_t *puiNum, char **ppcNames);
uint32_t CMF_DBInfo_GetTableNames(const CMF_DB_REF *pstRef, uint32_t *puiNum, char **ppcNames);
uint32_t CMF_DBInfo_GetAllTableName(const CMF_DB_REF *pstRef, uint32_t *puiNum, char (**ppacNames)[16]);
uint32_t CMF_TPC_GetTblInfo(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo);
uint32_t CMF_DBGetTblInfo(uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo);
uint32_t CMF_DBInfo_GetTableInfo(const CMF_DB_REF *pstRef, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo);
uint32_t CMF_DBInfo_GetAllFields(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum, CMF_DB_FIELD *pstFields);
uint32_t CMF_DBInfo_GetAllIndices(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum,
                                  CMF_DB_INDEX *pstIndices);
uint32_t CMF_DBInfo_InitByType(uint32_t uiDbType, uint16_t usSessionId, CMF_DB_REF *pstRef);
uint32_t MIM_LIB_GetTblInfo(uint32_t uiDbId, uint16_t usTblId, MIM_TBL_INFO **ppstInfo);
uint16_t CMF_GetTabIdByClassId(uint32_t uiClassId);
uint32_t MIM_LIB_GetDimCidByDBTblId(uint32_t uiMasterDbId, uint16_t usTblId, uint32_t *puiClassId);
uint32_t CMF_GetRecordLen(uint32_t uiClassId, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);

// Records
uint32_t CMF_TPC_SelectAllRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                              const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBSelectAllRec(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                            const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBInfo_SelectAllRecord(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                    const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_TPC_SelectFirstRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBSelectFirstRec(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                              const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBInfo_SelectFirst(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBInfo_IsRecordExists(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                   bool *pbExists);
uint32_t CMF_TPC_CountMatchingRecs(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                   uint32_t *puiNum);
uint32_t CMF_TPC_GetRecordNum(uint32_t uiDbId, uint16_t usTblId, uint32_t *puiNum);
uint32_t CMF_DBGetRecNum(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds, uint32_t *puiNum);
uint32_t CMF_DBInfo_CountRecords(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum);
uint32_t CMF_TPC_DeleteRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           uint32_t *puiNum);
uint32_t CMF_TPC_UpdateRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           const CMF_DB_FIELDS *pstFields, const CMF_DB_RECBUF *pstBuf);
uint32_t CMF_MergeTblData(const CMF_DB_TBLREQ *pstReq, const uint8_t *pucRec);
uint32_t CMF_RestoreRec2RDBFromBaseInfo(uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass, uint32_t uiLsId,
                                        uint32_t uiVsId, const uint8_t *pucRec, uint32_t uiLen);
uint32_t CMF_DBDeleteRecByGen(uint32_t uiDbId, uint16_t usTblId, uint32_t uiGenerator, uint32_t *puiNum);

// Selects, step by step
uint32_t CMF_TPC_BeginSelect(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                             const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect);
uint32_t CMF_TPC_FetchSelectRec(uint32_t uiCdbId, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_TPC_EndSelect(uint32_t uiCdbId, uint32_t uiSelect);
uint32_t CMF_DBBeginSelect(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect);
uint32_t CMF_DBFetchSelectRec(uint32_t uiSelect, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DBEndSelect(uint32_t uiSelect);
uint32_t CMF_DBInfo_BeginSelect(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect);
uint32_t CMF_DBInfo_FetchSelect(const CMF_DB_REF *pstRef, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf);
uint32_t CMF_DbDataExtractNext(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                               CMF_DB_RECBUF *pstBuf, uint32_t **ppuiSelect);
uint32_t CMF_TPC_ReleaseAllHandles(uint32_t uiCdbId);

// Candidate databases
uint32_t CMF_TPC_BeginCDB(uint32_t uiRdbId, uint32_t *puiCdbId);
uint32_t CMF_TPC_CommitCDB(uint16_t usSessionId, uint32_t uiDirect, uint32_t uiVsMode);
uint32_t CMF_TPC_CommitCDBEx(uint32_t uiRdbId, uint32_t uiCdbId);
uint32_t CMF_TPC_RollbackCDB(uint16_t usSessionId);
uint32_t CMF_TPC_RollbackCDBEx(uint32_t uiRdbId, uint32_t uiCdbId);
uint32_t CMF_TPC_RollbackByCDBId(uint32_t uiCdbId);
uint32_t CMF_RollbackCDB(uint16_t usSessionId);
uint32_t CMF_RollbackSession(uint16_t usSessionId);
uint32_t CMF_TransferCDB(uint16_t usSrcSessionId, uint16_t usDstSessionId, uint32_t *puiCdbId);
uint32_t CMF_TPC_GetActiveCDBNum(uint32_t uiRdbId, uint32_t *puiNum);
uint32_t CMF_WriteCDBByAtom(uint32_t uiCdbId, uint32_t uiDbId, uint32_t uiMasterDbId, const DEP_ATOM_CB *pstAtom,
                            CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_WriteSlaveCDBByAtom(uint16_t usSessionId, uint32_t uiCdbId, uint32_t uiDbId, uint32_t uiMasterDbId,
                                 const uint8_t *pucAtom, uint8_t **ppucWritten, CFG_LOCAL_DATA *pstLocal);

// Lists read from a running database
uint32_t CMF_GetVrListFromDB(uint32_t uiCdbId, uint32_t uiDbId, uint32_t *puiNum, CMF_VS_REC **ppstList);
uint32_t CMF_GetVsContainerListFromDB(uint32_t uiCdbId, uint32_t uiDbId, uint32_t *puiNum, CMF_VS_CONTAINER **ppstList);

// Base data, temporary tables and model packages
uint32_t CMF_CreateDBTmpTableAll(uint32_t uiDbId, uint32_t uiLsId, uint32_t uiVsId, uint32_t uiBase);
uint32_t CMF_QueryTmpDataAll4RDB(CMF_TMPQUERY *pstCursor, uint32_t uiRoom, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_RestoreDefaultRecFromFixDb(uint32_t uiFixDbId, uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                            CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_RestoreDefaultRecFromMastDb(uint32_t uiMasterDbId, uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                             uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);
uint32_t MIM_LIB_RestoreIndexOfDefaultRecByClassInfo(uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                                     const uint8_t *pucRec, uint32_t uiLsId, uint32_t uiVsId);
uint32_t MIM_DRM_RestorePkgMaster(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal, uint32_t uiDebug);
uint32_t MIM_DRM_RestorePkgBaseRdb(uint32_t uiRdbId, uint32_t uiFlag);
uint32_t MIM_DRM_RestoreDebugPkgBaseRdb(uint32_t uiRdbId);
uint32_t MIM_DRM_GetAllPkg(uint32_t *puiNum, MIM_DRM_PKG **ppstPkgs);
uint32_t MIM_DRM_SavePkgInfoRec(uint32_t uiIndex, const char *pcPkgName, uint32_t uiStage, uint32_t uiOper,
                                const QEB_SYSTIME *pstStart, const QEB_SYSTIME *pstEnd, uint32_t uiResult);
uint32_t MIM_DRM_IsTestSwitchOn(uint32_t uiSwitch);
uint32_t MIM_DRM_CheckRDBPkgVersionByDBID(uint32_t uiRdbId);

// Data-model library: state and working tables
uint32_t MIM_LIB_Init(uint32_t uiMasterDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_Destroy(CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_GetRsltseqTblId(uint32_t uiVsId, uint32_t uiDepDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_GetCkpinfoTblId(uint32_t uiVsId, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
bool MIM_LIB_IsDuplicateRecord(uint32_t uiRet);

// Specification database and product adaptation files (PAF)
uint32_t MIM_PAF_GetCorrectPafFilePath(const char *pcPaf, char *pcDbFile, char *pcTmpDir);
uint32_t MIM_PAF_VerifyCodeSignature(const char *pcDbFile, uint32_t uiKind);
uint32_t MIM_PAF_DigitalSignatureCheck(const char *pcTmpDir, const char *pcDbFile, const char *pcReference,
                                       uint32_t uiKind, char *pcSigFile);
uint32_t MIM_PAF_DeleteTmpPafDir(const char *pcTmpDir);
void MIM_PAF_DiagLog(uint32_t uiCid, const void *pvRecord, const char *pcDbFile, const char *pcSigFile,
                     uint32_t uiResult);
bool MIM_LCS_IsNoneSpecDb(const char *pcName);
uint32_t MIM_LCS_SetPafStarupPath(const char *pcPath);
uint32_t MIM_LCS_SpecDBExpand(uint32_t uiScope);
uint32_t MIM_LCS_GetSpecDBCrc(uint32_t *puiCrc);
uint32_t MIM_LCS_MergeSpecDB2RDB(uint32_t uiRdbId, uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag,
                                 CFG_LOCAL_DATA *pstLocal);

// Data types, object records, message conditions, switches, debug figures
uint32_t SYS_RegisterDBExtendDataType(void);
uint32_t SYS_InitDataType(void);
uint32_t SYS_Drm_InitDataTypeByPkgName(const char *pcPkgName, const char *pcPath);
uint32_t SYS_Drm_FinalizeDataTypeByPkgName(const char *pcPkgName);
uint32_t SYS_GetDBTypeByQebDataType(uint32_t uiDataType, uint32_t *puiDbType);
uint32_t SYS_DataType_Check(uint32_t uiDataType, const void *pvValue, uint32_t uiLen);
uint32_t SYS_DataType_FormatIn(const uint32_t *puiEnv, uint32_t uiDataType, const char *pcText, uint32_t *puiLen,
                               void **ppvValue);
uint32_t SYS_DataType_FormatOut(void *hMem, uint32_t uiDataType, const void *pvValue, uint32_t uiLen, char **ppcText);
void SYS_DataTypeFree(void *pvBlock);
void SYSDT_SetHavePlainTextFlag(void);
void SYSDT_ReSetHavePlainTextFlag(void);
uint32_t SYSDT_GetHavePlainTextFlag(void);
void CMF_SetQuickRestore(uint32_t bOn);
bool CMF_IsQuickRestore(void);
void CMF_SetSystemDataBatchBakEndState(uint32_t bEnd);
bool CMF_IsSystemDataBatchBakEnd(void);
uint32_t CMF_TPC_GetTableCRC(uint32_t uiDbId, uint16_t usTblId, uint32_t uiKind, uint32_t uiFields,
                             CMF_DB_TBLCRC *pstCrc);
uint32_t DBDBG_GetDbMemSize(uint32_t uiDbId, uint32_t *puiBytes);
uint32_t DBDBG_GetDbMemUsageStats(uint32_t uiDbId, DBDBG_USAGE *pstUsage);
uint32_t DBDBG_GetTblMemSize(uint32_t uiDbId, uint16_t usTblId, uint32_t *puiBytes);
uint32_t DBDBG_GetCommResourceInfo(DBDBG_RESOURCE *pstInfo);
uint32_t DBDBG_GetLastErrorInfo(uint32_t uiDbId, char *pcText, uint32_t uiSize);

// Also called, but in no names list
uint32_t DB_Restore(const char *pcFile, const char *pcDbName);
uint32_t DB_GetDBName(uint32_t uiDbId, char *pcDbName);
uint32_t DB_GetTblNamesAndCount(uint32_t uiDbId, uint32_t *puiNum, char (*pacNames)[16]);
uint32_t DB_CheckDBAllRelDes(uint32_t uiDbId, uint16_t *pusTblIds, uint32_t *puiNum);
uint32_t DBINIT_GetDatabaseNamesEx(uint32_t *puiNum, char **ppcNames);
uint32_t TPC_GetTblInfo(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo);
uint32_t TPC_BeginSelect(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                         const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect);
uint32_t TPC_FetchSelectRec(uint32_t uiCdbId, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf);
uint32_t TPC_EndSelect(uint32_t uiCdbId, uint32_t uiSelect);
uint32_t CFG_InsertOneRecord(uint32_t uiDbId, uint16_t usTblId, uint32_t uiLen, const void *pvRec);
uint32_t PLT_CreateTblById(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_TBLDEF *pstDef);
uint32_t CFG_GetCfgFileRecord(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal, const char *pcName,
                              CFG_CFGFILE_REC *pstRec);
uint32_t CFG_GetRDBID(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeNameForRDB(uint32_t uiLsId, uint32_t uiVsId, char *pcDbName);
uint32_t CFG_GetMasterDBID(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetMasterDBID(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDepositoryDBID(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSpecDBId(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeCfgDBName(uint32_t uiKey, char *pcDbName);
uint32_t CFG_GetCfgDBID(uint32_t uiKey, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupTblID(uint32_t uiCfgDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDBPrivInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiFlowId, uint32_t *puiMagicId,
                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetDBPrivInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlowId, uint32_t uiMagicId,
                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAllVrRecByMode(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsMode, uint32_t *puiNum,
                               CMF_VS_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgPolicyByType(uint32_t *puiValue, uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigPolicyGet(void *pvPolicy, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetFilterFieldListAll(const MIM_CLASS_INFO *pstClass, CMF_DB_FIELDS *pstFields, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

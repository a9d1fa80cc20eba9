// The databases that belong to the component or to the data model: master data, its own small
// configuration database, base information, and where their files lie. Paths have 256 bytes.
#pragma once
#include "cfg.h"

inline constexpr char CFG_MASTER_DB_NAME[] = "mstdata";
inline constexpr char CFG_SPEC_DB_NAME[] = "paf.dat";
inline constexpr char CFG_FAST_BASEINFO_DB_NAME[] = "fastbase01";
inline constexpr char CFG_BASEINFO_DB_NAME[] = "baseinfo";
inline constexpr char CFG_DEVICE_DAT_FILE[] = "device.dat";
inline constexpr uint32_t CFG_DB_FIX_DESC_LEN = 256; // of a database's short description

extern "C" {

uint32_t CFG_RestoreMasterDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId);
uint32_t CFG_RestoreBaseMasterDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId);
uint32_t CFG_DropMasterDB(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeMasterDBFullPath(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeSpecDBFullPath(char *szPath, CFG_LOCAL_DATA *pstLocal);

// Short descriptions, CFG_DB_FIX_DESC_LEN bytes; the version text begins at byte 12.
uint32_t CFG_GetMasterDbDes(uint8_t *pucDesc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBaseInfoDbDes(uint8_t *pucDesc, CFG_LOCAL_DATA *pstLocal);

// The component's own database, empty at every start.
uint32_t CFG_RestoreCfgDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId);
uint32_t CFG_RestorePurCfgDB(CFG_LOCAL_DATA *pstLocal, const char *szPath, const char *szName, uint32_t uiReserved,
                             uint32_t *puiDbId);
uint32_t CFG_CreatePurCfgDB(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId);
uint32_t CFG_CreateCfgDB(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId);
uint32_t CFG_CreateStartupTbl(uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
// The definition's fields and index stay the function's own.
uint32_t CFG_InitStartupTblDefine(const char *szName, CMF_DB_TBLDEF *pstDef, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestroyCfgDB(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_RestoreBaseinfoDB(uint32_t uiLrID, uint32_t uiReserved, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreBaseInfo(const char *szName, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreCfg2DBBaseInfo(const char *szName, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);

// The default configuration as a database, marked with the code of the text it came from.
uint32_t CFG_GetDeviceDatFullPathName(char *szPath);
bool CFG_NeedSaveDeviceDat(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDefaultCfgCrc(uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetDefaultCfgCrc2DeviceDb(CFG_LOCAL_DATA *pstLocal);

// For other components.
uint32_t CFG_RestoreCfgDBFromFile(CFG_LOCAL_DATA *pstLocal, const char *szFile, const char *szName, uint32_t uiReserved,
                                  uint32_t *puiDbId);

} // extern "C"

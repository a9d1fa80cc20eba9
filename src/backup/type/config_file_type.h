// Configuration files, the choice of startup files and their records, as they travel.
#pragma once
#include "backup/transaction.h"
#include "backup/type/data_version.h"

#pragma pack(push, 1)
struct CFG_BAK_DEL_CFGFILE {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint8_t aucRes8[8];
    char aucFileName[128]; // relative to the domain's home
};
struct CFG_BAK_STARTUP_ENTRY {
    uint32_t uiVrID;
    char szFileName[256];
};
struct CFG_BAK_STARTUP_LIST {
    uint32_t uiLrID;
    uint32_t uiNum;
    CFG_BAK_STARTUP_ENTRY astEntry[20];
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_DEL_CFGFILE) == 144 && sizeof(CFG_BAK_STARTUP_LIST) == 5208);
inline constexpr uint32_t CFG_BAK_PAF_SIZE = 256;
inline constexpr uint32_t CFG_BAK_EXTRA_B260_LESS = 6720; // bytes that an older description is shorter

extern "C" {

CFG_BAK_EXTRACT_FN CFG_Baktype_DeleteCfgFileExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DeleteCfgFileRestore;
// The handle is a virtual system, or 0xFFFFFFFF for all.
CFG_BAK_EXTRACT_FN CFG_Baktype_NextStartupExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_NextStartupRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CurStartupExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CurStartupRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CurPafExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CurPafRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_NextPafExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_NextPafRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_NewCfgFileExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_NewCfgFileRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_AllCfgFileExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_AllCfgFileRestore;
// The running database's description, a CFG_VS_RDB_DESC.
CFG_BAK_EXTRACT_FN CFG_Baktype_SetCfgFileExtraInfoExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_SetCfgFileExtraInfoRestore;
CFG_BAK_RESTORE_FN CFG_Baktype_SetCfgFileExtraInfoRestoreFromYqB260Data;
CFG_HA_DATA_TRANS_FN CFG_Baktype_SetCfgFileExtraInfoDataTransFromYqB260ToB280;
// The file that replaces a configuration, and the end of its directory.
CFG_BAK_EXTRACT_FN CFG_Baktype_ConfigReplaceExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ConfigReplaceRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DelReplaceFileExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DelReplaceFileRestore;
// Files of the local automatic backup, by a CFG_AUTOBAK_MNG_REC.
CFG_BAK_EXTRACT_FN CFG_Baktype_BackupFileNodeNext;
CFG_BAK_RESTORE_FN CFG_Baktype_BackupFileNodeRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DelBackupFileNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DelBackupFileRestore;
CFG_BAK_COMPOSE_FN CFG_Bakevt_CfgBackupFileNodeCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_DelBackupFileCompose;

uint32_t CFG_BakTranslateFile(CFG_BAK_TRANS *pstTrans, const char *szFileName, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

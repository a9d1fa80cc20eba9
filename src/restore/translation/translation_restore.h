// A translated database as the source of a start, and what a save does inside the translator.
#pragma once
#include "backup/registry.h"
#include "restore/source/chain.h"

struct CFG_SAVE_CONTEXT;

extern "C" {

CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromCFG2DB;

// szDatDbPath (256 bytes) gets the unpacked database, in a folder that the caller deletes after use.
bool CFG_IsCfgTransFileExist(char *szDatDbPath, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteCfg2DBTmpDir(const char *szPath); // the folder that holds this file

// Files of a save.
uint32_t CFG_CopyCfg2DBSaveFile(const char *szName, const char *szTmpDir, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgTransSaveTmpFullFile(const char *szDst, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSaveContextZipFileNameAndPath(const char *szZip, const char *szDst);
uint32_t CFG_DeleteSaveCfgFileForCfg2DB(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

// Virtual systems: whether they start at all, and their startup files from the exchange tree.
bool CFG_CheckCfg2DBVsStart(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyCfg2DBVsCfgFile(uint32_t uiVrID, const char *szVsName, CFG_LOCAL_DATA *pstLocal);

// A step of the batch backup.
CFG_BAK_COMPOSE_FN CFG_BakCfgTransDatFile;

} // extern "C"

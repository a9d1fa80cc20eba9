// The next startup file when the board boots: what the product, the profile and the folders say
// is brought together.
#pragma once
#include "cfg.h"

extern "C" {

uint32_t CFG_SetNextStartupFileWhenBoot(CFG_LOCAL_DATA *pstLocal);

// What the product names; the name has room for 128 bytes, the path for 256.
uint32_t CFG_GetNextStartupFileFromFlash(char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupFileFullPathFromFlash(char *szPath);

uint32_t CFG_CandNextStartupFileIsExist(const char *szName, const char *szDir, uint32_t *puiExist,
                                        CFG_LOCAL_DATA *pstLocal);

// Settles the name: a file that is in neither area gives way to the default, or to none.
uint32_t CFG_RenewNextStartupFileFromFlash(char *szName, uint32_t uiPdtRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetNextStartupFileWhenCfgTransDB(char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateNextStartupFileCrcWhenBoot(const char *szName, CFG_LOCAL_DATA *pstLocal);

// After a fallback to the version before, its database file comes back, too.
uint32_t CFG_GetOldRelDBFileFullPath(char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReplaceRelDBFile(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

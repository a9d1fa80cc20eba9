// Security contexts of configuration files: the next startup file has one of its own, all
// others the default one.
#pragma once
#include "cfg.h"

extern "C" {

// The context with another type; buffers of 256 bytes.
uint32_t CFG_GetFullSelinuxFileCon(const char *szContext, const char *szType, char *szOut);
uint32_t CFG_ProtectFileSetSelinuxfilecon(const char *szPath, const char *szType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProtectFileSelinuxRestorecon(const char *szPath, uint32_t uiFlags, CFG_LOCAL_DATA *pstLocal);

// Copies the next startup file to the backup area, with the same type.
uint32_t CFG_SetBakHomeNextStartupFileSelinuxCon(uint32_t uiLrID, uint32_t uiVrID, const char *szPath,
                                                 CFG_LOCAL_DATA *pstLocal);

// Files of the domain that are no startup files lose the context, or their write protection.
uint32_t CFG_RestoreConAllNoUsedCfgFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreConNoUsedCfgFileInPath(const char *szDir, const char *szPostfix, const char *szNextFile,
                                           CFG_LOCAL_DATA *pstLocal);
void CFG_RestoreConNoUsedCfgFile(const char *szDir, const char *szFile, const char *szNextFile,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnProtectAllNoUsedCfgFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnProtectNoUsedCfgFileInPath(const char *szDir, const char *szPostfix, const char *szCurrFile,
                                          const char *szNextFile, CFG_LOCAL_DATA *pstLocal);
void CFG_SetUnProtectNoUsedCfgFile(const char *szDir, const char *szFile, const char *szCurrFile,
                                   const char *szNextFile, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

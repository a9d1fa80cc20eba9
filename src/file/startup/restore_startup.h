// Chooses the startup file that a domain is restored from, and checks it. A bad main copy is
// replaced by the backup copy.
#pragma once
#include "cfg.h"

// The startup type of a restore context.
inline constexpr uint16_t CFG_STARTUP_TYPE_DATABASE = 1;
inline constexpr uint16_t CFG_STARTUP_TYPE_TEXT = 33;
inline constexpr uint16_t CFG_STARTUP_TYPE_NONE = 4;

inline constexpr uint32_t CFG_PDT_STARTUP_ITEM = 0x80000006; // the product's list of startup paths

extern "C" {

// Fill name, paths and type of the context. 0 also when nothing usable was found.
uint32_t CFG_GetVRStartupNamePath(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
// 1: the recorded file is of no known kind.
uint32_t CFG_GetVRStartupNamePathFromPdt(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx,
                                         CFG_LOCAL_DATA *pstLocal);

// Entry uiVrID of a list separated by ";"; szPath has room for 128 bytes.
uint32_t CFG_SplitVRStartupNamePathFromPdt(uint32_t uiLrID, uint32_t uiVrID, const char *szList, char *szPath,
                                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupFullPathByMode(uint32_t uiLrID, uint32_t uiVrID, const char *szName, char *szPath,
                                      uint32_t *puiBackupUsed, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_VerifyVsStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, const char *szPath,
                                 uint16_t *pusType, uint32_t *puiVerified, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VerifyBakStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBakStartupPath(uint32_t uiLrID, uint32_t uiVrID, const char *szName, char *szPath,
                               CFG_LOCAL_DATA *pstLocal);

// A startup file may be packed together with the applications' databases: takes them out and
// puts the startup file itself in place. After a failure everything is as before.
uint32_t CFG_RestoreAppdbFromDatFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyAppdbFromDatFile(const char *szPath, const char *szUnpackedDir, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether an archive that was unpacked there is such a package: one startup file, whose path
// szFile (256) gets, and the databases beside it.
bool IsStartupPackage(const char *szDir, char *szFile);

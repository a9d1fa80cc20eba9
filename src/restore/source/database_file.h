// Loads a domain's running database from a database file, after checking the file's code and
// the specification it was made with.
#pragma once
#include "cfg.h"

extern "C" {

// usStartupType with CFG_STARTUP_TYPE_CFG: that file is no database, and is refused.
uint32_t CFG_RestoreVRDBInModeBin(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, uint32_t uiMasterDbId,
                                  const char *szRdbName, uint16_t usStartupType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreVRDBFromDBFile(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, uint32_t uiMasterDbId,
                                   const char *szRdbName, uint16_t usStartupType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestroeVRDBFromFile(uint32_t uiLrID, uint32_t uiVrID, uint16_t usStartupType, const char *szPath,
                                 const char *szDbName, const char *szDir, uint32_t *puiRdbId, CFG_LOCAL_DATA *pstLocal);
bool CFG_CfgFileCrcMatch(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);

bool CFG_IsValidDbgDatFile(const char *szPath, CFG_LOCAL_DATA *pstLocal); // a database that is no archive

} // extern "C"

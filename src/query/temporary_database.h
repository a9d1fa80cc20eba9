// The temporary database in which a session's query reads a saved file or a difference.
// A session has at most one at a time; its name follows from the session.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_TDB_NAME_LEN = 16;

extern "C" {

uint32_t CFG_MakeNameForTDB(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                            CFG_LOCAL_DATA *pstLocal, char *szName);

// A fresh, open and empty one for the request's session.
uint32_t CFG_CreateTdb(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, char *szName, uint16_t *pusSessionId,
                       uint32_t *puiTdbId);

// An open one with the contents of a data file: a name in the domain's startup folder, or a
// path that begins with "/". A file of another data-model version gives CFG_ERR_INVLID_MIM_VER.
uint32_t CFG_RestoreTempDB(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                           const char *szFile, CFG_LOCAL_DATA *pstLocal, uint32_t *puiTdbId);
uint32_t CFG_RetoreValidDB(const char *szPath, const char *szTdbName, uint32_t uiVrID, uint32_t *puiTdbId,
                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RetoreTempDBFromFile(const char *szPath, const char *szTdbName, uint32_t uiVrID, uint32_t *puiTdbId,
                                  CFG_LOCAL_DATA *pstLocal);

// Drops the session's database, or gives it back to the difference cache. 0 also without one.
uint32_t CFG_DropTempDB(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                        CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The temporary database in which a session's query reads a saved file or a difference.
//
// It belongs to the waiting request that started the query, and goes with that request's context
// however the query ends. A session has at most one at a time: a new one replaces the one before.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_TDB_NAME_LEN = 16;

// The query's database; CFG_DB_NONE when it has none, or none any more.
uint32_t TdbOfQuery(const CFG_WAIT_MSG_BUF &stQuery);
// Whether the database was made for one of the session's queries.
bool IsTdbOfSession(uint32_t uiDbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// The query of a request takes over a database, or one use of a cached one; also when this fails.
uint32_t GiveTdbToQuery(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiTdbId, CFG_LOCAL_DATA *pstLocal);

// Whether a worker may still write into the database. Its task owns it then, and the two that it
// compares, until its finish message is handled.
bool IsInWorkersHands(uint32_t uiTdbId, const CFG_LOCAL_DATA *pstLocal);

extern "C" {

uint32_t CFG_MakeNameForTDB(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                            CFG_LOCAL_DATA *pstLocal, char *szName);

// A fresh, open and empty one for the request, which waits in its domain's queue.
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

// Takes the database away from whichever query of the session has it, before that query ends:
// it is dropped, or goes back to the difference cache. 0 also without one.
uint32_t CFG_DropTempDB(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                        CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Replaces the running database by that of a startup file while the system runs: all candidates
// are given up first and made anew afterwards.
#pragma once
#include "cfg.h"

inline constexpr char CFG_REPLACE_DB_NAME[] = "stub_db";

extern "C" {

uint32_t CFG_ReplaceDBProc(const char *szName, uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID,
                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReplaceDB2SpeciFile(const char *szPath, uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID,
                                 CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_SmoothStub_RollcackCdbOfCurrentSession(uint16_t usSessionId);
uint32_t CFG_SmoothStub_RollbackCdbOfSysResvSession(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SmoothStub_RollbackCdbOfAllVS(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SmoothStub_RecreateCdbOfSysResvSession(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

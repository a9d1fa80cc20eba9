// Every commit leaves a configuration point: its differences, on disk. A start takes the last
// saved configuration and merges the points behind it.
#pragma once
#include "cfg.h"

extern "C" {

// After a commit: the point and its record in the change log, under the same flow identifier.
uint32_t CFG_CreateConfigPoint(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, uint8_t ucChgType,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateConfigPointBySessionInfo(const CFG_SESSION_CB *pstSession, uint32_t uiLrID, uint32_t uiVrID,
                                            uint8_t ucChgType, CFG_LOCAL_DATA *pstLocal);
// The next point's flow identifier is one more.
uint32_t CFG_CalcAndGetSyncDiffConfigID(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// uiKeepCopy 1: the differences and the running database are kept for a later look.
uint32_t CFG_ConfigPointDeleteAll(uint32_t uiKeepCopy, uint32_t uiVrID, const char *szReason, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigPointMerge2RDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

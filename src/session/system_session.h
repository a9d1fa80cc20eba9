// The component's own sessions: a few reserved ones that it lends to its inner work, and
// temporary ones made for a single job.
#pragma once
#include "session/session.h"

inline constexpr char CFG_SYSRESV_USER[] = "itz-fiuo-#!*#!*@@";
inline constexpr char CFG_SYSTEMP_USER[] = "sys-temp-#!*#!*@@";
inline constexpr uint16_t CFG_SYSRESV_LENT_FIRST = 2; // 0 and 1 are never lent

extern "C" {

// The identifier is the caller's choice.
uint32_t CFG_CreateSysResvSession(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiEffectMode,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteSysResvSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Lends an idle reserved session for a kind of work. *pusSessionId stays CFG_SESSION_NONE when
// none is free. It is given back with CFG_UpdateTransFlag(session, 0).
inline constexpr uint32_t CFG_PARALLEL_FACTOR_NONE = 0xFFFFFFFF;
uint32_t CFG_AllocSysResvSessionID(uint8_t ucTransKind, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiConfigID,
                                   uint32_t uiParallelFactor, uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetIdleSysResvSessionIDByNormal(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiCheckMutex,
                                             uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetIdleSysResvSessionIDByParallelFactor(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiParallelFactor,
                                                     uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSysResvSessionParallelMutex(uint32_t uiLrID, uint32_t uiVrID, uint16_t usExceptSessionId,
                                       uint32_t uiParallel, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSysResvSessionAllIdle(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// All reserved sessions, smallest identifier first. The caller frees *ppusList.
uint32_t CFG_GetSysResvSsnListByOrder(uint16_t **ppusList, uint16_t *pusCount, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CreateSysTempSession(uint32_t uiAgentPid, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                  uint16_t *pusSessionId);
uint32_t CFG_DeleteSysTempSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// On the standby board only; the caller deletes its own.
uint32_t CFG_DeleteBackupSysTempSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// The same for a session of any kind. A failure is logged under the text given.
void CFG_BackupSessionDeletion(uint16_t usSessionId, const char *szFailure, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Gives a lent reserved session back with nothing left in it of the work that it was lent for.
uint32_t ReturnReservedSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

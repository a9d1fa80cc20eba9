// The tick of five seconds: agents that wait hear that their request lives, locks that nobody
// gives back are released, and whatever counts in days or hours is counted.
#pragma once
#include "session/lock_cb.h"

inline constexpr uint32_t CFG_LONGTICK_MS = 5000;
inline constexpr uint32_t CFG_LONGLOCK_TICKS = 7200;           // 10 hours
inline constexpr uint32_t CFG_LONGLOCK_ROLLBACK_TICKS = 34560; // 48 hours
inline constexpr uint32_t CFG_SAVE_RESTORE_TICKS = 61;         // an interrupted save is tried again then

extern "C" {

uint32_t CFG_InitLongTimeProcTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopLongTimeProcTimer(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_MsgLongTimeProcTimeout;

// Its steps.
bool CFG_IsLongTimeMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal); // somebody else waits for an answer
uint32_t CFG_MsgLongTimeProcForQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LongTimeLockProc(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsStartupKeyCheakProc(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BackupDebugInfo(CFG_LOCAL_DATA *pstLocal);
bool isIsCanDoSaveRestore(CFG_LOCAL_DATA *pstLocal); // a save may start now
uint32_t CFG_CommitInterruptedSaveRestoreProc(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnsavedProc(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

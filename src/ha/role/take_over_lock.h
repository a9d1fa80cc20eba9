// A standby that becomes master takes over the commits and rollbacks that were in flight: their
// sessions get their locks back first, then each commit runs again from its request.
#pragma once
#include "frame/time/timer.h"

inline constexpr uint16_t CFG_PROMPT_LOCK_NONE = 111;
inline constexpr uint16_t CFG_PROMPT_LOCK_SESSIONS = 112; // every session in flight has its own lock
inline constexpr uint16_t CFG_PROMPT_LOCK_TEMP = 114;     // one temporary session holds it for all
inline constexpr uint32_t CFG_PROMPT_LOCK_MS = 3000;

// They have their locks, and go on when the partners are ready.
bool InterruptedSessionsWait(const CFG_LOCAL_DATA *pstLocal);
// The sessions and locks of an unfinished switch-over go anyway: the lock's timer ends without them.
void DropPromptLock(CFG_LOCAL_DATA *pstLocal);

extern "C" {

// pstEntries: a vector of CFG_PROMPT_PRIMARY_REC; the timer owns it once it runs.
uint32_t CFG_ExecLockOnPromptPrimary(DMS_MSG *pstHaMsg, VEC_VECTOR *pstEntries, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartTimerForPromptPrimaryLock(VEC_VECTOR *pstEntries, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_PromptPrimaryLockTimeout;
uint32_t CFG_PromptPrimaryCommitLockProc(VEC_VECTOR *pstEntries, uint32_t *puiWaitForCli, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReSendCommitMsgForPromptPrimary(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Null when it cannot be made. The last argument is not read.
DMS_MSG *CFG_SimulateCommitOrgReq(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiRes);
// The session's commit is done, or will be: an initialisation that it belongs to counts as done after the take-over.
void CFG_CfgInitSetCommitFlagAfterPromptPrimary(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Free handler of the lock's timer; also unlocks what the entries hold.
void CFG_FreePromptPrimaryVec(void *pvEntries, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_LogUnavailableAppByNode(uint32_t uiNode, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

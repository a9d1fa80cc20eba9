// A switch-over has interrupted commits and rollbacks: their sessions are found, locked and
// finished, or their agents hear that the change is lost.
#pragma once
#include "cfg.h"

// One session that must finish, in a vector that the lock of the switch-over owns.
struct CFG_PROMPT_PRIMARY_REC {
    uint32_t uiNeedCommit;
    uint32_t uiNeedRollback;
    uint32_t uiLocked; // freeing the vector unlocks the session
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint16_t usSessionId;
};
inline constexpr uint32_t CFG_PROMPT_PRIMARY_VEC_SIZE = 32;

extern "C" {

uint32_t CFG_LockAfterPromptPrimary(DMS_MSG *pstHaMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSessionStateInfo4PromptPrimary(VEC_VECTOR *pstEntries, CFG_LOCAL_DATA *pstLocal); // always 0

// By the state that the session was in.
void CFG_PrecommitAfterPromptPrimary(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitAfterPromptPrimary(VEC_VECTOR *pstEntries, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackAfterPromptPrimary(VEC_VECTOR *pstEntries, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);

// The answer to a commit that was run again.
CFG_MSG_FN CFG_CommitTerRspOnReady;
CFG_MSG_FN CFG_CommitTerRspOnFailover;

} // extern "C"

// What a commit means for saves: whether it starts one (own_save.h), whether something is left unsaved, and
// the automatic save some time after a user's change.
#pragma once
#include "commit/commit_context.h"

struct CFG_AUTOSAVE_CB;
struct CFG_COMMIT_VS_LIST;

extern "C" {

// A commit is in force: its context says afterwards whether to save when it ends.
uint32_t CFG_TriggerSave4Commit(uint32_t uiLrID, uint32_t uiVrID, CFG_SESSION_CB *pstSession,
                                CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal);
void CFG_TimeProcCommitAfter(const CFG_COMMIT_VS_LIST *pstVsList, CFG_LOCAL_DATA *pstLocal);
void CFG_UserConfigChangeProc(CFG_VS_COMM_CB *pstVsCB, CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A trial is confirmed without a commit. The automatic save that its commits have called for, if any, was
// not allowed while it ran.
void SaveAfterTrial(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);

// Somebody commits values that are there already. Nothing changes, but the next start has to give these values, also
// after the choice of another startup file.
void KeepUnchangedCommit(CFG_SESSION_CB *pstSession, CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal);

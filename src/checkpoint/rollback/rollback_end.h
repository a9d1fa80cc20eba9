// Ends a rollback: the standby hears of it, what was held is released, and the agent gets its
// answer. Also what a switch-over does with a rollback that it has interrupted.
#pragma once
#include "backup/event/checkpoint_event.h"

extern "C" {

// pstContext null: nobody waits any more.
uint32_t CFG_RollbackEnd(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                         DMS_MSG **ppstRsp);
uint32_t CFG_RollbackFinishBackup(CFG_WAIT_MSG_BUF *pstContext, const CFG_CKP_UPDATE_REC *pstUpdate, uint32_t uiRet,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackReleaseRes(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                                DMS_MSG **ppstRsp);
uint32_t CFG_RestoreSessionState(uint16_t usSessionId, CFG_ROLLBACK_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_ActRollbackSubTranTimeOut;

// The new active board goes on where the old one was. The action is made up anew.
uint32_t CFG_ActionRollbackAfterPromptPrimary(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SimulateActRollbackMsgContext(CFG_SESSION_CB *pstSession, CFG_WAIT_MSG_BUF **ppstContext,
                                           CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_SimulateActRollbackOrgReq(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal); // or null
uint32_t CFG_RollbackSecAfterPromptPrimary(CFG_ROLLBACK_HANDLE *pstHandle, CFG_WAIT_MSG_BUF *pstContext,
                                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackCheckAfterPromptPrimary(CFG_WAIT_MSG_BUF *pstContext, CFG_SESSION_CB *pstSession,
                                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackEndAfterPromptPrimary(uint16_t usCliSessionId, uint16_t usWorkSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The rollback that an answer belongs to. An answer that comes too late belongs to none.
uint32_t FindRollback(const DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF **ppstContext, CFG_ROLLBACK_HANDLE **ppstHandle,
                      CFG_LOCAL_DATA *pstLocal);
// Ends it and answers the agent. The context may be gone afterwards.
void EndRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
// Whether one of its passes has changed the configuration.
bool HasCommittedPass(const CFG_ROLLBACK_HANDLE &stHandle);

// Whether the session commits for a rollback, and has come so far that a take-over commits again.
bool IsCommitOfRollback(const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal);
// A commit has made a detached virtual system. When it is a rollback's, the system was deleted since, and
// its own configuration, checkpoints and files are gone: the rollback says that it has left something undone.
void NoteVsMadeAnew(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

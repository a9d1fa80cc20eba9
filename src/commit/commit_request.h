// An agent commits its candidate. This is the road of a commit from stage to stage; in brackets: only when asked for.
// Of the functions that it names the first one is declared here, those before COMMIT_EFFECT in pre_commit.h, the
// next two in commit_effect.h, and the last one, with all other ends, in commit_end.h.
//
//   session's state            who works                whose answer goes on in
//   READY                      agent: commit            CFG_CommitOrgReqOnReady             asked, locked, queued
//   PRE_COMMIT                 standby: PRE_COMMIT      CFG_ContinuePreCommit
//                              DBMS: what has changed   CFG_PrecommitTerRspOnPrecommit      nothing: again, as empty
//   COMMIT_CHECK               ECM: check               CFG_PrecommitTerRspOnCheck
//   [COMMIT_SAVE_BASECKP]      DBMS: a checkpoint       CFG_SaveCkpRspOnCommitSave          a first commit, a trial
//                              standby: CREATE_DEP      CFG_ContinueCreateDep
//   [PRE_COMMIT_DIST_APP_CES]  ECM: first group         CFG_PrecommitTerRspOnPreDistAppCes
//   [PRE_COMMIT_DIST_APP_UOI]  ADM: second group        CFG_PrecommitTerRspOnPreDistAppUoi
//   COMMIT_EFFECT              ADM: the applications    CFG_CommitTerRspOnEffect
//   COMMIT_PERSISTENT          DBMS: store              CFG_CommitTerRspEntryOnPersistent   from here on it is in force
//                              standby: COMMIT_CDB      CFG_ContinueCommitCDB               unlock, answer, READY
//
// Without a standby its turns are over inside the call that would ask it. Before the effect has started a commit
// ends without a trace. Afterwards every failure, also of the standby alone, reaches the agent as
// CFG_ERR_EFFECT_WITH_ERR, but for a disk that is full or fails. A commit that leaves too many points begins a save when
// its context ends (commit_context.h).
#pragma once
#include "commit/commit_context.h"
#include "commit/commit_parameter.h"

// In place of "busy": the first virtual system's lock keeps another one's commit out, or the other way round.
inline constexpr uint32_t CFG_INFO_VSN_LOCKED_BY_ADMIN = 0x801FAE, CFG_INFO_ADMIN_LOCKED_BY_VSN = 0x801FAF;

// What CFG_JudgeConditionOnCommit and the hooks of a trial decide.
enum CFG_COMMIT_OUTCOME : uint32_t {
    CFG_COMMIT_GO_ON = 0,
    CFG_COMMIT_ASKED = 1,   // the agent was asked and answers later
    CFG_COMMIT_HANDLED = 2, // answered or parked
};

extern "C" {

CFG_MSG_FN CFG_CommitOrgReqOnReady;
CFG_MSG_FN CFG_CommitOrgReqOnIdle;
CFG_MSG_FN CFG_CommitOrgReqOnEditConfig;
CFG_MSG_FN CFG_CommitOrgReqOnCommit;
CFG_MSG_FN CFG_CommitOrgReqOnRollbackConfig;

// The worker behind every commit. uiRerun 1: the commit has waited for a busy system or for the
// agent's word. uiFromAgent 0: it ends an edit, whose answer is pstEditRsp. *puiNoAnswer 1: it
// waits in a lock queue. CFG_ERR_WAITCOMMIT: it waits, and the caller sends nothing.
uint32_t CFG_DoCommitOrgReqOnReady(uint32_t uiRerun, uint32_t uiFromAgent, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp,
                                   uint32_t *puiNoAnswer, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CommitMainFlow(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal,
                            DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp);

// The worker's steps.
uint32_t CFG_CheckCommitReqMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_JudgeNullCommit(uint32_t uiFromAgent, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, uint32_t *puiGoOn,
                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_JudgeConditionOnCommit(uint32_t uiRerun, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, uint32_t *puiOutcome,
                                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_GetCommitCommonInfo(const DMS_MSG *pstMsg, uint8_t *pucKind, uint16_t *pusEffectMode,
                                 uint32_t *puiTimeoutLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PrepareCommitRes(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                              DMS_MSG *pstEditRsp, uint32_t *puiLocked, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsAdminVsLockedByVsn(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsVsnLockedByAdminVs(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Drops the changes of a session that commits at once; others keep theirs.
uint32_t CFG_ClearCDBInfo(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LockForUpdateHoldOnNullCommit(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Commits during start-up: allowed while the configuration is replayed; a first build-run that
// nobody needs is given up.
bool CFG_IsSysBuildrunEnvforCommitReady(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RevertFsmToFirstDataReady(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CancelFirstBuildrunAndResetFsm(uint32_t uiCompState, CFG_LOCAL_DATA *pstLocal);

// Commits without changes that save something all the same: a labelled checkpoint, and the
// checkpoint to which a trial returns.
uint32_t CFG_ProcessNullDepositoryWithLabelOnCommit(DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal,
                                                    DMS_MSG **ppstRsp);
uint32_t CFG_ProcessNullDepositoryWithOnCommit(DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal,
                                               DMS_MSG **ppstRsp);
uint32_t CFG_SaveTestRunCkpFile(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, DMS_MSG *pstMsg,
                                DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

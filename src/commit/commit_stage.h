// The road of a commit from stage to stage, and the ways in which it can end. In brackets: only when asked for.
//
//   session's state            who works                whose answer goes on in
//   READY                      agent: commit            CFG_CommitOrgReqOnReady             asked, locked, queued
//   PRE_COMMIT                 standby: PRE_COMMIT      CFG_ContinuePreCommit
//                              DBMS: what has changed   CFG_PrecommitTerRspOnPrecommit      nothing: the end, a success
//   COMMIT_CHECK               ECM: check               CFG_PrecommitTerRspOnCheck
//   [COMMIT_SAVE_BASECKP]      DBMS: a checkpoint       CFG_SaveCkpRspOnCommitSave          a first commit, a trial
//                              standby: CREATE_DEP      CFG_ContinueCreateDep
//   [PRE_COMMIT_DIST_APP_CES]  ECM: first group         CFG_PrecommitTerRspOnPreDistAppCes
//   [PRE_COMMIT_DIST_APP_UOI]  ADM: second group        CFG_PrecommitTerRspOnPreDistAppUoi
//   COMMIT_EFFECT              ADM: the applications    CFG_CommitTerRspOnEffect
//   COMMIT_PERSISTENT          DBMS: store              CFG_CommitTerRspEntryOnPersistent   from here on it is in force
//                              standby: COMMIT_CDB      CFG_ContinueCommitCDB               unlock, answer, READY
//
// Before the effect has started a commit ends without a trace. Afterwards every failure reaches
// the agent as CFG_ERR_EFFECT_WITH_ERR, but for a full disk.
#pragma once
#include "commit/commit_context.h"

// Where the next request goes: each stage only when the session's pre-commit flags ask for it.
enum CFG_COMMIT_STAGE : uint32_t {
    CFG_COMMIT_STAGE_CES = 0,    // distribution to the first application group
    CFG_COMMIT_STAGE_UOI = 1,    // to the second
    CFG_COMMIT_STAGE_EFFECT = 2, // effect through the ADM
};

inline constexpr uint32_t CFG_INFO_COMMIT_CHECK = 0x801F08; // the answer is that of the commit check
inline constexpr uint32_t CFG_INFO_DIST_CES = 0x801FCC;     // these two only choose the answer's form
inline constexpr uint32_t CFG_INFO_DIST_UOI = 0x802000;

extern "C" {

// Stages before the effect.
uint32_t CFG_PreCommit(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitCheckProc(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MasterSendCommitReqAtStage(uint32_t uiStage, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint16_t CFG_GetNeedUpdateSessionStageAtStage(uint32_t uiStage, uint16_t usSessionId);
uint32_t CFG_SendCommitReqBySessionState(CFG_WAIT_MSG_BUF *pstContext, uint16_t usState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendPreCommitDistAppCesProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendPreCommitDistAppUoiProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
// CFG_ERR_SAVE_CKP: a checkpoint is being saved, and its answer carries the commit on.
uint32_t CFG_SaveCkpOnCommit(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsNeedSaveBaseCkpOnCommit(uint16_t usSessionId, uint32_t *puiNeed, CFG_LOCAL_DATA *pstLocal);

// The effect's answer. *puiGoOn 1: on to persistence. 0 also when the commit has been ended here.
uint32_t CFG_ParseEffectResult(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiGoOn,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StoreEffectInfoCode(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitRetAppErrorProc(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_COMMIT_CONTEXT *pstCommit,
                                   uint32_t *puiGoOn, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsNeedDropCDB(const DMS_MSG *pstMsg, uint16_t usSessionId, uint32_t *puiDrop, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DealWithRollbcak(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ContinueRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartCommitImmediate(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// Endings: after the effect has started, before it, and before the request was queued. Each
// unlocks, answers the agent and removes the request; the context is gone afterwards.
uint32_t CFG_EndCommitWithOutCDB(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitAbnormalEndBeforeAdmEffect(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                              uint32_t uiDestroyDep, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitAbnormalProcRetCode(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                       uint32_t uiVrID, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
// Edit requests that wait under the same number are left to their own end.
uint32_t CFG_ClearResOrgReqOnReady(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, uint16_t usSessionId,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp);
uint32_t CFG_ClearResExceptContext(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, uint16_t usSessionId,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, DMS_MSG **ppstRsp);
// The standby commits its copy of the candidate (0) or drops it. Nobody waits for its answer.
uint32_t CFG_EndStandbyDepository(const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
// Releases what the commit holds, before its answer. The first three arguments are not read.
uint32_t CFG_ClearCommitResAll(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiSessionId, uint32_t uiResult,
                               CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCdbDropped,
                               DMS_MSG **ppstRsp);
void CFG_UpdateCommitRetCode(uint32_t *puiResult);

} // extern "C"

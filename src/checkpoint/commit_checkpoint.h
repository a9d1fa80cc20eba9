// The checkpoints of commits: the one that may be saved before the effect, and the record of one that the DBMS
// component has saved, after a commit, a rollback or a restore. When the list is full, the oldest checkpoint
// becomes the base.
#pragma once
#include "backup/event/checkpoint_event.h"
#include "checkpoint/control_block.h"
#include "commit/commit_context.h"

#pragma pack(push, 1)
// The DBMS has saved a checkpoint.
struct CFG_CKP_SAVE_RESULT {
    uint32_t uiResult;
    uint32_t uiCrc;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CKP_SAVE_RESULT) == 8);

inline constexpr uint32_t CFG_CKP_MAX_NUM = 80;
// What CFG_SetOnePhaseConfigInfo is told of each commit or rollback without a checkpoint. It counts them.
inline constexpr uint32_t CFG_COMMIT_NOT_KEPT = 2;

enum CFG_CKP_KIND : uint32_t { CFG_CKP_KIND_ROLLBACK = 0, CFG_CKP_KIND_RESTORE = 1, CFG_CKP_KIND_COMMIT = 2 };

struct CFG_CKP_UPDATE_REQ {
    const char *szDescription; // or null
    const char *szLabel;       // or null
    uint32_t uiCommitId;       // under which the file was saved
    uint32_t uiKind;           // CFG_CKP_KIND
};

extern "C" {

// pstUpdate comes in zeroed and tells what the standby has to repeat. 0 also when there is no file, and nothing is
// recorded. uiOnePhase 1: of the state that a commit or rollback is about to replace; user and time are those of the
// one-stage commit before. What gives way in a full list is never where the rollback goes.
uint32_t CFG_UpdateCkpInfoOnCommit(uint16_t usSessionId, uint32_t uiTransNo, const CFG_CKP_UPDATE_REQ *pstReq,
                                   const CFG_CKP_SAVE_RESULT *pstResult, CFG_CKP_UPDATE_REC *pstUpdate,
                                   uint32_t uiOnePhase, CFG_LOCAL_DATA *pstLocal);
// The same, with a base first when there is none.
uint32_t CFG_UpdateCkpInfoOnRollback(uint16_t usSessionId, uint32_t uiTransNo, const CFG_CKP_UPDATE_REQ *pstReq,
                                     const CFG_CKP_SAVE_RESULT *pstResult, CFG_CKP_UPDATE_REC *pstUpdate,
                                     CFG_LOCAL_DATA *pstLocal);
// Drops the file that was saved for a rollback and is not to be kept.
uint32_t CFG_DeleteCkpInfoOnRollback(uint16_t usSessionId, uint32_t uiTransNo, CFG_CKP_UPDATE_REC *pstUpdate,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCkpUserAndTime(CFG_CKP_INFO *pstCkp, uint32_t uiOnePhase, const CFG_SESSION_CB *pstSession,
                               CFG_LOCAL_DATA *pstLocal);

// A checkpoint of the normal list becomes the base, also when its file is missing, and the base
// before is freed. After a failure everything is as it was, and the checkpoint still in its list.
// Reset: a new record that says nothing else becomes the base.
uint32_t CFG_UpdateBaseCkp(uint32_t uiVsId, CFG_CKP_INFO *pstCkp, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ResetBaseCkp(uint32_t uiVsId, uint32_t uiCrc, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal);

// Before the effect of a commit. CFG_ERR_SAVE_CKP: a checkpoint is being saved, and its answer carries the commit on.
uint32_t CFG_SaveCkpOnCommit(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsNeedSaveBaseCkpOnCommit(uint16_t usSessionId, uint32_t *puiNeed, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendSaveCkpReq2DBMS(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiCkpFlags,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_JudgeCkpSaveResultOnCommit(CFG_CKP_SAVE_RESULT *pstResult, uint32_t uiCkpFlags, uint32_t uiVrID,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveLabelCkpRspOnCommitSave(CFG_WAIT_MSG_BUF *pstContext, CFG_CKP_SAVE_RESULT *pstResult, DMS_MSG *pstMsg,
                                         CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// How the DBMS fared with this commit's file. Null: it said nothing. A file of earlier commits is
// recorded on the way.
const CFG_CKP_SAVE_RESULT *CFG_GetDiffCommitFileResult(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstMsg,
                                                       CFG_LOCAL_DATA *pstLocal, uint32_t uiVrID, uint16_t usSessionId,
                                                       CFG_VS_CKP_CB *pstCkpCB);
uint32_t CFG_SaveOnePhaseCommitCkp(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                                   uint32_t uiVrID, uint16_t usSessionId);
// Earlier commits in one stage are stored together with this one.
bool CFG_IsOneParseCommitBeforCommit(const DMS_MSG *pstMsg);

} // extern "C"

// A commit is stored, with a file for its checkpoint or without: records it, and notes for the standby what it has
// to repeat.
void RecordCommitCheckpoint(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstMsg, CFG_CKP_UPDATE_REC &stUpdate,
                            CFG_LOCAL_DATA *pstLocal);
// The state that runs was saved as the file of the newest number: it becomes a checkpoint of its own, by
// whoever has changed the configuration without one.
void KeepStateBefore(const CFG_WAIT_MSG_BUF &stContext, const CFG_CKP_SAVE_RESULT &stSaved, CFG_LOCAL_DATA *pstLocal);
// The only block of the DBMS component's answer to a checkpoint request.
bool ReadSavedCheckpoint(const DMS_MSG *pstRsp, CFG_CKP_SAVE_RESULT &stSaved);
// The event log, when there was no room for a checkpoint.
void LogMissingCheckpoint(uint32_t uiResult, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// A change took effect and has no checkpoint, whatever the reason. The next commit first keeps its state, as it does
// for edits that had no commit.
void NoteMissingCheckpoint(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

// The second half of a commit: answers to the effect request, to the checkpoint save and to
// persistence, and the bookkeeping of a change that is in force.
#pragma once
#include "commit/commit_context.h"

struct CFG_VS_CKP_CB;
struct CFG_AUTOSAVE_CB;

#pragma pack(push, 1)
// The DBMS has saved a checkpoint.
struct CFG_CKP_SAVE_RESULT {
    uint32_t uiResult;
    uint32_t uiCrc;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CKP_SAVE_RESULT) == 8);

// Virtual systems whose configuration identifier a commit has raised.
inline constexpr uint32_t CFG_COMMIT_VS_NUM = 20;
struct CFG_COMMIT_VS_LIST {
    uint32_t uiNum; // CFG_COMMIT_VS_NUM or more: all of them
    uint32_t auiVsId[CFG_COMMIT_VS_NUM];
};

extern "C" {

CFG_MSG_FN CFG_CommitTerRspOnEffect;
CFG_MSG_FN CFG_CommitMidRspOnEffect;
CFG_MSG_FN CFG_SaveCkpRspOnCommitSave;
CFG_MSG_FN CFG_StopCommitTerRspOnRollback;
// Persistence is answered by the DBMS, and the work after the commit by an ECM; the entry tells
// them apart.
CFG_MSG_FN CFG_CommitTerRspEntryOnPersistent;
CFG_MSG_FN CFG_CommitTerRspOnPersistent;
CFG_MSG_FN CFG_CommitTerRspFromECMOnPersistent;

// A change that is stored: identifiers, change reports, the session's next candidate, saves.
uint32_t CFG_CommitFinishProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId,
                              CFG_COMMIT_VS_LIST *pstVsList);
void CFG_TimeProcCommitAfter(const CFG_COMMIT_VS_LIST *pstVsList, CFG_LOCAL_DATA *pstLocal);
void CFG_UserConfigChangeProc(CFG_VS_COMM_CB *pstVsCB, CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TriggerSave4Commit(uint32_t uiLrID, uint32_t uiVrID, CFG_SESSION_CB *pstSession,
                                CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateVsConfigIDAfterCommit(uint16_t usSessionId, uint32_t uiConfigID, CFG_COMMIT_VS_LIST *pstVsList,
                                         uint8_t ucChangeLog, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateVsConfigExtraInfoAfterCommit(uint16_t usSessionId, const CFG_COMMIT_VS_LIST *pstVsList,
                                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateSession(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId);
void CFG_CheckParallelSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// The handle of the backup event that ends a commit; the event's notify frees it.
uint32_t CFG_CommitCDBBakCB_Construct(CFG_COMMIT_CDB_BAK_CB **ppstHandle, const DMS_MSG *pstMsg,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NotifyECMRunCommitAfter(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
// The ECM has not answered: the commit, in force already, ends without its work.
uint32_t EndWithoutCommitAfter(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// Checkpoints of a commit.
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
void CFG_ClearBuildrunBySessionId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId);

} // extern "C"

// The state that runs was saved as the file of the newest number: it becomes a checkpoint of its own, by
// whoever has changed the configuration without one.
void KeepStateBefore(const CFG_WAIT_MSG_BUF &stContext, const CFG_CKP_SAVE_RESULT &stSaved, CFG_LOCAL_DATA *pstLocal);

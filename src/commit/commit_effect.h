// The second half of a commit (the road is drawn in commit_request.h): answers to the effect request and to
// persistence, and the bookkeeping of a change that is in force.
#pragma once
#include "commit/commit_context.h"

// Virtual systems whose configuration identifier a commit has raised.
inline constexpr uint32_t CFG_COMMIT_VS_NUM = 20;
struct CFG_COMMIT_VS_LIST {
    uint32_t uiNum; // CFG_COMMIT_VS_NUM or more: all of them
    uint32_t auiVsId[CFG_COMMIT_VS_NUM];
};

extern "C" {

CFG_MSG_FN CFG_CommitTerRspOnEffect;
CFG_MSG_FN CFG_CommitMidRspOnEffect;
CFG_MSG_FN CFG_StopCommitTerRspOnRollback;
// Persistence is answered by the DBMS, and the work after the commit by an ECM; the entry tells
// them apart.
CFG_MSG_FN CFG_CommitTerRspEntryOnPersistent;
CFG_MSG_FN CFG_CommitTerRspOnPersistent;
CFG_MSG_FN CFG_CommitTerRspFromECMOnPersistent;

// The effect's answer. *puiGoOn 1: on to persistence. 0 also when the commit has been ended here.
uint32_t CFG_ParseEffectResult(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiGoOn,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StoreEffectInfoCode(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitRetAppErrorProc(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_COMMIT_CONTEXT *pstCommit,
                                   uint32_t *puiGoOn, CFG_LOCAL_DATA *pstLocal);
// For other components.
uint32_t CFG_IsNeedDropCDB(const DMS_MSG *pstMsg, uint16_t usSessionId, uint32_t *puiDrop, CFG_LOCAL_DATA *pstLocal);
// The DBMS is asked to store the change.
uint32_t CFG_StartCommitImmediate(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// A change that is stored: identifiers, change reports, the session's next candidate, saves.
uint32_t CFG_CommitFinishProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId,
                              CFG_COMMIT_VS_LIST *pstVsList);
uint32_t CFG_UpdateVsConfigIDAfterCommit(uint16_t usSessionId, uint32_t uiConfigID, CFG_COMMIT_VS_LIST *pstVsList,
                                         uint8_t ucChangeLog, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateVsConfigExtraInfoAfterCommit(uint16_t usSessionId, const CFG_COMMIT_VS_LIST *pstVsList,
                                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateSession(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId);
void CFG_CheckParallelSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void CFG_ClearBuildrunBySessionId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId);

// The handle of the backup event that ends a commit; the event's notify frees it.
uint32_t CFG_CommitCDBBakCB_Construct(CFG_COMMIT_CDB_BAK_CB **ppstHandle, const DMS_MSG *pstMsg,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NotifyECMRunCommitAfter(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
// The ECM has not answered: the commit, in force already, ends without its work.
uint32_t EndWithoutCommitAfter(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
// Whether the DBMS has made the candidate the running configuration, and only its answer is missing. Then the commit
// goes on as if that had come, without a checkpoint.
bool IsStoredWithoutAnswer(const CFG_WAIT_MSG_BUF &stContext);
uint32_t GoOnWithoutAnswer(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

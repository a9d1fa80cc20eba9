// Events of checkpoints, rollbacks and trials, and the types that carry their bookkeeping.
//
// The caller allocates an event's handle; the event's notify frees it, whatever the outcome. The
// caller frees it only when the event was refused without a notify.
#pragma once
#include <initializer_list>

#include "backup/registry.h"
#include "backup/request_key.h"
#include "frame/state/vs_handle.h"

inline constexpr uint32_t CFG_CKP_DEL_NUM = 80;

// What changed among the checkpoints of a virtual system.
struct CFG_CKP_UPDATE_REC {
    uint32_t bSaveCkp;       // a checkpoint was saved or changed
    uint32_t enUpdateCkpMng; // CFG_CKPMNG_*
    uint32_t uiNewBaseCommitId;
    uint32_t bDelFirCkp; // the base checkpoint is deleted
    uint32_t baseCommitId;
    uint32_t auiDelCommitId[CFG_CKP_DEL_NUM];
    uint32_t uiDelCkpNum;
    uint32_t uiCrtCommitId; // the new checkpoint
    uint32_t uiTransID;     // request to answer
    uint16_t usSessionID;
    uint16_t usSpare;
    uint32_t uiLrID;
    uint32_t uiVrID;
    char szFileName[28]; // only of an automatic checkpoint
};
static_assert(sizeof(CFG_CKP_UPDATE_REC) == 392 && offsetof(CFG_CKP_UPDATE_REC, uiDelCkpNum) == 340);
static_assert(offsetof(CFG_CKP_UPDATE_REC, uiVrID) == 360 && offsetof(CFG_CKP_UPDATE_REC, szFileName) == 364);

inline constexpr uint32_t CFG_CKPMNG_COMMIT = 1; // "commit_checkpoint.chk" changed
inline constexpr uint32_t CFG_CKPMNG_LABEL = 2;  // "label_commit_checkpoint.chk" changed
inline constexpr uint32_t CFG_CKPMNG_BASE = 4;   // there is a new base checkpoint

// Handle of the event that ends a commit, of a rollback after a failed one, and of a saved label.
struct CFG_COMMIT_CDB_BAK_CB {
    uint32_t uiCommitRet;
    uint16_t usSessionId;
    uint8_t ucUserLabelAct; // saved for a user-label action
    CFG_REQUEST_KEY stRequest;
    CFG_CKP_UPDATE_REC stCkp;
    uint32_t uiOnePhaseCkp; // saved by a commit in one stage
};

// Handle of a finished rollback.
struct CFG_ROLLBACK_FINISH_BAK {
    uint32_t uiResult;
    CFG_REQUEST_KEY stRequest;
    CFG_ROLLBACK_HANDLE stHandle; // as it is to be on the standby
    CFG_CKP_UPDATE_REC stCkp;
};

// Handle of a checkpoint that was saved for a clear of interface configuration.
struct CFG_CLEAR_SAVED_BAK {
    uint32_t uiResult;
    CFG_REQUEST_KEY stRequest;
    CFG_CLEAR_PART_CB stHandle; // as it was when the checkpoint was saved
    CFG_CKP_UPDATE_REC stCkp;
};

#pragma pack(push, 1)
// Type 24, behind a count. Older peers send the first four fields only.
struct CFG_BAK_CONFIG_ID {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiConfigID;
    uint32_t uiUserConfigID;
    uint32_t uiLastLsConfigID;
    uint32_t uiSyncDiffStartID;
    uint32_t uiSyncDiffEndID;
    uint32_t uiLastLsUserConfigID;
};
// Type 26.
struct CFG_BAK_ROLLBACK_HANDLE {
    uint8_t aucRes0[8];
    uint32_t Vsid;
    uint32_t uiRollbackType;
    uint32_t SrcCkp;
    uint32_t uiSrcCkpCrc;
    uint32_t uiRes24;
    uint32_t DstCkp;
    uint32_t uiDstCkpCrc;
    uint32_t uiRes36;
    char aucFileName[256];
    uint32_t uiFileCrc;
    uint16_t Worksession;
    uint16_t TempSessionForCli;
    uint32_t uiCliExecRslt;
    uint32_t CommitNo;
    uint32_t WorkTrans;
    uint32_t bNotifyCommit;
    uint32_t DiffLen;
    uint32_t uiStartConfigId;
    uint8_t aucRes328[84];
    uint32_t uiLastResult;
    uint32_t bResetVs;
    uint32_t uiCliInfoCode;
    uint16_t usOrigSessionState; // older peers end before it
    uint16_t usRes426;
};
// Type 99, behind a count.
struct CFG_BAK_USER_CONFIG {
    uint32_t uiLrID;
    uint32_t uiVrID;
    CFG_REC_TIME stChangeTime;
    uint8_t ucRes15;
    uint32_t uiTerminal;
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_CONFIG_ID) == 32 && sizeof(CFG_BAK_USER_CONFIG) == 20);
static_assert(sizeof(CFG_BAK_ROLLBACK_HANDLE) == 428 && offsetof(CFG_BAK_ROLLBACK_HANDLE, uiFileCrc) == 296 &&
              offsetof(CFG_BAK_ROLLBACK_HANDLE, uiLastResult) == 412);

extern "C" {

CFG_BAK_COMPOSE_FN CFG_Bakevt_RollbackCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_RollbackNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_RollbackFinishCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_RollbackFinishNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_DeleteCkpInfoCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_DeleteCkpInfoNotify; // also of deleted automatic checkpoints
CFG_BAK_COMPOSE_FN CFG_BakEvt_CommitLabelCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_CommitLabelNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_VsRestoreCkpCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_VsRestoreCkpNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_UpdateCkpInfoCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_UpdateCkpInfoNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_ClearCkpAllCompose; // the handle is the virtual system itself
CFG_BAK_COMPOSE_FN CFG_Bakevt_ClearCfgSavCkpFinishCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_ClearCfgSavCkpFinishNotify;

CFG_BAK_EXTRACT_FN CFG_Baktype_ConfigIdExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ConfigIdRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DeleteCheckPointExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DeleteCheckPointRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_RollbackHandleExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_RollbackHandleRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_UserConfigRecordExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_UserConfigRecordRestore;

// After a labelled checkpoint was saved for a trial: true when the trial's own is being saved now.
bool CFG_SendSaveTestRunCkpOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
void CFG_BeginTestrunOnCommitLabelNotify(uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiInfoCode,
                                         CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Appends the record of what changed among the checkpoints, and the files that it names, in the
// order in which the event sends them. Nothing when no checkpoint was saved.
enum class CheckpointFile { Base, New, Management };
uint32_t AppendCheckpoint(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp,
                          std::initializer_list<CheckpointFile> files, CFG_LOCAL_DATA *pstLocal);

// Answers an action that has waited in its queue for its backup event, and takes it out.
uint32_t AnswerAction(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

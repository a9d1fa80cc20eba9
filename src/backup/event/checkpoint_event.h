// The events of checkpoints and rollbacks; what travels with them is in backup/type/checkpoint_type.h.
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

extern "C" {

CFG_BAK_COMPOSE_FN CFG_Bakevt_RollbackFinishCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_RollbackFinishNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_DeleteCkpInfoCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_DeleteCkpInfoNotify; // also of deleted automatic checkpoints
CFG_BAK_COMPOSE_FN CFG_Bakevt_VsRestoreCkpCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_VsRestoreCkpNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_UpdateCkpInfoCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_UpdateCkpInfoNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_ClearCkpAllCompose; // the handle is the virtual system itself
CFG_BAK_COMPOSE_FN CFG_Bakevt_ClearCfgSavCkpFinishCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_ClearCfgSavCkpFinishNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_ClearIfCfgRsltCompose; // CFG_BAK_CLEARIF_RSLT

} // extern "C"

// Appends the record of what changed among the checkpoints, and the files that it names, in the
// order in which the event sends them. Nothing when no checkpoint was saved.
enum class CheckpointFile { Base, New, Management };
uint32_t AppendCheckpoint(CFG_BAK_TRANS *pstTrans, const CFG_CKP_UPDATE_REC &stCkp,
                          std::initializer_list<CheckpointFile> files, CFG_LOCAL_DATA *pstLocal);

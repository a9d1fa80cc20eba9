// Records a checkpoint that the DBMS component has saved, after a commit, a rollback or a restore.
// When the list is full, the oldest checkpoint becomes the base.
#pragma once
#include "backup/event/checkpoint_event.h"
#include "checkpoint/control_block.h"

struct CFG_CKP_SAVE_RESULT;

inline constexpr uint32_t CFG_CKP_MAX_NUM = 80;

enum CFG_CKP_KIND : uint32_t { CFG_CKP_KIND_ROLLBACK = 0, CFG_CKP_KIND_RESTORE = 1, CFG_CKP_KIND_COMMIT = 2 };

struct CFG_CKP_UPDATE_REQ {
    const char *szDescription; // or null
    const char *szLabel;       // or null
    uint32_t uiCommitId;       // under which the file was saved
    uint32_t uiKind;           // CFG_CKP_KIND
};

extern "C" {

// pstUpdate comes in zeroed and tells what the standby has to repeat. uiOnePhase 1: user and time
// are those of the one-stage commit before. 0 also when there is no file, and nothing is recorded.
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

} // extern "C"

// The events that mirror a commit. commit/commit_request.h draws its road.
#pragma once
#include "backup/event/checkpoint_event.h"
#include "backup/standby/rebuild.h"
#include "backup/transaction.h"
#include "commit/commit_context.h"

// Where a depository's objects are being extracted; each object has its own copy.
#pragma pack(push, 4)
struct CFG_BAK_DEP_CURSOR {
    uint16_t usSessionId;
    uint8_t aucRes[6];
    uint64_t ullNext; // 0 at the start; its meaning is the type's
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_DEP_CURSOR) == 16);

extern "C" {

// The handle of the first two events is the key of the commit's request.
CFG_BAK_COMPOSE_FN CFG_Bakevt_PreCommitCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_PreCommitNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_CreateDepCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_CreateDepNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_CommitCDBCompose; // a CFG_COMMIT_CDB_BAK_CB, which the notify frees
CFG_BAK_NOTIFY_FN CFG_Bakevt_CommitCDBNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_RollbackCompose; // these two events likewise
CFG_BAK_NOTIFY_FN CFG_Bakevt_RollbackNotify;
CFG_BAK_COMPOSE_FN CFG_BakEvt_CommitLabelCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_CommitLabelNotify;
CFG_BAK_COMPOSE_FN CFG_Bakevt_DestroyDepositoryCompose; // a CFG_DESTROY_DEP_BAK, the caller's
uint32_t CFG_Bakevt_CommitCDBCompose_Part(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakDestructSycLrObjNode(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);

// The master's failure, else the standby's; logs whose it is.
uint32_t CFG_GetCommitRetcodeFromMasterAndSlave(uint32_t uiMasterRet, uint32_t uiSlaveRet);

} // extern "C"

// What the requester of a stored commit hears when the standby has answered, or could not be asked. Notes one that has
// failed on the standby alone.
uint32_t AnswerWithStandby(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiStandbyRet, CFG_LOCAL_DATA *pstLocal);

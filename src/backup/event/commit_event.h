// A commit's stages on the standby, and how the commit goes on after each of them.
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
CFG_BAK_COMPOSE_FN CFG_Bakevt_DestroyDepositoryCompose; // a CFG_DESTROY_DEP_BAK, the caller's
uint32_t CFG_Bakevt_CommitCDBCompose_Part(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakDestructSycLrObjNode(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);

// The commit goes on; its context may be gone afterwards.
uint32_t CFG_ContinuePreCommit(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ContinueCreateDep(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
// The end: *ppstRsp is the answer, which the caller sends. Whether the change is in force says the
// commit context, uiResult only what the agent hears.
uint32_t CFG_ContinueCommitCDB(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                               DMS_MSG **ppstRsp);
// The master's failure, else the standby's.
uint32_t CFG_GetCommitRetcodeFromMasterAndSlave(uint32_t uiMasterRet, uint32_t uiSlaveRet);
CFG_TESTRUN_HANDLE *CFG_UpdateTestRunOnImmediate(CFG_WAIT_MSG_BUF *pstContext, const CFG_COMMIT_INFO *pstInfo,
                                                 CFG_LOCAL_DATA *pstLocal);

} // extern "C"

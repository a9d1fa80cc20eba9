// Before a batch the master asks whether the standby's running database is the same as its own;
// then it need not be copied.
#pragma once
#include "frame/time/timer.h"

struct CFG_VS_RDB_DESC;

inline constexpr uint32_t CFG_BATCH_REDO_MS = 5000;
inline constexpr uint32_t CFG_BATCH_REDO_NUM = 100;

extern "C" {

uint32_t CFG_StartBatchBackupVerify(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MasterBatchVerifyReq(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PackVerifyRdbInfo(CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg);
// The question is repeated until it is answered.
uint32_t CFG_StartBatchVerifyRedoTimer(CFG_LOCAL_DATA *pstLocal);
void CFG_StopBatchVerifyRedoTimer(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_BatchVerifyRedoTimeOut;

// The standby's part.
CFG_MSG_FN CFG_SlaveVerifyRDB;
bool CFG_IsSlaveRDBSameWithPrimary(const CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *pstLocal);
// Adds one result behind the blocks that the answer has; pvBlock is the place for it.
void CFG_AddBatchbakVerifyRslt(DMS_MSG *pstRsp, void *pvBlock, uint32_t uiIsSame);

} // extern "C"

// A standby that comes up is given everything in one batch, under a shared lock of all
// configuration, so that nothing changes meanwhile.
#pragma once
#include "backup/backup_cb.h"
#include "backup/transaction.h"

inline constexpr uint32_t CFG_BATCH_ITEM_NUM = 42;
inline constexpr uint32_t CFG_BATCH_LOCK_WAIT_MS = 39600000;

// What the maintenance log tells of the answer to the framework.
void ReportBackupReady(uint32_t uiResult);

extern "C" {

// Starts a batch. CFG_ERR_SYSTEM_LOCKED: it starts when the lock can be had, and is no failure.
uint32_t CFG_LockAllVrIfSuccessStartBatBak(CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckCanDoBatchBackup(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LockForBatchBak(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendLockMsg2Self(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_BatchBackSaveFinish; // of the save that comes before a batch
bool CFG_IsRDBSame2NextStartupFile(CFG_LOCAL_DATA *pstLocal);
// uiCopyRdb 0: the standby's running database is known to be the same.
uint32_t CFG_StartBatchBackupData(uint32_t uiCopyRdb, CFG_LOCAL_DATA *pstLocal);

extern CFG_BAK_COMPOSE_FN *const g_CfgBakBatchBackupFuncTbl[CFG_BATCH_ITEM_NUM]; // in the order in which they run
CFG_BAK_COMPOSE_FN CFG_Bakevt_BatchBackupCompose;                                // the handle is uiCopyRdb
CFG_BAK_NOTIFY_FN CFG_Bakevt_BatchBackupNotify;
// For other components. szTrace: 512 bytes, to which the steps are added.
uint32_t CFG_Bakevt_BatchBackupComposeOfCfgChg(CFG_BAK_TRANS *pstTrans, void *pvHandle, char *szTrace,
                                               CFG_LOCAL_DATA *pstLocal);

// A batch that failed or was given up: unlocks and stops its timers.
void CFG_ClearBatchBakRes(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendBackupReady(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_BatchBakTimeout;
CFG_WAIT_TIMEOUT_FN CFG_VerifySlaveMsgTimeoutProc;

} // extern "C"

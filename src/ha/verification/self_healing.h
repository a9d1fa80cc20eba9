// A standby that a verification found different is filled anew from the active board, with
// retries while the board is busy, and then verified once more.
#pragma once
#include "backup/registry.h"
#include "ha/verification/verification.h"

enum CFG_MSVERIFY_HEAL_STAGE : uint32_t {
    CFG_MS_BACKUPDB_INIT = 0,
    CFG_MS_BAKUPDB_CONDCHECK = 1,
    CFG_MS_BAKUPDB_RECOVERYCONFIG_BEGIN = 2,
    CFG_MS_BAKUPDB_SLAVEDATA_RECOVERING = 3, // on the standby
    CFG_MS_BAKUPDB_SLAVE_RECOVERYDB_END = 4, // on the standby
    CFG_MS_BAKUPDB_RECOVERYCONFIG_TRANS_END = 5,
};
inline constexpr uint32_t CFG_HEAL_RETRY_NUM = 2;
inline constexpr uint32_t CFG_HEAL_RETRY_MS = 300000;
inline constexpr uint32_t CFG_HEAL_CPU_LIMIT = 70;      // percent
inline constexpr uint32_t CFG_HEAL_MEMORY_LIMIT = 80;   // percent
inline constexpr uint32_t CFG_HEAL_DISK_LIMIT = 150000; // that must be free

// A run is over: gives up retries. A transaction that still runs ends by itself.
void EndHealing(CFG_MSVERIFY_CB &stCb, CFG_LOCAL_DATA *pstLocal);

extern "C" {

extern const CFG_NAME_VALUE g_astCfgSlaveDiffStatusName[6];

CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_StartSelfHealing;
CFG_MSVERIFY_FSM_FN CFG_MsVerifySelfHealingFsmTrigger_CheckProc;
uint32_t CFG_MsVerify_StartConfigSelfHealing(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerifySelfHealing(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal);     // an operator's run
uint32_t CFG_AutoMsVerifySelfHealing(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal); // an automatic one
uint32_t CFG_StartSelfHealingTrans(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RetryMsVerifyFsmRun(CFG_LOCAL_DATA *pstLocal); // the check afterwards

// May it begin?
uint32_t CFG_CheckResourceEnvCond(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCanDoSelfHealingBakEvent(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsMemAndRdbLimitUsedAbovePercent(uint32_t uiPercent, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDiskAboveLimit(uint32_t uiLimit, CFG_LOCAL_DATA *pstLocal);                      // so much is free
bool CFG_MsVerify_IsMasterAtomNull(const CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal); // nothing to heal with
uint32_t CFG_RestoreDBShareLock(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_StartRecoveryRetryTimer(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerifyRecovery_StartRetryTimer(CFG_MSVERIFY_CB *pstCb, uint32_t uiLongTimer, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_ProcMsRecoveryDBRetryTimeout;

uint32_t CFG_ReportMsVerifyAlarm(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
void CFG_SetSlaveRecoveryDBStage(uint32_t uiStage, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsBakDBRestoring(CFG_LOCAL_DATA *pstLocal);

// Backup event 58; its handle is the stage. Type 100: the global master atoms.
CFG_BAK_COMPOSE_FN CFG_Bakevt_BakMsSelfHealingData;
CFG_BAK_NOTIFY_FN CFG_Bakevt_BackUpRecoveryNotify;
uint32_t CFG_BakMasterAtomConfiguration(CFG_BAK_TRANS *pstTrans, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal);
CFG_BAK_RESTORE_FN CFG_Baktype_MasterAtomRestore;

} // extern "C"

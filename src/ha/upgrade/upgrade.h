// An in-service upgrade: its state as the upgrade service announces it, and the word to the
// standby's ADM components that the configuration is ready.
#pragma once
#include "cfg.h"

// uiIssuState of the local data.
enum CFG_ISSU_STATE : uint32_t {
    CFG_ISSU_NONE = 0,
    CFG_ISSU_UPGRADING = 2,
    CFG_ISSU_WAIT_CONFIRM = 3,
    CFG_ISSU_CONFIRMING = 4,
    CFG_ISSU_ROLLBACKING = 5,
};

// uiIssuSubState while it is CFG_ISSU_UPGRADING.
enum CFG_ISSU_SUB_STATE : uint32_t {
    CFG_ISSU_SUB_STANDBY_FIRST = 3, // the standby starts with the new version
    CFG_ISSU_SUB_STANDBY_RESTORED = 6,
    CFG_ISSU_SUB_STANDBY_SERVES = 8, // applications get their configuration from the standby's ADM
};

// The running database as the upgrade service has translated it for the new version.
inline constexpr char CFG_ISSU_DB_FILE[] = "^_qeb.dat", CFG_ISSU_DB_PATH[] = "home/^_qeb.dat";
inline constexpr uint32_t CFG_POLICY_DELETE_ISSU_DB = 53; // 0: it stays, for an operator to look at

// From the announcement until it is confirmed or turned back.
constexpr bool IsUpgradeState(uint32_t uiState)
{
    return uiState >= CFG_ISSU_UPGRADING && uiState <= CFG_ISSU_ROLLBACKING;
}
bool IsUpgrading(const CFG_LOCAL_DATA *pstLocal);
// The same, and a start in an upgrade before its first announcement.
bool IsInUpgrade(const CFG_LOCAL_DATA *pstLocal);
// Whether an upgrade keeps the session from changing the configuration: by edits, commits, rollbacks and resets alike.
bool IsHeldByUpgrade(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// The next batch goes to a standby with the new version, which brings most of its state itself.
bool IsStandbyUpgraded(const CFG_LOCAL_DATA *pstLocal);
// No translated database travels: the standby goes on with the one that it has started from.
bool KeepsOwnDatabaseInUpgrade();

struct CFG_ISSU_STATE_REC {
    uint32_t uiState;
    uint32_t uiSubState;
};

inline constexpr uint16_t CFG_BLOCK_ISSU_READY = 128;

extern "C" {

CFG_ACTION_FN CFG_ActionIssuStateNotify;
uint32_t CFG_IssuInit(uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IssuUpgrading(uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IssuWaitConfirm(uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IssuConfirming(DMS_MSG *pstMsg, uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IssuRollbacking(uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal);

bool CFG_IsOnIssuState(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSlave4Appdb(CFG_LOCAL_DATA *pstLocal); // the standby plane of an upgrade

void CFG_InitIssu(CFG_LOCAL_DATA *pstLocal);
void CFG_InitIssuOnPromptPrimary(CFG_LOCAL_DATA *pstLocal);
void CFG_PromptPrimaryWithIssuStateAbnormal(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CleanIssuTmpFile(CFG_LOCAL_DATA *pstLocal); // the database that the upgrade has left

uint32_t CFG_SendIssuReady2Adm(CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_MakeIssuReadyMsg(CFG_LOCAL_DATA *pstLocal); // or null
CFG_MSG_FN CFG_MsgIssuProc;                              // their answers

void CFG_DiagLogIssuState(uint32_t uiState, uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal);
void CFG_DBG_DiagIssuTraceLog(CFG_LOCAL_DATA *pstLocal, const char *szFormat, ...)
    __attribute__((format(printf, 2, 3)));
void CFG_DBG_DiagIssuErrorLog(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, const char *szFormat, ...)
    __attribute__((format(printf, 3, 4)));

} // extern "C"

// Startup, default and mini-system files for the standby, and some small states.
#pragma once
#include "backup/transaction.h"
#include "frame/state/vs_handle.h"

inline constexpr uint32_t CFG_BAK_ALL_VS = 0xFFFFFFFF;

#pragma pack(push, 1)
// Type 90: how clearing the configuration of an interface went.
struct CFG_BAK_CLEARIF_RSLT {
    uint32_t uiVrID;
    char szIfName[65];
    char szResult[129];
    uint8_t aucRes[2];
};
// Type 93.
struct CFG_BAK_STARTUP_MODE {
    char szCurrent[128];
    char szNext[128];
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_CLEARIF_RSLT) == 200 && sizeof(CFG_BAK_STARTUP_MODE) == 256);
inline constexpr uint32_t CFG_BAK_STARTUP_ENV_SIZE = 257; // type 101: the current startup file's name

extern "C" {

// Append the files, or their deletion when the master has none.
uint32_t CFG_BakConfigStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint8_t ucFlag);
uint32_t CFG_BakLsDefaultStartupFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakMiniSystemStartupFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakStartupInfoFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteStartupDefaultCfgFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteMiniSystemCfgFile(CFG_LOCAL_DATA *pstLocal);

CFG_BAK_COMPOSE_FN CFG_Bakevt_BakUpdateUserSessionCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_BakStartupModeCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_CurStartupEnvCompose;

CFG_BAK_EXTRACT_FN CFG_Baktype_ClearCkpAllExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ClearCkpAllRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_ClearIfCfgRsltExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ClearIfCfgRsltRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_StartupModeExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_StartupModeRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_UpdateUserSessionExtractNext; // the identifiers of all sessions
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateUserSessionRestore;     // deletes those that the master has not
CFG_BAK_EXTRACT_FN CFG_Baktype_FinalRestoreTypeExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_FinalRestoreTypeRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CurStartupEnvExtract;
CFG_BAK_RESTORE_FN CFG_Baktype_CurStartupEnvRestore;

// The session state in a received rollback handle; older peers send none.
uint32_t CFG_RollbackHandleData(CFG_ROLLBACK_HANDLE *pstHandle, const void *pvData, uint32_t uiLen);

} // extern "C"

// What a start reads, for the standby: startup, default and mini-system files, the startup mode, and
// what this board has started from.
#pragma once
#include "backup/transaction.h"

#pragma pack(push, 1)
// Type 93.
struct CFG_BAK_STARTUP_MODE {
    char szCurrent[128];
    char szNext[128];
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_STARTUP_MODE) == 256);
inline constexpr uint32_t CFG_BAK_STARTUP_ENV_SIZE = 257; // type 101: the current startup file's name

extern "C" {

// Append the files, or their deletion when the master has none.
uint32_t CFG_BakConfigStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint8_t ucFlag);
uint32_t CFG_BakLsDefaultStartupFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakMiniSystemStartupFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakStartupInfoFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteStartupDefaultCfgFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteMiniSystemCfgFile(CFG_LOCAL_DATA *pstLocal);

CFG_BAK_COMPOSE_FN CFG_Bakevt_BakStartupModeCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_CurStartupEnvCompose;

CFG_BAK_EXTRACT_FN CFG_Baktype_StartupModeExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_StartupModeRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_FinalRestoreTypeExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_FinalRestoreTypeRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CurStartupEnvExtract;
CFG_BAK_RESTORE_FN CFG_Baktype_CurStartupEnvRestore;

} // extern "C"

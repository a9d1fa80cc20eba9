// The bookkeeping that travels with checkpoints and rollbacks: configuration identifiers, deleted
// checkpoints, the running rollback, cleared interfaces, and who changed the configuration last.
#pragma once
#include "backup/registry.h"
#include "frame/state/vs_handle.h"

#pragma pack(push, 1)
// Type 24, behind a count. Older peers send the first four fields only.
struct CFG_BAK_CONFIG_ID {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiConfigID;
    uint32_t uiUserConfigID;
    uint32_t uiLastLsConfigID;
    uint32_t uiSyncDiffStartID;
    uint32_t uiSyncDiffEndID;
    uint32_t uiLastLsUserConfigID;
};
// Type 26.
struct CFG_BAK_ROLLBACK_HANDLE {
    uint8_t aucRes0[8];
    uint32_t Vsid;
    uint32_t uiRollbackType;
    uint32_t SrcCkp;
    uint32_t uiSrcCkpCrc;
    uint32_t uiRes24;
    uint32_t DstCkp;
    uint32_t uiDstCkpCrc;
    uint32_t uiRes36;
    char aucFileName[256];
    uint32_t uiFileCrc;
    uint16_t Worksession;
    uint16_t TempSessionForCli;
    uint32_t uiCliExecRslt;
    uint32_t CommitNo;
    uint32_t WorkTrans;
    uint32_t bNotifyCommit;
    uint32_t DiffLen;
    uint32_t uiStartConfigId;
    uint8_t aucRes328[84];
    uint32_t uiLastResult;
    uint32_t bResetVs;
    uint32_t uiCliInfoCode;
    uint16_t usOrigSessionState; // older peers end before it
    uint16_t usRes426;
};
// Type 90: how clearing the configuration of an interface went.
struct CFG_BAK_CLEARIF_RSLT {
    uint32_t uiVrID;
    char szIfName[65];
    char szResult[129];
    uint8_t aucRes[2];
};
// Type 99, behind a count.
struct CFG_BAK_USER_CONFIG {
    uint32_t uiLrID;
    uint32_t uiVrID;
    CFG_REC_TIME stChangeTime;
    uint8_t ucRes15;
    uint32_t uiTerminal;
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_CONFIG_ID) == 32 && sizeof(CFG_BAK_USER_CONFIG) == 20 &&
              sizeof(CFG_BAK_CLEARIF_RSLT) == 200);
static_assert(sizeof(CFG_BAK_ROLLBACK_HANDLE) == 428 && offsetof(CFG_BAK_ROLLBACK_HANDLE, uiFileCrc) == 296 &&
              offsetof(CFG_BAK_ROLLBACK_HANDLE, uiLastResult) == 412);

extern "C" {

CFG_BAK_EXTRACT_FN CFG_Baktype_ConfigIdExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ConfigIdRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DeleteCheckPointExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DeleteCheckPointRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_RollbackHandleExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_RollbackHandleRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_UserConfigRecordExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_UserConfigRecordRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_ClearCkpAllExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ClearCkpAllRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_ClearIfCfgRsltExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ClearIfCfgRsltRestore;

// The session state in a received rollback handle; older peers send none.
uint32_t CFG_RollbackHandleData(CFG_ROLLBACK_HANDLE *pstHandle, const void *pvData, uint32_t uiLen);

} // extern "C"

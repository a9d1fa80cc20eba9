// Records about virtual systems and policies that the application databases hand back at start.
#pragma once
#include "frame/state/product_hook.h"

#pragma pack(push, 1)
struct CFG_VS_SYSTEM_REC {
    uint32_t uiVrID;
    char szName[32];
    uint32_t uiLrID;
};
struct CFG_VS_CFG_START_REC {
    uint16_t usUserLockTimeCount; // seconds
    uint32_t uiVrID;
};
struct CFG_DATA_CHECK_POLICY_REC {
    uint32_t uiSwitch; // 1 on
    uint8_t ucHour, ucMinute, ucSecond;
    uint32_t uiPolicyId;
};
#pragma pack(pop)
static_assert(sizeof(CFG_VS_SYSTEM_REC) == 40 && sizeof(CFG_VS_CFG_START_REC) == 6);
static_assert(sizeof(CFG_DATA_CHECK_POLICY_REC) == 11);

extern "C" {

CFG_CLASS_RESTORE_FN CFG_RestoreVsContainerOnAppDbReadyNtf; // CMF_VS_CONTAINER
CFG_CLASS_RESTORE_FN CFG_RestoreVsSystemOnAppDbReadyNtf;    // CFG_VS_SYSTEM_REC
CFG_CLASS_RESTORE_FN CFG_RestorevCfgStartOnAppDbReadyNtf;   // CFG_VS_CFG_START_REC
CFG_CLASS_RESTORE_FN CFG_ConfigPolicyRestore;               // CFG_CONFIG_POLICY_REC
CFG_CLASS_RESTORE_FN CFG_LockSystemRestore;                 // CFG_LOCK_SYSTEM_REC
CFG_CLASS_RESTORE_FN CFG_AddOneDataCheckPolicy;             // CFG_DATA_CHECK_POLICY_REC

} // extern "C"

// Limits, alarms, databases, the upgrade: the state of the system, as it travels.
#pragma once
#include "backup/registry.h"
#include "frame/peer/cpu_limit.h"

#pragma pack(push, 1)
// The configuration starts at byte 24, behind 4 bytes of uiEnabled and 20 reserved ones, and takes
// the last 12 of the 36 bytes.
struct CFG_BAK_CPULIMIT {
    uint32_t uiEnabled;
    uint8_t aucRes4[20];
    CFG_CPULIMIT_CFG stCfg;
};
// 16 bytes: what a timer was set up with, but not whether it is running.
struct CFG_BAK_TIMER_PARA {
    uint32_t uiEvt;
    uint32_t uiRes4;
    uint32_t uiTimeoutLen;
    uint32_t uiTimerName;
};
// A start with the configuration of the management network only.
struct CFG_BAK_DCN_PROTECT {
    uint8_t ucMode;
    // Sent as 0 and not read by the restore.
    uint8_t ucProtect;
    uint8_t aucRes2[2];
    uint32_t uiStart;
    uint32_t uiRes8;
    CFG_BAK_TIMER_PARA stProtect;
    uint32_t uiRes28;
    CFG_BAK_TIMER_PARA stEvent;
};
// Travels in the sender's byte order; the restore turns the words round where needed.
struct CFG_BAK_ISSU_STATE {
    uint32_t uiState;
    uint32_t uiSubState;
};
#pragma pack(pop)
// Both boards must agree on every offset, so a changed field has to stop the build here. stEvent
// lies at 32: 4 bytes of modes, two words, 16 bytes of stProtect and one reserved word come before
// it.
static_assert(sizeof(CFG_BAK_CPULIMIT) == 36 && offsetof(CFG_BAK_DCN_PROTECT, stEvent) == 32);
static_assert(sizeof(CFG_BAK_DCN_PROTECT) == 48 && sizeof(CFG_BAK_ISSU_STATE) == 8);
// Includes the terminator, so the text has at most 799 characters after a restore.
inline constexpr uint32_t CFG_BAK_FLOW_SIZE = 800;
inline constexpr uint32_t CFG_BAK_START_INFO_SIZE = 68;

extern "C" {

CFG_BAK_COMPOSE_FN CFG_Bakevt_CpuLimitCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_CpuLimitNotify; // frees the CFG_CPULIMIT_BAK

CFG_BAK_EXTRACT_FN CFG_Baktype_CpuLimitExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CpuLimitRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_BakBldrStartExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_BakBldrStartRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_RdbVerifyInfoExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_RdbVerifyInfoRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_ActiveAlarmExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ActiveAlarmRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DbStateExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DbStateRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DcnProtectStateExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DcnProtectStateRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_ConfigFlowExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ConfigFlowRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_IssuStateExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_IssuStateRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DepStartInfoExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DepStartInfoRestore;

CFG_BAK_REVERSE_FN CFG_Baktype_DepStartInfoBakReverse;

} // extern "C"

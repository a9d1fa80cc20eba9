// Limits, alarms, databases, the upgrade: the state of the system, as it travels.
#pragma once
#include "backup/registry.h"

#pragma pack(push, 1)
// These structures are packed because their bytes are what travels: moving, adding or resizing a
// field changes the format for the other board. The number in a name such as auiWord28 is the byte
// offset, here 4 + 20 + 2 + 2 = 28.
struct CFG_BAK_CPULIMIT {
    uint32_t uiEnabled;
    uint8_t aucRes4[20];
    uint16_t usPercent;
    uint16_t usDelay; // milliseconds
    uint32_t auiWord28[2];
};
// The three parameters fill bytes 36 to 47, so uiWord48 follows without a gap, and the 260
// reserved bytes from 56 on bring the size to 316.
struct CFG_BAK_ACTIVE_ALARM {
    uint32_t uiOperation; // 0 add or update, 1 delete
    uint8_t aucRes4[12];
    uint32_t uiKey1;
    uint32_t uiAlarmId;
    uint16_t usWord24;
    uint16_t usBoard;
    uint32_t uiKey2;
    uint32_t uiWord32;
    uint32_t auiPara[3];
    uint32_t uiWord48;
    uint32_t uiWord52;
    uint8_t aucRes56[260];
};
// Single bytes come first, and aucRes2 fills up to offset 4, where the 32-bit words begin.
struct CFG_BAK_DCN_PROTECT {
    uint8_t ucByte0;
    uint8_t ucByte1;
    uint8_t aucRes2[2];
    uint32_t uiWord4;
    uint32_t uiRes8;
    uint32_t uiWord12;
    uint32_t uiRes16;
    uint32_t auiWord20[2];
    uint32_t uiRes28;
    uint32_t uiWord32;
    uint32_t uiRes36;
    uint32_t auiWord40[2];
};
struct CFG_BAK_ISSU_STATE {
    uint32_t uiState;
    uint32_t uiSubState;
};
#pragma pack(pop)
// The build stops if an edit changes a total size; fields swapped within the same size go
// unnoticed.
static_assert(sizeof(CFG_BAK_CPULIMIT) == 36 && sizeof(CFG_BAK_ACTIVE_ALARM) == 316);
static_assert(sizeof(CFG_BAK_DCN_PROTECT) == 48 && sizeof(CFG_BAK_ISSU_STATE) == 8);
// These two records have only a byte count here, no structure.
inline constexpr uint32_t CFG_BAK_FLOW_SIZE = 800;
inline constexpr uint32_t CFG_BAK_START_INFO_SIZE = 68;

extern "C" {

CFG_BAK_COMPOSE_FN CFG_Bakevt_CpuLimitCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_CpuLimitNotify;         // frees the CFG_CPULIMIT_BAK
CFG_BAK_COMPOSE_FN CFG_Bakevt_ClearIfCfgRsltCompose; // CFG_BAK_CLEARIF_RSLT

// Extract and restore of one type must agree on its layout, since one produces the bytes that the
// other reads.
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

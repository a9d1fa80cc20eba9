// Small systems start without their devices' configuration; a product tells when its devices
// are restored, and the start goes on from there.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ACTION_DEVICE_RESTORE = 0x08156179; // CFG_DEVICE_RESTORE_REC
inline constexpr uint32_t CFG_ACTION_PDT_INIT_OVER = 0x08156192;

struct CFG_DEVICE_RESTORE_REC {
    uint32_t bIsBeginRestore; // 1 begin, other: end
};

// Answers to "initialisation over" when no restore follows it: one is due later, or none is.
inline constexpr uint32_t CFG_INFO_2ND_RESTORE_LATER = 0x00801FD0;
inline constexpr uint32_t CFG_INFO_2ND_RESTORE_NONE = 0x00801FD1;

// How many long-time ticks the component may stay in a state of the small system: two hours.
inline constexpr uint32_t CFG_SMALLSYS_MAX_TICKS = 1441;

// ucPdtStartup of the policies: what the end of the product's initialisation means.
inline constexpr uint8_t CFG_PDT_ENDS_DEVICE_RESTORE = 1, CFG_PDT_STARTS_2ND_RESTORE = 2;
// By that policy, or by a value of the adaptation file.
bool InitOverStarts2ndRestore(CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_ACTION_FN CFG_ActionDeviceRestoreProc;
CFG_ACTION_FN CFG_ActionPdtInitOverProc;

// uiReady: what the first one says; device restore only moves on when no system session works.
bool CFG_bReadyToSwitchDeviceRestore(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionDeviceRestoreBegin(uint16_t usSessionId, uint32_t uiReady, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionDeviceRestoreEnd(uint16_t usSessionId, uint32_t uiReady, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Comp_SmallSysRestoreOver(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NotiAppcfgRestartFsm(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

CFG_COMP_FSM_FN CFG_Comp_BeginDeviceRestoreOnSmallSysRunning;
CFG_COMP_FSM_FN CFG_Comp_DeviceRestoreNormalOnDeviceRestore;
CFG_COMP_FSM_FN CFG_Comp_DeviceRestoreBuildrunOnDeviceRestore;

// Every long-time tick: a start that stays in one state for too long is reported.
uint32_t CFG_DetectFsmStateTimeOut(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

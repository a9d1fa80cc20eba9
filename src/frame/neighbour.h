// Steps of construction, destruction and timers in folders whose own headers are still to come.
// Each line goes when its folder's header has it.
#pragma once
#include "cfg.h"

extern "C" {

// debug/
uint32_t CFG_DBG_RegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);
// These declarations have C linkage, so the linker matches them by name alone: one whose
// parameters no longer fit the definition still links, and both must be changed together.
void CFG_DBG_UnRegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SymbolRegist(uint32_t uiCid);
void CFG_SymbolUnRegist(void);
uint32_t CFG_PADS_RegisterPadsInfo(CFG_LOCAL_DATA *pstLocal);
void CFG_PADS_UnRegisterPadsInfo(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PADS_InitMutexInfoTimer(CFG_LOCAL_DATA *pstLocal);
// Unlike the unregister and free steps around it, this one returns a code.
uint32_t CFG_PADS_StopMutexInfoTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RegisterGendbgLib(CFG_LOCAL_DATA *pstLocal);
void CFG_DBG_RegDeadloopHook(CFG_LOCAL_DATA *pstLocal);
void CFG_DBG_MassLog_RegistLogType(CFG_LOCAL_DATA *pstLocal);
void CFG_Init_InnerCfgLogBuf(CFG_LOCAL_DATA *pstLocal);
void CFG_FreeCmfInfo(CFG_LOCAL_DATA *pstLocal);
void CFG_FreePkgTrcCB(CFG_LOCAL_DATA *pstLocal);
void CFG_ActiveAlarmListFree(CFG_LOCAL_DATA *pstLocal);
void CFG_DestoryDbgQueryDbCb(CFG_LOCAL_DATA *pstLocal);
// Takes the same parameters in the same order as CFG_ActiveAlarmReportDbmsErrorEnd. The three
// numbers after uiKind share one type, so the compiler does not notice when a caller swaps them.
void CFG_ActiveAlarmReportDbmsError(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis, uint32_t uiBoard,
                                    uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
void CFG_ActiveAlarmReportDbmsErrorEnd(const QEB_SYSTIME *pstTime, uint32_t uiKind, uint32_t uiChassis,
                                       uint32_t uiBoard, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DropTempAppMasterDB(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Holds back automatic saves after the startup file was chosen, deleted or fetched, so that they
// don't overwrite what the operator wanted.
#pragma once
#include "cfg.h"
#include "file/operation/operation_row.h"

extern "C" {

// Whether saves are held back after this kind of operation (CFG_QVCM_TYPE).
bool CFG_NeedProtectNextStartup(uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal);
bool CFG_AutoSaveForbidNeedEnable(uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal);

// Reserve the prohibition before the operation, and give it back; it begins when the operation
// has succeeded.
uint32_t CFG_AutoSaveForbidPrepare(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveForbidCancle(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveForbidTimerStartForNet2Startup(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet,
                                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveForbidTimerStartForDeleteStartup(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet,
                                                      CFG_LOCAL_DATA *pstLocal);
// After an operator's own choice of the startup file; nothing is reserved for it.
uint32_t CFG_AutoSaveForbidTimerStartForCli(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVOPT_GetTimeOutEvtByOpType(uint32_t uiOperType); // 0: none

// What a change of the row status means for the prohibition.
extern const CFG_FSM_ROW g_astQvCfgOptNet2StartupEndFsm[17];
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndUndefine2Active;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndActive2Undefine;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndActive2NotInService;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndNotInService2Active;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndNotReady2Active;

// For other components.
uint32_t CFG_SetAutoSaveForbidFlag(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAutoSaveForbidFlag(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Deletes the startup files on request, and holds back automatic saves after the startup file
// was deleted or fetched, so that they don't overwrite what the operator wanted.
#pragma once
#include "cfg.h"
#include "file/domain.h"
#include "file/operation/operation_row.h"

inline constexpr uint32_t CFG_DEL_STARTUP_MID_RSP_MS = 5000;

// Keeps the requester of a deletion waiting.
struct CFG_DEL_STARTUP_TIMER {
    CFG_TIMER stTimer; // its owner is this record
    CFG_WAIT_MSG_BUF *pstContext;
};

extern "C" {

CFG_ACTION_FN CFG_OnActionDeleteStartupFilesProc;
uint32_t CFG_CreateDelStartupMidTmr(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
void CFG_StopDelStartMidRspTmr(void *pvTimer, CFG_LOCAL_DATA *pstLocal); // a CFG_DEL_STARTUP_TIMER; freed here
CFG_TIMEOUT_FN CFG_DelStartupTimeoutMidRsp;

// Whether saves are held back after this kind of operation (CFG_QVCM_TYPE).
bool CFG_NeedProtectNextStartup(uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal);
bool CFG_AutoSaveForbidNeedEnable(uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal);

// Reserve the prohibition before the operation, and give it back; it begins when the operation
// has succeeded.
uint32_t CFG_AutoSaveForbidPrepare(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveForbidCancle(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoSaveForbidTimerStartForNet2Startup(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet,
                                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVOPT_GetTimeOutEvtByOpType(uint32_t uiOperType); // 0: none
uint32_t CFG_SetAutoSaveForbidFlag(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAutoSaveForbidFlag(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// What a change of the row status means for the prohibition.
extern const CFG_FSM_ROW g_astQvCfgOptNet2StartupEndFsm[17];
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndUndefine2Active;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndActive2Undefine;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndActive2NotInService;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndNotInService2Active;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartupEndNotReady2Active;

// Stamps a save time: slot 0 automatic saves, 1 all others.
uint32_t CFG_SetQvCfgSaveTime(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

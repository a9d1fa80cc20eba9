// Actions of the component's state machine between the first connection and "data ready". The
// argument is the answer to an auto-execution request, where one ended the state.
#pragma once
#include "cfg.h"

// Tells the product's console how far the start is, where there is one.
void ShowProgress(const char *szText);

extern "C" {

CFG_COMP_FSM_FN CFG_Comp_AutoExecOverOnBuildrunAutoExecWait;
CFG_COMP_FSM_FN CFG_Comp_AutoExecOverOnBuildrunAutoExecSmallNoDevicesys;
CFG_COMP_FSM_FN CFG_Comp_AutoExecOverOnBuildrunAutoExecSmallWithDevicesys;
CFG_COMP_FSM_FN CFG_Comp_BuildrunRestoreOverOnBuildrunRestoreWait;
CFG_COMP_FSM_FN CFG_Comp_SmallSysBuildrunRestoreOverDeicesys;
CFG_COMP_FSM_FN CFG_Comp_AutoExecOverOnAutoExecWait;
CFG_COMP_FSM_FN CFG_Comp_CommitOnFirstBuildrunWait;
CFG_COMP_FSM_FN CFG_Comp_AutoExecOverOnSystemInitReadyAutoExecWait;
CFG_COMP_FSM_FN CFG_Comp_AutoExecBeforeOnSwitchConnectWait;
CFG_COMP_FSM_FN CFG_Comp_AutoExecOverOnSwitchAutoExecWait;

} // extern "C"

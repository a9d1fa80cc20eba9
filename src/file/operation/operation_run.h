// Runs a configuration operation as a chain of steps. Each step starts a sub-transaction whose
// end leads to the next one; a step that fails ends the operation.
#pragma once
#include "cfg.h"
#include "file/operation/operation_row.h"

struct CFG_APP_TRANS_CTX;

// usOptSubStatus of the block.
enum CFG_QVCM_STEP : uint16_t {
    CFG_QVCM_STEP_NONE = 0,
    CFG_QVCM_STEP_STARTED = 1,
    CFG_QVCM_STEP_SAVE = 2,
    CFG_QVCM_STEP_TRANSFER = 3,
    CFG_QVCM_STEP_CLI_BATCH = 4,
    CFG_QVCM_STEP_ZFTP_WAIT = 5,
    CFG_QVCM_STEP_SET_STARTUP = 6,
    CFG_QVCM_STEP_FINISHED = 7,
};
inline constexpr uint16_t CFG_QVCM_EVT_START = 1;
inline constexpr uint16_t CFG_QVCM_EVT_STEP_OVER = 2;

extern "C" {

extern const CFG_FSM_ROW g_astQvCfgOptRun2StartupSubFsm[3];
extern const CFG_FSM_ROW g_astQvCfgOptRun2NetSubFsm[5];
extern const CFG_FSM_ROW g_astQvCfgOptNet2RunSubFsm[4];
extern const CFG_FSM_ROW g_astQvCfgOptNet2StartupSubFsm[5];
extern const CFG_FSM_ROW g_astQvCfgOptStartup2NetSubFsm[3];

// The steps of an operation type, or with the type plus CFG_QVCM_END_KEY what follows a change of
// its row status; null for none.
const CFG_FSM_ROW *CFG_GetQvCfgOptSubFsm(uint32_t uiKey, CFG_LOCAL_DATA *pstLocal);
inline constexpr uint32_t CFG_QVCM_END_KEY = 8;

// Starts the operation of the active row.
uint32_t CFG_QVCM_QvOperateExecStart(CFG_QVCM_CB *pstQvcm, uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal);

// The end: result, log, trap, temporary files. The first one is for a failed step. ppstRsp may
// be null, as may what it points at.
uint32_t CFG_QVCM_QvCfgOperateExecOver(CFG_APP_TRANS_CTX *pstContext, uint32_t uiRet, DMS_MSG **ppstRsp,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCM_QvOptExecEnd(CFG_QVCM_CB *pstQvcm, uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
void CFG_ResetStartupLock4Net2Startup(CFG_QVCM_CB *pstQvcm, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

// Steps that are over and only lead to the end.
CFG_QVCM_STEP_FN CFG_QVOPT_Run2StartSaveOver;
CFG_QVCM_STEP_FN CFG_QVOPT_Run2NetTransOver;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2RunBatchOver;
CFG_QVCM_STEP_FN CFG_QVOPT_Start2NetTransOver;

} // extern "C"

// Whether its operation has begun, and has a step before it.
bool IsRunning(const CFG_QVCM_CB &stQvcm);
// Takes away what the station was to take, or has put there, when its operation waits no more behind this step. Nobody
// else may find it: the folder is emptied only when no other domain needs it.
void DropStationFile(const CFG_QVCM_CB &stQvcm, uint32_t uiStep);
// Whether all that was asked for is done when the present step is. What the others do leaves no trace.
bool IsAtLastStep(const CFG_APP_TRANS_CTX &stContext, CFG_LOCAL_DATA *pstLocal);

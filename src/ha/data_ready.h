// A start or a switch-over waits until the ADM components and then the DBMS component have
// their data ready; the first build-run afterwards makes a database of a configuration that
// came as text.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_DBMS_READY_MS = 60000;

extern "C" {

// State machine. The argument is the answer that ended the wait, or the request that begins one.
CFG_COMP_FSM_FN CFG_Comp_AdmDataReadyOverOnAdmDataReadyWait;
CFG_COMP_FSM_FN CFG_Comp_AdmDataReadyOverSmallSysOnAdmDataReadyWait;
CFG_COMP_FSM_FN CFG_Comp_DbmsDataReadyOverOnDbmsDataReadyWait;
CFG_COMP_FSM_FN CFG_Comp_StartFirstBuildrunOnDataReady;
CFG_COMP_FSM_FN CFG_Comp_FinishFirstBuildrunOnFirstBuildrunWait;
CFG_COMP_FSM_FN CFG_Comp_SwitchConnectOnSwitchConnectWait;
CFG_COMP_FSM_FN CFG_Comp_AdmDataReadyOverOnSwitchAdmDataReadyWait;
CFG_COMP_FSM_FN CFG_Comp_OnSwitchBuildRunWait;
CFG_COMP_FSM_FN CFG_Comp_DbmsDataReadyOverOnSwitchDbmsDataReadyWait;

// Ask the DBMS component; *pusSessionId is the temporary session that waits for it.
uint32_t CFG_NotifyDbmsDataReady(CFG_LOCAL_DATA *pstLocal, uint16_t *pusSessionId);
uint32_t CFG_NotifyDbmsSwitchDataReady(CFG_LOCAL_DATA *pstLocal, uint16_t *pusSessionId);
uint32_t CFG_DbmsDataReadyRspProc(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Answers.
CFG_MSG_FN CFG_MsgNotifyDataReadyProc;
uint32_t CFG_ProcAdmDatareadyRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
void CFG_ReportFailureForDataReady(uint32_t uiCid, uint32_t uiLeadAdmCid, uint32_t uiRet, const char *szText,
                                   CFG_LOCAL_DATA *pstLocal);

// The database that the DBMS component has saved becomes the next startup file.
uint32_t CFG_MoveConfigFileToWorkDirAndBackup(const char *szTmpPath, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

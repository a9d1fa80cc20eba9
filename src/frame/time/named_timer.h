// The component-wide timers by name: each has its event, its period and its place in the local
// data. Starting one that runs starts it anew; stopping one that does not run is harmless.
#pragma once
#include "frame/queue/session_hold.h"
#include "frame/state/vs_handle.h"
#include "frame/time/auto_save_timer.h"
#include "frame/time/timer.h"

// The DBMS is asked whether its data are ready under a session that shares the configuration's lock
// until the answer. The request is the caller's to send.
uint32_t PrepareDataReadyRequest(DMS_MSG **ppstReq, CFG_LOCAL_DATA *pstLocal);
void UnlockDataReady(CFG_LOCAL_DATA *pstLocal);
// Tells the standby that the first build-run has begun; nobody waits for the end of that.
uint32_t BackupBuildrunStart(CFG_LOCAL_DATA *pstLocal);

extern "C" {

// Only on the primary board; elsewhere CFG_OK and no timer.
uint32_t CFG_StartConfigChgTrapTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopConfigChgTrapTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartBatchBakTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopBatchBakTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartDelCrapCkpTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopDelCrapCkpTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartVerifyDBTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopVerifyDBTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartBuildrunDelayTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopBuildrunDelayTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartEcmDataReadyTimer(uint32_t uiMs, CFG_LOCAL_DATA *pstLocal);

// A test run ends by itself after uiSeconds; announcements go out before. Null handles are fine.
uint32_t CFG_TimerTestrun_Start(CFG_TESTRUN_HANDLE *pstHandle, uint16_t usSessionId, uint32_t uiSeconds,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerTestrun_Stop(CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerTestrunBroadCast_Start(CFG_TESTRUN_HANDLE *pstHandle, uint32_t uiSeconds, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerTestrunBroadCast_Stop(CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_TimerSaveRestoreCkp_Start(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiMs, uint32_t uiVsId);
uint32_t CFG_TimerSaveRestoreCkp_Stop(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// Waiting for the command line, for the DBMS and for the first build-run. The DBMS timer is one
// for three events: CFG_TIMER_DBMS_DATAREADY, _DBMS_SWITCH_DATAREADY and _DBMS_FIRST_BUILDRUN.
uint32_t CFG_TimerBuildrunCli_Start(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId);
uint32_t CFG_TimerBuildrunCli_Stop(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerDbmsDataready_Start(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiEvt, uint32_t uiMs);
uint32_t CFG_TimerDbmsDataready_Stop(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerFirstBuildrunLong_Start(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerFirstBuildrunDelay_Start(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_WaitCliNotifyFirstBuildrunTimer_Start(CFG_LOCAL_DATA *pstLocal);
void CFG_AdjustWaitFirstBuildrunState(CFG_LOCAL_DATA *pstLocal); // the wait takes as long as is right now

// Whether a database is sound. *puiOk is only cleared; a check that could not run fails.
uint32_t CFG_VerifyDBProc(uint32_t uiDbId, uint32_t *puiOk, CFG_LOCAL_DATA *pstLocal);

// Expiries.
CFG_TIMEOUT_FN CFG_TimerDbmsDataready_Proc;
CFG_TIMEOUT_FN CFG_TimerDbmsSwitchDataready_Proc;
CFG_TIMEOUT_FN CFG_TimerFirstBuildrunLong_Proc;
CFG_TIMEOUT_FN CFG_TimerFirstBuildrunDelay_Proc;
CFG_TIMEOUT_FN CFG_CliNotifyFirstBuildrunTimer_Proc;
CFG_TIMEOUT_FN CFG_BuildrunDelayTimeOut;
CFG_TIMEOUT_FN CFG_EcmDataReadyTimeout;
CFG_TIMEOUT_FN CFG_VerifyDBTimeOut;
CFG_TIMEOUT_FN CFG_ReliabilityQueueAgingTimeOut;
CFG_TIMEOUT_FN CFG_MassLogSuppressTimeOut;
CFG_TIMEOUT_FN CFG_CmfFileLogSuppressTimeOut;

// Work of every long-time tick.
CFG_TIMEOUT_FN CFG_TimerCleanGarbage_Proc;
CFG_TIMEOUT_FN CFG_GetCmfLogTimerProc;

// Places that a patch may replace; they do nothing.
CFG_TIMEOUT_FN CFG_PatchReservedTimeOut;
uint32_t CFG_PatchReservedTimerCallback1(void);
uint32_t CFG_PatchReservedTimerCallback2(void);
uint32_t CFG_PatchReservedTimerCallback3(void);
uint32_t CFG_PatchReservedJobCallback1(void);
uint32_t CFG_PatchReservedJobCallback2(void);

} // extern "C"

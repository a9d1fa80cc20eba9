// Deletes the startup files on request: the action waits while an inner request clears them.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"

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

// Asks for the startup files to be cleared; the queued action is answered at the end.
uint32_t CFG_DeleteStartupSubTransStart(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_DeleteStartupSubTransFree;
uint32_t CFG_DeleteStartupSubTransEnd(uint32_t uiLrID, uint32_t uiVrID, CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp,
                                      uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// "This virtual system's configuration was deleted": it stands until the system has a startup file again.
void RaiseDeletedAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void EndDeletedAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

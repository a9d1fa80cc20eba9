// Commits that wait too long, commits that wait for a busy system, and sessions that commit
// by themselves during start-up.
#pragma once
#include "commit/commit_context.h"
#include "session/session.h"

// One in the component.
struct CFG_SYSTEM_BUSY_CTX {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiTick;
    DMS_MSG *pstMsg;     // owned copies
    DMS_MSG *pstEditRsp; // null for a plain commit
};
inline constexpr uint32_t CFG_SYSTEM_BUSY_PERIOD = 500; // milliseconds
inline constexpr uint32_t CFG_SYSTEM_BUSY_TICKS = 20;   // then the commit is refused

extern "C" {

CFG_WAIT_TIMEOUT_FN CFG_CommitMsgTimeoutProc;

// CFG_ERR_WAITCOMMIT: the commit waits now and runs again by itself.
uint32_t CFG_SystemBusyProc(uint16_t usSessionId, DMS_MSG *pstMsg, DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartSystemBusyTimer(uint32_t uiPeriod, uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstMsg,
                                  DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopSystemBusyTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SystemBusyTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

// The result of the commit. After a failure the session has a fresh candidate.
uint32_t CFG_AutoCommit(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CommitSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

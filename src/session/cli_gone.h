// The command line has gone away: the work that it was doing for us ends as failed.
#pragma once
#include "cfg.h"

extern "C" {

inline constexpr uint32_t CFG_INFO_CLI_UNAVAILABLE = 0x00801FE3;

// Ends whatever the session's command line was in the middle of.
uint32_t CFG_ProcOnCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_RollbackOnCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgOnCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCMOnCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BuildrunRestoreCliUnavail(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BuildrunRestoreCliUnavailLsStart(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BuildrunRestoreCliUnavailVsStart(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);

// The replay of a virtual system's configuration is over: whoever waits for it goes on.
uint32_t CFG_BuildrunRestoreEndForVs(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A virtual system is restored in a session of the component's own, which it only lends to the command line.
uint32_t EndVsRestoresWithoutCli(CFG_LOCAL_DATA *pstLocal);

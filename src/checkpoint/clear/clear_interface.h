// An application clears the configuration of an interface: the command line removes it in one
// or two passes. The state is the virtual system's clear handle (frame/state/vs_handle.h).
//
// Here a clear is asked for, checked, locked and started, after a checkpoint where one is due.
#pragma once
#include "cfg.h"
#include "checkpoint/clear/clear_record.h"

inline constexpr uint32_t CFG_CLEAR_WAIT_MS = 3600000;
inline constexpr uint32_t CFG_CLEAR_LOCK_WAIT_MS = 15000;
inline constexpr uint32_t CFG_CLEAR_KEEP_ALIVE_MS = 30000;
inline constexpr uint32_t CFG_CLEAR_CKP_MS = 300000;

extern "C" {

uint32_t CFG_ActionClearPartCfgProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgCheck(uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDoingClearPartCfg(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDoingTestRun(uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgProLock(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiLrID, uint32_t uiVrID,
                                 CFG_LOCAL_DATA *pstLocal);
// The handle owns the command from now on.
uint32_t CFG_ClearPartCfgInitHandle(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                                    CFG_CLI_CLEAR_CMD_INFO *pstCmd, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgNotifyCli(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// The checkpoint before or after; its answer; and the standby hears of it.
uint32_t CFG_ClearPartCfgSaveCkpProc(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
CFG_MSG_FN CFG_SaveClearCfgCkpTerRspOnCheck;
uint32_t CFG_ClearCfgSavCkpFinishBackup(CFG_WAIT_MSG_BUF *pstContext, const CFG_CKP_UPDATE_REC *pstUpdate,
                                        uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_ClearPartCfgSubTranTimeOut;
uint32_t CFG_ProcActionClearPartTimeOut(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// May this session commit while a clear holds the lock?
uint32_t CFG_CheckCommitLockForClearPartCfg(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                            CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A NETCONF agent is answered at once: another session does the work, and the history of results tells what became
// of it. Under a lock of the agent's own, which would keep that session out, he waits like everybody else.
bool IsClearHandedOn(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// The session has asked for the clear that runs.
bool IsClearingFor(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// CFG_ERR_SYSTEM_BUSY with its reason while an interface of the virtual system is cleared.
uint32_t RefuseWhileClearing(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// The checkpoint before or after a clear is done with, saved or not: the command line begins, or
// the clear ends with the result. The context may be gone afterwards.
uint32_t GoOnWithClear(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

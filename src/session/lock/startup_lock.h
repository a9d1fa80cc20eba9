// Locks around the startup file and around saves, and the lock under which applications read
// their databases.
#pragma once
#include "frame/message/information_code.h"
#include "session/lock_cb.h"

// What works on the startup file; others are refused with the operation's own code.
enum CFG_STARTUP_OPER : uint32_t {
    CFG_STARTUP_OPER_SAVE = 1,
    CFG_STARTUP_OPER_NET2STARTUP = 3,
    CFG_STARTUP_OPER_RESET = 6,
    CFG_STARTUP_OPER_SET_DEFAULT = 7,
    CFG_STARTUP_OPER_RUN2STARTUP = 9,
    CFG_STARTUP_OPER_NONE = 10,
};
inline constexpr uint32_t CFG_INFO_STARTUP_NOT_LOCKED = 0x801FBA;
inline constexpr uint32_t CFG_INFO_STARTUP_LOCKED = 0x801FBB;  // another session holds the startup file
inline constexpr uint32_t CFG_INFO_STARTUP_NO_FILE = 0x801FCE; // there is no next startup file

extern "C" {

uint32_t CFG_WhoLockStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                CFG_STARTUP_LOCK **ppstLock);

// The session keeps the startup file to itself, until it gives it back or ends. Neither is
// possible during an upgrade.
uint32_t CFG_ExecStartupLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UndoStartupLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_JudgeStartupLockState(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// An operation on the startup file begins and ends. Every way out must end it.
uint32_t CFG_SetStartupLockStatus(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiOperation,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ResetStartupLockStatus(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ParseLockStartupResult(uint32_t uiOperation);
uint32_t CFG_CheckStartupModeForSaveModeOnCommit(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// May a save run now? *puiBusyEvt tells why not. Two saves may run at the same time.
uint32_t CFG_MutexForSave(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t *puiBusyEvt,
                          uint32_t uiLockEvt, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LockForSave(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiLockEvt,
                         uint32_t *puiBusyEvt, CFG_LOCAL_DATA *pstLocal);
// Makes a temporary session that holds a shared lock; the caller unlocks and deletes it.
uint32_t CFG_LockForGetAppdb(DMS_MSG *pstAppMsg, uint32_t uiLrID, uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// CFG_UndoStartupLock for a holder that is gone: also during an upgrade.
uint32_t EndStartupLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// The trace of configuration locks, and their displays.
#pragma once
#include "session/lock_cb.h"

inline constexpr uint32_t CFG_DBGTYPE_LOCK = 47;
inline constexpr uint32_t CFG_LOG_LOCK_TRACE = 0x081510C9;
inline constexpr uint8_t CFG_LOCK_REC_HELD = 9; // unlock mode while the lock is held

#pragma pack(push, 1)
struct CFG_LOCK_TRACE_REC {
    uint16_t SsnID;
    uint8_t LockType;
    uint8_t UnLockMode;
    uint32_t LockEvt;
    uint8_t IsRelock;
    uint8_t IsLockWait;
    uint16_t WaitShareNum;
    uint16_t ExclusiveNum;
    uint16_t usRes;
    uint32_t IsExclusiveWait;
    QEB_SYSTIME LockTime;
    QEB_SYSTIME UnLockTime; // all zero while held
    uint32_t VsId;
};
#pragma pack(pop)
static_assert(sizeof(CFG_LOCK_TRACE_REC) == 48 && offsetof(CFG_LOCK_TRACE_REC, LockTime) == 20);

extern "C" {

// Handlers of the trace's debug type. The lock code reaches them through CMF_InsertDebugInfo
// (request, lock block, virtual system) and CMF_UpdateDebugInfo (session, unlock mode).
uint32_t CFG_DBG_InsertLockRec(uint32_t uiType, void *pvReq, uintptr_t uLockCB, uintptr_t uVrID);
uint32_t CFG_DBG_UpdateLockRec(uint32_t uiType, void *pvNone, uintptr_t uSessionId, uintptr_t uUnlockMode);
uint32_t CFG_DBG_FormatLockRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                               const uint32_t *puiWords);
uint32_t CFG_DBG_FormatVrLock(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiLrID,
                              uint32_t uiVrID);
void CFG_DBG_MassLog_CacheLockRec(CFG_LOCAL_DATA *pstLocal, const CFG_LOCK_TRACE_REC *pstRec);

// Write the locks of a domain to the component's file log; the second also those of its
// logical system.
void CFG_DBG_FileLogVsLock(uint32_t uiLrID, uint32_t uiVrID);
void CFG_DBG_FileLogCurLock(uint32_t uiLrID, uint32_t uiVrID);

} // extern "C"

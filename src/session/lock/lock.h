// Configuration locks: many sessions may share a domain's configuration, or one has it alone.
//
// A lock has an event, the reason why it is held; whoever is refused is told. A request that
// came by message may wait in the domain's queues; the others are refused at once.
#pragma once
#include "session/lock_cb.h"

struct CFG_VR_CTRL_CB;

inline constexpr uint8_t CFG_LOCK_SHARED = 0;
inline constexpr uint8_t CFG_LOCK_EXCLUSIVE = 1;

// Lock events that are no result codes; the others are CFG_ERR_IS_*.
inline constexpr uint32_t CFG_LOCKEVT_EDIT_CONFIG = 0x801FB3; // an edit, before the kind of its session counts
inline constexpr uint32_t CFG_LOCKEVT_PROTOCOL = 0x801FB4;    // configuration by a protocol or by ourselves
inline constexpr uint32_t CFG_LOCKEVT_STARTUP = 0x801FB9;
inline constexpr uint32_t CFG_LOCKEVT_SCRIPT_USER = 0x801FC1;
inline constexpr uint32_t CFG_LOCKEVT_DEL_CONFIG_DATA = 0x801F0A;
inline constexpr uint32_t CFG_LOCKEVT_DEVICE_COLLECT = 0x801F28;

// Who unlocks. Only CFG_UNLOCK_TRANS also ends the lock of a running transaction.
enum CFG_UNLOCK_MODE : uint32_t {
    CFG_UNLOCK_PLAIN = 0,
    CFG_UNLOCK_END = 1,
    CFG_UNLOCK_TIMEOUT = 2,
    CFG_UNLOCK_TOO_LONG = 3,
    CFG_UNLOCK_TRANS = 4,
    CFG_UNLOCK_COMMIT = 5,
};

extern "C" {

// Fills a request for the session by what it is used for: synchronisation and upgrades get
// locks beside others (re-locks). The caller sets IsWait, IsTransLock and the rest.
uint32_t CFG_SetLockEvent(uint16_t usSessionId, uint8_t ucType, uint32_t uiEvt, CFG_LOCK_REQ *pstReq,
                          CFG_LOCAL_DATA *pstLocal);
typedef void CFG_LOCK_EVENT_FN(CFG_LOCK_REQ *pstReq);
extern const CFG_KEY_ROW<CFG_LOCK_EVENT_FN *> g_astSetLockEventTbl[5];
inline constexpr uint8_t CFG_LOCK_TRANS_KIND_MASK = 0x17;
CFG_LOCK_EVENT_FN *CFG_GetLockEventFunByCfgType(uint32_t uiTransKind, const CFG_KEY_ROW<CFG_LOCK_EVENT_FN *> *pstTable);
void CFG_SetCfgTypeNomal(CFG_LOCK_REQ *pstReq);
void CFG_SetCfgTypePrtolrOrInner(CFG_LOCK_REQ *pstReq);
void CFG_SetCfgTypeSync(CFG_LOCK_REQ *pstReq);
void CFG_SetCfgTypeIssu(CFG_LOCK_REQ *pstReq);
void CFG_SetCfgTypeDefault(CFG_LOCK_REQ *pstReq);

// Grants the lock or refuses it: CFG_ERR_SYSTEM_LOCKED, CFG_ERR_SYSTEM_BUSY, or the code of a
// user lock. A session that already holds the same lock is granted it again, not twice.
uint32_t CFG_Lock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
// The same for a message; one that may wait is queued, runs again later, and the caller gets
// CFG_ERR_SYSTEM_LOCKED and must not answer.
uint32_t CFG_LockRDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_REQ *pstReq, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LockRDBByApp(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_REQ *pstReq, DMS_MSG *pstAppMsg,
                          CFG_LOCAL_DATA *pstLocal);

// 0 also when the session holds nothing. The second form takes CFG_SESSION_NONE.
uint32_t CFG_UnLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnLockSsn(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiSessionId, uint32_t uiMode,
                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnLockAll(CFG_LOCAL_DATA *pstLocal); // for other components
void CFG_DestroyLock(CFG_VR_CTRL_CB *pstVrCB, CFG_LOCAL_DATA *pstLocal);
// Tells the platform whether any configuration is locked.
void CFG_UpdateSysStateOnLock(CFG_LOCAL_DATA *pstLocal);

// Who holds what.
uint32_t CFG_WhoLockRDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, CFG_LOCK_CB **ppstLockCB);
// The event of the lock that keeps others out: of the last exclusive one, else of the last shared
// one. CFG_ERR_INVALID_LOCK_TYPE and 0 when nothing is locked.
uint32_t CFG_GetLockEventByLrVr(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiLockEvt, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsThisSsnLocked(const CFG_LOCK_CB *pstLockCB, uint16_t usSessionId);
CFG_LOCK_NODE *CFG_GetSessionLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSameLockExist(uint32_t uiLrID, uint32_t uiVrID, const CFG_LOCK_REQ *pstReq, uint32_t *puiSameSession,
                         CFG_LOCAL_DATA *pstLocal);
bool CFG_IsLockedBySysSsn(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsUserCommitExclusiveLock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsOnePhaseCommitSession(const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);

// The steps of CFG_Lock: the checks that come first, and the rules of allocation for a logical
// system and for a virtual one.
uint32_t CFG_CheckAbortTrialLock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                                 uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckUserLock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckSessionLock(CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, uint32_t *puiDone,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllockLock4LRVR(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocExclusiveLock4LR(uint32_t uiLrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocSharedLock4LR(uint32_t uiLrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocExclusiveLock4VR(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocSharedLock4VR(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocExclusiveLock(CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocSharedLock(CFG_LOCK_CB *pstLockCB, CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocLockNode(CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CanBeLocked4VR(uint32_t uiLrID, uint32_t uiVrID, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckIsLocked4VR(uint32_t uiVrID, CFG_VR_CTRL_CB *pstVrCB, const CFG_LOCK_REQ *pstReq,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckLrIsWaitLock4VR(uint32_t uiVrID, CFG_VR_CTRL_CB *pstVrCB, const CFG_LOCK_REQ *pstReq,
                                  CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The block that counts for the domain; null without a domain.
inline CFG_LOCK_CB *LockOf(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB *pstLock = nullptr;
    return CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLock) ? nullptr : pstLock;
}

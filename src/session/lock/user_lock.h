// User locks: one session keeps the running configuration to itself between its requests,
// until it unlocks or has been idle too long. An application may also lock for a user name.
#pragma once
#include "session/lock_cb.h"

inline constexpr uint32_t CFG_ACTION_LOCK_BY_USER = 0x0815600D;

struct CFG_TIMER_PARA;

inline constexpr uint32_t CFG_INFO_USER_LOCK_DONE = 3521; // with the text "locked" or "unlocked"
inline constexpr uint16_t CFG_USERLOCK_DEFAULT_SECONDS = 30;
inline constexpr uint16_t CFG_USERLOCK_TIME_CONFIGURED = 0xFFFF; // in a request
inline constexpr uint16_t CFG_USERLOCK_TIME_NONE = 0xFFFF;       // in the lock block
inline constexpr uint32_t CFG_USERLOCK_BY_LOCK = 0;              // opType: the session's own lock, or the action's
inline constexpr uint32_t CFG_USERLOCK_BY_OPER = 1;              // opType: taken by an operation, no idle time
inline constexpr uint32_t CFG_INFO_USER_LOCKED_BY_NAME = 0x801FB7;
inline constexpr uint32_t CFG_INFO_VS_LOCKED_BY_LR = 0x801F17; // the logical system's lock refuses a virtual system's
inline constexpr uint32_t CFG_INFO_LR_LOCKED_BY_VS = 0x801F18;

// Owner of an idle timer.
struct CFG_USERLOCK_TIMER_OWNER {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint16_t usSessionId;
    uint8_t ucByAction;
};
static_assert(sizeof(CFG_USERLOCK_TIMER_OWNER) == 12);

#pragma pack(push, 1)
// The record of the lock-by-user action.
struct CFG_ACTION_LOCK_REC {
    uint16_t usTimeLen; // seconds
    uint32_t uiOperation;
};
#pragma pack(pop)
static_assert(sizeof(CFG_ACTION_LOCK_REC) == 6);
inline constexpr uint32_t CFG_ACTION_LOCK_UNLOCK = 1; // any other value locks

extern "C" {

uint32_t CFG_ExecUserLock(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOpType, CFG_LOCK_REQ *pstReq,
                          CFG_LOCAL_DATA *pstLocal);
// uiAll 1: whatever took it; uiByOper 1: only what an operation took. CFG_ERR_IS_USER_UNLOCKED
// when nobody holds the lock.
uint32_t CFG_UndoUserLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiAll, uint32_t uiByOper,
                          CFG_LOCAL_DATA *pstLocal);
// Ends the action's lock, whoever asks.
uint32_t CFG_UndoUserLockByAction(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiByAction,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetConfigLockByUser(const DMS_MSG *pstMsg, uint16_t usTimeLen, uint8_t ucByAction,
                                 CFG_LOCAL_DATA *pstLocal);
CFG_ACTION_FN CFG_ActionLockByUser;

// The idle time stands still while the session works.
uint32_t CFG_StopUserLockTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReStartUserLockTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteUserLockTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UserLockTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

// The session that holds the domain's user lock; CFG_SESSION_NONE without one.
uint16_t CFG_GetUserLockSession(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_ACTION_USER_LOCK *CFG_GetActionUserLockCB(uint32_t uiLrID, uint32_t uiVrID,
                                              CFG_LOCAL_DATA *pstLocal); // for other components
uint32_t CFG_SetUserLockTimeCount(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSeconds, CFG_LOCAL_DATA *pstLocal);
uint16_t CFG_GetUserLockTimeCount(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSystemRunningTimeCount(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSeconds,
                                       CFG_LOCAL_DATA *pstLocal); // for other components
uint16_t CFG_GetSystemRuningTimeCount(uint32_t uiLrID, uint32_t uiVrID,
                                      CFG_LOCAL_DATA *pstLocal); // for other components
uint16_t CFG_GetActionUserLockTimeLength(uint32_t uiLrID, uint32_t uiVrID,
                                         CFG_LOCAL_DATA *pstLocal);                             // for other components
uint32_t CFG_GetUserLockTimer(uint16_t usSessionId, void **ppvTimer, CFG_LOCAL_DATA *pstLocal); // for other components

// The steps of taking and ending a user lock.
uint32_t CFG_JudegLockByOtherSession(CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_JudgeSystemLock(uint32_t uiVrID, const CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_JudgeLRVRLock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExecUserLockByOpType(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOpType, CFG_LOCK_CB *pstLockCB,
                                  CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UndoUserLockByOpType(CFG_LOCK_CB *pstLockCB, uint16_t usSessionId, uint32_t uiAll, uint32_t uiByOper,
                                  CFG_LOCAL_DATA *pstLocal);
void CFG_GetRealUserLockTimeOutLen(CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq);
uint32_t CFG_CreatUserLockTimer(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreatLockTimerBySession(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB,
                                     const CFG_LOCK_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreatLockTimerByUser(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCK_CB *pstLockCB, const CFG_LOCK_REQ *pstReq,
                                  CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteActionLockTimer(CFG_LOCK_CB *pstLockCB, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Ends a session's idle timer, whether or not it still holds a user lock.
void DropUserLockTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Whose user lock keeps the others out of the domain: one of its own or, since the logical system and its detached
// virtual systems exclude each other, one of those. CFG_SESSION_NONE without one.
uint16_t UserLockHolder(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

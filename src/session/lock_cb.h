// The lock blocks that every domain carries.
#pragma once
#include "cfg.h"

// One held configuration lock.
struct CFG_LOCK_NODE {
    DLL_NODE stNode;
    uint16_t SessionID;
    uint8_t LockType; // 0 shared, 1 exclusive
    uint8_t IsReLock;
    uint32_t LockEvt; // why it is held; refused requesters are told
    uint16_t LockLevel;
    uint8_t IsTransLock;   // 1: belongs to a running transaction and survives an ordinary unlock
    uint32_t CheckNum;     // long-time ticks for which it has been held
    uint32_t uiCommitMark; // what another component has noted with the lock
};

// A request for a configuration lock, on the caller's stack.
struct CFG_LOCK_REQ {
    uint16_t SsnID;
    uint8_t Type; // 0 shared, 1 exclusive
    uint8_t IsReLock;
    uint32_t Evt;
    uint16_t Level;
    uint8_t IsWait; // 1: may wait in a queue
    uint8_t IsTransLock;
    uint16_t usUserLockTime; // seconds; 0xFFFF: the domain's configured time
    uint8_t ucByAction;      // 1: the user lock of the lock-by-user action
};

// All configuration of the domain is locked for one user name.
struct CFG_USERNAME_LOCK {
    uint32_t isLock;
    uint32_t uiId;
    CMF_DATETIME stLockTime;
    CMF_DATETIME stUnlockTime;
    char szUserName[255];
    char szUnlockUserName[255];
};

// The user lock that an application's lock-by-user action took; it belongs to the user name.
struct CFG_ACTION_USER_LOCK {
    uint16_t lockSsnID; // 0xFFFF after release
    uint16_t usTimeLen; // idle time in seconds; 0xFFFF after release
    uint8_t ucLocked;   // 1 while held, 0xFF after release
    char szUserName[255];
    CMF_DATETIME stLockTime;
    CMF_DATETIME stUnlockTime;
    char szUnlockUserName[255]; // "AUTO-UNLOCK" after a time-out
    void *pvTimer;              // the idle timer's owner
    CMF_DATETIME stLastActive;
};

struct CFG_LOCK_CB {
    uint16_t usLockRDBSsnID;      // holder of the user lock; 0xFFFF none
    uint16_t usUserLockTimeCount; // configured idle time in seconds; 0 means 30
    uint16_t usShareNum;
    uint16_t usExclusiveNum;
    uint32_t uiExclusiveWait;   // 1 while an exclusive request waits for shared locks to drain
    DLL_LIST stLockList;        // CFG_LOCK_NODE, in the order granted
    uint16_t usRunTimeCount;    // idle time of the last user-lock timer, seconds
    uint16_t usUserLockTimeLen; // idle time of the current user lock; 0xFFFF none
    CFG_USERNAME_LOCK stUserNameLock;
    CFG_ACTION_USER_LOCK stActionUserLockInfo;
    uint8_t ucUserLockMeans; // CFG_USERLOCK_BY_*
};
inline constexpr uint8_t CFG_USERLOCK_BY_SESSION = 1;
inline constexpr uint8_t CFG_USERLOCK_BY_OPERATION = 2;
inline constexpr uint8_t CFG_USERLOCK_BY_SCRIPT = 4;

// The startup file is locked, or an operation works on it.
struct CFG_STARTUP_LOCK {
    uint16_t usLockStartSsnID; // 0xFFFF none
    uint16_t usOperSsnID;      // 0xFFFF none
    uint32_t uiOperation;      // 10 none
    CMF_DATETIME stLockTime;
    uint32_t uiLocked;
};

// Who holds the lock for scripts that load or fetch files.
struct CFG_SCRIPT_LOCK {
    uint32_t uiTransId; // 65535 none
    uint16_t usSsnId;   // 0xFFFF none
    uint8_t ucLockFlag;
    uint8_t ucScriptLockType; // 9 none
};

// Two locks that configuration itself sets: one for the whole system, one that leaves the
// configuration of a domain to a single user name.
#pragma once
#include "session/lock_cb.h"

#pragma pack(push, 1)
// Configuration class 0x0815B0E1.
struct CFG_LOCK_SYSTEM_REC {
    uint32_t uiValue; // handed to the platform with the state
    uint32_t uiLocked;
    uint32_t uiRes;
    char szReason[33]; // for the log
};
// Configuration class 0x1815A08D.
struct CFG_USERNAME_LOCK_REC {
    uint32_t uiVsId;
    uint32_t isLock;
    char szUserName[254];
    uint32_t uiId;
};
// Query class 0x08152144.
struct CFG_USERNAME_LOCK_QRY {
    uint32_t uiVsId;
    uint32_t isLock;
    char szUserName[254];
    uint32_t uiId;
    CFG_REC_TIME stLockTime;
    CFG_REC_TIME stUnlockTime;
    char szUnlockUserName[254];
    uint32_t uiActionLocked;
    char szActionUserName[254];
    CFG_REC_TIME stActionLockTime;
    CFG_REC_TIME stActionUnlockTime;
    char szActionUnlockUserName[254];
    uint16_t usActionTimeLen;
    CFG_REC_TIME stActionLastActive;
};
#pragma pack(pop)
static_assert(sizeof(CFG_LOCK_SYSTEM_REC) == 45);
static_assert(sizeof(CFG_USERNAME_LOCK_REC) == 266 && sizeof(CFG_USERNAME_LOCK_QRY) == 1069);
static_assert(offsetof(CFG_USERNAME_LOCK_QRY, uiActionLocked) == 534 &&
              offsetof(CFG_USERNAME_LOCK_QRY, usActionTimeLen) == 1060);

inline constexpr uint32_t CFG_CLASS_LOCK_SYSTEM = 0x0815B0E1;
inline constexpr uint32_t CFG_CLASS_USER_LOCK_CFG = 0x1815A08D;
inline constexpr uint32_t CFG_CLASS_USERNAME_LOCK_QRY = 0x08152144;

extern "C" {

// May this request change configuration while the system is locked? 0 or the refusal's code.
// The second form asks only where edits take the configuration lock.
uint32_t CFG_ConfigOnLockSystem(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_EditConfigOnLockSystem(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
// pvClassBlock: the class identifier with which the request's data begin, or null.
uint32_t CFG_JudgeSystemLockState(uint16_t usSessionId, const void *pvClassBlock, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetLockSystem(const CFG_LOCK_SYSTEM_REC *pstRec, uint32_t uiKeepWhiteList, CFG_LOCAL_DATA *pstLocal);
CFG_ATOM_FN CFG_OnAtomClassIsLockSystem;

// May this session's user change configuration?
uint32_t CFG_JudgeUserNameLockState(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsLegalSession(const CFG_SESSION_CB *pstSession, uint32_t *puiLegal, CFG_LOCAL_DATA *pstLocal);
CFG_USERNAME_LOCK *CFG_GetUserNameLockCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExecUserNameLock(uint32_t uiLrID, uint32_t uiVrID, const CFG_USERNAME_LOCK_REC *pstRec,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExecUndoUserNameLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UserLockCfgCreateorSet(const CFG_USERNAME_LOCK_REC *pstRec, uint16_t usSessionId,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UserLockCfgDelete(const CFG_USERNAME_LOCK_REC *pstRec, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
CFG_ATOM_FN CFG_OnAtomClassIsUserLockCfg;
uint32_t CFG_RestoreUserNameLock(const CFG_USERNAME_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

CFG_MSG_FN CFG_QueryUserNameLock;
uint32_t CFG_SetUerLockCFGQryInfo(CFG_USERNAME_LOCK_QRY *pstQry, uint32_t uiLrID, uint32_t uiVrID,
                                  CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether the lock of a user name keeps somebody else out. A lock that names nobody keeps out nobody: there
// would be no user left to take it away.
bool KeepsOut(const CFG_USERNAME_LOCK &stLock, const char *szUser);

// Where an edit request names the class of its first object; null for any other message.
const void *ClassOfEdit(const DMS_MSG *pstMsg);

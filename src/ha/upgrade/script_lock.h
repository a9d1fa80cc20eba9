// Scripts and services lock the configuration by message, for a time and for different ends:
// to load files, to save, for an upgrade.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"
#include "session/lock_cb.h"

inline constexpr uint16_t CFG_BLOCK_SCRIPT_LOCK = 99;
inline constexpr uint16_t CFG_BLOCK_SCRIPT_UNLOCK = 100;

enum CFG_SCRIPT_LOCK_TYPE : uint8_t {
    CFG_SCRIPT_LOCK_SHARE = 0, // the same session may take it again
    CFG_SCRIPT_LOCK_EXCLUSIVE = 1,
    CFG_SCRIPT_LOCK_SAVE = 2,
    CFG_SCRIPT_LOCK_ISSU_USER = 3,
    CFG_SCRIPT_LOCK_ONEPHASE = 4,
    CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE = 5, // as if a save ran
    CFG_SCRIPT_LOCK_SHARE_ALONE = 6,
    CFG_SCRIPT_LOCK_ISSU_USER2 = 7,
    CFG_SCRIPT_LOCK_EXCLUSIVE2 = 8,
    CFG_SCRIPT_LOCK_NONE = 9, // in a request: exclusive, too
};

inline constexpr CFG_SCRIPT_LOCK CFG_NO_SCRIPT_LOCK = {65535, CFG_SESSION_NONE, 0, CFG_SCRIPT_LOCK_NONE};

// The end of a request, behind a count and that many words.
struct __attribute__((packed)) CFG_SCRIPT_LOCK_PARA {
    uint32_t uiTransId;
    uint16_t usSsnId;
    uint8_t ucFlag; // 1: with a new temporary session
    uint8_t ucType; // CFG_SCRIPT_LOCK_TYPE
    uint32_t uiMs;  // 0: until it is unlocked
};
static_assert(sizeof(CFG_SCRIPT_LOCK_PARA) == 12);

// A temporary session that was made for a lock ends, or serves another end from now on: neither the
// lock's time nor an unlock concerns it any more. Any other session: nothing happens.
void ForgetScriptSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void ForgetScriptSessions(CFG_LOCAL_DATA *pstLocal);      // the component ends
CFG_BASE_TIMER ScriptLockTimer(CFG_LOCAL_DATA *pstLocal); // a copy of the remembered lock's, for displays

extern "C" {

// Message types 0x38 to 0x3A. Every request is answered.
CFG_MSG_FN CFG_LockUnLockVrCfgOrgReqOnNormal;
CFG_MSG_FN CFG_LockUnLockVrConfigOrgReqOnFailOver;
CFG_MSG_FN CFG_MsgLockVrCommitProc;
CFG_MSG_FN CFG_MsgLockVrVerifyProc;

CFG_MSG_FN CFG_LockVrConfig;
CFG_MSG_FN CFG_UnLockVrConfig;
CFG_MSG_FN CFG_Lock4OnephaseConfig;
uint32_t CFG_GetScriptLockType(DMS_MSG *pstReq, uint8_t *pucType);
uint32_t CFG_ScriptLockEventInit(uint16_t usSessionId, uint8_t ucType, CFG_LOCK_REQ *pstLockReq, DMS_MSG *pstReq,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetIssuUserLock(uint16_t usSessionId, uint8_t ucType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateLockUnLockVrConfigRsp(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

uint32_t CFG_StartLockConfigTimer(uint32_t uiMs, CFG_LOCAL_DATA *pstLocal); // of the newest temporary session
CFG_TIMEOUT_FN CFG_LockConfigTimeout;

uint32_t CFG_UnLockAllVr(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId);                  // in every domain; always 0
uint32_t CFG_SetLockVrCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint32_t uiValue); // for other components

} // extern "C"

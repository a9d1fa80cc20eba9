// Agents lock and unlock the running configuration or the startup file, and learn who holds it.
#pragma once
#include "cfg.h"

// What a lock request locks.
inline constexpr uint32_t CFG_LOCK_KIND_RUNNING = 0;
inline constexpr uint32_t CFG_LOCK_KIND_STARTUP = 2;
inline constexpr uint32_t CFG_LOCK_KIND_USER = 4; // when the request says nothing

inline constexpr uint32_t CFG_INFO_LOCK_WRONG_BLOCK = 0x00801FB6;
inline constexpr uint32_t CFG_INFO_LOCKED_BY_USER = 43;
inline constexpr uint32_t CFG_INFO_EDIT_LOCKED_BY_USER = 31946;
inline constexpr uint32_t CFG_INFO_EDIT_LOCKED_BY_LINE = 54018; // the same, for a command line
inline constexpr uint32_t CFG_INFO_STARTUP_LOCKED_BY_USER = 36902;

#pragma pack(push, 1)
// The answer that names a lock's holder, behind the message header.
struct CFG_LOCK_HOLDER_RSP {
    uint16_t usType; // 45
    uint16_t usLen;
    uint32_t uiResult;
    uint16_t usRes;
    uint8_t ucInfoCodeNum;
    uint8_t ucRes;
    CFGI_INFOCODE_ITEM stInfoCode;
    uint16_t usParaKind; // 4 session number, 25 text
    uint16_t usParaLen;  // 2 or 12; the value follows
};
#pragma pack(pop)
static_assert(sizeof(CFG_LOCK_HOLDER_RSP) == 28);

extern "C" {

// The session state machine's handlers.
CFG_MSG_FN CFG_LockConfigOrgReqOnNormal;
CFG_MSG_FN CFG_LockConfigOrgReqOnFailOver;
CFG_MSG_FN CFG_UserLockOrgReqOnNormal;
CFG_MSG_FN CFG_StartupLockOrgReqOnNormal;
CFG_MSG_FN CFG_UnLockConfigOrgReqOnIdle;
CFG_MSG_FN CFG_UnLockConfigOrgReqOnReady;
CFG_MSG_FN CFG_UnLockConfigOrgReqOnEditConfig;
CFG_MSG_FN CFG_UnLockConfigOrgReqOnCommit;
CFG_MSG_FN CFG_UnLockConfigOrgReqOnRollbackConfig;
CFG_MSG_FN CFG_UnLockConfigOrgReqOnFailOver;

// What the request locks; *puiLockType keeps its value when the request does not say.
uint32_t CFG_GetLockType(const DMS_MSG *pstMsg, uint32_t *puiLockType, CFG_LOCAL_DATA *pstLocal);
// How long, in seconds, and for the log why; szReason has room for 40 characters.
uint32_t CFG_GetLockTimeOutLen(const DMS_MSG *pstMsg, uint16_t *pusTimeLen, char *szReason, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CreateLockConfigRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateUnLockConfigRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp);
// The refusal that names the holder of the running configuration's or the startup file's lock.
// A holder that is gone is left out; the request is answered all the same.
uint32_t CFG_CreateUserLockRsp(const DMS_MSG *pstMsg, uint32_t uiLockKind, uint32_t uiResult, uint32_t uiInfoCode,
                               CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
void CFG_UpdateInfoCode4UserLockRsp(const CFG_SESSION_CB *pstHolder, uint16_t usHolder, CFGI_INFOCODE_ITEM *pstItem,
                                    void *pvPara, uint32_t uiInfoCode, uint16_t usAgentType, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

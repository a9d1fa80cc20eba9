// What applications are shown of sessions and locks.
//
// Virtual system 0 sees the sessions of all virtual systems that share its configuration;
// every other one sees only its own.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_SESSION = 0x08152103;
inline constexpr uint32_t CFG_CLASS_LOCK_EVT = 0x08152117;
inline constexpr uint32_t CFG_CLASS_STARTUP_LOCK = 0x08152406;
inline constexpr uint32_t CFG_CLASS_CONFLICT = 0x08152407;
inline constexpr uint32_t CFG_SSN_DISP_MAX = 80; // rows in one answer

#pragma pack(push, 1)
struct CFG_SSN_DISP_REC {
    uint16_t usSessionId;
    char szUserName[254];
    uint32_t uiAgentType;
    char szLine[12];
    char szLockDesc[64];
    uint32_t uiEffectMode;
    CFG_REC_TIME stCreateTime;
    uint8_t ucReserved;
    uint32_t uiReserved;
    uint32_t uiOnlineDays;
    uint32_t uiOnlineHours;
    uint32_t uiOnlineMinutes;
    uint32_t uiOnlineSeconds;
    uint32_t uiChannelId;
};
static_assert(sizeof(CFG_SSN_DISP_REC) == 372 && offsetof(CFG_SSN_DISP_REC, uiEffectMode) == 336);

// Who holds the startup file's lock.
struct CFG_STARTUP_LOCK_DISP_REC {
    uint32_t uiChannelId;
    char szLine[32];
    char szUserName[254];
    char szAddress[254];
    CFG_REC_TIME stLockTime;
};
static_assert(sizeof(CFG_STARTUP_LOCK_DISP_REC) == 551);

struct CFG_LOCK_EVT_DISP_REC {
    uint16_t usSessionId;
    uint8_t ucLockType; // 0 shared, 1 exclusive
    uint8_t ucIsReLock;
    uint32_t uiLockEvt; // why, as a result code
    uint32_t uiLockLevel;
};
static_assert(sizeof(CFG_LOCK_EVT_DISP_REC) == 12);

struct CFG_CONFLICT_DISP_REC {
    uint16_t usReserved;
    uint32_t uiConflict;
};
static_assert(sizeof(CFG_CONFLICT_DISP_REC) == 6);
#pragma pack(pop)

// What a session's locks let it do, in one word.
enum CFG_SSN_LOCK_TYPE : uint32_t {
    CFG_SSN_LOCK_NONE = 0,
    CFG_SSN_LOCK_USER = 1,
    CFG_SSN_LOCK_TRIAL = 2,
    CFG_SSN_LOCK_COMMIT = 3,
    CFG_SSN_LOCK_ROLLBACK = 4,
    CFG_SSN_LOCK_STARTUP = 5,
    CFG_SSN_LOCK_CLEAR_PART = 6, // shown as a rollback
    CFG_SSN_LOCK_SAVE = 7,
    CFG_SSN_LOCK_INNER = 8,
    CFG_SSN_LOCK_USER_TRIAL = 9,
    CFG_SSN_LOCK_USER_STARTUP = 10,
    CFG_SSN_LOCK_USER_TRIAL_STARTUP = 11,
    CFG_SSN_LOCK_TRIAL_STARTUP = 12,
};

// Whether users of virtual system uiVrID see and may end the session. Those of the logical system reach its own sessions
// and those of virtual systems that share it; elsewhere those that have locked something, since that stops them, too.
bool IsSessionWithinReach(uint32_t uiVrID, const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal);

extern "C" {

extern const CFG_VALUE_TEXT g_astCfgLockTypeDescrMap[12];

CFG_MSG_FN CFG_QuerySessionProc;
CFG_MSG_FN CFG_QueryStartupLock;
CFG_MSG_FN CFG_QueryCfgLockEvtProc;
CFG_MSG_FN CFG_QueryConfigConflict;

// The sessions that the requester may see; the caller frees *ppstRec.
uint32_t CFG_QuerySession(const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                          uint32_t *puiNum, CFG_SSN_DISP_REC **ppstRec);
uint32_t CFG_QuerySessionByCond(DMS_MSG *pstReq, const CMF_ATOM *pstCond, uint32_t uiLrID, uint32_t uiVrID,
                                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateSsnQueryData(const CFG_SESSION_CB *pstSession, uint32_t uiSessionNum, CFG_LOCAL_DATA *pstLocal,
                                uint32_t *puiNum, CFG_SSN_DISP_REC **ppstRec);
bool CFG_IsSessionNeedQuery(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
void CFG_Seconds2DHMSTime(uint32_t uiSeconds, uint32_t *puiDays, uint32_t *puiHours, uint32_t *puiMinutes,
                          uint32_t *puiRest);
uint32_t CFG_GetToolAgentByComp(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiAgentPid, CFG_LOCAL_DATA *pstLocal,
                                uint32_t *puiAgentType);

// szText has room for 64 bytes. The second type is that of a session beside the user lock's holder.
void CFG_SESSION_GetLockDesc(const CFG_SESSION_CB *pstSession, char *szText, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSessionLockType(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSessionOtherLockType(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsStartupLockSession(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// 0 or 1 row; the caller frees it.
uint32_t CFG_QueryStartupLockInfo(const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiNum,
                                  CFG_LOCAL_DATA *pstLocal, CFG_STARTUP_LOCK_DISP_REC **ppstRec);
uint32_t CFG_CreateStartupLockQueryData(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                        CFG_STARTUP_LOCK_DISP_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);

// Whether virtual system uiVrID may see what belongs to uiOtherVrID.
bool CFG_IsRelatedVs(uint32_t uiVrID, uint32_t uiOtherVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

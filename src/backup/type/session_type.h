// Sessions on the standby: their records as they travel, also in the layouts of older masters.
#pragma once
#include "backup/registry.h"
#include "backup/type/data_version.h"
#include "session/create_session.h"

#pragma pack(push, 1)
// Fields of a session record. Older layouts are shorter; what they lack keeps its default.
struct CFG_BAK_SSN_BODY {
    uint16_t usSsnId;
    uint16_t usTransId;
    uint32_t uiMaxObjId;
    uint32_t uiMaxAtomId;
    uint32_t uiLrId;
    uint32_t uiVrId;
    uint32_t uiActVr;
    uint32_t uiSpare24;
    uint32_t uiUserGroupId;
    uint32_t uiChannelID;
    char aucUserName[254];
    uint8_t aucTerminal[36];
    uint8_t aucCreatTime[8];
    uint16_t usState;
    uint16_t usAgentType;
    uint32_t uiAgentId;
    uint32_t uiType;
    uint32_t uiRes346;
    uint32_t uiSpare356; // numbers as in the session record
    uint32_t uiConnectType;
    uint32_t uiLocalUserId;
    uint32_t uiUserLevel;
    uint32_t uiFileAuthorType;
    uint32_t uiAuthorType;
    uint32_t uiCreateSeconds;
    uint16_t usEMode;
    uint8_t ucTransMark;
    uint8_t ucTransType;
    uint32_t uiConfigID;
    uint32_t uiCandidateConfigDataID;
    uint32_t uiRunningConfigDataID;
    uint8_t aucRes394[16];
    uint32_t uiSaveCkp;
    uint32_t uiRollbackMark;
    uint32_t uiClearPartMark;
    uint32_t uiUsrCfgChg;
    uint32_t uiTransWord1;
    uint32_t uiTransWord2;
    uint32_t uiCurChannelID;
    uint16_t usCurAgentType;
    char aucCurUserName[254];
    uint32_t uiSyncResDB;
    uint32_t uiSyncTgtDB;
    uint32_t uiSsnFlags;
    uint8_t aucRes706[24];
    uint32_t uiSpare780;
    uint32_t uiRes734;
    CFG_REC_TIME stLockTime;
    CFG_REC_TIME stLastConfigTime;
    uint32_t uiItem144;
    uint8_t aucSpare812[16];
    uint32_t uiSourceVsId;
    uint32_t uiVpnId;
    CFG_SSN_WAIT_PARA stWait;
    uint8_t aucRes788[24];
    uint32_t uiUserLockMark;
    uint32_t uiRes816;
    uint32_t uiLanguageMode;
    uint32_t auiRes824[2];
    uint32_t uiBakFlags; // CFG_BAKSSN_NO_USER
    uint32_t uiSsnFlags2;
    uint8_t ucUpdateHold;
    uint8_t aucOrigin[316]; // for whom a temporary session works
    uint32_t uiNotCounted;
    uint32_t uiOriginVrID;
};
struct CFG_BAK_SSN_REC {
    uint16_t usStartSsnID; // the master's allocator
    uint16_t usSsnWindowSize;
    CFG_BAK_SSN_BODY stBody;
};
// In front of all user sessions.
struct CFG_BAK_ALL_SSN_HEAD {
    uint16_t usNum;
    uint16_t usStartSsnID;
    uint16_t usSsnWindowSize;
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_SSN_BODY) == 1165 && sizeof(CFG_BAK_SSN_REC) == 1169 && sizeof(CFG_BAK_ALL_SSN_HEAD) == 6);
static_assert(offsetof(CFG_BAK_SSN_BODY, usState) == 334 && offsetof(CFG_BAK_SSN_BODY, uiCurChannelID) == 434);
static_assert(offsetof(CFG_BAK_SSN_BODY, uiItem144) == 752 && offsetof(CFG_BAK_SSN_BODY, uiBakFlags) == 832);

inline constexpr uint32_t CFG_BAKSSN_NO_USER = 1; // the standby blanks the user name
// Bodies of older layouts.
inline constexpr uint32_t CFG_BAKSSN_BODY_B250 = 390;
inline constexpr uint32_t CFG_BAKSSN_BODY_B260 = 394;
inline constexpr uint32_t CFG_BAKSSN_BODY_B280 = 748;

// Handle of the types that carry all user sessions.
struct CFG_BAK_ALL_SSN_CURSOR {
    uint16_t usSent;
    uint16_t usNextSsnId;
};

extern "C" {

CFG_BAK_COMPOSE_FN CFG_Bakevt_CreateSessionCompose; // the handle is the request's message context
CFG_BAK_COMPOSE_FN CFG_Bakevt_DeleteSessionCompose; // these five: the session's identifier
CFG_BAK_COMPOSE_FN CFG_Bakevt_UpdateSessionTransCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_CreateSysSessionCompose; // only other components start this event
CFG_BAK_COMPOSE_FN CFG_Bakevt_GetAppdbDelTmpSsnCompose;
CFG_BAK_COMPOSE_FN CFG_Bakevt_BakUpdateSessionStateCompose;
// The handle is the context of the application that asked for its database.
CFG_BAK_COMPOSE_FN CFG_Bakevt_GetAppdbCreateTempSessionCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_GetAppdbCreateTempSessionNotify;

CFG_BAK_EXTRACT_FN CFG_Baktype_CreateSessionExtractNext;
CFG_BAK_EXTRACT_FN CFG_Baktype_DeleteSessionExtractNext;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateAllUsrSsnExtractNext;
CFG_BAK_EXTRACT_FN CFG_Baktype_UpdateSessionStateExtractNext;
CFG_BAK_EXTRACT_FN CFG_Baktype_UpdateSessionTransExtractNext;
CFG_BAK_EXTRACT_FN CFG_BakType_UpdateSessionRecExtractNext;
CFG_BAK_EXTRACT_FN CFG_Baktype_CreateTempSsnExtractNext;
CFG_BAK_EXTRACT_FN CFG_Baktype_DelTempSsnExtractNext;

CFG_BAK_RESTORE_FN CFG_Baktype_CreateSessionRestore;
CFG_BAK_RESTORE_FN CFG_Baktype_DeleteSessionRestore;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateAllUsrSsnRestore;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateSessionStateRestore;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateSessionTransRestore;
CFG_BAK_RESTORE_FN CFG_BakType_UpdateSessionRecRestore;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateTempSsnRestore;
CFG_BAK_RESTORE_FN CFG_Baktype_DelTempSsnRestore;

CFG_BAK_COMPOSE_FN CFG_Bakevt_BakUpdateUserSessionCompose;
CFG_BAK_EXTRACT_FN CFG_Baktype_UpdateUserSessionExtractNext; // the identifiers of all sessions
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateUserSessionRestore;     // deletes those that the master has not

// Data of older masters: converted, then restored as today's. Of the oldest layout only a new session and
// its state have a type; the other four are for other components.
CFG_BAK_RESTORE_FN CFG_Baktype_CreateSessionRestoreFromYqB250Data;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateSessionRestoreFromYqB260Data;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateAllUsrSsnRestoreFromYqB250Data;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateAllUsrSsnRestoreFromYqB260Data;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateSessionStateRestoreFromYqB250Data;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateSessionStateRestoreFromYqB260Data;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateSessionTransRestoreFromYqB250Data;
CFG_BAK_RESTORE_FN CFG_Baktype_UpdateSessionTransRestoreFromYqB260Data;
CFG_BAK_RESTORE_FN CFG_BakType_UpdateSessionRecRestoreFromYqB250Data;
CFG_BAK_RESTORE_FN CFG_BakType_UpdateSessionRecRestoreFromYqB260Data;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateTempSsnRestoreFromYqB250Data;
CFG_BAK_RESTORE_FN CFG_Baktype_CreateTempSsnRestoreFromYqB260Data;
CFG_HA_DATA_TRANS_FN CFG_Baktype_CreateSessionDataTransFromYqB250ToB260;
CFG_HA_DATA_TRANS_FN CFG_Baktype_CreateSessionDataTransFromYqB260ToB280;
CFG_HA_DATA_TRANS_FN CFG_Baktype_CreateAllUsrSsnDataTransFromYqB250ToB260;
CFG_HA_DATA_TRANS_FN CFG_Baktype_CreateAllUsrSsnDataTransFromYqB260ToB280;

// What the extractors of single sessions do.
CFG_BAK_EXTRACT_FN CFG_ExtractSessionBakRec;
void CFG_BAKUPFUNC_Init_SessionTbl_Fields(CFG_BAK_SSN_BODY *pstBody);
void CFG_Baktype_UpdateSessionCount(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

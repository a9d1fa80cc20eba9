// Configuration sessions: one record each, kept here from creation to deletion.
//
// The record that a function hands out is the live one. It stays at its address until the
// session is deleted, and callers on the framework's thread write its fields in place.
//
// A function on a session that does not exist returns PLT_ERR_NO_SESSION; one that answers yes or no
// says no. Outputs are then 0 or "none", unless the function says that they stay as they were.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/forward.h"
#include "platform/system/system.h"

extern "C" {

#pragma pack(push, 4)
struct DEP_TIMER_PARA {
    uint32_t uiEvt;
    void *pOwner;
};

// The offsets are fixed: the standby writes the fields that it receives by offset.
//
// uiSsnFlags: 0x1 a reserved session committed meanwhile, 0x2 a user did; 0x10 check the
// configuration identifier at commit; 0x20 taken by parallel factor; 0x40 and 0x200
// configuration initialisation; 0x80 commit immediately, 0x10000 its saved copy; 0x100 the
// candidate was not empty when the edit began; 0x800 report once in the next edit response;
// 0x1000 force lock; 0x2000 no conflict flags in the response; 0x4000 an edit or commit runs;
// 0x8000 passes the user-name lock; 0x20000 "CommitImmediate" of the display; 0x40000 no
// second queued delete; 0x80000 quick rollback.
// ucTransType: 0x01 inner configuration, 0x02 synchronisation, 0x04 protocol or parallel, 0x08
// copy on a standby, 0x10 upgrade or application configuration, 0x80 reserved session in use.
// uiType: low byte 0 normal, 1 buildrun restore, 2 inner, 3 synchronisation of a virtual
// system, 4 configuration operation, 5 and 9 rollback, 6 clear part, 7 initialisation;
// 0x40000000 temporary, 0x80000000 reserved system session.
// clang-format off
struct CFG_SESSION_CB {
    uint16_t usSsnId;                  //    0
    uint16_t usTransId;                //    2  0xFFFF none
    uint32_t uiMaxObjId;               //    4
    uint32_t uiMaxAtomId;              //    8
    uint32_t uiLrId;                   //   12
    uint32_t uiVrId;                   //   16
    uint32_t uiActVr;                  //   20
    uint32_t uiSpare24;                //   24
    uint32_t uiUserGroupId;            //   28
    uint32_t uiChannelID;              //   32
    char     aucUserName[254];         //   36
    uint8_t  aucPad290[2];             //  290
    uint32_t auiTerminal[9];           //  292  first word 16 = IPv4, 17 = IPv6, then the address
    CMF_DATETIME stCreatTime;          //  328
    uint16_t usState;                  //  336
    uint16_t usAgentType;              //  338
    uint32_t uiAgentId;                //  340
    uint32_t uiType;                   //  344
    struct DEP_ENV_LIST *pPriEnv;      //  348
    uint32_t uiSpare356;               //  356
    uint32_t uiConnectType;            //  360
    uint32_t uiLocalUserId;            //  364
    uint32_t uiUserLevel;              //  368
    uint32_t uiFileAuthorType;         //  372
    uint32_t uiAuthorType;             //  376
    uint32_t uiCreateSeconds;          //  380
    uint32_t uiExtendValue;            //  384
    uint16_t usEMode;                  //  388
    uint8_t  ucTransMark;              //  390
    uint8_t  ucTransType;              //  391
    uint32_t uiConfigID;               //  392
    uint32_t uiCandidateConfigDataID;  //  396  0xFFFFFFFF none
    uint32_t uiRunningConfigDataID;    //  400
    uint8_t  aucSpare404[32];          //  404
    uint32_t uiSaveCkp;                //  436
    uint32_t uiRollbackMark;           //  440
    uint32_t uiClearPartMark;          //  444
    uint32_t uiUsrCfgChg;              //  448  user configuration changed ("user-update word")
    uint32_t uiTransWord1;             //  452
    uint32_t uiTransWord2;             //  456
    uint32_t uiCurChannelID;           //  460
    uint16_t usCurAgentType;           //  464
    char     aucCurUserName[254];      //  466
    uint32_t uiSyncResDB;              //  720
    uint32_t uiSyncTgtDB;              //  724
    uint32_t uiSsnFlags;               //  728
    uint32_t *puiForbidAction;         //  732  null, or at least 3 words
    uint8_t  aucSpare740[40];          //  740
    uint32_t uiSpare780;               //  780
    uint64_t ullTimerID;               //  784  user-lock timer
    CMF_DATETIME stLockTime;           //  792
    CMF_DATETIME stLastConfigTime;     //  800
    uint32_t uiItem144;                //  808
    uint8_t  aucSpare812[16];          //  812
    uint32_t uiSourceVsId;             //  828
    uint32_t uiVpnId;                  //  832
    uint8_t  ucWaitMode, ucSpare837;   //  836
    uint16_t usWaitTime;               //  838
    uint16_t usConflictTime;           //  840
    uint16_t usUpdateTime;             //  842
    DEP_TIMER_PARA stWaitEvt;          //  844
    uint8_t  aucSpare856[8];           //  856
    uint32_t auiSpare864[2];           //  864
    uint16_t usHoldSsnId, usPad874;    //  872  0xFFFF none
    uint32_t uiUserLockMark;           //  876
    uint32_t uiSpare880;               //  880
    uint32_t uiLanguageMode;           //  884
    uint32_t uiItem165;                //  888
    uint32_t uiAgentTransNo;           //  892
    uint8_t  ucUpdateHold;             //  896
    uint8_t  ucItem177;                //  897
    uint8_t  ucDeleteFlags;            //  898
    uint8_t  ucSpare899;               //  899
    uint32_t uiSsnFlags2;              //  900
    uint16_t usOrgSsnId;               //  904  original-session block, 316 bytes; 0xFFFF none
    uint16_t usOrgAgentType;           //  906
    uint32_t uiOrgType;                //  908
    char     aucOrgUserName[254];      //  912
    uint8_t  aucPad1166[2];            // 1166
    uint32_t auiOrgTerminal[9];        // 1168
    uint32_t uiOrgUserGroupId;         // 1204
    uint32_t uiOrgLocalUserId;         // 1208
    uint32_t uiOrgUserLevel;           // 1212
    uint32_t uiOrgFileAuthorType;      // 1216
    uint32_t uiAgentCompType;          // 1220
    uint8_t  aucSpare1224[64];         // 1224
    uint32_t uiNotCounted;             // 1288
    uint32_t uiOriginVrID;             // 1292
    uint32_t uiLoadConfigType;         // 1296
    uint32_t uiLoadConfigState;        // 1300
    uint8_t  aucSpare1304[16];         // 1304
    uint32_t uiLastTransID;            // 1320
    uint32_t uiEditCDBID;              // 1324
    uint32_t uiEditDBID;               // 1328
    uint32_t uiItem206;                // 1332
    uint32_t uiOpsUserGroupId;         // 1336
    uint8_t  aucSpare1340[16];         // 1340
    // 1356: end of the block that DEP_InsertSession copies; the store's own part:
    uint16_t usTransIdCounter, usPad1358;
    uint32_t uiMaxAtomNum;             // 0 = no limit of its own
    uint32_t uiPad1364;                // the pointers behind are handed out by address
    void    *apWorkFlow[4];            // slot 0: the edit's work flow
    struct DEP_OPER_VR *pstOperVr;     // operated virtual systems
    uint32_t uiIncrSyncKind; // 1: a specific synchronisation (DEP_SessinoSetIncrSyncTargetDBId)
    uint32_t uiFeatureDowngrade;
    uint8_t  ucPreCommitFlags;         // 1 CES, 2 UOI
    uint8_t  aucCallback[3];           // one bit for each kind, by group
    struct DEP_CANDIDATE *pstCandidate;
};
static_assert(offsetof(CFG_SESSION_CB, usState) == 336 && offsetof(CFG_SESSION_CB, uiConfigID) == 392);
static_assert(offsetof(CFG_SESSION_CB, uiSsnFlags) == 728 && offsetof(CFG_SESSION_CB, stWaitEvt) == 844);
static_assert(offsetof(CFG_SESSION_CB, usOrgSsnId) == 904 && offsetof(CFG_SESSION_CB, uiNotCounted) == 1288);
static_assert(offsetof(CFG_SESSION_CB, usTransIdCounter) == 1356);
static_assert(offsetof(CFG_SESSION_CB, apWorkFlow) % alignof(void *) == 0);
// clang-format on
#pragma pack(pop)

// Names one field of the record: 11 uiChannelID, 15 usState, 18 uiType, 22 ucTransType,
// 23 uiConfigID.
struct DEP_FIELD_DESC {
    uint8_t ucNum, aucSpare[3]; // 1
    uint8_t ucField, aucMore[11];
};

// The private environment: a ring of values through its head, all plain platform blocks.
struct DEP_ENV_VALUE {
    DEP_ENV_VALUE *pstNext, *pstPrev;
    char acName[16];
    uint32_t uiType, uiLength;
    void *pValue;
};
struct DEP_ENV_LIST { // an empty one points at itself
    DEP_ENV_VALUE *pstNext, *pstPrev;
    uint32_t uiCount, auiSpare[3];
};

struct DEP_SESSION_PUBINFO {
    uint16_t usSsnId, usAgentType;
    uint32_t uiLrId, uiVrId, uiActVr; // an action may change uiActVr here
    uint32_t uiCdbId, uiDbId, uiConfigID, uiType;
    uint32_t uiUsrCfgChg, uiSaveCkp;
    char aucUserName[254];
};

// A virtual system that the session creates or deletes.
struct DEP_OPER_VR {
    DEP_OPER_VR *pstNext;
    uint32_t uiVsId;
    uint8_t aucData[32]; // its name
    uint16_t usFlag;     // 0 created, else deleted
};

// --- Storing and finding ----------------------------------------------------------------------
//
// None of these costs more with many sessions than with one, but for the last two.

// Copies the record up to usTransIdCounter; the rest starts at 0. The caller keeps its block,
// but pPriEnv and puiForbidAction belong to the session from then on. An identifier that
// exists already is refused; after a failure nothing has changed hands.
uint32_t DEP_InsertSession(const CFG_SESSION_CB *pstSession);
// Frees the record and what hangs on it. Databases and work flows must have ended before.
uint32_t DEP_DeleteSession(uint16_t usSessionId);
uint32_t DEP_GetSession(uint16_t usSessionId, CFG_SESSION_CB **ppstSession);
CFG_SESSION_CB *DEP_GetSessionCB(uint16_t usSessionId); // null when there is none
// The session with the smallest identifier not below the one given, or null. A walk starts
// with 0 and goes on with the last one + 1, also when that one was deleted meanwhile.
CFG_SESSION_CB *DEP_GetMinSessionByCond(uint16_t usMinSessionId);
// The session of a terminal's channel in a domain: a user's before a temporary one, then the
// smallest identifier; never a reserved one.
uint32_t DEP_GetSessionByLrVrChannelID(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiChannelID,
                                       CFG_SESSION_CB **ppstSession);
// Writes the first uiWidth bytes of a field. "Modified" is 1 whenever it was written, also
// with an equal value, and 0 without session. A channel takes 4 bytes: with 2 its upper half,
// which holds the kind of connection, stays as it was.
uint32_t DEP_SessionUpdateRecbyKey(uint16_t usSessionId, const DEP_FIELD_DESC *pstDesc, uint32_t uiWidth,
                                   const void *pValue, uint8_t *pucModified);
uint32_t DEP_GetSessionPubInfo(uint16_t usSessionId, DEP_SESSION_PUBINFO *pstInfo);
uint16_t DEP_GetFirstSessionIDByAgentType(uint16_t usAgentType); // 0xFFFF when none
// Gives every session of the domain another running database. Virtual system 0 stands for
// all that have none of their own.
uint32_t DEP_UpdateRdbIdToAllSsn(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiRdbId);

// --- Reading one session ------------------------------------------------------------------------

// On failure the outputs stay as they were.
uint32_t DEP_SessionGetDomainIDBySessId(uint16_t usSessionId, uint32_t *puiLsId, uint32_t *puiVsId,
                                        CFG_LOCAL_DATA *pstLocal);
// Those that take a record take what DEP_GetSessionCB gave: null is "no such session".
uint32_t DEP_SessionGetDomainID(const CFG_SESSION_CB *pstSession, uint32_t *puiLsId, uint32_t *puiVsId);
uint32_t DEP_SessionGetTransFlag(const CFG_SESSION_CB *pstSession, uint8_t *pucFlag);
uint32_t DEP_SessionGetUserName(const CFG_SESSION_CB *pstSession, char *pszName, uint32_t uiSize);
uint32_t DEP_SessionGetUserNameNotEmpty(const CFG_SESSION_CB *pstSession, char *pszName, uint32_t uiSize); // "**"
uint32_t DEP_SessionGetAgentType(uint16_t usSessionId, uint16_t *pusAgentType);
uint32_t DEP_SessionTestTransFlagBySessId(uint16_t usSessionId, uint8_t ucMask, uint32_t *puiSet,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionGetSsnTypeBySessId(uint16_t usSessionId, uint32_t *puiType); // the whole word
uint32_t DEP_SessionGetEffectModeBySessId(uint16_t usSessionId, uint16_t *pusMode);
bool DEP_IsSysResvSession(uint16_t usSessionId);
bool DEP_SessionIsRollback(uint16_t usSessionId);
bool DEP_SessionIsClearPartCfg(uint16_t usSessionId);
bool DEP_SessionIsConfigInit(uint16_t usSessionId);
bool DEP_SessionIsOtherUserInnerCfg(uint16_t usSessionId);
// It loads a configuration that is undone as a whole when something fails.
bool DEP_SessionIsEditRollback(uint16_t usSessionId);
bool DEP_IsSessionInWaitMode(uint16_t usSessionId);
bool DEP_IsEditNotifyState(uint16_t usSessionId);
bool DEP_IsSessionBitFlagValid(uint16_t usSessionId, uint32_t uiMask); // one of the bits of uiSsnFlags is set
// Gives the second flag of uiSsnFlags the state of the first.
uint32_t DEP_SessionBitReserve(uint16_t usSessionId, uint32_t uiFromBit, uint32_t uiToBit);
// Whether a command processor wants to be called: (0, 1) after a commit, (1, 3) on discard.
enum : uint8_t { DEP_CALLBACKS_OF_COMMIT = 0, DEP_CALLBACK_AFTER_COMMIT = 1 }; // a group, and a kind in it
bool DEP_SessionCBIsHaveCallback(uint16_t usSessionId, uint32_t uiGroup, uint32_t uiKind);
// Whether an application group wants the change before it takes effect: 1 CES, 2 UOI.
enum : uint8_t { DEP_PRE_COMMIT_CES = 1, DEP_PRE_COMMIT_UOI = 2 };
bool DEP_SessionGetPreCommitFlag(uint16_t usSessionId, uint32_t uiFlag);
// 0: the answer to this agent carries the time of the last change; else 0xFFFFFFFF.
uint32_t DEP_IsNeedAddTimeStamp(uint16_t usSessionId, uint32_t uiRetCode);
uint32_t DEP_SetFeatureDowngradeFlag(uint16_t usSessionId, uint32_t uiFlag);
// Greatest number of changes of the session, 0 for no limit of its own, and information for
// the user when it is reached (null for none; the caller frees it).
uint32_t Dep_GetMaxAtomInfo(uint16_t usSessionId, uint32_t *puiMaxAtomNum, void **ppstInfoItem);
bool Dep_IsActionInWhiteListBySession(uint16_t usSessionId, uint32_t uiClassId, void **ppstInfoItem);

// Appends a value with its own copy of the data, or replaces the one of that name. Names are
// cut to 15 characters.
uint32_t DEP_SessionCreateOnePrivEnvValue(DEP_ENV_LIST *pstList, const char *pszName, uint32_t uiType,
                                          uint32_t uiLength, const void *pValue);
// *puiLength: the room for the value, then its length. PLT_ERR_NOT_FOUND when there is no such name.
uint32_t DEP_SessionGetPrivateEnvValue(uint16_t usSessionId, const char *pszName, void *pValue, uint32_t *puiLength);

// The one timer that waits for a commit. Who sets it allocates and frees it, and takes it away
// before the session that it names is deleted.
void *DEP_WaitCommitTimerGet(void);
uint32_t DEP_WaitCommitTimerSet(void *pstTimer);

// --- The virtual system that the session works on --------------------------------------------------
//
// uiActVr may leave the session's own domain for a while.

uint32_t DEP_SessionSetActiveVrId(CFG_SESSION_CB *pstSession, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionSetActiveVrIdBySessId(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionUpdateActiveVrToObjVr(uint32_t uiObjId, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionUpdateActiveVrToDomainVr(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionGetActiveLrVrId(const CFG_SESSION_CB *pstSession, uint32_t *puiLsId, uint32_t *puiVsId);
uint32_t DEP_SessionGetActiveLrVrIdBySsnId(uint16_t usSessionId, uint32_t *puiLsId, uint32_t *puiVsId);
// Moves the session itself to another virtual system: only for rollbacks.
uint32_t DEP_SessionSetDomainVrId(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// --- Virtual systems that the session creates or deletes ---------------------------------------------

bool DEP_IsOperateVR(uint16_t usSessionId); // there is one
// Appends a node, or replaces the one of the same virtual system.
uint32_t DEP_CreateOperateVrNode(uint16_t usSessionId, uint32_t uiVsId, const void *pData32, uint16_t usFlag);
void DEP_DeleteCurrOperateVrNode(uint16_t usSessionId); // the last one
void DEP_ClearOperateVrList(uint16_t usSessionId);
bool DEP_ClassIsOperateVR(uint32_t uiClassId); // objects of the class are virtual systems

// --- Edit database -----------------------------------------------------------------------------------
//
// NETCONF sessions that edit by YANG (agent 151, uiExtendValue 2) share the database "editdb"
// and have a candidate in it each. For every other session these do nothing and succeed.

uint32_t DEP_EDITDB_MakeSureDBForNcfYangSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Keeps the edit before and begins a new one, so that a rollback undoes the last edit only.
uint32_t DEP_EDITDB_BeginNewCDBForSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_EDITDB_RollbackCDBForSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Drops the database when the session just deleted was the last one that used it.
uint32_t DEP_EDITDB_TryDropDBWhenDelSession(CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionGetEditDBID(uint16_t usSessionId, uint32_t *puiEditCdbId, uint32_t *puiEditDbId);

// --- Incremental synchronisation -----------------------------------------------------------------------
//
// A session takes part while uiSyncResDB or uiSyncTgtDB names a database.

// Drops the two databases, but never the session's own candidate or running database.
uint32_t DEP_SessionClearIncrSyncTrans(uint16_t usSessionId);
uint32_t DEP_SessinoSetIncrSyncTargetDBId(uint16_t usSessionId, uint32_t uiDbId);
uint32_t DEP_SessionCountIncrSyncTransNum(void);
uint32_t DEP_SessionCountIncrSyncTransNumForVs(uint32_t uiVsId, uint32_t *puiKindNum);

} // extern "C"

#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include "platform/forward.h"
#include "platform/system/system.h"
#include "platform/log/log.h"

extern "C" {

#pragma pack(push, 4)
struct DEP_TIMER_PARA { uint32_t uiEvt; void *pOwner; };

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
  void    *apWorkFlow[4];
  struct DEP_OPER_VR *pstOperVr;     // operated virtual systems
  uint32_t uiIncrSyncKind;
  uint32_t uiFeatureDowngrade;
  uint8_t  ucPreCommitFlags;         // 1 CES, 2 UOI
  uint8_t  aucCallback[3];           // one bit for each kind, by group
  struct DEP_CANDIDATE *pstCandidate;
};
static_assert(offsetof(CFG_SESSION_CB, usState) == 336 && offsetof(CFG_SESSION_CB, uiConfigID) == 392);
static_assert(offsetof(CFG_SESSION_CB, uiSsnFlags) == 728 && offsetof(CFG_SESSION_CB, stWaitEvt) == 844);
static_assert(offsetof(CFG_SESSION_CB, usOrgSsnId) == 904 && offsetof(CFG_SESSION_CB, uiNotCounted) == 1288);
static_assert(offsetof(CFG_SESSION_CB, usTransIdCounter) == 1356);

struct DEP_OBJ_BLOCK {
  uint16_t usOptType;                //  0  2 delete, 6/32/187 batch
  uint16_t usLength;                 //  2  bytes after the first 4
  uint32_t uiClassId;                //  4
  uint16_t usObjSeq;                 //  8
  uint16_t usFieldNum;               // 10
  uint8_t  ucFlags, aucSpare13[3];   // 12  2 aggregate, 4 dependent, 16 clear fields
  uint16_t usFatherBlockNo, usSpare18;
};
struct DEP_ATOM_CB {
  uint32_t uiRootObjId, uiFatherObjId, uiCmdObjId, uiDimAtomId, uiDimMergeId;
  uint8_t *pData;                    // the atom data, see below
  uint32_t uiVrId;
  void    *pBefore;                  // record before the change; data-model library (CMF_WriteCDBByAtom)
};
struct DEP_VS_CDB { uint32_t uiInUse; uint8_t ucValid, ucBusy; uint16_t usSsnId; uint32_t uiCdbId; };
#pragma pack(pop)

struct DEP_OBJ_CB {
  uint32_t uiRootObjId, uiFatherObjId, uiCmdObjId, uiThisObjId, uiIsLeafage;
  uint32_t uiState;
  uint32_t uiTransNum;
  uint16_t usCmdObjSeq;              // block index from 0
  uint16_t usFatherBlockNo;          // from 1; 0 none
  uint32_t uiSkipped;
  uint32_t uiVrId;
  uint32_t uiAttribute, uiOpAttr;
  uint32_t uiWellKnownObjId;         // batch object it belongs to, 0 none
  uint32_t uiErrInfoObjId;           // object to show with an error, 0 none
  uint8_t  ucDependent, ucWellKnown;
  DEP_OBJ_BLOCK *pstBlock;           // null for a root
  DEP_OBJ_BLOCK *pstClearBlock;      // fields to clear, or null
  struct DEP_OBJ_ITER *pstIter;      // only a root's
};
struct DEP_OBJ_DEP  { uint32_t uiObjNum;  DEP_OBJ_CB  **ppstObj; };    // index = identifier
struct DEP_ATOM_DEP { uint32_t uiAtomNum; DEP_ATOM_CB **ppstAtom; };
struct DEP_AGGRE_GROUP { uint32_t uiCount; uint32_t *puiCmdObjId; uint32_t *puiRetCode; };
typedef uint32_t (*DEP_ITER_INSERT)(struct DEP_OBJ_ITER *pstIter, DEP_OBJ_CB *pstObj);
struct DEP_OPER_VR { DEP_OPER_VR *pstNext; uint32_t uiVsId; uint8_t aucData[32]; uint16_t usFlag; };

struct DEP_FIELD_DESC { uint8_t ucNum, aucSpare[3], ucField, aucMore[11]; };  // 1 field; its number in the fifth byte
struct DEP_ENV_VALUE { DEP_ENV_VALUE *pstNext, *pstPrev; char acName[16]; uint32_t uiType, uiLength; void *pValue; };
struct DEP_ENV_LIST  { DEP_ENV_VALUE *pstNext, *pstPrev; uint32_t uiCount, auiSpare[3]; };  // 32 bytes; empty: points at itself
struct DEP_SESSION_PUBINFO {
  uint16_t usSsnId, usAgentType;
  uint32_t uiLrId, uiVrId, uiActVr;
  uint32_t uiCdbId, uiDbId, uiConfigID, uiType;
  uint32_t uiUsrCfgChg, uiSaveCkp;
  char     aucUserName[254];
};

struct CFG_VS_COMM_CB {
  uint32_t uiVsMode;                 // 0 shares the LS's configuration, 1 has its own
  uint32_t uiVsState;                // see DEP_VsStateGet; 3 also on a standby after CFG_VsStart
  char     acVsName[32];
  DEP_VS_CDB astCdb[2];              // slot B only for VS 0
  CMF_TIME_STAMP stCreate, stStart, stStop, stBackup;
  uint64_t ullRunningMs;             // from the master's record, counted on from stBackup
  uint32_t uiLsId, uiVsId;
  uint32_t uiResetState, uiResetMode, uiRestoreCounter, uiRollbackCounter;
  uint32_t uiConfigID, uiUserConfigID, uiLastLsConfigID, uiLastLsUserConfigID, uiLastSaveConfigID;
  uint32_t uiSyncDiffStartConfigID, uiSyncDiffEndConfigID;
  uint32_t uiUserCfgChanged;
  uint32_t isUnsaved, unsavedDayCount;
  uint32_t uiNeedAging, uiAgingPoint;
  uint32_t uiDoingSave, uiSupportTmplt;
  uint8_t  ucLoginRiskSavTips;
  CMF_DATETIME stUserChgTime; uint32_t uiUserChgTerminal;
};
struct DEP_VS_LIST { uint32_t uiCount; uint32_t *puiVsId; };
struct DEP_PID_LIST { uint16_t usCount; uint32_t *puiPid; };
struct DEP_RDB_INFO { uint32_t uiDbId; char acName[64]; };
struct DEP_VSYS_SAVE_INFO { uint32_t uiVsysId; char acName[32]; };
struct DEP_LOC_NODE { uint32_t uiLocId, uiLifeState, uiDataDiff; };
struct DEP_BUILDRUN_VR { uint32_t uiVsId, uiSectType; };
struct DEP_BUILDRUN_INST { uint32_t uiSectType, uiVsId, uiClassId, uiInstId; uint16_t usSsnId; };
struct DEP_HMAC_RES { uint32_t uiRet; void *pData; };

struct DEP_LIB {
  KEL_MUTEX hMutex;                  // recursive
  uint32_t uiWarnAtomCount;          // "will overflow" (default 51,200)
  uint32_t uiMaxAtomCount;           // "overflow" (default 61,440)
  uint32_t uiDepDbId;                // depository database = master database
  uint32_t uiLocVeriCodeUpdated;
  // the stores follow; walk sessions with DEP_GetMinSessionByCond while holding the mutex
};
extern DEP_LIB *g_pstDepLib;
// internal, for other platform areas, peers and tests:
void PLT_CdbEnded(uint32_t uiCdbId);
uint32_t PLT_DepSet(const char *pszName, uint16_t usSessionId, const char *pszValue);   // session 0xFFFF: not per session
uint32_t PLT_DepDump(const char *pszStore, FILE *pFile);


// Life of the service and its settings
uint32_t DEP_Init(CFG_LOCAL_DATA *pstLocal);
void DEP_Destroy(void);
uint32_t DEP_AppDBTablePolicySet(uint32_t uiPolicy);
uint32_t DEP_AppRspTimeOutSet(uint32_t uiTimeOut1, uint32_t uiTimeOut2);
uint32_t DEP_InitBackDir(CFG_LOCAL_DATA *pstLocal);
void DEP_ClearUninstall(void);
uint32_t DEP_GetPaf(uint32_t uiItem, uint32_t *puiValue);
bool DEP_IsTwoPhase(void);
bool DEP_IsFactoryTestStartupMode(void);
uint32_t DEP_GetInstallMode(char *pszMode, uint32_t uiSize);
void DEP_SetReldbNoNeedJudgeVsnFlag(uint32_t uiFlag);

// Session records
uint32_t DEP_InsertSession(const CFG_SESSION_CB *pstSession);
uint32_t DEP_GetSession(uint16_t usSessionId, CFG_SESSION_CB **ppstSession);
CFG_SESSION_CB *DEP_GetSessionCB(uint16_t usSessionId);
CFG_SESSION_CB *DEP_GetMinSessionByCond(uint16_t usMinSessionId);
uint32_t DEP_DeleteSession(uint16_t usSessionId);
uint32_t DEP_SessionUpdateRecbyKey(uint16_t usSessionId, const DEP_FIELD_DESC *pstDesc, uint32_t uiWidth, const void *pValue, uint8_t *pucModified);
uint32_t DEP_GetSessionByLrVrChannelID(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiChannelID, CFG_SESSION_CB **ppstSession);
uint16_t DEP_GetFirstSessionIDByAgentType(uint16_t usAgentType);
uint32_t DEP_GetSessionPubInfo(uint16_t usSessionId, DEP_SESSION_PUBINFO *pstInfo);
uint32_t DEP_UpdateRdbIdToAllSsn(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiRdbId);

// Reading and marking one session
uint32_t DEP_SessionGetDomainIDBySessId(uint16_t usSessionId, uint32_t *puiLsId, uint32_t *puiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionGetDomainID(const CFG_SESSION_CB *pstSession, uint32_t *puiLsId, uint32_t *puiVsId);
uint32_t DEP_SessionGetAgentType(uint16_t usSessionId, uint16_t *pusAgentType);
uint32_t DEP_SessionGetTransFlag(const CFG_SESSION_CB *pstSession, uint8_t *pucFlag);
uint32_t DEP_SessionTestTransFlagBySessId(uint16_t usSessionId, uint8_t ucMask, uint32_t *puiSet, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionGetSsnTypeBySessId(uint16_t usSessionId, uint32_t *puiType);
uint32_t DEP_SessionGetEffectModeBySessId(uint16_t usSessionId, uint16_t *pusMode);
uint32_t DEP_SessionGetUserName(const CFG_SESSION_CB *pstSession, char *pszName, uint32_t uiSize);
uint32_t DEP_SessionGetUserNameNotEmpty(const CFG_SESSION_CB *pstSession, char *pszName, uint32_t uiSize);
bool DEP_IsSysResvSession(uint16_t usSessionId);
bool DEP_SessionIsRollback(uint16_t usSessionId);
bool DEP_SessionIsClearPartCfg(uint16_t usSessionId);
bool DEP_SessionIsConfigInit(uint16_t usSessionId);
bool DEP_SessionIsOtherUserInnerCfg(uint16_t usSessionId);
bool DEP_SessionIsEditRollback(uint16_t usSessionId);
bool DEP_IsSessionBitFlagValid(uint16_t usSessionId, uint32_t uiMask);
uint32_t DEP_SessionBitReserve(uint16_t usSessionId, uint32_t uiFromBit, uint32_t uiToBit);
bool DEP_IsSessionInWaitMode(uint16_t usSessionId);
bool DEP_IsEditNotifyState(uint16_t usSessionId);
bool DEP_SessionCBIsHaveCallback(uint16_t usSessionId, uint32_t uiGroup, uint32_t uiKind);
bool DEP_SessionGetPreCommitFlag(uint16_t usSessionId, uint32_t uiFlag);
uint32_t DEP_IsNeedAddTimeStamp(uint16_t usSessionId, uint32_t uiRetCode);
uint32_t DEP_GetConfigChgTimeBySession(uint16_t usSessionId, uint8_t *pucTime);
uint32_t DEP_SetFeatureDowngradeFlag(uint16_t usSessionId, uint32_t uiFlag);
uint32_t DEP_SessionCreateOnePrivEnvValue(DEP_ENV_LIST *pstList, const char *pszName, uint32_t uiType, uint32_t uiLength, const void *pValue);
uint32_t DEP_SessionGetPrivateEnvValue(uint16_t usSessionId, const char *pszName, void *pValue, uint32_t *puiLength);
void *DEP_WaitCommitTimerGet(void);
uint32_t DEP_WaitCommitTimerSet(void *pstTimer);

// The session's active virtual system
uint32_t DEP_SessionSetActiveVrId(CFG_SESSION_CB *pstSession, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionSetActiveVrIdBySessId(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionUpdateActiveVrToObjVr(uint32_t uiObjId, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionUpdateActiveVrToDomainVr(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionSetDomainVrId(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionGetActiveLrVrId(const CFG_SESSION_CB *pstSession, uint32_t *puiLsId, uint32_t *puiVsId);
uint32_t DEP_SessionGetActiveLrVrIdBySsnId(uint16_t usSessionId, uint32_t *puiLsId, uint32_t *puiVsId);

// Candidate data as a whole
uint32_t DEP_SessionIsNullDepository(uint16_t usSessionId, uint32_t *puiNull);
void DEP_SessionClearDepositoryWithLock(uint16_t usSessionId);
uint32_t DEP_SessionTransferDepository(uint16_t usFromSessionId, uint16_t usToSessionId);
uint32_t DEP_SessionGetDBID(uint16_t usSessionId, uint32_t *puiCdbId, uint32_t *puiDbId);
uint32_t DEP_ExactDelDepDelete(uint16_t usSessionId);
bool DEP_SessionIsPatchMim(uint16_t usSessionId);
void *DEP_SessionGetMasterAtom(uint16_t usSessionId);
bool DEP_SessionIsGoingOverflow(uint16_t usSessionId);
void DEP_SetMaxAtomCount(uint32_t uiCount);
void DEP_ResetMaxAtomCount(void);
void DEP_SetWarningAtomCount(uint32_t uiCount);
void DEP_ResetWarningAtomCount(void);

// Objects
uint32_t DEP_ObjDepInsertObjByRole(uint16_t usSessionId, uint32_t uiFatherObjId, uint32_t uiRole, const DEP_OBJ_BLOCK *pstBlock, DEP_OBJ_ITER *pstIter, uint32_t *puiObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjDepDeleteObjTree(uint16_t usSessionId, uint32_t uiKind, uint32_t uiObjId, const DEP_AGGRE_GROUP *pstGroup, void *pstDeletedVec, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjDepGetObjCB(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_CB **ppstObj);
uint32_t DEP_ObjCBGetThisObjRec(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_CB *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjCBGetThisObj(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_BLOCK **ppstBlock, CFG_LOCAL_DATA *pstLocal);
DEP_OBJ_CB *DEP_ObjDepGetMinObjCBByCond(uint16_t usSessionId, uint32_t uiMinObjId);
uint32_t DEP_SessionGetObjDep(uint16_t usSessionId, DEP_OBJ_DEP *pstDep);
uint32_t DEP_ObjDepGetFatherIdByTransNum(uint16_t usSessionId, uint32_t uiTransNo, uint32_t *puiRootObjId, CFG_LOCAL_DATA *pstLocal);
bool DEP_ObjDepIsLastTransNum(uint16_t usSessionId, uint32_t uiTransNo);
uint32_t DEP_ObjDepGetSrcObjByObjSeq(uint16_t usSessionId, uint32_t uiRootObjId, uint16_t usFatherBlockNo, DEP_OBJ_CB **ppstObj);
uint32_t DEP_ObjDepSetAllLeafObjAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiHasLeaf, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionProcessObjAfterExecSpt(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiState, uint32_t *puiFlag, uint8_t *pucFinished, uint32_t *puiNewObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_CfgObjSetAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t uiValue, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_CfgObjGetAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiSet, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_CfgObjChkAttribute(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask);
uint32_t DEP_CfgObjGetAttributeVal(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_CfgObjGetClassId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint16_t DEP_CfgObjGetOptType(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_ObjGetRootObjId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_ObjGetCmdObjId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_ObjGetParentObjId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
bool DEP_ObjIsLeaf(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_GetCmdObjIDByObjID(uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_ObjCBIsCmdObj(uint16_t usSessionId, uint32_t uiObjId, uint32_t *puiIsCmd, CFG_LOCAL_DATA *pstLocal);
bool DEP_ObjCBIsDependentObj(uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_SetObjCBDependentFlag(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
bool DEP_ObjCBIsWellKnowObj(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SetObjCBWellKnowFlag(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjCBSetThisObjState(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiState, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjCBSetTransNum(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjCBSetCmdSeqAndFartherBlockNo(uint16_t usSessionId, uint32_t uiObjId, uint16_t usCmdSeq, uint16_t usFatherBlockNo, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjCBSetClearFieldObj(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_BLOCK *pstClearBlock, CFG_LOCAL_DATA *pstLocal);
bool DEP_PreDecomposeIsCompositeFieldExist(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SetLastEditNullFlagForSession(uint16_t usSessionId);

// Object iterators
DEP_OBJ_ITER *DEP_ObjIterConstruct(uint32_t uiKind, uint32_t uiNodeSize, DEP_ITER_INSERT pfnInsert);
uint32_t DEP_ObjIterInsertObj(DEP_OBJ_ITER *pstIter, DEP_OBJ_CB *pstObj);
void DEP_ObjIterBitFlagSet(DEP_OBJ_ITER *pstIter, uint32_t uiFlag);
void DEP_ObjIterSetPriType(DEP_OBJ_ITER *pstIter, uint32_t uiPriType);
void DEP_ObjIterResetPriType(DEP_OBJ_ITER *pstIter);
uint32_t DEP_ObjIterSelectNext(DEP_OBJ_ITER *pstIter);
uint32_t DEP_ObjIterSelectThis(DEP_OBJ_ITER *pstIter);
uint32_t DEP_ObjIterFirst(DEP_OBJ_ITER *pstIter);
uint32_t DEP_ObjIterNext(DEP_OBJ_ITER *pstIter, uint32_t uiObjId);
void DEP_ObjIterLock(DEP_OBJ_ITER *pstIter);
void DEP_ObjIterUnLock(DEP_OBJ_ITER *pstIter);
DEP_OBJ_ITER *DEP_ObjCBGetThisObjIG(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);

// Aggregate blocks and command marks
DEP_AGGRE_GROUP *DEP_AggreBlockNewCmdIdGroup(uint16_t usSessionId);
DEP_AGGRE_GROUP *DEP_AggreBlockSearchCmdIdGroup(uint16_t usSessionId, uint32_t uiCmdObjId);
uint32_t DEP_AggreBlockInsertCmdId(DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId);
uint32_t DEP_AggreBlockInsertRetCode(DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId, uint32_t uiRetCode);
bool DEP_IsLastAggreBlock(const DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId);
uint32_t DEP_CalcAggreBlockRetCode(const DEP_AGGRE_GROUP *pstGroup);
void DEP_AggreBlockCmdIdInfoDestroy(uint16_t usSessionId);
uint32_t DEP_GetSessionLastCmdObjId(uint16_t usSessionId);
uint32_t DEP_SetSessionLastCmdObjId(uint16_t usSessionId, uint32_t uiCmdObjId);
uint32_t DEP_SetSessionCurCursorDependCmdObjId(uint16_t usSessionId, uint32_t uiCmdObjId);
uint32_t DEP_TransferCursorDependCmdObjId(uint16_t usSessionId);
uint32_t DEP_ResetSessionCursorDepend(uint16_t usSessionId);

// Atoms
uint32_t DEP_AtomDepInsertAtomCB(uint16_t usSessionId, DEP_ATOM_CB *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_AtomDepGetAtomCB(uint16_t usSessionId, uint32_t uiAtomId, DEP_ATOM_CB **ppstAtom);
DEP_ATOM_CB *DEP_AtomDepGetNextAtomCB(uint16_t usSessionId, uint32_t uiAtomId);
uint32_t DEP_AtomDepGetPrevDimAtomByKey(uint16_t usSessionId, uint32_t uiLastAtomId, uint32_t uiKind, uint32_t uiCondObjId, const DEP_AGGRE_GROUP *pstGroup, uint32_t *puiAtomId);
bool DEP_AtomDepIsAtomExistByRootObj(uint16_t usSessionId, uint32_t uiRootObjId);
uint32_t DEP_SessionGetAtomDep(uint16_t usSessionId, DEP_ATOM_DEP *pstDep);
uint32_t DEP_SessionGetAtomNum(uint16_t usSessionId);
uint32_t DEP_SessionClearAtomDep(uint16_t usSessionId);
uint32_t DEP_MoveAtomCBToRollbackAtomDep(uint16_t usSessionId, uint32_t uiAtomId);
bool DEP_SessionExistRollBackAtomDep(uint16_t usSessionId);
void DEP_SessionClearRollBackAtomDep(uint16_t usSessionId);
uint32_t DEP_AtomCBGetCmdTransNum(uint16_t usSessionId, uint32_t uiDimMergeId, uint32_t *puiTransNum, uint32_t uiMax, uint32_t *puiCount);
uint32_t DEP_SessionGetCmdObjSeqByDimMergeID(uint16_t usSessionId, uint32_t uiDimMergeId, uint16_t *pusCmdSeq);

// Operated virtual systems of a session
bool DEP_IsOperateVR(uint16_t usSessionId);
uint32_t DEP_CreateOperateVrNode(uint16_t usSessionId, uint32_t uiVsId, const void *pData32, uint16_t usFlag);
void DEP_DeleteCurrOperateVrNode(uint16_t usSessionId);
void DEP_ClearOperateVrList(uint16_t usSessionId);
bool DEP_ClassIsOperateVR(uint32_t uiClassId);

// Edit database (NETCONF sessions that edit by YANG)
uint32_t DEP_EDITDB_MakeSureDBForNcfYangSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_EDITDB_BeginNewCDBForSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_EDITDB_RollbackCDBForSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_EDITDB_TryDropDBWhenDelSession(CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SessionGetEditDBID(uint16_t usSessionId, uint32_t *puiEditCdbId, uint32_t *puiEditDbId);

// Incremental synchronisation
uint32_t DEP_SessionClearIncrSyncTrans(uint16_t usSessionId);
uint32_t DEP_SessinoSetIncrSyncTargetDBId(uint16_t usSessionId, uint32_t uiDbId);
uint32_t DEP_SessionCountIncrSyncTransNum(void);
uint32_t DEP_SessionCountIncrSyncTransNumForVs(uint32_t uiVsId, uint32_t *puiKindNum);

// Virtual systems: common block and states
CFG_VS_COMM_CB *DEP_VsCommCBInsert(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
CFG_VS_COMM_CB *DEP_VsCommCBGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsCommCBDelete(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsModeGet(uint32_t uiLsId, uint32_t uiVsId);
const char *DEP_VsNameGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsStateGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsStateSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiState);
uint32_t DEP_VsResetStateGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsResetStateSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiState);
uint32_t DEP_VsResetModeGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsResetModeSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiMode);
uint64_t DEP_VsRunningTimeGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsRestoreCounterSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiCounter);
uint32_t DEP_VsRollbackCounterSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiCounter);
uint32_t DEP_VsRollbackCounterAdd(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VslistGetByVsMode(uint32_t uiVsMode, DEP_VS_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_VsCDBBorrow(uint32_t uiLsId, uint32_t uiVsId, uint16_t usSessionId);
bool DEP_VsCDBIsValid(uint32_t uiLsId, uint32_t uiVsId);
bool DEP_IsVsSupportTmplt(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLoginRiskSavTipsFlgGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLoginRiskSavTipsFlgSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);
uint32_t DEP_GetDoingSaveOpFlag(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiFlag);
uint32_t DEP_SetDoingSaveOpFlag(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);
uint32_t DEP_VSYS_GetMaxID(void);
void DEP_VSYS_SetMaxID(uint32_t uiMaxId);
const DEP_VSYS_SAVE_INFO *DEP_VSYS_GetSaveInfo(void);
uint32_t DEP_GetRDBInfo(uint32_t uiLsId, uint32_t uiVsId, DEP_RDB_INFO *pstInfo);

// Virtual systems: configuration identifiers and change record
uint32_t DEP_VsConfigIDGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_VsConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID);
uint32_t DEP_VsConfigIDInc(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiLsConfigID, uint32_t uiInner);
uint32_t DEP_VsConfigIDInc2AllVs(uint32_t uiLsId, uint32_t uiLsConfigID, uint32_t uiInner);
uint32_t DEP_VsUserConfigIDGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsUserConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_VsUserConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID);
uint32_t DEP_VsUserConfigIDGetByVsMode(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLastLsConfigIDGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLastLsConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_VsLastLsConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID);
uint32_t DEP_VsLastLsUserConfigIDGet(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_VsLastLsUserConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_LsUserConfigIDGetLast(uint32_t uiLsId);
uint32_t DEP_GetVsConfigIDOfLastSave(uint32_t uiLsId, uint32_t uiVsId);
uint32_t DEP_SetVsConfigIDOfLastSave(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID);
uint32_t DEP_GetVsSyncDiffConfigID(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiStart, uint32_t *puiEnd);
uint32_t DEP_VsSyncDiffConfigIDInit2AllVs(uint32_t uiLsId);
void DEP_ResetVsSyncDiffConfigID(uint32_t uiLsId);
uint32_t DEP_VsConfigCRCCodeGet(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiCrc);
uint32_t DEP_SetUserCfgChangeTimeAndTerminal(uint32_t uiLsId, uint32_t uiVsId, const CFG_SESSION_CB *pstSession);
uint32_t DEP_GetUserCfgChangeTimeAndTerminal(uint32_t uiLsId, uint32_t uiVsId, CMF_DATETIME *pstTime, uint32_t *puiTerminal);
uint32_t DEP_RestoreUserConfigRecordFromBak(uint32_t uiLsId, uint32_t uiVsId, const CMF_DATETIME *pstTime, uint32_t uiTerminal);
uint32_t DEP_RestoreFlowIDRecordWithDat(const char *pszDatFile, uint32_t uiLsId);
uint32_t DEP_RestoreFlowIDRecordWithoutDat(uint32_t uiLsId, uint32_t uiVsId);

// Buildrun records
uint32_t DEP_AddBuildrunHaVRInfo(uint32_t uiVsId, uint32_t uiSectType);
const DEP_BUILDRUN_VR *DEP_GetNextBuildrunHaVRInfo(const DEP_BUILDRUN_VR *pstPrev);
bool DEP_IsBuildrunHaVRExist(void);
uint32_t DEP_AddBuildrunHaTopInstance(uint32_t uiVsId, uint32_t uiSectType, uint32_t uiClassId, uint32_t uiInstId, uint16_t usSessionId);
const DEP_BUILDRUN_INST *DEP_GetNextBuildrunHaInstBySessionId(uint16_t usSessionId, const DEP_BUILDRUN_INST *pstPrev);
bool DEP_IsBuildrunHaTopInstanceExist(void);
void DEP_ClearBuildrunHaBySessionId(uint16_t usSessionId);
uint32_t DEP_SetBakBuildrunHaInfo(uint32_t uiPending);
bool DEP_IsBakBuildrunHaInfo(void);
uint8_t DEP_IsBakRdbReady(void);
uint32_t DEP_SetBakRdbReady(uint8_t ucReady);
bool DEP_GetBuildrunPatchFlag(void);
bool DEP_GetDoingBuildrunPatchFlag(void);

// System states and flags
uint32_t DEP_SetSystemState(uint32_t uiState);
void DEP_SetCfgCompState(uint32_t uiState, uint32_t uiEvent);
void DEP_SetSystemReady(uint32_t uiReady);
bool DEP_IsSystemReady(void);
void DEP_SetAutoexecProcessStatus(uint32_t uiStatus, uint32_t uiKind);
void DEP_SetIssuState(uint32_t uiState);
uint32_t DEP_GetIssuState(void);
bool DEP_IsOnIssuState(void);
void DEP_Appdb_SetISSULock(uint32_t uiLock);
uint32_t DEP_GetWorkPolicy4GetAppdb(void);
void DEP_SetWorkPolicy4GetAppdb(uint32_t uiPolicy);
uint32_t DEP_SetBakEditFlag(uint32_t uiFlag);
uint32_t DEP_GetCanSaveConfigPointFlag(void);
uint32_t DEP_SetCanSaveConfigPointFlag(uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_GetLocVericodeUpdateFlag(void);
uint32_t DEP_SetLastStr(const char *pszFormat, ...);
uint32_t DEP_GetLastStr(char *pszText, uint32_t uiSize);
uint32_t DEP_LockSystemGet(uint32_t *puiLocked, uint32_t *puiReason);
uint32_t DEP_LockSystemSet(uint32_t uiLocked, uint32_t uiReason);
uint32_t DEP_LockSystemReasonGet(uint32_t *puiReason);
uint32_t DEP_UserLockSystemGet(uint32_t *puiLocked, uint16_t *pusSessionId);
bool DEP_IsClassWhite(uint32_t uiKind, uint32_t uiClassId);
uint32_t DEP_ClassWhiteBuildInfoCode(uint32_t uiKind, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SelectParallelPid(uint32_t uiCompType, DEP_PID_LIST *pstList);
uint32_t DEP_Smooth_AppcfgiSmoothType2Cfgi(uint32_t uiType);

// Locations
bool DEP_ExistSpecLifeStateLocNode(uint32_t uiLifeState);
bool DEP_ExistSpecifyLocAppDataChkRslt(uint32_t uiKind, uint32_t uiVsId, DEP_LOC_NODE *pstLoc);
uint32_t DEP_GetAllSpecifyLocAppDataChkRslt(uint32_t uiKind, uint32_t uiVsId, void *pstVec);

// Load of the board
uint32_t DEP_GetMemRate(uint32_t *puiProcRate, uint32_t *puiSlotRate);
uint32_t DEP_GetDelayTime(uint32_t uiCpuRate, uint32_t uiThreshold);
uint32_t DEP_GetEcmCpuLimit(uint32_t uiCpuRate, uint32_t uiThreshold);
bool DEP_IsSSPCpuOverLoad(void);
void DEP_SetSSPCpuOverLoadState(uint32_t uiState);

// Integrity codes of configuration files
bool DEP_NeedHmacChk(void);
uint32_t DEP_ChkCfgFileHmac(const char *pszCfgFile, DEP_HMAC_RES *pstRes);
uint32_t DEP_ChkConfigDatFileHmac(const char *pszDatFile, DEP_HMAC_RES *pstRes);
uint32_t DEP_ChkDatAndCfgHmac(const char *pszCfgFile, const char *pszDatFile, DEP_HMAC_RES *pstRes);
uint32_t DEP_AddHmac2CfgFile(const char *pszCfgFile, uint32_t uiMode, DEP_HMAC_RES *pstRes);
uint32_t DEP_RefreshHmac2ConfigDatFile(const char *pszDatFile, DEP_HMAC_RES *pstRes);
bool DEP_IsHmacChkErrContinue(uint32_t uiChkRet);
void DEP_ClearHmacRecalRes(DEP_HMAC_RES *pstRes);
uint32_t DEP_ChkConfigDatFileFlowIDRecord(const char *pszDatFile);

// Files, product hooks, displays, test scenes
uint32_t DEP_WriteConfigInfoFile(const char *pszLine);
bool DEP_VerifyCfgDBSame(CFG_LOCAL_DATA *pstLocal);
void **DEP_GetEamSoHandle(void);
void DEP_DebugPrintObjTbl(uint16_t usSessionId);
void DEP_DBG_FormatVsysInfo(uint32_t uiKind, void *pOutput, CMF_DBG_PRINT pfnPrint);
void DEP_SetStubTestScene(uint32_t uiScene);
uint32_t DEP_GetStubTestScene(void);
bool DEP_IsStubTestScene(uint32_t uiScene);
void DEP_SetCfgDbgTestStub(uint32_t uiStub);
bool DEP_IsStubCfgDbgTest(uint32_t uiStub);

// The same service under the prefix `Dep_`
uint32_t Dep_SetConfigPolicyBitFlag(uint32_t uiFlags);
uint32_t Dep_GetConfigPolicyBitFlag(void);
uint32_t Dep_GetMaxAtomInfo(uint16_t usSessionId, uint32_t *puiMaxAtomNum, void **ppstInfoItem);
bool Dep_IsActionInWhiteListBySession(uint16_t usSessionId, uint32_t uiClassId, void **ppstInfoItem);
bool Dep_IsCkpFileNeedSyncBak(const void *pstCkpInfo, const char *pszName, uint32_t uiVsId);
void Dep_SetPersistAppdbFlag(void);
void Dep_ReSetPersistAppdbFlag(void);
void Dep_SetAdmCommitFlagWhenPersistingAppdb(void);
void Dep_SetPnfPreDistPolicy(uint32_t uiPolicy);
uint32_t Dep_IsSupportPnfPreDistPolicy(void);
void Dep_SetRecoverType(uint32_t uiType);
uint32_t Dep_GetRecoverType(void);
uint32_t Dep_GetStartupType(void);
uint32_t Dep_SetLuaAgingPolicy(uint32_t uiNotSupported, uint32_t uiProcRate, uint32_t uiSlotRate);
uint32_t Dep_GetLuaAgingPolicy(uint32_t *puiNotSupported, uint32_t *puiProcRate, uint32_t *puiSlotRate);
uint32_t Dep_SetStartInfo(const void *pData);
uint32_t Dep_GetStartInfo(void *pData);
uint32_t Dep_BakStartInfo(const void *pData, uint32_t uiLength);
void Dep_Set2NDRestoreNotify(void);

} // extern "C"

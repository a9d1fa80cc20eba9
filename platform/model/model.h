#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include "platform/forward.h"
#include "platform/system/system.h"
#include "platform/log/log.h"
#include "platform/depository/depository.h"

extern "C" {

struct MIM_FIELD_INFO {
  char     acName[16];
  uint32_t uiDefault, uiOffset;        // offset in s
  uint16_t usFid, usLen;               // number from 1; bytes stored
  uint8_t  ucType;                     // database type: 7 text, 9 u8, 10 u16, 11 u32, 24 time; 8 for addr
  uint8_t  ucFlags;                    // 1 key, 2 name, 4 secret, 8 vs
  uint32_t uiRefCid;                   // 0 none
};
struct MIM_CLASS_INFO {
  uint32_t uiCid;
  char     acName[16];
  uint32_t uiFlags;                    // 1 develop, 4 saved with the RDB, 8 seen by its VS only, 16 complex, 32 concerns every VS
  uint32_t uiExtend;                   // 2: messages say "object"
  uint32_t uiRecLen;                   // s
  uint16_t usTblId, usModelId, usFieldNum, usWords /* w */;
  uint16_t usKeyNum, usNameFid, usVsFid, usScript /* bit n: phase n goes to the ECM */;
  const MIM_FIELD_INFO *pstField;      // usFieldNum entries, owned by the library
  const uint16_t       *pusKeyFid;
};

struct MIM_MASTER_ATOM { uint32_t uiCount, uiApplied; void *pstFirst, *pstLast; };
struct MIM_WHITE_LIST { uint32_t uiEnable, uiInfoCode, uiNum, *puiCid; };
struct MIM_CDB_NODE { uint32_t uiConfigId; uint16_t usSessionId, usSpare; };       // 8 bytes
struct MIM_DIFFDB_CACHE { uint32_t uiTdbId, uiSourcePoint, uiTargetPoint; uint16_t usSessionId; int32_t iUseCount; uint32_t uiIdle; };
struct MIM_DIFF_REC { uint32_t uiKind /* 0 new, 1 old row and new row, 2 deleted */, uiLength /* 4 + data */, uiValue /* class */; uint8_t aucData[]; };
struct MIM_THREAD_MONITOR { uint64_t ullHeart; uint32_t uiMode, auiSecond[3]; uint32_t (*pfnExtInfo)(uint32_t *puiHeart, uintptr_t hTid, uint32_t uiSeconds); };  // 32
struct MIM_INN_CLASS { MIM_INN_CLASS *pstNext, *pstPrev; uint32_t uiCid, uiCount; uint64_t ullSpare; };                                        // 32
struct MIM_INN_NODE { uint32_t uiTransNo, uiNum; MIM_INN_CLASS *pstFirst, *pstLast; };
struct MIM_ID2NAME { struct { uint32_t Cid, Index; char Name[64]; } astRing[4096]; uint16_t Head, Tail, MaxArry; uint32_t seq, FailNum; };
struct MIM_MUTI_MAP { void *pImpl; };
struct MIM_REL_REQ {
  uint16_t usSessionId; uint32_t uiObjId; const void *pstObjRec; uint32_t uiMasterDbId, uiCdbId, uiRdbId;
  MIM_CLASS_INFO stClass; DEP_SESSION_PUBINFO stPub; void *pClassRelMap;
};

#pragma pack(push, 1)                  // records of the depository database; sizes checked with GCC 12
struct MIM_CKP_INFO { uint32_t uiCid, uiIid, uiCkpNo; void *pAddr; uint16_t usOp, usSpare; void *pOldAddr; uint32_t uiSno, uiVrId; };                     // 40, "vr0_ckp"
struct MIM_RSLT_REC { uint32_t uiSno, uiCid, uiIid, auiSpare[9]; uint16_t usOp, usSsnId; uint32_t uiVrId; uint8_t ucFlag; };                          // 57, "vr%u_rslt"
struct MIM_CKPMNG_REC { uint32_t uiCkpNo, uiVsId, uiFlowId, uiRecNum; uint16_t usSsnId; uint32_t uiTime, uiVsNum;
                 struct { uint32_t uiVsId, uiUserConfigId; } astVs[19]; };                                                                       // 178, "CkpMng"
struct MIM_IDXBOOK_REC { uint32_t uiCid, uiNumber, uiCdbId; };                     // backup type 8
struct MIM_IDXMNG_REC { uint32_t uiCid, uiVsId, uiNext; };                         // backup type 9, "sysindexmng"
#pragma pack(pop)


// How it works
uint32_t PLT_ModelLoad(uint32_t uiMasterDbId);
void PLT_ModelUnload(void);
uint32_t PLT_TakeIndex(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiCid, uint32_t *puiIndex);
uint32_t PLT_NoteIndex(uint32_t uiRdbId, uint32_t uiCid, uint32_t uiIndex);
uint32_t PLT_DmMakeModel(const char *const *ppcFiles, uint32_t uiNum, const char *pcFolder);
uint32_t PLT_DmBuildResult(uint16_t usSessionId);
uint32_t PLT_DmPersist(uint16_t usSessionId);
uint32_t PLT_DmDump(uint32_t uiWhat, char *pcOut, uint32_t uiSize);

// Classes
uint32_t MIM_LIB_GetCfgClassInfo(uint32_t uiMasterDbId, uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetCfgClassInfo(uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetSysClassInfo(uint32_t uiMasterDbId, uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_GetSysClassInfo(uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
const MIM_CLASS_INFO *MIM_LIB_SearchClassInfoByCid(uint32_t uiCid);
uint32_t MIM_LIB_IsClassExistByCid(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_GetClassIdbyClassName(const char *szName, uint32_t *puiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_GetClassNameByCid(uint32_t uiCid, char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_GetSysAllDimClass(uint32_t uiMasterDbId, uint32_t **ppuiCid, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetClassExtend(const MIM_CLASS_INFO *pstInfo);
uint32_t CMF_GetClassFieldNum(uint32_t uiCid, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
bool CMF_IsDevelopClass(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
bool CMF_IsDimDevelopClass(const char *szTableName, CFG_LOCAL_DATA *pstLocal);
bool MIM_LIB_IsDevelopSysTbl(const char *szTableName, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_GetValidFlagLengthByClassInfo(const MIM_CLASS_INFO *pstInfo, uint32_t *puiLen);
uint32_t MIM_LIB_GetVisibleVRFromRecByClassInfo(const MIM_CLASS_INFO *pstInfo, const void *pRow, uint32_t *puiVsId, CFG_LOCAL_DATA *pstLocal);
const void *MIM_GetFidValAddrFromRecByFid(const MIM_TBL_INFO *pstTblInfo, const void *pRow, uint16_t usFid);
uint32_t CMF_InitDeployDamviewMap(uint32_t uiMasterDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_ProcessClassRelAction(MIM_REL_REQ *pstReq, uint32_t uiCid, const void *pstObjRec, uint8_t *pucHandled, CFG_LOCAL_DATA *pstLocal);
bool MIM_LIB_AtomIsValid(uint16_t usSessionId, const DEP_ATOM_CB *pstAtom);

// Atoms of applications
CMF_ATOM *CMF_GetValidInnerAtom(const DMS_MSG *pstMsg, uint16_t *pusIndex, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetClassId(const CMF_ATOM *pstAtom, uint32_t *puiCid, CFG_LOCAL_DATA *pstLocal);
bool CMF_IsValidInnerOperation(uint16_t usOpType);
uint32_t CMF_TranslateObjFromAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_TranslateObjFromDamAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_TranslateObjFromActionAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum, CFG_LOCAL_DATA *pstLocal);

// Master atoms and the model's cache
MIM_MASTER_ATOM *MIM_GetGlobalMasterAtom(void);
uint32_t MIM_MasterAtom_UpdateMim(MIM_MASTER_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_UpdateGlobalMasterAtom(MIM_MASTER_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_MasterAtom_Extract(MIM_MASTER_ATOM *pstAtom, uint64_t *pullPos, uint32_t uiLimit, void **ppData, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_MasterAtom_Restore(MIM_MASTER_ATOM *pstAtom, const void *pData, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
void MIM_MasterAtom_Clean(MIM_MASTER_ATOM *pstAtom);
void *MIM_ReadyMasterCache(CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_MasterCache_GetDomComplex(void *hCache, uint32_t uiCid, char *szName, uint32_t uiSize);
void MIM_MasterCache_MemoryFormat(void *pOutput, CMF_DBG_PRINT pfnPrint);
void MIM_MasterCache_Aging(CFG_LOCAL_DATA *pstLocal);
void MIM_ResetMasterCache(CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_RefreshMasterCacheForDimCfgWhiteList(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);

// Class white list
MIM_WHITE_LIST *MIM_ClassWhiteList_GetInstance(void);
MIM_WHITE_LIST *MIM_ClassWhiteList_Ready(void);
uint32_t MIM_ClassWhiteList_MakeReadyByCond(uint32_t uiCond, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal);
void MIM_ClassWhiteList_SetEnableState(MIM_WHITE_LIST *pstList, uint32_t uiEnable);
void MIM_ClassWhiteList_Destroy(void);
bool MIM_ClassWhiteList_IsWhite(const MIM_WHITE_LIST *pstList, uint32_t uiCid);
uint32_t MIM_ClassWhiteList_BuildActionInfoCode(const MIM_WHITE_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_ClassWhiteList_BuildEditInfoCode(const MIM_WHITE_LIST *pstList, CFG_LOCAL_DATA *pstLocal);

// Object indexes
uint32_t CMF_QueryIndexByName(uint32_t uiCdbId, uint32_t uiDbId, uint32_t uiVsId, const void *pValue, uint16_t usValueLen, void *pDst, uint16_t *pusIndex, uint16_t *pusDstLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_IndexCommit(uint16_t usSessionId, uint32_t uiRdbId, uint32_t uiCdbId, uint32_t uiRestoring, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_IndexDrop(uint16_t usSessionId, uint32_t uiRdbId, uint32_t uiCdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_IndexReleaseForCfg(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_IndexCorrect(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_IdxRestoreFromDB(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_IdxSlaveRestoreFromDB(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_IdxSaveToDB(uint32_t uiCdbId, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
void MIM_LIB_IdxDestruct(void);
uint32_t MIM_LIB_IdxMngSecClearByCid(uint32_t uiRdbId, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_ResetIndexInfoForTmpTbl(uint32_t uiRdbId, uint32_t uiCid, uint32_t uiLsId, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_DeleteBookTblByCdbId(uint32_t uiCdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_CreateIndexRefreshTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_CreateIndexBookExtractNext(uint16_t usSessionId, uint16_t *pusLen, void *pOut, uint64_t *pullIter, uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_CreateIndexMngExtractNext(uint16_t usSessionId, uint16_t *pusLen, void *pOut, uint64_t *pullIter, uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_BakRestoreIndexBookTbl(uint16_t usSessionId, uint16_t usCount, const void *pRecs, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_BakRestoreIndexMngTbl(uint16_t usSessionId, uint16_t usCount, const void *pRecs, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_InitVRIndex(uint16_t usSessionId, uint32_t uiVsId, uint32_t uiLsId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ClearAllVrIndexByOpCode(uint16_t usSessionId, uint32_t uiOpCode, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ClearCurrVrIndex(uint16_t usSessionId, uint32_t uiRootObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ClearVrForCreateAndDelete(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Result tables
uint32_t CMF_GetRsltTblRecNum(uint16_t usSessionId, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ClearCfgRsltSeqTab(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ClearLsCfgRsltSeqTab(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_RecreateRsltSeqTbl(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_RealGetRsltseqTblId(uint32_t uiVsId, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_CfgResultTable_GetDiffVRList(uint16_t usSessionId, uint32_t **ppuiVsId, uint32_t *puiNum, uint32_t *puiAddVs0, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_CfgResultTable_InitFromCheckPoints(uint16_t usSessionId, uint32_t uiVsId, uint32_t uiFirst, uint32_t uiLast, CFG_LOCAL_DATA *pstLocal);

// Checkpoint records
uint32_t MIM_LIB_CkpMng_CreateTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_CkpMng_GetTblId(uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_RealGetCkpinfoTblId(uint32_t uiVsId, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GenerateCkpinfo(const DEP_SESSION_PUBINFO *pstInfo, uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_InsertOneCkpinfoRec(uint32_t uiDbId, uint16_t usTblId, const MIM_CKP_INFO *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_CKP_AgingRecsByEndPoint(uint16_t usSessionId, uint32_t uiDbId, uint16_t usMngTblId, uint16_t usInfoTblId, uint32_t uiEndPoint, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_GetCkpNoFromVsConfigID(uint32_t uiVsId, uint32_t uiConfigId, uint32_t *puiCkpNo, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForDelVs(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForResetVs(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_Baktype_CkpMngInfoNext(void *pvData, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_Baktype_CkpMngInfoRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *pstLocal);
void CMF_Baktype_CkpMngInfoBakFree(void *pvData, CFG_LOCAL_DATA *pstLocal);

// Configuration points
uint32_t CMF_DBDiff_Init(uint32_t uiVsId, uint32_t uiParam, CFG_LOCAL_DATA *pstLocal);
void CMF_DBDiff_Destroy(uint32_t uiVsId);
uint32_t CMF_CreateConfigPoint(uint32_t uiCdbId, uint32_t uiRdbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_GetEntirety(uint32_t uiVsId, uint32_t uiArea, uint32_t *puiBase, uint32_t *puiLast, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_FastGetEntirety(uint32_t uiVsId, uint32_t *puiBase, uint32_t *puiLast, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_GetLastPoint(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_GetUserPointNumber(uint32_t uiVsId, uint32_t uiPoint, uint32_t *puiUserId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_UpdateBaseID(uint32_t uiVsId, uint32_t uiBaseId, const char *szReason, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_DeleteUnusedPoint(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_DeleteAll(uint32_t uiVsId, const char *szReason, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_GetNextFileByPoint(uint32_t uiPoint, char *szPath, uint32_t uiSize, uint32_t *puiNext, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_GetFullPath(const char *szName, char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_GetRealDataSize(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_UpdateSpaceLimit(uint32_t uiVsId, uint32_t uiMaxBytes, uint32_t uiMinFreeBytes, CFG_LOCAL_DATA *pstLocal);
bool CMF_DBDiff_IsSpaceLow(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
bool CMF_DBDiff_IsVersionMatch(uint32_t uiVsId, const void *pstDesc, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_MergeToCDB(uint32_t uiVsId, uint32_t uiRdbId, uint32_t uiCdbId, uint32_t uiFirst, uint32_t uiLast, uint32_t *puiCurStart, uint32_t *puiCur, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_RestoreAfterMergeFailed(uint32_t uiVsId, uint32_t uiRdbId, uint32_t uiCdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_DeleteRedundantFile(uint32_t uiVsId, uint32_t uiCurPoint, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_BeginQuery(uint32_t uiPoint, void *pHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_QueryNextRecord(void *pHandle, MIM_DIFF_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
void CMF_DBDiff_EndQuery(void *pHandle);
uint32_t MIM_DBDiffFile_UpdataFileExtraInfo(const void *pExtraSection, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_BackupExtractNext(void *pvData, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_RealBackupRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_FileExtraExtractNext(void *pvData, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_FileExtraRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *pstLocal);

// Difference databases
uint32_t CMF_DiffDB_InitForPreview(uint32_t uiTdbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DiffDB_InitForCheckPoint(uint32_t uiTdbId, uint16_t usSessionId, uint32_t uiSourceDbId, uint32_t uiTargetDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DiffDB_InitForSpecificSync(uint32_t uiTdbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_CreateIncrSyncSourceAndTargetDB(uint16_t usSessionId, uint32_t uiSourcePoint, uint32_t uiTargetPoint, uint32_t *puiSourceDbId, uint32_t *puiTargetDbId, CFG_LOCAL_DATA *pstLocal);
void CMF_DiffDBCache_Init(MIM_DIFFDB_CACHE **ppstSlot);
uint32_t CMF_DiffDBCache_Cache(MIM_DIFFDB_CACHE **ppstSlot, uint32_t uiTdbId, uint32_t uiSourcePoint, uint32_t uiTargetPoint, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DiffDBCache_ObtainTDB(MIM_DIFFDB_CACHE *pstCache, uint32_t uiSourcePoint, uint32_t uiTargetPoint, uint16_t usSessionId);
void CMF_DiffDBCache_Aging(MIM_DIFFDB_CACHE **ppstSlot, CFG_LOCAL_DATA *pstLocal);
void CMF_DiffDBCache_Destruct(MIM_DIFFDB_CACHE **ppstSlot, CFG_LOCAL_DATA *pstLocal);

// Candidate nodes
uint32_t MIM_UpdateCDBNode(const MIM_CDB_NODE *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_UpdateCDBNodeConfigID(uint16_t usSessionId, uint32_t uiConfigId, CFG_LOCAL_DATA *pstLocal);
void MIM_DeleteCDBNode(uint16_t usSessionId);
bool MIM_CheckCurrentCDBConflict(uint16_t usSessionId, uint32_t uiConfigId, CFG_LOCAL_DATA *pstLocal);

// Versions and verification codes
uint32_t MIM_InitLocVeriCodeTableRec(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_UpdateAllLocVeriCodeTableRec(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_UpdateAllLocCfgVeriCodeRec(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_InitCompVeriCodeTableRec(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_VerifyMimVersion(const char *szDbName, const char *szPath, uint32_t *puiResult, uint32_t uiCid);

// Byte order
uint32_t MIM_Byteorder_ReverseDimCfgClassRec(const MIM_CLASS_INFO *pstInfo, uint32_t uiNoFlags, uint32_t uiRsv, void *pRec, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_ByteOrder_ReverseSysIndexBookTableRec(void *pRec, uint32_t uiDir, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_ByteOrder_ReverseIndexMngTableRec(void *pRec, uint32_t uiDir, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_ReverseAppcfgiMsg(void *pMsg, uint32_t uiLen, uint32_t uiDir, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_ReverseRdbDescStruct(void *pDesc, uint32_t uiLen, uint32_t uiDir, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_BO_HA_ConfigPointReverse(uint32_t uiLen, void *pData, uint32_t uiDir, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_BO_HA_FileExtraReverse(uint32_t uiLen, void *pData, uint32_t uiDir, CFG_LOCAL_DATA *pstLocal);
void MIM_ReverseTerminalInfoStruct(void *pTerm, uint32_t uiDir);
void MIM_ReverseCfgSysTimeStruct(void *pTime);
void MIM_Byteorder_ReverseKelSystimeStruct(void *pTime);
uint32_t MIM_ByteOrder_ReverseRdbData(const char *szName, const char *szDir, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);

// Start-up performance, thread monitor
uint32_t MIM_StartupPerfInit(CFG_LOCAL_DATA *pstLocal);
void MIM_StartupPerfDeinit(void);
void MIM_BeginStartupPerfNode(uint32_t uiNode);
void MIM_EndStartupPerfNode(uint32_t uiNode);
void MIM_UpdateStartupPerfNode(uint32_t uiNode, uint32_t uiPoint, uint32_t uiStep);
uint32_t MIM_FormatStartupPerfNode(uint32_t uiNode, char *szOut, uint32_t uiSize);
uint32_t MIM_ThreadMonitorBegin(const MIM_THREAD_MONITOR *pstPara, uint32_t uiCid);
void MIM_ThreadMonitorEnd(uint32_t uiCid);

// Traces and displays
uint32_t MIM_LIB_InitPerfInfo(uint32_t uiCid);
void *MIM_GetInnerConfigPerfTraceTree(void);
MIM_INN_NODE *MIM_LIB_CreateInnAvlNodeByTransno(void *hTree, uint32_t uiTransNo);
void MIMLIB_VTRACE_OutCmfTransBeginFmt(const char *szLabel, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void MIMLIB_VTRACE_OutCmfTransEndFmt(uint16_t usSessionId, uint32_t uiTransNo);
void MIMLIB_VTRACE_OutQueryInfoFmt(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void MIMLIB_VTRACE_OutProcObjFmt(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
void MIMLIB_VTRACE_OutObjInfoFmt(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiNewObjId, uint32_t uiKind, uint32_t uiPara1, uint32_t uiPara2, CFG_LOCAL_DATA *pstLocal);
uint32_t MIMLIB_DBG_FormatDBDiffPoints(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_DBG_FormatDBInformation(void *pOutput, CMF_DBG_PRINT pfnPrint, CFG_LOCAL_DATA *pstLocal);
MIM_ID2NAME *MIM_LIB_GetId2NameCache(void);
void MIM_LIB_DBG_RegMimlibMassLogMng(void *hMassLog);
void MIM_LIB_DBG_MassLogFlushAll(void);
uint32_t MIM_LIB_MassLog_FmtMimLibErrTrace(const void *pstRec, char *szOut, uint32_t uiSize, uint32_t uiHeader);
uint32_t MIMLIB_CompareTable(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIMLIB_MutexLockForPersistRdb(void);
void PLT_MutexUnlockForPersistRdb(void);
uint32_t MIM_EDITDB_DeleteAtomOpTblBySpecField(uint32_t uiEditCdbId, uint32_t uiEditDbId, uint32_t uiKind, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
void MIM_MutiMap_Init(MIM_MUTI_MAP *pstMap);
uint32_t MIM_MutiMap_Insert(MIM_MUTI_MAP *pstMap, uint32_t uiCmd, const void *pstItem);
bool MIM_MutiMap_IsContainsInfoItem(const MIM_MUTI_MAP *pstMap, uint32_t uiCmd, const void *pstItem);
void MIM_MutiMap_DropAll(MIM_MUTI_MAP *pstMap);

} // extern "C"

#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include "platform/forward.h"

extern "C" {

struct QEB_SYSTIME { uint16_t usYear; uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond, ucWeek; uint32_t uiMillSec; };  /* 12 bytes; month 1-12, week 0 = Sunday; year 0 = never set */
struct CMF_DATETIME { uint16_t usYear; uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond, ucResv; };                     /* 8 bytes; records hold 7 or 8 of them */
struct CMF_TIME_STAMP { uint32_t uiSet; QEB_SYSTIME stTime; uint32_t uiMsHigh, uiMsLow; };
struct CFG_LOCAL_TIME { QEB_SYSTIME stTime; char cSign; uint8_t ucHours, ucMinutes; };
typedef void *KEL_MUTEX;                                              /* 0: none */
struct CMF_MEM_HANDLE_TABLE { uint32_t uiNum; void *ahMem[8]; };
struct QEB_HARD_INFO { uint16_t usChassisId, usBoardId; };
struct RPM_VER_INFO { char szVersion[256]; };
struct TFSI_DISK_INFO { uint32_t uiOwner, uiKind; char szName[32], szRoot[64]; };   /* usable kinds: 0, 1, 4 */
struct KEL_FILE_STAT { uint64_t ullSize; uint32_t uiMode; QEB_SYSTIME stGmt; };
struct KEL_VFS_FIND {
    void *pvScan; uint64_t ullSize; QEB_SYSTIME stGmt; uint32_t uiIsDir; char szName[256]; uint8_t aucResv[280];
};
struct KEL_AVL3_TREE { void *pvMap; };
struct KEL_AVL3_NODE { uint32_t uiResv; };
struct KEL_AVL3_INFO { int32_t (*pfnCompare)(const void *pvKeyA, const void *pvKeyB); uint32_t uiKeyOffset; };
struct DLL_NODE { DLL_NODE *pstNext, *pstPrev; };
struct DLL_LIST { DLL_NODE stHead; uint32_t uiCount, uiResv; void *pvResv; };
struct SLL_NODE { SLL_NODE *pstNext; };
struct SLL_LIST { SLL_NODE *pstHead, *pstTail; uint32_t uiCount; };
struct VEC_VECTOR { uint32_t uiActive, uiAlloc; void **ppvIndex; };
struct PUB_TREE_SNODE { PUB_TREE_SNODE *pstParent, *pstNext, *pstFirstSon, *pstLastSon; };
struct PUB_TREE_ITER { PUB_TREE_SNODE *pstRoot, *pstNext; };
struct UINT32_KEY_MAP { int32_t (*pfnCompare)(const void *, const void *); uint32_t uiPara; void *pvMap; };
struct HASH_TABLE;
typedef uint32_t (*PLT_FILE_OPER)(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *pstLocal);
enum PLT_FAIL : uint32_t { PLT_FAIL_ALLOC, PLT_FAIL_OPEN, PLT_FAIL_READ, PLT_FAIL_WRITE, PLT_FAIL_RENAME, PLT_FAIL_ZIP, PLT_FAIL_SEND, PLT_FAIL_CONNECT, PLT_FAIL_TIMER };
typedef int errno_t;
struct PLT_LOCAL_HEAD {
    void *pvMem; CMF_INFOCODE_MANAGER *pstInfoCode; void *pvMem2; uint32_t uiPdtRestorePolicy; uint8_t ucStartupSaveMode, aucRes[3];
};                                                                    /* 32 bytes */
extern uint32_t g_uiCmfMemPt, g_uiQebMemPt;


// How it works
uint64_t PLT_NowMs(void);
uint64_t PLT_WallMs(void);
void PLT_ClockManual(bool bOn);
void PLT_ClockMove(uint64_t ullMs);
int PLT_BoardOpen(const char *szFolder);
void PLT_BoardReboot(void);
void PLT_EnvSet(uint32_t uiId, uint32_t uiValue);
void PLT_PdtSet(uint32_t uiItem, const char *szValue);
void PLT_SysSet(const char *szSection, const char *szKey, const char *szValue);
int PLT_RealPath(const char *szPath, char *szOut, uint32_t uiSize);
void PLT_SetWallClock(const QEB_SYSTIME *);
void PLT_SetLoad(uint32_t uiBoardCpu, uint32_t uiProcCpu, uint32_t uiCores, uint32_t uiMemUsedKb, uint32_t uiMemTotalKb);
void PLT_SetDiskFree(uint32_t uiKb);
void PLT_SetSelinux(bool bOn);
void PLT_SetEfficientSaveProc(void *pvFunc);
void PLT_SetSumDom(uint32_t uiClassId, const void *pvRecord, uint32_t uiLen);
void PLT_FireDeadloop(void);
void PLT_DebugCopy(const char *szText);
void PLT_FailNext(PLT_FAIL enWhat, uint32_t uiNth);
bool PLT_MustFail(PLT_FAIL enWhat);

// Memory
void *QEB_Malloc_F(uint32_t uiMemPt, uint32_t uiSize, const char *szFile, uint32_t uiLine);
void QEB_Free_F(void *pvBlock, const char *szFile, uint32_t uiLine);
void *CMF_MallocInit(void *hMem, uint32_t uiSize, const char *szFile, uint32_t uiLine);
void *CMF_NewMallocInit(uint32_t uiMemPt, void *hMem, uint32_t uiSize, const char *szFile, uint32_t uiLine);
void *PubMalloc(uint32_t uiMemId, uint32_t uiSize, const char *szFile, uint32_t uiLine);
void PubFree(void *pvBlock, const char *szFile, uint32_t uiLine);
uint32_t CMF_MemHandleTableInit(CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t uiNum, uint32_t uiCid);
void *CMF_MemHandleTableGet(const CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t uiModule);
uint32_t CMF_MemHandleTableDestroy(CMF_MEM_HANDLE_TABLE *pstTbl, uint32_t uiNum);

// Time
uint32_t QEB_SystimeGet(QEB_SYSTIME *pstTime);
uint32_t KEL_SystimeGet(QEB_SYSTIME *pstTime);
uint32_t QEB_Local_SystimeGet(QEB_SYSTIME *pstTime);
uint32_t QEB_GMT_SystimeGet(QEB_SYSTIME *pstTime);
uint32_t QEB_Gmt2LocalTime(const QEB_SYSTIME *pstGmt, QEB_SYSTIME *pstLocal);
uint32_t KEL_TzGmt2LocalTime(const QEB_SYSTIME *pstGmt, QEB_SYSTIME *pstLocal);
void CMF_GetCurrentTime(CMF_DATETIME *pstTime);
uint32_t CMF_SystimeToDateFormat(const QEB_SYSTIME *pstTime, char *szOut, uint32_t uiSize);
uint32_t QEB_TzNameGet(char *szName, uint32_t uiSize);
uint32_t QEB_DstNameGet(char *szName, uint32_t uiSize);
uint64_t KEL_MillSecNow(void);
uint32_t KEL_SystimeMsSince1970(const QEB_SYSTIME *pstTime, uint64_t *pullMs);
uint32_t KEL_SystimeAddSafe(QEB_SYSTIME *pstTime, uint32_t uiMs);
uint32_t KEL_SystimeDecSafe(QEB_SYSTIME *pstTime, uint32_t uiMs);
uint32_t KEL_SystimeCompareSafe(const QEB_SYSTIME *pstA, const QEB_SYSTIME *pstB);
void CMF_TimeStampSet(CMF_TIME_STAMP *pstStamp);
int32_t CMF_TimeStampCompare(const CMF_TIME_STAMP *pstA, const CMF_TIME_STAMP *pstB);
uint32_t QEB_GetUptimeSec(uint32_t *puiSec, uint32_t *puiMs);
uint32_t KEL_TickGet(uint32_t *puiHigh, uint32_t *puiLow);
uint32_t QEB_GetCpuTickElapse2Ms(void);
void QEB_GetCpuTick(uint32_t *puiHigh, uint32_t *puiLow);
void QEB_StartupTimeStampGet(uint64_t *pullStamp);
void QEB_StartupTimeAdd(uint32_t uiKind, const char *szText, uint64_t ullStamp);
void QEB_StartupStampGetTime(uint64_t *pullStamp);
void QEB_StartupStampAdd(uint32_t uiKind, uint32_t uiFlag, const char *szText, uint64_t ullStamp);

// Environment, product and board
uint32_t QEB_GetEnvValue(uint32_t uiId, uint32_t *puiValue);
uint32_t QEB_GetInfoFromPdt(uint32_t uiItem, char *szValue, uint32_t uiSize);
uint32_t QEB_SetInfoToPdt(uint32_t uiItem, const char *szValue);
uint32_t QEB_GetCommonRootPath(char *szPath, uint32_t uiSize);
uint32_t QEB_GetSysWorkPath(char *szPath, uint32_t uiSize);
uint32_t QEB_GetProcessCurrentPath(char *szPath, uint32_t uiSize);
uint32_t QEB_GetHard_Info(QEB_HARD_INFO *pstInfo);
uint32_t QEB_GetStartupType(uint32_t *puiType);
uint32_t CMF_IsSmallSysStartUp(void);
uint8_t CMF_YosAdaptCkpSavePolicy(uint8_t ucPolicy);
uint32_t CMF_GetProductFullNameFromSpecialFile(char *szName, uint32_t uiSize);
uint32_t QEB_HandleDBStartFailed(const char *szPath);
uint32_t QEB_RebootOS(uint32_t uiReason, const CMF_DATETIME *pstTime);
uint32_t QEB_RegDeadloopInfoHook(uint32_t uiCid, uint32_t (*pfnHook)(void));
void QEB_Assert(const char *szText, const char *szFile, uint32_t uiLine);
void QEB_syslog(uint32_t uiLevel, const char *szFormat, ...);
uint32_t QEB_MaintainLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...);
uint32_t CMF_Dup2File(const char *szPath);
void *CMF_GetEfficientSaveProcFunc(uint32_t uiKind);
uint32_t SMP_LoadUserDefDataResFile(const char *szPath, uint32_t uiCid, uint32_t uiLanguage);
uint32_t CMF_GetOsNodeShowNameByID(uint32_t uiDbId, uint32_t uiOsNodeId, char *szName, uint32_t uiSize);
bool DMF_IsCfgTransMode(void);
int32_t bsp_open(const char *szDevice);
int32_t bsp_control(int32_t iFd, uint32_t uiCmd, void *pvBuf);
int32_t bsp_close(int32_t iFd);

// Processor and memory load
uint32_t QEB_CpupUseRateGet(void);
uint32_t QEB_CpupProcUseRateGet(void);
uint32_t QEB_ChangeToSmoothCpu(uint32_t uiRate);
uint32_t KEL_CpupCoreNumGet(void);
uint32_t QEB_GetSlotMemUse(uint32_t *puiUsedKb, uint32_t *puiTotalKb);
uint32_t RTF_CompInstCpuUseRateQuery(uint32_t uiCid, uint32_t *puiRate);

// Tasks, mutexes, libraries, numbers
uint32_t KEL_TaskCreate(const char *szName, uint32_t *puiTaskId, void (*pfnEntry)(void *), uint32_t uiPara1, uint32_t uiPara2, uint32_t uiPara3, const uint64_t aullArg[4]);
uint32_t KEL_TaskIdGet(const char *szName);
void KEL_TaskDelay(uint32_t uiMs);
uint32_t KEL_MutexInit(KEL_MUTEX *phMutex);
uint32_t KEL_MutexLock(KEL_MUTEX hMutex);
uint32_t KEL_MutexDestroy(KEL_MUTEX *phMutex);
uint32_t PLT_MutexUnlock(KEL_MUTEX hMutex);
void *KEL_DlOpen(const char *szFile, uint32_t uiMode);
const char *KEL_DlError(void);
void *PLT_DlSym(void *hLib, const char *szName);
uint32_t PLT_DlClose(void *hLib);
uint32_t KEL_HandleInitializeByCid(uint32_t uiCid, uint32_t *puiHandle);
uint32_t KEL_HandleFinalize(uint32_t uiHandle);
uint32_t KEL_ErrorNoGet(void);
uint32_t CMF_CRYPTRandom(uint32_t uiMax);
uint32_t KEL_StrToUint32(const char *szText, uint32_t *puiValue);
uint32_t SMP_StrToUint32(const char *szText, uint32_t *puiValue);
uint32_t SMP_atoulx(const char *szText, uint32_t *puiValue);
bool SMP_IsDigit(char cChar);
int32_t KEL_StrNCmp(const char *szA, const char *szB, uint32_t uiLen);
int32_t SMP_CompareUint32(const void *pvA, const void *pvB);

// Opening, reading and writing files
int32_t CMF_FOpen(const char *szPath, uint32_t uiCode, void *hMem, uint32_t uiMode);
int32_t KEL_VFS_Open(const char *szPath, uint32_t uiCode, uint32_t uiMode);
int32_t CMF_KEL_VFS_Create(const char *szPath, uint32_t uiCode);
int32_t KEL_VFS_Read(int32_t iFd, void *pvBuf, uint32_t uiLen);
int32_t KEL_VFS_Write(int32_t iFd, const void *pvBuf, uint32_t uiLen);
int32_t CMF_FWriteBuf(int32_t iFd, const void *pvBuf, uint32_t uiLen);
uint32_t KEL_VFS_Close(int32_t iFd);
uint32_t CMF_FClose(int32_t iFd);
FILE *CMF_VFS_FOpen(const char *szPath, const char *szMode);
uint32_t CMF_VFS_FClose(FILE *pFile);
int32_t KEL_VFS_FRead(FILE *pFile, void *pvBuf, uint32_t uiLen);
int32_t CMF_VFS_FWrite(FILE *pFile, const void *pvBuf, uint32_t uiLen);
uint32_t KEL_VFS_FSeek(FILE *pFile, int64_t llOffset, int32_t iWhence);
uint32_t CMF_GetLine(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd);
uint32_t CMF_GetLineExtend(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd);

// Looking at files
bool KEL_VFS_IsFileExist(const char *szPath);
bool KEL_VFS_IsDirExist(const char *szPath);
bool CMF_KEL_VFS_IsDirExist(const char *szPath);
int32_t KEL_VFS_FileLength(const char *szPath);
int32_t CMF_FSize(const char *szPath);
uint32_t KEL_VFS_Stat(const char *szPath, KEL_FILE_STAT *pstStat);
uint32_t KEL_VFS_FindFirst(const char *szPattern, KEL_VFS_FIND *pstFind);
uint32_t KEL_VFS_FindNext(KEL_VFS_FIND *pstFind);
uint32_t KEL_VFS_FindClose(KEL_VFS_FIND *pstFind);
bool KEL_VFS_IsSubdir(const KEL_VFS_FIND *pstFind);
uint32_t KEL_VFS_Dir(const char *szDir, char *szText, uint32_t uiSize);
uint32_t CMF_GetFirstFile(const char *szDir, char *szPath, uint32_t uiSize);
const char *CMF_GetFileNameFromPath(const char *szPath);
uint32_t CMF_GetDirPathFromFullPath(const char *szPath, char *szDir);
uint32_t CMF_GetDirPathFromFullPath_Safe(const char *szPath, char *szDir, uint32_t uiSize);
bool RPMFS_IsFileProtected(const char *szPath);
uint32_t CMF_GetSpecStrFromConfigFile(const char *szFile, const char *szPrefix, char *szValue, uint32_t uiSize);

// Copying, deleting, folders
uint32_t CMF_CopyFile(const char *szSrc, const char *szDst);
uint32_t CMF_CopyFileWithFSync(const char *szSrc, const char *szDst);
uint32_t CMF_CopyFiles(const char *szPattern, const char *szDir);
uint32_t CMF_MergeFile(const char *szSrc, const char *szDst);
uint32_t KEL_Rename(const char *szOld, const char *szNew);
uint32_t KEL_DeleteFile(const char *szPath);
uint32_t KEL_VFS_DeleteFile(const char *szPath);
uint32_t CMF_VFS_DeleteFile(const char *szPath);
uint32_t CMF_DeleteFile(const char *szPattern);
uint32_t CMF_DeleteFileWithSize(const char *szPattern, uint32_t uiSize);
uint32_t CMF_DeleteDir(const char *szDir);
uint32_t CMF_DeleteDir_Safe(const char *szDir);
uint32_t KEL_VFS_DeleteDirEx(const char *szDir);
uint32_t KEL_CreateDir(const char *szDir);
uint32_t CMF_KEL_VFS_CreateDir(const char *szDir, uint32_t uiMode);
int32_t P_QEB_Mkdir(const char *szDir, uint32_t uiMode, uint32_t uiFlag);
uint32_t P_QEB_Chown2QEB(const char *szPath, uint32_t uiFlag);
uint32_t KEL_VFS_SetFileModeEx(const char *szPath, uint32_t uiMode);
uint32_t CMF_ProtectFile(const char *szPath);
uint32_t CMF_UndoProtectFile(const char *szPath);

// Temporary folders
uint32_t CMF_GetTmpDirByBoard(char *szDir, uint32_t uiSize);
uint32_t CMF_GetTimestampDir(char *szDir, uint32_t uiSize);
uint32_t CMF_GetUnZipTmpDir(char *szDir, uint32_t uiSize);
uint32_t CMF_GetRollbackTimestampDir(char *szDir, uint32_t uiSize);

// Disks
bool CMF_IsDiskLow(const char *szPath, uint64_t ullBytes, void *hMem);
int32_t P_QEB_DiskUsage(const char *szDir, uint32_t *puiTotalKb, uint32_t *puiFreeKb, uint32_t uiFlag);
uint32_t TFSI_GetAllDiskInfo(TFSI_DISK_INFO **ppstDisk, uint32_t *puiNum);
uint32_t TFSI_GetDefaultPath(char *szPath, uint32_t uiSize);
uint32_t TFSI_TransAbsPath2CfcardPath(const char *szAbs, char *szOut, uint32_t uiSize);
uint32_t TFSI_FormatCfcardPath(const char *szPath, char *szOut, uint32_t uiSize);

// Zip archives and file CRCs
uint32_t KEL_Zip(const char *szSrc, const char *szZip, uint32_t uiPara1, uint32_t uiPara2);
uint32_t KEL_VFS_Zip(const char *szSrc, const char *szZip);
uint32_t CMF_Zip(const char *szSrc, const char *szZip);
uint32_t KEL_ZipSetComment(const char *szSrc, const char *szZip, uint32_t uiPara1, uint32_t uiPara2, uint32_t uiCommentLen, const char *szComment);
uint32_t KEL_ZipGetComment(const char *szZip, char *szComment, uint32_t *puiLen);
uint32_t KEL_Unzip(const char *szZip, const char *szDir, uint32_t uiPara);
uint32_t KEL_VFS_Unzip(const char *szZip, const char *szDir);
uint32_t KEL_ZipInterruptUncompressInitEx(const char *szZip, const char *szDir, uint32_t uiMaxBytes, void **ppvHandle, uint32_t *puiCode);
uint32_t KEL_ZipInterruptUncompress(void *pvHandle, uint32_t *puiCode);
uint32_t KEL_ZipInterruptUncompressDestroy(void *pvHandle, uint32_t *puiCode);
uint32_t CMF_GetZipFileNameInZip(const char *szZip, char *szName, uint32_t uiSize);
uint32_t ZIP_GetUncompressSize(const char *szZip, uint64_t *pullSize);
bool CMF_IsZipFile(const char *szPath);
uint32_t KEL_ZIP_GetFileType(const char *szPath, uint32_t *puiType);
uint32_t SMP_GetZipCbSize(void);
uint32_t SMP_UnZipStart(void *pvCb, const char *szZip);
uint32_t KEL_UnzipFileOpen(void *pvCb, const char *szZip, const char *szMember);
uint8_t SMP_GetCharFromZip(void *pvCb);
void SMP_UnZipEnd(void *pvCb);
uint32_t KEL_MakeCrc32bit(const void *pvData, uint32_t uiLen, uint32_t uiCrc);
uint32_t CMF_CalculateFileCRCCode(const char *szPath, uint32_t *puiCrc);
uint32_t CMF_GetZipCfgFileCRC(const char *szZip, uint32_t *puiCrc);
uint32_t CMF_JudgeZipCRCMatch(const char *szZip, uint32_t *puiMatch);
uint32_t CMF_JudgeCfgFileCRCMatch(uint32_t uiInner, const char *szPath, uint32_t *puiMatch, uint32_t *puiFlag);

// Upgrade and location
bool RPM_IsOnIssuStat(void);
bool RPM_IsStartupSuccess(void);
uint32_t RPM_GetUpgradeFlag(uint32_t *puiFlag);
uint32_t RPM_GetLastRpgVersion(char *szVersion, uint32_t uiSize);
uint32_t RPM_GetCurVersionStr(uint32_t uiSize, char *szVersion);
uint32_t RPM_GetCurVerInfo(RPM_VER_INFO *pstInfo);
const char *RPM_GetQebVersion(void);
uint32_t RPM_GetRetCode(const DMS_MSG *pstMsg);
uint32_t LOC_GetLocationID(void);
uint32_t LOC_GetScriptClassID(void);
uint32_t LOC_GetSumDom(uint32_t uiClassId, void *pvRecord, uint32_t uiLen);

__attribute__((weak)) uint32_t QEB_IsNps(void);
__attribute__((weak)) uint32_t QEB_GetCurrentVnfcId(void);
__attribute__((weak)) uint32_t QEB_GetCurrentVnfcType(void);
__attribute__((weak)) uint32_t QEB_GetConfigRestorePolicy(const char *szPdtPrivInfo, uint32_t *puiPolicy);
__attribute__((weak)) uint32_t QEB_GetCfgRestoreMode(uint32_t *puiMode);
__attribute__((weak)) uint32_t QEB_PrepareDefaultCfg(const char *szPath, uint32_t uiFlag);
__attribute__((weak)) uint32_t QEB_IsRebootOnDBResoreError(const char *szFailed, char *szNewPath, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
__attribute__((weak)) uint32_t QEB_IsSystemRestoreFromBackupFile(void);
__attribute__((weak)) uint32_t QEB_BackupPathIsIgnoreError(const char *szPath);
__attribute__((weak)) uint32_t QEB_PdtGetInfo(uint32_t uiItem, char *szValue, uint32_t *puiLen);
__attribute__((weak)) uint32_t QEB_PdtDoAction(uint32_t uiKind, const char *szText, uint32_t uiLen);
__attribute__((weak)) uint32_t QEB_GetPdtSysInfoByVsLs(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiItem, char *szValue, uint32_t uiSize);
__attribute__((weak)) uint32_t QEB_GetUVPath(char *szPath, uint32_t uiSize);
__attribute__((weak)) uint32_t PDT_GetLockSaveCfgFlag(void);

// Containers
void *KEL_AVL3_Insert_Or_Find(KEL_AVL3_TREE *pstTree, void *pvNode, const KEL_AVL3_INFO *pstInfo);
void *KEL_AVL3_Find(const KEL_AVL3_TREE *pstTree, const void *pvKey, const KEL_AVL3_INFO *pstInfo);
void *KEL_AVL3_First(const KEL_AVL3_TREE *pstTree, const KEL_AVL3_INFO *pstInfo);
void *KEL_AVL3_Next(const KEL_AVL3_TREE *pstTree, const void *pvNode, const KEL_AVL3_INFO *pstInfo);
void KEL_AVL3_Delete(KEL_AVL3_TREE *pstTree, void *pvNode, const KEL_AVL3_INFO *pstInfo);
HASH_TABLE *HASH_CreateNew(uint32_t uiBuckets, uint32_t uiDataSize, uint32_t (*pfnHash)(const void *), bool (*pfnMatch)(const void *, const void *));
void HASH_DeleteHash(HASH_TABLE *pstTbl);
void *HASH_NewData(HASH_TABLE *pstTbl);
void HASH_FreeData(HASH_TABLE *pstTbl, void *pvData);
uint32_t HASH_AddNode(HASH_TABLE *pstTbl, void *pvData);
void *HASH_FindElmtFromFirst(HASH_TABLE *pstTbl, const void *pvKey);
uint32_t HASH_RemoveElmtByKey(HASH_TABLE *pstTbl, const void *pvKey);
void *HASH_GetFirstElmt(HASH_TABLE *pstTbl);
void *HASH_GetNextElmt(HASH_TABLE *pstTbl, const void *pvData);
void HASH_Walk(HASH_TABLE *pstTbl, uint32_t (*pfn)(void *pvData, void *pvArg), void *pvArg);
VEC_VECTOR *VEC_VectorInit_F(uint32_t uiSize, const char *szFile, uint32_t uiLine);
void VEC_VectorFree_F(VEC_VECTOR *pstVec, const char *szFile, uint32_t uiLine);
uint32_t VEC_VectorSet(VEC_VECTOR *pstVec, void *pvElem);
uint32_t VEC_VectorSetNoDel(VEC_VECTOR *pstVec, void *pvElem);
void VEC_VectorUnset(VEC_VECTOR *pstVec, uint32_t uiIndex);
void *VEC_VectorGetUnset(VEC_VECTOR *pstVec, uint32_t uiIndex);
void DLL_FreeAll(DLL_LIST *pstList, void (*pfnFree)(DLL_NODE *));
void PLT_ListInit(DLL_LIST *pstList);
void PLT_ListAddTail(DLL_LIST *pstList, DLL_NODE *pstNode);
void PLT_ListAddHead(DLL_LIST *pstList, DLL_NODE *pstNode);
void PLT_ListInsertAfter(DLL_LIST *pstList, DLL_NODE *pstPlace, DLL_NODE *pstNode);
void PLT_ListRemove(DLL_LIST *pstList, DLL_NODE *pstNode);
DLL_NODE *PLT_ListFirst(const DLL_LIST *pstList);
DLL_NODE *PLT_ListLast(const DLL_LIST *pstList);
DLL_NODE *PLT_ListNext(const DLL_LIST *pstList, const DLL_NODE *pstNode);
DLL_NODE *PLT_ListPrev(const DLL_LIST *pstList, const DLL_NODE *pstNode);
void SLL_Insert_In_Middle(SLL_LIST *pstList, SLL_NODE *pstAfter, SLL_NODE *pstNode);
void SLL_Delete(SLL_LIST *pstList, SLL_NODE *pstPrev, SLL_NODE *pstNode);
void PubTreeIterateDepthInit(PUB_TREE_ITER *pstIter, PUB_TREE_SNODE *pstRoot);
PUB_TREE_SNODE *PubTreeSNodeIterateDepthStep(PUB_TREE_ITER *pstIter);
void PubTreeIteratePreOrderInit(PUB_TREE_ITER *pstIter, PUB_TREE_SNODE *pstRoot);
PUB_TREE_SNODE *PubTreeSNodeIteratePreOrderStep(PUB_TREE_ITER *pstIter);
void Uint32KeyPtrValue_UnInit(UINT32_KEY_MAP *pstMap);
uint32_t PLT_KeyMapSet(UINT32_KEY_MAP *pstMap, uint32_t uiKey, void *pvValue);
void *PLT_KeyMapGet(const UINT32_KEY_MAP *pstMap, uint32_t uiKey);

// Bounds-checked C functions
errno_t memcpy_s(void *pvDst, size_t ulDstMax, const void *pvSrc, size_t ulCount);
errno_t memset_s(void *pvDst, size_t ulDstMax, int iChar, size_t ulCount);
errno_t strcpy_s(char *szDst, size_t ulDstMax, const char *szSrc);
errno_t strcat_s(char *szDst, size_t ulDstMax, const char *szSrc);
errno_t strncpy_s(char *szDst, size_t ulDstMax, const char *szSrc, size_t ulCount);
errno_t strncat_s(char *szDst, size_t ulDstMax, const char *szSrc, size_t ulCount);
int sprintf_s(char *szDst, size_t ulDstMax, const char *szFormat, ...);
int snprintf_s(char *szDst, size_t ulDstMax, size_t ulCount, const char *szFormat, ...);
int snprintf_truncated_s(char *szDst, size_t ulDstMax, const char *szFormat, ...);

#define PLT_STARTUP_SECTION "startup information"

// Shared `CFG_` helpers of files, paths and time (added)
uint32_t CFG_GetAbsolutPathName(const char *szRel, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAbsolutPathNameInRunning(char *szOut, const char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RectifyNamePath(const char *szPath, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeStartupFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBakStartupFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeStartupRelFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupFileRelPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupFileFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsHomeDirGet(const char *szVsName, const TFSI_DISK_INFO *pstDisk, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSysBackupPath(const char *szPath, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBakDataPath(char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetWorkDataPath(char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetVsBakHomeFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsVsBakHomeFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsVsBakHomeFullPathByMode(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeQebcfgAllPath(const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBakQebcfgAllPath(const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetInnerCfgFileNamePath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBakInnerCfgFileNamePath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetRelDBFileFullPathName(char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBakRelDbPath(char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAvailableRelDbName(char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBaseDBFullPath(char *szOut, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupDefaultCfgPath(char *szOut, uint32_t uiSize, uint32_t uiArea, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetMiniSystemCfgPath(char *szOut, uint32_t uiSize, uint32_t uiArea, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTranslateFileFullPath(const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeStartupFileDirReady(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearStartupFileDir(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsFileExist(const char *szPath, uint32_t *puiExist, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDatFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCfgFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsZipFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDbFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsConfFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCkpFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDatStartupFileValid(const char *szPath, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsFileNameMatchPostfix(const char *szName, const char *szPostfix, uint32_t uiLen, uint32_t uiMode);
bool CFG_IsMatchConfigFilePostfix(const char *szName, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSameFile(const char *szA, const char *szB, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyFile(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MoveFile(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MvOrCopyFileRobust(const char *szSrc, const char *szDst, uint32_t uiOver, PLT_FILE_OPER pfnOper, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProtectFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UndoProtectFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CalculateFileCRCCode(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CalculateFileCRC(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CalculateFileCRCCodeWithoutComment(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgFileFromZipFile(const char *szZip, char *szDir, char *szFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SynStartup2PeerHome(uint32_t uiLsId, uint32_t uiVsId, const char *szSrc, const char *szDst, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SynQebcfg2PeerHome(uint32_t uiMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLine(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd, uint32_t uiCheck, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTxtContext(FILE *pFile, char *szText, uint32_t uiMaxLines, uint32_t *puiSize, uint32_t *puiEnd, uint32_t uiCheck, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetValueFromProfile(const char *szPath, const char *szSection, const char *szKey, char *szOut, uint32_t uiSize);
uint32_t CFG_DoGetValueFromProfile(const char *szPath, const char *szSection, const char *szKey, char *szOut, uint32_t uiSize);
uint32_t CFG_GetAllValueFromProfile(const char *szPath, const char *szSection, char *szOut);
uint32_t CFG_WriteProfileString(const char *szPath, const char *szSection, const char *szKey, const char *szValue);
uint32_t CFG_NewProfileKey(const char *szPath, const char *szSection, const char *szKey, const char *szValue);
uint32_t CFG_DeleteProfileKey(const char *szPath, const char *szSection);
uint32_t CFG_DeleteSectionFrame(const char *szIn, char *szOut, uint32_t uiSize);
uint32_t CFG_FilterSpace(const char *szIn, char *szOut, uint32_t uiSize);
uint32_t CFG_AddQuotes(const char *szIn, char *szOut, uint32_t uiSize);
bool CFG_IsDigitString(const char *szText);
uint32_t CFG_GetStartupFileFromProfile(char *szName, uint32_t uiItem, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetStartupFileToProfile(const char *szName, uint32_t uiItem, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupFile(uint32_t uiLsId, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCurrStartupFile(uint32_t uiLsId, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetNextStartupFile(uint32_t uiLsId, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrStartupFile(uint32_t uiLsId, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NextStartUpFile_GetFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetVsNextStartupFile(uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetStartupFileCrcToProfile(uint32_t uiVsId, const char *szCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCurrStartupMode(char *szMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupMode(char *szMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNowStartupMode(char *szMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrStartupMode(const char *szMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetNextStartupMode(const char *szMode, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNextStartupMiniSystemMode(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNextStartupCfgMode(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCurrStartupCfgMode(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetStartupToProduct(const char *szName, uint32_t uiItem, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsSelinuxEnabled(void);
int32_t CFG_Getfilecon(const char *szPath, char **pszContext, CFG_LOCAL_DATA *pstLocal);
int32_t CFG_Setfilecon(const char *szPath, const char *szContext, CFG_LOCAL_DATA *pstLocal);
void CFG_FreeCon(char *szContext);
int32_t CFG_SelinuxRestorecon(const char *szPath, uint32_t uiFlags, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FormatSystime(const QEB_SYSTIME *pstTime, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTimeStr(const CMF_DATETIME *pstTime, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SysTimeCalSec(const QEB_SYSTIME *pstA, const QEB_SYSTIME *pstB, uint32_t *puiSec);
uint32_t CFG_GetLocalTimeNow(CFG_LOCAL_TIME *pstTime);

} // extern "C"

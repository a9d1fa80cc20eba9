#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include "platform/forward.h"
#include "platform/system/system.h"
#include "platform/log/log.h"
#include "platform/depository/depository.h"

extern "C" {

struct CFG_LOC_STATUS_REC { uint32_t uiLocId, uiLsId, uiVsId, uiStatus; };   /* 16, "LocStatusTBL"; status 0 not ready, 1 ready. uiLsId is the second u32 (9.146) */
struct CFG_APP_STATUS_REC {                                                                     /* 52, "AppStatusTBL" */
    uint32_t hPid;             /*  0  equals the leader value of CFG_GetParallelLeaderByCompType (9.145) */
    uint32_t hCid;             /*  4 */
    uint32_t uiCompType;       /*  8  205, 207 */
    uint32_t uiLsId, uiVsId;   /* 12 */
    uint32_t uiLocId;          /* 20 */
    uint32_t uiCompStatus;     /* 24  0 ready; the "local side not OK" flag of 3.123 */
    uint32_t uiCompRelStatus;  /* 28  the "remote side not OK" flag */
    uint32_t uiHaRole;         /* 32  0 active, 1 standby */
    uint32_t auiSpare[4];
};
struct CFG_VR_MIRROR_REC { uint32_t uiVsId; char acName[32]; uint32_t uiMode, uiLsId, uiState; };       /* 48 */
#pragma pack(push, 1)
struct CFG_LOC_VERI_REC { uint32_t uiLocId; uint64_t ullCode; };                                        /* 12, table 1281 */
struct CFG_EXTRA_INFO { uint32_t uiVsId; QEB_SYSTIME stChange; char acChangeUser[256]; QEB_SYSTIME stSave; char acSaveUser[256]; };  /* 540 */

struct CFG_PKT_HANDLE { uint32_t uiVsId, uiHandle, uiState, uiNeedDebugging, uiTimeOut; };              /* 20, class 0x0D380505 */
struct CFG_PKT_FILTER { uint16_t usSessionId; uint8_t ucType5, ucType6, ucType4, ucType2, ucType3, ucType1, ucDir1, ucDir2; };  /* 10, class 0x0D380508 */
struct CFG_PKT_OUTCTRL { uint32_t uiHandle; uint8_t ucTerminalType, ucFileType, ucSpare, ucOutlive; uint32_t uiSessionId; char acOutputFile[128]; };  /* 140, class 0x0D380506 (ours) */
#pragma pack(pop)


// How it works
bool PLT_DbFits(const char *szStartup, const char *szDb);
void PLT_SetLocStatus(const CFG_LOC_STATUS_REC *pstRec);
void PLT_SetAppStatus(const CFG_APP_STATUS_REC *pstRec);
uint32_t PLT_MakeDat(const char *szDir, const char *szDat, uint32_t uiBasePoint, uint32_t uiVerifyCode);

// Sessions and users
bool CFG_IsSysResvSession(const CFG_SESSION_CB *pstSession);
bool CFG_IsSysTempSession(const CFG_SESSION_CB *pstSession);
bool CFG_IsSysSession(const CFG_SESSION_CB *pstSession);
bool CFG_IsUserSession(const CFG_SESSION_CB *pstSession);
bool CFG_IsSysSessionByID(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsInnerConfigSessionTypeByID(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetUsrCfgChgFlag(uint16_t usSessionId, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSysUserName(const char *szUser);

// Locations, applications, agents
uint32_t CFG_CreateLocStatusTbl(uint32_t uiDepDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateAppStatusTbl(uint32_t uiDepDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLocStatusRecByLocId(uint32_t uiDepDbId, uint32_t uiLocId, CFG_LOC_STATUS_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAndInsertLocStatusRecByLocId(uint32_t uiDepDbId, uint32_t uiLocId, CFG_LOC_STATUS_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppStatusRecByCid(uint32_t uiDepDbId, uint32_t uiCid, CFG_APP_STATUS_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppStatusRecByCType(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t *puiNum, CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppStatusRecByCTypeState(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t uiCompStatus, uint32_t *puiNum, CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppStatusRecByCTypeHaRole(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t uiHaRole, uint32_t *puiNum, CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetOsNodeByLoc(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiLocId, uint32_t *puiOsNode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCurrentSlotName(char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFGI_GetLocCfgVeriCodeRec(uint32_t uiRdbId, uint32_t uiLocId, CFG_LOC_VERI_REC *pstRec);
uint32_t CFG_GetCompNameByTypeExt(uint32_t uiCompType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateAppByteOrderTbl(CFG_LOCAL_DATA *pstLocal);
void CFG_DropAppByteOrderTbl(CFG_LOCAL_DATA *pstLocal);
int32_t CFG_CompareUint32(const void *pvA, const void *pvB);

// Databases: others
uint32_t CFG_GetAllVrRecByModeFromMirrorTbl(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsMode, uint32_t *puiNum, CFG_VR_MIRROR_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
bool CFG_MsVerify_IsBlackTable(uint16_t usTblId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsPassWordTypeByCid(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsPassWordTypeByCidFid(uint32_t uiDbKind, uint32_t uiClassId, uint32_t uiFieldPos, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDBDesFromDBFilePath(const char *szPath, void **ppvDesc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDBPrivInfoOfRelDB(const char *szPath, const char *szDbName, uint8_t *pucDesc);
void MIB_LIB_DebugRsltseq(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
void MIB_LIB_DBG_InsertMimRsltRec(const void *pvRec, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);

// Configuration points, and "is the configuration the same?"
uint32_t CFG_DeleteLastConfigPoint(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
bool CFG_VsConfigIsSame2ConfigPoint(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiLastPoint, CFG_LOCAL_DATA *pstLocal);
bool CFG_VsConfigIsSame2NextStartup(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_GetMngIncreFileCrc(char *szName, uint32_t *puiLen, uint32_t *puiCrc);
uint32_t CFG_MsVerify_GetIncrementInfo(uint32_t uiFirstPoint, uint32_t *puiLastPoint, uint32_t *puiLen, char *szName);
uint32_t CFG_MsVerify_GetIncreFileCrc(uint32_t uiFirstPoint, uint32_t uiLastPoint, char *szName, uint32_t *puiLen, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
void CFG_LogRestoreDiffPointFail(const char *szTmpPath, CFG_LOCAL_DATA *pstLocal, uint32_t uiRet);

// Startup files: unpacking and reading
uint32_t CFG_PrepareDatFileRestore(const char *szDat, char *szTextPath, char *szDbPath, uint32_t *puiIniType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetRestoreTypeFromIniOfDatFile(const char *szPath, uint32_t *puiIniType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetIniFromConfigDatFile(const char *szPath, uint32_t *puiIniType);
uint32_t CFG_GetVerifyInfoFromFile(const char *szPath, uint32_t *puiBasePoint, uint32_t *puiVerifyCode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NextStartUpFile_GetVerifyInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiBasePoint, uint32_t *puiVerifyCode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgFileCRC(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartFileVersionIsMatch(const char *szPath, CFG_LOCAL_DATA *pstLocal, uint32_t *puiMatch);
bool CFG_StartFileVersionIsMatchDRM(const char *szPath);
uint32_t CFG_ParseExtraInfo(const char *szLine, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeCfgExtraInfo(uint32_t uiLsId, uint32_t uiVsId, uint16_t usSessionId, uint32_t uiKind, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCfgExtraInfo2RDBDes(uint32_t uiLsId, uint32_t uiVsId, const CFG_EXTRA_INFO *pstInfo, uint32_t uiSource, CFG_LOCAL_DATA *pstLocal);
uint32_t DIFF_GetDiffLabelInfoEx(const char *szText, uint32_t *puiLabel, uint32_t *puiName, uint32_t *puiBlanks);

// Restore: what may be loaded, and where the chain starts
uint32_t CFG_PreProcRestorePolicy(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
bool CFG_CanUsedbStartup(uint32_t uiLsId, uint32_t uiVsId, const char *szStartup, const char *szDb, uint32_t uiCheck, uint32_t uiRelDb, uint32_t uiTrans, CFG_LOCAL_DATA *pstLocal);
bool CFG_CanUseRelDbStarup(uint32_t uiLsId, uint32_t uiVsId, const char *szStartup, char *szRelDb, uint32_t uiCheck, CFG_LOCAL_DATA *pstLocal);
bool CFG_CanUseDatDbStarup(uint32_t uiLsId, uint32_t uiVsId, const char *szDatDb, CFG_LOCAL_DATA *pstLocal);
const char *CFG_GetRestoreTypeStrByPriority(uint32_t uiType);
void CFG_ResetBoardInWarmRebootNotUseRelDB(uint32_t uiFinalType, CFG_LOCAL_DATA *pstLocal);
void CFG_DiagStartupFileInfo(uint32_t uiLsId, uint32_t uiVsId, const char *szNext, const char *szRelDb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetStartupDcnFile(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiDcn);
bool CFG_IsStartupDcnFile(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetDegradeFlagBuildrun(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);
bool CFG_IsDegradeFlagBuildrun(uint32_t uiLsId, uint32_t uiVsId);
uint32_t CFG_DoAppdbAging(uint64_t ullBytes, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DoAppdbAgingAll(CFG_LOCAL_DATA *pstLocal);
void CFG_SetSystemUpTime(uint32_t uiSeconds);
uint32_t CFG_GetSavedRelativeTime(void);

// Startup profile and modes
uint32_t CFG_UpdateStartupMode(const CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RefreshStartupModeInfo(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgStartupPolicy(char *szPolicy, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCfgStartupPolicy(const char *szPolicy, CFG_LOCAL_DATA *pstLocal);
const char *CFG_DefStartupNameGet(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupFileInner(uint32_t uiArea, uint32_t uiLsId, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NextStartupFileIsDat(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiIsDat, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsBuildrunType_NextStartupFile(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrStartupToQebfileIni(uint32_t uiLsId, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrentStartupEnv(uint32_t uiOsNodeId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NewVsStartupKey(uint32_t uiVsId, const char *szVsName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteVsStartupKey(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FilterVsFromQebfile(const uint32_t *puiVsId, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsStartupFileUndoProtect(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckStartupNameCrcProc(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetFileBack(const char *szPath, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupFileFromIssuBakAnchor(uint32_t uiKind, char *szName, CFG_LOCAL_DATA *pstLocal);
void CFG_IsStartupDefCfgExist(uint32_t *puiMain, uint32_t *puiBackup, CFG_LOCAL_DATA *pstLocal);

// Checkpoint folders
uint32_t CFG_GetCkpFileRelPath(uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetMngCkpFileRelPath(uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeCkpDirReady(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeAllCkpDirReady(CFG_LOCAL_DATA *pstLocal);

// Byte-order trace
void BYTEORDER_PrintMsg(const char *szFormat, ...);

// Packet traces
uint32_t CFG_PktGetTrcHandle(uint32_t uiHandle, CFG_PKT_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PktGetTrcOutCtrl(uint32_t uiHandle, CFG_PKT_OUTCTRL *pstCtrl, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PktGetTrcOutFilter(uint32_t uiHandle, CFG_PKT_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PktGetAllTrcHandle(uint32_t *puiNum, uint32_t **ppuiHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PktGetAllTrcHandleBySession(uint16_t usSessionId, uint32_t *puiNum, uint32_t **ppuiHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PktGetAllTrcSessionIDList(uint32_t *puiNum, uint16_t **ppusSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_PktIsExsitTrcOutFilter(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PktSetTrcHandleState(uint32_t uiHandle, uint32_t uiState, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

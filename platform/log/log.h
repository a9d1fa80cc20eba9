#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include "platform/forward.h"
#include "platform/system/system.h"

extern "C" {

struct CMF_LOGGER { uint8_t bInit, ucOutFlag /* 1 standard output, 2 file, 4 command line */; uint32_t uiMaxLogNum, uiMaxLogSize /* bytes */, uiLevel, uiVTraceLevel, uiDebuggingState; void *pMutex /* always null */; };
extern CMF_LOGGER g_stCmfLogger;
#define CMF_LOG_ON(n) (g_stCmfLogger.uiLevel >= (n))
struct CMF_MONITOR { uint8_t bMsgMonitor /* first byte: log messages with CMF_MonitorMsg */, ucTrackFlag; uint16_t usTrackOpType /* 65535 all */; uint32_t bTrackOn, uiTrackClassId /* 0 all */; };
extern CMF_MONITOR g_stCmfMonitor;
struct CMF_INNER_PERF_TRACE { uint32_t uiEnabled, uiThresholdMs, uiActive, uiTransNo, uiClassNum, auiClassId[64]; };
extern CMF_INNER_PERF_TRACE g_stCmfInnerPerfTrace;

typedef uint32_t (*CMF_DBG_PRINT)(uint32_t uiPhase, void *pOutput, const char *szFormat, ...);
typedef uint32_t (*CMF_DBG_DATA)(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2);  // insert, update, delete-one, health insert
typedef uint32_t (*CMF_DBG_FORMAT)(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved, const uint32_t *puiWords);
typedef uint32_t (*CMF_DBG_FREE)(uint32_t uiType, void *pRec);
typedef uint32_t (*CMF_DBG_COMPARE)(const void *pRecA, const void *pRecB);
struct CMF_DBG_NODE { CMF_DBG_NODE *pstPrev, *pstNext; uint32_t uiSize, uiReserved; /* the record follows */ };
struct CMF_DBG_LIST { CMF_DBG_NODE *pstFirst, *pstLast; uint32_t uiNum; };
struct CMF_DEBUG_INFO { uint32_t uiRecNum, uiMaxNum, uiRegistered /* non-zero */, uiRecSize;
                 CMF_DBG_DATA pfnInsert, pfnUpdate; CMF_DBG_FORMAT pfnFormat; CMF_DBG_FREE pfnFreeOne; CMF_DBG_DATA pfnDeleteOne; CMF_DBG_COMPARE pfnCompare;
                 CMF_DBG_LIST stList; KEL_MUTEX stMutex /* recursive */; };
extern CMF_DEBUG_INFO g_astCmfDebugInfoList[159];
struct CMF_DB_OPER_REC { uint32_t uiCdbId, uiDbId; QEB_SYSTIME stStart, stClose, stDrop, stCommit; uint32_t uiOpenRet, uiCloseRet, uiDropRet, uiCommitRet; char szName[64]; };

struct CMF_PADS_REC { QEB_SYSTIME stTime; uint32_t uiType; char szText[1024]; };
struct CMF_PADS_INFO { KEL_MUTEX stMutex; CMF_DBG_LIST stList; CMF_DBG_DATA pfnInsert; };
struct CMF_PADS_HANDLE { KEL_MUTEX *pstMutex; uint16_t usSwitch /* 1 */, usCliSwitch, usCfgAppSwitch /* 0 */; };

typedef uint32_t (*CMF_MASSLOG_FMT)(const void *pstRec, char *szOut, uint32_t uiSize, uint32_t uiHeader);  // uiHeader 1: column line, no record
struct SSP_DEADLOOP_FILTER { uint8_t ucIntf, ucSubIntf, ucMsgType; uint32_t uiCompType /* 203 */, uiMode /* 1 */, auiLimitMs[4]; };  // 28 bytes
struct FLOWLOG_CB { uint32_t uiActive, uiLevel, uiFlowId; char szName[32]; };                      // 44 bytes, as the room in a save request
struct PUB_DIAG_ARG { uint32_t auiWord[2]; };
typedef uint32_t (*PUB_DIAG_FUNC)(void *pOwner /* local data, or a diagnosis handle */, CMF_DBG_PRINT pfnPrint, void *pOutput, PUB_DIAG_ARG *pstArg);
struct PUB_DIAG_ROW { const char *szCommand; PUB_DIAG_FUNC pfnFunc; };
struct BDATA_TRACE_FILE { const char *szFile; uint32_t uiEnabled; };
struct BDATA_LIB_PARA { uint16_t usReserved; uint32_t uiPid, uiCid; void *hMem; CFG_LOCAL_DATA *pstLocal; char szModule[16]; uint32_t uiCompHandle; const BDATA_TRACE_FILE *pstFiles; uint32_t uiFileNum; };
struct PUB_LIB_PARA { uint32_t uiVersion /* 0x10000 */, uiFlag, uiMemPt, uiCid, uiPid; void *hMem; CFG_LOCAL_DATA *pstLocal; char szModule[16]; void *hBdata, *hTrace; };
struct GENDBG_SOURCE { uint32_t uiSource; void *pfnFirst, *pfnNext, *apReserved1[2], *pfnKey, *pReserved2; };
struct GENDBG_INIT { const GENDBG_SOURCE *pstTable; uint32_t uiTableSize /* bytes */; void *hMem; CFG_LOCAL_DATA *pstLocal; };
#define PLT_GENDBG_CLASS 0x0815F001u
struct LOG_NOTIFICATION { uint32_t auiReserved[4]; };
struct PLT_LOG_REC { QEB_SYSTIME stTime; uint32_t uiSink, uiLevel, uiCid, uiId, uiRet; char szItem[64], szFile[64]; uint32_t uiLine; char szFunc[64], szText[1024]; };
struct PLT_ALARM { uint32_t uiAlarmId, uiVsId, uiSeverity, uiCause, uiCid, uiRaiseNum; QEB_SYSTIME stFirst, stLast; char szParas[256]; };


// How it works
void PLT_LogWrite(const PLT_LOG_REC *pstRec, const char *szText);
uint32_t PLT_LogCount(uint32_t uiSink, uint32_t uiId, const char *szText);
bool PLT_LogLast(uint32_t uiSink, uint32_t uiId, const char *szText, PLT_LOG_REC *pstOut);
void PLT_LogReset(void);
uint32_t PLT_AlarmCount(uint32_t uiAlarmId, const char *szParas);
bool PLT_AlarmGet(uint32_t uiIndex, PLT_ALARM *pstOut);
uint32_t PLT_DebugShow(uint32_t uiType, const uint32_t *puiWords, char *szOut, uint32_t uiSize);
bool PLT_SymbolFind(const char *szGroup, const char *szName, uint32_t *puiValue);
void PLT_SetBuildRunSwitch(bool bOn);
void PLT_SetResetHook(void (*pfnHook)(uint32_t uiReason));

// Reports and prints
void CMF_DBG_Report(uint32_t uiLevel, uint32_t uiRet, uint32_t uiPara1, uint32_t uiPara2, const char *szItem, const char *szFile, uint32_t uiLine, const char *szFunc);
void CFG_ReportError(uint32_t uiRet, const char *szItem, const char *szFile, uint32_t uiLine, const char *szFunc);
uint32_t CFG_Printf(const char *szFormat, ...);
void CMF_Debug(const char *szFormat, ...);
void CMF_OutFmtStr(uint32_t uiLevel, const char *szTag, const char *szFormat, ...);
void CMF_Debugging(uint32_t uiLevel, uint32_t uiKind, const char *szTag, const char *szFormat, ...);
void CMF_MCReport(const char *szFormat, ...);
uint32_t SSP_WriteStdBuff(const char *szFormat, ...);
uint32_t SSP_STLogToFile(uint32_t uiLogNo, const char *szFormat, ...);
void CMF_DBG_DumpObjTree(const void *pstTree);
void CMF_ReportMemWarn(uint32_t uiLimitBytes);
void CMF_DBG_InsertLuaPatchErrInfo(uint32_t uiKind, uint32_t uiRet, uint32_t uiCid);
uint64_t CMF_CountSpendTime(uint64_t ullStartMs, uint64_t ullEndMs);

// Logger
uint32_t CMF_Logger_EnsureInit(void);
void CMF_Logger_SetLevel(CMF_LOGGER *pstLogger, uint32_t uiLevel);
uint32_t CMF_VTRACE_EnableFile(void);
void CMF_VTRACE_DisableFile(void);
uint32_t APPCFGI_InitDebug(void);

// Diagnosis log
void CMF_Diag(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...);
void CMF_DiagLogReportFailure(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...);
void CMF_SSP_Dialog(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...);
void CMF_DiagLogBootEvent(const char *szEvent, const char *szFormat, ...);
void CMF_DiagLogFileOperation(const char *szFile, const char *szOperation, const char *szFormat, ...);
void CMF_MassLogDiagLog(void *hMassLog, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_DiagLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...);

// Events, alarms, notifications
void CMF_ReportEvent(uint32_t uiCid, uint32_t uiEvent, uint32_t uiRet);
uint32_t CMF_DBG_GetEventByConstructStage(uint32_t uiStage);
uint32_t CMF_DBG_GetEventByHaMsgType(uint32_t uiMsgType);
uint32_t SSP_EventLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_EventLogVs(uint32_t uiCid, uint32_t uiVsId, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_EventLogSecurity(uint32_t uiCid, const void *pstHead, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_Alarm(uint32_t uiCid, uint32_t uiAction, uint32_t uiSeverity, const QEB_SYSTIME *pstTime, uint32_t uiAlarmId, uint32_t uiCause, uint32_t uiReserved, const char *szFormat, ...);
void LOG_OutputNotificationInit(LOG_NOTIFICATION *pstNtf);
uint32_t LOG_OutputNotificationExt(LOG_NOTIFICATION *pstNtf, uint32_t uiLogId, uint32_t uiVsId, const char *szFormat, ...);

// Black box
uint32_t CMF_SystemBoxInit(void);
void CMF_WriteBoxOnFailure(const char *szFile, uint32_t uiLine, const char *szFunc, uint32_t uiModule, uint32_t uiRet, const char *szFormat, ...);
void CMF_WriteDebugInfoToBox(uint32_t uiRet, uint32_t uiNum, const uint32_t *puiTypes);
void CMF_FormatDebugInfoToBox(uint32_t uiType);
void CMF_SystemBoxSyncEnable(void);
void CMF_SystemBoxSyncDisable(void);

// Trace records
uint32_t CMF_RegisteDebugInfo(const CFG_DEBUG_TYPE_REG_ROW *pstRow);
uint32_t CMF_UnRegisteDebugInfo(uint32_t uiType);
uint32_t CMF_InsertDebugInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2);
uint32_t CMF_UpdateDebugInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2);
uint32_t CMF_InsertOneDebugInfoNode(uint32_t uiType, const void *pstRec, uint32_t uiSize);
void *CMF_DebugInfoFirst(uint32_t uiType, void **ppCursor);
void *CMF_DebugInfoNext(uint32_t uiType, void **ppCursor);
void *CMF_DebugInfoLast(uint32_t uiType, void **ppCursor);
void *CMF_DebugInfoPre(uint32_t uiType, void **ppCursor);
uint32_t CMF_DeleteOneDebugInfoNode(uint32_t uiType, void **ppCursor);
uint32_t CMF_ResetDebugInfo(uint32_t uiType);
CMF_DEBUG_INFO *CMF_GetDebugInfo(uint32_t uiType);
uint32_t CMF_GetDebugInfoSize(uint32_t uiType);
void *CMF_DebugInfoListFirst(CMF_DBG_LIST *pstList, void **ppCursor);
void *CMF_DebugInfoListNext(CMF_DBG_LIST *pstList, void **ppCursor);
void *CMF_DebugInfoListLast(CMF_DBG_LIST *pstList, void **ppCursor);
void *CMF_DebugInfoListPre(CMF_DBG_LIST *pstList, void **ppCursor);
void CMF_PrintDebugInfo(uint32_t uiType);
uint32_t APPCFG_DBG_DebugInfoWrite(uint32_t uiPhase, void *pOutput, const char *szFormat, ...);

// Named constants
uint32_t CMF_SymbolRegist(uint32_t uiCid, const char *szGroup, const char *szName, uint32_t uiValue);
uint32_t CMF_SymbolUnRegist(const char *szGroup, const char *szName);

// Mass log and file log
void *CMF_MassLog_Mng_Init(uint32_t uiCid, uint32_t uiCompHandle, uint32_t uiTimerEvent, uint32_t uiReserved);
void CMF_MassLog_Mng_Destroy(void *hMassLog);
uint32_t CMF_MassLog_Mng_RegLogType(void *hMassLog, uint32_t uiLogId, uint32_t uiClass, uint32_t uiCapacity, CMF_MASSLOG_FMT pfnFormat, uint32_t uiFlag);
uint32_t CMF_MassLog_Mng_CacheOneLog(void *hMassLog, uint32_t uiLogId, const void *pstRec, uint32_t uiSize);
void CMF_MassLog_Mng_SuppressTimeOutProc(void *hMassLog, uint32_t uiTimerEvent);
uint32_t CMF_FileLog_Ready(void *hMassLog, uint32_t uiCompHandle, uint32_t uiTimerName);
void CMF_FileLog(uint32_t uiFileLogId, const char *szFormat, ...);
void CMF_FileLog_Flush(void);
void *CMF_FileLog_GetMng(void);
void CMF_FileLog_SuppressTimeOut(void);
void CMF_FileLog_Destroy(void);

// Health records
uint32_t CMF_RegisterPadsInfo(const CFG_PADS_TYPE_REG_ROW *pstRow);
uint32_t CMF_UnRegisterPadsInfo(uint32_t uiType);
uint32_t CMF_InsertPadsInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_PADS_InsertOneHealthInfoNode(uint32_t uiType, const char *szText, uint32_t uiLen);
CMF_PADS_HANDLE *CMF_PADS_GetPadsHandle(void);
CMF_PADS_INFO *CMF_PADS_GetPadsInfo(uint32_t uiType);
uint32_t CMF_PADS_AddOneHealthInfo(const CMF_PADS_REC *pstRec, uint8_t *pucOut);

// Session tracks
void TRACK_InsertTransNode(uint16_t usSessionId, uint32_t uiTransNo);
void TRACK_InsertObjNode(uint16_t usSessionId, uint32_t uiTransNo, const void *pstObj);
uint32_t TRACK_FormatSsnList(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved, const uint32_t *puiWords);
void TRACK_FreeSsnList(void);
const char *TRACK_GetOpTypeName(uint32_t uiOpType);

// Generic debug queries
uint32_t GENDBG_Initialize(const GENDBG_INIT *pstInit, void **phGendbg);
bool GENDBG_IsGendbgQueryMsg(const DMS_MSG *pstMsg);
uint32_t GENDBG_ProcessQueryMsg(uint32_t uiSenderCid, const DMS_MSG *pstMsg, void *hGendbg);

// Object-edit engine: big-data trace, public library, flow log
void *BdataLibInit(const BDATA_LIB_PARA *pstPara);
void *BdataTrcGet(void *hBdata);
bool BdataTrcIsEnable(void *hTrace, uint32_t uiLevel);
void BdataTrcRecord(void *hTrace, uint32_t uiLevel, const char *szFile, const char *szFunc, uint32_t uiLine, const char *szFormat, ...);
void BdataTrcFileFlush(void *hTrace, uint32_t uiLevel);
void *PubLibInit(const PUB_LIB_PARA *pstPara);
uint32_t PubLibMemIDGet(void *hPubLib);
void *PubLibSysLogGet(void *hPubLib);
void PubSysExcDetail(void *hSysLog, const char *szFile, const char *szFunc, uint32_t uiLine, const char *szFormat, ...);
uint32_t PubDiagFuncReg(void *hPubLib, CFG_LOCAL_DATA *pstLocal, const char *szModule, uint32_t uiNum, const PUB_DIAG_ROW *pstRows);
void PubDiagPrintHeader(CMF_DBG_PRINT pfnPrint, void *pOutput, const char *szTitle);
void PubDiagPrintFooter(CMF_DBG_PRINT pfnPrint, void *pOutput);
uint32_t PubDiagLibShow(void *hPubLib, CMF_DBG_PRINT pfnPrint, void *pOutput, PUB_DIAG_ARG *pstArg, uint32_t uiReserved);
PUB_DIAG_FUNC PubSopDbgDiagGet(uint32_t uiCommand);
void FlowLog_InitCB(FLOWLOG_CB *pstCB);
bool FlowLog_LevelCheck(const FLOWLOG_CB *pstCB, uint32_t uiLevel);
uint32_t FlowLog_GetCBFromActionAtom(FLOWLOG_CB *pstCB, const void *pstRec);
void PLT_FlowLogPrint(const FLOWLOG_CB *pstCB, uint32_t uiPara, const char *szFormat, ...);

// System support services
uint32_t SSP_OverLoadAck(uint32_t uiCid, const DMS_MSG *pstMsg);
uint32_t SSP_OverLoadGetType(const DMS_MSG *pstMsg, uint32_t *puiType, uint32_t *puiState);
uint32_t SSP_GetCpuReliOverLoadInfo(const DMS_MSG *pstMsg, uint32_t *puiLevel);
bool SSP_IsOnISSUStateUpgradeSlavePlane(uint32_t uiState, uint32_t uiSubState);
uint32_t SSP_SU_GetIssuState(uint32_t *puiState);
uint32_t SSP_PatchRestore(void *hLib);
void SSP_ResetBoard(uint32_t uiReason);
uint32_t SSP_DBG_DeadloopCreateFilterMsg(const SSP_DEADLOOP_FILTER *pstFilter);
const SSP_DEADLOOP_FILTER *PLT_DeadloopFilter(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType);
bool CMF_IsBuildRunSwitchOn(void);

uint32_t CMF_DBG_IC_Brief_Init(void);
uint32_t CMF_DBG_IC_Brief_Update(const void *pstInnerRec);
uint32_t CMF_DBG_IC_Brief_BurnAfterReading(void);
void CMF_DBG_IC_Brief_UnInit(void);
void CMF_SetWhiteInnerConfigPerfTraceBegin(CFG_WAIT_MSG_BUF *pstContext);
void CMF_SetWhiteInnerConfigPerfTraceEnd(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId);

} // extern "C"

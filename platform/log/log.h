// Logs and traces: what the component reports, and how it is read back.
//
// Every sink fills one record and hands it to PLT_LogWrite, which keeps the newest
// 10,000 in memory and writes one line to the board's log file before it returns. So
// whoever has an answer finds in the log everything that was reported before it. Logging
// never fails its caller: what the disk refuses is lost there, not in memory. Any thread
// may log; trace records, mass logs and tracks belong to the component's message thread.
#pragma once
#include "platform/forward.h"
#include "platform/system/system.h"
#include <cstddef>
#include <cstdint>
#include <cstdio>

extern "C" {

// The sinks of a record.
enum PLT_LOG_SINK : uint32_t {
    PLT_SINK_REPORT = 1,
    PLT_SINK_DEBUG,
    PLT_SINK_DIAG,
    PLT_SINK_EVENT,
    PLT_SINK_EVENT_VS,
    PLT_SINK_EVENT_SECURITY,
    PLT_SINK_ALARM,
    PLT_SINK_BOX,
    PLT_SINK_FILE,
    PLT_SINK_MASS,
    PLT_SINK_START,
    PLT_SINK_CONSOLE,
    PLT_SINK_MAINTAIN,
    PLT_SINK_NOTIFY,
    PLT_SINK_TRACE,
    PLT_SINK_FLOW,
    PLT_SINK_LIFE,
    PLT_SINK_OPERATION,
    PLT_SINK_BUTT
};

// Levels: 4 error, 5 warning, 6 notice, 7 information, 8 debug. Print functions test the
// level themselves; callers test it first, with CMF_LOG_ON, only to spare the formatting.
struct CMF_LOGGER {
    uint8_t bInit;
    uint8_t ucOutFlag; // bits: 1 standard output, 2 file, 4 command line
    uint32_t uiMaxLogNum;
    uint32_t uiMaxLogSize; // bytes; a file that reaches it is rotated
    uint32_t uiLevel;
    uint32_t uiVTraceLevel;
    uint32_t uiDebuggingState;
    void *pMutex; // always null: the writer guards itself
};
extern CMF_LOGGER g_stCmfLogger;
#define CMF_LOG_ON(n) (g_stCmfLogger.uiLevel >= (n))
// The message monitor and the tracking of sessions in one.
struct CMF_MONITOR {
    uint8_t bMsgMonitor; // log every message with CMF_MonitorMsg
    uint8_t ucTrackFlag;
    uint16_t usTrackOpType; // 65535: all
    uint32_t bTrackOn;
    uint32_t uiTrackClassId; // 0: all
};
extern CMF_MONITOR g_stCmfMonitor;
struct CMF_INNER_PERF_TRACE {
    uint32_t uiEnabled, uiThresholdMs, uiActive, uiTransNo, uiClassNum, auiClassId[64];
};
extern CMF_INNER_PERF_TRACE g_stCmfInnerPerfTrace;

typedef uint32_t (*CMF_DBG_PRINT)(uint32_t uiPhase, void *pOutput, const char *szFormat, ...);
typedef uint32_t (*CMF_DBG_DATA)(uint32_t uiType, void *pData, uintptr_t uPara1,
                                 uintptr_t uPara2); // insert, update, delete-one, health insert
typedef uint32_t (*CMF_DBG_FORMAT)(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved,
                                   const uint32_t *puiWords);
typedef uint32_t (*CMF_DBG_FREE)(uint32_t uiType, void *pRec);
typedef uint32_t (*CMF_DBG_COMPARE)(const void *pRecA, const void *pRecB);
// A stored trace record; it never moves, because handlers complete it in place.
struct CMF_DBG_NODE {
    CMF_DBG_NODE *pstPrev, *pstNext;
    uint32_t uiSize, uiReserved; /* the record follows */
};
struct CMF_DBG_LIST {
    CMF_DBG_NODE *pstFirst, *pstLast;
    uint32_t uiNum;
};
struct CMF_DEBUG_INFO {
    uint32_t uiRecNum, uiMaxNum, uiRegistered /* non-zero */, uiRecSize;
    CMF_DBG_DATA pfnInsert, pfnUpdate;
    CMF_DBG_FORMAT pfnFormat;
    CMF_DBG_FREE pfnFreeOne;
    CMF_DBG_DATA pfnDeleteOne;
    CMF_DBG_COMPARE pfnCompare;
    CMF_DBG_LIST stList;
    KEL_MUTEX stMutex /* recursive */;
};
extern CMF_DEBUG_INFO g_astCmfDebugInfoList[159];
// How the component registers a kind of trace record. Rows are packed to four bytes: copy
// their members, take no addresses.
#pragma pack(push, 4)
struct CFG_DEBUG_TYPE_REG_ROW {
    uint32_t uiType;
    uint32_t uiMaxNum; // 1 for a display or an action without records
    uint32_t uiReserved;
    CMF_DBG_DATA pfnInsert;
    CMF_DBG_DATA pfnUpdate;
    CMF_DBG_FORMAT pfnFormat;
    CMF_DBG_FREE pfnFreeOne;
    CMF_DBG_DATA pfnDeleteOne;
    CMF_DBG_COMPARE pfnCompare;
};
struct CFG_PADS_TYPE_REG_ROW {
    uint32_t uiType;
    uint32_t uiKind; // 2
    CMF_DBG_DATA pfnInsert;
    void *apfnSpare[2];
};
#pragma pack(pop)
static_assert(sizeof(CFG_DEBUG_TYPE_REG_ROW) == 60 && sizeof(CFG_PADS_TYPE_REG_ROW) == 32);

// The answer to the component's debug query while it is being written. A display that fits
// stays in the response's one record; a longer one moves to the file, from which the
// component sends it piece by piece.
#pragma pack(push, 4)
struct CFG_CMF_INFO_REC {
    uint8_t aucHead[48];
    char szBody[45000];
    uint32_t uiSpare;
    char szHeading[1000];
    char szClosing[500];
    uint32_t uiHeadingLen, uiClosingLen;
    uint8_t aucTail[104];
};
struct CFG_CMF_INFO_CTX {
    DMS_MSG *pstReq;
    DMS_MSG *pstRsp;
    uint32_t uiZero;
    uint32_t uiDone; // 0: the text is in the file
    uint32_t uiFile; // 0xFFFFFFFF closed
    uint32_t uiFileSize, uiSent;
    char szFile[256];
    uint32_t uiDebugType, uiZero2;
    DMS_MSG *pstCurReq;
    uint32_t *puiParas;
    uint32_t auiSectionSize[3]; // heading, body, closing
    CFG_CMF_INFO_REC stRec;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CMF_INFO_REC) == 46664 && sizeof(CFG_CMF_INFO_CTX) == 46992);
inline constexpr uint32_t CFG_CMF_INFO_CLASS = 0x0815210D;

// A plain record, for types without an insert handler of their own.
struct PLT_PLAIN_REC {
    QEB_SYSTIME stTime;
    uint32_t uiUpdate;
    uint64_t ullPara1, ullPara2;
};

struct CMF_DB_OPER_REC {
    uint32_t uiCdbId, uiDbId;
    QEB_SYSTIME stStart, stClose, stDrop, stCommit;
    uint32_t uiOpenRet, uiCloseRet, uiDropRet, uiCommitRet;
    char szName[64];
};

struct CMF_PADS_REC {
    QEB_SYSTIME stTime;
    uint32_t uiType;
    char szText[1024];
};
struct CMF_PADS_INFO {
    KEL_MUTEX stMutex;
    CMF_DBG_LIST stList;
    CMF_DBG_DATA pfnInsert;
};
struct CMF_PADS_HANDLE {
    KEL_MUTEX *pstMutex;
    uint16_t usSwitch /* 1 */, usCliSwitch, usCfgAppSwitch /* 0 */;
};

typedef uint32_t (*CMF_MASSLOG_FMT)(const void *pstRec, char *szOut, uint32_t uiSize,
                                    uint32_t uiHeader); // uiHeader 1: column line, no record
struct SSP_DEADLOOP_FILTER {
    uint8_t ucIntf, ucSubIntf, ucMsgType;
    uint32_t uiCompType /* 203 */, uiMode /* 1 */, auiLimitMs[4];
}; // 28 bytes
struct FLOWLOG_CB {
    uint32_t uiActive, uiLevel, uiFlowId;
    char szName[32];
}; // 44 bytes, as the room in a save request
struct PUB_DIAG_ARG {
    uint32_t auiWord[2];
};
typedef uint32_t (*PUB_DIAG_FUNC)(void *pOwner /* local data, or a diagnosis handle */, CMF_DBG_PRINT pfnPrint,
                                  void *pOutput, PUB_DIAG_ARG *pstArg);
struct PUB_DIAG_ROW {
    const char *szCommand;
    PUB_DIAG_FUNC pfnFunc;
};
struct BDATA_TRACE_FILE {
    const char *szFile;
    uint32_t uiEnabled;
};
struct BDATA_LIB_PARA {
    uint16_t usReserved;
    uint32_t uiPid, uiCid;
    void *hMem;
    CFG_LOCAL_DATA *pstLocal;
    char szModule[16];
    uint32_t uiCompHandle;
    const BDATA_TRACE_FILE *pstFiles;
    uint32_t uiFileNum;
};
struct PUB_LIB_PARA {
    uint32_t uiVersion /* 0x10000 */, uiFlag, uiMemPt, uiCid, uiPid;
    void *hMem;
    CFG_LOCAL_DATA *pstLocal;
    char szModule[16];
    void *hBdata, *hTrace;
};
struct GENDBG_SOURCE {
    uint32_t uiSource;
    void *pfnFirst, *pfnNext, *apReserved1[2], *pfnKey, *pReserved2;
};
struct GENDBG_INIT {
    const GENDBG_SOURCE *pstTable;
    uint32_t uiTableSize /* bytes */;
    void *hMem;
    CFG_LOCAL_DATA *pstLocal;
};
inline constexpr uint32_t PLT_GENDBG_CLASS = 0x0815F001;
struct LOG_NOTIFICATION {
    uint32_t auiReserved[4];
};
struct PLT_LOG_REC {
    QEB_SYSTIME stTime;
    uint32_t uiSink, uiLevel, uiCid, uiId, uiRet;
    char szItem[64], szFile[64];
    uint32_t uiLine;
    char szFunc[64], szText[1024];
};
struct PLT_ALARM {
    uint32_t uiAlarmId, uiVsId, uiSeverity, uiCause, uiCid, uiRaiseNum;
    QEB_SYSTIME stFirst, stLast;
    char szParas[256];
};

// For hosts, partners and tests. A sink, identifier or text of 0 matches all; a text
// matches as a part of the record's.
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

// Reports and prints. CMF_DBG_Report takes level 2 for a failure and 0 for information.
// CFG_Printf and CMF_Debug write at level 8 only, CMF_OutFmtStr at the level it is given,
// all others always.
void CMF_DBG_Report(uint32_t uiLevel, uint32_t uiRet, uint32_t uiPara1, uint32_t uiPara2, const char *szItem,
                    const char *szFile, uint32_t uiLine, const char *szFunc);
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

// Diagnosis log: lines with a result code, written whatever the level.
void CMF_Diag(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...);
void CMF_DiagLogReportFailure(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...);
void CMF_SSP_Dialog(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...);
void CMF_DiagLogBootEvent(const char *szEvent, const char *szFormat, ...);
void CMF_DiagLogFileOperation(const char *szFile, const char *szOperation, const char *szFormat, ...);
void CMF_MassLogDiagLog(void *hMassLog, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_DiagLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...);

// Events, alarms, notifications. Formats of SSP_ functions and of LOG_OutputNotificationExt
// are those of the log service: printf's, with %lu for a 32-bit value, and %_VSID, %_T_1,
// %_T_4, %_T_21 and %_datetime, of which all but the first take an address.
// SSP_Alarm: action 1 raises, 2 clears; raising an active alarm again updates it.
void CMF_ReportEvent(uint32_t uiCid, uint32_t uiEvent, uint32_t uiRet);
uint32_t CMF_DBG_GetEventByConstructStage(uint32_t uiStage);
uint32_t CMF_DBG_GetEventByHaMsgType(uint32_t uiMsgType);
uint32_t SSP_EventLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_EventLogVs(uint32_t uiCid, uint32_t uiVsId, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_EventLogSecurity(uint32_t uiCid, const void *pstHead, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_Alarm(uint32_t uiCid, uint32_t uiAction, uint32_t uiSeverity, const QEB_SYSTIME *pstTime,
                   uint32_t uiAlarmId, uint32_t uiCause, uint32_t uiReserved, const char *szFormat, ...);
void LOG_OutputNotificationInit(LOG_NOTIFICATION *pstNtf);
uint32_t LOG_OutputNotificationExt(LOG_NOTIFICATION *pstNtf, uint32_t uiLogId, uint32_t uiVsId, const char *szFormat,
                                   ...);

// Black box: a file of its own, opened for each write, so that it may be copied or deleted
// at any time. Between SyncEnable and SyncDisable every write reaches the disk.
// CMF_WriteDebugInfoToBox dumps uiNum types, or the single type uiNum when the list is null.
uint32_t CMF_SystemBoxInit(void);
void CMF_WriteBoxOnFailure(const char *szFile, uint32_t uiLine, const char *szFunc, uint32_t uiModule, uint32_t uiRet,
                           const char *szFormat, ...);
void CMF_WriteDebugInfoToBox(uint32_t uiRet, uint32_t uiNum, const uint32_t *puiTypes);
void CMF_FormatDebugInfoToBox(uint32_t uiType);
void CMF_SystemBoxSyncEnable(void);
void CMF_SystemBoxSyncDisable(void);

// Trace records, in one bounded list for each type. Insert and update call the type's
// handler; CMF_InsertOneDebugInfoNode, called by the handler, copies the record to the end
// of the list and gives 1 when it did. When the list drops a record, the type's free
// handler releases what the record owns. Cursors are opaque; null at the end of a walk.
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

// Mass log and file log. Records cached in a mass log are written when the manager's
// suppression timer fires, and when the manager is destroyed.
void *CMF_MassLog_Mng_Init(uint32_t uiCid, uint32_t uiCompHandle, uint32_t uiTimerEvent, uint32_t uiReserved);
void CMF_MassLog_Mng_Destroy(void *hMassLog);
uint32_t CMF_MassLog_Mng_RegLogType(void *hMassLog, uint32_t uiLogId, uint32_t uiClass, uint32_t uiCapacity,
                                    CMF_MASSLOG_FMT pfnFormat, uint32_t uiFlag);
uint32_t CMF_MassLog_Mng_CacheOneLog(void *hMassLog, uint32_t uiLogId, const void *pstRec, uint32_t uiSize);
void CMF_MassLog_Mng_SuppressTimeOutProc(void *hMassLog, uint32_t uiTimerEvent);
uint32_t CMF_FileLog_Ready(void *hMassLog, uint32_t uiCompHandle, uint32_t uiTimerName);
void CMF_FileLog(uint32_t uiFileLogId, const char *szFormat, ...);
void CMF_FileLog_Flush(void);
void *CMF_FileLog_GetMng(void);
void CMF_FileLog_SuppressTimeOut(void);
void CMF_FileLog_Destroy(void);

// Health records: the newest 100 of each of 24 types.
uint32_t CMF_RegisterPadsInfo(const CFG_PADS_TYPE_REG_ROW *pstRow);
uint32_t CMF_UnRegisterPadsInfo(uint32_t uiType);
uint32_t CMF_InsertPadsInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_PADS_InsertOneHealthInfoNode(uint32_t uiType, const char *szText, uint32_t uiLen);
CMF_PADS_HANDLE *CMF_PADS_GetPadsHandle(void);
CMF_PADS_INFO *CMF_PADS_GetPadsInfo(uint32_t uiType);
uint32_t CMF_PADS_AddOneHealthInfo(const CMF_PADS_REC *pstRec, uint8_t *pucOut);

// Session tracks: the last 64 sessions with their transactions and objects, while tracking is on.
void TRACK_InsertTransNode(uint16_t usSessionId, uint32_t uiTransNo);
void TRACK_InsertObjNode(uint16_t usSessionId, uint32_t uiTransNo, const void *pstObj);
uint32_t TRACK_FormatSsnList(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved,
                             const uint32_t *puiWords);
void TRACK_FreeSsnList(void);
const char *TRACK_GetOpTypeName(uint32_t uiOpType);

// Generic debug queries: reads the elements of a registered source by number.
uint32_t GENDBG_Initialize(const GENDBG_INIT *pstInit, void **phGendbg);
bool GENDBG_IsGendbgQueryMsg(const DMS_MSG *pstMsg);
uint32_t GENDBG_ProcessQueryMsg(uint32_t uiSenderCid, const DMS_MSG *pstMsg, void *hGendbg);

// Object-edit engine: big-data trace, public library, flow log
void *BdataLibInit(const BDATA_LIB_PARA *pstPara);
void *BdataTrcGet(void *hBdata);
bool BdataTrcIsEnable(void *hTrace, uint32_t uiLevel);
void BdataTrcRecord(void *hTrace, uint32_t uiLevel, const char *szFile, const char *szFunc, uint32_t uiLine,
                    const char *szFormat, ...);
void BdataTrcFileFlush(void *hTrace, uint32_t uiLevel);
void *PubLibInit(const PUB_LIB_PARA *pstPara);
uint32_t PubLibMemIDGet(void *hPubLib);
void *PubLibSysLogGet(void *hPubLib);
void PubSysExcDetail(void *hSysLog, const char *szFile, const char *szFunc, uint32_t uiLine, const char *szFormat, ...);
uint32_t PubDiagFuncReg(void *hPubLib, CFG_LOCAL_DATA *pstLocal, const char *szModule, uint32_t uiNum,
                        const PUB_DIAG_ROW *pstRows);
void PubDiagPrintHeader(CMF_DBG_PRINT pfnPrint, void *pOutput, const char *szTitle);
void PubDiagPrintFooter(CMF_DBG_PRINT pfnPrint, void *pOutput);
uint32_t PubDiagLibShow(void *hPubLib, CMF_DBG_PRINT pfnPrint, void *pOutput, PUB_DIAG_ARG *pstArg,
                        uint32_t uiReserved);
PUB_DIAG_FUNC PubSopDbgDiagGet(uint32_t uiCommand);
void FlowLog_InitCB(FLOWLOG_CB *pstCB);
bool FlowLog_LevelCheck(const FLOWLOG_CB *pstCB, uint32_t uiLevel);
uint32_t FlowLog_GetCBFromActionAtom(FLOWLOG_CB *pstCB, const void *pstRec);
void PLT_FlowLogPrint(const FLOWLOG_CB *pstCB, uint32_t uiPara, const char *szFormat, ...);

// System support services. SSP_ResetBoard ends the process with status 64, unless a test hooked it.
uint32_t SSP_OverLoadAck(uint32_t uiCid, const DMS_MSG *pstMsg);
uint32_t SSP_OverLoadGetType(const DMS_MSG *pstMsg, uint32_t *puiType, uint32_t *puiState);
uint32_t SSP_GetCpuReliOverLoadInfo(const DMS_MSG *pstMsg, uint32_t *puiLevel);
bool SSP_IsOnISSUStateUpgradeSlavePlane(uint32_t uiState, uint32_t uiSubState);
uint32_t SSP_PatchRestore(void *hLib);
void SSP_ResetBoard(uint32_t uiReason);
uint32_t SSP_DBG_DeadloopCreateFilterMsg(const SSP_DEADLOOP_FILTER *pstFilter);
const SSP_DEADLOOP_FILTER *PLT_DeadloopFilter(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType);
bool CMF_IsBuildRunSwitchOn(void);

uint32_t CMF_DBG_IC_Brief_Init(void);
uint32_t CMF_DBG_IC_Brief_Update(const void *pstInnerRec);
uint32_t CMF_DBG_IC_Brief_BurnAfterReading(void);
void CMF_DBG_IC_Brief_UnInit(void);

} // extern "C"

// The log: what the component reports, and how it is read back.
//
// Every sink fills one record and hands it to PLT_LogWrite, which keeps the newest
// 10,000 in memory and writes one line to the board's log file before it returns. So
// whoever has an answer finds in the log everything that was reported before it. Logging
// never fails its caller: what the disk refuses is lost there, not in memory. Any thread
// may log.
//
// Beside it: alarm.h, box.h (the black box), trace_record.h, mass_log.h, flow_log.h, health.h, track.h.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "platform/forward.h"
#include "platform/system/system.h"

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

struct PLT_LOG_REC {
    QEB_SYSTIME stTime;
    uint32_t uiSink, uiLevel, uiCid, uiId, uiRet;
    char szItem[64], szFile[64];
    uint32_t uiLine;
    char szFunc[64], szText[1024];
};

// For hosts, partners and tests. A sink, identifier or text of 0 matches all; a text
// matches as a part of the record's.
void PLT_LogWrite(const PLT_LOG_REC *pstRec, const char *szText);
uint32_t PLT_LogCount(uint32_t uiSink, uint32_t uiId, const char *szText);
bool PLT_LogLast(uint32_t uiSink, uint32_t uiId, const char *szText, PLT_LOG_REC *pstOut);
void PLT_LogReset(void);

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
void CMF_ReportMemWarn(uint32_t uiLimitBytes);
void CMF_DBG_InsertLuaPatchErrInfo(uint32_t uiKind, uint32_t uiRet, uint32_t uiCid);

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
uint32_t SSP_DiagLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...);

// Events. The formats of SSP_ functions are those of the log service: printf's, with %lu for a
// 32-bit value, and %_VSID, %_T_1, %_T_4, %_T_21 and %_datetime, of which all but the first take
// an address.
void CMF_ReportEvent(uint32_t uiCid, uint32_t uiEvent, uint32_t uiRet);
uint32_t CMF_DBG_GetEventByConstructStage(uint32_t uiStage);
uint32_t CMF_DBG_GetEventByHaMsgType(uint32_t uiMsgType);
uint32_t SSP_EventLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_EventLogVs(uint32_t uiCid, uint32_t uiVsId, uint32_t uiLogId, const char *szFormat, ...);
uint32_t SSP_EventLogSecurity(uint32_t uiCid, const void *pstHead, uint32_t uiLogId, const char *szFormat, ...);

} // extern "C"

// The plain sinks: each fills one record and writes it.
#include <cinttypes>
#include <cstring>
#include <mutex>
#include <unistd.h>

#include "platform/log/log_text.h"
#include "platform/message/message.h"
#include "platform/messaging/messaging.h"

using namespace plt;

// Formats the variable arguments behind szFormat.
#define FORMAT(function, result)                                                                                       \
    va_list args;                                                                                                      \
    va_start(args, szFormat);                                                                                          \
    auto result = function(szFormat, args);                                                                            \
    va_end(args)

void CMF_DBG_Report(uint32_t uiLevel, uint32_t uiRet, uint32_t uiPara1, uint32_t uiPara2, const char *szItem,
                    const char *szFile, uint32_t uiLine, const char *szFunc)
{
    std::string text;
    if (uiPara1 || uiPara2)
        text = std::to_string(uiPara1) + " " + std::to_string(uiPara2);
    Write({.sink = PLT_SINK_REPORT,
           .level = uiLevel,
           .ret = uiRet,
           .item = szItem,
           .file = szFile,
           .func = szFunc,
           .line = uiLine},
          text);
}

void CFG_ReportError(uint32_t uiRet, const char *szItem, const char *szFile, uint32_t uiLine, const char *szFunc)
{
    CMF_DBG_Report(2, uiRet, 0, 0, szItem, szFile, uiLine, szFunc);
}

uint32_t CFG_Printf(const char *szFormat, ...)
{
    if (CMF_LOG_ON(8)) {
        FORMAT(FormatPrintf, text);
        Write({.sink = PLT_SINK_DEBUG, .level = 8}, text);
    }
    return 0;
}

void CMF_Debug(const char *szFormat, ...)
{
    if (CMF_LOG_ON(8)) {
        FORMAT(FormatPrintf, text);
        Write({.sink = PLT_SINK_DEBUG, .level = 8}, text);
    }
}

void CMF_OutFmtStr(uint32_t uiLevel, const char *szTag, const char *szFormat, ...)
{
    if (CMF_LOG_ON(uiLevel)) {
        FORMAT(FormatPrintf, text);
        Write({.sink = PLT_SINK_DEBUG, .level = uiLevel, .item = szTag}, text);
    }
}

void CMF_Debugging(uint32_t uiLevel, uint32_t uiKind, const char *szTag, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_OPERATION, .level = uiLevel, .id = uiKind, .item = szTag}, text);
}

void CMF_MCReport(const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_MAINTAIN}, text);
}

uint32_t SSP_WriteStdBuff(const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    fprintf(stderr, "%s\n", text.c_str());
    Write({.sink = PLT_SINK_CONSOLE}, text);
    return 0;
}

uint32_t SSP_STLogToFile(uint32_t uiLogNo, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_START, .id = uiLogNo}, text);
    return 0;
}

void CMF_DBG_InsertLuaPatchErrInfo(uint32_t uiKind, uint32_t uiRet, uint32_t uiCid)
{
    Write({.sink = PLT_SINK_DIAG, .cid = uiCid, .id = uiKind, .ret = uiRet}, "data model patch");
}

uint64_t CMF_CountSpendTime(uint64_t ullStartMs, uint64_t ullEndMs)
{
    return ullEndMs > ullStartMs ? ullEndMs - ullStartMs : 0;
}

void CMF_ReportMemWarn(uint32_t uiLimitBytes)
{
    // Called after every message, so it looks at the system at most every 10 seconds.
    static uint64_t nextLook, reported;
    uint64_t now = PLT_NowMs();
    if (now < nextLook)
        return;
    nextLook = now + 10'000;
    FILE *file = fopen("/proc/self/statm", "re");
    if (!file)
        return;
    uint64_t pages = 0, resident = 0;
    int found = fscanf(file, "%" SCNu64 " %" SCNu64, &pages, &resident);
    fclose(file);
    uint64_t used = found == 2 ? resident * sysconf(_SC_PAGESIZE) : 0;
    if (used <= uiLimitBytes) {
        reported = 0;
    } else if (used > reported + reported / 10) {
        reported = used;
        Write({.sink = PLT_SINK_MAINTAIN}, "memory in use: " + std::to_string(used) + " bytes");
    }
}

void CMF_Diag(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_DIAG, .cid = uiCid, .ret = uiRet}, text);
}

void CMF_DiagLogReportFailure(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_DIAG, .cid = uiCid, .ret = uiRet}, text);
}

void CMF_SSP_Dialog(uint32_t uiCid, uint32_t uiRet, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_DIAG, .cid = uiCid, .ret = uiRet}, text);
}

void CMF_DiagLogBootEvent(const char *szEvent, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_DIAG, .item = szEvent}, text);
}

void CMF_DiagLogFileOperation(const char *szFile, const char *szOperation, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_DIAG, .item = szOperation}, std::string(szFile ? szFile : "-") + ": " + text);
}

void CMF_MassLogDiagLog(void *, uint32_t uiLogId, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_DIAG, .id = uiLogId}, text);
}

uint32_t SSP_DiagLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...)
{
    va_list args;
    va_start(args, szFormat);
    // The common line of a code and a text: the code has a field of its own.
    bool hasCode = szFormat && strcmp(szFormat, "%u%s") == 0;
    uint32_t code = hasCode ? va_arg(args, uint32_t) : 0;
    LogText log = FormatService(hasCode ? "%s" : szFormat, args);
    va_end(args);
    Write({.sink = PLT_SINK_DIAG, .cid = uiCid, .id = uiLogId, .ret = code}, log.text);
    return 0;
}

void CMF_ReportEvent(uint32_t uiCid, uint32_t uiEvent, uint32_t uiRet)
{
    Write({.sink = PLT_SINK_LIFE, .cid = uiCid, .id = uiEvent, .ret = uiRet}, "");
}

uint32_t CMF_DBG_GetEventByConstructStage(uint32_t uiStage)
{
    return uiStage;
}

uint32_t CMF_DBG_GetEventByHaMsgType(uint32_t uiMsgType)
{
    return 0x1000 + uiMsgType;
}

uint32_t SSP_EventLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...)
{
    FORMAT(FormatService, log);
    Write({.sink = PLT_SINK_EVENT, .cid = uiCid, .id = uiLogId}, log.text);
    return 0;
}

uint32_t SSP_EventLogVs(uint32_t uiCid, uint32_t uiVsId, uint32_t uiLogId, const char *szFormat, ...)
{
    FORMAT(FormatService, log);
    Write({.sink = PLT_SINK_EVENT_VS, .cid = uiCid, .id = uiLogId}, "vs=" + std::to_string(uiVsId) + " " + log.text);
    return 0;
}

uint32_t SSP_EventLogSecurity(uint32_t uiCid, const void *, uint32_t uiLogId, const char *szFormat, ...)
{
    FORMAT(FormatService, log);
    Write({.sink = PLT_SINK_EVENT_SECURITY, .cid = uiCid, .id = uiLogId}, log.text);
    return 0;
}

void LOG_OutputNotificationInit(LOG_NOTIFICATION *pstNtf)
{
    if (pstNtf)
        *pstNtf = {};
}

uint32_t LOG_OutputNotificationExt(LOG_NOTIFICATION *, uint32_t uiLogId, uint32_t uiVsId, const char *szFormat, ...)
{
    FORMAT(FormatService, log);
    Write({.sink = PLT_SINK_NOTIFY, .id = uiLogId}, "vs=" + std::to_string(uiVsId) + " " + log.text);
    return 0;
}

// The file log is the one log with a sink of its own.
uint32_t CMF_FileLog_Ready(void *, uint32_t, uint32_t)
{
    return 1;
}

void CMF_FileLog(uint32_t uiFileLogId, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_FILE, .id = uiFileLogId}, text);
}

void CMF_FileLog_Flush(void)
{
    SyncLog();
}

void *CMF_FileLog_GetMng(void)
{
    static char manager;
    return &manager;
}

void CMF_FileLog_SuppressTimeOut(void)
{
    SyncLog();
}

void CMF_FileLog_Destroy(void)
{
    SyncLog();
}

void FlowLog_InitCB(FLOWLOG_CB *pstCB)
{
    if (pstCB)
        *pstCB = {};
}

bool FlowLog_LevelCheck(const FLOWLOG_CB *pstCB, uint32_t uiLevel)
{
    return pstCB && pstCB->uiActive && pstCB->uiLevel >= uiLevel;
}

uint32_t FlowLog_GetCBFromActionAtom(FLOWLOG_CB *pstCB, const void *pstRec)
{
    if (!pstCB || !pstRec)
        return PLT_ERR_NULL;
    memcpy(pstCB, pstRec, sizeof(*pstCB));
    pstCB->szName[sizeof(pstCB->szName) - 1] = '\0';
    return 0;
}

void PLT_FlowLogPrint(const FLOWLOG_CB *pstCB, uint32_t uiPara, const char *szFormat, ...)
{
    if (!pstCB || !pstCB->uiActive)
        return;
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_FLOW, .level = pstCB->uiLevel, .id = pstCB->uiFlowId, .ret = uiPara, .item = pstCB->szName},
          text);
}

// Overload notices carry their words in host order behind the head's first 8 bytes.
static uint32_t NoticeWord(const DMS_MSG *pstMsg, uint32_t uiIndex, uint32_t *puiWord)
{
    if (!pstMsg || !puiWord)
        return PLT_ERR_NULL;
    uint32_t offset = 8 + 4 * uiIndex;
    if (DMS_MsgLenGet(pstMsg) < offset + 4)
        return PLT_ERR_DAMAGED;
    memcpy(puiWord, reinterpret_cast<const uint8_t *>(pstMsg) + offset, 4);
    return 0;
}

uint32_t SSP_OverLoadAck(uint32_t uiCid, const DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    Write({.sink = PLT_SINK_MAINTAIN, .cid = uiCid}, "overload notice acknowledged");
    return 0;
}

uint32_t SSP_OverLoadGetType(const DMS_MSG *pstMsg, uint32_t *puiType, uint32_t *puiState)
{
    uint32_t ret = NoticeWord(pstMsg, 0, puiType);
    return ret ? ret : NoticeWord(pstMsg, 1, puiState);
}

uint32_t SSP_GetCpuReliOverLoadInfo(const DMS_MSG *pstMsg, uint32_t *puiLevel)
{
    return NoticeWord(pstMsg, 0, puiLevel);
}

bool SSP_IsOnISSUStateUpgradeSlavePlane(uint32_t uiState, uint32_t uiSubState)
{
    return uiState == 2 && (uiSubState == 3 || uiSubState == 8);
}

uint32_t SSP_PatchRestore(void *)
{
    Write({.sink = PLT_SINK_MAINTAIN}, "no patches to apply");
    return 0;
}

static void (*g_pfnResetHook)(uint32_t uiReason);

void PLT_SetResetHook(void (*pfnHook)(uint32_t uiReason))
{
    g_pfnResetHook = pfnHook;
}

void SSP_ResetBoard(uint32_t uiReason)
{
    Write({.sink = PLT_SINK_MAINTAIN, .id = uiReason}, "board reset");
    SyncLog();
    if (g_pfnResetHook)
        return g_pfnResetHook(uiReason);
    _exit(64); // whoever started the board starts it again
}

static bool g_buildRunSwitch = true;

void PLT_SetBuildRunSwitch(bool bOn)
{
    g_buildRunSwitch = bOn;
}

bool CMF_IsBuildRunSwitchOn(void)
{
    return g_buildRunSwitch;
}

static std::mutex g_filterMutex;
static std::vector<SSP_DEADLOOP_FILTER> g_filters;

// The high-availability framework's messages arrive on two sub-interfaces that mean the same.
static uint8_t SameSubIntf(uint8_t ucIntf, uint8_t ucSubIntf)
{
    return ucIntf == 0 && ucSubIntf == 0x24 ? 0x20 : ucSubIntf;
}

static SSP_DEADLOOP_FILTER *FindFilter(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType)
{
    for (SSP_DEADLOOP_FILTER &filter : g_filters)
        if (filter.ucIntf == ucIntf && filter.ucMsgType == ucMsgType &&
            SameSubIntf(ucIntf, filter.ucSubIntf) == SameSubIntf(ucIntf, ucSubIntf))
            return &filter;
    return nullptr;
}

uint32_t SSP_DBG_DeadloopCreateFilterMsg(const SSP_DEADLOOP_FILTER *pstFilter)
{
    if (!pstFilter)
        return PLT_ERR_NULL;
    std::lock_guard lock(g_filterMutex);
    g_filters.reserve(256); // rows that were handed out stay where they are
    if (SSP_DEADLOOP_FILTER *known = FindFilter(pstFilter->ucIntf, pstFilter->ucSubIntf, pstFilter->ucMsgType))
        *known = *pstFilter;
    else if (g_filters.size() < g_filters.capacity())
        g_filters.push_back(*pstFilter);
    else
        return PLT_ERR_ARGUMENT;
    return 0;
}

const SSP_DEADLOOP_FILTER *PLT_DeadloopFilter(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType)
{
    std::lock_guard lock(g_filterMutex);
    return FindFilter(ucIntf, ucSubIntf, ucMsgType);
}

// The plain sinks: each fills one record and writes it.
#include <cinttypes>
#include <cstring>
#include <mutex>
#include <unistd.h>

#include "platform/log/log_text.h"
#include "platform/message/message.h"
#include "platform/messaging/messaging.h"

using namespace plt;

void CMF_DBG_Report(uint32_t uiLevel, uint32_t uiRet, uint32_t uiPara1, uint32_t uiPara2, const char *szItem,
                    const char *szFile, uint32_t uiLine, const char *szFunc)
{
    std::string text;
    // The numbers appear as a pair or not at all: 3 and 0 give "3 0", while two zeros leave the
    // text empty.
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
    // Same record as a direct report, with the level fixed at 2 and no parameters.
    CMF_DBG_Report(2, uiRet, 0, 0, szItem, szFile, uiLine, szFunc);
}

uint32_t CFG_Printf(const char *szFormat, ...)
{
    // The level is tested before formatting, so a disabled message costs no text. FORMAT declares
    // variables and expects the format parameter to be called szFormat.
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
    // Formatted and written whatever the level; unlike CMF_OutFmtStr, nothing is filtered at this
    // point.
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
    // Only the copy for stderr gets a line end here; the record takes the text as it was
    // formatted.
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

void CMF_ReportMemWarn(uint32_t uiLimitBytes)
{
    // Called after every message, so it looks at the system at most every 10 seconds.
    static uint64_t nextLook, reported;
    uint64_t now = PLT_NowMs();
    if (now < nextLook)
        return;
    // Moved on before the file is opened, so a failed look also waits 10 seconds before the next
    // one.
    nextLook = now + 10'000;
    FILE *file = fopen("/proc/self/statm", "re");
    if (!file)
        return;
    uint64_t pages = 0, resident = 0;
    // The first two fields of statm are the total and the resident size, both counted in pages;
    // only the resident size is compared with the limit.
    int found = fscanf(file, "%" SCNu64 " %" SCNu64, &pages, &resident);
    fclose(file);
    uint64_t used = found == 2 ? resident * sysconf(_SC_PAGESIZE) : 0;
    if (used <= uiLimitBytes) {
        // Back under the limit, the memory of the last warning is cleared, so the next excess is
        // reported whatever its size. A line that could not be parsed counts as 0 bytes and ends
        // up here too.
        reported = 0;
    } else if (used > reported + reported / 10) {
        // Above the limit, a new warning needs growth of more than a tenth: after one at
        // 100,000,000 bytes, the next comes above 110,000,000. This keeps a steady level from
        // filling the log.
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
    // Produces the same record as CMF_Diag for the same arguments; the log does not show which of
    // the two was called.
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
    // A null file name becomes "-", because a std::string must not be built from a null pointer.
    Write({.sink = PLT_SINK_DIAG, .item = szOperation}, std::string(szFile ? szFile : "-") + ": " + text);
}

uint32_t SSP_DiagLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...)
{
    va_list args;
    va_start(args, szFormat);
    // The common line of a code and a text: the code has a field of its own.
    bool hasCode = szFormat && strcmp(szFormat, "%u%s") == 0;
    // Taking the code here moves args on to the text, which "%s" then prints alone. For 5 and
    // "failed" the record gets ret 5 and text "failed"; the plain route would give "5,failed" and
    // ret 0.
    uint32_t code = hasCode ? va_arg(args, uint32_t) : 0;
    LogText log = FormatService(hasCode ? "%s" : szFormat, args);
    va_end(args);
    Write({.sink = PLT_SINK_DIAG, .cid = uiCid, .id = uiLogId, .ret = code}, log.text);
    return 0;
}

void CMF_ReportEvent(uint32_t uiCid, uint32_t uiEvent, uint32_t uiRet)
{
    // An event of this sink consists of numbers alone, so the text stays empty.
    Write({.sink = PLT_SINK_LIFE, .cid = uiCid, .id = uiEvent, .ret = uiRet}, "");
}

uint32_t CMF_DBG_GetEventByConstructStage(uint32_t uiStage)
{
    return uiStage;
}

uint32_t CMF_DBG_GetEventByHaMsgType(uint32_t uiMsgType)
{
    // The offset keeps these events apart from construction stages as long as stages stay below
    // 0x1000: message type 5 becomes 0x1005, stage 5 stays 5.
    return 0x1000 + uiMsgType;
}

uint32_t SSP_EventLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...)
{
    // FormatService rather than FormatPrintf, so the format may hold typed directives and
    // neighbouring values are parted by commas.
    FORMAT(FormatService, log);
    Write({.sink = PLT_SINK_EVENT, .cid = uiCid, .id = uiLogId}, log.text);
    return 0;
}

uint32_t SSP_EventLogVs(uint32_t uiCid, uint32_t uiVsId, uint32_t uiLogId, const char *szFormat, ...)
{
    FORMAT(FormatService, log);
    // The number comes from the caller's argument, not from a directive in the format: 3 puts
    // "vs=3 " before the text.
    Write({.sink = PLT_SINK_EVENT_VS, .cid = uiCid, .id = uiLogId}, "vs=" + std::to_string(uiVsId) + " " + log.text);
    return 0;
}

uint32_t SSP_EventLogSecurity(uint32_t uiCid, const void *, uint32_t uiLogId, const char *szFormat, ...)
{
    FORMAT(FormatService, log);
    Write({.sink = PLT_SINK_EVENT_SECURITY, .cid = uiCid, .id = uiLogId}, log.text);
    return 0;
}

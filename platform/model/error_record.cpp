// The error records of this library.
#include <cstdio>
#include <cstring>
#include <mutex>

#include "platform/log/mass_log.h"
#include "platform/model/table.h"
#include "platform/model/trace.h"
#include "platform/system/system.h"

namespace
{

constexpr uint32_t ERROR_LOG = 0x81510C7, TIMER_EVENT = 90;

// Written to the log as raw bytes and read back the same way by MIM_LIB_MassLog_FmtMimLibErrTrace,
// so both must agree on the layout.
struct ErrorRecord {
    QEB_SYSTIME time;
    uint32_t code, line;
    char function[64], text[64];
};

// Guards g_massLog and is held while the log is used, so the handle cannot be exchanged in the
// middle of a call.
std::mutex g_mutex;
void *g_massLog; // null: error records go nowhere

// Keeps at most N - 1 characters: of a text of 70, a field of 64 gets 63 and the terminator.
template <size_t N> void CopyCut(char (&to)[N], const char *from)
{
    size_t length = strnlen(from, N - 1);
    memcpy(to, from, length);
    to[length] = '\0';
}

} // namespace

namespace model
{

// Gives the code back unchanged, with or without a log, so that callers can write "return
// Report(...)".
uint32_t Report(uint32_t code, const char *what, const char *function, int line)
{
    std::lock_guard lock(g_mutex);
    if (!g_massLog)
        return code;
    ErrorRecord record{};
    QEB_SystimeGet(&record.time);
    record.code = code;
    record.line = static_cast<uint32_t>(line);
    CopyCut(record.function, function);
    CopyCut(record.text, what);
    CMF_MassLog_Mng_CacheOneLog(g_massLog, ERROR_LOG, &record, sizeof record);
    return code;
}

} // namespace model

void MIM_LIB_DBG_RegMimlibMassLogMng(void *hMassLog)
{
    std::lock_guard lock(g_mutex);
    g_massLog = hMassLog;
}

void MIM_LIB_DBG_MassLogFlushAll(void)
{
    std::lock_guard lock(g_mutex);
    if (g_massLog)
        CMF_MassLog_Mng_SuppressTimeOutProc(g_massLog, TIMER_EVENT);
}

uint32_t MIM_LIB_MassLog_FmtMimLibErrTrace(const void *pstRec, char *szOut, uint32_t uiSize, uint32_t uiHeader)
{
    if (!szOut || !uiSize)
        return PLT_ERR_NULL;
    if (uiHeader) {
        snprintf(szOut, uiSize, "Time, Code, Function, Line, Text");
        return PLT_OK;
    }
    // A missing record thus leaves an empty text beside the error.
    szOut[0] = '\0';
    if (!pstRec)
        return PLT_ERR_NULL;
    ErrorRecord record;
    // Copied out because the record in the log need not be aligned for the struct.
    memcpy(&record, pstRec, sizeof record);
    snprintf(szOut, uiSize, "%u-%02u-%02u %02u:%02u:%02u.%03u, 0x%08x, %s, %u, %s", record.time.usYear,
             record.time.ucMonth, record.time.ucDay, record.time.ucHour, record.time.ucMinute, record.time.ucSecond,
             record.time.uiMillSec, record.code, record.function, record.line, record.text);
    return PLT_OK;
}

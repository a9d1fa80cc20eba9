// Mass logs: records that come too often to be written one by one.
#include <cstring>
#include <deque>
#include <map>
#include <mutex>

#include "platform/log/log_text.h"
#include "platform/log/mass_log.h"

using namespace plt;

namespace
{

// One registered log type. The capacity is at least 1, and fresh holds records only while format
// is set, so Flush can call format unchecked.
struct Log {
    uint32_t capacity;
    CMF_MASSLOG_FMT format;
    std::deque<std::vector<uint8_t>> fresh; // cached and not yet written
};

struct Manager {
    uint32_t cid;
    std::map<uint32_t, Log> logs;
    std::mutex lock{}; // workers cache records, too

    void Flush()
    {
        // Held while the format callbacks run. The mutex is not recursive, so a callback must not
        // cache or register records on the same manager.
        std::lock_guard guard(lock);
        for (auto &[id, log] : logs) {
            if (log.fresh.empty())
                continue;
            // Each batch starts with the column line, which the callback writes when it gets a
            // null record and uiHeader 1.
            WriteLine(id, log, nullptr);
            for (const std::vector<uint8_t> &record : log.fresh)
                WriteLine(id, log, record.data());
            log.fresh.clear();
        }
    }

private:
    void WriteLine(uint32_t id, const Log &log, const void *record)
    {
        // Starts as an empty text, so a callback that writes nothing still yields a valid line.
        char line[2048] = "";
        log.format(record, line, sizeof(line), record == nullptr);
        Write({.sink = PLT_SINK_MASS, .cid = cid, .id = id}, line);
    }
};

Manager *Of(void *handle)
{
    return static_cast<Manager *>(handle);
}

} // namespace

void *CMF_MassLog_Mng_Init(uint32_t uiCid, uint32_t, uint32_t, uint32_t)
{
    return PLT_MustFail(PLT_FAIL_ALLOC) ? nullptr : new (std::nothrow) Manager{uiCid, {}};
}

void CMF_MassLog_Mng_Destroy(void *hMassLog)
{
    // Flush needs the manager alive, so records still cached are written before the delete.
    if (hMassLog)
        Of(hMassLog)->Flush();
    delete Of(hMassLog);
}

uint32_t CMF_MassLog_Mng_RegLogType(void *hMassLog, uint32_t uiLogId, uint32_t, uint32_t uiCapacity,
                                    CMF_MASSLOG_FMT pfnFormat, uint32_t)
{
    if (!hMassLog)
        return PLT_ERR_NULL;
    if (!uiCapacity)
        return PLT_ERR_ARGUMENT;
    std::lock_guard guard(Of(hMassLog)->lock);
    // Registering an id again replaces its whole entry, including records cached but not yet
    // written.
    Of(hMassLog)->logs[uiLogId] = {uiCapacity, pfnFormat, {}};
    return 0;
}

uint32_t CMF_MassLog_Mng_CacheOneLog(void *hMassLog, uint32_t uiLogId, const void *pstRec, uint32_t uiSize)
{
    if (!hMassLog || !pstRec)
        return PLT_ERR_NULL;
    std::lock_guard guard(Of(hMassLog)->lock);
    auto found = Of(hMassLog)->logs.find(uiLogId);
    if (found == Of(hMassLog)->logs.end() || !found->second.format)
        return PLT_ERR_ARGUMENT;
    Log &log = found->second;
    // A full log gives up its oldest record: with capacity 2, caching A, B and C leaves B and C.
    // Records arrive singly, so testing for equality is enough.
    if (log.fresh.size() == log.capacity)
        log.fresh.pop_front();
    const auto *bytes = static_cast<const uint8_t *>(pstRec);
    // The bytes are copied, so the caller may reuse its record at once.
    log.fresh.emplace_back(bytes, bytes + uiSize);
    return 0;
}

void CMF_MassLog_Mng_SuppressTimeOutProc(void *hMassLog, uint32_t)
{
    if (hMassLog)
        Of(hMassLog)->Flush();
}

void CMF_MassLogDiagLog(void *, uint32_t uiLogId, const char *szFormat, ...)
{
    FORMAT(FormatPrintf, text);
    Write({.sink = PLT_SINK_DIAG, .id = uiLogId}, text);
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
    // Only the address matters, as a handle that is not null. It points to no Manager, so it must
    // not go to the functions that cast their handle to one.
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

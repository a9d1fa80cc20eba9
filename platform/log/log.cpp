// The one writer behind all sinks: the ring in memory and the board's log file.
#include "platform/log/log.h"

#include <cinttypes>
#include <cstring>
#include <deque>
#include <fcntl.h>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/log/log_text.h"

CMF_LOGGER g_stCmfLogger = {0, 0, 3, 10 * 1024 * 1024, 4, 2, 0, nullptr};

namespace plt
{
namespace
{

constexpr size_t RING_SIZE = 10'000;

const char *const g_sinkNames[PLT_SINK_BUTT] = {
    "",     "report", "debug",   "diag",     "event",  "event-vs", "event-security", "alarm", "box",      "file",
    "mass", "start",  "console", "maintain", "notify", "trace",    "flow",           "life",  "operation"};

struct Record {
    PLT_LOG_REC rec;
    std::string text;
};

struct Writer {
    std::recursive_mutex mutex;
    std::deque<Record> ring;
    std::string path;
    int file = -1;
    uint64_t size = 0;
    uint32_t lost = 0;
};

// Never destroyed: threads and destructors log until the very end of the process.
Writer &TheWriter()
{
    static Writer *writer = new Writer;
    return *writer;
}

template <size_t N> void Cut(char (&field)[N], const char *text)
{
    snprintf(field, N, "%s", text ? text : "");
}

const char *BaseName(const char *path)
{
    const char *slash = path ? strrchr(path, '/') : nullptr;
    return slash ? slash + 1 : path;
}

void AppendQuoted(std::string &line, const std::string &text)
{
    line += '"';
    for (char c : text) {
        switch (c) {
        case '\r':
            line += "\\r";
            break;
        case '\n':
            line += "\\n";
            break;
        case '"':
        case '\\':
            line += '\\';
            [[fallthrough]];
        default:
            line += c;
        }
    }
    line += '"';
}

std::string Line(const PLT_LOG_REC &rec, const std::string &text, uint32_t lost)
{
    char part[192];
    std::string line = FormatTime(rec.stTime);
    if (lost)
        line += " lost=" + std::to_string(lost);
    line += " sink=";
    line += rec.uiSink < PLT_SINK_BUTT ? g_sinkNames[rec.uiSink] : "?";
    auto add = [&](const char *format, uint32_t value) {
        if (value) {
            snprintf(part, sizeof(part), format, value);
            line += part;
        }
    };
    add(" level=%u", rec.uiLevel);
    add(" cid=0x%08x", rec.uiCid);
    add(" id=0x%08x", rec.uiId);
    snprintf(part, sizeof(part), " code=0x%08x", rec.uiRet);
    line += part;
    if (rec.szItem[0]) {
        line += " item=";
        AppendQuoted(line, rec.szItem);
    }
    if (rec.szFile[0]) {
        snprintf(part, sizeof(part), " at=%s:%u:%s", rec.szFile, rec.uiLine, rec.szFunc);
        line += part;
    }
    line += " text=";
    AppendQuoted(line, text);
    line += '\n';
    return line;
}

void Rotate(Writer &writer)
{
    close(writer.file);
    writer.file = -1;
    for (uint32_t n = g_stCmfLogger.uiMaxLogNum; n > 0; --n) {
        std::string from = n == 1 ? writer.path : writer.path + "." + std::to_string(n - 1);
        rename(from.c_str(), (writer.path + "." + std::to_string(n)).c_str());
    }
}

std::string PathOf(const std::string &name)
{
    char root[256];
    if (QEB_GetCommonRootPath(root, sizeof(root)) != 0 || !root[0])
        return {};
    return std::string(root) + "/var/log/" + name;
}

bool OpenFile(Writer &writer)
{
    char name[64];
    snprintf(name, sizeof(name), "cfg_R%uL%u.log", EnvValue(PLT_ENV_RACK), EnvValue(PLT_ENV_LOCATION));
    std::string path = PathOf(name);
    if (path != writer.path) { // another board folder: a test opened a new one
        if (writer.file >= 0)
            close(writer.file);
        writer.file = -1;
        writer.path = path;
    }
    if (writer.file < 0 && !path.empty()) {
        writer.file = open(LogPath(name).c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0640);
        struct stat info {
        };
        writer.size = writer.file >= 0 && fstat(writer.file, &info) == 0 ? info.st_size : 0;
    }
    return writer.file >= 0;
}

void WriteFile(Writer &writer, const PLT_LOG_REC &rec, const std::string &text)
{
    bool detail = rec.uiSink == PLT_SINK_DEBUG || rec.uiSink == PLT_SINK_TRACE;
    if (detail && !(g_stCmfLogger.ucOutFlag & 2))
        return;
    if (!OpenFile(writer)) {
        writer.lost += !writer.path.empty();
        return;
    }
    std::string line = Line(rec, text, writer.lost);
    ssize_t done = write(writer.file, line.data(), line.size());
    if (done != static_cast<ssize_t>(line.size())) {
        ++writer.lost;
        return;
    }
    writer.lost = 0;
    writer.size += line.size();
    if (writer.size >= g_stCmfLogger.uiMaxLogSize)
        Rotate(writer);
}

bool Matches(const Record &record, uint32_t sink, uint32_t id, const char *text)
{
    return (!sink || record.rec.uiSink == sink) && (!id || record.rec.uiId == id) &&
           (!text || record.text.find(text) != std::string::npos || strstr(record.rec.szItem, text));
}

} // namespace

std::string LogPath(const std::string &name)
{
    const std::string path = PathOf(name), folder = path.substr(0, path.rfind('/'));
    if (!path.empty() && access(folder.c_str(), F_OK) != 0) {
        mkdir(folder.substr(0, folder.rfind('/')).c_str(), 0755);
        mkdir(folder.c_str(), 0755);
    }
    return path;
}

void Write(const LogHead &head, const std::string &text)
{
    PLT_LOG_REC rec{};
    rec.uiSink = head.sink;
    rec.uiLevel = head.level;
    rec.uiCid = head.cid;
    rec.uiId = head.id;
    rec.uiRet = head.ret;
    rec.uiLine = head.line;
    Cut(rec.szItem, head.item);
    Cut(rec.szFile, BaseName(head.file));
    Cut(rec.szFunc, head.func);
    PLT_LogWrite(&rec, text.c_str());
}

void SyncLog()
{
    Writer &writer = TheWriter();
    std::lock_guard lock(writer.mutex);
    if (writer.file >= 0)
        fsync(writer.file);
}

} // namespace plt

using namespace plt;

void PLT_LogWrite(const PLT_LOG_REC *pstRec, const char *szText)
{
    if (!pstRec)
        return;
    // What the writer calls may itself want to log: that would never end.
    static thread_local bool busy;
    if (busy)
        return;
    busy = true;
    Record record{*pstRec, szText ? szText : pstRec->szText};
    record.rec.stTime = LocalTime();
    Cut(record.rec.szText, record.text.c_str());
    Writer &writer = TheWriter();
    {
        std::lock_guard lock(writer.mutex);
        WriteFile(writer, record.rec, record.text);
        if (writer.ring.size() == RING_SIZE)
            writer.ring.pop_front();
        if (record.rec.uiSink == PLT_SINK_DEBUG)
            PLT_DebugCopy(record.text.c_str());
        writer.ring.push_back(std::move(record));
    }
    busy = false;
}

uint32_t PLT_LogCount(uint32_t uiSink, uint32_t uiId, const char *szText)
{
    Writer &writer = TheWriter();
    std::lock_guard lock(writer.mutex);
    uint32_t count = 0;
    for (const Record &record : writer.ring)
        count += Matches(record, uiSink, uiId, szText);
    return count;
}

bool PLT_LogLast(uint32_t uiSink, uint32_t uiId, const char *szText, PLT_LOG_REC *pstOut)
{
    Writer &writer = TheWriter();
    std::lock_guard lock(writer.mutex);
    for (auto record = writer.ring.rbegin(); record != writer.ring.rend(); ++record) {
        if (!Matches(*record, uiSink, uiId, szText))
            continue;
        if (pstOut)
            *pstOut = record->rec;
        return true;
    }
    return false;
}

void PLT_LogReset(void)
{
    Writer &writer = TheWriter();
    {
        std::lock_guard lock(writer.mutex);
        writer.ring.clear();
    }
    ResetAlarms();
}

uint32_t CMF_Logger_EnsureInit(void)
{
    if (!g_stCmfLogger.bInit) {
        g_stCmfLogger.bInit = 1;
        PrepareBox();
    }
    return 0;
}

uint32_t APPCFGI_InitDebug(void)
{
    return CMF_Logger_EnsureInit();
}

void CMF_Logger_SetLevel(CMF_LOGGER *pstLogger, uint32_t uiLevel)
{
    if (pstLogger && uiLevel >= 4 && uiLevel <= 8)
        pstLogger->uiLevel = uiLevel;
}

uint32_t CMF_VTRACE_EnableFile(void)
{
    g_stCmfLogger.ucOutFlag |= 2;
    return 0;
}

void CMF_VTRACE_DisableFile(void)
{
    g_stCmfLogger.ucOutFlag &= ~2;
}

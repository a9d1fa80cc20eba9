// The black box: a file that survives restarts, with its history in archives.
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>

#include "platform/log/box.h"
#include "platform/log/log_text.h"

using namespace plt;

namespace
{

// Checked before a write, not after, so the last line may take the file past it.
constexpr off_t BOX_LIMIT = 8 * 1024 * 1024;
constexpr char BOX_HEADING[] = "time\tmodule\tcode\ttext\n";

std::recursive_mutex g_mutex;
bool g_sync;
std::string g_prepared; // the box whose last run has become history

// An empty path means that there is no place for the box; OpenBox then gives up.
std::string BoxPath()
{
    char name[64];
    snprintf(name, sizeof(name), "SystemBoxR%uL%u.log", EnvValue(PLT_ENV_RACK), EnvValue(PLT_ENV_LOCATION));
    return LogPath(name);
}

// Packs one file under its bare name and removes it.
void Pack(const std::string &file)
{
    int code = 0;
    zip_t *archive = zip_open((file + ".zip").c_str(), ZIP_CREATE | ZIP_TRUNCATE, &code);
    if (!archive)
        return;
    // The source only names the file; libzip reads it in zip_close. The file must therefore stay
    // until that has succeeded, and is removed only then.
    zip_source_t *source = zip_source_file(archive, file.c_str(), 0, -1);
    std::string name = file.substr(file.rfind('/') + 1);
    if (!source || zip_file_add(archive, name.c_str(), source, ZIP_FL_OVERWRITE) < 0) {
        // The archive owns the source only after a successful add, so until then it must be freed
        // here.
        zip_source_free(source);
        zip_discard(archive);
    } else if (zip_close(archive) == 0) {
        unlink(file.c_str());
    } else {
        zip_discard(archive);
    }
}

// The member of an archive carries the archive's name, so it is renamed with it.
void MoveArchive(const std::string &from, const std::string &to)
{
    if (rename((from + ".zip").c_str(), (to + ".zip").c_str()) != 0)
        return;
    int code = 0;
    if (zip_t *archive = zip_open((to + ".zip").c_str(), 0, &code)) {
        // Pack puts a single file into each archive, so the member is at index 0.
        zip_file_rename(archive, 0, to.substr(to.rfind('/') + 1).c_str(), 0);
        if (zip_close(archive) != 0)
            zip_discard(archive);
    }
}

// Works from the oldest to the newest, so that each step frees the name the next one needs. With
// location 3, SystemBox.log_3.1.zip becomes SystemBox.log_3.2.zip and replaces the one there,
// SystemBox.log_3 is packed as SystemBox.log_3.1.zip, and the box becomes SystemBox.log_3.
void MakeHistory(const std::string &box)
{
    std::string last = LogPath("SystemBox.log_" + std::to_string(EnvValue(PLT_ENV_LOCATION)));
    MoveArchive(last + ".1", last + ".2");
    if (rename(last.c_str(), (last + ".1").c_str()) == 0)
        Pack(last + ".1");
    rename(box.c_str(), last.c_str());
}

// Gives a descriptor for appending, which the caller closes, or -1. Callers hold g_mutex, since
// this changes g_prepared and may move files.
int OpenBox()
{
    std::string path = BoxPath();
    if (path.empty())
        return -1;
    struct stat info {
    };
    bool exists = stat(path.c_str(), &info) == 0;
    // g_prepared is empty at first, so a box found at the first open is from an earlier run and is
    // moved away. Later only the size or a changed path does this. A box deleted meanwhile is
    // simply made anew, with its heading.
    if (exists && (path != g_prepared || info.st_size >= BOX_LIMIT)) {
        MakeHistory(path);
        exists = false;
    }
    g_prepared = path;
    int file = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
    if (file >= 0 && !exists && write(file, BOX_HEADING, sizeof(BOX_HEADING) - 1) < 0) {
        close(file);
        return -1;
    }
    return file;
}

} // namespace

void plt::PrepareBox()
{
    CMF_SystemBoxInit();
}

// Puts the time in front; the module and code columns must already be in the text. Without a box
// the line is dropped silently.
void plt::WriteBox(const std::string &text)
{
    std::lock_guard lock(g_mutex);
    int file = OpenBox();
    if (file < 0)
        return;
    std::string line = FormatTime(LocalTime()) + "\t" + text + (text.ends_with('\n') ? "" : "\n");
    if (write(file, line.data(), line.size()) > 0 && g_sync)
        fsync(file);
    close(file);
}

// Opening is enough to move the last run into history and write the heading. The result is 0 even
// if the box can't be opened.
uint32_t CMF_SystemBoxInit(void)
{
    std::lock_guard lock(g_mutex);
    int file = OpenBox();
    if (file >= 0)
        close(file);
    return 0;
}

void CMF_WriteBoxOnFailure(const char *szFile, uint32_t uiLine, const char *szFunc, uint32_t uiModule, uint32_t uiRet,
                           const char *szFormat, ...)
{
    va_list args;
    va_start(args, szFormat);
    std::string text = FormatPrintf(szFormat, args);
    va_end(args);
    char head[64];
    // Fills the module and code columns of the heading: module 5 with result 31 gives "5", then
    // "0x0000001f".
    snprintf(head, sizeof(head), "%u\t0x%08x\t", uiModule, uiRet);
    WriteBox(head + text);
    Write({.sink = PLT_SINK_BOX, .id = uiModule, .ret = uiRet, .file = szFile, .func = szFunc, .line = uiLine}, text);
}

static void SwitchSync(bool on)
{
    std::lock_guard lock(g_mutex);
    g_sync = on;
    int file = OpenBox();
    if (file >= 0) {
        // Flushes in both directions: switching on also brings lines written earlier without a
        // sync to the disk.
        fsync(file);
        close(file);
    }
}

void CMF_SystemBoxSyncEnable(void)
{
    SwitchSync(true);
}

void CMF_SystemBoxSyncDisable(void)
{
    SwitchSync(false);
}

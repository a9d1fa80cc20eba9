// Looking at files, scanning, making and deleting folders, temporary folders, disks.
#include <dirent.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <utility>

#include "platform/system/internal.h"

namespace fs = std::filesystem;

// Answers questions about paths, scans folders, makes, moves and deletes them, and measures disks.
// Most functions turn the caller's path into a real one with plt::RealPath and work on that. Names
// reads a folder in one go and sorts it; plt::Matches and the scans build on it, so what happens
// to the folder later does not disturb a loop over the result. A scan lives on the heap from
// KEL_VFS_FindFirst to KEL_VFS_FindClose. Folders are deleted through DeleteFolder, which first
// asks MayDelete. The limit set by PLT_SetDiskFree is shared by plt::HasRoom and FreeBytes.
static_assert(sizeof(KEL_VFS_FIND) == 568);

namespace
{

constexpr uint32_t TEMPORARY_MODE = 0750;
constexpr uint32_t MAX_FREE_KB = 0x3FFFFF; // callers look at the lower 22 bits only

// Without a "/" rfind gives npos, and npos + 1 is 0, so the whole path is the name. "/a/b" gives
// "b", "/a/" an empty name.
std::string NameOf(const std::string &path)
{
    return path.substr(path.rfind('/') + 1);
}

// The names that match, "." and ".." included, in byte order. Failure is not reported: a folder
// that cannot be opened looks like an empty one.
std::vector<std::string> Names(const std::string &folder, const std::string &pattern)
{
    std::vector<std::string> found;
    plt::TryAgain([&] {
        // The block may run more than once; without this a second run would add the names again.
        found.clear();
        DIR *pDir = opendir(folder.c_str());
        if (!pDir)
            return -1;
        // readdir gives null at the end and on failure alike. Only errno tells them apart, so it
        // is cleared before each call.
        for (const dirent *pstEntry; errno = 0, pstEntry = readdir(pDir);)
            if (plt::IsMatch(pattern.c_str(), pstEntry->d_name))
                found.emplace_back(pstEntry->d_name);
        // closedir may change errno, and the block has to end like a system call: 0, or -1 with
        // the reason in errno.
        const int iErrno = errno;
        closedir(pDir);
        errno = iErrno;
        return -(iErrno != 0);
    });
    std::sort(found.begin(), found.end());
    return found;
}

QEB_SYSTIME GmtOf(time_t iSec)
{
    tm parts{};
    gmtime_r(&iSec, &parts);
    // tm counts years from 1900 and months from 0: 124 and 0 become 2024 and 1.
    return {static_cast<uint16_t>(parts.tm_year + 1900), static_cast<uint8_t>(parts.tm_mon + 1),
            static_cast<uint8_t>(parts.tm_mday),         static_cast<uint8_t>(parts.tm_hour),
            static_cast<uint8_t>(parts.tm_min),          static_cast<uint8_t>(parts.tm_sec),
            static_cast<uint8_t>(parts.tm_wday),         0};
}

} // namespace

// Keeps the "/" at the end, so a name can be appended directly: "/a/b" gives "/a/". A path without
// "/" gives an empty text.
std::string plt::FolderOf(const std::string &path)
{
    return path.substr(0, path.rfind('/') + 1);
}

// "*" stands for any characters, "?" for one.
bool plt::IsMatch(const char *szPattern, const char *szName)
{
    // szStar is the pattern behind the last star, szAfter the place in the name where that star
    // stops taking characters. Going back to the last star is enough, as an earlier one gains
    // nothing by taking more. With "*.cfg" and "a.c.cfg" the first ".c" fits, "f" fails against
    // ".", and the star grows until the second ".c" is reached.
    const char *szStar = nullptr, *szAfter = nullptr;
    while (*szName) {
        if (*szPattern == '*') {
            szStar = ++szPattern;
            szAfter = szName;
        } else if (*szPattern == '?' || *szPattern == *szName) {
            szPattern++;
            szName++;
        } else if (szStar) { // let the last star take one character more
            szPattern = szStar;
            szName = ++szAfter;
        } else {
            return false;
        }
    }
    // The name is used up, and stars may stand for nothing: "a*" matches "a".
    while (*szPattern == '*')
        szPattern++;
    return !*szPattern;
}

// Whatever is not a folder counts, devices too. Links are followed, so one to a folder is a
// folder, and one that leads nowhere is neither.
bool plt::IsFile(const std::string &path)
{
    struct stat info;
    return !path.empty() && Stat(path, info) == 0 && !S_ISDIR(info.st_mode);
}

bool plt::IsFolder(const std::string &path)
{
    struct stat info;
    return !path.empty() && Stat(path, info) == 0 && S_ISDIR(info.st_mode);
}

std::vector<std::string> plt::Matches(const std::string &pattern)
{
    std::vector<std::string> names = Names(plt::FolderOf(pattern), NameOf(pattern));
    // Callers delete or list what comes back; with ".." among the names they would reach the
    // parent folder.
    std::erase_if(names, [](const std::string &name) { return name == "." || name == ".."; });
    return names;
}

// ---- Questions --------------------------------------------------------------------------

bool KEL_VFS_IsFileExist(const char *szPath)
{
    return plt::IsFile(plt::RealPath(szPath));
}
bool KEL_VFS_IsDirExist(const char *szPath)
{
    return plt::IsFolder(plt::RealPath(szPath));
}
bool CMF_KEL_VFS_IsDirExist(const char *szPath)
{
    return KEL_VFS_IsDirExist(szPath);
}

uint32_t CFG_IsFileExist(const char *szPath, uint32_t *puiExist, CFG_LOCAL_DATA *)
{
    if (!szPath || !puiExist)
        return PLT_ERR_NULL;
    *puiExist = KEL_VFS_IsFileExist(szPath);
    return PLT_OK;
}

int32_t KEL_VFS_FileLength(const char *szPath)
{
    KEL_FILE_STAT stStat;
    uint32_t uiRet = KEL_VFS_Stat(szPath, &stStat);
    // The top bit makes a failure negative whatever its code: 5 becomes 0x80000005. Sizes stop at
    // INT32_MAX so that a large file does not turn negative.
    return uiRet ? static_cast<int32_t>(uiRet | 0x80000000)
                 : static_cast<int32_t>(std::min<uint64_t>(stStat.ullSize, INT32_MAX));
}

int32_t CMF_FSize(const char *szPath)
{
    return KEL_VFS_FileLength(szPath);
}

uint32_t KEL_VFS_Stat(const char *szPath, KEL_FILE_STAT *pstStat)
{
    if (!szPath || !pstStat)
        return PLT_ERR_NULL;
    struct stat info;
    std::string path = plt::RealPath(szPath);
    if (path.empty())
        return PLT_ERR_ARGUMENT;
    if (plt::Stat(path, info) != 0)
        return plt::CodeOf(errno);
    *pstStat = {
        .ullSize = static_cast<uint64_t>(info.st_size), .uiMode = info.st_mode & 07777, .stGmt = GmtOf(info.st_mtime)};
    return PLT_OK;
}

// The result points into the caller's text and lasts no longer than that. "/a/b" gives "b", "/a/"
// gives null.
const char *CMF_GetFileNameFromPath(const char *szPath)
{
    if (!szPath)
        return nullptr;
    const char *szSlash = strrchr(szPath, '/');
    const char *szName = szSlash ? szSlash + 1 : szPath;
    return *szName ? szName : nullptr;
}

// No size is passed, so szDir has to offer 256 bytes.
uint32_t CMF_GetDirPathFromFullPath(const char *szPath, char *szDir)
{
    return CMF_GetDirPathFromFullPath_Safe(szPath, szDir, 256);
}

uint32_t CMF_GetDirPathFromFullPath_Safe(const char *szPath, char *szDir, uint32_t uiSize)
{
    if (!szPath || !szDir)
        return PLT_ERR_NULL;
    std::string folder = plt::FolderOf(szPath);
    uint32_t uiRet = plt::Give(folder, szDir, uiSize, PLT_ERR_PATH_TOO_LONG);
    return folder.empty() ? PLT_ERR_ARGUMENT : uiRet;
}

uint32_t CMF_GetFirstFile(const char *szDir, char *szPath, uint32_t uiSize)
{
    if (!szDir || !szPath)
        return PLT_ERR_NULL;
    std::string folder = plt::RealPath(szDir);
    while (folder.size() > 1 && folder.back() == '/')
        folder.pop_back();
    // The names are sorted, so the first one that is no folder is the answer.
    for (const std::string &name : plt::Matches(folder + "/*"))
        if (plt::IsFile(folder + "/" + name))
            return plt::Give(folder + "/" + name, szPath, uiSize, PLT_ERR_PATH_TOO_LONG);
    plt::Give("", szPath, uiSize);
    return PLT_ERR_NO_FILE;
}

bool RPMFS_IsFileProtected(const char *szPath)
{
    // Takes "." and ".." out of the text before comparing, so "os/conf/../run/a" counts as
    // "os/run/a". Nothing is looked up on the disk for this step.
    std::string path = fs::path(plt::RealPath(szPath)).lexically_normal();
    std::string os = plt::BoardFolder() + "/qebv8/os/";
    // The "/" at the end of each folder keeps a neighbour such as "conf2" out.
    return path.starts_with(os + "reslink/") || path.starts_with(os + "conf/");
}

uint32_t KEL_VFS_Dir(const char *szDir, char *szText, uint32_t uiSize)
{
    if (!szDir || !szText)
        return PLT_ERR_NULL;
    if (uiSize == 0)
        return PLT_ERR_ARGUMENT;
    // Emptied first, so the caller has a valid text even when the folder is missing.
    szText[0] = '\0';
    std::string folder = plt::RealPath(szDir), text;
    if (!plt::IsFolder(folder))
        return PLT_ERR_NO_FILE;
    for (const std::string &name : plt::Matches(folder + "/*")) {
        KEL_FILE_STAT stStat;
        // An entry may vanish after the names were read; it is left out and the listing goes on.
        if (KEL_VFS_Stat((folder + "/" + name).c_str(), &stStat))
            continue;
        char szTime[36];
        CFG_FormatSystime(&stStat.stGmt, szTime, nullptr);
        std::string line = std::to_string(stStat.ullSize) + " " + std::string(szTime, 19) + " " + name + "\r\n";
        // Equality ends the list too, as the final zero needs a byte. With a size of 100 and 60
        // characters so far, a line of 39 fits and one of 40 does not. Lines are not split.
        if (text.size() + line.size() >= uiSize)
            break;
        text += line;
    }
    return plt::Give(text, szText, uiSize);
}

// ---- Scans ------------------------------------------------------------------------------

namespace
{

// What pvScan points to. Copies of a KEL_VFS_FIND share it, so a step made with one copy moves the
// others on as well.
struct Scan {
    std::string folder;
    std::vector<std::string> names;
    size_t ulNext = 0;
};

// Goes on to the next entry that still exists.
uint32_t Next(Scan &scan, KEL_VFS_FIND *pstFind)
{
    while (scan.ulNext < scan.names.size()) {
        // Counts on before the checks, so an entry that is skipped is not met again.
        const std::string &name = scan.names[scan.ulNext++];
        struct stat info;
        // A name of 256 bytes or more has no room with its final zero. lstat looks at the link
        // itself, so a link that leads nowhere is still an entry and can be found and deleted.
        if (name.size() >= sizeof(pstFind->szName) ||
            plt::TryAgain([&] { return lstat((scan.folder + name).c_str(), &info); }) != 0)
            continue;
        // For a link, size, time and kind are those of its target. The result is not checked,
        // since a missing target does not end the entry.
        if (S_ISLNK(info.st_mode))
            plt::Stat(scan.folder + name, info);
        pstFind->ullSize = static_cast<uint64_t>(info.st_size);
        pstFind->stGmt = GmtOf(info.st_mtime);
        pstFind->uiIsDir = S_ISDIR(info.st_mode);
        plt::Give(name, pstFind->szName, sizeof(pstFind->szName));
        return PLT_OK;
    }
    return PLT_ERR_NO_FILE;
}

} // namespace

uint32_t KEL_VFS_FindFirst(const char *szPattern, KEL_VFS_FIND *pstFind)
{
    if (!szPattern || !pstFind)
        return PLT_ERR_NULL;
    *pstFind = {};
    std::string pattern = plt::RealPath(szPattern);
    if (pattern.empty())
        return PLT_ERR_ARGUMENT;
    // The folder part is taken as it stands, which is why wildcards count in the last part only.
    auto *pScan = new Scan{plt::FolderOf(pattern), Names(plt::FolderOf(pattern), NameOf(pattern))};
    uint32_t uiRet = Next(*pScan, pstFind);
    // Without a match nobody gets the scan, so it is freed here and pvScan stays null. Otherwise
    // it belongs to pstFind until KEL_VFS_FindClose.
    if (uiRet)
        delete pScan;
    else
        pstFind->pvScan = pScan;
    return uiRet;
}

uint32_t KEL_VFS_FindNext(KEL_VFS_FIND *pstFind)
{
    if (!pstFind || !pstFind->pvScan)
        return PLT_ERR_NULL;
    return Next(*static_cast<Scan *>(pstFind->pvScan), pstFind);
}

uint32_t KEL_VFS_FindClose(KEL_VFS_FIND *pstFind)
{
    if (!pstFind)
        return PLT_ERR_NULL;
    // Null is left behind, so closing the same structure twice does no harm. A copy made with
    // memcpy keeps the old pointer and must not be used or closed after this.
    delete static_cast<Scan *>(std::exchange(pstFind->pvScan, nullptr));
    return PLT_OK;
}

bool KEL_VFS_IsSubdir(const KEL_VFS_FIND *pstFind)
{
    return pstFind && pstFind->uiIsDir;
}

// ---- Making and deleting folders --------------------------------------------------------

uint32_t plt::MakeFolders(const std::string &path, uint32_t uiMode)
{
    // A folder that is there keeps its mode.
    if (IsFolder(path))
        return PLT_OK;
    // Without "/" at the end the last one separates folder and parent. A path of nothing but "/",
    // or an empty one, has no name to make.
    size_t ulLast = path.find_last_not_of('/');
    if (ulLast == path.npos)
        return PLT_ERR_ARGUMENT;
    std::string own = path.substr(0, ulLast + 1);
    // Parents come first, one call for each level. "/a/b" makes "/a"; there the "/" is at 0 and
    // the recursion ends.
    if (size_t ulSlash = own.rfind('/'); ulSlash != own.npos && ulSlash > 0)
        if (uint32_t uiRet = MakeFolders(own.substr(0, ulSlash), uiMode))
            return uiRet;
    // mkdir leaves out the bits of the process's creation mask; chmod sets the mode exactly.
    if (mkdir(own.c_str(), uiMode & 07777) == 0)
        return chmod(own.c_str(), uiMode & 07777) == 0 ? PLT_OK : CodeOf(errno);
    // Another process may have made the folder since the first check, which is as good as having
    // made it here.
    return errno == EEXIST && IsFolder(own) ? PLT_OK : CodeOf(errno);
}

uint32_t CMF_KEL_VFS_CreateDir(const char *szDir, uint32_t uiMode)
{
    if (!szDir)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szDir);
    // Mode 0 stands for the default.
    return path.empty() ? PLT_ERR_ARGUMENT : plt::MakeFolders(path, uiMode ? uiMode : plt::FOLDER_MODE);
}

uint32_t KEL_CreateDir(const char *szDir)
{
    return CMF_KEL_VFS_CreateDir(szDir, plt::FOLDER_MODE);
}
int32_t P_QEB_Mkdir(const char *szDir, uint32_t uiMode, uint32_t)
{
    return CMF_KEL_VFS_CreateDir(szDir, uiMode) ? -1 : 0;
}

namespace
{

// What a caller may delete as a whole: anything strictly below one of these folders.
bool MayDelete(const std::string &path)
{
    std::string board = plt::BoardFolder();
    // The path has to be normalized, as "/mnt/../x" would pass by its beginning. The length keeps
    // the roots themselves out: "/mnt/" below the board's folder is refused, "/mnt/a" is accepted.
    for (const char *szRoot : {"/qebv8/os/run/", "/qebv8/os/runbak/", "/mnt/", "/usr/local/", "/opt/qebsys/"})
        if (path.starts_with(board + szRoot) && path.size() > board.size() + strlen(szRoot))
            return true;
    return false;
}

std::vector<std::string> MarkersBelow(const std::string &folder)
{
    // Relies on plt::MarkerOf keeping beginnings: the markers of paths below a folder start like
    // the marker of the folder with "/". That "/" keeps the markers of "/a/bc" out when "/a/b" is
    // asked for.
    const std::string first = plt::MarkerOf(folder + "/");
    std::vector<std::string> markers;
    for (const std::string &name : plt::Matches(plt::FolderOf(first) + "*"))
        if (name.starts_with(NameOf(first)))
            markers.push_back(plt::FolderOf(first) + name);
    return markers;
}

// Deletes a folder with its contents, or with bKeepItself only the contents. A folder that does
// not exist is success.
uint32_t DeleteFolder(const char *szDir, bool bKeepItself)
{
    if (!szDir)
        return PLT_ERR_NULL;
    // ".." has to be gone before MayDelete looks at the path, as that compares only its beginning.
    std::string path = fs::path(plt::RealPath(szDir)).lexically_normal();
    while (path.size() > 1 && path.back() == '/')
        path.pop_back();
    if (!MayDelete(path))
        return PLT_ERR_ARGUMENT;
    std::error_code error;
    // Looks at the name itself, so a link that leads nowhere still counts as there and is removed.
    if (!fs::exists(fs::symlink_status(path, error)))
        return PLT_OK;
    if (plt::IsFile(path))
        return plt::CodeOf(ENOTDIR);

    // Markers go by path, so one left behind would stand for a later file of the same name.
    for (const std::string &marker : MarkersBelow(path))
        unlink(marker.c_str());
    // A link goes itself, whatever stands behind its name: what it leads to may be anywhere.
    if (!bKeepItself || fs::is_symlink(fs::symlink_status(path, error)))
        fs::remove_all(path, error);
    else
        for (const std::string &name : plt::Matches(path + "/*"))
            if (std::error_code own; fs::remove_all(path + "/" + name, own), own)
                error = own;
    // When the folder itself is kept, its entries are tried one after the other despite failures,
    // and the last failure is reported.
    return error ? plt::CodeOf(error.value()) : PLT_OK;
}

} // namespace

uint32_t plt::MoveFolder(const std::string &from, const std::string &to)
{
    // Nothing to move is success, and the target then stays untouched.
    if (!IsFolder(from))
        return PLT_OK;
    // rename does not replace a folder that has something in it. The target must therefore be one
    // that MayDelete accepts; its markers go now, before those of the source take such names.
    if (uint32_t uiRet = DeleteFolder(to.c_str(), false))
        return uiRet;
    if (rename(from.c_str(), to.c_str()) != 0)
        return CodeOf(errno);
    // Only after the rename has succeeded. The beginning that belongs to the old folder is cut off
    // by its length and the new one put in its place; the rest names the file below.
    for (const std::string &marker : MarkersBelow(from))
        rename(marker.c_str(), (MarkerOf(to + "/") + marker.substr(MarkerOf(from + "/").size())).c_str());
    return FlushFolder(to);
}

uint32_t CMF_DeleteDir(const char *szDir)
{
    return DeleteFolder(szDir, false);
}
uint32_t KEL_VFS_DeleteDirEx(const char *szDir)
{
    return DeleteFolder(szDir, false);
}

uint32_t CMF_DeleteDir_Safe(const char *szDir)
{
    // Decided on the caller's text, because DeleteFolder strips the "/". Null and empty are ruled
    // out before the last character is read.
    return DeleteFolder(szDir, szDir && *szDir && szDir[strlen(szDir) - 1] == '/');
}

uint32_t KEL_VFS_SetFileModeEx(const char *szPath, uint32_t uiMode)
{
    if (!szPath)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    if (path.empty())
        return PLT_ERR_ARGUMENT;
    return chmod(path.c_str(), uiMode & 07777) == 0 ? PLT_OK : plt::CodeOf(errno);
}

uint32_t P_QEB_Chown2QEB(const char *szPath, uint32_t)
{
    if (!szPath)
        return PLT_ERR_NULL;
    struct stat board, file;
    std::string path = plt::RealPath(szPath);
    if (path.empty() || stat(plt::BoardFolder().c_str(), &board) != 0)
        return PLT_ERR_ARGUMENT;
    if (stat(path.c_str(), &file) != 0)
        return plt::CodeOf(errno);
    // With nothing to change chown is not called, so a process without the right to change owners
    // succeeds too.
    if (file.st_uid == board.st_uid && file.st_gid == board.st_gid)
        return PLT_OK;
    return chown(path.c_str(), board.st_uid, board.st_gid) == 0 ? PLT_OK : plt::CodeOf(errno);
}

// ---- Temporary folders ------------------------------------------------------------------

namespace
{

uint32_t MakeStamped(const char *szBefore, const char *szAfter, char *szDir, uint32_t uiSize)
{
    char szBase[64];
    if (!szDir)
        return PLT_ERR_NULL;
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szBase, sizeof(szBase)))
        return uiRet;
    QEB_SYSTIME now;
    QEB_Local_SystimeGet(&now);
    // One counter for the three kinds of folder in this process. It tells apart those made within
    // the same second, whichever thread asks.
    static std::atomic<uint32_t> uiCounter;
    for (;;) {
        char szPath[256];
        // Gives names such as "T20240131123456_7_rollback/" under the board's temporary folder.
        snprintf(szPath, sizeof(szPath), "%s/%s%04u%02u%02u%02u%02u%02u_%u%s/", szBase, szBefore, now.usYear,
                 now.ucMonth, now.ucDay, now.ucHour, now.ucMinute, now.ucSecond, ++uiCounter, szAfter);
        // Before the folder is made, so a buffer that is too small leaves no folder behind that
        // nobody knows of.
        if (uint32_t uiRet = plt::Give(szPath, szDir, uiSize, PLT_ERR_PATH_TOO_LONG))
            return uiRet;
        std::string path = plt::RealPath(szPath);
        // mkdir is check and creation in one: it succeeds for one caller only. If the name is
        // taken, the next round keeps the time and takes the next number.
        if (mkdir(path.c_str(), TEMPORARY_MODE) == 0)
            return chmod(path.c_str(), TEMPORARY_MODE) == 0 ? PLT_OK : plt::CodeOf(errno);
        if (errno != EEXIST) { // one of an earlier process is passed over
            szDir[0] = '\0';
            return plt::CodeOf(errno);
        }
    }
}

} // namespace

uint32_t CMF_GetTmpDirByBoard(char *szDir, uint32_t uiSize)
{
    // Set to 0 because the results of the QEB_GetEnvValue calls are not looked at.
    uint32_t uiRack = 0, uiShelf = 0, uiLocation = 0;
    QEB_GetEnvValue(PLT_ENV_RACK, &uiRack);
    QEB_GetEnvValue(PLT_ENV_SHELF, &uiShelf);
    QEB_GetEnvValue(PLT_ENV_LOCATION, &uiLocation);
    char szPath[64];
    // Rack 1, shelf 2 and location 3 give "/mnt/tmpfs/R01B02L3". The name holds no time or
    // counter, so later calls with these values get the same folder.
    snprintf(szPath, sizeof(szPath), "/mnt/tmpfs/R%02uB%02uL%u", uiRack, uiShelf, uiLocation);
    uint32_t uiRet = plt::Give(szPath, szDir, uiSize, PLT_ERR_PATH_TOO_LONG);
    return uiRet ? uiRet : CMF_KEL_VFS_CreateDir(szPath, TEMPORARY_MODE);
}

uint32_t CMF_GetTimestampDir(char *szDir, uint32_t uiSize)
{
    return MakeStamped("T", "", szDir, uiSize);
}
uint32_t CMF_GetUnZipTmpDir(char *szDir, uint32_t uiSize)
{
    return MakeStamped("UT", "", szDir, uiSize);
}
uint32_t CMF_GetRollbackTimestampDir(char *szDir, uint32_t uiSize)
{
    return MakeStamped("T", "_rollback", szDir, uiSize);
}

// ---- Disks ------------------------------------------------------------------------------

namespace
{

std::atomic<uint64_t> g_ullDiskLimit = UINT64_MAX; // bytes that the board's files may take; a test sets it

uint64_t UsedByBoard()
{
    std::string board = plt::BoardFolder(), logs = plt::RunFolder() + "/var/log";
    uint64_t ullUsed = 0;
    std::error_code error;
    // Uses the forms that report errors instead of throwing. If the walk itself fails it ends, and
    // the sum so far is returned.
    for (fs::recursive_directory_iterator at(board, error), end; !error && at != end; at.increment(error)) {
        // Separate from the walk's error: a file that vanishes while it is looked at is left out,
        // and the walk goes on.
        std::error_code own;
        if (at->path() == logs)
            at.disable_recursion_pending(); // how much is reported must not change a test
        else if (at->is_regular_file(own) && !own)
            if (uint64_t ullSize = at->file_size(own); !own)
                ullUsed += ullSize;
    }
    return ullUsed;
}

// Free bytes where the path lies, or will lie.
bool FreeBytes(std::string path, uint64_t &ullFree, uint64_t &ullTotal)
{
    // Goes up to the nearest folder that exists: for "/a/b/c" with only "/a" there, it asks about
    // "/a". The 1 keeps the "/" when the last one is at the start, so "/x" ends at "/".
    while (path.size() > 1 && access(path.c_str(), F_OK) != 0)
        path = path.substr(0, std::max<size_t>(path.rfind('/'), 1));
    struct statvfs disk;
    if (path.empty() || statvfs(path.c_str(), &disk) != 0)
        return false;
    // f_bavail leaves out blocks reserved for privileged processes. Widened before multiplying, so
    // the product does not overflow where the fields are narrower.
    ullFree = static_cast<uint64_t>(disk.f_bavail) * disk.f_frsize;
    ullTotal = static_cast<uint64_t>(disk.f_blocks) * disk.f_frsize;
    // The limit is read once, so a change by another thread cannot come between comparison and
    // subtraction. Free space ends at 0, since unsigned numbers would wrap to a huge value; the
    // total stays that of the disk.
    if (uint64_t ullLimit = g_ullDiskLimit; ullLimit != UINT64_MAX) {
        uint64_t ullUsed = UsedByBoard();
        ullFree = ullLimit > ullUsed ? ullLimit - ullUsed : 0;
    }
    return true;
}

} // namespace

void PLT_SetDiskFree(uint32_t uiKb)
{
    // Kept as a total, so deleting files makes room again. With 100 KB in use, 50 gives a limit of
    // 153,600 bytes. The factor is 64 bits wide because 4,194,304 KB would already overflow 32.
    g_ullDiskLimit = uiKb == UINT32_MAX ? UINT64_MAX : UsedByBoard() + uiKb * 1024ull;
}

bool plt::HasRoom(uint64_t ullBytes)
{
    uint64_t ullLimit = g_ullDiskLimit;
    // Without a limit the answer comes at once and the folders are not walked, which matters as
    // plt::WriteAll asks each time. With a limit of 153,600 and 102,400 in use, 51,200 more bytes
    // pass and 51,201 do not.
    return ullLimit == UINT64_MAX || UsedByBoard() + ullBytes <= ullLimit;
}

bool CMF_IsDiskLow(const char *szPath, uint64_t ullBytes, void *)
{
    uint64_t ullFree, ullTotal;
    // A failed question gives false, the same as enough room.
    return FreeBytes(plt::RealPath(szPath), ullFree, ullTotal) && ullFree < ullBytes;
}

int32_t P_QEB_DiskUsage(const char *szDir, uint32_t *puiTotalKb, uint32_t *puiFreeKb, uint32_t)
{
    uint64_t ullFree, ullTotal;
    // Both results are written only after this check. 8 GiB free are 8,388,608 KB and are reported
    // as 4,194,303.
    if (!puiTotalKb || !puiFreeKb || !FreeBytes(plt::RealPath(szDir), ullFree, ullTotal))
        return -1;
    *puiTotalKb = static_cast<uint32_t>(std::min<uint64_t>(ullTotal / 1024, UINT32_MAX));
    *puiFreeKb = static_cast<uint32_t>(std::min<uint64_t>(ullFree / 1024, MAX_FREE_KB));
    return 0;
}

uint32_t TFSI_GetAllDiskInfo(TFSI_DISK_INFO **ppstDisk, uint32_t *puiNum)
{
    if (!ppstDisk || !puiNum)
        return PLT_ERR_NULL;
    // The array has one entry, which belongs to the caller on success. On failure neither result
    // is touched.
    auto *pstDisk =
        static_cast<TFSI_DISK_INFO *>(QEB_Malloc_F(g_uiQebMemPt, sizeof(TFSI_DISK_INFO), __FILE__, __LINE__));
    if (!pstDisk)
        return PLT_ERR_MEMORY;
    QEB_GetEnvValue(PLT_ENV_SLOT, &pstDisk->uiOwner);
    plt::Give("flash:", pstDisk->szName, sizeof(pstDisk->szName));
    plt::Give(plt::RunFolder() + "/home", pstDisk->szRoot, sizeof(pstDisk->szRoot));
    *ppstDisk = pstDisk;
    *puiNum = 1;
    return PLT_OK;
}

uint32_t TFSI_GetDefaultPath(char *szPath, uint32_t uiSize)
{
    return plt::Give(plt::RunFolder() + "/home/", szPath, uiSize);
}

uint32_t TFSI_TransAbsPath2CfcardPath(const char *szAbs, char *szOut, uint32_t uiSize)
{
    if (!szAbs || !szOut)
        return PLT_ERR_NULL;
    // With "/" at the end, so "home/a" becomes "flash:/a" while a neighbour such as "home2/a"
    // stays as it is.
    std::string home = plt::RunFolder() + "/home/", path = szAbs;
    return plt::Give(path.starts_with(home) ? "flash:/" + path.substr(home.size()) : path, szOut, uiSize,
                     PLT_ERR_PATH_TOO_LONG);
}

uint32_t TFSI_FormatCfcardPath(const char *szPath, char *szOut, uint32_t uiSize)
{
    if (!szPath || !szOut)
        return PLT_ERR_NULL;
    std::string path;
    for (const char *pc = szPath; *pc; pc++)
        if (*pc != '/' || path.empty() || path.back() != '/')
            path += *pc;
    return TFSI_TransAbsPath2CfcardPath(path.c_str(), szOut, uiSize);
}

// The board's folder, the paths in it, and the settings in its board.ini.
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>

#include "platform/system/internal.h"

namespace
{

// A startup file's full path has 128 bytes in several records, a disk's root path 64.
constexpr size_t MAX_ROOT_LENGTH = 57;

constexpr const char *OWN_FOLDERS[] = {
    "protect",
    "mnt/tmpfs",
    "usr/local/omu",
    "opt/qebsys/var/tmp",
    "qebv8/os/conf",
    "qebv8/os/reslink/mim",
    "qebv8/os/reslink/cli",
    "qebv8/os/data",
    "qebv8/os/run/data/app",
    "qebv8/os/run/data/lr/checkpoint",
    "qebv8/os/run/data/minisystem",
    "qebv8/os/run/home/$_checkpoint",
    "qebv8/os/run/home/$_translatefile",
    "qebv8/os/run/var/log",
    "qebv8/os/runbak/data/app",
    "qebv8/os/runbak/data/lr/checkpoint",
    "qebv8/os/runbak/data/minisystem",
    "qebv8/os/runbak/home",
};

struct Board {
    std::recursive_mutex mutex;
    uint32_t uiNumber = 1;
    std::string folder;
    plt::IniFile settings;
    std::map<uint32_t, uint32_t> env; // numbers are asked for all the time
};

Board &TheBoard()
{
    static Board &board = *new Board;
    return board;
}

void ReadEnv(Board &board)
{
    uint32_t uiDatabase = board.env.contains(PLT_ENV_BASE_DB) ? board.env[PLT_ENV_BASE_DB] : UINT32_MAX;
    auto Read = [&](uint32_t uiId, uint32_t uiDefault) {
        const std::string *pText = board.settings.Get("env", std::to_string(uiId));
        board.env[uiId] = pText ? static_cast<uint32_t>(strtoul(pText->c_str(), nullptr, 0)) : uiDefault;
    };
    board.env.clear();
    Read(PLT_ENV_LOCATION, board.uiNumber);
    Read(PLT_ENV_SLOT, board.env[PLT_ENV_LOCATION]);
    Read(PLT_ENV_LOGICAL_SYSTEM, 0);
    Read(PLT_ENV_VIRTUAL_SYSTEM, 0);
    Read(PLT_ENV_RACK, 1);
    Read(PLT_ENV_SHELF, 1);
    Read(PLT_ENV_LS_MODE, 0);
    board.env[PLT_ENV_BASE_DB] = uiDatabase;
}

// Writes a setting to the file, then takes over what the file says. The file's writer asks for
// the board's folder, so it must not run under the board's mutex.
uint32_t Store(const char *szSection, const std::string &key, const std::string &value)
{
    std::string path = plt::BoardFolder() + "/board.ini";
    uint32_t uiRet = plt::IniWrite(path, szSection, key, value);
    Board &board = TheBoard();
    std::lock_guard guard(board.mutex);
    if (uiRet == PLT_OK)
        uiRet = board.settings.Load(path);
    ReadEnv(board);
    return uiRet;
}

// For tests and partners, who have no use for a result.
void StoreOrTell(const char *szSection, const std::string &key, const std::string &value)
{
    if (Store(szSection, key, value) != PLT_OK)
        fprintf(stderr, "%s: cannot store [%s] %s\n", plt::BoardFolder().c_str(), szSection, key.c_str());
}

std::string PdtKey(uint32_t uiItem)
{
    char szKey[16];
    snprintf(szKey, sizeof(szKey), "0x%08X", uiItem);
    return szKey;
}

bool IsBelow(std::string_view path, std::string_view folder)
{
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

} // namespace

uint32_t plt::Give(std::string_view text, char *szOut, size_t ulSize, uint32_t uiTooLong)
{
    if (!szOut)
        return PLT_ERR_NULL;
    if (ulSize == 0)
        return PLT_ERR_ARGUMENT;
    bool bFits = text.size() < ulSize;
    memcpy(szOut, text.data(), bFits ? text.size() : 0);
    szOut[bFits ? text.size() : 0] = '\0';
    return bFits ? PLT_OK : uiTooLong;
}

std::string plt::BoardFolder()
{
    Board &board = TheBoard();
    std::lock_guard guard(board.mutex);
    if (board.folder.empty() && PLT_BoardOpen(nullptr) != 0) {
        fprintf(stderr, "no board folder: set PLT_BOARD to a folder that can be written\n");
        abort();
    }
    return board.folder;
}

std::string plt::RunFolder()
{
    return BoardFolder() + "/qebv8/os/run";
}

std::string plt::Setting(const char *szSection, const char *szKey, const char *szDefault)
{
    BoardFolder();
    Board &board = TheBoard();
    std::lock_guard guard(board.mutex);
    const std::string *pText = board.settings.Get(szSection, szKey);
    return pText ? *pText : szDefault;
}

uint32_t plt::SettingNumber(const char *szSection, const char *szKey, uint32_t uiDefault)
{
    std::string text = Setting(szSection, szKey, "");
    return text.empty() ? uiDefault : static_cast<uint32_t>(strtoul(text.c_str(), nullptr, 0));
}

std::string plt::RealPath(const char *szPath)
{
    if (!szPath || !*szPath)
        return "";
    std::string_view path = szPath;
    std::string folder = BoardFolder(), real;
    if (path.starts_with("$DATA:")) {
        path.remove_prefix(strlen("$DATA:"));
        real = RunFolder() + "/data" + (path.starts_with('/') ? "" : "/") + std::string(path);
    } else if (path[0] != '/') {
        real = RunFolder() + "/" + std::string(path);
    } else if (!IsBelow(path, folder) &&
               (IsBelow(path, "/mnt") || IsBelow(path, "/usr/local/omu") || IsBelow(path, "/opt/qebsys"))) {
        real = folder + std::string(path);
    } else {
        real = path;
    }
    return real.size() < 4096 ? real : "";
}

int PLT_BoardOpen(const char *szFolder)
{
    if (!szFolder || !*szFolder)
        szFolder = getenv("PLT_BOARD");
    std::error_code error;
    std::string folder =
        std::filesystem::absolute(szFolder && *szFolder ? szFolder : "/tmp/qb1", error).lexically_normal();
    while (folder.size() > 1 && folder.back() == '/')
        folder.pop_back();
    if (error || (folder + "/qebv8/os/run").size() > MAX_ROOT_LENGTH)
        return -1;
    for (const char *szOwn : OWN_FOLDERS)
        if (plt::MakeFolders(folder + "/" + szOwn, plt::FOLDER_MODE) != PLT_OK)
            return -1;

    Board &board = TheBoard();
    std::lock_guard guard(board.mutex);
    board.folder = folder;
    board.env.clear();
    uint32_t uiRet = board.settings.Load(folder + "/board.ini");
    ReadEnv(board);
    return uiRet == PLT_OK || uiRet == PLT_ERR_NO_FILE ? 0 : -1;
}

void PLT_BoardNumber(uint32_t uiNumber)
{
    Board &board = TheBoard();
    std::lock_guard guard(board.mutex);
    board.uiNumber = uiNumber;
    ReadEnv(board);
}

void PLT_BoardReboot(void)
{
    std::error_code error;
    for (const auto &entry : std::filesystem::directory_iterator(plt::BoardFolder() + "/mnt/tmpfs", error)) {
        std::error_code ignored;
        std::filesystem::remove_all(entry.path(), ignored);
    }
}

void PLT_EnvSet(uint32_t uiId, uint32_t uiValue)
{
    if (uiId != PLT_ENV_BASE_DB)
        return StoreOrTell("env", std::to_string(uiId), std::to_string(uiValue));
    // The database's identifier holds only as long as the process that opened it.
    plt::BoardFolder();
    std::lock_guard guard(TheBoard().mutex);
    TheBoard().env[uiId] = uiValue;
}

void PLT_PdtSet(uint32_t uiItem, const char *szValue)
{
    if (szValue)
        StoreOrTell("pdt", PdtKey(uiItem), szValue);
}

void PLT_SysSet(const char *szSection, const char *szKey, const char *szValue)
{
    if (szSection && szKey && szValue)
        StoreOrTell(szSection, szKey, szValue);
}

uint32_t PLT_SysNumber(const char *szSection, const char *szKey, uint32_t uiDefault)
{
    return plt::SettingNumber(szSection, szKey, uiDefault);
}

int PLT_RealPath(const char *szPath, char *szOut, uint32_t uiSize)
{
    if (!szOut || uiSize == 0)
        return -1;
    szOut[0] = '\0';
    std::string real = plt::RealPath(szPath);
    return real.empty() || plt::Give(real, szOut, uiSize) != PLT_OK ? -1 : 0;
}

uint32_t QEB_GetEnvValue(uint32_t uiId, uint32_t *puiValue)
{
    if (!puiValue)
        return PLT_ERR_NULL;
    plt::BoardFolder();
    Board &board = TheBoard();
    std::lock_guard guard(board.mutex);
    auto at = board.env.find(uiId);
    *puiValue = at == board.env.end() ? 0 : at->second;
    return at == board.env.end() ? PLT_ERR_ARGUMENT : PLT_OK;
}

uint32_t QEB_GetInfoFromPdt(uint32_t uiItem, char *szValue, uint32_t uiSize)
{
    static const std::map<uint32_t, const char *> mapDefault = {
        {0x80000005, ""},      // current startup file
        {0x80000006, nullptr}, // next startup file: only a product that keeps the name itself has one
        {0x80000009, "default"},
        {0x8000000A, nullptr}, // next adaptation file: likewise
    };
    if (!szValue)
        return PLT_ERR_NULL;
    auto at = mapDefault.find(uiItem);
    if (at == mapDefault.end())
        return PLT_ERR_ARGUMENT;
    plt::BoardFolder();
    Board &board = TheBoard();
    std::lock_guard guard(board.mutex);
    const std::string *pText = board.settings.Get("pdt", PdtKey(uiItem));
    if (!pText && !at->second)
        return PLT_ERR_NOT_FOUND;
    return plt::Give(pText ? pText->c_str() : at->second, szValue, uiSize);
}

uint32_t QEB_SetInfoToPdt(uint32_t uiItem, const char *szValue)
{
    return szValue ? Store("pdt", PdtKey(uiItem), szValue) : PLT_ERR_NULL;
}

uint32_t QEB_GetCommonRootPath(char *szPath, uint32_t uiSize)
{
    return plt::Give(plt::RunFolder(), szPath, uiSize);
}
uint32_t QEB_GetSysWorkPath(char *szPath, uint32_t uiSize)
{
    return plt::Give(plt::RunFolder() + "/", szPath, uiSize);
}
uint32_t QEB_GetProcessCurrentPath(char *szPath, uint32_t uiSize)
{
    return plt::Give(plt::RunFolder(), szPath, uiSize);
}

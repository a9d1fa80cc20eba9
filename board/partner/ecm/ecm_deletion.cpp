// The deletion of a board's configuration data. The board goes on with what is running; its next
// start finds only the file that the request brings, or none.
#include "backup/event/saved_file_event.h"
#include "board/partner/ecm/ecm.h"
#include "file/startup/boot_startup.h"
#include "file/startup/startup_file.h"
#include "frame/state/local_data.h"
#include "platform/depository/configuration_file.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"

namespace board
{
namespace
{

// The old file and its database go only when no start would take them any more: the commits since the
// last save build on both, and a power cut must leave all of the configuration or none.
uint32_t ReplaceStartupFile(const std::string &file)
{
    // Without a file the usual name stays: a save under it takes the deletion back.
    const std::string name = file.empty() ? CFG_DefStartupNameGet(0, g_pstCfgThis) : file.substr(file.rfind('/') + 1);
    char oldName[256] = "", oldPath[256] = "", path[256] = "", database[256] = "";
    uint32_t result = CFG_GetNextStartupFile(0, 0, oldName, g_pstCfgThis);
    if (!result)
        result = CFG_MakeStartupFullPath(0, 0, oldName, oldPath, g_pstCfgThis);
    if (!result)
        result = CFG_MakeStartupFullPath(0, 0, name.c_str(), path, g_pstCfgThis);
    if (!result)
        result = CFG_GetRelDBFileFullPathName(database, g_pstCfgThis);
    if (!result)
        result = file.empty() ? PLT_RemoveFile(path, PLT_FILE_WITH_COPY)
                              : PLT_CopyOver(file.c_str(), path, PLT_FILE_PROTECT | PLT_FILE_WITH_COPY);
    if (!result) {
        TellProductOfStartupFile(0, 0, name.c_str(), g_pstCfgThis);
        result = CFG_UpdateNextStartupFile(0, 0, name.c_str(), g_pstCfgThis);
    }
    if (!result)
        result = PLT_RemoveFile(database, PLT_FILE_WITH_COPY);
    if (!result)
        result = CFG_SetStartupFileCrcToProfile(0, "", g_pstCfgThis);
    if (!result && *oldName && name != oldName)
        result = PLT_RemoveFile(oldPath, PLT_FILE_WITH_COPY);
    // Both boards have the same startup file. A deletion that leaves none is one board's own matter.
    if (!result && !file.empty())
        TellStandbySavedFiles(0, "", g_pstCfgThis);
    return result;
}

} // namespace

// Another board's disk is out of reach from here; board 0 is whichever is the active one.
Task<uint32_t> Ecm::DeleteData(Message request)
{
    constexpr uint16_t BOARD = 1, FILE = 2;
    const uint32_t board = NumberField(ObjectOf(*request), BOARD);
    const std::string file = TextField(ObjectOf(*request), FILE);
    char temporary[256] = "";
    CMF_GetTmpDirByBoard(temporary, sizeof temporary);
    const bool isGood = (!board || board == LOC_GetLocationID()) &&
                        (file.empty() || PLT_PathIn(file.c_str(), {std::string(temporary) + "/"}));
    const uint32_t result = isGood ? ReplaceStartupFile(file) : CFG_ERR_PARA_INVALID;
    Answer(*request, result).Send();
    co_return result;
}

} // namespace board

#include "file/startup/own_start.h"

#include <algorithm>
#include <string>
#include <vector>

#include "file/configuration_file.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/helpers/startup_profile.h"
#include "platform/system/protected_file.h"

namespace
{

constexpr char LIST[] = "data/box/own.list", SECTION[] = "files"; // by number
constexpr char FILES[] = "data/box/own.file*";

std::string KeptFile(size_t ulNo)
{
    return std::string(FILES, strlen(FILES) - 1) + std::to_string(ulNo);
}

// The profile comes first: a start needs it to find the folders of the others.
std::vector<std::string> FilesOfNextStart(CFG_LOCAL_DATA *pstLocal)
{
    std::vector<std::string> paths{CFG_FILE_PROFILE};
    char szPath[CFG_PATH_LEN] = "";
    uint32_t uiVrID = 0;
    do {
        if (CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, uiVrID, szPath, pstLocal) == CFG_OK && *szPath)
            paths.push_back(szPath);
    } while (CFG_GetNextVsStartupKey(uiVrID, &uiVrID, pstLocal) == CFG_OK);
    if (CFG_GetRelDBFileFullPathName(szPath, pstLocal) == CFG_OK)
        paths.push_back(szPath); // it may be that of other software, which this one can't read
    if (FindStartupDatabase(szPath, pstLocal) && std::ranges::find(paths, szPath) == paths.end())
        paths.push_back(szPath);
    std::erase_if(paths, [](const std::string &path) { return !KEL_VFS_IsFileExist(path.c_str()); });
    return paths;
}

} // namespace

uint32_t KeepOwnStart(CFG_LOCAL_DATA *pstLocal)
{
    if (IsOwnStartKept())
        return CFG_OK;
    std::string list = std::string("[") + SECTION + "]\n";
    uint32_t uiRet = CFG_OK;
    size_t ulNo = 0;
    for (const std::string &path : FilesOfNextStart(pstLocal)) {
        if (uiRet = PLT_CopyOver(path.c_str(), KeptFile(ulNo).c_str()); uiRet)
            break;
        list += std::to_string(ulNo++) + "=\"" + path + "\"\n";
    }
    if (!uiRet)
        uiRet = PLT_WriteOver(list, LIST);
    if (uiRet)
        DropOwnStart(); // on a full disk they are in the way of all else
    return Report(uiRet, "KeepOwnStart");
}

bool IsOwnStartKept()
{
    return KEL_VFS_IsFileExist(LIST) && !IsStoreBeingReplaced();
}

uint32_t DropOwnStart()
{
    const uint32_t uiRet = PLT_RemoveFile(LIST, PLT_FILE_GONE_FOR_GOOD);
    Report(PLT_RemoveFiles(FILES), "DropOwnStart"); // a list that stays puts nothing back without them
    return Report(uiRet, "DropOwnStart");
}

void BringBackOwnStart(CFG_LOCAL_DATA *pstLocal)
{
    if (!IsOwnStartKept()) { // the end of a replacement drops the list, if there is one
        KEL_FILE_STAT stList{};
        if (KEL_VFS_Stat(LIST, &stList) == PLT_ERR_NO_FILE)
            Report(PLT_RemoveFiles(FILES), "DropOwnStart");
        return;
    }
    uint32_t uiRole = CFG_HA_ROLE_INVALID;
    const bool bStandby = HAF_GetSelfHaState(pstLocal->ThisCid, &uiRole) == CFG_OK && uiRole == CFG_HA_ROLE_STANDBY;
    char szPath[CFG_PATH_LEN] = "", szDir[CFG_PATH_LEN] = "";
    for (size_t ulNo = 0;
         CFG_GetValueFromProfile(LIST, SECTION, std::to_string(ulNo).c_str(), szPath, sizeof(szPath)) == CFG_OK;
         ++ulNo) {
        const std::string kept = KeptFile(ulNo);
        if (ulNo == 1)
            Report(CFG_EndMovesOfVs(pstLocal), "MovesOfVs");
        if (!KEL_VFS_IsFileExist(kept.c_str())) // it is back already
            continue;
        if (CMF_GetDirPathFromFullPath_Safe(szPath, szDir, sizeof(szDir)) == CFG_OK && !KEL_VFS_IsDirExist(szDir))
            CMF_KEL_VFS_CreateDir(szDir, PLT_MODE_FOLDER);
        // The new backup copy is not flushed. Behind a power cut there may be none, but not that of the other board.
        Report(PLT_RemoveFile(szPath, PLT_FILE_WITH_COPY | PLT_FILE_GONE_FOR_GOOD), "OwnStart");
        // The power may fail before all are back, and the next start may be a standby's, which needs them all.
        uint32_t uiRet = PLT_CopyOver(kept.c_str(), szPath, PLT_FILE_WITH_COPY);
        if (uiRet && !bStandby) // there is no room for two
            uiRet = PLT_MoveOver(kept.c_str(), szPath, PLT_FILE_WITH_COPY);
        Report(uiRet, "OwnStart");
    }
    if (!bStandby)
        DropOwnStart();
}

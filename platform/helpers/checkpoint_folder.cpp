/*
 * Builds the two checkpoint paths of a virtual system from its startup folder and creates these
 * folders. Both path functions go through HomeOf, and the functions that make folders call them
 * with an empty name.
 */
#include "platform/helpers/checkpoint_folder.h"

#include "platform/depository/depository.h"
#include "platform/system/internal.h"

namespace
{

constexpr std::string_view HOME = "home/";

// The startup folder below the root: "home/", or "home/VS_<name>/".
uint32_t HomeOf(uint32_t vs, std::string &home)
{
    char path[plt::PATH_ROOM] = "";
    uint32_t ret = CFG_MakeStartupRelFullPath(OwnLogicalSystem(), vs, "", path, nullptr);
    home = path;
    return ret;
}

uint32_t MakeFolder(const char *path)
{
    constexpr uint32_t MODE = 0750;
    return CMF_KEL_VFS_CreateDir(path, MODE);
}

} // namespace

uint32_t CFG_GetCkpFileRelPath(uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *)
{
    if (!szName || !szOut)
        return PLT_ERR_NULL;
    std::string home;
    uint32_t ret = HomeOf(uiVsId, home);
    // With an empty name the result ends in "/", which CFG_MakeCkpDirReady relies on.
    return ret ? ret : plt::Give(home + "$_checkpoint/" + szName, szOut, plt::PATH_ROOM, PLT_ERR_PATH_TOO_LONG);
}

uint32_t CFG_GetMngCkpFileRelPath(uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *)
{
    if (!szName || !szOut)
        return PLT_ERR_NULL;
    std::string home;
    uint32_t ret = HomeOf(uiVsId, home);
    if (ret)
        return ret;
    // Cuts the 5 characters of "home/", so "home/VS_a/" leaves "VS_a/". The error check must come
    // first: a shorter string would make substr throw.
    std::string own = home.substr(HOME.size()); // "", or "VS_<name>/"
    return plt::Give("data/lr/checkpoint/" + own + szName, szOut, plt::PATH_ROOM, PLT_ERR_PATH_TOO_LONG);
}

uint32_t CFG_MakeCkpDirReady(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    for (auto *folderOf : {CFG_GetCkpFileRelPath, CFG_GetMngCkpFileRelPath}) {
        char folder[plt::PATH_ROOM];
        uint32_t ret = folderOf(uiVsId, "", folder, pstLocal);
        if (!ret)
            ret = MakeFolder(folder);
        if (ret)
            return ret;
    }
    return PLT_OK;
}

uint32_t CFG_MakeAllCkpDirReady(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t OWN_CONFIGURATION = 1;
    DEP_VS_LIST list{};
    // Done before the list is fetched, so the logical system gets its folders even if that fails.
    uint32_t result = CFG_MakeCkpDirReady(0, pstLocal);
    if (uint32_t ret = DEP_VslistGetByVsMode(OWN_CONFIGURATION, &list, pstLocal))
        return result ? result : ret;
    for (uint32_t i = 0; i < list.uiCount; ++i) {
        uint32_t ret = CFG_MakeCkpDirReady(list.puiVsId[i], pstLocal);
        // One failure does not stop the others; the first error is the one returned.
        result = result ? result : ret;
    }
    QEB_Free_F(list.puiVsId, __FILE__, __LINE__);
    return result;
}

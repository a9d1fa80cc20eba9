/*
 * Peels the packages off a startup file one by one, each into its own numbered folder below one
 * temporary folder, which the destructor deletes with everything in it.
 */
#include "platform/system/startup_package.h"

#include "platform/system/system.h"

InnerStartupFile::InnerStartupFile(const char *szPath) : path(szPath)
{
    for (int iDepth = 0;; ++iDepth) {
        const std::string name = PLT_PackedStartupName(path.c_str());
        if (name.empty())
            return;
        if (folder.empty()) {
            char szDir[256] = "";
            if ((uiResult = CMF_GetTimestampDir(szDir, sizeof(szDir))))
                return;
            folder = szDir;
        }
        const std::string level = folder + std::to_string(iDepth) + "/";
        // Depths 0 and 1 are unpacked; a package still found at depth 2 is refused, which also
        // ends the loop.
        uiResult = iDepth < CFG_MOST_PACKAGES ? PLT_TakeOut(path.c_str(), name.c_str(), level.c_str())
                                              : uint32_t{PLT_ERR_UNPACKED_TOO_LARGE};
        if (uiResult) {
            path = szPath;
            return;
        }
        path = level + name;
    }
}

InnerStartupFile::~InnerStartupFile()
{
    if (!folder.empty())
        CMF_DeleteDir(folder.c_str());
}

// A temporary folder that is deleted with everything in it when its owner goes.
#pragma once
#include <string>
#include <utility>

#include "frame/failure.h"

class TemporaryFolder
{
public:
    TemporaryFolder() = default;
    TemporaryFolder(const TemporaryFolder &) = delete;
    TemporaryFolder &operator=(const TemporaryFolder &) = delete;
    ~TemporaryFolder()
    {
        if (!folder.empty())
            CMF_DeleteDir(folder.c_str());
    }

    uint32_t Make()
    {
        char szDir[256] = "";
        if (uint32_t uiRet = CMF_GetTimestampDir(szDir, sizeof(szDir)))
            return uiRet;
        folder = szDir;
        return CFG_OK;
    }

    // Takes the folder over in which somebody has unpacked this file.
    void TakeFolderOf(const char *szPath)
    {
        char szDir[256] = "";
        if (*szPath && CMF_GetDirPathFromFullPath(szPath, szDir) == CFG_OK)
            folder = szDir;
    }

    std::string Path(const char *szName) const { return folder + szName; } // the folder ends with a slash
    const char *Dir() const { return folder.c_str(); }
    std::string Release() { return std::exchange(folder, {}); } // it stays

private:
    std::string folder;
};

/*
 * Lists what matches a path pattern, either files or folders. Both public functions run the same
 * search, which collects each entry and ends the platform's search before it returns.
 */
#include "frame/folder.h"

namespace
{

std::vector<FolderEntry> EntriesLike(const std::string &pattern, bool bFolders)
{
    std::vector<FolderEntry> entries;
    KEL_VFS_FIND stFind;
    if (KEL_VFS_FindFirst(pattern.c_str(), &stFind))
        return entries;
    const std::string folder = pattern.substr(0, pattern.rfind('/') + 1);
    do {
        const std::string name = stFind.szName;
        if (KEL_VFS_IsSubdir(&stFind) == bFolders && name != "." && name != "..")
            entries.push_back({folder + name, name});
    } while (KEL_VFS_FindNext(&stFind) == CFG_OK);
    KEL_VFS_FindClose(&stFind);
    return entries;
}

} // namespace

std::vector<FolderEntry> FilesLike(const std::string &pattern)
{
    return EntriesLike(pattern, false);
}

std::vector<FolderEntry> FoldersLike(const std::string &pattern)
{
    return EntriesLike(pattern, true);
}

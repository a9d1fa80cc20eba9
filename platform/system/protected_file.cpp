#include "platform/system/protected_file.h"

#include "platform/system/internal.h"

namespace
{

constexpr size_t PATH_SIZE = 256;

uint32_t CopyPath(const char *szPath, char (&szCopy)[PATH_SIZE])
{
    return szPath ? CFG_GetSysBackupPath(plt::RealPath(szPath).c_str(), szCopy, nullptr) : plt::NULL_POINTER;
}

template <class Change> uint32_t Replace(const char *szDst, uint32_t uiOptions, Change &&change)
{
    const bool bProtect = (uiOptions & PLT_FILE_PROTECT) || PLT_IsFileProtected(szDst);
    if (uint32_t uiRet = CMF_UndoProtectFile(szDst))
        return uiRet;
    const uint32_t uiRet = change();
    const uint32_t uiProtectRet = bProtect ? CMF_ProtectFile(szDst) : plt::OK;
    if (uiRet == plt::OK && (uiOptions & PLT_FILE_WITH_COPY))
        PLT_RenewBackupCopy(szDst);
    return uiRet ? uiRet : uiProtectRet;
}

} // namespace

uint32_t PLT_MoveOver(const char *szSrc, const char *szDst, uint32_t uiOptions)
{
    return Replace(szDst, uiOptions, [=] {
        return Replace(szSrc, 0, [=] { return CFG_MvOrCopyFileRobust(szSrc, szDst, 1, CFG_MoveFile, nullptr); });
    });
}

uint32_t PLT_CopyOver(const char *szSrc, const char *szDst, uint32_t uiOptions)
{
    return Replace(szDst, uiOptions, [=] { return CMF_CopyFileWithFSync(szSrc, szDst); });
}

uint32_t PLT_WriteOver(std::string_view content, const char *szDst, uint32_t uiOptions)
{
    return Replace(szDst, uiOptions, [=] {
        return PLT_ReplaceFile(szDst, content.empty() ? "" : content.data(), static_cast<uint32_t>(content.size()));
    });
}

uint32_t PLT_RemoveFile(const char *szPath, uint32_t uiOptions)
{
    // The copy goes first: alone it would be taken for all that is left of a lost file.
    if (char szCopy[PATH_SIZE]; (uiOptions & PLT_FILE_WITH_COPY) && CopyPath(szPath, szCopy) == plt::OK)
        PLT_RemoveFile(szCopy);
    return Replace(szPath, 0, [=] { return CMF_VFS_DeleteFile(szPath); });
}

uint32_t PLT_RemoveFiles(const char *szPattern, uint32_t uiOptions)
{
    const std::string pattern = plt::RealPath(szPattern);
    if (pattern.empty())
        return szPattern ? plt::INVALID : plt::NULL_POINTER;
    if (char szCopies[PATH_SIZE]; (uiOptions & PLT_FILE_WITH_COPY) && CopyPath(szPattern, szCopies) == plt::OK)
        PLT_RemoveFiles(szCopies);
    uint32_t uiLast = plt::OK;
    for (const std::string &name : plt::Matches(pattern))
        if (const std::string path = plt::FolderOf(pattern) + name; !plt::IsFolder(path))
            if (uint32_t uiRet = PLT_RemoveFile(path.c_str()))
                uiLast = uiRet;
    return uiLast;
}

uint32_t plt::CopyBetweenAreas(const char *szSrc, const char *szDst)
{
    if (!szSrc || !szDst)
        return NULL_POINTER;
    if (uint32_t uiRet = KEL_CreateDir(FolderOf(RealPath(szDst)).c_str()))
        return uiRet;
    return PLT_CopyOver(szSrc, szDst, PLT_IsFileProtected(szSrc) ? uint32_t{PLT_FILE_PROTECT} : 0);
}

uint32_t PLT_RenewBackupCopy(const char *szPath)
{
    char szCopy[PATH_SIZE];
    const uint32_t uiRet = CopyPath(szPath, szCopy);
    return uiRet ? uiRet : plt::CopyBetweenAreas(szPath, szCopy);
}

uint32_t PLT_TakeBackupCopy(const char *szPath)
{
    char szCopy[PATH_SIZE];
    const uint32_t uiRet = CopyPath(szPath, szCopy);
    return uiRet ? uiRet : plt::CopyBetweenAreas(szCopy, szPath);
}

bool PLT_IsFileProtected(const char *szPath)
{
    const std::string path = plt::RealPath(szPath);
    return plt::IsFile(path) && plt::IsProtected(path);
}

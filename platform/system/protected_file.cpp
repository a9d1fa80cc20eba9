/*
 * Moves, copies, writes and removes files that may be protected and may have a copy in the backup
 * area. Whole-file changes run through Replace, which lifts the protection, makes the change and
 * then protects the file again if it was protected or the caller asks for it. The copy follows
 * only after a change that succeeded, while a removal takes the copy first. PLT_WriteWithin and
 * PLT_KeepRoom bypass Replace and work directly on the file.
 */
#include "platform/system/protected_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/system/internal.h"

namespace
{

uint32_t CopyPath(const char *szPath, char (&szCopy)[plt::PATH_ROOM])
{
    return szPath ? CFG_GetSysBackupPath(plt::RealPath(szPath).c_str(), szCopy, nullptr) : PLT_ERR_NULL;
}

// The result is dropped on purpose. CopyBetweenAreas calls Replace without PLT_FILE_WITH_COPY, so
// the copy is never asked to have a copy of its own.
void FollowInCopy(const char *szPath)
{
    if (char szCopy[plt::PATH_ROOM]; CopyPath(szPath, szCopy) == PLT_OK)
        plt::CopyBetweenAreas(szPath, szCopy, false);
}

template <class Change> uint32_t Replace(const char *szDst, uint32_t uiOptions, Change &&change)
{
    // Asked before the protection is lifted, since afterwards the old state could no longer be
    // read.
    const bool bProtect = (uiOptions & PLT_FILE_PROTECT) || PLT_IsFileProtected(szDst);
    if (uint32_t uiRet = CMF_UndoProtectFile(szDst))
        return uiRet;
    const uint32_t uiRet = change();
    // Runs after a failed change too, so the file doesn't stay unprotected. An error of the change
    // takes precedence over one from here.
    const uint32_t uiProtectRet = bProtect ? CMF_ProtectFile(szDst) : PLT_OK;
    if (uiRet == PLT_OK && (uiOptions & PLT_FILE_WITH_COPY))
        FollowInCopy(szDst);
    return uiRet ? uiRet : uiProtectRet;
}

// A copy that is there needs no new file, and so no flush. It is written only after the file itself is on disk:
// a power cut leaves one of the two whole.
bool RewriteCopy(const char *szPath, std::string_view content)
{
    char szCopy[plt::PATH_ROOM];
    // A copy of a protected file must be protected as well, which plain overwriting can't do.
    // False sends the caller to FollowInCopy.
    if (CopyPath(szPath, szCopy) || PLT_IsFileProtected(szPath))
        return false;
    // Without O_CREAT a missing copy fails here and is made by FollowInCopy instead.
    const int iFd = plt::Open(szCopy, O_WRONLY, 0);
    if (iFd < 0)
        return false;
    // The old content is not truncated first, so its tail has to be cut off: 60 bytes written over
    // 100 leave 40 that ftruncate removes.
    const bool bDone = plt::WriteAll(iFd, content.data(), content.size()) == PLT_OK &&
                       ftruncate(iFd, static_cast<off_t>(content.size())) == 0;
    close(iFd);
    return bDone;
}

} // namespace

uint32_t PLT_MoveOver(const char *szSrc, const char *szDst, uint32_t uiOptions)
{
    auto move = [=] {
        return uiOptions & PLT_FILE_FLUSH_FOLLOWS ? plt::MoveFile(plt::RealPath(szSrc), plt::RealPath(szDst))
                                                  : CFG_MvOrCopyFileRobust(szSrc, szDst, 1, CFG_MoveFile, nullptr);
    };
    // The outer call lifts the protection of the target, the inner one that of the source, before
    // the move runs. The source gets no options, so only the target's copy follows.
    const uint32_t uiRet = Replace(szDst, uiOptions, [=] { return Replace(szSrc, 0, move); });
    return uiRet == PLT_OK && (uiOptions & PLT_FILE_GONE_FOR_GOOD) ? plt::FlushFolder(plt::RealPath(szSrc)) : uiRet;
}

uint32_t PLT_CopyOver(const char *szSrc, const char *szDst, uint32_t uiOptions)
{
    return Replace(szDst, uiOptions, [=] { return CMF_CopyFileWithFSync(szSrc, szDst); });
}

uint32_t PLT_WriteOver(std::string_view content, const char *szDst, uint32_t uiOptions)
{
    // The copy is held back from Replace because the content is still in memory: RewriteCopy can
    // write it without reading the file again.
    const uint32_t uiRet = Replace(szDst, uiOptions & ~PLT_FILE_WITH_COPY, [=] {
        // An empty view may have a null data pointer, so an empty text stands in for it.
        return PLT_ReplaceFile(szDst, content.empty() ? "" : content.data(), static_cast<uint32_t>(content.size()));
    });
    if (uiRet == PLT_OK && (uiOptions & PLT_FILE_WITH_COPY) && !RewriteCopy(szDst, content))
        FollowInCopy(szDst);
    return uiRet;
}

// The caller keeps uiPlace plus the length within the file, as nothing here checks it and a write
// past the end would make the file grow. Protection is not lifted either.
uint32_t PLT_WriteWithin(const char *szPath, uint32_t uiPlace, std::string_view content)
{
    const int iFd = open(plt::RealPath(szPath).c_str(), O_WRONLY | O_CLOEXEC);
    if (iFd < 0)
        return plt::CodeOf(errno);
    const bool bDone = pwrite(iFd, content.data(), content.size(), uiPlace) == static_cast<ssize_t>(content.size()) &&
                       fdatasync(iFd) == 0;
    // errno is read before close, which may change it.
    const uint32_t uiRet = bDone ? PLT_OK : plt::CodeOf(errno);
    close(iFd);
    return uiRet;
}

// The inner call drops PLT_FILE_WITH_COPY, so the recursion ends after one step. Its result is
// ignored: the file goes even if the copy can't.
uint32_t PLT_RemoveFile(const char *szPath, uint32_t uiOptions)
{
    // The copy goes first: alone it would be taken for all that is left of a lost file.
    if (char szCopy[plt::PATH_ROOM]; (uiOptions & PLT_FILE_WITH_COPY) && CopyPath(szPath, szCopy) == PLT_OK)
        PLT_RemoveFile(szCopy, uiOptions & PLT_FILE_GONE_FOR_GOOD);
    return Replace(szPath, 0, [=] {
        const uint32_t uiRet = KEL_DeleteFile(szPath);
        // Only a real deletion needs the flush; a file that was missing skips it and still counts
        // as success.
        if (uiRet == PLT_OK && (uiOptions & PLT_FILE_GONE_FOR_GOOD))
            return plt::FlushFolder(plt::RealPath(szPath));
        return uiRet == PLT_ERR_NO_FILE ? PLT_OK : uiRet;
    });
}

uint32_t PLT_RemoveFiles(const char *szPattern, uint32_t uiOptions)
{
    const std::string pattern = plt::RealPath(szPattern);
    if (pattern.empty())
        return szPattern ? PLT_ERR_ARGUMENT : PLT_ERR_NULL;
    // The copies are matched by the same pattern in their own area, so one whose main file is
    // already gone is removed too.
    if (char szCopies[plt::PATH_ROOM]; (uiOptions & PLT_FILE_WITH_COPY) && CopyPath(szPattern, szCopies) == PLT_OK)
        PLT_RemoveFiles(szCopies);
    uint32_t uiLast = PLT_OK;
    for (const std::string &name : plt::Matches(pattern))
        if (const std::string path = plt::FolderOf(pattern) + name; !plt::IsFolder(path))
            if (uint32_t uiRet = PLT_RemoveFile(path.c_str()))
                uiLast = uiRet;
    return uiLast;
}

uint32_t plt::CopyBetweenAreas(const char *szSrc, const char *szDst, bool bFlush)
{
    if (!szSrc || !szDst)
        return PLT_ERR_NULL;
    if (uint32_t uiRet = KEL_CreateDir(FolderOf(RealPath(szDst)).c_str()))
        return uiRet;
    // Only the source is asked here, because Replace itself keeps a target that was protected that
    // way.
    const uint32_t uiOptions = PLT_IsFileProtected(szSrc) ? uint32_t{PLT_FILE_PROTECT} : 0;
    return Replace(szDst, uiOptions, [=] { return CopyFile(RealPath(szSrc), RealPath(szDst), bFlush); });
}

uint32_t PLT_RenewBackupCopy(const char *szPath)
{
    char szCopy[plt::PATH_ROOM];
    const uint32_t uiRet = CopyPath(szPath, szCopy);
    return uiRet ? uiRet : plt::CopyBetweenAreas(szPath, szCopy);
}

uint32_t PLT_TakeBackupCopy(const char *szPath)
{
    char szCopy[plt::PATH_ROOM];
    const uint32_t uiRet = CopyPath(szPath, szCopy);
    return uiRet ? uiRet : plt::CopyBetweenAreas(szCopy, szPath);
}

bool PLT_IsFileProtected(const char *szPath)
{
    const std::string path = plt::RealPath(szPath);
    // A missing file counts as unprotected, so Replace leaves a new one unprotected unless
    // PLT_FILE_PROTECT is given.
    return plt::IsFile(path) && plt::IsProtected(path);
}

bool PLT_KeepRoom(const char *szPath)
{
    constexpr off_t BLOCK = 4096, ROOM = 16 * BLOCK;
    const std::string path = plt::RealPath(szPath);
    struct stat now = {};
    if (plt::Stat(path, now) == 0 && now.st_size == ROOM)
        return true;
    const int iFd = plt::Open(path, O_WRONLY | O_CREAT, plt::FILE_MODE);
    off_t size = ROOM;
    // Tries 64 KB first, then 4 KB less each time, and counts only the bytes the file lacks: with
    // 8,192 there, the first try needs 57,344 more. If nothing fits, the loop ends at the present
    // size.
    for (; iFd >= 0 && size > now.st_size; size -= BLOCK)
        if (plt::HasRoom(static_cast<uint64_t>(size - now.st_size)) && posix_fallocate(iFd, 0, size) == 0)
            break;
    if (iFd >= 0)
        close(iFd);
    return iFd >= 0 && size == ROOM;
}

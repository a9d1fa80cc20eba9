// Replacing, copying, moving, deleting and protecting files.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>

#include "platform/system/internal.h"

namespace
{

uint32_t RealPair(const char *szSrc, const char *szDst, std::string &src, std::string &dst)
{
    if (!szSrc || !szDst)
        return PLT_ERR_NULL;
    src = plt::RealPath(szSrc);
    dst = plt::RealPath(szDst);
    return src.empty() || dst.empty() ? PLT_ERR_ARGUMENT : PLT_OK;
}

bool IsSameFile(const std::string &a, const std::string &b)
{
    struct stat statA, statB;
    return plt::Stat(a, statA) == 0 && plt::Stat(b, statB) == 0 && statA.st_dev == statB.st_dev &&
           statA.st_ino == statB.st_ino;
}

int Rename(const std::string &from, const std::string &to)
{
    if (PLT_MustFail(PLT_FAIL_RENAME))
        return errno = EIO, -1;
    return plt::TryAgain([&] { return rename(from.c_str(), to.c_str()); });
}

uint32_t Copy(const char *szSrc, const char *szDst, bool bFlush)
{
    std::string src, dst;
    if (uint32_t uiRet = RealPair(szSrc, szDst, src, dst))
        return uiRet;
    return plt::CopyFile(src, dst, bFlush);
}

} // namespace

// ---- Reading ----------------------------------------------------------------------------

uint32_t plt::ReadPieces(const std::string &path, const Sink &sink)
{
    int iFd = plt::Open(path, O_RDONLY, 0);
    if (iFd < 0)
        return plt::CodeOf(errno);
    char acBuf[65536];
    uint32_t uiRet = plt::IsFile(path) ? PLT_OK : PLT_ERR_NO_FILE;
    for (int32_t iLen = 1; uiRet == PLT_OK && iLen > 0;) {
        iLen = KEL_VFS_Read(iFd, acBuf, sizeof(acBuf));
        uiRet = iLen < 0   ? plt::CodeOf(static_cast<int>(KEL_ErrorNoGet()))
                : iLen > 0 ? sink(acBuf, static_cast<size_t>(iLen))
                           : PLT_OK;
    }
    close(iFd);
    return uiRet;
}

uint32_t plt::FlushFolder(const std::string &path)
{
    int iFd = TryAgain([&] { return open(FolderOf(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC); });
    if (iFd < 0)
        return CodeOf(errno);
    const uint32_t uiRet = TryAgain([=] { return fsync(iFd); }) == 0 ? PLT_OK : CodeOf(errno);
    close(iFd);
    return uiRet;
}

// ---- Replacing --------------------------------------------------------------------------

plt::Replacement::Replacement(std::string target, uint32_t uiMode)
    : m_target(std::move(target)), m_new(m_target + ".cpnew")
{
    if (IsProtected(m_target)) {
        m_uiRet = CodeOf(EPERM);
        return;
    }
    // Two writers of one target take turns. Who waited may hold a file that has meanwhile
    // moved to the target, and opens a new one.
    struct stat held, named;
    do {
        if (m_iFd >= 0)
            close(m_iFd);
        m_iFd = Open(m_new, O_WRONLY | O_CREAT, uiMode);
        if (m_iFd < 0) {
            m_uiRet = CodeOf(errno);
            return;
        }
        flock(m_iFd, LOCK_EX);
        named.st_ino = 0;
        if (fstat(m_iFd, &held) != 0 || (Stat(m_new, named) != 0 && errno != ENOENT)) {
            m_uiRet = CodeOf(errno);
            return;
        }
    } while (held.st_ino != named.st_ino);
    if (ftruncate(m_iFd, 0) != 0 || fchmod(m_iFd, uiMode) != 0)
        m_uiRet = CodeOf(errno);
}

plt::Replacement::~Replacement()
{
    if (m_iFd < 0)
        return;
    unlink(m_new.c_str());
    close(m_iFd);
}

uint32_t plt::Replacement::Write(const void *pvBuf, size_t ulLen)
{
    if (m_uiRet == PLT_OK)
        m_uiRet = WriteAll(m_iFd, pvBuf, ulLen);
    return m_uiRet;
}

uint32_t plt::Replacement::Commit(bool bFlush)
{
    // What replaces a file must be on disk before the old one goes: else a power cut loses both.
    if (m_uiRet == PLT_OK && (bFlush || IsFile(m_target)) && fsync(m_iFd) != 0)
        m_uiRet = CodeOf(errno);
    if (m_uiRet == PLT_OK && Rename(m_new, m_target) != 0)
        m_uiRet = CodeOf(errno);
    if (m_uiRet != PLT_OK)
        return m_uiRet; // the destructor removes what was written
    close(m_iFd);
    m_iFd = -1;
    return bFlush ? FlushFolder(m_target) : PLT_OK;
}

// ---- Copying and moving -----------------------------------------------------------------

uint32_t plt::CopyFile(const std::string &src, const std::string &dst, bool bFlush)
{
    if (IsSameFile(src, dst))
        return PLT_OK;
    if (!IsFile(src))
        return CodeOf(ENOENT); // before anything is written
    if (IsFolder(dst))
        return CodeOf(EISDIR);
    Replacement file(dst);
    uint32_t uiRet = file.Result();
    if (uiRet == PLT_OK)
        uiRet = plt::ReadPieces(src, [&](const char *pcData, size_t ulLen) { return file.Write(pcData, ulLen); });
    return uiRet == PLT_OK ? file.Commit(bFlush) : uiRet;
}

uint32_t plt::MoveFile(const std::string &src, const std::string &dst)
{
    if (IsProtected(src) || IsProtected(dst))
        return CodeOf(EPERM);
    if (Rename(src, dst) == 0)
        return PLT_OK;
    if (errno != EXDEV || !IsFile(src))
        return CodeOf(errno);
    uint32_t uiRet = CopyFile(src, dst, true);
    return uiRet == PLT_OK ? RemoveFile(src) : uiRet;
}

uint32_t plt::FlushAndMove(const std::string &from, const std::string &to)
{
    int iFd = TryAgain([&] { return open(from.c_str(), O_RDONLY | O_CLOEXEC); });
    int iRet = iFd < 0 ? -1 : fsync(iFd);
    uint32_t uiRet = iRet == 0 ? MoveFile(from, to) : CodeOf(errno);
    if (iFd >= 0)
        close(iFd);
    return uiRet == PLT_OK ? FlushFolder(to) : uiRet;
}

uint32_t plt::RemoveFile(const std::string &path)
{
    if (IsFolder(path))
        return CodeOf(EISDIR);
    if (IsProtected(path))
        return CodeOf(EPERM);
    return TryAgain([&] { return unlink(path.c_str()); }) == 0 ? PLT_OK : CodeOf(errno);
}

uint32_t CMF_CopyFile(const char *szSrc, const char *szDst)
{
    return Copy(szSrc, szDst, false);
}
uint32_t CMF_CopyFileWithFSync(const char *szSrc, const char *szDst)
{
    return Copy(szSrc, szDst, true);
}

uint32_t CMF_CopyFiles(const char *szPattern, const char *szDir)
{
    std::string pattern, folder;
    if (uint32_t uiRet = RealPair(szPattern, szDir, pattern, folder))
        return uiRet;
    uint32_t uiLast = PLT_OK;
    for (const std::string &name : plt::Matches(pattern)) {
        std::string src = plt::FolderOf(pattern) + name;
        uint32_t uiRet = plt::IsFile(src) ? plt::CopyFile(src, folder + "/" + name, false) : PLT_OK;
        uiLast = uiRet ? uiRet : uiLast;
    }
    return uiLast;
}

uint32_t CMF_MergeFile(const char *szSrc, const char *szDst)
{
    std::string src, dst;
    if (uint32_t uiRet = RealPair(szSrc, szDst, src, dst))
        return uiRet;
    if (!plt::IsFile(src))
        return plt::CodeOf(ENOENT);
    if (IsSameFile(src, dst))
        return PLT_ERR_ARGUMENT; // it would grow without end
    int iFd = plt::Open(dst, O_WRONLY | O_CREAT | O_APPEND, plt::FILE_MODE);
    if (iFd < 0)
        return plt::CodeOf(errno);
    struct stat before;
    fstat(iFd, &before);
    uint32_t uiRet =
        plt::ReadPieces(src, [&](const char *pcData, size_t ulLen) { return plt::WriteAll(iFd, pcData, ulLen); });
    if (uiRet && ftruncate(iFd, before.st_size) != 0) // all of the source or nothing
        plt::CodeOf(errno);
    return close(iFd) != 0 && !uiRet ? plt::CodeOf(errno) : uiRet;
}

uint32_t PLT_ReplaceFile(const char *szPath, const void *pvBuf, uint32_t uiLen)
{
    if (!szPath || !pvBuf)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    if (path.empty())
        return PLT_ERR_ARGUMENT;
    plt::Replacement file(path);
    file.Write(pvBuf, uiLen);
    return file.Commit(true);
}

uint32_t PLT_WriteNewFile(const char *szPath, const void *pvBuf, uint32_t uiLen)
{
    if (!szPath || !pvBuf)
        return PLT_ERR_NULL;
    const std::string path = plt::RealPath(szPath);
    const int iFd = path.empty() ? -1 : plt::Open(path, O_WRONLY | O_CREAT | O_EXCL, plt::FILE_MODE);
    if (iFd < 0)
        return path.empty() ? PLT_ERR_ARGUMENT : plt::CodeOf(errno);
    uint32_t uiRet = plt::WriteAll(iFd, pvBuf, uiLen);
    if (uiRet == PLT_OK && fsync(iFd) != 0)
        uiRet = plt::CodeOf(errno);
    close(iFd);
    if (uiRet)
        unlink(path.c_str());
    return uiRet;
}

uint32_t KEL_Rename(const char *szOld, const char *szNew)
{
    std::string from, to;
    uint32_t uiRet = RealPair(szOld, szNew, from, to);
    return uiRet ? uiRet : plt::FlushAndMove(from, to);
}

// ---- Deleting ---------------------------------------------------------------------------

uint32_t KEL_DeleteFile(const char *szPath)
{
    if (!szPath)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    return path.empty() ? PLT_ERR_ARGUMENT : plt::RemoveFile(path);
}

uint32_t KEL_VFS_DeleteFile(const char *szPath)
{
    return KEL_DeleteFile(szPath);
}

uint32_t CMF_VFS_DeleteFile(const char *szPath)
{
    uint32_t uiRet = KEL_DeleteFile(szPath);
    return uiRet == PLT_ERR_NO_FILE ? PLT_OK : uiRet;
}

uint32_t CMF_DeleteFile(const char *szPattern)
{
    if (!szPattern)
        return PLT_ERR_NULL;
    std::string pattern = plt::RealPath(szPattern);
    if (pattern.empty())
        return PLT_ERR_ARGUMENT;
    uint32_t uiLast = PLT_OK;
    for (const std::string &name : plt::Matches(pattern)) {
        std::string path = plt::FolderOf(pattern) + name;
        uint32_t uiRet = plt::IsFolder(path) ? PLT_OK : plt::RemoveFile(path);
        uiLast = uiRet && uiRet != PLT_ERR_NO_FILE ? uiRet : uiLast;
    }
    return uiLast;
}

uint32_t CMF_DeleteFileWithSize(const char *szPattern, uint32_t uiSize)
{
    if (szPattern && strnlen(szPattern, uiSize) == uiSize)
        return PLT_ERR_ARGUMENT;
    return CMF_DeleteFile(szPattern);
}

uint32_t CFG_DeleteFile(const char *szPath, CFG_LOCAL_DATA *)
{
    return CMF_VFS_DeleteFile(szPath);
}

// ---- Protecting -------------------------------------------------------------------------

// The marker's name is the path in the board's folder.
std::string plt::MarkerOf(const std::string &path)
{
    std::string folder = BoardFolder();
    std::string real = std::filesystem::path(path).lexically_normal();
    if (!real.starts_with(folder + "/"))
        return "";
    std::string name;
    for (char cChar : real.substr(folder.size() + 1)) {
        if (cChar == '/')
            name += '@';
        else if (cChar == '@' || cChar == '%')
            name += cChar == '@' ? "%40" : "%25";
        else
            name += cChar;
    }
    return folder + "/protect/" + name;
}

bool plt::IsProtected(const std::string &path)
{
    struct stat info;
    std::string marker = MarkerOf(path);
    return !marker.empty() && Stat(marker, info) == 0;
}

uint32_t CMF_ProtectFile(const char *szPath)
{
    if (!szPath)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    std::string marker = path.empty() || !plt::IsFile(path) ? "" : plt::MarkerOf(path);
    if (marker.empty())
        return PLT_OK; // nothing there that could be protected
    int iFd = open(marker.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, plt::FILE_MODE);
    if (iFd < 0)
        return plt::CodeOf(errno);
    close(iFd);
    return PLT_OK;
}

uint32_t CMF_UndoProtectFile(const char *szPath)
{
    if (!szPath)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    std::string marker = path.empty() ? "" : plt::MarkerOf(path);
    return marker.empty() || unlink(marker.c_str()) == 0 || errno == ENOENT ? PLT_OK : plt::CodeOf(errno);
}

uint32_t CFG_ProtectFile(const char *szPath, CFG_LOCAL_DATA *)
{
    return CMF_ProtectFile(szPath);
}
uint32_t CFG_UndoProtectFile(const char *szPath, CFG_LOCAL_DATA *)
{
    return CMF_UndoProtectFile(szPath);
}

// ---- With the component's names ---------------------------------------------------------

namespace
{

uint32_t Checked(const char *szSrc, const char *szDst, uint32_t uiOver,
                 uint32_t (*pfnOper)(const std::string &, const std::string &))
{
    std::string src, dst;
    if (uint32_t uiRet = RealPair(szSrc, szDst, src, dst))
        return uiRet;
    if (!uiOver && plt::IsFile(dst))
        return PLT_ERR_EXISTS;
    return pfnOper(src, dst);
}

} // namespace

uint32_t CFG_CopyFile(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *)
{
    return Checked(szSrc, szDst, uiOver,
                   [](const std::string &src, const std::string &dst) { return plt::CopyFile(src, dst, true); });
}

uint32_t CFG_MoveFile(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *)
{
    return Checked(szSrc, szDst, uiOver, plt::FlushAndMove);
}

uint32_t CFG_MvOrCopyFileRobust(const char *szSrc, const char *szDst, uint32_t uiOver, PLT_FILE_OPER pfnOper,
                                CFG_LOCAL_DATA *pstLocal)
{
    if (!pfnOper)
        return PLT_ERR_NULL;
    uint32_t uiRet = pfnOper(szSrc, szDst, uiOver, pstLocal);
    switch (uiRet) {
    case PLT_OK:
    case PLT_ERR_NULL:
    case PLT_ERR_ARGUMENT:
    case PLT_ERR_EXISTS:
    case PLT_ERR_NO_FILE:
    case PLT_ERR_FILE_PROTECTED:
    case PLT_ERR_DISK_FULL:
        return uiRet; // the same again
    default:
        return pfnOper(szSrc, szDst, uiOver, pstLocal);
    }
}

bool CFG_IsSameFile(const char *szA, const char *szB, CFG_LOCAL_DATA *)
{
    std::string a = plt::RealPath(szA), b = plt::RealPath(szB);
    return !a.empty() && !b.empty() && IsSameFile(a, b);
}

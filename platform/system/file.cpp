// Open files: handles (int32_t) and streams (FILE *).
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "platform/system/internal.h"

namespace
{

// Opens, reads, writes and closes files, either by handle or by stream. Both kinds of opening end
// in plt::Open and both kinds of writing in plt::WriteAll, so protection, exact modes and the
// cleaning up after a failed write work alike for them. A failed system call leaves its number in
// errno; plt::CodeOf turns that into a result code and keeps the number here, one per thread, for
// KEL_ErrorNoGet. CodeOf therefore has to see errno before another call can change it. Functions
// that return lengths or handles pass their failure codes through Negative.
thread_local int t_iErrno;

constexpr int TRUNCATED = O_WRONLY | O_CREAT | O_TRUNC;
constexpr int APPENDED = O_WRONLY | O_CREAT | O_APPEND;

// Each entry point has its own table, so a code may work in one and fail in another: 16 opens
// through KEL_VFS_Open but is refused by CMF_FOpen.
struct OpenCode {
    uint32_t uiCode;
    int iFlags;
};
constexpr OpenCode HANDLE_CODES[] = {{1, O_RDONLY}, {26, APPENDED}, {28, TRUNCATED}, {50, TRUNCATED}};
constexpr OpenCode CREATE_CODES[] = {{16, TRUNCATED}, {48, TRUNCATED}};
constexpr OpenCode VFS_CODES[] = {{1, O_RDONLY},   {16, TRUNCATED}, {26, APPENDED},  {28, TRUNCATED},
                                  {48, TRUNCATED}, {50, TRUNCATED}, {112, TRUNCATED}};

// The result of a function whose good results are lengths or handles.
int32_t Negative(uint32_t uiRet)
{
    // To be called with failures only, as even 0 would come out as -1. A code with the top bit set
    // stays itself, so 0x80000005 becomes -2147483643; a code such as 5 would pass for a length
    // and becomes -1.
    if (uiRet == PLT_ERR_DISK_FULL)
        return plt::DISK_FULL_SIGNED;
    int32_t iRet = static_cast<int32_t>(uiRet);
    return iRet < 0 ? iRet : -1;
}

template <size_t N>
int32_t OpenByCode(const char *szPath, uint32_t uiCode, uint32_t uiMode, const OpenCode (&astCodes)[N])
{
    if (!szPath)
        return Negative(PLT_ERR_NULL);
    auto pstCode = std::find_if(astCodes, astCodes + N, [&](const OpenCode &code) { return code.uiCode == uiCode; });
    std::string path = plt::RealPath(szPath);
    // find_if gives the end of the table for an unknown code, so this check has to come before
    // pstCode is used.
    if (pstCode == astCodes + N || path.empty())
        return Negative(PLT_ERR_ARGUMENT);
    int iFd = plt::Open(path, pstCode->iFlags, uiMode);
    return iFd >= 0 ? iFd : Negative(plt::CodeOf(errno));
}

// One read, which may bring fewer bytes than asked for; 0 means the end of the file. The callers
// loop.
ssize_t ReadPiece(int iFd, void *pvBuf, size_t ulLen)
{
    if (PLT_MustFail(PLT_FAIL_READ))
        return errno = EIO, -1;
    return plt::TryAgain([=] { return read(iFd, pvBuf, ulLen); });
}

// Only the first letter and a "+" at any place count, so "r+b" and "rb+" give the same flags.
// Failure is -1 because 0 is O_RDONLY, a good result.
int FlagsOfMode(const char *szMode)
{
    bool bBoth = strchr(szMode, '+');
    switch (szMode[0]) {
    case 'r':
        return bBoth ? O_RDWR : O_RDONLY;
    case 'w':
        return (bBoth ? O_RDWR : O_WRONLY) | O_CREAT | O_TRUNC;
    case 'a':
        return (bBoth ? O_RDWR : O_WRONLY) | O_CREAT | O_APPEND;
    default:
        return -1;
    }
}

} // namespace

// Also called for its side effect alone: the number is kept even where the caller drops the code.
uint32_t plt::CodeOf(int iErrno)
{
    t_iErrno = iErrno;
    switch (iErrno) {
    case ENOENT:
    case ENOTDIR:
        return PLT_ERR_NO_FILE;
    case ENOSPC:
    case EDQUOT:
        return PLT_ERR_DISK_FULL;
    case EBUSY:
    case ETXTBSY:
        return PLT_ERR_FILE_BUSY;
    // plt::Open sets EPERM itself for a protected file, so that refusal gets its code here.
    case EPERM:
        return PLT_ERR_FILE_PROTECTED;
    case ENOMEM:
        return PLT_ERR_MEMORY;
    case ENAMETOOLONG:
        return PLT_ERR_PATH_TOO_LONG;
    default:
        return PLT_ERR_SYSTEM;
    }
}

// Errors that another attempt may not meet again. A full disk is not among them: it needs somebody
// to make room.
bool plt::MayPass(int iErrno)
{
    return iErrno == EIO || iErrno == EMFILE || iErrno == ENFILE || iErrno == ENOMEM || iErrno == EINTR;
}

// The last number that went through plt::CodeOf on this thread. Success does not reset it, and a
// failure found without a system call, such as a null pointer, leaves it as it was.
uint32_t KEL_ErrorNoGet(void)
{
    return static_cast<uint32_t>(t_iErrno);
}

int plt::Stat(const std::string &path, struct stat &info)
{
    return TryAgain([&] { return stat(path.c_str(), &info); });
}

// Tries an existing file first and creates one only when there is none. Creating is a step of its
// own so that the mode is set on a file this call has made, and not on one that was there before.
int plt::Open(const std::string &path, int iFlags, uint32_t uiMode)
{
    bool bWrites = (iFlags & O_ACCMODE) != O_RDONLY;
    if (PLT_MustFail(PLT_FAIL_OPEN) || (bWrites && IsProtected(path))) {
        // Protection wins over the simulated failure, so a protected file gives EPERM even when
        // both apply.
        errno = bWrites && IsProtected(path) ? EPERM : EIO;
        return -1;
    }
    iFlags |= O_CLOEXEC;
    // Another process may create or delete the file between the two opens, which sends the loop
    // round again. The limit ends it for a link that leads nowhere: that is ENOENT to the first
    // open and EEXIST to the second, every time.
    for (int iTry = 0; iTry < 10; iTry++) {
        int iFd = TryAgain([&] { return open(path.c_str(), iFlags & ~O_CREAT); });
        if (iFd >= 0 || errno != ENOENT || !(iFlags & O_CREAT))
            return iFd;
        iFd = TryAgain([&] { return open(path.c_str(), iFlags | O_EXCL, uiMode & 07777); });
        if (iFd >= 0)
            fchmod(iFd, uiMode & 07777); // whatever the process's creation mask takes away
        if (iFd >= 0 || errno != EEXIST)
            return iFd;
    }
    return -1;
}

uint32_t plt::WriteAll(int iFd, const void *pvBuf, size_t ulLen)
{
    struct stat before;
    // Place and length from before the first byte are needed to undo a piece that was written in
    // part. The place is -1 where there is none, as in a pipe.
    off_t iPlace = lseek(iFd, 0, SEEK_CUR);
    if (fstat(iFd, &before) != 0)
        return CodeOf(errno);
    const char *pcData = static_cast<const char *>(pvBuf);
    int iErrno = PLT_MustFail(PLT_FAIL_WRITE) ? EIO : HasRoom(ulLen) ? 0 : ENOSPC;
    // A write may take less than it was given: of 10,000 bytes a nearly full disk may accept 4,096
    // and refuse the rest with the next call. An interrupted write changes neither ulDone nor
    // iErrno and is simply repeated.
    for (size_t ulDone = 0; !iErrno && ulDone < ulLen;) {
        ssize_t iLen = write(iFd, pcData + ulDone, ulLen - ulDone);
        if (iLen > 0)
            ulDone += static_cast<size_t>(iLen);
        else if (iLen == 0 || errno != EINTR)
            iErrno = iLen == 0 ? ENOSPC : errno;
    }
    if (!iErrno)
        return PLT_OK;
    // Callers make room and write the same piece again.
    if (S_ISREG(before.st_mode) && ftruncate(iFd, before.st_size) == 0 && iPlace >= 0)
        lseek(iFd, iPlace, SEEK_SET);
    // From iErrno, because ftruncate and lseek may have changed errno.
    return CodeOf(iErrno);
}

bool plt::ReadAll(const std::string &path, std::string &content)
{
    content.clear();
    int iFd = Open(path, O_RDONLY, 0);
    if (iFd < 0)
        return false;
    struct stat stFile;
    // The size only saves the string from growing step by step. The loop reads until nothing
    // comes, so a file that reports 0 or grows meanwhile is read as well.
    if (fstat(iFd, &stFile) == 0 && stFile.st_size > 0)
        content.reserve(static_cast<size_t>(stFile.st_size));
    char acBuf[65536];
    ssize_t iLen;
    while ((iLen = ReadPiece(iFd, acBuf, sizeof(acBuf))) > 0)
        content.append(acBuf, static_cast<size_t>(iLen));
    // close may change errno, which the caller needs to learn why reading failed. After a failure
    // the content holds what was read until then.
    int iErrno = errno;
    close(iFd);
    errno = iErrno;
    return iLen == 0;
}

// ---- Handles ----------------------------------------------------------------------------

int32_t CMF_FOpen(const char *szPath, uint32_t uiCode, void *, uint32_t uiMode)
{
    // The mode counts only when the file is created; 0 stands for the default.
    return OpenByCode(szPath, uiCode, uiMode ? uiMode : plt::FILE_MODE, HANDLE_CODES);
}

int32_t KEL_VFS_Open(const char *szPath, uint32_t uiCode, uint32_t uiMode)
{
    return OpenByCode(szPath, uiCode, uiMode ? uiMode : plt::FILE_MODE, VFS_CODES);
}

int32_t CMF_KEL_VFS_Create(const char *szPath, uint32_t uiCode)
{
    return OpenByCode(szPath, uiCode, plt::FILE_MODE, CREATE_CODES);
}

int32_t KEL_VFS_Read(int32_t iFd, void *pvBuf, uint32_t uiLen)
{
    if (!pvBuf)
        return Negative(PLT_ERR_NULL);
    // The result is an int32_t, so a greater length could not be reported.
    if (iFd < 0 || uiLen > INT32_MAX)
        return Negative(PLT_ERR_ARGUMENT);
    uint32_t uiDone = 0;
    while (uiDone < uiLen) {
        ssize_t iLen = ReadPiece(iFd, static_cast<char *>(pvBuf) + uiDone, uiLen - uiDone);
        // Bytes read before the failure are in the buffer and the handle has moved on, but their
        // number is not reported.
        if (iLen < 0)
            return Negative(plt::CodeOf(errno));
        if (iLen == 0)
            break;
        uiDone += static_cast<uint32_t>(iLen);
    }
    return static_cast<int32_t>(uiDone);
}

int32_t KEL_VFS_Write(int32_t iFd, const void *pvBuf, uint32_t uiLen)
{
    if (!pvBuf)
        return Negative(PLT_ERR_NULL);
    if (iFd < 0 || uiLen > INT32_MAX)
        return Negative(PLT_ERR_ARGUMENT);
    uint32_t uiRet = plt::WriteAll(iFd, pvBuf, uiLen);
    return uiRet ? Negative(uiRet) : static_cast<int32_t>(uiLen);
}

int32_t CMF_FWriteBuf(int32_t iFd, const void *pvBuf, uint32_t uiLen)
{
    return KEL_VFS_Write(iFd, pvBuf, uiLen);
}

uint32_t KEL_VFS_Close(int32_t iFd)
{
    if (iFd < 0)
        return PLT_ERR_ARGUMENT;
    return close(iFd) == 0 ? PLT_OK : plt::CodeOf(errno);
}

uint32_t CMF_FClose(int32_t iFd)
{
    return KEL_VFS_Close(iFd);
}

// ---- Streams ----------------------------------------------------------------------------

FILE *CMF_VFS_FOpen(const char *szPath, const char *szMode)
{
    std::string path = plt::RealPath(szPath);
    int iFlags = szMode ? FlagsOfMode(szMode) : -1;
    if (path.empty() || iFlags < 0)
        return nullptr;
    int iFd = plt::Open(path, iFlags, plt::FILE_MODE);
    // fdopen neither creates nor empties anything; plt::Open has done that. From here on the
    // handle belongs to the stream, and fclose closes it too.
    FILE *pFile = iFd < 0 ? nullptr : fdopen(iFd, szMode);
    if (pFile)
        return pFile;
    // Keeps the number for KEL_ErrorNoGet before close can change errno.
    plt::CodeOf(errno);
    if (iFd >= 0)
        close(iFd);
    return nullptr;
}

uint32_t CMF_VFS_FClose(FILE *pFile)
{
    if (!pFile)
        return PLT_ERR_NULL;
    // Asked before fclose, after which the stream is gone. It covers an earlier write that failed,
    // fclose the bytes still in the buffer.
    bool bFailed = ferror(pFile);
    if (fclose(pFile) != 0)
        return plt::CodeOf(errno);
    return bFailed ? PLT_ERR_SYSTEM : PLT_OK;
}

int32_t KEL_VFS_FRead(FILE *pFile, void *pvBuf, uint32_t uiLen)
{
    if (!pFile || !pvBuf)
        return Negative(PLT_ERR_NULL);
    if (uiLen > INT32_MAX)
        return Negative(PLT_ERR_ARGUMENT);
    if (PLT_MustFail(PLT_FAIL_READ))
        return Negative(plt::CodeOf(EIO));
    size_t ulLen = fread(pvBuf, 1, uiLen, pFile);
    // A short count alone is the end of the file and a good result; only together with ferror is
    // it a failure.
    return ulLen < uiLen && ferror(pFile) ? Negative(plt::CodeOf(errno)) : static_cast<int32_t>(ulLen);
}

int32_t CMF_VFS_FWrite(FILE *pFile, const void *pvBuf, uint32_t uiLen)
{
    if (!pFile || !pvBuf)
        return Negative(PLT_ERR_NULL);
    if (uiLen > INT32_MAX)
        return Negative(PLT_ERR_ARGUMENT);
    // Past the stream's own buffer, so a full disk is known now and nothing half-written stays.
    if (fflush(pFile) != 0)
        return Negative(plt::CodeOf(errno));
    // Goes to the handle directly, which is why the flush comes first: bytes still in the buffer
    // would otherwise land behind these.
    if (uint32_t uiRet = plt::WriteAll(fileno(pFile), pvBuf, uiLen))
        return Negative(uiRet);
    fseeko(pFile, lseek(fileno(pFile), 0, SEEK_CUR), SEEK_SET); // the stream learns its new place
    return static_cast<int32_t>(uiLen);
}

uint32_t KEL_VFS_FSeek(FILE *pFile, int64_t llOffset, int32_t iWhence)
{
    if (!pFile)
        return PLT_ERR_NULL;
    return fseeko(pFile, llOffset, iWhence) == 0 ? PLT_OK : plt::CodeOf(errno);
}

uint32_t CMF_GetLine(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd)
{
    if (!pFile || !szLine || !puiEnd)
        return PLT_ERR_NULL;
    // Room for one character and the final zero; with less, no call could make progress.
    if (uiSize < 2)
        return PLT_ERR_ARGUMENT;
    uint32_t uiLen = 0;
    int iChar = 0;
    bool bFailed = PLT_MustFail(PLT_FAIL_READ);
    // With a size of 4, "abcdef" and a line end come as "abc", "def" and the line end alone.
    // getc_unlocked takes no lock, so only one thread may use the stream meanwhile.
    while (!bFailed && uiLen < uiSize - 1 && iChar != '\n' && (iChar = getc_unlocked(pFile)) != EOF) {
        bFailed = iChar == '\0'; // not a text: the rest of the line would be lost without a word
        szLine[uiLen++] = static_cast<char>(iChar);
    }
    szLine[uiLen] = '\0';
    // Looks one character ahead, so the flag comes with the last line and not one call later: a
    // file of "a" and a line end gives its line with the flag at 1.
    int iNext = iChar == EOF || bFailed ? EOF : getc_unlocked(pFile);
    if (iNext != EOF)
        ungetc(iNext, pFile);
    *puiEnd = iNext == EOF;
    if (!bFailed && !ferror(pFile))
        return PLT_OK;
    szLine[0] = '\0';
    return PLT_ERR_SHORT_READ;
}

uint32_t CMF_GetLineExtend(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd)
{
    return CMF_GetLine(pFile, szLine, uiSize, puiEnd);
}

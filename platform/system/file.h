// Files, folders and disks.
//
// Every path passes through PLT_RealPath (board.h). Handles (int32_t) and streams (FILE *) don't
// mix. All functions may be called from any thread.
//
// A file that is copied, packed or written as a whole appears complete or not at all: it is
// written beside the target under a name ending in ".cpnew" and takes the target's name when it
// is ready. Nobody needs to delete the target first, and nobody should.
//
// Results: those "of files" in platform/result.h. Functions that give a handle or a length are
// negative on failure, with -1048578 for a full disk.
#pragma once
#include <cstdint>
#include <cstdio>

#include "platform/forward.h"
#include "platform/system/clock.h"

struct KEL_FILE_STAT {
    uint64_t ullSize;
    uint32_t uiMode;
    QEB_SYSTIME stGmt;
};

// A scan and its current entry. It may be copied with memcpy and kept; one copy is closed.
struct KEL_VFS_FIND {
    void *pvScan;
    uint64_t ullSize;
    QEB_SYSTIME stGmt;
    uint32_t uiIsDir;
    char szName[256];
    uint8_t aucResv[280];
};
static_assert(sizeof(KEL_VFS_FIND) == 568);

struct TFSI_DISK_INFO {
    uint32_t uiOwner, uiKind; // usable kinds: 0, 1, 4
    char szName[32], szRoot[64];
};

typedef uint32_t (*PLT_FILE_OPER)(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *pstLocal);

inline constexpr uint32_t PLT_MODE_FILE = 0640; // of configuration files
inline constexpr uint32_t PLT_MODE_FOLDER = 0750;
inline constexpr uint32_t PLT_MODE_OPEN_FOLDER = 0755; // that everybody may look into
inline constexpr uint32_t PLT_OPEN_READ = 1;           // ways of KEL_VFS_Open
inline constexpr uint32_t PLT_OPEN_APPEND = 26;
inline constexpr uint32_t PLT_OPEN_NEW = 28;

extern "C" {

// ---- Handles. Code 1 reads, 26 appends, 28 and 50 write an empty file; for KEL_VFS_Open also 16,
// 48 and 112, which write an empty file. Any other code fails. New files get exactly the given
// mode, 0640 where none is given.
int32_t CMF_FOpen(const char *szPath, uint32_t uiCode, void *hMem, uint32_t uiMode);
int32_t KEL_VFS_Open(const char *szPath, uint32_t uiCode, uint32_t uiMode);
int32_t CMF_KEL_VFS_Create(const char *szPath, uint32_t uiCode); // 16 or 48
// Fewer bytes than asked for only at the end of the file.
int32_t KEL_VFS_Read(int32_t iFd, void *pvBuf, uint32_t uiLen);
// All or nothing: after a failure the file is as it was, so the caller can make room and repeat.
int32_t KEL_VFS_Write(int32_t iFd, const void *pvBuf, uint32_t uiLen);
int32_t CMF_FWriteBuf(int32_t iFd, const void *pvBuf, uint32_t uiLen);
uint32_t KEL_VFS_Close(int32_t iFd); // refuses a negative handle
uint32_t CMF_FClose(int32_t iFd);

// ---- Streams, with the modes of fopen.
FILE *CMF_VFS_FOpen(const char *szPath, const char *szMode);
uint32_t CMF_VFS_FClose(FILE *pFile); // also reports a write that failed only now
int32_t KEL_VFS_FRead(FILE *pFile, void *pvBuf, uint32_t uiLen);
int32_t CMF_VFS_FWrite(FILE *pFile, const void *pvBuf, uint32_t uiLen); // all or nothing, as above
uint32_t KEL_VFS_FSeek(FILE *pFile, int64_t llOffset, int32_t iWhence);

// The next line with its line end, as it stands in the file; a longer one comes in pieces. The end
// flag is 1 when nothing follows; at the end the line is empty. PLT_ERR_SHORT_READ: cannot be read, or is
// no text.
uint32_t CMF_GetLine(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd);
uint32_t CMF_GetLineExtend(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd);
// With check 1 a control character in the line gives 0x0080029D; the line is there to be shown.
uint32_t CFG_GetLine(FILE *pFile, char *szLine, uint32_t uiSize, uint32_t *puiEnd, uint32_t uiCheck,
                     CFG_LOCAL_DATA *pstLocal);
// As many lines as fit, at most uiMaxLines. The buffer needs 1,026 bytes or more; its size becomes
// the text's length plus 1. An integrity line at the start is left out.
uint32_t CFG_GetTxtContext(FILE *pFile, char *szText, uint32_t uiMaxLines, uint32_t *puiSize, uint32_t *puiEnd,
                           uint32_t uiCheck, CFG_LOCAL_DATA *pstLocal);

// ---- Looking at files. A folder is no file.
bool KEL_VFS_IsFileExist(const char *szPath);
bool KEL_VFS_IsDirExist(const char *szPath);
bool CMF_KEL_VFS_IsDirExist(const char *szPath);
uint32_t CFG_IsFileExist(const char *szPath, uint32_t *puiExist, CFG_LOCAL_DATA *pstLocal); // missing is no failure
bool CFG_IsSameFile(const char *szA, const char *szB, CFG_LOCAL_DATA *pstLocal);            // not the same text
// Length on disk: flush an open file first. At most 0x7FFFFFFF; negative when the file is missing.
int32_t KEL_VFS_FileLength(const char *szPath);
int32_t CMF_FSize(const char *szPath);
uint32_t KEL_VFS_Stat(const char *szPath, KEL_FILE_STAT *pstStat);

// Scan of a folder; "*" and "?" count in the last part of the pattern. The entries are those of the
// first call, sorted by name, so the caller may delete what it finds. "." and ".." are among them
// when the pattern matches. PLT_ERR_NO_FILE: no match, and nothing to close; later: no further entry.
uint32_t KEL_VFS_FindFirst(const char *szPattern, KEL_VFS_FIND *pstFind);
uint32_t KEL_VFS_FindNext(KEL_VFS_FIND *pstFind);
uint32_t KEL_VFS_FindClose(KEL_VFS_FIND *pstFind);
bool KEL_VFS_IsSubdir(const KEL_VFS_FIND *pstFind);

uint32_t KEL_VFS_Dir(const char *szDir, char *szText, uint32_t uiSize);      // a listing for a log, cut when full
uint32_t CMF_GetFirstFile(const char *szDir, char *szPath, uint32_t uiSize); // by name
const char *CMF_GetFileNameFromPath(const char *szPath);                     // null when no name is in it
// The folder with its "/". A path without one is a failure. The first gives at most 255 characters.
uint32_t CMF_GetDirPathFromFullPath(const char *szPath, char *szDir);
uint32_t CMF_GetDirPathFromFullPath_Safe(const char *szPath, char *szDir, uint32_t uiSize);

// ---- Copying and moving. Copying a file onto itself changes nothing; the target's folder must exist.
uint32_t CMF_CopyFile(const char *szSrc, const char *szDst);
uint32_t CMF_CopyFileWithFSync(const char *szSrc, const char *szDst); // is on disk when it returns
uint32_t CMF_CopyFiles(const char *szPattern, const char *szDir);
uint32_t CMF_MergeFile(const char *szSrc, const char *szDst); // appends the source, all of it or nothing
uint32_t KEL_Rename(const char *szOld, const char *szNew);
// Without uiOver an existing target gives PLT_ERR_EXISTS. The copy is on disk when it returns.
uint32_t CFG_CopyFile(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MoveFile(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *pstLocal);
// Runs one of the two, and once more after a failure that may have passed.
uint32_t CFG_MvOrCopyFileRobust(const char *szSrc, const char *szDst, uint32_t uiOver, PLT_FILE_OPER pfnOper,
                                CFG_LOCAL_DATA *pstLocal);

// Writes a whole file. It is on disk when it takes the place of the one before.
uint32_t PLT_ReplaceFile(const char *szPath, const void *pvBuf, uint32_t uiLen);
// Writes a file that isn't there yet, with a single flush: that of a new file takes its name along on Linux's
// file systems with a journal, though POSIX does not promise it. For one that counts only when another file
// names it: a power cut may leave a part of it.
uint32_t PLT_WriteNewFile(const char *szPath, const void *pvBuf, uint32_t uiLen);

// ---- Deleting. For the first two a missing file is a failure, for all others it is success.
uint32_t KEL_DeleteFile(const char *szPath);
uint32_t KEL_VFS_DeleteFile(const char *szPath);
uint32_t CMF_VFS_DeleteFile(const char *szPath);
uint32_t CFG_DeleteFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
// Every file that matches; the last failure, after all have been tried.
uint32_t CMF_DeleteFile(const char *szPattern);
uint32_t CMF_DeleteFileWithSize(const char *szPattern, uint32_t uiSize);
// A folder with everything below it; links are removed, not followed. PLT_ERR_ARGUMENT for anything that
// does not lie inside one of the board's own folders. With "/" at the end, the second leaves the
// folder itself, empty.
uint32_t CMF_DeleteDir(const char *szDir);
uint32_t CMF_DeleteDir_Safe(const char *szDir);
uint32_t KEL_VFS_DeleteDirEx(const char *szDir);

// ---- Folders with their parents; 0 when the folder exists.
uint32_t KEL_CreateDir(const char *szDir);
uint32_t CMF_KEL_VFS_CreateDir(const char *szDir, uint32_t uiMode);
int32_t P_QEB_Mkdir(const char *szDir, uint32_t uiMode, uint32_t uiFlag); // 0 or -1

uint32_t KEL_VFS_SetFileModeEx(const char *szPath, uint32_t uiMode);
uint32_t P_QEB_Chown2QEB(const char *szPath, uint32_t uiFlag); // to the owner of the board's folder

// ---- Protection. A protected file cannot be written, replaced, renamed or deleted by any process
// of the board until the protection is lifted; its mode can be changed, and deleting its folder
// takes it along. Both give 0 when nothing changes, also for a missing file.
uint32_t CMF_ProtectFile(const char *szPath);
uint32_t CMF_UndoProtectFile(const char *szPath);
uint32_t CFG_ProtectFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UndoProtectFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
bool RPMFS_IsFileProtected(const char *szPath); // belongs to an installed package: leave its protection alone

// ---- Temporary folders; they exist on return. The board's own comes without "/" at the end. The
// others are new each time and come with one; who asks for one deletes it.
uint32_t CMF_GetTmpDirByBoard(char *szDir, uint32_t uiSize);
uint32_t CMF_GetTimestampDir(char *szDir, uint32_t uiSize);
uint32_t CMF_GetUnZipTmpDir(char *szDir, uint32_t uiSize);
uint32_t CMF_GetRollbackTimestampDir(char *szDir, uint32_t uiSize); // name ends in "_rollback"

// ---- Disks. The path may not exist yet. A question that cannot be answered is "not low".
bool CMF_IsDiskLow(const char *szPath, uint64_t ullBytes, void *hMem);
// Free space is reported as at most 0x3FFFFF KB: callers look at no more than 22 bits. Negative on failure.
int32_t P_QEB_DiskUsage(const char *szDir, uint32_t *puiTotalKb, uint32_t *puiFreeKb, uint32_t uiFlag);
// From now on the board's files, without its logs, may grow by so much; 0xFFFFFFFF ends it.
void PLT_SetDiskFree(uint32_t uiKb);
uint32_t TFSI_GetAllDiskInfo(TFSI_DISK_INFO **ppstDisk, uint32_t *puiNum); // the caller frees the array
uint32_t TFSI_GetDefaultPath(char *szPath, uint32_t uiSize);               // a session's first working folder
// "flash:/x" for a file in run/home, the second also without double "/"; other paths as they are.
uint32_t TFSI_TransAbsPath2CfcardPath(const char *szAbs, char *szOut, uint32_t uiSize);
uint32_t TFSI_FormatCfcardPath(const char *szPath, char *szOut, uint32_t uiSize);

// ---- Security contexts. The machine has none: "not enabled", and all others -1. A test may switch
// on a set that is kept in memory.
uint32_t CFG_IsSelinuxEnabled(void);
int32_t CFG_Getfilecon(const char *szPath, char **pszContext, CFG_LOCAL_DATA *pstLocal);
int32_t CFG_Setfilecon(const char *szPath, const char *szContext, CFG_LOCAL_DATA *pstLocal);
void CFG_FreeCon(char *szContext);
int32_t CFG_SelinuxRestorecon(const char *szPath, uint32_t uiFlags, CFG_LOCAL_DATA *pstLocal);
void PLT_SetSelinux(bool bOn);

} // extern "C"

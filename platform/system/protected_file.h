// Replacing and removing a file that may be protected and may have a copy in the backup area, which
// lies at the same path below "runbak". Whoever owns a file changes it here, and lifts no protection
// itself. What is put in place is on disk when the function returns.
#pragma once
#include <cstdint>
#include <string_view>

enum PLT_FILE_OPTION : uint32_t {
    // The file is protected afterwards. Without this it is as it was before, whatever became of the change.
    PLT_FILE_PROTECT = 1,
    // Its copy in the backup area follows. A copy that cannot is no failure: the file itself counts. So the
    // copy is not flushed either; after a power cut it may be older, or none.
    PLT_FILE_WITH_COPY = 2,
    // For the move of a file that is on disk already, when the caller next writes another one into the
    // target's folder: that flushes both names.
    PLT_FILE_FLUSH_FOLLOWS = 4,
    // For a removal, or a move, that what is written next relies on: no power cut brings the file back. Others may.
    PLT_FILE_GONE_FOR_GOOD = 8,
};

// The target takes the content of the source; the source of a move is gone, protected or not.
uint32_t PLT_MoveOver(const char *szSrc, const char *szDst, uint32_t uiOptions = 0);
uint32_t PLT_CopyOver(const char *szSrc, const char *szDst, uint32_t uiOptions = 0);
uint32_t PLT_WriteOver(std::string_view content, const char *szDst, uint32_t uiOptions = 0);

// Bytes that the file has already are written over, which a full disk takes, too.
uint32_t PLT_WriteWithin(const char *szPath, uint32_t uiPlace, std::string_view content);

// A missing file is success. The second takes "*" and "?" in the last part, tries every file that
// matches and gives the last failure.
uint32_t PLT_RemoveFile(const char *szPath, uint32_t uiOptions = 0);
uint32_t PLT_RemoveFiles(const char *szPattern, uint32_t uiOptions = 0);

// Copies a file below the root to the backup area, or from there back to its place; folders are made,
// and the new file is protected when either was. PLT_ERR_NO_BACKUP_AREA on a board without a backup area.
uint32_t PLT_RenewBackupCopy(const char *szPath);
uint32_t PLT_TakeBackupCopy(const char *szPath);

bool PLT_IsFileProtected(const char *szPath);

// A file of 64 KB, or of what the disk has left, for what must be written when it is full: whoever has to, empties or
// removes that file first. False: the disk had less.
bool PLT_KeepRoom(const char *szPath);

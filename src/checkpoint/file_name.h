// Where checkpoint files lie. New ones are written to the virtual system's checkpoint directory;
// management files and the base are in its management directory; the backup area has copies.
//
// Names have 28 bytes, paths 256. Names may be "*" or a pattern where a path is made to search.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CKP_FILE_NAME_LEN = 28;

// usKind of a copy in the backup area.
inline constexpr uint32_t CFG_CKP_DIR = 0;
inline constexpr uint32_t CFG_CKP_MNG_DIR = 1;

extern "C" {

// The decimal number and ".chk".
uint32_t CFG_GetCkpFileName(uint32_t uiCommitId, char *szName, uint32_t uiSize);

uint32_t CFG_GetTargetCkpFileFullPath(char *szPath, const char *szName, uint32_t uiVsId);
uint32_t CFG_GetTargetCkpMngFileFullPath(char *szPath, const char *szName, uint32_t uiVsId);
uint32_t CFG_GetBakCkpFileFullPath(char *szPath, const char *szName, uint32_t uiVsId);
uint32_t CFG_GetAndMakesureBakMngChkDir(char *szPath, uint32_t uiSize, uint32_t uiVsId); // with its "/"

// Copies in the backup area, in a folder for each virtual system. Callers ignore the result.
uint32_t CFG_SyncCkpMngFile2bak(const char *szName, uint32_t uiVsId);
uint32_t CFG_SyncCkpFile2Bak(const char *szPath);
uint32_t CFG_DelCkpFromBak(const char *szName, uint32_t uiDir, uint32_t uiVsId);

uint32_t CFG_DeleteCkpMngFile(uint32_t uiVsId, const char *szPattern); // and the copies
// What interrupted writes have left among the files of a pattern with its path. Copies that may be
// the last ones stay.
uint32_t CFG_DelRubbishFile(const char *szPattern);
uint32_t CFG_MakeCkpDirReadmeFile(uint32_t uiVsId);

// Whether the session's next commit takes a checkpoint.
uint32_t CFG_SetCkpSaveFlag(uint16_t usSessionId, uint32_t uiFlag);

} // extern "C"

// The name of a checkpoint's file. Every number fits, so it cannot fail.
struct CkpFileName {
    explicit CkpFileName(uint32_t uiCommitId) { CFG_GetCkpFileName(uiCommitId, sz, sizeof(sz)); }
    operator const char *() const { return sz; }
    char sz[CFG_CKP_FILE_NAME_LEN] = {};
};

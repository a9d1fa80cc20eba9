// Files travel in pieces and are put in place on the standby when all have arrived.
#pragma once
#include "backup/registry.h"

// The one file that travels under an absolute name.
inline constexpr char CFG_BAK_CHANGE_RECORD_FILE[] = "/mnt/config_change_record.zip";

inline constexpr uint32_t CFG_BAK_FRAGMENT = 24576; // of the file, in each chunk but the last
inline constexpr uint32_t CFG_BAK_FILE_HEAD = 268;  // what of the record travels in front of each

// Handle of a file object. Who appends one fills the first five fields, the rest is zero.
#pragma pack(push, 4)
struct CFG_BAK_FILE_REC {
    uint32_t uiLrId;
    uint32_t uiVrId;
    uint32_t uiStoreMode;        // CFG_BAK_STORE_*
    char acFileRelPath[256];     // the same on both boards; empty in a chunk: there is no file
    char acFileAbsPath[256];     // where the master reads it
    char acTempFileAbsPath[256]; // the copy that was made when it was appended, if one was
    void *pvFile;
    uint32_t uiFileSize;
    uint32_t uiTotalFragNum; // 0: not opened yet
    uint16_t usLastFragSize;
    uint16_t usCurFragNo;
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_FILE_REC) == 800 && offsetof(CFG_BAK_FILE_REC, acFileAbsPath) == CFG_BAK_FILE_HEAD);

inline constexpr uint32_t CFG_BAK_STORE_DISK = 0;   // the relative path starts at the component's root
inline constexpr uint32_t CFG_BAK_STORE_MEMORY = 1; // on the memory disk of the logical system

extern "C" {

CFG_BAK_EXTRACT_FN CFG_Baktype_CopyFileExtractNext;
CFG_BAK_FREE_FN CFG_CopyFileBakFree;
CFG_BAK_RESTORE_FN CFG_Baktype_CopyStartupFileRestore; // startup and checkpoint files
CFG_BAK_RESTORE_FN CFG_Baktype_CopyFileRestore;        // other files
CFG_BAK_RESTORE_FN CFG_Baktype_CopyFileRestoreStandby; // into the standby's own backup area

uint32_t CFG_InitFileBakHandle(CFG_BAK_FILE_REC *pstFile, CFG_LOCAL_DATA *pstLocal);
void CFG_CopyFileEndProc(CFG_BAK_FILE_REC *pstFile, void *pvFile, uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal);

// Puts a received file in place. While it does, an empty label file stands beside it.
uint32_t CFG_BakFile2Disk(const CFG_BAK_FILE_REC *pstHead, const char *szTmpPath, const char *szAbsPath,
                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LableFileCreate(char *szLabelPath, const char *szFileName, CFG_LOCAL_DATA *pstLocal);
// Files that are also kept in the board's backup area; others are left alone.
uint32_t CFG_TryCopyStartupCfgFileToBakPath(const char *szAbsPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SlaveRestoreTryCopyCkpFile(const char *szAbsPath, const char *szFileName, CFG_LOCAL_DATA *pstLocal);
// A checkpoint management file that has arrived is also kept in the board's backup area.
uint32_t CFG_TrySyncMngCkpFile2Bak(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFGGetCopyFileRestoreRetcode(uint32_t uiResult);

} // extern "C"

// The database that an upgrade has translated for the other version.
bool IsTranslated(const CFG_BAK_FILE_REC *pstFile);

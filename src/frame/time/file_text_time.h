// Small services for files, texts and times. Paths are absolute; buffers for paths hold 256
// bytes where no size is given.
#pragma once
#include "cfg.h"

extern "C" {

// Puts a finished temporary file in the place of the final one. Until the new file is there,
// the old one is; after a failure the temporary file still exists.
uint32_t CFG_RenameTmpFile(const char *szTmpPath, const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MoveFileRobust(const char *szSrc, const char *szDst, uint32_t uiOver, CFG_LOCAL_DATA *pstLocal);

// Deletes the files of a folder, all or those for which the filter says yes. One that cannot
// be deleted is reported and passed over.
typedef bool (*CFG_FILE_FILTER)(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteFileByPostSuffix(const char *szDir, CFG_FILE_FILTER pfnFilter, CFG_LOCAL_DATA *pstLocal);

// A logical system's file in the board's temporary folder; the second also names a checksum.
uint32_t CFG_MakeMemDiskPath(uint32_t uiLrID, const char *szSuffix, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeMemDiskPathWithCrc(uint32_t uiLrID, const char *szSuffix, char *szOut, CFG_LOCAL_DATA *pstLocal);

// CFG_OK when the text may be shown and set by management; else CFG_ERR_PARA_INVALID.
uint32_t CFG_CheckDisplayString(const char *szText, uint32_t uiLen);
uint32_t CFG_SYSDT_SNMP_StrValidate(const char *szText, uint32_t uiLen);
uint32_t CFG_SYSDT_ValidateStrWithQuotes(const char *szText, uint32_t uiLen);

uint32_t CFG_GetTimeTick(CFG_LOCAL_DATA *pstLocal, uint32_t *puiTick);
uint32_t CFG_GetGMTTime(CMF_DATETIME *pstTime);
uint32_t CFG_GetSecondNow(uint32_t *puiSecond, uint32_t *puiMs); // up-time; the second may be null
uint32_t CFG_GetSystemUptime(uint32_t *puiTick);                 // up-time in 10 ms
uint32_t CFG_TransferSystimeToDatetime(const QEB_SYSTIME *pstSystime, CFG_LOCAL_DATA *pstLocal, CFG_REC_TIME *pstTime);
uint32_t CFG_TransferDatetimeToSystime(QEB_SYSTIME *pstSystime, CFG_LOCAL_DATA *pstLocal, const CFG_REC_TIME *pstTime);

uint32_t CFG_Rand(void);

} // extern "C"

// A fetched file on its way to being the next startup file, and the file that it replaces.
//
// It is checked and signed elsewhere, so the startup folder never holds one that would be refused. A file
// of the same name is set aside until the operation ends, and comes back unless that has succeeded. Only
// the functions here read or write the block's ucLocalBackup, and its szTmpPath during such an operation.
#pragma once
#include "cfg.h"
#include "file/configuration_file.h"
#include "file/domain.h"

extern "C" {

// Under which name a fetched file becomes the next startup file (128 bytes). *puiCover 1: under
// that of the present one.
uint32_t CFG_QVOPT_CoverNextStartupFile(char *szName, CFG_QVCM_CB *pstQvcm, uint32_t *puiCover,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVOPT_MakeNextStartupFileName(const char *szFetched, const char *szNextStartup, char *szName,
                                           CFG_LOCAL_DATA *pstLocal);
// Where a file from a server arrives.
uint32_t CFG_MakeNet2StartupTempFileNamePath(const CFG_QVCM_CB *pstQvcm, char *szPath, CFG_LOCAL_DATA *pstLocal);

// Put the file from a server, or the one that a station has put under szName, at szLocalPath.
// CFG_INFO_SET_STARTUP: its check has refused it. After any failure the folder is as it was.
uint32_t CFG_QVOPT_Net2StartTmp2LocalFile(CFG_QVCM_CB *pstQvcm, const char *szName, const char *szLocalPath,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVOPT_Net2StartZftpTmpfileToLocalFile(CFG_QVCM_CB *pstQvcm, const char *szName, const char *szLocalPath,
                                                   CFG_LOCAL_DATA *pstLocal);

// At the end of every operation, for a file from a station and one from a server. uiStep: where it ended.
void CFG_DeleteTmpZftpFileifError(CFG_QVCM_CB *pstQvcm, uint32_t uiRet, uint32_t uiStep, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteNet2StartupFileifError(CFG_QVCM_CB *pstQvcm, uint32_t uiRet, uint32_t uiStep, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The name of the file in the startup folder to which a server's file is fetched.
const char *NameWhileFetched(const CFG_QVCM_CB &stQvcm, CFG_LOCAL_DATA *pstLocal);
// Before the file is fetched: another startup file that is chosen meanwhile is not written over.
uint32_t NameFetchedFile(CFG_QVCM_CB *pstQvcm, CFG_LOCAL_DATA *pstLocal);
// Puts the file there, wherever it has come from. szName: how it is called now.
uint32_t PlaceFetchedFile(CFG_QVCM_CB *pstQvcm, char (&szName)[CFG_FILE_NAME_LEN], CFG_LOCAL_DATA *pstLocal);
// It has become the next startup file.
void KeepFetchedFile(CFG_QVCM_CB *pstQvcm, CFG_LOCAL_DATA *pstLocal);

// The steps of the configuration operations that do something: save, fetch, send, execute, and
// have a fetched file (fetched_file.h) made the next startup file.
#pragma once
#include "cfg.h"
#include "file/inner_transaction.h"
#include "file/operation/operation_row.h"

extern "C" {

CFG_QVCM_STEP_FN CFG_QVOPT_Run2StartExecStart;
CFG_QVCM_STEP_FN CFG_QVOPT_Run2NetExecStart;
CFG_QVCM_STEP_FN CFG_QVOPT_Run2NetSaveOver;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2RunExecStart;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2RunTransOver;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartExecStart;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartTransOver;
CFG_QVCM_STEP_FN CFG_QVOPT_Net2StartSetStartupOver;
CFG_QVCM_STEP_FN CFG_QVOPT_Start2NetExecStart;

uint32_t CFG_MakeRun2NetLocalNamePath(const char *szFileName, char *szPath, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// The fetched commands become a file that the command line executes as the requesting user.
uint32_t CFG_ContinueCreateQvcmSession(CFG_APP_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Net2RunSendCliCmd(CFG_QVCM_CB *pstQvcm, CFG_APP_TRANS_CTX *pstContext, const char *szBatchFile,
                               CFG_LOCAL_DATA *pstLocal);
void CFG_InitCliExecCmdForQvcm(CFG_CLI_BATCH_REC *pstRec, const CFG_QVCM_CB *pstQvcm);

uint32_t CFG_QVOPT_WaitZftpTrans(CFG_QVCM_CB *pstQvcm, const char *szFileName, CFG_APP_TRANS_CTX *pstContext,
                                 CFG_LOCAL_DATA *pstLocal);

// The file that is sent in place of the next startup file, zipped or not as the remote name asks.
uint32_t CFG_QVOPT_GetStart2NetTempFile(const char *szNextStartup, char *szName, uint32_t uiSize,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Start2NetDupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szSource, const char *szRemote,
                              const char *szTmpName, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

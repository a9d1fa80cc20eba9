// Finds what a rollback goes back to and asks the DBMS component for the difference. 0: the
// session waits for the answer.
#pragma once
#include "checkpoint/control_block.h"

extern "C" {

uint32_t CFG_RollbackByCommitLable(CFG_WAIT_MSG_BUF *pstContext, const char *szCommitId, CFG_VS_CKP_CB *pstCkpCb,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackBySpeciCommitId(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCommitId, CFG_VS_CKP_CB *pstCkpCb,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackByCommitNum(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiNum, CFG_VS_CKP_CB *pstCkpCb,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackCycleCkpByCommitId(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackByUserLabel(CFG_WAIT_MSG_BUF *pstContext, const char *szLabel, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RollbackByConfigFile(CFG_WAIT_MSG_BUF *pstContext, const char *szName, uint32_t uiType,
                                  CFG_LOCAL_DATA *pstLocal);
// A checkpoint file; uiType is its CFG_ROLLBACK_TYPE.
uint32_t CFG_Rollback2SpeciFile(CFG_WAIT_MSG_BUF *pstContext, const char *szName, uint32_t uiNameSize, uint32_t uiCrc,
                                uint32_t uiType, CFG_LOCAL_DATA *pstLocal);

// uiLabelFlag 0: as the command line reads it; 1: as a user does.
uint32_t CFG_GetCfgDiffForRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiLabelFlag, CFG_LOCAL_DATA *pstLocal);

// Before a file replaces everything, a virtual system without a base gets one.
uint32_t CFG_SaveBaseCkpOnRollback(CFG_WAIT_MSG_BUF *pstContext, const char *szName, CFG_LOCAL_DATA *pstLocal);
CFG_MSG_FN CFG_SaveBaseCkpTerRspOnRollback;
uint32_t CFG_SaveBaseCkpTerRspProc(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, CFG_VS_CKP_CB *pstCkpCb,
                                   CFG_LOCAL_DATA *pstLocal);

// The file is copied first, to a folder of the virtual system in the board's temporary directory.
uint32_t CFG_GetConfigReplaceDir(uint32_t uiVsId, char *szPath, uint32_t uiSize);
uint32_t CFG_GetConfigReplaceFilePath(uint32_t uiVsId, char *szPath, uint32_t uiSize, const char *szName);
uint32_t CFG_CpyFileToReplaceDir(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckConfigReplaceFileSize(const char *szPath, CFG_LOCAL_DATA *pstLocal);

// An empty file in the management directory.
uint32_t CFG_ClearCkpMngFile(const char *szName, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

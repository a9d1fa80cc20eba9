// Switches by which a tester makes rare situations happen, each with its number and value.
#pragma once
#include "cfg.h"

struct CFG_DBG_TEST_REC;

// What the verification of the two boards' files is told in place of the truth: 0 nothing,
// 1 valid or there, 2 invalid or missing.
struct CFG_VERIFY_MOCK {
    uint32_t uiPeriod; // of the daily check, in long-time ticks
    uint32_t uiOwnCfg;
    uint32_t uiPeerCfg;
    uint32_t uiOwnPaf;
    uint32_t uiPeerPaf;
    uint32_t uiCopyFails; // 1: the copy to the standby fails
    uint32_t uiBackupPath;
};
inline constexpr uint32_t CFG_VERIFY_PERIOD = 17280;

extern "C" {

// Each acts on its own switch only.
void CFG_SetClearPartCfgScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetCfgPadsScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_DelSnmpSession(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetStartupPafScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetConfigInsulate(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetAppdataScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetDeployDistributeScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetCfgBackupPeriod(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetCfgBackupFlag(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetThreadDeadLoopFlag(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetHardWareScene(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
void CFG_SetUnsavedTimeout(const CFG_DBG_TEST_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

void CFG_TestCfgPads_CocketLimit(CFG_LOCAL_DATA *pstLocal);
void CFG_TestCfgPads_AppCfgiCocketLimit(uint32_t uiAppCfgCid, uint32_t uiAdmCid, CFG_LOCAL_DATA *pstLocal);
void CFG_TestCfgPads_UnzipConfigFail(CFG_LOCAL_DATA *pstLocal);

// The folders of model packages, from an archive beside the startup files. Only the last part
// of the archive's name counts. After a failure only what this call made is gone.
uint32_t CFG_CreateOmuModePackagesDir(const char *szArchive, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteOmuModePackagesDir(CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteOmuModePackageDir(const char *szDir, CFG_LOCAL_DATA *pstLocal);

// Stand-ins that answer in place of an application.
CFG_MSG_FN CFG_RefActionProc;
CFG_MSG_FN CFG_TestStub_AppPreCommitMsgProc;
uint32_t CFG_GetMotreeFromMoMsg(DMS_MSG *pstReq, CMF_MOTREE **ppstTree, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionTestRef(DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateRefRspMsg(DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

} // extern "C"

// Restores the configuration of one virtual system: the command line replays it in a reserved
// session that holds the domain's lock. Requests that cannot have the lock wait for it.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"
#include "platform/model/system_class.h"
#include "vs/life_cycle.h"

inline constexpr uint16_t CFG_BLOCK_VS_RESTORE = 133;    // {u32 logical system; u32 virtual system}
inline constexpr uint16_t CFG_BLOCK_VS_RESTORE_CKP = 95; // the same, to the DBMS component
inline constexpr char CFG_VS_RESTORE_USER[] = "itz-fiuo-#!*#!*@@";

// One running restore: the private data of its sub-transaction.
struct CFG_VS_RESTORE_ENV {
    uint32_t uiVrID;
    uint32_t uiLrID;
    uint32_t uiCliPid;
    uint16_t usSessionId;  // holds the lock
    uint8_t ucSessionUsed; // the command line has it
    uint8_t ucExtraNum;    // further sessions that the command line has opened
    uint16_t ausExtraSession[64];
};

#pragma pack(push, 1)
// Tells applications that a virtual system runs.
struct CFG_VS_MIRROR_REC {
    uint8_t aucHead[279];
    uint32_t uiState; // 1 runs; raised by CFG_VS_MIRROR_NOTICE in the notice
    uint8_t aucTail[48];
};
#pragma pack(pop)
static_assert(sizeof(CFG_VS_MIRROR_REC) == 331);
inline constexpr uint32_t CFG_VS_MIRROR_NOTICE = 1000;

extern "C" {

// 0: the restore runs, or waits in a queue.
uint32_t CFG_VsConfigRestoreTransStart(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_VsConfigRestoreTransEnd; // pvPrivate: the environment

// Makes the environment with the lock taken. CFG_ERR_SYSTEM_BUSY: the request was queued.
uint32_t CFG_VsConfigRestoreEnvConstruct(CFG_VR_CTRL_CB *pstVrCb, CFG_VS_RESTORE_ENV **ppstEnv,
                                         CFG_LOCAL_DATA *pstLocal);
void CFG_VsConfigRestoreEnvDestruct(CFG_VS_RESTORE_ENV *pstEnv, CFG_LOCAL_DATA *pstLocal);
CFG_VS_RESTORE_ENV *CFG_VsConfigRestoreEnvGetByVsCB(const CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal); // or null
uint32_t CFG_VsConfigRestoreLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsConfigRestoreUnLock(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// A request that waits for the lock: the message to the component itself, its handler, its time-out.
DMS_MSG *CFG_VsConfigRestoreRequset(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_MSG_FN CFG_VsRestoreMsgProc;
CFG_WAIT_TIMEOUT_FN CFG_VsConfigRestoreWaitLockTimeoutProc;

// The end: states, start-up files, the standby, checkpoints, and the notice to applications.
uint32_t CFG_VsConfigRestoreOver(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsConfigRestoreOverProc(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet, const char *szFile,
                                     CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsNotifyRestoreOver(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// uiDbId PLT_DB_NONE: as the running database has it.
uint32_t CFG_VsConfigRestoreOverNotify(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsSaveRestoreCkp(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsNotifyDbmsSaveRestoreCkp(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID,
                                        CFG_LOCAL_DATA *pstLocal);

// Whether users are warned at login that the configuration is not what was saved.
uint32_t CFG_VsSetLoginRiskTipsFlg(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void CFG_BakOneVsLoginRiskTipsFlg(uint32_t uiLrID, uint32_t uiVrID, uint8_t ucFlag, uint16_t usSessionId,
                                  CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Applications hear by a commit of the component's own that a virtual system runs. One that has failed is made again.
void TellAgainThatVsRuns(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal);
// The new active board does not know which changes its predecessor has kept no checkpoint of. So each domain with
// checkpoints of its own gets one of what runs, unless its newest one is the same.
void KeepStatesTakenOver(CFG_LOCAL_DATA *pstLocal);

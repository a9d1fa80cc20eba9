// What a start tidies up and arranges beside the configuration itself.
#pragma once
#include "cfg.h"

// Switches of the debug output, one for each module.
struct CFG_DEBUG_MODULE {
    uint32_t uiCommon;
    uint32_t uiCfg;
    uint32_t uiEcm;
    uint32_t uiAdm;
    uint32_t uiDbms;
    uint32_t uiApp;
};

struct CFG_LOG_LEVEL {
    const char *szName;
    uint32_t uiLevel;
};
inline constexpr CFG_LOG_LEVEL CFG_LOG_LEVELS[] = {{"DEBUG", 8}, {"INFO", 7}, {"NOTICE", 6}, {"WARN", 5}, {"ERROR", 4}};

extern "C" {

// The platform hands over the words that the operator has set.
void CFG_InitDebugLevel(const char *szText, CMF_LOGGER *pstLogger);
void CFG_InitDebugModule(const char *szText, CFG_DEBUG_MODULE *pstModule);

// Files that the last run left behind; one call for each stage, and their parts.
void CFG_DelRubbishFileAll(CFG_LOCAL_DATA *pstLocal);
void CFG_DelRubbishFileAll2(CFG_LOCAL_DATA *pstLocal);
void CFG_ClearAllTmpFiles(CFG_LOCAL_DATA *pstLocal);
void CFG_DelTmpRollbackDir(void);
void CFG_DelLoadConfigRsltTempFile(void);
void CFG_DelPreDbFile(CFG_LOCAL_DATA *pstLocal);
// Only the time-stamped folder that was made for the copy; never the folder of the original.
void CFG_ClearTempMiniSystemStartupFileDir(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// The default configuration exists in the main and in the backup area, from either or from the
// product.
void CFG_PrepareDefaultCfg(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PrepareTmpDir(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
void CFG_CopyDefaultCfg(const char *szMaster, const char *szBackup, uint32_t uiInMaster, uint32_t uiInBackup,
                        CFG_LOCAL_DATA *pstLocal);

// Messages that may take long without being taken for a dead loop.
void CFG_SetDeadloopFilterOverTime(void);
void CFG_SetMsgCfgiDiffDeadloop(void);
void CFG_SetCfgConfigFileOperMsgDeadloop(void);
void CFG_SetCfgRealBackupMsgDeadloop(void);
void CFG_SetCfgAppDBReadyNotifyMsgDeadloop(void);
void CFG_SetCfgStartWorkMsgDeadloop(void);

void CFG_SubscribeMemAndCpuOvLoad(CFG_LOCAL_DATA *pstLocal);
void CFG_SubscribeOvLoad(uint32_t uiType, CFG_LOCAL_DATA *pstLocal); // 1 processor, 2 memory

// The manager of logs that come in masses, and its timer.
void CFG_MassLogMngInit(CFG_LOCAL_DATA *pstLocal);
void CFG_MassLogMngDestory(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerMassLogSuppress_Start(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerMassLogSuppress_Destroy(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_LoadUserData(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetAppdbPathMod(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetMiniSystemPathMod(void);
uint32_t CFG_CreateConfigInfoFile(CFG_LOCAL_DATA *pstLocal); // tells the next warm reboot how to save

} // extern "C"

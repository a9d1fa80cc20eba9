// The startup file of the mini-system mode, in which a device comes up with as little as it needs.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ALARM_MINI_SYSTEM = 0x08152036;

extern "C" {

// The path (256) to restore from. In mini-system mode that is a fresh copy, and the name (128)
// becomes the copy's.
uint32_t CFG_MakeStartupFullPathByMode(uint32_t uiLrID, uint32_t uiVrID, char *szName, char *szPath,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBakStartupFullPathByMode(uint32_t uiLrID, uint32_t uiVrID, char *szName, char *szPath,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeMiniSystemStartupFullPath(char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBakMiniSystemStartupFullPath(char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_SynMiniSystemStartup2MainArea(const char *szBackupPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GenerateMiniSystemConfigRecoveryAlarm(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The run-time state of the component, section by section, as the dump of the local data shows it.
#pragma once
#include "debug/registration.h"

extern "C" {

uint32_t CFG_DBG_FormatGlobalDebugInfo(void *pvOutput, CMF_DBG_PRINT pfnPrint);
CFG_DBG_FORMAT_FN CFG_DBG_FormatLocalEnv;
uint32_t CFG_DBG_FormatLocalId2Name(void *pvOutput, CMF_DBG_PRINT pfnPrint);
uint32_t CFG_DBG_GetStartupMode(char *szCurrent, char *szNext, char *szNow, CFG_LOCAL_DATA *pstLocal);
CFG_DBG_FORMAT_FN CFG_DBG_FormatVrData;
uint32_t CFG_DBG_FormatVrRunningData(void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiLrID, uint32_t uiVrID);
uint32_t CFG_DBG_FormatBackUpServerData(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiLrID,
                                        uint32_t uiVrID);
CFG_DBG_FORMAT_FN CFG_DBG_FormatRollbackData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatTestrunData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCkpMngInfoData;
uint32_t CFG_DBG_FormatOneVsCkpMngInfoData(void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiVsId,
                                           CFG_LOCAL_DATA *pstLocal);
CFG_DBG_FORMAT_FN CFG_DBG_FormatScriptLock;
CFG_DBG_FORMAT_FN CFG_DBG_FormatActiveAlarm;
CFG_DBG_FORMAT_FN CFG_DBG_FormatReliabilityMsg;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCpuLimitData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatConfigSaveTime;
CFG_DBG_FORMAT_FN CFG_DBG_FormatSessionData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatTdbCacheData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatSynCfgDiffThreadData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatRDBDes;
CFG_DBG_FORMAT_FN CFG_DBG_FormatTranslateFilesInfo;
uint32_t CFG_DBG_FormatTranslateFileInfo(void *pvOutput, CMF_DBG_PRINT pfnPrint, const char *szFile);

void CFG_DBG_PrintAllCkpList(CFG_LOCAL_DATA *pstLocal); // to the debug log; for a debugger, nobody calls it

// The last part of the path, or "NULL", into CFG_PATH_LEN bytes.
void CFG_GetStartupFileName(const char *szPath, char *szName);

} // extern "C"

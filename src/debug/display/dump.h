// Displays of the whole component at once, and debug actions that clear traces and switches.
#pragma once
#include "debug/registration.h"

extern "C" {

CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgLocalData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatDBDiffPoints;
CFG_DBG_FORMAT_FN CFG_DBG_FormatDepository;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgDbgData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatSopDbgData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgEditConfigData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgCommtInformation;
CFG_DBG_FORMAT_FN CFG_DBG_FormatDbOperationRecord;
CFG_DBG_FORMAT_FN CFG_DBG_FormatPerformanceStartup;
uint32_t CFG_DBG_FormatLocalId2Name(void *pvOutput, CMF_DBG_PRINT pfnPrint);

// Actions.
CFG_DBG_FORMAT_FN CFG_DBG_FormatClearDebugInfomation;
CFG_DBG_DATA_FN CFG_DBG_ClearDebugInfomation;
CFG_DBG_FORMAT_FN CFG_DBG_ClearSwitchState;

// Tracking of changes in the data model: switch, filter and result.
void CFG_DBG_InitMimTrackCB(void);
void CFG_DBG_ClearMimTrackCB(void);
void CFG_DBG_SetMimTrackOpType(uint32_t uiNum); // 1 to 9
CFG_DBG_FORMAT_FN CFG_DBG_DisplayMimSwitchState;
CFG_DBG_FORMAT_FN CFG_DBG_FormatMimInfo;
CFG_DBG_FORMAT_FN CFG_DBG_FormatMimResult;
CFG_DBG_FORMAT_FN CFG_DBG_ResetMimTrack;

uint32_t CFG_DBG_GetStartupMode(char *szCurrent, char *szNext, char *szNow, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

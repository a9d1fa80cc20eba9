// Tracking of changes in the data model: its switch, its filter and what it has found.
#pragma once
#include "debug/registration.h"

extern "C" {

void CFG_DBG_InitMimTrackCB(void);
void CFG_DBG_ClearMimTrackCB(void);             // for other components
void CFG_DBG_SetMimTrackOpType(uint32_t uiNum); // 1 to 9
CFG_DBG_FORMAT_FN CFG_DBG_DisplayMimSwitchState;
CFG_DBG_FORMAT_FN CFG_DBG_FormatMimInfo;
CFG_DBG_FORMAT_FN CFG_DBG_FormatMimResult;
CFG_DBG_FORMAT_FN CFG_DBG_ResetMimTrack;
CFG_DBG_FORMAT_FN CFG_DBG_ClearSwitchState; // and the performance trace's

} // extern "C"

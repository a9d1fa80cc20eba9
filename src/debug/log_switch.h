// The switch that sends the debug output of a start into a file.
#pragma once
#include "cfg.h"

extern "C" {

// A marker file on flash sends the debug output into a file, until a start without it. Each of
// its lines with "CMF_SYSTEMBOX" also puts the state of the component into the black box.
void CFG_Dup2FileByLogSwitch(CFG_LOCAL_DATA *pstLocal);
void CFG_DBG_PrintDebugInfoByConfigFile(const char *szMarker, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Displays of the whole component at once.
#pragma once
#include "debug/registration.h"

extern "C" {

CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgLocalData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatDepository;
CFG_DBG_FORMAT_FN CFG_DBG_FormatPerformanceStartup;

} // extern "C"

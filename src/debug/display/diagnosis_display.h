// Runs diagnostic commands of the platform's and of the edit's own libraries as debug displays.
#pragma once
#include "debug/registration.h"

extern "C" {

CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgDbgData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatSopDbgData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgEditConfigData;

} // extern "C"

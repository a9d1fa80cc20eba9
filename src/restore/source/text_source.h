// Prepares a start from text: the domain gets a base database now, and the command line replays
// the text once it is there. Also the start without any configuration.
#pragma once
#include "restore/source/chain.h"

extern "C" {

CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromDatText;
CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromText;
CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromDefText;
CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromNull;

bool CFG_IsDatorDbFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateNextStartupForDefText(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckEfficientSaveFeatureValue(CFG_LOCAL_DATA *pstLocal); // the product saves efficiently
bool CFG_CheckDeviceSysFromResetSaved(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

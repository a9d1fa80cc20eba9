// The standby takes over a batch: the objects first, then the difference files that were held
// back until all of them had arrived.
#pragma once
#include "backup/registry.h"

extern "C" {

CFG_BAK_EFFECT_FN CFG_Bakevt_BatchBackupEffect;
uint32_t CFG_BatchBackupReplaceDiffFiles(CFG_LOCAL_DATA *pstLocal);
CFG_BAK_RESTORE_FN CFG_DBDiff_BatchBackupRestore;

} // extern "C"

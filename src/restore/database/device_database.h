// Restores the logical system from the default configuration's own database, "device.dat",
// which saves the replay of the default text. Its path: restore/database/own_database.h.
#pragma once
#include "restore/source/chain.h"

inline constexpr uint32_t CFG_SPEC_EFFICIENT_SAVE = 0x081500B5; // bit 1: the product uses "device.dat"

extern "C" {

bool CFG_IsSupportDeviceDat(CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckDeviceDatCrc(const char *szPath, CFG_LOCAL_DATA *pstLocal); // made from today's default configuration
bool CFG_CheckUseDeviceDat(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
CFG_RESTORE_SOURCE_FN CFG_RestoreVRDBFromDeviceDat; // 0xFFFFFFFF: not to be used

} // extern "C"

// The checkpoint directories as a whole: emptied, set aside or write-protected.
//
// Virtual systems that share the logical system's configuration have none: nothing is done, and
// the result is their mode.
#pragma once
#include "cfg.h"

extern "C" {

// With the copies in the backup area and on the standby. uiReadme 1: leaves a file that says why.
uint32_t CFG_ClearVsCkpDir(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiReadme, CFG_LOCAL_DATA *pstLocal);

// uiBackup 1: ".chk" files are kept as ".cpbak"; 0: those copies are dropped.
uint32_t CFG_ClearAllCkpDir(CFG_LOCAL_DATA *pstLocal, uint32_t uiBackup);
uint32_t CFG_CkpDelOrBakVsCkpDir(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CkpDelOrBak(const char *szPattern, uint32_t uiBackup, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_ClearAllCkpList(CFG_LOCAL_DATA *pstLocal); // in memory, the bases too

uint32_t CFG_ProtectAllCheckpointFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ChmodCheckpointMngFile(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A standby has got the active board's checkpoints: its own old ones must never come back.
void DropCheckpointsSetAside(CFG_LOCAL_DATA *pstLocal);

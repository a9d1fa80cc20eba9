// Startup files for virtual systems that are restored with their logical system, and the names
// of command files that are handed to the command line.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

extern "C" {

// Give the virtual system a startup file of its own, taken from the archive that the logical
// system started from, or from the running database.
uint32_t CFG_CopyStartupFileFromDat(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyStartupFileFromRelDB(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

// A name that nobody can guess; 128 bytes. The second deletes one such file of the domain.
uint32_t CFG_MakeSendCliExecFileName(uint32_t uiLrID, uint32_t uiVrID, char *szName, CFG_LOCAL_DATA *pstLocal);
void CFG_ClearSendCliExecTmpFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

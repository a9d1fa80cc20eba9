// Records what a domain was started from: the startup profile, the file's record and the
// description of the running database. szName: a startup file name, or empty.
#pragma once
#include "cfg.h"

extern "C" {

uint32_t CFG_UpdateStartupInfoWhenVsRestoreEnd(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                               CFG_LOCAL_DATA *pstLocal);
// When the restore has chosen another startup file.
uint32_t CFG_UpdateStartupInfoWhenChangeCCMode(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                               CFG_LOCAL_DATA *pstLocal);
// For other components: forgets the domain's startup files.
uint32_t CFG_UpdateStartupInfoWhenCfgStartMode(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                               CFG_LOCAL_DATA *pstLocal);

// Who changed and saved the text last, as it says itself.
uint32_t CFG_RestoreRDBDesFromTxtFile(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

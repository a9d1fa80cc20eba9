// What a save or a choice has done to the startup folder reaches a running standby, so that either
// board starts alone with the same configuration.
#pragma once
#include "backup/registry.h"

// Call it when the files are in place and the base of the configuration points has moved. It sends
// the file of that name in the domain's startup folder (none for ""), and all that the next start
// reads.
void TellStandbySavedFiles(uint32_t uiVrID, const char *szSaved, CFG_LOCAL_DATA *pstLocal);

// A new standby has got the startup files with its copy. The other saved ones follow, and commits go on meanwhile.
void TellNewStandbySavedFiles(CFG_LOCAL_DATA *pstLocal);

extern "C" CFG_BAK_COMPOSE_FN CFG_Bakevt_SavedFilesCompose;

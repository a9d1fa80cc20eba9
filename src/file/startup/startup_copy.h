// The two copies of the next startup file, and of the database that belongs to its text.
//
// The backup area follows every save and every choice, so a start that has to take a copy from there
// finds the same configuration, and the configuration points build on it, too.
#pragma once
#include "cfg.h"

// Whether that path is the domain's next startup file, in the main area.
bool IsNextStartupPath(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);

// The database that the next start of the logical system loads; false when it has to replay a text.
bool FindStartupDatabase(char (&szPath)[256], CFG_LOCAL_DATA *pstLocal);
// The same for a file that is to become the startup file.
bool FindDatabaseOf(const char *szStartup, char (&szPath)[256], CFG_LOCAL_DATA *pstLocal);
// Whether its startup file has a text.
bool HasNextStartText(CFG_LOCAL_DATA *pstLocal);

// These two may run on the save thread. A copy that cannot be renewed is removed.
void RefreshStartupCopy(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// There is one database in the main area, and a save under any name replaces it. The one that belongs to
// the next startup file is in the backup area afterwards.
void KeepStartupDatabase(CFG_LOCAL_DATA *pstLocal);

// Whether a file can be what its name says: text where a text is asked for, an archive where one is.
bool HoldsConfiguration(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal);

// How far a copy's text can be trusted. The code stands at its end, so a text that was cut off has none.
enum class Soundness { DAMAGED, WITHOUT_CODE, PROVEN };
Soundness SoundnessOf(const char *szPath, CFG_LOCAL_DATA *pstLocal);
bool IsSounder(const char *szCopy, const char *szMain, CFG_LOCAL_DATA *pstLocal);

// The base of the configuration points. Only these functions move it on the board's own account.
//
// The base is the flow identifier of the database that the next start loads, or 0 when the points
// don't build on that one. It moves only after the files are in place, and points go only after it
// has moved: whenever the power fails, the files and the points behind them tell one configuration.
#pragma once
#include "file/save/save.h"

// The question that everything asks which the board does by itself: would the next start, from its file with
// the points, give the running configuration as of the last commit? Not after the choice of another
// configuration, after a start from text, or when commits leave no points, until a save has followed.
bool DoesNextStartContinue(CFG_LOCAL_DATA *pstLocal);
// There is a startup file, and it gives another configuration: work that the board does by itself leaves it alone.
bool IsOtherStartChosen(CFG_LOCAL_DATA *pstLocal);

extern "C" {

// A saved configuration is what the points start from now. The reason goes to a log. uiReset 1:
// points are made again after a pause.
uint32_t CFG_UpdateBaseConfigPointID(uint32_t uiBaseId, const char *szReason, uint32_t uiReset,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateSlaveConfigPoint(CFG_LOCAL_DATA *pstLocal); // the standby, from its next startup file

// Whether a save that has ended has given the next start a new database.
bool CFG_IsNeedUpdataBaseConfigID(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
// Before its answer; the points stay.
void CFG_TryUpdateDiffBasePointAfterSave(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether a save writes a database on which points can build.
bool WritesStartupDatabase(const CFG_SAVE_CONTEXT &stSave, const CFG_LOCAL_DATA *pstLocal);
// At a save's very end: the points that its file holds go.
void BaseFollowsSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal);
// A section was merged into the next startup file, and no database belongs to its text any more. True
// when points built on the old one, and a save of the database has been started. Until that has renewed
// the backup area, the old text there, its database and the points hold every commit.
bool SaveDatabaseForSection(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal);

// Makes a file the next startup file, as an operator's choice: the next start gives that file's
// configuration. Only if it is the running one do later commits build on it, and those that detached
// virtual systems have made since its save.
uint32_t ChooseNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);
// The domain has no next startup file any more.
void BaseFollowsReset(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// A batch is about to bring the active board's startup files; this board's points go only at its end.
void TiePointsToStartup(CFG_LOCAL_DATA *pstLocal);
// At a start: the power failed in between, and the loaded database is the other board's.
bool ArePointsForeign(CFG_LOCAL_DATA *pstLocal);

// A start is about to take another file than the recorded one, at the product's word.
void BaseFollowsProduct(const char *szName);
// A start has loaded the database with that flow identifier, and merges no point.
void BaseFollowsStart(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);
// A start has not come from a database: the points of the time before fit nothing that is saved later.
void SetPointsAside(const char *szReason, CFG_LOCAL_DATA *pstLocal);

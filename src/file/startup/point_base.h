// The base of the configuration points: the flow identifier of the database on which the points build. Each point is a
// commit since then, and the next start adds the points to that database. 0: the next start adds no points.
//
// The base moves only after the files of the next start are in place, and old points are deleted only after the base
// has moved. So files and points fit together whenever the power fails. Only these functions move the base.
#pragma once
#include "file/save/save.h"

// Whether the next start would give the running configuration with all commits. It would not after the choice of
// another configuration, after a start from text, or when commits leave no points, until the board has been saved.
bool DoesNextStartContinue(CFG_LOCAL_DATA *pstLocal);
// Whether there is a startup file, and the next start would give another configuration than the running one.
bool IsOtherStartChosen(CFG_LOCAL_DATA *pstLocal);

extern "C" {

// Moves the base, and deletes the points that the database there holds. The reason goes to a log. uiReset 1: points are
// made again after a pause.
uint32_t CFG_UpdateBaseConfigPointID(uint32_t uiBaseId, const char *szReason, uint32_t uiReset,
                                     CFG_LOCAL_DATA *pstLocal);
// On the standby: moves the base to the database of its next startup file.
uint32_t CFG_UpdateSlaveConfigPoint(CFG_LOCAL_DATA *pstLocal);

// Whether a save that has ended has given the next start a new database.
bool CFG_IsNeedUpdataBaseConfigID(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
// Moves the base before the save is answered. The old points stay.
void CFG_TryUpdateDiffBasePointAfterSave(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether a save writes a database on which points can build.
bool WritesStartupDatabase(const CFG_SAVE_CONTEXT &stSave, const CFG_LOCAL_DATA *pstLocal);
// At the very end of a save: moves the base, and deletes the points that the saved database holds.
void UpdatePointBaseOnSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal);
// A section was merged into the text of the next startup file, so the database beside that text no longer belongs to
// it. If points build on that database, this starts a save of a new one, and gives true. Until that save has renewed
// the backup area, the old text there, the old database and the points hold every commit.
bool SaveDatabaseForSection(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal);

// Makes a file the next startup file, as an operator's choice: the next start gives the configuration of that file. If
// the board runs that configuration, the points go on counting. They then hold later commits, and those that virtual
// systems with files of their own have made since the file was saved.
uint32_t ChooseNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);
// The domain has no next startup file any more.
void UpdatePointBaseOnReset(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// A batch is about to bring the startup files of the active board, and deletes the points of this board only at its
// end. Until then the points are tied to the database of this board.
void TiePointsToStartup(CFG_LOCAL_DATA *pstLocal);
// At a start: whether the points are tied to another database than the loaded one. Then the power failed in a batch,
// and the loaded database came from the other board.
bool ArePointsForeign(CFG_LOCAL_DATA *pstLocal);

// The product names another startup file than the recorded one, and this start is about to take it.
void ExpectStartupFileOfProduct(const char *szName);
// The start has loaded the database with that flow identifier, and adds no points.
void UpdatePointBaseOnStart(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);
// The start has loaded no database. The old points fit no database that is saved later, so they are kept apart.
void SetPointsAside(const char *szReason, CFG_LOCAL_DATA *pstLocal);

// What the next start gives. The base of the configuration points tells it:
//
//   0      the configuration of the startup file, or nothing without one
//   else   what runs: the database with that flow identifier, and the points, which are the commits since then. The
//          database is the store (running_store.h), if there is one, and otherwise that of the startup file.
//
//   event                                                       base
//   choice of a file with another configuration, or of none     0, together with the startup file's name
//   choice of what runs                                         stays, or that of the chosen file
//   somebody's commit                                           stays; for 0: a store is written
//   save into the startup file                                  that of the file
//   start that takes the startup file                           that of the file; for a text a store is written
//
// The base moves only after the files of the next start are in place, and old points are deleted only after the base
// has moved. So files and points fit together whenever the power fails.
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
// Before a save puts its files in place: the old points don't fit them. A failure leaves everything as it was.
uint32_t PreparePointBaseForSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal);
// At the very end of a save: moves the base, and deletes the points that the saved database holds.
void UpdatePointBaseOnSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal);

// Makes a file the next startup file, as somebody's choice: the next start gives the configuration of that file, until
// somebody commits. If that is what runs, the points go on counting. They hold the commits of virtual systems, too, whose
// users have chosen nothing. bSaved: what runs has just been saved there, whatever was committed meanwhile.
uint32_t ChooseNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, bool bSaved,
                               CFG_LOCAL_DATA *pstLocal);
// The domain has no next startup file any more.
void UpdatePointBaseOnReset(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// On the standby: whether a start would go by its points, and not by the database of an upgrade that it has joined.
bool HasOwnNextStart(const CFG_LOCAL_DATA *pstLocal);
// The active board's base. The first is for the end of a batch; until then this board would start alone
// with what it has run itself. uiBase: what the points that have come build on, if they are needed.
uint32_t TakeBaseOfBatch(uint32_t &uiBase, CFG_LOCAL_DATA *pstLocal);
uint32_t RestorePointBase(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal);

// The start has taken another configuration than what ran, if the base is 0. Called before the points are deleted, because
// the base goes with them.
void LeaveWhatRan(CFG_LOCAL_DATA *pstLocal);
// The start has loaded the database with that flow identifier, and adds no points. 0: it is about to load another file.
void UpdatePointBaseOnStart(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);
// The start has loaded no database. The old points fit no database that is saved later, so they are kept apart.
void SetPointsAside(const char *szReason, CFG_LOCAL_DATA *pstLocal);
// The start lacks what ran before, as on a full disk. It gives nothing up by itself: the next one tries again, unless
// somebody has committed, saved or chosen a file by then.
void LeaveToNextStart(const char *szReason, CFG_LOCAL_DATA *pstLocal);

// What the next start gives. Three durable facts tell it, and this table is all that changes them:
//
//   base     0: the configuration of the startup file, or nothing without one. Otherwise what runs: the database with
//            that flow identifier, and the configuration points, which are the commits since then
//   store    that database (running_store.h). Without a store it is the one of the startup file
//   choice   what somebody wants of the startup file (choice.h)
//
//   event                                                      base                store   choice
//   commit, also in a virtual system; confirmed trial          stays *             stays   CHOSEN -> COMMITTED
//   order to keep what runs; another running database          the store's         anew    CHOSEN -> COMMITTED
//   end of an upgrade, unless a file is CHOSEN                 the store's         anew    stays
//   save into the startup file, or choice of the one that
//     was saved last                                           the file's **       goes **  NONE
//   such a save in a trial, while the base is 0: until it ends the store's         anew    stays
//   choice of another file with the running configuration      the store's         anew    NONE
//   choice of another configuration, or of no file             0                   goes    CHOSEN
//   deletion of the configuration data                         0                   goes    DELETED; NONE if a file stays
//   active board's component begins anew in an upgrade, and
//     nobody has started the board                             the store's         anew    CHOSEN -> COMMITTED until the
//                                                                                          upgrade is over
//   start that takes the startup file                          the file's, or 0    goes    NONE
//                                                              for a text
//   start that goes on with what ran; start that cannot load
//     what is due; trial that is taken back                    stays               stays   stays
//
//   *  if it leads to what runs. Otherwise a store is written, and has the base
//   ** likewise: somebody may have committed since the file was written
//
// A start gives nothing up. What it could not load waits, whole and where it lies, also in virtual systems
// (vs/held_file.h), and the next start tries again. Until somebody has put something else in its place, the base
// counts as 0, commits leave no points, the board saves nothing by itself, and takes no upgrade. A choice of what runs
// counts as one of another configuration: it writes no store.
//
// What is new takes its place before the old goes: files first, then the base, then old points. So they fit together
// whenever the power fails, and without room all stays as it was. A standby that is filled keeps its own next start
// until all has come (own_start.h).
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
// Before a save puts its files in place: the next start gives what runs also when the power fails in the midst of that.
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

// Before the active board's component begins anew in an upgrade, as behind a take-over that has failed: it goes on with
// that database, which has what ran, and a chosen file waits until the upgrade is over. A start before that gives what
// runs.
void SetChoiceAside(const char *szDatabase, CFG_LOCAL_DATA *pstLocal);
void ChooseAgain(CFG_LOCAL_DATA *pstLocal); // unless somebody has committed, saved or chosen since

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

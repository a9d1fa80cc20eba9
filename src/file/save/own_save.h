// Saves that the board makes by itself for its next start. Callers only say that such a save is due. Whether the save
// writes anything, and what, is decided here when the save begins.
//
// When somebody chooses or fetches a startup file with another configuration than the running one, the board leaves
// that file alone. The same holds when somebody chooses to have no startup file. Each domain has a note about the
// choice in the startup profile, and the standby gets the note with the name of the startup file:
//
//   event                                              NONE        CHOSEN      COMMITTED
//   choice of another configuration, or of no file;
//     a fetched startup file                           CHOSEN      CHOSEN      CHOSEN
//   choice of the running configuration                NONE        NONE        NONE
//   commit, also in a virtual system, or of values
//     that are there already; confirmed trial          NONE        COMMITTED   COMMITTED
//   save into the startup file                         NONE        NONE        NONE
//   a session's order to keep what runs                NONE        COMMITTED   COMMITTED
//   start that takes the startup file                  NONE        NONE        NONE
//   start that cannot read all of that file            as it was
//   start from the store                               NONE        -           COMMITTED
//   start from the database of an upgrade              NONE        -           COMMITTED
//   take-over, fill of a standby                       as it was
//
// The board writes into the startup file only where the note is NONE:
//
//   what is due                                        NONE        CHOSEN      COMMITTED
//   a scheduled save, one after an upgrade             the file    nothing     the store
//   too many points, or a standby                      the store   nothing     the store
//
// The store keeps what runs without the startup file (file/startup/running_store.h), also the commits of virtual systems
// with files of their own. A domain without a startup file is saved into the usual file, which becomes its startup file.
// On a product whose commits leave no points, the next start reads only the startup file, so the board always writes that.
//
// A deletion of the configuration data leaves a note, too, until the next choice or save. DELETED counts as NONE here.
// By this note a start tells a deleted startup file from a lost one, and takes no default file in its place. The
// standby gets the note when such a start has left the board without a startup file.
#pragma once
#include "file/domain.h"
#include "file/save/save.h"

enum class Choice : uint8_t { NONE, CHOSEN, COMMITTED, DELETED };

// ---- The note. Virtual systems that share the board's configuration have the board's.
Choice ChoiceOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Somebody has chosen a startup file, or none. bOfWhatRuns: the file has the running configuration.
void NoteChoice(uint32_t uiVrID, bool bOfWhatRuns, CFG_LOCAL_DATA *pstLocal);
void SetChoice(uint32_t uiVrID, Choice enChoice, CFG_LOCAL_DATA *pstLocal);
// Somebody, or the board, has saved the domain into that file. Only a save into the startup file ends a choice.
void UpdateChoiceOnSave(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);
// What runs is to outlast the next start after all: by a commit, or because a session has saved a database beside the
// chosen file.
void NoteCommitBehindChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// The start has restored the domain, or has ended the replay of its text.
void UpdateChoiceOnStart(uint32_t uiVrID, bool bReplayed, CFG_LOCAL_DATA *pstLocal);

// ---- What is saved
// The two requests for a save of the board's own. They name no file.
inline constexpr CFG_SAVE_REC CFG_SAVE_SCHEDULED{.ucSaveType = CFG_SAVE_AUTO};
inline constexpr CFG_SAVE_REC CFG_SAVE_COMMITS{.ucSaveType = CFG_SAVE_AUTO, .ucIsSaveRelDb = 1};
inline bool IsForCommits(const CFG_SAVE_REC &stRec)
{
    return stRec.ucIsSaveRelDb;
}
enum class OwnSave : uint8_t { NOTHING, STORE, FILE };
// bForCommits: the save is due to commits, and need not write more than keeps them.
OwnSave WhatToSave(uint32_t uiVrID, bool bForCommits, CFG_LOCAL_DATA *pstLocal);
// A save of the board's own asks again at its end: whether somebody has chosen another startup file since it began.
bool IsOwnFile(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);
// Whether there is anything that the store lacks.
bool HasPointsToStore(CFG_LOCAL_DATA *pstLocal);
// Whether a scheduled save would write anything new.
bool IsSaveWorthwhile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// ---- Commits
// Somebody has committed, or confirmed a trial: what runs is to outlast the next start, whatever was chosen before. Where
// the next start would not go on with it, this writes the store (file/startup/running_store.h). On both boards.
void KeepCommits(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// At every tick of five seconds: the same for commits that found no room. Where the next start goes by the text alone,
// this saves the startup file.
void KeepMissedCommits(CFG_LOCAL_DATA *pstLocal);
void SaveCommits(CFG_LOCAL_DATA *pstLocal); // after a commit that asks for it, as there are too many points
// The board has saved a domain without a startup file under the usual name. This makes the saved file the startup file.
// Otherwise the next start would not read the saved file.
void TakeAsStartupFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

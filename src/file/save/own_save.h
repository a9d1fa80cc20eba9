// The door through which the board's own saves for the next start go. Whoever finds that one is due says only that:
// what it writes, and whether there is anything to write, is decided here when the save begins.
//
// A startup file that somebody has chosen or fetched, and that was not what ran then, belongs to him. "No startup
// file" is such a choice, too. Each domain has a note of it in the startup profile, which the standby gets with the
// file's name:
//
//   event                                              NONE        CHOSEN      COMMITTED
//   choice of another configuration, or of no file;
//     a fetched startup file                           CHOSEN      CHOSEN      CHOSEN
//   choice of what runs                                NONE        NONE        NONE
//   commit, also in a virtual system; confirmed trial  NONE        COMMITTED   COMMITTED
//   save into the startup file                         NONE        NONE        NONE
//   start that takes the startup file                  NONE        NONE        NONE
//   start from the database that was saved beside it   NONE        -           COMMITTED
//   take-over, fill of a standby, upgrade              as it was
//
// The board writes into the startup file only where the note is NONE, or where nothing else keeps the commits:
//
//   what is due                                        NONE        CHOSEN      COMMITTED
//   a scheduled save, one after an upgrade             the file    nothing     what keeps the commits
//   commits, or a standby, need a database             what keeps  nothing     what keeps the commits
//
// What keeps the commits is a database beside a startup file with a text, else that file itself; without one the
// usual file, which becomes the startup file. Those of a virtual system with files of its own are kept with the
// board's. A product whose commits leave no points starts from the file alone, so the file is written there.
//
// A deletion of the configuration data leaves a note, too, which counts as NONE here and stays on its board. By it the
// next start tells a deleted startup file from a lost one.
#pragma once
#include "file/domain.h"
#include "file/save/save.h"

enum class Choice : uint8_t { NONE, CHOSEN, COMMITTED, DELETED };

// ---- The note. Virtual systems that share the board's configuration have the board's.
Choice ChoiceOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void NoteChoice(uint32_t uiVrID, bool bOfWhatRuns, CFG_LOCAL_DATA *pstLocal); // which is the last word
void SetChoice(uint32_t uiVrID, Choice enChoice, CFG_LOCAL_DATA *pstLocal);
// A file was saved. If it is the startup file, nobody's choice stands in the way any more.
void ChoiceFollowsSave(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);
// The board has started: with the configuration of its startup file, or from a database that was saved beside that later.
bool IsStartedBesideFile(CFG_LOCAL_DATA *pstLocal);
void ChoiceFollowsStart(bool bFromText, CFG_LOCAL_DATA *pstLocal);
// On both boards, for products whose commits leave no points: the others tell by NoteCommits.
void ChoiceFollowsCommit(uint32_t uiVrID, bool bTrial, CFG_LOCAL_DATA *pstLocal);

// ---- The door
// Such a save names no file. Each is an automatic one, and these two differ in what is due.
inline constexpr CFG_SAVE_REC CFG_SAVE_SCHEDULED{.ucSaveType = CFG_SAVE_AUTO};
inline constexpr CFG_SAVE_REC CFG_SAVE_COMMITS{.ucSaveType = CFG_SAVE_AUTO, .ucIsSaveRelDb = 1};
inline bool IsForCommits(const CFG_SAVE_REC &stRec)
{
    return stRec.ucIsSaveRelDb;
}
enum class OwnSave : uint8_t { NOTHING, DATABASE, FILE };
// bForCommits: the least that keeps them is enough.
OwnSave WhatToSave(uint32_t uiVrID, bool bForCommits, CFG_LOCAL_DATA *pstLocal);
// Whether a scheduled save would write what its file lacks.
bool IsSaveWorthwhile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// ---- Commits that the next start would not give yet
//
// They wait until a save of the board has kept them, or somebody chooses another configuration. The standby knows it,
// too: the active board may die before. What was in the way needs not tell its end: each tick looks.
bool NoteCommits(CFG_LOCAL_DATA *pstLocal); // false during a trial, which may still be taken back
void SetCommitsWait(bool bWait, CFG_LOCAL_DATA *pstLocal);
void SaveCommits(CFG_LOCAL_DATA *pstLocal);        // after a commit that asks for it
void SaveWaitingCommits(CFG_LOCAL_DATA *pstLocal); // at every tick of five seconds
// A save of the board's own has ended.
void CommitsFollowSave(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
// The answer to a commit behind SaveCommits. Where the next start would not give that commit yet, it is kept and
// sent when the save has ended; *ppstRsp is null then.
void AnswerWhenSaved(DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
// The board has saved a domain without a startup file under the usual name. Nobody is there who would make that its
// startup file, and without it the save would be lost at the next start.
void TakeAsStartupFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

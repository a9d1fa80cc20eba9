// Saves that the board makes by itself for its next start. Callers only say that such a save is due. Whether the save
// writes anything, and what, is decided here when the save begins.
//
// The board writes into the startup file only where no other one was chosen (file/startup/choice.h):
//
//   what is due                                        NONE        CHOSEN      COMMITTED
//   a scheduled save, one after an upgrade             the file    nothing     the store
//   too many points, or a standby                      the store   nothing     the store
//
// The store keeps what runs without the startup file (file/startup/running_store.h), also the commits of virtual systems
// with files of their own. A domain without a startup file is saved into the usual file, which becomes its startup file.
// On a product whose commits leave no points, the next start reads only the startup file, so the board always writes that.
#pragma once
#include "file/save/save.h"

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

// Saves that the board makes by itself for its next start. Callers only say that such a save is due. Whether the save
// writes anything, and what, is decided here when the save begins. Nothing, while something waits for the next start.
//
// The board writes into the startup file, whatever its name is, unless somebody has chosen another one than what runs
// (file/startup/choice.h):
//
//   what is due                                        NONE        CHOSEN      COMMITTED
//   a scheduled save, one after an upgrade             the file    nothing     the store
//   too many points, or a standby                      the store   nothing     the store
//
// The store keeps what runs without the startup file (file/startup/running_store.h), also the commits of virtual systems
// with files of their own. A domain without a startup file is saved into the usual one, which becomes its startup file.
// On a product whose commits leave no points, and when a session has ordered a start by the text, the next start reads no
// store: the board writes into the startup file instead.
#pragma once
#include <string>

#include "file/save/save.h"

// The two requests for a save of the board's own. They name no file.
inline constexpr CFG_SAVE_REC CFG_SAVE_SCHEDULED{.ucSaveType = CFG_SAVE_AUTO};
inline constexpr CFG_SAVE_REC CFG_SAVE_COMMITS{.ucSaveType = CFG_SAVE_AUTO, .ucIsSaveRelDb = 1};
inline bool IsForCommits(const CFG_SAVE_REC &stRec)
{
    return stRec.ucIsSaveRelDb;
}
// The names of startup files that are saved without a name, beside that of the product (CFG_DefStartupNameGet).
inline constexpr char CFG_USUAL_STARTUP[] = "startup.dat";
inline constexpr char CFG_USUAL_VS_STARTUP[] = "startup.cfg"; // a virtual system has no database of its own
// The name of the file that a save of the board's own writes for the domain.
std::string FileOfOwnSave(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
enum class OwnSave : uint8_t { NOTHING, STORE, FILE };
// bForCommits: the save is due to commits, and need not write more than keeps them.
OwnSave WhatToSave(uint32_t uiVrID, bool bForCommits, CFG_LOCAL_DATA *pstLocal);
// A save of the board's own asks again at its end: whether somebody has chosen another startup file since it began.
bool IsOwnFile(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);
// Whether the board writes what runs into the startup file itself.
bool KeepsStartupFileUpToDate(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Whether there is anything that the store lacks.
bool HasPointsToStore(CFG_LOCAL_DATA *pstLocal);
// Whether a scheduled save would write anything new.
bool IsSaveWorthwhile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// ---- Commits
// Somebody has committed, or confirmed a trial: what runs is to outlast the next start, whatever was chosen before. Where
// the next start would not go on with it, this writes the store (file/startup/running_store.h). On both boards.
void KeepCommits(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Whether commits have found no room there. They run, and until there is room a start comes without them.
bool HasMissedCommits(CFG_LOCAL_DATA *pstLocal);
// At every tick of five seconds: keeps them after all. Where the next start goes by the text alone, this saves the
// startup file.
void KeepMissedCommits(CFG_LOCAL_DATA *pstLocal);
void SaveCommits(CFG_LOCAL_DATA *pstLocal); // after a commit that asks for it, as there are too many points
// A save of the board's own has ended. If it has written the domain's usual file, this makes that the startup file:
// otherwise the next start would not read it. An older file with that name counts for nothing.
void TakeAsStartupFile(uint32_t uiVrID, bool bForCommits, CFG_LOCAL_DATA *pstLocal);

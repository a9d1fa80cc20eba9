// What somebody wants of a startup file. point_base.h tells what changes it. Each domain has its note in the startup
// profile, and the standby gets it with the name of the file:
//
//   NONE        no more than what runs. The board may write that into the file (file/save/own_save.h)
//   CHOSEN      the next start is to give what the file has, or nothing without a file. The board leaves it alone
//   COMMITTED   the same file, but somebody has committed since: the next start gives what runs, and the file stays
//   DELETED     as NONE; the file was deleted with the configuration data. A start takes no default file in its place
#pragma once
#include "cfg.h"

enum class Choice : uint8_t { NONE, CHOSEN, COMMITTED, DELETED };

// Whose note it is: virtual systems that share the board's configuration have the board's.
uint32_t DomainOfChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
Choice ChoiceOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// Whether the next start goes by the startup file's text alone, as a session can order. The board keeps that file up to
// date then. Behind a choice it may not, so the start takes what was committed from the store after all.
bool IsTextToCount(CFG_LOCAL_DATA *pstLocal);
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

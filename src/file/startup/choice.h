// The note on the choice of a startup file. When somebody chooses or fetches one with another configuration than the
// running one, the board leaves that file alone (file/save/own_save.h). The same holds when somebody chooses to have no
// startup file. Each domain has its note in the startup profile, and the standby gets it with the name of the file:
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
//   trial that is taken back, edit of the board's own  as it was
//   take-over, fill of a standby                       as it was
//
// A deletion of the configuration data leaves a note, too, until the next choice or save. DELETED counts as NONE here.
// By this note a start tells a deleted startup file from a lost one, and takes no default file in its place. The
// standby gets the note when such a start has left the board without a startup file.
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

// What the next start of the board does with a virtual system with files of its own, when the board goes on with what
// runs: replay the startup file of the virtual system, or not. It did until the file had become what it runs; from then on
// the check sums in the database do not tell it, because the configuration points bring the database beyond the file. So
// the startup profile has a note for each such virtual system: the check sum of its startup file, and how the virtual
// system stands to that file.
//
//   event                                                          note afterwards
//   what runs is saved in the file, or the file was replayed       AS_IT_IS
//   what runs is saved in the file, and a commit comes meanwhile   WITH_CHANGES
//   somebody chooses the file, and it is what runs                 AS_IT_IS
//   somebody chooses the file, and it is not what runs             TO_REPLAY
//   a replay begins                                                TO_REPLAY
//   commit, unless it leaves the choice of the file (choice.h)     WITH_CHANGES
//   the board starts from another configuration                    TO_REPLAY: its database may have more of the virtual
//                                                                  system than the file, under the file's check sum
//
// While something waits for the next start (file/startup/point_base.h), the notes stay with it, but for a file that
// somebody saves or chooses: TO_REPLAY. They are made anew for what runs when that takes its place.
#pragma once
#include "cfg.h"

enum class HeldFile : uint32_t {
    NO,           // there is no note, or it is about another file
    AS_IT_IS,     // the file is the configuration of the virtual system
    WITH_CHANGES, // the file, and commits after it
    TO_REPLAY,    // the next start replays the file, or this start is doing so
};

// szPath null: the next startup file.
HeldFile IsFileHeld(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);
// Whether the virtual system has commits that its startup file lacks: a start of the board from another configuration
// loses them.
bool HasMoreThanItsFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// ---- The events. Virtual systems without files of their own have no note, and none is made.
void UpdateHeldFileOnReplay(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void UpdateHeldFileOnEndOfReplay(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void UpdateHeldFileOnCommit(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // before the configuration gets its new number
// Or what runs was saved in the startup file. bRuns: the file has what ran, whatever was committed since.
void UpdateHeldFileOnChoice(uint32_t uiVrID, bool bRuns, CFG_LOCAL_DATA *pstLocal);
// What has waited is given up for what runs.
void UpdateHeldFilesOnNewBase(CFG_LOCAL_DATA *pstLocal);
void ForgetHeldFile(uint32_t uiVrID);
// The board starts from another configuration, and its virtual systems are to follow. A start that could not load what ran
// leaves the notes as they are: the next one gives that, or what runs now.
void ReplayHeldFiles(CFG_LOCAL_DATA *pstLocal);
// An upgrade numbers the configurations anew: uiFlowId is now the flow identifier of the running one.
void RenumberSavedFiles(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);

// ---- The note as text. The standby gets it, so that its next start decides as that of the active board.
struct HeldFileNote {
    char szText[40]; // empty: there is none
};
HeldFileNote ReadHeldFileNote(uint32_t uiVrID);
void WriteHeldFileNote(uint32_t uiVrID, const HeldFileNote &stNote);

// Whether the running database already holds the startup file of a virtual system with files of its own.
//
// The start replays the startup file of such a virtual system unless the database holds it. The check sums in the
// database do not tell that alone: saving the virtual system writes a text and no database, and the configuration
// points bring the database beyond the text. To replay the text then would undo the commits that the points have
// brought. So the startup profile has a note for each such virtual system: the check sum of its startup file, and how
// the database stands to that file.
//
//   event                                               note before                  note after
//   the running configuration is saved in the file,
//     or the file was replayed                          any                          AS_IT_IS (1)
//   somebody chooses the file, and it is what runs      any                          AS_IT_IS (1)
//   somebody chooses the file, and it is not what runs  any                          TO_REPLAY
//   commit, the file is what ran until then             any                          WITH_CHANGES
//   commit after the choice of an older file            TO_REPLAY                    WITH_CHANGES
//   commit after a start from the chosen database       NOT_IN_CHOSEN                WITH_CHANGES
//   commit while the file is being replayed             any                          TO_REPLAY
//   the board chooses another configuration             AS_IT_IS                     TO_REPLAY
//                                                       WITH_CHANGES, NOT_IN_CHOSEN  NOT_IN_CHOSEN
//   the board chooses the configuration that it runs    NOT_IN_CHOSEN                WITH_CHANGES
//   the board starts from a configuration that lacks
//     the virtual system                                NOT_IN_CHOSEN                NO
//   the running database is translated from a text      any                          NO
//
// (1) TO_REPLAY while the board's next start gives another configuration: the database of that start lacks the file.
#pragma once
#include "cfg.h"

enum class HeldFile : uint32_t {
    NO,            // not held, or there is no note
    AS_IT_IS,      // the file is the configuration of the virtual system
    WITH_CHANGES,  // the file, and commits after it
    TO_REPLAY,     // the next start replays the file, or this start is doing so
    NOT_IN_CHOSEN, // as WITH_CHANGES, but the database that the board has chosen for its next start has none of it
};

// szPath null: the next startup file. NOT_IN_CHOSEN only when the board has started from the chosen database.
HeldFile IsFileHeld(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);
// Whether the virtual system has commits that its startup file lacks: a start of the board from another configuration
// loses them.
bool HasMoreThanItsFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// ---- The events. Virtual systems without files of their own have no note, and none is made.
void UpdateHeldFileOnSave(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);   // or at the end of a replay
void UpdateHeldFileOnCommit(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // before the configuration gets its new number
void UpdateHeldFileOnChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// uiBase 0: the board has chosen another configuration, from the database with uiCode, or from text. Otherwise the
// board has chosen what it runs, and the configuration points lead on from the flow identifier uiBase.
void UpdateHeldFilesOnBoardChoice(uint32_t uiBase, uint32_t uiCode, CFG_LOCAL_DATA *pstLocal);
void UpdateHeldFileOnStartWithoutVs(uint32_t uiVrID);
void ForgetHeldFile(uint32_t uiVrID);
// An upgrade numbers the configurations anew: uiFlowId is now the flow identifier of the running one.
void RenumberHeldFiles(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);

// ---- The note as text. The standby gets it, so that its next start decides as that of the active board.
struct HeldFileNote {
    char szText[40]; // empty: there is none
};
HeldFileNote ReadHeldFileNote(uint32_t uiVrID);
void WriteHeldFileNote(uint32_t uiVrID, const HeldFileNote &stNote);

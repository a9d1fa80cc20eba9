// Which startup file of a detached virtual system the running database holds already.
//
// The save of a virtual system writes no database, so the code in a stored one may be that of an
// earlier file, while the configuration points have brought it beyond the present one. To replay
// the file would undo their commits. The startup profile therefore keeps the file's checksum with
// the flow identifier at which it was the running configuration.
#pragma once
#include "cfg.h"

enum class HeldFile : uint32_t {
    NO,
    AS_IT_IS,
    WITH_CHANGES,
    TO_REPLAY,     // chosen, and the next start replays it; or that is under way
    NOT_IN_CHOSEN, // with changes, but the database of the board's chosen file knows nothing of them
};

// A virtual system's own startup file is text. A database is that of them all, so it may neither save nor choose
// one.
bool MayBeFileOfVs(uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);

// Notes the next startup file if it is the running configuration: when it has been saved,
// and with WITH_CHANGES before a commit counts.
void NoteHeldFile(uint32_t uiVrID, HeldFile enHow, CFG_LOCAL_DATA *pstLocal);
// A file was chosen. If it is not the running configuration it is TO_REPLAY, even if the stored database was
// saved with it: the points have added commits that the choice takes back. If it is, later commits are kept.
void NoteChosenFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// The board has chosen its next startup file. uiBase 0: another configuration, from the database with that code, or from
// text. Otherwise the points lead on from that flow identifier to the running one.
void HeldFilesFollowChoice(uint32_t uiBase, uint32_t uiCode, CFG_LOCAL_DATA *pstLocal);
// The board has started from that configuration, which lacks this virtual system. A later choice brings it back from
// another database: whether that holds the file, its check sum tells.
void ForgetChoiceOfBoard(uint32_t uiVrID);
// The flow identifiers begin anew with this one: what the running database holds, it has held since then.
void RenumberHeldFiles(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);
// The running database is a translation. It holds at most a file of that time, whatever was noted since.
void ForgetHeldFile(uint32_t uiVrID);
// A new virtual system has no file yet. Its note tells it from another one of the same number and name.
void NoteBirthOfVs(uint32_t uiVrID);
uint64_t BirthOfVs(uint32_t uiVrID); // as PLT_WallMs; 0: it is not known
// The note as it stands in the profile, for the standby: its start decides by it as the active board's would.
struct HeldFileNote {
    char szText[40]; // empty: there is none
};
HeldFileNote ReadHeldFileNote(uint32_t uiVrID);
bool IsOfOtherVs(const HeldFileNote &stNote, uint32_t uiVrID);
void TakeHeldFileNote(uint32_t uiVrID, const HeldFileNote &stNote);
// Whether commits were made in it that its own startup file lacks: a start from another configuration of the board
// loses them.
bool HasMoreThanItsFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// szPath null: the next startup file.
HeldFile IsFileHeld(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);

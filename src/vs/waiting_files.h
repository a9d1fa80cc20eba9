// Saved files and checkpoints of virtual systems that the running configuration lacks.
//
// Where the board has started from another configuration, they wait for the choice that brings such a system back. Else
// somebody has deleted it, and they belong to nobody. A standby keeps what its active board keeps.
#pragma once
#include <string>
#include <vector>

#include "cfg.h"

inline constexpr uint16_t CFG_STARTUP_TYPE_OTHER = 0x0100; // in the type of the start: another configuration

bool MayForgetOtherVs(const CFG_LOCAL_DATA *pstLocal);
void ForgetOtherVs(CFG_LOCAL_DATA *pstLocal); // deletes their files, if it may

// They wait however often the board starts in between, and in whichever role.
bool DoFilesWait(const CFG_LOCAL_DATA *pstLocal);
// bOther: from another configuration. A power cut in its midst leaves a database that no longer tells it, so the next start
// is one, too, until NoteWaitingFilesOfStart.
void BeginStart(bool bOther, CFG_LOCAL_DATA *pstLocal);
void NoteWaitingFiles(bool bWait, CFG_LOCAL_DATA *pstLocal);
void NoteWaitingFilesOfStart(CFG_LOCAL_DATA *pstLocal);

// The systems that they belong to.
std::vector<uint32_t> ListWaitingVs(CFG_LOCAL_DATA *pstLocal);
// Several of one number and name may wait. Under which number the one is kept that is back; its own, when none waits.
// A start from another configuration has the one that was there when the startup file was saved, any other start the
// last one.
uint32_t FindWaitingVs(uint32_t uiVrID, const std::string &name, CFG_LOCAL_DATA *pstLocal);
// A standby hears which ones the active board keeps. Somebody has deleted the others, and their files go.
void ForgetWaitingVsBut(const std::vector<uint32_t> &kept, CFG_LOCAL_DATA *pstLocal);

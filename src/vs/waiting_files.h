// Saved files and checkpoints of absent virtual systems: those that the running configuration lacks.
//
// Where the board has started from another configuration, the files wait: somebody may choose a startup file that
// brings the virtual system back. Otherwise somebody has deleted the virtual system, and its files go:
//
//   CFG_VsDelete                 at once
//   DeleteFilesOfAbsentVs        what a power cut has left of that: at a start, and on a standby at the end of a batch.
//                                CFG_VsStartupSectionClean deletes their sections in the startup profile
//   DeleteWaitingVsExcept        on a standby, those that its active board does not keep
#pragma once
#include <string>
#include <vector>

#include "cfg.h"

// A bit in the type of the start (usStartupType): files of absent virtual systems wait.
inline constexpr uint16_t CFG_STARTUP_TYPE_OTHER = 0x0100;

// ---- Whether they wait. The startup profile keeps that over starts and changes of role.
bool DoFilesOfAbsentVsWait(const CFG_LOCAL_DATA *pstLocal);
void SetFilesOfAbsentVsWait(bool bWait, CFG_LOCAL_DATA *pstLocal);
// bOther: the board starts from another configuration. After a power cut during such a start the database no longer
// tells that, so the profile does, until the start has ended.
void NoteWaitingFilesAtStartBegin(bool bOther, CFG_LOCAL_DATA *pstLocal);
void NoteWaitingFilesAtStartEnd(CFG_LOCAL_DATA *pstLocal);

bool MayDeleteFilesOfAbsentVs(const CFG_LOCAL_DATA *pstLocal);
void DeleteFilesOfAbsentVs(CFG_LOCAL_DATA *pstLocal); // if they do not wait

// ---- Whose files wait, by the numbers of their sections in the startup profile
std::vector<uint32_t> ListWaitingVs(CFG_LOCAL_DATA *pstLocal);
// The virtual system is back. Several with its number and name may have been there one after the other; this finds the
// section of the one that it is. After a start from another configuration that is the one which was there when the
// startup file was saved, otherwise the last one. uiVrID when none waits.
uint32_t FindWaitingVs(uint32_t uiVrID, const std::string &name, CFG_LOCAL_DATA *pstLocal);
// On the standby: the active board keeps these. Somebody has deleted the others.
void DeleteWaitingVsExcept(const std::vector<uint32_t> &kept, CFG_LOCAL_DATA *pstLocal);
// On the standby: a virtual system was made while this board was away. The files here of an earlier one with its number
// and name step aside at once, not at the end of the batch: the batch may be cut off.
void SetFilesOfEarlierVsAside(uint32_t uiVrID, const char *szName, uint64_t ullBirth, CFG_LOCAL_DATA *pstLocal);

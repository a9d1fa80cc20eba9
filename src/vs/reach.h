// Where the configuration of a virtual system is, and what a session may reach of the virtual systems. The users of a
// detached one reach their own only; those of the logical system reach all (but not each session: session_display.h); and
// who has no session is no user.
#pragma once
#include "cfg.h"

// The virtual system whose configuration, files, locks and checkpoints serve the given one: a detached one has its own,
// all others share those of the logical system, 0.
uint32_t ServingVs(uint32_t uiLrID, uint32_t uiVrID);

// Whether an agent has opened the session for somebody: a person, or a script of the operator. All others do the
// component's own work.
bool IsOfUser(const CFG_SESSION_CB &stSession);

// The configuration and the files of a virtual system.
bool MayReachVs(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// A section of a profile file. Each virtual system has one.
bool MayReachSection(uint16_t usSessionId, const char *szSection, CFG_LOCAL_DATA *pstLocal);

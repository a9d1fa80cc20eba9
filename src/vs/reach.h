// What a session may reach of the virtual systems. The users of a detached one reach their own only; those of
// the logical system reach all; and who has no session is no user.
#pragma once
#include "cfg.h"

// The configuration and the files of a virtual system.
bool MayReachVs(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
// A section of a profile file. Each virtual system has one.
bool MayReachSection(uint16_t usSessionId, const char *szSection, CFG_LOCAL_DATA *pstLocal);

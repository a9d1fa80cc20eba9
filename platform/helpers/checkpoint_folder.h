// Where the checkpoints of a virtual system lie: new ones in "$_checkpoint" of its startup folder,
// labelled ones and their management files in "data/lr/checkpoint". Those that share the logical
// system's configuration share its folders, too.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// The path of a file there, relative to the root of the running system: the same on both boards.
// The name may be a pattern, or empty for the folder with its "/". Paths have 256 bytes.
uint32_t CFG_GetCkpFileRelPath(uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetMngCkpFileRelPath(uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);

// Make both folders where they are missing; what is in them stays. All: of the logical system, and
// of every virtual system with a configuration of its own.
uint32_t CFG_MakeCkpDirReady(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeAllCkpDirReady(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

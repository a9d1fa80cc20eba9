// The black box: what to look at after a failure. It is a file of its own, opened for each write, so
// that it may be copied or deleted at any time.
#pragma once
#include <cstdint>

extern "C" {

uint32_t CMF_SystemBoxInit(void);
void CMF_WriteBoxOnFailure(const char *szFile, uint32_t uiLine, const char *szFunc, uint32_t uiModule, uint32_t uiRet,
                           const char *szFormat, ...);
// Dumps trace records: those of uiNum types, or of the single type uiNum when the list is null.
void CMF_WriteDebugInfoToBox(uint32_t uiRet, uint32_t uiNum, const uint32_t *puiTypes);
void CMF_FormatDebugInfoToBox(uint32_t uiType);
// Between the two every write reaches the disk.
void CMF_SystemBoxSyncEnable(void);
void CMF_SystemBoxSyncDisable(void);

} // extern "C"

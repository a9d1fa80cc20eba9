// Whether a configuration is still the same: as it was saved, and as it is on the other board.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// ---- Since a save -----------------------------------------------------------------------

// The virtual system has not changed after that configuration point.
bool CFG_VsConfigIsSame2ConfigPoint(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiLastPoint, CFG_LOCAL_DATA *pstLocal);
// The next startup file holds the present configuration. No when that cannot be told: then the
// caller saves once more.
bool CFG_VsConfigIsSame2NextStartup(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// Takes the newest configuration point back, after its commit failed. None: success.
uint32_t CFG_DeleteLastConfigPoint(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// A line in the log: a configuration point that the master sent could not be used.
void CFG_LogRestoreDiffPointFail(const char *szTmpPath, CFG_LOCAL_DATA *pstLocal, uint32_t uiRet);

// ---- Between the boards -----------------------------------------------------------------
// Files of configuration points, by name (128 bytes), length and CRC. Both boards have equal files.

// A table of the running database that may differ: it is temporary.
bool CFG_MsVerify_IsBlackTable(uint16_t usTblId, CFG_LOCAL_DATA *pstLocal);
// The file that says which points there are; its code is that of the last one.
uint32_t CFG_MsVerify_GetMngIncreFileCrc(char *szName, uint32_t *puiLen, uint32_t *puiCrc);
// The file that has the point, and the last point in it, which is never below the given one.
// PLT_ERR_POINT_DAMAGED when there is none.
uint32_t CFG_MsVerify_GetIncrementInfo(uint32_t uiFirstPoint, uint32_t *puiLastPoint, uint32_t *puiLen, char *szName);
uint32_t CFG_MsVerify_GetIncreFileCrc(uint32_t uiFirstPoint, uint32_t uiLastPoint, char *szName, uint32_t *puiLen,
                                      uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

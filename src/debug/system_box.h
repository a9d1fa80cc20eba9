// The black box: a snapshot for later, what the disk holds when there is no room, and the box
// of the last run.
#pragma once
#include <source_location>

#include "debug/registration.h"

inline constexpr uint32_t CFG_BOX_MODULE = 18;

inline constexpr uint32_t CFG_BOX_ALL_STATE = 160; // in place of a debug type: everything; no query shows it

extern "C" {

uint32_t CFG_BakSystemboxToHome(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSpecifyInnerConfigErrorRecExist(void);

uint32_t CFG_DBG_PrintDiskNotFreeDebugInfoToSystemBox(const char *szPath, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_PrintDirDebugInfoToSystemBox(const char *szDir, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_PrintDiskSizeToSystemBox(const char *szDir, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

// The box of runs before this one: kept before this run writes over it, shown, and deleted.
void CFG_BackHistorySystemBox(CFG_LOCAL_DATA *pstLocal);
CFG_DBG_FORMAT_FN CFG_DBG_FormatHistorySystemBoxDetail;
CFG_DBG_FORMAT_FN CFG_DBG_FormatClearHistorySystemBoxDetail;
uint32_t CFG_DBG_FormatOneHistorySystemBoxDetail(void *pvOutput, CMF_DBG_PRINT pfnPrint, const char *szPath);

// When the component hangs, the platform has it write down what it was doing.
void CFG_DBG_RegDeadloopHook(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeadLoopDupInfo(void);

} // extern "C"

// The traces and displays that tell most about a failure.
void WriteStateToBox(std::source_location at = std::source_location::current());

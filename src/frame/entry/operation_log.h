// What operators read about restores and file operations.
#pragma once
#include "cfg.h"

// How an operation of the management station ended: the head of CFG_QVCM_RSLT_REC.
struct CFG_QVCFG_OPT_RESULT {
    uint32_t uiResultIndex; // from 1
    uint32_t uiRowIndex;
    uint32_t uiType;
    uint32_t uiState;   // 0 to 27
    uint32_t uiElapsed; // since the row's start, in 10 ms
    uint32_t uiEndTime; // up-time at the last update, in 10 ms
};

extern "C" {

uint32_t CFG_UserLog_RestoreDbFailed(const char *szPath, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UserLog_QvCfgOptCompletion(uint32_t uiVrID, uint32_t uiType, uint32_t uiElapsed, uint32_t uiState,
                                        uint32_t uiEndTime, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QvCfgOptCompletion_Trap(uint32_t uiVrID, const CFG_QVCFG_OPT_RESULT *pstResult, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

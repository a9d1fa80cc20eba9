// Slow operations: a record is made when one begins, and stays only if it took too long.
#pragma once
#include "debug/registration.h"

enum CFG_PERF_TYPE : uint8_t {
    CFG_PERF_TYPE_SCRIPT = 1,
    CFG_PERF_TYPE_COMMIT = 2,
    CFG_PERF_TYPE_DEPLOY = 3,
    CFG_PERF_TYPE_APPDB = 4,
};
inline constexpr uint32_t CFG_PERF_THRESHOLD_MS = 500;

// Shared with the platform.
struct CFG_PERF_TRACE_REC {
    uint32_t uiReserved;
    uint16_t SessionID;
    uint8_t Type; // CFG_PERF_TYPE
    uint8_t ucReserved;
    uint32_t Cost; // milliseconds
    char Info[64];
    char ExtendInfo[64];
    QEB_SYSTIME StartTime;
    uint32_t auiStartStamp[2];
};
static_assert(sizeof(CFG_PERF_TRACE_REC) == 160 && offsetof(CFG_PERF_TRACE_REC, StartTime) == 140);

extern "C" {

void CFG_DBG_RegisterPerfTrace(void); // only while performance is traced
CFG_DBG_DATA_FN CFG_DBG_InsertPerfData;
CFG_DBG_DATA_FN CFG_DBG_UpdatePerfData;
CFG_DBG_FORMAT_FN CFG_DBG_FormatPerfData;

// Finds the record of an operation that has ended, and completes it.
bool CFG_DBG_IfCommonPerfRecMatch(const CFG_PERF_TRACE_REC *pstA, const CFG_PERF_TRACE_REC *pstB);
bool CFG_DBG_IfDeployPerfRecMatch(const CFG_PERF_TRACE_REC *pstA, const CFG_PERF_TRACE_REC *pstB);
void CFG_DBG_CommonUpdatePerfRec(uint32_t uiType, const CFG_PERF_TRACE_REC *pstRec);
void CFG_DBG_UpdateCommitPerfRec(uint32_t uiType, const CFG_PERF_TRACE_REC *pstRec);
void CFG_DBG_UpdateDeployPerfRec(uint32_t uiType, const CFG_PERF_TRACE_REC *pstRec);
void CFG_DBG_ProcessPerfRec(uint32_t uiType, CFG_PERF_TRACE_REC *pstStored, void **ppvCursor);

} // extern "C"

// Trace lines of the edit engine. Each is written when the trace's level asks for it; its
// arguments are not looked at otherwise.
#pragma once
#include <source_location>

#include "frame/state/local_data.h"
#include "platform/helpers/edit_library.h"

// Levels of lines.
inline constexpr uint32_t CFG_TRACE_ASSERT = 1;
inline constexpr uint32_t CFG_TRACE_ERROR = 2;
inline constexpr uint32_t CFG_TRACE_CONTAINER = 4;
inline constexpr uint32_t CFG_TRACE_FLOW = 5;
inline constexpr uint32_t CFG_TRACE_DETAIL = 6;
inline constexpr uint32_t CFG_TRACE_ENTRY = 7;

#define CFG_TRACE_AT(pstLocal, uiLevel, szFunc, ...)                                                                   \
    do {                                                                                                               \
        if (void *pvTraceTo = (pstLocal)->stCommit.stObjEdit.pvTrace; BdataTrcIsEnable(pvTraceTo, uiLevel))            \
            BdataTrcRecord(pvTraceTo, uiLevel, __FILE__, szFunc, __LINE__, __VA_ARGS__);                               \
    } while (0)
#define CFG_TRACE(pstLocal, uiLevel, ...) CFG_TRACE_AT(pstLocal, uiLevel, __func__, __VA_ARGS__)

// An object for such a line: "[session,object,class]optType=...".
struct ObjText {
    ObjText(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
    char szText[160];
};

// Reports what should never happen, with the object that it happened to. The component goes on.
void ReportAssert(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId, uint32_t uiRet,
                  std::source_location at = std::source_location::current());

// The data model's own trace is on.
inline bool IsModelTraced()
{
    return g_stCmfLogger.uiVTraceLevel >= 8 || g_stCmfLogger.uiDebuggingState;
}

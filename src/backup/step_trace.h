// The steps of a batch with their times, for one entry in the diagnosis log.
#pragma once
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "cfg.h"

inline constexpr uint32_t CFG_STEP_TRACE_SIZE = 512;

// Adds a line that begins with the time; one that does not fit is cut, later ones are left out.
inline void AddStep(char *szTrace, const char *szFormat, ...) __attribute__((format(printf, 2, 3)));
inline void AddStep(char *szTrace, const char *szFormat, ...)
{
    const size_t ulLen = strlen(szTrace);
    if (ulLen >= CFG_STEP_TRACE_SIZE - 1)
        return;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    char szLine[CFG_STEP_TRACE_SIZE];
    const int iTime = snprintf(szLine, sizeof(szLine), "%02u:%02u:%02u ", stNow.ucHour, stNow.ucMinute, stNow.ucSecond);
    va_list args;
    va_start(args, szFormat);
    vsnprintf(szLine + iTime, sizeof(szLine) - iTime, szFormat, args);
    va_end(args);
    snprintf(szTrace + ulLen, CFG_STEP_TRACE_SIZE - ulLen, "%s", szLine);
}

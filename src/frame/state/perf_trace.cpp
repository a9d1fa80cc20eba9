#include "frame/state/perf_trace.h"

std::string PerfLineStart(const char *szFunc)
{
    QEB_SYSTIME stNow{};
    QEB_Local_SystimeGet(&stNow);
    const uint32_t uiSlot = EnvValue(PLT_ENV_SLOT), uiLocation = EnvValue(PLT_ENV_LOCATION);
    char szLine[160];
    snprintf(szLine, sizeof(szLine), "%02u%02u %02u:%02u:%02u:%03u PERFTRACE: Slot=%u, Loc=%u, f=[%s]", stNow.ucMonth,
             stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond, stNow.uiMillSec, uiSlot, uiLocation, szFunc);
    return szLine;
}

#include "ha/role/self_failure.h"

#include <cstdarg>
#include <cstdio>

#include "debug/trace/mass_log.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"

void LogTrouble(uint32_t uiRet, const char *szText, const CFG_LOCAL_DATA *pstLocal)
{
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, szText);
}

void WarnOnConsole(const CFG_LOCAL_DATA *pstLocal, const char *szFormat, ...)
{
    char szText[256];
    va_list args;
    va_start(args, szFormat);
    vsnprintf(szText, sizeof(szText), szFormat, args);
    va_end(args);
    SSP_WriteStdBuff("[L:%u][MID:0x%02x][WARNING]%s\n", LOC_GetLocationID(), pstLocal->ThisCid, szText);
}

uint32_t ReportSelfFailure(CFG_SELF_FAILURE enMode, uint32_t uiRet, const char *szText, const CFG_LOCAL_DATA *pstLocal)
{
    return Report(HAF_ReportSelfFailureWithLog(pstLocal->ThisCid, enMode, uiRet, szText), "ReportSelf");
}

void ReportStartStopped(uint32_t uiRet, const char *szRecord, const char *szText, const CFG_LOCAL_DATA *pstLocal)
{
    LogTrouble(uiRet, szRecord, pstLocal);
    WarnOnConsole(pstLocal, "%s(0x%x)", szText, uiRet);
    ReportSelfFailure(CFG_SELF_FAILURE_START, uiRet, szText, pstLocal);
}

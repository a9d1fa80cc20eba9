#include "restore/start_log.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "debug/log_id.h"
#include "debug/trace/mass_log.h"
#include "frame/state/local_data.h"

namespace
{

constexpr size_t TEXT_SIZE = 1024;

uint32_t Sender()
{
    return g_pstCfgThis ? g_pstCfgThis->ThisCid : 0;
}

} // namespace

void LogStep(uint32_t uiRet, const char *szFormat, ...)
{
    char szText[TEXT_SIZE];
    va_list args;
    va_start(args, szFormat);
    vsnprintf(szText, sizeof(szText), szFormat, args);
    va_end(args);
    SSP_DiagLog(Sender(), CFG_LOG_COMP_MSG, "%u%s", uiRet, szText);
}

void LogFact(const char *szSubject, uint32_t uiRet, const char *szFormat, ...)
{
    char szText[TEXT_SIZE];
    va_list args;
    va_start(args, szFormat);
    vsnprintf(szText, sizeof(szText), szFormat, args);
    va_end(args);
    SSP_DiagLog(Sender(), CFG_LOG_FACT, "%s%u%s", szSubject, uiRet, szText);
}

const char *FileNameOf(const char *szPath)
{
    const char *szSlash = strrchr(szPath, '/');
    return szSlash ? szSlash + 1 : szPath;
}

#include "ha/upgrade.h"

#include <cstdarg>
#include <cstdio>
#include <dlfcn.h>

#include "file/startup_table.h"
#include "frame/failure.h"
#include "frame/local_data.h"

namespace
{

constexpr uint32_t LOG_TRACE = 0x0815107A, LOG_ERROR = 0x0815107B;
constexpr uint32_t POLICY_DELETE_DATABASE = 53;
constexpr char UPGRADE_DATABASE[] = "^_qeb.dat";
constexpr size_t TEXT_SIZE = 512;

bool IsInProgress(uint32_t uiState)
{
    return uiState >= CFG_ISSU_UPGRADING && uiState <= CFG_ISSU_ROLLBACKING;
}

void SetState(uint32_t uiState, uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->uiIssuState = uiState;
    pstLocal->uiIssuSubState = uiSubState;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "set State=%u, SubState=%u", uiState, uiSubState);
    DEP_SetIssuState(uiState);
}

void SetConfigLock(uint32_t uiLock, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Issu config lock, cur lock =%u, new lock =%u", pstLocal->uiIssuCfgLock, uiLock);
    pstLocal->uiIssuCfgLock = uiLock;
}

} // namespace

void CFG_InitIssu(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[ISSU] Init issu control information");
    SetState(CFG_ISSU_NONE, 0, pstLocal);
    pstLocal->uiIssuSubStateFlag = 0;
    CFG_CleanIssuTmpFile(pstLocal);
    SetConfigLock(0, pstLocal);
}

uint32_t CFG_CleanIssuTmpFile(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDelete = 1;
    CFG_GetCfgPolicyByType(&uiDelete, POLICY_DELETE_DATABASE, pstLocal);
    if (!uiDelete)
        return CFG_OK;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "CleanIssuTmpFile");
    return CFG_DeletePersistentStartupFile(pstLocal->uiLrID, 0, UPGRADE_DATABASE, pstLocal);
}

// The upgrade service's library knows best; where there is none, the last notice counts.
bool CFG_IsOnIssuState(CFG_LOCAL_DATA *pstLocal)
{
    bool bOn = IsInProgress(pstLocal->uiIssuState) || RPM_IsOnIssuStat();
    void *hLib = dlopen("libupgstate.so", RTLD_NOW);
    if (!hLib)
        return bOn;
    using GetState = uint32_t (*)(uint32_t * puiState);
    if (auto pfnGetState = reinterpret_cast<GetState>(dlsym(hLib, "SSP_SU_GetIssuState"))) {
        uint32_t uiState = CFG_ISSU_NONE;
        const uint32_t uiRet = pfnGetState(&uiState);
        CMF_Diag(pstLocal->ThisCid, uiRet, "get issu state:%u.", uiState);
        if (uiRet == CFG_OK)
            bOn = IsInProgress(uiState);
    }
    dlclose(hLib);
    return bOn;
}

bool CFG_IsSlave4Appdb(CFG_LOCAL_DATA *pstLocal)
{
    return DEP_GetWorkPolicy4GetAppdb() != 1 &&
           SSP_IsOnISSUStateUpgradeSlavePlane(pstLocal->uiIssuState, pstLocal->uiIssuSubState);
}

void CFG_DiagLogIssuState(uint32_t uiState, uint32_t uiSubState, CFG_LOCAL_DATA *pstLocal)
{
    char szText[TEXT_SIZE];
    snprintf(szText, sizeof(szText),
             "\"Issu state notification: the state changes from %u to %u, the substate changes from %u to %u\"",
             pstLocal->uiIssuState, uiState, pstLocal->uiIssuSubState, uiSubState);
    CFG_DBG_DiagIssuTraceLog(pstLocal, "%s", szText);
    CMF_FileLog(pstLocal->uiFileLogId, "%s", szText);
}

void CFG_DBG_DiagIssuTraceLog(CFG_LOCAL_DATA *pstLocal, const char *szFormat, ...)
{
    char szText[TEXT_SIZE];
    va_list args;
    va_start(args, szFormat);
    vsnprintf(szText, sizeof(szText), szFormat, args);
    va_end(args);
    SSP_DiagLog(pstLocal->ThisCid, LOG_TRACE, "%s%u%s", "CMF-ISSU", 0, szText);
}

void CFG_DBG_DiagIssuErrorLog(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, const char *szFormat, ...)
{
    char szText[TEXT_SIZE];
    va_list args;
    va_start(args, szFormat);
    vsnprintf(szText, sizeof(szText), szFormat, args);
    va_end(args);
    SSP_DiagLog(pstLocal->ThisCid, LOG_ERROR, "%u%s", uiRet, szText);
}

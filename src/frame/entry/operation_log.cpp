#include "frame/entry/operation_log.h"

#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t LOG_OPERATION_DONE = 0x08150013;
constexpr uint32_t TRAP_OPERATION_DONE = 0x08150014;

} // namespace

uint32_t CFG_UserLog_RestoreDbFailed(const char *szPath, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DbFailedEventLog");
    const char *szFile = CMF_GetFileNameFromPath(szPath);
    if (uint32_t uiRet = SSP_EventLog(pstLocal->ThisCid, CFG_LOG_RESTORE_FAILED, "%s%lu%_VSID", szFile, uiResult, 0u))
        return Fail(uiRet, "DbFailedEventLog");
    return CFG_OK;
}

uint32_t CFG_UserLog_QvCfgOptCompletion(uint32_t uiVrID, uint32_t uiType, uint32_t uiElapsed, uint32_t uiState,
                                        uint32_t uiEndTime, CFG_LOCAL_DATA *pstLocal)
{
    return Report(SSP_EventLog(pstLocal->ThisCid, LOG_OPERATION_DONE, "%d%u%d%u%_VSID", uiType, uiElapsed, uiState,
                               uiEndTime, uiVrID),
                  "CfgOptCompletion");
}

uint32_t CFG_QvCfgOptCompletion_Trap(uint32_t uiVrID, const CFG_QVCFG_OPT_RESULT *pstResult, CFG_LOCAL_DATA *pstLocal)
{
    return Report(SSP_EventLog(pstLocal->ThisCid, TRAP_OPERATION_DONE, "%d%d%d%u%d%u%_VSID", pstResult->uiRowIndex,
                               pstResult->uiType, pstResult->uiResultIndex, pstResult->uiElapsed, pstResult->uiState,
                               pstResult->uiEndTime, uiVrID),
                  "OptCompletionTrap");
}

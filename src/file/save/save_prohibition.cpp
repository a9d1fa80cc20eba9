#include "file/save/save_prohibition.h"

#include <algorithm>

#include "file/configuration_file.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/auto_save_timer.h"
#include "platform/system/startup.h"

namespace
{

// A fetched file has become, or has failed to become, the next startup file.
uint32_t ToActive(void *pvQvcm, void *pvRet, void *pvLocal)
{
    const auto *pstQvcm = static_cast<const CFG_QVCM_CB *>(pvQvcm);
    return pstQvcm->stEntry.Type == CFG_QVCM_NET2STARTUP
               ? CFG_AutoSaveForbidTimerStartForNet2Startup(pstQvcm->uiLrID, pstQvcm->uiVrID,
                                                            *static_cast<const uint32_t *>(pvRet),
                                                            static_cast<CFG_LOCAL_DATA *>(pvLocal))
               : CFG_OK;
}

// The station has taken the operation back, and with it what was held back for its sake.
uint32_t FromActive(void *pvQvcm, void *pvRet, void *pvLocal)
{
    const auto *pstQvcm = static_cast<const CFG_QVCM_CB *>(pvQvcm);
    auto *pstLocal = static_cast<CFG_LOCAL_DATA *>(pvLocal);
    const uint32_t uiType = pstQvcm->stEntry.Type;
    if (!CFG_AutoSaveForbidNeedEnable(uiType, pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstQvcm->uiLrID, pstQvcm->uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    if (*static_cast<const uint32_t *>(pvRet) ||
        pstAutoSave->stForbidTimer.stPara.uiEvt != CFG_QVOPT_GetTimeOutEvtByOpType(uiType))
        return CFG_OK;
    return Report(CFG_AutoSaveForbidTimerDestroy(pstAutoSave, pstLocal), "ForbidTimerDestroy");
}

} // namespace

bool CFG_NeedProtectNextStartup(uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_POLICY_REC &stPolicy = pstLocal->stPolicy;
    if (uiOperType == CFG_QVCM_NET2STARTUP)
        return stPolicy.usNetStartupMinutes && stPolicy.usNetStartupCount;
    return uiOperType == CFG_QVCM_DELETE_STARTUP && stPolicy.usDelStartupMinutes && stPolicy.usDelStartupCount;
}

bool CFG_AutoSaveForbidNeedEnable(uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal)
{
    const bool bNeeded = CFG_NeedProtectNextStartup(uiOperType, pstLocal);
    CFG_DEBUG("[CFG_BAKRCOV] auto-save forbid timer need enable %u  \r\n", bNeeded);
    return bNeeded;
}

uint32_t CFG_AutoSaveForbidPrepare(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_AutoSaveForbidNeedEnable(uiOperType, pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    if (!pstAutoSave->bFinished || pstAutoSave->bWaitForbid)
        return Fail(CFG_ERR_SYSTEM_BUSY, "GetAutoSaveCB");
    pstAutoSave->bWaitForbid = uiOperType;
    CFG_DEBUG("Prepare to forbid save, vs %u, op-type %u\r\n", uiVrID, uiOperType);
    return CFG_OK;
}

uint32_t CFG_AutoSaveForbidCancle(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiOperType, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    // The settings may have changed since, and another operation may have reserved it.
    if (!uiOperType || pstAutoSave->bWaitForbid != uiOperType)
        return CFG_OK;
    pstAutoSave->bWaitForbid = 0;
    CFG_DEBUG("Cancle to forbid save, vs %u, op-type %u\r\n", uiVrID, uiOperType);
    return CFG_OK;
}

uint32_t CFG_AutoSaveForbidTimerStartForNet2Startup(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet,
                                                    CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_AutoSaveForbidNeedEnable(CFG_QVCM_NET2STARTUP, pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    char szNext[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiNextRet = CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal))
        return Fail(uiNextRet, "GetNextStartup");
    if (!*szNext)
        return CFG_OK;
    uint32_t uiCrc = 0;
    if (uint32_t uiCrcRet = CFG_CalculateCfgFileCRCCode(uiLrID, uiVrID, szNext, &uiCrc, pstLocal))
        return uiCrcRet;
    // Another file may have been chosen meanwhile.
    if (uiRet || uiCrc != pstAutoSave->uiFileCrc)
        return CFG_OK;
    return Report(CFG_AutoSaveForbidTimerStart(pstAutoSave, CFG_TIMER_FORBID_NET2STARTUP,
                                               pstLocal->stPolicy.usNetStartupMinutes,
                                               pstLocal->stPolicy.usNetStartupCount, CFG_TIMER_LOOP, pstLocal),
                  "AutoSaveForbid");
}

uint32_t CFG_AutoSaveForbidTimerStartForCli(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiMinutes = pstLocal->stPolicy.uiValue106, uiCount = pstLocal->stPolicy.uiValue110;
    if (!uiMinutes || !uiCount)
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    const auto usMaxCount = static_cast<uint16_t>(std::min<uint32_t>(uiCount, UINT16_MAX));
    return Report(CFG_AutoSaveForbidTimerStart(pstAutoSave, CFG_TIMER_FORBID_CLI, uiMinutes, usMaxCount, CFG_TIMER_LOOP,
                                               pstLocal),
                  "AutoSaveForbid");
}

uint32_t CFG_AutoSaveForbidTimerStartForDeleteStartup(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiRet,
                                                      CFG_LOCAL_DATA *pstLocal)
{
    CFG_AutoSaveForbidCancle(uiLrID, uiVrID, CFG_QVCM_DELETE_STARTUP, pstLocal);
    if (!CFG_AutoSaveForbidNeedEnable(CFG_QVCM_DELETE_STARTUP, pstLocal))
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    char szNext[CFG_FILE_NAME_LEN] = "";
    if (uiRet || CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal) || *szNext)
        return CFG_OK;
    const CFG_CONFIG_POLICY_REC &stPolicy = pstLocal->stPolicy;
    if (uint32_t uiStart =
            CFG_AutoSaveForbidTimerStart(pstAutoSave, CFG_TIMER_FORBID_DELSTARTUP, stPolicy.usDelStartupMinutes,
                                         stPolicy.usDelStartupCount, CFG_TIMER_LOOP, pstLocal))
        return Fail(uiStart, "AutoSaveForbid");
    return CFG_OK;
}

uint32_t CFG_QVOPT_GetTimeOutEvtByOpType(uint32_t uiOperType)
{
    switch (uiOperType) {
    case CFG_QVCM_NET2STARTUP:
        return CFG_TIMER_FORBID_NET2STARTUP;
    case CFG_QVCM_DELETE_STARTUP:
        return CFG_TIMER_FORBID_DELSTARTUP;
    default:
        return 0;
    }
}

uint32_t CFG_SetAutoSaveForbidFlag(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    pstAutoSave->bForbid = uiFlag;
    return CFG_OK;
}

uint32_t CFG_GetAutoSaveForbidFlag(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (pstAutoSave)
        return pstAutoSave->bForbid;
    Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    return 0;
}

// ---- Changes of the row status ---------------------------------------------------------------------

uint32_t CFG_QVOPT_Net2StartupEndUndefine2Active(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return ToActive(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVOPT_Net2StartupEndNotInService2Active(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return ToActive(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVOPT_Net2StartupEndNotReady2Active(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return ToActive(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVOPT_Net2StartupEndActive2Undefine(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return FromActive(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVOPT_Net2StartupEndActive2NotInService(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return FromActive(pvQvcm, pvArg, pvLocal);
}

// From, to.
const CFG_FSM_ROW g_astQvCfgOptNet2StartupEndFsm[17] = {
    {0, 0, nullptr},
    {0, 1, CFG_QVOPT_Net2StartupEndUndefine2Active},
    {0, 2, nullptr},
    {0, 3, nullptr},
    {1, 0, CFG_QVOPT_Net2StartupEndActive2Undefine},
    {1, 1, nullptr},
    {1, 2, CFG_QVOPT_Net2StartupEndActive2NotInService},
    {1, 3, nullptr},
    {2, 0, nullptr},
    {2, 1, CFG_QVOPT_Net2StartupEndNotInService2Active},
    {2, 2, nullptr},
    {2, 3, nullptr},
    {3, 0, nullptr},
    {3, 1, CFG_QVOPT_Net2StartupEndNotReady2Active},
    {3, 2, nullptr},
    {3, 3, nullptr},
    {CFG_FSM_END, 0, nullptr},
};

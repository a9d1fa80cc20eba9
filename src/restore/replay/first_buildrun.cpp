#include "restore/replay/first_buildrun.h"

#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "restore/database/device_database.h"
#include "restore/source/chain.h"

namespace
{

constexpr uint32_t WAIT_FOR_COMMAND_LINE_MS = 10000;
constexpr uint32_t BUSY_PERCENT = 60, CORES_MIN = 2; // one core is busy whenever something runs

uint32_t WaitAgain(uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_TimerDbmsDataready_Start(pstLocal, 0, CFG_TIMER_DBMS_FIRST_BUILDRUN, uiMs);
}

uint32_t StepMs(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMs = CFG_FIRST_BUILDRUN_STEP_MS;
    CFG_GetCfgPolicyByType(&uiMs, CFG_POLICY_FIRST_BUILDRUN_MS, pstLocal);
    return uiMs;
}

// The processor's load puts the build-run off, for about ten minutes at most.
bool IsTooBusy(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiWait = 0;
    CFG_GetCfgPolicyByType(&uiWait, CFG_POLICY_WAIT_FOR_CPU, pstLocal);
    if (uiWait != 1 || IsBuildrunPolicy(pstLocal->CurrStartupPolicy))
        return false;
    const uint32_t uiCores = KEL_CpupCoreNumGet(), uiUsage = QEB_CpupUseRateGet();
    CFG_StartFirstBuildrunDelayTimer(pstLocal->ThisCid, uiCores, uiUsage, pstLocal);
    return uiCores >= CORES_MIN && uiUsage >= BUSY_PERCENT && !pstLocal->uiFirstBuildrunDelayExpired;
}

} // namespace

uint32_t CFG_TimerDbmsWaitFirstBuildrunStep_Proc(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TimerDbmsDataready_Stop(pstLocal);
    if (IsTooBusy(pstLocal)) {
        WaitAgain(StepMs(pstLocal), pstLocal);
        return CFG_OK;
    }
    if (CFG_IsSupportDeviceDat(pstLocal) && !pstLocal->uiCliNotifiedFirstBuildrun) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Wait for CLI notification");
        WaitAgain(WAIT_FOR_COMMAND_LINE_MS, pstLocal);
        return CFG_OK;
    }
    DMS_MSG *pstReq = nullptr;
    uint32_t uiRet = PrepareDataReadyRequest(&pstReq, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = BackupBuildrunStart(pstLocal);
    if (uiRet == CFG_OK) {
        uiRet = CFG_RunCompFsm(pstLocal->CompState, CFG_COMP_EVENT_FIRST_BUILDRUN_BEGIN, pstReq, pstLocal);
        if (uiRet != CFG_ERR_NOT_RUN_COMP_FSM_ACTION)
            pstReq = nullptr; // the action has sent it
    }
    if (uiRet)
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
    CFG_RestartFirstBuildrunDelayTimer(uiRet, pstLocal->uiLrID, pstReq, pstLocal);
    return uiRet;
}

uint32_t CFG_StartFirstBuildrunDelayTimer(uint32_t uiCid, uint32_t uiCores, uint32_t uiUsage, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiDelay = pstLocal->stRestore.uiFirstBuildrunDelay;
    ++uiDelay;
    CMF_Diag(uiCid, CFG_OK,
             "FirstBuildrunStep, CpuCoreNum=%u, UseRate=%u, FirstBuildrunDelay=%u, FirstBuildrunDelayTimeout=%d.",
             uiCores, uiUsage, uiDelay, pstLocal->uiFirstBuildrunDelayExpired);
    return uiDelay == 1 ? CFG_TimerFirstBuildrunDelay_Start(pstLocal) : CFG_OK;
}

uint32_t CFG_RestartFirstBuildrunDelayTimer(uint32_t uiRet, uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (uiRet == CFG_OK)
        return CFG_OK;
    Msg pstOwner(pstMsg);
    CFG_DEBUG("restart DbmsWaitFirstBuildrun timer ");
    UnlockDataReady(pstLocal);
    return WaitAgain(StepMs(pstLocal), pstLocal);
}

#include "file/save/unsaved_alarm.h"

#include "backup/tell_standby.h"
#include "debug/alarm/active_alarm.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "platform/depository/virtual_system.h"
#include "platform/helpers/comparison.h"
#include "platform/log/alarm.h"
#include "vs/description.h"
#include "vs/life_cycle.h"
#include "vs/reach.h"

namespace
{

CFG_ACTIVE_ALARM *FindAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_ActiveAlarmGet(uiVrID, CFG_ALARM_UNSAVED, 0, 0, 0, pstLocal);
}

void Forget(CFG_VS_COMM_CB *pstVs, uint32_t uiUnsaved, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ReportUnsavedAlarmClear(pstVs->uiVsId, pstLocal);
    pstVs->isUnsaved = uiUnsaved;
    pstVs->unsavedDayCount = 0;
    const CFG_UNSAVED_REC stRec{0, pstLocal->stFile.uiUnsavedVsNum, pstVs->uiLsId, pstVs->uiVsId, uiUnsaved, 0};
    CFG_BackupUnsaved(&stRec, pstLocal);
}

} // namespace

// ---- The alarm -------------------------------------------------------------------------------------

bool CFG_IsUnsavedAlarmExist(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ACTIVE_ALARM *pstAlarm = FindAlarm(uiVrID, pstLocal);
    if (!pstAlarm)
        return false;
    const QEB_SYSTIME &stTime = pstAlarm->stReportTime;
    CFG_DEBUG("vs unsaved alarm exist, vsId=%u, startTime[%u-%u-%u %u:%u:%u].", uiVrID, stTime.usYear, stTime.ucMonth,
              stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond);
    return true;
}

uint32_t CFG_ReportUnsavedAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (CFG_IsUnsavedAlarmExist(uiVrID, pstLocal)) {
        CFG_DEBUG("unsaved alarm exist, not report again. vsId=%u", uiVrID);
        return CFG_OK;
    }
    // Who saves first and chooses the file as startup file afterwards has left nothing unsaved.
    if (CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal)) {
        if (CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(pstLocal->uiLrID, uiVrID))
            pstVs->isUnsaved = 0;
        return CFG_OK;
    }
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    if (uint32_t uiRet = SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_RAISE, CFG_ALARM_SEVERITY, &stNow, CFG_ALARM_UNSAVED, 0,
                                   0, "%_VSID", uiVrID)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "unsaved alarm not success, vrId=%u, ret=%u", uiVrID, uiRet);
        return uiRet;
    }
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, uiVrID, 0, 0, 0, CFG_ALARM_UNSAVED, CFG_ALARM_SEVERITY);
    CFG_DEBUG("unsaved alarm add, vrId=%u,startTime[%u-%u-%u %u:%u:%u]", uiVrID, stNow.usYear, stNow.ucMonth,
              stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond);
    return CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

uint32_t CFG_ReportUnsavedAlarmClear(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsUnsavedAlarmExist(uiVrID, pstLocal))
        return CFG_OK;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    if (uint32_t uiRet = SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, CFG_ALARM_SEVERITY, &stNow, CFG_ALARM_UNSAVED, 0,
                                   0, "%_VSID", uiVrID))
        return Fail(uiRet, "UnsavedAlarmClear");
    return CFG_ActiveAlarmDelete(uiVrID, CFG_ALARM_UNSAVED, 0, pstLocal);
}

// ---- The count that leads to it ------------------------------------------------------------------------

void CFG_VsConfigurationUnsavedAlarmEnd(uint32_t uiVrID, uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(pstLocal->uiLrID, uiVrID);
    if (!pstVs || pstVs->uiVsState != CFG_VS_RUNNING || ServingVs(pstLocal->uiLrID, uiVrID) != uiVrID ||
        !pstVs->isUnsaved)
        return;
    // A virtual system with its alarm was counted out when that was raised.
    const bool bAlarm = CFG_IsUnsavedAlarmExist(uiVrID, pstLocal);
    if (uiType == CFG_UNSAVED_END_SAVED && !bAlarm)
        CFG_unsavedVsCountMinusOne(pstLocal);
    if (uiType == CFG_UNSAVED_END_STARTUP_CHANGED && bAlarm)
        pstLocal->stFile.uiUnsavedVsNum++;
    Forget(pstVs, uiType == CFG_UNSAVED_END_STARTUP_CHANGED, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[unsaved] unsaved alarm end type %u, vrid %u.", uiType, uiVrID);
}

void CFG_AllVsConfigurationUnsavedAlarmClear(CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stFile.uiUnsavedVsNum = 0;
    pstLocal->stFile.uiUnsavedTick = 0;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID))
            Forget(pstVs, 0, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[unsaved] config all saved.");
}

void CFG_unsavedVsCountMinusOne(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiNum = pstLocal->stFile.uiUnsavedVsNum;
    if (!uiNum) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "unsaved unsavedVsCount error.");
        return;
    }
    if (!--uiNum)
        pstLocal->stFile.uiUnsavedTick = 0;
}

uint32_t CFG_BackupUnsaved(const CFG_UNSAVED_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_UNSAVED_REC stRec = *pstRec;
    return TellStandby(CFG_BAKEVT_UNSAVED, &stRec, pstLocal);
}

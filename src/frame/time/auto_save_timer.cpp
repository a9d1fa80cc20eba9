#include "frame/time/auto_save_timer.h"

#include "file/save/background_save.h"
#include "file/save/own_save.h"
#include "frame/failure.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"

namespace
{

// Why the save that follows a prohibition is made, by the prohibition's event.
uint32_t ReasonAfter(uint32_t uiEvt)
{
    switch (uiEvt) {
    case CFG_TIMER_FORBID_DELSTARTUP:
        return 4;
    case CFG_TIMER_FORBID_NET2STARTUP:
        return 3;
    default:
        return 7;
    }
}

} // namespace

CFG_BASE_TIMER *CFG_AutoSaveGetTimer(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiType, uint32_t *puiEvt, CFG_LOCAL_DATA *)
{
    constexpr struct {
        uint32_t uiType, uiEvt;
        CFG_BASE_TIMER CFG_AUTOSAVE_CB::*pTimer;
    } TIMERS[] = {{CFG_AUTOSAVE_CYCLE, CFG_TIMER_AUTOSAVE_CYCLE, &CFG_AUTOSAVE_CB::stIntervalTimer},
                  {CFG_AUTOSAVE_ONCE, CFG_TIMER_AUTOSAVE_DELAY, &CFG_AUTOSAVE_CB::stDelayTimer},
                  {CFG_AUTOSAVE_DAILY, CFG_TIMER_AUTOSAVE_DAILY, &CFG_AUTOSAVE_CB::stDailyTimer}};
    for (const auto &stRow : TIMERS) {
        if (stRow.uiType != uiType || !pstAutoSave)
            continue;
        if (puiEvt)
            *puiEvt = stRow.uiEvt;
        return &(pstAutoSave->*stRow.pTimer);
    }
    CFG_DEBUG("[CFG_AutoSaveGetTimer] Timer type is %u\r\n", uiType);
    return nullptr;
}

uint32_t CFG_AutoSaveStartTimer(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiMs, uint32_t uiLoop, uint32_t uiType,
                                CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiEvt = 0;
    CFG_BASE_TIMER *pstTimer = CFG_AutoSaveGetTimer(pstAutoSave, uiType, &uiEvt, pstLocal);
    if (!pstTimer)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoSaveGetTimer");
    pstTimer->stPara.uiEvt = uiEvt;
    pstTimer->stPara.ullOwner = TimerOwnerOf(pstAutoSave);
    pstTimer->uiPeriod = uiMs;
    pstTimer->uiLoop = uiLoop;
    return CFG_StartTimer(pstTimer, pstLocal) ? Fail(CFG_ERR_START_TIMER_FAILED, "StartTimer") : CFG_OK;
}

bool CFG_AutoSaveTimerStarted(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BASE_TIMER *pstTimer = CFG_AutoSaveGetTimer(pstAutoSave, uiType, nullptr, pstLocal);
    return pstTimer && pstTimer->hTimer;
}

uint32_t CFG_AutoSaveForbidTimerStart(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiEvt, uint32_t uiMinutes,
                                      uint16_t usMaxCount, uint32_t uiLoop, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AutoSaveForbidTimerDestroy(pstAutoSave, pstLocal))
        return uiRet;
    Block<CFG_AUTOSAVE_FORBID> pstForbid(NewBlock<CFG_AUTOSAVE_FORBID>(pstLocal));
    if (!pstForbid)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstProtectConText");
    *pstForbid = {pstAutoSave->uiLrID, pstAutoSave->uiVrID, 0, usMaxCount};

    CFG_BASE_TIMER &stTimer = pstAutoSave->stForbidTimer;
    stTimer.stPara.uiEvt = uiEvt;
    stTimer.uiPeriod = uiMinutes * CFG_MINUTE_MS;
    stTimer.uiLoop = uiLoop;
    stTimer.stPara.ullOwner = TimerOwnerOf(pstForbid.get());
    if (CFG_StartTimer(&stTimer, pstLocal)) {
        stTimer.stPara.ullOwner = 0;
        return Fail(CFG_ERR_START_TIMER_FAILED, "StartTimer");
    }
    pstForbid.release();
    pstAutoSave->bForbid = 1;
    CFG_DEBUG("[CFG_BAKRCOV] start auto-save forbid timer successfuly for vs %u, evt %u\r\n", pstAutoSave->uiVrID,
              uiEvt);
    return CFG_OK;
}

uint32_t CFG_AutoSaveForbidTimerDestroy(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ForbidTimerDestroy");
    CFG_BASE_TIMER &stTimer = pstAutoSave->stForbidTimer;
    if (!stTimer.stPara.ullOwner)
        return CFG_OK;
    CFG_DEBUG("CFG_AutoSaveForbidTimerDestroy will stop a timer\r\n");
    CFG_StopTimer(&stTimer, pstLocal);
    FreeBlock(TimerOwner<CFG_AUTOSAVE_FORBID>(&stTimer.stPara));
    stTimer.stPara.ullOwner = 0;
    pstAutoSave->bForbid = 0;
    CFG_DEBUG("[CFG_BAKRCOV] destroy auto-save forbid timer successfuly for vs %u, evt %u\r\n", pstAutoSave->uiVrID,
              stTimer.stPara.uiEvt);
    return CFG_OK;
}

uint32_t CFG_AutoSaveForbidTimerDestroyForVs(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AutoSaveForbidTimerDestroy(CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal), pstLocal);
}

uint32_t CFG_AutoSaveForbidTimerOutProc(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiEvt = pstPara->uiEvt; // the block goes with the prohibition
    auto *pstForbid = TimerOwner<CFG_AUTOSAVE_FORBID>(pstPara);
    CFG_DEBUG("[CFG_BAKRCOV] auto-save forbid timer timeout for vs %u, evt %u\r\n", pstForbid->uiVrID, uiEvt);
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstForbid->uiLrID, pstForbid->uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_PARA_INVALID, "GetAutoSaveCB");
    if (++pstForbid->usCount < pstForbid->usMaxCount)
        return CFG_OK;

    CFG_AutoSaveForbidTimerDestroy(pstAutoSave, pstLocal);
    if (!pstAutoSave->ucIntervalSw && !pstAutoSave->ucDelaySw)
        return CFG_OK;
    pstAutoSave->uiSaveType = ReasonAfter(uiEvt);
    if (uint32_t uiRet = CFG_StartAutoSaveMtnTrans(pstAutoSave, &CFG_SAVE_SCHEDULED, pstLocal))
        return Fail(uiRet, "StartAutoSave");
    return CFG_OK;
}

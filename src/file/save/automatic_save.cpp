#include "file/save/automatic_save.h"

#include <algorithm>
#include <iterator>

#include "file/local_backup/local_backup.h"
#include "file/local_backup/local_backup_file.h"
#include "file/save/background_save.h"
#include "file/save/own_save.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/atom_record.h"
#include "frame/queue/app_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "frame/time/auto_save_timer.h"
#include "frame/time/calendar.h"
#include "platform/depository/virtual_system.h"
#include "platform/helpers/comparison.h"
#include "platform/system/clock.h"
#include "query/own_class.h"
#include "session/app_trans.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint32_t DAILY_POLL_MS = 10000;
constexpr uint8_t POLICY_ADJUST_INTERVAL = 16; // of ucFlags87

// False: it was refused, for load for instance. One that has begun saves what the delayed one was to save.
bool StartSave(CFG_AUTOSAVE_CB *pstAutoSave, CFG_AUTOSAVE_START enWhy, const char *szLabel, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiBefore = pstAutoSave->TransId;
    pstAutoSave->uiSaveType = enWhy;
    Report(CFG_StartAutoSaveMtnTrans(pstAutoSave, &CFG_SAVE_SCHEDULED, pstLocal), szLabel);
    if (pstAutoSave->TransId == uiBefore)
        return false;
    CFG_AutoSaveDestroyTimer(pstAutoSave, CFG_AUTOSAVE_ONCE, pstLocal);
    return true;
}

uint32_t StartInterval(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AutoSaveStartTimer(pstAutoSave, uiMs, CFG_TIMER_LOOP, CFG_AUTOSAVE_CYCLE, pstLocal);
}

// A period that begins now and has its full length, as all after it.
uint32_t StartFullInterval(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = StartInterval(pstAutoSave, pstAutoSave->uiInterval * CFG_MINUTE_MS, pstLocal))
        return uiRet;
    pstAutoSave->bIsNoCycle = 0;
    QEB_SystimeGet(&pstAutoSave->BeginTime);
    return CFG_OK;
}

// The time that has passed counts: a shorter interval may already be over, a longer one ends when
// it would have ended had it been set from the start.
uint32_t AdjustInterval(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    uint32_t uiSeconds = 0;
    CFG_SysTimeCalSec(&pstAutoSave->BeginTime, &stNow, &uiSeconds);
    const uint64_t ullPassed = uint64_t{uiSeconds} * 1000, ullNew = uint64_t{pstAutoSave->uiInterval} * CFG_MINUTE_MS;
    if (ullNew <= ullPassed) {
        StartSave(pstAutoSave, CFG_AUTOSAVE_START_CYCLE, "StartCycle", pstLocal);
        return StartFullInterval(pstAutoSave, pstLocal);
    }
    pstAutoSave->bIsNoCycle = 1;
    return StartInterval(pstAutoSave, static_cast<uint32_t>(ullNew - ullPassed), pstLocal);
}

uint32_t StartDaily(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    CFG_JudgeDailyAutoSave(pstAutoSave, pstLocal);
    return CFG_AutoSaveStartTimer(pstAutoSave, DAILY_POLL_MS, CFG_TIMER_LOOP, CFG_AUTOSAVE_DAILY, pstLocal);
}

template <class Visit> void ForEachRunningDomain(CFG_LOCAL_DATA *pstLocal, Visit visit)
{
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (DEP_VsStateGet(stVrCb.uiLrID, stVrCb.uiVrID) == CFG_VS_RUNNING)
            visit(&stVrCb.stAutoSave);
}

// Local backups have settings of their own, and go on.
void StopSaving(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (!pstAutoSave->bFinished &&
        CFG_GetSubTransMsgContextByTransId(pstAutoSave->TransId, &pstSub, pstLocal) == CFG_OK)
        CFG_TerminateSubTrans(pstAutoSave->TransId, CFG_ERR_OPERATION_CANCELED, pstLocal);
    for (uint32_t uiKind : {CFG_AUTOSAVE_ONCE, CFG_AUTOSAVE_CYCLE, CFG_AUTOSAVE_DAILY})
        CFG_AutoSaveDestroyTimer(pstAutoSave, uiKind, pstLocal);
    CFG_AutoSaveForbidTimerDestroy(pstAutoSave, pstLocal);
    CFG_StopTimer(&pstAutoSave->stFirstSaveTimer, pstLocal);
    pstAutoSave->bSending = pstAutoSave->pstTransferContext != nullptr;
    // At the component's end all transactions have gone before, a transfer to a server, too.
    for (const CFG_SUB_TRANS_CTX &stSub : ListOf<CFG_SUB_TRANS_CTX>(pstLocal->stSubTransList)) {
        if (&stSub != pstAutoSave->pstTransferContext)
            continue;
        pstAutoSave->uiNextServer = CFG_BACKUP_SERVER_NUM; // its end is the end of the round
        CFG_TerminateSubTrans(stSub.uiSubTransNo, CFG_ERR_OPERATION_CANCELED, pstLocal);
        break;
    }
}

// A timer has 32 bits of milliseconds, and one that repeats without a pause leaves time for nothing else.
bool HasSoundTimes(const CFG_AUTOSAVE_REC &stRec)
{
    constexpr uint32_t MOST_MINUTES = UINT32_MAX / CFG_MINUTE_MS;
    return (!stRec.ucIntervalSw || (stRec.uiInterval && stRec.uiInterval <= MOST_MINUTES)) &&
           (!stRec.ucDelaySw || stRec.uiDelay <= MOST_MINUTES);
}

// Which of the two times a save belongs to; none: -1.
int SaveTimeSlot(uint8_t ucSaveType)
{
    switch (ucSaveType) {
    case CFG_SAVE_AUTO:
    case CFG_SAVE_LOCAL_BACKUP:
    case CFG_SAVE_BEFORE_BATCH:
        return 0;
    case 0:
    case CFG_SAVE_VR_OF_RECORD:
    case CFG_SAVE_NAMED_FILE:
    case CFG_SAVE_TO_NETWORK:
    case CFG_SAVE_DEFAULT_FILE:
    case CFG_SAVE_ALL_VS:
    case 14:
        return 1;
    default:
        return -1;
    }
}

} // namespace

// ---- A switch has changed -----------------------------------------------------------------------

const CFG_AUTOSAVE_FUNC_ROW g_astCfgAutoSaveFuncTbl[12] = {
    {CFG_AUTOSAVE_CYCLE, 0, 1, CFG_CycleAutoSaveDisable2Enable},
    {CFG_AUTOSAVE_CYCLE, 0, 0, CFG_CycleAutoSaveDisable2Disable},
    {CFG_AUTOSAVE_CYCLE, 1, 1, CFG_CycleAutoSaveEnable2Enable},
    {CFG_AUTOSAVE_CYCLE, 1, 0, CFG_CycleAutoSaveEnable2Disable},
    {CFG_AUTOSAVE_ONCE, 0, 1, CFG_DelayAutoSaveDisable2Enable},
    {CFG_AUTOSAVE_ONCE, 0, 0, CFG_DelayAutoSaveDisable2Disable},
    {CFG_AUTOSAVE_ONCE, 1, 1, CFG_DelayAutoSaveEnable2Enable},
    {CFG_AUTOSAVE_ONCE, 1, 0, CFG_DelayAutoSaveEnable2Disable},
    {CFG_AUTOSAVE_DAILY, 0, 1, CFG_DailyAutoSaveDisable2Enable},
    {CFG_AUTOSAVE_DAILY, 0, 0, CFG_DailyAutoSaveDisable2Disable},
    {CFG_AUTOSAVE_DAILY, 1, 1, CFG_DailyAutoSaveEnable2Enable},
    {CFG_AUTOSAVE_DAILY, 1, 0, CFG_DailyAutoSaveEnable2Disable},
};

CFG_AUTOSAVE_SWITCH_FN *CFG_GetAutoSaveFunc(uint32_t uiKind, uint32_t uiOldSwitch, uint32_t uiNewSwitch,
                                            CFG_LOCAL_DATA *)
{
    for (const CFG_AUTOSAVE_FUNC_ROW &stRow : g_astCfgAutoSaveFuncTbl)
        if (stRow.uiKind == uiKind && stRow.uiOldSwitch == uiOldSwitch && stRow.uiNewSwitch == uiNewSwitch)
            return stRow.pfn;
    return nullptr;
}

uint32_t CFG_CycleAutoSaveDisable2Enable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetIntervalAutoSave(pstAutoSave, pstRec, pstLocal);
    return IsActiveBoard(pstLocal) ? Report(StartFullInterval(pstAutoSave, pstLocal), "EStartTimer") : CFG_OK;
}

uint32_t CFG_CycleAutoSaveDisable2Disable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                          CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SetIntervalAutoSave(pstAutoSave, pstRec, pstLocal);
}

uint32_t CFG_CycleAutoSaveEnable2Enable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                        CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiOld = pstAutoSave->uiInterval;
    CFG_SetIntervalAutoSave(pstAutoSave, pstRec, pstLocal);
    if (!IsActiveBoard(pstLocal) || pstAutoSave->uiInterval == uiOld)
        return CFG_OK;
    return Report(pstLocal->stPolicy.ucFlags87 & POLICY_ADJUST_INTERVAL ? AdjustInterval(pstAutoSave, pstLocal)
                                                                        : StartFullInterval(pstAutoSave, pstLocal),
                  "EEStartTimer");
}

uint32_t CFG_CycleAutoSaveEnable2Disable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetIntervalAutoSave(pstAutoSave, pstRec, pstLocal);
    CFG_AutoSaveDestroyTimer(pstAutoSave, CFG_AUTOSAVE_CYCLE, pstLocal);
    return CFG_OK;
}

// The timer of a delayed save starts with the next change.
uint32_t CFG_DelayAutoSaveDisable2Enable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                         CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SetDelayAutoSave(pstAutoSave, pstRec, pstLocal);
}

uint32_t CFG_DelayAutoSaveDisable2Disable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                          CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SetDelayAutoSave(pstAutoSave, pstRec, pstLocal);
}

uint32_t CFG_DelayAutoSaveEnable2Enable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                        CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiOld = pstAutoSave->uiDelay;
    CFG_SetDelayAutoSave(pstAutoSave, pstRec, pstLocal);
    if (pstAutoSave->uiDelay == uiOld || !IsActiveBoard(pstLocal) ||
        !CFG_AutoSaveTimerStarted(pstAutoSave, CFG_AUTOSAVE_ONCE, pstLocal))
        return CFG_OK;
    return Report(CFG_AutoSaveStartTimer(pstAutoSave, pstAutoSave->uiDelay * CFG_MINUTE_MS, CFG_TIMER_ONCE,
                                         CFG_AUTOSAVE_ONCE, pstLocal),
                  "StartTimer");
}

uint32_t CFG_DelayAutoSaveEnable2Disable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetDelayAutoSave(pstAutoSave, pstRec, pstLocal);
    CFG_AutoSaveDestroyTimer(pstAutoSave, CFG_AUTOSAVE_ONCE, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DailyAutoSaveDisable2Enable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetDailyAutoSave(pstAutoSave, pstRec, pstLocal);
    return IsActiveBoard(pstLocal) ? Report(StartDaily(pstAutoSave, pstLocal), "StartTimer") : CFG_OK;
}

uint32_t CFG_DailyAutoSaveDisable2Disable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                          CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SetDailyAutoSave(pstAutoSave, pstRec, pstLocal);
}

uint32_t CFG_DailyAutoSaveEnable2Enable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                        CFG_LOCAL_DATA *pstLocal)
{
    const bool bSame = std::equal(std::begin(pstRec->aucDailyTime), std::end(pstRec->aucDailyTime),
                                  std::begin(pstAutoSave->aucDailyTime));
    CFG_SetDailyAutoSave(pstAutoSave, pstRec, pstLocal);
    if (IsActiveBoard(pstLocal) && !bSame)
        CFG_JudgeDailyAutoSave(pstAutoSave, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DailyAutoSaveEnable2Disable(CFG_AUTOSAVE_CB *pstAutoSave, CMF_ATOM *, const CFG_AUTOSAVE_REC *pstRec,
                                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_SetDailyAutoSave(pstAutoSave, pstRec, pstLocal);
    CFG_AutoSaveDestroyTimer(pstAutoSave, CFG_AUTOSAVE_DAILY, pstLocal);
    return CFG_OK;
}

// ---- The settings -----------------------------------------------------------------------------------

uint32_t CFG_OnAtomClassIsAutoSave(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                   uint16_t usAtomSeq)
{
    uint16_t usOpCode = UINT16_MAX;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    const uint32_t uiResult = usOpCode <= CFG_ATOM_DELETE ? CFG_AutoSaveProcess(usOpCode, pstAtom, pstLocal)
                                                          : Fail(CFG_ERR_PARA_INVALID, "AutoSaveOpCode");
    return CMF_AddOpInfoArea(pstRsp, usOpCode, uiResult, usAtomSeq);
}

uint32_t CFG_AutoSaveProcess(uint16_t usOpCode, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_REC stRec{};
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, stRec.uiVrId, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_PARA_INVALID, "pstAutoSaveCB");
    CFG_DEBUG("[AutoSave]Vs %u, interval %u: %u minutes, delay %u: %u minutes, daily %u: %u:%u.", stRec.uiVrId,
              stRec.ucIntervalSw, stRec.uiInterval, stRec.ucDelaySw, stRec.uiDelay, stRec.ucDailySw,
              stRec.aucDailyTime[0], stRec.aucDailyTime[1]);
    if (usOpCode == CFG_ATOM_DELETE) {
        const CFG_AUTOSAVE_REC stOff{};
        StopSaving(pstAutoSave, pstLocal);
        CFG_SetAutoSave(pstAutoSave, &stOff, pstLocal);
        CFG_AutoSaveDefault(pstAutoSave);
        return CFG_OK;
    }
    if (!HasSoundTimes(stRec))
        return Fail(CFG_ERR_PARA_INVALID, "AutoSaveTimes");
    const struct {
        uint32_t uiKind, uiOld, uiNew;
    } SWITCHES[] = {{CFG_AUTOSAVE_CYCLE, pstAutoSave->ucIntervalSw, stRec.ucIntervalSw},
                    {CFG_AUTOSAVE_ONCE, pstAutoSave->ucDelaySw, stRec.ucDelaySw},
                    {CFG_AUTOSAVE_DAILY, pstAutoSave->ucDailySw, stRec.ucDailySw}};
    for (const auto &stSwitch : SWITCHES) {
        CFG_AUTOSAVE_SWITCH_FN *pfn = CFG_GetAutoSaveFunc(stSwitch.uiKind, stSwitch.uiOld, stSwitch.uiNew, pstLocal);
        if (!pfn)
            return Fail(CFG_ERR_PARA_NULLPTR, "GetAutoSaveFunc");
        if (uint32_t uiRet = pfn(pstAutoSave, pstAtom, &stRec, pstLocal))
            return Fail(uiRet, "AutoSaveFunc");
    }
    return CFG_OK;
}

uint32_t CFG_AutoSaveRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRec = static_cast<const CFG_AUTOSAVE_REC *>(pvRec);
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoSaveRestore");
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, pstRec->uiVrId, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_PARA_INVALID, "pstAutoSaveCB");
    if (!HasSoundTimes(*pstRec))
        return Fail(CFG_ERR_PARA_INVALID, "AutoSaveTimes");
    CFG_SetAutoSave(pstAutoSave, pstRec, pstLocal);
    return IsActiveBoard(pstLocal) ? CFG_AutoSaveStartTimerByCB(pstAutoSave, pstLocal) : CFG_OK;
}

// ---- The board's role ---------------------------------------------------------------------------------

uint32_t CFG_AutoSaveStartTimerByCB(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartTimerByCB");
    if (pstAutoSave->ucIntervalSw == 1)
        Report(StartFullInterval(pstAutoSave, pstLocal), "CycleStartTimer");
    if (pstAutoSave->ucDailySw == 1)
        Report(StartDaily(pstAutoSave, pstLocal), "DailyStartTimer");
    return CFG_OK;
}

void CFG_AutoSaveOnPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    ForEachRunningDomain(pstLocal, [=](CFG_AUTOSAVE_CB *pstAutoSave) {
        CFG_AutoSaveStartTimerByCB(pstAutoSave, pstLocal);
        DelaySaveAgain(pstAutoSave, pstLocal); // the other board's has gone with it
    });
}

void CFG_AutoSaveOnStopPrimary(CFG_LOCAL_DATA *pstLocal)
{
    // Also without a switch: a first save or a local backup may be due.
    ForEachRunningDomain(pstLocal, [=](CFG_AUTOSAVE_CB *pstAutoSave) { CFG_DestroyAutoSaveCB(pstAutoSave, pstLocal); });
}

void CFG_AutoSaveDestroyTimer(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiKind, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_BASE_TIMER *pstTimer = CFG_AutoSaveGetTimer(pstAutoSave, uiKind, nullptr, pstLocal))
        Report(CFG_StopTimer(pstTimer, pstLocal), "DestroyTimer");
}

void CFG_DestroyAutoSaveCB(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || !pstLocal)
        return;
    StopSaving(pstAutoSave, pstLocal);
    CFG_AUTOBAK_LOCAL_CB &stBackup = pstAutoSave->stLocalBackup;
    CFG_StopTimer(&stBackup.stTimer, pstLocal);
    CFG_StopTimer(&stBackup.stRetryTimer, pstLocal);
    stBackup.uiRetryLeft = CFG_AUTOBAK_RETRIES;
    for (CFG_AUTOBAK_FILE_NODE &stFile : ListOf<CFG_AUTOBAK_FILE_NODE>(stBackup.stFileList)) {
        PLT_ListRemove(&stBackup.stFileList, &stFile.stNode);
        FreeBlock(&stFile);
    }
    stBackup.uiTotalSize = 0;
}

// ---- The timers -----------------------------------------------------------------------------------------

uint32_t CFG_AutoSaveCycleTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstAutoSave = pstPara && pstLocal ? TimerOwner<CFG_AUTOSAVE_CB>(pstPara) : nullptr;
    if (!pstAutoSave)
        return Fail(CFG_ERR_PARA_NULLPTR, "CycleTimeout");
    StartSave(pstAutoSave, CFG_AUTOSAVE_START_CYCLE, "CycleSave", pstLocal);
    QEB_SystimeGet(&pstAutoSave->BeginTime);
    if (pstAutoSave->bIsNoCycle)
        if (uint32_t uiRet = StartFullInterval(pstAutoSave, pstLocal))
            return Fail(uiRet, "CycleStartTimer");
    return CFG_OK;
}

uint32_t CFG_AutoSaveOnceTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstAutoSave = pstPara && pstLocal ? TimerOwner<CFG_AUTOSAVE_CB>(pstPara) : nullptr;
    if (!pstAutoSave)
        return Fail(CFG_ERR_PARA_NULLPTR, "OnceTimeout");
    CFG_AutoSaveDestroyTimer(pstAutoSave, CFG_AUTOSAVE_ONCE, pstLocal);
    if (!StartSave(pstAutoSave, CFG_AUTOSAVE_START_DELAY, "OnceSave", pstLocal))
        DelaySaveAgain(pstAutoSave, pstLocal);
    return CFG_OK;
}

uint32_t CFG_AutoSaveDailyTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstAutoSave = pstPara && pstLocal ? TimerOwner<CFG_AUTOSAVE_CB>(pstPara) : nullptr;
    if (!pstAutoSave)
        return Fail(CFG_ERR_PARA_NULLPTR, "DailyTimeout");
    CFG_JudgeDailyAutoSave(pstAutoSave, pstLocal);
    return CFG_OK;
}

void DelaySaveAgain(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave->ucDelaySw || CFG_AutoSaveTimerStarted(pstAutoSave, CFG_AUTOSAVE_ONCE, pstLocal) ||
        !IsSaveWorthwhile(pstAutoSave->uiVrID, pstLocal))
        return;
    Report(CFG_AutoSaveStartTimer(pstAutoSave, std::max(pstAutoSave->uiDelay, 1u) * CFG_MINUTE_MS, CFG_TIMER_ONCE,
                                  CFG_AUTOSAVE_ONCE, pstLocal),
           "OnceStartTimer");
}

void CFG_JudgeDailyAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    QEB_GMT_SystimeGet(&stNow);
    const bool bMinute = stNow.ucHour == pstAutoSave->aucDailyTime[0] && stNow.ucMinute == pstAutoSave->aucDailyTime[1];
    const bool bBegins = bMinute && !pstAutoSave->bDailyDone;
    pstAutoSave->bDailyDone = bMinute;
    // What is refused in its minute is tried again each minute.
    if (!bBegins && (!pstAutoSave->bDailyDue || stNow.ucSecond >= DAILY_POLL_MS / 1000))
        return;
    StartSave(pstAutoSave, CFG_AUTOSAVE_START_DAILY, "StartDAILY", pstLocal);
    pstAutoSave->bDailyDue = pstAutoSave->bFinished && IsSaveWorthwhile(pstAutoSave->uiVrID, pstLocal);
}

void CFG_UpdateSaveTime(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    const int iSlot = pstSave && pstLocal ? SaveTimeSlot(pstSave->ucSaveType) : -1;
    if (iSlot < 0)
        return;
    auto Stamp = [&](uint32_t uiVrID) {
        CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstSave->uiLrId, uiVrID, pstLocal);
        if (!pstAutoSave) {
            Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
            return false;
        }
        Report(CFG_SetQvCfgSaveTime(pstAutoSave, iSlot, pstLocal), "SetSaveTime");
        return true;
    };
    if (!Stamp(pstSave->uiVrId))
        return;
    for (uint32_t i = 0; i < pstSave->uiVsNum; ++i)
        if (!Stamp(pstSave->pstVs[i].uiVsId))
            return;
}

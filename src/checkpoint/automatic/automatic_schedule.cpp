/*
 * Decides when automatic checkpoints are taken and runs the timers for it. A setting goes into the
 * control block and Schedule computes stNextTime; the save timer then ticks at most a minute at a
 * time until the save is due, has it requested and waits for the next day. The retry timer repeats
 * a failed save while uiRetryNum lasts, the delete timer a refused removal. They run once per
 * start, so a handler that wants to go on must arm its timer again. usState says whether a save is
 * running or waiting for a retry.
 */
#include "checkpoint/automatic/automatic_schedule.h"

#include <algorithm>

#include "checkpoint/automatic/automatic_exchange.h"
#include "checkpoint/control_block.h"
#include "debug/log_id.h"
#include "file/local_backup/local_backup.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/atom_record.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"

namespace
{

// A retry comes ten minutes after the failure. With CFG_CYCLE_CKP_RETRY_NUM at 6, a day's attempts
// spread over about an hour after the first.
constexpr uint32_t MINUTE_SECONDS = 60, RETRY_MS = 600000;

void Log(const CFG_CYCLE_CKP_CB &stCb, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_FAILED, "%d%d", uiResult, stCb.uiRetryNum);
}

// Only fills the timer in; Start sets it going. The control block travels in ullOwner, where
// OwnerOf finds it again, so it must outlive the running timer.
void Prepare(CFG_CYCLE_CKP_CB *pstCb, CFG_BASE_TIMER &stTimer, uint32_t uiEvt, uint32_t uiMs)
{
    stTimer.stPara.uiEvt = uiEvt;
    stTimer.stPara.ullOwner = TimerOwnerOf(pstCb);
    stTimer.uiPeriod = uiMs;
    stTimer.uiLoop = CFG_TIMER_ONCE;
}

uint32_t Start(CFG_BASE_TIMER &stTimer, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_StartTimer(&stTimer, pstLocal) ? Fail(CFG_ERR_START_TIMER_FAILED, "StartTimer") : CFG_OK;
}

// Null when the timer carries no owner; the error is reported here, and the handlers just return.
CFG_CYCLE_CKP_CB *OwnerOf(const CFG_TIMER_PARA *pstPara)
{
    auto *pstCb = pstPara ? TimerOwner<CFG_CYCLE_CKP_CB>(pstPara) : nullptr;
    if (!pstCb)
        Fail(CFG_ERR_PARA_NULLPTR, "CycleCkp");
    return pstCb;
}

// Computes the next day's time and waits for it.
uint32_t Reschedule(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    // A failed computation is only reported, and the save timer is armed all the same, so that the
    // daily round does not end with one error.
    Report(CFG_CycleCkp_UpdateNextTime(pstCb->aucCfgTime, &pstCb->stNextTime), "UpdateNextTime");
    return CFG_CycleCkp_StartSaveTimer(pstCb, pstLocal);
}

// Starts afresh from the configured time, for a new setting or a board that takes over. Reschedule
// instead moves the existing stNextTime on.
uint32_t Schedule(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMs = CFG_DAY_MS;
    if (uint32_t uiRet = CFG_CycleCkp_CalcNextTime(pstCb->aucCfgTime, &pstCb->stNextTime, &uiMs))
        return Fail(uiRet, "CalcNextTime");
    return CFG_CycleCkp_StartSaveTimer(pstCb, pstLocal);
}

// Calls the function for each virtual system that wants automatic checkpoints, until one fails.
template <class Do> uint32_t ForEachThatIsOn(CFG_LOCAL_DATA *pstLocal, Do act)
{
    // Systems without a control block are skipped as well. An error from act ends the loop, so the
    // systems after it are not reached.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (!HasOwnCheckpoints(stVrCb.uiVrID, pstLocal) || !CFG_CycleCkp_IsOn(stVrCb.uiVrID, pstLocal))
            continue;
        if (CFG_CYCLE_CKP_CB *pstCb = CFG_CycleCkp_GetCtrlCb(stVrCb.uiVrID, pstLocal))
            if (uint32_t uiRet = act(pstCb))
                return uiRet;
    }
    return CFG_OK;
}

// Reads the record, has it applied as the operation says, and answers with the outcome.
template <class Rec, class Apply>
uint32_t HandleAtom(CMF_ATOM *pstAtom, DMS_MSG *pstRsp, uint16_t usAtomSeq, Apply apply)
{
    // An unreadable operation or record is returned as an error without an entry in the answer.
    // The outcome of apply goes into the answer instead, and the return value only says whether it
    // could be added.
    uint16_t usOper = 0;
    Rec stRec;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOper))
        return Fail(uiRet, "GetAtomOpCode");
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    return CMF_AddOpInfoArea(pstRsp, usOper, apply(usOper, stRec), usAtomSeq);
}

} // namespace

// ---- Settings ----------------------------------------------------------------------------------------

uint32_t CFG_OnAtomClassIsAutoCheckPoint(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                         uint16_t usAtomSeq)
{
    return HandleAtom<CFG_AUTO_CKP_REC>(
        pstAtom, pstRsp, usAtomSeq, [&](uint16_t usOper, const CFG_AUTO_CKP_REC &stRec) {
            return usOper == CFG_ATOM_CREATE || usOper == CFG_ATOM_SET ? CFG_AutoCheckPointSet(&stRec, pstLocal)
                   : usOper == CFG_ATOM_DELETE                         ? CFG_AutoCheckPointDelete(&stRec, pstLocal)
                                                                       : Fail(CFG_ERR_PARA_INVALID, "usOpCode");
        });
}

// Takes the same way as a new setting, but from a stored record and without an answer to fill.
uint32_t CFG_CycleCkp_CfgRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRec = static_cast<const CFG_AUTO_CKP_REC *>(pvRec);
    if (!pstRec)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG("[CFG_CycleCkp_CfgRestore] VSID: %d.\r\n", static_cast<uint32_t>(pstRec->uiVsId));
    return CFG_AutoCheckPointSet(pstRec, pstLocal);
}

uint32_t CFG_AutoCheckPointSet(const CFG_AUTO_CKP_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCheckPoint dam proc starttime %d:%d\r\n", pstRec->ucHour, pstRec->ucMinute);
    CFG_CYCLE_CKP_CB *pstCb = CFG_CycleCkp_GetCtrlCb(pstRec->uiVsId, pstLocal);
    if (!pstCb)
        return CFG_ERR_LRVR_NOT_EXSIT;
    const uint8_t aucTime[2] = {pstRec->ucHour, pstRec->ucMinute};
    // A save that is running or due for a retry keeps its session and its count. Only the time is
    // replaced, and arming the retry timer uses up an attempt: 3 left become 2. When idle,
    // everything is reset. Either way the next time is computed below.
    if (pstCb->usState == CFG_CYCLE_CKP_SAVING || pstCb->usState == CFG_CYCLE_CKP_RETRY) {
        memcpy(pstCb->aucCfgTime, aucTime, sizeof(aucTime));
        CFG_CycleCkp_StartRetryTimer(pstCb, pstLocal);
    } else {
        CFG_Updata_AutoCheckPoint_CB(pstCb, aucTime, pstRec->uiVsId, pstLocal);
        CFG_CycleCkp_BackCkpCb(pstCb, pstLocal);
    }
    return Schedule(pstCb, pstLocal);
}

// Stops the timers before it resets what their handlers read; an old uiNextSaveType would turn the
// next tick into a save. The lists and the delete timer are left alone, so a pending removal still
// takes place.
uint32_t CFG_Updata_AutoCheckPoint_CB(CFG_CYCLE_CKP_CB *pstCb, const uint8_t aucTime[2], uint32_t uiVsId,
                                      CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopTimer(&pstCb->stRetryTimer, pstLocal);
    CFG_StopTimer(&pstCb->stSaveTimer, pstLocal);
    memcpy(pstCb->aucCfgTime, aucTime, sizeof(pstCb->aucCfgTime));
    pstCb->uiRetryNum = CFG_CYCLE_CKP_RETRY_NUM;
    pstCb->uiVsId = uiVsId;
    pstCb->usSessionId = CFG_SESSION_NONE;
    pstCb->stNextTime = {};
    pstCb->uiNextSaveType = 0;
    pstCb->usState = CFG_CYCLE_CKP_IDLE;
    return CFG_OK;
}

// The save timer is armed again only by its own handler or by Schedule, so stopping it ends the
// daily round. Records, files and the configured time stay.
uint32_t CFG_AutoCheckPointDelete(const CFG_AUTO_CKP_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CYCLE_CKP_CB *pstCb = CFG_CycleCkp_GetCtrlCb(pstRec->uiVsId, pstLocal);
    if (!pstCb)
        return CFG_ERR_LRVR_NOT_EXSIT;
    CFG_StopTimer(&pstCb->stRetryTimer, pstLocal);
    CFG_StopTimer(&pstCb->stSaveTimer, pstLocal);
    CFG_DEBUG("AutoCkp start Delay Timer max time.\r\n");
    pstCb->uiNextSaveType = 0;
    pstCb->usState = CFG_CYCLE_CKP_IDLE;
    return CFG_OK;
}

// Asks the configuration database, not the control block: automatic checkpoints are on when a
// record exists whose field 1 equals the virtual system's identifier. If the lookup fails they
// count as off.
bool CFG_CycleCkp_IsOn(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    const MIM_CLASS_INFO *pstClass = MIM_LIB_SearchClassInfoByCid(CFG_CLASS_AUTO_CKP_ON);
    if (!pstClass || CFG_GetRDBID(pstLocal->uiLrID, uiVsId, &uiRdbId, pstLocal))
        return false;
    CMF_DB_CONDS stConds{.usNum = 1};
    stConds.astCond[0].ucFieldId = 1;
    memcpy(stConds.astCond[0].aucValue, &uiVsId, sizeof(uiVsId));
    const CMF_DB_REF stRef{.uiCdbId = CFG_DB_NONE, .uiDbId = uiRdbId};
    bool bExists = false;
    return CMF_DBInfo_IsRecordExists(&stRef, pstClass->usTblId, &stConds, &bExists) == CFG_OK && bExists;
}

uint32_t CFG_OnAtomClassIsChkPointSW(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                     uint16_t usAtomSeq)
{
    return HandleAtom<CFG_CKP_SWITCH_REC>(
        pstAtom, pstRsp, usAtomSeq, [&](uint16_t usOper, const CFG_CKP_SWITCH_REC &stRec) -> uint32_t {
            // Set before the switch is applied and whatever comes of it; creating or deleting the
            // record, or a rollback session, does not set it.
            if (usOper == CFG_ATOM_SET && !DEP_SessionIsRollback(CMF_GetSessionID(pstReq)))
                pstLocal->stCheckpoint.uiSwitchMark = 1;
            return usOper == CFG_ATOM_CREATE || usOper == CFG_ATOM_SET ? CFG_ChkPointSwitchStateSet(&stRec, pstLocal)
                   : usOper == CFG_ATOM_DELETE ? CFG_SetCkpAutoSaveByPafVal(stRec.uiVsId, pstLocal)
                                               : Fail(CFG_ERR_PARA_INVALID, "usOpCode");
        });
}

// Goes straight to the setter, so restoring the configuration leaves uiSwitchMark as it is.
uint32_t CFG_CkPointSW_CfgRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRec = static_cast<const CFG_CKP_SWITCH_REC *>(pvRec);
    if (!pstRec)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG("[CFG_CkPointSW_CfgRestore] VSID: %u.\r\n", static_cast<uint32_t>(pstRec->uiVsId));
    return CFG_ChkPointSwitchStateSet(pstRec, pstLocal);
}

uint32_t CFG_ChkPointSwitchStateSet(const CFG_CKP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CheckPointSW dam proc vrid id %d, switch is %d\r\n", static_cast<uint32_t>(pstRec->uiVsId),
              static_cast<uint32_t>(pstRec->uiSwitch));
    return CFG_SetVsSaveCkpSw(pstRec->uiVsId, pstRec->uiSwitch, pstLocal);
}

// ---- The next time -----------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_CalcNextTime(const uint8_t aucTime[2], QEB_SYSTIME *pstNext, uint32_t *puiMs)
{
    uint32_t uiRet = CFG_CalcNextTime(aucTime, pstNext, *puiMs, nullptr);
    CFG_DEBUG("CFG_CycleCkp_CalcNextTime newtime is %d-%d.%d:%d", pstNext->ucMonth, pstNext->ucDay, pstNext->ucHour,
              pstNext->ucMinute);
    return uiRet;
}

// Moves *pstNext on relative to the clock. If it passed no more than a day ago, it is computed
// anew: planned for 02:00 on 17 May and called at 02:00:30, it becomes 02:00 on 18 May. If it lies
// ahead by up to a day it stays, so a second call does no harm. A larger gap means that the clock
// was set.
uint32_t CFG_CycleCkp_UpdateNextTime(const uint8_t aucTime[2], QEB_SYSTIME *pstNext)
{
    QEB_SYSTIME stNow{};
    if (uint32_t uiRet = QEB_Local_SystimeGet(&stNow))
        return Fail(uiRet, "SystimeGet");
    CFG_DEBUG("CFG_CycleCkp_UpdateNextTime TimeNow is %d-%d.%d:%d", stNow.ucMonth, stNow.ucDay, stNow.ucHour,
              stNow.ucMinute);
    uint32_t uiSeconds = 0, uiMs = CFG_DAY_MS, uiRet = CFG_OK;
    CFG_SysTimeCalSec(&stNow, pstNext, &uiSeconds);
    const bool bAhead = KEL_SystimeCompareSafe(pstNext, &stNow) == CFG_TIME_LATER;
    if (!bAhead && uiSeconds <= CFG_DAY_SECONDS)
        uiRet = CFG_CycleCkp_CalcNextTime(aucTime, pstNext, &uiMs);
    else if (!bAhead) // somebody has set the clock forward
        CFG_NextTimeAddSomeSeconds(pstNext, uiSeconds);
    else if (uiSeconds > CFG_DAY_SECONDS) // or back
        CFG_NextTimeDelSomeSeconds(pstNext, uiSeconds);
    CFG_DEBUG("CFG_CycleCkp_UpdateNextTime nextTime is %d-%d.%d:%d", pstNext->ucMonth, pstNext->ucDay, pstNext->ucHour,
              pstNext->ucMinute);
    return uiRet;
}

// ---- Timers ------------------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_StartSaveTimer(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    if (uint32_t uiRet = QEB_Local_SystimeGet(&stNow))
        return Fail(uiRet, "SystimeGet");
    // At least once a minute, because somebody may set the clock.
    uint32_t uiSeconds = 0;
    // uiSeconds is the distance, the return value its direction. 3600 seconds ahead give a plain
    // tick of 60000 ms; 45 seconds ahead give 45000 ms and uiNextSaveType 1, so that the tick is
    // the save. A time already past gives a plain tick, and the handler then asks
    // IsLeftOutByClock.
    const bool bAhead = CFG_SysTimeCalSec(&stNow, &pstCb->stNextTime, &uiSeconds) == 1;
    for (const auto &[szWhich, stTime] : {std::pair("TimeNow", stNow), std::pair("NextTime", pstCb->stNextTime)})
        CFG_DEBUG("CFG_CycleCkp_StartSaveTimer %s is %d-%d.%d:%d:%d", szWhich, stTime.ucMonth, stTime.ucDay,
                  stTime.ucHour, stTime.ucMinute, stTime.ucSecond);
    pstCb->uiNextSaveType = bAhead && uiSeconds <= MINUTE_SECONDS;
    CFG_DEBUG("CFG_CycleCkp_StartSaveTimer NextSaveType is %d Timer seconds %d", pstCb->uiNextSaveType, uiSeconds);
    const uint32_t uiWait = bAhead ? std::clamp(uiSeconds, 1u, MINUTE_SECONDS) * 1000 : CFG_MINUTE_MS;
    Prepare(pstCb, pstCb->stSaveTimer, CFG_TIMER_CYCLECKP_SAVE, uiWait);
    // Another board gets its next time computed and its timer filled in, but does not start it;
    // CFG_CycleCkp_OnPromptPrimary comes back here after a change of role.
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    return Start(pstCb->stSaveTimer, pstLocal);
}

uint32_t CFG_CycleCkp_SaveTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp Save timer out\r\n");
    CFG_CYCLE_CKP_CB *pstCb = OwnerOf(pstPara);
    if (!pstCb)
        return CFG_ERR_PARA_NULLPTR;
    // Due either because the last wait was measured to end at the save, or because a change of the
    // clock jumped over the time. Other ticks only arm the timer again.
    if (pstCb->uiNextSaveType || IsLeftOutByClock(pstCb->stNextTime)) {
        pstCb->uiNextSaveType = 0;
        CFG_CycleCkp_StopRetryTimer(pstCb, pstLocal);
        // Has to come before the request, which moves stNextTime to the next day. The bytes are
        // copied as they are, so both types must begin alike.
        memcpy(&pstCb->stCkpDate, &pstCb->stNextTime, sizeof(pstCb->stCkpDate));
        if (uint32_t uiRet = CFG_CycleCkp_NotifyDbmsSaveCkp(pstCb, pstLocal)) {
            Fail(uiRet, "NotifySaveFailed");
            Log(*pstCb, uiRet, pstLocal);
            Report(CFG_CycleCkp_StartRetryTimer(pstCb, pstLocal), "StartTimerFailed");
        }
    }
    return Reschedule(pstCb, pstLocal);
}

// An attempt is spent only once the timer runs: the first failure takes uiRetryNum from 6 to 5,
// the sixth from 1 to 0. At the next one the day is given up, and the count goes back to 6 for the
// following save.
uint32_t CFG_CycleCkp_StartRetryTimer(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (pstCb->uiRetryNum == 0) { // nothing today
        CFG_DEBUG("AutoCkp start Delay Timer max time.\r\n");
        return CFG_CycleCkp_StopRetryTimer(pstCb, pstLocal);
    }
    Prepare(pstCb, pstCb->stRetryTimer, CFG_TIMER_CYCLECKP_RETRY, RETRY_MS);
    CFG_DEBUG("AutoCkp start Delay Timer retrynum is %u\r\n", pstCb->uiRetryNum);
    if (uint32_t uiRet = Start(pstCb->stRetryTimer, pstLocal))
        return uiRet;
    --pstCb->uiRetryNum;
    pstCb->usState = CFG_CYCLE_CKP_RETRY;
    return CFG_CycleCkp_BackCkpCb(pstCb, pstLocal);
}

// Serves success, giving up and the start of a new day's save alike: in each case the count is
// full again and the state idle.
uint32_t CFG_CycleCkp_StopRetryTimer(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp stop Delay Timer \r\n");
    CFG_StopTimer(&pstCb->stRetryTimer, pstLocal);
    pstCb->uiRetryNum = CFG_CYCLE_CKP_RETRY_NUM;
    pstCb->usState = CFG_CYCLE_CKP_IDLE;
    return CFG_CycleCkp_BackCkpCb(pstCb, pstLocal);
}

// Repeats the save for the same stCkpDate, so a retry after midnight still makes the file of the
// planned day. Once the request is out, CFG_CycleCkp_ProcCkpRsp decides about further retries. A
// refused check, a save still running or a failed request uses up another attempt.
uint32_t CFG_CycleCkp_RetryTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp Retry timer out\r\n");
    CFG_CYCLE_CKP_CB *pstCb = OwnerOf(pstPara);
    if (!pstCb)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiRet = CFG_CycleCkp_SaveCkp_PreCheck(pstCb, pstLocal);
    if (uiRet)
        Fail(uiRet, "SaveCkpCheck");
    else if (pstCb->usState == CFG_CYCLE_CKP_SAVING)
        Note("IsSaving");
    else if ((uiRet = CFG_CycleCkp_NotifyDbmsSaveCkp(pstCb, pstLocal)))
        Fail(uiRet, "NotifySaveCkpErr");
    else
        return CFG_OK;
    Log(*pstCb, uiRet, pstLocal);
    return CFG_CycleCkp_StartRetryTimer(pstCb, pstLocal);
}

uint32_t CFG_CycleCkp_StartDeleteTimer(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp start Delete Timer \r\n");
    Prepare(pstCb, pstCb->stDeleteTimer, CFG_TIMER_CYCLECKP_DELETE, CFG_MINUTE_MS);
    return Start(pstCb->stDeleteTimer, pstLocal);
}

uint32_t CFG_CycleCkp_DeleteTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp Delete timer out\r\n");
    CFG_CYCLE_CKP_CB *pstCb = OwnerOf(pstPara);
    if (!pstCb)
        return CFG_ERR_PARA_NULLPTR;
    Log(*pstCb, CFG_ERR_SAVE_CKP, pstLocal);
    // Refusals are not counted: the removal is tried each minute until it succeeds.
    if (CFG_CycleCkp_DeleteOldestFile(pstCb, CFG_CycleCkp_NotifyDbmsDelFileFreeNode, pstLocal))
        return CFG_CycleCkp_StartDeleteTimer(pstCb, pstLocal);
    // Written only now that a record has gone. One round hands over one checkpoint, so a list that
    // grew to 13 needs several rounds, a minute apart, to get back to ten.
    CFG_CycleCkp_UpdateMngFile(pstCb, pstLocal);
    CFG_CycleCkp_BackMngFile(pstCb, pstLocal);
    // The refusals may have lasted for days.
    return pstCb->stDailyList.uiCount > CFG_CYCLE_CKP_DAILY_NUM ? CFG_CycleCkp_StartDeleteTimer(pstCb, pstLocal)
                                                                : CFG_OK;
}

uint32_t CFG_CycleCkp_NotifyDbmsTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp Notify timer out\r\n");
    CFG_CYCLE_CKP_CB *pstCb = OwnerOf(pstPara);
    if (!pstCb)
        return CFG_ERR_PARA_NULLPTR;
    // Gives up waiting for the answer. The state is idle first, so that it does not stay at saving
    // if the retry timer cannot be started.
    pstCb->usState = CFG_CYCLE_CKP_IDLE;
    CFG_CycleCkp_BackCkpCb(pstCb, pstLocal);
    Log(*pstCb, CFG_OK, pstLocal);
    return CFG_CycleCkp_StartRetryTimer(pstCb, pstLocal);
}

// ---- Other boards ------------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_OnPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp OnPromptPrimary.\r\n");
    return ForEachThatIsOn(pstLocal, [&](CFG_CYCLE_CKP_CB *pstCb) {
        // The state came from the board that was active before, and its timers do not run here. So
        // the save is repeated as a retry, with the attempts that were left, besides the normal
        // schedule.
        if (pstCb->usState == CFG_CYCLE_CKP_SAVING || pstCb->usState == CFG_CYCLE_CKP_RETRY) {
            pstCb->usState = CFG_CYCLE_CKP_IDLE;
            CFG_CycleCkp_StartRetryTimer(pstCb, pstLocal); // the other board has not finished
        }
        return Schedule(pstCb, pstLocal);
    });
}

uint32_t CFG_CycleCkp_StopTimerOnIssu(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoCkp StopTimerOnIssu.\r\n");
    // usState stays as it is, so a save that was running or waiting can still be recognised when a
    // board becomes primary.
    return ForEachThatIsOn(pstLocal, [&](CFG_CYCLE_CKP_CB *pstCb) {
        CFG_StopTimer(&pstCb->stRetryTimer, pstLocal);
        CFG_StopTimer(&pstCb->stSaveTimer, pstLocal);
        return CFG_OK;
    });
}

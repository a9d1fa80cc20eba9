/*
 * Keeps the stored in-range status of time range instances in step with the local clock. A looping
 * timer and a short one-shot timer armed by configuration changes lead to the same refresh, which
 * reads instances in batches, evaluates their absolute and periodic ranges and collects those
 * whose status differs. The differences are not written to the database here but sent as a
 * configuration message from the component to itself. Calendar tables, record lengths, both timers
 * and the collected changes share one control block, which CFG_TrngInit must have built before
 * anything else runs. A policy decides whether the refresh walks over all instances or over the
 * subscriptions.
 */
#include "frame/time/time_range.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "ha/upgrade/upgrade.h"
#include "query/inner/inner_config.h"

namespace
{

// The loop period bounds how late a status follows the clock: a range that begins at 08:00:00 may
// be noticed some ten seconds later.
constexpr uint32_t REFRESH_MS = 10000, ONCE_MS = 1000;
constexpr uint32_t DAY_MINUTES = 1440;
constexpr uint32_t MAX_ABSOLUTE = 12, MAX_PERIODIC = 32; // ranges of one instance
constexpr uint32_t CHECK_EVERY = 7;
// Zero is the status inside the range, so these values must not be used as a truth value for being
// active.
constexpr uint32_t STATUS_IN = 0, STATUS_OUT = 1;
constexpr uint32_t OP_REPLACE = 5;

// Packs a class identifier into 16 bits: bits 28 to 30 move down to bits 13 to 15 and the low 13
// bits stay, so 0x10000005 becomes 0x2005. The bits between are dropped, hence classes that differ
// only there would share a table number.
constexpr uint16_t TableOf(uint32_t uiClassId)
{
    return (uiClassId >> 15 & 0xE000) | (uiClassId & 0x1FFF);
}

// All records of a class that a select delivers, batch by batch.
template <class Visit>
uint32_t ForEachBatch(uint32_t uiClassId, const CMF_DB_CONDS *pstConds, uint32_t uiBatch, CFG_LOCAL_DATA *pstLocal,
                      Visit OnBatch)
{
    uint32_t uiSelect = 0;
    CMF_DB_RECBUF stBuf{};
    if (uint32_t uiRet = CFG_TrngGetQueryTblHandle(pstConds, nullptr, uiClassId, &uiSelect, uiBatch, &stBuf, pstLocal))
        return Fail(uiRet, "GetQueryTbl");
    // The buffer was allocated while the select was opened; from here it is released on leaving,
    // so OnBatch must not keep pointers into it.
    Block<uint8_t> room(stBuf.pucBuf);
    uint32_t uiRet = CFG_OK;
    while (uiRet == CFG_OK) {
        // The count goes both ways: before a fetch it is the room in the buffer, afterwards the
        // number of records delivered. Without the reset, a short batch would shrink the room for
        // the next one.
        stBuf.usRecNum = uiBatch;
        uiRet = CMF_TPC_FetchSelectRec(CFG_DB_NONE, uiSelect, &stBuf);
        if (uiRet == CFG_OK)
            uiRet = OnBatch(stBuf);
    }
    // Reached after the last batch as well as after a failed fetch or a failing OnBatch, so an
    // opened select is closed in each case. Running out of records is the normal end and becomes
    // CFG_OK.
    CMF_TPC_EndSelect(CFG_DB_NONE, uiSelect);
    return uiRet == PLT_ERR_NOT_FOUND ? CFG_OK : uiRet;
}

// The ranges of an instance are found by its identifier and virtual system.
CMF_DB_CONDS RangesOf(const CFG_TRNG_INST &stInst, uint8_t ucVsField)
{
    CMF_DB_CONDS stConds{};
    stConds.usNum = 2;
    stConds.astCond[0].ucFieldId = 1;
    memcpy(stConds.astCond[0].aucValue, &stInst.stStatus.uiInstId, sizeof(uint32_t));
    stConds.astCond[1].ucFieldId = ucVsField;
    memcpy(stConds.astCond[1].aucValue, &stInst.stStatus.uiVsId, sizeof(uint32_t));
    return stConds;
}

// Asks for uiMax records at once, so one fetch has room for a full instance. Records are stepped
// by the table's own length but copied by the size of Record, so the table's records must be at
// least that long.
template <class Record>
uint32_t ReadRanges(const CFG_TRNG_INST &stInst, uint32_t uiClassId, uint8_t ucVsField, uint32_t uiMax,
                    CFG_LOCAL_DATA *pstLocal, std::vector<Record> &ranges)
{
    CMF_DB_CONDS stConds = RangesOf(stInst, ucVsField);
    return ForEachBatch(uiClassId, &stConds, uiMax, pstLocal, [&](const CMF_DB_RECBUF &stBuf) -> uint32_t {
        // The size check holds across batches: records beyond uiMax are still fetched but no
        // longer added.
        for (uint32_t n = 0; n < stBuf.usRecNum && ranges.size() < uiMax; ++n)
            memcpy(&ranges.emplace_back(), stBuf.pucBuf + n * stBuf.uiRecLen, sizeof(Record));
        return CFG_OK;
    });
}

// The start belongs to the range and the end does not: 08:00:00 to 09:00:00 contains 08:59:59 but
// not 09:00:00. A start or end that is no valid date makes the range contain nothing.
bool InAbsolute(const CFG_TRNG_NOW &stNow, const CFG_TRNG_ABSOLUTE_REC &stRange, const CFG_TRNG_CB *pstCb)
{
    uint32_t uiStart = CFG_TrngMktime(&stRange.stStart, pstCb), uiEnd = CFG_TrngMktime(&stRange.stEnd, pstCb);
    return uiStart != CFG_TRNG_NO_TIME && uiEnd != CFG_TRNG_NO_TIME && uiStart <= stNow.uiSecond &&
           stNow.uiSecond < uiEnd;
}

// Nothing when the ranges cannot be read.
std::optional<bool> IsInRange(const CFG_TRNG_NOW &stNow, const CFG_TRNG_INST &stInst, CFG_LOCAL_DATA *pstLocal)
{
    // The virtual system is a different field in the two tables, while the instance identifier is
    // field 1 in both.
    constexpr uint8_t ABSOLUTE_VS = 5, PERIODIC_VS = 6;
    std::vector<CFG_TRNG_ABSOLUTE_REC> absolute;
    std::vector<CFG_TRNG_PERIODIC_REC> periodic;
    if (ReadRanges(stInst, CFG_TRNG_CLASS_ABSOLUTE, ABSOLUTE_VS, MAX_ABSOLUTE, pstLocal, absolute))
        return Fail(CFG_ERR_BASE, "uiAbsRet"), std::nullopt;
    if (ReadRanges(stInst, CFG_TRNG_CLASS_PERIODIC, PERIODIC_VS, MAX_PERIODIC, pstLocal, periodic))
        return Fail(CFG_ERR_BASE, "uiPerRet"), std::nullopt;
    // In the range: in one of the absolute ranges or there is none, and the same for the
    // periodic ones; but without any range never.
    bool bIn = !absolute.empty() || !periodic.empty();
    auto AnyOf = [](const auto &ranges, auto Contains) {
        return ranges.empty() || std::any_of(ranges.begin(), ranges.end(), Contains);
    };
    // A kind without ranges sets no limit, but if both kinds exist both must match. With an
    // absolute range covering this week and a periodic one from 08:00 to 10:00, 09:00 today is
    // inside and 11:00 is not.
    bIn = bIn && AnyOf(absolute, [&](const auto &stRange) { return InAbsolute(stNow, stRange, pstLocal->pstTrng); });
    bIn =
        bIn && AnyOf(periodic, [&](const auto &stRange) { return CFG_TrngTimeInPeriodic(&stNow, pstLocal, &stRange); });
    return bIn;
}

// A policy that cannot be read counts as not set, and the refresh then goes over all instances.
bool IsBySubscription(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiValue = 0;
    return CFG_GetCfgPolicyByType(&uiValue, CFG_POLICY_SPARING, pstLocal) == CFG_OK && uiValue == 1;
}

uint32_t Rdb(CFG_LOCAL_DATA *pstLocal, uint32_t *puiRdbId)
{
    return CFG_GetRDBID(pstLocal->uiLrID, 0, puiRdbId, pstLocal);
}

// Work is allowed in these four component states and there only while no upgrade runs; a new state
// is refused until it is listed here.
bool MayRefresh(const CFG_LOCAL_DATA *pstLocal)
{
    switch (pstLocal->CompState) {
    case CFG_COMP_STATE_SMALLSYS_RUNNING:
    case CFG_COMP_STATE_DEVICE_RESTORE:
    case CFG_COMP_STATE_DATA_READY:
    case CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT:
        return !IsUpgrading(pstLocal);
    default:
        return false;
    }
}

// Splits seconds since 1 January 1970, local time, into the forms the ranges are compared with.
// Weekdays count from Sunday as 0. For 91800, which is 2 January at 01:30, the weekday is (1 + 4)
// % 7 = 5, the day bit 32, the minute of the day 90 and the minute of the week 5 * 1440 + 90 =
// 7290.
CFG_TRNG_NOW Moment(uint32_t uiSecond)
{
    uint32_t uiWeekday = (uiSecond / CFG_DAY_SECONDS + 4) % 7; // 1 January 1970 was a Thursday
    uint32_t uiMinute = uiSecond % CFG_DAY_SECONDS / 60;
    return {uiSecond, static_cast<uint8_t>(1 << uiWeekday), uiMinute, uiWeekday * DAY_MINUTES + uiMinute};
}

// A clock error is only reported. If the time stays zeroed, CFG_TrngMktime refuses it because of
// month 0, so callers notice the failure there.
CFG_TRNG_TIME LocalNow()
{
    QEB_SYSTIME stTime{};
    Report(QEB_Local_SystimeGet(&stTime), "SystimeGet");
    return {stTime.usYear, stTime.ucMonth, stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond};
}

// The handle and the parameters live inside the control block, and the block itself serves as the
// owner, so it must exist before a start and outlast the running timer.
uint32_t Start(CFG_TIMER &stTimer, uint32_t uiEvt, uint32_t uiMs, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal)
{
    stTimer.stPara.uiEvt = uiEvt;
    stTimer.stPara.ullOwner = TimerOwnerOf(pstLocal->pstTrng);
    return CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, uiMs, &stTimer.stPara, 0, 0, uiMode, pstLocal);
}

} // namespace

// Returns null on any failure, and pstTrng is null then too, so both can be tested.
CFG_TRNG_CB *CFG_TrngInit(CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->pstTrng = NewBlock<CFG_TRNG_CB>(pstLocal);
    if (!pstLocal->pstTrng) {
        Fail(CFG_ERR_MALLOC_FAILED, "CFG_CB_MALLOC");
        return nullptr;
    }
    // The order matters: the sums of days are built from the year lengths that the first call
    // fills in.
    CFG_TrngInitLocalArray(pstLocal->pstTrng);
    CFG_TrngCreateDayFrom1970(pstLocal->pstTrng, CFG_TRNG_YEAR_NUM);
    uint32_t uiRet = CFG_TrngGetTablLength(pstLocal->pstTrng, pstLocal);
    // The timer comes last, so that its first expiry finds the calendar and the record lengths in
    // place.
    if (uiRet == CFG_OK)
        uiRet = CFG_InitTrngTimeProcTimer(pstLocal);
    if (uiRet) {
        Fail(uiRet, "TrngInit");
        CFG_TrngDestroy(pstLocal);
    }
    return pstLocal->pstTrng;
}

// May be called repeatedly, and also after a failed start, because the pointer is cleared once the
// block is gone.
uint32_t CFG_TrngDestroy(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->pstTrng)
        return CFG_OK;
    // Both timers keep their handles in the block, so they have to be stopped before it is freed.
    CFG_StopTrngTimer(pstLocal);
    CFG_TrngStopOnceTimer(pstLocal);
    FreeBlock(pstLocal->pstTrng);
    pstLocal->pstTrng = nullptr;
    return CFG_OK;
}

// Fills month lengths and the days before each month, for common and leap years, and the length of
// each year. Must run before CFG_TrngCreateDayFrom1970 and CFG_TrngMktime.
void CFG_TrngInitLocalArray(CFG_TRNG_CB *pstCb)
{
    constexpr uint8_t DAYS[12] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    uint16_t usBefore = 0;
    for (uint32_t uiMonth = 0; uiMonth < 12; ++uiMonth) {
        pstCb->aucDays[uiMonth] = DAYS[uiMonth];
        pstCb->aucLeapDays[uiMonth] = DAYS[uiMonth] + (uiMonth == 1);
        pstCb->ausBefore[uiMonth] = usBefore;
        // The leap day counts only from March on: before February there are 31 days in both
        // tables, before March 59 or 60.
        pstCb->ausLeapBefore[uiMonth] = usBefore + (uiMonth > 1);
        usBefore += DAYS[uiMonth];
    }
    for (uint32_t n = 0; n < CFG_TRNG_YEAR_NUM; ++n) {
        uint32_t uiYear = CFG_FIRST_YEAR + n;
        // The Gregorian rule: 2000 is a leap year, 2100 is not.
        bool bLeap = (uiYear % 4 == 0 && uiYear % 100 != 0) || uiYear % 400 == 0;
        pstCb->ausYearDays[n] = bLeap ? 366 : 365;
    }
}

// Entry n gets the days of all years before it: 0 for 1970, 365 for 1971, 730 for 1972 and, after
// the leap year, 1096 for 1973. A uiYearNum beyond the table is cut to its size.
void CFG_TrngCreateDayFrom1970(CFG_TRNG_CB *pstCb, uint32_t uiYearNum)
{
    uint32_t uiDays = 0;
    for (uint32_t n = 0; n < uiYearNum && n < CFG_TRNG_YEAR_NUM; ++n) {
        pstCb->auiDaysBefore[n] = uiDays;
        uiDays += pstCb->ausYearDays[n];
    }
}

// Turns a calendar date into seconds since the first year, or CFG_TRNG_NO_TIME if a field is out
// of range. For 1 March 1972, 00:00:00, it adds 730 days for the years, 60 for the months of a
// leap year and 0 for the day: 790 days or 68256000 seconds. No time zone is applied.
uint32_t CFG_TrngMktime(const CFG_TRNG_TIME *pstTime, const CFG_TRNG_CB *pstCb)
{
    // Unsigned on purpose of the check below: a year before the first one or a month 0 wraps to a
    // huge number and is caught by the upper bound alone.
    uint32_t uiYear = pstTime->usYear - CFG_FIRST_YEAR, uiMonth = pstTime->ucMonth - 1u;
    if (uiYear >= CFG_TRNG_YEAR_NUM || uiMonth >= 12 || pstTime->ucHour > 23 || pstTime->ucMinute > 59 ||
        pstTime->ucSecond > 59)
        return CFG_TRNG_NO_TIME;
    bool bLeap = pstCb->ausYearDays[uiYear] == 366;
    uint32_t uiMonthDays = bLeap ? pstCb->aucLeapDays[uiMonth] : pstCb->aucDays[uiMonth];
    // Checked against the month of that very year, so 29 February passes in 1972 and is refused in
    // 1973.
    if (pstTime->ucDay == 0 || pstTime->ucDay > uiMonthDays)
        return CFG_TRNG_NO_TIME;
    uint32_t uiDays = pstCb->auiDaysBefore[uiYear] +
                      (bLeap ? pstCb->ausLeapBefore[uiMonth] : pstCb->ausBefore[uiMonth]) + pstTime->ucDay - 1;
    return uiDays * CFG_DAY_SECONDS + pstTime->ucHour * 3600 + pstTime->ucMinute * 60 + pstTime->ucSecond;
}

// On failure *pstNow is left as it was, so the result must be checked before it is used.
uint32_t CFG_TrngGetCurrentTime(CFG_TRNG_NOW *pstNow, const CFG_TRNG_CB *pstCb)
{
    if (!pstNow || !pstCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "TrngGetCurrentTime");
    CFG_TRNG_TIME stTime = LocalNow();
    uint32_t uiSecond = CFG_TrngMktime(&stTime, pstCb);
    if (uiSecond == CFG_TRNG_NO_TIME)
        return CFG_ERR_BASE;
    *pstNow = Moment(uiSecond);
    return CFG_OK;
}

// An unusable clock yields 0, the same value as Sunday, and the return is CFG_OK in either case.
uint32_t CFG_TrngGetCurrentDay(uint32_t *puiWeekday, const CFG_TRNG_CB *pstCb, CFG_LOCAL_DATA *)
{
    CFG_TRNG_TIME stTime = LocalNow();
    uint32_t uiSecond = CFG_TrngMktime(&stTime, pstCb);
    *puiWeekday = uiSecond == CFG_TRNG_NO_TIME ? 0 : Moment(uiSecond).uiWeekMinute / DAY_MINUTES;
    return CFG_OK;
}

uint32_t CFG_TrngMkAbsTime(CFG_TRNG_NOW *pstOut, CFG_LOCAL_DATA *pstLocal, const CFG_TRNG_TIME *pstTime)
{
    uint32_t uiSecond = CFG_TrngMktime(pstTime, pstLocal->pstTrng);
    if (uiSecond == CFG_TRNG_NO_TIME)
        return CFG_ERR_BASE;
    *pstOut = Moment(uiSecond);
    return CFG_OK;
}

// Places the given hour on today's weekday. The seconds stay 0, so the result suits periodic
// comparisons but not absolute ones. On a Tuesday, 10:30 gives day bit 4, minute 630 and week
// minute 2 * 1440 + 630 = 3510.
uint32_t CFG_TrngMkPerTime(CFG_TRNG_NOW *pstOut, CFG_LOCAL_DATA *pstLocal, const CFG_TRNG_HOUR *pstHour)
{
    uint32_t uiWeekday = 0;
    CFG_TrngGetCurrentDay(&uiWeekday, pstLocal->pstTrng, pstLocal);
    uint32_t uiMinute = pstHour->ucHour * 60 + pstHour->ucMinute;
    *pstOut = {0, static_cast<uint8_t>(1 << uiWeekday), uiMinute, uiWeekday * DAY_MINUTES + uiMinute};
    return CFG_OK;
}

// The end is exclusive, and start and end lie on the same day: 22:00 to 06:00 becomes 1320 to 360,
// which no minute satisfies.
bool CFG_TrngTimeInPeriodic(const CFG_TRNG_NOW *pstNow, CFG_LOCAL_DATA *, const CFG_TRNG_PERIODIC_REC *pstRec)
{
    uint32_t uiStart = pstRec->stStart.ucHour * 60 + pstRec->stStart.ucMinute;
    uint32_t uiEnd = pstRec->stEnd.ucHour * 60 + pstRec->stEnd.ucMinute;
    // An end of 00:00 means the end of the day: 22:00 to 00:00 becomes 1320 to 1440 and still
    // contains 23:59, minute 1439.
    if (uiEnd == 0)
        uiEnd = DAY_MINUTES;
    bool bDay = (pstRec->uiDayMask & CFG_TRNG_EVERY_DAY) || (pstRec->uiDayMask & pstNow->ucDayBit);
    return bDay && uiStart <= pstNow->uiDayMinute && pstNow->uiDayMinute < uiEnd;
}

uint32_t CFG_TrngTimerRefresh(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    // A skipped refresh is no error: nothing is remembered, and a later tick works out the status
    // from scratch.
    if (g_bCmfDbBusyFlag) {
        CFG_DEBUG("Db have a time-consuming operation, current timerange does not fresh.");
        return CFG_OK;
    }
    if (!MayRefresh(pstLocal) || !pstLocal->pstTrng) {
        CFG_DEBUG("cfg can not process innercfg now.");
        return CFG_OK;
    }
    return CFG_UpdateTrngStatusByDimRec(pstLocal);
}

uint32_t CFG_TrngCfgRefresh(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    // Stopped before the refresh, because CFG_TrngOperOnceTmr arms no new timer while this handle
    // is set.
    CFG_TrngStopOnceTimer(pstLocal);
    return CFG_TrngTimerRefresh(pstPara, pstLocal);
}

// Gathers a burst of configuration changes into one refresh: the first atom arms the timer, and
// those that follow find its handle set and do nothing. Creating, setting and replacing count;
// after other operations the looping timer picks up the effect.
uint32_t CFG_TrngOperOnceTmr(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *, uint16_t)
{
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    // The standby arms nothing, nor does a component whose control block does not exist.
    bool bActive = pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_STANDBY && pstLocal->pstTrng;
    if (!bActive || pstLocal->pstTrng->stOnceTimer.hTimer)
        return CFG_OK;
    return usOpCode == CFG_ATOM_CREATE || usOpCode == CFG_ATOM_SET || usOpCode == OP_REPLACE
               ? CFG_TrngStartOnceTimer(pstLocal)
               : CFG_OK;
}

// Counts in the table of subscriptions, not in that of instances: it tells whether a subscription
// names this instance. A failed query gives false, just like no match.
bool CFG_TrngIsExistInstance(uint32_t uiInstId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0;
    CMF_DB_CONDS stConds{};
    stConds.usNum = 1;
    stConds.astCond[0].ucFieldId = 1;
    memcpy(stConds.astCond[0].aucValue, &uiInstId, sizeof(uiInstId));
    return Rdb(pstLocal, &uiRdbId) == CFG_OK &&
           CMF_TPC_CountMatchingRecs(CFG_DB_NONE, uiRdbId, TableOf(CFG_TRNG_CLASS_SUBSCRIBE), &stConds, &uiNum) ==
               CFG_OK &&
           uiNum > 0;
}

// Delivers one batch at most. Once the select has been opened, pstResult->pucBuf belongs to the
// caller, even if the fetch then fails. No match is CFG_OK with a record count of 0.
uint32_t CFG_TrngGetInstData(const CMF_DB_CONDS *pstConds, CMF_DB_RECBUF *pstResult, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSelect = 0;
    if (uint32_t uiRet = CFG_TrngGetQueryTblHandle(pstConds, nullptr, CFG_TRNG_CLASS_INST, &uiSelect, CFG_TRNG_BATCH,
                                                   pstResult, pstLocal))
        return uiRet;
    uint32_t uiRet = CMF_TPC_FetchSelectRec(CFG_DB_NONE, uiSelect, pstResult);
    CMF_TPC_EndSelect(CFG_DB_NONE, uiSelect);
    if (uiRet == PLT_ERR_NOT_FOUND)
        pstResult->usRecNum = 0;
    return uiRet == PLT_ERR_NOT_FOUND ? CFG_OK : uiRet;
}

uint32_t CFG_UpdateTrngStatusByDimRec(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    if (!IsBySubscription(pstLocal)) {
        // Instance 0 stands for all instances.
        uiRet = CFG_UpdateTrngStatusByDimInstance(0, pstLocal);
    } else {
        CFG_InnerCfgUpdateTrngSubCount(pstLocal);
        uiRet = ForEachBatch(CFG_TRNG_CLASS_SUBSCRIBE, nullptr, CFG_TRNG_BATCH, pstLocal, [=](CMF_DB_RECBUF &stBatch) {
            return CFG_TrngUpdateStatusBySubCount(&stBatch, pstLocal);
        });
    }
    return uiRet ? Fail(uiRet, "UpdateTrngFail") : CFG_OK;
}

// Refreshes the instance of each subscription and sends the changes of the batch in one message.
// The count in the control block carries the collected changes from one instance to the next, so
// it must be 0 at the start and again at the end.
uint32_t CFG_TrngUpdateStatusBySubCount(CMF_DB_RECBUF *pstBatch, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t INST_OFFSET = 4;
    CFG_TRNG_CB *pstCb = pstLocal->pstTrng;
    uint32_t uiRet = CFG_OK;
    pstCb->usChangeNum = 0;
    for (uint32_t n = 0; n < pstBatch->usRecNum && uiRet == CFG_OK; ++n) {
        uint32_t uiInstId = 0;
        memcpy(&uiInstId, pstBatch->pucBuf + n * pstBatch->uiRecLen + INST_OFFSET, sizeof(uiInstId));
        uiRet = CFG_UpdateTrngStatusByDimInstance(uiInstId, pstLocal);
    }
    // After an error nothing is sent. The stored status is then still the old one, so the next
    // refresh finds the same differences again.
    if (pstCb->usChangeNum)
        uiRet = uiRet ? uiRet : CFG_TrngSendInnerCFGMsg(pstCb->usChangeNum, pstLocal);
    pstCb->usChangeNum = 0;
    return uiRet;
}

uint32_t CFG_UpdateTrngStatusByDimInstance(uint32_t uiInstId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t INST_FIELD = 2;
    CMF_DB_CONDS stConds{};
    // With identifier 0 the number of conditions is 0 too, the prepared condition is ignored and
    // the select delivers every instance.
    stConds.usNum = uiInstId != 0;
    stConds.astCond[0].ucFieldId = INST_FIELD;
    memcpy(stConds.astCond[0].aucValue, &uiInstId, sizeof(uiInstId));
    return ForEachBatch(CFG_TRNG_CLASS_INST, &stConds, CFG_TRNG_BATCH, pstLocal,
                        [&](CMF_DB_RECBUF &stBatch) { return CFG_TrngUpdateStatus(&stConds, &stBatch, pstLocal); });
}

// Compares each instance of a batch with the clock and notes the changed ones in astChange. An
// error ends the loop, but what was noted before it is still passed on.
uint32_t CFG_TrngUpdateStatus(const CMF_DB_CONDS *pstConds, CMF_DB_RECBUF *pstBatch, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TRNG_CB *pstCb = pstLocal->pstTrng;
    // Under subscriptions the new entries go behind those of earlier instances: with 3 noted so
    // far, the next lands in astChange[3]. Otherwise each batch starts at 0.
    uint16_t usNum = IsBySubscription(pstLocal) ? pstCb->usChangeNum : 0;
    CFG_TRNG_NOW stNow{};
    bool bHasTime = CFG_TrngGetCurrentTime(&stNow, pstCb) == CFG_OK;
    uint32_t uiRet = CFG_OK;
    // The second bound keeps astChange from overflowing; an instance left out keeps its old status
    // and comes up again at a later refresh.
    for (uint32_t n = 0; n < pstBatch->usRecNum && usNum < CFG_TRNG_BATCH; ++n) {
        CFG_TRNG_INST stInst;
        memcpy(&stInst, pstBatch->pucBuf + n * pstBatch->uiRecLen, sizeof(stInst));
        // Without a clock nothing is in its range.
        uint32_t uiChanged = stInst.stStatus.uiStatus == STATUS_IN;
        if (bHasTime) {
            uiRet = CFG_TrngRefreshOneTimeInst(&stNow, &stInst, pstConds, &uiChanged, pstLocal);
            if (uiRet) {
                Fail(uiRet, "TrngRefresh");
                break;
            }
        }
        if (uiChanged) {
            // The whole status record is copied for its identifier and virtual system, then only
            // the status is replaced. The ranges are evaluated a second time, because the refresh
            // told only that the status differs, not what it is.
            pstCb->astChange[usNum] = stInst.stStatus;
            pstCb->astChange[usNum++].uiStatus =
                bHasTime && IsInRange(stNow, stInst, pstLocal) == true ? STATUS_IN : STATUS_OUT;
        }
    }
    CFG_TrngInnerUpdateStatus(usNum, pstCb, pstLocal);
    CFG_DEBUG("CFG_TrngUpdateStatus: Done.bModifiedFlag %d, trngCount(%u) uiRet: %d\n", usNum != 0, usNum, uiRet);
    return uiRet;
}

uint32_t CFG_TrngRefreshOneTimeInst(const CFG_TRNG_NOW *pstNow, const CFG_TRNG_INST *pstInst, const CMF_DB_CONDS *,
                                    uint32_t *puiChanged, CFG_LOCAL_DATA *pstLocal)
{
    const std::optional<bool> bIn = IsInRange(*pstNow, *pstInst, pstLocal);
    // Ranges that could not be read leave *puiChanged alone and yield an error, so the instance is
    // not taken for being outside.
    if (!bIn)
        return CFG_ERR_BASE;
    *puiChanged = pstInst->stStatus.uiStatus != (*bIn ? STATUS_IN : STATUS_OUT);
    return CFG_OK;
}

// Opens a select on one of four classes and allocates a buffer for uiBatch records of the length
// read at the start. On success the caller has to free pstResult->pucBuf and end the select.
uint32_t CFG_TrngGetQueryTblHandle(const CMF_DB_CONDS *pstConds, const CMF_DB_FIELDS *pstFields, uint32_t uiClassId,
                                   uint32_t *puiSelect, uint32_t uiBatch, CMF_DB_RECBUF *pstResult,
                                   CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TRNG_CB *pstCb = pstLocal->pstTrng;
    uint16_t usLen = 0;
    switch (uiClassId) {
    case CFG_TRNG_CLASS_INST:
        usLen = pstCb->usInstLen;
        break;
    case CFG_TRNG_CLASS_ABSOLUTE:
        usLen = pstCb->usAbsoluteLen;
        break;
    case CFG_TRNG_CLASS_PERIODIC:
        usLen = pstCb->usPeriodicLen;
        break;
    case CFG_TRNG_CLASS_SUBSCRIBE:
        usLen = pstCb->usSubscribeLen;
        break;
    default:
        CFG_DEBUG("CFG_TrngGetQueryTblHandle: invalid dim class id: %d", uiClassId);
        return CFG_ERR_BASE;
    }
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = Rdb(pstLocal, &uiRdbId))
        return Fail(uiRet, "GetRDBID");
    // At least 8 bytes, so that a record length of 0 does not lead to an empty allocation; 12
    // records of 40 bytes take 480.
    uint32_t uiSize = std::max<uint32_t>(usLen * uiBatch, 8);
    // Held here until the select is open, so the error return below frees it; release then hands
    // it to the caller.
    Block<uint8_t> room(NewBlock<uint8_t>(pstLocal, uiSize));
    if (!room)
        return Fail(CFG_ERR_BASE, "pucData");
    uint32_t uiRet = CMF_TPC_BeginSelect(CFG_DB_NONE, uiRdbId, TableOf(uiClassId), pstConds, pstFields, puiSelect);
    // A table that does not exist is let through here, unlike other errors.
    if (uiRet && uiRet != PLT_DB_NO_TABLE)
        return Fail(CFG_ERR_BASE, "DB_INVALIDREL");
    *pstResult = {.usRecLen = usLen,
                  .usRecNum = static_cast<uint16_t>(uiBatch),
                  .uiBufLen = uiSize,
                  .uiRecLen = usLen,
                  .pucBuf = room.release()};
    return CFG_OK;
}

uint32_t CFG_TrngGetTablLength(CFG_TRNG_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("start CFG_GetTablLength:\n");
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = Rdb(pstLocal, &uiRdbId))
        return Fail(uiRet, "GetRDBID");
    auto Read = [&](uint32_t uiClassId, uint16_t &usLen) {
        CMF_DB_TBLINFO stInfo{};
        uint32_t uiRet = CMF_TPC_GetTblInfo(CFG_DB_NONE, uiRdbId, TableOf(uiClassId), &stInfo);
        usLen = static_cast<uint16_t>(stInfo.uiRecLen);
        return uiRet;
    };
    uint32_t uiRet = Read(CFG_TRNG_CLASS_INST, pstCb->usInstLen);
    uiRet = uiRet ? uiRet : Read(CFG_TRNG_CLASS_ABSOLUTE, pstCb->usAbsoluteLen);
    if (uiRet)
        return Fail(uiRet, "GetTblInfo");
    // This result is not passed on, whereas a failure for the subscriptions is returned and makes
    // CFG_TrngInit fail.
    Read(CFG_TRNG_CLASS_PERIODIC, pstCb->usPeriodicLen);
    return Read(CFG_TRNG_CLASS_SUBSCRIBE, pstCb->usSubscribeLen);
}

uint32_t CFG_TrngInnerUpdateStatus(uint16_t usNum, CFG_TRNG_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (IsBySubscription(pstLocal)) {
        pstCb->usChangeNum = usNum; // sent with the whole batch of subscriptions
        return CFG_OK;
    }
    // A failed send is reported, and the database keeps the old status, so a later refresh tries
    // again.
    return Report(usNum ? CFG_TrngSendInnerCFGMsg(usNum, pstLocal) : CFG_OK, "TrngSendInner");
}

// Sends the first usNum entries of astChange, one atom each, in a single message whose sender and
// receiver are this component. usNum must not exceed the entries filled in.
uint32_t CFG_TrngSendInnerCFGMsg(uint16_t usNum, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FIELDS = 6;
    Msg msg(CFG_MsgCreate(pstLocal->ThisCid, sizeof(CFG_APPCFGI_MSG_HDR)));
    uint32_t uiTransNo = 0;
    if (!msg)
        return CFG_ERR_MALLOC_FAILED;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    CFG_CommMsgSendIdSet(msg.get(), pstLocal->ThisCid);
    CFG_APPCFGI_MSG_HDR *pstHead = AppcfgiHead(msg.get());
    pstHead->ucMsgType = CFG_APPCFGI_INNER_CONFIG;
    // The transaction number travels in swapped byte order, unlike the sender identifier below.
    pstHead->uiTransNo = __builtin_bswap32(uiTransNo);
    pstHead->uiSenderId = pstLocal->ThisCid;
    // A status that cannot be set soon is out of date: the next refresh computes it anew.
    constexpr uint32_t WAIT_SECONDS = 1;
    if (uint32_t uiRet = CMF_AddBlock(msg.get(), CFG_BLOCK_INNER_PARA, sizeof(WAIT_SECONDS), &WAIT_SECONDS))
        return Fail(uiRet, "AddBlock");
    for (const CFG_TRNG_STATUS_REC &stChange : std::span(pstLocal->pstTrng->astChange, usNum)) {
        pstHead->uiVrID = stChange.uiVsId;
        if (uint32_t uiRet =
                CMF_AddAtom(msg.get(), CFG_ATOM_SET, CFG_TRNG_CLASS_INST, sizeof(stChange), &stChange, FIELDS))
            return Fail(uiRet, "AddAtom");
    }
    CFG_DEBUG("Begin to send innerConfg Msg,hCfgPid = %d, APPID = %d\r\n", pstLocal->ThisCid, pstLocal->ThisCid);
    // With release this function gives the message up, whether or not the sending succeeds; on the
    // earlier returns the wrapper still holds it.
    uint32_t uiRet = CMF_SndMsg(pstLocal->ThisCid, msg.release());
    CFG_DEBUG("End send innerConfg Msg, uiRet = %d\r\n", uiRet);
    return uiRet;
}

// Checks on every seventh eligible call whether the subscriptions have changed, which at one
// refresh in 10 seconds is about every 70 seconds. Calls before the required component state do
// not advance the counter.
uint32_t CFG_InnerCfgUpdateTrngSubCount(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t READY_FROM = 17;
    constexpr uint8_t FRESH_FIELD = 4;
    CFG_TRNG_CB *pstCb = pstLocal->pstTrng;
    if (pstLocal->CompState < READY_FROM || ++pstCb->usCheckCounter < CHECK_EVERY)
        return CFG_OK;
    pstCb->usCheckCounter = 0;
    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0, uiFresh = 0, uiOne = 1;
    if (uint32_t uiRet = Rdb(pstLocal, &uiRdbId))
        return Fail(uiRet, "GetRDBID");
    CMF_DB_CONDS stConds{};
    stConds.usNum = 1;
    stConds.astCond[0].ucFieldId = FRESH_FIELD;
    memcpy(stConds.astCond[0].aucValue, &uiOne, sizeof(uiOne));
    uint16_t usTblId = TableOf(CFG_TRNG_CLASS_SUBSCRIBE);
    CMF_TPC_CountMatchingRecs(CFG_DB_NONE, uiRdbId, usTblId, &stConds, &uiFresh);
    CMF_TPC_CountMatchingRecs(CFG_DB_NONE, uiRdbId, usTblId, nullptr, &uiNum);
    // Nothing needs sending if no record has its field 4 set to 1 and the total either fits one
    // batch or equals that of the last check. The total is stored before the return, so each check
    // compares with the one before it.
    bool bKnown = uiFresh == 0 && (uiNum <= CFG_TRNG_BATCH || uiNum == pstCb->uiSubscribeNum);
    pstCb->uiSubscribeNum = uiNum;
    if (bKnown)
        return CFG_OK;
    return Report(CFG_CreateAndSendInnerCfgMsg(pstLocal), "UpSubCount");
}

// Returns 0 or 1 only; the actual error code of the send does not reach the caller.
uint32_t CFG_CreateAndSendInnerCfgMsg(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FIELDS = 4;
    const uint8_t aucRec[45] = {};
    return CFG_MakeAndSendInnerConfigMsg(0, CFG_ATOM_DELETE, CFG_TRNG_CLASS_SUBSCRIBE, sizeof(aucRec), aucRec, FIELDS,
                                         0, pstLocal) != CFG_OK;
}

uint32_t CFG_InitTrngTimeProcTimer(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet =
        Start(pstLocal->pstTrng->stRefreshTimer, CFG_TIMER_TRNG_REFRESH, REFRESH_MS, CFG_TIMER_LOOP, pstLocal);
    CFG_DEBUG("Finish to init time range time processing timer... \r\n");
    return uiRet;
}

// Needs an existing control block, which CFG_TrngDestroy checks beforehand; CFG_TrngStopOnceTimer
// tests for it itself.
uint32_t CFG_StopTrngTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->pstTrng->stRefreshTimer;
    return CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
}

uint32_t CFG_TrngStartOnceTimer(CFG_LOCAL_DATA *pstLocal)
{
    return Start(pstLocal->pstTrng->stOnceTimer, CFG_TIMER_TRNG_ONCE, ONCE_MS, CFG_TIMER_ONCE, pstLocal);
}

uint32_t CFG_TrngStopOnceTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->pstTrng)
        return CFG_OK;
    CFG_TIMER &stTimer = pstLocal->pstTrng->stOnceTimer;
    uint32_t uiRet = CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
    // The event is cleared so that the parameters of a stopped timer no longer name one; Start
    // sets it again.
    stTimer.stPara.uiEvt = CFG_TIMER_END;
    return uiRet;
}

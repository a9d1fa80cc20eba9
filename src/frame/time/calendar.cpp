/*
 * Date checks and date arithmetic on broken-down times, without state of its own. The validity
 * checks take one field at a time and let the wildcards through, while CFG_ChkDatetimeValid judges
 * a whole record and logs what it finds wrong or unset. The next date of a monthly event is found
 * by stepping from the current local month to the first one that has the wanted day. Lengths of
 * time are measured by turning both ends into milliseconds since 1970.
 */
#include "frame/time/calendar.h"

#include <algorithm>
#include <tuple>

#include "frame/failure.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint8_t ANY = 255;
constexpr uint8_t LONGEST_MONTH = 31;

// Month 0 counts as having 31 days, so a pattern without a month accepts each day some month has.
// A month above 12 has 0 days, which makes any day but 0 too late for it.
uint8_t DaysOf(bool bLeap, uint8_t ucMonth)
{
    constexpr uint8_t DAYS[] = {31, 31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31}; // month 0: any
    if (ucMonth >= std::size(DAYS))
        return 0;
    return DAYS[ucMonth] + (bLeap && ucMonth == 2);
}

// The tuple holds references into stTime, so it must not outlive the argument. Comparing two of
// them goes from day to second: day 5 at 23:00 comes before day 6 at 01:00.
auto WithinMonth(const QEB_SYSTIME &stTime)
{
    return std::tie(stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond);
}

constexpr uint32_t INFO_TIME_MISSING = 0x00801705, INFO_TIME_INVALID = 0x00801707;
constexpr uint32_t TYPE_DATE_TIME = 277;

void LogInvalidTime(uint32_t uiRet, const CFG_REC_TIME &stTime, const CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, uiRet, "CFG get time _%u_%u_%u_%u_%u_%u is invalid.", stTime.usYear, stTime.ucMonth,
             stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond);
}

} // namespace

bool CfgIsLeapYear(uint16_t usYear)
{
    return usYear != 0 && ((usYear % 4 == 0 && usYear % 100 != 0) || usYear % 400 == 0);
}

bool CFGCheckYearValidity(uint16_t usYear)
{
    return usYear == 0 || usYear >= CFG_FIRST_YEAR;
}

bool CFGCheckMonthValidity(uint8_t ucMonth)
{
    return ucMonth >= 1 && ucMonth <= 12;
}

// Year 0 is treated as a leap year, because 29 February does occur in some year. With 2023 given,
// the same day is refused. Day 0 passes whatever the month is.
bool CFGCheckDayValidity(uint16_t usYear, uint8_t ucMonth, uint8_t ucDay)
{
    return ucDay == 0 || ucDay <= DaysOf(usYear == 0 || CfgIsLeapYear(usYear), ucMonth);
}

bool CFGCheckHourValidity(uint8_t ucHour)
{
    return ucHour == ANY || (ucHour >= 1 && ucHour <= 23);
}

bool CFGCheckMinuteValidity(uint8_t ucMinute)
{
    return ucMinute == ANY || (ucMinute >= 1 && ucMinute <= 59);
}

bool CFGCheckSecondValidity(uint8_t ucSecond)
{
    return CFGCheckMinuteValidity(ucSecond);
}

// The comparison covers the whole structure, so the bytes not listed must be zero as well. A null
// pointer gives false.
bool CFGCheckDataTimeIsAllInvalideValue(const QEB_SYSTIME *pstTime)
{
    constexpr uint8_t NOTHING_SET[sizeof(QEB_SYSTIME)] = {0xFF, 0, 0, 0, 0xFF, 0xFF};
    return pstTime && memcmp(pstTime, NOTHING_SET, sizeof(NOTHING_SET)) == 0;
}

uint32_t CFGCalculateNextTimeOfEvent(const CFG_TIME_EVENT *pstEvent, QEB_SYSTIME *pstNext)
{
    if (!pstEvent || pstEvent->uiKind != CFG_EVENT_MONTHLY)
        return CFG_EVENT_NEVER;
    return CFGCalculateNextTimeOfEventByMouth(pstEvent, pstNext);
}

// On 31 January at 10:00, an event for day 31 at 09:00 is past, so the search moves on. February
// is too short, and the result is 31 March at 09:00.
uint32_t CFGCalculateNextTimeOfEventByMouth(const CFG_TIME_EVENT *pstEvent, QEB_SYSTIME *pstNext)
{
    if (!pstEvent || !pstNext || pstEvent->stTime.ucDay > LONGEST_MONTH)
        return CFG_EVENT_NEVER;
    QEB_SYSTIME stNow{};
    QEB_GMT_SystimeGet(&stNow);
    QEB_Gmt2LocalTime(&stNow, &stNow);

    const QEB_SYSTIME &stWanted = pstEvent->stTime;
    uint16_t usYear = stNow.usYear;
    uint8_t ucMonth = stNow.ucMonth;
    // The comparison is strict: an event due in this very second is put off to a later month.
    bool bFits = WithinMonth(stWanted) > WithinMonth(stNow);
    // Once the month has moved on, the time of day no longer matters, and only the length of the
    // month can still fail. The search ends because days above 31 were refused before and January
    // has 31.
    while (!bFits || DaysOf(CfgIsLeapYear(usYear), ucMonth) < stWanted.ucDay) {
        bFits = true;
        if (++ucMonth > 12) {
            ucMonth = 1;
            ++usYear;
        }
    }
    *pstNext = stWanted;
    pstNext->usYear = usYear;
    pstNext->ucMonth = ucMonth;
    return CFG_OK;
}

// The output is written only on success. A length beyond 32 bits, which is about 49.7 days,
// becomes UINT32_MAX instead of wrapping to a short one.
uint32_t CFGCalculateMillSecTimeLength(uint32_t *puiMs, const QEB_SYSTIME *pstStart, const QEB_SYSTIME *pstEnd)
{
    if (!puiMs || !pstStart || !pstEnd)
        return Fail(CFG_ERR_PARA_NULLPTR, "MillSecTimeLength");
    if (pstStart->usYear < CFG_FIRST_YEAR || pstEnd->usYear < CFG_FIRST_YEAR)
        return CFG_ERR_PARA_INVALID;
    uint64_t ullStart = 0, ullEnd = 0;
    if (uint32_t uiRet = KEL_SystimeMsSince1970(pstStart, &ullStart))
        return uiRet;
    if (uint32_t uiRet = KEL_SystimeMsSince1970(pstEnd, &ullEnd))
        return uiRet;
    *puiMs = static_cast<uint32_t>(std::min<uint64_t>(CMF_CountSpendTime(ullStart, ullEnd), UINT32_MAX));
    return CFG_OK;
}

// A failed read is reported but not returned, so callers can't tell it from the result. The
// structure starts as zeros for that case.
QEB_SYSTIME LocalTimeNow()
{
    QEB_SYSTIME stNow{};
    Report(QEB_Local_SystimeGet(&stNow), "SystimeGet");
    return stNow;
}

// Only a time that passes the full check leaves without a log line. A record of nothing but zeros
// is logged, yet returns CFG_OK. pstLocal is needed for the log and must not be null.
uint32_t CFG_ChkDatetimeValid(const CFG_REC_TIME *pstTime, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTime) {
        CMF_Diag(pstLocal->ThisCid, INFO_TIME_MISSING, "CFG get time is invalid.");
        return INFO_TIME_MISSING;
    }
    constexpr CFG_REC_TIME NEVER{};
    uint32_t uiRet = CFG_OK; // a time that was never set is valid, but worth a line
    if (memcmp(pstTime, &NEVER, sizeof(NEVER)) != 0) {
        // A record that is only partly set, such as year 2024 with month 0, is refused here
        // without asking the type check.
        if (!pstTime->usYear || !pstTime->ucMonth || !pstTime->ucDay) {
            uiRet = INFO_TIME_INVALID;
        } else {
            uiRet = SYS_DataType_Check(TYPE_DATE_TIME, pstTime, sizeof(*pstTime));
            if (uiRet == CFG_OK)
                return CFG_OK;
            CFG_DEBUG("The check of a time failed, result 0x%08x.\r\n", uiRet);
        }
    }
    LogInvalidTime(uiRet, *pstTime, pstLocal);
    return uiRet;
}

// Dates: whether they are valid, how long it is from one to the next, and when a monthly event
// is due again. In a pattern 255 stands for any hour, minute or second, and year 0 for any year.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_EVENT_MONTHLY = 1;
inline constexpr uint32_t CFG_EVENT_NEVER = 0xFFFFFFFF;

struct CFG_TIME_EVENT {
    uint32_t uiKind;    // CFG_EVENT_MONTHLY
    QEB_SYSTIME stTime; // day, hour, minute and second count
};

inline constexpr uint16_t CFG_FIRST_YEAR = 1970;
inline constexpr uint32_t CFG_SECOND_MS = 1000;
inline constexpr uint32_t CFG_MINUTE_MS = 60000;
inline constexpr uint32_t CFG_DAY_MS = 86400000;
inline constexpr uint32_t CFG_DAY_SECONDS = 86400;
inline constexpr uint32_t CFG_TIME_LATER = 3; // of KEL_SystimeCompareSafe

extern "C" {

bool CfgIsLeapYear(uint16_t usYear);

// For other components, which take patterns from their users.
bool CFGCheckYearValidity(uint16_t usYear);
bool CFGCheckMonthValidity(uint8_t ucMonth);
bool CFGCheckDayValidity(uint16_t usYear, uint8_t ucMonth, uint8_t ucDay);
bool CFGCheckHourValidity(uint8_t ucHour); // 0 is refused, here and in the next two
bool CFGCheckMinuteValidity(uint8_t ucMinute);
bool CFGCheckSecondValidity(uint8_t ucSecond);
bool CFGCheckDataTimeIsAllInvalideValue(const QEB_SYSTIME *pstTime);                  // nothing was configured
uint32_t CFG_ChkDatetimeValid(const CFG_REC_TIME *pstTime, CFG_LOCAL_DATA *pstLocal); // 0 or an information code

// The next time that is not past, in local time. CFG_EVENT_NEVER, and the output untouched,
// for another kind of event or a day that no month has.
uint32_t CFGCalculateNextTimeOfEvent(const CFG_TIME_EVENT *pstEvent, QEB_SYSTIME *pstNext);
uint32_t CFGCalculateNextTimeOfEventByMouth(const CFG_TIME_EVENT *pstEvent, QEB_SYSTIME *pstNext);

uint32_t CFGCalculateMillSecTimeLength(uint32_t *puiMs, const QEB_SYSTIME *pstStart, const QEB_SYSTIME *pstEnd);

} // extern "C"

QEB_SYSTIME LocalTimeNow();

inline CFG_REC_TIME RecordTimeOf(const CMF_DATETIME &stTime)
{
    return {stTime.usYear, stTime.ucMonth, stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond};
}

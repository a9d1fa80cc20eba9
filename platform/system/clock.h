// The clock of the whole board.
//
// PLT_NowMs measures: it starts with the process and never jumps. PLT_WallMs tells the machine's
// date, which may be set at any time, forwards or back. Who waits or counts reads the first one, and
// who tells a date the second; nothing else looks at the machine's clock. In a test both stand still
// and move only when the test moves them.
#pragma once
#include <cstdint>

#include "platform/forward.h"

// A date and time: month 1 to 12, week 0 is Sunday. Year 0: never set.
struct QEB_SYSTIME {
    uint16_t usYear;
    uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond, ucWeek;
    uint32_t uiMillSec;
};
static_assert(sizeof(QEB_SYSTIME) == 12);

struct CMF_DATETIME {
    uint16_t usYear;
    uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond, ucResv;
};
static_assert(sizeof(CMF_DATETIME) == 8);

// When something was done; travels between the boards.
struct CMF_TIME_STAMP {
    uint32_t uiSet; // 0: never
    QEB_SYSTIME stTime;
    uint32_t uiMsHigh, uiMsLow; // by KEL_MillSecNow: of two, the later one is greater
};
static_assert(sizeof(CMF_TIME_STAMP) == 24);

// Local time with its distance from UTC.
struct CFG_LOCAL_TIME {
    QEB_SYSTIME stTime;
    char cSign; // '+' or '-'
    uint8_t ucHours, ucMinutes;
};

extern "C" {

uint64_t PLT_NowMs(void);  // since the process started
uint64_t PLT_WallMs(void); // since 1970, UTC

// For tests: stop the clock (or let it run on from where it stands), move it forward, and set
// the date to a local date and time. An impossible date changes nothing.
void PLT_ClockManual(bool bOn);
void PLT_ClockMove(uint64_t ullMs);
void PLT_SetWallClock(const QEB_SYSTIME *pstLocal);

// Date and time now: local, or GMT. Local time follows the zone in TZ.
uint32_t QEB_SystimeGet(QEB_SYSTIME *pstTime);
uint32_t KEL_SystimeGet(QEB_SYSTIME *pstTime);
uint32_t QEB_Local_SystimeGet(QEB_SYSTIME *pstTime);
uint32_t QEB_GMT_SystimeGet(QEB_SYSTIME *pstTime);
void CMF_GetCurrentTime(CMF_DATETIME *pstTime);
uint32_t CFG_GetLocalTimeNow(CFG_LOCAL_TIME *pstTime);

// With the summer time in force at that moment. Source and target may be the same.
uint32_t QEB_Gmt2LocalTime(const QEB_SYSTIME *pstGmt, QEB_SYSTIME *pstLocal);
uint32_t KEL_TzGmt2LocalTime(const QEB_SYSTIME *pstGmt, QEB_SYSTIME *pstLocal);

// Names of the zone and of its summer time, at most 32 characters; empty when there is none.
uint32_t QEB_TzNameGet(char *szName, uint32_t uiSize);
uint32_t QEB_DstNameGet(char *szName, uint32_t uiSize);

// Texts of at most 35 characters: "2024-05-01 12:00:00", the second with ".123" behind it.
uint32_t CMF_SystimeToDateFormat(const QEB_SYSTIME *pstTime, char *szOut, uint32_t uiSize);
uint32_t CFG_FormatSystime(const QEB_SYSTIME *pstTime, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTimeStr(const CMF_DATETIME *pstTime, char *szOut, CFG_LOCAL_DATA *pstLocal);

// Calculating. Times that are no date (year below 1970, 30 February) give PLT_ERR_ARGUMENT and stay
// as they are. No zone is applied.
uint32_t KEL_SystimeMsSince1970(const QEB_SYSTIME *pstTime, uint64_t *pullMs);
uint32_t KEL_SystimeAddSafe(QEB_SYSTIME *pstTime, uint32_t uiMs);
uint32_t KEL_SystimeDecSafe(QEB_SYSTIME *pstTime, uint32_t uiMs);
// 1: A is earlier, 2: equal, 3: A is later, 0: a null pointer. The weekday does not count.
uint32_t KEL_SystimeCompareSafe(const QEB_SYSTIME *pstA, const QEB_SYSTIME *pstB);
// Whole seconds between the two, without their milliseconds; the result is 1 when B is later.
uint32_t CFG_SysTimeCalSec(const QEB_SYSTIME *pstA, const QEB_SYSTIME *pstB, uint32_t *puiSec);

void CMF_TimeStampSet(CMF_TIME_STAMP *pstStamp);
// Negative, 0, positive as A is before, at, after B. One that was never set is the earliest.
int32_t CMF_TimeStampCompare(const CMF_TIME_STAMP *pstA, const CMF_TIME_STAMP *pstB);

uint64_t KEL_MillSecNow(void);                                       // to measure with; 0 is long ago
uint64_t CMF_CountSpendTime(uint64_t ullStartMs, uint64_t ullEndMs); // 0 when the end is earlier
// Time since the board started: whole seconds and the rest in milliseconds. The rest may be null.
uint32_t QEB_GetUptimeSec(uint32_t *puiSec, uint32_t *puiMs);
uint32_t KEL_TickGet(uint32_t *puiHigh, uint32_t *puiLow); // hundredths of a second
uint32_t QEB_GetCpuTickElapse2Ms(void);                    // low half of PLT_NowMs; it wraps
// A number for unique names: never the same twice, also while the clock stands still.
void QEB_GetCpuTick(uint32_t *puiHigh, uint32_t *puiLow);

// Records of the start-up, each a line in the log. A text has at most 63 characters.
void QEB_StartupTimeStampGet(uint64_t *pullStamp);
void QEB_StartupTimeAdd(uint32_t uiKind, const char *szText, uint64_t ullStamp);
void QEB_StartupStampGetTime(uint64_t *pullStamp);
void QEB_StartupStampAdd(uint32_t uiKind, uint32_t uiFlag, const char *szText, uint64_t ullStamp);

} // extern "C"

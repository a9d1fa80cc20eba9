// Two clocks, and everything that tells time reads one of them: milliseconds since the process started,
// and the machine's date, which somebody may set at any time. Once a test has moved the clock, the date is a
// start value plus those milliseconds, so that the two move together.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <mutex>

#include "platform/system/internal.h"

static_assert(sizeof(QEB_SYSTIME) == 12 && sizeof(CMF_DATETIME) == 8 && sizeof(CMF_TIME_STAMP) == 24);

namespace
{

using std::chrono::duration_cast;
using std::chrono::milliseconds;

// The epoch of steady_clock is arbitrary, so only differences between two readings mean anything.
uint64_t MachineUptime()
{
    return duration_cast<milliseconds>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

uint64_t MachineDate()
{
    return duration_cast<milliseconds>(std::chrono::system_clock::now().time_since_epoch()).count();
}

// The running clock is a base value plus what the machine's counter has gained since the base was
// taken. If ullNow was set to 500 at a counter of 10000, Now() gives 750 at 10250. The methods
// don't lock: whoever calls them holds the mutex.
struct Clock {
    std::mutex mutex;
    bool bManual = false;
    uint64_t ullMachineAt = MachineUptime(); // reading of the machine's counter ...
    uint64_t ullNow = 0;                     // ... when the clock showed this
    // Stays fixed for the life of the process, so KEL_MillSecNow does not jump when a date is set.
    // It must be declared before ullWallStart, which is initialised from it.
    const uint64_t ullStart = MachineDate();
    uint64_t ullWallStart = ullStart; // the date when the clock showed 0, as tests want it
    bool bOfTest = false;             // a test has moved it

    uint64_t Now() const { return bManual ? ullNow : ullNow + (MachineUptime() - ullMachineAt); }
    // Until a test steps in, the machine is asked each time, so a newly set machine date shows at
    // once.
    uint64_t Date() const { return bOfTest ? ullWallStart + Now() : MachineDate(); }
    // Both halves of the base change together. The new value has to be computed from the old base,
    // as the callers do by passing Now().
    void Set(uint64_t ullMs)
    {
        ullNow = ullMs;
        ullMachineAt = MachineUptime();
    }
};

Clock &TheClock()
{
    static Clock &clock = *new Clock; // workers may still ask while the process ends
    return clock;
}

// The clock starts with the process, not with the first question.
[[maybe_unused]] const Clock &g_clockStart = TheClock();

// tm counts years from 1900 and months from 0: May 2024 is 124 and 4 there.
QEB_SYSTIME FromParts(const tm &parts, uint32_t uiMs)
{
    return {.usYear = static_cast<uint16_t>(parts.tm_year + 1900),
            .ucMonth = static_cast<uint8_t>(parts.tm_mon + 1),
            .ucDay = static_cast<uint8_t>(parts.tm_mday),
            .ucHour = static_cast<uint8_t>(parts.tm_hour),
            .ucMinute = static_cast<uint8_t>(parts.tm_min),
            .ucSecond = static_cast<uint8_t>(parts.tm_sec),
            .ucWeek = static_cast<uint8_t>(parts.tm_wday),
            .uiMillSec = uiMs};
}

tm ToParts(const QEB_SYSTIME &time)
{
    tm parts{};
    parts.tm_year = time.usYear - 1900;
    parts.tm_mon = time.ucMonth - 1;
    parts.tm_mday = time.ucDay;
    parts.tm_hour = time.ucHour;
    parts.tm_min = time.ucMinute;
    parts.tm_sec = time.ucSecond;
    // Lets mktime find out by itself whether summer time holds on that date.
    parts.tm_isdst = -1;
    return parts;
}

// 1714564800123 becomes 2024-05-01 12:00:00.123 with week 3, a Wednesday.
QEB_SYSTIME Gmt(uint64_t ullMs)
{
    time_t iSec = static_cast<time_t>(ullMs / 1000);
    tm parts{};
    gmtime_r(&iSec, &parts);
    return FromParts(parts, static_cast<uint32_t>(ullMs % 1000));
}

// localtime_r need not notice a changed TZ. Without one, each tzset asks the disk for /etc/localtime.
void ReadZone()
{
    static std::atomic<time_t> read;
    // With TZ set, now is 0 and tzset runs on each call. Without it, tzset runs only when the
    // second has changed, and the exchange lets one of several threads do it. This asks the
    // machine's time directly, so a stopped clock does not keep an old zone.
    const time_t now = getenv("TZ") ? 0 : time(nullptr);
    if (read.exchange(now) != now || !now)
        tzset();
}

tm LocalParts(uint64_t ullMs)
{
    time_t iSec = static_cast<time_t>(ullMs / 1000);
    tm parts{};
    ReadZone();
    localtime_r(&iSec, &parts);
    return parts;
}

QEB_SYSTIME Local(uint64_t ullMs)
{
    return FromParts(LocalParts(ullMs), static_cast<uint32_t>(ullMs % 1000));
}

// A year of 0, meaning never set, fails here, and so does a leap second of 60. The weekday is not
// looked at.
bool IsDate(const QEB_SYSTIME &time)
{
    static constexpr uint8_t aucDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    if (time.usYear < 1970 || time.ucMonth < 1 || time.ucMonth > 12 || time.ucDay < 1)
        return false;
    bool bLeap = (time.usYear % 4 == 0 && time.usYear % 100 != 0) || time.usYear % 400 == 0;
    // The comparison adds one day in a leap February: 29 passes in 2024 but not in 2100.
    return time.ucDay <= aucDays[time.ucMonth - 1] + (bLeap && time.ucMonth == 2) && time.ucHour < 24 &&
           time.ucMinute < 60 && time.ucSecond < 60 && time.uiMillSec < 1000;
}

// Reads the fields as UTC, whatever the zone. Callers check with IsDate first, since timegm would
// quietly turn 30 February into a day in March.
uint64_t MsOf(const QEB_SYSTIME &time)
{
    tm parts = ToParts(time);
    return static_cast<uint64_t>(timegm(&parts)) * 1000 + time.uiMillSec;
}

uint32_t Move(QEB_SYSTIME *pstTime, int64_t llMs)
{
    if (!pstTime)
        return PLT_ERR_NULL;
    if (!IsDate(*pstTime))
        return PLT_ERR_ARGUMENT;
    // Signed, so that a step to before 1970 shows as negative: 500 ms after the start of 1970 less
    // 1000 gives -500 and is refused. The clamp below only keeps the conversion in range.
    int64_t llNew = static_cast<int64_t>(MsOf(*pstTime)) + llMs;
    QEB_SYSTIME stNew = Gmt(static_cast<uint64_t>(std::max<int64_t>(llNew, 0)));
    // The second test catches the far end: year 65536 wraps to 0 in the 16-bit field and is no
    // date. The caller's time is replaced only after both tests.
    if (llNew < 0 || !IsDate(stNew))
        return PLT_ERR_ARGUMENT;
    *pstTime = stNew;
    return PLT_OK;
}

int CompareDates(const QEB_SYSTIME &a, const QEB_SYSTIME &b)
{
    // Tuples compare from left to right, so the fields must run from the year down to the
    // millisecond.
    auto Key = [](const QEB_SYSTIME &time) {
        return std::tuple(time.usYear, time.ucMonth, time.ucDay, time.ucHour, time.ucMinute, time.ucSecond,
                          time.uiMillSec);
    };
    return Key(a) < Key(b) ? -1 : Key(a) > Key(b);
}

uint32_t GiveTime(QEB_SYSTIME *pstTime, QEB_SYSTIME (*pfnConvert)(uint64_t))
{
    if (!pstTime)
        return PLT_ERR_NULL;
    *pstTime = pfnConvert(PLT_WallMs());
    return PLT_OK;
}

uint32_t GiveZone(int iWhich, char *szName, uint32_t uiSize)
{
    if (!szName)
        return PLT_ERR_NULL;
    // Fills tzname and daylight, which are read next. The second name may hold text even for a
    // zone without summer time, so daylight decides whether it is given.
    tzset();
    return plt::Give(iWhich == 1 && !daylight ? "" : std::string_view(tzname[iWhich]).substr(0, 32), szName, uiSize);
}

} // namespace

bool plt::ClockIsManual()
{
    std::lock_guard guard(TheClock().mutex);
    return TheClock().bManual;
}

uint64_t PLT_NowMs(void)
{
    std::lock_guard guard(TheClock().mutex);
    return TheClock().Now();
}

uint64_t PLT_WallMs(void)
{
    std::lock_guard guard(TheClock().mutex);
    return TheClock().Date();
}

void PLT_ClockManual(bool bOn)
{
    Clock &clock = TheClock();
    std::lock_guard guard(clock.mutex);
    // Rebases before the mode changes. When stopping, this keeps the present reading; when
    // starting again, it drops the time spent standing still. A clock stopped at 1000 for 5000 ms
    // would otherwise jump to 6000.
    clock.Set(clock.Now());
    // Switching manual mode off does not clear this: the date stays tied to the clock.
    clock.bOfTest |= bOn;
    clock.bManual = bOn;
}

void PLT_ClockMove(uint64_t ullMs)
{
    Clock &clock = TheClock();
    std::lock_guard guard(clock.mutex);
    clock.Set(clock.Now() + ullMs);
    clock.bOfTest = true;
}

void PLT_SetWallClock(const QEB_SYSTIME *pstTime)
{
    if (!pstTime || !IsDate(*pstTime))
        return;
    tzset();
    tm parts = ToParts(*pstTime);
    // The fields are local time, so mktime turns them into UTC; the milliseconds are added
    // separately because tm has none.
    int64_t llMs = static_cast<int64_t>(mktime(&parts)) * 1000 + pstTime->uiMillSec;
    Clock &clock = TheClock();
    std::lock_guard guard(clock.mutex);
    // Date() adds Now() to this start, so the present reading is taken off: with the clock at
    // 5000, the start lies five seconds before the date asked for.
    clock.ullWallStart = static_cast<uint64_t>(llMs) - clock.Now(); // may wrap; the sum is right again
    clock.bOfTest = true;
}

uint32_t QEB_SystimeGet(QEB_SYSTIME *pstTime)
{
    return GiveTime(pstTime, Local);
}
uint32_t KEL_SystimeGet(QEB_SYSTIME *pstTime)
{
    return GiveTime(pstTime, Local);
}
uint32_t QEB_Local_SystimeGet(QEB_SYSTIME *pstTime)
{
    return GiveTime(pstTime, Local);
}
uint32_t QEB_GMT_SystimeGet(QEB_SYSTIME *pstTime)
{
    return GiveTime(pstTime, Gmt);
}

uint32_t QEB_Gmt2LocalTime(const QEB_SYSTIME *pstGmt, QEB_SYSTIME *pstLocal)
{
    if (!pstGmt || !pstLocal)
        return PLT_ERR_NULL;
    if (!IsDate(*pstGmt))
        return PLT_ERR_ARGUMENT;
    *pstLocal = Local(MsOf(*pstGmt));
    return PLT_OK;
}

uint32_t KEL_TzGmt2LocalTime(const QEB_SYSTIME *pstGmt, QEB_SYSTIME *pstLocal)
{
    return QEB_Gmt2LocalTime(pstGmt, pstLocal);
}

void CMF_GetCurrentTime(CMF_DATETIME *pstTime)
{
    if (!pstTime)
        return;
    QEB_SYSTIME now = Local(PLT_WallMs());
    *pstTime = {now.usYear, now.ucMonth, now.ucDay, now.ucHour, now.ucMinute, now.ucSecond, 0};
}

uint32_t CMF_SystimeToDateFormat(const QEB_SYSTIME *pstTime, char *szOut, uint32_t uiSize)
{
    if (!pstTime || !szOut)
        return PLT_ERR_NULL;
    char szText[36];
    // Even unchecked fields at their largest, 65535 and five times 255, make only 25 characters,
    // so nothing is cut before plt::Give applies the caller's size.
    snprintf(szText, sizeof(szText), "%04u-%02u-%02u %02u:%02u:%02u", pstTime->usYear, pstTime->ucMonth, pstTime->ucDay,
             pstTime->ucHour, pstTime->ucMinute, pstTime->ucSecond);
    return plt::Give(szText, szOut, uiSize);
}

uint32_t QEB_TzNameGet(char *szName, uint32_t uiSize)
{
    return GiveZone(0, szName, uiSize);
}
uint32_t QEB_DstNameGet(char *szName, uint32_t uiSize)
{
    return GiveZone(1, szName, uiSize);
}
uint64_t KEL_MillSecNow(void)
{
    std::lock_guard guard(TheClock().mutex);
    // Built on the fixed start date rather than Date(), so setting the date moves neither this
    // value nor the order of time stamps made from it.
    return TheClock().ullStart + TheClock().Now();
}

uint32_t KEL_SystimeMsSince1970(const QEB_SYSTIME *pstTime, uint64_t *pullMs)
{
    if (!pstTime || !pullMs)
        return PLT_ERR_NULL;
    if (!IsDate(*pstTime))
        return PLT_ERR_ARGUMENT;
    *pullMs = MsOf(*pstTime);
    return PLT_OK;
}

uint32_t KEL_SystimeAddSafe(QEB_SYSTIME *pstTime, uint32_t uiMs)
{
    return Move(pstTime, uiMs);
}
uint32_t KEL_SystimeDecSafe(QEB_SYSTIME *pstTime, uint32_t uiMs)
{
    // Widened before the minus sign: in 32 unsigned bits, -1 would be 4294967295 and the time
    // would move forwards.
    return Move(pstTime, -static_cast<int64_t>(uiMs));
}

uint32_t KEL_SystimeCompareSafe(const QEB_SYSTIME *pstA, const QEB_SYSTIME *pstB)
{
    // CompareDates gives -1, 0 or 1, which the 2 shifts to 1, 2 or 3 and so leaves 0 free for
    // null. Fields are compared as they are, without a check that they form a date.
    return pstA && pstB ? static_cast<uint32_t>(2 + CompareDates(*pstA, *pstB)) : 0;
}

void CMF_TimeStampSet(CMF_TIME_STAMP *pstStamp)
{
    if (!pstStamp)
        return;
    // The stamp carries two times: stTime for people, and this count, split into two halves, which
    // alone decides the order.
    const uint64_t ullMs = KEL_MillSecNow();
    *pstStamp = {.uiSet = 1,
                 .stTime = Local(PLT_WallMs()),
                 .uiMsHigh = static_cast<uint32_t>(ullMs >> 32),
                 .uiMsLow = static_cast<uint32_t>(ullMs)};
}

int32_t CMF_TimeStampCompare(const CMF_TIME_STAMP *pstA, const CMF_TIME_STAMP *pstB)
{
    // A null or unset stamp counts as 0, so two of them are equal. The high half is widened before
    // the shift: high 1 and low 5 give 4294967301.
    auto Key = [](const CMF_TIME_STAMP *pstStamp) {
        return pstStamp && pstStamp->uiSet ? static_cast<uint64_t>(pstStamp->uiMsHigh) << 32 | pstStamp->uiMsLow : 0;
    };
    return Key(pstA) < Key(pstB) ? -1 : Key(pstA) > Key(pstB);
}

uint32_t QEB_GetUptimeSec(uint32_t *puiSec, uint32_t *puiMs)
{
    if (!puiSec)
        return PLT_ERR_NULL;
    // Both parts come from one reading; with two, a second could pass in between. 12345 gives 12
    // and 345.
    uint64_t ullNow = PLT_NowMs();
    *puiSec = static_cast<uint32_t>(ullNow / 1000);
    if (puiMs)
        *puiMs = static_cast<uint32_t>(ullNow % 1000);
    return PLT_OK;
}

uint32_t KEL_TickGet(uint32_t *puiHigh, uint32_t *puiLow)
{
    if (!puiLow)
        return PLT_ERR_NULL;
    // Divided as 64 bits before it is split, so the halves together form one count of 10 ms ticks.
    uint64_t ullTicks = PLT_NowMs() / 10;
    *puiLow = static_cast<uint32_t>(ullTicks);
    if (puiHigh)
        *puiHigh = static_cast<uint32_t>(ullTicks >> 32);
    return PLT_OK;
}

uint32_t QEB_GetCpuTickElapse2Ms(void)
{
    return static_cast<uint32_t>(PLT_NowMs());
}

void QEB_GetCpuTick(uint32_t *puiHigh, uint32_t *puiLow)
{
    // Starts from the date, so names made before a restart of the process don't come again.
    static std::atomic<uint64_t> ullTick = PLT_WallMs() << 16;
    // The increment is atomic and returns the caller's own number. Both halves are taken from that
    // copy, because ullTick may have moved on by then.
    uint64_t ullOwn = ++ullTick;
    if (puiHigh)
        *puiHigh = static_cast<uint32_t>(ullOwn >> 32);
    if (puiLow)
        *puiLow = static_cast<uint32_t>(ullOwn);
}

uint32_t CFG_FormatSystime(const QEB_SYSTIME *pstTime, char *szOut, CFG_LOCAL_DATA *)
{
    if (!pstTime || !szOut)
        return PLT_ERR_NULL;
    // No size is passed in: szOut must have room for 36 bytes, the terminator included.
    snprintf(szOut, 36, "%04u-%02u-%02u %02u:%02u:%02u.%03u", pstTime->usYear, pstTime->ucMonth, pstTime->ucDay,
             pstTime->ucHour, pstTime->ucMinute, pstTime->ucSecond, pstTime->uiMillSec);
    return PLT_OK;
}

uint32_t CFG_GetTimeStr(const CMF_DATETIME *pstTime, char *szOut, CFG_LOCAL_DATA *)
{
    if (!pstTime || !szOut)
        return PLT_ERR_NULL;
    // The same 36 bytes are expected of szOut here.
    snprintf(szOut, 36, "%04u-%02u-%02u %02u:%02u:%02u", pstTime->usYear, pstTime->ucMonth, pstTime->ucDay,
             pstTime->ucHour, pstTime->ucMinute, pstTime->ucSecond);
    return PLT_OK;
}

uint32_t CFG_SysTimeCalSec(const QEB_SYSTIME *pstA, const QEB_SYSTIME *pstB, uint32_t *puiSec)
{
    if (!pstA || !pstB || !puiSec)
        return PLT_ERR_NULL;
    *puiSec = 0;
    if (!IsDate(*pstA) || !IsDate(*pstB))
        return PLT_OK; // a time never set: nothing lies between
    // Each side is cut to whole seconds before subtracting: from 10.900 to 11.100 counts as 1,
    // from 10.100 to 10.900 as 0. Distances beyond 32 bits stop at UINT32_MAX.
    int64_t llSec = static_cast<int64_t>(MsOf(*pstB) / 1000) - static_cast<int64_t>(MsOf(*pstA) / 1000);
    *puiSec = static_cast<uint32_t>(std::min<int64_t>(std::abs(llSec), UINT32_MAX));
    // This comparison does include the milliseconds, so the result can be 1 while *puiSec is 0.
    return CompareDates(*pstA, *pstB) < 0;
}

uint32_t CFG_GetLocalTimeNow(CFG_LOCAL_TIME *pstTime)
{
    if (!pstTime)
        return PLT_ERR_NULL;
    // One reading serves the time and its offset, so they agree even at a change to summer time.
    uint64_t ullMs = PLT_WallMs();
    // tm_gmtoff is in seconds east of UTC: -12600 becomes -210 minutes, given as '-', 3 and 30.
    // The sign is kept apart because the hours and minutes are unsigned.
    long lOffset = LocalParts(ullMs).tm_gmtoff / 60;
    *pstTime = {.stTime = Local(ullMs),
                .cSign = lOffset < 0 ? '-' : '+',
                .ucHours = static_cast<uint8_t>(std::abs(lOffset) / 60),
                .ucMinutes = static_cast<uint8_t>(std::abs(lOffset) % 60)};
    return PLT_OK;
}

uint64_t CMF_CountSpendTime(uint64_t ullStartMs, uint64_t ullEndMs)
{
    // An unsigned difference would wrap to a huge span if the end came first.
    return ullEndMs > ullStartMs ? ullEndMs - ullStartMs : 0;
}

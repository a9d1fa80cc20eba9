// Times that come again each day or every few days.
#include "file/local_backup/local_backup.h"

#include <algorithm>

#include "frame/failure.h"
#include "frame/time/calendar.h"

namespace
{

// In steps that a 32-bit number of milliseconds holds.
void MoveByDays(QEB_SYSTIME *pstTime, uint32_t uiDays, uint32_t (*pfnMove)(QEB_SYSTIME *, uint32_t))
{
    // 30 days are 2,592,000,000 ms and fit into 32 bits; 50 days would be 4,320,000,000 and wrap
    // around. So 45 days move as 30 and 15.
    constexpr uint32_t STEP = 30;
    for (uint32_t uiStep; uiDays; uiDays -= uiStep) {
        uiStep = std::min(uiDays, STEP);
        // A failure ends the loop, and the steps already made stay in the time.
        if (uint32_t uiRet = pfnMove(pstTime, uiStep * CFG_DAY_MS))
            return void(Fail(uiRet, "MoveByDays"));
    }
}

} // namespace

uint32_t CFG_CalcNextTime(const uint8_t *pucHourMinute, QEB_SYSTIME *pstNext, uint32_t uiPeriodMs, CFG_LOCAL_DATA *)
{
    if (!pucHourMinute || !pstNext)
        return CFG_ERR_PARA_NULLPTR;
    const auto [ucHour, ucMinute] = std::pair(pucHourMinute[0], pucHourMinute[1]);
    QEB_SYSTIME stNow{};
    if (uint32_t uiRet = QEB_Local_SystimeGet(&stNow))
        return Fail(uiRet, "SystimeGet");
    *pstNext = {
        .usYear = stNow.usYear, .ucMonth = stNow.ucMonth, .ucDay = stNow.ucDay, .ucHour = ucHour, .ucMinute = ucMinute};
    // Only a strictly later minute is still today: at 10:30, 10:31 is today, but 10:30 moves on by
    // the period.
    const bool bLater = ucHour > stNow.ucHour || (ucHour == stNow.ucHour && ucMinute > stNow.ucMinute);
    return bLater ? CFG_OK : KEL_SystimeAddSafe(pstNext, uiPeriodMs);
}

bool IsLeftOutByClock(const QEB_SYSTIME &stDue)
{
    const QEB_SYSTIME stNow = LocalTimeNow();
    uint32_t uiSeconds = 0;
    // Year 0 stands for no due time.
    return stDue.usYear != 0 && CFG_SysTimeCalSec(&stNow, &stDue, &uiSeconds) != 1 && uiSeconds < CFG_DAY_SECONDS;
}

void CFG_NextTimeAddSomeSeconds(QEB_SYSTIME *pstTime, uint32_t uiSeconds)
{
    // Rounds up to whole days: 86,401 seconds move the time by 2 days.
    MoveByDays(pstTime, uiSeconds / CFG_DAY_SECONDS + (uiSeconds % CFG_DAY_SECONDS != 0), KEL_SystimeAddSafe);
}

void CFG_NextTimeDelSomeSeconds(QEB_SYSTIME *pstTime, uint32_t uiSeconds)
{
    // Rounds down instead: 86,401 seconds go back 1 day, 86,399 none, so this does not always undo
    // the addition.
    MoveByDays(pstTime, uiSeconds / CFG_DAY_SECONDS, KEL_SystimeDecSafe);
}

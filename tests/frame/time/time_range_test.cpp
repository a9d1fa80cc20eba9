/*
 * Checks the conversion of calendar times to seconds since 1970, and whether a moment lies in a
 * period that recurs on chosen weekdays. The fixture owns the control block, fills its day tables
 * and hangs it into the component's data before each test, because the conversion takes the block
 * directly while the period check gets the component.
 */
#include "frame/time/time_range.h"

#include "tests/fixture/component.h"

namespace
{

class TimeRange : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        pstLocal->pstTrng = &stCb;
        CFG_TrngInitLocalArray(&stCb);
        CFG_TrngCreateDayFrom1970(&stCb, CFG_TRNG_YEAR_NUM);
    }
    void TearDown() override
    {
        // The block is a member of the fixture, so the component lets go of it before it is torn
        // down itself.
        pstLocal->pstTrng = nullptr;
        ComponentTest::TearDown();
    }
    CFG_TRNG_CB stCb{};
};

TEST_F(TimeRange, KnowsTheCalendar)
{
    // 2000-02-29 is day 11016, and 11016 * 86400 + 43201 = 951825601. The tables end with 2099, so
    // the first second of 2100 has no time.
    struct Case {
        CFG_TRNG_TIME time;
        uint32_t seconds;
    } cases[] = {
        {{1970, 1, 1, 0, 0, 0}, 0},
        {{2000, 2, 29, 12, 0, 1}, 951825601},
        {{2001, 2, 29, 0, 0, 0}, CFG_TRNG_NO_TIME},
        {{2024, 12, 31, 23, 59, 59}, 1735689599},
        {{2099, 12, 31, 23, 59, 59}, 4102444799},
        {{2100, 1, 1, 0, 0, 0}, CFG_TRNG_NO_TIME},
        {{2024, 0, 1, 0, 0, 0}, CFG_TRNG_NO_TIME},
        {{2024, 13, 1, 0, 0, 0}, CFG_TRNG_NO_TIME},
        {{2024, 4, 31, 0, 0, 0}, CFG_TRNG_NO_TIME},
        {{2024, 4, 30, 24, 0, 0}, CFG_TRNG_NO_TIME},
    };
    for (const Case &c : cases)
        EXPECT_EQ(CFG_TrngMktime(&c.time, &stCb), c.seconds)
            << c.time.usYear << '-' << +c.time.ucMonth << '-' << +c.time.ucDay;
}

TEST_F(TimeRange, APeriodicRangeMayEndAtMidnight)
{
    const CFG_TRNG_TIME stLate = {2024, 5, 1, 23, 59, 0}, stNext = {2024, 5, 2, 0, 0, 0}; // a Wednesday
    // The day mask counts from Sunday as bit 0, which makes Wednesday 1 << 3.
    struct Case {
        const char *what;
        uint32_t days;
        CFG_TRNG_TIME now;
        bool in;
    } cases[] = {
        {"every day, late", CFG_TRNG_EVERY_DAY, stLate, true},
        {"every day, the next morning", CFG_TRNG_EVERY_DAY, stNext, false},
        {"on that day", 1 << 3, stLate, true},
        {"on another day", 1 << 4, stLate, false},
    };
    for (const Case &c : cases) {
        // An end of 0:00 closes the day that began at 22:00: 23:59 is inside, 0:00 of the next day
        // is not.
        CFG_TRNG_PERIODIC_REC stRec = {.uiDayMask = c.days, .stStart = {22, 0}, .stEnd = {0, 0}};
        CFG_TRNG_NOW stNow{};
        ASSERT_EQ(CFG_TrngMkAbsTime(&stNow, pstLocal, &c.now), CFG_OK);
        EXPECT_EQ(CFG_TrngTimeInPeriodic(&stNow, pstLocal, &stRec), c.in) << c.what;
    }
}

} // namespace

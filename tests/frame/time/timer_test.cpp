// Timers: names, the registry that tells a late expiry from a wanted one, and what a failure leaves.
#include "frame/time/timer.h"

#include <vector>

#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "tests/fixture/component.h"

namespace
{

// Runs one timer against the simulated clock and keeps the expiries that the registry still
// recognises, so each test can compare how many came and what they carried.
class TimerTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        onMessage = [this](DMS_MSG *pstMsg, CFG_LOCAL_DATA *) {
            auto *pstBody = reinterpret_cast<const CFG_TIMER_MSG *>(pstMsg);
            const CFG_TIMER_MSG_REC &stRec = pstBody->astRec[0];
            // An expiry whose timer is no longer registered is left out, although its message has
            // arrived.
            if (CFG_TimerIsRegiste(stRec.pstPara, pstLocal))
                fired.push_back({stRec.uiTimerName, stRec.ullMsgPara});
            return CFG_OK;
        };
    }
    // With uiName 0 the start takes a name from the component's counter. With ullMsgPara 0 the
    // expiry carries the event number instead.
    uint32_t Start(uint32_t uiMs, uint32_t uiMode = CFG_TIMER_ONCE, uint64_t ullMsgPara = 0, uint32_t uiName = 0)
    {
        return CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, uiMs, &stTimer.stPara, ullMsgPara, uiName,
                                 uiMode, pstLocal);
    }
    // A handle of 0 means that no timer runs.
    CFG_TIMER stTimer = {0, {CFG_TIMER_TESTRUN, 0, 0, 0}};
    std::vector<std::pair<uint32_t, uint64_t>> fired; // name and message parameter
};

TEST_F(TimerTest, StartedAgainCarriesANewNameAndIsRegisteredOnce)
{
    ASSERT_EQ(Start(1000), CFG_OK);
    EXPECT_EQ(stTimer.stPara.uiTimerName, 2u);
    // The restart takes the next name, 3, and replaces the first registration. The clock starts
    // anew too: nothing comes at 1000 ms, only at 3000.
    ASSERT_EQ(Start(3000, CFG_TIMER_ONCE, 0x1234), CFG_OK);
    EXPECT_EQ(pstLocal->stTimerList.uiCount, 1u);
    PLT_Advance(2999);
    EXPECT_TRUE(fired.empty());
    PLT_Advance(1);
    ASSERT_EQ(fired.size(), 1u);
    EXPECT_EQ(fired[0], std::make_pair(3u, uint64_t(0x1234)));

    EXPECT_EQ(CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal), CFG_OK);
    EXPECT_EQ(stTimer.hTimer, 0u);
    EXPECT_EQ(pstLocal->stTimerList.uiCount, 0u);
    // Stopping with a handle of 0 is no error.
    EXPECT_EQ(CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal), CFG_OK);
}

TEST_F(TimerTest, ExpiryOnItsWayToAStoppedTimerIsKnownAsSuch)
{
    ASSERT_EQ(Start(10, CFG_TIMER_LOOP), CFG_OK);
    // A 10 ms loop expires at 10, 20 and 30 within these 35 ms.
    PLT_Advance(35);
    EXPECT_EQ(fired.size(), 3u);
    EXPECT_EQ(fired[0].second, uint64_t(CFG_TIMER_TESTRUN));
    // Only the registration goes; the platform timer runs on. Its expiry at 40 ms still arrives,
    // but the handler doesn't count it. The handle remains valid for the stop below.
    ASSERT_EQ(CFG_UnRegTimerByIdentifierAndTimerEvt(0, CFG_TIMER_TESTRUN, pstLocal), CFG_OK);
    PLT_Advance(10);
    EXPECT_EQ(fired.size(), 3u);
    EXPECT_EQ(CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal), CFG_OK);
}

TEST_F(TimerTest, NamesSkipThoseThatMeanNothing)
{
    // Each pair is the last name given and the one expected next. Names 0 and 1 are skipped when
    // the counter wraps, so UINT32_MAX is followed by 2.
    const std::pair<uint32_t, uint32_t> cases[] = {{UINT32_MAX, 2}, {UINT32_MAX - 1, UINT32_MAX}, {2, 3}};
    for (auto [uiLast, uiNext] : cases) {
        uint32_t uiName = 0;
        pstLocal->TmrNameID = uiLast;
        EXPECT_EQ(CFG_AllocTimerName(pstLocal, &uiName), CFG_OK);
        EXPECT_EQ(uiName, uiNext);
    }
}

TEST_F(TimerTest, RefusedOrFailedStartsLeaveNothing)
{
    EXPECT_EQ(Start(1000, CFG_TIMER_ONCE, 0, 7), CFG_ERR_PARA_INVALID);
    stTimer.stPara.uiEvt = CFG_TIMER_EVT_MAX;
    EXPECT_EQ(Start(1000), CFG_ERR_PARA_INVALID);
    stTimer.stPara.uiEvt = CFG_TIMER_TESTRUN;
    // The allocation and the platform timer are made to fail in turn, so that each failing step
    // has to undo what was done before it.
    PLT_FailNext(PLT_FAIL_ALLOC, 1);
    EXPECT_EQ(Start(1000), CFG_ERR_MALLOC_FAILED);
    PLT_FailNext(PLT_FAIL_TIMER, 1);
    EXPECT_NE(Start(1000), CFG_OK);
    PLT_FailNext(PLT_FAIL_TIMER, 1);
    EXPECT_EQ(CFG_CreateNStartTimer(CFG_TIMER_TESTRUN, 1000, nullptr, pstLocal), nullptr);
    // A handle or a registration left behind by any of these starts would show here.
    EXPECT_EQ(stTimer.hTimer, 0u);
    EXPECT_EQ(pstLocal->stTimerList.uiCount, 0u);
}

TEST_F(TimerTest, BaseTimerRunsUntilItIsStoppedAndMayStartAgain)
{
    // The owner given here travels in the timer's parameter, and TimerOwner gets it back from
    // there.
    Block<CFG_BASE_TIMER> pstBase(CFG_CreateNStartLoopTimer(CFG_TIMER_TESTRUN, 100, this, pstLocal));
    ASSERT_TRUE(pstBase);
    EXPECT_EQ(TimerOwner<TimerTest>(&pstBase->stPara), this);
    PLT_Advance(250);
    EXPECT_EQ(fired.size(), 2u);
    // The restart at 250 ms begins a full interval. The expiry due at 300 doesn't come, and 99 ms
    // later there are still only two.
    EXPECT_EQ(CFG_ReStartTimer(pstBase.get(), pstLocal), CFG_OK);
    PLT_Advance(99);
    EXPECT_EQ(fired.size(), 2u);
    EXPECT_EQ(CFG_StopTimer(pstBase.get(), pstLocal), CFG_OK);
    // Stopping leaves the block itself in place, so a second stop may still use it.
    EXPECT_EQ(CFG_StopTimer(pstBase.get(), pstLocal), CFG_OK);
    PLT_Advance(1000);
    EXPECT_EQ(fired.size(), 2u);
}

} // namespace

// Timers with a name of their own, and what their expiry decides.
#include "frame/time/named_timer.h"

#include "frame/entry/component_machine.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/queue/resend_queue.h"
#include "tests/fixture/component.h"

namespace
{

// Counts registered timers through the component's registry, so a start that returns CFG_OK but
// registers nothing can be told from a real one.
class NamedTimerTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        // Expiries are accepted and dropped here. A test that wants them handled must put its own
        // handler in onMessage before it moves the clock.
        onMessage = [](DMS_MSG *, CFG_LOCAL_DATA *) { return CFG_OK; };
    }
    uint32_t Running() const { return pstLocal->stTimerList.uiCount; }
};

TEST_F(NamedTimerTest, BatchBackupHasOneTimerHoweverOftenItBegins)
{
    EXPECT_EQ(CFG_StartBatchBakTimer(pstLocal), CFG_OK);
    EXPECT_EQ(CFG_StartBatchBakTimer(pstLocal), CFG_OK);
    EXPECT_EQ(Running(), 1u);
    // The failed restart doesn't leave the earlier timer running: the count drops from 1 to 0. The
    // stop that follows finds nothing and still returns CFG_OK.
    PLT_FailNext(PLT_FAIL_TIMER, 1);
    EXPECT_NE(CFG_StartBatchBakTimer(pstLocal), CFG_OK);
    EXPECT_EQ(Running(), 0u);
    EXPECT_EQ(CFG_StopBatchBakTimer(pstLocal), CFG_OK);
}

TEST_F(NamedTimerTest, ChangeTrapRunsOnThePrimaryBoardOnly)
{
    // On the standby board the start returns CFG_OK without registering a timer, so the result
    // alone doesn't tell whether one runs.
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    EXPECT_EQ(CFG_StartConfigChgTrapTimer(pstLocal), CFG_OK);
    EXPECT_EQ(Running(), 0u);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    EXPECT_EQ(CFG_StartConfigChgTrapTimer(pstLocal), CFG_OK);
    EXPECT_EQ(CFG_StartConfigChgTrapTimer(pstLocal), CFG_OK);
    EXPECT_EQ(Running(), 1u);
    EXPECT_EQ(CFG_StopConfigChgTrapTimer(pstLocal), CFG_OK);
    EXPECT_EQ(Running(), 0u);
}

TEST_F(NamedTimerTest, LongAndNotifiedWaitForTheFirstBuildrunAreTwoTimers)
{
    EXPECT_EQ(CFG_TimerFirstBuildrunLong_Start(pstLocal), CFG_OK);
    // The notified timer isn't started here. Its event is filled in by hand and its handler called
    // directly, so no time has to pass.
    pstLocal->stCliNotifyTimer.stPara.uiEvt = CFG_TIMER_CLI_FIRST_BUILDRUN;
    EXPECT_EQ(CFG_CliNotifyFirstBuildrunTimer_Proc(&pstLocal->stCliNotifyTimer.stPara, pstLocal), CFG_OK);
    EXPECT_EQ(pstLocal->uiCliNotifiedFirstBuildrun, 1u);
    // The handler of the notified wait leaves the long timer's handle alone. Only the long timer's
    // own handler, called next, empties the registry.
    EXPECT_NE(pstLocal->stFirstBuildrunLongTimer.hTimer, 0u);
    EXPECT_EQ(CFG_TimerFirstBuildrunLong_Proc(&pstLocal->stFirstBuildrunLongTimer.stPara, pstLocal), CFG_OK);
    EXPECT_EQ(pstLocal->uiFirstBuildrunExpired, 1u);
    EXPECT_EQ(Running(), 0u);
}

TEST_F(NamedTimerTest, ProhibitionOfAutomaticSavesLastsItsCount)
{
    CFG_AUTOSAVE_CB &stAutoSave = pstDomain->stAutoSave;
    stAutoSave.uiLrID = pstLocal->uiLrID;
    DEP_VsCommCBInsert(pstLocal->uiLrID, 0, pstLocal);
    // Both starts use the same control block, so the second replaces the first and the count stays
    // 1.
    for (uint32_t uiEvt : {CFG_TIMER_FORBID_CLI, CFG_TIMER_FORBID_NET2STARTUP}) // the second one takes over
        ASSERT_EQ(CFG_AutoSaveForbidTimerStart(&stAutoSave, uiEvt, 1, 3, CFG_TIMER_LOOP, pstLocal), CFG_OK);
    EXPECT_EQ(Running(), 1u);
    // Without this handler the one from SetUp would swallow the expiries and bForbid would stay 1.
    onMessage = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) {
        return CFG_AutoSaveForbidTimerOutProc(reinterpret_cast<CFG_TIMER_MSG *>(pstMsg)->astRec[0].pstPara, pstLocal);
    };
    // An interval of 1 minute and a count of 3 give three expiries. After two minutes saves are
    // still forbidden; the third expiry clears bForbid and ends the loop timer.
    PLT_Advance(2 * 60000);
    EXPECT_EQ(stAutoSave.bForbid, 1u);
    PLT_Advance(60000);
    EXPECT_EQ(stAutoSave.bForbid, 0u);
    EXPECT_EQ(Running(), 0u);

    // After a failed start there may be no timer to destroy, and destroying must still return
    // CFG_OK.
    PLT_FailNext(PLT_FAIL_TIMER, 1);
    EXPECT_NE(CFG_AutoSaveForbidTimerStart(&stAutoSave, CFG_TIMER_FORBID_CLI, 1, 1, CFG_TIMER_ONCE, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_AutoSaveForbidTimerDestroy(&stAutoSave, pstLocal), CFG_OK);
}

} // namespace

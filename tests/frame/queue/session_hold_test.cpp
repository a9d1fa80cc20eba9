// A session that keeps the configuration to itself for a while.
#include "frame/queue/session_hold.h"

#include "frame/entry/timer_dispatch.h"
#include "session/create_session.h"
#include "session/lock/lock.h"
#include "tests/fixture/component.h"

namespace
{

// Has session 100 take the configuration lock for a limited time and checks that it is given back,
// by the clock or by the session. An expired timer arrives as a message at the handler that SetUp
// installs, which passes it to one of two timeout functions. Locks counts the locks in the
// domain's list.
constexpr uint16_t SESSION = 100;

class SessionHoldTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        AddSession(SESSION);
        // The event in the timer's first record selects the function. Without this handler an
        // expired timer would not release its lock here.
        onMessage = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) {
            CFG_TIMER_PARA *pstPara = reinterpret_cast<CFG_TIMER_MSG *>(pstMsg)->astRec[0].pstPara;
            return pstPara->uiEvt == CFG_TIMER_CONFLICT_PROTECT ? CFG_ConflictProtectTimeOut(pstPara, pstLocal)
                                                                : CFG_UpdateHoldTimeOut(pstPara, pstLocal);
        };
    }
    uint32_t Locks() const { return pstDomain->stCfgLock.stLockList.uiCount; }
};

TEST_F(SessionHoldTest, LockGoesBackWhenTheTimeIsOverOrTheSessionSaysSo)
{
    // The two differ only in the fourth value. With 0 the call succeeds without a lock; with 30
    // the lock is there after 29999 ms and gone after 30000.
    const CFG_SSN_WAIT_PARA stWait = {1, 0, 10, 30, 20}, stNoHold = {1, 0, 10, 0, 20};
    EXPECT_EQ(CFG_LockForConfigConflict(SESSION, &stNoHold, pstLocal), CFG_OK);
    EXPECT_EQ(Locks(), 0u);
    ASSERT_EQ(CFG_LockForConfigConflict(SESSION, &stWait, pstLocal), CFG_OK);
    EXPECT_EQ(Locks(), 1u);
    PLT_Advance(29999);
    EXPECT_EQ(Locks(), 1u);
    PLT_Advance(1);
    EXPECT_EQ(Locks(), 0u);

    DEP_GetSessionCB(SESSION)->usUpdateTime = 20;
    ASSERT_EQ(CFG_LockForUpdateHold(SESSION, pstLocal), CFG_OK);
    EXPECT_EQ(DEP_GetSessionCB(SESSION)->ucUpdateHold, 1);
    EXPECT_EQ(Locks(), 1u);
    // Stopping early must clear the session's mark, the lock and the timer together.
    EXPECT_EQ(CFG_StopUpateHoldTimer(SESSION, pstLocal), CFG_OK);
    EXPECT_EQ(DEP_GetSessionCB(SESSION)->ucUpdateHold, 0);
    EXPECT_EQ(Locks(), 0u);
    EXPECT_EQ(pstLocal->stTimerList.uiCount, 0u);
}

// A lock without its timer would have nothing to end it, so the failed call must leave none
// behind.
TEST_F(SessionHoldTest, WithoutATimerThereIsNoLock)
{
    const CFG_SSN_WAIT_PARA stWait = {1, 0, 10, 30, 20};
    PLT_FailNext(PLT_FAIL_TIMER, 1);
    EXPECT_NE(CFG_LockForConfigConflict(SESSION, &stWait, pstLocal), CFG_OK);
    EXPECT_EQ(Locks(), 0u);
}

} // namespace

// When the DBMS is asked for the first build-run, and what happens when it cannot be.
#include "tests/restore/board.h"

#include "frame/entry/component_machine.h"
#include "restore/replay/first_buildrun.h"
#include "restore/source/chain.h"
#include "session/lock/lock.h"

namespace
{

constexpr uint32_t POLICY_WAIT_FOR_CPU = 65;

TEST_F(BoardTest, TheFirstBuildrunWaitsWhileTheProcessorIsBusy)
{
    const struct {
        const char *szWhat;
        uint32_t uiWaitForCpu, uiUsage, uiCores, uiPolicy, uiExpired;
        bool bWaits;
    } CASES[] = {
        {"busy", 1, 75, 2, CFG_STARTUP_NORMAL_DB, 0, true},
        {"nobody asked to wait", 0, 75, 2, CFG_STARTUP_NORMAL_DB, 0, false},
        {"idle", 1, 59, 2, CFG_STARTUP_NORMAL_DB, 0, false},
        {"one core is always busy", 1, 100, 1, CFG_STARTUP_NORMAL_DB, 0, false},
        {"text was replayed", 1, 75, 2, CFG_STARTUP_NORMAL_BUILDRUN, 0, false},
        {"it has waited long enough", 1, 75, 2, CFG_STARTUP_NORMAL_DB, 1, false},
    };
    for (const auto &stCase : CASES) {
        SCOPED_TRACE(stCase.szWhat);
        ASSERT_EQ(Start(), CFG_OK);
        SetValue(TABLE_POLICY, POLICY_WAIT_FOR_CPU, stCase.uiWaitForCpu);
        PLT_SetLoad(stCase.uiUsage, 0, stCase.uiCores, 0, 0);
        pstLocal->CurrStartupPolicy = stCase.uiPolicy;
        pstLocal->uiFirstBuildrunDelayExpired = stCase.uiExpired;
        pstLocal->usDataReadySsnId = CFG_SESSION_NONE;
        pstLocal->MaxCommSsnNum = 1;
        pstLocal->StartSsnID = 33;
        pstLocal->SsnWindowSize = 100;

        CFG_TimerDbmsWaitFirstBuildrunStep_Proc(nullptr, pstLocal);
        EXPECT_EQ(pstLocal->usDataReadySsnId == CFG_SESSION_NONE, stCase.bWaits);
        // The component is in no state to begin: it is tried again, and nobody is locked out meanwhile.
        EXPECT_EQ(pstLocal->stDbmsDatareadyTimer.stPara.uiTimeoutLen, 20u); // the sample's policy
        EXPECT_EQ(pstDomain->stCfgLock.stLockList.uiCount, 0u);
    }
}

} // namespace

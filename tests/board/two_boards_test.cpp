// Two boards, each a process of its own. The test's board is the standby: it is filled by the
// active one, follows its commits, and goes on in its place when that one dies.
#include "frame/component_machine.h"
#include "tests/fixture/board.h"

namespace
{

class TwoBoards : public BoardScenario
{
protected:
    TwoBoards() { configuration = {.uiBoard = 1, .uiRole = CFG_HA_ROLE_STANDBY, .bManualClock = true}; }
    void BeforeStart() override { active.Start(folder, true); }

    bool IsFilled() const
    {
        return Local()->stBackupCb.BatchState == CFG_BATCH_END && Local()->CompState == CFG_COMP_STATE_INIT;
    }
    // Both boards, until something is so.
    bool RunBoth(const std::function<bool()> &isSo, uint32_t ms)
    {
        constexpr uint32_t REAL_TIME_MS = 20000, STEP_MS = 500;
        for (uint32_t passed = 0;; passed += STEP_MS) {
            EXPECT_EQ(PLT_RunUntilAllIdle(REAL_TIME_MS), 0u);
            if (isSo())
                return true;
            if (passed >= ms)
                return false;
            PLT_Advance(STEP_MS);
        }
    }

    OtherBoard active;
};

TEST_F(TwoBoards, TheStandbyGoesOnWithTheCommittedConfiguration)
{
    active.Type("port port1 mtu 9000\ncommit");
    ASSERT_TRUE(
        RunBoth([&] { return IsFilled() && Running().find("port port1 mtu 9000") != std::string::npos; }, 300000))
        << active.Shown() << "\nbatch " << int(Local()->stBackupCb.BatchState) << " state " << Local()->CompState
        << "\n"
        << Running();
    active.Type("port port2 mtu 1600\ncommit");
    EXPECT_TRUE(RunBoth([&] { return Running().find("port port2 mtu 1600") != std::string::npos; }, 60000))
        << active.Shown();
    active.Stop(SIGKILL);
    ASSERT_TRUE(Run([&] { return Host().IsReady(); }, 300000)) << Local()->CompState;
    EXPECT_EQ(Local()->stBackupCb.HaRole, CFG_HA_ROLE_MASTER);
    User user(*this);
    EXPECT_EQ(user.Edit("port port3 mtu 1700"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    for (const char *line : {"port port1 mtu 9000", "port port2 mtu 1600", "port port3 mtu 1700"})
        EXPECT_THAT(Running(), testing::HasSubstr(line));
}

} // namespace

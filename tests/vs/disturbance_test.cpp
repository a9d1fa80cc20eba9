// Deletions and resets of virtual systems that meet other work, a stop or a power cut.
#include <fstream>
#include <string>

#include "debug/registration.h"
#include "debug/trace/operation_store.h"
#include "tests/fixture/virtual_systems.h"
#include "vs/reset.h"

namespace
{

using testing::Not;

// Sets deletions and resets of virtual systems against other work, a power cut, a bad
// configuration and a long lock. Do starts one kind of work as a task, and the deletion is
// committed after a varying number of platform steps, so that the two meet at different points.
// The reset tests run once for each of two reset modes, and start with a system that has one
// commit more than its saved configuration. After the disturbance the tests look for leftovers and
// for a system that can still be configured.
enum Work { COMMIT, SAVE, ROLLBACK, RESET };

// The session is kept by reference, so it must live until the task is over. In the test the user
// is declared before the task and is therefore destroyed after it.
board::Task<uint32_t> Do(Work work, board::Session &session, uint32_t vs)
{
    const board::Session::Earlier earlier{.commits = 1};
    board::Reply reply;
    if (work == COMMIT)
        reply = co_await session.Commit();
    else if (work == SAVE)
        reply = co_await session.Save("red.cfg");
    else if (work == ROLLBACK)
        reply = co_await session.Rollback(earlier);
    else
        reply = co_await session.Reset(vs);
    co_return reply.result;
}

class DeletionAtWork : public VirtualSystems, public testing::WithParamInterface<Work>
{
};

// It may be refused, but then the next one succeeds.
TEST_P(DeletionAtWork, LeavesNothingAndHoldsNobodyUp)
{
    ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    // The number of steps the work gets before the deletion: at 0 the commit of the deletion
    // follows at once, at 30 the work has come furthest.
    for (const int steps : {0, 4, 12, 30}) {
        SCOPED_TRACE(steps);
        ASSERT_EQ(Create(RED, "red"), 0u);
        ASSERT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
        ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        // A second commit, so that a rollback by one has something to undo.
        ASSERT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
        User red(*this, false, {.vs = RED}), owner(*this);
        // A commit needs an edit of its own; the other kinds of work start without one.
        ASSERT_EQ(GetParam() == COMMIT ? red.Edit("vlan 3 3") : 0, 0u);
        ASSERT_EQ(owner.Edit("undo vscontainer 3"), 0u);
        const board::Task<uint32_t> work = Do(GetParam(), red.Session(), RED);
        for (int step = 0; step < steps; ++step)
            PLT_Step();
        const uint32_t result = Ask(owner.Session().Commit(), MINUTE_MS).result;
        // The condition is never true, so this runs for the full 5000 and lets the interrupted
        // work settle before anything is checked.
        Run([] { return false; }, 5000);
        owner.End();
        // If the first attempt was refused, a second one, after the owner has gone, must succeed.
        ASSERT_EQ(result ? Configure(0, {"undo vscontainer 3"}) : 0, 0u);
        // Looks for a row of any table whose first key begins with 3, the number of the deleted
        // system.
        EXPECT_THAT(Running(), Not(testing::ContainsRegex("[a-z] 3")));
        EXPECT_FALSE(HasFileWith(folder, "VS_red"));
        EXPECT_EQ(Local()->stAppTransList.uiCount, 0u);
        User user(*this);
        ASSERT_EQ(Ask(user.Session().Save("all.cfg"), MINUTE_MS).result, 0u);
        user.End();
    }
}

INSTANTIATE_TEST_SUITE_P(, DeletionAtWork, testing::Values(COMMIT, SAVE, ROLLBACK, RESET));

class DisturbedReset : public VirtualSystems, public testing::WithParamInterface<uint32_t>
{
    // Writes the mode of the test's parameter into the model, which is how the same tests run with
    // either kind of reset.
    std::string MoreModel() const override { return "row cfgpolicy 1=45 2=" + std::to_string(GetParam()); }

protected:
    void SetUp() override
    {
        VirtualSystems::SetUp();
        ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
        CreateRedAndBlue();
        ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        // Taken between the save and the next commit, so it holds what a reset must restore; "vlan
        // 3 9" comes later and has to disappear.
        saved = Running(RED);
        ASSERT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
    }
    std::string saved;
};

TEST_P(DisturbedReset, OutlivesAPowerCutWithTheCommitsBehindIt)
{
    // Keeps a session open inside the system while it is reset. The list of online users must be
    // empty afterwards.
    User inside(*this, false, {.vs = RED});
    ASSERT_EQ(Reset(RED), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    void *cursor = nullptr;
    const auto *operations = static_cast<CFG_OPER_TRACE_CB *>(CMF_DebugInfoLast(CFG_DBG_TYPE_USER_OPERATION, &cursor));
    ASSERT_TRUE(operations);
    EXPECT_EQ(operations->stOnlineList.uiCount, 0u) << "whose sessions are gone";
    ASSERT_EQ(Configure(RED, {"vlan 3 10"}), 0u);
    ASSERT_EQ(Configure(BLUE, {"vlan 4 10"}), 0u);
    const std::string before = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    // The commit made after the reset survives the restart, and "vlan 3 9", which the reset
    // removed, does not come back.
    EXPECT_EQ(Running(RED), saved + "vlan 3 10\n");
    EXPECT_EQ(Running(), before);
}

TEST_P(DisturbedReset, ThatTheApplicationRefusesLeavesItUsable)
{
    // Compared at the end: a reset that fails must also give back the temporary sessions it used.
    const uint16_t sessions = Local()->SysTempSsnCounter;
    std::ofstream(Real("home/VS_red/bad.cfg")) << "vlan 3 1 speed 999999\n";
    DEP_HMAC_RES check{};
    // The file gets its checksum, so it is accepted as a startup file and the refusal comes from
    // the application, over the speed.
    ASSERT_EQ(DEP_AddHmac2CfgFile(Real("home/VS_red/bad.cfg").c_str(), 0, &check), 0u);
    DEP_ClearHmacRecalRes(&check);
    {
        User red(*this, false, {.vs = RED});
        ASSERT_EQ(Ask(red.Session().SetStartup("bad.cfg"), MINUTE_MS).result, 0u);
    }
    ASSERT_EQ(Reset(RED), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_THAT(Running(RED), Not(testing::HasSubstr("999999")));
    EXPECT_EQ(DEP_VsResetModeGet(0, RED), CFG_VS_RESET_NONE);
    EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
    EXPECT_EQ(Configure(RED, {"vlan 3 10"}), 0u);
}

TEST_P(DisturbedReset, OfAStoppedOneLeavesItReadyToBeResumed)
{
    ASSERT_EQ(Configure(0, {"vscontainer 3 state 2"}), 0u);
    // The result is left open. What counts is that the system is still stopped afterwards and can
    // be resumed.
    Reset(RED);
    Run([] { return false; }, 5000);
    EXPECT_EQ(StateOf(RED), CFG_VS_STOPPED);
    ASSERT_EQ(Configure(0, {"vscontainer 3 state 1"}), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Configure(RED, {"vlan 3 10"}), 0u);
}

// Whoever holds the board's configuration for hours keeps it from going back: it is given up, and not done later.
TEST_P(DisturbedReset, IsOverWithinAnHour)
{
    User script(*this);
    const CFG_SCRIPT_LOCK_PARA lock{UINT16_MAX, script.Id(), 0, CFG_SCRIPT_LOCK_EXCLUSIVE, 0};
    ASSERT_EQ(Ask(script.Session().LockForScript(lock)).result, 0u);
    Reset(RED);
    // Waits a little longer than the hour, with the lock held throughout, so the reset can never
    // begin and has to be given up.
    Run([] { return false; }, 62 * MINUTE_MS);
    EXPECT_EQ(StateOf(RED), CFG_VS_RUNNING);
    EXPECT_EQ(DEP_VsResetModeGet(0, RED), CFG_VS_RESET_NONE);
    EXPECT_EQ(script.End(), 0u);
    // The lock is free now. A reset still pending would run in the following minute and remove
    // this commit, so finding it at the end proves that none did.
    ASSERT_EQ(Configure(RED, {"vlan 3 10"}), 0u);
    Run([] { return false; }, MINUTE_MS);
    EXPECT_THAT(Running(RED), testing::HasSubstr("vlan 3 10"));
}

INSTANTIATE_TEST_SUITE_P(, DisturbedReset, testing::Values(CFG_VS_RESET_REPLACE, CFG_VS_RESET_ROLLBACK));

} // namespace

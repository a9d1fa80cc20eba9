// What an edit holds, and for how long: the configuration's lock, memory, and its session.
#include "commit/edit/edit_limit.h"

#include "commit/edit/wait_commit.h"
#include "frame/state/config_policy.h"
#include "session/lock/lock.h"
#include "tests/commit/edit_fixture.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

// Puts a second session, opened as bert on the same agent, beside the fixture's own, so that a
// test can see what one session's edits mean for the other.
class EditHoldTest : public EditTest
{
protected:
    void SetUp() override
    {
        EditTest::SetUp();
        neighbour.emplace(*agent);
        ASSERT_EQ(Open(*neighbour, {.user = "bert"}), CFG_OK);
        ASSERT_EQ(Wait(ResultOf([this] { return neighbour->Begin(false); })), CFG_OK);
    }
    // The neighbour was built on the base fixture's agent, so it has to go before the base tears
    // down.
    void TearDown() override
    {
        neighbour.reset();
        EditTest::TearDown();
    }
    // An edit still unanswered once the platform is idle gives UINT32_MAX, so that a check against
    // a result code fails rather than reading a value that is not there.
    uint32_t NeighbourEdits(const std::string &line)
    {
        board::Task<board::Reply> task = neighbour->Edit(line);
        PLT_RunUntilIdle(5000);
        return task.Done() ? task.Value().result : UINT32_MAX;
    }
    static void Pass(uint32_t ms)
    {
        PLT_Advance(ms);
        PLT_RunUntilIdle(5000);
    }
    std::optional<board::Session> neighbour;
};

// Where edits lock the configuration, they must be committed in time.
TEST_F(EditHoldTest, LocksTheConfigurationForSomeMinutes)
{
    pstLocal->stPolicy.uiEditCfgLock = 1;
    ASSERT_EQ(Edit({"port a"}), 0u);
    board::Task<board::Reply> refused = neighbour->Edit("port b");
    // The neighbour gives up waiting well before the lock runs out, and has its error by now.
    Pass(CFG_WAIT_COMMIT_MS - 1000);
    EXPECT_TRUE(refused.Done() && refused.Value().result);
    ASSERT_EQ(Edit({"port c"}), 0u); // the time starts again
    Pass(CFG_WAIT_COMMIT_MS - 1000);
    EXPECT_EQ(Changes(), "port a\nport c\n");

    // Asked about a second before the lock runs out, this one is still waiting when the 2000 ms
    // below carry the clock past the end. The holder's edits are then dropped and the request goes
    // through.
    board::Task<board::Reply> waiting = neighbour->Edit("port b");
    PLT_RunUntilIdle(5000);
    EXPECT_FALSE(waiting.Done());
    Pass(2000);
    EXPECT_EQ(Changes(), "");
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
    EXPECT_TRUE(waiting.Done() && waiting.Value().result == 0);
    EXPECT_EQ(Wait(ResultOf([this] { return neighbour->Discard(); })), 0u);
    EXPECT_EQ(DEP_WaitCommitTimerGet(), nullptr);
}

class LockedSystems : public VirtualSystems
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.zip 10=1 27=1\n"; }
};

TEST_F(LockedSystems, EachHasATimeOfItsOwn)
{
    const auto isLocked = [this](uint32_t vs) {
        CFG_LOCK_CB *lock = nullptr;
        return CFG_WhoLockRDB(Local()->uiLrID, vs, Local(), &lock) || lock->usExclusiveNum;
    };
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Create(BLUE, "blue"), 0u);
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    User red(*this, false, {.vs = RED}), blue(*this, false, {.vs = BLUE});
    EXPECT_EQ(red.Edit("vlan 3 7"), 0u);
    // Red's time ends at one full wait and blue's at one and a half, so there is a stretch in
    // which only blue is locked.
    PLT_Advance(CFG_WAIT_COMMIT_MS / 2);
    EXPECT_EQ(blue.Edit("vlan 4 7"), 0u);
    EXPECT_TRUE(Run([&] { return !isLocked(RED); }, CFG_WAIT_COMMIT_MS / 2 + 1000));
    EXPECT_TRUE(isLocked(BLUE));
    EXPECT_TRUE(Run([&] { return !isLocked(BLUE); }, CFG_WAIT_COMMIT_MS / 2 + 1000));
}

TEST_F(EditHoldTest, EndsBeforeMemoryDoes)
{
    constexpr uint32_t SCENE = 103, MOST = 201;
    // The scene outlives the test unless it is put back. The checks below are EXPECT, so the last
    // line is reached even when one fails.
    DEP_SetStubTestScene(SCENE);
    std::vector<Line> lines;
    for (uint32_t i = 0; i < MOST; ++i)
        lines.emplace_back("port p" + std::to_string(i));
    EXPECT_EQ(Edit(lines), 0u);
    EXPECT_EQ(Edit({"port q"}), CFG_ERR_HIT_MAX_CONFIG);
    // The limit counts for each session alone: the neighbour still has room, and discarding gives
    // the first one room again.
    EXPECT_EQ(NeighbourEdits("port q"), 0u);
    EXPECT_EQ(Wait(ResultOf([this] { return session->Discard(); })), 0u);
    EXPECT_EQ(Edit({"port q"}), 0u);
    DEP_SetStubTestScene(0);
}

} // namespace

// A trial whose time is up, while something keeps the way back shut.
#include "query/test_run_abort.h"

#include <filesystem>
#include <optional>

#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/rollback/rollback_target.h"
#include "commit/trial/testrun.h"
#include "tests/fixture/board.h"
#include "tests/query/silent.h"

namespace
{

using testing::Contains;
using testing::HasSubstr;

// A user commits port1 with mtu 9100 as a trial of 60 seconds, and the tests hinder its way back
// by a slow or dead partner, a full disk or a lost checkpoint. Begin starts the trial and records
// the notices and the number of temporary sessions. IsTakenBackWithin then lets time pass while it
// looks for 9100 in the running configuration. ExpectOver ends most tests, whether or not the
// trial was taken back, by checking that others can edit again and that no temporary session was
// left behind.
constexpr uint32_t MINUTE_MS = 60000;

class ExpiredTrial : public BoardScenario
{
protected:
    ExpiredTrial() { models = board::ScriptedProduct(); }

    void Begin(User &owner, const std::string &token = "")
    {
        Agent().OnNotice([this](const board::Agent::Notice &notice) { heard.push_back(notice.code); });
        ASSERT_EQ(owner.Edit("port port1 mtu 9100"), 0u);
        ASSERT_EQ(owner.Commit({.kind = 3, .trialSeconds = 60, .persist = token}), 0u);
        Run([] { return false; }, 1000);
        // Taken a second after the commit, so that sessions it used briefly are not part of the
        // figure to compare with.
        sessions = Local()->SysTempSsnCounter;
    }
    bool IsTakenBackWithin(uint32_t ms)
    {
        // Time passes in steps of 10 seconds and stops at the first look without 9100, so a call
        // may return well before its limit.
        for (uint32_t passed = 0; passed < ms && Running().find("9100") != std::string::npos; passed += 10000)
            Run([] { return false; }, 10000);
        return Running().find("9100") == std::string::npos;
    }
    void ExpectOver()
    {
        User other(*this, true);
        EXPECT_EQ(other.Edit("port port2 mtu 1600"), 0u);
        EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
    }
    std::vector<uint32_t> heard;
    uint16_t sessions = 0;
};

TEST_F(ExpiredTrial, WaitsUntilAnApplicationHasItsData)
{
    User owner(*this);
    ASSERT_EQ(owner.Edit("fabric 1 delay 200"), 0u);
    ASSERT_EQ(Ask(owner.Session().Commit(), 5 * MINUTE_MS).result, 0u);
    Begin(owner, "token");
    // The fetch starts before the trial's minute is up and still runs when it ends. The way back
    // is announced then but has to wait for the data.
    auto objects = Host().App().FetchObjects();
    EXPECT_FALSE(IsTakenBackWithin(3 * MINUTE_MS));
    EXPECT_THAT(heard, Contains(CFG_INFO_TRIAL_ABORT_BEGUN));
    EXPECT_TRUE(IsTakenBackWithin(MINUTE_MS));
    EXPECT_EQ(Wait(std::move(objects)), 0u);
    ExpectOver();
}

// Nor for the objects that an ADM was about to tell when it died.
TEST_F(ExpiredTrial, WaitsNoLongerForAnApplicationThatHasDiedMeanwhile)
{
    User owner(*this);
    ASSERT_EQ(owner.Edit("fabric 1 delay 200"), 0u);
    ASSERT_EQ(Ask(owner.Session().Commit(), 5 * MINUTE_MS).result, 0u);
    for (const uint32_t partner : {PLT_TYPE_APPCFG, PLT_TYPE_ADM}) {
        SCOPED_TRACE(partner);
        Begin(owner);
        // The optional allows the fetch to be dropped before its partner restarts, as a dead
        // application waits for nothing.
        std::optional objects(Host().App().FetchObjects());
        Run([] { return false; }, 10000);
        if (partner == PLT_TYPE_APPCFG)
            objects.reset(); // it goes with the application
        Host().RestartPartner(partner);
        if (objects) {
            // If the ADM dies, the application lives on, and its fetch must end by itself within a
            // second.
            EXPECT_EQ(Wait(std::move(*objects), 1000), CFG_ERR_MSG_PROC_TIME_OUT);
        }
        EXPECT_TRUE(IsTakenBackWithin(5 * MINUTE_MS)); // the application gets its data first
        EXPECT_EQ(Wait(Host().App().CheckCode()), 0u);
        ExpectOver();
    }
}

TEST_F(ExpiredTrial, OutlastsAnApplicationThatNeverTakesItsData)
{
    User owner(*this);
    ASSERT_EQ(owner.Edit("ckpswitch 0 switch 1"), 0u);
    ASSERT_EQ(owner.Commit(), 0u);
    Begin(owner);
    Silent application(PLT_TYPE_APPCFG);
    auto objects = Host().App().FetchObjects();
    EXPECT_FALSE(IsTakenBackWithin(110 * MINUTE_MS));
    const size_t told = application.got.size();
    // The count was taken after 110 minutes without a way back, so a new message within the next
    // 15 shows that the board no longer waits for the silent application.
    EXPECT_TRUE(Run([&] { return application.got.size() > told; }, 15 * MINUTE_MS)) << "of the way back";
}

TEST_F(ExpiredTrial, IsTakenBackOnAFullDisk)
{
    for (const bool hasRoom : {true, false}) { // beside its checkpoint
        SCOPED_TRACE(hasRoom);
        heard.clear();
        User owner(*this);
        Begin(owner);
        PLT_SetDiskFree(0);
        if (!hasRoom) {
            ASSERT_EQ(CFG_DeleteCkpMngFile(0, "*.room"), 0u);
            // Deleting the files has freed space, so the disk is declared full once more.
            PLT_SetDiskFree(0);
        }
        // With the reserved room the way back succeeds even on a full disk. Without it the trial
        // stays until there is space again.
        EXPECT_EQ(IsTakenBackWithin(3 * MINUTE_MS), hasRoom);
        PLT_SetDiskFree(UINT32_MAX);
        EXPECT_TRUE(IsTakenBackWithin(MINUTE_MS / 2));
        EXPECT_EQ(std::ranges::count(heard, CFG_INFO_TRIAL_ABORT_BEGUN), 1);
        // The bool serves as the expected number: one failure is told without the room, none with
        // it. The start is told once in both cases, though the second one needs a further try.
        EXPECT_EQ(std::ranges::count(heard, CFG_INFO_TRIAL_ABORT_FAILED), !hasRoom);
        ExpectOver();
    }
}

TEST_F(ExpiredTrial, StaysWhenItsCheckpointIsLost)
{
    User owner(*this);
    Begin(owner);
    ASSERT_EQ(CFG_DeleteCkpMngFile(0, CFG_TESTRUN_CKP_FILE), 0u);
    // Without its checkpoint there is nothing to return to. The failure is told once, and the
    // trial's configuration stays.
    EXPECT_FALSE(IsTakenBackWithin(3 * MINUTE_MS));
    EXPECT_EQ(std::ranges::count(heard, CFG_INFO_TRIAL_ABORT_FAILED), 1);
    ExpectOver();
    const std::string running = Running();
    // The restart must not try the way back again or fall back to an older state, so the
    // configuration has to be the same afterwards.
    Restart();
    EXPECT_EQ(Running(), running);
}

} // namespace

// A trial whose time is up, while something keeps the way back shut.
#include "query/test_run_abort.h"

#include <filesystem>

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
        sessions = Local()->SysTempSsnCounter;
    }
    bool IsTakenBackWithin(uint32_t ms)
    {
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
    auto objects = Host().App().FetchObjects();
    EXPECT_FALSE(IsTakenBackWithin(3 * MINUTE_MS));
    EXPECT_THAT(heard, Contains(CFG_INFO_TRIAL_ABORT_BEGUN));
    EXPECT_TRUE(IsTakenBackWithin(MINUTE_MS));
    EXPECT_EQ(Wait(std::move(objects)), 0u);
    ExpectOver();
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
    EXPECT_TRUE(Run([&] { return application.got.size() > told; }, 15 * MINUTE_MS)) << "of the way back";
}

// Whether its checkpoint is lost; else no rollback can begin.
class NoWayBack : public ExpiredTrial, public testing::WithParamInterface<bool>
{
};

TEST_P(NoWayBack, ItsOwnerIsToldAndItsConfigurationStays)
{
    User owner(*this);
    Begin(owner);
    char path[CFG_PATH_LEN] = "";
    if (GetParam()) {
        for (const auto &file : std::filesystem::recursive_directory_iterator(folder))
            if (file.path().filename() == CFG_TESTRUN_CKP_FILE)
                std::filesystem::remove(file.path());
    } else {
        ASSERT_EQ(CFG_ClearCkpMngFile(CFG_ROLLBACK_RESULT_FILE, 0, Local()), 0u);
        ASSERT_EQ(CFG_GetTargetCkpMngFileFullPath(path, CFG_ROLLBACK_RESULT_FILE, 0), 0u);
        ASSERT_EQ(CMF_ProtectFile(path), 0u); // a rollback begins by emptying it
    }
    EXPECT_FALSE(IsTakenBackWithin(3 * MINUTE_MS));
    EXPECT_EQ(std::ranges::count(heard, CFG_INFO_TRIAL_ABORT_FAILED), GetParam() ? 1 : CFG_TESTRUN_MAX_ROLLBACK + 1);
    ExpectOver();
    const std::string running = Running();
    Restart();
    EXPECT_EQ(Running(), running);
}
INSTANTIATE_TEST_SUITE_P(ExpiredTrial, NoWayBack, testing::Bool());

} // namespace

// In-service upgrades, led by the boards' upgrade services. The test's board is the active one at first.
#include "ha/upgrade/upgrade.h"

#include <filesystem>

#include "board/partner/upgrade_service.h"
#include "frame/entry/component_machine.h"
#include "query/action.h"
#include "session/system_session.h"
#include "tests/fixture/pair.h"

namespace
{

using board::UpgradeOrder;
using testing::HasSubstr;

constexpr uint32_t MINUTE_MS = 60000;

class Upgrade : public BoardPair
{
protected:
    // One commit is in the startup file, and one is not.
    void SetUp() override
    {
        BoardPair::SetUp();
        User user(*this);
        ASSERT_EQ(Ask(user.Session().Save("kept.dat"), MINUTE_MS).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("kept.dat"), MINUTE_MS).result, 0u);
        ASSERT_EQ(Commit("port port1 mtu 1800"), 0u);
        ASSERT_EQ(Ask(user.Session().Save("kept.dat"), MINUTE_MS).result, 0u);
        ASSERT_EQ(user.End(), 0u);
        ASSERT_EQ(Commit("port port2 mtu 1900"), 0u);
    }
    uint32_t Commit(const std::string &line)
    {
        User user(*this);
        uint32_t result = user.Edit(line);
        if (!result)
            result = user.Commit();
        user.End();
        return result;
    }
    uint32_t Order(UpgradeOrder order) { return Ask(board::OrderUpgrade(Agent(), order), 10 * MINUTE_MS).result; }
    uint32_t Announce(uint32_t state, uint32_t subState = 0)
    {
        const CFG_ISSU_STATE_REC record{state, subState};
        return Ask(board::Session(Agent()).Act(CFG_ACTION_ISSU_STATE, board::BytesOf(record), 2)).result;
    }
    bool IsActive() const { return Local()->stBackupCb.HaRole == CFG_HA_ROLE_MASTER; }
    static void ExpectAll(std::initializer_list<const char *> later = {})
    {
        EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port port1 mtu 1800"), HasSubstr("port port2 mtu 1900")));
        for (const char *line : later)
            EXPECT_THAT(Running(), HasSubstr(line));
    }
    void ExpectOver()
    {
        EXPECT_EQ(Local()->uiIssuState, CFG_ISSU_NONE);
        EXPECT_FALSE(RPM_IsOnIssuStat());
        EXPECT_FALSE(std::filesystem::exists(Real(CFG_ISSU_DB_PATH)));
    }
};

class ConfirmedUpgrade : public Upgrade, public testing::WithParamInterface<bool>
{
};

TEST_P(ConfirmedUpgrade, LosesNothingOnEitherBoard)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START), 0u) << other.Shown();
    EXPECT_FALSE(IsActive());
    EXPECT_EQ(Local()->uiIssuState, CFG_ISSU_WAIT_CONFIRM);
    ExpectAll();
    EXPECT_EQ(Order(UpgradeOrder::START), CFG_ERR_SYSTEM_ON_ISSU);

    EXPECT_EQ(AskOther("upgrade confirm\nport port3 mtu 2000\ncommit"), "");
    ExpectOver();
    ExpectAll({"port port3 mtu 2000"});
    EXPECT_TRUE(Alike());

    configuration.uiRole = CFG_HA_ROLE_MASTER;
    GetParam() ? StartOtherAlone() : StartThisAlone();
    ExpectOver();
    ExpectAll({"port port3 mtu 2000"});
    EXPECT_TRUE(std::filesystem::exists(Real("data/sec_upgrade"))) << "the first start after an upgrade notes it";
}

INSTANTIATE_TEST_SUITE_P(WhoStartsAlone, ConfirmedUpgrade, testing::Bool());

TEST_F(Upgrade, TurnsBack)
{
    Fill();
    EXPECT_EQ(Order(UpgradeOrder::ABORT), CFG_ERR_OP_TYPE_INVALID);
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    ASSERT_EQ(Order(UpgradeOrder::ABORT), 0u);
    ASSERT_TRUE(IsActive());
    EXPECT_TRUE(HasStandby());
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    Pass(MINUTE_MS); // the take-over's own checkpoint has waited for the batch, and comes behind the commit's
    EXPECT_TRUE(Alike());
    StartThisAlone();
    ExpectAll({"port port3 mtu 2000"});
}

TEST_F(Upgrade, TurnsBackByItselfWhenTheStandbyDies)
{
    Fill();
    board::Asker::Question order = board::OrderUpgrade(Agent(), UpgradeOrder::START);
    board::Task<uint32_t> result = [](board::Asker::Question &question) -> board::Task<uint32_t> {
        board::Reply reply = co_await question;
        co_return reply.result;
    }(order);
    ASSERT_TRUE(Run([&] { return IsUpgrading(Local()); }, MINUTE_MS));
    EXPECT_EQ(Commit("port port3 mtu 2000"), CFG_ERR_SYSTEM_ON_ISSU);
    other.Stop(SIGKILL);
    EXPECT_NE(Wait(std::move(result), MINUTE_MS), 0u);
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    Restart();
    ExpectAll({"port port3 mtu 2000"});
}

// The board that was active before is the standby again when the new one dies.
TEST_F(Upgrade, GoesOnWhenTheUpgradedBoardDies)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    TakeOver();
    EXPECT_EQ(Local()->uiConfigID, 1u) << "the numbers begin anew";
    ASSERT_EQ(Order(UpgradeOrder::ABORT), 0u);
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    Restart();
    ExpectAll({"port port3 mtu 2000"});
}

TEST_F(Upgrade, ABoardThatIsAloneStartsFromTheUpgradesDatabase)
{
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    EXPECT_EQ(Commit("port port3 mtu 2000"), CFG_ERR_SYSTEM_ON_ISSU);
    Restart();
    EXPECT_TRUE(Run([] { return !RPM_IsOnIssuStat(); }, MINUTE_MS));
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    Restart();
    ExpectAll({"port port3 mtu 2000"});
}

TEST_F(Upgrade, AStandbyWithoutTheUpgradesDatabaseIsNotValid)
{
    ASSERT_EQ(Announce(CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_FIRST), 0u);
    other.Start(folder);
    EXPECT_FALSE(Run([&] { return HasStandby(); }, 3000));
    ASSERT_EQ(Announce(CFG_ISSU_NONE), 0u);
    EXPECT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
}

TEST_F(Upgrade, ByItsOptionTheStandbyKeepsWhatItHasStartedFrom)
{
    Fill();
    PLT_SysSet("rpm", "issu_option", "2");
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    EXPECT_THAT(AskOther("display current"), testing::AllOf(HasSubstr("mtu 1800"), HasSubstr("mtu 1900")));
}

TEST_F(Upgrade, ApplicationsAreServedByTheStandbyPlane)
{
    Fill();
    ASSERT_EQ(Announce(CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_SERVES), 0u);
    std::string path;
    EXPECT_EQ(Wait(Host().App().FetchFile(path), 5000), 0u);
    EXPECT_THAT(path, testing::StartsWith(other.Folder()));
    EXPECT_TRUE(std::filesystem::exists(path));
    EXPECT_EQ(Wait(Host().App().CheckCode(true)), 0u);

    // It dies with a request in its hands: nothing stays locked.
    other.Silence(true);
    board::Task<uint32_t> lost = Host().App().FetchFile(path);
    PLT_RunUntilIdle(5000);
    KillStandby();
    ASSERT_EQ(Announce(CFG_ISSU_NONE), 0u);
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
}

// With this policy a board that takes over in an upgrade lets the applications fetch their files first.
class DelayedUpgrade : public Upgrade, public testing::WithParamInterface<bool>
{
};

TEST_P(DelayedUpgrade, EndsItsStartWithTheUpgradeOrAfterItsTime)
{
    ASSERT_EQ(Commit("cfgpolicy 50 value 1"), 0u);
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    other.Stop(SIGKILL);
    ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU; }, MINUTE_MS));
    if (GetParam()) {
        Pass(4 * MINUTE_MS);
        EXPECT_FALSE(Host().IsReady());
        EXPECT_TRUE(Run([&] { return Host().IsReady(); }, 2 * MINUTE_MS));
    }
    ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    Restart();
    ExpectAll({"port port3 mtu 2000"});
}

INSTANTIATE_TEST_SUITE_P(TimePassesOrNot, DelayedUpgrade, testing::Bool());

TEST_F(Upgrade, AScriptRunsOnceAtTheTakeOverAndGivesItsSessionBack)
{
    Fill();
    SwitchOver();
    PLT_SysSet("sys", "script_class", "0x07F01F04");
    TakeOver();
    EXPECT_EQ(LOC_GetScriptClassID(), 0u);
    EXPECT_TRUE(CFG_IsSysResvSessionAllIdle(0, 0, Local()));
}

TEST_F(Upgrade, TheApplicationDatabaseTakesNoWritesWhileItIsLocked)
{
    constexpr uint32_t DATA_CHECK_VIEW = 0x0815B838;
    uint32_t database = CFG_DB_NONE;
    ASSERT_EQ(QEB_GetEnvValue(PLT_ENV_BASE_DB, &database), 0u);
    const auto write = [&] {
        return CMF_TPC_DeleteRec(CFG_DB_NONE, database, CMF_GetTabIdByClassId(DATA_CHECK_VIEW), nullptr, nullptr);
    };
    DEP_Appdb_SetISSULock(1);
    EXPECT_EQ(write(), PLT_DB_LOCKED);
    DEP_Appdb_SetISSULock(0);
    EXPECT_EQ(write(), 0u);
}

} // namespace

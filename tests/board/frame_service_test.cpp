// Small services of the frame: the save after a download, and the lock for one user name.
#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

#include "ha/upgrade/script_lock.h"
#include "tests/fixture/board.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// The kind of the script's lock, and whether a temporary session holds it.
class Download : public BoardScenario, public testing::WithParamInterface<std::tuple<int, bool>>
{
};

TEST_P(Download, IsSavedAndLeavesNoLockOrSession)
{
    constexpr uint32_t DOWNLOADED = 0x0815618B, NOTHING = 0;
    {
        User user(*this), script(*this);
        ASSERT_EQ(user.Edit("port port1 mtu 1234"), 0u);
        ASSERT_EQ(user.Commit(), 0u);
        const auto report = [&] {
            return Ask(script.Session().Act(DOWNLOADED, board::BytesOf(NOTHING), 1), 20000).result;
        };
        const uint16_t sessions = Local()->SysTempSsnCounter;
        const auto [type, temporary] = GetParam();
        const CFG_SCRIPT_LOCK_PARA lock{7, script.Id(), temporary, static_cast<uint8_t>(type), 0};
        ASSERT_EQ(Ask(script.Session().LockForScript(lock), 20000).result, 0u);
        ASSERT_EQ(report(), 0u);
        EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
        EXPECT_NE(report(), 0u) << "nobody holds the lock any more";
        EXPECT_EQ(script.Edit("port port1 mtu 4321"), 0u) << "the script's own session lives on";
        EXPECT_EQ(script.Discard(), 0u);
        EXPECT_EQ(user.Lock(), 0u);
    }
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 1234"));
}
INSTANTIATE_TEST_SUITE_P(, Download, testing::Combine(testing::Values(0, 1, 2), testing::Bool()));

class UserNameLock : public BoardScenario
{
protected:
    // In a session of its own.
    uint32_t SetAs(const std::string &name, const std::string &line, bool oneStage = false)
    {
        User user(*this, Host().Line(), oneStage, {.user = name});
        uint32_t result = user.Edit(line);
        if (!result && !oneStage)
            result = user.Commit();
        user.End();
        return result;
    }
};

TEST_F(UserNameLock, KeepsOthersOutOverARestartUntilItIsLifted)
{
    ASSERT_EQ(SetAs("bob", "userlock 0 locked 1 user bob"), 0u);
    const uint32_t refusal = SetAs("anna", "port port1 mtu 1111");
    EXPECT_NE(refusal, 0u);
    EXPECT_NE(SetAs("anna", "port port1 mtu 1111", true), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("mtu 1111")));
    EXPECT_EQ(SetAs("bob", "port port1 mtu 2222"), 0u);
    {
        User bob(*this, false, {.user = "bob"});
        ASSERT_EQ(Ask(bob.Session().Save("locked.dat"), 10000).result, 0u);
        ASSERT_EQ(Ask(bob.Session().SetStartup("locked.dat"), 10000).result, 0u);
    }
    Restart();
    EXPECT_EQ(SetAs("anna", "port port1 mtu 1111"), refusal);
    {
        constexpr uint32_t STATE = 0x08152144;
        constexpr size_t USER_NAME = 8;
        User anna(*this, false, {.user = "anna"});
        std::vector<std::string> records;
        ASSERT_EQ(Wait(anna.Session().Query(records, STATE, {board::Session::Equals(1, 0)})), 0u);
        ASSERT_EQ(records.size(), 1u);
        EXPECT_STREQ(records[0].substr(USER_NAME).c_str(), "bob");
    }
    ASSERT_EQ(SetAs("bob", "userlock 0 locked 0"), 0u);
    EXPECT_EQ(SetAs("anna", "port port1 mtu 1111"), 0u);
}

} // namespace

// A component beside this one has the configuration saved under a name of its choice.
#include <filesystem>

#include "file/save.h"
#include "session/startup_lock.h"
#include "tests/fixture/board.h"

namespace
{

TEST_F(BoardScenario, ComponentsHaveTheConfigurationSaved)
{
    constexpr uint32_t ENOUGH_MS = 60000;
    User user(*this);
    board::Session component(Agent());
    ASSERT_EQ(Wait(component.Open({})), 0u);
    auto save = [&](uint16_t block, const std::string &name) {
        board::Writer request(Agent().Id(), CFG_CFGI_SAVE, component.Id(), Agent().NextTransNo());
        request.Add(block, {reinterpret_cast<const uint8_t *>(name.c_str()), name.size() + 1});
        return Ask(Agent().Ask(request.Take()), ENOUGH_MS).result;
    };
    auto exists = [](const std::string &name) { return std::filesystem::exists(Real("home/" + name)); };

    EXPECT_EQ(save(CFG_SAVE_KIND_CONFIG, "machine.cfg"), 0u);
    EXPECT_TRUE(exists("machine.cfg"));
    EXPECT_EQ(save(31, "other.cfg"), CFG_ERR_COMPMSG_UNKNOWN);

    EXPECT_EQ(CFG_ExecStartupLock(Local()->uiLrID, 0, user.Id(), Local()), 0u);
    EXPECT_EQ(save(CFG_SAVE_KIND_CONFIG, "other.cfg"), CFG_INFO_STARTUP_LOCKED);
    EXPECT_EQ(CFG_UndoStartupLock(Local()->uiLrID, 0, user.Id(), Local()), 0u);
    EXPECT_FALSE(exists("other.cfg"));
    EXPECT_EQ(save(CFG_SAVE_KIND_CONFIG, "other.cfg"), 0u); // nothing is left of the refusals
}

} // namespace

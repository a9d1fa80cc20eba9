// Another node of the system that comes up gets the configuration file, after a while.
#include "file/startup/node_sync.h"

#include "frame/peer/os_node.h"
#include "platform/system/protected_file.h"
#include "tests/fixture/board.h"
#include "tests/fixture/server.h"

namespace
{

constexpr uint32_t WAIT_MS = 180000;

class Nodes : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Save("mine.cfg"), WAIT_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.cfg"), WAIT_MS).result, 0u);
    }
};

class TwoNodes : public Nodes
{
protected:
    TwoNodes() { configuration = {.uiBoard = 1, .bManualClock = true}; }
    OtherBoard other;
};

TEST_F(TwoNodes, ANodeGetsTheStartupFile)
{
    other.Start(folder);
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }, WAIT_MS));
    std::string longer = ContentOf(Real("home/mine.cfg")); // than a message
    while (longer.size() < 100000)
        longer.insert(0, "!" + std::to_string(longer.size()) + "\r\n");
    ASSERT_EQ(PLT_WriteOver(longer, "home/mine.cfg"), 0u);
    const std::string theirs = other.Folder() + Real("home/mine.cfg").substr(folder.size());
    CFG_LocationUpEvtProc(2, Local());
    ASSERT_NE(CFG_OsNodeGet(2, Local()), nullptr);
    EXPECT_TRUE(Run([&] { return ContentOf(theirs) == longer; }, WAIT_MS + 1000));
    EXPECT_EQ(CFG_OsNodeGet(2, Local())->pstTimer, nullptr) << "it is not tried again";
}

TEST_F(Nodes, ANodeIsTriedAgainAFewTimes)
{
    CFG_LocationUpEvtProc(1, Local()); // this board
    EXPECT_EQ(CFG_OsNodeGet(1, Local())->pstTimer, nullptr);
    CFG_LocationUpEvtProc(2, Local());
    CFG_OS_NODE *node = CFG_OsNodeGet(2, Local());
    ASSERT_NE(node, nullptr);
    auto failed = [&](uint32_t times) { return [=] { return node->uiFailNum >= times; }; };
    EXPECT_FALSE(Run(failed(1), WAIT_MS - 1000));
    CFG_LocationUpEvtProc(2, Local()); // the wait begins again
    EXPECT_FALSE(Run(failed(1), WAIT_MS - 1000));
    EXPECT_TRUE(Run(failed(1), 2000)); // it has gone again
    EXPECT_TRUE(Run(failed(20), 20 * WAIT_MS));
    EXPECT_TRUE(Run([&] { return !node->pstTimer; }, 2 * WAIT_MS));
    EXPECT_FALSE(Run([&] { return node->pstTimer; }, 2 * WAIT_MS)); // given up
}

} // namespace

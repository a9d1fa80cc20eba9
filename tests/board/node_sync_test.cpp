// Another node of the system that comes up gets the configuration file, after a while.
#include "file/node_sync.h"

#include "frame/os_node.h"
#include "tests/fixture/board.h"

namespace
{

constexpr uint32_t WAIT_MS = 180000;

TEST_F(BoardScenario, ANodeIsTriedAgainAFewTimes)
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
    EXPECT_TRUE(Run(failed(1), 2000)); // nobody on this board sends files to nodes
    EXPECT_TRUE(Run(failed(20), 20 * WAIT_MS));
    EXPECT_TRUE(Run([&] { return !node->pstTimer; }, 2 * WAIT_MS));
    EXPECT_FALSE(Run([&] { return node->pstTimer; }, 2 * WAIT_MS)); // given up
}

} // namespace

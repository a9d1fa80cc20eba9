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
    EXPECT_FALSE(Run([&] { return !node->pstTimer; }, WAIT_MS - 1000));
    CFG_LocationUpEvtProc(2, Local()); // the wait begins again
    EXPECT_FALSE(Run([&] { return !node->pstTimer; }, WAIT_MS - 1000));
    EXPECT_TRUE(Run([&] { return !node->pstTimer; }, 2000));
    // Nobody on this board sends files to nodes.
    EXPECT_TRUE(Run([&] { return node->uiFailNum == 20; }, 25 * (WAIT_MS + 900000)));
    EXPECT_TRUE(Run([&] { return !node->pstTimer; }, 2 * WAIT_MS));
    EXPECT_FALSE(Run([&] { return node->pstTimer; }, 900000 + WAIT_MS));
}

} // namespace

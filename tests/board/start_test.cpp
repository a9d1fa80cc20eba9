#include "tests/fixture/board.h"

namespace
{

TEST_F(BoardScenario, ANewBoardStartsWithTheModelsDefaults)
{
    EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 9000\n");
}

} // namespace

#include "../fixture/board.h"

using testing::HasSubstr;

namespace
{

TEST_F(BoardScenario, ACommitChangesTheRunningConfiguration)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100 descr uplink"), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("9100")));
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100 descr uplink"));
}

} // namespace

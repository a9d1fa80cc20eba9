// All virtual systems share one chain of configuration points.
#include "tests/fixture/virtual_systems.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace
{

TEST_F(VirtualSystems, WhatOneSystemDoesCostsNoCommitOfAnother)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    ASSERT_EQ(Configure(0, {"port before"}), 0u);
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.cfg"), 0u);
    User red(*this, false, {.vs = RED});
    ASSERT_EQ(red.Edit("vlan 3 9"), 0u);
    ASSERT_EQ(red.Commit({.kind = 3, .trialSeconds = 60}), 0u);
    ASSERT_EQ(Configure(BLUE, {"vlan 4 9"}), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_THAT(Running(), AllOf(HasSubstr("port before"), HasSubstr("vlan 4 9"), Not(HasSubstr("vlan 3 9"))));
}

} // namespace

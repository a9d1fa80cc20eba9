// The product with virtual systems, on one board.
#include "board/configuration_file.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

std::string Text(const std::string &path)
{
    std::string text;
    EXPECT_EQ(board::ReadTextFile(path, text), 0u) << path;
    return text;
}

TEST_F(VirtualSystems, ComplexCommandsAndTemporaryTablesAreCommitted)
{
    EXPECT_EQ(Configure(0, {"trunk t count 2", "lease 1 seconds 5", "account 0 ann password hush"}), 0u);
    EXPECT_THAT(Running(), AllOf(HasSubstr("port t-2"), HasSubstr("password hush"), Not(HasSubstr("lease"))));
    EXPECT_THAT(Host().App().Told(), testing::Contains("create lease 1 5"));
}

TEST_F(VirtualSystems, EachHasItsOwnTextFileAndNotices)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Create(BLUE, "blue"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 10"}), 0u);
    ASSERT_EQ(Configure(BLUE, {"vlan 4 20"}), 0u);
    EXPECT_THAT(Host().App().Told(), testing::Contains(testing::StartsWith("create vlan 4 20")));
    EXPECT_NE(Configure(RED, {"vlan 3 10 speed 999999"}), 0u); // which the application refuses
    EXPECT_EQ(User(*this, false, {.vs = RED}).Display(), "vlan 3 10\r\n");
    EXPECT_THAT(User(*this).Display(), AllOf(HasSubstr("vscontainer 4"), Not(HasSubstr("vlan"))));
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.cfg"), 0u);
    EXPECT_THAT(Text("home/VS_blue/blue.cfg"),
                AllOf(HasSubstr("vlan 4 20"), Not(HasSubstr("vlan 3")), Not(HasSubstr("port"))));
}

} // namespace

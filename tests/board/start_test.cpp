#include <fstream>

#include "restore/chain.h"
#include "restore/default_configuration.h"
#include "tests/fixture/board.h"

namespace
{

TEST_F(BoardScenario, ANewBoardStartsWithTheModelsDefaults)
{
    EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 9000\n");
    EXPECT_EQ(Local()->CurrStartupPolicy, CFG_STARTUP_NORMAL_DB);
}

// A default configuration is text: the command line replays it before the partners get their data.
TEST_F(BoardScenario, TheDefaultConfigurationIsReplayedAtTheStart)
{
    char path[256] = "";
    ASSERT_EQ(CFG_GetDefaultCfgFileFullPathName(path, "default.cfg", Local()), 0u);
    std::ofstream(path) << "#\nport port1 mtu 4000\nport port2 mtu 2000\n#\nreturn\n";
    Restart();
    EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 4000\nport port2 mtu 2000\n");
    EXPECT_EQ(Local()->CurrStartupPolicy, CFG_STARTUP_NORMAL_BUILDRUN);
}

} // namespace

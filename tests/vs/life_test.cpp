// A virtual system on a whole board: it is configured, starts with the board, and is reset.
#include <filesystem>
#include <fstream>

#include "frame/domain.h"
#include "tests/fixture/board.h"
#include "vs/config_restore.h"

namespace
{

// Takes a virtual system through its life on a simulated board: CreateVs configures number 3,
// saves the board's configuration and chooses it for the next start. The test then gives the
// system a startup file of its own and restarts, so the board's file has to bring the system back
// before its own file can be replayed.
class VsScenario : public BoardScenario
{
protected:
    uint32_t State() { return DEP_VsStateGet(Local()->uiLrID, 3); }
    void CreateVs()
    {
        User user(*this);
        ASSERT_EQ(user.Edit("vscontainer 3 mode 1 name red state 1"), 0u);
        ASSERT_EQ(user.Edit("vssystem 3 name red"), 0u);
        ASSERT_EQ(user.Edit("vsmirror 3 name red state 1"), 0u);
        ASSERT_EQ(user.Commit(), 0u);
        ASSERT_EQ(Ask(user.Session().Save("board.dat"), 60000).result, 0u);
        ASSERT_EQ(user.End(), 0u);
        ASSERT_EQ(CFG_SetNextStartupFile(Local()->uiLrID, 0, "board.dat", Local()), 0u);
    }
};

TEST_F(VsScenario, ItsStartupFileIsReplayedWhenTheBoardStarts)
{
    CreateVs();
    EXPECT_EQ(State(), CFG_VS_STATE_NORMAL);
    EXPECT_TRUE(std::filesystem::is_directory(Real("home/VS_red")));
    // This line was never committed and is not in board.dat, so it can run after the restart only
    // if start.cfg was replayed.
    std::ofstream(Real("home/VS_red/start.cfg")) << "port port3 mtu 3000\n";
    ASSERT_EQ(CFG_SetNextStartupFile(Local()->uiLrID, 3, "start.cfg", Local()), 0u);
    Restart();
    EXPECT_TRUE(Run([&] { return State() == CFG_VS_STATE_NORMAL; }, 60000));
    EXPECT_THAT(Running(), testing::HasSubstr("port port3 mtu 3000"));
}

} // namespace

#include <filesystem>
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

// The product names the startup file, and wants a database there as soon as a text has been replayed.
class FirstDatabase : public BoardScenario
{
    std::string MoreModel() const override { return "row extpolicy 14=2 19=1"; }
};

TEST_F(FirstDatabase, IsSavedAfterTheDefaultTextAndServesTheNextStart)
{
    constexpr uint32_t NEXT_STARTUP_FILE = 0x80000006;
    char text[256] = "", temporary[64] = "";
    ASSERT_EQ(CFG_GetDefaultCfgFileFullPathName(text, "default.cfg", Local()), 0u);
    std::ofstream(text) << "port port1 mtu 4000\n";
    ASSERT_EQ(QEB_SetInfoToPdt(NEXT_STARTUP_FILE, Real("home/first.dat").c_str()), 0u);
    Restart();
    EXPECT_TRUE(Run([] { return KEL_VFS_IsFileExist("home/first.dat"); }, 60000));
    CMF_GetTmpDirByBoard(temporary, sizeof temporary);
    for (const auto &entry : std::filesystem::directory_iterator(Real(temporary)))
        EXPECT_FALSE(entry.path().filename().string().starts_with('T')) << entry.path();
    std::filesystem::remove(text);
    Restart();
    EXPECT_THAT(Running(), testing::HasSubstr("port port1 mtu 4000"));
}

// A connection that stands is not reported again when the component asks for it.
TEST_F(BoardScenario, PartnersMayConnectBeforeTheOrderToStart)
{
    const uint32_t ecm = Local()->stHa.astEcmSlot[0].uiCid, dbms = Local()->uiDbmsCid;
    const uint32_t adm = Local()->stHa.stAdm.auiCid[0], line = Local()->CliPid;
    SwitchOff();
    for (const auto &early : {std::vector{dbms, adm}, {ecm}, {ecm, dbms, adm}, {line, adm, dbms, ecm}}) {
        board::Host host(folder, configuration);
        for (uint32_t partner : early)
            PLT_PeerConnect(partner, PLT_CFG_PID);
        PLT_RunUntilIdle(5000);
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        EXPECT_TRUE(Run([&] { return host.IsReady(); }, 60000))
            << early.size() << " early: state " << g_pstCfgThis->CompState;
    }
    Start();
}

} // namespace

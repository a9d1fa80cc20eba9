/*
 * Drives a whole board through its start and checks what it then runs, logs and tells its
 * partners. The first tests let the fixture start the board and compare the running configuration
 * and the chosen startup policy. The later ones switch the fixture's board off, build a
 * board::Host by hand on the same folder, and give the order PLT_HA_START_WORK themselves, so that
 * partners can be late, early or failing. Such a host lives in an inner scope and is gone before
 * Start() brings the fixture's board back.
 */
#include <filesystem>
#include <fstream>

#include "board/partner/partners.h"
#include "restore/source/chain.h"
#include "restore/source/default_configuration.h"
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
    // The text changes port1 from the model's 9000 to 4000 and adds port2, while port0 is not
    // mentioned and keeps its 1500. So the result shows that the text is laid over the defaults
    // and does not replace them.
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
    // Saving must leave no temporary entry behind whose name begins with T.
    for (const auto &entry : std::filesystem::directory_iterator(Real(temporary)))
        EXPECT_FALSE(entry.path().filename().string().starts_with('T')) << entry.path();
    // With the text gone, mtu 4000 after the second start can come only from the saved database.
    std::filesystem::remove(text);
    Restart();
    EXPECT_THAT(Running(), testing::HasSubstr("port port1 mtu 4000"));
}

TEST_F(BoardScenario, TheStartWaitsForEachOfTwoAdms)
{
    constexpr uint32_t SECOND = 7;
    SwitchOff();
    {
        board::Host host(folder, configuration);
        PLT_SetLoad(10, 10, 4, 1000, 100000); // no more of them are used than there are cores
        PLT_Deploy(PLT_TYPE_ADM, 1, SECOND, 0);
        PLT_RunUntilIdle(5000);
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        // One ADM is still missing here, so ten seconds must pass without the host getting ready;
        // MakeAdm then supplies it.
        EXPECT_FALSE(Run([&] { return host.IsReady(); }, 10000));
        const auto second = board::MakeAdm(SECOND);
        ASSERT_TRUE(Run([&] { return host.IsReady(); }, 120000)) << g_pstCfgThis->CompState;
        const PARALLEL_SELECTER &adms = g_pstCfgThis->stHa.stAdm;
        EXPECT_THAT(std::vector(adms.auiCid, adms.auiCid + adms.uiCount),
                    testing::ElementsAre(CFG_GetParallelLeaderByCompType(PLT_TYPE_ADM), second->Id()));

        board::Session session(host.Line());
        ASSERT_EQ(Wait(session.Open({.channel = 7})) | Ask(session.Begin()).result, 0u);
        for (const std::string line : {"port port1 mtu 2001", "port port1 mtu 2002"}) { // they may take turns
            EXPECT_EQ(Wait(session.Edit(line)).result, 0u);
            EXPECT_EQ(Ask(session.Commit(), 60000).result, 0u);
        }
        // Whichever ADM handled which commit, the application must have heard of the later value
        // last.
        EXPECT_THAT(host.App().Told().back(), testing::HasSubstr("port1 2002"));
    }
    Start();
}

// Nothing is tried again, so the framework must hear of it.
TEST_F(BoardScenario, APartnerThatCannotBeReachedStopsTheStartAloud)
{
    const struct {
        PLT_FAIL what;
        uint32_t nth;
        const char *report;
    } CASES[] = {
        {PLT_FAIL_SUBSCRIBE, 1, "SUBSCRIBE_FAIL(APP:DBMS"},
        {PLT_FAIL_SUBSCRIBE, 2, "CFG_SUBSCRIBE_FAI  CompPid"},
        {PLT_FAIL_CONNECT, 2, "CFG connect partner comps failed"},
    };
    SwitchOff();
    for (const auto &one : CASES) {
        board::Host host(folder, configuration);
        PLT_RunUntilIdle(5000);
        // Counted before the failure is armed, so that a report left in the log by something
        // earlier cannot satisfy the check.
        const uint32_t before = PLT_LogCount(0, 0, one.report);
        // Armed when the host is idle and just before the order to start, so nth counts the calls
        // of the start itself. The first and the second failing subscription are reported with
        // different texts.
        PLT_FailNext(one.what, one.nth);
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        EXPECT_FALSE(Run([&] { return host.IsReady(); }, 10000)) << one.report;
        EXPECT_GT(PLT_LogCount(0, 0, one.report), before) << one.report;
    }
    Start();
}

// A connection that stands is not reported again when the component asks for it.
TEST_F(BoardScenario, PartnersMayConnectBeforeTheOrderToStart)
{
    // The numbers are read while the fixture's board still runs, because Local() belongs to it.
    const uint32_t ecm = Local()->stHa.astEcmSlot[0].uiCid, dbms = Local()->uiDbmsCid;
    const uint32_t adm = Local()->stHa.stAdm.auiCid[0], line = Local()->CliPid;
    SwitchOff();
    // One, two, three and four early partners, the last set in reverse order: the start must
    // depend neither on who came first nor on how many did.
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

// How a start goes on when partners answer late, badly or not at all.
#include <filesystem>
#include <fstream>

#include "board/host/host.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/construct.h"
#include "frame/entry/destruct.h"
#include "frame/entry/dispatch.h"
#include "frame/state/local_data.h"
#include "ha/partner_connection.h"
#include "restore/replay/auto_execution.h"
#include "restore/replay/buildrun.h"
#include "restore/replay/second_restore.h"
#include "restore/source/default_configuration.h"
#include "session/session.h"
#include "tests/fixture/partner.h"
#include <gtest/gtest.h>

namespace
{

constexpr uint32_t REFUSED = 0x00801234;

// Runs the component on a board in a temporary folder, among partners that answer only when a test
// tells them to. So the start can be held at each wait, and a test checks the state, answers or
// lets time pass, and checks the state again. StartReplay() takes the longer way, on which the
// command line has to connect and replay a text first.
class StartTest : public testing::Test
{
protected:
    // With a default configuration the command line has to replay it.
    void Start(bool bText = false)
    {
        // mkdtemp writes the final name over the six X, so this has to be an array and not a
        // pointer to a literal.
        char szFolder[] = "/dev/shm/qbXXXXXX";
        // A failed ASSERT leaves only this function; the test that called it goes on.
        ASSERT_NE(mkdtemp(szFolder), nullptr);
        folder = szFolder;
        setenv("PLT_BOARD", szFolder, 1);
        ASSERT_EQ(board::MakeBoard(folder), CFG_OK);
        // With the clock in the hands of the test, PLT_Advance makes half an hour pass without
        // waiting for it.
        PLT_CFG stCfg = {.uiBoard = 1, .bManualClock = true};
        ASSERT_EQ(PLT_Start(&stCfg), 0);
        char szPath[256] = "";
        ASSERT_EQ(CFG_GetDefaultCfgFileFullPathName(szPath, "default.cfg", nullptr), CFG_OK);
        // The stream is a temporary, so the file is written and closed at the end of this
        // statement, before the component is hosted.
        if (bText)
            std::ofstream(szPath) << "port port1 mtu 4000\n";
        // The partners are in place before the component is hosted, because its start turns to
        // them at once.
        ecm.emplace(PLT_TYPE_ECM);
        dbms.emplace(PLT_TYPE_DBMS);
        adm.emplace(PLT_TYPE_ADM);
        cli.emplace(PLT_TYPE_CLI);
        PLT_OpenAppDatabase();
        PLT_COMP stComp = {PLT_CFG_PID, PLT_MakeCid(PLT_TYPE_CFG, 1, 1), CFG_CompConstruct, CFG_CompMsgProc,
                           CFG_CompDestruct};
        ASSERT_EQ(PLT_HostComp(&stComp), CFG_OK);
        PLT_RunUntilIdle(5000);
    }
    void TearDown() override
    {
        // The platform stops before the partners are destroyed, and the folder goes last.
        PLT_Stop();
        ecm.reset();
        dbms.reset();
        adm.reset();
        cli.reset();
        std::filesystem::remove_all(folder);
    }

    static uint32_t State() { return g_pstCfgThis->CompState; }
    static uint32_t Failures(const char *szText) { return PLT_LogCount(0, 0, szText); }
    static uint32_t TemporarySessions()
    {
        uint32_t uiNum = 0;
        // Sessions reserved for the system are there anyway and would blur the count.
        for (const CFG_SESSION_CB &stSession : Sessions())
            uiNum += !CFG_IsSysResvSession(&stSession);
        return uiNum;
    }
    // Any share of the lock of logical system 0 counts, whoever holds it.
    static bool IsLocked() { return CFG_GetLrCtrlCB(g_pstCfgThis->uiLrID, 0, g_pstCfgThis)->stCfgLock.usShareNum != 0; }

    // The command line, or somebody else, tells of a replay.
    static void Report(TestAgent &agent, uint16_t usType, const CFG_BUILDRUN_REPORT &stReport)
    {
        // The block is its head, with type and length, and right behind it the report; the length
        // does not include the head.
        std::vector<uint8_t> block(sizeof(CFG_CFGI_BLOCK) + sizeof(stReport));
        const CFG_CFGI_BLOCK stBlock{usType, sizeof(stReport)};
        memcpy(block.data(), &stBlock, sizeof(stBlock));
        memcpy(&block[sizeof(stBlock)], &stReport, sizeof(stReport));
        agent.Send(agent.Make(CFG_CFGI_BUILDRUN_RESTORE, 0, CFG_MSGTRANS_TYPE_ORG_REQ, block, 1));
        PLT_RunUntilIdle(5000);
    }
    // Answers the last request to replay.
    void AnswerReplay(uint32_t uiResult)
    {
        // Type and length take two bytes each, low byte first. The length 8 covers the result,
        // copied to offset 4, and four bytes that stay 0, so the block has 12 bytes.
        std::vector<uint8_t> block = {CFG_BLOCK_BUILDRUN_DOMAIN, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        memcpy(&block[4], &uiResult, sizeof(uiResult));
        DMS_MSG *pstRsp = cli->Make(CFG_CFGI_BUILDRUN_RESTORE, 0, CFG_MSGTRANS_TYPE_TER_RSP, block, 1);
        // The answer bears the transaction number of the request. The newest message at the
        // command line must therefore still be that request when this is called.
        pstRsp->uiTransNoBe = cli->answers.back().Head().uiTransNo;
        cli->Send(pstRsp);
        PLT_RunUntilIdle(5000);
    }
    // The start, up to the request to replay the text.
    void StartReplay()
    {
        Start(true);
        ASSERT_EQ(State(), CFG_COMP_STATE_CONNECT_WAIT) << "the command line is not there yet";
        // The text can only be replayed by the command line, so the start waits for this
        // connection. The script comes next, and the replay after it.
        PLT_PeerConnect(cli->id, PLT_CFG_PID);
        PLT_RunUntilIdle(5000);
        ASSERT_EQ(State(), CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT);
        ecm->Answer(CFG_OK);
        ASSERT_EQ(State(), CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT);
        ASSERT_EQ(cli->answers.back().Head().ucMsgType, CFG_CFGI_BUILDRUN_RESTORE);
    }

    // Optional, because they are made only after PLT_Start and must be gone before the folder is
    // removed.
    std::optional<TestPartner> ecm, dbms, adm;
    std::optional<TestAgent> cli;
    std::string folder;
};

TEST_F(StartTest, PartnersAreAskedOneAfterAnother)
{
    Start();
    // Without a text there is no replay, and the start goes straight to the script.
    ASSERT_EQ(State(), CFG_COMP_STATE_AUTOEXEC_WAIT);
    ASSERT_EQ(ecm->Asked(CFG_CFGI_AUTO_EXEC), 1u);
    ecm->Answer(REFUSED); // a failed script stops nothing
    ASSERT_EQ(State(), CFG_COMP_STATE_ADM_DATA_READY_WAIT);
    // The lock is held from here until both partners have taken the data.
    EXPECT_TRUE(IsLocked());

    ASSERT_EQ(adm->Asked(CFG_CFGI_DATA_READY), 1u);
    adm->Answer(REFUSED);
    // Unlike the script, a partner that refuses does hold the start up. The refusal is logged, and
    // a later CFG_OK is still accepted.
    EXPECT_EQ(State(), CFG_COMP_STATE_ADM_DATA_READY_WAIT);
    EXPECT_EQ(Failures("first hello timeout"), 1u);
    adm->Answer(CFG_OK);
    ASSERT_EQ(State(), CFG_COMP_STATE_DBMS_DATA_READY_WAIT);

    EXPECT_EQ(dbms->Asked(CFG_CFGI_DATA_READY), 1u);
    PLT_Advance(60000);
    EXPECT_EQ(dbms->Asked(CFG_CFGI_DATA_READY), 2u) << "silence is asked again";
    dbms->Answer(CFG_OK);
    ASSERT_EQ(State(), CFG_COMP_STATE_DATA_READY);
    EXPECT_FALSE(IsLocked());
    EXPECT_EQ(TemporarySessions(), 0u);

    // The first build-run begins 30 seconds after the data are ready, and one more script follows
    // it.
    PLT_Advance(30000);
    ASSERT_EQ(State(), CFG_COMP_STATE_FIRST_BUILDRUN_WAIT);
    dbms->Answer(CFG_OK);
    ASSERT_EQ(State(), CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT);
    ecm->Answer(CFG_OK);
    EXPECT_EQ(State(), CFG_COMP_STATE_DATA_READY);
    EXPECT_EQ(g_pstCfgThis->DbmsState, CFG_PARTNER_DATA_READY);
    EXPECT_FALSE(IsLocked());
    EXPECT_EQ(TemporarySessions(), 1u); // that of the record of changes
}

TEST_F(StartTest, APartnerThatIsConnectedBeforeTheLastIsUpHoldsNothingUp)
{
    Start();
    CFG_LOCAL_DATA *pstLocal = g_pstCfgThis;
    // The state is set by hand: the DBMS has connected while the subscription of the ADM is still
    // open. No further notice of the DBMS will come, so that of the ADM alone has to move the
    // start on.
    pstLocal->CompState = CFG_COMP_STATE_SUBSCRIBE_WAIT;
    pstLocal->DbmsState = CFG_PARTNER_CONNECTED;
    pstLocal->AdmState = 0;
    HAF_PARTNER_INFO stInfo{};
    stInfo.hSlaveId = CFG_GetParallelLeaderByCompType(CFG_COMP_TYPE_ADM);
    EXPECT_EQ(CFG_RunCompFsm(State(), CFG_COMP_EVENT_ADM_SUBSCRIBE_NOTIFY, &stInfo, pstLocal), CFG_OK);
    EXPECT_EQ(State(), CFG_COMP_STATE_CONNECT_WAIT);
}

TEST_F(StartTest, ASilentScriptIsReportedAfterHalfAnHour)
{
    Start();
    PLT_Advance(1799000);
    EXPECT_EQ(Failures("AUTOEXE_TIMEOUT"), 0u);
    // 1799 seconds were one short of the half hour, and these two pass it. The report does not end
    // the wait.
    PLT_Advance(2000);
    EXPECT_GE(Failures("AUTOEXE_TIMEOUT"), 1u);
    EXPECT_EQ(State(), CFG_COMP_STATE_AUTOEXEC_WAIT);
}

TEST_F(StartTest, OnlyTheCommandLineEndsAReplay)
{
    StartReplay();
    TestAgent stranger;
    // The very block that ends the replay when the command line sends it has no effect from
    // another sender.
    Report(stranger, CFG_BLOCK_BUILDRUN_END, {});
    EXPECT_EQ(State(), CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT);
    AnswerReplay(CFG_OK);
    Report(*cli, CFG_BLOCK_BUILDRUN_END, {});
    EXPECT_EQ(State(), CFG_COMP_STATE_AUTOEXEC_WAIT);
    EXPECT_EQ(cli->answers.back().Result(), CFG_OK);
}

TEST_F(StartTest, ACommandLineThatCannotReplayIsReported)
{
    StartReplay();
    AnswerReplay(REFUSED);
    // A refusal is logged with the words of a timeout, and the start keeps waiting.
    EXPECT_GE(Failures("buildrun restore timeout"), 1u);
    EXPECT_EQ(State(), CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT);
}

TEST_F(StartTest, ASilentCommandLineIsReportedAfterFiveMinutes)
{
    StartReplay();
    PLT_Advance(299000);
    EXPECT_EQ(Failures("BUILDRUN_RESTORE_TIMEOUT"), 0u);
    // From 299 to 301 seconds, across the limit of 300.
    PLT_Advance(2000);
    EXPECT_GE(Failures("BUILDRUN_RESTORE_TIMEOUT"), 1u);
}

// Some commands work only once everything runs: the command line asks for a second pass.
TEST_F(StartTest, TheTextIsReplayedASecondTimeOnRequest)
{
    StartReplay();
    AnswerReplay(CFG_OK);
    Report(*cli, CFG_BLOCK_BUILDRUN_END, {.uiNeed2nd = CFG_2ND_RESTORE});
    // Script, ADM and DBMS are answered in the order in which the start asks them; an answer given
    // early would find no request.
    ecm->Answer(CFG_OK);
    adm->Answer(CFG_OK);
    dbms->Answer(CFG_OK);
    ASSERT_EQ(State(), CFG_COMP_STATE_DATA_READY);
    PLT_Advance(30000);
    // In a start without a second pass these 30 seconds lead to the first build-run.
    EXPECT_EQ(State(), CFG_COMP_STATE_DATA_READY) << "no first build-run before the second pass";

    // The event is given directly, so the second pass begins here and not at a time of its own.
    CFG_RunCompFsm(State(), CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_BEGIN, nullptr, g_pstCfgThis);
    PLT_RunUntilIdle(5000);
    ASSERT_EQ(State(), CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT);
    // The first block follows the message head of 40 bytes and begins with its type, which tells
    // the second pass from the first.
    EXPECT_EQ(cli->answers.back().At<uint16_t>(40), CFG_BLOCK_BUILDRUN_2ND);
    AnswerReplay(CFG_OK);
    Report(*cli, CFG_BLOCK_BUILDRUN_END_2ND, {});
    ASSERT_EQ(State(), CFG_COMP_STATE_2ND_AUTOEXEC_WAIT);
    ecm->Answer(CFG_OK);
    EXPECT_EQ(State(), CFG_COMP_STATE_DATA_READY);
    PLT_Advance(30000);
    // Only now, with the second pass and its script done, do the 30 seconds bring the first
    // build-run.
    EXPECT_EQ(State(), CFG_COMP_STATE_FIRST_BUILDRUN_WAIT);
}

} // namespace

// The component comes up in its three stages on a board's first start, and nothing of it is left
// when it ends or when a stage fails.
#include "frame/entry/construct.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <filesystem>
#include <fstream>

#include "frame/entry/component_machine.h"
#include "frame/entry/destruct.h"
#include "frame/entry/dispatch.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "platform/database/cfgdb/board_data.h"
#include "tests/fixture/paths.h"

namespace
{

// Brings the component up and down on a board folder in shared memory, then checks the result, the
// global g_pstCfgThis and the number of databases still open. SetUp makes the folder, names it in
// PLT_BOARD and starts the component once; tests call Construct again, which stops whatever runs
// before starting anew. What lies on the board therefore lasts from one Construct to the next,
// while the running component does not. TearDown stops the platform before removing the folder
// under it.
constexpr uint32_t CID = 0x80CB0101;
constexpr PLT_COMP COMPONENT = {PLT_CFG_PID, CID, CFG_CompConstruct, CFG_CompMsgProc, CFG_CompDestruct};

class ConstructTest : public testing::Test
{
protected:
    void SetUp() override
    {
        // mkdtemp writes the chosen name over the six X, so this must be a writable array and not
        // a pointer to a literal.
        char szFolder[] = "/dev/shm/qbXXXXXX";
        ASSERT_NE(mkdtemp(szFolder), nullptr);
        folder = szFolder;
        setenv("PLT_BOARD", szFolder, 1);
        MakeBoard(SourcePath("platform/database/cfgdb/sample.model"));
        Construct();
    }
    void TearDown() override
    {
        PLT_Stop();
        std::filesystem::remove_all(folder);
    }
    void MakeBoard(const char *szModel)
    {
        ASSERT_EQ(PLT_BoardOpen(folder.c_str()), 0);
        const char *apszModels[] = {SourcePath("platform/model/component.model"), szModel};
        ASSERT_EQ(PLT_MakeBoardData(apszModels, std::size(apszModels), nullptr), 0u);
    }
    // The nth operation of a kind fails on the way.
    static uint32_t Construct(uint32_t uiRole = 0, PLT_FAIL enWhat = PLT_FAIL_ALLOC, uint32_t uiNth = 0)
    {
        PLT_Stop();
        PLT_LogReset();
        const PLT_CFG stCfg = {.uiBoard = 1, .uiRole = uiRole, .bManualClock = true, .bManualHa = true};
        EXPECT_EQ(PLT_Start(&stCfg), 0);
        EXPECT_EQ(PLT_OpenAppDatabase(), 0u);
        // Armed after the platform and the application database are up, so that the counted
        // failure falls into the component's own start. The default 0 lets nothing fail, and the
        // second call with 0 disarms a failure that the start never reached.
        PLT_FailNext(enWhat, uiNth);
        uint32_t uiRet = PLT_HostComp(&COMPONENT);
        PLT_FailNext(enWhat, 0);
        return uiRet;
    }
    // The component's databases; one belongs to the board.
    static uint32_t Databases()
    {
        // With a null list the call yields just the number. The board's own database is taken off,
        // so 0 means that the component left none open.
        uint32_t uiNum = 0;
        EXPECT_EQ(DBINIT_GetDatabaseNamesEx(&uiNum, nullptr), 0u);
        return uiNum - 1;
    }
    std::string folder;
};

TEST_F(ConstructTest, ComesUpAndLeavesNothingAThousandTimes)
{
#ifdef __SANITIZE_ADDRESS__
    constexpr int ROUNDS = 50; // the leak checker needs no more
#else
    constexpr int ROUNDS = 1000;
#endif
    size_t ulUsed = 0;
    for (int iRound = 0; iRound < ROUNDS; ++iRound) {
        ASSERT_EQ(Construct(), CFG_OK) << iRound;
        ASSERT_EQ(g_pstCfgThis->CompState, CFG_COMP_STATE_INIT);
        PLT_Stop();
        ASSERT_EQ(g_pstCfgThis, nullptr);
        ASSERT_EQ(Databases(), 0u);
        PLT_LogReset();
        // The mark is taken after PLT_Stop and PLT_LogReset, the same point at which the last
        // round ends. Of 1000 rounds 499 follow it, so about 66 bytes lost in each would exceed
        // the 32 KiB allowed below.
        if (iRound == ROUNDS / 2) // the allocator's own caches, which count as used, are full by now
            ulUsed = mallinfo2().uordblks;
    }
    EXPECT_LT(mallinfo2().uordblks, ulUsed + 32 * 1024);
}

TEST_F(ConstructTest, AnyFailureOnTheWayLeavesNothing)
{
    for (PLT_FAIL enWhat : {PLT_FAIL_ALLOC, PLT_FAIL_OPEN, PLT_FAIL_READ, PLT_FAIL_WRITE, PLT_FAIL_RENAME, PLT_FAIL_ZIP,
                            PLT_FAIL_TIMER}) {
        // The steps grow with the number: 1 to 8 one by one, then 10, 12, 14, 16, 19 and so on. A
        // number beyond what the start performs makes nothing fail, which is why uiRet is printed
        // but not checked.
        for (uint32_t uiNth = 1; uiNth < 5000; uiNth += 1 + uiNth / 8) {
            uint32_t uiRet = Construct(0, enWhat, uiNth);
            PLT_Stop();
            ASSERT_EQ(g_pstCfgThis, nullptr) << enWhat << " " << uiNth << " " << uiRet;
            ASSERT_EQ(Databases(), 0u) << enWhat << " " << uiNth << " " << uiRet;
        }
    }
    // This start uses the folder that went through all the broken ones, so nothing they left on
    // disk may hinder it.
    EXPECT_EQ(Construct(), CFG_OK);
}

TEST_F(ConstructTest, BoardWithoutADataModelStaysDownUntilItHasOne)
{
    const std::filesystem::path master = folder + "/qebv8/os/run/data/master", away = folder + "/away";
    std::filesystem::rename(master, away);
    EXPECT_NE(Construct(), CFG_OK);
    EXPECT_EQ(g_pstCfgThis, nullptr);
    std::filesystem::rename(away, master);
    EXPECT_EQ(Construct(), CFG_OK);
}

TEST_F(ConstructTest, RequestsWaitForTheLockAlsoWhereVirtualSystemsRunByThemselves)
{
    std::ifstream sample(SourcePath("platform/database/cfgdb/sample.model"));
    const std::string text(std::istreambuf_iterator<char>(sample), {});
    // SetUp has already started on this folder, so the component has to stop before its files go.
    // The folder is made again under the same path because PLT_BOARD still names it.
    PLT_Stop();
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    const std::string model = folder + "/detached.model";
    // The stream is a temporary and closes at the end of this statement, so the file is complete
    // when MakeBoard reads it.
    std::ofstream(model) << text << "row specvalue 1=0x08148005 2=1\n";
    MakeBoard(model.c_str());
    ASSERT_EQ(Construct(), CFG_OK);

    CFG_LOCAL_DATA *pstLocal = g_pstCfgThis;
    EXPECT_EQ(pstLocal->uiVsMode, 1u);
    Msg msg(CFG_MsgCreate(CID, 60));
    CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
    CfgiHead(msg.get())->usSessionId = CFG_SESSION_NONE;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    ASSERT_EQ(CFG_GetExcludeQueueID(pstLocal->uiLrID, 0, pstLocal, &usQueueId), CFG_OK);
    ASSERT_EQ(CFG_Insert2Queue(msg.get(), pstLocal, usQueueId, 1000, &pstContext), CFG_OK);
    // The replacement accepts whatever it gets, so the test shows whether the queue lets the
    // message go and not how it is handled. No lock is held here, hence one scheduling pass has to
    // empty the queue.
    pstLocal->CompRecv = [](DMS_MSG *, CFG_LOCAL_DATA *) { return CFG_OK; };
    CFG_ScheduleExcludeQueue(pstLocal);
    EXPECT_TRUE(CFG_IsNullQueue(usQueueId, pstLocal));
}

TEST_F(ConstructTest, UnknownStageDoesNothing)
{
    // Two refusals with different codes: 3 is no stage at all, while stage 1 exists but needs a
    // message and gets null.
    EXPECT_EQ(CFG_CompConstruct(3, PLT_CFG_PID, CID, nullptr), CFG_ERR_CONSTRUCTMSG_UNKNOWN);
    EXPECT_EQ(CFG_CompConstruct(1, PLT_CFG_PID, CID, nullptr), CFG_ERR_COMPMSG_INVALID);
}

// Role 1 still gives a successful start, but both pointers stay null, so code that may run on a
// standby board has to check them.
TEST_F(ConstructTest, StandbyBoardHasNoTimeRangesAndNoChangeTrap)
{
    ASSERT_EQ(Construct(1), CFG_OK);
    EXPECT_EQ(g_pstCfgThis->stBackupCb.HaRole, CFG_HA_ROLE_STANDBY);
    EXPECT_EQ(g_pstCfgThis->pstTrng, nullptr);
    EXPECT_EQ(g_pstCfgThis->pstCfgChgTrapTimer, nullptr);
}

} // namespace

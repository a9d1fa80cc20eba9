// A board whose configuration was deleted: its two days, and what an adaptation file may be called.
#include "restore/board_state.h"

#include "restore/database/adaptation_file_check.h"
#include "tests/fixture/component.h"

namespace
{

class BoardStateTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        // A name that is no database, so each board has a deletion state of its own. The test of
        // the other case changes it to a .dat file.
        CopyName("qebcfg.zip");
    }
    void TearDown() override
    {
        // The states hang on pstLocal, so they go while the base fixture still keeps it.
        CFG_DeleteDbStateAllBoard(pstLocal);
        ComponentTest::TearDown();
    }
    void CopyName(const char *szDefault) { strcpy(pstLocal->stPolicy.szDefStartupFile, szDefault); }
    // Calls the handler of a successful deletion directly; no configuration is really deleted.
    void Deleted(uint32_t uiBoardId, uint32_t uiTag = CFG_BOARD_MASTER)
    {
        CFG_DELETE_CFG_DATA_REC stRec{};
        stRec.uiBoardId = uiBoardId;
        stRec.uiKind = CFG_DELDATA_DELETE;
        stRec.uiBoardTag = uiTag;
        ASSERT_EQ(CFG_DeleteConfigDataSuccessProc(&stRec, nullptr, pstLocal), CFG_OK);
    }
    // Each call of the timer's handler counts as one minute, without the clock moving. The owner
    // of the timer carries the board's number.
    void Minutes(uint32_t uiBoardId, uint32_t uiNum)
    {
        CFG_TIMER_PARA stPara{.uiEvt = CFG_TIMER_DELETE_CONFIG_CANCEL, .ullOwner = uiBoardId};
        while (uiNum--)
            CFG_ActionDeleteConfigDataCancelTimeOut(&stPara, pstLocal);
    }
};

TEST_F(BoardStateTest, EndsAfterTwoDays)
{
    Deleted(1);
    Minutes(1, 100);
    Deleted(1); // once more: the time begins anew
    EXPECT_EQ(pstLocal->stDbStateList.uiCount, 1u);
    // The limit is 2 * 24 * 60 = 2880 minutes. Had the second deletion not begun anew, 100 + 2879
    // = 2979 would be past it and the state gone by now; so it is still there, and one more minute
    // ends it.
    Minutes(1, 2879);
    EXPECT_NE(CFG_GetDbStateByBoardId(1, pstLocal), nullptr);
    Minutes(1, 1);
    EXPECT_EQ(CFG_GetDbStateByBoardId(1, pstLocal), nullptr);
}

TEST_F(BoardStateTest, IsTakenOverWithTheTimeThatIsLeft)
{
    Deleted(2, CFG_BOARD_SLAVE);
    // A reference into the list: it is good only while the state exists, which is why the end of
    // this test searches by number again.
    CFG_DB_STATE_REC &stState = *CFG_GetDbStateByBoardId(2, pstLocal);
    QEB_SystimeGet(&stState.stStart);
    // One hour in milliseconds. The takeover has to subtract it from the full time.
    PLT_ClockMove(3600000);
    CFG_DbStateProcAfterPromptPrimary(pstLocal);
    EXPECT_EQ(stState.uiBoardTag, CFG_BOARD_MASTER);
    EXPECT_EQ(stState.uiLeftMs, CFG_DB_STATE_LEFT_MS - 3600000);

    // The state is made the standby's again, so that it can be taken over a second time. The start
    // time still lies one hour back and one hour is left: 3600000 - 3600000 = 0, and 0 counts as
    // over.
    stState.uiBoardTag = CFG_BOARD_SLAVE;
    stState.uiLeftMs = 3600000;
    CFG_DbStateProcAfterPromptPrimary(pstLocal);
    EXPECT_EQ(CFG_GetDbStateByBoardId(2, pstLocal), nullptr) << "its time was over";
}

TEST_F(BoardStateTest, BelongsToTheBoardUnlessTheStartupFileIsADatabase)
{
    Deleted(1);
    Deleted(2);
    // A board without a state is no error and changes nothing, so two remain.
    CFG_DeleteDbStateByBoardId(3, pstLocal);
    EXPECT_EQ(pstLocal->stDbStateList.uiCount, 2u);
    CFG_DeleteDbStateByBoardId(1, pstLocal);
    EXPECT_NE(CFG_GetDbStateByBoardId(2, pstLocal), nullptr);
    CopyName("qebcfg.dat");
    // With a database as startup file the number no longer matters: board 1 has no state by now,
    // yet the one of board 2 goes.
    CFG_DeleteDbStateByBoardId(1, pstLocal);
    EXPECT_EQ(pstLocal->stDbStateList.uiCount, 0u);
}

TEST_F(BoardStateTest, AdaptationFilesLieInTheProductsFolders)
{
    // The file exists but holds a single byte, so it passes the check of the path and fails the
    // one after it.
    Put("home/good.bin", "x");
    auto Check = [&](const std::string &name) {
        CFG_CHECK_PAF_REC stRec{};
        snprintf(stRec.szName, sizeof(stRec.szName), "%s", name.c_str());
        return CFG_CheckPafile(&stRec, pstLocal);
    };
    EXPECT_EQ(Check(""), CFG_PAF_CHECK_PATH);
    EXPECT_EQ(Check("missing.bin"), CFG_PAF_CHECK_PATH);
    // A name that climbs out of the folders gets the same answer as a file that is not there.
    EXPECT_EQ(Check("../../../../../../../../etc/passwd"), CFG_PAF_CHECK_PATH);
    EXPECT_EQ(Check("good.bin"), CFG_PAF_CHECK_UNUSABLE) << "found, but no adaptation file";
}

} // namespace

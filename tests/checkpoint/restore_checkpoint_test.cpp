/*
 * Plays the DBMS component to the code that saves a checkpoint of a restored configuration.
 * CFG_NotifyDbmsSaveRestoreCkp() sends the request, Answer() returns the result with the CRC of
 * the file, and, where that CRC is new, Tell() returns the difference in words. The outcome is
 * either a recorded checkpoint or a dropped file, and in both cases the temporary session and its
 * lock have to go, which IsOver() checks. Timers of ten seconds drive the repeated requests.
 */
#include "checkpoint/restore_checkpoint.h"
#include "frame/entry/dispatch.h"
#include "scene.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "tests/fixture/agent.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

// The configuration has been restored, and a temporary session holds its lock until the
// checkpoint of it is saved.
class RestoreCheckpoint : public CheckpointTest
{
protected:
    static constexpr uint16_t TEMPORARY = 41;

    void SetUp() override
    {
        CheckpointTest::SetUp();
        pstLocal->CompState = CFG_COMP_STATE_DATA_READY;
        dbms = std::make_unique<TestAgent>(206);
        pstLocal->uiDbmsCid = dbms->id;
        // Stands in for the component's dispatcher: timers take the usual road, a difference ends
        // the work, and any other message is taken as the answer to the save request.
        onMessage = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) -> uint32_t {
            if (DMS_QEB_MSG_GET_INTF(pstMsg) == CFG_INTF_TIMER)
                return CFG_CompMsgProc(pstMsg, pstLocal);
            return pstMsg->ucMsgType == CFG_CFGI_GET_DIFF ? EndRestoreCheckpoint(pstMsg, pstLocal)
                                                          : CFG_SaveRestoreCkpRspProc(pstMsg, pstLocal);
        };
        // Checkpoint 0 with the text "configuration 0" is what the restored configuration is
        // compared with.
        ASSERT_EQ(Commit(), CFG_OK);
        AddSession(TEMPORARY)->uiType = CFG_SSN_TYPE_TEMPORARY;
        CFG_LOCK_REQ stReq{.SsnID = TEMPORARY, .Type = CFG_LOCK_SHARED, .Evt = CFG_ERR_SAVE_RESTORE_CKP};
        // The shared lock belongs to the temporary session; without it IsOver() would have nothing
        // to wait for.
        ASSERT_EQ(CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal), CFG_OK);
    }
    void TearDown() override
    {
        // Left to the destructor, the agent would still be there while the base class tears down.
        dbms.reset();
        CheckpointTest::TearDown();
    }
    // Counts all requests since SetUp(), not those since the last call.
    size_t Requests()
    {
        PLT_RunUntilIdle(5000);
        return dbms->answers.size();
    }
    void Answer(uint32_t uiResult, const std::string &configuration)
    {
        // A failure comes without a file and with a CRC of 0. The block is a type, a zero, the
        // length 8 in two bytes, low one first, and the two values.
        const uint32_t auiValue[] = {uiResult, uiResult ? 0 : WriteFile(pstCb->PreCommitId, configuration)};
        std::vector<uint8_t> block = {CFG_BLOCK_FILE_RESULT, 0, 8, 0};
        block.insert(block.end(), reinterpret_cast<const uint8_t *>(auiValue),
                     reinterpret_cast<const uint8_t *>(auiValue + 2));
        dbms->Send(dbms->Make(CFG_CFGI_SAVE, TEMPORARY, CFG_MSGTRANS_TYPE_TER_RSP, block, 1));
        PLT_RunUntilIdle(5000);
    }
    // What it differs by from the newest checkpoint.
    void Tell(const std::string &difference)
    {
        constexpr uint8_t TEXT_BLOCK = 122;
        // The text begins at byte 46 of the body, and its length stands behind 3200 bytes of room,
        // at 3246. As that length is written as a single byte, a difference must be shorter than
        // 256 characters.
        constexpr uint16_t LEN = 4401, TEXT = 46, TEXT_LEN = 3246;
        std::vector<uint8_t> block = {TEXT_BLOCK, 0, LEN & 0xFF, LEN >> 8};
        block.resize(block.size() + LEN);
        std::ranges::copy(difference, block.begin() + 4 + TEXT);
        block[4 + TEXT_LEN] = static_cast<uint8_t>(difference.size());
        dbms->Send(dbms->Make(CFG_CFGI_GET_DIFF, TEMPORARY, CFG_MSGTRANS_TYPE_TER_RSP, block, 1));
        PLT_RunUntilIdle(5000);
    }
    bool IsOver() const { return !DEP_GetSessionCB(TEMPORARY) && pstDomain->stCfgLock.usShareNum == 0; }

    std::unique_ptr<TestAgent> dbms;
};

TEST_F(RestoreCheckpoint, IsRecordedWhenTheConfigurationIsAnother)
{
    ASSERT_EQ(CFG_NotifyDbmsSaveRestoreCkp(pstLocal->uiLrID, 0, TEMPORARY, pstLocal), CFG_OK);
    EXPECT_EQ(Requests(), 1u);
    Answer(CFG_OK, "something new");
    Tell("port port1");
    EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(0, 1));
    EXPECT_TRUE(IsOver());
}

TEST_F(RestoreCheckpoint, IsDroppedWhenNothingChangedOrTheDiskIsFull)
{
    for (uint32_t uiResult : {CFG_OK, CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE}) {
        // The first round has ended the session, so the second needs a new one.
        if (uiResult)
            AddSession(TEMPORARY)->uiType = CFG_SSN_TYPE_TEMPORARY;
        ASSERT_EQ(CFG_NotifyDbmsSaveRestoreCkp(pstLocal->uiLrID, 0, TEMPORARY, pstLocal), CFG_OK);
        // The same text as checkpoint 0 gives the same CRC, so no difference has to be asked for.
        Answer(uiResult, "configuration 0");
        EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(0));
        EXPECT_FALSE(IsIn(CKP, 1));
        EXPECT_TRUE(IsOver());
    }
}

TEST_F(RestoreCheckpoint, IsDroppedWhenAnotherVersionTellsTheSameInOtherWords)
{
    ASSERT_EQ(CFG_NotifyDbmsSaveRestoreCkp(pstLocal->uiLrID, 0, TEMPORARY, pstLocal), CFG_OK);
    Answer(CFG_OK, "in other words");
    // The CRC is another one, so the session waits for the difference; an empty one then proves
    // that nothing changed.
    EXPECT_FALSE(IsOver());
    Tell("");
    EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(0));
    EXPECT_TRUE(IsOver());
}

TEST_F(RestoreCheckpoint, IsAskedForAgainUntilSomebodyAnswers)
{
    PLT_FailNext(PLT_FAIL_SEND, 1);
    ASSERT_EQ(CFG_NotifyDbmsSaveRestoreCkp(pstLocal->uiLrID, 0, TEMPORARY, pstLocal), CFG_OK);
    EXPECT_EQ(Requests(), 0u);
    // The request that could not be sent is repeated by the next timer.
    PLT_Advance(10000);
    EXPECT_EQ(Requests(), 1u);
    // The request went out at 10 seconds. At 300 it is not yet repeated, at 310 it is: an answer
    // has 300 seconds to come.
    PLT_Advance(290000);
    EXPECT_EQ(Requests(), 1u);
    PLT_Advance(10000);
    EXPECT_EQ(Requests(), 2u);

    // During a batch backup nothing is saved, and an answer counts for nothing.
    pstLocal->stBackupCb.BatchState = CFG_BATCH_START;
    Answer(CFG_OK, "something new");
    PLT_Advance(10000);
    EXPECT_EQ(Requests(), 2u);
    EXPECT_FALSE(IsOver());
    pstLocal->stBackupCb.BatchState = CFG_BATCH_END;
    PLT_Advance(10000);
    // This one comes 20 seconds after the second, not 300: the answer during the backup saved
    // nothing, but it ended the waiting.
    EXPECT_EQ(Requests(), 3u);
    Answer(CFG_OK, "something new");
    Tell("port port1");
    EXPECT_TRUE(IsOver());
}

} // namespace

// The batch that fills a new standby: when it begins, when it waits, and how it ends.
#include "backup/batch/batch.h"

#include "backup/batch/batch_verify.h"
#include "frame/entry/component_machine.h"
#include "frame/queue/message_context.h"
#include "frame/time/named_timer.h"
#include "ha/role/batch_end.h"
#include "session/lock/lock.h"
#include "tests/fixture/component.h"

namespace
{

// Each test starts on a master whose data are ready and whose last batch has ended, so a test has
// to set just the one thing that stands in the way.
class Batch : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
        pstLocal->stBackupCb.BatchState = CFG_BATCH_END;
        pstLocal->stBackupCb.uiBatchTransId = CFG_TRANS_NONE;
        pstLocal->PeerCid = PLT_MakeCid(203, 2, 1);
        pstLocal->CompState = CFG_COMP_STATE_DATA_READY;
    }
    uint32_t Waiting() const { return pstLocal->pstWaitQueue[pstDomain->MsgShQID].stMsgList.uiCount; }
    uint8_t &State() { return pstLocal->stBackupCb.BatchState; }
    // What the framework was told; 0xFFFFFFFF nothing.
    static uint32_t Answer()
    {
        uint32_t result = UINT32_MAX;
        return PLT_HaAnswer(PLT_HA_BACKUP_READY, &result) ? result : UINT32_MAX;
    }
};

TEST_F(Batch, WaitsForASystemThatIsNotReadyOrLocked)
{
    // The value just below CFG_COMP_STATE_ADM_DATA_READY_WAIT still counts as not ready.
    pstLocal->CompState = CFG_COMP_STATE_ADM_DATA_READY_WAIT - 1;
    EXPECT_EQ(CFG_LockAllVrIfSuccessStartBatBak(pstLocal), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(State(), CFG_BATCH_TODO);
    EXPECT_EQ(Waiting(), 1u);

    // The state goes back, but the queue keeps its message. That is why the second attempt below
    // brings the count to 2.
    State() = CFG_BATCH_END;
    pstLocal->CompState = CFG_COMP_STATE_DATA_READY;
    AddSession(40);
    // The system is ready now, so the exclusive lock of session 40 is what holds the batch up.
    CFG_LOCK_REQ stReq{.SsnID = 40, .Type = CFG_LOCK_EXCLUSIVE, .Evt = CFG_ERR_IS_COMMIT};
    ASSERT_EQ(CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_LockAllVrIfSuccessStartBatBak(pstLocal), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(State(), CFG_BATCH_TODO);
    EXPECT_EQ(Waiting(), 2u);
    // Waiting is no result: the framework hears nothing until a batch has ended.
    EXPECT_EQ(Answer(), UINT32_MAX);
}

TEST_F(Batch, RunsOnceAtATime)
{
    for (uint8_t state : {CFG_BATCH_VERIFY, CFG_BATCH_START, CFG_BATCH_SAVEBATCH}) {
        State() = state;
        // A call during a running batch succeeds without touching its state, and puts no message
        // into the queue.
        EXPECT_EQ(CFG_LockAllVrIfSuccessStartBatBak(pstLocal), CFG_OK);
        EXPECT_EQ(State(), state);
    }
    EXPECT_EQ(Waiting(), 0u);
}

TEST_F(Batch, AFullDiskIsNoReasonToDoWithoutAStandby)
{
    // The case without an answer stands first, so no answer of an earlier case can be mistaken for
    // its own.
    constexpr struct {
        uint32_t result, answer;
        uint8_t haState;
    } CASES[] = {
        {CFG_ERR_BACKUP_GONE_ON_BATCH_BAK, UINT32_MAX, CFG_HA_STATE_INVALID},
        {CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE, CFG_OK, CFG_HA_STATE_VALID},
        {CFG_ERR_MSG_PROC_TIME_OUT, CFG_ERR_MSG_PROC_TIME_OUT, CFG_HA_STATE_INVALID},
    };
    for (const auto &c : CASES) {
        // Lock and timer are taken by hand, as a running batch holds them, so that the checks
        // below can see both given back whatever the result was.
        ASSERT_EQ(CFG_LockForBatchBak(pstLocal->uiLrID, pstLocal), CFG_OK);
        ASSERT_EQ(CFG_StartBatchBakTimer(pstLocal), CFG_OK);
        State() = CFG_BATCH_START;
        CFG_ClearBatchBakRes(c.result, pstLocal);
        EXPECT_EQ(Answer(), c.answer) << c.result;
        EXPECT_EQ(pstLocal->stBackupCb.HaState, c.haState) << c.result;
        EXPECT_EQ(State(), CFG_BATCH_END);
        EXPECT_EQ(pstLocal->stBackupCb.pvBatchTimer, nullptr);
        EXPECT_EQ(pstDomain->stCfgLock.usShareNum, 0);
    }
}

TEST_F(Batch, GivesUpAStandbyThatNeverAnswers)
{
    State() = CFG_BATCH_VERIFY;
    ASSERT_EQ(CFG_StartBatchVerifyRedoTimer(pstLocal), CFG_OK);
    auto *pstTimer = static_cast<CFG_BASE_TIMER *>(pstLocal->stBackupCb.pvBatchRedoTimer);
    // The timer's owner field holds the number of repeats here. Setting it to the limit makes the
    // next expiry the last, without waiting through the earlier ones.
    pstTimer->stPara.ullOwner = CFG_BATCH_REDO_NUM;
    PLT_Advance(CFG_BATCH_REDO_MS);
    EXPECT_EQ(State(), CFG_BATCH_END);
    EXPECT_EQ(Answer(), CFG_ERR_MSG_RESEND_TIME_OUT);
    EXPECT_EQ(pstLocal->stBackupCb.pvBatchRedoTimer, nullptr);

    // One that comes too late only ends the timer.
    State() = CFG_BATCH_START;
    // The batch has moved on from verifying, so this expiry must not end it.
    ASSERT_EQ(CFG_StartBatchVerifyRedoTimer(pstLocal), CFG_OK);
    PLT_Advance(CFG_BATCH_REDO_MS);
    EXPECT_EQ(State(), CFG_BATCH_START);
    EXPECT_EQ(pstLocal->stBackupCb.pvBatchRedoTimer, nullptr);
}

} // namespace

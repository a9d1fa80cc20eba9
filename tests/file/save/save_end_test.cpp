// How saves end: what replaces the files of a board, and what one save may do to another.
#include "file/save/save_bookkeeping.h"
#include "file/save/save_completion.h"
#include "file/save/save_worker.h"
#include "frame/failure.h"
#include "platform/system/startup.h"
#include "tests/fixture/component.h"

namespace
{

// Calls the end of a save directly, on contexts built by hand, so no real database has to be
// saved.
class SaveEndTest : public ComponentTest
{
protected:
    CFG_SAVE_CONTEXT *NewSave(uint32_t uiSessionId)
    {
        // The context comes from the component's memory and goes back through
        // CFG_DeleteSaveContext. Its result starts as an error, not as success.
        auto *pstSave = NewBlock<CFG_SAVE_CONTEXT>(pstLocal);
        pstSave->uiSessionId = uiSessionId;
        pstSave->uiTransNo = 7;
        pstSave->uiRet = CFG_ERR_SYSTEM_BUSY;
        pstSave->ucSaveType = CFG_SAVE_DATABASE_ONLY;
        return pstSave;
    }
};

TEST_F(SaveEndTest, ADatabaseIsOnlyReplacedByAWholeOne)
{
    char szTarget[256];
    ASSERT_EQ(CFG_GetRelDBFileFullPathName(szTarget, pstLocal), CFG_OK);
    Put(szTarget, "old");
    CFG_SAVE_CONTEXT stSave{};
    stSave.ucSaveType = CFG_SAVE_DATABASE_ONLY;
    CopyText(stSave.szTmpRelDbFile, (std::string(szTarget) + ".new").c_str());

    // The temporary file doesn't exist yet, so the rename must fail and leave the old database in
    // place. Once it is there, the same context replaces the target.
    EXPECT_NE(CFG_RenameSaveTmpFileForMainOrSubThread(&stSave, pstLocal), CFG_OK);
    EXPECT_EQ(Content(szTarget), "old");
    Put(stSave.szTmpRelDbFile, "new");
    EXPECT_EQ(CFG_RelDBSaveOver(&stSave, 1, pstLocal), CFG_OK);
    EXPECT_EQ(Content(szTarget), "new");
}

TEST_F(SaveEndTest, ARefusedSaveLeavesTheRunningOneAlone)
{
    ASSERT_NE(CFG_InitSaveThread(CID, pstLocal), 0u);
    CFG_SAVE_CONTEXT *pstRunning = NewSave(1), *pstRefused = NewSave(2);
    ASSERT_EQ(CFG_SaveThreadStart(pstRunning, pstLocal), CFG_OK);
    EXPECT_NE(CFG_SaveThreadStart(pstRefused, pstLocal), CFG_OK);
    // Both contexts share one thread record in pstLocal, so deleting the refused one must not
    // clear what belongs to the running one. Only deleting the running save sets the thread back
    // to idle.
    CFG_DeleteSaveContext(pstRefused, pstLocal);
    EXPECT_TRUE(IsSaveOnThread(pstRunning, pstLocal));
    CFG_DeleteSaveContext(pstRunning, pstLocal);
    EXPECT_EQ(pstLocal->stFile.stSaveThread.pstTask, nullptr);
    EXPECT_EQ(pstLocal->stFile.stSaveThread.uiState, CFG_SAVE_THREAD_IDLE);
}

TEST_F(SaveEndTest, TheRequesterLearnsWhatConcernsHim)
{
    // Policy decides whether a database code reaches the requester: 0x0080147C becomes the general
    // failure under 0 and passes unchanged under 1. Policy 1 doesn't let everything through, as
    // 0x12345678 still ends as the general failure.
    const struct {
        uint32_t uiDbms, uiPolicy, uiAnswer;
    } cases[] = {{0x0080147C, 0, CFG_ERR_SAVE_FAILED},
                 {0x0080147C, 1, 0x0080147C},
                 {0x80190045, 0, CFG_ERR_NOT_ENOUGH_DISK_SPACE},
                 {CFG_ERR_IS_COMMIT, 0, CFG_ERR_IS_COMMIT},
                 {0x12345678, 1, CFG_ERR_SAVE_FAILED}};
    for (const auto &c : cases) {
        CFG_SAVE_CONTEXT stSave{};
        stSave.uiSavePolicy = c.uiPolicy;
        // Set anew for each case, so an answer can't be left over from the one before.
        uint32_t uiRet = 0;
        CFG_SaveOverProcIfFailed(c.uiDbms, &stSave, &uiRet, pstLocal);
        EXPECT_EQ(uiRet, c.uiAnswer) << std::hex << c.uiDbms;
    }
}

TEST_F(SaveEndTest, AnInterruptedSaveIsDueUntilAnotherHasEnded)
{
    CFG_SAVE_RESTORE_TRACE stTrace{};
    CFG_SAVE_RESTORE_STATE &stState = pstLocal->stFile.stSaveRestore;
    // A failed save sets the pending mark. A success with 0 as first argument leaves it, and only
    // a success with 1 clears it, so the mark goes 1, 1, 0.
    CFG_SaveFinalSaveInterruptedProc(1, 0x0080147C, &stTrace, pstLocal);
    EXPECT_EQ(stState.uiPending, 1u);
    CFG_SaveFinalSaveInterruptedProc(0, CFG_OK, &stTrace, pstLocal); // no startup file
    EXPECT_EQ(stState.uiPending, 1u);
    CFG_SaveFinalSaveInterruptedProc(1, CFG_OK, &stTrace, pstLocal);
    EXPECT_EQ(stState.uiPending, 0u);
}

} // namespace

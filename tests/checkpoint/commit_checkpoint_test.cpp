/*
 * Drives commits, rollbacks and the clean-up of files, and checks the checkpoint lists, the update
 * flags and the files against each other. A commit takes a number, has its file written and is
 * then entered in the normal list; once that list is full, the oldest entry becomes the base to
 * make room. Labelled checkpoints live on in a list of their own. Some tests call the update
 * functions directly, with their own request and save result, to set up a full disk, a file that
 * was not saved or a rollback without history.
 */
#include "checkpoint/rubbish_scan.h"
#include "scene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

class Commits : public CheckpointTest
{
};

TEST_F(Commits, ANewNumberBelongsToNobody)
{
    auto add = [&](uint32_t uiCommitId) {
        auto *pstCkp = static_cast<CFG_CKP_INFO *>(calloc(1, sizeof(CFG_CKP_INFO)));
        pstCkp->stRec.uiCommitId = uiCommitId;
        return pstCkp;
    };
    for (uint32_t uiLabelled : {5, 6, 8})
        CFG_InsertCkp(add(uiLabelled), &pstCb->stLabelList, pstLocal);
    CFG_SetBaseCkp(0, add(7), pstLocal);
    // The search goes up from 5: 5 and 6 have labels, 7 is the base and 8 has a label, so 9 is the
    // first number free.
    pstCb->NextCommitId = 5;
    uint32_t uiFirst = 0, uiSecond = 0;
    CFG_AllocNewCommitId(0, &uiFirst, pstLocal);
    CFG_AllocNewCommitId(0, &uiSecond, pstLocal);
    EXPECT_EQ(uiFirst, 9u);
    EXPECT_EQ(uiSecond, 9u); // used up by a checkpoint only
    // Going down from 9, 8 is taken by a label, while 7 is the number of the base itself and may
    // be used for it again.
    EXPECT_EQ(CommitIdForBase(pstCb, 9), 7u);
}

TEST_F(Commits, TheOldestCheckpointBecomesTheBaseWhenTheListIsFull)
{
    ASSERT_EQ(Commit("kept"), CFG_OK); // 0
    // Together with 0 this makes 80 checkpoints, 0 to 79, which just fill the list. There is no
    // base until one more comes.
    for (uint32_t n = 1; n < CFG_CKP_MAX_NUM; ++n)
        ASSERT_EQ(Commit(), CFG_OK);
    EXPECT_EQ(stUpdate.enUpdateCkpMng, CFG_CKPMNG_COMMIT);
    EXPECT_EQ(pstCb->pstBase, nullptr);

    ASSERT_EQ(Commit(), CFG_OK); // 80: the labelled one is folded, and lives on under its label
    EXPECT_EQ(stUpdate.enUpdateCkpMng, CFG_CKPMNG_COMMIT | CFG_CKPMNG_LABEL | CFG_CKPMNG_BASE);
    EXPECT_EQ(stUpdate.bDelFirCkp, 0u);
    EXPECT_EQ(BaseId(), 0u);
    EXPECT_THAT(Ids(pstCb->stLabelList), ElementsAre(0));
    EXPECT_TRUE(IsIn(CKP, 0) && IsIn(MNG, 0));

    // 1 has no label, so its own file goes when it becomes the base, and the base moves from 0 to
    // 1.
    ASSERT_EQ(Commit(), CFG_OK); // 81
    EXPECT_EQ(stUpdate.enUpdateCkpMng, CFG_CKPMNG_COMMIT | CFG_CKPMNG_BASE);
    EXPECT_EQ(stUpdate.bDelFirCkp, 1u);
    EXPECT_EQ(stUpdate.baseCommitId, 0u);
    EXPECT_EQ(stUpdate.uiNewBaseCommitId, 1u);
    EXPECT_TRUE(IsIn(MNG, 1) && !IsIn(CKP, 1));
    EXPECT_EQ(pstCb->stNormalList.uiCount, CFG_CKP_MAX_NUM);

    ASSERT_EQ(Restart(), CFG_OK);
    EXPECT_EQ(pstCb->stNormalList.uiCount, CFG_CKP_MAX_NUM);
    EXPECT_EQ(BaseId(), 1u);
    EXPECT_STREQ(CFG_GetFirstCkp(&pstCb->stLabelList, pstLocal)->stRec.UserLabel, "kept");
    EXPECT_EQ(pstCb->NextCommitId, 82u);
}

TEST_F(Commits, AFullDiskCostsTheNewCheckpointAndNoOldOne)
{
    ASSERT_EQ(Commit("kept"), CFG_OK);
    for (uint32_t n = 1; n < CFG_CKP_MAX_NUM; ++n)
        ASSERT_EQ(Commit(), CFG_OK);
    // Gives the base a number that none of the commits has, so that any change of base would show.
    CFG_ResetBaseCkp(0, 0, UINT32_MAX, pstLocal);
    uint32_t uiNew = 0;
    CFG_AllocNewCommitId(0, &uiNew, pstLocal);
    // The new file is written while there is still room, so that only the update meets the full
    // disk.
    const CFG_CKP_SAVE_RESULT stSaved{0, WriteFile(uiNew, "x")};
    const CFG_CKP_UPDATE_REQ stReq{nullptr, nullptr, uiNew, CFG_CKP_KIND_COMMIT};
    stUpdate = {};
    PLT_SetDiskFree(0);
    EXPECT_NE(CFG_UpdateCkpInfoOnCommit(SESSION, 1, &stReq, &stSaved, &stUpdate, 0, pstLocal), CFG_OK);
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_EQ(stUpdate.bSaveCkp, 0u);
    EXPECT_EQ(BaseId(), UINT32_MAX);
    EXPECT_EQ(Ids(pstCb->stNormalList).front(), 0u);
    EXPECT_EQ(pstCb->stNormalList.uiCount, CFG_CKP_MAX_NUM);
}

TEST_F(Commits, ARecordSaysWhoMadeTheChange)
{
    struct Case {
        uint32_t uiKind;
        uint16_t usAgentType;
        uint32_t uiType;
        const char *szUser;
        uint32_t uiClient;
        const char *szShown, *szDescription;
    };
    // A dash stands for an empty user name, and also for a user whose session has one of the two
    // large types. The description is kept for the commits and left empty for rollback and
    // restore.
    const Case CASES[] = {
        {CFG_CKP_KIND_COMMIT, 0, 0, "smith", 0, "smith", "a change"},
        {CFG_CKP_KIND_COMMIT, 12, 0, "smith", CFG_CKP_CLIENT_OTHER, "smith", "a change"},
        {CFG_CKP_KIND_COMMIT, 0, 0, "", 0, "-", "a change"},
        {CFG_CKP_KIND_ROLLBACK, 0, 0, "smith", CFG_CKP_CLIENT_ROLLBACK, "smith", ""},
        {CFG_CKP_KIND_ROLLBACK, 0, 0x40000005, "smith", CFG_CKP_CLIENT_ROLLBACK, "-", ""},
        {CFG_CKP_KIND_RESTORE, 0, 0x40000000, "smith", CFG_CKP_CLIENT_RESTORE, "-", ""},
    };
    for (const Case &one : CASES) {
        // The record takes its maker from the session, so the session has to be filled in before
        // the commit.
        pstSession->usCurAgentType = one.usAgentType;
        pstSession->uiType = one.uiType;
        strcpy(pstSession->aucCurUserName, one.szUser);
        ASSERT_EQ(Commit(nullptr, one.uiKind), CFG_OK);
        const CFG_CKP_REC &stRec = CFG_GetLastCkp(&pstCb->stNormalList, pstLocal)->stRec;
        EXPECT_EQ(uint32_t{stRec.Client}, one.uiClient);
        EXPECT_STREQ(stRec.UserName, one.szShown);
        EXPECT_STREQ(stRec.Descrip, one.szDescription);
        EXPECT_GT(uint32_t{stRec.uiSize}, 0u);
    }
}

TEST_F(Commits, ACommitWithoutItsFileLeavesNoCheckpoint)
{
    // An empty save result stands for a file that was not written. The update still returns
    // CFG_OK, so only bSaveCkp tells that there is no checkpoint.
    const CFG_CKP_SAVE_RESULT stSaved{};
    const CFG_CKP_UPDATE_REQ stReq{nullptr, nullptr, 3, CFG_CKP_KIND_COMMIT};
    EXPECT_EQ(CFG_UpdateCkpInfoOnCommit(SESSION, 1, &stReq, &stSaved, &stUpdate, 0, pstLocal), CFG_OK);
    EXPECT_EQ(stUpdate.bSaveCkp, 0u);
    EXPECT_EQ(pstCb->stNormalList.uiCount, 0u);
}

TEST_F(Commits, ARollbackWithoutHistoryMakesABaseOfItsOwn)
{
    uint32_t uiNew = 0;
    CFG_AllocNewCommitId(0, &uiNew, pstLocal);
    const CFG_CKP_SAVE_RESULT stSaved{0, WriteFile(uiNew, "rolled back")};
    const CFG_CKP_UPDATE_REQ stReq{nullptr, nullptr, uiNew, CFG_CKP_KIND_ROLLBACK};
    ASSERT_EQ(CFG_UpdateCkpInfoOnRollback(SESSION, 1, &stReq, &stSaved, &stUpdate, pstLocal), CFG_OK);
    EXPECT_EQ(BaseId(), UINT32_MAX); // one below 0
    EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(0));
    char szMember[64] = "";
    // The new commit is 0, and 0 - 1 wraps round to 4294967295 in 32 bits, which also gives the
    // base file its name.
    const std::string base = std::string(MNG) + "4294967295.chk";
    EXPECT_EQ(CMF_GetZipFileNameInZip(base.c_str(), szMember, sizeof(szMember)), CFG_OK);
    EXPECT_STREQ(szMember, "4294967295.chk"); // an archive's member has its name
    ASSERT_EQ(Restart(), CFG_OK);
    EXPECT_EQ(BaseId(), UINT32_MAX);
}

TEST_F(Commits, OnlyFilesThatNoListKnowsAreRubbish)
{
    for (uint32_t n = 0; n < 3; ++n)
        ASSERT_EQ(Commit(), CFG_OK);
    // 50 is now the base, so its file is known while that of 51 is not. The scan clears unknown
    // numbers from both directories but spares testrun_checkpoint.chk, whose name is not a number.
    CFG_ResetBaseCkp(0, 0, 50, pstLocal);
    WriteFile(7, "left over");
    for (const char *szMngFile : {"50.chk", "51.chk", "testrun_checkpoint.chk"})
        Put(std::string(MNG) + szMngFile, "x");
    EXPECT_EQ(CFG_DelCrapCkpTimeout(nullptr, pstLocal), CFG_OK);
    EXPECT_TRUE(IsIn(CKP, 0) && IsIn(CKP, 1) && IsIn(CKP, 2));
    EXPECT_FALSE(IsIn(CKP, 7));
    EXPECT_TRUE(IsIn(MNG, 50) && Exists(std::string(MNG) + "testrun_checkpoint.chk"));
    EXPECT_FALSE(IsIn(MNG, 51));
}

TEST_F(Commits, WhoReadsACheckpointKeepsItFromBeingDeleted)
{
    ASSERT_EQ(Commit(), CFG_OK);
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkp(0, 0, pstLocal);
    EXPECT_EQ(CFG_LockCkp(0, 0, CFG_CKP_LOCK_SHARE, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_LockCkp(0, 0, CFG_CKP_LOCK_EXCLUSIVE, pstLocal), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(CFG_UnlockCkp(pstCkp, CFG_CKP_LOCK_SHARE, pstLocal), CFG_OK);
    // An exclusive lock shuts out sharing but can be taken again while it is held. The single
    // unlock with CFG_CKP_LOCK_ALL then frees both.
    for (int n = 0; n < 2; ++n)
        EXPECT_EQ(CFG_LockCkp(0, 0, CFG_CKP_LOCK_EXCLUSIVE, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_LockCkp(0, 0, CFG_CKP_LOCK_SHARE, pstLocal), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(CFG_UnlockCkp(pstCkp, CFG_CKP_LOCK_ALL, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_LockCkp(0, 0, CFG_CKP_LOCK_SHARE, pstLocal), CFG_OK);
    // A number without a checkpoint gives an error of its own, so it can be told from one that is
    // busy.
    EXPECT_EQ(CFG_LockCkp(0, 9, CFG_CKP_LOCK_SHARE, pstLocal), CFG_ERR_RESERVEDF);
}

} // namespace

/*
 * Writes and reads the files that list the checkpoints, and checks which checkpoints are known
 * after a restart. Most tests commit through the scene, damage or move something on the disk, let
 * Restart() throw away the state in memory and compare the ids of the lists, the base and the next
 * number. Others build a file byte by byte from Head() and Rec() and hand it to
 * CFG_RestoreCkpCBProc(). Failures are ordered with PLT_FailNext() and have to be called off with
 * 0 before the disk is to work again.
 */
#include "checkpoint/rubbish_scan.h"
#include "platform/helpers/checkpoint_folder.h"
#include "platform/system/protected_file.h"
#include "scene.h"

#include <filesystem>
#include <functional>

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

class ManagementFile : public CheckpointTest
{
protected:
    static constexpr char NORMAL[] = "data/lr/checkpoint/commit_checkpoint.chk";
    static constexpr char LABELLED[] = "data/lr/checkpoint/label_commit_checkpoint.chk";

    // Seven characters of mark, the byte order, two zeros and the length of the extension make 12
    // bytes; an extension adds four, however long the head says it is. Head() thus has 16 bytes,
    // Head(1, 0) has 12, and Head(1, 9999) promises far more than follows.
    static std::string Head(uint8_t ucByteOrder = 1, uint16_t usExtLen = 4)
    {
        std::string head = std::string("@#!$%^*") + char(ucByteOrder) + std::string(2, '\0');
        if (ucByteOrder != 1)
            usExtLen = __builtin_bswap16(usExtLen);
        head.append(reinterpret_cast<const char *>(&usExtLen), 2);
        return usExtLen ? head + std::string("\1\0\0\0", 4) : head;
    }
    // With bReverse the number and the year are swapped; the other fields stay as they are. A
    // ulLen of 396 cuts the record down to the short form. It must not exceed the size of
    // CFG_CKP_REC, because the bytes are copied straight out of the structure.
    static std::string Rec(uint32_t uiCommitId, const char *szLabel = "", bool bReverse = false, size_t ulLen = 632)
    {
        CFG_CKP_REC stRec{};
        stRec.uiCommitId = bReverse ? __builtin_bswap32(uiCommitId) : uiCommitId;
        stRec.stTime.usYear = bReverse ? __builtin_bswap16(2024) : 2024;
        strcpy(stRec.UserLabel, szLabel);
        return {reinterpret_cast<const char *>(&stRec), ulLen};
    }
};

TEST_F(ManagementFile, KeepsEverythingOverARestart)
{
    for (const char *szLabel : {"", "a label", ""})
        ASSERT_EQ(Commit(szLabel), CFG_OK);
    // A copy, because Restart() gives up the lists before it reads them anew.
    const CFG_CKP_REC stBefore = CFG_GetCurCkp(0, 1, pstLocal)->stRec;
    // Nobody has ever made a base: the oldest checkpoint becomes it.
    ASSERT_EQ(Restart(), CFG_OK);
    EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(1, 2));
    EXPECT_EQ(BaseId(), 0u);
    EXPECT_EQ(pstCb->NextCommitId, 3u);
    // The whole record has to survive byte for byte, not just its number.
    EXPECT_EQ(memcmp(&stBefore, &CFG_GetCurCkp(0, 1, pstLocal)->stRec, sizeof(stBefore)), 0);
    ASSERT_EQ(Restart(), CFG_OK);
    EXPECT_EQ(BaseId(), 0u);
    EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(1, 2));

    // The base's file is lost.
    std::filesystem::remove(Real(std::string(MNG) + "0.chk"));
    // The copies go as well, or the base could be fetched back from there.
    std::filesystem::remove_all(Real("../runbak/data/lr/checkpoint"));
    ASSERT_EQ(Restart(), CFG_OK);
    // Checkpoint 1 leaves the normal list to become the base, but its label keeps it in the label
    // list.
    EXPECT_EQ(BaseId(), 1u);
    EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(2));
    EXPECT_THAT(Ids(pstCb->stLabelList), ElementsAre(1));
}

// The board loses its power, or the disk fails, at every step of a commit's bookkeeping.
TEST_F(ManagementFile, IsWholeWheneverWritingEnds)
{
    for (uint32_t n = 0; n < 3; ++n)
        ASSERT_EQ(Commit(), CFG_OK);
    for (PLT_FAIL enWhat : {PLT_FAIL_OPEN, PLT_FAIL_WRITE, PLT_FAIL_RENAME})
        for (uint32_t uiNth = 1; uiNth < 6; ++uiNth) {
            uint32_t uiNew = 0;
            ASSERT_EQ(CFG_AllocNewCommitId(0, &uiNew, pstLocal), CFG_OK);
            // The checkpoint's own file is written before the failure is ordered, so that the
            // failure meets the bookkeeping and not this file.
            const CFG_CKP_SAVE_RESULT stSaved{0, WriteFile(uiNew, "x")};
            const CFG_CKP_UPDATE_REQ stReq{nullptr, nullptr, uiNew, CFG_CKP_KIND_COMMIT};
            const uint32_t uiOldest = Ids(pstCb->stNormalList).front();
            stUpdate = {};
            PLT_FailNext(enWhat, uiNth);
            CFG_UpdateCkpInfoOnCommit(SESSION, 1, &stReq, &stSaved, &stUpdate, 0, pstLocal);
            // An order that was not used up would otherwise hit the Put() or the restart below.
            PLT_FailNext(enWhat, 0);
            // What a power cut leaves beside the file.
            Put(std::string(NORMAL) + ".cpnew", "@#!$%^*half of a rec");
            ASSERT_EQ(Restart(0), CFG_OK);
            // Either the old state or the new one is read: the oldest checkpoint still heads the
            // list or has become the base. Anything else would mean that checkpoints were lost.
            ASSERT_TRUE(BaseId() == uiOldest || Ids(pstCb->stNormalList).front() == uiOldest);
            ASSERT_GE(pstCb->NextCommitId, uiNew);
            ASSERT_FALSE(Exists(std::string(NORMAL) + ".cpnew"));
        }
}

TEST_F(ManagementFile, IsReadInEveryFormThatItHasHad)
{
    // Files 1 to 7 exist, so a record of 99 has no file and must be left out.
    for (uint32_t n = 1; n < 8; ++n)
        WriteFile(n, "x");
    const std::string one = Rec(1), two = Rec(2), three = Rec(3), base = Rec(0);
    struct Case {
        const char *szWhat, *szFile;
        std::string content;
        std::vector<uint32_t> ids;
        bool bStays; // the file itself
    };
    // The ids are expected in the order of the records, not sorted. A file with a broken form
    // gives an empty list and is removed, while a single record that is double or has lost its
    // file is just skipped. Among the labels an empty one and a lone "-" do not count, but "-d"
    // does.
    const Case CASES[] = {
        {"today's", NORMAL, Head() + two + three + one, {2, 3, 1}, true},
        {"no records", NORMAL, Head(), {}, true},
        {"the other byte order", NORMAL, Head(2) + Rec(2, "", true) + Rec(1, "", true), {2, 1}, true},
        {"short records", NORMAL, Head(1, 0) + Rec(2, "old", false, 396) + Rec(1, "", false, 396), {2, 1}, true},
        {"no head", NORMAL, Rec(2, "old", true, 396) + Rec(1, "", true, 396), {2, 1}, true},
        {"a record twice", NORMAL, Head() + two + two + one, {2, 1}, true},
        {"a lost file", NORMAL, Head() + Rec(99) + two, {2}, true},
        {"half a record", NORMAL, Head() + two + one.substr(1), {}, false},
        {"too short for a head", NORMAL, "123456789012345", {}, false},
        {"an extension beyond the end", NORMAL, Head(1, 9999), {}, false},
        {"labels", LABELLED, Head() + Rec(1, "a") + Rec(2, "-") + Rec(3, "") + Rec(4, "-d"), {1, 4}, true},
    };
    for (const Case &one : CASES) {
        SCOPED_TRACE(one.szWhat);
        const bool bNormal = one.szFile == std::string(NORMAL);
        DLL_LIST &stList = bNormal ? pstCb->stNormalList : pstCb->stLabelList;
        // The copy is removed too, so that no case can be answered with the content of the one
        // before.
        PLT_RemoveFile(one.szFile, PLT_FILE_WITH_COPY);
        Put(one.szFile, one.content);
        EXPECT_EQ(CFG_RestoreCkpCBProc(bNormal, pstCb, 0, pstLocal), CFG_OK);
        EXPECT_EQ(Ids(stList), one.ids);
        EXPECT_EQ(Exists(one.szFile), one.bStays);
        // A year read in the wrong byte order would not be 2024.
        for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(stList))
            EXPECT_EQ(uint16_t{stCkp.stRec.stTime.usYear}, 2024);
        // The next case must start with an empty list, since its ids are compared as a whole.
        CFG_ClearCkpListExt(&stList, pstLocal);
    }
}

TEST_F(ManagementFile, HasOneRecordMoreThanTheListAndNoLimitOfLabels)
{
    std::string records;
    for (uint32_t n = 0; n < 82; ++n) {
        WriteFile(n, "x");
        records += Rec(n, "label");
    }
    // 82 records are one too many for the normal list: the file is given up and removed, though
    // the call itself succeeds.
    Put(NORMAL, Head() + records);
    EXPECT_EQ(CFG_RestoreCkpCBProc(1, pstCb, 0, pstLocal), CFG_OK);
    EXPECT_FALSE(Exists(NORMAL));
    // Cutting off the first 632 bytes drops record 0 and leaves 81, which are accepted. The label
    // file keeps all 82.
    Put(NORMAL, Head() + records.substr(632));
    Put(LABELLED, Head() + records);
    for (uint32_t uiNormal : {0, 1})
        EXPECT_EQ(CFG_RestoreCkpCBProc(uiNormal, pstCb, 0, pstLocal), CFG_OK);
    EXPECT_EQ(pstCb->stNormalList.uiCount, 81u);
    EXPECT_EQ(pstCb->stLabelList.uiCount, 82u);
}

// A start that cannot read the lists must not cost the checkpoints.
TEST_F(ManagementFile, IsReadAgainBeforeAnythingIsDeleted)
{
    for (uint32_t n = 0; n < 3; ++n)
        ASSERT_EQ(Commit(), CFG_OK);
    PLT_FailNext(PLT_FAIL_READ, 1);
    EXPECT_NE(Restart(), CFG_OK);
    PLT_FailNext(PLT_FAIL_READ, 0);
    EXPECT_THAT(Ids(pstCb->stNormalList), IsEmpty());
    PLT_FailNext(PLT_FAIL_READ, 1);
    // The lists are still unread, so the clean-up has to read them first. As that fails again it
    // must give up, or it would take all files for rubbish.
    EXPECT_NE(CFG_DelCrapCkpProc(CFG_CKP_DIR, 0, pstLocal), CFG_OK);
    PLT_FailNext(PLT_FAIL_READ, 1);
    uint32_t uiNew = 0;
    CFG_AllocNewCommitId(0, &uiNew, pstLocal);
    PLT_FailNext(PLT_FAIL_READ, 0);
    EXPECT_EQ(uiNew, 3u); // overwrites no file
    // Now reading works: the commit finds the old checkpoints, the oldest becomes the base, and
    // the new one is recorded as 3.
    ASSERT_EQ(Commit(), CFG_OK);
    EXPECT_EQ(BaseId(), 0u);
    EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(1, 2, 3));
    // With the lists known, the clean-up may run and still has to spare the listed files.
    EXPECT_EQ(CFG_DelCrapCkpTimeout(nullptr, pstLocal), CFG_OK);
    EXPECT_TRUE(IsIn(MNG, 0) && IsIn(CKP, 1) && IsIn(CKP, 2) && IsIn(CKP, 3));
}

TEST_F(ManagementFile, ALoneBaseIsForgottenByABoardThatStartsWork)
{
    ASSERT_EQ(Commit(), CFG_OK);
    ASSERT_EQ(Restart(0), CFG_OK); // the standby takes over
    EXPECT_EQ(BaseId(), 0u);
    // Writes a management file for a base with no other checkpoint behind it.
    ASSERT_EQ(CFG_SaveNomalCkpMngInfo(0, pstCb, pstLocal), CFG_OK);
    ASSERT_EQ(Restart(1), CFG_OK);
    EXPECT_EQ(pstCb->pstBase, nullptr);
    // The base and its file are gone, but its number 0 is not given out again.
    EXPECT_EQ(pstCb->NextCommitId, 1u);
    EXPECT_FALSE(IsIn(MNG, 0));
}

TEST_F(ManagementFile, ALostCheckpointComesBackFromItsCopies)
{
    for (uint32_t n = 0; n < 4; ++n)
        ASSERT_EQ(Commit(), CFG_OK);
    // Takes a checkpoint's file away from its place and leaves it under the name of a copy.
    auto move = [&](uint32_t uiCommitId, const std::string &to) {
        std::filesystem::create_directories(std::filesystem::path(Real(to)).parent_path());
        std::filesystem::rename(Real(CKP + std::to_string(uiCommitId) + ".chk"), Real(to));
    };
    move(1, std::string(CKP) + "1.chk.cptmp");
    // The .cptmp copy is tried first. Its content does not fit the record, so checkpoint 2 is lost
    // although a good .cpbak lies beside it.
    Put(std::string(CKP) + "2.chk.cptmp", "something else");
    move(2, std::string(CKP) + "2.chk.cpbak"); // not tried after a wrong newer copy
    move(3, "../runbak/home/$_checkpoint/3.chk");
    ASSERT_EQ(Restart(), CFG_OK);
    EXPECT_EQ(BaseId(), 0u);
    EXPECT_THAT(Ids(pstCb->stNormalList), ElementsAre(1, 3));
    // The copy was put back in its place, not merely read where it lay.
    EXPECT_TRUE(IsIn(CKP, 3));
}

// The names are the same in all of them.
TEST_F(ManagementFile, EachVirtualSystemHasCopiesOfItsOwn)
{
    constexpr uint32_t VS = 3;
    CFG_VS_COMM_CB *pstVs = DEP_VsCommCBInsert(pstLocal->uiLrID, VS, pstLocal);
    pstVs->uiVsMode = 1;
    // The folder VS_third gets its name from here, so it has to be set before the folders are
    // made.
    strcpy(pstVs->acVsName, "third");
    ASSERT_EQ(CFG_MakeCkpDirReady(VS, pstLocal), CFG_OK);
    Put(NORMAL, "of all");
    Put("data/lr/checkpoint/VS_third/commit_checkpoint.chk", "of the third");
    for (uint32_t uiVsId : {0u, VS})
        EXPECT_EQ(CFG_SyncCkpMngFile2bak(CFG_CKP_MNG_FILE, uiVsId), CFG_OK);
    // The asterisk must stay within the copies of this virtual system; those of system 0 are
    // looked at next.
    EXPECT_EQ(CFG_DelCkpFromBak("*", CFG_CKP_MNG_DIR, VS), CFG_OK);
    EXPECT_EQ(Content("../runbak/data/lr/checkpoint/commit_checkpoint.chk"), "of all");
    EXPECT_FALSE(Exists("../runbak/data/lr/checkpoint/VS_third/commit_checkpoint.chk"));
    char szPath[256];
    // A name with a path in it gets no full path.
    EXPECT_NE(CFG_GetTargetCkpMngFileFullPath(szPath, "../../app/config.dat", 0), CFG_OK);
}

} // namespace

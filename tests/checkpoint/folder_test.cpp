/*
 * Empties the checkpoint folders in two ways and looks at what is left on the disk. SetUp() makes
 * two commits, so that files 0 and 1 lie in one folder and a management file in the other.
 * CFG_ClearAllCkpDir() renames them to .cpbak, from where CFG_RestoreCkpCB() brings the list back;
 * the other road deletes them for good. Files() shows the names in between.
 */
#include "checkpoint/checkpoint_folder.h"

#include <gmock/gmock.h>

#include "frame/folder.h"
#include "scene.h"

using testing::UnorderedElementsAre;

namespace
{

class CheckpointFolders : public CheckpointTest
{
protected:
    void SetUp() override
    {
        CheckpointTest::SetUp();
        ASSERT_EQ(Commit(), CFG_OK);
        ASSERT_EQ(Commit("named"), CFG_OK);
    }
    static std::vector<std::string> Files(const char *szFolder)
    {
        std::vector<std::string> names;
        for (const FolderEntry &file : FilesLike(std::string(szFolder) + "*"))
            names.push_back(file.name);
        return names;
    }
};

// What a board that becomes the standby does, and what brings its checkpoints back.
TEST_F(CheckpointFolders, FilesAreSetAsideUntilTheBoardWorksAgain)
{
    // The second round finds names that already end in .cpbak and has to leave them so, without a
    // second suffix.
    for (int times = 0; times < 2; ++times) {
        EXPECT_EQ(CFG_ClearAllCkpDir(pstLocal, 1), CFG_OK);
        EXPECT_THAT(Files(CKP), UnorderedElementsAre("0.chk.cpbak", "1.chk.cpbak"));
        EXPECT_THAT(Files(MNG), UnorderedElementsAre("commit_checkpoint.chk.cpbak"));
    }
    // With the list in memory emptied, what is restored must come from the files.
    EXPECT_EQ(CFG_ClearAllCkpList(pstLocal), CFG_OK);
    EXPECT_EQ(pstCb->stNormalList.uiCount, 0u);
    EXPECT_EQ(CFG_RestoreCkpCB(1, 0, pstLocal), CFG_OK);
    EXPECT_EQ(BaseId(), 0u); // there was none: the oldest takes its place
    EXPECT_EQ(Ids(pstCb->stNormalList), std::vector<uint32_t>{1});

    // Without the wish for copies only old ones go.
    const std::vector<std::string> before = Files(CKP);
    EXPECT_EQ(CFG_ClearAllCkpDir(pstLocal, 0), CFG_OK);
    EXPECT_EQ(Files(CKP), before);
}

TEST_F(CheckpointFolders, AClearedFolderSaysWhyItIsEmpty)
{
    EXPECT_EQ(CFG_ProtectAllCheckpointFile(pstLocal), CFG_OK);
    EXPECT_EQ(CFG_ChmodCheckpointMngFile(pstLocal), CFG_OK);
    // Deleting has to fail here, otherwise the protection did nothing.
    EXPECT_NE(KEL_VFS_DeleteFile((std::string(CKP) + "0.chk").c_str()), CFG_OK);
    EXPECT_EQ(CFG_CkpDelOrBakVsCkpDir(0, 0, 0, pstLocal), CFG_OK); // lifts the protection, too
    EXPECT_EQ(CFG_ClearVsCkpDir(0, 0, 1, pstLocal), CFG_OK);
    EXPECT_THAT(Files(CKP), UnorderedElementsAre("readme.txt"));
    EXPECT_THAT(Files(MNG), UnorderedElementsAre());
}

} // namespace

// Checkpoints of a whole board, beyond its restarts.
#include <filesystem>

#include "tests/fixture/board.h"

#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "frame/list.h"

namespace
{

using testing::ElementsAre;

class CheckpointRestart : public BoardScenario
{
protected:
    // Gives each listed checkpoint as its number and description, for instance "1 9200", and
    // checks on the way that its file exists.
    std::vector<std::string> Checkpoints() const
    {
        std::vector<std::string> texts;
        for (const CFG_CKP_INFO &checkpoint : ListOf<CFG_CKP_INFO>(CFG_GetCurVsCkpCb(0, Local())->stNormalList)) {
            char name[CFG_CKP_FILE_NAME_LEN], path[256];
            CFG_GetCkpFileName(checkpoint.stRec.uiCommitId, name, sizeof name);
            EXPECT_EQ(CFG_GetTargetCkpFileFullPath(path, name, 0), 0u);
            EXPECT_TRUE(std::filesystem::exists(Real(path))) << path;
            texts.push_back(std::to_string(checkpoint.stRec.uiCommitId) + " " + checkpoint.stRec.Descrip);
        }
        return texts;
    }
};

TEST_F(CheckpointRestart, CheckpointsAreThereAgain)
{
    {
        // The block ends the user's session before the board restarts.
        User user(*this);
        for (const char *mtu : {"9100", "9200"}) {
            EXPECT_EQ(user.Edit("port port1 mtu " + std::string(mtu)), 0u);
            // The description tells the checkpoints apart in the list, and the label is what the
            // second one is looked up by after the restart.
            EXPECT_EQ(user.Commit({.description = mtu, .label = "to " + std::string(mtu)}), 0u);
        }
    }
    ASSERT_THAT(Checkpoints(), ElementsAre("0 9100", "1 9200"));
    Restart(); // which may have a checkpoint taken of what it has started with
    EXPECT_THAT(Checkpoints(), testing::IsSupersetOf({"0 9100", "1 9200"}));
    // The length counts the closing zero: seven characters of "to 9200" and one more.
    const CFG_CKP_INFO *labelled = CFG_GetCurCkpByLabel(0, "to 9200", 8, Local());
    ASSERT_NE(labelled, nullptr);
    // The label still leads to the second commit, not to a checkpoint taken at the restart.
    EXPECT_EQ(labelled->stRec.uiCommitId, 1u);
}

} // namespace

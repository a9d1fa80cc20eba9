// Checkpoints on a standby, which protects every file that it gets, and on a board that has been one.
#include <filesystem>

#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/delete_checkpoint.h"
#include "query/action.h"
#include "tests/fixture/pair.h"

namespace
{

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Drives commits, deletions, clearings and daily checkpoints on the active board, and then looks
// at the other board's disk or starts that board alone. A test opens a session, commits through
// the helpers here, and calls Fill so that the other board joins as standby. Whatever precedes
// Fill reaches it by the batch, and whatever follows reaches it commit by commit. The counter
// behind the edits belongs to the fixture, so its values run on over several users in one test.
class StandbyCheckpoints : public BoardPair
{
protected:
    static constexpr uint32_t MINUTE_MS = 60000;

    // The counter goes up before each edit, so a test's first commit sets 2001 and none of them is
    // empty.
    void Commit(User &user, uint32_t times = 1)
    {
        for (; times > 0; --times) {
            EXPECT_EQ(user.Edit("port port1 mtu " + std::to_string(++mtu)), 0u);
            EXPECT_EQ(Ask(user.Session().Commit(), MINUTE_MS).result, 0u);
        }
    }
    uint32_t Delete(User &user, uint32_t number)
    {
        return Ask(user.Session().Act(CFG_ACTION_DEL_CKP, board::BytesOf(number), 1), MINUTE_MS).result;
    }
    // Of both areas of the other board.
    std::vector<std::string> ItsBases() const
    {
        // Names that do not begin with a digit are passed over. With one base in each area the
        // result has two entries, that of "run" first.
        std::vector<std::string> names;
        for (const char *area : {"run", "runbak"})
            for (const auto &entry :
                 std::filesystem::directory_iterator(other.Folder() + "/qebv8/os/" + area + "/data/lr/checkpoint"))
                if (isdigit(entry.path().filename().string()[0]))
                    names.push_back(entry.path().filename());
        return names;
    }
    uint32_t mtu = 2000;
};

TEST_F(StandbyCheckpoints, AReplacedBaseGoesThereToo)
{
    User user(*this);
    Commit(user, CFG_CKP_MAX_NUM);
    Fill();
    Commit(user, 3);
    EXPECT_THAT(ItsBases(), ElementsAre("2.chk", "2.chk"));
    EXPECT_EQ(Delete(user, 2), 0u);
    EXPECT_THAT(ItsBases(), ElementsAre("4.chk", "4.chk"));
    EXPECT_TRUE(Alike());
}

// Its start forgets a base that stands alone, and the first commit makes one of the same number.
TEST_F(StandbyCheckpoints, AFormerStandbyWithOnlyABaseCanCommit)
{
    Fill();
    {
        User user(*this);
        Commit(user, 3);
        ASSERT_EQ(Delete(user, 3), 0u);
    }
    StartOtherAlone();
    User user(*this);
    Commit(user, 2);
    // The commits before the start gave 2001 to 2003 and the two after it 2004 and 2005, so going
    // back two must give 2003.
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 2}), MINUTE_MS).result, 0u);
    EXPECT_THAT(Running(), HasSubstr("port1 mtu 2003"));
}

TEST_F(StandbyCheckpoints, WhatWasClearedCanBeHadBackOnTheOtherBoard)
{
    Fill();
    {
        User user(*this), atOnce(*this, true);
        Commit(user);
        EXPECT_EQ(atOnce.Edit("port port5 descr late"), 0u);
        CFG_CLEAR_IF_CFG_ACTION clear{};
        strcpy(clear.szIfName, "port5");
        strcpy(reinterpret_cast<char *>(clear.aucData80), "undo port port5\n");
        EXPECT_EQ(Ask(user.Session().Act(CFG_ACTION_CLEAR_PART, board::BytesOf(clear), 8), MINUTE_MS).result, 0u);
        Pass(MINUTE_MS);
        EXPECT_THAT(Running(), Not(HasSubstr("port5")));
        EXPECT_TRUE(Alike());
    }
    StartOtherAlone();
    User user(*this);
    // Going back one commit undoes the clearing, so the other board must have its checkpoint and
    // the cleared lines on its own disk.
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), MINUTE_MS).result, 0u);
    EXPECT_THAT(Running(), HasSubstr("port port5 descr late"));
}

TEST_F(StandbyCheckpoints, DeletingAllTakesTheAutomaticOnesThereToo)
{
    auto automatic = [&] {
        return std::ranges::count_if(DurableFiles(other.Folder()),
                                     [](const auto &file) { return file.first.find("SYSTEM_") != std::string::npos; });
    };
    Fill();
    {
        User user(*this);
        EXPECT_EQ(user.Edit("autocheckpoint 0 hour 2 minute 30"), 0u);
        Commit(user);
        EXPECT_EQ(user.End(), 0u);
    }
    // Any 24 hours contain 02:30 once, hence exactly one automatic checkpoint.
    Pass(24 * 60 * MINUTE_MS);
    EXPECT_EQ(automatic(), 1);
    User user(*this);
    EXPECT_EQ(Delete(user, CFG_DEL_CKP_ALL), 0u);
    EXPECT_EQ(automatic(), 0);
}

} // namespace

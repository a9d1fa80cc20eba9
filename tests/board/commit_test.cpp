// What a user of the board sees of his edits and commits.
#include "tests/fixture/board.h"

using testing::HasSubstr;
using testing::Not;

namespace
{

TEST_F(BoardScenario, ACommitChangesTheRunningConfiguration)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100 descr uplink"), 0u);
    EXPECT_TRUE(user.Reply().HasChanges());
    // Until the commit the edit is known to the session alone.
    EXPECT_THAT(Running(), Not(HasSubstr("9100")));
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100 descr uplink"));
    EXPECT_THAT(Host().App().Told(), testing::Contains("set port port1 9100 uplink 0"));
}

TEST_F(BoardScenario, DiscardedEditsAreGone)
{
    User user(*this);
    EXPECT_EQ(user.Edit("undo port port1"), 0u);
    EXPECT_EQ(user.Discard(), 0u);
    // The second edit shows that the session goes on after the discard. Had the deletion of port1
    // survived, this commit would carry it out.
    EXPECT_EQ(user.Edit("port port9"), 0u);
    EXPECT_EQ(user.Validate(), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port port1"), HasSubstr("port port9")));
}

TEST_F(BoardScenario, AScriptedObjectIsCommittedAsPorts)
{
    User user(*this);
    EXPECT_EQ(user.Edit("bundle b count 2"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    // The bundle with count 2 becomes two ports, numbered from 1 behind its name.
    EXPECT_THAT(Running(), HasSubstr("port b-1\nport b-2\n"));
}

// Each of the two ways in which a partner refuses a commit leaves everything as it was.
TEST_F(BoardScenario, ARefusedCommitChangesNothing)
{
    std::string before = Running();
    // The first line names a port that is not there, the second asks for a speed that is refused.
    // Both are accepted as edits, and the commit is what fails.
    for (const char *line : {"portaddr #99 10.0.0.1", "port port1 speed 500000"}) {
        User user(*this);
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_NE(user.Commit(), 0u);
        EXPECT_EQ(Running(), before) << line;
        // A session whose commit was refused can still discard and end.
        EXPECT_EQ(user.Discard(), 0u);
        EXPECT_EQ(user.End(), 0u);
    }
}

TEST_F(BoardScenario, AOneStageEditIsEffectiveAtOnce)
{
    // With this flag the edit takes effect without any call of Commit.
    User user(*this, true);
    EXPECT_EQ(user.Edit("port port1 descr now"), 0u);
    EXPECT_THAT(Running(), HasSubstr("descr now"));
}

} // namespace

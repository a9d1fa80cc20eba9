// Edits that are committed at once, on a whole board.
#include "tests/fixture/board.h"

using testing::HasSubstr;
using testing::Not;

namespace
{

class ImmediateCommit : public BoardScenario
{
};

TEST_F(ImmediateCommit, AOneStageSessionCommitsEachEdit)
{
    User user(*this, true);
    // The session is opened for one stage, so the edit shows in the running configuration without
    // a commit.
    EXPECT_EQ(user.Edit("port port5 mtu 9000"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port5 mtu 9000"));
    EXPECT_EQ(user.Edit("bundle b count 2"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port b-2"));
    EXPECT_EQ(user.Edit("portaddr port5 10.0.0.10 mask 8"), 0u);
    // The address refers to port5, so the deletion is refused and the port keeps its mtu.
    EXPECT_NE(user.Edit("undo port port5"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port5 mtu 9000"));
    // Between edits such a session holds no candidate database.
    EXPECT_EQ(DEP_GetSessionCB(user.Id())->uiCandidateConfigDataID, CFG_DB_NONE);

    User other(*this);
    EXPECT_EQ(other.Edit("port port6"), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port port6")));
    EXPECT_EQ(other.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port6"));
}

// It goes with the commit before it, and one that has not come into force is none.
TEST_F(ImmediateCommit, OnlyOneThatHasSucceededCountsForARollback)
{
    // Rolling back two commits takes port c and the one before it. In row one that is single1, so
    // port b1 stays. In row two the refused edit does not count, so port b2 goes and a2 is the
    // newest left.
    const struct {
        const char *edit;
        uint32_t result;
        const char *left;
    } cases[] = {{"port single1", 0, "port b1"},
                 {"port refused speed 400001", CFG_ERR_ROLLBACK_SUCCESS, "port a2"}}; // by an application
    // Both sessions serve both rows, and the number in the port names keeps the rows apart.
    User user(*this), program(*this, true);
    for (const std::string number : {"1", "2"}) {
        const auto &[edit, result, left] = cases[std::stoi(number) - 1];
        const auto Commit = [&](const char *port) {
            EXPECT_EQ(user.Edit(port + number), 0u);
            EXPECT_EQ(user.Commit(), 0u);
        };
        Commit("port a"), Commit("port b");
        EXPECT_EQ(program.Edit(edit), result);
        Commit("port c");
        EXPECT_EQ(Ask(user.Session().Rollback({.commits = 2}), 60000).result, 0u);
        const std::string running = Running();
        EXPECT_THAT(running, HasSubstr("port a" + number));
        // Port b has to be there exactly when the row names it as the newest one left.
        EXPECT_EQ(running.find("port b" + number) != running.npos, left == "port b" + number);
        EXPECT_THAT(running, Not(HasSubstr("port c" + number)));
    }
}

} // namespace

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
    EXPECT_EQ(user.Edit("port port5 mtu 9000"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port5 mtu 9000"));
    EXPECT_EQ(user.Edit("bundle b count 2"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port b-2"));
    EXPECT_EQ(user.Edit("portaddr port5 10.0.0.10 mask 8"), 0u);
    EXPECT_NE(user.Edit("undo port port5"), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port5 mtu 9000"));
    EXPECT_EQ(DEP_GetSessionCB(user.Id())->uiCandidateConfigDataID, CFG_DB_NONE);

    User other(*this);
    EXPECT_EQ(other.Edit("port port6"), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port port6")));
    EXPECT_EQ(other.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port6"));
}

} // namespace

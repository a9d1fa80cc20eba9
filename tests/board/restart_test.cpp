// What a user sees of the whole configuration: saved, restored, rolled back. Disabled until the
// component can do it: whoever builds the save or the rollback removes the mark.
#include "tests/fixture/board.h"

using testing::HasSubstr;

namespace
{

TEST_F(BoardScenario, DISABLED_WhatWasCommittedSurvivesAPowerCut)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 descr kept"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("descr kept"));
}

TEST_F(BoardScenario, DISABLED_ASavedConfigurationIsRestored)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 descr saved"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Ask(user.Session().Save("mine.dat"), 60000).result, 0u);
    EXPECT_EQ(Ask(user.Session().SetStartup("mine.dat"), 60000).result, 0u);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("descr saved"));
}

TEST_F(BoardScenario, DISABLED_ARollbackBringsTheConfigurationBack)
{
    User user(*this);
    std::string before = Running();
    EXPECT_EQ(user.Edit("port port1 descr wrong"), 0u);
    EXPECT_EQ(user.Edit("undo port port0"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Ask(user.Session().Rollback(1), 60000).result, 0u);
    EXPECT_EQ(Running(), before);
}

} // namespace

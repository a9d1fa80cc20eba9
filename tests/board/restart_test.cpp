// What a user sees of the whole configuration: saved, restored, rolled back.
#include <fstream>

#include "platform/system/system.h"
#include "tests/fixture/board.h"

using testing::HasSubstr;

namespace
{

// Drives saving, choosing a startup file, restarting and rolling back through a user's session,
// and judges the outcome by the text of the running configuration. Requests are expected to answer
// 0, apart from the one for a startup file that was changed by hand. In the first test the commits
// come after the saves, so the saved file alone could not bring them back.
TEST_F(BoardScenario, WhatWasCommittedSurvivesAPowerCut)
{
    User user(*this);
    EXPECT_EQ(Ask(user.Session().Save("mine.dat"), 60000).result, 0u);
    EXPECT_EQ(Ask(user.Session().SetStartup("mine.dat"), 60000).result, 0u);
    EXPECT_EQ(user.Edit("port port1 descr kept"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("descr kept"));

    // A save empties the points' log, which must go on all the same.
    User next(*this);
    EXPECT_EQ(next.Edit("port port1 descr saved"), 0u);
    EXPECT_EQ(next.Commit(), 0u);
    EXPECT_EQ(Ask(next.Session().Save("mine.dat"), 60000).result, 0u);
    EXPECT_EQ(next.Edit("port port1 descr unsaved"), 0u);
    EXPECT_EQ(next.Commit(), 0u);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("descr unsaved"));
}

TEST_F(BoardScenario, ASavedConfigurationIsRestored)
{
    for (const std::string name : {"mine.dat", "mine.zip", "mine.cfg"}) {
        User user(*this);
        // The file's own name becomes the description, so what the pass before left running, such
        // as "descr mine.dat", cannot satisfy the check for mine.zip.
        EXPECT_EQ(user.Edit("port port1 descr " + name), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(Ask(user.Session().Save(name), 60000).result, 0u) << name;
        EXPECT_EQ(Ask(user.Session().SetStartup(name), 60000).result, 0u) << name;
        Restart();
        EXPECT_THAT(Running(), HasSubstr("descr " + name));
    }
}

TEST_F(BoardScenario, AFileChangedOutsideIsNoStartupFile)
{
    User user(*this);
    for (const char *name : {"mine.cfg", "mine.zip", "mine.dat"}) {
        EXPECT_EQ(Ask(user.Session().Save(name), 60000).result, 0u) << name;
        EXPECT_EQ(Ask(user.Session().SetStartup(name), 60000).result, 0u) << name; // signs it
        EXPECT_EQ(Ask(user.Session().SetStartup(name), 60000).result, 0u) << name; // and knows it again
    }
    // Appending keeps the signed text and adds one line. The same name answered 0 in the loop, so
    // the refusal comes from this line.
    std::ofstream(Real("home/mine.cfg"), std::ios::app) << "port port9\n";
    EXPECT_EQ(Ask(user.Session().SetStartup("mine.cfg"), 60000).result, 0x00801FE4u);
}

TEST_F(BoardScenario, ARollbackBringsTheConfigurationBack)
{
    User user(*this);
    std::string before = Running();
    EXPECT_EQ(user.Edit("port port1 descr wrong"), 0u);
    EXPECT_EQ(user.Edit("undo port port0"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), 60000).result, 0u);
    // Comparing the whole text also proves that the deleted port0 is back, not just the old
    // description.
    EXPECT_EQ(Running(), before);
}

} // namespace

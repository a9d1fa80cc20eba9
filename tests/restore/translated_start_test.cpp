// A text becomes a database on one board, and another start needs no text any more.
#include <cstdlib>
#include <filesystem>

#include "restore/chain.h"
#include "tests/fixture/board.h"

using testing::HasSubstr;

namespace
{

// Runs the whole way with real sessions: save a text, start from it, let the translator save a
// database, and start again with that database in place of the text.
class TranslatedStart : public BoardScenario
{
protected:
    void TearDown() override
    {
        // The environment belongs to the process, so a test that stops early would otherwise turn
        // the following ones into translators.
        unsetenv("PLT_CFG_TRANS");
        BoardScenario::TearDown();
    }
    uint32_t Save(User &user, const std::string &name) { return Ask(user.Session().Save(name), 60000).result; }
    // Without the database that every save leaves beside the text.
    void StartFromText()
    {
        // The board goes down before its databases are removed. Both copies have to go, because
        // either could be loaded instead of the text.
        SwitchOff();
        std::filesystem::remove(Real("data/app/config.dat"));
        std::filesystem::remove(Real("../runbak/data/app/config.dat"));
        Start();
    }
    uint32_t StartedFrom() const { return CFG_GetLrCtrlCB(0, 0, Local())->uiRestoreType; }
};

TEST_F(TranslatedStart, WhatTheTranslatorSavesIsLoadedInsteadOfTheText)
{
    {
        // The block ends the user's session before the board is switched off.
        User user(*this);
        EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(Save(user, "mine.cfg"), 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.cfg"), 60000).result, 0u);
    }
    StartFromText();
    // Shows that without the saved databases the text really is used, so the different type at the
    // end can only come from the translated file.
    EXPECT_EQ(StartedFrom(), CFG_RESTORE_FROM_TEXT);
    setenv("PLT_CFG_TRANS", "1", 1);
    {
        User user(*this);
        EXPECT_EQ(Save(user, "cfgTransTarget.dat"), 0u);
    }
    unsetenv("PLT_CFG_TRANS");
    // The save puts the result into home, while a start looks for it in data/app.
    std::filesystem::copy(Real("home/cfgTransTarget.dat"), Real("data/app/cfgTransTarget.dat"));
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "mine.cfg", Local()), CFG_OK);
    StartFromText();
    EXPECT_EQ(StartedFrom(), CFG_RESTORE_FROM_CFG2DB);
    // The mtu was edited by hand at the beginning, so it must have come through the text and the
    // translation unchanged.
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9100"));
}

} // namespace

// The board saves its configuration by itself.
#include "board/language/configuration_file.h"
#include "file/domain.h"
#include "file/save/unsaved_alarm.h"
#include "frame/state/auto_save_settings.h"
#include "platform/depository/system_state.h"
#include "platform/system/startup.h"
#include "tests/fixture/board.h"

using testing::HasSubstr, testing::Not;

namespace
{

class AutomaticSaveScenario : public BoardScenario
{
protected:
    static constexpr uint32_t MINUTE = 60000;

    void Pass(uint32_t ms)
    {
        Run([] { return false; }, ms);
    }
    // What the next start would read.
    std::string Saved() const
    {
        char name[128] = "", path[256] = "";
        std::string text;
        if (CFG_GetNextStartupFile(Local()->uiLrID, 0, name, Local()) == CFG_OK && *name &&
            CFG_MakeStartupFullPath(Local()->uiLrID, 0, name, path, Local()) == CFG_OK)
            board::ReadTextFile(path, text);
        return text;
    }
    void Configure(User &user, const std::string &line)
    {
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
    }
};

// Nobody has ever saved this board: its first commit is saved at once, which gives it a startup
// file; later ones wait.
TEST_F(AutomaticSaveScenario, AChangeIsSavedAtTheEndOfItsDelay)
{
    User user(*this);
    EXPECT_EQ(Saved(), "");
    Configure(user, "autosave 0 delayed 1 delay 2 cpu 100");
    Pass(1000);
    EXPECT_THAT(Saved(), HasSubstr("autosave 0"));
    Configure(user, "port port1 mtu 9100");
    Pass(2 * MINUTE - 5000);
    EXPECT_THAT(Saved(), Not(HasSubstr("mtu 9100")));
    Pass(10000);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
    Restart();
    EXPECT_THAT(Running(), HasSubstr("mtu 9100"));
    EXPECT_THAT(Running(), HasSubstr("autosave 0"));
}

TEST_F(AutomaticSaveScenario, DeletedSettingsSaveNothingUntilTheyAreMadeAgain)
{
    const std::string settings = "autosave 0 delayed 1 delay 2 cyclic 1 interval 10 cpu 100";
    User user(*this);
    Configure(user, settings);
    Pass(1000);
    Configure(user, "undo autosave 0");
    Configure(user, "port port1 mtu 9100");
    PLT_Advance(40 * MINUTE);
    EXPECT_THAT(Saved(), Not(HasSubstr("mtu 9100")));
    Configure(user, "autosave 0 cyclic 1 interval 10 cpu 100");
    PLT_Advance(11 * MINUTE);
    EXPECT_THAT(Saved(), HasSubstr("mtu 9100"));
}

TEST_F(AutomaticSaveScenario, ATimeThatNoTimerCanKeepIsRefused)
{
    User user(*this);
    for (const char *times : {"cyclic 1 interval 0", "cyclic 1 interval 71583", "delayed 1 delay 71583"}) {
        EXPECT_EQ(user.Edit(std::string("autosave 0 ") + times), 0u);
        EXPECT_NE(user.Commit(), 0u) << times;
        EXPECT_THAT(Running(), Not(HasSubstr("autosave")));
        user.Discard();
    }
}

// In this test scene a day has a minute. A week without a save raises the alarm, a save ends it.
TEST_F(AutomaticSaveScenario, AWeekWithoutASaveRaisesAnAlarm)
{
    constexpr uint32_t SHORT_DAYS = 127;
    DEP_SetStubTestScene(SHORT_DAYS);
    User user(*this);
    Configure(user, "port port1 mtu 9100"); // the first one is saved at once
    Pass(1000);
    Configure(user, "port port1 mtu 9200");
    Pass(6 * MINUTE);
    EXPECT_FALSE(CFG_IsUnsavedAlarmExist(0, Local()));
    Pass(2 * MINUTE);
    EXPECT_TRUE(CFG_IsUnsavedAlarmExist(0, Local()));
    for (int i = 0; i < 2; ++i) { // the second time it is the next startup file that is written
        EXPECT_EQ(Ask(user.Session().Save("mine.dat"), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.dat"), MINUTE).result, 0u);
    }
    EXPECT_FALSE(CFG_IsUnsavedAlarmExist(0, Local()));
    Pass(8 * MINUTE);
    EXPECT_FALSE(CFG_IsUnsavedAlarmExist(0, Local()));
}

} // namespace

// The board saves its configuration by itself.
#include "file/domain.h"
#include "frame/auto_save_settings.h"
#include "platform/system/startup.h"
#include "tests/fixture/board.h"

using testing::HasSubstr;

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
    std::string NextStartupFile() const
    {
        char name[128] = "";
        CFG_GetNextStartupFile(Local()->uiLrID, 0, name, Local());
        return name;
    }
    void Configure(User &user, const std::string &line)
    {
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
    }
};

// Nobody has ever saved this board: the first automatic save also gives it its startup file.
TEST_F(AutomaticSaveScenario, AChangeIsSavedAtTheEndOfItsDelay)
{
    User user(*this);
    Configure(user, "autosave 0 delayed 1 delay 2 cpu 100");
    Configure(user, "port port1 mtu 9100");
    Pass(2 * MINUTE - 5000);
    EXPECT_EQ(NextStartupFile(), "");
    Pass(10000);
    EXPECT_EQ(NextStartupFile(), "qebcfg.zip");
    Restart();
    EXPECT_THAT(Running(), HasSubstr("mtu 9100"));
    EXPECT_THAT(Running(), HasSubstr("autosave 0"));
}

} // namespace

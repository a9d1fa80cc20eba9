// A text becomes a database in a program of its own, and the board that has asked needs no text any more.
#include "tests/fixture/translating.h"

using testing::AllOf;
using testing::HasSubstr;

namespace
{

class Translator : public Translating<BoardScenario>
{
    const ResultQueueTurn turn;
};

class Translated : public Translator, public testing::WithParamInterface<const char *>
{
};

TEST_P(Translated, IsLoadedInsteadOfTheText)
{
    Configure({"port port1 mtu 9100", "bundle b count 2"}, GetParam());
    const std::string saved = Running();
    Begin();
    Translate(GetParam());
    TellSuccess();
    EXPECT_TRUE(HasEnded());
    EXPECT_THAT(Content(STATUS), AllOf(HasSubstr("stage:finish"), HasSubstr("result:success"), HasSubstr("num:0")));
    LeaveOnlyText();
    Start();
    EXPECT_EQ(StartedFrom(), CFG_RESTORE_FROM_CFG2DB);
    EXPECT_EQ(Running(), saved);
    // It is no longer that of the startup file.
    Configure({"port port2"}, GetParam());
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port2"));
}
INSTANTIATE_TEST_SUITE_P(Texts, Translated, testing::Values("mine.cfg", "mine.zip"));

class VirtualTranslator : public Translator
{
protected:
    VirtualTranslator() { models = board::VirtualProduct(); }
};

TEST_F(VirtualTranslator, TakesTheFilesOfVirtualSystemsAlong)
{
    Configure({"vscontainer 3 mode 1 name red state 1"}, "mine.cfg");
    {
        User user(*this, false, {.vs = 3});
        EXPECT_EQ(user.Edit("vlan 3 17"), 0u);
        EXPECT_EQ(Ask(user.Session().Commit(), ENOUGH_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().Save("red.cfg"), ENOUGH_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("red.cfg"), ENOUGH_MS).result, 0u);
    }
    Begin();
    Translate();
    TellSuccess();
    EXPECT_TRUE(HasEnded());
    EXPECT_THAT(Content(STATUS), HasSubstr("result:success"));
    LeaveOnlyText();
    Start();
    EXPECT_EQ(StartedFrom(), CFG_RESTORE_FROM_CFG2DB);
    EXPECT_THAT(Running(3), HasSubstr("vlan 3 17"));
}

TEST_F(Translator, AnOverloadEndsTheTranslation)
{
    Begin();
    const uint32_t begins[] = {1, 1};
    PLT_PostHa(PLT_HA_OVERLOAD, begins, sizeof begins);
    EXPECT_TRUE(HasEnded());
    EXPECT_THAT(Content(STATUS), HasSubstr("stage:abort"));
    if (HasFailure())
        TellSuccess();
}

} // namespace

// A text becomes a database in a program of its own, and the board that has asked needs no text any more.
#include "board/console/start.h"
#include "tests/fixture/translating.h"
#include "vs/life_cycle.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace
{

// Each test takes the same path: it configures a board, lets a translation of the text run between
// Begin and HasEnded, and where a start follows, leaves only the text and starts. StartedFrom then
// tells whether that start used the translated database or played the text. Running alone could
// not tell, since both ways may give the same configuration.
class Translator : public Translating<BoardScenario>
{
    // No test names it: it works by being constructed before the test body and destroyed after it.
    const ResultQueueTurn turn;
};

class Translated : public Translator, public testing::WithParamInterface<const char *>
{
};

TEST_P(Translated, IsLoadedInsteadOfTheText)
{
    // The parameter names both the file that is written and the text that is translated, so the
    // two must agree.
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
    // The file has the same name as before but now holds port2, so a start from the earlier
    // translation would lack that line.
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
        // The inner block ends this session in system 3 before the translation begins.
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
    // The board's own text holds just the vscontainer line. The vlan line was saved in red.cfg, so
    // it can come only from the virtual system's file.
    EXPECT_THAT(Running(3), HasSubstr("vlan 3 17"));
}

// A translation has a virtual system's file of then, or none.
TEST_F(VirtualTranslator, GivesEachSystemItsFileOfNow)
{
    // Writes the same file name at each call, so a translation made earlier may hold older
    // contents under the name red.cfg.
    const auto Red = [&](const std::string &line) {
        User user(*this, false, {.vs = 3});
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(Ask(user.Session().Commit(), ENOUGH_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().Save("red.cfg"), ENOUGH_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("red.cfg"), ENOUGH_MS).result, 0u);
    };
    // The change runs after the translation has ended and before the start, which makes the
    // translation older than the files it was made from.
    const auto StartBehind = [&](const std::string &name, const std::function<void()> &change) {
        Begin();
        Translate(name);
        TellSuccess();
        EXPECT_TRUE(HasEnded());
        change();
        LeaveOnlyText();
        Start();
        // Waits for system 3 to run, lest its configuration be asked for too early.
        EXPECT_TRUE(Run([] { return DEP_VsStateGet(0, 3) == CFG_VS_RUNNING; }, ENOUGH_MS));
        return Running(3);
    };
    Configure({"vscontainer 3 mode 1 name red state 1"}, "mine.cfg");
    EXPECT_THAT(StartBehind("", [] {}), Not(HasSubstr("vlan")));
    EXPECT_EQ(StartedFrom(), CFG_RESTORE_FROM_CFG2DB);
    Red("vlan 3 17");
    EXPECT_THAT(StartBehind("mine.cfg", [] {}), HasSubstr("vlan 3 17")); // it has only the board's text
    EXPECT_EQ(StartedFrom(), CFG_RESTORE_FROM_CFG2DB);
    // The translation was made with vlan 17 and the file then changed to 18, so the start must
    // show 18.
    EXPECT_THAT(StartBehind("", [&] { Red("vlan 3 18"); }), HasSubstr("vlan 3 18"));
    // The new system has the number and name of the old one, yet must not inherit its vlan line.
    EXPECT_THAT(StartBehind("",
                            [&] {
                                Configure({"undo vscontainer 3"});
                                Configure({"vscontainer 3 mode 1 name red state 1"});
                            }),
                Not(HasSubstr("vlan")));
}

// Else the board would take what it has loaded for the whole and sound configuration, and keep it.
TEST_F(Translator, HidesNothingThatTheTextWouldTell)
{
    Configure({"port port1 mtu 9100"}, "mine.cfg");
    const std::string saved = Content("home/mine.cfg");
    for (const std::string add : {"#\nport forged\n", "#\nnonsense\n"}) {
        SCOPED_TRACE(add);
        // Edits a fresh copy of the text in each round: the first "#" line becomes "#", "port
        // forged" in one and "#", "nonsense" in the other.
        Put("home/mine.cfg", std::string(saved).replace(saved.find("#\n"), 2, add));
        std::filesystem::remove(Real("../runbak/home/mine.cfg"));
        Begin();
        Translate();
        TellSuccess();
        EXPECT_TRUE(HasEnded());
        LeaveOnlyText();
        Start();
        EXPECT_THAT(board::ReportOfStart().text, HasSubstr("fails its integrity check"));
        // Both edits must be reported, but they differ in the source used: the forged port is a
        // line that can be played, so the database serves, while the nonsense line sends the start
        // to the text.
        EXPECT_EQ(StartedFrom(), add.ends_with("forged\n") ? CFG_RESTORE_FROM_CFG2DB : CFG_RESTORE_FROM_TEXT);
    }
}

TEST_F(Translator, AnOverloadEndsTheTranslation)
{
    Begin();
    const uint32_t begins[] = {1, 1};
    PLT_PostHa(PLT_HA_OVERLOAD, begins, sizeof begins);
    // Nobody has told the translation of a success here, so its end has to come from the overload.
    EXPECT_TRUE(HasEnded());
    EXPECT_THAT(Content(STATUS), HasSubstr("stage:abort"));
    // Reached with a failed check, when the translation may still be waiting for its answer.
    if (HasFailure())
        TellSuccess();
}

} // namespace

// What scripts and applications may ask of an edit and its commit, on a whole board.
#include "commit/commit_context.h"
#include "commit/commit_response.h"
#include "commit/edit/edit_config.h"
#include "commit/trial/testrun.h"
#include "frame/state/perf_trace.h"
#include "platform/log/track.h"
#include "platform/model/trace.h"
#include "scripted_fixture.h"

namespace
{

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Drives a whole board that has scripts through user sessions and checks what becomes of an edit:
// the answer, the changes still pending in the session, and the running configuration as text. A
// request is either answered before the test goes on, or started as a task; then the test steps
// message by message or advances the clock, looks at the board midway, and collects the answer
// with Wait. Two fixtures prepare more: one sets trace options before the start, the other commits
// templates that add to later edits.
constexpr uint8_t TRIAL = 3;

class Script : public ScriptedBoard
{
protected:
    // The states that the session's commit passes after its check, but for the saving of a checkpoint.
    std::vector<uint16_t> StagesOfCommit(User &user)
    {
        std::vector<uint16_t> states;
        board::Task<uint32_t> commit = Commit(user);
        EXPECT_TRUE(StepTo(user, CFG_SESSION_STATE_COMMIT_CHECK));
        // The state is read before a step and compared after it, so a state that lasts for many
        // messages is listed once: check, check, effect, effect, ready gives effect, ready. The
        // check itself is left out, because only changes after it are recorded.
        for (uint16_t last = StateOf(user); PLT_Step(); last = StateOf(user))
            if (StateOf(user) != last && StateOf(user) != CFG_SESSION_STATE_COMMIT_SAVE_BASECKP)
                states.push_back(StateOf(user));
        EXPECT_EQ(Wait(std::move(commit)), 0u);
        return states;
    }
};

TEST_F(Script, AListStandsForOneCommandForEachValue)
{
    User user(*this);
    EXPECT_EQ(user.Edit("mirror b level 1"), 0u);
    EXPECT_EQ(user.Edit("mirror a,b,c level 2"), 0u);
    // The undo takes the level from a and b and leaves the mirrors themselves. For b the level
    // went from 1 to 2 and then away, so only c still shows one.
    EXPECT_EQ(user.Edit("undo mirror a,b level"), 0u);
    EXPECT_EQ(user.Edit("mirror d,,e"), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Changes(user), "mirror a\nmirror b\nmirror c level 2\n");
}

// The sweep is a complex command. Its readings are dummies, and its fabric is only a trigger.
TEST_F(Script, ACommitTakesTheStagesThatItsScriptsWant)
{
    User user(*this);
    ASSERT_EQ(user.Edit("sweep 1 count 700"), 0u);
    EXPECT_THAT(StagesOfCommit(user),
                ElementsAre(CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES, CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI,
                            CFG_SESSION_STATE_COMMIT_EFFECT, CFG_SESSION_STATE_COMMIT_PERSISTENT,
                            CFG_SESSION_STATE_READY));
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("reading 700\n"), Not(HasSubstr("fabric"))));

    // The script has heard of that commit's end, and wants nothing of the next.
    ASSERT_EQ(user.Edit("port a"), 0u);
    EXPECT_THAT(StagesOfCommit(user), ElementsAre(CFG_SESSION_STATE_COMMIT_EFFECT, CFG_SESSION_STATE_COMMIT_PERSISTENT,
                                                  CFG_SESSION_STATE_READY));
}

TEST_F(Script, AComplexCommandThatCountsAsTakenApartRunsOnlyItsLastScript)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port a"), 0u);
    ASSERT_EQ(user.Edit("resweep 1"), 0u);
    // The resweep adds nothing to the pending changes, so the stage that the commit passes is the
    // only sign here that a script of it ran.
    EXPECT_EQ(Changes(user), "port a\n");
    EXPECT_THAT(StagesOfCommit(user), testing::Contains(CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES));
}

TEST_F(Script, ACommitWaitsAsLongAsItsApplicationIsAtIt)
{
    // The delay outlasts the commit's own waiting time by 200 seconds, so a commit that only
    // counted that time would already have failed when the test looks.
    constexpr uint32_t SECONDS = CFG_COMMIT_WAIT_MS / 1000 + 200;
    User user(*this);
    ASSERT_EQ(user.Edit("fabric 1 delay " + std::to_string(SECONDS)), 0u);
    board::Task<uint32_t> commit = Commit(user);
    // This stops one second short of the delay. The 2000 ms allowed below cover that second and
    // one more.
    PLT_Advance((SECONDS - 1) * 1000);
    EXPECT_FALSE(commit.Done());
    EXPECT_EQ(Wait(std::move(commit), 2000), 0u);
    EXPECT_THAT(Running(), HasSubstr("fabric 1"));
}

TEST_F(Script, SomeEditsAreCommittedAtOnceInEverySession)
{
    User user(*this);
    EXPECT_EQ(user.Edit("card 1 speed 10"), 0u);
    EXPECT_THAT(Running(), HasSubstr("card 1 speed 10"));
    EXPECT_EQ(user.Edit("card 1 speed 10"), 0u); // changes nothing
    EXPECT_EQ(user.Edit("card 1 speed 500000"), CFG_ERR_ROLLBACK_SUCCESS);
    EXPECT_FALSE(user.Reply().HasChanges());

    // They take no other edits along.
    EXPECT_EQ(user.Edit("port a"), 0u);
    // With port a still pending, the card is refused instead of committing the port too, and the
    // pending edit stays.
    EXPECT_NE(user.Edit("card 2"), 0u);
    EXPECT_EQ(Changes(user), "port a\n");
    EXPECT_EQ(user.Commit(), 0u);

    // A rollback brings them back with everything else.
    EXPECT_EQ(user.Edit("undo card 1"), 0u);
    EXPECT_EQ(user.Edit("undo port a"), 0u);
    EXPECT_EQ(user.Commit({.label = "bare"}), 0u);
    // Two commits are taken back: undoing card 1 was one by itself, as it took effect at once, and
    // the commit labelled bare was the other.
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 2}), 60000).result, 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("card 1 speed 10"), HasSubstr("port a")));
}

TEST_F(Script, CommitsGoOnWithAPartnerThatHasComeBack)
{
    User user(*this);
    for (const uint32_t type : {PLT_TYPE_ECM, PLT_TYPE_DBMS, PLT_TYPE_ADM}) {
        const std::string name = "t" + std::to_string(type);
        Host().RestartPartner(type);
        PLT_Advance(1000);
        EXPECT_EQ(user.Edit("bundle " + name + " count 1"), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_THAT(Running(), HasSubstr("port " + name + "-1"));
    }
}

TEST_F(Script, NoEditIsCommittedAtOnceDuringATrial)
{
    User user(*this), other(*this);
    ASSERT_EQ(user.Edit("port tried"), 0u);
    ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 60}), 0u);
    for (User *one : {&user, &other}) {
        EXPECT_EQ(one->Edit("card 1"), CFG_ERR_IS_TESTRUN);
        EXPECT_EQ(Changes(*one), "");
    }
    EXPECT_THAT(Running(), HasSubstr("port tried"));
    PLT_Advance(61000);
    EXPECT_THAT(Running(), Not(testing::AnyOf(HasSubstr("port tried"), HasSubstr("card")))) << "nothing confirmed it";
    EXPECT_EQ(user.Edit("card 1"), 0u);
}

TEST_F(Script, ACommitThatIsRefusedBeforeItsEffectKeepsItsEdits)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port a"), 0u);
    EXPECT_EQ(user.Commit({.description = std::string(61, 'x')}), CFG_ERR_COMMIT_DESCRIPTION);
    EXPECT_EQ(CMF_GetInfoCodeHandle(user.Reply().message.get(), 0)->uiInfoCode, CFG_INFO_COMMIT_DESCRIPTION);
    PLT_SetDiskFree(0); // a trial needs its way back
    EXPECT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 60}), CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE);
    PLT_SetDiskFree(UINT32_MAX);
    // Neither refusal may leave the lock behind or drop the edit, because the third commit relies
    // on both. A description of 60 characters passes where 61 did not.
    EXPECT_FALSE(IsLocked());
    EXPECT_EQ(Changes(user), "port a\n");
    EXPECT_EQ(user.Commit({.description = std::string(60, 'x')}), 0u);
    EXPECT_THAT(Running(), HasSubstr("port a"));
}

// The agent is never told of a failure while its trial runs, and no trial runs without its end.
TEST_F(Script, ATrialOfOneStageRunsOrIsRefusedWhicheverTimerFails)
{
    unsigned running = 0;
    for (uint32_t nth = 1; nth <= 5; ++nth) {
        SCOPED_TRACE(nth);
        User user(*this, true);
        PLT_FailNext(PLT_FAIL_TIMER, nth);
        const uint32_t result = user.Commit({.kind = TRIAL, .trialSeconds = 60});
        // The order is withdrawn, since one that the commit did not reach would hit a later timer.
        PLT_FailNext(PLT_FAIL_TIMER, 0);
        EXPECT_EQ(TrialStateOf(0, Local()) == CFG_TESTRUN_RUNNING, result == CFG_OK);
        running += result == CFG_OK;
        PLT_Advance(61000);
        EXPECT_FALSE(IsLocked());
    }
    // Without this the test would also pass if the trial were refused in every round.
    EXPECT_GE(running, 2u);
}

TEST_F(Script, AnEditWhoseCommitMeetsABusySystemIsGoneWithItsWish)
{
    User user(*this);
    board::Task<uint32_t> busy = ConfigureInside(Host().App(), "fabric 1 delay 30");
    PLT_Advance(1000);
    EXPECT_EQ(Wait(Edit(user, "card 1"), 15000), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Wait(std::move(busy), 30000), 0u);
    // A card that had stayed pending, or a commit still wanted for it, would show up with one of
    // these two commits.
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(user.Edit("port a"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port a"), Not(HasSubstr("card"))));
}

TEST_F(Script, TheStepsOfEditsCanBeRecordedAndShown)
{
    enum : uint32_t { FLOWS = 120, SESSIONS, SWITCH, CLEAR, TREES, HISTORY };
    const auto show = [](uint32_t command) {
        constexpr uint32_t EDIT_CONFIG_DATA = 95;
        const uint32_t words[8] = {0, command};
        std::string text(100000, '\0');
        EXPECT_EQ(PLT_DebugShow(EDIT_CONFIG_DATA, words, text.data(), static_cast<uint32_t>(text.size())), 0u);
        return std::string(text.c_str());
    };
    User user(*this);
    const std::string id = std::to_string(user.Id());
    ASSERT_EQ(user.Edit("port unseen"), 0u);
    EXPECT_THAT(show(FLOWS), HasSubstr("SessionID: " + id));
    EXPECT_THAT(show(TREES), Not(HasSubstr("ObjCnt")));

    // The switch command turns recording over each time it is carried out, so sending it is no
    // mere look: it enables here, is refused during the edit, and disables at the end.
    EXPECT_THAT(show(SWITCH), HasSubstr("BoxEnv: Enable"));
    board::Task<uint32_t> edit = Edit(user, "bundle b count 2");
    ASSERT_TRUE(StepTo(user, CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE));
    EXPECT_THAT(show(SWITCH), HasSubstr("is Working, cannot Close."));
    EXPECT_THAT(show(CLEAR), HasSubstr("is Working, cannot clear."));
    ASSERT_EQ(Wait(std::move(edit)), 0u);
    EXPECT_THAT(show(SESSIONS), HasSubstr("SessionID:" + id));
    for (const uint32_t command : {TREES, HISTORY})
        EXPECT_THAT(show(command), HasSubstr("Cid:0x07f01f01")) << "the ports that its script has made";

    // Without clearing, the session of the earlier edit could still be listed at the end.
    show(CLEAR);
    EXPECT_THAT(show(SWITCH), HasSubstr("BoxEnv: Disable"));
    ASSERT_EQ(user.Edit("port unseen2"), 0u);
    EXPECT_THAT(show(SESSIONS), Not(HasSubstr("SessionID")));
}

class MeasuredScript : public ScriptedBoard
{
    void BeforeStart() override
    {
        ScriptedBoard::BeforeStart();
        PLT_SysSet("trace", "performance", "1");
        PLT_SysSet("trace", "class1", "0x07F01F02"); // bundle
    }
};

TEST_F(MeasuredScript, InnerConfigurationOfAListedClassHasItsChangesCounted)
{
    // The transaction that was measured; 0 for none.
    const auto measured = [&](const char *line) {
        board::Task<uint32_t> work = ConfigureInside(Host().App(), line);
        uint32_t transNo = 0;
        // The trace is active only while the transaction runs, so it has to be looked at after
        // each message; afterwards the number remembered here leads to the counts.
        while (PLT_Step())
            if (g_stCmfInnerPerfTrace.uiActive)
                transNo = g_stCmfInnerPerfTrace.uiTransNo;
        EXPECT_EQ(Wait(std::move(work)), 0u);
        return transNo;
    };
    EXPECT_EQ(measured("fabric 1"), 0u);
    const uint32_t transNo = measured("bundle b count 3");
    ASSERT_NE(transNo, 0u);
    EXPECT_FALSE(g_stCmfInnerPerfTrace.uiActive);
    uint32_t ports = 0;
    const MIM_INN_NODE *node = MIM_LIB_CreateInnAvlNodeByTransno(MIM_GetInnerConfigPerfTraceTree(), transNo);
    // Only the bundle's class is listed for tracing, yet the ports that its script makes are
    // counted too: count 3 must give 3 in the port class.
    for (const MIM_INN_CLASS *counted = node->pstFirst; counted; counted = counted->pstNext)
        ports += counted->uiCid == 0x07F01F01 ? counted->uiCount : 0;
    EXPECT_EQ(ports, 3u);
}

TEST_F(MeasuredScript, EachStageOfACommitHasItsTime)
{
    User user(*this);
    const auto count = [&](uint32_t point) { return PerfRecord(Local(), point)->uiCount; };
    const uint32_t points[] = {CFG_PERF_COMMIT, CFG_PERF_PRE_COMMIT, CFG_PERF_COMMIT_CHECK, CFG_PERF_COMMIT_DIST,
                               CFG_PERF_COMMIT_EFFECT};
    std::vector<uint32_t> added;
    // The counts from before are subtracted later, since the board may have committed already; a
    // count going from 4 to 5 gives 1.
    for (const uint32_t point : points)
        added.push_back(count(point));
    ASSERT_EQ(user.Edit("fabric 1"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    for (size_t at = 0; at < added.size(); ++at)
        added[at] = count(points[at]) - added[at];
    EXPECT_THAT(added, ElementsAre(1, 1, 1, 2, 1)) << "it is distributed to two groups";
}

class Templates : public ScriptedBoard
{
protected:
    std::string Settings() const override { return "template=1\n"; }
    void SetUp() override
    {
        ScriptedBoard::SetUp();
        // This session commits each edit at once, so the templates are in force before a test
        // begins. The wrong one is accepted here, because its command is not carried out until a
        // port with its prefix is made.
        User user(*this, true);
        for (const char *line : {"template frames prefix up command \"port $ mtu 9000\"",
                                 "template lanes prefix uplink command \"bundle $ count 2\"",
                                 "template wrong prefix upside command \"undo port nowhere\""})
            ASSERT_EQ(user.Edit(line), 0u) << line;
    }
};

TEST_F(Templates, AddToTheEditOrUndoIt)
{
    User user(*this), quick(*this, true);
    EXPECT_EQ(user.Edit("port down"), 0u);
    EXPECT_EQ(user.Edit("port uplink"), 0u);
    // Port uplink matches both up and uplink, so it gets the mtu and the bundle, whose script
    // makes two ports. Those begin with up as well but have no mtu, as they come from a template's
    // own command. Port down matches nothing.
    const std::string changes = "port down\nport uplink mtu 9000\nport uplink-1\nport uplink-2\n";
    EXPECT_EQ(Changes(user), changes);
    EXPECT_THAT(DebugDisplay(142), HasSubstr("EDIT_CONFIG")) << "the edits of the template are traced";
    EXPECT_NE(user.Edit("port upside"), 0u);
    EXPECT_EQ(Changes(user), changes);
    EXPECT_EQ(user.Commit(), 0u);

    EXPECT_NE(quick.Edit("port upside"), 0u);
    // This port is made by the script of the user's own command, so the template does add its mtu.
    EXPECT_EQ(quick.Edit("bundle up count 1"), 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port up-1 mtu 9000"), HasSubstr("port uplink mtu 9000"),
                                          Not(HasSubstr("port upside"))));
}

TEST_F(Templates, AddToWhatAnybodyEditsHoweverOthersCommitMeanwhile)
{
    board::Agent manager(PLT_TYPE_SNMP);
    User other(*this, true);
    int number = 0;
    for (board::Agent *agent : {&Agent(), &Host().Line(), &manager}) {
        User user(*this, *agent);
        const std::string port = "port up" + std::to_string(++number);
        // The session has a pending edit of its own before the other one commits, so the template
        // has to work although the running configuration has moved on.
        ASSERT_EQ(user.Edit("fabric " + std::to_string(number)), 0u);
        ASSERT_EQ(other.Edit("port other" + std::to_string(number)), 0u);
        EXPECT_EQ(user.Edit(port), 0u);
        EXPECT_THAT(Changes(user), HasSubstr(port + " mtu 9000"));
    }
}

struct Silence {
    uint16_t state;
    uint32_t partner;
};

class SilentTemplates : public Templates, public testing::WithParamInterface<Silence>
{
};

TEST_P(SilentTemplates, CostTheEditAndNoOther)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port first"), 0u);
    board::Task<uint32_t> edit = Edit(user, "port uplink");
    ASSERT_TRUE(StepTo(user, GetParam().state));
    // The partner vanishes just when the edit has reached that state, so its answer never comes
    // and the edit has to time out.
    PLT_RemovePeer(PLT_MakeCid(GetParam().partner, 0, 1), false);
    for (int round = 0; round < 3 && !edit.Done(); ++round) // the undoing may wait for the same partner
        PLT_Advance(CFG_EDIT_WAIT_MS + 1000);
    EXPECT_EQ(Wait(std::move(edit)), CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_EQ(StateOf(user), CFG_SESSION_STATE_READY);
    EXPECT_EQ(Changes(user), "port first\n");
    EXPECT_EQ(DEP_SessionGetAtomNum(user.Id()), 1u);
}

INSTANTIATE_TEST_SUITE_P(Stages, SilentTemplates,
                         testing::Values(Silence{CFG_SESSION_STATE_GEN_CDB_BUILDRUN, PLT_TYPE_DBMS},
                                         Silence{CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY, PLT_TYPE_CLI},
                                         Silence{CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE, PLT_TYPE_ECM},
                                         Silence{CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN, PLT_TYPE_DBMS}));

} // namespace

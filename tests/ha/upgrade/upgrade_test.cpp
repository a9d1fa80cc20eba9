// In-service upgrades, led by the boards' upgrade services.
#include <dlfcn.h>

#include "board/language/configuration_file.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/maintenance.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/system_session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/model.h"
#include "tests/ha/upgrade/upgrading.h"

namespace
{

using board::UpgradeOrder;
using testing::HasSubstr;

using Upgrade = Upgrading;

// Takes two boards through in-service upgrades: orders start, confirm or abort one, Announce()
// sets an upgrade state directly, and boards are killed, restarted or switched over in between. A
// test then commits something and checks that the expected lines survive, often by starting one
// board alone so that nothing can come from its partner. StepUntil() stops the loop at a chosen
// state, for faults that must hit a certain moment. The parameter of this class tells which board
// starts alone, the other one for true and this one for false.
class ConfirmedUpgrade : public Upgrade, public testing::WithParamInterface<bool>
{
};

TEST_P(ConfirmedUpgrade, LosesNothingOnEitherBoard)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START), 0u) << other.Shown();
    EXPECT_FALSE(IsActive());
    EXPECT_EQ(Local()->uiIssuState, CFG_ISSU_WAIT_CONFIRM);
    ExpectAll();
    // The upgrade still waits for its confirmation, and a second one must not begin.
    EXPECT_EQ(Order(UpgradeOrder::START), CFG_ERR_SYSTEM_ON_ISSU);

    // The other board is active since the upgrade, so the confirmation and the first commit behind
    // it are given there.
    EXPECT_EQ(AskOther("upgrade confirm\nport port3 mtu 2000\ncommit"), "");
    ExpectOver();
    ExpectAll({"port port3 mtu 2000"});
    Pass(MINUTE_MS); // the take-over's own checkpoint
    EXPECT_TRUE(Alike());

    configuration.uiRole = CFG_HA_ROLE_MASTER;
    GetParam() ? StartOtherAlone() : StartThisAlone();
    ExpectOver();
    ExpectAll({"port port3 mtu 2000"});
    EXPECT_TRUE(std::filesystem::exists(Real("data/sec_upgrade"))) << "the first start after an upgrade notes it";
}

INSTANTIATE_TEST_SUITE_P(WhoStartsAlone, ConfirmedUpgrade, testing::Bool());

TEST_F(Upgrade, OfALoneBoardLetsAStandbyComeBeforeItsNextStart)
{
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    Fill();
    // The standby was filled during the upgrade; it must still be valid after the abort and a
    // commit, without another start of this board.
    ASSERT_EQ(Order(UpgradeOrder::ABORT), 0u);
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    EXPECT_TRUE(HasStandby());
}

TEST_F(Upgrade, ThatEndsWhileAStandbyIsFilledIsOverThereToo)
{
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    // The standby starts during the upgrade. The loop is stopped when the batch that fills it
    // begins, so that the upgrade can end in the middle of it.
    other.Start(folder);
    StepUntil([&] { return Local()->stBackupCb.BatchState == CFG_BATCH_START; });
    StepUntil([] { return false; }, 1); // the standby is told that commits leave no points
    EXPECT_EQ(CFG_IssuInit(0, Local()), 0u);
    ASSERT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    SwitchOver();
    // The former standby has to accept a commit, which shows that it too knows of the end.
    EXPECT_EQ(AskOther("port port3 mtu 2000\ncommit"), "");
}

// It was the last word, so the next start gives it, whether the upgrade goes on with what runs or not.
TEST_F(Upgrade, LeavesTheChoiceOfAnotherStartupFile)
{
    const auto content = [&] {
        std::string text;
        board::ReadTextFile("home/old.cfg", text);
        return text;
    };
    for (const bool theOther : {true, false}) {
        User user(*this);
        ASSERT_EQ(Ask(user.Session().Save("old.cfg"), MINUTE_MS).result, 0u);
        // Both are taken before the next commit: the running configuration that the file stands
        // for, and the text of the file itself.
        const std::string before = Running(), saved = content();
        ASSERT_NE(saved, "");
        // Makes the running configuration differ from old.cfg; otherwise the start below could not
        // show which of the two was used.
        EXPECT_EQ(Commit(theOther ? "port port3" : "port port4"), 0u);
        // Chosen after the commit, so the file outranks what runs.
        ASSERT_EQ(Ask(user.Session().SetStartup("old.cfg"), MINUTE_MS).result, 0u);
        user.End();
        Fill();
        ASSERT_EQ(Order(UpgradeOrder::START), 0u);
        ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
        configuration.uiRole = CFG_HA_ROLE_MASTER;
        theOther ? StartOtherAlone() : StartThisAlone();
        EXPECT_EQ(Running(), before);
        // The board may start from the file, but must not rewrite it.
        EXPECT_EQ(content(), saved);
        // The role was set for the lone start; the next round begins with a pair again.
        configuration.uiRole = 0;
    }
}

class NewBoardsUpgrade : public Upgrade
{
protected:
    // Calls the setup of the pair directly and passes over that of Upgrading, so the boards stay
    // as new ones are.
    void SetUp() override { BoardPair::SetUp(); }
};

// Its startup file was saved under the number with which an upgrade begins anew.
TEST_F(NewBoardsUpgrade, LeavesTheStandbyWhatIsKeptBesideAnOlderFile)
{
    // Runs one request in a session of its own. The request comes as a function because it needs
    // the session that is made here.
    const auto ask = [&](auto &&what) {
        User user(*this);
        EXPECT_EQ(Ask(what(user.Session()), MINUTE_MS).result, 0u);
        EXPECT_EQ(user.End(), 0u);
    };
    ask([](board::Session &session) { return session.Save("own.dat"); });
    ask([](board::Session &session) { return session.SetStartup("own.dat"); });
    // Committed after own.dat was saved, so the startup file lacks port3. The last start must take
    // it from what is kept beside that file.
    ASSERT_EQ(Commit("port port3 mtu 2000"), 0u);
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    ask([](board::Session &session) { return session.SaveDatabase(); });
    configuration.uiRole = CFG_HA_ROLE_MASTER;
    StartThisAlone();
    EXPECT_THAT(Running(), HasSubstr("port port3 mtu 2000"));
}

TEST_F(Upgrade, TurnsBack)
{
    Fill();
    // There is nothing to turn back from before an upgrade has begun.
    EXPECT_EQ(Order(UpgradeOrder::ABORT), CFG_ERR_OP_TYPE_INVALID);
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    ASSERT_EQ(Order(UpgradeOrder::ABORT), 0u);
    ASSERT_TRUE(IsActive());
    EXPECT_TRUE(HasStandby());
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    Pass(MINUTE_MS); // the take-over's own checkpoint has waited for the batch, and comes behind the commit's
    EXPECT_TRUE(Alike());
    // Started without its partner, this board must have the commit made after the abort in its own
    // files.
    StartThisAlone();
    ExpectAll({"port port3 mtu 2000"});
}

TEST_F(Upgrade, LeavesTheStandbyEachCommitBehindASaveInItsMidst)
{
    Fill();
    SwitchOver();
    // Port3 is committed behind the save, so mine.dat is older than the configuration from the
    // outset.
    EXPECT_EQ(AskOther("save mine.dat\nstartup mine.dat\nport port3 mtu 2000\ncommit"), "");
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    User user(*this);
    // The same file is saved again, now by this board and in the middle of the upgrade.
    EXPECT_EQ(Ask(user.Session().Save("mine.dat"), MINUTE_MS).result, 0u);
    EXPECT_EQ(user.End(), 0u);
    ASSERT_EQ(Order(UpgradeOrder::ABORT), 0u);
    EXPECT_EQ(AskOther("port port4 mtu 2000\ncommit"), "");
    configuration.uiRole = CFG_HA_ROLE_MASTER;
    // Alone, this board must show port3 from before the upgrade and port4 from after the abort;
    // neither may be hidden by the save in between.
    StartThisAlone();
    ExpectAll({"port port3 mtu 2000", "port port4 mtu 2000"});
}

// This board is being filled for the new version when it has to turn back.
TEST_F(Upgrade, TurnsBackAtOnceWhenTheEcmHasDied)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START, NextProduct()), 0u);
    // Begun but not awaited, as the ECM has to die while the abort is under way.
    board::Task<uint32_t> abort = Begin(UpgradeOrder::ABORT);
    // Local() is tested first because it can be null while the board changes over. The two waits
    // stop the loop right after this state has been entered and left.
    StepUntil([&] { return Local() && Local()->CompState == CFG_COMP_STATE_ISSU_CONNECT_WAIT; });
    StepUntil([&] { return Local()->CompState != CFG_COMP_STATE_ISSU_CONNECT_WAIT; });
    Host().RestartPartner(PLT_TYPE_ECM);
    EXPECT_EQ(Wait(std::move(abort), MINUTE_MS), 0u);
    EXPECT_TRUE(IsActive());
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
}

TEST_F(Upgrade, TurnsBackByItselfWhenTheStandbyDies)
{
    Fill();
    // The order is kept as a task, so that the standby can be killed before the answer comes.
    board::Task<uint32_t> result = Begin(UpgradeOrder::START);
    ASSERT_TRUE(Run([&] { return IsUpgrading(Local()); }, MINUTE_MS));
    // While the upgrade runs a commit is refused, and after its failure the same one is accepted.
    EXPECT_EQ(Commit("port port3 mtu 2000"), CFG_ERR_SYSTEM_ON_ISSU);
    other.Stop(SIGKILL);
    EXPECT_NE(Wait(std::move(result), MINUTE_MS), 0u);
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    // The restart shows that the commit was stored and not merely running.
    Restart();
    ExpectAll({"port port3 mtu 2000"});
}

// The board that was active before is the standby again when the new one dies.
TEST_F(Upgrade, GoesOnWhenTheUpgradedBoardDies)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    // The upgraded board is gone and this one takes its place with the upgrade still unconfirmed.
    TakeOver();
    EXPECT_EQ(Local()->uiConfigID, 1u) << "the numbers begin anew";
    // With the other board dead there is nothing to switch back to: this board stays, and the
    // abort just ends the upgrade.
    ASSERT_EQ(Order(UpgradeOrder::ABORT), 0u);
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    configuration.uiRole = CFG_HA_ROLE_MASTER;
    Restart();
    ExpectAll({"port port3 mtu 2000"});

    // The dead one comes back. From its copy on it must not go back to the old version's configuration.
    Fill();
    // Now the other board starts alone and must show port3, which was committed while it was dead,
    // from the copy it got in the filling above.
    StartOtherAlone();
    ExpectAll({"port port3 mtu 2000"});
}

// The standby has heard of the upgrade, and has not begun with it. What it saves then must count.
TEST_F(Upgrade, OfADeadBoardKeepsNobodyWaitingWhoCommitsBehindAChoice)
{
    Fill();
    User user(*this);
    // Saved before the three ports are committed and chosen as startup file after them, so a plain
    // start from it would lose all three.
    ASSERT_EQ(Ask(user.Session().Save("old.cfg"), MINUTE_MS).result, 0u);
    for (const char *line : {"port port3", "port port4", "port port5"})
        ASSERT_EQ(Commit(line), 0u);
    ASSERT_EQ(Ask(user.Session().SetStartup("old.cfg"), MINUTE_MS).result, 0u);
    board::Task<uint32_t> order = Begin(UpgradeOrder::START);
    StepUntil([&] { return IsUpgrading(Local()); });
    // Drops the waiting task before the board it was asked of is switched off.
    order = {};
    SwitchOff();
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    ASSERT_TRUE(Run([&] { return !Local()->ucOldStandby; }, MINUTE_MS));
    Pass(10000); // what is over is saved
    AskOther("port port6\ncommit");
    StartOtherAlone();
    // Port5 was committed before the file was chosen and port6 after the upgrade had come to
    // nothing; the lone start must give both.
    ExpectAll({"port port5", "port port6"});
}

TEST_F(Upgrade, ABoardThatIsAloneStartsFromTheUpgradesDatabase)
{
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    EXPECT_EQ(Commit("port port3 mtu 2000"), CFG_ERR_SYSTEM_ON_ISSU);
    // The board goes down in the middle of an upgrade without a partner and has to finish alone
    // from the database made for it.
    Restart();
    // Nobody confirms or aborts here; the state has to clear by itself within the minute.
    EXPECT_TRUE(Run([] { return !RPM_IsOnIssuStat(); }, MINUTE_MS));
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    Restart();
    ExpectAll({"port port3 mtu 2000"});
}

TEST_F(Upgrade, AStandbyWithoutTheUpgradesDatabaseIsNotValid)
{
    ASSERT_EQ(Announce(CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_FIRST), 0u);
    other.Start(folder);
    // The standby runs but must not count as valid for the full three seconds. After the upgrade
    // is called off the same standby does, without another start.
    EXPECT_FALSE(Run([&] { return HasStandby(); }, 3000));
    ASSERT_EQ(Announce(CFG_ISSU_NONE), 0u);
    EXPECT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
}

TEST_F(Upgrade, ByItsOptionTheStandbyKeepsWhatItHasStartedFrom)
{
    Fill();
    PLT_SysSet("rpm", "issu_option", "2");
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    // Asked of the other board, which has come through the upgrade with what it started from.
    EXPECT_THAT(AskOther("display current"), testing::AllOf(HasSubstr("mtu 1800"), HasSubstr("mtu 1900")));
}

TEST_F(Upgrade, AStandbyWithThatOptionTakesNoDatabaseThatComesAllTheSame)
{
    Fill();
    SwitchOver();
    // Set after the switch-over, when this board is the standby and the order comes from the other
    // one.
    PLT_SysSet("rpm", "issu_option", "2");
    EXPECT_EQ(AskOther(UpgradeTo(NextProduct())), "");
    // The log line shows that a database did arrive and was passed over; ExpectAll() then shows
    // that nothing is missing for it.
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "Restore no translate file"), 1u);
    ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    ExpectAll();
}

TEST_F(Upgrade, ItsConfirmationMakesTheNextStartupFileTheCurrentOneOnBothBoards)
{
    const auto current = [&] {
        char name[256] = "";
        CFG_GetCurrStartupFile(0, 0, name, Local());
        return std::string(name);
    };
    Fill();
    ASSERT_NE(current(), "startup.dat");
    // Going from waiting straight to none is what a confirmation looks like to the board. No real
    // upgrade is run for this.
    ASSERT_EQ(Announce(CFG_ISSU_WAIT_CONFIRM), 0u);
    ASSERT_EQ(Announce(CFG_ISSU_NONE), 0u);
    EXPECT_EQ(current(), "startup.dat");
    EXPECT_TRUE(Alike());
}

TEST_F(Upgrade, NothingIsSavedByItselfWhileTheServicesLibraryKnowsOfOne)
{
    // Resolved through the program's own path, so the test does not depend on the directory it is
    // started from.
    const auto path = std::filesystem::canonical("/proc/self/exe").parent_path() / "library/libupgstate.so";
    // Holds the library open for the whole test. The reference below points into it and would
    // dangle after dlclose; it is declared later for that reason.
    const std::unique_ptr<void, int (*)(void *)> library(dlopen(path.c_str(), RTLD_NOW), dlclose);
    ASSERT_TRUE(library) << dlerror();
    // A library that is loaded twice in one process has its variables once, so a value written
    // here is seen by others who use the same library.
    uint32_t &state = *static_cast<uint32_t *>(dlsym(library.get(), "g_uiUpgradeState"));
    // Commits a line, lets three minutes pass and looks for that line in the startup file. No save
    // is ordered, so a line found there was saved by the board itself.
    const auto isSavedSoon = [&](const std::string &line) {
        EXPECT_EQ(Commit(line), 0u);
        Pass(3 * MINUTE_MS);
        std::string text;
        board::ReadTextFile("home/startup.dat", text);
        return text.find(line) != text.npos;
    };
    ASSERT_EQ(Commit("autosave 0 delayed 1 delay 2 cpu 100"), 0u);
    state = CFG_ISSU_WAIT_CONFIRM;
    EXPECT_FALSE(isSavedSoon("port port3 mtu 2000"));
    // A state other than none does not by itself hold back the automatic save.
    state = 1; // it only prepares one
    PLT_SysSet("rpm", "issu", "1");
    EXPECT_TRUE(isSavedSoon("port port4 mtu 2100"));
}

TEST_F(Upgrade, TheStartLogTellsWhoseLockAnApplicationWaitsFor)
{
    ASSERT_EQ(Announce(CFG_ISSU_UPGRADING, 0), 0u);
    uint16_t holder = 0;
    // A temporary session takes the exclusive lock, so that the log has a holder to name.
    ASSERT_EQ(CFG_CreateSysTempSession(Local()->ThisPid, Local(), 0, 0, &holder), 0u);
    CFG_LOCK_REQ lock{};
    lock.SsnID = holder;
    lock.Type = CFG_LOCK_EXCLUSIVE;
    ASSERT_EQ(CFG_Lock(0, 0, &lock, Local()), 0u);
    std::string path;
    board::Task<uint32_t> fetch = Host().App().FetchFile(path);
    // The fetch has to wait while the lock is held; the same request completes once it is
    // released.
    EXPECT_FALSE(Run([&] { return fetch.Done(); }, 1000));
    EXPECT_EQ(PLT_LogCount(0, 0, "Failed to lock on lock-status"), 1u);
    EXPECT_EQ(PLT_LogCount(0, 0, "[CMF]SsnID   VsId"), 1u);
    CFG_UnLockThisSession(0, 0, holder, Local());
    EXPECT_EQ(Wait(std::move(fetch), 5000), 0u);
    EXPECT_NE(path, "");
}

TEST_F(Upgrade, ApplicationsAreServedByTheStandbyPlane)
{
    Fill();
    ASSERT_EQ(Announce(CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_SERVES), 0u);
    std::string path;
    EXPECT_EQ(Wait(Host().App().FetchFile(path), 5000), 0u);
    // The path lies in the other board's folder, which shows who has served the request.
    EXPECT_THAT(path, testing::StartsWith(other.Folder()));
    EXPECT_TRUE(std::filesystem::exists(path));
    EXPECT_EQ(Wait(Host().App().CheckCode(true)), 0u);

    // It leaves a check unanswered, and dies with a request in its hands: nothing stays locked.
    Pass(6 * MINUTE_MS); // else the last answer is repeated
    other.Silence(true);
    board::Task<uint32_t> check = Host().App().CheckCode(true);
    // The check must come to an end although the standby does not answer.
    EXPECT_TRUE(PassBesideSilence(2 * MINUTE_MS, [&] { return check.Done(); }));
    board::Task<uint32_t> lost = Host().App().FetchFile(path);
    PLT_RunUntilIdle(5000);
    // The request has to be still open here, or the death of the standby would hit nothing.
    ASSERT_FALSE(lost.Done());
    KillStandby();
    ASSERT_EQ(Announce(CFG_ISSU_NONE), 0u);
    // This commit needs the lock that the check or the lost request might have left behind.
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
}

// With this policy a board that takes over in an upgrade lets the applications fetch their files first.
class DelayedUpgrade : public Upgrade, public testing::WithParamInterface<bool>
{
};

// For true the start is left to end by its own time, for false the confirmation comes while the
// board still waits.
TEST_P(DelayedUpgrade, EndsItsStartWithTheUpgradeOrAfterItsTime)
{
    ASSERT_EQ(Commit("cfgpolicy 50 value 1"), 0u);
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    other.Stop(SIGKILL);
    // The active board is dead, so this one takes over, and stops in the state where applications
    // fetch their files.
    ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU; }, MINUTE_MS));
    if (GetParam()) {
        // Not ready after four minutes but within the two that follow, so the limit lies between
        // four and six.
        Pass(4 * MINUTE_MS);
        EXPECT_FALSE(Host().IsReady());
        EXPECT_TRUE(Run([&] { return Host().IsReady(); }, 2 * MINUTE_MS));
    }
    ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    Restart();
    ExpectAll({"port port3 mtu 2000"});
}

INSTANTIATE_TEST_SUITE_P(TimePassesOrNot, DelayedUpgrade, testing::Bool());

TEST_F(Upgrade, AScriptRunsOnceAtTheTakeOverAndGivesItsSessionBack)
{
    Fill();
    SwitchOver();
    PLT_SysSet("sys", "script_class", "0x07F01F04");
    const uint8_t probe[] = {7, 0, 0, 0, 3};
    // The 7 and the 3 in this record come back in the text that the application is told below.
    PLT_SetSumDom(0x07F01F04, probe, sizeof probe);
    TakeOver();
    EXPECT_THAT(Host().App().Told(), testing::Contains("do probe 7 3"));
    // The class number is cleared once the script has run; left standing, it would call for
    // another run.
    EXPECT_EQ(LOC_GetScriptClassID(), 0u);
    EXPECT_TRUE(CFG_IsSysResvSessionAllIdle(0, 0, Local()));
}

TEST_F(Upgrade, AScriptThatNeverEndsGivesItsSessionBackAfterAnHour)
{
    Fill();
    SwitchOver();
    PLT_SysSet("sys", "script_class", "0x07F01F04");
    PLT_RemovePeer(Host().App().Id(), false);
    // Has to live until the end of the test, so that the script finds a receiver that does not
    // answer.
    const TestAgent silent(PLT_TYPE_APPCFG);
    TakeOver();
    // The reserved session is still in use by the waiting script; it comes free after the full
    // action wait, with a minute to spare.
    EXPECT_FALSE(CFG_IsSysResvSessionAllIdle(0, 0, Local()));
    Pass(CFG_ACTION_WAIT_MS + MINUTE_MS);
    EXPECT_TRUE(CFG_IsSysResvSessionAllIdle(0, 0, Local()));
}

TEST_F(Upgrade, TheApplicationDatabaseTakesNoWritesWhileItIsLocked)
{
    constexpr uint32_t DATA_CHECK_VIEW = 0x0815B838;
    uint32_t database = CFG_DB_NONE;
    ASSERT_EQ(QEB_GetEnvValue(PLT_ENV_BASE_DB, &database), 0u);
    // The same deletion is tried with and without the lock, so the lock alone can account for the
    // different results.
    const auto write = [&] {
        return CMF_TPC_DeleteRec(CFG_DB_NONE, database, CMF_GetTabIdByClassId(DATA_CHECK_VIEW), nullptr, nullptr);
    };
    DEP_Appdb_SetISSULock(1);
    EXPECT_EQ(write(), PLT_DB_LOCKED);
    DEP_Appdb_SetISSULock(0);
    EXPECT_EQ(write(), 0u);
}

} // namespace

// The starts that a product may ask for in place of the usual one.
#include "debug/alarm/active_alarm.h"
#include "file/save/save_admission.h"
#include "file/startup/restore_startup.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/construct.h"
#include "frame/peer/peer_selection.h"
#include "platform/log/alarm.h"
#include "restore/database/adaptation_file_check.h"
#include "restore/dcn.h"
#include "restore/replay/device_restore.h"
#include "restore/replay/second_restore.h"
#include "tests/commit/scripted_fixture.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/starts.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace
{

// The tests steer a start from outside: through this text and the flag below, which the two
// product hooks hand to the program, through rows added to the model, through system settings and
// through files left on the disk. Then they start the board and compare its configuration, startup
// policy or logs with what that kind of start should give. Both variables outlive a test, so
// whoever sets one has to reset it, or the next board starts differently.
std::string productDefaults;
bool needsDevices; // the product cannot play a text without its device file

} // namespace

// Stands outside the unnamed namespace, as does the next function, so that the program's calls
// link to it.
uint32_t QEB_IsNps()
{
    return needsDevices;
}

// Reports a missing file unless a test has set a default text, so other tests start without
// product defaults. A path that cannot be resolved gives the same answer.
uint32_t QEB_PrepareDefaultCfg(const char *szPath, uint32_t)
{
    char real[512] = "";
    if (productDefaults.empty() || PLT_RealPath(szPath, real, sizeof real))
        return CFG_ERR_FILE_IS_NOT_EXIST;
    // The stream is a temporary that closes at the end of the statement, so the text is complete
    // on disk before success is returned.
    std::ofstream(real) << productDefaults;
    return CFG_OK;
}

namespace
{

using WaysToStart = Starting<BoardScenario>;

// ---- With the management network alone

struct DcnCase {
    // In the expectations keepsCustomer outranks keepsNetwork: with it the entire configuration
    // comes back, without it keepsNetwork decides whether the probe line stays.
    CFG_DCN_MODE mode;
    bool fromText, keepsCustomer, keepsNetwork;
};
class DcnStart : public WaysToStart, public testing::WithParamInterface<DcnCase>
{
};

// Goes through two starts: the first under the mode, the second an ordinary one. Only protection
// withholds the customer's configuration for a while and gives it back; the deleting modes lose it
// for good.
TEST_P(DcnStart, KeepsWhatItsModeSays)
{
    const DcnCase &wanted = GetParam();
    const bool isProtected = wanted.mode == CFG_DCN_PROTECT;
    const std::string factory = Running();
    Configure({"port port5 mtu 5000", "port port1 mtu 1234", "probe 7 level 2"}, "mine.cfg");
    // Committed without a file name, so this line is in the database but not in mine.cfg. That
    // makes the two sources of the start tell apart.
    Configure({"portaddr port5 10.0.0.1 mask 24"});
    const std::string all = Running();
    // An empty database that is no startup file, to show which modes clear such files away.
    Put("home/old.db", "");
    PLT_SysSet("sys", "restore_mode", std::to_string(wanted.mode).c_str());
    wanted.fromText ? LeaveOnlyText() : SwitchOff();
    PLT_LogReset();
    Start();
    // For example, CFG_DCN_DELETE gives the factory lines followed by "probe 7 level 2",
    // CFG_DCN_NULL the factory lines alone, and CFG_DCN_UV_UPDATE everything configured above.
    EXPECT_EQ(Running(), wanted.keepsCustomer ? all : factory + (wanted.keepsNetwork ? "probe 7 level 2\n" : ""));
    EXPECT_EQ(Exists("home/old.db"), wanted.mode != CFG_DCN_NULL && wanted.mode != CFG_DCN_DELETE);
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_DBMS_PROTECT_NODE, nullptr), isProtected);
    {
        User user(*this);
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user.Session().Query(records, CFG_CLASS_DCN_MODE, {})), 0u);
        ASSERT_EQ(records.size(), 1u);
        const auto told = message::Load<CFG_DCN_MODE_REC>(records[0].data());
        EXPECT_EQ(told.ucMode, wanted.mode);
        // Protection has a countdown, and up to 200 seconds of it may have passed by now.
        EXPECT_EQ(told.uiSecondsLeft > CFG_DCN_PROTECT_SECONDS - 200, isProtected);
        // A save under protection would replace the customer's file with the reduced
        // configuration, so it has to be refused.
        EXPECT_EQ(Ask(user.Session().Save("mine.cfg"), ENOUGH_MS).result != 0, isProtected);
        // Under protection the code is a notice and no refusal: the commit still takes effect in
        // the running configuration, as port9 shows further down.
        EXPECT_EQ(user.Commit({.label = "now"}), isProtected ? CFG_INFO_DCN_PROTECTED : CFG_OK);
        EXPECT_EQ(user.Edit("port port8"), 0u);
        EXPECT_EQ(user.Commit({.label = "later"}), isProtected ? CFG_INFO_DCN_PROTECTED : CFG_OK);
        EXPECT_EQ(user.End(), 0u);
    }
    Configure({"port port9"});
    if (isProtected) { // the commits that could be counted back are not those that run
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), ENOUGH_MS).result, CFG_INFO_DCN_PROTECTED);
        EXPECT_THAT(Running(), HasSubstr("port9"));
    }
    Restart(); // an ordinary start: a protected board has lost nothing, and the new port has no number of an old one
    if (!isProtected) {
        // Of the modes left here only CFG_DCN_UV_UPDATE still has port5.
        EXPECT_EQ(Running().find("port5 mtu 5000") != std::string::npos, wanted.keepsCustomer);
        return;
    }
    const std::string last = "portaddr port5 10.0.0.1 mask 24\n"; // it is not in the text
    // A start from the text lacks exactly the line that was committed after the save; one from the
    // database has it too. The ports 8 and 9, committed under protection, are gone in both cases.
    EXPECT_EQ(Running(), wanted.fromText ? std::string(all).erase(all.find(last), last.size()) : all);
    User user(*this);
    // Commits can be counted back again after the ordinary start. One step back leaves port5 and
    // its mtu in place, as they came with an earlier commit.
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), ENOUGH_MS).result, 0u);
    EXPECT_THAT(Running(), HasSubstr("port5 mtu 5000"));
}
INSTANTIATE_TEST_SUITE_P(Modes, DcnStart,
                         testing::Values(DcnCase{CFG_DCN_PROTECT, false, false, true},
                                         DcnCase{CFG_DCN_PROTECT, true, false, true},
                                         DcnCase{CFG_DCN_DELETE, false, false, true},
                                         DcnCase{CFG_DCN_NULL, false, false, false},
                                         DcnCase{CFG_DCN_UV_UPDATE, false, true, true}));

// The real program, whose console makes the next start's database.
struct GivenUpFile {
    std::string kind;
    bool hasPoints = true; // else only saves outlast a start
};
class GivenUp : public WaysToStart, public testing::WithParamInterface<GivenUpFile>
{
    // The row is added only for the case without points, so the others run with the model as it
    // is.
    std::string MoreModel() const override { return GetParam().hasPoints ? "" : "row extpolicy 10=0"; }
};

// Port5 is in the startup file and port6 only committed, so both ways of keeping a configuration
// are put to the test. The program starts in the deleting mode and adds probe 8; the start after
// it must find both probes and neither port.
TEST_P(GivenUp, TheRestStaysAwayAndTheManagementNetworkStays)
{
    Configure({"port port5 mtu 5000", "probe 7 level 2"}, "mine." + GetParam().kind);
    Configure({"port port6"});
    const bool hasPoints = GetParam().hasPoints;
    hasPoints ? SwitchOff() : LeaveOnlyText();
    PLT_SysSet("sys", "restore_mode", std::to_string(CFG_DCN_DELETE).c_str());
    // Without points a commit alone would not outlast the program, so that case saves as well.
    EXPECT_THAT(RunProgram(folder, hasPoints ? "probe 8\ncommit" : "probe 8\ncommit\nsave"),
                HasSubstr("All but the management network is given up"));
    Start();
    EXPECT_THAT(Running(),
                AllOf(HasSubstr("probe 7"), HasSubstr("probe 8"), Not(HasSubstr("port5")), Not(HasSubstr("port6"))));
}
INSTANTIATE_TEST_SUITE_P(Kinds, GivenUp,
                         testing::Values(GivenUpFile{"cfg"}, GivenUpFile{"dat"}, GivenUpFile{"db"},
                                         GivenUpFile{"cfg", false}));

// Where nothing was there to start from, it has named a file that nobody has written yet.
class ProductOfPlainDatabases : public WaysToStart
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.db"; }
};

TEST_F(ProductOfPlainDatabases, MissesNothingBehindAnEmptyStart)
{
    Configure({"port port5 mtu 5000"}, "mine.db");
    SwitchOff();
    PLT_SysSet("sys", "restore_mode", std::to_string(CFG_DCN_NULL).c_str());
    // This run leaves behind the empty start. Its output does not matter; a complaint about a
    // missing file would show in the next run.
    RunProgram(folder, "display port");
    EXPECT_THAT(RunProgram(folder, "port port6\ncommit"), Not(AnyOf(HasSubstr("missing"), HasSubstr("no longer"))));
}

using PairWithMode = Starting<BoardPair>;

// The mode is set for one board, and its peer takes over without having been started in it. The
// peer must know of the protection from its filling: it refuses the save, and a later start of its
// own brings everything back.
TEST_F(PairWithMode, StaysProtectedThroughATakeOver)
{
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    Configure({"port port6 mtu 6000"});
    const std::string all = Running();
    PLT_SysSet("sys", "restore_mode", "1");
    Restart();
    Fill();
    SwitchOver();
    TakeOver();
    User user(*this);
    EXPECT_THAT(Running(), Not(HasSubstr("port5")));
    EXPECT_EQ(Ask(user.Session().Save("mine.cfg"), ENOUGH_MS).result, CFG_INFO_DCN_PROTECTED);
    // The refused save has left the customer's text as it was.
    EXPECT_THAT(Content("home/mine.cfg"), HasSubstr("port5"));
    StartOtherAlone();
    EXPECT_EQ(Running(), all);
}

// The old standby still had port5, so it is killed before the restart and a new one is filled from
// the emptied board. Started alone, that one must not find port5 again.
TEST_F(PairWithMode, StaysEmptyThroughATakeOver)
{
    const std::string factory = Running();
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    Fill();
    other.Stop(SIGKILL);
    PLT_SysSet("sys", "restore_mode", "3");
    Restart();
    Fill();
    StartOtherAlone();
    EXPECT_EQ(Running(), factory);
}

// The board that becomes the standby constructs its component again.
TEST_F(PairWithMode, DeletesNothingThatIsSavedLater)
{
    PLT_SysSet("sys", "restore_mode", "3");
    Restart();
    Fill();
    // Saved after the start whose mode deletes databases, so nothing may delete it any more.
    Configure({"port later"}, "later.db");
    // Makes another file the latest one, so that later.db is not spared merely for being in use.
    Configure({}, "last.cfg");
    // This board becomes the standby here, and constructing its component anew must not repeat the
    // deletion.
    SwitchOver();
    EXPECT_TRUE(Exists("home/later.db"));
}

// ---- A second restore

class SecondRestore : public WaysToStart, public testing::WithParamInterface<const char *>
{
    // The parameter is the model row itself: each of the two products asks for the second restore
    // through a different table.
    std::string MoreModel() const override { return GetParam(); }

protected:
    // Puts the address line ahead of the port that it needs, so the first pass refuses it and a
    // second one can succeed. Both copies of the text are overwritten, and only after
    // LeaveOnlyText, so that no copy in the right order remains. The file other.cfg keeps its good
    // order for the test that chooses it.
    void LeaveTextInTheWrongOrder()
    {
        Configure({"port port5 mtu 5000"}, "other.cfg");
        Configure({"port port5 mtu 5000"}, "mine.cfg");
        LeaveOnlyText();
        for (const char *path : {"home/mine.cfg", "../runbak/home/mine.cfg"})
            Put(path, "portaddr port5 10.0.0.1 mask 24\nport port5 mtu 5000\n");
    }
};

TEST_P(SecondRestore, PlaysWhatCouldNotWorkAtFirst)
{
    LeaveTextInTheWrongOrder();
    Start();
    // Both bits are needed: one tells that a second restore was wanted, the other that it is over.
    EXPECT_EQ(Local()->ucRestoreFlags, CFG_2ND_RESTORE | CFG_2ND_RESTORE_FINISH);
    EXPECT_THAT(Running(), AllOf(HasSubstr("portaddr port5"), HasSubstr("port port5 mtu 5000")));
    Configure({"port port6"}, "mine.cfg");
    // The text is now one the board has written itself, with its lines in a workable order, so no
    // second pass is due.
    LeaveOnlyText();
    Start();
    EXPECT_EQ(Local()->ucRestoreFlags, 0) << "nothing was refused";
}

// The restore looks again at intervals of CFG_2ND_RESTORE_STEP_MS. While the script lock is held,
// three such steps must pass in vain; once it is released, two are enough.
TEST_P(SecondRestore, WaitsForWhoeverHoldsALock)
{
    LeaveTextInTheWrongOrder();
    // The host is made by hand instead of by Start, because the test has to act while the board is
    // still waiting in its data-ready state.
    board::Host host(folder, configuration);
    PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
    ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_DATA_READY; }, 0));
    User user(*this, host.Line());
    // Until the second restore is over, edits are turned away, since they would mix with the lines
    // still to be played.
    EXPECT_EQ(user.Edit("probe 1"), CFG_INFO_2ND_RESTORE_LATER);
    CFG_SCRIPT_LOCK_PARA lock{};
    lock.ucType = CFG_SCRIPT_LOCK_EXCLUSIVE;
    ASSERT_EQ(Ask(user.Session().LockForScript(lock)).result, 0u);
    const auto isOver = [&] { return Running().find("portaddr") != std::string::npos && host.IsReady(); };
    EXPECT_FALSE(Run(isOver, 3 * CFG_2ND_RESTORE_STEP_MS));
    // Choosing a startup file is allowed meanwhile, and the end of the restore must not put the
    // old choice back.
    EXPECT_EQ(Ask(user.Session().SetStartup("other.cfg"), ENOUGH_MS).result, 0u);
    EXPECT_EQ(Ask(user.Session().LockForScript(lock, CFG_BLOCK_SCRIPT_UNLOCK)).result, 0u);
    EXPECT_TRUE(Run(isOver, 2 * CFG_2ND_RESTORE_STEP_MS));
    char next[CFG_FILE_NAME_LEN] = "";
    EXPECT_EQ(CFG_GetNextStartupFile(Local()->uiLrID, 0, next, Local()), 0u);
    EXPECT_STREQ(next, "other.cfg") << "chosen while the restore waited";
}

TEST_P(SecondRestore, BeginsInSpiteOfALockInTheEnd)
{
    LeaveTextInTheWrongOrder();
    board::Host host(folder, configuration);
    Put("/mnt/tmpfs/sqeb_common_cfgrsttest", ""); // ten minutes for fifteen hours
    PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
    ASSERT_TRUE(Run([&] { return Local()->CompState == CFG_COMP_STATE_DATA_READY; }, 0));
    User user(*this, host.Line());
    CFG_SCRIPT_LOCK_PARA lock{};
    lock.ucType = CFG_SCRIPT_LOCK_EXCLUSIVE;
    ASSERT_EQ(Ask(user.Session().LockForScript(lock)).result, 0u);
    // Looks at the finish bit too, because the board could leave the data-ready state and be back
    // in it between two looks.
    const auto hasBegun = [&] {
        return Local()->CompState != CFG_COMP_STATE_DATA_READY || Local()->ucRestoreFlags & CFG_2ND_RESTORE_FINISH;
    };
    // Brackets the limit: nothing may happen until one step before it, and the restore must have
    // begun at the latest one step after it.
    EXPECT_FALSE(Run(hasBegun, CFG_2ND_RESTORE_TEST_MS - CFG_2ND_RESTORE_STEP_MS));
    EXPECT_TRUE(Run(hasBegun, 2 * CFG_2ND_RESTORE_STEP_MS));
    // The lock is released only now, so the restore has begun while it was still held.
    EXPECT_EQ(Ask(user.Session().LockForScript(lock, CFG_BLOCK_SCRIPT_UNLOCK)).result, 0u);
    EXPECT_TRUE(Run([&] { return host.IsReady(); }, ENOUGH_MS));
    EXPECT_TRUE(Local()->ucRestoreFlags & CFG_2ND_RESTORE_FINISH);
    EXPECT_THAT(Running(), HasSubstr("port port5 mtu 5000"));
}
INSTANTIATE_TEST_SUITE_P(Products, SecondRestore,
                         testing::Values("row specvalue 1=0x08160007 2=1", "row extpolicy 19=2"));

// ---- A small system

using SmallPair = Starting<BoardPair>;
// The parameter tells whether a device file is there.
class SmallSystem : public WaysToStart, public testing::WithParamInterface<bool>
{
};

// The switches are read when the library is loaded, so it takes a program of its own.
TEST_P(SmallSystem, RestoresItsDevicesBeforeAllElse)
{
    const bool hasDevices = GetParam();
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    LeaveOnlyText();
    // Both copies are written or removed, as a remaining one could stand in for the other.
    for (const char *path : {"home/device.sys", "../runbak/home/device.sys"})
        hasDevices ? Put(path, "port card1\n") : void(std::filesystem::remove(Real(path)));
    setenv("CMF_COLLECT_ENABLE", "1", 1);
    setenv("QEB_SMALLSYS_BUILDRUN", "1", 1);
    // The program inherits the two variables set above. They are cleared right after it, so that
    // programs started by later tests do not see them.
    const std::string shown = RunProgram(folder, "display");
    unsetenv("CMF_COLLECT_ENABLE");
    unsetenv("QEB_SMALLSYS_BUILDRUN");
    EXPECT_THAT(shown, HasSubstr("port port5 mtu 5000"));
    // The card is named in the device file alone, so it shows that this file was played.
    EXPECT_EQ(shown.find("card1") != std::string::npos, hasDevices);
    std::string log;
    for (const auto &file : std::filesystem::directory_iterator(board::LogFolder()))
        if (file.is_regular_file())
            log += Content(file.path());
    // Expected with and without a device file: the stage is gone through even when there is
    // nothing to play. The logs are joined first, as the line may be in any of them.
    EXPECT_NE(log.find("device restore buildrun"), std::string::npos);
}
INSTANTIATE_TEST_SUITE_P(DeviceFile, SmallSystem, testing::Bool());

// The standby has started from a text itself, and still knows that when it takes over.
TEST_F(SmallPair, AStandbyThatHasStartedFromTextTakesOver)
{
    Configure({"port port5 mtu 5000"}, "old.cfg");
    Configure({"port port6"}, "mine.cfg");
    setenv("CMF_COLLECT_ENABLE", "1", 1);
    setenv("QEB_SMALLSYS_BUILDRUN", "1", 1);
    Fill();
    {
        // The startup file is changed while the standby runs, so the one started next begins with
        // old.cfg and not with the file of its predecessor.
        User user(*this);
        EXPECT_EQ(Ask(user.Session().SetStartup("old.cfg"), ENOUGH_MS).result, 0u);
    }
    KillStandby();
    Fill();
    // Cleared only after the second Fill, since both standbys need the variables when their
    // programs start.
    unsetenv("CMF_COLLECT_ENABLE");
    unsetenv("QEB_SMALLSYS_BUILDRUN");
    SwitchOver();
    // A commit on the board that has taken over shows that it is able to work.
    AskOther("port port7\ncommit");
    EXPECT_THAT(OtherHoldings(), HasSubstr("port port7"));
}

TEST_F(WaysToStart, ASmallSystemThatKnowsNoDevicesComesUpWithoutItsText)
{
    const std::string factory = Running();
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    LeaveOnlyText();
    for (const char *path : {"home/device.sys", "../runbak/home/device.sys"})
        std::filesystem::remove(Real(path));
    needsDevices = true;
    // Set directly, because this process has loaded the library already and a change of the
    // environment would come too late.
    g_bIgnoreCollect = 0; // CMF_COLLECT_ENABLE
    Start();
    needsDevices = false;
    g_bIgnoreCollect = 1;
    EXPECT_EQ(Local()->CurrStartupPolicy, CFG_STARTUP_SMALLSYS_NORMAL);
    // Port5 is in the text, so its absence shows that the text was not played.
    EXPECT_EQ(Running(), factory);
    // The board must still accept a configuration after such a start.
    Configure({"port port6"});
}

class DevicesWithTwoEcms : public WaysToStart
{
    // Adds four rows, two tables for each of two instances. For instance 2 the first is "row
    // ecmrule 2=2 3=0x80CC0002" and so on: the digit is appended to the number as text, which
    // works for a single digit only.
    std::string MoreModel() const override
    {
        std::string model = "row extpolicy 29=1\n";
        for (const std::string ecm : {"1", "2"})
            for (const char *table : {"ecmrule", "ecmruleview"})
                model += std::string("row ") + table + " 2=" + ecm + " 3=0x80CC000" + ecm +
                         " 4=0 5=" + std::to_string(CFG_SLT_OPER_EDIT) + " 6=1\n";
        return model;
    }
    void BeforeStart() override { PLT_SysSet("sys", "ecm_instances", "2"); }
};

// Three cards are configured while the board waits in its device stage. With two instances, two of
// these sessions should be at work at the same time, and the start goes on when the cards are
// done.
TEST_F(DevicesWithTwoEcms, AreConfiguredSideBySide)
{
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    LeaveOnlyText();
    for (const char *path : {"home/device.sys", "../runbak/home/device.sys"})
        std::filesystem::remove(Real(path));
    needsDevices = true;
    g_bIgnoreCollect = 0; // CMF_COLLECT_ENABLE
    board::Host host(folder, configuration);
    PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
    // The clock moves by 1 ms only when no message is waiting, so the loop stops in the device
    // stage itself, before time can carry the board past it.
    for (int ms = 0; ms < 10000 && Local()->CompState != CFG_COMP_STATE_DEVICE_RESTORE;)
        if (!PLT_Step()) {
            PLT_ClockMove(1);
            ++ms;
        }
    // Put back before the assertion below, which could leave the test early and pass the changed
    // values on to the next one.
    needsDevices = false;
    g_bIgnoreCollect = 1;
    ASSERT_EQ(Local()->CompState, CFG_COMP_STATE_DEVICE_RESTORE);
    board::Task<uint32_t> cards[] = {ConfigureInside(host.App(), "bundle one count 2", 0),
                                     ConfigureInside(host.App(), "bundle two count 2", 1),
                                     ConfigureInside(host.App(), "bundle three count 2", 2)};
    // A state beyond ready means that the session is busy.
    const auto works = [](uint16_t session) { return DEP_GetSessionCB(session)->usState > CFG_SESSION_STATE_READY; };
    bool sideBySide = false;
    // Looks after each message, as the overlap may be short; once seen, it stays noted.
    while (PLT_Step())
        sideBySide |= works(2) && works(3);
    EXPECT_TRUE(sideBySide);
    for (board::Task<uint32_t> &card : cards)
        EXPECT_EQ(Wait(std::move(card), ENOUGH_MS), 0u);
    EXPECT_TRUE(Run([&] { return host.IsReady(); }, ENOUGH_MS));
    // A bundle with a count of 2 brings a second member such as one-2, so each card's work must
    // have been done in full.
    EXPECT_THAT(Running(), AllOf(HasSubstr("port one-2"), HasSubstr("port two-2"), HasSubstr("port three-2")));
}

class ProductEndsDeviceRestore : public WaysToStart
{
    std::string MoreModel() const override { return "row extpolicy 19=1"; }
};

// There is no device file, and no card is configured either, so the start can leave the device
// stage only by the product's word.
TEST_F(ProductEndsDeviceRestore, TheStartGoesOnAtItsWord)
{
    Configure({"port port5 mtu 5000"}, "mine.cfg");
    // The same bit of the policy lets the product name the startup file.
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, Real("home/mine.cfg").c_str()), 0u);
    LeaveOnlyText();
    for (const char *path : {"home/device.sys", "../runbak/home/device.sys"})
        std::filesystem::remove(Real(path));
    needsDevices = true;
    g_bIgnoreCollect = 0; // CMF_COLLECT_ENABLE
    // Emptied just before the start, so that the count of one below covers this start alone.
    PLT_LogReset();
    Start();
    needsDevices = false;
    g_bIgnoreCollect = 1;
    EXPECT_EQ(Local()->CurrStartupPolicy, CFG_STARTUP_SMALLSYS_NORMAL);
    const std::string state = "CompState:" + std::to_string(CFG_COMP_STATE_ADM_DATA_READY_WAIT);
    // The line holds the state at that moment, which shows where the start went on, and it may
    // appear only once.
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, ("StartupPolicy:1, uiPafVal:0, " + state).c_str()), 1u);
    Configure({"port port6"});
}

// ---- The product's default configuration

class ProductDefaults : public WaysToStart
{
    void BeforeStart() override { productDefaults = "port factory mtu 2000\n"; }
    std::string MoreModel() const override { return "row specvalue 1=0x081500B5 2=2"; }

public:
    // A destructor also runs when a test fails, so the text cannot reach the next fixture.
    ~ProductDefaults() override { productDefaults.clear(); }
};

TEST_F(ProductDefaults, ArePlayedOnceAndThenLoadedAsADatabase)
{
    EXPECT_EQ(Local()->CurrStartupPolicy, CFG_STARTUP_NORMAL_BUILDRUN);
    EXPECT_THAT(Running(), HasSubstr("port factory mtu 2000"));
    // The next start loads this database, so the test waits until it has been written.
    EXPECT_TRUE(Run([] { return Exists("data/app/device.dat"); }, ENOUGH_MS));
    // With the default text gone, the port can only come from the database.
    productDefaults.clear();
    const uint64_t before = PLT_NowMs();
    Restart();
    EXPECT_LT(PLT_NowMs(), before + 30000) << "the first build-run has waited in vain";
    EXPECT_EQ(Local()->CurrStartupPolicy, CFG_STARTUP_NORMAL_DB);
    EXPECT_THAT(Running(), HasSubstr("port factory mtu 2000"));
}

// The two rounds differ in the first line of the device file: a plain "#" or "#-->". Both must
// bring the card and the default port, but only the second makes the start a
// CFG_STARTUP_SMALLSYS_BUILDRUN.
TEST_F(ProductDefaults, WaitForAStageOfTheDevicesThatAResetHasKept)
{
    for (const std::string mark : {"#\r\n", "#-->\r\n"}) {
        SwitchOff();
        for (const std::string area : {"", "../runbak/"}) {
            // Removed from both areas, or the start would load a database in place of playing the
            // defaults.
            for (const char *database : {"data/app/device.dat", "data/app/config.dat"})
                std::filesystem::remove(Real(area + database));
            Put(area + "home/device.sys", mark + "port card1\r\n");
        }
        g_bIgnoreCollect = 0; // CMF_COLLECT_ENABLE
        Start();
        g_bIgnoreCollect = 1;
        EXPECT_THAT(Running(), AllOf(HasSubstr("port factory mtu 2000"), HasSubstr("card1")));
        EXPECT_EQ(Local()->CurrStartupPolicy == CFG_STARTUP_SMALLSYS_BUILDRUN, mark != "#\r\n");
    }
}

class ProductModes : public WaysToStart, public testing::WithParamInterface<const char *>
{
    std::string MoreModel() const override
    {
        // The first letter of the section's name decides: "router" gives 2=0 and "transport" gives
        // 2=1.
        return std::string("row specvalue 1=0x08148006 2=") + (*GetParam() == 'r' ? "0" : "1");
    }
};

// The file holds both sections, and only the one of the product's mode may be played. For "router"
// the result is the factory lines and "port router"; neither the other port nor the marker lines
// may show up.
TEST_P(ProductModes, TakeTheirSectionOfTheOwnersDefaults)
{
    const std::string factory = Running();
    Put("data/startup_default.conf", "!Router function begin\r\nport router\r\n!Router function end\r\n"
                                     "!Transport function begin\r\nport transport\r\n!Transport function end\r\n");
    Restart();
    EXPECT_EQ(Running(), factory + "port " + GetParam() + "\n");
}
INSTANTIATE_TEST_SUITE_P(Sections, ProductModes, testing::Values("router", "transport"));

// ---- What a start brings back

TEST_F(WaysToStart, TheIdleTimeOfUserLocksComesBack)
{
    Configure({"cfgstart 0 idle 77"}, "mine.cfg");
    Restart();
    // Reads the value from the control block, where the lock uses it, and allows time for it to
    // arrive after the start.
    EXPECT_TRUE(Run([&] { return CFG_GetLrCtrlCB(0, 0, Local())->stCfgLock.usUserLockTimeCount == 77; }, ENOUGH_MS));
}

// ---- The adaptation file of the next start

TEST_F(WaysToStart, AnAdaptationFileIsCheckedBeforeItIsChosen)
{
    Put("home/next.dat", Content("data/paf.dat"));
    // One byte more than the signed contents, beside an unchanged signature, so the check of the
    // signature must fail.
    Put("home/forged.dat", Content("data/paf.dat") + "x");
    for (const char *path : {"home/next.dat.sig", "home/forged.dat.sig"})
        Put(path, Content("data/paf.dat.sig"));
    // A name that climbs out of the folder gets the same answer as a file that is not there, even
    // if it leads to an existing one.
    const std::pair<std::string, uint32_t> CASES[] = {{"next.dat", CFG_PAF_CHECK_OK},
                                                      {"forged.dat", CFG_PAF_CHECK_SIGNATURE},
                                                      {"none.dat", CFG_PAF_CHECK_PATH},
                                                      {"../../../../../../../../etc/passwd", CFG_PAF_CHECK_PATH}};
    for (const auto &[name, code] : CASES) {
        CFG_CHECK_PAF_REC record{};
        // Copying at most one character less than the field holds keeps the closing zero of the
        // cleared record, which copy itself does not write.
        name.copy(record.szName, sizeof record.szName - 1);
        record.uiProductType = 9; // the sample's file is for any
        EXPECT_EQ(Act(CFG_ACTION_CHECK_PAF, record, 3), code) << name;
    }
}

} // namespace

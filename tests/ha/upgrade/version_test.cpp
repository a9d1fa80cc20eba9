// Upgrades to another version of the data model.
#include <fstream>

#include "board/host/software.h"
#include "restore/source/chain.h"
#include "tests/fixture/model.h"
#include "tests/ha/upgrade/upgrading.h"

namespace
{

using board::UpgradeOrder;
using testing::AllOf, testing::HasSubstr, testing::Not;

// Beside its new class it has a field more, one that has moved and grown, and a port more.
const ModelChanges NEW_PORTS = {{"3 descr", "3 duplex u8 default=2"},
                                {"4 speed", "4 speed u64\n  5 descr str:120"},
                                {"row port 1=port1", "row port 1=port1 2=9000\nrow port 1=mgmt 2=1400"}};

// Product writes the model to go to, an order starts the upgrade, and ExpectNew or ExpectOld tells
// which version runs on the test's board. A START with a standby ends with the other board active,
// waiting for a confirmation, so what follows goes through AskOther; a test that needs the test's
// board active at that point calls SwitchOver first. Without a standby, START only prepares the
// version, and the next restart brings it.
class Version : public Upgrading
{
protected:
    void SetUp() override
    {
        Upgrading::SetUp();
        // Three commits and not one, because the rollbacks below count them: going back by one
        // takes away the portaddr line and leaves speed and descr.
        for (const char *line :
             {"undo port port0", "port port2 descr uplink speed 1000", "portaddr port2 192.0.2.1 mask 24"})
            ASSERT_EQ(Commit(line), 0u);
        before = Running();
    }
    // The sample product's files, with these changes.
    std::vector<std::string> Product(const ModelChanges &changes = NEW_PORTS) const
    {
        const std::filesystem::path sample = board::SampleProduct().front();
        // The stream is a temporary and closes at the end of this statement, so the file is
        // complete before its path is given away. Each call writes the same next.model, and paths
        // from an earlier call then lead to the later content.
        std::ofstream(folder + "/next.model") << ChangedModel(sample, changes);
        return {folder + "/next.model", sample.parent_path() / "second_version.model"};
    }
    static bool IsNew() { return MIM_LIB_SearchClassInfoByCid(0x07F01F05); }
    void ExpectNew()
    {
        // The commits win over the rows of the new model: port1 keeps 1800, though its row says
        // 9000. The port mgmt comes from such a row alone. Speed stands before descr, as descr has
        // moved from field 3 to field 5, behind speed.
        EXPECT_TRUE(IsNew());
        EXPECT_THAT(Running(), AllOf(HasSubstr("port port1 mtu 1800"), HasSubstr("port mgmt mtu 1400"),
                                     HasSubstr("port port2 mtu 1900 speed 1000 descr uplink"),
                                     HasSubstr("portaddr port2 192.0.2.1 mask 24"), Not(HasSubstr("port0 mtu"))));
    }
    // Compares the whole text, so a test that commits something must take "before" anew, or this
    // fails for the right configuration.
    void ExpectOld()
    {
        EXPECT_FALSE(IsNew());
        EXPECT_EQ(Running(), before);
    }
    // The configuration is open, and what is committed outlasts a power cut.
    void ExpectInService(const std::string &line)
    {
        // The line is entered and then looked for in the output, so it has to be written the way
        // the configuration is shown. Afterwards the test's board has been restarted and is alone.
        ExpectOver();
        EXPECT_EQ(Commit(line), 0u);
        const std::string running = Running();
        EXPECT_THAT(running, HasSubstr(line));
        StartThisAlone();
        EXPECT_EQ(Running(), running);
    }
    // Gives the result back without asserting it, as several tests expect a refusal.
    uint32_t Choose(const char *file)
    {
        User user(*this);
        const uint32_t result = Ask(user.Session().SetStartup(file), MINUTE_MS).result;
        user.End();
        return result;
    }
    void Save(std::initializer_list<const char *> files)
    {
        User user(*this);
        for (const char *file : files)
            ASSERT_EQ(Ask(user.Session().Save(file), MINUTE_MS).result, 0u);
        user.End();
    }
    void StartAlone(bool theOther)
    {
        // Set each time, because a test may have left the role at standby, as CutOffVersion does.
        configuration.uiRole = CFG_HA_ROLE_MASTER;
        theOther ? StartOtherAlone() : StartThisAlone();
    }

    std::string before;
};

// The parameter goes to StartAlone: with true the other board starts alone, with false the test's
// own. Each has to have the right version on its own disk, without a partner to fill it.
class EitherBoardsVersion : public Version, public testing::WithParamInterface<bool>
{
};

TEST_P(EitherBoardsVersion, IsTheNewOneWithAllThatWasCommitted)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u) << other.Shown();
    ExpectNew();
    // Both duplex and the port mgmt come with the new model, so this can be committed only where
    // that one runs.
    EXPECT_EQ(AskOther("upgrade confirm\nport port3 duplex 1\nmirror port3 to mgmt\ncommit"), "");
    Pass(MINUTE_MS); // the take-over's own checkpoint
    EXPECT_TRUE(Alike());
    StartAlone(GetParam());
    ExpectNew();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port port3 duplex 1"), HasSubstr("mirror port3 to mgmt")));
    ExpectInService("mirror port1 to port2");
}

TEST_P(EitherBoardsVersion, IsTheOldOneAfterAnAbort)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    ASSERT_EQ(Order(UpgradeOrder::ABORT), 0u);
    ASSERT_TRUE(IsActive());
    ExpectOld();
    ASSERT_EQ(Commit("port port3 descr late"), 0u);
    // The late commit belongs to the old version's configuration now, and ExpectOld has to count
    // it.
    before = Running();
    Pass(MINUTE_MS); // the take-over's own checkpoint
    EXPECT_TRUE(Alike());
    StartAlone(GetParam());
    ExpectOld();
    ExpectInService("port port4 mtu 2000");
}

TEST_P(EitherBoardsVersion, IsTheOldOneWhenThePowerFailsBeforeTheConfirmation)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    StartAlone(GetParam());
    ExpectOld();
    ExpectInService("port port3 mtu 2000");
}

INSTANTIATE_TEST_SUITE_P(WhoStartsAlone, EitherBoardsVersion, testing::Bool());

// Where the active board is cut off. The first three lie within a START, the last within a
// CONFIRM.
enum class Moment { ANNOUNCED, STANDBY_BEGINS, STANDBY_HAS_IT, CONFIRMED };

class CutOffVersion : public Version, public testing::WithParamInterface<Moment>
{
};

// That board comes back as the standby. The other one has given the upgrade up, waits for the confirmation, or
// goes on with what was confirmed.
TEST_P(CutOffVersion, LeavesNobodyWaitingWhenTheActiveBoardDies)
{
    const bool isConfirmed = GetParam() == Moment::CONFIRMED, waits = GetParam() == Moment::STANDBY_HAS_IT;
    const std::vector<std::string> files = Product();
    Fill();
    // The board that dies must be the active one in a CONFIRM too. The other one is therefore made
    // active and given the START, which hands the active role back to the test's board.
    if (isConfirmed) {
        SwitchOver();
        ASSERT_EQ(AskOther("upgrade " + files[0] + " " + files[1]), "");
    }
    board::Task<uint32_t> order = isConfirmed ? Begin(UpgradeOrder::CONFIRM) : Begin(UpgradeOrder::START, files);
    // One condition for both orders: a START is awaited until the board is upgrading, a CONFIRM
    // until it no longer is.
    StepUntil([&] { return IsUpgrading(Local()) != isConfirmed; });
    if (GetParam() == Moment::STANDBY_BEGINS)
        StepUntil([&] { return !HasStandby(); }); // it has no copy, and turns back to what it had
    if (waits)
        Run([] { return true; }, 0);
    order = {};
    SwitchOff();
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    ASSERT_TRUE(Run([&] { return !Local()->ucOldStandby; }, MINUTE_MS)) << "it is not filled";
    Run([] { return false; }, 10000); // what is over is saved
    // Only a standby that already had the new version goes on waiting. In the other cases the
    // upgrade was given up or confirmed, and a commit needs no confirmation before it.
    EXPECT_EQ(Local()->uiIssuState, waits ? CFG_ISSU_WAIT_CONFIRM : CFG_ISSU_NONE);
    EXPECT_EQ(AskOther((waits ? "upgrade confirm\n" : "") + std::string("port port3 mtu 2000\ncommit")), "");
    Pass(MINUTE_MS);
    EXPECT_TRUE(Alike());

    // It was the survivor, and must now bring all this from its own disk.
    StartAlone(true);
    EXPECT_EQ(IsNew(), waits || isConfirmed);
    EXPECT_THAT(Running(), AllOf(HasSubstr("port port2 mtu 1900"), HasSubstr("port port3 mtu 2000")));
    ExpectInService("port port4 mtu 2100");
}

INSTANTIATE_TEST_SUITE_P(AtThisMoment, CutOffVersion,
                         testing::Values(Moment::ANNOUNCED, Moment::STANDBY_BEGINS, Moment::STANDBY_HAS_IT,
                                         Moment::CONFIRMED));

struct Disturbance {
    UpgradeOrder order;
    bool standbyDies; // and is back before anybody has looked; else somebody orders a switch-over
};

class DisturbedVersion : public Version, public testing::WithParamInterface<Disturbance>
{
};

TEST_P(DisturbedVersion, EndsWithAnAnswerAndTwoBoardsThatServe)
{
    const auto [order, standbyDies] = GetParam();
    const std::vector<std::string> files = Product();
    Fill();
    // An ABORT needs an upgrade that waits for its confirmation, with the test's board as the
    // active one.
    if (order == UpgradeOrder::ABORT) {
        SwitchOver();
        ASSERT_EQ(AskOther("upgrade " + files[0] + " " + files[1]), "");
    }
    board::Task<uint32_t> answer = Begin(order, files);
    StepUntil([&] { return Local()->uiIssuState == CFG_ISSU_UPGRADING; });
    Run([] { return true; }, 0); // the standby starts with the other version
    if (standbyDies) {
        other.Stop(SIGKILL);
        other.Start(folder);
    } else {
        PLT_HaSwitch();
    }
    ASSERT_TRUE(Run([&] { return answer.Done(); }, MINUTE_MS));
    // Of the four cases just {START, true} fails. An ABORT is answered with CFG_OK even if the
    // standby dies, as the old version is what remains in any case.
    const bool fails = standbyDies && order == UpgradeOrder::START;
    EXPECT_EQ(answer.Value(), fails ? CFG_ERR_BACKUP_GONE_ON_BATCH_BAK : CFG_OK);

    // The one who was to be turned back does so as soon as there is a standby again.
    ASSERT_TRUE(Run([&] { return IsActive() == fails && (!fails || HasStandby()); }, MINUTE_MS));
    Pass(3 * MINUTE_MS);
    // After the failure the test's board is still active and commits by itself. Otherwise the
    // other one is, and after a START it takes no commit before the confirmation.
    if (fails)
        EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    else
        EXPECT_EQ(AskOther((order == UpgradeOrder::START ? "upgrade confirm\n" : "") +
                           std::string("port port3 mtu 2000\ncommit")),
                  "");
    Pass(MINUTE_MS);
    EXPECT_TRUE(Alike());
    EXPECT_EQ(IsNew(), order == UpgradeOrder::START && !fails);
    ExpectOver();
}

INSTANTIATE_TEST_SUITE_P(ByThis, DisturbedVersion,
                         testing::Values(Disturbance{UpgradeOrder::START, true},
                                         Disturbance{UpgradeOrder::START, false},
                                         Disturbance{UpgradeOrder::ABORT, true},
                                         Disturbance{UpgradeOrder::ABORT, false}));

TEST_F(Version, TheConsoleLeadsToItAndTheApplicationFollows)
{
    Fill();
    // The console of the other board is to give the order, so that one has to be active. The
    // upgrade then makes the test's board active, whose application can be asked below.
    SwitchOver();
    const std::vector<std::string> files = Product();
    EXPECT_EQ(AskOther("upgrade " + files[0] + " " + files[1]), "");
    ASSERT_TRUE(IsActive());
    ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    ExpectNew();
    // The values come in the new order of fields: mtu 1900, duplex 2 by default, speed 1000, descr
    // uplink.
    EXPECT_THAT(Host().App().Told(), testing::Contains("create port port2 1900 2 1000 uplink"));
    EXPECT_EQ(Wait(Host().App().CheckCode()), 0u);

    // A checkpoint of the old version is still a way back.
    ASSERT_EQ(Commit("port port2 duplex 1"), 0u);
    SwitchOver();
    // The last two are the duplex commit and the portaddr commit from before the upgrade. Speed
    // and descr came in the commit before those and stay.
    EXPECT_EQ(AskOther("rollback last 2"), "");
    EXPECT_THAT(Running(),
                AllOf(HasSubstr("speed 1000 descr uplink"), Not(HasSubstr("duplex")), Not(HasSubstr("portaddr"))));
}

// An edit that was committed at once has no checkpoint, so a rollback keeps what runs first.
TEST_F(Version, KnowsWhatHasNoCheckpointYet)
{
    Fill();
    User atOnce(*this, true);
    ASSERT_EQ(atOnce.Edit("port port1 descr late"), 0u);
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u) << other.Shown();
    EXPECT_THAT(AskOther("upgrade confirm\nrollback last 1\ndisplay port port1"), Not(HasSubstr("late")));
    // Going back once more undoes the first rollback. It finds "descr late" because that rollback
    // made a checkpoint of it before it changed anything.
    EXPECT_THAT(AskOther("rollback last 1\ndisplay port port1"), HasSubstr("descr late"));
}

TEST_F(Version, ABoardThatIsAloneHasItAfterARestartAndALateStandbyGetsIt)
{
    Fill();
    KillStandby();
    ModelChanges changes = NEW_PORTS;
    // The row becomes "1=port1 3=1 2=9000", which gives duplex 1 to a port that exists already. It
    // must not show up, not even after a rollback.
    changes.back().second.replace(0, strlen("row port 1=port1"), "row port 1=port1 3=1");
    ASSERT_EQ(Order(UpgradeOrder::START, Product(changes)), 0u);
    // Nothing runs yet that could be confirmed: without a standby the version waits for the
    // restart.
    EXPECT_EQ(Order(UpgradeOrder::CONFIRM), CFG_ERR_OP_TYPE_INVALID);
    Fill();
    KillStandby();
    Run([] { return false; }, 5000); // that changes nothing
    ExpectOld();
    Restart();
    EXPECT_EQ(Local()->uiFinalRestoreType, CFG_RESTORE_FROM_DB) << "not from the text of the startup file";
    ExpectNew();
    User user(*this);
    // Takes back the portaddr commit, the last one before the upgrade. If the start with the new
    // version counted as a commit, portaddr would still be there. The second rollback then undoes
    // this one.
    ASSERT_EQ(Ask(user.Session().Rollback({.commits = 1}), MINUTE_MS).result, 0u) << "its start is no commit";
    EXPECT_THAT(Running(), AllOf(HasSubstr("port mgmt mtu 1400"), HasSubstr("port port2"), Not(HasSubstr("portaddr")),
                                 Not(HasSubstr("duplex 1"))))
        << "a default of the new version";
    ASSERT_EQ(Ask(user.Session().Rollback({.commits = 1}), MINUTE_MS).result, 0u);
    user.End();
    ExpectNew();
    ASSERT_EQ(Commit("mirror port1 to port2"), 0u);
    Fill();
    StartAlone(true);
    ExpectNew();
    EXPECT_THAT(Running(), HasSubstr("mirror port1 to port2"));
}

// The room may do only for putting it aside.
TEST_F(Version, ALateStandbyGetsItAsSoonAsItCanBeInstalled)
{
    Fill();
    KillStandby();
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    Restart();
    // A folder with the name of a file that has to be written blocks that file, while the disk
    // still has room for putting the version aside.
    const std::string obstacle = other.Folder() + "/qebv8/os/run/data/master.cpnew";
    std::filesystem::create_directory(obstacle);
    other.Start(folder);
    EXPECT_FALSE(Run([&] { return HasStandby(); }, 5000));
    std::filesystem::remove(obstacle);
    // The other board is not started again in between, so it has to try again by itself once the
    // folder is gone.
    EXPECT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    StartAlone(true);
    ExpectNew();
}

// What it has is not over before that has its place, and serves meanwhile.
TEST_F(Version, AStartWithoutRoomHasItAndKeepsEachCommit)
{
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    PLT_SetDiskFree(0);
    Restart();
    ExpectNew();
    // Still without room: this commit has to outlast the next restart while the version is not yet
    // in its place.
    ASSERT_EQ(Commit("port early"), 0u);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port early"));
    PLT_SetDiskFree(UINT32_MAX);
    // Time to put the version in its place. ExpectInService asks that the upgrade is over, with no
    // database of it left.
    Pass(20000);
    ExpectNew();
    ExpectInService("mirror port1 to port2");
    EXPECT_THAT(Running(), HasSubstr("port early"));
}

// The next start would bring it, whatever its user has said.
TEST_F(Version, OneThatWasOnlyPreparedIsGivenUpWithoutRoom)
{
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    PLT_SetDiskFree(0);
    // Giving up has to do without writing anything that needs room. The restart shows that no
    // prepared version is left to be taken.
    EXPECT_EQ(Order(UpgradeOrder::ABORT), 0u);
    PLT_SetDiskFree(UINT32_MAX);
    Restart();
    ExpectOld();
    ExpectInService("port port3 mtu 2000");
}

// The active one would be the standby, and could not be filled.
TEST_F(Version, IsRefusedAtOnceWhenEitherBoardHasNoRoomForIt)
{
    Fill();
    // The disk is set for the test's board alone, so the switch-over is what makes the board
    // without room the standby in the second round.
    for (const bool isStandby : {false, true}) {
        if (isStandby)
            SwitchOver();
        PLT_SetDiskFree(isStandby ? 300 : 400);
        const uint64_t ordered = PLT_NowMs();
        EXPECT_EQ(Order(UpgradeOrder::START, Product()), PLT_ERR_DISK_FULL);
        // A bound this short shows that the order is refused beforehand, and not after a board has
        // tried and failed.
        EXPECT_LT(PLT_NowMs(), ordered + 10000);
        PLT_SetDiskFree(UINT32_MAX);
    }
    EXPECT_EQ(AskOther("port port3 mtu 2000\ncommit"), "");
    EXPECT_TRUE(Alike());
}

// It would not be loaded, and the board would start empty.
TEST_F(Version, TakesNoDatabaseOfTheOldOneForItsStart)
{
    Save({"old.db", "old.dat"});
    ASSERT_EQ(Commit("port later"), 0u);
    ASSERT_EQ(Choose("old.db"), 0u);
    EXPECT_EQ(Order(UpgradeOrder::START, Product()), CFG_ERR_INVLID_MIM_VER);
    // Both files hold the same configuration, but the text can be read under another model and the
    // database cannot. So the choice of the startup file decides whether the upgrade is accepted.
    ASSERT_EQ(Choose("old.dat"), 0u);
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    EXPECT_EQ(Choose("old.db"), CFG_ERR_SYSTEM_ON_ISSU);
    Restart();
    ExpectNew();
    // Other tests keep the commits that the startup file lacks. Here old.dat was chosen after
    // "port later", and a choice counts for more than what was running.
    EXPECT_THAT(Running(), Not(HasSubstr("port later"))) << "that was not chosen";
    EXPECT_EQ(Choose("old.db"), CFG_ERR_INVLID_MIM_VER);
    EXPECT_EQ(Choose("old.dat"), 0u);
}

// An upgrade numbers the changes anew.
TEST_F(Version, KnowsAFileOfTheOldOneThatWasSavedUnderTheSameNumber)
{
    Save({"old.dat"});
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    EXPECT_EQ(AskOther("upgrade confirm"), "");
    // Five commits came before old.dat was saved, and counting begins again with the upgrade, so
    // six new ones go past that. If the number alone were compared, one round would take the file
    // for what is running and load nothing.
    for (int i = 1; i <= 6; ++i)
        EXPECT_THAT(AskOther("port late" + std::to_string(i) + "\ncommit\nstartup old.dat"),
                    HasSubstr("gives the configuration of old.dat"))
            << i;
}

// Whoever tries his next version mends it, and tries again.
TEST_F(Version, TakesNoDatabaseOfAnotherModelWithTheSameName)
{
    const auto startWith = [&](const std::vector<std::string> &models) {
        ASSERT_EQ(Order(UpgradeOrder::START, models), 0u);
        Restart();
    };
    startWith(Product());
    Save({"first.db", "first.dat"});
    // A step back to the sample, as an upgrade to a version with the name of the running one is
    // refused, and the next model has the name of the first.
    startWith(board::SampleProduct());
    // Same name, other fields: number 3 was duplex and is remark now, number 5 was descr and is
    // speed. Read by number, first.db would put values into the wrong fields.
    startWith(Product({{"3 descr", "3 remark u32\n  4 descr str:80"}, {"4 speed", "5 speed u32"}}));
    ASSERT_EQ(Commit("port later remark 7"), 0u);
    EXPECT_EQ(Choose("first.db"), CFG_ERR_INVLID_MIM_VER);
    ASSERT_EQ(Choose("first.dat"), 0u);
    Restart();
    // The text goes by names, so descr and speed find their new places, and descr is shown first
    // again.
    EXPECT_THAT(Running(), AllOf(HasSubstr("descr uplink speed 1000"), HasSubstr("portaddr port2 192.0.2.1 mask 24"),
                                 Not(HasSubstr("port later"))));
    ExpectInService("port port3 remark 8");
}

TEST_F(Version, ABoardThatIsLeftAloneWithItTurnsBackAtItsNextStart)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    TakeOver();
    ExpectNew();
    // The order is accepted, but a board that is alone cannot turn back while it runs. It takes no
    // commits until its next start brings the old version.
    ASSERT_EQ(Order(UpgradeOrder::ABORT), 0u);
    EXPECT_EQ(Commit("port port3 mtu 2000"), CFG_ERR_SYSTEM_ON_ISSU);
    StartAlone(false);
    ExpectOld();
    ExpectInService("port port3 mtu 2000");
}

TEST_F(Version, AStandbyThatRestartsInTheUpgradeJoinsItAgain)
{
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    TakeOver();
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    ASSERT_EQ(Commit("mirror port1 to port2"), 0u);
    StartAlone(true);
    ExpectNew();
    EXPECT_THAT(Running(), HasSubstr("mirror port1 to port2"));
}

// The board that has come back has no part in the upgrade, and ends it when the other one dies. With a startup file that
// it does not save by itself it tells so while that one is being filled.
TEST_F(Version, AStandbyThatRestartsInTheUpgradeKeepsItWhenItHasToGoOnAlone)
{
    Save({"mine.dat"});
    ASSERT_EQ(Choose("mine.dat"), 0u);
    Fill();
    ASSERT_EQ(Order(UpgradeOrder::START, Product()), 0u);
    TakeOver();
    Fill();
    SwitchOff();
    StartFilled();
    // There is no "upgrade confirm" before it: that the commit is accepted shows that this board
    // has ended the upgrade by itself and kept the new version.
    EXPECT_EQ(AskOther("mirror port1 to port2\ncommit"), "");
    StartAlone(false);
    ExpectNew();
    EXPECT_THAT(Running(), HasSubstr("mirror port1 to port2"));
}

TEST_F(Version, OneWhoseStandbyHangsIsGivenUpAndDisturbsNobodyLater)
{
    Fill();
    // Begin and not Order, since the standby has to fall silent while the order is under way.
    board::Task<uint32_t> order = Begin(UpgradeOrder::START, Product());
    StepUntil([&] { return IsUpgrading(Local()); });
    other.Silence(true);
    // Nine minutes are less than the ten that Order waits, so whoever gives the order gets this
    // answer and no timeout.
    EXPECT_TRUE(PassBesideSilence(9 * MINUTE_MS, [&] { return order.Done(); }));
    other.Silence(false);
    EXPECT_EQ(order.Value(), CFG_ERR_BACKUP_GONE_ON_BATCH_BAK);
    ASSERT_TRUE(Run([&] { return HasStandby(); }, 3 * MINUTE_MS));
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    EXPECT_TRUE(Alike());
    TakeOver();
    ExpectInService("port port4 mtu 2000");
}

// It obeys when it goes on, and takes the old version, of which the active board has no copy for it any more.
TEST_F(Version, AnAbortBesideAStandbyThatHangsEndsWhenThatGoesOn)
{
    const std::vector<std::string> files = Product();
    Fill();
    SwitchOver();
    ASSERT_EQ(AskOther("upgrade " + files[0] + " " + files[1]), "");
    board::Task<uint32_t> order = Begin(UpgradeOrder::ABORT);
    StepUntil([&] { return Local()->uiIssuState == CFG_ISSU_UPGRADING; });
    other.Silence(true);
    EXPECT_TRUE(PassBesideSilence(9 * MINUTE_MS, [&] { return order.Done(); }));
    other.Silence(false);
    // Unlike a START, an ABORT succeeds beside a silent standby. The test's board gives up the
    // active role only once that one is back.
    EXPECT_EQ(order.Value(), 0u);
    ASSERT_TRUE(Run([&] { return !IsActive(); }, MINUTE_MS));
    Pass(MINUTE_MS);
    EXPECT_EQ(AskOther("port port3 mtu 2000\ncommit"), "");
    EXPECT_TRUE(Alike());
    TakeOver();
    EXPECT_FALSE(IsNew());
    ExpectInService("port port4 mtu 2000");
}

// The standby finds that out, and has nobody then who could tell.
TEST_F(Version, OneThatNoComponentCanBeginWithIsGivenUpAtOnce)
{
    Fill();
    board::Task<uint32_t> order = Begin(UpgradeOrder::START, Product());
    StepUntil([&] { return IsUpgrading(Local()); });
    // Cut short after the order was accepted, so the check of the models has passed and the
    // standby is the one that meets the damaged file. Its reason still has to reach whoever gave
    // the order.
    std::filesystem::resize_file(board::SoftwareFolder() + "/versions/next/master", 100);
    ASSERT_TRUE(Run([&] { return order.Done() && HasStandby(); }, MINUTE_MS));
    EXPECT_EQ(order.Value(), CFG_ERR_INVLID_MIM_VER);
    ExpectOver();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    EXPECT_TRUE(Alike());
    TakeOver();
    ExpectInService("port port4 mtu 2000");
}

TEST_F(Version, OneThatWouldLoseSomethingIsRefused)
{
    Fill();
    ASSERT_EQ(Commit("probe 1 level 3"), 0u);
    before = Running();
    // Each would lose something that is configured: descr has no field any more, "uplink" has six
    // characters and not five, text does not fit a number, 1000 is more than a u8 holds, port2's
    // 1900 is above 1850 (port1's 1800 is not), and a class is gone.
    const ModelChanges losses[] = {
        {{"3 descr", "3 remark str:80"}},
        {{"3 descr", "3 descr str:5"}},
        {{"3 descr", "3 descr u32"}},
        {{"4 speed", "4 speed u8"}},
        {{"2 mtu", "2 mtu u32 default=1500 max=1850"}, {"row port 1=port1", "row port 1=port1 2=1800"}},
        {{"class 0x07F01F04", "class 0x07F01F14 sensor develop"}},
    };
    for (const ModelChanges &loss : losses)
        EXPECT_EQ(Order(UpgradeOrder::START, Product(loss)), CFG_ERR_MIM_INVALIDATA) << loss[0].second;
    EXPECT_NE(Order(UpgradeOrder::START, Product({{"4 speed", "nonsense"}})), 0u);
    // Just the changed model is given, without second_version.model, so the product keeps the name
    // of the running one. Another number, 9, does not make it another version.
    for (const ModelChanges &change : {ModelChanges{}, {{"version", "version 9 \"SAMPLE V1R1\""}}})
        EXPECT_EQ(Order(UpgradeOrder::START, {Product(change).front()}), CFG_ERR_INVLID_MIM_VER)
            << "it has the old name";
    // A refusal comes before the standby is touched, so none of these orders may have cost it.
    EXPECT_TRUE(HasStandby());
    ExpectOld();
    ExpectInService("port port3 mtu 2000");
}

} // namespace

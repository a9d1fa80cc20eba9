// One of two boards dies at any step of an upgrade to another version.
#include "tests/fixture/disk.h"
#include "tests/fixture/model.h"
#include "tests/ha/upgrade/upgrading.h"
#include "tests/power/cut.h"
#include "tests/power/held_back.h"

namespace
{

using board::UpgradeOrder;

// How the upgrade is to end, and after how many of this component's messages the other one dies.
using Death = std::tuple<UpgradeOrder, unsigned>;

// Kills a board, fills the disk or blocks a file at a chosen point of an upgrade, and checks that
// the configuration and the version which then run belong together. The point is found by counting
// messages or by stepping until a state is reached. Tests then compare Running with a text taken
// earlier, often after one more start, because only that shows what the disk really holds. IsNew
// tells the versions apart by a class that only the new one has.
class NewVersion : public Upgrading
{
protected:
    static bool IsNew() { return board::ClassNamed("mirror"); }
    uint32_t StartUpgrade() { return Order(UpgradeOrder::START, NextProduct()); }
    // This board goes on alone: until it takes commits, and no longer.
    void WaitUntilItServes()
    {
        // Local() comes first because there may be none while the board restarts.
        const auto serves = [&] { return Local() && IsActive() && Local()->CompState == CFG_COMP_STATE_DATA_READY; };
        // Run with 0 only looks; the time moves in steps of 100 ms, so the board is caught soon
        // after it begins to serve. Running out of time is not reported here, so the caller has to
        // check the state.
        for (uint32_t passed = 0; passed < MINUTE_MS && !Run(serves, 0); passed += 100)
            PLT_Advance(100);
    }
};

class BereftUpgrade : public NewVersion, public testing::WithParamInterface<Death>
{
};

TEST_P(BereftUpgrade, LeavesOneVersionWithEverything)
{
    const UpgradeOrder end = std::get<0>(GetParam());
    Fill();
    const std::string all = Running();
    bool isConfirmed = false;
    {
        unsigned sent = 0;
        BeforeEachMessage count([&] {
            // The count starts at 0: a step of 0 kills the other board before the first message, a
            // step of 6 before the seventh.
            if (sent++ == std::get<1>(GetParam()))
                other.Stop(SIGKILL);
        });
        if (StartUpgrade() == 0)
            isConfirmed = Order(end) == 0 && end == UpgradeOrder::CONFIRM;
    }
    // The upgrade may have ended before the count was reached. From here on the other board is
    // gone in any case.
    other.Stop(SIGKILL);
    Pass(2 * MINUTE_MS);
    ASSERT_TRUE(IsActive());
    const bool isOpen = Commit("port port3 mtu 2000") == 0;
    // Commits are refused exactly as long as the upgrade is on. If this one was refused, the
    // restart has to give the configuration from before it.
    EXPECT_EQ(isOpen, !RPM_IsOnIssuStat());
    const bool wasNew = IsNew();
    const std::string later = isOpen ? Running() : all;

    configuration.uiRole = CFG_HA_ROLE_MASTER;
    StartThisAlone();
    ExpectAll();
    EXPECT_EQ(Running(), later);
    ExpectOver();
    // The new version stays only if the upgrade was over before the restart. One that was still
    // open falls back to the old version, even if the new one was running.
    EXPECT_EQ(IsNew(), isOpen && wasNew);
    // Once the confirmation was answered with success, there is no way back.
    EXPECT_TRUE(IsNew() || !isConfirmed);
    EXPECT_EQ(Commit("port port4 mtu 2000"), 0u);
    Fill();
    EXPECT_TRUE(Alike());
}

// The start takes the first of the messages; a confirmation adds none.
std::vector<Death> Deaths()
{
    constexpr unsigned OF_START = 26, WITH_ABORT = 64;
    const char *stride = getenv("POWER_STRIDE");
    std::vector<Death> deaths;
    // By default this gives 11 cases: steps 0 to 24 end in a confirmation, 30 to 60 in an abort. A
    // POWER_STRIDE of 1 tries all 64 steps.
    for (unsigned step = 0; step < WITH_ABORT; step += stride ? atoi(stride) : 6)
        deaths.emplace_back(step < OF_START ? UpgradeOrder::CONFIRM : UpgradeOrder::ABORT, step);
    return deaths;
}

INSTANTIATE_TEST_SUITE_P(Steps, BereftUpgrade, testing::ValuesIn(Deaths()));

// By the file that cannot be written when the upgrade ends.
class HinderedUpgrade : public NewVersion, public testing::WithParamInterface<const char *>
{
};

TEST_P(HinderedUpgrade, CostsNoLaterCommit)
{
    ASSERT_EQ(Order(UpgradeOrder::START), 0u);
    const std::string obstacle = folder + GetParam();
    // A directory under the file's name keeps the file from being written. The confirmation has to
    // succeed all the same.
    std::filesystem::create_directory(obstacle);
    EXPECT_EQ(Order(UpgradeOrder::CONFIRM), 0u);
    std::filesystem::remove(obstacle);
    EXPECT_EQ(Commit("port later"), 0u);
    const std::string later = Running();
    Restart();
    EXPECT_EQ(Running(), later);
}

INSTANTIATE_TEST_SUITE_P(Files, HinderedUpgrade,
                         testing::Values("/qebv8/os/run/data/box/running.dat", "/board.ini.cpnew"));

// The room that the start makes is gone again before the upgrade can end as usual.
TEST_F(NewVersion, WhoseStartHasNoRoomTakesNothingBackThatIsSavedLater)
{
    ASSERT_EQ(StartUpgrade(), 0u);
    {
        PLT_SetDiskFree(0);
        // Sets the free space back to nothing before each message, so that whatever the start
        // clears away cannot be used.
        const BeforeEachMessage full([] { PLT_SetDiskFree(0); });
        Restart();
    }
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_EQ(Commit("port early"), 0u);
    User user(*this);
    // From this save on the user's file counts. The next start must not put back anything that the
    // unfinished upgrade had set aside.
    EXPECT_EQ(Ask(user.Session().Save("startup.dat"), MINUTE_MS).result, 0u);
    EXPECT_EQ(user.End(), 0u);
    EXPECT_EQ(Commit("port later"), 0u);
    const std::string later = Running();
    Restart();
    EXPECT_EQ(Running(), later);
    EXPECT_TRUE(IsNew());
}

// The standby goes on with the old version, and serves before the upgrade is over for it.
TEST_F(NewVersion, TakesNoCommitFromTheBoardThatGoesOnWithoutIt)
{
    Fill();
    SwitchOver();
    other.Type(UpgradeTo(NextProduct()));
    StepUntil([] { return RPM_IsOnIssuStat(); });
    other.Stop(SIGKILL);
    WaitUntilItServes();
    ASSERT_EQ(Commit("port port3 mtu 2000"), 0u);
    // The commit only proves something if it was taken while the upgrade was still on.
    EXPECT_TRUE(RPM_IsOnIssuStat()) << "it is over already";
    const std::string later = Running();
    // The upgrade can come to its end within these 20 seconds. The commit has to be there on each
    // of the disks, whatever state the upgrade had reached.
    for (const std::string &disk : DisksOfDifferentStarts(folder, [&] { Pass(20000); })) {
        SCOPED_TRACE(disk);
        StartOnDisk(disk);
        EXPECT_EQ(Running(), later);
    }
}

// This board has begun with the new version, and has to go back to what ran. Nobody has started it.
class ChoiceInUpgrade : public NewVersion
{
protected:
    // Prepares three configurations, each with one port more: old, newer with port4, and all with
    // port3 too. All of it runs, but old.cfg is the startup file, so a lost choice and a lost
    // commit show up as different texts.
    void LoseOther(uint32_t freeKb)
    {
        Fill();
        SwitchOver();
        EXPECT_EQ(AskOther("save old.cfg"), "");
        old = Running();
        EXPECT_EQ(AskOther("port port4 mtu 2000\ncommit\nsave newer.cfg"), "");
        newer = Running();
        EXPECT_THAT(AskOther("port port3 mtu 2000\ncommit\nstartup old.cfg"), testing::HasSubstr("old.cfg"));
        all = Running();
        // Kept in a member because the order is still unanswered when this function returns.
        order = Begin(UpgradeOrder::START, NextProduct());
        StepUntil([] { return IsNew(); });
        other.Stop(SIGKILL);
        PLT_SetDiskFree(freeKb);
    }
    void ExpectAtNextStart(const std::string &expected)
    {
        ASSERT_TRUE(Run([&] { return Local() && IsActive() && Host().IsReady() && !RPM_IsOnIssuStat(); }, MINUTE_MS));
        // The way back had to do with the room that LoseOther left; only the restart gets a disk
        // with space again.
        PLT_SetDiskFree(UINT32_MAX);
        EXPECT_FALSE(IsNew());
        // What runs and what is chosen are checked apart: going back keeps all commits running,
        // and only the next start changes to the chosen file.
        EXPECT_EQ(Running(), all);
        configuration.uiRole = CFG_HA_ROLE_MASTER;
        Restart();
        EXPECT_EQ(Running(), expected);
    }
    std::string old, newer, all;
    board::Task<uint32_t> order;
};

TEST_F(ChoiceInUpgrade, OutlastsTheDeathOfTheOtherBoard)
{
    LoseOther(UINT32_MAX);
    ExpectAtNextStart(old);
}

TEST_F(ChoiceInUpgrade, AndWhatRunsOutlastItOnAFullDisk)
{
    LoseOther(0);
    ExpectAtNextStart(old);
}

// The other board was to take over.
class HandOverInUpgrade : public ChoiceInUpgrade, public testing::WithParamInterface<uint32_t>
{
};

TEST_P(HandOverInUpgrade, ThatFailsTurnsItBackWithChoiceAndAll)
{
    Fill();
    User user(*this);
    EXPECT_EQ(Ask(user.Session().Save("old.cfg"), MINUTE_MS).result, 0u);
    old = Running();
    EXPECT_EQ(Commit("port port3 mtu 2000"), 0u);
    all = Running();
    EXPECT_EQ(Ask(user.Session().SetStartup("old.cfg"), MINUTE_MS).result, 0u);
    EXPECT_EQ(user.End(), 0u);
    {
        const BeforeEachMessage death([&] {
            // Strikes in the state in which the standby serves, when this board has already handed
            // over and has to take the work back.
            if (Local()->uiIssuSubState == CFG_ISSU_SUB_STANDBY_SERVES) {
                other.Stop(SIGKILL);
                PLT_SetDiskFree(GetParam());
            }
        });
        EXPECT_NE(StartUpgrade(), 0u);
    }
    ExpectAtNextStart(old);
}

INSTANTIATE_TEST_SUITE_P(FreeKb, HandOverInUpgrade, testing::Values(0u, UINT32_MAX));

TEST_F(ChoiceInUpgrade, GivesWayToOneThatSomebodyMakesBeforeItIsOver)
{
    LoseOther(UINT32_MAX);
    WaitUntilItServes();
    // Shows that the new choice falls within the upgrade; made after it, it would be an ordinary
    // choice.
    ASSERT_TRUE(RPM_IsOnIssuStat()) << "it is over already";
    User user(*this);
    EXPECT_EQ(Ask(user.Session().SetStartup("newer.cfg"), MINUTE_MS).result, 0u);
    EXPECT_EQ(user.End(), 0u);
    ExpectAtNextStart(newer);
}

// This board has found room for it, and something else takes that.
TEST_F(NewVersion, IsRefusedAtOnceWhenTheStandbyLacksTheRoomAfterAll)
{
    Fill();
    SwitchOver();
    EXPECT_EQ(AskOther("port port3 mtu 2000\ncommit"), "");
    const std::string all = Running();
    other.Type(UpgradeTo(NextProduct()));
    StepUntil([] { return RPM_IsOnIssuStat(); });
    // The room goes only after the upgrade has begun, so the check at its start has already
    // passed.
    PLT_SetDiskFree(0);
    EXPECT_TRUE(Run([] { return !RPM_IsOnIssuStat(); }, MINUTE_MS));
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_TRUE(Run([&] { return IsFilled(); }, 2 * MINUTE_MS));
    EXPECT_THAT(other.Shown(), testing::HasSubstr("the disk is full"));
    // Makes this board show what it holds: the refused upgrade must not have cost it the commit
    // made before.
    TakeOver();
    EXPECT_EQ(Running(), all);
    EXPECT_EQ(Commit("port port4 mtu 2000"), 0u);
}

TEST_F(NewVersion, TakesNothingFromABoardThatJoinsItBeforeThatHasItsCopy)
{
    Fill();
    KillStandby();
    {
        User user(*this);
        ASSERT_EQ(Ask(user.Session().Save("own.cfg"), MINUTE_MS).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("own.cfg"), MINUTE_MS).result, 0u);
    }
    ASSERT_EQ(Commit("port own"), 0u);
    const std::string own = Running(), ownDisk = folder + ".own";
    // Keeps this board's disk with its own startup file and "port own", as it was before the other
    // board went on alone and was upgraded.
    CopyDisk(folder, ownDisk);
    StartOtherAlone();
    ASSERT_EQ(Commit("port brought"), 0u);
    Fill();
    ASSERT_EQ(StartUpgrade() | Order(UpgradeOrder::CONFIRM), 0u);
    const std::string brought = Running();
    SwitchOff();
    PutDiskBack(ownDisk, folder);
    const std::vector<std::string> disks = DisksOfDifferentStarts(folder, [&] { StartFilled(); });
    other.Stop(SIGKILL);
    for (const std::string &disk : disks) {
        SCOPED_TRACE(disk);
        StartOnDisk(disk);
        // An earlier disk may still give the board's own configuration or already the one brought
        // to it, but no mixture. The last disk, taken when the copy was complete, has to give the
        // brought one.
        EXPECT_THAT(Running(), testing::AnyOf(brought, disk == disks.back() ? brought : own));
        // The version has to go with the configuration: new with what was brought, old with its
        // own.
        EXPECT_EQ(IsNew(), Running() == brought);
    }
}

// Nobody can commit meanwhile: whichever version it starts with, and whatever it has got until then, nothing is missing.
TEST_F(NewVersion, LeavesEverythingToABoardThatHasDiedWithItAndComesBack)
{
    Fill();
    SwitchOver();
    const std::string all = Running();
    other.Type(UpgradeTo(NextProduct()));
    // Waits until the new version runs here and has a standby, so that the switch-off hits a pair
    // in the middle of the upgrade.
    ASSERT_TRUE(Run([&] { return Local() && IsNew() && HasStandby(); }, 10 * MINUTE_MS));
    SwitchOff();
    const std::vector<std::string> disks = DisksOfDifferentStarts(folder, [&] { StartFilled(); });
    other.Stop(SIGKILL);
    for (const std::string &disk : disks) {
        SCOPED_TRACE(disk);
        StartOnDisk(disk);
        // Both boards held the same before the upgrade, so here each disk has to give everything,
        // and the version is left open.
        EXPECT_EQ(Running(), all);
    }
}

} // namespace

// All virtual systems share one chain of configuration points.
#include <fstream>

#include "platform/system/archive.h"
#include "query/action.h"
#include "restore/board_state.h"
#include "restore/delete_data.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/virtual_systems.h"
#include "tests/power/cut.h"
#include "tests/power/held_back.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace
{

TEST_F(VirtualSystems, WhatOneSystemDoesCostsNoCommitOfAnother)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    ASSERT_EQ(Configure(0, {"port before"}), 0u);
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.cfg"), 0u);
    User red(*this, false, {.vs = RED});
    ASSERT_EQ(red.Edit("vlan 3 9"), 0u);
    // Kind 3 is a trial. Nobody confirms it before the restart, so vlan 3 9 must not come back.
    ASSERT_EQ(red.Commit({.kind = 3, .trialSeconds = 60}), 0u);
    // Blue commits while red's trial is still open, so its point comes after red's in the shared
    // chain. Dropping the trial must not drop what follows it.
    ASSERT_EQ(Configure(BLUE, {"vlan 4 9"}), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_THAT(Running(), AllOf(HasSubstr("port before"), HasSubstr("vlan 4 9"), Not(HasSubstr("vlan 3 9"))));
}

// It would hold what all the others have configured, and spoil the database of every later save.
TEST_F(VirtualSystems, NoneSavesOrChoosesADatabase)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    User red(*this, false, {.vs = RED});
    for (const std::string name : {"red.dat", "red.db"}) {
        EXPECT_EQ(Ask(red.Session().Save(name), MINUTE_MS).result, CFG_ERR_FILENAME_INVALID) << name;
        EXPECT_FALSE(HasFileWith(folder, name));
    }
    // A real archive lies in red's folder now, so the refusal is not for want of a file.
    std::filesystem::copy(Real("home/all.dat"), Real("home/VS_red/red.dat"));
    EXPECT_EQ(Ask(red.Session().SetStartup("red.dat"), MINUTE_MS).result, CFG_ERR_FILENAME_INVALID);
}

TEST_F(VirtualSystems, ASaveOfAllGoesOnWithoutASystemThatIsDeletedMeanwhile)
{
    SaveAll("all.cfg");
    const std::string blue = Real("home/VS_blue/blue.cfg");
    // Blue's text is removed so that finding it again at the end proves that the second save wrote
    // it.
    std::filesystem::remove(blue);
    User user(*this);
    // The coroutine holds the session by reference, so the user has to live until Wait has
    // finished the task.
    const auto SaveOnceMore = [](board::Session &session) -> board::Task<uint32_t> {
        const board::Reply reply = co_await session.SaveAll("all.cfg");
        co_return reply.result;
    };
    // The held message stops the save between the texts and the database. Red is deleted in this
    // gap, and Release lets the save go on with a system fewer than it began with.
    HeldBack database(CFG_CFGI_SAVE, CFG_MSGTRANS_TYPE_MID_REQ); // it has written all texts
    board::Task<uint32_t> save = SaveOnceMore(user.Session());
    ASSERT_TRUE(Run([&] { return database.Count() > 0; }, MINUTE_MS));
    // Container 3 is red. Blue stays, and has to come to run from the save that went on.
    ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
    database.Release();
    EXPECT_EQ(Wait(std::move(save), MINUTE_MS), 0u);
    EXPECT_TRUE(std::filesystem::exists(blue));
    Restart();
    ASSERT_TRUE(ComesToRun(BLUE));
    EXPECT_THAT(Running(), Not(HasSubstr("name red")));
}

class SystemsOfADatabaseProduct : public VirtualSystems, public testing::WithParamInterface<bool>
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.dat"; }
};

// Their texts go into the board's archive, and must not be named like a database there.
TEST_P(SystemsOfADatabaseProduct, KeepTheirCommitsOverAPowerCut)
{
    CreateRedAndBlue();
    // The name is the board's alone. A virtual system is refused it before any of the saves below.
    EXPECT_EQ(SaveForNextStart(RED, "qebcfg.dat"), CFG_ERR_FILENAME_INVALID);
    // The parameter decides whether a save of all systems under the same name goes before the
    // board's own save. The commits have to last either way.
    if (GetParam()) {
        User user(*this);
        ASSERT_EQ(Ask(user.Session().SaveAll("qebcfg.dat"), MINUTE_MS).result, 0u);
        user.End();
    }
    ASSERT_EQ(SaveForNextStart(0, "qebcfg.dat"), 0u);
    // Both commits come after the last save. The saved file can't hold them, so a start that went
    // by it alone would lose them.
    ASSERT_EQ(Configure(0, {"port after"}), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
    const std::string before = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
}
INSTANTIATE_TEST_SUITE_P(SaveAll, SystemsOfADatabaseProduct, testing::Bool());

class SystemsOfABareDatabase : public VirtualSystems
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.db"; }
};

TEST_F(SystemsOfABareDatabase, KeepWhatTheyCommitAfterTheirOwnSave)
{
    CreateRedAndBlue();
    // Red's own file is written before vlan 3 9 is committed. If the start replayed red.cfg and
    // stopped there, the line would be missing from the comparison below.
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(0, "qebcfg.db"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
    const std::string before = Running();
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
}

// The files wait for the choice that brings it back.
TEST_F(VirtualSystems, AStartWithoutASystemCostsItNothing)
{
    const std::filesystem::path home = Real("home");
    // early.dat is saved before SaveAll writes the systems' files, and serves below as a start
    // without them. none.cfg does the same as a plain text, so both an archive and a text are
    // tried.
    ASSERT_EQ(SaveForNextStart(0, "early.dat"), 0u);
    SaveAll("all.cfg");
    const std::string all = Running();
    for (const std::string other : {"early.dat", "none.cfg"}) {
        SCOPED_TRACE(other);
        std::ofstream(home / "none.cfg") << "#\nport lab\n#\n";
        User user(*this);
        Ask(user.Session().SetStartup(other), MINUTE_MS); // it may say that the file has no code
        user.End();
        Restart();
        // The vlan lines are those of red and blue, so their absence shows that neither system has
        // come with this start.
        EXPECT_THAT(Running(), Not(HasSubstr("vlan")));
        ASSERT_EQ(Configure(0, {"port later"}), 0u); // what runs now is more than a visit
        Restart();
        User again(*this);
        ASSERT_EQ(Ask(again.Session().SetStartup("all.cfg"), MINUTE_MS).result, 0u);
        again.End();
        Restart();
        ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
        // Equality also means that port later is gone: the choice of all.cfg brings back the whole
        // saved state, not a mixture with what ran in between.
        EXPECT_EQ(Running(), all);
        EXPECT_TRUE(exists(home / "VS_red/red.cfg"));
    }
    // Red can still go back by one commit, so its rollback points have outlasted the starts
    // without it, and not just its files.
    EXPECT_EQ(RollBack(RED, 1), 0u);
}

// The database beside the startup file is the board's.
TEST_F(VirtualSystems, ASaveOfOneLeavesTheChoiceOfTheBoardAlone)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    ASSERT_EQ(Configure(0, {"port mistake"}), 0u);
    User user(*this);
    // Choosing the file again after the mistake asks for a start without it.
    ASSERT_EQ(Ask(user.Session().SetStartup("all.cfg"), MINUTE_MS).result, 0u);
    user.End();
    // Red's save comes last on purpose. If it made the board's current database count for the next
    // start, port mistake would return.
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    Restart();
    EXPECT_THAT(Running(), Not(HasSubstr("port mistake")));
}

// One of them may commit between the board's save and its choice of the new file.
TEST_F(VirtualSystems, AChoiceOfTheBoardLeavesTheirCommitsAlone)
{
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    User user(*this);
    // This save only writes the file and does not choose it. Red commits before the choice is
    // made, so new.cfg knows nothing of vlan 3 9.
    ASSERT_EQ(Ask(user.Session().Save("new.cfg"), MINUTE_MS).result, 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
    const std::string before = Running();
    // The choice must not throw away all that is younger than the file: red's commit has to run
    // after the restart.
    ASSERT_EQ(Ask(user.Session().SetStartup("new.cfg"), MINUTE_MS).result, 0u);
    user.End();
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
}

// Nobody has committed until the trial is confirmed.
TEST_F(VirtualSystems, ATrialLeavesTheChoiceOfAFileUntilItIsConfirmed)
{
    constexpr uint8_t CONFIRM = 1, ABORT = 2, TRIAL = 3;
    enum { ABORTED, CUT, CONFIRMED };
    SaveAll("first.cfg");
    // The board and red each go through all three ends, six rounds in all. Every round writes
    // old.cfg and new.cfg anew from what runs then.
    for (const auto &[vs, line, tried] : {std::tuple(0u, "port more", "port tried"), {RED, "vlan 3 8", "vlan 3 9"}})
        for (const int end : {ABORTED, CUT, CONFIRMED}) {
            SCOPED_TRACE(std::string(tried) + " " + std::to_string(end));
            ASSERT_EQ(SaveForNextStart(vs, "old.cfg"), 0u);
            const std::string old = Running();
            ASSERT_EQ(Configure(vs, {line}) | SaveForNextStart(vs, "new.cfg"), 0u);
            {
                User user(*this, false, {.vs = vs});
                // The older file is chosen while the newer state runs, so the next start has to go
                // back to old unless a commit that counts comes after this choice.
                ASSERT_EQ(Ask(user.Session().SetStartup("old.cfg"), MINUTE_MS).result, 0u);
                ASSERT_EQ(user.Edit(tried) | user.Commit({.kind = TRIAL, .trialSeconds = 60}), 0u);
                // For CUT the trial is left open, and the restart comes upon it unconfirmed.
                if (end != CUT) {
                    ASSERT_EQ(user.Commit({.kind = end == ABORTED ? ABORT : CONFIRM}), 0u);
                }
            }
            const std::string now = Running();
            Restart();
            ASSERT_TRUE(ComesToRun(RED));
            // Aborted and cut trials leave the choice of old.cfg in force. With the board's
            // confirmed trial the start gives port more and port tried, the first of which old.cfg
            // lacked.
            EXPECT_EQ(Running(), end == CONFIRMED ? now : old);
        }
}

// Whether they have startup files of their own or not.
TEST_F(VirtualSystems, ADeletionOfTheConfigurationLeavesThemEmpty)
{
    const CFG_DELETE_DATA_REQ deletion{1, CFG_DELDATA_NEW_STARTUP, CFG_BOARD_MASTER, CFG_DELDATA_ALARM};
    CreateRedAndBlue();
    // Only red gets a file of its own; blue's lines are just committed. Both have to be gone.
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    User user(*this);
    ASSERT_EQ(Ask(user.Session().Act(CFG_ACTION_DELETE_CONFIG_DATA, board::BytesOf(deletion), 4), MINUTE_MS).result,
              0u);
    user.End();
    Restart();
    // The systems themselves stay, under their names, and lose what was configured in them.
    EXPECT_THAT(Running(), AllOf(HasSubstr("name red"), HasSubstr("name blue"), Not(HasSubstr("vlan"))));
    EXPECT_FALSE(HasFileWith(folder, "red.cfg"));
}

// With true the file is replayed by a start of the board, with false by a reset of red while the
// board runs.
class ReplayedFile : public VirtualSystems, public testing::WithParamInterface<bool>
{
};

// It is replayed command by command, by a start or by a reset.
TEST_P(ReplayedFile, IsThereWholeBehindAPowerCut)
{
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    CreateRedAndBlue();
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    const std::string saved = Running(RED);
    ASSERT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
    // With the file chosen, the start can only lead to the saved text. A reset that is cut early
    // may leave vlan 3 9 in force, so that text is allowed as well.
    const std::string before = GetParam() ? saved : Running(RED);
    if (GetParam()) {
        User red(*this, false, {.vs = RED});
        ASSERT_EQ(Ask(red.Session().SetStartup("red.cfg"), MINUTE_MS).result, 0u);
        red.End();
        // The board is off before the action begins, so the start that replays the file is the one
        // whose disks are gathered.
        SwitchOff();
    }
    const std::vector<std::string> disks = DisksOfDifferentStarts(folder, [&] {
        if (GetParam())
            Start();
        else
            EXPECT_EQ(Reset(RED), 0u);
        EXPECT_TRUE(ComesToRun(RED));
    });
    for (const std::string &disk : disks) {
        StartOnDisk(disk);
        ASSERT_TRUE(ComesToRun(RED));
        // Either text has to be there whole. One that stops after some of its commands equals
        // neither.
        EXPECT_THAT(Running(RED), testing::AnyOf(before, saved));
    }
}
INSTANTIATE_TEST_SUITE_P(ByStart, ReplayedFile, testing::Bool());

// Another one has its name meanwhile. Their folders change places.
TEST_F(VirtualSystems, TheStartThatBringsOneBackMayBeCutOff)
{
    // none.cfg is written first, so that the board can later start from it without red and blue.
    ASSERT_EQ(SaveForNextStart(0, "none.cfg"), 0u);
    SaveAll("all.cfg");
    const std::string all = Running();
    ASSERT_EQ(Choose("none.cfg"), 0u);
    Restart();
    // The new system has number 5, but the folder goes by the name, so it takes home/VS_red while
    // the files of number 3 wait.
    ASSERT_EQ(Create(5, "red"), 0u);
    ASSERT_EQ(Choose("all.cfg"), 0u);
    SwitchOff();
    for (const std::string &disk : DisksOfDifferentStarts(folder, [&] {
             Start();
             EXPECT_TRUE(ComesToRun(RED));
         })) {
        // From each of these disks a further start has to finish what the cut left half done, or
        // begin it again, and end with the same state.
        StartOnDisk(disk);
        ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
        EXPECT_EQ(Running(), all);
        EXPECT_TRUE(std::filesystem::exists(Real("home/VS_red/red.cfg")));
    }
}

// Its database is in its place before the files of the one that it lacks are known to wait, or change places with those
// of another one that was made anew.
TEST_F(VirtualSystems, AStartFromAnotherDatabaseMayBeCutOff)
{
    // none.dat is saved before red exists and all.dat after it has a file, so one database lacks
    // the system and the other has it.
    ASSERT_EQ(SaveForNextStart(0, "none.dat"), 0u);
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    // The first round cuts the start that loses red, the second the one that brings it back while
    // another red is in its place.
    for (const char *file : {"none.dat", "all.dat"}) {
        SCOPED_TRACE(file);
        ASSERT_EQ(Choose(file), 0u);
        SwitchOff();
        for (const std::string &disk : DisksOfDifferentStarts(folder, [&] { Start(); })) {
            StartOnDisk(disk);
            ASSERT_EQ(Choose("all.dat"), 0u);
            Restart();
            ASSERT_TRUE(ComesToRun(RED));
            // vlan 3 1 is the line of the first red. vlan 3 2 here would mean that the later one
            // has taken its place.
            EXPECT_EQ(Running(RED), "vlan 3 1\n");
            EXPECT_TRUE(std::filesystem::exists(Real("home/VS_red/red.cfg")));
        }
        // file is a plain pointer, so it is compared as a string; two pointers would be compared
        // by address.
        if (file == std::string("none.dat")) { // another one of its number and name
            ASSERT_EQ(Choose("none.dat"), 0u);
            Restart();
            ASSERT_EQ(Create(RED, "red"), 0u);
            ASSERT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
        }
    }
}

// Each board has gone on alone. What the fill brings counts when all has come: their files and names, too.
enum class NextStart { GOES_ON, HAS_CHOSEN_TEXTS, GOES_BY_TEXT_ALONE };
// The parameter sets what the board's own next start goes by at the time the fill begins.
class CutFill : public WithVirtualSystems<BoardPair>, public testing::WithParamInterface<NextStart>
{
};

TEST_P(CutFill, LeavesTheBoardItsOwnNextStart)
{
    constexpr uint32_t SAVED_MS = 3 * MINUTE_MS; // the board keeps texts up to date that are to count alone
    if (GetParam() == NextStart::GOES_BY_TEXT_ALONE) {
        User user(*this);
        const CFG_STARTUP_MODE_REC text{1};
        ASSERT_EQ(Ask(user.Session().Perform(CFG_ACTION_STARTUP_MODE, board::BytesOf(text))).result, 0u);
    }
    SaveAll("all.dat");
    Fill();
    // From here on the two disks differ: the board goes on without its partner.
    KillStandby();
    for (const uint32_t vs : {0u, RED})
        ASSERT_EQ(SaveForNextStart(vs, "other.cfg"), 0u);
    // The codes are joined by or, so the sum is 0 only if each of them is.
    ASSERT_EQ(Configure(0, {"port own"}) | Configure(RED, {"vlan 3 8"}) | Configure(BLUE, {"vlan 4 8"}), 0u);
    // later.cfg is saved and then other.cfg chosen again, so the commits made since other.cfg no
    // longer count for the next start.
    if (GetParam() == NextStart::HAS_CHOSEN_TEXTS)
        for (const uint32_t vs : {0u, RED}) {
            ASSERT_EQ(SaveForNextStart(vs, "later.cfg"), 0u);
            User user(*this, false, {.vs = vs});
            ASSERT_EQ(Ask(user.Session().SetStartup("other.cfg"), MINUTE_MS).result, 0u);
        }
    Pass(SAVED_MS);
    SwitchOff();
    // A start changes the disk. This copy lets the test find out what the board would run by
    // itself, and then put the disk back as if it had not started.
    CopyDisk(folder, folder + ".own");
    Start();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    const std::string own = Running();
    // port own was committed after other.cfg was saved, so it is missing exactly when that file
    // was chosen again.
    EXPECT_EQ(own.find("port own") == own.npos, GetParam() == NextStart::HAS_CHOSEN_TEXTS);
    SwitchOff();
    PutDiskBack(folder + ".own", folder);
    StartOtherAlone();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    ASSERT_EQ(Configure(RED, {"vlan 3 9"}) | Configure(0, {"port brought", "undo vscontainer 4"}), 0u);
    // The deletion goes on after its commit. The number can be given again only when blue's state
    // is gone.
    ASSERT_TRUE(Run([] { return StateOf(BLUE) == CFG_VS_NONE; }, MINUTE_MS));
    ASSERT_EQ(Create(BLUE, "blue"), 0u); // another one
    ASSERT_EQ(Configure(BLUE, {"vlan 4 9"}), 0u);
    // The other board uses the same file names as this one. A file brought too early would then
    // change what the board's own choice leads to.
    ASSERT_EQ(SaveForNextStart(RED, "other.cfg") | SaveForNextStart(BLUE, "blue.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(0, "other.cfg") | Configure(RED, {"vlan 3 10"}), 0u);
    Pass(SAVED_MS);
    const std::string brought = Running();
    SwitchOff();
    // The board with its own history is now the one to be filled, and the other one is started as
    // its partner.
    ExchangeBoards();
    other.Start(folder, true);
    const std::vector<std::string> disks = DisksOfDifferentStarts(folder, [&] { StartFilled(); });
    other.Stop(SIGKILL);
    for (const std::string &disk : disks) {
        SCOPED_TRACE(disk);
        StartOnDisk(disk);
        ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
        // Before the last disk the board may run its own state or the brought one, but no mixture.
        // The last disk is the one after the whole fill, where only the brought state will do.
        EXPECT_THAT(Running(), testing::AnyOf(brought, disk == disks.back() ? brought : own));
    }
}

INSTANTIATE_TEST_SUITE_P(NextStart, CutFill,
                         testing::Values(NextStart::GOES_ON, NextStart::HAS_CHOSEN_TEXTS,
                                         NextStart::GOES_BY_TEXT_ALONE));

TEST_F(VirtualSystems, TheTextOfAnArchiveIsTheFirstSystems)
{
    CreateRedAndBlue();
    // Blue has a startup text of its own before the archive is made, so the check has more than
    // one system to tell apart.
    ASSERT_EQ(SaveForNextStart(BLUE, "blue.cfg"), 0u);
    ASSERT_EQ(SaveForNextStart(0, "all.dat"), 0u);
    uint32_t matches = 0;
    EXPECT_EQ(CMF_JudgeZipCRCMatch(Real("home/all.dat").c_str(), &matches), 0u);
    EXPECT_EQ(matches, 1u);
}

} // namespace

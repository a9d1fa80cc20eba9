// Where a virtual system gets its configuration from when it starts, and what the replay waits for.
#include <fstream>
#include <optional>

#include "restore/source/chain.h"
#include "restore/source/default_configuration.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

namespace fs = std::filesystem;

// Runs the virtual systems on a pair of boards, so that a test can restart this one, take its
// files away or let the other one work in its place.
class VsRestore : public WithVirtualSystems<BoardPair>
{
protected:
    // Written just as Running gives it back, so the tests can compare the two directly.
    static constexpr char DEFAULTS[] = "tunnel 3 99 delay 20\n";

    // The product's, which every new one starts with. Both boards have it.
    void GiveDefaults()
    {
        char path[CFG_PATH_LEN] = "", name[CFG_FILE_NAME_LEN] = "";
        CFG_GetDefaultCfgFile(path, name, 1, Local());
        for (const std::string &board : {folder, other.Folder()}) {
            // Cuts this board's folder off the full path and puts each board's own in front. With
            // folder "/a", a file "/a/x/d.cfg" leaves "/x/d.cfg", which goes below the other
            // board's folder too.
            const fs::path file = board + Real(path).substr(folder.size());
            fs::create_directories(file.parent_path());
            std::ofstream(file) << DEFAULTS;
        }
    }
    // Behind the commit that makes it waits another, for which the application needs so long.
    board::Task<board::Reply> CreateBeforeASlowCommit(User &slow, uint32_t seconds)
    {
        User maker(*this, true);
        // Ends what the slow user has open and begins anew, so that its edit can be sent as soon
        // as the maker's commit has the lock.
        EXPECT_EQ(slow.EndTransaction(), 0u);
        EXPECT_EQ(Ask(slow.Session().Begin(true, 60)).result, 0u);
        board::Task<board::Reply> made = maker.Session().Edit("vscontainer 3 mode 1 name red state 1");
        // Steps until the board's configuration lock is held exclusively, or until there is
        // nothing left to step. Sent earlier, the slow commit could get in front of the one that
        // makes the virtual system.
        while (!CFG_GetLrCtrlCB(0, 0, Local())->stCfgLock.usExclusiveNum && PLT_Step()) {
        }
        board::Task<board::Reply> commit = slow.Session().Edit("tunnel 0 1 delay " + std::to_string(seconds));
        // Just the creation is waited for. The slow commit is still under way when its task is
        // returned, and the caller has to wait for it.
        EXPECT_EQ(Wait(std::move(made)).result, 0u);
        return commit;
    }
    // For the next start. This file has none of them.
    static constexpr char FOREIGN[] = "foreign.cfg";
    void Choose(const char *file)
    {
        // Written at each call, whichever file is chosen, so FOREIGN exists whenever a test wants
        // it.
        std::ofstream(Real(std::string("home/") + FOREIGN)) << "#\nport foreign\n#\n";
        // The class name is needed: without it this method would call itself without end.
        WithVirtualSystems::Choose(file);
    }
    // All wait for the choice of "all.cfg". What red has had:
    std::string StartWithoutThem()
    {
        // The configuration has to be read before the restart, since FOREIGN starts the board
        // without the virtual systems. Tests keep the returned text to compare with once "all.cfg"
        // is chosen again.
        SaveAll("all.cfg");
        const std::string red = Running(RED);
        Choose(FOREIGN);
        Restart();
        return red;
    }
    // Restarts from the given file and requires that red comes back with exactly the given
    // configuration.
    void StartFrom(const char *file, const std::string &red)
    {
        Choose(file);
        Restart();
        ASSERT_TRUE(ComesToRun(RED));
        EXPECT_EQ(Running(RED), red) << file;
    }
    void LoseDatabase()
    {
        // Switched off first, so that the running program cannot write the database again. Its
        // backup copy goes too, which leaves the configuration files as the source for the next
        // start. The caller has to start the board itself.
        SwitchOff();
        for (const char *path : {"data/app/config.dat", "../runbak/data/app/config.dat"})
            fs::remove(Real(path));
    }
    uint32_t ResultOf(uint32_t vs) const { return CFG_GetRealVrCtrlCB(0, vs, Local())->stRecover.ucResult; }
};

TEST_F(VsRestore, OfANewOneWaitsForACommitOfTheBoard)
{
    GiveDefaults();
    User slow(*this, Host().Line());
    board::Task<board::Reply> commit = CreateBeforeASlowCommit(slow, 100);
    // 90 of the commit's 100 seconds: the commit still runs, so red has to be waiting and empty.
    Pass(90000);
    EXPECT_EQ(StateOf(RED), CFG_VS_RESTORING);
    EXPECT_EQ(Running(RED), "");
    ASSERT_EQ(Wait(std::move(commit), MINUTE_MS).result, 0u);
    // The commit is over now but the replay is not, so a session into red is still refused until
    // it comes to run.
    board::Session early(Agent());
    EXPECT_NE(Wait(early.Open({.vs = RED})), 0u);
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), DEFAULTS);
    EXPECT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
}

TEST_F(VsRestore, ThatNeverGetsTheLockLeavesItEmptyAndUsable)
{
    GiveDefaults();
    User slow(*this, Host().Line());
    // 15 hours, while the test lets a whole day pass, so the replay gives up long before the
    // commit ends.
    board::Task<board::Reply> commit = CreateBeforeASlowCommit(slow, 15 * 3600);
    PassDays(1);
    ASSERT_EQ(Wait(std::move(commit)).result, 0u);
    ASSERT_EQ(StateOf(RED), CFG_VS_RUNNING);
    EXPECT_NE(ResultOf(RED), CFG_RECOVER_OK);
    EXPECT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
    // Just the new line is there: the defaults were not replayed late, once the lock was free.
    EXPECT_EQ(Running(RED), "vlan 3 1\n");
}

TEST_F(VsRestore, IsFinishedByTheBoardThatTakesOver)
{
    Fill();
    GiveDefaults();
    SwitchOver();
    AskOther("vscontainer 3 mode 1 name red state 1\ncommit");
    // The takeover has to come while the replay is still open. An empty red in RESTORING shows
    // that nothing of the defaults has been applied yet.
    ASSERT_EQ(StateOf(RED), CFG_VS_RESTORING);
    ASSERT_EQ(Running(RED), "");
    TakeOver();
    Pass(MINUTE_MS); // the application takes its time once more
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), DEFAULTS);
    EXPECT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
}

TEST_F(VsRestore, ThatLosesTheCommandLineHoldsTheBoardUpForAWhileAndCostsNoFile)
{
    SaveAll("all.cfg");
    const std::string before = Running();
    LoseDatabase();
    // The start of work is posted by hand below, so the test can step through the start and stop
    // in the middle of red's replay.
    configuration.bManualHa = true;
    std::optional<board::Host> host(std::in_place, folder, configuration);
    PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
    // The clock moves by 10 ms only when no step is left to do, so that the RESTORING state is not
    // jumped over. The patience ends the loop if red never gets there.
    for (int patience = 100000; StateOf(RED) != CFG_VS_RESTORING; --patience) {
        ASSERT_GT(patience, 0);
        if (!PLT_Step())
            PLT_ClockMove(10);
    }
    // Takes the command line's peer away during the replay. The board must still become ready
    // within 11 minutes, with red's recovery marked as not successful.
    PLT_RemovePeer(host->Line().Id(), false);
    EXPECT_TRUE(Run([&] { return host->IsReady(); }, 11 * MINUTE_MS)) << Local()->CompState;
    EXPECT_NE(ResultOf(RED), CFG_RECOVER_OK);
    EXPECT_NE(StateOf(BLUE), CFG_VS_RESTORING);
    Pass(MINUTE_MS);
    // The half-restored host has to go before the regular start. That one finds the files
    // untouched and brings back everything from before.
    host.reset();

    Start();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(), before);
}

TEST_F(VsRestore, TakesTheBackupCopyOfALostFileAndStartsEmptyWithoutBoth)
{
    SaveAll("all.cfg");
    const std::string red = Running(RED);
    LoseDatabase();
    // Red loses just its file and keeps the copy in runbak; blue loses both. The assertion also
    // shows that each file was there, since remove returns false for a missing one.
    for (const char *path : {"home/VS_red/red.cfg", "home/VS_blue/blue.cfg", "../runbak/home/VS_blue/blue.cfg"})
        ASSERT_TRUE(fs::remove(Real(path))) << path;
    Start();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(RED), red);
    EXPECT_TRUE(fs::exists(Real("home/VS_red/red.cfg")));
    EXPECT_EQ(Running(BLUE), "");
    EXPECT_EQ(ResultOf(BLUE), CFG_RECOVER_FILE_NOT_EXIST);
}

TEST_F(VsRestore, TakesTheBackupCopyOfADamagedFile)
{
    SaveAll("all.cfg");
    const std::string red = Running(RED), file = Real("home/VS_red/red.cfg");
    const size_t whole = fs::file_size(file);
    // Once empty and once cut in half. Each round ends with the file at its whole size again, so
    // the second one also starts from a good file.
    for (const size_t size : {size_t{0}, whole / 2}) {
        LoseDatabase();
        // Resizing needs write permission, which a saved file may not have.
        fs::permissions(file, fs::perms::owner_all);
        fs::resize_file(file, size);
        Start();
        ASSERT_TRUE(ComesToRun(RED));
        EXPECT_EQ(Running(RED), red) << size;
        EXPECT_EQ(fs::file_size(file), whole);
    }
}

// The old one waits for another choice, behind a third one that has had its number meanwhile.
TEST_F(VsRestore, ANewOneOfTheSameNumberAndNameKeepsItsOwnFile)
{
    StartWithoutThem();
    // Takes number 3 and is deleted again, so that the new red is not the direct follower of the
    // old one.
    ASSERT_EQ(Create(RED, "green"), 0u);
    ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 7"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "new.cfg"), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    // The old red's configuration must not appear here, although number and name are the same.
    EXPECT_EQ(Running(RED), "vlan 3 7\n");
}

// As on a full disk, where no folder can be made.
TEST_F(VsRestore, OfANewOneIsNotThatOfAnotherBehindOneThatCouldNotBeMade)
{
    StartWithoutThem();
    // A regular file under the folder's name keeps that folder from being made, so the creation of
    // green has to fail.
    std::ofstream(Real("data/lr/checkpoint/VS_green")) << "in the way";
    ASSERT_NE(Create(RED, "green"), 0u);
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Configure(0, {"port later"}), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    // Nothing was configured in the new red. Any text here would be that of the old one, which has
    // the same number and name.
    EXPECT_EQ(Running(RED), "");
}

TEST_F(VsRestore, NeedsRoomForItsNameInTheProfile)
{
    StartWithoutThem();
    ASSERT_EQ(Create(RED, "green"), 0u); // the old one steps aside
    ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
    // With this file gone and no free disk, there is no room left for the entry, and the creation
    // has to be refused rather than go on without it.
    fs::remove(Real("data/qebfile.ini.room"));
    PLT_SetDiskFree(0);
    EXPECT_NE(Create(RED, "red"), 0u); // the next start would take it for the old one
    PLT_SetDiskFree(UINT32_MAX);
    ASSERT_EQ(Create(RED, "red"), 0u);
    Restart();
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), "");
}

TEST_F(VsRestore, KeepsAllItHasWhileAnotherOneHasItsName)
{
    // Another number with the same name, so the clash is about the name and its folder and not
    // about the number.
    constexpr uint32_t OTHER = 5;
    const std::string red = StartWithoutThem();
    fs::remove(Real("data/qebfile.ini.room"));
    PLT_SetDiskFree(0); // the new one would get the old one's folder
    EXPECT_NE(Create(OTHER, "red"), 0u);
    PLT_SetDiskFree(UINT32_MAX);
    ASSERT_EQ(Create(OTHER, "red"), 0u);
    // Saves under red's own folder name and is then deleted. Neither may touch what the old red
    // keeps for the choice of "all.cfg".
    ASSERT_EQ(SaveForNextStart(OTHER, "red.cfg"), 0u);
    ASSERT_EQ(Configure(0, {"undo vscontainer 5"}), 0u);
    StartFrom("all.cfg", red);
}

TEST_F(VsRestore, KeepsAllItHasOnAStandbyWithAFullDiskToo)
{
    const std::string red = StartWithoutThem();
    Fill();
    SwitchOver();
    // The other board does the work from here on, and this one has to follow its commits without
    // free disk. That it did so shows after the takeover, when number 5 has its vlan.
    PLT_SetDiskFree(0);
    AskOther("vscontainer 5 mode 1 name red state 1\ncommit");
    Pass(MINUTE_MS);
    AskOther("enter red\nvlan 5 1\ncommit");
    PLT_SetDiskFree(UINT32_MAX);
    TakeOver();
    ASSERT_TRUE(ComesToRun(5));
    EXPECT_EQ(Running(5), "vlan 5 1\n");
    StartFrom("all.cfg", red);
    // Goes beyond the configuration text: what a rollback of red needs must have been kept as
    // well.
    EXPECT_EQ(RollBack(RED, 1), 0u);
}

TEST_F(VsRestore, KeepsAllItHasOnAStandbyThatHearsOfTheNextOneOfItsNameAndHasNoRoom)
{
    const std::string red = StartWithoutThem();
    ASSERT_EQ(Configure(0, {"port later"}), 0u);
    Fill();
    Pass(MINUTE_MS);
    SwitchOver();
    SwitchOff();
    PLT_SetDiskFree(0);
    // The role is for this one start. It is set back at once, so that later restarts of the board
    // do not come up as standby.
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    configuration.uiRole = 0;
    Pass(2 * MINUTE_MS);
    // Number and name are both those of the old red here, and the disk was full before this board
    // even started.
    AskOther("vscontainer 3 mode 1 name red state 1\ncommit");
    Pass(MINUTE_MS);
    StartThisAlone();
    PLT_SetDiskFree(UINT32_MAX);
    StartFrom("all.cfg", red);
    EXPECT_EQ(RollBack(RED, 1), 0u);
}

// The board's file is older. What was committed behind the save is lost, and nothing else.
TEST_F(VsRestore, AChoiceThatBringsItBackGivesWhatItHasSaved)
{
    SaveAll("all.cfg");
    ASSERT_EQ(Configure(RED, {"vlan 3 3"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    // Taken between the save and the next commit, so it has "vlan 3 3" but not "vlan 3 4".
    const std::string saved = Running(RED);
    ASSERT_EQ(Configure(RED, {"vlan 3 4"}), 0u);
    // The first start leaves red out and the second brings it back. The result must be red.cfg as
    // it was saved last, not the older state from the time of "all.cfg".
    for (const char *file : {FOREIGN, "all.cfg"}) {
        Choose(file);
        Restart();
    }
    ASSERT_TRUE(ComesToRun(RED));
    EXPECT_EQ(Running(RED), saved);
}

// The next one of its number and name is in a later file, and was deleted.
TEST_F(VsRestore, IsNotBroughtBackByAFileOfAnotherOne)
{
    const std::string red = StartWithoutThem();
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 7"}), 0u);
    ASSERT_EQ(SaveForNextStart(0, "later.cfg"), 0u);
    ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
    // Each file has to bring back its own red: "later.cfg" the second one, although it was deleted
    // since, and then "all.cfg" the first.
    StartFrom("later.cfg", "vlan 3 7\n");
    StartFrom("all.cfg", red);
}

// A file tells the second in which it was saved, and no more.
TEST_F(VsRestore, AChoiceBringsBackTheOneThatWasMadeJustBeforeTheSave)
{
    // Moves the clock to the start of a second: at 345 ms past it advances by 655, and on a full
    // second by 1000. What follows therefore falls early in one second, where the file's time
    // cannot tell before from after.
    PLT_Advance(1000 - PLT_WallMs() % 1000);
    const std::string red = StartWithoutThem();
    // The next red is made a minute later, so even in whole seconds it is newer than "all.cfg".
    PLT_Advance(MINUTE_MS);
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "new.cfg"), 0u);
    StartFrom("all.cfg", red);
}

// As on a board that has been given nothing but the archive. The files of "red_" begin like those of "red".
TEST_F(VsRestore, FindsItsFileInTheBoardsArchive)
{
    // "VS_red" is the beginning of "VS_red_", so a search in the archive by the bare beginning of
    // a path would mix up the two.
    ASSERT_EQ(Create(5, "red_"), 0u);
    ASSERT_EQ(Configure(5, {"vlan 5 5"}), 0u);
    ASSERT_EQ(SaveForNextStart(5, "a.cfg"), 0u);
    SaveAll("all.dat");
    const std::string before = Running();
    LoseDatabase();
    // Removes the three folders in both areas. With the database gone too, "all.dat" is what the
    // start has to work from.
    for (const char *area : {"home/VS_", "../runbak/home/VS_"})
        for (const char *name : {"red", "red_", "blue"})
            fs::remove_all(Real(std::string(area) + name));
    Start();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE) && ComesToRun(5));
    EXPECT_EQ(Running(), before);
    // The files must also be back in their folders, each under the right name, and not just
    // replayed.
    for (const char *file : {"home/VS_red/red.cfg", "home/VS_red_/a.cfg", "home/VS_blue/blue.cfg"})
        EXPECT_TRUE(fs::exists(Real(file))) << file;
}

TEST_F(VsRestore, AFileInThePlaceOfItsFolderIsSetAside)
{
    std::ofstream(Real("home/VS_red")) << "somebody's";
    ASSERT_EQ(Create(RED, "red"), 0u);
    EXPECT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    // The folder itself is no regular file, so a match means that the old file still exists under
    // a name beginning with "VS_red".
    EXPECT_TRUE(std::ranges::any_of(fs::directory_iterator(Real("home")), [](const fs::directory_entry &entry) {
        return entry.is_regular_file() && entry.path().filename().string().starts_with("VS_red");
    }));
}

} // namespace

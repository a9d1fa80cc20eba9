// The backups of its configuration that the board keeps for itself.
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "file/local_backup/local_backup.h"
#include "file/local_backup/local_backup_file.h"
#include "frame/list.h"
#include "frame/state/auto_save_settings.h"
#include "tests/fixture/board.h"

using testing::ElementsAre, testing::IsEmpty;

namespace
{

// Checks the board's own backups by moving a hand-set clock and letting simulated time run. Each
// test usually sets the clock three minutes before half past two, may commit a change, runs past
// the time, then compares the files on disk with the list held in the control block. The standby
// and restart tests look at the same names in a second folder. File names carry the date, so the
// expected set of backups can be written down as days.
class LocalBackups : public BoardScenario
{
protected:
    static constexpr uint32_t MINUTE = 60000;
    static constexpr char FOLDER[] = "home/$_autobackup";

    // Backups at half past two, on a board that starts on 1 January.
    void SetUp() override
    {
        BoardScenario::SetUp();
        // The clock is set first, so the settings are committed at 02:27 on the first day, three
        // minutes before the time they name.
        GoTo(1);
        Configure("localbackup 0 interval 1 hour 2 minute 30 enabled 1 files 2 changed 1");
        // Written straight into the control block, not through a commit. The load of 10 below
        // stays under this limit of 50, and the 95 of later tests goes over it.
        Settings().pstAutoSave->uiCpulimit = 50;
        PLT_SetLoad(10, 10, 4, 1000, 100000);
    }
    // Sets the clock to 27 minutes past the hour and lets no time pass. With the default hour, the
    // backup time is three minutes ahead.
    void GoTo(uint8_t day, uint8_t hour = 2)
    {
        const QEB_SYSTIME time{.usYear = 2027, .ucMonth = 1, .ucDay = day, .ucHour = hour, .ucMinute = 27};
        PLT_SetWallClock(&time);
    }
    // Uses a session of its own and makes exactly one commit, which matters to tests that count
    // commits for a rollback.
    void Configure(const std::string &line)
    {
        User user(*this);
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(user.End(), 0u);
    }
    void Wait(uint32_t minutes)
    {
        // The condition is never true, so the run lasts the full number of minutes.
        Run([] { return false; }, minutes * MINUTE);
    }
    // Lets the clock pass the time on that day; the first one comes within a day, wherever the clock was.
    void Pass(uint8_t day, const std::string &change = "")
    {
        GoTo(day);
        // The change is committed after the clock is set but before the time comes, so that day's
        // backup already holds it.
        if (!change.empty())
            Configure(change);
        // From 02:27 this reaches 02:32, two minutes past the backup time.
        Wait(5);
    }

    // The settings come with the applications' databases, a moment later.
    void StartAgain()
    {
        Restart();
        // Waits for a list that is not empty, so at least one backup must exist before this is
        // called.
        EXPECT_TRUE(Run([this] { return Settings().IsEnable && !Listed().empty(); }, MINUTE));
    }

    CFG_AUTOBAK_LOCAL_CB &Settings() const { return CFG_GetAutoSaveCB(Local()->uiLrID, 0, Local())->stLocalBackup; }
    // Keeps the order of the list. Tests compare it with sorted file names, so the list has to run
    // from the oldest to the newest.
    std::vector<std::string> Listed() const
    {
        std::vector<std::string> names;
        for (const CFG_AUTOBAK_FILE_NODE &file : ListOf<CFG_AUTOBAK_FILE_NODE>(Settings().stFileList))
            names.push_back(file.stRec.szFileName);
        return names;
    }
    // Leaves out the file that holds the list and sorts the rest, since a directory is read in no
    // fixed order. The folder must exist, or the iterator throws.
    static std::vector<std::string> FilesIn(const std::filesystem::path &folder)
    {
        std::vector<std::string> names;
        for (const auto &entry : std::filesystem::directory_iterator(folder))
            if (entry.path().filename() != CFG_AUTOBAK_MNG_FILE)
                names.push_back(entry.path().filename());
        std::sort(names.begin(), names.end());
        return names;
    }
    static std::vector<std::string> Files() { return FilesIn(Real(FOLDER)); }
    std::string CopyFolder() const
    {
        char dir[256] = "";
        EXPECT_EQ(CFG_AutoBakLoc_GetStandBySaveDir(dir, Local()), 0u);
        return Real(dir);
    }
    // The day gets a fixed leading zero, so only days 1 to 9 give a proper name: 3 becomes
    // autosave_2027-01-03.02-30.zip.
    static std::string Of(int day) { return "autosave_2027-01-0" + std::to_string(day) + ".02-30.zip"; }
};

TEST_F(LocalBackups, EachDayWithAChangeLeavesOneAndOldOnesMakeRoom)
{
    Pass(1);
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
    Pass(2); // nothing has changed
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
    Pass(3, "port port1 mtu 9100");
    EXPECT_THAT(Files(), ElementsAre(Of(1), Of(3)));
    // With room for two files, the third backup pushes out the one of day 1.
    Pass(4, "port port1 mtu 9200");
    EXPECT_THAT(Files(), ElementsAre(Of(3), Of(4)));
    EXPECT_EQ(Listed(), Files());
    // The list file holds one record of fixed size for each backup kept, so two backups make two
    // records.
    EXPECT_EQ(std::filesystem::file_size(Real(FOLDER) + "/" + CFG_AUTOBAK_MNG_FILE), 2 * sizeof(CFG_AUTOBAK_MNG_REC));

    StartAgain();
    EXPECT_EQ(Listed(), (std::vector{Of(3), Of(4)}));
    EXPECT_EQ(FilesIn(CopyFolder()), Files());
    Pass(5, "port port1 mtu 9300");
    EXPECT_THAT(Files(), ElementsAre(Of(4), Of(5)));
    // After the start the copies were days 3 and 4. The removal of day 3 reaches them at once,
    // while the new backup of day 5 is not among them yet.
    EXPECT_THAT(FilesIn(CopyFolder()), ElementsAre(Of(4)));
}

// Somebody sets the clock over their time.
TEST_F(LocalBackups, ATimeThatTheClockLeavesOutCounts)
{
    // The clock runs from 01:27 to 01:29 and then jumps to 05:27, so it never shows 02:30. The
    // backup is still made, and its name carries the time it was due.
    GoTo(1, 1);
    Wait(2);
    GoTo(1, 5);
    Wait(2);
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
    Pass(2, "port port1 mtu 9100");
    EXPECT_THAT(Files(), ElementsAre(Of(1), Of(2)));
}

TEST_F(LocalBackups, TheirSettingsCanBeTakenBack)
{
    Pass(1);
    User user(*this);
    ASSERT_EQ(user.Edit("port later"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    // The two commits are the one above and the one from the set-up that turned the backups on.
    // Taking both back leaves only the ports, and day 2 then brings no backup in spite of its
    // change.
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 2}), MINUTE).result, 0u);
    EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 9000\n");
    EXPECT_EQ(user.End(), 0u);
    Pass(2, "port port1 mtu 9100");
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
}

TEST_F(LocalBackups, SettingsThatWouldMakeNoneAreRefused)
{
    for (const char *setting : {"interval 0", "files 0", "postfix txt"}) {
        User user(*this);
        EXPECT_EQ(user.Edit(std::string("localbackup 0 ") + setting), 0u);
        EXPECT_NE(user.Commit(), 0u) << setting;
        // The refused edit is dropped, so it cannot get into a later commit. The settings from the
        // set-up stay in force, as day 1 shows.
        user.Discard();
    }
    Pass(1);
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
}

TEST_F(LocalBackups, TheyOutliveTheSettingsOfAutomaticSavesAndTheirOwn)
{
    const std::vector all{Of(1), Of(2), Of(3), Of(4), Of(5), Of(6), Of(7)};
    auto save = [this](const char *name) {
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Save(name), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup(name), MINUTE).result, 0u);
    };
    Configure("autosave 0 delayed 1");
    // Without the need for a change each day leaves a backup, and a limit of nine keeps all seven.
    Configure("localbackup 0 files 9 changed 0");
    for (uint8_t day = 1; day <= 5; ++day)
        Pass(day, day == 3 ? "undo autosave 0" : "");
    Pass(6, "localbackup 0 cpu 91");
    // Both forms of saved configuration must bring the settings back, and neither start may remove
    // the six files made so far.
    for (const char *name : {"mine.dat", "mine.cfg"}) {
        save(name);
        StartAgain();
        EXPECT_EQ(Files(), std::vector(all.begin(), all.end() - 1)) << name;
    }

    // A start that knows nothing of them.
    std::ofstream(Real("home/bare.cfg")) << "#\r\n";
    User user(*this);
    Ask(user.Session().SetStartup("bare.cfg"), MINUTE);
    // The helper that waits for the settings would not do here, because this start has none to
    // wait for.
    Restart();
    GoTo(7);
    Pass(7, "localbackup 0 interval 1 hour 2 minute 30 enabled 1 cpu 90 files 9 postfix zip");
    save("mine.dat");
    StartAgain();
    // Files that were there before the settings came back count as well: the list takes in the six
    // old ones beside that of day 7.
    EXPECT_EQ(Files(), all);
    EXPECT_EQ(Listed(), all);
}

TEST_F(LocalBackups, CopiesAreMadeWhileThereIsRoom)
{
    constexpr uint32_t MB = 1024;
    // Free space is given in units of 1024 bytes, and 50 MB is the least that is enough. The last
    // value is 4194305 units, or 2^32 + 1024 bytes, which would look like a mere 1024 if it were
    // worked out in 32 bits.
    for (auto [free, isEnough] : {std::pair{49 * MB, false}, {50 * MB, true}, {4096 * MB + 1, true}}) {
        PLT_SetDiskFree(free);
        EXPECT_EQ(CFG_AutoBakLoc_IsNeedSynFile2PeerDir(Local()), isEnough) << free;
    }
    PLT_SetDiskFree(UINT32_MAX);
}

// The identity of the configuration is a new one, its text is not.
TEST_F(LocalBackups, AChangeThatWasTakenBackLeavesNone)
{
    Pass(1, "port port1 mtu 9100");
    // The port goes to 9200 and back to 9100 before the time of day 2, so two commits lie between
    // but the text equals that of the last backup.
    Configure("port port1 mtu 9200");
    Pass(2, "port port1 mtu 9100");
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
    EXPECT_EQ(Listed(), Files());
}

TEST_F(LocalBackups, TheCopiesStandInForLostFiles)
{
    Pass(1);
    Pass(3, "port port1 mtu 9100");
    // This start brings the copies up to both backups. Without it there would be nothing to
    // restore the lost files from.
    StartAgain();
    for (const char *name : {"/filemng.ini", "/autosave_2027-01-01.02-30.zip"}) {
        // The protection is taken off each file before it is removed.
        CFG_UndoProtectFile((std::string(FOLDER) + name).c_str(), Local());
        EXPECT_TRUE(std::filesystem::remove(Real(FOLDER) + name));
    }
    StartAgain();
    EXPECT_THAT(Listed(), ElementsAre(Of(1), Of(3)));
    EXPECT_THAT(FilesIn(CopyFolder()), ElementsAre(Of(1), Of(3)));
}

TEST_F(LocalBackups, ABusyBoardTriesAgainThreeTimes)
{
    PLT_SetLoad(95, 95, 4, 1000, 100000);
    Pass(1);
    EXPECT_EQ(Settings().uiLastRet, CFG_ERR_OVER_LOAD);
    // The tries fit a spacing of a quarter of an hour: 02:30 fails and leaves 2, then 02:45 and
    // 03:00 leave 0. The load drops at 03:02, so the last try at 03:15 succeeds and the count goes
    // back to 3.
    EXPECT_EQ(Settings().uiRetryLeft, 2u);
    Wait(30);
    EXPECT_EQ(Settings().uiRetryLeft, 0u);
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    Wait(15);
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
    EXPECT_EQ(Settings().uiRetryLeft, 3u);

    PLT_SetLoad(95, 95, 4, 1000, 100000);
    Pass(2, "port port1 mtu 9100");
    Wait(60);
    EXPECT_EQ(Settings().stRetryTimer.hTimer, 0u); // it has given up for this day
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
}

// Whatever the clock does, the next time is at most one period away.
TEST_F(LocalBackups, AClockThatIsSetMovesTheNextTime)
{
    Pass(9);
    EXPECT_EQ(Settings().stNextTime.ucDay, 10);
    // Day 10 would now be five days off, so the next time has to come back to day 5, where 02:30
    // is still ahead.
    GoTo(5, 1);
    Wait(2);
    EXPECT_EQ(Settings().stNextTime.ucDay, 5);
    GoTo(20, 1);
    Wait(2);
    EXPECT_EQ(Settings().stNextTime.ucDay, 20);
    EXPECT_EQ(Settings().stNextTime.ucHour, 2);
}

class MirroredBackups : public LocalBackups
{
protected:
    // Set in the constructor because the board starts in SetUp, which runs later.
    MirroredBackups() { configuration = {.uiBoard = 1, .bManualClock = true}; }
    // The path of the backup folder within this board's folder, put under the folder of the other
    // board.
    std::filesystem::path Theirs() const
    {
        return std::filesystem::path(other.Folder()) / std::filesystem::relative(Real(FOLDER), folder);
    }
    OtherBoard other;
};

TEST_F(MirroredBackups, TheStandbyHasThemToo)
{
    Pass(1);
    Pass(3, "port port1 mtu 9100");
    // Both backups are older than the standby, so it can only have them by being brought up to
    // date when it joins.
    other.Start(folder);
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }, MINUTE));
    EXPECT_THAT(FilesIn(Theirs()), ElementsAre(Of(1), Of(3)));
    EXPECT_TRUE(std::filesystem::exists(Theirs() / CFG_AUTOBAK_MNG_FILE));
}

TEST_F(MirroredBackups, TheyOutliveASwitchOverAndTheWayBack)
{
    auto isActiveBesideStandby = [&] { return Host().IsReady() && Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; };
    Configure("localbackup 0 files 9");
    Pass(1);
    other.Start(folder);
    ASSERT_TRUE(Run(isActiveBesideStandby, MINUTE));
    // Day 1 was made before the standby came, days 2 and 3 while it was there, so both ways of
    // reaching it are covered.
    Pass(2, "port port1 mtu 9100");
    Pass(3, "port port1 mtu 9200");
    const std::vector all{Of(1), Of(2), Of(3)};
    PLT_HaSwitch();
    Wait(2);
    ASSERT_EQ(Local()->stBackupCb.HaRole, CFG_HA_ROLE_STANDBY);
    EXPECT_EQ(FilesIn(Theirs()), all);
    EXPECT_EQ(Files(), all);

    // The other board has been the active one since the switch. Once it is killed, this board
    // takes over and must know all three backups again.
    other.Stop(SIGKILL);
    ASSERT_TRUE(Run([&] { return Host().IsReady(); }, 5 * MINUTE));
    EXPECT_EQ(Listed(), all);
    Pass(4, "port port1 mtu 9300");
    EXPECT_THAT(Files(), ElementsAre(Of(1), Of(2), Of(3), Of(4)));
}

TEST_F(LocalBackups, TheCheckSumLeavesOutWhatStandsAboveTheConfiguration)
{
    auto Sum = [](const std::string &text) {
        // The stream is a temporary that closes at the end of this statement, so the whole text is
        // on disk before the sum is taken.
        std::ofstream(Real("home/backup.cfg"), std::ios::binary) << text;
        uint32_t crc = 0;
        EXPECT_EQ(CFG_AutoBakLoc_CalcBackupFileCRCCode("home/backup.cfg", &crc), 0u);
        return crc;
    };
    const std::string body = "#\r\nsysname x\r\n" + std::string(12000, 'y');
    EXPECT_EQ(Sum("!at 10:00\r\n" + body), Sum("!at 11:00\r\n" + body));
    // One character at position 9000 differs and the length stays the same, so the sum has to
    // reach far into a long text.
    EXPECT_NE(Sum("!at 10:00\r\n" + body), Sum("!at 10:00\r\n" + body.substr(0, 9000) + "z" + body.substr(9001)));
    EXPECT_NE(Sum("sysname a\n"), Sum("sysname b\n")); // without such a line everything counts
    EXPECT_EQ(Sum(""), Sum(""));
}

TEST_F(LocalBackups, OneThatFindsNoRoomIsTriedAgainThreeTimes)
{
    constexpr uint32_t LOG_GIVEN_UP = 0x081510D6;
    PLT_SetDiskFree(0);
    Pass(1);
    PLT_SetDiskFree(UINT32_MAX);
    // Room is back before the first retry, so that one makes the backup under the name of the time
    // it was due.
    Wait(15);
    EXPECT_THAT(Files(), ElementsAre(Of(1)));

    // A change is needed here, or day 2 would have nothing to back up and nothing to retry.
    Configure("port port1 mtu 9100");
    PLT_SetDiskFree(0);
    Pass(2);
    Wait(30);
    // At 03:02 one retry is still to come. It fails before 03:17, and only then is the giving up
    // logged, once and with its reason.
    EXPECT_EQ(PLT_LogCount(0, LOG_GIVEN_UP, nullptr), 0u);
    Wait(15);
    EXPECT_EQ(PLT_LogCount(0, LOG_GIVEN_UP, "not enough disk space"), 1u);
    PLT_SetDiskFree(UINT32_MAX);
    // Room that comes after the last retry brings no further try for that day.
    Wait(30);
    EXPECT_THAT(Files(), ElementsAre(Of(1)));
}

// A board that runs, but that the component does not know as its standby.
class ColdStandby : public LocalBackups
{
protected:
    OtherBoard other;
};

TEST_F(ColdStandby, GetsTheBackupsAndTheirList)
{
    Pass(1);
    other.Start(folder);
    // The other board was not running when day 1 was backed up, yet it must end up with both files
    // and a list of two records.
    Pass(2, "port port1 mtu 9100");
    ASSERT_NE(Local()->stBackupCb.HaState, CFG_HA_STATE_VALID);
    const std::string theirs = other.Folder() + Real(FOLDER).substr(folder.size());
    // Stops the test here if the folder is missing, as reading it would throw.
    ASSERT_TRUE(std::filesystem::exists(theirs));
    EXPECT_THAT(FilesIn(theirs), ElementsAre(Of(1), Of(2)));
    EXPECT_EQ(std::filesystem::file_size(theirs + "/" + CFG_AUTOBAK_MNG_FILE), 2 * sizeof(CFG_AUTOBAK_MNG_REC));
}

class LocalBackupsOfSystems : public LocalBackups
{
protected:
    LocalBackupsOfSystems() { models = board::VirtualProduct(); }
};

TEST_F(LocalBackupsOfSystems, AreTheBoardsAlone)
{
    Configure("vscontainer 3 mode 1 name red state 1");
    Pass(1);
    User red(*this, false, {.vs = 3});
    // The edit itself is accepted inside system 3, and it is the commit that refuses it. The
    // board's own backups at 02:30 go on as before.
    EXPECT_EQ(red.Edit("localbackup 3 interval 1 hour 2 minute 29 enabled 1 cpu 90 postfix zip"), 0u);
    EXPECT_NE(red.Commit(), 0u);
    EXPECT_EQ(red.Discard(), 0u);
    Pass(2, "port port1 mtu 9100");
    StartAgain();
    EXPECT_THAT(Listed(), ElementsAre(Of(1), Of(2)));
    EXPECT_EQ(Files(), Listed());
}

} // namespace

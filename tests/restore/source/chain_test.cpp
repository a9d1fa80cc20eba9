// From what a board starts when some of its saved files are damaged, cut off or gone.
#include "platform/log/alarm.h"
#include "tests/restore/board.h"

#include <filesystem>
#include <functional>

#include "frame/failure.h"
#include "platform/database/store.h"
#include "restore/source/chain.h"
#include "restore/source/statistics.h"
#include "vs/description.h"

namespace fs = std::filesystem;

namespace
{

// These stay macros because they are joined to the literal that follows, as in MAIN "home/x.cfg";
// a constexpr array could not be glued on that way.
#define MAIN   "" // relative paths are those of the running system
#define BACKUP "../runbak/"
#define RELDB  "data/app/config.dat"

constexpr uint8_t POLICY_RESTORE_REBOOT = 16;
// The mtu of 4000 in this text never reaches the running database in these tests, because nothing
// replays the commands. A start from the text therefore shows up as 9000, the model's default.
constexpr char TEXT[] = "!Version = V1.0\r\n#\r\nport port1 mtu 4000\r\n";

// A test first saves its files on a running board, then calls Keep, which stops the board and puts
// the whole tree aside. Check takes one case at a time: it brings the tree back, damages it while
// the board is down, starts the board, and tells from the restore type and the mtu which file was
// used.
class ChainTest : public BoardTest
{
protected:
    // The saved files of a board, each database with an mtu of its own, so that it shows which
    // one was used.
    void SetUp() override
    {
        BoardTest::SetUp();
        // The board has to run before anything can be saved, since SaveDatabase writes out the
        // live database.
        ASSERT_EQ(Start(), CFG_OK);
        Put("pack/qebcfg.cfg", TEXT);
    }

    // Writes the running database, with that mtu in it, as one that was saved together with the text.
    void SaveDatabase(const std::string &path, uint32_t uiMtu)
    {
        // The order matters. The mtu and the checksum of the text go into the running database
        // first, so that the saved file carries both, and the HMAC is refreshed last, because it
        // belongs to the file that PLT_StoreSave has just written.
        uint32_t uiCrc = 0, uiRdbId = CFG_DB_NONE;
        SetMtuOf("port1", uiMtu);
        ASSERT_EQ(CFG_CalculateFileCRC("pack/qebcfg.cfg", &uiCrc, pstLocal), CFG_OK);
        ASSERT_EQ(CFG_VsConfigCRCCodeSet(0, 0, uiCrc, uiCrc, pstLocal), CFG_OK);
        ASSERT_EQ(CFG_GetRDBID(0, 0, &uiRdbId, pstLocal), CFG_OK);
        ASSERT_EQ(PLT_StoreSave(uiRdbId, path.c_str()), CFG_OK);
        DEP_HMAC_RES stRes{};
        ASSERT_EQ(DEP_RefreshHmac2ConfigDatFile(path.c_str(), &stRes), CFG_OK);
    }
    // Packs the folder as it stands, so the text from SetUp goes in next to the database. A second
    // call overwrites pack/config.dat and thus differs from the first only in its database.
    void SaveDat(const std::string &path, uint32_t uiMtu)
    {
        SaveDatabase("pack/config.dat", uiMtu);
        ASSERT_EQ(PLT_MakeDat("pack", path.c_str(), 0, 0), CFG_OK);
    }
    // From here on every start begins with the files as they are now and the given startup file.
    void Keep(const char *szStartupFile)
    {
        startupFile = szStartupFile;
        // Needs pstLocal, so it has to come before Stop.
        ASSERT_EQ(CFG_SetNextStartupFile(0, 0, szStartupFile, pstLocal), CFG_OK);
        Stop();
        // The tree is moved, not copied, so nothing can be started until Revert has put a copy
        // back. Renaming onto a filled folder fails, which allows one Keep for a test.
        fs::rename(folder + "/qebv8", folder + "/kept");
    }
    // Stops the board before its files are taken away, and removes the old tree first so that
    // nothing of the previous case survives. It copies and leaves the kept tree untouched for the
    // next case.
    void Revert()
    {
        Stop();
        fs::remove_all(folder + "/qebv8");
        fs::copy(folder + "/kept", folder + "/qebv8", fs::copy_options::recursive);
    }

    // One damage and what the start must make of it. The damage runs between Revert and Start, so
    // it meets files that no board has open.
    struct Case {
        const char *szWhat;
        std::function<void()> damage;
        uint32_t uiType; // CFG_RESTORE_TYPE
        uint32_t uiMtu;  // in the running database
        uint32_t uiAlarms;
    };
    // Even a case in which nothing can be loaded must start with CFG_OK; the loss shows only in
    // the restore type, the default mtu of 9000 and the alarm.
    void Check(const Case &stCase)
    {
        SCOPED_TRACE(stCase.szWhat);
        Revert();
        stCase.damage();
        ASSERT_EQ(Start(), CFG_OK);
        EXPECT_EQ(pstDomain->uiRestoreType, stCase.uiType);
        EXPECT_EQ(MtuOf("port1"), stCase.uiMtu);
        // With these three types the board is only half way after the start: the text still has to
        // be replayed, hence CFG_LS_BUILDRUN instead of CFG_LS_RESTORED further down.
        const bool bText = stCase.uiType == CFG_RESTORE_FROM_DATTEXT || stCase.uiType == CFG_RESTORE_FROM_TEXT ||
                           stCase.uiType == CFG_RESTORE_FROM_DEF_TEXT;
        if (bText) // the command line will replay it without a mistake
            pstDomain->stRecover.ucResult = CFG_RECOVER_OK;
        pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
        // Has to follow the result set above, since it judges how the restore went, and no replay
        // takes place here that would set one.
        CFG_JudgeAndReportAlarmForRestoreFailed(0, 0, pstLocal);
        EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_RESTORE_FAILED, nullptr), stCase.uiAlarms);
        EXPECT_EQ(pstDomain->LsState, bText ? CFG_LS_BUILDRUN : CFG_LS_RESTORED);
        EXPECT_EQ(pstLocal->CurrStartupPolicy, bText ? CFG_STARTUP_NORMAL_BUILDRUN : CFG_STARTUP_NORMAL_DB);
        // Relies on the order of the restore types. For those numbered below
        // CFG_RESTORE_FROM_DEVICEDB the startup file and its backup must be equal after the start,
        // whichever of them was damaged.
        if (stCase.uiType < CFG_RESTORE_FROM_DEVICEDB) { // what was lost is there again
            EXPECT_EQ(Content(MAIN "home/" + startupFile), Content(BACKUP "home/" + startupFile));
        }
        // Without a text there is nothing to search, so a literal that holds the wanted words lets
        // the last check pass.
        const std::string text = bText ? Content(pstDomain->LsStartupFile) : "port port1";
        EXPECT_NE(text.find("port port1"), std::string::npos); // the command line finds what it has to replay
    }

    // Keeps the first half of the file, so its beginning still looks right while its end is gone.
    static void CutOff(const std::string &path) { fs::resize_file(Real(path), fs::file_size(Real(path)) / 2); }
    // Inverts 64 bytes from the middle on and keeps the size: in a file of 1000 bytes those at 500
    // to 563. Inverting changes a byte whatever its value was. The file needs at least 127 bytes,
    // or the loop would run past its end.
    static void Damage(const std::string &path)
    {
        std::string content = Content(path);
        for (size_t ulAt = content.size() / 2; ulAt < content.size() / 2 + 64; ++ulAt)
            content[ulAt] = static_cast<char>(~content[ulAt]);
        Put(path, content);
    }
    // A file that is not there fails the test, so a case cannot pass just because its path was
    // wrong. The assertion leaves only this function; the case goes on.
    static void Remove(const std::string &path) { ASSERT_TRUE(fs::remove(Real(path))) << path; }

    // Set by Keep and read by Check, so Keep has to come first.
    std::string startupFile;
};

// The database carries the checksum of the text, and the cases show when that is enough. An edit
// of the main text alone is undone and the database is still used; the same edit in both copies
// makes the database give way to the text.
TEST_F(ChainTest, ATextIsReplayedUnlessADatabaseHoldsTheSame)
{
    fs::copy(Real("pack/qebcfg.cfg"), Real(MAIN "home/x.cfg"));
    fs::copy(Real("pack/qebcfg.cfg"), Real(BACKUP "home/x.cfg"));
    // Saved without a backup, so damaging this one file is enough to leave only the text.
    SaveDatabase(MAIN RELDB, 4000);
    Keep("x.cfg");
    const Case CASES[] = {
        {"whole", [] {}, CFG_RESTORE_FROM_RELDB, 4000, 0},
        {"database changed outside", [] { Damage(MAIN RELDB); }, CFG_RESTORE_FROM_TEXT, 9000, 0},
        {"text edited since", [] { Put(MAIN "home/x.cfg", "port port1 mtu 2\r\n"); }, CFG_RESTORE_FROM_RELDB, 4000, 0},
        {"both texts edited since",
         [] {
             Put(MAIN "home/x.cfg", "port port1 mtu 2\r\n");
             Put(BACKUP "home/x.cfg", "port port1 mtu 2\r\n");
         },
         CFG_RESTORE_FROM_TEXT, 9000, 0},
        {"main text gone",
         [] {
             Remove(MAIN "home/x.cfg");
             Remove(MAIN RELDB);
         },
         CFG_RESTORE_FROM_TEXT, 9000, 0},
    };
    for (const Case &stCase : CASES)
        Check(stCase);
}

TEST_F(ChainTest, ATranslatedDatabaseStandsForTheTextItWasMadeFrom)
{
    // Static, so that the lambda below can use it without a capture.
    static constexpr char TRANSLATED[] = MAIN "data/app/cfgTransTarget.dat";
    fs::copy(Real("pack/qebcfg.cfg"), Real(MAIN "home/x.cfg"));
    fs::copy(Real("pack/qebcfg.cfg"), Real(BACKUP "home/x.cfg"));
    // The mtu of 4004 is given to no other file here, so it proves that the translated database
    // was loaded.
    SaveDat(TRANSLATED, 4004);
    Keep("x.cfg");
    const Case CASES[] = {
        {"whole", [] {}, CFG_RESTORE_FROM_CFG2DB, 4004, 0},
        {"cut off", [] { CutOff(TRANSLATED); }, CFG_RESTORE_FROM_TEXT, 9000, 0},
        {"text edited since",
         [] {
             Put(MAIN "home/x.cfg", "port port1 mtu 2\r\n");
             Put(BACKUP "home/x.cfg", "port port1 mtu 2\r\n");
         },
         CFG_RESTORE_FROM_TEXT, 9000, 0},
    };
    for (const Case &stCase : CASES) {
        Check(stCase);
        // Checked after each case, because a database that is loaded, one that cannot be unpacked
        // and one that no longer fits the text must all leave no unpacked file. Empty folders may
        // stay.
        for (const fs::directory_entry &entry : fs::recursive_directory_iterator(Real("/mnt/tmpfs")))
            EXPECT_FALSE(entry.is_regular_file()) << entry.path() << " was left behind";
    }
}

// There is no text to fall back on. The main file counts first with 4000, then its backup with
// 4001, and after that the board comes up with the defaults and one alarm.
TEST_F(ChainTest, ADatabaseFileHasNothingButItsCopy)
{
    SaveDatabase(MAIN "home/x.db", 4000);
    SaveDatabase(BACKUP "home/x.db", 4001);
    Keep("x.db");
    const Case CASES[] = {
        {"whole", [] {}, CFG_RESTORE_FROM_DB, 4000, 0},
        {"main file damaged", [] { Damage(MAIN "home/x.db"); }, CFG_RESTORE_FROM_DB, 4001, 0},
        {"main file gone", [] { Remove(MAIN "home/x.db"); }, CFG_RESTORE_FROM_DB, 4001, 0},
        {"both damaged",
         [] {
             Damage(MAIN "home/x.db");
             CutOff(BACKUP "home/x.db");
         },
         CFG_RESTORE_FROM_NULL, 9000, 1},
    };
    for (const Case &stCase : CASES)
        Check(stCase);
}

TEST_F(ChainTest, TheTextOfADatFileHelpsWhenItsDatabaseDoesNotFit)
{
    SaveDatabase("pack/config.dat", 4002);
    // Damaged before packing, so the container itself is intact and only the database inside is
    // bad. The text packed with it can still be used.
    Damage("pack/config.dat");
    ASSERT_EQ(PLT_MakeDat("pack", MAIN "home/x.dat", 0, 0), CFG_OK);
    Keep("x.dat");
    Check({"database damaged before it was packed", [] {}, CFG_RESTORE_FROM_DATTEXT, 9000, 0});
}

// The mtu values follow the order in which the files are tried: 4000 and 4001 for the saved
// databases, 4002 and 4003 for the startup file and its backup. After these come the default text
// and finally nothing, both with an alarm.
TEST_F(ChainTest, ADatFileStartsTheBoardAsLongAsAnythingOfItIsLeft)
{
    SaveDat(MAIN "home/x.dat", 4002);
    SaveDat(BACKUP "home/x.dat", 4003);
    SaveDatabase(MAIN RELDB, 4000);
    SaveDatabase(BACKUP RELDB, 4001);
    Keep("x.dat");
    auto noRelDb = [] {
        Remove(MAIN RELDB);
        Remove(BACKUP RELDB);
    };
    // Holds noRelDb by reference, which works because the cases run before this test returns. The
    // two copies are spoiled in different ways, so both ways have to be noticed.
    auto noStartupFile = [&] {
        noRelDb();
        CutOff(MAIN "home/x.dat");
        Damage(BACKUP "home/x.dat");
    };

    const Case CASES[] = {
        {"whole", [] {}, CFG_RESTORE_FROM_RELDB, 4000, 0},
        {"saved database cut off", [] { CutOff(MAIN RELDB); }, CFG_RESTORE_FROM_RELDB, 4001, 0},
        {"saved databases damaged",
         [] {
             Damage(MAIN RELDB);
             Damage(BACKUP RELDB);
         },
         CFG_RESTORE_FROM_DATDB, 4002, 0},
        {"saved databases gone", noRelDb, CFG_RESTORE_FROM_DATDB, 4002, 0},
        {"main file cut off, too",
         [&] {
             noRelDb();
             CutOff(MAIN "home/x.dat");
         },
         CFG_RESTORE_FROM_DATDB, 4003, 0},
        {"nothing left but the default",
         [&] {
             noStartupFile();
             // The next case expects no default at all, so it relies on Revert to take this file
             // away again.
             Put("../conf/default.cfg", "port port1 mtu 1\r\n");
         },
         CFG_RESTORE_FROM_DEF_TEXT, 9000, 1},
        {"nothing left", noStartupFile, CFG_RESTORE_FROM_NULL, 9000, 1},
    };
    for (const Case &stCase : CASES)
        Check(stCase);
}

// One part of the configuration is a database, the rest is text.
TEST_F(ChainTest, AMixedFileBringsItsDatabaseAndItsText)
{
    Put("pack/qebrestore.ini", "[retore type information]\r\nrestore_type =\"MIX\"\r\n");
    // Lies beside the text that SetUp has put into the folder, so both parts get packed.
    SaveDatabase("pack/qebcfg.db", 4002);
    ASSERT_EQ(PLT_MakeDat("pack", MAIN "home/x.dat", 0, 0), CFG_OK);
    Keep("x.dat");
    // The type alone would suggest 9000. The 4002 shows that the database was loaded as well,
    // while the text still waits for its replay.
    Check({"whole", [] {}, CFG_RESTORE_FROM_DATTEXT, 4002, 0});
    fs::remove_all(fs::path(Real(pstDomain->LsStartupFile)).parent_path()); // as the end of the replay does
    for (const fs::directory_entry &entry : fs::recursive_directory_iterator(Real("/mnt/tmpfs")))
        EXPECT_FALSE(entry.is_regular_file()) << entry.path() << " was left behind";
}

// Whatever fails once on the way, the start ends well or fails whole, and the next one is as good as
// ever.
TEST_F(ChainTest, OneFailureNeverHarmsTheNextStart)
{
    // Both copies have the same mtu, so the check after a failure need not know which of them was
    // used.
    SaveDat(MAIN "home/x.dat", 4002);
    SaveDat(BACKUP "home/x.dat", 4002);
    Keep("x.dat");
    // Needed because Keep has moved the tree away. It is not repeated in the loops on purpose: a
    // start has to cope with whatever the failed one before it left on the disk.
    Revert();
    for (PLT_FAIL enWhat :
         {PLT_FAIL_ALLOC, PLT_FAIL_OPEN, PLT_FAIL_READ, PLT_FAIL_WRITE, PLT_FAIL_RENAME, PLT_FAIL_ZIP}) {
        bool bMet = true;
        // The steps grow to save time: operations 1, 2, 3, 5, 7, 10, 14, 19 and so on are made to
        // fail, until a start has fewer operations of that kind than the number asked for.
        for (uint32_t uiNth = 1; bMet; uiNth += 1 + uiNth / 3) {
            SCOPED_TRACE("kind " + std::to_string(enWhat) + ", operation " + std::to_string(uiNth));
            beforeRestore = [&] { PLT_FailNext(enWhat, uiNth); };
            // The result is not checked, since a start may survive the failure or report it. What
            // counts is the undisturbed start that follows.
            Start();
            beforeRestore = nullptr;
            // Asking uiNth times is enough to reach an order that is still pending. The first hit
            // clears bMet, which stops the asking and ends the outer loop after this round, and
            // keeps the order from hitting the next start.
            for (uint32_t uiLeft = 0; uiLeft < uiNth; ++uiLeft)
                bMet = bMet && !PLT_MustFail(enWhat); // an order that nobody has met is still there
            ASSERT_EQ(Start(), CFG_OK);
            ASSERT_EQ(MtuOf("port1"), 4002u);
        }
    }
}

// A failure restarts the board once for each state of the startup file.
TEST_F(ChainTest, AFailedStartIsCountedForItsFile)
{
    Put(MAIN "home/x.cfg", "one");
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "x.cfg", pstLocal), CFG_OK);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    pstLocal->stPolicy.ucRestoreReboot = 1;
    // Reports one result and returns the counter together with the restarts this one call has
    // logged. The log count keeps growing, so the earlier value is subtracted.
    auto Restored = [&](uint32_t uiResult) {
        const uint32_t uiBefore = PLT_LogCount(PLT_SINK_DIAG, 0, "EXEC_CONFIG_RESTORE_POLICY");
        CFG_ConfigRestorePolicyExec(0, 0, uiResult, pstLocal);
        return std::pair(CFG_ConfigRestoreFileFailCounter(0, 0, pstLocal),
                         PLT_LogCount(PLT_SINK_DIAG, 0, "EXEC_CONFIG_RESTORE_POLICY") - uiBefore);
    };
    typedef std::pair<uint32_t, uint32_t> Outcome; // failures in a row; restarts
    EXPECT_EQ(Restored(CFG_RECOVER_OPEN_FAILED), Outcome(1, 1));
    // The same content fails again: it is counted, but there is no second restart.
    EXPECT_EQ(Restored(CFG_RECOVER_OPEN_FAILED), Outcome(2, 0));
    // New content is a new state of the file, so the counter is back at 0 and the next failure may
    // restart the board again.
    Put(MAIN "home/x.cfg", "two");
    EXPECT_EQ(CFG_ConfigRestoreFileFailCounter(0, 0, pstLocal), 0u);
    EXPECT_EQ(Restored(CFG_RECOVER_UNKNOWN), Outcome(1, 1));
    EXPECT_EQ(Restored(CFG_RECOVER_OK), Outcome(0, 0));
    // A warning counts as a failure but does not restart the board, although it is the first in a
    // row.
    EXPECT_EQ(Restored(CFG_RECOVER_WARNING), Outcome(1, 0));
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    // Changed once more so that this would be a first failure; only the standby role is left as
    // the reason for no restart.
    Put(MAIN "home/x.cfg", "three");
    EXPECT_EQ(Restored(CFG_RECOVER_UNKNOWN), Outcome(1, 0));

    // With a readable file this would be the second failure of the same text. The count of 1 shows
    // that the counting began anew.
    Put(MAIN "data/Ls-0-CfgRestoreStatistics.dat", std::string(100, 'x')); // not to be read
    EXPECT_EQ(Restored(CFG_RECOVER_UNKNOWN), Outcome(1, 0));
}

// With the restart wanted, a database that cannot be read fails the first start; the second one
// comes up with what there is.
TEST_F(ChainTest, ABrokenDatabaseRestartsTheBoardOnce)
{
    Put(MAIN "home/x.db", "no database");
    SetPolicy(POLICY_RESTORE_REBOOT, 1);
    Keep("x.db");
    Revert();
    // No Revert between the two starts: the second must find what the first has recorded, or it
    // would fail in the same way.
    EXPECT_NE(Start(), CFG_OK);
    EXPECT_EQ(Start(), CFG_OK);
    EXPECT_EQ(pstDomain->uiRestoreType, CFG_RESTORE_FROM_NULL);
}

} // namespace

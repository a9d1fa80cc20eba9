// Databases of applications, saved with a startup file and slot by slot.
#include <filesystem>
#include <fstream>

#include "file/save/save.h"
#include "file/startup/restore_startup.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "query/action.h"
#include "query/application/application_database.h"
#include "query/application/application_file_query.h"
#include "query/application/slot_persistence.h"
#include "query/display/file_listing.h"
#include "tests/fixture/board.h"
#include "tests/fixture/component.h"
#include "tests/fixture/disk.h"

namespace
{

// Gives each test a zip archive at home/saved.dat that holds one text configuration and no
// databases, and names it as the last saved file. The tests pack databases into it with
// CFG_SaveCfgFileWithAppdb, take them out with CFG_RestoreAppdbFromDatFile, and compare its bytes
// with those from before.
class ApplicationDatabases : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        char root[256];
        QEB_GetCommonRootPath(root, sizeof root);
        apps = std::string(root) + "/data/app/";
        saved = std::string(root) + "/home/saved.dat";
        Put("/mnt/saved/qebcfg.cfg", "port port1\r\n");
        std::filesystem::create_directories(std::filesystem::path(Real(saved)).parent_path());
        // The archive is made as saved.dat.zip and then renamed, so the tests work on a zip
        // archive under a .dat name. KEL_Zip takes the board's own paths, while std::filesystem
        // needs them mapped by Real.
        ASSERT_EQ(KEL_Zip("/mnt/saved", (saved + ".zip").c_str(), 1, 1), 0u);
        std::filesystem::rename(Real(saved + ".zip"), Real(saved));
        // The save call takes no file name; this field tells it which file to pack.
        CopyText(pstLocal->stQuery.szLastSavedFile, saved.c_str());
    }
    std::string apps, saved;
};

// The state at the second save has to come back: appconf_1.dat is "two" again and not "one" or
// "changed since", and appconf_2.dat, made after that save, is gone. The file other.dat lies in
// the same folder and must survive all of it.
TEST_F(ApplicationDatabases, TravelInTheStartupFile)
{
    // The reference for the whole test: a restore must bring the file back to exactly these bytes.
    const std::string plain = Content(saved);
    Put(apps + "appconf_1.dat", "one");
    Put(apps + "other.dat", "stays");
    ASSERT_EQ(CFG_SaveCfgFileWithAppdb(pstLocal), 0u);
    Put(apps + "appconf_1.dat", "two");
    ASSERT_EQ(CFG_SaveCfgFileWithAppdb(pstLocal), 0u) << "a file that has databases gets the new ones";
    Put(apps + "appconf_1.dat", "changed since");
    Put(apps + "appconf_2.dat", "made since");

    TemporaryFolder unpacked;
    ASSERT_EQ(unpacked.Make(), 0u);
    // After two saves the inner saved.dat must still be the bare configuration. Had the second
    // save wrapped the first package, this would be a package itself and differ from the
    // reference.
    ASSERT_EQ(KEL_VFS_Unzip(saved.c_str(), unpacked.Dir()), 0u);
    EXPECT_EQ(Content(unpacked.Path("saved.dat")), plain) << "no package in the package";

    // A restore works in two places: it puts the databases back into their folder and replaces the
    // package by the configuration inside it.
    ASSERT_EQ(CFG_RestoreAppdbFromDatFile(saved.c_str(), pstLocal), 0u);
    EXPECT_EQ(Content(saved), plain);
    EXPECT_EQ(Content(apps + "appconf_1.dat"), "two");
    EXPECT_FALSE(Exists(apps + "appconf_2.dat"));
    EXPECT_EQ(Content(apps + "other.dat"), "stays");
}

// A save without any database still records that there was none. The restore therefore deletes
// appconf_1.dat, which it would have to leave alone if the package said nothing about databases.
TEST_F(ApplicationDatabases, NoneIsAStateThatComesBack)
{
    const std::string plain = Content(saved);
    ASSERT_EQ(CFG_SaveCfgFileWithAppdb(pstLocal), 0u);
    Put(apps + "appconf_1.dat", "made since");
    ASSERT_EQ(CFG_RestoreAppdbFromDatFile(saved.c_str(), pstLocal), 0u);
    EXPECT_EQ(Content(saved), plain);
    EXPECT_FALSE(Exists(apps + "appconf_1.dat"));
}

// Lets zipping fail at a later point in each round. A save that reports an error must leave the
// old bytes, and after either outcome a restore must succeed and give the plain file.
TEST_F(ApplicationDatabases, TheStartupFileIsWholeWhateverFails)
{
    const std::string plain = Content(saved);
    uint32_t failures = 0;
    for (uint32_t nth = 1; nth <= 6; ++nth) {
        // Every round starts from the plain file, so a round that went wrong does not spoil the
        // next one.
        Put(saved, plain);
        Put(apps + "appconf_1.dat", "one");
        PLT_FailNext(PLT_FAIL_ZIP, nth);
        const uint32_t result = CFG_SaveCfgFileWithAppdb(pstLocal);
        // Zero disarms the failure. A save that needs fewer zip steps than nth would otherwise
        // leave it armed for a later call.
        PLT_FailNext(PLT_FAIL_ZIP, 0);
        failures += result != 0;
        // Only a failed save is compared here, since a successful one has turned the file into a
        // package.
        if (result) {
            EXPECT_EQ(Content(saved), plain) << nth;
        }
        EXPECT_EQ(CFG_RestoreAppdbFromDatFile(saved.c_str(), pstLocal), 0u);
        EXPECT_EQ(Content(saved), plain) << nth;
    }
    // Without this the test would also pass if no failure had ever struck.
    EXPECT_GE(failures, 2u);
}

// A text configuration cannot hold databases. The save then counts as successful, yet must not
// touch a byte of the file.
TEST_F(ApplicationDatabases, NothingGoesIntoCommandText)
{
    const std::string text = saved + ".cfg";
    Put(text, "port port1\r\n");
    CopyText(pstLocal->stQuery.szLastSavedFile, text.c_str());
    EXPECT_EQ(CFG_SaveCfgFileWithAppdb(pstLocal), 0u);
    EXPECT_EQ(Content(text), "port port1\r\n");
}

// ---- Slot by slot

class SlotRound : public ComponentTest
{
protected:
    // Asks three locations: 10 and 11 in slot 1, and 20 in slot 2. The state is set to running by
    // hand, because no save request starts the round here.
    void SetUp() override
    {
        ComponentTest::SetUp();
        ASSERT_EQ(CFG_CreatAppdbPersistTimer(pstLocal), 0u);
        for (auto [slot, location] : {std::pair{1, 10}, {1, 11}, {2, 20}}) {
            const CFG_APP_STATUS_REC app{.uiLocId = static_cast<uint32_t>(location)};
            ASSERT_EQ(CFG_AddNode2SlotStateTab(&app, static_cast<uint32_t>(slot), pstLocal), 0u);
        }
        State() = CFG_APPDB_SAVE_RUNNING;
    }
    // A test may end with locations still in the table, so it is emptied before the base class
    // tears down.
    void TearDown() override
    {
        CFG_ClearSlotLocTab(pstLocal);
        ComponentTest::TearDown();
    }
    uint32_t &State() { return pstLocal->stQuery.uiSaveState; }
    // Plays one location's answer. While the round runs, 0 means that the answer was taken and 1
    // that this pair of slot and location was not asked.
    uint32_t Answer(uint32_t slot, uint32_t location, uint32_t result = 0)
    {
        return CFG_SetSlotStateTab(nullptr, result, slot, location, pstLocal);
    }
};

TEST_F(SlotRound, EndsWithTheLastAnswer)
{
    EXPECT_EQ(Answer(1, 10), 0u);
    EXPECT_EQ(Answer(3, 10), 1u) << "nobody asked there";
    // Slot 1 and location 20 are both in the table, but not as a pair.
    EXPECT_EQ(Answer(1, 20), 1u);
    EXPECT_EQ(Answer(2, 20, 5), 0u) << "a failure is an answer";
    // Location 11 in slot 1 is still open, so neither the refused answers nor the failed one may
    // have ended the round.
    EXPECT_EQ(State(), CFG_APPDB_SAVE_RUNNING);
    EXPECT_EQ(Answer(1, 11), 0u);
    EXPECT_EQ(State(), CFG_APPDB_SAVE_DONE);
    // The timer must go with the round; if it ran out later, it could turn the finished state into
    // CFG_APPDB_SAVE_NONE.
    EXPECT_EQ(pstLocal->stQuery.stPersistTimer.hTimer, 0u);
    // The same answer was refused with 1 while the round was running.
    EXPECT_EQ(Answer(3, 10), 0u) << "it is over";
}

// One of three locations answers, then the clock passes the limit. The state becomes
// CFG_APPDB_SAVE_NONE and not CFG_APPDB_SAVE_DONE, so a round cut short can be told from a
// complete one.
TEST_F(SlotRound, EndsWhenTheTimeIsUp)
{
    EXPECT_EQ(Answer(1, 10), 0u);
    PLT_Advance(CFG_APPDB_PERSIST_MS);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(State(), CFG_APPDB_SAVE_NONE);
    EXPECT_TRUE(CFG_IsAllSlotAppdbDone(pstLocal)) << "the table is empty";
}

// ---- On a whole board

class SaveWithDatabases : public BoardScenario
{
protected:
    std::string MoreModel() const override { return "row extpolicy 9=2"; } // every application is asked, too
    static void Commit(User &user, const std::string &line)
    {
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
    }
    // Returns the result of the request alone. The databases may still be on their way then, which
    // is why Pack goes on to wait for ucPersisting.
    uint32_t SaveDatabases(User &user)
    {
        const CFG_SAVE_REC record{.ucSaveType = CFG_SAVE_APPDB, .ucAppdb = 1};
        return Ask(user.Session().Perform(CFG_ACTION_SAVE, board::BytesOf(record)), 60000).result;
    }
    // The order matters: the file is saved and made the startup file before the databases are put
    // into it. The last check shows that it has become a package that still knows its own name. A
    // failed ASSERT leaves only this function, so the calling test runs on.
    void Pack(User &user, const std::string &name)
    {
        ASSERT_EQ(Ask(user.Session().Save(name), 60000).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup(name), 60000).result, 0u);
        ASSERT_EQ(SaveDatabases(user), 0u);
        ASSERT_TRUE(Run([&] { return !Local()->stQuery.ucPersisting; }, 60000));
        ASSERT_EQ(PLT_PackedStartupName(Local()->stQuery.szLastSavedFile), name);
    }
    static std::string Database(const char *name) { return Real(AppDatabaseFolder() + name); }
};

TEST_F(SaveWithDatabases, TheNextStartTakesThemOutOfItsFile)
{
    User user(*this);
    Commit(user, "port port5 mtu 5000");
    Pack(user, "kept.dat");
    EXPECT_EQ(Local()->stQuery.uiSaveState, CFG_APPDB_SAVE_DONE) << "the application has answered";
    // With the files gone, the package is where the next start has to get them from. Since remove
    // returns false for a missing file, this also shows that the application had written both.
    for (const char *name : {"appconf_1.dat", "appconf_1.code"})
        EXPECT_TRUE(std::filesystem::remove(Database(name))) << name;
    Restart();
    EXPECT_THAT(Running(), testing::HasSubstr("port port5 mtu 5000"));
    for (const char *name : {"appconf_1.dat", "appconf_1.code"})
        EXPECT_TRUE(std::filesystem::exists(Database(name))) << name;
}

// Only the databases inside the startup archive are broken; the start must still load the
// configuration beside them.
TEST_F(SaveWithDatabases, ThatAreDamagedCostTheConfigurationNothing)
{
    User user(*this);
    Commit(user, "port port5 mtu 5000");
    Pack(user, "kept.zip");
    std::filesystem::create_directory(Real("data/odd"));
    // The text "damaged" stands where the archive of databases belongs, and kept.zip is then
    // packed anew with it.
    std::ofstream(Real("data/odd/") + CFG_APPDB_ARCHIVE) << "damaged";
    ASSERT_EQ(PLT_ZipAgain("home/kept.zip", "data/odd.zip", "data/odd", {CFG_APPDB_ARCHIVE}), 0u);
    // The files are swapped while the board is off, so that it cannot write them again in between.
    SwitchOff();
    // Both areas get the damaged archive and lose config.dat; an intact copy in one of them could
    // otherwise hide the damage.
    for (const std::string area : {"", "../runbak/"}) {
        std::filesystem::copy_file(Real("data/odd.zip"), Real(area + "home/kept.zip"),
                                   std::filesystem::copy_options::overwrite_existing);
        std::filesystem::remove(Real(area + "data/app/config.dat"));
    }
    Start();
    EXPECT_THAT(Running(), testing::HasSubstr("port port5 mtu 5000"));
}

// Commits once more after the save and restarts, either at once or a minute later, for both kinds
// of file. The commit must survive, and so must the databases in the package.
TEST_F(SaveWithDatabases, CommitsAfterItOutlastAPowerCut)
{
    for (const std::string name : {"kept.dat", "kept.zip"})
        for (const uint32_t ms : {0, 60000}) {
            // Each round has its own text, such as "port port5 descr kept.dat0", so what an
            // earlier round left behind cannot satisfy the check.
            const std::string line = "port port5 descr " + name + std::to_string(ms);
            SCOPED_TRACE(line);
            User user(*this);
            Commit(user, "port port5 descr saved");
            Pack(user, name);
            Commit(user, line);
            // The condition is never true, so this just lets the time pass.
            Run([] { return false; }, ms);
            EXPECT_EQ(PLT_PackedStartupName(Local()->stQuery.szLastSavedFile), name);
            std::filesystem::remove(Database("appconf_1.dat"));
            Restart();
            EXPECT_THAT(Running(), testing::HasSubstr(line));
            EXPECT_TRUE(std::filesystem::exists(Database("appconf_1.dat")));
        }
}

// The request is accepted although the ADM is gone, and the save stays pending. It is still so
// after 3500000 ms, a little over 58 minutes, and must have ended by 3700000 ms, shortly after the
// hour of 3600000 ms.
TEST_F(SaveWithDatabases, AnAdmThatIsGoneIsWaitedForAnHour)
{
    User user(*this);
    Pack(user, "kept.dat");
    PLT_RemovePeer(PLT_MakeCid(PLT_TYPE_ADM, 0, 1), false);
    EXPECT_EQ(SaveDatabases(user), 0u);
    const auto mayBeAskedAgain = [&] { return !Local()->stQuery.ucPersisting; };
    EXPECT_FALSE(Run(mayBeAskedAgain, 3500000));
    EXPECT_TRUE(Run(mayBeAskedAgain, 200000));
}

class SaveWithDatabasesOnTwo : public SaveWithDatabases
{
protected:
    // With this off, the test gives no command to pair the boards and only waits for
    // CFG_HA_STATE_VALID.
    SaveWithDatabasesOnTwo() { configuration.bManualHa = false; }
    OtherBoard other;
};

TEST_F(SaveWithDatabasesOnTwo, TheStandbyGetsThem)
{
    other.Start(folder);
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }, 60000));
    // Swaps the first board's root folder for the other's, which gives the same database on the
    // standby.
    const auto there = [&](const char *name) { return other.Folder() + Database(name).substr(folder.size()); };
    // 100003 bytes with a different ending, so a copy that was cut short does not pass.
    std::ofstream(Database("appconf_big.dat")) << std::string(100000, 'x') << "end";
    std::ofstream(there("appconf_old.dat")) << "of an application that is gone";
    User user(*this);
    Commit(user, "port port5 mtu 5000");
    Pack(user, "kept.dat");
    // A database that only the standby has must disappear: its set is replaced, not added to.
    ASSERT_TRUE(Run([&] { return !std::filesystem::exists(there("appconf_old.dat")); }, 10000));
    for (const char *name : {"appconf_1.dat", "appconf_big.dat"}) {
        // Two empty contents would be equal as well, so equality alone proves nothing.
        EXPECT_NE(FileContent(there(name)), "") << name;
        EXPECT_TRUE(FileContent(there(name)) == FileContent(Database(name))) << name;
    }
    const std::string packed = Real("home/kept.dat"), copy = other.Folder() + packed.substr(folder.size());
    EXPECT_TRUE(Run([&] { return FileContent(copy) == FileContent(packed); }, 10000));

    // A standby that comes later gets them, too.
    other.Stop(SIGKILL);
    std::filesystem::remove(there("appconf_1.dat"));
    // The first board has to notice the loss before the other returns, so that it meets a standby
    // that comes anew.
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState != CFG_HA_STATE_VALID; }, 60000));
    other.Start(folder);
    EXPECT_TRUE(
        Run([&] { return FileContent(there("appconf_1.dat")) == FileContent(Database("appconf_1.dat")); }, 60000));
}

// A file with databases inside must serve as before: it appears in the list, can be queried and
// displayed, and a rollback to it works.
TEST_F(SaveWithDatabases, TheFileCanStillBeListedReadAndGoneBackTo)
{
    using board::Session;
    User user(*this);
    for (const std::string name : {"kept.dat", "kept.zip"}) {
        SCOPED_TRACE(name);
        const auto saved = testing::HasSubstr("descr " + name);
        Commit(user, "port port5 descr " + name);
        Pack(user, name);
        std::vector<std::string> files, parts;
        EXPECT_EQ(Wait(user.Session().Query(files, CFG_CLASS_CFG_FILES, {})), 0u);
        // A row is a whole record; c_str() cuts it at the first zero, which leaves the name to
        // compare.
        EXPECT_TRUE(std::ranges::any_of(files, [&](auto &row) { return name == row.c_str(); }));
        // The closing zero belongs to the value of the condition, so it is added to the name.
        const std::vector<Session::Condition> file = {Session::Equals(7, 0), Session::Equals(8, 0), {3, name + '\0'}};
        ASSERT_EQ(Wait(user.Session().Query(parts, CFG_CLASS_BUILDRUN_QUERY, file)), 0u);
        EXPECT_THAT(&parts.at(0)[CFG_BUILDRUN_REC_TEXT_OFFSET], saved);
        std::string text;
        EXPECT_EQ(Wait(user.Session().Display(text, CFG_BUILDRUN_NEXT_STARTUP)), 0u);
        EXPECT_THAT(text, saved);
        std::filesystem::copy_file(Real("home/" + name), Real("home/old-" + name)); // commits may renew the other
        // Changes the running configuration, so that the rollback has something to undo.
        Commit(user, "port port5 descr later");
        EXPECT_EQ(Ask(user.Session().Rollback({.file = "old-" + name}), 600000).result, 0u);
        EXPECT_THAT(Running(), saved);
    }
}

} // namespace

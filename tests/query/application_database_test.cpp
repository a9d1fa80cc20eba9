// Databases of applications, saved with a startup file and slot by slot.
#include <filesystem>

#include "file/restore_startup.h"
#include "file/save.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "query/application_database.h"
#include "query/slot_persistence.h"
#include "tests/fixture/board.h"
#include "tests/fixture/component.h"

namespace
{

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
        ASSERT_EQ(KEL_Zip("/mnt/saved", (saved + ".zip").c_str(), 1, 1), 0u);
        std::filesystem::rename(Real(saved + ".zip"), Real(saved));
        CopyText(pstLocal->stQuery.szLastSavedFile, saved.c_str());
    }
    std::string apps, saved;
};

TEST_F(ApplicationDatabases, TravelInTheStartupFile)
{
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
    ASSERT_EQ(KEL_VFS_Unzip(saved.c_str(), unpacked.Dir()), 0u);
    EXPECT_EQ(Content(unpacked.Path("saved.dat")), plain) << "no package in the package";

    ASSERT_EQ(CFG_RestoreAppdbFromDatFile(saved.c_str(), pstLocal), 0u);
    EXPECT_EQ(Content(saved), plain);
    EXPECT_EQ(Content(apps + "appconf_1.dat"), "two");
    EXPECT_FALSE(Exists(apps + "appconf_2.dat"));
    EXPECT_EQ(Content(apps + "other.dat"), "stays");
}

TEST_F(ApplicationDatabases, NoneIsAStateThatComesBack)
{
    const std::string plain = Content(saved);
    ASSERT_EQ(CFG_SaveCfgFileWithAppdb(pstLocal), 0u);
    Put(apps + "appconf_1.dat", "made since");
    ASSERT_EQ(CFG_RestoreAppdbFromDatFile(saved.c_str(), pstLocal), 0u);
    EXPECT_EQ(Content(saved), plain);
    EXPECT_FALSE(Exists(apps + "appconf_1.dat"));
}

TEST_F(ApplicationDatabases, TheStartupFileIsWholeWhateverFails)
{
    const std::string plain = Content(saved);
    uint32_t failures = 0;
    for (uint32_t nth = 1; nth <= 6; ++nth) {
        Put(saved, plain);
        Put(apps + "appconf_1.dat", "one");
        PLT_FailNext(PLT_FAIL_ZIP, nth);
        const uint32_t result = CFG_SaveCfgFileWithAppdb(pstLocal);
        PLT_FailNext(PLT_FAIL_ZIP, 0);
        failures += result != 0;
        if (result) {
            EXPECT_EQ(Content(saved), plain) << nth;
        }
        EXPECT_EQ(CFG_RestoreAppdbFromDatFile(saved.c_str(), pstLocal), 0u);
        EXPECT_EQ(Content(saved), plain) << nth;
    }
    EXPECT_GE(failures, 2u);
}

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
    void TearDown() override
    {
        CFG_ClearSlotLocTab(pstLocal);
        ComponentTest::TearDown();
    }
    uint32_t &State() { return pstLocal->stQuery.uiSaveState; }
    uint32_t Answer(uint32_t slot, uint32_t location, uint32_t result = 0)
    {
        return CFG_SetSlotStateTab(nullptr, result, slot, location, pstLocal);
    }
};

TEST_F(SlotRound, EndsWithTheLastAnswer)
{
    EXPECT_EQ(Answer(1, 10), 0u);
    EXPECT_EQ(Answer(3, 10), 1u) << "nobody asked there";
    EXPECT_EQ(Answer(1, 20), 1u);
    EXPECT_EQ(Answer(2, 20, 5), 0u) << "a failure is an answer";
    EXPECT_EQ(State(), CFG_APPDB_SAVE_RUNNING);
    EXPECT_EQ(Answer(1, 11), 0u);
    EXPECT_EQ(State(), CFG_APPDB_SAVE_DONE);
    EXPECT_EQ(pstLocal->stQuery.stPersistTimer.hTimer, 0u);
    EXPECT_EQ(Answer(3, 10), 0u) << "it is over";
}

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
};

TEST_F(SaveWithDatabases, TheNextStartTakesThemOutOfItsFile)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port5 mtu 5000"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    ASSERT_EQ(Ask(user.Session().Save("kept.dat"), 60000).result, 0u);
    ASSERT_EQ(Ask(user.Session().SetStartup("kept.dat"), 60000).result, 0u);

    constexpr uint8_t SLOT_BY_SLOT = 2;
    Local()->stPolicy.ucFlags75 |= SLOT_BY_SLOT;
    const CFG_SAVE_REC record{.ucSaveType = CFG_SAVE_APPDB, .ucAppdb = 1};
    EXPECT_EQ(Ask(user.Session().Act(0x09BF6171, {reinterpret_cast<const uint8_t *>(&record), sizeof record},
                                     CFG_SAVE_FIELD_NUM),
                  60000)
                  .result,
              0u);
    CFG_QUERY_LOCAL &state = Local()->stQuery;
    EXPECT_TRUE(Run([&] { return !state.ucPersisting; }, 60000));
    const std::string saved = Real(state.szLastSavedFile);
    TemporaryFolder unpacked;
    ASSERT_EQ(unpacked.Make(), 0u);
    ASSERT_EQ(KEL_VFS_Unzip(state.szLastSavedFile, unpacked.Dir()), 0u);
    EXPECT_TRUE(std::filesystem::exists(Real(unpacked.Path(CFG_APPDB_ARCHIVE)))) << saved;
    EXPECT_TRUE(Run([&] { return state.uiSaveState == CFG_APPDB_SAVE_NONE; }, CFG_APPDB_PERSIST_MS + 1000));

    Restart();
    EXPECT_THAT(Running(), testing::HasSubstr("port port5 mtu 5000"));
}

} // namespace

// Databases of applications, saved with a startup file and slot by slot.
#include <filesystem>

#include "file/restore_startup.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "query/application_database.h"
#include "query/slot_persistence.h"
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

TEST_F(ApplicationDatabases, AFailureLeavesTheStartupFile)
{
    const std::string plain = Content(saved);
    Put(apps + "appconf_1.dat", "one");
    PLT_FailNext(PLT_FAIL_ZIP, 2); // the package itself
    EXPECT_NE(CFG_SaveCfgFileWithAppdb(pstLocal), 0u);
    EXPECT_EQ(Content(saved), plain);
    Put(saved, "port port1\r\n");
    std::filesystem::rename(Real(saved), Real(saved + ".cfg"));
    CopyText(pstLocal->stQuery.szLastSavedFile, (saved + ".cfg").c_str());
    EXPECT_EQ(CFG_SaveCfgFileWithAppdb(pstLocal), 0u);
    EXPECT_EQ(Content(saved + ".cfg"), "port port1\r\n") << "text is read as it is: nothing goes into it";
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

} // namespace

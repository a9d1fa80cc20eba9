// What a start tidies up and arranges.
#include "frame/entry/housekeeping.h"

#include <filesystem>

#include "debug/log_switch.h"
#include "debug/system_box.h"
#include "tests/fixture/component.h"

namespace
{

// Lays files on a test board, calls one routine of the start and looks at what is there
// afterwards. Paths are given as the component sees them, and Real turns one into the path on the
// host for calls that go past the component. Several tests call their routine twice, because the
// second call shows what a later start makes of the first one's result. The DebugWords test works
// on plain structures and needs no component.
class HousekeepingTest : public ComponentTest
{
protected:
    // Area 0 is used below for the main path and area 1 for the backup. The buffer is copied into
    // the returned string, so the result outlives it.
    std::string DefaultCfg(uint32_t uiArea)
    {
        char szPath[256];
        EXPECT_EQ(CFG_GetStartupDefaultCfgPath(szPath, sizeof(szPath), uiArea, pstLocal), CFG_OK);
        return szPath;
    }
};

TEST(DebugWords, GiveTheLevelByTheMostTalkativeAndOneSwitchEach)
{
    // In "WARN,INFO" the more talkative word wins and gives 7. "x" and the empty text hold no
    // known word, so the 5 set before each call stays.
    const std::pair<const char *, uint32_t> cases[] = {{"WARN,INFO", 7}, {"ERROR", 4}, {"DEBUG", 8}, {"x", 5}, {"", 5}};
    for (auto [szText, uiLevel] : cases) {
        CMF_LOGGER stLogger{};
        stLogger.uiLevel = 5;
        CFG_InitDebugLevel(szText, &stLogger);
        EXPECT_EQ(stLogger.uiLevel, uiLevel) << szText;
    }
    CFG_DEBUG_MODULE stModule{};
    CFG_InitDebugModule("CFG ADM", &stModule);
    EXPECT_EQ(stModule.uiCfg, 1u);
    EXPECT_EQ(stModule.uiAdm, 1u);
    // The sum is 0 only if no switch is on that the text did not name.
    EXPECT_EQ(stModule.uiCommon + stModule.uiEcm + stModule.uiDbms + stModule.uiApp, 0u);
}

TEST_F(HousekeepingTest, DefaultConfigurationIsCopiedToTheAreaThatLacksIt)
{
    const std::string main = DefaultCfg(0), backup = DefaultCfg(1);
    // The two numbers tell whether the main and the backup area have the file: 0, 0 copies
    // nothing, 0, 1 fills main from backup, and 1, 0 fills backup from main.
    CFG_CopyDefaultCfg(main.c_str(), backup.c_str(), 0, 0, pstLocal);
    EXPECT_FALSE(Exists(main) || Exists(backup));
    Put(backup, "default");
    std::filesystem::create_directories(std::filesystem::path(Real(main)).parent_path());
    CFG_CopyDefaultCfg(main.c_str(), backup.c_str(), 0, 1, pstLocal);
    EXPECT_EQ(Content(main), "default");
    std::filesystem::remove(Real(backup));
    CFG_CopyDefaultCfg(main.c_str(), backup.c_str(), 1, 0, pstLocal);
    EXPECT_EQ(Content(backup), "default");
}

TEST_F(HousekeepingTest, OnlyTheCopyOfTheMiniSystemsFileGoes)
{
    ASSERT_EQ(CFG_SetNextStartupMode("mini-system", pstLocal), CFG_OK);
    // The flag says whether the file stays. What counts is the folder: the file under
    // data/minisystem is the original and stays, those under data/tmp are copies and go.
    const std::pair<const char *, bool> cases[] = {{"data/minisystem/miniSystem.conf", true},
                                                   {"data/tmp/20240101/miniSystem.cfg", false},
                                                   {"data/tmp/20240102/miniSystem_bak.cfg", false}};
    for (auto [szFile, bStays] : cases) {
        const std::string path = Real(szFile);
        Put(szFile, "mini");
        // Strictly less, because strcpy also writes the terminating zero into the fixed array.
        ASSERT_LT(path.size(), sizeof(pstDomain->LsStartupFile));
        strcpy(pstDomain->LsStartupFile, path.c_str());
        CFG_ClearTempMiniSystemStartupFileDir(pstLocal->uiLrID, 0, pstLocal);
        EXPECT_EQ(Exists(szFile), bStays) << szFile;
    }
}

TEST_F(HousekeepingTest, LeftoversOfRollbacksGoWithTheirFolders)
{
    uint32_t uiRack = 0, uiShelf = 0, uiLocation = 0;
    QEB_GetEnvValue(PLT_ENV_RACK, &uiRack);
    QEB_GetEnvValue(PLT_ENV_SHELF, &uiShelf);
    QEB_GetEnvValue(PLT_ENV_LOCATION, &uiLocation);
    char szDir[64];
    // Rack 1, shelf 2 and location 3 would give /mnt/tmpfs/R01uB02uL3/: two digits for the first
    // two, no padding for the last.
    snprintf(szDir, sizeof(szDir), "/mnt/tmpfs/R%02uB%02uL%u/", uiRack, uiShelf, uiLocation);
    Put(std::string(szDir) + "1_rollback/deep/file", "x");
    Put(std::string(szDir) + "other/file", "x");
    CFG_DelTmpRollbackDir();
    EXPECT_FALSE(Exists(std::string(szDir) + "1_rollback"));
    EXPECT_TRUE(Exists(std::string(szDir) + "other/file"));
}

TEST_F(HousekeepingTest, BlackBoxOfTheLastRunIsKept)
{
    uint32_t uiLocation = 0;
    QEB_GetEnvValue(PLT_ENV_LOCATION, &uiLocation);
    const std::string box = "var/log/SystemBox.log_" + std::to_string(uiLocation);
    const std::string zip = "var/log/SystemBoxBak.log_" + std::to_string(uiLocation) + ".zip";
    CFG_BackHistorySystemBox(pstLocal);
    EXPECT_FALSE(Exists(zip));
    Put(box, "last words");
    CFG_BackHistorySystemBox(pstLocal);
    CFG_BackHistorySystemBox(pstLocal); // over the read-only one
    std::string unzipped = Real("data/unzipped");
    ASSERT_EQ(KEL_VFS_Unzip(Real(zip).c_str(), unzipped.c_str()), CFG_OK);
    EXPECT_EQ(Content("data/unzipped/SystemBox.log_" + std::to_string(uiLocation)), "last words");
    KEL_VFS_DeleteFile(Real(box).c_str());
    CFG_BackHistorySystemBox(pstLocal);
    EXPECT_FALSE(Exists(zip)) << "it was that of an earlier run";
}

TEST_F(HousekeepingTest, LogSwitchSendsDebugLinesToAFileUntilAStartWithoutIt)
{
    const uint32_t uiLevel = g_stCmfLogger.uiLevel;
    // 8 is the level that the word DEBUG gives. The logger is global and outlives this test, so
    // the old level is kept above and put back before the checks.
    g_stCmfLogger.uiLevel = 8;
    // The switch is read as plain text in spite of the file's ending. The word that counts stands
    // on the second line, so the first must not end the search.
    Put("var/log/cfglogswitch.gz", "nothing\nCMF_SYSTEMBOX\n");
    CFG_Dup2FileByLogSwitch(pstLocal);
    CFG_Printf("while it is on\n");
    std::filesystem::remove(Real("var/log/cfglogswitch.gz"));
    CFG_Dup2FileByLogSwitch(pstLocal);
    CFG_Printf("when it is off\n");
    g_stCmfLogger.uiLevel = uiLevel;
    const std::string log = Content("var/log/cmf_debug.log");
    EXPECT_NE(log.find("while it is on"), log.npos);
    EXPECT_EQ(log.find("when it is off"), log.npos);
}

} // namespace

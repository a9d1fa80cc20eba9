// Which startup file a board takes when it boots, and the database that a fallback brings back.
#include "file/startup/boot_startup.h"

#include <filesystem>

#include "frame/failure.h"
#include "tests/file/startup_files.h"

namespace
{

constexpr uint32_t PDT_NEXT = 0x80000006;

TEST_F(StartupFilesTest, TheProductNamesTheNextStartupFile)
{
    struct {
        const char *szProduct, *szExpected, *szMode;
    } const astCase[] = {
        {"/some/where/b.cfg", "b.cfg", "data"},
        {"", "", "data"},
        {"/x/miniSystem.conf", "", "mini-system"},
    };
    for (const auto &stCase : astCase) {
        ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
        PLT_PdtSet(PDT_NEXT, stCase.szProduct);
        EXPECT_EQ(CFG_SetNextStartupFileWhenBoot(pstLocal), CFG_OK);
        EXPECT_EQ(Next(), stCase.szExpected);
        char szMode[128] = "";
        EXPECT_EQ(CFG_GetNextStartupMode(szMode, pstLocal), CFG_OK);
        EXPECT_STREQ(szMode, stCase.szMode);
    }
}

TEST_F(StartupFilesTest, AProductThatNamesNoneLeavesTheRecordedOne)
{
    ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
    EXPECT_NE(CFG_SetNextStartupFileWhenBoot(pstLocal), CFG_OK);
    EXPECT_EQ(Next(), "a.cfg");
}

// The recorded file is given up only when no copy of it is left anywhere.
TEST_F(StartupFilesTest, ALostFileGivesWayToTheNextBest)
{
    pstLocal->stPolicy.ucMode = 1;
    PLT_PdtSet(PDT_NEXT, "/x/lost.cfg");
    ASSERT_EQ(CopyText(pstLocal->stPolicy.szDefStartupFile, "b.cfg"), CFG_OK);
    ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
    const std::string file = Path("a.cfg"), backup = BackupPath("a.cfg");
    ASSERT_EQ(CFG_UndoProtectFile(file.c_str(), pstLocal), CFG_OK);
    auto Boot = [&] {
        EXPECT_EQ(CFG_SetNextStartupFileWhenBoot(pstLocal), CFG_OK);
        return Next();
    };
    EXPECT_EQ(Boot(), "a.cfg");
    std::filesystem::rename(Real(file), Real(file + ".cpbak")); // a copy was interrupted
    EXPECT_EQ(Boot(), "a.cfg");
    EXPECT_TRUE(Exists(file));
    std::filesystem::create_directories(std::filesystem::path(Real(backup)).parent_path());
    std::filesystem::rename(Real(file), Real(backup));
    EXPECT_EQ(Boot(), "a.cfg");
    std::filesystem::remove(Real(backup));
    EXPECT_EQ(Boot(), "b.cfg");
    ASSERT_EQ(CFG_UndoProtectFile(Path("b.cfg").c_str(), pstLocal), CFG_OK);
    std::filesystem::remove(Real(Path("b.cfg")));
    EXPECT_EQ(Boot(), "");
}

TEST_F(StartupFilesTest, AFallbackBringsItsDatabaseBack)
{
    constexpr char OLD[] = "data/app/^config.dat.tempold", RUNNING[] = "data/app/config.dat";
    Put(OLD, "old");
    Put(RUNNING, "new");
    for (const char *szFlag : {"0", "2", "0x1"}) {
        EXPECT_EQ(Content(RUNNING), "new");
        setenv("verback_flag", szFlag, 1);
        EXPECT_EQ(CFG_ReplaceRelDBFile(pstLocal), CFG_OK);
    }
    EXPECT_EQ(Content(RUNNING), "old");
    EXPECT_FALSE(Exists(OLD));
    EXPECT_EQ(CFG_ReplaceRelDBFile(pstLocal), CFG_OK); // nothing is left to bring back
    unsetenv("verback_flag");
    EXPECT_EQ(Content(RUNNING), "old");
}

} // namespace

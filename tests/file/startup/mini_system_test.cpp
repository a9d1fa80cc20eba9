// In mini-system mode a board starts from a copy of that mode's own file.
#include "file/startup/mini_system.h"

#include <filesystem>

#include "tests/file/startup_files.h"

namespace
{

TEST_F(StartupFilesTest, TheMiniSystemFileIsHandedOutAsACopy)
{
    constexpr char MAIN[] = "data/minisystem/miniSystem.conf", BACKUP[] = "../runbak/data/minisystem/miniSystem.conf";
    char szName[128] = "a.cfg", szPath[256] = "";
    ASSERT_EQ(CFG_MakeStartupFullPathByMode(uiLrID(), 0, szName, szPath, pstLocal), CFG_OK);
    EXPECT_EQ(szPath, Path("a.cfg"));

    ASSERT_EQ(CFG_SetNextStartupMode("mini-system", pstLocal), CFG_OK);
    EXPECT_EQ(CFG_MakeStartupFullPathByMode(uiLrID(), 0, szName, szPath, pstLocal), CFG_ERR_FILE_NOT_EXIST);
    EXPECT_STREQ(szName, "a.cfg");
    std::filesystem::create_directories(std::filesystem::path(Real(BACKUP)).parent_path());
    Put(BACKUP, "mini");
    ASSERT_EQ(CFG_MakeBakStartupFullPathByMode(uiLrID(), 0, szName, szPath, pstLocal), CFG_OK);
    EXPECT_STREQ(szName, "miniSystem_bak.cfg");
    EXPECT_EQ(Content(szPath), "mini");
    EXPECT_EQ(Content(MAIN), "mini") << "the main area has its file again";
    ASSERT_EQ(CFG_MakeStartupFullPathByMode(uiLrID(), 0, szName, szPath, pstLocal), CFG_OK);
    EXPECT_STREQ(szName, "miniSystem.cfg");
    EXPECT_EQ(Content(szPath), "mini");
}

} // namespace

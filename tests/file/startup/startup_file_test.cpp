// The current and next startup files: their protection moves with their names, and their records follow.
#include "tests/file/startup_files.h"

namespace
{

TEST_F(StartupFilesTest, ProtectionMovesWithTheNames)
{
    ASSERT_EQ(CFG_UpdateCurrStartupFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
    ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
    ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "b.cfg", pstLocal), CFG_OK);
    EXPECT_FALSE(CanDelete("a.cfg")); // the board still runs from it
    EXPECT_FALSE(CanDelete("b.cfg"));
    EXPECT_EQ(CFG_DeleteCfgFile(uiLrID(), 0, "b.cfg", pstLocal), CFG_ERR_FILE_USED_BY_SYSTEM);

    ASSERT_EQ(CFG_UpdateCurrStartupFile(uiLrID(), 0, "b.cfg", pstLocal), CFG_OK);
    EXPECT_FALSE(CanDelete("b.cfg"));
    EXPECT_TRUE(CanDelete("a.cfg"));
    ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "", pstLocal), CFG_OK);
    EXPECT_FALSE(CanDelete("b.cfg"));
    ASSERT_EQ(CFG_UpdateCurrStartupFile(uiLrID(), 0, "", pstLocal), CFG_OK);
    EXPECT_TRUE(CanDelete("b.cfg"));
}

TEST_F(StartupFilesTest, OneRecordForEachFile)
{
    CFG_CFGFILE_REC stRec{uiLrID(), 0, "a.cfg", 1, 2, 3}, stRead{};
    ASSERT_EQ(CFG_UpdateCfgFileRecord(&stRec, pstLocal), CFG_OK);
    stRec.uiConfigID = 7;
    ASSERT_EQ(CFG_UpdateCfgFileRecord(&stRec, pstLocal), CFG_OK);
    ASSERT_EQ(CFG_GetCfgFileRecord(uiLrID(), 0, pstLocal, "a.cfg", &stRead), CFG_OK);
    EXPECT_EQ(memcmp(&stRec, &stRead, sizeof(stRec)), 0);

    EXPECT_EQ(CFG_DeleteCfgFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
    EXPECT_FALSE(Exists(Path("a.cfg")));
    EXPECT_EQ(CFG_GetCfgFileRecord(uiLrID(), 0, pstLocal, "a.cfg", &stRead), PLT_ERR_NOT_FOUND);
    EXPECT_EQ(CFG_DeleteCfgFile(uiLrID(), 0, "b.cfg", pstLocal), CFG_OK); // never had one
}

} // namespace

// The current and next startup files: their protection moves with their names, and their records follow.
#include "file/startup_file.h"

#include "../fixture/component.h"
#include "file/startup_table.h"
#include "restore/own_database.h"

namespace
{

class StartupFileTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        char szName[16] = "";
        uint32_t uiDbId = 0;
        uint16_t usTblId = 0;
        ASSERT_EQ(CFG_MakeCfgDBName(pstLocal->uiLrID, szName), CFG_OK);
        ASSERT_EQ(CFG_CreateCfgDB(szName, "", pstLocal, &uiDbId), CFG_OK);
        ASSERT_EQ(CFG_CreateStartupTbl(uiDbId, &usTblId, pstLocal), CFG_OK);
        ASSERT_EQ(CFG_MakeStartupFileDirReady(uiLrID(), 0, pstLocal), CFG_OK);
        for (const char *szFile : {"a.cfg", "b.cfg"})
            Put(Path(szFile), "#\nsysname x\n#\n");
    }
    void TearDown() override
    {
        char szName[16] = "";
        CFG_MakeCfgDBName(pstLocal->uiLrID, szName);
        CMF_TPC_DropDB(szName, 1);
        ComponentTest::TearDown();
    }
    uint32_t uiLrID() const { return pstLocal->uiLrID; }
    std::string Path(const char *szName) const
    {
        char szPath[256] = "";
        EXPECT_EQ(CFG_MakeStartupFullPath(uiLrID(), 0, szName, szPath, pstLocal), CFG_OK);
        return szPath;
    }
    bool CanDelete(const char *szName) { return CFG_DeleteFile(Path(szName).c_str(), pstLocal) == CFG_OK; }
};

TEST_F(StartupFileTest, ProtectionMovesWithTheNames)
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

TEST_F(StartupFileTest, OneRecordForEachFile)
{
    CFG_CFGFILE_REC stRec{uiLrID(), 0, "a.cfg", 1, 2, 3}, stRead{};
    ASSERT_EQ(CFG_UpdateCfgFileRecord(&stRec, pstLocal), CFG_OK);
    stRec.uiConfigID = 7;
    ASSERT_EQ(CFG_UpdateCfgFileRecord(&stRec, pstLocal), CFG_OK);
    ASSERT_EQ(CFG_GetCfgFileRecord(uiLrID(), 0, pstLocal, "a.cfg", &stRead), CFG_OK);
    EXPECT_EQ(memcmp(&stRec, &stRead, sizeof(stRec)), 0);

    EXPECT_EQ(CFG_DeleteCfgFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
    EXPECT_FALSE(Exists(Path("a.cfg")));
    EXPECT_EQ(CFG_GetCfgFileRecord(uiLrID(), 0, pstLocal, "a.cfg", &stRead), PLT_DB_NOT_FOUND);
    EXPECT_EQ(CFG_DeleteCfgFile(uiLrID(), 0, "b.cfg", pstLocal), CFG_OK); // never had one
}

} // namespace

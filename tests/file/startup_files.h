// A component with its table of startup files, and the two startup files a.cfg and b.cfg.
#pragma once
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "restore/database/own_database.h"
#include "tests/fixture/component.h"

class StartupFilesTest : public ComponentTest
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
    std::string BackupPath(const char *szName) const
    {
        char szPath[256] = "";
        EXPECT_EQ(CFG_MakeBakStartupFullPath(uiLrID(), 0, szName, szPath, pstLocal), CFG_OK);
        return szPath;
    }
    std::string Next() const
    {
        char szName[128] = "";
        EXPECT_EQ(CFG_GetNextStartupFile(uiLrID(), 0, szName, pstLocal), CFG_OK);
        return szName;
    }
    bool CanDelete(const char *szName) { return CFG_DeleteFile(Path(szName).c_str(), pstLocal) == CFG_OK; }
};

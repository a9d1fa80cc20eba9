// The two copies of the next startup file repair each other.
#include "file/startup/area_check.h"

#include <filesystem>

#include "file/startup/integrity.h"
#include "platform/log/alarm.h"
#include "tests/file/startup_files.h"

namespace
{

class AreaCheckTest : public StartupFilesTest
{
protected:
    void SetUp() override
    {
        StartupFilesTest::SetUp();
        uint32_t uiCheckRet = 0;
        ASSERT_EQ(CFG_ChkAndRefreshStartupFileHmac(uiLrID(), 0, "a.cfg", &uiCheckRet, pstLocal), CFG_OK);
        ASSERT_EQ(CFG_UpdateNextStartupFile(uiLrID(), 0, "a.cfg", pstLocal), CFG_OK);
        main = Path("a.cfg");
        backup = BackupPath("a.cfg");
        good = Content(main);
    }
    void Damage(const std::string &path)
    {
        ASSERT_EQ(CFG_UndoProtectFile(path.c_str(), pstLocal), CFG_OK);
        Put(path, "sysname other\n" + good);
    }
    // The alarms that the check raises.
    uint32_t Check()
    {
        PLT_LogReset();
        EXPECT_EQ(CFG_ExecMasterAndBackupCfgFileVerify(pstLocal), CFG_OK);
        return PLT_AlarmCount(CFG_ALARM_STARTUP_INTEGRITY, "2,0");
    }
    std::string main, backup, good;
};

TEST_F(AreaCheckTest, ABadCopyIsReplacedByTheGoodOne)
{
    EXPECT_EQ(Check(), 0u);
    EXPECT_EQ(Content(backup), good) << "there was none";
    Damage(backup);
    EXPECT_EQ(Check(), 0u);
    EXPECT_EQ(Content(backup), good);
    Damage(main);
    EXPECT_EQ(Check(), 0u);
    EXPECT_EQ(Content(main), good);
    EXPECT_FALSE(CanDelete("a.cfg")) << "it is still protected";
    Damage(main);
    Damage(backup);
    EXPECT_EQ(Check(), 1u);
    EXPECT_NE(Content(main), good);
}

TEST_F(AreaCheckTest, ACheckWaitsForTheEndOfASave)
{
    ASSERT_NE(DEP_VsCommCBInsert(uiLrID(), 0, pstLocal), nullptr);
    ASSERT_EQ(DEP_SetDoingSaveOpFlag(uiLrID(), 0, 1), CFG_OK);
    EXPECT_EQ(CFG_ExecMasterAndBackupCfgFileVerify(pstLocal), CFG_ERR_SYSTEM_BUSY);
    EXPECT_FALSE(Exists(backup));
    ASSERT_EQ(DEP_SetDoingSaveOpFlag(uiLrID(), 0, 0), CFG_OK);
}

TEST_F(AreaCheckTest, ACopyThatFailsRaisesTheAlarm)
{
    pstLocal->stVerifyMock.uiCopyFails = 1;
    EXPECT_EQ(Check(), 1u);
    pstLocal->stVerifyMock.uiBackupPath = 2; // no backup area: the good main copy is enough
    EXPECT_EQ(Check(), 0u);
    pstLocal->stVerifyMock.uiOwnCfg = 2;
    EXPECT_EQ(Check(), 1u);
}

} // namespace

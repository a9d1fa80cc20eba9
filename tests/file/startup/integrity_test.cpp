// Codes of startup files, and who hears of one that was changed outside the system.
#include "file/startup/integrity.h"

#include <filesystem>

#include "frame/failure.h"
#include "platform/log/alarm.h"
#include "tests/file/startup_files.h"

namespace
{

constexpr uint32_t EVENT_CHOSEN = 0x0815110F, EVENT_RESTORED = 0x08151110;

TEST_F(ComponentTest, AChangedStartupFileIsReported)
{
    struct {
        uint32_t uiVrID, uiCheckRet, uiChosen;
        uint8_t ucRole;
        const char *szBootMenu;
        uint32_t uiChosenEvents, uiRestoredEvents;
        const char *szAlarm; // reason and virtual system
    } const astCase[] = {
        {0, DEP_HMAC_TEXT_WRONG, 1, 0, "0", 1, 0, nullptr},
        {0, DEP_HMAC_TEXT_WRONG, 0, 0, "0", 0, 1, "1,0"},
        {5, CFG_HMAC_DEF_CFG_WRONG, 0, 0, "1", 0, 1, "0,5"},
        {0, DEP_HMAC_BOTH_WRONG, 0, 0, "1", 0, 1, nullptr}, // the operator chose it in the boot menu
        {0, DEP_HMAC_TEXT_WRONG, 0, 1, "0", 0, 0, nullptr}, // the active board reports
        {0, DEP_HMAC_NONE, 0, 0, "0", 0, 0, nullptr},
    };
    ASSERT_TRUE(DEP_NeedHmacChk());
    for (const auto &stCase : astCase) {
        PLT_LogReset();
        setenv("SET_CFG_FILE_STATUS", stCase.szBootMenu, 1);
        pstLocal->stBackupCb.HaRole = stCase.ucRole;
        const std::string what = std::to_string(stCase.uiVrID) + " " + std::to_string(stCase.uiCheckRet);
        EXPECT_EQ(CFG_GenerateAlarmByHmacChkRes(stCase.uiVrID, stCase.uiCheckRet, stCase.uiChosen, pstLocal), CFG_OK);
        EXPECT_EQ(PLT_LogCount(PLT_SINK_EVENT, EVENT_CHOSEN, nullptr), stCase.uiChosenEvents) << what;
        EXPECT_EQ(PLT_LogCount(PLT_SINK_EVENT, EVENT_RESTORED, nullptr), stCase.uiRestoredEvents) << what;
        EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_STARTUP_INTEGRITY, stCase.szAlarm), stCase.szAlarm ? 1u : 0u) << what;
    }
    unsetenv("SET_CFG_FILE_STATUS");
}

// A startup file may be packed together with the databases of applications.
TEST_F(StartupFilesTest, TheFileInAPackageIsCheckedAndSigned)
{
    std::filesystem::create_directories(Real("data/pack"));
    const std::string package = Path("package.dat");
    auto Check = [&] {
        uint32_t uiCheckRet = 0,
                 uiRet = CFG_ChkAndRefreshStartupFileHmac(uiLrID(), 0, "package.dat", &uiCheckRet, pstLocal);
        return uiRet ? uiRet : uiCheckRet;
    };
    auto Pack = [&] {
        ASSERT_EQ(KEL_Zip("data/pack", "data/packed.zip", 0, 0), CFG_OK);
        ASSERT_EQ(KEL_Rename("data/packed.zip", package.c_str()), CFG_OK);
    };
    Put("data/pack/mine.cfg", "#\nsysname x\n");
    Put("data/pack/appconf.zip", "databases");
    Pack();
    EXPECT_EQ(Check(), DEP_HMAC_NONE);
    EXPECT_EQ(Check(), CFG_OK);
    ASSERT_EQ(KEL_Unzip(package.c_str(), "data/pack", 0), CFG_OK);
    EXPECT_EQ(Content("data/pack/appconf.zip"), "databases");
    Put("data/pack/mine.cfg", "sysname y\n" + Content("data/pack/mine.cfg"));
    Pack();
    EXPECT_EQ(Check(), DEP_HMAC_TEXT_WRONG);
}

} // namespace

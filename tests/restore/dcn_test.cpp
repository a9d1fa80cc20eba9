// A board that starts with the configuration of its management network alone.
#include "platform/log/alarm.h"
#include "tests/fixture/component.h"

#include "debug/alarm/active_alarm.h"
#include "frame/time/file_text_time.h"
#include "platform/system/archive.h"
#include "restore/dcn.h"

namespace
{

// Outside the fixture because the function below, which reads them, has no way to reach a test
// object.
uint32_t uiProductMode, uiProductResult; // what the product wants

} // namespace

// Stands in for the product's function, so it needs external linkage and cannot lie in the unnamed
// namespace. The mode is filled in even when the result is an error, so a caller has to look at
// the result first.
extern "C" uint32_t QEB_GetCfgRestoreMode(uint32_t *puiMode)
{
    *puiMode = uiProductMode;
    return uiProductResult;
}

namespace
{

constexpr uint32_t MINUTE = 60000, LOG_REMINDER = 0x08151039;

class DcnTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        // The reminders are counted from the start of each test, so lines of earlier tests have to
        // go.
        PLT_LogReset();
    }
    void TearDown() override
    {
        uiProductMode = uiProductResult = 0; // the program's other tests start boards, too
        ComponentTest::TearDown();
    }
    void Prepare(uint32_t uiMode)
    {
        uiProductMode = uiMode;
        EXPECT_EQ(CFG_PrepareDcnStartup(0, 0, pstLocal), CFG_OK);
    }
    static uint32_t Reminders() { return PLT_LogCount(PLT_SINK_EVENT, LOG_REMINDER, nullptr); }
    static bool Logged(const char *szText) { return PLT_LogCount(0, 0, szText) > 0; }
};

TEST_F(DcnTest, TheProductChoosesTheMode)
{
    // The index is the product's number, the entry the mode that follows from it: 1 gives
    // CFG_DCN_PROTECT, 3 gives CFG_DCN_NULL. Numbers 4 and 6 fall back to normal.
    const uint8_t MODES[] = {CFG_DCN_NORMAL, CFG_DCN_PROTECT,   CFG_DCN_DELETE, CFG_DCN_NULL,
                             CFG_DCN_NORMAL, CFG_DCN_UV_UPDATE, CFG_DCN_NORMAL};
    for (uint32_t uiMode = 0; uiMode < std::size(MODES); ++uiMode) {
        Prepare(uiMode);
        EXPECT_EQ(pstLocal->DcnStartupMode, MODES[uiMode]) << uiMode;
    }
    // Number 1 would mean protection, but the product's call fails, so its number does not count
    // and the start is a normal one.
    uiProductResult = 1;
    Prepare(1);
    EXPECT_EQ(pstLocal->DcnStartupMode, CFG_DCN_NORMAL);
}

TEST_F(DcnTest, AnEmptyStartDeletesTheStartupFileInBothAreas)
{
    constexpr char MAIN[] = "home/x.cfg", BACKUP[] = "../runbak/home/x.cfg", OTHER[] = "home/y.cfg";
    for (const char *szPath : {MAIN, BACKUP, OTHER})
        Put(szPath, "text");
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "x.cfg", pstLocal), CFG_OK);
    // Mode 1 first, to show that preparing alone deletes nothing; with mode 3 both copies go, and
    // a file that is not the startup file stays.
    Prepare(1);
    EXPECT_TRUE(Exists(MAIN) && Exists(BACKUP));
    Prepare(3);
    EXPECT_FALSE(Exists(MAIN) || Exists(BACKUP));
    EXPECT_TRUE(Exists(OTHER));
}

TEST_F(DcnTest, TheProtectionEndsAfterTwoHours)
{
    // The order matters: the preparation chooses the mode, and the execution acts on that mode and
    // on the role. The active board raises the alarm and reminds at once.
    Prepare(1);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    EXPECT_EQ(CFG_ExecDcnStartup(pstLocal), CFG_OK);
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_DBMS_PROTECT_NODE, nullptr), 1u);
    EXPECT_EQ(Reminders(), 1u);
    PLT_Advance(119 * MINUTE);
    // One reminder at the beginning and one every three minutes: 1 + 119 / 3 = 1 + 39 = 40. The
    // next minute completes the 120 of the protection.
    EXPECT_EQ(Reminders(), 1u + 119 / 3);
    EXPECT_FALSE(Logged("dcn protect timeout"));
    PLT_Advance(MINUTE);
    EXPECT_TRUE(Logged("dcn protect timeout"));
}

// The standby knows since when the other board has been protected.
TEST_F(DcnTest, ANewActiveBoardGoesOnWithTheTimeThatIsLeft)
{
    Prepare(1);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    EXPECT_EQ(CFG_ExecDcnStartup(pstLocal), CFG_OK);
    EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_DBMS_PROTECT_NODE, nullptr), 0u);
    // The start is noted by hand. As standby the board raises no alarm and reminds nobody, however
    // much time passes.
    ASSERT_EQ(CFG_GetSecondNow(&pstLocal->stRestore.uiDcnProtectStart, nullptr), CFG_OK);
    PLT_Advance(110 * MINUTE);
    EXPECT_EQ(Reminders(), 0u);

    EXPECT_EQ(CFG_RestartDcnProtect(pstLocal), CFG_OK);
    // 120 - 110 = 10 minutes are left, and the timer gets these and not the full two hours.
    EXPECT_EQ(pstLocal->stRestore.stDcnProtectTimer.stPara.uiTimeoutLen, 10 * MINUTE);
    PLT_Advance(9 * MINUTE);
    // Nine minutes at one reminder every three: 9 / 3 = 3.
    EXPECT_EQ(Reminders(), 3u);
    EXPECT_FALSE(Logged("dcn restart protect timeout"));
    // Now 110 + 9 + 2 = 121 minutes have passed since the noted start, one more than the
    // protection lasts.
    PLT_Advance(2 * MINUTE);
    CFG_RestartDcnProtect(pstLocal); // too late
    EXPECT_TRUE(Logged("dcn restart protect timeout"));
}

TEST_F(DcnTest, AFileOfTheManagementNetworkAloneIsKnownByItsBegin)
{
    const std::string mark = "!Dcn configuration\r\n";
    // The mark need not be the first line, but it has to come early: 1100 characters before it are
    // too many. The .txt file has the mark at its very start and is still refused, for its
    // extension.
    Put("home/begin.cfg", "!Version\r\n" + mark + "port\r\n");
    Put("home/late.cfg", std::string(1100, '!') + "\r\n" + mark);
    Put("home/begin.txt", mark);
    // Packed into the archive by the next line, to show that an archive is judged by the
    // configuration inside it.
    Put("home/pack/qebcfg.cfg", mark);
    ASSERT_EQ(KEL_ZipSetComment(Real("home/pack").c_str(), Real("home/begin.zip").c_str(), 1, 1, 1, ""), CFG_OK);
    const struct {
        const char *szPath;
        bool bDcn;
    } CASES[] = {{"home/begin.cfg", true},
                 {"home/begin.zip", true},
                 {"home/late.cfg", false},
                 {"home/begin.txt", false},
                 {"home/none.cfg", false}};
    // A file that does not exist gives false like an unmarked one; there is no separate error.
    for (const auto &stCase : CASES)
        EXPECT_EQ(CFG_IsDcnConfiguration(stCase.szPath, pstLocal), stCase.bDcn) << stCase.szPath;
}

} // namespace

// The history of starts survives restarts, and no more than its newest part is kept.
#include "file/startup/startup_info.h"

#include "debug/registration.h"
#include "restore/source/chain.h"
#include "tests/fixture/component.h"

namespace
{

constexpr char FILE_PATH[] = "data/startupInfo";
constexpr uint32_t TYPE = 155;

class StartupInfoTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        ASSERT_EQ(CFG_DBG_RegisteDebugInfo(pstLocal), CFG_OK);
    }
    void TearDown() override
    {
        CFG_DBG_UnRegisteDebugInfo(pstLocal);
        ComponentTest::TearDown();
    }
    // A start of the board; the number of starts in the file afterwards.
    uint32_t Start(const std::string &version, uint32_t uiRestoreType = CFG_RESTORE_FROM_DB)
    {
        CMF_ResetDebugInfo(TYPE); // it went with the process
        PLT_SysSet("rpm", "version", version.c_str());
        pstLocal->uiFinalRestoreType = uiRestoreType;
        EXPECT_EQ(CFG_DBG_UpdateStartupInfoRec(pstLocal), CFG_OK);
        const std::string file = Content(FILE_PATH);
        EXPECT_EQ((file.size() - sizeof(CFG_STARTUP_INFO_HEAD)) % sizeof(CFG_STARTUP_INFO_REC), 0u);
        EXPECT_EQ((file.size() - sizeof(CFG_STARTUP_INFO_HEAD)) / sizeof(CFG_STARTUP_INFO_REC), file[9]);
        return static_cast<uint8_t>(file[9]);
    }
    std::string Oldest()
    {
        void *pvCursor = nullptr;
        return static_cast<CFG_STARTUP_INFO_REC *>(CMF_DebugInfoFirst(TYPE, &pvCursor))->currPkgVersion;
    }
};

TEST_F(StartupInfoTest, OnlyADifferentStartIsAdded)
{
    EXPECT_EQ(Start("V1"), 1u);
    EXPECT_EQ(Start("V1"), 1u);
    EXPECT_EQ(Start("V1", CFG_RESTORE_FROM_TEXT), 2u);
    for (uint32_t i = 0; i < CFG_STARTUP_INFO_NUM; ++i)
        EXPECT_LE(Start("V2." + std::to_string(i)), CFG_STARTUP_INFO_NUM);
    EXPECT_EQ(Oldest(), "V2.0");
    char szText[16384] = "";
    EXPECT_EQ(PLT_DebugShow(TYPE, nullptr, szText, sizeof(szText)), CFG_OK);
    EXPECT_NE(strstr(szText, "V2.19"), nullptr);
    EXPECT_NE(strstr(szText, "RESTORE_FROM_DB"), nullptr);
}

TEST_F(StartupInfoTest, ADamagedFileBeginsAnew)
{
    Start("V1");
    Start("V2");
    const std::string good = Content(FILE_PATH);
    std::string other = good;
    other[0] = '9';
    for (const std::string &bad : {good.substr(0, good.size() - 1), good.substr(0, 11), other, std::string()}) {
        Put(FILE_PATH, bad);
        EXPECT_EQ(Start("V3"), 1u) << bad.size();
    }
}

TEST_F(StartupInfoTest, AFileOfTheOtherByteOrderIsRead)
{
    Start("V1", CFG_RESTORE_FROM_TEXT);
    std::string file = Content(FILE_PATH);
    file[8] = 0;
    CFG_STARTUP_INFO_REC stRec;
    memcpy(&stRec, &file[sizeof(CFG_STARTUP_INFO_HEAD)], sizeof(stRec));
    CFG_BO_DATA_ReversestartupInfo(&stRec);
    memcpy(&file[sizeof(CFG_STARTUP_INFO_HEAD)], &stRec, sizeof(stRec));
    Put(FILE_PATH, file);
    EXPECT_EQ(Start("V1", CFG_RESTORE_FROM_TEXT), 1u);
    EXPECT_EQ(Start("V1", CFG_RESTORE_FROM_DB), 2u);
}

} // namespace

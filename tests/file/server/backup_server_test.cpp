// Saved configurations on their way to servers.
#include "file/save/background_save.h"
#include "file/server/backup_server.h"

#include <gmock/gmock.h>

#include "file/inner_transaction.h"
#include "file/save/automatic_save.h"
#include "file/server/periodic_backup.h"
#include "file/server/server_transfer.h"
#include "platform/system/startup.h"
#include "query/action.h"
#include "tests/file/own_requests.h"

namespace
{

class BackupServers : public OwnRequests
{
protected:
    void SetUp() override
    {
        OwnRequests::SetUp();
        setenv("TZ", "UTC", 1);
        strcpy(pstDomain->szSysName, "lab:1/a");
        ASSERT_EQ(CFG_BackupServerInit(0, pstLocal), CFG_OK);
    }
    void Configure(uint32_t uiIndex)
    {
        CFG_BACKUP_SERVER_REC stRec{.uiIndex = uiIndex, .uiIpv4 = 0x0A000001 + uiIndex, .uiTransferType = 3};
        strcpy(stRec.szUser, "backup");
        strcpy(stRec.szPassword, "%^%#secret%^%#");
        strcpy(stRec.szRemotePath, "store");
        EXPECT_EQ(CFG_BackupServerSet(&stRec, pstLocal), CFG_OK);
    }
    // Answers the only request, which is a transfer, and tells to which server it went.
    uint32_t Transfer(uint32_t uiRet)
    {
        auto requests = Asked();
        EXPECT_EQ(requests.size(), 1u);
        if (requests.size() != 1 || requests[0].uiClassId != CFG_ACTION_TRANSFILE)
            return UINT32_MAX;
        last = requests[0].As<CFG_QVCM_TRANSFILE_REC>();
        Answer(requests[0], uiRet);
        return last.uiServIpv4 - 0x0A000001;
    }
    CFG_QVCM_TRANSFILE_REC last{};
};

TEST_F(BackupServers, EachServerGetsAnAutomaticSaveOnce)
{
    CFG_SetNextStartupFile(0, 0, "mine.cfg", pstLocal);
    Put("home/mine.cfg", "port port1\n");
    for (uint32_t uiIndex : {1, 3, 4})
        Configure(uiIndex);
    auto Start = [this](uint32_t uiConfigId) {
        Settings().uiSaveType = 0;
        Settings().uiLastConfigId = uiConfigId;
        return CFG_TransFile2BackupServerStart(&Settings(), pstLocal);
    };
    ASSERT_TRUE(Start(5));
    EXPECT_EQ(Transfer(CFG_OK), 1u);
    EXPECT_STREQ(last.acUserName, "backup");
    EXPECT_STREQ(last.acPasswd, "%^%#secret%^%#");
    EXPECT_THAT(std::string(last.szDstFile),
                testing::AllOf(testing::StartsWith("store/2"), testing::EndsWith(".lab-1-a.zip")));
    EXPECT_TRUE(Exists(std::string("home/") + last.szSrcFile));
    EXPECT_EQ(Transfer(CFG_ERR_TRANSFILE_FAILED), 3u);
    EXPECT_EQ(Transfer(CFG_OK), 4u);
    EXPECT_FALSE(Settings().bSending);
    EXPECT_FALSE(Exists(std::string("home/") + last.szSrcFile));

    ASSERT_TRUE(Start(5)); // only the one that failed
    EXPECT_EQ(Transfer(CFG_OK), 3u);
    ASSERT_TRUE(Start(5));
    EXPECT_TRUE(Asked().empty());
    EXPECT_FALSE(Settings().bSending);

    ASSERT_TRUE(Start(6));
    ASSERT_EQ(Asked().size(), 1u);
    CFG_DestroyAutoSaveCB(&Settings(), pstLocal);
    EXPECT_FALSE(Settings().bSending);
    EXPECT_TRUE(Asked().empty()); // no other server
}

TEST_F(BackupServers, AServerHasOneOfFivePlaces)
{
    CFG_BACKUP_SERVER_REC stRec{.uiIndex = 5};
    EXPECT_EQ(CFG_BackupServerSet(&stRec, pstLocal), CFG_ERR_OVER_MAX_BACKUP_SERVER_NUM);
    EXPECT_EQ(CFG_BackupServerDelete(&stRec, pstLocal), CFG_OK);
    EXPECT_FALSE(CFG_BackupServerValid(0, pstLocal));
    Configure(2);
    EXPECT_TRUE(CFG_BackupServerValid(0, pstLocal));
    stRec.uiIndex = 2;
    EXPECT_EQ(CFG_BackupServerDelete(&stRec, pstLocal), CFG_OK);
    EXPECT_FALSE(CFG_BackupServerValid(0, pstLocal));
}

class MonthlyBackup : public BackupServers
{
protected:
    static constexpr uint32_t MINUTE = 60000;

    void SetUp() override
    {
        BackupServers::SetUp();
        const QEB_SYSTIME stBefore{.usYear = 2026, .ucMonth = 4, .ucDay = 5, .ucHour = 2, .ucMinute = 29};
        PLT_SetWallClock(&stBefore);
        const CFG_BACKUP_CYCLE_REC stRec{.ucKind = 1, .ucDay = 5, .ucHour = 2, .ucMinute = 30};
        ASSERT_EQ(CFG_BackupServerCycleSet(&stRec, pstLocal), CFG_OK);
    }
    CFG_BACKUP_CYCLE_CB &Cycle() const { return pstDomain->stCycleBackup; }
    void Save(uint32_t uiRet)
    {
        auto requests = Asked();
        ASSERT_EQ(requests.size(), 1u);
        ASSERT_EQ(requests[0].uiClassId, CFG_ACTION_SAVE);
        const auto stRec = requests[0].As<CFG_SAVE_REC>();
        EXPECT_EQ(stRec.ucSaveType, CFG_SAVE_TO_NETWORK);
        EXPECT_THAT(std::string(stRec.szFileName), testing::HasSubstr("/home/$_ftpclient/2026-04-05."));
        if (uiRet == CFG_OK)
            Put(stRec.szFileName, "saved");
        Answer(requests[0], uiRet);
    }
};

TEST_F(MonthlyBackup, ServersTakeTurnsUntilEachHasTheFileOrHasFailedSixTimes)
{
    Configure(0);
    Configure(3);
    PLT_Advance(50000);
    EXPECT_TRUE(Asked().empty());
    PLT_Advance(20000);
    Save(CFG_OK);
    std::vector<uint32_t> asked;
    for (int i = 0; i < 8; ++i)
        asked.push_back(Transfer(i == 3 ? CFG_OK : CFG_ERR_TRANSFILE_FAILED));
    EXPECT_EQ(asked, (std::vector<uint32_t>{0, 3, 0, 3, 0, 0, 0, 0}));
    EXPECT_EQ(Cycle().uiState, CFG_BACKUP_CYCLE_IDLE);
    EXPECT_FALSE(Exists("home/$_ftpclient"));
    PLT_Advance(24 * 60 * MINUTE); // not again in that minute, nor on the next day
    EXPECT_TRUE(Asked().empty());
}

TEST_F(MonthlyBackup, AFailedSaveIsTriedSixTimes)
{
    Configure(0);
    PLT_Advance(70000);
    for (int i = 0; i < 6; ++i) {
        Save(CFG_ERR_SAVE_FAILED);
        PLT_Advance(CFG_BACKUP_AGAIN_MS);
    }
    EXPECT_TRUE(Asked().empty());
    EXPECT_EQ(Cycle().uiState, CFG_BACKUP_CYCLE_IDLE);
    EXPECT_NE(Cycle().pstTimer, nullptr); // next month
}

TEST_F(MonthlyBackup, ADeletedScheduleEndsWithItsRound)
{
    Configure(0);
    PLT_Advance(70000);
    const CFG_BACKUP_CYCLE_REC stRec{.ucKind = 1};
    EXPECT_EQ(CFG_BackupServerCycleDelete(&stRec, pstLocal), CFG_OK);
    Save(CFG_OK);
    EXPECT_EQ(Transfer(CFG_OK), 0u);
    EXPECT_EQ(Cycle().pstTimer, nullptr);
    CFG_ActiveBackUpServerFunc(pstLocal); // a switch-over does not bring it back
    EXPECT_EQ(Cycle().pstTimer, nullptr);
}

} // namespace

// What a commit and a restore do to the configuration's identifiers, and who is told.
#include "frame/state/configuration_id.h"

#include "frame/state/change_report.h"
#include "tests/fixture/component.h"
#include "vs/description.h"

namespace
{

// Checks how a commit moves the configuration's numbers and how changes are reported.
// CFG_UpdateConfigID keeps the number in pstLocal, in the database and in the virtual systems, so
// these tests create a database and three virtual systems first. CFG_UpdateVsConfigID decides
// which virtual systems a session's changes count for. The report tests need no database: they set
// the state to ready, empty the log and count the events that recording and reporting leave there.
// Two small tests without a fixture cover the list of changed virtual systems and the conversion
// of terminal addresses.
class ConfigurationIdTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        ASSERT_EQ(CFG_MakeNameForRDB(pstLocal->uiLrID, 0, szName), CFG_OK);
        ASSERT_EQ(CMF_TPC_CreateDB(szName, "", nullptr, pstLocal), CFG_OK);
        // The database starts with a description that is all zero; FlowId later reads the number
        // back through the database's private information.
        static CFG_VS_RDB_DESC stDesc{};
        ASSERT_EQ(CMF_TPC_SetDBDesc(szName, reinterpret_cast<uint8_t *>(&stDesc), sizeof(stDesc)), CFG_OK);
        for (uint32_t uiVsId : {0, 1, 2})
            ASSERT_NE(DEP_VsCommCBInsert(pstLocal->uiLrID, uiVsId, pstLocal), nullptr);
    }
    void TearDown() override
    {
        // One test has dropped the database itself by then, so the result is not looked at.
        CMF_TPC_DropDB(szName, 1);
        ComponentTest::TearDown();
    }
    // Reads from the database and not from pstLocal, so it shows what a commit has really stored.
    uint32_t FlowId()
    {
        uint32_t uiFlowId = 0;
        EXPECT_EQ(CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &uiFlowId, nullptr, pstLocal), CFG_OK);
        return uiFlowId;
    }
    char szName[64];
};

// The third argument decides whether uiSyncDiffConfigID follows: with 0 it stays 0, with 1 it
// becomes the new number.
TEST_F(ConfigurationIdTest, CommitsCountOnInTheDatabaseAndBeginAnewAfterTheLastNumber)
{
    const uint32_t uiLr = pstLocal->uiLrID;
    EXPECT_EQ(CFG_UpdateConfigID(uiLr, 0, 0, pstLocal), CFG_OK);
    EXPECT_EQ(pstLocal->uiConfigID, 1u);
    EXPECT_EQ(pstLocal->uiSyncDiffConfigID, 0u);
    EXPECT_EQ(FlowId(), 1u);

    // After the largest number the next one here is 2, not 0. Virtual system 2 is given 77
    // beforehand, so the loop shows that its old number is overwritten, not counted on.
    pstLocal->uiConfigID = UINT32_MAX;
    DEP_VsConfigIDSet(uiLr, 2, 77);
    EXPECT_EQ(CFG_UpdateConfigID(uiLr, 0, 1, pstLocal), CFG_OK);
    EXPECT_EQ(pstLocal->uiConfigID, 2u);
    EXPECT_EQ(pstLocal->uiSyncDiffConfigID, 2u);
    EXPECT_EQ(FlowId(), 2u);
    for (uint32_t uiVsId : {0, 1, 2}) {
        EXPECT_EQ(DEP_VsConfigIDGet(uiLr, uiVsId), 2u);
        EXPECT_EQ(DEP_VsUserConfigIDGet(uiLr, uiVsId), 2u);
        EXPECT_EQ(DEP_VsLastLsConfigIDGet(uiLr, uiVsId), 2u);
    }
}

// The number in memory must not run ahead of the database: the update fails and 5 stays. An
// unknown logical system has an error of its own.
TEST_F(ConfigurationIdTest, CommitThatTheDatabaseCannotKeepLeavesTheNumber)
{
    pstLocal->uiConfigID = 5;
    CMF_TPC_DropDB(szName, 1);
    EXPECT_NE(CFG_UpdateConfigID(pstLocal->uiLrID, 0, 0, pstLocal), CFG_OK);
    EXPECT_EQ(pstLocal->uiConfigID, 5u);
    EXPECT_EQ(CFG_UpdateConfigID(pstLocal->uiLrID + 1, 0, 0, pstLocal), CFG_ERR_LRVR_NOT_EXSIT);
}

// The fifth argument tells the two kinds of change apart. With 0 the user identifier moves along
// with the general one; with 1 only the general one grows. The list returns the single virtual
// system concerned.
TEST_F(ConfigurationIdTest, OnlyUsersMoveTheUsersIdentifier)
{
    const uint32_t uiLr = pstLocal->uiLrID;
    uint32_t auiVsId[CFG_VSLIST_MAX], uiNum = 0;
    AddSession(100);
    CFG_UpdateVsConfigID(100, 9, auiVsId, &uiNum, 0, pstLocal);
    EXPECT_EQ(uiNum, 1u);
    EXPECT_EQ(auiVsId[0], 0u);
    const uint32_t uiUser = DEP_VsUserConfigIDGet(uiLr, 0), uiAll = DEP_VsConfigIDGet(uiLr, 0);
    EXPECT_EQ(uiUser, uiAll);
    CFG_UpdateVsConfigID(100, 10, auiVsId, &uiNum, 1, pstLocal);
    EXPECT_EQ(DEP_VsUserConfigIDGet(uiLr, 0), uiUser);
    EXPECT_GT(DEP_VsConfigIDGet(uiLr, 0), uiAll);
}

// The session belongs to a virtual system with its own configuration, so its first update leaves
// the logical system's number alone. Once a change in the sharing virtual system is recorded for
// that session, the next update adds exactly 1. The list of changed systems may be left out, as
// both calls do.
TEST_F(ConfigurationIdTest, ChangeOfASharingVirtualSystemCountsForTheLogicalSystem)
{
    constexpr uint32_t SHARING = 1, OWN = 2;
    const uint32_t uiLr = pstLocal->uiLrID, uiBefore = DEP_VsUserConfigIDGet(uiLr, 0);
    pstLocal->uiSupportVs = 1;
    DEP_VsCommCBGet(uiLr, OWN)->uiVsMode = 1;
    AddSession(100, OWN);
    CFG_UpdateVsConfigID(100, 9, nullptr, nullptr, 0, pstLocal);
    EXPECT_EQ(DEP_VsUserConfigIDGet(uiLr, 0), uiBefore);
    DEP_AddBuildrunHaTopInstance(SHARING, 2, 0x100, 7, 100);
    CFG_UpdateVsConfigID(100, 10, nullptr, nullptr, 0, pstLocal);
    EXPECT_EQ(DEP_VsUserConfigIDGet(uiLr, 0), uiBefore + 1);
    DEP_ClearBuildrunHaBySessionId(100);
}

TEST(ChangedVirtualSystems, AreListedOnceAndNoMoreThanFit)
{
    uint32_t auiVsId[CFG_VSLIST_MAX + 1] = {}, uiNum = 0;
    // A guard behind the last permitted entry: it must survive 60 calls with 30 different numbers.
    auiVsId[CFG_VSLIST_MAX] = 0xABCD;
    for (uint32_t uiVsId = 0; uiVsId < 30; ++uiVsId)
        for (int iTwice = 0; iTwice < 2; ++iTwice)
            CFG_AddVSId2Array(uiVsId, auiVsId, &uiNum);
    EXPECT_EQ(uiNum, CFG_VSLIST_MAX);
    // The last entry holds its own index, so the numbers were stored in order and without repeats.
    EXPECT_EQ(auiVsId[CFG_VSLIST_MAX - 1], CFG_VSLIST_MAX - 1);
    EXPECT_EQ(auiVsId[CFG_VSLIST_MAX], 0xABCDu);
}

// SetUp allows reports and empties the log, so the counts begin at zero in each test.
class ChangeReportTest : public ComponentTest
{
protected:
    static constexpr uint32_t CHANGE_EVENT = 0x081510FB;
    void SetUp() override
    {
        ComponentTest::SetUp();
        pstLocal->DbmsState = CFG_PARTNER_DATA_READY;
        PLT_LogReset();
    }
    CFG_SESSION_CB *Session(uint16_t usId, const char *szUser)
    {
        CFG_SESSION_CB *pstSession = AddSession(usId);
        strcpy(pstSession->aucUserName, szUser);
        return pstSession;
    }
    static uint32_t Reports(const char *szText = nullptr) { return PLT_LogCount(PLT_SINK_EVENT, CHANGE_EVENT, szText); }
};

// Changes are collected per user. Two by anna give no report until bert changes something; bert's
// own comes out when the running change is reported. A second request finds nothing more, which
// leaves two in total.
TEST_F(ChangeReportTest, ChangeIsReportedWhenSomebodyElseChanges)
{
    CFG_SESSION_CB *pstAnna = Session(100, "anna"), *pstBert = Session(101, "bert");
    CFG_RecordConfigChangeInfo(pstAnna, pstDomain, pstLocal);
    CFG_RecordConfigChangeInfo(pstAnna, pstDomain, pstLocal);
    EXPECT_EQ(Reports(), 0u);
    CFG_RecordConfigChangeInfo(pstBert, pstDomain, pstLocal);
    EXPECT_EQ(Reports("anna"), 1u);
    CFG_ReportNetconfRunningChange(pstDomain, pstLocal);
    CFG_ReportNetconfRunningChange(pstDomain, pstLocal);
    EXPECT_EQ(Reports("bert"), 1u);
    EXPECT_EQ(Reports(), 2u);
}

// A change made too early is dropped, not put off: making the data ready afterwards brings no
// report.
TEST_F(ChangeReportTest, NobodyIsToldBeforeTheDataAreReady)
{
    pstLocal->DbmsState = CFG_DBMS_WAIT_FIRST_BUILDRUN;
    CFG_RecordConfigChangeInfo(Session(100, "anna"), pstDomain, pstLocal);
    CFG_ReportNetconfStartupChange(100, 0, pstLocal);
    pstLocal->DbmsState = CFG_PARTNER_DATA_READY;
    CFG_ReportNetconfRunningChange(pstDomain, pstLocal);
    EXPECT_EQ(Reports(), 0u);
}

TEST_F(ChangeReportTest, StartupChangeNamesTheUserForWhomASessionWorks)
{
    CFG_SESSION_CB *pstTemporary = Session(100, "helper");
    // With an original session number set, the report takes the name from aucOrgUserName. Session
    // 7 itself need not exist.
    pstTemporary->usOrgSsnId = 7;
    strcpy(pstTemporary->aucOrgUserName, "anna");
    CFG_ReportNetconfStartupChange(100, 0, pstLocal);
    EXPECT_EQ(Reports("anna"), 1u);
    EXPECT_EQ(Reports("helper"), 0u);
}

// The first word chooses the family: 16 takes one word as IPv4, 17 takes four words as IPv6, and 3
// gives neither. The same structure is used three times, so the last call also shows that the IPv6
// mark is taken back.
TEST(TerminalAddress, IsOfOneFamilyOrNone)
{
    const uint32_t auiV4[] = {16, 0x0A000001, 0, 0, 0}, auiV6[] = {17, 1, 2, 3, 4}, auiNone[] = {3, 1, 2, 3, 4};
    CFG_TERMINAL_ADDR stAddr;
    CFG_TerminalInfo2IPV4IPV6(auiV4, &stAddr);
    EXPECT_EQ(stAddr.uiIpv4, 0x0A000001u);
    EXPECT_EQ(stAddr.ucIsIpv6, 0);
    CFG_TerminalInfo2IPV4IPV6(auiV6, &stAddr);
    EXPECT_EQ(memcmp(stAddr.aucIpv6, &auiV6[1], 16), 0);
    EXPECT_EQ(stAddr.ucIsIpv6, 1);
    CFG_TerminalInfo2IPV4IPV6(auiNone, &stAddr);
    EXPECT_EQ(stAddr.uiIpv4, 0u);
    EXPECT_EQ(stAddr.ucIsIpv6, 0);
}

} // namespace

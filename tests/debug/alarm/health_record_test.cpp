// Health records: what an operator reads, and the switches.
#include "debug/alarm/health_record.h"

#include "frame/queue/message_context.h"
#include "restore/source/chain.h"
#include "tests/fixture/component.h"

namespace
{

class HealthRecordTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        // Records and switches are both kept with the registered information, so registering comes
        // before any test body, and unregistering before the base class drops pstLocal.
        ASSERT_EQ(CFG_PADS_RegisterPadsInfo(pstLocal), CFG_OK);
    }
    void TearDown() override
    {
        CFG_PADS_UnRegisterPadsInfo(pstLocal);
        ComponentTest::TearDown();
    }
    // The newest record of a type.
    static std::string Last(uint32_t uiType)
    {
        void *pvCursor = nullptr;
        // Gives "none" when the type isn't registered or has no record yet, which keeps that apart
        // from a record whose text is empty.
        CMF_PADS_INFO *pstInfo = CMF_PADS_GetPadsInfo(uiType);
        auto *pstRec =
            pstInfo ? static_cast<CMF_PADS_REC *>(CMF_DebugInfoListLast(&pstInfo->stList, &pvCursor)) : nullptr;
        return pstRec ? pstRec->szText : "none";
    }
};

TEST_F(HealthRecordTest, RecordsTellWhatHappened)
{
    uint32_t uiVrID = 3;
    CMF_InsertPadsInfo(CFG_PADS_RESTORE_FAIL, &uiVrID, CFG_RESTORE_FROM_TEXT, CFG_RECOVER_OPEN_FAILED, pstLocal);
    // Position 0 means that the text begins like this; what follows the restore type is left open.
    EXPECT_EQ(Last(CFG_PADS_RESTORE_FAIL).find("Failed to restore system configurations.(VsId=3, RestoreType="), 0u);
    // Kind 12 still makes a record, but one with empty text, so the newest is no longer the one
    // from above.
    CMF_InsertPadsInfo(CFG_PADS_RESTORE_FAIL, &uiVrID, 12, CFG_RECOVER_OPEN_FAILED, pstLocal);
    EXPECT_EQ(Last(CFG_PADS_RESTORE_FAIL), "") << "no such kind of restore";
    char szLong[4000];
    memset(szLong, 'x', sizeof(szLong) - 1);
    szLong[sizeof(szLong) - 1] = '\0';
    CMF_InsertPadsInfo(CFG_PADS_UNZIP_FAIL, szLong, 1, 0, pstLocal);
    EXPECT_LT(Last(CFG_PADS_UNZIP_FAIL).size(), 1024u);
}

TEST_F(HealthRecordTest, SwitchesAreOnOffOrNotConfigured)
{
    // A reference to the live handle, so each check below sees what the call before it has
    // changed.
    const CMF_PADS_HANDLE &stHandle = *CMF_PADS_GetPadsHandle();
    // 3 is neither on nor off. Setting it switches off, while restoring the same value switches
    // on.
    uint32_t uiSwitch = 3;
    EXPECT_EQ(CFG_PADS_SetPadsSwitch(uiSwitch, pstLocal), CFG_OK);
    EXPECT_EQ(stHandle.usSwitch, CFG_PADS_OFF);
    EXPECT_EQ(CFG_RestoreVPadsSwitch(&uiSwitch, pstLocal), CFG_OK);
    EXPECT_EQ(stHandle.usSwitch, CFG_PADS_ON) << "stored values count by being there";

    CFG_PADS_APP_SWITCH_REC stApp{CFG_PADS_APP_CLI, 1};
    EXPECT_EQ(CFG_RestoreVPadsAppSwitch(&stApp, pstLocal), CFG_OK);
    EXPECT_EQ(stHandle.usCliSwitch, CFG_PADS_ON);
    // Deleting brings the field to 0, which stands for not configured.
    CFG_PADS_DeleteAppPadsSwitch(&stApp, pstLocal);
    EXPECT_EQ(stHandle.usCliSwitch, 0u);
}

} // namespace

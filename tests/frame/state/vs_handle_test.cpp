// The handles of virtual systems: their own, or the one that they share.
#include "frame/state/vs_handle.h"

#include "tests/fixture/component.h"
#include "vs/description.h"

namespace
{

// Checks which handle a virtual system gets for rollback, checkpoints, trial runs and clearing.
// SetUp creates one virtual system with its own configuration and one that shares, told apart by
// uiVsMode in their common blocks. The sharing one is served by the handle inside pstLocal, while
// the other has none until it is prepared.
constexpr uint32_t OWN = 7, SHARING = 3;

class VsHandleTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        for (uint32_t uiVsId : {SHARING, OWN}) {
            AddDomain(uiVsId);
            CFG_VS_COMM_CB *pstComm = DEP_VsCommCBInsert(pstLocal->uiLrID, uiVsId, pstLocal);
            ASSERT_NE(pstComm, nullptr);
            pstComm->uiVsMode = uiVsId == OWN;
        }
    }
};

// Only the own handle is created and deleted; the shared one is part of pstLocal and is still
// there after both deletions.
TEST_F(VsHandleTest, OwnHandleComesAndGoesWithItsVirtualSystem)
{
    EXPECT_EQ(CFG_GetCurRollbackHandle(SHARING, pstLocal), &pstLocal->stRollback.stShared);
    EXPECT_EQ(CFG_GetCurRollbackHandle(OWN, pstLocal), nullptr);
    ASSERT_EQ(CFG_PrepareRollbackHandle(OWN, pstLocal), CFG_OK);
    CFG_ROLLBACK_HANDLE *pstOwn = CFG_GetCurRollbackHandle(OWN, pstLocal);
    ASSERT_NE(pstOwn, nullptr);
    EXPECT_EQ(pstOwn->Worksession, CFG_SESSION_NONE);

    // A working session protects the handle from deletion. After the second deletion pstOwn no
    // longer points to anything usable.
    pstOwn->Worksession = 100; // a rollback runs
    CFG_DeleteAllVsRollbackHandle(pstLocal);
    EXPECT_EQ(CFG_GetVsRollbackHandle(OWN, pstLocal), pstOwn);
    pstOwn->Worksession = CFG_SESSION_NONE;
    CFG_DeleteAllVsRollbackHandle(pstLocal);
    EXPECT_EQ(CFG_GetCurRollbackHandle(OWN, pstLocal), nullptr);
    EXPECT_EQ(CFG_GetCurRollbackHandle(SHARING, pstLocal), &pstLocal->stRollback.stShared);
}

// The switch is on before anybody has set it, and switching it off for one virtual system leaves
// the other's alone.
TEST_F(VsHandleTest, CheckpointsAreTakenUntilSomebodySwitchesThemOff)
{
    EXPECT_EQ(CFG_GetVsSaveCkpSw(OWN, pstLocal), 1u);
    EXPECT_EQ(CFG_SetVsSaveCkpSw(OWN, 0, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_GetVsSaveCkpSw(OWN, pstLocal), 0u);
    EXPECT_EQ(CFG_GetVsSaveCkpSw(SHARING, pstLocal), 1u);
}

// Both sessions belong to the same virtual system, so it is the session number in the handle that
// decides.
TEST_F(VsHandleTest, TrialBelongsToOneSessionAndAMissingHandleDoesNotMatter)
{
    AddSession(100, SHARING);
    AddSession(101, SHARING);
    CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(SHARING, pstLocal);
    pstHandle->enTestrunState = CFG_TESTRUN_RUNNING;
    pstHandle->usSessionId = 100;
    EXPECT_TRUE(CFG_TestRun_IsTestrunSession(100, pstLocal));
    EXPECT_FALSE(CFG_TestRun_IsTestrunSession(101, pstLocal));
    // The call goes through the virtual systems and must pass over the one without a handle
    // instead of stopping there.
    CFG_SetTestrunForbidAlter(pstLocal, 1); // the virtual system of its own has none
    EXPECT_EQ(pstHandle->ucForbidAlter, 1);
}

TEST_F(VsHandleTest, ResultsOfClearingGoWhenTheHandleBeginsAnew)
{
    // The node is not freed here: once linked, it belongs to the list, and preparing the handle
    // empties that list.
    auto *pstResult = static_cast<DLL_NODE *>(calloc(1, 256));
    PLT_ListAddTail(&pstLocal->stClearPart.stShared.stRsltList, pstResult);
    EXPECT_EQ(CFG_PrepareClearPartHandle(SHARING, pstLocal), CFG_OK);
    EXPECT_EQ(pstLocal->stClearPart.stShared.stRsltList.uiCount, 0u);
}

} // namespace

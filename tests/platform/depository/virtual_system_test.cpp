// Control blocks of virtual systems: identifiers that tell what changed, running time, the
// candidate databases that wait for sessions.
#include <gtest/gtest.h>

#include <cstring>

#include "platform/depository/depository.h"

namespace
{

// Checks the control blocks that the depository keeps for each pair of logical and virtual system,
// and the buildrun records kept beside them. Tests insert blocks with DEP_VsCommCBInsert, change
// them through the interface or directly through the returned pointer, and read the result by the
// same pair of numbers. Time stands still unless a test moves it, so running times can be compared
// exactly. The fixture makes the clock manual before DEP_Init and gives it back after DEP_Destroy.
class VirtualSystems : public testing::Test
{
protected:
    void SetUp() override
    {
        PLT_ClockManual(true);
        ASSERT_EQ(DEP_Init(nullptr), 0u);
    }
    void TearDown() override
    {
        DEP_Destroy();
        PLT_ClockManual(false);
    }
};

TEST_F(VirtualSystems, CountChangesOfUsersAndOfTheSystem)
{
    for (uint32_t vs : {0, 3})
        ASSERT_NE(DEP_VsCommCBInsert(0, vs, nullptr), nullptr);
    ASSERT_NE(DEP_VsCommCBInsert(1, 0, nullptr), nullptr);
    DEP_VsConfigIDSet2AllVs(0, 10);

    // With 1 as last argument only the configuration identifier moves, 10 to 11, and the user's
    // stays 0. The later call with 0 takes both to 12.
    DEP_VsConfigIDInc(0, 3, 51, 1);
    EXPECT_EQ(DEP_VsConfigIDGet(0, 3), 11u);
    EXPECT_EQ(DEP_VsUserConfigIDGet(0, 3), 0u);
    EXPECT_EQ(DEP_VsLastLsConfigIDGet(0, 3), 51u);

    // Notes the present identifier as the start of the difference. It must come before the next
    // increment, so that system 3 reports 11 to 12.
    DEP_VsSyncDiffConfigIDInit2AllVs(0);
    DEP_VsConfigIDInc2AllVs(0, 52, 0);
    EXPECT_EQ(DEP_VsUserConfigIDGet(0, 3), 12u);
    EXPECT_EQ(DEP_VsUserConfigIDGet(0, 0), 11u);
    EXPECT_EQ(DEP_LsUserConfigIDGetLast(0), 52u);
    EXPECT_EQ(DEP_VsConfigIDGet(1, 0), 0u);
    uint32_t start, end;
    EXPECT_EQ(DEP_GetVsSyncDiffConfigID(0, 3, &start, &end), 0u);
    EXPECT_EQ(start, 11u);
    EXPECT_EQ(end, 12u);

    // A system that shares the configuration of system 0 has its identifiers too.
    EXPECT_EQ(DEP_VsUserConfigIDGetByVsMode(0, 3), 11u);
    DEP_VsCommCBGet(0, 3)->uiVsMode = 1;
    EXPECT_EQ(DEP_VsUserConfigIDGetByVsMode(0, 3), 12u);

    // Overflow goes on at 2, not at 0 or 1. Zero is also what the getter returns for a system
    // without a block, as system 7 shows below.
    DEP_VsConfigIDSet(0, 0, 0xFFFFFFFF);
    DEP_VsConfigIDInc(0, 0, 1, 1);
    EXPECT_EQ(DEP_VsConfigIDGet(0, 0), 2u);

    EXPECT_EQ(DEP_VsConfigIDInc(0, 7, 1, 1), 0x00800221u);
    EXPECT_EQ(DEP_VsConfigIDGet(0, 7), 0u);
}

TEST_F(VirtualSystems, RunFromStartToStopAndGoOnAfterTheMasterIsGone)
{
    CFG_VS_COMM_CB *vs = DEP_VsCommCBInsert(0, 1, nullptr);
    EXPECT_EQ(DEP_VsRunningTimeGet(0, 1), 0u);
    CMF_TimeStampSet(&vs->stStart);
    DEP_VsStateSet(0, 1, 1);
    PLT_ClockMove(5000);
    EXPECT_EQ(DEP_VsRunningTimeGet(0, 1), 5000u);
    // In state 2 the time is stop minus start, so the 9000 ms that follow do not count.
    CMF_TimeStampSet(&vs->stStop);
    DEP_VsStateSet(0, 1, 2);
    PLT_ClockMove(9000);
    EXPECT_EQ(DEP_VsRunningTimeGet(0, 1), 5000u);

    CMF_TimeStampSet(&vs->stBackup);
    // In state 3 the time taken over is the base and the clock since stBackup is added: 100000 +
    // 700 = 100700.
    vs->ullRunningMs = 100000;
    DEP_VsStateSet(0, 1, 3);
    PLT_ClockMove(700);
    EXPECT_EQ(DEP_VsRunningTimeGet(0, 1), 100700u);
    // A start stamp newer than the backup stamp makes the inherited time void, so counting begins
    // again and 1 ms gives 1.
    CMF_TimeStampSet(&vs->stStart);
    PLT_ClockMove(1);
    EXPECT_EQ(DEP_VsRunningTimeGet(0, 1), 1u);
}

TEST_F(VirtualSystems, LendEachWaitingCandidateOnce)
{
    CFG_VS_COMM_CB *vs = DEP_VsCommCBInsert(0, 0, nullptr);
    EXPECT_EQ(DEP_VsCDBBorrow(0, 0, 5), 0xFFFFFFFFu);
    EXPECT_FALSE(DEP_VsCDBIsValid(0, 0));
    // Session 0xFFFF marks a candidate that nobody has borrowed. Borrowing writes the session's
    // number there, so sessions 5 and 6 get one each and session 7 finds none left.
    vs->astCdb[0] = {1, 1, 0, 0xFFFF, 0x10001};
    vs->astCdb[1] = {1, 1, 0, 0xFFFF, 0x10002};
    EXPECT_EQ(DEP_VsCDBBorrow(0, 0, 5), 0x10001u);
    EXPECT_EQ(vs->astCdb[0].usSsnId, 5u);
    EXPECT_EQ(DEP_VsCDBBorrow(0, 0, 6), 0x10002u);
    EXPECT_EQ(DEP_VsCDBBorrow(0, 0, 7), 0xFFFFFFFFu);

    // Once the candidate is out of use and its database has ended, the slot loses its identifier.
    // The one lent to session 6 does not make DEP_VsCDBIsValid say yes.
    vs->astCdb[0].uiInUse = 0;
    PLT_CdbEnded(0x10001);
    EXPECT_FALSE(DEP_VsCDBIsValid(0, 0));
    EXPECT_EQ(vs->astCdb[0].uiCdbId, 0xFFFFFFFFu);
}

TEST_F(VirtualSystems, AreListedByMode)
{
    // Inserted out of order, with mode 1 for 4 and 2 and mode 0 for 3. The list must come back
    // ascending as 2, 4.
    for (uint32_t vs : {4, 2, 3})
        DEP_VsCommCBInsert(0, vs, nullptr)->uiVsMode = vs != 3;
    DEP_VS_LIST list;
    ASSERT_EQ(DEP_VslistGetByVsMode(1, &list, nullptr), 0u);
    ASSERT_EQ(list.uiCount, 2u);
    EXPECT_EQ(list.puiVsId[0], 2u);
    EXPECT_EQ(list.puiVsId[1], 4u);
    // The array belongs to the caller. An empty result has a null pointer and needs no free.
    free(list.puiVsId);
    ASSERT_EQ(DEP_VslistGetByVsMode(7, &list, nullptr), 0u);
    EXPECT_EQ(list.puiVsId, nullptr);
}

TEST_F(VirtualSystems, KeepInstancesThatABuildrunTouchedOnceForEachSession)
{
    // The second 7 for session 5 must not add a record, which leaves two. The same instance for
    // session 6 is a record of its own and survives the clearing of session 5.
    for (uint32_t instance : {7, 8, 7})
        DEP_AddBuildrunHaTopInstance(1, 2, 0x100, instance, 5);
    DEP_AddBuildrunHaTopInstance(1, 2, 0x100, 7, 6);
    uint32_t count = 0;
    // A null record starts the walk; afterwards the previous record is the cursor, so it must
    // still exist when the next one is asked for.
    for (auto *record = DEP_GetNextBuildrunHaInstBySessionId(5, nullptr); record;
         record = DEP_GetNextBuildrunHaInstBySessionId(5, record))
        ++count;
    EXPECT_EQ(count, 2u);
    DEP_ClearBuildrunHaBySessionId(5);
    EXPECT_EQ(DEP_GetNextBuildrunHaInstBySessionId(5, nullptr), nullptr);
    EXPECT_TRUE(DEP_IsBuildrunHaTopInstanceExist());

    // A standby that takes over must not wait for ever for the old master's buildrun.
    DEP_AddBuildrunHaVRInfo(1, 2);
    DEP_SetBakBuildrunHaInfo(1);
    DEP_SetSystemReady(1);
    EXPECT_FALSE(DEP_IsBuildrunHaVRExist() || DEP_IsBakBuildrunHaInfo());
}

} // namespace

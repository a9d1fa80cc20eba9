// Domains, and what the running database says about them.
#include "board.h"

#include <memory>

#include "frame/queue/queue.h"
#include "restore/database/description_upgrade.h"
#include "restore/domain.h"
#include "vs/description.h"

namespace
{

class DomainTest : public BoardTest
{
protected:
    void SetUp() override
    {
        BoardTest::SetUp();
        ASSERT_EQ(Start(), CFG_OK);
    }
    // Adds up the flags themselves, so each free queue has to count as exactly 1.
    uint32_t FreeQueues() const
    {
        uint32_t uiFree = 0;
        for (uint16_t usId = 0; usId < pstLocal->QueueNum; ++usId)
            uiFree += pstLocal->pstWaitQueue[usId].usIsFree;
        return uiFree;
    }
};

TEST_F(DomainTest, AVirtualSystemHasTheQueuesOfItsMode)
{
    // The numbers below are compared with this one, because the start has already taken queues for
    // its own domain.
    const uint32_t uiFree = FreeQueues();
    ASSERT_EQ(CFG_RestoreVRCB(pstLocal, 0, 1, CFG_VS_MODE_ATTACHED), CFG_OK);
    EXPECT_EQ(FreeQueues(), uiFree);
    // A detached system takes five queues of its own, an attached one takes none. Its wait queue
    // is not among them: WaitQID stays without one.
    ASSERT_EQ(CFG_RestoreVRCB(pstLocal, 0, 2, CFG_VS_MODE_DETACHED), CFG_OK);
    EXPECT_EQ(FreeQueues(), uiFree - 5);
    CFG_VR_CTRL_CB *pstVs = CFG_GetRealVrCtrlCB(0, 2, pstLocal);
    EXPECT_EQ(pstVs->WaitQID, CFG_QUEUE_NONE);
    EXPECT_EQ(pstVs->MagicID, 0xA0B0C0D2u);

    // A value to recognise the block by: were it built anew by the second restore, the counter
    // would not be 3 any more.
    pstVs->UserSsnCounter = 3;
    EXPECT_EQ(CFG_RestoreVRCB(pstLocal, 0, 2, CFG_VS_MODE_ATTACHED), CFG_OK); // it is there already
    EXPECT_EQ(pstVs->UserSsnCounter, 3);
    EXPECT_EQ(CFG_DeleteVRCB(0, 2, pstLocal), CFG_OK);
    // Deleting what is gone succeeds as well. The number of free queues is back where it began, so
    // the five were returned.
    EXPECT_EQ(CFG_DeleteVRCB(0, 2, pstLocal), CFG_OK);
    EXPECT_EQ(FreeQueues(), uiFree);
}

TEST_F(DomainTest, WithoutEnoughQueuesThereIsNoDomain)
{
    uint16_t usId;
    // Leaves three queues where five are needed. The failure comes halfway, so the queues already
    // taken have to be given back and no half-built domain may be found.
    while (FreeQueues() > 3)
        ASSERT_EQ(CFG_AllocQueue(pstLocal, &usId), CFG_OK);
    EXPECT_EQ(CFG_RestoreVRCB(pstLocal, 0, 2, CFG_VS_MODE_DETACHED), CFG_ERR_ALLOC_QUEUE_FAILED);
    EXPECT_EQ(CFG_GetRealVrCtrlCB(0, 2, pstLocal), nullptr);
    EXPECT_EQ(FreeQueues(), 3u);
}

TEST_F(DomainTest, TheDescriptionHasRoomForTwentyVirtualSystems)
{
    // The control blocks go up to CFG_VS_NUM itself. They exist for each system before the
    // description is filled, so the refusals below come from the description alone.
    for (uint32_t uiVs = 1; uiVs <= CFG_VS_NUM; ++uiVs) {
        ASSERT_EQ(CFG_RestoreVRCB(pstLocal, 0, uiVs, CFG_VS_MODE_DETACHED), CFG_OK);
        DEP_VsCommCBGet(0, uiVs)->uiVsMode = CFG_VS_MODE_DETACHED;
    }
    // Stops one short: system 0 has a slot already, so 1 to 19 fill the twenty.
    for (uint32_t uiVs = 1; uiVs < CFG_VS_NUM; ++uiVs)
        ASSERT_EQ(CFG_VsInfoInRDBCreate(0, uiVs, pstLocal), CFG_OK) << uiVs;
    EXPECT_EQ(CFG_VsUserConfigCreate(0, CFG_VS_NUM, pstLocal), CFG_ERR_OVER_VR_LIMIT);
    EXPECT_EQ(CFG_VsConfigCRCCodeSet(0, CFG_VS_NUM, 1, 0, pstLocal), CFG_ERR_UPDATE_VSINFO_FAILED);

    // Frees one slot, and the system refused before now fits into it.
    EXPECT_EQ(CFG_VsInfoInRDBDelete(0, 5, pstLocal), CFG_OK);
    EXPECT_FALSE(CFG_IsCfgExtraInfoExist(0, 5, pstLocal));
    EXPECT_EQ(CFG_VsInfoInRDBCreate(0, CFG_VS_NUM, pstLocal), CFG_OK);
    uint32_t uiUserChange = 0;
    EXPECT_EQ(CFG_VsUserConfigGet(0, CFG_VS_NUM, &uiUserChange, pstLocal), CFG_OK);
    EXPECT_EQ(uiUserChange, 1u);
    EXPECT_EQ(CFG_VsUserConfigGet(0, 5, &uiUserChange, pstLocal), CFG_ERR_PARA_INVALID);
}

// A database saved by older software gets the sections that it lacks. Whoever only looks at one
// leaves the running configuration's baseline time alone.
TEST_F(DomainTest, AnOldDescriptionIsCompleted)
{
    const QEB_SYSTIME stBaseline = pstDomain->ConfigBaseLineTime;
    // An hour passes, so a baseline time that was wrongly taken anew would differ from the saved
    // one.
    PLT_ClockMove(3'600'000);
    const CMF_DB_DEF stDef{};
    ASSERT_EQ(CMF_TPC_CreateDB("old", "", &stDef, pstLocal), CFG_OK);
    // Zeroed, so that sections without a head count as missing. Only the one for check codes gets
    // a head; 77 and 0x1234 are there to be found again.
    auto pstDesc = std::make_unique<CFG_VS_RDB_DESC>();
    pstDesc->CfgChgFlowID = 77;
    pstDesc->stCrcHead = {CFG_DES_CRC, sizeof(pstDesc->astCrc)};
    pstDesc->astCrc[0] = {0, 0x1234};
    auto *pucDesc = reinterpret_cast<uint8_t *>(pstDesc.get());
    ASSERT_EQ(CMF_TPC_SetDBDesc("old", pucDesc, sizeof(*pstDesc)), CFG_OK);

    ASSERT_EQ(CFG_AdjustRDBDes("old", pstLocal), CFG_OK);
    // Goes in as the room for the description. The answer overwrites the structure that was
    // stored, so what is checked below comes from the database.
    uint32_t uiLen = sizeof(*pstDesc);
    ASSERT_EQ(CMF_TPC_GetDBDesc("old", &uiLen, pucDesc), CFG_OK);
    EXPECT_EQ(pstDesc->CfgChgFlowID, 77u);
    EXPECT_EQ(pstDesc->astCrc[0].VerifyCode, 0x1234u); // what was there stays
    EXPECT_EQ(pstDesc->stExtraHead.OpLen, 10800);
    // The twentieth slot: the marking as free has to reach the end of the new section.
    EXPECT_EQ(pstDesc->astExtra[19].uiVsId, CFG_VS_SLOT_FREE);
    EXPECT_EQ(pstDesc->stUserConfigHead.OpLen, 172);
    EXPECT_EQ(pstDesc->astUserConfig[0].UserConfigID, 1u);
    // Slot 0 is taken by the system that exists, the next one is free.
    EXPECT_EQ(pstDesc->astUserConfig[1].uiVsId, CFG_VS_SLOT_FREE);
    EXPECT_NE(pstDesc->BaselineTime.usYear, 0);
    EXPECT_EQ(memcmp(&pstDomain->ConfigBaseLineTime, &stBaseline, sizeof(stBaseline)), 0);
    CMF_TPC_DropDB("old", 1);
}

// Changes of users wait in a list of limited length: it is reported before it overflows.
TEST_F(DomainTest, UserChangesAreReportedBeforeTheListIsFull)
{
    char szList[CFG_FLOW_LIST_SIZE] = "";
    // 792 characters are close enough to the limit that the next entry triggers the report. The
    // list then begins anew with that entry alone.
    memset(szList, '1', 792);
    pstLocal->pszCfgFlow = szList;
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    CFG_SESSION_CB stSession{};
    stSession.usSsnId = 40;
    stSession.usAgentType = 1;
    ASSERT_EQ(DEP_InsertSession(&stSession), CFG_OK);
    EXPECT_EQ(CFG_VsUserConfigSet(40, 0, 0, pstLocal), CFG_OK);
    // Built after the change, so that it holds the id in force: with id 7 it reads 1,7,40. The
    // second change gives the same entry, appended after a semicolon, and no second report.
    const std::string entry = "1," + std::to_string(DEP_VsUserConfigIDGet(0, 0)) + ",40";
    EXPECT_EQ(szList, entry);
    EXPECT_EQ(CFG_VsUserConfigSet(40, 0, 0, pstLocal), CFG_OK);
    EXPECT_EQ(szList, entry + ";" + entry);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_EVENT, 0x08151085, nullptr), 1u);
    // The list lies on this function's stack, while pstLocal lives on until the board is stopped;
    // the pointer must not outlast it.
    pstLocal->pszCfgFlow = nullptr;
}

} // namespace

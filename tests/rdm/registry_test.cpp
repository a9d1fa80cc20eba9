// Who takes part in dynamic data, and the database behind it.
#include "rdm/registry.h"

#include "platform/database/records.h"
#include "rdm/environment.h"
#include "tests/fixture/component.h"

namespace
{

// The fixture fills two separate lists: Subscribe says which class a component wants, SetStatus
// how that component stands. Both helpers expect success, so a test of a refused node has to call
// the insertion itself.
class RegistryTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        ASSERT_EQ(RDM_Init_Env(pstLocal), CFG_OK);
    }
    void TearDown() override
    {
        // Undoes SetUp in reverse: the environment is taken down with pstLocal, which the base
        // fixture looks after.
        RDM_UnInit_Env(pstLocal);
        ComponentTest::TearDown();
    }
    void Subscribe(uint32_t uiComp, uint32_t uiClass)
    {
        const RDM_CUM_DATA stNode{{}, uiComp, uiClass};
        EXPECT_EQ(RDM_InsertCumDataNode(&stNode, pstLocal), CFG_OK);
    }
    void SetStatus(uint32_t uiComp, uint8_t ucStatus, uint8_t ucFirstGet)
    {
        const RDM_CUM_STATUS stNode{{}, uiComp, ucStatus, ucFirstGet};
        EXPECT_EQ(RDM_InsertCumStatusNode(&stNode, pstLocal), CFG_OK);
    }
};

TEST_F(RegistryTest, OnlyConsumersThatHaveAskedGetData)
{
    constexpr uint32_t CONSUMERS = 150;
    // Inserted from 150 down to 1, so that 1 in the first place and 150 in the last show a list
    // ordered by component number and not by insertion.
    for (uint32_t n = CONSUMERS; n > 0; --n)
        Subscribe(n, RDM_CLASS_COND_ALL);
    // A second class for component 7: the deletion by component further down has to remove both of
    // its nodes.
    Subscribe(7, RDM_CLASS_IP);
    // Of the three with a status, 7 alone passes both conditions: 8 has not had its first get, 9
    // is not OK itself. The other 147 have no status at all, which also keeps them out of the
    // second list.
    SetStatus(7, RDM_COMP_OK, RDM_GET_OK);
    SetStatus(8, RDM_COMP_OK, RDM_GET_NOK);
    SetStatus(9, RDM_COMP_NOK, RDM_GET_OK);

    uint16_t usNum = 0;
    uint32_t *puiList = nullptr;
    ASSERT_EQ(RDM_FindAllCumsByClass(RDM_CLASS_COND_ALL, &usNum, &puiList, pstLocal), CFG_OK);
    ASSERT_EQ(usNum, CONSUMERS);
    EXPECT_EQ(puiList[0], 1u);
    EXPECT_EQ(puiList[CONSUMERS - 1], CONSUMERS);
    // The caller frees the list. It has to happen before the next search, which overwrites
    // puiList.
    QEB_Free_F(puiList, __FILE__, __LINE__);
    ASSERT_EQ(RDM_FindAllOkCumsByClass(RDM_CLASS_COND_ALL, &usNum, &puiList, pstLocal), CFG_OK);
    ASSERT_EQ(usNum, 1u);
    EXPECT_EQ(puiList[0], 7u);
    QEB_Free_F(puiList, __FILE__, __LINE__);

    RDM_DeleteCumDataNodeByComp(7, pstLocal);
    // Finding nothing is a success with the number 0, not an error. The entry of component 8 for
    // the same class has to survive the deletion.
    ASSERT_EQ(RDM_FindAllClassByCum(7, &usNum, &puiList, pstLocal), CFG_OK);
    EXPECT_EQ(usNum, 0u);
    const RDM_CUM_DATA stOther{{}, 8, RDM_CLASS_COND_ALL};
    EXPECT_NE(RDM_FindCumDataNode(&stOther, pstLocal), nullptr);
}

TEST_F(RegistryTest, APartnerIsRegisteredOnce)
{
    SetStatus(5, RDM_COMP_OK, RDM_GET_OK);
    // Same component, other values: the second node is refused and does not update the first, so
    // the get status stays OK.
    const RDM_CUM_STATUS stAgain{{}, 5, RDM_COMP_NOK, RDM_GET_NOK};
    EXPECT_EQ(RDM_InsertCumStatusNode(&stAgain, pstLocal), RDM_ERR_PARA_INVALID);
    EXPECT_EQ(RDM_FindCumStatusNode(5, pstLocal)->FirGetStatus, RDM_GET_OK);
}

// Each class's record goes into its table and comes back as it was.
TEST_F(RegistryTest, RecordsFitTheirTables)
{
    // Class 5 is left out because it has no description; the last lines expect its refusal.
    for (uint32_t uiClass : {1, 2, 3, 4, 6, 7, 8, 9}) {
        RDM_CLASS_INFO stInfo{};
        ASSERT_EQ(RDM_GetDynClassInfoStub(uiClass, &stInfo, pstLocal), CFG_OK);
        std::vector<uint8_t> record(stInfo.usRecLen), read(stInfo.usRecLen);
        for (size_t n = 0; n < stInfo.ucFieldNum; ++n) {
            const RDM_FIELD_INFO_STUB &stField = stInfo.pstFields[n];
            // The comparison counts as 1 for a string, whose last byte therefore stays 0 as its
            // end: a string of 32 bytes gets 31 letters. Field 0 is filled with 'a', field 1 with
            // 'b' and so on, so fields that overlap or change places show up when the records are
            // compared.
            const uint32_t uiLen = stField.uiLen - (stField.usType == RDM_FIELD_STRING);
            std::fill_n(record.begin() + stField.uiOffset, uiLen, 'a' + n);
        }
        ASSERT_EQ(
            CFG_InsertOneRecord(pstLocal->stRdm.uiDbId, static_cast<uint16_t>(uiClass), stInfo.usRecLen, record.data()),
            CFG_OK)
            << uiClass;
        // Room for exactly one record. The table holds just the one inserted above, so the first
        // record is the one to compare.
        CMF_DB_RECBUF stBuf{stInfo.usRecLen, 1, stInfo.usRecLen, 0, read.data()};
        ASSERT_EQ(
            CMF_DBSelectFirstRec(pstLocal->stRdm.uiDbId, static_cast<uint16_t>(uiClass), nullptr, nullptr, &stBuf),
            CFG_OK);
        EXPECT_EQ(record, read) << uiClass;
    }
    RDM_CLASS_INFO stInfo{};
    EXPECT_EQ(RDM_GetDynClassInfoStub(5, &stInfo, pstLocal), RDM_ERR_CLASS_INVALID);
}

} // namespace

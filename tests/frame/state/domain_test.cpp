// Finding the control block that holds a domain's configuration.
#include "frame/state/domain.h"

#include "tests/fixture/component.h"

namespace
{

// Checks how a domain's control block is found, by its exact identifiers or by where its
// configuration is kept, and what is stored in it. The fixture's own block, pstDomain, stands for
// the logical system, and AddDomain adds virtual systems beside it. Further tests cover the magic
// identifier, the marks for changes to the logical system and the recovery results.
class DomainTest : public ComponentTest
{
};

TEST_F(DomainTest, IsFoundByItsIdentifiersOrWhereItsConfigurationIs)
{
    CFG_VR_CTRL_CB *pstVs = AddDomain(7, 1);
    const uint32_t uiLr = pstLocal->uiLrID;
    EXPECT_EQ(CFG_GetRealVrCtrlCB(uiLr, 7, pstLocal), pstVs);
    EXPECT_EQ(CFG_GetRealVrCtrlCB(uiLr + 1, 7, pstLocal), nullptr);
    EXPECT_EQ(CFG_GetLrCtrlCB(uiLr, 7, pstLocal), pstDomain);
    EXPECT_EQ(CFG_GetVrCtrlCBByMode(uiLr, 7, pstLocal), pstDomain);
    // The exact search does not depend on this mode, but the search by mode does: with 0 virtual
    // system 7 leads to the logical system's block, with 1 to its own.
    pstLocal->uiVsMode = 1;
    EXPECT_EQ(CFG_GetVrCtrlCBByMode(uiLr, 7, pstLocal), pstVs);

    pstDomain->uiLrID = uiLr + 1; // only a virtual system's block is left
    EXPECT_EQ(CFG_GetLrCtrlCB(uiLr, 7, pstLocal), nullptr);
    pstDomain->uiLrID = uiLr;
    EXPECT_EQ(CFG_GetRealVrCtrlCB(uiLr, 0, nullptr), nullptr);
}

// The logical system is added in the upper 16 bits and the virtual one in the lower, modulo 2^32.
// For 0x1FFFF and 0, 0xFFFF0000 is added to 0xA0B0C0D0, which gives 0xA0AFC0D0.
TEST_F(DomainTest, MagicIdentifierWrapsAround)
{
    const struct {
        uint32_t uiLr;
        uint16_t usVr;
        uint32_t uiMagic;
    } cases[] = {{0, 0, 0xA0B0C0D0}, {1, 2, 0xA0B1C0D2}, {0xFFFFFFFF, 0xFFFF, 0xA0B0C0CF}, {0x1FFFF, 0, 0xA0AFC0D0}};
    for (auto &c : cases) {
        uint32_t uiMagic = 0;
        EXPECT_EQ(CFG_MakeDomainMagicID(c.uiLr, c.usVr, &uiMagic, pstLocal), CFG_OK);
        EXPECT_EQ(uiMagic, c.uiMagic);
    }
}

TEST_F(DomainTest, KnowsWhichOtherVirtualSystemChangesTheLogicalSystem)
{
    AddDomain(3)->uiVsChangeLsConfig = 1;
    AddDomain(4)->uiVsChangeLsConfig = 1;
    // The logical system's own mark must not count: once 4 is reset, 3 finds no other although
    // this mark is still set.
    pstDomain->uiVsChangeLsConfig = 1;
    uint32_t uiOther = 0;
    EXPECT_TRUE(CFG_IsOtherVsChangeLsConfig(3, &uiOther, pstLocal));
    EXPECT_EQ(uiOther, 4u);
    CFG_ResetVsChangeLsConfig(pstLocal->uiLrID, 4, pstLocal);
    EXPECT_FALSE(CFG_IsOtherVsChangeLsConfig(3, &uiOther, pstLocal));
    EXPECT_TRUE(CFG_IsOtherVsChangeLsConfig(0, &uiOther, pstLocal));
    EXPECT_EQ(uiOther, 3u);
}

TEST_F(DomainTest, RecoverResultsOutsideTheListCountAsOther)
{
    const uint32_t uiLr = pstLocal->uiLrID;
    CFG_InitVsRecoverInfo(uiLr, 0, pstLocal);
    const CFG_RECOVER_INFO *pstInfo = CFG_GetVsRecoverInfo(uiLr, 0, pstLocal);
    ASSERT_TRUE(pstInfo);
    EXPECT_EQ(pstInfo->ucType, 3);
    EXPECT_EQ(pstInfo->ucResult, 8);
    // The pointer fetched before sees the new value, so it refers to the stored record. Result 12
    // is kept as 5.
    EXPECT_EQ(CFG_SetVsRecoverRst(uiLr, 0, 12, pstLocal), CFG_OK);
    EXPECT_EQ(pstInfo->ucResult, 5);
    EXPECT_EQ(CFG_SetVsRecoverRst(uiLr, 9, 1, pstLocal), CFG_ERR_LRVR_NOT_EXSIT);
}

} // namespace

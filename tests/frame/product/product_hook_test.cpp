// A product's library, found and loaded as on a board, changes what the component decides.
#include "frame/state/product_hook.h"

#include "frame/time/timer.h"
#include "tests/fixture/component.h"

namespace
{

constexpr uint32_t PRODUCT_CLASS = 0x7001;

class ProductHookTest : public ComponentTest
{
protected:
    void TearDown() override
    {
        CFG_Destruct_HOOK(pstLocal);
        ComponentTest::TearDown();
    }
};

TEST_F(ProductHookTest, DecidesWhileItIsThereAndLeavesTheDefaultsBehind)
{
    EXPECT_EQ(CFG_CheckCanDoSave_HOOK(pstLocal), 1u);
    ASSERT_EQ(CFG_Construct_HOOK(PID, CID, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_CheckCanDoSave_HOOK(pstLocal), 0u);
    EXPECT_NE(CFG_GetMsgQueryHandlerByClassId_HOOK(PRODUCT_CLASS, pstLocal), nullptr);
    EXPECT_EQ(CFG_GetMsgQueryHandlerByClassId_HOOK(PRODUCT_CLASS - 1, pstLocal), nullptr);
    EXPECT_EQ(CFG_IsRestoreFromConfigPoint_HOOK(pstLocal), 1u); // not its business

    CFG_Destruct_HOOK(pstLocal);
    EXPECT_EQ(CFG_CheckCanDoSave_HOOK(pstLocal), 1u);
    EXPECT_EQ(g_bCfgPdtHandle, 0u);
    ASSERT_EQ(CFG_Construct_HOOK(PID, CID, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_CheckCanDoSave_HOOK(pstLocal), 0u);
}

TEST_F(ProductHookTest, RefusesToStart)
{
    setenv("PRODUCT_REFUSES", "1", 1);
    EXPECT_EQ(CFG_Construct_HOOK(PID, CID, pstLocal), CFG_ERR_RESERVEDD);
    unsetenv("PRODUCT_REFUSES");
}

} // namespace

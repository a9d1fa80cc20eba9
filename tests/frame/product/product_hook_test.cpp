// A product's library, found and loaded as on a board, changes what the component decides.
#include "frame/state/product_hook.h"

#include <fstream>

#include "file/startup/restore_startup.h"
#include "frame/time/timer.h"
#include "tests/fixture/component.h"
#include "tests/fixture/virtual_systems.h"

// Decisions are compared before a product's library is loaded, while it is there and after it has
// gone. The first tests call the hooks directly; the others run a whole board and see the
// library's work in the log or in the configuration after a restart. Environment variables steer
// the library and are removed again, since they belong to the process and not to one test. This
// string links the last test with the function below, which hands it out when the component asks.
static std::string fileOfRed;

// This product knows a startup file for each virtual system.
uint32_t QEB_GetPdtSysInfoByVsLs(uint32_t, uint32_t uiVsId, uint32_t uiItem, char *szValue, uint32_t uiSize)
{
    // The result is 0 only for system 3, the startup item and a name that fits into the buffer.
    // Anything else gives 1, and the name is not copied for other systems or items.
    return uiVsId != 3 || uiItem != CFG_PDT_STARTUP_ITEM || strcpy_s(szValue, uiSize, fileOfRed.c_str());
}

namespace
{

constexpr uint32_t PRODUCT_CLASS = 0x7001;

class ProductHookTest : public ComponentTest
{
protected:
    void TearDown() override
    {
        // Runs also when a test stops early, so that a loaded library does not decide in the next
        // one.
        CFG_Destruct_HOOK(pstLocal);
        ComponentTest::TearDown();
    }
};

TEST_F(ProductHookTest, DecidesWhileItIsThereAndLeavesTheDefaultsBehind)
{
    EXPECT_EQ(CFG_CheckCanDoSave_HOOK(pstLocal), 1u);
    ASSERT_EQ(CFG_Construct_HOOK(PID, CID, pstLocal), CFG_OK);
    // PRODUCT_SAVES is not set, so the library forbids what the default allowed.
    EXPECT_EQ(CFG_CheckCanDoSave_HOOK(pstLocal), 0u);
    EXPECT_NE(CFG_GetMsgQueryHandlerByClassId_HOOK(PRODUCT_CLASS, pstLocal), nullptr);
    // The product's classes begin exactly at PRODUCT_CLASS, and one below there is no handler.
    EXPECT_EQ(CFG_GetMsgQueryHandlerByClassId_HOOK(PRODUCT_CLASS - 1, pstLocal), nullptr);
    EXPECT_EQ(CFG_IsRestoreFromConfigPoint_HOOK(pstLocal), 1u); // not its business

    CFG_Destruct_HOOK(pstLocal);
    EXPECT_EQ(CFG_CheckCanDoSave_HOOK(pstLocal), 1u);
    EXPECT_EQ(g_bCfgPdtHandle, 0u);
    // Loading again after unloading must work, and not only the first time.
    ASSERT_EQ(CFG_Construct_HOOK(PID, CID, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_CheckCanDoSave_HOOK(pstLocal), 0u);
}

TEST_F(ProductHookTest, RefusesToStart)
{
    // Set before the construction, because the library is asked while it starts. Its own error
    // code has to come through unchanged.
    setenv("PRODUCT_REFUSES", "1", 1);
    EXPECT_EQ(CFG_Construct_HOOK(PID, CID, pstLocal), CFG_ERR_RESERVEDD);
    unsetenv("PRODUCT_REFUSES");
}

class ProductOnABoard : public BoardScenario
{
    std::string MoreModel() const override
    {
        // The class numbers must be the same as those in the library, which compares them with its
        // own constants.
        return "class 0x07F06F41 blink\n  1 lamp u32\nclass 0x07F01F42 lamp\n  1 id u32 key\n"
               "class 0x07F0BF42 lampview view=lamp";
    }
};

TEST_F(ProductOnABoard, HasActionsTimersQueriesAndSettingsOfItsOwn)
{
    constexpr uint32_t BLINK = 0x07F06F41, LAMP = 7;
    const auto told = [](const char *what) { return PLT_LogCount(PLT_SINK_DIAG, 0, what); };
    {
        // The user lives only in this block and is gone before the restart.
        User user(*this);
        EXPECT_EQ(Ask(user.Session().Perform(BLINK, board::BytesOf(LAMP))).result, 0u);
        // The lamp blinks after 1000, so waiting up to 2000 leaves room.
        EXPECT_TRUE(Run([&] { return told("product: blinked 7"); }, 2000));
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user.Session().Query(records, BLINK, {})), 0u);

        ASSERT_EQ(user.Edit("lamp 7"), 0u);
        ASSERT_EQ(user.Commit(), 0u);
        // The commit reaches the library once, as the view and not as the class that was edited.
        EXPECT_EQ(told("product: lamp 7"), 1u);
        // Refused by the library until PRODUCT_SAVES is set; the same call then succeeds.
        EXPECT_NE(Ask(user.Session().Save("lamp.dat"), 20000).result, 0u);
        setenv("PRODUCT_SAVES", "1", 1);
        EXPECT_EQ(Ask(user.Session().Save("lamp.dat"), 20000).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("lamp.dat"), 20000).result, 0u);
        unsetenv("PRODUCT_SAVES");
    }
    Restart();
    // The 7 can come only from what was saved, since the restart has no edit of its own.
    EXPECT_EQ(told("product: restored 7"), 1u);
}

class ProductWithVirtualSystems : public VirtualSystems
{
    std::string MoreModel() const override { return "row extpolicy 19=1"; }
};

TEST_F(ProductWithVirtualSystems, IsAskedForTheFileOfEach)
{
    CreateRedAndBlue();
    setenv("PRODUCT_SAVES", "1", 1);
    EXPECT_EQ(SaveForNextStart(0, "all.cfg"), 0u);
    unsetenv("PRODUCT_SAVES");
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, Real("home/all.cfg").c_str()), 0u);
    // From here on the product names this file for system 3. It must be set before the restart, in
    // which the component asks.
    fileOfRed = Real("home/VS_red/given.cfg");
    // The temporary stream is closed at the end of the statement, so the text is written before
    // the restart reads it.
    std::ofstream(fileOfRed) << "vlan 3 77\n";
    Restart();
    ASSERT_TRUE(ComesToRun(RED) && ComesToRun(BLUE));
    EXPECT_EQ(Running(RED), "vlan 3 77\n");
}

} // namespace

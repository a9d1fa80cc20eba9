// States of the whole system, and the settings that a test or a product makes.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "platform/depository/depository.h"

namespace
{

// Exercises settings and states that belong to the whole depository rather than to one board. Each
// test opens with DEP_Init and closes with DEP_Destroy, and in between sets values by direct
// calls, by a settings file or by PLT_DepSet and reads them back through the getters. Sessions
// come from the Insert helper, whose ASSERT leaves only the helper when it fails, so the test that
// called it still runs on.
void Insert(uint16_t id)
{
    CFG_SESSION_CB block{};
    block.usSsnId = id;
    block.uiLoadConfigState = block.uiLoadConfigType = 2;
    ASSERT_EQ(DEP_InsertSession(&block), 0u);
}

TEST(SystemState, StartsOpenAndReady)
{
    ASSERT_EQ(DEP_Init(nullptr), 0u);
    uint32_t locked, reason, a, b, c;
    uint16_t holder;
    EXPECT_EQ(DEP_LockSystemGet(&locked, &reason), 0u);
    EXPECT_EQ(locked, 0u);
    EXPECT_EQ(reason, 0xFFFFFFFFu);
    EXPECT_EQ(DEP_UserLockSystemGet(&locked, &holder), 0u);
    // With the lock free, 0xFFFF stands for "no session" as its holder.
    EXPECT_EQ(holder, 0xFFFF);
    EXPECT_TRUE(DEP_IsClassWhite(1, 0x100));
    EXPECT_TRUE(DEP_IsTwoPhase());
    EXPECT_EQ(DEP_GetWorkPolicy4GetAppdb(), 1u);
    EXPECT_EQ(Dep_GetLuaAgingPolicy(&a, &b, &c), 0u);
    // Joined into one string, so that a single failure shows all three values.
    EXPECT_EQ(std::to_string(a) + " " + std::to_string(b) + " " + std::to_string(c), "0 255 255");
    EXPECT_FALSE(DEP_IsStubTestScene(0));

    char text[128];
    EXPECT_EQ(DEP_GetLastStr(text, sizeof(text)), 0u);
    // The format yields 200 characters for a buffer of 128, so the text is cut to 127 plus its
    // terminator.
    DEP_SetLastStr("%0200u", 7u);
    EXPECT_EQ(DEP_GetLastStr(text, sizeof(text)), 127u);

    // A load below the second argument gives a delay of 20; three above it gives 50, and a
    // thousand above it gives 1000.
    EXPECT_EQ(DEP_GetDelayTime(50, 80), 20u);
    EXPECT_EQ(DEP_GetDelayTime(83, 80), 50u);
    EXPECT_EQ(DEP_GetDelayTime(1000, 0), 1000u);
    EXPECT_EQ(DEP_GetEcmCpuLimit(99, 1), 1u);
    DEP_Destroy();
}

TEST(SystemState, TakesSettingsForSessionsThatComeLater)
{
    // mkstemp writes the final name into this array, so it cannot be a string literal. The open
    // descriptor it returns is closed at once, because the stream opens the file by name.
    char path[] = "/tmp/dep_settings_XXXXXX";
    close(mkstemp(path));
    std::ofstream(path)
        << "# for a test\ncallback=0,1\nmaxatom=100\nloadconfig=1\nmemrate=40\nlocation=9,2,1\nvsys=7,blue\n";
    // The variable and the file exist only around DEP_Init, so all settings must have been read
    // when it returns.
    setenv("PLT_DEP_SETTINGS", path, 1);
    ASSERT_EQ(DEP_Init(nullptr), 0u);
    unsetenv("PLT_DEP_SETTINGS");
    remove(path);

    Insert(5);
    EXPECT_TRUE(DEP_SessionCBIsHaveCallback(5, 0, 1));
    EXPECT_FALSE(DEP_SessionCBIsHaveCallback(5, 1, 3));
    EXPECT_TRUE(DEP_SessionIsEditRollback(5));
    uint32_t most;
    void *item;
    EXPECT_EQ(Dep_GetMaxAtomInfo(5, &most, &item), 0u);
    EXPECT_EQ(most, 100u);
    Insert(6);
    // Session 5 is there already and must not change: the value is set for session 6 alone.
    EXPECT_EQ(PLT_DepSet("precommit", 6, "2"), 0u);
    EXPECT_TRUE(DEP_SessionGetPreCommitFlag(6, 2));
    EXPECT_FALSE(DEP_SessionGetPreCommitFlag(5, 2));

    uint32_t process, board;
    EXPECT_EQ(DEP_GetMemRate(&process, &board), 0u);
    EXPECT_EQ(board, 40u);
    DEP_LOC_NODE location;
    EXPECT_TRUE(DEP_ExistSpecifyLocAppDataChkRslt(0, 0, &location));
    EXPECT_EQ(location.uiLocId, 9u);
    EXPECT_FALSE(DEP_ExistSpecLifeStateLocNode(1));
    EXPECT_STREQ(DEP_VSYS_GetSaveInfo()->acName, "blue");

    struct {
        const char *name, *value;
    } wrong[] = {{"memrate", ""},       {"memrate", "x"},          {"callback", "0"}, {"callback", "9,1"},
                 {"callback", "1,2,3"}, {"user_lock", "1,999999"}, {"vsys", "7"},     {"nonsense", "1"},
                 {"maxatom", "-1"},     {"location", "1,2"},       {"memrate", "1 "}};
    // Every row must give the same error: empty, not a number, too few or too many values, out of
    // range, an unknown name, a negative number, a trailing blank.
    for (auto &row : wrong)
        EXPECT_EQ(PLT_DepSet(row.name, 0xFFFF, row.value), 0x00800211u) << row.name << "=" << row.value;
    DEP_Destroy();
}

TEST(SystemState, ListsTheVirtualSystemsThatASessionMakes)
{
    ASSERT_EQ(DEP_Init(nullptr), 0u);
    Insert(5);
    char name[32] = "red";
    // The second 3 must find the existing node, so the list is 3, 4 and ends there. Only 4 is made
    // with the last argument true.
    for (uint32_t vs : {3, 4, 3})
        EXPECT_EQ(DEP_CreateOperateVrNode(5, vs, name, vs == 4), 0u);
    const DEP_OPER_VR *first = DEP_GetSessionCB(5)->pstOperVr;
    EXPECT_EQ(first->uiVsId, 3u);
    ASSERT_NE(first->pstNext, nullptr);
    EXPECT_EQ(first->pstNext->pstNext, nullptr);
    // Takes the node of 4 off the list. The node of 3 stays, so the pointer in first remains
    // usable until the list is cleared.
    DEP_DeleteCurrOperateVrNode(5);
    EXPECT_EQ(first->pstNext, nullptr);
    EXPECT_TRUE(DEP_IsOperateVR(5));
    DEP_ClearOperateVrList(5);
    EXPECT_FALSE(DEP_IsOperateVR(5));
    DEP_Destroy();
}

} // namespace

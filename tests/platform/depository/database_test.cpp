// What the service does to databases, with the real store behind it.
#include <gtest/gtest.h>

#include <cstring>

#include "platform/database/database.h"
#include "platform/depository/depository.h"

namespace
{

constexpr uint32_t NONE = 0xFFFFFFFF;

class Databases : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(DEP_Init(nullptr), 0u); }
    void TearDown() override { DEP_Destroy(); }

    static CFG_SESSION_CB *Add(uint16_t id, uint32_t agent, uint32_t extension)
    {
        CFG_SESSION_CB block{};
        block.usSsnId = id;
        block.uiAgentCompType = agent;
        block.uiExtendValue = extension;
        block.uiEditCDBID = block.uiEditDBID = block.uiSyncResDB = block.uiSyncTgtDB = NONE;
        block.uiCandidateConfigDataID = block.uiRunningConfigDataID = NONE;
        EXPECT_EQ(DEP_InsertSession(&block), 0u);
        return DEP_GetSessionCB(id);
    }

    static uint32_t Make(const char *name)
    {
        CMF_DB_DEF definition{};
        uint32_t id = NONE;
        EXPECT_EQ(CMF_TPC_CreateDB(name, "", &definition, nullptr), 0u);
        EXPECT_EQ(CMF_TPC_OpenDB("", name, &id), 0u);
        return id;
    }

    static bool Exists(const char *name)
    {
        uint32_t id;
        return CMF_TPC_GetDBId(name, &id) == 0;
    }
};

TEST_F(Databases, GiveEachYangSessionItsOwnEditAndGoWithTheLastOne)
{
    CFG_SESSION_CB *plain = Add(5, 151, 0), *yang = Add(6, 151, 2), *other = Add(7, 151, 2);
    EXPECT_EQ(DEP_EDITDB_MakeSureDBForNcfYangSession(5, nullptr), 0u);
    EXPECT_EQ(plain->uiEditDBID, NONE);
    EXPECT_FALSE(Exists("editdb"));

    ASSERT_EQ(DEP_EDITDB_MakeSureDBForNcfYangSession(6, nullptr), 0u);
    ASSERT_EQ(DEP_EDITDB_MakeSureDBForNcfYangSession(7, nullptr), 0u);
    EXPECT_EQ(yang->uiEditDBID, other->uiEditDBID);
    ASSERT_EQ(DEP_EDITDB_BeginNewCDBForSession(6, nullptr), 0u);
    uint32_t first = yang->uiEditCDBID;
    ASSERT_NE(first, NONE);
    ASSERT_EQ(DEP_EDITDB_BeginNewCDBForSession(6, nullptr), 0u);
    EXPECT_NE(yang->uiEditCDBID, first);
    ASSERT_EQ(DEP_EDITDB_RollbackCDBForSession(6, nullptr), 0u);
    EXPECT_EQ(yang->uiEditCDBID, NONE);

    for (uint16_t id : {6, 7}) {
        EXPECT_EQ(DEP_EDITDB_TryDropDBWhenDelSession(nullptr), 0u);
        EXPECT_TRUE(Exists("editdb"));
        DEP_DeleteSession(id);
    }
    EXPECT_EQ(DEP_EDITDB_TryDropDBWhenDelSession(nullptr), 0u);
    EXPECT_FALSE(Exists("editdb"));
}

TEST_F(Databases, OfASynchronisationGoButNotTheRunningOne)
{
    CFG_SESSION_CB *session = Add(5, 0, 0);
    session->uiSyncResDB = Make("source");
    session->uiSyncTgtDB = session->uiRunningConfigDataID = Make("running");
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 1u);
    EXPECT_EQ(DEP_SessionClearIncrSyncTrans(5), 0u);
    EXPECT_FALSE(Exists("source"));
    EXPECT_TRUE(Exists("running"));
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 0u);
    CMF_TPC_DropDB("running", 1);
}

} // namespace

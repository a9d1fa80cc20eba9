// What the service does to databases, with the real store behind it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/database/database.h"
#include "platform/depository/depository.h"

namespace
{

// Marks a session field that holds no database or candidate.
constexpr uint32_t NONE = 0xFFFFFFFF;

class Databases : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(DEP_Init(nullptr), 0u); }
    void TearDown() override { DEP_Destroy(); }

    // Returns the stored record and not the local block, so a test sees what the service writes
    // into it later. The database fields are set to NONE because a zeroed field would not read as
    // empty.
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

    // Creating gives no identifier, so the database is opened by name to get one. The id stays
    // NONE if opening does not fill it. The database outlives the session records, so a test drops
    // what it made.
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
    // Session 5 has the same agent as the others but extension 0. The call succeeds for it and
    // creates nothing.
    EXPECT_EQ(DEP_EDITDB_MakeSureDBForNcfYangSession(5, nullptr), 0u);
    EXPECT_EQ(plain->uiEditDBID, NONE);
    EXPECT_FALSE(Exists("editdb"));

    ASSERT_EQ(DEP_EDITDB_MakeSureDBForNcfYangSession(6, nullptr), 0u);
    ASSERT_EQ(DEP_EDITDB_MakeSureDBForNcfYangSession(7, nullptr), 0u);
    // The sessions share one database; what each has to itself is the candidate begun in it.
    EXPECT_EQ(yang->uiEditDBID, other->uiEditDBID);
    ASSERT_EQ(DEP_EDITDB_BeginNewCDBForSession(6, nullptr), 0u);
    uint32_t first = yang->uiEditCDBID;
    ASSERT_NE(first, NONE);
    // Beginning again while a candidate is open replaces it, so the field must hold a new number.
    ASSERT_EQ(DEP_EDITDB_BeginNewCDBForSession(6, nullptr), 0u);
    EXPECT_NE(yang->uiEditCDBID, first);
    ASSERT_EQ(DEP_EDITDB_RollbackCDBForSession(6, nullptr), 0u);
    EXPECT_EQ(yang->uiEditCDBID, NONE);

    // The drop is tried before each deletion: first with sessions 6 and 7 present, then with 7
    // alone, and the database must survive both. After the loop session 5 is still there, but it
    // does not hold the database.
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
    // Source and target are both set, but the target is also the running database. Clearing must
    // compare the two fields and spare it.
    session->uiSyncTgtDB = session->uiRunningConfigDataID = Make("running");
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 1u);
    EXPECT_EQ(DEP_SessionClearIncrSyncTrans(5), 0u);
    EXPECT_FALSE(Exists("source"));
    EXPECT_TRUE(Exists("running"));
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 0u);
    CMF_TPC_DropDB("running", 1);
}

// Uses no fixture, because the master database has to be set before DEP_Init, which takes its
// identifier over into uiDepDbId.
TEST(MasterDatabase, LosesTheWorkingTablesWithTheService)
{
    CMF_DB_DEF definition{};
    uint32_t id;
    ASSERT_EQ(CMF_TPC_CreateDB("master", "", &definition, nullptr), 0u);
    ASSERT_EQ(CMF_TPC_OpenDB("", "master", &id), 0u);
    ASSERT_EQ(CFG_SetMasterDBID(id, nullptr), 0u);
    ASSERT_EQ(DEP_Init(nullptr), 0u);
    EXPECT_EQ(g_pstDepLib->uiDepDbId, id);
    uint16_t table;
    // The first three tables must go with the service; "class" has to stay, which leaves a count
    // of 1.
    for (const char *name : {"LocStatusTBL", "vr3_rslt", "vr0_ckp", "class"}) {
        CMF_DB_FIELDDEF field{"id", 0, 6, 4};
        CMF_DB_TBLDEF made{{}, 0, 0, 100, 1, 0, &field, nullptr, 0};
        // The name comes from a pointer, which cannot initialise a character array, so it is
        // copied into the zeroed field.
        strcpy(made.acName, name);
        ASSERT_EQ(CMF_TPC_CreateTbl(id, &made, &table), 0u);
    }
    DEP_Destroy();
    uint32_t left;
    EXPECT_EQ(CMF_TPC_GetTblCount(id, &left), 0u);
    EXPECT_EQ(left, 1u);
    EXPECT_EQ(CMF_TPC_GetTblId(id, "class", &table), 0u);
    CMF_TPC_DropDB("master", 1);
    // Later tests call DEP_Init in the same process and must not be given the dropped database.
    CFG_SetMasterDBID(NONE, nullptr);
}

// The running database of logical system 0, with the description that the component gives it.
class RunningDatabase : public Databases
{
protected:
    void SetUp() override
    {
        // With the clock standing still, times can be compared byte for byte.
        PLT_ClockManual(true);
        ASSERT_EQ(CFG_MakeNameForRDB(0, 0, name_), 0u);
        id_ = Make(name_);
        description_.resize(15572);
        Databases::SetUp();
        // Systems 0 and 2 get a block; system 3 is left without one for the test that asks for it.
        for (uint32_t vs : {0, 2})
            ASSERT_NE(DEP_VsCommCBInsert(0, vs, nullptr), nullptr);
    }
    // Goes backwards through SetUp: the service ends before the database under it is dropped.
    void TearDown() override
    {
        Databases::TearDown();
        CMF_TPC_DropDB(name_, 1);
        PLT_ClockManual(false);
    }
    // Changes four bytes in the local copy and stores the whole description, so earlier words stay
    // set. Whatever the service wrote to the stored description meanwhile is lost unless
    // description_ was read again first. The offset is not checked and must leave room for four
    // bytes.
    void SetWord(size_t offset, uint32_t value)
    {
        memcpy(&description_[offset], &value, 4);
        ASSERT_EQ(CMF_TPC_SetDBDesc(name_, description_.data(), description_.size()), 0u);
    }

    char name_[64] = {};
    uint32_t id_ = NONE;
    std::vector<uint8_t> description_;
};

TEST_F(RunningDatabase, RefillsTheSlotOfALentCandidate)
{
    CFG_VS_COMM_CB *vs = DEP_VsCommCBGet(0, 0);
    uint32_t cdb;
    ASSERT_EQ(CMF_TPC_BeginCDB(id_, &cdb), 0u);
    // Fills the slot by hand with the candidate just begun, so that borrowing must hand out
    // exactly this number.
    vs->astCdb[0] = {1, 1, 0, 0xFFFF, cdb};
    CFG_SESSION_CB *session = Add(5, 0, 0);
    session->uiRunningConfigDataID = id_;
    session->uiCandidateConfigDataID = DEP_VsCDBBorrow(0, 0, 5);
    EXPECT_EQ(session->uiCandidateConfigDataID, cdb);

    // Rolling back a lent candidate empties the session's field and puts a new candidate into the
    // slot. The next borrower must therefore get a valid number other than the one rolled back.
    ASSERT_EQ(CMF_RollbackCDB(5), 0u);
    EXPECT_EQ(session->uiCandidateConfigDataID, NONE);
    EXPECT_TRUE(DEP_VsCDBIsValid(0, 0));
    uint32_t fresh = DEP_VsCDBBorrow(0, 0, 6);
    EXPECT_NE(fresh, NONE);
    EXPECT_NE(fresh, cdb);
}

TEST_F(RunningDatabase, IsComparedWithTheNextStartupDatabase)
{
    char folder[] = "/tmp/dep_test_XXXXXX", path[256];
    ASSERT_NE(mkdtemp(folder), nullptr);
    ASSERT_EQ(PLT_BoardOpen(folder), 0);
    // As long as no next startup file is set, the comparison reports no difference.
    EXPECT_TRUE(DEP_VerifyCfgDBSame(nullptr));
    SetWord(4, 11);
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "next.dat", nullptr), 0u);
    // The file is named but not yet saved, and that counts as different.
    EXPECT_FALSE(DEP_VerifyCfgDBSame(nullptr));
    ASSERT_EQ(CFG_NextStartUpFile_GetFullPath(0, 0, path, nullptr), 0u);
    ASSERT_EQ(PLT_StoreSave(id_, path), 0u);
    EXPECT_TRUE(DEP_VerifyCfgDBSame(nullptr));
    // The tables are unchanged since the save, so this one word of the description must be enough
    // to make a difference.
    SetWord(4, 12);
    EXPECT_FALSE(DEP_VerifyCfgDBSame(nullptr));
    std::filesystem::remove_all(folder);
}

TEST_F(RunningDatabase, HoldsTheProductsAdaptationValues)
{
    CMF_DB_FIELDDEF fields[] = {{"flags", 0, 6, 4}, {"item", 0, 6, 4}, {"value", 0, 6, 4}, {"number", 0, 6, 4}};
    CMF_DB_INDEXDEF key{"key", 0, 1, 1, {1}};
    CMF_DB_TBLDEF table{"paf", 0, 0, 100, 4, 1, fields, &key, 0};
    ASSERT_EQ(PLT_CreateTblById(id_, 1283, &table), 0u);
    for (uint32_t item : {0x08158001u, 0x08158002u}) {
        // The third field is the value: item 0x08158002 gives 0x08158002 & 0xF = 2, which the
        // lookup below must return.
        uint32_t record[] = {7, item, item & 0xF, 1};
        ASSERT_EQ(PLT_StoreInsert(NONE, id_, 1283, record, sizeof(record)), 0u);
    }
    uint32_t value;
    EXPECT_EQ(DEP_GetPaf(0x08158002, &value), 0u);
    EXPECT_EQ(value, 2u);
    // An unknown item gives an error and also sets the value to 0, so the 2 from the call before
    // does not stay behind.
    EXPECT_EQ(DEP_GetPaf(0x08158003, &value), 0x202A0056u);
    EXPECT_EQ(value, 0u);
}

// Who changed the configuration last travels with the database, and comes back with it.
TEST_F(RunningDatabase, CarriesWhoChangedItLast)
{
    // These words land at offsets 11080 and 11084. The second is the code read back for system 2,
    // while system 3 gets success with code 0.
    SetWord(11072 + 8, 2);
    SetWord(11072 + 12, 0xC0DE);
    CFG_SESSION_CB *session = Add(5, 0, 0);
    session->usCurAgentType = 1;
    ASSERT_EQ(DEP_SetUserCfgChangeTimeAndTerminal(0, 2, session), 0u);
    CMF_DATETIME then, time;
    uint32_t terminal;
    // Read after the change was recorded, yet equal to its time, because the clock is stopped.
    CMF_GetCurrentTime(&then);
    uint32_t crc;
    EXPECT_EQ(DEP_VsConfigCRCCodeGet(0, 2, &crc), 0u);
    EXPECT_EQ(crc, 0xC0DEu);
    EXPECT_EQ(DEP_VsConfigCRCCodeGet(0, 3, &crc), 0u);
    EXPECT_EQ(crc, 0u);

    char folder[] = "/tmp/dep_test_XXXXXX";
    ASSERT_NE(mkdtemp(folder), nullptr);
    std::string file = std::string(folder) + "/config.dat";
    ASSERT_EQ(PLT_StoreSave(id_, file.c_str()), 0u);
    // Moves on one hour, 3,600,000 milliseconds, so that a time restored from the file differs
    // from the current one.
    PLT_ClockMove(3600 * 1000);
    EXPECT_EQ(DEP_ChkConfigDatFileFlowIDRecord(file.c_str()), 0u);

    // The block comes later than the record.
    DEP_VsCommCBDelete(0, 2);
    // The block of system 2 is deleted at this point, so the service has to keep the restored
    // record until the block is inserted again.
    ASSERT_EQ(DEP_RestoreFlowIDRecordWithDat(file.c_str(), 0), 0u);
    DEP_VsCommCBInsert(0, 2, nullptr);
    ASSERT_EQ(DEP_GetUserCfgChangeTimeAndTerminal(0, 2, &time, &terminal), 0u);
    EXPECT_EQ(memcmp(&time, &then, sizeof(time)), 0);
    EXPECT_EQ(terminal, 1u);

    // Without a file the running database tells, and knows nothing of the other system.
    DEP_VsCommCBGet(0, 2)->uiUserChgTerminal = 77;
    EXPECT_EQ(DEP_RestoreFlowIDRecordWithoutDat(0, 2), 0u);
    EXPECT_EQ(DEP_GetUserCfgChangeTimeAndTerminal(0, 2, &time, &terminal), 0u);
    EXPECT_EQ(terminal, 1u);
    // Nothing was recorded for system 0, so it gets terminal 10 and a time other than that of
    // system 2.
    EXPECT_EQ(DEP_RestoreFlowIDRecordWithoutDat(0, 0), 0u);
    EXPECT_EQ(DEP_GetUserCfgChangeTimeAndTerminal(0, 0, &time, &terminal), 0u);
    EXPECT_EQ(terminal, 10u);
    EXPECT_NE(memcmp(&time, &then, sizeof(time)), 0);

    uint8_t answer[7];
    session->uiVrId = 2;
    EXPECT_EQ(DEP_GetConfigChgTimeBySession(5, answer), 0u);
    // The variable time still holds system 0's value. With uiVsMode 0 a session of system 2 is
    // answered with that; with mode 1 it gets its own system's time.
    EXPECT_EQ(memcmp(answer, &time, 7), 0);
    DEP_VsCommCBGet(0, 2)->uiVsMode = 1;
    EXPECT_EQ(DEP_GetConfigChgTimeBySession(5, answer), 0u);
    EXPECT_EQ(memcmp(answer, &then, 7), 0);

    // A damaged record is told from a missing one.
    uint32_t length = description_.size();
    // The service has written its record into the stored description, but description_ still has
    // the old bytes. Without this read the next SetWord would wipe the record out.
    ASSERT_EQ(CMF_TPC_GetDBDesc(name_, &length, description_.data()), 0u);
    SetWord(11468 + 8, 1);
    ASSERT_EQ(PLT_StoreSave(id_, file.c_str()), 0u);
    EXPECT_EQ(DEP_ChkConfigDatFileFlowIDRecord(file.c_str()), 0x00801FF1u);
    // The word changed at 11476 stays changed, but with the record's first word at 0 the record
    // must count as missing and not as damaged.
    SetWord(11468, 0);
    ASSERT_EQ(PLT_StoreSave(id_, file.c_str()), 0u);
    EXPECT_EQ(DEP_ChkConfigDatFileFlowIDRecord(file.c_str()), 0x00801FF0u);
    std::filesystem::remove_all(folder);
}

} // namespace

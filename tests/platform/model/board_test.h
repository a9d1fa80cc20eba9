// A board folder with the sample model and a running database, and sessions that edit it.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/model/model.h"
#include "platform/model/record.h"
#include "platform/system/system.h"
#include "tests/fixture/paths.h"

// Rows and class descriptions are looked up by these values, so they have to agree with the model
// that SetUp compiles.
enum SampleClass : uint32_t {
    PORT = 0x07F01F01,
    BUNDLE = 0x07F01F02,
    PORTADDR = 0x07F01F03,
    PROBE = 0x07F01F04,
    MEMBER = 0x07F01F05,
    ROUTE = 0x07F01F06,
    COUNTER = 0x07F01F07,
    REBOOT = 0x07F07F08,
    PORTVIEW = 0x07F0BF09,
};

// A change made under a session stays in that session's candidate until Commit. Session 0 stands
// for the running database itself in Write, NewObject, ReadPort and MtuOf.
class BoardTest : public testing::Test
{
protected:
    // As a candidate it makes a call work on the running database; as a database identifier it
    // means that none is loaded yet.
    static constexpr uint32_t NONE = 0xFFFFFFFF;

    // The steps build on each other: the model is compiled into the folder, the master database is
    // loaded from there and announced, and the classes are then read from it. A failed assertion
    // here or in StartRunning skips the test body, but TearDown still runs.
    void SetUp() override
    {
        // mkdtemp replaces the X letters in place, so this must be a writable array and not a
        // literal.
        char name[] = "/tmp/modelXXXXXX";
        folder = mkdtemp(name);
        ASSERT_EQ(0, PLT_BoardOpen(folder.c_str()));
        std::vector<const char *> sources = Sources();
        ASSERT_EQ(0u, PLT_DmMakeModel(sources.data(), uint32_t(sources.size()), folder.c_str()));
        ASSERT_EQ(0u, PLT_StoreLoad((folder + "/master").c_str(), "mstdata", &master));
        CFG_SetMasterDBID(master, nullptr);
        ASSERT_EQ(0u, DEP_Init(nullptr));
        ASSERT_NE(nullptr, DEP_VsCommCBInsert(0, 0, nullptr));
        DEP_SetCanSaveConfigPointFlag(1, nullptr);
        ASSERT_EQ(0u, PLT_ModelLoad(master));
        StartRunning();
    }
    void TearDown() override
    {
        MIM_ClassWhiteList_Destroy();
        CMF_DBDiff_Destroy(0);
        MIM_LIB_IdxDestruct();
        DEP_Destroy();
        PLT_ModelUnload();
        CMF_TPC_DropDB(rdbName, 1);
        CMF_TPC_DropDB("mstdata", 1);
        std::filesystem::remove_all(folder);
    }

    // SetUp calls this after construction, so an override in a derived fixture takes effect.
    virtual std::vector<const char *> Sources() const { return {SourcePath("tests/platform/model/data/sample.model")}; }

    // The running database as it is after a start without a saved configuration.
    void StartRunning()
    {
        ASSERT_EQ(0u, CFG_MakeNameForRDB(0, 0, rdbName));
        // A simulated restart comes here with the former database still loaded under this name. On
        // the first start there is nothing to drop, so the result is not checked.
        CMF_TPC_DropDB(rdbName, 1);
        ASSERT_EQ(0u, PLT_StoreLoad((folder + "/base_config.dat").c_str(), rdbName, &rdb));
        // The numbering continues from the rows just loaded: with the two default ports 1 and 2,
        // the next port gets 3.
        ASSERT_EQ(0u, MIM_LIB_IdxRestoreFromDB(rdb, nullptr));
        ASSERT_EQ(0u, CMF_DBDiff_Init(0, 0, nullptr));
    }

    // A session with a candidate of its own.
    uint16_t Open(uint16_t id, uint32_t vs = 0)
    {
        CFG_SESSION_CB session{};
        session.usSsnId = id;
        session.uiVrId = session.uiActVr = vs;
        session.uiRunningConfigDataID = rdb;
        session.uiSyncResDB = session.uiSyncTgtDB = NONE;
        // The candidate is opened before the session is inserted, so the control block already
        // carries its identifier.
        EXPECT_EQ(0u, CMF_TPC_BeginCDB(rdb, &session.uiCandidateConfigDataID));
        EXPECT_EQ(0u, DEP_InsertSession(&session));
        return id;
    }
    // The session must be open, as the result of the search is dereferenced. Ask again after
    // Commit, which replaces the candidate.
    static uint32_t CandidateOf(uint16_t session) { return DEP_GetSessionCB(session)->uiCandidateConfigDataID; }
    static const MIM_CLASS_INFO &ClassOf(uint32_t cid) { return *MIM_LIB_SearchClassInfoByCid(cid); }

    // Writes a row into the session's candidate, or with session 0 into the running database.
    uint32_t Write(uint16_t session, const model::NewRow &row)
    {
        // The same call creates and updates. The row carries its index, so a row read earlier and
        // written back stays the same object.
        const MIM_CLASS_INFO &info = row.View().Class();
        PLT_CHANGE change{info.usTblId, 0, model::RowLength(info), nullptr, row.Bytes().data()};
        return PLT_StoreApply(session ? CandidateOf(session) : NONE, rdb, &change);
    }
    model::NewRow NewObject(uint16_t session, uint32_t cid)
    {
        // The index is taken in the same candidate that the row will be written to. The caller
        // still has to fill the key fields before Write.
        model::NewRow row(ClassOf(cid));
        uint32_t index = 0;
        EXPECT_EQ(0u, PLT_TakeIndex(session ? CandidateOf(session) : NONE, rdb, cid, &index));
        row.SetIndex(index);
        return row;
    }
    // A new port, and its index.
    uint32_t AddPort(uint16_t session, const std::string &name, uint32_t mtu = 1500)
    {
        // Fields are numbered from 1 here, but pstField counts from 0: field 2, the mtu, is
        // pstField[1].
        model::NewRow row = NewObject(session, PORT);
        EXPECT_TRUE(row.SetText(1, name) && row.SetNumber(2, mtu));
        EXPECT_EQ(0u, Write(session, row));
        return row.View().Index();
    }
    uint32_t SetMtu(uint16_t session, const std::string &name, uint32_t mtu)
    {
        // Reads the row, changes one field and writes it back, so the index and the description
        // survive and a commit sees a changed object instead of a new one. Without such a port it
        // returns 1 and writes nothing.
        std::vector<uint8_t> bytes = ReadPort(name, session);
        if (bytes.empty())
            return 1;
        model::NewRow row(model::Row(ClassOf(PORT), bytes.data()));
        row.SetNumber(2, mtu);
        return Write(session, row);
    }
    uint32_t DeletePort(uint16_t session, const std::string &name)
    {
        CMF_DB_CONDS key = ByName(name);
        return CMF_TPC_DeleteRec(CandidateOf(session), rdb, ClassOf(PORT).usTblId, &key, nullptr);
    }
    // The port's row; empty when there is none.
    std::vector<uint8_t> ReadPort(const std::string &name, uint16_t session = 0)
    {
        uint32_t length = model::RowLength(ClassOf(PORT));
        std::vector<uint8_t> row(length);
        CMF_DB_RECBUF buffer{0, 1, length, 0, row.data()};
        CMF_DB_CONDS key = ByName(name);
        // Every failure of the search counts as "no such port", not just a missing row.
        if (CMF_TPC_SelectFirstRec(session ? CandidateOf(session) : NONE, rdb, ClassOf(PORT).usTblId, &key, nullptr,
                                   &buffer))
            row.clear();
        return row;
    }
    // 0: there is no such port.
    uint32_t MtuOf(const std::string &name, uint16_t session = 0)
    {
        std::vector<uint8_t> row = ReadPort(name, session);
        return row.empty() ? 0 : model::Row(ClassOf(PORT), row.data()).Number(ClassOf(PORT).pstField[1]);
    }
    // Commits and gives the session a new candidate, as after each commit; the identifiers move on.
    uint32_t Commit(uint16_t session)
    {
        // After a failure the session keeps its old candidate and the identifiers stay where they
        // are; the caller decides how to go on.
        uint32_t ret = PLT_DmPersist(session);
        if (ret)
            return ret;
        uint32_t flowId = 0, magicId = 0;
        // The next flow number goes to both places that hold it, the private information of the
        // database and the virtual system, so that they stay equal.
        CFG_GetDBPrivInfo(0, 0, &flowId, &magicId, nullptr);
        CFG_SetDBPrivInfo(0, 0, flowId + 1, magicId, nullptr);
        DEP_VsConfigIDInc(0, 0, flowId + 1, 0);
        // The new identifier is written straight into the session's control block, where
        // CandidateOf finds it.
        return CMF_TPC_BeginCDB(rdb, &DEP_GetSessionCB(session)->uiCandidateConfigDataID);
    }

    std::string folder;
    char rdbName[64] = "";
    uint32_t master = NONE, rdb = NONE;

private:
    static CMF_DB_CONDS ByName(const std::string &name)
    {
        CMF_DB_CONDS key{};
        key.usNum = 1;
        key.astCond[0].ucFieldId = 1;
        // The key was zeroed and the last byte is left alone, so the name stays terminated; a
        // longer one is cut.
        strncpy(reinterpret_cast<char *>(key.astCond[0].aucValue), name.c_str(), sizeof key.astCond[0].aucValue - 1);
        return key;
    }
};

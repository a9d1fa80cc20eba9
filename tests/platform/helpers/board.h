// A board with the component's own model, a running database and the depository.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/helpers/helpers.h"
#include "platform/model/model.h"
#include "platform/model/record.h"
#include "tests/fixture/paths.h"

// Builds a complete small board in a folder of its own for each test and takes it down again.
// SetUp compiles two models into the folder, loads the master and the running database from there,
// and starts the depository with virtual system 0. Tests then add systems, sessions, objects and
// files with the helpers, which work on those same databases. The order in SetUp matters, as each
// step uses what the one before has made; TearDown undoes it roughly backwards.
class HelpersTest : public testing::Test
{
protected:
    static constexpr uint32_t NONE = 0xFFFFFFFF, NOT_FOUND = 0x202A0056;
    static constexpr uint32_t UNUSABLE = 0x0080023E, MISSING = 0x0080024D, INVALID = 0x00800211;

    void SetUp() override
    {
        // mkdtemp replaces the six X with a unique name, so tests that run side by side do not
        // share files. The folder lies in memory.
        char name[] = "/dev/shm/qbXXXXXX";
        folder = mkdtemp(name);
        ASSERT_EQ(0, PLT_BoardOpen(folder.c_str()));
        const char *models[] = {SourcePath("platform/model/component.model"),
                                SourcePath("platform/database/cfgdb/sample.model")};
        // The folder was empty, so master and base_config.dat, which are loaded below, have to be
        // made before those loads.
        ASSERT_EQ(0u, PLT_DmMakeModel(models, std::size(models), folder.c_str()));
        ASSERT_EQ(0u, PLT_StoreLoad((folder + "/master").c_str(), "mstdata", &master));
        ASSERT_EQ(0u, CFG_SetMasterDBID(master, nullptr));
        ASSERT_EQ(0u, PLT_ModelLoad(master));
        ASSERT_EQ(0u, DEP_Init(nullptr));
        ASSERT_TRUE(AddVs(0, 0, ""));
        // The name is kept because later calls address the running database by it, not by its
        // number: SetWord and the drop in TearDown.
        ASSERT_EQ(0u, CFG_MakeNameForRDB(0, 0, rdbName));
        ASSERT_EQ(0u, PLT_StoreLoad((folder + "/base_config.dat").c_str(), rdbName, &rdb));
    }
    // GoogleTest calls this even when an ASSERT in SetUp has failed, so it may meet a board that
    // is only half built.
    void TearDown() override
    {
        DEP_Destroy();
        PLT_ModelUnload();
        CMF_TPC_DropDB(rdbName, 1);
        CMF_TPC_DropDB("mstdata", 1);
        // The number of the master is kept outside the fixture and would otherwise still point to
        // the dropped database in the next test.
        CFG_SetMasterDBID(NONE, nullptr);
        std::filesystem::remove_all(folder);
    }

    static CFG_VS_COMM_CB *AddVs(uint32_t vs, uint32_t mode, const char *name)
    {
        CFG_VS_COMM_CB *block = DEP_VsCommCBInsert(0, vs, nullptr);
        if (block) {
            block->uiVsMode = mode;
            strncpy(block->acVsName, name, sizeof block->acVsName - 1);
        }
        return block;
    }
    static CFG_SESSION_CB *AddSession(uint16_t id)
    {
        CFG_SESSION_CB session{};
        session.usSsnId = id;
        // Zero could be read as the number of a database, so both fields say explicitly that there
        // is none.
        session.uiSyncResDB = session.uiSyncTgtDB = NONE;
        EXPECT_EQ(0u, DEP_InsertSession(&session));
        // The block above is local and ends here. Tests change the session through this pointer to
        // the depository's own block.
        return DEP_GetSessionCB(id);
    }

    // A word of the running database's description.
    uint32_t Word(size_t at) const
    {
        // The offset counts bytes from the start of the description, and four bytes from there
        // must lie within its 15572.
        std::vector<uint8_t> description(15572);
        EXPECT_EQ(0u, MIM_RDB_ReadDescOf(rdb, description.data()));
        return model::Load<uint32_t>(&description[at]);
    }
    void SetWord(size_t at, uint32_t value) const
    {
        // Reads the whole description, changes one word and writes all of it back, so the other
        // words keep their values.
        std::vector<uint8_t> description(15572);
        EXPECT_EQ(0u, MIM_RDB_ReadDescOf(rdb, description.data()));
        model::Store(&description[at], value);
        EXPECT_EQ(0u, CMF_TPC_SetDBDesc(rdbName, description.data(), static_cast<uint32_t>(description.size())));
    }

    // Inserts an object of a class; numbers and texts in the order of its fields.
    template <class... Values> void Insert(uint32_t cid, Values... values) const
    {
        // Values go to fields 1, 2, 3 and so on; the fold runs from left to right, which keeps
        // numbers and values together. Insert(0x0D30002B, 5, 0, 12) sets field 1 to 5, field 2 to
        // 0 and field 3 to 12.
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
        ASSERT_NE(info, nullptr);
        model::NewRow row(*info);
        uint32_t fid = 0;
        (Set(row, ++fid, values), ...);
        std::span<const uint8_t> bytes = row.Bytes();
        // NONE stands where a candidate database could be named, so the row goes straight into the
        // running one.
        EXPECT_EQ(0u, PLT_StoreInsert(NONE, rdb, info->usTblId, bytes.data(), static_cast<uint32_t>(bytes.size())));
    }

    // Paths are those of the component: relative ones lie below the running system.
    static std::string Real(const std::string &path)
    {
        char real[512] = "";
        EXPECT_EQ(PLT_RealPath(path.c_str(), real, sizeof real), 0) << path;
        return real;
    }
    static void Put(const std::string &path, const std::string &content)
    {
        // Makes missing parent folders. The stream then replaces whatever the file held before.
        std::filesystem::create_directories(std::filesystem::path(Real(path)).parent_path());
        std::ofstream(Real(path), std::ios::binary) << content;
    }
    static std::string Content(const std::string &path)
    {
        // A missing file reads as empty text, so use Exists to tell the two apart.
        std::ifstream file(Real(path), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static bool Exists(const std::string &path) { return std::filesystem::exists(Real(path)); }

    std::string folder;
    char rdbName[64] = "";
    uint32_t master = NONE, rdb = NONE;

private:
    // The overload follows the type of the value. A 0 passed through Insert is an int variable,
    // not a null pointer, and so ends up here.
    static void Set(model::NewRow &row, uint32_t fid, uint32_t value) { EXPECT_TRUE(row.SetNumber(fid, value)); }
    static void Set(model::NewRow &row, uint32_t fid, const char *value) { EXPECT_TRUE(row.SetText(fid, value)); }
};

// A temporary folder with a board, and databases that go away with the test.
#pragma once
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "platform/database/database.h"
#include "platform/system/system.h"

// Gives each test a board in a folder of its own and an open database "rdb" with a table of packed
// Port records. SetUp makes them before the test's body runs, Make notes each database it creates
// in names, and TearDown drops those before it removes the folder. Records go in through MakePort
// and Insert; conditions built by the Where helpers go to Names, which joins the matches into one
// string to compare. Port has to stay in step with the field list in Make: 4 + 12 + 2 + 4 = 22
// bytes, without padding.
struct __attribute__((packed)) Port {
    uint32_t uiId;
    char acName[12];
    int16_t sLevel;
    uint32_t uiSerial;
};

inline Port MakePort(uint32_t id, const char *name, int16_t level = 0, uint32_t serial = 0)
{
    Port port{id, {}, level, serial};
    // The braces have zeroed acName and at most 11 of its 12 bytes are copied, so a longer name is
    // cut and still ends with a zero.
    strncpy(port.acName, name, sizeof port.acName - 1);
    return port;
}

class DatabaseTest : public testing::Test
{
protected:
    static constexpr uint16_t PORT = 7;

    void SetUp() override
    {
        char folder[] = "/tmp/database_test_XXXXXX";
        // mkdtemp writes the real name over the X's, so folder must be a writable array.
        ASSERT_TRUE(mkdtemp(folder));
        strFolder = folder;
        ASSERT_EQ(0, PLT_BoardOpen((strFolder + "/board").c_str()));
        uiDbId = Make("rdb");
    }
    void TearDown() override
    {
        for (const std::string &name : names)
            CMF_TPC_DropDB(name.c_str(), 1);
        std::filesystem::remove_all(strFolder);
    }
    // A database with the table 7 "port": key id, further indexes on name and serial number.
    uint32_t Make(const char *name)
    {
        // Conditions and indexes name a field by its position in this list: {3} is serial. The
        // name has 11 characters, and its terminator takes the twelfth byte of acName.
        CMF_DB_FIELDDEF fields[] = {{"id", 0, 11, 4}, {"name", 0, 7, 11}, {"level", 0, 13, 2}, {"serial", 0, 11, 4}};
        CMF_DB_INDEXDEF indexes[] = {{"byid", 2, 1, 1, {0}}, {"byname", 2, 0, 1, {1}}, {"byserial", 2, 0, 1, {3}}};
        CMF_DB_TBLDEF table{"port", 0, 0, 0, 4, 3, fields, indexes, 0};
        uint32_t id = PLT_DB_NONE;
        // EXPECT and not ASSERT, because ASSERT returns without a value and Make has to return
        // one.
        EXPECT_EQ(0u, CMF_TPC_CreateDB(name, "", nullptr, nullptr));
        EXPECT_EQ(0u, CMF_TPC_OpenDB("", name, &id));
        EXPECT_EQ(0u, PLT_CreateTblById(id, PORT, &table));
        names.push_back(name);
        return id;
    }
    uint32_t Insert(const Port &port, uint32_t cdb = PLT_DB_NONE)
    {
        return PLT_StoreInsert(cdb, uiDbId, PORT, &port, sizeof port);
    }
    static CMF_DB_CONDS Where(uint8_t field, uint32_t op, const void *value, size_t length)
    {
        CMF_DB_CONDS conds{};
        conds.usNum = 1;
        conds.astCond[0].ucFieldId = field;
        conds.astCond[0].uiOp = op;
        memcpy(conds.astCond[0].aucValue, value, length);
        return conds;
    }
    static CMF_DB_CONDS WhereId(uint32_t id) { return Where(0, 0, &id, sizeof id); }
    static CMF_DB_CONDS WhereName(const char *name) { return Where(1, 0, name, strlen(name) + 1); }
    // The names of the matching records, in the order in which they come.
    std::string Names(const CMF_DB_CONDS *conds, uint32_t cdb = PLT_DB_NONE) { return NamesOf(uiDbId, conds, cdb); }
    static std::string NamesOf(uint32_t db, const CMF_DB_CONDS *conds = nullptr, uint32_t cdb = PLT_DB_NONE)
    {
        Port ports[64]{};
        // The 64 is usRecNum: it goes in as the room in ports and comes out as the number of
        // records found.
        CMF_DB_RECBUF buffer{0, 64, sizeof ports, 0, reinterpret_cast<uint8_t *>(ports)};
        uint32_t ret = CMF_TPC_SelectAllRec(cdb, db, PORT, conds, nullptr, &buffer);
        // No match gives an empty string and any other error "failed", so a test can tell the two
        // apart.
        if (ret)
            return ret == PLT_ERR_NOT_FOUND ? "" : "failed";
        std::string text;
        for (int i = 0; i < buffer.usRecNum; ++i)
            text += std::string(i ? " " : "") + ports[i].acName;
        return text;
    }
    std::string Path(const char *name) const { return strFolder + "/" + name; }
    static std::string ReadBytes(const std::string &path)
    {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static void WriteBytes(const std::string &path, std::string_view bytes)
    {
        std::ofstream(path, std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    }

    std::string strFolder;
    uint32_t uiDbId = 0;
    std::vector<std::string> names;
};

// A running database as a start makes it: from the files of a data model, with temporary
// tables and default records, and with the atoms that sessions and the standby write.
#include "fixture.h"
#include "platform/database/cfgdb/board_data.h"
#include "platform/model/model.h"
#include "platform/model/record.h"

namespace
{

// The expected values below come from this text. The first port row leaves out the mtu and gets
// 1500, the second has 9000. The lower half of each class id is the table id: 0x1F02 is 7938,
// 0x1F03 is 7939 and 0x0503 is 1283.
constexpr char MODEL[] = "version 7 \"TEST V1\"\n"
                         "class 0x07F01F01 port\n"
                         "  1 name str:15 key name\n  2 mtu u32 default=1500\n"
                         "row port 1=port0\nrow port 1=port1 2=9000\n"
                         "class 0x07F01F02 counter temp\n"
                         "  1 id u32 key\n  2 text str:80\n"
                         "row counter 1=5 2=default\nrow counter 1=6\nrow counter 1=7\n"
                         "class 0x07F01F03 gauge temp\n  1 id u32 key\n"
                         "internal\n"
                         "class 0x08140503 specvalue\n  1 item u32 key\n  2 value u32\n"
                         "row specvalue 1=0x08148005 2=3\n"
                         "class 0x18141C73 cfgpolicy\n  1 type u32 key\n  2 value u32\n"
                         "row cfgpolicy 1=15 2=1000\n"
                         "class 0x0814065A container\n"
                         "  1 vs u32 key\n  2 mode u32\n  3 ls u32\n  4 name str:31\n  5 state u32\n"
                         "row container 1=0 4=root 5=1\nrow container 1=3 2=1 4=blue 5=1\n";
constexpr uint32_t PORT_CLASS = 0x07F01F01, COUNTER_CLASS = 0x07F01F02;

// Every test works on a master database and a running database that are built anew from MODEL. The
// helpers read a port's mtu through a change set and build the raw bytes of an atom.
class BaseDataTest : public DatabaseTest
{
protected:
    void SetUp() override
    {
        // The steps depend on each other. The files are made from the model, the master is
        // restored and registered, the library is initialised from the master, and the running
        // database comes last. Later lookups by class id rely on the library being ready.
        DatabaseTest::SetUp();
        char root[256];
        QEB_GetCommonRootPath(root, sizeof root);
        strData = std::string(root) + "/data/";
        WriteBytes(Path("test.model"), MODEL);
        std::string path = Path("test.model");
        const char *models[] = {path.c_str()};
        ASSERT_EQ(0u, PLT_MakeBoardData(models, 1, nullptr));
        ASSERT_EQ(0u, MIM_DRM_RestoreWholeDb((strData + "master").c_str(), "mstdata", 256, &uiMaster, 0));
        ASSERT_EQ(0u, CFG_SetMasterDBID(uiMaster, nullptr));
        ASSERT_EQ(0u, MIM_LIB_Init(uiMaster, nullptr));
        ASSERT_EQ(0u, MIM_DRM_RestoreWholeDb((strData + "base_config.dat").c_str(), "rdb0", 256, &uiRdb, 7));
        names.insert(names.end(), {"mstdata", "rdb0", "paf.dat", "com_cb_cfg"});
    }
    void TearDown() override
    {
        // The index and the library go before the master id is taken back and before the base
        // class cleans up, the reverse of the way they were set up.
        MIM_LIB_IdxDestruct();
        MIM_LIB_Destroy(nullptr);
        CFG_SetMasterDBID(PLT_DB_NONE, nullptr);
        DatabaseTest::TearDown();
    }
    // The mtu of a port; 0 when there is none.
    uint32_t MtuOf(const char *port, uint32_t cdb)
    {
        CMF_DB_CONDS key{};
        key.usNum = 1;
        key.astCond[0].ucFieldId = 1;
        strcpy(reinterpret_cast<char *>(key.astCond[0].aucValue), port);
        uint32_t mtu = 0;
        CMF_DB_FIELDS fields{1, {2}};
        CMF_DB_RECBUF buffer{0, 1, 4, 0, reinterpret_cast<uint8_t *>(&mtu)};
        // The return code is not looked at: when no record matches, mtu keeps its 0. That works as
        // a sign for a missing port because no port in these tests is given an mtu of 0. With
        // PLT_DB_NONE the running database is read without a change set.
        CMF_TPC_SelectFirstRec(cdb, uiRdb, CMF_GetTabIdByClassId(PORT_CLASS), &key, &fields, &buffer);
        return mtu;
    }
    // The data of an atom with that operation on a port.
    static std::vector<uint8_t> AtomOf(uint16_t operation, const char *port, uint32_t mtu, uint32_t index)
    {
        const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(PORT_CLASS);
        model::NewRow row(info);
        row.SetText(1, port);
        row.SetNumber(2, mtu);
        row.SetIndex(index);
        // An atom starts with the operation at offset 0, its length at 2 and the class id at 4.
        // The remaining header bytes and the 4 * usWords bytes after them stay zero, and the row
        // follows.
        std::vector<uint8_t> data(12 + 4u * info.usWords);
        // This counts the 12 bytes of the header, 12 at the end, 4 * usWords between header and
        // row, and a row of 4 * usWords + uiRecLen bytes. It must match the real size, because a
        // length that does not fit the class is refused.
        auto length = static_cast<uint16_t>(24 + 8 * info.usWords + info.uiRecLen);
        memcpy(&data[0], &operation, 2);
        memcpy(&data[2], &length, 2);
        memcpy(&data[4], &PORT_CLASS, 4);
        data.insert(data.end(), row.Bytes().begin(), row.Bytes().end());
        data.resize(data.size() + 12);
        return data;
    }
    std::string strData;
    uint32_t uiMaster = 0, uiRdb = 0;
};

TEST_F(BaseDataTest, TemporaryTablesHaveTheirDefaultsAndTravelInPieces)
{
    // Creating the tables a second time must succeed and must not add the default records again.
    // The query below still finds three counters.
    for (int twice = 0; twice < 2; ++twice)
        ASSERT_EQ(0u, CMF_CreateDBTmpTableAll(uiRdb, 0, 0, 1));
    uint32_t rowLength = model::RowLength(*MIM_LIB_SearchClassInfoByCid(COUNTER_CLASS));
    CMF_TMPQUERY cursor{};
    cursor.uiCdbId = PLT_DB_NONE;
    cursor.uiRdbId = uiRdb;
    cursor.usRecNum = 50;
    std::string seen;
    uint32_t ret;
    // The cursor carries the position from call to call, and each call hands over a block that the
    // caller frees, even when it holds no rows. The loop ends with the not-found code once all
    // temporary tables are through.
    while ((ret = CMF_QueryTmpDataAll4RDB(&cursor, 2 * rowLength + 5, nullptr)) == 0) {
        seen += std::to_string(cursor.usTblId) + ":" + std::to_string(cursor.usRecNum) + " ";
        QEB_Free_F(cursor.pucRows, __FILE__, __LINE__);
    }
    EXPECT_EQ(PLT_ERR_NOT_FOUND, ret);
    // The limit of two rows and five bytes leaves no room for a third row. The three counters come
    // as 2 and 1, then an empty piece closes the table. The gauge table has no rows and gives just
    // its empty piece.
    EXPECT_EQ("7938:2 7938:1 7938:0 7939:0 ", seen);

    ASSERT_EQ(0u, PLT_StoreSave(uiRdb, Path("saved").c_str()));
    uint32_t saved;
    uint16_t table;
    ASSERT_EQ(0u, PLT_StoreLoad(Path("saved").c_str(), "saved", &saved));
    names.push_back("saved");
    EXPECT_EQ(0u, CMF_TPC_GetTblId(saved, "port", &table));
    // The saved file brings back the port table but not the temporary one, so temporary tables
    // last only as long as the running database.
    EXPECT_EQ(PLT_DB_NO_TABLE, CMF_TPC_GetTblId(saved, "counter", &table));
}

TEST_F(BaseDataTest, RunningDatabaseAnswersTheComponent)
{
    // 77 is a marker: the failed lookup of type 16 must leave the value alone, and the one of type
    // 15 must replace it by 1000.
    uint32_t id, value = 77, number;
    PLT_EnvSet(PLT_ENV_LOGICAL_SYSTEM, 0);
    ASSERT_EQ(0u, CFG_GetRDBID(0, 4, &id, nullptr)); // virtual systems share it
    EXPECT_EQ(uiRdb, id);
    EXPECT_EQ(PLT_ERR_NOT_FOUND, CFG_GetCfgPolicyByType(&value, 16, nullptr));
    EXPECT_EQ(77u, value);
    EXPECT_EQ(0u, CFG_GetCfgPolicyByType(&value, 15, nullptr));
    EXPECT_EQ(1000u, value);

    CMF_VS_REC *list;
    // Only the container row with id 3 has mode 1. The caller gets a list that it has to free. For
    // mode 2 nothing matches and the call reports not found.
    ASSERT_EQ(0u, CFG_GetAllVrRecByMode(PLT_DB_NONE, uiRdb, 1, &number, &list, nullptr));
    ASSERT_EQ(1u, number);
    EXPECT_EQ(3u, list->uiVsId);
    EXPECT_STREQ("blue", list->acName);
    QEB_Free_F(list, __FILE__, __LINE__);
    EXPECT_EQ(PLT_ERR_NOT_FOUND, CFG_GetAllVrRecByMode(PLT_DB_NONE, uiRdb, 2, &number, &list, nullptr));
    ASSERT_EQ(0u, CMF_GetVrListFromDB(PLT_DB_NONE, uiRdb, &number, &list));
    EXPECT_EQ(1u, number); // the table is missing, and virtual system 0 is always there
    QEB_Free_F(list, __FILE__, __LINE__);

    CMF_DB_FIELDDEF fields[] = {{"uiLsID", 0, 11, 4},     {"uiVsID", 0, 11, 4},    {"aucFileName", 0, 7, 127},
                                {"uiConfigID", 0, 11, 4}, {"uiFileCrc", 0, 11, 4}, {"uiUsrCfgChgId", 0, 11, 4}};
    CMF_DB_INDEXDEF key{"aucFileName", 2, 1, 3, {0, 1, 2}};
    CMF_DB_TBLDEF startup{"StpTBL", 0, 0, 256, 6, 1, fields, &key, 0};
    CFG_CFGFILE_REC record{}, found{};
    record.uiVsID = 3;
    strcpy(record.aucFileName, "x.dat");
    record.uiConfigID = 9;
    char name[16];
    uint16_t table;
    // The name is made from the id 0x1234, and the lookup by the same id must lead to the database
    // created under that name.
    CFG_MakeCfgDBName(0x1234, name);
    ASSERT_EQ(0u, CMF_TPC_CreateDB(name, "", nullptr, nullptr));
    names.push_back(name);
    ASSERT_EQ(0u, CFG_GetCfgDBID(0x1234, &id, nullptr));
    ASSERT_EQ(0u, CMF_TPC_CreateTbl(id, &startup, &table));
    ASSERT_EQ(0u, CFG_InsertOneRecord(id, table, sizeof record, &record));
    // The record belongs to virtual system 3. The same file name asked for under virtual system 0
    // is not found, so the name alone does not identify a record.
    EXPECT_EQ(PLT_ERR_NOT_FOUND, CFG_GetCfgFileRecord(0, 0, nullptr, "x.dat", &found));
    EXPECT_EQ(0u, CFG_GetCfgFileRecord(0, 3, nullptr, "x.dat", &found));
    EXPECT_EQ(9u, found.uiConfigID);

    uint32_t flow, magic;
    ASSERT_EQ(0u, CFG_SetDBPrivInfo(0, 0, 12, 34, nullptr));
    ASSERT_EQ(0u, CFG_GetDBPrivInfo(0, 0, &flow, &magic, nullptr));
    EXPECT_EQ(12u, flow);
    EXPECT_EQ(34u, magic);
}

TEST_F(BaseDataTest, SpecificationDatabaseFitsTheMasterAndGoesIntoTheRunningOne)
{
    uint8_t fixed[256];
    char version[240];
    uint32_t crc, again;
    std::string paf = strData + "paf.dat";
    EXPECT_EQ(0u, MIM_PAF_VerifyCodeSignature(paf.c_str(), 5));
    ASSERT_EQ(0u, CMF_DBRestoreFile(paf.c_str(), "paf.dat", "", 1, nullptr, 0));
    ASSERT_EQ(0u, CMF_TPC_GetDBFixDesc("paf.dat", fixed));
    ASSERT_EQ(0u, CMF_GetMasterDbVersionByDBId(uiMaster, version));
    EXPECT_STREQ("TEST V1", version);
    // The version text starts at byte 8 of the fixed description, and it must agree with the
    // version of the master that the file was made for.
    EXPECT_STREQ(version, reinterpret_cast<char *>(fixed) + 8);
    ASSERT_EQ(0u, CMF_GetMasterDbVersion(version));
    EXPECT_STREQ("TEST V1", version);

    ASSERT_EQ(0u, MIM_LCS_SpecDBExpand(0xFFFFFFFF));
    ASSERT_EQ(0u, MIM_LCS_GetSpecDBCrc(&crc));
    CMF_DB_CONDS all{};
    // The table is emptied first, so a record found there afterwards can have come only from the
    // merge.
    ASSERT_EQ(0u, CMF_TPC_DeleteRec(PLT_DB_NONE, uiRdb, 1283, &all, nullptr));
    // The second merge meets the records of the first and must succeed as well.
    for (int twice = 0; twice < 2; ++twice)
        ASSERT_EQ(0u, MIM_LCS_MergeSpecDB2RDB(uiRdb, 0, 0, 0, nullptr));
    uint32_t values[2];
    CMF_DB_FIELDS fields{2, {1, 2}};
    CMF_DB_RECBUF buffer{0, 1, sizeof values, 0, reinterpret_cast<uint8_t *>(values)};
    ASSERT_EQ(0u, CMF_DBSelectAllRec(uiRdb, 1283, nullptr, &fields, &buffer));
    EXPECT_EQ(0x08148005u, values[0]);
    EXPECT_EQ(3u, values[1]);
    // Merging reads the specification database and may not alter it, so its checksum stays the
    // same.
    ASSERT_EQ(0u, MIM_LCS_GetSpecDBCrc(&again));
    EXPECT_EQ(crc, again);
}

// Packages add what is missing, in the order of their names, and change nothing that is there.
TEST_F(BaseDataTest, PackagesAddRecordsAndTables)
{
    char root[256];
    // Starts at 1 so that the 0 expected below shows that the call has written it. With no
    // packages the restore has nothing to do and still succeeds.
    uint32_t number = 1;
    MIM_DRM_PKG *packages;
    ASSERT_EQ(0u, MIM_DRM_GetAllPkg(&number, &packages));
    EXPECT_EQ(0u, number);
    EXPECT_EQ(0u, MIM_DRM_RestorePkgBaseRdb(uiRdb, 0));
    ASSERT_EQ(0, PLT_RealPath("/usr/local/omu/model-packages", root, sizeof root));
    // The packages are made in the order b, a, so finding a at index 0 shows that the list is
    // sorted by name. Each one holds port 1 and a port numbered after its letter, 97 for a and 98
    // for b.
    for (const char *name : {"b", "a"}) {
        std::filesystem::create_directories(std::string(root) + "/" + name);
        Insert(MakePort(1, name));
        Insert(MakePort(static_cast<uint32_t>(name[0]), name));
        ASSERT_EQ(0u, PLT_StoreSave(uiDbId, (std::string(root) + "/" + name + "/base.dat").c_str()));
        CMF_DB_CONDS all{};
        // The table is emptied between the rounds, otherwise the file of package a would also hold
        // the ports of package b.
        CMF_TPC_DeleteRec(PLT_DB_NONE, uiDbId, PORT, &all, nullptr);
    }
    ASSERT_EQ(0u, MIM_DRM_GetAllPkg(&number, &packages));
    ASSERT_EQ(2u, number);
    EXPECT_STREQ("a", packages[0].acName);
    EXPECT_EQ(std::string(root) + "/a", reinterpret_cast<char *>(packages[0].aucData));
    QEB_Free_F(packages, __FILE__, __LINE__);
    CMF_TPC_DropTbl(uiRdb, CMF_GetTabIdByClassId(PORT_CLASS)); // the packages bring a table of that name
    ASSERT_EQ(0u, MIM_DRM_RestorePkgBaseRdb(uiRdb, 0));
    // Package a comes first and adds ports 1 and 97. Port 1 of package b is then already there and
    // keeps the name a, and port 98 is added. In key order that reads a, a, b.
    EXPECT_EQ("a a b", NamesOf(uiRdb));
}

// The standby applies what it receives; what it keeps is enough to undo it later.
TEST_F(BaseDataTest, AtomsAreWrittenAndUndone)
{
    uint32_t cdb;
    ASSERT_EQ(0u, CMF_TPC_BeginCDB(uiRdb, &cdb));
    // Operation 0 inserts, 1 updates and 2 deletes. The last two steps must fail and change
    // nothing: port0 already exists and keeps its 4000, and port7 does not exist and so reads as
    // 0.
    struct {
        uint16_t operation;
        const char *port;
        uint32_t mtu, ret, after;
    } steps[] = {
        {1, "port0", 4000, 0, 4000},
        {0, "port9", 100, 0, 100},
        {2, "port1", 0, 0, 0},
        {0, "port0", 1, PLT_ERR_EXISTS, 4000},
        {1, "port7", 1, PLT_ERR_NOT_FOUND, 0},
    };
    std::vector<uint8_t *> written;
    for (const auto &step : steps) {
        // Set to null for each step, so that a step that writes nothing leaves nothing to collect.
        // The three that succeed each give a block with what is needed to undo them, and the
        // caller owns it.
        uint8_t *block = nullptr;
        std::vector<uint8_t> atom = AtomOf(step.operation, step.port, step.mtu, 40);
        EXPECT_EQ(step.ret, CMF_WriteSlaveCDBByAtom(1, cdb, uiRdb, uiMaster, atom.data(), &block, nullptr));
        EXPECT_EQ(step.after, MtuOf(step.port, cdb));
        if (block)
            written.push_back(block);
    }
    ASSERT_EQ(3u, written.size());
    // The writes went into the change set, so the running database itself still has the default.
    EXPECT_EQ(1500u, MtuOf("port0", PLT_DB_NONE));
    // The blocks are applied from the last to the first, because each describes the state just
    // before its own write.
    for (auto at = written.rbegin(); at != written.rend(); ++at) {
        DEP_ATOM_CB atom{};
        atom.pData = *at;
        EXPECT_EQ(0u, CMF_WriteCDBByAtom(cdb, uiRdb, uiMaster, &atom, nullptr));
        QEB_Free_F(*at, __FILE__, __LINE__);
    }
    // The callback returns 99 for whatever change it is given. A result of 0 therefore means that
    // it was not called, and that undoing has left the change set empty.
    auto any = [](const PLT_CHANGE *, void *) -> uint32_t { return 99; };
    EXPECT_EQ(0u, PLT_StoreChanges(cdb, any, nullptr));
    std::vector<uint8_t> cut = AtomOf(0, "port8", 1, 41);
    uint8_t *block = nullptr;
    // Raises the first byte of the length field, so that the length no longer agrees with the size
    // that the class gives.
    ++cut[2]; // a length that does not fit the class
    EXPECT_NE(0u, CMF_WriteSlaveCDBByAtom(1, cdb, uiRdb, uiMaster, cut.data(), &block, nullptr));
    EXPECT_EQ(0u, CMF_TPC_RollbackByCDBId(cdb));
}

} // namespace

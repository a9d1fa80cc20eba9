// What travels: byte order, atoms of applications, changes of the model itself.
#include "board_test.h"
#include "platform/messaging/messaging.h"
#include "tests/fixture/paths.h"

#include <map>
#include <random>

namespace
{

class ExchangeTest : public BoardTest
{
};

// The model swaps in place, so the test works on a copy and keeps the row to compare with. Each
// field is turned by its type. The leading word 0x0F, one bit for each of the four set fields, and
// the index are turned as 32-bit numbers, and the text stays as it is. Of the 21 hop bytes only
// the first four are turned (1 2 3 4 becomes 4 3 2 1), of the time only the first two (E9 07
// becomes 07 E9).
TEST_F(ExchangeTest, SwapsARowAndBack)
{
    model::NewRow row(ClassOf(ROUTE));
    const uint8_t hop[21] = {1, 2, 3, 4, 5, 6}, time[7] = {0xE9, 0x07, 3, 4, 5, 6, 7};
    row.SetNumber(1, 0x01020304);
    row.SetText(2, "abc");
    row.Set(3, hop);
    row.Set(4, time);
    row.SetIndex(0x0A0B0C0D);
    std::vector<uint8_t> bytes(row.Bytes().begin(), row.Bytes().end());
    ASSERT_EQ(0u, MIM_Byteorder_ReverseDimCfgClassRec(&ClassOf(ROUTE), 0, 0, bytes.data(), nullptr));
    const uint8_t expected[] = {0, 0, 0, 0x0F, 1, 2, 3, 4, 'a',  'b', 'c', 0, 0, 0, 0,   0,   0,   0,  0,
                                0, 0, 0, 0,    0, 4, 3, 2, 1,    5,   6,   0, 0, 0, 0,   0,   0,   0,  0,
                                0, 0, 0, 0,    0, 0, 0, 7, 0xE9, 3,   4,   5, 6, 7, 0xA, 0xB, 0xC, 0xD};
    EXPECT_EQ(std::vector<uint8_t>(std::begin(expected), std::end(expected)), bytes);
    // A second swap has to undo the first exactly, so no field may be treated differently in its
    // turned form.
    ASSERT_EQ(0u, MIM_Byteorder_ReverseDimCfgClassRec(&ClassOf(ROUTE), 0, 0, bytes.data(), nullptr));
    EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), row.Bytes().begin()));
}

// Builds a foreign database by hand by turning the description and then both port rows, and has
// the model turn it back. The description has to come back byte for byte as well, not only the
// rows.
TEST_F(ExchangeTest, BringsADatabaseOfTheOtherOrderIntoThisOne)
{
    std::vector<uint8_t> description(15572);
    uint32_t length = 15572;
    ASSERT_EQ(0u, CMF_TPC_GetDBDesc(rdbName, &length, description.data()));
    std::vector<uint8_t> before = description;
    MIM_ReverseRdbDescStruct(description.data(), 15572, 1, nullptr);
    ASSERT_EQ(0u, CMF_TPC_SetDBDesc(rdbName, description.data(), 15572));
    for (const char *name : {"port0", "port1"}) {
        std::vector<uint8_t> row = ReadPort(name);
        MIM_Byteorder_ReverseDimCfgClassRec(&ClassOf(PORT), 0, 0, row.data(), nullptr);
        PLT_CHANGE change{ClassOf(PORT).usTblId, 0, static_cast<uint32_t>(row.size()), nullptr, row.data()};
        ASSERT_EQ(0u, PLT_StoreApply(NONE, rdb, &change));
    }
    // Proves that the preparation worked: 9000 is 0x2328, which reads as 0x28230000 once its bytes
    // are turned. Without this check the test would also pass if nothing had ever been swapped.
    EXPECT_NE(9000u, MtuOf("port0"));
    ASSERT_EQ(0u, MIM_ByteOrder_ReverseRdbData(rdbName, "", rdb, nullptr));
    EXPECT_EQ(9000u, MtuOf("port0"));
    ASSERT_EQ(0u, CMF_TPC_GetDBDesc(rdbName, &length, description.data()));
    EXPECT_EQ(before, description);
    // The order has to be recognised from the database itself. A call that swapped blindly would
    // spoil the 9000 again here.
    ASSERT_EQ(0u, MIM_ByteOrder_ReverseRdbData(rdbName, "", rdb, nullptr)); // already done
    EXPECT_EQ(9000u, MtuOf("port0"));
}

// An application's request with one atom for each operation.
struct Request {
    // The head of the message, all zero. Atom() keeps two 16-bit counters in it: the number of
    // atoms at offset 24 and the bytes behind the head at offset 28.
    std::vector<uint8_t> bytes = std::vector<uint8_t>(44);
    // Appends one atom: operation at 0, length at 2, class at 4, number of fields at 10, bitmap of
    // the fields at 12 and the record from 16 on. The length leaves out the four bytes up to its
    // own end, so a record of 20 bytes gives 12 + 20 = 32 for an atom of 36.
    void Atom(uint16_t op, uint32_t cid, uint8_t fields, uint32_t bitmap, const std::vector<uint8_t> &record)
    {
        // An offset and not a pointer, because the resize may move the buffer.
        size_t at = bytes.size();
        bytes.resize(at + 16 + record.size());
        model::Store(&bytes[at], op);
        model::Store(&bytes[at + 2], static_cast<uint16_t>(12 + record.size()));
        model::Store(&bytes[at + 4], cid);
        bytes[at + 10] = fields;
        model::Store(&bytes[at + 12], bitmap);
        std::copy(record.begin(), record.end(), bytes.begin() + static_cast<ptrdiff_t>(at) + 16);
        model::Store(&bytes[24], static_cast<uint16_t>(model::Load<uint16_t>(&bytes[24]) + 1));
        model::Store(&bytes[28], static_cast<uint16_t>(bytes.size() - 44));
    }
    // Copies the request into a newly allocated message. The caller owns it and gives it back with
    // DMS_MsgFree, so one request can serve for many messages.
    DMS_MSG *Message() const
    {
        DMS_MSG *message = QEB_MsgAlloc_F(1, static_cast<uint32_t>(bytes.size()), __FILE__, __LINE__);
        memcpy(static_cast<void *>(message), bytes.data(), bytes.size());
        return message;
    }
};

// Both atoms carry the same record and bitmap and differ only in the operation. The set passes on
// both fields, the delete only the first one, the name.
TEST_F(ExchangeTest, TurnsAtomsIntoCommands)
{
    model::NewRow port(ClassOf(PORT));
    port.SetText(1, "x");
    port.SetNumber(2, 7);
    std::vector<uint8_t> values(port.View().Values().begin(), port.View().Values().end());
    Request request;
    request.Atom(1, PORT, 4, 0b0011, values);
    request.Atom(2, PORT, 4, 0b0011, values);
    DMS_MSG *message = request.Message();
    void *blocks = nullptr;
    uint32_t length = 0;
    uint16_t count = 0;
    ASSERT_EQ(0u, CMF_TranslateObjFromAtom(message, &blocks, &length, &count, nullptr));
    // Head of 20 bytes; each field 8 bytes and its value, a text with its zero.
    ASSERT_EQ(2, count);
    // The text "x" takes two bytes with its zero and the number four. That makes 42 bytes for the
    // set and 30 for the delete, 72 together, and is why the second block starts at 42 and the
    // number lies at 20 + 10 + 8 = 38.
    ASSERT_EQ((20u + 8 + 2 + 8 + 4) + (20 + 8 + 2), length);
    auto *at = static_cast<uint8_t *>(blocks);
    auto set = model::Load<DEP_OBJ_BLOCK>(at), erase = model::Load<DEP_OBJ_BLOCK>(at + 42);
    EXPECT_EQ(std::pair(uint16_t(1), uint16_t(2)), std::pair(set.usOptType, set.usFieldNum));
    EXPECT_EQ(std::pair(uint16_t(2), uint16_t(1)), std::pair(erase.usOptType, erase.usFieldNum));
    EXPECT_EQ(7u, model::Load<uint32_t>(at + 38));
    // The translated blocks are a separate allocation that the caller frees, apart from the
    // message.
    QEB_Free_F(blocks, __FILE__, __LINE__);
    DMS_MsgFree(message);

    // Any lengths: refused or read, never beyond the message.
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) {
        Request damaged = request;
        // Only bytes from 24 on are changed, that is the counters in the head and the atoms,
        // because these decide how far a reader goes.
        damaged.bytes[24 + random() % (damaged.bytes.size() - 24)] = static_cast<uint8_t>(random());
        // Cuts the message to between 44 bytes and its full size. The head stays whole, while the
        // counters in it may now promise more than is there.
        damaged.bytes.resize(44 + random() % (damaged.bytes.size() - 43));
        message = damaged.Message();
        CMF_GetValidInnerAtom(message, nullptr, nullptr);
        // The last round's blocks are already freed, so the pointer is cleared. Otherwise a call
        // that fails or yields nothing could lead to a second free.
        blocks = nullptr;
        if (CMF_TranslateObjFromAtom(message, &blocks, &length, &count, nullptr) == 0 && blocks)
            QEB_Free_F(blocks, __FILE__, __LINE__);
        MIM_ReverseAppcfgiMsg(message, DMS_MsgLenGet(message), 1, nullptr);
        DMS_MsgFree(message);
    }
}

// A patch adds a class; the standby learns it from the master's atoms.
TEST_F(ExchangeTest, CarriesAModelPatchToTheStandby)
{
    std::vector<uint8_t> cls(31), field(34);
    const uint32_t cid = 0x07F01F0A;
    model::Store(&cls[0], cid);
    // Copies the seven letters without a zero; the vector is zero-filled and ends the name.
    memcpy(&cls[4], "patched", 7);
    model::Store(&field[0], cid);
    field[4] = 1;
    memcpy(&field[6], "id", 2);
    field[22] = PLT_TYPE_U32;
    field[23] = 4;
    field[25] = PLT_FIELD_KEY;
    // The patch starts with four bytes that hold the number of tables at offset 2. Each table
    // follows with a head of 12 bytes and its record, so the whole is 4 + (12 + 31) + (12 + 34) =
    // 93 bytes.
    std::vector<uint8_t> data(4);
    data[2] = 2;
    for (auto [table, record] : {std::pair(1, &cls), std::pair(2, &field)}) {
        uint16_t head[6] = {uint16_t(table), uint16_t(record->size()), 0, 1, 0, 0};
        auto *bytes = reinterpret_cast<uint8_t *>(head);
        data.insert(data.end(), bytes, bytes + sizeof head);
        data.insert(data.end(), record->begin(), record->end());
    }
    MIM_MASTER_ATOM patch{};
    // One byte short is refused as a whole: the count stays 0, although the class record was
    // complete.
    EXPECT_NE(0u, MIM_MasterAtom_Restore(&patch, data.data(), static_cast<uint32_t>(data.size()) - 1, nullptr));
    EXPECT_EQ(0u, patch.uiCount);
    ASSERT_EQ(0u, MIM_MasterAtom_Restore(&patch, data.data(), static_cast<uint32_t>(data.size()), nullptr));
    // Restoring into a list of one's own only reads the atoms. The model changes with
    // MIM_MasterAtom_UpdateMim, and the global list, from which the standby is served below, with
    // MIM_UpdateGlobalMasterAtom.
    EXPECT_EQ(nullptr, MIM_LIB_SearchClassInfoByCid(cid));
    ASSERT_EQ(0u, MIM_MasterAtom_UpdateMim(&patch, nullptr));
    ASSERT_EQ(0u, MIM_UpdateGlobalMasterAtom(&patch, nullptr));
    ASSERT_NE(nullptr, MIM_LIB_SearchClassInfoByCid(cid));
    EXPECT_EQ(4u, ClassOf(cid).uiRecLen);

    void *piece = nullptr;
    uint32_t length = 0;
    uint64_t position = 0;
    // 20 bytes cannot hold even the smaller part of 12 + 31. The loop below goes on with the
    // position that this refused call leaves behind.
    EXPECT_EQ(0x801F12u, MIM_MasterAtom_Extract(&patch, &position, 20, &piece, &length, nullptr));
    std::vector<std::vector<uint8_t>> pieces;
    // The position goes back to 0 after the last piece and so ends the loop; the limit of five
    // stops a position that never does. The parts of 43 and 46 bytes do not fit into 60 together,
    // hence two pieces.
    do {
        ASSERT_EQ(0u, MIM_MasterAtom_Extract(MIM_GetGlobalMasterAtom(), &position, 60, &piece, &length, nullptr));
        // Copied, because the extracted piece is freed at once and the bytes are needed again
        // further down.
        pieces.emplace_back(static_cast<uint8_t *>(piece), static_cast<uint8_t *>(piece) + length);
        QEB_Free_F(piece, __FILE__, __LINE__);
    } while (position && pieces.size() < 5);
    EXPECT_EQ(2u, pieces.size());

    // From here on the same process plays the standby. Lists, database, id and cache are all
    // renewed, so that nothing of the patch is left and the class is unknown again.
    MIM_MasterAtom_Clean(MIM_GetGlobalMasterAtom());
    MIM_MasterAtom_Clean(&patch);
    CMF_TPC_DropDB("mstdata", 1); // the standby's own
    ASSERT_EQ(0u, PLT_StoreLoad((folder + "/master").c_str(), "mstdata", &master));
    CFG_SetMasterDBID(master, nullptr);
    MIM_ResetMasterCache(nullptr);
    EXPECT_EQ(nullptr, MIM_LIB_SearchClassInfoByCid(cid));
    // Unlike the restore into a private list above, restoring into the global list is enough for
    // the class to be found, with no separate update of the model. Each piece is accepted by
    // itself.
    for (const std::vector<uint8_t> &part : pieces)
        EXPECT_EQ(0u, MIM_MasterAtom_Restore(MIM_GetGlobalMasterAtom(), part.data(), uint32_t(part.size()), nullptr));
    EXPECT_NE(nullptr, MIM_LIB_SearchClassInfoByCid(cid));
    MIM_MasterAtom_Clean(MIM_GetGlobalMasterAtom());
}

// With the component's own classes: versions and verification codes.
class VersionTest : public BoardTest
{
protected:
    std::vector<const char *> Sources() const override
    {
        return {SourcePath("tests/platform/model/data/sample.model"), SourcePath("platform/model/component.model")};
    }
    // Reads fields 1 and 2 of table 1281 into a map from location to code. A record is 12 bytes, a
    // 32-bit location and then the 64-bit code. There is room for ten records, and a failed read
    // gives an empty map, which the size checks of the caller notice.
    std::map<uint32_t, uint64_t> Codes()
    {
        std::map<uint32_t, uint64_t> codes;
        CMF_DB_FIELDS both{2, {1, 2}};
        uint8_t records[10][12];
        CMF_DB_RECBUF buffer{0, 0, sizeof records, 0, records[0]};
        if (!CMF_TPC_SelectAllRec(NONE, rdb, 1281, nullptr, &both, &buffer))
            for (int i = 0; i < buffer.usRecNum; ++i)
                codes[model::Load<uint32_t>(records[i])] = model::Load<uint64_t>(records[i] + 4);
        return codes;
    }
};

TEST_F(VersionTest, GivesEachLocationACodeThatChangesWithTheConfiguration)
{
    ASSERT_EQ(0u, MIM_InitLocVeriCodeTableRec(master, rdb, nullptr));
    auto first = Codes();
    EXPECT_EQ(3u, first.size());
    // Filling the table again must keep codes that are already there, otherwise a restart would
    // look like a change of the configuration.
    ASSERT_EQ(0u, MIM_InitLocVeriCodeTableRec(master, rdb, nullptr));
    EXPECT_EQ(first, Codes());
    ASSERT_EQ(0u, CMF_UpdateAllLocCfgVeriCodeRec(0, 0, nullptr));
    auto second = Codes();
    EXPECT_EQ(3u, second.size());
    // Every location has to move, and upwards. A location that the first reading did not have
    // makes at() throw, so the set of locations has to stay the same too.
    for (auto [location, code] : second)
        EXPECT_GT(code, first.at(location));
    EXPECT_EQ(1u, g_pstDepLib->uiLocVeriCodeUpdated);
    EXPECT_EQ(0u, MIM_InitCompVeriCodeTableRec(master, rdb, nullptr));
    EXPECT_EQ(0u, MIM_InitCompVeriCodeTableRec(master, rdb, nullptr));
}

TEST_F(VersionTest, RecognisesDatabasesOfAnotherModel)
{
    // Starts with 1, so that the 0 below must have been written by the call.
    uint32_t result = 1;
    EXPECT_EQ(0u, CMF_VerifyMimVersion(rdbName, nullptr, &result, 0));
    EXPECT_EQ(0u, result);
    // Each case replaces the first occurrence of one text in the sample model. The empty pair
    // finds position 0 and replaces nothing, which gives the unchanged model as a control.
    // Version, names, added fields, defaults and initial rows count as another model; the last two
    // changes do not.
    const struct {
        std::string from, to;
        uint32_t result;
    } changes[] = {
        {"", "", 0},
        {"V1R1", "V1R2", 0x800258},
        {"version 7", "version 8", 0x800258},
        {"4 speed", "4 delay", 0x800258},
        {"  2 level  u8\n", "  2 level  u8\n  3 delay  u32\n", 0x800258},
        {"default=1500\n  3", "default=1400\n  3", 0x800258},
        {"row port 1=port0 2=9000", "row port 1=port0", 0x800258},
        {"  2 total  u64", "  2 total  u32", 0}, // no file has it
        {"script=1,2,3", "script=1", 0},
    };
    const std::string other = folder + "/other", path = other + "/changed.model", base = other + "/base_config.dat";
    std::filesystem::create_directory(other);
    for (const auto &[from, to, expected] : changes) {
        std::stringstream whole;
        whole << std::ifstream(SourcePath("tests/platform/model/data/sample.model")).rdbuf();
        std::string text = whole.str();
        // If the sample is reworded, a case whose text is gone must fail here and not quietly
        // compare an unchanged model.
        ASSERT_NE(text.find(from), text.npos) << from;
        std::ofstream(path) << text.replace(text.find(from), from.size(), to);
        const char *sources[] = {path.c_str(), SourcePath("platform/model/component.model")};
        ASSERT_EQ(0u, PLT_DmMakeModel(sources, 2, other.c_str()));
        EXPECT_EQ(expected, CMF_VerifyMimVersion(nullptr, base.c_str(), &result, 0)) << to;
        EXPECT_EQ(expected, result);
    }

    // Older software did not know the records: there the number stood twice.
    std::vector<uint8_t> description(15572);
    uint32_t length = 15572;
    ASSERT_EQ(0u, CMF_TPC_GetDBDesc(rdbName, &length, description.data()));
    // Repeats the four bytes at offset 4 at offset 8, the form described above. The check has to
    // accept this database, and does so without a place for the result.
    std::copy_n(&description[4], 4, &description[8]);
    ASSERT_EQ(0u, CMF_TPC_SetDBDesc(rdbName, description.data(), length));
    EXPECT_EQ(0u, CMF_VerifyMimVersion(rdbName, nullptr, nullptr, 0));
}

} // namespace

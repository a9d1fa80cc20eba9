// What travels between the boards is big-endian, and comes back as it was.
#include <algorithm>
#include <cstring>
#include <memory>
#include <sstream>
#include <vector>

#include "backup/registry.h"
#include "ha/byte_order/payload_order.h"
#include "ha/byte_order/table_order.h"
#include "tests/fixture/board.h"
#include "tests/fixture/component.h"

namespace
{

// Builds payloads, sends them through the registered reverser of their type and compares the
// result with a list of fields. It is a base of its own because fixtures for the component and for
// the whole board both need it.
struct Payloads {
    // A block of its own, so that a write behind its end is seen.
    using Payload = std::vector<uint8_t>;
    static Payload Bytes(size_t size)
    {
        Payload payload(size);
        // The bytes run 1, 8, 15 and so on, and repeat only after 256. Neighbours therefore
        // differ, and a field that was turned can't look like one that wasn't.
        for (size_t i = 0; i < size; ++i)
            payload[i] = static_cast<uint8_t>(i * 7 + 1);
        return payload;
    }
    template <class T> static void PutAt(Payload &payload, size_t at, T value)
    {
        // Many fields lie at odd offsets, so the value is copied instead of written through a
        // pointer. It is stored in host order.
        memcpy(payload.data() + at, &value, sizeof value);
    }
    // With isLocal 1 the payload goes from host to wire order, with 0 back again. The reverser
    // needs to know, because it must read a count in host order: before turning it in one
    // direction, after turning it in the other.
    static uint32_t Turn(uint16_t type, Payload &payload, uint32_t isLocal)
    {
        const CFG_BAK_TYPE_ROW *row = CFG_GetBakTypeFuncTbl(type, g_pstCfgThis);
        return row->pfnReverse(static_cast<uint32_t>(payload.size()), payload.data(), isLocal, g_pstCfgThis);
    }
    // The fields of records count from where each begins.
    static void ExpectTurned(uint16_t type, const Payload &host, const std::string &fields,
                             std::vector<std::pair<size_t, std::string>> records = {})
    {
        // The expected bytes are made from the field list alone, independently of the reverser.
        Payload expected = host, payload = host;
        // The fields of the head are treated as one more record that begins at 0.
        records.emplace_back(0, fields);
        for (const auto &[from, list] : records) {
            std::istringstream words(list);
            for (std::string word; words >> word;) {
                size_t width = 0, at = 0, count = 1;
                // A word is width@offset, with xN for a row of N. Without xN the count keeps its
                // 1. For a record that begins at 4, "4@8x3" reverses the four bytes at 12, 16 and
                // 20.
                sscanf(word.c_str(), "%zu@%zux%zu", &width, &at, &count);
                for (at += from; count--; at += width)
                    std::reverse(expected.data() + at, expected.data() + at + width);
            }
        }
        EXPECT_EQ(Turn(type, payload, 1), CFG_OK) << type;
        // Comparing positions instead of contents makes a failure name the first wrong byte; with
        // no difference the position is the size.
        EXPECT_EQ(size_t(std::ranges::mismatch(payload, expected).in1 - payload.begin()), host.size())
            << "is the first wrong byte of type " << type;
        // The turned payload goes back through the same function and must match the host's in
        // every byte, those between the fields included.
        EXPECT_EQ(Turn(type, payload, 0), CFG_OK) << type;
        EXPECT_TRUE(payload == host) << type;
    }
};

class ByteOrder : public ComponentTest, protected Payloads
{
};

TEST_F(ByteOrder, ComesBackAsItWas)
{
    struct Case {
        uint16_t type;
        size_t size;
        size_t countAt;
        uint32_t count;
        uint8_t countWidth; // 0: the length tells
    };
    // The sizes of tables include their records: type 68 has a head of 6 bytes and two records of
    // 1165, type 46 a head of 4 and one such record.
    constexpr Case CASES[] = {
        {5, 6},
        {11, 8},
        {12, 268},
        {15, 144},
        {18, 788, 4, 3, 4},
        {22, 148},
        {23, 298, 0, 2, 2},
        {24, 68, 0, 2, 4},
        {25, 364},
        {26, 428},
        {33, 66},
        {37, 116},
        {38, 568},
        {46, 1169},
        {55, 36},
        {56, 20, 0, 2, 4},
        {61, 316},
        {62, 16},
        {68, 6 + 2 * 1165, 0, 2, 2},
        {70, 28, 0, 2, 4},
        {71, 48},
        {82, 28},
        {87, 358, 0, 2, 2},
        {88, 288},
        {91, 25},
        {97, 7},
        {99, 44, 0, 2, 4},
        {103, 24},
        {104, 76},
    };
    for (const Case &c : CASES) {
        Payload payload = Bytes(c.size);
        // The pattern would claim far too many records: its first two bytes, 1 and 8, read as
        // 2049. The true count replaces it.
        if (c.countWidth == 2)
            PutAt(payload, c.countAt, static_cast<uint16_t>(c.count));
        if (c.countWidth == 4)
            PutAt(payload, c.countAt, c.count);
        // Taken after the count is in place, because this is the state that has to come back.
        const Payload before = payload;
        EXPECT_EQ(Turn(c.type, payload, 1), CFG_OK) << c.type;
        // A reverser that does nothing would pass the comparison after the way back; this catches
        // it.
        EXPECT_NE(payload, before) << c.type;
        EXPECT_EQ(Turn(c.type, payload, 0), CFG_OK) << c.type;
        EXPECT_EQ(payload, before) << c.type;
    }
}

// Each payload against the bytes that a peer expects: "4@8" is a u32 at 8, "4@8x3" three in a row.
TEST_F(ByteOrder, TurnsJustTheFieldsOfEachType)
{
    struct Case {
        std::vector<uint16_t> types;
        size_t size;
        std::string fields;
        size_t countAt = 0;
        uint8_t countWidth = 0, count = 0;
    };
    // An empty list means that the type's payload must stay as it is. Where there are records, the
    // list spells out each of them: type 6 has a head of 4 bytes and two records of 57, so the
    // fields at 4, 52 and 56 return at 61, 109 and 113, and 4 + 2 * 57 gives the 118.
    const Case cases[] = {
        {{0, 2, 3, 4, 20, 21, 27, 34, 35, 39, 40, 42, 43, 44, 45, 57, 59, 93, 94}, 64, ""},
        {{1, 36}, 8, "2@0"},
        {{5}, 8, "2@0 4@2"},
        {{6}, 118, "2@0x2 4@4x12 2@52x2 4@56 4@61x12 2@109x2 4@113", 2, 2, 2},
        {{19}, 78, "2@0 4@2 2@38 4@40 2@76"},
        {{32}, 48, "4@16x2 4@40x2"},
        {{33}, 66, "2@0 4@18x4 4@50x4"},
        {{87}, 180, "2@0 4@2x4 2@18 4@20x40", 0, 2, 1},
        {{95}, 44, "2@0x2 4@4x10", 2, 2, 2},
        {{11}, 8, "2@0 4@4"},
        {{12, 13, 14, 53, 78, 85, 83}, 300, "4@0x3"},
        {{15}, 144, "4@0x2 2@8x2 4@12"},
        {{17, 18}, 1048, "4@0x3 4@268 4@528", 4, 4, 3},
        {{22}, 148, "4@0x2 4@136x3"},
        {{23}, 298, "2@0 4@2x2 4@138x3 4@150x2 4@286x3", 0, 2, 2},
        {{24}, 68, "4@0x17", 0, 4, 2},
        {{25}, 392, "4@0x88 2@352 4@356x2"},
        {{26}, 428, "4@8x8 4@296 2@300x2 4@304x7 4@412 4@420 2@424x2"},
        {{29, 30, 41, 54, 73, 77, 81, 90, 92, 98}, 32, "4@0"},
        {{37}, 116, "4@0x3 4@44 4@48 2@52 4@60x3 4@72 2@76 4@84x3 4@96x3 8@108"},
        {{38}, 568, "4@8x2 2@16x2 4@20x2 4@32 4@40x2 2@48"},
        {{55}, 36, "4@0 2@24x2 4@28x2"},
        {{56}, 20, "4@0x5", 0, 4, 2},
        {{60, 69, 72, 76, 102}, 16, "4@0x2"},
        {{61}, 316, "4@0 4@16x2 2@24x2 4@28x2 2@36 4@44 4@52"},
        {{62}, 16, "2@0x2 4@4x3"},
        {{70}, 40, "4@0x7", 0, 4, 2},
        {{71}, 48, "4@4 4@12 4@20x2 4@32 4@40x2"},
        {{75}, 300, "4@0x3 2@12x3"},
        {{82}, 28, "2@0 4@8x2 2@16x2 4@20x2"},
        {{86}, 12, "2@0 4@4x2"},
        {{88}, 288, "4@0x4 2@16 2@24"},
        {{91}, 25, "4@0x6"},
        {{97}, 7, "2@0x3"},
        {{99}, 44, "4@0 4@4x2 2@12 4@20 4@24x2 2@32 4@40", 0, 4, 2},
        {{103}, 24, "4@0x6"},
        {{104}, 76, "4@12 2@20"},
    };
    for (const Case &c : cases)
        for (uint16_t type : c.types) {
            Payload host = Bytes(c.size);
            // All bytes of the count are cleared before the lowest is set, or the pattern would
            // remain in the upper one: a two-byte count of 2 becomes 2, 0 in host order.
            std::fill_n(&host[c.countAt], c.countWidth, 0);
            if (c.countWidth)
                host[c.countAt] = c.count;
            ExpectTurned(type, host, c.fields);
        }
}

// The record has grown from version to version; its size says which fields it has.
TEST_F(ByteOrder, ASessionIsTurnedAsFarAsItReaches)
{
    // A single session follows two u16, a table of them three u16, the first of which is the
    // count.
    constexpr size_t RECORD_AT = 4, ALL_AT = 6;
    // Offsets count from the start of the session, so the same list serves for each record of a
    // table.
    const std::string always = "2@0x2 4@4x6 4@28x2 4@290 2@326 2@334x2 4@338x2 4@350x7 2@378 4@382x3 4@410x7 2@438 "
                               "4@694x3 4@730 2@738 2@745 ";
    const std::string newer = "4@752 4@772x2 2@782x3 4@812 4@832x2 ";
    // Each pair is the size of a session and the fields it has beyond the constant ones. The size
    // decides, not just the reach: 808 bytes cover offset 752, yet the u32 there is turned only
    // from 828 on.
    const std::pair<size_t, std::string> cases[] = {{808, ""},
                                                    {828, "4@752"},
                                                    {832, "4@752 4@772"},
                                                    {836, "4@752 4@772x2 4@832"},
                                                    {876, "4@752 4@772x2 2@782x3 4@832x2"},
                                                    {1288, newer},
                                                    {1292, newer + "4@1157"},
                                                    {1293, newer + "4@1157x2"}};
    for (const auto &[size, tail] : cases) {
        for (uint16_t type : {46, 47, 48, 49, 50, 63, 64, 65, 66, 67})
            ExpectTurned(type, Bytes(RECORD_AT + size), "2@0x2", {{RECORD_AT, always + tail}});
        // Two sessions of equal size follow each other. The reverser is given only the whole
        // length and the count, so it has to work out the size of one from these.
        Payload all = Bytes(ALL_AT + 2 * size);
        PutAt(all, 0, uint16_t{2});
        for (uint16_t type : {51, 68})
            ExpectTurned(type, all, "2@0x3", {{ALL_AT, always + tail}, {ALL_AT + size, always + tail}});
    }
}

TEST_F(ByteOrder, FieldsAreWhereTheOtherBoardLooks)
{
    // Spelled out byte by byte, without the field lists: the number 2 must arrive as 0, 0, 0, 2.
    Payload state(8);
    PutAt(state, 0, uint32_t{2});
    PutAt(state, 4, uint32_t{0x01020304});
    Turn(76, state, 1);
    EXPECT_EQ(state, (Payload{0, 0, 0, 2, 1, 2, 3, 4}));

    // One entry of 32 bytes follows the count. Its last u32 begins at 32, so the lowest byte of
    // the 9 ends up at 35, the very end.
    Payload ids(4 + 32);
    PutAt(ids, 0, uint32_t{1});
    PutAt(ids, 4 + 28, uint32_t{9});
    Turn(24, ids, 1);
    EXPECT_EQ(ids[3], 1);
    EXPECT_EQ(ids[35], 9);
}

// A peer may say more than it has sent.
TEST_F(ByteOrder, NothingBehindTheEndIsTouched)
{
    for (uint16_t type = 0; type <= CFG_BAK_TYPE_MAX; ++type) {
        const CFG_BAK_TYPE_ROW *row = CFG_GetBakTypeFuncTbl(type, pstLocal);
        // Not every number has a row, and a row may lack a reverser.
        if (!row || !row->pfnReverse)
            continue;
        // The sizes are mostly odd or tiny, so that they end within a head, a field or a record.
        for (size_t size : {1, 2, 3, 5, 7, 13, 17, 41, 77, 150, 753, 834}) {
            // Zeros give empty counts, ones small wrong numbers, and 0xFF the largest counts and
            // lengths a peer can claim.
            for (uint8_t fill : {0x00, 0x01, 0xFF}) {
                auto bytes = std::make_unique<uint8_t[]>(size);
                memset(bytes.get(), fill, size);
                // The result isn't checked, as it depends on type and size. What counts is that
                // the block, allocated at exactly this size, isn't overrun.
                row->pfnReverse(static_cast<uint32_t>(size), bytes.get(), 0, pstLocal);
            }
        }
    }
}

TEST_F(ByteOrder, ABadRecordStopsTheTable)
{
    Payload objects(2 + 6 + 3);
    PutAt(objects, 0, uint16_t{1});
    // Only 3 bytes follow the length field at 6, which claims 100. The reverser must give
    // CFG_ERR_BUTT instead of going on.
    PutAt(objects, 6, uint16_t{100}); // longer than what is there
    EXPECT_EQ(CFG_BO_HA_TableRecReverse(CFG_HA_TBL_SYNC_OBJ, 11, objects.data(), 1, pstLocal), CFG_ERR_BUTT);
    // The end marker of the table numbers is no table itself and is refused.
    EXPECT_NE(CFG_BO_HA_TableRecReverse(CFG_HA_TBL_END, 11, objects.data(), 1, pstLocal), CFG_OK);
}

// Payloads whose layout the data model knows.
class ModelOrder : public BoardScenario, protected Payloads
{
protected:
    // VALUES is the size of all values of one MIXED record: 4 for id, 1 for level, 2 for port, 7
    // for name with its end, 21 for ip, 7 for since and 8 for octets make 50.
    static constexpr uint32_t MIXED = 0x07F01F30, VALUES = 50;
    // The extra class has one field of each kind that is turned differently, which gives the
    // reversers a record whose layout is fully known here.
    std::string MoreModel() const override
    {
        return "class 0x07F01F30 mixed temp\n1 id u32 key\n2 level u8\n3 port u16\n4 name str:6\n5 ip addr\n"
               "6 since time\n7 octets u64";
    }
    // Lists what is turned within the values: id at 0, port at 5, the number at the start of ip at
    // 14, the year of since at 35 and octets at 42. Level, name and the other bytes of ip and
    // since stay.
    static std::string Values(size_t at)
    {
        std::string fields;
        for (auto [width, offset] : {std::pair(4, 0), {2, 5}, {4, 14}, {2, 35}, {8, 42}})
            fields += " " + std::to_string(width) + "@" + std::to_string(at + offset);
        return fields + " ";
    }
    // The word that says which fields are set, the values, the index.
    static std::string Row(size_t at)
    {
        // A row takes 4 + 50 + 4 = 58 bytes, so of two rows in one payload the second begins 58
        // behind the first, as at 16 and 74 for type 16.
        return " 4@" + std::to_string(at) + Values(at + 4) + "4@" + std::to_string(at + 4 + VALUES) + " ";
    }
};

TEST_F(ModelOrder, TurnsJustTheFieldsOfEachType)
{
    // Overwrites the pattern at one place with a count, length, class or flag that the reverser
    // relies on.
    struct Number {
        size_t at, width;
        uint32_t value;
    };
    struct Case {
        std::vector<uint16_t> types;
        size_t size;
        std::vector<Number> numbers; // by which the reverser finds its way
        std::string fields;
    };
    // The part that types 52 and 89 share: a head of 4 bytes and 20 entries of 540, together
    // 10804.
    const auto extra = [](size_t at) {
        std::string fields = " 2@" + std::to_string(at) + "x2";
        for (size_t entry = at + 4; entry < at + 10804; entry += 540)
            for (auto [width, offset] : {std::pair(4, 0), {2, 4}, {4, 12}, {2, 272}, {4, 280}})
                fields += " " + std::to_string(width) + "@" + std::to_string(entry + offset);
        return fields + " ";
    };
    const std::string atomHead = "2@0x2 4@4x5 4@32 2@36x2 4@40 2@44 4@48 ";
    // The length at 38 counts from 40 on, so 82 ends the first payload at 122. In the second, 86
    // doesn't match the known layout: only the atom's head is turned, the values stay, and the
    // walk goes on at 40 + 86 = 126, where a known atom is turned in full.
    const Case cases[] = {
        {{7}, 122, {{2, 2, 1}, {38, 2, 82}, {40, 4, MIXED}}, atomHead + Row(52)},
        // The class of another version, and behind it one that is known.
        {{7},
         244,
         {{2, 2, 2}, {38, 2, 86}, {40, 4, MIXED}, {160, 2, 82}, {162, 4, MIXED}},
         atomHead + "4@126x5 4@154 2@158x2 4@162 2@166 4@170" + Row(174)},
        {{8, 9}, 28, {{2, 2, 2}}, "2@0x2 4@4x6"},
        // A field that changes, a relation that goes, an atom without images, the slice of a default record.
        {{10, 28},
         187,
         {{4, 2, 4},
          {6, 2, 2},
          {8, 2, 34},
          {10, 4, 0x10001},
          {86, 2, 3},
          {88, 2, 11},
          {90, 4, 1},
          {113, 4, 0},
          {121, 2, 8},
          {123, 2, 54},
          {125, 4, 0x10000}},
         "2@0x7 4@14 4@18 2@22 2@41 4@44x2 4@52 2@56 2@75 4@78x2 2@86x4 4@94x3 2@106 2@109x4 4@117 2@121x4 4@129"},
        {{16}, 132, {{8, 2, 0x1F30}, {10, 2, 2}, {12, 4, 58}}, "4@0x2 2@8x2 4@12" + Row(16) + Row(74)},
        // An application's update with one atom.
        {{31},
         118,
         {{0, 2, 1},
          {6, 2, 110},
          {11, 1, 0},
          {32, 2, 1},
          {34, 1, 0},
          {36, 2, 66},
          {52, 2, 0},
          {54, 2, 62},
          {56, 4, MIXED},
          {62, 1, 7}},
         "2@0 4@2 2@6 4@16x3 2@28x3 2@36x2 4@40x3 2@52x2 4@56 2@60 4@64" + Values(68)},
        {{52},
         15572,
         {},
         "4@0x4 4@256x2" + extra(264) +
             "2@11068x2 4@11072x40 2@11232x2 4@11236 2@11240x2 2@11244 4@11252x41 2@11416x2"},
        {{58}, 8, {}, "4@0x2"},
        // A changed object with both images, and a record without any.
        {{80},
         216,
         {{0, 4, 2}, {12, 4, MIXED}, {36, 2, 66}, {40, 4, 0}, {44, 4, 0}, {204, 2, 0}, {212, 4, 1}},
         "4@0x2 4@12x3 2@24 4@28x2 2@36 4@40x2" + Values(48) + "4@98x4" + Values(114) +
             "4@164x4 4@180x3 2@192 4@196x2 2@204 4@208x2"},
        {{89}, 10804, {}, extra(0)},
    };
    for (const Case &c : cases)
        for (uint16_t type : c.types) {
            Payload host = Bytes(c.size);
            // Only the lowest bytes of the value are copied, as many as the field is wide, which
            // is right for a little-endian host.
            for (const Number &number : c.numbers)
                memcpy(&host[number.at], &number.value, number.width);
            ExpectTurned(type, host, c.fields);
        }
}

} // namespace

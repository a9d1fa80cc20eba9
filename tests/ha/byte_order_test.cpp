// What travels between the boards is big-endian, and comes back as it was.
#include <cstring>
#include <memory>
#include <vector>

#include "backup/registry.h"
#include "ha/payload_order.h"
#include "ha/table_order.h"
#include "tests/fixture/component.h"

namespace
{

// Each case takes the reverse function of a type from the backup table and runs it on raw bytes.
// With isLocal 1 a payload goes from the order of this machine to that of the wire, with 0 back
// again. This matters for types with a count, which has to be read before or after it is turned.
class ByteOrder : public ComponentTest
{
protected:
    // A block of its own, so that a write behind its end is seen.
    using Payload = std::vector<uint8_t>;
    static Payload Bytes(size_t size)
    {
        Payload payload(size);
        // Neighbouring bytes differ by 7, modulo 256, so turning a field of two or more bytes
        // changes it. Equal bytes would hide a missing turn.
        for (size_t i = 0; i < size; ++i)
            payload[i] = static_cast<uint8_t>(i * 7 + 1);
        return payload;
    }
    template <class T> static void Put(Payload &payload, size_t at, T value)
    {
        memcpy(payload.data() + at, &value, sizeof value);
    }
    uint32_t Turn(uint16_t type, Payload &payload, uint32_t isLocal)
    {
        // The row is used unchecked, so the type must have both a row and a reverse function.
        const CFG_BAK_TYPE_ROW *row = CFG_GetBakTypeFuncTbl(type, pstLocal);
        return row->pfnReverse(static_cast<uint32_t>(payload.size()), payload.data(), isLocal, pstLocal);
    }
};

TEST_F(ByteOrder, ComesBackAsItWas)
{
    struct Case {
        uint16_t type;
        // Type 24, for example, has a count of 4 bytes and two records of 32, which makes 68.
        size_t size;
        size_t countAt;
        uint32_t count;
        uint8_t countWidth; // 0: the length tells
    };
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
        // The pattern itself would be a wild count: the bytes 1 and 8 read as 0x0801, or 2049
        // records, on a little-endian machine.
        if (c.countWidth == 2)
            Put(payload, c.countAt, static_cast<uint16_t>(c.count));
        if (c.countWidth == 4)
            Put(payload, c.countAt, c.count);
        const Payload before = payload;
        EXPECT_EQ(Turn(c.type, payload, 1), CFG_OK) << c.type;
        // Without this, a function that does nothing would pass for a round trip.
        EXPECT_NE(payload, before) << c.type;
        EXPECT_EQ(Turn(c.type, payload, 0), CFG_OK) << c.type;
        EXPECT_EQ(payload, before) << c.type;
    }
}

TEST_F(ByteOrder, FieldsAreWhereTheOtherBoardLooks)
{
    Payload state(8);
    Put(state, 0, uint32_t{2});
    Put(state, 4, uint32_t{0x01020304});
    Turn(76, state, 1);
    EXPECT_EQ(state, (Payload{0, 0, 0, 2, 1, 2, 3, 4}));

    Payload ids(4 + 32);
    Put(ids, 0, uint32_t{1});
    Put(ids, 4 + 28, uint32_t{9});
    Turn(24, ids, 1);
    // The count fills bytes 0 to 3 and the field at 4 + 28 bytes 32 to 35; big-endian puts the
    // small value into the last byte of each.
    EXPECT_EQ(ids[3], 1);
    EXPECT_EQ(ids[35], 9);
}

// A peer may say more than it has sent.
TEST_F(ByteOrder, NothingBehindTheEndIsTouched)
{
    for (uint16_t type = 0; type <= CFG_BAK_TYPE_MAX; ++type) {
        const CFG_BAK_TYPE_ROW *row = CFG_GetBakTypeFuncTbl(type, pstLocal);
        if (!row || !row->pfnReverse)
            continue;
        for (size_t size : {1, 2, 3, 5, 7, 13, 17, 41, 77, 150, 753, 834}) {
            // As a count, 0xFF in all bytes promises the most records possible, 0x00 none, and
            // 0x01 in two bytes 257.
            for (uint8_t fill : {0x00, 0x01, 0xFF}) {
                auto bytes = std::make_unique<uint8_t[]>(size);
                memset(bytes.get(), fill, size);
                // Results are not compared, as a size may suit one type and not another. A write
                // too far shows in a memory checker, since the block is exactly as long as stated.
                row->pfnReverse(static_cast<uint32_t>(size), bytes.get(), 0, pstLocal);
            }
        }
    }
}

TEST_F(ByteOrder, ABadRecordStopsTheTable)
{
    Payload objects(2 + 6 + 3);
    Put(objects, 0, uint16_t{1});
    // One record is announced, but only 3 bytes follow its length field, which asks for 100.
    Put(objects, 6, uint16_t{100}); // longer than what is there
    EXPECT_EQ(CFG_BO_HA_TableRecReverse(CFG_HA_TBL_SYNC_OBJ, 11, objects.data(), 1, pstLocal), CFG_ERR_BUTT);
    EXPECT_NE(CFG_BO_HA_TableRecReverse(CFG_HA_TBL_END, 11, objects.data(), 1, pstLocal), CFG_OK);
}

} // namespace

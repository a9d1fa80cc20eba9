/*
 * Reverses the bytes of numbers in place, in messages, rows, index records, a database's
 * description and small structures, and converts the class tables of a whole database. Helpers
 * swap one number, a list of offsets or a run of words; the exported calls apply them to a fixed
 * layout or to the fields of a class. A count, length or type that steers the work has to be read
 * while it is in host order, so calls that depend on one take a direction and read it before or
 * after the swap.
 */
#include "platform/model/byte_order.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "platform/model/index.h"
#include "platform/model/record.h"
#include "platform/model/table.h"

using namespace model;

namespace
{

constexpr uint32_t DESCRIPTION_SIZE = 15572, EXTRA_SIZE = 10804, VS_ENTRIES = 20;
// The number 1 with its four bytes reversed: 00 00 00 01 becomes 01 00 00 00.
constexpr uint32_t OWN_ORDER_SWAPPED = 0x01000000;

void Swap(uint8_t *at, size_t size)
{
    std::reverse(at, at + size);
}

void Swap16(uint8_t *base, std::initializer_list<uint32_t> offsets)
{
    for (uint32_t offset : offsets)
        Swap(base + offset, 2);
}

void Swap32(uint8_t *base, std::initializer_list<uint32_t> offsets)
{
    for (uint32_t offset : offsets)
        Swap(base + offset, 4);
}

void SwapRun32(uint8_t *at, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        Swap(at + 4 * i, 4);
}

// Swaps two bytes at 0 and four at 8; the bytes 2 to 7 between them stay.
void SwapSystemTime(uint8_t *time)
{
    Swap(time, 2);
    Swap(time + 8, 4);
}

// The class tells where each field is and how wide. A byte field counts as a number only if it has
// the length of an address, and fields of types not named here stay as they are.
void SwapValues(const MIM_CLASS_INFO &info, uint8_t *values)
{
    for (uint32_t i = 0; i < info.usFieldNum; ++i) {
        const MIM_FIELD_INFO &field = info.pstField[i];
        uint8_t *value = values + field.uiOffset;
        if (field.ucType == PLT_TYPE_U16 || field.ucType == PLT_TYPE_TIME)
            Swap(value, 2);
        else if (field.ucType == PLT_TYPE_U32 || (field.ucType == PLT_TYPE_BYTES && field.usLen == PLT_ADDRESS_LEN))
            Swap(value, 4);
        else if (field.ucType == PLT_TYPE_U64)
            Swap(value, 8);
    }
}

// A row is a run of usWords words, the record of uiRecLen bytes and one closing word. With 2 words
// and 20 bytes, the values start at 8 and the closing word at 28.
void SwapRow(const MIM_CLASS_INFO &info, uint8_t *row)
{
    SwapRun32(row, info.usWords);
    SwapValues(info, row + 4u * info.usWords);
    Swap(row + 4u * info.usWords + info.uiRecLen, 4);
}

// The extra information: a head, then for each virtual system its number, who changed and who
// saved last, and when.
void SwapExtra(uint8_t *extra)
{
    constexpr uint32_t ENTRY = 540, CHANGE_TIME = 4, SAVE_TIME = 272;
    Swap16(extra, {0, 2});
    // The entries fill the block exactly, 4 + 20 * 540 = 10804, so the last step lands on its end.
    for (uint8_t *entry = extra + 4; entry < extra + EXTRA_SIZE; entry += ENTRY) {
        Swap(entry, 4);
        SwapSystemTime(entry + CHANGE_TIME);
        SwapSystemTime(entry + SAVE_TIME);
    }
}

// The blocks of an application's request: parameters, then atoms with their records.
void SwapBlocks(uint8_t *at, uint8_t *end, uint32_t count, bool hostOrder)
{
    for (; count && end - at >= 4; --count) {
        // Type and length are needed in host order: data from the wire are swapped before the two
        // are read, data in host order only afterwards.
        if (!hostOrder)
            Swap16(at, {0, 2});
        uint16_t type = Load<uint16_t>(at);
        size_t length = 4u + Load<uint16_t>(at + 2);
        if (hostOrder)
            Swap16(at, {0, 2});
        // The head of this block has been swapped by now; its contents and everything behind it
        // stay as they are.
        if (length > static_cast<size_t>(end - at))
            return;
        uint8_t *next = at + length;
        if (type == 14 || type == 42) {
            // At most two words behind the head are swapped, and only whole ones: a block of 10
            // bytes has (10 - 4) / 4 = 1.
            SwapRun32(at + 4, static_cast<uint32_t>(std::min<size_t>((length - 4) / 4, 2)));
        } else if (type != 21 && length >= 12) {
            // The class number is needed for the lookup, so it is swapped before or after reading
            // just like the type. The field count at 10 is a single byte and reads the same in
            // both orders.
            if (!hostOrder)
                Swap(at + 4, 4);
            const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(Load<uint32_t>(at + 4));
            if (hostOrder)
                Swap(at + 4, 4);
            Swap(at + 8, 2);
            uint32_t words = (at[10] + 31u) / 32;
            if (length >= 12 + 4 * words)
                SwapRun32(at + 12, words);
            // The record is swapped only if its class is known and it fits as a whole; the words
            // of the bitmap do not depend on that.
            if (info && length >= 12 + 4 * words + info->uiRecLen)
                SwapValues(*info, at + 12 + 4 * words);
        }
        at = next;
    }
}

} // namespace

// No length comes with the call, so the caller must provide a full row, or a full record when
// uiNoFlags is set.
uint32_t MIM_Byteorder_ReverseDimCfgClassRec(const MIM_CLASS_INFO *pstInfo, uint32_t uiNoFlags, uint32_t, void *pRec,
                                             CFG_LOCAL_DATA *)
{
    if (!pstInfo || !pRec)
        return Report(PLT_ERR_NULL, "record");
    auto *record = static_cast<uint8_t *>(pRec);
    if (uiNoFlags)
        SwapValues(*pstInfo, record);
    else
        SwapRow(*pstInfo, record);
    return PLT_OK;
}

uint32_t MIM_ByteOrder_ReverseSysIndexBookTableRec(void *pRec, uint32_t, uint32_t *puiLen, CFG_LOCAL_DATA *)
{
    if (!pRec || !puiLen)
        return Report(PLT_ERR_NULL, "index record");
    // The whole record is treated as 32-bit words. The length is only given back, never read.
    SwapRun32(static_cast<uint8_t *>(pRec), sizeof(MIM_IDXBOOK_REC) / 4);
    *puiLen = sizeof(MIM_IDXBOOK_REC);
    return PLT_OK;
}

uint32_t MIM_ByteOrder_ReverseIndexMngTableRec(void *pRec, uint32_t, uint32_t *puiLen, CFG_LOCAL_DATA *)
{
    if (!pRec || !puiLen)
        return Report(PLT_ERR_NULL, "index record");
    SwapRun32(static_cast<uint8_t *>(pRec), sizeof(MIM_IDXMNG_REC) / 4);
    *puiLen = sizeof(MIM_IDXMNG_REC);
    return PLT_OK;
}

uint32_t MIM_ReverseAppcfgiMsg(void *pMsg, uint32_t uiLen, uint32_t uiDir, CFG_LOCAL_DATA *)
{
    constexpr uint32_t HEAD = 44, BLOCK_COUNT = 24, PHASE = 26, DATA_LENGTH = 28;
    if (!pMsg)
        return Report(PLT_ERR_NULL, "message");
    if (uiLen < HEAD)
        return Report(WRONG_LENGTH, "message");
    auto *body = static_cast<uint8_t *>(pMsg);
    auto swapHead = [body] {
        Swap32(body, {8, 12, 16, 32, 36, 40});
        Swap16(body, {20, 22, 24, 28, 30});
    };
    // Exactly one of the two swaps runs, and the count and data length are read between them,
    // while the head is in host order.
    if (!uiDir)
        swapHead();
    uint32_t count = Load<uint16_t>(body + BLOCK_COUNT), length = Load<uint16_t>(body + DATA_LENGTH);
    if (uiDir)
        swapHead();
    // Both are single bytes outside the swapped numbers, so they read the same before and after
    // the swap.
    uint8_t type = body[3];
    bool request = (body[PHASE] & 0xF) == 0;
    // The shorter of the given and the announced length bounds the walk: 200 bytes given and 100
    // announced end it at byte 144.
    if (request && (type <= 2 || type == 19))
        SwapBlocks(body + HEAD, body + std::min(uiLen, HEAD + length), count, uiDir != 0);
    return PLT_OK;
}

uint32_t MIM_ReverseRdbDescStruct(void *pDesc, uint32_t uiLen, uint32_t, CFG_LOCAL_DATA *)
{
    if (!pDesc)
        return Report(PLT_ERR_NULL, "description");
    if (uiLen != DESCRIPTION_SIZE)
        return Report(WRONG_LENGTH, "description");
    auto *description = static_cast<uint8_t *>(pDesc);
    // The offsets join up: the extra information at 264 ends at 264 + 10804 = 11068, and each run
    // of 2 * 20 words takes 160 bytes, from 11072 to 11232 and from 11256 to 11416. A change to
    // one size moves all that follow.
    Swap32(description, {0, 4, 8, 12, 256, 260, 11236});
    SwapExtra(description + 264);
    Swap16(description, {11068, 11070, 11232, 11234, 11240, 11242, 11416, 11418}); // heads of the sections
    SwapRun32(description + 11072, 2 * VS_ENTRIES);                                // verification codes
    SwapSystemTime(description + 11244);
    SwapRun32(description + 11256, 2 * VS_ENTRIES); // user configuration identifiers
    return PLT_OK;
}

uint32_t MIM_BO_HA_ConfigPointReverse(uint32_t uiLen, void *pData, uint32_t, CFG_LOCAL_DATA *)
{
    if (!pData)
        return Report(PLT_ERR_NULL, "range of the points");
    if (uiLen != 8)
        return Report(WRONG_LENGTH, "range of the points");
    SwapRun32(static_cast<uint8_t *>(pData), 2);
    return PLT_OK;
}

uint32_t MIM_BO_HA_FileExtraReverse(uint32_t uiLen, void *pData, uint32_t, CFG_LOCAL_DATA *)
{
    if (!pData)
        return Report(PLT_ERR_NULL, "extra information");
    if (uiLen != EXTRA_SIZE)
        return Report(WRONG_LENGTH, "extra information");
    SwapExtra(static_cast<uint8_t *>(pData));
    return PLT_OK;
}

void MIM_ReverseTerminalInfoStruct(void *pTerm, uint32_t uiDir)
{
    constexpr uint32_t IPV4 = 16;
    if (!pTerm)
        return;
    auto *terminal = static_cast<uint8_t *>(pTerm);
    // The family decides whether an address follows, so it is compared in host order: after the
    // swap for data from the wire, before it for data going out.
    if (!uiDir)
        Swap(terminal, 4);
    bool ipv4 = Load<uint32_t>(terminal) == IPV4;
    if (uiDir)
        Swap(terminal, 4);
    if (ipv4)
        Swap(terminal + 4, 4);
}

void MIM_ReverseCfgSysTimeStruct(void *pTime)
{
    // Only the first two bytes change places.
    if (pTime)
        Swap(static_cast<uint8_t *>(pTime), 2);
}

void MIM_Byteorder_ReverseKelSystimeStruct(void *pTime)
{
    if (pTime)
        SwapSystemTime(static_cast<uint8_t *>(pTime));
}

namespace
{

// Keys change with the order, so all rows leave the table before the first one comes back.
uint32_t SwapTable(uint32_t db, const MIM_CLASS_INFO &info)
{
    Table table{NONE, db, info.usTblId};
    std::vector<std::vector<uint8_t>> rows;
    uint32_t code = ForEach(table, nullptr, [&](std::span<const uint8_t> row) -> uint32_t {
        // The swap relies on the offsets of the class, so the size is checked first. A row that
        // does not fit ends the walk before anything is deleted.
        if (!RowFits(info, row.size()))
            return PLT_ERR_DOES_NOT_FIT;
        SwapRow(info, rows.emplace_back(row.begin(), row.end()).data());
        return PLT_OK;
    });
    // A class without a table in this database counts as done.
    if (code == PLT_DB_NO_TABLE || rows.empty())
        return code == PLT_DB_NO_TABLE ? PLT_OK : code;
    if (!code)
        code = DeleteRecords(table, nullptr);
    for (size_t i = 0; i < rows.size() && !code; ++i)
        code = InsertRecord(table, rows[i]);
    return code;
}

} // namespace

uint32_t MIM_ByteOrder_ReverseRdbData(const char *szName, const char *, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName)
        return Report(PLT_ERR_NULL, "database");
    std::vector<uint8_t> description(DESCRIPTION_SIZE);
    uint32_t length = DESCRIPTION_SIZE;
    if (uint32_t code = CMF_TPC_GetDBDesc(szName, &length, description.data()))
        return Report(code, "description");
    // The first word tells the order of the whole database. After a successful conversion it is 1,
    // so a second call changes nothing.
    if (Load<uint32_t>(description.data()) != OWN_ORDER_SWAPPED)
        return PLT_OK;
    MIM_ReverseRdbDescStruct(description.data(), DESCRIPTION_SIZE, 0, pstLocal);
    uint32_t count = 0, *classes = nullptr;
    uint32_t code = MIM_GetSysAllDimClass(NONE, &classes, &count, pstLocal);
    for (uint32_t i = 0; i < count && !code; ++i)
        code = SwapTable(uiDbId, *MIM_LIB_SearchClassInfoByCid(classes[i]));
    // The list is freed after a failed table as well.
    if (classes)
        QEB_Free_F(classes, __FILE__, __LINE__);
    // Storing the description marks the database as converted, so it is held back until all tables
    // have succeeded.
    if (!code)
        code = CMF_TPC_SetDBDesc(szName, description.data(), DESCRIPTION_SIZE);
    return code ? Report(code, "byte order of a database") : PLT_OK;
}

/*
 * Turns a table definition into the layout its records follow, and builds from a record the byte
 * strings by which its indexes are sorted. Layout::Make checks the definition, places the fields,
 * then resolves the indexes; that order is needed because an index names its fields by position.
 * Each field gets its Order at that time, and Field::AppendKey later goes by it, so key building
 * does not look at the types again.
 */
#include "platform/database/layout.h"

#include <algorithm>

namespace database
{
namespace
{

bool IsText(uint32_t type)
{
    return type == 7 || type == 18 || type == 26;
}

// Type and size must both match: type 11 with 4 bytes is Unsigned, the same type with 3 bytes
// falls through to Bytes and is compared as it stands.
Order OrderOf(uint32_t type, uint32_t size)
{
    static constexpr struct {
        uint8_t type, size;
        Order order;
    } KNOWN[] = {
        {9, 1, Order::Unsigned},  {10, 2, Order::Unsigned}, {11, 4, Order::Unsigned}, {20, 8, Order::Unsigned},
        {16, 4, Order::Unsigned}, {12, 1, Order::Signed},   {13, 2, Order::Signed},   {14, 4, Order::Signed},
        {19, 8, Order::Signed},   {15, 4, Order::Year},     {24, 7, Order::Year},     {21, 5, Order::Address},
    };
    if (IsText(type))
        return Order::Text;
    for (const auto &known : KNOWN)
        if (known.type == type && known.size == size)
            return known.order;
    return Order::Bytes;
}

// Puts the highest byte of a little-endian number first: 258 in four bytes is 02 01 00 00 and
// becomes 00 00 01 02. `flip` changes that highest byte; with 0x80 the one-byte values -1 and 0
// become 7F and 80, so negative ones sort first. The buffer takes 8 bytes, the largest size the
// table in OrderOf gives to a number.
void AppendReversed(const uint8_t *value, size_t length, uint8_t flip, Bytes &key)
{
    uint8_t swapped[8];
    std::reverse_copy(value, value + length, swapped);
    swapped[0] ^= flip;
    key.Append(swapped, length);
}

uint32_t MakeFields(const CMF_DB_TBLDEF &def, Layout &layout)
{
    if (!def.uiFieldNum || def.uiFieldNum > Layout::MAX_FIELDS)
        return PLT_ERR_ARGUMENT;
    for (const CMF_DB_FIELDDEF &from : std::span(def.pstFields, def.uiFieldNum)) {
        uint32_t stored = from.uiSize + (IsText(from.uiType) ? 1 : 0);
        // The size is tested before the sum, so the addition cannot wrap around. Keeping a whole
        // record within 65535 bytes also lets the 16-bit lengths below hold their values.
        if (!from.uiSize || from.uiSize >= UINT16_MAX || from.uiType > UINT8_MAX || layout.length + stored > UINT16_MAX)
            return PLT_ERR_ARGUMENT;
        Field field{};
        memcpy(field.acName, from.acName, sizeof field.acName);
        field.uiDefault = from.uiDefault;
        field.usFieldId = static_cast<uint16_t>(layout.fields.size());
        field.usDefLen = static_cast<uint16_t>(from.uiSize);
        field.usStoredLen = static_cast<uint16_t>(stored);
        field.ucType = static_cast<uint8_t>(from.uiType);
        // Fields follow each other without padding. A text of size 10 takes 11 bytes, so a field
        // behind it starts 11 further on and may be unaligned.
        field.offset = layout.length;
        field.order = OrderOf(from.uiType, from.uiSize);
        layout.fields.push_back(field);
        layout.length += stored;
    }
    return 0;
}

uint32_t MakeIndexes(const CMF_DB_TBLDEF &def, Layout &layout)
{
    for (const CMF_DB_INDEXDEF &from : std::span(def.pstIndices, def.uiIndexNum)) {
        if (!from.ucKeyNum || from.ucKeyNum > sizeof from.aucField)
            return PLT_ERR_ARGUMENT;
        CMF_DB_INDEX index{};
        memcpy(index.acName, from.acName, sizeof index.acName);
        index.usFieldNum = from.ucKeyNum;
        index.ucType = static_cast<uint8_t>(from.uiType);
        index.ucUnique = from.ucUnique;
        for (unsigned i = 0; i < from.ucKeyNum; ++i) {
            if (from.aucField[i] >= layout.fields.size())
                return PLT_DB_NO_FIELD;
            index.ausField[i] = from.aucField[i];
        }
        // Only the first unique index becomes the key; later unique ones go to `further` with the
        // rest. Without any, `key` stays NO_INDEX, which Update takes as the sign that a row's key
        // is not made from its fields.
        if (index.ucUnique && layout.key == Layout::NO_INDEX)
            layout.key = static_cast<unsigned>(layout.indexes.size());
        else
            layout.further.push_back(static_cast<unsigned>(layout.indexes.size()));
        layout.indexes.push_back(index);
    }
    return 0;
}

} // namespace

void Field::AppendKey(const uint8_t *value, Bytes &key) const
{
    switch (order) {
    case Order::Text:
        // Bytes behind the first zero do not count, so two texts that differ only there give the
        // same key.
        key.Append(value, strnlen(reinterpret_cast<const char *>(value), usDefLen));
        key.Append("", 1);
        break;
    case Order::Unsigned:
        AppendReversed(value, usStoredLen, 0, key);
        break;
    case Order::Signed:
        AppendReversed(value, usStoredLen, 0x80, key);
        break;
    case Order::Year:
        // Only the two bytes of the year are a number to be turned round: 2024 is E8 07 and
        // becomes 07 E8. The bytes after it keep their order.
        AppendReversed(value, 2, 0, key);
        key.Append(value + 2, usStoredLen - 2);
        break;
    case Order::Address:
        AppendReversed(value, 4, 0, key);
        key.Append(value + 4, usStoredLen - 4);
        break;
    case Order::Bytes:
        key.Append(value, usStoredLen);
        break;
    }
}

void Layout::AppendKey(unsigned index, const uint8_t *record, Bytes &out) const
{
    const CMF_DB_INDEX &by = indexes[index];
    // The values are joined in the order the index names its fields, so the second field decides
    // only between records that are equal in the first.
    for (unsigned i = 0; i < by.usFieldNum; ++i) {
        const Field &field = fields[by.ausField[i]];
        field.AppendKey(record + field.offset, out);
    }
}

uint32_t Layout::Make(const CMF_DB_TBLDEF &def, std::shared_ptr<const Layout> &layout)
{
    if (!def.pstFields || (def.uiIndexNum && !def.pstIndices))
        return PLT_ERR_NULL;
    // A name that fills all 16 bytes is refused here although NameOf could read it: no byte would
    // be left for the terminating zero.
    if (NameOf(def.acName).empty() || NameOf(def.acName).size() == sizeof def.acName || def.uiIndexNum > MAX_INDEXES)
        return PLT_ERR_ARGUMENT;
    auto made = std::make_shared<Layout>();
    made->name = NameOf(def.acName);
    made->maxRecords = def.uiMaxRec;
    if (uint32_t ret = MakeFields(def, *made))
        return ret;
    if (uint32_t ret = MakeIndexes(def, *made))
        return ret;
    // Handed over only now, so after a failure the caller's pointer is what it was.
    layout = std::move(made);
    return 0;
}

bool Layout::SameFields(const Layout &other) const
{
    // Names, defaults and indexes may differ. A different number of fields makes the two unequal
    // as well.
    return std::equal(
        fields.begin(), fields.end(), other.fields.begin(), other.fields.end(),
        [](const Field &a, const Field &b) { return a.ucType == b.ucType && a.usStoredLen == b.usStoredLen; });
}

} // namespace database

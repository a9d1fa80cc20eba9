// The forms in which a record of a class travels and is stored. With s = the bytes of all
// field values and w = the words that say which fields are set (field 1 is bit 0 of the
// first):
//
//   plain   s                                               atoms of applications, selects with a field list
//   row     4w, s, u32 index                                 running databases, default records, atoms of a session
//   image   s, u32 index, u32 virtual system, first 2 words   checkpoints
//
// The index is the object's number: unique in its class, the same on both boards, and what
// fields of other classes hold when they refer to the object.
//
// All views look at bytes that their owner keeps. Whoever makes one has checked the length
// (RowFits); numbers stand at any address, in host order.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/model/class.h"

namespace model
{

template <class T> T Load(const uint8_t *at)
{
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    memcpy(&value, at, sizeof value);
    return value;
}
template <class T> void Store(uint8_t *at, T value)
{
    static_assert(std::is_trivially_copyable_v<T>);
    memcpy(at, &value, sizeof value);
}

inline uint32_t RowLength(const MIM_CLASS_INFO &info)
{
    return 4u * info.usWords + info.uiRecLen + 4;
}
inline uint32_t ImageLength(const MIM_CLASS_INFO &info)
{
    return info.uiRecLen + 16;
}
inline bool RowFits(const MIM_CLASS_INFO &info, size_t length)
{
    return length == RowLength(info);
}

// The field with that number from 1, or null.
inline const MIM_FIELD_INFO *FieldOf(const MIM_CLASS_INFO &info, uint32_t fid)
{
    return fid >= 1 && fid <= info.usFieldNum ? &info.pstField[fid - 1] : nullptr;
}

// A number of 1, 2 or 4 bytes; 0 for other lengths.
inline uint32_t LoadNumber(const uint8_t *at, uint32_t length)
{
    return length == 4 ? Load<uint32_t>(at) : length == 2 ? Load<uint16_t>(at) : length == 1 ? *at : 0;
}

// A row to read.
class Row
{
public:
    Row(const MIM_CLASS_INFO &info, const uint8_t *bytes) : m_info(&info), m_bytes(bytes) {}

    const MIM_CLASS_INFO &Class() const { return *m_info; }
    std::span<const uint8_t> Bytes() const { return {m_bytes, RowLength(*m_info)}; }
    std::span<const uint8_t> Values() const { return {m_bytes + 4u * m_info->usWords, m_info->uiRecLen}; }
    std::span<const uint8_t> Value(const MIM_FIELD_INFO &field) const
    {
        return Values().subspan(field.uiOffset, field.usLen);
    }
    uint32_t Number(const MIM_FIELD_INFO &field) const { return LoadNumber(Value(field).data(), field.usLen); }
    bool IsSet(uint32_t fid) const { return Load<uint32_t>(m_bytes + 4 * ((fid - 1) / 32)) >> ((fid - 1) % 32) & 1; }
    uint32_t Index() const { return Load<uint32_t>(m_bytes + 4u * m_info->usWords + m_info->uiRecLen); }
    // The virtual system that the record belongs to; 0 without such a field.
    uint32_t Vs() const { return m_info->usVsFid ? Number(*FieldOf(*m_info, m_info->usVsFid)) : 0; }

private:
    const MIM_CLASS_INFO *m_info;
    const uint8_t *m_bytes;
};

// A row to build. Fields that are not set hold their defaults.
class NewRow
{
public:
    explicit NewRow(const MIM_CLASS_INFO &info) : m_info(&info), m_bytes(RowLength(info))
    {
        for (uint32_t i = 0; i < info.usFieldNum; ++i)
            SetDefault(info.pstField[i]);
    }
    // A copy of a row, to change it.
    explicit NewRow(Row row) : m_info(&row.Class()), m_bytes(row.Bytes().begin(), row.Bytes().end()) {}

    Row View() const { return {*m_info, m_bytes.data()}; }
    std::span<const uint8_t> Bytes() const { return m_bytes; }

    // A shorter value is filled with zeros; false for one that is too long, or an unknown field.
    bool Set(uint32_t fid, std::span<const uint8_t> value)
    {
        const MIM_FIELD_INFO *field = FieldOf(*m_info, fid);
        if (!field || value.size() > field->usLen)
            return false;
        uint8_t *at = ValueAt(*field);
        memset(at, 0, field->usLen);
        std::copy(value.begin(), value.end(), at);
        Mark(fid, true);
        return true;
    }
    // False for a number that does not fit.
    bool SetNumber(uint32_t fid, uint32_t value)
    {
        const MIM_FIELD_INFO *field = FieldOf(*m_info, fid);
        if (!field || field->usLen > 4 || (field->usLen < 4 && value >> (8 * field->usLen)))
            return false;
        return Set(fid, {reinterpret_cast<const uint8_t *>(&value), field->usLen});
    }
    // A text keeps room for its zero.
    bool SetText(uint32_t fid, std::string_view text)
    {
        const MIM_FIELD_INFO *field = FieldOf(*m_info, fid);
        return field && text.size() < field->usLen &&
               Set(fid, {reinterpret_cast<const uint8_t *>(text.data()), text.size()});
    }
    // Back to the default, and marked as not set.
    void Clear(uint32_t fid)
    {
        if (const MIM_FIELD_INFO *field = FieldOf(*m_info, fid)) {
            SetDefault(*field);
            Mark(fid, false);
        }
    }
    void SetIndex(uint32_t index) { Store(m_bytes.data() + m_bytes.size() - 4, index); }

private:
    uint8_t *ValueAt(const MIM_FIELD_INFO &field) { return m_bytes.data() + 4u * m_info->usWords + field.uiOffset; }
    void SetDefault(const MIM_FIELD_INFO &field)
    {
        uint8_t *at = ValueAt(field);
        memset(at, 0, field.usLen);
        if (field.usLen <= 4 && field.ucType != PLT_TYPE_TEXT)
            memcpy(at, &field.uiDefault, field.usLen);
    }
    void Mark(uint32_t fid, bool set)
    {
        uint8_t *at = m_bytes.data() + 4 * ((fid - 1) / 32);
        uint32_t bit = 1u << ((fid - 1) % 32), word = Load<uint32_t>(at);
        Store(at, set ? word | bit : word & ~bit);
    }
    const MIM_CLASS_INFO *m_info;
    std::vector<uint8_t> m_bytes;
};

// Writes the image of a row, which belongs to that virtual system, into ImageLength bytes.
inline void WriteImage(Row row, uint32_t vs, uint8_t *to)
{
    const MIM_CLASS_INFO &info = row.Class();
    std::span<const uint8_t> values = row.Values();
    uint8_t *tail = std::copy(values.begin(), values.end(), to);
    Store(tail, row.Index());
    Store(tail + 4, vs);
    memset(tail + 8, 0, 8);
    memcpy(tail + 8, row.Bytes().data(), 4u * std::min<uint32_t>(info.usWords, 2));
}

// The row of an image. Fields from 65 on count as set when they differ from their default,
// because an image only says it of the first 64.
inline std::vector<uint8_t> RowOfImage(const MIM_CLASS_INFO &info, const uint8_t *image)
{
    std::vector<uint8_t> bytes(RowLength(info));
    const uint8_t *tail = image + info.uiRecLen;
    memcpy(bytes.data(), tail + 8, 4u * std::min<uint32_t>(info.usWords, 2));
    for (uint32_t fid = 65; fid <= info.usFieldNum; ++fid) {
        const MIM_FIELD_INFO &field = info.pstField[fid - 1];
        const uint8_t *value = image + field.uiOffset;
        bool number = field.usLen <= 4 && field.ucType != PLT_TYPE_TEXT;
        bool set = number ? LoadNumber(value, field.usLen) != field.uiDefault
                          : std::any_of(value, value + field.usLen, [](uint8_t byte) { return byte != 0; });
        uint8_t *word = bytes.data() + 4 * ((fid - 1) / 32);
        Store(word, Load<uint32_t>(word) | static_cast<uint32_t>(set) << ((fid - 1) % 32));
    }
    memcpy(bytes.data() + 4u * info.usWords, image, info.uiRecLen + 4);
    return bytes;
}

} // namespace model

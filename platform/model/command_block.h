// Command blocks: one object of an edit, {head of 20 bytes, fields}, as the depository and the
// object writer take them. Only this folder's files include this header.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "platform/model/record.h"

namespace model
{

// Appends the object of a row with the fields that `wanted` names; false when it is too long.
template <class Wanted>
bool AppendCommand(std::vector<uint8_t> &blocks, uint16_t op, uint32_t cid, uint16_t number, const MIM_CLASS_INFO &info,
                   const uint8_t *values, Wanted wanted);

// A delete of the object of that row, by its key.
std::vector<uint8_t> DeleteCommand(Row row);

struct CommandField {
    uint16_t fid;
    uint8_t spare, flags;
    uint16_t type, length; // type 0xFFFF: the value is {u32 class, name} of the object that is meant
};
static_assert(sizeof(CommandField) == 8);
inline constexpr uint16_t NAME_OF_OBJECT = 0xFFFF;

// A field of a block and its value; null when the block has none. Lengths are checked.
const uint8_t *FindInCommand(const void *block, uint16_t fid, CommandField &field);

// The text of a field of a block; empty when the block has none.
std::string_view TextInCommand(const void *block, uint16_t fid);
// The first composite field for which the block gives a list; null when there is none.
const MIM_FIELD_INFO *ListField(const DEP_OBJ_BLOCK &block);

// ---- Implementation

uint16_t MessageType(const MIM_FIELD_INFO &field);

template <class Wanted>
bool AppendCommand(std::vector<uint8_t> &blocks, uint16_t op, uint32_t cid, uint16_t number, const MIM_CLASS_INFO &info,
                   const uint8_t *values, Wanted wanted)
{
    size_t start = blocks.size();
    DEP_OBJ_BLOCK head{};
    head.usOptType = op;
    head.uiClassId = cid;
    head.usObjSeq = number;
    blocks.resize(start + sizeof head);
    for (uint32_t i = 0; i < info.usFieldNum; ++i) {
        const MIM_FIELD_INFO &from = info.pstField[i];
        if (!wanted(from))
            continue;
        const uint8_t *value = values + from.uiOffset;
        size_t length = from.usLen;
        if (from.ucType == PLT_TYPE_TEXT)
            length = std::min(length, strnlen(reinterpret_cast<const char *>(value), length) + 1);
        CommandField field{from.usFid, 0, 0, MessageType(from), static_cast<uint16_t>(length)};
        size_t at = blocks.size();
        blocks.resize(at + sizeof field + length);
        Store(&blocks[at], field);
        memcpy(&blocks[at + sizeof field], value, length);
        ++head.usFieldNum;
    }
    size_t length = blocks.size() - start - 4;
    head.usLength = static_cast<uint16_t>(length);
    Store(&blocks[start], head);
    return length <= UINT16_MAX;
}

} // namespace model

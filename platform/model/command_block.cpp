#include "platform/model/command_block.h"
#include "platform/database/data_type.h"

namespace model
{

uint16_t MessageType(const MIM_FIELD_INFO &field)
{
    switch (field.ucType) {
    case PLT_TYPE_U8:
        return PLT_DATA_U8;
    case PLT_TYPE_U16:
        return PLT_DATA_U16;
    case PLT_TYPE_U32:
        return PLT_DATA_U32;
    case PLT_TYPE_TIME:
        return PLT_DATA_TIME;
    case PLT_TYPE_TEXT:
        return PLT_DATA_TEXT;
    default:
        return 26;
    }
}

std::vector<uint8_t> DeleteCommand(Row row)
{
    std::vector<uint8_t> block;
    const MIM_CLASS_INFO &info = row.Class();
    AppendCommand(block, 2, info.uiCid, 0, info, row.Values().data(),
                  [](const MIM_FIELD_INFO &field) { return (field.ucFlags & PLT_FIELD_KEY) != 0; });
    return block;
}

const uint8_t *FindInCommand(const void *block, uint16_t fid, CommandField &field)
{
    auto *at = static_cast<const uint8_t *>(block);
    auto head = Load<DEP_OBJ_BLOCK>(at);
    const uint8_t *end = at + 4 + head.usLength;
    for (at += sizeof head; at + sizeof field <= end; at += field.length) {
        field = Load<CommandField>(at);
        at += sizeof field;
        if (field.length > end - at)
            break;
        if (field.fid == fid)
            return at;
    }
    return nullptr;
}

std::string_view TextInCommand(const void *block, uint16_t fid)
{
    CommandField field{};
    auto *text = reinterpret_cast<const char *>(FindInCommand(block, fid, field));
    return text ? std::string_view(text, strnlen(text, field.length)) : std::string_view();
}

const MIM_FIELD_INFO *ListField(const DEP_OBJ_BLOCK &block)
{
    if (const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(block.uiClassId))
        for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
            if (field.ucFlags & PLT_FIELD_COMPOSITE &&
                TextInCommand(&block, field.usFid).find(',') != std::string_view::npos)
                return &field;
    return nullptr;
}

} // namespace model

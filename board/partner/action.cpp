/*
 * Finds an action's object block and lays the fields given in it out as a zero-filled record of
 * its class.
 */
#include "board/partner/action.h"

#include "platform/model/command_block.h"

namespace board
{

const DEP_OBJ_BLOCK *ObjectOf(const DMS_MSG &action)
{
    message::View view(&action);
    const uint32_t block = view.FirstBlock();
    return block ? reinterpret_cast<const DEP_OBJ_BLOCK *>(view.Byte(block)) : nullptr;
}

ObjectRecord RecordOf(const DEP_OBJ_BLOCK &object)
{
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(object.uiClassId);
    if (!info)
        return {};
    ObjectRecord record{std::vector<uint8_t>(info->uiRecLen), info->usFieldNum};
    for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum)) {
        model::CommandField given{};
        if (const uint8_t *value = model::FindInCommand(&object, field.usFid, given)) {
            // A text's last byte stays zero: with usLen 32 at most 31 bytes are copied, the rest
            // is cut.
            const size_t room = field.usLen - (field.ucType == PLT_TYPE_TEXT);
            memcpy(&record.values[field.uiOffset], value, std::min<size_t>(given.length, room));
            // Field 3 sets bit 2, so 4; fields past 32 leave no mark.
            record.meant |= field.usFid <= 32 ? 1u << (field.usFid - 1) : 0;
        }
    }
    return record;
}

} // namespace board

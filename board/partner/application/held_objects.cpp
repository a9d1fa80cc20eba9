/*
 * Keeps an application's objects in a map by class and key, and reduces them to one number for
 * comparison. For a renewal, DoubtAll marks what is held, Keep replaces each object told again and
 * so clears its mark, and DropDoubted removes and returns the rest; that order is needed, or
 * objects still wanted would go. The code is a sum, so the order in which objects came does not
 * matter.
 */
#include "board/partner/application/held_objects.h"

#include <algorithm>

#include "platform/model/system_class.h"

namespace board
{

uint64_t CodeOfObject(uint32_t cid, Bytes values)
{
    // Spread over all bits, so that changes of two objects don't make up for each other in a sum.
    constexpr uint64_t SPREAD = 0x9E3779B97F4A7C15;
    // The class id goes into the checksum, so equal bytes in two classes give different codes.
    const uint64_t code = KEL_MakeCrc32bit(values.data(), static_cast<uint32_t>(values.size()), cid) * SPREAD;
    return code ^ code >> 29;
}

HeldObjects::Key HeldObjects::KeyOf(const MIM_CLASS_INFO &info, Bytes values)
{
    std::string key;
    // The virtual system's field counts even if it is no key, so that equal keys in two systems
    // stay two objects.
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
        if (field.ucFlags & PLT_FIELD_KEY || field.usFid == info.usVsFid)
            key.append(reinterpret_cast<const char *>(&values[field.uiOffset]), field.usLen);
    return {info.uiCid, key};
}

bool HeldObjects::Keep(const MIM_CLASS_INFO &info, Bytes values)
{
    if (!(info.uiFlags & PLT_CLASS_SAVED) || info.uiCid == CFG_CLASS_VS_MIRROR) // which is news, and told only once
        return true;
    Object &object = objects[KeyOf(info, values)];
    // Must be worked out before the next line, which overwrites both the old values and the mark.
    const bool confirmed = object.doubted && std::ranges::equal(object.values, values);
    object = {info.uiCid, {values.begin(), values.end()}};
    return !confirmed;
}

void HeldObjects::Drop(const MIM_CLASS_INFO &info, Bytes values)
{
    objects.erase(KeyOf(info, values));
}

void HeldObjects::DoubtAll()
{
    for (auto &[key, object] : objects)
        object.doubted = true;
}

std::vector<HeldObjects::Object> HeldObjects::DropDoubted()
{
    std::vector<Object> dropped;
    std::erase_if(objects, [&](const auto &entry) {
        if (entry.second.doubted)
            dropped.push_back(entry.second);
        return entry.second.doubted;
    });
    return dropped;
}

uint64_t HeldObjects::Code() const
{
    uint64_t code = 0;
    for (const auto &[key, object] : objects)
        code += CodeOfObject(key.first, object.values);
    return code;
}

} // namespace board

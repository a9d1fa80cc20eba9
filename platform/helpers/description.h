// The places that this folder reads in the description of a running database. The component owns
// the whole of it. Only this folder's files include this header.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "platform/helpers/startup_file.h"

namespace helpers
{

inline constexpr uint32_t FREE_ENTRY = 0xFFFFFFFF; // of a table of virtual systems

struct Description {
    static constexpr uint32_t SIZE = 15572;

    uint8_t head[12];
    uint32_t flowId; // counts the changes of the configuration
    uint8_t version[240];
    uint32_t fileCrc; // of the startup file that was saved with it; 0: it was saved alone
    uint8_t specification[8];
    CFG_EXTRA_INFO changes[20];
    uint32_t codesHead;
    struct {
        uint32_t vs, crc; // of the startup file that was saved with this database
    } codes[20];
    uint32_t magicHead;
    uint32_t magicId; // a new one with each database that increments build on
    uint8_t more[4332];
};
static_assert(sizeof(Description) == Description::SIZE && offsetof(Description, changes) == 268);
static_assert(offsetof(Description, codes) == 11072 && offsetof(Description, magicId) == 11236);

} // namespace helpers

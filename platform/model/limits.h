// Which numbers the model allows in a field. Edits and commits ask; what is stored already stays as it is.
#pragma once
#include <cstdint>

namespace model
{

struct Limits {
    uint32_t least = 0, greatest = 0; // greatest 0: as many as the field has room for
    // How many bits of an address are the network's: as many as the address in the field before it has.
    static constexpr uint32_t BITS_OF_ADDRESS = 0xFFFFFFFF;
};
Limits LimitsOf(uint32_t cid, uint16_t fid);

} // namespace model

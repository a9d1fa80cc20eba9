// Which numbers the model allows in a field. Edits, commits and upgrades ask; what is stored
// already stays as it is.
#pragma once
#include <cstdint>

struct MIM_FIELD_INFO;

namespace model
{

class Row;

struct Limits {
    uint32_t least = 0, greatest = 0; // greatest 0: as many as the field has room for
    // How many bits of an address are the network's: as many as the address in the field before it has.
    static constexpr uint32_t BITS_OF_ADDRESS = 0xFFFFFFFF;
};
Limits LimitsOf(uint32_t cid, uint16_t fid);

bool IsNumber(const MIM_FIELD_INFO &field);
// Whether a field of the row has a value that its limits allow.
bool IsWithin(const Limits &limits, Row row, const MIM_FIELD_INFO &field);

} // namespace model

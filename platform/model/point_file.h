// One configuration point on disk: a head of 64 bytes in network order, then the changes of one
// commit, compressed with zlib. Only this folder's files include this header.
//
//   head      "CFGDIFF1", u32 last, first, user configuration identifier, code of the data model's records,
//             CRC-32 of the version text, length and CRC-32 of what follows, zeros, CRC-32 of the head so far
//   changes   {u16 table, u16 0, u32 length, old row, u32 length, new row}; length 0: no row
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "platform/database/database.h"

namespace model
{

// The numbers that the head begins with.
struct PointHead {
    uint32_t last = 0, first = 0, userId = 0, recordsCode = 0, versionCrc = 0;
    // Version and text as a running database's description has them.
    void SetVersion(const uint8_t *description);
    bool SameVersion(const PointHead &other) const
    {
        return recordsCode == other.recordsCode && versionCrc == other.versionCrc;
    }
};

using ChangeBytes = std::vector<uint8_t>;
void AppendChange(ChangeBytes &changes, const PLT_CHANGE &change);
// Steps through such bytes; false at the end, and where they are no whole change.
bool NextChange(const ChangeBytes &changes, size_t &at, PLT_CHANGE &change);

// The whole file's bytes; empty without memory.
std::vector<uint8_t> EncodePoint(const PointHead &head, const ChangeBytes &changes);
// PLT_ERR_POINT_DAMAGED for bytes that are cut off, changed or no point.
uint32_t DecodePoint(std::span<const uint8_t> bytes, PointHead &head, ChangeBytes &changes);

} // namespace model

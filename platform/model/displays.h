// What the subjects of this folder leave for displays. Only its files include this header.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace model
{

// A name that was turned into an index, or one that was not found.
void NoteName(uint32_t cid, uint32_t index, std::string_view name);
void NoteUnknownName();
// A candidate was merged, or with a code other than 0 could not be.
void NoteMerge(uint16_t session, uint32_t cdb, uint32_t rdb, uint32_t code);

// The stores as text, a line for each entry.
std::string DumpCounters();
std::string DumpBook();
std::string DumpResults();
std::string DumpCheckpoints();
std::string DumpPoints();

} // namespace model

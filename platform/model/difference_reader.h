// Reading a difference database (difference.h). Beside its list and the new rows it has the rows
// as they were before, in a table "was<number of the class's table>": u32 number in the list, the row.
#pragma once
#include <cstdint>
#include <map>
#include <vector>

namespace model
{

using RowsByClass = std::map<uint32_t, std::vector<std::vector<uint8_t>>>;
// The changed objects, as they were and as they are. Others to which they refer are in both.
uint32_t ReadDifferences(uint32_t tdb, RowsByClass &before, RowsByClass &after);

} // namespace model

// Changes of configuration, as objects instead of table rows. Only this folder's files
// include this header.
#pragma once
#include <cstdint>
#include <functional>

#include "platform/model/class.h"

namespace model
{

enum Operation : uint16_t { CREATE = 0, SET = 1, DELETE = 2 };

struct ObjectChange {
    const MIM_CLASS_INFO *info;
    Operation op;
    uint32_t index, vs;
    const uint8_t *old, *now; // rows, or null; they last for the visit
    const uint8_t *Row() const { return now ? now : old; }
};
using Visitor = std::function<uint32_t(const ObjectChange &)>;

// The changes that a candidate makes, by table and key. What was changed back is left out, and
// so are tables that belong to no class. An object that was deleted and another one that came
// with the same key are two changes. Objects of a class without a field for it belong to the
// given virtual system. An answer other than 0 ends the walk and is returned.
uint32_t ForEachChange(uint32_t cdb, uint32_t vs, const Visitor &visit);
// The same for what leads from one database to another.
uint32_t ForEachDifference(uint32_t fromDb, uint32_t toDb, const Visitor &visit);

} // namespace model

// What changed between two configurations, read from the checkpoints. Only this folder's files
// include this header.
#pragma once
#include <cstdint>
#include <functional>

#include "platform/model/class.h"

namespace model
{

// The virtual system under which changes of that one are kept: a virtual system without a
// configuration of its own is part of virtual system 0.
uint32_t OwnerOf(uint32_t ls, uint32_t vs);

// One object over several commits; images as in record.h, null while it did not exist.
struct ObjectHistory {
    const MIM_CLASS_INFO *info;
    uint32_t index, vs;
    const uint8_t *before, *after;
};

// Visits each object that changed from the first to the last configuration identifier of a
// virtual system, both included, until the answer is false. One of the two is missing: PLT_ERR_CHECKPOINT_MISSING.
uint32_t ForEachObjectBetween(uint32_t vs, uint32_t first, uint32_t last,
                              const std::function<bool(const ObjectHistory &)> &visit);

// Frees the images that were given up a minute ago, or all that there are.
void FreeOldImages();
void FreeAllImages();

} // namespace model

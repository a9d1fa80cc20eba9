// Numbers in structures that lie in a message at any address. Other than a packed structure,
// one made of these may be cast to what it begins, and its fields be bound to references.
#pragma once
#include <cstdint>

typedef uint16_t PLT_U16 __attribute__((aligned(1)));
typedef uint32_t PLT_U32 __attribute__((aligned(1)));

// What the loop tells the high-availability agent of this process.
#pragma once
#include <cstdint>

namespace messaging
{

// A partner came or went, here or in another process.
void PartnerChanged(uint32_t cid, bool up, bool forGood);
// Whether a partner runs somewhere.
bool PartnerIsUp(uint32_t cid);
// The component has been constructed, or will be destructed when this returns.
void ComponentStarts();
void ComponentStops();
void ForgetHa();

} // namespace messaging

// The high-availability agent of a board: what others in this process tell it.
#pragma once
#include <cstdint>

namespace messaging
{

struct ControlBody;

// A partner came or went, here or in another process. The other board's agent counts as one.
void PartnerChanged(uint32_t cid, bool up, bool forGood);
// The component has been constructed, or is about to be destructed for good.
void ComponentStarts(uint32_t cid);
void ComponentStops();
void HandleHaControl(const ControlBody &body);
void OtherAnswers(); // the question whether it still takes messages
// Does what must not happen inside a handler: exchanging the component for a new one.
void FinishHaSwitch();
uint64_t HaDeadline(); // when it has something to do again; UINT64_MAX: never
void ForgetHa();

} // namespace messaging

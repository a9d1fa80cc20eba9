// What processes tell each other about themselves, and how one of them drives all of them.
#pragma once
#include <cstdint>

#include "platform/messaging/bus.h"

namespace messaging
{

// A frame that another process sent; its number, or 0 before it has said who it is.
void HandleControl(uint32_t node, const ControlBody &body);
void Answer(uint32_t node, const ControlBody &body);

// Messages exchanged with the processes that are still there.
struct Traffic {
    uint32_t nodes, newest; // their number, and the last one's own
    uint64_t sent, received;
};
Traffic TrafficOfBus();

void HasLeft(uint32_t node, uint32_t id, bool forGood);
void IsMissed(uint32_t node, uint32_t id);
void HasTaken(uint32_t id, uint32_t queue, uint32_t num);
void HoldsBack(uint32_t id, uint32_t sender, bool hold);

// Moves the clocks of all processes together.
void AdvanceAll(uint32_t ms);
// The driven process's share, when it has nothing else to do: one step. False: it has caught up.
bool CatchUp();

} // namespace messaging

// Results in words, for people.
#pragma once
#include <string>
#include <string_view>

#include "board/partner/agent/session.h"

namespace board
{

// One that has no words comes with its name and number.
std::string TextOf(uint32_t result);
// The refusal may say more than its result, and mean something else for that command or class than for others.
std::string TextOf(const Reply &refusal, std::string_view refused = "");
// A rollback that has run is answered with 0, and an information code says what it has left undone.
uint32_t OutcomeOfRollback(const Reply &reply);
// Whether the answer to work that was done has this information code.
bool Tells(const Reply &reply, uint32_t code);

} // namespace board

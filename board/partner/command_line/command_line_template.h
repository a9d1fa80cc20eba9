// Configuration templates. A template names a beginning of port names and a command; the command
// follows each edit that makes such a port, as a part of that edit.
#pragma once
#include "board/partner/agent/agent.h"

namespace board
{

// Plays what the templates make of the edit that the component tells of. The first command that is
// refused ends it, with its result.
Task<uint32_t> ReplayTemplates(Agent &line, uint16_t session, uint32_t transNo);

} // namespace board

// What a commit may not do, and what edits may not do when they are played again.
#pragma once
#include "board/language/command_text.h"

namespace board
{

// Whether the candidate may become the running configuration: 0, or why not, also in words.
uint32_t CheckCandidate(const Configuration &candidate, std::string &why);
// The session's objects whose edits lead to its changes, in their order. A conflict when these cannot be made in today's
// configuration: what they change and refer to must be there, and what they make must not. Then it may name one.
uint32_t FindEditsToRepeat(const Configuration &candidate, uint16_t session, std::vector<uint32_t> &objects,
                           std::string *name = nullptr);

} // namespace board

// What a commit may not do, and what edits may not do when they are played again.
#pragma once
#include "board/language/command_text.h"

namespace board
{

// Whether the candidate may become the running configuration: 0, or why not, also in words.
uint32_t CheckCandidate(const Configuration &candidate, std::string &why);
// Whether a candidate's changes can still be made in today's configuration: what they change and refer to is there,
// and what they make is not. Likewise for what those objects of the session have changed back.
uint32_t CheckAgain(const Configuration &candidate, uint16_t session, const std::vector<uint32_t> &objects);

} // namespace board

// What a board holds in memory, and what its standby must hold alike.
#pragma once
#include <string>

namespace board
{

inline constexpr char HOLDINGS_BEGIN[] = "the board holds\n", HOLDINGS_END[] = "end of the board\n";

// One fact a line, between these two. Two boards that are in step and at rest give the same text.
std::string Holdings();

} // namespace board

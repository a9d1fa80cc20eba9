// Somebody's side of a console: it types what he types, and shows what the board says (link.h).
//
// At a terminal the line can be edited, with a history, and with Tab and "?" for what may follow. A script's
// lines come from the standard input; its first refusal ends it.
#pragma once
#include "board/console/link.h"

namespace board
{

// Until the user leaves, or the board ends. A program's status: 1 when a script has failed; UNSERVED when the board was
// ending already, and another one may be started.
inline constexpr int UNSERVED = -1;
int RunTerminal(Link link, bool isAtTerminal);

} // namespace board

// The scripts of the classes of virtual systems. One command makes or removes a whole one:
//
//   vscontainer 3 mode 1 name red state 1      with its "vssystem" and its mirror record
//   vscontainer 3 state 2                      stops it; 1 resumes it
//   undo vscontainer 3                         with all its records
#pragma once
#include <string>
#include <vector>

#include "board/language/command_text.h"

namespace board
{

// The commands around the container's own, or why it is refused.
struct VsScript {
    uint32_t result = 0;
    std::vector<std::string> before, after;
};
VsScript ScriptOfContainer(const DEP_OBJ_BLOCK &block, uint16_t session);

// A system ("vssystem") says the same as its container, and that of the board itself stays.
bool MayChangeSystem(const DEP_OBJ_BLOCK &block, const Configuration &view);

// The component raises the state of its notices; the record keeps the state itself.
std::vector<uint8_t> PlainMirror(const DEP_OBJ_BLOCK &block);

} // namespace board

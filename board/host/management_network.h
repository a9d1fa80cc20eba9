// What keeps a board reachable: all configuration but the classes that the product lists as the
// customer's (table "notdcnclass").
#pragma once
#include <string>

namespace board
{

// Leaves only the lines of a configuration text that are the management network's.
uint32_t KeepManagementNetwork(std::string &text);

// One part of the startup file that a deletion of the configuration data leaves: the name says
// which. While the configuration is initialised, nothing at all is left.
uint32_t WriteRemainder(uint32_t vs, const std::string &path);

} // namespace board

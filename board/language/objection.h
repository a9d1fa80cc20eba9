// Why a command or a commit is refused, in words that name the object.
#pragma once
#include <string>
#include <vector>

#include "board/language/command_text.h"

namespace board
{

// "port uplink"
std::string NameOf(model::Row object, const Configuration &where);

// "mtu must be a number from 0 to 16000, not 99999"
std::string WrongValue(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field, const std::string &word);

// What is wrong with a value that the object is given: it is beyond its limits, or the stars that are shown
// in place of a secret. Empty: nothing. Texts from files are read all the same: what was right once must not
// cost the rest of them. isTyped: a time must be one that there is, too; saved texts may have others.
std::string ObjectionTo(model::Row object, const Configuration &where, bool isTyped = false);

// The objects that keep the one of an "undo" line from being deleted.
std::vector<std::string> ObjectsReferringTo(std::string_view line, const Configuration &where);

// For the log: whose changes are refused.
std::string UserOf(uint16_t session);

} // namespace board

// The words with which a line of the console, or of a configuration's text, begins when no class does.
// No class can have one as its name.
#pragma once
#include <algorithm>
#include <string_view>

namespace model
{

constexpr bool IsCommandWord(std::string_view word)
{
    constexpr std::string_view WORDS[] = {"changes",  "commit",   "debug",   "delete",  "discard",  "display",
                                          "enter",    "exit",     "help",    "lock",    "return",   "save",
                                          "rollback", "shutdown", "startup", "switch",  "terminal", "undo",
                                          "unlock",   "update",   "upgrade", "validate"};
    return std::ranges::find(WORDS, word) != std::end(WORDS);
}

} // namespace model

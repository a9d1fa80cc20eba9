// What fields take, and what may follow the beginning of a line.
#pragma once
#include <string>
#include <vector>

#include "board/language/command_text.h"

namespace board
{

// "a number from 0 to 16000; 1500 unless it is set"
std::string MeaningOf(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field);

struct Choice {
    std::string word; // empty: one of the user's own
    std::string meaning;
};
// The words that may follow in a line of configuration text. They are looked up in the configuration.
std::vector<Choice> ChoicesIn(const std::vector<std::string> &words, const Configuration &where);
// The same for a command, by what "help" says of its use: "commit [trial SECONDS] [label NAME]".
void AddChoicesIn(const std::vector<std::string> &words, const std::string &usage, const std::string &what,
                  std::vector<Choice> &choices);

} // namespace board

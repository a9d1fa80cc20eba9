// Words of command text: single values, and how a line is taken apart.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/model/record.h"

namespace board
{

// A value as it is stored, as one word. Numbers are decimal, times "2024-05-01T12:00:00",
// addresses as usual, other bytes "0x...". Texts stand in quotation marks when they need them.
std::string WordOf(std::span<const uint8_t> value, const MIM_FIELD_INFO &field);
// And back; the word comes without quotation marks. False when it is no value for the field.
bool ValueOf(std::string_view word, const MIM_FIELD_INFO &field, std::vector<uint8_t> &value);
// A whole word that is a decimal number.
bool ReadNumber(std::string_view word, uint32_t &number);
// What such a word is: "text", "number", "address", "time" or "bytes".
const char *KindOf(const MIM_FIELD_INFO &field);
// The same with the limits of the class's field: "a number from 0 to 16000".
std::string LimitsOf(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field);
// Whether the field's value in the row is within them.
bool IsWithinLimits(model::Row row, const MIM_FIELD_INFO &field);
// False for a time like 2026-02-30T12:00:00.
bool IsOnCalendar(model::Row row, const MIM_FIELD_INFO &field);

// The words of a line, one by one. Inside quotation marks \" \\ and \xNN stand for characters.
class Words
{
public:
    explicit Words(std::string_view line) : rest(line) {}
    // False at the end, and when a quotation mark is never closed.
    bool Next(std::string &word);
    bool IsBroken() const { return broken; }
    bool WasQuoted() const { return quoted; } // the last word
    // What is left, from the next word on.
    std::string_view Rest() const { return rest.substr(std::min(rest.find_first_not_of(" \t"), rest.size())); }

private:
    bool ReadQuoted(std::string &word);
    std::string_view rest;
    bool broken = false, quoted = false;
};

// The word at the end of a line that is still typed, with its quotation mark; empty behind a blank. Adds those before.
std::string_view BegunWord(std::string_view line, std::vector<std::string> &words);

} // namespace board

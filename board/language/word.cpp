/*
 * Turns the bytes of a field into a word of command text and back, and splits lines into such
 * words. WordOf and ValueOf pick the form by the same tests in the same order, so that one reads
 * what the other writes. Words takes off the quotes and escapes that WriteText puts on, which is
 * why ValueOf gets a bare text. Reading checks only that a value has its form and fits the field;
 * limits and calendar are tested apart, on a row.
 */
#include "board/language/word.h"

#include <algorithm>
#include <arpa/inet.h>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstring>

#include "frame/shown_text.h"
#include "platform/model/limits.h"
#include "platform/model/record.h"

namespace board
{
namespace
{

constexpr char HEX[] = "0123456789abcdef";

// ---- Texts ------------------------------------------------------------------------------

std::string WriteText(std::span<const uint8_t> value)
{
    // A text may fill its field without a zero at the end, so the search stops at the size of the
    // field.
    std::string_view text(reinterpret_cast<const char *>(value.data()),
                          strnlen(reinterpret_cast<const char *>(value.data()), value.size()));
    // Where char is signed, bytes from 0x80 on are below the blank and bring the text into quotes
    // as well.
    auto isPlain = [](char c) {
        return c > ' ' && c != '"' && c != '\\' && c != '?' && c != 0x7F;
    }; // "?" asks for help
    // An empty text needs quotes to be a word at all, and a "#" in front would look like an index
    // or a comment.
    if (!text.empty() && text[0] != '#' && std::all_of(text.begin(), text.end(), isPlain))
        return std::string(text);
    std::string word = "\"";
    for (size_t i = 0, length; i < text.size(); i += std::max<size_t>(length, 1)) {
        // ControlAt gives the number of bytes to escape here; they are written as \x with two
        // digits each and skipped together. 0 means an ordinary character, for which the loop goes
        // on by one byte.
        length = ControlAt(text.substr(i));
        for (const char c : text.substr(i, length))
            word += {'\\', 'x', HEX[static_cast<uint8_t>(c) >> 4], HEX[c & 15]};
        if (length)
            continue;
        if (text[i] == '"' || text[i] == '\\')
            word += '\\';
        word += text[i];
    }
    return word + '"';
}

int Digit(char c)
{
    const char *found = c ? strchr(HEX, c | 0x20) : nullptr;
    return found && c != ' ' ? static_cast<int>(found - HEX) : -1;
}

// ---- Numbers and bytes ------------------------------------------------------------------

std::string WriteBytes(std::span<const uint8_t> value)
{
    std::string word = "0x";
    for (uint8_t byte : value)
        word += {HEX[byte >> 4], HEX[byte & 15]};
    return word;
}

// Adds to value, which must therefore be empty before, and may leave some bytes there when it
// fails. "0x" alone is read as no bytes, so the callers compare the size.
bool ReadBytes(std::string_view word, std::vector<uint8_t> &value)
{
    if (!word.starts_with("0x") || word.size() % 2)
        return false;
    for (size_t i = 2; i < word.size(); i += 2) {
        int high = Digit(word[i]), low = Digit(word[i + 1]);
        if (high < 0 || low < 0)
            return false;
        value.push_back(static_cast<uint8_t>(high << 4 | low));
    }
    return true;
}

// The bytes of a field have the lowest first, as in the processor's own numbers, and those missing
// stay 0: 28 23 gives 0x2328, which is 9000.
uint64_t LoadWhole(std::span<const uint8_t> value)
{
    uint64_t number = 0;
    memcpy(&number, value.data(), std::min(value.size(), sizeof number));
    return number;
}

bool ReadNumber(std::string_view word, size_t length, std::vector<uint8_t> &value)
{
    uint64_t number = 0;
    auto [end, mistake] = std::from_chars(word.data(), word.data() + word.size(), number);
    // The whole word must be digits. The length is tested before the shift, because shifting by
    // all 64 bits is undefined. For two bytes, 65535 passes, while 65536 >> 16 leaves 1 and is
    // refused.
    if (mistake != std::errc() || end != word.data() + word.size() || (length < 8 && number >> (8 * length)))
        return false;
    value.resize(length);
    memcpy(value.data(), &number, length);
    return true;
}

// ---- Addresses: u32 IPv4, 16 bytes IPv6, u8 1 for IPv6 ------------------------------------

struct __attribute__((packed)) Address {
    uint32_t v4;
    uint8_t v6[16], isV6;
};
// IsAddress knows an address by this size, 4 + 16 + 1 bytes, so padding would break both that test
// and the layout in the row.
static_assert(sizeof(Address) == 21);

std::string WriteAddress(std::span<const uint8_t> value)
{
    auto address = model::Load<Address>(value.data());
    char text[INET6_ADDRSTRLEN] = "";
    // The row holds IPv4 as a number of the processor's own order, but inet_ntop wants network
    // order; ReadAddress turns it back.
    uint32_t v4 = htonl(address.v4);
    bool noV6 = std::all_of(std::begin(address.v6), std::end(address.v6), [](uint8_t byte) { return byte == 0; });
    // An address is written as such only if reading it gives the same 21 bytes again. An IPv4 one
    // with remains in the IPv6 part is told as bytes, so that nothing is lost.
    if (address.isV6 == 0 && noV6)
        return inet_ntop(AF_INET, &v4, text, sizeof text);
    if (address.isV6 == 1 && address.v4 == 0)
        return inet_ntop(AF_INET6, address.v6, text, sizeof text);
    return WriteBytes(value); // neither the one nor the other
}

// The last try is for the "0x" form that WriteAddress uses for mixed values; it must give all 21
// bytes.
bool ReadAddress(const std::string &word, std::vector<uint8_t> &value)
{
    Address address{};
    uint32_t v4;
    if (inet_pton(AF_INET, word.c_str(), &v4) == 1)
        address.v4 = ntohl(v4);
    else if (inet_pton(AF_INET6, word.c_str(), address.v6) == 1)
        address.isV6 = 1;
    else
        return ReadBytes(word, value) && value.size() == sizeof address;
    value.resize(sizeof address);
    model::Store(value.data(), address);
    return true;
}

// ---- Times --------------------------------------------------------------------------------

struct __attribute__((packed)) Moment {
    uint16_t year;
    uint8_t month, day, hour, minute, second;
};
constexpr char MOMENT[] = "%04u-%02u-%02uT%02u:%02u:%02u";

std::string WriteMoment(std::span<const uint8_t> value)
{
    auto at = model::Load<Moment>(value.data());
    char text[32];
    snprintf(text, sizeof text, MOMENT, at.year, at.month, at.day, at.hour, at.minute, at.second);
    return text;
}

bool ReadMoment(const std::string &word, std::vector<uint8_t> &value)
{
    unsigned part[6];
    int length = 0;
    // %n does not count among the six; it gives the length read, so anything behind the seconds is
    // refused. The widths keep the numbers small before they are compared with the room in the
    // field. A month of 13 passes here, and only IsOnCalendar objects to it.
    if (sscanf(word.c_str(), "%5u-%3u-%3uT%3u:%3u:%3u%n", &part[0], &part[1], &part[2], &part[3], &part[4], &part[5],
               &length) != 6 ||
        static_cast<size_t>(length) != word.size() || part[0] > UINT16_MAX ||
        std::any_of(part + 1, part + 6, [](unsigned one) { return one > UINT8_MAX; }))
        return false;
    Moment at{static_cast<uint16_t>(part[0]), static_cast<uint8_t>(part[1]), static_cast<uint8_t>(part[2]),
              static_cast<uint8_t>(part[3]),  static_cast<uint8_t>(part[4]), static_cast<uint8_t>(part[5])};
    value.resize(sizeof at);
    model::Store(value.data(), at);
    return true;
}

bool IsAddress(const MIM_FIELD_INFO &field)
{
    return field.ucType == PLT_TYPE_BYTES && field.usLen == sizeof(Address);
}
bool IsMoment(const MIM_FIELD_INFO &field)
{
    return field.ucType == PLT_TYPE_TIME && field.usLen == sizeof(Moment);
}

} // namespace

std::string WordOf(std::span<const uint8_t> value, const MIM_FIELD_INFO &field)
{
    return field.ucType == PLT_TYPE_TEXT ? WriteText(value)
           : model::IsNumber(field)      ? std::to_string(LoadWhole(value))
           : IsAddress(field)            ? WriteAddress(value)
           : IsMoment(field)             ? WriteMoment(value)
                                         : WriteBytes(value);
}

// The number counts only when the answer is true: "12x" has already set it to 12 when the rest is
// refused.
bool ReadNumber(std::string_view word, uint32_t &number)
{
    auto [end, mistake] = std::from_chars(word.data(), word.data() + word.size(), number);
    return mistake == std::errc() && end == word.data() + word.size();
}

bool ValueOf(std::string_view word, const MIM_FIELD_INFO &field, std::vector<uint8_t> &value)
{
    value.clear();
    if (field.ucType == PLT_TYPE_TEXT) {
        value.assign(word.begin(), word.end());
        // The word must be shorter than the field, to leave a byte for the zero at the end. A zero
        // inside, which \x00 can bring in, would cut the text short. The value has the length of
        // the word and is not filled up to that of the field.
        return word.size() < field.usLen && word.find('\0') == word.npos;
    }
    return model::IsNumber(field) ? ReadNumber(word, field.usLen, value)
           : IsAddress(field)     ? ReadAddress(std::string(word), value)
           : IsMoment(field)      ? ReadMoment(std::string(word), value)
                                  : ReadBytes(word, value) && value.size() == field.usLen;
}

const char *KindOf(const MIM_FIELD_INFO &field)
{
    return field.ucType == PLT_TYPE_TEXT ? "text"
           : model::IsNumber(field)      ? "number"
           : IsAddress(field)            ? "address"
           : IsMoment(field)             ? "time"
                                         : "bytes";
}

std::string LimitsOf(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field)
{
    const model::Limits limits = model::LimitsOf(info.uiCid, field.usFid);
    // Asked first, because this field would otherwise be described as an ordinary number.
    if (field.usFid == info.usVsFid)
        return "the number of a virtual system, or 0 for the board itself";
    if (limits.greatest == limits.BITS_OF_ADDRESS)
        return "a number from 0 to 32, or to 128 for IPv6";
    if (model::IsNumber(field)) {
        // The greatest number that the field has room for: with two bytes the shift is 48 and
        // leaves 65535. It is told when the limits have 0 as their greatest.
        const uint64_t room = UINT64_MAX >> (64 - 8 * std::min<unsigned>(field.usLen, 8));
        return "a number from " + std::to_string(limits.least) + " to " +
               std::to_string(limits.greatest ? limits.greatest : room);
    }
    if (field.ucType == PLT_TYPE_TEXT)
        return "a text of at most " + std::to_string(field.usLen - 1) + " characters";
    return IsAddress(field)  ? "an address"
           : IsMoment(field) ? "a time like 2024-05-01T12:00:00"
                             : std::to_string(field.usLen) + " bytes, 0x...";
}

bool IsOnCalendar(model::Row row, const MIM_FIELD_INFO &field)
{
    if (!IsMoment(field))
        return true;
    const auto at = model::Load<Moment>(row.Value(field).data());
    const std::chrono::year_month_day date{std::chrono::year(at.year), std::chrono::month(at.month),
                                           std::chrono::day(at.day)};
    // ok() knows the lengths of months and leap years, so 2023-02-29 is refused and 2024-02-29 is
    // not.
    return date.ok() && at.hour < 24 && at.minute < 60 && at.second < 60;
}

bool IsWithinLimits(model::Row row, const MIM_FIELD_INFO &field)
{
    return model::IsWithin(model::LimitsOf(row.Class().uiCid, field.usFid), row, field);
}

// False means the end of the line or a quote that is never closed; broken is set for the second.
bool Words::Next(std::string &word)
{
    word.clear();
    // With nothing but blanks left, the search gives npos, which min turns into the whole length.
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n"), rest.size()));
    if (rest.empty())
        return false;
    quoted = rest[0] == '"';
    if (quoted)
        return ReadQuoted(word);
    // A quote counts only at the beginning of a word; inside one, as in a"b, it is an ordinary
    // character.
    word = rest.substr(0, rest.find_first_of(" \t\r\n"));
    rest.remove_prefix(word.size());
    return true;
}

bool Words::ReadQuoted(std::string &word)
{
    for (size_t i = 1; i < rest.size(); ++i) {
        if (rest[i] == '"') {
            // The next word may follow the closing quote without a blank: "a"b is read as a, then
            // b.
            rest.remove_prefix(i + 1);
            return true;
        }
        if (rest[i] != '\\') {
            word += rest[i];
        } else if (i + 3 < rest.size() && rest[i + 1] == 'x' && Digit(rest[i + 2]) >= 0 && Digit(rest[i + 3]) >= 0) {
            word += static_cast<char>(Digit(rest[i + 2]) << 4 | Digit(rest[i + 3]));
            // Skips x and both digits, and the loop steps over the last one: \x41 becomes A.
            i += 3;
        } else if (i + 1 < rest.size()) {
            // Any other character behind a backslash stands for itself, so \" gives a quote, and
            // \x without two digits gives x.
            word += rest[++i];
        }
    }
    // Also reached with a backslash as the last character. The rest is dropped, so another call
    // finds the end of the line.
    broken = true;
    rest = {};
    return false;
}

std::string_view BegunWord(std::string_view line, std::vector<std::string> &words)
{
    Words rest(line);
    const bool isBehindBlank = line.ends_with(' ') || line.ends_with('\t');
    std::string_view begun = rest.Rest();
    // A word is finished when something stands behind it. For "port po", port goes into words and
    // po stays begun; with a blank at the end both are finished. An open quote makes Next fail, so
    // its text stays begun even when it ends with a blank.
    for (std::string word; rest.Next(word) && (isBehindBlank || !rest.Rest().empty()); begun = rest.Rest())
        words.push_back(word);
    return begun;
}

} // namespace board

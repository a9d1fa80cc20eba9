// Values of fields that the model marks as secret stand in files as they are, and in no display.
#pragma once
#include <string>
#include <string_view>

#include "platform/model/record.h"

namespace model
{

inline constexpr char HIDDEN_VALUE[] = "******";

// Puts stars in the place of secret values in command text that comes in pieces, cut anywhere. All
// zero: at the beginning of a line.
class SecretHider
{
public:
    std::string Pass(std::string_view piece);

private:
    enum class Place : uint8_t { Class, Key, Name, Value, Foreign };
    void BeginWord(char first);
    void EndWord();
    void SeekKey(const MIM_CLASS_INFO &info);

    uint32_t cid;
    uint16_t nextField; // where the search for the next key goes on
    Place place;        // of the word that runs or comes next
    bool isSecret, isInWord, isQuoted, isEscaped;
    uint8_t length;
    char word[sizeof(MIM_FIELD_INFO::acName) + 1]; // its beginning: a longer one is no name
};

// Lines of command text (a class, the values of its keys, then names and values of other fields)
// with stars in the place of secret values. Any other line comes back as it is.
std::string WithoutSecrets(std::string_view lines);
// The same for a row; a secret that is no text, or too short for the stars, is zeros.
NewRow WithoutSecrets(Row row);

} // namespace model

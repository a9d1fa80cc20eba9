// Values of fields that the model marks as secret stand in files as they are, and in no display.
#pragma once
#include <string>
#include <string_view>

#include "platform/model/record.h"

namespace model
{

inline constexpr char HIDDEN_VALUE[] = "******";

// A line of command text (a class, the values of its keys, then names and values of other fields)
// with stars in the place of secret values. Any other line comes back as it is.
std::string WithoutSecrets(std::string_view line);
// The same for a row; a secret that is no text, or too short for the stars, is zeros.
NewRow WithoutSecrets(Row row);

} // namespace model

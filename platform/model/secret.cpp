/*
 * Replaces secret values by stars, in command text and in rows. SecretHider goes through text by
 * characters and keeps its state between calls of Pass, so a word may be cut between two pieces.
 * When a word ends, EndWord decides what the next one is and whether it is secret; the keys come
 * first, found by SeekKey, then names and values in turn.
 */
#include "platform/model/secret.h"

#include <algorithm>

#include "platform/model/model.h"

std::string model::SecretHider::Pass(std::string_view piece)
{
    std::string shown;
    for (const char c : piece) {
        const bool isSpace = c == ' ' || c == '\t' || c == '\r' || c == '\n';
        // A line end closes a quoted word too, so an open quote cannot reach into the next line.
        if (isInWord && (c == '\n' || (isSpace && !isQuoted)))
            EndWord();
        if (!isInWord && (isSpace || place == Place::Foreign)) {
            shown += c;
            // Back to all zero: the next word is a class again.
            if (c == '\n')
                *this = {};
            continue;
        }
        const bool isFirst = !isInWord;
        if (isFirst)
            BeginWord(c);
        // The stars appear once, at the first character, and so do not tell how long the value is.
        if (!isSecret)
            shown += c;
        else if (isFirst)
            shown += HIDDEN_VALUE;
        // Further characters are dropped, which leaves room for the closing zero.
        if (length < sizeof word - 1)
            word[length++] = c;
        if (isQuoted && !isFirst && !isEscaped && c == '"')
            EndWord();
        isEscaped = isQuoted && !isEscaped && c == '\\';
    }
    return shown;
}

void model::SecretHider::BeginWord(char first)
{
    isInWord = true;
    isQuoted = first == '"';
    length = 0;
}

void model::SecretHider::EndWord()
{
    // The finished word's secrecy ends here; what is set below holds for the next word.
    isInWord = isQuoted = isSecret = false;
    word[length] = '\0';
    // Just the first word of a line is looked up by name; later ones use the cid kept from it.
    const bool isKnown = place != Place::Class || !MIM_LIB_GetClassIdbyClassName(word, &cid, nullptr);
    const MIM_CLASS_INFO *info = isKnown ? MIM_LIB_SearchClassInfoByCid(cid) : nullptr;
    if (!info) {
        place = Place::Foreign;
    } else if (place == Place::Name) {
        place = Place::Value;
        isSecret = std::ranges::any_of(std::span(info->pstField, info->usFieldNum), [&](const MIM_FIELD_INFO &field) {
            return std::string_view(word) == field.acName && (field.ucFlags & PLT_FIELD_SECRET);
        });
    } else {
        SeekKey(*info);
    }
}

void model::SecretHider::SeekKey(const MIM_CLASS_INFO &info)
{
    place = Place::Name;
    // With keys in fields 1 and 3, the first call stops at 1, the second passes over 2 and stops
    // at 3, and the third finds none and leaves Name.
    while (nextField < info.usFieldNum && place == Place::Name)
        if (const MIM_FIELD_INFO &field = info.pstField[nextField++]; field.ucFlags & PLT_FIELD_KEY) {
            place = Place::Key;
            isSecret = field.ucFlags & PLT_FIELD_SECRET;
        }
}

std::string model::WithoutSecrets(std::string_view lines)
{
    return SecretHider{}.Pass(lines);
}

model::NewRow model::WithoutSecrets(Row row)
{
    const std::span stars(reinterpret_cast<const uint8_t *>(HIDDEN_VALUE), sizeof HIDDEN_VALUE);
    NewRow shown(row);
    // The stars take 7 bytes with their closing zero, so a text field of 6 bytes gets an empty
    // value instead.
    for (const MIM_FIELD_INFO &field : std::span(row.Class().pstField, row.Class().usFieldNum))
        if ((field.ucFlags & PLT_FIELD_SECRET) && row.IsSet(field.usFid))
            shown.Set(field.usFid,
                      stars.first(field.ucType == PLT_TYPE_TEXT && field.usLen >= stars.size() ? stars.size() : 0));
    return shown;
}

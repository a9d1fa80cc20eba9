/*
 * Works out what may follow on a line that is half typed. For configuration text it walks over the
 * class, its keys in order and the pairs of field and value behind them, and offers what the
 * configuration already holds at that place. For a command it splits the usage text into parts,
 * lets the typed words use them up, and offers what is left. Both give choices in which an empty
 * word stands for something the user must think of himself.
 */
#include "board/console/choices.h"

#include <algorithm>
#include <set>

#include "board/language/objection.h"
#include "board/language/word.h"

namespace board
{
namespace
{

const MIM_CLASS_INFO *ClassReferredTo(const MIM_FIELD_INFO &field)
{
    return field.uiRefCid ? MIM_LIB_SearchClassInfoByCid(field.uiRefCid) : nullptr;
}

bool BeginsWith(model::Row row, std::span<const std::string> words, const Configuration &where)
{
    const std::string name = words.size() > 1 ? NameOf(row, where) : ""; // its class alone any row has
    Words own(name);
    std::string word;
    // The typed words are taken in order, and each call of Next moves on by one word of the row's
    // name, so a name with fewer words than were typed does not fit. A row without a name fits.
    return name.empty() ||
           std::ranges::all_of(words, [&](const std::string &one) { return own.Next(word) && word == one; });
}

// Those that there are already, behind what the field takes. A key's are those of the objects that begin so.
std::vector<Choice> ValuesOf(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field, const Configuration &where,
                             std::span<const std::string> begun)
{
    std::vector<Choice> choices{{"", field.acName + std::string(": ") + MeaningOf(info, field)}};
    const MIM_CLASS_INFO *other = ClassReferredTo(field);
    const MIM_CLASS_INFO &holder = other ? *other : info;
    const MIM_FIELD_INFO *value = other ? model::FieldOf(*other, other->usNameFid) : &field;
    // A value that many rows share is offered once. The order is that of text, so 10 stands before
    // 9.
    std::set<std::string> words;
    if (field.usFid == info.usVsFid && where.vs && where.vs != EVERY_VS)
        words.insert(std::to_string(where.vs));
    // A reference offers the names of all objects it could point to, whatever was typed before. A
    // key offers its values from the rows that fit the words so far. Other fields get no more than
    // their meaning.
    if (value && (other || (field.ucFlags & PLT_FIELD_KEY)))
        ForEachRow(where, holder, [&](model::Row row) {
            if (other || BeginsWith(row, begun, where))
                words.insert(WordOf(row.Value(*value), *value));
        });
    for (const std::string &word : words)
        choices.push_back({word, ""});
    return choices;
}

// One word of a command's use.
struct Part {
    std::vector<std::string> words; // which may stand there; one in capitals stands for a value
    int group;                      // of brackets; 0: it must be there
    // The cast is needed because isupper is undefined for a negative char.
    bool IsValue() const { return isupper(static_cast<unsigned char>(words[0][0])); }
};

// "commit [trial SECONDS] [label NAME]" becomes commit in group 0, trial and SECONDS in group 1,
// label and NAME in group 2. Brackets inside brackets keep the number of the outer ones.
std::vector<Part> PartsOf(std::string usage)
{
    for (size_t dots; (dots = usage.find("...")) != usage.npos;)
        usage.erase(dots, 3);
    std::vector<Part> parts(1, {{""}, 0});
    int group = 0, depth = 0;
    for (char letter : usage) {
        std::string &word = parts.back().words.back();
        if (letter == '[')
            parts.back().group = depth++ ? group : ++group;
        else if (letter == ']')
            --depth;
        else if (letter == '|')
            parts.back().words.emplace_back();
        else if (letter == ' ')
            parts.push_back({{""}, depth ? group : 0});
        else
            word += letter;
    }
    return parts;
}

} // namespace

std::string MeaningOf(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field)
{
    if (const MIM_CLASS_INFO *other = ClassReferredTo(field))
        return std::string("the name of a ") + other->acName;
    // A default of 0 is not mentioned.
    return LimitsOf(info, field) +
           (field.uiDefault ? "; " + std::to_string(field.uiDefault) + " unless it is set" : "");
}

std::vector<Choice> ChoicesIn(const std::vector<std::string> &words, const Configuration &where)
{
    std::vector<Choice> choices;
    const bool isUndo = !words.empty() && words[0] == "undo";
    size_t at = isUndo;
    if (at == words.size()) {
        for (const MIM_CLASS_INFO *info : Classes())
            if (HasClass(where.vs, *info))
                choices.push_back(
                    {info->acName, IsOfProduct(info->uiCid) ? "a class of the product" : "a class of the system"});
        return choices;
    }
    const MIM_CLASS_INFO *info = ClassNamed(words[at++]);
    if (!info)
        return choices;
    const std::span fields(info->pstField, info->usFieldNum);
    // The index moves on for keys alone. With one key, the words CLASS give 1 == 1 and the key's
    // values; CLASS KEY gives 1 == 2, so the index ends at 2, where the first field name would
    // stand.
    for (const MIM_FIELD_INFO &field : fields)
        if ((field.ucFlags & PLT_FIELD_KEY) && at++ == words.size())
            return ValuesOf(*info, field, where, std::span(words).subspan(isUndo));
    // Fields and values come in pairs, hence the step of two. When the last word is a field that
    // still lacks its value, the values are offered. An undo names fields without values and skips
    // this.
    for (; !isUndo && at < words.size(); at += 2)
        if (const auto field = std::ranges::find(fields, words[at], &MIM_FIELD_INFO::acName);
            field != fields.end() && at + 1 == words.size())
            return ValuesOf(*info, *field, where, {});
    for (const MIM_FIELD_INFO &field : fields)
        if (!(field.ucFlags & PLT_FIELD_KEY) && std::ranges::find(words, field.acName) == words.end())
            choices.push_back({field.acName, MeaningOf(*info, field)});
    return choices;
}

// After "commit trial 60" the words have used up the parts 0 to 2, and "label" is offered. After
// "commit trial" nothing but SECONDS is.
void AddChoicesIn(const std::vector<std::string> &words, const std::string &usage, const std::string &what,
                  std::vector<Choice> &choices)
{
    const std::vector<Part> parts = PartsOf(usage);
    size_t at = 0;
    const auto skip = [&] { // what the user has left out
        for (const int group = parts[at].group; at < parts.size() && parts[at].group == group;)
            ++at;
    };
    for (const std::string &word : words) {
        while (at < parts.size() && !parts[at].IsValue() &&
               std::ranges::find(parts[at].words, word) == parts[at].words.end()) {
            // A word that must be there is another one: this usage is not what the user is typing,
            // and it adds nothing.
            if (!parts[at].group)
                return;
            skip();
        }
        ++at;
    }
    while (at < parts.size()) {
        for (const std::string &word : parts[at].words)
            choices.push_back(parts[at].IsValue() ? Choice{"", word} : Choice{word, what});
        // The value of a word just typed has to come next, so the groups behind it are not offered
        // yet.
        const bool belongsToLast = at && parts[at].IsValue() && parts[at].group == parts[at - 1].group;
        if (!parts[at].group || belongsToLast)
            return;
        skip();
    }
}

} // namespace board

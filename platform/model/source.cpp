/*
 * Reads model text, one statement to a line, into the classes, rows and relations of a Source.
 * Source::Read cuts each line with Split and gives the words to ReadStatement, which picks a
 * reader by the first word. A reader returns null or says what is wrong, and Read reports that
 * with the place and goes on, so one run shows the faults of the whole file. The order of
 * statements matters: a field belongs to the class read last, and a row needs its class before it.
 * Several files can be read into one Source, and later ones may change rows of earlier ones.
 */
#include "platform/model/source.h"

#include <arpa/inet.h>
#include <charconv>
#include <cstdio>
#include <fstream>
#include <span>

#include "platform/log/log.h"
#include "platform/model/record.h"
#include "platform/model/table.h"

namespace model
{
namespace
{

constexpr size_t MAX_NAME = 15, MAX_FIELDS = 254, MAX_VERSION = 239;

using Words = std::vector<std::string>;

// Cuts a line into words. False when a quote has no end.
bool Split(const std::string &line, Words &words)
{
    for (size_t at = 0; at < line.size();) {
        if (isspace(static_cast<unsigned char>(line[at]))) {
            ++at;
            continue;
        }
        // A # starts a comment just where a word could begin; inside a word, as in a#b, it is an
        // ordinary character.
        if (line[at] == '#')
            break;
        std::string word;
        bool quoted = false;
        // Quotes are dropped and may stand in the middle of a word: 2="a b" becomes the one word
        // 2=a b.
        for (; at < line.size() && (quoted || !isspace(static_cast<unsigned char>(line[at]))); ++at) {
            if (line[at] == '"')
                quoted = !quoted;
            else
                word += line[at];
        }
        if (quoted)
            return false;
        // A pair of quotes with nothing between them gives an empty word, which still counts as
        // one.
        words.push_back(word);
    }
    return true;
}

// A decimal or 0x number that takes up the whole text and does not exceed the greatest one.
bool Number(std::string_view text, uint32_t &value, uint32_t greatest = 0xFFFFFFFF)
{
    int base = text.starts_with("0x") ? 16 : 10;
    text.remove_prefix(base == 16 ? 2 : 0);
    // An empty text, a sign, trailing characters and a number beyond 32 bits all fail. The value
    // may be overwritten even when the answer is false: 300 with a greatest of 255 is stored and
    // then refused.
    auto [end, error] = std::from_chars(text.begin(), text.end(), value, base);
    return error == std::errc() && end == text.end() && value <= greatest;
}

bool NameFits(const std::string &name)
{
    return !name.empty() && name.size() <= MAX_NAME;
}

// "word=value" with that word: the value.
const char *ValueOf(const std::string &word, const char *name)
{
    size_t length = strlen(name);
    // Equal beginnings mean that the word is at least that long, so reading the next character
    // stays within it or its closing zero. "min=5" gives "5" for min, "minimum=5" gives null. The
    // result points into the word and lives no longer than it.
    return word.compare(0, length, name) == 0 && word[length] == '=' ? word.c_str() + length + 1 : nullptr;
}

bool TypeOf(const std::string &word, SourceField &field)
{
    static constexpr struct {
        const char *name;
        uint8_t type;
        uint16_t size;
    } TYPES[] = {{"u8", PLT_TYPE_U8, 1},
                 {"u16", PLT_TYPE_U16, 2},
                 {"u32", PLT_TYPE_U32, 4},
                 {"u64", PLT_TYPE_U64, 8},
                 {"addr", PLT_TYPE_BYTES, PLT_ADDRESS_LEN},
                 {"time", PLT_TYPE_TIME, 7}};
    for (const auto &known : TYPES)
        if (word == known.name) {
            field.type = known.type;
            field.size = known.size;
            return true;
        }
    // Sizes from 1 to 60000 are taken, which fit the 16 bits of field.size. "str:32" is a text of
    // 32 bytes.
    uint32_t size;
    const bool isText = word.starts_with("str:");
    if ((!isText && !word.starts_with("bytes:")) || !Number(word.substr(word.find(':') + 1), size, 60000) || !size)
        return false;
    field.type = isText ? PLT_TYPE_TEXT : PLT_TYPE_BYTES;
    field.size = static_cast<uint16_t>(size);
    return true;
}

// Needs the type set before, since several words are checked against it; ReadField calls TypeOf
// first.
bool FieldWord(const std::string &word, SourceField &field)
{
    static constexpr struct {
        const char *name;
        uint8_t flag;
    } FLAGS[] = {{"key", PLT_FIELD_KEY},
                 {"name", PLT_FIELD_NAME},
                 {"secret", PLT_FIELD_SECRET},
                 {"vs", PLT_FIELD_VS},
                 {"composite", PLT_FIELD_COMPOSITE}};
    for (const auto &known : FLAGS)
        if (word == known.name) {
            field.flags |= known.flag;
            return true;
        }
    if (const char *refers = ValueOf(word, "ref")) {
        field.refers = refers;
        return field.type == PLT_TYPE_U32;
    }
    // Must come before the numbers below, where "bits" would be refused as a value of max. Whether
    // there is an address to measure is checked by ReadField, which knows the field before.
    if (word == "max=bits") {
        field.limits.greatest = Limits::BITS_OF_ADDRESS;
        return field.type == PLT_TYPE_U32;
    }
    // The references lead into the field, so Number writes the value straight to its place.
    const struct {
        const char *name;
        uint32_t &number;
    } NUMBERS[] = {{"default", field.initial}, {"min", field.limits.least}, {"max", field.limits.greatest}};
    // The greatest value follows from the size: 2 bytes allow (1 << 16) - 1 = 65535. Four bytes
    // are a case of their own, because a shift by 32 is not defined for a 32-bit number.
    for (const auto &[name, number] : NUMBERS)
        if (const char *value = ValueOf(word, name))
            return field.type != PLT_TYPE_TEXT && field.size <= 4 &&
                   Number(value, number, field.size == 4 ? 0xFFFFFFFF : (1u << 8 * field.size) - 1);
    return false;
}

// Turns a list of phases into bits: "0,3,5" gives 1 + 8 + 32 = 41. Phases above 15 have no bit in
// the 16 and are refused.
bool Phases(std::string_view text, uint16_t &script)
{
    while (!text.empty()) {
        size_t comma = std::min(text.find(','), text.size());
        uint32_t phase;
        if (!Number(text.substr(0, comma), phase, 15))
            return false;
        script |= static_cast<uint16_t>(1u << phase);
        // The last number has no comma behind it, so the cut is limited to what is left.
        text.remove_prefix(std::min(comma + 1, text.size()));
    }
    return script != 0;
}

bool ClassWord(const std::string &word, SourceClass &cls)
{
    static constexpr struct {
        const char *name;
        uint32_t flag;
    } FLAGS[] = {{"develop", PLT_CLASS_DEVELOP},     {"complex", PLT_CLASS_COMPLEX}, {"allvs", PLT_CLASS_ALL_VS},
                 {"immediate", PLT_CLASS_IMMEDIATE}, {"staged", PLT_CLASS_STAGED},   {"lenient", PLT_CLASS_LENIENT},
                 {"dummy", PLT_CLASS_DUMMY},         {"asks", PLT_CLASS_ASKS}};
    for (const auto &known : FLAGS)
        if (word == known.name) {
            cls.flags |= known.flag;
            return true;
        }
    // The one word that takes a flag away; the others add to what the class has.
    if (word == "temp")
        cls.flags &= ~PLT_CLASS_SAVED;
    else if (word == "white=lock")
        cls.white |= WHITE_WHILE_LOCKED;
    else if (word == "white=restore")
        cls.white |= WHITE_WHILE_RESTORE_WAITS;
    else if (const char *phases = ValueOf(word, "script"))
        return Phases(phases, cls.script);
    else if (const char *extend = ValueOf(word, "ext"))
        return Number(extend, cls.extend);
    else if (const char *view = ValueOf(word, "view"))
        cls.behind.push_back(view);
    else
        return false;
    return true;
}

// Gives the bytes as they lie in memory, so it suits plain values without pointers.
template <class T> std::vector<uint8_t> BytesOf(const T &value)
{
    auto *at = reinterpret_cast<const uint8_t *>(&value);
    return {at, at + sizeof value};
}

// An address takes 21 bytes: an IPv4 one stands as a number in the first 4 with 0 in the last
// byte, an IPv6 one in bytes 4 to 19 with 1 in the last. Unused bytes are zero, so equal addresses
// have equal bytes.
bool AddressValue(const std::string &text, std::vector<uint8_t> &value)
{
    value.assign(21, 0);
    in_addr ipv4;
    if (inet_pton(AF_INET, text.c_str(), &ipv4) == 1) {
        Store(value.data(), ntohl(ipv4.s_addr));
        return true;
    }
    value[20] = 1;
    return inet_pton(AF_INET6, text.c_str(), value.data() + 4) == 1;
}

bool TimeValue(const std::string &text, std::vector<uint8_t> &value)
{
    unsigned year, month, day, hour, minute, second;
    if (sscanf(text.c_str(), "%4u-%2u-%2uT%2u:%2u:%2u", &year, &month, &day, &hour, &minute, &second) != 6)
        return false;
    // Two bytes for the year and one for each of the other five parts make the 7 that TypeOf gives
    // a time.
    value = BytesOf(static_cast<uint16_t>(year));
    for (unsigned part : {month, day, hour, minute, second})
        value.push_back(static_cast<uint8_t>(part));
    return true;
}

bool FieldValue(const SourceField &field, const std::string &text, std::vector<uint8_t> &value)
{
    if (field.type == PLT_TYPE_TEXT) {
        value.assign(text.begin(), text.end());
        // A text may fill its field completely; a longer one is refused, not cut.
        return text.size() <= field.size;
    }
    // Bytes can be given in a row just as an address; a field of another length has no written
    // form.
    if (field.type == PLT_TYPE_BYTES)
        return field.size == PLT_ADDRESS_LEN && AddressValue(text, value);
    if (field.type == PLT_TYPE_TIME)
        return TimeValue(text, value);
    uint32_t number;
    // Number reads 32 bits, so that is the limit for an 8-byte field too.
    if (!Number(text, number, field.size >= 4 ? 0xFFFFFFFF : (1u << 8 * field.size) - 1))
        return false;
    value = BytesOf(uint64_t(number));
    // Cuts the 8 bytes down to the field. On a little-endian machine the low bytes come first, so
    // 300 in a u16 keeps 2C 01.
    value.resize(field.size);
    return true;
}

} // namespace

// The answer is false in each case, so a caller can report and fail in one statement.
bool Complain(const std::string &where, const char *what)
{
    fprintf(stderr, "%s: %s\n", where.c_str(), what);
    CMF_Diag(0, PLT_ERR_ARGUMENT, "%s: %s", where.c_str(), what);
    return false;
}

// Field numbers start at 1, hence the subtraction. A field that the row leaves out gets its
// initial value, and the result is cut or filled with zeros to the stored size.
std::vector<uint8_t> StoredValue(const SourceClass &cls, const SourceRow &row, uint32_t fid)
{
    const SourceField &field = cls.fields[fid - 1];
    const auto given = row.values.find(fid);
    std::vector<uint8_t> value = given == row.values.end() ? BytesOf(field.initial) : given->second;
    value.resize(field.Stored());
    return value;
}

const SourceClass *Source::Find(const std::string &name) const
{
    for (const SourceClass &cls : classes)
        if (cls.name == name)
            return &cls;
    return nullptr;
}

namespace
{

// One statement: what is wrong with it, or null.
const char *ReadClass(Source &source, const Words &words, const std::string &where)
{
    SourceClass cls;
    if (words.size() < 3 || !Number(words[1], cls.cid) || !NameFits(words[2]))
        return "class IDENTIFIER NAME, the name with at most 15 characters";
    cls.where = where;
    cls.name = words[2];
    cls.isInternal = source.isInternal;
    for (const SourceClass &other : source.classes) {
        if (other.cid == cls.cid || other.name == cls.name)
            return "a class with this identifier or name exists already";
        bool ordinary = KindOf(cls.cid) == PLT_KIND_ORDINARY && KindOf(other.cid) == PLT_KIND_ORDINARY;
        // The table number comes from the identifier, so two ordinary classes with the same one
        // would share a table. The earlier class is reported here and the new one by the caller,
        // so both places are shown.
        if (ordinary && TableOf(other.cid) == TableOf(cls.cid)) {
            Complain(other.where, ("the identifier of " + other.name + " ends with the same 13 bits").c_str());
            return "ordinary classes need identifiers that differ in the last 13 bits";
        }
    }
    // Classes of other kinds are not saved, and no class word can set this flag again.
    if (KindOf(cls.cid) != PLT_KIND_ORDINARY)
        cls.flags &= ~PLT_CLASS_SAVED;
    for (size_t i = 3; i < words.size(); ++i)
        if (!ClassWord(words[i], cls))
            return "unknown class word";
    // A view starts with the fields of the first class behind it, if that class has been read
    // already. They are a copy, marked as borrowed until the view names fields of its own.
    if (const SourceClass *behind = cls.behind.empty() ? nullptr : source.Find(cls.behind[0])) {
        cls.fields = behind->fields;
        cls.borrowed = true;
    }
    source.classes.push_back(std::move(cls));
    return nullptr;
}

const char *ReadField(Source &source, const Words &words, const std::string &where)
{
    if (source.classes.empty())
        return "a field needs a class before it";
    SourceClass &cls = source.classes.back();
    // The first field of its own replaces the whole borrowed list. This has to come before the
    // number check, which then expects 1 again.
    if (cls.borrowed) {
        cls.fields.clear();
        cls.borrowed = false;
    }
    uint32_t fid;
    // Each number must be one more than the count so far, so that field n stands at n - 1, as
    // StoredValue and ReadRow rely on.
    if (words.size() < 3 || !Number(words[0], fid, MAX_FIELDS) || fid != cls.fields.size() + 1 || !NameFits(words[1]))
        return "NUMBER NAME TYPE, the numbers 1, 2, 3 and so on up to 254";
    SourceField field;
    field.where = where;
    field.name = words[1];
    if (!TypeOf(words[2], field))
        return "unknown type";
    for (size_t i = 3; i < words.size(); ++i)
        if (!FieldWord(words[i], field))
            return "unknown field word, or one that does not fit the type";
    // Looked at before the new field is added, while the last one in the list is still its
    // predecessor.
    const SourceField *before = cls.fields.empty() ? nullptr : &cls.fields.back();
    if (field.limits.greatest == Limits::BITS_OF_ADDRESS &&
        !(before && (before->flags & PLT_FIELD_KEY) && before->size == PLT_ADDRESS_LEN))
        return "bits of what? The field before it must be a key with an address";
    // One field for the virtual system marks the whole class.
    if (field.flags & PLT_FIELD_VS)
        cls.flags |= PLT_CLASS_VS_ONLY;
    cls.fields.push_back(std::move(field));
    return nullptr;
}

bool HasSameKey(const SourceClass &cls, const SourceRow &one, const SourceRow &other)
{
    bool hasKey = false;
    for (uint32_t fid = 1; fid <= cls.fields.size(); ++fid) {
        if (!(cls.fields[fid - 1].flags & PLT_FIELD_KEY))
            continue;
        hasKey = true;
        // Compares stored values, so a key left out equals one written with its default: with
        // default=5, a row without the field and a row with 5 are the same.
        if (StoredValue(cls, one, fid) != StoredValue(cls, other, fid))
            return false;
    }
    // Without a key field no two rows are the same, so rows of such a class are added and not
    // merged.
    return hasKey;
}

const char *ReadRow(Source &source, const Words &words, const std::string &where)
{
    // Find promises not to change the class, but the source itself may be changed here, so the
    // cast is allowed.
    auto *cls = words.size() > 1 ? const_cast<SourceClass *>(source.Find(words[1])) : nullptr;
    if (!cls)
        return "unknown class";
    SourceRow row{where, {}};
    for (size_t i = 2; i < words.size(); ++i) {
        size_t equals = words[i].find('=');
        uint32_t fid;
        // Field 0 is refused because the list is read at fid - 1.
        if (equals == std::string::npos || !Number(words[i].substr(0, equals), fid) || !fid || fid > cls->fields.size())
            return "FIELD=VALUE, the field by its number";
        if (!FieldValue(cls->fields[fid - 1], words[i].substr(equals + 1), row.values[fid]))
            return "the value does not fit the field";
    }
    auto earlier =
        std::ranges::find_if(cls->rows, [&](const SourceRow &other) { return HasSameKey(*cls, row, other); });
    if (earlier == cls->rows.end())
        cls->rows.push_back(std::move(row));
    else if (earlier - cls->rows.begin() >= static_cast<ptrdiff_t>(cls->earlierRows))
        return "this file has a row with the same key already";
    else
        for (auto &[fid, value] : row.values)
            earlier->values[fid] = std::move(value);
    return nullptr;
}

const char *ReadRelation(Source &source, const Words &words, const std::string &where)
{
    size_t dot = words.size() == 4 ? words[2].find('.') : std::string::npos;
    uint32_t fid;
    if (dot == std::string::npos || !Number(words[2].substr(dot + 1), fid, MAX_FIELDS) ||
        (words[3] != "refuse" && words[3] != "cascade"))
        return "rel CLASS CHILD.FIELD refuse|cascade";
    // The class names are kept as text and not looked up, so a relation may stand before its
    // classes.
    source.relations.push_back(
        {where, words[1], words[2].substr(0, dot), static_cast<uint16_t>(fid), words[3] == "cascade"});
    return nullptr;
}

const char *ReadVersion(Source &source, const Words &words)
{
    // Read clears the mark for each file, so a later file may replace the version of an earlier
    // one.
    if (source.hasVersion)
        return "this file has a version already";
    if (words.size() != 3 || !Number(words[1], source.version) || words[2].size() > MAX_VERSION)
        return "version NUMBER \"TEXT\"";
    source.versionText = words[2];
    source.hasVersion = true;
    return nullptr;
}

const char *ReadStatement(Source &source, const Words &words, const std::string &where)
{
    if (words[0] == "class")
        return ReadClass(source, words, where);
    if (words[0] == "row")
        return ReadRow(source, words, where);
    if (words[0] == "rel")
        return ReadRelation(source, words, where);
    if (words[0] == "version")
        return ReadVersion(source, words);
    if (words[0] == "internal") {
        // ReadClass copies this mark, so it holds for the classes below this statement and not for
        // those above.
        source.isInternal = true;
        return nullptr;
    }
    // An empty first word has a zero character here, which is no digit, and so ends as an unknown
    // statement.
    return isdigit(static_cast<unsigned char>(words[0][0])) ? ReadField(source, words, where) : "unknown statement";
}

} // namespace

bool Source::Read(const char *path)
{
    std::ifstream file(path);
    if (!file)
        return Complain(path, "cannot be read");
    // Marks where the rows of earlier files end, before the first line is read; ReadRow needs it
    // to tell a change from a duplicate.
    for (SourceClass &cls : classes)
        cls.earlierRows = cls.rows.size();
    isInternal = hasVersion = false;
    bool good = true;
    std::string line;
    for (unsigned number = 1; std::getline(file, line); ++number) {
        Words words;
        // The inner brackets make a string first, as two plain character pointers cannot be added.
        // The result looks like "path:12".
        const std::string where = path + (":" + std::to_string(number));
        const char *wrong = Split(line, words) ? nullptr : "a quote without end";
        // Blank lines and comments leave no words and must not reach ReadStatement, which looks at
        // the first one.
        if (!wrong && !words.empty())
            wrong = ReadStatement(*this, words, where);
        if (wrong)
            good = Complain(where, wrong);
    }
    return good;
}

} // namespace model

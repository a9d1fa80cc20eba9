/*
 * Turns a database's content into lines of text and back again. Reading splits a line into words
 * and hands them to a reader object, which gathers a table's fields and indexes and makes the
 * table when its first record, the next table or the end of the text arrives. Writing walks the
 * finished layouts and rows and puts out the same statements in the order that the reader needs:
 * lengths before values, fields before indexes, indexes before records. Helpers report a wrong
 * text by throwing, and the reading entry point turns that into a message with a line number.
 */
#include "platform/database/cfgdb/text.h"

#include <charconv>
#include <sstream>

namespace database
{
namespace
{

struct TypeName {
    const char *name;
    uint8_t type, size;
};
// Searched both ways: by name when a type is read, by number and size together when a value is
// handled. A type number with another size than the one listed here is not treated as a number.
constexpr TypeName NUMBERS[] = {{"u8", 9, 1},  {"u16", 10, 2}, {"u32", 11, 4}, {"u64", 20, 8},
                                {"s8", 12, 1}, {"s16", 13, 2}, {"s32", 14, 4}, {"s64", 19, 8}};
constexpr uint8_t TEXT = 7, BLOCK = 8;
constexpr uint8_t USUAL_INDEX = 2;

// ---- Words and values -------------------------------------------------------------------

struct Mistake {
    // Thrown by the helpers below without a place; ReadText catches it and puts the line number in
    // front.
    std::string what;
};

// Quotes may open and close inside a word, and a backslash escapes the next character only between
// them. So "a \"b\"" is one word, a "b", and "" is an empty word that still counts. A '#' starts a
// comment only where a word would start; in a#b it is an ordinary character. '\r' counts as a
// blank, so lines that end in "\r\n" read alike.
std::vector<std::string> Words(const std::string &line)
{
    std::vector<std::string> words;
    size_t at = 0;
    while ((at = line.find_first_not_of(" \t\r", at)) != std::string::npos && line[at] != '#') {
        std::string word;
        bool quoted = false;
        for (; at < line.size() && (quoted || !strchr(" \t\r", line[at])); ++at) {
            if (line[at] == '"')
                quoted = !quoted;
            else if (line[at] == '\\' && quoted && at + 1 < line.size())
                word += line[++at];
            else
                word += line[at];
        }
        if (quoted)
            throw Mistake{"a text without its end"};
        words.push_back(word);
    }
    return words;
}

// Reads the digits as 64 bits without a sign and applies the minus afterwards. The whole word must
// be digits: "12x", "0x" and "-" alone are mistakes, and a minus does not go together with 0x.
template <class T> T Number(const std::string &word)
{
    bool hex = word.starts_with("0x"), negative = word.starts_with("-");
    const char *begin = word.data() + (hex ? 2 : negative ? 1 : 0), *end = word.data() + word.size();
    uint64_t value = 0;
    auto [stop, error] = std::from_chars(begin, end, value, hex ? 16 : 10);
    if (error != std::errc() || stop != end || begin == end)
        throw Mistake{"\"" + word + "\" is no number"};
    value = negative ? 0 - value : value;
    T result = static_cast<T>(value);
    // The narrowed result must widen back to the same 64 bits, with or without its sign. For
    // uint8_t, 300 becomes 44 and is refused; for int64_t, -5 is 2^64 - 5 before the cast and
    // passes.
    if (static_cast<uint64_t>(result) != value && static_cast<uint64_t>(static_cast<int64_t>(result)) != value)
        throw Mistake{word + " is too large"};
    return result;
}

// Fills only the type and the size; the caller adds the name and the default. "u32" gives type 11
// with 4 bytes, "text:251" gives 7 with 251, and "26:16" gives 26 with 16.
CMF_DB_FIELDDEF TypeOf(const std::string &word)
{
    CMF_DB_FIELDDEF field{};
    for (const TypeName &known : NUMBERS)
        if (word == known.name) {
            field.uiType = known.type;
            field.uiSize = known.size;
            return field;
        }
    size_t colon = word.find(':');
    if (colon == std::string::npos)
        throw Mistake{"unknown type " + word};
    std::string type = word.substr(0, colon);
    field.uiType = type == "text" ? TEXT : type == "block" ? BLOCK : Number<uint8_t>(type);
    field.uiSize = Number<uint16_t>(word.substr(colon + 1));
    return field;
}

// Null means that the value is written and read as text or bytes instead.
const TypeName *NumberType(uint32_t type, uint32_t size)
{
    for (const TypeName &known : NUMBERS)
        if (known.type == type && known.size == size)
            return &known;
    return nullptr;
}

// Writes the value into `length` bytes that are zero.
void SetValue(uint32_t type, uint32_t size, const std::string &word, uint8_t *out)
{
    if (NumberType(type, size)) {
        bool isSigned = type == 12 || type == 13 || type == 14 || type == 19;
        uint64_t value = isSigned ? static_cast<uint64_t>(Number<int64_t>(word)) : Number<uint64_t>(word);
        // What lies above the field's own bytes must be zero, or all ones for a negative number.
        // 300 in a u8 leaves 300 >> 8 = 1 and is refused; -3 in an s8 leaves only ones and passes.
        // With 8 bytes nothing lies above, and a shift by 64 would be undefined.
        uint64_t beyond = size == 8 ? 0 : value >> (8 * size);
        if (beyond && !(isSigned && beyond == ~uint64_t{0} >> (8 * size)))
            throw Mistake{word + " is too large"};
        // Takes the first bytes of the 64-bit value, which are its low ones only on a
        // little-endian machine. ValueText relies on the same order.
        memcpy(out, &value, size);
    } else if (type == TEXT || type == 18 || type == 26) {
        // A text may fill the field to its last byte and then has no zero at its end; ValueText
        // therefore stops at the field's length too. A shorter one relies on the zeros that are
        // there already.
        if (word.size() > size)
            throw Mistake{"\"" + word + "\" is too long"};
        memcpy(out, word.data(), word.size());
    } else {
        // Two digits make one byte, so an odd count is refused. Fewer bytes than the field has are
        // allowed, and the rest stays zero.
        if (word.size() > 2 * size_t{size} || word.size() % 2)
            throw Mistake{"wrong number of bytes"};
        for (size_t i = 0; i < word.size() / 2; ++i)
            out[i] = Number<uint8_t>("0x" + word.substr(2 * i, 2));
    }
}

// The way back from SetValue. It needs only the field's type, lengths and order, so WriteBytes can
// call it with a field made up on the spot.
std::string ValueText(const Field &field, const uint8_t *value)
{
    if (const TypeName *number = NumberType(field.ucType, field.usDefLen)) {
        uint64_t bits = 0;
        memcpy(&bits, value, number->size);
        // Moving the value to the top and back again spreads its sign. An s16 holding 0xfffe has
        // 48 unused bits: shifted left by 48 its sign is the highest bit, and the signed shift
        // back gives -2.
        unsigned unused = 64 - 8 * number->size;
        return field.order == Order::Signed ? std::to_string(static_cast<int64_t>(bits << unused) >> unused)
                                            : std::to_string(bits);
    }
    std::string text;
    if (field.order == Order::Text) {
        // Quotes and backslashes get a backslash in front, which Words takes off again. The
        // surrounding quotes keep blanks, '#' and an empty text in one word.
        for (size_t i = 0; i < field.usDefLen && value[i]; ++i)
            text += (value[i] == '"' || value[i] == '\\' ? "\\" : "") + std::string(1, static_cast<char>(value[i]));
        return '"' + text + '"';
    }
    char byte[3];
    for (size_t i = 0; i < field.usStoredLen; ++i) {
        snprintf(byte, sizeof byte, "%02x", value[i]);
        text += byte;
    }
    return text;
}

// ---- Reading ----------------------------------------------------------------------------

// What a statement says, until the table that it belongs to is complete.
class TextReader
{
public:
    explicit TextReader(Content &content) : m_content(content) {}
    // Needs at least one word, which ReadText ensures by passing over empty lines.
    void Statement(const std::vector<std::string> &words)
    {
        const std::string &verb = words[0];
        // The number includes the verb itself. A record is not checked here, because its count
        // depends on the table and AddRecord compares it.
        auto need = [&](size_t number) {
            if (words.size() < number)
                throw Mistake{"too few words"};
        };
        if (verb == "description") {
            need(2);
            // New bytes are zero, and a length above MAX_DESCRIPTION is cut down without a
            // mistake. The statement has to come before each "describe" that needs the room, since
            // Describe checks against the length reached so far.
            m_content.description.resize(std::min<size_t>(Number<uint32_t>(words[1]), MAX_DESCRIPTION));
        } else if (verb == "describe" || verb == "fixed") {
            need(4);
            Describe(verb == "fixed", words);
        } else if (verb == "table") {
            need(3);
            Begin(words);
        } else if (verb == "field") {
            need(3);
            AddField(words);
        } else if (verb == "index") {
            need(3);
            AddIndex(words);
        } else if (verb == "record") {
            AddRecord(words);
        } else {
            throw Mistake{"unknown statement " + verb};
        }
    }
    // Makes the table under way, if it is not made yet.
    void Complete()
    {
        // CopyName refuses empty names, so an empty one surely means that nothing is under way.
        // That makes further calls harmless: each record calls this, and only the first one after
        // a "table" does any work.
        if (!m_def.acName[0])
            return;
        m_def.pstFields = m_fields.data();
        m_def.uiFieldNum = static_cast<uint32_t>(m_fields.size());
        m_def.pstIndices = m_indexes.data();
        m_def.uiIndexNum = static_cast<uint32_t>(m_indexes.size());
        std::shared_ptr<const Layout> made;
        // A wrong definition shows up only here, so the message carries the line of the statement
        // that ended the table, not that of the faulty field or index.
        if (Layout::Make(m_def, made))
            throw Mistake{"the table's definition is wrong"};
        // Make gives a constant layout and knows nothing of `temporary`, so the flag is set on a
        // copy.
        auto layout = std::make_shared<Layout>(*made);
        layout->temporary = m_temporary;
        Table &table = m_content.tables[m_id];
        table.id = m_id;
        table.layout = std::move(layout);
        // Fields and indexes named after this point no longer reach the table; they have to stand
        // before its first record. m_id stays, as the records that follow look their table up by
        // it.
        m_def = {};
    }

private:
    void Describe(bool fixed, const std::vector<std::string> &words)
    {
        std::span<uint8_t> area = fixed ? std::span<uint8_t>(m_content.fixedDescription) : m_content.description;
        auto at = Number<uint32_t>(words[1]);
        CMF_DB_FIELDDEF type = TypeOf(words[2]);
        // Compares with the room left instead of adding, so that a large place cannot wrap around.
        // In a description of 256 bytes, a u32 fits at 252, where 4 bytes are left, but not at
        // 253.
        if (at > area.size() || type.uiSize > area.size() - at)
            throw Mistake{"beyond the description's end"};
        SetValue(type.uiType, type.uiSize, words[3], &area[at]);
    }
    void Begin(const std::vector<std::string> &words)
    {
        // Has to come first: it still uses the number, the fields and the indexes of the table
        // before, which the next lines overwrite. It also clears m_def, so that no old `max` is
        // carried over.
        Complete();
        m_id = Number<uint16_t>(words[1]);
        m_fields.clear();
        m_indexes.clear();
        m_temporary = false;
        CopyName(words[2], m_def.acName);
        if (m_content.tables.contains(m_id))
            throw Mistake{"there is such a table already"};
        for (size_t i = 3; i < words.size(); ++i) {
            if (words[i] == "temporary")
                m_temporary = true;
            else if (words[i].starts_with("max="))
                m_def.uiMaxRec = Number<uint32_t>(words[i].substr(4));
            else
                throw Mistake{"unknown word " + words[i]};
        }
    }
    void AddField(const std::vector<std::string> &words)
    {
        CMF_DB_FIELDDEF field = TypeOf(words[2]);
        CopyName(words[1], field.acName);
        if (words.size() > 3 && words[3].starts_with("default="))
            field.uiDefault = Number<uint32_t>(words[3].substr(8));
        m_fields.push_back(field);
    }
    void AddIndex(const std::vector<std::string> &words)
    {
        CMF_DB_INDEXDEF index{};
        CopyName(words[1], index.acName);
        index.uiType = USUAL_INDEX;
        for (size_t i = 2; i < words.size(); ++i) {
            if (words[i].starts_with("type=")) {
                index.uiType = Number<uint8_t>(words[i].substr(5));
                continue;
            }
            // Only the first "unique" ahead of the fields is the keyword. In "index i unique
            // unique" the second one names a field.
            if (words[i] == "unique" && !index.ucKeyNum && !index.ucUnique) {
                index.ucUnique = 1;
                continue;
            }
            auto named = [&](const CMF_DB_FIELDDEF &field) { return NameOf(field.acName) == words[i]; };
            auto at = std::find_if(m_fields.begin(), m_fields.end(), named);
            if (at == m_fields.end() || index.ucKeyNum == sizeof index.aucField)
                throw Mistake{"unknown field " + words[i]};
            // Keeps the field's position in m_fields, so a field must be declared before an index
            // names it.
            index.aucField[index.ucKeyNum++] = static_cast<uint8_t>(at - m_fields.begin());
        }
        m_indexes.push_back(index);
    }
    void AddRecord(const std::vector<std::string> &words)
    {
        Complete();
        auto at = m_content.tables.find(m_id);
        if (at == m_content.tables.end())
            throw Mistake{"a record without a table"};
        const Layout &layout = *at->second.layout;
        if (words.size() != layout.fields.size() + 1)
            throw Mistake{"the table has " + std::to_string(layout.fields.size()) + " fields"};
        // Starts as zeros because SetValue does not write the bytes that a short text or block
        // leaves over.
        std::vector<uint8_t> record(layout.length);
        for (const Field &field : layout.fields)
            SetValue(field.ucType, field.usDefLen, words[field.usFieldId + 1u], &record[field.offset]);
        // Inserts through a view that has nothing but its table, which writes straight into the
        // content being read.
        View view;
        view.table = &at->second;
        if (view.Insert(record))
            throw Mistake{"there is such a record already"};
    }
    static void CopyName(const std::string &name, char (&out)[16])
    {
        // The sixteenth character is kept for the zero at the end, which the copy below includes.
        if (name.empty() || name.size() >= sizeof out)
            throw Mistake{"\"" + name + "\": names have 1 to 15 characters"};
        memcpy(out, name.c_str(), name.size() + 1);
    }

    Content &m_content;
    uint16_t m_id = 0;
    bool m_temporary = false;
    CMF_DB_TBLDEF m_def{}; // no name: no table under way
    std::vector<CMF_DB_FIELDDEF> m_fields;
    std::vector<CMF_DB_INDEXDEF> m_indexes;
};

// ---- Writing ----------------------------------------------------------------------------

void WriteBytes(std::ostream &text, const char *verb, std::span<const uint8_t> bytes)
{
    constexpr size_t PIECE = 32;
    // Pieces of zeros are left out, because the description is made of zeros before it is
    // described. Of 40 bytes with only the last one set, a single line remains: "describe 32
    // block:8 ..." with its 16 digits.
    for (size_t at = 0; at < bytes.size(); at += PIECE) {
        std::span<const uint8_t> piece = bytes.subspan(at, std::min(PIECE, bytes.size() - at));
        if (std::all_of(piece.begin(), piece.end(), [](uint8_t byte) { return byte == 0; }))
            continue;
        Field block{};
        block.ucType = BLOCK;
        block.usStoredLen = static_cast<uint16_t>(piece.size());
        block.order = Order::Bytes;
        text << verb << ' ' << at << " block:" << piece.size() << ' ' << ValueText(block, piece.data()) << '\n';
    }
}

// The way back from TypeOf: type 11 with 4 bytes becomes "u32", but with 8 bytes "11:8".
std::string TypeText(const Field &field)
{
    if (const TypeName *number = NumberType(field.ucType, field.usDefLen))
        return number->name;
    std::string type = field.ucType == TEXT ? "text" : field.ucType == BLOCK ? "block" : std::to_string(field.ucType);
    return type + ':' + std::to_string(field.usDefLen);
}

void WriteTable(std::ostream &text, const Table &table)
{
    const Layout &layout = *table.layout;
    text << "\ntable " << table.id << ' ' << layout.name;
    if (layout.maxRecords)
        text << " max=" << layout.maxRecords;
    text << (layout.temporary ? " temporary\n" : "\n");
    for (const Field &field : layout.fields) {
        text << "field " << NameOf(field.acName) << ' ' << TypeText(field);
        if (field.uiDefault)
            text << " default=" << field.uiDefault;
        text << '\n';
    }
    for (const CMF_DB_INDEX &index : layout.indexes) {
        text << "index " << NameOf(index.acName);
        if (index.ucType != USUAL_INDEX)
            text << " type=" << unsigned{index.ucType};
        // Must stand before the field names; AddIndex would take it for a field after them.
        text << (index.ucUnique ? " unique" : "");
        for (unsigned i = 0; i < index.usFieldNum; ++i)
            text << ' ' << NameOf(layout.fields[index.ausField[i]].acName);
        text << '\n';
    }
    for (Tree<Row>::Cursor at(table.rows.byKey); at.Get(); at.Next()) {
        text << "record";
        // Writes the values in the order of layout.fields, while AddRecord picks its words by
        // usFieldId. The two agree as long as the fields are kept in the order of their ids.
        for (const Field &field : layout.fields)
            text << ' ' << ValueText(field, at.Get()->Data() + field.offset);
        text << '\n';
    }
}

} // namespace

// Stops at the first mistake and leaves in `content` what was read before it, so a caller should
// drop the content on false. Only a Mistake is caught; other exceptions, such as one for lack of
// memory, go on to the caller.
bool ReadText(std::istream &text, Content &content, std::string &error)
{
    TextReader reader(content);
    std::string line;
    size_t number = 0;
    try {
        while (std::getline(text, line)) {
            ++number;
            std::vector<std::string> words = Words(line);
            if (!words.empty())
                reader.Statement(words);
        }
        // The last table has no following "table" to complete it, and without records nothing else
        // would. A mistake found here is reported with the number of the last line.
        reader.Complete();
        return true;
    } catch (const Mistake &mistake) {
        error = "line " + std::to_string(number) + ": " + mistake.what;
        return false;
    }
}

void WriteText(const Content &content, std::ostream &text, const std::string &wanted)
{
    if (wanted.empty()) {
        text << "description " << content.description.size() << '\n';
        WriteBytes(text, "describe", content.description);
        WriteBytes(text, "fixed", content.fixedDescription);
    }
    // A table is picked by its name or its decimal number. If one table's name is another's
    // number, both are written.
    for (const auto &[id, table] : content.tables)
        if (wanted.empty() || wanted == table.layout->name || wanted == std::to_string(id))
            WriteTable(text, table);
}

} // namespace database

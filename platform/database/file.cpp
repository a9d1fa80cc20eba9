/*
 * Writes the content of a database to one file and reads it back, also out of an archive. The file
 * is a head with the total length, a body and a CRC of the body; in the body a table's definition
 * precedes its records, because the layout tells how long a record is. LoadFile gets the bytes
 * through ReadDatabase, and ParseFile checks the frame before a Reader takes the body apart.
 * WriteFile works out the length first, as the head leaves before the body, and sends everything
 * through a Writer. Temporary tables are left out.
 */
#include "platform/database/file.h"

#include <unordered_set>
#include <zlib.h>

#include "platform/database/database.h"
#include "platform/system/internal.h"

namespace database
{
namespace
{

constexpr char MAGIC[8] = {'C', 'F', 'G', 'D', 'B', 0, 0, 1};
// Stored in the machine's own order. A reader with the other order sees 0x04030201 and refuses the
// file, so numbers are never swapped.
constexpr uint32_t BYTE_ORDER_MARK = 0x01020304;

// The structures of the file are packed because they are copied to and from it as raw bytes.
// Changing a member changes the format; this one has 8 + 8 + 32 = 48 bytes.
struct __attribute__((packed)) Head {
    char magic[8];
    uint32_t order, length;
    uint8_t integrity[32];
};
static_assert(sizeof(Head) == FILE_HEAD);

struct __attribute__((packed)) TableHead {
    uint16_t id;
    char name[16];
    uint32_t maxRecords;
    uint16_t fields, indexes;
};
struct __attribute__((packed)) FileField {
    char name[16];
    uint32_t byDefault, type, size;
};
struct __attribute__((packed)) FileIndex {
    char name[16];
    uint32_t type;
    uint8_t unique, fields, field[20];
};

// ---- Reading ----------------------------------------------------------------------------

// Takes pieces off the front of the file. What would go past its end makes it fail, and
// from then on everything it gives is empty.
class Reader
{
public:
    explicit Reader(std::span<const uint8_t> bytes) : m_left(bytes) {}
    std::span<const uint8_t> Take(size_t length)
    {
        // Compares with what is left and adds nothing up, so a huge length out of a damaged file
        // cannot overflow.
        if (length > m_left.size())
            m_failed = true;
        if (m_failed)
            return {};
        std::span<const uint8_t> piece = m_left.first(length);
        m_left = m_left.subspan(length);
        return piece;
    }
    template <class T> T Get()
    {
        T value{};
        std::span<const uint8_t> piece = Take(sizeof value);
        if (!piece.empty())
            memcpy(&value, piece.data(), sizeof value);
        return value;
    }
    size_t Left() const { return m_failed ? 0 : m_left.size(); }
    bool Failed() const { return m_failed; }

private:
    std::span<const uint8_t> m_left;
    bool m_failed = false;
};

// The part between head and CRC, when the file is whole.
uint32_t CheckFrame(std::span<const uint8_t> file, std::span<const uint8_t> &body)
{
    Head head;
    // Must come first: the copy of the head and the subtraction for the body rely on that size.
    if (file.size() < FILE_HEAD + FILE_TAIL)
        return PLT_DB_DAMAGED;
    memcpy(&head, file.data(), sizeof head);
    if (memcmp(head.magic, MAGIC, sizeof MAGIC) || head.order != BYTE_ORDER_MARK || head.length != file.size())
        return PLT_DB_DAMAGED;
    uint32_t stored;
    body = file.subspan(FILE_HEAD, file.size() - FILE_HEAD - FILE_TAIL);
    memcpy(&stored, body.data() + body.size(), sizeof stored);
    return crc32_z(0, body.data(), body.size()) == stored ? 0 : PLT_DB_DAMAGED;
}

uint32_t ReadDescriptions(Reader &reader, Content &content)
{
    uint32_t length = reader.Get<uint32_t>();
    if (length > MAX_DESCRIPTION)
        return PLT_DB_DAMAGED;
    std::span<const uint8_t> description = reader.Take(length);
    std::span<const uint8_t> fixed = reader.Take(reader.Get<uint32_t>());
    // The size has to match before the copy below, which writes into an array of that size.
    if (reader.Failed() || fixed.size() != FIXED_DESCRIPTION)
        return PLT_DB_DAMAGED;
    content.description.assign(description.begin(), description.end());
    std::copy(fixed.begin(), fixed.end(), content.fixedDescription.begin());
    return 0;
}

uint32_t ReadDefinition(Reader &reader, uint16_t &id, std::shared_ptr<const Layout> &layout)
{
    TableHead head = reader.Get<TableHead>();
    if (reader.Failed() || head.fields > Layout::MAX_FIELDS || head.indexes > Layout::MAX_INDEXES)
        return PLT_DB_DAMAGED;
    std::vector<CMF_DB_FIELDDEF> fields(head.fields);
    std::vector<CMF_DB_INDEXDEF> indexes(head.indexes);
    for (CMF_DB_FIELDDEF &field : fields) {
        FileField from = reader.Get<FileField>();
        memcpy(field.acName, from.name, sizeof field.acName);
        field.uiDefault = from.byDefault;
        field.uiType = from.type;
        field.uiSize = from.size;
    }
    for (CMF_DB_INDEXDEF &index : indexes) {
        FileIndex from = reader.Get<FileIndex>();
        memcpy(index.acName, from.name, sizeof index.acName);
        index.uiType = from.type;
        index.ucUnique = from.unique;
        index.ucKeyNum = from.fields;
        memcpy(index.aucField, from.field, sizeof index.aucField);
    }
    CMF_DB_TBLDEF def{};
    memcpy(def.acName, head.name, sizeof def.acName);
    def.uiMaxRec = head.maxRecords;
    def.uiFieldNum = head.fields;
    def.uiIndexNum = head.indexes;
    def.pstFields = fields.data();
    def.pstIndices = indexes.data();
    id = head.id;
    // def points into the local vectors, which end with this function. After a failed read the
    // definition may be partly zeros and is not given to Make; one that Make refuses counts as
    // damage too.
    bool good = !reader.Failed() && Layout::Make(def, layout) == 0;
    return good ? 0 : PLT_DB_DAMAGED;
}

uint32_t ReadRecords(Reader &reader, Table &table)
{
    uint32_t count = reader.Get<uint32_t>(), length = table.layout->length;
    bool tooMany = table.layout->maxRecords && count > table.layout->maxRecords;
    // Dividing avoids the overflow that count * length could have: with 1,000 bytes left and
    // records of 300, at most 3 are accepted. It relies on a layout's length not being 0. A
    // maxRecords of 0 means no limit.
    if (reader.Failed() || tooMany || count > reader.Left() / length)
        return PLT_DB_DAMAGED;
    View view;
    view.table = &table;
    for (uint32_t i = 0; i < count; ++i)
        if (view.Insert(reader.Take(length)))
            return PLT_DB_DAMAGED;
    return 0;
}

// ---- Writing ----------------------------------------------------------------------------

// Collects the file's bytes and hands them on in large pieces, so that the disk works while
// the next ones are put together.
class Writer
{
public:
    explicit Writer(const std::string &path) : m_file(path) { m_piece.reserve(PIECE); }
    void Put(const void *data, size_t length)
    {
        auto *bytes = static_cast<const uint8_t *>(data);
        // Flushes ahead of data that would not fit. A single item larger than PIECE goes into the
        // emptied buffer, which then grows for it.
        if (m_piece.size() + length > PIECE)
            Flush();
        m_piece.insert(m_piece.end(), bytes, bytes + length);
    }
    template <class T> void Put(const T &value) { Put(&value, sizeof value); }
    // Goes past the buffer, so the head is left out of the CRC. It must be written before anything
    // is Put, or a flushed piece could land in front of it.
    void PutHead(const Head &head) { m_file.Write(&head, sizeof head); }
    // The last flush completes the CRC, which is then written directly so that it does not count
    // itself. Commit's result stands for all the writes before it.
    uint32_t Finish()
    {
        Flush();
        auto crc = static_cast<uint32_t>(m_crc);
        m_file.Write(&crc, sizeof crc);
        return m_file.Commit(true);
    }

private:
    static constexpr size_t PIECE = 512 << 10;
    void Flush()
    {
        // Carries the CRC on from piece to piece; the result is that of the whole body, wherever
        // it was divided.
        m_crc = crc32_z(m_crc, m_piece.data(), m_piece.size());
        m_file.Write(m_piece.data(), m_piece.size());
        m_piece.clear();
    }
    plt::Replacement m_file; // remembers the first failure
    std::vector<uint8_t> m_piece;
    uLong m_crc = 0;
};

void FillName(char (&field)[16], std::string_view name)
{
    memset(field, 0, sizeof field);
    name.copy(field, sizeof field);
}

// Writes the parts in the order in which ReadDefinition takes them; the two must change together.
void PutDefinition(Writer &writer, const Table &table)
{
    const Layout &layout = *table.layout;
    TableHead head{};
    head.id = table.id;
    FillName(head.name, layout.name);
    head.maxRecords = layout.maxRecords;
    head.fields = static_cast<uint16_t>(layout.fields.size());
    head.indexes = static_cast<uint16_t>(layout.indexes.size());
    writer.Put(head);
    for (const Field &field : layout.fields) {
        FileField to{};
        FillName(to.name, NameOf(field.acName));
        to.byDefault = field.uiDefault;
        to.type = field.ucType;
        to.size = field.usDefLen;
        writer.Put(to);
    }
    for (const CMF_DB_INDEX &index : layout.indexes) {
        FileIndex to{};
        FillName(to.name, NameOf(index.acName));
        to.type = index.ucType;
        to.unique = index.ucUnique;
        to.fields = static_cast<uint8_t>(index.usFieldNum);
        std::copy_n(index.ausField, index.usFieldNum, to.field);
        writer.Put(to);
    }
}

// Must agree to the byte with what WriteFile puts, since CheckFrame compares it with the file's
// size. The 4s are the numbers in front of the descriptions, the tables and a table's records. A
// table of 2 fields, 1 index and 10 records of 12 bytes adds 26 + 2 * 28 + 42 + 4 + 120 = 248.
uint64_t LengthOf(const Content &content, uint32_t &tables)
{
    uint64_t length = FILE_HEAD + 4 + content.description.size() + 4 + FIXED_DESCRIPTION + 4 + FILE_TAIL;
    tables = 0;
    for (const auto &[id, table] : content.tables) {
        if (table.layout->temporary)
            continue;
        ++tables;
        length += sizeof(TableHead) + table.layout->fields.size() * sizeof(FileField) +
                  table.layout->indexes.size() * sizeof(FileIndex) + 4 +
                  static_cast<uint64_t>(table.rows.byKey.Size()) * table.layout->length;
    }
    return length;
}

} // namespace

// Expects an empty content and fills it as it goes, so after a failure it may hold part of the
// tables and has to be thrown away.
uint32_t ParseFile(std::span<const uint8_t> file, Content &content)
{
    std::span<const uint8_t> body;
    if (uint32_t ret = CheckFrame(file, body))
        return ret;
    Reader reader(body);
    if (uint32_t ret = ReadDescriptions(reader, content))
        return ret;
    uint32_t tables = reader.Get<uint32_t>();
    std::unordered_set<std::string> names;
    for (uint32_t i = 0; i < tables && !reader.Failed(); ++i) {
        uint16_t id;
        std::shared_ptr<const Layout> layout;
        if (uint32_t ret = ReadDefinition(reader, id, layout))
            return ret;
        // Asked before content.tables[id] below, which would otherwise return the earlier table of
        // that id.
        if (content.tables.contains(id) || !names.insert(layout->name).second)
            return PLT_DB_DAMAGED;
        Table &table = content.tables[id];
        table.id = id;
        table.layout = std::move(layout);
        if (uint32_t ret = ReadRecords(reader, table))
            return ret;
    }
    // Bytes left over after the last table are damage too, even with a matching CRC.
    return reader.Failed() || reader.Left() ? PLT_DB_DAMAGED : 0;
}

uint32_t ParseDescription(std::span<const uint8_t> file, std::vector<uint8_t> &description)
{
    std::span<const uint8_t> body;
    Content content;
    if (uint32_t ret = CheckFrame(file, body))
        return ret;
    Reader reader(body);
    // Stops before the tables, though CheckFrame has gone over the whole body. When the
    // descriptions are bad, content is still empty and so the caller's vector is emptied.
    uint32_t ret = ReadDescriptions(reader, content);
    description = std::move(content.description);
    return ret;
}

uint32_t WriteFile(const Content &content, const std::string &realPath)
{
    uint32_t tables;
    uint64_t length = LengthOf(content, tables);
    // The head has 32 bits for the length. Refusing here, before the Writer exists, leaves the
    // file at that path alone.
    if (length > UINT32_MAX)
        return PLT_DB_TABLE_FULL;
    Head head{{}, BYTE_ORDER_MARK, static_cast<uint32_t>(length), {}};
    memcpy(head.magic, MAGIC, sizeof MAGIC);
    Writer writer(realPath);
    writer.PutHead(head);
    writer.Put(static_cast<uint32_t>(content.description.size()));
    writer.Put(content.description.data(), content.description.size());
    writer.Put(static_cast<uint32_t>(FIXED_DESCRIPTION));
    writer.Put(content.fixedDescription.data(), FIXED_DESCRIPTION);
    writer.Put(tables);
    for (const auto &[id, table] : content.tables) {
        // Skips the same tables as LengthOf, or the length and the number of tables in the file
        // would be wrong.
        if (table.layout->temporary)
            continue;
        PutDefinition(writer, table);
        writer.Put(static_cast<uint32_t>(table.rows.byKey.Size()));
        for (Tree<Row>::Cursor at(table.rows.byKey); at.Get(); at.Next())
            writer.Put(at.Get()->Data(), table.layout->length);
    }
    return writer.Finish();
}

// ---- Plain files and archives -----------------------------------------------------------

namespace
{

// A temporary folder with an archive's content; it goes away with this.
class Unpacked
{
public:
    explicit Unpacked(const std::string &archive)
    {
        m_ret = CMF_GetUnZipTmpDir(m_folder, sizeof m_folder);
        if (!m_ret)
            m_ret = KEL_Unzip(archive.c_str(), m_folder, 0);
    }
    // Runs after a failed unzip as well, which may leave files behind. An empty name means that
    // there is no folder to delete.
    ~Unpacked()
    {
        if (m_folder[0])
            CMF_DeleteDir(m_folder);
    }
    Unpacked(const Unpacked &) = delete;
    Unpacked &operator=(const Unpacked &) = delete;
    uint32_t Result() const { return m_ret; }
    std::string Member(const char *name) const
    {
        std::string folder = m_folder;
        return folder + (folder.ends_with('/') ? "" : "/") + name;
    }

private:
    char m_folder[256] = "";
    uint32_t m_ret;
};

// Calls read(bytes) for the plain database file at that path, or for the one that an archive
// holds; an archive may hold such an archive once more.
template <class Read> uint32_t ReadDatabase(const std::string &path, unsigned archives, Read read)
{
    if (archives && CMF_IsZipFile(path.c_str())) {
        Unpacked unpacked(path);
        // unpacked must live until the inner call has read the file, since its end deletes the
        // folder. archives counts down: from 2, an archive in an archive is opened, and a third
        // one is read as a plain file, which fails the check of MAGIC.
        return unpacked.Result() ? unpacked.Result() : ReadDatabase(unpacked.Member("config.dat"), archives - 1, read);
    }
    std::string bytes;
    if (!plt::ReadAll(plt::RealPath(path.c_str()), bytes))
        return plt::CodeOf(errno);
    // bytes ends with this function, so read must copy what it wants to keep.
    return read(std::span(reinterpret_cast<const uint8_t *>(bytes.data()), bytes.size()));
}

constexpr unsigned NESTED_ARCHIVES = 2;

} // namespace

uint32_t LoadFile(const char *path, bool archives, Content &content)
{
    return ReadDatabase(path, archives ? NESTED_ARCHIVES : 0,
                        [&](std::span<const uint8_t> bytes) { return ParseFile(bytes, content); });
}

uint32_t LoadDescription(const char *path, std::vector<uint8_t> &description)
{
    return ReadDatabase(path, NESTED_ARCHIVES,
                        [&](std::span<const uint8_t> bytes) { return ParseDescription(bytes, description); });
}

} // namespace database

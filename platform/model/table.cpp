/*
 * Reads, changes and creates tables through the database's C interface, where a Table says which
 * one is meant and a code of 0 is success. Single calls insert, delete, count or fetch the first
 * match. For a walk, Records measures the record, opens a select, and then hands out records from
 * a buffer that it refills until the select has no more. A TableDefinition first gathers fields
 * and indexes, and only Make passes them on to create the table.
 */
#include "platform/model/table.h"

#include <algorithm>
#include <string>

namespace model
{
namespace
{

// Cuts a name that is too long and closes it with a zero in any case: an array of 8 takes seven
// letters.
template <size_t N> void CopyName(char (&to)[N], std::string_view name)
{
    size_t length = std::min(name.size(), N - 1);
    memcpy(to, name.data(), length);
    to[length] = '\0';
}

} // namespace

// 0 stands for failure, which the callers turn into PLT_DB_NO_TABLE.
uint32_t RecordLength(const Table &table)
{
    CMF_DB_TBLINFO info{};
    // Not of the candidate, which has the same form but would count its changes.
    return CMF_TPC_GetTblInfo(NONE, table.db, table.id, &info) ? 0 : info.uiRecLen;
}

uint32_t FirstRecord(const Table &table, const CMF_DB_CONDS *conds, std::vector<uint8_t> &record)
{
    uint32_t length = RecordLength(table);
    if (!length)
        return PLT_DB_NO_TABLE;
    // The vector gets its new size before the search, so only the returned code tells whether it
    // holds a record.
    record.resize(length);
    CMF_DB_RECBUF buffer{static_cast<uint16_t>(length), 1, length, length, record.data()};
    return CMF_TPC_SelectFirstRec(table.cdb, table.db, table.id, conds, &ALL_FIELDS, &buffer);
}

uint32_t InsertRecord(const Table &table, std::span<const uint8_t> record)
{
    return PLT_StoreInsert(table.cdb, table.db, table.id, record.data(), static_cast<uint32_t>(record.size()));
}

// The conditions must select the record whose key the new one has, or the second insertion meets
// it again. The lock spans all the calls, as the record is absent between deletion and insertion.
uint32_t InsertOrReplace(const Table &table, std::span<const uint8_t> record, const CMF_DB_CONDS *key)
{
    StoreLock lock;
    uint32_t code = InsertRecord(table, record);
    if (code != PLT_ERR_EXISTS)
        return code;
    if ((code = DeleteRecords(table, key)))
        return code;
    return InsertRecord(table, record);
}

uint32_t DeleteRecords(const Table &table, const CMF_DB_CONDS *conds, uint32_t *count)
{
    uint32_t deleted = 0;
    uint32_t code = CMF_TPC_DeleteRec(table.cdb, table.db, table.id, conds, &deleted);
    if (count)
        *count = deleted;
    return code;
}

uint32_t CountRecords(const Table &table, const CMF_DB_CONDS *conds, uint32_t &count)
{
    count = 0;
    return CMF_TPC_CountMatchingRecs(table.cdb, table.db, table.id, conds, &count);
}

Records::Records(const Table &table, const CMF_DB_CONDS *conds) : m_table(table)
{
    // Without a length no select is opened, and the code that is set here makes Fetch return
    // before it divides by the length.
    m_length = RecordLength(table);
    m_code =
        m_length ? CMF_TPC_BeginSelect(table.cdb, table.db, table.id, conds, &ALL_FIELDS, &m_select) : PLT_DB_NO_TABLE;
}

Records::~Records()
{
    // Still open only if the walk was left early; Fetch closes the select at the end.
    if (m_select != NONE)
        CMF_TPC_EndSelect(m_table.cdb, m_select);
}

// The span points into the buffer, so it holds only until a later call fetches again. An empty one
// means the end or a failure; m_code tells which.
std::span<const uint8_t> Records::Next()
{
    if (!m_left)
        Fetch();
    if (!m_left)
        return {};
    std::span<const uint8_t> record(m_at, m_length);
    m_at += m_length;
    --m_left;
    return record;
}

// Most walks are short; a long one reads larger pieces from the second on.
void Records::Fetch()
{
    constexpr uint32_t FIRST = 2048, NEXT = 65536;
    if (m_code || m_select == NONE)
        return;
    // Whole records, at least one: with 100 bytes each, the first piece has 20 of them (2000
    // bytes), later ones 655 (65500 bytes). A record of 3000 bytes gets a first piece of just its
    // size.
    uint32_t wanted = std::max((m_buffer ? NEXT : FIRST) / m_length, 1u) * m_length;
    if (m_room < wanted) {
        m_buffer = std::make_unique_for_overwrite<uint8_t[]>(wanted);
        m_room = wanted;
    }
    // The number of records has 16 bits: 65536 records of one byte would become 0 without the
    // limit.
    CMF_DB_RECBUF buffer{static_cast<uint16_t>(m_length), static_cast<uint16_t>(std::min(m_room / m_length, 0xFFFFu)),
                         m_room, m_length, m_buffer.get()};
    uint32_t code = CMF_TPC_FetchSelectRec(m_table.cdb, m_select, &buffer);
    if (code == PLT_OK && buffer.usRecNum) {
        m_left = buffer.usRecNum;
        m_at = m_buffer.get();
        return;
    }
    // Finding no more is the normal end and no error. Setting m_select to NONE keeps later calls
    // from fetching and the destructor from closing it twice.
    m_code = code == PLT_ERR_NOT_FOUND ? PLT_OK : code;
    CMF_TPC_EndSelect(m_table.cdb, m_select);
    m_select = NONE;
}

TableDefinition::TableDefinition(std::string_view name)
{
    CopyName(m_table.acName, name);
}

TableDefinition &TableDefinition::Field(std::string_view name, uint32_t type, uint32_t size, uint32_t initial)
{
    CMF_DB_FIELDDEF &field = m_fields.emplace_back();
    CopyName(field.acName, name);
    field.uiType = type;
    field.uiSize = size;
    field.uiDefault = initial;
    return *this;
}

// A table without key fields gets no unique index.
TableDefinition &TableDefinition::Key(std::span<const uint8_t> fields)
{
    if (!fields.empty())
        Index(fields, true);
    return *this;
}

TableDefinition &TableDefinition::FoundBy(std::initializer_list<uint8_t> fields)
{
    Index({fields.begin(), fields.size()}, false);
    return *this;
}

void TableDefinition::Index(std::span<const uint8_t> fields, bool unique)
{
    CMF_DB_INDEXDEF &index = m_indexes.emplace_back();
    // The new index is counted already, so the names differ: after a key the next one is "by2".
    CopyName(index.acName, unique ? "key" : "by" + std::to_string(m_indexes.size()));
    index.ucUnique = unique;
    index.ucKeyNum = static_cast<uint8_t>(std::min(fields.size(), sizeof index.aucField));
    std::copy_n(fields.begin(), index.ucKeyNum, index.aucField);
}

// The pointers lead into the vectors, which may move when they grow. So they are set anew at each
// call, and the result holds only until another field or index is added.
const CMF_DB_TBLDEF *TableDefinition::Definition()
{
    m_table.uiFieldNum = static_cast<uint32_t>(m_fields.size());
    m_table.pstFields = m_fields.data();
    m_table.uiIndexNum = static_cast<uint32_t>(m_indexes.size());
    m_table.pstIndices = m_indexes.data();
    return &m_table;
}

uint32_t TableDefinition::Make(uint32_t db, uint16_t id)
{
    return PLT_CreateTblById(db, id, Definition());
}
uint32_t TableDefinition::Make(uint32_t db, uint16_t *id)
{
    return CMF_TPC_CreateTbl(db, Definition(), id);
}

} // namespace model

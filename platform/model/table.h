// How the platform's own sources read and write database tables; nobody else includes it.
#pragma once
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "platform/database/database.h"
#include "platform/forward.h"
#include "platform/model/class.h"

namespace model
{

inline constexpr uint32_t WRONG_LENGTH = 0x00800299; // a packed record that is shorter or longer than its kind

inline constexpr uint32_t NONE = 0xFFFFFFFF;
inline constexpr uint32_t RUNNING_DESCRIPTION = 15572; // bytes
inline constexpr uint16_t SESSION_NONE = 0xFFFF;
inline constexpr CMF_DB_FIELDS ALL_FIELDS{255, {}};

// Every failure of this library passes here once, where it arises: it leaves an error record.
uint32_t Report(uint32_t code, const char *what, const char *function = __builtin_FUNCTION(),
                int line = __builtin_LINE());

// Conditions that must all hold.
class Where
{
public:
    enum Operator : uint32_t { EQUAL = 0, AT_MOST = 3, AT_LEAST = 5 };

    template <class T> Where &Is(uint8_t field, T value, Operator op = EQUAL)
    {
        return Bytes(field, {reinterpret_cast<const uint8_t *>(&value), sizeof value}, op);
    }
    // A text that does not fit with its zero is refused by the database, never compared in part.
    Where &Bytes(uint8_t field, std::span<const uint8_t> value, Operator op = EQUAL)
    {
        CMF_DB_COND &cond = m_conds.astCond[m_conds.usNum++];
        cond.ucFieldId = field;
        cond.uiOp = op;
        memcpy(cond.aucValue, value.data(), value.size() < sizeof cond.aucValue ? value.size() : sizeof cond.aucValue);
        return *this;
    }
    operator const CMF_DB_CONDS *() const { return &m_conds; }

private:
    CMF_DB_CONDS m_conds{};
};

// Keeps other threads out of the databases, for a change that takes more than one call.
class StoreLock
{
public:
    StoreLock() { CMF_OperRdbSema_P(); }
    ~StoreLock() { CMF_OperRdbSema_V(); }
    StoreLock(const StoreLock &) = delete;
    StoreLock &operator=(const StoreLock &) = delete;
};

struct Table {
    uint32_t cdb = NONE; // a candidate, or NONE for the database itself
    uint32_t db = NONE;
    uint16_t id = 0;
};

// The length of the table's records; 0 when there is no such table.
uint32_t RecordLength(const Table &table);
// The first record that matches, whole.
uint32_t FirstRecord(const Table &table, const CMF_DB_CONDS *conds, std::vector<uint8_t> &record);
// 0x202A0030 when its key exists.
uint32_t InsertRecord(const Table &table, std::span<const uint8_t> record);
uint32_t InsertOrReplace(const Table &table, std::span<const uint8_t> record, const CMF_DB_CONDS *key);
// The number of deleted records goes to *count when that is given.
uint32_t DeleteRecords(const Table &table, const CMF_DB_CONDS *conds, uint32_t *count = nullptr);
uint32_t CountRecords(const Table &table, const CMF_DB_CONDS *conds, uint32_t &count);

// A walk over the matching records in key order, a piece at a time; it may insert and delete.
class Records
{
public:
    Records(const Table &table, const CMF_DB_CONDS *conds);
    ~Records();
    Records(const Records &) = delete;
    Records &operator=(const Records &) = delete;

    // The next record, or an empty one at the end and after a failure.
    std::span<const uint8_t> Next();
    // Why it ended; 0 at the end of the table.
    uint32_t Code() const { return m_code; }

private:
    void Fetch();
    Table m_table;
    uint32_t m_select = NONE, m_length = 0, m_left = 0, m_code = PLT_OK;
    const uint8_t *m_at = nullptr;
    uint32_t m_room = 0;
    std::unique_ptr<uint8_t[]> m_buffer;
};

// visit(std::span<const uint8_t> record) for each match until it answers something else than 0.
template <class Visit> uint32_t ForEach(const Table &table, const CMF_DB_CONDS *conds, Visit visit)
{
    Records records(table, conds);
    for (std::span<const uint8_t> record = records.Next(); !record.empty(); record = records.Next())
        if (uint32_t code = visit(record))
            return code;
    return records.Code();
}

// A table to make: its fields in order, its key, and further fields by which records are
// looked for. Without a key, records are told apart by the order in which they came.
class TableDefinition
{
public:
    explicit TableDefinition(std::string_view name);
    TableDefinition &Field(std::string_view name, uint32_t type, uint32_t size, uint32_t initial = 0);
    TableDefinition &Number(std::string_view name) { return Field(name, 11, 4); }
    TableDefinition &Key(std::initializer_list<uint8_t> fields) { return Key({fields.begin(), fields.size()}); }
    TableDefinition &Key(std::span<const uint8_t> fields);
    TableDefinition &FoundBy(std::initializer_list<uint8_t> fields);

    // With a fixed number, or with the next free one. A table that exists is 0x202A0030.
    uint32_t Make(uint32_t db, uint16_t id);
    uint32_t Make(uint32_t db, uint16_t *id);

private:
    void Index(std::span<const uint8_t> fields, bool unique);
    const CMF_DB_TBLDEF *Definition();
    CMF_DB_TBLDEF m_table{};
    std::vector<CMF_DB_FIELDDEF> m_fields;
    std::vector<CMF_DB_INDEXDEF> m_indexes;
};

} // namespace model

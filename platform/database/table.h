// The records of one table, the changes that a candidate lays over them, and the view that
// both give together.
#pragma once
#include <memory>
#include <new>
#include <span>

#include "platform/database/layout.h"
#include "platform/database/tree.h"

namespace database
{

using Record = std::span<const uint8_t>;

// A stored record with its key. It never changes: an update puts a new one in its place,
// and whoever still holds the old one may go on reading it.
class Row
{
public:
    static Ref<Row> Make(std::string_view key, Record record);
    std::string_view Key() const { return {reinterpret_cast<const char *>(this + 1), m_keyLength}; }
    const uint8_t *Data() const { return reinterpret_cast<const uint8_t *>(this + 1) + m_keyLength; }
    Record Get() const { return {Data(), m_length}; }
    void AddRef() { m_refs.fetch_add(1, std::memory_order_relaxed); }
    void Release()
    {
        if (m_refs.fetch_sub(1, std::memory_order_acq_rel) == 1)
            Destroy(this);
    }
    size_t Size() const { return sizeof *this + m_keyLength + m_length; }

private:
    Row(uint32_t keyLength, uint32_t length) : m_keyLength(keyLength), m_length(length) {}
    static void Destroy(Row *row);
    std::atomic<uint32_t> m_refs{1};
    uint32_t m_keyLength, m_length;
};

// What a candidate did to one key: the record that the database had when it was first
// touched, and the one that the candidate has now. At least one is there.
class Change
{
public:
    Change(Ref<Row> before, Ref<Row> after) : old(std::move(before)), now(std::move(after)) {}
    std::string_view Key() const { return (now ? now : old)->Key(); }
    void AddRef() { m_refs.fetch_add(1, std::memory_order_relaxed); }
    void Release()
    {
        if (m_refs.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }
    const Ref<Row> old, now;

private:
    std::atomic<uint32_t> m_refs{1};
};

// Entries of the further indexes: index key followed by the record's key.
using IndexTrees = std::vector<Tree<Row>>;

// The records of a table. Copying it takes a snapshot in one step.
struct Rows {
    Tree<Row> byKey;
    IndexTrees byIndex;
    void Put(const Layout &layout, Ref<Row> row);
    void Erase(const Layout &layout, std::string_view key);
    // Each record has the layout's length, and stands in every index where its values put it.
    bool Fit(const Layout &layout) const;
};

struct Table {
    uint16_t id = 0;
    std::shared_ptr<const Layout> layout;
    Rows rows;
    uint64_t nextNumber = 1; // the next key, when no index gives one
};

// A candidate's changes to one table.
struct Overlay {
    Tree<Change> changes;
    IndexTrees byIndex; // of the candidate's own records
    int64_t added = 0;  // records created less records deleted
};

// One table as its database has it, or as a candidate shows it: the database of this moment
// under the candidate's changes. Writes go to the candidate when there is one.
class View
{
public:
    Table *table = nullptr;
    Overlay *overlay = nullptr; // null: the database itself

    const Layout &Form() const { return *table->layout; }
    const Row *Find(std::string_view key) const;
    size_t Count() const;
    // Adds a record. Null when the key is taken (PLT_ERR_EXISTS) or the table is full.
    uint32_t Insert(Record record);
    // Puts the record in the place of whatever has its key.
    void Put(Ref<Row> row);
    void Erase(std::string_view key);
    // Its key as the table would store it; without an index, the next number.
    Ref<Row> MakeRow(Record record) const;

private:
    void Set(std::string_view key, Ref<Row> now);
};

} // namespace database

/*
 * Reads and writes the records of a table, either in the database itself or in a candidate's
 * overlay above it. View picks the way: without an overlay a write goes to Rows, with one it goes
 * through Set, which keeps for a touched key the record first found and the present one. Where
 * index trees must follow the key tree, the order is the same in both: reserve in the key tree,
 * build an IndexUpdate, call Apply, then change the key tree. An allocation that fails therefore
 * does so before any record or entry has changed.
 */
#include "platform/database/table.h"

#include "platform/system/system.h"

namespace database
{
namespace
{

// The record's own key stands behind the index key, so records with equal indexed values keep
// separate entries: value A in records 1 and 2 gives A1 and A2.
Ref<Row> IndexEntry(const Layout &layout, unsigned index, const Row &row)
{
    Bytes key;
    layout.AppendKey(index, row.Data(), key);
    key.Append(row.Key().data(), row.Key().size());
    return Row::Make(key, {});
}

// Changes the entries of a record in all further indexes. The trees get their memory first,
// so that either all or none of them change.
class IndexUpdate
{
public:
    IndexUpdate(const Layout &layout, IndexTrees &trees, const Row *old, const Row *now) : m_trees(trees)
    {
        trees.resize(layout.further.size());
        for (unsigned i = 0; i < trees.size(); ++i) {
            Ref<Row> gone, come;
            if (old)
                gone = IndexEntry(layout, layout.further[i], *old);
            if (now)
                come = IndexEntry(layout, layout.further[i], *now);
            // An entry holds nothing but keys, so a record whose indexed values stay the same
            // needs no write in this tree.
            if (gone && come && gone->Key() == come->Key())
                continue;
            m_steps.push_back({i, std::move(gone), std::move(come)});
        }
        // The reserved paths hold only while no tree is copied or otherwise changed before Apply:
        // a copy would share the nodes again, and writing them would need memory.
        for (Step &step : m_steps) {
            if (step.come)
                trees[step.tree].Reserve(step.come->Key());
            if (step.gone)
                trees[step.tree].Reserve(step.gone->Key());
        }
    }
    void Apply()
    {
        for (Step &step : m_steps) {
            if (step.come)
                m_trees[step.tree].Put(std::move(step.come));
            if (step.gone)
                m_trees[step.tree].Erase(step.gone->Key());
        }
    }

private:
    struct Step {
        unsigned tree;
        Ref<Row> gone, come;
    };
    IndexTrees &m_trees;
    std::vector<Step> m_steps;
};

bool Same(const Row *a, const Row *b)
{
    return a == b || (a && b && std::equal(a->Get().begin(), a->Get().end(), b->Get().begin(), b->Get().end()));
}

} // namespace

Ref<Row> Row::Make(std::string_view key, Record record)
{
    // Header, key and record share one block: with a key of 8 bytes the record starts 8 bytes
    // behind row + 1. It comes from malloc, so Destroy must run the destructor and free it, not
    // delete it.
    void *place = PLT_MustFail(PLT_FAIL_ALLOC) ? nullptr : malloc(sizeof(Row) + key.size() + record.size());
    if (!place)
        throw std::bad_alloc();
    Row *row = new (place) Row(static_cast<uint32_t>(key.size()), static_cast<uint32_t>(record.size()));
    char *bytes = reinterpret_cast<char *>(row + 1);
    memcpy(bytes, key.data(), key.size());
    if (!record.empty())
        memcpy(bytes + key.size(), record.data(), record.size());
    return Ref<Row>(row);
}

void Row::Destroy(Row *row)
{
    row->~Row();
    free(row);
}

void Rows::Put(const Layout &layout, Ref<Row> row)
{
    if (layout.further.empty()) {
        byKey.Put(std::move(row));
        return;
    }
    byKey.Reserve(row->Key());
    IndexUpdate update(layout, byIndex, byKey.Find(row->Key()), row.get());
    update.Apply();
    byKey.Put(std::move(row));
}

void Rows::Erase(const Layout &layout, std::string_view key)
{
    const Row *old = byKey.Find(key);
    if (!old)
        return;
    byKey.Reserve(key);
    IndexUpdate update(layout, byIndex, old, nullptr);
    update.Apply();
    byKey.Erase(key);
}

bool Rows::Fit(const Layout &layout) const
{
    for (Tree<Row>::Cursor at(byKey); const Row *row = at.Get(); at.Next()) {
        // The length is checked first because AppendKey gets a bare pointer and cannot notice a
        // short record.
        if (row->Get().size() != layout.length)
            return false;
        if (layout.key != Layout::NO_INDEX) {
            Bytes key;
            layout.AppendKey(layout.key, row->Data(), key);
            if (key.View() != row->Key())
                return false;
        }
        for (size_t i = 0; i < byIndex.size(); ++i)
            if (!byIndex[i].Find(IndexEntry(layout, layout.further[i], *row)->Key()))
                return false;
    }
    return true;
}

const Row *View::Find(std::string_view key) const
{
    if (overlay)
        if (const Change *change = overlay->changes.Find(key))
            return change->now.get();
    return table->rows.byKey.Find(key);
}

size_t View::Count() const
{
    size_t count = table->rows.byKey.Size();
    if (!overlay)
        return count;
    // Compares with the database of this moment, not with change->old. From 10 records, one new
    // key, one replaced and one deleted give 10 + 1 + 0 - 1 = 10.
    for (Tree<Change>::Cursor at(overlay->changes); const Change *change = at.Get(); at.Next())
        count += (change->now ? 1 : 0) - (table->rows.byKey.Find(change->Key()) ? 1 : 0);
    return count;
}

Ref<Row> View::MakeRow(Record record) const
{
    Bytes key;
    if (Form().key != Layout::NO_INDEX) {
        Form().AppendKey(Form().key, record.data(), key);
    } else {
        // With the highest byte first, comparing keys as bytes follows the numbers: 255 ends in 00
        // FF, 256 in 01 00. The number is used up even if the row is never stored.
        uint64_t number = __builtin_bswap64(table->nextNumber++);
        key.Append(&number, sizeof number);
    }
    return Row::Make(key, record);
}

uint32_t View::Insert(Record record)
{
    Ref<Row> row = MakeRow(record);
    if (Find(row->Key())) // also in a full table: callers then replace the record
        return PLT_ERR_EXISTS;
    // Signed, because added falls below zero when the candidate deletes more than it creates. A
    // maxRecords of 0 means no limit.
    int64_t count = static_cast<int64_t>(table->rows.byKey.Size()) + (overlay ? overlay->added : 0);
    if (Form().maxRecords && count >= Form().maxRecords)
        return PLT_DB_TABLE_FULL;
    Put(std::move(row));
    return 0;
}

void View::Put(Ref<Row> row)
{
    if (!overlay)
        return table->rows.Put(Form(), std::move(row));
    std::string_view key = row->Key();
    Set(key, std::move(row));
}

void View::Erase(std::string_view key)
{
    if (!overlay)
        return table->rows.Erase(Form(), key);
    if (Find(key))
        Set(key, {});
}

// A record that is again what it was when it was first touched is no change any more.
void View::Set(std::string_view key, Ref<Row> now)
{
    Tree<Change> &changes = overlay->changes;
    Ref<Change> last = Ref<Change>::Share(changes.Find(key));
    // The first record found is carried along: A replaced by B and then by C is kept as A to C.
    Ref<Row> old = last ? last->old : Ref<Row>::Share(table->rows.byKey.Find(key));
    // What is as it was is no change, unless somebody else has changed it meanwhile.
    bool none = Same(old.get(), now.get()) && (!now || Same(table->rows.byKey.Find(key), now.get()));
    // Two nulls always count as none, so a Change has at least one row for its Key().
    Ref<Change> change(none ? nullptr : new Change(old, now));
    changes.Reserve(key);
    IndexUpdate update(Form(), overlay->byIndex, last ? last->now.get() : nullptr, none ? nullptr : now.get());
    update.Apply();
    auto weight = [](const Ref<Row> &before, const Ref<Row> &after) { return (after ? 1 : 0) - (before ? 1 : 0); };
    // Takes back what the last change counted. Creating a record adds 1, replacing it then adds 1
    // - 1 = 0, and deleting it again adds 0 - 1.
    overlay->added += (none ? 0 : weight(old, now)) - (last ? weight(last->old, last->now) : 0);
    if (none)
        changes.Erase(key);
    else
        changes.Put(std::move(change));
}

} // namespace database

// What differs: a candidate from its database, two databases from one another; and the way
// back, one change written into a database.
#include <utility>

#include "platform/database/database.h"
#include "platform/database/registry.h"

using namespace database;

namespace
{

// Copies no record: the change points into the rows, so it is valid only as long as the caller
// holds them. A side that is missing stays null with length 0: no old one for a new record, no new
// one for an erased record.
PLT_CHANGE Describe(uint16_t table, const Row *old, const Row *now)
{
    PLT_CHANGE change{};
    change.usTblId = table;
    if (old) {
        change.pucOld = old->Data();
        change.uiOldLen = static_cast<uint32_t>(old->Get().size());
    }
    if (now) {
        change.pucNew = now->Data();
        change.uiNewLen = static_cast<uint32_t>(now->Get().size());
    }
    return change;
}

// Differing records of one table; null: a database has no such table.
uint32_t DiffTables(uint16_t id, const Table *a, const Table *b, PLT_CHANGE_FN visit, void *context)
{
    // Stands in for the missing table, so that each record of the other one is reported as present
    // on one side only.
    static const Tree<Row> NOTHING;
    return Tree<Row>::Diff(
        a ? a->rows.byKey : NOTHING, b ? b->rows.byKey : NOTHING, [&](const Row *old, const Row *now) -> uint32_t {
            // Two separate rows with equal bytes are no difference and are not shown to the
            // visitor.
            if (old && now && std::equal(old->Get().begin(), old->Get().end(), now->Get().begin(), now->Get().end()))
                return 0;
            PLT_CHANGE change = Describe(id, old, now);
            return visit(&change, context);
        });
}

// Without a key a record is known by its content only.
Ref<Row> FindSame(const View &view, Record record)
{
    // Goes through the rows one by one and compares whole records, so the cost grows with the
    // table. The first match is taken, even if there are several equal records.
    Filter everything;
    everything.Set(view.Form(), nullptr);
    Scan scan(view, everything);
    while (const Row *row = scan.Next())
        if (std::equal(record.begin(), record.end(), row->Get().begin(), row->Get().end()))
            return Ref<Row>::Share(row);
    return {};
}

// At least one of the records must be there, and each must have the layout's length, because keys
// are taken from its raw bytes. PLT_StoreApply checks both beforehand.
void Apply(View &view, Record old, Record now)
{
    if (view.Form().key == Layout::NO_INDEX) {
        Ref<Row> same = old.empty() ? Ref<Row>() : FindSame(view, old);
        // A record that is found is erased or replaced under the key it already has. If the old
        // one is not found, erasing does nothing and still succeeds, while a new record is added
        // under a fresh key.
        if (now.empty() && same)
            view.Erase(same->Key());
        else if (!now.empty())
            view.Put(same ? Row::Make(same->Key(), now) : view.MakeRow(now));
        return;
    }
    Bytes oldKey, newKey;
    if (!old.empty())
        view.Form().AppendKey(view.Form().key, old.data(), oldKey);
    if (!now.empty())
        view.Form().AppendKey(view.Form().key, now.data(), newKey);
    // With the first field as the key, {5, 1} to {5, 2} has equal keys and is only a Put, while
    // {5, 1} to {6, 1} first erases 5. For an erased record newKey stays empty and so differs from
    // the old one. The old record serves for its key only; its other fields are not compared with
    // the stored ones.
    if (!old.empty() && oldKey.View() != newKey.View())
        view.Erase(oldKey);
    if (!now.empty())
        view.Put(Row::Make(newKey, now));
}

} // namespace

// The walks go over snapshots and hold nothing up: a visitor may write into the databases that
// it is shown, or take its time with a file.
uint32_t PLT_StoreChanges(uint32_t uiCdbId, PLT_CHANGE_FN pfnVisit, void *pvCtx)
{
    if (!pfnVisit)
        return PLT_ERR_NULL;
    // Filled inside Guarded and walked after it has returned. It also holds the rows that the
    // changes point to, so a visitor must copy what it wants to keep after the call.
    std::vector<std::pair<uint16_t, Tree<Change>>> tables;
    uint32_t ret = Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        const Candidate *candidate = store.FindCandidate(uiCdbId);
        if (!candidate)
            return PLT_DB_NO_DATABASE;
        for (const auto &[id, overlay] : candidate->tables)
            tables.emplace_back(id, overlay.changes);
        return 0;
    });
    // The first result other than 0 from the visitor ends the walk and becomes the result of the
    // call.
    for (const auto &[id, changes] : tables)
        for (Tree<Change>::Cursor at(changes); !ret && at.Get(); at.Next()) {
            PLT_CHANGE change = Describe(id, at.Get()->old.get(), at.Get()->now.get());
            ret = pfnVisit(&change, pvCtx);
        }
    return ret;
}

uint32_t PLT_StoreDiff(uint32_t uiDbIdA, uint32_t uiDbIdB, PLT_CHANGE_FN pfnVisit, void *pvCtx)
{
    if (!pfnVisit)
        return PLT_ERR_NULL;
    std::map<uint16_t, Table> a, b;
    uint32_t ret = Guarded(uiDbIdA, [&](Store &store) -> uint32_t {
        const Database *first = store.Find(uiDbIdA), *second = store.Find(uiDbIdB);
        if (!first || !second)
            return PLT_DB_NO_DATABASE;
        a = first->content.tables;
        b = second->content.tables;
        return 0;
    });
    auto left = a.begin(), right = b.begin();
    while (!ret && (left != a.end() || right != b.end())) {
        // Both maps are sorted by number, so the lower number of the two comes next, and an equal
        // one is taken from both. With tables 3 and 5 in A and 5 and 9 in B, the steps are 3 from
        // A alone, 5 from both and 9 from B alone.
        bool inA = left != a.end() && (right == b.end() || left->first <= right->first);
        bool inB = right != b.end() && (left == a.end() || right->first <= left->first);
        uint16_t id = inA ? left->first : right->first;
        ret = DiffTables(id, inA ? &left->second : nullptr, inB ? &right->second : nullptr, pfnVisit, pvCtx);
        if (inA)
            ++left;
        if (inB)
            ++right;
    }
    return ret;
}

uint32_t PLT_StoreApply(uint32_t uiCdbId, uint32_t uiDbId, const PLT_CHANGE *pstChange)
{
    if (!pstChange)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        View view;
        if (uint32_t ret = store.Open(uiCdbId, uiDbId, pstChange->usTblId, view, true))
            return ret;
        Record old, now;
        // The pointer decides: without it the length is ignored and the record counts as missing.
        // A pointer with length 0 counts as missing too.
        if (pstChange->pucOld)
            old = {pstChange->pucOld, pstChange->uiOldLen};
        if (pstChange->pucNew)
            now = {pstChange->pucNew, pstChange->uiNewLen};
        uint32_t length = view.Form().length;
        if ((old.empty() && now.empty()) || (!old.empty() && old.size() != length) ||
            (!now.empty() && now.size() != length))
            return PLT_ERR_ARGUMENT;
        Apply(view, old, now);
        return 0;
    });
}

uint32_t PLT_StoreExchange(uint32_t uiCdbId, uint32_t uiOtherId)
{
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        Candidate *one = store.FindCandidate(uiCdbId), *other = store.FindCandidate(uiOtherId);
        // The changes of a candidate only make sense against the tables of its own database, so
        // two candidates of different databases are refused. The swap exchanges the changes and
        // leaves the ids where they are.
        if (!one || !other || one->database != other->database)
            return PLT_DB_NO_DATABASE;
        one->tables.swap(other->tables);
        return 0;
    });
}

uint32_t PLT_StoreSnapshot(uint32_t uiDbId, const char *szDbName, uint32_t *puiDbId)
{
    if (!szDbName || !puiDbId)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &store, Database &database) -> uint32_t {
        Content content = database.content; // before there is one with the name: memory may be short
        Database *copy;
        // If this fails, the copy taken above is simply dropped and *puiDbId is not written. Once
        // it has succeeded, only the move and the id are left to do.
        if (uint32_t ret = store.Create(NameFrom(szDbName), copy))
            return ret;
        copy->content = std::move(content);
        *puiDbId = copy->id;
        return 0;
    });
}

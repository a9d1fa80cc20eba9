#include "platform/database/registry.h"

namespace database
{

Table *Database::FindTable(uint16_t wanted)
{
    auto at = content.tables.find(wanted);
    return at == content.tables.end() ? nullptr : &at->second;
}

Table *Database::FindTable(std::string_view wanted)
{
    for (auto &[number, table] : content.tables)
        if (table.layout->name == wanted)
            return &table;
    return nullptr;
}

// It is never destroyed: threads may still read while the process ends.
Store &Store::Get()
{
    static Store *store = new Store;
    return *store;
}

Database *Store::Find(uint32_t id)
{
    auto at = databases.find(id);
    return at == databases.end() ? nullptr : &at->second;
}

Database *Store::Find(std::string_view name)
{
    auto known = m_identifier.find(std::string(name));
    Database *database = known == m_identifier.end() ? nullptr : Find(known->second);
    return database && database->name == name ? database : nullptr;
}

Candidate *Store::FindCandidate(uint32_t id)
{
    auto at = candidates.find(id);
    return at == candidates.end() ? nullptr : &at->second;
}

uint32_t Store::Create(std::string_view name, Database *&database)
{
    if (name.empty() || name.size() > MAX_NAME)
        return PLT_ERR_ARGUMENT;
    if (Find(name))
        return PLT_ERR_EXISTS;
    constexpr size_t REMEMBERED = 4096;
    if (m_identifier.size() >= REMEMBERED)
        std::erase_if(m_identifier, [this](const auto &entry) { return !Find(entry.second); });
    uint32_t &id = m_identifier[std::string(name)];
    if (!id || Find(id))
        id = m_nextDatabase++;
    database = &databases[id];
    database->id = id;
    database->name = name;
    return 0;
}

void Store::Drop(Database &database)
{
    uint32_t id = database.id;
    std::erase_if(selects, [id](const auto &entry) { return entry.second.database == id; });
    std::erase_if(candidates, [id](const auto &entry) { return entry.second.database == id; });
    databases.erase(id);
}

uint32_t Store::BeginCandidate(Database &database, uint32_t &candidate)
{
    if (database.candidates >= MAX_CANDIDATES)
        return PLT_DB_TOO_MANY;
    while (m_nextCandidate == PLT_DB_NONE || m_nextCandidate < FIRST_CANDIDATE || FindCandidate(m_nextCandidate))
        m_nextCandidate = m_nextCandidate == PLT_DB_NONE ? FIRST_CANDIDATE : m_nextCandidate + 1;
    Candidate &made = candidates[m_nextCandidate];
    made.id = m_nextCandidate++;
    made.database = database.id;
    ++database.candidates;
    candidate = made.id;
    return 0;
}

void Store::EndCandidate(uint32_t candidate)
{
    Candidate *ended = FindCandidate(candidate);
    if (!ended)
        return;
    if (Database *database = Find(ended->database))
        --database->candidates;
    std::erase_if(selects, [candidate](const auto &entry) { return entry.second.candidate == candidate; });
    candidates.erase(candidate);
}

uint32_t Store::Open(uint32_t candidate, uint32_t databaseId, uint16_t tableId, View &view, bool writing)
{
    Database *database = Find(databaseId);
    if (!database)
        return PLT_DB_NO_DATABASE;
    if (writing && database->locked)
        return PLT_DB_LOCKED;
    Candidate *changes = candidate == PLT_DB_NONE ? nullptr : FindCandidate(candidate);
    if (candidate != PLT_DB_NONE && (!changes || changes->database != databaseId))
        return PLT_DB_NO_DATABASE;
    view.table = database->FindTable(tableId);
    if (!view.table)
        return PLT_DB_NO_TABLE;
    if (changes && writing) {
        view.overlay = &changes->tables[tableId];
    } else if (changes) {
        auto at = changes->tables.find(tableId);
        view.overlay = at == changes->tables.end() ? nullptr : &at->second;
    }
    return 0;
}

// The tables as they were are kept until the end: keeping them costs one step each.
uint32_t Store::Merge(Candidate &candidate)
{
    Database *database = Find(candidate.database);
    if (!database)
        return PLT_DB_NO_DATABASE;
    std::vector<std::pair<Table *, Rows>> before;
    auto apply = [&]() -> uint32_t {
        for (auto &[id, overlay] : candidate.tables) {
            if (!overlay.changes.Size())
                continue;
            Table *table = database->FindTable(id);
            if (!table)
                return PLT_DB_NO_TABLE;
            before.emplace_back(table, table->rows);
            for (Tree<Change>::Cursor at(overlay.changes); const Change *change = at.Get(); at.Next()) {
                if (change->now)
                    table->rows.Put(*table->layout, change->now);
                else
                    table->rows.Erase(*table->layout, change->Key());
            }
            if (table->layout->maxRecords && table->rows.byKey.Size() > table->layout->maxRecords)
                return PLT_DB_TABLE_FULL;
        }
        return 0;
    };
    uint32_t result;
    try {
        result = apply();
    } catch (const std::bad_alloc &) {
        result = PLT_ERR_MEMORY;
    }
    if (result)
        for (auto &[table, rows] : before)
            table->rows = std::move(rows);
    return result;
}

void NoteFailure(uint32_t id, uint32_t result, const char *function)
{
    if (Database *database = Store::Get().Find(id)) {
        database->lastError = result;
        database->lastFailed = function;
    }
}

} // namespace database

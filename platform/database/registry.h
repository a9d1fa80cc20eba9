// What the process has of databases, candidates and selects. One mutex guards all of it;
// every call of the database services runs inside Guarded().
#pragma once
#include <map>
#include <mutex>
#include <new>
#include <string>
#include <unordered_map>

#include "platform/database/scan.h"
#include "platform/database/table.h"
#include "platform/system/system.h"

namespace database
{

constexpr size_t MAX_NAME = 63;
constexpr size_t MAX_DESCRIPTION = 24576;
constexpr size_t FIXED_DESCRIPTION = 256;
constexpr uint32_t FIRST_CANDIDATE = 0x10000;
constexpr uint32_t MAX_CANDIDATES = 64; // on one database
constexpr uint16_t FIRST_FREE_TABLE = 1001;

// What a database holds, and what its file keeps. Copying it takes a snapshot, in a time
// that does not depend on the number of records.
struct Content {
    std::vector<uint8_t> description;
    std::array<uint8_t, FIXED_DESCRIPTION> fixedDescription{};
    std::map<uint16_t, Table> tables;
};

struct Database {
    uint32_t id = 0;
    std::string name;
    Content content;
    uint32_t candidates = 0;
    bool locked = false;       // its records may only be read
    uint32_t saveProgress = 0; // per cent
    uint32_t lastError = 0;
    const char *lastFailed = nullptr; // the call that gave it

    Table *FindTable(uint16_t id);
    Table *FindTable(std::string_view name);
};

struct Candidate {
    uint32_t id = 0;
    uint32_t database = 0;
    QEB_SYSTIME begun{};
    std::map<uint16_t, Overlay> tables;
};

struct Select {
    uint32_t candidate, database;
    uint16_t table;
    std::shared_ptr<const Layout> layout; // as it was at the beginning
    std::unique_ptr<CMF_DB_CONDS> conditions;
    std::unique_ptr<CMF_DB_FIELDS> fields;
    std::string lastKey;
    bool started = false;
};

class Store
{
public:
    static Store &Get();

    Database *Find(uint32_t id);
    Database *Find(std::string_view name);
    Candidate *FindCandidate(uint32_t id);
    // A new, empty database. It gets the identifier that its name had before, if that is free.
    uint32_t Create(std::string_view name, Database *&database);
    void Drop(Database &database);
    uint32_t BeginCandidate(Database &database, uint32_t &candidate);
    // Ends it with its selects.
    void EndCandidate(uint32_t candidate);
    // The table as the candidate shows it, or with PLT_DB_NONE as it is. `writing`: the
    // candidate gets a place for changes to the table.
    uint32_t Open(uint32_t candidate, uint32_t database, uint16_t table, View &view, bool writing = false);
    // Applies all changes of the candidate, or none.
    uint32_t Merge(Candidate &candidate);

    std::recursive_mutex mutex;
    std::map<uint32_t, Database> databases;
    std::map<uint32_t, Candidate> candidates;
    std::unordered_map<uint32_t, Select> selects;
    uint32_t nextSelect = 1;

private:
    std::unordered_map<std::string, uint32_t> m_identifier; // of each name ever used
    uint32_t m_nextDatabase = 1;
    uint32_t m_nextCandidate = FIRST_CANDIDATE;
};

// The text of a name, counted at most one further than a name may have.
inline std::string_view NameFrom(const char *name)
{
    return name ? std::string_view(name, strnlen(name, MAX_NAME + 1)) : std::string_view();
}

// Runs a call of the store, alone, and turns missing memory into its code. A failure is kept
// with the database for DBDBG_GetLastErrorInfo.
void NoteFailure(uint32_t database, uint32_t result, const char *function);
template <class Call> uint32_t Guarded(uint32_t database, Call call, const char *function = __builtin_FUNCTION())
{
    std::lock_guard lock(Store::Get().mutex);
    uint32_t result;
    try {
        result = call(Store::Get());
    } catch (const std::bad_alloc &) {
        result = PLT_ERR_MEMORY;
    }
    if (result && result != PLT_ERR_NOT_FOUND)
        NoteFailure(database, result, function);
    return result;
}

// The same for a call on one database, by identifier or by name: call(Store &, Database &).
template <class Call> uint32_t WithDatabase(uint32_t id, Call call, const char *function = __builtin_FUNCTION())
{
    return Guarded(
        id,
        [&](Store &store) -> uint32_t {
            Database *database = store.Find(id);
            return database ? call(store, *database) : PLT_DB_NO_DATABASE;
        },
        function);
}
template <class Call> uint32_t WithDatabase(const char *name, Call call, const char *function = __builtin_FUNCTION())
{
    if (!name)
        return PLT_ERR_NULL;
    return Guarded(
        PLT_DB_NONE,
        [&](Store &store) -> uint32_t {
            Database *database = store.Find(NameFrom(name));
            return database ? call(store, *database) : PLT_DB_NO_NAME;
        },
        function);
}

} // namespace database

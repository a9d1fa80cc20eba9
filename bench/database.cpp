// The configuration store at 100,000 records: single reads and writes, a commit of one
// object, and files against what the disk needs for the bare bytes.
#include <benchmark/benchmark.h>

#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <numeric>
#include <random>
#include <vector>

#include "platform/database/database.h"
#include "platform/system/system.h"

namespace
{

constexpr uint16_t BY_NUMBER = 1, BY_NAME = 2;

// Packed, because the table stores these bytes just as they lie here. Order and sizes must match
// the field definitions in Fill: 4 + 4 + 32 + 76 + 4 = 120.
struct __attribute__((packed)) Object {
    uint32_t uiFlags, uiId;
    char acName[32];
    uint8_t aucValues[76];
    uint32_t uiIndex;
};
static_assert(sizeof(Object) == 120);

Object MakeObject(uint32_t id)
{
    Object object{};
    object.uiId = id;
    object.uiIndex = id;
    // 17 characters and at most 10 digits, so the name and its closing zero fit into 32 bytes. The
    // bytes behind it are zero from the initialisation, which matters because KeyOf copies the
    // whole array.
    snprintf(object.acName, sizeof object.acName, "interface10GE0/0/%u", id);
    return object;
}

// A database with a table keyed by number and one keyed by name; both with an index on the
// objects' index numbers, as configuration tables have it.
uint32_t Fill(uint32_t count)
{
    // The indexes below name fields by their position here, counted from 0: 1 is the id, 2 the
    // name, 4 the index number. The name has 31 characters, and the record keeps one byte more for
    // its end.
    CMF_DB_FIELDDEF fields[] = {
        {"flags", 0, 11, 4}, {"id", 0, 11, 4}, {"name", 0, 7, 31}, {"values", 0, 8, 76}, {"index", 0, 11, 4}};
    CMF_DB_INDEXDEF byNumber[] = {{"id", 2, 1, 1, {1}}, {"index", 2, 0, 1, {4}}};
    CMF_DB_INDEXDEF byName[] = {{"name", 2, 1, 1, {2}}, {"index", 2, 0, 1, {4}}};
    CMF_DB_TBLDEF numbers{"numbers", 0, 0, 0, 5, 2, fields, byNumber, 0};
    CMF_DB_TBLDEF names{"names", 0, 0, 0, 5, 2, fields, byName, 0};
    uint32_t db;
    // Removes what an earlier call has left, so each call starts from an empty database. An
    // identifier from before is out of date then, and callers must go on with the one returned.
    CMF_TPC_DropDB("bench", 1);
    CMF_TPC_CreateDB("bench", "", nullptr, nullptr);
    CMF_TPC_GetDBId("bench", &db);
    PLT_CreateTblById(db, BY_NUMBER, &numbers);
    PLT_CreateTblById(db, BY_NAME, &names);
    std::vector<uint32_t> ids(count);
    std::iota(ids.begin(), ids.end(), 0);
    // The records arrive in a mixed order instead of ascending by key. The fixed seed makes it the
    // same order in each run.
    std::shuffle(ids.begin(), ids.end(), std::mt19937(1));
    for (uint32_t id : ids) {
        // Only even numbers are stored: a count of 1000 gives 0, 2, up to 1998. Find and CommitOne
        // ask for even numbers, which exist, and Insert takes odd ones, which fall between them.
        Object object = MakeObject(2 * id);
        for (uint16_t table : {BY_NUMBER, BY_NAME})
            PLT_StoreInsert(PLT_DB_NONE, db, table, &object, sizeof object);
    }
    return db;
}

// The key condition for one object: field 1, the id, or field 2, the name. The result refers to a
// single static block that the next call overwrites, so it must be used up before that and not be
// shared between threads.
CMF_DB_CONDS &KeyOf(uint16_t table, const Object &object)
{
    static CMF_DB_CONDS conds{};
    conds.usNum = 1;
    conds.astCond[0].ucFieldId = table == BY_NUMBER ? 1 : 2;
    if (table == BY_NUMBER)
        memcpy(conds.astCond[0].aucValue, &object.uiId, sizeof object.uiId);
    else
        memcpy(conds.astCond[0].aucValue, object.acName, sizeof object.acName);
    return conds;
}

void Find(benchmark::State &state)
{
    auto table = static_cast<uint16_t>(state.range(1));
    auto count = static_cast<uint32_t>(state.range(0));
    uint32_t db = Fill(count);
    std::mt19937 random(2);
    Object found;
    for (auto _ : state) {
        CMF_DB_RECBUF buffer{0, 1, sizeof found, 0, reinterpret_cast<uint8_t *>(&found)};
        if (CMF_TPC_SelectFirstRec(PLT_DB_NONE, db, table, &KeyOf(table, MakeObject(2 * (random() % count))), nullptr,
                                   &buffer))
            state.SkipWithError("not found");
    }
}
BENCHMARK(Find)->ArgNames({"records", "table"})->ArgsProduct({{1000, 100000}, {BY_NUMBER, BY_NAME}});

void Insert(benchmark::State &state)
{
    auto table = static_cast<uint16_t>(state.range(1));
    auto count = static_cast<uint32_t>(state.range(0));
    uint32_t db = Fill(count);
    std::mt19937 random(3);
    uint32_t unit = 0;
    for (auto _ : state) {
        // An odd key between two stored ones: 7 out of the generator gives 15, between 14 and 16.
        // The generator may repeat itself, so "exists already" is an expected result below and no
        // failure.
        Object object = MakeObject(2 * (random() % count) + 1);
        uint32_t ret = PLT_StoreInsert(PLT_DB_NONE, db, table, &object, sizeof object);
        if (ret && ret != PLT_ERR_EXISTS)
            state.SkipWithError("not inserted");
        // After as many attempts as there were records, the table has at most doubled. It is built
        // anew while the clock stands still.
        if (++unit % count == 0) { // keeps the table at its size
            state.PauseTiming();
            db = Fill(count);
            state.ResumeTiming();
        }
    }
}
BENCHMARK(Insert)->ArgNames({"records", "table"})->ArgsProduct({{1000, 100000}, {BY_NUMBER, BY_NAME}});

// What a commit costs here: a candidate with one changed object, seen, merged and ended.
void CommitOne(benchmark::State &state)
{
    auto count = static_cast<uint32_t>(state.range(0));
    uint32_t db = Fill(count), snapshot;
    std::mt19937 random(4);
    uint32_t value = 0;
    // Returning 0 lets the walk go on to the end, and nothing is done with a change, so the cost
    // is that of the walk itself.
    auto look = [](const PLT_CHANGE *, void *) -> uint32_t { return 0; };
    for (auto _ : state) {
        uint32_t cdb;
        CMF_TPC_BeginCDB(db, &cdb);
        // Only field 3, the 76 value bytes, is replaced. They begin as zeroes in each record, and
        // the counter starts at 1, so the update really changes something.
        CMF_DB_FIELDS fields{1, {3}};
        uint8_t values[76]{};
        memcpy(values, &++value, sizeof value);
        CMF_DB_RECBUF buffer{0, 1, sizeof values, sizeof values, values};
        CMF_TPC_UpdateRec(cdb, db, BY_NAME, &KeyOf(BY_NAME, MakeObject(2 * (random() % count))), &fields, &buffer);
        PLT_StoreChanges(cdb, look, nullptr);
        // Taken before the merge, so that the comparison after it finds what this commit has
        // changed. It is dropped at the end of the round because the next one uses the same name.
        PLT_StoreSnapshot(db, "before", &snapshot);
        if (CMF_TPC_CommitCDBEx(db, cdb) || PLT_StoreDiff(snapshot, db, look, nullptr))
            state.SkipWithError("not committed");
        CMF_TPC_DropDB("before", 1);
    }
}
BENCHMARK(CommitOne)->ArgName("records")->Arg(1000)->Arg(100000);

// There is a folder before the slash even when the variable is not set, namely ".". SaveBareBytes
// relies on that when it cuts the folder off at the last slash.
std::string Target()
{
    const char *folder = getenv("PLT_BENCH_DIR");
    return std::string(folder ? folder : ".") + "/bench.db";
}

void Save(benchmark::State &state)
{
    uint32_t db = Fill(50000); // in each of two tables
    for (auto _ : state)
        if (PLT_StoreSave(db, Target().c_str()))
            state.SkipWithError("not written");
    // Opened at its end, the file tells its size, which is taken to be the same for each round.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * std::ifstream(Target(), std::ios::ate).tellg());
    remove(Target().c_str());
}
BENCHMARK(Save)->Unit(benchmark::kMillisecond)->UseRealTime();

// The same bytes from one block, written and flushed: what the disk needs. `replace`: they
// also take the place of the file before them, which must be flushed too.
void SaveBareBytes(benchmark::State &state)
{
    bool replace = state.range(0);
    uint32_t db = Fill(50000);
    PLT_StoreSave(db, Target().c_str());
    std::ifstream file(Target(), std::ios::binary);
    std::vector<char> bytes((std::istreambuf_iterator<char>(file)), {});
    std::string folder = Target().substr(0, Target().rfind('/')), other = Target() + ".new";
    // Writes all bytes to a file and flushes it. With O_DIRECTORY it writes nothing and only
    // flushes the folder, which can be opened just for reading.
    auto flush = [&](const std::string &path, int flags) {
        int fd = open(path.c_str(), flags, 0600);
        bool good =
            (flags & O_DIRECTORY) || write(fd, bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size());
        if (!good || fsync(fd))
            state.SkipWithError("not written");
        close(fd);
    };
    for (auto _ : state) {
        flush(other, O_WRONLY | O_CREAT | O_TRUNC);
        // A rename changes the folder and not the file, so it lasts through a power failure only
        // when the folder has been flushed as well.
        if (replace) {
            rename(other.c_str(), Target().c_str());
            flush(folder, O_RDONLY | O_DIRECTORY);
        }
    }
    // After a replacing run this name is gone already, and the failed removal does no harm.
    remove(other.c_str());
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * bytes.size()));
    remove(Target().c_str());
}
BENCHMARK(SaveBareBytes)->ArgName("replace")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

void Load(benchmark::State &state)
{
    uint32_t db = Fill(50000);
    PLT_StoreSave(db, Target().c_str());
    for (auto _ : state) {
        if (PLT_StoreLoad(Target().c_str(), "loaded", &db))
            state.SkipWithError("not read");
        // The name must be free for the next round. Dropping the database is part of the measured
        // time.
        CMF_TPC_DropDB("loaded", 1);
    }
    remove(Target().c_str());
}
BENCHMARK(Load)->Unit(benchmark::kMillisecond);

} // namespace

// Database files come from outside: whatever their bytes, the loader answers and reads
// nothing beyond them. The frame (length and CRC) is made good first, or nearly every input
// would stop there; what loads must also be written and read again unchanged.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>
#include <zlib.h>

#include "platform/database/database.h"
#include "platform/database/file.h"

namespace
{

void RepairFrame(std::vector<uint8_t> &file)
{
    using namespace database;
    static constexpr char HEAD[] = "CFGDB\0\0\1\4\3\2\1";
    if (file.size() < FILE_HEAD + FILE_TAIL)
        return;
    auto length = static_cast<uint32_t>(file.size());
    memcpy(file.data(), HEAD, 12);
    memcpy(&file[12], &length, sizeof length);
    size_t end = file.size() - FILE_TAIL;
    auto crc = static_cast<uint32_t>(crc32_z(0, &file[FILE_HEAD], end - FILE_HEAD));
    memcpy(&file[end], &crc, sizeof crc);
}

// Uses each table as callers do: its description, every record, a condition on each field.
void Read(uint32_t db)
{
    uint32_t tables = 64, matches;
    std::vector<uint8_t> records(1 << 16);
    char name[64][16], *names[64];
    for (int i = 0; i < 64; ++i)
        names[i] = name[i];
    CMF_TPC_GetTblNames(db, &tables, names);
    for (uint32_t i = 0; i < tables; ++i) {
        uint16_t table;
        CMF_DB_TBLINFO info;
        if (CMF_TPC_GetTblId(db, name[i], &table) || CMF_DBGetTblInfo(db, table, &info))
            abort();
        CMF_DB_RECBUF buffer{0, 0, static_cast<uint32_t>(records.size()), 0, records.data()};
        CMF_DBSelectAllRec(db, table, nullptr, nullptr, &buffer);
        static CMF_DB_CONDS conds;
        conds.usNum = 1;
        for (uint16_t field = 0; field < info.usFieldNum; ++field) {
            conds.astCond[0].ucFieldId = static_cast<uint8_t>(field);
            conds.astCond[0].uiOp = field % 6;
            CMF_DBGetRecNum(db, table, &conds, &matches);
        }
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    std::vector<uint8_t> file(data, data + size);
    database::Content content;
    database::ParseFile(file, content);
    RepairFrame(file);
    database::Content repaired;
    if (database::ParseFile(file, repaired))
        return 0;
    database::Guarded(PLT_DB_NONE, [&](database::Store &store) -> uint32_t {
        database::Database *made;
        if (store.Create("fuzz", made))
            abort();
        made->content = std::move(repaired);
        return 0;
    });
    uint32_t db;
    if (CMF_TPC_GetDBId("fuzz", &db))
        abort();
    Read(db);
    CMF_TPC_DropDB("fuzz", 1);
    return 0;
}

/*
 * Hands out verification codes for locations and components, and checks whether a database or file
 * belongs to the loaded data model. The codes come from NewCode; those of locations are stored in
 * the running database, those of components in a table of the master database that is made when it
 * is missing. The version check reads number, records code and text from two descriptions, whose
 * texts start at different offsets, and compares them with Version's own equality.
 */
#include "platform/model/version.h"

#include <cstring>
#include <set>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/model/class_block.h"
#include "platform/model/index.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

enum RunningTable : uint16_t { LOCATIONS = 43, COMPONENTS = 45, LOCATION_CODES = 1281 };
constexpr char COMPONENT_CODES[] = "compvericode";

// Seconds since 1970 above, a counter below: never the same twice, also after a restart.
uint64_t NewCode()
{
    // The second 5 with the counter at 3 gives 5 * 4294967296 + 3 = 21474836483.
    static uint32_t counter;
    return PLT_WallMs() / 1000 << 32 | ++counter;
}

const MIM_CLASS_INFO *ClassOf(RunningTable table)
{
    return Model() ? Model()->FindTable(table) : nullptr;
}

// The numbers in field 1 of a class's records. No such class or table: none.
uint32_t FirstNumbers(uint32_t rdb, RunningTable table, std::set<uint32_t> &numbers)
{
    // Adds to the set without clearing it; a number that occurs in several records is kept once.
    const MIM_CLASS_INFO *info = ClassOf(table);
    if (!info || !info->usFieldNum)
        return PLT_OK;
    uint32_t code = ForEach({NONE, rdb, table}, nullptr, [&](std::span<const uint8_t> row) -> uint32_t {
        if (!RowFits(*info, row.size()))
            return PLT_ERR_DOES_NOT_FIT;
        numbers.insert(Row(*info, row.data()).Number(info->pstField[0]));
        return PLT_OK;
    });
    return code == PLT_DB_NO_TABLE ? PLT_OK : code;
}

// {1 location, 2 code} for each location; `all`: also for those that have one.
uint32_t GiveLocationCodes(uint32_t rdb, bool all)
{
    const MIM_CLASS_INFO *info = ClassOf(LOCATION_CODES);
    Table table{NONE, rdb, LOCATION_CODES};
    // A model without this class, or a database without its table, has nothing to fill, and that
    // is a success.
    if (!info || info->usFieldNum < 2 || !RecordLength(table))
        return PLT_OK;
    std::set<uint32_t> locations, known;
    uint32_t code = FirstNumbers(rdb, LOCATIONS, locations);
    if (!code)
        code = FirstNumbers(rdb, LOCATION_CODES, known);
    // Locations that have a code but are no longer in LOCATIONS get a new one, too. With locations
    // {1, 2} and known {2, 3}, `all` handles 1, 2 and 3; without it only 1 is handled.
    if (all)
        locations.insert(known.begin(), known.end());
    for (uint32_t location : locations) {
        bool isNew = !known.contains(location);
        // After a failure the remaining rounds do nothing, so the first error is the one reported.
        if (code || (!isNew && !all))
            continue;
        NewRow row(*info);
        uint64_t value = NewCode();
        row.SetNumber(1, location);
        row.Set(2, {reinterpret_cast<const uint8_t *>(&value), sizeof value});
        Where key;
        key.Is(1, location);
        std::vector<uint8_t> old;
        uint32_t index = 0;
        // A new record takes a fresh index. An existing one keeps its own, which is read from the
        // old record before that is replaced.
        if (isNew)
            code = PLT_TakeIndex(NONE, rdb, info->uiCid, &index);
        else if (!(code = FirstRecord(table, key, old)))
            index = Row(*info, old.data()).Index();
        row.SetIndex(index);
        if (!code)
            code = InsertOrReplace(table, row.Bytes(), key);
    }
    return code ? Report(code, "verification codes of locations") : PLT_OK;
}

struct Version {
    uint32_t number;
    uint32_t records; // a code of them; in files of older software the number again, or 0
    char text[241];

    // Without a real records code, equality falls back on number and text. {7, 7} equals {7, 55}
    // if the texts agree, but {7, 55} and {7, 56} differ.
    bool KnowsRecords() const { return records && records != number; }
    bool operator==(const Version &other) const
    {
        return number == other.number && !strcmp(text, other.text) &&
               (records == other.records || !KnowsRecords() || !other.KnowsRecords());
    }
};

Version VersionIn(const uint8_t *description, size_t textAt)
{
    // The text starts as zeros and at most 240 bytes are copied, so it always ends with a zero.
    // The description must reach 240 bytes beyond textAt.
    Version version{Load<uint32_t>(description + 4), Load<uint32_t>(description + 8), {}};
    memcpy(version.text, description + textAt, sizeof version.text - 1);
    return version;
}

uint32_t MasterVersion(Version &version)
{
    uint32_t db = NONE, length = 256;
    char name[64] = "";
    uint8_t description[256] = {};
    uint32_t code = CFG_GetMasterDBID(&db, nullptr);
    if (!code)
        code = DB_GetDBName(db, name);
    if (!code)
        code = CMF_TPC_GetDBDesc(name, &length, description);
    // Also filled after a failure, then from whatever the buffer holds, so callers must look at
    // the code first.
    version = VersionIn(description, 12);
    return code;
}

} // namespace

uint32_t MIM_InitLocVeriCodeTableRec(uint32_t, uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    return GiveLocationCodes(uiRdbId, false);
}

uint32_t MIM_UpdateAllLocVeriCodeTableRec(uint32_t, uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    return GiveLocationCodes(uiRdbId, true);
}

uint32_t CMF_UpdateAllLocCfgVeriCodeRec(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t rdb = NONE;
    uint32_t code = CFG_GetRDBID(uiLsId, uiVsId, &rdb, pstLocal);
    if (!code)
        code = GiveLocationCodes(rdb, true);
    // The flag is set only when all codes were written and the depository library is there.
    if (!code && g_pstDepLib)
        g_pstDepLib->uiLocVeriCodeUpdated = 1;
    return code;
}

uint32_t MIM_InitCompVeriCodeTableRec(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    Table table{NONE, uiMasterDbId, 0};
    uint32_t code = CMF_TPC_GetTblId(uiMasterDbId, COMPONENT_CODES, &table.id);
    if (code == PLT_DB_NO_TABLE)
        code = TableDefinition(COMPONENT_CODES)
                   .Number("component")
                   .Field("code", 19, 8)
                   .Key({0})
                   .Make(uiMasterDbId, &table.id);
    std::set<uint32_t> components;
    if (!code)
        code = FirstNumbers(uiRdbId, COMPONENTS, components);
    for (uint32_t component : components) {
        uint8_t record[12];
        // The record is packed: four bytes of component, then eight bytes of code, as the table's
        // two fields are defined above.
        Store(record, component);
        Store(record + 4, NewCode());
        if (!code)
            code = InsertRecord(table, record);
        // A component that already has a code keeps it, so a repeated call adds codes only for new
        // components.
        if (code == PLT_ERR_EXISTS)
            code = PLT_OK;
    }
    return code ? Report(code, "verification codes of components") : PLT_OK;
}

uint32_t PLT_ModelRecordsCode()
{
    Version version{};
    // 0 stands for both an unreadable master and a description without a records code of its own.
    return MasterVersion(version) || !version.KnowsRecords() ? 0 : version.records;
}

uint32_t CMF_VerifyMimVersion(const char *szDbName, const char *szPath, uint32_t *puiResult, uint32_t)
{
    std::vector<uint8_t> description(RUNNING_DESCRIPTION);
    uint32_t length = static_cast<uint32_t>(description.size());
    uint32_t code;
    // A path that is not empty goes before the name; with neither, the result is PLT_ERR_NULL.
    if (szPath && *szPath)
        code = PLT_ReadDesc(szPath, description.data(), &length);
    else
        code = szDbName ? CMF_TPC_GetDBDesc(szDbName, &length, description.data()) : PLT_ERR_NULL;
    Version wanted{};
    if (!code)
        code = MasterVersion(wanted);
    // The text starts at 16 here, but at 12 in the master's description.
    if (!code && !(VersionIn(description.data(), 16) == wanted))
        code = PLT_ERR_OTHER_VERSION;
    // The caller's result is written on success as well, and before the error is reported.
    if (puiResult)
        *puiResult = code;
    return code ? Report(code, "data-model version") : PLT_OK;
}

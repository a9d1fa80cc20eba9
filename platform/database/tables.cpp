// Tables: making them, and what they say of themselves.
#include <utility>

#include "platform/database/database.h"
#include "platform/database/registry.h"
#include "platform/system/system.h"

using namespace database;

namespace
{

// Bytes of a table name with its closing zero. It is also the distance between names in the block
// of CMF_DBInfo_GetAllTableName.
constexpr size_t TABLE_NAME = 16;

// Runs the call on a table of the database itself, as no candidate is named to Open; when Open
// fails, its code is returned and the call never runs. The default argument is evaluated where
// WithTable is called, so function names the public function and not this helper.
template <class Call>
uint32_t WithTable(uint32_t database, uint16_t table, Call call, const char *function = __builtin_FUNCTION())
{
    return Guarded(
        database,
        [&](Store &store) -> uint32_t {
            View view;
            uint32_t ret = store.Open(PLT_DB_NONE, database, table, view);
            return ret ? ret : call(*view.table);
        },
        function);
}

// Adds nothing until the definition has made a layout and both its name and its number are free. A
// caller that gets an error finds the tables as they were.
uint32_t Create(Database &database, uint16_t id, const CMF_DB_TBLDEF &def)
{
    std::shared_ptr<const Layout> layout;
    if (uint32_t ret = Layout::Make(def, layout))
        return ret;
    if (database.FindTable(layout->name) || database.FindTable(id))
        return PLT_ERR_EXISTS;
    // The lookup by a new number makes the entry, with no records and nextNumber at 1.
    Table &table = database.content.tables[id];
    table.id = id;
    table.layout = std::move(layout);
    return 0;
}

// Copies the closing zero too and cuts nothing off, so out must have room for the whole name.
void CopyTableName(const Table &table, char *out)
{
    memcpy(out, table.layout->name.c_str(), table.layout->name.size() + 1);
}

// A zeroed block for the caller, who frees it with any of the free functions.
template <class T> T *NewBlock(size_t bytes)
{
    void *block = CMF_MallocInit(nullptr, static_cast<uint32_t>(bytes), __FILE__, __LINE__);
    if (!block)
        throw std::bad_alloc();
    return static_cast<T *>(block);
}

} // namespace

uint32_t CMF_TPC_CreateTbl(uint32_t uiDbId, const CMF_DB_TBLDEF *pstDef, uint16_t *pusTblId)
{
    if (!pstDef || !pusTblId)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) -> uint32_t {
        // Wider than a table number on purpose: a 16-bit counter would go from 65535 back to 0 and
        // the search would never end when all are taken. Numbers of dropped tables are found
        // again: with 1001 and 1003 in use, the next table gets 1002.
        uint32_t id = FIRST_FREE_TABLE;
        while (id <= UINT16_MAX && database.FindTable(static_cast<uint16_t>(id)))
            ++id;
        if (id > UINT16_MAX)
            return PLT_DB_TABLE_FULL;
        // The caller's number is written only after this succeeds, so it keeps its old value on an
        // error.
        if (uint32_t ret = Create(database, static_cast<uint16_t>(id), *pstDef))
            return ret;
        *pusTblId = static_cast<uint16_t>(id);
        return 0;
    });
}

uint32_t PLT_CreateTblById(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_TBLDEF *pstDef)
{
    if (!pstDef)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) { return Create(database, usTblId, *pstDef); });
}

uint32_t PLT_SetTblTemporary(uint32_t uiDbId, uint16_t usTblId)
{
    return WithTable(uiDbId, usTblId, [](Table &table) -> uint32_t {
        // The layout is shared and const, and a copy of the table may hold the same one. So a
        // changed copy takes its place, and other holders go on with the layout they have.
        auto layout = std::make_shared<Layout>(*table.layout);
        layout->temporary = true;
        table.layout = std::move(layout);
        return 0;
    });
}

// The table's records go with it, but rows and tree nodes that a snapshot shares live on until
// their last owner lets go.
uint32_t CMF_TPC_DropTbl(uint32_t uiDbId, uint16_t usTblId)
{
    return WithDatabase(uiDbId, [&](Store &, Database &database) -> uint32_t {
        return database.content.tables.erase(usTblId) ? 0 : PLT_DB_NO_TABLE;
    });
}

uint32_t CMF_TPC_GetTblId(uint32_t uiDbId, const char *pcTblName, uint16_t *pusTblId)
{
    if (!pcTblName || !pusTblId)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) -> uint32_t {
        // Reads at most 16 bytes, so a name that fills its whole buffer without a closing zero is
        // not read beyond it.
        const Table *table = database.FindTable(std::string_view(pcTblName, strnlen(pcTblName, TABLE_NAME)));
        if (!table)
            return PLT_DB_NO_TABLE;
        *pusTblId = table->id;
        return 0;
    });
}

uint32_t CMF_DBGetTblId(uint32_t uiDbId, const char *pcTblName, uint16_t *pusTblId)
{
    return CMF_TPC_GetTblId(uiDbId, pcTblName, pusTblId);
}

// Only the database of the reference counts here; its candidate is not looked at, since tables
// belong to the database.
uint32_t CMF_DBInfo_GetTableId(const CMF_DB_REF *pstRef, const char *pcTblName, uint16_t *pusTblId)
{
    return pstRef ? CMF_TPC_GetTblId(pstRef->uiDbId, pcTblName, pusTblId) : PLT_ERR_NULL;
}

uint32_t CMF_TPC_GetTblCount(uint32_t uiDbId, uint32_t *puiNum)
{
    if (!puiNum)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) -> uint32_t {
        *puiNum = static_cast<uint32_t>(database.content.tables.size());
        return 0;
    });
}

uint32_t CMF_DBGetTblNum(uint32_t uiDbId, uint32_t *puiNum)
{
    return CMF_TPC_GetTblCount(uiDbId, puiNum);
}

uint32_t CMF_DBInfo_GetTableCount(const CMF_DB_REF *pstRef, uint32_t *puiNum)
{
    return pstRef ? CMF_TPC_GetTblCount(pstRef->uiDbId, puiNum) : PLT_ERR_NULL;
}

// Each pointer in ppcNames must lead to room for a whole name. Tables beyond the given room are
// left out without an error: with 5 tables and room for 3, the first 3 names are written and
// *puiNum stays 3. CMF_TPC_GetTblCount tells how much room is needed.
uint32_t CMF_TPC_GetTblNames(uint32_t uiDbId, uint32_t *puiNum, char **ppcNames)
{
    if (!puiNum || !ppcNames)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) -> uint32_t {
        uint32_t count = 0;
        for (const auto &[id, table] : database.content.tables)
            if (count < *puiNum)
                CopyTableName(table, ppcNames[count++]);
        *puiNum = count;
        return 0;
    });
}

uint32_t CMF_DBInfo_GetTableNames(const CMF_DB_REF *pstRef, uint32_t *puiNum, char **ppcNames)
{
    return pstRef ? CMF_TPC_GetTblNames(pstRef->uiDbId, puiNum, ppcNames) : PLT_ERR_NULL;
}

// As CMF_TPC_GetTblNames, but the names go into one array of 16-byte rows instead of through
// separate pointers.
uint32_t DB_GetTblNamesAndCount(uint32_t uiDbId, uint32_t *puiNum, char (*pacNames)[16])
{
    if (!puiNum || !pacNames)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) -> uint32_t {
        uint32_t count = 0;
        for (const auto &[id, table] : database.content.tables)
            if (count < *puiNum)
                CopyTableName(table, pacNames[count++]);
        *puiNum = count;
        return 0;
    });
}

uint32_t CMF_DBInfo_GetAllTableName(const CMF_DB_REF *pstRef, uint32_t *puiNum, char (**ppacNames)[16])
{
    if (!pstRef || !puiNum || !ppacNames)
        return PLT_ERR_NULL;
    return WithDatabase(pstRef->uiDbId, [&](Store &, Database &database) -> uint32_t {
        size_t count = database.content.tables.size();
        // Three tables take 48 bytes, the second name starting at byte 16. A database without
        // tables gives a null block and a count of 0. Both outputs are set after the copying, so a
        // failed allocation leaves them alone.
        char(*names)[16] = count ? NewBlock<char[16]>(count * TABLE_NAME) : nullptr;
        size_t at = 0;
        for (const auto &[id, table] : database.content.tables)
            CopyTableName(table, names[at++]);
        *ppacNames = names;
        *puiNum = static_cast<uint32_t>(count);
        return 0;
    });
}

// With a candidate in uiCdbId the number of records is the one that the candidate sees;
// PLT_DB_NONE asks the database itself.
uint32_t CMF_TPC_GetTblInfo(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo)
{
    if (!pstInfo)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        View view;
        if (uint32_t ret = store.Open(uiCdbId, uiDbId, usTblId, view))
            return ret;
        const Layout &layout = view.Form();
        // Filled here and copied out at the end, so the caller never gets a half-written answer.
        CMF_DB_TBLINFO info{};
        CopyTableName(*view.table, info.acName);
        info.uiMaxRec = layout.maxRecords;
        // Goes through all changes of a candidate, so its cost grows with them; for the database
        // itself it is a stored size.
        info.uiActRec = static_cast<uint32_t>(view.Count());
        info.uiRecLen = layout.length;
        info.usFieldNum = static_cast<uint16_t>(layout.fields.size());
        // Counts the key's index too, as layout.key is a position in this same list.
        info.usIndexNum = static_cast<uint16_t>(layout.indexes.size());
        *pstInfo = info;
        return 0;
    });
}

uint32_t CMF_DBGetTblInfo(uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo)
{
    return CMF_TPC_GetTblInfo(PLT_DB_NONE, uiDbId, usTblId, pstInfo);
}

// A plain reference reads the database itself, even when it also carries a candidate's number.
uint32_t CMF_DBInfo_GetTableInfo(const CMF_DB_REF *pstRef, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo)
{
    return pstRef ? CMF_TPC_GetTblInfo(pstRef->bPlain ? PLT_DB_NONE : pstRef->uiCdbId, pstRef->uiDbId, usTblId, pstInfo)
                  : PLT_ERR_NULL;
}

uint32_t TPC_GetTblInfo(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, CMF_DB_TBLINFO *pstInfo)
{
    return CMF_TPC_GetTblInfo(uiCdbId, uiDbId, usTblId, pstInfo);
}

uint32_t CMF_DBInfo_GetAllFields(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum, CMF_DB_FIELD *pstFields)
{
    if (!pstRef || !puiNum || !pstFields)
        return PLT_ERR_NULL;
    return WithTable(pstRef->uiDbId, usTblId, [&](const Table &table) -> uint32_t {
        // The count is cut to the smaller of room and fields before copying: room for 10 and 4
        // fields gives 4, room for 2 gives the first 2.
        const std::vector<Field> &fields = table.layout->fields;
        *puiNum = std::min(*puiNum, static_cast<uint32_t>(fields.size()));
        std::copy_n(fields.begin(), *puiNum, pstFields);
        return 0;
    });
}

uint32_t CMF_DBInfo_GetAllIndices(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum,
                                  CMF_DB_INDEX *pstIndices)
{
    if (!pstRef || !puiNum || !pstIndices)
        return PLT_ERR_NULL;
    return WithTable(pstRef->uiDbId, usTblId, [&](const Table &table) -> uint32_t {
        const std::vector<CMF_DB_INDEX> &indexes = table.layout->indexes;
        *puiNum = std::min(*puiNum, static_cast<uint32_t>(indexes.size()));
        std::copy_n(indexes.begin(), *puiNum, pstIndices);
        return 0;
    });
}

// Lays the header, the fields and, if the table has one, the key's index behind each other in one
// block. The pointers in the header lead into that block, so a single free releases everything and
// they must not be freed by themselves.
uint32_t MIM_LIB_GetTblInfo(uint32_t uiDbId, uint16_t usTblId, MIM_TBL_INFO **ppstInfo)
{
    if (!ppstInfo)
        return PLT_ERR_NULL;
    return WithTable(uiDbId, usTblId, [&](const Table &table) -> uint32_t {
        const Layout &layout = *table.layout;
        bool keyed = layout.key != Layout::NO_INDEX;
        size_t fieldBytes = layout.fields.size() * sizeof(CMF_DB_FIELD);
        size_t bytes = sizeof(MIM_TBL_INFO) + fieldBytes + (keyed ? sizeof(CMF_DB_INDEX) : 0);
        auto *info = NewBlock<MIM_TBL_INFO>(bytes);
        info->uiFieldNum = static_cast<uint32_t>(layout.fields.size());
        info->pstFields = reinterpret_cast<CMF_DB_FIELD *>(info + 1);
        std::copy(layout.fields.begin(), layout.fields.end(), info->pstFields);
        if (keyed) {
            // Stands right behind the last field: with 3 fields at pstFields + 3. Without a key
            // the pointer stays null, because the block came zeroed.
            info->pstPrimary = reinterpret_cast<CMF_DB_INDEX *>(info->pstFields + info->uiFieldNum);
            *info->pstPrimary = layout.indexes[layout.key];
        }
        *ppstInfo = info;
        return 0;
    });
}

uint32_t DB_CheckDBAllRelDes(uint32_t uiDbId, uint16_t *pusTblIds, uint32_t *puiNum)
{
    if (!pusTblIds || !puiNum)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &db) -> uint32_t {
        // Takes the room out and starts the same variable at 0, so that it serves as the position
        // for the next number and as the final count.
        const uint32_t room = std::exchange(*puiNum, 0);
        // The room is tested before Fit, which walks through all records of a table; once the list
        // is full, no further table is measured.
        for (const auto &[id, table] : db.content.tables)
            if (*puiNum < room && !table.rows.Fit(*table.layout))
                pusTblIds[(*puiNum)++] = id;
        return 0;
    });
}

// Bits 28 to 30 of the class become bits 13 to 15 of the table number, and the lowest 13 bits stay
// where they are; the others are dropped. So 0x10000005 gives 0x2000 | 0x0005 = 0x2005. This is
// arithmetic only and does not tell whether such a table exists.
uint16_t CMF_GetTabIdByClassId(uint32_t uiClassId)
{
    return static_cast<uint16_t>(((uiClassId >> 15) & 0xE000) | (uiClassId & 0x1FFF));
}

// What displays and the comparison of two boards ask of databases, and a few switches that
// several components of the process look at.
#include <zlib.h>

#include <atomic>

#include "platform/database/database.h"
#include "platform/database/registry.h"
#include "platform/database/watch.h"

using namespace database;

namespace
{

// Brings a 32-bit CRC down to 16 bits by combining its halves, so that both count: 0x12345678
// gives 0x5678 ^ 0x1234 = 0x444c.
uint16_t Fold(uLong crc)
{
    return static_cast<uint16_t>(crc ^ (crc >> 16));
}

// Records of a table have one length and keys of much the same, so that one tells of all.
DBDBG_USAGE UsageOf(const Table &table)
{
    const Tree<Row> &rows = table.rows.byKey;
    DBDBG_USAGE usage{};
    usage.uiSchema = static_cast<uint32_t>(sizeof table + table.layout->fields.size() * sizeof(Field) +
                                           table.layout->indexes.size() * sizeof(CMF_DB_INDEX));
    // An empty tree has no first row and leaves the figure at 0. Otherwise 100 records of 40 bytes
    // count as 4,000.
    if (const Row *first = Tree<Row>::Cursor(rows).Get())
        usage.uiRecords = static_cast<uint32_t>(rows.Size() * first->Size());
    for (const Tree<Row> &index : table.rows.byIndex)
        if (const Row *first = Tree<Row>::Cursor(index).Get())
            usage.uiIndexes += static_cast<uint32_t>(index.Size() * first->Size());
    return usage;
}

DBDBG_USAGE UsageOf(const Database &database)
{
    DBDBG_USAGE sum{};
    for (const auto &[id, table] : database.content.tables) {
        DBDBG_USAGE usage = UsageOf(table);
        sum.uiSchema += usage.uiSchema;
        sum.uiRecords += usage.uiRecords;
        sum.uiIndexes += usage.uiIndexes;
    }
    // Tables leave uiOther at 0. The database's own object and its description are added once
    // here, so a database's size is more than the sum of its tables.
    sum.uiOther = static_cast<uint32_t>(sizeof database + database.content.description.size());
    return sum;
}

uint32_t Sum(const DBDBG_USAGE &usage)
{
    return usage.uiSchema + usage.uiRecords + usage.uiIndexes + usage.uiOther;
}

// Atomic because they are set and read without the store's lock.
std::atomic<bool> g_bPlainText, g_bQuickRestore, g_bBatchBackupEnd;

} // namespace

// Two kinds of CRC come from one walk: a record's starts from 0, while the table's runs on from
// record to record and so depends on their order. The running value stays at 32 bits and is folded
// after the last record.
uint32_t CMF_TPC_GetTableCRC(uint32_t uiDbId, uint16_t usTblId, uint32_t, uint32_t, CMF_DB_TBLCRC *pstCrc)
{
    if (!pstCrc)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        View view;
        if (uint32_t ret = store.Open(PLT_DB_NONE, uiDbId, usTblId, view))
            return ret;
        const Tree<Row> &rows = view.table->rows.byKey;
        // Tested before the first write. uiBufLen is in bytes, so 10 bytes take five CRCs and a
        // table of six records is refused. An empty table needs no buffer at all.
        if (rows.Size() && (!pstCrc->pusRecCrc || pstCrc->uiBufLen / sizeof(uint16_t) < rows.Size()))
            return PLT_ERR_ARGUMENT;
        uLong table = 0;
        uint32_t number = 0;
        for (Tree<Row>::Cursor at(rows); at.Get(); at.Next()) {
            Record record = at.Get()->Get();
            table = crc32_z(table, record.data(), record.size());
            pstCrc->pusRecCrc[number++] = Fold(crc32_z(0, record.data(), record.size()));
        }
        pstCrc->usTblCrc = Fold(table);
        pstCrc->uiRecNum = number;
        pstCrc->usRecLen = static_cast<uint16_t>(view.Form().length);
        return 0;
    });
}

uint32_t DBDBG_GetDbMemUsageStats(uint32_t uiDbId, DBDBG_USAGE *pstUsage)
{
    if (!pstUsage)
        return PLT_ERR_NULL;
    return WithDatabase(uiDbId, [&](Store &, Database &database) -> uint32_t {
        *pstUsage = UsageOf(database);
        return 0;
    });
}

uint32_t DBDBG_GetDbMemSize(uint32_t uiDbId, uint32_t *puiBytes)
{
    DBDBG_USAGE usage;
    if (!puiBytes)
        return PLT_ERR_NULL;
    uint32_t ret = DBDBG_GetDbMemUsageStats(uiDbId, &usage);
    // usage is declared without values and filled when the call succeeds, so it must not be summed
    // otherwise.
    if (!ret)
        *puiBytes = Sum(usage);
    return ret;
}

uint32_t DBDBG_GetTblMemSize(uint32_t uiDbId, uint16_t usTblId, uint32_t *puiBytes)
{
    if (!puiBytes)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        View view;
        uint32_t ret = store.Open(PLT_DB_NONE, uiDbId, usTblId, view);
        if (!ret)
            *puiBytes = Sum(UsageOf(*view.table));
        return ret;
    });
}

uint32_t DBDBG_GetCommResourceInfo(DBDBG_RESOURCE *pstInfo)
{
    if (!pstInfo)
        return PLT_ERR_NULL;
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        uint32_t bytes = 0;
        for (const auto &[id, database] : store.databases)
            bytes += Sum(UsageOf(database));
        auto used = static_cast<uint32_t>(store.candidates.size());
        // The room follows from the number of databases. The subtraction below is unsigned and
        // relies on there being no more candidates than this.
        auto room = static_cast<uint32_t>(store.databases.size()) * MAX_CANDIDATES;
        *pstInfo = {bytes, room, used, used, room - used};
        return 0;
    });
}

uint32_t DBDBG_GetLastErrorInfo(uint32_t uiDbId, char *pcText, uint32_t uiSize)
{
    if (!pcText || !uiSize)
        return PLT_ERR_NULL;
    // Held to the end, because the pointer from Find is used up to the formatting of the text.
    std::lock_guard lock(Store::Get().mutex);
    const Database *database = Store::Get().Find(uiDbId);
    if (!database || !database->lastError)
        return PLT_ERR_NOT_FOUND;
    int length = snprintf(pcText, uiSize, "%s: 0x%08x", database->lastFailed, database->lastError);
    // snprintf returns the length of the whole text without its zero, so a text of 20 characters
    // needs a size of 21. With less, the buffer holds a cut but terminated text.
    return length < static_cast<int>(uiSize) ? 0 : PLT_ERR_ARGUMENT;
}

// ---- Switches ---------------------------------------------------------------------------

void SYSDT_SetHavePlainTextFlag(void)
{
    g_bPlainText = true;
}

void SYSDT_ReSetHavePlainTextFlag(void)
{
    g_bPlainText = false;
}

uint32_t SYSDT_GetHavePlainTextFlag(void)
{
    return g_bPlainText;
}

void CMF_SetQuickRestore(uint32_t bOn)
{
    g_bQuickRestore = bOn != 0;
}

bool CMF_IsQuickRestore(void)
{
    return g_bQuickRestore;
}

void CMF_SetSystemDataBatchBakEndState(uint32_t bEnd)
{
    // Set before TellOfCopy, so that whatever the call reaches already reads the new state.
    // Clearing the flag tells nobody.
    g_bBatchBackupEnd = bEnd != 0;
    if (bEnd)
        database::TellOfCopy();
}

bool CMF_IsSystemDataBatchBakEnd(void)
{
    return g_bBatchBackupEnd;
}

/*
 * Hands out the numbers of new objects, class by class, and remembers which candidate took which.
 * A counter holds a class's next number; the book lists the numbers taken by candidates that are
 * still open. Taking a number raises the counter and books it. A commit forgets the candidate's
 * page and writes the changed counters to the running database, while a drop lowers the counters
 * again where it can. Counters are loaded from that table at a restore, and pages and counters can
 * be sent to the standby. The stores have no lock of their own here, so calls must not overlap.
 */
#include "platform/model/index.h"

#include <algorithm>
#include <map>

#include "platform/depository/depository.h"
#include "platform/depository/made_index.h"
#include "platform/model/class_block.h"
#include "platform/model/displays.h"
#include "platform/model/owner.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

// The running database's table of counters. Its number is none that a class of the system has.
constexpr char COUNTER_TABLE[] = "sysindexmng";
constexpr uint16_t COUNTER_TABLE_ID = 8190;
constexpr uint16_t REFRESH_TABLE_ID = 50;

// Numbers begin at 1, which leaves 0 free to mean "no number", as in PLT_TakeIndexAgain.
struct Counter {
    uint32_t next = 1;
    bool known = false;   // false: the class's table may hold higher numbers
    bool changed = false; // since it was last written; the class is in g_changed then
};
using Page = std::map<uint32_t, std::vector<uint32_t>>; // numbers by class, ascending

std::map<uint32_t, Counter> g_counters; // by class
std::vector<uint32_t> g_changed;        // classes, so that a commit writes no more than it must
std::map<uint32_t, Page> g_book;        // by candidate

Table ClassTable(const MIM_CLASS_INFO &info, uint32_t cdb, uint32_t db)
{
    return {cdb, db, info.usTblId};
}
// The number stands in the last of the two additional columns: with 5 fields the table has columns
// 0 to 6, and this gives 6.
uint8_t IndexField(const MIM_CLASS_INFO &info)
{
    return static_cast<uint8_t>(info.usFieldNum + 1);
}

// Changes of the counter go through here, so that a class enters g_changed once, however often its
// counter moves before the next save.
void SetNext(uint32_t cid, Counter &counter, uint32_t next)
{
    counter.next = next;
    if (!counter.changed)
        g_changed.push_back(cid);
    counter.changed = true;
}

// Moves the counter up, not down: with next 5, a used 7 makes it 8 and a used 3 leaves it. NONE is
// no real number and is passed over.
void Raise(uint32_t cid, Counter &counter, uint32_t used)
{
    if (used >= counter.next && used != NONE)
        SetNext(cid, counter, used + 1);
}

// Raises the counter above every number in the class's table.
uint32_t CountTable(Counter &counter, uint32_t rdb, const MIM_CLASS_INFO &info)
{
    uint32_t code = ForEach(ClassTable(info, NONE, rdb), nullptr, [&](std::span<const uint8_t> row) -> uint32_t {
        if (!RowFits(info, row.size()))
            return PLT_ERR_DOES_NOT_FIT;
        Raise(info.uiCid, counter, Row(info, row.data()).Index());
        return PLT_OK;
    });
    // A class without a table has no objects, so it counts as known. After another failure it
    // stays unknown, and the next PLT_TakeIndex counts again.
    counter.known = code == PLT_OK || code == PLT_DB_NO_TABLE;
    return code == PLT_DB_NO_TABLE ? PLT_OK : code;
}

// Gives numbers back as far as they are the highest of the class and `gone` says so.
template <class Gone> void GiveBack(uint32_t cid, std::vector<uint32_t> &taken, Gone gone)
{
    Counter &counter = g_counters[cid];
    // The list is ascending, so the check runs from its end and stops at the first number that is
    // not just below the counter. With next 8 and {4, 6, 7}, 7 and 6 go back and next becomes 6,
    // but 4 stays, because 5 may belong to somebody else. The callback comes last, as it may have
    // to search the database.
    while (!taken.empty() && taken.back() == counter.next - 1 && gone(taken.back())) {
        SetNext(cid, counter, counter.next - 1);
        taken.pop_back();
    }
}

void Book(uint32_t cdb, uint32_t cid, uint32_t number)
{
    std::vector<uint32_t> &taken = g_book[cdb][cid];
    // Keeps the list ascending and free of duplicates, which GiveBack and the binary search in
    // PLT_TakeIndexAgain rely on.
    auto place = std::lower_bound(taken.begin(), taken.end(), number);
    if (place == taken.end() || *place != number)
        taken.insert(place, number);
    Raise(cid, g_counters[cid], number);
}

// Whether a record has the number, as one sees it in the candidate.
bool HasRecord(const MIM_CLASS_INFO &info, uint32_t cdb, uint32_t rdb, uint32_t number)
{
    Where where;
    where.Is(IndexField(info), number);
    uint32_t count = 0;
    // A failed count is taken as "has one": a number is better lost than given to two objects.
    return CountRecords(ClassTable(info, cdb, rdb), where, count) != PLT_OK || count != 0;
}

// The record is stored as its raw bytes, so the struct must match the columns made in
// FindCounterTable. Class and virtual system form the key, and an existing row is replaced.
uint32_t WriteCounter(uint32_t db, uint16_t table, const MIM_IDXMNG_REC &record)
{
    Where key;
    key.Is(0, record.uiCid).Is(1, record.uiVsId);
    return InsertOrReplace({NONE, db, table}, {reinterpret_cast<const uint8_t *>(&record), sizeof record}, key);
}

// With make unset, PLT_DB_NO_TABLE reaches the caller, who can treat the missing table as an empty
// one.
uint32_t FindCounterTable(uint32_t db, uint16_t &table, bool make)
{
    uint32_t code = CMF_TPC_GetTblId(db, COUNTER_TABLE, &table);
    if (code != PLT_DB_NO_TABLE || !make)
        return code;
    table = COUNTER_TABLE_ID;
    return TableDefinition(COUNTER_TABLE).Number("class").Number("vs").Number("next").Key({0, 1}).Make(db, table);
}

// With all set, each known counter is written, as a database that has none of them yet needs it.
// Otherwise the changed ones suffice, and with none changed the database is not touched.
uint32_t SaveCounters(uint32_t db, bool all)
{
    if (!all && g_changed.empty())
        return PLT_OK;
    uint16_t table = 0;
    uint32_t code = FindCounterTable(db, table, true);
    auto save = [&](uint32_t cid) {
        Counter &counter = g_counters[cid];
        code = WriteCounter(db, table, {cid, 0, counter.next});
        if (!code)
            counter.changed = false;
        return code == PLT_OK;
    };
    if (!code && all)
        for (const auto &[cid, counter] : g_counters)
            if (!save(cid))
                break;
    // A class leaves the list after its counter was written. When a write fails, that class and
    // the rest wait for the next save.
    if (!code && !all)
        while (!g_changed.empty() && save(g_changed.back()))
            g_changed.pop_back();
    if (code)
        return Report(code, "save the counters");
    g_changed.clear();
    return PLT_OK;
}

uint32_t LoadCounters(uint32_t rdb)
{
    // What is loaded here starts as not known, so the first PLT_TakeIndex of a class still counts
    // its table and the higher value wins: a stored 10 and a highest number 12 in the table give
    // 13.
    g_counters.clear();
    g_changed.clear();
    uint16_t table = 0;
    uint32_t code = FindCounterTable(rdb, table, true);
    if (code)
        return Report(code, "table of the counters");
    return ForEach({NONE, rdb, table}, nullptr, [](std::span<const uint8_t> record) -> uint32_t {
        if (record.size() != sizeof(MIM_IDXMNG_REC))
            return PLT_ERR_DOES_NOT_FIT;
        auto counter = Load<MIM_IDXMNG_REC>(record.data());
        // Rows of class 0 belong to virtual systems (CMF_InitVRIndex) and are no counters. A
        // stored 0 becomes 1, because 0 is not handed out. The plus passes std::max a value and
        // not a reference into the record.
        if (counter.uiCid)
            g_counters[counter.uiCid].next = std::max(+counter.uiNext, 1u);
        return PLT_OK;
    });
}

} // namespace

// One counter serves all candidates, so two of them that are open at once do not get the same
// number. The new value stays in memory until a commit saves it.
uint32_t PLT_TakeIndex(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiCid, uint32_t *puiIndex)
{
    if (!puiIndex)
        return Report(PLT_ERR_NULL, "index");
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(uiCid);
    if (!info)
        return Report(PLT_ERR_NOT_FOUND, "class of an index");
    Counter &counter = g_counters[uiCid];
    if (!counter.known)
        if (uint32_t code = CountTable(counter, uiRdbId, *info))
            return Report(code, "count the class");
    // NONE itself is not handed out, since it means "no number" elsewhere.
    if (counter.next == NONE)
        return Report(PLT_ERR_FULL, "no number is left");
    *puiIndex = counter.next;
    SetNext(uiCid, counter, counter.next + 1);
    // Appending keeps the list ascending as long as the counter stands above what is booked.
    // Without a candidate nothing is booked, so no drop can give the number back.
    if (uiCdbId != NONE)
        g_book[uiCdbId][uiCid].push_back(*puiIndex);
    return PLT_OK;
}

// Tries to give an object the number it had before. Without an old number or a candidate, it takes
// a new one; an unknown class or a null pointer also goes to PLT_TakeIndex, which reports it.
uint32_t PLT_TakeIndexAgain(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiCid, uint32_t uiOld, uint32_t *puiIndex)
{
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(uiCid);
    if (!uiOld || uiCdbId == NONE || !info || !puiIndex)
        return PLT_TakeIndex(uiCdbId, uiRdbId, uiCid, puiIndex);
    // Another candidate may hold the number for an object that this one cannot see. The
    // candidate's own booking is no obstacle; there, the search for a record decides.
    for (const auto &[cdb, page] : g_book)
        if (auto taken = page.find(uiCid);
            cdb != uiCdbId && taken != page.end() && std::ranges::binary_search(taken->second, uiOld))
            return PLT_ERR_EXISTS;
    if (HasRecord(*info, uiCdbId, uiRdbId, uiOld))
        return PLT_ERR_EXISTS;
    Book(uiCdbId, uiCid, uiOld);
    *puiIndex = uiOld;
    return PLT_OK;
}

// For a number that was chosen elsewhere: it raises the counter past it but books nothing, so a
// drop does not give it back.
uint32_t PLT_NoteIndex(uint32_t, uint32_t uiCid, uint32_t uiIndex)
{
    Raise(uiCid, g_counters[uiCid], uiIndex);
    return PLT_OK;
}

// pValue holds a u32 class and then the name, hence at least 5 bytes. pDst needs room for 4 bytes;
// *pusDstLen is written but not read as a limit.
uint32_t CMF_QueryIndexByName(uint32_t uiCdbId, uint32_t uiDbId, uint32_t uiVsId, const void *pValue,
                              uint16_t usValueLen, void *pDst, uint16_t *pusIndex, uint16_t *pusDstLen,
                              CFG_LOCAL_DATA *)
{
    if (!pValue || !pDst || !pusIndex || !pusDstLen)
        return Report(PLT_ERR_NULL, "name");
    if (usValueLen < 5)
        return Report(PLT_ERR_ARGUMENT, "length of a name");
    auto *value = static_cast<const uint8_t *>(pValue);
    uint32_t cid = Load<uint32_t>(value);
    const char *text = reinterpret_cast<const char *>(value + 4);
    // The name may come without a terminator, so the search for its end stops at the given length:
    // 12 bytes leave at most 8 for the name.
    std::string_view name(text, strnlen(text, usValueLen - 4u));

    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
    const MIM_FIELD_INFO *field = info ? FieldOf(*info, info->usNameFid) : nullptr;
    // The class needs a text field for its name, and a name must be shorter than that field.
    // Others cannot match, so the database is not asked.
    if (!field || field->ucType != PLT_TYPE_TEXT || name.size() >= field->usLen) {
        NoteUnknownName();
        return PLT_ERR_NOT_FOUND;
    }
    Where where;
    where.Bytes(static_cast<uint8_t>(field->usFid), {value + 4, name.size()});
    if (info->usVsFid)
        where.Is(static_cast<uint8_t>(info->usVsFid), uiVsId);
    uint32_t index = 0;
    // Just the number's column is read, straight into index.
    CMF_DB_FIELDS only{1, {IndexField(*info)}};
    CMF_DB_RECBUF buffer{4, 1, 4, 4, reinterpret_cast<uint8_t *>(&index)};
    uint32_t code = CMF_TPC_SelectFirstRec(uiCdbId, uiDbId, info->usTblId, where, &only, &buffer);
    if (code) {
        NoteUnknownName();
        // To the caller, a class without a table looks like a class without such an object. Other
        // database errors keep their code.
        return code == PLT_DB_NO_TABLE ? PLT_ERR_NOT_FOUND : code;
    }
    NoteName(cid, index, name);
    Store(static_cast<uint8_t *>(pDst), index);
    *pusIndex = 0;
    *pusDstLen = 4;
    return PLT_OK;
}

uint32_t CMF_IndexCommit(uint16_t, uint32_t uiRdbId, uint32_t uiCdbId, uint32_t uiRestoring, CFG_LOCAL_DATA *)
{
    // The numbers now belong to committed objects, so the page goes without giving any back. While
    // restoring, the changed counters are not written and wait for a later commit.
    g_book.erase(uiCdbId);
    return uiRestoring ? PLT_OK : SaveCounters(uiRdbId, false);
}

uint32_t CMF_IndexDrop(uint16_t, uint32_t, uint32_t uiCdbId, CFG_LOCAL_DATA *)
{
    auto page = g_book.find(uiCdbId);
    if (page == g_book.end())
        return PLT_OK;
    // All the candidate's numbers count as gone, but just those at the top lower the counter. If
    // one candidate took 5 and another 6, dropping the first gives nothing back; dropping the
    // second then makes 6 the next number, and 5 stays a gap.
    for (auto &[cid, taken] : page->second)
        GiveBack(cid, taken, [](uint32_t) { return true; });
    g_book.erase(page);
    return PLT_OK;
}

// Gives back numbers while the candidate stays open, so each must first prove unused. What cannot
// go back remains booked.
uint32_t CMF_IndexReleaseForCfg(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    uint32_t cdb = NONE, rdb = NONE;
    if (uint32_t code = DEP_SessionGetDBID(usSessionId, &cdb, &rdb))
        return code;
    auto page = g_book.find(cdb);
    if (page == g_book.end())
        return PLT_OK;
    for (auto &[cid, taken] : page->second) {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
        if (!info)
            continue;
        GiveBack(cid, taken, [&](uint32_t number) {
            // The search uses the candidate's view, so an object that it has created but not
            // committed keeps its number. Numbers made by an edit are kept even without a record.
            return !HasRecord(*info, cdb, rdb, number) && !PLT_IsIndexMadeByEdit(usSessionId, info->uiCid, number);
        });
    }
    return PLT_OK;
}

// Unlike CMF_IndexDrop, this leaves the counters as they are: the numbers are forgotten and not
// given back.
uint32_t MIM_LIB_DeleteBookTblByCdbId(uint32_t uiCdbId, CFG_LOCAL_DATA *)
{
    g_book.erase(uiCdbId);
    return PLT_OK;
}

// Counts the tables again even for known counters, which can raise them but not lower them. A
// class that fails does not stop the others; the last error is returned.
uint32_t CMF_IndexCorrect(uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    const ClassBlock *block = Model();
    uint32_t result = PLT_OK;
    for (const MIM_CLASS_INFO &info : block ? block->Classes() : std::span<const MIM_CLASS_INFO>())
        if (KindOf(info.uiCid) == PLT_KIND_ORDINARY)
            if (uint32_t code = CountTable(g_counters[info.uiCid], uiRdbId, info))
                result = Report(code, info.acName);
    return result;
}

uint32_t MIM_LIB_IdxRestoreFromDB(uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    return LoadCounters(uiRdbId);
}

// Unlike MIM_LIB_IdxRestoreFromDB, this also forgets what the candidates had booked.
uint32_t MIM_LIB_IdxSlaveRestoreFromDB(uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    g_book.clear();
    return LoadCounters(uiRdbId);
}

uint32_t MIM_LIB_IdxSaveToDB(uint32_t, uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    return SaveCounters(uiDbId, true);
}

void MIM_LIB_IdxDestruct(void)
{
    g_book.clear();
    g_counters.clear();
    g_changed.clear();
}

// Marked as known so that the next PLT_TakeIndex begins at 1 without counting the table. The
// class's objects must therefore be gone by then, or their numbers would be given out again.
uint32_t MIM_LIB_IdxMngSecClearByCid(uint32_t, uint32_t uiCid, CFG_LOCAL_DATA *)
{
    Counter &counter = g_counters[uiCid];
    counter.known = true;
    SetNext(uiCid, counter, 1);
    return PLT_OK;
}

uint32_t MIM_LIB_ResetIndexInfoForTmpTbl(uint32_t uiRdbId, uint32_t uiCid, uint32_t, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    return MIM_LIB_IdxMngSecClearByCid(uiRdbId, uiCid, pstLocal);
}

uint32_t MIM_CreateIndexRefreshTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    uint32_t code = TableDefinition("indexrefresh")
                        .Number("package")
                        .Number("class")
                        .Number("field")
                        .Number("old")
                        .Number("new")
                        .Make(uiDbId, REFRESH_TABLE_ID);
    // A table that is already there is as good as a new one, so the call may be repeated.
    return code && code != PLT_ERR_EXISTS ? Report(code, "index refresh table") : PLT_OK;
}

namespace
{

// What one transfer to the standby sends, copied at its beginning.
struct Transfer {
    uint32_t next, count; // the records follow
};

template <class Record> uint32_t BeginTransfer(const std::vector<Record> &records, uint64_t &iteration)
{
    uint32_t bytes = static_cast<uint32_t>(sizeof(Transfer) + records.size() * sizeof(Record));
    auto *block = static_cast<uint8_t *>(QEB_Malloc_F(g_uiCmfMemPt, bytes, __FILE__, __LINE__));
    if (!block)
        return Report(PLT_ERR_MEMORY, "index records");
    Store(block, Transfer{0, static_cast<uint32_t>(records.size())});
    memcpy(block + sizeof(Transfer), records.data(), records.size() * sizeof(Record));
    // The address of the block travels as the caller's iteration value between calls, and 0 means
    // that no transfer is under way. The caller must go on until isEnd, because the block is freed
    // there.
    iteration = reinterpret_cast<uintptr_t>(block);
    return PLT_OK;
}

// Writes the next records that fit behind {u16 session, u16 count}.
template <class Record>
uint32_t GoOn(uint16_t session, uint16_t &length, uint8_t *out, uint64_t &iteration, uint8_t &isEnd)
{
    // length comes in as the room and goes out as the bytes written. With too little room for one
    // record the block is kept, so the call can be repeated with more.
    if (length < 4 + sizeof(Record))
        return Report(PLT_ERR_FULL, "index records");
    auto *block = reinterpret_cast<uint8_t *>(static_cast<uintptr_t>(iteration));
    auto transfer = Load<Transfer>(block);
    // With records of 12 bytes and room for 100, (100 - 4) / 12 gives 8 at a time, so 20 records
    // leave in parts of 8, 8 and 4.
    uint32_t count = std::min<uint32_t>(transfer.count - transfer.next, (length - 4u) / sizeof(Record));
    Store(out, session);
    Store(out + 2, static_cast<uint16_t>(count));
    memcpy(out + 4, block + sizeof(Transfer) + transfer.next * sizeof(Record), count * sizeof(Record));
    length = static_cast<uint16_t>(4 + count * sizeof(Record));
    transfer.next += count;
    isEnd = transfer.next == transfer.count;
    if (isEnd) {
        QEB_Free_F(block, __FILE__, __LINE__);
        iteration = 0;
    } else {
        Store(block, transfer);
    }
    return PLT_OK;
}

template <class Record, class Collect>
uint32_t Extract(uint16_t session, uint16_t *length, void *out, uint64_t *iteration, uint8_t *isEnd, Collect collect)
{
    if (!length || !out || !iteration || !isEnd)
        return Report(PLT_ERR_NULL, "index records");
    // The book is read at the first call alone; later calls go on with the copy, so changes made
    // in between do not disturb the transfer.
    if (!*iteration) {
        uint32_t cdb = NONE, rdb = NONE;
        if (uint32_t code = DEP_SessionGetDBID(session, &cdb, &rdb))
            return code;
        auto page = g_book.find(cdb);
        std::vector<Record> records;
        if (page != g_book.end())
            for (const auto &[cid, taken] : page->second)
                collect(records, cid, taken, cdb);
        // Without records no block is made and the iteration stays 0, so there is nothing to free.
        if (records.empty()) {
            *length = 0;
            *isEnd = 1;
            return PLT_OK;
        }
        if (uint32_t code = BeginTransfer(records, *iteration))
            return code;
    }
    return GoOn<Record>(session, *length, static_cast<uint8_t *>(out), *iteration, *isEnd);
}

} // namespace

uint32_t CMF_CreateIndexBookExtractNext(uint16_t usSessionId, uint16_t *pusLen, void *pOut, uint64_t *pullIter,
                                        uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    return Extract<MIM_IDXBOOK_REC>(usSessionId, pusLen, pOut, pullIter, pucIsEnd,
                                    [](auto &records, uint32_t cid, const auto &taken, uint32_t cdb) {
                                        for (uint32_t number : taken)
                                            records.push_back({cid, number, cdb});
                                    });
}

uint32_t CMF_CreateIndexMngExtractNext(uint16_t usSessionId, uint16_t *pusLen, void *pOut, uint64_t *pullIter,
                                       uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    return Extract<MIM_IDXMNG_REC>(usSessionId, pusLen, pOut, pullIter, pucIsEnd,
                                   [](auto &records, uint32_t cid, const auto &, uint32_t) {
                                       // One record for each class in which the candidate has
                                       // booked something, with the counter's present value; the
                                       // other classes are not sent.
                                       records.push_back({cid, 0, g_counters[cid].next});
                                   });
}

uint32_t CMF_BakRestoreIndexBookTbl(uint16_t usSessionId, uint16_t usCount, const void *pRecs, CFG_LOCAL_DATA *)
{
    if (!pRecs)
        return Report(PLT_ERR_NULL, "index records");
    uint32_t cdb = NONE, rdb = NONE;
    if (uint32_t code = DEP_SessionGetDBID(usSessionId, &cdb, &rdb))
        return code;
    // Without a candidate there is no page to fill, and the records are passed over.
    if (cdb == NONE)
        return PLT_OK;
    auto *at = static_cast<const uint8_t *>(pRecs);
    for (uint32_t i = 0; i < usCount; ++i, at += sizeof(MIM_IDXBOOK_REC)) {
        auto record = Load<MIM_IDXBOOK_REC>(at);
        // The numbers go to the page of this side's own candidate; the candidate named in the
        // record is not used. Book lets a record arrive twice.
        Book(cdb, record.uiCid, record.uiNumber);
    }
    return PLT_OK;
}

uint32_t CMF_BakRestoreIndexMngTbl(uint16_t, uint16_t usCount, const void *pRecs, CFG_LOCAL_DATA *)
{
    if (!pRecs)
        return Report(PLT_ERR_NULL, "index records");
    auto *at = static_cast<const uint8_t *>(pRecs);
    for (uint32_t i = 0; i < usCount; ++i, at += sizeof(MIM_IDXMNG_REC)) {
        auto record = Load<MIM_IDXMNG_REC>(at);
        // Raise expects a used number, so a next of 9 is passed as 8 and gives at least 9. A next
        // of 0 is left out, since subtracting 1 would wrap around.
        if (record.uiNext)
            Raise(record.uiCid, g_counters[record.uiCid], record.uiNext - 1);
    }
    return PLT_OK;
}

// Removes the row with class 0 that CMF_InitVRIndex made for the virtual system. The counters of
// the classes are in rows with system 0 and a class, so they stay.
uint32_t model::DeleteVsIndex(uint32_t rdb, uint32_t vs)
{
    uint16_t table = 0;
    if (uint32_t code = FindCounterTable(rdb, table, false))
        return code == PLT_DB_NO_TABLE ? PLT_OK : Report(code, "table of the counters");
    Where key;
    key.Is(0, 0u).Is(1, vs);
    return DeleteRecords({NONE, rdb, table}, key);
}

namespace
{

// Removes the records of those on the session's list of operated virtual systems that fit.
template <class Fits> uint32_t DeleteOperated(uint16_t session, Fits fits)
{
    const CFG_SESSION_CB *record = DEP_GetSessionCB(session);
    if (!record)
        return PLT_ERR_NO_SESSION;
    uint32_t cdb = NONE, rdb = NONE;
    if (uint32_t code = DEP_SessionGetDBID(session, &cdb, &rdb))
        return code;
    // Stops at the first failure; rows removed before it stay removed.
    for (const DEP_OPER_VR *node = record->pstOperVr; node; node = node->pstNext)
        if (fits(*record, *node))
            if (uint32_t code = DeleteVsIndex(rdb, node->uiVsId))
                return code;
    return PLT_OK;
}

} // namespace

uint32_t CMF_InitVRIndex(uint16_t, uint32_t uiVsId, uint32_t, uint32_t uiRdbId, CFG_LOCAL_DATA *)
{
    uint16_t table = 0;
    if (uint32_t code = FindCounterTable(uiRdbId, table, true))
        return Report(code, "table of the counters");
    MIM_IDXMNG_REC record{0, uiVsId, 0};
    uint32_t code = InsertRecord({NONE, uiRdbId, table}, {reinterpret_cast<const uint8_t *>(&record), sizeof record});
    // The virtual system may have its row already, so a second call succeeds too.
    return code == PLT_ERR_EXISTS ? PLT_OK : code;
}

uint32_t CMF_ClearAllVrIndexByOpCode(uint16_t usSessionId, uint32_t uiOpCode, CFG_LOCAL_DATA *)
{
    return DeleteOperated(usSessionId, [=](const CFG_SESSION_CB &, const DEP_OPER_VR &node) {
        // Just zero or not zero is compared: operation 0 takes the nodes with flag 0, and any
        // other operation takes all nodes with another flag.
        return (node.usFlag == 0) == (uiOpCode == 0);
    });
}

uint32_t CMF_ClearCurrVrIndex(uint16_t usSessionId, uint32_t, CFG_LOCAL_DATA *)
{
    // Fits the last node of the list alone, and that one only with flag 0.
    return DeleteOperated(
        usSessionId, [](const CFG_SESSION_CB &, const DEP_OPER_VR &node) { return !node.pstNext && node.usFlag == 0; });
}

uint32_t CMF_ClearVrForCreateAndDelete(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    return DeleteOperated(usSessionId, [](const CFG_SESSION_CB &session, const DEP_OPER_VR &node) {
        // Fits a node with a flag other than 0 whose virtual system DEP_VsCommCBGet does not find.
        return node.usFlag != 0 && !DEP_VsCommCBGet(session.uiLrId, node.uiVsId);
    });
}

namespace model
{

std::string DumpCounters()
{
    std::string text;
    for (const auto &[cid, counter] : g_counters)
        text += "class " + std::to_string(cid) + " next " + std::to_string(counter.next) + "\n";
    return text;
}

std::string DumpBook()
{
    std::string text;
    for (const auto &[cdb, page] : g_book)
        for (const auto &[cid, taken] : page)
            text += "candidate " + std::to_string(cdb) + " class " + std::to_string(cid) + " numbers " +
                    std::to_string(taken.size()) + " from " + std::to_string(taken.empty() ? 0 : taken.front()) + "\n";
    return text;
}

} // namespace model

// What a running database gets besides its file: temporary tables, default records, and the
// changes that atoms bring.
#include "platform/database/database.h"
#include "platform/database/registry.h"
#include "platform/depository/depository.h"
#include "platform/model/class_block.h"
#include "platform/model/index.h"
#include "platform/model/model.h"
#include "platform/model/record.h"
#include "platform/system/system.h"

using namespace database;
using model::DefaultRecord;

namespace
{

// Inserts a row of the class and notes its index, so that no other object gets it.
uint32_t InsertRow(uint32_t rdb, const MIM_CLASS_INFO &info, Record row)
{
    // A row whose length does not fit the class is turned away before anything is written. The
    // insert names no candidate (PLT_DB_NONE), so the row stands in the running database at once.
    if (!model::RowFits(info, row.size()))
        return PLT_ERR_DOES_NOT_FIT;
    uint32_t ret = PLT_StoreInsert(PLT_DB_NONE, rdb, info.usTblId, row.data(), static_cast<uint32_t>(row.size()));
    return ret ? ret : PLT_NoteIndex(rdb, info.uiCid, model::Row(info, row.data()).Index());
}

// Records that exist already stay as they are.
uint32_t AcceptExisting(uint32_t ret)
{
    // This lets the defaults be brought in again: a record that is already there counts as done,
    // and the callers' loops go on to the next one.
    return ret == PLT_ERR_EXISTS ? 0 : ret;
}

// The rows are shared, not copied, and outlive the guarded section, so a caller can insert them
// into another database after the guard is left. A failure is told in ret only; the vector is then
// empty and a loop over it does nothing.
std::vector<Ref<Row>> AllRows(uint32_t db, uint16_t table, uint32_t &ret, const CMF_DB_CONDS *conds = nullptr)
{
    std::vector<Ref<Row>> rows;
    ret = Guarded(db, [&](Store &store) -> uint32_t {
        View view;
        Filter filter;
        if (uint32_t failed = store.Open(PLT_DB_NONE, db, table, view))
            return failed;
        if (uint32_t failed = filter.Set(view.Form(), conds))
            return failed;
        Scan scan(view, filter);
        while (const Row *row = scan.Next())
            rows.push_back(Ref<Row>::Share(row));
        return 0;
    });
    return rows;
}

// The class's default records stand in the master database in slices.
uint32_t InsertDefaults(uint32_t master, uint32_t rdb, const MIM_CLASS_INFO &info)
{
    CMF_DB_CONDS ofClass{};
    ofClass.usNum = 1;
    memcpy(ofClass.astCond[0].aucValue, &info.uiCid, sizeof info.uiCid);
    uint32_t ret;
    std::vector<uint8_t> bytes;
    // Rows must come in slice order, one record after the other, since the slices are simply
    // strung together here.
    for (const Ref<Row> &row : AllRows(master, model::TABLE_DEFAULT, ret, &ofClass)) {
        DefaultRecord slice;
        if (row->Get().size() != sizeof slice)
            return PLT_ERR_DOES_NOT_FIT;
        memcpy(&slice, row->Data(), sizeof slice);
        bytes.insert(bytes.end(), slice.bytes, slice.bytes + sizeof slice.bytes);
        // Slices are counted from 0: of 3 slices, 0 and 1 only add their bytes, and 2 completes
        // the record.
        if (slice.slice + 1 < slice.slices)
            continue;
        uint32_t length = model::RowLength(info);
        // Slices have a fixed size, so the last one may reach beyond the row. If a slice held 100
        // bytes, a row of 250 would come as 300, and the last 50 would be left out. Fewer bytes
        // than the row needs are an error.
        if (bytes.size() < length)
            return PLT_ERR_DOES_NOT_FIT;
        if (uint32_t failed = AcceptExisting(InsertRow(rdb, info, {bytes.data(), length})))
            return failed;
        // The next record must begin empty, or its slices would be put behind this one's.
        bytes.clear();
    }
    return ret;
}

} // namespace

// ---- Temporary tables -------------------------------------------------------------------

uint32_t CMF_CreateDBTmpTableAll(uint32_t uiDbId, uint32_t, uint32_t, uint32_t)
{
    uint32_t master, *classes = nullptr, number = 0;
    if (uint32_t ret = CFG_GetMasterDBID(&master, nullptr))
        return ret;
    uint32_t ret = MIM_GetSysAllDimClass(master, &classes, &number, nullptr);
    for (uint32_t i = 0; i < number && !ret; ++i) {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(classes[i]);
        // Classes with PLT_CLASS_SAVED get no temporary table here; ids without a class
        // description are passed over.
        if (!info || info->uiFlags & PLT_CLASS_SAVED)
            continue;
        ret = PLT_ModelMakeTable(uiDbId, info);
        if (!ret)
            ret = PLT_SetTblTemporary(uiDbId, info->usTblId);
        if (!ret)
            ret = InsertDefaults(master, uiDbId, *info);
        // When a step answers PLT_ERR_EXISTS, the later steps for this class are left out, but the
        // loop goes on with the next class. Any other error ends the loop, and the list of classes
        // is still freed below.
        ret = AcceptExisting(ret);
    }
    QEB_Free_F(classes, __FILE__, __LINE__);
    return ret;
}

namespace
{

// What the walk over the temporary tables keeps in its cursor's work area.
struct Walk {
    uint32_t select; // 0: the next table is still to be begun
    uint16_t table;  // the one under way, or the last one before the next
    // Kept here because the cursor's usRecNum carries the wish on the first call and is
    // overwritten with the number of rows in each answer.
    uint16_t wanted; // rows for each answer
    // 0 until a first table is found. It tells a walk that has not begun from one that stands
    // behind table 0.
    uint16_t begun;
};
// The walk is copied into the cursor as plain bytes, so it must fit there and hold nothing that
// needs a constructor.
static_assert(sizeof(Walk) <= sizeof(CMF_TMPQUERY::aucWork));

uint32_t NextTemporaryTable(uint32_t db, bool first, uint16_t &table)
{
    return WithDatabase(db, [&](Store &, Database &database) -> uint32_t {
        const std::map<uint16_t, Table> &tables = database.content.tables;
        // The search goes by number, not by a kept iterator, so tables may come or go between two
        // calls. With temporary tables 3 and 9 and a saved table 5, table 3 leads to 9.
        auto at = first ? tables.begin() : tables.upper_bound(table);
        while (at != tables.end() && !at->second.layout->temporary)
            ++at;
        if (at == tables.end())
            return PLT_ERR_NOT_FOUND;
        table = at->first;
        return 0;
    });
}

} // namespace

// Each successful call answers with rows of one table, or with no rows when that table is at its
// end; the call after that begins the next temporary table. PLT_ERR_NOT_FOUND says that there are
// no more tables. The caller repeats the call with the same cursor, whose work area it must leave
// alone.
uint32_t CMF_QueryTmpDataAll4RDB(CMF_TMPQUERY *pstCursor, uint32_t uiRoom, CFG_LOCAL_DATA *)
{
    if (!pstCursor)
        return PLT_ERR_NULL;
    Walk walk{};
    // The work area is read only after an answer has filled it. A new cursor must therefore come
    // with usStarted 0 and the wanted number of rows in usRecNum.
    if (pstCursor->usStarted)
        memcpy(&walk, pstCursor->aucWork, sizeof walk);
    else
        walk.wanted = pstCursor->usRecNum;
    if (!walk.select) {
        uint32_t ret = NextTemporaryTable(pstCursor->uiRdbId, !walk.begun, walk.table);
        if (!ret)
            ret = CMF_DBBeginSelect(pstCursor->uiRdbId, walk.table, nullptr, nullptr, &walk.select);
        if (ret)
            return ret;
        walk.begun = 1;
    }
    CMF_DB_TBLINFO info;
    if (uint32_t ret = CMF_DBGetTblInfo(pstCursor->uiRdbId, walk.table, &info))
        return ret;
    // The smaller of the wish and the room counts: with 100 rows wanted, room for 4096 bytes and
    // rows of 300, it is 13. Room for less than one row is an error, as the walk could never get
    // on. The result is never above the 16-bit wish, so the cast below loses nothing.
    uint32_t rows = std::min<uint32_t>(walk.wanted, uiRoom / info.uiRecLen);
    if (!rows)
        return PLT_ERR_ARGUMENT;
    auto *block = static_cast<uint8_t *>(CMF_MallocInit(nullptr, rows * info.uiRecLen, __FILE__, __LINE__));
    if (!block)
        return PLT_ERR_MEMORY;
    CMF_DB_RECBUF buffer{0, static_cast<uint16_t>(rows), rows * info.uiRecLen, 0, block};
    uint32_t ret = CMF_DBFetchSelectRec(walk.select, &buffer);
    if (ret) {
        CMF_DBEndSelect(walk.select);
        QEB_Free_F(block, __FILE__, __LINE__);
        // With 0 here the next call looks for the table behind walk.table.
        walk.select = 0;
        if (ret != PLT_ERR_NOT_FOUND)
            return ret;
    }
    pstCursor->usStarted = 1;
    pstCursor->usTblId = walk.table;
    // No rows with a table number means that this table is finished; an empty table gives just
    // this one answer.
    pstCursor->usRecNum = ret ? 0 : buffer.usRecNum;
    pstCursor->uiRecLen = info.uiRecLen;
    // The block passes to the caller, who must take it before the next call overwrites the
    // pointer.
    pstCursor->pucRows = ret ? nullptr : block;
    memcpy(pstCursor->aucWork, &walk, sizeof walk);
    return 0;
}

// ---- Records from elsewhere -------------------------------------------------------------

uint32_t CMF_RestoreRec2RDBFromBaseInfo(uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass, uint32_t, uint32_t,
                                        const uint8_t *pucRec, uint32_t uiLen)
{
    if (!pstClass || !pucRec)
        return PLT_ERR_NULL;
    // Unlike with the default records, one that exists already is reported as an error.
    return InsertRow(uiRdbId, *pstClass, {pucRec, uiLen});
}

uint32_t MIM_LIB_RestoreIndexOfDefaultRecByClassInfo(uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                                     const uint8_t *pucRec, uint32_t, uint32_t)
{
    if (!pstClass || !pucRec)
        return PLT_ERR_NULL;
    // Only the index is noted; no row is written here.
    return PLT_NoteIndex(uiRdbId, pstClass->uiCid, model::Row(*pstClass, pucRec).Index());
}

uint32_t MIM_LIB_RestoreDefaultRecFromFixDb(uint32_t uiFixDbId, uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                            CFG_LOCAL_DATA *)
{
    if (!pstClass)
        return PLT_ERR_NULL;
    uint32_t ret;
    for (const Ref<Row> &row : AllRows(uiFixDbId, pstClass->usTblId, ret))
        if (uint32_t failed = AcceptExisting(InsertRow(uiRdbId, *pstClass, row->Get())))
            return failed;
    // A fixed database without this table has no defaults for the class, which is no error.
    return ret == PLT_DB_NO_TABLE ? 0 : ret;
}

uint32_t MIM_LIB_RestoreDefaultRecFromMastDb(uint32_t uiMasterDbId, uint32_t uiRdbId, const MIM_CLASS_INFO *pstClass,
                                             uint32_t, uint32_t, uint32_t)
{
    return pstClass ? InsertDefaults(uiMasterDbId, uiRdbId, *pstClass) : PLT_ERR_NULL;
}

// ---- Atoms ------------------------------------------------------------------------------

namespace
{

// The head of an atom's data. Behind it: the words that say which fields changed, the row,
// and the virtual system with 8 bytes that are 0.
struct __attribute__((packed)) AtomHead {
    uint16_t operation, length; // of what follows these four bytes
    uint32_t cid, spare;
};
// The values are those of the atom's operation field, so their order must stay; ReadAtom refuses
// whatever is above DELETE.
enum { CREATE, SET, DELETE };

// Only the head is copied. The row points into the data that was read, which must live as long as
// the atom is used.
struct Atom {
    AtomHead head;
    const MIM_CLASS_INFO *info = nullptr;
    const uint8_t *row = nullptr;
};

uint32_t ReadAtom(const uint8_t *data, Atom &atom)
{
    // COUNTED is the part of the head that the length covers, 12 - 4 = 8 bytes. With 2 words and a
    // row of 40 bytes the length must be 8 + 8 + 40 + 12 = 68; the whole atom then has 72 bytes,
    // and its row begins at byte 20.
    constexpr uint32_t TAIL = 12, COUNTED = sizeof(AtomHead) - 4;
    memcpy(&atom.head, data, sizeof atom.head);
    atom.info = MIM_LIB_SearchClassInfoByCid(atom.head.cid);
    if (!atom.info)
        return PLT_ERR_NOT_FOUND;
    uint32_t words = 4u * atom.info->usWords;
    if (atom.head.operation > DELETE || atom.head.length != COUNTED + words + model::RowLength(*atom.info) + TAIL)
        return PLT_ERR_DOES_NOT_FIT;
    atom.row = data + sizeof atom.head + words;
    return 0;
}

// The record that has the key of the given one, as the candidate shows it.
uint32_t FindByKey(uint32_t cdb, uint32_t rdb, const Atom &atom, Ref<Row> &found)
{
    // With PLT_DB_NONE as the candidate this looks at the running database itself. Finding nothing
    // is no error: the result is 0 and found is empty, so callers must test it.
    return Guarded(rdb, [&](Store &store) -> uint32_t {
        View view;
        if (uint32_t ret = store.Open(cdb, rdb, atom.info->usTblId, view))
            return ret;
        // The rows are read and compared by the class's length, so the table's layout must agree
        // with it.
        if (view.Form().length != model::RowLength(*atom.info))
            return PLT_ERR_DOES_NOT_FIT;
        Bytes key;
        if (view.Form().key != Layout::NO_INDEX)
            view.Form().AppendKey(view.Form().key, atom.row, key);
        found = Ref<Row>::Share(view.Find(key));
        return 0;
    });
}

// A side without a row is null with length 0: no old row means an insertion, no new one a
// deletion. The rows are not copied and must stay until the change is applied.
PLT_CHANGE ChangeOf(const Atom &atom, const uint8_t *old, const uint8_t *now)
{
    uint32_t length = model::RowLength(*atom.info);
    return {atom.info->usTblId, old ? length : 0, now ? length : 0, old, now};
}

} // namespace

uint32_t CMF_WriteCDBByAtom(uint32_t uiCdbId, uint32_t uiDbId, uint32_t, const DEP_ATOM_CB *pstAtom, CFG_LOCAL_DATA *)
{
    Atom atom;
    if (!pstAtom || !pstAtom->pData)
        return PLT_ERR_NULL;
    if (uint32_t ret = ReadAtom(pstAtom->pData, atom))
        return ret;
    auto *before = static_cast<const uint8_t *>(pstAtom->pBefore);
    // The atom's own size is its length and the four bytes before the count. After an atom of 72
    // bytes, the replaced row begins at byte 72.
    if (!before && atom.head.operation != CREATE) // written here as a standby
        before = pstAtom->pData + atom.head.length + 4;
    // The atom's row stands on the old side here, the reverse of CMF_WriteSlaveCDBByAtom. For a
    // CREATE there is no earlier row, so the created one is removed; for a SET the replaced row
    // comes back.
    PLT_CHANGE change = ChangeOf(atom, atom.row, before);
    return PLT_StoreApply(uiCdbId, uiDbId, &change);
}

// The replaced record goes behind the atom in the same block: what the session's list keeps
// is enough to undo the change after a switch-over.
uint32_t CMF_WriteSlaveCDBByAtom(uint16_t, uint32_t uiCdbId, uint32_t uiDbId, uint32_t, const uint8_t *pucAtom,
                                 uint8_t **ppucWritten, CFG_LOCAL_DATA *)
{
    Atom atom;
    Ref<Row> old;
    if (!pucAtom || !ppucWritten)
        return PLT_ERR_NULL;
    uint32_t ret = ReadAtom(pucAtom, atom);
    if (!ret)
        ret = FindByKey(uiCdbId, uiDbId, atom, old);
    if (ret)
        return ret;
    // A CREATE needs the key to be free, a SET or DELETE needs a record that has it. The two sides
    // are equal just when this is broken: a CREATE that finds a row, or another operation that
    // finds none.
    if ((atom.head.operation == CREATE) == static_cast<bool>(old))
        return old ? PLT_ERR_EXISTS : PLT_ERR_NOT_FOUND;
    uint32_t dataLength = atom.head.length + 4u, rowLength = old ? model::RowLength(*atom.info) : 0;
    auto *block = static_cast<uint8_t *>(CMF_MallocInit(nullptr, dataLength + rowLength, __FILE__, __LINE__));
    if (!block)
        return PLT_ERR_MEMORY;
    memcpy(block, pucAtom, dataLength);
    if (old)
        memcpy(block + dataLength, old->Data(), rowLength);
    PLT_CHANGE change = ChangeOf(atom, old ? old->Data() : nullptr, atom.head.operation == DELETE ? nullptr : atom.row);
    ret = PLT_StoreApply(uiCdbId, uiDbId, &change);
    // The index is noted on this board too, so that it is not given to another object here later.
    if (!ret)
        ret = PLT_NoteIndex(uiDbId, atom.info->uiCid, model::Row(*atom.info, atom.row).Index());
    // On success the block goes to the caller; on failure it is freed and ppucWritten stays as it
    // was.
    if (ret)
        QEB_Free_F(block, __FILE__, __LINE__);
    else
        *ppucWritten = block;
    return ret;
}

// Tells whether the object's record under the atom's key differs between the candidate and the
// running database, not whether it was ever touched: a SET that was set back counts as unchanged.
// If either cannot be read, the answer is true.
bool CMF_IsChangedInCDB(uint32_t uiCdbId, uint32_t uiDbId, const uint8_t *pucAtom)
{
    Atom atom;
    Ref<Row> mine, running;
    if (ReadAtom(pucAtom, atom) || FindByKey(uiCdbId, uiDbId, atom, mine) ||
        FindByKey(PLT_DB_NONE, uiDbId, atom, running))
        return true;
    // The index tells the object, the key does not. If object 7 is deleted and object 9 created
    // with its key, an atom of object 7 finds 9 in the candidate and 7 in the running database,
    // and so counts as changed.
    const auto is = [&](const Ref<Row> &row) { // another one may have the key by now
        return row && model::Row(*atom.info, row->Data()).Index() == model::Row(*atom.info, atom.row).Index();
    };
    // The rows are compared only if both sides hold the object, as the first test has already
    // settled the case of just one. If neither does, as after a CREATE and DELETE in the same
    // candidate, nothing has changed.
    return is(mine) != is(running) ||
           (is(mine) && memcmp(mine->Data(), running->Data(), model::RowLength(*atom.info)) != 0);
}

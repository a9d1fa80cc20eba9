// Reading and writing records, at once or step by step.
#include "platform/database/database.h"
#include "platform/database/registry.h"
#include "platform/system/system.h"

#include <set>

using namespace database;

namespace
{

// A plain reference means the database itself, whatever candidate number it still carries.
uint32_t CandidateOf(const CMF_DB_REF &ref)
{
    return ref.bPlain ? PLT_DB_NONE : ref.uiCdbId;
}

// A call that reads or writes what conditions name: the view, and the filter on it.
struct Question {
    View view;
    Filter filter;
    uint32_t Open(Store &store, uint32_t cdb, uint32_t db, uint16_t table, const CMF_DB_CONDS *conds,
                  bool writing = false)
    {
        // The view has to be open first, because the conditions are checked against the layout of
        // the table it finds.
        if (uint32_t ret = store.Open(cdb, db, table, view, writing))
            return ret;
        return filter.Set(view.Form(), conds);
    }
    std::vector<Ref<Row>> Matches() const
    {
        // Each match is held by a reference of its own. Callers change the table only after the
        // scan here has ended, and the rows found stay valid even when they are taken out of it.
        std::vector<Ref<Row>> found;
        Scan scan(view, filter);
        while (const Row *row = scan.Next())
            found.push_back(Ref<Row>::Share(row));
        return found;
    }
};

// How many records a buffer takes, by number and by room.
uint32_t Capacity(const CMF_DB_RECBUF &buffer, uint32_t length)
{
    // Zero records wanted means as many as fit. Wanting 10 with 100 bytes of room and records of
    // 30 gives 3. The result never passes 65535, so the count fits the 16-bit field it is returned
    // in.
    uint32_t wanted = buffer.usRecNum ? buffer.usRecNum : UINT16_MAX;
    return std::min(wanted, buffer.uiBufLen / length);
}

// Packs what the scan still finds, as far as the buffer goes. *last: the last record packed.
uint32_t Deliver(Scan &scan, const Projection &fields, CMF_DB_RECBUF &buffer, const Row **last = nullptr)
{
    uint32_t room = Capacity(buffer, fields.Length()), count = 0;
    // A buffer too small for one record is told apart from a search without matches.
    if (!room)
        return PLT_ERR_ARGUMENT;
    // The room is tested before the scan moves on. The other way round, a record would be taken
    // from the scan and dropped when the buffer is full.
    while (count < room) {
        const Row *row = scan.Next();
        if (!row)
            break;
        fields.Pack(row->Data(), buffer.pucBuf + static_cast<size_t>(count) * fields.Length());
        ++count;
        if (last)
            *last = row;
    }
    if (!count)
        return PLT_ERR_NOT_FOUND;
    // The field that held the wish now holds the number delivered. A caller that reuses the buffer
    // without setting it again asks for at most that many the next time.
    buffer.usRecNum = static_cast<uint16_t>(count);
    buffer.usRecLen = static_cast<uint16_t>(fields.Length());
    buffer.uiRecLen = fields.Length();
    return 0;
}

// Puts a table or overlay back as it was unless all steps of a change succeed.
class AllOrNone
{
public:
    // Keeps a copy of the one thing a change through this view touches: the overlay if there is
    // one, else the rows of the table.
    explicit AllOrNone(const View &view) : m_view(view)
    {
        if (view.overlay)
            m_overlay = *view.overlay;
        else
            m_rows = view.table->rows;
    }
    // Also runs when an exception leaves the change half way, for instance for lack of memory. The
    // old state returns unless Done was called, so Done must come after the last step.
    ~AllOrNone()
    {
        if (m_done)
            return;
        if (m_view.overlay)
            *m_view.overlay = std::move(m_overlay);
        else
            m_view.table->rows = std::move(m_rows);
    }
    void Done() { m_done = true; }

private:
    View m_view;
    Overlay m_overlay;
    Rows m_rows;
    bool m_done = false;
};

uint32_t Erase(View &view, const std::vector<Ref<Row>> &rows)
{
    // A single removal is one step that cannot stop half way between rows, so the copy of the old
    // state is spared.
    if (rows.size() == 1) {
        view.Erase(rows[0]->Key());
        return 0;
    }
    AllOrNone change(view);
    for (const Ref<Row> &row : rows)
        view.Erase(row->Key());
    change.Done();
    return 0;
}

// A new key must be free, or be given up by another record of the same update.
bool KeysCollide(const View &view, const std::vector<Ref<Row>> &old, const std::vector<Ref<Row>> &now)
{
    // The sets hold views into the keys of `old` and `now`, so both lists must stay untouched
    // while this runs.
    std::set<std::string_view> leaving, coming;
    for (size_t i = 0; i < old.size(); ++i)
        if (old[i]->Key() != now[i]->Key())
            leaving.insert(old[i]->Key());
    for (size_t i = 0; i < old.size(); ++i) {
        std::string_view key = now[i]->Key();
        if (old[i]->Key() == key)
            continue;
        // Take a key of two fields and the records (1,1) and (1,2). Setting the second field to 3
        // in both makes (1,3) twice, and the second insertion into `coming` fails. Setting it to 2
        // makes the first record collide with the other one, which keeps its key and is therefore
        // not in `leaving`.
        if (!coming.insert(key).second || (view.Find(key) && !leaving.contains(key)))
            return true;
    }
    return false;
}

uint32_t Update(View &view, const std::vector<Ref<Row>> &old, const Projection &fields, const uint8_t *packed)
{
    // All new rows are made before the table is touched, so the check for collisions sees the full
    // set and a refusal leaves nothing to undo.
    std::vector<Ref<Row>> now;
    std::vector<uint8_t> record(view.Form().length);
    for (const Ref<Row> &row : old) {
        // Starts from the old record, so that fields the caller did not name keep their values.
        std::copy(row->Get().begin(), row->Get().end(), record.begin());
        fields.Unpack(packed, record.data());
        // Without a unique index the fields give no key, so the row keeps the one it has.
        // Otherwise the key is made anew, as a field of it may have changed.
        bool numbered = view.Form().key == Layout::NO_INDEX;
        now.push_back(numbered ? Row::Make(row->Key(), record) : view.MakeRow(record));
    }
    if (KeysCollide(view, old, now))
        return PLT_ERR_EXISTS;
    AllOrNone change(view);
    // All old keys that change go first, then all new rows come in. Done row by row, removing an
    // old key could take out a row that was just put there. Rows whose key stays the same are not
    // erased; Put replaces them.
    for (size_t i = 0; i < old.size(); ++i)
        if (old[i]->Key() != now[i]->Key())
            view.Erase(old[i]->Key());
    for (Ref<Row> &row : now)
        view.Put(std::move(row));
    change.Done();
    return 0;
}

// Nothing stays open between two fetches. Each one opens the table anew and goes on behind the key
// delivered last, so records may be added or removed in between, even the last one itself.
uint32_t FetchInto(Store &store, Select &select, CMF_DB_RECBUF &buffer)
{
    View view;
    if (uint32_t ret = store.Open(select.candidate, select.database, select.table, view))
        return ret;
    // The table may have been made anew since the select began. Another layout object ends the
    // select, even if its fields look the same, because conditions and fields were checked against
    // the first one.
    if (view.table->layout != select.layout)
        return PLT_DB_NO_DATABASE;
    Filter filter;
    Projection fields;
    // The results are not looked at: the same conditions and fields were accepted for this layout
    // when the select began.
    filter.Set(*select.layout, select.conditions.get());
    fields.Set(*select.layout, select.fields.get());
    std::string_view behind = select.lastKey;
    // Whether anything was delivered is kept apart from the key, so the first fetch starts at the
    // beginning and not behind an empty key.
    Scan scan(view, filter, select.started ? &behind : nullptr);
    const Row *last = nullptr;
    uint32_t ret = Deliver(scan, fields, buffer, &last);
    if (!ret) {
        // Moves on only after a delivery, so a call refused for too small a buffer can be repeated
        // without losing records. `behind` looks into this very string, so it is changed only when
        // the scan has done its work.
        select.lastKey = last->Key();
        select.started = true;
    }
    return ret;
}

// Whether a select has delivered its last record.
bool IsAtEnd(Store &store, const Select &select)
{
    View view;
    // A table that can no longer be opened has nothing more to deliver, which the caller handles
    // like the end.
    if (store.Open(select.candidate, select.database, select.table, view))
        return true;
    Filter filter;
    filter.Set(*select.layout, select.conditions.get());
    std::string_view behind = select.lastKey;
    // Looks one record ahead with a scan of its own; the position kept in the select does not
    // move.
    return !Scan(view, filter, select.started ? &behind : nullptr).Next();
}

} // namespace

uint32_t PLT_StoreInsert(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const void *pvRec, uint32_t uiLen)
{
    if (!pvRec)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        View view;
        if (uint32_t ret = store.Open(uiCdbId, uiDbId, usTblId, view, true))
            return ret;
        // The length must match exactly. Neither shorter nor longer records are adapted to the
        // table.
        if (uiLen != view.Form().length)
            return PLT_ERR_ARGUMENT;
        return view.Insert({static_cast<const uint8_t *>(pvRec), uiLen});
    });
}

uint32_t CFG_InsertOneRecord(uint32_t uiDbId, uint16_t usTblId, uint32_t uiLen, const void *pvRec)
{
    return PLT_StoreInsert(PLT_DB_NONE, uiDbId, usTblId, pvRec, uiLen);
}

uint32_t CMF_MergeTblData(const CMF_DB_TBLREQ *pstReq, const uint8_t *pucRec)
{
    if (!pstReq)
        return PLT_ERR_NULL;
    // One record is inserted under the same rules as elsewhere: if its key exists already, it is
    // not combined with the record there. A null record is caught in PLT_StoreInsert.
    return PLT_StoreInsert(PLT_DB_NONE, pstReq->uiDbId, pstReq->usTblId, pucRec, pstReq->uiRecLen);
}

uint32_t CMF_TPC_SelectAllRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                              const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf)
{
    if (!pstBuf || !pstBuf->pucBuf)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        Question ask;
        Projection fields;
        if (uint32_t ret = ask.Open(store, uiCdbId, uiDbId, usTblId, pstConds))
            return ret;
        if (uint32_t ret = fields.Set(ask.view.Form(), pstFields))
            return ret;
        // The scan goes over the rows while Deliver packs them, so the matches need not be
        // collected first. Records that no longer fit are left out without a sign; a select
        // fetches them step by step.
        Scan scan(ask.view, ask.filter);
        return Deliver(scan, fields, *pstBuf);
    });
}

uint32_t CMF_DBSelectAllRec(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                            const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf)
{
    return CMF_TPC_SelectAllRec(PLT_DB_NONE, uiDbId, usTblId, pstConds, pstFields, pstBuf);
}

uint32_t CMF_DBInfo_SelectAllRecord(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                    const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf)
{
    return pstRef ? CMF_TPC_SelectAllRec(CandidateOf(*pstRef), pstRef->uiDbId, usTblId, pstConds, pstFields, pstBuf)
                  : PLT_ERR_NULL;
}

uint32_t CMF_TPC_SelectFirstRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf)
{
    if (!pstBuf)
        return PLT_ERR_NULL;
    // The limit of one record is set in a copy, so after a failure the caller's buffer description
    // is unchanged.
    CMF_DB_RECBUF one = *pstBuf;
    one.usRecNum = 1;
    uint32_t ret = CMF_TPC_SelectAllRec(uiCdbId, uiDbId, usTblId, pstConds, pstFields, &one);
    if (!ret)
        *pstBuf = one;
    return ret;
}

uint32_t CMF_DBSelectFirstRec(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                              const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf)
{
    return CMF_TPC_SelectFirstRec(PLT_DB_NONE, uiDbId, usTblId, pstConds, pstFields, pstBuf);
}

uint32_t CMF_DBInfo_SelectFirst(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, CMF_DB_RECBUF *pstBuf)
{
    return pstRef ? CMF_TPC_SelectFirstRec(CandidateOf(*pstRef), pstRef->uiDbId, usTblId, pstConds, pstFields, pstBuf)
                  : PLT_ERR_NULL;
}

uint32_t CMF_DBInfo_IsRecordExists(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                   bool *pbExists)
{
    if (!pstRef || !pbExists)
        return PLT_ERR_NULL;
    return Guarded(pstRef->uiDbId, [&](Store &store) -> uint32_t {
        Question ask;
        // Finding no record is a successful answer here; an error means that the question could
        // not be asked, and then the flag is not written.
        if (uint32_t ret = ask.Open(store, CandidateOf(*pstRef), pstRef->uiDbId, usTblId, pstConds))
            return ret;
        *pbExists = Scan(ask.view, ask.filter).Next() != nullptr;
        return 0;
    });
}

uint32_t CMF_TPC_CountMatchingRecs(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                   uint32_t *puiNum)
{
    if (!puiNum)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        Question ask;
        uint32_t ret = ask.Open(store, uiCdbId, uiDbId, usTblId, pstConds);
        if (ret) // callers take "nothing found" as "there is no such table"
            return ret == PLT_DB_NO_TABLE ? PLT_ERR_NOT_FOUND : ret;
        uint32_t count = 0;
        // Without conditions every record counts, so the view's own number is used and no row is
        // visited.
        if (!pstConds || !pstConds->usNum) {
            count = static_cast<uint32_t>(ask.view.Count());
        } else {
            Scan scan(ask.view, ask.filter);
            while (scan.Next())
                ++count;
        }
        *puiNum = count;
        return 0;
    });
}

uint32_t CMF_TPC_GetRecordNum(uint32_t uiDbId, uint16_t usTblId, uint32_t *puiNum)
{
    return CMF_TPC_CountMatchingRecs(PLT_DB_NONE, uiDbId, usTblId, nullptr, puiNum);
}

uint32_t CMF_DBGetRecNum(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds, uint32_t *puiNum)
{
    return CMF_TPC_CountMatchingRecs(PLT_DB_NONE, uiDbId, usTblId, pstConds, puiNum);
}

uint32_t CMF_DBInfo_CountRecords(const CMF_DB_REF *pstRef, uint16_t usTblId, uint32_t *puiNum)
{
    return pstRef ? CMF_TPC_CountMatchingRecs(CandidateOf(*pstRef), pstRef->uiDbId, usTblId, nullptr, puiNum)
                  : PLT_ERR_NULL;
}

uint32_t CMF_TPC_DeleteRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           uint32_t *puiNum)
{
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        Question ask;
        if (uint32_t ret = ask.Open(store, uiCdbId, uiDbId, usTblId, pstConds, true))
            return ret;
        std::vector<Ref<Row>> rows = ask.Matches();
        // Finding nothing to delete is a success with the number 0, whereas CMF_TPC_UpdateRec
        // reports it as not found. The number may be left unasked for.
        if (!rows.empty())
            Erase(ask.view, rows);
        if (puiNum)
            *puiNum = static_cast<uint32_t>(rows.size());
        return 0;
    });
}

uint32_t CMF_TPC_UpdateRec(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           const CMF_DB_FIELDS *pstFields, const CMF_DB_RECBUF *pstBuf)
{
    if (!pstBuf || !pstBuf->pucBuf)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        Question ask;
        Projection fields;
        if (uint32_t ret = ask.Open(store, uiCdbId, uiDbId, usTblId, pstConds, true))
            return ret;
        if (uint32_t ret = fields.Set(ask.view.Form(), pstFields))
            return ret;
        // The buffer holds one packed set of values, which goes into every matching record. How
        // many records it claims to hold is not looked at.
        if (pstBuf->uiBufLen < fields.Length())
            return PLT_ERR_ARGUMENT;
        std::vector<Ref<Row>> rows = ask.Matches();
        return rows.empty() ? PLT_ERR_NOT_FOUND : Update(ask.view, rows, fields, pstBuf->pucBuf);
    });
}

uint32_t CMF_TPC_BeginSelect(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                             const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect)
{
    if (!puiSelect)
        return PLT_ERR_NULL;
    return Guarded(uiDbId, [&](Store &store) -> uint32_t {
        Question ask;
        Projection fields;
        if (uint32_t ret = ask.Open(store, uiCdbId, uiDbId, usTblId, pstConds))
            return ret;
        if (uint32_t ret = fields.Set(ask.view.Form(), pstFields))
            return ret;
        // The layout is kept so that later fetches can tell whether they still face the same
        // table.
        Select select{uiCdbId, uiDbId, usTblId, ask.view.table->layout, nullptr, nullptr, {}};
        // Conditions and fields are copied, since the caller's own may be gone by the time of the
        // first fetch. Where none are given the pointer stays null.
        if (pstConds && pstConds->usNum)
            select.conditions = std::make_unique<CMF_DB_CONDS>(*pstConds);
        if (pstFields)
            select.fields = std::make_unique<CMF_DB_FIELDS>(*pstFields);
        // After a long run the counter wraps around. Zero and PLT_DB_NONE are never handed out,
        // and a number still in use by an open select is skipped.
        while (!store.nextSelect || store.nextSelect == PLT_DB_NONE || store.selects.contains(store.nextSelect))
            ++store.nextSelect;
        store.selects.emplace(store.nextSelect, std::move(select));
        *puiSelect = store.nextSelect++;
        return 0;
    });
}

uint32_t CMF_TPC_FetchSelectRec(uint32_t, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf)
{
    if (!pstBuf || !pstBuf->pucBuf)
        return PLT_ERR_NULL;
    // The database is known only once the select is found, so none is named here. The candidate
    // number passed in is ignored for the same reason: the select has its own.
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        auto at = store.selects.find(uiSelect);
        // A number that was never given, or whose select has ended or been released, is answered
        // as a missing database.
        return at == store.selects.end() ? PLT_DB_NO_DATABASE : FetchInto(store, at->second, *pstBuf);
    });
}

uint32_t CMF_TPC_EndSelect(uint32_t, uint32_t uiSelect)
{
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        // Ending a select that no longer exists is no error, so clean-up code need not know
        // whether it has ended already.
        store.selects.erase(uiSelect);
        return 0;
    });
}

uint32_t CMF_DBBeginSelect(uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                           const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect)
{
    return CMF_TPC_BeginSelect(PLT_DB_NONE, uiDbId, usTblId, pstConds, pstFields, puiSelect);
}

uint32_t CMF_DBFetchSelectRec(uint32_t uiSelect, CMF_DB_RECBUF *pstBuf)
{
    return CMF_TPC_FetchSelectRec(PLT_DB_NONE, uiSelect, pstBuf);
}

uint32_t CMF_DBEndSelect(uint32_t uiSelect)
{
    return CMF_TPC_EndSelect(PLT_DB_NONE, uiSelect);
}

uint32_t CMF_DBInfo_BeginSelect(const CMF_DB_REF *pstRef, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                                const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect)
{
    return pstRef ? CMF_TPC_BeginSelect(CandidateOf(*pstRef), pstRef->uiDbId, usTblId, pstConds, pstFields, puiSelect)
                  : PLT_ERR_NULL;
}

uint32_t CMF_DBInfo_FetchSelect(const CMF_DB_REF *pstRef, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf)
{
    // The candidate number goes through without CandidateOf because the fetch does not look at it.
    return pstRef ? CMF_TPC_FetchSelectRec(pstRef->uiCdbId, uiSelect, pstBuf) : PLT_ERR_NULL;
}

// The select's number stands in a block of the component's own memory, because the component
// frees the block itself when a transfer breaks off.
uint32_t CMF_DbDataExtractNext(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                               CMF_DB_RECBUF *pstBuf, uint32_t **ppuiSelect)
{
    if (!pstBuf || !ppuiSelect)
        return PLT_ERR_NULL;
    // A null pointer means a new transfer. Callers pass the same variable again until it is null
    // once more; one call after that starts from the first record.
    if (!*ppuiSelect) {
        auto *block = static_cast<uint32_t *>(QEB_Malloc_F(g_uiCmfMemPt, sizeof(uint32_t), __FILE__, __LINE__));
        if (!block)
            return PLT_ERR_MEMORY;
        if (uint32_t ret = CMF_TPC_BeginSelect(uiCdbId, uiDbId, usTblId, pstConds, nullptr, block)) {
            // The block was not handed out yet, so it is freed here. The caller's pointer is still
            // null and the next call begins afresh.
            QEB_Free_F(block, __FILE__, __LINE__);
            return ret;
        }
        *ppuiSelect = block;
    }
    uint32_t select = **ppuiSelect;
    uint32_t ret = CMF_TPC_FetchSelectRec(uiCdbId, select, pstBuf);
    // Looks ahead so that the end is known together with the last records. With 5 records and room
    // for 2, the calls deliver 2, 2 and 1, and the third already ends the select; with 4 records
    // the second does. A failed fetch ends it as well, without the look ahead.
    bool end = ret || Guarded(uiDbId, [&](Store &store) -> uint32_t {
                   auto at = store.selects.find(select);
                   bool done = at == store.selects.end() || IsAtEnd(store, at->second);
                   return done ? PLT_ERR_NOT_FOUND : 0; // the end is no failure of the database
               });
    if (end) {
        CMF_TPC_EndSelect(uiCdbId, select);
        // The null pointer set after this is how the caller learns of the end, and it keeps the
        // freed block from being used again.
        QEB_Free_F(*ppuiSelect, __FILE__, __LINE__);
        *ppuiSelect = nullptr;
    }
    // A transfer without any matching record is a success with zero records, not an error. Other
    // failures are passed on.
    if (ret == PLT_ERR_NOT_FOUND) {
        pstBuf->usRecNum = 0;
        ret = 0;
    }
    return ret;
}

uint32_t CMF_TPC_ReleaseAllHandles(uint32_t uiCdbId)
{
    if (uiCdbId == PLT_DB_NONE) // selects on databases themselves have their own ends
        return 0;
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        // Drops the selects opened on this candidate, also those their users have not ended. A
        // later fetch with such a number finds nothing to go on with.
        std::erase_if(store.selects, [&](const auto &entry) { return entry.second.candidate == uiCdbId; });
        return 0;
    });
}

// This and the two functions below work on the same selects as their CMF_TPC_ counterparts, so a
// number from one set is valid in the other.
uint32_t TPC_BeginSelect(uint32_t uiCdbId, uint32_t uiDbId, uint16_t usTblId, const CMF_DB_CONDS *pstConds,
                         const CMF_DB_FIELDS *pstFields, uint32_t *puiSelect)
{
    return CMF_TPC_BeginSelect(uiCdbId, uiDbId, usTblId, pstConds, pstFields, puiSelect);
}

uint32_t TPC_FetchSelectRec(uint32_t uiCdbId, uint32_t uiSelect, CMF_DB_RECBUF *pstBuf)
{
    return CMF_TPC_FetchSelectRec(uiCdbId, uiSelect, pstBuf);
}

uint32_t TPC_EndSelect(uint32_t uiCdbId, uint32_t uiSelect)
{
    return CMF_TPC_EndSelect(uiCdbId, uiSelect);
}

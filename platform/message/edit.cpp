// The object writer: a command block becomes a record of the session's candidate.
#include "platform/message/edit.h"

#include <cstdlib>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/depository/made_index.h"
#include "platform/message/block.h"
#include "platform/message/view.h"
#include "platform/model/model.h"
#include "platform/model/owner.h"
#include "platform/model/record.h"
#include "platform/result.h"
#include "platform/system/system.h"

using message::Load;
using message::Store;
using model::Row;

namespace
{

// A field of this type holds an object's name; SetValue looks up the index and stores that number
// instead.
constexpr uint16_t NameInsteadOfValue = 0xFFFF;
constexpr uint8_t ClearThisField = 32;
constexpr uint32_t MayBeMissing = 0x400; // attribute of a removal

enum class Operation : uint16_t { Create = 0, Set = 1, Delete = 2 };

// What a command's operation asks for. The batch forms concern every record that has the
// values in the block; setting makes the record when there is none.
struct Order {
    Operation operation;
    bool batch;
};
std::optional<Order> OrderOf(uint16_t type)
{
    switch (type) {
    case 0:
        return Order{Operation::Create, false};
    case 1:
        return Order{Operation::Set, false};
    case 2:
        return Order{Operation::Delete, false};
    case 6:
        return Order{Operation::Delete, true};
    case 32:
    case 187:
        return Order{Operation::Set, true};
    default:
        return std::nullopt;
    }
}

// Read straight from the block's bytes, so the order and sizes of the members are the format
// itself. The value follows directly, then the next head, without padding.
struct FieldHead {
    uint16_t fid;
    uint8_t reserved, flags;
    uint16_t type, length;
};
static_assert(sizeof(FieldHead) == 8);

// The value points into the block and is no copy, so the block has to outlive the list of fields.
struct Field {
    FieldHead head;
    std::span<const uint8_t> value;
};

// The fields of a command block; false when one reaches beyond it.
bool ReadFields(const void *block, std::vector<Field> &fields)
{
    const auto *bytes = static_cast<const uint8_t *>(block);
    // The length at byte 2 leaves out the first four bytes: a length of 60 puts the end at byte
    // 64.
    uint32_t end = 4u + Load<uint16_t>(bytes + 2), place = sizeof(DEP_OBJ_BLOCK);
    while (place < end) {
        if (place + sizeof(FieldHead) > end)
            return false;
        auto head = Load<FieldHead>(bytes + place);
        place += sizeof head;
        if (head.length > end - place)
            return false;
        fields.push_back({head, {bytes + place, head.length}});
        place += head.length;
    }
    // Inside the loop place never passes end, so this is false only for a block that ends before
    // its fixed part does.
    return place == end;
}

// The kind of a class stands in bits 13 to 15 of its id: 0x6005 gives 3. Callers treat a class of
// another kind like one that is not found.
const MIM_CLASS_INFO *OrdinaryClass(uint32_t cid)
{
    return (cid >> 13 & 7) == PLT_KIND_ORDINARY ? MIM_LIB_SearchClassInfoByCid(cid) : nullptr;
}

// Carries out one command: FindRows picks the records, Prepare collects a change for each, Commit
// writes and reports them together. The list of changes is not emptied afterwards, so each command
// needs a new Writer.
class Writer
{
public:
    Writer(CFG_SESSION_CB &session, uint32_t object, const MIM_CLASS_INFO &info, CFG_LOCAL_DATA *local)
        : session(session), object(object), info(info), local(local), cdb(session.uiCandidateConfigDataID),
          rdb(session.uiRunningConfigDataID), owners(cdb, rdb)
    {
    }

    uint32_t Write(Order order, const std::vector<Field> &fields, const std::vector<Field> &clear)
    {
        std::vector<std::vector<uint8_t>> rows;
        uint32_t result = FindRows(order, fields, rows);
        if (result)
            return result;
        // A batch command passes over records of other virtual systems in silence, while a command
        // for a single record is refused. Rows dropped here count as not found below.
        if (order.batch)
            std::erase_if(rows, [&](const std::vector<uint8_t> &row) { return !IsOwn(Row(info, row.data())); });
        else if (!rows.empty() && !IsOwn(Row(info, rows.front().data())))
            return PLT_ERR_NO_VS;
        if (rows.empty() &&
            (order.operation == Operation::Create || (order.batch && order.operation == Operation::Set)))
            return Create(fields, clear);
        if (rows.empty())
            return order.operation == Operation::Delete && IsRemoval() ? PLT_OK : PLT_ERR_NOT_FOUND;
        if (order.operation == Operation::Create)
            return PLT_ERR_EXISTS;
        // Each change is prepared before the first is written, so an error at the third of five
        // rows leaves the database untouched.
        for (const std::vector<uint8_t> &row : rows) {
            Row old(info, row.data());
            result = order.operation == Operation::Delete ? Prepare(Operation::Delete, &old, nullptr)
                                                          : Set(old, fields, clear);
            if (result)
                return result;
        }
        return Commit();
    }

private:
    // A session reaches the records of its own virtual system only.
    bool IsOwn(Row row) { return owners.Has(model::DetachedOrFirst(session.uiVrId), row); }

    // Those that the block means: by its key, or in batch forms by all values in it. A virtual
    // system that it does not name is the one that the session works on.
    uint32_t FindRows(Order order, const std::vector<Field> &fields, std::vector<std::vector<uint8_t>> &rows)
    {
        CMF_DB_CONDS conds{};
        // The block's values pass through Fill first, so that the conditions compare what a row
        // would hold, such as an index instead of a name.
        model::NewRow wanted(info);
        if (uint32_t result = Fill(wanted, fields))
            return result;
        auto isGiven = [&](uint16_t fid) { return wanted.View().IsSet(fid); };
        // Comes before the loop, so that the conditions take it in like a value from the block.
        if (info.usVsFid && !isGiven(info.usVsFid))
            wanted.SetNumber(info.usVsFid, session.uiActVr);
        for (uint32_t fid = 1; fid <= info.usFieldNum && conds.usNum < std::size(conds.astCond); fid++) {
            const MIM_FIELD_INFO &field = info.pstField[fid - 1];
            bool key = field.ucFlags & PLT_FIELD_KEY;
            if (key && !isGiven(field.usFid) && !order.batch && order.operation != Operation::Create)
                return PLT_ERR_ARGUMENT; // it could be any
            // Take key 1 and plain field 3, both in the block. A batch deletion (type 6) compares
            // both; the other forms compare key 1 alone, because field 3 is then a new value and
            // not a search term. Without key 1, types 32 and 187 search with no condition on it,
            // and type 2 has been refused above.
            bool matters = order.batch && order.operation == Operation::Delete ? isGiven(field.usFid) : key;
            if (!matters || (order.batch && !isGiven(field.usFid)))
                continue;
            std::span<const uint8_t> value = wanted.View().Value(field);
            CMF_DB_COND &cond = conds.astCond[conds.usNum];
            if (value.size() > sizeof cond.aucValue)
                return PLT_ERR_DOES_NOT_FIT;
            cond.ucFieldId = static_cast<uint8_t>(field.usFid);
            memcpy(cond.aucValue, value.data(), value.size());
            conds.usNum++;
        }
        return Select(conds, rows);
    }

    // Counts first, to know how large the buffer must be, then fetches. No match is no error here:
    // rows stays empty, and Write decides what that means.
    uint32_t Select(const CMF_DB_CONDS &conds, std::vector<std::vector<uint8_t>> &rows)
    {
        uint32_t num = 0, length = model::RowLength(info);
        uint32_t result = CMF_TPC_CountMatchingRecs(cdb, rdb, info.usTblId, &conds, &num);
        if (result || num == 0)
            return result == PLT_ERR_NOT_FOUND ? PLT_OK : result;
        std::vector<uint8_t> bytes(size_t{num} * length);
        CMF_DB_RECBUF buffer{.uiBufLen = static_cast<uint32_t>(bytes.size()), .pucBuf = bytes.data()};
        if ((result = CMF_TPC_SelectAllRec(cdb, rdb, info.usTblId, &conds, nullptr, &buffer)))
            return result == PLT_ERR_NOT_FOUND ? PLT_OK : result;
        // The buffer is cut up by the model's length, so the database has to agree on it: at 40
        // bytes, row 2 is taken from bytes 80 to 119.
        if (buffer.uiRecLen != length)
            return PLT_ERR_DOES_NOT_FIT;
        for (uint32_t i = 0; i < buffer.usRecNum; i++)
            rows.emplace_back(bytes.begin() + i * length, bytes.begin() + (i + 1) * length);
        return PLT_OK;
    }

    // Applies the fields in the order of the block and stops at the first that does not fit. The
    // row is then half filled, and the callers drop it.
    uint32_t Fill(model::NewRow &row, const std::vector<Field> &fields)
    {
        for (const Field &field : fields) {
            if (!model::FieldOf(info, field.head.fid))
                return PLT_ERR_DOES_NOT_FIT;
            if (field.head.flags & ClearThisField)
                row.Clear(field.head.fid);
            else if (uint32_t result = SetValue(row, field))
                return result;
        }
        return PLT_OK;
    }

    uint32_t SetValue(model::NewRow &row, const Field &field)
    {
        const MIM_FIELD_INFO &to = *model::FieldOf(info, field.head.fid);
        if (field.head.type == NameInsteadOfValue) {
            uint32_t index = 0;
            uint16_t found = 0, length = sizeof index;
            uint32_t result = CMF_QueryIndexByName(cdb, rdb, session.uiActVr, field.value.data(), field.head.length,
                                                   &index, &found, &length, local);
            // The value begins with the class id of the named object. A field whose uiRefCid is 0
            // takes a name of any class.
            if (!result && to.uiRefCid && to.uiRefCid != Load<uint32_t>(field.value.data()))
                return PLT_ERR_DOES_NOT_FIT; // that class has another object with this index
            return result ? result : row.SetNumber(to.usFid, index) ? PLT_OK : PLT_ERR_DOES_NOT_FIT;
        }
        if (to.ucType == PLT_TYPE_TEXT) {
            // The text need not end with a zero byte: strnlen stops at the end of the field.
            auto *text = reinterpret_cast<const char *>(field.value.data());
            return row.SetText(to.usFid, {text, strnlen(text, field.value.size())}) ? PLT_OK : PLT_ERR_DOES_NOT_FIT;
        }
        // A number may come in more bytes than it is stored in, if it is small enough.
        bool isNumber =
            to.usLen <= 4 && (field.value.size() == 1 || field.value.size() == 2 || field.value.size() == 4);
        // For a field of one byte, 7 fits even if it comes in four bytes, and 300 does not. A
        // value of 6 or 16 bytes goes to the row unconverted.
        bool set = isNumber ? row.SetNumber(to.usFid, model::LoadNumber(field.value.data(), field.head.length))
                            : row.Set(to.usFid, field.value);
        return set ? PLT_OK : PLT_ERR_DOES_NOT_FIT;
    }

    uint32_t Create(const std::vector<Field> &fields, const std::vector<Field> &clear)
    {
        model::NewRow row(info);
        // Comes before Fill, so that a virtual system named in the block replaces this one.
        if (info.usVsFid)
            row.SetNumber(info.usVsFid, session.uiActVr);
        uint32_t index = 0, result = Fill(row, fields);
        if (!result)
            result = Fill(row, clear);
        // Hands over the index noted for this session, object and class. That note is made at the
        // end of this method, after an earlier success.
        if (!result)
            result =
                PLT_TakeIndexAgain(cdb, rdb, info.uiCid, PLT_IndexMadeBy(session.usSsnId, object, info.uiCid), &index);
        if (result)
            return result;
        // The index has to be in the row before Prepare, which copies the row into the atom.
        row.SetIndex(index);
        Row now = row.View();
        result = Prepare(Operation::Create, nullptr, &now);
        if (!result)
            result = Commit();
        // Noted only after success, because a failed Commit takes the record out again.
        if (!result)
            PLT_NoteIndexMadeBy(session.usSsnId, object, info.uiCid, index);
        return result;
    }

    uint32_t Set(Row old, const std::vector<Field> &fields, const std::vector<Field> &clear)
    {
        // Starts from the record as it is, so fields that the command does not mention keep their
        // values. The clear block comes last and wins if a field is in both. Prepare copies the
        // rows, so this one may end with the method.
        model::NewRow row(old);
        uint32_t result = Fill(row, fields);
        if (!result)
            result = Fill(row, clear);
        Row now = row.View();
        return result ? result : Prepare(Operation::Set, &old, &now);
    }

    struct BlockFree {
        void operator()(void *block) const { QEB_Free_F(block, __FILE__, __LINE__); }
    };
    template <class T> using Block = std::unique_ptr<T, BlockFree>;
    // Prepare checks the result for null, and MarkChanged relies on the bytes being zero at the
    // start.
    template <class T> static Block<T> NewBlock(size_t size)
    {
        return Block<T>(static_cast<T *>(CMF_MallocInit(nullptr, static_cast<uint32_t>(size), __FILE__, __LINE__)));
    }

    // One record, and the atom that tells of it. The new row lies in the atom's data, the old one
    // is what the atom remembers.
    struct Change {
        Block<DEP_ATOM_CB> atom;
        Block<uint8_t> data, before;
        const uint8_t *oldRow, *newRow; // in the blocks above, also once these belong to the session
        uint32_t index, atomId;
    };

    // Builds a change but writes nothing to the database yet. One of the rows may be null, not
    // both: without an old row it is a creation, without a new one a deletion.
    uint32_t Prepare(Operation operation, const Row *old, const Row *now)
    {
        const Row &row = now ? *now : *old;
        // Write has looked at the old row only. A creation or a set may name another virtual
        // system, so the row as it will be is checked too.
        if (!IsOwn(row))
            return PLT_ERR_NO_VS;
        // The data holds the operation at 0, the length at 2, the class id at 4, the bits of
        // changed fields from 12, then the row and the virtual system. If usWords is 2, the row
        // begins at 12 + 8 = 20; MergeId counts on the same place.
        size_t words = 4u * info.usWords, size = row.Bytes().size(), length = 28 + 2 * words + info.uiRecLen;
        Change change{NewBlock<DEP_ATOM_CB>(sizeof(DEP_ATOM_CB)),
                      NewBlock<uint8_t>(length),
                      old ? NewBlock<uint8_t>(size) : nullptr,
                      nullptr,
                      nullptr,
                      row.Index(),
                      0};
        if (!change.atom || !change.data || (old && !change.before))
            return PLT_ERR_MEMORY;
        uint32_t vs = info.usVsFid ? row.Vs() : session.uiActVr;
        uint8_t *data = change.data.get();
        Store(data, static_cast<uint16_t>(operation));
        Store(data + 2, static_cast<uint16_t>(length - 4));
        Store(data + 4, info.uiCid);
        MarkChanged(old, now, data + 12);
        memcpy(data + 12 + words, row.Bytes().data(), size);
        Store(data + 12 + words + size, vs);
        if (old)
            memcpy(change.before.get(), old->Bytes().data(), size);

        DEP_OBJ_CB *owner = nullptr;
        DEP_ObjDepGetObjCB(session.usSsnId, object, &owner);
        DEP_ATOM_DEP others{};
        DEP_SessionGetAtomDep(session.usSsnId, &others);
        // The number that the atom will have once Tell inserts it: with 5 atoms in the session,
        // the third change gets 5 + 2 = 7. This holds because Tell takes the changes in the order
        // of the list.
        uint32_t number = others.uiAtomNum + static_cast<uint32_t>(changes.size());
        *change.atom =
            DEP_ATOM_CB{.uiRootObjId = owner ? owner->uiRootObjId : object,
                        .uiFatherObjId = object,
                        .uiCmdObjId = owner ? owner->uiCmdObjId : object,
                        .uiDimAtomId = number,
                        .uiDimMergeId = operation == Operation::Create ? number : MergeId(*old, others, number),
                        .pData = data,
                        .uiVrId = vs,
                        .pBefore = change.before.get()};
        change.oldRow = change.before.get();
        // For a deletion the data holds the old row, so this null pointer is what tells Apply and
        // NoteOperated that no row follows.
        change.newRow = now ? data + 12 + words : nullptr;
        change.atomId = number;
        changes.push_back(std::move(change));
        return PLT_OK;
    }

    // Writes all records, then tells of them. After a failure nothing stays of either.
    uint32_t Commit()
    {
        uint32_t result = PLT_OK;
        // These count what has succeeded, so that only this is undone. If three records are
        // written and the second atom is refused, written is 3 and told is 1: three records go
        // back, and one atom is taken out.
        size_t written = 0, told = 0;
        while (!result && written < changes.size())
            if (!(result = Apply(changes[written], false)))
                written++;
        while (!result && told < changes.size())
            if (!(result = Tell(changes[told])))
                told++;
        if (result == PLT_OK)
            return PLT_OK;
        // Last first, so that each change finds the database as it was right after its own
        // writing.
        while (written > 0)
            Apply(changes[--written], true);
        // Asked before the moves below, which would change the answer. If other atoms were already
        // set aside, clearing would drop them together with these.
        const bool othersUndone = DEP_SessionExistRollBackAtomDep(session.usSsnId);
        while (told > 0)
            DEP_MoveAtomCBToRollbackAtomDep(session.usSsnId, changes[--told].atomId);
        if (!othersUndone)
            DEP_SessionClearRollBackAtomDep(session.usSsnId);
        return result;
    }

    // Swapping the rows turns a change round: a creation, undone, has an old row and no new one,
    // and so deletes. A missing row has length 0.
    uint32_t Apply(const Change &change, bool back)
    {
        uint32_t length = model::RowLength(info);
        const uint8_t *old = change.oldRow, *now = change.newRow;
        if (back)
            std::swap(old, now);
        PLT_CHANGE record{info.usTblId, old ? length : 0, now ? length : 0, old, now};
        return PLT_StoreApply(cdb, rdb, &record);
    }

    uint32_t Tell(Change &change)
    {
        uint32_t vs = change.atom->uiVrId;
        if (uint32_t result = DEP_AtomDepInsertAtomCB(session.usSsnId, change.atom.get(), local))
            return result;
        // From here the blocks belong to the session, and freeing them here too would free them
        // twice. After a failed insertion they stay with the change and are freed with it.
        change.atom.release();
        change.data.release();
        change.before.release();
        if (vs != session.uiVrId)
            DEP_AddBuildrunHaTopInstance(vs, 0, info.uiCid, change.index, session.usSsnId);
        // A set has both rows and is left out: the virtual system was there before and still is.
        return DEP_ClassIsOperateVR(info.uiCid) && !(change.oldRow && change.newRow) ? NoteOperated(change) : PLT_OK;
    }

    // A virtual system is created or deleted.
    uint32_t NoteOperated(const Change &change)
    {
        // Relies on the values of such a class beginning with the layout of CMF_VS_CONTAINER. The
        // blocks have been released by now, so the row is reached through the plain pointers.
        const auto container =
            Load<CMF_VS_CONTAINER>(Row(info, change.newRow ? change.newRow : change.oldRow).Values().data());
        const auto operation = static_cast<uint16_t>(change.newRow ? Operation::Create : Operation::Delete);
        const uint32_t result = DEP_CreateOperateVrNode(session.usSsnId, container.uiVsId, container.acName, operation);
        return result || !change.newRow
                   ? result
                   : CMF_InitVRIndex(session.usSsnId, container.uiVsId, container.uiLsId, rdb, local);
    }

    // One bit for each field whose value is another now.
    void MarkChanged(const Row *old, const Row *now, uint8_t *words) const
    {
        for (uint32_t fid = 1; fid <= info.usFieldNum; fid++) {
            const MIM_FIELD_INFO &field = info.pstField[fid - 1];
            bool changed = !old || !now ? (now ? now : old)->IsSet(fid)
                                        : old->IsSet(fid) != now->IsSet(fid) ||
                                              !std::ranges::equal(old->Value(field), now->Value(field));
            // Field 10 is bit 1 of byte 1, as 9 / 8 and 9 % 8 are both 1. Bits are only added, so
            // the words must be zero beforehand.
            words[(fid - 1) / 8] |= static_cast<uint8_t>(changed << (fid - 1) % 8);
        }
    }

    // All atoms that changed the same record have the number of the first one.
    uint32_t MergeId(const Row &row, const DEP_ATOM_DEP &others, uint32_t number) const
    {
        if (!IsTouched(row))
            return number;
        // Backwards, because the nearest atom of the record has already taken over the number: if
        // atom 3 changed the record first and atom 7 took 3 from it, atom 9 finds atom 7 and gets
        // 3 too.
        for (uint32_t i = others.uiAtomNum; i-- > 0;) {
            const DEP_ATOM_CB *atom = others.ppstAtom[i];
            if (atom && atom->pData && Load<uint32_t>(atom->pData + 4) == info.uiCid &&
                Row(info, atom->pData + 12 + 4u * info.usWords).Index() == row.Index())
                return atom->uiDimMergeId;
        }
        return number;
    }

    // Spares the search through all atoms: most records are changed once.
    bool IsTouched(const Row &row) const
    {
        CMF_DB_CONDS conds{.usNum = 1};
        uint32_t index = row.Index(), running = 0;
        // The id one past the last field stands for the record's index.
        conds.astCond[0].ucFieldId = static_cast<uint8_t>(info.usFieldNum + 1);
        memcpy(conds.astCond[0].aucValue, &index, sizeof index);
        std::vector<uint8_t> before(model::RowLength(info));
        CMF_DB_RECBUF buffer{.usRecNum = 1, .uiBufLen = static_cast<uint32_t>(before.size()), .pucBuf = before.data()};
        // Without a candidate, the search sees the running database alone. A record that is
        // missing there or differs counts as touched; a failed reading does too, which costs no
        // more than the search in MergeId.
        running = CMF_TPC_SelectFirstRec(PLT_DB_NONE, rdb, info.usTblId, &conds, nullptr, &buffer);
        return running != PLT_OK || !std::ranges::equal(before, row.Bytes());
    }

    // "Remove" instead of "delete": nothing to delete is no failure.
    bool IsRemoval() const
    {
        // The object itself is asked first, then that of its command, unless the first already has
        // the attribute.
        uint32_t set = 0;
        for (uint32_t id : {object, DEP_GetCmdObjIDByObjID(session.usSsnId, object)})
            if (!set)
                DEP_CfgObjGetAttribute(session.usSsnId, id, MayBeMissing, &set, local);
        return set != 0;
    }

    CFG_SESSION_CB &session;
    uint32_t object;
    const MIM_CLASS_INFO &info;
    CFG_LOCAL_DATA *local;
    // These must stay declared before owners, which is built from them: members are initialised in
    // the order of declaration.
    uint32_t cdb, rdb;
    model::Owners owners;
    std::vector<Change> changes;
};

const DEP_OBJ_CB *ObjectOf(uint16_t session, uint32_t object)
{
    DEP_OBJ_CB *found = nullptr;
    return DEP_ObjDepGetObjCB(session, object, &found) == PLT_OK ? found : nullptr;
}

// As the session's candidate has them.
uint32_t ListEveryVs(uint16_t session, uint32_t *number, uint32_t **list)
{
    uint32_t cdb = PLT_DB_NONE, db = PLT_DB_NONE, count = 0;
    CMF_VS_REC *systems = nullptr;
    uint32_t result = DEP_SessionGetDBID(session, &cdb, &db);
    if (!result)
        result = CMF_GetVrListFromDB(cdb, db, &count, &systems);
    if (result || !count)
        return result;
    *list = static_cast<uint32_t *>(CMF_MallocInit(nullptr, count * uint32_t{sizeof **list}, __FILE__, __LINE__));
    // Counts on from what number holds, so the caller has to set it to 0 first. Without memory for
    // the list the loop does nothing, and the systems are still freed below.
    for (; *list && *number < count; ++*number)
        (*list)[*number] = systems[*number].uiVsId;
    QEB_Free_F(systems, __FILE__, __LINE__);
    return *list ? PLT_OK : PLT_ERR_MEMORY;
}

} // namespace

uint32_t CMF_ConfigObjMsgProcess(void *, CFG_SESSION_CB *pstSession, uint32_t uiObjId, const CFG_CFGI_BLOCK *pstBlock,
                                 CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSession || !pstBlock)
        return PLT_ERR_NULL;
    std::optional<Order> order = OrderOf(pstBlock->usType);
    std::vector<Field> fields, clear;
    if (!order)
        return PLT_ERR_ARGUMENT;
    // The length has to cover the fixed part before the class id at byte 4 may be read.
    if (pstBlock->usLen + 4u < sizeof(DEP_OBJ_BLOCK) || !ReadFields(pstBlock, fields))
        return PLT_ERR_DAMAGED;
    const MIM_CLASS_INFO *info = OrdinaryClass(Load<uint32_t>(reinterpret_cast<const uint8_t *>(pstBlock) + 4));
    if (!info)
        return PLT_ERR_NOT_FOUND;
    // Fields that the command clears stand in a block of their own, if it has both kinds.
    const DEP_OBJ_CB *object = ObjectOf(pstSession->usSsnId, uiObjId);
    // The clear block goes with the object's own block; another block handed over by the caller is
    // written by itself.
    bool isOwnBlock = object && reinterpret_cast<const void *>(object->pstBlock) == pstBlock;
    if (isOwnBlock && object->pstClearBlock && !ReadFields(object->pstClearBlock, clear))
        return PLT_ERR_DAMAGED;
    return Writer(*pstSession, uiObjId, *info, pstLocal).Write(*order, fields, clear);
}

uint32_t CMF_IsNeedSptParse(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiPhase, uint32_t *puiNeed,
                            CFG_LOCAL_DATA *)
{
    if (!puiNeed)
        return PLT_ERR_NULL;
    const DEP_OBJ_CB *object = ObjectOf(usSessionId, uiObjId);
    if (!object)
        return PLT_ERR_NOT_FOUND;
    // A class has one bit for each phase: with usScript 0x0A, phases 1 and 3 give 1. An object
    // without a block or with an unknown class gives 0, as does a phase from 16 on.
    const MIM_CLASS_INFO *info = object->pstBlock ? MIM_LIB_SearchClassInfoByCid(object->pstBlock->uiClassId) : nullptr;
    *puiNeed = info && uiPhase < 16 ? info->usScript >> uiPhase & 1 : 0;
    return PLT_OK;
}

uint32_t CMF_IsComplexCmd(const CFG_CFGI_BLOCK *pstBlock, uint8_t *pucComplex, CFG_LOCAL_DATA *)
{
    if (!pstBlock || !pucComplex)
        return PLT_ERR_NULL;
    // The class id lies right behind the four bytes that the length leaves out, so 4 is the least
    // length that holds it.
    if (pstBlock->usLen < sizeof(uint32_t))
        return PLT_ERR_DAMAGED;
    uint32_t cid = Load<uint32_t>(reinterpret_cast<const uint8_t *>(pstBlock) + 4);
    *pucComplex = (cid >> 13 & 7) == PLT_KIND_COMPLEX;
    return PLT_OK;
}

uint32_t CMF_GetEnvVrListByObjId(uint16_t usSessionId, uint32_t uiObjId, uint32_t *puiNum, uint32_t **ppuiVsId,
                                 CFG_LOCAL_DATA *)
{
    if (!puiNum || !ppuiVsId)
        return PLT_ERR_NULL;
    *puiNum = 0;
    *ppuiVsId = nullptr;
    const DEP_OBJ_CB *object = ObjectOf(usSessionId, uiObjId);
    if (!object)
        return PLT_ERR_NOT_FOUND;
    const MIM_CLASS_INFO *info = object->pstBlock ? MIM_LIB_SearchClassInfoByCid(object->pstBlock->uiClassId) : nullptr;
    constexpr uint16_t FOR_EACH_VS = 1 << 1 | 1 << 3; // the phases before and after
    if (info && info->uiFlags & PLT_CLASS_ALL_VS && info->usScript & FOR_EACH_VS)
        return ListEveryVs(usSessionId, puiNum, ppuiVsId);
    std::vector<Field> fields;
    if (!info || !info->usVsFid || !ReadFields(object->pstBlock, fields))
        return PLT_OK;
    // The first field that gives another virtual system by number decides; one given by name is
    // passed over.
    for (const Field &field : fields) {
        uint32_t vs = model::LoadNumber(field.value.data(), field.head.length);
        if (field.head.fid != info->usVsFid || field.head.type == NameInsteadOfValue || vs == object->uiVrId)
            continue;
        // Even a single number gets memory of its own, because the caller frees the list in either
        // case.
        auto *list = static_cast<uint32_t *>(CMF_MallocInit(nullptr, sizeof(uint32_t), __FILE__, __LINE__));
        if (!list)
            return PLT_ERR_MEMORY;
        *list = vs;
        *ppuiVsId = list;
        *puiNum = 1;
        break;
    }
    return PLT_OK;
}

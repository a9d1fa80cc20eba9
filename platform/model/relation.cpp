// What the model says about objects that others refer to, when they are deleted.
#include <map>

#include "platform/depository/depository.h"
#include "platform/message/message.h"
#include "platform/model/class.h"
#include "platform/model/class_block.h"
#include "platform/model/command_block.h"
#include "platform/model/index.h"
#include "platform/model/record.h"
#include "platform/model/table.h"

using namespace model;

namespace
{

// Every record of a class table that holds that value in the field, copied.
uint32_t FindRows(uint32_t cdb, uint32_t rdb, const MIM_CLASS_INFO &info, const CMF_DB_CONDS *where,
                  std::vector<std::vector<uint8_t>> &rows)
{
    // Copies outlive the visit, so Collect can keep them and move them on after the table has been
    // read.
    uint32_t code = ForEach({cdb, rdb, info.usTblId}, where, [&](std::span<const uint8_t> row) -> uint32_t {
        if (!RowFits(info, row.size()))
            return PLT_ERR_DOES_NOT_FIT;
        rows.emplace_back(row.begin(), row.end());
        return PLT_OK;
    });
    // A child class whose table was not made yet has no rows, so a missing table counts as an
    // empty answer.
    return code == PLT_DB_NO_TABLE ? PLT_OK : code;
}

// The objects that go together with one, and what stands against it.
class Removal
{
public:
    // Both references are kept, not copied: the block and the request have to outlive the Removal.
    Removal(const ClassBlock &block, const MIM_REL_REQ &request) : m_block(block), m_request(request) {}

    // Children come before the objects that they refer to.
    uint32_t Collect(const MIM_CLASS_INFO &info, std::vector<uint8_t> bytes)
    {
        Row row(info, bytes.data());
        Object id{info.uiCid, row.Index()};
        // Noted before its children are looked for, so that relations in a circle come to an end.
        // If A and B refer to each other, Collect(A) calls Collect(B), which finds A again and
        // returns here at once.
        if (!m_found.emplace(id, true).second)
            return PLT_OK;
        for (const Relation &relation : m_block.RelationsOf(info.uiCid)) {
            const MIM_CLASS_INFO *child = m_block.Find(relation.child);
            Where refers;
            refers.Is(static_cast<uint8_t>(relation.fid), id.second);
            std::vector<std::vector<uint8_t>> rows;
            // A child class that the block does not know adds no rows and is no failure.
            uint32_t code = child ? FindRows(m_request.uiCdbId, m_request.uiRdbId, *child, refers, rows) : PLT_OK;
            for (std::vector<uint8_t> &found : rows) {
                if (code)
                    break;
                // A row that cascades is followed further down. Another one is just noted, since a
                // later path may still bring the same object into m_found.
                if (relation.cascade)
                    code = Collect(*child, std::move(found));
                else
                    m_against.emplace_back(child->uiCid, Row(*child, found.data()).Index());
            }
            if (code)
                return code;
        }
        // Stored after the loop over its children, which gives m_rows its order. The pointer to
        // info stays in the list, so the class description must live as long as the Removal.
        m_rows.emplace_back(&info, std::move(bytes));
        return PLT_OK;
    }
    // Whether an object that stays refers to one that would go.
    bool IsRefused() const
    {
        // Judged after the whole collection. An object that refuses by one relation but cascades
        // by another is in both lists, goes too, and is no hindrance.
        for (const Object &object : m_against)
            if (!m_found.contains(object))
                return true;
        return false;
    }
    // After a successful Collect the object asked for is itself in m_rows, so one row means that
    // nothing goes with it.
    bool IsAlone() const { return m_rows.size() == 1; }
    uint32_t Delete(CFG_SESSION_CB *session, CFG_LOCAL_DATA *local) const
    {
        // The object asked for is the last row, so it is deleted here as well. The first failure
        // ends the loop.
        for (const auto &[info, bytes] : m_rows) {
            std::vector<uint8_t> command = DeleteCommand(Row(*info, bytes.data()));
            // The block points into the vector, which must stay alive until the call has returned.
            auto *block = reinterpret_cast<const CFG_CFGI_BLOCK *>(command.data());
            if (uint32_t code =
                    CMF_ConfigObjMsgProcess(m_request.pClassRelMap, session, m_request.uiObjId, block, local))
                return code;
        }
        return PLT_OK;
    }

private:
    using Object = std::pair<uint32_t, uint32_t>; // class, index
    const ClassBlock &m_block;
    const MIM_REL_REQ &m_request;
    // The key alone counts here; the value is true for each entry.
    std::map<Object, bool> m_found;
    std::vector<Object> m_against;
    std::vector<std::pair<const MIM_CLASS_INFO *, std::vector<uint8_t>>> m_rows;
};

// Takes a key field from a command block. A virtual system that it does not name is the one
// that the session works on.
bool SetKey(const MIM_REL_REQ &request, const void *command, const MIM_FIELD_INFO &to, NewRow &row)
{
    CommandField field;
    const uint8_t *value = FindInCommand(command, to.usFid, field);
    // A missing key field is accepted just for the virtual system; another one makes the key
    // incomplete and the answer false.
    if (!value)
        return to.ucFlags & PLT_FIELD_VS && row.SetNumber(to.usFid, request.stPub.uiActVr);
    // The command gives a name where the row holds an index, so the name is looked up first. A
    // name that is not found makes the key unusable.
    if (field.type == NAME_OF_OBJECT) {
        uint32_t index = 0;
        uint16_t kind = 0, length = sizeof index;
        return CMF_QueryIndexByName(request.uiCdbId, request.uiRdbId, request.stPub.uiActVr, value, field.length,
                                    &index, &kind, &length, nullptr) == PLT_OK &&
               row.SetNumber(to.usFid, index);
    }
    // The text may fill its field without a closing zero, hence the bounded length.
    auto *text = reinterpret_cast<const char *>(value);
    if (to.ucType == PLT_TYPE_TEXT)
        return row.SetText(to.usFid, {text, strnlen(text, field.length)});
    return to.usLen <= 4 ? row.SetNumber(to.usFid, LoadNumber(value, field.length))
                         : row.Set(to.usFid, {value, field.length});
}

// The row of the object that a command block names by its key.
uint32_t FindObject(const MIM_REL_REQ &request, const MIM_CLASS_INFO &info, const void *command,
                    std::vector<uint8_t> &row)
{
    // The key values pass through a row of the class, so that the search compares them in the form
    // in which the table stores them.
    NewRow wanted(info);
    Where key;
    for (uint32_t i = 0; i < info.usKeyNum; ++i) {
        const MIM_FIELD_INFO &field = *FieldOf(info, info.pusKeyFid[i]);
        // An incomplete key is told as an object not found, which MIM_LIB_ProcessClassRelAction
        // does not treat as a failure of its own.
        if (!SetKey(request, command, field, wanted))
            return PLT_ERR_NOT_FOUND;
        key.Bytes(static_cast<uint8_t>(field.usFid), wanted.View().Value(field));
    }
    uint32_t code = FirstRecord({request.uiCdbId, request.uiRdbId, info.usTblId}, key, row);
    // A failed search returns its own code; the length is checked just for a row that was found.
    return code || RowFits(info, row.size()) ? code : PLT_ERR_DOES_NOT_FIT;
}

} // namespace

// Finds the stored row, collects what refers to it, and either refuses, leaves the deletion to the
// caller with 0 in pucHandled, or deletes the whole group and sets it to 1.
uint32_t MIM_LIB_ProcessClassRelAction(MIM_REL_REQ *pstReq, uint32_t uiCid, const void *pstObjRec, uint8_t *pucHandled,
                                       CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstObjRec || !pucHandled)
        return Report(PLT_ERR_NULL, "relation request");
    *pucHandled = 0;
    const ClassBlock *block = Model();
    const MIM_CLASS_INFO *info = block ? block->Find(uiCid) : nullptr;
    if (!info || KindOf(uiCid) != PLT_KIND_ORDINARY)
        return PLT_OK;
    std::vector<uint8_t> row;
    uint32_t code = FindObject(*pstReq, *info, pstObjRec, row);
    if (code)
        return code == PLT_ERR_NOT_FOUND || code == PLT_DB_NO_TABLE
                   ? PLT_OK
                   : Report(code, info->acName); // the writer reports it
    // Taken from the stored row, because Collect and the deletion work with this request. It has
    // to happen before the row is moved into Collect.
    if (info->usVsFid)
        pstReq->stPub.uiActVr = Row(*info, row.data()).Vs();
    if (block->RelationsOf(uiCid).empty())
        return PLT_OK;

    Removal removal(*block, *pstReq);
    if ((code = removal.Collect(*info, std::move(row))))
        return Report(code, "objects that refer to a deleted one");
    // Asked before the first deletion, so a refusal leaves the objects as they were.
    if (removal.IsRefused())
        return PLT_ERR_STILL_REFERRED_TO;
    if (removal.IsAlone())
        return PLT_OK;
    CFG_SESSION_CB *session = DEP_GetSessionCB(pstReq->usSessionId);
    if (!session)
        return PLT_ERR_NO_SESSION;
    if ((code = removal.Delete(session, pstLocal)))
        return Report(code, "delete what refers to an object");
    *pucHandled = 1;
    return PLT_OK;
}

// Compares what an atom says was done with the record that the session's databases now show for
// the same key.
bool MIM_LIB_AtomIsValid(uint16_t usSessionId, const DEP_ATOM_CB *pstAtom)
{
    uint32_t cdb = NONE, rdb = NONE;
    if (!pstAtom || !pstAtom->pData || DEP_SessionGetDBID(usSessionId, &cdb, &rdb))
        return false;
    const uint8_t *data = pstAtom->pData;
    uint16_t op = Load<uint16_t>(data), length = Load<uint16_t>(data + 2);
    const MIM_CLASS_INFO *info = length >= 4 ? MIM_LIB_SearchClassInfoByCid(Load<uint32_t>(data + 4)) : nullptr;
    // The length must match exactly. With usWords 2 and a record of 40 bytes it is 24 + 16 + 40 =
    // 80, and the record starts at 12 + 8 = 20.
    if (!info || length != 24 + 8u * info->usWords + info->uiRecLen)
        return false;

    Row row(*info, data + 12 + 4u * info->usWords);
    Where key;
    for (uint32_t i = 0; i < info->usKeyNum; ++i)
        key.Bytes(static_cast<uint8_t>(info->pusKeyFid[i]), row.Value(*FieldOf(*info, info->pusKeyFid[i])));
    std::vector<uint8_t> today;
    uint32_t code = FirstRecord({cdb, rdb, info->usTblId}, key, today);
    // Operation 0 needs the record to be there now, operation 2 needs the search to find none.
    if (op == 0 || op == 2)
        return (code == PLT_OK) == (op == 0);
    // Another operation needs a record that exists and, if the atom carries an earlier state,
    // differs from it.
    return code == PLT_OK && (!pstAtom->pBefore || memcmp(pstAtom->pBefore, today.data(), today.size()) != 0);
}

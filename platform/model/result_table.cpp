/*
 * Keeps lists of the objects that a session's candidate creates, sets or deletes, and merges the
 * candidate into the running database. Results writes such a list: Begin finds the table and
 * clears the session's old records, and Add then appends numbered ones. The changes come from the
 * candidate itself or from stored checkpoints. Counting, clearing and listing go by session
 * number, mostly across the tables that ForEachTable finds by name. Apart from the tables, a map
 * in memory holds a configuration identifier for each session, and the conflict check compares a
 * candidate's old records with today's.
 */
#include "platform/model/result_table.h"

#include <map>
#include <set>
#include <string>

#include "platform/depository/depository.h"
#include "platform/messaging/messaging.h"
#include "platform/model/changes.h"
#include "platform/model/checkpoint_table.h"
#include "platform/model/class_block.h"
#include "platform/model/displays.h"
#include "platform/model/index.h"
#include "platform/model/point_chain.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

// Fields of the table, from 0; records of one session stand together.
enum ResultField : uint8_t { FIELD_SNO = 0, FIELD_SESSION = 13, FIELD_VS = 14 };

// The session is the first field of the table's key.
Where OfSession(uint16_t session)
{
    return Where().Is(FIELD_SESSION, session);
}

// Virtual system 3 gives "vr3_rslt". ForEachTable recognizes the tables by this beginning and end,
// so both places have to change together.
std::string TableName(uint32_t vs)
{
    return "vr" + std::to_string(vs) + "_rslt";
}

uint32_t DepositoryDb(uint32_t &db)
{
    uint32_t code = CFG_GetDepositoryDBID(&db, nullptr);
    return code ? Report(code, "depository database") : PLT_OK;
}

uint32_t MakeTable(uint32_t db, uint32_t vs, uint16_t &table)
{
    // The order of the definitions gives the field numbers and must match ResultField and
    // MIM_RSLT_REC: three numbers are 0 to 2, nine spares 3 to 11, op 12, ssnid 13, vrid 14, flag
    // 15. In bytes that is 48 + 2 + 2 + 4 + 1 = 57.
    TableDefinition definition(TableName(vs));
    definition.Number("sno").Number("cid").Number("iid");
    for (int i = 0; i < 9; ++i)
        definition.Number("spare" + std::to_string(i));
    definition.Field("op", 10, 2).Field("ssnid", 10, 2).Number("vrid").Field("flag", 9, 1);
    // Serial numbers start again with each filling, so they are unique just together with the
    // session.
    return definition.Key({FIELD_SESSION, FIELD_VS, FIELD_SNO}).Make(db, &table);
}

// Visits each result table until the answer is not 0.
template <class Visit> uint32_t ForEachTable(Visit visit)
{
    uint32_t db = NONE, count = 0;
    if (uint32_t code = DepositoryDb(db))
        return code;
    char(*names)[16] = nullptr;
    CMF_DB_REF ref{NONE, db, 1};
    uint32_t code = CMF_DBInfo_GetAllTableName(&ref, &count, &names);
    for (uint32_t i = 0; i < count && !code; ++i) {
        // A name that takes up all 16 bytes has no closing zero, so the length is bounded.
        std::string name(names[i], strnlen(names[i], 16));
        uint16_t table = 0;
        // Tables with other names, and those whose number cannot be found, are passed over without
        // a failure.
        if (name.starts_with("vr") && name.ends_with("_rslt") && !CMF_TPC_GetTblId(db, name.c_str(), &table))
            code = visit(Table{NONE, db, table});
    }
    // The list is freed here after a failed visit too, since the loop ends without returning.
    if (names)
        QEB_Free_F(names, __FILE__, __LINE__);
    return code;
}

// A session's table, to be filled anew.
class Results
{
public:
    // Begin has to succeed before the first Add, because Add writes to the table that Begin has
    // found.
    explicit Results(uint16_t session) : m_session(session) {}
    uint32_t Begin()
    {
        const CFG_SESSION_CB *record = DEP_GetSessionCB(m_session);
        if (!record)
            return PLT_ERR_NO_SESSION;
        uint32_t code = DepositoryDb(m_table.db);
        // The session's own virtual system chooses the table, which is made here if it is missing.
        if (!code)
            code = MIM_LIB_GetRsltseqTblId(record->uiVrId, m_table.db, &m_table.id, nullptr);
        return code ? Report(code, "result table") : DeleteRecords(m_table, OfSession(m_session));
    }
    // The virtual system given here is that of the object. It goes into the record and does not
    // choose the table.
    uint32_t Add(uint32_t cid, uint32_t index, uint16_t op, uint32_t vs)
    {
        // Starts as zeros, so the spare fields and the flag are written with a defined value.
        MIM_RSLT_REC record{};
        // Raised before use: the first record after Begin has number 1.
        record.uiSno = ++m_count;
        record.uiCid = cid;
        record.uiIid = index;
        record.usOp = op;
        record.usSsnId = m_session;
        record.uiVrId = vs;
        return InsertRecord(m_table, {reinterpret_cast<const uint8_t *>(&record), sizeof record});
    }

private:
    uint16_t m_session;
    uint32_t m_count = 0;
    Table m_table;
};

std::map<uint16_t, uint32_t> g_nodes; // configuration identifier by session

} // namespace

uint32_t MIM_LIB_GetRsltseqTblId(uint32_t uiVsId, uint32_t uiDepDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t code = MIM_LIB_RealGetRsltseqTblId(uiVsId, uiDepDbId, pusTblId, pstLocal);
    // A null pusTblId does not get as far as MakeTable, because the search before it has answered
    // with PLT_ERR_NULL.
    return code == PLT_DB_NO_TABLE ? MakeTable(uiDepDbId, uiVsId, *pusTblId) : code;
}

uint32_t MIM_LIB_RealGetRsltseqTblId(uint32_t uiVsId, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *)
{
    if (!pusTblId)
        return Report(PLT_ERR_NULL, "result table");
    return CMF_TPC_GetTblId(uiDbId, TableName(uiVsId).c_str(), pusTblId);
}

uint32_t PLT_DmBuildResult(uint16_t usSessionId)
{
    uint32_t cdb = NONE, rdb = NONE;
    uint32_t code = DEP_SessionGetDBID(usSessionId, &cdb, &rdb);
    Results results(usSessionId);
    if (!code)
        code = results.Begin();
    // Without a candidate there are no changes to list, but Begin has already removed the records
    // of an earlier one.
    if (code || cdb == NONE)
        return code;
    // Begin has just found this session's record, so it is used here without another test.
    return ForEachChange(cdb, DEP_GetSessionCB(usSessionId)->uiVrId, [&](const ObjectChange &change) {
        return results.Add(change.info->uiCid, change.index, change.op, change.vs);
    });
}

uint32_t PLT_DmPersist(uint16_t usSessionId)
{
    uint32_t cdb = NONE, rdb = NONE;
    if (uint32_t code = DEP_SessionGetDBID(usSessionId, &cdb, &rdb))
        return code;
    if (cdb == NONE)
        return PLT_OK;
    PointChain &chain = PointChain::Get();
    // Remembered so that a failed merge can tell whether this call has added a point.
    size_t points = chain.Points().size();
    // The point is written before the merge. In the other order, a stop between the two would
    // leave a change in force that no point knows.
    uint32_t code = WriteCommitPoint(cdb, rdb, usSessionId, g_pstCfgThis);
    if (!code) {
        code = CMF_TPC_CommitCDB(usSessionId, 0, 0);
        // Told of the merge with its code, whether it went well or not.
        NoteMerge(usSessionId, cdb, rdb, code);
        if (!code) {
            // The change is in force. Counters that could not be kept are written with the next one.
            CMF_IndexCommit(usSessionId, rdb, cdb, 0, nullptr);
            return PLT_OK;
        }
        // Takes back just a point that this call has added. If the number of points has not grown,
        // the last one belongs to an earlier commit and must stay.
        if (chain.Points().size() > points)
            chain.DropLast();
    }
    // Reached when the point or the merge has failed: the index numbers taken for the candidate
    // are given up.
    CMF_IndexDrop(usSessionId, rdb, cdb, nullptr);
    return Report(code, "make a candidate the running configuration");
}

uint32_t CMF_GetRsltTblRecNum(uint16_t usSessionId, uint32_t *puiNum, CFG_LOCAL_DATA *)
{
    if (!puiNum)
        return Report(PLT_ERR_NULL, "number of results");
    *puiNum = 0;
    Where mine = OfSession(usSessionId);
    // Sums over the tables, as a session's records may stand in more than one of them. After a
    // failure the number holds what was counted so far.
    return ForEachTable([&](const Table &table) {
        uint32_t count = 0;
        uint32_t code = CountRecords(table, mine, count);
        *puiNum += count;
        return code;
    });
}

uint32_t CMF_ClearCfgRsltSeqTab(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    const CFG_SESSION_CB *session = DEP_GetSessionCB(usSessionId);
    if (!session)
        return PLT_ERR_NO_SESSION;
    Table table;
    uint32_t code = DepositoryDb(table.db);
    if (!code)
        code = MIM_LIB_RealGetRsltseqTblId(session->uiVrId, table.db, &table.id, nullptr);
    // A missing table means that there is nothing to clear, so it is not made for this.
    return code == PLT_DB_NO_TABLE ? PLT_OK : code ? code : DeleteRecords(table, OfSession(usSessionId));
}

// Does not ask for the session's record, so it also works for a session that no longer exists.
uint32_t CMF_ClearLsCfgRsltSeqTab(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    Where mine = OfSession(usSessionId);
    return ForEachTable([&](const Table &table) { return DeleteRecords(table, mine); });
}

uint32_t CMF_RecreateRsltSeqTbl(uint32_t, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    uint32_t db = NONE;
    uint16_t table = 0;
    uint32_t code = DepositoryDb(db);
    if (!code)
        code = MIM_LIB_RealGetRsltseqTblId(uiVsId, db, &table, nullptr);
    if (!code)
        code = CMF_TPC_DropTbl(db, table);
    // A table that was missing beforehand is as good as one just dropped. Another failure ends
    // here, before a new table is made.
    return code && code != PLT_DB_NO_TABLE ? Report(code, "result table") : MakeTable(db, uiVsId, table);
}

uint32_t CMF_CfgResultTable_GetDiffVRList(uint16_t usSessionId, uint32_t **ppuiVsId, uint32_t *puiNum,
                                          uint32_t *puiAddVs0, CFG_LOCAL_DATA *)
{
    if (!ppuiVsId || !puiNum || !puiAddVs0)
        return Report(PLT_ERR_NULL, "virtual systems");
    // The set removes duplicates and sorts, which gives the list its order.
    std::set<uint32_t> found;
    Where mine = OfSession(usSessionId);
    uint32_t code = ForEachTable([&](const Table &table) {
        return ForEach(table, mine, [&](std::span<const uint8_t> record) {
            found.insert(Load<MIM_RSLT_REC>(record.data()).uiVrId);
            return PLT_OK;
        });
    });
    if (code)
        return code;
    *puiAddVs0 = found.erase(0) ? 1 : 0;
    // If the records name 0, 2 and 5, the flag is 1, the list holds 2 and 5, the number is 2, and
    // 12 bytes are taken. The extra entry is left unset, and it keeps the size above zero for an
    // empty list.
    uint32_t bytes = static_cast<uint32_t>((found.size() + 1) * sizeof(uint32_t));
    *ppuiVsId = static_cast<uint32_t *>(QEB_Malloc_F(g_uiCmfMemPt, bytes, __FILE__, __LINE__));
    if (!*ppuiVsId)
        return Report(PLT_ERR_MEMORY, "virtual systems");
    std::copy(found.begin(), found.end(), *ppuiVsId);
    *puiNum = static_cast<uint32_t>(found.size());
    return PLT_OK;
}

uint32_t CMF_CfgResultTable_InitFromCheckPoints(uint16_t usSessionId, uint32_t uiVsId, uint32_t uiFirst,
                                                uint32_t uiLast, CFG_LOCAL_DATA *)
{
    Results results(usSessionId);
    if (uint32_t code = results.Begin())
        return code;
    // The visitor can just answer whether to go on, so the code of a failed Add is kept here and
    // returned after the visit.
    uint32_t failed = PLT_OK;
    uint32_t code = ForEachObjectBetween(uiVsId, uiFirst, uiLast, [&](const ObjectHistory &object) {
        // An object without a state before the range was created in it, one without a state after
        // it was deleted.
        Operation op = !object.before ? CREATE : !object.after ? DELETE : SET;
        failed = results.Add(object.info->uiCid, object.index, op, object.vs);
        return failed == PLT_OK;
    });
    return code ? code : failed;
}

uint32_t MIM_UpdateCDBNode(const MIM_CDB_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstNode)
        return Report(PLT_ERR_NULL, "candidate node");
    return MIM_UpdateCDBNodeConfigID(pstNode->usSessionId, pstNode->uiConfigId, pstLocal);
}

uint32_t MIM_UpdateCDBNodeConfigID(uint16_t usSessionId, uint32_t uiConfigId, CFG_LOCAL_DATA *)
{
    const CFG_SESSION_CB *session = DEP_GetSessionCB(usSessionId);
    // An unknown session is ignored and still gives PLT_OK. Identifier 0 is replaced at once, so
    // the map keeps the configuration of this moment.
    if (usSessionId != SESSION_NONE && session)
        g_nodes[usSessionId] = uiConfigId ? uiConfigId : DEP_VsConfigIDGet(session->uiLrId, session->uiVrId);
    return PLT_OK;
}

void MIM_DeleteCDBNode(uint16_t usSessionId)
{
    g_nodes.erase(usSessionId);
}

namespace
{

// Today's record of the same table and key, compared with the one that the candidate found
// when it first touched it.
uint32_t IsUntouched(const PLT_CHANGE *change, void *context)
{
    // The context is the address of the running database's number, given by
    // MIM_CheckCurrentCDBConflict.
    uint32_t rdb = *static_cast<const uint32_t *>(context);
    const MIM_CLASS_INFO *info = Model() ? Model()->FindTable(change->usTblId) : nullptr;
    // A created record has no old state, so its key is taken from the new one.
    const uint8_t *known = change->pucOld ? change->pucOld : change->pucNew;
    if (!info || !known)
        return PLT_OK;
    if (!RowFits(*info, change->pucOld ? change->uiOldLen : change->uiNewLen))
        return PLT_ERR_DOES_NOT_FIT;
    Where key;
    Row row(*info, known);
    for (uint32_t i = 0; i < info->usKeyNum; ++i)
        key.Bytes(static_cast<uint8_t>(info->pusKeyFid[i]), row.Value(*FieldOf(*info, info->pusKeyFid[i])));
    std::vector<uint8_t> today;
    uint32_t code = FirstRecord({NONE, rdb, change->usTblId}, key, today);
    // No record today: if the candidate found one, somebody has deleted it since, which is a
    // conflict. For a creation it is the expected state.
    if (code == PLT_ERR_NOT_FOUND)
        return change->pucOld ? PLT_ERR_EXISTS : PLT_OK;
    if (code)
        return code;
    // A record that exists today although the candidate found none was created by somebody else;
    // without pucOld this is false and so a conflict.
    bool same =
        change->pucOld && today.size() == change->uiOldLen && memcmp(today.data(), change->pucOld, today.size()) == 0;
    return same ? PLT_OK : PLT_ERR_EXISTS;
}

} // namespace

bool MIM_CheckCurrentCDBConflict(uint16_t usSessionId, uint32_t, CFG_LOCAL_DATA *)
{
    uint32_t cdb = NONE, rdb = NONE;
    if (DEP_SessionGetDBID(usSessionId, &cdb, &rdb))
        return true;
    // A session without a candidate has no conflict. A code other than PLT_OK counts as one, even
    // if it tells of a failed search.
    return cdb != NONE && PLT_StoreChanges(cdb, IsUntouched, &rdb) != PLT_OK;
}

std::string model::DumpResults()
{
    std::string text;
    // The code is not looked at: after a failure the text holds the lines gathered until then.
    ForEachTable([&](const Table &table) {
        return ForEach(table, nullptr, [&](std::span<const uint8_t> bytes) {
            auto record = Load<MIM_RSLT_REC>(bytes.data());
            text += "session " + std::to_string(record.usSsnId) + " class " + std::to_string(record.uiCid) +
                    " object " + std::to_string(record.uiIid) + " operation " + std::to_string(record.usOp) +
                    " virtual system " + std::to_string(record.uiVrId) + "\n";
            return PLT_OK;
        });
    });
    return text;
}

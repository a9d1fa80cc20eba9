// Candidate databases: changes that a session collects before they become the running
// configuration.
#include "platform/database/database.h"
#include "platform/database/registry.h"
#include "platform/database/watch.h"
#include "platform/depository/depository.h"
#include "platform/log/log.h"
#include "platform/log/trace_record.h"
#include "platform/model/model.h"
#include "platform/system/system.h"

using namespace database;

namespace
{

void Report(const Candidate &candidate, const char *end, uint32_t result)
{
    constexpr uint32_t CANDIDATE_TYPE = 25;
    CMF_DB_OPER_REC record{};
    record.uiCdbId = candidate.id;
    record.uiDbId = candidate.database;
    record.stStart = candidate.begun;
    QEB_SystimeGet(&record.stCommit);
    record.uiCommitRet = result;
    // The record starts zeroed and the copy stops one byte short, so the name stays terminated
    // even when a longer text is cut.
    strncpy(record.szName, end, sizeof record.szName - 1);
    CMF_InsertOneDebugInfoNode(CANDIDATE_TYPE, &record, sizeof record);
}

// Sessions that still name an ended candidate would read another one's changes later.
void ForgetInSessions(uint32_t candidate)
{
    // Each step asks for the lowest session from the last number plus one. The walk has to stop by
    // itself at UINT16_MAX, because the cast would turn 65536 into 0 and begin again at the first
    // session.
    for (CFG_SESSION_CB *session = DEP_GetMinSessionByCond(0); session;
         session = session->usSsnId == UINT16_MAX
                       ? nullptr
                       : DEP_GetMinSessionByCond(static_cast<uint16_t>(session->usSsnId + 1)))
        if (session->uiCandidateConfigDataID == candidate)
            session->uiCandidateConfigDataID = PLT_DB_NONE;
}

// Ends a candidate, with or without applying it. One may be gone already, with its database;
// sessions and the depository's slots still have to forget it. They are told outside the
// store's mutex, since the depository has one of its own.
uint32_t End(uint32_t cdb, bool commit)
{
    // Without a candidate a rollback has reached its goal, while a commit has lost the changes it
    // was asked to apply and must say so.
    if (cdb == PLT_DB_NONE)
        return commit ? PLT_DB_NO_DATABASE : 0;
    uint32_t ret = Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        Candidate *candidate = store.FindCandidate(cdb);
        if (!candidate)
            return commit ? PLT_DB_NO_DATABASE : 0;
        // A failed merge returns before EndCandidate, so the candidate and its changes stay for
        // another try or a rollback.
        if (uint32_t failed = commit ? store.Merge(*candidate) : 0) {
            NoteFailure(candidate->database, failed, __func__);
            Report(*candidate, "commit failed", failed);
            return failed;
        }
        // Reported while the candidate is still in the store, since the record takes its id,
        // database and start time from it.
        Report(*candidate, commit ? "committed" : "rolled back", 0);
        store.EndCandidate(cdb);
        return 0;
    });
    // A rollback of a candidate that is gone gets here with 0 too, so stale references are cleared
    // all the same. Only a commit changes the running database, so a rollback tells nobody of a
    // change.
    if (!ret) {
        ForgetInSessions(cdb);
        PLT_CdbEnded(cdb);
        if (commit)
            TellOfChange();
    }
    return ret;
}

// Tests for PLT_DB_NONE itself, because End would answer a commit with PLT_DB_NO_DATABASE where a
// session with nothing to commit counts as success.
uint32_t EndOfSession(uint16_t session, bool commit)
{
    uint32_t cdb = PLT_DB_NONE, rdb = PLT_DB_NONE;
    if (uint32_t ret = DEP_SessionGetDBID(session, &cdb, &rdb))
        return ret;
    return cdb == PLT_DB_NONE ? 0 : End(cdb, commit);
}

} // namespace

uint32_t CMF_TPC_BeginCDB(uint32_t uiRdbId, uint32_t *puiCdbId)
{
    if (!puiCdbId)
        return PLT_ERR_NULL;
    return WithDatabase(uiRdbId, [&](Store &store, Database &database) -> uint32_t {
        uint32_t id;
        if (uint32_t ret = store.BeginCandidate(database, id))
            return ret;
        // Report later copies this time into the record as its start. The caller's id is written
        // only after everything has succeeded.
        QEB_SystimeGet(&store.FindCandidate(id)->begun);
        *puiCdbId = id;
        return 0;
    });
}

uint32_t CMF_TPC_CommitCDB(uint16_t usSessionId, uint32_t, uint32_t)
{
    return EndOfSession(usSessionId, true);
}

// The database number is ignored: End finds the candidate by its own id. Unlike the call by
// session, PLT_DB_NONE is an error here.
uint32_t CMF_TPC_CommitCDBEx(uint32_t, uint32_t uiCdbId)
{
    return End(uiCdbId, true);
}

uint32_t CMF_TPC_RollbackCDB(uint16_t usSessionId)
{
    return EndOfSession(usSessionId, false);
}

uint32_t CMF_TPC_RollbackCDBEx(uint32_t, uint32_t uiCdbId)
{
    return End(uiCdbId, false);
}

uint32_t CMF_TPC_RollbackByCDBId(uint32_t uiCdbId)
{
    return End(uiCdbId, false);
}

uint32_t CMF_RollbackCDB(uint16_t usSessionId)
{
    return EndOfSession(usSessionId, false);
}

uint32_t CMF_RollbackSession(uint16_t usSessionId)
{
    uint32_t cdb = PLT_DB_NONE, rdb = PLT_DB_NONE;
    if (uint32_t ret = DEP_SessionGetDBID(usSessionId, &cdb, &rdb))
        return ret;
    if (cdb == PLT_DB_NONE)
        return 0;
    // Has to come before End, while the candidate still shows which objects it made. A failure
    // here does not keep the candidate alive: End runs anyway, and its code goes before this one.
    uint32_t index = CMF_IndexDrop(usSessionId, rdb, cdb, nullptr);
    uint32_t ret = End(cdb, false);
    return ret ? ret : index;
}

uint32_t CMF_TransferCDB(uint16_t usSrcSessionId, uint16_t usDstSessionId, uint32_t *puiCdbId)
{
    if (!puiCdbId)
        return PLT_ERR_NULL;
    CFG_SESSION_CB *from = DEP_GetSessionCB(usSrcSessionId), *to = DEP_GetSessionCB(usDstSessionId);
    if (!from || !to)
        return PLT_ERR_NO_SESSION;
    if (from != to) {
        // The target's own candidate ends before the new id is stored, because End clears the id
        // in the sessions that name it. Its result is not looked at.
        if (to->uiCandidateConfigDataID != PLT_DB_NONE)
            End(to->uiCandidateConfigDataID, false);
        // A source without a candidate hands over PLT_DB_NONE, which the caller then gets as the
        // id with success. The source is cleared so that two sessions never share the moved
        // candidate through this call.
        to->uiCandidateConfigDataID = from->uiCandidateConfigDataID;
        from->uiCandidateConfigDataID = PLT_DB_NONE;
    }
    *puiCdbId = to->uiCandidateConfigDataID;
    return 0;
}

uint32_t CMF_TPC_GetActiveCDBNum(uint32_t uiRdbId, uint32_t *puiNum)
{
    if (!puiNum)
        return PLT_ERR_NULL;
    return WithDatabase(uiRdbId, [&](Store &, Database &database) -> uint32_t {
        *puiNum = database.candidates;
        return 0;
    });
}

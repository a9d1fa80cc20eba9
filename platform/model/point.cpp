/*
 * Keeps the changes of each commit as a point in the one PointChain and plays points back into a
 * database. On a commit, the candidate's changes pass the filter of IsKept into a byte buffer,
 * which is appended with a head of version and user identifier. A merge reads the points in
 * ascending order and applies their changes one by one, either in a candidate of the caller or in
 * one committed per point. A commit whose point cannot be written breaks the chain, and no points
 * are written while it is broken. CMF_DBDiff_Init has to open the chain first.
 */
#include "platform/model/point.h"

#include <cstring>
#include <memory>
#include <set>

#include "platform/depository/depository.h"
#include "platform/log/log.h"
#include "platform/model/class_block.h"
#include "platform/model/displays.h"
#include "platform/model/index.h"
#include "platform/model/point_chain.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/internal.h"

using namespace model;

namespace
{

constexpr uint32_t DESCRIPTION_SIZE = 15572, FLOW_ID_OFFSET = 12;
constexpr uint32_t CMF_COMPONENT = 0;

uint32_t g_mostBytes, g_leastFreeBytes; // 0: no limit
std::set<uint32_t> g_onTrial;           // virtual systems
std::set<uint32_t> g_replayed;          // likewise

// Those that share the logical system's configuration share its trial.
uint32_t TrialOf(uint32_t vs)
{
    // Mode 0 maps to 0, so beginning, ending and looking up a trial agree on one number whichever
    // of the sharing systems is named.
    return DEP_VsModeGet(0, vs) == 0 ? 0 : vs;
}

std::optional<uint32_t> TrialOfSession(uint16_t session)
{
    const CFG_SESSION_CB *record = DEP_GetSessionCB(session);
    if (!record || !g_onTrial.contains(TrialOf(record->uiVrId)))
        return std::nullopt;
    return TrialOf(record->uiVrId);
}

bool IsReplay(uint16_t session)
{
    // Unlike a trial, a replay is matched by the session's own number, without mapping sharing
    // systems to 0.
    const CFG_SESSION_CB *record = g_replayed.empty() ? nullptr : DEP_GetSessionCB(session);
    return record && g_replayed.contains(record->uiVrId);
}

// Changes of classes that no file keeps are not worth keeping here either.
bool IsKept(const PLT_CHANGE &change)
{
    if (!change.pucOld && !change.pucNew)
        return false;
    // A record rewritten with the same bytes is no change. The lengths are compared first, so
    // memcmp stays within both records.
    if (change.pucOld && change.pucNew && change.uiOldLen == change.uiNewLen &&
        memcmp(change.pucOld, change.pucNew, change.uiNewLen) == 0)
        return false;
    const ClassBlock *block = Model();
    const MIM_CLASS_INFO *info = block ? block->FindTable(change.usTblId) : nullptr;
    // A table that the model does not know is kept, since nothing says that it may be left out.
    return !info || info->uiFlags & PLT_CLASS_SAVED;
}

uint32_t CollectChange(const PLT_CHANGE *change, void *changes)
{
    if (IsKept(*change))
        AppendChange(*static_cast<ChangeBytes *>(changes), *change);
    return PLT_OK;
}

// The identifier that users see after this commit. A change of the system itself leaves it.
uint32_t UserIdAfter(uint16_t session)
{
    const CFG_SESSION_CB *record = DEP_GetSessionCB(session);
    uint32_t now = DEP_VsConfigIDGet(0, 0);
    // Counted as inner are an unknown session, type 1 in the low byte, and a reserved session
    // unless its uiUsrCfgChg is 1.
    bool inner = !record || (record->uiType & 0xFF) == 1 || (DEP_IsSysResvSession(session) && record->uiUsrCfgChg != 1);
    // With 7 in force, a user's commit gives 8 and an inner one leaves 7. Without an identifier so
    // far, a user's commit gives 2.
    return inner ? DEP_VsUserConfigIDGet(0, 0) : now == NONE ? 2 : now + 1;
}

bool PointsAreOff(const CFG_LOCAL_DATA *local)
{
    if (!DEP_GetCanSaveConfigPointFlag())
        return true;
    // Bit 0 of the save mode has to be set for points to be written; without local data only the
    // global flag decides.
    return local && !(reinterpret_cast<const PLT_LOCAL_HEAD *>(local)->ucStartupSaveMode & 1);
}

void Tell(const char *what, const char *reason, uint32_t code)
{
    CMF_Diag(CMF_COMPONENT, code, "configuration points: %s, %s, base %u, last %u", what, reason ? reason : "-",
             PointChain::Get().Base(), PointChain::Get().Last());
}

} // namespace

uint32_t CMF_DBDiff_Init(uint32_t, uint32_t, CFG_LOCAL_DATA *)
{
    g_onTrial.clear();
    g_replayed.clear();
    return PointChain::Get().Open();
}
void CMF_DBDiff_Destroy(uint32_t)
{
    PointChain::Get().Close();
}

uint32_t model::WriteCommitPoint(uint32_t cdb, uint32_t rdb, uint16_t session, const CFG_LOCAL_DATA *local)
{
    PointChain &chain = PointChain::Get();
    // Skipping is success: the commit goes on without a point. Behind a broken chain a further
    // point would follow a gap.
    if (PointsAreOff(local) || chain.IsBroken() || IsReplay(session))
        return PLT_OK;
    std::vector<uint8_t> description(DESCRIPTION_SIZE);
    uint32_t code = MIM_RDB_ReadDescOf(rdb, description.data());
    ChangeBytes changes;
    // Each step runs only if the one before succeeded, so nothing is appended from a half-read
    // description or an incomplete list of changes.
    if (!code)
        code = PLT_StoreChanges(cdb, CollectChange, &changes);
    if (!code) {
        PointHead head;
        head.userId = UserIdAfter(session);
        head.SetVersion(description.data());
        // The version in the head and the number given to the chain come from the same
        // description. The trial, if there is one, goes along so that UndoTrials and EndTrial can
        // deal with the point later.
        code = chain.Append(head, Load<uint32_t>(&description[FLOW_ID_OFFSET]), changes, TrialOfSession(session));
    }
    return code ? Report(code, "write a configuration point") : PLT_OK;
}

uint32_t CMF_CreateConfigPoint(uint32_t uiCdbId, uint32_t uiRdbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t code = WriteCommitPoint(uiCdbId, uiRdbId, usSessionId, pstLocal);
    if (code) {
        // The changes of this commit are missing from the chain now. Breaking it makes
        // WriteCommitPoint skip later commits, so that no point is added behind the hole.
        PointChain::Get().Break();
        Tell("cannot be written, a save is due", "commit", code);
    }
    return code;
}

uint32_t PLT_DmDropLastPoint(void)
{
    return PointChain::Get().DropLast();
}

void PLT_DmBeginTrial(uint32_t uiVsId)
{
    g_onTrial.insert(TrialOf(uiVsId));
}

uint32_t PLT_DmEndTrial(uint32_t uiVsId)
{
    // Taken off the list first, so that commits from now on are no longer marked as part of the
    // trial.
    g_onTrial.erase(TrialOf(uiVsId));
    return PointChain::Get().EndTrial(TrialOf(uiVsId));
}

void PLT_DmBeginReplay(uint32_t uiVsId)
{
    g_replayed.insert(uiVsId);
}

bool PLT_DmEndReplay(uint32_t uiVsId)
{
    return g_replayed.erase(uiVsId) != 0;
}

uint32_t PLT_DmUndoTrials(void)
{
    return PointChain::Get().UndoTrials();
}

bool PLT_DmMayHaveLostPoints(void)
{
    // Fetched before the damage is looked at, because it is the answer when there is nothing to
    // set aside.
    const bool hasLost = PointChain::Get().TakeLoss(); // a gap may be all that shows of it
    if (!PointChain::Get().SetDamageAside())
        return hasLost;
    Tell("set aside from a damaged one on", "start", PLT_ERR_POINT_DAMAGED);
    return true;
}

uint32_t PLT_DmExpectStartup(const char *szName)
{
    return szName ? PointChain::Get().ExpectChoice(szName) : Report(PLT_ERR_NULL, "startup file");
}

bool PLT_DmArePointsForeignTo(uint32_t uiFlowId, uint32_t uiCode)
{
    const std::string &owner = PointChain::Get().Owner();
    // The owner is compared as text, both numbers in decimal with one blank between: 12 and 5 have
    // to read "12 5". A chain without an owner is foreign to nobody.
    return !owner.empty() && owner != std::to_string(uiFlowId) + " " + std::to_string(uiCode);
}

uint32_t CMF_DBDiff_GetEntirety(uint32_t, uint32_t uiArea, uint32_t *puiBase, uint32_t *puiLast, CFG_LOCAL_DATA *)
{
    if (!puiBase || !puiLast)
        return Report(PLT_ERR_NULL, "range of the points");
    PointChain &chain = PointChain::Get();
    *puiBase = chain.Base();
    *puiLast = uiArea ? *puiBase : chain.Last();
    return uiArea ? PLT_ERR_NO_POINT : chain.State(true); // nobody writes to the backup area
}

uint32_t CMF_DBDiff_FastGetEntirety(uint32_t, uint32_t *puiBase, uint32_t *puiLast, CFG_LOCAL_DATA *)
{
    if (!puiBase || !puiLast)
        return Report(PLT_ERR_NULL, "range of the points");
    PointChain &chain = PointChain::Get();
    *puiBase = chain.Base();
    *puiLast = chain.Last();
    return chain.State(false);
}

uint32_t CMF_DBDiff_GetLastPoint(uint32_t, CFG_LOCAL_DATA *)
{
    return PointChain::Get().Last();
}

uint32_t CMF_DBDiff_GetUserPointNumber(uint32_t, uint32_t uiPoint, uint32_t *puiUserId, CFG_LOCAL_DATA *)
{
    if (!puiUserId)
        return Report(PLT_ERR_NULL, "user identifier");
    PointChain &chain = PointChain::Get();
    auto point = chain.Points().find(uiPoint);
    if (point == chain.Points().end())
        return PLT_ERR_NO_POINT;
    PointHead head = point->second.head;
    ChangeBytes changes;
    // The head of a point that was not checked yet cannot be relied on, so it is read through the
    // chain. If that fails, the output stays as it was.
    if (!point->second.checked)
        if (uint32_t code = chain.Read(uiPoint, head, changes))
            return Report(code, "read a point");
    *puiUserId = head.userId;
    return PLT_OK;
}

uint32_t CMF_DBDiff_UpdateBaseID(uint32_t, uint32_t uiBaseId, const char *szReason, CFG_LOCAL_DATA *)
{
    uint32_t code = PointChain::Get().SetBase(uiBaseId);
    // Logged after the attempt, also when it failed, so the base in the message is the one now in
    // force.
    Tell("new base", szReason, code);
    return code;
}

uint32_t CMF_DBDiff_DeleteUnusedPoint(uint32_t, CFG_LOCAL_DATA *)
{
    PointChain &chain = PointChain::Get();
    return chain.DeleteUpTo(chain.Base());
}

uint32_t CMF_DBDiff_DeleteAll(uint32_t, const char *szReason, CFG_LOCAL_DATA *)
{
    uint32_t code = PointChain::Get().DeleteAll();
    Tell("deleted", szReason, code);
    return code;
}

uint32_t CMF_DBDiff_GetNextFileByPoint(uint32_t uiPoint, char *szPath, uint32_t uiSize, uint32_t *puiNext,
                                       CFG_LOCAL_DATA *)
{
    if (!szPath || !puiNext)
        return Report(PLT_ERR_NULL, "next point");
    PointChain &chain = PointChain::Get();
    // Points are filed under their last number, and the next one has to be strictly greater: with
    // points ending at 5 and 8, asking for 4 gives 5 and asking for 5 gives 8.
    auto point = chain.Points().upper_bound(uiPoint);
    if (point == chain.Points().end())
        return PLT_ERR_NO_POINT;
    // The caller gets a path to open, so the files are written before it is handed out.
    if (uint32_t code = chain.WriteFiles())
        return code;
    if (uint32_t code = plt::Give(chain.Path(point->first), szPath, uiSize))
        return Report(code, "path of a point");
    *puiNext = point->first;
    return PLT_OK;
}

uint32_t CMF_DBDiff_GetFullPath(const char *szName, char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    if (!szName || !szPath)
        return Report(PLT_ERR_NULL, "path of a point");
    PointChain::Get().WriteFiles(); // somebody is going to look
    return plt::Give(plt::RealPath(("$DATA:/box/" + std::string(szName)).c_str()), szPath, uiSize);
}

uint32_t CMF_DBDiff_GetRealDataSize(uint32_t, CFG_LOCAL_DATA *)
{
    // A larger sum is reported as NONE instead of being cut to its low 32 bits, which could look
    // small.
    return static_cast<uint32_t>(std::min<uint64_t>(PointChain::Get().Bytes(), NONE));
}

uint32_t CMF_DBDiff_UpdateSpaceLimit(uint32_t, uint32_t uiMaxBytes, uint32_t uiMinFreeBytes, CFG_LOCAL_DATA *)
{
    g_mostBytes = uiMaxBytes;
    g_leastFreeBytes = uiMinFreeBytes;
    return PLT_OK;
}

bool CMF_DBDiff_IsSpaceLow(uint32_t, CFG_LOCAL_DATA *)
{
    // Exactly the limit is still enough room: with a limit of 1000 bytes, 1000 is not low and 1001
    // is. A limit of 0 switches its test off.
    if (g_mostBytes && PointChain::Get().Bytes() > g_mostBytes)
        return true;
    return g_leastFreeBytes && CMF_IsDiskLow("$DATA:/box", g_leastFreeBytes, nullptr);
}

bool CMF_DBDiff_IsVersionMatch(uint32_t, const void *pstDesc, CFG_LOCAL_DATA *)
{
    if (!pstDesc)
        return false;
    auto *description = static_cast<const uint8_t *>(pstDesc);
    PointChain &chain = PointChain::Get();
    uint32_t loaded = Load<uint32_t>(description + FLOW_ID_OFFSET);
    if (chain.IsVoid())
        return true;
    // The question has a side effect: the base moves to the number of the loaded database, so that
    // the points after it are those still to be merged. A void chain has returned before and keeps
    // its base.
    if (chain.Base() != loaded)
        chain.SetBase(loaded);
    PointHead wanted;
    wanted.SetVersion(description);
    // What the database has already may come from before an upgrade.
    for (auto point = chain.Points().upper_bound(loaded); point != chain.Points().end(); ++point) {
        // A copy, which Read fills for an unchecked point; the head held by the chain is not
        // touched here.
        PointHead head = point->second.head;
        ChangeBytes changes;
        // A damaged file is for GetEntirety to find.
        if ((point->second.checked || chain.Read(point->first, head, changes) == PLT_OK) && !head.SameVersion(wanted))
            return false;
    }
    return true;
}

namespace
{

uint32_t ApplyPoint(PointChain &chain, uint32_t last, uint32_t cdb, uint32_t rdb)
{
    PointHead head;
    ChangeBytes changes;
    if (uint32_t code = chain.Read(last, head, changes))
        return code;
    size_t at = 0;
    for (PLT_CHANGE change; NextChange(changes, at, change);) {
        // Stops at the first failure with the earlier changes already in the candidate. Undoing
        // them is up to whoever owns it: CommitPoint rolls back its own, other callers use
        // CMF_DBDiff_RestoreAfterMergeFailed.
        if (uint32_t code = PLT_StoreApply(cdb, rdb, &change))
            return code;
        const MIM_CLASS_INFO *info = Model() ? Model()->FindTable(change.usTblId) : nullptr;
        // The row is read by the layout of its class, so a record whose length does not fit that
        // layout is left out here, although it has been applied.
        if (info && change.pucNew && RowFits(*info, change.uiNewLen))
            PLT_NoteIndex(rdb, info->uiCid, Row(*info, change.pucNew).Index());
    }
    return PLT_OK;
}

uint32_t CommitPoint(PointChain &chain, uint32_t last, uint32_t rdb)
{
    uint32_t cdb = NONE;
    uint32_t code = CMF_TPC_BeginCDB(rdb, &cdb);
    // Without a candidate there is nothing to roll back, hence the early return.
    if (code)
        return code;
    code = ApplyPoint(chain, last, cdb, rdb);
    if (!code)
        code = CMF_TPC_CommitCDBEx(rdb, cdb);
    // Covers a failed commit as well as a failed change.
    if (code)
        CMF_TPC_RollbackCDBEx(rdb, cdb);
    return code;
}

} // namespace

uint32_t CMF_DBDiff_MergeToCDB(uint32_t, uint32_t uiRdbId, uint32_t uiCdbId, uint32_t uiFirst, uint32_t uiLast,
                               uint32_t *puiCurStart, uint32_t *puiCur, CFG_LOCAL_DATA *)
{
    if (!puiCurStart || !puiCur)
        return Report(PLT_ERR_NULL, "merge position");
    PointChain &chain = PointChain::Get();
    // The range is tested against the last number of each point, and a point is applied whole. One
    // that spans 4 to 6 is taken for uiFirst 5, but not for uiLast 5. With no point in the range
    // the result is success and the position is not written.
    for (auto point = chain.Points().lower_bound(uiFirst); point != chain.Points().end() && point->first <= uiLast;
         ++point) {
        *puiCurStart = point->second.first;
        *puiCur = point->first;
        // Without a candidate of the caller each point is committed by itself, so those before a
        // failed one stay in the database and the position names the failed one. With a candidate,
        // all points gather in it and nothing is committed here.
        uint32_t code = uiCdbId == NONE ? CommitPoint(chain, point->first, uiRdbId)
                                        : ApplyPoint(chain, point->first, uiCdbId, uiRdbId);
        if (code) {
            Report(code, "merge a point");
            // The separate code tells the caller that earlier points may have been committed
            // already.
            return uiCdbId == NONE ? PLT_ERR_MERGE_ENDED_EARLY : code;
        }
    }
    return PLT_OK;
}

uint32_t CMF_DBDiff_RestoreAfterMergeFailed(uint32_t, uint32_t uiRdbId, uint32_t uiCdbId, CFG_LOCAL_DATA *)
{
    return CMF_TPC_RollbackCDBEx(uiRdbId, uiCdbId);
}

uint32_t CMF_DBDiff_DeleteRedundantFile(uint32_t, uint32_t uiCurPoint, CFG_LOCAL_DATA *)
{
    uint32_t code = PointChain::Get().SetAside(uiCurPoint);
    Tell("set aside from the one that could not be merged", "merge", code);
    return code;
}

namespace
{

// Stands behind the caller's 48 bytes while a query runs.
struct PointQuery {
    ChangeBytes changes;
    size_t at = 0;
};

PointQuery *QueryOf(const void *handle)
{
    // The first bytes of the handle hold the pointer, and zero means no query. The caller has to
    // zero them before the first CMF_DBDiff_BeginQuery, since other content would be taken for a
    // running query.
    return reinterpret_cast<PointQuery *>(Load<uintptr_t>(static_cast<const uint8_t *>(handle)));
}

} // namespace

uint32_t CMF_DBDiff_BeginQuery(uint32_t uiPoint, void *pHandle, CFG_LOCAL_DATA *)
{
    if (!pHandle)
        return Report(PLT_ERR_NULL, "query of a point");
    // Beginning again keeps the running query and its position, even if another point is named.
    if (QueryOf(pHandle))
        return PLT_OK;
    PointChain &chain = PointChain::Get();
    if (!chain.Points().contains(uiPoint))
        return PLT_ERR_NO_POINT;
    auto query = std::make_unique<PointQuery>();
    PointHead head;
    if (uint32_t code = chain.Read(uiPoint, head, query->changes))
        return Report(code, "read a point");
    // Ownership passes to the handle only after the point was read; on failure the query is freed
    // and the handle stays zero. CMF_DBDiff_EndQuery has to be called to free it.
    Store(static_cast<uint8_t *>(pHandle), reinterpret_cast<uintptr_t>(query.release()));
    return PLT_OK;
}

uint32_t CMF_DBDiff_QueryNextRecord(void *pHandle, MIM_DIFF_REC **ppstRec, CFG_LOCAL_DATA *)
{
    if (!pHandle || !ppstRec)
        return Report(PLT_ERR_NULL, "query of a point");
    *ppstRec = nullptr;
    PointQuery *query = QueryOf(pHandle);
    PLT_CHANGE change;
    // The end of the changes and a handle without a query look the same to the caller: not found,
    // with a null record.
    if (!query || !NextChange(query->changes, query->at, change))
        return PLT_ERR_NOT_FOUND;
    // Both records go into one block, the old one first. With 20 old and 24 new bytes the data
    // take 44, uiLength is 48 and the new record starts at offset 20 of aucData.
    uint32_t length = change.uiOldLen + change.uiNewLen;
    auto *record = static_cast<MIM_DIFF_REC *>(
        QEB_Malloc_F(g_uiCmfMemPt, static_cast<uint32_t>(sizeof(MIM_DIFF_REC) + length), __FILE__, __LINE__));
    if (!record)
        return Report(PLT_ERR_MEMORY, "change of a point");
    const MIM_CLASS_INFO *info = Model() ? Model()->FindTable(change.usTblId) : nullptr;
    // 0 is a record that was created, 1 one that was changed, 2 one that was deleted.
    record->uiKind = !change.pucOld ? 0 : change.pucNew ? 1 : 2;
    record->uiLength = 4 + length;
    // Falls back to the table number when the model has no class for the table.
    record->uiValue = info ? info->uiCid : change.usTblId;
    if (change.pucOld)
        memcpy(record->aucData, change.pucOld, change.uiOldLen);
    if (change.pucNew)
        memcpy(record->aucData + change.uiOldLen, change.pucNew, change.uiNewLen);
    *ppstRec = record;
    return PLT_OK;
}

void CMF_DBDiff_EndQuery(void *pHandle)
{
    if (!pHandle)
        return;
    delete QueryOf(pHandle);
    // Zeroing the handle makes a second call harmless and lets the handle serve for another query.
    Store(static_cast<uint8_t *>(pHandle), uintptr_t(0));
}

uint32_t MIM_DBDiffFile_UpdataFileExtraInfo(const void *pExtraSection, CFG_LOCAL_DATA *)
{
    if (!pExtraSection)
        return Report(PLT_ERR_NULL, "extra information");
    PointManagement::Extra extra;
    // No length is passed, so the caller has to provide at least the full size of the section.
    memcpy(extra.data(), pExtraSection, extra.size());
    return PointChain::Get().SetExtra(extra);
}

uint32_t CMF_DBDiff_BackupExtractNext(void *, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    if (!pusLen || !pOut || !pucIsEnd)
        return Report(PLT_ERR_NULL, "range of the points");
    // The length is the room on entry and the bytes written on return.
    if (*pusLen < 8)
        return Report(PLT_ERR_FULL, "range of the points");
    PointChain &chain = PointChain::Get();
    // Eight bytes: the base, then the last point. CMF_DBDiff_RealBackupRestore reads back only the
    // base.
    Store(static_cast<uint8_t *>(pOut), chain.Base());
    Store(static_cast<uint8_t *>(pOut) + 4, chain.Last());
    *pusLen = 8;
    *pucIsEnd = 1;
    return PLT_OK;
}

uint32_t CMF_DBDiff_RealBackupRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *)
{
    if (!pData)
        return Report(PLT_ERR_NULL, "range of the points");
    if (uiLen != 8)
        return Report(WRONG_LENGTH, "range of the points");
    PointChain &chain = PointChain::Get();
    uint32_t base = Load<uint32_t>(static_cast<uint8_t *>(pData));
    // Has to be asked before SetBase changes the base. A broken chain with base 40 that is given
    // 40 is broken again below; given 41, it is not.
    bool isBroken = chain.IsBroken() && base == chain.Base(); // only a new base makes the chain whole
    uint32_t code = chain.SetBase(base);
    if (isBroken)
        chain.Break();
    // Points up to the base are deleted only if the new base was accepted.
    return code ? code : chain.DeleteUpTo(base);
}

uint32_t CMF_DBDiff_FileExtraExtractNext(void *, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    if (!pusLen || !pOut || !pucIsEnd)
        return Report(PLT_ERR_NULL, "extra information");
    if (*pusLen < PointManagement::EXTRA_SIZE)
        return Report(PLT_ERR_FULL, "extra information");
    PointManagement::Extra extra;
    if (uint32_t code = PointChain::Get().GetExtra(extra))
        return Report(code, "extra information");
    memcpy(pOut, extra.data(), extra.size());
    *pusLen = static_cast<uint16_t>(extra.size());
    *pucIsEnd = 1;
    return PLT_OK;
}

uint32_t CMF_DBDiff_FileExtraRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *pstLocal)
{
    // The length is checked here because the function called below receives none; that one checks
    // for null.
    if (uiLen != PointManagement::EXTRA_SIZE)
        return Report(WRONG_LENGTH, "extra information");
    return MIM_DBDiffFile_UpdataFileExtraInfo(pData, pstLocal);
}

std::string model::DumpPoints()
{
    PointChain &chain = PointChain::Get();
    std::string text = "base " + std::to_string(chain.Base()) + " last " + std::to_string(chain.Last()) + "\n";
    for (const auto &[last, point] : chain.Points())
        text += "point " + std::to_string(point.first) + " to " + std::to_string(last) + " bytes " +
                std::to_string(point.size) + "\n";
    return text;
}

bool PLT_DmArePointsVoid()
{
    return PointChain::Get().IsVoid();
}

bool PLT_DmLeaveToNextStart()
{
    return PointChain::Get().LeaveToNextStart();
}

bool PLT_DmDoPointsWait()
{
    return PointChain::Get().Waits();
}

bool PLT_DmDoPointsLead(uint32_t uiFrom, uint32_t uiTo)
{
    const auto &points = PointChain::Get().Points();
    // Follows the points as long as each begins no later than one after the number reached. With
    // points 5 to 6 and 7 to 7, 4 leads to 7, but not to 5, which lies inside a point. A gap ends
    // the walk, and equal numbers need no point at all.
    for (auto point = points.upper_bound(uiFrom);
         uiFrom != uiTo && point != points.end() && point->second.first <= uiFrom + 1; ++point)
        uiFrom = point->first;
    return uiFrom == uiTo;
}

void PLT_DmMissCommit()
{
    // A commit without a point leaves the same hole as one whose point could not be written, so
    // the chain is marked in the same way.
    PointChain::Get().Break();
}

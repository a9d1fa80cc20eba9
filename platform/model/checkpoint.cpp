/*
 * Records what each commit changed, so that the difference between two configurations can be read
 * later. One table has a record for each changed object, the other one for each commit; object
 * records carry only the addresses of row images in memory. One list keeps track of those images:
 * deleting records gives them up, and they are freed after a grace time. A commit writes its
 * objects, then its own record, then drops the oldest checkpoints above the limit. Reading folds a
 * range of records into one before and after for each object.
 */
#include "platform/model/checkpoint.h"

#include <algorithm>
#include <map>
#include <string>
#include <unordered_set>

#include "platform/depository/depository.h"
#include "platform/model/changes.h"
#include "platform/model/checkpoint_table.h"
#include "platform/model/displays.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

constexpr char OBJECTS[] = "vr0_ckp", COMMITS[] = "CkpMng";
constexpr uint32_t MOST_CHECKPOINTS = 100;
// ForEachObjectBetween hands out addresses of images, not copies. They stay readable for this time
// after their record is deleted, unless FreeAllImages runs.
constexpr uint64_t IMAGE_GRACE_MS = 60000;

// Fields, from 0. Both tables are in the order of checkpoints, so that the oldest one goes at a
// cost of its own size.
enum ObjectField : uint8_t { OBJECT_CHECKPOINT = 2, OBJECT_SNO = 7, OBJECT_VS = 8 };
enum CommitField : uint8_t { COMMIT_CHECKPOINT = 0 };

// All images that checkpoint records point to, and those given up lately.
class Images
{
public:
    void Adopt(void *image)
    {
        if (image)
            m_live.insert(image);
    }
    void GiveUp(void *image)
    {
        // Only an image in the live set moves to the old list, so null, an unknown address or a
        // second call does nothing.
        if (m_live.erase(image))
            m_old.emplace_back(PLT_NowMs(), image);
    }
    void GiveUpAll()
    {
        for (void *image : m_live)
            m_old.emplace_back(PLT_NowMs(), image);
        m_live.clear();
    }
    void FreeBefore(uint64_t time)
    {
        // Entries are appended with the current time, so the list is sorted as long as that clock
        // does not go back, and the first younger entry bounds what is freed. An image given up
        // exactly at the given time goes too.
        auto young = std::find_if(m_old.begin(), m_old.end(), [=](auto &old) { return old.first > time; });
        std::for_each(m_old.begin(), young, [](auto &old) { QEB_Free_F(old.second, __FILE__, __LINE__); });
        m_old.erase(m_old.begin(), young);
    }

private:
    // These images are owned here: whoever holds an address gives it up instead of freeing it.
    std::unordered_set<void *> m_live;
    std::vector<std::pair<uint64_t, void *>> m_old; // by time
};
Images g_images;

struct Tables {
    Table objects, commits;
};

uint32_t FindTables(uint32_t db, bool make, Tables &tables)
{
    tables.objects.db = tables.commits.db = db;
    // With `make` both tables are created if they are missing. Without it a missing table comes
    // back as PLT_DB_NO_TABLE, which PLT_CkpForget, for one, takes as nothing to do.
    uint32_t code = make ? MIM_LIB_GetCkpinfoTblId(0, db, &tables.objects.id, nullptr)
                         : CMF_TPC_GetTblId(db, OBJECTS, &tables.objects.id);
    if (!code && make)
        code = MIM_LIB_CkpMng_CreateTbl(db, nullptr);
    return code ? code : CMF_TPC_GetTblId(db, COMMITS, &tables.commits.id);
}

uint32_t FindTables(bool make, Tables &tables)
{
    uint32_t db = NONE;
    uint32_t code = CFG_GetDepositoryDBID(&db, nullptr);
    return code ? code : FindTables(db, make, tables);
}

uint32_t DeleteObjects(const Table &objects, const CMF_DB_CONDS *which, uint32_t *count = nullptr)
{
    std::vector<void *> images;
    // The addresses are collected before the delete, since afterwards nothing links them to these
    // records.
    uint32_t code = ForEach(objects, which, [&](std::span<const uint8_t> record) {
        auto object = Load<MIM_CKP_INFO>(record.data());
        images.insert(images.end(), {object.pAddr, object.pOldAddr});
        return PLT_OK;
    });
    if (!code)
        code = DeleteRecords(objects, which, count);
    if (!code) // records that stay need theirs
        for (void *image : images)
            g_images.GiveUp(image);
    return code;
}

uint32_t DeleteCheckpoint(const Tables &tables, uint32_t number)
{
    Where objects, commit;
    objects.Is(OBJECT_CHECKPOINT, number);
    commit.Is(COMMIT_CHECKPOINT, number);
    // Objects go first: if that fails, the commit record stays and the checkpoint can still be
    // found and deleted again.
    uint32_t code = DeleteObjects(tables.objects, objects);
    return code ? code : DeleteRecords(tables.commits, commit);
}

uint32_t WriteCommit(const Table &commits, const MIM_CKPMNG_REC &commit)
{
    Where key;
    key.Is(COMMIT_CHECKPOINT, commit.uiCkpNo);
    // The structure's raw bytes are the record. An older record with the same number is replaced.
    return InsertOrReplace(commits, {reinterpret_cast<const uint8_t *>(&commit), sizeof commit}, key);
}

uint32_t VsCount(const MIM_CKPMNG_REC &commit)
{
    uint32_t count = commit.uiVsNum; // as it was received, perhaps
    // Loops over astVs use this bound, so a received number larger than the array cannot lead them
    // past its end.
    return std::min<uint32_t>(count, std::size(commit.astVs));
}

// Copies all records out, so that a caller may change or delete them in the table while it goes
// through the result.
std::vector<MIM_CKPMNG_REC> ReadCommits(const Table &commits)
{
    std::vector<MIM_CKPMNG_REC> all;
    ForEach(commits, nullptr, [&](std::span<const uint8_t> record) {
        all.push_back(Load<MIM_CKPMNG_REC>(record.data()));
        return PLT_OK;
    });
    return all;
}

// Takes a virtual system out of the commits up to the given one. Those that concern nobody
// else go.
uint32_t DeleteCommitsOf(const Table &commits, uint32_t vs, uint32_t upTo)
{
    for (MIM_CKPMNG_REC commit : ReadCommits(commits)) {
        uint32_t count = VsCount(commit), left = 0;
        if (commit.uiCkpNo > upTo)
            continue;
        // Moves the remaining entries together in place: systems 0, 3, 5 without 3 become 0, 5,
        // and `left` is 2. As `left` is never ahead of `i`, no unread entry is overwritten.
        for (uint32_t i = 0; i < count; ++i)
            if (commit.astVs[i].uiVsId != vs)
                commit.astVs[left++] = commit.astVs[i];
        // The system is not part of this commit. A commit that names no system at all has 0 on
        // both sides and is kept too.
        if (left == count)
            continue;
        commit.uiVsNum = left;
        Where key;
        key.Is(COMMIT_CHECKPOINT, commit.uiCkpNo);
        uint32_t code = left ? WriteCommit(commits, commit) : DeleteRecords(commits, key);
        if (code)
            return code;
    }
    return PLT_OK;
}

// Writes the objects of one commit.
class Checkpoint
{
public:
    // The session is held by reference and must outlive this object. Its own virtual system is
    // noted at once, so that a commit without changed objects still names one.
    Checkpoint(const DEP_SESSION_PUBINFO &session, uint32_t number) : m_session(session)
    {
        m_commit.uiCkpNo = m_commit.uiFlowId = number;
        m_commit.uiVsId = session.uiVrId;
        m_commit.usSsnId = session.usSsnId;
        m_commit.uiTime = static_cast<uint32_t>(PLT_WallMs() / 1000);
        NoteVs(OwnerOf(session.uiLrId, session.uiVrId));
    }
    uint32_t Write(const Tables &tables)
    {
        // The commit record has to come last: during the walk Add raises its number of records and
        // fills in its virtual systems.
        uint32_t code = ForEachChange(m_session.uiCdbId, m_session.uiVrId,
                                      [&](const ObjectChange &change) { return Add(tables.objects, change); });
        return code ? code : WriteCommit(tables.commits, m_commit);
    }

private:
    // The virtual system, with the identifier that this commit gives it.
    void NoteVs(uint32_t vs)
    {
        for (uint32_t i = 0; i < m_commit.uiVsNum; ++i)
            if (m_commit.astVs[i].uiVsId == vs)
                return;
        // Once the array is full, further systems are left out of the commit record; their objects
        // are written all the same.
        if (m_commit.uiVsNum < std::size(m_commit.astVs))
            m_commit.astVs[m_commit.uiVsNum++] = {vs, NextConfigId(vs)};
    }
    uint32_t NextConfigId(uint32_t vs) const
    {
        uint32_t now = DEP_VsConfigIDGet(m_session.uiLrId, vs);
        // One more than the current identifier, such as 8 after 7, or 2 when NONE comes back.
        return now == NONE ? 2 : now + 1;
    }
    // No row means no image and is a success. A new image is adopted at once, before any record
    // points to it, so a later failure only has to give it up.
    static uint32_t MakeImage(const ObjectChange &change, const uint8_t *row, void *&image)
    {
        image = nullptr;
        if (!row)
            return PLT_OK;
        image = QEB_Malloc_F(g_uiCmfMemPt, ImageLength(*change.info), __FILE__, __LINE__);
        if (!image)
            return Report(PLT_ERR_MEMORY, "image of a record");
        WriteImage(Row(*change.info, row), change.vs, static_cast<uint8_t *>(image));
        g_images.Adopt(image);
        return PLT_OK;
    }
    uint32_t Add(const Table &objects, const ObjectChange &change)
    {
        MIM_CKP_INFO object{};
        object.uiCid = change.info->uiCid;
        object.uiIid = change.index;
        object.uiCkpNo = m_commit.uiCkpNo;
        object.usOp = change.op;
        // Numbers start at 1. Together with the checkpoint they form the key, so the table keeps
        // the objects in the order of the walk.
        object.uiSno = ++m_commit.uiRecNum;
        object.uiVrId = OwnerOf(m_session.uiLrId, change.vs);
        NoteVs(object.uiVrId);
        // What is sent to the standby must have a new image: a deleted object has its last one.
        void *now = nullptr, *old = nullptr;
        // A set gets an image of each row, a create only one of the new row. For a delete Row() is
        // the old row, so both addresses lead to separate images of it.
        uint32_t code = MakeImage(change, change.Row(), now);
        if (!code)
            code = MakeImage(change, change.old, old);
        object.pAddr = now;
        object.pOldAddr = old;
        if (!code)
            code = InsertRecord(objects, {reinterpret_cast<const uint8_t *>(&object), sizeof object});
        // No record holds these addresses now, so they are released here; an image that was not
        // made is null and passed over.
        if (code) {
            g_images.GiveUp(now);
            g_images.GiveUp(old);
        }
        return code;
    }
    const DEP_SESSION_PUBINFO &m_session;
    MIM_CKPMNG_REC m_commit{};
};

// The first, or the last, commit that gave the virtual system that identifier; NONE: there is none.
uint32_t FindCommit(const Table &commits, uint32_t vs, uint32_t configId, bool last)
{
    uint32_t found = NONE;
    // Records come by checkpoint number. If 4, 6 and 9 gave the same identifier, the first is 4
    // and the last 9; the loop runs on after a match because `last` needs the later ones.
    for (const MIM_CKPMNG_REC &commit : ReadCommits(commits))
        for (uint32_t i = 0; i < VsCount(commit); ++i)
            if (commit.astVs[i].uiVsId == vs && commit.astVs[i].uiUserConfigId == configId && (last || found == NONE))
                found = commit.uiCkpNo;
    return found;
}

uint32_t ClearVs(uint32_t vs)
{
    Tables tables;
    if (uint32_t code = FindTables(false, tables))
        return code == PLT_DB_NO_TABLE ? PLT_OK : Report(code, "checkpoint tables");
    Where mine;
    mine.Is(OBJECT_VS, vs);
    uint32_t code = DeleteObjects(tables.objects, mine);
    return code ? Report(code, "delete checkpoints") : DeleteCommitsOf(tables.commits, vs, NONE);
}

} // namespace

uint32_t MIM_LIB_CkpMng_CreateTbl(uint32_t uiDbId, CFG_LOCAL_DATA *)
{
    // The columns must follow MIM_CKPMNG_REC member by member, because records are written and
    // read as the raw bytes of that structure.
    TableDefinition table(COMMITS);
    table.Number("ckpno").Number("vsid").Number("flowid").Number("recnum").Field("ssnid", 10, 2);
    table.Number("time").Number("vsnum");
    // One pair for each element of astVs: the number here and the size of that array have to
    // change together.
    for (int i = 0; i < 19; ++i)
        table.Number("vs" + std::to_string(i)).Number("config" + std::to_string(i));
    uint16_t id = 0;
    uint32_t code = table.Key({COMMIT_CHECKPOINT}).Make(uiDbId, &id);
    // A table that exists already is a success, since FindTables asks for it each time it is
    // called with `make`.
    return code && code != PLT_ERR_EXISTS ? Report(code, COMMITS) : PLT_OK;
}

uint32_t MIM_LIB_CkpMng_GetTblId(uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *)
{
    return CMF_TPC_GetTblId(uiDbId, COMMITS, pusTblId);
}

uint32_t MIM_LIB_RealGetCkpinfoTblId(uint32_t, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *)
{
    return CMF_TPC_GetTblId(uiDbId, OBJECTS, pusTblId);
}

uint32_t MIM_LIB_GetCkpinfoTblId(uint32_t, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *)
{
    uint32_t code = CMF_TPC_GetTblId(uiDbId, OBJECTS, pusTblId);
    // Only a missing table is made here; success and other errors go straight back.
    if (code != PLT_DB_NO_TABLE)
        return code;
    TableDefinition table(OBJECTS);
    // The order of the columns fixes the numbers in ObjectField: counted from 0, ckpno is 2, sno 7
    // and vrid 8. A column put in between would shift them.
    table.Number("cid").Number("iid").Number("ckpno").Field("addr", 19, 8).Field("op", 10, 2).Field("spare", 10, 2);
    table.Field("oldaddr", 19, 8).Number("sno").Number("vrid");
    return table.Key({OBJECT_CHECKPOINT, OBJECT_SNO}).Make(uiDbId, pusTblId);
}

uint32_t CMF_GenerateCkpinfo(const DEP_SESSION_PUBINFO *pstInfo, uint32_t uiFlowId, CFG_LOCAL_DATA *)
{
    if (!pstInfo)
        return Report(PLT_ERR_NULL, "session");
    Tables tables;
    uint32_t code = FindTables(true, tables);
    if (!code)
        code = DeleteCheckpoint(tables, uiFlowId); // left by a commit that failed later
    // Without a candidate database there is nothing to record, yet leftovers under this number
    // have been removed by now.
    if (code || pstInfo->uiCdbId == NONE)
        return code ? Report(code, "checkpoint tables") : PLT_OK;
    code = Checkpoint(*pstInfo, uiFlowId).Write(tables);
    if (code) {
        // Objects written before the failure must not stay behind without a commit record. The
        // caller gets the error of the writing, not one of this clean-up.
        DeleteCheckpoint(tables, uiFlowId);
        return Report(code, "write a checkpoint");
    }
    uint32_t count = 0;
    std::vector<uint8_t> oldest;
    // The new checkpoint is already in place, so an error here just ends the loop and the call
    // still succeeds. With 101 commits one goes: the first by key, which has the lowest number.
    while (!CountRecords(tables.commits, nullptr, count) && count > MOST_CHECKPOINTS)
        if (FirstRecord(tables.commits, nullptr, oldest) ||
            DeleteCheckpoint(tables, Load<MIM_CKPMNG_REC>(oldest.data()).uiCkpNo))
            break;
    return PLT_OK;
}

uint32_t PLT_CkpForget(uint32_t uiFlowId)
{
    Tables tables;
    uint32_t code = FindTables(false, tables);
    // Where the tables do not exist there is nothing to forget, which is a success.
    if (code)
        return code == PLT_DB_NO_TABLE ? PLT_OK : Report(code, "checkpoint tables");
    return DeleteCheckpoint(tables, uiFlowId);
}

uint32_t MIM_LIB_InsertOneCkpinfoRec(uint32_t uiDbId, uint16_t usTblId, const MIM_CKP_INFO *pstRec, CFG_LOCAL_DATA *)
{
    if (!pstRec)
        return Report(PLT_ERR_NULL, "checkpoint record");
    Table objects{NONE, uiDbId, usTblId};
    std::span<const uint8_t> record(reinterpret_cast<const uint8_t *>(pstRec), sizeof *pstRec);
    uint32_t code = InsertRecord(objects, record);
    // A record under the same key is replaced. Deleting it through DeleteObjects also gives up the
    // images it pointed to.
    if (code == PLT_ERR_EXISTS) {
        Where key;
        key.Is(OBJECT_CHECKPOINT, pstRec->uiCkpNo).Is(OBJECT_SNO, pstRec->uiSno);
        code = DeleteObjects(objects, key);
        if (!code)
            code = InsertRecord(objects, record);
    }
    if (code)
        return Report(code, "checkpoint record");
    // The images change owner only now; after a failure above they still belong to the caller.
    g_images.Adopt(pstRec->pAddr);
    g_images.Adopt(pstRec->pOldAddr);
    return PLT_OK;
}

uint32_t CMF_CKP_AgingRecsByEndPoint(uint16_t, uint32_t uiDbId, uint16_t usMngTblId, uint16_t usInfoTblId,
                                     uint32_t uiEndPoint, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    Where old;
    // The end point itself is included. Records of other virtual systems stay, and a commit goes
    // only when this was the last system in it.
    old.Is(OBJECT_CHECKPOINT, uiEndPoint, Where::AT_MOST).Is(OBJECT_VS, uiVsId);
    uint32_t code = DeleteObjects({NONE, uiDbId, usInfoTblId}, old);
    return code ? Report(code, "delete checkpoints") : DeleteCommitsOf({NONE, uiDbId, usMngTblId}, uiVsId, uiEndPoint);
}

uint32_t MIM_LIB_GetCkpNoFromVsConfigID(uint32_t uiVsId, uint32_t uiConfigId, uint32_t *puiCkpNo, CFG_LOCAL_DATA *)
{
    if (!puiCkpNo)
        return Report(PLT_ERR_NULL, "checkpoint");
    Tables tables;
    // Missing tables and an unknown identifier get the same answer, and *puiCkpNo keeps its value.
    if (uint32_t code = FindTables(false, tables))
        return code == PLT_DB_NO_TABLE ? PLT_ERR_NOT_FOUND : code;
    uint32_t found = FindCommit(tables.commits, uiVsId, uiConfigId, false);
    if (found == NONE)
        return PLT_ERR_NOT_FOUND;
    *puiCkpNo = found;
    return PLT_OK;
}

uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(uint16_t, CFG_LOCAL_DATA *)
{
    Tables tables;
    if (uint32_t code = FindTables(false, tables)) {
        if (code != PLT_DB_NO_TABLE && code != PLT_DB_NO_NAME)
            return Report(code, "checkpoint tables");
        g_images.GiveUpAll(); // of a database that is gone
        return PLT_ERR_NOT_FOUND;
    }
    uint32_t objects = 0, commits = 0;
    uint32_t code = DeleteRecords(tables.objects, nullptr, &objects);
    if (!code) {
        g_images.GiveUpAll(); // no record points to them now
        code = DeleteRecords(tables.commits, nullptr, &commits);
    }
    // PLT_ERR_NOT_FOUND also tells that both tables were there but already empty.
    return code ? Report(code, "delete checkpoints") : objects || commits ? PLT_OK : PLT_ERR_NOT_FOUND;
}

uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForDelVs(uint16_t, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    return ClearVs(uiVsId);
}

uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForResetVs(uint16_t, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    return ClearVs(uiVsId);
}

namespace
{

struct CommitTransfer {
    uint64_t select; // address of the block that the store keeps the select in
    uint32_t db, table;
};

} // namespace

uint32_t CMF_Baktype_CkpMngInfoNext(void *pvData, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    if (!pvData || !pusLen || !pOut || !pucIsEnd)
        return Report(PLT_ERR_NULL, "checkpoint records");
    // The two-byte count and at least one record must fit, or a call could not move the transfer
    // on.
    if (*pusLen < 2 + sizeof(MIM_CKPMNG_REC))
        return Report(PLT_ERR_FULL, "checkpoint records");
    auto transfer = Load<CommitTransfer>(static_cast<uint8_t *>(pvData));
    auto *select = reinterpret_cast<uint32_t *>(static_cast<uintptr_t>(transfer.select));
    auto *out = static_cast<uint8_t *>(pOut);
    // Only whole records are counted; what is left of the room behind the last one stays unused.
    uint32_t room = (*pusLen - 2u) / sizeof(MIM_CKPMNG_REC);
    CMF_DB_RECBUF buffer{sizeof(MIM_CKPMNG_REC), static_cast<uint16_t>(room),
                         static_cast<uint32_t>(room * sizeof(MIM_CKPMNG_REC)), sizeof(MIM_CKPMNG_REC), out + 2};
    uint32_t code =
        CMF_DbDataExtractNext(NONE, transfer.db, static_cast<uint16_t>(transfer.table), nullptr, &buffer, &select);
    // The call may set or clear the pointer, so its value goes back into the caller's block even
    // after an error: the next call continues from it and the final free releases it.
    transfer.select = reinterpret_cast<uintptr_t>(select);
    Store(static_cast<uint8_t *>(pvData), transfer);
    if (code && code != PLT_ERR_NOT_FOUND)
        return Report(code, "checkpoint records");
    // Running out of records is a normal end. The count is stored as 0 and the length becomes 0 as
    // well, which the restoring call accepts as nothing to do.
    uint16_t count = code ? 0 : buffer.usRecNum;
    Store(out, count);
    *pusLen = static_cast<uint16_t>(count ? 2 + count * sizeof(MIM_CKPMNG_REC) : 0);
    *pucIsEnd = select == nullptr;
    return PLT_OK;
}

uint32_t CMF_Baktype_CkpMngInfoRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *)
{
    if (!uiLen)
        return PLT_OK;
    if (!pData)
        return Report(PLT_ERR_NULL, "checkpoint records");
    auto *at = static_cast<const uint8_t *>(pData);
    uint32_t count = uiLen >= 2 ? Load<uint16_t>(at) : 0;
    // Even a count of 0 needs its own two bytes, so a length of 1 fails here. A count of 3 needs 2
    // bytes and three whole records.
    if (uiLen < 2 + count * sizeof(MIM_CKPMNG_REC))
        return Report(WRONG_LENGTH, "checkpoint records");
    Tables tables;
    uint32_t code = FindTables(true, tables);
    // Records replace those with the same number, so a batch that arrives twice changes nothing
    // more. The first failure ends the loop, and what was written before it stays.
    for (uint32_t i = 0; i < count && !code; ++i)
        code = WriteCommit(tables.commits, Load<MIM_CKPMNG_REC>(at + 2 + i * sizeof(MIM_CKPMNG_REC)));
    return code ? Report(code, "checkpoint records") : PLT_OK;
}

void CMF_Baktype_CkpMngInfoBakFree(void *pvData, CFG_LOCAL_DATA *)
{
    if (!pvData)
        return;
    auto transfer = Load<CommitTransfer>(static_cast<uint8_t *>(pvData));
    // A pointer is still here if the transfer stopped early. The select must be ended before its
    // block is freed, because the block holds the number that ends it.
    if (auto *select = reinterpret_cast<uint32_t *>(static_cast<uintptr_t>(transfer.select))) {
        CMF_TPC_EndSelect(NONE, *select);
        QEB_Free_F(select, __FILE__, __LINE__);
    }
    QEB_Free_F(pvData, __FILE__, __LINE__);
}

namespace model
{

uint32_t OwnerOf(uint32_t ls, uint32_t vs)
{
    // Only a system in mode 1 stands for itself; others are counted under 0. For 0 the mode is not
    // asked.
    return vs && DEP_VsModeGet(ls, vs) == 1 ? vs : 0;
}

uint32_t ForEachObjectBetween(uint32_t vs, uint32_t first, uint32_t last,
                              const std::function<bool(const ObjectHistory &)> &visit)
{
    Tables tables;
    if (uint32_t code = FindTables(false, tables))
        return code == PLT_DB_NO_TABLE ? PLT_ERR_CHECKPOINT_MISSING : code;
    // Several commits can share an identifier, so the range runs from the first with the one to
    // the last with the other and takes them all in.
    uint32_t from = FindCommit(tables.commits, vs, first, false), to = FindCommit(tables.commits, vs, last, true);
    if (from == NONE || to == NONE)
        return Report(PLT_ERR_CHECKPOINT_MISSING, "checkpoint of a configuration");

    std::map<std::pair<uint32_t, uint32_t>, ObjectHistory> objects;
    Where range;
    range.Is(OBJECT_CHECKPOINT, from, Where::AT_LEAST).Is(OBJECT_CHECKPOINT, to, Where::AT_MOST).Is(OBJECT_VS, vs);
    uint32_t code = ForEach(tables.objects, range, [&](std::span<const uint8_t> record) {
        auto object = Load<MIM_CKP_INFO>(record.data());
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(object.uiCid);
        auto *image = static_cast<const uint8_t *>(object.pAddr);
        // Without a class the image cannot be read, and without an image there is nothing to show,
        // so such records are passed over.
        if (!info || !image)
            return PLT_OK;
        auto [place, isNew] = objects.try_emplace({object.uiCid, object.uiIid});
        ObjectHistory &history = place->second;
        // Records come by checkpoint and number, so the first one of an object tells what was
        // there before, and later ones replace only `after`. An object set in checkpoint 5 and
        // deleted in 7 has the old image from 5 before and null after.
        if (isNew)
            history = {info, object.uiIid, Load<uint32_t>(image + info->uiRecLen + 4),
                       static_cast<const uint8_t *>(object.pOldAddr), nullptr};
        history.after = object.usOp == DELETE ? nullptr : image;
        return PLT_OK;
    });
    if (code)
        return Report(code, "read checkpoints");
    // Visits start once the whole range has been read, in the order of class and index. An object
    // created and deleted again within the range has neither image and is left out.
    for (const auto &[key, history] : objects)
        if ((history.before || history.after) && !visit(history))
            break;
    return PLT_OK;
}

void FreeOldImages()
{
    uint64_t now = PLT_NowMs();
    // The times are unsigned: at 50000 ms the subtraction would wrap to a huge number and free
    // every old image, so nothing is freed while the clock is below one minute.
    if (now >= IMAGE_GRACE_MS)
        g_images.FreeBefore(now - IMAGE_GRACE_MS);
}

void FreeAllImages()
{
    g_images.GiveUpAll();
    // No entry is younger than the highest time, so the grace time does not apply. Addresses in
    // records that remain must not be used after this.
    g_images.FreeBefore(UINT64_MAX);
}

std::string DumpCheckpoints()
{
    Tables tables;
    std::string text;
    // Any failure to find the tables gives an empty text, the same as no commits.
    if (FindTables(false, tables))
        return text;
    for (const MIM_CKPMNG_REC &commit : ReadCommits(tables.commits))
        text += "checkpoint " + std::to_string(commit.uiCkpNo) + " session " + std::to_string(commit.usSsnId) +
                " objects " + std::to_string(commit.uiRecNum) + " virtual systems " + std::to_string(commit.uiVsNum) +
                "\n";
    return text;
}

} // namespace model

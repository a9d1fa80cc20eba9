#include "platform/model/difference.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <string>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/model/changes.h"
#include "platform/model/checkpoint_table.h"
#include "platform/model/difference_reader.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

constexpr uint32_t IDLE_MINUTES = 10;

void DropDb(uint32_t db)
{
    if (db == NONE)
        return;
    CMF_DB_REF ref{NONE, db, 1};
    CMF_DBInfo_DropDB(&ref, 1);
}

// Puts rows of any class into a database, whatever stands there.
class RowWriter
{
public:
    explicit RowWriter(uint32_t db) : m_db(db) {}
    uint32_t Put(const MIM_CLASS_INFO &info, const uint8_t *row)
    {
        if (m_tables.insert(info.usTblId).second) {
            uint32_t code = PLT_ModelMakeTable(m_db, &info);
            if (code && code != PLT_ERR_EXISTS)
                return Report(code, info.acName);
        }
        PLT_CHANGE change{info.usTblId, 0, RowLength(info), nullptr, row};
        return PLT_StoreApply(NONE, m_db, &change);
    }

private:
    uint32_t m_db;
    std::set<uint16_t> m_tables;
};

// The objects that changed ones refer to, as far as they have not changed themselves. A text has their names.
class Referred
{
public:
    using Object = std::pair<uint32_t, uint32_t>; // class, index

    void Add(const MIM_CLASS_INFO &info, uint32_t index, std::initializer_list<const uint8_t *> rows)
    {
        m_changed.insert({info.uiCid, index});
        for (const uint8_t *row : rows)
            for (const MIM_FIELD_INFO &field : std::span(info.pstField, row ? info.usFieldNum : 0))
                if (field.uiRefCid && Row(info, row).IsSet(field.usFid))
                    m_referred.insert({field.uiRefCid, Row(info, row).Number(field)});
    }
    std::set<Object> Unchanged() const
    {
        std::set<Object> objects;
        std::ranges::set_difference(m_referred, m_changed, std::inserter(objects, objects.end()));
        return objects;
    }

private:
    std::set<Object> m_changed, m_referred;
};

// Its row in that database; empty when there is none.
std::vector<uint8_t> FindObject(uint32_t db, const MIM_CLASS_INFO &info, uint32_t index)
{
    std::vector<uint8_t> row;
    if (FirstRecord({NONE, db, info.usTblId}, Where().Is(static_cast<uint8_t>(info.usFieldNum + 1), index), row))
        row.clear();
    return row;
}

struct __attribute__((packed)) Listed {
    uint32_t number, cid, index;
    uint16_t op;
    uint32_t vs;
};
static_assert(sizeof(Listed) == 18);

std::string OldRowsOf(const MIM_CLASS_INFO &info)
{
    return "was" + std::to_string(info.usTblId);
}

// A database that lists changes and has the rows that they are about.
class Differences
{
public:
    explicit Differences(uint32_t db) : m_db(db), m_rows(db) {}
    uint32_t Begin()
    {
        uint32_t code = CMF_TPC_GetTblId(m_db, "difflist", &m_list);
        if (code == PLT_OK)
            return DeleteRecords({NONE, m_db, m_list}, nullptr);
        if (code != PLT_DB_NO_TABLE)
            return code;
        TableDefinition list("difflist");
        list.Number("number").Number("class").Number("instance").Field("op", 10, 2).Number("vs");
        return list.Key({0}).Make(m_db, &m_list);
    }
    uint32_t Add(const ObjectChange &change)
    {
        uint8_t record[sizeof(Listed)];
        Store(record, Listed{++m_count, change.info->uiCid, change.index, change.op, change.vs});
        uint32_t code = InsertRecord({NONE, m_db, m_list}, record);
        if (!code && change.old)
            code = KeepOld(*change.info, change.old);
        m_referred.Add(*change.info, change.index, {change.old, change.now});
        return code ? code : m_rows.Put(*change.info, change.Row());
    }
    // Behind all changes: what they refer to in that database.
    uint32_t AddReferred(uint32_t db)
    {
        uint32_t code = PLT_OK;
        for (const auto &[cid, index] : m_referred.Unchanged())
            if (const MIM_CLASS_INFO *info = code ? nullptr : MIM_LIB_SearchClassInfoByCid(cid))
                if (const std::vector<uint8_t> row = FindObject(db, *info, index); !row.empty())
                    code = m_rows.Put(*info, row.data());
        return code;
    }

private:
    uint32_t KeepOld(const MIM_CLASS_INFO &info, const uint8_t *row)
    {
        auto [table, isNew] = m_oldRows.try_emplace(info.uiCid);
        if (isNew) {
            TableDefinition rows(OldRowsOf(info));
            rows.Number("number").Field("row", PLT_TYPE_BYTES, RowLength(info));
            if (uint32_t code = rows.Key({0}).Make(m_db, &table->second))
                return code;
        }
        std::vector<uint8_t> record(sizeof m_count);
        Store(record.data(), m_count);
        record.insert(record.end(), row, row + RowLength(info));
        return InsertRecord({NONE, m_db, table->second}, record);
    }

    std::map<uint32_t, uint16_t> m_oldRows; // by class
    uint32_t m_db;
    RowWriter m_rows;
    Referred m_referred;
    uint16_t m_list = 0;
    uint32_t m_count = 0;
};

// Changes between two databases bring along what they refer to; others are told beside their configuration.
template <class Walk> uint32_t Fill(uint32_t tdb, Walk walk, uint32_t target = NONE)
{
    Differences differences(tdb);
    uint32_t code = differences.Begin();
    if (!code)
        code = walk([&](const ObjectChange &change) { return differences.Add(change); });
    if (!code && target != NONE)
        code = differences.AddReferred(target);
    return code ? Report(code, "difference database") : PLT_OK;
}

std::vector<uint8_t> RowOf(const ObjectHistory &object, const uint8_t *image)
{
    return image ? RowOfImage(*object.info, image) : std::vector<uint8_t>();
}

// The objects as they were at a point: as they are now, but for what has changed since.
std::map<Referred::Object, std::vector<uint8_t>> RowsAt(uint32_t point, const std::set<Referred::Object> &objects,
                                                        const CFG_SESSION_CB &session)
{
    std::map<Referred::Object, std::vector<uint8_t>> rows;
    uint32_t cdb = NONE, running = NONE;
    if (objects.empty() || DEP_SessionGetDBID(session.usSsnId, &cdb, &running))
        return rows;
    for (const Referred::Object &object : objects)
        if (const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(object.first))
            rows[object] = FindObject(running, *info, object.second);
    const uint32_t latest = DEP_VsUserConfigIDGet(session.uiLrId, session.uiVrId);
    if (latest > point)
        ForEachObjectBetween(OwnerOf(session.uiLrId, session.uiVrId), point + 1, latest,
                             [&](const ObjectHistory &object) {
                                 if (auto found = rows.find({object.info->uiCid, object.index}); found != rows.end())
                                     found->second = RowOf(object, object.before);
                                 return true;
                             });
    return rows;
}

// A new, empty database under a name that is free: a worker may still read an earlier one.
uint32_t MakeDb(const char *kind, uint32_t &db)
{
    std::string name;
    uint32_t number = 0, taken = NONE;
    do
        name = kind + std::to_string(number++);
    while (CMF_TPC_GetDBId(name.c_str(), &taken) == PLT_OK);
    CMF_DB_DEF parameters{{0x100000, 0x100000, 0x100000, 0, 256, 0}};
    uint32_t code = CMF_TPC_CreateDB(name.c_str(), "", &parameters, nullptr);
    return code ? code : CMF_TPC_OpenDB("", name.c_str(), &db);
}

} // namespace

uint32_t model::ReadDifferences(uint32_t tdb, RowsByClass &before, RowsByClass &after)
{
    uint16_t list = 0;
    if (uint32_t code = CMF_TPC_GetTblId(tdb, "difflist", &list))
        return Report(code, "difference database");
    std::map<uint32_t, std::map<uint32_t, bool>> listed; // by class: the changed objects, and which are not deleted
    uint32_t code = ForEach({NONE, tdb, list}, nullptr, [&](std::span<const uint8_t> record) {
        const auto change = Load<Listed>(record.data());
        listed[change.cid][change.index] |= change.op != DELETE;
        return PLT_OK;
    });
    std::set<uint32_t> classes;
    for (const auto &[cid, objects] : listed) {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
        if (!info)
            return Report(PLT_ERR_DOES_NOT_FIT, "difference database");
        classes.insert(cid);
        for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
            if (field.uiRefCid)
                classes.insert(field.uiRefCid);
    }
    for (auto at = classes.begin(); at != classes.end() && !code; ++at) {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(*at);
        if (!info || !RecordLength({NONE, tdb, info->usTblId}))
            continue;
        const std::map<uint32_t, bool> &objects = listed[*at];
        code = ForEach({NONE, tdb, info->usTblId}, nullptr, [&](std::span<const uint8_t> row) {
            const auto change = objects.find(Row(*info, row.data()).Index());
            if (change == objects.end()) // a changed object refers to it
                before[info->uiCid].emplace_back(row.begin(), row.end());
            if (change == objects.end() || change->second)
                after[info->uiCid].emplace_back(row.begin(), row.end());
            return PLT_OK;
        });
        if (uint16_t old = 0; !code && CMF_TPC_GetTblId(tdb, OldRowsOf(*info).c_str(), &old) == PLT_OK)
            code = ForEach({NONE, tdb, old}, nullptr, [&](std::span<const uint8_t> record) {
                before[info->uiCid].emplace_back(record.begin() + sizeof Listed::number, record.end());
                return PLT_OK;
            });
    }
    return code ? Report(code, "difference database") : PLT_OK;
}

uint32_t CMF_DiffDB_InitForPreview(uint32_t uiTdbId, uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    uint32_t cdb = NONE, rdb = NONE;
    if (uint32_t code = DEP_SessionGetDBID(usSessionId, &cdb, &rdb))
        return code;
    uint32_t vs = DEP_GetSessionCB(usSessionId)->uiVrId;
    return Fill(uiTdbId, [=](const Visitor &visit) { return cdb == NONE ? PLT_OK : ForEachChange(cdb, vs, visit); });
}

uint32_t CMF_DiffDB_InitForCheckPoint(uint32_t uiTdbId, uint16_t, uint32_t uiSourceDbId, uint32_t uiTargetDbId,
                                      CFG_LOCAL_DATA *)
{
    return Fill(
        uiTdbId, [=](const Visitor &visit) { return ForEachDifference(uiSourceDbId, uiTargetDbId, visit); },
        uiTargetDbId);
}

uint32_t CMF_DiffDB_InitForSpecificSync(uint32_t uiTdbId, uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    if (!g_pstDepLib)
        return PLT_ERR_NO_SESSION;
    KEL_MUTEX mutex = g_pstDepLib->hMutex;
    KEL_MutexLock(mutex);
    const CFG_SESSION_CB *session = DEP_GetSessionCB(usSessionId);
    const uint32_t cdb = session ? session->uiSyncTgtDB : NONE, vs = session ? session->uiVrId : 0;
    PLT_MutexUnlock(mutex);
    if (cdb == NONE)
        return PLT_ERR_NO_SESSION;
    return Fill(uiTdbId, [=](const Visitor &visit) { return ForEachChange(cdb, vs, visit); });
}

uint32_t CMF_CreateIncrSyncSourceAndTargetDB(uint16_t usSessionId, uint32_t uiSourcePoint, uint32_t uiTargetPoint,
                                             uint32_t *puiSourceDbId, uint32_t *puiTargetDbId, CFG_LOCAL_DATA *)
{
    if (!puiSourceDbId || !puiTargetDbId)
        return Report(PLT_ERR_NULL, "databases of a synchronisation");
    CFG_SESSION_CB *session = DEP_GetSessionCB(usSessionId);
    if (!session)
        return PLT_ERR_NO_SESSION;
    uint32_t source = NONE, target = NONE;
    uint32_t code = MakeDb("syncsrc", source);
    if (!code)
        code = MakeDb("synctgt", target);
    RowWriter before(source), after(target);
    Referred referred;
    uint32_t failed = PLT_OK;
    if (!code)
        code = ForEachObjectBetween(
            OwnerOf(session->uiLrId, session->uiVrId), uiSourcePoint + 1, uiTargetPoint,
            [&](const ObjectHistory &object) {
                const std::vector<uint8_t> was = RowOf(object, object.before), is = RowOf(object, object.after);
                if (!was.empty())
                    failed = before.Put(*object.info, was.data());
                if (!is.empty() && !failed)
                    failed = after.Put(*object.info, is.data());
                referred.Add(*object.info, object.index,
                             {was.empty() ? nullptr : was.data(), is.empty() ? nullptr : is.data()});
                return failed == PLT_OK;
            });
    if (!code && !failed)
        for (const auto &[object, row] : RowsAt(uiTargetPoint, referred.Unchanged(), *session)) {
            const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(object.first);
            for (RowWriter *side : {&before, &after})
                if (!row.empty() && !failed)
                    failed = side->Put(info, row.data());
        }
    if (code || failed) {
        DropDb(source);
        DropDb(target);
        return code ? code : Report(failed, "databases of a synchronisation");
    }
    *puiSourceDbId = session->uiSyncResDB = source;
    *puiTargetDbId = session->uiSyncTgtDB = target;
    return PLT_OK;
}

void CMF_DiffDBCache_Init(MIM_DIFFDB_CACHE **ppstSlot)
{
    if (!ppstSlot)
        return;
    if (!*ppstSlot)
        *ppstSlot =
            static_cast<MIM_DIFFDB_CACHE *>(QEB_Malloc_F(g_uiCmfMemPt, sizeof(MIM_DIFFDB_CACHE), __FILE__, __LINE__));
    if (*ppstSlot)
        **ppstSlot = {NONE, 0, 0, SESSION_NONE, 0, 0};
}

uint32_t CMF_DiffDBCache_Cache(MIM_DIFFDB_CACHE **ppstSlot, uint32_t uiTdbId, uint32_t uiSourcePoint,
                               uint32_t uiTargetPoint, uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    if (!ppstSlot)
        return Report(PLT_ERR_NULL, "slot of the difference cache");
    if (*ppstSlot && (*ppstSlot)->uiTdbId != uiTdbId)
        DropDb((*ppstSlot)->uiTdbId);
    CMF_DiffDBCache_Init(ppstSlot);
    if (!*ppstSlot)
        return Report(PLT_ERR_MEMORY, "slot of the difference cache");
    **ppstSlot = {uiTdbId, uiSourcePoint, uiTargetPoint, usSessionId, 1, 0};
    return PLT_OK;
}

uint32_t CMF_DiffDBCache_ObtainTDB(MIM_DIFFDB_CACHE *pstCache, uint32_t uiSourcePoint, uint32_t uiTargetPoint,
                                   uint16_t usSessionId)
{
    if (!pstCache || pstCache->uiTdbId == NONE || pstCache->uiSourcePoint != uiSourcePoint ||
        pstCache->uiTargetPoint != uiTargetPoint || pstCache->usSessionId != usSessionId)
        return NONE;
    ++pstCache->iUseCount;
    pstCache->uiIdle = 0;
    return pstCache->uiTdbId;
}

void CMF_DiffDBCache_Aging(MIM_DIFFDB_CACHE **ppstSlot, CFG_LOCAL_DATA *)
{
    MIM_DIFFDB_CACHE *cache = ppstSlot ? *ppstSlot : nullptr;
    if (!cache || cache->uiTdbId == NONE)
        return;
    cache->uiIdle = cache->iUseCount > 0 ? 0 : cache->uiIdle + 1;
    if (cache->uiIdle < IDLE_MINUTES)
        return;
    DropDb(cache->uiTdbId);
    CMF_DiffDBCache_Init(ppstSlot);
}

void CMF_DiffDBCache_Destruct(MIM_DIFFDB_CACHE **ppstSlot, CFG_LOCAL_DATA *)
{
    if (!ppstSlot || !*ppstSlot)
        return;
    DropDb((*ppstSlot)->uiTdbId);
    QEB_Free_F(*ppstSlot, __FILE__, __LINE__);
    *ppstSlot = nullptr;
}

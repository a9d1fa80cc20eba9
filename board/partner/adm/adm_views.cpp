/*
 * Compares the rows of a configuration with those told last time, and makes from the difference a
 * list of changes for the component. Fill does this class by class, rewrites tables of the
 * application database where something differs, and has the list put in order at the end. The
 * other functions reorder such a list, search it or take deletions out, and recognise virtual
 * systems by two classes, container and system. StrayVirtualSystems makes deletions from the
 * component's own list and the running database instead.
 */
#include "board/partner/adm/adm_views.h"

#include <algorithm>
#include <set>

#include "board/language/configuration_file.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "query/own_class.h"
#include "restore/class_restore.h"
#include "vs/description.h"

namespace board
{
namespace
{

bool Is(const Change &change, uint32_t cid, Operation operation)
{
    return change.cid == cid && change.operation == operation;
}

std::vector<CMF_VS_CONTAINER> Containers(const std::vector<Change> &changes, Operation operation)
{
    std::vector<CMF_VS_CONTAINER> found;
    for (const Change &change : changes)
        if (Is(change, CFG_CLASS_VS_CONTAINER, operation))
            found.push_back(model::Load<CMF_VS_CONTAINER>((operation == DELETE ? change.before : change.now).data()));
    return found;
}

// One match is enough: if number 3 named a goes and number 5 named a comes, the old one must leave
// first, and likewise if another name takes number 3.
bool MakesRoom(const Change &deletion, const std::vector<CMF_VS_CONTAINER> &created)
{
    const auto old = model::Load<CMF_VS_CONTAINER>(deletion.before.data());
    return std::ranges::any_of(created, [&](const CMF_VS_CONTAINER &one) {
        return one.uiVsId == old.uiVsId || strcmp(one.acName, old.acName) == 0;
    });
}

} // namespace

// Fields are carried over by their identifier, so the two classes may place them differently.
std::vector<uint8_t> AsKnown(model::Row row, const MIM_CLASS_INFO &info, const MIM_CLASS_INFO &known)
{
    model::NewRow view(known);
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
        view.Set(field.usFid, row.Value(field));
    std::span<const uint8_t> values = view.View().Values();
    return {values.begin(), values.end()};
}

void OrderForVirtualSystems(std::vector<Change> &changes)
{
    if (std::ranges::none_of(changes, [](const Change &change) {
            return change.cid == CFG_CLASS_VS_CONTAINER || change.cid == CFG_CLASS_VS_SYSTEM;
        }))
        return;
    const auto deleted = Containers(changes, DELETE), created = Containers(changes, CREATE);
    // With virtual system 3 going, a deletion for the component that carries 3 in its
    // virtual-system field is dropped. Changes for other receivers, and classes without such a
    // field, stay.
    std::erase_if(changes, [&](const Change &change) {
        const MIM_CLASS_INFO &known = *MIM_LIB_SearchClassInfoByCid(change.cid);
        if (change.receiver != PLT_CFG_PID || change.operation != DELETE || !known.usVsFid)
            return false;
        const auto vs = model::Load<uint32_t>(&change.before[model::FieldOf(known, known.usVsFid)->uiOffset]);
        return std::ranges::any_of(deleted, [&](const CMF_VS_CONTAINER &one) { return one.uiVsId == vs; });
    });
    // The sort follows the order of these names, and being stable keeps the given order within a
    // turn. If 3 is replaced under the same number, its stop comes first, then the old container
    // as ROOM, the new container, its settings and the start. As DELETIONS the old one would still
    // hold the number when the new one is created.
    enum Turn { APPLICATIONS, STOPS, ROOM, CONTAINERS, SETTINGS, DELETIONS, STARTS };
    std::ranges::stable_sort(changes, {}, [&](const Change &change) {
        if (change.cid == CFG_CLASS_VS_SYSTEM)
            return change.operation == DELETE ? STOPS : STARTS;
        if (Is(change, CFG_CLASS_VS_CONTAINER, DELETE))
            return MakesRoom(change, created) ? ROOM : DELETIONS;
        return change.cid == CFG_CLASS_VS_CONTAINER ? CONTAINERS
               : change.receiver == PLT_CFG_PID     ? SETTINGS
                                                    : APPLICATIONS;
    });
}

std::vector<Change>::iterator FindReplacement(std::vector<Change> &changes)
{
    const auto created = Containers(changes, CREATE);
    return std::ranges::find_if(changes, [&](const Change &change) {
        return Is(change, CFG_CLASS_VS_CONTAINER, DELETE) && MakesRoom(change, created);
    });
}

// The first pass gathers the numbers that the second needs. A stop whose container is not deleted
// stays in the list.
bool HoldDeletionsBack(std::vector<Change> &changes)
{
    std::set<uint32_t> deleted;
    std::erase_if(changes, [&](const Change &change) {
        return Is(change, CFG_CLASS_VS_CONTAINER, DELETE) &&
               deleted.insert(model::Load<CMF_VS_CONTAINER>(change.before.data()).uiVsId).second;
    });
    // Nor are they stopped before: the start that takes a stop back replays the startup file over later commits.
    std::erase_if(changes, [&](const Change &change) {
        return Is(change, CFG_CLASS_VS_SYSTEM, DELETE) &&
               deleted.contains(model::Load<CMF_VS_REC>(change.before.data()).uiVsId);
    });
    return !deleted.empty();
}

std::vector<Change> StrayVirtualSystems()
{
    std::vector<Change> deletions;
    if (!g_pstCfgThis) // it is being made anew
        return deletions;
    for (const CFG_VR_CTRL_CB &system : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList)) {
        const uint32_t vs = system.uiVrID;
        if (!vs)
            continue;
        CMF_VS_CONTAINER *found = nullptr;
        const uint32_t result = CMF_GetVsContainerByVrId(PLT_DB_NONE, Running().db, vs, &found);
        const char *name = DEP_VsNameGet(system.uiLrID, vs);
        // After a failed lookup found may still be null, so the result is tested before the names
        // are compared. A failure other than PLT_ERR_NOT_FOUND says nothing about the virtual
        // system, and no deletion comes of it.
        const bool isOther = !result && name && strncmp(found->acName, name, sizeof found->acName) != 0;
        if (result == PLT_ERR_NOT_FOUND || isOther) {
            deletions.push_back({PLT_CFG_PID, CFG_CLASS_VS_CONTAINER, DELETE, std::vector<uint8_t>(sizeof *found), {}});
            model::Store(deletions.back().before.data(), CMF_VS_CONTAINER{.uiVsId = vs});
        }
        QEB_Free_F(found, __FILE__, __LINE__);
    }
    return deletions;
}

std::shared_ptr<Views> Views::OfBoard()
{
    // The weak pointer does not keep the views alive: when the last holder lets go, the next call
    // starts with no remembered rows, and Fill then reports the rows it reads as created.
    static std::weak_ptr<Views> known;
    std::shared_ptr<Views> views = known.expired() ? std::make_shared<Views>() : known.lock();
    known = views;
    return views;
}

std::vector<Change> Views::Fill(const Configuration &configuration)
{
    std::vector<Change> changes;
    uint32_t db = PLT_DB_NONE;
    if (QEB_GetEnvValue(CFG_ENV_APPDB_ID, &db))
        return changes;
    for (const MIM_CLASS_INFO *info : Classes()) {
        const MIM_CLASS_INFO *known = MIM_LIB_SearchClassInfoByCid(PLT_ModelViewOf(info->uiCid));
        Rows rows;
        if (!known || ForEachRow(configuration.Of(EVERY_VS), *info,
                                 [&](model::Row row) { rows[row.Index()] = AsKnown(row, *info, *known); }))
            continue; // half of the rows would pass for deletions
        // The first time, the table is rewritten even if there are no rows, which clears out
        // records left in it. After that an unchanged class costs no write.
        auto [entry, isFirst] = filled.try_emplace(known->uiCid);
        Rows &before = entry->second;
        if (!isFirst && before == rows)
            continue;
        // From rows 1=a, 2=b to 2=c, 3=d come DELETE 1, SET 2 with b and c, and CREATE 3. The old
        // rows are needed until the last comparison, so they are replaced at the very end.
        for (const auto &[index, values] : before)
            if (!rows.contains(index))
                changes.push_back({PLT_CFG_PID, known->uiCid, DELETE, values, {}});
        CMF_TPC_DeleteRec(PLT_DB_NONE, db, known->usTblId, nullptr, nullptr);
        for (const auto &[index, values] : rows) {
            PLT_StoreInsert(PLT_DB_NONE, db, known->usTblId, values.data(), static_cast<uint32_t>(values.size()));
            if (!before.contains(index))
                changes.push_back({PLT_CFG_PID, known->uiCid, CREATE, {}, values});
            else if (before[index] != values)
                changes.push_back({PLT_CFG_PID, known->uiCid, SET, before[index], values});
        }
        before = std::move(rows);
    }
    OrderForVirtualSystems(changes);
    return changes;
}

} // namespace board

#include "board/partner/dbms/dbms_check.h"

#include <algorithm>
#include <set>
#include <unordered_map>

#include "board/language/objection.h"
#include "cfg.h"
#include "frame/message/message.h"
#include "platform/model/system_class.h"
#include "vs/description.h"

namespace board
{
namespace
{

// What a walk over changes knows: where they will be, and which class has which table.
struct Walk {
    explicit Walk(const Configuration &where, std::string *why = nullptr) : where(where), why(why)
    {
        for (const MIM_CLASS_INFO *info : Classes())
            classes[info->usTblId] = info;
    }
    // The class of a row, or null for what is no object.
    const MIM_CLASS_INFO *ClassOf(const PLT_CHANGE &change) const
    {
        auto found = classes.find(change.usTblId);
        uint32_t length = change.pucNew ? change.uiNewLen : change.uiOldLen;
        return found != classes.end() && model::RowFits(*found->second, length) ? found->second : nullptr;
    }
    Configuration where; // with all virtual systems: objects of one may refer to those of another
    uint32_t owner = 0;  // who changes it
    std::string *why;
    std::unordered_map<uint16_t, const MIM_CLASS_INFO *> classes;
    std::unordered_map<uint32_t, std::set<uint32_t>> deleted; // indexes, by class
    std::set<uint32_t> deletedSystems;                        // virtual ones
    std::unordered_map<uint32_t, std::string> systems;        // what speaks against a row of them
};

bool Exists(const Configuration &where, uint32_t cid, uint32_t index)
{
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
    CMF_DB_CONDS conds{.usNum = 1};
    conds.astCond[0].ucFieldId = static_cast<uint8_t>(info ? info->usFieldNum + 1 : 0);
    memcpy(conds.astCond[0].aucValue, &index, sizeof index);
    uint32_t count = 0;
    return info && !CMF_TPC_CountMatchingRecs(where.cdb, where.db, info->usTblId, &conds, &count) && count > 0;
}

// The first reference of a row to what is not there, or null.
const MIM_FIELD_INFO *LostReference(const Configuration &where, model::Row row)
{
    const MIM_CLASS_INFO &info = row.Class();
    const std::span fields(info.pstField, info.usFieldNum);
    const auto lost = std::ranges::find_if(fields, [&](const MIM_FIELD_INFO &field) {
        return field.uiRefCid && row.IsSet(field.usFid) && !Exists(where, field.uiRefCid, row.Number(field));
    });
    return lost == fields.end() ? nullptr : &*lost;
}

// Somebody else may have deleted its virtual system since, or made one that has a configuration of its own.
const std::string &ObjectionToSystemOf(model::Row row, Walk &walk)
{
    const uint32_t vs = IsOfProduct(row.Class().uiCid) ? row.Vs() : 0;
    const auto [known, isNew] = walk.systems.try_emplace(vs);
    if (!vs || !isNew)
        return known->second;
    CMF_VS_CONTAINER *container = nullptr;
    if (CMF_GetVsContainerByVrId(walk.where.cdb, walk.where.db, vs, &container))
        known->second = ": its virtual system is not there";
    else if (walk.owner != (container->uiMode == CFG_VS_MODE_DETACHED ? vs : 0))
        known->second = ": its virtual system has a configuration of its own";
    QEB_Free_F(container, __FILE__, __LINE__);
    return known->second;
}

// A new row needs nothing that somebody else has deleted meanwhile, and its values are such as it may have.
uint32_t CheckRow(model::Row row, Walk &walk)
{
    std::string objection = ObjectionToSystemOf(row, walk);
    if (const MIM_FIELD_INFO *lost = LostReference(walk.where, row))
        objection = std::string(": its ") + lost->acName + " is not there";
    *walk.why = objection.empty() ? ObjectionTo(row, walk.where) : NameOf(row, walk.where) + objection;
    if (!objection.empty())
        return CFG_ERR_RECORD_NOT_EXIST;
    return walk.why->empty() ? CFG_OK : CFG_ERR_PARA_INVALID;
}

uint32_t CheckChange(const PLT_CHANGE *change, void *context)
{
    Walk &walk = *static_cast<Walk *>(context);
    const MIM_CLASS_INFO *info = walk.ClassOf(*change);
    if (!info)
        return CFG_OK;
    if (change->pucOld) { // also one that was deleted and made anew has lost its index
        const model::Row old(*info, change->pucOld);
        const uint32_t index = old.Index();
        if (!change->pucNew || model::Row(*info, change->pucNew).Index() != index) {
            walk.deleted[info->uiCid].insert(index);
            if (info->uiCid == CFG_CLASS_VS_CONTAINER_TABLE)
                walk.deletedSystems.insert(model::Load<CMF_VS_CONTAINER>(old.Values().data()).uiVsId);
        }
    }
    return change->pucNew ? CheckRow(model::Row(*info, change->pucNew), walk) : CFG_OK;
}

// The edit that deletes a virtual system deletes all that it has by then. What its users have committed since would
// stay behind as lines of the board.
uint32_t CheckDeletedSystems(const Walk &walk)
{
    if (walk.deletedSystems.empty())
        return CFG_OK;
    for (const auto &[table, info] : walk.classes) {
        if (!info->usVsFid || !IsOfProduct(info->uiCid))
            continue;
        const auto check = [&](model::Row row) {
            if (walk.why->empty() && walk.deletedSystems.contains(row.Vs()) &&
                Exists(walk.where.Committed(), info->uiCid, row.Index()))
                *walk.why = NameOf(row, walk.where) +
                            ": it was added since you have deleted its virtual system; behind \"update\", undo it, too";
        };
        if (uint32_t result = ForEachRow(walk.where, *info, check))
            return result;
    }
    return walk.why->empty() ? CFG_OK : CFG_ERR_CONFIG_CONFLICT;
}

// No object of the product refers to a deleted one. An edit sees to that only for its own commands, and
// only for what is there by then: not for what a script deletes, nor for what others commit later.
uint32_t CheckDeleted(const Walk &walk)
{
    for (const auto &[table, info] : walk.classes)
        for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum)) {
            const auto deleted = walk.deleted.find(field.uiRefCid);
            if (deleted == walk.deleted.end() || !IsOfProduct(info->uiCid))
                continue;
            const auto check = [&](model::Row row) {
                if (walk.why->empty() && row.IsSet(field.usFid) && deleted->second.contains(row.Number(field)))
                    *walk.why = NameOf(row, walk.where) + ": its " + field.acName + " is to be deleted";
            };
            if (uint32_t result = ForEachRow(walk.where, *info, check))
                return result;
        }
    return walk.why->empty() ? CheckDeletedSystems(walk) : uint32_t{PLT_ERR_STILL_REFERRED_TO};
}

// One record in the order of the edits: what the session has done to it.
struct Edited {
    explicit Edited(const DEP_ATOM_CB &atom) : first(&atom), last(&atom) {}
    static model::Row RowOf(const DEP_ATOM_CB &atom)
    {
        constexpr size_t CLASS = 4, CHANGED_FIELDS = 12;
        const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(model::Load<uint32_t>(atom.pData + CLASS));
        return {info, atom.pData + CHANGED_FIELDS + sizeof(uint32_t) * info.usWords};
    }
    // What it has made and deleted itself is none of its edits any more. What others have deleted is gone, also where it
    // was only to stay as it was: a commit makes nothing of that either.
    bool IsWanted(const Configuration &candidate) const
    {
        const auto operation = [](const DEP_ATOM_CB &atom) { return model::Load<uint16_t>(atom.pData); };
        return operation(*first) == CFG_ATOM_CREATE ? operation(*last) != CFG_ATOM_DELETE
                                                    : !FindObject(candidate.Committed(), RowOf(*first)).empty();
    }
    // Nobody has touched it since.
    bool IsAsItWas(const Configuration &candidate) const
    {
        const std::vector<uint8_t> today = FindObject(candidate.Committed(), RowOf(*first));
        const auto *before = static_cast<const uint8_t *>(first->pBefore);
        return before ? std::ranges::equal(today, std::span(before, RowOf(*first).Bytes().size())) : today.empty();
    }
    const DEP_ATOM_CB *first, *last;
    bool isWanted = false;
};

uint32_t CanBeMadeAgain(const PLT_CHANGE *change, void *context)
{
    const Walk &walk = *static_cast<Walk *>(context);
    const MIM_CLASS_INFO *info = walk.ClassOf(*change);
    if (!info)
        return CFG_OK;
    model::Row row(*info, change->pucOld ? change->pucOld : change->pucNew);
    const bool exists = !FindObject(walk.where.Committed(), row).empty();
    if (!exists && !change->pucNew) // somebody else has deleted it, too
        return CFG_OK;
    if (exists == (change->pucOld != nullptr) &&
        !(change->pucNew && LostReference(walk.where, model::Row(*info, change->pucNew))))
        return CFG_OK;
    if (walk.why)
        *walk.why = NameOf(row, walk.where);
    return CFG_ERR_CONFIG_CONFLICT;
}

} // namespace

uint32_t CheckCandidate(const Configuration &candidate, std::string &why)
{
    why.clear();
    if (candidate.cdb == PLT_DB_NONE)
        return CFG_OK;
    Walk walk(candidate.Of(EVERY_VS), &why);
    walk.owner = candidate.vs;
    const uint32_t result = PLT_StoreChanges(candidate.cdb, CheckChange, &walk);
    return result ? result : CheckDeleted(walk);
}

uint32_t FindEditsToRepeat(const Configuration &candidate, uint16_t session, std::vector<uint32_t> &objects,
                           std::string *name)
{
    Walk walk(candidate, name);
    if (uint32_t result = PLT_StoreChanges(candidate.cdb, CanBeMadeAgain, &walk))
        return result;
    DEP_ATOM_DEP table{};
    DEP_SessionGetAtomDep(session, &table);
    std::vector<const DEP_ATOM_CB *> atoms(table.ppstAtom, table.ppstAtom + table.uiAtomNum);
    std::erase(atoms, nullptr);
    std::unordered_map<uint32_t, Edited> records;
    for (const DEP_ATOM_CB *atom : atoms)
        records.try_emplace(atom->uiDimMergeId, *atom).first->second.last = atom;
    for (auto &[number, record] : records)
        record.isWanted = record.IsWanted(candidate);

    // An object that is wanted may have changed more. Then all is wanted that others have made of that.
    std::set<uint32_t> writers;
    bool isMore;
    do {
        isMore = false;
        for (const DEP_ATOM_CB *atom : atoms)
            if (records.at(atom->uiDimMergeId).isWanted)
                writers.insert(atom->uiFatherObjId);
        for (const DEP_ATOM_CB *atom : atoms) {
            Edited &record = records.at(atom->uiDimMergeId);
            if (record.isWanted || !writers.contains(atom->uiFatherObjId))
                continue;
            if (!record.IsAsItWas(candidate))
                return CFG_ERR_CONFIG_CONFLICT;
            record.isWanted = isMore = true;
        }
    } while (isMore);
    for (const DEP_ATOM_CB *atom : atoms)
        if (writers.erase(atom->uiFatherObjId))
            objects.push_back(atom->uiFatherObjId);
    return CFG_OK;
}

} // namespace board

/*
 * Turns the row changes that the store reports, for a candidate or between two databases, into
 * changes of objects for a visitor. Both entry points give the store the same callback, with the
 * model, a default virtual system and the visitor as its context. For each pair of rows the
 * callback finds the class by table, checks the sizes and calls the visitor once, twice or not at
 * all.
 */
#include "platform/model/changes.h"

#include "platform/model/class_block.h"
#include "platform/model/record.h"
#include "platform/model/table.h"

namespace model
{
namespace
{

struct Walk {
    const ClassBlock *block;
    uint32_t vs;
    const Visitor &visit;
};

uint32_t Show(const Walk &walk, const MIM_CLASS_INFO &info, const uint8_t *old, const uint8_t *now)
{
    Row row(info, now ? now : old);
    Operation op = !old ? CREATE : !now ? DELETE : SET;
    return walk.visit({&info, op, row.Index(), info.usVsFid ? row.Vs() : walk.vs, old, now});
}

uint32_t ShowChange(const PLT_CHANGE *change, void *context)
{
    const Walk &walk = *static_cast<const Walk *>(context);
    const uint8_t *old = change->pucOld, *now = change->pucNew;
    const MIM_CLASS_INFO *info = walk.block->FindTable(change->usTblId);
    if (!info || (!old && !now))
        return PLT_OK;
    if ((old && !RowFits(*info, change->uiOldLen)) || (now && !RowFits(*info, change->uiNewLen)))
        return Report(PLT_ERR_DOES_NOT_FIT, info->acName);
    if (!old || !now)
        return Show(walk, *info, old, now);
    if (memcmp(old, now, change->uiNewLen) == 0)
        return PLT_OK;
    if (Row(*info, old).Index() == Row(*info, now).Index())
        return Show(walk, *info, old, now);
    // Old index 7 and new index 9 give a delete of 7, then a create of 9. If the visitor stops at
    // the delete, the create is not shown.
    uint32_t code = Show(walk, *info, old, nullptr);
    return code ? code : Show(walk, *info, nullptr, now);
}

} // namespace

uint32_t ForEachChange(uint32_t cdb, uint32_t vs, const Visitor &visit)
{
    Walk walk{Model(), vs, visit};
    return walk.block ? PLT_StoreChanges(cdb, ShowChange, &walk) : Report(PLT_ERR_NOT_FOUND, "no model");
}

uint32_t ForEachDifference(uint32_t fromDb, uint32_t toDb, const Visitor &visit)
{
    Walk walk{Model(), 0, visit};
    return walk.block ? PLT_StoreDiff(fromDb, toDb, ShowChange, &walk) : Report(PLT_ERR_NOT_FOUND, "no model");
}

} // namespace model

/*
 * Finds what stands against a change and puts it in words. ObjectionTo goes through the fields set
 * in a row and stops at the first bad value. ObjectsReferringTo reads a line, works out which
 * objects would be deleted together with the one it names, and tells which others still refer to
 * any of them.
 */
#include "board/language/objection.h"

#include <map>
#include <set>
#include <utility>

#include "board/language/word.h"
#include "platform/model/class_block.h"
#include "platform/model/secret.h"

namespace board
{
namespace
{

// Whether an object of the class is deleted together with the one that its field refers to.
bool GoesAlong(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field)
{
    // Without a model nothing counts as going along, so every object that refers to the one
    // deleted is then told as an obstacle.
    const model::ClassBlock *block = model::Model();
    return block && std::ranges::any_of(block->RelationsOf(field.uiRefCid), [&](const model::Relation &one) {
               return one.cascade && one.child == info.uiCid && one.fid == field.usFid;
           });
}

} // namespace

std::string WrongValue(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field, const std::string &word)
{
    // The value of a secret field is left out of the message, which would otherwise show it.
    return std::string(field.acName) + " must be " + LimitsOf(info, field) +
           (field.ucFlags & PLT_FIELD_SECRET ? "" : ", not " + word);
}

std::string ObjectionTo(model::Row object, const Configuration &where, bool isTyped)
{
    const MIM_CLASS_INFO &info = object.Class();
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum)) {
        if (!object.IsSet(field.usFid))
            continue;
        // Tested ahead of the limits, since the stars may well be short enough to pass as a text.
        if ((field.ucFlags & PLT_FIELD_SECRET) && WordOf(object.Value(field), field) == model::HIDDEN_VALUE)
            return NameOf(object, where) + ": " + model::HIDDEN_VALUE + " only stands for the " + field.acName +
                   ", which is never shown: give the real one";
        if (!IsWithinLimits(object, field) || (isTyped && !IsOnCalendar(object, field)))
            return NameOf(object, where) + ": " + WrongValue(info, field, WordOf(object.Value(field), field));
    }
    return "";
}

std::vector<std::string> ObjectsReferringTo(std::string_view line, const Configuration &where)
{
    std::vector<std::string> names;
    std::string mistake;
    const std::optional<Command> command = ReadCommand(line, where, mistake);
    const std::vector<uint8_t> bytes = command ? FindObject(where, command->row.View()) : std::vector<uint8_t>();
    // An unreadable line, a comment and an object that is not there all end here with an empty
    // list.
    if (bytes.empty())
        return names;
    // What would go along does not stand in the way, but what refers to it does.
    std::map<uint32_t, std::set<uint32_t>> going; // indexes by class
    going[command->Class().uiCid].insert(model::Row(command->Class(), bytes.data()).Index());
    // Keyed by class and index, so an object that refers through several fields is named once.
    std::map<std::pair<uint32_t, uint32_t>, std::string> against;
    // Passes repeat until one adds nothing to going, because an object added late may be referred
    // to by a class already visited. Each further pass needs a new index, so circles of references
    // end too.
    for (bool isMore = true; std::exchange(isMore, false);)
        for (const MIM_CLASS_INFO *info : Classes())
            for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
                if (going.contains(field.uiRefCid))
                    ForEachRow(where, *info, [&, goesAlong = GoesAlong(*info, field)](model::Row row) {
                        if (!row.IsSet(field.usFid) || !going[field.uiRefCid].contains(row.Number(field)))
                            return;
                        if (goesAlong)
                            isMore |= going[info->uiCid].insert(row.Index()).second;
                        else
                            against.try_emplace({info->uiCid, row.Index()}, NameOf(row, where));
                    });
    // An object noted through one field may turn out to go along through another, perhaps in a
    // later pass, so this can be settled only at the end.
    for (const auto &[id, name] : against)
        if (!going[id.first].contains(id.second))
            names.push_back(name);
    return names;
}

std::string UserOf(uint16_t session)
{
    const CFG_SESSION_CB *record = DEP_GetSessionCB(session);
    return record ? record->aucUserName : "nobody";
}

} // namespace board

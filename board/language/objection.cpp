#include "board/language/objection.h"

#include "board/language/word.h"
#include "platform/model/secret.h"

namespace board
{

std::string WrongValue(const MIM_CLASS_INFO &info, const MIM_FIELD_INFO &field, const std::string &word)
{
    return std::string(field.acName) + " must be " + LimitsOf(info, field) +
           (field.ucFlags & PLT_FIELD_SECRET ? "" : ", not " + word);
}

std::string ObjectionTo(model::Row object, const Configuration &where)
{
    const MIM_CLASS_INFO &info = object.Class();
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum)) {
        if (!object.IsSet(field.usFid))
            continue;
        if ((field.ucFlags & PLT_FIELD_SECRET) && WordOf(object.Value(field), field) == model::HIDDEN_VALUE)
            return NameOf(object, where) + ": " + model::HIDDEN_VALUE + " only stands for the " + field.acName +
                   ", which is never shown: give the real one";
        if (!IsWithinLimits(object, field))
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
    if (bytes.empty())
        return names;
    const model::Row object(command->Class(), bytes.data());
    for (const MIM_CLASS_INFO *info : Classes())
        for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
            if (field.uiRefCid == object.Class().uiCid)
                ForEachRow(where, *info, [&](model::Row row) {
                    if (row.IsSet(field.usFid) && row.Number(field) == object.Index())
                        names.push_back(NameOf(row, where));
                });
    return names;
}

std::string UserOf(uint16_t session)
{
    const CFG_SESSION_CB *record = DEP_GetSessionCB(session);
    return record ? record->aucUserName : "nobody";
}

} // namespace board

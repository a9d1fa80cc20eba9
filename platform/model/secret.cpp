#include "platform/model/secret.h"

#include <algorithm>

#include "platform/model/model.h"

namespace
{

constexpr std::string_view SPACE = " \t\r\n";

// The next word as it is written, with its quotation marks; empty at the end.
std::string_view TakeWord(std::string_view &rest)
{
    rest.remove_prefix(std::min(rest.find_first_not_of(SPACE), rest.size()));
    size_t end = rest.find_first_of(SPACE);
    if (rest.starts_with('"')) {
        for (end = 1; end < rest.size() && rest[end] != '"' && rest[end] != '\n';)
            end += rest[end] == '\\' ? 2 : 1;
        end += end < rest.size() && rest[end] == '"';
    }
    const std::string_view word = rest.substr(0, end);
    rest.remove_prefix(word.size());
    return word;
}

} // namespace

std::string model::WithoutSecrets(std::string_view line)
{
    std::string_view rest = line;
    uint32_t cid = 0;
    const bool isClass = !MIM_LIB_GetClassIdbyClassName(std::string(TakeWord(rest)).c_str(), &cid, nullptr);
    const MIM_CLASS_INFO *info = isClass ? MIM_LIB_SearchClassInfoByCid(cid) : nullptr;
    if (!info)
        return std::string(line);

    const std::span fields(info->pstField, info->usFieldNum);
    std::string shown;
    const char *from = line.data();
    auto takeValue = [&](bool isSecret) {
        const std::string_view value = TakeWord(rest);
        if (!isSecret || value.empty())
            return;
        shown.append(from, value.data()).append(HIDDEN_VALUE);
        from = rest.data();
    };
    for (const MIM_FIELD_INFO &field : fields)
        if (field.ucFlags & PLT_FIELD_KEY)
            takeValue(field.ucFlags & PLT_FIELD_SECRET);
    for (std::string_view name; !(name = TakeWord(rest)).empty();)
        takeValue(std::ranges::any_of(fields, [&](const MIM_FIELD_INFO &field) {
            return name == field.acName && (field.ucFlags & PLT_FIELD_SECRET);
        }));
    return shown.append(from, line.data() + line.size());
}

model::NewRow model::WithoutSecrets(Row row)
{
    const std::span stars(reinterpret_cast<const uint8_t *>(HIDDEN_VALUE), sizeof HIDDEN_VALUE);
    NewRow shown(row);
    for (const MIM_FIELD_INFO &field : std::span(row.Class().pstField, row.Class().usFieldNum))
        if ((field.ucFlags & PLT_FIELD_SECRET) && row.IsSet(field.usFid))
            shown.Set(field.usFid,
                      stars.first(field.ucType == PLT_TYPE_TEXT && field.usLen >= stars.size() ? stars.size() : 0));
    return shown;
}

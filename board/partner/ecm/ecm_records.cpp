// Queries for records.
#include <algorithm>

#include "board/language/configuration_file.h"
#include "board/partner/ecm/ecm.h"
#include "debug/query/database_query.h"
#include "platform/log/debug_answer.h"
#include "platform/model/command_block.h"
#include "platform/model/secret.h"
#include "query/query_data.h"

namespace board
{
namespace
{

// Who has a session sees what that sees. Who has none asks in one of the component's, and names his domain.
Configuration QueriedBy(const DMS_MSG &query)
{
    const uint16_t session = CMF_GetSessionID(&query);
    if (!DomainBlockLen(&query) || !DEP_IsSysResvSession(session))
        return ViewOf(session);
    return Running(DetachedOrFirst(Number<uint32_t>(FindBlock(query, CFG_QUERY_BLOCK_DOMAIN), sizeof(uint32_t))));
}

} // namespace

bool Ecm::AllConditions(const DMS_MSG &query, const std::function<bool(uint16_t fid, Bytes value)> &holds)
{
    constexpr uint32_t NUMBER = 217, FIRST = 224;
    const message::View view(&query);
    const uint32_t domain = DomainBlockLen(&query);
    uint32_t at = domain + FIRST;
    for (uint32_t left = view.Get<uint8_t>(domain + NUMBER); left; --left) {
        auto field = view.Get<model::CommandField>(at);
        at += sizeof field;
        if (at + field.length > view.Length() || !holds(field.fid, {view.Byte(at), field.length}))
            return false;
        at += field.length;
    }
    return true;
}

void Ecm::QueryRecords(const DMS_MSG &message)
{
    auto query = std::pair(CMF_GetSessionID(&message), TransNo(message));
    if (CMF_GetTransType(&message) == CFG_MSGTRANS_TYPE_ORG_REQ) {
        const auto cid = ClassOfDataQuery(&message);
        if (cid == CFG_CLASS_DBG_QUERY_DB || cid == CFG_CMF_INFO_CLASS)
            return AskApplication(message, cid);
        Records &found = records[query] = {MIM_LIB_SearchClassInfoByCid(cid), {}};
        if (!found.info) {
            records.erase(query);
            return void(Answer(message, CFG_ERR_CLASS_INVALID).Send());
        }
        ForEachRow(QueriedBy(message), *found.info, [&](model::Row row) {
            const model::NewRow hidden = model::WithoutSecrets(row);
            const model::Row shown = hidden.View();
            const auto hasValue = [&](uint16_t fid, Bytes value) {
                const MIM_FIELD_INFO *field = model::FieldOf(shown.Class(), fid);
                return field && value.size() <= field->usLen &&
                       std::equal(value.begin(), value.end(), shown.Value(*field).begin());
            };
            if (AllConditions(message, hasValue))
                found.values.insert(found.values.end(), shown.Values().begin(), shown.Values().end());
        });
    }
    TellRecords(message, records[query]);
    if (records[query].values.empty())
        records.erase(query);
}

void Ecm::TellRecords(const DMS_MSG &message, Records &found)
{
    constexpr uint16_t RECORDS = 8;
    constexpr size_t MOST = 32000;
    struct __attribute__((packed)) Head {
        uint32_t cid;
        uint8_t spare[6], fields, spare2;
        uint16_t length, count;
    };
    struct Field {
        uint32_t fid;
        uint16_t type, length;
    };
    static_assert(sizeof(Head) == 16 && offsetof(Head, fields) == 10 && sizeof(Field) == 8);
    if (found.values.empty())
        return void(Answer(message, CFG_OK).Send());
    const MIM_CLASS_INFO &info = *found.info;
    size_t count = std::min(found.values.size() / info.uiRecLen, std::max<size_t>(1, MOST / info.uiRecLen));
    std::vector<uint8_t> value;
    auto add = [&](Bytes bytes) { value.insert(value.end(), bytes.begin(), bytes.end()); };
    add(BytesOf(Head{info.uiCid,
                     {},
                     static_cast<uint8_t>(info.usFieldNum),
                     0,
                     static_cast<uint16_t>(info.uiRecLen),
                     static_cast<uint16_t>(count)}));
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
        add(BytesOf(Field{field.usFid, model::MessageType(field), field.usLen}));
    add(Bytes(found.values).first(count * info.uiRecLen));
    found.values.erase(found.values.begin(), found.values.begin() + static_cast<ptrdiff_t>(count * info.uiRecLen));
    Writer answer(Id(), message, found.values.empty() ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP);
    answer.Result(CFG_OK).Add(RECORDS, value).Send();
}

} // namespace board

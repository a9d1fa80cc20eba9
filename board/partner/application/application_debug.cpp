// What an application tells a tool of itself: the objects that it holds, or a text with their numbers.
#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "board/partner/partners.h"
#include "debug/query/database_query.h"
#include "debug/query/tool_answer.h"
#include "platform/log/debug_answer.h"
#include "platform/model/model.h"
#include "query/condition.h"

namespace board
{
namespace
{

constexpr size_t MOST = 32000; // bytes of records in one answer

// The question comes by way of the ECM, but it is the component that waits for the answer.
void Send(const DMS_MSG &query, bool isLast, const PLT_REC_AREA &area, std::span<const PLT_REC_FIELD> fields = {})
{
    DMS_MSG *answer = nullptr;
    // The type tells the asker whether more follows: every part but the last goes as an
    // intermediate response, and the last one ends the question.
    if (CMF_CreateMsg(&query, isLast ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP, &answer))
        return;
    // If the records cannot be added, the answer carries the error code in their place, so that
    // the question does not stay open.
    if (uint32_t result = PLT_AddRecArea(answer, &area, fields.data(), static_cast<uint8_t>(fields.size())))
        CMF_AddQueryRec(answer, result);
    CMF_SndMsg(PLT_CFG_PID, answer);
}

void SendText(const DMS_MSG &query, const HeldObjects &held)
{
    std::map<uint32_t, size_t> counts;
    for (const HeldObjects::Object &object : held.All())
        ++counts[object.cid];
    std::string text = "objects held:\r\n";
    for (const auto &[cid, count] : counts)
        if (const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid))
            text += std::string(info->acName) + " " + std::to_string(count) + "\r\n";
    // The size includes the closing zero: with nothing held, the 15 characters of the heading make
    // 16. The whole text is one record with one field, so record and field have the same length.
    const auto size = static_cast<uint16_t>(text.size() + 1);
    const PLT_REC_FIELD field[] = {{1, PLT_TYPE_TEXT, size}};
    Send(query, true,
         {PLT_QUERY_COMPLETE, CFG_CMF_INFO_CLASS, size, 1, reinterpret_cast<const uint8_t *>(text.c_str())}, field);
}

// Secrets are zeros.
void SendRecords(const DMS_MSG &query, const HeldObjects &held, const std::string &table)
{
    uint32_t cid = 0;
    MIM_LIB_GetClassIdbyClassName(table.c_str(), &cid, nullptr);
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
    if (!info)
        return Send(query, true, {.uiStatus = PLT_DB_NO_TABLE});
    const std::span ofClass(info->pstField, info->usFieldNum);
    std::vector<uint8_t> records;
    for (const HeldObjects::Object &object : held.All()) {
        // The records are later cut apart by the length of the class alone. One of another length
        // would shift all those behind it.
        if (object.cid != cid || object.values.size() != info->uiRecLen)
            continue;
        // Points at the copy just added, so the zeros below leave the held object as it is. The
        // next insertion may move the buffer, so it is good for this pass only.
        const auto record = records.insert(records.end(), object.values.begin(), object.values.end());
        for (const MIM_FIELD_INFO &field : ofClass)
            if (field.ucFlags & PLT_FIELD_SECRET)
                std::fill_n(record + field.uiOffset, field.usLen, 0);
    }
    // Needed as a case of its own: the sending loop below does nothing without records, and the
    // tool would get no answer.
    if (records.empty())
        return Send(query, true, {.uiStatus = PLT_ERR_NOT_FOUND});
    std::vector<PLT_REC_FIELD> fields;
    for (const MIM_FIELD_INFO &field : ofClass)
        fields.push_back({static_cast<uint8_t>(field.usFid), field.ucType, field.usLen});
    const auto length = static_cast<uint16_t>(info->uiRecLen);
    for (Bytes rest = records; !rest.empty();) {
        // As many whole records as fit into MOST, but at least one even if it is larger. With 1000
        // records of 100 bytes the answers carry 320, 320, 320 and 40; the rest is then empty,
        // which marks the last.
        const auto count = static_cast<uint16_t>(std::clamp<size_t>(MOST / length, 1, rest.size() / length));
        const PLT_REC_AREA area{PLT_QUERY_COMPLETE, cid, length, count, rest.data()};
        rest = rest.subspan(size_t{count} * length);
        Send(query, rest.empty(), area, fields);
    }
}

} // namespace

void Application::AnswerTool(const DMS_MSG &query)
{
    std::vector<QueryCondition> conditions;
    if (uint32_t result = ReadConditions(&query, conditions))
        return Send(query, true, {.uiStatus = result});
    const auto find = [&](uint8_t field) { return std::ranges::find(conditions, field, &QueryCondition::ucField); };
    // The type condition goes first: a query that has both gets the text and no records. Each
    // branch answers, the one for neither condition with an error.
    if (find(CFG_DBG_COND_TYPE) != conditions.end())
        SendText(query, held);
    else if (const auto table = find(CFG_DBG_COND_TABLE); table != conditions.end())
        SendRecords(query, held, table->Text());
    else
        Send(query, true, {.uiStatus = CFG_ERR_INVLID_QUERY_COND});
}

} // namespace board

#include "platform/message/query.h"

#include "platform/message/block.h"
#include "platform/message/view.h"
#include "platform/messaging/message_block.h"
#include "platform/result.h"

using namespace message;

namespace
{

// The head of a query atom; the conditions follow. Laid out like an atom, with the number of
// conditions in place of the number of fields.
constexpr uint32_t QueryHead = sizeof(CMF_ATOM);

struct __attribute__((packed)) ConditionHead {
    uint16_t type, length; // of the field description, the value and the zeros behind it
    CMF_FLD_DESC field;
};
static_assert(sizeof(ConditionHead) == 8);

constexpr uint16_t RecordArea = 8;
struct __attribute__((packed)) RecordHead {
    uint16_t type, length;
    uint32_t status;
    uint16_t recordLength;
    uint8_t reserved[4];
    uint16_t recordNum;
    uint32_t classId;
    uint16_t reserved2, descriptionNum; // descriptions of 4 bytes each, then the records
};
static_assert(sizeof(RecordHead) == 24);

struct Condition {
    uint32_t result;
    ConditionHead head;
    const uint8_t *value;
};

Condition FindCondition(const void *area, uint32_t index)
{
    if (!area)
        return {PLT_ERR_NULL, {}, nullptr};
    const auto *atom = static_cast<const CMF_ATOM *>(area);
    const auto *bytes = static_cast<const uint8_t *>(area);
    uint32_t end = 4u + atom->usLen;
    if (end < QueryHead)
        return {PLT_ERR_DAMAGED, {}, nullptr};
    if (index >= atom->ucFieldNum)
        return {PLT_ERR_ARGUMENT, {}, nullptr};
    for (uint32_t place = QueryHead;; index--) {
        if (place + sizeof(ConditionHead) > end)
            return {PLT_ERR_DAMAGED, {}, nullptr};
        auto head = Load<ConditionHead>(bytes + place);
        if (place + 4 + head.length > end || sizeof(CMF_FLD_DESC) + head.field.usFieldLen > head.length)
            return {PLT_ERR_DAMAGED, {}, nullptr};
        if (index == 0)
            return {PLT_OK, head, bytes + place + sizeof head};
        place += 4 + head.length;
    }
}

// Records of an area that lie within it; the area itself lies within the message.
PLT_REC_AREA Describe(const View &view, uint32_t place)
{
    BlockHead block = view.HeadAt(place);
    if (block.length + 4u < sizeof(RecordHead))
        return {};
    auto head = Load<RecordHead>(view.Byte(place));
    uint32_t first = sizeof head + 4u * head.descriptionNum, end = 4u + block.length;
    uint32_t room = end > first && head.recordLength ? (end - first) / head.recordLength : 0;
    return {head.status, head.classId, head.recordLength,
            static_cast<uint16_t>(std::min<uint32_t>(head.recordNum, room)), view.Byte(place + first)};
}

uint32_t OpenArea(DMS_MSG *msg, uint32_t status, uint32_t recordLength, uint32_t classId, const void *record)
{
    Room room = Append(msg, sizeof(RecordHead) + recordLength, 1);
    if (!room.place)
        return room.result;
    Store(room.place, RecordHead{.type = RecordArea,
                                 .length = static_cast<uint16_t>(sizeof(RecordHead) - 4 + recordLength),
                                 .status = status,
                                 .recordLength = static_cast<uint16_t>(recordLength),
                                 .recordNum = static_cast<uint16_t>(record ? 1 : 0),
                                 .classId = classId});
    if (record)
        memcpy(room.place + sizeof(RecordHead), record, recordLength);
    return PLT_OK;
}

// Adds a record to the last area, whose records have this length already, or which is empty.
uint32_t ExtendArea(DMS_MSG *msg, uint8_t *area, RecordHead head, uint32_t length, uint32_t classId, const void *record)
{
    Room room = Append(msg, length, 0);
    if (!room.place)
        return room.result;
    memcpy(room.place, record, length);
    head.length = static_cast<uint16_t>(head.length + length);
    head.recordLength = static_cast<uint16_t>(length);
    head.classId = classId;
    head.recordNum++;
    Store(area, head);
    return PLT_OK;
}

} // namespace

uint32_t CMF_GetTblFldCond(const void *pvArea, uint32_t uiIndex, CMF_FLD_DESC *pstField, const uint8_t **ppucValue)
{
    if (!pstField || !ppucValue)
        return PLT_ERR_NULL;
    Condition condition = FindCondition(pvArea, uiIndex);
    if (condition.result)
        return condition.result;
    *pstField = condition.head.field;
    *ppucValue = condition.value;
    return PLT_OK;
}

uint32_t CMF_GetCondNum(const CMF_ATOM *pstAtom, uint8_t *pucNum)
{
    if (!pstAtom || !pucNum)
        return PLT_ERR_NULL;
    if (4u + pstAtom->usLen < QueryHead)
        return PLT_ERR_DAMAGED;
    *pucNum = pstAtom->ucFieldNum;
    return PLT_OK;
}

uint32_t CMF_GetCondNumEx(const CMF_ATOM *pstAtom)
{
    uint8_t num = 0;
    CMF_GetCondNum(pstAtom, &num);
    return num;
}

uint32_t CMF_GetCondType(const CMF_ATOM *pstAtom, uint32_t uiIndex, uint16_t *pusType)
{
    if (!pusType)
        return PLT_ERR_NULL;
    Condition condition = FindCondition(pstAtom, uiIndex);
    if (condition.result == PLT_OK)
        *pusType = condition.head.type;
    return condition.result;
}

uint32_t PLT_AddQuery(DMS_MSG *pstMsg, uint16_t usKind, uint32_t uiClassId)
{
    Room room = Append(pstMsg, QueryHead, 1);
    if (!room.place)
        return room.result;
    Store(room.place, CMF_ATOM{.usOpCode = usKind, .usLen = QueryHead - 4, .uiClassId = uiClassId});
    return PLT_OK;
}

uint32_t PLT_AddCond(DMS_MSG *pstMsg, uint8_t ucField, uint8_t ucCompare, uint16_t usLen, const void *pvValue)
{
    if (!pstMsg || (usLen && !pvValue))
        return PLT_ERR_NULL;
    View view = View::ForWriting(pstMsg);
    uint32_t last = LastBlock(view), length = (sizeof(CMF_FLD_DESC) + usLen + 3u) / 4 * 4;
    if (!last || 4u + view.HeadAt(last).length < QueryHead)
        return PLT_ERR_ARGUMENT;
    auto atom = Load<CMF_ATOM>(view.Byte(last));
    if (atom.ucFieldNum == UINT8_MAX || atom.usLen + 4 + length > UINT16_MAX)
        return PLT_ERR_NO_ROOM;
    Room room = Append(pstMsg, 4 + length, 0);
    if (!room.place)
        return room.result;
    Store(room.place, ConditionHead{0, static_cast<uint16_t>(length), {ucField, ucCompare, usLen}});
    if (usLen)
        memcpy(room.place + sizeof(ConditionHead), pvValue, usLen);
    atom.usLen = static_cast<uint16_t>(atom.usLen + 4 + length);
    atom.ucFieldNum++;
    Store(view.Byte(last), atom);
    return PLT_OK;
}

uint32_t CMF_AddOptionData(DMS_MSG *pstMsg, const void *pvData, uint16_t usLen)
{
    if (!pstMsg || (usLen && !pvData))
        return PLT_ERR_NULL;
    View view = View::ForWriting(pstMsg);
    const Layout &at = view.At();
    if (at.optionLength == 0)
        return PLT_ERR_ARGUMENT;
    uint16_t before = view.OptionLength();
    uint32_t data = view.Get<uint16_t>(at.dataLength);
    if (at.head + data - before + usLen > PLT_MSG_MAX)
        return PLT_ERR_NO_ROOM;
    // The old ones go first, so that the new ones begin where the blocks end.
    view.Set(at.dataLength, static_cast<uint16_t>(data - before));
    view.Set(at.optionLength, uint16_t{0});
    Room room = Append(pstMsg, usLen, 0);
    if (!room.place) {
        view.Set(at.dataLength, static_cast<uint16_t>(data));
        view.Set(at.optionLength, before);
        return room.result;
    }
    if (usLen)
        memcpy(room.place, pvData, usLen);
    view.Set(at.optionLength, usLen);
    return PLT_OK;
}

uint16_t CMF_GetOptionSize(const DMS_MSG *pstMsg)
{
    View view(pstMsg);
    uint32_t end = view.At().head + view.Get<uint16_t>(view.At().dataLength);
    return end <= view.Length() ? view.OptionLength() : 0;
}

uint32_t CMF_GetOptionData(const DMS_MSG *pstMsg, void **ppvData)
{
    if (!pstMsg || !ppvData)
        return PLT_ERR_NULL;
    uint16_t size = CMF_GetOptionSize(pstMsg);
    View view(pstMsg);
    *ppvData = size ? view.Byte(view.EndOfBlocks()) : nullptr;
    return PLT_OK;
}

uint32_t CMF_AddQueryRec(DMS_MSG *pstRsp, uint32_t uiStatus)
{
    return OpenArea(pstRsp, uiStatus, 0, 0, nullptr);
}

uint32_t CMF_AddRec(DMS_MSG *pstRsp, const void *pvRec, uint32_t uiLen, uint32_t uiClassId)
{
    if (!pstRsp || !pvRec)
        return PLT_ERR_NULL;
    if (uiLen == 0)
        return PLT_ERR_ARGUMENT;
    if (uiLen > PLT_MSG_MAX)
        return PLT_ERR_NO_ROOM;
    View view = View::ForWriting(pstRsp);
    uint32_t last = LastBlock(view), status = PLT_QUERY_COMPLETE, result;
    RecordHead head{};
    if (last && view.HeadAt(last).type == RecordArea && view.HeadAt(last).length + 4u >= sizeof head) {
        head = Load<RecordHead>(view.Byte(last));
        status = head.status;
    }
    bool fits = head.recordNum == 0 || (head.recordLength == uiLen && head.classId == uiClassId);
    if (head.type == RecordArea && fits && head.recordNum < UINT16_MAX)
        result = ExtendArea(pstRsp, view.Byte(last), head, uiLen, uiClassId, pvRec);
    else
        result = OpenArea(pstRsp, status, uiLen, uiClassId, pvRec);
    if (result)
        return result;
    View after(pstRsp);
    return after.At().head + after.Get<uint16_t>(after.At().dataLength) + uiLen > PLT_MSG_MAX ? 1 : 0;
}

uint32_t PLT_GetRecArea(const DMS_MSG *pstRsp, void **ppvArea, PLT_REC_AREA *pstArea)
{
    if (!pstRsp || !ppvArea || !pstArea)
        return PLT_ERR_NULL;
    auto *area = static_cast<CMF_ATOM *>(*ppvArea);
    uint32_t result;
    do
        result = CMF_GetNextBlock(pstRsp, &area);
    while (result == PLT_OK && area->usOpCode != RecordArea);
    if (result)
        return result;
    View view(pstRsp);
    *pstArea = Describe(view, static_cast<uint32_t>(reinterpret_cast<uint8_t *>(area) - view.Byte(0)));
    *ppvArea = area;
    return PLT_OK;
}

uint32_t PLT_AddRecArea(DMS_MSG *pstRsp, const PLT_REC_AREA *pstArea, const PLT_REC_FIELD *pstFields, uint8_t ucNum)
{
    if (!pstRsp || !pstArea || (ucNum && !pstFields))
        return PLT_ERR_NULL;
    const uint32_t fields = ucNum * sizeof(PLT_REC_FIELD), records = uint32_t{pstArea->usRecLen} * pstArea->usRecNum;
    if (records > PLT_MSG_MAX)
        return PLT_ERR_NO_ROOM;
    const uint32_t size = sizeof(RecordHead) + fields + records;
    const Room room = Append(pstRsp, size, 1);
    if (!room.place)
        return room.result;
    const RecordHead head{.type = RecordArea,
                          .length = static_cast<uint16_t>(size - sizeof(CFG_CFGI_BLOCK)),
                          .status = pstArea->uiStatus,
                          .recordLength = pstArea->usRecLen,
                          .recordNum = pstArea->usRecNum,
                          .classId = pstArea->uiClassId,
                          .descriptionNum = ucNum};
    memcpy(room.place, &head, sizeof head);
    std::copy_n(reinterpret_cast<const uint8_t *>(pstFields), fields, room.place + sizeof head);
    std::copy_n(pstArea->pucRecs, records, room.place + sizeof head + fields);
    return PLT_OK;
}

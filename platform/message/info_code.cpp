// Information codes in answers: adding and reading them.
#include "platform/message/info_code.h"

#include <iterator>

#include "platform/message/view.h"
#include "platform/result.h"

using namespace message;

namespace
{

constexpr uint16_t PlainResult = 13, QueryType = 3, RecordArea = 8;

// The first four bytes double as the block's {type, length}, so opCode is the block's type and
// length counts what follows those four bytes: 8 for an area without items.
struct __attribute__((packed)) ResultHead {
    uint16_t opCode, length;
    uint32_t result;
    uint16_t atomSeq;
    uint8_t itemNum, reserved;
};
static_assert(sizeof(ResultHead) == 12);

struct __attribute__((packed)) ParameterHead {
    uint16_t type, length;
};

// Tells whether a block can be read as a ResultHead. The block's own four bytes count too, so the
// least length that passes is 8. On the configuration interface type 45 alone qualifies; elsewhere
// any type does, except the record area of a query answer.
bool IsResultArea(const View &view, BlockHead head)
{
    if (4u + head.length < sizeof(ResultHead))
        return false;
    return view.IsCfgi() ? head.type == 45 : !(view.Type() == QueryType && head.type == RecordArea);
}

// A middle answer without blocks: the items stand alone where the data begin.
bool HasItemsAlone(const View &view)
{
    return !view.IsCfgi() && view.PhaseOf() == MiddleAnswer && view.BlockNum() == 0;
}

// Calls visit(place) for each item between two places, while they are whole and visit says so.
template <class Visit> bool EachItem(const View &view, uint32_t place, uint32_t end, uint32_t most, Visit visit)
{
    // The room for an item's head is checked before its parameter length is read, and the whole
    // item before it is visited. The result is false only when visit asked to stop, so that the
    // caller can leave its own loop too; an item that is cut off merely ends this range.
    for (; most > 0 && place + sizeof(CFGI_INFOCODE_ITEM) <= end; most--) {
        uint32_t next = place + sizeof(CFGI_INFOCODE_ITEM) + Load<CFGI_INFOCODE_ITEM>(view.Byte(place)).usParaLen;
        if (next > end)
            break;
        if (!visit(place))
            return false;
        place = next;
    }
    return true;
}

template <class Visit> void EachItem(const View &view, Visit visit)
{
    // Items that stand alone have no area head and so no count; the end of the blocks is what
    // limits them.
    if (HasItemsAlone(view)) {
        EachItem(view, view.At().head, view.EndOfBlocks(), UINT32_MAX, visit);
        return;
    }
    for (Walk walk(view); walk; ++walk) {
        if (!IsResultArea(view, walk.Head()))
            continue;
        auto head = Load<ResultHead>(view.Byte(walk.Place()));
        // For an area at 100 with length 32 the items lie from 112 to 136, which is room for two
        // without parameters. The count in the head limits the walk as well.
        uint32_t first = walk.Place() + sizeof head, end = walk.Place() + 4 + head.length;
        if (!EachItem(view, first, end, head.itemNum, visit))
            return;
    }
}

// The result area that the next item belongs to; 0: there is none.
uint32_t LastArea(const View &view)
{
    // New bytes go to the end of the message, so only the last block can grow. A result area with
    // another block behind it does not qualify.
    uint32_t last = LastBlock(view);
    return last && IsResultArea(view, view.HeadAt(last)) ? last : 0;
}

// Adds bytes at the end of the message and lets the area's head account for them. Both limits are
// checked before Append, so that a refusal here leaves the message as it was.
uint32_t AddBytes(DMS_MSG *msg, uint32_t area, uint32_t bytes, uint8_t items, Room &room)
{
    View view = View::ForWriting(msg);
    ResultHead head{};
    if (area) {
        head = Load<ResultHead>(view.Byte(area));
        if (head.itemNum + items > UINT8_MAX)
            return PLT_ERR_TOO_MANY_CODES;
        if (head.length + bytes > UINT16_MAX)
            return PLT_ERR_NO_ROOM;
    }
    room = Append(msg, bytes, 0);
    // One return for two cases: Append failed, or the bytes belong to no area and there is no head
    // to bring up to date.
    if (!room.place || !area)
        return room.result;
    head.length = static_cast<uint16_t>(head.length + bytes);
    head.itemNum = static_cast<uint8_t>(head.itemNum + items);
    Store(view.Byte(area), head);
    return PLT_OK;
}

} // namespace

uint32_t CMF_AddOpInfoArea(DMS_MSG *pstRsp, uint16_t usOpCode, uint32_t uiRetCode, uint16_t usAtomSeq)
{
    Room room = Append(pstRsp, sizeof(ResultHead), 1);
    if (!room.place)
        return room.result;
    Store(room.place, ResultHead{usOpCode, sizeof(ResultHead) - 4, uiRetCode, usAtomSeq, 0, 0});
    return PLT_OK;
}

uint32_t CMF_SetRetCode(DMS_MSG *pstRsp, uint16_t usIndex, uint32_t uiRetCode)
{
    if (!pstRsp)
        return PLT_ERR_NULL;
    View view = View::ForWriting(pstRsp);
    if (view.BlockNum() == 0 && usIndex == 0)
        return CMF_AddOpInfoArea(pstRsp, PlainResult, uiRetCode, 0);
    uint32_t block = view.BlockAt(usIndex);
    // An index within the block count that is not found means that the blocks break off early; one
    // beyond the count is the caller's mistake.
    if (!block)
        return usIndex < view.BlockNum() ? PLT_ERR_DAMAGED : PLT_ERR_ARGUMENT;
    // The code fills the four bytes behind {type, length}, where ResultHead has its result, so a
    // shorter value has no place for it.
    if (view.HeadAt(block).length < sizeof uiRetCode)
        return PLT_ERR_DAMAGED;
    Store(view.Byte(block + 4), uiRetCode);
    return PLT_OK;
}

uint32_t CMF_AddInfoItem(DMS_MSG *pstRsp, uint32_t uiInfoCode)
{
    return CMF_AddInfoItemEx(pstRsp, uiInfoCode, 0);
}

uint32_t CMF_AddInfoItemEx(DMS_MSG *pstRsp, uint32_t uiInfoCode, uint8_t ucKind)
{
    if (!pstRsp)
        return PLT_ERR_NULL;
    View view = View::ForWriting(pstRsp);
    uint32_t area = LastArea(view);
    if (!area && !HasItemsAlone(view)) {
        if (uint32_t result = CMF_AddOpInfoArea(pstRsp, PlainResult, 0, 0))
            return result;
        // The area just added is now the last block; a new view of the grown message finds it.
        area = LastArea(View::ForWriting(pstRsp));
    }
    Room room{};
    if (uint32_t result = AddBytes(pstRsp, area, sizeof(CFGI_INFOCODE_ITEM), 1, room))
        return result;
    Store(room.place, CFGI_INFOCODE_ITEM{.uiInfoCode = uiInfoCode, .ucKind = ucKind});
    return PLT_OK;
}

uint32_t CMF_AddInfoFieldEx(DMS_MSG *pstRsp, uint16_t usType, uint16_t usLen, const void *pvValue)
{
    if (!pstRsp || (usLen && !pvValue))
        return PLT_ERR_NULL;
    View view = View::ForWriting(pstRsp);
    uint32_t place = 0;
    // The visit does not stop early, so place ends up at the last item; 0 means that there was
    // none.
    EachItem(view, [&](uint32_t found) { return place = found, true; });
    if (!place)
        return PLT_ERR_ARGUMENT;
    auto item = Load<CFGI_INFOCODE_ITEM>(view.Byte(place));
    uint32_t area = LastArea(view), bytes = sizeof(ParameterHead) + usLen;
    // The parameter lands at the end of the message, so the last item must belong to the last
    // area. If that area is still empty, the item lies in an earlier one (place < area) and would
    // be credited with bytes that do not follow it.
    if ((!area && !HasItemsAlone(view)) || item.ucParaNum == UINT8_MAX || (area && place < area))
        return PLT_ERR_ARGUMENT;
    if (item.usParaLen + bytes > UINT16_MAX)
        return PLT_ERR_NO_ROOM;
    Room room{};
    if (uint32_t result = AddBytes(pstRsp, area, bytes, 0, room))
        return result;
    Store(room.place, ParameterHead{usType, usLen});
    if (usLen)
        memcpy(room.place + sizeof(ParameterHead), pvValue, usLen);
    // Area and item grow by the same bytes: a u32 value adds 4 + 4 = 8 to the area's length in
    // AddBytes and 8 to usParaLen here.
    item.usParaLen = static_cast<uint16_t>(item.usParaLen + bytes);
    item.ucParaNum++;
    Store(view.Byte(place), item);
    return PLT_OK;
}

uint32_t CMF_GetInfoCodeNum(const DMS_MSG *pstRsp)
{
    uint32_t num = 0;
    View view(pstRsp);
    EachItem(view, [&](uint32_t) { return ++num, true; });
    return num;
}

const CFGI_INFOCODE_ITEM *CMF_GetInfoCodeHandle(const DMS_MSG *pstRsp, uint32_t uiIndex)
{
    const uint8_t *item = nullptr;
    View view(pstRsp);
    EachItem(view, [&](uint32_t place) {
        // Counts down to the wanted item: for index 2 two items are passed, and the third ends the
        // walk.
        if (uiIndex-- > 0)
            return true;
        item = view.Byte(place);
        return false;
    });
    return reinterpret_cast<const CFGI_INFOCODE_ITEM *>(item);
}

uint32_t CMF_GetInfoCodeID(const CFGI_INFOCODE_ITEM *pstItem)
{
    return pstItem ? pstItem->uiInfoCode : 0;
}

uint8_t CMF_GetInfoCodeFieldNum(const CFGI_INFOCODE_ITEM *pstItem)
{
    return pstItem ? pstItem->ucParaNum : 0;
}

// Parameters differ in length, so the wanted one is reached by stepping from head to head. The
// usParaLen bytes behind the item must be readable, as they are for items from
// CMF_GetInfoCodeHandle. The outputs are written only on success.
uint32_t CMF_GetInfoCodeField(const CFGI_INFOCODE_ITEM *pstItem, uint32_t uiIndex, uint16_t *pusType, uint16_t *pusLen,
                              const void **ppvValue)
{
    if (!pstItem || !pusType || !pusLen || !ppvValue)
        return PLT_ERR_NULL;
    if (uiIndex >= pstItem->ucParaNum)
        return PLT_ERR_ARGUMENT;
    const auto *parameters = reinterpret_cast<const uint8_t *>(pstItem + 1);
    for (uint32_t place = 0; place + sizeof(ParameterHead) <= pstItem->usParaLen; uiIndex--) {
        auto head = Load<ParameterHead>(parameters + place);
        uint32_t next = place + sizeof head + head.length;
        if (next > pstItem->usParaLen)
            break;
        if (uiIndex == 0) {
            *pusType = head.type;
            *pusLen = head.length;
            *ppvValue = parameters + place + sizeof head;
            return PLT_OK;
        }
        place = next;
    }
    // Reached when ucParaNum promises more parameters than usParaLen has room for.
    return PLT_ERR_DAMAGED;
}

bool CMF_IsBusyInfoCode(uint32_t uiInfoCode)
{
    constexpr uint32_t busy[] = {61, 6003, 12942, 12943, 12954, 12955, 12956, 12961, 12962, 13458};
    return std::find(std::begin(busy), std::end(busy), uiInfoCode) != std::end(busy);
}

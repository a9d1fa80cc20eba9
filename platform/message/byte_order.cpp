#include "platform/message/byte_order.h"

#include <atomic>
#include <initializer_list>

#include "platform/message/block.h"
#include "platform/message/info_code.h"
#include "platform/message/query.h"
#include "platform/message/view.h"
#include "platform/messaging/message_head.h"
#include "platform/model/model.h"
#include "platform/result.h"

using namespace message;

namespace
{

std::atomic<bool> wireBigEndian{false};
std::atomic<uint32_t> foreignBoards{0}; // one bit for each

constexpr uint8_t SubPacketTrace = 0x28, OwnOrder = 0x04;

uint32_t BoardOf(uint32_t cid)
{
    return cid >> 8 & 0xFF;
}
bool IsForeign(uint32_t board)
{
    return board < 32 && foreignBoards >> board & 1;
}

// Swaps fields of a message one by one. Before a field is swapped, `in` tells how its value
// reads in host order: on the way in only afterwards, on the way out only before.
class Swapper
{
public:
    Swapper(const View &view, uint32_t end, bool incoming) : view(view), end(end), incoming(incoming) {}

    // Swaps a field and answers its value in host order; 0 when it lies beyond the end.
    template <class T> T Swap(uint32_t place)
    {
        if (place + sizeof(T) > end)
            return 0;
        T before = Load<T>(view.Byte(place));
        T after = sizeof(T) == 2 ? __builtin_bswap16(static_cast<uint16_t>(before))
                                 : __builtin_bswap32(static_cast<uint32_t>(before));
        Store(view.Byte(place), after);
        return incoming ? after : before;
    }
    uint16_t Swap16(uint32_t place) { return Swap<uint16_t>(place); }
    uint32_t Swap32(uint32_t place) { return Swap<uint32_t>(place); }
    uint32_t End() const { return end; }
    uint8_t Byte(uint32_t place) const { return place < end ? *view.Byte(place) : 0; }
    // Goes on within a block only.
    Swapper Within(uint32_t to) const { return {view, std::min(to, end), incoming}; }

private:
    const View &view;
    uint32_t end;
    bool incoming;
};

void SwapItems(Swapper swap, uint32_t place, uint32_t num)
{
    for (; num > 0 && place + sizeof(CFGI_INFOCODE_ITEM) <= swap.End(); num--) {
        swap.Swap32(place);
        uint32_t next = place + sizeof(CFGI_INFOCODE_ITEM) + swap.Swap16(place + 4);
        swap.Swap32(place + 8);
        for (place += sizeof(CFGI_INFOCODE_ITEM); place + 4 <= std::min(next, swap.End());) {
            uint16_t type = swap.Swap16(place), length = swap.Swap16(place + 2);
            if (type == 6 && length == 4)
                swap.Swap32(place + 4);
            else if (type == 4 && length == 2)
                swap.Swap16(place + 4);
            place += 4 + length;
        }
        place = next;
    }
}

void SwapConditions(Swapper swap, uint32_t atom)
{
    uint32_t num = swap.Byte(atom + 10), place = atom + sizeof(CMF_ATOM);
    for (; num > 0 && place + 8 <= swap.End(); num--) {
        swap.Swap16(place);
        uint32_t next = place + 4 + swap.Swap16(place + 2);
        uint16_t length = swap.Swap16(place + 6);
        // Numbers are as long as numbers are; texts have their zero and seldom this length.
        if (length == 4)
            swap.Swap32(place + 8);
        else if (length == 2)
            swap.Swap16(place + 8);
        place = next;
    }
}

// The blocks of an answer: result areas with their items, or areas of records, whose fields the
// descriptions tell.
void SwapRecordArea(Swapper swap, uint32_t area)
{
    swap.Swap32(area + 4);
    uint32_t recordLength = swap.Swap16(area + 8), num = swap.Swap16(area + 14);
    swap.Swap32(area + 16);
    uint32_t fields = swap.Swap16(area + 22), description = area + 24, record = description + 4 * fields;
    for (uint32_t i = 0; i < fields && description + 4 * i < swap.End(); i++)
        swap.Swap16(description + 4 * i + 2);
    for (; num > 0 && recordLength > 0 && record + recordLength <= swap.End(); num--, record += recordLength) {
        uint32_t place = record;
        for (uint32_t i = 0; i < fields && place < record + recordLength; i++) {
            uint8_t type = swap.Byte(description + 4 * i + 1);
            uint16_t length = type == 6 ? 4 : type == 4 ? 2 : 0;
            if (length == 4)
                swap.Swap32(place);
            else if (length == 2)
                swap.Swap16(place);
            else
                break; // texts have a length of their own; no record mixes them with numbers behind
            place += length;
        }
    }
}

void SwapBlock(Swapper swap, uint32_t block, uint16_t type, uint8_t messageType, bool answer)
{
    constexpr uint8_t query = 3;
    constexpr uint16_t recordArea = 8;
    if (messageType == query && !answer) {
        swap.Swap32(block + 4);
        swap.Swap16(block + 8);
        SwapConditions(swap, block);
    } else if (messageType == query && type == recordArea) {
        SwapRecordArea(swap, block);
    } else if (answer) {
        swap.Swap32(block + 4);
        swap.Swap16(block + 8);
        SwapItems(swap, block + 12, swap.Byte(block + 10));
    }
}

// The data behind the head, whose fields read in host order at this moment.
uint32_t SwapData(DMS_MSG *msg, bool incoming)
{
    View view(msg);
    uint8_t type = view.Type(), phase = view.PhaseOf();
    bool answer = phase == Answer || phase == MiddleAnswer;
    Swapper swap(view, view.EndOfBlocks(), incoming);
    uint32_t place = view.At().head;
    if (!answer && (type == 0 || type == 1 || type == 2 || type == 19))
        return PLT_OK; // atoms: the model knows their records
    if (!answer && (type == 11 || type == 15 || type == 16)) {
        for (; place + 4 <= swap.End(); place += 4)
            swap.Swap32(place);
        return PLT_OK;
    }
    if (phase == MiddleAnswer && view.BlockNum() == 0) {
        SwapItems(swap, place, UINT32_MAX);
        return PLT_OK;
    }
    for (uint32_t i = 0; i < view.BlockNum(); i++) {
        if (place + 4 > swap.End())
            return PLT_ERR_DAMAGED;
        uint16_t blockType = swap.Swap16(place);
        uint32_t next = place + 4 + swap.Swap16(place + 2);
        if (next > swap.End())
            return PLT_ERR_DAMAGED;
        SwapBlock(swap.Within(next), place, blockType, type, answer);
        place = next;
    }
    return PLT_OK;
}

// A query's conditions are read from a fixed place, without a walk.
bool HasItsQuery(const DMS_MSG *msg)
{
    View view(msg);
    return view.Type() != 3 || view.PhaseOf() != Request || (view.BlockNum() && view.FirstBlock());
}

bool IsApp(uint8_t intf, uint8_t subIntf)
{
    return intf == messaging::IntfApp && subIntf == 0;
}

uint32_t ConvertHead(DMS_MSG *msg)
{
    if (!msg)
        return PLT_ERR_NULL;
    View view(msg);
    if (view.Length() < Cfgi.head)
        return PLT_ERR_DAMAGED;
    Swapper swap(view, Cfgi.head, true);
    for (uint32_t place : {8, 12, 24, 32})
        swap.Swap32(place);
    for (uint32_t place : {16, 20, 22, 28, 36, 38})
        swap.Swap16(place);
    return PLT_OK;
}

} // namespace

bool CMF_IsCfgiNeedTranslate(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t)
{
    return wireBigEndian && ucIntf == messaging::IntfApp && ucSubIntf == 6;
}

uint32_t CMF_CFGI_ConvertMsgHTON(DMS_MSG *pstMsg)
{
    return ConvertHead(pstMsg);
}

uint32_t CMF_CFGI_ConvertMsgNTOH(DMS_MSG *pstMsg)
{
    return ConvertHead(pstMsg);
}

uint32_t CMF_MsgByteOrderRedemption(DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    messaging::MsgRoute route = messaging::RouteOf(pstMsg);
    bool notice = route.intf == messaging::IntfPlatform && route.subIntf == SubPacketTrace;
    uint32_t own = __builtin_bswap16(pstMsg->usLenBe), shortest = notice ? 8 : App.head;
    if (route.length < shortest || own < shortest || own > route.length)
        return PLT_ERR_DAMAGED;
    if (!IsForeign(BoardOf(route.sender)))
        pstMsg->ucFlag |= OwnOrder;
    bool readable = notice || !(pstMsg->ucFlag & OwnOrder) || HasItsQuery(pstMsg);
    return readable ? PLT_OK : PLT_ERR_DAMAGED;
}

uint32_t CMF_ReverseReceivedAppMsg(DMS_MSG *pstMsg, uint32_t, uint32_t, uint8_t ucIntf, uint8_t ucSubIntf,
                                   CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    if (!IsApp(ucIntf, ucSubIntf))
        return PLT_OK;
    if (uint32_t result = MIM_ReverseAppcfgiMsg(pstMsg, View(pstMsg).Length(), 0, pstLocal))
        return result;
    if (uint32_t result = SwapData(pstMsg, true))
        return result;
    return HasItsQuery(pstMsg) ? PLT_OK : PLT_ERR_DAMAGED;
}

uint32_t CMF_ReverseAppMsgBeforeSendIfNecessay(DMS_MSG *pstMsg, uint32_t, uint32_t uiRecvCid, uint8_t ucIntf,
                                               uint8_t ucSubIntf, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    if (!IsApp(ucIntf, ucSubIntf) || !IsForeign(BoardOf(uiRecvCid)))
        return PLT_OK;
    if (uint32_t result = SwapData(pstMsg, false))
        return result;
    return MIM_ReverseAppcfgiMsg(pstMsg, View(pstMsg).Length(), 1, pstLocal);
}

uint32_t CMF_ReverseReceivedImiMsg(DMS_MSG *pstMsg, uint32_t, uint32_t, uint8_t, uint8_t, CFG_LOCAL_DATA *)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    constexpr uint16_t notification = 4, statistics = 5;
    View view(pstMsg);
    Swapper all(view, view.Length(), true);
    for (uint32_t block = sizeof(DMS_MSG); block + 4 <= all.End();) {
        uint16_t type = all.Swap16(block);
        uint32_t next = block + 4 + all.Swap16(block + 2);
        if (next > all.End())
            return PLT_ERR_DAMAGED;
        Swapper swap = all.Within(next);
        if (type == notification)
            for (uint32_t place : {4, 8, 24, 36, 40, 44})
                swap.Swap32(block + place);
        else if (type == statistics)
            for (uint32_t place = block + 4; place + 4 <= next; place += 4)
                swap.Swap32(place);
        block = next;
    }
    return PLT_OK;
}

uint32_t CMF_GetByteOrderByLocid(uint32_t uiLocId, uint32_t *puiByteOrder)
{
    if (!puiByteOrder)
        return PLT_ERR_NULL;
    *puiByteOrder = IsForeign(uiLocId) ? 0 : 1;
    return PLT_OK;
}

void PLT_SetWireOrder(int bBigEndian)
{
    wireBigEndian = bBigEndian != 0;
}

void PLT_SetByteOrder(uint32_t uiBoard, uint32_t uiOrder)
{
    if (uiBoard < 32)
        foreignBoards = uiOrder ? foreignBoards & ~(1u << uiBoard) : foreignBoards | 1u << uiBoard;
}

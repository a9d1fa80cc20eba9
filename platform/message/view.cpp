/*
 * Reads and extends messages of two layouts through one bounded view. The constructor picks the
 * layout and a length to rely on; the block functions then step from head to head within it, with
 * offset 0 meaning none, since the message head lies there. Append takes a wider view, for
 * writing, and updates the lengths in the message itself, so views made earlier keep their old
 * length.
 */
#include "platform/message/view.h"

#include <arpa/inet.h>

#include "platform/messaging/message_block.h"
#include "platform/messaging/message_head.h"
#include "platform/result.h"

namespace message
{

View::View(const DMS_MSG *msg)
{
    if (!msg)
        return;
    messaging::MsgRoute route = messaging::RouteOf(msg);
    body = reinterpret_cast<uint8_t *>(const_cast<DMS_MSG *>(msg));
    length = std::min(route.length, PLT_MSG_MAX);
    layout = route.intf == messaging::IntfApp && route.subIntf == 6 ? &Cfgi : &App;
    growable = !route.local;
    // Builders fill in fields before they know the length.
    if (uint32_t own = ntohs(Get<uint16_t>(OffsetLength)); own != 0)
        length = std::min(length, own);
}

View View::ForWriting(DMS_MSG *msg)
{
    View view(msg);
    // Only ever widens: in an App message with length field 44 and data length 20, the view grows
    // from 44 to 64 bytes.
    if (view && view.growable && view.length >= view.layout->head)
        view.length = std::clamp<uint32_t>(view.layout->head + view.Get<uint16_t>(view.layout->dataLength), view.length,
                                           PLT_MSG_MAX);
    return view;
}

uint16_t View::OptionLength() const
{
    if (layout->optionLength == 0)
        return 0;
    uint16_t options = Get<uint16_t>(layout->optionLength);
    // Options longer than the data count as none, so subtracting them from the data length cannot
    // wrap.
    return options <= Get<uint16_t>(layout->dataLength) ? options : 0;
}

uint32_t View::EndOfBlocks() const
{
    // Requests of the configuration interface carry blocks and yet may say that there are no data.
    if (IsCfgi())
        return length;
    return std::min<uint32_t>(length, layout->head + Get<uint16_t>(layout->dataLength) - OptionLength());
}

uint32_t View::Checked(uint32_t block) const
{
    uint32_t end = EndOfBlocks();
    // The first test must come first: it makes sure that the four head bytes may be read.
    return block + 4 <= end && block + 4 + HeadAt(block).length <= end ? block : 0;
}

uint32_t View::FirstBlock() const
{
    return Checked(layout->head);
}

uint32_t View::NextBlock(uint32_t block) const
{
    // Reads the head unchecked, so `block` must be a place that was returned here, not 0.
    return Checked(block + 4 + HeadAt(block).length);
}

uint32_t View::BlockAt(uint32_t index) const
{
    for (Walk walk(*this); walk; ++walk)
        if (index-- == 0)
            return walk.Place();
    return 0;
}

Room Append(DMS_MSG *msg, uint32_t bytes, uint32_t newBlocks)
{
    if (!msg)
        return {nullptr, PLT_ERR_NULL};
    View view = View::ForWriting(msg);
    const Layout &at = view.At();
    if (!view.CanGrow())
        return {nullptr, PLT_ERR_ARGUMENT};
    if (view.Length() < at.head)
        return {nullptr, PLT_ERR_DAMAGED};
    uint32_t dataLength = view.Get<uint16_t>(at.dataLength), options = view.OptionLength();
    uint32_t end = at.head + dataLength, blocks = view.BlockNum() + newBlocks;
    if (end + bytes > PLT_MSG_MAX || blocks > UINT16_MAX)
        return {nullptr, PLT_ERR_NO_ROOM};
    // With head 44, data length 20, options 8 and 12 new bytes, the room starts at 56 and the
    // options move to 68.
    uint8_t *place = view.Byte(end - options);
    memmove(place + bytes, place, options);
    memset(place, 0, bytes);
    view.Set(at.dataLength, static_cast<uint16_t>(dataLength + bytes));
    view.Set(at.blockNum, static_cast<uint16_t>(blocks));
    uint32_t total = std::max<uint32_t>(ntohs(msg->usLenBe), end + bytes);
    msg->usLenBe = htons(static_cast<uint16_t>(total));
    DMS_MsgLenSet(msg, total);
    return {place, PLT_OK};
}

uint32_t LastBlock(const View &view)
{
    uint32_t last = 0;
    for (Walk walk(view); walk; ++walk)
        last = walk.Place();
    // EndOfBlocks will not do here: for Cfgi it gives the whole length, not where the data end.
    uint32_t end = view.At().head + view.Get<uint16_t>(view.At().dataLength) - view.OptionLength();
    return last && last + 4 + view.HeadAt(last).length == end ? last : 0;
}

} // namespace message

// The bytes of one message, with the length that may be relied on. Every function of this area
// begins here, and nothing reads or writes a message in any other way.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>

#include "platform/forward.h"

namespace message
{

// Where the two interfaces keep the same things.
struct Layout {
    uint16_t head, blockNum, phase, blockSeq, dataLength, optionLength; // offset 0: has none
};
inline constexpr Layout Cfgi{40, 28, 30, 31, 38, 0}; // interface 1, sub-interface 6
inline constexpr Layout App{44, 24, 26, 27, 28, 30}; // all others
inline constexpr uint32_t OffsetLength = 0, OffsetFlag = 2, OffsetType = 3, OffsetTransNo = 4, OffsetSession = 22;

enum Phase : uint8_t { Request = 0, MiddleRequest = 1, MiddleAnswer = 2, Answer = 3, Cancel = 6 };
inline constexpr uint8_t MoreFragments = 0x20;

template <class T> T Load(const void *from)
{
    T value;
    memcpy(&value, from, sizeof value);
    return value;
}
template <class T> void Store(void *to, T value)
{
    memcpy(to, &value, sizeof value);
}

// The head of a block; the next one begins 4 + length bytes further.
struct BlockHead {
    uint16_t type, length;
};

class View
{
public:
    // A null message is an empty view.
    explicit View(const DMS_MSG *msg);
    // For those who add to a message: they rely on its data length alone, because whoever
    // wrote the first block by hand may have set nothing else.
    static View ForWriting(DMS_MSG *msg);

    explicit operator bool() const { return body != nullptr; }
    bool IsCfgi() const { return layout == &Cfgi; }
    const Layout &At() const { return *layout; }
    uint32_t Length() const { return length; }
    bool CanGrow() const { return growable; }
    uint8_t *Byte(uint32_t offset) const { return body + offset; }

    // A field beyond the end of the message reads as 0.
    template <class T> T Get(uint32_t offset) const
    {
        return offset + sizeof(T) <= length ? Load<T>(body + offset) : T{};
    }
    // False when the field lies beyond the end of the message.
    template <class T> bool Set(uint32_t offset, T value) const
    {
        if (offset + sizeof(T) > length)
            return false;
        Store(body + offset, value);
        return true;
    }

    uint8_t Type() const { return Get<uint8_t>(OffsetType); }
    uint8_t PhaseOf() const { return Get<uint8_t>(layout->phase) & 0x0F; }
    uint16_t BlockNum() const { return Get<uint16_t>(layout->blockNum); }
    uint16_t OptionLength() const;
    // Where the blocks end; the option bytes, if any, are behind it.
    uint32_t EndOfBlocks() const;

    // The place of a block; 0 when there is none or it would end beyond the data.
    uint32_t FirstBlock() const;
    uint32_t NextBlock(uint32_t block) const;
    // A block by its number; 0 when there are not so many.
    uint32_t BlockAt(uint32_t index) const;
    BlockHead HeadAt(uint32_t block) const { return Load<BlockHead>(body + block); }

private:
    uint32_t Checked(uint32_t block) const;

    uint8_t *body = nullptr;
    uint32_t length = 0;
    const Layout *layout = &App;
    bool growable = false;
};

// Walks through the blocks that a message announces, as far as they lie within it:
//   for (Walk walk(view); walk; ++walk) ... walk.Place(), walk.Head()
class Walk
{
public:
    explicit Walk(const View &view) : view(view), left(view.BlockNum()), place(left ? view.FirstBlock() : 0) {}
    explicit operator bool() const { return place != 0; }
    Walk &operator++()
    {
        place = --left ? view.NextBlock(place) : 0;
        return *this;
    }
    uint32_t Place() const { return place; }
    BlockHead Head() const { return view.HeadAt(place); }
    const uint8_t *Value() const { return view.Byte(place + 4); }

private:
    const View &view;
    uint32_t left, place;
};

// Makes room for more data at the end of the message and puts its length fields right; option
// bytes move behind it. The room is zero. Null when it does not fit: nothing has changed then.
struct Room {
    uint8_t *place;
    uint32_t result;
};
Room Append(DMS_MSG *msg, uint32_t bytes, uint32_t newBlocks);

// The last block, when it ends where the data end, so that it can be made longer; else 0.
uint32_t LastBlock(const View &view);

} // namespace message

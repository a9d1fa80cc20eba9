// Reading numbers out of the blocks of a message whose layout depends on the message's type.
#pragma once
#include <cstdint>
#include <cstring>

// A block or an object of the candidate: a head of 4 bytes whose second half counts what follows.
class BlockReader
{
public:
    explicit BlockReader(const void *pvBlock) : pucBlock(static_cast<const uint8_t *>(pvBlock))
    {
        uint16_t usLen = 0;
        memcpy(&usLen, pucBlock + 2, sizeof(usLen));
        uiSize = 4u + usLen;
    }
    template <class T> bool Read(uint32_t uiOffset, T &value) const
    {
        if (uiOffset + sizeof(T) > uiSize)
            return false;
        memcpy(&value, pucBlock + uiOffset, sizeof(T));
        return true;
    }
    const void *From(uint32_t uiOffset) const { return uiOffset <= uiSize ? pucBlock + uiOffset : nullptr; }

private:
    const uint8_t *pucBlock;
    uint32_t uiSize;
};

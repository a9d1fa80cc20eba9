// Payloads of backup types: what an extractor writes into the room it is given, and what a
// restore reads from a peer. No more is read than came in, no more written than fits.
#pragma once
#include <algorithm>
#include <cstring>
#include <string_view>
#include <type_traits>

#include "frame/failure.h"

// The room of one chunk, filled from the front.
class ChunkWriter
{
public:
    ChunkWriter(void *pvOut, uint32_t uiRoom) : pucOut(static_cast<uint8_t *>(pvOut)), uiRoom(uiRoom) {}

    bool Fits(uint32_t uiLen) const { return uiLen <= uiRoom - uiUsed; }
    bool Add(const void *pvData, uint32_t uiLen)
    {
        if (!Fits(uiLen))
            return false;
        if (uiLen)
            memcpy(pucOut + uiUsed, pvData, uiLen);
        uiUsed += uiLen;
        return true;
    }
    template <class T> bool Add(const T &stRec)
    {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        return Add(&stRec, sizeof(stRec));
    }
    // Writes once more what stands at the front: the head, when the records behind it are counted.
    template <class T> void SetHead(const T &stHead)
    {
        if (sizeof(stHead) <= uiUsed)
            memcpy(pucOut, &stHead, sizeof(stHead));
    }
    uint16_t Length() const { return static_cast<uint16_t>(uiUsed); }

private:
    uint8_t *pucOut;
    uint32_t uiRoom, uiUsed = 0;
};

// What came in, read from the front. A read that would go beyond the end gives nothing.
class PayloadReader
{
public:
    PayloadReader(const void *pvData, uint32_t uiLen)
        : pucNext(static_cast<const uint8_t *>(pvData)), uiLeft(pvData ? uiLen : 0)
    {
    }

    uint32_t Left() const { return uiLeft; }
    const uint8_t *Next() const { return pucNext; }
    const uint8_t *TakeBytes(uint32_t uiLen)
    {
        if (uiLen > uiLeft)
            return nullptr;
        const uint8_t *pucData = pucNext;
        pucNext += uiLen;
        uiLeft -= uiLen;
        return pucData;
    }
    template <class T> bool Take(T &stRec)
    {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        const uint8_t *pucData = TakeBytes(sizeof(stRec));
        if (pucData)
            memcpy(&stRec, pucData, sizeof(stRec));
        return pucData != nullptr;
    }

private:
    const uint8_t *pucNext;
    uint32_t uiLeft;
};

// An object that is one record, in one chunk.
inline uint32_t PutBlock(const void *pvData, uint32_t uiSize, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                         const char *szItem, std::source_location at = std::source_location::current())
{
    if (!pvData || !pusLen || !pvOut)
        return Fail(CFG_ERR_PARA_NULLPTR, szItem, at);
    if (*pusLen < uiSize)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, szItem, at);
    memcpy(pvOut, pvData, uiSize);
    *pusLen = static_cast<uint16_t>(uiSize);
    *pucIsEnd = 1;
    return CFG_OK;
}
template <class T>
uint32_t PutRecord(const T &stRec, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, const char *szItem = "PutRecord",
                   std::source_location at = std::source_location::current())
{
    static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
    return PutBlock(&stRec, sizeof(stRec), pusLen, pvOut, pucIsEnd, szItem, at);
}

// The record at the front of what came in; false when it is not all there.
template <class T> bool GetRecord(T &stRec, uint32_t uiLen, const void *pvData)
{
    return PayloadReader(pvData, uiLen).Take(stRec);
}

// Whether a text that came in ends inside its field.
template <size_t N> bool IsText(const char (&szField)[N])
{
    return memchr(szField, '\0', N) != nullptr;
}

// Handle of an object that walks over a table or an index: where it is, in a block of its own.
struct CFG_BAK_WALK {
    uint32_t uiDbId; // of the candidate database; 0xFFFFFFFF none
    void *pvWalk;    // null: at the start, or at the end
};

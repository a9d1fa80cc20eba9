// Reading the record of an atom. Its sender chose the length and need not have ended its texts.
#pragma once
#include <algorithm>
#include <cstring>
#include <string>

#include "frame/failure.h"

// Copies a record that has at least uiMin bytes. What it has beyond T is left out, what it lacks is 0.
template <class T>
uint32_t ReadRecord(const CMF_ATOM *pstAtom, T &stRec, uint32_t uiMin = sizeof(T),
                    std::source_location at = std::source_location::current())
{
    static_assert(std::is_trivially_copyable_v<T>);
    void *pvData = nullptr;
    uint32_t uiLen = 0, uiRet = CMF_GetRecData(pstAtom, &pvData, &uiLen);
    if (uiRet == CFG_OK && (!pvData || uiLen < uiMin))
        uiRet = CFG_ERR_PARA_INVALID;
    if (uiRet)
        return Fail(uiRet, "GetRecData", at);
    stRec = {};
    memcpy(&stRec, pvData, std::min<size_t>(uiLen, sizeof(T)));
    return CFG_OK;
}

// The text that begins at an offset of the record and ends with it, if not before.
inline uint32_t ReadText(const CMF_ATOM *pstAtom, uint32_t uiOffset, std::string &text,
                         std::source_location at = std::source_location::current())
{
    void *pvData = nullptr;
    uint32_t uiLen = 0, uiRet = CMF_GetRecData(pstAtom, &pvData, &uiLen);
    if (uiRet == CFG_OK && (!pvData || uiLen < uiOffset))
        uiRet = CFG_ERR_PARA_INVALID;
    if (uiRet)
        return Fail(uiRet, "GetRecData", at);
    const char *pcText = static_cast<const char *>(pvData) + uiOffset;
    text.assign(pcText, strnlen(pcText, uiLen - uiOffset));
    return CFG_OK;
}

template <size_t N> void EndText(char (&szField)[N])
{
    szField[N - 1] = '\0';
}

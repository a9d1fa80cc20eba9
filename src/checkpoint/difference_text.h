// Texts in the DBMS component's answer to a difference query.
#pragma once
#include <string_view>

#include "frame/failure.h"
#include "platform/message/block.h"

// Calls back for each text. Lengths come from outside and become commands: what does not fit its
// block is refused.
template <class Take> uint32_t ForEachDiffText(const DMS_MSG *pstRsp, Take &&take)
{
    constexpr uint16_t TEXT_BLOCK = 122;
    constexpr uint32_t TEXT = 46, TEXT_LEN = 3246; // in the value of such a block
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    for (;;) {
        if (uint32_t uiRet = CFG_GetNextBlock(pstRsp, &pstBlock))
            return Fail(uiRet, "GetNextBlock");
        if (!pstBlock)
            return CFG_OK;
        if (pstBlock->usType != TEXT_BLOCK || pstBlock->usLen == 0)
            continue;
        const auto *pucValue = reinterpret_cast<const uint8_t *>(pstBlock + 1);
        uint32_t uiLen = 0;
        if (pstBlock->usLen < TEXT_LEN + sizeof(uiLen))
            return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "BlockLen");
        memcpy(&uiLen, pucValue + TEXT_LEN, sizeof(uiLen));
        if (uiLen > TEXT_LEN - TEXT)
            return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "TextLen");
        if (uint32_t uiRet = take(std::string_view(reinterpret_cast<const char *>(pucValue) + TEXT, uiLen)))
            return uiRet;
    }
}

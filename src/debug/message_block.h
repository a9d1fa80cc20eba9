// Reading numbers out of the blocks of a message whose layout depends on the message's type.
#pragma once
#include <cstring>

#include "cfg.h"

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

extern "C" {

// For other components' displays of a message.
// The data of a block inside the message, behind class and operation, or null.
const void *CFG_DBG_GetBlockByMsgType(const DMS_MSG *pstMsg, uint32_t uiIndex, uint16_t *pusBlockType,
                                      uint32_t *puiClassId, uint16_t *pusOper, CFG_LOCAL_DATA *pstLocal);
// The object of the session's candidate that a block names, or null.
DEP_OBJ_BLOCK *CFG_DBG_GetBlockByCfgEditMsg(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock,
                                            CFG_LOCAL_DATA *pstLocal);

} // extern "C"

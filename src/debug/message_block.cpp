#include "debug/message_block.h"

#include "frame/message/message.h"
#include "frame/message/response.h"

namespace
{

constexpr uint32_t FIRST_CLASS = 0x10000; // smaller numbers name an object of the candidate

// Where a kind of message keeps class, operation and data in its blocks.
struct Layout {
    uint32_t uiClass, uiOper, uiData;
};
constexpr Layout COMMAND = {4, 10, 20}, QUERY = {172, 177, 184}, QUERY_ANSWER = {4, 14, 20};

const void *ReadAs(const Layout &stLayout, const BlockReader &block, uint32_t *puiClassId, uint16_t *pusOper)
{
    uint32_t uiClassId = 0;
    uint8_t ucOper = 0;
    if (!block.Read(stLayout.uiClass, uiClassId) || !block.Read(stLayout.uiOper, ucOper))
        return nullptr;
    *puiClassId = uiClassId;
    *pusOper = ucOper;
    return block.From(stLayout.uiData);
}

const void *ReadEdit(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock, uint32_t *puiClassId, uint16_t *pusOper,
                     CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiClassId = 0;
    if (!BlockReader(pstBlock).Read(COMMAND.uiClass, uiClassId))
        return nullptr;
    if (uiClassId >= FIRST_CLASS)
        return ReadAs(COMMAND, BlockReader(pstBlock), puiClassId, pusOper);
    const DEP_OBJ_BLOCK *pstObj = CFG_DBG_GetBlockByCfgEditMsg(pstMsg, pstBlock, pstLocal);
    return pstObj && pstObj->uiClassId >= FIRST_CLASS ? ReadAs(COMMAND, BlockReader(pstObj), puiClassId, pusOper)
                                                      : nullptr;
}

} // namespace

const void *CFG_DBG_GetBlockByMsgType(const DMS_MSG *pstMsg, uint32_t uiIndex, uint16_t *pusBlockType,
                                      uint32_t *puiClassId, uint16_t *pusOper, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetBlockHeader(pstMsg, static_cast<uint16_t>(uiIndex), &pstBlock) || !pstBlock)
        return nullptr;
    *pusBlockType = pstBlock->usType;
    if (*pusBlockType == CFG_BLOCK_RESULT)
        return pstBlock + 1;
    const bool bRequest = CfgiPhase(pstMsg) <= CFG_MSGTRANS_TYPE_MID_REQ;
    switch (pstMsg->ucMsgType) {
    case CFG_CFGI_EDIT_CONFIG:
        return ReadEdit(pstMsg, pstBlock, puiClassId, pusOper, pstLocal);
    case CFG_CFGI_ACTION:
        return bRequest ? ReadAs(COMMAND, BlockReader(pstBlock), puiClassId, pusOper) : nullptr;
    case CFG_CFGI_QUERY_DATA:
        return ReadAs(bRequest ? QUERY : QUERY_ANSWER, BlockReader(pstBlock), puiClassId, pusOper);
    default:
        return nullptr;
    }
}

DEP_OBJ_BLOCK *CFG_DBG_GetBlockByCfgEditMsg(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock,
                                            CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiObjId = 0;
    DEP_OBJ_BLOCK *pstObj = nullptr;
    if (!BlockReader(pstBlock).Read(COMMAND.uiClass, uiObjId) ||
        DEP_ObjCBGetThisObj(CfgiHead(pstMsg)->usSessionId, uiObjId, &pstObj, pstLocal))
        return nullptr;
    return pstObj;
}

/*
 * Builds the message that cancels an inner operation: one header followed by one block, whose type
 * marks it as a cancellation.
 */
#include "query/inner_maintenance.h"

#include "frame/failure.h"
#include "frame/local_data.h"
#include "frame/message.h"

namespace
{

constexpr uint16_t BLOCK_CANCEL_ACTION = 43;

} // namespace

uint32_t CFG_CreateInnerCancelMsg(uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, DMS_MSG **ppstMsg)
{
    if (!pstLocal || !ppstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "InnerCancelMsg");
    DMS_MSG *pstMsg =
        CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(CFG_CFGI_BLOCK));
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_CANCEL;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    // The count and the length below must match the single block allocated above.
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_MSGTRANS_TYPE_ORG_REQ;
    stHead.usDataLen = sizeof(CFG_CFGI_BLOCK);
    // The block starts directly behind the header. The caller receives the message only after it
    // is filled.
    reinterpret_cast<CFG_CFGI_BLOCK *>(&stHead + 1)->usType = BLOCK_CANCEL_ACTION;
    *ppstMsg = pstMsg;
    return CFG_OK;
}

/*
 * Sends short notices, each a header without a payload, to the peer board or to this one, and
 * copies messages. The exported senders settle receiver, type and transaction and go through Send,
 * which gets its message from CFG_AllocHaiNotifyMsg and hands it to CFG_MsgSend. CFG_CopyHaiMsg
 * stands apart and gives its caller a separate block.
 */
#include "backup/notice.h"

#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "ha/channel.h"

namespace
{

constexpr uint32_t COMMON_HEAD = 8;

// CFG_TRANS_NONE: the notice names no transaction.
uint32_t Send(uint32_t uiReceiver, uint8_t ucType, uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = CFG_AllocHaiNotifyMsg(ucType, pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstHaiNotifyMsg");
    // The message carries the number in big-endian order, so 1 is stored as 0x01000000.
    if (uiTransId != CFG_TRANS_NONE)
        pstMsg->uiTransNoBe = __builtin_bswap32(uiTransId);
    return CFG_MsgSend(uiReceiver, pstMsg, pstLocal);
}

} // namespace

// Null when no message can be had. The transaction number is left for Send to fill in.
DMS_MSG *CFG_AllocHaiNotifyMsg(uint8_t ucType, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = CFG_MsgCreate(pstLocal->ThisCid, sizeof(CFG_HA_MSG_HEADER));
    if (!pstMsg)
        return nullptr;
    CFG_CommMsgRecvIIDSet(pstMsg, CFG_INTF_SMP, CFG_SUBINTF_HA);
    auto &stHead = *reinterpret_cast<CFG_HA_MSG_HEADER *>(pstMsg);
    stHead.ucMsgType = ucType;
    stHead.usTransFlag = 1;
    stHead.uiSeqNo = 1;
    stHead.usBlockNum = 1;
    return pstMsg;
}

uint32_t CFG_HaiMsgNotify(uint32_t uiReceiver, uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    return Send(uiReceiver, static_cast<uint8_t>(uiType), CFG_TRANS_NONE, pstLocal);
}

uint32_t CFG_ConfigAsyncNotify(CFG_LOCAL_DATA *pstLocal)
{
    return CFG_HaiMsgNotify(pstLocal->PeerCid, CFG_HAI_CONFIG_ASYNC, pstLocal);
}

uint32_t CFG_QuitBackupTransNotify(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    return Send(pstLocal->PeerCid, CFG_HAI_QUIT, uiTransId, pstLocal);
}

uint32_t CFG_BackupRedoNotify(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    return Send(pstLocal->PeerCid, CFG_HAI_REDO, uiTransId, pstLocal);
}

uint32_t CFG_SlaveRestoreNotify(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    return Send(pstLocal->ThisCid, CFG_HAI_RESTORE_CONTINUE, uiTransId, pstLocal);
}

DMS_MSG *CFG_CopyHaiMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLen = __builtin_bswap16(pstMsg->usLenBe);
    // A length field of zero still yields a copy, of the common head alone. The field is
    // big-endian: a stored 0x2000 means 32 bytes.
    if (!uiLen)
        uiLen = COMMON_HEAD;
    auto *pucCopy = NewBlock<uint8_t>(pstLocal, uiLen);
    if (pucCopy)
        memcpy(pucCopy, pstMsg, uiLen);
    return reinterpret_cast<DMS_MSG *>(pucCopy);
}

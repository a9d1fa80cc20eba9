// Which of the other board's messages this one takes: requests and notices for the standby,
// answers and repeats for the active board. What comes to the wrong one is dropped.
#include "backup/exception_policy.h"
#include "backup/execute.h"
#include "backup/notice.h"
#include "backup/standby/standby.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/peer/flow_control.h"
#include "frame/state/local_data.h"
#include "ha/channel.h"
#include "platform/messaging/directory.h"

namespace
{

constexpr uint8_t VERSION_MASK = 0x0F;

// One block fills the message, or there is none.
bool IsSizeRight(const CFG_HA_MSG_HEADER &stHead)
{
    if (__builtin_bswap16(stHead.usLength) != sizeof(CFG_HA_MSG_HEADER) + stHead.usDataSize)
        return false;
    const auto *pstBlock = reinterpret_cast<const CFG_HA_BLOCK_HEADER *>(&stHead + 1);
    return !stHead.usDataSize || stHead.usDataSize == sizeof(CFG_HA_BLOCK_HEADER) + pstBlock->usLen;
}

uint32_t OnBackup(DMS_MSG *pstMsg, uint8_t ucRole, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CfgHaiMsgDebug(pstMsg, pstLocal);
    if (!(pstMsg->ucFlag & CFG_HA_FLAG_RSP))
        return ucRole == CFG_HA_ROLE_STANDBY ? CFG_SlaveProcBakReqMsg(pstMsg, pstLocal) : CFG_OK;
    if (ucRole != CFG_HA_ROLE_MASTER)
        return CFG_OK;
    const auto *pstResult =
        reinterpret_cast<const CFG_HA_RESULT *>(reinterpret_cast<const CFG_HA_MSG_HEADER *>(pstMsg) + 1);
    return CFG_ProcBakRspRslt(MsgTransNo(pstMsg), pstResult->uiResult, pstLocal);
}

// The active board holds something else than we do.
void OnAsync(CFG_LOCAL_DATA *pstLocal)
{
    CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_ERR_CONFIG_ASYNC, "Config async.");
    CFG_ExecHaPolicyOnException(CFG_HA_POLICY_ASYNC, nullptr, CFG_ERR_CONFIG_ASYNC, pstLocal);
}

} // namespace

uint32_t CFG_OnMsgSmpSubIfIsHa(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "HaMsg");
    if (uint32_t uiRet = CMF_CheckQEBMsgValidity(pstMsg))
        return Fail(uiRet, "MsgInvalid");
    if (PLT_TypeOf(CFG_CommMsgSendIdGet(pstMsg)) != PLT_TYPE_CFG) // the other board's component
        return Fail(CFG_ERR_COMPMSG_INVALID, "HaSender");
    const uint8_t ucRole = pstLocal->stBackupCb.HaRole;
    const bool bMaster = ucRole == CFG_HA_ROLE_MASTER, bStandby = ucRole == CFG_HA_ROLE_STANDBY;
    const uint32_t uiTransId = MsgTransNo(pstMsg);
    switch (pstMsg->ucMsgType) {
    case CFG_HAI_BACKUP:
        return OnBackup(pstMsg, ucRole, pstLocal);
    case CFG_HAI_CONFIG_ASYNC:
        if (bStandby)
            OnAsync(pstLocal);
        return CFG_OK;
    case CFG_HAI_REDO:
        if (!bMaster)
            return CFG_OK;
        CFG_DEBUG("Primary CFG Received Redo ReqMsg, uiTransID:0x%x\r\n", uiTransId);
        return CFG_ProcBakRedoReqEvt(uiTransId, pstLocal);
    case CFG_HAI_QUIT:
        if (bStandby) {
            CFG_DEBUG("Primary CFG Received Quit Backup, uiTransID:0x%x\r\n", uiTransId);
            CFG_SlaveDestroyBackupTrans(uiTransId, pstLocal);
        }
        return CFG_OK;
    case CFG_HAI_FLOW_CTRL:
        return CFG_ProcCtrlFlowReleaseEvt(pstLocal->PeerCid, pstLocal);
    case CFG_HAI_RESTORE_CONTINUE:
        if (!bStandby)
            return CFG_OK;
        CFG_DEBUG("Backup CFG Received Continue Backup, uiTransID:0x%x\r\n", uiTransId);
        return CFG_SlaveContinueBackupTrans(uiTransId, pstLocal);
    default:
        return Fail(CFG_ERR_PARA_INVALID, "HaMsgType");
    }
}

uint32_t CFG_SlaveProcBakReqMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstHead = reinterpret_cast<CFG_HA_MSG_HEADER *>(pstMsg);
    auto *pstBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(pstHead + 1);
    // A damaged message counts as one that never came: the gap shows, and all is sent again.
    if (!IsSizeRight(*pstHead))
        return Fail(CFG_ERR_COMPMSG_INVALID, "HaDataSize");
    const bool bBlock = pstHead->usDataSize != 0;
    CFG_BAK_REQ_INFO stReq{.uiTransId = MsgTransNo(pstMsg),
                           .uiSeqNo = pstHead->uiSeqNo,
                           .usBakObjId = pstHead->usBakObjId,
                           .usBakEvtType = pstHead->usBakEvtType,
                           .ucIsContiueIfFail = pstHead->ucIsContiueIfFail,
                           .ucPeerVersion = static_cast<uint8_t>(pstHead->ucMsgVersion & VERSION_MASK),
                           .usDataSize = pstHead->usDataSize,
                           .usBakType = bBlock ? pstBlock->usType : uint16_t{0},
                           .usTransFlag = pstHead->usTransFlag,
                           .usBlockLen = bBlock ? pstBlock->usLen : uint16_t{0},
                           .pBlock = pstBlock};
    pstLocal->PeerCid = CFG_CommMsgSendIdGet(pstMsg); // answers go to whoever is the active board now
    return CFG_SlaveExecBackupRestore(&stReq, pstLocal);
}

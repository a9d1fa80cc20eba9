/*
 * Builds the one-block messages of a verification, feeds the standby's answers to the state
 * machine and sends the alarms. Requests and answers come from the same builder and differ in
 * phase, transaction number and requester. A failed check or an answer that cannot be taken
 * becomes the interrupting event for CFG_MsVerifyFsmRun.
 */
#include "ha/verification/verification_exchange.h"

#include "debug/alarm/active_alarm.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/verification/verification_file.h"
#include "platform/log/alarm.h"

namespace
{

DMS_MSG *NewMessage(uint32_t uiTransNo, uint32_t uiRequester, uint8_t ucPhase, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t KEPT_BITS = 0xC0; // of the transaction's type
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, uiLen);
    if (!pstMsg)
        return nullptr;
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_BATCHBAK_VERIFY;
    stHead.usSessionId = CFG_SESSION_NONE;
    stHead.uiSenderId = uiRequester;
    stHead.usBlockNum = 1;
    // The top two bits of the type's low byte survive and the phase replaces the rest: 0xC5 with
    // phase 2 becomes 0xC2.
    stHead.usTransType = (stHead.usTransType & KEPT_BITS) | ucPhase;
    stHead.ucBlockSeq = 0;
    // The length is narrowed to 16 bits here, so uiLen must not exceed 65535.
    stHead.usDataLen = static_cast<uint16_t>(uiLen);
    return pstMsg;
}

} // namespace

uint32_t CheckVerifyPhase(uint32_t uiPhase, const CFG_LOCAL_DATA *pstLocal)
{
    if (uiPhase != CFG_MSGTRANS_TYPE_ORG_REQ && uiPhase != CFG_MSGTRANS_TYPE_TER_RSP)
        return CFG_ERR_BASE;
    const uint8_t ucWanted = uiPhase == CFG_MSGTRANS_TYPE_ORG_REQ ? CFG_HA_ROLE_STANDBY : CFG_HA_ROLE_MASTER;
    return pstLocal->stBackupCb.HaRole == ucWanted ? CFG_OK : CFG_ERR_COMPMSG_INVALID;
}

DMS_MSG *NewVerifyRequest(CFG_MSVERIFY_CB &stCb, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    // The number goes up before the allocation, so a request that could not be allocated still
    // uses one up.
    return NewMessage(++stCb.uiMsgSeq, pstLocal->ThisCid, CFG_MSGTRANS_TYPE_ORG_REQ, uiLen, pstLocal);
}

DMS_MSG *NewVerifyAnswer(const DMS_MSG *pstReq, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    // The answer takes over the transaction number and the sender of the request, which tie it to
    // that request.
    DMS_MSG *pstRsp =
        NewMessage(MsgTransNo(pstReq), CFG_CommMsgSendIdGet(pstReq), CFG_MSGTRANS_TYPE_TER_RSP, uiLen, pstLocal);
    if (pstRsp)
        CfgiHead(pstRsp)->ucFlag |= CFG_MSG_FLAG_RSP;
    return pstRsp;
}

uint32_t GoOnWithAnswer(uint32_t (*pfnCheck)(CFG_LOCAL_DATA *, CFG_MSVERIFY_CB *),
                        const std::function<uint32_t(CFG_MSVERIFY_CB *)> &fnTake, CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSVERIFY_CB *pstCb = pstLocal->pstMsVerify;
    if (!pstCb) {
        CFG_DEBUG("[MSVERIFY]Invalid local data.");
        return CFG_ERR_BASE;
    }
    uint32_t uiEvent = MS_VERIFY_EVT_RCV_ACK;
    // A run that is back in its initial state takes no late answer: neither pfnCheck nor fnTake is
    // called.
    if (pstCb->enState == CFG_MS_VERIFY_STATE_INIT) {
        uiEvent = MS_VERIFY_EVT_INTERUPT;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "DB verify state %u, flowId %u, evt %u", pstCb->enState, pstCb->uiFlowId,
                 uiEvent);
    } else if (pfnCheck(pstLocal, pstCb) || fnTake(pstCb)) {
        uiEvent = MS_VERIFY_EVT_INTERUPT;
    }
    return CFG_MsVerifyFsmRun(pstLocal, uiEvent, pstCb, nullptr);
}

uint32_t SendVerifyAlarm(uint32_t uiAction, uint32_t uiAlarmId, uint32_t uiVrID, const QEB_SYSTIME &stNow,
                         CFG_LOCAL_DATA *pstLocal)
{
    const char *szFormat = uiAlarmId == CFG_ALARM_STARTUP_NOT_SYNC ? "%_VSID" : "";
    // The list of active alarms changes only after the alarm has gone out. On failure it stays as
    // it was, so a later call finds the old state and can try again.
    if (uint32_t uiRet = SSP_Alarm(pstLocal->ThisCid, uiAction, CFG_ALARM_SEVERITY, &stNow, uiAlarmId, NotSyncCause(),
                                   0, szFormat, uiVrID))
        return uiRet;
    if (uiAction == CFG_ALARM_CLEAR) {
        CFG_ActiveAlarmDelete(uiVrID, uiAlarmId, 0, pstLocal);
        return CFG_OK;
    }
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, uiVrID, 0, 0, 0, uiAlarmId, CFG_ALARM_SEVERITY);
    CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
    return CFG_OK;
}

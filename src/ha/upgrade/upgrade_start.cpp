/*
 * Leads a board that starts for an upgrade through the steps of the component machine, and sends
 * the ECM an action built from a summary record. The steps follow each other by events: subscribe
 * to the ECM, connect when it is up, run the automatic execution, answer the batch, and later
 * become active. Each sets *puiSwitch only when its work is done, and stHa carries the ECM's id
 * and the batch's transaction between them. The action holds a reserved session, kept in
 * usUpgradeSsnId from sending until EndUpgradeAction; one action can be under way at a time.
 */
#include "ha/upgrade/upgrade_start.h"

#include <utility>
#include <vector>

#include "backup/standby/standby.h"
#include "debug/log_id.h"
#include "debug/registration.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/maintenance.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "ha/partner_connection.h"
#include "platform/log/track.h"
#include "restore/replay/auto_execution.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t KIND_STATUS = 0;
constexpr uint16_t STAGE_UPGRADE = 128; // of the automatic execution
// Also the largest number that fits the atom's ucFieldNum.
constexpr uint32_t MOST_FIELDS = 255;
// Offsets in a buffer that only imitates a message: the number of atoms stands at 24, the first
// atom at 44, and the bytes around them stay zero.
constexpr size_t ATOM = 44, ATOM_NUM = 24; // in the message that an action atom is read from
// As a mask it keeps bits 7, 6 and 4 and clears the others: 0xFF becomes 0xD0.
constexpr uint8_t KEPT_FLAGS = 0xD0;       // of the transaction's type: an original request
constexpr uint16_t IID_CFG = CFG_INTF_SMP << 8 | CFG_SUBINTF_CFG;
constexpr uint8_t TRANS_PLAIN = 0;

uint32_t Send(DMS_MSG *pstMsg, uint32_t uiEcmCid)
{
    CFG_DEBUG("[CFG_SendUpGradeMsg2Ecm]Send msg to ECM, cid: %u\n", uiEcmCid);
    DMS_MsgRecvCidSet(pstMsg, uiEcmCid);
    if (g_stCmfMonitor.bMsgMonitor == 1 && pstMsg->ucMsgType != CFG_CFGI_NOTIFY_INFO)
        CMF_MonitorMsg("SndMsg", pstMsg, 0, 0, 0, CFG_OK);
    return QEB_SEND_MSG(uiEcmCid, 0, IID_CFG, pstMsg, DMS_MsgLenGet(pstMsg));
}

// Takes the message over: an early return frees it, and release() hands it to Send. A session in
// usUpgradeSsnId means that an earlier action is still open, and the new one is refused as busy.
uint32_t SendAndWait(Msg msg, uint32_t uiEcmCid, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stHa.usUpgradeSsnId != CFG_SESSION_NONE)
        return Fail(CFG_ERR_SYSTEM_BUSY, "UpgradeAction");
    const uint16_t usSessionId = CfgiHead(msg.get())->usSessionId;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    // Queued before it is sent, so that even a quick answer finds its context. If sending fails,
    // the context is taken out again.
    if (uint32_t uiRet = CFG_Insert2Queue(msg.get(), pstLocal, usQueueId, CFG_ACTION_WAIT_MS, &pstContext))
        return Fail(uiRet, "Insert2Queue");
    if (uint32_t uiRet = Send(msg.release(), uiEcmCid)) {
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return uiRet;
    }
    // Set only after a successful send; a failure thus leaves the place free for the next action.
    pstLocal->stHa.usUpgradeSsnId = usSessionId;
    return CFG_OK;
}

// The batch that has brought this board its data ends with its start.
void AnswerBatch(CFG_LOCAL_DATA *pstLocal)
{
    // A reference to the member, so that the last line clears it there and the batch is not
    // answered twice. If the transaction is gone, only the number is cleared.
    uint32_t &uiTransId = pstLocal->stHa.uiIssuBakTransId;
    if (CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(uiTransId, pstLocal)) {
        CFG_DEBUG("[[batchbackup Restore]] send backup result to master board\r\n");
        CFG_SlaveRestoreBakDataFinishProc(pstTrans, CFG_OK, pstLocal);
    }
    uiTransId = CFG_TRANS_NONE;
}

} // namespace

// ---- The road of a board that starts for an upgrade

uint32_t StartForUpgrade(uint32_t uiBakTransId, CFG_LOCAL_DATA *pstLocal)
{
    // Hands over the address of its own parameter, which is valid during this call only;
    // CFG_Comp_ExecISSUOnInit therefore copies the number.
    return CFG_RunCompFsm(CFG_COMP_STATE_INIT, CFG_COMP_EVENT_ISSU_START_INIT, &uiBakTransId, pstLocal);
}

uint32_t CFG_Comp_ExecISSUOnInit(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    // Nothing is remembered and the machine does not move on until the subscription has succeeded;
    // both failures are reported first.
    const uint32_t uiEcmCid = CFG_GetComponetIDByLoc(PLT_TYPE_ECM, 1);
    if (!uiEcmCid) {
        CFG_ReportFailure4CompSubscribe(PLT_TYPE_ECM, PLT_ERR_NOT_FOUND, pstLocal);
        return PLT_ERR_NOT_FOUND;
    }
    const uint32_t uiRet = HAF_Subscribe(pstLocal->ThisCid, KIND_STATUS, 1, &uiEcmCid);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SUBSCRIPTION, nullptr, pstLocal->ThisCid, uiEcmCid);
    if (uiRet) {
        CFG_ReportFailure4CompSubscribe(uiEcmCid, uiRet, pstLocal);
        return uiRet;
    }
    pstLocal->stHa.uiIssuEcmCid = uiEcmCid;
    // Without an argument there is no batch to answer, and AnswerBatch later finds CFG_TRANS_NONE.
    pstLocal->stHa.uiIssuBakTransId = pvArg ? *static_cast<const uint32_t *>(pvArg) : CFG_TRANS_NONE;
    // Held until CFG_Comp_AutoExecOverOnISSUWaitAutoExec has seen the automatic execution succeed.
    DEP_Appdb_SetISSULock(1);
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_EcmNotifyOnIssuSubscribeECM(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstNotice = static_cast<const HAF_PARTNER_INFO *>(pvArg);
    if (!pstNotice)
        return CFG_ERR_COMPMSG_INVALID;
    const uint32_t uiEcmCid = pstLocal->stHa.uiIssuEcmCid;
    // A notice about another component, or with a status other than up, is no error: the machine
    // stays where it is and waits on.
    if (pstNotice->uiStatus != CFG_STATUS_UP || pstNotice->hSlaveId != uiEcmCid) {
        CFG_DEBUG("[CFG_FSM]Patner comps are already avivable, need not process");
        return CFG_OK;
    }
    CFG_SetEcmState(uiEcmCid, CFG_ECM_UP, pstLocal);
    // One notice of the ECM being up is enough, so the subscription ends before the connection is
    // made.
    CFG_UnSubscribeCompStatus(uiEcmCid, pstLocal);
    if (uint32_t uiRet = CFG_CreatePartnerCompCocketConnect(uiEcmCid, CFG_PARTNER_CONN_CAPACITY, pstLocal))
        return Fail(uiRet, "CreatePartner");
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_EcmConnectOnIssuWaitECM(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    // This only has to start the execution; its end arrives as a message in
    // CFG_Comp_AutoExecOverOnISSUWaitAutoExec.
    if (uint32_t uiRet = CFG_AutoExec(STAGE_UPGRADE, pstLocal))
        return Fail(uiRet, "CreatePartner");
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_AutoExecOverOnISSUWaitAutoExec(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRsp = static_cast<DMS_MSG *>(pvArg);
    if (!pstRsp)
        return CFG_ERR_COMPMSG_INVALID;
    // Given back before the result is judged, so that a failed execution returns its session too.
    // Such a failure leaves the batch unanswered, the lock set and the machine in its state.
    ReturnReservedSession(CfgiHead(pstRsp)->usSessionId, pstLocal);
    if (uint32_t uiRet =
            EndAutoExecRequest(pstRsp, {CFG_LIFE_SCRIPT_ISSU_OVER, "AutoExecFail", "AutoExecFail"}, pstLocal))
        return uiRet;
    AnswerBatch(pstLocal);
    DEP_Appdb_SetISSULock(0);
    Report(DEP_SetBakEditFlag(1), "BakEditCfgFlg");
    *puiSwitch = 1;
    return CFG_OK;
}

uint32_t CFG_Comp_PromptPrimaryNotifyOnISSUReady(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    // The state is reset first because the call needs the id that the next line clears.
    CFG_SetEcmState(pstLocal->stHa.uiIssuEcmCid, 0, pstLocal);
    pstLocal->stHa.uiIssuEcmCid = 0;
    *puiSwitch = 1;
    return CFG_OK;
}

// ---- The action that tells the ECM

uint32_t CFG_ProcUpgradeMsg(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLen = 0;
    if (uint32_t uiRet = CMF_GetRecordLen(uiClassId, &uiLen, pstLocal))
        return Fail(uiRet, "GetRecordLen");
    // The length travels on as 16 bits, so 65535 is the most that can be passed without being cut.
    if (uiLen > UINT16_MAX)
        return Fail(CFG_ERR_PARA_INVALID, "GetRecordLen");
    // An empty record still gets eight bytes, so that null can only mean that memory has run out.
    Block<uint8_t> pucRecord(NewBlock<uint8_t>(pstLocal, uiLen ? uiLen : sizeof(uint64_t)));
    if (!pucRecord)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    if (uint32_t uiRet = LOC_GetSumDom(uiClassId, pucRecord.get(), uiLen))
        return Fail(uiRet, "GetSumDom");
    return CFG_MakeUpgradeActionMsg(uiClassId, static_cast<uint16_t>(uiLen), pucRecord.get(), pstLocal);
}

// Builds an action atom in memory just to have it translated into the object that the ECM gets.
// Behind the atom's head come the modify area, left zero, and then the record.
uint32_t CFG_MakeUpgradeActionMsg(uint32_t uiClassId, uint16_t usLen, const void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFieldNum = MOST_FIELDS;
    if (uint32_t uiRet = CMF_GetClassFieldNum(uiClassId, &uiFieldNum, pstLocal))
        return Fail(uiRet, "GetClassField");
    const uint32_t uiModifyLen = CFG_GetModifyLen(uiFieldNum, pstLocal);
    std::vector<uint8_t> action(ATOM + sizeof(CMF_ATOM) + uiModifyLen + usLen);
    const uint16_t usOne = 1;
    // The length leaves out the atom's first four bytes, the operation code and the length itself.
    const CMF_ATOM stAtom{.usOpCode = CFG_ATOM_ACTION,
                          .usLen = static_cast<uint16_t>(sizeof(CMF_ATOM) - 4 + uiModifyLen + usLen),
                          .uiClassId = uiClassId,
                          .ucFieldNum = static_cast<uint8_t>(uiFieldNum)};
    memcpy(&action[ATOM_NUM], &usOne, sizeof(usOne));
    memcpy(&action[ATOM], &stAtom, sizeof(stAtom));
    // Without a record the index would equal the size of the vector, one past its last byte.
    if (usLen)
        memcpy(&action[ATOM + sizeof(stAtom) + uiModifyLen], pvRec, usLen);
    void *pvObj = nullptr;
    uint32_t uiObjLen = 0;
    uint16_t usObjNum = 0;
    if (uint32_t uiRet = CMF_TranslateObjFromActionAtom(reinterpret_cast<const DMS_MSG *>(action.data()), &pvObj,
                                                        &uiObjLen, &usObjNum, pstLocal))
        return Fail(uiRet, "TranslateObj");
    // Owned here and freed on return; CFG_SendUpGradeMsg2Ecm copies the bytes into its message.
    Block<void> object(pvObj);
    return CFG_SendUpGradeMsg2Ecm(object.get(), uiObjLen, pstLocal);
}

uint32_t CFG_SendUpGradeMsg2Ecm(const void *pvObj, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0, uiLrID = pstLocal->uiLrID, uiEcmCid = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsg");
    if (uint32_t uiRet = CFG_AllocSysResvSessionID(TRANS_PLAIN, uiLrID, 0, pstLocal->uiConfigID,
                                                   CFG_PARALLEL_FACTOR_NONE, &usSessionId, pstLocal))
        return Fail(uiRet, "AllocSysResv");
    Msg msg(CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, uiLen));
    // From here on the session is reserved, so errors are gathered in uiRet instead of returned:
    // each must reach the clean-up at the end. The preset covers a missing message. After success
    // the session stays reserved for the answer.
    uint32_t uiRet = CFG_ERR_MALLOC_FAILED;
    if (!msg)
        Fail(uiRet, "MsgAlloc");
    else if ((uiRet = CMF_GetLocationCIDByVR(PLT_TYPE_ECM, uiLrID, 0, &uiEcmCid)))
        Fail(uiRet, "GetLocation");
    if (!uiRet) {
        CFG_CFGI_MSG_HDR &stHead = *CfgiHead(msg.get());
        stHead.ucMsgType = CFG_CFGI_ACTION;
        stHead.usBlockNum = 1;
        stHead.usSessionId = usSessionId;
        stHead.ucBlockSeq = 0;
        stHead.usTransType &= KEPT_FLAGS;
        memcpy(&stHead + 1, pvObj, uiLen);
        uiRet = SendAndWait(std::move(msg), uiEcmCid, pstLocal);
    }
    if (uiRet)
        CFG_UpdateTransFlag(usSessionId, 0, pstLocal);
    return uiRet;
}

bool IsUpgradeAction(const CFG_WAIT_MSG_BUF &stContext, const CFG_LOCAL_DATA *pstLocal)
{
    // The test against CFG_SESSION_NONE is needed because usUpgradeSsnId has that value while no
    // action is open, and a context without a session would match it.
    return stContext.usMsgType == CFG_CFGI_ACTION && stContext.usSessionId != CFG_SESSION_NONE &&
           stContext.usSessionId == pstLocal->stHa.usUpgradeSsnId;
}

void EndUpgradeAction(CFG_LOCAL_DATA *pstLocal)
{
    // The member is cleared before the session goes back, which lets SendAndWait accept the next
    // action.
    ReturnReservedSession(std::exchange(pstLocal->stHa.usUpgradeSsnId, CFG_SESSION_NONE), pstLocal);
}

uint32_t CFG_GetModifyLen(uint32_t uiFieldNum, CFG_LOCAL_DATA *)
{
    return CMF_GetModifyLen(uiFieldNum);
}

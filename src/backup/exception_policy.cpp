/*
 * Decides what the board does when a backup to its standby goes wrong, and rebuilds the domains'
 * control data when a board becomes primary. A failure is recorded first, then its policy number
 * is looked up in a table whose action does nothing, reports this board as failed, or tells the
 * peer that the configurations differ. That last action marks the backup state invalid and may
 * leave a notice due, which RepeatDueNotice sends later. The two promotion functions walk the same
 * list of domains.
 */
#include "backup/exception_policy.h"

#include "backup/execute.h"
#include "backup/notice.h"
#include "checkpoint/rollback/rollback_query.h"
#include "debug/system_box.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/inner_action_queue.h"
#include "frame/state/local_data.h"
#include "ha/role/self_failure.h"
#include "platform/log/box.h"
#include "platform/log/trace_record.h"
#include "restore/domain.h"
#include "session/lock/lock.h"
#include "vs/description.h"
#include "vs/life_cycle.h"
#include "vs/reach.h"
#include "vs/reset.h"

// Policies without a row leave no more than their record.
const CFG_KEY_ROW<CFG_HA_ACTION_FN *> g_astCfgHaPolicyFunc[] = {
    {CFG_HA_POLICY_1, CFG_HaActionDoNothing},
    {CFG_HA_POLICY_SEND_FAILED, CFG_HaActionRebootSelf},
    {CFG_HA_POLICY_3, CFG_HaActionNotifyPeerAsync},
    {CFG_HA_POLICY_NO_ANSWER, CFG_HaActionNotifyPeerAsync},
    {CFG_HA_POLICY_STANDBY_FAILED, CFG_HaActionDoNothing},
    {CFG_HA_POLICY_EFFECT_NO_SPACE, CFG_HaActionDoNothing},
    {CFG_HA_POLICY_EFFECT_FAILED, CFG_HaActionRebootSelf},
    {CFG_HA_POLICY_ANSWER_FAILED, CFG_HaActionDoNothing},
    {CFG_HA_POLICY_SILENT, CFG_HaActionRebootSelf},
    {CFG_HA_POLICY_ASYNC, CFG_HaActionRebootSelf},
    {CFG_HA_POLICY_BUTT, nullptr},
};

namespace
{

constexpr uint32_t MESSAGE_TRACE = 20, CONNECTION_TRACE = 136; // types of trace records

// The result of the query is ignored; the count starts at 0, so that is what gets logged if the
// call writes nothing.
uint32_t WaitingMessages(const CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    QEB_GetCompQueMsgNum(pstLocal->ThisCid, QEB_MSG_QUE_ID_APP_1ST, &uiNum);
    return uiNum;
}

// Both ranges include their ends and depend on the numeric order of the policy constants. A new
// constant placed inside a range goes to the box without a change here.
bool IsForTheBox(uint32_t uiHaPolicy)
{
    return (uiHaPolicy >= CFG_HA_POLICY_SEND_FAILED && uiHaPolicy <= CFG_HA_POLICY_EFFECT_FAILED) ||
           (uiHaPolicy >= CFG_HA_POLICY_SILENT && uiHaPolicy <= CFG_HA_POLICY_BATCH);
}

// pstTrans may be null, and its fields are then printed as 0. An event of 0 in the box can
// therefore mean that there was no transaction. The mass log is flushed before the box is written.
void WriteBox(uint32_t uiHaPolicy, const CFG_BAK_TRANS *pstTrans, uint32_t uiResult, const CFG_LOCAL_DATA *pstLocal)
{
    MIM_LIB_DBG_MassLogFlushAll();
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiResult,
                          "CFG_ERR_BACKUP_FAILED (Backup Evt: %d, uiHaPolicy:%d, uiTransId: 0x%x, SsnId:0x%x, "
                          "FlowCtrlCount:%u, LastBakState=%u, MsgNum=%u.)",
                          pstTrans ? pstTrans->usEventType : 0, uiHaPolicy, pstTrans ? pstTrans->uiTransId : 0,
                          pstTrans ? pstTrans->uiSvcIdx : 0, pstTrans ? pstTrans->usFlowCtrlCount : 0,
                          pstTrans ? pstTrans->usBakState : 0, WaitingMessages(pstLocal));
    CMF_WriteDebugInfoToBox(uiResult, 0, nullptr);
    CMF_PrintDebugInfo(MESSAGE_TRACE);
    CMF_PrintDebugInfo(CONNECTION_TRACE);
}

} // namespace

// Drops the locks, lists and waiting entries that a domain has gathered. The hash table is
// destroyed before it is set up again; the other way round the domain would be left without one.
void RenewDomain(CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    RenewQueues(stVrCb, pstLocal);
    CFG_DestroyLock(&stVrCb, pstLocal);
    CFG_DestorySyncList(&stVrCb, pstLocal);
    CFG_DestorySyncAtomList(&stVrCb, pstLocal);
    CFG_DestoryInnerActMsgDebugList(&stVrCb, pstLocal);
    CFG_DestoryCfgChgInfoTimeList(&stVrCb, pstLocal);
    CFG_DestoryWaitQueueHashTable(&stVrCb);
    CFG_InitWaitQueueHashTable(&stVrCb);
}

// The return value tells how the action went, not the backup: uiResult is recorded and goes no
// further. With CFG_HA_POLICY_STANDBY_FAILED, for example, the failure is logged, the action does
// nothing and the caller gets CFG_OK. A policy without an action ends the same way.
uint32_t CFG_ExecHaPolicyOnException(uint32_t uiHaPolicy, const CFG_BAK_TRANS *pstTrans, uint32_t uiResult,
                                     CFG_LOCAL_DATA *pstLocal)
{
    CFG_DiagLogBackupFailure(uiHaPolicy, pstTrans, uiResult, pstLocal);
    if (IsForTheBox(uiHaPolicy))
        WriteBox(uiHaPolicy, pstTrans, uiResult, pstLocal);
    else
        Fail(uiResult, "BakException");

    CFG_HA_ACTION_FN *pfnAction = CFG_GetHaPolicyFunc(uiHaPolicy, pstLocal);
    if (!pfnAction) {
        CFG_DEBUG("CFG_ExecHaPolicyOnException: policy %u has no action.\r\n", uiHaPolicy);
        return CFG_OK;
    }
    return Report(pfnAction(pstLocal), "pfCfgHaPolicyFunc");
}

CFG_HA_ACTION_FN *CFG_GetHaPolicyFunc(uint32_t uiHaPolicy, CFG_LOCAL_DATA *)
{
    // The null function of the last row ends the search, so a null in an earlier row would hide
    // all those after it.
    for (const auto *pstRow = g_astCfgHaPolicyFunc; pstRow->pfn; ++pstRow)
        if (pstRow->uiKey == uiHaPolicy)
            return pstRow->pfn;
    return nullptr;
}

uint32_t CFG_HaActionDoNothing(CFG_LOCAL_DATA *)
{
    CFG_DEBUG("CMF ORG returnOK()");
    return CFG_OK;
}

uint32_t CFG_HaActionRebootSelf(CFG_LOCAL_DATA *pstLocal)
{
    LogTrouble(CFG_OK, "HA_COMFAIL_EVENT_PEER_DATA_ASYN_EERROR", pstLocal);
    WarnOnConsole(pstLocal, "peer data synchronize failed");
    // The last stored text is preferred as the reason because it can be more specific; the fixed
    // text stands in when there is none.
    char szReason[128] = {};
    const bool bKnown = DEP_GetLastStr(szReason, sizeof(szReason)) != 0;
    return ReportSelfFailure(CFG_SELF_FAILURE_BACKUP, CFG_OK, bKnown ? szReason : "peer data synchronize failed",
                             pstLocal);
}

// The state becomes invalid whether or not the notice could be sent, and the result of sending is
// returned. Running out of memory is the one failure that leaves the notice due; other errors are
// logged, and success clears the mark.
uint32_t CFG_HaActionNotifyPeerAsync(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_ConfigAsyncNotify(pstLocal);
    pstLocal->stBackup.bNoticeDue = uiRet == CFG_ERR_MALLOC_FAILED;
    if (uiRet)
        Fail(uiRet, "MasterSendAsyncFail");
    DEP_SetLastStr("Slave config async.");
    // Logged before the assignment below, as it prints the state being left.
    CFG_DEBUG("Update HA backup state to %u form %u, FILE: %s, FUNC: %s, LINE: %u\r\n", CFG_HA_STATE_INVALID,
              pstLocal->stBackupCb.HaState, __FILE__, __func__, __LINE__);
    pstLocal->stBackupCb.HaState = CFG_HA_STATE_INVALID;

    const uint32_t uiNum = WaitingMessages(pstLocal);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_ERR_CONFIG_ASYNC,
                          "\r\n MyCid=0x%x, MsgNum in QEB_MSG_QUE_ID_APP_1ST = 0x%x \r\n", pstLocal->ThisCid, uiNum);
    CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_ERR_CONFIG_ASYNC,
                             "MyCid=0x%x, MsgNum in QEB_MSG_QUE_ID_APP_1ST = 0x%x.", pstLocal->ThisCid, uiNum);
    return uiRet;
}

void RepeatDueNotice(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
    bool &bDue = pstLocal->stBackup.bNoticeDue;
    // The order of the conditions matters, since the send comes last and happens only if the
    // others hold. Out of memory again keeps the notice due for the next call; any other result
    // clears it. If the state is no longer invalid, or the batch state is not CFG_BATCH_END, the
    // notice is dropped unsent.
    bDue = bDue && stBackup.HaState == CFG_HA_STATE_INVALID && stBackup.BatchState == CFG_BATCH_END &&
           CFG_ConfigAsyncNotify(pstLocal) == CFG_ERR_MALLOC_FAILED;
}

uint32_t CFG_VsConfigRestoreOnPromPrimary(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // Only detached virtual systems are reloaded. One that fails leaves a debug line and the
        // loop goes on, so the function returns CFG_OK even then.
        if (CFG_VsModeGet(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal) != CFG_VS_MODE_DETACHED)
            continue;
        if (uint32_t uiRet = CFG_VsReloadOnPromptPrimary(stVrCb.uiVrID, pstLocal))
            CFG_DEBUG("SEND_SETVSSTATE_INNERCFG_ERR LS %u VS %u 0x%x\r\n", stVrCb.uiLrID, stVrCb.uiVrID, uiRet);
    }
    return CFG_OK;
}

uint32_t CFG_InitVrCtrlInfoOnPromPrimary(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitVrCtrlInfo");
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        RenewDomain(stVrCb, pstLocal);
        pstLocal->AdmState = 1;
        // A domain that is served by another virtual system gets no CDB of its own here. Renewing
        // comes first, so construction starts with fresh queues and an empty wait table.
        if (ServingVs(stVrCb.uiLrID, stVrCb.uiVrID) == stVrCb.uiVrID)
            CFG_VsCDBConstruct(&stVrCb, pstLocal);
    }
    return CFG_OK;
}

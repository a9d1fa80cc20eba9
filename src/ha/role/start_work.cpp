#include "ha/role/start_work.h"

#include <sys/resource.h>

#include "backup/batch/batch.h"
#include "checkpoint/checkpoint_folder.h"
#include "checkpoint/management_file.h"
#include "debug/log_id.h"
#include "debug/system_box.h"
#include "file/startup/integrity.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/peer/connection.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/byte_order/table_order.h"
#include "ha/partner.h"
#include "ha/partner_connection.h"
#include "ha/role/order.h"
#include "platform/log/box.h"
#include "restore/dcn.h"
#include "restore/ready_road.h"
#include "restore/source/chain.h"
#include "restore/source/statistics.h"
#include "restore/source/text_source.h"
#include <cstdlib>

namespace
{

constexpr uint32_t PERF_START_WORK = 3;
constexpr uint32_t WATCH_ENDS = UINT32_MAX; // of the counter that waits for the system to be ready
constexpr int RESTORE_PRIORITY = -5;
constexpr uint16_t PEER_BATCH_STARTED = 20;

void ReportRestore(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_RECOVER_INFO *pstRecover = CFG_GetVsRecoverInfo(pstLocal->uiLrID, 0, pstLocal);
    // A text is still to be replayed: its end tells how the restore went.
    if (!pstRecover || pstLocal->stRestore.usStartupType & CFG_STARTUP_TYPE_CFG)
        return;
    CFG_JudgeAndReportAlarmForRestoreFailed(pstLocal->uiLrID, 0, pstLocal);
    CFG_ConfigRestorePolicyExec(pstLocal->uiLrID, 0, pstRecover->ucResult, pstLocal);
}

// Old checkpoints would be mixed up with those that the batch backup brings.
void PrepareForBatch(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Update batch backup state to %u form %u, File: %s, FUNC: %s, Line: %u\r\n", CFG_BATCH_TODO,
              pstLocal->stBackupCb.BatchState, __FILE__, __func__, __LINE__);
    pstLocal->stBackupCb.BatchState = CFG_BATCH_TODO;
    if (pstLocal->stPolicy.ucCkpSavePolicy == CFG_CKP_POLICY_NONE)
        return;
    CFG_ClearAllCkpDir(pstLocal, 1);
    if (CFG_GetVsSaveCkpSw(0, pstLocal) == 1)
        CFG_MakeAllCkpDirReady(pstLocal);
}

// The order fails: the framework is told which step stopped it.
uint32_t RefuseStart(DMS_MSG *pstMsg, uint32_t uiRet, const char *szStep, CFG_LOCAL_DATA *pstLocal)
{
    Fail(uiRet, szStep);
    MonitorOrder(pstMsg, uiRet);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_WORKING, uiRet);
    CMF_SystemBoxSyncEnable();
    CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", uiRet, CFG_BOX_MODULE, CFG_BOX_ALL_STATE);
    CFG_DEBUG("%s", szStep);
    return HAF_SendStartWorkRsp(pstLocal->ThisCid, uiRet);
}

} // namespace

uint32_t CFG_OnMsgHaMsgTypeIsStartWork(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return CFG_ERR_COMPMSG_INVALID;
    if (!pstLocal)
        return CFG_ERR_CONSTRUCTMSG_INVALID;
    CFG_DEBUG("CFG component 0x%08x receive HA message for start work... \r\n", pstLocal->ThisCid);
    MIM_BeginStartupPerfNode(PERF_START_WORK);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_START_WORK, CFG_OK);
    uint64_t ullStamp = 0;
    QEB_StartupTimeStampGet(&ullStamp);
    QEB_StartupTimeAdd(0, "CFG start to work", ullStamp);
    ReportRestore(pstLocal);
    CFG_GenerateAlarmByHmacChkRes(0, pstLocal->stFile.uiStartupHmacRet, 0, pstLocal);

    const uint8_t ucRole = pstLocal->stBackupCb.HaRole;
    if (ucRole == CFG_HA_ROLE_MASTER) {
        MIM_EndStartupPerfNode(PERF_START_WORK);
        ShowProgress("\r\nCFG start work[OK]");
        return CFG_RunCompFsm(CFG_COMP_STATE_INIT, CFG_COMP_EVENT_STARTWORK_NOTIFY, pstMsg, pstLocal);
    }
    if (ucRole == CFG_HA_ROLE_STANDBY)
        PrepareForBatch(pstLocal);
    if (CFG_StartWork(uiSender, pstMsg, pstLocal) != CFG_OK) {
        CFG_DEBUG("CFG component 0x%08x start work failed\r\n", pstLocal->ThisCid);
        return CFG_ERR_BASE;
    }
    pstLocal->uiReadyTick = WATCH_ENDS;
    return CFG_OK;
}

uint32_t CFG_StartWork(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->SemaPid = uiSender;
    pstLocal->SemaCid = CFG_CommMsgSendIdGet(pstMsg);
    if (IsActiveBoard(pstLocal) && CFG_CheckEfficientSaveFeatureValue(pstLocal)) {
        // Back to normal with the first build-run.
        int iRet = setpriority(PRIO_PROCESS, 0, RESTORE_PRIORITY);
        Note("cfgSetPriorityOver", static_cast<uint32_t>(iRet));
    }
    DEP_SetCanSaveConfigPointFlag(!HasOnlyManagementNetwork(pstLocal), pstLocal);
    CMF_SystemBoxSyncEnable();
    CMF_SystemBoxSyncDisable();
    MonitorOrder(pstMsg);
    const uint32_t uiRet = HAF_SendStartWorkRsp(pstLocal->ThisCid, CFG_OK);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_WORKING, CFG_OK);
    if (uiRet) {
        CFG_DEBUG("CFG component 0x%08x cannot answer for start work\r\n", pstLocal->ThisCid);
        return CFG_ERR_SENDMSG_FAILED;
    }
    CFG_DEBUG("CFG component 0x%08x will be working now...\r\n", pstLocal->ThisCid);
    CFG_CheckEnv(pstLocal);
    return CFG_OK;
}

uint32_t CFG_Comp_StartWorkNotifyOnInit(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstMsg = static_cast<DMS_MSG *>(pvArg);
    if (!pstMsg || !puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartWork");
    MIM_BeginStartupPerfNode(CFG_STARTUP_NODE_PARTNERS);
    constexpr struct {
        uint32_t (*pfn)(CFG_LOCAL_DATA *pstLocal);
        const char *szFailure;
    } STEPS[] = {
        {CFG_SubscribeDbmsStatus, "CFG_START_WORK_SUBSCRIBE_DBMS_FAIL"},
        {CFG_SubscribeEcmStatus, "CFG_START_WORK_SUBSCRIBE_ECM_FAIL"},
        {CFG_SubscribeAdmStatus, "CFG_START_WORK_SUBSCRIBE_ADM_FAIL"},
        {[](CFG_LOCAL_DATA *pstLocal) { return CFG_RestoreAllCkpCB(1, pstLocal); },
         "CFG_START_WORK_RESTORE_CKPCB_FAIL"},
    };
    for (const auto &stStep : STEPS)
        if (uint32_t uiRet = stStep.pfn(pstLocal))
            return RefuseStart(pstMsg, uiRet, stStep.szFailure, pstLocal);
    *puiSwitch = 1;
    if (CFG_StartWork(CFG_CommMsgSendIdGet(pstMsg), pstMsg, pstLocal) == CFG_OK)
        return CFG_OK;
    CFG_DEBUG("CFG component 0x%08x start work failed\r\n", pstLocal->ThisCid);
    return CFG_ERR_BASE;
}

uint32_t CFG_OnMsgHaMsgTypeIsNewBackup(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "NewBackup");
    if (!IsActiveBoard(pstLocal))
        return Fail(CFG_ERR_COMPMSG_INVALID, "ucHaIdentity");
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_NEW_BACKUP, CFG_OK);
    CFG_DEBUG("CFG component 0x%08x receive HA message for New-Backup ... \r\n", pstLocal->ThisCid);
    if (uint32_t uiRet = HAF_SendNewBackupAck(pstLocal->ThisCid))
        return Fail(uiRet, "NewBackupAck");
    if (pstLocal->stBackupCb.BatchState != CFG_BATCH_END)
        return Fail(CFG_ERR_COMPMSG_INVALID, "BatchState");
    if (uint32_t uiRet = HAF_GetBackupCompCid(pstMsg, &pstLocal->PeerCid))
        return Fail(uiRet, "BackupCompCid");
    Report(CFG_GetPeerByteOrder(pstLocal), "PeerByteOrder");
    pstLocal->stHa.uiBatchMsgNum = 0;
    return CFG_CreatePartnerCompCocketConnect(pstLocal->PeerCid, CFG_PARTNER_CONN_CAPACITY, pstLocal);
}

uint32_t CFG_BackupConnectProc(uint32_t, uint16_t usCompState, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->PeerCompState != 0)
        return CFG_OK; // one batch for each standby
    pstLocal->PeerCompState = PEER_BATCH_STARTED;
    CFG_DEBUG("CFG component 0x%08x start to batch backup at %u state...\r\n", pstLocal->ThisCid, usCompState);
    const uint32_t uiRet = CFG_LockAllVrIfSuccessStartBatBak(pstLocal);
    if (uiRet == CFG_ERR_SYSTEM_LOCKED) {
        CFG_DEBUG("System was locked or not ready, when startting batch backup, need to wait until system unlocked."
                  "\r\n");
        return CFG_OK;
    }
    return uiRet ? Fail(uiRet, "LockAllVrIf") : CFG_OK;
}

void CFG_CheckEnv(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t CONFLICT_WAIT = 1;
    if (!getenv("QEB_CONFIGMODE_WAIT"))
        return;
    pstLocal->ConfigSchMode = CONFLICT_WAIT;
    CFG_DEBUG("The mode of configuration conflict is WAIT.");
}

#include "ha/role/step_down.h"

#include "backup/batch/batch.h"
#include "backup/exception_policy.h"
#include "backup/execute.h"
#include "backup/standby/rebuild.h"
#include "checkpoint/checkpoint_folder.h"
#include "debug/alarm/active_alarm.h"
#include "debug/log_id.h"
#include "debug/trace/packet_trace.h"
#include "file/change_record.h"
#include "file/save/automatic_save.h"
#include "file/server/periodic_backup.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/peer/access_limit.h"
#include "frame/peer/connection.h"
#include "frame/peer/cpu_limit.h"
#include "frame/peer/flow_control.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "frame/time/named_timer.h"
#include "frame/time/time_range.h"
#include "ha/partner.h"
#include "ha/role/order.h"
#include "ha/role/take_over_lock.h"
#include "ha/verification/verification.h"
#include "ha/verification/verification_database.h"
#include "ha/verification/verification_file.h"
#include "platform/model/result_table.h"
#include "platform/system/board_service.h"
#include "restore/board_state.h"
#include "restore/translation/translation.h"
#include "restore/translation/translation_task.h"
#include "session/end_session.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t STANDBY_BOARD = 2; // tag of a board's database state
constexpr uint32_t SECOND_STAGE = 4;  // level of the processor's load

// A standby was told what only the active board can do.
uint32_t RefuseOnStandby(const char *szOrder)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    const uint32_t uiBoard = EnvValue(PLT_ENV_LOCATION);
    CMF_MCReport("\r\n[%6s]<L%05u> %02u-%02u %02u:%02u:%02u:%03u (Result: 0x%08x)\r\n"
                 "--------{Slave CFG can not process %s message}\r\n",
                 "RspMsg", uiBoard, stNow.ucMonth, stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond,
                 stNow.uiMillSec, CFG_ERR_COMPMSG_INVALID, szOrder);
    CFG_DEBUG("[CFG]: I can not process %s.\r\n", szOrder);
    return CFG_OK;
}

void ResetCheckpoints(CFG_LOCAL_DATA *pstLocal)
{
    CFG_ClearAllCkpList(pstLocal);
    CFG_ClearAllCkpDir(pstLocal, 0);
    if (HasPlaceForCheckpoints(0, pstLocal))
        CFG_MakeAllCkpDirReady(pstLocal);
}

void Disconnect(uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COCKET_ADDR stPeer = CocketAddr(CFG_SUBINTF_CFG, uiPeerCid);
    CFG_MsgQueue_DestructByAppCid(&pstLocal->stMsgPool, uiPeerCid, pstLocal);
    CFG_DeleteCfgiCocketNode(&stPeer, pstLocal);
}

void ForgetDatabaseState(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_DB_STATE_REC *pstState = CFG_GetDbStateByBoardHa(STANDBY_BOARD, pstLocal);
    if (!pstState)
        return;
    const uint32_t uiBoardId = pstState->uiBoardId;
    CFG_ActiveAlarmDeleteByAlarmIdBoardId(CFG_ALARM_DBMS_DELETE_BOARD, static_cast<uint16_t>(uiBoardId), 1, 1, 0,
                                          pstLocal);
    CFG_DeleteDbStateByBoardId(uiBoardId, pstLocal);
}

// The file that an application of the lost board asked for is not wanted any more.
uint32_t EndFileRequest(uint16_t usQueueId, CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = stContext.usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    Report(CFG_DeleteMsgFromQueueByContext(usQueueId, &stContext, pstLocal), "DeleteMsgFrom");
    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal), "CFG_UnLock");
    Report(CFG_DeleteSysTempSession(usSessionId, pstLocal), "DeleteSys");
    return CFG_OK;
}

} // namespace

uint32_t CFG_OnMsgHaMsgTypeIsStopPrimary(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg)
        return CFG_ERR_COMPMSG_INVALID;
    if (!pstLocal)
        return CFG_ERR_CONSTRUCTMSG_INVALID;
    if (!IsActiveBoard(pstLocal))
        return RefuseOnStandby("MSG_HA_STOP_PRIMARY");
    CFG_DEBUG("[CFG]: MSG_HA_STOP_PRIMARY process.\r\n");
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    CFG_DestroyAllBackupTrans(pstLocal);
    Report(CFG_DelSessionOnStopPrimary(pstLocal), "DelSession");
    Report(CFG_DestroyVrCtrlInfoOnStopPrimary(pstLocal), "DestroyVr");
    CFG_StopConfigChgTrapTimer(pstLocal);
    CFG_StopDelCrapCkpTimer(pstLocal);
    MonitorOrder(pstMsg);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_STOP_PRIMARY, CFG_OK);
    CFG_AutoSaveOnStopPrimary(pstLocal);
    CFG_TrngDestroy(pstLocal);
    CFG_ClearPartnerVec(pstLocal);
    CFG_FreePkgTrcCB(pstLocal);
    ResetCheckpoints(pstLocal);
    CFG_CoUnInit(pstLocal);
    Report(CFG_CoInit(pstLocal->ThisPid, pstLocal->ThisCid, pstLocal), "CFG_CoInit");
    CFG_CpuLimitDestroy(pstLocal);
    CFG_AccessOperCpuLimitDestroy(pstLocal);
    CFG_DeactiveBackUpServerFunc(pstLocal);
    return Report(HAF_SendStopPrimaryRsp(pstLocal->ThisCid, CFG_OK), "SendStop");
}

uint32_t CFG_OnMsgHaMsgTypeIsStopWork(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StopWork");
    CFG_DEBUG("CFG component receive HA message for stop work");
    MonitorOrder(pstMsg);
    CFG_DestroyAllBackupTrans(pstLocal);
    return Report(HAF_SendStopWorkRsp(pstLocal->ThisCid, CFG_OK), "SendStopWorkRsp");
}

uint32_t CFG_OnMsgHaMsgTypeIsBackupGone(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "BackupGone");
    CFG_DEBUG("[CFG]: MSG_HA_BACKUP_GONE process.\r\n");
    if (!IsActiveBoard(pstLocal))
        return RefuseOnStandby("MSG_HA_BACKUP_GONE");
    CFG_DEBUG("Update HA backup state to %u form %u, FILE: %s, FUNC: %s, LINE: %u\r\n", CFG_HA_STATE_INVALID,
              pstLocal->stBackupCb.HaState, __FILE__, __func__, __LINE__);
    pstLocal->stBackupCb.HaState = CFG_HA_STATE_INVALID;
    pstLocal->PeerCompState = 0;
    Disconnect(pstLocal->PeerCid, pstLocal);
    MonitorOrder(pstMsg);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BACKUP_GONE, CFG_OK);
    Report(HAF_SendBackupGoneAck(pstLocal->ThisCid), "SendBackup");
    CFG_ClearResOnBackupGone(pstLocal);
    ForgetDatabaseState(pstLocal);
    CFG_ActiveAlarmProcWhenBackupGone(pstLocal);
    if (SSP_IsOnISSUStateUpgradeSlavePlane(pstLocal->uiIssuState, pstLocal->uiIssuSubState))
        CFG_ClearReqAppdbResOnBackupGone(pstLocal);
    CFG_ReportDBMsVerifyAlarmClear(pstLocal);
    CFG_MsVerifyResultFree(pstLocal);
    CFG_ReportAllFileMsVerifyAlarmClear(pstLocal);
    CFG_UpdateAbortStatusBackupGone(pstLocal);
    return CFG_OK;
}

void CFG_ClearResOnBackupGone(CFG_LOCAL_DATA *pstLocal)
{
    CFG_ProcBakBackgoneEvt(pstLocal);
    CFG_ProcCtrlFlowCompgoneEvt(pstLocal->PeerCid, pstLocal);
    if (pstLocal->stBackupCb.BatchState != CFG_BATCH_END)
        CFG_ClearBatchBakRes(CFG_ERR_BACKUP_GONE_ON_BATCH_BAK, pstLocal);
}

uint32_t CFG_ClearReqAppdbResOnBackupGone(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = OwnLogicalSystem();
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, 0, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueue");
    if (CFG_CheckValidQueue(usQueueId, pstLocal)) {
        Fail(CFG_ERR_INVALID_QUEUE_ID, "CFG_GET_QUEUE");
        return CFG_ERR_BASE;
    }
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
        if (stContext.usMsgType == CFG_APPCFGI_GET_CFGFILE && stContext.ucSubIntf == CFG_SUBINTF_APPCFG &&
            stContext.usSessionId != CFG_SESSION_NONE)
            if (uint32_t uiRet = EndFileRequest(usQueueId, stContext, pstLocal))
                return uiRet;
    return CFG_OK;
}

uint32_t CFG_OnMsgHaMsgTypeIsOverLoad(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "OverLoad");
    CFG_DEBUG("CFG component receive HA message for over load");
    MonitorOrder(pstMsg);
    return CFG_ProcOvLoad(pstMsg, pstLocal);
}

uint32_t CFG_ProcOvLoad(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiKind = 0, uiState = 0;
    if (uint32_t uiRet = SSP_OverLoadAck(pstLocal->ThisCid, pstMsg)) {
        Fail(uiRet, "OverLoadAck");
        return UINT32_MAX;
    }
    if (uint32_t uiRet = SSP_OverLoadGetType(pstMsg, &uiKind, &uiState)) {
        Fail(uiRet, "OverLoadGetType");
        return UINT32_MAX;
    }
    if ((uiKind != 1 && uiKind != 2) || (uiState != PLT_OVERLOAD_BEGINS && uiState != PLT_OVERLOAD_ENDS))
        return CFG_OK;
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_OVERLOAD, uiState);
    const bool bBegins = uiState == PLT_OVERLOAD_BEGINS;
    pstLocal->bOverLoad = bBegins;
    bBegins ? CFG_ProcCfg2DBOvLoad(pstLocal) : CFG_ProcCfg2DBUnOvLoad(pstLocal);
    CFG_SetCfgChangeRecordCpuOverloadFlag(bBegins, pstLocal);
    return CFG_OK;
}

uint32_t CFG_OnMsgHaMsgTypeCpuOverLoad(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CpuOverLoad");
    uint32_t uiLevel = 0;
    if (uint32_t uiRet = SSP_GetCpuReliOverLoadInfo(pstMsg, &uiLevel))
        return uiRet;
    const bool bSecondStage = uiLevel == SECOND_STAGE;
    if (bSecondStage != DEP_IsSSPCpuOverLoad()) {
        DEP_SetSSPCpuOverLoadState(bSecondStage);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "CPU OverLoad second-alarm %s. level = %d.",
                 bSecondStage ? "begin" : "recovery", uiLevel);
        CMF_ReportEvent(pstLocal->ThisCid, bSecondStage ? CFG_LIFE_CPU_OVERLOAD_BEGIN : CFG_LIFE_CPU_OVERLOAD_END,
                        CFG_OK);
    }
    CFG_AccessOperCpuLimitRefreshEffectConfig(pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "CPU OverLoad level = %d.", uiLevel);
    return CFG_OK;
}

// ---- What only an active board keeps

uint32_t CFG_DelSessionOnStopPrimary(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelSession");
    DropPromptLock(pstLocal);
    for (uint32_t uiFrom = 0; uiFrom < CFG_SESSION_NONE;) {
        const CFG_SESSION_CB *pstSession = DEP_GetMinSessionByCond(static_cast<uint16_t>(uiFrom));
        if (!pstSession)
            break;
        const uint16_t usSessionId = pstSession->usSsnId;
        uiFrom = usSessionId + 1u;
        CMF_RecreateRsltSeqTbl(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
        Report(CFG_DeleteSessionByID(usSessionId, pstLocal), "DeleteSession");
    }
    return CFG_OK;
}

uint32_t CFG_DestroyVrCtrlInfoOnStopPrimary(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DestroyVr");
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        RenewDomain(stVrCb, pstLocal);
    pstLocal->AdmState = 1;
    return CFG_OK;
}

// Which timer means what, and how a request ends that has waited too long.
#include "frame/entry/timer_dispatch.h"

#include <algorithm>
#include <utility>

#include "backup/batch/batch.h"
#include "backup/batch/batch_verify.h"
#include "backup/execute.h"
#include "backup/standby/standby.h"
#include "checkpoint/automatic/automatic_schedule.h"
#include "checkpoint/change_trap.h"
#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/clear/clear_pass.h"
#include "checkpoint/difference/difference_query.h"
#include "checkpoint/restore_checkpoint.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_end.h"
#include "checkpoint/rubbish_scan.h"
#include "commit/commit_request.h"
#include "commit/commit_timeout.h"
#include "commit/edit/edit_end.h"
#include "commit/trial/testrun.h"
#include "commit/validate.h"
#include "debug/address_text.h"
#include "debug/alarm/health_record.h"
#include "debug/display/queue_display.h"
#include "debug/log_id.h"
#include "debug/query/database_query.h"
#include "debug/query/information_query.h"
#include "debug/trace/packet_trace_handle.h"
#include "file/change_record.h"
#include "file/local_backup/backup_check.h"
#include "file/local_backup/local_backup.h"
#include "file/save/automatic_save.h"
#include "file/save/save_completion.h"
#include "file/save/save_detection.h"
#include "file/server/periodic_backup.h"
#include "file/startup/delete_startup.h"
#include "file/startup/node_sync.h"
#include "frame/entry/long_tick.h"
#include "frame/entry/maintenance.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/access_limit.h"
#include "frame/peer/cpu_limit.h"
#include "frame/peer/flow_control.h"
#include "frame/peer/held_message.h"
#include "frame/queue/inner_action_queue.h"
#include "frame/queue/session_hold.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/auto_save_timer.h"
#include "frame/time/named_timer.h"
#include "frame/time/time_range.h"
#include "ha/role/take_over_lock.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/smoothing/smoothing_timer.h"
#include "ha/upgrade/script_lock.h"
#include "ha/verification/location_verification.h"
#include "ha/verification/self_healing.h"
#include "ha/verification/verification.h"
#include "platform/log/mass_log.h"
#include "query/application/adm_choice.h"
#include "query/application/application_database.h"
#include "query/application/data_request.h"
#include "query/application/file_request.h"
#include "query/application/slot_persistence.h"
#include "query/difference_sync.h"
#include "query/dispatch.h"
#include "query/inner/inner_answer.h"
#include "query/test_run_abort.h"
#include "restore/board_state.h"
#include "restore/dcn.h"
#include "restore/delete_data.h"
#include "restore/replay/auto_execution.h"
#include "restore/replay/buildrun.h"
#include "restore/replay/first_buildrun.h"
#include "restore/replay/second_restore.h"
#include "restore/translation/translation_task.h"
#include "session/app_trans.h"
#include "session/candidate.h"
#include "session/config_init.h"
#include "session/config_init_all.h"
#include "session/create_session.h"
#include "session/delete_session.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock.h"
#include "session/lock/save_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "session/system_session.h"
#include "session/transaction.h"
#include "vs/config_restore.h"

namespace
{

constexpr uint32_t VS_LOCK_TIMEOUT = 50; // what agents expect when the lock of a virtual system was not got
constexpr uint8_t KIND_RELATIVE = 0, KIND_ABSOLUTE = 1;
constexpr uint8_t WAIT_MODE_BUSY = 3;

constexpr uint16_t COMMIT_BACKUP_PERSISTENT = CFG_SESSION_STATE_COMMIT_BACKUP_PERSISTENT;
constexpr uint16_t COMMIT_CHECK = CFG_SESSION_STATE_COMMIT_CHECK;
constexpr uint16_t COMMIT_EFFECT = CFG_SESSION_STATE_COMMIT_EFFECT;
constexpr uint16_t COMMIT_PERSISTENT = CFG_SESSION_STATE_COMMIT_PERSISTENT;
constexpr uint16_t COMMIT_ROLLBACK = CFG_SESSION_STATE_COMMIT_ROLLBACK;
constexpr uint16_t COMMIT_SAVE_BASECKP = CFG_SESSION_STATE_COMMIT_SAVE_BASECKP;
constexpr uint16_t DELETE_TRANS = CFG_SESSION_STATE_DELETE_TRANS;
constexpr uint16_t EDITCONFIG_DECOMPOSE = CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE;
constexpr uint16_t EDITCONFIG_ROLLBACK = CFG_SESSION_STATE_EDITCONFIG_ROLLBACK;
constexpr uint16_t EDIT_CONFIG_NOTIFY = CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY;
constexpr uint16_t EDIT_CONFIG_NOTIFY_DECOMPOSE = CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE;
constexpr uint16_t EDIT_CONFIG_NOTIFY_ROLLBACK = CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK;
constexpr uint16_t EDIT_GEN_TMPLT_CDB_BUILDRUN = CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN;
constexpr uint16_t FAILOVER = CFG_SESSION_STATE_FAILOVER;
constexpr uint16_t GEN_CDB_BUILDRUN = CFG_SESSION_STATE_GEN_CDB_BUILDRUN;
constexpr uint16_t IDLE = CFG_SESSION_STATE_IDLE;
constexpr uint16_t PRE_COMMIT = CFG_SESSION_STATE_PRE_COMMIT;
constexpr uint16_t PRE_COMMIT_DIST_APP_CES = CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES;
constexpr uint16_t PRE_COMMIT_DIST_APP_UOI = CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI;
constexpr uint16_t READY = CFG_SESSION_STATE_READY;

// Nobody waits for the query any more; the requester is answered as usual.
bool IsTextQuery(uint16_t usMsgType)
{
    return usMsgType == CFG_CFGI_BUILDRUN || usMsgType == CFG_CFGI_QUERY_STARTUP || usMsgType == CFG_CFGI_SYN_CFG_DIFF;
}

uint32_t EndQuery(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_DealwithCurrentTaskOnQuery(pstContext, pstLocal);
}

// What happens to an application's request that has waited too long.
struct AppTimeout {
    uint32_t uiMsgType;
    uint32_t (*pfn)(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
    bool bRemove; // else the handler decides
};
constexpr AppTimeout APP_TIMEOUTS[] = {
    {1, CFG_InnerConfigMsgTimeoutProc, true},    {2, CFG_AppcfgiActionMsgTimeoutProc, false},
    {3, CFG_AppcfgiQueryMsgTimeoutProc, false},  {4, CFG_GetCfgFileMsgTimeoutProc, true},
    {5, CFG_RequestAppDataMsgTimeoutProc, true}, {11, CFG_LocVerifyMsgTimeoutProc, false},
};

const CFG_TIMEOUT_ROW *FindRow(uint32_t uiEvt, const CFG_TIMEOUT_ROW *pstTbl)
{
    for (; pstTbl->pfn; ++pstTbl)
        if (pstTbl->uiEvt == uiEvt)
            return pstTbl;
    return nullptr;
}

bool Is(const DMS_MSG *pstMsg, uint8_t ucSubIntf)
{
    return CFG_CommMsgIntfGet(pstMsg) == CFG_INTF_SMP && CFG_CommMsgSubIntfGet(pstMsg) == ucSubIntf;
}

bool StillQueued(uint16_t usQueueId, const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->pstWaitQueue && usQueueId < pstLocal->QueueNum &&
           CFG_IsMsgContextInQueue(&pstLocal->pstWaitQueue[usQueueId], pstContext, pstLocal);
}

void ReportTimeout(const CFG_WAIT_MSG_BUF *pstContext)
{
    CFG_DEBUG("Message timeout process doing, SessionID: 0x%x, TransID: 0x%x, MsgType: 0x%x. \r\n",
              pstContext->usSessionId, pstContext->uiTransNo, pstContext->usMsgType);
    char szItem[16];
    snprintf(szItem, sizeof(szItem), "Intf0x%x", CFG_CommMsgRecvIIDGet(pstContext->pMsg));
    Fail(CFG_ERR_MSG_PROC_TIME_OUT, szItem);
}

// Sends the answer to a queued request to whoever sent it.
uint32_t Answer(const DMS_MSG *pstReq, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CfgiHead(pstRsp)->uiSenderId = CFG_CommMsgRecvIdGet(pstReq);
    return Report(CFG_MsgSend(CfgiHead(pstReq)->uiSenderId, pstRsp, pstLocal), "CFG_MsgSend");
}

// The session whose state tells what a queued request was doing.
uint16_t WorkingSession(const CFG_WAIT_MSG_BUF *pstContext)
{
    constexpr uint32_t DELETED_SESSION = 52;
    if (pstContext->usMsgType != CFG_CFGI_DELETE_SESSION ||
        CFG_CommMsgLenGet(pstContext->pMsg) < DELETED_SESSION + sizeof(uint16_t))
        return pstContext->usSessionId;
    uint16_t usDeleted;
    memcpy(&usDeleted, reinterpret_cast<const uint8_t *>(pstContext->pMsg) + DELETED_SESSION, sizeof(usDeleted));
    return usDeleted;
}

// The answer to a request that never got the domain's lock: who has it.
uint32_t CreateBusyRsp(const CFG_WAIT_MSG_BUF *pstContext, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                       DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = pstContext->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "EffectMode");
    if (CommitsAtOnce(*pstSession)) { // its changes would not outlive the request
        CFG_ClearCDBInfo(usSessionId, pstLocal);
        uint16_t usWaitQueue = CFG_QUEUE_NONE;
        if (CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usWaitQueue) == CFG_OK)
            CFG_DeleteMsgFromQueue(usWaitQueue, usSessionId, pstContext->uiTransNo, pstLocal);
    }
    uint32_t uiLockEvt = CFG_BUSY_NONE;
    CFG_LOCK_CB *pstLock = nullptr;
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLock) || !pstLock || pstLock->stLockList.uiCount == 0) {
        if (CFG_GetLockEventByLrVr(uiLrID, 0, &uiLockEvt, pstLocal))
            uiLockEvt = CFG_BUSY_NONE;
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_GetSysLockBusyEvt(uiLrID, 0, pstLocal));
    } else {
        CFG_GetLockEventByLrVr(uiLrID, uiVrID, &uiLockEvt, pstLocal);
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
        uint32_t uiBusyEvt = CFG_GetSysLockBusyEvt(uiLrID, uiVrID, pstLocal);
        const char *szWhy = uiBusyEvt == CFG_BUSY_NONE ? nullptr : CMF_GetSysBusyDescByEvent(uiBusyEvt);
        if (szWhy)
            SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_BUSY, "%s", szWhy);
    }
    CMF_Debugging(8, 0, "CFG", "System busy. (session %u, transaction 0x%x)", usSessionId, pstContext->uiTransNo);
    return CFG_CreateSystemBusyDesRsp(pstContext->pMsg, uiLockEvt, pstLocal, ppstRsp);
}

} // namespace

const CFG_TIMEOUT_ROW g_astCfgTimeOutMsgProcTbl[82] = {
    {CFG_TIMER_MSG_WAIT, CFG_MsgWaitTimeout},
    {CFG_TIMER_CFGCHG_TRAP, CFG_ConfigChgTrapTimeOut},
    {CFG_TIMER_TESTRUN, CFG_TestRun_TimeOut},
    {CFG_TIMER_LONGTIME, CFG_MsgLongTimeProcTimeout},
    {CFG_TIMER_BATCH_BACKUP, CFG_BatchBakTimeout},
    {CFG_TIMER_PROMPT_PRIMARY_LOCK, CFG_PromptPrimaryLockTimeout, CFG_FreePromptPrimaryVec},
    {CFG_TIMER_PKTTRC, CFG_PktTrcTimeout},
    {CFG_TIMER_UNDO_DEBUG, CFG_UndoDbgAllTimeout},
    {CFG_TIMER_TRNG_REFRESH, CFG_TrngTimerRefresh},
    {CFG_TIMER_TRNG_ONCE, CFG_TrngCfgRefresh},
    {CFG_TIMER_AUTOSAVE_DELAY, CFG_AutoSaveOnceTimeout},
    {CFG_TIMER_AUTOSAVE_CYCLE, CFG_AutoSaveCycleTimeout},
    {CFG_TIMER_GETFILE_CLEAR, CFG_ClearGetFileInfo},
    {CFG_TIMER_PKTTRC_ONE, CFG_PktTrcOneTimeout},
    {CFG_TIMER_BACKUP_RSP, CFG_ProcBakRspTimeout},
    {CFG_TIMER_BACKUP_REQ, CFG_SlaveProcBakReqTimeout},
    {CFG_TIMER_FLOWCTRL, CFG_ProcCtrlFlowTimeout},
    {CFG_TIMER_BATCH_VERIFY_REDO, CFG_BatchVerifyRedoTimeOut},
    {CFG_TIMER_SAVE_MIDRSP, CFG_SaveTimeoutMidRsp},
    {CFG_TIMER_SYSTEM_BUSY, CFG_SystemBusyTimeOut},
    {CFG_TIMER_APP_TRANS, CFG_AppTransTimeOut},
    {CFG_TIMER_SUB_TRANS, CFG_SubTransTimeOut},
    {CFG_TIMER_DBMS_DATAREADY, CFG_TimerDbmsDataready_Proc},
    {CFG_TIMER_ROLLBACK_ACTION, CFG_ActRollbackTimeOut},
    {CFG_TIMER_ROLLBACK_DIFF, CFG_ActRollbackSubTranTimeOut},
    {CFG_TIMER_ROLLBACK_SAVECKP, CFG_ActRollbackSubTranTimeOut},
    {CFG_TIMER_DEL_STALE_CKP, CFG_DelCrapCkpTimeout},
    {CFG_TIMER_SAVE_RESTORE_CKP, CFG_SaveRestoreCkpTimeout},
    {CFG_TIMER_BUILDRUN_CLI, CFG_BuildrunCliConnTimeout},
    {CFG_TIMER_SYN_FILE_TO_SLAVE, CFG_SynConfigurationFile2SlaveTimeOut},
    {CFG_TIMER_PERSIST_APPDB, CFG_PersistAppdbTimeout},
    {CFG_TIMER_CLEARPART_ACTION, CFG_ClearPartCfgTimeOut},
    {CFG_TIMER_CLEARPART_CKP, CFG_ClearPartCfgSubTranTimeOut},
    {CFG_TIMER_USER_LOCK, CFG_UserLockTimeout},
    {CFG_TIMER_DBMS_FIRST_BUILDRUN, CFG_TimerDbmsWaitFirstBuildrunStep_Proc},
    {CFG_TIMER_FIRST_BUILDRUN_LONG, CFG_TimerFirstBuildrunLong_Proc},
    {CFG_TIMER_CLI_FIRST_BUILDRUN, CFG_CliNotifyFirstBuildrunTimer_Proc},
    {CFG_TIMER_FORBID_ACTION, CFG_AutoSaveForbidTimerOutProc},
    {CFG_TIMER_QUERY_ECM, CFG_QueryEcmTimeOut},
    {CFG_TIMER_FORBID_NET2STARTUP, CFG_AutoSaveForbidTimerOutProc},
    {CFG_TIMER_FORBID_DELSTARTUP, CFG_AutoSaveForbidTimerOutProc},
    {CFG_TIMER_DELSTARTUP_MIDRSP, CFG_DelStartupTimeoutMidRsp},
    {CFG_TIMER_ROLLBACK_SAVEBASECKP, CFG_ActRollbackSubTranTimeOut},
    {CFG_TIMER_CPU_LIMIT, CFG_CpuLimitTimeOut},
    {CFG_TIMER_DB_DEBUG, CFG_DbDebugTimeout},
    {CFG_TIMER_WAIT_COMMIT, CFG_WaitCommitTimeout},
    {CFG_TIMER_AUTOSAVE_DAILY, CFG_AutoSaveDailyTimeout},
    {CFG_TIMER_DCN_PROTECT, CFG_DcnProtectTimeout},
    {CFG_TIMER_DCN_PROTECT_EVENT, CFG_DcnProtectEventTimeout},
    {CFG_TIMER_DELETE_CONFIG, CFG_ActionDeleteConfigDataTimeOut},
    {CFG_TIMER_DELETE_CONFIG_CANCEL, CFG_ActionDeleteConfigDataCancelTimeOut},
    {CFG_TIMER_LOCK_CONFIG, CFG_LockConfigTimeout},
    {CFG_TIMER_CONFIG_INIT_DELETE, CFG_ActionConfigInitDeleteTimeOut},
    {CFG_TIMER_CONFLICT_PROTECT, CFG_ConflictProtectTimeOut},
    {CFG_TIMER_UPDATE_HOLD, CFG_UpdateHoldTimeOut},
    {CFG_TIMER_DBMS_SWITCH_DATAREADY, CFG_TimerDbmsSwitchDataready_Proc},
    {CFG_TIMER_RELIABILITY_AGING, CFG_ReliabilityQueueAgingTimeOut},
    {CFG_TIMER_PATCH_RESERVED, CFG_PatchReservedTimeOut},
    {CFG_TIMER_BACKUP_SERVER_CYCLE, CFG_BackupServerCycleTimeout},
    {CFG_TIMER_SMOOTH_ADM, CFG_SmoothAdmMidRspWaitTimeOut},
    {CFG_TIMER_SMOOTH_ACTION, CFG_SmoothActionMidRspTimeOut},
    {CFG_TIMER_GET_APPFILE_WAIT, CFG_MsgGetAppFileWaitTimeout},
    {CFG_TIMER_QUERY_APPDB_TABLE, CFG_QueryAppdbTableInfoTimeoutProc},
    {CFG_TIMER_SMOOTH_RETRY, CFG_SmoothRetry},
    {CFG_TIMER_BUILDRUN_DELAY, CFG_BuildrunDelayTimeOut},
    {CFG_TIMER_CONFIG_INIT, CFG_ActionConfigInitTimeOut},
    {CFG_TIMER_CFGINITALL_PROMPT, CFG_CfgInitAllPromptTimeOut},
    {CFG_TIMER_FORBID_CLI, CFG_AutoSaveForbidTimerOutProc},
    {CFG_TIMER_DEVICE_COLLECT_LOCK, CFG_DeviceCollectLockTimeout},
    {CFG_TIMER_FIRST_SAVE_RETRY, CFG_AutoSaveFirstSaveRetryTimerOut},
    {CFG_TIMER_ECM_DATAREADY, CFG_EcmDataReadyTimeout},
    {CFG_TIMER_AUTOBAK_LOCAL, CFG_AutoBakLoc_Timeout},
    {CFG_TIMER_AUTOBAK_LOCAL_RETRY, CFG_AutoBakLoc_DelayTimeout},
    {CFG_TIMER_CYCLECKP_SAVE, CFG_CycleCkp_SaveTimeout},
    {CFG_TIMER_CYCLECKP_RETRY, CFG_CycleCkp_RetryTimeout},
    {CFG_TIMER_CYCLECKP_DELETE, CFG_CycleCkp_DeleteTimeout},
    {CFG_TIMER_CYCLECKP_NOTIFY_DBMS, CFG_CycleCkp_NotifyDbmsTimeout},
    {CFG_TIMER_MSVERIFY_ACK, CFG_ProcMsVerifyAckTimeout},
    {CFG_TIMER_MSVERIFY_RETRY, CFG_ProcMsVerifyRetryTimeout},
    {CFG_TIMER_FIRST_BUILDRUN_DELAY, CFG_TimerFirstBuildrunDelay_Proc},
    {CFG_TIMER_MSRECOVERY_RETRY, CFG_ProcMsRecoveryDBRetryTimeout},
    {CFG_TIMER_END, nullptr},
};

const CFG_TIMEOUT_ROW g_astCfgTimeOutMsgProcTbl2[18] = {
    {CFG_TIMER_SMOOTH_PROGRESS, CFG_SmoothReportProgressTimeOut},
    {CFG_TIMER_SMOOTH_DAILY, CFG_SmoothAutoDailyDetectTimeOut},
    {CFG_TIMER_ACCESS_CPU_LIMIT, CFG_AccessOperCpuLimitTimeOut},
    {CFG_TIMER_MASSLOG, CFG_MassLogSuppressTimeOut},
    {CFG_TIMER_LOCK_SAVE, CFG_LockSaveExclusiveTimeOut},
    {CFG_TIMER_PADS_MUTEX, CFG_PADS_MutexInfoTimeOut},
    {CFG_TIMER_2ND_RESTORE_STEP, CFG_Timer2ndRestoreStep_Proc},
    {CFG_TIMER_2ND_RESTORE_LONG, CFG_Timer2ndRestoreLong_Proc},
    {CFG_TIMER_CMF_LOCK, CFG_TimerCmfLock_Proc},
    {CFG_TIMER_FILELOG, CFG_CmfFileLogSuppressTimeOut},
    {CFG_TIMER_DB_BACKUP_CHECK, CFG_DBBackupCheckTimeOut},
    {CFG_TIMER_VERIFY_DB, CFG_VerifyDBTimeOut},
    {CFG_TIMER_CFG2DB_OVERLOAD, CFG_Cfg2DBOvLoadTimeOut},
    {CFG_TIMER_CFG2DB_STATUS, CFG_UpdateCfg2DBStatusTimeOut},
    {CFG_TIMER_INNERACT_MAINTAIN, CFG_MaintainingInnerActMsg},
    {CFG_TIMER_RECCHG_SAVE, CFG_RecChg_SaveTimeout},
    {CFG_TIMER_TESTRUN_BROADCAST, CFG_TestRunBroadCast_TimeOut},
    {CFG_TIMER_END, nullptr},
};

const CFG_WAIT_TIMEOUT_ROW g_astCfgMsgWaitTimeOutProcTbl[53] = {
    {CFG_CFGI_QUERY_STARTUP, IDLE, EndQuery},
    {CFG_CFGI_BUILDRUN, IDLE, EndQuery},
    {CFG_CFGI_COMMIT, READY, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, PRE_COMMIT, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, COMMIT_EFFECT, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, COMMIT_SAVE_BASECKP, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, COMMIT_PERSISTENT, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, COMMIT_BACKUP_PERSISTENT, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, COMMIT_ROLLBACK, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, COMMIT_CHECK, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, PRE_COMMIT_DIST_APP_CES, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_COMMIT, PRE_COMMIT_DIST_APP_UOI, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_SAVE, IDLE, CFG_SaveMsgTimeoutProc},
    {CFG_CFGI_SAVE, READY, CFG_SaveMsgTimeoutProc},
    {CFG_CFGI_SAVE_APPDB, IDLE, CFG_SaveAppdbMsgTimeoutProc},
    {CFG_CFGI_SAVE_APPDB, READY, CFG_SaveAppdbMsgTimeoutProc},
    {CFG_CFGI_AUTO_EXEC, READY, CFG_AutoExecMsgTimeoutProc},
    {CFG_CFGI_BUILDRUN_RESTORE, READY, CFG_BuildrunRestoreMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, READY, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, EDITCONFIG_DECOMPOSE, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, EDITCONFIG_ROLLBACK, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, GEN_CDB_BUILDRUN, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, EDIT_CONFIG_NOTIFY, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, EDIT_CONFIG_NOTIFY_DECOMPOSE, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, EDIT_CONFIG_NOTIFY_ROLLBACK, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, EDIT_GEN_TMPLT_CDB_BUILDRUN, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, PRE_COMMIT, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, COMMIT_EFFECT, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, COMMIT_SAVE_BASECKP, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, COMMIT_PERSISTENT, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, COMMIT_BACKUP_PERSISTENT, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, COMMIT_ROLLBACK, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, COMMIT_CHECK, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, PRE_COMMIT_DIST_APP_CES, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_EDIT_CONFIG, PRE_COMMIT_DIST_APP_UOI, CFG_CommitMsgTimeoutProc},
    {CFG_CFGI_BATCHBAK_VERIFY, FAILOVER, CFG_VerifySlaveMsgTimeoutProc},
    {CFG_CFGI_ACTION, IDLE, CFG_ActionMsgTimeoutProc},
    {CFG_CFGI_ACTION, READY, CFG_ActionMsgTimeoutProc},
    {CFG_CFGI_UPDATE, READY, CFG_UpdateMsgTimeoutProc},
    {CFG_CFGI_UPDATE, DELETE_TRANS, CFG_UpdateMsgTimeoutProc},
    {CFG_CFGI_DISCARD, DELETE_TRANS, CFG_DiscardMsgTimeoutProc},
    {CFG_CFGI_DELETE_TRANS, DELETE_TRANS, CFG_DelTransMsgTimeoutProc},
    {CFG_CFGI_VS_RESTORE, READY, CFG_VsConfigRestoreWaitLockTimeoutProc},
    {CFG_CFGI_SYN_CFG_DIFF, IDLE, CFG_SynCfgDiffConfigMsgTimeoutProc},
    {CFG_CFGI_DELETE_SESSION, FAILOVER, CFG_DelSessionMsgTimeoutProc},
    {CFG_CFGI_DELETE_SESSION, IDLE, CFG_ParkedDelSsnTimeoutProc},
    {CFG_CFGI_DISCARD_EDIT, EDITCONFIG_ROLLBACK, CFG_EditConfigMsgTimeoutProc},
    {CFG_CFGI_VALIDATE, READY, CFG_ValidateMsgLockTimeoutProc},
    {CFG_CFGI_VALIDATE, READY, CFG_ValidateMsgTimeoutProc}, // the row before it wins
    {CFG_CFGI_VALIDATE, PRE_COMMIT, CFG_ValidateMsgTimeoutProc},
    {CFG_CFGI_VALIDATE, COMMIT_CHECK, CFG_ValidateMsgTimeoutProc},
    {0, 34, nullptr},
    {85, 0, nullptr},
};

uint32_t CFG_TimeOutMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLen = CFG_CommMsgLenGet(pstMsg);
    if (uiLen < sizeof(CFG_TIMER_MSG))
        return Fail(CFG_ERR_COMPMSG_INVALID, "TimeOut");
    auto *pstTimer = reinterpret_cast<const CFG_TIMER_MSG *>(pstMsg);
    if (pstTimer->ucKind == KIND_ABSOLUTE) {
        CFG_DEBUG("CFG component receive an absolute timer message.");
        return CFG_ERR_COMPMSG_UNKNOWN;
    }
    if (pstTimer->ucKind != KIND_RELATIVE) {
        CFG_DEBUG("CFG component receive an unknown timer message, ucMsgType = %u \r\n", pstTimer->ucKind);
        return Fail(CFG_ERR_COMPMSG_UNKNOWN, "TimeOut");
    }
    uint32_t uiNum = std::min<uint32_t>(pstTimer->uiNum, (uiLen - sizeof(CFG_TIMER_MSG)) / sizeof(CFG_TIMER_MSG_REC));
    uint32_t uiRet = CFG_OK;
    for (uint32_t n = 0; n < uiNum; ++n) {
        CFG_TIMER_MSG_REC stRec = pstTimer->astRec[n];
        if (stRec.uiTimerName == CFG_TIMER_NAME_FILELOG &&
            stRec.ullMsgPara == reinterpret_cast<uint64_t>(CMF_FileLog_GetMng())) {
            CFG_CmfFileLogSuppressTimeOut(nullptr, pstLocal);
        } else if (CFG_TimerIsRegiste(stRec.pstPara, pstLocal)) {
            uiRet = CFG_TimerEvtProc(stRec.uiTimerName, stRec.pstPara, pstLocal);
            if (uiRet)
                CFG_DEBUG("\r\nCFG WARRING:CFG_TimeOutMsgProc ret=0x%08x \r\n", uiRet);
        } else {
            CFG_DEBUG("CFG receive a timer message without registe,TimeName=0x%x", stRec.uiTimerName);
        }
    }
    return uiRet;
}

uint32_t CFG_TimerEvtProc(uint32_t uiTimerName, CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara)
        return CFG_ERR_PARA_NULLPTR;
    if (pstPara->uiTimerName != uiTimerName) // stopped or started again since
        return Fail(CFG_ERR_COMPMSG_UNKNOWN, "uiTimerTransNo");
    CFG_TIMEOUT_HANDLER pfnHandler = CFG_GetTimeOutHandler(pstPara->uiEvt, pstLocal);
    return Report(pfnHandler ? pfnHandler(pstPara, pstLocal) : CFG_ERR_COMPMSG_UNKNOWN, "pfTimeOutProcFunc");
}

CFG_TIMEOUT_HANDLER CFG_GetTimeOutHandler(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_TIMEOUT_ROW *pstTbl : {g_astCfgTimeOutMsgProcTbl, g_astCfgTimeOutMsgProcTbl2})
        if (CFG_TIMEOUT_HANDLER pfnHandler = CFG_GetTimeOutHandlerExt(uiEvt, pstTbl))
            return pfnHandler;
    return CFG_GetTimeOutHandlerExt_HOOK(uiEvt, pstLocal);
}

CFG_TIMEOUT_HANDLER CFG_GetTimeOutHandlerExt(uint32_t uiEvt, const CFG_TIMEOUT_ROW *pstTbl)
{
    const CFG_TIMEOUT_ROW *pstRow = FindRow(uiEvt, pstTbl);
    return pstRow ? pstRow->pfn : nullptr;
}

CFG_TIMEOUT_FREE CFG_GetTimeOutFreeHandleExt(uint32_t uiEvt, const CFG_TIMEOUT_ROW *pstTbl)
{
    const CFG_TIMEOUT_ROW *pstRow = FindRow(uiEvt, pstTbl);
    return pstRow ? pstRow->pfnFree : nullptr;
}

uint32_t CFG_MsgWaitTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG("Message timeout process start... \r\n");
    auto *pstContext = TimerOwner<CFG_WAIT_MSG_BUF>(pstPara);
    if (!pstContext || !pstContext->pMsg || !StillQueued(pstContext->stWaitPara.usQueueID, pstContext, pstLocal))
        return Fail(CFG_ERR_PARA_INVALID, "pstWaitMsgBuf");
    const DMS_MSG *pstReq = pstContext->pMsg;
    uint16_t usQueueId = pstContext->stWaitPara.usQueueID;
    ReportTimeout(pstContext);

    if (Is(pstReq, CFG_SUBINTF_APPCFG)) {
        CFG_ExecAppcfgiMsgWaitTimeOutProc(pstContext, usQueueId, pstLocal);
        return CFG_OK;
    }
    if (CFG_IsEditPipeMsgContext(pstContext, pstLocal)) {
        DMS_MSG *pstRsp =
            CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_SYSTEM_BUSY, pstLocal);
        if (pstRsp)
            Answer(pstReq, pstRsp, pstLocal);
    } else if (Is(pstReq, CFG_SUBINTF_CFG)) {
        uint32_t uiHandled = 0;
        CFG_ExecMsgWaitTimeOutProc(pstContext, &uiHandled, pstLocal);
        // Also a handler that does not say so may have ended the request.
        if (uiHandled || !StillQueued(usQueueId, pstContext, pstLocal))
            return CFG_OK;
        CFG_SendWaitTimeOutMsg(pstContext, usQueueId, pstLocal);
    }
    if (StillQueued(usQueueId, pstContext, pstLocal))
        CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    CFG_DEBUG("Message timeout process end. \r\n");
    return CFG_OK;
}

uint32_t CFG_ExecMsgWaitTimeOutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(WorkingSession(pstContext), &usState, pstLocal);
    // Some are served in every state, and end alike in all; a deletion when the session has begun to end, or before.
    if (IsTextQuery(pstContext->usMsgType) ||
        (pstContext->usMsgType == CFG_CFGI_DELETE_SESSION && usState != CFG_SESSION_STATE_FAILOVER))
        usState = IDLE;
    CFG_WAIT_TIMEOUT_HANDLER pfnHandler =
        CFG_GetMsgWaitTimeOutHandler(pstContext->usMsgType, usState, g_astCfgMsgWaitTimeOutProcTbl, pstLocal);
    if (pfnHandler)
        return pfnHandler(pstContext, puiHandled, pstLocal);
    CFG_DEBUG("A timeout event occurred with no Proc-Handler, MsgType:%u, SsnState:%u\r\n", pstContext->usMsgType,
              usState);
    return CFG_OK;
}

CFG_WAIT_TIMEOUT_HANDLER CFG_GetMsgWaitTimeOutHandler(uint16_t usMsgType, uint16_t usState,
                                                      const CFG_WAIT_TIMEOUT_ROW *pstTbl, CFG_LOCAL_DATA *)
{
    constexpr uint16_t END = 85;
    for (; pstTbl->usMsgType != END; ++pstTbl)
        if (pstTbl->usMsgType == usMsgType && pstTbl->usState == usState)
            return pstTbl->pfn;
    return nullptr;
}

uint32_t CFG_ExecAppcfgiMsgWaitTimeOutProc(CFG_WAIT_MSG_BUF *pstContext, uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    for (const AppTimeout &stRow : APP_TIMEOUTS) {
        if (stRow.uiMsgType != pstContext->usMsgType)
            continue;
        uint32_t uiRet = stRow.pfn(pstContext, pstLocal);
        CFG_DEBUG("CFG_ExecAppcfgiMsgWaitTimeOutProc ret = %u", uiRet);
        if (stRow.bRemove && uiRet != CFG_INFO_WAIT_PROLONGED && StillQueued(usQueueId, pstContext, pstLocal))
            CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        return uiRet;
    }
    return CFG_ERR_PARA_INVALID;
}

uint32_t CFG_SendWaitTimeOutMsg(CFG_WAIT_MSG_BUF *pstContext, uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    const DMS_MSG *pstReq = pstContext->pMsg;
    uint16_t usSessionId = pstContext->usSessionId, usExcludeQueue = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    uint32_t uiRet = pstSession ? DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal) : CFG_OK;
    if (uiRet)
        return Fail(uiRet, "GetDomainID");
    if (pstSession)
        CFG_GetExcludeQueueID(uiLrID, uiVrID, pstLocal, &usExcludeQueue);

    DMS_MSG *pstRsp = nullptr;
    bool bLockWanted = pstSession && usExcludeQueue != CFG_QUEUE_NONE && usQueueId == usExcludeQueue &&
                       (DEP_IsSessionInWaitMode(usSessionId) ||
                        (pstContext->usMsgType == CFG_CFGI_EDIT_CONFIG && pstSession->usState == READY));
    if (pstContext->usMsgType == CFG_CFGI_LOCK_VR_CONFIG) {
        CMF_Diag(pstLocal->ThisCid, VS_LOCK_TIMEOUT, "onephase timeout proc");
        uiRet = CFG_CreateMsgTimeOutRsp(pstReq, VS_LOCK_TIMEOUT, pstLocal, &pstRsp);
    } else if (bLockWanted) {
        CFG_DEBUG("The msg time out, SessionID = %u, WaitMode = %u\r\n", usSessionId, pstSession->ucWaitMode);
        uiRet = CreateBusyRsp(pstContext, uiLrID, uiVrID, pstLocal, &pstRsp);
    } else { // also when the session has gone meanwhile: its agent still waits
        const uint32_t uiWhy = !pstSession                                ? CFG_ERR_SESSION_IS_NOT_EXIST
                               : pstSession->ucWaitMode == WAIT_MODE_BUSY ? CFG_ERR_SYSTEM_BUSY
                                                                          : CFG_ERR_MSG_PROC_TIME_OUT;
        uiRet = CFG_CreateMsgTimeOutRsp(pstReq, uiWhy, pstLocal, &pstRsp);
    }
    return uiRet ? Fail(uiRet, "WaitTimeOutRsp") : Answer(pstReq, pstRsp, pstLocal);
}

uint32_t CFG_MsgGetAppFileWaitTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal || !pstPara->ullOwner)
        return CFG_ERR_PARA_NULLPTR;
    CFG_DEBUG("Message timeout process start... \r\n");
    auto *pstEntry = TimerOwner<CFG_WAIT_MSG_BUF>(pstPara);
    if (!pstEntry->pMsg)
        return CFG_ERR_PARA_INVALID;
    ReportTimeout(pstEntry);
    uint16_t usSessionId = pstEntry->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal);
    if (!uiRet)
        uiRet = CFG_UnLock(uiLrID, uiVrID, usSessionId, 2, pstLocal);
    if (uiRet)
        Fail(uiRet, "UnLock");
    if ((uiRet = CFG_DeleteSysTempSession(usSessionId, pstLocal)))
        Fail(uiRet, "DelTempSsn");
    if ((uiRet = CFG_RemoveAppdbMsg_FromMsgList(pstEntry, pstLocal)))
        Fail(uiRet, "RemoveAppdbMsg");
    CFG_DEBUG("Message timeout process end. \r\n");
    return CFG_OK;
}

void CFG_DestroyTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTimer)
        return;
    if (pstTimer->hTimer)
        Report(CFG_RelTimerStop(&pstTimer->hTimer, &pstTimer->stPara, pstLocal), "RelTimerStop");
    pstTimer->hTimer = 0;
    void *pvOwner = reinterpret_cast<void *>(std::exchange(pstTimer->stPara.ullOwner, 0));
    if (!pvOwner)
        return;
    if (CFG_TIMEOUT_FREE pfnFree = CFG_GetTimeOutFreeHandle(pstTimer->stPara.uiEvt, pstLocal))
        pfnFree(pvOwner, pstLocal);
    else
        FreeBlock(pvOwner);
}

CFG_TIMEOUT_FREE CFG_GetTimeOutFreeHandle(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_TIMEOUT_ROW *pstTbl : {g_astCfgTimeOutMsgProcTbl, g_astCfgTimeOutMsgProcTbl2})
        if (CFG_TIMEOUT_FREE pfnFree = CFG_GetTimeOutFreeHandleExt(uiEvt, pstTbl))
            return pfnFree;
    return CFG_GetTimeOutFreeHandleExt_Hook(uiEvt, pstLocal);
}

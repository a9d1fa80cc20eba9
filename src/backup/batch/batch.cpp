/*
 * Runs the batch backup that brings a standby board to this board's configuration, from the first
 * lock to the answer that it is ready or has failed. CFG_LockAllVrIfSuccessStartBatBak checks for
 * running saves, takes a shared lock, starts the time-out and then either saves first or goes
 * straight on; a save resumes the batch through CFG_BatchBackSaveFinish. The copy is one backup
 * transaction, filled by the compose function from a table and ended by the notify function.
 * BatchState, bBatchSaveRuns and uiBatchTransId in stBackupCb carry the progress between these
 * calls, and CFG_ClearBatchBakRes winds up a failed batch.
 */
#include "backup/batch/batch.h"

#include <span>
#include <utility>

#include "backup/batch/batch_item.h"
#include "backup/batch/batch_verify.h"
#include "backup/execute.h"
#include "backup/step_trace.h"
#include "debug/log_id.h"
#include "debug/system_box.h"
#include "file/inner_transaction.h"
#include "file/save/save.h"
#include "file/save/save_completion.h"
#include "file/startup/point_base.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/queue/message_context.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/named_timer.h"
#include "ha/role/batch_end.h"
#include "ha/role/self_failure.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade.h"
#include "platform/database/figures.h"
#include "platform/database/running.h"
#include "platform/helpers/comparison.h"
#include "platform/log/box.h"
#include "platform/model/point.h"
#include "restore/dcn.h"
#include "restore/translation/translation_restore.h"
#include "session/config_init_all.h"
#include "session/lock/lock.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t BOX_LOCK[] = {32, 21, 56, 19, 18, 33, 11, 16, 17, 47, 4, 75};
constexpr uint32_t BOX_END[] = {32, 0, 56, 19, 18, 33};
// Ten minutes for the transaction of the copy, twenty while an upgrade runs. This limit is
// separate from the batch timer that is started before the save.
constexpr uint32_t COPY_MS = 600000, COPY_MS_IN_UPGRADE = 1200000;

// The changes of BatchState here go through this function, so that each leaves a line in the
// diagnosis. The line is written first and names the new state; the old one has to be read from
// the line before.
void SetState(uint8_t ucState, const char *szWhat, CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[BatchBackupState] %s CFGBakState=%u.", szWhat, ucState);
    pstLocal->stBackupCb.BatchState = ucState;
}

// The default argument is evaluated where WriteBox is called, so the box shows the caller's file,
// line and function. A wrapper around it would have to pass its own location on.
void WriteBox(uint32_t uiResult, const char *szLabel, std::span<const uint32_t> words,
              std::source_location at = std::source_location::current())
{
    CMF_SystemBoxSyncEnable();
    CMF_WriteBoxOnFailure(at.file_name(), at.line(), at.function_name(), CFG_BOX_MODULE, uiResult, "%s", szLabel);
    CMF_WriteDebugInfoToBox(uiResult, static_cast<uint32_t>(words.size()), words.data());
    CMF_SystemBoxSyncDisable();
}

// The batch begins when somebody has unlocked what is in its way.
void TryAgainLater(uint32_t uiLrID, const char *szWhat, CFG_LOCAL_DATA *pstLocal)
{
    // The state becomes CFG_BATCH_TODO when the retry message is queued. If queueing fails, the
    // state stays as it was, since no message will come to take the batch up again.
    if (uint32_t uiRet = CFG_SendLockMsg2Self(uiLrID, 0, pstLocal))
        Fail(uiRet, "Add2QErr");
    else
        SetState(CFG_BATCH_TODO, szWhat, pstLocal);
}

// Points that the running database is ahead of the saved one would be lost to the standby. Where another
// configuration was chosen for the next start, or none, there are none: the standby starts as this board does.
bool StartSaveFirst(CFG_LOCAL_DATA *pstLocal)
{
    // A save started for an earlier batch is still at work. No second one is started; putting the
    // state back to CFG_BATCH_SAVEBATCH is enough for CFG_BatchBackSaveFinish to go on with this
    // batch.
    if (pstLocal->stBackupCb.bBatchSaveRuns) {
        SetState(CFG_BATCH_SAVEBATCH, "VERIFY_HA_ROLE.", pstLocal);
        return true;
    }
    if (IsUpgrading(pstLocal) || !DoesNextStartContinue(pstLocal))
        return false;
    // Both ids start at 0, and PLT_ERR_NO_POINT is taken as a normal result. With base 40 and last
    // 40 nothing is unsaved and the copy can start at once; with last 42 a save comes first.
    // Another error also leads to the save, because the ids then prove nothing.
    uint32_t uiBase = 0, uiLast = 0;
    const uint32_t uiRet = CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    if ((uiRet == CFG_OK || uiRet == PLT_ERR_NO_POINT) && uiLast <= uiBase)
        return false;
    CFG_SAVE_REC stRec{};
    stRec.ucSaveType = CFG_SAVE_BEFORE_BATCH;
    stRec.ucWholeConfig = 1;
    const uint32_t uiSaveRet = CFG_StartSaveMtnTransWithPrivate(&stRec, CFG_BatchBackSaveFinish, nullptr, pstLocal);
    CMF_DiagLogBootEvent("Batch backup save", "Start save, DBDiff entirety result:0x%x, base:%u last:%u", uiRet, uiBase,
                         uiLast);
    // A save that can't be started doesn't stop the batch: false sends the caller on to the copy.
    if (uiSaveRet) {
        Fail(uiSaveRet, "BatchBackupSave");
        return false;
    }
    // Set once the save has really started. CFG_BatchBackSaveFinish clears it, and so does the
    // batch time-out.
    pstLocal->stBackupCb.bBatchSaveRuns = 1;
    SetState(CFG_BATCH_SAVEBATCH, "VERIFY_HA_ROLE.", pstLocal);
    return true;
}

// Chooses between copying the data at once and verifying first. Verification makes sense where the
// running database equals what the next start would load; a difference, an upgraded standby or the
// DCN protect mode each lead straight to the copy, even if the other two conditions would allow
// verification.
uint32_t StartCopy(CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsRDBSame2NextStartupFile(pstLocal) || IsStandbyUpgraded(pstLocal) ||
        pstLocal->DcnStartupMode == CFG_DCN_PROTECT)
        return CFG_StartBatchBackupData(1, pstLocal);
    return CFG_StartBatchBackupVerify(pstLocal);
}

void SetHaState(uint8_t ucState, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Update HA backup state to %u form %u, FILE: %s, FUNC: %s, LINE: %u\r\n", ucState,
              pstLocal->stBackupCb.HaState, __FILE__, __func__, __LINE__);
    pstLocal->stBackupCb.HaState = ucState;
}

} // namespace

// Writes a trace text with board, time and result. The answer itself goes out through
// CFG_SendBackupReady, so this text also appears for a standby that is gone and gets no answer.
void ReportBackupReady(uint32_t uiResult)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    const uint32_t uiBoard = EnvValue(PLT_ENV_LOCATION);
    CMF_MCReport("\r\n[%6s]<L%05u> %02u-%02u %02u:%02u:%02u:%03u (Result: 0x%08x)\r\n"
                 "--------{CFG send backup ready response to SEM}\r\n",
                 "RspMsg", uiBoard, stNow.ucMonth, stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond,
                 stNow.uiMillSec, uiResult);
}

// ---- How a batch begins

uint32_t CFG_LockAllVrIfSuccessStartBatBak(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartBatBak");
    // A second trigger during a batch counts as success and must not take another lock or restart
    // the timer. States 3, 4 and 6 count as running; 2 (to do) and 5 (ended) let a new batch
    // begin.
    if (IsBatchRunning(pstLocal->stBackupCb))
        return CFG_OK;
    // Looked at before the lock is taken, so that a batch which has to wait holds nothing
    // meanwhile.
    if (!CFG_CheckCanDoBatchBackup(pstLocal)) {
        TryAgainLater(pstLocal->uiLrID, "LockAllVr unsuccess.", pstLocal);
        return CFG_ERR_SYSTEM_LOCKED;
    }
    if (uint32_t uiRet = CFG_LockForBatchBak(pstLocal->uiLrID, pstLocal))
        return uiRet;
    CFG_DEBUG(" [CFG HA] Batchbak lock end.\r\n ");
    // The timer runs before the save starts, so its time covers the save as well as the copy. From
    // here on the lock is held, and a failure has to go through CFG_ClearBatchBakRes to give it
    // back.
    uint32_t uiRet = CFG_StartBatchBakTimer(pstLocal);
    // With a save under way this returns success although nothing has been copied yet; the lock
    // and the timer stay in place until the save's callback continues.
    if (!uiRet && StartSaveFirst(pstLocal))
        return CFG_OK;
    if (!uiRet && (uiRet = StartCopy(pstLocal)))
        LogTrouble(uiRet, "BatchBackupData", pstLocal);
    if (uiRet)
        CFG_ClearBatchBakRes(uiRet, pstLocal);
    return uiRet;
}

bool CFG_CheckCanDoBatchBackup(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    if (pstLocal->CompState < CFG_COMP_STATE_ADM_DATA_READY_WAIT) {
        CFG_DEBUG("[CFG_HA][CFG_CheckCanDoBatchBackup] system was not ready, uiLrID == %d, uiVrID == %d\r\n", uiLrID,
                  0);
        return false;
    }
    // The DBMS component's flag falls before the file is in place, and a batch would carry the old one.
    if (IsSaveRunning(pstLocal))
        return false;
    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0;
    CMF_VS_CONTAINER *pstList = nullptr;
    // If the list of virtual systems can't be read, the batch is not held back. The check for a
    // save of this component has already been passed at this point.
    if (CFG_GetRDBID(uiLrID, 0, &uiRdbId, pstLocal) ||
        CMF_GetVsContainerListFromDB(CFG_DB_NONE, uiRdbId, &uiNum, &pstList))
        return true;
    Block<CMF_VS_CONTAINER> owned(pstList);
    for (uint32_t uiNo = 0; uiNo < uiNum; ++uiNo) {
        uint32_t uiSaves = 0;
        // A virtual system whose flag can't be read is skipped like one with no save; a count
        // above zero in one of them is enough to refuse.
        if (DEP_GetDoingSaveOpFlag(uiLrID, pstList[uiNo].uiVsId, &uiSaves) || !uiSaves)
            continue;
        CFG_DEBUG("[CFG_HA][CFG_CheckCanDoBatchBackup] The device is saving the configuration file, uiLrID == %d, "
                  "uiVrID == %d\r\n",
                  uiLrID, pstList[uiNo].uiVsId);
        return false;
    }
    return true;
}

uint32_t CFG_LockForBatchBak(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG(" [CFG HA] Batchbak lock start...\r\n ");
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[BatchBackupState] Batchbak lock start.");
    CFG_LOCK_REQ stReq{};
    // The lock belongs to no session. CFG_ClearBatchBakRes releases it with the same
    // CFG_SESSION_NONE, so the two have to change together.
    stReq.SsnID = CFG_SESSION_NONE;
    stReq.Type = CFG_LOCK_SHARED;
    stReq.Evt = CFG_ERR_IS_BATCH_BAK_LOCK;
    stReq.IsWait = 1;
    const uint32_t uiRet = CFG_Lock(uiLrID, 0, &stReq, pstLocal);
    switch (uiRet) {
    case CFG_OK:
        return CFG_OK;
    // These three results mean that somebody else holds the configuration: a retry is queued and
    // the caller gets one common code, CFG_ERR_SYSTEM_LOCKED. Other errors are passed on as they
    // are and queue no retry.
    case CFG_ERR_SYSTEM_LOCKED:
    case CFG_ERR_OTHER_USER_LOCK:
    case CFG_ERR_IS_LOCK_CONFIG:
        CFG_DEBUG("[CFG_HA][CFG_LockAllVr] system was locked, uiLrID == %d, uiVrID == %d\r\n", uiLrID, 0);
        WriteBox(uiRet, "CFG_BATCHBACKUP_LOCK", BOX_LOCK);
        TryAgainLater(uiLrID, "Update Batch Backup Data.", pstLocal);
        return CFG_ERR_SYSTEM_LOCKED;
    default:
        WriteBox(uiRet, "CFG_BATCHBACKUP_OTHER", BOX_LOCK);
        return Fail(uiRet, "CFG_Lock");
    }
}

uint32_t CFG_SendLockMsg2Self(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t VALUE = sizeof(uint32_t);
    // Room for one block: its head and a value of 4 bytes. The retry travels as a verification
    // request of this component to itself, and the CFG_BATCH_OPER_RETRY block marks it as a retry.
    Msg msg(NewOwnRequest(CFG_CFGI_BATCHBAK_VERIFY, CFG_SESSION_NONE, 1, sizeof(CFG_CFGI_BLOCK) + VALUE, pstLocal));
    if (!msg)
        return Fail(CFG_ERR_MALLOC_FAILED, "LockMsg2Self");
    CfgiHead(msg.get())->uiTransNo = 0;
    OwnBlocks(msg.get()).Add(CFG_BATCH_OPER_RETRY, VALUE);
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetShareQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetShareQueue");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // The message waits in the shared queue with CFG_BATCH_LOCK_WAIT_MS as its limit. The context
    // that comes back isn't needed here.
    return Report(CFG_Insert2Queue(msg.get(), pstLocal, usQueueId, CFG_BATCH_LOCK_WAIT_MS, &pstContext),
                  "Insert2Queue");
}

void CFG_BatchBackSaveFinish(void *, DMS_MSG **, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    // Cleared before the state is looked at, so that a save which outlived its batch doesn't make
    // the next one wait. The save's own result isn't used: StartCopy compares the database with
    // the startup file again and copies if they differ.
    pstLocal->stBackupCb.bBatchSaveRuns = 0;
    // Its batch was cleared when the standby went. The next standby's would have waited for this save.
    if (pstLocal->stBackupCb.BatchState != CFG_BATCH_SAVEBATCH) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_BACKUP_GONE_ON_BATCH_BAK,
                 "In CFG_BatchBackSaveFinish backup gone after save finish.");
        return;
    }
    if (uint32_t uiRet = StartCopy(pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "BatchBackSaveFinish Exception.");
        CFG_ClearBatchBakRes(uiRet, pstLocal);
    }
}

bool CFG_IsRDBSame2NextStartupFile(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    if (!CFG_VsConfigIsSame2NextStartup(uiLrID, 0, pstLocal)) {
        // It may still be what the start has made of the saved file and the points behind it.
        const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, 0, pstLocal);
        // Without a control block, or under a policy that doesn't save each commit, the answer is
        // no. Otherwise the current id must be the one the restore went to: with uiRestorePointTo
        // 812, an id of 812 still counts as the same and 813 doesn't.
        if (!pstVrCb || !SavesEachCommit(pstLocal->stPolicy) ||
            DEP_VsConfigIDGet(uiLrID, 0) != pstVrCb->uiRestorePointTo)
            return false;
    }
    DEP_VS_LIST stList{};
    // Detached virtual systems are compared one by one, and a single difference decides. An
    // unreadable list also counts as different, which leads StartCopy to the copy instead of the
    // verification.
    if (uint32_t uiRet = DEP_VslistGetByVsMode(CFG_VS_MODE_DETACHED, &stList, pstLocal)) {
        Fail(uiRet, "VslistGet");
        return false;
    }
    Block<uint32_t> owned(stList.puiVsId);
    for (uint32_t uiNo = 0; uiNo < stList.uiCount; ++uiNo)
        if (!CFG_VsConfigIsSame2NextStartup(uiLrID, stList.puiVsId[uiNo], pstLocal))
            return false;
    return true;
}

uint32_t CFG_StartBatchBackupData(uint32_t uiCopyRdb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Start Batch Backup Data.");
    SetState(CFG_BATCH_START, "BatchBackup start.", pstLocal);
    // uiCopyRdb travels as the handle of the event and reaches the compose functions as pvHandle.
    // The transaction's id goes to uiBatchTransId, where CFG_ClearBatchBakRes finds it if the
    // batch has to be broken off.
    const uint32_t uiRet = CFG_ExecBackupNew(CFG_SESSION_NONE, CFG_BAKEVT_BATCH, CFG_BakHandle(uiCopyRdb),
                                             IsUpgrading(pstLocal) ? COPY_MS_IN_UPGRADE : COPY_MS,
                                             &pstLocal->stBackupCb.uiBatchTransId, pstLocal);
    return NoWholeCopy(Report(uiRet, "BATCH_BACKUP")); // the full disk is this board's
}

// ---- What it carries

CFG_BAK_COMPOSE_FN *const g_CfgBakBatchBackupFuncTbl[CFG_BATCH_ITEM_NUM] = {
    CFG_BakMasterInfo,
    CFG_Bakevt_IssuStateCompose,
    CFG_BakRdbConfiguration,
    CFG_BakVsContext,
    CFG_BakLastMasterAtom,
    CFG_BakAllUserSession,
    CFG_BakConfigId,
    CFG_BakSynLrContext,
    CFG_BakConfigurationFile,
    CFG_BakConfigurationPoint,
    CFG_BakActiveAlarmAll,
    CFG_BakCpuLimit,
    CFG_BakDeleteConfigDataState,
    CFG_BakCkpSw,
    CFG_BakDcnState,
    CFG_BatchBackup_HOOK,
    CFG_BakBldrStart,
    CFG_BakAllVsLoginRiskSavTipsFlg,
    CFG_Bakevt_ConfigInitAllCompose,
    CFG_Bakevt_DepStartInfoCompose,
    CFG_Bakevt_CfgBackupFilesCompose,
    CFG_Bakevt_AutoBackupFileListCompose,
    CFG_BakAllVsCycleCkpInfo,
    CFG_BakCkpMngInfo,
    CFG_BakVrCheckPointInfo,
    CFG_BakCkpPointFlag,
    CFG_BakVsResetMode,
    CFG_BakDelIssuDBFile,
    CFG_BakTranslateFiles,
    CFG_BakAllVsTestRunHandle,
    CFG_BakUserNameLock,
    CFG_BakAllVsStartupFile,
    CFG_BakAllVsClearIfCfgRslt,
    CFG_BakAllVSConfigTimeTick,
    CFG_Bakevt_BakMaxVsysIdCompose,
    CFG_BakStartupMode,
    CFG_BakRestoreType,
    CFG_BakSaveRestore,
    CFG_BakCfgTransDatFile,
    CFG_BakUnsaved,
    CFG_Bakevt_DiffCkpCbCompose,
    CFG_Bakevt_DiffCkpFileCompose,
};

uint32_t CFG_Bakevt_BatchBackupCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    char szTrace[CFG_STEP_TRACE_SIZE] = "";
    AddStep(szTrace, "Begin to batch backup:\n");
    uint32_t uiRet = CFG_OK;
    // Stops at the first item that fails, and the trace names its place counted from 0: index(2)
    // is CFG_BakRdbConfiguration. The table must hold CFG_BATCH_ITEM_NUM functions, since a
    // missing entry would be a null pointer called here.
    for (uint32_t uiNo = 0; uiNo < CFG_BATCH_ITEM_NUM && !uiRet; ++uiNo)
        if ((uiRet = g_CfgBakBatchBackupFuncTbl[uiNo](pstTrans, pvHandle, pstLocal)))
            AddStep(szTrace, "cfg batch backup index(%u) not ok retCode(%u)\n", uiNo, uiRet);
    if (!uiRet)
        AddStep(szTrace, "batch backup end.\n");
    LogTrouble(uiRet, szTrace, pstLocal);
    return uiRet;
}

uint32_t CFG_Bakevt_BatchBackupNotify(uint32_t uiStatus, uint32_t uiResult, void *, CFG_LOCAL_DATA *pstLocal)
{
    const char *szText = nullptr;
    uint32_t uiRet = CFG_OK;
    // In these cases the transaction is ending by itself. Forgetting its id first keeps
    // CFG_ClearBatchBakRes, called below, from destroying it a second time. After
    // CFG_BAK_NOTIFY_FAILED the id stays for the starter's own clean-up.
    if (uiStatus != CFG_BAK_NOTIFY_FAILED)
        pstLocal->stBackupCb.uiBatchTransId = CFG_TRANS_NONE;
    switch (uiStatus) {
    case CFG_BAK_NOTIFY_FINISHED:
        szText = "OVEREVENT_TERRSP proc";
        // An error at the end of the batch is logged, but the notification still returns CFG_OK.
        if ((uiRet = CFG_BatchBakEnd(uiResult, pstLocal)))
            Fail(uiRet, "BatchBakEndRet");
        break;
    case CFG_BAK_NOTIFY_TIMEOUT:
        szText = "OVEREVENT_TIMEOUT proc";
        CFG_ClearBatchBakRes(CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
        break;
    case CFG_BAK_NOTIFY_STANDBY_GONE:
        szText = "OVEREVENT_BACKGONE proc";
        CFG_ClearBatchBakRes(CFG_ERR_BACKUP_GONE_ON_BATCH_BAK, pstLocal);
        break;
    default: // who started the batch hears of it
        return CFG_OK;
    }
    LogTrouble(uiRet, szText, pstLocal);
    return CFG_OK;
}

uint32_t CFG_Bakevt_BatchBackupComposeOfCfgChg(CFG_BAK_TRANS *pstTrans, void *, char *szTrace, CFG_LOCAL_DATA *pstLocal)
{
    constexpr struct {
        uint16_t usType;
        const char *szStep;
    } STEPS[] = {{CFG_BACKUP_TYPE_CONFIG_ID, "BakConfigId"},
                 {CFG_BACKUP_TYPE_USER_CONFIG, "BakConfigIdUserCfgRecord"},
                 {CFG_BACKUP_TYPE_LAST_SAVE_ID, "BakLastSaveConfigId"}};
    // The three objects are appended in table order. Each step is traced with its result before
    // that is checked, so the trace also shows the one that failed.
    for (const auto &stStep : STEPS) {
        const uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, stStep.usType, 0, pstLocal);
        AddStep(szTrace, "%s end(%u)\n", stStep.szStep, uiRet);
        if (uiRet)
            return uiRet;
    }
    return CFG_OK;
}

// ---- How it ends when it fails

void CFG_ClearBatchBakRes(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[CFG HA] Clear batchbak resource when error. \r\n");
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BACKUP_READY, uiResult);
    ReportBackupReady(uiResult);
    // A standby that is gone needs no answer, and one with a full disk no restart.
    if (uiResult == CFG_ERR_BACKUP_GONE_ON_BATCH_BAK || IsNoSpace(uiResult)) {
        WriteBox(uiResult, "CFG_BACKUP_READY_INNER_ERR", BOX_END);
        LogTrouble(uiResult, "CFG_ClearBatchBakRes", pstLocal);
    } else {
        WriteBox(uiResult, "CFG_NEW_BACKUP_READY_INNER_ERR", BOX_END);
        LogTrouble(uiResult, "ClearBatchBakRes", pstLocal);
        // Sent while BatchState still holds the state in which the batch failed, because
        // CFG_SendBackupReady writes it into the log. SetState to CFG_BATCH_END must stay behind
        // this call.
        CFG_SendBackupReady(uiResult, pstLocal);
    }
    SetHaState(CFG_HA_STATE_INVALID, pstLocal);
    // A full disk is answered with success and the backup state ends as valid, after having been
    // set invalid just above. Other failures leave it invalid.
    if (IsNoSpace(uiResult)) {
        CFG_SendBackupReady(CFG_OK, pstLocal);
        SetHaState(CFG_HA_STATE_VALID, pstLocal);
    }
    CFG_UnLockAllVr(pstLocal, CFG_SESSION_NONE);
    CFG_StopBatchBakTimer(pstLocal);
    CFG_StopBatchVerifyRedoTimer(pstLocal);
    SetState(CFG_BATCH_END, "BatchBackup end.", pstLocal);
    // The id is taken out of the control block before the transaction is destroyed, so code
    // reached from the destruction already finds none. A batch that failed before its copy has no
    // transaction, and nothing is destroyed.
    const uint32_t uiTransId = std::exchange(pstLocal->stBackupCb.uiBatchTransId, CFG_TRANS_NONE);
    if (uiTransId != CFG_TRANS_NONE)
        CFG_PrimaryDestroyBackupTrans(uiTransId, pstLocal);
    CFG_DEBUG("Master CFG component finsh New-Backup ... \r\n");
}

uint32_t CFG_SendBackupReady(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    // A failure in state 4, for example, is logged as "[CFG_BACKUP_WRONG, BakState=4]".
    if (uiResult) {
        char szText[64];
        snprintf(szText, sizeof(szText), "[CFG_BACKUP_WRONG, BakState=%u]", pstLocal->stBackupCb.BatchState);
        LogTrouble(uiResult, szText, pstLocal);
    }
    const uint32_t uiRet = HAF_SendBackupReady(pstLocal->ThisCid, uiResult);
    // The end of the batch is noted in the system data whether or not the answer could be sent.
    CMF_SetSystemDataBatchBakEndState(1);
    if (!uiRet)
        return CFG_OK;
    CFG_DEBUG("CFG_ERR_SEND_BACKUP_READY_FAILED");
    return Fail(uiRet, "CfgSndBackupReadyRsp");
}

uint32_t CFG_BatchBakTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "BatchBakTimeout");
    CFG_DEBUG("[CFG HA] BatachBak time out: start clear resource. \r\n");
    WriteBox(CFG_ERR_MSG_PROC_TIME_OUT, "CFG_BatchBakTimeout", BOX_END);
    LogTrouble(CFG_ERR_MSG_PROC_TIME_OUT, "BatchBakTimeout", pstLocal);
    // Must come before a new batch can begin: with the flag still set, StartSaveFirst would wait
    // for the old save instead of checking for unsaved points. If that save finishes while no
    // batch is in CFG_BATCH_SAVEBATCH, its callback just returns.
    pstLocal->stBackupCb.bBatchSaveRuns = 0; // no batch waits for it again
    CFG_ClearBatchBakRes(CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
    return CFG_OK;
}

uint32_t CFG_VerifySlaveMsgTimeoutProc(CFG_WAIT_MSG_BUF *, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t RESULT = CFG_ERR_MSG_PROC_TIME_OUT;
    CFG_DEBUG("[CFG HA] Clear batchbak resource when verify slave timeout. \r\n");
    WriteBox(RESULT, "CFG_VERIFY_SLAVE_TIME_OUT", BOX_END);
    char szText[64];
    snprintf(szText, sizeof(szText), "VerifySlaveMsgTimeoutProc: 0x%08x", RESULT);
    LogTrouble(RESULT, szText, pstLocal);
    ReportBackupReady(RESULT);
    // As in CFG_ClearBatchBakRes, the answer goes out before the state changes, so that the log
    // shows the state in which the time ran out.
    CFG_SendBackupReady(RESULT, pstLocal);
    SetState(CFG_BATCH_END, "Verify slave timeout.", pstLocal);
    SetHaState(CFG_HA_STATE_INVALID, pstLocal);
    CFG_DEBUG("Master CFG component finsh New-Backup ... \r\n");
    return CFG_OK;
}

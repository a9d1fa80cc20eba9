/*
 * Prepares and clears the backup control block and takes a batch backup from the comparison of the
 * databases to its end. Messages enter through CFG_MsgBatchBakVerifyProc, which sorts them by
 * operation and phase: the standby compares on a request, and the active board reads the answer in
 * CFG_BatchBakDiffRDB and starts the data copy. CFG_BatchBakEnd then either raises alarms and
 * clears up, or marks the backup valid and brings the standby up to date. The steps share
 * stBackupCb, whose BatchState decides whether an answer or a retry still counts. Copying the
 * running database to the memory disk stands apart, under its own lock.
 */
#include "ha/role/batch_end.h"

#include <algorithm>

#include "backup/batch/batch.h"
#include "backup/batch/batch_verify.h"
#include "backup/event/saved_file_event.h"
#include "backup/execute.h"
#include "backup/tell_standby.h"
#include "backup/transaction.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/backup_alarm.h"
#include "debug/log_id.h"
#include "file/startup/choice.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/perf_trace.h"
#include "frame/time/file_text_time.h"
#include "frame/time/named_timer.h"
#include "ha/role/take_over_lock.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/verification_database.h"
#include "ha/verification/verification_file.h"
#include "platform/log/alarm.h"
#include "query/application/application_database.h"

namespace
{

constexpr uint8_t START_PRIORITY = 3;
constexpr uint32_t ALARM_SEVERITY = 3;

// The standby's answer to the comparison of the running databases: two blocks.
struct __attribute__((packed)) VERIFY_ANSWER {
    CFG_CFGI_BLOCK stHead;
    uint32_t uiResult;
    CFG_CFGI_BLOCK stSameHead;
    uint32_t uiSameDb;
};
// The two results take 8 bytes, which leaves 4 for each block head. ReadAnswer copies this layout
// straight out of the message, so the size must not drift.
static_assert(sizeof(VERIFY_ANSWER) == 16);

// The fixed name in the text fits because CFG_MsgBatchBakVerifyProc is the sole caller.
void Trace(const char *szWhat)
{
    if (g_stSmpPerfTrace.uiOn)
        QEB_syslog(6, "%s[keyp]CFG, %s", PerfLineStart("CFG_MsgBatchBakVerifyProc").c_str(), szWhat);
}

bool ReadAnswer(const DMS_MSG *pstMsg, VERIFY_ANSWER &stAnswer)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // Two lengths are checked: the one that the header states and the one that the message really
    // has. With a stated length of 12, or a message shorter than its header plus 16 bytes, the
    // copy below would read past the answer.
    if (CFG_GetNextBlock(pstMsg, &pstBlock) || !pstBlock || CfgiHead(pstMsg)->usDataLen < sizeof(stAnswer) ||
        CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR) + sizeof(stAnswer))
        return false;
    memcpy(&stAnswer, pstBlock, sizeof(stAnswer));
    return true;
}

uint32_t TryBatchAgain(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_LockAllVrIfSuccessStartBatBak(pstLocal);
    // A lock held by someone else is no failure of this message, so it is logged and answered with
    // CFG_OK; other errors are passed on.
    if (uiRet == CFG_ERR_SYSTEM_LOCKED) {
        CFG_DEBUG("[CFG_HA][CFG_MsgBatchBakVerifyProc] system have locked.\r\n");
        return CFG_OK;
    }
    return uiRet ? Fail(uiRet, "LockAllRet") : CFG_OK;
}

uint32_t Refuse()
{
    CFG_DEBUG("[CFG_HA][CFG_MsgBatchBakVerifyProc] Invalid Msg\r\n");
    return CFG_ERR_COMPMSG_INVALID;
}

// The system alarm and the entry in the active list get the same time and the same result code.
// ClearBatchAlarms later looks for that entry.
void RaiseBatchAlarm(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_RAISE, ALARM_SEVERITY, &stNow, CFG_ALARM_SYNC_FAIL, 0, 0, "%u", uiResult);
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, uiResult, 0, 0, CFG_ALARM_SYNC_FAIL, ALARM_SEVERITY);
    CFG_ActiveAlarmAdd(&stAlarm, &stNow, 0, pstLocal);
}

void ClearBatchAlarms(CFG_LOCAL_DATA *pstLocal)
{
    // The clear is sent only while the alarm is in the active list, and the entry is then deleted,
    // so a second good batch does not send it again.
    if (CFG_IsActAlarmExist(CFG_ALARM_SYNC_FAIL, pstLocal)) {
        QEB_SYSTIME stNow{};
        QEB_SystimeGet(&stNow);
        SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, ALARM_SEVERITY, &stNow, CFG_ALARM_SYNC_FAIL, 0, 0, "%u", CFG_OK);
        CFG_ActiveAlarmDelete(0, CFG_ALARM_SYNC_FAIL, 0, pstLocal);
    }
    CFG_ReportBackupFailAlarmClear(CFG_BAKFAIL_NO_SPACE, pstLocal);
    CFG_ReportBackupFailAlarmClear(CFG_BAKFAIL_CHECKPOINT, pstLocal);
}

// Returns CFG_OK although the batch failed: the failure is dealt with here, and the caller has
// nothing left to undo. PLT_ERR_DISK_FULL, for example, raises the synchronisation alarm and the
// one for missing space.
uint32_t EndFailedBatch(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    RaiseBatchAlarm(uiResult, pstLocal);
    Fail(uiResult, "BatchBakEndRet");
    if (uiResult == PLT_ERR_DISK_FULL || uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE ||
        uiResult == CFG_ERR_NOT_ENOUGH_DISK_SPACE)
        CFG_ReportBackupFailAlarm(CFG_BAKFAIL_NO_SPACE, pstLocal);
    CFG_ClearBatchBakRes(uiResult, pstLocal);
    return CFG_OK;
}

uint32_t DiagnoseCopy(uint32_t uiRet, const char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    // Read first, because the calls below may overwrite the error number of the failed copy.
    const uint32_t uiErrno = KEL_ErrorNoGet();
    Fail(uiRet, "CFG_BKP_PHY");
    char szFolder[256] = "";
    CMF_GetDirPathFromFullPath(szFile, szFolder);
    const bool bFile = KEL_VFS_IsFileExist(szFile);
    // A missing file and a negative length both become 0. The disk check is then skipped and bLow
    // stays false, so false may also mean that nothing was measured.
    const auto uiSize = static_cast<uint32_t>(std::max(bFile ? KEL_VFS_FileLength(szFile) : 0, 0));
    const bool bLow = uiSize && CMF_IsDiskLow(szFolder, uiSize, pstLocal->stHead.pvMem);
    if (uiSize)
        Note("BkpPhyRdb", bLow);
    CMF_Diag(pstLocal->ThisCid, uiRet,
             "DirName=%s, isDirExsit=%u, MemFile=%s, isFileExsit=%u, ErrCode=0x%x, FileSize=%d, bDiskLow=%d.\r\n",
             szFolder, KEL_VFS_IsDirExist(szFolder), szFile, bFile, uiErrno, uiSize, bLow);
    return uiRet;
}

} // namespace

// Sets the block to a state without role, batch or transaction. The log lines come first because
// they print the old values, which the assignments overwrite.
uint32_t CFG_InitBackupCB(CFG_BACKUP_CB *pstBackupCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackupCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitBackupCB");
    CFG_DEBUG("Update HA backup state to %u form %u, FILE: %s, FUNC: %s, LINE: %u\r\n", CFG_HA_STATE_INVALID,
              pstBackupCb->HaState, __FILE__, __func__, __LINE__);
    CFG_DEBUG("Update batch backup state to %u form %u, File: %s, FUNC: %s, Line: %u\r\n", CFG_BATCH_END,
              pstBackupCb->BatchState, __FILE__, __func__, __LINE__);
    pstBackupCb->PriorityNum = START_PRIORITY;
    pstBackupCb->HaState = CFG_HA_STATE_INVALID;
    pstBackupCb->IsSupportHA = 1;
    pstBackupCb->HaRole = CFG_HA_ROLE_INVALID;
    pstBackupCb->BatchState = CFG_BATCH_END;
    pstBackupCb->bNewPrimary = 0;
    pstBackupCb->uiBatchTransId = CFG_TRANS_NONE;
    CFG_InitBackupTransQueue(pstLocal);
    return CFG_OK;
}

// Stops the two batch timers and drops the prompt lock. The block itself is not released; it still
// belongs to the caller.
uint32_t CFG_FreeBackupCB(CFG_BACKUP_CB *pstBackupCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackupCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "FreeBackupCB");
    CFG_StopBatchBakTimer(pstLocal);
    CFG_StopBatchVerifyRedoTimer(pstLocal);
    DropPromptLock(pstLocal);
    return CFG_OK;
}

uint32_t CFG_MsgBatchBakVerifyProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetNextBlock(pstMsg, &pstBlock) || !pstBlock)
        return Refuse();
    const uint16_t usOper = pstBlock->usType;
    // A comparison uses the same operation in both directions; the phase tells the request,
    // handled by the standby, from the answer, handled by the active board.
    const uint32_t uiPhase = CfgiPhase(pstMsg);
    CFG_DEBUG("[CFG_HA][CFG_MsgBatchBakVerifyProc] usOpType == %d, ucTrans == %d\r\n", usOper, uiPhase);
    uint32_t uiRet = CFG_OK;
    if (usOper == CFG_BATCH_OPER_VERIFY && uiPhase == CFG_MSGTRANS_TYPE_ORG_REQ) {
        Trace("Slave Verify RDB begin");
        uiRet = CFG_SlaveVerifyRDB(pstMsg, pstLocal, ppstRsp);
        CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BATCH_CHECKED, uiRet);
        if (uiRet)
            Fail(uiRet, "VerRDBRet");
    } else if (usOper == CFG_BATCH_OPER_VERIFY && uiPhase == CFG_MSGTRANS_TYPE_TER_RSP) {
        Trace("Master Batch Bak DiffRDB begin");
        uiRet = CFG_BatchBakDiffRDB(pstMsg, pstLocal, ppstRsp);
        CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BATCH_COMPARED, uiRet);
        if (uiRet) {
            Fail(uiRet, "BakDiffRDBRet");
            // After a failed comparison no copy follows, so the batch's resources are cleared
            // here.
            CFG_ClearBatchBakRes(uiRet, pstLocal);
        }
    } else if (usOper == CFG_BATCH_OPER_RETRY && pstLocal->stBackupCb.BatchState == CFG_BATCH_TODO) {
        // Reached only while a batch is still to be done; in another state a retry request falls
        // through to the refusal below.
        uiRet = TryBatchAgain(pstLocal);
    } else if (usOper == CFG_BATCH_OPER_MSVERIFY_DB || usOper == CFG_BATCH_OPER_MSVERIFY_FILE) {
        uiRet = CFG_ProcMsVerify(static_cast<int16_t>(usOper), uiPhase, pstMsg, pstLocal, ppstRsp);
    } else {
        return Refuse();
    }
    // The message types above meet here, so that a failure is logged together with the role and
    // the states it happened in.
    if (uiRet) {
        const CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
        CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", uiRet, 18, 160);
        CFG_DEBUG("PROC_BATCH_VERIFY_ERR \r\n      (OP-TYPE: %u, TRANS: %u, BAK-STATE: %u, HA-ROLE: %u, HA-STATE: %u, "
                  "IS-NEW-PRIMARY: %u)",
                  usOper, uiPhase, stBackup.BatchState, stBackup.HaRole, stBackup.HaState, stBackup.bNewPrimary);
    }
    Trace("One Batch Bak Proc end");
    return uiRet;
}

uint32_t CFG_ProcMsVerify(int16_t sOper, uint32_t uiPhase, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Starts as an error, so an operation that matches neither branch is reported as failed.
    uint32_t uiRet = CFG_ERR_BASE;
    if (sOper == CFG_BATCH_OPER_MSVERIFY_DB)
        uiRet = CFG_ProcMsVerifyDB(uiPhase, pstMsg, pstLocal, ppstRsp);
    else if (sOper == CFG_BATCH_OPER_MSVERIFY_FILE)
        uiRet = CFG_ProcMsVerifyFile(uiPhase, pstMsg, pstLocal, ppstRsp);
    return uiRet ? Fail(uiRet, "ProcMsVerifyDB") : CFG_OK;
}

uint32_t CFG_BatchBakDiffRDB(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (!IsActiveBoard(pstLocal))
        return CFG_ERR_COMPMSG_INVALID;
    // An answer that comes after the batch has moved on is dropped with CFG_OK; an error would
    // make the caller clear the batch that is now running.
    if (pstLocal->stBackupCb.BatchState != CFG_BATCH_VERIFY)
        return CFG_OK; // too late
    // The answer has arrived, so the comparison must not be repeated. The timer is stopped even if
    // the answer turns out to be unusable.
    CFG_StopBatchVerifyRedoTimer(pstLocal);
    VERIFY_ANSWER stAnswer{};
    if (!ReadAnswer(pstMsg, stAnswer))
        return Fail(CFG_ERR_COMPMSG_INVALID, "pstBlockHeader");
    if (stAnswer.uiResult)
        return Fail(stAnswer.uiResult, "pstBlockHeader");
    // Only a uiSameDb of 1 means equal databases and gives 0 here; 0 or another value gives 1, the
    // case of differing databases.
    return CFG_StartBatchBackupData(stAnswer.uiSameDb != 1, pstLocal);
}

uint32_t CFG_BatchBakEnd(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || !IsActiveBoard(pstLocal))
        return CFG_ERR_COMPMSG_INVALID;
    CFG_DEBUG("[CFG_HA][CFG_BatchBakOneFhaseEnd] return code == %x\r\n", uiResult);
    CMF_Diag(pstLocal->ThisCid, uiResult, "CFG batch backup end.");
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BATCH_END, uiResult);
    // The failure path leaves before the states below are set, so a failed batch never marks the
    // backup valid here.
    if (uiResult)
        return EndFailedBatch(uiResult, pstLocal);

    ReportBackupReady(CFG_OK);
    CFG_SendBackupReady(CFG_OK, pstLocal);
    // The locks are released and the timer is stopped before the states change; the messages to
    // the standby follow after that.
    CFG_UnLockAllVr(pstLocal, CFG_SESSION_NONE);
    CFG_StopBatchBakTimer(pstLocal);
    CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
    CFG_DEBUG("Update batch backup state to %u form %u, File: %s, FUNC: %s, Line: %u\r\n", CFG_BATCH_END,
              stBackup.BatchState, __FILE__, __func__, __LINE__);
    stBackup.BatchState = CFG_BATCH_END;
    CFG_DEBUG("Update HA backup state to %u form %u, FILE: %s, FUNC: %s, LINE: %u\r\n", CFG_HA_STATE_VALID,
              stBackup.HaState, __FILE__, __func__, __LINE__);
    stBackup.HaState = CFG_HA_STATE_VALID;
    CFG_SendIssuReady2Adm(pstLocal);
    CFG_CleanIssuTmpFile(pstLocal);
    ClearBatchAlarms(pstLocal);
    // What may have changed meanwhile.
    for (const CFG_BAK_EVT enEvent :
         {CFG_BAKEVT_USER_SESSIONS, CFG_BAKEVT_BUILDRUN_START, CFG_BAKEVT_ISSU_STATE, CFG_BAKEVT_POINT_FLAG})
        TellStandby(enEvent, nullptr, pstLocal);
    // The saved files are told again only if the startup choice is committed.
    if (ChoiceOf(0, pstLocal) == Choice::COMMITTED) // by a trial that was confirmed meanwhile, perhaps
        TellStandbySavedFiles(0, "", pstLocal);
    CopyDatabasesToNewStandby(pstLocal);
    TellNewStandbySavedFiles(pstLocal);
    CFG_DEBUG("Master CFG component finsh New-Backup ... \r\n");
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BACKUP_READY, CFG_OK);
    return CFG_OK;
}

// Returns the first error met. Up to the lock a failure can return directly; from there on all
// paths must run through the unlock at the end.
uint32_t CFG_BkpPhyRdb2MemDisk(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiLrID = 0, uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, 0, &uiDbId, pstLocal))
        return Fail(uiRet, "CFG_GetRDBID");
    char szFile[256] = "";
    if (uint32_t uiRet = CFG_MakeMemDiskPath(uiLrID, CFG_MEMDISK_RDB_FILE, szFile, pstLocal))
        return Fail(uiRet, "MakeMemDiskPath");
    if (uint32_t uiRet = MIMLIB_MutexLockForPersistRdb())
        return Fail(uiRet, "LockPersistRdb");
    // The index has to be saved into the database before the file is copied; if that fails, the
    // copy is skipped.
    uint32_t uiRet = MIM_LIB_IdxSaveToDB(CFG_DB_NONE, uiDbId, pstLocal);
    if (uiRet)
        Fail(uiRet, "IdxSaveToDB");
    else if ((uiRet = CMF_TPC_BkpPhy(uiDbId, szFile)))
        DiagnoseCopy(uiRet, szFile, pstLocal);
    // Reached after success and after either failure. DiagnoseCopy has looked at the file by then,
    // still under the lock.
    PLT_MutexUnlockForPersistRdb();
    return uiRet;
}

/*
 * Brings a standby back in line after a comparison has found differences, by sending it the
 * differing databases and files in one backup transaction. The state machine starts it; resource,
 * process and lock checks follow, then the transaction is begun, its batch filled under a shared
 * lock, and its end reported by a notification that starts a second comparison. Automatic runs
 * work in a temporary session and retry on a timer, while a run asked for by an operator uses the
 * operator's session and is not retried from here. enRecoveryStage ties the steps together: while
 * it says the transaction has begun, no other healing may start.
 */
#include "ha/verification/self_healing.h"

#include <memory>

#include "backup/batch/batch_item.h"
#include "backup/execute.h"
#include "backup/transaction.h"
#include "backup/type/startup_file.h"
#include "debug/alarm/backup_alarm.h"
#include "file/startup/area_check.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/cpu_limit.h"
#include "frame/state/local_data.h"
#include "ha/verification/verification_database.h"
#include "ha/verification/verification_file.h"
#include "session/lock/lock.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t LOCK_EVENT = 0x00801FFB;
// The time limit handed to the backup transaction.
constexpr uint32_t BACKUP_MS = 60000;
constexpr uint32_t ERR_INFO_ATOMS = 11;

// An operator of another virtual system has nothing but that one's startup file healed.
bool Concerns(const CFG_MSVERIFY_CB &stCb, uint32_t uiVrID)
{
    // 0 stands for a run without a request or one from virtual system 0, and both concern
    // everything. If system 3 asks, Concerns is true for 3 and false for 0, which also shuts out
    // the databases and the checkpoint file.
    const uint32_t uiAsked = stCb.pstReqMsg ? CMF_GetVRID(stCb.pstReqMsg) : 0;
    return uiAsked == 0 || uiAsked == uiVrID;
}

// Keeps the reason in uiInfocode, because the return value is the same for each refusal.
uint32_t Refuse(CFG_MSVERIFY_CB &stCb, uint32_t uiCode, const char *szText)
{
    stCb.uiInfocode = uiCode;
    return Fail(CFG_ERR_BASE, szText);
}

void LeaveHealSession(CFG_MSVERIFY_CB &stCb, CFG_LOCAL_DATA *pstLocal)
{
    // An operator's session must survive the healing, so just one created by
    // CFG_AutoMsVerifySelfHealing is deleted. The flag is cleared even if that fails, which
    // prevents a second attempt on the same id.
    if (stCb.bHealSessionOwn)
        Report(CFG_DeleteSysTempSession(stCb.usHealSessionId, pstLocal), "HealSession");
    stCb.bHealSessionOwn = 0;
}

// A file that can't be sent does not hold up the others: the loop goes on, and the first error is
// returned. Results of 0, 5 and 7 give 5.
uint32_t StartupFiles(CFG_BAK_TRANS *pstTrans, const CFG_MSVERIFY_CB &stCb, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiResult = CFG_OK;
    for (const CFG_MSVERIFY_FILE_NODE &stFile : ListOf<CFG_MSVERIFY_FILE_NODE>(stCb.stFileList)) {
        if (stFile.uiFileType != CFG_MSVERIFY_FILE_STARTUP || stFile.bConsistent || !Concerns(stCb, stFile.uiVrID))
            continue;
        char szPath[256] = "";
        uint32_t uiRet = CFG_OK;
        if (*stFile.szFileName) // without one the standby's goes, too
            uiRet = CFG_MakeStartupFullPath(stFile.uiLrID, stFile.uiVrID, stFile.szFileName, szPath, pstLocal);
        // A damaged file must not replace the standby's. Without a file name szPath stays empty,
        // so this check is skipped and the entry is still passed to the backup.
        if (!uiRet && *szPath && !CFG_CheckStartupIntegrityByCfgFile(stFile.szFileName, szPath, pstLocal))
            uiRet = CFG_ERR_FILE_INVALIDATA;
        if (!uiRet)
            uiRet = CFG_BakConfigStartupFile(pstTrans, stFile.uiVrID, pstLocal, 0);
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]backup file, vsid is %u.", stFile.uiVrID);
        uiResult = uiResult ? uiResult : uiRet;
    }
    return uiResult;
}

} // namespace

// Takes text and value from one token, so the printed name can't drift from the constant.
#define STAGE(Name)                                                                                                    \
    {                                                                                                                  \
#Name, Name                                                                                                    \
    }
const CFG_NAME_VALUE g_astCfgSlaveDiffStatusName[6] = {
    STAGE(CFG_MS_BACKUPDB_INIT),
    STAGE(CFG_MS_BAKUPDB_CONDCHECK),
    STAGE(CFG_MS_BAKUPDB_RECOVERYCONFIG_BEGIN),
    STAGE(CFG_MS_BAKUPDB_SLAVEDATA_RECOVERING),
    STAGE(CFG_MS_BAKUPDB_SLAVE_RECOVERYDB_END),
    STAGE(CFG_MS_BAKUPDB_RECOVERYCONFIG_TRANS_END),
};

// ---- The decision

uint32_t CFG_MsVerifyFsmEvtProc_StartSelfHealing(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    // A second comparison after a healing just checks its outcome. Healing again here could go
    // round without end.
    if (pstCb->bRecheck)
        return CFG_OK;
    CFG_MSVerify_SendMidRspMsgBeforeSelfHealing(pstLocal, pstCb);
    // Stays set when a retry was scheduled, since that returns CFG_OK. The next step then waits
    // instead of finishing the run.
    pstCb->bSelfHealing = 1;
    // The failure is not returned; the cleared flag tells
    // CFG_MsVerifySelfHealingFsmTrigger_CheckProc to finish the run.
    if (CFG_MsVerify_StartConfigSelfHealing(pstCb, pstLocal))
        pstCb->bSelfHealing = 0;
    return CFG_OK;
}

uint32_t CFG_MsVerifySelfHealingFsmTrigger_CheckProc(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    if (!pstCb->bRecheck && pstCb->bSelfHealing)
        return CFG_OK; // until the transaction ends
    return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_CUR_FINISH, pstCb, nullptr);
}

uint32_t CFG_MsVerify_StartConfigSelfHealing(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsBakDBRestoring(pstLocal)) // for a run that was interrupted
        return Fail(CFG_ERR_BASE, "HealingRuns");
    // The databases count as virtual system 0's, so another system's operator can't have them
    // healed.
    const bool bDatabases = (pstCb->bMasterDiff || pstCb->bRdbDiff) && Concerns(*pstCb, 0);
    pstCb->enRecoveryStage = CFG_MS_BACKUPDB_INIT;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]db is %u, startupFile is %u, chkfile is %u", bDatabases,
             pstCb->bStartupDiff, pstCb->bCkpFileDiff);
    uint32_t uiRet = CFG_OK;
    // There is nothing to send here, so no transaction is tried. The value 1 leads to the alarm
    // below.
    if (CFG_MsVerify_IsMasterAtomNull(pstCb, pstLocal)) {
        pstCb->bSelfHealing = 0;
        uiRet = 1;
    } else if (bDatabases || pstCb->bStartupDiff || pstCb->bCkpFileDiff) {
        uiRet = pstCb->uiVerifyType == CFG_MSVERIFY_AUTOMATIC ? CFG_AutoMsVerifySelfHealing(pstCb, pstLocal)
                                                              : CFG_MsVerifySelfHealing(pstCb, pstLocal);
    } else {
        // No difference that concerns this run: CFG_OK without an alarm.
        pstCb->bSelfHealing = 0;
    }
    if (uiRet)
        CFG_ReportMsVerifyAlarm(pstCb, pstLocal);
    return uiRet;
}

// True if the master is the sole difference and this board has no atoms to send. With any further
// difference the healing goes ahead for that one.
bool CFG_MsVerify_IsMasterAtomNull(const CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCb->bMasterDiff || pstCb->bRdbDiff || pstCb->bStartupDiff || pstCb->bCkpFileDiff)
        return false;
    const MIM_MASTER_ATOM *pstAtoms = MIM_GetGlobalMasterAtom();
    if (pstAtoms && pstAtoms->uiCount)
        return false;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]only master is inconsistent and master atom is null");
    return true;
}

uint32_t CFG_MsVerifySelfHealing(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_CheckResourceEnvCond(pstCb, pstLocal))
        return Fail(uiRet, "[MSVERIFY]check env err");
    // An automatic run already has its session from CFG_AutoMsVerifySelfHealing, and it must not
    // be overwritten.
    if (pstCb->uiVerifyType != CFG_MSVERIFY_AUTOMATIC)
        pstCb->usHealSessionId = pstCb->pstReqMsg ? CMF_GetSessionID(pstCb->pstReqMsg) : CFG_SESSION_NONE;
    return Report(CFG_StartSelfHealingTrans(pstCb, pstLocal), "[MSVERIFY]start recovery baktrans err");
}

uint32_t CFG_AutoMsVerifySelfHealing(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet =
            CFG_CreateSysTempSession(pstLocal->ThisCid, pstLocal, pstLocal->uiLrID, 0, &pstCb->usHealSessionId))
        return Fail(uiRet, "[MSVERIFY]create tmp session err.");
    // Set before the start, so that whichever path ends the healing deletes the session.
    pstCb->bHealSessionOwn = 1;
    if (!CFG_MsVerifySelfHealing(pstCb, pstLocal))
        return CFG_OK;
    // The first attempt failed. The session is kept for the retries, and a scheduled retry counts
    // as success for the caller.
    pstCb->uiRecoveryRetry = CFG_HEAL_RETRY_NUM;
    pstCb->bLongTimer = 0;
    return CFG_MsVerifyRecovery_StartRetryTimer(pstCb, pstCb->bLongTimer, pstLocal);
}

uint32_t CFG_StartSelfHealingTrans(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsCanDoSelfHealingBakEvent(pstCb, pstLocal))
        return CFG_ERR_BASE;
    // Marks the healing as running before the transaction exists; the address of the stage goes
    // along with the call.
    pstCb->enRecoveryStage = CFG_MS_BAKUPDB_RECOVERYCONFIG_BEGIN;
    uint32_t uiTransId = CFG_TRANS_NONE;
    // If the transaction fails inside the call, the end notification runs there and then. This
    // flag makes it keep the session and leave the failure to this function.
    pstCb->bHealStarting = 1;
    uint32_t uiRet = CFG_ExecBackupNew(pstCb->usHealSessionId, CFG_BAKEVT_SELF_HEALING, &pstCb->enRecoveryStage,
                                       BACKUP_MS, &uiTransId, pstLocal);
    pstCb->bHealStarting = 0;
    if (!uiRet && uiTransId == CFG_TRANS_NONE) { // the standby went in between
        pstCb->uiInfocode = CFG_MSVERIFY_NO_STANDBY;
        uiRet = CFG_ERR_BASE;
    }
    CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]backup begin");
    if (!uiRet)
        return CFG_OK;
    // Left at the begin stage, CFG_IsBakDBRestoring would stay true and block later healings.
    pstCb->enRecoveryStage = CFG_MS_BAKUPDB_RECOVERYCONFIG_TRANS_END;
    return Fail(uiRet, "backuprdb");
}

void EndHealing(CFG_MSVERIFY_CB &stCb, CFG_LOCAL_DATA *pstLocal)
{
    stCb.bRecheck = stCb.bSelfHealing = 0;
    CFG_StopTimer(&stCb.stRecoveryTimer, pstLocal);
    // A running transaction still needs the session; CFG_Bakevt_BackUpRecoveryNotify then deletes
    // it at the end.
    if (!CFG_IsBakDBRestoring(pstLocal))
        LeaveHealSession(stCb, pstLocal);
}

// ---- May it begin?

uint32_t CFG_CheckResourceEnvCond(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    // The first resource that fails decides uiInfocode; the later ones are not examined.
    if (CFG_IsCpuAboveLimit(CFG_HEAL_CPU_LIMIT))
        return Refuse(*pstCb, CFG_MSVERIFY_HEAL_CPU, "[MSVERIFY]check cpu err");
    if (CFG_IsMemAndRdbLimitUsedAbovePercent(CFG_HEAL_MEMORY_LIMIT, pstLocal))
        return Refuse(*pstCb, CFG_MSVERIFY_HEAL_MEMORY, "[MSVERIFY]check mem err");
    // Negated, unlike the two before: here the limit is the free space that has to be there.
    if (!CFG_IsDiskAboveLimit(CFG_HEAL_DISK_LIMIT, pstLocal))
        return Refuse(*pstCb, CFG_MSVERIFY_HEAL_DISK, "[MSVERIFY]check disk err");
    return CFG_OK;
}

// Both checks return nonzero when something stands in the way. They precede the transaction and
// are repeated for each retry.
bool CFG_IsCanDoSelfHealingBakEvent(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_MsVerify_ProcessCheck(pstLocal, pstCb)) {
        CFG_DEBUG("[MSVERIFY]process check err");
        return false;
    }
    if (CFG_MsVerify_LockCheck(pstLocal, pstCb)) {
        CFG_DEBUG("[MSVERIFY]lock check err");
        return false;
    }
    return true;
}

// The standby needs as much memory as the database takes, once more.
bool CFG_IsMemAndRdbLimitUsedAbovePercent(uint32_t uiPercent, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE, uiRdbBytes = 0, uiUsedKb = 0, uiTotalKb = 0;
    // Whatever can't be measured counts as too much, so the healing is refused rather than begun
    // blindly.
    uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal);
    if (!uiRet)
        uiRet = DBDBG_GetDbMemSize(uiRdbId, &uiRdbBytes);
    if (uiRet) {
        Fail(uiRet, "[MSVERIFY]check mem err");
        return true;
    }
    if ((uiRet = QEB_GetSlotMemUse(&uiUsedKb, &uiTotalKb))) {
        Fail(uiRet, "[MSVERIFY]get slot mem err");
        return true;
    }
    const uint32_t uiRdbKb = uiRdbBytes / 1024;
    // The first test keeps the unsigned subtraction from wrapping. With 1000000 KB in all, a
    // database of 204800 KB and 80 percent, the bound is 795200 / 100 * 80 = 636160 KB, and
    // reaching it is already too much. Dividing first keeps the product within 32 bits.
    if (uiRdbKb > uiTotalKb || uiUsedKb >= (uiTotalKb - uiRdbKb) / 100 * uiPercent) {
        CFG_DEBUG("[MSVERIFY]Memory overrun, usedMem is %u", uiUsedKb);
        return true;
    }
    CFG_DEBUG("[MSVERIFY]check mem ok");
    return false;
}

bool CFG_IsDiskAboveLimit(uint32_t uiLimit, CFG_LOCAL_DATA *)
{
    char szRoot[256] = "", szHome[300] = "";
    uint32_t uiTotalKb = 0, uiFreeKb = 0;
    if (QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return false;
    // A root path of up to 255 characters plus "/home" and the terminator takes 261 bytes, which
    // fits.
    snprintf(szHome, sizeof(szHome), "%s/%s", szRoot, "home");
    // A negative return means the usage is unknown and counts as too little space. Free space
    // equal to the limit is enough.
    if (P_QEB_DiskUsage(szHome, &uiTotalKb, &uiFreeKb, 0) >= 0 && uiFreeKb >= uiLimit)
        return true;
    CFG_DEBUG("[MSVERIFY]check disk err freeMem is %u", uiFreeKb);
    return false;
}

// Each failure comes back as CFG_ERR_SYSTEM_LOCKED, with the real code logged. pstMsVerify must
// exist, which the caller checks. The lock is given back by the end notification.
uint32_t CFG_RestoreDBShareLock(CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_REQ stLock{};
    uint32_t uiRet =
        CFG_SetLockEvent(pstLocal->pstMsVerify->usHealSessionId, CFG_LOCK_SHARED, LOCK_EVENT, &stLock, pstLocal);
    if (!uiRet)
        uiRet = CFG_Lock(pstLocal->uiLrID, 0, &stLock, pstLocal);
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "[MSVERIFY]lock err");
    return CFG_ERR_SYSTEM_LOCKED;
}

// ---- Retries

uint32_t CFG_StartRecoveryRetryTimer(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]bak event time is %u", pstCb->uiRecoveryRetry);
    // The first round of retries is used up: raise the alarm and begin a second round on the same
    // timer. If CFG_HEAL_RETRY_NUM were 3, the timer would run three times, the alarm would follow
    // the third failure, and after three more failures the run would be given up.
    if (!pstCb->uiRecoveryRetry && !pstCb->bLongTimer) {
        CFG_ReportMsVerifyAlarm(pstCb, pstLocal);
        CFG_DEBUG("[MSVERIFY]begin long timer");
        pstCb->uiRecoveryRetry = CFG_HEAL_RETRY_NUM;
        pstCb->bLongTimer = 1;
    }
    return CFG_MsVerifyRecovery_StartRetryTimer(pstCb, pstCb->bLongTimer, pstLocal);
}

uint32_t CFG_MsVerifyRecovery_StartRetryTimer(CFG_MSVERIFY_CB *pstCb, uint32_t uiLongTimer, CFG_LOCAL_DATA *pstLocal)
{
    // The counter falls after the timer has started, so a timer that fails to start uses up no
    // retry.
    if (pstCb->uiRecoveryRetry) {
        if (uint32_t uiRet = CFG_StartTimer(&pstCb->stRecoveryTimer, pstLocal)) {
            Fail(uiRet, "RecoveryTimer");
            return CFG_ERR_START_TIMER_FAILED;
        }
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]db recovery time begin.");
        pstCb->uiRecoveryRetry--;
    } else if (uiLongTimer) {
        // The second round is over as well, so the run finishes without a healed standby.
        CFG_DEBUG("[MSVERIFY]stop long timer");
        CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_CUR_FINISH, pstCb, nullptr);
    }
    return CFG_OK;
}

uint32_t CFG_ProcMsRecoveryDBRetryTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSVERIFY_CB *pstCb = pstLocal->pstMsVerify;
    if (!pstCb)
        return Fail(CFG_ERR_BASE, "[MSVERIFY]recovery db invalid local data");
    // Moves the stage away from begin, so that during the checks no transaction is taken to be
    // running.
    pstCb->enRecoveryStage = CFG_MS_BAKUPDB_CONDCHECK;
    uint32_t uiRet = CFG_CheckResourceEnvCond(pstCb, pstLocal);
    if (uiRet)
        CFG_DEBUG("[MSVERIFY]check env err");
    else if ((uiRet = CFG_StartSelfHealingTrans(pstCb, pstLocal)))
        CFG_DEBUG("[MSVERIFY]bak event err");
    // A refused resource uses up a retry just as a failed transaction does.
    if (uiRet)
        return CFG_StartRecoveryRetryTimer(pstCb, pstLocal);
    CFG_DEBUG("[MSVERIFY]stop timer");
    return CFG_StopTimer(&pstCb->stRecoveryTimer, pstLocal);
}

// ---- What travels, and what comes of it

uint32_t CFG_Bakevt_BakMsSelfHealingData(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSVERIFY_CB *pstCb = pstLocal->pstMsVerify;
    if (!pstCb)
        return Fail(CFG_ERR_BASE, "MsVerifyCb");
    // Taken before anything is read, so the parts of the batch belong to one state of the
    // database.
    if (uint32_t uiRet = CFG_RestoreDBShareLock(pstLocal))
        return uiRet;
    pstCb->enRecoveryStage = CFG_MS_BAKUPDB_RECOVERYCONFIG_BEGIN;
    const bool bAll = Concerns(*pstCb, 0);
    // Each differing part is tried even after another has failed. The codes are or-ed together,
    // which makes the sum no longer a valid code, so the function returns plain 1.
    uint32_t uiFailed = CFG_OK;
    if (bAll && pstCb->bMasterDiff) {
        const uint32_t uiRet = CFG_BakMasterAtomConfiguration(pstTrans, 0, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]backup master");
        uiFailed |= uiRet;
    }
    if (bAll && pstCb->bRdbDiff) {
        const uint32_t uiRet = AppendRunningDatabase(pstTrans, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]backup rdb");
        uiFailed |= uiRet;
    }
    // Not tied to bAll: StartupFiles decides for each file whether it concerns the operator.
    if (pstCb->bStartupDiff)
        uiFailed |= StartupFiles(pstTrans, *pstCb, pstLocal);
    if (bAll && pstCb->bCkpFileDiff) {
        const uint32_t uiRet = CFG_BakConfigCheckpointFile(pstTrans, CFG_VS_ALL, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]backup chk file");
        uiFailed |= uiRet;
    }
    return uiFailed ? 1u : CFG_OK;
}

uint32_t CFG_BakMasterAtomConfiguration(CFG_BAK_TRANS *pstTrans, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    const MIM_MASTER_ATOM *pstAtoms = MIM_GetGlobalMasterAtom();
    // Nothing to add is no error, so the other parts of the batch still travel.
    if (!pstAtoms || !pstAtoms->uiCount)
        return CFG_OK;
    CFG_DEBUG("[MSVERIFY]back master atom begin");
    // The first number is set and the other three are 0; all 16 bytes are sent to the transaction
    // as the object's key.
    constexpr uint32_t ALL_SESSIONS[4] = {0xFFFFFFFF};
    const uint32_t uiRet = CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_ALL_MASTER_ATOMS, ALL_SESSIONS,
                                                           sizeof(ALL_SESSIONS), pstLocal);
    if (uiRet)
        CMF_DBG_InsertLuaPatchErrInfo(ERR_INFO_ATOMS, uiRet, pstLocal->ThisCid);
    return uiRet;
}

uint32_t CFG_Baktype_MasterAtomRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t SESSION = sizeof(uint16_t); // before the atoms
    if (!uiLen)
        return CFG_OK;
    // Keeps the subtraction below from wrapping. Of 10 bytes received, the 8 from offset 2 on are
    // restored as atoms.
    if (uiLen < SESSION)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "MasterAtom");
    const uint32_t uiRet = MIM_MasterAtom_Restore(MIM_GetGlobalMasterAtom(), static_cast<uint8_t *>(pvData) + SESSION,
                                                  uiLen - SESSION, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]Restore global atom finish.");
    return uiRet;
}

// Runs when the transaction ends, in whatever way. Stage and lock are put right first on each
// path, before it is decided whether the run goes on.
uint32_t CFG_Bakevt_BackUpRecoveryNotify(uint32_t uiStatus, uint32_t uiResult, void *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSVERIFY_CB *pstCb = pstLocal->pstMsVerify;
    if (!pstCb)
        return CFG_OK;
    pstCb->enRecoveryStage = CFG_MS_BAKUPDB_RECOVERYCONFIG_TRANS_END;
    // Has to precede the deletion of the session that holds the lock.
    const uint32_t uiRet = CFG_UnLock(pstLocal->uiLrID, 0, pstCb->usHealSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "unlock config self-healing session");
    // The session must stay for that further attempt, so this returns before it is deleted.
    if (pstCb->bHealStarting)
        return CFG_OK; // who starts it hears of the failure and may try again
    LeaveHealSession(*pstCb, pstLocal);
    if (pstCb->enState != CFG_MS_VERIFY_STATE_RECOVERY)
        return CFG_OK; // interrupted
    const bool bDone = uiStatus == CFG_BAK_NOTIFY_FINISHED && !uiResult;
    // A finished transaction with an error and a failed one raise the alarm; another status just
    // interrupts the run.
    if (!bDone) {
        if (uiStatus == CFG_BAK_NOTIFY_FINISHED || uiStatus == CFG_BAK_NOTIFY_FAILED)
            CFG_ReportMsVerifyAlarm(pstCb, pstLocal);
        return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_INTERUPT, pstCb, nullptr);
    }
    // The checkpoint file has reached the standby, so the backup alarms of both kinds are cleared
    // along with the difference.
    if (pstCb->bCkpFileDiff) {
        for (uint32_t uiKind : {0, 1})
            CFG_ReportBackupFailAlarmClear(uiKind, pstLocal);
        pstCb->bCkpFileDiff = 0;
    }
    return CFG_RetryMsVerifyFsmRun(pstLocal);
}

uint32_t CFG_RetryMsVerifyFsmRun(CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSVERIFY_CB *pstCb = pstLocal->pstMsVerify;
    // Makes the coming comparison skip the healing step; EndHealing clears it again.
    pstCb->bRecheck = 1;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]check inconsit again, enState is %u", pstCb->enState);
    // The lists of the first comparison are dropped, since the second one fills them anew from the
    // initial state.
    CFG_MsVerify_FreeTblIdBuf(pstCb);
    CFG_MsVerify_FreeFileList(pstCb);
    pstCb->enState = CFG_MS_VERIFY_STATE_INIT;
    pstCb->uiInfocode = CFG_MSVERIFY_OK;
    // The second comparison has the scope of the first: automatic, manual for everything, or files
    // alone when another virtual system's operator asked.
    CFG_MSVERIFY_EVT enEvent = MS_VERIFY_EVT_AUTO;
    if (pstCb->uiVerifyType != CFG_MSVERIFY_AUTOMATIC)
        enEvent = Concerns(*pstCb, 0) ? MS_VERIFY_EVT_MANUAL : MS_VERIFY_EVT_MANUAL_FILE;
    return CFG_MsVerifyFsmRun(pstLocal, enEvent, pstCb, nullptr);
}

uint32_t CFG_ReportMsVerifyAlarm(CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    // A database difference is reported by itself and hides differing startup files. A differing
    // checkpoint file alone raises no alarm here.
    if (pstCb->bMasterDiff || pstCb->bRdbDiff)
        return CFG_ReportDBMsVerifyAlarm(pstLocal);
    if (pstCb->bStartupDiff)
        for (const CFG_MSVERIFY_FILE_NODE &stFile : ListOf<CFG_MSVERIFY_FILE_NODE>(pstCb->stFileList))
            if (!stFile.bConsistent && Concerns(*pstCb, stFile.uiVrID))
                CFG_ReportVsMsFileVerifyAlarm(stFile.uiVrID, pstLocal);
    return CFG_OK;
}

// ---- How far it is

void CFG_SetSlaveRecoveryDBStage(uint32_t uiStage, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->pstMsVerify)
        pstLocal->pstMsVerify->enRecoveryStage = uiStage;
}

bool CFG_IsBakDBRestoring(CFG_LOCAL_DATA *pstLocal)
{
    // False without a control block, so callers need no check of their own.
    return pstLocal->pstMsVerify && pstLocal->pstMsVerify->enRecoveryStage == CFG_MS_BAKUPDB_RECOVERYCONFIG_BEGIN;
}

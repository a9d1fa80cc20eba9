/*
 * Starts the saves that the component runs for itself and deals with their results when they end.
 * An automatic save must first pass the checks on whether it may run now, then those on whether it
 * is worth while. The saves for automatic saving, server backup and local backup hand a small job
 * to an inner transaction, whose end callback takes it back and looks the domain's block up again
 * by its ids. In the block of an automatic save, bFinished and TransId tell whether one is
 * running, so a start and its end must both keep them right. Saves of startup files at risk form a
 * chain instead: the end of one calls the same function, which picks the next.
 */
#include "file/save/background_save.h"

#include "debug/alarm/active_alarm.h"
#include "debug/log_id.h"
#include "debug/trace/save_trace.h"
#include "file/inner_transaction.h"
#include "file/local_backup/backup_check.h"
#include "file/local_backup/local_backup.h"
#include "file/local_backup/local_backup_file.h"
#include "file/save/automatic_save.h"
#include "file/save/own_save.h"
#include "file/save/save_admission.h"
#include "file/save/save_detection.h"
#include "file/server/periodic_backup.h"
#include "file/server/server_rotation.h"
#include "file/server/server_transfer.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/app_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/config_policy.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/verification_file.h"
#include "platform/depository/system_state.h"
#include "platform/depository/virtual_system.h"
#include "platform/helpers/comparison.h"
#include "platform/log/trace_record.h"
#include "platform/model/point.h"
#include "platform/system/startup.h"
#include "platform/system/task.h"
#include "session/session.h"
#include "vs/config_restore.h"
#include "vs/description.h"
#include "vs/life_cycle.h"

namespace
{

// ---- Automatic saves: what a running one remembers ----------------------------------------------

struct AutoSaveJob {
    // Ids and not a pointer to the block, because EndOfSave has to find out whether the block
    // still exists.
    DomainId stDomain;
    uint32_t uiReason; // uiSaveType when the save began: others write that field while the save runs
    bool bForCommits;
    // Read before the transaction starts, so a change made while the save runs is not counted as
    // saved. After success it becomes uiLastConfigId.
    uint32_t uiUserConfigId; // what the save has at least
};

struct LocalBackupJob {
    DomainId stDomain; // no pointer to its block: the domain may be deleted meanwhile
    uint32_t uiTransNo;
};

// Notes in the log and in the trace why no save begins.
bool Refuse(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_AUTOSAVE_END enEnd, const char *szText, CFG_LOCAL_DATA *pstLocal)
{
    TraceAutoSave(pstAutoSave, enEnd);
    // Without a text the refusal goes to the trace only, which the callers use for reasons such as
    // an unchanged configuration.
    if (szText)
        LogSaveRefusal(CFG_OK, szText, CFG_SAVE_AUTO, pstAutoSave->uiVrID, pstLocal);
    // The result is false in all cases, so a check can trace, log and refuse in one return
    // statement.
    return false;
}

// Any state but idle counts, so a trial that is just being cancelled holds the save back as well.
// A virtual system without a handle is not on trial.
bool IsOnTrial(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(pstAutoSave->uiVrID, pstLocal);
    if (!pstTrial || pstTrial->enTestrunState == CFG_TESTRUN_IDLE)
        return false;
    CFG_DEBUG("[AutoSave]Session[0x%x] is (cancel) test run!", pstTrial->usSessionId);
    return true;
}

bool MayStartNow(const CFG_AUTOSAVE_CB *pstAutoSave, const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (IsOnTrial(pstAutoSave, pstLocal))
        return Refuse(pstAutoSave, CFG_AUTOSAVE_END_TESTRUN, "the system is in the trial running state", pstLocal);
    // The start clears bFinished and EndAutoSave sets it again, so a second save cannot overwrite
    // the TransId that the end of the first one still needs.
    if (!pstAutoSave->bFinished) {
        CFG_DEBUG("[AutoSave]Vs %u Previous AutoSave not Finished!", pstAutoSave->uiVrID);
        return Refuse(pstAutoSave, CFG_AUTOSAVE_END_PREVIOUS, nullptr, pstLocal);
    }
    uint32_t uiRefusal = CFG_OK;
    if (!CFG_CheckCanDoSave(pstRec, pstAutoSave, &uiRefusal, pstLocal))
        return false;
    if (IsAutoSaveForbidden(pstAutoSave)) {
        CFG_DEBUG("[AutoSave]Vs %u Previous Forbid Save Now!", pstAutoSave->uiVrID);
        return Refuse(pstAutoSave, CFG_AUTOSAVE_END_FORBID, nullptr, pstLocal);
    }
    if (CFG_IsOnIssuState(pstLocal)) {
        CFG_DEBUG("[AutoSave]Vs %u Previous Forbid Save Now, it is on issu state!", pstAutoSave->uiVrID);
        return Refuse(pstAutoSave, CFG_AUTOSAVE_END_ISSU, nullptr, pstLocal);
    }
    return true;
}

// The transaction number links this outcome to the record that TraceAutoSave inserted at the
// start. It must therefore be the number used there.
void UpdateTrace(uint32_t uiTransNo, CFG_AUTOSAVE_END enEnd, uint32_t uiRet)
{
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_AUTO_SAVE, &uiRet, uiTransNo, enEnd);
}

// ---- The local backup ------------------------------------------------------------------------------

// Deletes the new backup if it equals the backup before. True if it did.
bool DropUnchangedBackup(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    // Without these two there is nothing to compare. The backup is kept and the configuration ids
    // stay as they are.
    if (!pstBackup->IsChgSave || !*pstBackup->szTime)
        return false;
    CFG_DEBUG("[AutoBackupLocal]Backup file time %s.", pstBackup->szTime);
    char szPath[256] = "";
    // If no path can be made for the new file, the failure is noted and the backup is treated as a
    // different one, so it is kept.
    if (uint32_t uiRet = CFG_AutoBakLoc_GetFileNameByFileTime(szPath, pstBackup->szTime, pstLocal)) {
        Fail(uiRet, "GetFileName");
    } else if (CFG_AutoBakLoc_CheckBakFileCrcSame(pstBackup, szPath, pstLocal)) {
        CFG_DEBUG("[AutoBackupLocal]Backup file is the same[%u, %s].", pstBackup->uiCurConfigId, szPath);
        Report(CFG_AutoBakLoc_BakFileCrcSameProc(pstBackup, szPath, pstLocal), "CrcSameProc");
        return true;
    }
    // Reached only when the new backup stays. Its id becomes the last one before the current one
    // is cleared; the other order would lose it.
    pstBackup->uiLastConfigId = pstBackup->uiCurConfigId;
    pstBackup->uiCurConfigId = 0;
    CFG_DEBUG("[AutoBackupLocal]Set backup configuration id[%u]\r\n", pstBackup->uiLastConfigId);
    return false;
}

// A successful save first stops the timer for another try, or that would start a save which is no
// longer needed. A backup dropped as unchanged ends here, so the file list, the management file
// and the cold slave are not touched for it. A step that fails is reported and the next one still
// runs.
void KeepLocalBackup(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_AutoBakLoc_StopDelayTryTimer(pstBackup, pstLocal), "StopDelayTry");
    pstBackup->uiFirstRun = 0;
    if (DropUnchangedBackup(pstBackup, pstLocal))
        return;
    Report(CFG_AutoBakLoc_UpAndBackFileList(pstBackup, pstBackup->szTime, pstLocal), "Update Failed");
    Report(CFG_AutoBakLoc_SaveToMngFile(pstBackup, pstLocal), "saveMng Failed");
    Report(CFG_StartTransFileMng2ColdSlave(pstBackup->pstAutoSave->uiVrID, pstLocal), "ColdSlave");
}

// Keeps the reason for the failure in uiLastRet, starts the timer for another try and logs the
// reason as text. The code has to be taken from the response first, since the text is made from
// it.
void RetryLocalBackup(CFG_AUTOBAK_LOCAL_CB *pstBackup, DMS_MSG **ppstRsp, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    Fail(uiRet, "SaveLocalFail");
    pstBackup->uiLastRet = CFG_AutoBakLoc_GetSaveActionErrorCode(uiRet, ppstRsp, pstLocal);
    Report(CFG_AutoBakLoc_StartDelayTryTimer(pstBackup, pstLocal), "StartTimerFailed");
    char szText[256] = "";
    CFG_AutoBakLoc_TransInfoCode2String(pstBackup->uiLastRet, szText, pstLocal);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_SAVE_REFUSED, "%s%_VSID", szText, pstBackup->pstAutoSave->uiVrID);
}

// ---- Startup files at risk ---------------------------------------------------------------------------

constexpr uint32_t RISK_SAVES_MOST = 121; // so that the chain ends when the saves of a virtual system always fail

// Whether the virtual system runs, its users are warned that its startup file is out of date, and the board may write
// that file. The warning ends when the virtual system has no startup file.
bool NeedsRiskSave(uint32_t uiLrID, uint32_t uiVrID, char (&szFile)[CFG_FILE_NAME_LEN], CFG_LOCAL_DATA *pstLocal)
{
    if (DEP_VsStateGet(uiLrID, uiVrID) != CFG_VS_RUNNING || !DEP_VsLoginRiskSavTipsFlgGet(uiLrID, uiVrID) ||
        WhatToSave(uiVrID, false, pstLocal) != OwnSave::FILE)
        return false;
    // ChooseRiskSave uses one buffer for all the virtual systems it tries. A name left over from
    // another one must not pass the test below.
    szFile[0] = 0;
    if (CFG_GetCurrStartupFile(uiLrID, uiVrID, szFile, pstLocal) == CFG_OK && *szFile)
        return true;
    DEP_VsLoginRiskSavTipsFlgSet(uiLrID, uiVrID, 0);
    CFG_BakOneVsLoginRiskTipsFlg(uiLrID, uiVrID, 0, CFG_SESSION_NONE, pstLocal);
    return false;
}

// Puts the next virtual system to save and its file into the record. The name of the file stays empty if there is none.
void ChooseRiskSave(uint32_t uiWanted, CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    char szFile[CFG_FILE_NAME_LEN] = "";
    // True ends the search. The record gets the id together with the name, so both belong to the
    // same virtual system.
    auto Take = [&](uint32_t uiLrID, uint32_t uiVrID) {
        if (!NeedsRiskSave(uiLrID, uiVrID, szFile, pstLocal))
            return false;
        pstRec->uiVrId = uiVrID;
        return CopyText(pstRec->szFileName, szFile) == CFG_OK;
    };
    // One candidate is enough if a certain virtual system is wanted or there is no virtual system
    // mode. For example, a wanted 5 tries only 5, while CFG_VS_ALL without the mode tries only 0.
    if (uiWanted != CFG_VS_ALL || !pstLocal->uiVsMode) {
        Take(pstLocal->uiLrID, uiWanted == CFG_VS_ALL ? 0 : uiWanted);
        return;
    }
    // Each round starts at the head of the list again and keeps no position. A virtual system that
    // is still flagged after its save is picked once more, which is why RISK_SAVES_MOST has to
    // bound the chain.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (Take(stVrCb.uiLrID, stVrCb.uiVrID))
            return;
}

// ---- The end of an automatic save ----------------------------------------------------------------------

void EndOfSave(void *pvPrivate, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    // Takes ownership back from the transaction, so the job is freed on each way out of this
    // function.
    const Block<AutoSaveJob> job(static_cast<AutoSaveJob *>(pvPrivate));
    if (!job)
        return;
    const auto [uiLrID, uiVrID] = job->stDomain;
    CFG_DEBUG("CFG_AutoSaveSubTransFree for vr %u, RetCode = 0x%08x\r\n", uiVrID, uiRet);
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return; // the domain was deleted meanwhile
    // The branches below and the trace depend on the reason this save was started for.
    // CFG_StartSaveBackupCfgLocalTrans, for one, sets the field to 9 without looking at bFinished,
    // so it may have changed during the save.
    pstAutoSave->uiSaveType = job->uiReason;
    // The first save after a start has an end of its own. None of the steps below, not even
    // EndAutoSave, is done here for it.
    if (pstAutoSave->uiSaveType == CFG_AUTOSAVE_START_REBOOT)
        return CFG_AutoSaveSubTransFreeForFirstSave(pstAutoSave, uiRet, pstLocal);
    if (pstAutoSave->uiSaveType == CFG_AUTOSAVE_START_DETECTION)
        EndDetectedSave(uiRet, pstLocal);
    // EndAutoSave resets TransId to CFG_AUTOSAVE_TRANS_NONE, so the number that uiSentSave needs
    // has to be taken before that call.
    const uint32_t uiSave = pstAutoSave->TransId;
    EndAutoSave(pstAutoSave, uiRet ? CFG_AUTOSAVE_END_LOCAL_FAILED : CFG_AUTOSAVE_END_OK, uiRet);
    if (uiRet == CFG_OK)
        TakeAsStartupFile(uiVrID, job->bForCommits, pstLocal);
    else
        DelaySaveAgain(pstAutoSave, pstLocal);
    if (uiRet || job->bForCommits)
        return; // the startup file may not have changed, so the servers need no copy
    // Both fields must be set before the transfer starts, because it gets nothing but the block.
    // The id is the one from the start of the save: if that was 40 and a user has reached 42
    // meanwhile, 40 is noted, and the two later changes still count as new.
    pstAutoSave->uiLastConfigId = job->uiUserConfigId;
    pstAutoSave->uiSentSave = uiSave;
    CFG_TransFile2BackupServerStart(pstAutoSave, pstLocal);
}

} // namespace

// ---- Automatic saves -----------------------------------------------------------------------------------

void TraceAutoSave(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_AUTOSAVE_END enEnd, uint32_t uiRet, uint32_t uiTransNo)
{
    CFG_AUTO_SAVE_TRACE stTrace{};
    stTrace.Result = uiRet;
    stTrace.Trans = uiTransNo;
    stTrace.Vs = pstAutoSave->uiVrID;
    // Sixteen bits are enough: the start reasons end at 10 and the end reasons at 12.
    stTrace.StartReason = static_cast<uint16_t>(pstAutoSave->uiSaveType);
    stTrace.EndReason = static_cast<uint16_t>(enEnd);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_AUTO_SAVE, &stTrace, 0, 0);
}

// The trace comes first because it needs TransId, which the next line resets. Setting bFinished
// lets MayStartNow pass again; an end that left it out would block all later automatic saves of
// this block.
void EndAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, CFG_AUTOSAVE_END enEnd, uint32_t uiRet)
{
    UpdateTrace(pstAutoSave->TransId, enEnd, uiRet);
    pstAutoSave->TransId = CFG_AUTOSAVE_TRANS_NONE;
    pstAutoSave->bFinished = 1;
}

uint32_t CFG_StartAutoSaveMtnTrans(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || !pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoSaveMtnTrans");
    if (!MayStartNow(pstAutoSave, pstRec, pstLocal))
        return CFG_OK;
    // Not worth saving does not mean that nothing is to be done. If uiLastConfigId is 37, the
    // user's id is 40 and the next startup file already equals the configuration, 40 is noted and
    // the transfer is started without a save.
    if (!CFG_IsCanDoAutoSave(pstAutoSave, pstLocal)) {
        // A user may have saved the configuration, and the servers still need a copy.
        if (CFG_VsConfigIsSame2NextStartup(pstAutoSave->uiLrID, pstAutoSave->uiVrID, pstLocal))
            pstAutoSave->uiLastConfigId = DEP_VsUserConfigIDGetByVsMode(pstAutoSave->uiLrID, pstAutoSave->uiVrID);
        CFG_TransFile2BackupServerStart(pstAutoSave, pstLocal);
        return CFG_OK;
    }
    // Allocated before the transaction starts, so a lack of memory is found while there is still
    // nothing to undo.
    Block<AutoSaveJob> job(NewBlock<AutoSaveJob>(pstLocal));
    if (!job)
        return Fail(CFG_ERR_MALLOC_FAILED, "AutoSaveMtnTrans");
    *job = {{pstAutoSave->uiLrID, pstAutoSave->uiVrID},
            pstAutoSave->uiSaveType,
            IsForCommits(*pstRec),
            DEP_VsUserConfigIDGetByVsMode(pstAutoSave->uiLrID, pstAutoSave->uiVrID)};
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    uint32_t uiTransNo = CFG_AUTOSAVE_TRANS_NONE;
    if (uint32_t uiRet = StartInner(SaveRequest(CFG_SUB_TRANS_AUTOSAVE, "TAUTOSAVE", "TSAVECFGFILE"), nullptr, pstRec,
                                    sizeof(*pstRec), pstAutoSave->uiVrID, &pstSub, pstLocal, &uiTransNo)) {
        // The block has not been changed yet: bFinished is still set, so a later attempt is
        // possible. The job is freed on return.
        TraceAutoSave(pstAutoSave, CFG_AUTOSAVE_END_UNDEFINE, uiRet, uiTransNo);
        return uiRet;
    }
    // From here the end callback owns the job. Releasing it any earlier would leak it if
    // StartInner failed.
    pstSub->pvPrivate = job.release();
    pstSub->pfnEnd = CFG_AutoSaveSubTransFree;
    pstAutoSave->TransId = uiTransNo;
    pstAutoSave->bFinished = 0;
    TraceAutoSave(pstAutoSave, CFG_AUTOSAVE_END_OK, CFG_OK, uiTransNo);
    CFG_DEBUG("Send a inner action to CFG for auto save, SubTrans Create: AutoSaveMtnTrans");
    return CFG_OK;
}

void CFG_AutoSaveSubTransFree(void *pvPrivate, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    EndOfSave(pvPrivate, uiRet, pstLocal);
}

bool CFG_IsCanDoAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    // While one of these alarms is active, neither CPU load nor an unchanged configuration keeps
    // the save from running, whatever its reason.
    if (CFG_IsActAlarmExist(CFG_ALARM_DBMS_ERROR, pstLocal) ||
        CFG_IsVsFileMsVerifyAlarmExist(pstAutoSave->uiVrID, pstLocal))
        return true;
    // The recovery flag forces a save only for intervals below 2880 minutes. With 1440 the save
    // runs at once; with 2880 the tests for its reason decide.
    if (CFG_GetDBRecoveryAutoSaveFlag(pstLocal) && pstAutoSave->uiInterval < CFG_AUTOSAVE_LONG_WAIT)
        return true;
    const bool bNewCode = DEP_GetLocVericodeUpdateFlag() == 1;
    switch (pstAutoSave->uiSaveType) {
    case CFG_AUTOSAVE_START_DELAY:
    case CFG_AUTOSAVE_START_DAILY:
        // A new code version replaces both tests. Otherwise the load is asked before the change,
        // and as each test traces its own refusal, one attempt leaves one reason at most.
        return bNewCode || (CFG_IsCpuUnderLimit(pstAutoSave, pstLocal) && CFG_IsVsConfigChanged(pstAutoSave, pstLocal));
    case CFG_AUTOSAVE_START_CYCLE: {
        const bool bDue =
            CFG_IsIncrConfigFileOverUpper(pstAutoSave, pstLocal) && CFG_IsCpuUnderLimit(pstAutoSave, pstLocal);
        // Unlike above, a new code version replaces only the tests of size and load here. There
        // must still be a change, or a next startup file that has to become a data file.
        return (bDue || bNewCode) &&
               (CFG_IsNeedChangeNextStartFile2Dat(pstLocal) || CFG_IsVsConfigChanged(pstAutoSave, pstLocal));
    }
    // Other reasons, such as a backup or a reboot, are not held back by load, size or lack of
    // changes.
    default:
        return true;
    }
}

bool CFG_IsIncrConfigFileOverUpper(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    // The size of the increment matters only under the policy that saves each commit. Otherwise
    // this test lets the save pass.
    if (!SavesEachCommit(pstLocal->stPolicy))
        return true;
    const uint64_t ullSize = CMF_DBDiff_GetRealDataSize(pstAutoSave->uiVrID, pstLocal);
    const uint32_t uiLimit = pstLocal->stPolicy.uiValue89;
    // Compares a percentage, rounded down: a size of 150 with a limit of 200 gives 75, so an
    // uiIncFileSize of 75 passes and 76 refuses. The product is formed in 64 bits. A limit of 0
    // counts as 0 percent, which also avoids a division by zero.
    if ((uiLimit ? ullSize * 100 / uiLimit : 0) >= pstAutoSave->uiIncFileSize)
        return true;
    CFG_DEBUG("[AutoSave]The Incr configuration file less than the upper limit, LrId = %u, VrId = %u.",
              pstAutoSave->uiLrID, pstAutoSave->uiVrID);
    return Refuse(pstAutoSave, CFG_AUTOSAVE_END_SMALL_INCREMENT,
                  "the incremental configuration file doesn't reach the upper limit", pstLocal);
}

bool CFG_IsCpuUnderLimit(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRate = QEB_ChangeToSmoothCpu(QEB_CpupUseRateGet());
    // The limit itself is still allowed: with uiCpulimit 50, a smoothed rate of 50 passes and 51
    // refuses.
    if (uiRate <= pstAutoSave->uiCpulimit)
        return true;
    CFG_DEBUG("[AutoSave]CPU UseRate[%d%%] greater than [%d%%]\r\n", uiRate, pstAutoSave->uiCpulimit);
    return Refuse(pstAutoSave, CFG_AUTOSAVE_END_CPU, "CPU usage is too high", pstLocal);
}

bool CFG_IsVsConfigChanged(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if (IsSaveWorthwhile(pstAutoSave->uiVrID, pstLocal))
        return true;
    CFG_DEBUG("[AutoSave]Vs %u Configuration is not Change, Don't AutoSave!", pstAutoSave->uiVrID);
    return Refuse(pstAutoSave, CFG_AUTOSAVE_END_UNCHANGED, nullptr, pstLocal);
}

bool CFG_IsNeedChangeNextStartFile2Dat(CFG_LOCAL_DATA *pstLocal)
{
    // Both queries return 0 on success, and one that fails counts as no need for a change. The
    // file asked about is that of virtual system 0.
    uint32_t uiPolicy = 0, uiIsDat = 0;
    return !CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_DATA_FILE, pstLocal) && uiPolicy &&
           !CFG_NextStartupFileIsDat(pstLocal->uiLrID, 0, &uiIsDat, pstLocal) && !uiIsDat;
}

// ---- The periodic backup to servers --------------------------------------------------------------------

uint32_t CFG_StartSaveBackupFileTrans(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_SAVE_REC *pstRec,
                                      CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCycle || !pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveBackupFile");
    Block<DomainId> domain(NewBlock<DomainId>(pstLocal));
    if (!domain)
        return Fail(CFG_ERR_MALLOC_FAILED, "SaveBackupFile");
    *domain = {pstCycle->uiLrID, pstCycle->uiVrID};
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = StartInner(SaveRequest(CFG_SUB_TRANS_AUTOSAVE, "TAUTOSAVE", "InnerSave"), nullptr, pstRec,
                                    sizeof(*pstRec), pstCycle->uiVrID, &pstSub, pstLocal))
        return uiRet;
    pstSub->pvPrivate = domain.release();
    pstSub->pfnEnd = CFG_EndSaveBackupFileTrans;
    // The cycle changes its state only once the transaction exists. After a failed start it is as
    // before, and the caller gets the error.
    pstCycle->uiSubTransId = pstSub->uiSubTransNo;
    pstCycle->uiState = CFG_BACKUP_CYCLE_SAVING;
    CFG_DEBUG("CFG_StartSaveBackupFileTrans: Send a inner action to CFG for back up server save");
    return CFG_OK;
}

void CFG_EndSaveBackupFileTrans(void *pvPrivate, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    const Block<DomainId> domain(static_cast<DomainId *>(pvPrivate));
    if (!domain)
        return;
    CFG_DEBUG("CFG_EndSaveBackupFileTrans for vr %u, RetCode = 0x%08x\r\n", domain->uiVrID, uiRet);
    CFG_BACKUP_CYCLE_CB *pstCycle = CFG_GetCycleBackupCB(domain->uiLrID, domain->uiVrID, pstLocal);
    if (!pstCycle)
        return;
    // Cleared for success and failure alike, before anything below can start a new step of the
    // cycle.
    pstCycle->uiSubTransId = CFG_BACKUP_NO_TRANS;
    // A failed save is not sent. The timer runs once, and the state tells that it is there to
    // repeat the save.
    if (uiRet) {
        Report(CFG_BackupServerCycleStartTimer(pstCycle, CFG_BACKUP_AGAIN_MS, CFG_TIMER_ONCE, pstLocal),
               "CycleStartTimer");
        pstCycle->uiState = CFG_BACKUP_CYCLE_SAVE_AGAIN;
        return;
    }
    // The servers may have been removed while the save ran. Then the temporary file has no use: it
    // is deleted, this round is closed and the next one is prepared.
    if (!CFG_IsBackUpServerValid(pstCycle)) {
        Report(CFG_DeleteTmpBackUpFile(pstCycle, pstLocal), "DeleteTmpFile");
        CFG_TransferBackupServerFileOver(pstCycle, pstLocal);
        CFG_BeginNextProcess(pstCycle, pstLocal);
        return;
    }
    char szPath[256] = "";
    if (CFG_GetFtpFileFullPath(pstCycle->szTmpFile, szPath, pstLocal) == CFG_OK)
        Report(CMF_ProtectFile(szPath), "ProtectFile");
    // State and server are set before the transfer begins, because it learns both from the cycle
    // alone.
    pstCycle->uiState = CFG_BACKUP_CYCLE_SENDING;
    pstCycle->uiServer = CFG_BACKUP_SERVER_NUM - 1; // so that the first one is next
    Report(CFG_InitTmpBackUpServer(pstCycle, pstLocal), "InitTmpServer");
    Report(CFG_TransferFileToBackupServer(pstCycle, pstLocal), "TransferFile");
}

// ---- The local backup ------------------------------------------------------------------------------------

uint32_t CFG_StartSaveBackupCfgLocalTrans(CFG_AUTOBAK_LOCAL_CB *pstBackup, const CFG_SAVE_REC *pstRec,
                                          CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !pstBackup->pstAutoSave || !pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveLocalBackup");
    CFG_AUTOSAVE_CB *pstAutoSave = pstBackup->pstAutoSave;
    // TraceAutoSave takes the start reason from the block, so it has to be set before the first
    // record is written. A running automatic save keeps its own reason in its job.
    pstAutoSave->uiSaveType = CFG_AUTOSAVE_START_BACKUP_LOCAL;
    Block<LocalBackupJob> job(NewBlock<LocalBackupJob>(pstLocal));
    if (!job)
        return Fail(CFG_ERR_MALLOC_FAILED, "SaveLocalBackup");
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    uint32_t uiTransNo = CFG_AUTOSAVE_TRANS_NONE;
    if (uint32_t uiRet = StartInner(SaveRequest(CFG_SUB_TRANS_AUTOSAVE, "TAUTOSAVE", "InnerSave"), nullptr, pstRec,
                                    sizeof(*pstRec), pstAutoSave->uiVrID, &pstSub, pstLocal, &uiTransNo)) {
        TraceAutoSave(pstAutoSave, CFG_AUTOSAVE_END_UNDEFINE, uiRet, uiTransNo);
        return uiRet;
    }
    *job = {{pstAutoSave->uiLrID, pstAutoSave->uiVrID}, uiTransNo};
    // The job could be filled only after StartInner had given the number. It keeps that number
    // itself because TransId and bFinished of the block are left to automatic saves.
    pstSub->pvPrivate = job.release();
    pstSub->pfnEnd = CFG_EndSaveBackupCfgLocalTrans;
    TraceAutoSave(pstAutoSave, CFG_AUTOSAVE_END_OK, CFG_OK, uiTransNo);
    CFG_DEBUG("CFG_StartSaveBackupCfgLocalTrans: Send a inner action to CFG for back up server save");
    return CFG_OK;
}

void CFG_EndSaveBackupCfgLocalTrans(void *pvPrivate, DMS_MSG **ppstRsp, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    const Block<LocalBackupJob> job(static_cast<LocalBackupJob *>(pvPrivate));
    if (!job)
        return;
    // Done before the domain is looked up, so the record gets its outcome even if the domain has
    // been deleted.
    UpdateTrace(job->uiTransNo, uiRet ? CFG_AUTOSAVE_END_LOCAL_FAILED : CFG_AUTOSAVE_END_OK, uiRet);
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(job->stDomain.uiLrID, job->stDomain.uiVrID, pstLocal);
    if (!pstAutoSave)
        return;
    if (uiRet)
        RetryLocalBackup(&pstAutoSave->stLocalBackup, ppstRsp, uiRet, pstLocal);
    else
        KeepLocalBackup(&pstAutoSave->stLocalBackup, pstLocal);
}

// ---- Startup files at risk -------------------------------------------------------------------------------

void CFG_CycleStartRiskAutoSaveForVsCurStartupFile(void *pvPrivate, DMS_MSG **, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    // Serves as the first call and as the end of each save in the chain. The result of the save
    // before is not looked at, so a failure does not stop the chain.
    Block<CFG_RISK_SAVE_PARA> pstPara(static_cast<CFG_RISK_SAVE_PARA *>(pvPrivate));
    if (!pstPara)
        return;
    // With a count of 120 one more save starts and makes it 121; the next call stops here. The
    // parameter is freed on return.
    if (pstPara->uiCount >= RISK_SAVES_MOST)
        return Note("RiskSavAutoStop", pstPara->uiCount);
    // Asked again in each round, so switching the policy off ends a chain that is already running.
    if (!(pstLocal->stPolicy.uiFlags126 & CFG_POLICY_FLAG_LOGIN_TIPS))
        return Note("RiskSavPolicyOff");

    CFG_SAVE_REC stRec{};
    stRec.ucSaveType = CFG_SAVE_RISK;
    Note("PreRiskSav", pstPara->uiVrID);
    ChooseRiskSave(pstPara->uiVrID, &stRec, pstLocal);
    // The record began as zeros, so an empty name means that no virtual system was chosen and the
    // chain is complete.
    if (!*stRec.szFileName)
        return Note("NoNeedVsRiskSav", pstPara->uiVrID);

    pstPara->uiCount++;
    // The save gets the pointer while this function still owns it. If the start fails, no end will
    // come, and the parameter is freed here.
    const uint32_t uiRet = CFG_StartSaveMtnTransWithPrivate(&stRec, CFG_CycleStartRiskAutoSaveForVsCurStartupFile,
                                                            pstPara.get(), pstLocal);
    Note("VsRiskSavStart", uiRet);
    if (uiRet == CFG_OK)
        pstPara.release(); // the save's end comes back with it
}

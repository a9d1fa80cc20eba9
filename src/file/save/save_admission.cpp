/*
 * Decides whether a save may start, and turns a refusal into a code for the requester and an entry
 * in the log. A save request enters at CFG_CheckCanDoSaveProc, which first settles the startup
 * lock and writes the session into it, then asks about the state of the system, and puts the
 * lock's mark back if that second part refuses. The checks return true to go on; on false the
 * reason is normally in *puiRet. CFG_CheckCanDoSave and CFG_CheckOtherCanDoSave also accept an
 * automatic save's control block, so that its refusals can leave a trace.
 */
#include "file/save/save_admission.h"

#include "debug/log_id.h"
#include "file/local_backup/backup_check.h"
#include "file/save/background_save.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "platform/depository/session.h"
#include "platform/depository/system_state.h"
#include "platform/depository/virtual_system.h"
#include "platform/system/board.h"
#include "platform/system/startup.h"
#include "restore/board_state.h"
#include "restore/dcn.h"
#include "restore/replay/second_restore.h"
#include "session/candidate.h"
#include "session/lock/startup_lock.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint32_t BUSY_STANDBY_BUILDRUN = 11;
constexpr uint8_t DAT_WITHOUT_BUILDRUN = 3; // ucDatContent of the policies
constexpr uint32_t OPERATION_AUTO_SAVE = 0;

bool IsOneOf(uint8_t ucType, std::initializer_list<uint8_t> types)
{
    for (uint8_t ucOne : types)
        if (ucOne == ucType)
            return true;
    return false;
}

// One refusal: its code for the requester, its text for the log, its trace for an automatic save.
struct Refusal {
    uint32_t uiRet;
    // Not owned: the text need only live until Refuse returns, which lets RefuseLocked pass a
    // buffer from its stack.
    const char *szText;
    CFG_AUTOSAVE_END enTraceEnd = CFG_AUTOSAVE_END_OK; // OK: no trace
};

// Returns false in all cases, so a check can end with "return Refuse(...)" and have code, log and
// trace done in one step.
bool Refuse(const Refusal &stWhy, const CFG_SAVE_REC *pstRec, const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t *puiRet,
            CFG_LOCAL_DATA *pstLocal)
{
    *puiRet = stWhy.uiRet;
    LogSaveRefusal(stWhy.uiRet, stWhy.szText, pstRec->ucSaveType, pstRec->uiVrId, pstLocal);
    // The plain truth test relies on CFG_AUTOSAVE_END_OK being zero.
    if (pstAutoSave && stWhy.enTraceEnd)
        TraceAutoSave(pstAutoSave, stWhy.enTraceEnd, stWhy.uiRet);
    return false;
}

bool IsDeleteInTheWay(const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    // The listed types go ahead even while configuration data is deleted, and for them the state
    // isn't even asked. Type 4 passes at once, for example, whereas an automatic save (1) is
    // refused as long as the deletion lasts.
    return !IsOneOf(pstRec->ucSaveType, {0, CFG_SAVE_VR_OF_RECORD, CFG_SAVE_NAMED_FILE, CFG_SAVE_TO_NETWORK,
                                         CFG_SAVE_DEFAULT_FILE, CFG_SAVE_ALL_VS, 14, CFG_SAVE_DATABASE_ONLY}) &&
           CFG_IsDeleteConfigDataState(pstLocal);
}

bool RefuseLocked(uint16_t usAsking, uint16_t usHolder, const CFG_SAVE_REC *pstRec, uint32_t *puiRet,
                  CFG_LOCAL_DATA *pstLocal)
{
    // Large enough: with two five-digit session numbers the text has 112 characters.
    char szText[160];
    snprintf(szText, sizeof(szText),
             "The current session %u is unable to save startup file, because another session %u is locking startup "
             "file.",
             usAsking, usHolder);
    return Refuse({CFG_INFO_STARTUP_LOCKED, szText}, pstRec, nullptr, puiRet, pstLocal);
}

// The mark is one for the domain: a refused save leaves it as it was found, so that another
// operation of whatever session keeps it.
class MarkAsFound
{
public:
    MarkAsFound(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
    {
        if (const CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal)) {
            // The lookup gives a const block, but Restore has to write to it. The pointer leads
            // into the control block itself, so that block must outlive this object.
            pstLock = const_cast<CFG_STARTUP_LOCK *>(&pstVrCb->stStartupLock);
            usSession = pstLock->usOperSsnID;
            uiOperation = pstLock->uiOperation;
        }
    }
    void Restore() const
    {
        // Without a control block nothing was remembered, so there is nothing to put back.
        if (!pstLock)
            return;
        pstLock->usOperSsnID = usSession;
        pstLock->uiOperation = uiOperation;
    }

private:
    CFG_STARTUP_LOCK *pstLock = nullptr;
    uint16_t usSession = CFG_SESSION_NONE;
    uint32_t uiOperation = CFG_STARTUP_OPER_NONE;
};

// What is left once the startup file is free.
bool CheckSystem(uint32_t uiLrID, uint32_t uiVrID, const CFG_SAVE_REC *pstRec, uint32_t *puiRet,
                 CFG_LOCAL_DATA *pstLocal)
{
    // No control block of an automatic save is passed from here, so refusals on this path are
    // logged but not traced.
    if (!CFG_CheckCanDoSave(pstRec, nullptr, puiRet, pstLocal))
        return false;
    if (pstLocal->bOverLoad == 1) {
        CFG_DEBUG("Now CFG Is OVER load, you can not save. \r\n");
        return Refuse({CFG_ERR_OVER_LOAD, "the system is overloaded"}, pstRec, nullptr, puiRet, pstLocal);
    }
    if (!IsVsReadyForSave(uiLrID, uiVrID, pstLocal)) {
        CFG_DEBUG("Vs %u is not ready with state %u, you can not save.", uiVrID, DEP_VsStateGet(uiLrID, uiVrID));
        return Refuse({CFG_ERR_SYSTEM_NOT_READY, "the virtual system is not ready"}, pstRec, nullptr, puiRet, pstLocal);
    }
    // CFG_CheckFileCrc comes last because it can write to the profile: a save that another check
    // refuses must not have changed anything there.
    return CFG_CheckBuildrunCanDoSave(pstRec, puiRet, pstLocal) && CFG_CheckFileCrc(uiVrID, pstRec, puiRet, pstLocal);
}

} // namespace

// An automatic save is logged with its virtual system, any other as a failure with code and save
// type. So uiRet goes unused for the former and uiVrID for the latter.
void LogSaveRefusal(uint32_t uiRet, const char *szText, uint8_t ucSaveType, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (ucSaveType == CFG_SAVE_AUTO)
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_SAVE_REFUSED, "%s%_VSID", szText, uiVrID);
    else
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "%s (save type %u)", szText, ucSaveType);
}

bool IsVsReadyForSave(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiState = DEP_VsStateGet(uiLrID, uiVrID);
    uint32_t uiPolicy = 0;
    // A stopped virtual system counts as ready only if the policy could be read and is 1. A failed
    // read is treated like a policy that forbids the save.
    return uiState == CFG_VS_RUNNING ||
           (uiState == CFG_VS_STOPPED && !CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_SAVE_STOPPED_VS, pstLocal) &&
            uiPolicy == 1);
}

void EndStartupOperation(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal);
    // Only the session that stands in the mark may clear it; otherwise the end of one operation
    // would wipe out the mark of another session's.
    if (pstVrCb && pstVrCb->stStartupLock.usOperSsnID == usSessionId)
        CFG_ResetStartupLockStatus(uiLrID, uiVrID, usSessionId, pstLocal);
}

bool CFG_CheckCanDoSaveProc(DMS_MSG *pstReq, const CFG_SAVE_REC *pstRec, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal)
{
    // The one refusal that sets no code, since puiRet itself may be the null pointer.
    if (!pstReq || !pstRec || !puiRet || !pstLocal)
        return false;
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    // In this mode the virtual system is declared running and all checks are skipped; no mark is
    // set in the startup lock either.
    if (DMF_IsCfgTransMode()) {
        DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_RUNNING);
        return true;
    }
    // Has to be taken before the lock check, which overwrites the mark.
    const MarkAsFound stMark(uiLrID, uiVrID, pstLocal);
    // A refusal here needs no Restore: the lock check writes the mark only after its last way to
    // refuse.
    if (!CFG_CheckStartupLockForSave(uiLrID, uiVrID, CMF_GetSessionID(pstReq), puiRet, pstRec, pstLocal)) {
        CFG_DEBUG("can not do save ret : %x", *puiRet);
        return false;
    }
    if (CheckSystem(uiLrID, uiVrID, pstRec, puiRet, pstLocal))
        return true;
    stMark.Restore();
    return false;
}

bool CFG_CheckStartupLockForSave(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t *puiRet,
                                 const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    // Only the result matters: a session that can't be found must not get into the mark.
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession)) {
        *puiRet = Fail(uiRet, "GetSession");
        return false;
    }
    if (pstRec->ucSaveType == CFG_SAVE_ALL_VS &&
        !CFG_CheckStartupLockForSaveAllVs(uiLrID, uiVrID, puiRet, pstRec, pstLocal))
        return false;
    CFG_STARTUP_LOCK *pstLock = nullptr;
    if (uint32_t uiRet = CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstLock)) {
        *puiRet = Fail(uiRet, "whoLockStartup");
        return false;
    }
    // The lock stops a save only if a startup file is meant. With session 7 as holder, a save
    // acting for session 9 is refused when ucSaveStartup is 1; when it is 0, the save goes on and
    // sets its mark.
    if (pstLock->usLockStartSsnID != CFG_SESSION_NONE && pstRec->ucSaveStartup == 1) {
        const uint16_t usAsking = ActingSession(usSessionId);
        if (usAsking != pstLock->usLockStartSsnID)
            return RefuseLocked(usAsking, pstLock->usLockStartSsnID, pstRec, puiRet, pstLocal);
    }
    // The mark gets the request's own session number, not the acting one compared above.
    // EndStartupOperation must be given this same number to clear it.
    pstLock->usOperSsnID = usSessionId;
    const bool bAuto = pstRec->ucSaveType == CFG_SAVE_AUTO;
    // Other types, 4 for example, change only the session in the mark and leave uiOperation as it
    // was.
    if (bAuto || IsOneOf(pstRec->ucSaveType, {0, CFG_SAVE_VR_OF_RECORD, CFG_SAVE_ALL_VS, CFG_SAVE_DATABASE_ONLY})) {
        pstLock->uiOperation = bAuto ? OPERATION_AUTO_SAVE : static_cast<uint32_t>(CFG_STARTUP_OPER_SAVE);
        CMF_Debugging(3, 2, "info", "LrID=0x%x VrID=0x%x SsnId=0x%x OperType=0x%x SaveType=0x%x Operation=%s.", uiLrID,
                      uiVrID, usSessionId, pstLock->uiOperation, pstRec->ucSaveType, "Save Next Startup File");
    }
    return true;
}

bool CFG_CheckStartupLockForSaveAllVs(uint32_t, uint32_t, uint32_t *puiRet, const CFG_SAVE_REC *,
                                      CFG_LOCAL_DATA *pstLocal)
{
    // A single locked virtual system stops the whole save, whoever holds the lock. System 0 is
    // left out here; the caller looks at the lock of the request's own system afterwards, and
    // there the holder may pass.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (stVrCb.uiVrID != 0 && stVrCb.stStartupLock.uiLocked) {
            *puiRet = Fail(CFG_INFO_STARTUP_LOCKED, "SaveAllstartup");
            return false;
        }
    return true;
}

bool CFG_CheckCanDoSave(const CFG_SAVE_REC *pstRec, const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t *puiRet,
                        CFG_LOCAL_DATA *pstLocal)
{
    auto No = [&](const Refusal &stWhy) { return Refuse(stWhy, pstRec, pstAutoSave, puiRet, pstLocal); };
    if (IsDeleteInTheWay(pstRec, pstLocal)) {
        CFG_DEBUG("\r\nSystem is delete config data state......\r\n");
        return No({CFG_ERR_SYSTEM_BUSY, "the system is deleting configuration data", CFG_AUTOSAVE_END_FORBID});
    }
    if (pstLocal->DcnStartupMode == CFG_DCN_PROTECT) {
        CFG_DEBUG("Now CFG Is DCN_Protected, you can not save. \r\n");
        return No({CFG_INFO_DCN_PROTECTED, "the system is in DCN_Protected mode", CFG_AUTOSAVE_END_DCN});
    }
    // Type 11 is let through because it is the save that belongs to the batch backup; the others
    // have to wait until the batch is over.
    if (pstRec->ucSaveType != CFG_SAVE_BEFORE_BATCH && IsBatchRunning(pstLocal->stBackupCb)) {
        CFG_DEBUG("New CFG Is Batch Backup, System is Busy, you can not save.\r\n");
        // Tells the requester which work keeps the system busy, as the code alone is shared with
        // other refusals.
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_BATCH_BACKUP);
        return No({CFG_ERR_SYSTEM_BUSY, "the system is busy backing up the new configuration in batches",
                   CFG_AUTOSAVE_END_NO_BACKUP});
    }
    if (!CFG_CheckCanDoSave_HOOK(pstLocal)) {
        CFG_DEBUG("VNF Restore backupfile Now!\r\n");
        return No({CFG_ERR_SYSTEM_BUSY, "the system is in restore state", CFG_AUTOSAVE_END_FORBID});
    }
    return CFG_CheckOtherCanDoSave(pstRec, pstAutoSave, puiRet, pstLocal);
}

bool CFG_CheckOtherCanDoSave(const CFG_SAVE_REC *pstRec, const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t *puiRet,
                             CFG_LOCAL_DATA *pstLocal)
{
    if (SecondRestoreRuns(pstLocal)) {
        CFG_DEBUG("2nd Restore Now!\r\n");
        return Refuse({CFG_INFO_2ND_RESTORE, "the system is in restore state", CFG_AUTOSAVE_END_FORBID}, pstRec,
                      pstAutoSave, puiRet, pstLocal);
    }
    // Only saves that concern the startup file, the whole configuration or the database are
    // stopped in mini-system mode, be it the current start or the next. A named file with both
    // flags 0 still passes. This refusal names no trace end, so an automatic save leaves no trace
    // of it.
    if ((pstRec->ucSaveStartup == 1 || pstRec->ucWholeConfig == 1 || pstRec->ucSaveType == CFG_SAVE_DATABASE_ONLY) &&
        (CFG_IsNextStartupMiniSystemMode(pstLocal) || CFG_IsCurStartupMiniSystemMode(pstLocal)))
        return Refuse({CFG_INFO_MINI_SYSTEM, "the system is in mini-system mode"}, pstRec, pstAutoSave, puiRet,
                      pstLocal);
    return true;
}

bool CFG_CheckBuildrunCanDoSave(const CFG_SAVE_REC *pstRec, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal)
{
    // With this pair of policies both the buildrun check and the autoexec check below are skipped.
    if (SavesEachCommit(pstLocal->stPolicy) && pstLocal->stPolicy.ucDatContent == DAT_WITHOUT_BUILDRUN)
        return true;
    if (!CFG_CheckBuildrunForSave(puiRet, pstRec, pstLocal))
        return false;
    if (pstLocal->CompState != CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT)
        return true;
    CFG_DEBUG("Now CFG Is system init ready auto exec, System is not ready, you can not save.");
    return Refuse({CFG_ERR_SYSTEM_NOT_READY, "CFG is in autoexec state"}, pstRec, nullptr, puiRet, pstLocal);
}

bool CFG_CheckBuildrunForSave(uint32_t *puiRet, const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    const bool bFirst = pstLocal->CompState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT;
    if (!bFirst) {
        // Outside the first buildrun two things must come together for a refusal: a virtual system
        // or top instance in the buildrun, and information in the standby's buildrun. If either is
        // missing, the save goes on.
        if (!(DEP_IsBuildrunHaVRExist() || DEP_IsBuildrunHaTopInstanceExist()) || !DEP_IsBakBuildrunHaInfo())
            return true;
        CFG_AddSysBusyInfoCodeParas(pstLocal, BUSY_STANDBY_BUILDRUN);
    }
    CFG_DEBUG("Now CFG Is first buildrun, System is not ready, you can not save.");
    return Refuse({CFG_ERR_RESERVEDD, "the system is performing the first buildrun operation"}, pstRec, nullptr, puiRet,
                  pstLocal);
}

// Compares no checksum: it sets the one in the profile to 0 before the save, and refuses only if
// that fails.
bool CFG_CheckFileCrc(uint32_t uiVrID, const CFG_SAVE_REC *pstRec, uint32_t *puiRet, CFG_LOCAL_DATA *pstLocal)
{
    char szWorkPath[CFG_PATH_LEN] = "";
    // Concerns only system 0, a startup save and a zip file outside the work directory. The order
    // matters: szWorkPath is filled by the call before the comparison reads it, and if the path
    // can't be had, the save goes on with the profile untouched.
    if (uiVrID != 0 || pstRec->ucSaveStartup != 1 || !CFG_IsZipFile(pstRec->szFileName, pstLocal) ||
        CFG_GetWorkDataPath(szWorkPath, pstLocal) ||
        !strncmp(pstRec->szFileName, szWorkPath, strnlen(szWorkPath, CFG_PATH_LEN)))
        return true;
    const uint32_t uiRet = CFG_SetStartupFileCrcToProfile(0, "", pstLocal);
    if (uiRet == CFG_OK)
        return true;
    // Only a full disk keeps a reason of its own; all other errors reach the requester as a
    // missing profile item.
    const uint32_t uiWhy = uiRet == PLT_ERR_DISK_FULL ? CFG_ERR_NOT_ENOUGH_DISK_SPACE : CFG_ERR_PROFILE_ITEM_NOT_EXIST;
    return Refuse({uiWhy, "set file Crc unsuccess"}, pstRec, nullptr, puiRet, pstLocal);
}

/*
 * Carries out requests to set, clear or delete a startup configuration file, and two smaller ones:
 * file contexts and start info. Setting and clearing take the same path: find the virtual system,
 * refuse while a batch backup runs or the system is not running, finish a save, mark the startup
 * file as in work, read the record, make the change, then tell logs, alarms and the standby.
 * Deleting a file goes without readiness check and mark, and its result travels inside the
 * response. What later work has to pick up is left as flags in pstLocal->stFile.
 */
#include "file/startup/startup_action.h"

#include <algorithm>
#include <array>

#include "backup/event/held_answer.h"
#include "backup/event/saved_file_event.h"
#include "backup/tell_standby.h"
#include "backup/type/config_file_type.h"
#include "debug/alarm/active_alarm.h"
#include "debug/log_id.h"
#include "debug/registration.h"
#include "file/configuration_file.h"
#include "file/inner_transaction.h"
#include "file/local_backup/local_backup_file.h"
#include "file/save/automatic_save.h"
#include "file/save/own_save.h"
#include "file/save/save_bookkeeping.h"
#include "file/save/save_detection.h"
#include "file/save/save_prohibition.h"
#include "file/save/save_worker.h"
#include "file/save/unsaved_alarm.h"
#include "file/security_context.h"
#include "file/startup/delete_startup.h"
#include "file/startup/point_base.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "frame/queue/app_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/change_report.h"
#include "frame/state/local_data.h"
#include "frame/time/auto_save_timer.h"
#include "ha/verification/verification_file.h"
#include "platform/system/place.h"
#include "restore/source/chain.h"
#include "session/candidate.h"
#include "session/lock/startup_lock.h"
#include "vs/held_file.h"
#include "vs/life_cycle.h"
#include "vs/reach.h"

namespace
{

// Added to the answer of a clearing that was refused because the copy of the profile would find no
// room.
constexpr uint32_t INFO_PEER_SPACE_LOW = 3137;
constexpr uint32_t LOG_RESET_FAILED = 0x08151081;
constexpr uint32_t MANAGEMENT_CODE = 4;
constexpr uint8_t POLICY_FORBID_AFTER_SET = 32; // of ucFlags87

// What an action works on.
struct Request {
    // The order of these fields counts: SettleAfterSet unpacks them and CFG_ResetStartupFinishProc
    // fills them by position. The first two have the same type, so a swap would still compile.
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    CFG_LOCAL_DATA *pstLocal = nullptr;
};

// The startup file is that of the board for a virtual system that has none.
uint32_t FindOut(const DMS_MSG *pstReq, Request &stWho, const char *szItem)
{
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &stWho.uiLrID, &stWho.uiVrID, &stWho.usSessionId, stWho.pstLocal))
        return Fail(uiRet, szItem);
    // From here on the checks, the mark, the change and the events concern the serving virtual
    // system, which need not be the one that the request named.
    stWho.uiVrID = ServingVs(stWho.uiLrID, stWho.uiVrID);
    return CFG_OK;
}

// The startup file is in work as long as this lives.
class StartupInWork
{
public:
    // Takes the mark at construction. That can fail, so whoever creates one must look at uiRet
    // before touching the startup file.
    StartupInWork(const Request &stWho, uint32_t uiOperation)
        : stWho(stWho),
          uiRet(CFG_SetStartupLockStatus(stWho.uiLrID, stWho.uiVrID, stWho.usSessionId, uiOperation, stWho.pstLocal))
    {
    }
    // Gives back only a mark that was obtained here. After a failed attempt it may belong to
    // another session, which still works under it.
    ~StartupInWork()
    {
        if (uiRet == CFG_OK)
            CFG_ResetStartupLockStatus(stWho.uiLrID, stWho.uiVrID, stWho.usSessionId, stWho.pstLocal);
    }
    // A copy would give the mark back a second time, while the original still counts on it.
    StartupInWork(const StartupInWork &) = delete;
    StartupInWork &operator=(const StartupInWork &) = delete;

private:
    // A copy, not a reference: the mark is given back with the very ids it was taken with, even if
    // the caller's request changes meanwhile.
    const Request stWho;

public:
    const uint32_t uiRet;
};

// Setting and clearing call this before they take the mark, so a refusal leaves nothing to undo.
// szBusy only words the diagnosis; the returned code tells the two causes apart.
uint32_t CheckReady(const Request &stWho, const char *szBusy)
{
    CFG_LOCAL_DATA *pstLocal = stWho.pstLocal;
    if (IsBatchRunning(pstLocal->stBackupCb)) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_SYSTEM_BUSY, "%s", szBusy);
        // Lets the answer say what keeps the system busy, beyond the bare code.
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_BATCH_BACKUP);
        return CFG_ERR_SYSTEM_BUSY;
    }
    if (uint32_t uiState = DEP_VsStateGet(stWho.uiLrID, stWho.uiVrID); uiState != CFG_VS_RUNNING) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_SYSTEM_NOT_READY, "Vs %u is not ready with state %u", stWho.uiVrID,
                 uiState);
        return CFG_ERR_SYSTEM_NOT_READY;
    }
    return CFG_OK;
}

void LogOperation(const Request &stWho, uint32_t uiOperation, const char *szOperation)
{
    CMF_Debugging(3, 2, "info", "LrID=0x%x VrID=0x%x SsnId=0x%x OperType=0x%x Operation=%s.", stWho.uiLrID,
                  stWho.uiVrID, stWho.usSessionId, uiOperation, szOperation);
}

// What follows from every change of the next startup file.
void TellOfChange(const Request &stWho, uint32_t uiEvent)
{
    CFG_LOCAL_DATA *pstLocal = stWho.pstLocal;
    // The unsaved changes are forgotten for virtual system 0 alone; for another one that record
    // stays as it is.
    if (stWho.uiVrID == 0)
        ForgetUnsaved(pstLocal);
    CFG_ReportManEventLog(stWho.usSessionId, uiEvent, MANAGEMENT_CODE, pstLocal);
    CFG_ReportNetconfStartupChange(stWho.usSessionId, stWho.uiVrID, pstLocal);
    // Only raised here, and only under a policy that saves each commit. Nothing in this function
    // acts on it.
    if (SavesEachCommit(pstLocal->stPolicy))
        pstLocal->stFile.uiNextStartupChanged = 1;
}

// Runs once the new file is set. No step here can turn the action into a failure, hence no return
// value.
void SettleAfterSet(const Request &stWho)
{
    const auto [uiLrID, uiVrID, usSessionId, pstLocal] = stWho;
    EndDeletedAlarm(uiVrID, pstLocal);
    if (uiVrID == 0)
        CFG_SetDefaultStartupSaveRestoreProc(uiVrID, pstLocal);
    CFG_VsConfigurationUnsavedAlarmEnd(uiVrID, CFG_UNSAVED_END_STARTUP_CHANGED, pstLocal);
    CFG_DealWithVsFileVerifyAlarm(uiVrID, pstLocal);
    // The old timer goes in any case, and a new one starts only if the policy asks for it. With
    // ucFlags87 = 0x21 the test gives 32 and the timer starts; with 0x1F it gives 0 and none is
    // left running.
    CFG_AutoSaveForbidTimerDestroyForVs(uiLrID, uiVrID, pstLocal);
    if (pstLocal->stPolicy.ucFlags87 & POLICY_FORBID_AFTER_SET)
        Report(CFG_AutoSaveForbidTimerStartForCli(uiLrID, uiVrID, pstLocal),
               "SetStartUpErr"); // the file is set all the same
    TellOfChange(stWho, CFG_MAN_EVENT_SET);
}

// Ends a pending restore of the automatic save when the startup file of virtual system 0 is
// cleared. With neither a pending mark nor ticks left there is nothing to end, and no trace is
// written.
void StopSaveRestore(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_RESTORE_STATE &stState = pstLocal->stFile.stSaveRestore;
    if (!stState.uiPending && !stState.uiTicks)
        return;
    // Emptied before the backup call, which therefore finds the stopped state and not the old one.
    stState = {};
    CFG_BackupSaveRestoreAdd(pstLocal);
    CFG_SAVE_RESTORE_TRACE stTrace{};
    stTrace.uiSaveType = CFG_SAVE_AUTO;
    stTrace.uiReason = CFG_SAVE_RESTORE_STOP_RESET_STARTUP;
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SAVE, &stTrace, 0, 0);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "reset the next configuration file, save restore stop");
}

// pfnPath chooses the area, the own one or the backup one. Its error is handed on unchanged, since
// the caller must recognise a missing backup area by its code. A file that does not exist counts
// as deleted.
uint32_t DeleteUpgradeFile(uint32_t (*pfnPath)(const char *, char *, CFG_LOCAL_DATA *), CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = pfnPath(CFG_SEC_UPGRADE_FILE, szPath, pstLocal))
        return uiRet;
    if (!KEL_VFS_IsFileExist(szPath))
        return CFG_OK;
    uint32_t uiRet = CFG_DeleteFile(szPath, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "Delete SecUpgradeFile ret = %u\r\n", uiRet);
    return uiRet;
}

// The name in the first block, which need not end in a zero.
uint32_t NameToDelete(const DMS_MSG *pstReq, char (&szName)[CFG_FILE_NAME_LEN + 1])
{
    // Where the name starts: behind the message header and one block header.
    constexpr uint32_t VALUE = sizeof(CFG_CFGI_MSG_HDR) + sizeof(CFG_CFGI_BLOCK);
    const uint32_t uiMsgLen = CFG_CommMsgLenGet(pstReq);
    // The length is tested first, so the block count is read only from a message that has room for
    // it. It also keeps uiMsgLen - VALUE below from wrapping round.
    if (uiMsgLen < VALUE || CfgiHead(pstReq)->usBlockNum == 0)
        return CFG_ERR_FILENAME_INVALID;
    const auto *pstBlock = reinterpret_cast<const CFG_CFGI_BLOCK *>(CfgiHead(pstReq) + 1);
    const uint32_t uiLen = pstBlock->usLen;
    // The length in the block is the sender's claim and is held against what really arrived: in a
    // message of VALUE + 10 bytes a name of 10 passes and one of 12 is refused.
    if (uiLen == 0 || uiLen > CFG_FILE_NAME_LEN || uiLen > uiMsgLen - VALUE)
        return CFG_ERR_FILENAME_INVALID;
    memcpy(szName, pstBlock + 1, uiLen);
    // The buffer is one byte longer than the longest block accepted, so this zero fits even when
    // uiLen equals CFG_FILE_NAME_LEN.
    szName[uiLen] = '\0';
    // Counts up to the first zero, which may come before uiLen. A block of full length therefore
    // passes only if it has a zero inside; without one the text is one character too long.
    return strlen(szName) < CFG_FILE_NAME_LEN ? CFG_OK : CFG_ERR_FILENAME_INVALID;
}

// Returns the code that the response is to carry. Details for the user are added as information
// codes on the way, so this has to run before the response is built.
uint32_t DeleteFileOf(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t INFO_INVALID = 51;
    char szName[CFG_FILE_NAME_LEN + 1] = "";
    if (uint32_t uiRet = NameToDelete(pstReq, szName)) {
        AddTextInfoCode(INFO_INVALID, "configuration file", pstLocal);
        return Fail(uiRet, "pstBlockHeader");
    }
    if (!CFG_ValidateFileName(szName, pstLocal))
        return Fail(CFG_ERR_FILENAME_INVALID, "ValidateFileName");
    Request stWho;
    // The ids are used as the message gives them, without the change to the serving virtual system
    // that FindOut makes. stWho.pstLocal stays null here; the calls below take pstLocal itself.
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &stWho.uiLrID, &stWho.uiVrID, &stWho.usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    if (uint32_t uiRet = CFG_DeleteCfgFile(stWho.uiLrID, stWho.uiVrID, szName, pstLocal)) {
        // Only for a file in use does the answer name the file; other failures give the code
        // alone.
        if (uiRet == CFG_ERR_FILE_USED_BY_SYSTEM)
            AddTextInfoCode(uiRet, szName, pstLocal);
        return Fail(uiRet, "DeleteCfgFile");
    }
    // Cleared first, so that no leftover bytes of the stack go to the standby with the name.
    CFG_BAK_DEL_CFGFILE stDeleted{};
    stDeleted.uiLrID = stWho.uiLrID;
    stDeleted.uiVrID = stWho.uiVrID;
    CopyText(stDeleted.aucFileName, szName);
    Report(TellStandby(CFG_BAKEVT_DELETE_CFG_FILE, &stDeleted, pstLocal),
           "ExecBackup"); // the file is gone here, and that was asked
    return CFG_OK;
}

} // namespace

// Searches the wait queues one after the other for the context itself. Without a queue array the
// loop never starts and the answer is false.
bool IsStillQueued(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    for (uint16_t usAt = 0; pstLocal->pstWaitQueue && usAt < pstLocal->QueueNum; ++usAt)
        if (CFG_IsMsgContextInQueue(&pstLocal->pstWaitQueue[usAt], pstContext, pstLocal))
            return true;
    return false;
}

// ---- Setting the next startup file ---------------------------------------------------------------

uint16_t CFG_GetOrgSessionId(const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The control block serves the debug text alone and may be null, which prints type 0. The
    // result depends only on the session id in the message.
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    CFG_DEBUG("[set startup]type = %d\r\n.", pstVrCb ? pstVrCb->stQvcm.stEntry.Type : 0);
    return ActingSession(CMF_GetSessionID(pstReq));
}

// Two results are kept apart: an error up to the change is returned and ends the action, while the
// outcome of the file check goes into the response, with the file set nevertheless.
uint32_t CFG_ActionSetDefaultStartupProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal,
                                         DMS_MSG **ppstRsp)
{
    Request stWho;
    stWho.pstLocal = pstLocal;
    if (uint32_t uiRet = FindOut(pstReq, stWho, "GetMsgSysEnv"))
        return uiRet;
    if (uint32_t uiRet = CheckReady(stWho, "CFG Is Batch Backup, SetDefStartup Return System Busy."))
        return uiRet;
    FinishSaveOnThread(pstLocal);
    // Has to come before the mark, which copies the request: mark, release and event log then all
    // name the acting session. The clearing action keeps the session of the message.
    stWho.usSessionId = CFG_GetOrgSessionId(pstReq, stWho.uiLrID, stWho.uiVrID, pstLocal);
    // Needs a name: it then lives to the end of the function and is given back on every return
    // below, whereas an unnamed object would give it back at once.
    const StartupInWork stMark(stWho, CFG_STARTUP_OPER_SET_DEFAULT);
    if (stMark.uiRet) {
        CMF_Diag(pstLocal->ThisCid, stMark.uiRet,
                 "The current session %u is unable to set startup file, because another session is locking startup "
                 "file.",
                 stWho.usSessionId);
        return Fail(stMark.uiRet, "SetStartupLock");
    }

    CFG_SET_STARTUP_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    LogOperation(stWho, CFG_STARTUP_OPER_SET_DEFAULT, "Set Next Startup File");
    // The field comes from a message and may fill its array without a zero. It must end in one
    // before it is used as text.
    EndText(stRec.szFileName);
    const char *szName = stRec.szFileName;
    // Any other name would leave the next start without a configuration, or reach a file elsewhere.
    if (!CFG_ValidateFileName(szName, pstLocal) || !MayBeFileOfVs(stWho.uiVrID, szName, pstLocal))
        return Fail(CFG_ERR_FILENAME_INVALID, "StartupName");
    const bool bByBoard = stRec.ucByOperation == CFG_STARTUP_BY_BOARD;
    // This return comes before the change, so no event, alarm or flag follows, and no response is
    // made here.
    if (bByBoard && !IsOwnFile(stWho.uiVrID, szName, pstLocal))
        return CFG_OK; // somebody has chosen one since the board's save
    uint32_t uiCheckRet = CFG_OK;
    // The flag is true when the board or a save asks, and false for other requests. uiCheckRet is
    // filled by reference and can hold an error although the call itself succeeds.
    if (uint32_t uiRet =
            SetNextStartupFile(stWho.uiLrID, stWho.uiVrID, szName,
                               bByBoard || stRec.ucByOperation == CFG_STARTUP_BY_SAVE, uiCheckRet, pstLocal))
        return Fail(uiRet, "UpdateDefault");

    SettleAfterSet(stWho);
    // Failing to build the response does not undo the setting, so the steps below still run and
    // the error is returned only at the end.
    const uint32_t uiRet = CFG_CreateActionRspMsg(pstReq, pstAtom, uiCheckRet, pstLocal, ppstRsp);
    CFG_DeleteSecUpgradeFile(pstLocal);
    CFG_ResetMiniSystemStartupMode(pstLocal);
    pstLocal->stFile.uiCheckCfgPending = 1;
    HoldAnswerForStandby(*ppstRsp, pstLocal);
    return uiRet;
}

// The own file goes first, and if that fails the one in the backup area is not tried.
uint32_t CFG_DeleteSecUpgradeFile(CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = DeleteUpgradeFile(CFG_MakeQebcfgAllPath, pstLocal))
        return Fail(uiRet, "DelSecUpgrade");
    uint32_t uiRet = DeleteUpgradeFile(CFG_MakeBakQebcfgAllPath, pstLocal);
    // A board without a backup area has no second file, so CFG_INFO_NO_BACKUP_AREA ends as CFG_OK;
    // other codes are failures.
    return uiRet && uiRet != CFG_INFO_NO_BACKUP_AREA ? Fail(uiRet, "DelBakSecUpgrade") : CFG_OK;
}

// Does nothing unless the next start is set to the mini system. The mode is changed here first and
// then passed on, and a failed copy to the peer home is reported without keeping the news from the
// standby.
uint32_t CFG_ResetMiniSystemStartupMode(CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsNextStartupMiniSystemMode(pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = CFG_SetNextStartupMode("data", pstLocal))
        return Fail(uiRet, "SetNextMode");
    Report(CFG_SynQebcfg2PeerHome(1, pstLocal), "SynIniErr");
    if (uint32_t uiRet = TellStandby(CFG_BAKEVT_STARTUP_MODE, nullptr, pstLocal))
        return Fail(uiRet, "ExecBackup");
    return CFG_OK;
}

// ---- Clearing it -----------------------------------------------------------------------------------

bool CFG_IsDiskLow4SyncQebcfg2PeerHome(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "", szCopy[CFG_PATH_LEN] = "";
    if (CFG_MakeQebcfgAllPath(CFG_FILE_PROFILE, szPath, pstLocal) ||
        CFG_MakeBakQebcfgAllPath(CFG_FILE_PROFILE, szCopy, pstLocal))
        return false; // no copy is made
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    // A missing or empty profile needs no room. The test for a positive length also guards the
    // cast: -1 would become 18446744073709551615 bytes, and any disk would look too small.
    return iLen > 0 && CMF_IsDiskLow(szCopy, static_cast<uint64_t>(iLen), pstLocal->stHead.pvMem);
}

void CFG_LogResetConfigFail(const char *szText, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    // One log id serves the failures of clearing; the text tells the stages apart: PeerSpaceLow,
    // ResetStartInfo or SynIniErr.
    SSP_DiagLog(pstLocal->ThisCid, LOG_RESET_FAILED, "%s, Retcode=%u", szText, uiRet);
}

// Errors before the change end the action with everything as it was. Once the startup information
// is reset there is no way back, so the remaining steps run even if the copy to the peer home
// fails.
uint32_t CFG_ActionResetStartupProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Request stWho;
    stWho.pstLocal = pstLocal;
    if (uint32_t uiRet = FindOut(pstReq, stWho, "GetDomainID"))
        return uiRet;
    if (uint32_t uiRet = CheckReady(stWho, "CFG Is Batch Backup, ResetStartup Return System Busy."))
        return uiRet;
    FinishSaveOnThread(pstLocal);
    const StartupInWork stMark(stWho, CFG_STARTUP_OPER_RESET);
    if (stMark.uiRet) {
        CMF_Diag(pstLocal->ThisCid, stMark.uiRet,
                 "The current session %u is unable to reset startup file, because another session is locking startup "
                 "file.",
                 stWho.usSessionId);
        return Fail(stMark.uiRet, "ResetStartupLock");
    }
    LogOperation(stWho, CFG_STARTUP_OPER_RESET, "Clear Next Startup File");

    // Asked before anything is changed, so that a clearing whose copy would find no room is
    // refused as a whole. The refusal stands in the response, tied to the atom by its sequence
    // number and operation code, and the function itself returns CFG_OK.
    if (CFG_IsDiskLow4SyncQebcfg2PeerHome(pstLocal)) {
        uint16_t usSeq = 0, usOpCode = 0;
        CMF_GetAtomSeq(pstAtom, &usSeq);
        CMF_GetAtomOpCode(pstAtom, &usOpCode);
        CFG_LogResetConfigFail("PeerSpaceLow", PLT_ERR_DISK_FULL, pstLocal);
        CMF_AddOpInfoArea(*ppstRsp, usOpCode, PLT_ERR_DISK_FULL, usSeq);
        CMF_AddInfoItem(*ppstRsp, INFO_PEER_SPACE_LOW);
        return CFG_OK;
    }
    std::array<uint8_t, 2> flags;
    if (uint32_t uiRet = ReadRecord(pstAtom, flags))
        return uiRet;
    if (uint32_t uiRet = CFG_ResetStartupFileInfo(stWho.uiLrID, stWho.uiVrID, flags[0], flags[1], pstLocal)) {
        CFG_LogResetConfigFail("ResetStartInfo", uiRet, pstLocal);
        return Fail(uiRet, "ResetStartup");
    }
    // Kept for the end: the file is already cleared here, so the finishing below is due with or
    // without the copy. After a failure the code is returned and the answer is not held for the
    // standby.
    const uint32_t uiRet = CFG_SynQebcfg2PeerHome(1, pstLocal);
    if (uiRet) {
        CFG_LogResetConfigFail("SynIniErr", uiRet, pstLocal);
        Fail(uiRet, "SynIniErr");
    }
    CFG_ResetStartupFinishProc(stWho.uiLrID, stWho.uiVrID, stWho.usSessionId, pstLocal);
    if (!uiRet)
        HoldAnswerForStandby(*ppstRsp, pstLocal);
    return uiRet;
}

// Does what follows a clearing, whose caller has already reset the startup information. It returns
// nothing, so the caller learns of no failure in here.
void CFG_ResetStartupFinishProc(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    UpdatePointBaseOnReset(uiVrID, pstLocal);
    TellStandbySavedFiles(uiVrID, "", pstLocal);
    if (uiVrID == 0)
        StopSaveRestore(pstLocal);
    CFG_AutoSaveForbidTimerDestroyForVs(uiLrID, uiVrID, pstLocal);
    // TellOfChange sees the same ids as the caller, here with the reset event in place of the set
    // event.
    TellOfChange({uiLrID, uiVrID, usSessionId, pstLocal}, CFG_MAN_EVENT_RESET);
    CFG_VsConfigurationUnsavedAlarmEnd(uiVrID, CFG_UNSAVED_END_STARTUP_CHANGED, pstLocal);
    CFG_DealWithVsFileVerifyAlarm(uiVrID, pstLocal);
    CFG_ResetStartupLockStatus(uiLrID, uiVrID, usSessionId, pstLocal);
    CFG_ResetMiniSystemStartupMode(pstLocal);
    pstLocal->stFile.uiCheckCfgPending = 1;
}

// ---- Other actions -----------------------------------------------------------------------------------

uint32_t CFG_ActionSetSelinuxConProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    // The two halves, setting a context and restoring one, are independent, and an empty text or
    // zero flags skips its half. Failures of either are only diagnosed; CFG_OK is returned all the
    // same.
    CFG_SELINUX_CON_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    EndText(stRec.szSetFile);
    EndText(stRec.szRestoreFile);
    EndText(stRec.szSetContext);
    const uint32_t uiFlags = stRec.uiRestoreFlags;
    CFG_DEBUG("CFG_ActionSetSelinuxConProc setFilePath %s restoreFilePath %s setContext %s restoreconFlags %u",
              stRec.szSetFile, stRec.szRestoreFile, stRec.szSetContext, uiFlags);
    const std::string home = PLT_StartupPlace(CMF_GetLRID(pstReq), CMF_GetVRID(pstReq));
    // Both paths are checked before the first is used, so a bad restore path also stops the
    // setting. An empty path means no work and is let through.
    for (const char *szPath : {stRec.szSetFile, stRec.szRestoreFile})
        if (*szPath && !PLT_PathIn(szPath, {home}))
            return Fail(CFG_ERR_FILENAME_INVALID, "ContextPath");
    if (*stRec.szSetFile && *stRec.szSetContext) {
        uint32_t uiRet = CFG_ProtectFileSetSelinuxfilecon(stRec.szSetFile, stRec.szSetContext, pstLocal);
        CFG_DEBUG("CFG_ActionSetSelinuxConProc set selinux file %s,ret %d", stRec.szSetFile, uiRet);
        if (uiRet)
            CMF_Diag(pstLocal->ThisCid, uiRet, "set selinux action setFilePath %s setContext %s ret %d",
                     stRec.szSetFile, stRec.szSetContext, uiRet);
        Request stWho;
        // Done for the backup home even if the call above has failed, as long as the ids can be
        // read from the message.
        if (CFG_GetMsgSysEnv(pstReq, &stWho.uiLrID, &stWho.uiVrID, &stWho.usSessionId, pstLocal) == CFG_OK)
            CFG_SetBakHomeNextStartupFileSelinuxCon(stWho.uiLrID, stWho.uiVrID, stRec.szSetFile, pstLocal);
    }
    // Without flags nothing is restored, even when a path is given.
    if (*stRec.szRestoreFile && uiFlags) {
        uint32_t uiRet = CFG_ProtectFileSelinuxRestorecon(stRec.szRestoreFile, uiFlags, pstLocal);
        CFG_DEBUG("CFG_ProtectFileSelinuxRestorecon %s restoreconFlags %d ret %d", stRec.szRestoreFile, uiFlags, uiRet);
        if (uiRet)
            CMF_Diag(pstLocal->ThisCid, uiRet, "set selinux action restoreFilePath %s restoreconFlags %u ret %d",
                     stRec.szRestoreFile, uiFlags, uiRet);
    }
    return CFG_OK;
}

uint32_t CFG_ActionStartInfoProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    constexpr uint32_t START_INFO_LEN = 68;
    // A byte array alone promises an alignment of 1; this makes the 68 bytes start where a 32-bit
    // word may.
    alignas(uint32_t) std::array<uint8_t, START_INFO_LEN> info;
    if (uint32_t uiRet = ReadRecord(pstAtom, info))
        return uiRet;
    if (uint32_t uiRet = Dep_SetStartInfo(info.data()))
        return Fail(uiRet, "SetStartInfo");
    // Two words that go along with the event: the transaction number and the session id. The start
    // info is already set on this board when they are allocated.
    Block<uint32_t> handle(NewBlock<uint32_t>(pstLocal, 2));
    if (!handle)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    handle.get()[0] = MsgTransNo(pstReq);
    handle.get()[1] = usSessionId;
    // The block changes owner with the move, so handle must not be used afterwards. The session id
    // is passed separately as well.
    const uint32_t uiRet = HandToStandby(CFG_BAKEVT_START_INFO, std::move(handle), pstLocal, usSessionId);
    CFG_DEBUG("CFG_ActionStartInfoProc: backup uiRet = %d", uiRet);
    return uiRet;
}

// ---- Deleting a file -----------------------------------------------------------------------------------

uint32_t CFG_CreateDeleteStartupRsp(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, pstLocal);
    // Success means only that a response exists. If the deletion failed with
    // CFG_ERR_FILENAME_INVALID, the response carries that code and this still returns CFG_OK.
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
}

// The deletion is an argument of the call, so it is over, information codes included, before the
// response is made.
uint32_t CFG_DeleteStartupOrgReqOnNormal(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateDeleteStartupRsp(pstReq, DeleteFileOf(pstReq, pstLocal), pstLocal, ppstRsp);
}

// Refuses without reading the name, so no file is touched during a failover and the sender still
// gets an answer.
uint32_t CFG_DeleteStartupOrgReqOnFailOver(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateDeleteStartupRsp(pstReq, CFG_ERR_DEL_CFGFILE_ON_FAILOVER, pstLocal, ppstRsp);
}

/*
 * Keeps one small record per domain about its last restore, and decides from it and from the
 * domain's control block which alarms to raise and whether to report the board as failed. A record
 * is tied to a startup file by name and checksum, so failures add up only while that file stays
 * unchanged. Writing reads the old record first to carry the count on, and the policy step writes
 * before it reads the counter back. Alarms pass through one function that records diagnostics and
 * then applies the reasons for silence.
 */
#include "restore/source/statistics.h"

#include <algorithm>

#include "debug/alarm/active_alarm.h"
#include "debug/alarm/health_record.h"
#include "debug/system_box.h"
#include "file/startup/choice.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/list.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "platform/log/alarm.h"
#include "platform/log/box.h"
#include "restore/dcn.h"
#include "restore/source/chain.h"
#include "restore/start_log.h"

namespace
{

constexpr uint32_t FILE_READ = 1;
constexpr uint32_t PRODUCT_WANTS_TEXT = 2;   // uiPdtRestorePolicy
constexpr uint32_t SELF_FAILURE_RESTORE = 5; // reason for the high-availability framework

bool IsSuccess(uint32_t uiResult)
{
    // Having had nothing to restore counts as success. CFG_RECOVER_WARNING does not, so a replay
    // with refused lines raises the failure count.
    return uiResult == CFG_RECOVER_OK || uiResult == CFG_RECOVER_NONE;
}

bool IsPolicySet(uint32_t uiPolicy, CFG_LOCAL_DATA *pstLocal)
{
    // The query's return code is dropped; with the value preset to 0, a query that delivers
    // nothing reads as a policy that is not set.
    uint32_t uiValue = 0;
    CFG_GetCfgPolicyByType(&uiValue, uiPolicy, pstLocal);
    return uiValue == 1;
}

// There was no file to read, or none that could be.
bool IsFileProblem(uint32_t uiResult)
{
    return uiResult == CFG_RECOVER_OPEN_FAILED || uiResult == CFG_RECOVER_FILE_NOT_EXIST;
}

// Name and checksum of the file that the next start will use; 0 without one.
void GetNextStartup(uint32_t uiLrID, uint32_t uiVrID, char (&szName)[CFG_FILE_NAME_LEN], uint32_t &uiCrc,
                    CFG_LOCAL_DATA *pstLocal)
{
    // Both outputs are cleared first because the calls below may leave them untouched. Name and
    // checksum together identify a startup file for the whole record logic.
    char szPath[CFG_PATH_LEN];
    szName[0] = '\0';
    uiCrc = 0;
    CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal);
    if (*szName && CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal) == CFG_OK)
        CFG_CalculateFileCRCCode(szPath, &uiCrc, pstLocal);
}

uint32_t WriteRecord(const char *szPath, const CFG_RESTORE_STATISTICS &stRec)
{
    const int32_t iFile = CMF_FOpen(szPath, PLT_OPEN_NEW, nullptr, PLT_MODE_FILE);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "RstStatistics");
    const int32_t iWritten = CMF_FWriteBuf(iFile, &stRec, sizeof(stRec));
    // The close comes first in the condition, so the file is closed even after a short write, and
    // an error on closing counts as a failed write.
    if (CMF_FClose(iFile) || iWritten != static_cast<int32_t>(sizeof(stRec)))
        return Fail(CFG_ERR_FILE_WRITE_FAIL, "RstStatistics");
    KEL_VFS_SetFileModeEx(szPath, PLT_MODE_FILE);
    P_QEB_Chown2QEB(szPath, 0);
    return CFG_OK;
}

uint32_t RaiseAlarm(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiSource, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    // This entry is made before the alarm function can decide to stay silent, so a suppressed
    // alarm still leaves its trace.
    CMF_InsertPadsInfo(CFG_PADS_RESTORE_FAIL, &uiVrID, uiSource, uiResult, pstLocal);
    return CFG_ReportAlarmForRestoreFailed(uiLrID, uiVrID, uiResult, pstLocal);
}

// The text of a .dat file was replayed although its database was wanted.
bool FellBackToText(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    return stVrCb.uiRestoreType == CFG_RESTORE_FROM_DATTEXT && IsRunByMachines(pstLocal->stPolicy) &&
           pstLocal->stHead.uiPdtRestorePolicy != PRODUCT_WANTS_TEXT && !CFG_IsCurrStartupCfgMode(pstLocal);
}

bool IsFromDatabase(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Only domain 0 can answer yes here; for the others the pointer stays null and the result is
    // false.
    const CFG_VR_CTRL_CB *pstVrCb = uiVrID == 0 ? CFG_GetRealVrCtrlCB(uiLrID, 0, pstLocal) : nullptr;
    return pstVrCb &&
           (pstVrCb->uiRestoreType == CFG_RESTORE_FROM_RELDB || pstVrCb->uiRestoreType == CFG_RESTORE_FROM_CFG2DB);
}

// The last replay of the text that the database belongs to was refused some lines, and they are still in it.
bool HasRefusedLines(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    // Reads the record on disk, so a writer has to ask before it replaces that record. Example: a
    // text replay ends with a warning and is stored with checksum X. A later start from the
    // database finds the same name and X and keeps the warning; once the file's content gives
    // another checksum, the old warning no longer applies.
    CFG_RESTORE_STATISTICS stRec{};
    char szName[CFG_FILE_NAME_LEN];
    uint32_t uiCrc = 0;
    GetNextStartup(uiLrID, 0, szName, uiCrc, pstLocal);
    return CFG_ConfigRestoreStatisticsRead(uiLrID, 0, &stRec, pstLocal) == CFG_OK &&
           stRec.uiResult == CFG_RECOVER_WARNING && stRec.uiFileCrc == uiCrc &&
           strcmp(stRec.szStartupFile, szName) == 0;
}

} // namespace

// ---- The file --------------------------------------------------------------------------------------

uint32_t CFG_ConfigRestoreStatisticsFilePath(uint32_t uiLrID, uint32_t uiVrID, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szRelative[CFG_PATH_LEN];
    *szPath = '\0';
    // Domain 0 has its number in the file name, the others their own name. A virtual system
    // without a name therefore has no record path, and szPath stays empty.
    if (uiVrID == 0) {
        snprintf_truncated_s(szRelative, sizeof(szRelative), CFG_STATISTICS_LS_FILE, uiLrID);
    } else {
        const char *szName = DEP_VsNameGet(uiLrID, uiVrID);
        if (!szName || !*szName)
            return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsNameGet");
        snprintf_truncated_s(szRelative, sizeof(szRelative), CFG_STATISTICS_VS_FILE, szName);
    }
    return CFG_GetAbsolutPathName(szRelative, szPath, pstLocal);
}

uint32_t CFG_ConfigRestoreStatisticsRead(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_STATISTICS *pstRec,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RstStatistics");
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_ConfigRestoreStatisticsFilePath(uiLrID, uiVrID, szPath, pstLocal))
        return uiRet;
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    // A missing record is an ordinary state: the writer then starts from zeros and the failure
    // counter gives 0.
    if (iLen < 0)
        return CFG_ERR_FILE_NOT_EXIST;
    // Zero needs its own test because it passes the remainder check. A file with several whole
    // records is accepted, but just the first one is read.
    if (iLen == 0 || iLen % sizeof(*pstRec) != 0)
        return Fail(CFG_ERR_FILE_READ_FAIL, "RstStatistics");
    const int32_t iFile = CMF_FOpen(szPath, FILE_READ, nullptr, 0);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "RstStatistics");
    const int32_t iRead = KEL_VFS_Read(iFile, pstRec, sizeof(*pstRec));
    CMF_FClose(iFile);
    if (iRead != static_cast<int32_t>(sizeof(*pstRec)))
        return Fail(CFG_ERR_FILE_READ_FAIL, "RstStatistics");
    // The bytes come straight from disk, and the name goes into strcmp and %s later, so it must
    // end inside its array.
    pstRec->szStartupFile[CFG_FILE_NAME_LEN - 1] = '\0';
    CFG_DEBUG("Read config restore statistics file <Vs: %u, Startup: %s, RestoreResult: %u, Crc: 0x%08x, ErrCounter: "
              "%u >\r\n",
              pstRec->uiVrID, pstRec->szStartupFile, pstRec->uiResult, pstRec->uiFileCrc, pstRec->uiFailNum);
    return CFG_OK;
}

uint32_t CFG_ConfigRestoreStatisticsWrite(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RstStatistics");
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_ConfigRestoreStatisticsFilePath(uiLrID, uiVrID, szPath, pstLocal))
        return uiRet;
    // This file tells about the text; what else went wrong with the database is over with the next save.
    if (IsFromDatabase(uiLrID, uiVrID, pstLocal) && (IsSuccess(uiResult) || uiResult == CFG_RECOVER_WARNING))
        uiResult = HasRefusedLines(uiLrID, pstLocal) ? CFG_RECOVER_WARNING : CFG_RECOVER_OK;
    // stNew starts as zeros, which is why a success needs no line of its own to bring the failure
    // count back to 0.
    CFG_RESTORE_STATISTICS stOld{}, stNew{};
    if (uint32_t uiRet = CFG_ConfigRestoreStatisticsRead(uiLrID, uiVrID, &stOld, pstLocal)) {
        CFG_DEBUG("Maybe the file %s is not exist, read file error 0x%08x.\r\n", szPath, uiRet);
        // A failed read may have filled part of the structure, and none of that may reach the
        // comparison below.
        stOld = {};
    }
    char szName[CFG_FILE_NAME_LEN];
    uint32_t uiCrc = 0;
    // This is the file of the next start, not necessarily the source just used. The readers of the
    // record ask for the same file, so both sides compare alike.
    GetNextStartup(uiLrID, uiVrID, szName, uiCrc, pstLocal);
    stNew.uiVrID = uiVrID;
    stNew.uiResult = uiResult;
    CopyText(stNew.szStartupFile, szName);
    stNew.uiFileCrc = uiCrc;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    stNew.stTime = stNow;
    if (!IsSuccess(uiResult)) {
        const bool bSameFile = stOld.uiFileCrc == uiCrc && strcmp(stOld.szStartupFile, szName) == 0;
        // Counts failures in a row for one unchanged file. Example: the first failure stores 1 and
        // the next start with the same name and checksum stores 2; if the content is then edited
        // and fails again, the checksum differs and the count is 1. A success in between also
        // leads back to 1.
        stNew.uiFailNum = bSameFile && !IsSuccess(stOld.uiResult) ? stOld.uiFailNum + 1 : 1;
    }
    return WriteRecord(szPath, stNew);
}

uint32_t CFG_ConfigRestoreStatisticsDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_ConfigRestoreStatisticsFilePath(uiLrID, uiVrID, szPath, pstLocal))
        return uiRet;
    return CFG_DeleteFile(szPath, pstLocal);
}

uint32_t CFG_ConfigRestoreFileFailCounter(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_RESTORE_STATISTICS stRec{};
    // No readable record, a successful one, or one about another startup file all give 0, so a
    // caller cannot tell these cases apart.
    if (CFG_ConfigRestoreStatisticsRead(uiLrID, uiVrID, &stRec, pstLocal) || IsSuccess(stRec.uiResult))
        return 0;
    char szName[CFG_FILE_NAME_LEN];
    uint32_t uiCrc = 0;
    GetNextStartup(uiLrID, uiVrID, szName, uiCrc, pstLocal);
    return strcmp(stRec.szStartupFile, szName) == 0 && stRec.uiFileCrc == uiCrc ? stRec.uiFailNum : 0;
}

uint32_t CFG_ConfigRestoreFileClearIneffect(CFG_LOCAL_DATA *pstLocal)
{
    char szPattern[CFG_PATH_LEN], szRelative[64];
    // The asterisk takes the place of a virtual system's name, which turns the path format into a
    // search pattern for the records of them all.
    snprintf(szRelative, sizeof(szRelative), CFG_STATISTICS_VS_FILE, "*");
    if (uint32_t uiRet = CFG_GetAbsolutPathName(szRelative, szPattern, pstLocal))
        return Fail(uiRet, "AbsolutPath");
    CFG_DEBUG("Clear config restore statistics file <path: %s>\r\n", szPattern);
    const std::vector<FolderEntry> files = FilesLike(szPattern);
    if (files.empty())
        return Fail(PLT_ERR_NO_FILE, szPattern);
    for (const FolderEntry &file : files) {
        const char *szPath = file.path.c_str();
        if (CFG_ConfigRestoreStatisticsFilePathValid(szPath, pstLocal))
            continue;
        // A file that cannot be deleted does not stop the loop, and the function still returns
        // CFG_OK.
        uint32_t uiRet = Report(CFG_DeleteFile(szPath, pstLocal), "DeleteStatistics");
        CFG_DEBUG("Delete config restore statistics file <path: %s, result: 0x%08x>\r\n", szPath, uiRet);
    }
    return CFG_OK;
}

bool CFG_ConfigRestoreStatisticsFilePathValid(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szOwned[CFG_PATH_LEN];
    // Ownership is found by building each listed domain's path and comparing it as text. A domain
    // whose path cannot be built is passed over. A record stored under a former name matches
    // nobody and so counts as stale.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (CFG_ConfigRestoreStatisticsFilePath(stVrCb.uiLrID, stVrCb.uiVrID, szOwned, pstLocal) == CFG_OK &&
            strcmp(szOwned, szPath) == 0)
            return true;
    return false;
}

// ---- Alarm and policy -----------------------------------------------------------------------------------

uint32_t CFG_JudgeAndReportAlarmForRestoreFailed(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetVsRecoverInfo");
    const uint32_t uiResult = pstVrCb->stRecover.ucResult;
    if (uiResult == CFG_RECOVER_NONE)
        return CFG_OK;
    if (uiResult != CFG_RECOVER_OK) {
        // Under the quiet upgrade policy a missing or unreadable file gets the diagnostic entry
        // alone; other failures still raise the alarm.
        if (!IsFileProblem(uiResult) || !IsPolicySet(CFG_POLICY_QUIET_UPGRADE, pstLocal))
            RaiseAlarm(uiLrID, uiVrID, pstVrCb->uiRestoreType, uiResult, pstLocal);
        else
            CMF_InsertPadsInfo(CFG_PADS_RESTORE_FAIL, &uiVrID, pstVrCb->uiRestoreType, uiResult, pstLocal);
        return CFG_OK;
    }
    // From here on the restore itself succeeded. The three checks are independent, so one start
    // may raise more than one alarm: for a failure before the default text, for refused lines
    // behind a database, and for a text used in place of the database.
    CFG_ReportAlarmForDefText(uiLrID, uiVrID, pstVrCb, &pstVrCb->stRecover, pstLocal);
    // Behind a commit, or a rollback, it is what ran that counts, and that is here in full.
    if (IsFromDatabase(uiLrID, uiVrID, pstLocal) && HasRefusedLines(uiLrID, pstLocal) &&
        ChoiceOf(uiVrID, pstLocal) != Choice::COMMITTED)
        RaiseAlarm(uiLrID, uiVrID, pstVrCb->uiRestoreType, CFG_RECOVER_WARNING, pstLocal);
    if (FellBackToText(*pstVrCb, pstLocal)) {
        LogStep(CFG_OK, "Pdt restore policy not cfg, policy=%u", pstLocal->stHead.uiPdtRestorePolicy);
        RaiseAlarm(uiLrID, uiVrID, pstVrCb->uiRestoreType, CFG_RECOVER_DAT_DB, pstLocal);
    }
    return CFG_OK;
}

void CFG_ReportAlarmForDefText(uint32_t uiLrID, uint32_t uiVrID, const CFG_VR_CTRL_CB *pstVrCb,
                               const CFG_RECOVER_INFO *, CFG_LOCAL_DATA *pstLocal)
{
    // Replaying the default text can succeed and hide why it was needed, so the alarm carries the
    // result from before it. It is left out when that result was a success or when the next
    // startup file was modified.
    const uint32_t uiBefore = pstVrCb->VsRestoreResultBeforeDefTxt;
    if (pstVrCb->uiRestoreType != CFG_RESTORE_FROM_DEF_TEXT || IsSuccess(uiBefore) || pstVrCb->uiNextStartupModified)
        return;
    // A protected start has no startup file on purpose.
    if (pstLocal->DcnStartupMode == CFG_DCN_PROTECT && IsFileProblem(uiBefore))
        return;
    RaiseAlarm(uiLrID, uiVrID, CFG_RESTORE_FROM_DEF_TEXT, uiBefore, pstLocal);
}

uint32_t CFG_ReportAlarmForRestoreFailed(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsStartupDcnFile(uiLrID, uiVrID, uiResult, pstLocal) ||
        (CFG_DefCfgFileIsDat(pstLocal) && CFG_IsDegradeFlagBuildrun(uiLrID, uiVrID)))
        return CFG_OK;
    // Only the active board sends the alarm; the others return CFG_OK, so callers see no error.
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    QEB_HARD_INFO stBoard{};
    Report(QEB_GetHard_Info(&stBoard), "DEVINFOERR");
    // A value of 1 for this policy switches the alarm off.
    if (IsPolicySet(CFG_POLICY_RESTORE_ALARM, pstLocal))
        return CFG_OK;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    SSP_Alarm(pstLocal->ThisCid, 1, CFG_ALARM_SEVERITY, &stNow, CFG_ALARM_RESTORE_FAILED, 0, 0, "%hu%_T_4%u%_VSID",
              stBoard.usBoardId, &uiResult, uiResult & 0xFF, uiVrID);
    // The alarm just sent is also entered in the list of active alarms, with the same time and
    // board number. The return value tells about this entry, not about the sending.
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, uiVrID, uiResult, stBoard.usBoardId, 0, CFG_ALARM_RESTORE_FAILED,
                          CFG_ALARM_SEVERITY);
    return CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

uint32_t CFG_ConfigRestorePolicyExec(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    // Must come first: the counter below is read back from the record written here.
    CFG_ConfigRestoreStatisticsWrite(uiLrID, uiVrID, uiResult, pstLocal);
    const uint32_t uiSwitch = pstLocal->stPolicy.ucRestoreReboot & CFG_RESTART_ON_FAILURE;
    // The count has to be exactly 1, so only the first failure of an unchanged file reports the
    // board. Example: a broken file fails and gives 1, which is reported; the next start with it
    // gives 2 and goes on without a report, so the same file cannot cause one restart after
    // another. A warning or a virtual system's failure does not get this far.
    if (IsSuccess(uiResult) || !uiSwitch || uiResult == CFG_RECOVER_WARNING || !IsActiveBoard(pstLocal) ||
        uiVrID != 0 || CFG_ConfigRestoreFileFailCounter(uiLrID, uiVrID, pstLocal) != 1)
        return CFG_OK;
    const uint32_t uiCid = pstLocal->ThisCid;
    // The domain 0 and the count 1 are written as constants here and in the log step because the
    // condition above lets nothing else through.
    CMF_WriteBoxOnFailure(
        __FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiResult,
        "EXEC_CONFIG_RESTORE_POLICY\r\n(CID: 0x%08x, HA-ROLE: %u, NEED_REBOOT: %u, VS_ID: %u, RESTORE_ERR_NUM: %u)",
        uiCid, CFG_HA_ROLE_MASTER, uiSwitch, 0, 1);
    CMF_WriteDebugInfoToBox(uiResult, 0, nullptr);
    LogStep(CFG_OK,
            "EXEC_CONFIG_RESTORE_POLICY(CID: 0x%08x, HA-ROLE: %u, NEED_REBOOT: %u, VS_ID: %u, RESTORE_ERR_NUM: %u)",
            uiCid, CFG_HA_ROLE_MASTER, uiSwitch, 0, 1);
    SSP_WriteStdBuff("[L:%u][MID:0x%02x][WARNING]system config restore failed\n", LOC_GetLocationID(), uiCid);
    HAF_ReportSelfFailureWithLog(uiCid, SELF_FAILURE_RESTORE, 0, "system config restore failed");
    return CFG_OK;
}

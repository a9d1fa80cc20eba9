#include "file/server/periodic_backup.h"

#include "file/local_backup/local_backup.h"
#include "file/save/background_save.h"
#include "file/server/backup_server.h"
#include "file/server/server_rotation.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/atom_record.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "platform/system/clock.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup.h"
#include "platform/system/task.h"
#include "query/inner/inner_answer.h"
#include "query/own_class.h"
#include "session/app_trans.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint32_t DIR_MODE = 0755;
constexpr uint32_t LOG_GIVEN_UP = 0x08151073;
constexpr uint32_t NAME_SIZE = 64;

// The schedule names a day and a time; the month and the year beside them are those of the next round.
void GoToNextMonth(CFG_BACKUP_CYCLE_CB *pstCycle)
{
    const CFG_TIME_EVENT stEvent{pstCycle->uiKind, pstCycle->stTime};
    if (CFGCalculateNextTimeOfEvent(&stEvent, &pstCycle->stTime))
        Note("CalculateNext", CFG_INFO_WAIT_PROLONGED);
}

uint32_t StartPolling(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    // Only the logical system itself has its file sent.
    if (pstCycle->uiVrID != 0 || pstCycle->stTime.ucDay == 0)
        return CFG_OK;
    GoToNextMonth(pstCycle);
    return CFG_BackupServerCycleStartTimer(pstCycle, CFG_BACKUP_POLL_MS, CFG_TIMER_ONCE, pstLocal);
}

void DeleteLeftovers(CFG_LOCAL_DATA *pstLocal)
{
    Report(CMF_DeleteAllTmpBackUpFile(pstLocal), "DelTmpFiles");
    Report(CFG_DeleteTmpFtpDir(pstLocal), "DelTmpDir");
}

} // namespace

void ForgetSchedule(CFG_BACKUP_CYCLE_CB *pstCycle)
{
    pstCycle->stTime.ucDay = pstCycle->stTime.ucHour = pstCycle->stTime.ucMinute = pstCycle->stTime.ucSecond = 0;
    pstCycle->uiStopAfterRound = 0;
}

// ---- The schedule ----------------------------------------------------------------------------------

uint32_t CFG_OnAtomClassIsBackupServer_Cycle(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                             uint16_t usAtomSeq)
{
    uint16_t usOpCode = UINT16_MAX;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    CFG_BACKUP_CYCLE_REC stRec{};
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    uint32_t uiResult = CFG_ERR_PARA_INVALID;
    if (usOpCode == CFG_ATOM_CREATE || usOpCode == CFG_ATOM_SET)
        uiResult = CFG_BackupServerCycleSet(&stRec, pstLocal);
    else if (usOpCode == CFG_ATOM_DELETE)
        uiResult = CFG_BackupServerCycleDelete(&stRec, pstLocal);
    return CMF_AddOpInfoArea(pstRsp, usOpCode, uiResult, usAtomSeq);
}

uint32_t CFG_BackupServerCycleSet(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BACKUP_CYCLE_CB *pstCycle = CFG_GetCycleBackupCB(pstLocal->uiLrID, pstRec->uiVrId, pstLocal);
    return pstCycle ? CFG_ProcessBackUpSetEvent(pstRec, pstCycle, pstLocal)
                    : Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstBackupCycleCB");
}

uint32_t CFG_BackupServerCycleDelete(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BACKUP_CYCLE_CB *pstCycle = CFG_GetCycleBackupCB(pstLocal->uiLrID, pstRec->uiVrId, pstLocal);
    if (pstCycle)
        return CFG_ProcessBackUpUndoEvent(pstRec, pstCycle, pstLocal);
    Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstBackupCycleCB");
    return CFG_OK;
}

uint32_t CFG_RestoreBackupServer(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRec = static_cast<const CFG_BACKUP_CYCLE_REC *>(pvRec);
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreBackup");
    CFG_BACKUP_CYCLE_CB *pstCycle = CFG_GetCycleBackupCB(pstLocal->uiLrID, pstRec->uiVrId, pstLocal);
    if (!pstCycle)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstBackupCycleCB");
    CFG_InitBackupServerCB(pstCycle, pstLocal);
    return pstRec->uiVrId == 0 ? CFG_BackupServerCycle_SetEvent(pstRec, pstCycle, pstLocal) : CFG_OK;
}

uint32_t CFG_ProcessBackUpSetEvent(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_BACKUP_CYCLE_CB *pstCycle,
                                   CFG_LOCAL_DATA *pstLocal)
{
    if (pstCycle->uiState != CFG_BACKUP_CYCLE_IDLE) {
        pstCycle->uiStopAfterRound = 0;
        if (CFG_BackupServerCycle_SetEventByMonth(pstCycle, pstRec, pstLocal) == CFG_OK)
            GoToNextMonth(pstCycle);
        return CFG_OK;
    }
    CFG_InitBackupServerCB(pstCycle, pstLocal);
    Report(CFG_BackupServerCycle_SetEvent(pstRec, pstCycle, pstLocal), "SetEvent");
    return CFG_OK;
}

uint32_t CFG_ProcessBackUpUndoEvent(const CFG_BACKUP_CYCLE_REC *, CFG_BACKUP_CYCLE_CB *pstCycle,
                                    CFG_LOCAL_DATA *pstLocal)
{
    if (pstCycle->uiState != CFG_BACKUP_CYCLE_IDLE) {
        pstCycle->uiStopAfterRound = 1;
        return CFG_OK;
    }
    CFG_InitBackupServerCB(pstCycle, pstLocal);
    ForgetSchedule(pstCycle);
    return CFG_OK;
}

uint32_t CFG_BackupServerCycle_SetEvent(const CFG_BACKUP_CYCLE_REC *pstRec, CFG_BACKUP_CYCLE_CB *pstCycle,
                                        CFG_LOCAL_DATA *pstLocal)
{
    pstCycle->uiLrID = pstLocal->uiLrID;
    pstCycle->uiVrID = pstRec->uiVrId;
    if (uint32_t uiRet = CFG_BackupServerCycle_SetEventByMonth(pstCycle, pstRec, pstLocal))
        return uiRet;
    if (IsActiveBoard(pstLocal))
        return StartPolling(pstCycle, pstLocal);
    CFG_DEBUG("CFG_BackupServerCycle_SetEvent: primary set..\r\n");
    return CFG_OK;
}

uint32_t CFG_BackupServerCycle_SetEventByMonth(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_BACKUP_CYCLE_REC *pstRec,
                                               CFG_LOCAL_DATA *)
{
    if (pstRec->ucKind != CFG_EVENT_MONTHLY)
        return CFG_ERR_BASE;
    pstCycle->uiKind = CFG_EVENT_MONTHLY;
    pstCycle->stTime = {};
    pstCycle->stTime.ucMonth = 1;
    pstCycle->stTime.ucDay = pstRec->ucDay;
    pstCycle->stTime.ucHour = pstRec->ucHour;
    pstCycle->stTime.ucMinute = pstRec->ucMinute;
    pstCycle->stTime.ucSecond = pstRec->ucSecond;
    return CFG_OK;
}

// ---- The poll timer -------------------------------------------------------------------------------------

uint32_t CFG_BackupServerCycleStartTimer(CFG_BACKUP_CYCLE_CB *pstCycle, uint32_t uiMs, uint32_t uiLoop,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCycle || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CycleStartTimer");
    if (!pstCycle->pstTimer)
        pstCycle->pstTimer = NewBlock<CFG_BASE_TIMER>(pstLocal);
    CFG_BASE_TIMER *pstTimer = pstCycle->pstTimer;
    if (!pstTimer)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstTimer");
    pstTimer->stPara.uiEvt = CFG_TIMER_BACKUP_SERVER_CYCLE;
    pstTimer->stPara.ullOwner = TimerOwnerOf(pstCycle);
    pstTimer->uiPeriod = uiMs;
    pstTimer->uiLoop = uiLoop;
    if (!IsActiveBoard(pstLocal) || CFG_StartTimer(pstTimer, pstLocal) == CFG_OK)
        return CFG_OK;
    FreeBlock(pstTimer);
    pstCycle->pstTimer = nullptr;
    return Fail(CFG_ERR_START_TIMER_FAILED, "StartTimer");
}

void CFG_StopBackupServerTimer(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCycle || !pstCycle->pstTimer)
        return;
    CFG_StopTimer(pstCycle->pstTimer, pstLocal);
    FreeBlock(pstCycle->pstTimer);
    pstCycle->pstTimer = nullptr;
}

uint32_t CFG_BackupServerCycleTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCycle = pstPara && pstLocal ? TimerOwner<CFG_BACKUP_CYCLE_CB>(pstPara) : nullptr;
    if (!pstCycle)
        return Fail(CFG_ERR_PARA_NULLPTR, "CycleTimeout");
    if (!pstCycle->uiDue)
        CFG_TryIfCanDoBackup(pstCycle, pstLocal);
    return pstCycle->uiDue ? CFG_ProcessBackUpTimerOutEvent(pstCycle, pstLocal)
                           : CFG_BackupServerCycleStartTimer(pstCycle, CFG_BACKUP_POLL_MS, CFG_TIMER_ONCE, pstLocal);
}

void CFG_TryIfCanDoBackup(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CalcNextEventSeconds_ByPolicy(pstCycle, pstLocal);
}

uint32_t CFG_CalcNextEventSeconds_ByPolicy(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    pstCycle->uiDue = CFGIsBackUpServerTimeUp(pstCycle, pstLocal);
    if (pstCycle->uiDue)
        CFG_DEBUG("CFG_CalcNextEventSeconds_ByPolicy: about to save..\r\n");
    GoToNextMonth(pstCycle);
    return CFG_OK;
}

bool CFGIsBackUpServerTimeUp(const CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *)
{
    QEB_SYSTIME stNow{};
    QEB_Local_SystimeGet(&stNow);
    for (const auto &[szWhich, stTime] : {std::pair("now", stNow), std::pair("next", pstCycle->stTime)})
        CFG_DEBUG("CFGIsBackUpServerTimeUp: %s time ucDate = %u ucHour = %u ucMinute = %u\r\n", szWhich, stTime.ucDay,
                  stTime.ucHour, stTime.ucMinute);
    return IsLeftOutByClock(pstCycle->stTime);
}

// ---- The round --------------------------------------------------------------------------------------------

uint32_t CFG_ProcessBackUpTimerOutEvent(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopBackupServerTimer(pstCycle, pstLocal);
    switch (pstCycle->uiState) {
    case CFG_BACKUP_CYCLE_IDLE:
        Report(CFG_CreatTmpFtpDir(pstLocal), "CreatTmpFtpDir");
        return CFG_SaveAndTransferBackupFile(pstCycle, pstLocal);
    case CFG_BACKUP_CYCLE_SAVE_AGAIN:
        return CFG_SaveAndTransferBackupFile(pstCycle, pstLocal);
    case CFG_BACKUP_CYCLE_SENDING:
        return CFG_TransferFileToBackupServer(pstCycle, pstLocal);
    default:
        return CFG_OK; // the save's end goes on
    }
}

uint32_t CFG_SaveAndTransferBackupFile(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_SaveAndTransferBackupFile: save begin.. retry time = %u\r\n", pstCycle->uiSaveLeft);
    if (!pstCycle->uiSaveLeft) {
        SSP_EventLog(pstLocal->ThisCid, LOG_GIVEN_UP, "");
        CFG_TransferBackupServerFileOver(pstCycle, pstLocal);
        CFG_BeginNextProcess(pstCycle, pstLocal);
        return CFG_OK;
    }
    --pstCycle->uiSaveLeft;
    CFG_SAVE_REC stRec{};
    stRec.ucSaveType = CFG_SAVE_TO_NETWORK;
    stRec.uiVrId = pstCycle->uiVrID;
    uint32_t uiRet = CFG_GetTmpBackUpFileName(pstCycle, stRec.szFileName, pstLocal);
    if (!uiRet)
        uiRet = CFG_StartSaveBackupFileTrans(pstCycle, &stRec, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // As if it had failed later: nothing else would start the timer again.
    pstCycle->uiState = CFG_BACKUP_CYCLE_SAVE_AGAIN;
    Report(CFG_BackupServerCycleStartTimer(pstCycle, CFG_BACKUP_AGAIN_MS, CFG_TIMER_ONCE, pstLocal), "CycleStartTimer");
    return Fail(uiRet, "FileTrans");
}

void CFG_TransferBackupServerFileOver(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *)
{
    pstCycle->uiSaveLeft = CFG_BACKUP_SAVE_TRIES;
    pstCycle->uiSubTransId = CFG_BACKUP_NO_TRANS;
    pstCycle->uiState = CFG_BACKUP_CYCLE_IDLE;
    pstCycle->uiDue = 0;
}

void CFG_InitBackupServerCB(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopBackupServerTimer(pstCycle, pstLocal);
    CFG_DestoryTmpBackUpServer(pstCycle);
    pstCycle->uiSaveLeft = CFG_BACKUP_SAVE_TRIES;
    pstCycle->uiStopAfterRound = 0;
    pstCycle->uiSubTransId = CFG_BACKUP_NO_TRANS;
    pstCycle->uiState = CFG_BACKUP_CYCLE_IDLE;
    pstCycle->uiDue = 0;
}

void CFG_ActiveBackUpServerFunc(CFG_LOCAL_DATA *pstLocal)
{
    DeleteLeftovers(pstLocal);
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        CFG_InitBackupServerCB(&stVrCb.stCycleBackup, pstLocal);
        Report(StartPolling(&stVrCb.stCycleBackup, pstLocal), "CycleStartTimer");
    }
}

void CFG_DeactiveBackUpServerFunc(CFG_LOCAL_DATA *pstLocal)
{
    DeleteLeftovers(pstLocal);
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        CFG_BACKUP_CYCLE_CB &stCycle = stVrCb.stCycleBackup;
        const uint32_t uiSubTransId = stCycle.uiSubTransId;
        const bool bBusy = stCycle.uiState != CFG_BACKUP_CYCLE_IDLE && uiSubTransId != CFG_BACKUP_NO_TRANS;
        CFG_DestoryTmpBackUpServer(&stCycle); // without it the end of a transfer starts no other one
        if (bBusy)
            CFG_TerminateSubTrans(uiSubTransId, CFG_ERR_OPERATION_CANCELED, pstLocal);
        CFG_InitBackupServerCB(&stCycle, pstLocal);
    }
}

// ---- Its files ----------------------------------------------------------------------------------------------

uint32_t CFG_GetTempBackupServerFileName(uint32_t uiVrID, const char *, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !pstLocal)
        return CFG_ERR_BASE;
    const char *szHost = CFG_VsHostNameGet(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!szHost)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pcHostName");
    const QEB_SYSTIME stNow = LocalTimeNow();
    char szTime[NAME_SIZE];
    const int iTime =
        snprintf_truncated_s(szTime, sizeof(szTime), "%02u-%02u-%02u.%02u-%02u-%02u.%u", stNow.usYear, stNow.ucMonth,
                             stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond, CMF_CRYPTRandom(UINT32_MAX));
    constexpr int MOST = NAME_SIZE - 2, POSTFIX = 4;
    const int iRoom = iTime > 0 && iTime + POSTFIX < MOST ? MOST - iTime - POSTFIX : 0;
    char szClean[NAME_SIZE];
    snprintf_truncated_s(szClean, sizeof(szClean), "%.*s", iRoom, szHost);
    CleanForFileName(szClean);
    snprintf_truncated_s(szName, NAME_SIZE, "%s.%s.dat", szTime, szClean);
    return CFG_OK;
}

uint32_t CFG_GetTmpBackUpFileName(CFG_BACKUP_CYCLE_CB *pstCycle, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetTempBackupServerFileName(pstCycle->uiVrID, "", pstCycle->szTmpFile, pstLocal))
        return uiRet;
    return CFG_GetFtpFileFullPath(pstCycle->szTmpFile, szPath, pstLocal);
}

uint32_t CFG_GetFtpFileFullPath(const char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szRel[CFG_PATH_LEN] = "";
    const int iLen = snprintf(szRel, sizeof(szRel), "%s%s", CFG_FTP_CLIENT_DIR, szName);
    return iLen < 0 || iLen >= static_cast<int>(sizeof(szRel)) ? Fail(CFG_ERR_PATHNAME_TOO_LONG, "FtpFilePath")
                                                               : CFG_GetAbsolutPathName(szRel, szPath, pstLocal);
}

uint32_t CFG_GetBackUpFtpRootDir(char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetFtpFileFullPath("", szPath, pstLocal);
}

uint32_t CFG_SetDestPathOnSrcPath(const char *szSource, const char *szDir, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const char *szName = CFG_IsDatFile(szSource, pstLocal)  ? "qebcfg.dat"
                         : CFG_IsDbFile(szSource, pstLocal) ? "qebcfg.db"
                                                            : "qebcfg.zip";
    const int iLen = snprintf(szPath, CFG_PATH_LEN, "%s/%s", szDir, szName);
    return iLen < 0 || iLen >= static_cast<int>(CFG_PATH_LEN) ? Fail(CFG_ERR_PATHNAME_TOO_LONG, "DestPath") : CFG_OK;
}

uint32_t CFG_CreatTmpFtpDir(CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetBackUpFtpRootDir(szDir, pstLocal))
        return uiRet;
    CFG_DEBUG("CFG_CreatTmpFtpDir: begin %s.\r\n", szDir);
    return KEL_VFS_IsDirExist(szDir) || P_QEB_Mkdir(szDir, DIR_MODE, 0) == 0 || KEL_VFS_IsDirExist(szDir)
               ? CFG_OK
               : Fail(CFG_ERR_BASE, "FtpMkdir");
}

uint32_t CFG_DeleteTmpFtpDir(CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetBackUpFtpRootDir(szDir, pstLocal))
        return uiRet;
    CFG_UndoProtectFile(szDir, pstLocal);
    return KEL_VFS_IsDirExist(szDir) ? CMF_DeleteDir(szDir) : CFG_OK;
}

uint32_t CMF_DeleteAllTmpBackUpFile(CFG_LOCAL_DATA *pstLocal)
{
    char szPattern[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetFtpFileFullPath("*.dat", szPattern, pstLocal))
        return uiRet;
    Report(PLT_RemoveFiles(szPattern), "DelFileErr");
    return CFG_OK;
}

uint32_t CFG_DeleteTmpBackUpFile(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (*pstCycle->szTmpFile && CFG_GetFtpFileFullPath(pstCycle->szTmpFile, szPath, pstLocal) == CFG_OK)
        Report(PLT_RemoveFile(szPath), "DelFileErr");
    return CFG_DeleteTmpFtpDir(pstLocal);
}

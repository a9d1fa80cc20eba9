/*
 * Runs timed backups of the configuration on the board. Settings from a message or a restored
 * record end in CFG_AutoBackupLocalSet, which checks and copies them, works out stNextTime and
 * arms a one-shot timer. CFG_AutoBakLoc_Timeout starts a backup if one is due, then moves the time
 * on and arms the timer again. A backup that can't start goes to a second timer, with a limited
 * number of tries. The steps share one CFG_AUTOBAK_LOCAL_CB; its timers run on the active board,
 * and CFG_AutoBakLoc_OnPromptPrimary starts the main one when the role changes.
 */
#include "file/local_backup/local_backup.h"

#include <algorithm>

#include "file/configuration_file.h"
#include "file/local_backup/local_backup_file.h"
#include "file/operation/operation_result.h"
#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/save/save_admission.h"
#include "frame/failure.h"
#include "frame/message/atom_record.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "query/own_class.h"

namespace
{

constexpr uint32_t CLASS_TABLE = 0x18150F88;                         // of the running database
constexpr CMF_DB_FIELDS FIELDS{10, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}}; // what CFG_AUTOBAK_LOCAL_REC holds
constexpr uint32_t TICK_SECONDS = 60;
constexpr uint32_t LOG_BACKUP_FAILED = 0x081510D6;
constexpr uint32_t TIME_TEXT = sizeof(CFG_AUTOBAK_LOCAL_CB::szTime);

// Texts for the log and for CFG_AutoBakLoc_TransInfoCode2String; a code that isn't listed gets the
// general text of ReasonText.
constexpr CFG_VALUE_TEXT REASONS[] = {
    {CFG_ERR_SYSTEM_LOCKED, "system is saveing or committing"},
    {CFG_ERR_NOT_ENOUGH_DISK_SPACE, "not enough disk space"},
    {CFG_ERR_OVER_LOAD, "cpu overloaded"},
};

const char *ReasonText(uint32_t uiReason)
{
    for (const CFG_VALUE_TEXT &stReason : REASONS)
        if (stReason.uiValue == uiReason)
            return stReason.szText;
    return "save configuration unsuccess";
}

// Days between two backups; the first one comes within a day.
uint32_t PeriodDays(const CFG_AUTOBAK_LOCAL_CB &stBackup)
{
    return stBackup.uiFirstRun ? 1 : stBackup.uiIntervalDays;
}

// No backup now: the log and the trace tell why.
void Refuse(CFG_AUTOSAVE_CB *pstAutoSave, CFG_AUTOSAVE_END enEnd, const char *szText, CFG_LOCAL_DATA *pstLocal)
{
    LogSaveRefusal(CFG_OK, szText, CFG_SAVE_AUTO, pstAutoSave->uiVrID, pstLocal);
    pstAutoSave->uiSaveType = CFG_AUTOSAVE_START_BACKUP_LOCAL;
    TraceAutoSave(pstAutoSave, enEnd);
}

bool IsCpuFree(const CFG_AUTOBAK_LOCAL_CB &stBackup, CFG_LOCAL_DATA *pstLocal)
{
    // A general limit that differs from its default wins over the backup's own CpuThreshold. With
    // a limit of 70, a rate of 70 still passes and 71 is refused.
    const uint32_t uiGeneral = stBackup.pstAutoSave->uiCpulimit;
    const uint32_t uiLimit = uiGeneral == CFG_AUTOSAVE_DEFAULT_CPU_LIMIT ? stBackup.CpuThreshold : uiGeneral;
    const uint32_t uiRate = QEB_ChangeToSmoothCpu(QEB_CpupUseRateGet());
    CFG_DEBUG("[AutoBackupLocal]Cpu use rate[%u, %u]\r\n", uiLimit, uiRate);
    if (uiRate <= uiLimit)
        return true;
    CFG_DEBUG("[AutoBackupLocal]CPU UseRate[%d%%] greater than [%d%%]\r\n", uiRate, uiLimit);
    Refuse(stBackup.pstAutoSave, CFG_AUTOSAVE_END_CPU, "CPU usage is too high", pstLocal);
    return false;
}

// Compares the current configuration number with uiLastConfigId. The new number goes to
// uiCurConfigId and the old one stays, so that a retry after a failed start still finds a
// difference.
bool IsChanged(CFG_AUTOBAK_LOCAL_CB &stBackup, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave = stBackup.pstAutoSave;
    const uint32_t uiConfigId = DEP_VsUserConfigIDGetByVsMode(pstAutoSave->uiLrID, pstAutoSave->uiVrID);
    if (uiConfigId == stBackup.uiLastConfigId) {
        CFG_DEBUG("[AutoBackupLocal]Configuration is the is same[%u]\r\n", uiConfigId);
        Refuse(pstAutoSave, CFG_AUTOSAVE_END_UNCHANGED, "Configuration is the same", pstLocal);
        return false;
    }
    CFG_DEBUG("[AutoBackupLocal]Configuration is the is not same[%u, %u]\r\n", uiConfigId, stBackup.uiLastConfigId);
    stBackup.uiCurConfigId = uiConfigId;
    return true;
}

// A backup that could not be started is tried again later.
uint32_t StartBackup(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    // CFG_OK also covers a backup skipped because nothing has changed, so that one is not tried
    // again; a CPU that is too busy comes back as an error and is.
    const uint32_t uiRet = CFG_AutoBakLoc_Save2Local(pstBackup, pstLocal);
    if (!uiRet)
        return CFG_OK;
    // Kept for the log entry written when no tries are left. The return value is the result of
    // starting the retry timer, so CFG_OK does not mean that a backup has begun.
    pstBackup->uiLastRet = uiRet;
    return Report(CFG_AutoBakLoc_StartDelayTryTimer(pstBackup, pstLocal), "StartTimerFailed");
}

uint32_t StartTimer(CFG_BASE_TIMER &stTimer, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_StartTimer(&stTimer, pstLocal);
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "StartTimer");
    return CFG_ERR_START_TIMER_FAILED;
}

// Fills in the timer without starting it. The owner is the control block, which the timeout
// functions get back through TimerOwner, so the block must outlive the timer.
void Arm(CFG_BASE_TIMER &stTimer, uint32_t uiEvent, uint32_t uiMs, CFG_AUTOBAK_LOCAL_CB *pstBackup)
{
    stTimer.stPara.uiEvt = uiEvent;
    stTimer.stPara.ullOwner = TimerOwnerOf(pstBackup);
    stTimer.uiPeriod = uiMs;
    stTimer.uiLoop = CFG_TIMER_ONCE;
}

uint32_t SettingsTable(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiDbId, uint16_t *pusTblId,
                       CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, puiDbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    *pusTblId = CMF_GetTabIdByClassId(CLASS_TABLE);
    return CFG_OK;
}

// Whoever has typed them is sent to the log.
uint32_t Refuse(const char *szWhy, CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_PARA_INVALID, "The settings of the local backup are refused: %s.", szWhy);
    return CFG_ERR_PARA_INVALID;
}

} // namespace

// ---- The settings --------------------------------------------------------------------------------

uint32_t CFG_OnAtomClassIsAutoBackupLocal(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                          uint16_t usAtomSeq)
{
    uint16_t usOpCode = UINT16_MAX;
    CFG_AUTOBAK_LOCAL_REC stRec{};
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    if (usOpCode == CFG_ATOM_DELETE)
        stRec.IsEnable = 0; // the backups that there are stay
    // Codes up to CFG_ATOM_DELETE are applied the same way, a deletion as settings with IsEnable
    // 0, which stops both timers. The outcome goes into the response; the return value tells
    // whether it could be added there.
    const uint32_t uiResult =
        usOpCode <= CFG_ATOM_DELETE ? CFG_AutoBackupLocalSet(&stRec, pstLocal) : CFG_ERR_PARA_INVALID;
    return CMF_AddOpInfoArea(pstRsp, usOpCode, uiResult, usAtomSeq);
}

uint32_t CFG_AutoBakLoc_Restore(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRec = static_cast<const CFG_AUTOBAK_LOCAL_REC *>(pvRec);
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoBakRestore");
    CFG_DEBUG("[CFG_AutoBakLoc_Restore]LSID: %d, VSID: %d.\r\n", pstLocal->uiLrID, uint32_t{pstRec->uiVrId});
    return CFG_AutoBackupLocalSet(pstRec, pstLocal);
}

// Puts new settings into force. The refusals come before the first write, so refused settings
// leave the old ones and their timers as they were.
uint32_t CFG_AutoBackupLocalSet(const CFG_AUTOBAK_LOCAL_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutoBackupLocalSet");
    CFG_DEBUG("autobackup local dam proc: set begin.\r\n");
    CFG_DEBUG("cmd para is intervaltime %d, starttime %d:%d", uint32_t{pstRec->uiIntervalDays}, pstRec->ucHour,
              pstRec->ucMinute);
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, pstRec->uiVrId, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    CFG_AUTOBAK_LOCAL_CB *pstBackup = &pstAutoSave->stLocalBackup;
    // The board has one folder and one list of backups: those of another system would take the place of its own.
    if (pstRec->IsEnable && pstBackup != SystemBackup(pstLocal))
        return Refuse("only the board itself has such backups", pstLocal);
    if (pstRec->IsEnable && (!pstRec->uiIntervalDays || !pstRec->FileNum))
        return Refuse("without an interval, or with no files to keep, there would never be one", pstLocal);
    // The check wants a whole file name, so "zip" is tested as "x.zip". An empty postfix is let
    // through, since CFG_AutoBackupLocalSetValue puts "zip" in its place.
    if (*pstRec->FilePostfix && !CFG_ValidateFileName((std::string("x.") + pstRec->FilePostfix).c_str(), pstLocal))
        return Refuse("no save would take a name with that postfix", pstLocal);
    if (uint32_t uiRet = CFG_AutoBackupLocalSetValue(pstBackup, pstRec, pstLocal))
        return uiRet;
    // The way back to the auto-save block: CFG_AutoBakLoc_Save2Local refuses to run without it.
    pstBackup->pstAutoSave = pstAutoSave;
    // A start without these settings has not read the list, and the next backup would write it anew.
    if (pstBackup == SystemBackup(pstLocal) && pstBackup->stFileList.uiCount == 0)
        Report(CFG_AutoBakLoc_RestoreBackupListFromMngFile(pstLocal), "RestoreBakList");
    pstBackup->stNextTime = {};
    pstBackup->uiDue = 0;
    // Both timers are stopped before IsEnable is looked at, so that switching the backups off
    // leaves none running.
    CFG_StopTimer(&pstBackup->stTimer, pstLocal);
    CFG_AutoBakLoc_StopDelayTryTimer(pstBackup, pstLocal);
    if (!pstBackup->IsEnable)
        return CFG_OK;
    // Must be set before the calculation, which reads it through PeriodDays. With an interval of 7
    // days and a start time of 02:00, settings made at 10:00 give a first backup at 02:00 the next
    // day, not a week later.
    pstBackup->uiFirstRun = 1;
    CFG_AutoBakLoc_CalcNextTime(pstBackup, pstLocal);
    return CFG_AutoBakLoc_StartBackupTimer(pstBackup, pstLocal);
}

// Copies the values and nothing else: timers, next time and uiFirstRun stay as they are, and the
// caller has to see to them.
uint32_t CFG_AutoBackupLocalSetValue(CFG_AUTOBAK_LOCAL_CB *pstBackup, const CFG_AUTOBAK_LOCAL_REC *pstRec,
                                     CFG_LOCAL_DATA *)
{
    if (!pstBackup || !pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "SetValue");
    pstBackup->ucHour = pstRec->ucHour;
    pstBackup->ucMinute = pstRec->ucMinute;
    pstBackup->uiIntervalDays = pstRec->uiIntervalDays;
    pstBackup->IsEnable = pstRec->IsEnable;
    pstBackup->CpuThreshold = pstRec->CpuThreshold;
    pstBackup->FileNum = pstRec->FileNum;
    pstBackup->FileSpace = pstRec->FileSpace;
    pstBackup->IsChgSave = pstRec->IsChgSave;
    Report(CopyText(pstBackup->FilePostfix, *pstRec->FilePostfix ? pstRec->FilePostfix : "zip"), "memcpy_s");
    CFG_DEBUG("autobackup IsEnable %u, CpuThreshold %u, FileNum %u, FileSpace %u, FilePostfix %s, IsChgSave %u",
              pstBackup->IsEnable, pstBackup->CpuThreshold, pstBackup->FileNum, pstBackup->FileSpace,
              pstBackup->FilePostfix, pstBackup->IsChgSave);
    return CFG_OK;
}

uint32_t CFG_AutoBakLoc_AutoBackupLocalSetValue(CFG_AUTOBAK_LOCAL_CB *pstBackup, const CFG_AUTOBAK_LOCAL_REC *pstRec,
                                                CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AutoBackupLocalSetValue(pstBackup, pstRec, pstLocal);
}

// Fetches the settings for uiVrID from the running database and copies them into its control
// block, without touching the timers.
uint32_t CFG_AutoBakLoc_SetAutoBackupLocalVal(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiDbId = CFG_DB_NONE;
    uint16_t usTblId = 0;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    if (uint32_t uiRet = SettingsTable(uiLrID, uiVrID, &uiDbId, &usTblId, pstLocal))
        return uiRet;
    CFG_AUTOBAK_LOCAL_REC stRec{};
    CMF_DB_CONDS stConds{.usNum = 1};
    stConds.astCond[0].ucFieldId = FIELDS.aucField[0];
    memcpy(stConds.astCond[0].aucValue, &uiVrID, sizeof(uiVrID));
    CMF_DB_RECBUF stBuf{.usRecNum = 1, .uiBufLen = sizeof(stRec), .pucBuf = reinterpret_cast<uint8_t *>(&stRec)};
    if (uint32_t uiRet = CMF_TPC_SelectFirstRec(CFG_DB_NONE, uiDbId, usTblId, &stConds, &FIELDS, &stBuf))
        return Fail(uiRet, "SelectFirstRec");
    return CFG_AutoBakLoc_AutoBackupLocalSetValue(&pstAutoSave->stLocalBackup, &stRec, pstLocal);
}

// Tells whether the settings table holds a record, not whether IsEnable is set in it; for that,
// look at the control block. A failed query counts as off.
bool CFG_AutobakLocal_IsOn(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE, uiNum = 0;
    uint16_t usTblId = 0;
    if (pstLocal && !SettingsTable(pstLocal->uiLrID, 0, &uiDbId, &usTblId, pstLocal) &&
        !CMF_TPC_GetRecordNum(uiDbId, usTblId, &uiNum) && uiNum)
        return true;
    Note("backupLocalOff");
    return false;
}

// ---- When the next backup is due -------------------------------------------------------------------

uint32_t CFG_AutoBakLoc_CalcNextTime(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup)
        return Fail(CFG_ERR_PARA_NULLPTR, "CalcNextTime");
    const uint8_t aucTime[] = {pstBackup->ucHour, pstBackup->ucMinute};
    QEB_SYSTIME &stNext = pstBackup->stNextTime;
    constexpr uint32_t NO_STEP = 0; // days are added here: a long period has too many milliseconds
    if (uint32_t uiRet = CFG_CalcNextTime(aucTime, &stNext, NO_STEP, pstLocal))
        return Fail(uiRet, "CalcNextTime");
    const QEB_SYSTIME stNow = LocalTimeNow();
    // A time equal to now counts as past. At 10:00 with a start time of 02:00 and an interval of 3
    // days, 02:00 today becomes 02:00 in 3 days, or tomorrow while uiFirstRun is set.
    if (KEL_SystimeCompareSafe(&stNext, &stNow) != CFG_TIME_LATER)
        CFG_NextTimeAddSomeSeconds(&stNext, PeriodDays(*pstBackup) * CFG_DAY_SECONDS);
    CFG_DEBUG("CFG_AutoBakLoc_CalcNextTime nextTime is %d-%d.%d:%d", stNext.ucMonth, stNext.ucDay, stNext.ucHour,
              stNext.ucMinute);
    return CFG_OK;
}

// Moves stNextTime on after a tick and puts it right when the clock has been changed. A time ahead
// by no more than one period stays; one passed by no more than the interval is calculated anew
// from the start time.
uint32_t CFG_AutoBakLoc_UpdateNextTime(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateNextTime");
    const QEB_SYSTIME stNow = LocalTimeNow();
    QEB_SYSTIME &stNext = pstBackup->stNextTime;
    CFG_DEBUG("CFG_AutoBakLoc_UpdateNextTime TimeNow is %d-%d.%d:%d", stNow.ucMonth, stNow.ucDay, stNow.ucHour,
              stNow.ucMinute);
    uint32_t uiSeconds = 0;
    const bool bAhead = CFG_SysTimeCalSec(&stNow, &stNext, &uiSeconds) == 1;
    if (bAhead) {
        // Too far ahead, as after the clock was set back: taking off the whole difference brings
        // the time to now, and the next tick finds it passed and calculates it anew. With an
        // interval of 7 days and a time 10 days ahead, 864,000 seconds come off.
        if (uiSeconds > uint64_t{PeriodDays(*pstBackup)} * CFG_DAY_SECONDS)
            CFG_NextTimeDelSomeSeconds(&stNext, uiSeconds);
    } else if (uiSeconds <= uint64_t{pstBackup->uiIntervalDays} * CFG_DAY_SECONDS) {
        CFG_AutoBakLoc_CalcNextTime(pstBackup, pstLocal);
    } else {
        // Passed by more than the interval, as after a jump of the clock: the time is likewise
        // brought to now, for the next tick to work on.
        CFG_NextTimeAddSomeSeconds(&stNext, uiSeconds);
    }
    CFG_DEBUG("CFG_AutoBakLoc_UpdateNextTime nextTime is %d-%d.%d:%d", stNext.ucMonth, stNext.ucDay, stNext.ucHour,
              stNext.ucMinute);
    return CFG_OK;
}

// In steps of a minute, so that a clock that is set does not matter; the last one ends at the backup time.
uint32_t CFG_AutoBakLoc_StartBackupTimer(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartBackupTimer");
    const QEB_SYSTIME stNow = LocalTimeNow(), &stNext = pstBackup->stNextTime;
    CFG_DEBUG("CFG_AutoBakLoc_StartBackupTimer TimeNow is %d-%d.%d:%d:%d", stNow.ucMonth, stNow.ucDay, stNow.ucHour,
              stNow.ucMinute, stNow.ucSecond);
    CFG_DEBUG("CFG_AutoBakLoc_StartBackupTimer NextTime is %d-%d.%d:%d:%d", stNext.ucMonth, stNext.ucDay, stNext.ucHour,
              stNext.ucMinute, stNext.ucSecond);
    uint32_t uiSeconds = 0;
    if (CFG_SysTimeCalSec(&stNow, &stNext, &uiSeconds) == 1) {
        // With 150 seconds to go the timer runs 60, 60 and then 30 seconds, and uiDue is set just
        // for the last stretch. Exactly 60 seconds also count as the last one.
        pstBackup->uiDue = uiSeconds <= TICK_SECONDS;
        uiSeconds = std::min(uiSeconds, TICK_SECONDS);
        CFG_DEBUG("CFG_AutoBakLoc_StartBackupTimer NextSaveType is %d Timer seconds %d", pstBackup->uiDue, uiSeconds);
    } else {
        pstBackup->uiDue = 0;
        uiSeconds = TICK_SECONDS;
    }
    Arm(pstBackup->stTimer, CFG_TIMER_AUTOBAK_LOCAL, uiSeconds * 1000, pstBackup);
    // On a standby board the timer stays filled in but does not run, and that is no failure.
    return IsActiveBoard(pstLocal) ? StartTimer(pstBackup->stTimer, pstLocal) : CFG_OK;
}

uint32_t CFG_AutoBakLoc_Timeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoBackupLocal timer out\r\n");
    auto *pstBackup = pstPara && pstLocal ? TimerOwner<CFG_AUTOBAK_LOCAL_CB>(pstPara) : nullptr;
    if (!pstBackup)
        return Fail(CFG_ERR_PARA_NULLPTR, "BackupTimeout");
    if (pstBackup->uiDue || IsLeftOutByClock(pstBackup->stNextTime)) {
        pstBackup->uiDue = 0;
        // The time text is fixed here once per backup; retries take the same szTime and so ask for
        // the same file name.
        CFG_AutoBakLoc_GetFileTime(pstBackup->szTime, pstBackup, pstLocal);
        // A retry still waiting from the last backup is dropped, and the new backup starts with
        // all its tries.
        CFG_AutoBakLoc_StopDelayTryTimer(pstBackup, pstLocal);
        StartBackup(pstBackup, pstLocal);
    }
    // Reached whether or not a backup was due or could start. The timer fires once per arming, so
    // without these two calls there would be no further tick.
    CFG_AutoBakLoc_UpdateNextTime(pstBackup, pstLocal);
    return CFG_AutoBakLoc_StartBackupTimer(pstBackup, pstLocal);
}

// ---- One backup ------------------------------------------------------------------------------------

uint32_t CFG_AutoBakLoc_GetFileTime(char *szTime, CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *)
{
    if (!szTime || !pstBackup)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetFileTime");
    // The date is today's, but hour and minute are the set ones: with 02:05 the text ends in
    // "02-05" even if the tick comes late. szTime needs room for TIME_TEXT bytes.
    const QEB_SYSTIME stNow = LocalTimeNow();
    snprintf(szTime, TIME_TEXT, "%02u-%02u-%02u.%02u-%02u", stNow.usYear, stNow.ucMonth, stNow.ucDay, pstBackup->ucHour,
             pstBackup->ucMinute);
    return CFG_OK;
}

uint32_t CFG_AutoBakLoc_Save2Local(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !pstLocal || !pstBackup->pstAutoSave)
        return Fail(CFG_ERR_PARA_NULLPTR, "Save2Local");
    CFG_DEBUG("AutoBackup Cfg Local save begin.. retry time = %u\r\n", pstBackup->uiRetryLeft);
    // The CPU test comes first: its error leads to retries, while an unchanged configuration below
    // ends the matter with CFG_OK until the next due time. Neither clears uiFirstRun, so the
    // period stays one day until a save has started.
    if (!IsCpuFree(*pstBackup, pstLocal))
        return CFG_ERR_OVER_LOAD;
    if (pstBackup->IsChgSave && !IsChanged(*pstBackup, pstLocal))
        return CFG_OK;
    CFG_SAVE_REC stRec{};
    stRec.ucSaveType = CFG_SAVE_LOCAL_BACKUP;
    if (uint32_t uiRet = CFG_AutoBakLoc_GetFileNameByFileTime(stRec.szFileName, pstBackup->szTime, pstLocal))
        return Fail(uiRet, "GetFileName");
    CFG_DEBUG("CFG_AutoBakLoc_Save2Local filename is %s", stRec.szFileName);
    // The start has made the folder only if backups were switched on by then.
    Report(CFG_AutoBakLoc_CreateDir(pstLocal), "CreateDir");
    if (uint32_t uiRet = CFG_StartSaveBackupCfgLocalTrans(pstBackup, &stRec, pstLocal))
        return Fail(uiRet, "StartSaveTrans");
    // Cleared once the save has started, and before the update, which then counts with the set
    // interval.
    pstBackup->uiFirstRun = 0;
    CFG_AutoBakLoc_UpdateNextTime(pstBackup, pstLocal);
    return CFG_OK;
}

uint32_t CFG_AutoBakLoc_GetSaveActionErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!ppstRsp || !*ppstRsp)
        Note("NoSaveResponse", uiRet);
    return CFG_QVCM_GetSaveFileErrorCode(uiRet, ppstRsp, pstLocal);
}

uint32_t CFG_AutoBakLoc_TransInfoCode2String(uint32_t uiReason, char *szText, CFG_LOCAL_DATA *)
{
    if (!szText)
        return Fail(CFG_ERR_PARA_NULLPTR, "ReasonText");
    const char *szReason = ReasonText(uiReason);
    // szText must have room for the longest text and its terminating zero, 32 bytes for "system is
    // saveing or committing".
    memcpy(szText, szReason, strlen(szReason) + 1);
    return CFG_OK;
}

// ---- Trying again ------------------------------------------------------------------------------------

uint32_t CFG_AutoBakLoc_StartDelayTryTimer(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartDelayTry");
    // No tries left: the last failure is logged and the count filled up again for the next due
    // backup. With 3 tries, the failed start and the first two failed retries each arm the timer;
    // the failure of the third retry ends here.
    if (pstBackup->uiRetryLeft == 0) {
        CFG_AutoBakLoc_StopDelayTryTimer(pstBackup, pstLocal);
        SSP_EventLog(pstLocal->ThisCid, LOG_BACKUP_FAILED, "%s", ReasonText(pstBackup->uiLastRet));
        return CFG_OK;
    }
    Arm(pstBackup->stRetryTimer, CFG_TIMER_AUTOBAK_LOCAL_RETRY, CFG_AUTOBAK_RETRY_MS, pstBackup);
    CFG_DEBUG("AutoBakLoc start Delay Timer retrynum is %u\r\n", pstBackup->uiRetryLeft);
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = StartTimer(pstBackup->stRetryTimer, pstLocal))
        return uiRet;
    // Counted after the timer has started, so a standby board or a timer that fails uses up no
    // try.
    --pstBackup->uiRetryLeft;
    return CFG_OK;
}

uint32_t CFG_AutoBakLoc_StopDelayTryTimer(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBackup || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StopDelayTry");
    CFG_DEBUG("AutoBakLoc stop Delay Timer \r\n");
    pstBackup->uiRetryLeft = CFG_AUTOBAK_RETRIES;
    return CFG_StopTimer(&pstBackup->stRetryTimer, pstLocal);
}

// Tries the same backup again under the same szTime; on a further failure StartBackup arms the
// retry timer once more.
uint32_t CFG_AutoBakLoc_DelayTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("AutoBackupLocal timer out\r\n");
    auto *pstBackup = pstPara && pstLocal ? TimerOwner<CFG_AUTOBAK_LOCAL_CB>(pstPara) : nullptr;
    return pstBackup ? StartBackup(pstBackup, pstLocal) : Fail(CFG_ERR_PARA_NULLPTR, "DelayTimeout");
}

// ---- The board's role --------------------------------------------------------------------------------

uint32_t CFG_AutoBakLoc_OnPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "OnPromptPrimary");
    CFG_DEBUG("autobackup OnPromptPrimary.\r\n");
    if (!CFG_AutobakLocal_IsOn(pstLocal))
        return CFG_OK;
    CFG_AUTOBAK_LOCAL_CB *pstBackup = SystemBackup(pstLocal);
    if (!pstBackup)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstAutoSaveCB");
    if (uint32_t uiRet = CFG_AutoBakLoc_RestoreBackupListFromMngFile(pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "restore backup list from mng file when prompt primary.");
        Fail(uiRet, "PResBakList");
    }
    if (!pstBackup->IsEnable)
        return CFG_OK;
    // A time worked out earlier may have passed by now, so the schedule begins anew, with the
    // first backup within a day.
    pstBackup->uiFirstRun = 1;
    CFG_AutoBakLoc_CalcNextTime(pstBackup, pstLocal);
    return CFG_AutoBakLoc_StartBackupTimer(pstBackup, pstLocal);
}

uint32_t CFG_AutoBakLoc_StopTimerOnIssu(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_AutoBakLoc_StopTimerOnIssu.\r\n");
    // Without a settings record nothing is stopped. Otherwise the settings and the next time are
    // kept, and only the two timers stop.
    CFG_AUTOBAK_LOCAL_CB *pstBackup = CFG_AutobakLocal_IsOn(pstLocal) ? SystemBackup(pstLocal) : nullptr;
    if (!pstBackup)
        return CFG_OK;
    CFG_StopTimer(&pstBackup->stTimer, pstLocal);
    return CFG_AutoBakLoc_StopDelayTryTimer(pstBackup, pstLocal);
}

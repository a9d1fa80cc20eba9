// The state of each domain: its settings, its restore, its checkpoints, and what the
// running database says about it. A label that has no value behind it here stands with 0.
#include "checkpoint/control_block.h"
#include "debug/display/queue_display.h"
#include "debug/display/state_display.h"
#include "debug/trace_record.h"
#include "file/server/server_rotation.h"
#include "frame/list.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "restore/source/statistics.h"
#include "vs/description.h"

namespace
{

constexpr char SUB_RULE[] = "\r\n\r\n   -----------------------------------------------------------------------";
// Seven numbers without padding, handed to TimeText as its second argument where the description
// prints its times, so a field of 5 shows as 5 and not as 05.
constexpr char TIME_BARE[] = "%u-%u-%u,%u:%u:%u:%u";
constexpr uint32_t HOUR_MS = 60 * CFG_MINUTE_MS;

// Splits a running time into whole days, hours and minutes and drops the rest. With the usual
// lengths, 93900000 ms give 1 day with 7500000 ms left, of which 2 are full hours; the remainder
// by the hour is 300000 ms, or 5 minutes. The minutes can be taken from the total directly because
// a day is a whole number of hours.
struct Uptime {
    uint32_t uiDays, uiHours, uiMinutes;
    explicit Uptime(uint64_t ullMs)
        : uiDays(static_cast<uint32_t>(ullMs / CFG_DAY_MS)),
          uiHours(static_cast<uint32_t>(ullMs % CFG_DAY_MS / HOUR_MS)),
          uiMinutes(static_cast<uint32_t>(ullMs % HOUR_MS / CFG_MINUTE_MS))
    {
    }
};

// Shows the parameters stored in the timer. The cast makes the owner's type match %llx on
// platforms where a 64-bit integer is a plain long.
void PrintTimer(const TraceOutput &output, const char *szName, const CFG_BASE_TIMER &stTimer)
{
    output.Line("\r\n      %-8s: Evt = %u, TransNo = %u, Len = %u, PriEvt = 0x%llx", szName, stTimer.stPara.uiEvt,
                stTimer.stPara.uiTimerName, stTimer.stPara.uiTimeoutLen,
                static_cast<unsigned long long>(stTimer.stPara.ullOwner));
}

// Prints the same stamp twice, as calendar time and as the two raw halves of its millisecond
// value, high half first.
void PrintStamp(const TraceOutput &output, const char *szName, const CMF_TIME_STAMP &stStamp)
{
    output.Line("\r\n      %-12s: %s (0x%08x 0x%08x)", szName, TimeColumn(stStamp.stTime).szText, stStamp.uiMsHigh,
                stStamp.uiMsLow);
}

void PrintLastRestore(const TraceOutput &output, const CFG_VR_CTRL_CB &stVrCb)
{
    output.Line(SUB_RULE);
    output.Line("\r\n   LAST RESTORE INFO : ");
    CFG_RESTORE_STATISTICS stRec{};
    // The title is already out at this point, so a domain whose statistics cannot be read shows
    // the heading with nothing under it.
    if (CFG_ConfigRestoreStatisticsRead(stVrCb.uiLrID, stVrCb.uiVrID, &stRec, g_pstCfgThis))
        return;
    const QEB_SYSTIME stTime = stRec.stTime;
    // The braces turn each field into a plain 32-bit value that fits its format, and the compiler
    // refuses them if a field's type could lose data in the conversion. The precision limits the
    // file name to 128 characters.
    output.Line("\r\n      Startup = %.128s, Crc = 0x%08x, Reslut = %u, ErrCounter = %u, At = %s", stRec.szStartupFile,
                uint32_t{stRec.uiFileCrc}, uint32_t{stRec.uiResult}, uint32_t{stRec.uiFailNum},
                TimeColumn(stTime).szText);
}

void PrintBase(const TraceOutput &output, const CFG_VR_CTRL_CB &stVrCb)
{
    output.Line(SUB_RULE);
    // The handle may be null, in which case the state of the trial run prints as 0.
    const CFG_TESTRUN_HANDLE *pstTrial = CFG_GetCurTestrunHandle(stVrCb.uiVrID, g_pstCfgThis);
    output.Line("\r\n   VS BASE INFO : TestRun = %u, DatStart = %u, MagicID = 0x%08x",
                pstTrial ? pstTrial->enTestrunState : 0, stVrCb.DatStart, stVrCb.MagicID);
    output.Line(
        "\r\n      SsnExQID = %u, MsgExQID = %u, WaitQID = %u, HaQID = %u, AppQID = %u, MsgShQID = %u, CmtQID = "
        "%u, EditQID = %u, TmpltQID = %u",
        stVrCb.SsnExQID, stVrCb.MsgExQID, stVrCb.WaitQID, stVrCb.HaQID, stVrCb.AppQID, stVrCb.MsgShQID, stVrCb.CmtQID,
        stVrCb.EditQID, stVrCb.TmpltQID);
    output.Line(SUB_RULE);
    // The two synchronisation numbers are the lengths of the domain's lists at this moment, not
    // counters kept beside them.
    output.Line(
        "\r\n   VS BASE RESOURCE INFO : UserSsnCounter = %u, VsSyncTransNum = %u, VsSynAtomNum = %u, MaxNumStp = "
        "%u, MaxNumCkp = %u",
        stVrCb.UserSsnCounter, stVrCb.stSyncTransList.uiCount, stVrCb.stSyncAtomList.uiCount, stVrCb.MaxNumStp,
        stVrCb.MaxNumCkp);
}

void PrintAutoSave(const TraceOutput &output, const CFG_AUTOSAVE_CB &stSave)
{
    output.Line(SUB_RULE);
    output.Line("\r\n   AUTO SAVE INFO : ucIntervalSw = %u, ucDelaySw = %u, ucDailySw = %u, bFinished = %u, TransId = "
                "0x%x, bForbid = %u, bIsNoCycle = %u, uiIncFileSize = %u",
                stSave.ucIntervalSw, stSave.ucDelaySw, stSave.ucDailySw, stSave.bFinished, stSave.TransId,
                stSave.bForbid, stSave.bIsNoCycle, stSave.uiIncFileSize);
    // The daily time is held as three separate numbers and padded to two digits each, so 3, 5 and
    // 0 print as 03:05:00. The four timers follow in the same layout, one line each, to be
    // compared with the switches and lengths above.
    output.Line("\r\n      DailyTime = %02u:%02u:%02u, BeginTime = %s, Interval = %u, Delay = %u, CpuLimit = %u, "
                "bWaitForbid = %u",
                stSave.aucDailyTime[0], stSave.aucDailyTime[1], stSave.aucDailyTime[2],
                TimeColumn(stSave.BeginTime).szText, stSave.uiInterval, stSave.uiDelay, stSave.uiCpulimit,
                stSave.bWaitForbid);
    PrintTimer(output, "CycTm", stSave.stIntervalTimer);
    PrintTimer(output, "OnceTm", stSave.stDelayTimer);
    PrintTimer(output, "DailyTm", stSave.stDailyTimer);
    PrintTimer(output, "ForbidTm", stSave.stForbidTimer);
}

void PrintConfiguration(const TraceOutput &output, const CFG_VR_CTRL_CB &stVrCb, const CFG_VS_COMM_CB &stComm)
{
    // Starts out empty, so the line has a valid string to print even if the lookup writes nothing.
    char szStartup[256] = "";
    CFG_GetStartupFileName(stVrCb.LsStartupFile, szStartup);
    output.Line(SUB_RULE);
    output.Line(
        "\r\n   VS CONFIGURATION INFO : CliID = 0x%08x, LsState = %u, LsConfigID = %u, bLsBackupPafRestore = %u, "
        "LsStartupFile = %s",
        stVrCb.CliID, stVrCb.LsState, g_pstCfgThis->uiConfigID, stVrCb.bLsBackupPafRestore, szStartup);
    // The values come from three places: the domain's control block, its common block, and the
    // component's local data. The last kind, uiSyncDiffConfigID here and LsConfigID above, is the
    // same for each domain printed. Arguments have to keep the order of the labels, and the labels
    // with a fixed 0 take no argument.
    output.Line("\r\n      VsConfigID = %u, VsLastTrapConfigID = %u, VsUserConfigID = %u, VsLastLsConfigID = %u, "
                "VsLastLsUserConfigID = %u, SyncDiffStartConfigID = %u, SyncDiffEndConfigID = %u, SyncDiffConfigID = "
                "%u, bNeedLoginRiskSavTips = %u, compositeType = 0, pdtRestoreType = 0, bIsQuickRestore = %u, "
                "lrHmacCheckRes = %u",
                stComm.uiConfigID, stVrCb.VsLastTrapConfigID, stComm.uiUserConfigID, stComm.uiLastLsConfigID,
                stComm.uiLastLsUserConfigID, stComm.uiSyncDiffStartConfigID, stComm.uiSyncDiffEndConfigID,
                g_pstCfgThis->uiSyncDiffConfigID, stComm.ucLoginRiskSavTips, stVrCb.bIsQuickRestore,
                stVrCb.uiVrID == 0 ? g_pstCfgThis->stFile.uiStartupHmacRet : 0);
    output.Line(
        "\r\n   Default-config restore: IsMergeDefCfgRestore = %u, IsStartupDefCfgRestore = %u, IsUseBakZipFile = 0",
        stVrCb.IsMergeDefCfgRestore, stVrCb.IsStartupDefCfgRestore);
}

// Prints one domain from its heading down to its configuration. The control block and the common
// block must belong to the same domain, as the caller ensures by looking one up with the IDs of
// the other. The running data is the exception: it gets the IDs and looks up both blocks itself,
// because it can also be called on its own.
void PrintDomain(const TraceOutput &output, CFG_VR_CTRL_CB &stVrCb, const CFG_VS_COMM_CB &stComm, void *pvOutput,
                 CMF_DBG_PRINT pfnPrint)
{
    // The result of the lookup is not checked; 0 is what shows if it leaves the value untouched.
    uint32_t uiCrc = 0;
    DEP_VsConfigCRCCodeGet(stVrCb.uiLrID, stVrCb.uiVrID, &uiCrc);
    const Uptime stUp(DEP_VsRunningTimeGet(stVrCb.uiLrID, stVrCb.uiVrID));
    output.Line(DUMP_RULE);
    output.Line("\r\n[Ls%u-Vs%02u] (Name: %.32s, ConfigBaseLineTime: %s.)", stVrCb.uiLrID, stVrCb.uiVrID,
                stComm.acVsName, TimeColumn(stVrCb.ConfigBaseLineTime).szText);
    output.Line("\r\n   Uptime is %u days, %u hours, %u minutes, Next startup crc 0x%08x", stUp.uiDays, stUp.uiHours,
                stUp.uiMinutes, uiCrc);
    output.Line("\r\n   The system restore config point form %u to %u", stVrCb.uiRestorePointFrom,
                stVrCb.uiRestorePointTo);
    PrintLastRestore(output, stVrCb);
    PrintBase(output, stVrCb);
    PrintAutoSave(output, stVrCb.stAutoSave);
    CFG_DBG_FormatVrRunningData(pvOutput, pfnPrint, stVrCb.uiLrID, stVrCb.uiVrID);
    PrintConfiguration(output, stVrCb, stComm);
}

// Walks from the last checkpoint back to the first and puts four on a line, with a break after the
// 4th, the 8th and so on. An empty list prints nothing, not even its title.
void PrintCheckpoints(const TraceOutput &output, const char *szTitle, const DLL_LIST &stList)
{
    constexpr uint32_t IN_A_LINE = 4;
    if (stList.uiCount == 0)
        return;
    output.Line("%s", szTitle);
    uint32_t uiNum = 0;
    for (const CFG_CKP_INFO *pstCkp = CFG_GetLastCkp(&stList, g_pstCfgThis); pstCkp;
         pstCkp = CFG_GetPreCkp(pstCkp, &stList, g_pstCfgThis)) {
        output.Line("%08u  0x%08x  %08u  ", uint32_t{pstCkp->stRec.uiCommitId}, uint32_t{pstCkp->stRec.uiCkpCrc},
                    uint32_t{pstCkp->stRec.uiSize});
        if (++uiNum % IN_A_LINE == 0)
            output.Line("\r\n");
    }
}

// Writes to the component's own log through CFG_Printf and not to a debug display, and adds the
// label and description that the table leaves out.
void LogCheckpoint(const CFG_CKP_INFO &stCkp)
{
    CFG_Printf("\nCommitLabel :%u CRC: %u CkpSize:%u UserLabel: %s Description: %s\n", uint32_t{stCkp.stRec.uiCommitId},
               uint32_t{stCkp.stRec.uiCkpCrc}, uint32_t{stCkp.stRec.uiSize}, stCkp.stRec.UserLabel,
               stCkp.stRec.Descrip);
}

// The title is itself the format string and uses uiVrID, so it has to contain exactly one %u.
// Unlike in PrintCheckpoints, the title appears for an empty list too.
void LogCheckpoints(const char *szTitle, uint32_t uiVrID, const DLL_LIST &stList)
{
    CFG_Printf(szTitle, uiVrID);
    for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(stList))
        LogCheckpoint(stCkp);
}

// Each variable part of the description begins with such a head, a type and a length. They are
// shown for comparison and do not steer the printing.
void PrintHead(const TraceOutput &output, const char *szName, const CFG_VS_DES_HEAD &stHead)
{
    output.Line("\r\n%s: OpType %u OpLen %u\r\n", szName, uint32_t{stHead.OpType}, uint32_t{stHead.OpLen});
}

// Prints the description in the order of its parts: the fixed fields, the magic ID, the hash, the
// extra information, the check codes and the user configuration. The loops run over the whole
// arrays of the structure, not over OpLen, so slots without a domain print as well.
void PrintDescription(const TraceOutput &output, const CFG_VS_RDB_DESC &stDesc)
{
    output.Line("\r\nFixedRDBDes: ByteOrder %u BaseinfoVer %u CfgChgFlowID %u\r\nMimVer %u RelFileCrc %u SpecDbCrc %u "
                "VersionStr %.240s\r\n",
                uint32_t{stDesc.ByteOrder}, uint32_t{stDesc.BaseinfoVer}, uint32_t{stDesc.CfgChgFlowID},
                uint32_t{stDesc.MimVer}, uint32_t{stDesc.RelFileCrc}, uint32_t{stDesc.SpecDbCrc}, stDesc.VersionStr);
    output.Line("\r\nMagicId: OpType %u OpLen %u MagicID %u\r\n", uint32_t{stDesc.stMagicHead.OpType},
                uint32_t{stDesc.stMagicHead.OpLen}, uint32_t{stDesc.MagicID});
    PrintHead(output, "MKHash", stDesc.stMkHashHead);
    PrintHead(output, "ExtraDes", stDesc.stExtraHead);
    for (const CFG_EXTRA_INFO &stExtra : stDesc.astExtra) {
        // Both times are copied out of the record before they are handed to TimeText. The
        // temporaries that hold the texts live until the end of the print statement.
        const QEB_SYSTIME stChange = stExtra.stChange, stSave = stExtra.stSave;
        output.Line("Vsid:%u LastChangeUser:%.256s LastSaveUser:%.256s\r\nChangeTime:%s SaveTime:%s\r\n",
                    uint32_t{stExtra.uiVsId}, stExtra.acChangeUser, stExtra.acSaveUser,
                    TimeText(stChange, TIME_BARE).szText, TimeText(stSave, TIME_BARE).szText);
    }
    PrintHead(output, "VsCrc", stDesc.stCrcHead);
    for (const CFG_VS_DES_CRC &stCrc : stDesc.astCrc)
        output.Line("Vsid:%u VerifyCode:%u\r\n", uint32_t{stCrc.uiVsId}, uint32_t{stCrc.VerifyCode});
    // Copied first for the same reason as the times above: TimeText then works on an ordinary
    // local object.
    const QEB_SYSTIME stBaseline = stDesc.BaselineTime;
    output.Line("\r\nUserConfig: OpType %u OpLen %u BaselineTime:%s\r\n", uint32_t{stDesc.stUserConfigHead.OpType},
                uint32_t{stDesc.stUserConfigHead.OpLen}, TimeText(stBaseline, TIME_BARE).szText);
    for (const CFG_VS_DES_USER_CONFIG &stUser : stDesc.astUserConfig)
        output.Line("Vsid:%u UserConfigID:%u\r\n", uint32_t{stUser.uiVsId}, uint32_t{stUser.UserConfigID});
}

} // namespace

// Prints each domain and then the queues, whose result becomes the result of the whole display.
uint32_t CFG_DBG_FormatVrData(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                              const uint32_t *puiWords)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList)) {
        const QEB_SYSTIME &stBase = stVrCb.ConfigBaseLineTime;
        // A year, month and day of 0 mean that the baseline time has not been set. For domain 0 it
        // is then brought up to date before printing, so this display can change the component's
        // state. stBase refers to the live field, and PrintDomain reads that same field
        // afterwards, so the order matters.
        if (stVrCb.uiVrID == 0 && !stBase.usYear && !stBase.ucMonth && !stBase.ucDay)
            CFG_UpdateLrConfigBaselineTime(stVrCb.uiLrID, 0, g_pstCfgThis);
        // A domain without a common block is skipped without a line, and the loop goes on to the
        // next.
        if (const CFG_VS_COMM_CB *pstComm = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID))
            PrintDomain(output, stVrCb, *pstComm, pvOutput, pfnPrint);
    }
    return CFG_DBG_FormatQueueInfo(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
}

uint32_t CFG_DBG_FormatVrRunningData(void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiLrID, uint32_t uiVrID)
{
    const TraceOutput output(pvOutput, pfnPrint);
    const CFG_VS_COMM_CB *pstComm = DEP_VsCommCBGet(uiLrID, uiVrID);
    // The local data is tested before it is used for the lookup, since this function does not go
    // through CheckDump. A missing output, common block or control block gives CFG_ERR_BASE before
    // anything is printed.
    const CFG_VR_CTRL_CB *pstVrCb = g_pstCfgThis ? CFG_GetRealVrCtrlCB(uiLrID, uiVrID, g_pstCfgThis) : nullptr;
    if (!output || !pstComm || !pstVrCb)
        return CFG_ERR_BASE;
    const Uptime stUp(DEP_VsRunningTimeGet(uiLrID, uiVrID));
    // Taken at the time of the call and printed first among the stamps, so that the stored times
    // below can be judged against it.
    CMF_TIME_STAMP stNow{};
    CMF_TimeStampSet(&stNow);
    output.Line(SUB_RULE);
    output.Line("\r\n   VS RUNNING INFO : %u days, %u hours, %u minutes", stUp.uiDays, stUp.uiHours, stUp.uiMinutes);
    PrintStamp(output, "CurrentTime", stNow);
    PrintStamp(output, "CreateTime", pstComm->stCreate);
    PrintStamp(output, "StartTime", pstComm->stStart);
    PrintStamp(output, "StopTime", pstComm->stStop);
    PrintStamp(output, "BackupTime", pstComm->stBackup);
    // The domain has two slots for candidate databases. Labels count from 1 and the array from 0,
    // so astCdb[0] prints as VsCDB-1.
    for (int n : {0, 1})
        output.Line("\r\n      VsCDB-%d : id = %u, IsConstruct = %u, IsValid = %u, SsnID = %u, IsAlloc2Session = %u",
                    n + 1, pstComm->astCdb[n].uiCdbId, pstComm->astCdb[n].uiInUse, pstComm->astCdb[n].ucValid,
                    pstComm->astCdb[n].usSsnId, pstComm->astCdb[n].ucBusy);
    output.Line("\r\n      VsMode = %u (0: ATTACHED,  1: DETTACHED), VsState = %u (0: INIT, 1: RUNNING, 2: STOP, 3: "
                "RESTORE)",
                pstComm->uiVsMode, pstComm->uiVsState);
    output.Line("\r\n      VsCreateEvt = %u, VsStartEvt = %u (1: CommitEvt,  2: RestoreEvt)", pstVrCb->VsCreateEvt,
                pstVrCb->VsStartEvt);
    output.Line("\r\n      FirstStartupFile = %s, FirstBackupStartupFile = %s (Was Used %u)",
                pstVrCb->VsMMBFirstStartupFile, pstVrCb->VsMMBFirstBackupStartupFile, pstVrCb->bBackupStartupFileUsed);
    // Mixes the restore details of the control block with the restore and rollback counters of the
    // common block. The precision bounds the file name at 256 characters.
    output.Line("\r\n      VsRecoverFile = %.256s, VsRestoreSession = %u, VsRestoreResult = %u, "
                "VsRestoreResultBeforeDefTxt = %u, VsRestoreMimCheck = 0, VsKeyCheckCounter = %u, VsRestoreCounter = "
                "%u, VsRollbackCounter = "
                "%u",
                pstVrCb->stRecover.szFile, pstVrCb->VsRestoreSession, pstVrCb->stRecover.ucResult,
                pstVrCb->VsRestoreResultBeforeDefTxt, pstVrCb->VsKeyCheckCounter, pstComm->uiRestoreCounter,
                pstComm->uiRollbackCounter);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatBackUpServerData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiLrID,
                                        uint32_t uiVrID)
{
    const TraceOutput output(pvOutput, pfnPrint);
    // As in the running data, the local data has to be present before the lookup may use it.
    const CFG_BACKUP_CYCLE_CB *pstBackup = g_pstCfgThis ? CFG_GetCycleBackupCB(uiLrID, uiVrID, g_pstCfgThis) : nullptr;
    if (!output || !pstBackup)
        return CFG_ERR_BASE;
    const QEB_SYSTIME &stTime = pstBackup->stTime;
    output.Line(DUMP_RULE);
    const CFG_BASE_TIMER *pstTimer = pstBackup->pstTimer;
    // The timer may be missing. The transaction then shows as 0xffffffff and the length as 0, so
    // the rest of the handle still prints.
    output.Line("\r\nBack Up Server Handle : uiLSId = %u, uiVSId = %u, uiBackupState = %u, uiFileServerIndex = %u, "
                "ucSaveRetryNumber = %u, uiTransId = 0x%x, ucDate = %u, Time = %02u:%02u:%02u, uiTimerLen = %u",
                pstBackup->uiLrID, pstBackup->uiVrID, pstBackup->uiState, pstBackup->uiServer, pstBackup->uiSaveLeft,
                pstTimer ? pstTimer->stPara.uiTimerName : UINT32_MAX, stTime.ucDay, stTime.ucHour, stTime.ucMinute,
                stTime.ucSecond, pstTimer ? pstTimer->stPara.uiTimeoutLen : 0);
    // Prints one property of every server slot on a line of its own. The caller gives the format,
    // which has to take the slot number and then the value, and a function that picks the value
    // from the server. A slot without a server shows 255, which appears as 0xff in the hexadecimal
    // line of domain IDs and as 255 in the other two.
    auto PrintServers = [&](const char *szFormat, auto fnValue) {
        constexpr uint32_t EMPTY_SLOT = 255;
        output.Line("\r\n  ");
        for (uint32_t n = 0; n < CFG_BACKUP_SERVER_NUM; ++n) {
            const CFG_TMP_BACKUP_SERVER *pstServer = CFG_GetOneTmpBackUpServer(n, pstBackup);
            output.Line(szFormat, n, pstServer ? uint32_t{fnValue(*pstServer)} : EMPTY_SLOT);
        }
    };
    PrintServers(" vsID[%u] = 0x%x", [](const CFG_TMP_BACKUP_SERVER &stOne) { return stOne.stServer.uiVsId; });
    PrintServers(" finish[%u] = %u", [](const CFG_TMP_BACKUP_SERVER &stOne) { return stOne.ucFinish; });
    PrintServers(" TryNumber[%u] = %u", [](const CFG_TMP_BACKUP_SERVER &stOne) { return stOne.ucTryLeft; });
    return CFG_OK;
}

// ---- Checkpoints

uint32_t CFG_DBG_FormatCkpMngInfoData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    output.Line(DUMP_RULE);
    // The result for a single domain is not used: one without checkpoint data leaves its VsId line
    // standing alone and the others still follow.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList)) {
        output.Line("\r\nVsId: %02u\r\n", stVrCb.uiVrID);
        CFG_DBG_FormatOneVsCkpMngInfoData(pvOutput, pfnPrint, stVrCb.uiVrID, g_pstCfgThis);
    }
    return CFG_OK;
}

uint32_t CFG_DBG_FormatOneVsCkpMngInfoData(void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiVsId,
                                           CFG_LOCAL_DATA *pstLocal)
{
    const TraceOutput output(pvOutput, pfnPrint);
    const CFG_VS_CKP_CB *pstCb = CFG_GetVsCkpCb(uiVsId, pstLocal);
    // Two different causes, a domain without a checkpoint block and an unusable output, share the
    // same error code here.
    if (!pstCb || !output)
        return Fail(CFG_ERR_PARA_NULLPTR, "CkpCb");
    PrintCheckpoints(output, "\r\nNormal List: \r\nuiCommitId  uiCkpCrc  uiSize\r\n", pstCb->stNormalList);
    output.Line("\r\nBase checkpoint : \r\n   ");
    // The base checkpoint is a single pointer beside the two lists and may be null; its title then
    // stands without a line below it.
    if (const CFG_CKP_INFO *pstBase = pstCb->pstBase)
        output.Line("CommitId %u, Crc %x, Descrip %s, UserLabel %s, Client %u, UserName %s\r\n ",
                    uint32_t{pstBase->stRec.uiCommitId}, uint32_t{pstBase->stRec.uiCkpCrc}, pstBase->stRec.Descrip,
                    pstBase->stRec.UserLabel, uint32_t{pstBase->stRec.Client}, pstBase->stRec.UserName);
    PrintCheckpoints(output, "\r\nLabel List: \r\nuiCommitId  uiCkpCrc  uiSize\r\n", pstCb->stLabelList);
    return CFG_OK;
}

void CFG_DBG_PrintAllCkpList(CFG_LOCAL_DATA *pstLocal)
{
    // Tested before anything else, so the lists are not walked when logging at this level is off.
    if (!CMF_LOG_ON(8))
        return;
    // Unlike the displays above, this one uses the local data it is given and not g_pstCfgThis.
    // pstLocal must not be null, as it is read without a test.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const CFG_VS_CKP_CB *pstCb = CFG_GetVsCkpCb(stVrCb.uiVrID, pstLocal);
        if (!pstCb)
            continue;
        LogCheckpoints("\r\nVR%u Normal checkpoint :\r\n", stVrCb.uiVrID, pstCb->stNormalList);
        LogCheckpoints("\r\nVR%u Labeled checkpoint :\r\n", stVrCb.uiVrID, pstCb->stLabelList);
        CFG_Printf("\r\nVR%u base checkpoint :\r\n", stVrCb.uiVrID);
        if (pstCb->pstBase)
            LogCheckpoint(*pstCb->pstBase);
    }
}

// ---- The running database's description

uint32_t CFG_DBG_FormatRDBDes(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    // The description is fetched by name, and the name is built for domain 0 of the component's
    // own logical system. If that fails, nothing has been printed yet.
    char szRdb[64] = "";
    if (uint32_t uiRet = CFG_MakeNameForRDB(OwnLogicalSystem(), 0, szRdb))
        return Fail(uiRet, "RdbName");
    // The structure holds several arrays and is kept off the stack. Block owns the memory, so each
    // return below releases it without a call of its own.
    const Block<CFG_VS_RDB_DESC> desc(NewBlock<CFG_VS_RDB_DESC>(g_pstCfgThis));
    if (!desc)
        return Fail(CFG_ERR_MALLOC_FAILED, "RdbDesc");
    // Tells the platform how much room there is. It is passed by address, so the call may change
    // it, and the printing does not depend on it afterwards.
    uint32_t uiLen = sizeof(CFG_VS_RDB_DESC);
    // The platform writes raw bytes straight into the structure, so the layout of CFG_VS_RDB_DESC
    // must match the stored description byte for byte. A failure leaves a debug line, goes back to
    // the caller unchanged and prints nothing.
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szRdb, &uiLen, reinterpret_cast<uint8_t *>(desc.get()))) {
        CFG_DEBUG("The running database has no description, result 0x%08x.\r\n", uiRet);
        return uiRet;
    }
    output.Line(DUMP_RULE);
    PrintDescription(output, *desc);
    return CFG_OK;
}

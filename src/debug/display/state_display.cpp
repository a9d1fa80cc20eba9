// The component's own state: where it runs, whom it talks to, and what it has under way. Readers
// of this text expect every label, so one that has no value behind it here stands with 0 or "false".
#include "debug/display/state_display.h"

#include <algorithm>
#include <string>

#include "cfg.h"
#include "debug/alarm/active_alarm.h"
#include "debug/name_table.h"
#include "debug/trace/packet_trace_handle.h"
#include "debug/trace_record.h"
#include "file/save/save_bookkeeping.h"
#include "frame/entry/construct.h"
#include "frame/entry/housekeeping.h"
#include "frame/list.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "ha/upgrade/script_lock.h"
#include "platform/depository/configuration_file.h"
#include "platform/log/debug_answer.h"
#include "platform/log/track.h"
#include "query/display/session_display.h"
#include "session/session.h"
#include "vs/description.h"

namespace
{

// A section with its rule; without local data or output it reports and returns.
template <class Body> uint32_t Section(void *pvOutput, CMF_DBG_PRINT pfnPrint, Body fnBody)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (uint32_t uiRet = CheckDump(output))
        return uiRet;
    output.Line(DUMP_RULE);
    return fnBody(output, *g_pstCfgThis);
}

uint32_t DatabaseId(uint32_t (*pfnId)(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal))
{
    uint32_t uiDbId = CFG_DB_NONE;
    return pfnId(&uiDbId, g_pstCfgThis) ? CFG_DB_NONE : uiDbId;
}

struct FileName {
    char szText[256] = "";
    explicit FileName(const char *szPath)
    {
        std::string path = szPath;
        while (!path.empty() && path.back() == '/')
            path.pop_back();
        CFG_GetStartupFileName(path.c_str(), szText);
    }
};

const char *LevelName(uint32_t uiLevel)
{
    const auto *pstRow = std::ranges::find(CFG_LOG_LEVELS, uiLevel, &CFG_LOG_LEVEL::uiLevel);
    return pstRow == std::end(CFG_LOG_LEVELS) ? "NONE" : pstRow->szName;
}

void PrintPlace(const TraceOutput &output, CFG_LOCAL_DATA &stLocal)
{
    const uint32_t uiRouter = EnvValue(PLT_ENV_RACK), uiLrID = OwnLogicalSystem(),
                   uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM);
    char szBackup[256] = "";
    CFG_GetVsBakHomeFullPath(uiLrID, uiVrID, szBackup, &stLocal);
    output.Line("\r\nLOCATION  PATH : Rt%uLs%uVs%u @ %s", uiRouter, uiLrID, uiVrID,
                FileName(stLocal.szWorkPath).szText);
    output.Line("\r\nBACKUP    PATH : Rt%uLs%uVs%u @ %s", uiRouter, uiLrID, uiVrID, FileName(szBackup).szText);
    const CMF_LOGGER &stLogger = g_stCmfLogger;
    output.Line("\r\nLOCATION DEBUG : bInit = %u, MaxLogNum = %u, bToFile = %u, MaxLogSize = %uK, bToStdOut = %u, "
                "bToCli = %u, Level = %s, VTraceLevel = %u, DebuggingState = %u",
                stLogger.bInit, stLogger.uiMaxLogNum, (stLogger.ucOutFlag & 2) != 0, stLogger.uiMaxLogSize >> 10,
                stLogger.ucOutFlag & 1, (stLogger.ucOutFlag & 4) != 0, LevelName(stLogger.uiLevel),
                stLogger.uiVTraceLevel, stLogger.uiDebuggingState);
}

void PrintLocation(const TraceOutput &output, CFG_LOCAL_DATA &stLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE, uiCfgDbId = CFG_DB_NONE;
    CFG_GetRDBID(OwnLogicalSystem(), EnvValue(PLT_ENV_VIRTUAL_SYSTEM), &uiRdbId, &stLocal);
    CFG_GetCfgDBID(0, &uiCfgDbId, &stLocal);
    output.Line("\r\nLOCATION   ENV : LocID = %u, SemaPid = 0x%08x, SemaCid = 0x%08x", stLocal.LocID, stLocal.SemaPid,
                stLocal.SemaCid);
    output.Line(
        "\r\n   RunningData = %u, MasterData = %u, Depository = %u, AppConfigData = %u, ConfigData = %u, PafData "
        "= %u",
        uiRdbId, DatabaseId(CFG_GetMasterDBID), DatabaseId(CFG_GetDepositoryDBID), EnvValue(PLT_ENV_BASE_DB), uiCfgDbId,
        DatabaseId(CFG_GetSpecDBId));
    output.Line("\r\n   MimRsltState = 0, CurrStartupPolicy = %u, QuickRestoreEnv = %u, CMF_COLLECT_ENABLE = %u, "
                "QEB_SMALLSYS_BUILDRUN = %u",
                stLocal.CurrStartupPolicy, CMF_IsQuickRestore(), g_bIgnoreCollect == 0, g_bEnSmallsysBuildrun);
    output.Line("\r\n   g_stCmfMonitor.bTrackOn = %s, 2ndRestore = %u, 2ndRestoreFinish = %u, "
                "isCfg2dbRestore = %s, isNewConfigSave = %s",
                g_stCmfMonitor.bTrackOn ? "TRUE" : "FALSE", stLocal.ucRestoreFlags & 1,
                (stLocal.ucRestoreFlags >> 1) & 1, stLocal.isCfg2dbRestore ? "true" : "false",
                PLT_IsInConfigInfoFile(NEW_SAVE_LINE) ? "true" : "false");
}

void PrintComponent(const TraceOutput &output, CFG_LOCAL_DATA &stLocal)
{
    char szCurrent[256] = "", szNext[256] = "", szNow[256] = "";
    CFG_DBG_GetStartupMode(szCurrent, szNext, szNow, &stLocal);
    output.Line("\r\nCOMPONENT  ENV : (ConfigSchMode: NO_WAIT %u, WAIT %u, INVALID %u)", 0, 1, 2);
    output.Line("\r\n   ThisPid = 0x%08x, ThisCid = 0x%08x, PeerPid = 0x%08x, PeerCid = 0x%08x", stLocal.ThisPid,
                stLocal.ThisCid, stLocal.PeerPid, stLocal.PeerCid);
    output.Line(
        "\r\n   CompState = %u, PeerCompState = %u, Ecm0State = %u, AdmState = %u, DbmsState = %u, CliState = %u",
        stLocal.CompState, stLocal.PeerCompState, stLocal.stHa.astEcmSlot[0].uiState, stLocal.AdmState,
        stLocal.DbmsState, stLocal.CliState);
    output.Line("\r\n   CompRecv = %p, enSchMode = %u, MsgTrsID = %u, bOverLoad = %u, SmtQID = %u, APPCfgDataQID = %u, "
                "TmrNameID = %u, ConfigSchMode = %u, DcnStartupMode = %u",
                reinterpret_cast<void *>(stLocal.CompRecv), stLocal.enSchMode, stLocal.MsgTrsID, stLocal.bOverLoad,
                stLocal.SmtQID, stLocal.APPCfgDataQID, stLocal.TmrNameID, stLocal.ConfigSchMode,
                stLocal.DcnStartupMode);
    output.Line("\r\n   CurrStartupMode = %s, NextStartupMode = %s, NowStartupMode = %s", szCurrent, szNext, szNow);
    const CFG_BACKUP_CB &stHa = stLocal.stBackupCb;
    output.Line("\r\nCOMPONENT   HA :  (HaRole: PRIMARY %u, BACKUP %u, INVALID %u) (HaState: VALID %u, INVALID %u) "
                "(BatchState: TODO %u, VERIFY %u, START %u, END %u, SAVEBATCH %u)",
                0, 1, 2, 1, 0, 2, 3, 4, 5, 6);
    output.Line(
        "\r\n   HaRole = %u, IsSupportHA = %u, HaState = %u, BatchState = %u, PriorityNum = %u, bNewPrimary = %u, "
        "PromtPrimarySession = %u, PromtPrimaryLockEvt = %u, AdmState = %u",
        stHa.HaRole, stHa.IsSupportHA, stHa.HaState, stHa.BatchState, stHa.PriorityNum, stHa.bNewPrimary,
        stHa.PromtPrimarySession, stHa.PromtPrimaryLockEvt, stLocal.AdmState);
}

void PrintResources(const TraceOutput &output, const CFG_LOCAL_DATA &stLocal)
{
    constexpr uint32_t MEMORY_HANDLES = 6, TRACES = 95, ABSOLUTE_TIMERS = 40;
    output.Line("\r\nCOMPONENT  RES : QueueNum = %u, ResSsnNum = %u, VrNum = %u, MemHldNum = %u, PerTraceNum = %u, "
                "AbsTmrNum = %u",
                stLocal.QueueNum, stLocal.ResvSsnCounter, stLocal.stVrList.uiCount, MEMORY_HANDLES, TRACES,
                ABSOLUTE_TIMERS);
    output.Line(
        "\r\n   MaxSsnNum = %u, MaxUserSsnNum = %u, CompHandle = 0x%08x, MaxDefSsnNum = %u, MaxCommSsnNum = %u, "
        "StartSsnID = %u, SsnWindowSize = %u",
        stLocal.MaxSsnNum, stLocal.MaxUserSsnNum, stLocal.CompHandle, stLocal.MaxDefSsnNum, stLocal.MaxCommSsnNum,
        stLocal.StartSsnID, stLocal.SsnWindowSize);
}

void PrintRollback(const TraceOutput &output, const CFG_ROLLBACK_HANDLE &stHandle)
{
    output.Line("\r\n   Vsid = %u, SrcCkp = %u, DstCkp = %u, Worksession = %u, TempSessionForCli = %u, uiCliExecRslt = "
                "0x%x, CommitNo = %u, WorkTrans = %u, bNotifyCommit = %u, DiffLen = %u",
                stHandle.Vsid, stHandle.SrcCkp, stHandle.DstCkp, stHandle.Worksession, stHandle.TempSessionForCli,
                stHandle.uiCliExecRslt, stHandle.CommitNo, stHandle.WorkTrans, stHandle.bNotifyCommit,
                stHandle.DiffLen);
}

void PrintTestrun(const TraceOutput &output, const CFG_TESTRUN_HANDLE &stHandle)
{
    output.Line(
        "\r\n   Vs = %u, enTestrunState = %u, usSessionId = %u, usCancelSessionId = %u, uiTestrunStartTime = %u, "
        "uiTestrunCkpCRC = 0x%x, uiTimeLen = %u",
        stHandle.Vs, stHandle.enTestrunState, stHandle.usSessionId, stHandle.usCancelSessionId,
        stHandle.uiTestrunStartTime, stHandle.uiTestrunCkpCRC, stHandle.uiTimeLen);
}

// When a save was made, or nothing if none was.
void PrintSaveTime(const TraceOutput &output, const char *szTitle, const CFG_QV_SAVE_TIME &stSave)
{
    uint16_t usYear = 0;
    const uint8_t *pucTime = stSave.aucTime;
    memcpy(&usYear, pucTime, sizeof(usYear));
    if (usYear)
        output.Line("\r\n   %s%04u-%02u-%02u %02u:%02u:%02u", szTitle, usYear, pucTime[2], pucTime[3], pucTime[4],
                    pucTime[5], pucTime[6]);
}

} // namespace

uint32_t CFG_DBG_FormatGlobalDebugInfo(void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!g_pstCfgThis || !output)
        return Fail(CFG_ERR_PARA_NULLPTR, "GlobalInfo");
    const CFG_RESTORE_LOCAL &stRestore = g_pstCfgThis->stRestore;
    uint32_t uiMain = 0, uiBackup = 0;
    CFG_IsStartupDefCfgExist(&uiMain, &uiBackup, g_pstCfgThis);
    output.Line("MasterVersion  : %s\r\n", stRestore.szMasterVersion);
    output.Line("NextPafVersion : %s\r\n", stRestore.szPafVersion);
    output.Line("NextPafFileName: %s\r\n", stRestore.szSpecDbFile);
    output.Line("ucStartupSaveMode: %u\r\n", g_pstCfgThis->stPolicy.ucStartupSaveMode);
    output.Line("ucCfgSmoothPolicy: 0\r\n");
    output.Line("startup default configuration: main_card(%u) backup_card(%u)\r\n", uiMain, uiBackup);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatLocalEnv(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [&](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        PrintPlace(output, stLocal);
        PrintLocation(output, stLocal);
        PrintComponent(output, stLocal);
        output.Line("\r\nPktTrcNode List: NodeCounter = %u", stLocal.stPktTraceList.uiCount);
        for (const CFG_PKT_TRC_NODE &stNode : ListOf<CFG_PKT_TRC_NODE>(stLocal.stPktTraceList))
            output.Line("\r\n   Handle = %u, TmEvt = %u, TmTransNo = %u, TmLen(ms) = %u", stNode.uiHandle,
                        stNode.stTimer.stPara.uiEvt, stNode.stTimer.stPara.uiTimerName, stNode.uiTimeOut);
        CFG_DBG_FormatLocalId2Name(pvOutput, pfnPrint);
        output.Line("\r\nTimer       List : TimerCounter = %u", stLocal.stTimerList.uiCount);
        for (const CFG_TIMER_REG_NODE &stNode : ListOf<CFG_TIMER_REG_NODE>(stLocal.stTimerList))
            output.Line("\r\n   Evt = %u, TrasNo = %u, Len(ms) = %u", stNode.pstPara->uiEvt,
                        stNode.pstPara->uiTimerName, stNode.pstPara->uiTimeoutLen);
        PrintResources(output, stLocal);
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatRollbackData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        output.Line("\r\nData ready state : DBMS %u, ADM %u, CLI %u\r\n", stLocal.DbmsState, stLocal.AdmState,
                    stLocal.CliState);
        for (int n = 0; n < 4; ++n) {
            const CFG_ECM_SLOT &stEcm = stLocal.stHa.astEcmSlot[n];
            output.Line("Ecm(%d): 0x%x inactive:%u isDyn:%u, State %u\r\n", n, stEcm.uiCid, stEcm.inactive, stEcm.isDyn,
                        stEcm.uiState);
        }
        output.Line("\r\nRollback Handle : ");
        if (const CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(0, &stLocal))
            PrintRollback(output, *pstHandle);
        for (const CFG_ROLLBACK_HANDLE &stHandle : ListOf<CFG_ROLLBACK_HANDLE>(stLocal.stRollback.stList))
            PrintRollback(output, stHandle);
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatTestrunData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    if (g_pstCfgThis && !CFG_GetCurTestrunHandle(0, g_pstCfgThis))
        return CFG_ERR_BASE;
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        output.Line("\r\nTestrun Handle : ");
        PrintTestrun(output, *CFG_GetCurTestrunHandle(0, &stLocal));
        for (const CFG_TESTRUN_HANDLE &stHandle : ListOf<CFG_TESTRUN_HANDLE>(stLocal.stTestrun.stList))
            PrintTestrun(output, stHandle);
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatScriptLock(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        const CFG_SCRIPT_LOCK &stLock = stLocal.stScriptLock;
        const CFG_BASE_TIMER stTimer = ScriptLockTimer(&stLocal);
        output.Line("\r\nSCRIPT LOCK : uiTransId = %u, usSsnId = %u, ucLockFlag = %u, locktype = %u", stLock.uiTransId,
                    stLock.usSsnId, stLock.ucLockFlag, stLock.ucScriptLockType);
        output.Line("\r\n   Evt = %u, TransNo = %u, Len = %u, PriEvt = 0x%llx", stTimer.stPara.uiEvt,
                    stTimer.stPara.uiTimerName, stTimer.stPara.uiTimeoutLen,
                    static_cast<unsigned long long>(stTimer.stPara.ullOwner));
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatActiveAlarm(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    constexpr uint32_t TICK_MS = 5000;
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        output.Line("\r\nACTIVE ALARM LIST : ");
        for (const CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(stLocal.stDebug.stActiveAlarmList))
            output.Line(
                "\r\n   VsID %2u, AlarmID 0x%08x, Severity %2u, BoardID %3u, Reason 0x%08x, Active %4u(Minute), "
                "Report at %s",
                stAlarm.uiVsId, stAlarm.uiAlarmId, stAlarm.usSeverity, stAlarm.usBoardId, stAlarm.uiReason,
                stAlarm.uiActiveTicks * TICK_MS / CFG_MINUTE_MS, TimeColumn(stAlarm.stReportTime).szText);
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatReliabilityMsg(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        output.Line("\r\nMSG REL QUEUE: ");
        if (!stLocal.pstRelQueue)
            return Fail(CFG_ERR_INVALID_QUEUE_ID, "FormatRelMsg");
        for (uint32_t n = 0; n < stLocal.uiRelQueueNum; ++n) {
            const CFG_REL_QUEUE &stQueue = stLocal.pstRelQueue[n];
            output.Line("\r\n  QUEUE %u : If 0x%x, SubIf 0x%x, TransFlag 0x%x, MsgType 0x%x, Count 0x%x", n, stQueue.If,
                        stQueue.SubIf, stQueue.TransFlag, stQueue.MsgType, stQueue.stMsgList.uiCount);
            for (const CFG_REL_MSG_NODE &stNode : ListOf<CFG_REL_MSG_NODE>(stQueue.stMsgList))
                output.Line("\r\n    SsnId 0x%x, TransId 0x%x, SendID 0x%x, CycNum %u, AcceptNum %u, MsgProState %u",
                            stNode.SsnId, stNode.TransId, stNode.SendID, stNode.CycNum, stNode.AcceptNum,
                            stNode.MsgProState);
        }
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatCpuLimitData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        const CFG_CPULIMIT_CB &stLimit = stLocal.stCpuLimit;
        output.Line("\r\nCPU limit info : ");
        if (stLimit.uiEnabled)
            output.Line("\r\n   CPU limit percent   : %u%%\r\n   CPU limit delay (ms): %u", stLimit.stCfg.usCpu,
                        stLimit.stCfg.usPeriod);
        else
            output.Line("\r\n   CPU limit percent   : -\r\n   CPU limit delay (ms): -");
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatConfigSaveTime(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const CFG_AUTOSAVE_CB *pstSave =
        g_pstCfgThis ? CFG_GetAutoSaveCB(OwnLogicalSystem(), EnvValue(PLT_ENV_VIRTUAL_SYSTEM), g_pstCfgThis) : nullptr;
    if (!pstSave)
        return CFG_ERR_BASE;
    return Section(pvOutput, pfnPrint, [&](const TraceOutput &output, CFG_LOCAL_DATA &) {
        output.Line("\r\nSave-Configuration time : ");
        PrintSaveTime(output, "Saved configuration manually: ", pstSave->astSaveTime[1]);
        PrintSaveTime(output, "Saved configuration automatically: ", pstSave->astSaveTime[0]);
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatSessionData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        const CFG_CMF_INFO_CTX *pstQuery = stLocal.stDebug.stCmfInfo.pstCtx;
        const DMS_MSG *pstReq = pstQuery ? pstQuery->pstCurReq : nullptr;
        uint32_t uiNum = 0;
        CFG_SSN_DISP_REC *pstRecs = nullptr;
        output.Line("\r\nSsns info : ");
        if (!pstReq ||
            CFG_QuerySession(pstReq, OwnLogicalSystem(), EnvValue(PLT_ENV_VIRTUAL_SYSTEM), &stLocal, &uiNum, &pstRecs))
            return CFG_OK;
        const Block<CFG_SSN_DISP_REC> recs(pstRecs);
        for (uint32_t n = 0; pstRecs && n < uiNum; ++n) {
            const CFG_SSN_DISP_REC &stRec = pstRecs[n];
            const CFG_REC_TIME &stTime = stRec.stCreateTime;
            output.Line("\r\n   Ssn          : %u%s", stRec.usSessionId,
                        stRec.usSessionId == CMF_GetSessionID(pstReq) ? " *" : "");
            output.Line("\r\n   User-Intf    : %s", CFG_GetNameByValue(stRec.uiAgentType, g_astCfgSessionAgentType,
                                                                       std::size(g_astCfgSessionAgentType)));
            output.Line("\r\n   User         : %.254s", stRec.szUserName);
            output.Line("\r\n   Date         : %04u-%02u-%02u %02u:%02u:%02u", stTime.usYear, stTime.ucMonth,
                        stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond);
            output.Line("\r\n   Cfg-Mode     : %s", CFG_GetNameByValue(stRec.uiEffectMode, g_astCfgSessionEffectMode,
                                                                       std::size(g_astCfgSessionEffectMode)));
            output.Line("\r\n   Client       : %.12s", stRec.szLine);
            output.Line("\r\n   Elapsed-Time : %u days, %u:%02u:%02u", stRec.uiOnlineDays, stRec.uiOnlineHours,
                        stRec.uiOnlineMinutes, stRec.uiOnlineSeconds);
        }
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatTdbCacheData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        output.Line("\r\nTdbCache: ");
        for (const MIM_DIFFDB_CACHE *pstCache : stLocal.stQuery.apstSynDiffCache) {
            if (!pstCache)
                continue;
            output.Line("\r\nStartPoint : %d EndPoint :%d ", pstCache->uiSourcePoint, pstCache->uiTargetPoint);
            output.Line("\r\nTdbId : %d refcound :%d ", pstCache->uiTdbId, pstCache->iUseCount);
        }
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatSynCfgDiffThreadData(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [](const TraceOutput &output, CFG_LOCAL_DATA &stLocal) {
        output.Line("\r\nSynCfgDiffThreadInfo: ");
        for (const CFG_SYNDIFF_SLOT &stSlot : stLocal.stQuery.astSynDiffSlot) {
            const CFG_SYNDIFF_TASK stTask = stSlot.stTask;
            output.Line("\r\nuiThreadID : %d ", uint32_t{stSlot.uiThreadId});
            output.Line("\r\nSsnID      : %d TdbId :%d StartCdbId %d EndCdbId %d", uint32_t{stTask.usSessionId},
                        uint32_t{stTask.uiTdbId}, uint32_t{stTask.uiSourceDbId}, uint32_t{stTask.uiTargetDbId});
            output.Line("\r\nStartPoint : %d EndPoint :%d ReturnCode %d ", uint32_t{stTask.uiSourcePoint},
                        uint32_t{stTask.uiTargetPoint}, uint32_t{stTask.uiResult});
        }
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatTranslateFilesInfo(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    return Section(pvOutput, pfnPrint, [&](const TraceOutput &output, CFG_LOCAL_DATA &) {
        output.Line("\r\nTranslatefiles:\r\n");
        for (const char *szFile : {"TranslateFile-1.zip", "TranslateFile-2.zip"})
            if (uint32_t uiRet = CFG_DBG_FormatTranslateFileInfo(pvOutput, pfnPrint, szFile))
                return Fail(uiRet, "TranslateFile");
        return CFG_OK;
    });
}

uint32_t CFG_DBG_FormatTranslateFileInfo(void *pvOutput, CMF_DBG_PRINT pfnPrint, const char *szFile)
{
    char szPath[256] = "", szVersion[1024] = "";
    uint32_t uiLen = sizeof(szVersion);
    if (uint32_t uiRet = CFG_GetTranslateFileFullPath(szFile, szPath, g_pstCfgThis))
        return uiRet;
    if (!KEL_VFS_IsFileExist(szPath))
        return CFG_OK;
    if (uint32_t uiRet = KEL_ZipGetComment(szPath, szVersion, &uiLen))
        return uiRet;
    szVersion[sizeof(szVersion) - 1] = '\0';
    TraceOutput(pvOutput, pfnPrint).Line("FileName :%s      Version :%s\r\n", szFile, szVersion);
    return CFG_OK;
}

void CFG_GetStartupFileName(const char *szPath, char *szName)
{
    const char *pcSlash = strrchr(szPath, '/');
    const char *pcName = pcSlash ? pcSlash + 1 : szPath;
    if (!*pcName) {
        Note("debugFileNull");
        pcName = "NULL";
    }
    if (const errno_t iRet = strcpy_s(szName, CFG_PATH_LEN, pcName))
        Fail(static_cast<uint32_t>(iRet), "debugFileName");
}

uint32_t CFG_DBG_FormatLocalId2Name(void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    const TraceOutput output(pvOutput, pfnPrint);
    const MIM_ID2NAME *pstCache = MIM_LIB_GetId2NameCache();
    if (!output || !pstCache)
        return CFG_OK;
    const MIM_ID2NAME &stCache = *pstCache;
    constexpr uint32_t ENTRY_NUM = std::extent_v<decltype(MIM_ID2NAME::astRing)>;
    const uint32_t uiCount = (stCache.Head + ENTRY_NUM - stCache.Tail) % ENTRY_NUM;
    output.Line(DUMP_RULE);
    output.Line("\r\nID2NAME List: Count=%u (MaxArry=%u), Head=%u, Tail=%u, seq=%u", uiCount, stCache.MaxArry,
                stCache.Head, stCache.Tail, stCache.seq);
    output.Line("\r\n              QueryFromCache Failed times=%u", stCache.FailNum);
    if (uiCount == 0 || stCache.MaxArry == 0)
        return CFG_OK;
    const uint32_t uiNewest = (stCache.Head + stCache.MaxArry - 1u) % stCache.MaxArry;
    auto Print = [&](const char *szFormat, uint32_t uiIndex) {
        if (uiIndex < ENTRY_NUM)
            output.Line(szFormat, stCache.astRing[uiIndex].Cid, stCache.astRing[uiIndex].Index,
                        stCache.astRing[uiIndex].Name);
    };
    Print("\r\nID2NAME(Head): Cid=%08x, Index=%u,Name=%s", uiNewest);
    Print("\r\nID2NAME(Tail): Cid=%08x, Index=%u,Name=%s", stCache.Tail);
    return CFG_OK;
}

uint32_t CFG_DBG_GetStartupMode(char *szCurrent, char *szNext, char *szNow, CFG_LOCAL_DATA *pstLocal)
{
    CFG_GetCurrStartupMode(szCurrent, pstLocal);
    CFG_GetNextStartupMode(szNext, pstLocal);
    return CFG_GetNowStartupMode(szNow, pstLocal);
}

#include "query/display/state_query.h"

#include "backup/tell_standby.h"
#include "debug/address_text.h"
#include "debug/alarm/backup_alarm.h"
#include "debug/query/database_query.h"
#include "debug/trace/mass_log.h"
#include "file/server/backup_server.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/time/file_text_time.h"
#include "platform/message/query.h"
#include "query/answer.h"
#include "query/application/application_file_query.h"
#include "query/condition.h"
#include "restore/replay/second_restore.h"
#include "restore/source/chain.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

} // namespace

// --- Performance trace --------------------------------------------------------------------------------

const std::array<const char *, CFG_PERF_POINT_NUM> g_apcCfgPerformDesc = [] {
    std::array<const char *, CFG_PERF_POINT_NUM> names{};
    names[CFG_PERF_MSG] = "Message";
    names[CFG_PERF_EDIT] = "EditConfig";
    names[CFG_PERF_EDIT_OBJ] = "EditObject";
    names[CFG_PERF_EDIT_EXIT] = "EditExit";
    names[CFG_PERF_COMMIT] = "Commit";
    names[CFG_PERF_PRE_COMMIT] = "CommitPrepare";
    names[CFG_PERF_COMMIT_CHECK] = "CommitCheck";
    names[CFG_PERF_COMMIT_DIST] = "CommitDistribute";
    names[CFG_PERF_COMMIT_EFFECT] = "CommitEffect";
    names[CFG_PERF_SAVE] = "Save";
    names[CFG_PERF_COMMIT_STORE] = "CommitStore";
    names[CFG_PERF_COMMIT_FINISH] = "CommitFinish";
    names[CFG_PERF_INSTALL_BASE] = "InstallBaseDb";
    names[CFG_PERF_RESTORE_MASTER] = "RestoreMasterDb";
    names[CFG_PERF_RESTORE_RDB] = "RestoreRunningDb";
    names[CFG_PERF_TIMER] = "Timer";
    names[CFG_PERF_HA] = "HaMessage";
    names[CFG_PERF_PKT_TRACE] = "PacketTrace";
    names[CFG_PERF_SEND] = "Send";
    names[CFG_PERF_APP_GET_FILE] = "AppGetFile";
    names[CFG_PERF_APP_DATA] = "AppData";
    names[CFG_PERF_APP_CONFIG] = "AppInnerConfig";
    names[CFG_PERF_CFGI] = "ConfigRequest";
    names[CFG_PERF_DEPOSITORY_DB] = "DepositoryDb";
    names[CFG_PERF_USER_OPER_OPEN] = "UserOperationBegin";
    names[CFG_PERF_USER_OPER_CLOSE] = "UserOperationEnd";
    names[CFG_PERF_SEND_FAILURE] = "SendFailure";
    return names;
}();

uint32_t CFG_QueryPerTraceProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t LOCATION_STEP = 100000, FIRST_INDEX = 2000;
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = QueryAtom(pstReq, pstAtom))
        return Fail(uiRet, "GetNextAtom");
    Block<CFG_PERF_DISP_REC> recs(NewBlock<CFG_PERF_DISP_REC>(pstLocal, CFG_PERF_POINT_NUM));
    if (!recs) {
        CFG_DEBUG("malloc failed in CFG_QueryPerTraceProc");
        return CFG_ERR_MALLOC_FAILED;
    }
    uint32_t uiLocation = EnvValue(PLT_ENV_LOCATION), uiNum = 0;
    for (uint32_t uiPoint = 0; pstLocal->pstPerfTrace && uiPoint < CFG_PERF_POINT_NUM; ++uiPoint) {
        const SMP_PERF_REC &stPoint = pstLocal->pstPerfTrace[uiPoint];
        if (stPoint.uiCount == 0)
            continue;
        CFG_PERF_DISP_REC &stRec = recs.get()[uiNum];
        if (g_apcCfgPerformDesc[uiPoint])
            CopyText(stRec.szName, g_apcCfgPerformDesc[uiPoint]);
        else
            snprintf_truncated_s(stRec.szName, sizeof(stRec.szName), "Point%u", uiPoint);
        stRec.uiIndex = uiNum++ + LOCATION_STEP * uiLocation + FIRST_INDEX;
        stRec.uiCount = stPoint.uiCount;
        const uint64_t aullTime[] = {stPoint.ullTotal, stPoint.ullMax, stPoint.ullMin, stPoint.ullLast};
        memcpy(stRec.aullTime, aullTime, sizeof(aullTime));
    }
    return CFG_CreateQueryCfgRsp(pstReq, PLT_QUERY_COMPLETE, pstAtom->uiClassId, sizeof(CFG_PERF_DISP_REC), uiNum,
                                 recs.get(), pstLocal, ppstRsp);
}

// --- Identifiers and ticks of the configuration --------------------------------------------------------

namespace
{

// From now on commits keep their differences, on the standby, too.
void NoteSynchronisation(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->SynCfgIdConfigFlag)
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", 0,
                    "QueryCfgChgFlowID and change the SynCfgIdConfigFlag  from false to true.");
    pstLocal->SynCfgIdConfigFlag = 1;
    TellStandby(CFG_BAKEVT_POINT_FLAG, nullptr, pstLocal);
}

uint32_t FlowIdOf(const DMS_MSG *pstReq, uint16_t &usSessionId, uint32_t &uiNum, CFG_FLOWID_REC &stRec,
                  CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    if (uint32_t uiRet = CFG_QueryConfigFlowIdInfo(uiLrID, uiVrID, pstLocal, &uiNum, &stRec))
        return Fail(uiRet, "QueryConfig");
    return CFG_OK;
}

} // namespace

uint32_t CFG_QueryCfgChgFlowIDProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint16_t usSessionId = CFG_SESSION_NONE, usAgentType = 0;
    uint32_t uiNum = 0;
    CFG_FLOWID_REC stRec{};
    if (FlowIdOf(pstReq, usSessionId, uiNum, stRec, pstLocal))
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_FLOW_ID, pstLocal, ppstRsp);
    if (uint32_t uiRet = CFG_CreateQueryCfgRsp(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_FLOW_ID, sizeof(stRec), uiNum,
                                               &stRec, pstLocal, ppstRsp))
        return Fail(uiRet, "QueryCfgRsp");
    if (uint32_t uiRet = DEP_SessionGetAgentType(usSessionId, &usAgentType))
        Fail(uiRet, "GetAgentType");
    else if (usAgentType == CFG_AGENT_NETCONF)
        NoteSynchronisation(pstLocal);
    return CFG_OK;
}

uint32_t CFG_MibGetFlowIDProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint32_t uiNum = 0;
    CFG_FLOWID_REC stRec{};
    if (FlowIdOf(pstReq, usSessionId, uiNum, stRec, pstLocal))
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_FLOW_ID_MIB, pstLocal, ppstRsp);
    const uint32_t uiRet =
        CFG_CreateQueryCfgRsp(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_FLOW_ID_MIB, sizeof(stRec.uiUserConfigId), uiNum,
                              &stRec.uiUserConfigId, pstLocal, ppstRsp);
    return uiRet ? Fail(uiRet, "CreateQuery") : CFG_OK;
}

uint32_t CFG_QueryQvCfgRunTbl(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiChanged = 0, uiSaved = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal)) {
        Fail(uiRet, "GetDomainID");
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_RUN_TICKS, pstLocal, ppstRsp);
    }
    CFG_DEBUG("CFG_QueryQvCfgRunTbl: uiLrID %u, uiVrID %u.", uiLrID, uiVrID);
    if (CFG_GetLastChangedTick(uiLrID, uiVrID, &uiChanged, pstLocal) ||
        CFG_GetLastSavedTick(uiLrID, uiVrID, &uiSaved, pstLocal))
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_RUN_TICKS, pstLocal, ppstRsp);
    const CFG_TICK_REC stRec{uiChanged, uiSaved, 0};
    return AnswerRecords(pstReq, CFG_CLASS_RUN_TICKS, &stRec, 1, pstLocal, ppstRsp);
}

// --- Times --------------------------------------------------------------------------------------------

uint32_t CFG_QueryDugPktTimeOutProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_DEBUG_LOCAL &stDebug = pstLocal->stDebug;
    uint32_t uiLeft = 0, uiNow = 0;
    if (stDebug.uiPktUndoAllRuns && CFG_GetSecondNow(&uiNow, nullptr) == CFG_OK) {
        const uint32_t uiLength = stDebug.uiPktUndoAllMs / 1000, uiElapsed = uiNow - stDebug.uiPktUndoAllStart;
        uiLeft = uiLength > uiElapsed ? uiLength - uiElapsed : 0;
    }
    return AnswerRecords(pstReq, CFG_CLASS_DEBUG_TIME, &uiLeft, 1, pstLocal, ppstRsp);
}

namespace
{

#pragma pack(push, 1)
// What is kept of the end of a save.
struct SaveTime {
    uint16_t usYear; // big-endian in the copies that are handed out
    uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond, ucSpare;
    char cSign; // of the distance from UTC
    uint8_t ucHours, ucMinutes;

    CFG_SHOW_TIME Shown() const { return {ucHour, ucMinute, ucSecond, __builtin_bswap16(usYear), ucMonth, ucDay}; }
};
#pragma pack(pop)
static_assert(sizeof(SaveTime) == sizeof(CFG_SAVE_TIME_RAW_REC::aaucTime[0]));

enum SaveKind : uint32_t { AUTOMATIC = 0, MANUAL = 1 };
constexpr size_t ZONE_NAME = 33;

uint32_t SaveTimeOf(const CFG_AUTOSAVE_CB *pstAutoSave, SaveKind enKind, SaveTime &stTime, CFG_LOCAL_DATA *pstLocal)
{
    const Block<uint8_t> copy(CFG_GetQvCfgSaveTime(pstAutoSave, enKind, pstLocal));
    if (!copy)
        return Fail(CFG_ERR_PARA_NULLPTR, enKind == MANUAL ? "pstSaveManualTime" : "pstSaveTime");
    memcpy(&stTime, copy.get(), sizeof(stTime));
    return CFG_OK;
}

// The names of a zone and of its summer time, one behind the other.
void CopyZone(char (&aszName)[2][ZONE_NAME], const char *pcZone)
{
    for (size_t n = 0; pcZone && n < std::size(aszName); ++n)
        strncpy_s(aszName[n], ZONE_NAME, pcZone + n * ZONE_NAME, ZONE_NAME - 1);
}

template <size_t N> void ShowOffset(const SaveTime &stTime, char &cSign, char (&szOffset)[N])
{
    cSign = stTime.cSign == '-' ? '-' : '+';
    snprintf_truncated_s(szOffset, N, "%.2u:%.2u", stTime.ucHours, stTime.ucMinutes);
}

// The settings of the requester's domain, or the answer that there are none.
CFG_AUTOSAVE_CB *AutoSaveOf(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    CFG_DEBUG("CFG Recvd SaveTime Query Request Msg, LSID: %d, VSID: %d.", uiLrID, uiVrID);
    return CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
}

} // namespace

uint32_t CFG_QueryQvSaveTimeProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_AUTOSAVE_CB *pstAutoSave = AutoSaveOf(pstReq, pstLocal);
    if (!pstAutoSave)
        return AnswerNothing(pstReq, CFG_QUERY_RSLT_NO_SETTINGS, CFG_CLASS_SAVE_TIME_RAW, pstLocal, ppstRsp);
    SaveTime astTime[2];
    for (SaveKind enKind : {AUTOMATIC, MANUAL})
        if (SaveTimeOf(pstAutoSave, enKind, astTime[enKind], pstLocal))
            return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_SAVE_TIME_RAW, pstLocal, ppstRsp);
    CFG_SAVE_TIME_RAW_REC stRec;
    memcpy(&stRec, astTime, sizeof(stRec));
    return AnswerRecords(pstReq, CFG_CLASS_SAVE_TIME_RAW, &stRec, 1, pstLocal, ppstRsp);
}

uint32_t CFG_QuerySaveTimeProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_AUTOSAVE_CB *pstAutoSave = AutoSaveOf(pstReq, pstLocal);
    if (!pstAutoSave)
        return AnswerNothing(pstReq, CFG_QUERY_RSLT_NO_SETTINGS, CFG_CLASS_SAVE_TIME, pstLocal, ppstRsp);
    SaveTime stAutomatic, stManual;
    if (SaveTimeOf(pstAutoSave, AUTOMATIC, stAutomatic, pstLocal) ||
        SaveTimeOf(pstAutoSave, MANUAL, stManual, pstLocal))
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_SAVE_TIME, pstLocal, ppstRsp);
    CFG_SAVE_TIME_DISP_REC stRec{};
    stRec.stTime0 = stAutomatic.Shown();
    stRec.stTime1 = stManual.Shown();
    CopyZone(stRec.aszZoneName0, CFG_GetZoneName(pstAutoSave, AUTOMATIC, pstLocal));
    CopyZone(stRec.aszZoneName1, CFG_GetZoneName(pstAutoSave, MANUAL, pstLocal));
    ShowOffset(stAutomatic, stRec.cSign0, stRec.szOffset0);
    ShowOffset(stManual, stRec.cSign1, stRec.szOffset1);
    return AnswerRecords(pstReq, CFG_CLASS_SAVE_TIME, &stRec, 1, pstLocal, ppstRsp);
}

// --- The configuration lock ---------------------------------------------------------------------------

namespace
{

void ShowTime(const CFG_REC_TIME &stTime, char *szText, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stSystime{};
    if (CFG_TransferDatetimeToSystime(&stSystime, pstLocal, &stTime) == CFG_OK)
        CMF_SystimeToDateFormat(&stSystime, szText, uiSize);
}

} // namespace

uint32_t CFG_CreateLockQueryData(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCK_DISP_REC **ppstRec,
                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    Block<CFG_LOCK_DISP_REC> rec(NewBlock<CFG_LOCK_DISP_REC>(pstLocal));
    if (!rec)
        return Fail(CFG_ERR_MALLOC_FAILED, "LockQueryData");
    const bool bNetconf = pstSession->usAgentType == CFG_AGENT_NETCONF;
    rec->uiChannelId = pstSession->uiChannelID;
    CFG_SESSION_GetCurrentLineDesc(pstSession->uiChannelID, uiLrID, uiVrID, usSessionId, rec->szLine, pstLocal);
    strncpy_s(rec->szUserName, sizeof(rec->szUserName), pstSession->aucUserName, sizeof(rec->szUserName) - 1);
    CFG_FormatOutIpv4OrV6(pstLocal->stHead.pvMem, pstSession->auiTerminal, rec->szAddress, sizeof(rec->szAddress));
    rec->stLockTime = RecTime(pstSession->stLockTime);
    rec->stLastConfigTime = RecTime(pstSession->stLastConfigTime);
    rec->usUserLockTime = bNetconf ? CFG_USERLOCK_TIME_NONE : CFG_GetUserLockTimeCount(uiLrID, uiVrID, pstLocal);
    rec->usSessionId = usSessionId;
    rec->usAgentType = pstSession->usAgentType;
    ShowTime(rec->stLockTime, rec->szLockTime, sizeof(rec->szLockTime), pstLocal);
    ShowTime(rec->stLastConfigTime, rec->szLastConfigTime, sizeof(rec->szLastConfigTime), pstLocal);
    rec->uiInfoCode = CFG_CmfLockGetLockInfoCode(usSessionId, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "LockTime:%s, LastConfigTime:%s", rec->szLockTime, rec->szLastConfigTime);
    *ppstRec = rec.release();
    return CFG_OK;
}

uint32_t CFG_QueryLock(const DMS_MSG *, uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiFound, CFG_LOCAL_DATA *pstLocal,
                       CFG_LOCK_DISP_REC **ppstRec)
{
    *puiFound = 0;
    *ppstRec = nullptr;
    CFG_LOCK_CB *pstLock = nullptr;
    if (CFG_WhoLockRDB(uiLrID, uiVrID, pstLocal, &pstLock) || !pstLock || pstLock->usLockRDBSsnID == CFG_SESSION_NONE)
        return CFG_OK;
    if (uint32_t uiRet = CFG_CreateLockQueryData(uiLrID, uiVrID, pstLock->usLockRDBSsnID, ppstRec, pstLocal))
        return Fail(uiRet, "CreateLock");
    *puiFound = 1;
    return CFG_OK;
}

uint32_t CFG_QueryLockProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiFound = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal)) {
        Fail(uiRet, "GetMsgSysEnv");
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_LOCK_STATE, pstLocal, ppstRsp);
    }
    CFG_LOCK_DISP_REC *pstRec = nullptr;
    const uint32_t uiRet = CFG_QueryLock(pstReq, uiLrID, uiVrID, &uiFound, pstLocal, &pstRec);
    const Block<CFG_LOCK_DISP_REC> rec(pstRec);
    if (uiRet) { // "no records" alone would say that nobody holds the lock
        Fail(uiRet, "QueryLock");
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_LOCK_STATE, pstLocal, ppstRsp);
    }
    return CFG_CreateQueryCfgRsp(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_LOCK_STATE, sizeof(CFG_LOCK_DISP_REC), uiFound,
                                 rec.get(), pstLocal, ppstRsp);
}

// --- Risks and restores -------------------------------------------------------------------------------

void CFG_CheckWeakProtocol(CFG_SRV_CHECK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        for (const CFG_BACKUP_SERVER_REC &stServer : stVrCb.stAutoSave.astServer)
            if (CMF_BackUpCheckVsIdIsValid(&stServer) &&
                (stServer.uiTransferType == CFG_TRANSFER_FTP || stServer.uiTransferType == CFG_TRANSFER_TFTP)) {
                pstRec->uiWeak = 1;
                return;
            }
}

uint32_t CFG_QueryCfgSrvCheck(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint8_t FIELD_CHECK = 1;
    std::vector<QueryCondition> conditions;
    const uint32_t uiRet = ReadConditions(pstReq, conditions);
    if (uiRet || conditions.empty() || conditions[0].ucField != FIELD_CHECK) {
        CFG_DEBUG("CFG_QueryCfgSrvCheck: no condition for field %u, ret 0x%x.", FIELD_CHECK, uiRet);
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_SRV_CHECK, pstLocal, ppstRsp);
    }
    CFG_SRV_CHECK_REC stRec{};
    if (conditions[0].Number() == 1) {
        stRec.uiChecked = 1;
        CFG_CheckWeakProtocol(&stRec, pstLocal);
    }
    return AnswerRecords(pstReq, CFG_CLASS_SRV_CHECK, &stRec, 1, pstLocal, ppstRsp);
}

uint32_t CFG_QueryCfgRiskInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiAtRisk = CFG_IsBackupFailAlarmExist(0, pstLocal) ? 1 : 0;
    return AnswerRecords(pstReq, CFG_CLASS_RISK_INFO, &uiAtRisk, 1, pstLocal, ppstRsp);
}

uint32_t CFG_QueryCfgRecoverInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (SecondRestoreRuns(pstLocal))
        return AnswerNothing(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_RECOVER_INFO, pstLocal, ppstRsp);
    const uint32_t uiLrID = CMF_GetLRID(pstReq);
    const uint32_t uiVrID = ServingVs(uiLrID, CMF_GetVRID(pstReq));
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb) {
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetReal");
        return AnswerNothing(pstReq, PLT_QUERY_FAILED, CFG_CLASS_RECOVER_INFO, pstLocal, ppstRsp);
    }
    if (pstLocal->uiFinalRestoreType == CFG_RESTORE_FROM_DATTEXT ||
        pstLocal->uiFinalRestoreType == CFG_RESTORE_FROM_TEXT)
        pstVrCb->stRecover.uiFromText = 1;
    return AnswerRecords(pstReq, CFG_CLASS_RECOVER_INFO, &pstVrCb->stRecover, 1, pstLocal, ppstRsp);
}

uint32_t CFG_QueryBuildrunMsgProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiRet = CFG_QueryBuildrunCfgProc(pstReq, pstLocal, ppstRsp);
    if (uiRet == CFG_OK || *ppstRsp)
        return uiRet;
    const CFG_BUILDRUN_OPTION stNone{};
    return CFG_CreateBuildrunQueryRsp(pstReq, &stNone, nullptr, uiRet, pstLocal, ppstRsp);
}

// --- Tables of the component's databases --------------------------------------------------------------

namespace
{

uint32_t StartTableQuery(const DMS_MSG *pstReq, const CMF_ATOM *pstCond, CFG_DBG_QUERY_DB_INFO *&pstQuery,
                         CFG_LOCAL_DATA *pstLocal)
{
    if (pstQuery)
        CFG_DBG_DestoryQueryDbHandle(pstQuery, pstLocal);
    pstQuery = nullptr;
    if (uint32_t uiRet =
            CFG_DBG_InsertQueryDbHandle(CMF_GetSessionID(pstReq), MsgTransNo(pstReq), pstCond, &pstQuery, pstLocal))
        return Fail(uiRet, "InsertQueryDb");
    if (uint32_t uiRet = CFG_DBG_GetQueryDbCondition(pstQuery, pstLocal)) {
        CFG_DBG_DestoryQueryDbHandle(pstQuery, pstLocal);
        return Fail(uiRet, "QueryDbCondition");
    }
    return CFG_OK;
}

// The next request must come in time, or the handle goes.
void WaitForNext(CFG_DBG_QUERY_DB_INFO &stQuery, CFG_LOCAL_DATA *pstLocal)
{
    stQuery.stTimer.stPara.uiEvt = CFG_TIMER_DB_DEBUG;
    stQuery.stTimer.stPara.ullOwner = stQuery.usSessionId;
    Report(CFG_RelTimerStart(&stQuery.stTimer.hTimer, pstLocal->CompHandle, CFG_DBG_QUERY_IDLE_MS,
                             &stQuery.stTimer.stPara, 0, 0, CFG_TIMER_LOOP, pstLocal),
           "RelTimerStart");
}

} // namespace

uint32_t CFG_QueryCfgTableInfoProc(DMS_MSG *pstReq, const CMF_ATOM *pstCond, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp)
{
    CFG_DBG_QUERY_DB_INFO *pstQuery = CFG_DBG_GetQueryDbHandle(CMF_GetSessionID(pstReq), pstLocal);
    if (CMF_GetOptionSize(pstReq) == 0) {
        if (uint32_t uiRet = StartTableQuery(pstReq, pstCond, pstQuery, pstLocal))
            return uiRet;
    } else if (!pstQuery) {
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDbHandle");
    } else {
        CFG_RelTimerStop(&pstQuery->stTimer.hTimer, &pstQuery->stTimer.stPara, pstLocal);
    }
    pstQuery->pstConds = pstCond;
    uint32_t uiDone = 0;
    const uint32_t uiRet = CFG_DBG_DbgQueryDbProc(pstQuery, &uiDone, pstLocal, *ppstRsp);
    pstQuery->pstConds = nullptr; // they go with the request
    if (uiRet == CFG_OK && !uiDone) {
        WaitForNext(*pstQuery, pstLocal);
        return CFG_OK;
    }
    CFG_DBG_DestoryQueryDbHandle(pstQuery, pstLocal);
    return uiRet ? Fail(uiRet, "DbgQueryDb") : CFG_OK;
}

uint32_t CFG_QueryCfgTableInfoCancel(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_QueryCfgTableInfoCancel: session 0x%x, trans 0x%x.", usSessionId, uiTransNo);
    if (CFG_DBG_QUERY_DB_INFO *pstQuery = CFG_DBG_GetQueryDbHandle(usSessionId, pstLocal))
        CFG_DBG_DestoryQueryDbHandle(pstQuery, pstLocal);
    return CFG_OK;
}

uint32_t CFG_QueryCfgTableInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint16_t TABLE_FIELD = 0;
    if (uint32_t uiRet = AnswerNothing(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_DBG_QUERY_DB, pstLocal, ppstRsp))
        return Fail(uiRet, "AddQueryRec");
    CMF_ATOM *pstCond = nullptr;
    uint8_t ucNum = 0;
    uint16_t usType = TABLE_FIELD;
    uint32_t uiRet = QueryAtom(pstReq, pstCond);
    if (uiRet == CFG_OK)
        uiRet = CMF_GetCondNum(pstCond, &ucNum);
    if (uiRet == CFG_OK && ucNum > 0)
        uiRet = CMF_GetCondType(pstCond, 0, &usType);
    if (uiRet)
        Fail(uiRet, "CondNum");
    else if (ucNum == 0)
        uiRet = CFG_QueryCfgTableInfoCancel(CMF_GetSessionID(pstReq), MsgTransNo(pstReq), pstLocal);
    else if (usType != TABLE_FIELD)
        uiRet = Fail(CFG_ERR_BASE, "usCondType");
    else
        uiRet = CFG_QueryCfgTableInfoProc(pstReq, pstCond, pstLocal, ppstRsp);
    if (uiRet)
        CMF_SetRetCode(*ppstRsp, 0, uiRet);
    return CFG_OK;
}

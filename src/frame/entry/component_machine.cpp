// From construction to "data ready", by switch-over, upgrade or restore.
#include "frame/entry/component_machine.h"

#include "debug/log_id.h"
#include "debug/name_table.h"
#include "debug/registration.h"
#include "debug/trace/save_trace.h"
#include "file/save/save_detection.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/queue_schedule.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/data_ready.h"
#include "ha/partner_connection.h"
#include "ha/role/start_work.h"
#include "ha/role/take_over.h"
#include "ha/upgrade/upgrade_start.h"
#include "platform/log/mass_log.h"
#include "restore/ready_road.h"
#include "restore/replay/device_restore.h"
#include "restore/replay/second_restore.h"

namespace
{

// Of uiFlowIdRestored.
enum : uint32_t { RECORDS_LS_RESTORED = 1, RECORDS_DONE = 2 };

// Takes the stamp at the moment of the call, so the order of calls is the order of the recorded
// times.
void AddStartupTime(const char *szText)
{
    uint64_t ullStamp = 0;
    QEB_StartupTimeStampGet(&ullStamp);
    QEB_StartupTimeAdd(0, szText, ullStamp);
}

// What is recorded depends on the state left behind. After the automatic commands that follow the
// first build-run only BUILT is added, because data ready was already reached before that
// build-run. After a switch-over only the stamp at the end is written. Any other way records
// READY, and BUILT with it when coming from DBMS_DATA_READY_WAIT under a policy that puts commits
// before the build-run.
void RecordStartup(uint32_t uiOldState, const CFG_LOCAL_DATA *pstLocal)
{
    constexpr char READY[] = "CFG is Data Ready", BUILT[] = "CFG build config ok";
    if (uiOldState == CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT) {
        AddStartupTime(BUILT);
        return;
    }
    if (uiOldState != CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT) {
        AddStartupTime(READY);
        if (uiOldState == CFG_COMP_STATE_DBMS_DATA_READY_WAIT && CommitsGoBeforeBuildrun(pstLocal->stPolicy))
            AddStartupTime(BUILT);
    }
    uint64_t ullStamp = 0;
    QEB_StartupStampGetTime(&ullStamp);
    QEB_StartupStampAdd(0, 0, READY, ullStamp);
}

// Gives the number of waiting requests before the queue is worked off, and nothing while
// performance tracing is off.
void TraceRequests(uint32_t uiNum)
{
    if (!g_stSmpPerfTrace.uiOn)
        return;
    CMF_OutFmtStr(6, "CFG", "%s[PERF_M][keyp]CFG, set data ready , getappdb req, num=%u",
                  PerfLineStart("CFG_DataReadyProc").c_str(), uiNum);
}

// Called after the action, so CompState already holds the result: if the step did not switch, the
// old and new states are normally the same. The step goes out as a debug record, to the diagnostic
// log and to the file log.
void TraceStep(uint32_t uiOldState, uint32_t uiEvent, uint32_t uiRet, const CFG_LOCAL_DATA *pstLocal)
{
    CFG_COMP_FSM_TRACE stTrace = {
        .CurState = uiOldState, .Event = uiEvent, .ActionRslt = uiRet, .NewState = pstLocal->CompState};
    CMF_InsertDebugInfo(CFG_DBG_TYPE_COMP_FSM, &stTrace, 0, 0);
    char szText[256];
    // Longer text is cut at 255 characters; it never runs over the buffer.
    snprintf(szText, sizeof(szText), "CurState: %s  Event: %s  ActionRslt: 0x%x  NewState: %s  ",
             CFG_GetFsmStatusName(uiOldState), CFG_GetFsmEvtName(uiEvent), uiRet,
             CFG_GetFsmStatusName(pstLocal->CompState));
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_FACT, "%s%u%s", "CMF-FSM", 0, szText);
    CMF_FileLog(pstLocal->uiFileLogId, "%s", szText);
}

} // namespace

// Each row reads: in this state, on this event, run this action and then, if the action asks for
// it, enter the last state. Three roads leave INIT: a normal start, the take-over as primary, and
// an upgrade, which waits in ISSU_CONFIG_READY and returns to INIT when told to become primary. A
// plain database start runs SUBSCRIBE_WAIT, CONNECT_WAIT, AUTOEXEC_WAIT, ADM_DATA_READY_WAIT,
// DBMS_DATA_READY_WAIT, DATA_READY. The search takes the first match, so a second row for the same
// state and event would never run.
const CFG_COMP_FSM_ROW g_astMasterCfgCompFsm[41] = {
    {CFG_COMP_STATE_NONE, CFG_COMP_EVENT_COMP_CONSTRUCT_OVER, CFG_Comp_ConstuctOverOnInvalid, CFG_COMP_STATE_INIT},
    {CFG_COMP_STATE_INIT, CFG_COMP_EVENT_STARTWORK_NOTIFY, CFG_Comp_StartWorkNotifyOnInit,
     CFG_COMP_STATE_SUBSCRIBE_WAIT},
    {CFG_COMP_STATE_SUBSCRIBE_WAIT, CFG_COMP_EVENT_SUBSCRIBE_NOTIFY, CFG_Comp_SubscribeNotifyOnSubscribeWait,
     CFG_COMP_STATE_CONNECT_WAIT},
    {CFG_COMP_STATE_CONNECT_WAIT, CFG_COMP_EVENT_BUILDRUN_RESTORE_CONNECT_OVER,
     CFG_Comp_BuildrunRestoreConnectOverOnConnectWait, CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT},
    {CFG_COMP_STATE_CONNECT_WAIT, CFG_COMP_EVENT_DB_RESTORE_CONNECT_OVER, CFG_Comp_DBRestoreConnectOverOnConnectWait,
     CFG_COMP_STATE_AUTOEXEC_WAIT},
    {CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL,
     CFG_Comp_AutoExecOverOnBuildrunAutoExecWait, CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT},
    {CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXECBEFORE_OVER_SMALLSYS_NO_DEVICESYS,
     CFG_Comp_AutoExecOverOnBuildrunAutoExecSmallNoDevicesys, CFG_COMP_STATE_ADM_DATA_READY_WAIT_SMALLSYS},
    {CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXECBEFORE_OVER_SMALLSYS_DEVICESYS,
     CFG_Comp_AutoExecOverOnBuildrunAutoExecSmallWithDevicesys, CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT},
    {CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT, CFG_COMP_EVENT_BUILDRUN_RESTORE_OVER,
     CFG_Comp_BuildrunRestoreOverOnBuildrunRestoreWait, CFG_COMP_STATE_AUTOEXEC_WAIT},
    {CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT, CFG_COMP_EVENT_SMALLSYS_BUILDRUN_RESTORE_OVER,
     CFG_Comp_SmallSysBuildrunRestoreOverDeicesys, CFG_COMP_STATE_ADM_DATA_READY_WAIT_SMALLSYS},
    {CFG_COMP_STATE_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL, CFG_Comp_AutoExecOverOnAutoExecWait,
     CFG_COMP_STATE_ADM_DATA_READY_WAIT},
    {CFG_COMP_STATE_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXEC_OVER_SMALLSYS_NORMAL, CFG_Comp_AutoExecOverOnAutoExecWait,
     CFG_COMP_STATE_ADM_DATA_READY_WAIT_SMALLSYS},
    {CFG_COMP_STATE_ADM_DATA_READY_WAIT, CFG_COMP_EVENT_ADM_DATA_READY_OVER,
     CFG_Comp_AdmDataReadyOverOnAdmDataReadyWait, CFG_COMP_STATE_DBMS_DATA_READY_WAIT},
    {CFG_COMP_STATE_ADM_DATA_READY_WAIT_SMALLSYS, CFG_COMP_EVENT_ADM_DATA_READY_OVER,
     CFG_Comp_AdmDataReadyOverSmallSysOnAdmDataReadyWait, CFG_COMP_STATE_SMALLSYS_RUNNING},
    {CFG_COMP_STATE_DBMS_DATA_READY_WAIT, CFG_COMP_EVENT_DBMS_DATA_READY_OVER,
     CFG_Comp_DbmsDataReadyOverOnDbmsDataReadyWait, CFG_COMP_STATE_DATA_READY},
    {CFG_COMP_STATE_SMALLSYS_RUNNING, CFG_COMP_EVENT_DEVICE_RESTORE_BEGIN, CFG_Comp_BeginDeviceRestoreOnSmallSysRunning,
     CFG_COMP_STATE_DEVICE_RESTORE},
    {CFG_COMP_STATE_DEVICE_RESTORE, CFG_COMP_EVENT_DEVICE_RESTORE_OVER_NORMAL,
     CFG_Comp_DeviceRestoreNormalOnDeviceRestore, CFG_COMP_STATE_ADM_DATA_READY_WAIT},
    {CFG_COMP_STATE_DEVICE_RESTORE, CFG_COMP_EVENT_DEVICE_RESTORE_OVER_BUILDRUN,
     CFG_Comp_DeviceRestoreBuildrunOnDeviceRestore, CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT},
    {CFG_COMP_STATE_DATA_READY, CFG_COMP_EVENT_FIRST_BUILDRUN_BEGIN, CFG_Comp_StartFirstBuildrunOnDataReady,
     CFG_COMP_STATE_FIRST_BUILDRUN_WAIT},
    {CFG_COMP_STATE_DATA_READY, CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_BEGIN, CFG_Comp_2ndBuildrunStartOnDataReady,
     CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT},
    {CFG_COMP_STATE_FIRST_BUILDRUN_WAIT, CFG_COMP_EVENT_DBMS_DATA_READY_OVER,
     CFG_Comp_FinishFirstBuildrunOnFirstBuildrunWait, CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT},
    {CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL,
     CFG_Comp_AutoExecOverOnSystemInitReadyAutoExecWait, CFG_COMP_STATE_DATA_READY},
    {CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT, CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_OVER,
     CFG_Comp_2ndBuildrunOverOn2ndBuildrunRestoreWait, CFG_COMP_STATE_2ND_AUTOEXEC_WAIT},
    {CFG_COMP_STATE_2ND_AUTOEXEC_WAIT, CFG_COMP_EVENT_2ND_AUTOEXEC_OVER, CFG_Comp_2ndAutoExecOverOn2ndAutoExecWait,
     CFG_COMP_STATE_DATA_READY},
    {CFG_COMP_STATE_FIRST_BUILDRUN_WAIT, CFG_COMP_EVENT_COMMIT_ON_FIRST_BUILDRUN, CFG_Comp_CommitOnFirstBuildrunWait,
     CFG_COMP_STATE_DATA_READY},
    {CFG_COMP_STATE_INIT, CFG_COMP_EVENT_COMP_PROMPT_PRIMARY_NOTIFY, CFG_Comp_PromptPrimaryNotifyOnInit,
     CFG_COMP_STATE_SWITCH_SUBSCRIBE_WAIT},
    {CFG_COMP_STATE_SWITCH_SUBSCRIBE_WAIT, CFG_COMP_EVENT_SUBSCRIBE_NOTIFY,
     CFG_Comp_SubscribeNotifyOnSwitchSubscribeWait, CFG_COMP_STATE_SWITCH_CONNECT_WAIT},
    {CFG_COMP_STATE_SWITCH_CONNECT_WAIT, CFG_COMP_EVENT_SWITCH_CONNECT_OVER, CFG_Comp_AutoExecBeforeOnSwitchConnectWait,
     CFG_COMP_STATE_AUTOEXEC_BEFORE},
    {CFG_COMP_STATE_AUTOEXEC_BEFORE, CFG_COMP_EVENT_AUTOEXEC_BEFORE_OVER, CFG_Comp_SwitchConnectOnSwitchConnectWait,
     CFG_COMP_STATE_SWITCH_ADM_DATA_READY_WAIT},
    {CFG_COMP_STATE_SWITCH_ADM_DATA_READY_WAIT, CFG_COMP_EVENT_ADM_DATA_READY_OVER,
     CFG_Comp_AdmDataReadyOverOnSwitchAdmDataReadyWait, CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT},
    {CFG_COMP_STATE_SWITCH_ADM_DATA_READY_WAIT, CFG_COMP_EVENT_ISSU_BUILDRUN_WAIT, CFG_Comp_OnSwitchBuildRunWait,
     CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU},
    {CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU, CFG_COMP_EVENT_ISSU_FINISH, CFG_Comp_AdmDataReadyOverOnSwitchAdmDataReadyWait,
     CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT},
    {CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU, CFG_COMP_EVENT_ISSU_BUILDRUN_DELAY_TIMEOUT,
     CFG_Comp_AdmDataReadyOverOnSwitchAdmDataReadyWait, CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT},
    {CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT, CFG_COMP_EVENT_DBMS_DATA_READY_OVER,
     CFG_Comp_DbmsDataReadyOverOnSwitchDbmsDataReadyWait, CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT},
    {CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL,
     CFG_Comp_AutoExecOverOnSwitchAutoExecWait, CFG_COMP_STATE_DATA_READY},
    {CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXEC_OVER_SMALLSYS_NORMAL,
     CFG_Comp_AutoExecOverOnSwitchAutoExecWait, CFG_COMP_STATE_DATA_READY},
    {CFG_COMP_STATE_INIT, CFG_COMP_EVENT_ISSU_START_INIT, CFG_Comp_ExecISSUOnInit, CFG_COMP_STATE_ISSU_SUBSCRIBE_WAIT},
    {CFG_COMP_STATE_ISSU_SUBSCRIBE_WAIT, CFG_COMP_EVENT_SUBSCRIBE_NOTIFY, CFG_Comp_EcmNotifyOnIssuSubscribeECM,
     CFG_COMP_STATE_ISSU_CONNECT_WAIT},
    {CFG_COMP_STATE_ISSU_CONNECT_WAIT, CFG_COMP_EVENT_ECM_CONNECT_NOTIFY, CFG_Comp_EcmConnectOnIssuWaitECM,
     CFG_COMP_STATE_ISSU_AUTOEXEC_WAIT},
    {CFG_COMP_STATE_ISSU_AUTOEXEC_WAIT, CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL, CFG_Comp_AutoExecOverOnISSUWaitAutoExec,
     CFG_COMP_STATE_ISSU_CONFIG_READY},
    {CFG_COMP_STATE_ISSU_CONFIG_READY, CFG_COMP_EVENT_COMP_PROMPT_PRIMARY_NOTIFY,
     CFG_Comp_PromptPrimaryNotifyOnISSUReady, CFG_COMP_STATE_INIT},
};

// The size is written out: an entry too many does not compile, but one too few leaves a zeroed
// entry at the end, so change the number together with the list.
const CFG_NAME_VALUE g_astCfgFsmStatusName[29] = {
    {"CFG_COMP_STATE_INIT", CFG_COMP_STATE_INIT},
    {"CFG_COMP_STATE_SUBSCRIBE_WAIT", CFG_COMP_STATE_SUBSCRIBE_WAIT},
    {"CFG_COMP_STATE_CONNECT_WAIT", CFG_COMP_STATE_CONNECT_WAIT},
    {"CFG_COMP_STATE_SWITCH_SUBSCRIBE_WAIT", CFG_COMP_STATE_SWITCH_SUBSCRIBE_WAIT},
    {"CFG_COMP_STATE_SWITCH_CONNECT_WAIT", CFG_COMP_STATE_SWITCH_CONNECT_WAIT},
    {"CFG_COMP_STATE_LRN_SYNC_LR0_WAIT", CFG_COMP_STATE_LRN_SYNC_LR0_WAIT},
    {"CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT", CFG_COMP_STATE_BUILDRUN_AUTOEXEC_WAIT},
    {"CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT", CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT},
    {"CFG_COMP_STATE_AUTOEXEC_WAIT", CFG_COMP_STATE_AUTOEXEC_WAIT},
    {"CFG_COMP_STATE_ADM_DATA_READY_WAIT_SMALLSYS", CFG_COMP_STATE_ADM_DATA_READY_WAIT_SMALLSYS},
    {"CFG_COMP_STATE_SMALLSYS_RUNNING", CFG_COMP_STATE_SMALLSYS_RUNNING},
    {"CFG_COMP_STATE_DEVICE_RESTORE", CFG_COMP_STATE_DEVICE_RESTORE},
    {"CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT_SMALLSYS", CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT_SMALLSYS},
    {"CFG_COMP_STATE_ADM_DATA_READY_WAIT", CFG_COMP_STATE_ADM_DATA_READY_WAIT},
    {"CFG_COMP_STATE_DBMS_DATA_READY_WAIT", CFG_COMP_STATE_DBMS_DATA_READY_WAIT},
    {"CFG_COMP_STATE_FIRST_BUILDRUN_WAIT", CFG_COMP_STATE_FIRST_BUILDRUN_WAIT},
    {"CFG_COMP_STATE_SWITCH_ADM_DATA_READY_WAIT", CFG_COMP_STATE_SWITCH_ADM_DATA_READY_WAIT},
    {"CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT", CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT},
    {"CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT", CFG_COMP_STATE_SWITCH_AUTOEXEC_WAIT},
    {"CFG_COMP_STATE_DATA_READY", CFG_COMP_STATE_DATA_READY},
    {"CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT", CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT},
    {"CFG_COMP_STATE_ISSU_SUBSCRIBE_WAIT", CFG_COMP_STATE_ISSU_SUBSCRIBE_WAIT},
    {"CFG_COMP_STATE_ISSU_CONNECT_WAIT", CFG_COMP_STATE_ISSU_CONNECT_WAIT},
    {"CFG_COMP_STATE_ISSU_AUTOEXEC_WAIT", CFG_COMP_STATE_ISSU_AUTOEXEC_WAIT},
    {"CFG_COMP_STATE_ISSU_CONFIG_READY", CFG_COMP_STATE_ISSU_CONFIG_READY},
    {"CFG_COMP_STATE_AUTOEXEC_BEFORE", CFG_COMP_STATE_AUTOEXEC_BEFORE},
    {"CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU", CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU},
    {"CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT", CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT},
    {"CFG_COMP_STATE_2ND_AUTOEXEC_WAIT", CFG_COMP_STATE_2ND_AUTOEXEC_WAIT},
};
// Holds the three single subscribe events as well as the common one. The machine looks up its row
// by the common event, yet traces the one that really came, so the log shows which partner it was.
// The size must follow the list here, too.
const CFG_NAME_VALUE g_astCfgFsmEvtName[39] = {
    {"CFG_COMP_EVENT_COMP_CONSTRUCT_OVER", CFG_COMP_EVENT_COMP_CONSTRUCT_OVER},
    {"CFG_COMP_EVENT_STARTWORK_NOTIFY", CFG_COMP_EVENT_STARTWORK_NOTIFY},
    {"CFG_COMP_EVENT_ECM_SUBSCRIBE_NOTIFY", CFG_COMP_EVENT_ECM_SUBSCRIBE_NOTIFY},
    {"CFG_COMP_EVENT_ADM_SUBSCRIBE_NOTIFY", CFG_COMP_EVENT_ADM_SUBSCRIBE_NOTIFY},
    {"CFG_COMP_EVENT_DBMS_SUBSCRIBE_NOTIFY", CFG_COMP_EVENT_DBMS_SUBSCRIBE_NOTIFY},
    {"CFG_COMP_EVENT_ECM_CONNECT_NOTIFY", CFG_COMP_EVENT_ECM_CONNECT_NOTIFY},
    {"CFG_COMP_EVENT_ADM_CONNECT_NOTIFY", CFG_COMP_EVENT_ADM_CONNECT_NOTIFY},
    {"CFG_COMP_EVENT_DBMS_CONNECT_NOTIFY", CFG_COMP_EVENT_DBMS_CONNECT_NOTIFY},
    {"CFG_COMP_EVENT_CLI_CONNECT_NOTIFY", CFG_COMP_EVENT_CLI_CONNECT_NOTIFY},
    {"CFG_COMP_EVENT_LRN_SYNC_CONNECT_OVER", CFG_COMP_EVENT_LRN_SYNC_CONNECT_OVER},
    {"CFG_COMP_EVENT_DB_RESTORE_CONNECT_OVER", CFG_COMP_EVENT_DB_RESTORE_CONNECT_OVER},
    {"CFG_COMP_EVENT_BUILDRUN_RESTORE_CONNECT_OVER", CFG_COMP_EVENT_BUILDRUN_RESTORE_CONNECT_OVER},
    {"CFG_COMP_EVENT_SWITCH_CONNECT_OVER", CFG_COMP_EVENT_SWITCH_CONNECT_OVER},
    {"CFG_COMP_EVENT_DB_RESTORE_LRN_SYNC_OVER", CFG_COMP_EVENT_DB_RESTORE_LRN_SYNC_OVER},
    {"CFG_COMP_EVENT_BUILDRUN_RESTORE_LRN_SYNC_OVER", CFG_COMP_EVENT_BUILDRUN_RESTORE_LRN_SYNC_OVER},
    {"CFG_COMP_EVENT_BUILDRUN_RESTORE_OVER", CFG_COMP_EVENT_BUILDRUN_RESTORE_OVER},
    {"CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL", CFG_COMP_EVENT_AUTOEXEC_OVER_NORMAL},
    {"CFG_COMP_EVENT_ADM_DATA_READY_OVER", CFG_COMP_EVENT_ADM_DATA_READY_OVER},
    {"CFG_COMP_EVENT_DBMS_DATA_READY_OVER", CFG_COMP_EVENT_DBMS_DATA_READY_OVER},
    {"CFG_COMP_EVENT_COMP_PROMPT_PRIMARY_NOTIFY", CFG_COMP_EVENT_COMP_PROMPT_PRIMARY_NOTIFY},
    {"CFG_COMP_EVENT_SUBSCRIBE_NOTIFY", CFG_COMP_EVENT_SUBSCRIBE_NOTIFY},
    {"CFG_COMP_EVENT_DEVICE_RESTORE_BEGIN", CFG_COMP_EVENT_DEVICE_RESTORE_BEGIN},
    {"CFG_COMP_EVENT_DEVICE_RESTORE_OVER_NORMAL", CFG_COMP_EVENT_DEVICE_RESTORE_OVER_NORMAL},
    {"CFG_COMP_EVENT_DEVICE_RESTORE_OVER_BUILDRUN", CFG_COMP_EVENT_DEVICE_RESTORE_OVER_BUILDRUN},
    {"CFG_COMP_EVENT_SMALLSYS_BUILDRUN_RESTORE_OVER", CFG_COMP_EVENT_SMALLSYS_BUILDRUN_RESTORE_OVER},
    {"CFG_COMP_EVENT_AUTOEXEC_OVER_SMALLSYS_NORMAL", CFG_COMP_EVENT_AUTOEXEC_OVER_SMALLSYS_NORMAL},
    {"CFG_COMP_EVENT_AUTOEXECBEFORE_OVER_SMALLSYS_NO_DEVICESYS",
     CFG_COMP_EVENT_AUTOEXECBEFORE_OVER_SMALLSYS_NO_DEVICESYS},
    {"CFG_COMP_EVENT_AUTOEXECBEFORE_OVER_SMALLSYS_DEVICESYS", CFG_COMP_EVENT_AUTOEXECBEFORE_OVER_SMALLSYS_DEVICESYS},
    {"CFG_COMP_EVENT_FIRST_BUILDRUN_BEGIN", CFG_COMP_EVENT_FIRST_BUILDRUN_BEGIN},
    {"CFG_COMP_EVENT_COMMIT_ON_FIRST_BUILDRUN", CFG_COMP_EVENT_COMMIT_ON_FIRST_BUILDRUN},
    {"CFG_COMP_EVENT_ISSU_START_INIT", CFG_COMP_EVENT_ISSU_START_INIT},
    {"CFG_COMP_EVENT_ISSU_CONNECT_OVER", CFG_COMP_EVENT_ISSU_CONNECT_OVER},
    {"CFG_COMP_EVENT_AUTOEXEC_BEFORE_OVER", CFG_COMP_EVENT_AUTOEXEC_BEFORE_OVER},
    {"CFG_COMP_EVENT_ISSU_FINISH", CFG_COMP_EVENT_ISSU_FINISH},
    {"CFG_COMP_EVENT_ISSU_BUILDRUN_WAIT", CFG_COMP_EVENT_ISSU_BUILDRUN_WAIT},
    {"CFG_COMP_EVENT_ISSU_BUILDRUN_DELAY_TIMEOUT", CFG_COMP_EVENT_ISSU_BUILDRUN_DELAY_TIMEOUT},
    {"CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_BEGIN", CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_BEGIN},
    {"CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_OVER", CFG_COMP_EVENT_2ND_BUILDRUN_RESTORE_OVER},
    {"CFG_COMP_EVENT_2ND_AUTOEXEC_OVER", CFG_COMP_EVENT_2ND_AUTOEXEC_OVER},
};

// Has to run before the first event: the search goes only through the table and count stored here,
// and without a table no event finds a row.
uint32_t CFG_SetCurrentCompFsm(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SetCompFsm");
    pstLocal->pstCompFsm = g_astMasterCfgCompFsm;
    // Taken from the array itself, so the count follows the declared size when rows are added.
    pstLocal->uiCompFsmNum = std::size(g_astMasterCfgCompFsm);
    return CFG_OK;
}

// Searches from the top for the exact pair of state and event, and gives null for a pair that the
// table does not list. The caller has to make sure that pstLocal is not null.
const CFG_COMP_FSM_ROW *CFG_GetCompStateFsm(uint32_t uiState, uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t n = 0; pstLocal->pstCompFsm && n < pstLocal->uiCompFsmNum; ++n) {
        const CFG_COMP_FSM_ROW &stRow = pstLocal->pstCompFsm[n];
        if (stRow.uiState == uiState && stRow.uiEvent == uiEvent)
            return &stRow;
    }
    return nullptr;
}

// Runs one step: find the row, run its action, switch if the action wants it, trace, and do the
// data-ready work when that state has just been entered. The row is chosen by the uiState passed
// in, not by CompState, so callers must pass the state they mean.
uint32_t CFG_RunCompFsm(uint32_t uiState, uint32_t uiEvent, void *pvArg, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RunCompFsm");
    CFG_DEBUG("[CFG_FSM]Receive comp event-%u on state-%u.", uiEvent, uiState);
    // The three subscribe events share one row per state. The range test relies on ECM, ADM and
    // DBMS having consecutive values; an event placed between them would be treated as a
    // subscription, too.
    bool bSubscribe = uiEvent >= CFG_COMP_EVENT_ECM_SUBSCRIBE_NOTIFY && uiEvent <= CFG_COMP_EVENT_DBMS_SUBSCRIBE_NOTIFY;
    const CFG_COMP_FSM_ROW *pstRow =
        CFG_GetCompStateFsm(uiState, bSubscribe ? CFG_COMP_EVENT_SUBSCRIBE_NOTIFY : uiEvent, pstLocal);
    uint32_t uiRet = CFG_OK;
    // An event that does not fit the state changes nothing; the caller gets an error code, and the
    // attempt is still traced below.
    if (!pstRow) {
        uiRet = CFG_ERR_NOT_RUN_COMP_FSM_ACTION;
        CFG_DEBUG("[CFG_FSM]Not run comp fsm action.");
    } else if (pstRow->pfn) {
        // Starts at 0, so an action stays in its state unless it sets 1. This lets a state collect
        // several events, such as one subscription per partner, before moving on. The switch does
        // not depend on the return code: an action that sets 1 and returns an error still changes
        // the state.
        uint32_t uiSwitch = 0;
        uiRet = pstRow->pfn(pvArg, &uiSwitch, pstLocal);
        if (uiSwitch == 1) {
            // The ticks count the time in the current state, so they start again with each switch.
            pstLocal->uiStateTicks = 0;
            pstLocal->CompState = static_cast<uint16_t>(pstRow->uiNewState);
            // Hands on the new state together with the original event, not the common subscribe
            // event.
            DEP_SetCfgCompState(pstRow->uiNewState, uiEvent);
            CFG_DEBUG("[CFG_FSM]Switch state %u to %u.", uiState, pstRow->uiNewState);
        }
    }
    // Comes before the data-ready work, so the log shows the switch ahead of whatever that work
    // writes.
    TraceStep(uiState, uiEvent, uiRet, pstLocal);
    // True only on entering DATA_READY, whether from a start, a switch-over or a second restore;
    // an event handled within that state does not repeat the work. The result of the data-ready
    // work then replaces that of the action.
    if (uiState != CFG_COMP_STATE_DATA_READY && pstLocal->CompState == CFG_COMP_STATE_DATA_READY)
        return CFG_DataReadyProc(uiState, pstLocal);
    return uiRet;
}

// Does nothing but permit the step from NONE to INIT. A row without an action would not do, since
// CFG_RunCompFsm switches only when an action sets *puiSwitch.
uint32_t CFG_Comp_ConstuctOverOnInvalid(void *, uint32_t *puiSwitch, CFG_LOCAL_DATA *)
{
    if (!puiSwitch)
        return Fail(CFG_ERR_PARA_NULLPTR, "ConstuctOver");
    *puiSwitch = 1;
    return CFG_OK;
}

// Runs each time DATA_READY is entered, so also after the first build-run and after a second
// restore. Its parts must bear repetition; the user records guard themselves with a flag.
uint32_t CFG_DataReadyProc(uint32_t uiOldState, CFG_LOCAL_DATA *pstLocal)
{
    RecordStartup(uiOldState, pstLocal);
    // Requests of applications that came too early; those that must go on waiting queue up anew.
    uint16_t usQueueId = pstLocal->APPCfgDataQID;
    // The count is taken once, before the loop, because requests that must wait longer rejoin the
    // same queue. With 3 waiting and 1 of them queued anew there are 3 rounds and 1 is left; a
    // loop until empty might never end. A missing queue table or an index out of range counts as
    // no requests.
    uint32_t uiNum = pstLocal->pstWaitQueue && usQueueId < pstLocal->QueueNum
                         ? pstLocal->pstWaitQueue[usQueueId].stMsgList.uiCount
                         : 0;
    TraceRequests(uiNum);
    uint32_t uiRet = CFG_OK;
    // A failure is reported, and the requests behind it still get their turn.
    for (uint32_t n = 0; n < uiNum; ++n)
        if ((uiRet = CFG_ScheduleQueue(usQueueId, pstLocal)))
            Fail(uiRet, "ScheduleQueue");
    CMF_SAVE_DETECTION_NotifyToSave(pstLocal);
    CFG_SetAllVsUserConfigRecordDefault(pstLocal);
    return uiRet;
}

// Restores the flow records once for all virtual systems. The progress is kept in
// uiFlowIdRestored, so later calls return at once.
uint32_t CFG_SetAllVsUserConfigRecordDefault(CFG_LOCAL_DATA *pstLocal)
{
    // A reference, so that the assignment at the end reaches the local data and not a copy.
    uint32_t &uiRecords = pstLocal->stFile.uiFlowIdRestored;
    if (uiRecords == RECORDS_DONE)
        return CFG_OK;
    CFG_DEBUG("Set AllVs config time and terminal.\n");
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // The record of virtual system 0 has been restored already in this case; doing it again
        // would replace it.
        if (stVrCb.uiVrID == 0 && uiRecords == RECORDS_LS_RESTORED)
            continue;
        // A failure leaves before the flag is set, so the next entry into DATA_READY goes through
        // the list again from the start.
        if (uint32_t uiRet = DEP_RestoreFlowIDRecordWithoutDat(stVrCb.uiLrID, stVrCb.uiVrID))
            return Fail(uiRet, stVrCb.uiVrID ? "InitialUserConfigRecord" : "InitialUserVs0Record");
    }
    // Set only after the whole list has succeeded.
    uiRecords = RECORDS_DONE;
    return CFG_OK;
}

// A general table runner, separate from the component machine above: it changes no state itself,
// and the action returns everything through pvOut and its result. The table must end with a row
// whose state is CFG_FSM_END, because no length is passed and the search stops only there or at a
// match.
uint32_t CFG_FSM_Process(const CFG_FSM_ROW *pstTbl, void *pvContext, uint16_t usState, uint32_t uiEvent, void *pvArg,
                         void *pvOut)
{
    if (!pstTbl)
        return Fail(CFG_ERR_PARA_NULLPTR, "FSM_Process");
    const CFG_FSM_ROW *pstRow = pstTbl;
    // A row without an action is passed over even if state and event fit, so a later row or the
    // default gets its chance. The event is compared by its low 16 bits: 0x10005 matches a row for
    // 5.
    while (pstRow->usState != CFG_FSM_END &&
           (pstRow->usState != usState || pstRow->usEvent != static_cast<uint16_t>(uiEvent) || !pstRow->pfn))
        ++pstRow;
    // The first row doubles as the default: its action runs when nothing matches, whatever state
    // and event it names. Its place in a table therefore matters, and a new row must not be put
    // before it carelessly.
    if (pstRow->usState == CFG_FSM_END)
        pstRow = pstTbl;
    // Only the default row can lack an action here; then the event is ignored and counts as
    // success.
    return pstRow->pfn ? pstRow->pfn(pvContext, pvArg, pvOut) : CFG_OK;
}

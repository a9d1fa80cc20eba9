/*
 * Brings the configuration component up in three stages, each a table of steps that run in order
 * until one fails. CFG_CompConstruct picks the stage by its number, runs it, and on failure
 * reports the error and releases what exists so far. Stage 1 creates the local data block, which
 * the later stages receive as a parameter and which carries almost everything the steps pass on to
 * one another. The order of the rows is therefore a chain of dependencies: memory before the
 * blocks taken from it, policy before its readers, databases before what looks them up, the HA
 * role before the steps that depend on it. Steps wrapped in Do cannot stop a stage, while those
 * wrapped in Must can.
 */
#include "frame/entry/construct.h"

#include <cstdlib>
#include <iterator>

#include "backup/type/checkpoint_info_type.h"
#include "checkpoint/difference/difference_query.h"
#include "checkpoint/file_name.h"
#include "checkpoint/user_label.h"
#include "commit/edit/edit_flow.h"
#include "debug/alarm/health_record.h"
#include "debug/display/queue_display.h"
#include "debug/log_id.h"
#include "debug/log_switch.h"
#include "debug/query/database_query.h"
#include "debug/query/generic_source.h"
#include "debug/query/information_query.h"
#include "debug/registration.h"
#include "debug/system_box.h"
#include "debug/trace/inner_config_brief.h"
#include "debug/trace/mass_log.h"
#include "file/configuration_file.h"
#include "file/file_list.h"
#include "file/leftover.h"
#include "file/local_backup/backup_check.h"
#include "file/operation/operation_file.h"
#include "file/save/save_worker.h"
#include "file/startup/boot_startup.h"
#include "file/startup/own_start.h"
#include "file/startup/startup_info.h"
#include "frame/entry/destruct.h"
#include "frame/entry/dispatch.h"
#include "frame/entry/housekeeping.h"
#include "frame/entry/long_tick.h"
#include "frame/failure.h"
#include "frame/peer/access_limit.h"
#include "frame/peer/connection.h"
#include "frame/peer/cpu_limit.h"
#include "frame/queue/inner_action_queue.h"
#include "frame/state/config_policy.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/state/product_hook.h"
#include "frame/time/named_timer.h"
#include "ha/partner.h"
#include "ha/smoothing/smoothing.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/verification.h"
#include "platform/helpers/startup_profile.h"
#include "platform/log/box.h"
#include "platform/log/mass_log.h"
#include "query/action.h"
#include "query/application/adm_choice.h"
#include "query/difference_sync.h"
#include "rdm/environment.h"
#include "restore/database/base_database.h"
#include "restore/database/base_information.h"
#include "restore/database/own_database.h"
#include "restore/dcn.h"
#include "restore/driver.h"
#include "restore/early_policy.h"
#include "restore/restored_id.h"
#include "restore/translation/translation.h"
#include "session/candidate.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock_recycle.h"
#include "session/new_session.h"
#include "session/session.h"
#include "session/system_session.h"

// Stages are numbered from 0, so key 0 is stage 1. The lookup receives no row count, which is why
// the closing row with the null handler has to stay last.
const CFG_KEY_ROW<CFG_CONSTRUCT_FN *> g_astCfgConstructTbl[4] = {
    {0, CFG_OnConstuctStage1}, {1, CFG_OnConstuctStage2}, {2, CFG_OnConstuctStage3}, {3, nullptr}};

// Both switches have constant initial values, so they are set before the load-time function below
// changes them.
uint32_t g_bIgnoreCollect = 1;
uint32_t g_bEnSmallsysBuildrun = 0;

namespace
{

constexpr uint32_t MEMORY_MODULE = 6;
constexpr uint32_t NO_LOCAL_DATA = 0x22801075;

// Highest session id that the window set up in OpenSessions can reach.
constexpr uint16_t LAST_SESSION = 0xFFFD;

// Starting value for two policy times, set before the stored policy is restored.
constexpr uint32_t POLICY_TIMEOUT_MS = 120000;
constexpr uint32_t APPDATA_REQUESTS = 30;
constexpr uint32_t CLASS_PRE_DISTRIBUTED = 0x0E970FF3;

// One step of a stage. A failure ends the construction under the step's name; a step that is
// boxed keeps its failure in the black box, too.
struct Start {
    uint32_t uiPid, uiCid;
    CFG_LOCAL_DATA *pstLocal;
};
// Rows that leave out bBox get false, so a failure goes to the black box just where a row asks for
// it.
struct Step {
    const char *szItem;
    uint32_t (*pfn)(const Start &stStart);
    bool bBox;
};

template <size_t N> uint32_t RunSteps(const Step (&astSteps)[N], const Start &stStart)
{
    for (const Step &stStep : astSteps) {
        uint32_t uiRet = stStep.pfn(stStart);
        // Called before the check because it returns at once on a zero result. The box entry is
        // thus written before the failure ends the stage.
        if (stStep.bBox)
            CFG_ProcAfterInitFail(uiRet);
        if (uiRet)
            return Fail(uiRet, stStep.szItem);
    }
    return CFG_OK;
}

// A step that has no result, or none that matters.
template <auto pfn> uint32_t Do(const Start &stStart)
{
    // The result is dropped even if the function has one. CFG_OnConstuctStage2TimerInit, for
    // example, may return an error, and the stage still goes on.
    pfn(stStart.pstLocal);
    return CFG_OK;
}
// For functions that take nothing but the local data. Steps that need the process or component id
// are written as lambdas or as functions of their own.
template <auto pfn> uint32_t Must(const Start &stStart)
{
    return pfn(stStart.pstLocal);
}

// Notes in the start-up record how long something took.
class StartupTime
{
public:
    // The time runs until the object goes out of scope, early returns included. Copying is
    // forbidden because a copy would add a second entry for the same span.
    explicit StartupTime(const char *szText) : szText(szText) { QEB_StartupTimeStampGet(&ullBegin); }
    ~StartupTime() { QEB_StartupTimeAdd(0, szText, ullBegin); }
    StartupTime(const StartupTime &) = delete;
    StartupTime &operator=(const StartupTime &) = delete;

private:
    // The pointer alone is kept, so the text must outlive the object; string literals do.
    const char *szText;
    uint64_t ullBegin = 0;
};

uint32_t FillLocalData(const Start &stStart)
{
    CFG_LOCAL_DATA *pstLocal = stStart.pstLocal;
    SetStartValues(pstLocal, stStart.uiPid, stStart.uiCid);
    CFG_SetEcmState(0, 0, pstLocal);
    // The handle is needed at the end of the stage, when CFG_InitLocalData opens the file log with
    // it.
    return KEL_HandleInitializeByCid(stStart.uiCid, &pstLocal->CompHandle);
}

void ConstructLocation(CFG_LOCAL_DATA *pstLocal)
{
    CMF_LOCATION_Construct(pstLocal);
    pstLocal->LocID = LOC_GetLocationID();
}

uint32_t TakeMemory(const Start &stStart)
{
    CFG_LOCAL_DATA &stLocal = *stStart.pstLocal;
    if (uint32_t uiRet = CFG_InitMemHandle(&stLocal))
        return uiRet;
    // Both pointers hold the same handle, so they must not be treated as two separate resources.
    // The table can be asked only once CFG_InitMemHandle has succeeded.
    stLocal.stHead.pvMem = stLocal.stHead.pvMem2 = CMF_MemHandleTableGet(&stLocal.stMemTable, MEMORY_MODULE);
    MIM_StartupPerfInit(&stLocal);
    // Timing node 0 opens here rather than at the start of the stage, because the recorder has
    // just been initialized. EndStage1 closes it.
    MIM_BeginStartupPerfNode(0);
    return CFG_OK;
}

// From now on users may have sessions, and queued messages can run.
uint32_t OpenSessions(const Start &stStart)
{
    CFG_LOCAL_DATA &stLocal = *stStart.pstLocal;
    CFG_DEBUG("Finish to create defult session... \r\n");
    // User sessions follow directly after the default ones. With MaxDefSsnNum = 10 the first id is
    // 11 and the window is 65533 - 10 = 65523 ids, so the last one is 11 + 65523 - 1 = 65533,
    // which is LAST_SESSION.
    stLocal.StartSsnID = static_cast<uint16_t>(stLocal.MaxDefSsnNum + 1);
    stLocal.SsnWindowSize = static_cast<uint16_t>(LAST_SESSION - stLocal.MaxDefSsnNum);
    // Set after the default sessions have been created, since a message handled earlier could ask
    // for one that is not there yet.
    stLocal.CompRecv = CFG_SysDefMsgProc;
    CFG_RegisterGendbgLib(&stLocal);
    CFG_FileQuery_InitMng(&stLocal);
    CFG_FileListQuery_InitMng(&stLocal);
    CFG_RequestAppdbMsgList_Init(&stLocal);
    return CFG_CreatePartnerVec(&stLocal);
}

uint32_t InitDeployment(const Start &stStart)
{
    uint32_t uiMasterDbId = CFG_DB_NONE;
    CFG_GetMasterDBID(&uiMasterDbId, stStart.pstLocal);
    // This needs the master database, so the step has to stay behind InitDB.
    uint32_t uiRet = CMF_InitDeployDamviewMap(uiMasterDbId, stStart.pstLocal);
    return uiRet == PLT_ERR_NOT_FOUND ? CFG_OK : uiRet; // a board without such a view
}

uint32_t InitDatabases(const Start &stStart)
{
    // The id is just handed between the two parts of CFG_InitDB and then dropped; later steps ask
    // CFG_GetMasterDBID for it.
    uint32_t uiMasterDbId = CFG_DB_NONE;
    return CFG_InitDB(&uiMasterDbId, stStart.uiPid, stStart.uiCid, stStart.pstLocal);
}

uint32_t MendProfile(const Start &stStart)
{
    BringBackOwnStart(stStart.pstLocal);
    // A true result means that the backup copy has replaced a damaged profile. That is worth a
    // diagnostic entry but does not end the construction.
    if (PLT_MendProfile())
        CMF_Diag(stStart.uiCid, CFG_ERR_FILE_INVALIDATA, "The startup profile was damaged; its backup copy is taken.");
    Report(CFG_EndMovesOfVs(stStart.pstLocal), "MovesOfVs"); // before any virtual system makes its folders
    return CFG_OK;
}

uint32_t EndStage1(const Start &stStart)
{
    CFG_LOCAL_DATA *pstLocal = stStart.pstLocal;
    pstLocal->uiDbmsCid = CFG_GetComponetIDByLoc(PLT_TYPE_DBMS, 0);
    // Success can be reported here because nothing after it fails the stage: this is the last step
    // and it returns CFG_OK.
    CMF_ReportEvent(stStart.uiCid, CFG_LIFE_STAGE_1, CFG_OK);
    // Provides uiFileLogId, with which LearnRole writes the role to the file log in stage 2.
    CFG_InitLocalData(pstLocal);
    CFG_DBG_RegDeadloopHook(pstLocal);
    MIM_EndStartupPerfNode(0);
    return CFG_OK;
}

// EnvInit comes first because it publishes the block for clean-up after a failure and sets the
// logical system id. InitCfgPolicy precedes InitEcmSelector, which reads the policy; MemHld4CFG
// precedes PerMdl4CFG, which allocates; DefSsn4Loc precedes OpenSessions. A new row belongs after
// everything it reads.
constexpr Step STAGE_1[] = {
    {"EnvInit", Must<CFG_EnvInit>},
    {"ReplaceRelDB", Do<CFG_ReplaceRelDBFile>},
    {"InitDatatype", [](const Start &stStart) { return CFG_InitDatatype(stStart.uiCid); }, true},
    {"initialize", FillLocalData},
    {"MendProfile", MendProfile},
    {"InitPerfInfo", [](const Start &stStart) { return MIM_LIB_InitPerfInfo(stStart.uiCid); }, true},
    {"InitCfgPolicy", Do<CFG_InitCfgPolicy>},
    {"DelRubbish", Do<CFG_DelRubbishFileAll>},
    {"Location", Do<ConstructLocation>},
    {"MemHld4CFG", TakeMemory},
    {"PerMdl4CFG", Must<CFG_InitPerModule>, true},
    {"SetWks4CFG", Must<CFG_SetWorkPath>, true},
    {"Inithook", [](const Start &s) { return CFG_Construct_HOOK(s.uiPid, s.uiCid, s.pstLocal); }, true},
    {"InitRegister", [](const Start &s) { return CFG_Init_RegisterInfo(s.uiCid, UINT32_MAX, s.pstLocal); }, true},
    {"RestorePolicy", Do<CFG_InitRestorePolicy>},
    {"InitDB", InitDatabases, true},
    {"BackHistoryBox", Do<CFG_BackHistorySystemBox>},
    {"LogSwitch", Do<CFG_Dup2FileByLogSwitch>},
    {"DefSsn4Loc", [](const Start &s) { return CFG_InitSysResvSession(s.pstLocal->uiLrID, s.pstLocal); }, true},
    {"OpenSessions", OpenSessions},
    {"InitEcmSelector", Must<CFG_InitEcmSelector>, true},
    {"ConfigFlow", Must<CFG_InitConfigFlowList>},
    {"CkpFailedPoint", Do<CFG_CkpBakFailedPoint_Init>},
    {"Issu", Do<CFG_InitIssu>},
    {"InitDeployDamviewMap", InitDeployment, true},
    {"CpuLimit", Must<CFG_CpuLimitInit>},
    {"AccessCpuLimit", Must<CFG_AccessOperCpuLimitInit>},
    {"rdmInit", Must<RDM_Init_Env>, true},
    {"Smooth", Do<InitSmoothLocalState>},
    {"MsVerify", Must<CFG_MsVerifyInit>},
    {"EndStage1", EndStage1},
};

uint32_t LearnRole(const Start &stStart)
{
    CFG_LOCAL_DATA *pstLocal = stStart.pstLocal;
    uint32_t uiRole = CFG_HA_ROLE_INVALID;
    if (uint32_t uiRet = HAF_GetSelfHaState(stStart.uiCid, &uiRole))
        return uiRet;
    // Stored even when invalid. StartTimeRanges reads it in stage 3, and the connection code uses
    // it to refuse links to itself.
    pstLocal->stBackupCb.HaRole = static_cast<uint8_t>(uiRole);
    // A role that is still undecided is no error: it just skips the work that depends on the role.
    // Past this test, whatever is not standby is treated as primary.
    if (uiRole != CFG_HA_ROLE_INVALID) {
        const bool bStandby = uiRole == CFG_HA_ROLE_STANDBY;
        if (uint32_t uiRet = DEP_SetBakBuildrunHaInfo(bStandby))
            return Fail(uiRet, "SetBakBldr");
        if (!bStandby)
            CFG_DBG_UpdateStartupInfoRec(pstLocal);
        CMF_FileLog(pstLocal->uiFileLogId, bStandby ? "I am backup." : "I am primary.");
    }
    CFG_DEBUG("CFG component 0x%08x ha role is %u\r\n", stStart.uiCid, uiRole);
    return CFG_OK;
}

uint32_t PrepareStandby(const Start &stStart)
{
    CFG_LOCAL_DATA *pstLocal = stStart.pstLocal;
    // The active board must keep its configuration ids and startup files, so it leaves before the
    // resets.
    if (IsActiveBoard(pstLocal))
        return CFG_OK;
    CFG_ResetAllConfigIDForSlave(pstLocal->uiLrID, 0, pstLocal);
    CFG_ClearTempMiniSystemStartupFileDir(pstLocal->uiLrID, 0, pstLocal);
    return CFG_OK;
}

// GetSelfHaState comes early so that later steps and stage 3 find the role. Ret4LongTm must
// precede Stage2TimerInit, which stops the long timer again if one of its own timers cannot start.
constexpr Step STAGE_2[] = {
    {"AppByteOrder", Must<CFG_CreateAppByteOrderTbl>},
    {"InitReliab", [](const Start &s) { return CFG_InitReliabilityQueueList(s.pstLocal, CFG_REL_QUEUE_NUM); }},
    {"GetSelfHaState", LearnRole},
    {"Ret4LongTm", Must<CFG_InitLongTimeProcTimer>},
    {"InnerCfgLog", Do<CFG_Init_InnerCfgLogBuf>},
    {"Stage2TimerInit", Do<CFG_OnConstuctStage2TimerInit>},
    {"DcnStartFail", Must<CFG_ExecDcnStartup>},
    {"Standby", PrepareStandby},
    {"DelRubbish", Do<CFG_DelRubbishFileAll2>},
};

uint32_t StartTimeRanges(const Start &stStart)
{
    // In other roles pstTrng keeps its earlier value, so its users cannot count on an object being
    // there.
    if (stStart.pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_MASTER)
        stStart.pstLocal->pstTrng = CFG_TrngInit(stStart.pstLocal);
    return CFG_OK;
}

uint32_t DeleteLeftovers(const Start &stStart)
{
    CFG_LOCAL_DATA *pstLocal = stStart.pstLocal;
    const uint32_t uiLrID = pstLocal->uiLrID;
    // The functions share one signature and are called in list order. Their results are not looked
    // at, so a file that stays behind does not stop the start.
    for (auto *pfnDelete : {CFG_QVCM_DelTempFile, CFG_PAF_DelTempFile, CFG_Restore_DelLoadConfigFile,
                            CFG_Restore_DelTempFile, CFG_Restore_DelDcnDatFile})
        pfnDelete(uiLrID, 0, pstLocal);
    CFG_ClearAllTmpFiles(pstLocal);
    // The directory has to exist before it can be cleared.
    CFG_MakeStartupFileDirReady(uiLrID, 0, pstLocal);
    CFG_ClearStartupFileDir(uiLrID, 0, pstLocal);
    CFG_FreeCmfInfo(pstLocal);
    return CFG_OK;
}

uint32_t StartWorkers(const Start &stStart)
{
    CFG_RegisterRecycleLockFunction();
    CFG_InitSynCfgDiffThread(stStart.uiCid, stStart.pstLocal);
    CFG_InitSaveThread(stStart.uiCid, stStart.pstLocal);
    return CFG_OK;
}

uint32_t StartStateMachine(const Start &stStart)
{
    CFG_SetCurrentCompFsm(stStart.pstLocal);
    // The event needs a current state to act on, so CFG_SetCurrentCompFsm goes first.
    CFG_RunCompFsm(0, CFG_COMP_EVENT_COMP_CONSTRUCT_OVER, nullptr, stStart.pstLocal);
    // Stage 3 is reported as done although the settings are still to be read; ReadSettings returns
    // CFG_OK on its single path, so the report holds.
    CMF_ReportEvent(stStart.uiCid, CFG_LIFE_STAGE_3, CFG_OK);
    return CFG_OK;
}

uint32_t ReadSettings(const Start &stStart)
{
    CFG_LOCAL_DATA *pstLocal = stStart.pstLocal;
    ForgetUnsaved(pstLocal);
    CMF_DBG_IC_Brief_Init();
    CFG_SetSupportVsFlag(pstLocal);
    // The default goes in first, and the policy lookup on the next line gets the same field to
    // write its value to.
    pstLocal->stQuery.AppdataProcMaxNum = APPDATA_REQUESTS;
    CFG_GetCfgPolicyByType(&pstLocal->stQuery.AppdataProcMaxNum, CFG_POLICY_APPDATA_REQUESTS, pstLocal);
    CFG_DeleteAllLoadRollbackChangesFile(pstLocal);
    if (MIM_LIB_SearchClassInfoByCid(CLASS_PRE_DISTRIBUTED))
        Dep_SetPnfPreDistPolicy(1);
    CMF_Diag(stStart.uiCid, CFG_OK, "CFG construct startup uiLsConfigID = %u, uiVsUserConfigID = %u, uiVsConfigID = %u",
             pstLocal->uiConfigID, DEP_VsUserConfigIDGet(pstLocal->uiLrID, 0), DEP_VsConfigIDGet(pstLocal->uiLrID, 0));
    // Also closes timing node 2, which CFG_OnConstuctStage3 opened.
    CFG_InitOnStage3(pstLocal);
    return CFG_OK;
}

// TimeRange relies on the role learned in stage 2. Leftovers stands before Workers so that
// temporary files are deleted before the threads that might create new ones are set up. Both
// PatchPlace rows use Do and cannot fail, so their shared name never has to tell them apart in a
// failure.
constexpr Step STAGE_3[] = {
    {"TimeRange", StartTimeRanges},
    {"InitBackDir", Do<DEP_InitBackDir>},
    {"OptInit", Do<CFG_OptInit>},
    {"WFlowTmplt", Do<CfgWFlowTmpltCreate>},
    {"CoInit", [](const Start &stStart) { return CFG_CoInit(stStart.uiPid, stStart.uiCid, stStart.pstLocal); }},
    {"PatchPlace", Do<CFG_PAT_WillBePatchedFuncWhenPatchDeactive>},
    {"PatchPlace", Do<CFG_PAT_WillBePatchedFuncWhenPatchActive>},
    {"Leftovers", DeleteLeftovers},
    {"Workers", StartWorkers},
    {"StateMachine", StartStateMachine},
    {"Settings", ReadSettings},
};

// Runs when the library is loaded: the restore looks at the two before anything is configured.
__attribute__((constructor)) void InitDevCollectSwitch()
{
    // Presence alone counts: CMF_COLLECT_ENABLE=0 clears the flag just as a value of 1 does. The
    // same goes for the variable below.
    if (getenv("CMF_COLLECT_ENABLE"))
        g_bIgnoreCollect = 0;
    if (getenv("QEB_SMALLSYS_BUILDRUN"))
        g_bEnSmallsysBuildrun = 1;
}

} // namespace

uint32_t CFG_CompConstruct(uint32_t uiStage, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    // The lookup knows its own row type, so CFG_KEY_ROW must keep the same layout as
    // SMP_HANDLER_ROW. The handler is cast back to its real type before the call, since calling it
    // through another type would be undefined.
    auto *pstTbl = reinterpret_cast<const SMP_HANDLER_ROW *>(g_astCfgConstructTbl);
    auto *pfnStage = reinterpret_cast<CFG_CONSTRUCT_FN *>(SMP_GetConstructHandlerByStage(uiStage, pstTbl));
    // An unknown stage leaves before the failure handling, so it does not release a component that
    // is already running.
    if (!pfnStage)
        return CFG_ERR_CONSTRUCTMSG_UNKNOWN;
    uint32_t uiRet = pfnStage(uiPid, uiCid, pstLocal);
    if (uiRet) {
        CMF_ReportEvent(uiCid, CMF_DBG_GetEventByConstructStage(uiStage), uiRet);
        CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", uiRet, CFG_BOX_MODULE, CFG_BOX_ALL_STATE);
        CFG_DEBUG("CFG_COMP_CONSTRUCT_ERR");
        // Nobody destructs a component that was never there: what exists by now ends here.
        if (g_pstCfgThis)
            ReleaseComponent(g_pstCfgThis);
    }
    CMF_SystemBoxSyncEnable();
    CMF_SystemBoxSyncDisable();
    return uiRet;
}

void CFG_ProcAfterInitFail(uint32_t uiResult)
{
    if (!uiResult)
        return;
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiResult, "CFG_LogAtInit uiRet:%u.", uiResult);
    CMF_WriteDebugInfoToBox(uiResult, 0, nullptr);
}

uint32_t CFG_OnConstuctStage1(uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *)
{
    // The steps get this new block, not the caller's parameter, which is left unnamed for that
    // reason.
    auto *pstLocal = static_cast<CFG_LOCAL_DATA *>(QEB_CompLocalCreate(uiCid, sizeof(CFG_LOCAL_DATA)));
    if (!pstLocal)
        return NO_LOCAL_DATA;
    return RunSteps(STAGE_1, {uiPid, uiCid, pstLocal});
}

uint32_t CFG_OnConstuctStage2(uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    MIM_BeginStartupPerfNode(1);
    if (uint32_t uiRet = RunSteps(STAGE_2, {uiPid, uiCid, pstLocal}))
        return uiRet;
    CMF_ReportEvent(uiCid, CFG_LIFE_STAGE_2, CFG_OK);
    MIM_EndStartupPerfNode(1);
    return CFG_OK;
}

uint32_t CFG_OnConstuctStage3(uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    // Closed in CFG_InitOnStage3, near the end of the last step, and not here.
    MIM_BeginStartupPerfNode(2);
    return RunSteps(STAGE_3, {uiPid, uiCid, pstLocal});
}

uint32_t CFG_EnvInit(CFG_LOCAL_DATA *pstLocal)
{
    CMF_Logger_EnsureInit();
    // From this line on a failing construction can be undone, as CFG_CompConstruct finds the block
    // through this pointer.
    g_pstCfgThis = pstLocal;
    QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &pstLocal->uiLrID);
    // The function may be absent at run time, so its address is tested before the call and the id
    // falls back to 0. The next line does the same and takes just an answer of exactly 1 as yes.
    pstLocal->uiVnfcId = QEB_GetCurrentVnfcId ? QEB_GetCurrentVnfcId() : 0;
    pstLocal->uiIsNps = QEB_IsNps && QEB_IsNps() == 1;
    return CFG_OK;
}

uint32_t CFG_InitDatatype(uint32_t)
{
    constexpr struct {
        const char *szItem;
        uint32_t (*pfn)(void);
    } PARTS[] = {{"ExtendDataT4CFG", SYS_RegisterDBExtendDataType},
                 {"DataT4CFG", SYS_InitDataType},
                 {"DRMResType", CFG_DRM_RestoreDataType}};
    // Runs in table order and stops at the first failure, which is logged under the part's own
    // name.
    for (const auto &stPart : PARTS)
        if (uint32_t uiRet = stPart.pfn())
            return Fail(uiRet, stPart.szItem);
    return CFG_OK;
}

uint32_t CFG_DRM_RestoreDataType(void)
{
    constexpr uint32_t PACKAGE_DATA_TYPES = 9;
    uint32_t uiNum = 0;
    MIM_DRM_PKG *pstList = nullptr;
    uint32_t uiRet = MIM_DRM_GetAllPkg(&uiNum, &pstList);
    // The list gets its owner before the result is looked at, so it is released on every way out,
    // even if the query failed after filling it.
    Block<MIM_DRM_PKG> pstOwner(pstList);
    // A failed query never enters the loop, and a failed package ends it. With 3 packages of which
    // the second fails, records 1 and 2 are saved, the third is not loaded, and the second's error
    // is returned.
    for (uint32_t uiIndex = 0; uiIndex < uiNum && !uiRet; ++uiIndex) {
        const MIM_DRM_PKG &stPkg = pstList[uiIndex];
        QEB_SYSTIME stBegin{}, stEnd{};
        QEB_SystimeGet(&stBegin);
        uiRet = SYS_Drm_InitDataTypeByPkgName(stPkg.acName, reinterpret_cast<const char *>(stPkg.aucData));
        QEB_SystimeGet(&stEnd);
        // Saved before the result is checked, so the failed package has a record with its times as
        // well.
        MIM_DRM_SavePkgInfoRec(uiIndex + 1, stPkg.acName, PACKAGE_DATA_TYPES, 0, &stBegin, &stEnd, uiRet);
        if (uiRet)
            Fail(uiRet, stPkg.acName);
    }
    return uiRet;
}

void CFG_InitCfgPolicy(CFG_LOCAL_DATA *pstLocal)
{
    StartupTime time("CFG Restore Cfg Policy Before System Start");
    // Clearing and defaults must come before the restore, which would otherwise have its values
    // wiped. A failed restore is noted in the diagnostics and the start goes on with what the
    // policy then holds.
    pstLocal->stPolicy = {};
    CopyText(pstLocal->stPolicy.szDefStartupFile, CFG_FILE_ZIP);
    pstLocal->stPolicy.uiTime77 = pstLocal->stPolicy.uiTime81 = POLICY_TIMEOUT_MS;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "CFG_RestoreConfigPolicyBeforeSystemStart begin.");
    uint32_t uiRet = CFG_RestoreConfigPolicyBeforeSystemStart(pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "CFG_RestoreConfigPolicyBeforeSystemStart end.");
}

uint32_t CFG_InitPerModule(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_COMPMSG_INVALID;
    // Allocates through the local data, so the step has to follow MemHld4CFG.
    pstLocal->pstPerfTrace = NewBlock<SMP_PERF_REC>(pstLocal, CFG_PERF_REC_NUM);
    if (!pstLocal->pstPerfTrace)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstPerfTrace");
    if (uint32_t uiRet = APPCFGI_InitDebug())
        return Fail(uiRet, "InitDebug");
    return CFG_OK;
}

uint32_t CFG_SetWorkPath(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_GetAbsolutPathName("data/", pstLocal->szWorkPath, pstLocal);
    CFG_DEBUG("Finish to init the path of workspace <%s>... \r\n", pstLocal->szWorkPath);
    return uiRet;
}

uint32_t CFG_Init_RegisterInfo(uint32_t uiCid, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_DBG_RegisteDebugInfo(pstLocal))
        return uiRet;
    CFG_SymbolRegist(uiCid);
    return CFG_PADS_RegisterPadsInfo(pstLocal);
}

void CFG_InitRestorePolicy(CFG_LOCAL_DATA *pstLocal)
{
    // The product may not supply this function. Then the field keeps its earlier value and the
    // start goes on.
    if (!QEB_GetConfigRestorePolicy) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Have no QEB_GetConfigRestorePolicy symbol.");
        return;
    }
    uint32_t uiPolicy = 0;
    uint32_t uiRet = QEB_GetConfigRestorePolicy(nullptr, &uiPolicy);
    if (uiRet)
        Fail(uiRet, "PdtInitRstPolciy");
    // After a failed call the output is not relied on, and policy 0 is used.
    pstLocal->stHead.uiPdtRestorePolicy = uiRet ? 0 : uiPolicy;
    CMF_Diag(pstLocal->ThisCid, uiRet, "Get pdt restore policy, policy=%u, desc=null", uiPolicy);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet,
                          "GetConfigRestorePolicy: enPolicy:%u, uiRet:%u,desc:null.\r\n", uiPolicy, uiRet);
}

uint32_t CFG_InitSysResvSession(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t uiCount = 0; uiCount < CFG_RESV_SESSION_NUM; ++uiCount) {
        // Read anew in each round. Nothing here advances the counter, so CFG_CreateSysResvSession
        // has to, or the next round would use the same id again.
        const uint16_t usSessionId = pstLocal->ResvSsnCounter;
        if (uint32_t uiRet = CFG_CreateSysResvSession(usSessionId, uiLrID, 0, CFG_EFFECT_1STAGE, pstLocal))
            return Fail(uiRet, "_CreateSy");
        CFG_DEBUG("Finish to create the default session (id: %d) for lr%d-vr%d... \r\n", usSessionId, uiLrID, 0);
    }
    return CFG_OK;
}

uint32_t CFG_InitEcmSelector(CFG_LOCAL_DATA *pstLocal)
{
    // Copied from the policy before the selector starts, so the selector's set-up already finds
    // the right value.
    g_bEcmMultiInstance = pstLocal->stPolicy.uiEcmMultiInstance;
    if (uint32_t uiRet = CFG_InitPartnerState(pstLocal))
        return uiRet;
    uint32_t uiEcmCid = CFG_GetComponetIDByLoc(PLT_TYPE_ECM, 0);
    if (uint32_t uiRet = CFG_ECMSLT_Init(uiEcmCid, CFG_ECMSLT_StatChangeNotify, pstLocal))
        return uiRet;
    // Hands the states held in the slots to the new selector, which is why this follows its
    // initialization. A slot with id 0 is empty and skipped.
    for (const CFG_ECM_SLOT &stSlot : pstLocal->stHa.astEcmSlot)
        if (stSlot.uiCid)
            CFG_ECMSLT_SetEcmStatus(stSlot.uiCid, stSlot.uiState, pstLocal);
    return CFG_OK;
}

void CFG_InitLocalData(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CmfLockCtrlCBInit(pstLocal);
    // Must precede the next line, which passes hMassLog on to the file log.
    CFG_MassLogMngInit(pstLocal);
    pstLocal->uiFileLogId = CMF_FileLog_Ready(pstLocal->hMassLog, pstLocal->CompHandle, CFG_TIMER_NAME_FILELOG);
}

uint32_t CFG_InitDB(uint32_t *puiMasterDbId, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Begin to prepare default cfg... \r\n");
    // The default configuration and the database file are prepared first, because part 1 restores
    // the master database right afterwards.
    CFG_PrepareDefaultCfg(pstLocal);
    CFG_DEBUG("Finish to prepare default cfg... \r\n");
    CFG_PrepareCfg2DBFile(pstLocal);
    if (uint32_t uiRet = CFG_InitDB_Part1(puiMasterDbId, uiPid, uiCid, pstLocal))
        return Fail(uiRet, "InitDB_Part1");
    if (uint32_t uiRet = CFG_InitDB_Part2(puiMasterDbId, uiPid, uiCid, pstLocal))
        return Fail(uiRet, "InitDB_Part2");
    return CFG_OK;
}

uint32_t CFG_InitDB_Part1(uint32_t *puiMasterDbId, uint32_t, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    {
        // The inner braces limit the measuring: both entries and the performance span end when the
        // block does, so the initialization below is not counted. An early return in the block
        // still records them.
        StartupTime merge("CFG Merge MultiLr Dam To DirSubDam"), time("CFG Restore Master DB");
        PerfSpan span(pstLocal, CFG_PERF_RESTORE_MASTER);
        if (uint32_t uiRet = CFG_RestoreMasterDB(pstLocal, puiMasterDbId))
            return Fail(uiRet, "MstDB4CFG");
    }
    CMF_Diag(uiCid, CFG_OK, "[InitDB]Finish to restore MasterDB");
    // Uses the id that the restore has just written, so the two cannot be swapped.
    if (uint32_t uiRet = MIM_LIB_Init(*puiMasterDbId, pstLocal))
        return Fail(uiRet, "MIM4CFG");
    CMF_Diag(uiCid, CFG_OK, "[InitDB]Finish to init mimlib");
    for (const char *szOld : {"*.cdf", "rollback-result.chk"})
        CFG_DeleteCkpMngFile(0, szOld);
    return CFG_OK;
}

uint32_t CFG_InitDB_Part2(uint32_t *, uint32_t, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    {
        StartupTime time("CFG Restore RDB");
        // Comes before CFG_InitBaseInfo, which asks for the id of the database restored here.
        if (uint32_t uiRet = CFG_CompRestore(pstLocal))
            return Fail(uiRet, "CompRestore");
    }
    CMF_Diag(uiCid, CFG_OK, "[InitDB]Finish to restore the appointed domain's configuration.");
    {
        StartupTime time("CFG Create Depository DB");
        PerfSpan span(pstLocal, CFG_PERF_DEPOSITORY_DB);
        if (uint32_t uiRet = CFG_CreateDepositoryDB(&pstLocal->uiDepDbId, pstLocal))
            return Fail(uiRet, "DepDB4CFG");
    }
    if (uint32_t uiRet = CFG_InitBaseInfo(pstLocal))
        return Fail(uiRet, "BaseInfo4CFG");
    return CFG_OK;
}

uint32_t CFG_InitBaseInfo(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    uint32_t uiBaseDbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE, uiMasterDbId = CFG_DB_NONE;
    uint8_t ucDone = 0;
    if (uint32_t uiRet = CFG_RestoreBaseinfoDB(uiLrID, 0, &uiBaseDbId, pstLocal))
        return Fail(uiRet, "RestoreBase");
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    // Compares two databases, so both ids have to be known by now. Each step here returns at its
    // first failure, and the verification data is set up only after the check has passed.
    if (uint32_t uiRet = CFG_VerifyBaseInfo(uiBaseDbId, uiRdbId, 0, &ucDone, pstLocal))
        return Fail(uiRet, "VerifyBase");
    CFG_GetMasterDBID(&uiMasterDbId, pstLocal);
    if (uint32_t uiRet = MIM_InitVeriCodeData(uiMasterDbId, uiLrID, 0, uiRdbId, pstLocal))
        return Fail(uiRet, "InitVeriCo");
    return CFG_OK;
}

uint32_t CFG_OnConstuctStage2TimerInit(CFG_LOCAL_DATA *pstLocal)
{
    constexpr struct {
        const char *szItem;
        uint32_t (*pfnStart)(CFG_LOCAL_DATA *pstLocal);
        uint32_t (*pfnStop)(CFG_LOCAL_DATA *pstLocal);
    } TIMERS[] = {{"Ret4LongTm", CFG_StartConfigChgTrapTimer, CFG_StopConfigChgTrapTimer},
                  {"PadsMutex", CFG_PADS_InitMutexInfoTimer, CFG_PADS_StopMutexInfoTimer},
                  {"DBBackupCheck", CFG_StartDBBackupCheckTimer, CFG_StopDBBackupCheckTimer}};
    // If the third timer fails, ulTimer is 2: the condition tests 2 and the body stops timer 1,
    // then tests 1 and stops timer 0, then tests 0 and ends. If the first fails, none of the table
    // is stopped. The failed timer itself is never stopped.
    for (size_t ulTimer = 0; ulTimer < std::size(TIMERS); ++ulTimer) {
        uint32_t uiRet = TIMERS[ulTimer].pfnStart(pstLocal);
        if (uiRet == CFG_OK)
            continue;
        Fail(uiRet, TIMERS[ulTimer].szItem);
        // This timer was started by the earlier step Ret4LongTm, not by this table, yet it is
        // taken back along with the others.
        CFG_StopLongTimeProcTimer(pstLocal);
        while (ulTimer-- > 0)
            TIMERS[ulTimer].pfnStop(pstLocal);
        return uiRet;
    }
    // The last two are started without a check, so their failure undoes nothing.
    CFG_StartVerifyDBTimer(pstLocal);
    CFG_StartInnerActDebugTimer(pstLocal);
    return CFG_OK;
}

uint32_t CFG_SetSupportVsFlag(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiValue = 0;
    if (uint32_t uiRet = CFG_GetSpecPafVal(pstLocal, CFG_SPEC_VIRTUAL_SYSTEMS, &uiValue))
        return Fail(uiRet, "GetCurVal");
    // Support is switched on by exactly 1, while the flag below is true for exactly 0. A value of
    // 2 would give neither. If the lookup fails, both stay untouched.
    if (uiValue == 1)
        pstLocal->uiSupportVs = 1;
    DEP_SetReldbNoNeedJudgeVsnFlag(uiValue == 0);
    return CFG_OK;
}

void CFG_InitOnStage3(CFG_LOCAL_DATA *pstLocal)
{
    CFG_LoadUserData(pstLocal);
    CFG_SetDeadloopFilterOverTime();
    CFG_UpdateCfgTransStatusOnStage3(pstLocal);
    CFG_SetAppdbPathMod(pstLocal);
    CFG_SubscribeMemAndCpuOvLoad(pstLocal);
    // The measured time of stage 3 ends here, so the calls below do not count towards it.
    MIM_EndStartupPerfNode(2);
    CFG_CreateConfigInfoFile(pstLocal);
    CFG_GetUserLabelCkpMaxNum(pstLocal);
    CFG_GetCfgChangeRecDelayTime(pstLocal);
    CFG_SetMiniSystemPathMod();
}

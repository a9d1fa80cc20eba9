// The small actions. Each reads its record, does its work and leaves the prepared answer, puts
// another one in its place, or takes it away when somebody else will answer.
#include "query/action.h"

#include "backup/event/held_answer.h"
#include "backup/tell_standby.h"
#include "debug/alarm/alarm_action.h"
#include "file/configuration_file.h"
#include "file/operation/operation_row.h"
#include "file/operation/operation_run.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/integrity.h"
#include "frame/entry/download_save.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/app_context.h"
#include "frame/queue/message_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/auto_save_timer.h"
#include "platform/log/flow_log.h"
#include "platform/system/place.h"
#include "query/dispatch.h"
#include "query/display/state_query.h"
#include "restore/translation/translation_task.h"
#include "session/app_trans.h"
#include "vs/reach.h"

namespace
{

uint32_t AddOutcome(DMS_MSG *pstRsp, uint32_t uiResult)
{
    return Report(CMF_AddOpInfoArea(pstRsp, 0, uiResult, 0), "AddOpInfo");
}

bool IsSet(const CFG_REC_TIME &stTime)
{
    constexpr CFG_REC_TIME NEVER{};
    return memcmp(&stTime, &NEVER, sizeof(NEVER)) != 0;
}

} // namespace

// --- Logs and traces --------------------------------------------------------------------------------

uint32_t CFG_ActionPerTraceProc(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiKeep = 0;
    if (uint32_t uiRet = ReadRecord(pstAtom, uiKeep))
        return uiRet;
    if (uiKeep == 0) {
        if (!pstLocal->pstPerfTrace)
            return Fail(CFG_ERR_PARA_NULLPTR, "pstPerfTrace");
        memset(static_cast<void *>(pstLocal->pstPerfTrace), 0, CFG_PERF_POINT_NUM * sizeof(SMP_PERF_REC));
    }
    return AddOutcome(*ppstRsp, CFG_OK);
}

uint32_t CFG_DynamicTrackSwitchProc(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *, DMS_MSG **)
{
    constexpr uint32_t KIND_IGNORED = 2;
    constexpr uint8_t OUT_FILE = 2;
    CFG_TRACK_SWITCH_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    if (stRec.uiKind == KIND_IGNORED)
        return CFG_OK;
    if (stRec.uiSwitch)
        return g_stCmfLogger.ucOutFlag & OUT_FILE ? CFG_OK : CMF_VTRACE_EnableFile();
    CMF_VTRACE_DisableFile();
    return CFG_OK;
}

uint32_t CFG_OnActionFlowLogAtom(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    FLOWLOG_CB stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    EndText(stRec.szName);
    return FlowLog_GetCBFromActionAtom(&pstLocal->stFlowLog, &stRec);
}

uint32_t CFG_ActionEventNtfProc(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_EVENT_NTF_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    const uint32_t uiReason = stRec.uiReason, uiPara1 = stRec.auiPara[0], uiPara2 = stRec.auiPara[1],
                   uiPara3 = stRec.auiPara[2];
    CMF_Diag(pstLocal->ThisCid, CFG_OK,
             "CFG event to APP, ucType=0x%X, ucOper=0x%X, uiReason=0x%X, uiPara1=0x%X, uiPara2=0x%X, uiPara3=0x%X",
             stRec.ucType, stRec.ucOper, uiReason, uiPara1, uiPara2, uiPara3);
    return AddOutcome(*ppstRsp, CFG_OK);
}

void CFG_Eventlog_HighMemoryCausedConfigFail(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t LOG_HIGH_MEMORY = 0x08151108;
    SSP_EventLog(pstLocal->ThisCid, LOG_HIGH_MEMORY, "");
}

// --- Patches and packages ---------------------------------------------------------------------------

uint32_t CFG_PAT_WillBePatchedFuncWhenPatchActive(CFG_LOCAL_DATA *)
{
    CFG_DEBUG(" CFG ORG  CFG_PAT_WillBePatchedFuncWhenPatchActive()");
    CFG_DEBUG("\r\n[CFG]uiLoop = %u", 1);
    return CFG_OK;
}

uint32_t CFG_PAT_WillBePatchedFuncWhenPatchDeactive(CFG_LOCAL_DATA *)
{
    CFG_DEBUG(" CFG ORG  CFG_PAT_WillBePatchedFuncWhenPatchDeactive()");
    CFG_DEBUG("\r\n[CFG]uiLoop = %u", 2);
    return CFG_OK;
}

uint32_t CFG_ActionPatchNoticeProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t ACTIVATED = 1, DEACTIVATED = 2;
    CFG_PATCH_NOTICE_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    uint32_t uiResult;
    switch (stRec.uiOper) {
    case ACTIVATED:
        uiResult = CFG_PAT_WillBePatchedFuncWhenPatchActive(pstLocal);
        break;
    case DEACTIVATED:
        uiResult = CFG_PAT_WillBePatchedFuncWhenPatchDeactive(pstLocal);
        break;
    default:
        uiResult = Fail(CFG_ERR_PARA_INVALID, "pstPatchNotice");
    }
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_ActionDRMNotifyIn(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *, DMS_MSG **ppstRsp)
{
    constexpr uint32_t DATA_TYPE_TEST = 1, REFUSED = 1, LOAD = 0;
    if (MIM_DRM_IsTestSwitchOn(DATA_TYPE_TEST) == 1) {
        CFG_DEBUG("Test: datatype test switch is on.\r\n");
        return REFUSED;
    }
    CFG_DRM_NOTIFY_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    EndText(stRec.szPackage);
    EndText(stRec.szText);
    return AddOutcome(*ppstRsp, stRec.uiOper == LOAD ? SYS_Drm_InitDataTypeByPkgName(stRec.szPackage, stRec.szText)
                                                     : SYS_Drm_FinalizeDataTypeByPkgName(stRec.szPackage));
}

uint32_t CFG_ActionDRMNotify(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t STAGE_NOTIFIED = 9;
    CFG_DRM_NOTIFY_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    EndText(stRec.szPackage);
    QEB_SYSTIME stStart{}, stEnd{};
    QEB_SystimeGet(&stStart);
    const uint32_t uiRet = CFG_ActionDRMNotifyIn(pstReq, pstAtom, pstLocal, ppstRsp);
    QEB_SystimeGet(&stEnd);
    MIM_DRM_SavePkgInfoRec(stRec.uiRecord, stRec.szPackage, STAGE_NOTIFIED, stRec.uiOper, &stStart, &stEnd, uiRet);
    return uiRet;
}

// --- Alarms and start-up ----------------------------------------------------------------------------

uint32_t CFG_OnActionClearActiveAlm(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t ERR_UNKNOWN_ALARM = 0x00801FCD, INTEGRITY_KINDS = 4;
    std::string name;
    if (uint32_t uiRet = ReadText(pstAtom, 0, name))
        return uiRet;
    const uint32_t uiVrID = CMF_GetVRID(pstReq);
    uint32_t uiResult = CFG_OK;
    if (name == "DB_RESTORE_FAIL") { // the board's; the others are those of one system
        if (MayReachVs(CMF_GetSessionID(pstReq), 0, pstLocal))
            CFG_DeleteDBRestoreAlarm(pstLocal);
        else
            uiResult = CFG_INFO_NOT_ALLOWED;
    } else if (name == "STARTUPFILE_INTEGRITY_FAIL")
        for (uint32_t uiKind = 0; uiKind < INTEGRITY_KINDS; ++uiKind)
            CFG_DeleteStartupIntegrityFailAlarm(uiVrID, uiKind, pstLocal);
    else if (name == "CONFIGURATION_UNSAVED")
        CFG_VsConfigurationUnsavedAlarmEnd(uiVrID, 0, pstLocal);
    else
        uiResult = ERR_UNKNOWN_ALARM;
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_OnActionStartupFileMode(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr const char *MODES[] = {"data", "cfg", "mini-system"};
    constexpr uint32_t MINI_SYSTEM = 2, ERR_MINI_SYSTEM = 0x00801FFF;
    CFG_STARTUP_MODE_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    if (stRec.uiMode != MINI_SYSTEM && CFG_IsNextStartupMiniSystemMode(pstLocal))
        return CFG_CreateActionRspMsg(pstReq, pstAtom, ERR_MINI_SYSTEM, pstLocal, ppstRsp);
    if (stRec.uiMode >= std::size(MODES))
        return Fail(CFG_ERR_PARA_INVALID, "uiMode");
    if (uint32_t uiRet = CFG_SetNextStartupMode(MODES[stRec.uiMode], pstLocal))
        return Fail(uiRet, "SetNextStartupMode");
    TellStandby(CFG_BAKEVT_STARTUP_MODE, nullptr, pstLocal);
    const uint32_t uiRet = CFG_CreateActionRspMsg(pstReq, pstAtom, CFG_OK, pstLocal, ppstRsp);
    HoldAnswerForStandby(*ppstRsp, pstLocal);
    return uiRet;
}

uint32_t CFG_OnActionSetStartupMini(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    char szRoot[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "GetCommonRoot");
    if (snprintf_truncated_s(szPath, sizeof(szPath), "%s/%s/%s", szRoot, "data/minisystem", "miniSystem.conf") < 0)
        Fail(CFG_ERR_PATHNAME_TOO_LONG, "MiniPath");
    uint32_t uiCheckRet = CFG_OK;
    if (uint32_t uiRet = CFG_ChkAndRefreshStartupFileHmac(0, 0, szPath, &uiCheckRet, pstLocal))
        return Fail(uiRet, "ChkMiniHmac");
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiCheckRet, pstLocal, ppstRsp);
}

uint32_t CFG_OnActionStartCfgTransDb(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Report(CFG_StartUpdateCfg2DBStatusTimer(pstLocal), "StartTimer");
    const uint32_t uiRet = CFG_StartCfgTransDatThread(pstLocal);
    if (uiRet)
        Fail(uiRet, "StartCfg2db");
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
}

// --- Saves ------------------------------------------------------------------------------------------

namespace
{

uint32_t ForbidAutoSave(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t ONE_PERIOD = 1;
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB");
    if (uint32_t uiRet = CFG_AutoSaveForbidTimerDestroyForVs(uiLrID, uiVrID, pstLocal))
        return uiRet;
    return CFG_AutoSaveForbidTimerStart(pstAutoSave, CFG_TIMER_FORBID_ACTION, pstAutoSave->uiInterval, ONE_PERIOD,
                                        CFG_TIMER_LOOP, pstLocal);
}

} // namespace

uint32_t CFG_OnActionForbidAutoSave(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_FORBID_AUTOSAVE_REC stRec;
    uint32_t uiRet = ReadRecord(pstAtom, stRec);
    if (uiRet == CFG_OK && stRec.uiForbid)
        uiRet = ForbidAutoSave(pstReq, pstLocal);
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_OnAtomClassCopyRFile(DMS_MSG *pstReq, CMF_ATOM *, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiRet = CFG_DownloadRollbackProc(pstReq, pstLocal);
    CFG_DEBUG("CFG_OnAtomClassCopyRFile will stop a timer");
    if (uiRet)
        return Fail(uiRet, "DownloadRoll");
    AnswerLater(ppstRsp); // when the configuration is saved
    return CFG_OK;
}

// --- Files that arrive during a save ----------------------------------------------------------------

uint32_t g_cfgEfficientSaveRet = CFG_OK;

namespace
{

constexpr uint32_t ERR_COPY_DAMAGED = 2859;

bool HasSize(const char *szPath, uint32_t uiSize)
{
    KEL_FILE_STAT stStat{};
    return KEL_VFS_Stat(szPath, &stStat) == CFG_OK && stStat.ullSize == uiSize;
}

// The file is deleted in the end: it cannot be one that the board keeps.
bool IsReceivedFile(const char *szPath, const DMS_MSG *pstReq)
{
    return PLT_PathIn(szPath, {PLT_PLACE_TEMPORARY, PLT_StartupPlace(CMF_GetLRID(pstReq), CMF_GetVRID(pstReq), "*")});
}

uint32_t ProcessReceived(const CFG_FILE_SYNC_REC &stRec)
{
    using Process = uint32_t (*)(const char *, const char *, const char *);
    constexpr uint32_t NO_PROCESSING = 1;
    char szTarget[CFG_PATH_LEN] = "", szDir[CFG_PATH_LEN] = "";
    CMF_GetDirOrigFileFromFullPath(stRec.szPath, szTarget);
    if (uint32_t uiRet = CMF_GetDirPathFromFullPath_Safe(stRec.szPath, szDir, sizeof(szDir)))
        return Fail(uiRet, "GetDirPath");
    const auto pfnProcess = reinterpret_cast<Process>(CMF_GetEfficientSaveProcFunc(stRec.uiKind));
    return pfnProcess ? pfnProcess(stRec.szPath, szTarget, szDir) : NO_PROCESSING;
}

} // namespace

void CMF_GetDirOrigFileFromFullPath(const char *szPath, char *szOut)
{
    if (strcpy_s(szOut, CFG_PATH_LEN, szPath))
        return;
    char *pcName = strrchr(szOut, '/');
    pcName = pcName ? pcName + 1 : szOut;
    char *pcDot = strrchr(pcName, '.');
    if (pcDot && pcDot > pcName) // a name that begins with its only dot stays whole
        *pcDot = '\0';
}

uint32_t CFG_OnActionFileSyncNotify(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *, DMS_MSG **)
{
    constexpr uint32_t KIND_FIRST = 1, KIND_RESULT = 4, KIND_RESULT_2 = 5;
    CFG_FILE_SYNC_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return g_cfgEfficientSaveRet = uiRet;
    EndText(stRec.szPath);
    // Only a question for the result comes without a file.
    const bool bAsksOnly = !stRec.uiSize && (stRec.uiKind == KIND_RESULT || stRec.uiKind == KIND_RESULT_2);
    if (!bAsksOnly && !IsReceivedFile(stRec.szPath, pstReq))
        return g_cfgEfficientSaveRet = Fail(CFG_ERR_FILENAME_INVALID, "SyncPath");
    if (stRec.uiSize && !HasSize(stRec.szPath, stRec.uiSize)) {
        CMF_VFS_DeleteFile(stRec.szPath);
        return g_cfgEfficientSaveRet = Fail(ERR_COPY_DAMAGED, "copyError");
    }
    if (stRec.uiKind == KIND_FIRST)
        g_cfgEfficientSaveRet = CFG_OK;
    if (stRec.uiKind == KIND_RESULT || stRec.uiKind == KIND_RESULT_2)
        return g_cfgEfficientSaveRet;
    if (uint32_t uiRet = ProcessReceived(stRec))
        g_cfgEfficientSaveRet = uiRet;
    CMF_VFS_DeleteFile(stRec.szPath);
    return g_cfgEfficientSaveRet;
}

// --- The package of debug models --------------------------------------------------------------------

namespace
{

constexpr char DEBUG_SECTION[] = "startup debug mode information", DEBUG_KEY[] = "next debug model file";
constexpr char NEW_MODEL_DIR[] = "/usr/local/omu/debug-model.new";

uint32_t ProfilePath(char (&szPath)[CFG_PATH_LEN])
{
    char szRoot[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "GetCommonRoot");
    snprintf_truncated_s(szPath, sizeof(szPath), "%s/%s", szRoot, CFG_FILE_PROFILE);
    return CFG_OK;
}

// The installed models stay until the new ones are complete.
uint32_t ReplaceModels(const char *szArchive)
{
    CMF_DeleteDir_Safe(NEW_MODEL_DIR); // of an attempt that was cut short
    uint32_t uiRet = KEL_Unzip(szArchive, NEW_MODEL_DIR, 0);
    if (uiRet == CFG_OK)
        uiRet = KEL_CreateDir(CFG_DIR_MODEL_PACKAGES);
    if (uiRet == CFG_OK)
        uiRet = CMF_DeleteDir_Safe(CFG_DIR_DEBUG_MODEL);
    if (uiRet == CFG_OK)
        uiRet = KEL_Rename(NEW_MODEL_DIR, CFG_DIR_DEBUG_MODEL);
    if (uiRet)
        CMF_DeleteDir_Safe(NEW_MODEL_DIR);
    return uiRet;
}

uint32_t InstallModels(const std::string &package, const char *szProfile, CFG_LOCAL_DATA *pstLocal)
{
    char szRoot[CFG_PATH_LEN] = "", szArchive[CFG_PATH_LEN] = "";
    const char *szName = CMF_GetFileNameFromPath(package.c_str());
    if (!szName || !*szName)
        return Fail(CFG_ERR_FILENAME_INVALID, "ModelPackage");
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "GetCommonRoot");
    if (snprintf_truncated_s(szArchive, sizeof(szArchive), "%s/home/%s", szRoot, szName) < 0)
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "ModelPackage");
    if (uint32_t uiRet = ReplaceModels(szArchive)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "[debug-model]unzip %s fail!", package.c_str());
        return Fail(uiRet, "UnzipModel");
    }
    const std::string quoted = std::string("\"") + szName + "\"";
    if (uint32_t uiRet = CFG_NewProfileKey(szProfile, DEBUG_SECTION, DEBUG_KEY, quoted.c_str()))
        CMF_Diag(pstLocal->ThisCid, uiRet, "add qebfile debug-model section fail.");
    return CFG_OK;
}

uint32_t RemoveModels(const char *szProfile, CFG_LOCAL_DATA *pstLocal)
{
    if (KEL_VFS_IsDirExist(CFG_DIR_DEBUG_MODEL))
        if (uint32_t uiRet = CMF_DeleteDir_Safe(CFG_DIR_DEBUG_MODEL))
            CMF_Diag(pstLocal->ThisCid, uiRet, "delete debug-model dir fail.");
    const uint32_t uiRet = CFG_DeleteProfileKey(szProfile, DEBUG_SECTION);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "delete qebfile debug-model section fail.");
    return uiRet;
}

} // namespace

uint32_t CFG_OnActionDebugOmModel(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint8_t INSTALL = 1;
    uint8_t ucInstall = 0;
    std::string package;
    char szProfile[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = ReadRecord(pstAtom, ucInstall))
        return uiRet;
    if (uint32_t uiRet = ReadText(pstAtom, offsetof(CFG_DEBUG_MODEL_REC, szPath), package))
        return uiRet;
    if (uint32_t uiRet = ProfilePath(szProfile))
        return uiRet;
    const uint32_t uiResult =
        ucInstall == INSTALL ? InstallModels(package, szProfile, pstLocal) : RemoveModels(szProfile, pstLocal);
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiResult, pstLocal, ppstRsp);
}

// --- Spans of time whose changes are asked for ------------------------------------------------------

int32_t CFG_CompareDateTime(const CFG_REC_TIME *pstA, const CFG_REC_TIME *pstB)
{
    const int32_t aiDifference[] = {pstA->usYear - pstB->usYear,     pstA->ucMonth - pstB->ucMonth,
                                    pstA->ucDay - pstB->ucDay,       pstA->ucHour - pstB->ucHour,
                                    pstA->ucMinute - pstB->ucMinute, pstA->ucSecond - pstB->ucSecond};
    for (int32_t iDifference : aiDifference)
        if (iDifference)
            return iDifference;
    return 0;
}

uint32_t CFG_AddCfgChgInfoTime(CFG_VR_CTRL_CB *pstVrCb, const CFG_CHG_INFO_TIME *pstTime, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstTime)
        return Fail(CFG_ERR_PARA_NULLPTR, "ChgInfoTime");
    Block<CFG_CHG_INFO_TIME_NODE> node(NewBlock<CFG_CHG_INFO_TIME_NODE>(pstLocal));
    if (!node)
        return Fail(CFG_ERR_MALLOC_FAILED, "ChgInfoTime");
    node->stTime = *pstTime;

    DLL_LIST &stList = pstVrCb->stCfgChgTimeList;
    auto drop = [&](CFG_CHG_INFO_TIME_NODE *pstOld) {
        PLT_ListRemove(&stList, &pstOld->stNode);
        FreeBlock(pstOld);
    };
    for (CFG_CHG_INFO_TIME_NODE &stOld : ListOf<CFG_CHG_INFO_TIME_NODE>(stList))
        if (strcmp(stOld.stTime.szIndex, pstTime->szIndex) == 0)
            drop(&stOld);
    while (stList.uiCount >= CFG_CHG_INFO_TIME_MAX)
        drop(ListHead<CFG_CHG_INFO_TIME_NODE>(stList));
    PLT_ListAddTail(&stList, &node.release()->stNode);
    return CFG_OK;
}

uint32_t CFG_OnActionSetChgInfoTime(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t INFO_WRONG_VALUE = 0x019C, REFUSED = 1;
    CFG_CHG_INFO_TIME stTime;
    if (uint32_t uiRet = ReadRecord(pstAtom, stTime))
        return uiRet;
    EndText(stTime.szIndex);
    if (!stTime.szIndex[0])
        CopyText(stTime.szIndex, "0");
    stTime.uiVsId = CMF_GetVRID(pstReq);
    CFG_DEBUG("The chgInfoTime index %s", stTime.szIndex);

    if (IsSet(stTime.stEnd) && CFG_CompareDateTime(&stTime.stStart, &stTime.stEnd) > 0) {
        const char *apszText[] = {"end-time", "the end-time must be later than start-time"};
        CFG_INFOCODE_PARAS stParas{};
        stParas.uiInfoCode = INFO_WRONG_VALUE;
        for (const char *szText : apszText) {
            stParas.auiType[stParas.uiParaNum] = CFG_INFOPARA_TEXT;
            stParas.auiLen[stParas.uiParaNum] = static_cast<uint32_t>(strlen(szText) + 1);
            stParas.apvValue[stParas.uiParaNum++] = szText;
        }
        Report(CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal), "BuildInfoCode");
        return CFG_CreateActionRspMsg(pstReq, pstAtom, REFUSED, pstLocal, ppstRsp);
    }
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstLocal->uiLrID, stTime.uiVsId, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVrCtrlCB");
    return CFG_AddCfgChgInfoTime(pstVrCb, &stTime, pstLocal);
}

// --- File operations of the management station ------------------------------------------------------

void CFG_AppTransQvCfgOptExecFree(void *pvNumbers, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstWaiting = WaitingCancel(reinterpret_cast<uintptr_t>(pvNumbers), pstLocal);
    if (!pstWaiting)
        return;
    const Msg cancel(CFG_CopyRelMsg(pstWaiting->pMsg));
    CFG_DeleteMsgFromQueueByContext(pstWaiting->stWaitPara.usQueueID, pstWaiting, pstLocal);
    DMS_MSG *pstRsp = nullptr;
    if (cancel && CFG_ActionMsgProc(cancel.get(), pstLocal, &pstRsp) == CFG_OK && pstRsp)
        Report(CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal), "SendAppcfgi");
}

// The station may have taken the operation back while this request was on its way, and asked for another one.
static bool IsWaitingForStart(const CFG_QVCM_CB &stQvcm, uint32_t uiIndex)
{
    return stQvcm.stEntry.Index == uiIndex && stQvcm.usOptSubStatus == CFG_QVCM_STEP_STARTED &&
           stQvcm.uiSubTransId != CFG_QVCM_TRANS_NONE && stQvcm.uiAppTransId == CFG_QVCM_TRANS_NONE;
}

uint32_t CFG_ActionQvCfgOptExecProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    uint32_t uiTransNo = 0;
    CFG_DEBUG("CFG receive a QvCfgOptExec msg, LSId:%d, VSId:%d.\r\n", uiLrID, uiVrID);
    const CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(uiLrID, uiVrID, pstLocal);
    if (!pstQvcm)
        return Fail(CFG_ERR_PARA_INVALID, "GetQvcmCB");
    uint32_t uiIndex = 0;
    if (uint32_t uiRet = ReadRecord(pstAtom, uiIndex))
        return uiRet;
    if (!IsWaitingForStart(*pstQvcm, uiIndex))
        return Fail(CFG_ERR_OPERATION_CANCELED, "QvCfgOptExec");
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    CFG_APP_TRANS_CTX *pstContext = nullptr;
    if (uint32_t uiRet = CFG_CreateAppTransMsgContext(pstReq, usSessionId, uiTransNo, CFG_APP_TRANS_QVOPTEXEC,
                                                      &pstContext, pstLocal))
        return Fail(uiRet, "CreateAppTrans");
    pstContext->ullUserData = 0;
    pstContext->pfnDestroy = CFG_AppTransQvCfgOptExecFree;
    // From here on the steps of the operation answer, also when the first one fails.
    CFG_AppTransSchduler(usSessionId, uiTransNo, CFG_APP_EVT_START, CFG_OK, nullptr, pstLocal);
    AnswerLater(ppstRsp);
    return CFG_OK;
}

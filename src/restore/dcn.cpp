#include "restore/dcn.h"

#include <algorithm>
#include <string>

#include "backup/backup_cb.h"
#include "debug/alarm/active_alarm.h"
#include "file/startup/startup_file.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/select.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "frame/time/file_text_time.h"
#include "ha/role/self_failure.h"
#include "platform/log/alarm.h"
#include "platform/system/protected_file.h"

namespace
{

// How the product wants the board to start, 0 to 5. 4 is none of ours.
constexpr uint8_t MODES[] = {CFG_DCN_NORMAL, CFG_DCN_PROTECT, CFG_DCN_DELETE,
                             CFG_DCN_NULL,   CFG_DCN_NORMAL,  CFG_DCN_UV_UPDATE};

constexpr uint32_t LOG_PROTECTED = 0x08151039;
constexpr uint32_t REMIND_MS = 180000;
constexpr auto FAILURE_PROTECTION_OVER = static_cast<CFG_SELF_FAILURE>(5);
constexpr char BASE_DATABASE[] = "baserdbtmp";

uint32_t DeleteStartupFiles(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szName[256], szPath[256];
    if (SavesEachCommit(pstLocal->stPolicy)) // what ran goes, too
        Report(CMF_DBDiff_UpdateBaseID(0, 0, "empty start", pstLocal), "UpdateBaseID");
    if (uint32_t uiRet = CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal))
        return uiRet;
    if (!*szName)
        return CFG_OK; // the path would be that of the folder
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return uiRet;
    Note("DeleteMainAreaStartupFile", PLT_RemoveFile(szPath, PLT_FILE_GONE_FOR_GOOD));
    if (uint32_t uiRet = CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return uiRet;
    Note("DeleteBackupAreaStartupFile", PLT_RemoveFile(szPath, PLT_FILE_GONE_FOR_GOOD));
    // A standby that has that file, too, must not start from it one day.
    Report(CFG_UpdateNextStartupFile(uiLrID, uiVrID, "", pstLocal), "ForgetStartupFile");
    return CFG_OK; // a file that stays does not stop the start
}

using MakePath = uint32_t (*)(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut,
                              CFG_LOCAL_DATA *pstLocal);

// Not the next startup file: until what runs is saved, the next start needs it.
bool IsOtherDatabase(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_FILE_NAME_LEN] = "";
    return CFG_IsDbFile(szName, pstLocal) && CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szNext, pstLocal) == CFG_OK &&
           strcmp(CMF_GetFileNameFromPath(szName), szNext) != 0;
}

// The database files beside the startup files of an area.
uint32_t DeleteDatabases(MakePath pfnMakePath, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = OwnLogicalSystem();
    char szPath[256] = "", szDir[256] = "";
    uint32_t uiRet = pfnMakePath(uiLrID, 0, ".db", szPath, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CMF_GetDirPathFromFullPath(szPath, szDir);
    if (uiRet == CFG_OK)
        uiRet = CFG_DeleteFileByPostSuffix(szDir, IsOtherDatabase, pstLocal);
    return uiRet ? Fail(uiRet, "DeleteDbFiles") : CFG_OK;
}

uint32_t Remind(const CFG_LOCAL_DATA *pstLocal)
{
    return Report(SSP_EventLog(pstLocal->ThisCid, LOG_PROTECTED, "\n"), "SSP_EventLog");
}

void RaiseAlarm(CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    SSP_Alarm(pstLocal->ThisCid, 1, 1, &stNow, CFG_ALARM_DBMS_PROTECT_NODE, 1, 0, "\n");
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, 0, 0, 0, CFG_ALARM_DBMS_PROTECT_NODE, 1);
    CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

// ---- Tables that are no business of the management network

// The base database under a name of its own, as long as it is needed.
class BaseDatabase
{
public:
    explicit BaseDatabase(CFG_LOCAL_DATA *pstLocal) : uiRet(CFG_LoadOrgBaseRdb(BASE_DATABASE, &uiDbId, pstLocal)) {}
    ~BaseDatabase()
    {
        if (uiRet)
            return;
        CMF_TPC_CloseDB(uiDbId);
        CMF_TPC_DropDB(BASE_DATABASE, 1);
    }
    BaseDatabase(const BaseDatabase &) = delete;
    BaseDatabase &operator=(const BaseDatabase &) = delete;

    uint32_t uiDbId = CFG_DB_NONE;
    const uint32_t uiRet;
};

struct Databases {
    uint32_t uiRdbId, uiMasterId, uiBaseId;
};

// The table is as it was before anybody configured anything.
uint32_t ResetTable(uint32_t uiClassId, const Databases &stDb, uint32_t uiLrID, uint32_t uiVrID,
                    CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t DEFAULTS = 1;
    if (uint32_t uiRet =
            CMF_TPC_DeleteRec(CFG_DB_NONE, stDb.uiRdbId, CMF_GetTabIdByClassId(uiClassId), nullptr, nullptr))
        return uiRet;
    MIM_CLASS_INFO stClass{};
    if (uint32_t uiRet = CMF_GetSysClassInfo(stDb.uiMasterId, uiClassId, &stClass, pstLocal))
        return uiRet;
    if (stClass.uiFlags & PLT_CLASS_SAVED) {
        const uint32_t uiRet = MIM_LIB_IdxMngSecClearByCid(stDb.uiRdbId, uiClassId, pstLocal);
        return uiRet ? uiRet : MIM_LIB_RestoreDefaultRecFromFixDb(stDb.uiBaseId, stDb.uiRdbId, &stClass, pstLocal);
    }
    const uint32_t uiRet = MIM_LIB_ResetIndexInfoForTmpTbl(stDb.uiRdbId, uiClassId, uiLrID, DEFAULTS, pstLocal);
    return uiRet
               ? uiRet
               : MIM_LIB_RestoreDefaultRecFromMastDb(stDb.uiMasterId, stDb.uiRdbId, &stClass, uiLrID, uiVrID, DEFAULTS);
}

// ---- Files

// The text of a configuration file, unpacked where it is an archive; false when there is none.
bool FindText(const char *szPath, TemporaryFolder &folder, std::string &text, CFG_LOCAL_DATA *pstLocal)
{
    text = szPath;
    if (CFG_IsCfgFile(szPath, pstLocal))
        return true;
    char szName[256] = "";
    if (!CFG_IsZipFile(szPath, pstLocal))
        return false;
    if (uint32_t uiRet = CMF_GetZipFileNameInZip(szPath, szName, sizeof(szName))) {
        Fail(uiRet, "ZipFileName");
        return false;
    }
    if (uint32_t uiRet = folder.Make()) {
        Fail(uiRet, "TimestampDir");
        return false;
    }
    text = folder.Path(szName);
    return KEL_Unzip(szPath, folder.Dir(), 0) == CFG_OK;
}

// Commits that were written behind the saved configuration would be merged into what was hidden here: other
// objects have their numbers there.
void LeaveSavedConfiguration(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFlowId = 0;
    DEP_SetCanSaveConfigPointFlag(0, pstLocal);
    uint32_t uiRet = CFG_GetDBPrivInfo(uiLrID, uiVrID, &uiFlowId, nullptr, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_SetDBPrivInfo(uiLrID, uiVrID, uiFlowId, 0, pstLocal);
    Report(uiRet, "DBPrivInfo");
}

} // namespace

bool HasOnlyManagementNetwork(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->DcnStartupMode == CFG_DCN_PROTECT || pstLocal->DcnStartupMode == CFG_DCN_DELETE;
}

bool RunsProtected(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->DcnStartupMode == CFG_DCN_PROTECT;
}

uint32_t QEB_GetDCNRestoreMode(uint32_t, uint32_t, CFG_LOCAL_DATA *)
{
    uint32_t uiMode = 0;
    if (!QEB_GetCfgRestoreMode)
        return CFG_DCN_NORMAL;
    if (uint32_t uiRet = QEB_GetCfgRestoreMode(&uiMode)) {
        CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", uiRet, 18, 160);
        CFG_DEBUG("GET_CFG_RESTORE_MODE_FAILED\r\nThe cfg restore mode is %u", 0);
        return CFG_DCN_NORMAL;
    }
    return uiMode < sizeof(MODES) ? MODES[uiMode] : static_cast<uint8_t>(CFG_DCN_NORMAL);
}

uint32_t CFG_PrepareDcnStartup(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->DcnStartupMode = static_cast<uint8_t>(QEB_GetDCNRestoreMode(uiLrID, uiVrID, pstLocal));
    switch (pstLocal->DcnStartupMode) {
    case CFG_DCN_NULL: {
        uint32_t uiRet = DeleteStartupFiles(uiLrID, uiVrID, pstLocal);
        Note("DcnNullStart", uiRet);
        return uiRet;
    }
    case CFG_DCN_PROTECT:
        Note("DcnProtectStart");
        break;
    case CFG_DCN_DELETE:
        Note("DcnDeleteStart");
        break;
    }
    return CFG_OK;
}

uint32_t CFG_ExecDcnStartup(CFG_LOCAL_DATA *pstLocal)
{
    const uint8_t ucMode = pstLocal->DcnStartupMode;
    if (ucMode == CFG_DCN_NULL || ucMode == CFG_DCN_DELETE) {
        DeleteDatabases(CFG_MakeStartupFullPath, pstLocal);
        const uint32_t uiRet = DeleteDatabases(CFG_MakeBakStartupFullPath, pstLocal);
        Note("DcnDeleteEnd", uiRet);
        return uiRet;
    }
    if (ucMode != CFG_DCN_PROTECT)
        return CFG_OK;
    if (pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_MASTER) {
        Note("SlaveDcnProtect");
        return CFG_OK;
    }
    RaiseAlarm(pstLocal);
    Remind(pstLocal);
    CFG_StartDcnProtectEventTimer(pstLocal);
    const uint32_t uiRet = CFG_StartDcnProtectTimer(pstLocal);
    Note("DcnProtectEnd", uiRet);
    return uiRet;
}

uint32_t CFG_LoadOrgBaseRdb(const char *szDbName, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (!puiDbId)
        return Fail(CFG_ERR_PARA_NULLPTR, "OrgBaseRdb");
    if (uint32_t uiRet = CFG_MakeBaseDBFullPath(szPath, sizeof(szPath), pstLocal))
        return Fail(uiRet, "MakeBaseDB");
    return Report(MIM_DRM_RestoreWholeDb(szPath, szDbName, CFG_PATH_LEN, puiDbId, PLT_RESTORE_RUNNING), "WholeBaseRdb");
}

uint32_t CFG_DeleteNonDcnTableProc(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t CLASS = 1;
    DEP_RDB_INFO stRdb{};
    std::vector<uint32_t> classes;
    Databases stDb{};
    LeaveSavedConfiguration(uiLrID, uiVrID, pstLocal);
    if (uint32_t uiRet = DEP_GetRDBInfo(uiLrID, uiVrID, &stRdb))
        return Fail(uiRet, "GetRDBInfo");
    if (uint32_t uiRet = Select(stRdb.uiDbId, CFG_TBL_NON_DCN_CLASS).All<CLASS>(classes))
        return uiRet == PLT_ERR_NOT_FOUND ? CFG_OK : Fail(uiRet, "SelectNonDcn");
    if (uint32_t uiRet = CFG_GetMasterDBID(&stDb.uiMasterId, pstLocal))
        return Fail(uiRet, "GetMasterDB");
    const BaseDatabase base(pstLocal);
    if (base.uiRet)
        return base.uiRet;
    stDb.uiRdbId = stRdb.uiDbId;
    stDb.uiBaseId = base.uiDbId;
    for (size_t n = classes.size(); n-- > 0;)
        if (uint32_t uiRet = ResetTable(classes[n], stDb, uiLrID, uiVrID, pstLocal)) {
            CFG_DEBUG("The class 0x%08x cannot be deleted, result 0x%08x.\r\n", classes[n], uiRet);
            Fail(uiRet, "DeleteNonDcn"); // the restore goes on with what is done
            break;
        }
    return CFG_OK;
}

bool CFG_IsDcnConfiguration(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    TemporaryFolder folder;
    std::string text;
    if (!szPath || !KEL_VFS_IsFileExist(szPath) || !FindText(szPath, folder, text, pstLocal))
        return false;
    const int32_t iFile = KEL_VFS_Open(text.c_str(), PLT_OPEN_READ, 0);
    if (iFile < 0)
        return false;
    char szBegin[1024] = "";
    const int32_t iLen = KEL_VFS_Read(iFile, szBegin, sizeof(szBegin) - 1);
    KEL_VFS_Close(iFile);
    const bool bDcn = iLen > 0 && strstr(szBegin, CFG_DCN_MARK);
    if (bDcn)
        Note("dcn only file");
    return bDcn;
}

// ---- The protection

uint32_t CFG_StartDcnProtectTimer(CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetSecondNow(&pstLocal->stRestore.uiDcnProtectStart, nullptr))
        return Fail(uiRet, "GetSecondNow");
    return CFG_RestartDcnProtectTimer(CFG_DCN_PROTECT_SECONDS, pstLocal);
}

uint32_t CFG_StopDcnProtectTimer(CFG_LOCAL_DATA *pstLocal)
{
    return StopTimer(pstLocal->stRestore.stDcnProtectTimer, pstLocal);
}

uint32_t CFG_RestartDcnProtectTimer(uint32_t uiSeconds, CFG_LOCAL_DATA *pstLocal)
{
    return Report(StartTimer(pstLocal->stRestore.stDcnProtectTimer, CFG_TIMER_DCN_PROTECT, 0, uiSeconds * CFG_SECOND_MS,
                             CFG_TIMER_ONCE, pstLocal),
                  "RelTimerStart");
}

uint32_t CFG_RestartDcnProtect(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->DcnStartupMode != CFG_DCN_PROTECT)
        return CFG_OK;
    uint32_t uiNow = 0;
    if (uint32_t uiRet = CFG_GetSecondNow(&uiNow, nullptr)) {
        Fail(uiRet, "GetSecondNow");
        uiNow = 0;
    }
    const uint32_t uiLeft = pstLocal->stRestore.uiDcnProtectStart - uiNow + CFG_DCN_PROTECT_SECONDS;
    if (uiLeft <= CFG_DCN_PROTECT_SECONDS) {
        Report(CFG_StartDcnProtectEventTimer(pstLocal), "StartDcn");
        return Report(CFG_RestartDcnProtectTimer(uiLeft, pstLocal), "RestartDcn");
    }
    CFG_DEBUG("CFG_RestartDcnProtect will stop a timer");
    CFG_StopDcnProtectTimer(pstLocal);
    LogTrouble(CFG_OK, "CFG_DCN_START_PROTECT_TIMEOUTLEN", pstLocal);
    WarnOnConsole(pstLocal, "dcn start protect timeout");
    return ReportSelfFailure(FAILURE_PROTECTION_OVER, CFG_OK, "dcn restart protect timeout", pstLocal);
}

uint32_t CFG_StartDcnProtectEventTimer(CFG_LOCAL_DATA *pstLocal)
{
    return Report(StartTimer(pstLocal->stRestore.stDcnEventTimer, CFG_TIMER_DCN_PROTECT_EVENT, 0, REMIND_MS,
                             CFG_TIMER_LOOP, pstLocal),
                  "RelTimerStart");
}

uint32_t CFG_DcnProtectTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_DcnProtectTimeout will stop a timer");
    CFG_StopDcnProtectTimer(pstLocal);
    LogTrouble(CFG_OK, "HA_COMFAIL_EVENT_SYS_CONFIG_RESTORE_ERR", pstLocal);
    WarnOnConsole(pstLocal, "system config restore failed");
    return ReportSelfFailure(FAILURE_PROTECTION_OVER, CFG_OK, "dcn protect timeout", pstLocal);
}

uint32_t CFG_DcnProtectEventTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    return Remind(pstLocal);
}

uint32_t CFG_QueryDcnStartupMode(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DcnMode");
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, CFG_CommMsgRecvIdGet(pstReq), CFG_MSGTRANS_TYPE_TER_RSP, ppstRsp))
        return Fail(uiRet, "CreateRsp");
    if (pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_MASTER)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "get dcn mode from slave board.");
    CFG_DCN_MODE_REC stRec{pstLocal->DcnStartupMode, 0};
    uint32_t uiNow = 0, uiRet = CMF_AddQueryRec(*ppstRsp, PLT_QUERY_COMPLETE);
    if (uiRet == CFG_OK && stRec.ucMode == CFG_DCN_PROTECT && (uiRet = CFG_GetSecondNow(&uiNow, nullptr)) == CFG_OK)
        stRec.uiSecondsLeft = pstLocal->stRestore.uiDcnProtectStart + CFG_DCN_PROTECT_SECONDS - uiNow;
    if (uiRet == CFG_OK)
        CMF_AddRec(*ppstRsp, &stRec, sizeof(stRec), CFG_CLASS_DCN_MODE);
    CMF_SetRetCode(*ppstRsp, 0, uiRet);
    return CFG_OK;
}

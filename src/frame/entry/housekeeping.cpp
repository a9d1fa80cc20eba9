#include "frame/entry/housekeeping.h"

#include <string_view>
#include <utility>

#include "checkpoint/file_name.h"
#include "debug/trace/mass_log.h"
#include "file/leftover.h"
#include "file/startup/integrity.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/peer/access_limit.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/log/mass_log.h"
#include "platform/system/board_service.h"
#include "session/new_session.h"

namespace
{

constexpr char TMP_FILE_SYSTEM[] = "/mnt/tmpfs";
constexpr uint32_t PAF_WARM_REBOOT = 0x08090009;
constexpr uint8_t SECOND_LANGUAGE = 0x08;

std::string_view TextOf(const char *szText)
{
    return szText ? szText : "";
}

std::string RootPath(const char *szBelow)
{
    char szRoot[CFG_PATH_LEN] = "";
    return QEB_GetCommonRootPath(szRoot, sizeof(szRoot)) ? "" : std::string(szRoot) + szBelow;
}

std::string BackupDataPath(const char *szBelow, CFG_LOCAL_DATA *pstLocal)
{
    char szData[CFG_PATH_LEN] = "";
    return CFG_GetBakDataPath(szData, pstLocal) ? "" : std::string(szData) + szBelow;
}

void DeleteRubbish(const std::string &pattern)
{
    if (!pattern.empty())
        CFG_DelRubbishFile(pattern.c_str());
}

void SetMode(const std::string &dir, uint32_t uiMode)
{
    if (KEL_VFS_IsDirExist(dir.c_str()))
        KEL_VFS_SetFileModeEx(dir.c_str(), uiMode);
}

// Messages that may take some minutes: the times in milliseconds after which the dead-loop
// detection warns, warns again, records the stack, and gives up.
struct SlowMessage {
    uint8_t ucIntf, ucSubIntf, ucMsgType;
    uint32_t uiGiveUpMs;
};

void AllowTime(const SlowMessage &stSlow)
{
    constexpr uint32_t COMPONENT_TYPE = 203;
    const SSP_DEADLOOP_FILTER stFilter = {stSlow.ucIntf,
                                          stSlow.ucSubIntf,
                                          stSlow.ucMsgType,
                                          COMPONENT_TYPE,
                                          1,
                                          {480000, 540000, 600000, stSlow.uiGiveUpMs}};
    SSP_DBG_DeadloopCreateFilterMsg(&stFilter);
}

// Lets the product write the default configuration, and puts it into both areas.
void TakeDefaultCfgFromProduct(const char *szMaster, const char *szBackup, CFG_LOCAL_DATA *pstLocal)
{
    char szTmp[CFG_PATH_LEN];
    if (CFG_PrepareTmpDir(szTmp, sizeof(szTmp), pstLocal))
        return;
    CFG_DeleteFile(szTmp, pstLocal);
    int32_t iFile = CMF_FOpen(szTmp, PLT_OPEN_NEW, pstLocal->stHead.pvMem, 0640);
    if (iFile < 0)
        return;
    CMF_FClose(iFile);

    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Product prepare default cfg file begin.");
    uint32_t uiRet = QEB_PrepareDefaultCfg(szTmp, 0);
    CMF_Diag(pstLocal->ThisCid, uiRet, "Product prepare default cfg file end.");
    if (uiRet == CFG_OK) {
        CMF_Diag(pstLocal->ThisCid, CFG_RefreshCfgFileHmac(0, szTmp, nullptr, pstLocal),
                 "default cfg add hmac result.");
        CMF_Diag(pstLocal->ThisCid, CMF_CopyFileWithFSync(szTmp, szMaster),
                 "Copy default cfg file to master directory.");
        if (szBackup[0])
            CMF_Diag(pstLocal->ThisCid, CMF_CopyFileWithFSync(szTmp, szBackup),
                     "Copy default cfg file to backup directory.");
    }
    CFG_DeleteFile(szTmp, pstLocal);
}

uint32_t WriteConfigInfo(const char *szPath, const CFG_LOCAL_DATA *pstLocal)
{
    constexpr std::string_view CONTENT = "isNewConfigSave:true\r\n";
    int32_t iFile = CMF_FOpen(szPath, PLT_OPEN_NEW, pstLocal->stHead.pvMem, PLT_MODE_FILE);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "FOpen");
    int32_t iWritten = CMF_FWriteBuf(iFile, CONTENT.data(), CONTENT.size());
    uint32_t uiRet = CMF_FClose(iFile);
    if (uiRet || iWritten != static_cast<int32_t>(CONTENT.size())) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_WRITE_FAIL, "[warmreboot]writeSize:%d, infoLen:%d.", iWritten,
                 static_cast<int32_t>(CONTENT.size()));
        return Fail(CFG_ERR_FILE_WRITE_FAIL, "FWrite");
    }
    return KEL_VFS_SetFileModeEx(szPath, PLT_MODE_FILE);
}

} // namespace

void CFG_InitDebugLevel(const char *szText, CMF_LOGGER *pstLogger)
{
    for (const auto &[word, uiLevel] : CFG_LOG_LEVELS) {
        if (TextOf(szText).find(word) == std::string_view::npos)
            continue;
        CMF_Logger_SetLevel(pstLogger, uiLevel);
        return;
    }
}

void CFG_InitDebugModule(const char *szText, CFG_DEBUG_MODULE *pstModule)
{
    constexpr std::pair<std::string_view, uint32_t CFG_DEBUG_MODULE::*> MODULES[] = {
        {"COMMON", &CFG_DEBUG_MODULE::uiCommon}, {"CFG", &CFG_DEBUG_MODULE::uiCfg},
        {"ECM", &CFG_DEBUG_MODULE::uiEcm},       {"ADM", &CFG_DEBUG_MODULE::uiAdm},
        {"DBMS", &CFG_DEBUG_MODULE::uiDbms},     {"APP", &CFG_DEBUG_MODULE::uiApp}};
    if (pstModule)
        for (const auto &[word, puiSwitch] : MODULES)
            if (TextOf(szText).find(word) != std::string_view::npos)
                pstModule->*puiSwitch = 1;
}

void CFG_DelRubbishFileAll(CFG_LOCAL_DATA *)
{
    char szAppdb[CFG_PATH_LEN] = "";
    if (CMF_GetMainAppdbFullPath(szAppdb) == CFG_OK)
        DeleteRubbish(std::string(szAppdb) + "*");
    DEP_ClearUninstall();
    CFG_DelTmpRollbackDir();
}

void CFG_DelRubbishFileAll2(CFG_LOCAL_DATA *pstLocal)
{
    DeleteRubbish(BackupDataPath("*", pstLocal));
    DeleteRubbish(RootPath("/data/*"));
}

void CFG_ClearAllTmpFiles(CFG_LOCAL_DATA *pstLocal)
{
    CFG_Del_Save_TempFile();
    CFG_DelLoadConfigRsltTempFile();
    CFG_DeleteModelmngTmpFolder();
    CFG_DelPreDbFile(pstLocal);
    CFG_ClearTempFileOrDir(TMP_FILE_SYSTEM, ".RollSave");
    // A standby board may be receiving them just now.
    if (IsActiveBoard(pstLocal))
        for (const char *szPart : {"transfiletemp", "transDbtemp", "transziptempfile"})
            CFG_ClearTempFileOrDir(TMP_FILE_SYSTEM, szPart);
}

void CFG_DelTmpRollbackDir(void)
{
    const uint32_t uiRack = EnvValue(PLT_ENV_RACK), uiShelf = EnvValue(PLT_ENV_SHELF),
                   uiLocation = EnvValue(PLT_ENV_LOCATION);
    char szPattern[CFG_PATH_LEN];
    snprintf_truncated_s(szPattern, sizeof(szPattern), "%s/R%02uB%02uL%u/*_rollback", TMP_FILE_SYSTEM, uiRack, uiShelf,
                         uiLocation);
    for (const FolderEntry &folder : FoldersLike(szPattern))
        CMF_DeleteDir(folder.path.c_str());
}

void CFG_DelLoadConfigRsltTempFile(void)
{
    char szDir[CFG_PATH_LEN] = "";
    if (CMF_GetTmpDirByBoard(szDir, sizeof(szDir)) == CFG_OK)
        CMF_DeleteFile((std::string(szDir) + "/load_config_*").c_str());
}

void CFG_DelPreDbFile(CFG_LOCAL_DATA *pstLocal)
{
    const std::pair<std::string, const char *> FILES[] = {
        {RootPath("/data/app/pre_config.dat"), "pre config exist in maincfcard"},
        {BackupDataPath("app/pre_config.dat", pstLocal), "pre config exist in bakcfcard"}};
    for (const auto &[path, szFound] : FILES) {
        if (path.empty() || !KEL_VFS_IsFileExist(path.c_str()))
            continue;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "%s", szFound);
        CFG_DeleteFile(path.c_str(), pstLocal);
    }
}

void CFG_ClearTempMiniSystemStartupFileDir(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb || !CFG_IsNextStartupMiniSystemMode(pstLocal))
        return;
    const std::string_view file = pstVrCb->LsStartupFile;
    char szDir[CFG_PATH_LEN] = "";
    bool bCopy = file.ends_with("/miniSystem.cfg") || file.ends_with("/miniSystem_bak.cfg");
    if (bCopy && CMF_GetDirPathFromFullPath(pstVrCb->LsStartupFile, szDir) == CFG_OK)
        CMF_DeleteDir(szDir);
}

void CFG_PrepareDefaultCfg(CFG_LOCAL_DATA *pstLocal)
{
    char szMaster[CFG_PATH_LEN] = "", szBackup[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetStartupDefaultCfgPath(szMaster, sizeof(szMaster), 0, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "CFG get default cfg file unsuccess.");
        return;
    }
    if (uint32_t uiRet = CFG_GetStartupDefaultCfgPath(szBackup, sizeof(szBackup), 1, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Get backup default cfg file directory.");
        szBackup[0] = '\0';
    }
    uint32_t uiInMaster = 0, uiInBackup = 0;
    CFG_IsStartupDefCfgExist(&uiInMaster, &uiInBackup, pstLocal);
    if (uiInMaster || uiInBackup)
        CFG_CopyDefaultCfg(szMaster, szBackup, uiInMaster, uiInBackup, pstLocal);
    else if (QEB_PrepareDefaultCfg)
        TakeDefaultCfgFromProduct(szMaster, szBackup, pstLocal);
}

uint32_t CFG_PrepareTmpDir(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    char szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szDir, sizeof(szDir)))
        return Fail(uiRet, "GetTmpDirByBoard");
    snprintf_truncated_s(szPath, uiSize, "%s/%s", szDir, "prepare_default.cfg");
    return CFG_OK;
}

void CFG_CopyDefaultCfg(const char *szMaster, const char *szBackup, uint32_t uiInMaster, uint32_t uiInBackup,
                        CFG_LOCAL_DATA *pstLocal)
{
    if (uiInMaster && uiInBackup)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Default cfg exists.");
    else if (uiInMaster && szBackup[0])
        CMF_Diag(pstLocal->ThisCid, CMF_CopyFileWithFSync(szMaster, szBackup),
                 "Copy default cfg file to slave directory.");
    else if (uiInBackup)
        CMF_Diag(pstLocal->ThisCid, CMF_CopyFileWithFSync(szBackup, szMaster),
                 "Copy default cfg file to master directory.");
}

void CFG_SetDeadloopFilterOverTime(void)
{
    CFG_SetMsgCfgiDiffDeadloop();
    CFG_SetCfgConfigFileOperMsgDeadloop();
    CFG_SetCfgRealBackupMsgDeadloop();
    CFG_SetCfgAppDBReadyNotifyMsgDeadloop();
    CFG_SetCfgStartWorkMsgDeadloop();
}

void CFG_SetMsgCfgiDiffDeadloop(void)
{
    AllowTime({1, 6, 44, 1800000});
}

void CFG_SetCfgConfigFileOperMsgDeadloop(void)
{
    AllowTime({1, 6, 22, 960000});
    AllowTime({1, 6, 6, 960000});
}

void CFG_SetCfgRealBackupMsgDeadloop(void)
{
    AllowTime({1, 9, 3, 960000});
}

void CFG_SetCfgAppDBReadyNotifyMsgDeadloop(void)
{
    AllowTime({1, 0, 7, 960000});
}

void CFG_SetCfgStartWorkMsgDeadloop(void)
{
    AllowTime({0, 0x20, 8, 960000});
}

void CFG_SubscribeMemAndCpuOvLoad(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SubscribeOvLoad(2, pstLocal);
    CFG_SubscribeOvLoad(1, pstLocal);
}

void CFG_SubscribeOvLoad(uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    const HAF_OVLOAD_SUBS stSubs = {0, uiType, 0};
    if (uint32_t uiRet = HAF_SubscribeOvLoad(pstLocal->ThisCid, 1, &stSubs))
        CMF_Diag(pstLocal->ThisCid, uiRet, "Cfg subscribeOvLoad type %u unsuccessful.", uiType);
}

void CFG_MassLogMngInit(CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_TimerMassLogSuppress_Start(pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Stop to create Cfg masslog suppress timer;");
        return;
    }
    pstLocal->hMassLog = CMF_MassLog_Mng_Init(pstLocal->ThisCid, pstLocal->CompHandle, CFG_TIMER_MASSLOG, 0);
    if (!pstLocal->hMassLog) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_MALLOC_FAILED, "Stop to create masslog mng;");
        return;
    }
    CFG_DBG_MassLog_RegistLogType(pstLocal);
    MIM_LIB_DBG_RegMimlibMassLogMng(pstLocal->hMassLog);
}

void CFG_MassLogMngDestory(CFG_LOCAL_DATA *pstLocal)
{
    MIM_LIB_DBG_RegMimlibMassLogMng(nullptr);
    if (pstLocal->hMassLog)
        CMF_MassLog_Mng_Destroy(pstLocal->hMassLog);
    pstLocal->hMassLog = nullptr;
    CFG_TimerMassLogSuppress_Destroy(pstLocal);
}

uint32_t CFG_TimerMassLogSuppress_Start(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t PERIOD_MS = 30000;
    CFG_TIMER &stTimer = pstLocal->stMassLogTimer;
    stTimer.stPara.uiEvt = CFG_TIMER_MASSLOG;
    stTimer.stPara.ullOwner = 0;
    return CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, PERIOD_MS, &stTimer.stPara, 0, 0, CFG_TIMER_LOOP,
                             pstLocal);
}

uint32_t CFG_TimerMassLogSuppress_Destroy(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stMassLogTimer;
    stTimer.stPara.ullOwner = 0;
    return CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
}

uint32_t CFG_LoadUserData(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLanguage = (pstLocal->stPolicy.ucFlags73 & SECOND_LANGUAGE) ? 1 : 0;
    uint32_t uiRet = SMP_LoadUserDefDataResFile("../reslink/cli/sys_user_data.cmd", pstLocal->ThisCid, uiLanguage);
    if (uiRet) {
        Fail(uiRet, "LoadUserdata");
        CMF_Diag(pstLocal->ThisCid, uiRet, "Cfg Load user data wrong(lantype:%u, cid:0x%08x)", uiLanguage,
                 pstLocal->ThisCid);
    }
    return uiRet;
}

uint32_t CFG_SetAppdbPathMod(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiStays = 0;
    CFG_GetCfgPolicyByType(&uiStays, CFG_POLICY_APPDB_MODE_STAYS, pstLocal);
    if (uiStays == 1)
        return CFG_OK;
    char szAppdb[CFG_PATH_LEN] = "";
    if (CMF_GetMainAppdbFullPath(szAppdb) == CFG_OK)
        SetMode(szAppdb, 0770);
    SetMode(BackupDataPath("", pstLocal), 0770);
    return CFG_OK;
}

uint32_t CFG_SetMiniSystemPathMod(void)
{
    SetMode(RootPath("/data/minisystem"), 0750);
    return CFG_OK;
}

uint32_t CFG_CreateConfigInfoFile(CFG_LOCAL_DATA *pstLocal)
{
    constexpr char DIR[] = "/opt/qebsys/var/tmp", FILE_NAME[] = "/opt/qebsys/var/tmp/config_info.ini";
    uint32_t uiWarmReboot = 0;
    if (uint32_t uiRet = CFG_GetSpecPafVal(pstLocal, PAF_WARM_REBOOT, &uiWarmReboot))
        return Fail(uiRet, "GetCurVal");
    if (!uiWarmReboot) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[warmreboot]The device is not support warm reboot.");
        return CFG_OK;
    }
    if (uint32_t uiRet = CMF_KEL_VFS_CreateDir(DIR, 0750)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "[warmreboot]Create tmp directory unsuccessful.");
        return Fail(uiRet, "makeTmp");
    }
    CFG_DeleteFile(FILE_NAME, pstLocal);
    if (uint32_t uiRet = WriteConfigInfo(FILE_NAME, pstLocal))
        return uiRet;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[warmreboot]Create config info file successful.");
    return CFG_OK;
}

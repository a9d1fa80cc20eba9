#include "file/startup/mini_system.h"

#include "debug/alarm/active_alarm.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/log/alarm.h"
#include "platform/system/protected_file.h"

namespace
{

// What a copy is called, and how its making is reported.
struct Area {
    const char *szCopy, *szNoFolder, *szResult;
};
constexpr Area MAIN{"miniSystem.cfg", "GetMiniTmpDirRet", "[minisystem] make mini-system full path result."};
constexpr Area BACKUP{"miniSystem_bak.cfg", "GetBakMiniTmpDir", "[minisystem] make bak mini-system full path result."};

uint32_t MainFile(char *szPath)
{
    char szRoot[CFG_PATH_LEN];
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return uiRet;
    snprintf_truncated_s(szPath, CFG_PATH_LEN, "%s/%s/%s", szRoot, "data/minisystem", CFG_FILE_MINI_SYSTEM);
    return CFG_OK;
}

uint32_t BackupFile(char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szData[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetBakDataPath(szData, pstLocal))
        return uiRet;
    snprintf_truncated_s(szPath, CFG_PATH_LEN, "%s/%s/%s", szData, "minisystem", CFG_FILE_MINI_SYSTEM);
    return CFG_OK;
}

// The restore reads a copy, which may be changed on its way and can be deleted. The folder stays
// with it.
uint32_t HandOutCopy(const char *szFile, const Area &stArea, char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN], szNew[CFG_PATH_LEN];
    if (uint32_t uiRet = CMF_GetTimestampDir(szDir, sizeof(szDir)))
        return Fail(uiRet, stArea.szNoFolder);
    snprintf_truncated_s(szNew, sizeof(szNew), "%s%s", szDir, stArea.szCopy);
    CFG_UndoProtectFile(szFile, pstLocal);
    uint32_t uiRet = CMF_CopyFile(szFile, szNew);
    CFG_ProtectFile(szFile, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "%s", stArea.szResult);
    if (uiRet) {
        CMF_DeleteDir(szDir);
        return Fail(uiRet, "MiniCpy");
    }
    strcpy_s(szPath, CFG_PATH_LEN, szNew);
    strcpy_s(szName, CFG_FILE_NAME_LEN, stArea.szCopy);
    return CFG_OK;
}

} // namespace

uint32_t CFG_MakeStartupFullPathByMode(uint32_t uiLrID, uint32_t uiVrID, char *szName, char *szPath,
                                       CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsNextStartupMiniSystemMode(pstLocal)
               ? CFG_MakeMiniSystemStartupFullPath(szName, szPath, pstLocal)
               : CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal);
}

uint32_t CFG_MakeBakStartupFullPathByMode(uint32_t uiLrID, uint32_t uiVrID, char *szName, char *szPath,
                                          CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsNextStartupMiniSystemMode(pstLocal)
               ? CFG_MakeBakMiniSystemStartupFullPath(szName, szPath, pstLocal)
               : CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal);
}

uint32_t CFG_MakeMiniSystemStartupFullPath(char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (*szName == '/')
        return strcpy_s(szPath, CFG_PATH_LEN, szName) ? Fail(CFG_ERR_PATHNAME_TOO_LONG, "MiniCpy") : CFG_OK;
    char szFile[CFG_PATH_LEN];
    if (uint32_t uiRet = MainFile(szFile))
        return Fail(uiRet, "MiniMainPath");
    if (!KEL_VFS_IsFileExist(szFile)) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_NOT_EXIST, "miniSystem.conf is not exist.");
        return CFG_ERR_FILE_NOT_EXIST;
    }
    return HandOutCopy(szFile, MAIN, szName, szPath, pstLocal);
}

uint32_t CFG_MakeBakMiniSystemStartupFullPath(char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (*szName == '/')
        return strcpy_s(szPath, CFG_PATH_LEN, szName) ? Fail(CFG_ERR_PATHNAME_TOO_LONG, "MiniBakCpy") : CFG_OK;
    char szFile[CFG_PATH_LEN];
    if (uint32_t uiRet = BackupFile(szFile, pstLocal))
        return Fail(uiRet, "MiniBakPath");
    if (!KEL_VFS_IsFileExist(szFile)) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_NOT_EXIST, "miniSystem.conf is not exist in bak.");
        return CFG_ERR_FILE_NOT_EXIST;
    }
    if (uint32_t uiRet = HandOutCopy(szFile, BACKUP, szName, szPath, pstLocal))
        return uiRet;
    CFG_SynMiniSystemStartup2MainArea(szFile, pstLocal);
    return CFG_OK;
}

uint32_t CFG_SynMiniSystemStartup2MainArea(const char *szBackupPath, CFG_LOCAL_DATA *pstLocal)
{
    char szFile[CFG_PATH_LEN];
    if (uint32_t uiRet = MainFile(szFile))
        return Fail(uiRet, "MiniMainPath");
    if (KEL_VFS_IsFileExist(szFile))
        return CFG_OK;
    char szDir[CFG_PATH_LEN];
    if (CMF_GetDirPathFromFullPath(szFile, szDir) == CFG_OK)
        KEL_CreateDir(szDir);
    uint32_t uiRet = PLT_CopyOver(szBackupPath, szFile, PLT_FILE_PROTECT); // the lost one's protection may be left;
    CMF_Diag(pstLocal->ThisCid, uiRet, "copy bak area path to main area path.");
    return uiRet;
}

uint32_t CFG_GenerateMiniSystemConfigRecoveryAlarm(CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsNextStartupMiniSystemMode(pstLocal))
        return CFG_OK;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    SSP_Alarm(pstLocal->ThisCid, 1, CFG_ALARM_SEVERITY, &stNow, CFG_ALARM_MINI_SYSTEM, 0, 0, "");
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "cfg generate mini-system config recovery alarm.");
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, 0, 0, 0, CFG_ALARM_MINI_SYSTEM, CFG_ALARM_SEVERITY);
    return CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

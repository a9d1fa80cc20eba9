#include <cstdlib>

#include "debug/alarm/active_alarm.h"
#include "debug/registration.h"
#include "file/configuration_file.h"
#include "file/startup/integrity.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/log/alarm.h"

namespace
{

constexpr uint32_t EVENT_STARTUP = 0x0815110F, EVENT_RESTORE = 0x08151110;
constexpr uint8_t ROLE_ACTIVE = 0;

constexpr bool IsWrongCode(uint32_t uiCheckRet)
{
    return uiCheckRet == DEP_HMAC_TEXT_WRONG || uiCheckRet == DEP_HMAC_DATABASE_WRONG ||
           uiCheckRet == DEP_HMAC_BOTH_WRONG || uiCheckRet == CFG_HMAC_DEF_CFG_WRONG;
}

QEB_HARD_INFO Board()
{
    QEB_HARD_INFO stBoard{};
    Report(QEB_GetHard_Info(&stBoard), "DEVINFOERR");
    return stBoard;
}

// A file that was chosen in the boot menu is known to be another one.
bool IsAlarmWanted(uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal)
{
    if (uiVrID != 0)
        return true;
    const char *szStatus = getenv("SET_CFG_FILE_STATUS");
    const bool bWanted = CFG_GetCrtlBSetStartupFileFlag() != 0;
    if (!szStatus)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[HMAC]SET_CFG_FILE_STATUS is null, will report alarm.");
    else if (bWanted)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[HMAC]SET_CFG_FILE_STATUS != 1[%s], will report alarm.", szStatus);
    else
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[HMAC]SET_CFG_FILE_STATUS = 1, will not report alarm.");
    return bWanted;
}

} // namespace

uint32_t CFG_GetCrtlBSetStartupFileFlag(void)
{
    const char *szStatus = getenv("SET_CFG_FILE_STATUS");
    return szStatus && strcmp(szStatus, "1") == 0 ? 0 : 1;
}

uint32_t CFG_GenerateAlarmByHmacChkRes(uint32_t uiVrID, uint32_t uiCheckRet, uint32_t uiStartup,
                                       CFG_LOCAL_DATA *pstLocal)
{
    if (!DEP_NeedHmacChk() || pstLocal->stBackupCb.HaRole != ROLE_ACTIVE || !IsWrongCode(uiCheckRet))
        return CFG_OK;
    if (uiStartup) {
        const uint32_t uiRet = SSP_EventLog(pstLocal->ThisCid, EVENT_STARTUP, "%_VSID", uiVrID);
        CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]CFG reported [vs %d] startup event.", uiVrID);
        return CFG_OK;
    }
    const uint32_t uiReason = uiCheckRet == CFG_HMAC_DEF_CFG_WRONG ? CFG_INTEGRITY_DEF_CFG : CFG_INTEGRITY_STARTUP;
    const uint32_t uiRet = SSP_EventLog(pstLocal->ThisCid, EVENT_RESTORE, "%_T_4%_VSID", &uiReason, uiVrID);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]CFG reported [vs %d] restore event.", uiVrID);
    if (IsAlarmWanted(uiVrID, pstLocal))
        CFG_ReportStartupIntegrityFailAlarm(uiVrID, uiReason, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ReportStartupIntegrityFailAlarm(uint32_t uiVrID, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    const QEB_HARD_INFO stBoard = Board();
    const uint32_t uiRet = SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_RAISE, CFG_ALARM_SEVERITY, &stNow,
                                     CFG_ALARM_STARTUP_INTEGRITY, 0, 0, "%_T_4%_VSID", &uiReason, uiVrID);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]CFG reported [vs %d] alm start.", uiVrID);
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, uiVrID, uiReason, stBoard.usBoardId, stBoard.usChassisId,
                          CFG_ALARM_STARTUP_INTEGRITY, CFG_ALARM_SEVERITY);
    return CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

uint32_t CFG_DeleteStartupIntegrityFailAlarm(uint32_t uiVrID, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ACTIVE_ALARM *pstAlarm =
        CFG_ActiveAlarmGet(uiVrID, CFG_ALARM_STARTUP_INTEGRITY, Board().usBoardId, 0, uiReason, pstLocal);
    if (!pstAlarm)
        return CFG_OK;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    const uint32_t uiRet = SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_CLEAR, CFG_ALARM_SEVERITY, &stNow,
                                     CFG_ALARM_STARTUP_INTEGRITY, 0, 0, "%_T_4%_VSID", &uiReason, uiVrID);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]CFG reported [vs %d] alm end.", uiVrID);
    return CFG_ActiveAlarmDelete(uiVrID, CFG_ALARM_STARTUP_INTEGRITY, uiReason, pstLocal);
}

// ---- The display of the default configuration ----------------------------------------------------

uint32_t CFG_GetStartupDefaultCfg(char *szPath, uint32_t uiSize)
{
    char szRoot[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "GetCommonRoot");
    return snprintf_s(szPath, uiSize, uiSize - 1, "%s/%s%s", szRoot, "data/", "startup_default.conf") < 0
               ? Fail(CFG_ERR_PATHNAME_TOO_LONG, "DefaultCfgPath")
               : CFG_OK;
}

uint32_t CFG_DBG_MirrorDebugInfo(uint32_t, void *pOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    constexpr char LINE[] = "\r\n------------------------------------------------------------------------------\r\n";
    if (!pfnPrint)
        return Fail(CFG_ERR_PARA_NULLPTR, "MirrorDebugInfo");
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetStartupDefaultCfg(szPath, sizeof(szPath)))
        return uiRet;
    const bool bExists = KEL_VFS_IsFileExist(szPath);
    pfnPrint(CFG_DBG_PHASE_BODY, pOutput, "%s Startup default-configuration file summary info :\r\n", LINE);
    pfnPrint(CFG_DBG_PHASE_BODY, pOutput, " Setting state : %s\r\n", bExists ? "true" : "false");
    if (bExists) {
        DEP_HMAC_RES stRes{};
        const uint32_t uiRet = CFG_ChkCfgFileHmac(szPath, sizeof(szPath), &stRes, g_pstCfgThis);
        DEP_ClearHmacRecalRes(&stRes);
        pfnPrint(CFG_DBG_PHASE_BODY, pOutput, " File size : %d\r\n", KEL_VFS_FileLength(szPath));
        pfnPrint(CFG_DBG_PHASE_BODY, pOutput, " File hmac check result : %s\r\n",
                 uiRet == DEP_HMAC_NONE ? "Not exist!" : (uiRet ? "Fail!" : "Success!"));
    }
    pfnPrint(CFG_DBG_PHASE_BODY, pOutput, "%s", LINE);
    return CFG_OK;
}

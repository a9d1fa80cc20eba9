/*
 * Compares the running configuration with the next startup file at each expiry of a looping timer
 * and reacts to the result. If the two agree, it asks for a verification of the boards; if not, it
 * traces the file and sets up a few forced automatic saves. The state in the local data links the
 * steps: uiCheckRunning marks a check under way, and CFG_SetDBRecoveryAutoSave needs that mark
 * before it turns it into uiRecoveryFlag and a count. CFG_UpdateDBRecoveryAutoSave counts down,
 * and CFG_DBRecoveryAutoSaveParaInit clears it all.
 */
#include "file/local_backup/backup_check.h"

#include "backup/batch/batch.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/verification/verification.h"
#include "platform/system/board.h"
#include "platform/system/startup.h"
#include "restore/board_state.h"
#include "restore/dcn.h"

namespace
{

constexpr uint32_t CHECK_MS = 172800000; // 48 hours

CFG_DB_BAKCHK_STATE &StateOf(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stFile.stBackupCheck;
}

// What the next startup file is, for whoever looks into the difference.
void DescribeStartupFile(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = OwnLogicalSystem(), uiCrc = 0;
    char szName[CFG_FILE_NAME_LEN] = "", szPath[CFG_PATH_LEN] = "";
    Report(CFG_GetNextStartupFile(uiLrID, 0, szName, pstLocal), "GetNextStartup");
    // The name stays empty when it could not be read; there is then no file to describe.
    if (!*szName)
        return;
    Report(CFG_CalculateCfgFileCRCCode(uiLrID, 0, szName, &uiCrc, pstLocal), "GetCfgFileCRC");
    Report(CFG_NextStartUpFile_GetFullPath(uiLrID, 0, szPath, pstLocal), "GetFileFullPath");
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[DBBakChk]RDBNotSame2NextStartupFile: %s, CRC : %u, size : %u(Byte)", szName,
             uiCrc, KEL_VFS_FileLength(szPath));
}

} // namespace

// ---- The check -----------------------------------------------------------------------------------------

uint32_t CFG_StartDBBackupCheckTimer(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiPolicy = 0;
    // No policy, a policy of 0 or a standby board means no check, and the caller sees CFG_OK as if
    // the timer ran.
    if (CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_CHECK_BACKUP, pstLocal) || !uiPolicy || !IsActiveBoard(pstLocal))
        return CFG_OK;
    return StartTimer(StateOf(pstLocal).stTimer, CFG_TIMER_DB_BACKUP_CHECK, TimerOwnerOf(pstLocal), CHECK_MS,
                      CFG_TIMER_LOOP, pstLocal);
}

uint32_t CFG_StopDBBackupCheckTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = StateOf(pstLocal).stTimer;
    StopTimer(stTimer, pstLocal);
    stTimer.stPara.ullOwner = 0;
    stTimer.stPara.uiEvt = CFG_TIMER_END;
    stTimer.hTimer = 0;
    return CFG_OK;
}

uint32_t CFG_DBBackupCheckTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_CheckBackupDBCond(pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[DBBakChk] CanNotDoDbBackupCheck");
        return CFG_OK;
    }
    // Set before the comparison, because CFG_SetDBRecoveryAutoSave does nothing but return 1 while
    // no check is marked.
    CFG_SetBakupDBCheckStatus(pstLocal);
    if (CFG_IsRDBSame2NextStartupFile(pstLocal)) {
        const uint32_t uiRet = CFG_DBBackupStartupFileVerify(pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "[DBBakChk] StartupFileVerify");
        // A verification that could not start will report no end, so the mark is taken back here;
        // one that has started keeps it for whoever handles its result.
        if (Report(uiRet, "StartupVerify"))
            EndBackupCheck(pstLocal);
        return CFG_OK;
    }
    DescribeStartupFile(pstLocal);
    Report(CFG_SetDBRecoveryAutoSave(pstLocal), "ForceAutoSave");
    return CFG_OK;
}

bool CFG_CheckBackupDBCond(CFG_LOCAL_DATA *pstLocal)
{
    // The first condition that holds decides, so the trace names one reason even if several apply.
    const char *szWhyNot = CFG_IsIssuProcessing(pstLocal)                ? "[DBBakChk] IssuProcessing"
                           : CFG_IsCurStartupMiniSystemMode(pstLocal)    ? "[DBBakChk] CurrStartupMiniSystemMode"
                           : CFG_IsNextStartupMiniSystemMode(pstLocal)   ? "[DBBakChk] NextStartupMiniSystemMode"
                           : CFG_IsDeleteConfigDataState(pstLocal)       ? "[DBBakChk] IsDeleteConfigDataState"
                           : pstLocal->DcnStartupMode == CFG_DCN_PROTECT ? "[DBBakChk] IsDcnProtectMode"
                                                                         : nullptr;
    if (szWhyNot)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "%s", szWhyNot);
    return !szWhyNot;
}

uint32_t CFG_DBBackupStartupFileVerify(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (!IsActiveBoard(pstLocal))
        return CFG_ERR_COMPMSG_INVALID;
    CFG_MSVERIFY_CB *pstVerify = pstLocal->pstMsVerify;
    if (!pstVerify) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_PARA_NULLPTR, "[MSVERIFY]Invalid local data");
        return CFG_ERR_PARA_NULLPTR;
    }
    if (CFG_IsMsVerifyTransProcessing(pstLocal)) {
        CFG_DEBUG("[MSVERIFY]Is processing, return[%u]", CFG_ERR_EXISIT_ANOTHER_OPERATION);
        return CFG_ERR_EXISIT_ANOTHER_OPERATION;
    }
    // Written after the test that no verification is running, so that the values of a running one
    // are not overwritten.
    pstVerify->uiInfocode = 0;
    pstVerify->uiVerifyType = CFG_MSVERIFY_AUTOMATIC;
    return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_AUTO_FILE, pstVerify, nullptr);
}

// ---- Forced saves ----------------------------------------------------------------------------------------

uint32_t CFG_IsInBakupDBCheckStatus(CFG_LOCAL_DATA *pstLocal)
{
    return StateOf(pstLocal).uiCheckRunning;
}

void CFG_SetBakupDBCheckStatus(CFG_LOCAL_DATA *pstLocal)
{
    StateOf(pstLocal).uiCheckRunning = 1;
}

void EndBackupCheck(CFG_LOCAL_DATA *pstLocal)
{
    StateOf(pstLocal).uiCheckRunning = 0;
}

uint32_t CFG_GetDBRecoveryAutoSaveFlag(CFG_LOCAL_DATA *pstLocal)
{
    return StateOf(pstLocal).uiRecoveryFlag;
}

// The flag outlives the count: the updates take the count from 3 to 2, 1 and 0, and then this is
// false, while CFG_GetDBRecoveryAutoSaveFlag still gives 1 until the state is cleared.
bool CFG_IsDBRecoveryAutoSaveNotEnd(CFG_LOCAL_DATA *pstLocal)
{
    return StateOf(pstLocal).uiRecoveryFlag && StateOf(pstLocal).uiForcedLeft;
}

uint32_t CFG_SetDBRecoveryAutoSave(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NO_CHECK = 1;
    CFG_DB_BAKCHK_STATE &stState = StateOf(pstLocal);
    if (!stState.uiCheckRunning)
        return NO_CHECK;
    // The mark is used up here, so a second call for the same check returns 1 and can't refill the
    // count.
    stState.uiCheckRunning = 0;
    stState.uiRecoveryFlag = 1;
    stState.uiForcedLeft = CFG_DB_FORCED_SAVES;
    return CFG_OK;
}

uint32_t CFG_UpdateDBRecoveryAutoSave(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NOT_FORCED = 1;
    CFG_DB_BAKCHK_STATE &stState = StateOf(pstLocal);
    if (!stState.uiRecoveryFlag)
        return NOT_FORCED;
    // At 0 the count stays there instead of wrapping round, and the call still returns CFG_OK as
    // long as the flag is set.
    if (stState.uiForcedLeft)
        --stState.uiForcedLeft;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[DBBakChk] DoNextForceAutoSave cnt:%u", stState.uiForcedLeft);
    return CFG_OK;
}

uint32_t CFG_DBRecoveryAutoSaveParaInit(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DB_BAKCHK_STATE &stState = StateOf(pstLocal);
    stState.uiCheckRunning = stState.uiRecoveryFlag = stState.uiForcedLeft = 0;
    return CFG_OK;
}

bool CFG_IsCurStartupMiniSystemMode(CFG_LOCAL_DATA *pstLocal)
{
    char szMode[128] = "";
    // A mode that can't be read counts as not being the mini system, so it does not hold back the
    // check.
    return CFG_GetCurrStartupMode(szMode, pstLocal) == CFG_OK && strcmp(szMode, CFG_MINI_SYSTEM_NAME) == 0;
}

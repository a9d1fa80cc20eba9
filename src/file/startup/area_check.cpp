/*
 * On the master board, a tick counter decides when a round is due, and one pending flag for each
 * file type holds the request until its check returns CFG_OK. A check turns the recorded name into
 * a main and a backup path and reduces both copies to valid flags. ExecMasterAndBackupAction then
 * picks the copy direction from these flags and raises or clears the alarm. Values in stVerifyMock
 * can replace the results along the way, so a flag need not reflect what is on the disk.
 */
#include "file/startup/area_check.h"

#include "backup/backup_cb.h"
#include "debug/alarm/active_alarm.h"
#include "file/configuration_file.h"
#include "file/save/save_completion.h"
#include "file/startup/integrity.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "restore/database/adaptation_file.h"
#include "restore/database/adaptation_file_check.h"

// Indexed by CFG_AREA_FILE_KIND, so the order must follow that enum.
const char *const g_fileTypeMode[5] = {"default", "startup", "next startup cfg", "next startup paf", "invalid"};

namespace
{

constexpr uint32_t RETRY_MS = 500;

const char *KindName(uint32_t uiKind)
{
    // Kinds of 4 and above share the last entry, so kind 7 reads index 4 and the array is not
    // overrun.
    return g_fileTypeMode[uiKind < CFG_AREA_FILE_INVALID ? uiKind : uint32_t{CFG_AREA_FILE_INVALID}];
}

// A tester's word in place of the truth.
void Mock(uint32_t uiOverride, uint32_t *puiFlag)
{
    // 0 keeps the real result, 1 forces the flag to 1, and other values such as 2 force it to 0.
    if (uiOverride)
        *puiFlag = uiOverride == 1;
}

uint32_t Copy(const CFG_AREA_CHECK &stCheck, CFG_LOCAL_DATA *pstLocal)
{
    // Only the two paths change places between the directions; uiCopy must be set before this is
    // called.
    const bool bToBackup = stCheck.uiCopy == CFG_AREA_COPY_TO_BACKUP;
    const uint32_t uiRet =
        CFG_SynStartup2PeerHome(stCheck.uiLrID, stCheck.uiVrID, bToBackup ? stCheck.szMainPath : stCheck.szBackupPath,
                                bToBackup ? stCheck.szBackupPath : stCheck.szMainPath, pstLocal);
    // The mocked failure is applied after the real copy has run, so the target may be renewed
    // although an error is returned.
    return pstLocal->stVerifyMock.uiCopyFails == 1 ? CFG_ERR_FILE_COPY_FAIL : uiRet;
}

} // namespace

// ---- When to check ---------------------------------------------------------------------------------

uint32_t CFG_DetectMasterAndBackupFileVerify(CFG_LOCAL_DATA *pstLocal)
{
    CFG_FILE_LOCAL &stFile = pstLocal->stFile;
    uint32_t uiPolicy = 0;
    // A policy that can't be read counts as switched off. The tick stands still in these cases,
    // and requests already pending stay pending.
    if (pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_MASTER ||
        CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_CHECK_AREAS, pstLocal) || uiPolicy == 0)
        return CFG_OK;
    // A mocked period of 0 falls back to the constant, which also keeps a zero out of the modulo
    // below.
    const uint32_t uiPeriod = pstLocal->stVerifyMock.uiPeriod ? pstLocal->stVerifyMock.uiPeriod : CFG_VERIFY_PERIOD;
    // The counter rises before the test: with a period of 3 the rounds fall due at ticks 3, 6 and
    // 9, counted from 0.
    if (++stFile.uiCheckTick % uiPeriod == 0)
        stFile.uiCheckCfgPending = stFile.uiCheckPafPending = 1;
    // A busy system leaves the flag set, so the next tick tries again instead of waiting a whole
    // period. A copy that failed does not: it shows in the alarm, the result is still CFG_OK, and
    // the next try comes with the next period.
    if (stFile.uiCheckCfgPending && CFG_ExecMasterAndBackupCfgFileVerify(pstLocal) == CFG_OK)
        stFile.uiCheckCfgPending = 0;
    if (stFile.uiCheckPafPending && CFG_ExecMasterAndBackupPafFileVerify(pstLocal) == CFG_OK)
        stFile.uiCheckPafPending = 0;
    return CFG_OK;
}

uint32_t CFG_ExecMasterAndBackupCfgFileVerify(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSaving = 0;
    DEP_GetDoingSaveOpFlag(OwnLogicalSystem(), 0, &uiSaving);
    if (uiSaving || IsSaveRunning(pstLocal)) { // the save thread renews the copies, too
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_SYSTEM_BUSY,
                 "system is busy in saving cfg file, master backup next cfg file verify is canceled.");
        return CFG_ERR_SYSTEM_BUSY;
    }
    // The results are not collected, so trouble in one virtual system does not keep the others
    // from being checked.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        CFG_ExecMasterAndBackupCfgFileVerifyByVs(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ExecMasterAndBackupCfgFileVerifyByVs(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal)) {
        Fail(uiRet, "GetNextStartup");
        // Drops whatever the failed call may have left in the buffer; the check below then treats
        // it as no file being set.
        szName[0] = '\0';
    }
    return CFG_ExecMasterAndBackupVerify(uiLrID, uiVrID, szName, CFG_AREA_FILE_NEXT_CFG, pstLocal);
}

uint32_t CFG_ExecMasterAndBackupPafFileVerify(CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupPaf(szName, pstLocal)) {
        Fail(uiRet, "GetNextStartupPaf");
        szName[0] = '\0';
    }
    // The adaptation file is checked once, under virtual system 0, and its alarm is kept there
    // too.
    return CFG_ExecMasterAndBackupVerify(OwnLogicalSystem(), 0, szName, CFG_AREA_FILE_NEXT_PAF, pstLocal);
}

// ---- One file ----------------------------------------------------------------------------------------

uint32_t CFG_ExecMasterAndBackupVerify(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t uiKind,
                                       CFG_LOCAL_DATA *pstLocal)
{
    // With no file set there is nothing that could be damaged, so an older alarm is withdrawn and
    // no copy is made.
    if (!*szName) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MasterBackupVerify] clear next startup file alarm [%s].",
                 KindName(uiKind));
        CFG_DeleteStartupIntegrityFailAlarm(uiVrID, uiKind, pstLocal);
        return CFG_OK;
    }
    CFG_AREA_CHECK stCheck{.uiLrID = uiLrID, .uiVrID = uiVrID, .uiKind = uiKind};
    // All start at 1 because the integrity check leaves its flag alone for a kind it doesn't know,
    // and uiBackupValid is not set when there is no backup path.
    uint32_t uiMainValid = 1, uiBackupValid = 1, uiBackupPresent = 1;
    Report(CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, stCheck.szMainPath, pstLocal), "MakeStartupPath");
    CFG_CheckStartupIntegrity(uiKind, szName, stCheck.szMainPath, &uiMainValid, pstLocal);
    CFG_MockStartupIntegrity(uiKind, 0, &uiMainValid, pstLocal);
    // This is about the path, not the file. A file missing from an existing backup area keeps
    // uiBackupPresent at 1 and gets uiBackupValid 0, so it is supplied from the main area.
    if (CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szName, stCheck.szBackupPath, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MasterBackupVerify] backup path is not valid [%s].",
                 stCheck.szBackupPath);
        uiBackupPresent = 0;
    } else {
        CFG_CheckStartupIntegrity(uiKind, szName, stCheck.szBackupPath, &uiBackupValid, pstLocal);
        CFG_MockStartupIntegrity(uiKind, 1, &uiBackupValid, pstLocal);
        // Both copies passed, so the better one has to be found. If main scores 1 and backup 2,
        // uiMainValid becomes 0 and the backup is copied over main; on a tie main stays the
        // source.
        if (uiKind == CFG_AREA_FILE_NEXT_CFG && uiMainValid && uiBackupValid)
            uiMainValid = SoundnessOf(stCheck.szMainPath, pstLocal) >= SoundnessOf(stCheck.szBackupPath, pstLocal);
    }
    // Comes last, so it changes only what the action sees; the backup copy has already been
    // judged.
    CFG_MockBackupPathExit(&uiBackupPresent, pstLocal);
    return ExecMasterAndBackupAction(&stCheck, uiMainValid, uiBackupValid, uiBackupPresent, pstLocal);
}

uint32_t ExecMasterAndBackupAction(CFG_AREA_CHECK *pstCheck, uint32_t uiMainValid, uint32_t uiBackupValid,
                                   uint32_t uiBackupPresent, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    // Without a backup area nothing can be copied, and the main copy alone decides about the
    // alarm.
    if (!uiBackupPresent) {
        uiRet = uiMainValid == 1 ? CFG_OK : CFG_ERR_FILE_INVALIDATA;
    } else if (uiMainValid == 1 || uiBackupValid == 1) {
        // A valid main copy wins: flags 1/1 and 1/0 copy to the backup, 0/1 copies to main. With
        // 1/1 the backup is thus rewritten in each round.
        pstCheck->uiCopy = uiMainValid == 1 ? CFG_AREA_COPY_TO_BACKUP : CFG_AREA_COPY_TO_MAIN;
        uiRet = CFG_SynStartup2PeerHomeByFailTry(pstCheck, pstLocal);
    } else {
        // Neither copy may overwrite the other when both are bad.
        uiRet = CFG_ERR_FILE_INVALIDATA;
    }
    CMF_Diag(pstLocal->ThisCid, uiRet,
             "[MasterBackupVerify] %s next startup file alarm [%s], Backup[%d], masterValid[%d],backupValid[%d].",
             uiRet ? "report" : "clear", KindName(pstCheck->uiKind), uiBackupPresent, uiMainValid, uiBackupValid);
    // A repair that worked clears the alarm in the same round, even though one of the flags was 0.
    if (uiRet)
        CFG_ReportStartupIntegrityFailAlarm(pstCheck->uiVrID, pstCheck->uiKind, pstLocal);
    else
        CFG_DeleteStartupIntegrityFailAlarm(pstCheck->uiVrID, pstCheck->uiKind, pstLocal);
    return CFG_OK;
}

uint32_t CFG_SynStartup2PeerHomeByFailTry(const CFG_AREA_CHECK *pstCheck, CFG_LOCAL_DATA *pstLocal)
{
    constexpr const char *DIRECTION[] = {"next startup file copy from mater to backup",
                                         "next startup file copy from backup to mater"};
    constexpr uint32_t TRIES = 2;
    const char *szDirection = DIRECTION[pstCheck->uiCopy == CFG_AREA_COPY_TO_MAIN];
    uint32_t uiRet = CFG_OK;
    for (uint32_t i = 0; i < TRIES; ++i) {
        uiRet = Copy(*pstCheck, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MasterBackupVerify] %s: %s [%s].", uiRet ? "failed" : "sucess",
                 szDirection, KindName(pstCheck->uiKind));
        if (uiRet == CFG_OK)
            break;
        // Also waits after the last try, so two failures hold up the calling task for about a
        // second.
        KEL_TaskDelay(RETRY_MS);
    }
    return uiRet;
}

// ---- One copy ------------------------------------------------------------------------------------------

bool CFG_CheckStartupIntegrity(uint32_t uiKind, const char *szName, const char *szPath, uint32_t *puiValid,
                               CFG_LOCAL_DATA *pstLocal)
{
    // A missing file counts as an invalid copy, which lets the other area replace it.
    if (!KEL_VFS_IsFileExist(szPath)) {
        *puiValid = 0;
        return false;
    }
    if (uiKind == CFG_AREA_FILE_NEXT_PAF)
        *puiValid = CFG_CheckStartupIntegrityByPafFile(szName, szPath, pstLocal);
    else if (uiKind == CFG_AREA_FILE_NEXT_CFG)
        *puiValid = CFG_CheckStartupIntegrityByCfgFile(szName, szPath, pstLocal);
    return true;
}

bool CFG_CheckStartupIntegrityByCfgFile(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // Where no HMAC check is needed, the existence test made by the caller is enough.
    if (!DEP_NeedHmacChk())
        return true;
    const uint32_t uiRet = CFG_ChkStartupFileHmacByFileName(szName, szPath, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[MasterBackupVerify]master startup file hmac check result [%s], path[%s].",
             szName, szPath);
    // Two results besides CFG_OK are accepted; with others the copy may be overwritten from the
    // other area.
    return uiRet == CFG_OK || uiRet == DEP_HMAC_NONE || uiRet == DEP_HMAC_ONE_ONLY;
}

bool CFG_CheckStartupIntegrityByPafFile(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_ChkStartupFileSignatureByPafName(szName, szPath);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[MasterBackupVerify]master startup paf signature check result [%s], path[%s].",
             szName, szPath);
    // Stricter than for the configuration file: only CFG_OK passes, and no setting skips the
    // check.
    return uiRet == CFG_OK;
}

// ---- Tests on a running board ----------------------------------------------------------------------------

void CFG_MockStartupIntegrity(uint32_t uiKind, uint32_t uiBackup, uint32_t *puiValid, CFG_LOCAL_DATA *pstLocal)
{
    if (uiKind == CFG_AREA_FILE_NEXT_PAF)
        CFG_MockStartupIntegrityByPaf(uiBackup, puiValid, pstLocal);
    else if (uiKind == CFG_AREA_FILE_NEXT_CFG)
        CFG_MockStartupIntegrityByCfg(uiBackup, puiValid, pstLocal);
}

void CFG_MockStartupIntegrityByCfg(uint32_t uiBackup, uint32_t *puiValid, CFG_LOCAL_DATA *pstLocal)
{
    // The own value stands for the main area, the peer value for the backup area.
    Mock(uiBackup ? pstLocal->stVerifyMock.uiPeerCfg : pstLocal->stVerifyMock.uiOwnCfg, puiValid);
}

void CFG_MockStartupIntegrityByPaf(uint32_t uiBackup, uint32_t *puiValid, CFG_LOCAL_DATA *pstLocal)
{
    Mock(uiBackup ? pstLocal->stVerifyMock.uiPeerPaf : pstLocal->stVerifyMock.uiOwnPaf, puiValid);
}

void CFG_MockBackupPathExit(uint32_t *puiPresent, CFG_LOCAL_DATA *pstLocal)
{
    Mock(pstLocal->stVerifyMock.uiBackupPath, puiPresent);
}

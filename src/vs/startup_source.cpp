/*
 * Picks the startup file of a virtual system and then either ends the start at once or replays the
 * file. The product is asked first where policy says so, then the system's own next startup file,
 * with its main and backup copies, and last the default configuration. The control block carries
 * the outcome: the paths of both copies and, in stRecover, the name, type and result.
 * ChooseStartup resets these first, so it has to run before anything reads them. If the database
 * holds the file already, the replay is skipped.
 */
#include "vs/startup_source.h"

#include "checkpoint/management_file.h"
#include "debug/log_id.h"
#include "file/configuration_file.h"
#include "file/leftover.h"
#include "file/operation/operation_file.h"
#include "file/startup/choice.h"
#include "file/startup/integrity.h"
#include "file/startup/restore_startup.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "query/text_reader.h"
#include "restore/restored_id.h"
#include "restore/source/chain.h"
#include "restore/source/default_configuration.h"
#include "restore/source/statistics.h"
#include "vs/config_restore.h"
#include "vs/description.h"
#include "vs/held_file.h"
#include "vs/life_cycle.h"
#include "vs/reset.h"
#include "vs/waiting_files.h"

namespace
{

// The text is checked just for a file that exists; one with bad characters counts as little as a
// missing one.
bool IsUsable(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return KEL_VFS_IsFileExist(szPath) && CFG_CheckTextFileCharacter(szPath, pstLocal);
}

// The virtual system keeps what its database holds, and the log tells why.
uint32_t Refuse(CFG_VR_CTRL_CB &stVrCb, const char *szPath, uint32_t uiRet, const CFG_LOCAL_DATA *pstLocal)
{
    // The result tells a file that is there but can't be used from one that is not there.
    // stRecover.szFile goes into the log, so callers fill it before the first step that needs it.
    const bool bThere = KEL_VFS_IsFileExist(szPath);
    stVrCb.stRecover.ucResult = bThere ? CFG_RECOVER_OPEN_FAILED : CFG_RECOVER_FILE_NOT_EXIST;
    SSP_EventLog(pstLocal->ThisCid, CFG_LOG_RESTORE_FAILED, "%s%lu%_VSID", stVrCb.stRecover.szFile,
                 uint32_t{CFG_RECOVER_FILE_NOT_EXIST}, stVrCb.uiVrID);
    return Fail(uiRet, "VsStartupFile");
}

// The main copy becomes what the backup copy is.
uint32_t TakeBackup(CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    // Source first, destination second; the last step of CFG_VsStartupMakeReady makes the same
    // call the other way round. The mark for a used backup is set when the copy worked, and a
    // failed copy ends the choice.
    const uint32_t uiRet = CFG_SynStartup2PeerHome(stVrCb.uiLrID, stVrCb.uiVrID, stVrCb.VsMMBFirstBackupStartupFile,
                                                   stVrCb.VsMMBFirstStartupFile, pstLocal);
    stVrCb.bBackupStartupFileUsed = uiRet == CFG_OK;
    return uiRet ? Refuse(stVrCb, stVrCb.VsMMBFirstBackupStartupFile, uiRet, pstLocal) : CFG_OK;
}

void Describe(const char *szWhat, const CFG_VR_CTRL_CB &stVrCb, const CFG_VS_COMM_CB &stVs,
              const CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("%s for LsID: %u, VsID: %u, VsName: %s, Mode: %u, DettachedVsNum: %u, AllVsNum: %u\r\n", szWhat,
              stVrCb.uiLrID, stVrCb.uiVrID, stVs.acVsName, stVs.uiVsMode, pstLocal->stVs.uiDettachedVsNum,
              pstLocal->stVrList.uiCount);
}

// There is neither a startup file nor a default configuration: the start is over.
uint32_t EndWithoutFile(CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    // No replay follows on this path, so the three steps are traced here in a row before the
    // recovery state is saved.
    for (CFG_VS_RESET_STEP enStep : {CFG_VS_RESET_STEP_RESTORE, CFG_VS_RESET_STEP_RUNNING, CFG_VS_RESET_STEP_RESULT})
        TraceReset(stVrCb.uiVrID, enStep);
    return CFG_VsSaveRestoreCkp(&stVrCb, pstLocal);
}

// Ties the file name and its checksum to the configuration ids as they are at this moment. A name
// that doesn't fit stops the record, while a checksum that can't be calculated does not: the
// record is then written with 0.
uint32_t RecordFile(const CFG_VR_CTRL_CB &stVrCb, const char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = stVrCb.uiLrID, uiVrID = stVrCb.uiVrID;
    CFG_CFGFILE_REC stRec{.uiLsID = uiLrID, .uiVsID = uiVrID};
    if (uint32_t uiRet = CopyText(stRec.aucFileName, szFile))
        return Fail(uiRet, "CfgFileName");
    if (uint32_t uiRet = CFG_CalculateCfgFileCRCCode(uiLrID, uiVrID, szFile, &stRec.uiFileCrc, pstLocal)) {
        Fail(uiRet, "CfgFileCrc");
        stRec.uiFileCrc = 0; // unknown
    }
    stRec.uiConfigID = DEP_VsConfigIDGet(uiLrID, uiVrID);
    stRec.uiUsrCfgChgId = DEP_VsUserConfigIDGet(uiLrID, uiVrID);
    return Report(CFG_InsertCfgFileRecord(&stRec, pstLocal, uiLrID, uiVrID), "InsertCfgFile");
}

// The database holds the file already.
uint32_t EndWithSameFile(CFG_VR_CTRL_CB &stVrCb, const char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    // ChooseStartup has emptied the current startup file, so it is named again here, as no replay
    // will follow.
    const uint32_t uiLrID = stVrCb.uiLrID, uiVrID = stVrCb.uiVrID;
    Report(CFG_UpdateCurrStartupFile(uiLrID, uiVrID, szFile, pstLocal), "UpdateCurr");
    const HeldFile enHeld = IsFileHeld(uiVrID, nullptr, pstLocal);
    // Else there may be changes, which are still to be saved.
    if (enHeld == HeldFile::NO || enHeld == HeldFile::AS_IT_IS) {
        RecordFile(stVrCb, szFile, pstLocal);
        SetChoice(uiVrID, Choice::NONE, pstLocal);
    }
    // The result is set before the calls below: the first gets the control block and the policy at
    // the end gets the value itself.
    stVrCb.stRecover.ucResult = CFG_RECOVER_OK;
    CFG_VsSaveRestoreCkp(&stVrCb, pstLocal);
    CFG_JudgeAndReportAlarmForRestoreFailed(uiLrID, uiVrID, pstLocal);
    if (pstLocal->isCfg2dbRestore) { // as at the end of a replay
        UpdateHeldFileOnEndOfReplay(uiVrID, pstLocal);
        CFG_CheckCfgHmac4RestoreVs(uiVrID, stVrCb.stRecover.ucType, stVrCb.VsMMBFirstStartupFile, szFile, pstLocal);
    }
    return CFG_ConfigRestorePolicyExec(uiLrID, uiVrID, stVrCb.stRecover.ucResult, pstLocal);
}

// Hands the file to the restore and returns once that has begun or failed. The record of the old
// file goes first, because the database is about to stop matching it.
uint32_t Replay(CFG_VR_CTRL_CB &stVrCb, const CFG_VS_COMM_CB &stVs, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = stVrCb.uiLrID, uiVrID = stVrCb.uiVrID;
    CFG_ClearVsCfgFileRecord(uiLrID, uiVrID, pstLocal);
    UpdateHeldFileOnReplay(uiVrID, pstLocal);
    BeginReplacement(uiVrID, pstLocal);
    const uint32_t uiRet = CFG_VsConfigRestoreTransStart(&stVrCb, pstLocal);
    // After a successful start the replacement stays open on return, since the restore still runs.
    // Only a failed start closes it here, and sets the state to stopped, from which callers learn
    // how it went.
    if (uiRet) {
        EndReplacement(uiVrID, pstLocal);
        DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_STOPPED);
        CFG_DEBUG("VS_CONFIG_RESTORE_START_ERR \r\n      (LsID: %u, VsID: %u, VsName: %s, VsState: %u)", uiLrID, uiVrID,
                  stVs.acVsName, stVs.uiVsState);
    }
    // Reached after success and failure alike, so neither outcome leaves the temporary and load
    // files behind.
    CFG_QVCM_DelTempFile(uiLrID, uiVrID, pstLocal);
    CFG_Restore_DelLoadConfigFile(uiLrID, uiVrID, pstLocal);
    return uiRet;
}

uint32_t ProductPath(const CFG_VR_CTRL_CB &stVrCb, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // The query function may be absent on a product, so its address is tested before use. Without
    // it the path is split out of the list the product gave for the whole board.
    if (QEB_GetPdtSysInfoByVsLs)
        return CFG_GetVsStartupPdt(stVrCb.uiVrID, szPath, CFG_FILE_NAME_LEN, pstLocal);
    return CFG_SplitVRStartupNamePathFromPdt(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal->stFile.szPdtStartupList, szPath,
                                             pstLocal);
}

} // namespace

// ---- Choosing --------------------------------------------------------------------------------

bool CFG_VsStartupIsSame2RDB(const CFG_VR_CTRL_CB *pstVrCb, const char *szPath, uint32_t uiEvt,
                             CFG_LOCAL_DATA *pstLocal)
{
    // False means "replay it". A start caused by configuring the system gets that answer without a
    // look at the file.
    if (!pstVrCb || !szPath || uiEvt == CFG_VS_EVT_CONFIG)
        return false;
    // What is known about a held file outranks the checksums: if there is one, they are not
    // calculated, and TO_REPLAY alone leads to a replay.
    const HeldFile enHeld = IsFileHeld(pstVrCb->uiVrID, szPath, pstLocal);
    if (enHeld != HeldFile::NO)
        return enHeld != HeldFile::TO_REPLAY;
    uint32_t uiStored = 0, uiFile = 0, uiPlain = 0;
    uint32_t uiRet = DEP_VsConfigCRCCodeGet(pstVrCb->uiLrID, pstVrCb->uiVrID, &uiStored);
    if (uiRet == CFG_OK)
        uiRet = CFG_CalculateFileCRCCode(szPath, &uiFile, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_CalculateFileCRCCodeWithoutComment(szPath, &uiPlain, pstLocal);
    // If one of the three checksums can't be had, the file counts as different. That costs a
    // replay, but never skips one on a guess.
    if (uiRet) {
        Fail(uiRet, "VsStartupCrc");
        return false;
    }
    Note("crcInRDB", uiStored);
    Note("crcInFILE", uiFile);
    Note("crcWithoutCom", uiPlain);
    // Either sum will do. With 7 stored, 9 for the whole file and 7 without its comments, the file
    // counts as held, so added comments don't force a replay.
    return uiStored == uiFile || uiStored == uiPlain;
}

// Works out both copies of the next startup file, lets the better one become the main copy and
// compares that with the database. szFile is filled last, so after a failure it is still empty.
uint32_t CFG_VsStartupMakeReady(CFG_VR_CTRL_CB *pstVrCb, const CFG_VS_COMM_CB *pstCommCb, uint32_t uiEvt,
                                uint32_t *puiSame, char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstCommCb || !puiSame || !szFile || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsStartupReady");
    *puiSame = 0;
    *szFile = '\0';
    char szName[CFG_FILE_NAME_LEN] = "", szHome[CFG_PATH_LEN] = "";
    CFG_VR_CTRL_CB &stVrCb = *pstVrCb;
    if (uint32_t uiRet = CFG_GetVsNextStartupFile(stVrCb.uiVrID, szName, pstLocal))
        return Refuse(stVrCb, "", uiRet, pstLocal);
    // szFile is still empty here, and that is how CFG_VsStartOnMainBorad knows to look for the
    // default file.
    if (!*szName)
        return CFG_OK; // the default configuration serves
    char *szMain = stVrCb.VsMMBFirstStartupFile, *szBackup = stVrCb.VsMMBFirstBackupStartupFile;
    // Copied before the paths are built, because Refuse logs this name if one of them fails.
    CopyText(stVrCb.stRecover.szFile, szName);
    if (uint32_t uiRet = CFG_VsHomeDirGet(pstCommCb->acVsName, nullptr, szHome, pstLocal))
        return Refuse(stVrCb, "", uiRet, pstLocal);
    // The name is appended without a separator, so szHome has to end in one. A path that would be
    // cut short gives a negative result and is refused, rather than naming another file.
    if (snprintf_s(szMain, CFG_PATH_LEN, CFG_PATH_LEN - 1, "%s%s", szHome, szName) < 0)
        return Refuse(stVrCb, "", CFG_ERR_PATHNAME_TOO_LONG, pstLocal);
    // Having no backup area is no error: the start goes on with the main copy alone, and the
    // emptied path shows that there is no second one.
    const bool bBackupArea =
        CFG_MakeBakStartupFullPath(stVrCb.uiLrID, stVrCb.uiVrID, szName, szBackup, pstLocal) == CFG_OK;
    if (!bBackupArea)
        *szBackup = '\0';
    const bool bBackup = bBackupArea && IsUsable(szBackup, pstLocal);

    bool bFromBackup = false;
    const bool bMain = IsUsable(szMain, pstLocal);
    if (!bMain && !bBackup)
        return Refuse(stVrCb, szMain, CFG_ERR_FILE_INVALIDATA, pstLocal);
    // The backup replaces the main copy if that is unusable, or if both are usable and the backup
    // is sounder. From here on szMain holds the chosen content, whichever copy it came from.
    if (!bMain || (bBackup && IsSounder(szBackup, szMain, pstLocal))) {
        if (uint32_t uiRet = TakeBackup(stVrCb, pstLocal))
            return uiRet;
        bFromBackup = true;
    }
    stVrCb.stRecover.ucType = CFG_RECOVER_STATE_FILE;
    bool bSame = CFG_VsStartupIsSame2RDB(&stVrCb, szMain, uiEvt, pstLocal);
    // The main copy differs from the database but the backup matches it: the backup then
    // overwrites the main copy and the replay is saved. After bFromBackup both copies are the
    // same, so a second comparison would tell nothing new.
    if (!bSame && !bFromBackup && bBackup && CFG_VsStartupIsSame2RDB(&stVrCb, szBackup, uiEvt, pstLocal)) {
        if (uint32_t uiRet = TakeBackup(stVrCb, pstLocal))
            return uiRet;
        bSame = bFromBackup = true;
    }
    // This has to come after the comparison above, as it overwrites the backup with the main copy.
    // A failure is just reported, because the start needs no backup.
    if (!bFromBackup && bBackupArea)
        Report(CFG_SynStartup2PeerHome(stVrCb.uiLrID, stVrCb.uiVrID, szMain, szBackup, pstLocal), "SynStartup");
    *puiSame = bSame;
    strcpy_s(szFile, CFG_FILE_NAME_LEN, szName);
    return CFG_OK;
}

// Reports success even if the product's query fails, and leaves the path empty. Callers therefore
// test the path, not the result; the product's own code goes to the log with the seconds before
// and after the call.
uint32_t CFG_GetVsStartupPdt(uint32_t uiVrID, char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !uiSize || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetVsStartupPdt");
    *szPath = '\0';
    if (!QEB_GetPdtSysInfoByVsLs)
        return CFG_OK;
    uint32_t uiBegin = 0, uiEnd = 0;
    CFG_GetSecondNow(&uiBegin, nullptr);
    const uint32_t uiRet = QEB_GetPdtSysInfoByVsLs(0, uiVrID, CFG_PDT_STARTUP_ITEM, szPath, uiSize);
    // One write for both cases. After an error index 0 empties the path; after success the last
    // byte, 127 for a buffer of 128, ends a text that fills the buffer.
    szPath[uiRet ? 0 : uiSize - 1] = '\0';
    CFG_GetSecondNow(&uiEnd, nullptr);
    char szText[96];
    snprintf(szText, sizeof(szText), "VsId=%u, StartSecond = %u, EndSecond = %u", uiVrID, uiBegin, uiEnd);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_FACT, "%s%u%s", "QEB_GetPdtSysInfo takes time to record", uiRet, szText);
    return CFG_OK;
}

uint32_t CFG_VsStartupMakeReadyFromPdt(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiEvt, uint32_t *puiSame, char *szPath,
                                       CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !puiSame || !szPath || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsReadyFromPdt");
    *puiSame = 0;
    *szPath = '\0';
    // The product is not asked for a newly configured system. An empty path with CFG_OK sends
    // ChooseStartup on to the system's own file.
    if (uiEvt == CFG_VS_EVT_CONFIG)
        return CFG_OK;
    // A failed query counts as "the product names none", so the path is emptied and the error goes
    // no further.
    if (uint32_t uiRet = ProductPath(*pstVrCb, szPath, pstLocal)) {
        Fail(uiRet, "VsPathFromPdt");
        *szPath = '\0';
    }
    // The full path is kept here, while stRecover gets the bare name below; ChooseStartup takes
    // szFile from the latter.
    if (uint32_t uiRet = CopyText(pstVrCb->VsMMBFirstStartupFile, szPath))
        return Fail(uiRet, "VsPathFromPdt");
    pstVrCb->stRecover.ucType = CFG_RECOVER_STATE_FILE;
    *puiSame = *szPath && CFG_VsStartupIsSame2RDB(pstVrCb, szPath, uiEvt, pstLocal);
    const char *szName = CMF_GetFileNameFromPath(szPath);
    char szText[CFG_FILE_NAME_LEN + 96];
    if (szName) {
        CopyText(pstVrCb->stRecover.szFile, szName);
        snprintf(szText, sizeof(szText), "VsId=%u, FileName=%s, RecoverType=%u, Same2Rdb=%u", pstVrCb->uiVrID, szName,
                 pstVrCb->stRecover.ucType, *puiSame);
    } else {
        snprintf(szText, sizeof(szText), "VsId=%u, RecoverType=%u, enEvt = %d, VsStartupFile = %s", pstVrCb->uiVrID,
                 pstVrCb->stRecover.ucType, uiEvt, szPath);
    }
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_FACT, "%s%u%s", "Vs Startup make ready from pdt", 0u, szText);
    return CFG_OK;
}

uint32_t ChooseStartup(CFG_VR_CTRL_CB &stVrCb, const CFG_VS_COMM_CB &stVs, uint32_t uiEvt, uint32_t &uiSame,
                       char (&szFile)[128], CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = stVrCb.uiLrID, uiVrID = stVrCb.uiVrID;
    Note("SaveResCkp", CFG_RestoreCkpCB(1, uiVrID, pstLocal));
    CFG_InitVsRecoverInfo(uiLrID, uiVrID, pstLocal);
    stVrCb.stRecover.szFile[0] = '\0';
    // The old entry is dropped before the choice, so a start that fails doesn't go on naming the
    // file of the previous one.
    Report(CFG_UpdateCurrStartupFile(uiLrID, uiVrID, "", pstLocal), "UpdateCurr");
    stVrCb.VsMMBFirstStartupFile[0] = stVrCb.VsMMBFirstBackupStartupFile[0] = '\0';
    uiSame = 0;
    szFile[0] = '\0';
    uint32_t uiRet = CFG_OK;
    char szPath[CFG_FILE_NAME_LEN] = "";
    if (ProductChoosesStartup(pstLocal->stPolicy)) {
        CFG_DEBUG("get the next startfile from pdt\r\n");
        uiRet = CFG_VsStartupMakeReadyFromPdt(&stVrCb, uiEvt, &uiSame, szPath, pstLocal);
    }
    // A path from the product settles the choice. Otherwise the system's own file is tried, unless
    // the product's step failed: that error is returned as it is.
    if (*szPath)
        CopyText(szFile, stVrCb.stRecover.szFile); // without its folder, as all records have it
    else if (uiRet == CFG_OK)                      // a product may name the board's file only
        uiRet = CFG_VsStartupMakeReady(&stVrCb, &stVs, uiEvt, &uiSame, szFile, pstLocal);
    // Paths half worked out by a failed choice must not be used later. stRecover is left alone, as
    // it holds the name and result of the failure.
    if (uiRet) {
        stVrCb.VsMMBFirstStartupFile[0] = stVrCb.VsMMBFirstBackupStartupFile[0] = '\0';
        szFile[0] = '\0';
    }
    return uiRet;
}

// ---- Starting --------------------------------------------------------------------------------

uint32_t CFG_VsStartOnMainBorad(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsStartOnMain");
    // A board that is not active, a system without a common block and one that is not detached all
    // end with CFG_OK: there is nothing to start here.
    if (!IsActiveBoard(pstLocal))
        return CFG_OK;
    CFG_VR_CTRL_CB &stVrCb = *pstVrCb;
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
    if (!pstVs) {
        CFG_DEBUG("DEP_VsCommCBGet is NULL, VsId = %u", stVrCb.uiVrID);
        return CFG_OK;
    }
    Describe("CFG_VsStartOnMainBorad begin", stVrCb, *pstVs, pstLocal);
    if (pstVs->uiVsMode != CFG_VS_MODE_DETACHED)
        return CFG_OK;

    uint32_t uiSame = 0;
    char szFile[CFG_FILE_NAME_LEN];
    if (uint32_t uiRet = ChooseStartup(stVrCb, *pstVs, uiEvt, uiSame, szFile, pstLocal)) {
        Note("VsStartupReady", uiRet);
        return uiRet;
    }
    Report(CFG_CopyStartupFile(stVrCb.uiVrID, pstLocal), "CopyStartup");
    if (!*szFile) {
        CFG_DEBUG("Vs restore with null directly for LsID: %u, VsID: %u, VsName: %s\r\n", stVrCb.uiLrID, stVrCb.uiVrID,
                  pstVs->acVsName);
        CFG_InitVsAllConfigIDAfterBuildrunRestore(0, stVrCb.uiVrID, pstLocal);
        char szDefault[CFG_PATH_LEN] = "";
        // Also writes the bare name into szFile, which had been empty; the later steps then treat
        // the default like a chosen file. After an empty next startup name uiSame is still 0, so
        // the default is replayed without a comparison.
        if (CFG_GetDefaultCfgFile(szDefault, szFile, 1, pstLocal))
            return EndWithoutFile(stVrCb, pstLocal);
        CopyText(stVrCb.VsMMBFirstStartupFile, szDefault);
        CopyText(stVrCb.stRecover.szFile, szFile);
        stVrCb.stRecover.ucType = CFG_RECOVER_STATE_DEFAULT;
    }
    if (uiSame) {
        Describe("CFG_VsConfigIsSame2RDB", stVrCb, *pstVs, pstLocal);
        return EndWithSameFile(stVrCb, szFile, pstLocal);
    }
    return Replay(stVrCb, *pstVs, pstLocal);
}

// Collects the ids of the detached systems that exist and passes them on as those whose profile
// entries stay.
uint32_t CFG_VsStartupSectionClean(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!MayDeleteFilesOfAbsentVs(pstLocal))
        return CFG_OK;
    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0, auiVsId[CFG_VS_NUM];
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    CFG_VR_MIRROR_REC *pstAll = nullptr;
    const uint32_t uiRet =
        CFG_GetAllVrRecByModeFromMirrorTbl(CFG_VS_ALL, uiRdbId, CFG_VS_MODE_DETACHED, &uiNum, &pstAll, pstLocal);
    const Block<CFG_VR_MIRROR_REC> pstRecs(pstAll);
    // Finding no record is a valid answer and gives an empty list. Another error must end here:
    // taken for an empty list, it would make existing systems look gone.
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return Fail(uiRet, "GetAllVrRec");
    if (uiRet)
        uiNum = 0;
    CFG_DEBUG("Total  %u vs need to be clean startup section. \r\n", uiNum);
    // Checked before the loop, since auiVsId has room for CFG_VS_NUM ids and no more.
    if (uiNum > CFG_VS_NUM)
        return Fail(CFG_ERR_OVER_VR_LIMIT, "VsNum");
    for (uint32_t n = 0; n < uiNum; ++n)
        auiVsId[n] = pstAll[n].uiVsId;
    return CFG_FilterVsFromQebfile(auiVsId, uiNum, pstLocal);
}

/*
 * Settles the side effects of a save: it notes the save in the configuration information file,
 * renews check sums, clears login tips and keeps the memory of a save that a commit has stopped.
 * The functions that take a save context read their facts from it, so they have to run before it
 * is freed; those for interrupted saves work from a trace and from stSaveRestore in the local
 * data. Here that state changes through SetSaveRestore, which also mirrors it to the standby.
 * Further helpers raise the database alarm and look up identifiers and location records.
 */
#include "file/save/save_bookkeeping.h"

#include "backup/tell_standby.h"
#include "debug/alarm/active_alarm.h"
#include "debug/log_id.h"
#include "debug/registration.h"
#include "debug/trace/mass_log.h"
#include "file/configuration_file.h"
#include "file/extra_info.h"
#include "file/local_backup/backup_check.h"
#include "file/save/automatic_save.h"
#include "file/startup/startup_mode.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "platform/depository/virtual_system.h"
#include "platform/helpers/startup_file.h"
#include "platform/model/system_class.h"
#include "platform/system/board.h"
#include "platform/system/startup.h"
#include "vs/config_restore.h"

namespace
{

constexpr char ZIP_COPY[] = "qebcfgbak.zip"; // for boards without a backup area
// Label inside the zip comment of the rel-db file; the digits right behind the colon are read as
// hexadecimal.
constexpr char REL_DB_CRC[] = "RelVs0FileCrc:";

constexpr uint32_t DESCRIPTION_LEN = 15572;
// The numbers agree with the places of uiLocId and uiLrId in CFG_LOC_INSTANCE_REC, counted from 1:
// three spare words lie before the seventh.
constexpr uint8_t FIELD_LOC_ID = 1, FIELD_LR_ID = 7;

void Trace(CFG_SAVE_RESTORE_TRACE *pstTrace, uint32_t uiReason, uint32_t uiRet)
{
    pstTrace->uiReason = uiReason;
    pstTrace->uiRet = uiRet;
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SAVE, pstTrace, 0, 0);
}

// One value fills both members, so the state is either pending with one tick (1, 1) or idle (0,
// 0). Sending it from here keeps the standby in step with the change.
void SetSaveRestore(uint32_t uiPending, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stFile.stSaveRestore = {uiPending, uiPending};
    CFG_BackupSaveRestoreAdd(pstLocal);
}

} // namespace

// ---- The configuration information file ---------------------------------------------------------

void CFG_UpdateIniFileState(const CFG_SAVE_CONTEXT *pstSave, uint32_t uiSaveType, CFG_LOCAL_DATA *pstLocal)
{
    // A null context counts as a save of the startup file, so the line is written for it, too.
    if (!pstSave || pstSave->ucSaveStartup == 1)
        CFG_WriteConfigInfoFileForSave(pstSave, pstLocal);
    // This part does not ask for the result: a failed save of these kinds refreshes the
    // information as well.
    if (uiSaveType == CFG_SAVE_INNER_ONLY || (pstSave && pstSave->ucSaveRelDb == 1))
        Report(CFG_RefreshStartupModeInfo(pstLocal), "RefreshStartupMode");
}

void CFG_WriteConfigInfoFileForSave(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *)
{
    // The line also ends what calls for the next automatic save: a failed save must not write it.
    if (!pstSave || pstSave->uiRet == CFG_OK)
        Report(DEP_WriteConfigInfoFile(NEW_SAVE_LINE), "WriteSaveConfig");
}

// ---- Check sums -----------------------------------------------------------------------------------

bool CFG_NeedUpdateStartFileCrc(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    char szData[256] = "";
    if (pstSave->ucSaveStartup != 1 || !CFG_IsZipFile(pstSave->aucFileName, pstLocal) ||
        CFG_GetWorkDataPath(szData, pstLocal))
        return false;
    // strncmp looks at the beginning alone, so a file anywhere below the work data path counts as
    // lying there and gets no new check sum.
    if (strncmp(pstSave->aucFileName, szData, strlen(szData)) != 0)
        return true;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "not need refresh crc.");
    return false;
}

// Handles the profile first and the zip copy second; a check sum that could not be made or stored
// is logged and does not stop the copy.
void CFG_UpdateStartupFileCrcForSave(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_NeedUpdateStartFileCrc(pstSave, pstLocal))
        return;
    uint32_t uiCrc = 0;
    uint32_t uiRet = CMF_CalculateFileCRCCode(pstSave->aucFileName, &uiCrc);
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "get calc Crc.");
    } else {
        // Sixteen bytes are enough: the largest 32-bit value, 4294967295, has ten digits and needs
        // eleven with the terminator.
        char szCrc[16];
        snprintf(szCrc, sizeof(szCrc), "%u", uiCrc);
        uiRet = CFG_SetStartupFileCrcToProfile(pstSave->uiVrId, szCrc, pstLocal);
    }
    CMF_Diag(pstLocal->ThisCid, uiRet, "CFG_UpdateStartupFileCrcForSave.");
    if (pstSave->uiVrId != 0)
        return;

    // The backup path itself is not used: that it can be had tells that this board needs no extra
    // zip in the work data directory.
    char szPath[256] = "";
    if (CFG_GetVsBakHomeFullPath(pstSave->uiLrId, pstSave->uiVrId, szPath, pstLocal) == CFG_OK) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "has bakpath.");
        return;
    }
    char szCopy[256] = "";
    // sizeof(ZIP_COPY) is 14 with its terminator, so a path of 242 characters just fills the 256
    // bytes and one of 243 ends the function. The name is appended as it is; a separator has to
    // come with the path.
    if (CFG_GetWorkDataPath(szPath, pstLocal) || !KEL_VFS_IsFileExist(pstSave->aucFileName) ||
        strlen(szPath) + sizeof(ZIP_COPY) > sizeof(szCopy))
        return;
    memcpy(szCopy, szPath, strlen(szPath));
    memcpy(szCopy + strlen(szPath), ZIP_COPY, sizeof(ZIP_COPY));
    uiRet = CMF_CopyFileWithFSync(pstSave->aucFileName, szCopy);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, "Copy zip from home to data.");
}

void CFG_LogStartupCrc(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (pstSave->uiVrId != 0)
        return;
    char szInner[256] = "", szRelDb[256] = "", szComment[1024] = "";
    // One byte less than the buffer is offered, so the last zero stays and strstr finds an end
    // even in a comment of full length.
    uint32_t uiInnerCrc = 0, uiRelDbCrc = 0, uiLen = sizeof(szComment) - 1;
    if (CFG_GetInnerCfgFileNamePath(pstSave->uiLrId, pstSave->uiVrId, szInner, pstLocal) ||
        CMF_CalculateFileCRCCode(szInner, &uiInnerCrc))
        return;
    CFG_DEBUG("device.sys file is: %s CRC: %u \r\n", szInner, uiInnerCrc);
    if (CFG_GetAvailableRelDbName(szRelDb, pstLocal) || KEL_ZipGetComment(szRelDb, szComment, &uiLen))
        return;
    // Skips the 14 characters of the label: RelVs0FileCrc:1a2b gives 0x1a2b. Without the label the
    // log shows 0 for this check sum.
    if (const char *szCrc = strstr(szComment, REL_DB_CRC))
        uiRelDbCrc = static_cast<uint32_t>(strtoul(szCrc + sizeof(REL_DB_CRC) - 1, nullptr, 16));
    CMF_Diag(pstLocal->ThisCid, CFG_OK,
             "Record file CRC information when saving, cfgFile CRC 0x%x device.sys CRC 0x%x total crc 0x%x rel-db CRC "
             "0x%x",
             pstSave->uiFileCrc, uiInnerCrc, pstSave->uiTotalCrc, uiRelDbCrc);
}

// ---- Login tips -------------------------------------------------------------------------------------

void CFG_SetVsLoginRiskTipsFlgBySavContext(const CFG_SAVE_CONTEXT *pstSave, uint32_t uiVrID, uint16_t usSessionId,
                                           CFG_LOCAL_DATA *pstLocal)
{
    const bool bAll = pstSave->ucSaveType == CFG_SAVE_ALL_VS;
    const char *szTarget = CMF_GetFileNameFromPath(pstSave->aucFileName);
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if ((!bAll && stVrCb.uiVrID != uiVrID) || !DEP_VsLoginRiskSavTipsFlgGet(stVrCb.uiLrID, stVrCb.uiVrID))
            continue;
        char szNext[256] = "";
        // After a save of the startup file the next startup file is the one to look at; after a
        // save under another name it is the file of that name. The tip goes away where this file
        // is also the current startup file.
        const bool bNext = bAll || pstSave->ucSaveStartup;
        if (bNext && CFG_GetNextStartupFile(stVrCb.uiLrID, stVrCb.uiVrID, szNext, pstLocal))
            continue;
        const char *szSaved = bNext ? szNext : szTarget;
        if (!szSaved || !*szSaved || !CFG_IsCurrStartupFile(stVrCb.uiLrID, stVrCb.uiVrID, szSaved, pstLocal))
            continue;
        Note("VsRiskSavDone", stVrCb.uiVrID);
        DEP_VsLoginRiskSavTipsFlgSet(stVrCb.uiLrID, stVrCb.uiVrID, 0);
        CFG_BakOneVsLoginRiskTipsFlg(stVrCb.uiLrID, stVrCb.uiVrID, 0, usSessionId, pstLocal);
    }
}

// ---- Identifiers --------------------------------------------------------------------------------------

void CFG_SetCfgStartupTblConfigId(CFG_CFGFILE_REC *pstRec, uint32_t uiConfigId, uint32_t uiUserConfigId,
                                  uint32_t uiLrID, uint32_t uiVrID)
{
    // The two identifiers are taken as a pair: with 120 and 0 both come from the depository, so
    // that a given one is not put beside one read there.
    const bool bKnown = uiConfigId && uiUserConfigId;
    pstRec->uiConfigID = bKnown ? uiConfigId : DEP_VsConfigIDGet(uiLrID, uiVrID);
    pstRec->uiUsrCfgChgId = bKnown ? uiUserConfigId : DEP_VsUserConfigIDGet(uiLrID, uiVrID);
}

uint32_t CFG_UpdateRdbVeriCode(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCdbId = CFG_DB_NONE, uiDbId = CFG_DB_NONE, uiLen = DESCRIPTION_LEN;
    char szName[16] = "";
    if (uint32_t uiRet = DEP_SessionGetDBID(usSessionId, &uiCdbId, &uiDbId))
        return Fail(uiRet, "SessionGetDBID");
    if (uint32_t uiRet = CMF_TPC_GetDBName(uiDbId, szName))
        return Fail(uiRet, "GetDBName");
    Block<uint8_t> pucDesc(NewBlock<uint8_t>(pstLocal, DESCRIPTION_LEN));
    if (!pucDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "RdbVeriCode");
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, pucDesc.get()))
        return Fail(uiRet, "GetDBDesc");
    // Writing it makes the database service renew its verification code.
    if (uint32_t uiRet = CMF_TPC_SetDBDesc(szName, pucDesc.get(), DESCRIPTION_LEN))
        return Fail(uiRet, "SetDBDesc");
    return CFG_OK;
}

// ---- Interrupted saves ----------------------------------------------------------------------------------

void CFG_SaveFinalSaveInterruptedProc(uint32_t uiSaveStartup, uint32_t uiRet, CFG_SAVE_RESTORE_TRACE *pstTrace,
                                      CFG_LOCAL_DATA *pstLocal)
{
    if (uiSaveStartup != 1)
        return;
    // A stop by a commit is remembered for whichever virtual system it hit, and the function ends
    // here so that the same result does not settle the state again.
    if (uiRet == CFG_INFO_STOPPED_BY_COMMIT) {
        SetSaveRestore(1, pstLocal);
        Trace(pstTrace, CFG_SAVE_RESTORE_INTERRUPTED, uiRet);
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_SAVED, "%s%d", "save is interrupted by commit", uiRet);
        return;
    }
    // A later result settles the state just for virtual system 0 without a vsys, and not when
    // nothing is pending.
    if (pstTrace->uiVrId != 0 || pstTrace->uiVsysId != 0 || pstLocal->stFile.stSaveRestore.uiPending != 1)
        return;
    // A failure clears the state too, so no further try follows from this interruption.
    SetSaveRestore(0, pstLocal);
    Trace(pstTrace, uiRet ? CFG_SAVE_RESTORE_FAILED : CFG_SAVE_RESTORE_DONE, uiRet);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_SAVED, "%s%d",
                uiRet ? "The interrupted save unsuccessful at last." : "The interrupted save is finally successful.",
                uiRet);
}

// Once the next startup file has been chosen anew, a pending save is dropped for virtual system 0.
// No save context exists here, so the trace is filled by hand.
void CFG_SetDefaultStartupSaveRestoreProc(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (uiVrID != 0 || !pstLocal->stFile.stSaveRestore.uiPending)
        return;
    SetSaveRestore(0, pstLocal);
    CFG_SAVE_RESTORE_TRACE stTrace{};
    stTrace.uiSaveType = CFG_SAVE_AUTO;
    Trace(&stTrace, CFG_SAVE_RESTORE_STOP_SET_STARTUP, CFG_OK);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_SAVED, "%s%d",
                "Set the next configuration file, save restore stop", CFG_OK);
}

void CFG_BackupSaveRestoreAdd(CFG_LOCAL_DATA *pstLocal)
{
    TellStandby(CFG_BAKEVT_SAVE_RESTORE, &pstLocal->stFile.stSaveRestore, pstLocal);
}

// ---- Databases that cannot be saved -------------------------------------------------------------------------

uint32_t CFG_DBRecoveryAutoSaveResultProc(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiDbmsReason,
                                          CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_PARA_INVALID, "AutoSaveCB");
    // The product is made in 64 bits, since three times an interval above 1431655765 would wrap in
    // 32 bits and look short. Short intervals leave it to the recovery's next step; with long ones
    // the error is reported at once.
    if (uint64_t{pstVrCb->stAutoSave.uiInterval} * 3 < CFG_AUTOSAVE_LONG_WAIT)
        return CFG_UpdateDBRecoveryAutoSave(pstLocal);
    ReportDbmsErrorOfSave(uiDbmsReason, pstLocal);
    return CFG_OK;
}

uint32_t ReportDbmsErrorOfSave(uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    QEB_HARD_INFO stBoard{};
    if (uint32_t uiRet = QEB_GetHard_Info(&stBoard))
        return Fail(uiRet, "DEVINFOERR");
    QEB_SYSTIME stNow{};
    KEL_SystimeGet(&stNow);
    // A failed report does not end the function: the alarm below is entered among the active ones
    // all the same.
    Report(CFG_ActiveAlarmReportDbmsError(&stNow, uiReason, stBoard.usChassisId, stBoard.usBoardId, 0, pstLocal),
           "ReportDbmsError");
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, uiReason, stBoard.usBoardId, stBoard.usChassisId, CFG_ALARM_DBMS_ERROR, 2);
    return CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal);
}

// ---- Where applications run -----------------------------------------------------------------------------------

uint32_t CFG_GetLocInstanceRecByLocId(uint32_t uiRdbId, uint32_t, uint32_t uiLocId, uint32_t uiLrID, void *pvRec,
                                      CFG_LOCAL_DATA *pstLocal)
{
    MIM_CLASS_INFO stClass{};
    if (uint32_t uiRet = MIM_GetSysClassInfo(CFG_CLASS_LOCATION, &stClass, pstLocal))
        return Fail(uiRet, "GetSysClassInfo");
    CMF_DB_FIELDS stFields{};
    if (uint32_t uiRet = CFG_GetFilterFieldListAll(&stClass, &stFields, pstLocal))
        return Fail(uiRet, "FilterFieldList");
    Block<CMF_DB_CONDS> pstConds(NewBlock<CMF_DB_CONDS>(pstLocal));
    if (!pstConds)
        return Fail(CFG_ERR_MALLOC_FAILED, "LocInstance");
    // Appends one condition and counts usNum up, which needs a block that starts zeroed. With
    // uiLrID 0 one condition is set, otherwise two.
    auto Match = [&](uint8_t ucField, uint32_t uiValue) {
        CMF_DB_COND &stCond = pstConds->astCond[pstConds->usNum++];
        stCond.ucFieldId = ucField;
        memcpy(stCond.aucValue, &uiValue, sizeof(uiValue));
    };
    Match(FIELD_LOC_ID, uiLocId);
    if (uiLrID)
        Match(FIELD_LR_ID, uiLrID);
    CMF_DB_RECBUF stBuf{};
    // One record at most is asked for, and pvRec must have room for its 28 bytes.
    stBuf.usRecNum = 1;
    stBuf.uiBufLen = sizeof(CFG_LOC_INSTANCE_REC);
    stBuf.pucBuf = static_cast<uint8_t *>(pvRec);
    return CMF_TPC_SelectAllRec(CFG_DB_NONE, uiRdbId, stClass.usTblId, pstConds.get(), &stFields, &stBuf);
}

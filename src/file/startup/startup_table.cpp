/*
 * Keeps the table of startup configuration files, whose key is logical system, virtual system and
 * file name, and deletes such files on request. After a save, CFG_InsertSaveCfgFileRec records the
 * inner file first, then the file the user named, then a possible second record and those of
 * further virtual systems. These paths fill a record, compute its check sum and pass it to
 * Replace, which drops the old record of the same key, inserts the new one and tells the standby.
 * Deletion first makes sure that no current or next start uses the file, then removes the record
 * and after it the file.
 */
#include "file/startup/startup_table.h"

#include "backup/tell_standby.h"
#include "file/configuration_file.h"
#include "file/save/save_bookkeeping.h"
#include "file/save/save_completion.h"
#include "file/startup/choice.h"
#include "frame/failure.h"
#include "frame/queue/message_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

// Keeps the key apart from the normal record of the same file name, so neither replaces the other.
// It names no real folder, so CFG_InsertStartupFileRec computes the check sum with virtual system
// 0 instead.
constexpr uint32_t NO_VS = UINT32_MAX; // of the second record of a .dat file

// The table is looked up within the database, so the database id has to be found first. On failure
// the ids aren't fit for use, and callers return the error at once.
uint32_t FindTable(uint32_t &uiDbId, uint16_t &usTblId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetCfgDBID(pstLocal->uiLrID, &uiDbId, pstLocal))
        return Fail(uiRet, "GetCfgDBID");
    if (uint32_t uiRet = CFG_GetStartupTblID(uiDbId, &usTblId, pstLocal))
        return Fail(uiRet, "GetStartupTblID");
    return CFG_OK;
}

// Fields 0 to 2 of the table, in this order.
CMF_DB_CONDS DomainIs(uint32_t uiLrID, uint32_t uiVrID)
{
    CMF_DB_CONDS stConds{};
    // The field id of the first condition isn't set because the zeroed structure already says
    // field 0. The count must match the conditions filled, as AndNameIs raises it to 3.
    stConds.usNum = 2;
    memcpy(stConds.astCond[0].aucValue, &uiLrID, sizeof(uiLrID));
    stConds.astCond[1].ucFieldId = 1;
    memcpy(stConds.astCond[1].aucValue, &uiVrID, sizeof(uiVrID));
    return stConds;
}

// Narrows the conditions of DomainIs to one file. strncpy writes no terminator for a name that
// reaches the limit, so stConds must come zeroed, as DomainIs leaves it.
void AndNameIs(CMF_DB_CONDS &stConds, const char *szName)
{
    stConds.usNum = 3;
    stConds.astCond[2].ucFieldId = 2;
    strncpy(reinterpret_cast<char *>(stConds.astCond[2].aucValue), szName, CFG_FILE_NAME_LEN - 1);
}

// Deletes what matches and counts it in uiNum. Callers set uiNum to 0 beforehand, since a failed
// table lookup returns without touching it.
uint32_t DeleteRecords(const CMF_DB_CONDS &stConds, uint32_t &uiNum, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    uint16_t usTblId = 0;
    if (uint32_t uiRet = FindTable(uiDbId, usTblId, pstLocal))
        return uiRet;
    uint32_t uiRet = CMF_TPC_DeleteRec(CFG_DB_NONE, uiDbId, usTblId, &stConds, &uiNum);
    // Finding nothing to delete is a success, so a delete can be repeated without harm.
    return uiRet && uiRet != CFG_ERR_RECORD_NOT_EXIST ? Fail(uiRet, "DELETE_REC") : CFG_OK;
}

// Makes room for a record of the same key.
uint32_t DeleteOld(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    // The lookup reports a missing record as PLT_ERR_NOT_FOUND, not as the
    // CFG_ERR_RECORD_NOT_EXIST that DeleteRecords knows. Other errors stop the replacement before
    // anything is deleted.
    CFG_CFGFILE_REC stOld{};
    uint32_t uiRet = CFG_GetCfgFileRecord(uiLrID, uiVrID, pstLocal, szName, &stOld);
    if (uiRet == PLT_ERR_NOT_FOUND)
        return CFG_OK;
    if (uiRet)
        return Fail(uiRet, "GetCfgFile");
    if ((uiRet = CFG_DeleteCfgFileRecord(uiLrID, uiVrID, szName, pstLocal)))
        return Fail(uiRet, "DeleteCfgFile");
    return CFG_OK;
}

// The file stays whatever happens: a configuration without a record still starts the board.
uint32_t Replace(const CFG_CFGFILE_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // The key is taken from the record itself, so both ids and the name must be final before this
    // call. The old record has to go first, or two would share one key.
    if (uint32_t uiRet = DeleteOld(stRec.uiLsID, stRec.uiVsID, stRec.aucFileName, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_InsertStartupRecAndBackup(&stRec, stRec.uiLsID, stRec.uiVsID, pstLocal))
        return Fail(uiRet, "InsertStartup");
    return CFG_OK;
}

// What the file holds, for a record whose name is set. The check sum stays 0 when it can't be computed.
void SetCrc(CFG_CFGFILE_REC &stRec, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The virtual system is a parameter of its own because it can differ from the one in the
    // record: a record under NO_VS is computed with 0.
    if (uint32_t uiRet =
            CFG_CalculateCfgFileCRCCode(stRec.uiLsID, uiVrID, stRec.aucFileName, &stRec.uiFileCrc, pstLocal)) {
        Fail(uiRet, "FileCrc");
        stRec.uiFileCrc = 0;
    }
}

// A database belongs to the last change of a user, not to that of the whole system.
void SetUserChangeOfDatabase(CFG_CFGFILE_REC &stRec, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // A zip file counts as a database only if it also passes the check for .dat startup files; a
    // zip that fails it keeps the ids it was given.
    const bool bDatabase = CFG_IsDatFile(szPath, pstLocal) ||
                           (CFG_IsZipFile(szPath, pstLocal) && CFG_IsDatStartupFileValid(szPath, pstLocal));
    if (stRec.uiVsID != 0 || !bDatabase)
        return;
    // Overwrites what CFG_SetCfgStartupTblConfigId has put there, so this has to run after it.
    stRec.uiUsrCfgChgId = DEP_LsUserConfigIDGetLast(stRec.uiLsID);
    if (stRec.uiUsrCfgChgId != 0)
        return;
    // With no user change known, the id of the running operation stands in. For example, a last id
    // of 0 and a uiConfigID of 0x20 record 0x20.
    stRec.uiUsrCfgChgId = pstLocal->uiConfigID;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "InsertUserCfgFile uiUsrCfgChgId = %u, uiConfigID = %u", stRec.uiUsrCfgChgId,
             stRec.uiConfigID);
}

// The policy value starts at 0 and the result of the query is ignored, so a query that sets
// nothing means no second record. Files other than .dat are passed over with success.
uint32_t InsertSecondRecord(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiPolicy = 0;
    CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_SECOND_RECORD, pstLocal);
    const char *szName = CMF_GetFileNameFromPath(stSave.aucFileName);
    if (uiPolicy != 1 || !szName || !CFG_IsDatFile(szName, pstLocal))
        return CFG_OK;
    return CFG_InsertStartupFileRec(stSave.uiLrId, NO_VS, szName, pstLocal->uiConfigID, 0, pstLocal);
}

// Covers the additional virtual systems of a save of all of them. The first error ends the loop;
// records already inserted stay in place.
uint32_t InsertVsRecords(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    if (stSave.ucSaveType != CFG_SAVE_ALL_VS || !stSave.pstVs)
        return CFG_OK;
    for (uint32_t uiAt = 0; uiAt < stSave.uiVsNum; ++uiAt) {
        const CFG_SAVE_VS &stVs = stSave.pstVs[uiAt];
        // Its text was written first. What was committed there meanwhile is not saved.
        const bool bCommitted = DEP_VsLastLsConfigIDGet(stSave.uiLrId, stVs.uiVsId) > stSave.uiDbPrivate;
        // With uiDbPrivate at 0x50, a last commit of 0x52 gives CFG_CONFIG_ID_UNKNOWN, while 0x50
        // or 0x4F gives 0. The same value serves as configuration id and as user change id.
        const uint32_t uiId = bCommitted ? CFG_CONFIG_ID_UNKNOWN : 0;
        if (uint32_t uiRet = CFG_InsertUserCfgFileRec(stSave.uiLrId, stVs.uiVsId, stVs.szPath, uiId, uiId, pstLocal))
            return uiRet;
        UpdateChoiceOnSave(stVs.uiVsId, stVs.szPath, pstLocal);
    }
    return CFG_OK;
}

// The getter decides whether the current or the next startup file is meant. The comparison is
// exact, including upper and lower case, and a null name or a failing getter answers false.
bool IsStartupFile(uint32_t (*pfnGet)(uint32_t, uint32_t, char *, CFG_LOCAL_DATA *), uint32_t uiLrID, uint32_t uiVrID,
                   const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szStartup[CFG_FILE_NAME_LEN] = "";
    return szName && pfnGet(uiLrID, uiVrID, szStartup, pstLocal) == CFG_OK && strcmp(szStartup, szName) == 0;
}

} // namespace

// ---- The table -------------------------------------------------------------------------------------

uint32_t CFG_InsertCfgFileRecord(const CFG_CFGFILE_REC *pstRec, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID,
                                 uint32_t uiVrID)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertCfgFile");
    // The name is part of the key, so a record without one could not be told from others of the
    // same virtual system.
    if (!*pstRec->aucFileName)
        return Fail(CFG_ERR_PARA_INVALID, "aucFileName");
    uint32_t uiDbId = CFG_DB_NONE;
    uint16_t usTblId = 0;
    if (uint32_t uiRet = FindTable(uiDbId, usTblId, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_InsertOneRecord(uiDbId, usTblId, sizeof(*pstRec), pstRec)) {
        Fail(uiRet, "InsertOneRecord"); // the file can be used without
        // The caller can't tell this from a stored record, so CFG_InsertStartupRecAndBackup goes
        // on to inform the standby in both cases.
        return CFG_OK;
    }
    // The two id parameters serve only this message; what is stored comes from pstRec.
    CFG_DEBUG("Insert file record: LrId=%d, VrId=%d, File=%s, ConfigID=0x%x, FileCrc=0x%x, UsrCfgChgId=0x%x.", uiLrID,
              uiVrID, pstRec->aucFileName, pstRec->uiConfigID, pstRec->uiFileCrc, pstRec->uiUsrCfgChgId);
    return CFG_OK;
}

uint32_t CFG_DeleteCfgFileRecord(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteCfgFile");
    CMF_DB_CONDS stConds = DomainIs(uiLrID, uiVrID);
    AndNameIs(stConds, szName);
    uint32_t uiNum = 0;
    return DeleteRecords(stConds, uiNum, pstLocal);
}

// Without a condition on the name, all records of this virtual system go at once. Second records
// of .dat files are kept under NO_VS, so clearing virtual system 0 leaves them.
uint32_t CFG_ClearVsCfgFileRecord(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ClearVsCfgFile");
    uint32_t uiNum = 0;
    if (uint32_t uiRet = DeleteRecords(DomainIs(uiLrID, uiVrID), uiNum, pstLocal))
        return uiRet;
    CFG_DEBUG("Clear dettach file record: lr=%d, vr=%d, filenum=%d.\r\n", uiLrID, uiVrID, uiNum);
    return CFG_OK;
}

// Works as a delete followed by an insert, and as a plain insert when there was no record. Unlike
// Replace it doesn't tell the standby.
uint32_t CFG_UpdateCfgFileRecord(const CFG_CFGFILE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateCfgFile");
    CFG_CFGFILE_REC stOld{};
    uint32_t uiRet = CFG_GetCfgFileRecord(pstRec->uiLsID, pstRec->uiVsID, pstLocal, pstRec->aucFileName, &stOld);
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return Fail(uiRet, "RECNOTEXIST");
    if (uiRet == CFG_OK &&
        (uiRet = CFG_DeleteCfgFileRecord(pstRec->uiLsID, pstRec->uiVsID, pstRec->aucFileName, pstLocal)))
        return uiRet;
    return CFG_InsertCfgFileRecord(pstRec, pstLocal, pstRec->uiLsID, pstRec->uiVsID);
}

// The table is written before the standby hears of it. If telling the standby fails, the error is
// returned although the local record is not taken back.
uint32_t CFG_InsertStartupRecAndBackup(const CFG_CFGFILE_REC *pstRec, uint32_t uiLrID, uint32_t uiVrID,
                                       CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_InsertCfgFileRecord(pstRec, pstLocal, uiLrID, uiVrID))
        return Fail(uiRet, "InsertCfgFile");
    CFG_CFGFILE_REC stCopy = *pstRec; // the event copies it once more
    if (uint32_t uiRet = TellStandby(CFG_BAKEVT_NEW_CFG_FILE, &stCopy, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Ls %u, Vs %u, file %s, ConfigID=0x%x, FileCrc=0x%x, UsrCfgChgId=0x%x",
                 stCopy.uiLsID, stCopy.uiVsID, stCopy.aucFileName, stCopy.uiConfigID, stCopy.uiFileCrc,
                 stCopy.uiUsrCfgChgId);
        return Fail(uiRet, "ExecBackup");
    }
    return CFG_OK;
}

// ---- Records of files ----------------------------------------------------------------------------------

uint32_t CFG_InsertStartupFileRec(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t uiConfigId,
                                  uint32_t uiUserConfigId, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertStartupFile");
    // The 0 between the two ids is the check sum, which SetCrc fills in once the name has been
    // copied.
    CFG_CFGFILE_REC stRec{uiLrID, uiVrID, {}, uiConfigId, 0, uiUserConfigId};
    if (uint32_t uiRet = CopyText(stRec.aucFileName, szName))
        return Fail(uiRet, "aucFileName");
    SetCrc(stRec, uiVrID == NO_VS ? 0 : uiVrID, pstLocal);
    return Replace(stRec, pstLocal);
}

// Takes a full path, unlike CFG_InsertStartupFileRec, which takes the name as it will be stored. A
// path outside both folders gives success without a record.
uint32_t CFG_InsertUserCfgFileRec(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, uint32_t uiConfigId,
                                  uint32_t uiUserConfigId, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertUserCfgFile");
    CFG_CFGFILE_REC stRec{uiLrID, uiVrID, {}, 0, 0, 0};
    char szFile[CFG_PATH_LEN];
    if (uint32_t uiRet = CopyText(szFile, szPath))
        return Fail(uiRet, "FilePath");
    // Whichever test succeeds also fills in the file name of the record. SetCrc and Replace depend
    // on it, so this has to come before them.
    if (!CFG_IsFileInVsHomeDir(uiLrID, uiVrID, szFile, stRec.aucFileName, pstLocal) &&
        !CFG_IsFileInVsBakHomeDir(uiLrID, uiVrID, szFile, stRec.aucFileName, pstLocal))
        return CFG_OK; // no startup file
    if (!KEL_VFS_IsFileExist(szFile))
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "IsFileExist");
    SetCrc(stRec, uiVrID, pstLocal);
    CFG_SetCfgStartupTblConfigId(&stRec, uiConfigId, uiUserConfigId, uiLrID, uiVrID);
    SetUserChangeOfDatabase(stRec, szFile, pstLocal);
    return Replace(stRec, pstLocal);
}

// The inner file is recorded under virtual system 0, whichever one was saved. The saved one only
// helps to decide between the main and the backup folder.
uint32_t CFG_InsertInnerCfgFileRec(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext);
    if (!pstSave || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertInnerCfgFile");
    const uint32_t uiLrID = pstSave->uiLrId;
    char szPath[CFG_PATH_LEN] = "";
    const bool bBackup = CFG_IsVsBakHomeFullPath(uiLrID, pstSave->uiVrId, pstSave->aucFileName, pstLocal);
    auto *pfnPath = bBackup ? CFG_GetBakInnerCfgFileNamePath : CFG_GetInnerCfgFileNamePath;
    if (uint32_t uiRet = pfnPath(uiLrID, 0, szPath, pstLocal))
        return Fail(uiRet, "GetInnerPath");
    // CFG_InsertSaveCfgFileRec looks for exactly this error and tolerates it when a virtual system
    // other than 0 was saved.
    if (!KEL_VFS_IsFileExist(szPath))
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "IsFileExist");
    CFG_CFGFILE_REC stRec{uiLrID, 0, {}, 0, 0, 0};
    CopyText(stRec.aucFileName, CFG_FILE_INNER);
    SetCrc(stRec, 0, pstLocal);
    CFG_SetCfgStartupTblConfigId(&stRec, pstSave->uiConfigId, pstSave->uiUserConfigId, uiLrID, 0);
    return Replace(stRec, pstLocal);
}

// Each step needs the one before to succeed, apart from the tolerated missing inner file. Records
// made before an error remain.
uint32_t CFG_InsertSaveCfgFileRec(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext);
    if (!pstSave || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertSaveCfgFile");
    if (pstSave->uiVsysId != 0) {
        CFG_DEBUG("CFG_InsertSaveCfgFileRec vsys id is %u \r\n", pstSave->uiVsysId);
        return CFG_OK;
    }
    // A board that saves bare databases has no inner file. The file of its virtual system needs a record all the same:
    // without one it is not known as the running configuration, and a start would replay it over later commits.
    if (!pstSave->ucDataObject) {
        const uint32_t uiRet = Report(CFG_InsertInnerCfgFileRec(pstContext, pstLocal), "InsertInner");
        // A save of virtual system 3 goes on when the inner file is missing, whereas a save of
        // virtual system 0 returns that error. Other errors end both.
        const bool bNeedsNone = pstSave->uiVrId != 0 && uiRet == CFG_ERR_FILE_IS_NOT_EXIST;
        if (uiRet && !bNeedsNone)
            return uiRet;
    }
    if (pstSave->ucInnerFileOnly)
        return CFG_OK;
    if (uint32_t uiRet = CFG_InsertUserCfgFileRec(pstSave->uiLrId, pstSave->uiVrId, pstSave->aucFileName,
                                                  pstSave->uiConfigId, pstSave->uiUserConfigId, pstLocal))
        return Fail(uiRet, "InsertUserCfg");
    // The choice follows only after the file has its record. An error in the steps below doesn't
    // undo it.
    UpdateChoiceOnSave(pstSave->uiVrId, pstSave->aucFileName, pstLocal);
    if (uint32_t uiRet = InsertSecondRecord(*pstSave, pstLocal))
        return Fail(uiRet, "InsertFldIdIas");
    if (uint32_t uiRet = InsertVsRecords(*pstSave, pstLocal))
        return Fail(uiRet, "InsertUser");
    return CFG_OK;
}

// ---- Deleting files --------------------------------------------------------------------------------------

uint32_t CFG_DeleteCfgFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteCfgFile");
    // An attached virtual system works in the folder of its logical system, so that one's startup files count.
    uiVrID = ServingVs(uiLrID, uiVrID);
    // Has to stand before the deletions below, so that a refusal leaves both record and file
    // untouched. It uses the mapped virtual system, as do the steps after it.
    if (CFG_IsCurrStartupFile(uiLrID, uiVrID, szName, pstLocal) ||
        CFG_IsNextStartupFile(uiLrID, uiVrID, szName, pstLocal))
        return Fail(CFG_ERR_FILE_USED_BY_SYSTEM, "IsCurrStartup");
    // The record goes before the file. A missing record is no error here, so a file that was never
    // recorded can still be deleted.
    if (uint32_t uiRet = DeleteOld(uiLrID, uiVrID, szName, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_DeletePersistentStartupFile(uiLrID, uiVrID, szName, pstLocal))
        return Fail(uiRet, "DeletePersist");
    return CFG_OK;
}

// Removes the file from the main folder and its copy from the backup folder. Only the main folder
// decides the result; trouble with the copy is merely logged.
uint32_t CFG_DeletePersistentStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeletePersist");
    const char *szBase = CMF_GetFileNameFromPath(szName);
    if (!szBase || !*szBase)
        return Fail(CFG_ERR_PARA_INVALID, "DeletePersist");
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return Fail(uiRet, "MakeFullPathErr");
    // This value survives only if the main file is missing, and is then returned even when a
    // backup copy gets removed. Otherwise the result of the deletion replaces it.
    uint32_t uiRet = CFG_ERR_FILE_IS_NOT_EXIST;
    if (KEL_VFS_IsFileExist(szPath) && (uiRet = CFG_DeleteFile(szPath, pstLocal)))
        Fail(uiRet, "DeletCfgfileFail");
    // Runs even if the main file was missing or could not be deleted. It reuses szPath, so the
    // main path is gone from here on, and looks for the bare name without folders.
    if (CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szBase, szPath, pstLocal) == CFG_OK && PLT_RemoveFile(szPath))
        CFG_DEBUG("Delete backup file fail");
    return uiRet;
}

// ---- Questions -------------------------------------------------------------------------------------------

uint32_t CFG_GetStartupFileRecord(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint32_t uiNext,
                                  CFG_CFGFILE_REC *pstRec)
{
    if (!pstLocal || !pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetStartupFile");
    char szName[CFG_FILE_NAME_LEN] = "";
    auto *pfnGet = uiNext ? CFG_GetNextStartupFile : CFG_GetCurrStartupFile;
    if (uint32_t uiRet = pfnGet(uiLrID, uiVrID, szName, pstLocal))
        return Fail(uiRet, "GetStartupFile");
    // No startup file set gives the same answer as a startup file without a record, so callers
    // have one case to handle for both.
    return *szName ? CFG_GetCfgFileRecord(uiLrID, uiVrID, pstLocal, szName, pstRec) : uint32_t{PLT_ERR_NOT_FOUND};
}

bool CFG_IsCurrStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return IsStartupFile(CFG_GetCurrStartupFile, uiLrID, uiVrID, szName, pstLocal);
}

bool CFG_IsNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return IsStartupFile(CFG_GetNextStartupFile, uiLrID, uiVrID, szName, pstLocal);
}

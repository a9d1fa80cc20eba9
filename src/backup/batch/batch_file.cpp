// The files of a batch: checkpoints, startup files, and what else appends them to an event.
#include "backup/batch/batch_item.h"
#include "backup/type/config_file_type.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "checkpoint/management_file.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/rollback/rollback_target.h"
#include "checkpoint/user_label.h"
#include "debug/log_id.h"
#include "file/configuration_file.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/helpers/checkpoint_folder.h"
#include "platform/system/startup.h"
#include "query/own_class.h"
#include "restore/class_restore.h"
#include "restore/database/adaptation_file.h"
#include "vs/description.h"

namespace
{

// Both are mere thresholds for a note and cut nothing off. With uiMaxLabelNum at 20, the note
// comes from 100 checkpoints on (20 + 80), and MANY_DOMAINS brings one for the 21st domain and
// each after it.
constexpr uint32_t AUTOMATIC_CKP_NUM = 80, MANY_DOMAINS = 20;

void LogTransfer(const char *szWhat, const char *szName, const CFG_LOCAL_DATA *pstLocal)
{
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_TRANSFER, "%s%s%s", "TransferFile", szWhat, szName);
}

// Without one the standby loses what a former virtual system of that name has left there.
uint32_t AppendInnerFileOfVs(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_MakeStartupFullPath(pstLocal->uiLrID, uiVrID, CFG_FILE_INNER, szPath, pstLocal))
        return Fail(uiRet, "InnerPath");
    if (KEL_VFS_IsFileExist(szPath))
        return AppendStartupFile(pstTrans, uiVrID, CFG_FILE_INNER, CFG_BAK_SKIP_RESTORE, pstLocal);
    // Only the ids and the bare file name go into the record, not the path that was tested above.
    CFG_BAK_DEL_CFGFILE stDelete{.uiLrID = pstLocal->uiLrID, .uiVrID = uiVrID};
    CopyText(stDelete.aucFileName, CFG_FILE_INNER);
    return CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_DELETE_CFG_FILE, &stDelete, sizeof(stDelete),
                                           pstLocal);
}

} // namespace

// Domain 0 counts as having its own files without its mode being asked; another domain does so
// only when it is detached.
bool HasOwnFiles(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return !uiVrID || CFG_VsModeGet(uiLrID, uiVrID, pstLocal) == CFG_VS_MODE_DETACHED;
}

// ---- Startup files

uint32_t AppendStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, const char *szName, uint8_t ucFlag,
                           CFG_LOCAL_DATA *pstLocal, uint16_t usType)
{
    // The absolute path is derived from the relative one, so both name the same file. A file that
    // does not exist ends in CFG_OK, because AppendBakFile passes over it.
    CFG_BAK_FILE_REC stFile = NewBakFile(uiVrID, pstLocal);
    if (uint32_t uiRet = CFG_MakeStartupRelFullPath(pstLocal->uiLrID, uiVrID, szName, stFile.acFileRelPath, pstLocal))
        return Fail(uiRet, "RelFullPath");
    if (uint32_t uiRet = CFG_GetAbsolutPathName(stFile.acFileRelPath, stFile.acFileAbsPath, pstLocal))
        return Fail(uiRet, "AbsolutPath");
    return AppendBakFile(pstTrans, usType, stFile, ucFlag, pstLocal);
}

// The relative path is fixed whatever szPath is, so a database lying under another name is still
// announced as data/app/config.dat. A failure is reported but not returned, so the caller goes on.
void AppendDatabase(CFG_BAK_TRANS *pstTrans, const char *szPath, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_FILE_REC stFile = NewBakFile(0, pstLocal);
    CopyText(stFile.acFileRelPath, "data/app/config.dat");
    CopyText(stFile.acFileAbsPath, szPath);
    Report(AppendBakFile(pstTrans, CFG_BACKUP_TYPE_COPY_COMMFILE, stFile, ucFlag, pstLocal), "AppendObj");
}

// True only if a startup database is found and its path is, character for character, the backup
// path. On false szCopy need not be empty: it keeps a path that was found but differs.
bool IsStartupDatabaseSetAside(char (&szCopy)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    char szBackup[CFG_PATH_LEN] = "";
    return FindStartupDatabase(szCopy, pstLocal) && CFG_GetBakRelDbPath(szBackup, pstLocal) == CFG_OK &&
           strcmp(szCopy, szBackup) == 0;
}

// The result is that of the inner file alone. Trouble with the database is reported and does not
// keep the inner file back.
uint32_t AppendInnerFiles(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal)
{
    char szDatabase[CFG_PATH_LEN] = "";
    if (Report(CFG_GetRelDBFileFullPathName(szDatabase, pstLocal), "AbsolutPath") == CFG_OK)
        AppendDatabase(pstTrans, szDatabase, ucFlag, pstLocal);
    return Report(AppendStartupFile(pstTrans, uiVrID, CFG_FILE_INNER, ucFlag, pstLocal), "AppendObj");
}

// Both paths start empty, and the caller has to fill them before AppendBakFile, which tests the
// absolute one.
CFG_BAK_FILE_REC NewBakFile(uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal, uint32_t uiStoreMode)
{
    CFG_BAK_FILE_REC stFile{};
    stFile.uiLrId = pstLocal->uiLrID;
    stFile.uiVrId = uiVrID;
    stFile.uiStoreMode = uiStoreMode;
    return stFile;
}

// A missing file gives CFG_OK with nothing appended, so a caller that must tell "absent" from
// "appended" has to test for the file itself. bSnapshot selects the append with protect mode. As
// stFile is a reference, sizeof gives the size of the whole record, not of a pointer.
uint32_t AppendBakFile(CFG_BAK_TRANS *pstTrans, uint16_t usType, const CFG_BAK_FILE_REC &stFile, uint8_t ucFlag,
                       CFG_LOCAL_DATA *pstLocal, bool bSnapshot)
{
    if (!KEL_VFS_IsFileExist(stFile.acFileAbsPath))
        return CFG_OK;
    const uint32_t uiRet =
        bSnapshot
            ? CFG_AppendObj2BakTransWithProtectMode(pstTrans, usType, &stFile, sizeof(stFile), ucFlag, pstLocal)
            : CFG_AppendObj2BakTransByPtrWithContinueFlag(pstTrans, usType, &stFile, sizeof(stFile), ucFlag, pstLocal);
    CFG_LogAddFileOperation(stFile.acFileAbsPath, pstLocal, uiRet);
    return uiRet;
}

// ---- Checkpoints

uint32_t CFG_BakRollbackFile(CFG_BAK_TRANS *pstTrans, uint32_t uiIsMngFile, const char *szFileName, uint32_t uiVrID,
                             CFG_LOCAL_DATA *pstLocal)
{
    // uiIsMngFile decides three things together: the relative path, the full path and the event
    // type. A management file goes as COPY_COMMFILE, a checkpoint as COPY_STARTUPFILE. The full
    // path is asked for only once the relative one has been made.
    CFG_BAK_FILE_REC stFile = NewBakFile(uiVrID, pstLocal);
    uint32_t uiRet = uiIsMngFile ? CFG_GetMngCkpFileRelPath(uiVrID, szFileName, stFile.acFileRelPath, pstLocal)
                                 : CFG_GetCkpFileRelPath(uiVrID, szFileName, stFile.acFileRelPath, pstLocal);
    if (!uiRet)
        uiRet = uiIsMngFile ? CFG_GetTargetCkpMngFileFullPath(stFile.acFileAbsPath, szFileName, uiVrID)
                            : CFG_GetTargetCkpFileFullPath(stFile.acFileAbsPath, szFileName, uiVrID);
    if (uiRet)
        return Fail(uiRet, "CkpFilePath");
    // Tested here and not left to AppendBakFile, so that the absence is logged with the event
    // type. It is no failure: the remaining files still go.
    if (!KEL_VFS_IsFileExist(stFile.acFileAbsPath)) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "EventType = %d ,Ckp file = %s is not exist when cfg is backing up.",
                 pstTrans->usEventType, szFileName);
        return CFG_OK;
    }
    uiRet = CFG_AppendObj2BakTransWithProtectMode(
        pstTrans, uiIsMngFile ? CFG_BACKUP_TYPE_COPY_COMMFILE : CFG_BACKUP_TYPE_COPY_STARTUPFILE, &stFile,
        sizeof(stFile), CFGGetCommitLabelContiueFlag(), pstLocal);
    CFG_LogBackUpCheckPoint(szFileName, pstLocal, uiRet);
    return uiRet ? Fail(uiRet, "AppendObj") : CFG_OK;
}

uint32_t CFG_BakCkpMngFile(CFG_BAK_TRANS *pstTrans, const char *szFileName, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_BakRollbackFile(pstTrans, 1, szFileName, uiVrID, pstLocal), "BakCkpMngFile");
}

uint32_t CFG_BakTestRunCkpFile(CFG_BAK_TRANS *pstTrans, const char *szFileName, uint32_t uiVrID,
                               CFG_LOCAL_DATA *pstLocal)
{
    return CFG_BakCkpMngFile(pstTrans, szFileName, uiVrID, pstLocal);
}

uint32_t CFG_BakOneCkpFile(CFG_BAK_TRANS *pstTrans, uint32_t uiCommitId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_CKP_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_GetCkpFileName(uiCommitId, szName, sizeof(szName)))
        return Fail(uiRet, "GetCkpFileName");
    return CFG_BakRollbackFile(pstTrans, 0, szName, uiVrID, pstLocal);
}

// The base lies under the path of the management files but is sent with the type of a checkpoint.
// CFG_BakRollbackFile ties path and type together, so it cannot be used for this file.
uint32_t CFG_BakBaseCkpFile(CFG_BAK_TRANS *pstTrans, uint32_t uiCommitId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_CKP_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_GetCkpFileName(uiCommitId, szName, sizeof(szName)))
        return Fail(uiRet, "GetCkpFileName");
    CFG_BAK_FILE_REC stFile = NewBakFile(uiVrID, pstLocal);
    if (uint32_t uiRet = CFG_GetMngCkpFileRelPath(uiVrID, szName, stFile.acFileRelPath, pstLocal))
        return Fail(uiRet, "CkpFilePath");
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(stFile.acFileAbsPath, szName, uiVrID))
        return Fail(uiRet, "CkpFilePath");
    return Report(AppendBakFile(pstTrans, CFG_BACKUP_TYPE_COPY_STARTUPFILE, stFile, CFG_BAK_SKIP_RESTORE, pstLocal,
                                BAK_FILE_AS_IT_IS_NOW),
                  "AppendObj");
}

uint32_t CFG_BakAllCkpFiles(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsCkpCb");
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CFG_GetCkpNum(uiVrID, &uiNum, pstLocal))
        return Fail(uiRet, "GetCkpNum");
    if (uiNum >= pstLocal->stCheckpoint.uiMaxLabelNum + AUTOMATIC_CKP_NUM)
        Note("CkpInfoNum", uiNum);
    // uiNum limits both lists together and the labelled ones go first, so the normal ones are cut.
    // With uiNum 3, two labels and four normal checkpoints, both labels and the first normal one
    // are sent. The base below is outside this count.
    uint32_t uiSent = 0;
    for (const DLL_LIST *pstList : {&pstCkpCb->stLabelList, &pstCkpCb->stNormalList})
        for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(*pstList))
            if (uiSent++ < uiNum)
                if (uint32_t uiRet = CFG_BakOneCkpFile(pstTrans, stCkp.stRec.uiCommitId, uiVrID, pstLocal))
                    return uiRet;
    if (pstCkpCb->pstBase)
        if (uint32_t uiRet = CFG_BakBaseCkpFile(pstTrans, pstCkpCb->pstBase->stRec.uiCommitId, uiVrID, pstLocal))
            return uiRet;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "When cfg is backing up, NormalCkpNum is =%u, uiLabelCkpNum is = %u",
             pstCkpCb->stNormalList.uiCount, pstCkpCb->stLabelList.uiCount);
    return CFG_OK;
}

// The checkpoints go first, then the management files, then the rollback handle. A management file
// that does not exist is passed over, but a missing rollback handle is a failure, even though the
// files have been appended by then.
uint32_t CFG_BakVsConfigCheckpointFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_BakAllCkpFiles(pstTrans, uiVrID, pstLocal))
        return Fail(uiRet, "BakAllCkpFiles");
    for (const char *szName : {CFG_CKP_MNG_FILE, CFG_CKP_LABEL_MNG_FILE, CFG_ROLLBACK_RESULT_FILE})
        if (uint32_t uiRet = CFG_BakCkpMngFile(pstTrans, szName, uiVrID, pstLocal))
            return uiRet;
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstRollback)
        return Fail(CFG_ERR_PARA_NULLPTR, "RollbackHandle");
    return Report(CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_ROLLBACK, pstRollback, sizeof(*pstRollback),
                                                  pstLocal),
                  "AppendObj");
}

// UINT32_MAX asks for every domain in the list. A single domain without files of its own gives
// CFG_OK and appends nothing.
uint32_t CFG_BakConfigCheckpointFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (uiVrID != UINT32_MAX)
        return HasOwnFiles(pstLocal->uiLrID, uiVrID, pstLocal)
                   ? CFG_BakVsConfigCheckpointFile(pstTrans, uiVrID, pstLocal)
                   : CFG_OK;
    uint32_t uiNum = 0;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (++uiNum > MANY_DOMAINS)
            Note("MORE_VRNUM_MAX", uiNum);
        if (HasOwnFiles(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal))
            if (uint32_t uiRet = CFG_BakVsConfigCheckpointFile(pstTrans, stVrCb.uiVrID, pstLocal))
                return uiRet;
    }
    return CFG_OK;
}

uint32_t CFG_BakConfigReplaceFile(CFG_BAK_TRANS *pstTrans, const char *szFileName, uint32_t uiVrID,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_FILE_REC stFile = NewBakFile(uiVrID, pstLocal, CFG_BAK_STORE_MEMORY);
    // The handle may have the file's full path, which the other board would refuse.
    if (uint32_t uiRet = CopyText(stFile.acFileRelPath, CMF_GetFileNameFromPath(szFileName)))
        return Fail(uiRet, "RepFileName");
    if (uint32_t uiRet =
            CFG_GetConfigReplaceFilePath(uiVrID, stFile.acFileAbsPath, sizeof(stFile.acFileAbsPath), szFileName))
        return Fail(uiRet, "RepFilePath");
    // The absence is reported, yet the answer is CFG_OK, so that a replace file that is gone does
    // not fail the event.
    if (!KEL_VFS_IsFileExist(stFile.acFileAbsPath)) {
        CFG_DEBUG("The configuration replace file %s is not exist!\r\n", szFileName);
        Fail(CFG_ERR_FILE_IS_NOT_EXIST, "RepFileNoExst");
        return CFG_OK;
    }
    const uint32_t uiRet =
        AppendBakFile(pstTrans, CFG_BACKUP_TYPE_REPLACE_FILE, stFile, CFG_BAK_SKIP_RESTORE, pstLocal);
    return uiRet ? Fail(uiRet, "PtrWithContinue") : CFG_OK;
}

// ---- Startup files

uint32_t CFG_BakVsConfigStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint8_t ucFlag)
{
    // Sends the next startup file, the inner files and the current startup file, in that order.
    // ucFlag applies to the next file only; the others go with CFG_BAK_SKIP_RESTORE. An empty name
    // means there is no such file.
    char szNext[CFG_PATH_LEN] = "", szCurrent[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFile(pstLocal->uiLrID, uiVrID, szNext, pstLocal))
        return Fail(uiRet, "NextStartup");
    if (uint32_t uiRet = CFG_GetCurrStartupFile(pstLocal->uiLrID, uiVrID, szCurrent, pstLocal))
        return Fail(uiRet, "CurrStartup");
    if (*szNext)
        if (uint32_t uiRet = AppendStartupFile(pstTrans, uiVrID, szNext, ucFlag, pstLocal))
            return Fail(uiRet, "NextAppendObj");
    // Domain 0 sends its database along with the inner file. For another domain a missing inner
    // file becomes an order to delete it.
    if (uint32_t uiRet = uiVrID ? AppendInnerFileOfVs(pstTrans, uiVrID, pstLocal)
                                : AppendInnerFiles(pstTrans, 0, CFG_BAK_SKIP_RESTORE, pstLocal))
        return uiRet;
    // When the system has started from the file it will start from next, the two names are equal
    // and the file is not sent twice.
    if (*szCurrent && strcmp(szCurrent, szNext) != 0)
        if (uint32_t uiRet = AppendStartupFile(pstTrans, uiVrID, szCurrent, CFG_BAK_SKIP_RESTORE, pstLocal))
            return Fail(uiRet, "CurrAppendObj");
    return CFG_OK;
}

uint32_t CFG_BakLrPafStartupFile(CFG_BAK_TRANS *pstTrans, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_PATH_LEN] = "", szCurrent[CFG_PATH_LEN] = "";
    // Unlike in CFG_BakVsConfigStartupFile, names that cannot be read are only noted, and the
    // event goes on without these files.
    if (CFG_GetNextStartupPaf(szNext, pstLocal) || CFG_GetCurrStartupPaf(szCurrent, pstLocal)) {
        Note("StartupPaf");
        return CFG_OK;
    }
    if (*szNext)
        if (uint32_t uiRet = AppendStartupFile(pstTrans, 0, szNext, CFG_BAK_SKIP_RESTORE, pstLocal))
            return Fail(uiRet, "NextPaf");
    if (*szCurrent && strcmp(szCurrent, szNext) != 0)
        if (uint32_t uiRet = AppendStartupFile(pstTrans, 0, szCurrent, CFG_BAK_SKIP_RESTORE, pstLocal))
            return Fail(uiRet, "CurrPaf");
    return CFG_OK;
}

uint32_t CFG_BakPafStartupFile(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    // During an upgrade neither the files nor the two PAF objects below are sent.
    if (IsUpgrading(pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = CFG_BakLrPafStartupFile(pstTrans, pstLocal->uiLrID, pstLocal))
        return Fail(uiRet, "BakLrPaf");
    for (uint16_t usType : {CFG_BACKUP_TYPE_CUR_PAF, CFG_BACKUP_TYPE_NEXT_PAF})
        if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, usType, 0, pstLocal))
            return Fail(uiRet, "PAFAppendObj");
    return CFG_OK;
}

// ---- A virtual system has been restored

uint32_t CFG_BakVsRestoreOver(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t SECTION = 80, RUNS = 1;
    CMF_DB_CONDS stConds{};
    // One condition, whose value is the domain's id; its other fields stay zero from the
    // initialisation.
    stConds.usNum = 1;
    memcpy(stConds.astCond[0].aucValue, &uiVrID, sizeof(uiVrID));
    CMF_VS_CONTAINER stVs{};
    if (uint32_t uiRet = CFG_GetRecordFromAppDB(CFG_CLASS_VS_CONTAINER, &stConds, &stVs, sizeof(stVs), 1))
        return Fail(uiRet, "VsContainer");
    // Nothing is sent for a virtual system that runs already, nor while this component still waits
    // in BUILDRUN_RESTORE_WAIT.
    if (stVs.uiStatus == RUNS || pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT)
        return CFG_OK;
    // The domain is entered on this board first; if that fails, no event tells the standby of it.
    if (uint32_t uiRet = DEP_AddBuildrunHaVRInfo(uiVrID, SECTION))
        return Fail(uiRet, "BuildrunHaVR");
    const uint64_t ullStart = 0;
    const uint32_t uiRet =
        CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_BUILDRUN_VR, &ullStart, sizeof(ullStart), pstLocal);
    return uiRet ? Fail(uiRet, "AppendObj") : CFG_OK;
}

// ---- Diagnosis

uint8_t CFGGetCommitLabelContiueFlag(void)
{
    // This is the flag for everything CFG_BakRollbackFile appends, management files as well as
    // checkpoints, so a change here reaches both.
    return CFG_BAK_SKIP_ALL;
}

void CFG_LogAddFileObjectFail(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    LogTransfer("AddObjectFail", szName, pstLocal);
}

void CFG_LogRestoreFileObjectFail(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    LogTransfer("RestoreObjectFail", szName, pstLocal);
}

void CFG_LogAddFileOperation(const char *szName, CFG_LOCAL_DATA *pstLocal, uint32_t uiResult)
{
    if (uiResult)
        CFG_LogAddFileObjectFail(szName, pstLocal);
}

// Outside a running batch a failure leaves no line in the transfer log; the caller still gets its
// result.
void CFG_LogBackUpCheckPoint(const char *szName, CFG_LOCAL_DATA *pstLocal, uint32_t uiResult)
{
    if (uiResult && IsBatchRunning(pstLocal->stBackupCb))
        CFG_LogAddFileObjectFail(szName, pstLocal);
}

void CFG_LogRestoreStartUpFileFail(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    // A name ending in .chk is logged only while BatchState is CFG_BATCH_TODO, any other name in
    // every state. In another state a.chk leaves no line, but a.cfg does. The ending is compared
    // with its case.
    if (!std::string_view(szName).ends_with(".chk") || pstLocal->stBackupCb.BatchState == CFG_BATCH_TODO)
        CFG_LogRestoreFileObjectFail(szName, pstLocal);
}

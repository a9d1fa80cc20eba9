#include "backup/batch/batch_standby.h"

#include <string>

#include "backup/standby/standby.h"
#include "backup/step_trace.h"
#include "backup/type/file_object.h"
#include "checkpoint/checkpoint_folder.h"
#include "commit/trial/testrun.h"
#include "debug/log_id.h"
#include "file/save/save_admission.h"
#include "file/startup/own_start.h"
#include "file/startup/point_base.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/list.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "ha/role/self_failure.h"
#include "ha/upgrade/upgrade.h"
#include "platform/database/base_data.h"
#include "platform/database/running.h"
#include "platform/depository/integrity_key.h"
#include "platform/helpers/comparison.h"
#include "platform/model/master_atom.h"
#include "platform/model/point.h"
#include "platform/model/trial_note.h"
#include "platform/system/protected_file.h"
#include "vs/startup_source.h"
#include "vs/waiting_files.h"

namespace
{

constexpr char RECEIVED[] = "backup"; // in front of the names of files that wait for the batch's end
constexpr char RECEIVED_POINTS[] = "backupcfgdiff_*";

uint32_t PathOf(const char *szName, char (&szPath)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    return CMF_DBDiff_GetFullPath(szName, szPath, sizeof(szPath), pstLocal);
}

uint32_t Release(const char *szNew, CFG_LOCAL_DATA *pstLocal)
{
    char szSource[CFG_PATH_LEN] = "", szTarget[CFG_PATH_LEN] = "";
    uint32_t uiRet = PathOf(szNew, szSource, pstLocal);
    if (!uiRet)
        uiRet = PathOf(szNew + strlen(RECEIVED), szTarget, pstLocal);
    if (!uiRet)
        uiRet = KEL_Rename(szSource, szTarget);
    CFG_DEBUG("ReplaceDiffFile rename file srcName:%s dstName:%s, return 0x%x.", szSource, szTarget, uiRet);
    return uiRet;
}

// Points that an earlier batch has brought before it was broken off. Commit numbers may have been used again since.
void DropReceivedPoints(CFG_LOCAL_DATA *pstLocal)
{
    char szPattern[CFG_PATH_LEN] = "";
    if (PathOf(RECEIVED_POINTS, szPattern, pstLocal) == CFG_OK)
        for (const auto &[path, name] : FilesLike(szPattern))
            Report(PLT_RemoveFile(path.c_str()), "DropReceived");
}

// All objects are in place: this board stands as the master does.
uint32_t Finish(char *szTrace, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    Report(CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal), "GetRDBID");
    if (uint32_t uiRet = MIM_DRM_CheckRDBPkgVersionByDBID(uiRdbId)) {
        AddStep(szTrace, "MIM_DRM_CheckRDBPkgVersionByDBID ret(%u)\n", uiRet);
        LogTrouble(uiRet, szTrace, pstLocal);
    }
    CFG_DEBUG("[CFG_Bakevt_BatchBackupEffect] Effect End");
    Report(CFG_ConfigPolicyGet(&pstLocal->stPolicy, pstLocal), "ConfigPolicyGet");
    Report(MIM_RefreshMasterCacheForDimCfgWhiteList(uiRdbId, pstLocal), "DimCfgWhiteList");
    // A take-over would else unpack the virtual systems' files of the archive that this board has started from.
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        stVrCb.DatStart = 0;
    DropCheckpointsSetAside(pstLocal);
    if (uint32_t uiRet = CFG_BatchBackupReplaceDiffFiles(pstLocal)) // otherwise the next start gives what has come
        return uiRet;
    CFG_DEBUG("Update batch backup state to %u form %u, File: %s, FUNC: %s, Line: %u\r\n", CFG_BATCH_END,
              pstLocal->stBackupCb.BatchState, __FILE__, __func__, __LINE__);
    pstLocal->stBackupCb.BatchState = CFG_BATCH_END;
    // Whether they wait is known from the list of startup files, which the batch has brought.
    CFG_VsStartupSectionClean(pstLocal->uiLrID, pstLocal);
    DeleteFilesOfAbsentVs(pstLocal);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BATCH_END, CFG_OK);
    AddStep(szTrace, "BATCHBAK_END ret(%u)\n", CFG_OK);
    return CFG_OK;
}

} // namespace

uint32_t CFG_Bakevt_BatchBackupEffect(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[CFG_Bakevt_BatchBackupEffect] Effect start....");
    char szTrace[CFG_STEP_TRACE_SIZE] = "";
    AddStep(szTrace, "Begin to batch backup Effect\n");
    const bool bBegins = pstTrans->pstCurObj && &pstTrans->pstCurObj->stNode == PLT_ListFirst(&pstTrans->stObjList);
    if (bBegins) {
        pstLocal->isCfg2dbRestore = 0; // whatever this board has started from
        DropReceivedPoints(pstLocal);
        if (uint32_t uiRet = PLT_TakeKeysOfActiveBoard()) // or its next start would refuse the files that come
            return NoWholeCopy(uiRet);
    }
    if (bBegins && HasOwnNextStart(pstLocal))
        if (uint32_t uiRet = KeepOwnStart(pstLocal)) // the power may fail before all has come
            return NoWholeCopy(uiRet);
    uint32_t uiRet = CFG_DefaultEffect(pstTrans, pstLocal);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BATCH_EFFECT, uiRet);
    AddStep(szTrace, "DefaultEffect ret(%u)\n", uiRet);
    if (uiRet) {
        LogTrouble(uiRet, szTrace, pstLocal);
        Fail(uiRet, "DefaultEffect");
        // Checkpoints that found no place are no reason to do without a standby.
        if (uiRet != CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE)
            return NoWholeCopy(uiRet);
    }
    if (pstTrans->usBakState == CFG_BAK_STATE_RESTORED)
        if (uiRet = Finish(szTrace, pstLocal); uiRet)
            return NoWholeCopy(uiRet);
    LogTrouble(uiRet, szTrace, pstLocal);
    return CFG_OK;
}

uint32_t CFG_BatchBackupReplaceDiffFiles(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiLast = 0;
    const bool bStore = HasOwnNextStart(pstLocal);
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal); // its file goes with the old points
    // Both drop what this board has kept. A start would take that otherwise.
    uint32_t uiRet = bStore ? TakeBaseOfBatch(uiBase, pstLocal) : DropOwnStart();
    if (uiRet == CFG_INFO_DCN_PROTECTED) { // less runs than is to come back: this board goes on keeping its own
        DropReceivedPoints(pstLocal);
        return CFG_OK;
    }
    if (uiRet)
        return Fail(uiRet, "NextStart");
    if (!bStore)
        Report(CMF_DBDiff_DeleteAll(0, "BatchBackupReplace", pstLocal), "DeletePoints");
    std::string names;
    char szPattern[CFG_PATH_LEN] = "";
    uiRet = PathOf(RECEIVED_POINTS, szPattern, pstLocal);
    for (const auto &[path, name] : FilesLike(szPattern)) {
        char szResult[32];
        snprintf(szResult, sizeof(szResult), "(Ret:0x%x)", Release(name.c_str(), pstLocal));
        if (names.size() < CFG_STEP_TRACE_SIZE - 1)
            names += " " + name.substr(strlen(RECEIVED)) + szResult;
    }
    Release((std::string(RECEIVED) + PLT_DM_TRIAL_NOTE).c_str(), pstLocal); // there is one only during a trial
    CFG_DEBUG("ReplaceDiffFile rename files end. uiRet:%d.", uiRet);
    CMF_DBDiff_Destroy(0);
    const uint32_t uiInitRet = CMF_DBDiff_Init(0, pstLocal->stPolicy.ucDiffDbParameter, pstLocal);
    if (uiInitRet)
        Fail(uiInitRet, "DBDiffInit");
    else if (SavesEachCommit(pstLocal->stPolicy) && (!bStore || uiBase))
        Report(CMF_DBDiff_UpdateBaseID(0, uiBase, "BatchBackupReplace", pstLocal), "UpdateBaseID");
    TellPointsOfAllTrials(pstLocal); // the note may be that of a batch that was broken off
    if (bStore)
        CMF_DBDiff_DeleteUnusedPoint(0, pstLocal); // the store has them, and needs only those on trial
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    CMF_DiagLogBootEvent("BatchBackupReplace", "Batch Backup DBDiff Effect.base:%u,last:%u,file list:%.511s.", uiBase,
                         uiLast, names.c_str());
    return CFG_OK;
}

uint32_t CFG_DBDiff_BatchBackupRestore(uint32_t, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHead = static_cast<const CFG_BAK_FILE_REC *>(pvData);
    if (!pstLocal || !pstHead) {
        CFG_DEBUG("CMF_DBDiff_BatchBackupRestore without data");
        return CFG_OK;
    }
    if (!pstHead->acFileRelPath[0]) {
        Note("FileNoExistR", CFG_ERR_FILE_IS_NOT_EXIST);
        return CFG_OK;
    }
    char szPath[CFG_PATH_LEN] = "", szTmpPath[CFG_BAK_TMP_PATH_SIZE] = "", szDir[CFG_PATH_LEN] = "",
         szNew[CFG_PATH_LEN] = "";
    CFG_DEBUG("CMF_DBDiff_BatchBackupRestore Rel path %s \r\n", pstHead->acFileRelPath);
    if (uint32_t uiRet = CFG_GetAbsolutPathName(pstHead->acFileRelPath, szPath, pstLocal))
        return Fail(uiRet, "GetAbsoluteRet");
    if (uint32_t uiRet = CFG_GetBakTmpFileAbsPath(pstHead, szTmpPath, pstLocal))
        return Fail(uiRet, "GetTempPathErr");
    const char *szName = CMF_GetFileNameFromPath(szPath);
    if (!szName)
        return Fail(CFG_ERR_PARA_INVALID, "GetAbsoluteRet");

    char szNewName[CFG_PATH_LEN + sizeof(RECEIVED)];
    snprintf(szNewName, sizeof(szNewName), "%s%.63s", RECEIVED, szName);
    if (uint32_t uiRet = PathOf(szNewName, szNew, pstLocal))
        return Fail(uiRet, "GetHeldPath");
    if (uint32_t uiRet = CMF_GetDirPathFromFullPath_Safe(szNew, szDir, sizeof(szDir)))
        return Fail(uiRet, "GetHeldPath");
    if (!KEL_VFS_IsDirExist(szDir))
        if (uint32_t uiRet = CMF_KEL_VFS_CreateDir(szDir, PLT_MODE_FOLDER); uiRet && !KEL_VFS_IsDirExist(szDir))
            return Fail(uiRet, "CreateDir");
    CFG_UndoProtectFile(szPath, pstLocal);
    if (uint32_t uiRet = CFG_RenameTmpFile(szTmpPath, szNew, pstLocal)) {
        CFG_LogRestoreDiffPointFail(szTmpPath, pstLocal, uiRet);
        return Fail(uiRet, "CFG_RenameTmpFileErr");
    }
    CFG_DEBUG("CMF_DBDiff_BatchBackupRestore NewFileAbsPath %s \r\n", szNew);
    return CFG_OK;
}

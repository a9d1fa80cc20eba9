#include "restore/translation/translation_restore.h"

#include <cstdlib>
#include <memory>
#include <string>

#include "file/configuration_file.h"
#include "file/save/save.h"
#include "file/startup/integrity.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"
#include "restore/source/database_file.h"
#include "restore/source/database_source.h"
#include "restore/source/source.h"
#include "restore/start_log.h"
#include "restore/startup_record.h"
#include "restore/translation/translation.h"

namespace
{

uint32_t Copy(const char *szFrom, const char *szTo, const char *szItem)
{
    return Report(CMF_CopyFile(szFrom, szTo), szItem);
}

bool FitsStart(const CFG_RESTORE_CTX &stCtx, const char *szDatabase, CFG_LOCAL_DATA *pstLocal)
{
    const bool bFits = CFG_CanUsedbStartup(stCtx.uiLrID, stCtx.uiVrID, stCtx.szNextPath, szDatabase, 1, 1, 1, pstLocal);
    return bFits && CFG_CheckConfigDat4Restore(stCtx.uiVrID, szDatabase, pstLocal);
}

void SetRestored(CFG_RESTORE_CTX &stCtx, const char *szDatabase, CFG_LOCAL_DATA *pstLocal)
{
    stCtx.usVrState = CFG_LS_RESTORED;
    stCtx.pstRecover->ucResult = CFG_RECOVER_OK;
    Report(CopyText(stCtx.pstVrCb->LsStartupFile, szDatabase), "strncpy_s");
    Report(CopyText(stCtx.pstVrCb->VsMMBFirstStartupFile, stCtx.szNextPath), "strncpy_s1");
    pstLocal->CurrStartupPolicy = CFG_STARTUP_NORMAL_DB;
    CFG_UpdateStartupInfoWhenVsRestoreEnd(stCtx.uiLrID, stCtx.uiVrID, stCtx.szStartupFile, pstLocal);
    stCtx.uiFinalType = CFG_RESTORE_FROM_CFG2DB;
}

} // namespace

// ---- The source of a start -----------------------------------------------------------------------------

uint32_t CFG_RestoreVRDBFromCFG2DB(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx || !pstCtx->pstVrCb || !pstCtx->pstRecover || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreCFG2DB");
    CFG_RESTORE_CTX &stCtx = *pstCtx;
    ForgetStart(*stCtx.pstVrCb);
    char szDatabase[CFG_PATH_LEN] = "";
    const bool bExists = CFG_IsCfgTransFileExist(szDatabase, pstLocal);
    const std::unique_ptr<const char, void (*)(const char *)> unpacked(bExists ? szDatabase : nullptr,
                                                                       CFG_DeleteCfg2DBTmpDir);
    Note("UseCFG2DB", stCtx.usStartupType);
    if (!bExists || !FitsStart(stCtx, szDatabase, pstLocal)) {
        LogStep(CFG_ERR_FILE_INVALIDATA, "cfg2db file verification not ok");
        return CFG_ERR_FILE_INVALIDATA;
    }
    stCtx.usStartupType = static_cast<uint16_t>(stCtx.usStartupType & ~CFG_STARTUP_TYPE_CFG);
    if (uint32_t uiRet = CFG_RestoreVRDBInModeBin(stCtx.uiLrID, stCtx.uiVrID, szDatabase, stCtx.uiMasterDbId,
                                                  stCtx.szRdbName, stCtx.usStartupType, pstLocal))
        return SetFailed(stCtx, uiRet, "CFG2DB", stCtx.szNextPath);
    SetRestored(stCtx, szDatabase, pstLocal);
    CFG_CheckCfgHmac4Restore(stCtx.uiVrID, stCtx.szNextPath, stCtx.szStartupFile, pstLocal);
    pstLocal->isCfg2dbRestore = 1;
    return CFG_OK;
}

bool CFG_IsCfgTransFileExist(char *szDatDbPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!szDatDbPath || !pstLocal) {
        Fail(CFG_ERR_PARA_NULLPTR, "CfgTransFile");
        return false;
    }
    szDatDbPath[0] = '\0';
    char szDat[CFG_PATH_LEN], szText[CFG_PATH_LEN] = "";
    if (CFG_MakeFullPath(CFG_TRANS_TARGET_FILE, CFG_DIR_APP, szDat, sizeof(szDat), pstLocal) ||
        !KEL_VFS_IsFileExist(szDat))
        return false;
    uint32_t uiIniType = 0;
    const uint32_t uiRet = CFG_PrepareDatFileRestore(szDat, szText, szDatDbPath, &uiIniType, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "[cfg2db]Get dat file unsuccessful.");
    return uiRet == CFG_OK;
}

void CFG_DeleteCfg2DBTmpDir(const char *szPath)
{
    char szDir[CFG_PATH_LEN];
    if (!szPath || !*szPath)
        return;
    uint32_t uiRet = CMF_GetDirPathFromFullPath(szPath, szDir);
    if (uiRet == CFG_OK)
        uiRet = CMF_DeleteDir(szDir);
    if (uiRet)
        Fail(uiRet, "DeleteTmpDir");
}

// ---- Files of a save in the translator --------------------------------------------------------------------

uint32_t CFG_CopyCfg2DBSaveFile(const char *szName, const char *szTmpDir, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !szTmpDir)
        return Fail(CFG_ERR_PARA_NULLPTR, "CopySaveFile");
    char szFrom[CFG_PATH_LEN], szTo[CFG_PATH_LEN];
    const uint32_t uiLrID = OwnLogicalSystem();
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, 0, szName, szFrom, pstLocal))
        return Fail(uiRet, "HomePath");
    if (uint32_t uiRet = CFG_GetTmpFullFileName(szName, szTmpDir, szTo, sizeof(szTo), pstLocal))
        return Fail(uiRet, "TmpPath");
    return Copy(szFrom, szTo, "CopySaveFile");
}

uint32_t CFG_GetCfgTransSaveTmpFullFile(const char *szDst, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(0, 0, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetVrCtrlCB");
    const char *szSource = pstVrCb->LsStartupFile;
    return Report(CFG_IsZipFile(szSource, pstLocal) ? CFG_SetSaveContextZipFileNameAndPath(szSource, szDst)
                                                    : CMF_CopyFile(szSource, szDst),
                  "CopyFile");
}

uint32_t CFG_SetSaveContextZipFileNameAndPath(const char *szZip, const char *szDst)
{
    char szName[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CMF_GetZipFileNameInZip(szZip, szName, sizeof(szName)))
        return Fail(uiRet, "GetZipFile");
    TemporaryFolder folder;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetDir");
    if (uint32_t uiRet = KEL_Unzip(szZip, folder.Dir(), 0))
        return Fail(uiRet, "Unzip");
    return CMF_CopyFile(folder.Path(szName).c_str(), szDst);
}

uint32_t CFG_DeleteSaveCfgFileForCfg2DB(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!DMF_IsCfgTransMode())
        return CFG_OK;
    if (!pstSave || !*pstSave->szTmpDir)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelSaveFile");
    const std::string all = std::string(pstSave->szTmpDir) + "/*";
    for (const FolderEntry &file : FilesLike(all))
        if (!CFG_IsDatFile(file.name.c_str(), pstLocal))
            Report(CMF_VFS_DeleteFile(file.path.c_str()), "DelFileErr");
    for (const FolderEntry &folder : FoldersLike(all))
        Report(CMF_DeleteDir(folder.path.c_str()), "DelFileErr");
    return CFG_OK;
}

// ---- Virtual systems in the translator ----------------------------------------------------------------------

// A .dat file brings the configurations of all virtual systems along; a text is that of the logical
// system alone.
bool CFG_CheckCfg2DBVsStart(CFG_LOCAL_DATA *pstLocal)
{
    const char *szGiven = DMF_IsCfgTransMode() ? getenv("SWM_CFG_FILE_NAME") : nullptr;
    return !szGiven || !*szGiven || CFG_IsDatFile(szGiven, pstLocal);
}

uint32_t CFG_CopyCfg2DBVsCfgFile(uint32_t uiVrID, const char *szVsName, CFG_LOCAL_DATA *pstLocal)
{
    if (!DMF_IsCfgTransMode())
        return CFG_OK;
    char szFile[CFG_PATH_LEN] = "", szFrom[CFG_PATH_LEN], szTo[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetVsNextStartupFile(uiVrID, szFile, pstLocal))
        return Fail(uiRet, "VsNextStartup");
    if (!*szFile)
        return CFG_OK;
    if (uint32_t uiRet = CFG_MakeVsExFullPath(szVsName, szFile, szFrom, sizeof(szFrom), pstLocal))
        return Fail(uiRet, "MakeVsEx");
    if (uint32_t uiRet = CFG_MakeVsFullPath(szVsName, szFile, szTo, sizeof(szTo), pstLocal))
        return Fail(uiRet, "MakeVs");
    return Report(PLT_CopyOver(szFrom, szTo), "CopyVsFile");
}

/*
 * Puts a copy of a startup file into a replacement directory that each virtual system has under
 * the board's temporary directory, and checks whether a configuration can be read as text within
 * the size limit. The path functions build on each other, so the copy and a later search for it
 * arrive at the same name. The check takes plain text as it is and goes through InnerStartupFile
 * for archives and dat files.
 */
#include <string>

#include "checkpoint/rollback/rollback_target.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "platform/system/startup_package.h"

namespace
{

// The text of a configuration, of a file or in an archive.
uint32_t CheckText(const char *szPath)
{
    switch (PLT_CheckText(szPath)) {
    case PLT_OK:
        return CFG_OK;
    case PLT_ERR_UNPACKED_TOO_LARGE:
        return Fail(CFG_ERR_OVER_MAX_CONFIG_SIZE, "iFileSize");
    case PLT_ERR_ARGUMENT:
        return Fail(CFG_ERR_FILE_INVALIDATA, "NoText");
    default:
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "Unzip");
    }
}

} // namespace

uint32_t CFG_GetConfigReplaceDir(uint32_t uiVsId, char *szPath, uint32_t uiSize)
{
    if (!szPath)
        return CFG_ERR_PARA_NULLPTR;
    char szBoard[CFG_PATH_LEN];
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szBoard, sizeof(szBoard)))
        return uiRet;
    const int iLen = sprintf_s(szPath, uiSize, "%s/%s_VS%u", szBoard, "ConfReplace", uiVsId);
    return iLen < 0 ? CFG_ERR_PATHNAME_TOO_LONG : CFG_OK;
}

// For virtual system 3 and the file a.cfg the result ends in ConfReplace_VS3/a.cfg, wherever the
// file itself lies.
uint32_t CFG_GetConfigReplaceFilePath(uint32_t uiVsId, char *szPath, uint32_t uiSize, const char *szName)
{
    // While the command line works, the handle has the file's full path.
    const char *szFile = CMF_GetFileNameFromPath(szName);
    if (!szPath || !szFile)
        return CFG_ERR_PARA_NULLPTR;
    char szDir[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetConfigReplaceDir(uiVsId, szDir, sizeof(szDir)))
        return uiRet;
    return sprintf_s(szPath, uiSize, "%s/%s", szDir, szFile) < 0 ? CFG_ERR_PATHNAME_TOO_LONG : CFG_OK;
}

uint32_t CFG_CpyFileToReplaceDir(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN], szFrom[CFG_PATH_LEN], szTo[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetConfigReplaceDir(uiVrID, szDir, sizeof(szDir)))
        return Fail(uiRet, "GetConfig");
    if (uint32_t uiRet = CFG_GetConfigReplaceFilePath(uiVrID, szTo, sizeof(szTo), szName))
        return Fail(uiRet, "GetConfig");
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szFrom, pstLocal))
        return Fail(uiRet, "MakeStartup");
    if (KEL_VFS_IsDirExist(szDir)) {
        Note("RepDirExst", uiVrID);
        CMF_DeleteDir(szDir);
    }
    // A failed creation does not matter when the directory is there all the same, for instance
    // because the deletion above did not remove it.
    if (uint32_t uiRet = CMF_KEL_VFS_CreateDir(szDir, PLT_MODE_OPEN_FOLDER); uiRet && !KEL_VFS_IsDirExist(szDir))
        return Fail(uiRet, "CreateDir");
    // The temporary InnerStartupFile lives until the end of this statement, so its path holds
    // during the whole copy.
    uint32_t uiRet = CMF_CopyFile(InnerStartupFile(szFrom).Path(), szTo);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_DeleteDir(szDir);
    return Fail(uiRet, "CopyFileRet");
}

uint32_t CFG_CheckConfigReplaceFileSize(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsCfgFile(szPath, pstLocal))
        return CheckText(szPath);
    const bool bArchive = CFG_IsZipFile(szPath, pstLocal);
    if (!bArchive && !CFG_IsDatFile(szPath, pstLocal))
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "FileKind");
    const InnerStartupFile file(szPath);
    if (file.Result())
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "Unzip");
    // A dat file has to pass a validity check of its own before its text is looked at.
    if (!bArchive && !CFG_IsDatStartupFileValid(file.Path(), pstLocal))
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "InvalidDatFile");
    return CheckText(file.Path());
}

#include <string>

#include "checkpoint/rollback/rollback_target.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "platform/system/startup_package.h"

namespace
{

uint32_t CheckLength(const std::string &path, const char *szItem)
{
    const int32_t iLen = KEL_VFS_FileLength(path.c_str());
    if (iLen < 0)
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, szItem);
    return iLen > static_cast<int32_t>(CFG_ROLLBACK_MAX_FILE_SIZE) ? Fail(CFG_ERR_OVER_MAX_CONFIG_SIZE, szItem)
                                                                   : CFG_OK;
}

// A small archive can hold enough to fill the disk. The longest text gets as much room again for its database.
uint32_t UnpackWithinLimit(const char *szPath, const char *szDir)
{
    void *pvHandle = nullptr;
    uint32_t uiCode = 0;
    uint32_t uiRet =
        KEL_ZipInterruptUncompressInitEx(szPath, szDir, 2 * CFG_ROLLBACK_MAX_FILE_SIZE, &pvHandle, &uiCode);
    if (uiRet == CFG_OK)
        uiRet = KEL_ZipInterruptUncompress(pvHandle, &uiCode);
    if (pvHandle)
        KEL_ZipInterruptUncompressDestroy(pvHandle, &uiCode);
    return uiRet;
}

// The configuration's text inside a startup file, which holds more than that.
uint32_t CheckStartupFile(const char *szPath)
{
    char szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CMF_GetTimestampDir(szDir, sizeof(szDir)))
        return Fail(uiRet, "GetTimestampDir");
    const std::string text = std::string(szDir) + CFG_FILE_TEXT;
    uint32_t uiRet = UnpackWithinLimit(szPath, szDir);
    if (uiRet == PLT_ERR_UNPACKED_TOO_LARGE)
        uiRet = Fail(CFG_ERR_OVER_MAX_CONFIG_SIZE, "Unzip");
    else if (uiRet || !KEL_VFS_IsFileExist(text.c_str()))
        uiRet = Fail(CFG_ERR_FILE_UNZIP_FAIL, "Unzip");
    else
        uiRet = CheckLength(text, "FileLength");
    CMF_DeleteDir(szDir);
    return uiRet;
}

// The only member of an archive, by what the archive says.
uint32_t CheckArchive(const char *szPath)
{
    char szMember[CFG_PATH_LEN];
    uint64_t ullSize = 0;
    if (uint32_t uiRet = CMF_GetZipFileNameInZip(szPath, szMember, sizeof(szMember)))
        return Fail(uiRet, "GetZipFileName");
    if (uint32_t uiRet = ZIP_GetUncompressSize(szPath, &ullSize))
        return Fail(uiRet, "GetUncompressSize");
    return ullSize > CFG_ROLLBACK_MAX_FILE_SIZE ? Fail(CFG_ERR_OVER_MAX_CONFIG_SIZE, "uiFileSize") : CFG_OK;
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
    if (uint32_t uiRet = CMF_KEL_VFS_CreateDir(szDir, PLT_MODE_OPEN_FOLDER); uiRet && !KEL_VFS_IsDirExist(szDir))
        return Fail(uiRet, "CreateDir");
    uint32_t uiRet = CMF_CopyFile(InnerStartupFile(szFrom).Path(), szTo);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_DeleteDir(szDir);
    return Fail(uiRet, "CopyFileRet");
}

uint32_t CFG_CheckConfigReplaceFileSize(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const bool bText = CFG_IsCfgFile(szPath, pstLocal), bArchive = CFG_IsZipFile(szPath, pstLocal);
    if (bText || bArchive)
        if (uint32_t uiRet = CheckLength(szPath, "iFileSize"))
            return uiRet;
    if (bText)
        return CFG_OK;
    if (!bArchive && !CFG_IsDatFile(szPath, pstLocal))
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "FileKind");
    const InnerStartupFile file(szPath);
    if (file.Result())
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "Unzip");
    if (CFG_IsDatStartupFileValid(file.Path(), pstLocal))
        return CheckStartupFile(file.Path());
    return bArchive ? CheckArchive(file.Path()) : Fail(CFG_ERR_FILE_UNZIP_FAIL, "InvalidDatFile");
}

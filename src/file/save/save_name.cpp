#include "file/save/save_name.h"

#include "file/configuration_file.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/helpers/startup_file.h"
#include "platform/system/archive.h"
#include "platform/system/board.h"
#include "platform/system/file.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup.h"
#include "query/application/application_database.h"
#include "restore/database/own_database.h"
#include "restore/translation/translation_restore.h"
#include "vs/description.h"

namespace
{

template <size_t N> uint32_t Join(char (&szOut)[N], const char *szDir, const char *szName)
{
    const int iLen = snprintf(szOut, N, "%s/%s", szDir, szName);
    if (iLen > 0 && static_cast<size_t>(iLen) < N)
        return CFG_OK;
    szOut[0] = '\0';
    return Fail(CFG_ERR_PATHNAME_TOO_LONG, "SavePath");
}

bool IsMissing(const char *szPath, CFG_LOCAL_DATA *)
{
    if (!*szPath)
        return false;
    if (KEL_VFS_IsFileExist(szPath)) {
        CFG_DEBUG(" CFG save the file  %s OK \r\n", szPath);
        return false;
    }
    CFG_DEBUG(" CFG save Failed, the file  %s, not created \r\n", szPath);
    Fail(CFG_ERR_SAVE_FAILED, "FileNotCreated");
    return true;
}

// A translated text is an archive on every product: it tells which text it belongs to.
bool IsSavedAsDatabase(const char *szFileName, CFG_LOCAL_DATA *pstLocal)
{
    return IsDatabaseOnly(szFileName, pstLocal) && !(DMF_IsCfgTransMode() && CFG_IsDatFile(szFileName, pstLocal));
}

// Packs all that the save has written into one archive. It lies beside the directory and has the
// directory's own name, so that no other save can take it for its own.
uint32_t Pack(CFG_SAVE_CONTEXT *pstSave, char (&szArchive)[256], CFG_LOCAL_DATA *pstLocal)
{
    const int iLen = snprintf(szArchive, sizeof(szArchive), "%s.zip", pstSave->szTmpDir);
    if (iLen < 0 || static_cast<size_t>(iLen) >= sizeof(szArchive))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "ArchivePath");
    char szDatabase[256];
    uint32_t uiBasePoint = 0, uiVerifyCode = 0;
    uint32_t uiRet = Join(szDatabase, pstSave->szTmpDir, CFG_FILE_DATABASE);
    if (!uiRet)
        uiRet = CFG_GetVerifyInfoFromFile(szDatabase, &uiBasePoint, &uiVerifyCode, pstLocal);
    if (uiRet) {
        Fail(uiRet, "GetVerifyInfo");
        uiBasePoint = uiVerifyCode = 0;
    }
    CFG_STARTUP_ZIP_COMMENT stComment{};
    CFG_UpdateFileComment(&stComment, pstSave, uiBasePoint, uiVerifyCode);
    if (DMF_IsCfgTransMode())
        CFG_DeleteSaveCfgFileForCfg2DB(pstSave, pstLocal);
    uiRet = KEL_ZipSetComment(pstSave->szTmpDir, szArchive, 1, 1, static_cast<uint32_t>(strlen(stComment.szText) + 1),
                              stComment.szText);
    if (!uiRet)
        return CFG_OK;
    CMF_VFS_DeleteFile(szArchive);
    return Fail(uiRet, "ZipSetComment");
}

// The domain's startup files are protected again, whatever became of the move.
uint32_t Replace(const char *szFrom, const char *szTo, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = PLT_MoveOver(szFrom, szTo);
    CFG_ProtectStartupFile(uiLrID, uiVrID, pstLocal);
    return uiRet ? Fail(uiRet, "ProtectStartup") : CFG_OK;
}

} // namespace

uint32_t PlaceSavedFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSave->ucDatTarget)
        return Replace(pstSave->aucTmpFileName, pstSave->aucFileName, pstSave->uiLrId, pstSave->uiVrId, pstLocal);
    char szArchive[256];
    if (uint32_t uiRet = Pack(pstSave, szArchive, pstLocal))
        return uiRet;
    const uint32_t uiRet = Replace(szArchive, pstSave->aucFileName, pstSave->uiLrId, pstSave->uiVrId, pstLocal);
    if (uiRet)
        CMF_VFS_DeleteFile(szArchive); // it lies outside the directory that is removed with the save
    return uiRet;
}

void RefreshCopiesAfterSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    if (IsNextStartupPath(stSave.uiLrId, stSave.uiVrId, stSave.aucFileName, pstLocal))
        RefreshStartupCopy(stSave.uiLrId, stSave.uiVrId, pstLocal);
    for (uint32_t i = 0; stSave.ucSaveType == CFG_SAVE_ALL_VS && i < stSave.uiVsNum; ++i)
        RefreshStartupCopy(stSave.uiLrId, stSave.pstVs[i].uiVsId, pstLocal);
}

uint32_t CFG_SetSaveContextVrID(uint32_t uiLrID, CFG_SAVE_CONTEXT *pstSave, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (pstSave->ucSaveType == CFG_SAVE_VR_OF_RECORD)
        pstSave->uiVrId = uiVrID;
    const uint32_t uiMode = CFG_VsModeGet(uiLrID, pstSave->uiVrId, pstLocal);
    if (uiMode == CFG_VS_MODE_ATTACHED)
        pstSave->uiVrId = 0;
    return uiMode;
}

void CFG_SetSaveContextObject(CFG_SAVE_CONTEXT *pstSave, const char *szFileName, CFG_LOCAL_DATA *pstLocal)
{
    if (pstSave->uiVrId != 0) // the database beside the startup file is the board's
        pstSave->ucSaveRelDb = 0;
    if (IsSavedAsDatabase(szFileName, pstLocal)) {
        pstSave->ucDataObject = 1;
        pstSave->ucSaveRelDb = 0;
    } else if (pstLocal->stPolicy.ucDatContent == CFG_DAT_ALWAYS_DATABASE) {
        pstSave->ucDataObject = 1;
    }
}

void CFG_SetSaveContextInnerfile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (pstSave->uiVsysId) {
        CFG_DEBUG("No need save device.sys for uiVsysId=%u.\r\n", pstSave->uiVsysId);
        return;
    }
    if (DMF_IsCfgTransMode()) {
        Report(CFG_CopyCfg2DBSaveFile(CFG_FILE_INNER, pstSave->szTmpDir, pstLocal), "CopyCfg2DB");
        return;
    }
    const uint8_t ucType = pstSave->ucSaveType;
    if (pstSave->ucDataObject || ucType == CFG_SAVE_DATABASE_ONLY || ucType == CFG_SAVE_DEVICE_DATA)
        return;
    Join(pstSave->szTmpInnerFile, pstSave->szTmpDir, CFG_FILE_INNER);
    pstSave->ucInnerFileOnly = ucType == CFG_SAVE_INNER_ONLY || ucType == CFG_SAVE_INNER_ONLY_EX;
}

uint32_t CFG_SetSaveContextFileNameAndPath(CFG_SAVE_CONTEXT *pstSave, const char *szFileName, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CopyText(pstSave->aucFileName, szFileName))
        return Fail(uiRet, "SaveFileName");
    if (pstSave->uiVrId == 0)
        CopyText(pstLocal->stQuery.szLastSavedFile, szFileName);
    if (!*szFileName)
        return CFG_OK;
    if (pstSave->ucSaveType == CFG_SAVE_DEVICE_DATA)
        return CFG_GetDeviceDatFullPathName(pstSave->aucFileName);
    if (CFG_IsDatFile(szFileName, pstLocal) && !IsSavedAsDatabase(szFileName, pstLocal)) {
        pstSave->ucDatTarget = 1;
        pstSave->ucSaveRelDb = 1;
        if (uint32_t uiRet = Join(pstSave->aucTmpFileName, pstSave->szTmpDir, CFG_FILE_TEXT))
            return uiRet;
        return DMF_IsCfgTransMode() ? CFG_GetCfgTransSaveTmpFullFile(pstSave->aucTmpFileName, pstLocal) : CFG_OK;
    }
    const char *szName = CMF_GetFileNameFromPath(szFileName);
    return szName ? Join(pstSave->aucTmpFileName, pstSave->szTmpDir, szName)
                  : Fail(CFG_ERR_FILENAME_INVALID, "SaveFileName");
}

bool CFG_IsTempConfigFileExist(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    return !IsMissing(pstSave->aucTmpFileName, pstLocal) && !IsMissing(pstSave->szTmpInnerFile, pstLocal) &&
           !(pstSave->ucDatTarget && IsMissing(pstSave->szTmpRelDbFile, pstLocal));
}

void CFG_UpdateFileComment(CFG_STARTUP_ZIP_COMMENT *pstComment, const CFG_SAVE_CONTEXT *pstSave, uint32_t uiBasePoint,
                           uint32_t uiVerifyCode)
{
    const bool bTranslated = DMF_IsCfgTransMode();
    snprintf(pstComment->szText, sizeof(pstComment->szText), "%s%08x, %s%08x, %s%08x%s%s%s", CFG_COMMENT_CRC,
             pstSave->uiFileCrc, CFG_COMMENT_BASE_POINT, uiBasePoint, CFG_COMMENT_VERIFY_CODE, uiVerifyCode,
             bTranslated ? ", " : "", bTranslated ? CFG_COMMENT_FORMAT : "", bTranslated ? "CFG2DB" : "");
}

uint32_t CFG_RenameTempSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (*pstSave->aucTmpFileName)
        if (uint32_t uiRet = PlaceSavedFile(pstSave, pstLocal))
            return uiRet;
    if (*pstSave->szTmpInnerFile) {
        if (pstSave->ucSaveType == CFG_SAVE_TO_NETWORK)
            CMF_VFS_DeleteFile(pstSave->szTmpInnerFile);
        else if (uint32_t uiRet = CFG_RenameTempDeviceSysFile(pstSave, pstLocal))
            return Fail(uiRet, "TempDeviceSys");
    }
    if (pstSave->ucSaveType != CFG_SAVE_ALL_VS)
        return CFG_OK;
    for (uint32_t i = 0; i < pstSave->uiVsNum; ++i) {
        const CFG_SAVE_VS &stVs = pstSave->pstVs[i];
        if (*stVs.szTmpPath)
            if (uint32_t uiRet = Replace(stVs.szTmpPath, stVs.szPath, pstSave->uiLrId, stVs.uiVsId, pstLocal))
                return uiRet;
    }
    return CFG_OK;
}

uint32_t CFG_RenameTempDeviceSysFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstSave->uiLrId, uiVrID = pstSave->uiVrId;
    const bool bBackup =
        *pstSave->aucTmpFileName && CFG_IsVsBakHomeFullPath(uiLrID, uiVrID, pstSave->aucFileName, pstLocal);
    auto *pfnPath = bBackup ? CFG_GetBakInnerCfgFileNamePath : CFG_GetInnerCfgFileNamePath;
    char szPath[256] = "";
    if (uint32_t uiRet = pfnPath(uiLrID, uiVrID, szPath, pstLocal))
        return Fail(uiRet, "InnerFilePath");
    uint32_t uiRet = PLT_MoveOver(pstSave->szTmpInnerFile, szPath);
    const uint32_t uiProtectRet = CFG_ProtectFile(szPath, pstLocal);
    if (!uiRet)
        uiRet = uiProtectRet;
    CFG_TransferMoveFileRobustResult(&uiRet, uiVrID, pstLocal);
    return uiRet ? Fail(uiRet, "ProtectFile") : CFG_OK;
}

void CFG_TransferMoveFileRobustResult(uint32_t *puiRet, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (*puiRet != PLT_ERR_FILE_BUSY && *puiRet != CFG_ERR_SAVE_FAILED)
        return;
    CMF_Diag(pstLocal->ThisCid, *puiRet, "RenameTempSaveFileResult vrID:%u.", uiVrID);
    *puiRet = CFG_ERR_SYSTEM_BUSY;
}

void CFG_ClearSaveTmpDir(const CFG_SAVE_CONTEXT *pstSave)
{
    if (*pstSave->szTmpDir)
        CMF_DeleteDir(pstSave->szTmpDir);
}

uint32_t CMF_CreateTimestampDirForSave(char *szDir, uint32_t uiSize)
{
    constexpr uint32_t NO_ROOM = 0xFFFFFFFF;
    if (!szDir || !uiSize)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveDir");
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szDir, uiSize))
        return Fail(uiRet, "GetTmpDir");
    QEB_SYSTIME stNow{};
    if (uint32_t uiRet = QEB_SystimeGet(&stNow))
        return Fail(uiRet, "SystimeGet");
    uint32_t uiHigh = 0, uiLow = 0; // two directories of the same millisecond still differ
    QEB_GetCpuTick(&uiHigh, &uiLow);
    char szName[96];
    snprintf(szName, sizeof(szName), "/Y%04u%02u%02uH%02u%02u%02uM%uN%u%u_saved", stNow.usYear, stNow.ucMonth,
             stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond, stNow.uiMillSec, uiHigh, uiLow);
    const size_t ulLen = strnlen(szDir, uiSize), ulName = strlen(szName);
    if (ulLen + ulName >= uiSize)
        return NO_ROOM;
    memcpy(szDir + ulLen, szName, ulName + 1);
    CMF_DeleteDir(szDir);
    return P_QEB_Mkdir(szDir, PLT_MODE_OPEN_FOLDER, 0) && !KEL_VFS_IsDirExist(szDir)
               ? Fail(CFG_ERR_VFS_OP_FAILED, "SaveMkdir")
               : CFG_OK;
}

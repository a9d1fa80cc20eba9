#include "file/operation/fetched_file.h"

#include <string_view>
#include <utility>

#include "file/operation/operation_file.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_run.h"
#include "file/save/save_prohibition.h"
#include "file/server/backup_server.h"
#include "file/startup/integrity.h"
#include "file/startup/startup_table.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/helpers/startup_profile.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup.h"

namespace
{

// The block's ucLocalBackup. With a file in place, szTmpPath is where the one of its name is set aside.
enum Placed : uint8_t { NOTHING = 0, OVER_ANOTHER = 1, AS_NEW_FILE = 2 };

bool IsFromStation(const CFG_QVCM_CB &stQvcm)
{
    return stQvcm.stEntry.Protocol == CFG_TRANSFER_ZFTP;
}

// A file that is not there is not set aside. Another domain's may have the same name.
uint32_t SetAside(CFG_QVCM_CB &stQvcm, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const std::string folder = CFG_ZFTP_ASIDE_DIR + std::to_string(stQvcm.uiVrID);
    snprintf(stQvcm.szTmpPath, sizeof(stQvcm.szTmpPath), "%s/%s", folder.c_str(), CMF_GetFileNameFromPath(szPath));
    if (!KEL_VFS_IsFileExist(szPath))
        return CFG_OK;
    if (uint32_t uiRet = CFG_CreatTmpZftpDir(pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_CreateZftpDirForTmpFile(pstLocal))
        return uiRet;
    if (uint32_t uiRet = MakeFolder(folder.c_str()))
        return uiRet;
    return Report(PLT_CopyOver(szPath, stQvcm.szTmpPath), "CopyFile");
}

// What the table of files says of this name was true of another file: the running configuration must not
// pass for saved in this one.
void ForgetContent(const CFG_QVCM_CB &stQvcm, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_InsertStartupFileRec(stQvcm.uiLrID, stQvcm.uiVrID, szName, CFG_CONFIG_ID_UNKNOWN, 0, pstLocal),
           "InsertStartupFile");
}

uint32_t Place(CFG_QVCM_CB &stQvcm, const char *szFetched, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const char *szName = CMF_GetFileNameFromPath(szPath);
    TemporaryFolder folder;
    if (uint32_t uiRet = szName ? folder.Make() : CFG_ERR_FILENAME_INVALID)
        return Fail(uiRet, "GetTmpDir");
    const std::string checked = folder.Path(szName); // the name tells the check its kind
    if (uint32_t uiRet = PLT_MoveOver(szFetched, checked.c_str()))
        return Fail(uiRet, "MoveFileRobust");
    uint32_t uiFound = CFG_OK;
    if (Report(CFG_ChkAndRefreshStartupFileHmac(stQvcm.uiLrID, stQvcm.uiVrID, checked.c_str(), &uiFound, pstLocal),
               "ChkHmac"))
        return CFG_INFO_SET_STARTUP;

    const Placed enPlaced = KEL_VFS_IsFileExist(szPath) ? OVER_ANOTHER : AS_NEW_FILE;
    if (uint32_t uiRet = SetAside(stQvcm, szPath, pstLocal))
        return uiRet;
    if (uint32_t uiRet = PLT_CopyOver(checked.c_str(), szPath)) {
        CFG_DEBUG("KEL_VFS_MoveFile %s Failed: 0x%x", szPath, uiRet);
        return Fail(uiRet, "MoveFileRobust");
    }
    stQvcm.ucLocalBackup = enPlaced;
    stQvcm.uiPlacedCrc = 0;
    Report(CMF_CalculateFileCRCCode(szPath, &stQvcm.uiPlacedCrc), "PlacedCrc");
    if (enPlaced == OVER_ANOTHER)
        ForgetContent(stQvcm, szName, pstLocal);
    return CFG_OK;
}

void TakeBack(CFG_QVCM_CB &stQvcm, uint32_t uiRet, uint32_t uiStep, CFG_LOCAL_DATA *pstLocal)
{
    const uint8_t ucPlaced = std::exchange(stQvcm.ucLocalBackup, NOTHING);
    if (ucPlaced == NOTHING || uiRet == CFG_OK || uiStep != CFG_QVCM_STEP_SET_STARTUP)
        return;
    const char *szName = CMF_GetFileNameFromPath(stQvcm.szTmpPath);
    char szPath[CFG_PATH_LEN] = "";
    if (Report(CFG_MakeStartupFullPath(stQvcm.uiLrID, stQvcm.uiVrID, szName, szPath, pstLocal), "StartupPath"))
        return;
    uint32_t uiCrc = 0;
    if (CMF_CalculateFileCRCCode(szPath, &uiCrc) == CFG_OK && uiCrc != stQvcm.uiPlacedCrc)
        return; // somebody has saved there since
    // It may have been set although the answer is lost. Then the backup area has it, too, and without it
    // the board would come up empty.
    const bool bIsNext = CFG_IsNextStartupFile(stQvcm.uiLrID, stQvcm.uiVrID, szName, pstLocal);
    if (ucPlaced == AS_NEW_FILE) {
        if (!bIsNext)
            Report(PLT_RemoveFile(szPath), "DeleteFile");
    } else if (!KEL_VFS_IsFileExist(stQvcm.szTmpPath)) {
        CFG_DEBUG("CFG_DeleteTmpZftpFileifError file %s not exit", stQvcm.szTmpPath);
    } else {
        Report(PLT_CopyOver(stQvcm.szTmpPath, szPath, bIsNext ? PLT_FILE_PROTECT | PLT_FILE_WITH_COPY : 0), "CopyFile");
        ForgetContent(stQvcm, szName, pstLocal);
    }
}

} // namespace

// ---- Its names -----------------------------------------------------------------------------------

const char *NameWhileFetched(const CFG_QVCM_CB &stQvcm, CFG_LOCAL_DATA *pstLocal)
{
    return IsDatabaseName(stQvcm.stEntry.FileName, pstLocal) ? CFG_FILE_NET2START_DAT : CFG_FILE_NET2START_TEXT;
}

uint32_t CFG_MakeNet2StartupTempFileNamePath(const CFG_QVCM_CB *pstQvcm, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_MakeStartupFullPath(pstQvcm->uiLrID, pstQvcm->uiVrID, NameWhileFetched(*pstQvcm, pstLocal), szPath,
                                   pstLocal);
}

uint32_t CFG_QVOPT_CoverNextStartupFile(char *szName, CFG_QVCM_CB *pstQvcm, uint32_t *puiCover,
                                        CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_FILE_NAME_LEN] = "";
    *puiCover = 0;
    *szName = '\0';
    if (uint32_t uiRet = CFG_GetNextStartupFile(pstQvcm->uiLrID, pstQvcm->uiVrID, szNext, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    if (!*szNext)
        CopyText(szNext, CFG_DefStartupNameGet(pstQvcm->uiVrID, pstLocal));
    if (pstLocal->stPolicy.ucMode == 0) {
        if (uint32_t uiRet = CFG_QVOPT_MakeNextStartupFileName(pstQvcm->stEntry.FileName, szNext, szName, pstLocal))
            return uiRet;
        *puiCover = 1;
    }
    CFG_DEBUG("CFG_QVOPT_MakeNextStartupFileName finish, NextStartup file %s, pbCoverFlag=%d\n", szName, *puiCover);
    return CFG_OK;
}

uint32_t CFG_QVOPT_MakeNextStartupFileName(const char *szFetched, const char *szNextStartup, char *szName,
                                           CFG_LOCAL_DATA *pstLocal)
{
    const std::string_view next = szNextStartup, suffix = SuffixOf(szFetched);
    const bool bIsText = !IsDatabaseName(szFetched, pstLocal) && !CFG_IsZipFile(szFetched, pstLocal);
    const std::string name = std::string(next.substr(0, next.rfind('.'))).append(bIsText ? ".cfg" : suffix);
    if (next.size() <= SuffixOf(next).size() || name.size() >= CFG_FILE_NAME_LEN)
        return Fail(CFG_ERR_FILENAME_INVALID, "NextStartupName");
    memcpy(szName, name.c_str(), name.size() + 1);
    return CFG_OK;
}

uint32_t NameFetchedFile(CFG_QVCM_CB *pstQvcm, CFG_LOCAL_DATA *pstLocal)
{
    auto &szName = pstQvcm->szStartupFile;
    uint32_t uiCover = 0;
    if (uint32_t uiRet = CFG_QVOPT_CoverNextStartupFile(szName, pstQvcm, &uiCover, pstLocal))
        return uiRet;
    if (uiCover)
        return CFG_OK;
    const char *szFetched = pstQvcm->stEntry.FileName, *szSlash = strrchr(szFetched, '/');
    if (uint32_t uiRet = CopyText(szName, szSlash ? szSlash + 1 : szFetched))
        return Fail(uiRet, "FetchedName");
    if (CFG_IsTxtTypeFile(szName))
        memcpy(strrchr(szName, '.'), ".cfg", sizeof(".cfg"));
    return CFG_OK;
}

// ---- Into its place ------------------------------------------------------------------------------

uint32_t PlaceFetchedFile(CFG_QVCM_CB *pstQvcm, char (&szName)[CFG_FILE_NAME_LEN], CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    CopyText(szName, pstQvcm->szStartupFile);
    if (!CFG_ValidateFileName(szName, pstLocal))
        return Fail(CFG_ERR_FILENAME_INVALID, "ValidateFileName");
    if (uint32_t uiRet = CFG_MakeStartupFullPath(pstQvcm->uiLrID, pstQvcm->uiVrID, szName, szPath, pstLocal))
        return Fail(uiRet, "MakeStartup");
    if (KEL_VFS_IsDirExist(szPath))
        return Fail(CFG_ERR_HAVE_DIR_WITH_SAME_NAME, "DirExist");
    if (IsFromStation(*pstQvcm))
        return Report(CFG_QVOPT_Net2StartZftpTmpfileToLocalFile(pstQvcm, pstQvcm->stEntry.FileName, szPath, pstLocal),
                      "Net2StartZftpTmpfile");
    return Report(CFG_QVOPT_Net2StartTmp2LocalFile(pstQvcm, szName, szPath, pstLocal), "Net2StartTmp");
}

uint32_t CFG_QVOPT_Net2StartTmp2LocalFile(CFG_QVCM_CB *pstQvcm, const char *, const char *szLocalPath,
                                          CFG_LOCAL_DATA *pstLocal)
{
    char szFetched[CFG_PATH_LEN] = "";
    const uint32_t uiRet = CFG_MakeNet2StartupTempFileNamePath(pstQvcm, szFetched, pstLocal);
    return uiRet ? uiRet : Place(*pstQvcm, szFetched, szLocalPath, pstLocal);
}

uint32_t CFG_QVOPT_Net2StartZftpTmpfileToLocalFile(CFG_QVCM_CB *pstQvcm, const char *szName, const char *szLocalPath,
                                                   CFG_LOCAL_DATA *pstLocal)
{
    char szFetched[CFG_PATH_LEN] = "";
    const uint32_t uiRet = MakeStationPath(szName, szFetched);
    return uiRet ? uiRet : Place(*pstQvcm, szFetched, szLocalPath, pstLocal);
}

// ---- The end of the operation ----------------------------------------------------------------------

// By its check sum the file is recognised when automatic saves are held back for its sake.
void KeepFetchedFile(CFG_QVCM_CB *pstQvcm, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_NeedProtectNextStartup(CFG_QVCM_NET2STARTUP, pstLocal))
        return;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstQvcm->uiLrID, pstQvcm->uiVrID, pstLocal);
    if (!pstAutoSave)
        return void(Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetAutoSaveCB"));
    pstAutoSave->uiFileCrc = pstQvcm->uiPlacedCrc;
}

void CFG_DeleteTmpZftpFileifError(CFG_QVCM_CB *pstQvcm, uint32_t uiRet, uint32_t uiStep, CFG_LOCAL_DATA *pstLocal)
{
    if (pstQvcm && IsFromStation(*pstQvcm))
        TakeBack(*pstQvcm, uiRet, uiStep, pstLocal);
}

void CFG_DeleteNet2StartupFileifError(CFG_QVCM_CB *pstQvcm, uint32_t uiRet, uint32_t uiStep, CFG_LOCAL_DATA *pstLocal)
{
    if (pstQvcm && !IsFromStation(*pstQvcm))
        TakeBack(*pstQvcm, uiRet, uiStep, pstLocal);
}

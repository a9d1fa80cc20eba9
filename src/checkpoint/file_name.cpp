/*
 * Turns checkpoint names into full paths, of the file itself or of its backup copy, and renews,
 * deletes or tidies up the files there. Paths made from a name run through FullPath, which checks
 * the name and joins the root with the folder's relative path; BackupPath then maps the result to
 * the backup. Functions that take a whole path or pattern of a path do without that check. One
 * function merely stores a flag in a session.
 */
#include "checkpoint/file_name.h"

#include <string>
#include <string_view>

#include "frame/failure.h"
#include "frame/folder.h"
#include "platform/helpers/checkpoint_folder.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"

namespace
{

// Names also come from agents: one that would lead out of the folder is refused.
template <auto pfnRelPath> uint32_t FullPath(char *szPath, const char *szName, uint32_t uiVsId)
{
    // szPath must have room for CFG_PATH_LEN bytes. It is emptied before the checks that follow,
    // so a refused name leaves no old path behind. An empty name passes without the check for a
    // single part.
    if (!szPath || !szName)
        return CFG_ERR_PARA_NULLPTR;
    szPath[0] = '\0';
    if (*szName && !PLT_IsOnePart(szName))
        return CFG_ERR_PARA_INVALID;
    char szRoot[CFG_PATH_LEN], szBelow[CFG_PATH_LEN];
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return uiRet;
    if (uint32_t uiRet = pfnRelPath(uiVsId, szName, szBelow, nullptr))
        return uiRet;
    return sprintf_s(szPath, CFG_PATH_LEN, "%s/%s", szRoot, szBelow) < 0 ? CFG_ERR_PATHNAME_TOO_LONG : CFG_OK;
}

// The path of the main file is built first, because the backup path is derived from it. The name
// check therefore holds for backups too.
template <auto pfnRelPath> uint32_t BackupPath(char *szPath, const char *szName, uint32_t uiVsId)
{
    char szMain[CFG_PATH_LEN];
    uint32_t uiRet = FullPath<pfnRelPath>(szMain, szName, uiVsId);
    return uiRet ? uiRet : CFG_GetSysBackupPath(szMain, szPath, nullptr);
}

// Endings of what an interrupted write leaves. Some may be all that is left of the file.
struct Leftover {
    std::string_view ending;
    // If true, the leftover may go only while the file it belongs to exists.
    bool bMayBeLastCopy;
};
constexpr Leftover LEFTOVERS[] = {
    {".cpnew", false}, {".korvan.label", false}, {".copy.tmp", true}, {".cptmp", true}, {".cpbak", true}};

// The first matching ending decides. "7.chk.cpnew" is always rubbish. For "7.chk.cpbak" the ending
// is cut off, and it is rubbish only if "7.chk" exists; otherwise it is kept as perhaps the last
// copy.
bool IsRubbish(std::string_view path)
{
    for (const auto &[ending, bMayBeLastCopy] : LEFTOVERS)
        if (path.ends_with(ending))
            return !bMayBeLastCopy ||
                   KEL_VFS_IsFileExist(std::string(path.substr(0, path.size() - ending.size())).c_str());
    return false;
}

} // namespace

// Commit 42 gives "42.chk". The longest name, for 4294967295, needs 15 bytes with its terminating
// zero; a buffer too small for the name is an error.
uint32_t CFG_GetCkpFileName(uint32_t uiCommitId, char *szName, uint32_t uiSize)
{
    if (!szName)
        return CFG_ERR_PARA_NULLPTR;
    return sprintf_s(szName, uiSize, "%u.chk", uiCommitId) < 0 ? CFG_ERR_PARA_INVALID : CFG_OK;
}

uint32_t CFG_GetTargetCkpFileFullPath(char *szPath, const char *szName, uint32_t uiVsId)
{
    return FullPath<CFG_GetCkpFileRelPath>(szPath, szName, uiVsId);
}

uint32_t CFG_GetTargetCkpMngFileFullPath(char *szPath, const char *szName, uint32_t uiVsId)
{
    return FullPath<CFG_GetMngCkpFileRelPath>(szPath, szName, uiVsId);
}

uint32_t CFG_GetBakCkpFileFullPath(char *szPath, const char *szName, uint32_t uiVsId)
{
    return BackupPath<CFG_GetCkpFileRelPath>(szPath, szName, uiVsId);
}

// Builds the path of "*" in the backup folder, cuts the name off again and creates the folder that
// remains. szPath returns that folder.
uint32_t CFG_GetAndMakesureBakMngChkDir(char *szPath, uint32_t uiSize, uint32_t uiVsId)
{
    char szPattern[CFG_PATH_LEN]; // a name is needed, or the folder would lose its "/"
    if (uint32_t uiRet = BackupPath<CFG_GetMngCkpFileRelPath>(szPattern, "*", uiVsId))
        return uiRet;
    uint32_t uiRet = CMF_GetDirPathFromFullPath_Safe(szPattern, szPath, uiSize);
    return uiRet ? uiRet : KEL_CreateDir(szPath);
}

// Takes a bare name, and the copy is renewed from the path of the main file.
uint32_t CFG_SyncCkpMngFile2bak(const char *szName, uint32_t uiVsId)
{
    char szPath[CFG_PATH_LEN];
    uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, szName, uiVsId);
    return uiRet ? uiRet : PLT_RenewBackupCopy(szPath);
}

// Takes a path rather than a name, so it is made absolute instead of being joined to a checkpoint
// folder.
uint32_t CFG_SyncCkpFile2Bak(const char *szPath)
{
    char szFull[CFG_PATH_LEN];
    uint32_t uiRet = CFG_GetAbsolutPathName(szPath, szFull, nullptr);
    return uiRet ? uiRet : PLT_RenewBackupCopy(szFull);
}

// Deletes only the backup; the main file stays. Any uiDir other than CFG_CKP_MNG_DIR means the
// ordinary checkpoint folder.
uint32_t CFG_DelCkpFromBak(const char *szName, uint32_t uiDir, uint32_t uiVsId)
{
    char szPath[CFG_PATH_LEN];
    uint32_t uiRet = uiDir == CFG_CKP_MNG_DIR ? BackupPath<CFG_GetMngCkpFileRelPath>(szPath, szName, uiVsId)
                                              : CFG_GetBakCkpFileFullPath(szPath, szName, uiVsId);
    return uiRet ? uiRet : PLT_RemoveFiles(szPath);
}

// The pattern goes through the same check as a name, which keeps the deletion inside the folder.
// Unlike CFG_DelCkpFromBak, this removes the main files together with their copies.
uint32_t CFG_DeleteCkpMngFile(uint32_t uiVsId, const char *szPattern)
{
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, szPattern, uiVsId))
        return uiRet;
    return PLT_RemoveFiles(szPath, PLT_FILE_WITH_COPY);
}

uint32_t CFG_DelRubbishFile(const char *szPattern)
{
    if (!szPattern)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiResult = CFG_OK;
    // A file that cannot be removed does not stop the others. The last failure becomes the result,
    // even if later removals succeed.
    for (const FolderEntry &file : FilesLike(szPattern))
        if (IsRubbish(file.path))
            if (uint32_t uiRet = PLT_RemoveFile(file.path.c_str()))
                uiResult = uiRet;
    return uiResult;
}

uint32_t CFG_MakeCkpDirReadmeFile(uint32_t uiVsId)
{
    constexpr std::string_view TEXT = "This folder holds the checkpoints of the configuration. They have been deleted "
                                      "because they do not fit the present configuration.\r\n";
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szPath, "readme.txt", uiVsId))
        return uiRet;
    int32_t iFile = CMF_FOpen(szPath, PLT_OPEN_NEW, nullptr, PLT_MODE_FILE);
    if (iFile < 0)
        return CFG_ERR_FILE_OPEN_FAIL;
    int32_t iWritten = CMF_FWriteBuf(iFile, TEXT.data(), TEXT.size());
    // Closes before the count is judged, so the file does not stay open after a short write. A
    // short write outweighs the result of closing.
    uint32_t uiRet = CMF_FClose(iFile);
    return iWritten == static_cast<int32_t>(TEXT.size()) ? uiRet : CFG_ERR_FILE_WRITE_FAIL;
}

// The flag is stored as given and lasts no longer than the session's control block.
uint32_t CFG_SetCkpSaveFlag(uint16_t usSessionId, uint32_t uiFlag)
{
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return CFG_ERR_SESSION_IS_NOT_EXIST;
    pstSession->uiSaveCkp = uiFlag;
    return CFG_OK;
}

/*
 * Deletes leftover files by name pattern in two places, the startup folder of a logical system and
 * the board's temporary folder. The startup routines share one helper that builds the full path
 * and deletes there. The temporary ones look up the folder and go through CFG_ClearTempFileOrDir
 * to DeleteAllLike, which takes files first, then folders. Several callers get CFG_OK even when a
 * deletion has failed.
 */
#include "file/leftover.h"

#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/local_data.h"

namespace
{

// Deletes what matches in the domain's startup folder; a missing file is none.
uint32_t DeleteInStartupFolder(uint32_t uiLrID, uint32_t uiVrID, const char *szPattern, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szPattern, szPath, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    return CMF_DeleteFile(szPath);
}

void ClearTemporaryFolder(const char *szPart)
{
    char szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szDir, sizeof(szDir)))
        Fail(uiRet, "GetTmpDir");
    else
        CFG_ClearTempFileOrDir(szDir, szPart);
}

} // namespace

uint32_t CFG_Restore_DelTempFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // A pattern covers one folder, so the backup folder needs its own; a failure with the first
    // does not keep the second from being tried.
    for (const char *szPattern : {"*.cptmp", "backup/*.cptmp"})
        DeleteInStartupFolder(uiLrID, uiVrID, szPattern, pstLocal);
    return CFG_OK;
}

uint32_t CFG_PAF_DelTempFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (DeleteInStartupFolder(uiLrID, uiVrID, "*.bin.cptmp", pstLocal))
        CFG_DEBUG("Can not delete crap tmp paf file %s", "*.bin.cptmp");
    return CFG_OK;
}

uint32_t CFG_Restore_DelLoadConfigFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return DeleteInStartupFolder(uiLrID, uiVrID, "__loadConfiguration_*.sys", pstLocal);
}

uint32_t CFG_Restore_DelDcnDatFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szNext, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    // The files stay if the next start is to use CFG_FILE_DAT, or if its name could not be read
    // above.
    if (CFG_IsDbFile(pstLocal->stPolicy.szDefStartupFile, pstLocal) && strcmp(szNext, CFG_FILE_DAT) != 0)
        for (const char *szFile : {CFG_FILE_DAT, "backup/qebcfg.dat"})
            DeleteInStartupFolder(uiLrID, uiVrID, szFile, pstLocal);
    return CFG_OK;
}

void DeleteAllLike(const std::string &pattern)
{
    Report(CMF_DeleteFile(pattern.c_str()), "DeleteTempFile");
    for (const FolderEntry &folder : FoldersLike(pattern))
        Report(CMF_DeleteDir(folder.path.c_str()), "DeleteTempFolder");
}

void CFG_ClearTempFileOrDir(const char *szDir, const char *szPart)
{
    if (szDir && szPart && *szPart)
        DeleteAllLike(std::string(szDir) + "/*" + szPart + "*");
}

void CFG_Del_Save_TempFile(void)
{
    ClearTemporaryFolder("_saved");
}

void CFG_DeleteModelmngTmpFolder(void)
{
    ClearTemporaryFolder("modelmng_saved");
}

/*
 * Keeps three things in step during a restore: the paths of a startup file's copies, the folder a
 * .dat file is unpacked into, and what the domain's control block says it was started from. The
 * context is held by reference, so unpacking and deleting change the paths its other users see.
 */
#include "restore/source/source.h"

#include "frame/failure.h"

StartupPaths::StartupPaths(const CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
    : apszPath{stCtx.szNextPath, stCtx.szNextBakPath}
{
    if (*stCtx.szNextBakPath && !CFG_IsVsBakHomeFullPath(stCtx.uiLrID, stCtx.uiVrID, stCtx.szNextPath, pstLocal))
        uiNum = 2;
}

bool IsDatArchive(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsDatFile(szPath, pstLocal) ||
           (CFG_IsZipFile(szPath, pstLocal) && CFG_IsDatStartupFileValid(szPath, pstLocal));
}

uint32_t UnpackedDat::Unpack(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // A second call would overwrite szDir, so the earlier folder has to go first.
    Delete();
    uint32_t uiRet = CFG_PrepareDatFileRestore(szPath, stCtx.szDatTextPath, stCtx.szDatDbPath, &uiIniType, pstLocal);
    if (uiRet == CFG_OK)
        CMF_GetDirPathFromFullPath(stCtx.szDatDbPath, szDir);
    return uiRet;
}

void UnpackedDat::Delete()
{
    // Empty after Keep() or a failed unpack: the folder and the context's paths are then left
    // alone.
    if (!*szDir)
        return;
    CMF_DeleteDir(szDir);
    szDir[0] = stCtx.szDatTextPath[0] = stCtx.szDatDbPath[0] = '\0';
}

void ForgetStart(CFG_VR_CTRL_CB &stVrCb)
{
    stVrCb.DatStart = 0;
    stVrCb.LsStartupFile[0] = '\0';
}

void NameStart(CFG_VR_CTRL_CB &stVrCb, const char *szUsed, const char *szFirst, const char *szFirstBackup)
{
    CopyText(stVrCb.LsStartupFile, szUsed);
    CopyText(stVrCb.VsMMBFirstStartupFile, szFirst);
    CopyText(stVrCb.VsMMBFirstBackupStartupFile, szFirstBackup);
}

uint32_t GiveUpStartupFile(CFG_RESTORE_CTX &stCtx, uint32_t uiRet, const char *szItem)
{
    stCtx.usStartupType = CFG_STARTUP_TYPE_NULL;
    stCtx.pstRecover->ucResult = CFG_RECOVER_OPEN_FAILED;
    return Fail(uiRet, szItem);
}

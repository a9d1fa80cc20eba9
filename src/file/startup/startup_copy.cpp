/*
 * Keeps the backup copies of the next startup file and its database in step with the main area,
 * and judges which of two copies deserves more trust. RefreshStartupCopy renews the file's copy
 * first and, for virtual system 0, lets KeepStartupDatabase follow with the database.
 * HoldsConfiguration looks at kind and content; SoundnessOf builds on it and adds the check of the
 * code, and IsSounder compares two such verdicts. The functions share no state beyond the
 * CFG_LOCAL_DATA that is passed through.
 */
#include "file/startup/startup_copy.h"

#include "file/configuration_file.h"
#include "file/startup/integrity.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup_package.h"

namespace
{

// Both tests are needed: success with an empty path means that no file is chosen.
bool FindNextStartupFile(char (&szPath)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    return CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, 0, szPath, pstLocal) == CFG_OK && *szPath;
}

bool BelongsTo(const char *szStartup, const char *szDatabase, CFG_LOCAL_DATA *pstLocal)
{
    return PLT_DbFits(szStartup, szDatabase) && CFG_CheckConfigDatHmac4Restore(0, szDatabase, pstLocal) == CFG_OK;
}

// Different lengths settle it without reading either file. A check sum that cannot be calculated
// counts as a difference, so KeepStartupDatabase goes on to consider a renewal.
bool AreAlike(const char *szOne, const char *szOther, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiOne = 0, uiOther = 0;
    return KEL_VFS_FileLength(szOne) == KEL_VFS_FileLength(szOther) &&
           CFG_CalculateFileCRC(szOne, &uiOne, pstLocal) == CFG_OK &&
           CFG_CalculateFileCRC(szOther, &uiOther, pstLocal) == CFG_OK && uiOne == uiOther;
}

void Renew(uint32_t uiLrID, uint32_t uiVrID, const char *szMain, const char *szCopy, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_SynStartup2PeerHome(uiLrID, uiVrID, szMain, szCopy, pstLocal)) {
        Fail(uiRet, "RenewBackupCopy");
        // A stale copy would pass for the present configuration at a later start, so none is
        // better.
        PLT_RemoveFile(szCopy, PLT_FILE_GONE_FOR_GOOD);
    }
}

// Of an archive with a database only the text counts: the database can be made from it again.
uint32_t CheckCode(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsDatStartupFileValid(szPath, pstLocal))
        return CFG_ChkStartupFileHmacByFileName(szPath, szPath, pstLocal);
    char szText[CFG_PATH_LEN], szDatabase[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_PrepareDatFileRestore(szPath, szText, szDatabase, nullptr, pstLocal))
        return uiRet;
    TemporaryFolder unpacked;
    unpacked.TakeFolderOf(szDatabase);
    // An archive without a text leaves szText empty; only then does the database's own code
    // decide.
    return *szText ? DEP_ChkCfgFileHmac(szText, nullptr) : DEP_ChkConfigDatFileHmac(szDatabase, nullptr);
}

} // namespace

bool IsNextStartupPath(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szCopy[CFG_PATH_LEN] = "", szName[CFG_FILE_NAME_LEN] = "", szNext[CFG_FILE_NAME_LEN] = "";
    return CopyText(szCopy, szPath) == CFG_OK && *szCopy &&
           CFG_IsFileInVsHomeDir(uiLrID, uiVrID, szCopy, szName, pstLocal) &&
           CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal) == CFG_OK && strcmp(szName, szNext) == 0;
}

bool FindStartupDatabase(char (&szPath)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    char szStartup[CFG_PATH_LEN] = "";
    return FindNextStartupFile(szStartup, pstLocal) && FindDatabaseOf(szStartup, szPath, pstLocal);
}

bool FindDatabaseOf(const char *szStartup, char (&szPath)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    // The main area comes before the backup area, and the first database that fits wins. Each try
    // overwrites szPath.
    for (auto *pfnPath : {CFG_GetRelDBFileFullPathName, CFG_GetBakRelDbPath})
        if (pfnPath(szPath, pstLocal) == CFG_OK && PLT_DbFits(szStartup, szPath))
            return true;
    // No separate database fits, so the startup file itself may be one. On false szPath can still
    // hold its name: go by the result, not by the path.
    return CopyText(szPath, szStartup) == CFG_OK &&
           (CFG_IsDatFile(szPath, pstLocal) || CFG_IsDbFile(szPath, pstLocal) ||
            CFG_IsDatStartupFileValid(szPath, pstLocal));
}

bool HasNextStartText(CFG_LOCAL_DATA *pstLocal)
{
    char szStartup[CFG_PATH_LEN] = "";
    return FindNextStartupFile(szStartup, pstLocal) && HoldsConfiguration(szStartup, szStartup, pstLocal) &&
           PLT_StartupCrc(szStartup) != 0;
}

void RefreshStartupCopy(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_FILE_NAME_LEN] = "", szMain[CFG_PATH_LEN] = "", szCopy[CFG_PATH_LEN] = "";
    if (CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal) || !*szName ||
        CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szMain, pstLocal) ||
        CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szName, szCopy, pstLocal))
        return;
    Renew(uiLrID, uiVrID, szMain, szCopy, pstLocal);
    if (uiVrID == 0)
        KeepStartupDatabase(pstLocal);
}

void KeepStartupDatabase(CFG_LOCAL_DATA *pstLocal)
{
    char szStartup[CFG_PATH_LEN] = "", szMain[CFG_PATH_LEN] = "", szCopy[CFG_PATH_LEN] = "";
    if (!FindNextStartupFile(szStartup, pstLocal) || CFG_GetRelDBFileFullPathName(szMain, pstLocal) ||
        CFG_GetBakRelDbPath(szCopy, pstLocal))
        return;
    // A save under another name may have replaced the main database. BelongsTo then fails, and the
    // copy that fits the next startup file survives.
    if (!AreAlike(szMain, szCopy, pstLocal) && BelongsTo(szStartup, szMain, pstLocal))
        Renew(pstLocal->uiLrID, 0, szMain, szCopy, pstLocal);
}

bool HoldsConfiguration(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const InnerStartupFile file(szPath);
    if (file.Result())
        return false;
    // A packed file is judged by the name inside it, any other by szName, which may differ from
    // the name in szPath.
    const char *szInner = file.Path(), *szKind = file.WasPacked() ? szInner : szName;
    const bool bArchive = CMF_IsZipFile(szInner);
    if (CFG_IsCfgFile(szKind, pstLocal))
        return !bArchive && PLT_CheckText(szInner) == PLT_OK;
    if (CFG_IsZipFile(szKind, pstLocal) || CFG_IsDatStartupFileValid(szInner, pstLocal))
        return bArchive && PLT_CheckText(szInner) == PLT_OK;
    return KEL_VFS_FileLength(szInner) > 0;
}

Soundness SoundnessOf(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!HoldsConfiguration(szPath, szPath, pstLocal))
        return Soundness::DAMAGED;
    // PROVEN is out of reach here, so IsSounder can prefer a copy only to a DAMAGED main file.
    if (!DEP_NeedHmacChk())
        return Soundness::WITHOUT_CODE;
    const uint32_t uiRet = CheckCode(szPath, pstLocal);
    if (uiRet == DEP_HMAC_NONE || uiRet == DEP_HMAC_ONE_ONLY)
        return Soundness::WITHOUT_CODE;
    return uiRet ? Soundness::DAMAGED : Soundness::PROVEN;
}

bool IsSounder(const char *szCopy, const char *szMain, CFG_LOCAL_DATA *pstLocal)
{
    const Soundness enMain = SoundnessOf(szMain, pstLocal);
    // Relies on the order of the enumerators. Main WITHOUT_CODE and copy PROVEN gives true; two
    // DAMAGED files give false, so a tie keeps the main file. A PROVEN main file spares reading
    // the copy.
    return enMain != Soundness::PROVEN && SoundnessOf(szCopy, pstLocal) > enMain;
}

#include "file/startup/restore_startup.h"

#include "debug/log_id.h"
#include "file/configuration_file.h"
#include "file/startup/mini_system.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "ha/upgrade/upgrade.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup_package.h"
#include "query/application/application_database.h"
#include "query/text_reader.h"
#include "restore/source/chain.h"
#include "restore/source/database_file.h"

namespace
{

constexpr uint16_t KIND_MASK = CFG_STARTUP_TYPE_MASK;
constexpr uint32_t AREA_MAIN = 0, AREA_BACKUP = 1;

// ---- Kinds -----------------------------------------------------------------------------------

struct Kind {
    bool (*pfnIs)(const char *szName, CFG_LOCAL_DATA *pstLocal);
    // Looks into the file, and may change the type.
    uint32_t (*pfnCheck)(const char *szPath, uint16_t &usType, CFG_LOCAL_DATA *pstLocal);
    uint16_t usType;
};

uint32_t CheckDat(const char *szPath, uint16_t &usType, CFG_LOCAL_DATA *pstLocal)
{
    if (strcmp(CMF_GetFileNameFromPath(szPath), CFG_ISSU_DB_FILE) == 0)
        return CFG_OK;
    if (pstLocal->stPolicy.ucDatContent == CFG_DAT_JUST_DATABASE) {
        usType = CFG_STARTUP_TYPE_DATABASE;
        return CFG_OK;
    }
    if (CFG_IsDatStartupFileValid(szPath, pstLocal) || CFG_IsValidDbgDatFile(szPath, pstLocal))
        return CFG_OK;
    return Fail(CFG_ERR_FILENAME_INVALID, "NotCmfDat");
}

// Strange characters are told and replayed: the command line refuses what it cannot read.
uint32_t CheckText(const char *szPath, uint16_t &, CFG_LOCAL_DATA *pstLocal)
{
    if (DEP_NeedHmacChk() && KEL_VFS_FileLength(szPath) == 0) // a chosen file has its code at least
        return Fail(CFG_ERR_FILENAME_INVALID, "EmptyCfgFile");
    if (!CFG_CheckTextFileCharacter(szPath, pstLocal))
        Note("NotValidCfgFile");
    return CFG_OK;
}

uint32_t CheckZip(const char *szPath, uint16_t &usType, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsDatStartupFileValid(szPath, pstLocal))
        return CFG_OK;
    if (CFG_IsZipStartupFileValid(szPath, pstLocal))
        return CheckText(szPath, usType, pstLocal);
    CFG_DEBUG("\r\n[ZIP]%s not found in ZIP[%s]\r\n", CFG_FILE_TEXT, szPath);
    return CFG_ERR_FILENAME_INVALID;
}

constexpr Kind KINDS[] = {
    {CFG_IsDatFile, CheckDat, CFG_STARTUP_TYPE_TEXT},
    {CFG_IsCfgFile, CheckText, CFG_STARTUP_TYPE_TEXT},
    {CFG_IsZipFile, CheckZip, CFG_STARTUP_TYPE_TEXT},
    {CFG_IsDbFile, [](const char *, uint16_t &, CFG_LOCAL_DATA *) -> uint32_t { return CFG_OK; },
     CFG_STARTUP_TYPE_DATABASE},
};

const Kind *KindOf(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    for (const Kind &stKind : KINDS)
        if (stKind.pfnIs(szName, pstLocal))
            return &stKind;
    return nullptr;
}

// ---- The choice --------------------------------------------------------------------------------

bool IsUsable(uint16_t usType)
{
    return (usType & KIND_MASK) != CFG_STARTUP_TYPE_NONE;
}

// The name of the next startup file. One of no known kind is forgotten for the starts to come.
uint32_t ReadName(CFG_RESTORE_CTX &stCtx, bool &bKnown, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetNextStartupFile(stCtx.uiLrID, stCtx.uiVrID, stCtx.szStartupFile, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    bKnown = !*stCtx.szStartupFile || KindOf(stCtx.szStartupFile, pstLocal);
    if (!bKnown)
        CFG_UpdateNextStartupFile(stCtx.uiLrID, stCtx.uiVrID, "", pstLocal);
    return CFG_OK;
}

bool HasAllPoints(uint32_t uiVrID, uint32_t uiArea, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiLast = 0;
    uint32_t uiRet = CMF_DBDiff_GetEntirety(uiVrID, uiArea, &uiBase, &uiLast, pstLocal);
    CFG_DEBUG("Verify %s config-point, Ret:0x%08x, Base:%u, Last:%u\r\n", uiArea == AREA_MAIN ? "master" : "backup",
              uiRet, uiBase, uiLast);
    return uiRet == CFG_OK;
}

// What was committed since the last save is kept in both areas, too: the backup copy is the better
// one when only there nothing is missing.
bool TakeBackupForItsPoints(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!SavesEachCommit(pstLocal->stPolicy) || HasAllPoints(stCtx.uiVrID, AREA_MAIN, pstLocal))
        return false;
    char szBackup[CFG_PATH_LEN] = "";
    if (CFG_GetBakStartupPath(stCtx.uiLrID, stCtx.uiVrID, stCtx.szStartupFile, szBackup, pstLocal) || !*szBackup ||
        !HasAllPoints(stCtx.uiVrID, AREA_BACKUP, pstLocal))
        return false;
    CopyText(stCtx.szNextPath, szBackup);
    return true;
}

bool TakeSounderBackup(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    char szBackup[CFG_PATH_LEN] = "";
    if (CFG_GetBakStartupPath(stCtx.uiLrID, stCtx.uiVrID, stCtx.szStartupFile, szBackup, pstLocal) || !*szBackup ||
        !IsSounder(szBackup, stCtx.szNextPath, pstLocal))
        return false;
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_INVALIDATA, "VsStartupFile %s is damaged, its backup copy is not.",
             stCtx.szNextPath);
    CopyText(stCtx.szNextPath, szBackup);
    return true;
}

// ---- Application databases -----------------------------------------------------------------------

uint32_t ExchangeDatabases(const char *szUnpackedDir)
{
    char szArchive[CFG_PATH_LEN], szRoot[CFG_PATH_LEN], szApps[CFG_PATH_LEN], szPattern[CFG_PATH_LEN];
    TemporaryFolder stNew;
    if (uint32_t uiRet = stNew.Make())
        return Fail(uiRet, "GetTmpDirRet");
    snprintf_truncated_s(szArchive, sizeof(szArchive), "%s%s", szUnpackedDir, CFG_APPDB_ARCHIVE);
    if (uint32_t uiRet = KEL_VFS_Unzip(szArchive, stNew.Dir()))
        return Fail(uiRet, "UnzipRet");
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "GetCommonRoot");
    snprintf_truncated_s(szApps, sizeof(szApps), "%s/data/app/", szRoot);
    snprintf_truncated_s(szPattern, sizeof(szPattern), "%sappconf_*", stNew.Dir());
    if (uint32_t uiRet = CMF_CopyFiles(szPattern, szApps))
        return Fail(uiRet, "CopyAppdb");
    for (const FolderEntry &old : FilesLike(std::string(szApps) + "appconf_*"))
        if (!KEL_VFS_IsFileExist((stNew.Dir() + old.name).c_str()))
            Report(KEL_DeleteFile(old.path.c_str()), "DeleteFileRet");
    return CFG_OK;
}

uint32_t ReplaceStartupFile(const char *szFile, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = PLT_MoveOver(szFile, szPath);
    CFG_ProtectStartupFile(0, 0, pstLocal);
    return uiRet ? Fail(uiRet, "MoveFileRet") : CFG_OK;
}

// The startup file takes the place of its package.
uint32_t OpenPackage(const char *szPath, bool bWithDatabases, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsDatFile(szPath, pstLocal) && !CFG_IsZipFile(szPath, pstLocal)) {
        CFG_DEBUG("CFG_RestoreAppdbFromDatFile, FullPath:%s\r\n", szPath);
        return CFG_OK;
    }
    if (bWithDatabases && !PLT_PackedStartupName(szPath).empty()) {
        TemporaryFolder stUnpacked;
        if (uint32_t uiRet = stUnpacked.Make())
            return Fail(uiRet, "GetTmpDirRet");
        uint32_t uiRet = KEL_VFS_Unzip(szPath, stUnpacked.Dir());
        if (uiRet == CFG_OK)
            uiRet = CFG_CopyAppdbFromDatFile(szPath, stUnpacked.Dir(), pstLocal);
        Report(uiRet, "CopyAppdbRet");
    }
    // Without its databases, or out of a package in the package, whose databases are older.
    if (const InnerStartupFile file(szPath); file.WasPacked())
        Report(ReplaceStartupFile(file.Path(), szPath, pstLocal), "InnerFileRet");
    return CFG_OK;
}

} // namespace

uint32_t CFG_GetVRStartupNamePath(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetVRStartupName");
    CFG_RESTORE_CTX &stCtx = *pstCtx;
    stCtx.szNextBakPath[0] = '\0';
    bool bKnown = true;
    uint32_t uiBackupUsed = 0;
    if (uint32_t uiRet = ReadName(stCtx, bKnown, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_GetStartupFullPathByMode(uiLrID, uiVrID, stCtx.szStartupFile, stCtx.szNextPath,
                                                      &uiBackupUsed, pstLocal))
        return Fail(uiRet, "GetStartupPath");
    CFG_RestoreAppdbFromDatFile(stCtx.szNextPath, pstLocal);
    CFG_CheckStartupNameCrcProc(uiLrID, uiVrID, stCtx.szNextPath, pstLocal);
    uint32_t uiVerify = CFG_VerifyVsStartupFile(uiLrID, uiVrID, stCtx.szStartupFile, stCtx.szNextPath,
                                                &stCtx.usStartupType, &stCtx.uiFileVerify, pstLocal);
    CFG_DEBUG("Vs master startup <%s>, type <%u>, verify result <0x%08x> \r\n", stCtx.szNextPath, stCtx.usStartupType,
              uiVerify);
    if (!uiBackupUsed && (uiVerify || !IsUsable(stCtx.usStartupType))) {
        uiVerify = CFG_VerifyBakStartupFile(uiLrID, uiVrID, &stCtx, pstLocal);
        uiBackupUsed = uiVerify == CFG_OK;
    } else if (!uiBackupUsed) {
        uiBackupUsed = TakeSounderBackup(stCtx, pstLocal) || TakeBackupForItsPoints(stCtx, pstLocal);
    }
    if (uiBackupUsed && IsUsable(stCtx.usStartupType)) {
        CopyText(stCtx.szNextBakPath, stCtx.szNextPath);
        return CFG_OK;
    }
    CFG_DEBUG("Vs current startup <%s>, type <%u>, verify result <0x%08x> \r\n", stCtx.szNextPath, stCtx.usStartupType,
              uiVerify);
    CFG_GetBakStartupPath(uiLrID, uiVrID, stCtx.szStartupFile, stCtx.szNextBakPath, pstLocal);
    return CFG_OK;
}

uint32_t CFG_GetVRStartupNamePathFromPdt(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetNamePathPdt");
    bool bKnown = true;
    if (uint32_t uiRet = ReadName(*pstCtx, bKnown, pstLocal))
        return uiRet;
    if (!bKnown)
        return 1;
    char szPath[CFG_FILE_NAME_LEN] = "", (&szList)[CFG_PATH_LEN] = pstLocal->stFile.szPdtStartupList;
    if (uint32_t uiRet = QEB_GetInfoFromPdt(CFG_PDT_STARTUP_ITEM, szList, sizeof(szList))) {
        Fail(uiRet, "GetPdtCfgErr");
        *szList = '\0';
    }
    CFG_DEBUG("CFG_GetVRStartupNamePathFromPdt : %s.\r\n", szList);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[InitDB]Get VrStartupName(%s) from product.", szList);
    CFG_SplitVRStartupNamePathFromPdt(uiLrID, uiVrID, szList, szPath, pstLocal);
    CFG_DEBUG("the next startfile absPath: %s  \r\n", szPath);
    CopyText(pstCtx->szNextPath, szPath);
    const bool bOwn = !*szPath || IsNextStartupPath(uiLrID, uiVrID, szPath, pstLocal); // no file from elsewhere
    const uint32_t uiRet = bOwn ? CFG_GetVRStartupNamePath(uiLrID, uiVrID, pstCtx, pstLocal)
                                : CFG_VerifyVsStartupFile(uiLrID, uiVrID, pstCtx->szStartupFile, szPath,
                                                          &pstCtx->usStartupType, &pstCtx->uiFileVerify, pstLocal);
    const bool bArchive = CFG_IsDatStartupFileValid(pstCtx->szNextPath, pstLocal);
    if (!CFG_IsDbFile(szPath, pstLocal) && (bArchive || !CFG_IsDatFile(szPath, pstLocal)))
        return uiRet;
    // A plain database. For one that is damaged, in both areas, the product may name another one.
    if (!IsUsable(pstCtx->usStartupType))
        CopyText(pstCtx->szNextPath, szPath);
    pstCtx->usStartupType = CFG_STARTUP_TYPE_DATABASE;
    return CFG_OK;
}

uint32_t CFG_SplitVRStartupNamePathFromPdt(uint32_t, uint32_t uiVrID, const char *szList, char *szPath,
                                           CFG_LOCAL_DATA *)
{
    for (uint32_t uiEntry = 0; uiEntry < uiVrID; ++uiEntry) {
        szList = strchr(szList, ';');
        if (!szList)
            return Fail(CFG_ERR_PARA_INVALID, "VsIdErr");
        ++szList;
    }
    const size_t ulLen = strcspn(szList, ";");
    if (ulLen >= CFG_FILE_NAME_LEN)
        return Fail(CFG_ERR_PARA_INVALID, "VsInfoOverLen");
    memcpy(szPath, szList, ulLen);
    szPath[ulLen] = '\0';
    return CFG_OK;
}

uint32_t CFG_GetStartupFullPathByMode(uint32_t uiLrID, uint32_t uiVrID, const char *szName, char *szPath,
                                      uint32_t *puiBackupUsed, CFG_LOCAL_DATA *pstLocal)
{
    char szCopy[CFG_FILE_NAME_LEN]; // mini-system mode has a name of its own
    CopyText(szCopy, szName);
    *puiBackupUsed = 0;
    if (CFG_MakeStartupFullPathByMode(uiLrID, uiVrID, szCopy, szPath, pstLocal) == CFG_OK)
        return CFG_OK;
    *puiBackupUsed = 1;
    return Report(CFG_MakeBakStartupFullPathByMode(uiLrID, uiVrID, szCopy, szPath, pstLocal), "MakeStartupPath");
}

uint32_t CFG_VerifyVsStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, const char *szPath,
                                 uint16_t *pusType, uint32_t *puiVerified, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiExists = 0;
    CFG_GetFileBack(szPath, 0, pstLocal);
    if (uint32_t uiRet = CFG_IsFileExist(szPath, &uiExists, pstLocal))
        return Fail(uiRet, "IsFileExist");
    *puiVerified = 1;
    if (!uiExists) {
        *pusType = CFG_STARTUP_TYPE_NONE;
        CFG_SetVsRecoverRst(uiLrID, uiVrID, *szName ? CFG_RECOVER_FILE_NOT_EXIST : CFG_RECOVER_NONE, pstLocal);
        if (!*szName)
            return CFG_OK;
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_NOT_EXIST, "VsStartupFile %s is not exist.", szPath);
        return CFG_ERR_FILE_NOT_EXIST;
    }
    const Kind *pstKind = KindOf(szPath, pstLocal);
    uint16_t usType = pstKind ? pstKind->usType : CFG_STARTUP_TYPE_NONE;
    uint32_t uiRet = pstKind ? pstKind->pfnCheck(szPath, usType, pstLocal) : CFG_ERR_FILENAME_INVALID;
    if (uiRet) {
        CFG_SetVsRecoverRst(uiLrID, uiVrID, CFG_RECOVER_OPEN_FAILED, pstLocal);
        CFG_DEBUG("\r\n[ERROR]<%s> is an invalid filename and can not be openned\r\n", szPath);
        usType = static_cast<uint16_t>((usType & CFG_STARTUP_TYPE_CFG) | CFG_STARTUP_TYPE_NONE);
    }
    *pusType = usType;
    return uiRet;
}

uint32_t CFG_VerifyBakStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_FILE_NAME_LEN];
    CopyText(szName, pstCtx->szStartupFile);
    if (uint32_t uiRet = CFG_MakeBakStartupFullPathByMode(uiLrID, uiVrID, szName, pstCtx->szNextPath, pstLocal))
        return Fail(uiRet, "MakeBakStartup");
    CFG_RestoreAppdbFromDatFile(pstCtx->szNextPath, pstLocal);
    uint32_t uiRet = CFG_VerifyVsStartupFile(uiLrID, uiVrID, pstCtx->szStartupFile, pstCtx->szNextPath,
                                             &pstCtx->usStartupType, &pstCtx->uiFileVerify, pstLocal);
    if (uiRet == CFG_OK && IsUsable(pstCtx->usStartupType))
        return CFG_OK;
    if (*pstCtx->szStartupFile)
        SSP_EventLog(pstLocal->ThisCid, CFG_LOG_RESTORE_FAILED, "%s%lu%_VSID", pstCtx->szStartupFile, uiRet, uiVrID);
    return uiRet ? uiRet : CFG_ERR_FILE_NOT_EXIST;
}

uint32_t CFG_GetBakStartupPath(uint32_t uiLrID, uint32_t uiVrID, const char *szName, char *szPath,
                               CFG_LOCAL_DATA *pstLocal)
{
    char szCopy[CFG_FILE_NAME_LEN];
    uint16_t usType = CFG_STARTUP_TYPE_NONE;
    uint32_t uiVerified = 0;
    CopyText(szCopy, szName);
    *szPath = '\0';
    if (uint32_t uiRet = CFG_MakeBakStartupFullPathByMode(uiLrID, uiVrID, szCopy, szPath, pstLocal))
        return uiRet;
    OpenPackage(szPath, false, pstLocal); // the applications' databases are those of the main copy
    // The result of the main copy stays that of the domain.
    CFG_RECOVER_INFO *pstRecover = CFG_GetVsRecoverInfo(uiLrID, uiVrID, pstLocal);
    const uint8_t ucResult = pstRecover ? pstRecover->ucResult : 0;
    uint32_t uiRet = CFG_VerifyVsStartupFile(uiLrID, uiVrID, szName, szPath, &usType, &uiVerified, pstLocal);
    if (pstRecover)
        pstRecover->ucResult = ucResult;
    CFG_DEBUG("Vs backup startup <%s>, type <%u>, verify result <0x%08x> \r\n", szPath, usType, uiRet);
    if (uiRet || !IsUsable(usType))
        *szPath = '\0';
    return CFG_OK;
}

uint32_t CFG_RestoreAppdbFromDatFile(const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return OpenPackage(szPath, true, pstLocal);
}

uint32_t CFG_CopyAppdbFromDatFile(const char *szPath, const char *szUnpackedDir, CFG_LOCAL_DATA *pstLocal)
{
    char szFile[CFG_PATH_LEN];
    if (!IsStartupPackage(szUnpackedDir, szFile))
        return CFG_ERR_FILE_INVALIDATA;
    // The configuration does not wait for better databases: the old ones stay.
    if (uint32_t uiRet = ExchangeDatabases(szUnpackedDir))
        CMF_Diag(pstLocal->ThisCid, uiRet, "The applications' databases in %s cannot be used.", szPath);
    return ReplaceStartupFile(szFile, szPath, pstLocal);
}

bool IsStartupPackage(const char *szDir, char *szFile)
{
    std::vector<FolderEntry> files = FilesLike(std::string(szDir) + "*");
    if (!std::erase_if(files, [](const FolderEntry &file) { return file.name == CFG_APPDB_ARCHIVE; }) ||
        files.size() != 1)
        return false;
    snprintf_truncated_s(szFile, CFG_PATH_LEN, "%s", files.front().path.c_str());
    return true;
}

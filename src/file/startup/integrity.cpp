/*
 * Checks the HMAC codes of startup files and renews them, for plain texts, zip archives with a
 * text, dat archives with a text and a database, and bare databases. CheckByKind and RefreshByKind
 * choose the routine by the file's name and content, after taking the file out of a package if it
 * is in one. The work is done on temporary copies that are removed when their owner goes out of
 * scope, and a signed file is moved over the original at the end. CFG_ChkAndRefreshStartupFileHmac
 * joins both halves for a file that is to become the next startup file; the restore functions only
 * check and report.
 */
#include "file/startup/integrity.h"

#include "file/configuration_file.h"
#include "file/save/save_name.h"
#include "file/startup/restore_startup.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/system/startup_package.h"

namespace
{

// The result block of a check, released at its end.
struct CheckResult {
    DEP_HMAC_RES stRes{};
    ~CheckResult() { DEP_ClearHmacRecalRes(&stRes); }
};

// For callers that need the verdict alone: the result block is released on return, so nothing of
// it can be used for a later signing.
uint32_t Check(uint32_t (*pfnCheck)(const char *, uint32_t, DEP_HMAC_RES *, CFG_LOCAL_DATA *), const char *szPath,
               CFG_LOCAL_DATA *pstLocal)
{
    CheckResult stCheck;
    return pfnCheck(szPath, CFG_PATH_LEN, &stCheck.stRes, pstLocal);
}

// The logical system's alarm waits until the board's role is known.
void Judge(uint32_t uiVrID, bool bWrong, uint32_t uiWrong, const char *szWhat, const std::string &file,
           CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, bWrong ? uiWrong : CFG_OK, "[HMAC]Restore %s check %s [vr %u]%s.", szWhat,
             bWrong ? "not pass" : "pass", uiVrID, file.c_str());
    if (!bWrong)
        return;
    // System 0 keeps the code for later, and a match doesn't reset it. Other systems raise their
    // alarm at once.
    if (uiVrID == 0)
        pstLocal->stFile.uiStartupHmacRet = uiWrong;
    else
        CFG_GenerateAlarmByHmacChkRes(uiVrID, uiWrong, 0, pstLocal);
}

// A text file's copy in the board's temporary folder, where it is checked or signed.
struct TextCopy {
    // Stays empty until Make has a folder, so the destructor never deletes a path that wasn't
    // built.
    char szPath[CFG_PATH_LEN] = "";
    ~TextCopy()
    {
        if (*szPath)
            CMF_VFS_DeleteFile(szPath);
    }
    uint32_t Make(const char *szFile)
    {
        char szDir[CFG_PATH_LEN];
        const char *szName = CMF_GetFileNameFromPath(szFile);
        if (uint32_t uiRet = CMF_GetTmpDirByBoard(szDir, sizeof(szDir)))
            return Fail(uiRet, "GetTmpDirErr");
        // For /x/a.cfg the copy is named hmactmp_a.cfg. The ending is kept.
        snprintf_truncated_s(szPath, sizeof(szPath), "%s/hmactmp_%s", szDir, szName ? szName : "");
        // Removes what an earlier run may have left under this name, so the copy doesn't meet an
        // old file.
        CMF_VFS_DeleteFile(szPath);
        return Report(CMF_CopyFile(szFile, szPath), "CopyFileErr");
    }
};

// A temporary folder with what was unpacked into it, and the archive that is made of it: beside
// the folder, under the folder's own name, so that two threads can pack at a time.
struct WorkFolder {
    char szDir[CFG_PATH_LEN] = "";
    ~WorkFolder()
    {
        // An empty name means that no folder was made. Going on would delete a file called ".zip"
        // and a folder without a name.
        if (!*szDir)
            return;
        CMF_VFS_DeleteFile(Archive().c_str());
        CMF_DeleteDir(szDir);
    }
    // The folder name ends with a slash, since names are joined to it directly elsewhere. The
    // slash must go first: /tmp/17/ gives /tmp/17.zip, whereas /tmp/17/.zip would lie inside the
    // folder that is being packed.
    std::string Archive() const
    {
        std::string path = szDir;
        while (!path.empty() && path.back() == '/')
            path.pop_back();
        return path + ".zip";
    }
};

// Puts files of the folder back into the archive that they are from. Without a comment it keeps its own.
uint32_t PutBack(const WorkFolder &folder, const std::vector<std::string> &files, const char *szComment,
                 const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const std::string archive = folder.Archive();
    std::vector<std::string> names;
    // Names in the archive are relative to the folder. With the folder /tmp/17/, eight characters
    // are cut from /tmp/17/a.cfg and a.cfg is left. Each file must therefore lie in this folder.
    for (const std::string &file : files)
        names.push_back(file.substr(strlen(folder.szDir)));
    // The new archive is built beside the folder and replaces szPath only when it is complete. If
    // packing fails, the original is unchanged.
    uint32_t uiRet = PLT_ZipAgain(szPath, archive.c_str(), folder.szDir, names, szComment);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]Zip result.");
    if (uiRet)
        return Fail(uiRet, "ZipSetFailed");
    uiRet = CFG_MoveFileRobust(archive.c_str(), szPath, 1, pstLocal);
    return uiRet ? Fail(uiRet, "MoveFFailed") : CFG_OK;
}

// A name that begins with a slash is taken as a full path; any other is looked for in the system's
// startup folder.
uint32_t PathOf(uint32_t uiLrID, uint32_t uiVrID, const char *szName, char (&szPath)[CFG_PATH_LEN],
                CFG_LOCAL_DATA *pstLocal)
{
    return *szName == '/' ? CopyText(szPath, szName)
                          : CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal);
}

// Beside a text that nobody has saved there may be no more than the name of a database. No start takes that.
bool IsEmpty(const char *szDatabase)
{
    return CMF_FSize(szDatabase) == 0;
}

// A startup file that is packed together with the applications' databases, taken out of the package.
struct Package {
    WorkFolder folder;
    std::string file;

    // False both for a file that is no package and for one that can't be taken apart; the caller
    // then handles szPath as an ordinary file. The temporary folder goes with the Package object,
    // so that object must outlive every use of file.
    bool Open(const char *szPath)
    {
        const std::string name = PLT_PackedStartupName(szPath);
        if (name.empty() || CMF_GetTimestampDir(folder.szDir, sizeof(folder.szDir)))
            return false;
        file = folder.szDir + name;
        return PLT_TakeOut(szPath, name.c_str(), folder.szDir) == CFG_OK;
    }
};

// The ending isn't enough, because a .dat file may be either a database or an archive that holds
// one. The content decides between them.
bool IsBareDatabase(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    return (CFG_IsDbFile(szName, pstLocal) || CFG_IsDatFile(szName, pstLocal)) && !CMF_IsZipFile(szPath);
}

// The name tells the kind; the file itself may be a copy under any name.
uint32_t CheckByKind(const char *szName, const char *szPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal)
{
    // Has to live until the check is done, since szName and szPath may point into it from here on.
    const InnerStartupFile file(szPath);
    if (file.Result())
        return file.Result();
    // For a packed file the name inside tells the kind, so the name and the path are both
    // replaced.
    if (file.WasPacked())
        szName = szPath = file.Path();
    // Must be asked before the dat branch, which would try to unpack a bare database as an
    // archive.
    if (IsBareDatabase(szName, szPath, pstLocal))
        return DEP_ChkConfigDatFileHmac(szPath, pstRes);
    if (CFG_IsDatFile(szName, pstLocal))
        return CFG_ChkDatFileHmac(szPath, CFG_PATH_LEN, pstRes, pstLocal);
    if (CFG_IsZipFile(szName, pstLocal))
        return CFG_ChkZipFileHmac(szPath, CFG_PATH_LEN, pstRes, pstLocal);
    if (CFG_IsCfgFile(szName, pstLocal) || CFG_IsConfFile(szName, pstLocal))
        return CFG_ChkCfgFileHmac(szPath, CFG_PATH_LEN, pstRes, pstLocal);
    return CFG_OK;
}

// It has been checked, so the packages in it are no more than there may be.
uint32_t RefreshByKind(uint32_t uiVrID, const char *szPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal)
{
    if (Package package; package.Open(szPath)) {
        // The file inside is signed first and then packed again. If signing fails, the package at
        // szPath isn't touched. The null comment keeps the comment that the package has.
        const uint32_t uiRet = RefreshByKind(uiVrID, package.file.c_str(), pstRes, pstLocal);
        return uiRet ? uiRet : PutBack(package.folder, {package.file}, nullptr, szPath, pstLocal);
    }
    if (IsBareDatabase(szPath, szPath, pstLocal))
        return DEP_RefreshHmac2ConfigDatFile(szPath, pstRes);
    if (CFG_IsDatFile(szPath, pstLocal))
        return CFG_RefreshDatFileHmac(uiVrID, szPath, pstRes, pstLocal);
    if (CFG_IsZipFile(szPath, pstLocal))
        return CFG_RefreshZipFileHmac(uiVrID, szPath, pstRes, pstLocal);
    if (CFG_IsCfgFile(szPath, pstLocal) || CFG_IsConfFile(szPath, pstLocal))
        return CFG_RefreshCfgFileHmac(uiVrID, szPath, pstRes, pstLocal);
    return CFG_OK;
}

} // namespace

// ---- Checks -----------------------------------------------------------------------------------

uint32_t CFG_ChkStartupFileHmacByFileName(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    CheckResult stCheck;
    return CheckByKind(szName, szPath, &stCheck.stRes, pstLocal);
}

uint32_t CFG_ChkCfgFileHmac(const char *szPath, uint32_t, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *)
{
    TextCopy copy;
    if (uint32_t uiRet = copy.Make(szPath))
        return uiRet;
    return DEP_ChkCfgFileHmac(copy.szPath, pstRes);
}

uint32_t CFG_ChkZipFileHmac(const char *szPath, uint32_t, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN] = "", szText[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetCfgFileFromZipFile(szPath, szDir, szText, pstLocal))
        return Fail(uiRet, "GetCfgFromZipErr");
    // The result is held until the folder is deleted, so that the folder goes whether the code
    // matches or not.
    uint32_t uiRet = DEP_ChkCfgFileHmac(szText, pstRes);
    CMF_DeleteDir(szDir);
    return uiRet;
}

// ---- While restoring ----------------------------------------------------------------------------

void CFG_CheckCfgHmac4Restore(uint32_t uiVrID, const char *szPath, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (uiVrID == 0 && *szPath && *szName)
        CFG_CheckCfgHmac4RestoreAction(uiVrID, szPath, szName, pstLocal);
}

void CFG_CheckCfgHmac4RestoreVs(uint32_t uiVrID, uint32_t uiRestoreKind, const char *szPath, const char *szName,
                                CFG_LOCAL_DATA *pstLocal)
{
    // Takes the systems other than 0, which CFG_CheckCfgHmac4Restore leaves out.
    if (uiRestoreKind == 1 && uiVrID != 0 && DEP_NeedHmacChk() && *szName && *szPath)
        CFG_CheckCfgHmac4RestoreAction(uiVrID, szPath, szName, pstLocal);
}

void CFG_CheckCfgHmac4RestoreAction(uint32_t uiVrID, const char *szPath, const char *, CFG_LOCAL_DATA *pstLocal)
{
    // Stays CFG_OK for a file that is neither a zip nor a cfg. Archives with a database have their
    // own check in CFG_ChkDatFileHmac.
    uint32_t uiRet = CFG_OK;
    if (CFG_IsZipFile(szPath, pstLocal))
        uiRet = Check(CFG_ChkZipFileHmac, szPath, pstLocal);
    else if (CFG_IsCfgFile(szPath, pstLocal))
        uiRet = Check(CFG_ChkCfgFileHmac, szPath, pstLocal);
    uiRet = CFG_CheckCfgHmacOnMiniSystemMode(uiVrID, uiRet, pstLocal);
    // Nothing but DEP_HMAC_TEXT_WRONG counts against the file. A missing code gets here as that
    // value only through the mini system rule: DEP_HMAC_NONE is turned into it for system 0 in
    // that mode, while for system 3 it stays as it is and raises no alarm.
    Judge(uiVrID, uiRet == DEP_HMAC_TEXT_WRONG, DEP_HMAC_TEXT_WRONG, "cfg", std::string(":[") + szPath + "]", pstLocal);
}

uint32_t CFG_CheckCfgHmacOnMiniSystemMode(uint32_t uiVrID, uint32_t uiCheckRet, CFG_LOCAL_DATA *pstLocal)
{
    // That file always has a code.
    const bool bNoCode = uiCheckRet == DEP_HMAC_NONE || uiCheckRet == DEP_HMAC_ONE_ONLY;
    // All three conditions are needed for the change; otherwise the result of the check passes
    // through.
    return bNoCode && uiVrID == 0 && CFG_IsNextStartupMiniSystemMode(pstLocal) ? DEP_HMAC_TEXT_WRONG : uiCheckRet;
}

void CFG_CheckDefCfgHmac4Restore(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN];
    // Without a default file there is nothing to judge, and an earlier verdict stays.
    if (CFG_GetStartupDefaultCfgPath(szPath, sizeof(szPath) - 1, 0, pstLocal) || !KEL_VFS_IsFileExist(szPath))
        return;
    uint32_t uiRet = Check(CFG_ChkCfgFileHmac, szPath, pstLocal);
    // Reported under a code of its own, so that the value kept for system 0 tells a wrong default
    // file from a wrong startup file.
    Judge(uiVrID, uiRet == DEP_HMAC_TEXT_WRONG, CFG_HMAC_DEF_CFG_WRONG, "defcfg", "", pstLocal);
}

uint32_t CFG_CheckConfigDatHmac4Restore(uint32_t, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    CheckResult stCheck;
    uint32_t uiRet = DEP_ChkConfigDatFileHmac(szPath, &stCheck.stRes);
    // The three mismatches are the results that the caller gets to see. Everything else is logged
    // with its code and returned as CFG_OK, so the restoring goes on.
    const bool bWrong =
        uiRet == DEP_HMAC_TEXT_WRONG || uiRet == DEP_HMAC_DATABASE_WRONG || uiRet == DEP_HMAC_BOTH_WRONG;
    CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]Restore dat check %s.", bWrong ? "not pass" : "pass");
    return bWrong ? uiRet : CFG_OK;
}

uint32_t CFG_CheckConfigDatFLowIDRecord4Restore(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // Cleared first, so that each early return leaves it at 0. It becomes 1 only after the records
    // have really been restored.
    pstLocal->stFile.uiFlowIdRestored = 0;
    uint32_t uiRet = DEP_ChkConfigDatFileFlowIDRecord(szPath);
    // For a system other than 0 the check's own result goes back, even if that is CFG_OK, but no
    // records are restored.
    if (uiVrID != 0 || uiRet == DEP_NO_CHANGE_RECORDS || uiRet == DEP_CHANGE_RECORDS_DAMAGED) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "[FlowID]Restore dat check not pass, vrId is %u.", uiVrID);
        return uiRet;
    }
    if (uiRet)
        return uiRet;
    CMF_Diag(pstLocal->ThisCid, uiRet, "[FlowID]Restore dat check pass.");
    if ((uiRet = DEP_RestoreFlowIDRecordWithDat(szPath, pstLocal->uiLrID)))
        return Fail(uiRet, "RestoreFlowIDDat");
    pstLocal->stFile.uiFlowIdRestored = 1;
    return CFG_OK;
}

// ---- Archives with a database -------------------------------------------------------------------

uint32_t CFG_GetDbAndCfgFromDAT4HmacChk(char *szDir, char *szTextPath, char *szDbPath, const char *szDatPath,
                                        uint32_t uiSize)
{
    // On success the unpacked folder stays and the caller has to delete it. The three output
    // buffers must each have room for uiSize characters.
    if (uint32_t uiRet = CMF_GetTimestampDir(szDir, uiSize))
        return Fail(uiRet, "GetTmpDirErr");
    // Deletes the folder and empties its name, so that the caller's WorkFolder finds nothing left
    // to delete.
    auto GiveUp = [&](uint32_t uiRet, const char *szItem) {
        CMF_DeleteDir(szDir);
        *szDir = 0;
        return Fail(uiRet, szItem);
    };
    if (uint32_t uiRet = KEL_Unzip(szDatPath, szDir, 0))
        return GiveUp(uiRet, "UnZipError");
    // A .dat file is preferred and .db is tried only if there is none. If several match, the first
    // is taken.
    std::vector<FolderEntry> databases = FilesLike(std::string(szDir) + "*.dat");
    if (databases.empty()) // a deletion of the configuration data leaves what it keeps as another kind
        databases = FilesLike(std::string(szDir) + "*.db");
    if (databases.empty())
        return GiveUp(PLT_ERR_NO_FILE, "FindDbErr");
    const std::string text = std::string(szDir) + CFG_FILE_TEXT, &database = databases.front().path;
    if (!KEL_VFS_IsFileExist(text.c_str()))
        return GiveUp(CFG_ERR_FILE_NOT_EXIST, "FindCfgErr");
    // The terminating zero needs a place too: with a uiSize of 256, a path of 255 characters still
    // fits and one of 256 doesn't.
    if (text.size() >= uiSize || database.size() >= uiSize)
        return GiveUp(CFG_ERR_PARA_INVALID, "PathLen");
    memcpy(szTextPath, text.c_str(), text.size() + 1);
    memcpy(szDbPath, database.c_str(), database.size() + 1);
    return CFG_OK;
}

uint32_t CFG_ChkDatFileHmac(const char *szPath, uint32_t, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *)
{
    // Owns the folder that the next call fills, so it is removed on either way out.
    WorkFolder folder;
    char szText[CFG_PATH_LEN] = "", szDb[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetDbAndCfgFromDAT4HmacChk(folder.szDir, szText, szDb, szPath, CFG_PATH_LEN))
        return Fail(uiRet, "GetDbAndCfgErr");
    // An empty database has no code to compare, so the text is checked alone.
    return IsEmpty(szDb) ? DEP_ChkCfgFileHmac(szText, pstRes) : DEP_ChkDatAndCfgHmac(szText, szDb, pstRes);
}

// ---- The file that becomes the next startup file ----------------------------------------------------

uint32_t CFG_ChkAndRefreshStartupFileHmac(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t *puiCheckRet,
                                          CFG_LOCAL_DATA *pstLocal)
{
    *puiCheckRet = CFG_OK;
    // No name means that there is no file to check, which counts as success.
    if (!szName || !*szName)
        return CFG_OK;
    char szPath[CFG_PATH_LEN] = "";
    // This failure is in the return value only; *puiCheckRet still says CFG_OK.
    if (uint32_t uiRet = PathOf(uiLrID, uiVrID, szName, szPath, pstLocal))
        return Fail(uiRet, "MakeFullPathErr");
    // Asked before the HMAC setting, so a file without a configuration is refused even where no
    // codes are checked. The error goes out both ways.
    if (!HoldsConfiguration(szName, szPath, pstLocal))
        return *puiCheckRet = Fail(CFG_ERR_FILE_INVALIDATA, "NoConfiguration");
    if (!DEP_NeedHmacChk())
        return CFG_OK;

    // One block serves the check and then the signing, so it must not be released between them.
    CheckResult stResult;
    DEP_HMAC_RES &stRes = stResult.stRes;
    const uint32_t uiCheck = CheckByKind(szName, szPath, &stRes, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiCheck, "[HMAC]startup file hmac check result [%s], vrid[%d].", szName, uiVrID);
    if (uiCheck == CFG_OK)
        return CFG_OK;
    // Raised for every failed check, also when the file gets its code below and is accepted.
    CFG_GenerateAlarmByHmacChkRes(uiVrID, uiCheck, 1, pstLocal);

    // Only a file that never had a code gets one: signing any other would make a change from outside good.
    const bool bUnsigned = uiCheck == DEP_HMAC_NONE || uiCheck == DEP_HMAC_ONE_ONLY;
    // Both conditions must hold for signing: the file has no complete code, and the platform's
    // rule lets such a file through.
    if (!bUnsigned || !DEP_IsHmacChkErrContinue(uiCheck)) {
        // A refused file without a code and the mismatches all go out as DEP_HMAC_TEXT_WRONG, so
        // DEP_HMAC_BOTH_WRONG does too. Any other error, such as a failed unpacking, keeps its own
        // code. The range test needs the mismatch codes to lie between these two values.
        const bool bWrong = bUnsigned || (uiCheck >= DEP_HMAC_TEXT_WRONG && uiCheck <= DEP_HMAC_BOTH_WRONG);
        *puiCheckRet = bWrong ? static_cast<uint32_t>(DEP_HMAC_TEXT_WRONG) : uiCheck;
        return *puiCheckRet;
    }
    // CFG_ChkRes2Refresh reads this to decide which parts of a dat archive to sign.
    stRes.uiRet = uiCheck;
    const uint32_t uiRet = RefreshByKind(uiVrID, szPath, &stRes, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]startup file hmac refresh result [%s], vrid[%d]", szName, uiVrID);
    *puiCheckRet = DEP_HMAC_NONE;
    // The file is accepted, while *puiCheckRet still tells the caller that it came without a code.
    return CFG_OK;
}

// ---- Signing -------------------------------------------------------------------------------------

uint32_t CFG_RefreshStartupFileHmacByFileName(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                              DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal)
{
    // Nothing is checked before the signing here, so the caller answers for the content.
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = PathOf(uiLrID, uiVrID, szName, szPath, pstLocal))
        return Fail(uiRet, "MakeFullPathErr");
    return RefreshByKind(uiVrID, szPath, pstRes, pstLocal);
}

uint32_t CFG_RefreshStartupFileHmacForVsys(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                           CFG_LOCAL_DATA *pstLocal)
{
    // The preset result stands in for a check that isn't made. In a dat archive it makes
    // CFG_ChkRes2Refresh sign the text and leave the database's code alone.
    CheckResult stResult{.stRes = {.uiRet = DEP_HMAC_TEXT_WRONG, .pData = nullptr}};
    return CFG_RefreshStartupFileHmacByFileName(uiLrID, uiVrID, szName, &stResult.stRes, pstLocal);
}

uint32_t CFG_RefreshCfgFileHmac(uint32_t, const char *szPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal)
{
    TextCopy copy;
    if (uint32_t uiRet = copy.Make(szPath))
        return uiRet;
    // Signs the copy. If this fails, the original still has its old content.
    if (uint32_t uiRet = DEP_AddHmac2CfgFile(copy.szPath, 1, pstRes))
        return Fail(uiRet, "FreshHmacErr");
    const uint32_t uiRet = CFG_MoveFileRobust(copy.szPath, szPath, 1, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "[HMAC]CopyFile result.");
    return uiRet;
}

uint32_t CFG_RefreshZipFileHmac(uint32_t, const char *szPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal)
{
    // Its destructor removes both the folder and the new archive, whichever step fails.
    WorkFolder folder;
    char szText[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetCfgFileFromZipFile(szPath, folder.szDir, szText, pstLocal))
        return Fail(uiRet, "GetCfgFromZipErr");
    if (uint32_t uiRet = DEP_AddHmac2CfgFile(szText, 1, pstRes))
        return Fail(uiRet, "FreshHmacErr");
    // Just the signed text is put back, and the archive keeps its comment.
    return PutBack(folder, {szText}, nullptr, szPath, pstLocal);
}

// The order matters: signing changes the text, so its CRC is taken afterwards, and the comment
// needs that CRC before the archive is packed. The comment is read from the old archive, which is
// replaced only in the last step.
uint32_t CFG_RefreshDatFileHmac(uint32_t uiVrID, const char *szPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal)
{
    WorkFolder folder;
    char szText[CFG_PATH_LEN] = "", szDb[CFG_PATH_LEN] = "", szComment[CFG_ZIP_COMMENT_SIZE] = "";
    if (uint32_t uiRet = CFG_GetDbAndCfgFromDAT4HmacChk(folder.szDir, szText, szDb, szPath, CFG_PATH_LEN))
        return Fail(uiRet, "GetDbAndCfgErr");
    if (uint32_t uiRet = CFG_ChkRes2Refresh(szText, szDb, pstRes, pstLocal))
        return uiRet;
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = CFG_RefreshCfgFileCrc(uiVrID, folder.szDir, szText, &uiCrc, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_GetZipCommentRefreshCrc(szPath, uiCrc, szComment, sizeof(szComment)))
        return uiRet;
    CFG_DEBUG("Refresh hmac to dat file end comment %s.", szComment);
    return PutBack(folder, {szText, szDb}, szComment, szPath, pstLocal);
}

uint32_t CFG_ChkRes2Refresh(const char *szTextPath, const char *szDbPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *)
{
    // A file without complete codes needs both parts signed, so it is treated as if both were
    // wrong.
    if (pstRes->uiRet == DEP_HMAC_NONE || pstRes->uiRet == DEP_HMAC_ONE_ONLY)
        pstRes->uiRet = DEP_HMAC_BOTH_WRONG;
    // Kept in a local because the signing calls below get the same block; the choice for the
    // database must not depend on what they leave in it.
    const uint32_t uiWrong = pstRes->uiRet;
    if (uiWrong == DEP_HMAC_TEXT_WRONG || uiWrong == DEP_HMAC_BOTH_WRONG)
        if (uint32_t uiRet = DEP_AddHmac2CfgFile(szTextPath, 1, pstRes))
            return Fail(uiRet, "FreshHmacCfgErr");
    // An empty database is passed over. DEP_HMAC_NONE with such a database therefore signs the
    // text and nothing else.
    if (!IsEmpty(szDbPath) && (uiWrong == DEP_HMAC_DATABASE_WRONG || uiWrong == DEP_HMAC_BOTH_WRONG))
        if (uint32_t uiRet = DEP_RefreshHmac2ConfigDatFile(szDbPath, pstRes))
            return Fail(uiRet, "FreshHmacDatErr");
    return CFG_OK;
}

uint32_t CFG_RefreshCfgFileCrc(uint32_t uiVrID, const char *szDir, const char *szTextPath, uint32_t *puiCrc,
                               CFG_LOCAL_DATA *pstLocal)
{
    // This must come first, because the device file's CRC continues from the value that it leaves
    // in *puiCrc.
    if (uint32_t uiRet = CFG_CalculateFileCRCCode(szTextPath, puiCrc, pstLocal))
        return Fail(uiRet, "CalculateCrc");
    const std::string device = std::string(szDir) + CFG_FILE_INNER;
    // The device file counts for system 0 only, and only if the archive had one; otherwise the
    // text's CRC stands alone.
    if (uiVrID != 0 || !KEL_VFS_IsFileExist(device.c_str()))
        return CFG_OK;
    const uint32_t uiRet = CMF_CalculateFileCRCCode(device.c_str(), puiCrc); // goes on from the text's
    CFG_DEBUG("\r\n device.sys file is: %s  CRC: %d \r\n", device.c_str(), *puiCrc);
    return uiRet ? Fail(uiRet, "CalculateCrc") : CFG_OK;
}

uint32_t CFG_GetZipCommentRefreshCrc(const char *szDatPath, uint32_t uiCrc, char *szComment, uint32_t uiSize)
{
    uint32_t uiLen = uiSize;
    if (uint32_t uiRet = KEL_ZipGetComment(szDatPath, szComment, &uiLen)) {
        CFG_DEBUG("[HMAC]hmac get zipcomment result.");
        return Fail(uiRet, "ZipGetComment");
    }
    // A comment without a CRC entry stays as it was read, and so does one for which the CRC is 0.
    if (uiCrc == 0 || !strstr(szComment, CFG_COMMENT_CRC))
        return CFG_OK;
    // The entry has to open the comment and end at the first comma. In any other form it isn't
    // clear what to replace, so the comment is refused.
    const char *szRest = strchr(szComment, ',');
    if (strncmp(szComment, CFG_COMMENT_CRC, strlen(CFG_COMMENT_CRC)) != 0 || !szRest)
        return Fail(CFG_ERR_PARA_INVALID, "Comment");
    char szCrc[9];
    // Eight digits with leading zeros, plus the terminating zero, fill the nine characters: 0x1a2b
    // becomes 00001a2b. The new comment is the mark, these digits and the old text from the comma
    // on.
    snprintf(szCrc, sizeof(szCrc), "%08x", uiCrc);
    const std::string text = std::string(CFG_COMMENT_CRC) + szCrc + szRest;
    // Tested before copying, because an old entry with fewer digits makes the new comment longer
    // than the one that was read.
    if (text.size() >= uiSize)
        return Fail(CFG_ERR_PARA_INVALID, "CommentLen");
    memcpy(szComment, text.c_str(), text.size() + 1);
    return CFG_OK;
}

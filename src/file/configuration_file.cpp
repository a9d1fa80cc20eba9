/*
 * Works out where a domain's configuration files lie and judges files by place, name or content.
 * CFG_GetCfgFilesDirPathEx is the centre: it picks the shared home or the virtual system's own
 * folder and normalises it, and the path checks and the checksum build on its result. The name
 * checks need no file access and are combined by CFG_ValidateFileName, which in turn filters the
 * list of saved files. Nothing is kept between calls; results go into buffers of the caller, which
 * mostly have to hold CFG_PATH_LEN bytes.
 */
#include "file/configuration_file.h"

#include <algorithm>
#include <cctype>
#include <string_view>

#include "file/startup/boot_startup.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t FORMAT_FAILED = 1, MAX_VALID_NAME = 64;
constexpr char BACKUP_SUFFIX[] = "bak";

// A suffix alone is no name.
bool HasSuffix(const char *szName, std::string_view suffix)
{
    // Null counts as an empty name and has no suffix. Case matters: "a.txt" ends with ".txt",
    // "a.TXT" does not.
    const std::string_view name = szName ? szName : "";
    return name.size() > suffix.size() && name.ends_with(suffix);
}

// "home/" below the root, or below the backup root beside it.
uint32_t SharedHome(bool bBackup, char (&szHome)[CFG_PATH_LEN])
{
    char szRoot[CFG_PATH_LEN] = "";
    if (QEB_GetCommonRootPath(szRoot, sizeof(szRoot)) || !*szRoot)
        return Fail(CFG_ERR_VFS_OP_FAILED, "CommonRootPath");
    if (bBackup) {
        // Appended without a slash, which makes it a sibling folder: root "/x" leads to
        // "/xbak/home/" instead of "/x/home/".
        if (errno_t iRet = strcat_s(szRoot, sizeof(szRoot), BACKUP_SUFFIX))
            return Fail(static_cast<uint32_t>(iRet), "BackupRoot");
    }
    constexpr std::string_view HOME = "/home/";
    // The formatting below cuts a long text rather than failing, so the length is checked first.
    // With 256 bytes a root of 249 characters fits with "/home/" and the terminator; one of 250 is
    // refused.
    if (strlen(szRoot) + HOME.size() >= sizeof(szHome))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "HomePath");
    if (snprintf_truncated_s(szHome, sizeof(szHome), "%s%s", szRoot, HOME.data()) < 0)
        return Fail(FORMAT_FAILED, "HomePath");
    return CFG_OK;
}

uint32_t PathInDomain(uint32_t uiLrID, uint32_t uiVrID, const char *szName, char (&szPath)[CFG_PATH_LEN],
                      CFG_LOCAL_DATA *pstLocal)
{
    if (!szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "FileName");
    if (uint32_t uiRet = CFG_GetCfgFilesDirPath(uiLrID, uiVrID, szPath, pstLocal))
        return Fail(uiRet, "GetCfgFilesDir");
    if (strlen(szPath) + strlen(szName) >= sizeof(szPath))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "FilePath");
    // No slash is put between, because the folder already ends with one.
    const errno_t iRet = strcat_s(szPath, sizeof(szPath), szName);
    return iRet ? Fail(static_cast<uint32_t>(iRet), "FilePath") : CFG_OK;
}

} // namespace

// ---- Folders -----------------------------------------------------------------------------------

uint32_t CFG_GetCfgFilesDirPathEx(uint32_t uiLrID, uint32_t uiVrID, char *szDir, uint32_t uiBackup,
                                  CFG_LOCAL_DATA *pstLocal)
{
    if (!szDir)
        return Fail(CFG_ERR_PARA_NULLPTR, "DirPath");
    // Clears CFG_PATH_LEN bytes whatever the path's length, so a smaller buffer would be overrun.
    // It also leaves an empty path when the virtual system is not found.
    memset(szDir, 0, CFG_PATH_LEN);
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(uiLrID, uiVrID);
    if (!pstVs)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsCommCB");
    char szHome[CFG_PATH_LEN] = "";
    // A virtual system with a configuration of its own has one folder for both areas.
    if (uint32_t uiRet = pstVs->uiVsMode == 0 ? SharedHome(uiBackup != 0, szHome)
                                              : CFG_VsHomeDirGet(pstVs->acVsName, nullptr, szHome, pstLocal))
        return Fail(uiRet, "HomeDir");
    return Report(CFG_RectifyNamePath(szHome, szDir, pstLocal), "RectifyNamePath");
}

uint32_t CFG_GetCfgFilesDirPath(uint32_t uiLrID, uint32_t uiVrID, char *szDir, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetCfgFilesDirPathEx(uiLrID, uiVrID, szDir, 0, pstLocal);
}

uint32_t CFG_GetCfgFilesBakDirPath(uint32_t uiLrID, uint32_t uiVrID, char *szDir, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetCfgFilesDirPathEx(uiLrID, uiVrID, szDir, 1, pstLocal);
}

bool CFG_IsFileInVsHomeDirEx(uint32_t uiLrID, uint32_t uiVrID, char *szPath, char *szName, uint32_t uiBackup,
                             CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN] = "";
    if (!szPath || !szName || CFG_GetCfgFilesDirPathEx(uiLrID, uiVrID, szDir, uiBackup, pstLocal))
        return false;
    if (uint32_t uiRet = CFG_RectifyNamePath(szPath, szPath, pstLocal)) {
        Fail(uiRet, "RectifyNamePath");
        return false;
    }
    const std::string_view path = szPath, dir = szDir;
    // The slash at the folder's end keeps neighbours out: with "/x/home/", the path
    // "/x/home2/a.cfg" does not match. The folder itself fails by its length, and
    // "/x/home/sub/a.cfg" fails below because a slash remains.
    if (dir.size() >= path.size() || !path.starts_with(dir))
        return false;
    const char *szRest = szPath + dir.size();
    if (strchr(szRest, '/'))
        return false;
    // The answer concerns the place alone, so a failed copy of the name is reported but does not
    // turn it into false.
    if (errno_t iRet = strncpy_s(szName, CFG_FILE_NAME_LEN, szRest, CFG_FILE_NAME_LEN - 1))
        Fail(static_cast<uint32_t>(iRet), "FileName");
    return true;
}

bool CFG_IsFileInVsHomeDir(uint32_t uiLrID, uint32_t uiVrID, char *szPath, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsFileInVsHomeDirEx(uiLrID, uiVrID, szPath, szName, 0, pstLocal);
}

bool CFG_IsFileInVsBakHomeDir(uint32_t uiLrID, uint32_t uiVrID, char *szPath, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsFileInVsHomeDirEx(uiLrID, uiVrID, szPath, szName, 1, pstLocal);
}

uint32_t CFG_GetTmpFullFileName(const char *szPath, const char *szDir, char *szOut, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    const char *szName = szPath ? CMF_GetFileNameFromPath(szPath) : nullptr;
    if (!szName)
        return Fail(CFG_ERR_FILENAME_INVALID, "FileNameFromPath");
    // Puts the slash in itself, so szDir comes without one, unlike the folders from
    // CFG_GetCfgFilesDirPath. The limit is the smaller of uiSize and CFG_PATH_LEN, and a longer
    // result is cut.
    if (snprintf_truncated_s(szOut, std::min(uiSize, CFG_PATH_LEN), "%s/%s", szDir, szName) < 0)
        return Fail(FORMAT_FAILED, "TmpFullFileName");
    return CFG_OK;
}

// ---- Names -------------------------------------------------------------------------------------

bool CFG_ValidateFileName(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    // A name of 64 characters still passes, one of 65 does not. The lambda takes uint8_t because
    // iscntrl is undefined for negative values, which a plain char above 127 may have. What passes
    // here must still be one of the four kinds below.
    if (!szName || strlen(szName) > MAX_VALID_NAME || strpbrk(szName, " \"'*/:<>?\\|") ||
        std::any_of(szName, szName + strlen(szName), [](uint8_t c) { return iscntrl(c); })) // it is written into lines
        return false;
    return CFG_IsDatFile(szName, pstLocal) || CFG_IsCfgFile(szName, pstLocal) || CFG_IsZipFile(szName, pstLocal) ||
           CFG_IsDbFile(szName, pstLocal);
}

bool CFG_IsTxtTypeFile(const char *szName)
{
    return HasSuffix(szName, ".txt");
}

bool CFG_IsBinTypeFile(const char *szName)
{
    return HasSuffix(szName, ".bin");
}

bool CFG_IsBatFile(const char *szName)
{
    constexpr uint32_t SUFFIX_LEN = 4, MODE = 1;
    return CFG_IsFileNameMatchPostfix(szName, ".bat", SUFFIX_LEN, MODE);
}

bool CFG_IsFileNameWithOutPostfix(const char *szName)
{
    // Any dot counts, even one in a folder's name: "a.d/x" is taken as having a postfix.
    return szName && !strchr(szName, '.');
}

bool CFG_IsMiniSysCfgFile(const char *szName)
{
    return szName && (strcmp(szName, CFG_FILE_MINI_SYSTEM) == 0 || strcmp(szName, CFG_MINI_SYSTEM_NAME) == 0);
}

// ---- Content -----------------------------------------------------------------------------------

bool CFG_IsZipStartupFileValid(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "", szMember[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetAbsolutPathName(szName, szPath, pstLocal)) {
        Fail(uiRet, "AbsolutPathName");
        return false;
    }
    // Only the name of the member inside the archive decides; its text is not read here.
    if (CMF_GetZipFileNameInZip(szPath, szMember, sizeof(szMember)) || !*szMember)
        return false;
    return CFG_IsTxtTypeFile(szMember) || CFG_IsCfgFile(szMember, pstLocal);
}

uint32_t CFG_CheckTextFileWithoutPostfix(const char *szName)
{
    // The file is looked into only if its name has no dot. "backup" is refused when it is a zip
    // archive, while "backup.zip" passes unopened.
    return CFG_IsFileNameWithOutPostfix(szName) && CMF_IsZipFile(szName) ? Fail(CFG_ERR_FILENAME_INVALID, "ZipFile")
                                                                         : CFG_OK;
}

bool CFG_IsCfgFileTypeValid(const char *szPath)
{
    constexpr uint32_t NO_ARCHIVE = 1;
    // Preset to NO_ARCHIVE, so the file counts as plain when the call writes no type; its return
    // value is not used.
    uint32_t uiType = NO_ARCHIVE;
    KEL_ZIP_GetFileType(szPath, &uiType);
    return uiType == NO_ARCHIVE;
}

uint32_t CFG_MakeMiniSysCfgFullPath(char *szPath, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    char szRel[CFG_PATH_LEN - 1] = "";
    const int iLen = snprintf_truncated_s(szRel, sizeof(szRel), "%s/%s/%s", "data", "minisystem", CFG_FILE_MINI_SYSTEM);
    // A formatting error is handed back as an unsigned number, -1 as 0xFFFFFFFF, so callers can
    // only test for nonzero.
    return iLen < 1 ? static_cast<uint32_t>(iLen) : CFG_GetAbsolutPathName(szRel, szPath, pstLocal);
}

uint32_t CFG_GetFileType(const char *szDir, const char *szEntry, uint32_t *puiType, CFG_LOCAL_DATA *)
{
    *puiType = CFG_ENTRY_UNKNOWN;
    if (strcmp(szEntry, ".") == 0 || strcmp(szEntry, "..") == 0) {
        *puiType = CFG_ENTRY_DIR;
        return CFG_OK;
    }
    // A path that does not fit cannot be looked up; the entry is then called a file, and the call
    // still succeeds.
    if (strlen(szDir) + strlen(szEntry) >= CFG_PATH_LEN) {
        *puiType = CFG_ENTRY_FILE;
        return CFG_OK;
    }
    char szPath[CFG_PATH_LEN] = "";
    // Joined without a separator, so szDir has to end with a slash.
    if (snprintf_truncated_s(szPath, sizeof(szPath), "%s%s", szDir, szEntry) < 0)
        return Fail(FORMAT_FAILED, "EntryPath");
    if (KEL_VFS_IsDirExist(szPath))
        *puiType = CFG_ENTRY_DIR;
    else if (KEL_VFS_IsFileExist(szPath))
        *puiType = CFG_ENTRY_FILE;
    // An entry found as neither stays CFG_ENTRY_UNKNOWN, which is no error.
    return CFG_OK;
}

uint32_t CFG_CalculateCfgFileCRCCode(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t *puiCrc,
                                     CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    // Where the product chooses the startup file, system 0 takes the path from flash and szName is
    // ignored. Otherwise the name is looked up in the domain's folder, and PathInDomain has
    // already reported its own errors.
    if (uint32_t uiRet = ProductChoosesStartup(pstLocal->stPolicy) && uiVrID == 0
                             ? CFG_GetNextStartupFileFullPathFromFlash(szPath)
                             : PathInDomain(uiLrID, uiVrID, szName, szPath, pstLocal))
        return uiRet;
    uint32_t uiExist = 1;
    if (uint32_t uiRet = CFG_IsFileExist(szPath, &uiExist, pstLocal))
        return Fail(uiRet, "IsFileExist");
    if (!uiExist)
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "IsFileExist");
    *puiCrc = 0; // the platform continues from what is there
    return Report(CMF_CalculateFileCRCCode(szPath, puiCrc), "CalculateFile");
}

std::vector<FolderEntry> OtherSavedFiles(uint32_t uiLrID, uint32_t uiVrID, const char *szNext, CFG_LOCAL_DATA *pstLocal)
{
    char szHome[CFG_PATH_LEN] = "", szCurrent[CFG_PATH_LEN] = "";
    CFG_GetCurrStartupFile(uiLrID, uiVrID, szCurrent, pstLocal);
    // An empty name yields the folder itself, to which the pattern "*" is added below. If that
    // fails the list is empty, just as for a folder without other files.
    if (CFG_MakeStartupFullPath(uiLrID, uiVrID, "", szHome, pstLocal))
        return {};
    std::vector<FolderEntry> files = FilesLike(std::string(szHome) + "*");
    std::erase_if(files, [&](const FolderEntry &file) {
        // szNext is compared as a C string and must not be null.
        return file.name == szNext || file.name == szCurrent || !CFG_ValidateFileName(file.name.c_str(), pstLocal);
    });
    return files;
}

bool IsDatabaseOnly(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsDbFile(szName, pstLocal) ||
           (CFG_IsDatFile(szName, pstLocal) && pstLocal->stPolicy.ucDatContent == CFG_DAT_JUST_DATABASE);
}

bool MayBeFileOfVs(uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    // System 0 never counts as detached and its mode is not asked for, so it may use all kinds. A
    // detached one is refused "a.dat" and "a.db" but may use "a.cfg".
    const bool bOwnFile = uiVrID && DEP_VsModeGet(pstLocal->uiLrID, uiVrID) == CFG_VS_MODE_DETACHED;
    return !bOwnFile || (!CFG_IsDatFile(szName, pstLocal) && !CFG_IsDbFile(szName, pstLocal));
}

std::string ProfileSectionOf(uint32_t uiVrID)
{
    // 3 gives "VS_3".
    return uiVrID ? "VS_" + std::to_string(uiVrID) : PLT_STARTUP_SECTION;
}

/*
 * At boot the name of the next startup file is settled and written to the profile, with an empty
 * name meaning that there is none. CFG_SetNextStartupFileWhenBoot leads: it forgets a deleted
 * file, asks the product, lets the policy replace a name whose file is missing, and records the
 * outcome. The steps pass one name buffer along and overwrite it, so their order matters. Apart
 * from this, CFG_ReplaceRelDBFile puts an older database in place of the running one when the
 * environment asks for it.
 */
#include "file/startup/boot_startup.h"

#include <cstdlib>
#include <string>

#include "debug/log_id.h"
#include "debug/trace/mass_log.h"
#include "file/configuration_file.h"
#include "file/startup/choice.h"
#include "file/startup/point_base.h"
#include "file/startup/restore_startup.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/model/point.h"

namespace
{

constexpr char OLD_DATABASE[] = "^config.dat.tempold";

void LogChoice(uint32_t uiRet, const std::string &text, const CFG_LOCAL_DATA *pstLocal)
{
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, text.c_str());
}

// Where a startup file is looked for.
struct Folders {
    char szMain[CFG_PATH_LEN] = "";
    char szBackup[CFG_PATH_LEN] = ""; // empty: the board has no backup area
    CFG_LOCAL_DATA *pstLocal;

    uint32_t Read()
    {
        uint32_t uiLrID = 0, uiVrID = 0;
        if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
            return Fail(uiRet, "GetLrId");
        if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_VIRTUAL_SYSTEM, &uiVrID))
            return Fail(uiRet, "GetVrId");
        // The empty name yields the folder itself, and file names are later appended to it
        // directly.
        if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, "", szMain, pstLocal))
            return Fail(uiRet, "GetCfgFilesDir");
        // Not an error: the search goes on with the main folder alone. The buffer is emptied
        // because the empty string is what CanBringBack tests.
        if (CFG_MakeBakStartupFullPath(uiLrID, uiVrID, "", szBackup, pstLocal))
            szBackup[0] = '\0';
        return CFG_OK;
    }

    uint32_t Has(const char *szName, const char *szWhat, uint32_t &uiExist) const
    {
        // Looks in the main folder only. A missing file or an empty name gives CFG_OK with uiExist
        // 0; an error means that the question could not be answered.
        if (uint32_t uiRet = CFG_CandNextStartupFileIsExist(szName, szMain, &uiExist, pstLocal))
            return Fail(uiRet, "CandIsExist");
        LogChoice(CFG_OK,
                  std::string("[Get next startup file when boot,") + szWhat + "=" + szName +
                      (uiExist ? " exist]" : " not exist]"),
                  pstLocal);
        return CFG_OK;
    }

    // A copy that was interrupted, or the one in the backup area, can still be started from.
    bool CanBringBack(const char *szName) const
    {
        const std::string path = std::string(szMain) + szName;
        uint32_t uiExist = 0;
        if (!*szName || path.size() >= CFG_PATH_LEN)
            return false;
        // Must come before the existence test, so that a file it restores is found. The call may
        // therefore change the folder, although this method is const.
        CFG_GetFileBack(path.c_str(), 0, pstLocal);
        if (KEL_VFS_IsFileExist(path.c_str()))
            return true;
        // Only tells that the backup area has the file; nothing is copied to the main folder here.
        return *szBackup && CFG_CandNextStartupFileIsExist(szName, szBackup, &uiExist, pstLocal) == CFG_OK && uiExist;
    }
};

} // namespace

// ---- What the product says -------------------------------------------------------------------------

uint32_t CFG_GetNextStartupFileFullPathFromFlash(char *szPath)
{
    // Keeps the buffer a valid string for the search below, even if the call writes nothing.
    szPath[0] = '\0';
    const uint32_t uiRet = QEB_GetInfoFromPdt(CFG_PDT_STARTUP_ITEM, szPath, CFG_PATH_LEN);
    // "/a/x.cfg;/a/y.cfg" becomes "/a/x.cfg". Without a semicolon the terminator is just written
    // again.
    szPath[strcspn(szPath, ";")] = '\0'; // behind it are those of virtual systems
    return Report(uiRet, "GetPdtCfgErr");
}

uint32_t CFG_GetNextStartupFileFromFlash(char *szName, CFG_LOCAL_DATA *pstLocal)
{
    szName[0] = '\0';
    char szPath[CFG_PATH_LEN] = "";
    const uint32_t uiRet = CFG_GetNextStartupFileFullPathFromFlash(szPath);
    const char *szBase = CMF_GetFileNameFromPath(szPath);
    // Absolute paths are logged by their file name only, other values as they came.
    const char *szShown = *szPath == '/' && szBase ? szBase : szPath;
    LogChoice(uiRet, std::string("[Get startup file by pdt when boot,Cfgfile=") + szShown + "]", pstLocal);
    SSP_STLogToFile(CFG_START_LOG, "[CMF]GetPdtCfg 0x%x, Cfgfile=%s\r\n", uiRet, szShown);
    if (uiRet)
        return uiRet;
    // Success with an empty name is the product's word that there is no startup file. Callers tell
    // it from a failure by the return code, as the name is empty in both cases.
    if (!*szPath) {
        Note("PdtCfgIsNull");
        CFG_DEBUG("[GetNextStartupFileFromFlash]product has clear startup file.");
        return CFG_OK;
    }
    // A name that doesn't fit the buffer with its terminator is refused, not cut.
    return szBase && strcpy_s(szName, CFG_FILE_NAME_LEN, szBase) == 0 ? CFG_OK
                                                                      : Fail(CFG_ERR_FILENAME_INVALID, "PdtCfgName");
}

// ---- The choice ----------------------------------------------------------------------------------------

uint32_t CFG_CandNextStartupFileIsExist(const char *szName, const char *szDir, uint32_t *puiExist,
                                        CFG_LOCAL_DATA *pstLocal)
{
    *puiExist = 0;
    // Without this test the path would be the folder itself, which could pass for an existing
    // file.
    if (!*szName)
        return CFG_OK;
    const std::string path = std::string(szDir) + szName;
    // The terminator needs a place too: with 256 bytes, 255 characters fit and 256 do not.
    return path.size() < CFG_PATH_LEN ? CFG_IsFileExist(path.c_str(), puiExist, pstLocal) : CFG_ERR_PATHNAME_TOO_LONG;
}

uint32_t CFG_RenewNextStartupFileFromFlash(char *szName, uint32_t uiPdtRet, CFG_LOCAL_DATA *pstLocal)
{
    // A clear word from the product is respected. After a failed query the name is empty as well,
    // but then the search goes on.
    if (uiPdtRet == CFG_OK && !*szName)
        return CFG_OK;
    Folders folders{.pstLocal = pstLocal};
    if (uint32_t uiRet = folders.Read())
        return uiRet;
    uint32_t uiExist = 0;
    // A product file found in the main folder ends the search with szName unchanged. Errors up to
    // the last lookup also leave szName as it was, which the caller relies on.
    if (uint32_t uiRet = folders.Has(szName, " FlashFileName", uiExist); uiRet || uiExist)
        return uiRet;

    char szRecorded[CFG_FILE_NAME_LEN] = "";
    Report(CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szRecorded, pstLocal), "GetNextStartup");
    if (uint32_t uiRet = folders.Has(szRecorded, " IniFileName", uiExist))
        return uiRet;
    // The recorded name is also accepted when its file has yet to be brought back, a chance that
    // the product's name does not get.
    if (uiExist || folders.CanBringBack(szRecorded)) {
        strcpy_s(szName, CFG_FILE_NAME_LEN, szRecorded);
        return CFG_OK;
    }

    // After a deliberate deletion the default must not step in, or the board would start from a
    // file again.
    const char *szDefault = ChoiceOf(0, pstLocal) == Choice::DELETED ? "" : pstLocal->stPolicy.szDefStartupFile;
    if (uint32_t uiRet = folders.Has(szDefault, "delfFileName", uiExist))
        return uiRet;
    // The product's name is wiped first, so a missing default leaves an empty name and CFG_OK.
    memset(szName, 0, CFG_FILE_NAME_LEN);
    if (uiExist)
        strcpy_s(szName, CFG_FILE_NAME_LEN, szDefault);
    return CFG_OK;
}

uint32_t CFG_SetNextStartupFileWhenCfgTransDB(char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal)
{
    const char *szGiven = getenv("SWM_CFG_FILE_NAME");
    // Without the variable the profile is left alone, and this still counts as success.
    if (!szGiven || !*szGiven)
        return CFG_OK;
    if (strcpy_s(szName, uiSize, szGiven))
        return Fail(CFG_ERR_FILENAME_INVALID, "strcpyCfgFile");
    return Report(CFG_UpdateNextStartupFile(pstLocal->uiLrID, 0, szName, pstLocal), "SetCfgBoot");
}

uint32_t CFG_UpdateNextStartupFileCrcWhenBoot(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szRecorded[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szRecorded, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    // For an unchanged name the stored checksum stays valid and is kept.
    if (strcmp(szRecorded, szName) == 0)
        return CFG_OK;
    if (uint32_t uiRet = CFG_UpdateNextStartupFile(pstLocal->uiLrID, 0, szName, pstLocal))
        return Fail(uiRet, "SetNextCfgBoot");
    // A failure here is returned although the new name is already stored, so callers can't take an
    // error to mean that nothing changed.
    const uint32_t uiRet = CFG_SetStartupFileCrcToProfile(0, "", pstLocal); // of another file
    LogChoice(uiRet, "update startup file crc.", pstLocal);
    return uiRet;
}

// Until this start a save under the name of the deleted startup file would have taken the deletion back. From now on
// the board has none, and says so to the standby, which may still have that file.
static void ForgetDeletedFile(CFG_LOCAL_DATA *pstLocal)
{
    Folders folders{.pstLocal = pstLocal};
    char szName[CFG_FILE_NAME_LEN] = "";
    uint32_t uiExist = 0;
    // The name is dropped only if each question was answered and the file is really gone from both
    // areas. A failed lookup keeps it. CanBringBack stands last because it may restore a file.
    if (ChoiceOf(0, pstLocal) == Choice::DELETED && folders.Read() == CFG_OK &&
        CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szName, pstLocal) == CFG_OK &&
        folders.Has(szName, "DeletedFileName", uiExist) == CFG_OK && !uiExist && !folders.CanBringBack(szName))
        CFG_UpdateNextStartupFileCrcWhenBoot("", pstLocal);
}

// The file that the product names counts, or its word that there is none. One that only stands in for a lost file does not
// take the place of a store.
static void TakeStartupFile(const char *szName, bool bOfProduct, CFG_LOCAL_DATA *pstLocal)
{
    char szRecorded[CFG_FILE_NAME_LEN] = "";
    // Read before the update below overwrites the recorded name. If a.cfg is recorded and the
    // product says b.cfg, this is true; if b.cfg is only a default and a store exists, it is
    // false. An empty name counts only when it comes from the product.
    const bool bOther = CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szRecorded, pstLocal) == CFG_OK &&
                        strcmp(szRecorded, szName) != 0 && (bOfProduct || (*szName && !HasStore(pstLocal)));
    if (bOther)
        Report(PLT_DmExpectStartup(szName), "ExpectStartup");
    // The name is recorded in either case, but the point base follows only a real change, and only
    // after the name and the checksum were both written.
    if (CFG_UpdateNextStartupFileCrcWhenBoot(szName, pstLocal) == CFG_OK && bOther)
        UpdatePointBaseOnStart(0, pstLocal);
}

uint32_t CFG_SetNextStartupFileWhenBoot(CFG_LOCAL_DATA *pstLocal)
{
    // Has to run first, as the steps below read the recorded name and would otherwise still meet
    // the deleted file.
    ForgetDeletedFile(pstLocal);
    char szName[CFG_FILE_NAME_LEN] = "", szOfProduct[CFG_FILE_NAME_LEN] = "";
    const uint32_t uiPdtRet = CFG_GetNextStartupFileFromFlash(szName, pstLocal);
    // Kept to see at the end whether the name is still the product's own.
    CopyText(szOfProduct, szName);
    const uint8_t ucPolicy = pstLocal->stPolicy.ucMode;
    if (ucPolicy) {
        const uint32_t uiRenewRet = CFG_RenewNextStartupFileFromFlash(szName, uiPdtRet, pstLocal);
        // With a policy, one of the two sources is enough. If only the renewal fails, the
        // product's name is used as it came; if both fail, the product's error is returned.
        if (uiRenewRet && uiPdtRet) {
            CFG_DEBUG("\r\nCFG waring:CFG_GetNextStartupFileFromFlash ret=0x%08x, uiRenewRet=0x%08x \r\n", uiPdtRet,
                      uiRenewRet);
            return uiPdtRet;
        }
    } else if (uiPdtRet) {
        CFG_DEBUG("\r\nCFG waring:CFG_GetNextStartupFileFromFlash ret=0x%08x \r\n", uiPdtRet);
        // In transfer mode the name from the environment may be recorded, but the product's error
        // is returned all the same.
        if (DMF_IsCfgTransMode())
            CFG_SetNextStartupFileWhenCfgTransDB(szName, sizeof(szName), pstLocal);
        return uiPdtRet;
    }
    LogChoice(CFG_OK, "The next startup file policy is " + std::to_string(ucPolicy), pstLocal);
    CFG_DEBUG("product set next cfg file to %s\r\n", szName);

    // This name selects a mode, not a file. It is emptied and so differs from szOfProduct, which
    // makes TakeStartupFile clear the recorded name without touching the point base.
    if (strcmp(szName, CFG_FILE_MINI_SYSTEM) == 0) {
        if (uint32_t uiRet = CFG_SetNextStartupMode("mini-system", pstLocal))
            return Fail(uiRet, "SetMiniSys");
        szName[0] = '\0';
        LogChoice(CFG_OK, "[mini-system]set next mini-system mode.", pstLocal);
    } else if (DMF_IsCfgTransMode()) {
        // Transfer mode ends here: a name from the environment is recorded directly, and
        // TakeStartupFile is not run.
        return CFG_SetNextStartupFileWhenCfgTransDB(szName, sizeof(szName), pstLocal);
    }
    // A name counts as the product's only if the query succeeded and the policy did not replace
    // it.
    TakeStartupFile(szName, uiPdtRet == CFG_OK && strcmp(szName, szOfProduct) == 0, pstLocal);
    return CFG_OK;
}

// ---- The database of the version before ------------------------------------------------------------------

uint32_t CFG_GetOldRelDBFileFullPath(char *szPath, CFG_LOCAL_DATA *)
{
    char szCurrent[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetProcessCurrentPath(szCurrent, sizeof(szCurrent)))
        return uiRet;
    const std::string path = std::string(szCurrent) + "/" + CFG_DIR_APP + OLD_DATABASE;
    if (path.size() >= CFG_PATH_LEN)
        return CFG_ERR_PATHNAME_TOO_LONG;
    // szPath is written only once the whole path is known to fit, so an error leaves it unchanged.
    strcpy_s(szPath, CFG_PATH_LEN, path.c_str());
    CFG_DEBUG("The Old rel-db  file name is %s\r\n", szPath);
    return CFG_OK;
}

uint32_t CFG_ReplaceRelDBFile(CFG_LOCAL_DATA *pstLocal)
{
    const char *szFallback = getenv("verback_flag");
    // Base 0 accepts "1", "01" and "0x1" alike; text without a number gives 0 and nothing is done.
    if (!szFallback || strtoul(szFallback, nullptr, 0) != 1)
        return CFG_OK;
    char szRunning[CFG_PATH_LEN] = "", szOld[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetRelDBFileFullPathName(szRunning, pstLocal))
        return Fail(uiRet, "GetRelDBFile");
    if (uint32_t uiRet = CFG_GetOldRelDBFileFullPath(szOld, pstLocal))
        return Fail(uiRet, "GetOldRelDB");
    uint32_t uiExist = 0;
    if (uint32_t uiRet = CFG_IsFileExist(szOld, &uiExist, pstLocal))
        return Fail(uiRet, "IsFileExist");
    // Tested before the move, so the running database is left alone when there is no older one to
    // take its place.
    if (!uiExist)
        return CFG_OK;
    const uint32_t uiRet = CFG_MoveFile(szOld, szRunning, 1, pstLocal); // the newer version's database is of no use
    return uiRet ? Fail(uiRet, "ucFileExist") : CFG_OK;
}

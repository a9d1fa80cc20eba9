/*
 * Changes which file a virtual system runs from and which one it starts from next, and moves
 * protection, file mode and SELinux type along with that choice. SetNextStartupFile examines and
 * signs a file and sees to its record before it lets ChooseNextStartupFile make the choice; the
 * extra information follows last. The CFG_Update functions read the old name before they store the
 * new one, because the old file has to be released afterwards. Handlers at the end write keys of
 * profile files, take over a startup environment and log startup operations.
 */
#include "file/startup/startup_file.h"

#include <algorithm>
#include <string>

#include "backup/tell_standby.h"
#include "checkpoint/change_log.h"
#include "debug/address_text.h"
#include "file/configuration_file.h"
#include "file/extra_info.h"
#include "file/security_context.h"
#include "file/startup/integrity.h"
#include "file/startup/point_base.h"
#include "file/startup/restore_startup.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/message/atom_record.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "ha/partner.h"
#include "ha/upgrade/upgrade.h"
#include "platform/system/place.h"
#include "vs/config_restore.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t RESTORE_DEFAULT_CONTEXT = 8, ORDINARY_MODE = 0640;
constexpr uint32_t LOG_STARTUP_OPERATION = 0x08150001;

// Bundles what nearly every call here needs. Current and Next give bare file names, empty if none
// is set, and Path turns such a name into a full path; all three return CFG_OK or an error code.
struct Domain {
    uint32_t uiLrID, uiVrID;
    CFG_LOCAL_DATA *pstLocal;

    uint32_t Current(char (&szName)[CFG_FILE_NAME_LEN]) const
    {
        return CFG_GetCurrStartupFile(uiLrID, uiVrID, szName, pstLocal);
    }
    uint32_t Next(char (&szName)[CFG_FILE_NAME_LEN]) const
    {
        return CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal);
    }
    uint32_t Path(const char *szName, char (&szPath)[CFG_PATH_LEN]) const
    {
        return CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal);
    }
};

uint32_t StartupEnvPolicy(CFG_LOCAL_DATA *pstLocal)
{
    // The result of the lookup is not used: if it leaves the value alone, callers see 0 and act as
    // under any policy other than 1.
    uint32_t uiPolicy = 0;
    CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_STARTUP_ENV, pstLocal);
    return uiPolicy;
}

// A product that keeps the name itself would undo a choice at the next start. Where it names a file of that name it may
// lie elsewhere, and a virtual system that it does not name has its own choice.
void TellProduct(const Domain &stDomain, const char *szName)
{
    char szList[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN] = "";
    // An item that cannot be read ends the work unless the policy says that the product chooses;
    // then an empty list is the starting point. An empty szName skips Path, so szPath stays empty
    // and the entry is cleared below.
    if ((QEB_GetInfoFromPdt(CFG_PDT_STARTUP_ITEM, szList, sizeof(szList)) &&
         !ProductChoosesStartup(stDomain.pstLocal->stPolicy)) ||
        (*szName && stDomain.Path(szName, szPath)))
        return;
    std::string list = szList;
    size_t ulBegin = 0;
    // The list has one entry for each virtual system, separated by semicolons. With "a.cfg;b.cfg"
    // and uiVrID 1 the separator is at 5, so the entry begins at 6. For uiVrID 2 nothing more is
    // found, npos + 1 wraps to 0, and the list stays as it is.
    for (uint32_t uiEntry = 0; uiEntry < stDomain.uiVrID; ++uiEntry)
        if ((ulBegin = list.find(';', ulBegin) + 1) == 0)
            return;
    // The last entry has no separator behind it; the end of the list then bounds it. In the
    // example above this gives 11 - 6 = 5 characters.
    const size_t ulLen = std::min(list.find(';', ulBegin), list.size()) - ulBegin;
    const std::string named = list.substr(ulBegin, ulLen);
    // Only the part behind the last slash is compared; without a slash npos + 1 is 0 and the whole
    // entry counts. An empty entry is filled for virtual system 0 only.
    if (named.substr(named.rfind('/') + 1) != szName && (stDomain.uiVrID == 0 || !named.empty()))
        Report(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, list.replace(ulBegin, ulLen, szPath).c_str()), "SetPdtCfg");
}

// ---- Protection --------------------------------------------------------------------------------

uint32_t Protect(const Domain &stDomain, const char *szName)
{
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = stDomain.Path(szName, szPath))
        return Fail(uiRet, "MakeFullPathErr");
    if (uint32_t uiRet = CFG_ProtectFile(szPath, stDomain.pstLocal))
        return Fail(uiRet, "ProtectFile");
    return CFG_OK;
}

void ProtectInnerFile(const Domain &stDomain)
{
    char szPath[CFG_PATH_LEN] = "";
    // No inner file is no error, and a failed protection is not passed on, so callers keep the
    // result of their own file.
    if (CFG_GetInnerCfgFileNamePath(stDomain.uiLrID, stDomain.uiVrID, szPath, stDomain.pstLocal) == CFG_OK && *szPath)
        CFG_ProtectFile(szPath, stDomain.pstLocal);
}

// The type of the next startup file, also for its copy in the backup area, and its protection.
uint32_t SecureNext(const Domain &stDomain, const char *szName, const char *szTypeFailure)
{
    CFG_LOCAL_DATA *pstLocal = stDomain.pstLocal;
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = stDomain.Path(szName, szPath))
        return Fail(uiRet, "MakeFullPathErr");
    // A type that cannot be set is only logged. The protection matters more and is tried in any
    // case; its result alone is returned.
    if (uint32_t uiRet = CFG_ProtectFileSetSelinuxfilecon(szPath, CFG_STARTUP_SELINUX_TYPE, pstLocal))
        CMF_Diag(pstLocal->ThisCid, uiRet, "%s %s,ret %d", szTypeFailure, szPath, uiRet);
    const uint32_t uiRet = CFG_ProtectFile(szPath, pstLocal);
    // Comes before the result is looked at, so the copy in the backup area gets its type even if
    // the main file could not be protected.
    CFG_SetBakHomeNextStartupFileSelinuxCon(stDomain.uiLrID, stDomain.uiVrID, szPath, pstLocal);
    return uiRet ? Fail(uiRet, "ProtectFile") : CFG_OK;
}

// The old next startup file becomes an ordinary file, unless the board still runs from it.
void ReleaseNext(const Domain &stDomain, const char *szOld, const char *szCurrent, const char *szNew)
{
    CFG_LOCAL_DATA *pstLocal = stDomain.pstLocal;
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = stDomain.Path(szOld, szPath)) {
        Fail(uiRet, "MakeFullPathErr");
        return;
    }
    if (strcmp(szOld, szCurrent) != 0) {
        // A failure is logged and the mode is still set, since the choice itself has already been
        // stored by the caller.
        if (uint32_t uiRet = CFG_UndoProtectFile(szPath, pstLocal))
            CMF_Diag(pstLocal->ThisCid, uiRet,
                     "Vs %u, Old next startup file=%s, current startup file=%s, update next startup file=%s",
                     stDomain.uiVrID, szOld, szCurrent, szNew);
        KEL_VFS_SetFileModeEx(szPath, ORDINARY_MODE);
    }
    // Runs for the current file, too: that one keeps its protection and mode but not the context
    // of a next startup file.
    if (uint32_t uiRet = CFG_ProtectFileSelinuxRestorecon(szPath, RESTORE_DEFAULT_CONTEXT, pstLocal))
        CMF_Diag(pstLocal->ThisCid, uiRet, "update next startup file restore selinux con %s,ret %d", szPath, uiRet);
}

// ---- A chosen file -----------------------------------------------------------------------------

// Signing writes into the file. One that is refused keeps its protection only as a startup file:
// nobody could delete it otherwise.
uint32_t CheckAndSign(const Domain &stDomain, const char *szName, const char *szPath, uint32_t *puiCheckRet)
{
    const auto [uiLrID, uiVrID, pstLocal] = stDomain;
    // Such a file goes straight to the check; its protection is neither lifted before nor renewed
    // after it.
    if (RPMFS_IsFileProtected(szPath))
        return CFG_ChkAndRefreshStartupFileHmac(uiLrID, uiVrID, szName, puiCheckRet, pstLocal);
    // A failure here does not end the work: whether the file can be signed shows in the result of
    // the next call.
    if (CFG_UndoProtectFile(szPath, pstLocal))
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_UNPROTECT_FAILED, "%s undo protect failed.", szPath);
    const uint32_t uiRet = CFG_ChkAndRefreshStartupFileHmac(uiLrID, uiVrID, szName, puiCheckRet, pstLocal);
    const bool bProtect = uiRet == CFG_OK || CFG_IsCurrStartupFile(uiLrID, uiVrID, szName, pstLocal) ||
                          CFG_IsNextStartupFile(uiLrID, uiVrID, szName, pstLocal);
    // Only logged, so that the caller learns the result of the check and not that of the
    // protection.
    if (bProtect && CFG_ProtectFile(szPath, pstLocal))
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_PROTECT_FAILED, "%s add protect failed.", szPath);
    return uiRet;
}

// A record tells which configuration a saved file holds. A file that came from elsewhere has none, or that of the file
// which it was copied over.
bool HasRecord(const Domain &stDomain, const char *szName)
{
    const auto [uiLrID, uiVrID, pstLocal] = stDomain;
    CFG_CFGFILE_REC stRec{};
    uint32_t uiCrc = 0;
    // Only a proven mismatch discards a record: a stored sum of 0 or a sum that cannot be
    // calculated lets it stand. With 0x1234 stored and 0x5678 calculated the answer is false, and
    // SetNextStartupFile inserts a new record.
    return CFG_GetCfgFileRecord(uiLrID, uiVrID, pstLocal, szName, &stRec) == CFG_OK &&
           (stRec.uiFileCrc == 0 || CFG_CalculateCfgFileCRCCode(uiLrID, uiVrID, szName, &uiCrc, pstLocal) ||
            uiCrc == stRec.uiFileCrc);
}

uint32_t StoreExtraInfo(const Domain &stDomain, const CFG_EXTRA_INFO &stInfo, CFG_EXTRA_SOURCE enSource)
{
    if (uint32_t uiRet =
            CFG_SetCfgExtraInfo2RDBDes(stDomain.uiLrID, stDomain.uiVrID, &stInfo, enSource, stDomain.pstLocal))
        return Fail(uiRet, "SetCfgExtra");
    // By now the information is stored on this board. An error from here means that the standby
    // was not told, not that nothing was changed.
    if (uint32_t uiRet = TellStandby(CFG_BAKEVT_EXTRA_INFO, nullptr, stDomain.pstLocal))
        return Fail(uiRet, "ExecBackup");
    return CFG_OK;
}

// ---- Keys of profile files ---------------------------------------------------------------------

template <size_t N> bool IsOneLine(const char (&szField)[N])
{
    // A field that fills its whole array has no terminator; ulLen is then N and the field is
    // refused. Line breaks are refused because they would begin another line in the profile.
    const size_t ulLen = strnlen(szField, N);
    return ulLen < N && !memchr(szField, '\n', ulLen) && !memchr(szField, '\r', ulLen);
}

// The request names any file and any text: neither may reach beyond what it is meant for.
bool IsKeyAcceptable(const CFG_INI_FILE_REC &stRec)
{
    // IsOneLine has to come first: the tests behind it, strchr above all, need terminated strings.
    // An empty value is allowed. A quotation mark is not, since WriteKey puts the value in quotes
    // and it would end them early.
    return IsOneLine(stRec.szFileName) && IsOneLine(stRec.szSection) && IsOneLine(stRec.szKey) &&
           IsOneLine(stRec.szValue) && *stRec.szFileName && *stRec.szSection && *stRec.szKey &&
           !strchr(stRec.szValue, '"');
}

uint32_t WriteKey(const CFG_INI_FILE_REC &stRec, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr char NOW_MODE[] = "nowstartupmode", NEXT_FILE[] = "nextstartupfile"; // blanks don't count in keys
    // Must precede every use of the record's fields, which are read as terminated strings from
    // here on.
    if (!IsKeyAcceptable(stRec))
        return CFG_ERR_PARA_INVALID;
    char szPath[CFG_PATH_LEN] = "", szSection[sizeof(stRec.szSection)] = "", szKey[sizeof(stRec.szKey)] = "",
         szValue[sizeof(stRec.szValue)] = "";
    if (uint32_t uiRet = CFG_GetAbsolutPathNameInRunning(szPath, stRec.szFileName, sizeof(stRec.szFileName), pstLocal))
        return uiRet;
    // Place and ending are tested on the resolved path, because that is the one written to; the
    // requested name may be relative.
    if (!PLT_PathIn(szPath, {PLT_PLACE_ROOT}) || !std::string_view(szPath).ends_with(".ini"))
        return CFG_ERR_PARA_INVALID;
    if (uint32_t uiRet = CFG_DeleteSectionFrame(stRec.szSection, szSection, sizeof(szSection)))
        return uiRet;
    // Asks about the section without its frame, the same text that is used for writing, so check
    // and write cannot mean different sections.
    if (!MayReachSection(usSessionId, szSection, pstLocal))
        return CFG_ERR_PARA_INVALID;
    if (uint32_t uiRet = CFG_FilterSpace(stRec.szKey, szKey, sizeof(szKey)))
        return uiRet;
    if (uint32_t uiRet = CFG_AddQuotes(stRec.szValue, szValue, sizeof(szValue)))
        return uiRet;
    // These keys take a bare file name, so "a/b.cfg" is refused while an empty value may clear the
    // key. The value is tested as it came, since szValue already has quotes around it.
    if (std::string_view(szKey).ends_with("startupfile") && *stRec.szValue && !PLT_IsOnePart(stRec.szValue))
        return CFG_ERR_FILENAME_INVALID;
    const bool bNowMode = strcmp(szKey, NOW_MODE) == 0;
    // The present mode is not taken from the request: for this key nothing is written, and only
    // the refresh below runs.
    if (!bNowMode) {
        if (uint32_t uiRet = CFG_WriteProfileString(szPath, szSection, szKey, szValue))
            return uiRet;
        CFG_DEBUG("CFG_WriteProfileString: %s\r\n.", szPath);
    }
    // Has to follow the write, so that the refresh finds the new next startup file. Other keys
    // don't touch the startup mode and need none.
    return bNowMode || strcmp(szKey, NEXT_FILE) == 0 ? CFG_RefreshStartupModeInfo(pstLocal) : CFG_OK;
}

} // namespace

// ---- Current and next startup file ---------------------------------------------------------------

uint32_t CFG_UpdateCurrStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateCurrStartup");
    CFG_DEBUG("Begin to update current startup file:Lr:%u, Vr:%u, FileName:%s.\r\n", uiLrID, uiVrID, szName);
    const Domain stDomain{uiLrID, uiVrID, pstLocal};
    char szOld[CFG_FILE_NAME_LEN] = "", szNext[CFG_FILE_NAME_LEN] = "";
    // Has to be read before the new name is stored, or the old file could not be found for its
    // release.
    if (uint32_t uiRet = stDomain.Current(szOld))
        return Fail(uiRet, "GetCurrStartup");

    const uint32_t uiPolicy = StartupEnvPolicy(pstLocal);
    if (uiPolicy == 1)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "set current startup env cfgPolicy is: %u", uiPolicy);
    // Both setters take the same arguments; under policy 1 the name goes to the profile instead.
    auto *pfnSet = uiPolicy == 1 ? CFG_SetCurrStartupToQebfileIni : CFG_SetCurrStartupFile;
    if (uint32_t uiRet = pfnSet(uiLrID, uiVrID, szName, pstLocal))
        return Fail(uiRet, "SetCurrStartup");

    if (*szOld) {
        if (uint32_t uiRet = stDomain.Next(szNext))
            return Fail(uiRet, "GetNextStartup");
        char szPath[CFG_PATH_LEN] = "";
        uint32_t uiRet = CFG_OK;
        // A file that is also the next startup file stays protected. Path sets uiRet as well, so
        // either failure ends up in the same log entry, and the update goes on.
        if (strcmp(szOld, szNext) != 0 && (uiRet = stDomain.Path(szOld, szPath)) == CFG_OK)
            uiRet = CFG_UndoProtectFile(szPath, pstLocal);
        if (uiRet)
            CMF_Diag(pstLocal->ThisCid, uiRet,
                     "Vs %u, Old startup file=%s, next startup file=%s, update startup file=%s", uiVrID, szOld, szNext,
                     szName);
    }
    // An empty name clears the entry and leaves nothing to protect. The result is kept back so
    // that the inner file is protected either way.
    const uint32_t uiRet = *szName ? Protect(stDomain, szName) : CFG_OK;
    ProtectInnerFile(stDomain);
    return uiRet;
}

uint32_t CFG_UpdateNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateNextStartup");
    const Domain stDomain{uiLrID, uiVrID, pstLocal};
    char szOld[CFG_FILE_NAME_LEN] = "", szCurrent[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = stDomain.Next(szOld))
        return Fail(uiRet, "GetNextStartup");
    // The product is told before the name is stored. If storing fails, the second call names the
    // old file again, so that both sides still agree.
    TellProduct(stDomain, szName);
    if (uint32_t uiRet = CFG_SetNextStartupFile(uiLrID, uiVrID, szName, pstLocal)) {
        TellProduct(stDomain, szOld);
        return Fail(uiRet, "SetNextStartup");
    }
    if (strcmp(szOld, szName) != 0) // a start that has lost the profile reads the copy
        Report(CFG_SynQebcfg2PeerHome(1, pstLocal), "SynIniErr");
    if (*szOld) {
        if (uint32_t uiRet = stDomain.Current(szCurrent))
            return Fail(uiRet, "GetCurrStartup");
        // When the same name is chosen again, this releases the very file that stays chosen.
        // SecureNext below gives it its type and protection back and therefore has to come later.
        ReleaseNext(stDomain, szOld, szCurrent, szName);
    }
    if (!*szName)
        return CFG_OK;
    // The result is kept until the end: the inner file and the files no longer in use are dealt
    // with even if this one could not be secured.
    const uint32_t uiRet = SecureNext(stDomain, szName, "update next startup file set selinux con");
    ProtectInnerFile(stDomain);
    CFG_RestoreConAllNoUsedCfgFile(uiLrID, uiVrID, pstLocal);
    return uiRet;
}

uint32_t CFG_ProtectCurrStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const Domain stDomain{uiLrID, uiVrID, pstLocal};
    char szName[CFG_FILE_NAME_LEN] = "";
    uint32_t uiRet = stDomain.Current(szName);
    // No current startup file is no error: uiRet is CFG_OK then and is returned without protecting
    // anything.
    return uiRet || !*szName ? uiRet : Protect(stDomain, szName);
}

uint32_t CFG_ProtectNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const Domain stDomain{uiLrID, uiVrID, pstLocal};
    char szName[CFG_FILE_NAME_LEN] = "";
    uint32_t uiRet = stDomain.Next(szName);
    return uiRet || !*szName ? uiRet : SecureNext(stDomain, szName, "protect next startup set file context");
}

uint32_t CFG_ProtectStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t LOG_ERROR = 4;
    // The two files are handled independently: a failure with the current one does not keep the
    // next one from being protected. Failures are printed at most, and the function returns CFG_OK
    // regardless, so callers cannot learn of them from the result.
    uint32_t uiRet = CFG_ProtectCurrStartupFile(uiLrID, uiVrID, pstLocal);
    if (uiRet && CMF_LOG_ON(LOG_ERROR))
        CFG_Printf("\nCFG_ProtectCurrStartupFile error, err errcode is %#x", uiRet);
    uiRet = CFG_ProtectNextStartupFile(uiLrID, uiVrID, pstLocal);
    if (uiRet && CMF_LOG_ON(LOG_ERROR))
        CFG_Printf("\nCFG_ProtectNextStartupFile error, err errcode is %#x", uiRet);
    if (uiVrID == 0)
        ProtectInnerFile({uiLrID, uiVrID, pstLocal});
    return CFG_OK;
}

uint32_t CFG_CheckInnerFileExist(uint32_t *puiExist, uint32_t uiBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiExist || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CheckInnerFile");
    *puiExist = 0;
    char szPath[CFG_PATH_LEN] = "";
    auto *pfnPath = uiBackup ? CFG_GetBakInnerCfgFileNamePath : CFG_GetInnerCfgFileNamePath;
    // Asks for virtual system 0 whatever domain the caller deals with. If no path can be made,
    // *puiExist stays 0.
    if (uint32_t uiRet = pfnPath(pstLocal->uiLrID, 0, szPath, pstLocal))
        return Fail(uiRet, "GetInnerPath");
    return CFG_IsFileExist(szPath, puiExist, pstLocal);
}

// ---- Operations ------------------------------------------------------------------------------------

uint32_t CFG_UpdateDefaultStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t *puiCheckRet,
                                      CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !puiCheckRet || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateDefault");
    // Passing false for bSaved marks the file as chosen rather than just saved, so a database is
    // refused while an upgrade is going on.
    return SetNextStartupFile(uiLrID, uiVrID, szName, false, *puiCheckRet, pstLocal);
}

// The steps up to the choice can each refuse the file, and the next startup file is the old one
// until then. The file itself may have changed by that time, because signing writes into it.
// szName must not be null, which CFG_UpdateDefaultStartupFile checks for its callers.
uint32_t SetNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, bool bSaved, uint32_t &uiCheckRet,
                            CFG_LOCAL_DATA *pstLocal)
{
    if (!*szName)
        return Fail(CFG_ERR_PARA_INVALID, "UpdateDefault");
    const Domain stDomain{uiLrID, uiVrID, pstLocal};
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = stDomain.Path(szName, szPath))
        return Fail(uiRet, "MakeFullPathErr");
    if (!KEL_VFS_IsFileExist(szPath)) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_NOT_EXIST, "%s has been deleted.", szPath);
        return CFG_ERR_FILE_NOT_EXIST;
    }
    // A database of another version cannot be loaded, and has no text to start from instead. Behind an upgrade that waits
    // for the next start, that has another one.
    if (!bSaved && CFG_IsDbFile(szName, pstLocal) && IsUpgrading(pstLocal))
        return Fail(CFG_ERR_SYSTEM_ON_ISSU, "DbInUpgrade");
    // Only a database is tested for its version, and only this one error refuses it here. Texts
    // and archives pass on to the check of their code.
    if (CFG_IsDbFile(szName, pstLocal) &&
        CMF_VerifyMimVersion(nullptr, szPath, nullptr, pstLocal->ThisCid) == CFG_ERR_INVLID_MIM_VER)
        return Fail(CFG_ERR_INVLID_MIM_VER, "DbVersion");
    const bool bKnown = HasRecord(stDomain, szName); // signing changes its check sum
    if (uint32_t uiRet = CheckAndSign(stDomain, szName, szPath, &uiCheckRet))
        return Fail(uiRet, "ChkHmac");
    // A record that still fits is left alone, as it tells which configuration the file holds.
    // Otherwise the file gets one with an unknown configuration, so it cannot be taken for what an
    // older record of that name describes.
    if (!bKnown)
        if (uint32_t uiRet = CFG_InsertStartupFileRec(uiLrID, uiVrID, szName, CFG_CONFIG_ID_UNKNOWN, 0, pstLocal))
            return uiRet;
    if (uint32_t uiRet = ChooseNextStartupFile(uiLrID, uiVrID, szName, bSaved, pstLocal))
        return Fail(uiRet, "UpdateNext");
    // The choice stands by now, so a failure to take over the extra information does not turn it
    // into an error.
    CFG_UpdateExtraInfo2RdbOnSetStartup(uiLrID, uiVrID, szName, pstLocal);
    return CFG_OK;
}

uint32_t CFG_UpdateExtraInfo2RdbOnSetStartup(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                             CFG_LOCAL_DATA *pstLocal)
{
    const Domain stDomain{uiLrID, uiVrID, pstLocal};
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = stDomain.Path(szName, szPath))
        return Fail(uiRet, "MakeFullPathErr");
    CFG_EXTRA_INFO stInfo{};
    uint32_t uiRet = CFG_GetExtraInfoFromConfigurationFile(szPath, &stInfo, pstLocal);
    CFG_DEBUG("saveinfo restore from %s", szPath);
    // Returning here leaves the stored information as it was; half-read values don't reach it.
    if (uiRet)
        return Fail(uiRet, "GetExtraInfo");
    return StoreExtraInfo(stDomain, stInfo, CFG_EXTRA_FROM_FILE);
}

uint32_t CFG_ResetStartupFileInfo(uint32_t uiLrID, uint32_t uiVrID, uint8_t ucFlag1, uint8_t ucFlag2,
                                  CFG_LOCAL_DATA *pstLocal)
{
    const Domain stDomain{uiLrID, uiVrID, pstLocal};
    char szNext[CFG_FILE_NAME_LEN] = "", szCurrent[CFG_FILE_NAME_LEN] = "";
    if (uint32_t uiRet = stDomain.Next(szNext))
        return Fail(uiRet, "GetNextStartup");
    // Without a next startup file there is nothing to reset, except in mini system mode, where the
    // rest is cleared all the same.
    if (!*szNext && !CFG_IsNextStartupMiniSystemMode(pstLocal))
        return CFG_ERR_FILE_IS_NOT_EXIST;
    if (uint32_t uiRet = stDomain.Current(szCurrent))
        return Fail(uiRet, "GetCurrStartup");

    // Flags 0 and 1 spare the current startup file; every other pair lets it be cleared as well,
    // if it is also the next one.
    const bool bNextOnly = ucFlag1 == 0 && ucFlag2 == 1;
    // The current entry goes first. With a.cfg as both, it stays protected here because it is
    // still the next one. Then CFG_UpdateNextStartupFile finds no current file, so ReleaseNext
    // lifts the protection and sets the ordinary mode. The other way round the mode would not be
    // set. If b.cfg is the next file, a.cfg remains the current one.
    if (!bNextOnly && strcmp(szCurrent, szNext) == 0) {
        if (uint32_t uiRet = CFG_UpdateCurrStartupFile(uiLrID, uiVrID, "", pstLocal))
            return Fail(uiRet, "UpdateCurr");
        DEP_VsLoginRiskSavTipsFlgSet(uiLrID, uiVrID, 0);
        CFG_BakOneVsLoginRiskTipsFlg(uiLrID, uiVrID, 0, 0, pstLocal);
    }
    if (uint32_t uiRet = CFG_UpdateNextStartupFile(uiLrID, uiVrID, "", pstLocal))
        return Fail(uiRet, "UpdateNext");
    // An empty record replaces the old information, which described the file that is no longer
    // chosen.
    return StoreExtraInfo(stDomain, {}, CFG_EXTRA_CLEARED);
}

// ---- Actions -----------------------------------------------------------------------------------------

uint32_t CFG_OnActionIniFileProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t WRITE_KEY = 1;
    // The response has to exist already, as the result is added to it and not to a new one.
    if (!pstAtom || !ppstRsp || !*ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "IniFileProc");
    CFG_INI_FILE_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    uint32_t uiResult = CFG_OK;
    // An operation of another kind is only noted and answered with CFG_OK.
    if (stRec.uiOptype != WRITE_KEY)
        CFG_DEBUG("pstRecData->uiOptype: %d\r\n.", stRec.uiOptype);
    else if ((uiResult = WriteKey(stRec, CMF_GetSessionID(pstReq), pstLocal)))
        Fail(uiResult, "uiOptype");

    uint16_t usSeq = 0, usOpCode = 0;
    CMF_GetAtomSeq(pstAtom, &usSeq);
    CMF_GetAtomOpCode(pstAtom, &usOpCode);
    // The sender learns the result of the write from here, matched by sequence number and
    // operation code. The handler itself returns CFG_OK even if the write failed; only a record
    // that cannot be read ends it without an entry.
    Report(CMF_AddOpInfoArea(*ppstRsp, usOpCode, uiResult, usSeq), "AddOpInfoArea");
    return CFG_OK;
}

uint32_t CFG_OnActionUpdateCurStartupEnv(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const uint32_t uiPolicy = StartupEnvPolicy(pstLocal);
    // Another policy is not an error. It is tested before the atom, so even a notification without
    // one is answered with CFG_OK.
    if (uiPolicy != 1) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "The curr dev mode is not supported, cfgPolicy:%u", uiPolicy);
        return CFG_OK;
    }
    if (!pstAtom)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateCurStartupEnv");
    uint32_t uiOsNodeId = 0, uiOwnNodeId = 0;
    if (uint32_t uiRet = ReadRecord(pstAtom, uiOsNodeId))
        return uiRet;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "The cfg receives the notification, cfgPolicy:%u, osNodeId:%u", uiPolicy,
             uiOsNodeId);
    if (uint32_t uiRet = CFG_SetCurrentStartupEnv(uiOsNodeId, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "The curr startup env can not be set.");
        return uiRet;
    }
    // A notification that names this very node is not passed on. If the own slot cannot be read,
    // the standby is told to be on the safe side.
    if (QEB_GetEnvValue(PLT_ENV_SLOT, &uiOwnNodeId) == CFG_OK && uiOwnNodeId == uiOsNodeId)
        return CFG_OK;
    uint32_t uiRet = TellStandby(CFG_BAKEVT_STARTUP_ENV, nullptr, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "Data is not backed up to the slave board.");
    return uiRet;
}

uint32_t CFG_ReportManEventLog(uint16_t usSessionId, uint32_t uiOperation, uint32_t uiCode, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t CONNECT_LOCAL = 1; // no address
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    const CFG_SESSION_CB &stSession = *pstSession;
    uint32_t uiToolType = 0, uiAgentType = 0, uiTick = 0;
    // The two asterisks stand in for the address of a local session, which has none.
    char szUser[254] = "", szAddress[CFG_ADDRESS_TEXT_SIZE] = "**", szBaseline[20] = "";
    CFG_GetToolAgentTypeByPid(stSession.uiLrId, stSession.uiVrId, stSession.uiAgentId, pstLocal, &uiToolType);
    CFG_TransferAgentType(uiToolType, &uiAgentType, pstLocal);
    DEP_SessionGetUserNameNotEmpty(&stSession, szUser, sizeof(szUser));
    if (stSession.uiConnectType != CONNECT_LOCAL) {
        // Cleared first, so that a remote session whose address cannot be found is logged with an
        // empty text and not as a local one.
        szAddress[0] = '\0';
        CFG_GetIpValue(pstLocal->stHead.pvMem, stSession.auiTerminal, stSession.uiConnectType, szAddress,
                       sizeof(szAddress));
    }
    // The results of these lookups are not tested: a value that cannot be found stays at its
    // initial 0 or empty text, and the event is still logged.
    CFG_GetTimeTick(pstLocal, &uiTick);
    CFG_GetBaselineTimeForTrap(stSession.uiLrId, stSession.uiVrId, szBaseline, nullptr, pstLocal);
    // The ten placeholders take the ten arguments behind them strictly in order, the last one
    // being the virtual system. Change the format and the arguments together, as a mismatch in a
    // variable argument list is read as the wrong type.
    return SSP_EventLog(pstLocal->ThisCid, LOG_STARTUP_OPERATION, "%d%d%d%d%s%s%u%u%s%_VSID", 1, uiAgentType,
                        uiOperation, uiCode, szUser, szAddress, pstLocal->uiConfigID, uiTick, szBaseline,
                        stSession.uiVrId);
}

// Where the component's files lie: in the running system, in the backup area beside it, and in
// the folder of each virtual system that has a configuration of its own.
#include <cstring>

#include "platform/depository/depository.h"
#include "platform/result.h"
#include "platform/system/internal.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"

namespace
{

constexpr uint32_t OWN_CONFIGURATION = 1;

enum AREA : uint32_t { MAIN, BACKUP };

bool HasBackupArea()
{
    return plt::SettingNumber("sys", "backup_area", 1) != 0;
}

std::string Root(AREA enArea)
{
    return plt::RunFolder() + (enArea == BACKUP ? "bak" : "");
}

uint32_t Give(AREA enArea, const std::string &below, char *szOut, size_t ulSize = plt::PATH_ROOM)
{
    if (!szOut)
        return PLT_ERR_NULL;
    if (enArea == MAIN || HasBackupArea())
        return plt::Give(Root(enArea) + "/" + below, szOut, ulSize, PLT_ERR_PATH_TOO_LONG);
    plt::Give("", szOut, ulSize);
    return PLT_ERR_NO_BACKUP_AREA;
}

// What a start leaves beside the startup files: the text that the virtual system began with.
constexpr char FIRST_CONFIGURATION[] = "initial.config";

// Startup folder of a virtual system below the root, with "/" at the end. A system without a
// block in the depository has not started yet; then the startup profile knows its name.
// Empty for one that has no usable name: it never gets the files of virtual system 0 instead.
std::string HomeOf(uint32_t uiLsId, uint32_t uiVsId)
{
    char szName[128] = "";
    uint32_t uiMode = uiVsId && uiVsId != UINT32_MAX ? DEP_VsModeGet(uiLsId, uiVsId) : 0;
    if (uiMode == OWN_CONFIGURATION) {
        const char *szOwn = DEP_VsNameGet(uiLsId, uiVsId);
        plt::Give(szOwn ? szOwn : "", szName, sizeof(szName));
    } else if (uiMode == UINT32_MAX) {
        CFG_GetValueFromProfile("data/qebfile.ini", plt::VsSection(uiVsId).c_str(), "vs name", szName, sizeof(szName));
    } else {
        return "home/";
    }
    return PLT_IsOnePart(szName) ? "home/" + plt::VsFolder(uiVsId, szName) + "/" : "";
}

uint32_t InHome(AREA enArea, uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut)
{
    if (!szName)
        return PLT_ERR_NULL;
    const std::string home = HomeOf(uiLsId, uiVsId);
    return home.empty() ? PLT_ERR_NO_VS : Give(enArea, home + szName, szOut);
}

uint32_t Named(AREA enArea, const char *szName, char *szOut)
{
    return szName ? Give(enArea, szName, szOut) : PLT_ERR_NULL;
}

// Removes empty, "." and ".." parts; the text alone decides, no link is followed.
std::string Rectify(std::string_view path)
{
    bool bAbsolute = path.starts_with('/'), bFolder = path.ends_with('/');
    std::vector<std::string_view> parts;
    while (!path.empty()) {
        size_t ulEnd = std::min(path.find('/'), path.size());
        std::string_view part = path.substr(0, ulEnd);
        path.remove_prefix(std::min(ulEnd + 1, path.size()));
        if (part.empty() || part == ".")
            continue;
        bool bHasParent = !parts.empty() && parts.back() != "..";
        if (part != "..")
            parts.push_back(part);
        else if (bHasParent)
            parts.pop_back();
        else if (!bAbsolute) // nothing lies above the root
            parts.push_back(part);
    }
    std::string result = bAbsolute ? "/" : "";
    for (std::string_view part : parts)
        result += std::string(part) + "/";
    if (!bFolder && result.size() > 1)
        result.pop_back();
    return result;
}

// An ending alone is no file name.
bool EndsWith(const char *szName, std::string_view end)
{
    std::string_view name = szName ? szName : "";
    return name.size() > end.size() && name.ends_with(end) && name[name.size() - end.size() - 1] != '/';
}

bool IsInBackupHome(uint32_t uiLsId, uint32_t uiVsId, const char *szPath)
{
    char szHome[plt::PATH_ROOM];
    return szPath && InHome(BACKUP, uiLsId, uiVsId, "", szHome) == PLT_OK && Rectify(szPath).starts_with(szHome);
}

} // namespace

std::string plt::VsSection(uint32_t vs)
{
    return vs ? "VS_" + std::to_string(vs) : PLT_STARTUP_SECTION;
}

std::string plt::VsFolder(uint32_t vs, std::string_view name)
{
    const std::string folder = "VS_" + std::string(name);
    if (vs < PLT_VS_ASIDE)
        return folder;
    constexpr size_t LONGEST_NAME = 31; // this one is longer, so no virtual system has that folder
    const std::string number = std::to_string(vs);
    return folder + "." + std::string(LONGEST_NAME - std::min(LONGEST_NAME, name.size() + number.size()), '0') + number;
}

// ---- Paths below the root ---------------------------------------------------------------

uint32_t CFG_GetAbsolutPathName(const char *szRel, char *szOut, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetAbsolutPathNameInRunning(szOut, szRel, plt::PATH_ROOM, pstLocal);
}

uint32_t CFG_GetAbsolutPathNameInRunning(char *szOut, const char *szName, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    if (!szOut || !szName)
        return PLT_ERR_NULL;
    std::string_view name = szName;
    std::string path;
    if (name.starts_with("$DATA:"))
        path = Root(MAIN) + "/data/" + std::string(name.substr(strlen("$DATA:")));
    else
        path = (name.starts_with('/') ? "" : Root(MAIN) + "/") + std::string(name);
    return plt::Give(Rectify(path), szOut, uiSize, PLT_ERR_PATH_TOO_LONG);
}

uint32_t CFG_RectifyNamePath(const char *szPath, char *szOut, CFG_LOCAL_DATA *)
{
    return szPath ? plt::Give(Rectify(szPath), szOut, plt::PATH_ROOM, PLT_ERR_PATH_TOO_LONG) : PLT_ERR_NULL;
}

uint32_t CFG_GetBakDataPath(char *szOut, CFG_LOCAL_DATA *)
{
    return Give(BACKUP, "data/", szOut);
}

uint32_t CFG_GetWorkDataPath(char *szOut, CFG_LOCAL_DATA *)
{
    return Give(MAIN, "data/", szOut);
}

uint32_t CFG_MakeQebcfgAllPath(const char *szName, char *szOut, CFG_LOCAL_DATA *)
{
    return Named(MAIN, szName, szOut);
}

uint32_t CFG_MakeBakQebcfgAllPath(const char *szName, char *szOut, CFG_LOCAL_DATA *)
{
    return Named(BACKUP, szName, szOut);
}

uint32_t CFG_GetSysBackupPath(const char *szPath, char *szOut, CFG_LOCAL_DATA *)
{
    if (!szPath || !szOut)
        return PLT_ERR_NULL;
    szOut[0] = '\0';
    std::string path = Rectify(szPath), root = Root(MAIN) + "/";
    if (!path.starts_with(root))
        return PLT_ERR_ARGUMENT;
    return Give(BACKUP, path.substr(root.size()), szOut);
}

uint32_t CFG_GetRelDBFileFullPathName(char *szOut, CFG_LOCAL_DATA *)
{
    return Give(MAIN, "data/app/config.dat", szOut);
}

uint32_t CFG_GetBakRelDbPath(char *szOut, CFG_LOCAL_DATA *)
{
    return Give(BACKUP, "data/app/config.dat", szOut);
}

uint32_t CFG_GetAvailableRelDbName(char *szOut, CFG_LOCAL_DATA *)
{
    for (AREA enArea : {MAIN, BACKUP}) {
        uint32_t uiRet = Give(enArea, "data/app/config.dat", szOut);
        if (uiRet == PLT_ERR_NULL || (uiRet == PLT_OK && plt::IsFile(szOut)))
            return uiRet;
    }
    szOut[0] = '\0';
    return PLT_ERR_NO_FILE;
}

uint32_t CFG_MakeBaseDBFullPath(char *szOut, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    std::string own = Root(MAIN) + "/data/base_config.dat";
    std::string delivered = plt::BoardFolder() + "/qebv8/os/reslink/mim/base_config.dat";
    return plt::Give(plt::IsFile(own) ? own : delivered, szOut, uiSize, PLT_ERR_PATH_TOO_LONG);
}

uint32_t CFG_GetStartupDefaultCfgPath(char *szOut, uint32_t uiSize, uint32_t uiArea, CFG_LOCAL_DATA *)
{
    return Give(uiArea ? BACKUP : MAIN, "data/startup_default.conf", szOut, uiSize);
}

uint32_t CFG_GetMiniSystemCfgPath(char *szOut, uint32_t uiSize, uint32_t uiArea, CFG_LOCAL_DATA *)
{
    return Give(uiArea ? BACKUP : MAIN, "data/minisystem/miniSystem.conf", szOut, uiSize);
}

uint32_t CFG_GetTranslateFileFullPath(const char *szName, char *szOut, CFG_LOCAL_DATA *)
{
    return szName ? Give(MAIN, "home/$_translatefile/" + std::string(szName), szOut) : PLT_ERR_NULL;
}

// ---- Startup folders --------------------------------------------------------------------

uint32_t CFG_MakeStartupFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *)
{
    return InHome(MAIN, uiLsId, uiVsId, szName, szOut);
}

uint32_t CFG_MakeBakStartupFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *)
{
    return InHome(BACKUP, uiLsId, uiVsId, szName, szOut);
}

uint32_t CFG_MakeStartupRelFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut, CFG_LOCAL_DATA *)
{
    if (!szName)
        return PLT_ERR_NULL;
    const std::string home = HomeOf(uiLsId, uiVsId);
    return home.empty() ? PLT_ERR_NO_VS : plt::Give(home + szName, szOut, plt::PATH_ROOM, PLT_ERR_PATH_TOO_LONG);
}

uint32_t CFG_GetStartupFileRelPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_MakeStartupRelFullPath(uiLsId, uiVsId, FIRST_CONFIGURATION, szOut, pstLocal);
}

uint32_t CFG_GetStartupFileFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *)
{
    return InHome(MAIN, uiLsId, uiVsId, FIRST_CONFIGURATION, szOut);
}

uint32_t CFG_VsHomeDirGet(const char *szVsName, const TFSI_DISK_INFO *pstDisk, char *szOut, CFG_LOCAL_DATA *)
{
    if (!szVsName || !szOut)
        return PLT_ERR_NULL;
    if (!PLT_IsOnePart(szVsName))
        return PLT_ERR_ARGUMENT;
    std::string root = pstDisk ? std::string(pstDisk->szRoot, strnlen(pstDisk->szRoot, sizeof(pstDisk->szRoot)))
                               : Root(MAIN) + "/home";
    while (root.ends_with('/'))
        root.pop_back();
    return plt::Give(root + "/VS_" + szVsName + "/", szOut, plt::PATH_ROOM, PLT_ERR_PATH_TOO_LONG);
}

uint32_t CFG_GetVsBakHomeFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *)
{
    return InHome(BACKUP, uiLsId, uiVsId, "", szOut);
}

bool CFG_IsVsBakHomeFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *)
{
    return IsInBackupHome(uiLsId, uiVsId, szPath);
}

bool CFG_IsVsBakHomeFullPathByMode(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *)
{
    return IsInBackupHome(uiLsId, uiVsId, szPath);
}

uint32_t CFG_GetInnerCfgFileNamePath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *)
{
    return InHome(MAIN, uiLsId, uiVsId, "device.sys", szOut);
}

uint32_t CFG_GetBakInnerCfgFileNamePath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *)
{
    return InHome(BACKUP, uiLsId, uiVsId, "device.sys", szOut);
}

uint32_t CFG_MakeStartupFileDirReady(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    char szHome[plt::PATH_ROOM];
    const uint32_t uiRet = InHome(MAIN, uiLsId, uiVsId, "", szHome);
    return uiRet ? uiRet : KEL_CreateDir(szHome);
}

uint32_t CFG_ClearStartupFileDir(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    std::string home = HomeOf(uiLsId, uiVsId);
    if (home.empty())
        return PLT_ERR_NO_VS;
    if (home == "home/") // holds the system's own files
        return PLT_OK;
    return PLT_RemoveFile((Root(MAIN) + "/" + home + FIRST_CONFIGURATION).c_str());
}

uint32_t CFG_SynStartup2PeerHome(uint32_t, uint32_t, const char *szSrc, const char *szDst, CFG_LOCAL_DATA *)
{
    // An adaptation file is worth nothing without the signature beside it.
    if (const std::string signature = plt::RealPath(szSrc) + plt::SIGNATURE_END; plt::IsFile(signature))
        if (uint32_t uiRet =
                plt::CopyBetweenAreas(signature.c_str(), (plt::RealPath(szDst) + plt::SIGNATURE_END).c_str()))
            return uiRet;
    return plt::CopyBetweenAreas(szSrc, szDst);
}

uint32_t CFG_SynQebcfg2PeerHome(uint32_t, CFG_LOCAL_DATA *)
{
    std::string src = Root(MAIN) + "/data/qebfile.ini";
    if (!HasBackupArea() || !plt::IsFile(src))
        return PLT_OK; // no copy to make
    return PLT_RenewBackupCopy(src.c_str());
}

// ---- Kinds of files, by the end of the name ---------------------------------------------

bool CFG_IsDatFile(const char *szName, CFG_LOCAL_DATA *)
{
    return EndsWith(szName, ".dat");
}

bool CFG_IsCfgFile(const char *szName, CFG_LOCAL_DATA *)
{
    return EndsWith(szName, ".cfg");
}

bool CFG_IsZipFile(const char *szName, CFG_LOCAL_DATA *)
{
    return EndsWith(szName, ".zip");
}

bool CFG_IsDbFile(const char *szName, CFG_LOCAL_DATA *)
{
    return EndsWith(szName, ".db");
}

bool CFG_IsConfFile(const char *szName, CFG_LOCAL_DATA *)
{
    return EndsWith(szName, ".conf");
}

bool CFG_IsCkpFile(const char *szName, CFG_LOCAL_DATA *)
{
    return EndsWith(szName, ".chk");
}

bool CFG_IsFileNameMatchPostfix(const char *szName, const char *szPostfix, uint32_t uiLen, uint32_t)
{
    return szPostfix && EndsWith(szName, std::string_view(szPostfix, strnlen(szPostfix, uiLen)));
}

bool CFG_IsMatchConfigFilePostfix(const char *szName, uint32_t, CFG_LOCAL_DATA *)
{
    return EndsWith(szName, ".cfg") || EndsWith(szName, ".zip") || EndsWith(szName, ".dat") || EndsWith(szName, ".db");
}

#include "file/security_context.h"

#include <string>
#include <string_view>

#include "file/configuration_file.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"

namespace
{

constexpr const char *KINDS[] = {".cfg", ".zip", ".dat", ".db"}; // of configuration files

constexpr size_t CONTEXT_SIZE = 256;
constexpr uint32_t RESTORE_FLAGS = 8;

struct FreeContext {
    void operator()(char *szContext) const { CFG_FreeCon(szContext); }
};
using Context = std::unique_ptr<char, FreeContext>;

int32_t ReadContext(const char *szPath, Context &context, CFG_LOCAL_DATA *pstLocal)
{
    char *szContext = nullptr;
    const int32_t iRet = CFG_Getfilecon(szPath, &szContext, pstLocal);
    context.reset(szContext);
    return iRet >= 0 && !szContext ? -1 : iRet;
}

// Runs the change on a file that can be written, and leaves its protection as it was.
template <class Change> uint32_t ChangeContext(const char *szPath, CFG_LOCAL_DATA *pstLocal, Change fnChange)
{
    const bool bLift = !RPMFS_IsFileProtected(szPath) && PLT_IsFileProtected(szPath);
    if (bLift)
        CFG_UndoProtectFile(szPath, pstLocal);
    const int32_t iRet = fnChange();
    if (bLift)
        Report(CFG_ProtectFile(szPath, pstLocal), "ProtectFile");
    return static_cast<uint32_t>(iRet);
}

// fnFile(szName) for each file of the folder with that extension.
template <class OneFile> uint32_t ForEachFile(const char *szDir, const char *szPostfix, OneFile fnFile)
{
    const std::vector<FolderEntry> files = FilesLike(std::string(szDir) + "*" + szPostfix);
    if (files.empty())
        Note("FindFirst", PLT_ERR_NO_FILE);
    for (const FolderEntry &file : files)
        fnFile(file.name.c_str());
    return CFG_OK;
}

bool IsConfigurationFile(const char *szDir, const char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiType = CFG_ENTRY_UNKNOWN;
    return CFG_GetFileType(szDir, szFile, &uiType, pstLocal) == CFG_OK && uiType == CFG_ENTRY_FILE &&
           CFG_IsMatchConfigFilePostfix(szFile, 1, pstLocal);
}

} // namespace

// ---- Contexts -----------------------------------------------------------------------------------

uint32_t CFG_GetFullSelinuxFileCon(const char *szContext, const char *szType, char *szOut)
{
    constexpr size_t TYPE_FIELD = 2; // user, role, type, levels
    std::string full;
    std::string_view rest = szContext;
    for (size_t i = 0;; ++i) {
        const size_t ulEnd = rest.find(':');
        full += i == TYPE_FIELD ? std::string_view(szType) : rest.substr(0, ulEnd);
        if (ulEnd == std::string_view::npos)
            break;
        full += ':';
        rest.remove_prefix(ulEnd + 1);
    }
    const errno_t iRet = strcpy_s(szOut, CONTEXT_SIZE, full.c_str());
    return iRet ? Fail(static_cast<uint32_t>(iRet), "strcpy_s") : CFG_OK;
}

uint32_t CFG_ProtectFileSetSelinuxfilecon(const char *szPath, const char *szType, CFG_LOCAL_DATA *pstLocal)
{
    Context context;
    if (int32_t iRet = ReadContext(szPath, context, pstLocal); iRet < 0) {
        CMF_Diag(pstLocal->ThisCid, static_cast<uint32_t>(iRet),
                 "set selinux file context get selinux context %s unsuccess, ret %d", szPath, iRet);
        return static_cast<uint32_t>(iRet);
    }
    char szFull[CONTEXT_SIZE] = "";
    if (uint32_t uiRet = CFG_GetFullSelinuxFileCon(context.get(), szType, szFull))
        return uiRet;
    return ChangeContext(szPath, pstLocal, [&] { return CFG_Setfilecon(szPath, szFull, pstLocal); });
}

uint32_t CFG_ProtectFileSelinuxRestorecon(const char *szPath, uint32_t uiFlags, CFG_LOCAL_DATA *pstLocal)
{
    return ChangeContext(szPath, pstLocal, [&] { return CFG_SelinuxRestorecon(szPath, uiFlags, pstLocal); });
}

uint32_t CFG_SetBakHomeNextStartupFileSelinuxCon(uint32_t uiLrID, uint32_t uiVrID, const char *szPath,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t KEEP_CONTEXT = 1;
    const char *szName = CMF_GetFileNameFromPath(szPath);
    if (!CFG_IsSelinuxEnabled() || (pstLocal->stPolicy.ucFlags100 & KEEP_CONTEXT) || !szName)
        return CFG_OK;
    char szCopy[CFG_PATH_LEN] = "";
    uint32_t uiRet = CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szName, szCopy, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_SynStartup2PeerHome(uiLrID, uiVrID, szPath, szCopy, pstLocal);
    CFG_DEBUG("CFG_SetBakHomeNextStartupFileSelinuxCon Copy startup %s to %s, result = 0x%08x", szPath, szCopy, uiRet);
    if (uiRet)
        return uiRet;
    uiRet = CFG_ProtectFileSetSelinuxfilecon(szCopy, CFG_STARTUP_SELINUX_TYPE, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "back home set selinux %s unsuccessful, ret %d", szCopy, uiRet);
    CFG_DEBUG("CFG_SetBakHomeNextStartupFileSelinuxCon CFG_ProtectFileSetSelinuxfilecon %s,ret %d", szCopy, uiRet);
    return uiRet;
}

// ---- Files that are no startup files ------------------------------------------------------------------

uint32_t CFG_RestoreConAllNoUsedCfgFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_FILE_NAME_LEN] = "", szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    if (uint32_t uiRet = CFG_GetCfgFilesDirPath(uiLrID, uiVrID, szDir, pstLocal))
        return Fail(uiRet, "GetCfgFilesDir");
    CFG_DEBUG("CFG_RestoreConAllNoUsedCfgFile, NextFileName=%s, PathName=%s.\r\n", szNext, szDir);
    for (const char *szPostfix : KINDS)
        CFG_RestoreConNoUsedCfgFileInPath(szDir, szPostfix, szNext, pstLocal);
    return CFG_OK;
}

uint32_t CFG_RestoreConNoUsedCfgFileInPath(const char *szDir, const char *szPostfix, const char *szNextFile,
                                           CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_RestoreConNoUsedCfgFileInPath, aucFileQuery=%s*%s.\r\n", szDir, szPostfix);
    return ForEachFile(szDir, szPostfix,
                       [&](const char *szFile) { CFG_RestoreConNoUsedCfgFile(szDir, szFile, szNextFile, pstLocal); });
}

void CFG_RestoreConNoUsedCfgFile(const char *szDir, const char *szFile, const char *szNextFile,
                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_RestoreConNoUsedCfgFile, pcFile=%s%s", szDir, szFile);
    if (!IsConfigurationFile(szDir, szFile, pstLocal) || strcmp(szFile, szNextFile) == 0)
        return;
    const std::string path = std::string(szDir) + szFile;
    Context context;
    if (int32_t iRet = ReadContext(path.c_str(), context, pstLocal); iRet < 0) {
        CMF_Diag(pstLocal->ThisCid, static_cast<uint32_t>(iRet),
                 "restore context no used cfg file get selinux context %s unsuccess, ret %d", path.c_str(), iRet);
        return;
    }
    char szStartup[CONTEXT_SIZE] = "";
    if (CFG_GetFullSelinuxFileCon(context.get(), CFG_STARTUP_SELINUX_TYPE, szStartup) ||
        strcmp(context.get(), szStartup) != 0)
        return;
    const uint32_t uiRet = CFG_ProtectFileSelinuxRestorecon(path.c_str(), RESTORE_FLAGS, pstLocal);
    CFG_DEBUG("CFG_ProtectFileSelinuxRestorecon %s, ret %d", path.c_str(), uiRet);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "restore selinux context %s fail, ret %d", path.c_str(), uiRet);
}

uint32_t CFG_UnProtectAllNoUsedCfgFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szCurrent[CFG_FILE_NAME_LEN] = "", szNext[CFG_FILE_NAME_LEN] = "", szDir[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetCurrStartupFile(uiLrID, uiVrID, szCurrent, pstLocal))
        return Fail(uiRet, "GetCurrStartup");
    if (uint32_t uiRet = CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    if (uint32_t uiRet = CFG_GetCfgFilesDirPath(uiLrID, uiVrID, szDir, pstLocal))
        return Fail(uiRet, "GetCfgFilesDir");
    CFG_DEBUG("CFG_UnProtectAllNoUsedCfgFile, CurFileName=%s, NextFileName=%s, PathName=%s.\r\n", szCurrent, szNext,
              szDir);
    for (const char *szPostfix : KINDS)
        CFG_UnProtectNoUsedCfgFileInPath(szDir, szPostfix, szCurrent, szNext, pstLocal);
    return CFG_OK;
}

uint32_t CFG_UnProtectNoUsedCfgFileInPath(const char *szDir, const char *szPostfix, const char *szCurrFile,
                                          const char *szNextFile, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_UnProtectNoUsedCfgFileInPath, aucFileQuery=%s*%s.\r\n", szDir, szPostfix);
    return ForEachFile(szDir, szPostfix, [&](const char *szFile) {
        CFG_SetUnProtectNoUsedCfgFile(szDir, szFile, szCurrFile, szNextFile, pstLocal);
    });
}

void CFG_SetUnProtectNoUsedCfgFile(const char *szDir, const char *szFile, const char *szCurrFile,
                                   const char *szNextFile, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_SetUnProtectNoUsedCfgFile, pcFile=%s.\r\n", szFile);
    const std::string path = std::string(szDir) + szFile;
    if (!IsConfigurationFile(szDir, szFile, pstLocal) || strcmp(szFile, szCurrFile) == 0 ||
        strcmp(szFile, szNextFile) == 0 || RPMFS_IsFileProtected(path.c_str()))
        return;
    const uint32_t uiRet = CMF_UndoProtectFile(path.c_str());
    CFG_DEBUG("CMF_UndoProtectFile, uiRet=0x%x.\r\n", uiRet);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "UnProtect file: %s.", path.c_str());
}

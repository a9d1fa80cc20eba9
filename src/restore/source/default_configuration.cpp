#include "restore/source/default_configuration.h"

#include <algorithm>
#include <memory>

#include "frame/failure.h"
#include "frame/state/config_policy.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"
#include "restore/start_log.h"
#include "vs/description.h"

namespace
{

constexpr size_t MARKER_SIZE = 64, LINE_SIZE = 1027;
constexpr char CONF_FOLDER[] = "../conf/";
constexpr char NLS_SECTION[] = "nls_init_para", NLS_KEY[] = "VNF_INIT_CFG";
constexpr char SEPARATOR[] = "\r\n#\r\n";   // between the two merged files
constexpr uint32_t NO_DEFAULT = 0x00800300; // neither file exists

constexpr char KEPT_FOLDER[] = "data/diffrdb";

// A file that is open for reading or writing, and closed at the end.
struct StreamClose {
    void operator()(FILE *pFile) const { CMF_VFS_FClose(pFile); }
};
typedef std::unique_ptr<FILE, StreamClose> Stream;

uint32_t TemporaryPath(char *szPath, uint32_t uiSize, const char *szName)
{
    char szFolder[CFG_PATH_LEN];
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szFolder, sizeof(szFolder)))
        return Fail(uiRet, "GetTmpDir");
    snprintf_truncated_s(szPath, uiSize, "%s/%s", szFolder, szName);
    return CFG_OK;
}

uint32_t ReadLine(FILE *pFile, char *szLine, bool &bEnd)
{
    uint32_t uiEnd = 0;
    uint32_t uiRet = CFG_GetLine(pFile, szLine, LINE_SIZE, &uiEnd, 0, g_pstCfgThis);
    bEnd = uiEnd && !*szLine;
    return uiRet;
}

// Copies the lines between the two markers. bFound stays false when one of them is missing.
uint32_t CopySection(FILE *pFrom, const char *szTo, const char *szBegin, const char *szEnd, bool &bFound)
{
    char szLine[LINE_SIZE];
    Stream pTo;
    bool bEnd = false;
    for (uint32_t uiLine = 1;; ++uiLine) {
        if (uint32_t uiRet = ReadLine(pFrom, szLine, bEnd))
            return uiRet;
        if (bEnd)
            return CFG_OK;
        if (strstr(szLine, szBegin)) {
            pTo.reset(CMF_VFS_FOpen(szTo, "w"));
            if (!pTo)
                return CFG_ERR_FILE_OPEN_FAIL;
            KEL_VFS_SetFileModeEx(szTo, 0640);
            LogStep(CFG_OK, "Product mode=%s, beign line=%u.", szBegin, uiLine);
        } else if (pTo && strstr(szLine, szEnd)) {
            LogStep(CFG_OK, "Product mode=%s, end line=%u.", szEnd, uiLine);
            bFound = true;
            return CMF_VFS_FClose(pTo.release()) ? CFG_ERR_FILE_WRITE_FAIL : CFG_OK;
        } else if (pTo) {
            const auto iLen = static_cast<int32_t>(strlen(szLine));
            if (CMF_VFS_FWrite(pTo.get(), szLine, static_cast<uint32_t>(iLen)) != iLen)
                return CFG_ERR_FILE_WRITE_FAIL;
        }
    }
}

// What is restored when the owner of the board has stored a default: his file, behind the
// program's own if there is one.
uint32_t MakeRestoreFile(CFG_VR_CTRL_CB &stVrCb, const char *szProgram, const char *szOwner, const char *szOutput)
{
    if (szProgram) {
        uint32_t uiRet = CFG_MergeDefaultCfgFile(szProgram, szOwner, szOutput);
        CFG_DEBUG("merge cc(%s)&startup(%s) to file(%s), ret=0x%x", szProgram, szOwner, szOutput, uiRet);
        Note("mergeDefCfg", uiRet);
        LogStep(uiRet, "Merge startup default cfg(%s).", CFG_DEFAULT_RESTORE_FILE);
        stVrCb.IsMergeDefCfgRestore = uiRet == CFG_OK;
        return uiRet;
    }
    uint32_t uiRet = CMF_CopyFile(szOwner, szOutput);
    CFG_DEBUG("copy default file to tempdir, DefPath(%s),pPath(%s),Ret(0x%08x)", szOwner, szOutput, uiRet);
    stVrCb.IsStartupDefCfgRestore = uiRet == CFG_OK;
    return uiRet;
}

uint32_t Prepare(CFG_VR_CTRL_CB &stVrCb, char *szPath, uint32_t uiPathSize, char *szName, uint32_t uiNameSize,
                 CFG_LOCAL_DATA *pstLocal)
{
    char szOwner[CFG_PATH_LEN] = "", szProgram[CFG_PATH_LEN] = "", szProgramName[CFG_FILE_NAME_LEN] = "",
         szFolder[CFG_PATH_LEN];
    uint32_t uiOwner = 0, uiProgram = 1;
    uint32_t uiRet = CFG_JudgeDefaultCfg(szOwner, szProgram, szProgramName, &uiOwner, &uiProgram, pstLocal);
    CFG_DEBUG("Finish prepare defcfg(ret:0x%x,startupExist:%u,ccExist:%u).", uiRet, uiOwner, uiProgram);
    if (uiRet)
        return uiRet;
    if (!uiOwner) {
        if (!uiProgram)
            return NO_DEFAULT;
        snprintf_truncated_s(szPath, uiPathSize, "%s", szProgram);
        snprintf_truncated_s(szName, uiNameSize, "%s", szProgramName);
        return CFG_OK;
    }
    if ((uiRet = CFG_CreateTempDirForDefaultCfgRestore(szFolder, sizeof(szFolder), pstLocal)))
        return uiRet;
    snprintf_truncated_s(szPath, uiPathSize, "%s/%s", szFolder, CFG_DEFAULT_RESTORE_FILE);
    snprintf_truncated_s(szName, uiNameSize, "%s", CFG_DEFAULT_RESTORE_FILE);
    return MakeRestoreFile(stVrCb, uiProgram ? szProgram : nullptr, szOwner, szPath);
}

} // namespace

// ---- The program's own file ----------------------------------------------------------------

uint32_t CFG_GetDefaultCfgFile(char *szPath, char *szName, uint32_t uiIsVs, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetDefaultCfg");
    if (CFG_GetNLSDefaultCfgFile(szPath, szName, pstLocal) == CFG_OK)
        return CFG_OK;
    snprintf_truncated_s(szName, CFG_FILE_NAME_LEN, "%s", uiIsVs ? CFG_VS_DEFAULT_CFG_FILE : CFG_DEFAULT_CFG_FILE);
    if (uint32_t uiRet = CFG_GetDefaultCfgFileFullPathName(szPath, szName, pstLocal))
        return Fail(uiRet, "GetDefaultCfg");
    uint32_t uiExists = 0;
    if (uint32_t uiRet = CFG_IsFileExist(szPath, &uiExists, pstLocal))
        return Fail(uiRet, "IsFileExist");
    if (!uiExists) {
        CFG_DEBUG("\r\n The default config:%s does not exist \r\n ", szPath);
        return CFG_ERR_FILE_IS_NOT_EXIST;
    }
    return CFG_OK;
}

uint32_t CFG_GetNLSDefaultCfgFile(char *szPath, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szFolder[CFG_PATH_LEN], szIni[CFG_PATH_LEN], szValue[CFG_FILE_NAME_LEN] = "", szFound[CFG_PATH_LEN];
    if (!QEB_GetCurrentVnfcType || !pstLocal)
        return CFG_ERR_FILENAME_INVALID;
    if (uint32_t uiRet = QEB_GetProcessCurrentPath(szFolder, sizeof(szFolder)))
        return Fail(uiRet, "GetCurrentPath");
    snprintf_truncated_s(szIni, sizeof(szIni), "%s/../../../%s", szFolder, CFG_NLS_INIT_FILE);
    if (uint32_t uiRet = CFG_DoGetValueFromProfile(szIni, NLS_SECTION, NLS_KEY, szValue, sizeof(szValue) - 1))
        return uiRet;
    snprintf_truncated_s(szFound, sizeof(szFound), "%s/%s%s", szFolder, CONF_FOLDER, szValue);
    if (!*szValue || !KEL_VFS_IsFileExist(szFound))
        return CFG_ERR_FILENAME_INVALID;
    snprintf_truncated_s(szPath, CFG_PATH_LEN, "%s", szFound);
    snprintf_truncated_s(szName, CFG_FILE_NAME_LEN, "%s", szValue);
    return CFG_OK;
}

uint32_t CFG_GetDefaultCfgFileFullPathName(char *szPath, const char *szName, CFG_LOCAL_DATA *)
{
    char szFolder[CFG_PATH_LEN];
    if (uint32_t uiRet = QEB_GetProcessCurrentPath(szFolder, sizeof(szFolder)))
        return Fail(uiRet, "GetCurrentPath");
    if (snprintf_s(szPath, CFG_PATH_LEN, CFG_PATH_LEN - 1, "%s/%s%s", szFolder, CONF_FOLDER, szName) < 0)
        return CFG_ERR_PATHNAME_TOO_LONG;
    CFG_DEBUG("The Default config  file name is %s\r\n", szPath);
    return CFG_OK;
}

// ---- What the logical system is restored from ------------------------------------------------

uint32_t CFG_PrepareVs0DefaultCfgForRestore(char *szPath, uint32_t uiPathSize, char *szName, uint32_t uiNameSize,
                                            CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("begin prepare default configuration for restore.");
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal);
    if (!szPath || !szName || !pstVrCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetLrCtrlCB");
    uint32_t uiRet = Prepare(*pstVrCb, szPath, uiPathSize, szName, uiNameSize, pstLocal);
    if (uiRet)
        Fail(uiRet, "GetDefCfgRestore");
    LogStep(uiRet, "Prepare default cfg for restore end.");
    CFG_DeleteDefaultCfgWithMode();
    return uiRet;
}

uint32_t CFG_JudgeDefaultCfg(char *szStartupDefault, char *szProgramDefault, char *szProgramName,
                             uint32_t *puiStartupExists, uint32_t *puiProgramExists, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetStartupDefaultCfgPath(szStartupDefault, CFG_PATH_LEN - 1, 0, pstLocal))
        return Fail(uiRet, "GetStartupDef");
    if (uint32_t uiRet = CFG_IsFileExist(szStartupDefault, puiStartupExists, pstLocal))
        return Fail(uiRet, "IsFileExist");
    Note("startupDefFlag", *puiStartupExists);
    if (*puiStartupExists) {
        if (uint32_t uiRet = CFG_GetStartupDefaultCfgPathByMode(szStartupDefault, CFG_PATH_LEN, pstLocal))
            return Fail(uiRet, "DefCfgByMode");
        if (CFG_IsOnlyStartUpDef(pstLocal)) {
            *puiProgramExists = 0;
            Note("startupDefCfg");
            return CFG_OK;
        }
    }
    uint32_t uiRet = CFG_GetDefaultCfgFile(szProgramDefault, szProgramName, 0, pstLocal);
    *puiProgramExists = uiRet == CFG_OK;
    Note("ccDefCfgFlag", *puiProgramExists);
    return uiRet == CFG_ERR_FILE_IS_NOT_EXIST ? CFG_OK : uiRet;
}

uint32_t CFG_MergeDefaultCfgFile(const char *szProgramDefault, const char *szStartupDefault, const char *szOutput)
{
    CFG_DEBUG("begin merge def cfg file.");
    uint32_t uiRet = CMF_CopyFile(szProgramDefault, szOutput);
    CFG_DEBUG("copy cc def cfg to restore cfg(ret:0x%x).", uiRet);
    if (uiRet)
        return Fail(uiRet, "copyFail");
    const int32_t iFile = CMF_FOpen(szOutput, PLT_OPEN_APPEND, nullptr, 0640);
    if (iFile < 0)
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "openFail");
    constexpr uint32_t LEN = sizeof(SEPARATOR) - 1;
    const int32_t iWritten = CMF_FWriteBuf(iFile, SEPARATOR, LEN);
    if ((uiRet = CMF_FClose(iFile)) || iWritten != static_cast<int32_t>(LEN))
        return Fail(uiRet ? uiRet : CFG_ERR_FILE_WRITE_FAIL, "writeFail");
    uiRet = CMF_MergeFile(szStartupDefault, szOutput);
    CFG_DEBUG("merge startup def cfg to restore def cfg(ret:0x%x)", uiRet);
    return uiRet ? Fail(uiRet, "mergeFail") : CFG_OK;
}

uint32_t CFG_CreateTempDirForDefaultCfgRestore(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    if (uint32_t uiRet = TemporaryPath(szPath, uiSize, CFG_DEFAULT_RESTORE_DIR))
        return uiRet;
    CMF_DeleteDir_Safe(szPath);
    if (KEL_VFS_IsDirExist(szPath) || P_QEB_Mkdir(szPath, 0755, 0) == 0 || KEL_VFS_IsDirExist(szPath))
        return CFG_OK;
    LogStep(CFG_ERR_VFS_OP_FAILED, "Temp dir path is not ready, %s", szPath);
    return Fail(CFG_ERR_VFS_OP_FAILED, "crtTmpFail");
}

bool CFG_IsOnlyStartUpDef(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiOnly = 0;
    CFG_GetCfgPolicyByType(&uiOnly, CFG_POLICY_OWNER_ONLY, pstLocal);
    return uiOnly == 1;
}

// ---- Sections for the product's modes --------------------------------------------------------

uint32_t CFG_GetStartupDefaultCfgPathByMode(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE, uiMode = CFG_VS_MODE_UNKNOWN;
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    uint32_t uiRet = CFG_GetDefaultCfgMode(uiRdbId, &uiMode, pstLocal);
    Note("GetProductMode", uiRet);
    LogStep(uiRet, "Get product mode=%d.", static_cast<int>(uiMode));
    if (uiRet)
        return CFG_OK; // a product without modes: the file has no sections
    char szBegin[MARKER_SIZE], szEnd[MARKER_SIZE];
    CFG_GetDefaultCfgModeDes(uiMode, szBegin, szEnd, MARKER_SIZE);
    if ((uiRet = CFG_GenStartupDefultCfgByMode(szPath, uiSize, szBegin, szEnd, MARKER_SIZE))) {
        LogStep(uiRet, "GenDefultCfgByMode not ok.");
        return Fail(uiRet, "DefWithMode");
    }
    return CFG_OK;
}

uint32_t CFG_GenStartupDefultCfgByMode(char *szPath, uint32_t uiSize, const char *szBegin, const char *szEnd, uint32_t)
{
    char szModeFile[CFG_PATH_LEN];
    Stream pFrom(CMF_VFS_FOpen(szPath, "r"));
    if (!pFrom)
        return CFG_ERR_FILE_OPEN_FAIL;
    if (uint32_t uiRet = CFG_GetDefaultCfgFullPathWithMode(szModeFile, sizeof(szModeFile)))
        return uiRet;
    CMF_VFS_DeleteFile(szModeFile);
    bool bFound = false;
    uint32_t uiRet = CopySection(pFrom.get(), szModeFile, szBegin, szEnd, bFound);
    if (uiRet)
        CMF_VFS_DeleteFile(szModeFile);
    else if (bFound)
        snprintf_truncated_s(szPath, uiSize, "%s", szModeFile);
    return uiRet;
}

uint32_t CFG_GetDefaultCfgMode(uint32_t, uint32_t *puiMode, CFG_LOCAL_DATA *)
{
    return DEP_GetPaf(CFG_SPEC_PRODUCT_MODE, puiMode);
}

uint32_t CFG_GetDefaultCfgModeDes(uint32_t uiMode, char *szBegin, char *szEnd, uint32_t uiSize)
{
    const char *szMode = uiMode == 0 ? "Router function" : "Transport function";
    snprintf_truncated_s(szBegin, uiSize, "!%s begin", szMode);
    snprintf_truncated_s(szEnd, uiSize, "!%s end", szMode);
    return CFG_OK;
}

uint32_t CFG_GetDefaultCfgFullPathWithMode(char *szPath, uint32_t uiSize)
{
    return TemporaryPath(szPath, uiSize, CFG_DEFAULT_MODE_FILE);
}

void CFG_DeleteDefaultCfgWithMode(void)
{
    char szPath[CFG_PATH_LEN];
    if (CFG_GetDefaultCfgFullPathWithMode(szPath, sizeof(szPath)) == CFG_OK)
        CMF_VFS_DeleteFile(szPath);
}

void CFG_ClearStartupModeDefaultCfg(void)
{
    CFG_DeleteDefaultCfgWithMode();
}

// ---- For other components, and for a later look ------------------------------------------------

uint32_t CFG_SynDefaultStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szDefault[CFG_PATH_LEN], szName[CFG_FILE_NAME_LEN], szMain[CFG_PATH_LEN], szBackup[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetDefaultCfgFile(szDefault, szName, uiVrID, pstLocal))
        return Fail(uiRet, "GetDefaultCfg");
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szMain, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    uint32_t uiRet = PLT_CopyOver(szDefault, szMain, PLT_FILE_PROTECT);
    CFG_DEBUG("Syn default startup to master home, aucDefFullPath = %s, aucMasterFullPath = %s, uiRet = 0x%08x",
              szDefault, szMain, uiRet);
    if (uiRet)
        return Fail(uiRet, "CopyToMain");
    if ((uiRet = CFG_MakeBakStartupFullPath(uiLrID, uiVrID, szName, szBackup, pstLocal)))
        return Fail(uiRet, "MakeBakStartup");
    uiRet = CFG_SynStartup2PeerHome(uiLrID, uiVrID, szMain, szBackup, pstLocal);
    CFG_DEBUG("Syn default startup to slave home, aucMasterFullPath = %s, aucSlaveFullPath = %s, uiRet = 0x%08x",
              szMain, szBackup, uiRet);
    return uiRet ? Fail(uiRet, "CopyToBackup") : CFG_OK;
}

uint32_t CFG_BakDiffAndRDBWhenMergeFail(void)
{
    char szRoot[CFG_PATH_LEN], szKept[CFG_PATH_LEN], szFrom[CFG_PATH_LEN];
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "getPathfail");
    snprintf_truncated_s(szKept, sizeof(szKept), "%s/%s", szRoot, KEPT_FOLDER);
    Report(CMF_DeleteDir(szKept), "bakClearFail");
    if (uint32_t uiRet = CFG_CreatePath(KEPT_FOLDER, szKept)) {
        LogStep(uiRet, "CreateDiff&RDBBackPath.");
        return Fail(uiRet, "CreatePath");
    }
    snprintf_truncated_s(szFrom, sizeof(szFrom), "%s/data/box/", szRoot);
    if (!KEL_VFS_IsDirExist(szFrom))
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "DiffPathErr");
    snprintf_truncated_s(szFrom, sizeof(szFrom), "%s/data/box/*", szRoot);
    CMF_CopyFiles(szFrom, szKept);
    snprintf_truncated_s(szFrom, sizeof(szFrom), "%s/home/qebcfg.dat", szRoot);
    if (!KEL_VFS_IsFileExist(szFrom))
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "RdbFileErr");
    return CMF_CopyFiles(szFrom, szKept);
}

uint32_t CFG_CreatePath(const char *szRelative, char *szPath)
{
    char szRoot[CFG_PATH_LEN];
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "GetCommonErr");
    snprintf_truncated_s(szPath, CFG_PATH_LEN, "%s/%s/", szRoot, szRelative);
    if (KEL_VFS_IsDirExist(szPath) || P_QEB_Mkdir(szPath, 0750, 0) == 0 || KEL_VFS_IsDirExist(szPath))
        return CFG_OK;
    return CFG_ERR_BASE;
}

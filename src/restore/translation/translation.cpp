#include "restore/translation/translation.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <string>

#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"
#include "query/text_reader.h"
#include "restore/translation/translation_task.h"

namespace
{

constexpr char HOME_EX[] = "home_ex/";
constexpr char STATUS_PATH[] = "data/lr/cfgTrans.txt", STATUS_PATH_EX[] = "data_ex/lr/cfgTrans.txt";
constexpr char ENV_PATH[] = "data/lr/cmf_trans_env.ini", ENV_PATH_EX[] = "data_ex/lr/cmf_trans_env.ini";
constexpr char START_INI_EX[] = "data_ex/qebfile.ini";
constexpr char TARGET_PATH_EX[] = "data_ex/app/cfgTransTarget.dat";
constexpr char REWRITTEN[] = ".qvtemp";

// The result task and the framework's thread both write the status file.
std::recursive_mutex statusLock;

uint32_t Absolute(const char *szRel, char (&szPath)[CFG_PATH_LEN])
{
    return CFG_GetAbsolutPathName(szRel, szPath, g_pstCfgThis);
}

// Copies between two files below the component's root.
uint32_t CopyBelowRoot(const char *szFrom, const char *szTo)
{
    char szSrc[CFG_PATH_LEN], szDst[CFG_PATH_LEN];
    if (uint32_t uiRet = Absolute(szFrom, szSrc))
        return Fail(uiRet, "strcpy");
    if (uint32_t uiRet = Absolute(szTo, szDst))
        return Fail(uiRet, "strcpy1");
    return CMF_CopyFile(szSrc, szDst);
}

// ---- The status file -----------------------------------------------------------------------------

struct CloseFile {
    void operator()(FILE *pFile) const { CMF_VFS_FClose(pFile); }
};

// Gives the lines with their ends, of any length, until take(line) has enough.
template <class Take> uint32_t EachLine(const char *szPath, Take take)
{
    const std::unique_ptr<FILE, CloseFile> file(CMF_VFS_FOpen(szPath, "rb"));
    if (!file)
        return CFG_ERR_VFS_OP_FAILED;
    std::string line;
    for (uint32_t uiEnd = 0; !uiEnd;) {
        char szPiece[CFG_TEXT_LINE_SIZE] = "";
        if (uint32_t uiRet = CMF_GetLine(file.get(), szPiece, sizeof(szPiece), &uiEnd))
            return uiRet;
        line += szPiece;
        if (!uiEnd && !line.ends_with('\n'))
            continue;
        if (!line.empty() && !take(line))
            break;
        line.clear();
    }
    return CFG_OK;
}

bool Has(const std::string &line, const char *szText)
{
    return line.find(szText) != line.npos;
}

// The translator writes the commands that failed into a file of their own.
bool HasFailedCommands(const char *szFailed)
{
    return DMF_IsCfgTransMode() && KEL_VFS_IsFileExist(szFailed);
}

std::string NewLine(const char *szKeyword, const char *szValue)
{
    std::string line = std::string(szKeyword) + szValue;
    line.resize(std::min(line.size(), CFG_TEXT_LINE_SIZE - sizeof("\r\n")));
    return line + "\r\n";
}

std::string EndTime()
{
    QEB_SYSTIME stNow{};
    Report(QEB_SystimeGet(&stNow), "GetEndTime");
    char szTime[32];
    snprintf(szTime, sizeof(szTime), "%04u-%02u-%02u %02u:%02u:%02u", stNow.usYear, stNow.ucMonth, stNow.ucDay,
             stNow.ucHour, stNow.ucMinute, stNow.ucSecond);
    return szTime;
}

uint32_t RecordAbort()
{
    const uint32_t uiStage = Report(CMF_UpdateFileByKeyword(CFG_TRANS_STAGE, "abort"), "UpdateAbort");
    const uint32_t uiResult = CMF_UpdateFileByKeyword(CFG_TRANS_RESULT, "-");
    const uint32_t uiTime = CMF_UpdateFileByKeyword(CFG_TRANS_END_TIME, EndTime().c_str());
    return uiStage ? uiStage : uiResult ? uiResult : uiTime;
}

// ---- Begin and end of a translation --------------------------------------------------------------

// The text to translate: the one that the environment names, else that of the next start.
uint32_t FetchConfiguration(CFG_LOCAL_DATA *pstLocal)
{
    const char *szGiven = getenv("SWM_CFG_FILE_NAME");
    if (szGiven && *szGiven) {
        Note(szGiven);
        Report(CFG_CopyCfg2DBFile(szGiven, pstLocal), "CopyFile");
        return CFG_OK;
    }
    char szName[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFileInner(0, 0, 0, szName, pstLocal))
        return Fail(uiRet, "CfgFile1");
    Report(CFG_CopyCfg2DBFile(szName, pstLocal), "CopyNextFile");
    Report(CMF_UpdateFileByKeyword(CFG_TRANS_CFG_FILE, szName), "UpdateNextFile");
    return CFG_OK;
}

uint32_t FinishInTranslator()
{
    Report(CMF_UpdateFileByKeyword(CFG_TRANS_STAGE, "finish"), "UpdateFinish");
    CMF_UpdateFileByKeyword(CFG_TRANS_PROGRESS, "100");
    CMF_UpdateFileByKeyword(CFG_TRANS_RESULT, "success");
    CMF_UpdateFileByKeyword(CFG_TRANS_END_TIME, EndTime().c_str());
    Report(CFG_CopyCfgTransDatFileEx(), "CopyCfg2dbDat");
    return Report(CFG_CopyCfg2DBStatusFile(CFG_CFG2DB_COPY_OUT), "CfgTransFinish");
}

} // namespace

uint32_t CFG_PrepareCfg2DBFile(CFG_LOCAL_DATA *pstLocal)
{
    if (!DMF_IsCfgTransMode())
        return CFG_OK;
    Report(CFG_CopyCfg2DBStatusFile(CFG_CFG2DB_COPY_IN), "CopyCfgTrans");
    CMF_UpdateFileByKeyword(CFG_TRANS_STAGE, "running");
    CMF_UpdateFileByKeyword(CFG_TRANS_PROGRESS, "10");
    Report(CFG_StartUpdateCfg2DBStatusTimer(pstLocal), "StartTransTimer");
    Report(CFG_CopyCfg2DBQebFile(pstLocal), "QebFile");
    if (const char *szPaf = getenv("SWM_CFGTRANS_PAF_NAME"); szPaf && *szPaf) {
        Note(szPaf);
        Report(CFG_CopyCfg2DBFile(szPaf, pstLocal), "CopyPaf");
    }
    if (uint32_t uiRet = FetchConfiguration(pstLocal))
        return uiRet;
    Report(CFG_CopyCfg2DBFile("device.sys", pstLocal), "DeviceSysFile");
    return Report(CFG_CopyTransEnvFile(), "CopyCfgTransEnv");
}

uint32_t CFG_CfgTransDatExit(const char *szResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!szResult || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CfgTransDatExit");
    Report(CFG_StopUpdateCfg2DBStatusTimer(), "StopTransTimer");
    if (DMF_IsCfgTransMode())
        return FinishInTranslator();
    if (!strstr(szResult, "success"))
        RecordAbort();
    const uint32_t uiRet = CFG_SendCopyCfgTransDatFileMsg(pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[cfg2db]CFG SendCopyCfgTransDatFileMsg.");
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_UpdateFileByKeyword(CFG_TRANS_RESULT, "failed");
    return Fail(uiRet, "SendCfgTrans");
}

uint32_t CFG_UpdateCfgTransAbortStatus(CFG_LOCAL_DATA *)
{
    char szStatus[CFG_PATH_LEN];
    if (uint32_t uiRet = Absolute(STATUS_PATH, szStatus))
        return Fail(uiRet, "StatusPath");
    const std::lock_guard guard(statusLock);
    if (!KEL_VFS_IsFileExist(szStatus))
        return CFG_OK;
    bool bEnded = false;
    Report(EachLine(szStatus,
                    [&](const std::string &line) {
                        bEnded = Has(line, CFG_TRANS_STAGE) && (Has(line, "finish") || Has(line, "abort"));
                        return !bEnded;
                    }),
           "ReadCfgTrans");
    if (!bEnded)
        return RecordAbort();
    Note("NoFreshAbort");
    return CFG_OK;
}

uint32_t CFG_UpdateCfgTransStatusOnStage3(CFG_LOCAL_DATA *pstLocal)
{
    return DMF_IsCfgTransMode() ? CFG_OK : CFG_UpdateCfgTransAbortStatus(pstLocal);
}

uint32_t CFG_UpdateAbortStatusBackupGone(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AbortStatus");
    const bool bRuns = std::atomic_ref(pstLocal->stRestore.ucTransTimerRunning).load();
    return bRuns ? CFG_OK : CFG_UpdateCfgTransAbortStatus(pstLocal);
}

void CFG_ClearSystemBoxFile(void)
{
    char szRoot[CFG_PATH_LEN] = "";
    uint32_t uiBoard = 0, uiSystem = 0;
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot))) {
        Fail(uiRet, "GetCommonRoot");
        return;
    }
    QEB_GetEnvValue(PLT_ENV_RACK, &uiBoard);
    QEB_GetEnvValue(PLT_ENV_LOCATION, &uiSystem);
    const std::string path =
        std::string(szRoot) + "/var/log/SystemBoxR" + std::to_string(uiBoard) + "L" + std::to_string(uiSystem) + ".log";
    Report(CMF_DeleteFile(path.c_str()), "DeleteFile");
}

// ---- The status file -------------------------------------------------------------------------------

// What the file holds is replaced as a whole: whoever reads it meanwhile, or after a restart in the
// midst of it, finds the old text or the new one.
uint32_t CMF_UpdateFileByKeyword(const char *szKeyword, const char *szValue)
{
    if (!szKeyword || !*szKeyword || !szValue)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpdateByKeyword");
    const std::lock_guard guard(statusLock);
    char szStatus[CFG_PATH_LEN], szTemp[CFG_PATH_LEN], szFailed[CFG_PATH_LEN];
    if (uint32_t uiRet = CMF_GetCfgTransFileAbsPath(szStatus, szTemp, szFailed))
        return Fail(uiRet, "GetCfgTransPath");
    const bool bFailedCommands = HasFailedCommands(szFailed);
    const std::string newLine = NewLine(szKeyword, szValue);
    std::string text;
    const uint32_t uiRead = EachLine(szStatus, [&](const std::string &line) {
        if (bFailedCommands && Has(line, CFG_TRANS_FAILED_NUM))
            return false; // a newer list takes the place of the rest
        text += Has(line, szKeyword) ? newLine : line;
        return true;
    });
    if (uiRead)
        return Fail(uiRead, "ReadCfgTrans");
    if (uint32_t uiRet = PLT_ReplaceFile(szTemp, text.data(), static_cast<uint32_t>(text.size()))) {
        Fail(uiRet, "CfgTransWrite");
        return CFG_ERR_BASE;
    }
    return Report(CMF_CfgTransRenameAndMerge(szStatus, szTemp, szFailed), "RenameMerge");
}

uint32_t CMF_GetCfgTransFileAbsPath(char *szStatus, char *szTemp, char *szFailed)
{
    if (!szStatus || !szTemp || !szFailed)
        return Fail(CFG_ERR_PARA_NULLPTR, "CfgTransPath");
    if (uint32_t uiRet = CFG_GetAbsolutPathName(STATUS_PATH, szStatus, g_pstCfgThis))
        return uiRet;
    if (uint32_t uiRet = CFG_GetAbsolutPathName(CFG_TRANS_FAILED_FILE, szFailed, g_pstCfgThis))
        return uiRet;
    if (uint32_t uiRet = CFG_MakeRelFullPath(REWRITTEN, szStatus, szTemp))
        return uiRet;
    // An update that was interrupted before its last step: a rewritten file is always whole.
    if (KEL_VFS_IsFileExist(szTemp))
        if (uint32_t uiRet = KEL_Rename(szTemp, szStatus))
            return Fail(uiRet, "MoveFirst");
    if (KEL_VFS_IsFileExist(szStatus))
        return CFG_OK;
    const uint32_t uiRet = DMF_IsCfgTransMode() ? CFG_CopyCfg2DBStatusFile(CFG_CFG2DB_COPY_IN) : PLT_ERR_NO_FILE;
    return Report(uiRet, "CopyWhenUpdate");
}

uint32_t CMF_CfgTransRenameAndMerge(const char *szStatus, const char *szTemp, const char *szFailed)
{
    if (!szStatus || !szTemp || !szFailed)
        return Fail(CFG_ERR_PARA_NULLPTR, "RenameAndMerge");
    uint32_t uiMerged = CFG_OK;
    if (HasFailedCommands(szFailed))
        uiMerged = Report(CMF_MergeFile(szFailed, szTemp), "MergeTmp");
    if (uint32_t uiRet = KEL_Rename(szTemp, szStatus)) {
        CMF_VFS_DeleteFile(szTemp);
        return Fail(uiRet, "RenameCfgTrans");
    }
    return uiMerged;
}

// ---- Copies ------------------------------------------------------------------------------------------

uint32_t CFG_CopyCfg2DBQebFile(CFG_LOCAL_DATA *pstLocal)
{
    char szWork[CFG_PATH_LEN], szExchange[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_MakeQebcfgAllPath(CFG_FILE_PROFILE, szWork, pstLocal))
        return Fail(uiRet, "QebFile");
    if (uint32_t uiRet = CFG_MakeQebcfgExAllPath(szExchange, START_INI_EX, pstLocal))
        return Fail(uiRet, "QebExFile");
    return Report(CMF_CopyFile(szExchange, szWork), "CopyQebFile");
}

uint32_t CFG_CopyCfg2DBFile(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szWork[CFG_PATH_LEN], szExchange[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_MakeFullPath(szName, HOME_EX, szExchange, CFG_PATH_LEN, pstLocal))
        return Fail(uiRet, "HomeExPath");
    if (uint32_t uiRet = CFG_MakeFullPath(szName, CFG_DIR_HOME, szWork, CFG_PATH_LEN, pstLocal))
        return Fail(uiRet, "HomePath");
    return Report(PLT_CopyOver(szExchange, szWork), "CopyCfg2DBFile");
}

uint32_t CFG_CopyTransEnvFile(void)
{
    return Report(CopyBelowRoot(ENV_PATH_EX, ENV_PATH), "CopyCfgTransEnv");
}

uint32_t CFG_CopyCfg2DBStatusFile(uint32_t uiOut)
{
    if (!DMF_IsCfgTransMode())
        return CFG_OK;
    const std::lock_guard guard(statusLock);
    return uiOut ? CopyBelowRoot(STATUS_PATH, STATUS_PATH_EX) : CopyBelowRoot(STATUS_PATH_EX, STATUS_PATH);
}

uint32_t CFG_CopyCfgTransDatFileEx(void)
{
    char szSrc[CFG_PATH_LEN], szDst[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_MakeFullPath(CFG_TRANS_TARGET_FILE, CFG_DIR_HOME, szSrc, CFG_PATH_LEN, g_pstCfgThis))
        return Fail(uiRet, "HomePath");
    if (uint32_t uiRet = Absolute(TARGET_PATH_EX, szDst))
        return Fail(uiRet, "HomeExPath");
    const uint32_t uiRet = CMF_CopyFile(szSrc, szDst);
    CMF_Diag(g_pstCfgThis ? g_pstCfgThis->ThisCid : 0, uiRet, "[cfg2db]srcCfgTransFile:%s, dstCfgTransFileAbsPath:%s.",
             szSrc, szDst);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_UpdateFileByKeyword(CFG_TRANS_RESULT, "failed");
    CFG_ClearSystemBoxFile();
    return Fail(uiRet, "CopySaveFile");
}

// ---- Paths ---------------------------------------------------------------------------------------------

uint32_t CFG_MakeRelFullPath(const char *szName, const char *szDir, char *szPath)
{
    if (!szName || !szDir || !szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "MakeRelFullPath");
    szPath[0] = '\0';
    if (strlen(szDir) + strlen(szName) >= CFG_PATH_LEN)
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "MakeRelFullPath");
    return snprintf(szPath, CFG_PATH_LEN, "%s%s", szDir, szName) < 0 ? Fail(CFG_ERR_BASE, "MakeRelFullPath") : CFG_OK;
}

uint32_t CFG_MakeFullPath(const char *szName, const char *szDir, char *szPath, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !szDir || !szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "MakeFullPath");
    char szRel[CFG_PATH_LEN], szAbs[CFG_PATH_LEN];
    const char *szFound = szName;
    if (*szName != '/') {
        if (uint32_t uiRet = CFG_MakeRelFullPath(szName, szDir, szRel))
            return uiRet;
        if (uint32_t uiRet = CFG_GetAbsolutPathName(szRel, szAbs, pstLocal))
            return Fail(uiRet, "GetAbsolut");
        szFound = szAbs;
    }
    if (strlen(szFound) >= uiLen)
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "MakeFullPath");
    memcpy(szPath, szFound, strlen(szFound) + 1);
    return CFG_OK;
}

uint32_t CFG_MakeQebcfgExAllPath(char *szPath, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !szName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "QebcfgExPath");
    char szRoot[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot))) {
        Fail(uiRet, "GetCommonRoot");
        return CFG_ERR_VFS_OP_FAILED;
    }
    return CFG_MakeRelFullPath(szName, (std::string(szRoot) + "/").c_str(), szPath);
}

namespace
{

// The file in a virtual system's folder, which ends with a slash.
uint32_t FileIn(const char *szDir, const char *szFile, char *szPath, uint32_t uiLen)
{
    const int iLen = snprintf(szPath, uiLen, "%s%s", szDir, szFile);
    if (iLen >= 0 && static_cast<uint32_t>(iLen) < uiLen)
        return CFG_OK;
    if (uiLen)
        szPath[0] = '\0';
    return Fail(CFG_ERR_BASE, "VsFilePath");
}

} // namespace

uint32_t CFG_VsHomeExDirGet(const char *szVsName, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!szVsName || !szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsHomeExDir");
    char szAbs[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetAbsolutPathName((std::string(HOME_EX) + "VS_" + szVsName).c_str(), szAbs, pstLocal))
        return Fail(uiRet, "VsHomeExDir");
    return CFG_MakeRelFullPath("/", szAbs, szPath); // an absolute path comes without it
}

uint32_t CFG_MakeVsExFullPath(const char *szVsName, const char *szFile, char *szPath, uint32_t uiLen,
                              CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN];
    if (!szFile || !szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsExFullPath");
    if (uint32_t uiRet = CFG_VsHomeExDirGet(szVsName, szDir, pstLocal))
        return uiRet;
    return FileIn(szDir, szFile, szPath, uiLen);
}

uint32_t CFG_MakeVsFullPath(const char *szVsName, const char *szFile, char *szPath, uint32_t uiLen,
                            CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN];
    if (!szFile || !szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsFullPath");
    if (uint32_t uiRet = CFG_VsHomeDirGet(szVsName, nullptr, szDir, pstLocal))
        return Fail(uiRet, "VsHomeDir");
    return FileIn(szDir, szFile, szPath, uiLen);
}

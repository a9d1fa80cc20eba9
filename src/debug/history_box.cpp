// The black box of the runs before this one, as an archive beside the box in use.
#include <string>

#include "debug/system_box.h"
#include "debug/trace_record.h"
#include "file/temporary_folder.h"

namespace
{

constexpr uint32_t LINE_SIZE = 256;
constexpr uint32_t WRITABLE = 0640;
constexpr char BEGIN[] = "\r\n************************************BEGIN**************************************\r\n";

std::string Board()
{
    return std::to_string(EnvValue(PLT_ENV_LOCATION));
}

// Empty when the board has no root.
std::string LogFolder()
{
    char szRoot[CFG_PATH_LEN] = "";
    return Report(QEB_GetCommonRootPath(szRoot, sizeof(szRoot)), "GetCommonRoot") ? ""
                                                                                  : std::string(szRoot) + "/var/log";
}

// Empty when there is none.
std::string Archive()
{
    const std::string path = LogFolder() + "/SystemBoxBak.log_" + Board() + ".zip";
    return KEL_VFS_IsFileExist(path.c_str()) ? path : std::string();
}

// Gathers what the last run's black box consists of; how many files there are.
uint32_t GatherBox(const std::string &logs, const char *szDir)
{
    const std::string box = "/SystemBox.log_" + Board();
    uint32_t uiNum = 0;
    if (KEL_VFS_IsFileExist((logs + box).c_str())) {
        uint32_t uiRet = CMF_CopyFile((logs + box).c_str(), (szDir + box).c_str());
        uiRet ? Fail(uiRet, "CopySystemBox") : ++uiNum;
    }
    for (const char *szPart : {".1.zip", ".2.zip"}) {
        if (!KEL_VFS_IsFileExist((logs + box + szPart).c_str()))
            continue;
        uint32_t uiRet = KEL_VFS_Unzip((logs + box + szPart).c_str(), szDir);
        uiRet ? Fail(uiRet, "UpZipSysBox") : ++uiNum;
    }
    return uiNum;
}

struct StreamClose {
    void operator()(FILE *pFile) const { CMF_VFS_FClose(pFile); }
};

} // namespace

void CFG_BackHistorySystemBox(CFG_LOCAL_DATA *)
{
    char szTmp[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CMF_GetTimestampDir(szTmp, sizeof(szTmp))) {
        Fail(uiRet, "GetTmpDirRet");
        return;
    }
    const std::string logs = LogFolder(), name = "/SystemBoxBak.log_" + Board();
    const std::string dir = szTmp + name.substr(1), zip = logs + name + ".zip";
    if (KEL_VFS_IsFileExist(zip.c_str())) // of the run before the last one
        CMF_DeleteFile(zip.c_str());
    if (uint32_t uiRet = CMF_KEL_VFS_CreateDir(dir.c_str(), 0750)) {
        Fail(uiRet, "GetZipDirRet");
    } else if (GatherBox(logs, dir.c_str())) {
        uiRet = KEL_VFS_Zip(dir.c_str(), zip.c_str());
        if (uiRet)
            Fail(uiRet, "ZipSysBox");
        KEL_VFS_SetFileModeEx(zip.c_str(), 0440);
        P_QEB_Chown2QEB(zip.c_str(), 0);
    }
    CMF_DeleteDir(szTmp);
}

uint32_t CFG_DBG_FormatHistorySystemBoxDetail(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                              const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output)
        return CFG_ERR_PARA_NULLPTR;
    const std::string archive = Archive();
    if (archive.empty())
        return CFG_OK;
    TemporaryFolder folder;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTmpDirRet");
    const std::string dir = folder.Path("SystemBoxBak.log_") + Board(), box = dir + "/SystemBox.log_" + Board();
    if (uint32_t uiRet = KEL_Unzip(archive.c_str(), dir.c_str(), 0))
        return Fail(uiRet, "unZipSysBox");
    output.Head(BEGIN);
    output.Head("The detail context of history system box for special board: \r\n");
    for (const char *szEnd : {"", ".1", ".2"})
        Report(CFG_DBG_FormatOneHistorySystemBoxDetail(pvOutput, pfnPrint, (box + szEnd).c_str()),
               "OneHistoryBox"); // the others may still be read
    output.Foot(TRACE_BANNER.szEnd);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatOneHistorySystemBoxDetail(void *pvOutput, CMF_DBG_PRINT pfnPrint, const char *szPath)
{
    std::unique_ptr<FILE, StreamClose> pFile(CMF_VFS_FOpen(szPath, "r"));
    if (!pFile)
        return CFG_OK;
    const TraceOutput output(pvOutput, pfnPrint);
    bool bFirstLine = true;
    for (uint32_t uiEnd = 0; !uiEnd;) {
        char szLine[LINE_SIZE] = "";
        if (uint32_t uiRet = CFG_GetLine(pFile.get(), szLine, sizeof(szLine), &uiEnd, 0, g_pstCfgThis))
            return Fail(uiRet, "GetLine");
        if (!bFirstLine && szLine[0])
            output.Line("%s", szLine);
        if (strchr(szLine, '\n')) // a long line comes in pieces
            bFirstLine = false;
    }
    return CFG_OK;
}

uint32_t CFG_DBG_FormatClearHistorySystemBoxDetail(uint32_t, void *pvOutput, CMF_DBG_PRINT, void *, const uint32_t *)
{
    if (!pvOutput)
        return Fail(CFG_ERR_PARA_NULLPTR, "ClearHistoryBox");
    const std::string archive = Archive();
    if (archive.empty())
        return CFG_OK;
    KEL_VFS_SetFileModeEx(archive.c_str(), WRITABLE);
    Report(CMF_DeleteFile(archive.c_str()), "DeleteHistoryBox");
    return CFG_OK;
}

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
    uint32_t uiBoard = 0;
    QEB_GetEnvValue(PLT_ENV_LOCATION, &uiBoard);
    return std::to_string(uiBoard);
}

// Empty when there is none.
std::string Archive()
{
    char szRoot[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot))) {
        Fail(uiRet, "GetCommonRoot");
        return {};
    }
    std::string path = szRoot + ("/var/log/SystemBoxBak.log_" + Board() + ".zip");
    return KEL_VFS_IsFileExist(path.c_str()) ? path : std::string();
}

struct StreamClose {
    void operator()(FILE *pFile) const { CMF_VFS_FClose(pFile); }
};

} // namespace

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
        if (uint32_t uiRet = CFG_DBG_FormatOneHistorySystemBoxDetail(pvOutput, pfnPrint, (box + szEnd).c_str()))
            Fail(uiRet, "OneHistoryBox"); // the others may still be read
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
    if (uint32_t uiRet = CMF_DeleteFile(archive.c_str()))
        Fail(uiRet, "DeleteHistoryBox");
    return CFG_OK;
}

#include "file/operation/operation_file.h"

#include <string>
#include <string_view>

#include "file/configuration_file.h"
#include "file/leftover.h"
#include "file/operation/operation_row.h"
#include "file/operation/operation_step.h"
#include "file/server/backup_server.h"
#include "file/startup/vs_startup_copy.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/database/data_type.h"
#include "platform/system/archive.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup.h"

namespace
{

struct TemporaryFile {
    const char *szName, *szOperation;
};
constexpr TemporaryFile TEMPORARY_FILES[] = {
    {CFG_FILE_RUN2NET_TEXT, "Run2Net"},     {CFG_FILE_RUN2NET_DAT, "Run2Net"},
    {CFG_FILE_START2NET_TEXT, "Start2Net"}, {CFG_FILE_START2NET_DAT, "Start2Net"},
    {CFG_FILE_NET2START_TEXT, "Net2Start"}, {CFG_FILE_NET2START_DAT, "Net2Start"},
    {CFG_FILE_NET2RUN, "Net2Run"},
};

void SetIpv6(CFG_QVCM_TRANSFILE_REC &stRec, const char *szAddress)
{
    CFG_DATATYPE_ENV stEnv;
    CFG_QVOPT_InitDatatypeEnv(&stEnv);
    uint32_t uiLen = 0;
    void *pvValue = nullptr;
    if (SYS_DataType_FormatIn(stEnv.auiWord, PLT_DATA_IPV6, szAddress, &uiLen, &pvValue) == CFG_OK && pvValue &&
        uiLen == sizeof(stRec.aucServIpv6))
        memcpy(stRec.aucServIpv6, pvValue, uiLen);
    if (pvValue)
        SYS_DataTypeFree(pvValue);
}

} // namespace

// ---- The record of a transfer ----------------------------------------------------------------------

void CFG_QVOPT_InitDatatypeEnv(CFG_DATATYPE_ENV *pstEnv)
{
    *pstEnv = {};
    pstEnv->auiWord[0] = 0x20000;
    pstEnv->auiWord[2] = 0x10000;
}

void CFG_QVOPT_InitTransfileRec(CFG_QVCM_TRANSFILE_REC *pstRec, const CFG_QVCM_OPT_ENTRY *pstRow, uint32_t uiDirection,
                                const char *szLocalName, const char *szRemoteName)
{
    *pstRec = {};
    pstRec->uiIndex = pstRow->Index;
    pstRec->uiServIpv4 = pstRow->ServIpAddr;
    pstRec->uiServPort = pstRow->ServPort;
    pstRec->uiSrcIpv4 = pstRow->SrcIpAddr;
    pstRec->uiProtocol = pstRow->Protocol;
    pstRec->uiDirection = uiDirection;
    pstRec->uiIsIpv6 = pstRow->uiServAddrType == CFG_QVCM_ADDR_IPV6;
    if (*pstRow->szServIpv6)
        SetIpv6(*pstRec, pstRow->szServIpv6);
    const bool bFetch = uiDirection == CFG_TRANS_FETCH;
    if (Report(CopyText(pstRec->szSrcFile, bFetch ? szRemoteName : szLocalName), "SourceFile") ||
        Report(CopyText(pstRec->szDstFile, bFetch ? szLocalName : szRemoteName), "DestFile") ||
        Report(CopyField(pstRec->szVpnName, pstRow->VpnName), "VpnName") ||
        Report(CopyField(pstRec->acSourceInf, pstRow->SrcIntf), "strncpy_s acSourceInf") ||
        Report(CopyField(pstRec->acUserName, pstRow->UserName), "strncpy_s acUserName") ||
        Report(CopyField(pstRec->acPasswd, pstRow->PassWd), "strncpy_s acPasswd"))
        return;
    Report(CopyField(pstRec->acUrl, pstRow->acUrl), "acUrl");
}

// ---- Temporary files -------------------------------------------------------------------------------

uint32_t CFG_QVCM_DelTempFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    for (const TemporaryFile &stFile : TEMPORARY_FILES) {
        char szPath[CFG_PATH_LEN] = "";
        uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, stFile.szName, szPath, pstLocal);
        if (uiRet == CFG_OK)
            uiRet = CFG_DeleteFile(szPath, pstLocal);
        CFG_DEBUG("Delete the %s TempFile:%s , Return is: %u \r\n", stFile.szOperation, szPath, uiRet);
    }
    for (const char *szName : {"of.cfg", "of.zip", "of.dat"}) { // saved, and not sent any more
        char szPath[CFG_PATH_LEN] = "";
        if (CFG_MakeRun2NetLocalNamePath(szName, szPath, uiVrID, pstLocal) == CFG_OK)
            CFG_DeleteFile(szPath, pstLocal);
    }
    CFG_ClearSendCliExecTmpFile(uiLrID, uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_GetZftpRootDir(char *szDir, CFG_LOCAL_DATA *)
{
    memcpy(szDir, CFG_ZFTP_DIR, sizeof(CFG_ZFTP_DIR));
    return CFG_OK;
}

std::string_view SuffixOf(std::string_view name)
{
    const size_t ulDot = name.rfind('.');
    return ulDot == name.npos ? std::string_view() : name.substr(ulDot);
}

bool IsDatabaseName(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsDatFile(szName, pstLocal) || CFG_IsDbFile(szName, pstLocal);
}

uint32_t MakeStationPath(const char *szName, char *szPath)
{
    *szPath = '\0';
    const std::string path = std::string(CFG_ZFTP_DIR) + szName;
    if (!PLT_PathIn(path, {CFG_ZFTP_DIR}) || path.size() >= CFG_PATH_LEN)
        return Fail(CFG_ERR_FILENAME_INVALID, "StationPath");
    memcpy(szPath, path.c_str(), path.size() + 1);
    return CFG_OK;
}

uint32_t MakeFolder(const char *szDir)
{
    if (KEL_VFS_IsDirExist(szDir))
        return CFG_OK;
    const uint32_t uiRet = CMF_KEL_VFS_CreateDir(szDir, PLT_MODE_OPEN_FOLDER);
    return uiRet && !KEL_VFS_IsDirExist(szDir) ? Fail(uiRet, "CreateDir") : CFG_OK;
}

uint32_t CFG_CreatTmpZftpDir(CFG_LOCAL_DATA *)
{
    return MakeFolder(CFG_ZFTP_DIR);
}

uint32_t CFG_CreateZftpDirForTmpFile(CFG_LOCAL_DATA *)
{
    return MakeFolder(CFG_ZFTP_ASIDE_DIR);
}

uint32_t CFG_DeleteTmpZftpDir(CFG_LOCAL_DATA *)
{
    DeleteAllLike(std::string(CFG_ZFTP_DIR) + "*");
    return CFG_OK;
}

// ---- Zipped and plain ------------------------------------------------------------------------------

uint32_t CFG_ZipStartupFile(const char *szSource, const char *szDest, CFG_LOCAL_DATA *pstLocal)
{
    TemporaryFolder folder;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTmpDir");
    const std::string plain = folder.Path(CFG_FILE_TEXT);
    if (uint32_t uiRet = CFG_CopyFile(szSource, plain.c_str(), 1, pstLocal)) {
        Fail(uiRet, "CopyFile");
        return CFG_ERR_COPY_MSG_FAILED;
    }
    if (uint32_t uiRet = KEL_Zip(plain.c_str(), plain.c_str(), 0, 1))
        return Fail(uiRet, "KEL_Zip");
    return Report(CFG_MoveFileRobust((plain + ".zip").c_str(), szDest, 1, pstLocal), "MoveFileRobust");
}

uint32_t CFG_UnzipStartupFile(const char *szSource, const char *szDest, CFG_LOCAL_DATA *pstLocal)
{
    TemporaryFolder folder;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTmpDir");
    if (uint32_t uiRet = KEL_Unzip(szSource, folder.Dir(), 0)) {
        Fail(uiRet, "KEL_Unzip");
        return CFG_ERR_FILE_UNZIP_FAIL;
    }
    const std::vector<FolderEntry> texts = FilesLike(folder.Path("*.cfg"));
    if (texts.empty())
        return Fail(CFG_ERR_FILE_UNZIP_FAIL, "FindFirst");
    return Report(CFG_MoveFile(texts.front().path.c_str(), szDest, 1, pstLocal), "MoveFile");
}

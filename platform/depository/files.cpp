// The few files that the service reads and writes itself.
#include "platform/depository/files.h"

#include <atomic>

#include "platform/database/database.h"
#include "platform/depository/change_record.h"
#include "platform/depository/store.h"
#include "platform/helpers/helpers.h"
#include "platform/system/startup_package.h"

using namespace dep;

namespace
{

constexpr uint32_t FILE_MISSING = 0x0080024D;
constexpr uint32_t READ_FAILED = 0x8019003A;
constexpr uint32_t OPEN_TO_WRITE = 28; // a new file, or an old one emptied
constexpr uint32_t ENV_LOGICAL_SYSTEM = 5;

uint32_t OwnFolder(std::string &folder)
{
    uint32_t uiRet = RootPath(folder);
    folder += "/dep/";
    return uiRet ? uiRet : KEL_CreateDir(folder.c_str());
}

uint32_t WriteFile(const std::string &path, std::string_view content)
{
    int32_t iFile = CMF_FOpen(path.c_str(), OPEN_TO_WRITE, nullptr, 0640);
    if (iFile < 0)
        return static_cast<uint32_t>(iFile);
    int32_t iWritten = CMF_FWriteBuf(iFile, content.data(), content.size());
    uint32_t uiRet = CMF_FClose(iFile);
    return iWritten < 0 ? static_cast<uint32_t>(iWritten) : uiRet;
}

} // namespace

uint32_t dep::RootPath(std::string &path)
{
    char acRoot[256];
    uint32_t uiRet = QEB_GetCommonRootPath(acRoot, sizeof(acRoot));
    path = uiRet ? "" : acRoot;
    return uiRet;
}

uint32_t dep::ReadFile(const char *pszPath, std::string &content)
{
    content.clear();
    if (!pszPath)
        return PLT_ERR_NULL;
    if (!KEL_VFS_IsFileExist(pszPath))
        return FILE_MISSING;
    FILE *file = CMF_VFS_FOpen(pszPath, "rb");
    if (!file)
        return READ_FAILED;
    int32_t iRead;
    char acPiece[16384];
    while ((iRead = KEL_VFS_FRead(file, acPiece, sizeof(acPiece))) > 0)
        content.append(acPiece, iRead);
    CMF_VFS_FClose(file);
    return iRead < 0 ? static_cast<uint32_t>(iRead) : PLT_OK;
}

uint32_t dep::ReplaceFile(const char *pszPath, std::string_view content)
{
    static std::atomic<uint32_t> number;
    std::string path;
    if (uint32_t uiRet = OwnFolder(path))
        return uiRet;
    path += std::to_string(++number) + ".tmp";
    uint32_t uiRet = WriteFile(path, content);
    if (uiRet == PLT_OK)
        uiRet = CMF_CopyFileWithFSync(path.c_str(), pszPath);
    CMF_VFS_DeleteFile(path.c_str());
    return uiRet;
}

uint32_t DEP_InitBackDir(CFG_LOCAL_DATA *)
{
    std::string folder;
    if (uint32_t uiRet = OwnFolder(folder))
        return uiRet;
    return CMF_DeleteFile((folder + "*.tmp").c_str());
}

uint32_t DEP_WriteConfigInfoFile(const char *pszLine)
{
    if (!pszLine)
        return PLT_ERR_NULL;
    std::string path;
    if (uint32_t uiRet = RootPath(path))
        return uiRet;
    if (uint32_t uiRet = ReplaceFile((path + "/configinfo.txt").c_str(), pszLine))
        return uiRet;
    Locked lock;
    if (lock)
        lock->uiLocVeriCodeUpdated = 0;
    return PLT_OK;
}

bool DEP_VerifyCfgDBSame(CFG_LOCAL_DATA *pstLocal)
{
    constexpr size_t MODEL_VERSION = 4, BASIC_VERSION = 8, SPECIFICATION_CRC = 260;

    uint32_t uiLsId;
    char acPath[256] = {};
    if (QEB_GetEnvValue(ENV_LOGICAL_SYSTEM, &uiLsId) != PLT_OK ||
        CFG_NextStartUpFile_GetFullPath(uiLsId, 0, acPath, pstLocal) != PLT_OK || !CFG_IsDatFile(acPath, pstLocal))
        return true;
    Description next, running;
    if (next.ReadFile(InnerStartupFile(acPath).Path()) != PLT_OK || running.ReadRunning(uiLsId, 0) != PLT_OK)
        return false;
    return next.Word(MODEL_VERSION) == running.Word(MODEL_VERSION) &&
           next.Word(BASIC_VERSION) == running.Word(BASIC_VERSION) &&
           next.Word(SPECIFICATION_CRC) == running.Word(SPECIFICATION_CRC);
}

bool Dep_IsCkpFileNeedSyncBak(const void *, const char *pszName, uint32_t uiVsId)
{
    char acBelowRoot[256] = {};
    std::string root;
    if (!pszName || RootPath(root) != PLT_OK || CFG_GetCkpFileRelPath(uiVsId, pszName, acBelowRoot, nullptr) != PLT_OK)
        return false;
    return !KEL_VFS_IsFileExist((root + "/" + acBelowRoot).c_str()) &&
           KEL_VFS_IsFileExist((root + "bak/" + acBelowRoot).c_str());
}

// The few files that the service reads and writes itself.
#include "platform/depository/files.h"

#include <algorithm>

#include "platform/database/database.h"
#include "platform/depository/change_record.h"
#include "platform/depository/store.h"
#include "platform/helpers/helpers.h"
#include "platform/system/startup_package.h"

using namespace dep;

namespace
{

// Builds paths below the common root, reads and replaces whole files there, and answers questions
// about startup and checkpoint files. RootPath comes first in most of these paths, and its code
// has to be tested before the path is used. ReadFile and ReplaceFile then move the content. The
// yes-or-no functions have no way to report an error, so each turns a failure into a fixed answer.
uint32_t OwnFolder(std::string &folder)
{
    uint32_t uiRet = RootPath(folder);
    folder += "/dep/";
    return uiRet ? uiRet : KEL_CreateDir(folder.c_str());
}

} // namespace

// After a failure the path is empty. A caller that went on regardless would build
// "/configinfo.txt", a file at the top of the file system.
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
    // Asked separately, so that callers can tell a missing file from one that is there but does
    // not open, which gives PLT_ERR_SHORT_READ.
    if (!KEL_VFS_IsFileExist(pszPath))
        return PLT_ERR_FILE_MISSING;
    FILE *file = CMF_VFS_FOpen(pszPath, "rb");
    if (!file)
        return PLT_ERR_SHORT_READ;
    // The length only saves reallocations, and a negative one counts as 0. The loop below reads
    // until nothing more comes, so the content does not depend on it.
    content.reserve(static_cast<size_t>(std::max<int64_t>(0, KEL_VFS_FileLength(pszPath))));
    int32_t iRead;
    char acPiece[65536];
    while ((iRead = KEL_VFS_FRead(file, acPiece, sizeof(acPiece))) > 0)
        content.append(acPiece, iRead);
    CMF_VFS_FClose(file);
    // 0 is the normal end; a negative result is passed on as the error code, and the content then
    // holds just the pieces read before it.
    return iRead < 0 ? static_cast<uint32_t>(iRead) : PLT_OK;
}

uint32_t dep::ReplaceFile(const char *pszPath, std::string_view content)
{
    // The data pointer of an empty view may be null, so an empty text is handed over instead.
    return PLT_ReplaceFile(pszPath, content.empty() ? "" : content.data(), static_cast<uint32_t>(content.size()));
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
    // The mutex is taken after the file is replaced, so it is not held during the write and the
    // flag stays as it was if that fails. Without the service the line is still written and the
    // result is PLT_OK.
    Locked lock;
    if (lock)
        lock->uiLocVeriCodeUpdated = 0;
    return PLT_OK;
}

// Looks for the text anywhere in the file, not for a whole line: "V1" is also found in "V10". A
// file that cannot be read answers no.
bool PLT_IsInConfigInfoFile(const char *pszLine)
{
    std::string path, content;
    return !RootPath(path) && !ReadFile((path + "/configinfo.txt").c_str(), content) &&
           content.find(pszLine) != content.npos;
}

bool DEP_VerifyCfgDBSame(CFG_LOCAL_DATA *pstLocal)
{
    constexpr size_t MODEL_VERSION = 4, BASIC_VERSION = 8, SPECIFICATION_CRC = 260;

    const uint32_t uiLsId = OwnLogicalSystem();
    char acPath[256] = {};
    if (CFG_NextStartUpFile_GetFullPath(uiLsId, 0, acPath, pstLocal) != PLT_OK || !CFG_IsDatFile(acPath, pstLocal))
        return true;
    // Here the next file is known to be a database, so failing to read either description means
    // no: a match cannot be shown.
    Description next, running;
    if (next.ReadFile(InnerStartupFile(acPath).Path()) != PLT_OK || running.ReadRunning(uiLsId, 0) != PLT_OK)
        return false;
    // 0 in a database that a start has made without another one.
    const uint32_t uiTheirs = next.Word(SPECIFICATION_CRC), uiOurs = running.Word(SPECIFICATION_CRC);
    // Both versions must be equal, even when they are 0. The specification counts only if both
    // sides have one: 0 and 7 fit, 5 and 7 do not.
    return next.Word(MODEL_VERSION) == running.Word(MODEL_VERSION) &&
           next.Word(BASIC_VERSION) == running.Word(BASIC_VERSION) && (!uiTheirs || !uiOurs || uiTheirs == uiOurs);
}

bool Dep_IsCkpFileNeedSyncBak(const void *, const char *pszName, uint32_t uiVsId)
{
    char acBelowRoot[256] = {};
    std::string root;
    // A null name or a path that cannot be built also answers no, so that answer does not prove
    // that the checkpoint's file is there.
    if (!pszName || RootPath(root) != PLT_OK || CFG_GetCkpFileRelPath(uiVsId, pszName, acBelowRoot, nullptr) != PLT_OK)
        return false;
    return !KEL_VFS_IsFileExist((root + "/" + acBelowRoot).c_str()) &&
           KEL_VFS_IsFileExist((root + "bak/" + acBelowRoot).c_str());
}

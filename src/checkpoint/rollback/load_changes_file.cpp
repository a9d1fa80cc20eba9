#include <string>

#include "checkpoint/difference/difference_query.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "frame/failure.h"

namespace
{

constexpr char RESULT[] = ".rslt", DIFFERENCE[] = ".cdf";

} // namespace

uint32_t CFG_DeleteSpecficLoadRollbackChangesFile(uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    const std::string name = std::string(CFG_LOAD_CHANGES_NAME) + "_" + std::to_string(usSessionId);
    CFG_DEBUG("Will delete one sessin load rollback changes rslt file :%s", (name + RESULT).c_str());
    CFG_DeleteCkpMngFile(uiVsId, (name + RESULT).c_str());
    CFG_DEBUG("Will delete one sessin load rollback changes diff file :%s", (name + DIFFERENCE).c_str());
    return CFG_DeleteCkpMngFile(uiVsId, (name + DIFFERENCE).c_str());
}

uint32_t CFG_DeleteAllLoadRollbackChangesFile(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Will delete all load rollback changes file");
    char szDir[256];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szDir, "*", 0)) // a path without a name loses its "/"
        return Fail(uiRet, "GetTarget");
    szDir[strlen(szDir) - 1] = '\0';
    uint32_t uiResult = CFG_OK;
    for (const char *szKind : {RESULT, DIFFERENCE})
        if (uint32_t uiRet = CFG_DeleteCurAndSubDirFile(
                szDir, "VS_*", (std::string(CFG_LOAD_CHANGES_NAME) + "_*" + szKind).c_str(), pstLocal))
            uiResult = uiRet;
    return uiResult;
}

uint32_t CFG_DeleteCurAndSubDirFile(const char *szDir, const char *szSubDirPattern, const char *szFilePattern,
                                    CFG_LOCAL_DATA *)
{
    if (!szDir || !szSubDirPattern || !szFilePattern)
        return CFG_ERR_PARA_NULLPTR;
    if (!*szDir)
        return CFG_OK;
    const std::string dir = szDir;
    Report(CMF_DeleteFile((dir + szFilePattern).c_str()), "DeleteFile");
    KEL_VFS_FIND stFind;
    if (uint32_t uiRet = KEL_VFS_FindFirst((dir + szSubDirPattern).c_str(), &stFind))
        return uiRet == PLT_ERR_NO_FILE ? CFG_OK : Fail(uiRet, "FindFirst");
    do {
        const std::string name = stFind.szName;
        if (name == "." || name == ".." || !KEL_VFS_IsSubdir(&stFind))
            continue;
        Report(CMF_DeleteFile((dir + name + "/" + szFilePattern).c_str()), "DeleteFile");
    } while (KEL_VFS_FindNext(&stFind) == CFG_OK);
    uint32_t uiRet = KEL_VFS_FindClose(&stFind);
    if (uiRet)
        CFG_DEBUG("CFG_DeleteCurAndSubDirFile But FindClose Error ReturnCode = %u \r\n", uiRet);
    return uiRet;
}

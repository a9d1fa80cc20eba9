/*
 * Deletes the result and difference files that loads and rollbacks leave behind, either for one
 * session or for all of them. Names consist of CFG_LOAD_CHANGES_NAME, the session number and an
 * ending; to delete all, a wildcard takes the number's place.
 */
#include <string>

#include "checkpoint/difference/difference_query.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "frame/failure.h"
#include "frame/folder.h"

namespace
{

constexpr char RESULT[] = ".rslt", DIFFERENCE[] = ".cdf";

} // namespace

// For session 7 the names end in "_7.rslt" and "_7.cdf". Only the result for the second file is
// returned.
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
    // Takes off the "*" but keeps the "/" before it, since CFG_DeleteCurAndSubDirFile appends its
    // patterns directly.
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
    // Without a directory the patterns would apply to the current one.
    if (!*szDir)
        return CFG_OK;
    const std::string dir = szDir;
    // Failures are only logged, so one folder can't keep the others from being emptied.
    Report(CMF_DeleteFile((dir + szFilePattern).c_str()), "DeleteFile");
    for (const FolderEntry &folder : FoldersLike(dir + szSubDirPattern))
        Report(CMF_DeleteFile((folder.path + "/" + szFilePattern).c_str()), "DeleteFile");
    return CFG_OK;
}

// When the component writes to the black box beyond the failures that everything reports.
#include "debug/system_box.h"

#include <source_location>
#include <string>

#include "debug/trace/inner_config_trace.h"
#include "debug/trace/mass_log.h"
#include "debug/trace_record.h"
#include "frame/state/local_data.h"
#include "platform/log/box.h"

namespace
{

// A failed inner configuration of this class makes CFG_BakSystemboxToHome write a snapshot and
// copy the box.
constexpr uint32_t CLASS_OF_INTEREST = 0x081305D6;
constexpr uint32_t SNAPSHOT_TYPES[] = {56, 7, 13, 11, 19, 21, 34, 38, 4, 47};
constexpr uint32_t STATE_TYPES[] = {0, 4, 7, 8, 9, 10, 11, 13, 18, 19, 20, 21, 27, 28, 34, 47, 55, 56, 67, 78};
constexpr uint32_t DEADLOOP_TYPES[] = {7, 11, 20, 47, 56, 67}; // records: a display reads what the stuck thread writes
constexpr uint32_t LISTING_SIZE = 10240;

// The same text where operators look and where it survives, with the traces of its code.
template <class... Value>
void Write(const CFG_LOCAL_DATA *pstLocal, uint32_t uiRet, std::source_location at, const char *szFormat,
           Value... value)
{
    char szText[512];
    // Text beyond 511 characters is cut here, so the diagnostic log and the box get the same
    // shortened version.
    snprintf_truncated_s(szText, sizeof(szText), szFormat, value...);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, szText);
    // The text goes in as an argument of "%s" and not as the format, because a path inside it may
    // contain percent signs.
    CMF_WriteBoxOnFailure(at.file_name(), at.line(), at.function_name(), CFG_BOX_MODULE, uiRet, "%s", szText);
    CMF_WriteDebugInfoToBox(uiRet, 0, nullptr);
}

// All that a look at the box after a failed start needs.
void WriteSnapshot(std::source_location at = std::source_location::current())
{
    // Both writes have to stay between enable and disable. Nothing in between returns early, so
    // the sync mode is not left switched on.
    CMF_SystemBoxSyncEnable();
    CMF_WriteBoxOnFailure(at.file_name(), at.line(), at.function_name(), CFG_BOX_MODULE, CFG_OK, "%s", "cfgdataready");
    CMF_WriteDebugInfoToBox(CFG_OK, std::size(SNAPSHOT_TYPES), SNAPSHOT_TYPES);
    CMF_SystemBoxSyncDisable();
}

} // namespace

// Does nothing and returns CFG_OK unless the failure of interest is on record. Otherwise it writes
// the snapshot first, so that the file copied afterwards can contain it, then builds the source
// and target paths and copies. The first step that fails ends the function with its code.
uint32_t CFG_BakSystemboxToHome(CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsSpecifyInnerConfigErrorRecExist())
        return CFG_OK;
    WriteSnapshot();

    char szDir[256] = "", szName[64], szSource[256], szTarget[256] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szDir, sizeof(szDir)))
        return Fail(uiRet, "GetCommonRoot");
    if (const errno_t iRet = strcat_s(szDir, sizeof(szDir), "/var/log"))
        return Fail(static_cast<uint32_t>(iRet), "strcat_s");
    // Rack 1 and location 2 give SystemBoxR1L2.log. Even two ten-digit numbers make only 35
    // characters, so 64 bytes suffice and the result needs no check.
    snprintf(szName, sizeof(szName), "SystemBoxR%uL%u.log", EnvValue(PLT_ENV_RACK), EnvValue(PLT_ENV_LOCATION));
    // This one does need a check: a directory of up to 255 characters plus a slash and the name
    // can exceed szSource, and a cut path would name another file.
    if (snprintf_s(szSource, sizeof(szSource), sizeof(szSource) - 1, "%s/%s", szDir, szName) < 0)
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "BoxPath");
    if (uint32_t uiRet = CFG_MakeStartupFullPath(0, 0, szName, szTarget, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    return Report(CMF_CopyFile(szSource, szTarget), "CopyFile");
}

bool CFG_IsSpecifyInnerConfigErrorRecExist(void)
{
    // Both conditions must hold in the same record; the pointer that the search returns turns into
    // the bool.
    return FindNewest<CFG_INNER_CONFIG_REC>(CFG_DBG_TYPE_INNER_CONFIG, [](const CFG_INNER_CONFIG_REC &stRec) {
        return stRec.ClassId == CLASS_OF_INTEREST && stRec.RetCode != CFG_OK;
    });
}

// ---- A file found no room

uint32_t CFG_DBG_PrintDiskNotFreeDebugInfoToSystemBox(const char *szPath, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DiskNotFree");
    Write(pstLocal, uiRet, std::source_location::current(), "DiskSpaceNotEnough: %s\r\n", szPath);
    const std::string path = szPath;
    const size_t ulSlash = path.rfind('/');
    // The folder is what precedes the last slash: "/a/b.cfg" gives "/a". For "/b.cfg" the slash is
    // at 0, and the minimum length of 1 keeps "/" instead of an empty string. A bare "b.cfg" gives
    // ".".
    const std::string folder = ulSlash == std::string::npos ? "." : path.substr(0, std::max<size_t>(ulSlash, 1));
    // The results of both calls are dropped on purpose of the flow: a listing that fails does not
    // keep the disk size from being written, and the caller still gets CFG_OK.
    CFG_DBG_PrintDirDebugInfoToSystemBox(folder.c_str(), uiRet, pstLocal);
    CFG_DBG_PrintDiskSizeToSystemBox(folder.c_str(), uiRet, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DBG_PrintDirDebugInfoToSystemBox(const char *szDir, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!szDir || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DirInfo");
    // The listing is too large for a modest stack, so it comes from the heap; the Block frees it
    // on each return below.
    const Block<char> listing(NewBlock<char>(pstLocal, LISTING_SIZE));
    if (!listing)
        return Fail(CFG_ERR_MALLOC_FAILED, "DirInfo");
    const auto at = std::source_location::current();
    const uint32_t uiListed = KEL_VFS_Dir(szDir, listing.get(), LISTING_SIZE);
    if (uiListed) {
        // When the listing fails, its own code is logged and returned in place of the caller's
        // uiRet, and the buffer is not printed.
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiListed, "KEL_VFS_Dir return err\r\n");
        CMF_WriteBoxOnFailure(at.file_name(), at.line(), at.function_name(), CFG_BOX_MODULE, uiListed, "%s",
                              "KEL_VFS_Dir return error\r\n");
        CMF_WriteDebugInfoToBox(uiListed, 0, nullptr);
        return uiListed;
    }
    Write(pstLocal, uiRet, at, "\r\nDir : %s\r\nDir Info : \r\n%s\r\n", szDir, listing.get());
    return CFG_OK;
}

uint32_t CFG_DBG_PrintDiskSizeToSystemBox(const char *szDir, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!szDir || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DiskSize");
    const auto at = std::source_location::current();
    uint32_t uiTotal = 0, uiFree = 0;
    const int32_t iRet = P_QEB_DiskUsage(szDir, &uiTotal, &uiFree, 0);
    if (iRet < 0) {
        // Negative values are the errors. They are reported as unsigned codes, so -1 appears as
        // 0xffffffff, and the sizes are not printed.
        const auto uiUsageRet = static_cast<uint32_t>(iRet);
        Fail(uiUsageRet, "GetDiskFreeErr");
        CFG_DEBUG("CMF_IsDiskLow Call  QEB_DISK_USAGE fail. iRet = 0x%08x\r\n", uiUsageRet);
        Write(pstLocal, uiUsageRet, at, "%s", "GetDiskFreeErr \r\n");
        return uiUsageRet;
    }
    Write(pstLocal, uiRet, at, "Disk Is Low : %s \r\nTotal=%u(KB) Free=%u(KB)\r\n", szDir, uiTotal, uiFree);
    return CFG_OK;
}

// ---- When the component hangs

void CFG_DBG_RegDeadloopHook(CFG_LOCAL_DATA *pstLocal)
{
    // A failed registration is reported and otherwise ignored, since the function returns nothing.
    Report(QEB_RegDeadloopInfoHook(pstLocal->ThisCid, CFG_DeadLoopDupInfo), "RegDeadloopInfo");
}

uint32_t CFG_DeadLoopDupInfo(void)
{
    CMF_SystemBoxSyncEnable();
    // Writes records alone, without a line of text before them. The count comes from the array, so
    // a type added to the list is picked up here without another change.
    CMF_WriteDebugInfoToBox(CFG_OK, std::size(DEADLOOP_TYPES), DEADLOOP_TYPES);
    CMF_SystemBoxSyncDisable();
    return CFG_OK;
}

// ---- When a tool asks for it

void WriteStateToBox(std::source_location at)
{
    // The default argument in the header is evaluated where the call stands, so the box names the
    // caller and not this function.
    CMF_WriteBoxOnFailure(at.file_name(), at.line(), at.function_name(), CFG_BOX_MODULE, CFG_OK, "%s",
                          "CMF_DEBUG_WRITE_BOX");
    CMF_WriteDebugInfoToBox(CFG_OK, std::size(STATE_TYPES), STATE_TYPES);
}

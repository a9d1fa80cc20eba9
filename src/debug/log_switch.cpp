#include "debug/log_switch.h"

#include "debug/system_box.h"
#include "frame/failure.h"
#include "platform/log/box.h"

namespace
{

constexpr uint32_t LOG_SWITCH_LINE = 32;

bool bDebugToFile; // the platform's redirection outlives the component

} // namespace

void CFG_Dup2FileByLogSwitch(CFG_LOCAL_DATA *pstLocal)
{
    char szRoot[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN];
    if (QEB_GetCommonRootPath(szRoot, sizeof(szRoot))) {
        CFG_DEBUG("CFG_Dup2FileByLogSwitch: Failed to get the root path.");
        return;
    }
    snprintf_truncated_s(szPath, sizeof(szPath), "%s/%s", szRoot, "var/log/cfglogswitch.gz");
    if (!KEL_VFS_IsFileExist(szPath)) {
        if (bDebugToFile)
            CMF_Dup2File(nullptr);
        bDebugToFile = false;
        CFG_DEBUG("CFG_Dup2FileByLogSwitch: Switch log does not exist.");
        return;
    }
    if (!bDebugToFile) {
        char szLog[CFG_PATH_LEN];
        snprintf_truncated_s(szLog, sizeof(szLog), "%s/%s", szRoot, "var/log/cmf_debug.log");
        bDebugToFile = CMF_Dup2File(szLog) == CFG_OK;
    }
    CFG_DBG_PrintDebugInfoByConfigFile(szPath, pstLocal);
}

void CFG_DBG_PrintDebugInfoByConfigFile(const char *szMarker, CFG_LOCAL_DATA *)
{
    FILE *pFile = CMF_VFS_FOpen(szMarker, "r");
    if (!pFile)
        return;
    char szLine[LOG_SWITCH_LINE];
    uint32_t uiEnd = 0;
    while (!uiEnd && CMF_GetLine(pFile, szLine, sizeof(szLine), &uiEnd) == CFG_OK) {
        if (!strstr(szLine, "CMF_SYSTEMBOX"))
            continue;
        CMF_SystemBoxInit();
        CMF_FormatDebugInfoToBox(CFG_BOX_ALL_STATE);
        CMF_SystemBoxSyncDisable();
    }
    CMF_VFS_FClose(pFile);
}

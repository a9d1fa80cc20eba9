#include "restore/deleted_startup.h"

#include <cstring>

#include "file/startup/choice.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/depository/configuration_file.h"
#include "platform/system/protected_file.h"

// A power cut must leave all of the configuration or none. So what runs is kept in the store until the startup files are
// as they are to be, and from then on the next start goes by them.
uint32_t ReplaceStartupData(const char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t GONE = PLT_FILE_WITH_COPY | PLT_FILE_GONE_FOR_GOOD;
    // Without a file the usual name stays: a save under it takes the deletion back.
    const char *szName = *szFile ? CMF_GetFileNameFromPath(szFile) : CFG_DefStartupNameGet(0, pstLocal);
    char szOldName[CFG_PATH_LEN] = "", szOldPath[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN] = "",
         szDatabase[CFG_PATH_LEN] = "";
    uint32_t uiRet = CFG_GetNextStartupFile(0, 0, szOldName, pstLocal);
    if (!uiRet)
        uiRet = CFG_MakeStartupFullPath(0, 0, szOldName, szOldPath, pstLocal);
    if (!uiRet)
        uiRet = CFG_MakeStartupFullPath(0, 0, szName, szPath, pstLocal);
    if (!uiRet)
        uiRet = CFG_GetRelDBFileFullPathName(szDatabase, pstLocal);
    if (!uiRet)
        uiRet = MoveToStore(pstLocal);
    if (!uiRet)
        SetChoice(0, *szFile ? Choice::NONE : Choice::DELETED, pstLocal); // nobody has chosen the new file
    if (!uiRet)
        uiRet = !*szFile ? PLT_RemoveFile(szPath, GONE)
                         : PLT_CopyOver(szFile, szPath, PLT_FILE_PROTECT | PLT_FILE_WITH_COPY);
    if (!uiRet)
        uiRet = CFG_UpdateNextStartupFile(0, 0, szName, pstLocal);
    if (!uiRet)
        uiRet = PLT_RemoveFile(szDatabase, GONE);
    if (!uiRet)
        uiRet = CFG_SetStartupFileCrcToProfile(0, "", pstLocal);
    if (!uiRet && *szOldName && strcmp(szName, szOldName) != 0)
        uiRet = PLT_RemoveFile(szOldPath, GONE);
    // What remains has no configuration of a virtual system.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (uiRet || stVrCb.uiVrID == 0)
            continue;
        uiRet = CFG_NextStartUpFile_GetFullPath(0, stVrCb.uiVrID, szPath, pstLocal);
        if (!uiRet && *szPath)
            uiRet = CFG_UpdateNextStartupFile(0, stVrCb.uiVrID, "", pstLocal);
        if (!uiRet && *szPath)
            uiRet = PLT_RemoveFile(szPath, GONE);
    }
    if (!uiRet && SavesEachCommit(pstLocal->stPolicy))
        uiRet = CFG_UpdateBaseConfigPointID(0, "configuration deleted", 0, pstLocal);
    return uiRet;
}

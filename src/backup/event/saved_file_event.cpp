// The order is that of a save: files, then the name, then the base of the points. Each object stops
// the event when it fails, so a standby keeps its points until it has the file that holds them.
#include "backup/event/saved_file_event.h"

#include "backup/batch/batch_item.h"
#include "backup/tell_standby.h"
#include "file/configuration_file.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "platform/system/startup.h"
#include "vs/description.h"
#include "vs/waiting_files.h"

namespace
{

struct SavedFiles {
    uint32_t uiVrID;
    const char *szSaved;
    bool bEarlier = false; // from before the standby came: only this file travels, as it is no startup file
};

uint32_t AppendNextStart(CFG_BAK_TRANS *pstTrans, const SavedFiles &stSaved, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[256] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFile(pstLocal->uiLrID, stSaved.uiVrID, szNext, pstLocal))
        return Fail(uiRet, "NextStartup");
    if (*szNext && strcmp(szNext, stSaved.szSaved) != 0)
        if (uint32_t uiRet = AppendStartupFile(pstTrans, stSaved.uiVrID, szNext, CFG_BAK_STOP, pstLocal))
            return uiRet;
    if (uint32_t uiRet = AppendInnerFiles(pstTrans, stSaved.uiVrID, CFG_BAK_STOP, pstLocal))
        return uiRet;
    // Where nothing was saved the board has chosen: what that means to virtual systems is noted with their names.
    const uint32_t uiWhose = stSaved.uiVrID == 0 && !*stSaved.szSaved ? CFG_VS_ALL : stSaved.uiVrID;
    for (CFG_BACKUP_TYPE enType : {CFG_BACKUP_TYPE_CUR_STARTUP, CFG_BACKUP_TYPE_NEXT_STARTUP})
        if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, enType, uiWhose, pstLocal))
            return Fail(uiRet, "StartupRecord");
    if (stSaved.uiVrID != 0)
        return CFG_OK;
    for (CFG_BACKUP_TYPE enType : {CFG_BACKUP_TYPE_CONFIG_POINT, CFG_BACKUP_TYPE_POINT_FLAG})
        if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, enType, 0, pstLocal))
            return Fail(uiRet, "ConfigPoint");
    return CFG_OK;
}

void TellEarlierFiles(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_PATH_LEN] = "";
    CFG_GetNextStartupFile(pstLocal->uiLrID, uiVrID, szNext, pstLocal);
    for (const FolderEntry &file : OtherSavedFiles(pstLocal->uiLrID, uiVrID, szNext, pstLocal)) {
        const SavedFiles stSaved{uiVrID, file.name.c_str(), true};
        TellStandby(CFG_BAKEVT_SAVED_FILES, &stSaved, pstLocal);
    }
}

} // namespace

void TellStandbySavedFiles(uint32_t uiVrID, const char *szSaved, CFG_LOCAL_DATA *pstLocal)
{
    if (StaysLocal("bak saved file", pstLocal))
        return;
    const SavedFiles stSaved{uiVrID, szSaved};
    TellStandby(CFG_BAKEVT_SAVED_FILES, &stSaved, pstLocal);
}

void TellNewStandbySavedFiles(CFG_LOCAL_DATA *pstLocal)
{
    if (StaysLocal("bak saved file", pstLocal))
        return;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (HasOwnFiles(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal))
            TellEarlierFiles(stVrCb.uiVrID, pstLocal);
    for (uint32_t uiVrID : ListWaitingVs(pstLocal))
        TellEarlierFiles(uiVrID, pstLocal);
}

uint32_t CFG_Bakevt_SavedFilesCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstSaved = static_cast<const SavedFiles *>(pvHandle);
    if (!pstSaved)
        return Fail(CFG_ERR_PARA_NULLPTR, "SavedFiles");
    if (pstSaved->bEarlier)
        return AppendStartupFile(pstTrans, pstSaved->uiVrID, pstSaved->szSaved, CFG_BAK_SKIP_ALL, pstLocal,
                                 CFG_BACKUP_TYPE_COPY_COMMFILE);
    if (*pstSaved->szSaved)
        if (uint32_t uiRet = AppendStartupFile(pstTrans, pstSaved->uiVrID, pstSaved->szSaved, CFG_BAK_STOP, pstLocal))
            return uiRet;
    if (HasOwnFiles(pstLocal->uiLrID, pstSaved->uiVrID, pstLocal))
        if (uint32_t uiRet = AppendNextStart(pstTrans, *pstSaved, pstLocal))
            return uiRet;
    return FreezeObjects(*pstTrans, pstLocal); // the next save or choice may come before a long file is out
}

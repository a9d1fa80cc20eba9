#include "vs/waiting_files.h"

#include <algorithm>
#include <string>

#include "checkpoint/file_name.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/helpers/startup_profile.h"
#include "platform/system/startup.h"
#include "restore/class_restore.h"
#include "restore/dcn.h"
#include "vs/description.h"
#include "vs/held_file.h"
#include "vs/home_folder.h"
#include "vs/life_cycle.h"

namespace
{

constexpr char KEY[] = "files of others wait";

bool DidWait()
{
    char szWait[8] = "";
    CFG_GetValueFromProfile(CFG_FILE_PROFILE, PLT_STARTUP_SECTION, KEY, szWait, sizeof(szWait));
    return *szWait == '1';
}

std::string NameOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_FILE_NAME_LEN] = "";
    return CFG_GetVsStartupName(uiVrID, szName, sizeof(szName), pstLocal) == CFG_OK ? szName : "";
}

// Of systems that are not there. A section without a name leads to no folder.
std::vector<uint32_t> SectionsOfOthers(CFG_LOCAL_DATA *pstLocal)
{
    std::vector<uint32_t> all;
    for (uint32_t uiVrID = 0; CFG_GetNextVsStartupKey(uiVrID, &uiVrID, pstLocal) == CFG_OK;)
        if (!CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal) && !NameOf(uiVrID, pstLocal).empty())
            all.push_back(uiVrID);
    return all;
}

} // namespace

bool MayForgetOtherVs(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->DcnStartupMode != CFG_DCN_PROTECT && // the next start has them again
           !DoFilesWait(pstLocal);
}

void ForgetOtherVs(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->uiVsMode != 1 || CMF_IsSmallSysStartUp() || !MayForgetOtherVs(pstLocal))
        return;
    CFG_ClearCrapVsCkpDir(pstLocal);
    CFG_VsHomeDirDelete(nullptr, pstLocal);
}

bool DoFilesWait(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stRestore.usStartupType & CFG_STARTUP_TYPE_OTHER;
}

void NoteWaitingFiles(bool bWait, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t &usType = pstLocal->stRestore.usStartupType;
    usType = static_cast<uint16_t>((usType & ~CFG_STARTUP_TYPE_OTHER) | (bWait ? CFG_STARTUP_TYPE_OTHER : 0));
    if (bWait != DidWait())
        Report(CFG_WriteProfileString(CFG_FILE_PROFILE, PLT_STARTUP_SECTION, KEY, bWait ? "\"1\"" : "\"0\""),
               "WaitingFiles");
}

void NoteWaitingFilesOfStart(CFG_LOCAL_DATA *pstLocal)
{
    NoteWaitingFiles((DoFilesWait(pstLocal) || DidWait()) &&
                         (HasFoldersOfOtherVs(pstLocal) || !SectionsOfOthers(pstLocal).empty()),
                     pstLocal);
    if (IsActiveBoard(pstLocal) && pstLocal->DcnStartupMode != CFG_DCN_PROTECT)
        for (uint32_t uiVrID : ListWaitingVs(pstLocal))
            ForgetChoiceOfBoard(uiVrID);
}

std::vector<uint32_t> ListWaitingVs(CFG_LOCAL_DATA *pstLocal)
{
    return MayForgetOtherVs(pstLocal) ? std::vector<uint32_t>{} : SectionsOfOthers(pstLocal);
}

void ForgetWaitingVsBut(const std::vector<uint32_t> &kept, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t uiVrID : SectionsOfOthers(pstLocal)) {
        if (std::ranges::find(kept, uiVrID) != kept.end())
            continue;
        char szHome[CFG_PATH_LEN] = "", szCheckpoints[CFG_PATH_LEN] = "";
        if (CFG_MakeStartupFullPath(pstLocal->uiLrID, uiVrID, "", szHome, pstLocal) == CFG_OK &&
            CFG_GetTargetCkpMngFileFullPath(szCheckpoints, "", uiVrID) == CFG_OK) {
            DeleteDirInBothAreas(szHome, pstLocal);
            DeleteDirInBothAreas(szCheckpoints, pstLocal);
            CFG_VsHomeDirCreateForAllVs(pstLocal); // a new one may have the name, and its files come behind this
        }
        Report(CFG_DeleteVsStartupKey(uiVrID, pstLocal), "WaitingVs");
    }
}

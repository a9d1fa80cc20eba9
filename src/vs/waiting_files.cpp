#include "vs/waiting_files.h"

#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/helpers/startup_profile.h"
#include "platform/system/startup.h"
#include "restore/class_restore.h"
#include "restore/dcn.h"
#include "vs/description.h"
#include "vs/home_folder.h"

namespace
{

constexpr char KEY[] = "files of others wait";

bool DidWait()
{
    char szWait[8] = "";
    CFG_GetValueFromProfile(CFG_FILE_PROFILE, PLT_STARTUP_SECTION, KEY, szWait, sizeof(szWait));
    return *szWait == '1';
}

} // namespace

bool MayForgetOtherVs(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->DcnStartupMode != CFG_DCN_PROTECT && !DoFilesWait(pstLocal); // the next start has them again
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
    NoteWaitingFiles((DoFilesWait(pstLocal) || DidWait()) && HasFoldersOfOtherVs(pstLocal), pstLocal);
}

std::vector<uint32_t> ListWaitingVs(CFG_LOCAL_DATA *pstLocal)
{
    std::vector<uint32_t> all;
    for (uint32_t uiVrID = 0; CFG_GetNextVsStartupKey(uiVrID, &uiVrID, pstLocal) == CFG_OK;)
        if (!MayForgetOtherVs(pstLocal) && !CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal))
            all.push_back(uiVrID);
    return all;
}

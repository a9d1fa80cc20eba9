/*
 * Decides whether the saved files of absent virtual systems are kept or deleted, and finds the
 * startup section of one that returns. The checks read a bit in usStartupType, and the startup
 * profile holds the same answer as a digit. NoteWaitingFilesAtStartBegin sets both before the
 * virtual systems are there, and NoteWaitingFilesAtStartEnd settles them once it shows who is
 * still absent. The sections in the startup profile serve as the list of candidates, and deleting
 * one there ends the wait for that virtual system.
 */
#include "vs/waiting_files.h"

#include <algorithm>
#include <string>
#include <tuple>

#include "checkpoint/file_name.h"
#include "file/configuration_file.h"
#include "file/extra_info.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/helpers/startup_profile.h"
#include "platform/system/clock.h"
#include "platform/system/startup.h"
#include "restore/class_restore.h"
#include "restore/dcn.h"
#include "vs/birth.h"
#include "vs/description.h"
#include "vs/home_folder.h"
#include "vs/life_cycle.h"

namespace
{

constexpr char KEY[] = "files of others wait";

enum class Wait : char { NO = '0', YES = '1', OTHER_START = '2' }; // 2: the start from another configuration runs

// The result of the call is not looked at: the buffer starts empty, and anything but '1' or '2' at
// its front counts as NO.
Wait ReadWait()
{
    char szWait[8] = "";
    CFG_GetValueFromProfile(CFG_FILE_PROFILE, PLT_STARTUP_SECTION, KEY, szWait, sizeof(szWait));
    return *szWait == '1' || *szWait == '2' ? static_cast<Wait>(*szWait) : Wait::NO;
}

void WriteWait(Wait enWait)
{
    // The digit is written in quotes but looked for in first place by ReadWait, which counts on
    // the profile call to take them off.
    const char szWait[] = {'"', static_cast<char>(enWait), '"', '\0'};
    if (enWait != ReadWait())
        Report(CFG_WriteProfileString(CFG_FILE_PROFILE, PLT_STARTUP_SECTION, KEY, szWait), "WaitingFiles");
}

std::string NameOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_FILE_NAME_LEN] = "";
    return CFG_GetVsStartupName(uiVrID, szName, sizeof(szName), pstLocal) == CFG_OK ? szName : "";
}

// A section without a name is left out: it leads to no folder.
std::vector<uint32_t> AbsentVsWithSection(CFG_LOCAL_DATA *pstLocal)
{
    // Collected before anything is done with them, so that DeleteWaitingVsExcept can delete
    // sections without disturbing this walk.
    std::vector<uint32_t> all;
    for (uint32_t uiVrID = 0; CFG_GetNextVsStartupKey(uiVrID, &uiVrID, pstLocal) == CFG_OK;)
        if (!CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal) && !NameOf(uiVrID, pstLocal).empty())
            all.push_back(uiVrID);
    return all;
}

bool HasStartupFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szFile[CFG_FILE_NAME_LEN] = "";
    return CFG_GetVsNextStartupFile(uiVrID, szFile, pstLocal) == CFG_OK && *szFile;
}

constexpr uint64_t SECOND_MS = 1000;

// When the next startup file of the board was saved, to the second; 0: the file does not say so.
uint64_t TimeOfStartupFile(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    CFG_EXTRA_INFO stInfo;
    uint64_t ullSaved = 0;
    // Each step needs what the one before has filled in, so the order matters. A year of 0 counts
    // as no time at all.
    const bool bKnown = CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, 0, szPath, pstLocal) == CFG_OK && *szPath &&
                        CFG_GetExtraInfoFromConfigurationFile(szPath, &stInfo, pstLocal) == CFG_OK &&
                        stInfo.stSave.usYear && KEL_SystimeMsSince1970(&stInfo.stSave, &ullSaved) == PLT_OK;
    return bKnown ? ullSaved : 0;
}

} // namespace

bool MayDeleteFilesOfAbsentVs(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->DcnStartupMode != CFG_DCN_PROTECT && // the next start has all virtual systems again
           !DoFilesOfAbsentVsWait(pstLocal);
}

void DeleteFilesOfAbsentVs(CFG_LOCAL_DATA *pstLocal)
{
    // The permission is asked for here as well, so a caller need not do it first.
    if (pstLocal->uiVsMode != 1 || CMF_IsSmallSysStartUp() || !MayDeleteFilesOfAbsentVs(pstLocal))
        return;
    CFG_ClearCrapVsCkpDir(pstLocal);
    CFG_VsHomeDirDelete(nullptr, pstLocal);
}

bool DoFilesOfAbsentVsWait(const CFG_LOCAL_DATA *pstLocal)
{
    // Reads the bit and not the profile, so the answer depends on NoteWaitingFilesAtStartBegin or
    // SetFilesOfAbsentVsWait having run.
    return pstLocal->stRestore.usStartupType & CFG_STARTUP_TYPE_OTHER;
}

void NoteWaitingFilesAtStartBegin(bool bOther, CFG_LOCAL_DATA *pstLocal)
{
    const Wait enWait = ReadWait();
    // OTHER_START in the profile means that such a start was cut off, so this one goes on as its
    // continuation. A plain YES is left for NoteWaitingFilesAtStartEnd to read.
    if (!bOther && enWait != Wait::OTHER_START)
        return;
    pstLocal->stRestore.usStartupType |= CFG_STARTUP_TYPE_OTHER;
    if (enWait != Wait::NO || !AbsentVsWithSection(pstLocal).empty()) // at this moment every virtual system is absent
        WriteWait(Wait::OTHER_START);
}

void SetFilesOfAbsentVsWait(bool bWait, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t &usType = pstLocal->stRestore.usStartupType;
    // The other bits of the type stay: 0x0103 becomes 0x0003 when bWait is false.
    usType = static_cast<uint16_t>((usType & ~CFG_STARTUP_TYPE_OTHER) | (bWait ? CFG_STARTUP_TYPE_OTHER : 0));
    WriteWait(bWait ? Wait::YES : Wait::NO);
}

void NoteWaitingFilesAtStartEnd(CFG_LOCAL_DATA *pstLocal)
{
    // Waiting goes on if it was noted before and something is left to wait for. Folders and
    // sections are looked at separately, as either may remain without the other.
    SetFilesOfAbsentVsWait((DoFilesOfAbsentVsWait(pstLocal) || ReadWait() != Wait::NO) &&
                               (HasFoldersOfAbsentVs(pstLocal) || !AbsentVsWithSection(pstLocal).empty()),
                           pstLocal);
}

std::vector<uint32_t> ListWaitingVs(CFG_LOCAL_DATA *pstLocal)
{
    return MayDeleteFilesOfAbsentVs(pstLocal) ? std::vector<uint32_t>{} : AbsentVsWithSection(pstLocal);
}

uint32_t FindWaitingVs(uint32_t uiVrID, const std::string &name, CFG_LOCAL_DATA *pstLocal)
{
    const bool bOther = IsActiveBoard(pstLocal) && DoFilesOfAbsentVsWait(pstLocal);
    if (!bOther && NameOf(uiVrID, pstLocal) == name)
        return uiVrID;
    std::vector<uint32_t> all;
    for (uint32_t uiWho = 0; CFG_GetNextVsStartupKey(uiWho, &uiWho, pstLocal) == CFG_OK;)
        if (uiWho % PLT_VS_ASIDE == uiVrID && NameOf(uiWho, pstLocal) == name)
            all.push_back(uiWho);
    if (all.empty() || all == std::vector{uiVrID})
        return uiVrID;
    // Without a start from another configuration the limit is the largest number, which rules out
    // no birth below.
    const uint64_t ullUntil = bOther ? TimeOfStartupFile(pstLocal) : UINT64_MAX;
    if (bOther) // those that had stepped aside before the startup file was saved are not in that file
        std::erase_if(all, [&](uint32_t uiWho) {
            const uint64_t ullAside = CFG_VsAsideSince(uiWho);
            return ullAside && ullAside <= ullUntil;
        });
    if (all.empty())
        return uiVrID;
    // Compares birth, then startup file, then the unchanged number. A birth after the startup file
    // was saved counts as 0, below an unknown one. Whole seconds are compared because the file's
    // time has no finer part: with a limit of 5000, births of 4200, 5900 and 6100 give 4201, 5901
    // and 0, so 5900 wins.
    return *std::ranges::max_element(all, {}, [&](uint32_t uiWho) {
        const uint64_t ullBirth = BirthOfVs(uiWho); // 0, not known, counts as the oldest
        return std::tuple(ullBirth / SECOND_MS <= ullUntil / SECOND_MS ? ullBirth + 1 : 0,
                          HasStartupFile(uiWho, pstLocal), uiWho == uiVrID);
    });
}

void DeleteWaitingVsExcept(const std::vector<uint32_t> &kept, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t uiVrID : AbsentVsWithSection(pstLocal)) {
        if (std::ranges::find(kept, uiVrID) != kept.end())
            continue;
        char szHome[CFG_PATH_LEN] = "", szCheckpoints[CFG_PATH_LEN] = "";
        // Both paths must be known before either folder is deleted.
        if (CFG_MakeStartupFullPath(pstLocal->uiLrID, uiVrID, "", szHome, pstLocal) == CFG_OK &&
            CFG_GetTargetCkpMngFileFullPath(szCheckpoints, "", uiVrID) == CFG_OK) {
            DeleteDirInBothAreas(szHome, pstLocal);
            DeleteDirInBothAreas(szCheckpoints, pstLocal);
            CFG_VsHomeDirCreateForAllVs(pstLocal); // a new virtual system may have the name, and needs the folder
        }
        Report(CFG_DeleteVsStartupKey(uiVrID, pstLocal), "WaitingVs");
    }
}

void SetFilesOfEarlierVsAside(uint32_t uiVrID, const char *szName, uint64_t ullBirth, CFG_LOCAL_DATA *pstLocal)
{
    // Report hands the error on, so when the earlier files cannot step aside, their birth and
    // section are not overwritten below.
    if (CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal) || !IsOtherBirth(uiVrID, ullBirth) ||
        Report(CFG_MakeRoomForVs(uiVrID, szName, 0, pstLocal), "RoomForVs"))
        return;
    Report(SetBirthOfVs(uiVrID, ullBirth), "BirthOfVs");
    Report(CFG_NewVsStartupKey(uiVrID, szName, pstLocal), "NewVsStartupKey");
}

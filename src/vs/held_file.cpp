#include "vs/held_file.h"

#include <string>

#include "file/configuration_file.h"
#include "file/startup/point_base.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/config_policy.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "vs/description.h"
#include "vs/reset.h"

namespace
{

constexpr char KEY[] = "held startup file";

struct Held {
    uint32_t uiCrc = 0;   // of the startup file
    uint32_t uiSince = 0; // flow identifier from which on the database holds the file
    uint32_t uiCode = 0;  // of NOT_IN_CHOSEN: the code of the chosen database; 0: the board has chosen a text
    HeldFile enHow = HeldFile::NO;
};

bool Load(uint32_t uiVrID, Held &stHeld)
{
    uint32_t uiHow = 0;
    if (sscanf(ReadHeldFileNote(uiVrID).szText, "%x %u %u %u", &stHeld.uiCrc, &stHeld.uiSince, &stHeld.uiCode,
               &uiHow) != 4)
        return false;
    stHeld.enHow = static_cast<HeldFile>(uiHow);
    return stHeld.enHow <= HeldFile::NOT_IN_CHOSEN;
}

void Store(uint32_t uiVrID, const Held &stHeld)
{
    HeldFileNote stNote;
    snprintf(stNote.szText, sizeof(stNote.szText), "%08x %u %u %u", stHeld.uiCrc, stHeld.uiSince, stHeld.uiCode,
             static_cast<uint32_t>(stHeld.enHow));
    WriteHeldFileNote(uiVrID, stNote);
}

// The check sum of the file, and the flow identifier of the running database.
bool ReadPresent(uint32_t uiVrID, const char *szPath, Held &stNow, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[256] = "";
    if (!szPath && (CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, uiVrID, szNext, pstLocal) || !*szNext))
        return false;
    return CFG_CalculateFileCRCCode(szPath ? szPath : szNext, &stNow.uiCrc, pstLocal) == CFG_OK &&
           CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &stNow.uiSince, nullptr, pstLocal) == CFG_OK;
}

void StorePresent(uint32_t uiVrID, HeldFile enHow, CFG_LOCAL_DATA *pstLocal)
{
    if (Held stNow{.enHow = enHow}; ReadPresent(uiVrID, nullptr, stNow, pstLocal))
        Store(uiVrID, stNow);
}

bool HasOwnFile(uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal)
{
    return uiVrID && DEP_VsModeGet(pstLocal->uiLrID, uiVrID) == CFG_VS_MODE_DETACHED;
}

bool IsToReplay(uint32_t uiVrID)
{
    Held stHeld;
    return Load(uiVrID, stHeld) && stHeld.enHow == HeldFile::TO_REPLAY;
}

// Whether the board has started from the chosen database that lacks the commits of the virtual system. The code tells
// that, and flow identifiers do not: they are used again after an upgrade or a start from an older file.
bool RunsChosenDatabase(const Held &stHeld, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFlowId = 0, uiCode = 0;
    char szPath[CFG_PATH_LEN] = "";
    if (stHeld.enHow != HeldFile::NOT_IN_CHOSEN || CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, nullptr, &uiCode, pstLocal))
        return false;
    // A start with the management network alone clears the code in the running database. The file has it still.
    if (!uiCode && FindStartupDatabase(szPath, pstLocal))
        Report(CFG_GetVerifyInfoFromFile(szPath, &uiFlowId, &uiCode, pstLocal), "GetVerifyInfo");
    return uiCode && uiCode == stHeld.uiCode;
}

// Whether the start has taken back, or will take back, what the virtual system ran before a choice.
bool IsBehindChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    Held stHeld;
    return Load(uiVrID, stHeld) && (stHeld.enHow == HeldFile::TO_REPLAY || RunsChosenDatabase(stHeld, pstLocal));
}

// The startup file is what the virtual system runs.
void StoreRunningFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    StorePresent(uiVrID, IsOtherStartChosen(pstLocal) ? HeldFile::TO_REPLAY : HeldFile::AS_IT_IS, pstLocal);
}

// The records of saved files have numbers from before the upgrade. Only the startup file that is the running
// configuration can get a new one.
void RenumberRecords(uint32_t uiVrID, uint32_t uiConfigId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    char szNext[CFG_FILE_NAME_LEN] = "";
    CFG_CFGFILE_REC stRec{};
    const bool bRuns = CFG_VsConfigIsSame2NextStartup(uiLrID, uiVrID, pstLocal) &&
                       CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal) == CFG_OK &&
                       CFG_GetCfgFileRecord(uiLrID, uiVrID, pstLocal, szNext, &stRec) == CFG_OK;
    CFG_ClearVsCfgFileRecord(uiLrID, uiVrID, pstLocal);
    stRec.uiConfigID = uiConfigId;
    if (bRuns)
        Report(CFG_InsertCfgFileRecord(&stRec, pstLocal, uiLrID, uiVrID), "InsertCfgFile");
}

} // namespace

HeldFile IsFileHeld(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT)
        return HeldFile::NO; // a start from text begins with an empty database
    Held stHeld, stNow;
    if (!Load(uiVrID, stHeld) || !ReadPresent(uiVrID, szPath, stNow, pstLocal) || stNow.uiCrc != stHeld.uiCrc)
        return HeldFile::NO;
    if (stHeld.enHow == HeldFile::NOT_IN_CHOSEN)
        return RunsChosenDatabase(stHeld, pstLocal) ? HeldFile::NOT_IN_CHOSEN : HeldFile::WITH_CHANGES;
    return stHeld.enHow == HeldFile::TO_REPLAY || stNow.uiSince >= stHeld.uiSince ? stHeld.enHow : HeldFile::NO;
}

bool HasMoreThanItsFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return HasOwnFile(uiVrID, pstLocal) && DEP_VsConfigIDGet(pstLocal->uiLrID, uiVrID) != 0 &&
           !CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal) && !IsToReplay(uiVrID);
}

// ---- The events ---------------------------------------------------------------------------------

void UpdateHeldFileOnSave(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (HasOwnFile(uiVrID, pstLocal) && CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal))
        StoreRunningFile(uiVrID, pstLocal);
}

void UpdateHeldFileOnCommit(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!HasOwnFile(uiVrID, pstLocal))
        return;
    // A replay commits the file command by command. A start that is cut off in between replays the file again.
    if (DEP_VsResetModeGet(pstLocal->uiLrID, uiVrID) == CFG_VS_RESET_REPLACE)
        StorePresent(uiVrID, HeldFile::TO_REPLAY, pstLocal);
    else if (CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal) || IsBehindChoice(uiVrID, pstLocal))
        StorePresent(uiVrID, HeldFile::WITH_CHANGES, pstLocal);
}

void UpdateHeldFileOnChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!HasOwnFile(uiVrID, pstLocal))
        return;
    if (CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal))
        StoreRunningFile(uiVrID, pstLocal);
    else
        StorePresent(uiVrID, HeldFile::TO_REPLAY, pstLocal);
}

void UpdateHeldFilesOnBoardChoice(uint32_t uiBase, uint32_t uiCode, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        Held stHeld;
        if (!HasOwnFile(stVrCb.uiVrID, pstLocal) || !Load(stVrCb.uiVrID, stHeld))
            continue;
        const bool bNotInChosen = stHeld.enHow == HeldFile::NOT_IN_CHOSEN;
        if (uiBase && bNotInChosen)
            stHeld.uiSince = uiBase, stHeld.enHow = HeldFile::WITH_CHANGES;
        else if (!uiBase && stHeld.enHow == HeldFile::AS_IT_IS)
            stHeld.enHow = HeldFile::TO_REPLAY;
        else if (!uiBase && (bNotInChosen || stHeld.enHow == HeldFile::WITH_CHANGES))
            stHeld.uiCode = uiCode, stHeld.enHow = HeldFile::NOT_IN_CHOSEN;
        Store(stVrCb.uiVrID, stHeld);
    }
}

// A later choice brings the virtual system back from another database. Whether that holds the file, its check sum
// tells.
void UpdateHeldFileOnStartWithoutVs(uint32_t uiVrID)
{
    if (Held stHeld; Load(uiVrID, stHeld) && stHeld.enHow == HeldFile::NOT_IN_CHOSEN)
        ForgetHeldFile(uiVrID);
}

void ForgetHeldFile(uint32_t uiVrID)
{
    WriteHeldFileNote(uiVrID, {});
}

void RenumberHeldFiles(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.uiVrID && !HasOwnFile(stVrCb.uiVrID, pstLocal))
            continue;
        if (Held stHeld; stVrCb.uiVrID && Load(stVrCb.uiVrID, stHeld)) {
            stHeld.uiSince = uiFlowId;
            Store(stVrCb.uiVrID, stHeld);
        }
        RenumberRecords(stVrCb.uiVrID, uiFlowId, pstLocal);
    }
}

// ---- The note as text ---------------------------------------------------------------------------

HeldFileNote ReadHeldFileNote(uint32_t uiVrID)
{
    HeldFileNote stNote{};
    const uint32_t uiRet = CFG_GetValueFromProfile(CFG_FILE_PROFILE, ProfileSectionOf(uiVrID).c_str(), KEY,
                                                   stNote.szText, sizeof(stNote.szText));
    return uiRet ? HeldFileNote{} : stNote;
}

void WriteHeldFileNote(uint32_t uiVrID, const HeldFileNote &stNote)
{
    const std::string text(stNote.szText, strnlen(stNote.szText, sizeof(stNote.szText) - 1));
    if (text.find_first_not_of("0123456789abcdef ") == text.npos && text != ReadHeldFileNote(uiVrID).szText)
        Report(
            CFG_WriteProfileString(CFG_FILE_PROFILE, ProfileSectionOf(uiVrID).c_str(), KEY, ('"' + text + '"').c_str()),
            "HeldFile");
}

#include "vs/held_file.h"

#include <cinttypes>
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
#include "platform/system/clock.h"
#include "vs/description.h"
#include "vs/reset.h"

namespace
{

constexpr char KEY[] = "held startup file";

struct Held {
    uint32_t uiCrc = 0;
    // A flow identifier. Of NOT_IN_CHOSEN the chosen database's code: flow identifiers do not tell there, as they are used
    // again after an upgrade or a start from an older file.
    uint32_t uiSince = 0;
    HeldFile enHow = HeldFile::NO;
    uint64_t ullBirth = 0; // tells the virtual system from others of its number and name; 0: it is not known
};

// It goes with the virtual system.
std::string SectionOf(uint32_t uiVrID)
{
    return "VS_" + std::to_string(uiVrID);
}

// Whether there is one. The birth was added later.
bool Parse(const HeldFileNote &stText, Held &stHeld)
{
    uint32_t uiHow = 0;
    if (sscanf(stText.szText, "%x %u %u %" SCNu64, &stHeld.uiCrc, &stHeld.uiSince, &uiHow, &stHeld.ullBirth) < 3)
        return false;
    stHeld.enHow = static_cast<HeldFile>(uiHow);
    return true;
}

bool Load(uint32_t uiVrID, Held &stHeld)
{
    return Parse(ReadHeldFileNote(uiVrID), stHeld);
}

void Store(uint32_t uiVrID, const Held &stHeld)
{
    HeldFileNote stText;
    snprintf(stText.szText, sizeof(stText.szText), "%08x %u %u %" PRIu64, stHeld.uiCrc, stHeld.uiSince,
             static_cast<uint32_t>(stHeld.enHow), stHeld.ullBirth);
    TakeHeldFileNote(uiVrID, stText);
}

uint64_t BirthIn(const HeldFileNote &stText)
{
    Held stHeld;
    return Parse(stText, stHeld) ? stHeld.ullBirth : 0;
}

// The file's check sum, and the running database's flow identifier.
bool ReadPresent(uint32_t uiVrID, const char *szPath, Held &stNow, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[256] = "";
    if (!szPath && (CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, uiVrID, szNext, pstLocal) || !*szNext))
        return false;
    return CFG_CalculateFileCRCCode(szPath ? szPath : szNext, &stNow.uiCrc, pstLocal) == CFG_OK &&
           CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &stNow.uiSince, nullptr, pstLocal) == CFG_OK;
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

// The board has started from the database of the file that was chosen.
bool RunsChosen(const Held &stHeld, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFlowId = 0, uiCode = 0;
    char szPath[CFG_PATH_LEN] = "";
    if (stHeld.enHow != HeldFile::NOT_IN_CHOSEN || CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, nullptr, &uiCode, pstLocal))
        return false;
    if (!uiCode && FindStartupDatabase(szPath, pstLocal)) // it was taken away with all but the management network
        Report(CFG_GetVerifyInfoFromFile(szPath, &uiFlowId, &uiCode, pstLocal), "GetVerifyInfo");
    return uiCode && uiCode == stHeld.uiSince;
}

bool IsBehindChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    Held stHeld;
    return Load(uiVrID, stHeld) && (stHeld.enHow == HeldFile::TO_REPLAY || RunsChosen(stHeld, pstLocal));
}

void Write(uint32_t uiVrID, HeldFile enHow, CFG_LOCAL_DATA *pstLocal)
{
    if (Held stNow{.enHow = enHow}; ReadPresent(uiVrID, nullptr, stNow, pstLocal)) {
        stNow.ullBirth = BirthOfVs(uiVrID);
        Store(uiVrID, stNow);
    }
}

// The file is the running configuration. Where the next start loads another one's database, that does not hold it, and
// their flow identifiers tell nothing: there may be an upgrade between them.
HeldFile HowHeld(CFG_LOCAL_DATA *pstLocal)
{
    return IsOtherStartChosen(pstLocal) ? HeldFile::TO_REPLAY : HeldFile::AS_IT_IS;
}

// Only the file that is the running configuration has a number that still tells something.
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

bool MayBeFileOfVs(uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return !HasOwnFile(uiVrID, pstLocal) || (!CFG_IsDatFile(szName, pstLocal) && !CFG_IsDbFile(szName, pstLocal));
}

void NoteHeldFile(uint32_t uiVrID, HeldFile enHow, CFG_LOCAL_DATA *pstLocal)
{
    if (!HasOwnFile(uiVrID, pstLocal))
        return;
    // The file takes the place of what ran, command by command. A start in the midst of that begins again.
    if (enHow == HeldFile::WITH_CHANGES && DEP_VsResetModeGet(pstLocal->uiLrID, uiVrID) == CFG_VS_RESET_REPLACE)
        return Write(uiVrID, HeldFile::TO_REPLAY, pstLocal);
    // A commit behind the choice of an older file is the last word.
    if (CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal) ||
        (enHow == HeldFile::WITH_CHANGES && IsBehindChoice(uiVrID, pstLocal)))
        Write(uiVrID, enHow == HeldFile::AS_IT_IS ? HowHeld(pstLocal) : enHow, pstLocal);
}

void NoteChosenFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (HasOwnFile(uiVrID, pstLocal))
        Write(uiVrID,
              CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal) ? HowHeld(pstLocal)
                                                                                 : HeldFile::TO_REPLAY,
              pstLocal);
}

void HeldFilesFollowChoice(uint32_t uiBase, uint32_t uiCode, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        Held stHeld;
        if (!HasOwnFile(stVrCb.uiVrID, pstLocal) || !Load(stVrCb.uiVrID, stHeld))
            continue;
        const bool bIsOther = stHeld.enHow == HeldFile::NOT_IN_CHOSEN;
        if (uiBase) {
            if (bIsOther)
                stHeld.uiSince = uiBase, stHeld.enHow = HeldFile::WITH_CHANGES;
        } else if (stHeld.enHow == HeldFile::AS_IT_IS) {
            stHeld.enHow = HeldFile::TO_REPLAY;
        } else if (bIsOther || stHeld.enHow == HeldFile::WITH_CHANGES) {
            stHeld.uiSince = uiCode, stHeld.enHow = HeldFile::NOT_IN_CHOSEN;
        }
        Store(stVrCb.uiVrID, stHeld);
    }
}

void ForgetChoiceOfBoard(uint32_t uiVrID)
{
    if (Held stHeld; Load(uiVrID, stHeld) && stHeld.enHow == HeldFile::NOT_IN_CHOSEN)
        ForgetHeldFile(uiVrID);
}

void RenumberHeldFiles(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.uiVrID && !HasOwnFile(stVrCb.uiVrID, pstLocal))
            continue;
        if (Held stHeld; stVrCb.uiVrID && Load(stVrCb.uiVrID, stHeld) && stHeld.enHow != HeldFile::NOT_IN_CHOSEN) {
            stHeld.uiSince = uiFlowId;
            Store(stVrCb.uiVrID, stHeld);
        }
        RenumberRecords(stVrCb.uiVrID, uiFlowId, pstLocal);
    }
}

void ForgetHeldFile(uint32_t uiVrID)
{
    if (const HeldFileNote stNote = ReadHeldFileNote(uiVrID); *stNote.szText)
        Store(uiVrID, {.ullBirth = BirthIn(stNote)});
}

void NoteBirthOfVs(uint32_t uiVrID)
{
    Store(uiVrID, {.enHow = HeldFile::NO, .ullBirth = PLT_WallMs()});
}

bool IsOfOtherVs(const HeldFileNote &stNote, uint32_t uiVrID)
{
    const uint64_t ullBirth = BirthIn(stNote), ullOwn = BirthOfVs(uiVrID);
    return ullBirth && ullOwn && ullBirth != ullOwn;
}

uint64_t BirthOfVs(uint32_t uiVrID)
{
    return BirthIn(ReadHeldFileNote(uiVrID));
}

HeldFileNote ReadHeldFileNote(uint32_t uiVrID)
{
    HeldFileNote stNote{};
    const uint32_t uiRet =
        CFG_GetValueFromProfile(CFG_FILE_PROFILE, SectionOf(uiVrID).c_str(), KEY, stNote.szText, sizeof(stNote.szText));
    return uiRet ? HeldFileNote{} : stNote;
}

void TakeHeldFileNote(uint32_t uiVrID, const HeldFileNote &stNote)
{
    const std::string text(stNote.szText, strnlen(stNote.szText, sizeof(stNote.szText) - 1));
    if (text.find_first_not_of("0123456789abcdef ") == text.npos && text != ReadHeldFileNote(uiVrID).szText)
        Report(CFG_WriteProfileString(CFG_FILE_PROFILE, SectionOf(uiVrID).c_str(), KEY, ('"' + text + '"').c_str()),
               "HeldFile");
}

bool HasMoreThanItsFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return HasOwnFile(uiVrID, pstLocal) && DEP_VsConfigIDGet(pstLocal->uiLrID, uiVrID) != 0 &&
           !CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal) && !IsToReplay(uiVrID);
}

HeldFile IsFileHeld(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT)
        return HeldFile::NO; // a start from text begins with an empty database
    Held stHeld, stNow;
    if (!Load(uiVrID, stHeld) || !ReadPresent(uiVrID, szPath, stNow, pstLocal) || stNow.uiCrc != stHeld.uiCrc)
        return HeldFile::NO;
    if (stHeld.enHow == HeldFile::NOT_IN_CHOSEN)
        return RunsChosen(stHeld, pstLocal) ? HeldFile::NOT_IN_CHOSEN : HeldFile::WITH_CHANGES;
    if (stHeld.enHow == HeldFile::TO_REPLAY)
        return HeldFile::TO_REPLAY;
    return stNow.uiSince >= stHeld.uiSince && stHeld.enHow < HeldFile::NOT_IN_CHOSEN ? stHeld.enHow : HeldFile::NO;
}

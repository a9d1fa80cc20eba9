#include "vs/held_file.h"

#include <cinttypes>
#include <string>

#include "file/configuration_file.h"
#include "file/save/own_save.h"
#include "file/startup/choice.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/config_policy.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "platform/helpers/startup_profile.h"
#include "platform/model/point.h"
#include "restore/dcn.h"
#include "vs/description.h"
#include "vs/life_cycle.h"
#include "vs/reset.h"

namespace
{

constexpr char KEY[] = "held startup file";

// The note is "check sum, how". Older software wrote "check sum, since, code, how", and before that "check sum, since, how"
// with the time at which the virtual system was made, or without.
HeldFile Load(uint32_t uiVrID, uint32_t &uiCrc)
{
    constexpr uint64_t MOST = 4; // it had one more, for a file with changes
    uint64_t aullWord[3]{};
    const int iWords = sscanf(ReadHeldFileNote(uiVrID).szText, "%x %" SCNu64 " %" SCNu64 " %" SCNu64, &uiCrc,
                              &aullWord[0], &aullWord[1], &aullWord[2]) -
                       1;
    const bool bMadeAt = iWords == 3 && (aullWord[2] > MOST || (aullWord[2] == 0 && aullWord[1]));
    const uint64_t ullHow = iWords < 1 ? 0 : aullWord[bMadeAt ? 1 : iWords - 1];
    return ullHow == MOST ? HeldFile::WITH_CHANGES : ullHow < MOST ? static_cast<HeldFile>(ullHow) : HeldFile::NO;
}

bool ReadCrc(uint32_t uiVrID, const char *szPath, uint32_t &uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[256] = "";
    if (!szPath && (CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, uiVrID, szNext, pstLocal) || !*szNext))
        return false;
    return CFG_CalculateFileCRCCode(szPath ? szPath : szNext, &uiCrc, pstLocal) == CFG_OK;
}

void Write(uint32_t uiVrID, uint32_t uiCrc, HeldFile enHow)
{
    HeldFileNote stNote;
    snprintf(stNote.szText, sizeof(stNote.szText), "%08x %u", uiCrc, static_cast<uint32_t>(enHow));
    WriteHeldFileNote(uiVrID, stNote);
}

void Store(uint32_t uiVrID, HeldFile enHow, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCrc = 0;
    if (!RunsProtected(pstLocal) && ReadCrc(uiVrID, nullptr, uiCrc, pstLocal)) // else the next start has it all again
        Write(uiVrID, uiCrc, enHow);
}

bool HasOwnFile(uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal)
{
    return uiVrID && DEP_VsModeGet(pstLocal->uiLrID, uiVrID) == CFG_VS_MODE_DETACHED;
}

bool IsToReplay(uint32_t uiVrID)
{
    uint32_t uiCrc = 0;
    return Load(uiVrID, uiCrc) == HeldFile::TO_REPLAY;
}

// What this start could not read waits for the next one, and the notes are about that. They stay until what runs has
// taken its place.
bool AreNotesOfWhatWaits(const CFG_LOCAL_DATA *pstLocal)
{
    return PLT_DmDoPointsWait() && IsActiveBoard(pstLocal);
}

// The records of saved files have numbers from before the upgrade. Only the startup file that is the running
// configuration can get a new one. The other board's numbers may be the same by chance, so for the board itself that is
// one into which the upgrade has saved.
void RenumberRecords(uint32_t uiVrID, uint32_t uiConfigId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    char szNext[CFG_FILE_NAME_LEN] = "";
    CFG_CFGFILE_REC stRec{};
    const bool bRuns = (uiVrID || KeepsStartupFileUpToDate(0, pstLocal)) &&
                       CFG_VsConfigIsSame2NextStartup(uiLrID, uiVrID, pstLocal) &&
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
    uint32_t uiHeld = 0, uiNow = 0;
    const HeldFile enHow = Load(uiVrID, uiHeld);
    return ReadCrc(uiVrID, szPath, uiNow, pstLocal) && uiNow == uiHeld ? enHow : HeldFile::NO;
}

bool HasMoreThanItsFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return HasOwnFile(uiVrID, pstLocal) && DEP_VsConfigIDGet(pstLocal->uiLrID, uiVrID) != 0 &&
           !CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal) && !IsToReplay(uiVrID);
}

// ---- The events ---------------------------------------------------------------------------------

void UpdateHeldFileOnEndOfReplay(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (HasOwnFile(uiVrID, pstLocal) && !AreNotesOfWhatWaits(pstLocal) &&
        CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal))
        Store(uiVrID, HeldFile::AS_IT_IS, pstLocal);
}

// It comes command by command. A start that is cut off in between replays the file again.
void UpdateHeldFileOnReplay(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (HasOwnFile(uiVrID, pstLocal) && !AreNotesOfWhatWaits(pstLocal))
        Store(uiVrID, HeldFile::TO_REPLAY, pstLocal);
}

void UpdateHeldFileOnCommit(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (HasOwnFile(uiVrID, pstLocal) && DEP_VsResetModeGet(pstLocal->uiLrID, uiVrID) != CFG_VS_RESET_REPLACE &&
        !AreNotesOfWhatWaits(pstLocal) &&
        (CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal) ||
         (IsToReplay(uiVrID) && ChoiceOf(uiVrID, pstLocal) != Choice::CHOSEN)))
        Store(uiVrID, HeldFile::WITH_CHANGES, pstLocal);
}

void UpdateHeldFileOnChoice(uint32_t uiVrID, bool bRuns, CFG_LOCAL_DATA *pstLocal)
{
    if (!HasOwnFile(uiVrID, pstLocal))
        return;
    HeldFile enHow = bRuns ? HeldFile::WITH_CHANGES : HeldFile::TO_REPLAY;
    if (CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal))
        enHow = HeldFile::AS_IT_IS;
    Store(uiVrID, AreNotesOfWhatWaits(pstLocal) ? HeldFile::TO_REPLAY : enHow, pstLocal);
}

void UpdateHeldFilesOnNewBase(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (DEP_VsResetModeGet(stVrCb.uiLrID, stVrCb.uiVrID) == CFG_VS_RESET_REPLACE)
            UpdateHeldFileOnReplay(stVrCb.uiVrID, pstLocal);
        else if (DEP_VsStateGet(stVrCb.uiLrID, stVrCb.uiVrID) == CFG_VS_RUNNING)
            UpdateHeldFileOnChoice(stVrCb.uiVrID, ChoiceOf(stVrCb.uiVrID, pstLocal) != Choice::CHOSEN, pstLocal);
}

void ForgetHeldFile(uint32_t uiVrID)
{
    WriteHeldFileNote(uiVrID, {});
}

void ReplayHeldFiles(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCrc = 0;
    for (uint32_t uiVrID = 0; CFG_GetNextVsStartupKey(uiVrID, &uiVrID, pstLocal) == CFG_OK;)
        if (Load(uiVrID, uiCrc) != HeldFile::NO)
            Write(uiVrID, uiCrc, HeldFile::TO_REPLAY);
}

void RenumberSavedFiles(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (!stVrCb.uiVrID || HasOwnFile(stVrCb.uiVrID, pstLocal))
            RenumberRecords(stVrCb.uiVrID, uiFlowId, pstLocal);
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

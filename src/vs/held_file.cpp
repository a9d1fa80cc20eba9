#include "vs/held_file.h"

#include <string>

#include "file/configuration_file.h"
#include "file/startup/point_base.h"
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

namespace
{

constexpr char KEY[] = "held startup file";

// It goes with the virtual system.
std::string SectionOf(uint32_t uiVrID)
{
    return "VS_" + std::to_string(uiVrID);
}

bool ReadPresent(uint32_t uiVrID, const char *szPath, uint32_t &uiCrc, uint32_t &uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[256] = "";
    if (!szPath && (CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, uiVrID, szNext, pstLocal) || !*szNext))
        return false;
    return CFG_CalculateFileCRCCode(szPath ? szPath : szNext, &uiCrc, pstLocal) == CFG_OK &&
           CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &uiFlowId, nullptr, pstLocal) == CFG_OK;
}

bool HasOwnFile(uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal)
{
    return uiVrID && DEP_VsModeGet(pstLocal->uiLrID, uiVrID) == CFG_VS_MODE_DETACHED;
}

// When the virtual system was made; 0: it is not known.
uint32_t BirthIn(const HeldFileNote &stNote)
{
    uint32_t uiBirth = 0;
    return sscanf(stNote.szText, "%*x %*u %*u %u", &uiBirth) == 1 ? uiBirth : 0;
}

void Store(uint32_t uiVrID, uint32_t uiCrc, uint32_t uiFlowId, uint32_t uiHow, uint32_t uiBirth)
{
    HeldFileNote stNote;
    snprintf(stNote.szText, sizeof(stNote.szText), "%08x %u %u %u", uiCrc, uiFlowId, uiHow, uiBirth);
    TakeHeldFileNote(uiVrID, stNote);
}
void Store(uint32_t uiVrID, uint32_t uiCrc, uint32_t uiFlowId, uint32_t uiHow)
{
    Store(uiVrID, uiCrc, uiFlowId, uiHow, BirthIn(ReadHeldFileNote(uiVrID)));
}

bool Load(uint32_t uiVrID, uint32_t &uiCrc, uint32_t &uiFlowId, uint32_t &uiHow)
{
    return sscanf(ReadHeldFileNote(uiVrID).szText, "%x %u %u", &uiCrc, &uiFlowId, &uiHow) == 3;
}

bool IsToReplay(uint32_t uiVrID)
{
    uint32_t uiCrc = 0, uiFlowId = 0, uiHow = 0;
    return Load(uiVrID, uiCrc, uiFlowId, uiHow) && uiHow == static_cast<uint32_t>(HeldFile::TO_REPLAY);
}

void Write(uint32_t uiVrID, HeldFile enHow, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCrc = 0, uiFlowId = 0;
    if (ReadPresent(uiVrID, nullptr, uiCrc, uiFlowId, pstLocal))
        Store(uiVrID, uiCrc, uiFlowId, static_cast<uint32_t>(enHow));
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

const char *DefaultStartupFileOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const char *szUsual = pstLocal->stPolicy.szDefStartupFile;
    return MayBeFileOfVs(uiVrID, szUsual, pstLocal) ? szUsual : CFG_FILE_ZIP;
}

void NoteHeldFile(uint32_t uiVrID, HeldFile enHow, CFG_LOCAL_DATA *pstLocal)
{
    if (!HasOwnFile(uiVrID, pstLocal))
        return;
    // A commit behind the choice of an older file is the last word.
    if (CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal) ||
        (enHow == HeldFile::WITH_CHANGES && IsToReplay(uiVrID)))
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

void ReplayHeldFiles(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (uint32_t uiCrc = 0, uiSince = 0, uiHow = 0; HasOwnFile(stVrCb.uiVrID, pstLocal) &&
                                                        Load(stVrCb.uiVrID, uiCrc, uiSince, uiHow) &&
                                                        uiHow == static_cast<uint32_t>(HeldFile::AS_IT_IS))
            Store(stVrCb.uiVrID, uiCrc, uiSince, static_cast<uint32_t>(HeldFile::TO_REPLAY));
}

void RenumberHeldFiles(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (!HasOwnFile(stVrCb.uiVrID, pstLocal))
            continue;
        if (uint32_t uiCrc = 0, uiSince = 0, uiHow = 0; Load(stVrCb.uiVrID, uiCrc, uiSince, uiHow))
            Store(stVrCb.uiVrID, uiCrc, uiFlowId, uiHow);
        RenumberRecords(stVrCb.uiVrID, uiFlowId, pstLocal);
    }
}

void NoteBirthOfVs(uint32_t uiVrID)
{
    Store(uiVrID, 0, 0, static_cast<uint32_t>(HeldFile::NO), static_cast<uint32_t>(PLT_WallMs() / 1000));
}

bool IsOfOtherVs(const HeldFileNote &stNote, uint32_t uiVrID)
{
    const uint32_t uiBirth = BirthIn(stNote), uiOwn = BirthIn(ReadHeldFileNote(uiVrID));
    return uiBirth && uiOwn && uiBirth != uiOwn;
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
    uint32_t uiHeldCrc = 0, uiSince = 0, uiHow = 0, uiCrc = 0, uiFlowId = 0;
    if (!Load(uiVrID, uiHeldCrc, uiSince, uiHow) || !ReadPresent(uiVrID, szPath, uiCrc, uiFlowId, pstLocal) ||
        uiCrc != uiHeldCrc || uiFlowId < uiSince)
        return HeldFile::NO;
    return uiHow <= static_cast<uint32_t>(HeldFile::TO_REPLAY) ? static_cast<HeldFile>(uiHow) : HeldFile::NO;
}

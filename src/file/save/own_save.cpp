#include "file/save/own_save.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "commit/trial/testrun.h"
#include "file/configuration_file.h"
#include "file/inner_transaction.h"
#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_action.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/helpers/chosen_start.h"
#include "platform/helpers/comparison.h"
#include "platform/helpers/startup_profile.h"
#include "platform/model/point.h"
#include "platform/system/startup.h"
#include "query/action.h"
#include "restore/dcn.h"
#include "restore/source/chain.h"
#include "vs/description.h"

namespace
{

constexpr char KEY[] = "startup choice";
constexpr std::string_view WORDS[] = {"", "chosen", "committed", "deleted"}; // by Choice

uint32_t DomainOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return uiVrID && CFG_VsModeGet(pstLocal->uiLrID, uiVrID, pstLocal) == CFG_VS_MODE_ATTACHED ? 0 : uiVrID;
}

// What has no startup file, and is to have one, is saved into the usual one.
bool LacksStartupFile(uint32_t uiVrID, Choice enChoice, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_FILE_NAME_LEN] = "";
    return enChoice == Choice::NONE && CFG_GetNextStartupFile(pstLocal->uiLrID, uiVrID, szNext, pstLocal) == CFG_OK &&
           !*szNext;
}

} // namespace

// ---- The note -----------------------------------------------------------------------------------

Choice ChoiceOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szWord[16] = "";
    if (CFG_GetValueFromProfile(CFG_FILE_PROFILE, ProfileSectionOf(DomainOf(uiVrID, pstLocal)).c_str(), KEY, szWord,
                                sizeof(szWord)))
        return Choice::NONE;
    const auto pstWord = std::ranges::find(WORDS, std::string_view(szWord));
    return pstWord == std::end(WORDS) ? Choice::NONE : static_cast<Choice>(pstWord - WORDS);
}

void SetChoice(uint32_t uiVrID, Choice enChoice, CFG_LOCAL_DATA *pstLocal)
{
    if (ChoiceOf(uiVrID, pstLocal) == enChoice)
        return;
    const std::string word = '"' + std::string(WORDS[static_cast<size_t>(enChoice)]) + '"';
    Report(CFG_WriteProfileString(CFG_FILE_PROFILE, ProfileSectionOf(DomainOf(uiVrID, pstLocal)).c_str(), KEY,
                                  word.c_str()),
           "StartupChoice");
}

void NoteChoice(uint32_t uiVrID, bool bOfWhatRuns, CFG_LOCAL_DATA *pstLocal)
{
    SetChoice(uiVrID, bOfWhatRuns ? Choice::NONE : Choice::CHOSEN, pstLocal);
}

void UpdateChoiceOnSave(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (IsNextStartupPath(pstLocal->uiLrID, uiVrID, szPath, pstLocal))
        SetChoice(uiVrID, Choice::NONE, pstLocal);
}

void NoteCommitBehindChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (ChoiceOf(uiVrID, pstLocal) == Choice::CHOSEN)
        SetChoice(uiVrID, Choice::COMMITTED, pstLocal);
}

void UpdateChoiceOnStart(uint32_t uiVrID, bool bReplayed, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!pstVrCb || (!bReplayed && pstVrCb->LsState == CFG_LS_BUILDRUN)) // the replay is still to come
        return;
    const uint8_t ucResult = pstVrCb->stRecover.ucResult;
    const bool bTaken = IsDatabaseType(pstVrCb->uiRestoreType) || ucResult == CFG_RECOVER_OK ||
                        ucResult == CFG_RECOVER_NONE; // no file was chosen
    // Commits behind a choice come from the store, or from the database of an upgrade.
    const Choice enChoice = ChoiceOf(uiVrID, pstLocal);
    const bool bCommits = !bReplayed && (HasStore(pstLocal) || IsUpgrading(pstLocal) || RPM_IsOnIssuStat());
    if (bTaken && (enChoice == Choice::CHOSEN || (enChoice == Choice::COMMITTED && !bCommits)))
        SetChoice(uiVrID, Choice::NONE, pstLocal);
}

// ---- What is saved -----------------------------------------------------------------------------------

OwnSave WhatToSave(uint32_t uiVrID, bool bForCommits, CFG_LOCAL_DATA *pstLocal)
{
    const Choice enChoice = ChoiceOf(uiVrID, pstLocal);
    if (enChoice == Choice::CHOSEN)
        return OwnSave::NOTHING;
    if (!SavesEachCommit(pstLocal->stPolicy))
        return OwnSave::FILE;
    if (DomainOf(uiVrID, pstLocal))
        return enChoice == Choice::NONE ? OwnSave::FILE : OwnSave::NOTHING;
    const bool bStore =
        enChoice == Choice::COMMITTED ||
        (bForCommits && !LacksStartupFile(uiVrID, enChoice, pstLocal) && !CFG_IsNextStartupCfgMode(pstLocal));
    return bStore ? OwnSave::STORE : OwnSave::FILE;
}

bool IsOwnFile(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const Choice enChoice = ChoiceOf(uiVrID, pstLocal);
    return (enChoice == Choice::NONE || !SavesEachCommit(pstLocal->stPolicy)) && enChoice != Choice::CHOSEN &&
           (IsNextStartupPath(pstLocal->uiLrID, uiVrID, szPath, pstLocal) ||
            LacksStartupFile(uiVrID, enChoice, pstLocal));
}

bool HasPointsToStore(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiLast = 0;
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    return uiLast > uiBase || !DoesNextStartContinue(pstLocal);
}

bool IsSaveWorthwhile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const OwnSave enWhat = WhatToSave(uiVrID, false, pstLocal);
    if (enWhat == OwnSave::FILE)
        return !CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal);
    return enWhat == OwnSave::STORE && HasPointsToStore(pstLocal);
}

// ---- Commits ------------------------------------------------------------------------------------

void KeepCommits(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t uiDomain : {uiVrID, 0u})
        NoteCommitBehindChoice(uiDomain, pstLocal);
    // In an upgrade, and on a protected board, commits are not to outlast the next start.
    const bool bMay = DEP_GetCanSaveConfigPointFlag() || pstLocal->DcnStartupMode == CFG_DCN_DELETE;
    if (SavesEachCommit(pstLocal->stPolicy) && bMay && !DoesNextStartContinue(pstLocal) && WriteStore(pstLocal))
        PLT_DmMissCommit();
}

// A start by the text alone gives no more than the startup file has.
static void SaveForTextStart(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t PAUSE_TICKS = 12; // a minute between two attempts
    uint8_t &ucPause = pstLocal->stFile.stWaitingCommits.ucPause;
    if (ucPause) {
        --ucPause;
    } else if (CFG_IsNextStartupCfgMode(pstLocal) && WhatToSave(0, true, pstLocal) == OwnSave::FILE &&
               IsSaveWorthwhile(0, pstLocal)) {
        ucPause = PAUSE_TICKS;
        SaveCommits(pstLocal);
    }
}

void KeepMissedCommits(CFG_LOCAL_DATA *pstLocal)
{
    SaveForTextStart(pstLocal);
    uint32_t uiBase = 0, uiLast = 0;
    if (!SavesEachCommit(pstLocal->stPolicy) || TrialStateOf(0, pstLocal) ||
        CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal) != PLT_ERR_POINT_DAMAGED)
        return;
    KeepCommits(0, pstLocal);
    TellStandbyOfStore(pstLocal);
}

void SaveCommits(CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, 0, pstLocal);
    if (!pstAutoSave || TrialStateOf(0, pstLocal))
        return;
    pstAutoSave->uiSaveType = CFG_AUTOSAVE_START_ALL_VS;
    Report(CFG_StartAutoSaveMtnTrans(pstAutoSave, &CFG_SAVE_COMMITS, pstLocal), "SaveCommits");
}

void TakeAsStartupFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    constexpr InnerRequest REQUEST{
        CFG_SUB_TRANS_SET_STARTUP, CFG_SUB_SET_STARTUP_MS, CFG_ACTION_SET_STARTUP, 7, "SETSTARTUP", "ACTIONSETSTARTUP"};
    CFG_SET_STARTUP_REC stRec{.ucByOperation = CFG_STARTUP_BY_BOARD};
    if (ChoiceOf(uiVrID, pstLocal) == Choice::CHOSEN ||
        CFG_GetNextStartupFile(pstLocal->uiLrID, uiVrID, stRec.szFileName, pstLocal) || *stRec.szFileName ||
        CopyText(stRec.szFileName, CFG_DefStartupNameGet(uiVrID, pstLocal)))
        return;
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    Report(StartInner(REQUEST, nullptr, &stRec, sizeof(stRec), uiVrID, &pstSub, pstLocal), "TakeAsStartupFile");
}

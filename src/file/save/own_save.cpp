#include "file/save/own_save.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "backup/tell_standby.h"
#include "commit/commit_response.h"
#include "commit/trial/testrun.h"
#include "file/configuration_file.h"
#include "file/inner_transaction.h"
#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/startup/point_base.h"
#include "file/startup/startup_action.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/app_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/helpers/chosen_start.h"
#include "platform/helpers/comparison.h"
#include "platform/helpers/startup_profile.h"
#include "platform/model/point.h"
#include "platform/system/startup.h"
#include "query/action.h"
#include "restore/source/chain.h"
#include "vs/description.h"

namespace
{

constexpr char KEY[] = "startup choice";
constexpr std::string_view WORDS[] = {"", "chosen", "committed", "deleted"}; // by Choice

constexpr uint32_t LONGEST_WAIT_MS = 2 * CFG_SUB_SAVE_MS; // for a save that runs already, and the next one
constexpr uint8_t PAUSE_TICKS = 12;                       // a minute between two attempts

uint32_t DomainOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return uiVrID && CFG_VsModeGet(pstLocal->uiLrID, uiVrID, pstLocal) == CFG_VS_MODE_ATTACHED ? 0 : uiVrID;
}

// ---- Commits that wait, and their answers

// Null while the component ends.
CFG_AUTOSAVE_CB *BlockOfBoard(CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetAutoSaveCB(pstLocal->uiLrID, 0, pstLocal);
}

// Whether another save, the fill of a standby or a take-over is under way. A save of the commits can begin soon after.
bool IsSaveBlockedForNow(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_AUTOSAVE_CB *pstAutoSave = BlockOfBoard(pstLocal);
    return pstAutoSave && (!pstAutoSave->bFinished || IsBatchRunning(pstLocal->stBackupCb) ||
                           pstLocal->DbmsState != CFG_PARTNER_DATA_READY);
}

void SendAnswer(void *pvAnswer, DMS_MSG **, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRsp = static_cast<DMS_MSG *>(pvAnswer);
    SendCommitRsp(CfgiHead(pstRsp)->uiSenderId, pstLocal->ThisCid, pstRsp, pstLocal);
}

void OnUsualFileChosen(void *, DMS_MSG **, uint32_t, CFG_LOCAL_DATA *pstLocal);

bool IsToBeSavedSoon(CFG_LOCAL_DATA *pstLocal)
{
    bool bSoon = IsSaveBlockedForNow(pstLocal);
    for (const CFG_SUB_TRANS_CTX &stStep : ListOf<CFG_SUB_TRANS_CTX>(pstLocal->stSubTransList))
        bSoon = bSoon || stStep.pfnEnd == OnUsualFileChosen;
    return bSoon && !DoesNextStartContinue(pstLocal);
}

void AnswerSavedCommits(CFG_LOCAL_DATA *pstLocal)
{
    if (IsToBeSavedSoon(pstLocal))
        return;
    for (CFG_SUB_TRANS_CTX &stStep : ListOf<CFG_SUB_TRANS_CTX>(pstLocal->stSubTransList))
        if (stStep.pfnEnd == SendAnswer)
            CFG_DestroySubTransMsgContext(&stStep, CFG_OK, pstLocal);
}

// The usual file is the startup file now. It lacks what was committed while it was being saved and chosen.
void OnUsualFileChosen(void *, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (uiRet == CFG_OK && SavesEachCommit(pstLocal->stPolicy) && !DoesNextStartContinue(pstLocal))
        SaveCommits(pstLocal);
    AnswerSavedCommits(pstLocal);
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
    if (uiVrID == 0)
        SetCommitsWait(false, pstLocal);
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

bool IsStartedBesideFile(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    return FindStartupDatabase(szPath, pstLocal) && PLT_IsDbSavedAlone(szPath);
}

void UpdateChoiceOnStart(uint32_t uiVrID, bool bReplayed, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!pstVrCb || (!bReplayed && pstVrCb->LsState == CFG_LS_BUILDRUN)) // the replay is still to come
        return;
    const uint8_t ucResult = pstVrCb->stRecover.ucResult;
    const bool bTaken = IsDatabaseType(pstVrCb->uiRestoreType) || ucResult == CFG_RECOVER_OK ||
                        ucResult == CFG_RECOVER_NONE; // no file was chosen
    // Commits behind a choice come from a database beside the file, or from that of an upgrade.
    const Choice enChoice = ChoiceOf(uiVrID, pstLocal);
    const bool bCommits = !bReplayed && (IsStartedBesideFile(pstLocal) || IsUpgrading(pstLocal) || RPM_IsOnIssuStat());
    if (bTaken && (enChoice == Choice::CHOSEN || (enChoice == Choice::COMMITTED && !bCommits)))
        SetChoice(uiVrID, Choice::NONE, pstLocal);
}

void UpdateChoiceOnCommit(uint32_t uiVrID, bool bTrial, CFG_LOCAL_DATA *pstLocal)
{
    if (bTrial || SavesEachCommit(pstLocal->stPolicy))
        return;
    for (uint32_t uiDomain : {uiVrID, 0u})
        NoteCommitBehindChoice(uiDomain, pstLocal);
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
    const bool bLeast = bForCommits || enChoice == Choice::COMMITTED;
    return bLeast && HasNextStartText(pstLocal) ? OwnSave::DATABASE : OwnSave::FILE;
}

bool IsSaveWorthwhile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const OwnSave enWhat = WhatToSave(uiVrID, false, pstLocal);
    if (enWhat == OwnSave::FILE)
        return !CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, uiVrID, pstLocal);
    uint32_t uiBase = 0, uiLast = 0;
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    return enWhat == OwnSave::DATABASE && (uiLast > uiBase || !DoesNextStartContinue(pstLocal));
}

// ---- Commits that wait --------------------------------------------------------------------------

bool NoteCommitsToSave(CFG_LOCAL_DATA *pstLocal)
{
    if (TrialStateOf(0, pstLocal))
        return false;
    UpdateChoiceOnCommit(0, false, pstLocal);
    if (!SavesEachCommit(pstLocal->stPolicy) || DoesNextStartContinue(pstLocal))
        return true;
    SetCommitsWait(true, pstLocal);
    TellStandby(CFG_BAKEVT_POINT_FLAG, nullptr, pstLocal);
    return true;
}

void SetCommitsWait(bool bWait, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stFile.stWaitingCommits.bWait = bWait;
    if (bWait)
        NoteCommitBehindChoice(0, pstLocal);
}

void SaveCommits(CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave = BlockOfBoard(pstLocal);
    if (!pstAutoSave || !NoteCommitsToSave(pstLocal))
        return;
    CFG_WAITING_COMMITS &stWaiting = pstLocal->stFile.stWaitingCommits;
    stWaiting.bSinceSave = !pstAutoSave->bFinished; // a save that runs already may lack the commits
    stWaiting.ucPause = IsSaveBlockedForNow(pstLocal) ? 0 : PAUSE_TICKS;
    pstAutoSave->uiSaveType = CFG_AUTOSAVE_START_ALL_VS;
    Report(CFG_StartAutoSaveMtnTrans(pstAutoSave, &CFG_SAVE_COMMITS, pstLocal), "SaveCommits");
}

void SaveWaitingCommits(CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAITING_COMMITS &stWaiting = pstLocal->stFile.stWaitingCommits;
    if (!stWaiting.bWait)
        return;
    if (DoesNextStartContinue(pstLocal))
        stWaiting.bWait = false;
    else if (IsSaveBlockedForNow(pstLocal))
        stWaiting.ucPause = 0;
    else if (stWaiting.ucPause)
        --stWaiting.ucPause;
    else
        SaveCommits(pstLocal);
    AnswerSavedCommits(pstLocal);
}

void SaveMissedCommits(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAITING_COMMITS &stWaiting = pstLocal->stFile.stWaitingCommits;
    // A save that has not helped is not repeated at once. A board that takes over is busy for a few ticks only.
    stWaiting.ucPause = uiRet == CFG_ERR_SYSTEM_BUSY ? 0 : PAUSE_TICKS;
    if (std::exchange(stWaiting.bSinceSave, false) && uiRet == CFG_OK && !DoesNextStartContinue(pstLocal))
        SaveCommits(pstLocal);
    AnswerSavedCommits(pstLocal);
}

void AnswerWhenSaved(DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0;
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (!*ppstRsp || !IsToBeSavedSoon(pstLocal) || CFG_AllocMsgTransID(pstLocal, &uiTransNo) ||
        CFG_CreateSubTransMsgContext(nullptr, CFG_SUB_TRANS_AUTOSAVE, uiTransNo, LONGEST_WAIT_MS, &pstSub, pstLocal))
        return;
    pstSub->pvPrivate = std::exchange(*ppstRsp, nullptr);
    pstSub->pfnEnd = SendAnswer;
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
    if (StartInner(REQUEST, nullptr, &stRec, sizeof(stRec), uiVrID, &pstSub, pstLocal) == CFG_OK && uiVrID == 0)
        pstSub->pfnEnd = OnUsualFileChosen;
}

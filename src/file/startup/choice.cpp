/*
 * Keeps a one-word note for each configuration domain in the startup profile and moves it from
 * state to state as files are chosen, saved, committed behind or started from. ChoiceOf and
 * SetChoice do the reading and writing, and both map the virtual system to its domain first, so
 * attached systems share the note of system 0. The event functions go through these two and test
 * the present state where a change depends on it.
 */
#include "file/startup/choice.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "file/configuration_file.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/helpers/startup_profile.h"
#include "platform/system/startup.h"
#include "restore/source/chain.h"
#include "vs/description.h"
#include "vs/held_file.h"

namespace
{

constexpr char KEY[] = "startup choice";
// The position of a word is the value of its Choice, so the two lists must be changed together. A
// word may have at most 15 characters, or it won't fit ChoiceOf's buffer.
constexpr std::string_view WORDS[] = {"", "chosen", "committed", "deleted"}; // by Choice

} // namespace

uint32_t DomainOfChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return uiVrID && CFG_VsModeGet(pstLocal->uiLrID, uiVrID, pstLocal) == CFG_VS_MODE_ATTACHED ? 0 : uiVrID;
}

Choice ChoiceOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szWord[16] = "";
    // A note that can't be read counts as NONE, so a domain without one needs no special case.
    if (CFG_GetValueFromProfile(CFG_FILE_PROFILE, ProfileSectionOf(DomainOfChoice(uiVrID, pstLocal)).c_str(), KEY,
                                szWord, sizeof(szWord)))
        return Choice::NONE;
    // The index becomes the value: "committed" is at position 2, which is Choice::COMMITTED. A
    // word that isn't in the list gives NONE.
    const auto pstWord = std::ranges::find(WORDS, std::string_view(szWord));
    return pstWord == std::end(WORDS) ? Choice::NONE : static_cast<Choice>(pstWord - WORDS);
}

bool IsTextToCount(CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsNextStartupCfgMode(pstLocal) && ChoiceOf(0, pstLocal) != Choice::COMMITTED;
}

void SetChoice(uint32_t uiVrID, Choice enChoice, CFG_LOCAL_DATA *pstLocal)
{
    // Saves a write to the profile when nothing changes, which callers rely on when they set NONE
    // again and again.
    if (ChoiceOf(uiVrID, pstLocal) == enChoice)
        return;
    const std::string word = '"' + std::string(WORDS[static_cast<size_t>(enChoice)]) + '"';
    Report(CFG_WriteProfileString(CFG_FILE_PROFILE, ProfileSectionOf(DomainOfChoice(uiVrID, pstLocal)).c_str(), KEY,
                                  word.c_str()),
           "StartupChoice");
}

void NoteChoice(uint32_t uiVrID, bool bOfWhatRuns, CFG_LOCAL_DATA *pstLocal)
{
    SetChoice(uiVrID, bOfWhatRuns ? Choice::NONE : Choice::CHOSEN, pstLocal);
}

void UpdateChoiceOnSave(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsNextStartupPath(pstLocal->uiLrID, uiVrID, szPath, pstLocal))
        return;
    SetChoice(uiVrID, Choice::NONE, pstLocal);
    UpdateHeldFileOnChoice(uiVrID, true, pstLocal);
}

void NoteCommitBehindChoice(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // DELETED and NONE stay as they are, and a second commit finds COMMITTED and leaves the held
    // file alone.
    if (ChoiceOf(uiVrID, pstLocal) != Choice::CHOSEN)
        return;
    SetChoice(uiVrID, Choice::COMMITTED, pstLocal);
    UpdateHeldFileOnCommit(uiVrID, pstLocal);
}

void UpdateChoiceOnStart(uint32_t uiVrID, bool bReplayed, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal);
    // While the replay runs, the first call leaves the note untouched; the later call with
    // bReplayed set decides.
    if (!pstVrCb || (!bReplayed && pstVrCb->LsState == CFG_LS_BUILDRUN)) // the replay is still to come
        return;
    const uint8_t ucResult = pstVrCb->stRecover.ucResult;
    const bool bTaken = IsDatabaseType(pstVrCb->uiRestoreType) || ucResult == CFG_RECOVER_OK ||
                        ucResult == CFG_RECOVER_NONE; // no file was chosen
    // Commits behind a choice come from the store, or from the database of an upgrade.
    const Choice enChoice = ChoiceOf(uiVrID, pstLocal);
    // Keeps COMMITTED where the commits may still have to be fetched. With a store and bReplayed
    // false the note stays; once the replay has ended, bCommits is false and the note becomes
    // NONE. DELETED isn't touched in either case.
    const bool bCommits = !bReplayed && (HasStore(pstLocal) || IsInUpgrade(pstLocal));
    if (bTaken && (enChoice == Choice::CHOSEN || (enChoice == Choice::COMMITTED && !bCommits)))
        SetChoice(uiVrID, Choice::NONE, pstLocal);
}

/*
 * Decides what the board saves by itself, and starts such saves after commits. WhatToSave is the
 * centre: from the choice of startup file, the policy and the reason for the save it gives
 * nothing, the store or the file, and the other functions ask it again instead of keeping its
 * answer, as a choice may change in between. FileOfOwnSave supplies the matching name. KeepCommits
 * writes the store right away where the next start would not go on with what runs, and
 * KeepMissedCommits repeats that from the periodic tick until it succeeds.
 */
#include "file/save/own_save.h"

#include "commit/trial/testrun.h"
#include "file/configuration_file.h"
#include "file/inner_transaction.h"
#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/startup/choice.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_action.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "platform/helpers/comparison.h"
#include "platform/model/point.h"
#include "query/action.h"
#include "restore/dcn.h"
#include "vs/reach.h"

namespace
{

// "?": it cannot be read, and no save writes that.
std::string NextStartupFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_FILE_NAME_LEN] = "";
    return CFG_GetNextStartupFile(pstLocal->uiLrID, uiVrID, szNext, pstLocal) == CFG_OK ? szNext : "?";
}

} // namespace

// ---- What is saved -----------------------------------------------------------------------------------

OwnSave WhatToSave(uint32_t uiVrID, bool bForCommits, CFG_LOCAL_DATA *pstLocal)
{
    // The order of the checks counts: a chosen file or waiting points stop everything, then a
    // product without points always gets the file, and only then does the domain matter.
    const Choice enChoice = ChoiceOf(uiVrID, pstLocal);
    if (enChoice == Choice::CHOSEN || PLT_DmDoPointsWait()) // nobody has given up what waits for the next start
        return OwnSave::NOTHING;
    if (!SavesEachCommit(pstLocal->stPolicy))
        return OwnSave::FILE;
    // A domain with a choice of its own never gets the store as its answer. Once somebody has
    // committed behind its choice, its file stays as it is.
    if (DomainOfChoice(uiVrID, pstLocal))
        return enChoice == Choice::NONE ? OwnSave::FILE : OwnSave::NOTHING;
    const std::string next = NextStartupFile(0, pstLocal);
    if (IsTextToCount(pstLocal) || (enChoice == Choice::NONE && next.empty()))
        return OwnSave::FILE;
    // Whoever has deleted it, and commits again, is to have one, but his commits need not wait for that.
    const bool bOthers = !next.empty() && enChoice == Choice::COMMITTED;
    // With a startup file and no choice, a save for commits gives the store and a scheduled one
    // the file. With COMMITTED and a startup file both give the store. With COMMITTED and none,
    // the scheduled one writes a file.
    return bForCommits || bOthers ? OwnSave::STORE : OwnSave::FILE;
}

std::string FileOfOwnSave(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uiVrID = DomainOfChoice(uiVrID, pstLocal);
    const std::string next = NextStartupFile(uiVrID, pstLocal);
    return next.empty() ? CFG_DefStartupNameGet(uiVrID, pstLocal) : next;
}

// Only the last part of the path is compared. After COMMITTED the file still counts as the board's
// own if commits leave no points or the domain has no startup file.
bool IsOwnFile(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const Choice enChoice = ChoiceOf(uiVrID, pstLocal);
    const bool bMay = enChoice == Choice::NONE || !SavesEachCommit(pstLocal->stPolicy) ||
                      NextStartupFile(DomainOfChoice(uiVrID, pstLocal), pstLocal).empty();
    return bMay && enChoice != Choice::CHOSEN && CMF_GetFileNameFromPath(szPath) == FileOfOwnSave(uiVrID, pstLocal);
}

// The comparison of names fails for a domain without a startup file: the save would write the
// usual name, but the next start does not read that yet.
bool KeepsStartupFileUpToDate(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return WhatToSave(uiVrID, false, pstLocal) == OwnSave::FILE &&
           FileOfOwnSave(uiVrID, pstLocal) == NextStartupFile(uiVrID, pstLocal);
}

// With base 40 and last 42, two points are outstanding. With equal numbers the store may still
// lack something, if the next start would not go on with what runs.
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
    // WriteStore runs only if all conditions before it hold. Its failure does not stop the commit,
    // but is noted so that KeepMissedCommits can try again.
    if (SavesEachCommit(pstLocal->stPolicy) && bMay && !DoesNextStartContinue(pstLocal) && WriteStore(pstLocal))
        PLT_DmMissCommit();
}

// Does nothing during a trial, whose values may still be taken back.
static void Save(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!pstAutoSave || TrialStateOf(0, pstLocal))
        return;
    pstAutoSave->uiSaveType = CFG_AUTOSAVE_START_ALL_VS;
    Report(CFG_StartAutoSaveMtnTrans(pstAutoSave, &CFG_SAVE_COMMITS, pstLocal), "SaveCommits");
}

// A start by the text alone gives no more than the startup files have. Virtual systems may have their own.
static void SaveForTextStart(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t PAUSE_TICKS = 12; // a minute between two attempts
    uint8_t &ucPause = pstLocal->stFile.ucTextSavePause;
    // An attempt sets the pause to 12. The next twelve calls only count it down, and the one after
    // them looks again.
    if (ucPause) {
        --ucPause;
        return;
    }
    if (!IsTextToCount(pstLocal))
        return;
    // Systems that another one serves are skipped. The comparison with the startup file comes
    // last, so it is made only where a file is due. The pause is not checked within the loop, so
    // one pass can start saves for several systems.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (const uint32_t uiVrID = stVrCb.uiVrID; ServingVs(stVrCb.uiLrID, uiVrID) == uiVrID &&
                                                   WhatToSave(uiVrID, true, pstLocal) == OwnSave::FILE &&
                                                   IsSaveWorthwhile(uiVrID, pstLocal)) {
            ucPause = PAUSE_TICKS;
            Save(uiVrID, pstLocal);
        }
}

bool HasMissedCommits(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiLast = 0;
    return SavesEachCommit(pstLocal->stPolicy) &&
           CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal) == PLT_ERR_POINT_DAMAGED;
}

// The save for a start by the text comes first, as it does not depend on missed commits. The
// standby is told after the store has been tried.
void KeepMissedCommits(CFG_LOCAL_DATA *pstLocal)
{
    SaveForTextStart(pstLocal);
    if (TrialStateOf(0, pstLocal) || !HasMissedCommits(pstLocal))
        return;
    KeepCommits(0, pstLocal);
    TellStandbyOfStore(pstLocal);
}

void SaveCommits(CFG_LOCAL_DATA *pstLocal)
{
    Save(0, pstLocal);
}

void TakeAsStartupFile(uint32_t uiVrID, bool bForCommits, CFG_LOCAL_DATA *pstLocal)
{
    constexpr InnerRequest REQUEST{
        CFG_SUB_TRANS_SET_STARTUP, CFG_SUB_SET_STARTUP_MS, CFG_ACTION_SET_STARTUP, 7, "SETSTARTUP", "ACTIONSETSTARTUP"};
    CFG_SET_STARTUP_REC stRec{.ucByOperation = CFG_STARTUP_BY_BOARD};
    // FileOfOwnSave returns the existing startup file if there is one. So for a domain that
    // decides for itself the request goes out only while it has none, and repeating the call does
    // no harm.
    const std::string file = FileOfOwnSave(uiVrID, pstLocal);
    if (WhatToSave(uiVrID, bForCommits, pstLocal) != OwnSave::FILE || file == NextStartupFile(uiVrID, pstLocal) ||
        CopyText(stRec.szFileName, file.c_str()))
        return;
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    Report(StartInner(REQUEST, nullptr, &stRec, sizeof(stRec), uiVrID, &pstSub, pstLocal), "TakeAsStartupFile");
}

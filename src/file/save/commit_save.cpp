/*
 * Decides after a commit whether what now runs would be lost at the next start, and asks for a
 * save if so. The facts are gathered once, serve the decision and go to the log whichever way it
 * falls. A commit is only marked in its context as needing a save; after a trial there is no
 * commit to act on that mark, so the save is started here. A separate path handles changes made by
 * users: it counts the virtual systems with unsaved changes and starts the timer for the delayed
 * save.
 */
#include "file/save/commit_save.h"

#include <cstdio>

#include "backup/event/saved_file_event.h"
#include "commit/commit_effect.h"
#include "commit/trial/testrun.h"
#include "debug/trace/mass_log.h"
#include "file/save/own_save.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/choice.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "frame/state/product_hook.h"
#include "frame/time/auto_save_timer.h"
#include "frame/time/calendar.h"
#include "ha/upgrade/upgrade.h"
#include "platform/helpers/comparison.h"
#include "platform/helpers/startup_profile.h"
#include "platform/log/mass_log.h"
#include "platform/model/point.h"
#include "session/session.h"
#include "vs/description.h"
#include "vs/held_file.h"
#include "vs/life_cycle.h"

namespace
{

struct SaveFacts {
    uint32_t uiEntirety = 0, uiBase = 0, uiLast = 0;
    bool bNeverSaved = false, bSameToPoint = false, bSpaceLow = false, bTrigger = false, bBuildrunNext = false;
    bool bContinues = false; // the next start gives this commit without a save

    // Leaves out bTrigger and bBuildrunNext, which say whether a save is allowed and not whether
    // it is needed. GatherSaveFacts relies on this, as it calls this function before bBuildrunNext
    // is known.
    bool IsWorthwhile() const { return bNeverSaved || uiEntirety || !bContinues || !bSameToPoint || bSpaceLow; }
};

// A description that can be read but has a MagicID of 0 counts as never saved. If memory, the
// database id or the read fails, the answer is false, so a failure alone does not cause a save.
bool WasNeverSaved(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    return pstDesc && !CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal) &&
           !MIM_RDB_ReadDescOf(uiRdbId, reinterpret_cast<uint8_t *>(pstDesc.get())) && !pstDesc->MagicID;
}

SaveFacts GatherSaveFacts(uint32_t uiLrID, uint32_t uiVrID, const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    SaveFacts stFacts;
    stFacts.bNeverSaved = WasNeverSaved(uiLrID, uiVrID, pstLocal);
    stFacts.uiEntirety = CMF_DBDiff_GetEntirety(uiVrID, 0, &stFacts.uiBase, &stFacts.uiLast, pstLocal);
    // Needs uiLast, which the call above fills in, so these two must stay in this order.
    stFacts.bSameToPoint = CFG_VsConfigIsSame2ConfigPoint(uiLrID, uiVrID, stFacts.uiLast, pstLocal);
    stFacts.bContinues = DoesNextStartContinue(pstLocal);
    stFacts.bTrigger = CFG_SessionCanTriggeSave(pstSession, pstLocal);
    stFacts.bSpaceLow = CMF_DBDiff_IsSpaceLow(uiVrID, pstLocal);
    // That of the board, which keeps the commits of all. It is read from disk: not for each commit.
    stFacts.bBuildrunNext = stFacts.IsWorthwhile() && CFG_IsBuildrunType_NextStartupFile(uiLrID, 0, pstLocal);
    // If no save is worth while, bBuildrunNext was not looked up. A 0 for it in the log then says
    // nothing about the file.
    return stFacts;
}

// Before a trial is confirmed there is nothing to save, nor when it is taken back.
bool IsOnTrial(const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return IsTrial(pstCommit) || TrialStateOf(uiVrID, pstLocal) == CFG_TESTRUN_ABORTING;
}

void RequestSave(uint32_t uiLrID, uint32_t uiVrID, const SaveFacts &stFacts, const CFG_SESSION_CB *pstSession,
                 CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSaving = 0, uiDetect = 0;
    DEP_GetDoingSaveOpFlag(uiLrID, uiVrID, &uiSaving);
    // Only a mark for whoever handles the commit; nothing is saved here. While another save of
    // this virtual system is in progress the mark stays 0, so no second one is asked for.
    pstCommit->uiAutoSave = !uiSaving;
    CMF_MassLogDiagLog(pstLocal->hMassLog, CFG_LOG_COMP_MSG,
                       "Trigger save when commit finish, ssnId:%u, transid:%u, reason(uiGetExtRet:%u, basenum:%u, "
                       "lastnum:%u, bSame2ConfigPoint:%d, bSpaceLow:%d, bTriggerSave:%d, bNxtStartIsBdr:%d)",
                       pstSession->usSsnId, pstSession->usTransId, stFacts.uiEntirety, stFacts.uiBase, stFacts.uiLast,
                       stFacts.bSameToPoint, stFacts.bSpaceLow, stFacts.bTrigger, stFacts.bBuildrunNext);
    // Changes on trial are not noted as unsaved, since they may still be taken back. A policy that
    // cannot be read counts as switched off.
    if (!IsOnTrial(pstCommit, uiVrID, pstLocal) &&
        !CFG_GetCfgPolicyByType(&uiDetect, CFG_POLICY_DETECT_UNSAVED, pstLocal) && uiDetect)
        NoteUnsaved(pstLocal);
}

// A time range that ends, or a packet trace, is no commit of somebody's: it leaves what he has chosen.
bool IsEditOfBoard(const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    // Without a queue the origin cannot be told, and the commit is treated like one that somebody
    // made.
    if (CFG_IsUserSession(&stSession) ||
        CFG_GetAppQueueID(stSession.uiLrId, stSession.uiVrId, pstLocal, &usQueueId) != CFG_OK)
        return false;
    // The request is still in the wait queue of its virtual system. It counts as the board's own
    // if it belongs to this session and its sender id is one of the board's.
    for (const CFG_WAIT_MSG_BUF &stAsked : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
        if (stAsked.usSessionId == stSession.usSsnId && IsOwnId(stAsked.uiSendId, pstLocal))
            return true;
    return false;
}

void LogNoSave(const SaveFacts &stFacts, bool bIssu, const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCanSave = DEP_GetCanSaveConfigPointFlag();
    if (uiCanSave)
        return;
    char szText[320];
    snprintf(szText, sizeof(szText),
             "NoMatch Condition:saveFlg=%d,isIssu=%d,tnsid=%hu,lastNum=%u,ret=%u,baseNum=%u,bSame2ConfigPoint=%d,"
             "bSpaceLow=%d,bSaveAllFlag=%d,ucStartupSaveMode=%hu,bNxtStartIsBdr:%d, bTriggerSave=%d",
             uiCanSave, bIssu, pstSession->usTransId, stFacts.uiLast, stFacts.uiEntirety, stFacts.uiBase,
             stFacts.bSameToPoint, stFacts.bSpaceLow, stFacts.bNeverSaved, pstLocal->stPolicy.ucStartupSaveMode,
             stFacts.bBuildrunNext, stFacts.bTrigger);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", 0, szText);
}

} // namespace

// The result is CFG_OK on all paths, so a missing save does not make the commit fail. KeepCommits
// comes before the policy test because it is needed even where commits are not saved one by one.
uint32_t CFG_TriggerSave4Commit(uint32_t uiLrID, uint32_t uiVrID, CFG_SESSION_CB *pstSession,
                                CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCommit || !DEP_IsSystemReady()) // what a start replays is saved already
        return CFG_OK;
    if (!IsOnTrial(pstCommit, uiVrID, pstLocal) && !IsEditOfBoard(*pstSession, pstLocal))
        KeepCommits(uiVrID, pstLocal);
    if (!SavesEachCommit(pstLocal->stPolicy))
        return CFG_OK;
    SaveFacts stFacts = GatherSaveFacts(uiLrID, uiVrID, pstSession, pstLocal);
    bool bIssu = IsUpgrading(pstLocal);
    // A save must be needed, allowed for the session and not refused by the product, and no
    // upgrade may be running. A next startup file of the buildrun type holds it back too, unless
    // the policy is the one for machines.
    bool bDue = !bIssu && stFacts.IsWorthwhile() && stFacts.bTrigger && CFG_CheckCanDoSave_HOOK(pstLocal) &&
                (IsRunByMachines(pstLocal->stPolicy) || !stFacts.bBuildrunNext);
    if (bDue)
        RequestSave(uiLrID, uiVrID, stFacts, pstSession, pstCommit, pstLocal);
    else
        LogNoSave(stFacts, bIssu, pstSession, pstLocal);
    return CFG_OK;
}

static bool HasChosen(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The choice made for virtual system 0 counts for the others as well.
    return ChoiceOf(uiVrID, pstLocal) == Choice::CHOSEN || ChoiceOf(0, pstLocal) == Choice::CHOSEN;
}

// What runs is to outlast the next start, and no commit tells the standby.
static void KeepWhatRuns(CFG_SESSION_CB *pstSession, CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiVrID = pstSession->uiVrId;
    // Has to be read before the call below, which can reach KeepCommits and so replace the choice
    // that is asked about.
    const bool bChosen = HasChosen(uiVrID, pstLocal);
    CFG_TriggerSave4Commit(pstSession->uiLrId, uiVrID, pstSession, pstCommit, pstLocal);
    if (!bChosen)
        return TellStandbyOfStore(pstLocal);
    // Virtual system 0 is told in either case by the last call, so this test keeps it from being
    // told twice.
    if (uiVrID)
        TellStandbySavedFiles(uiVrID, "", pstLocal);
    TellStandbySavedFiles(0, "", pstLocal); // with the base of the points
}

void SaveAfterTrial(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    // Stands in for the commit that is missing here. It starts as zeros, so uiAutoSave is set
    // afterwards only if RequestSave has found a save to be due.
    CFG_COMMIT_CONTEXT stCommit{};
    KeepWhatRuns(pstSession, &stCommit, pstLocal);
    if (stCommit.uiAutoSave)
        SaveCommits(pstLocal);
}

void KeepUnchangedCommit(CFG_SESSION_CB *pstSession, CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    // A commit without changes usually needs nothing. It does if somebody has chosen another
    // startup, or if each commit is to be saved and the next start would not continue from here.
    // Only users' commits outside a trial are then handled.
    const bool bKept = !HasChosen(pstSession->uiVrId, pstLocal) &&
                       (!SavesEachCommit(pstLocal->stPolicy) || DoesNextStartContinue(pstLocal));
    if (!bKept && CFG_IsUserSession(pstSession) && !IsTrial(pstCommit))
        KeepWhatRuns(pstSession, pstCommit, pstLocal);
}

void CFG_TimeProcCommitAfter(const CFG_COMMIT_VS_LIST *pstVsList, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = OwnLogicalSystem();
    auto Process = [&](uint32_t uiVsId) {
        CFG_VS_COMM_CB *pstVsCb = DEP_VsCommCBGet(uiLrID, uiVsId);
        CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVsId, pstLocal);
        // A virtual system without its blocks is reported and passed over, so the others in the
        // list are still handled.
        if (!pstVsCb || !pstAutoSave)
            Fail(CFG_ERR_PARA_NULLPTR, "VsCommCBGet");
        else if (pstVsCb->uiConfigID == pstVsCb->uiUserConfigID) // a user made the last change
            CFG_UserConfigChangeProc(pstVsCb, pstAutoSave, pstLocal);
    };
    // From CFG_COMMIT_VS_NUM on, the count no longer describes the array. Its entries are then not
    // read, and all domains are gone through instead.
    if (pstVsList->uiNum < CFG_COMMIT_VS_NUM)
        for (uint32_t i = 0; i < pstVsList->uiNum; ++i)
            Process(pstVsList->auiVsId[i]);
    else
        for (const CFG_VR_CTRL_CB &stDomain : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
            Process(stDomain.uiVrID);
}

void CFG_UserConfigChangeProc(CFG_VS_COMM_CB *pstVsCB, CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    // Virtual system 0 is handled in any state, the others only while they run.
    if ((pstVsCB->uiVsState != CFG_VS_RUNNING && pstVsCB->uiVsId != 0) || pstVsCB->uiUserCfgChanged != 1)
        return;
    if (!pstVsCB->isUnsaved && DEP_IsSystemReady()) {
        pstVsCB->isUnsaved = 1;
        // Counted once for each virtual system, as isUnsaved is already set at its next change. If
        // two are unsaved and a third one changes, the record says 3, and further changes of that
        // one leave it at 3.
        const CFG_UNSAVED_REC stUnsaved{.uiReserved = 0,
                                        .uiUnsavedVsNum = ++pstLocal->stFile.uiUnsavedVsNum,
                                        .uiLrID = pstVsCB->uiLsId,
                                        .uiVrID = pstVsCB->uiVsId,
                                        .uiUnsaved = 1,
                                        .uiDayCount = 0};
        CFG_BackupUnsaved(&stUnsaved, pstLocal);
        CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_OK, "[unsaved] config change vrid %u.", pstVsCB->uiVsId);
    }
    if (!pstAutoSave->ucDelaySw)
        return;
    // Outside the block above, so later changes of a virtual system that is already unsaved start
    // the timer too. uiDelay is in minutes: 5 gives a single timeout after five minutes.
    uint32_t uiRet = CFG_AutoSaveStartTimer(pstAutoSave, pstAutoSave->uiDelay * CFG_MINUTE_MS, CFG_TIMER_ONCE,
                                            CFG_AUTOSAVE_ONCE, pstLocal);
    Report(uiRet, "AutoSaveStartTimer");
    CFG_DEBUG("CFG_UserConfigChangeProc for vr %u, result = 0x%08x\r\n", pstVsCB->uiVsId, uiRet);
}

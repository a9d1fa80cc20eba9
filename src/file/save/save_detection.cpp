/*
 * Starts saves that nobody asked for, on two paths that share the automatic save's control block.
 * After a start, a board running from an archive that is also its next startup file is saved once,
 * and a timer repeats the check when that save cannot start or fails. Later, each tick looks at
 * the noted need to save and either asks for a save or moves the countdown on. The outcome comes
 * back through EndDetectedSave, which drops the need or lengthens the wait. Both paths write the
 * save type into the control block before they start the save.
 */
#include "file/save/save_detection.h"

#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/save/own_save.h"
#include "frame/failure.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/depository/virtual_system.h"
#include "platform/helpers/comparison.h"
#include "platform/system/board.h"
#include "platform/system/startup.h"

namespace
{

// The highest step must fit the two bits of usRetreatType, and each wait the five bits of
// usAgingCycle while staying below 31, which marks a count that has not begun.
constexpr uint16_t LAST_STEP = 3;
constexpr uint16_t WAIT_TICKS[LAST_STEP + 1] = {1, 3, 6, 12};

void Log(const char *szWho, const CFG_SAVE_DETECTION &stState)
{
    CFG_DEBUG("%s needSave:%u, retreatType:%u, agingCycle:%u.\r\n", szWho, stState.usNeedSave, stState.usRetreatType,
              stState.usAgingCycle);
}

// A board that was started from an archive, and would be again, writes it anew once.
bool NeedsFirstSave(CFG_LOCAL_DATA *pstLocal)
{
    // A failed query counts as no need: CFG_StartFirstSave then returns CFG_OK and sets no retry
    // timer, so the first save is dropped for this start.
    char szCurrent[128] = "", szNext[128] = "";
    if (uint32_t uiRet = CFG_GetCurrStartupFile(pstLocal->uiLrID, 0, szCurrent, pstLocal)) {
        Fail(uiRet, "GetCurrStartup");
        return false;
    }
    const char *szWhyNot = nullptr;
    if (!*szCurrent) {
        szWhyNot = "[FIRST_SAVE]null current startup, no need first save\r\n";
    } else if (!CFG_IsDatFile(szCurrent, pstLocal)) {
        szWhyNot = "[FIRST_SAVE]current startup not dat, no need first save\r\n";
    } else if (uint32_t uiRet = CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szNext, pstLocal)) {
        Fail(uiRet, "GetNextStartup");
        // Names must match exactly. If another file is set for the next start, a first save is no
        // longer wanted, and this also ends retries that are under way.
        return false;
    } else if (strcmp(szCurrent, szNext) != 0) {
        szWhyNot = "[FIRST_SAVE]has set next startup, no need first save\r\n";
    }
    if (szWhyNot)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "%s", szWhyNot);
    return !szWhyNot;
}

} // namespace

// ---- The first save after a start -----------------------------------------------------------------

uint32_t CFG_StartFirstSave(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartFirstSave");
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, 0, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_PARA_INVALID, "GetAutoSaveCB");
    if (!NeedsFirstSave(pstLocal))
        return CFG_OK;
    if (RPM_IsStartupSuccess()) {
        pstAutoSave->uiSaveType = CFG_AUTOSAVE_START_REBOOT;
        uint32_t uiRet = CFG_StartAutoSaveMtnTrans(pstAutoSave, &CFG_SAVE_SCHEDULED, pstLocal);
        if (uiRet == CFG_OK)
            return CFG_OK;
        Fail(uiRet, "StartAutoSave");
    }
    // Reached when startup has not yet succeeded or the save could not be started; the timeout
    // comes back to CFG_StartFirstSave and checks everything anew.
    return CFG_StartFirstSaveRetryTimer(&pstAutoSave->stFirstSaveTimer, pstLocal);
}

uint32_t CFG_StartFirstSaveRetryTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTimer || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "FirstSaveRetry");
    pstTimer->stPara.uiEvt = CFG_TIMER_FIRST_SAVE_RETRY;
    pstTimer->stPara.ullOwner = 0;
    pstTimer->uiPeriod = CFG_FIRST_SAVE_RETRY_MS;
    pstTimer->uiLoop = CFG_TIMER_LOOP;
    return CFG_StartTimer(pstTimer, pstLocal) ? Fail(CFG_ERR_START_TIMER_FAILED, "StartTimer") : CFG_OK;
}

uint32_t CFG_AutoSaveFirstSaveRetryTimerOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "FirstSaveRetry");
    // The timer loops, so it is stopped before the new attempt, which starts it again itself if
    // another wait is needed.
    if (CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, 0, pstLocal))
        CFG_StopTimer(&pstAutoSave->stFirstSaveTimer, pstLocal);
    return CFG_StartFirstSave(pstLocal);
}

// A first save that started but failed takes the same retry timer as one that could not start.
void CFG_AutoSaveSubTransFreeForFirstSave(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    EndAutoSave(pstAutoSave, uiRet ? CFG_AUTOSAVE_END_LOCAL_FAILED : CFG_AUTOSAVE_END_OK, uiRet);
    if (uiRet)
        CFG_StartFirstSaveRetryTimer(&pstAutoSave->stFirstSaveTimer, pstLocal);
}

// ---- Changes that nobody saves ------------------------------------------------------------------------

void CMF_SAVE_DETECTION_Proc(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SAVE_DETECTION &stState = pstLocal->stFile.stDetection;
    Log("CMF_SAVE_DETECTION_Proc", stState);
    if (stState.usNeedSave && !stState.usAgingCycle) {
        const uint32_t uiRet = CMF_SAVE_DETECTION_NotifyToSave(pstLocal);
        // CFG_OK also means that nothing was started, as when the policy is off or a save is
        // running. The count then stays at 0, so the next tick asks again without a longer wait.
        if (uiRet == CFG_OK)
            return;
        Fail(uiRet, "NotifyToSave");
    }
    CMF_SAVE_DETECTION_UpdateAgingCycle(pstLocal);
}

void CMF_SAVE_DETECTION_UpdateAgingCycle(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_DETECTION &stState = pstLocal->stFile.stDetection;
    if (!stState.usNeedSave)
        return;
    // Example: a new need starts at 31 with step 0. The first tick sets 1, the second counts to 0,
    // the third asks for a save. If that fails, step 1 sets 3; three ticks count it down and the
    // fourth asks again.
    if (stState.usAgingCycle && stState.usAgingCycle != CFG_SAVE_DETECTION_NOT_COUNTING) {
        stState.usAgingCycle = (stState.usAgingCycle - 1) & 0x1F;
    } else {
        // The step rises when a count has run out, not when counting begins, so the first wait is
        // WAIT_TICKS[0]. At step 3 it stays there, and further failures keep the wait of 12.
        if (!stState.usAgingCycle && stState.usRetreatType < LAST_STEP)
            stState.usRetreatType = (stState.usRetreatType + 1) & 3;
        stState.usAgingCycle = WAIT_TICKS[stState.usRetreatType] & 0x1F;
    }
    Log("CMF_SAVE_DETECTION_UpdateAgingCycle update", stState);
}

bool CMF_SAVE_DETECTION_IsDoingSave(CFG_LOCAL_DATA *)
{
    uint32_t uiLrID = OwnLogicalSystem(), uiDoing = 0;
    // If the flag cannot be read, the answer is that no save is running.
    return DEP_GetDoingSaveOpFlag(uiLrID, 0, &uiDoing) == CFG_OK && uiDoing;
}

uint32_t CMF_SAVE_DETECTION_NotifyToSave(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiPolicy = 0;
    if (CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_DETECT_UNSAVED, pstLocal) || !uiPolicy)
        return CFG_OK;
    const CFG_SAVE_DETECTION &stState = pstLocal->stFile.stDetection;
    const bool bSaving = CMF_SAVE_DETECTION_IsDoingSave(pstLocal);
    CFG_DEBUG("CMF_SAVE_DETECTION_DoSaveProc needSave:%u, retreatType:%u, agingCycle:%u, bDoingSaveOp:%u.\r\n",
              stState.usNeedSave, stState.usRetreatType, stState.usAgingCycle, bSaving);
    if (bSaving || !stState.usNeedSave)
        return CFG_OK;
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(0, 0, pstLocal);
    if (!pstAutoSave)
        return CFG_OK;
    pstAutoSave->uiSaveType = CFG_AUTOSAVE_START_DETECTION;
    // A copy, so that asking for all systems does not alter the record that the first save uses as
    // well.
    CFG_SAVE_REC stRec = CFG_SAVE_SCHEDULED;
    stRec.ucIsSaveAll = 1;
    const uint32_t uiRet = CFG_StartAutoSaveMtnTrans(pstAutoSave, &stRec, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet,
             "Notify to save wrong, save type:%u, save all:%u, needsave:%u, retreatType:%u, agingCycle:%u.",
             stRec.ucSaveType, stRec.ucIsSaveAll, stState.usNeedSave, stState.usRetreatType, stState.usAgingCycle);
    return uiRet;
}

void NoteUnsaved(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_DETECTION &stState = pstLocal->stFile.stDetection;
    // Later changes must not restart the count, or a steady flow of them would put the save off
    // without end.
    if (stState.usNeedSave)
        return;
    ForgetUnsaved(pstLocal);
    stState.usNeedSave = 1;
}

void ForgetUnsaved(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_DETECTION &stState = pstLocal->stFile.stDetection;
    stState.usNeedSave = 0;
    stState.usRetreatType = 0;
    stState.usAgingCycle = CFG_SAVE_DETECTION_NOT_COUNTING;
}

// After a success that leaves the startup file different, because of changes made meanwhile for
// instance, need and count stay as they are and a later tick asks again.
void EndDetectedSave(uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (uiRet)
        CMF_SAVE_DETECTION_UpdateAgingCycle(pstLocal);
    else if (CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, 0, pstLocal))
        ForgetUnsaved(pstLocal);
}

/*
 * Runs the life of a trial, in which a configuration takes effect for a limited time and is taken
 * back unless somebody confirms it. The CFG_TESTRUN_HANDLE holds its state, owner, time and
 * tokens; beginning, prolonging and ending change it and then pass it to CFG_BakTestrunHandle. A
 * commit during the trial borrows it: CFG_TestRun_UpdateProc stops the timers and gives up the
 * lock, and GoOnWithTrials restores what the commit has left halted. The judging functions check
 * labels and tokens before a commit, and a new token counts only once its trial has started. The
 * rest asks the agent, sends notices, writes logs and traces, and puts the trials in order on a
 * new master.
 */
#include "commit/trial/testrun.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "backup/type/save_state_type.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/control_block.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/user_label.h"
#include "commit/edit/edit_response.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun_abort.h"
#include "debug/registration.h"
#include "debug/trace_record.h"
#include "file/save/own_save.h"
#include "file/save/save_admission.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/state/change_report.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "frame/time/named_timer.h"
#include "platform/log/alarm.h"
#include "platform/system/protected_file.h"
#include "session/candidate.h"
#include "session/config_init_all.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "vs/life_cycle.h"

namespace
{

// One hour: so long a commit waits for the agent's answer.
constexpr uint32_t ANSWER_MS = 3600000;
// LAST_MINUTE serves twice. It is the usual time between two notices, and also the remaining time
// from which they come every NOTICE_PERIOD.
constexpr uint32_t LAST_MINUTE = 60, NOTICE_PERIOD = 10; // seconds

uint32_t SecondsNow()
{
    uint32_t uiSeconds = 0;
    CFG_GetSecondNow(&uiSeconds, nullptr);
    return uiSeconds;
}

// Seconds until the trial's end; 0 and less when it is due.
int64_t TimeLeft(const CFG_TESTRUN_HANDLE &stHandle)
{
    // The elapsed time is subtracted unsigned, so it stays right when the seconds counter wraps.
    // Only the outer subtraction is signed: with uiTimeLen 600000 and 630 seconds gone, the result
    // is 600 - 630 = -30.
    return int64_t{stHandle.uiTimeLen / 1000} - (SecondsNow() - stHandle.uiTestrunStartTime);
}

// The trial's handle in the session's virtual system, or null.
CFG_TESTRUN_HANDLE *HandleOf(uint16_t usSessionId, uint32_t &uiLrID, uint32_t &uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal)) {
        Fail(uiRet, "GetDomainID");
        return nullptr;
    }
    CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstHandle)
        Fail(CFG_ERR_PARA_NULLPTR, "pstTestrunHdl");
    return pstHandle;
}

// At least 1, also for a trial that is due.
uint32_t SecondsLeft(const CFG_TESTRUN_HANDLE &stHandle)
{
    // The limit is applied before the cast. Otherwise -30 would become 4294967266 seconds, and a
    // trial that is due would run on for more than a century.
    return static_cast<uint32_t>(std::max<int64_t>(TimeLeft(stHandle), 1));
}

void StopTimers(CFG_TESTRUN_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TimerTestrun_Stop(&stHandle, pstLocal);
    CFG_TimerTestrunBroadCast_Stop(&stHandle, pstLocal);
}

// The way back must be open on a full disk, too: this file beside it holds the room that the rollback needs.
constexpr char ROOM_FILE[] = "testrun_checkpoint.room";

// The token by which the trial can be confirmed, if its commit has named one.
void TakePersistId(CFG_TESTRUN_HANDLE &stHandle)
{
    // Without a new token the old one stays valid, as when a commit prolongs the trial and names
    // none.
    if (!stHandle.szPendingPersistId[0])
        return;
    memcpy(stHandle.szPersistId, stHandle.szPendingPersistId, sizeof(stHandle.szPersistId));
    // Emptied after use, so a later start can't take the same token again.
    stHandle.szPendingPersistId[0] = '\0';
}

void Trace(CFG_TESTRUN_HANDLE &stHandle, uint32_t uiEvent, uint32_t uiResult)
{
    CMF_InsertDebugInfo(CFG_DBGTYPE_TESTRUN, &stHandle, uiEvent, uiResult);
}

// Who has left during his trial is kept until it ends, or is somebody else's.
void SetOwner(CFG_TESTRUN_HANDLE &stHandle, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // The exchange puts the new owner in and looks up the old one in a single step. The old one is
    // deleted only if it was marked during the trial and doesn't stay the owner, as it does when
    // an edit joins its trial.
    const CFG_SESSION_CB *pstBefore = DEP_GetSessionCB(std::exchange(stHandle.usSessionId, usSessionId));
    if (pstBefore && pstBefore->usSsnId != usSessionId && (pstBefore->ucDeleteFlags & CFG_SSN_DELETE_AFTER_TRIAL))
        CFG_SendDelSsnReq2CFG(pstBefore->usSsnId, 0, pstLocal);
}

// Time and way back: a trial has both. A lock that isn't to be had just now is no reason to keep for good what was
// to be tried: the running trial keeps others out by itself, and takes its lock when it goes on.
uint32_t Begin(CFG_TESTRUN_HANDLE &stHandle, uint32_t uiVrID, uint32_t uiSeconds, CFG_LOCAL_DATA *pstLocal)
{
    // The checkpoint is looked for first, since without it nothing could be taken back. A failure
    // of this check leaves the time and the timers as they were.
    uint32_t uiExists = 0;
    if (uint32_t uiRet = CFG_IsCkpMngFileExist(uiVrID, CFG_TESTRUN_CKP_FILE, &uiExists, pstLocal))
        return uiRet;
    if (!uiExists)
        return Fail(CFG_ERR_RESERVEDF, "IsCkpMngFile");
    stHandle.uiTestrunStartTime = SecondsNow();
    // Seconds become milliseconds in 32 bits, which holds up to 4294967 seconds. 600 gives 600000.
    stHandle.uiTimeLen = uiSeconds * 1000;
    stHandle.uiRollbackRetry = 0;
    // The timer is the one thing besides the checkpoint that a trial can't do without. If it
    // fails, neither the lock nor the room is taken.
    if (uint32_t uiRet = CFG_TimerTestrun_Start(&stHandle, stHandle.usSessionId, uiSeconds, pstLocal))
        return Fail(uiRet, "TimerTestrun");
    LockForTrial(stHandle.usSessionId, pstLocal);
    // Neither this nor the lock stops the trial if it fails. For the first trial the room has been
    // claimed before the commit, when a refusal was still possible.
    KeepRoom(stHandle);
    return CFG_OK;
}

// Lends its lock and lost its timers to a commit that has ended.
bool IsHalted(const CFG_TESTRUN_HANDLE &stHandle, const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    // One of the two is enough: a built-in session's commit takes only the lock,
    // CFG_TestRun_UpdateProc takes the timers as well.
    return stHandle.stTimer.hTimer == 0 ||
           !CFG_GetSessionLock(stSession.uiLrId, stSession.uiVrId, stSession.usSsnId, pstLocal);
}

// Restores a trial that a commit has left without its lock or its timers. It may be called at any
// time, because it changes nothing while the trial needs no help.
void GoOn(CFG_TESTRUN_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(stHandle.usSessionId);
    const CFG_LOCK_CB *pstLock = pstSession ? LockOf(pstSession->uiLrId, pstSession->uiVrId, pstLocal) : nullptr;
    // An exclusive lock belongs to a commit that is still at work. Taking the shared lock again
    // now would get in its way.
    if (!pstLock || pstLock->usExclusiveNum || !IsHalted(stHandle, *pstSession, pstLocal))
        return; // goes on by itself, or a commit still works
    if (stHandle.stTimer.hTimer && TimeLeft(stHandle) <= 0)
        return; // its abort waits for the lock
    Note("TestrunGoesOn", stHandle.usSessionId);
    LockForTrial(stHandle.usSessionId, pstLocal);
    // Only the lock was missing. The timer has kept the right end, and starting it again isn't
    // needed.
    if (stHandle.stTimer.hTimer)
        return;
    // Counted from the original start, so a commit in between doesn't lengthen the trial: after
    // 200 of 600 seconds the timer gets 400. If the time ran out meanwhile it gets 1 and the trial
    // ends almost at once.
    const uint32_t uiSeconds = SecondsLeft(stHandle);
    Report(CFG_TimerTestrun_Start(&stHandle, stHandle.usSessionId, uiSeconds, pstLocal), "TimerTestrun");
    CFG_TestRun_StartBroadCast(uiSeconds, &stHandle, pstLocal);
}

// After CFG_OK *ppstHandle isn't null, and the callers use it without a test.
uint32_t ReadPara(const DMS_MSG *pstMsg, CFG_COMMIT_PARA &stPara, CFG_TESTRUN_HANDLE **ppstHandle,
                  CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    *ppstHandle = HandleOf(CfgiHead(pstMsg)->usSessionId, uiLrID, uiVrID, pstLocal);
    return *ppstHandle ? CFG_GetCkpDescriptionFromCommitReq(pstMsg, &stPara, pstLocal) : CFG_ERR_PARA_NULLPTR;
}

bool IsSame(const char *szA, const char *szB)
{
    return strcmp(szA, szB) == 0;
}

// All trials of the board, also those of virtual systems that no block names any more.
template <class Function> void ForEachTrial(CFG_LOCAL_DATA *pstLocal, Function function)
{
    // The function is called for idle handles, too, so it has to look at the state itself. It must
    // not take handles out of the list, which is being walked.
    function(pstLocal->stTestrun.stShared);
    for (CFG_TESTRUN_HANDLE &stHandle : ListOf<CFG_TESTRUN_HANDLE>(pstLocal->stTestrun.stList))
        function(stHandle);
}

} // namespace

// Takes the shared lock under which a trial keeps others from committing. The result matters to
// CFG_TestRun_ResetProc, which gives up without the lock; Begin and GoOn carry on.
uint32_t LockForTrial(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, CFG_ERR_IS_TESTRUN, &stReq, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    stReq.IsReLock = stReq.IsTransLock = 1;
    // A lock that is taken is reported as a failure at once and not waited for. GoOnWithTrials
    // offers the next chance.
    stReq.IsWait = 0;
    return Report(CFG_Lock(uiLrID, uiVrID, &stReq, pstLocal), "CFG_Lock");
}

// Brings the handle back to idle without touching the lock, which the caller has to release. The
// timers stop first, so none can fire for a trial that is half cleared.
void ResetTrial(CFG_TESTRUN_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    StopTimers(stHandle, pstLocal);
    // Comes before the checkpoint is deleted, so that a start in between doesn't want to return to
    // a file that is gone. A failure is reported, and the rest is cleared all the same.
    Report(PLT_DmEndTrial(stHandle.Vs), "EndTrial");
    GiveRoom(stHandle);
    CFG_DeleteCkpMngFile(stHandle.Vs, CFG_TESTRUN_CKP_FILE);
    stHandle.enTestrunState = CFG_TESTRUN_IDLE;
    stHandle.usSessionId = stHandle.usCancelSessionId = CFG_SESSION_NONE;
    stHandle.uiTestrunStartTime = stHandle.uiTestrunCkpCRC = stHandle.uiTimeLen = stHandle.uiRollbackRetry = 0;
    stHandle.usSavedSessionState = CFG_TESTRUN_NO_STATE;
    stHandle.ucAbortType = 0;
    // Both tokens go, the pending one as well, or the next trial could be confirmed with a token
    // of this one.
    for (char *szSecret : {stHandle.szPersistId, stHandle.szPendingPersistId})
        memset_s(szSecret, sizeof(stHandle.szPersistId), 0, sizeof(stHandle.szPersistId));
}

// False means that the path couldn't be made or the room couldn't be had. Before a new trial this
// refuses the commit; in a trial that already runs the callers go on without it.
bool KeepRoom(const CFG_TESTRUN_HANDLE &stHandle)
{
    char szPath[CFG_PATH_LEN];
    return CFG_GetTargetCkpMngFileFullPath(szPath, ROOM_FILE, stHandle.Vs) == CFG_OK && PLT_KeepRoom(szPath);
}

void GiveRoom(const CFG_TESTRUN_HANDLE &stHandle)
{
    CFG_DeleteCkpMngFile(stHandle.Vs, ROOM_FILE);
}

// For a rollback that couldn't be done now. The trial counts as running again, and its timer
// starts the next attempt after uiSeconds. The length of the trial isn't changed, so uiTimeLen
// says nothing about this wait.
void TakeBackLater(CFG_TESTRUN_HANDLE &stHandle, uint32_t uiSeconds, CFG_LOCAL_DATA *pstLocal)
{
    stHandle.enTestrunState = CFG_TESTRUN_RUNNING;
    stHandle.usCancelSessionId = CFG_SESSION_NONE;
    stHandle.usSavedSessionState = CFG_TESTRUN_NO_STATE;
    // At least 1 marks the trial as one that is being taken back although its state is RUNNING: 0
    // becomes 1, and a count of 3 stays 3. IsTakenBack relies on it.
    stHandle.uiRollbackRetry = std::max(stHandle.uiRollbackRetry, 1u);
    KeepRoom(stHandle);
    Report(CFG_TimerTestrun_Start(&stHandle, stHandle.usSessionId, uiSeconds, pstLocal), "TimerTestrun");
    CFG_BakTestrunHandle(stHandle.usSessionId, &stHandle, pstLocal);
}

bool IsTakenBack(const CFG_TESTRUN_HANDLE &stHandle)
{
    // The state alone isn't enough, since TakeBackLater sets it back to RUNNING between two
    // attempts. Beginning, prolonging and resetting a trial clear the count.
    return stHandle.enTestrunState == CFG_TESTRUN_ABORTING || stHandle.uiRollbackRetry;
}

// Tells the platform whether a start would have to take a trial back. bTrialCommit is needed for
// the first commit of a trial: the handle is still idle then and turns to RUNNING only when the
// commit has ended.
uint32_t TellPointsOfTrial(uint32_t uiVrID, bool bTrialCommit, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!bTrialCommit && (!pstHandle || pstHandle->enTestrunState == CFG_TESTRUN_IDLE))
        return Report(PLT_DmEndTrial(uiVrID), "EndTrial"); // one whose first commit failed
    PLT_DmBeginTrial(uiVrID);
    return CFG_OK;
}

void TellPointsOfAllTrials(CFG_LOCAL_DATA *pstLocal)
{
    // No commit is under way for this call, so false lets the state of each handle decide.
    ForEachTrial(pstLocal,
                 [=](const CFG_TESTRUN_HANDLE &stHandle) { TellPointsOfTrial(stHandle.Vs, false, pstLocal); });
}

void GoOnWithTrials(CFG_LOCAL_DATA *pstLocal)
{
    ForEachTrial(pstLocal, [=](CFG_TESTRUN_HANDLE &stHandle) {
        // Trials that are being aborted are left out, as the rollback works with the lock and the
        // session itself.
        if (stHandle.enTestrunState == CFG_TESTRUN_RUNNING)
            GoOn(stHandle, pstLocal);
    });
}

// ---- The life of a trial ---------------------------------------------------------------------------

uint32_t CFG_TestRun_BeginProc(uint16_t usSessionId, uint32_t uiTimeoutLen, uint32_t uiQuiet, CFG_LOCAL_DATA *pstLocal)
{
    // uiTimeoutLen is in seconds. uiQuiet is set when an edit joins a running trial: the time
    // starts anew, but nothing is logged or traced, and a failure leaves the old trial alive.
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_TESTRUN_HANDLE *pstHandle = HandleOf(usSessionId, uiLrID, uiVrID, pstLocal);
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    // Has to be read before the next statement overwrites the state.
    const bool bAgain = uiQuiet && pstHandle->enTestrunState == CFG_TESTRUN_RUNNING;
    pstHandle->enTestrunState = CFG_TESTRUN_RUNNING;
    // Begin takes the session for the timer and the lock from the handle, so the owner must be in
    // place before it.
    SetOwner(*pstHandle, usSessionId, pstLocal);
    if (uint32_t uiRet = Begin(*pstHandle, uiVrID, uiTimeoutLen, pstLocal)) {
        Fail(uiRet, "TestrunStartFailed");
        // A new trial that failed is cleared completely, with its checkpoint, room and pending
        // token. The state was already RUNNING, so without this the handle would show a trial that
        // has no timer to end it.
        if (!bAgain) // one that nobody has confirmed goes on without its lock
            CFG_TestRun_EndProc(usSessionId, pstLocal);
        return uiRet;
    }
    // Only now does the token count. It also has to be in the handle before CFG_BakTestrunHandle
    // gets it.
    TakePersistId(*pstHandle);
    Report(CFG_BakTestrunHandle(usSessionId, pstHandle, pstLocal), "BakTestrunHandle");
    if (!uiQuiet) {
        CFG_TestRun_ReportNetconfConfirmedCommit(usSessionId, uiVrID, uiTimeoutLen, CFG_TESTRUN_EVT_BEGIN, pstLocal);
        Trace(*pstHandle, 0, CFG_OK);
    }
    return CFG_OK;
}

uint32_t CFG_TestRun_UpdateProc(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // Lends the trial to a commit with changes. State, start time and length stay in the handle,
    // so GoOn can work out the remaining time if the commit ends without settling the trial.
    uint32_t uiLrID = 0, uiVrID = 0;
    if (!DEP_GetSessionCB(usSessionId))
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSessionCB");
    CFG_TESTRUN_HANDLE *pstHandle = HandleOf(usSessionId, uiLrID, uiVrID, pstLocal);
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    // The timers stop before the lock is released, so the trial doesn't fall due while the commit
    // is at work.
    StopTimers(*pstHandle, pstLocal);
    uint32_t uiRet = CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_TRANS, pstLocal);
    // The commit goes on even so. The trace keeps the result, the caller gets CFG_OK.
    if (uiRet)
        Fail(uiRet, "CFG_UnLock");
    Trace(*pstHandle, 1, uiRet);
    return CFG_OK;
}

uint32_t CFG_TestRun_ResetProc(uint16_t usSessionId, uint32_t uiTimeoutLen, CFG_LOCAL_DATA *pstLocal)
{
    // Gives a running trial a new time and perhaps a new owner, without a new checkpoint. The
    // configuration to return to stays the one from before the first trial commit.
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_TESTRUN_HANDLE *pstHandle = HandleOf(usSessionId, uiLrID, uiVrID, pstLocal);
    const CFG_SESSION_CB *pstOwner = pstHandle ? DEP_GetSessionCB(pstHandle->usSessionId) : nullptr;
    if (!pstOwner) {
        CFG_DEBUG("CFG NULL PTR: func=[%s] line=[%d] \r\n", __func__, __LINE__);
        return Fail(CFG_ERR_PARA_NULLPTR, "TestrunRestFailed");
    }
    // The old trial goes on until the new one has all that it needs.
    CFG_DEBUG("time out len %d \r\n", uiTimeoutLen);
    // The old owner's lock goes first, then the new owner takes its own. They may be the same
    // session, and for a moment the trial holds none.
    CFG_UnLock(pstOwner->uiLrId, pstOwner->uiVrId, pstOwner->usSsnId, CFG_UNLOCK_TRANS, pstLocal);
    uint32_t uiRet = LockForTrial(usSessionId, pstLocal);
    // Lock and timer are to be had together or not at all: if the timer fails, the new lock is
    // released again.
    if (!uiRet && (uiRet = CFG_TimerTestrun_Start(pstHandle, usSessionId, uiTimeoutLen, pstLocal)))
        CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_TRANS, pstLocal);
    if (uiRet) {
        // The handle still has the old owner, start and length, so GoOn restores the old trial
        // with the time it had left. This is why the fields are written only below.
        GoOn(*pstHandle, pstLocal);
        return Fail(uiRet, "TestrunRestFailed");
    }
    SetOwner(*pstHandle, usSessionId, pstLocal);
    pstHandle->uiTestrunStartTime = SecondsNow();
    pstHandle->uiTimeLen = uiTimeoutLen * 1000;
    pstHandle->uiRollbackRetry = 0;
    TakePersistId(*pstHandle);
    CFG_BakTestrunHandle(usSessionId, pstHandle, pstLocal);
    return CFG_TestRun_ReportNetconfConfirmedCommit(usSessionId, uiVrID, uiTimeoutLen, CFG_TESTRUN_EVT_ABORT, pstLocal);
}

// Ends a trial for good, whether it was confirmed or failed to begin. The result is CFG_OK also
// when the session or its handle can't be found, so a caller can't learn from it that nothing was
// ended.
uint32_t CFG_TestRun_EndProc(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_TESTRUN_HANDLE *pstHandle = pstSession ? HandleOf(usSessionId, uiLrID, uiVrID, pstLocal) : nullptr;
    if (!pstHandle) {
        Fail(CFG_ERR_PARA_NULLPTR, "GetSessionCB");
        return CFG_OK;
    }
    uint32_t uiRet = CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_TRANS, pstLocal);
    if (uiRet)
        Fail(uiRet, "CFG_UnLock");
    // Comes before the reset, because the record takes owner and length from the handle, and
    // CFG_DBG_InsertTestrunRec drops a handle without a session.
    Trace(*pstHandle, 1, uiRet);
    ResetTrial(*pstHandle, pstLocal);
    // After the reset, so that an idle handle is passed on.
    CFG_BakTestrunHandle(usSessionId, pstHandle, pstLocal);
    CFG_TestRun_ReportNetconfConfirmedCommit(usSessionId, uiVrID, 0, CFG_TESTRUN_EVT_COMPLETE, pstLocal);
    // Last of all, as the report above still needs the session for the user's name and address.
    if (pstSession->ucDeleteFlags & CFG_SSN_DELETE_AFTER_TRIAL)
        CFG_SendDelSsnReq2CFG(usSessionId, 0, pstLocal);
    return CFG_OK;
}

uint32_t CFG_TestRun_ConfirmTrial(uint16_t usSessionId, const CFG_COMMIT_PARA *pstPara, CFG_TESTRUN_HANDLE *pstHandle,
                                  uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    // CFG_TestRun_EndProc releases the lock of the session it is given. Who confirms with a token
    // may be another session than the owner, so the owner is named then.
    return CFG_TestRun_EndProc(pstPara->szPersistId[0] ? pstHandle->usSessionId : usSessionId, pstLocal);
}

// Tells whether a trial may begin now. CFG_ERR_SYSTEM_BUSY comes with the reason, which is stored
// in the local data before the return.
uint32_t CFG_Testrun_BeginCheckCond(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (DEP_VsStateGet(stVrCb.uiLrID, stVrCb.uiVrID) == CFG_VS_RESETTING) { // its commit is still to come
            CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_ROLLBACK_RESET);
            return CFG_ERR_SYSTEM_BUSY;
        }
    if (pstLocal->stSession.stConfigInit.uiState == CFG_INITALL_RUNNING) { // so is its script
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_INNER_CONFIG);
        return CFG_ERR_SYSTEM_BUSY;
    }
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const CFG_TESTRUN_HANDLE *pstOfAll = CFG_GetVsTestrunHandle(0, pstLocal);
    // Refuses only in the mode with several virtual systems, and only if the trial behind the
    // handle of system 0 is active and isn't the one that the session would use itself. A trial of
    // that system thus keeps the others from beginning one.
    if (!pstLocal->uiVsMode || !pstSession || !pstOfAll || pstOfAll->enTestrunState == CFG_TESTRUN_IDLE ||
        pstOfAll == CFG_GetVsTestrunHandle(pstSession->uiVrId, pstLocal)) // it is the session's own trial
        return CFG_OK;
    CFG_DEBUG("LS ssnID %u is testruning, cancel ssnID is %u, testrun state is %u.\r\n", pstOfAll->usSessionId,
              pstOfAll->usCancelSessionId, pstOfAll->enTestrunState);
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_TESTRUN);
    return CFG_ERR_SYSTEM_BUSY;
}

// Refuses a one-stage edit while a trial runs and cleans up after it. The context stays with the
// caller, who must not go on with the edit after CFG_ERR_IS_TESTRUN.
uint32_t CFG_JudgeOnePhaseTestRunState(uint16_t usSessionId, CFG_SESSION_CB *pstSession, uint16_t,
                                       CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(pstSession->uiVrId, pstLocal);
    if (!pstHandle || pstHandle->enTestrunState != CFG_TESTRUN_RUNNING)
        return CFG_OK;
    // The refused changes are dropped, or they would still be in the candidate at the session's
    // next commit.
    DropCandidate(usSessionId, pstLocal);
    // Without this the session would still count as committing although nothing more will come.
    pstSession->uiSsnFlags &= ~CFG_SSNFLAG_COMMITTING;
    Report(CFG_CreateEditConfigRspOnReady(pstContext->pMsg, CFG_ERR_IS_TESTRUN, pstLocal, ppstRsp), "CreateEditRsp");
    return CFG_ERR_IS_TESTRUN;
}

// ---- Parameters of commits -------------------------------------------------------------------------

uint32_t CFG_JudgeLabelCkpOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint32_t *puiOutcome, DMS_MSG *,
                                   DMS_MSG **ppstRsp)
{
    CFG_COMMIT_PARA stPara{};
    CFG_TESTRUN_HANDLE *pstHandle = nullptr;
    if (uint32_t uiRet = ReadPara(pstMsg, stPara, &pstHandle, pstLocal))
        return uiRet;
    // A commit without a label has nothing to judge.
    if (!stPara.szLabel[0])
        return CFG_OK;
    const uint32_t uiVrID = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId)->uiVrId;
    // A refusal takes one of two ways. CFG_INFO_DCN_PROTECTED is returned as the result, and the
    // caller ends the commit. The others are put into an answer here, with CFG_COMMIT_HANDLED as
    // the outcome and CFG_OK as the result if the answer could be made.
    const uint32_t uiRefusal = RefuseLabelledCheckpoint(uiVrID, stPara.szLabel, pstLocal);
    if (!uiRefusal || uiRefusal == CFG_INFO_DCN_PROTECTED) // which is a result of its own
        return uiRefusal;
    *puiOutcome = CFG_COMMIT_HANDLED;
    return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_COMMIT_FAILED, uiRefusal, pstLocal,
                                          ppstRsp);
}

uint32_t CFG_CopyPersistOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint32_t *, DMS_MSG *, DMS_MSG **)
{
    // The token is stored as pending only. TakePersistId makes it valid after the trial has begun
    // or been prolonged.
    CFG_COMMIT_PARA stPara{};
    CFG_TESTRUN_HANDLE *pstHandle = nullptr;
    if (uint32_t uiRet = ReadPara(pstMsg, stPara, &pstHandle, pstLocal))
        return uiRet;
    // An empty one, too: a refused trial must not leave its token to the next.
    memcpy(pstHandle->szPendingPersistId, stPara.szPersist, sizeof(pstHandle->szPendingPersistId));
    return CFG_OK;
}

uint32_t CFG_JudgePersistOnCommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint32_t *puiOutcome, DMS_MSG *,
                                  DMS_MSG **)
{
    CFG_COMMIT_PARA stPara{};
    CFG_TESTRUN_HANDLE *pstHandle = nullptr;
    if (uint32_t uiRet = ReadPara(pstMsg, stPara, &pstHandle, pstLocal))
        return uiRet;
    CFG_DEBUG("compare the persist identifiers of the trial and the commit\r\n");
    const char *szToken = pstHandle->szPersistId;
    const bool bNamed = stPara.szPersistId[0] != '\0', bMatches = IsSame(szToken, stPara.szPersistId);
    uint32_t uiRefusal = CFG_OK;
    // Take a trial with the token "a". A commit that confirms with "a" passes from any session.
    // One that confirms with "b" but brings "a" in szPersist passes from the owner only. One that
    // names nothing is refused with CFG_ERR_IS_TESTRUN. If the trial has no token, a commit that
    // names nothing passes, since both are empty.
    if (!bMatches && !IsSame(szToken, stPara.szPersist))
        uiRefusal = bNamed ? CFG_INFO_WRONG_PERSIST_ID : CFG_ERR_IS_TESTRUN;
    else if (bNamed && !bMatches && pstHandle->usSessionId != CfgiHead(pstMsg)->usSessionId)
        uiRefusal = CFG_INFO_WRONG_PERSIST_ID;
    if (uiRefusal)
        *puiOutcome = CFG_COMMIT_HANDLED;
    return uiRefusal;
}

// ---- The question whether a commit confirms the trial ----------------------------------------------

uint32_t CFG_TestRun_SendMidAlterReq(DMS_MSG *pstMsg, uint16_t usSessionId, uint32_t uiReceiver, uint32_t uiInfoCode,
                                     DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal)
{
    // Puts the commit into the wait queue and asks the agent. Nothing of the trial is changed, so
    // its time runs on while the question is open.
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_InsertMsg2WaitQueue(pstMsg, ANSWER_MS, &pstContext, pstLocal))
        return Fail(uiRet, "InsertMsg");
    // Each failure after the insertion must take the context out again, or the commit would wait
    // for an answer to a question that was never put.
    auto giveUp = [&](uint32_t uiRet, const char *szItem) {
        CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal);
        return Fail(uiRet, szItem);
    };
    pstContext->usMsgType = CFG_CFGI_MID_ALTER;
    auto *pstAlter = NewBlock<CFG_TESTRUN_ALTER_CTX>(pstLocal);
    if (!pstAlter)
        return giveUp(CFG_ERR_MALLOC_FAILED, "pstTestrunContext");
    pstContext->pUserData = pstAlter;
    // Set before the next step can fail, so that deleting the context also frees the block.
    pstContext->pfnDestroy = CFG_DeleteTestrunAlterContext;
    // The context keeps a copy of its own, which CFG_DeleteTestrunAlterContext frees. The pointer
    // stays null if there is no edit answer.
    if (pstEditRsp && !(pstAlter->pstEditRsp = CFG_CopyCommMsg(pstEditRsp, pstLocal)))
        return giveUp(CFG_ERR_COPY_MSG_FAILED, "CopyCommMsg");
    DMS_MSG *pstQuestion = CFG_CreateYesNoMidAlterReq(usSessionId, MsgTransNo(pstMsg), uiInfoCode, pstLocal);
    if (!pstQuestion)
        return giveUp(CFG_ERR_MALLOC_FAILED, "CreateYesNo");
    uint32_t uiRet = CFG_MsgSend(uiReceiver, pstQuestion, pstLocal);
    return uiRet ? giveUp(uiRet, "MsgSend") : CFG_OK;
}

void CFG_DeleteTestrunAlterContext(void *pvAlter, CFG_LOCAL_DATA *pstLocal)
{
    // Block takes the memory over and frees it at the end. The edit answer hangs on it as a plain
    // pointer and has to be freed by hand. A null pvAlter does nothing.
    Block<CFG_TESTRUN_ALTER_CTX> pstAlter(static_cast<CFG_TESTRUN_ALTER_CTX *>(pvAlter));
    if (pstAlter && pstAlter->pstEditRsp)
        CFG_FreeCommMsg(pstAlter->pstEditRsp, pstLocal);
}

// ---- What others hear about a trial ----------------------------------------------------------------

uint32_t CFG_TestRun_StartBroadCast(uint32_t uiTimeoutLen, CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TimerTestrunBroadCast_Stop(pstHandle, pstLocal);
    // A trial of 600 seconds is told about every 60 seconds, one of 45 seconds every 10.
    return CFG_TimerTestrunBroadCast_Start(pstHandle, uiTimeoutLen <= LAST_MINUTE ? NOTICE_PERIOD : LAST_MINUTE,
                                           pstLocal);
}

// Announces the seconds that are left, and shortens its own period towards the end.
uint32_t CFG_TestRunBroadCast_TimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t LOG_TIME_LEFT = 0x0815111C;
    auto *pstHandle = pstPara ? TimerOwner<CFG_TESTRUN_HANDLE>(pstPara) : nullptr;
    if (!pstHandle)
        return CFG_ERR_PARA_NULLPTR;
    // The trial has ended or is being taken back, so the timer stops itself here.
    if (pstHandle->enTestrunState != CFG_TESTRUN_RUNNING)
        return CFG_TimerTestrunBroadCast_Stop(pstHandle, pstLocal);
    const int64_t llLeft = TimeLeft(*pstHandle);
    // Nothing is left to announce. The timer of the trial itself starts the abort.
    if (llLeft <= 0)
        return CFG_OK;
    LOG_NOTIFICATION stNotification{};
    LOG_OutputNotificationInit(&stNotification);
    LOG_OutputNotificationExt(&stNotification, LOG_TIME_LEFT, pstHandle->Vs, "%u", static_cast<uint32_t>(llLeft));
    // With 60 seconds or less left the timer is started again with 10 seconds. Before that it
    // keeps its period.
    return llLeft <= LAST_MINUTE ? CFG_TimerTestrunBroadCast_Start(pstHandle, NOTICE_PERIOD, pstLocal) : CFG_OK;
}

uint32_t CFG_TestRun_ReportNetconfConfirmedCommit(uint16_t usSessionId, uint32_t uiVrID, uint32_t uiTimeoutLen,
                                                  uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t LOG_TRIAL_EVENT = 0x081510FC, LOG_TRIAL_DIAG = 0x081510FE;
    constexpr char FORMAT[] = "%s%hu%_T_21%u%_T_4%_VSID";
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // The session is needed even for a timeout, whose entry doesn't name it.
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    char szUser[CFG_SSN_USERNAME_SIZE + 1] = "-";
    CFG_TERMINAL_ADDR stAddr{};
    // Nobody caused a timeout, so the entry gets "-" as the user, CFG_SESSION_NONE and an empty
    // address.
    if (uiEvent == CFG_TESTRUN_EVT_TIMEOUT) {
        usSessionId = CFG_SESSION_NONE;
    } else {
        DEP_SessionGetUserNameNotEmpty(pstSession, szUser, sizeof(szUser));
        CFG_TerminalInfo2IPV4IPV6(pstSession->auiTerminal, &stAddr);
    }
    // Both logs share FORMAT, so a change to it must be made in the arguments of both calls. The
    // event is passed by its address, the other numbers by value.
    SSP_EventLog(pstLocal->ThisCid, LOG_TRIAL_EVENT, FORMAT, szUser, usSessionId, &stAddr, uiTimeoutLen, &uiEvent,
                 uiVrID);
    SSP_DiagLog(pstLocal->ThisCid, LOG_TRIAL_DIAG, FORMAT, szUser, usSessionId, &stAddr, uiTimeoutLen, &uiEvent,
                uiVrID);
    return CFG_OK;
}

// ---- A new master ----------------------------------------------------------------------------------

bool CFG_IsTestRunCompleteOnPromptPrimary(CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *)
{
    // On a new master a running trial counts as confirmed. One that is being aborted doesn't, as
    // its rollback still has to be finished.
    return pstHandle && pstHandle->enTestrunState == CFG_TESTRUN_RUNNING;
}

uint32_t CFG_ReportNetconfConfirmedCommitOnPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    // Must come before CFG_ResetTestrunHandleOnPromptPrimary, which sets the running trials to
    // idle, so that none would be found here.
    ForEachTrial(pstLocal, [=](CFG_TESTRUN_HANDLE &stHandle) {
        if (CFG_IsTestRunCompleteOnPromptPrimary(&stHandle, pstLocal))
            CFG_TestRun_ReportNetconfConfirmedCommit(0, stHandle.Vs, 0, CFG_TESTRUN_EVT_COMPLETE, pstLocal);
    });
    return CFG_OK;
}

uint32_t CFG_ResetTestrunHandleOnPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    // Collected here because the reset makes these trials look like the idle ones, and KeepCommits
    // has to wait until the loop and TellPointsOfAllTrials are done.
    std::vector<uint32_t> confirmed;
    ForEachTrial(pstLocal, [&](CFG_TESTRUN_HANDLE &stHandle) {
        const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetVsRollbackHandle(stHandle.Vs, pstLocal);
        if (CFG_IsTestRunCompleteOnPromptPrimary(&stHandle, pstLocal)) {
            ResetTrial(stHandle, pstLocal);
            confirmed.push_back(stHandle.Vs);
        } else if (stHandle.enTestrunState == CFG_TESTRUN_ABORTING && pstRollback &&
                   pstRollback->uiLastResult != CFG_ROLLBACK_RUNNING) { // else the rollback is taken over
            TakeBackLater(stHandle, CFG_TESTRUN_RETRY_SECONDS, pstLocal);
        }
    });
    TellPointsOfAllTrials(pstLocal); // a trial's first commit comes before the news of the trial
    // Only after the platform knows that these trials are over may their commits be kept.
    for (uint32_t uiVrID : confirmed)
        KeepCommits(uiVrID, pstLocal);
    return CFG_OK;
}

// ---- Records for debugging -------------------------------------------------------------------------

uint32_t CFG_DBG_InsertTestrunRec(uint32_t uiType, void *pvHandle, uintptr_t uEvent, uintptr_t uResult)
{
    // A handle without a session leaves no record, and that is no failure: an idle one has
    // CFG_SESSION_NONE as its owner.
    const auto *pstHandle = static_cast<const CFG_TESTRUN_HANDLE *>(pvHandle);
    const CFG_SESSION_CB *pstSession = pstHandle ? DEP_GetSessionCB(pstHandle->usSessionId) : nullptr;
    if (!pstSession)
        return CFG_OK;
    CFG_TESTRUN_DBG_REC stRec{.uiVsId = pstHandle->Vs,
                              .uiEvent = static_cast<uint32_t>(uEvent),
                              .usSessionId = pstHandle->usSessionId,
                              .usSessionState = pstSession->usState,
                              .uiResult = static_cast<uint32_t>(uResult),
                              .uiTimeoutLen = pstHandle->uiTimeLen / 1000,
                              .usCancelSessionId = pstHandle->usCancelSessionId,
                              .ucAbortType = pstHandle->ucAbortType};
    QEB_SystimeGet(&stRec.stTime);
    return CMF_InsertOneDebugInfoNode(uiType, &stRec, sizeof(stRec));
}

uint32_t CFG_DBG_FormatAllTestrunRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    // Without somewhere to print to, the caller gets 1 and nothing is shown.
    if (!pvOutput || !pfnPrint)
        return 1;
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The trace of trial state from cfg: \r\n",
        "\r\nStartTime                          VSId    Session TestrunEvt SessionState Rst TimerLen CancelSsn "
        "IsTimerAbort\r\n",
        [&] {
            // The columns follow the heading above, so a change to one has to be made in the
            // other. The length is shown in seconds, as it was recorded.
            OldestFirst<const CFG_TESTRUN_DBG_REC>(uiType, [&](const CFG_TESTRUN_DBG_REC &stRec) {
                const QEB_SYSTIME stTime = stRec.stTime;
                output.Line("%s0x%04x  0x%04x  0x%01x        0x%02x         0x%01x %05u    0x%04x  %u\r\n",
                            TimeColumn(stTime).szText, stRec.uiVsId, stRec.usSessionId, stRec.uiEvent,
                            stRec.usSessionState, stRec.uiResult, stRec.uiTimeoutLen, stRec.usCancelSessionId,
                            stRec.ucAbortType);
            });
        });
}

// A commit that begins one, and has got as far as a partner.
static bool IsTrialBegunElsewhere(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Needed because the handle stays idle until the commit has ended. Until then only the waiting
    // request shows that a trial is coming.
    uint16_t usQueueId = CFG_QUEUE_NONE;
    // No queue or an empty one means that no commit waits.
    if (CFG_GetWaitQueueID(pstLocal->uiLrID, 0, pstLocal, &usQueueId) || CFG_IsNullQueue(usQueueId, pstLocal))
        return false;
    for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList)) {
        // A context whose session has gone is passed over, since its virtual system can't be told.
        const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(stContext.usSessionId);
        if (IsTrial(CommitContext(&stContext)) && pstSession && pstSession->uiVrId != uiVrID)
            return true;
    }
    return false;
}

bool IsTrialElsewhere(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    bool bFound = false;
    // Trials that run and trials that are being taken back both count. The loop has no early exit,
    // so the finds are gathered with an or.
    ForEachTrial(pstLocal, [&](const CFG_TESTRUN_HANDLE &stHandle) {
        bFound |= stHandle.enTestrunState != CFG_TESTRUN_IDLE && stHandle.Vs != uiVrID;
    });
    return bFound || IsTrialBegunElsewhere(uiVrID, pstLocal);
}

uint32_t TrialStateOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetVsTestrunHandle(uiVrID, pstLocal);
    // A virtual system without a handle has no trial and counts as idle, so callers need no test
    // for null.
    return pstTestrun ? pstTestrun->enTestrunState : uint32_t{CFG_TESTRUN_IDLE};
}

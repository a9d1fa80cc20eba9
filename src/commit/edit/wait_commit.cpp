// Edits that lock the configuration must be committed in time, or everybody else waits for ever.
#include "commit/edit/wait_commit.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

// One hour in milliseconds, the waiting time given to the queue for the discard request. That is
// six times CFG_WAIT_COMMIT_MS, which is ten minutes.
constexpr uint32_t DISCARD_WAIT_MS = 3600000;

bool HasWaitingRequest(uint16_t usSessionId, uint16_t usQueueId, const CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList))
        if (stContext.usSessionId == usSessionId)
            return true;
    return false;
}

// Not that of a rollback or a clear, which the session may have beside it.
bool IsOfEdits(const CFG_LOCK_NODE &stLock)
{
    return stLock.LockEvt == CFG_ERR_IS_COMMIT || stLock.LockEvt == CFG_LOCKEVT_EDIT_CONFIG;
}

CFG_WAIT_COMMIT_TIMER *FirstTimer()
{
    return static_cast<CFG_WAIT_COMMIT_TIMER *>(DEP_WaitCommitTimerGet());
}

// Reads the number through the session record that owns the timer, so a timer must be stopped
// before its session record goes away.
bool IsOf(const CFG_WAIT_COMMIT_TIMER &stTimer, uint16_t usSessionId)
{
    return TimerOwner<CFG_SESSION_CB>(&stTimer.stPara)->usSsnId == usSessionId;
}

} // namespace

// Expects the session to hold its edit lock already. The new timer goes to the head of the
// depository's list, so the order of the list says nothing about which timer fires first.
uint32_t CFG_StartWaitCommitTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "WaitCommit");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    const CFG_LOCK_NODE *pstLock = CFG_GetSessionLock(pstLocal->uiLrID, pstSession->uiVrId, usSessionId, pstLocal);
    // Without the lock of its edits the session keeps nobody waiting, so this is noted and still
    // counts as success.
    if (!pstLock || !IsOfEdits(*pstLock)) {
        Note("EditLockFail");
        return CFG_OK;
    }
    // A running timer isn't started afresh, so the time counts from the first edit: a second edit
    // nine minutes later leaves one minute, not ten.
    if (IsCommitAwaited(usSessionId))
        return CFG_OK;
    Block<CFG_WAIT_COMMIT_TIMER> timer(NewBlock<CFG_WAIT_COMMIT_TIMER>(pstLocal));
    if (!timer)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstTimer");
    // Filled in before the start, because the timer is given the address of stPara and may come
    // back with it.
    timer->stPara = {.uiEvt = CFG_TIMER_WAIT_COMMIT, .ullOwner = TimerOwnerOf(pstSession)};
    timer->uiMs = CFG_WAIT_COMMIT_MS;
    // It has to be a loop timer: CFG_WaitCommitTimeout may find the session busy and do nothing,
    // and then counts on the next firing.
    if (uint32_t uiRet = CFG_RelTimerStart(&timer->hTimer, pstLocal->CompHandle, timer->uiMs, &timer->stPara, 0, 0,
                                           CFG_TIMER_LOOP, pstLocal))
        return Fail(uiRet, "RelTimerStart");
    // Linked only once the timer runs. If the start fails, the block is freed on return and the
    // list has never seen it.
    timer->pstNext = FirstTimer();
    return DEP_WaitCommitTimerSet(timer.release());
}

uint32_t CFG_StopWaitCommitTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_COMMIT_TIMER *pstBefore = nullptr, *pstTimer = FirstTimer();
    // Keeps the predecessor at hand, since the list is linked one way only and the timer has to be
    // cut out of it.
    for (; pstTimer && !IsOf(*pstTimer, usSessionId); pstTimer = pstTimer->pstNext)
        pstBefore = pstTimer;
    if (!pstTimer)
        return CFG_OK;
    CFG_DEBUG("CFG_StopWaitCommitTimer will stop a timer");
    // A failure is only reported; the record leaves the list all the same.
    Report(CFG_RelTimerStop(&pstTimer->hTimer, &pstTimer->stPara, pstLocal), "RelTimerStop");
    // Takes over the block and frees it at the end of the function, after pstNext has been read
    // from it.
    const Block<CFG_WAIT_COMMIT_TIMER> stopped(pstTimer);
    // The first timer has no predecessor, so the depository's head has to move on instead.
    if (!pstBefore)
        return DEP_WaitCommitTimerSet(stopped->pstNext);
    pstBefore->pstNext = stopped->pstNext;
    return CFG_OK;
}

bool IsCommitAwaited(uint16_t usSessionId)
{
    for (const CFG_WAIT_COMMIT_TIMER *pstTimer = FirstTimer(); pstTimer; pstTimer = pstTimer->pstNext)
        if (IsOf(*pstTimer, usSessionId))
            return true;
    return false;
}

// Drops the session's edits by sending the DBMS a discard request in the session's name. If any
// part of that fails, the timer is left running and the next firing tries again.
uint32_t CFG_WaitCommitTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstOwner = TimerOwner<CFG_SESSION_CB>(pstPara);
    if (!pstOwner)
        return Fail(CFG_ERR_PARA_INVALID, "WaitComTimeout");
    uint16_t usSessionId = pstOwner->usSsnId, usQueueId = CFG_QUEUE_NONE;
    Fail(CFG_ERR_MSG_PROC_TIME_OUT, "WaitComTimeout");
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    // Whatever the session is doing with its edits or its lock comes first; the timer fires again.
    const CFG_LOCK_NODE *pstLock = CFG_GetSessionLock(pstOwner->uiLrId, pstOwner->uiVrId, usSessionId, pstLocal);
    // A session without a lock passes this test; one that holds a lock for something other than
    // edits doesn't.
    if (pstOwner->usState != CFG_SESSION_STATE_READY || (pstOwner->uiSsnFlags & CFG_SSNFLAG_COMMITTING) ||
        (pstLock && !IsOfEdits(*pstLock)) || HasWaitingRequest(usSessionId, usQueueId, pstLocal))
        return CFG_OK;

    Msg discard(CFG_SimulateDiscardOrgReq(usSessionId, pstLocal));
    if (!discard)
        return Fail(CFG_ERR_MALLOC_FAILED, "pDiscardOrgReq");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Queued before it is sent, so that the context is there when the answer comes.
    if (uint32_t uiRet = CFG_Insert2Queue(discard.get(), pstLocal, usQueueId, DISCARD_WAIT_MS, &pstContext))
        return Fail(uiRet, "Insert2Queue");
    // Names the step under way, so that the common failure path below reports the right one.
    const char *szItem = "UpdateSession";
    uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_DELETE_TRANS, pstLocal);
    if (uiRet == CFG_OK) {
        szItem = "CFG_MsgSend";
        uiRet = CFG_MsgSend(pstLocal->uiDbmsCid, discard.release(), pstLocal);
    }
    // Stopped only now that the discard is on its way; before this point a failure still needs the
    // timer.
    if (uiRet == CFG_OK)
        return CFG_StopWaitCommitTimer(usSessionId, pstLocal);
    // Back to ready, or the state check above would turn away every later firing. The queued
    // context goes too, since HasWaitingRequest would find it and do the same.
    CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal);
    CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return Fail(uiRet, szItem);
}

/*
 * Lets parked requests run again: a copy of the message goes through the component's receive
 * function as if it had just arrived. A pass over a domain serves its exclusive queue first and
 * its shared queue second, because a replayed exclusive request may take the lock that the shared
 * ones need. Before each queue is served, the lock checks in the lower half tell whether it may
 * move, from the locks held and, for a virtual system, from what waits in the logical system's
 * queues. The exclusive-wait flag in the domain's lock and the shared-wait stamp in the local data
 * carry the balance between both kinds from one pass to the next. Edit pipelines go another way:
 * their head stays in the queue while its copy runs.
 */
#include "frame/queue/queue_schedule.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "session/delete_session.h"
#include "session/session.h"

namespace
{

// 600,000 in all; a wait of exactly this length already counts as over time.
constexpr uint64_t SHARE_WAIT_MS = 10 * 60 * 1000;

// An id at or past QueueNum, or a queue array that does not exist, gives null instead of a read
// past the end. The result points into the array, so nobody frees it.
const CFG_MSG_QUEUE *Queue(uint16_t usQueueId, const CFG_LOCAL_DATA *pstLocal)
{
    bool bValid = pstLocal->pstWaitQueue && usQueueId < pstLocal->QueueNum;
    return bValid ? &pstLocal->pstWaitQueue[usQueueId] : nullptr;
}

// An unknown queue counts as empty. A caller that got a number above 0 may therefore index
// pstWaitQueue with this id directly, as PutFirst and CFG_ScheduleOnePipeQueue do.
uint32_t Waiting(uint16_t usQueueId, const CFG_LOCAL_DATA *pstLocal)
{
    const CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    return pstQueue ? pstQueue->stMsgList.uiCount : 0;
}

// Both kinds together, for exclusive requests have to wait for either: two shared locks and no
// exclusive one give 2, which stops an exclusive request but not a shared one.
uint32_t Held(const CFG_LOCK_CB &stLock)
{
    return stLock.usShareNum + stLock.usExclusiveNum;
}

// Runs a copy of a queued request. A test run may not be changed meanwhile.
uint32_t Replay(DMS_MSG *pstCopy, const CFG_NAMED_DATA &stNamed, CFG_LOCAL_DATA *pstLocal)
{
    // The named data accompanies the copy just for the length of the call. It is cleared
    // afterwards, so that a message which arrives later does not inherit it.
    pstLocal->stReplayed = stNamed;
    CFG_SetTestrunForbidAlter(pstLocal, 1);
    uint32_t uiRet = pstLocal->CompRecv(pstCopy, pstLocal);
    CFG_SetTestrunForbidAlter(pstLocal, 0);
    pstLocal->stReplayed = {};
    // Freed after success and failure alike: the caller gives the copy away and must not touch it
    // again.
    CMF_FreeMsgRtnPtr(pstCopy);
    return uiRet ? Fail(uiRet, "pfScheduler") : CFG_OK;
}

// Where the wait of a queued request ends. One that runs and is refused again stands at the end of its queue, and goes
// on waiting: its time does not begin anew.
class Wait
{
public:
    // Takes values and no pointer, so that GoOn does not depend on the context still being there
    // after the message was taken out. Without a context ullEnd stays 0, and GoOn then does
    // nothing.
    explicit Wait(const CFG_WAIT_MSG_BUF *pstContext)
    {
        if (!pstContext)
            return;
        uiSender = pstContext->uiSendId;
        usSessionId = pstContext->usSessionId;
        uiTransNo = pstContext->uiTransNo;
        ullEnd = pstContext->ullWaitEnd;
    }
    // Knows the request again as the last of its queue, with the same sender, session and
    // transaction number and a later end than before; anything else at the tail keeps its time.
    // Example: the wait was to end at 50,000, and at 20,000 the request is refused and parked
    // until 80,000. It gets a timeout of 30,000 and so ends at 50,000 after all.
    void GoOn(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal) const
    {
        const CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
        // The cast from list node to request holds as long as the node is the first member of
        // CFG_WAIT_MSG_BUF.
        auto *pstLast = reinterpret_cast<CFG_WAIT_MSG_BUF *>(pstQueue ? PLT_ListLast(&pstQueue->stMsgList) : nullptr);
        if (!ullEnd || !pstLast || pstLast->uiSendId != uiSender || pstLast->usSessionId != usSessionId ||
            pstLast->uiTransNo != uiTransNo || pstLast->ullWaitEnd <= ullEnd)
            return;
        const uint64_t ullNow = KEL_MillSecNow();
        // If the old end has passed, the unsigned difference would wrap to a huge number: with an
        // end of 50,000 and the time at 50,200 the timeout is 1 instead.
        CFG_AdjustMsgTimeout(pstLast, ullEnd > ullNow ? static_cast<uint32_t>(ullEnd - ullNow) : 1, pstLocal);
    }

private:
    uint32_t uiSender = 0, uiTransNo = CFG_TRANS_NONE;
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint64_t ullEnd = 0;
};

// The result goes to Report and no further, so the caller carries on with its pass whatever became
// of this request.
void ScheduleHead(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_ScheduleQueue(usQueueId, pstLocal), "ScheduleQueue");
}

// The first request for which that holds goes to the head of its queue. It overtakes none of its own session.
template <class Predicate> bool PutFirst(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal, Predicate mayRun)
{
    // Indexed without a check: the caller must have seen through Waiting that the queue exists and
    // is not empty.
    DLL_LIST &stList = pstLocal->pstWaitQueue[usQueueId].stMsgList;
    // Looks for the first entry of the same session and asks whether it is the candidate itself.
    // With sessions A, B, A in the queue the third entry does not qualify, even if it may run, so
    // the requests of A keep their order.
    auto IsFirstOfSession = [&](const CFG_WAIT_MSG_BUF &stParked) {
        for (const CFG_WAIT_MSG_BUF &stOther : ListOf<CFG_WAIT_MSG_BUF>(stList))
            if (stOther.usSessionId == stParked.usSessionId)
                return &stOther == &stParked;
        return false;
    };
    for (CFG_WAIT_MSG_BUF &stParked : ListOf<CFG_WAIT_MSG_BUF>(stList)) {
        if (!mayRun(stParked, pstLocal) || !IsFirstOfSession(stParked))
            continue;
        // The node itself moves, and its wait is unchanged. The loop is left right after this, so
        // it does not step on from a node that has changed its place.
        PLT_ListRemove(&stList, &stParked.stNode);
        PLT_ListAddHead(&stList, &stParked.stNode);
        return true;
    }
    return false;
}

// Whether an edit of that session would be worked at, and not parked again.
bool DoesSessionRest(const CFG_WAIT_MSG_BUF &stParked, CFG_LOCAL_DATA *)
{
    // Without a session there is no commit to wait for, so its request may go to the head too.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(stParked.usSessionId);
    return !pstSession ||
           (pstSession->usState == CFG_SESSION_STATE_READY && !(pstSession->uiSsnFlags & CFG_SSNFLAG_COMMITTING));
}

// Runs at most one request per call. If bMayRun is false, PutFirst searches for a request that
// MayEndNow accepts and brings it to the head, where ScheduleHead then takes it. The order of the
// conditions matters: the count comes before PutFirst, which indexes the queue, and the queue is
// not rearranged when its head may run anyway.
void ScheduleExclusive(CFG_VR_CTRL_CB *pstVrCb, bool bMayRun, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = pstVrCb->MsgExQID;
    // While a lock keeps the queue still, what needs none goes on.
    if (Waiting(usQueueId, pstLocal) && (bMayRun || PutFirst(usQueueId, pstLocal, MayEndNow))) {
        CFG_DEBUG(
            "Start to schedule exclusive lock wait queue, LrID = %u, uiVrID = %u, QueueID = %u, MsgCouter = %u \r\n",
            pstVrCb->uiLrID, pstVrCb->uiVrID, usQueueId, Waiting(usQueueId, pstLocal));
        ScheduleHead(usQueueId, pstLocal);
    }
    // Also without a replay: whoever made the others wait may have timed out.
    if (Waiting(usQueueId, pstLocal) == 0)
        pstVrCb->stCfgLock.uiExclusiveWait = 0;
}

// Shared requests run when no exclusive lock is held and no exclusive request waits; but not
// for ever behind the latter. Only the logical system keeps the time.
void ScheduleShared(CFG_VR_CTRL_CB *pstVrCb, bool bMayRun, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = pstVrCb->MsgShQID;
    uint32_t uiNum = Waiting(usQueueId, pstLocal);
    // A reference, so that clearing and setting it below changes the domain's lock itself.
    uint32_t &uiExclusiveWait = pstVrCb->stCfgLock.uiExclusiveWait;
    bool bOverTime = CFG_IsShareQueueWaitOverTime(pstVrCb->uiVrID, pstLocal->ullShareWaitStamp);
    // Being over time outweighs a waiting exclusive request, but not bMayRun: while the locks
    // forbid it, the shared queue stands still however long it has waited.
    if (!bMayRun || (uiExclusiveWait && !bOverTime)) {
        // Set only while it is 0, so the stamp keeps the beginning of the wait; later passes that
        // find the queue blocked do not push the limit back.
        if (pstVrCb->uiVrID == 0 && uiNum > 0 && pstLocal->ullShareWaitStamp == 0)
            pstLocal->ullShareWaitStamp = KEL_MillSecNow();
        return;
    }
    if (uiNum > 0) {
        CFG_DEBUG(
            "Start to schedule share lock wait queue, LrID = %u, VrID = %u, QueueID = %u, MsgCouter = %u, It's will "
            "schedule %u times \r\n",
            pstVrCb->uiLrID, pstVrCb->uiVrID, usQueueId, uiNum, uiNum);
        // The lock code refuses new shared requests while the flag is set.
        uint32_t uiWaited = uiExclusiveWait;
        uiExclusiveWait = 0;
        // The number was taken before the loop, because a refused request parks at the tail again
        // and a loop until empty might not end. With three waiting, three replays take place, even
        // if one of them comes back.
        for (uint32_t n = 0; n < uiNum; ++n)
            ScheduleHead(usQueueId, pstLocal);
        // The flag returns if it was set before and an exclusive request still waits. If a replay
        // has emptied that queue, there is nothing left for new shared requests to stand behind.
        if (uiWaited && Waiting(pstVrCb->MsgExQID, pstLocal))
            uiExclusiveWait = 1;
    }
    // The queue was served or had nothing in it, so the next blocked pass measures from its own
    // beginning.
    if (pstVrCb->uiVrID == 0)
        pstLocal->ullShareWaitStamp = 0;
}

// Whether messages wait in the domain's queue of a kind; no domain or no queue counts as empty.
uint32_t LrWaiting(uint32_t (*pfnGet)(uint32_t, uint32_t, CFG_LOCAL_DATA *, uint16_t *), uint32_t uiLrID,
                   uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The getter that is passed in picks the kind of queue. Its status is looked at first, so the
    // id is used only after a successful lookup.
    uint16_t usQueueId = CFG_QUEUE_NONE;
    return pfnGet(uiLrID, uiVrID, pstLocal, &usQueueId) == CFG_OK ? Waiting(usQueueId, pstLocal) : 0;
}

} // namespace

uint32_t CFG_ScheduleQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstCopy = nullptr;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // Read before the message is taken, since the named data and the end of the wait are needed
    // afterwards. The pointer starts as null, and both lines below cope with that.
    CFG_GetFirstMsgContextFromQueue(usQueueId, pstLocal, &pstContext);
    const CFG_NAMED_DATA stNamed = pstContext ? pstContext->stNamed : CFG_NAMED_DATA{};
    const Wait wait(pstContext);
    if (uint32_t uiRet = CFG_GetMsgFromQueue(usQueueId, pstLocal, &pstCopy))
        return Fail(uiRet, "GetMsgFrom");
    // If no copy comes back there was nothing to run, and that counts as success.
    const uint32_t uiRet = pstCopy ? Replay(pstCopy, stNamed, pstLocal) : CFG_OK;
    // Must follow the replay: only then can the request stand at the tail again, with a new wait
    // to cut back to the old end.
    wait.GoOn(usQueueId, pstLocal);
    return uiRet;
}

// The original keeps its place while a copy runs. uiKeepInQueue is cleared before the replay; if
// it is set afterwards the request stays for another pass, otherwise it is unlinked and its
// context destroyed here. A failed replay still gives CFG_OK. A failed copy gives an error and
// leaves the head and its flag as they were.
uint32_t CFG_ScheduleOnePipeQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    if (Waiting(usQueueId, pstLocal) == 0)
        return CFG_OK;
    DLL_LIST &stList = pstLocal->pstWaitQueue[usQueueId].stMsgList;
    auto *pstContext = ListHead<CFG_WAIT_MSG_BUF>(stList);
    DMS_MSG *pstCopy = CFG_CopyRelMsg(pstContext->pMsg);
    if (!pstCopy)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyRelMsg");
    pstContext->uiKeepInQueue = 0;
    // Replay copies the named data before it calls the handler, so the reference into the context
    // need not outlive the call. Afterwards the context may be gone: the pointer is compared with
    // the head first, and the flag is read only if they match.
    Replay(pstCopy, pstContext->stNamed, pstLocal);
    // The handler may have finished the request itself.
    if (ListHead<CFG_WAIT_MSG_BUF>(stList) != pstContext || pstContext->uiKeepInQueue)
        return CFG_OK;
    PLT_ListRemove(&stList, &pstContext->stNode);
    CFG_MsgContextDestory(pstContext, pstLocal);
    return CFG_OK;
}

// Takes at most one step in each pipeline per call; what stands behind the head waits for the next
// call. Domain 0 takes part whatever its mode, a virtual system only if uiVsMode is not 0.
uint32_t CFG_ScheduleEditPipeQueue(CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (Waiting(stVrCb.EditQID, pstLocal) && (stVrCb.uiVsMode != 0 || stVrCb.uiVrID == 0)) {
            PutFirst(stVrCb.EditQID, pstLocal, DoesSessionRest); // nobody waits for another one's commit
            // PutFirst only changes the order, and its answer is not used: if no session rests,
            // the present head runs.
            CFG_ScheduleOnePipeQueue(stVrCb.EditQID, pstLocal);
        }
    return CFG_OK;
}

// Asks this domain's lock alone. The exclusive queue may move if nobody holds the lock, or if a
// session that waits there holds it through its transaction. The exclusive count for the shared
// pass is read after the exclusive one, so it includes a lock that the replay has just taken.
uint32_t CFG_ScheduledQueueOnAttached(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOCK_CB &stLock = pstVrCb->stCfgLock;
    ScheduleExclusive(pstVrCb,
                      Held(stLock) == 0 || CFG_HasTransLockSameSessionLock(&stLock, Queue(pstVrCb->MsgExQID, pstLocal)),
                      pstLocal);
    ScheduleShared(pstVrCb, stLock.usExclusiveNum == 0, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ScheduledQueueOnDetached(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    // Most passes find nothing to do: ask the other domains' locks only for those that wait.
    bool bExclusive = Waiting(pstVrCb->MsgExQID, pstLocal) && CFG_IsCanScheduleExclusiveQueue(pstVrCb, pstLocal);
    ScheduleExclusive(pstVrCb, bExclusive, pstLocal);
    // Worked out after the exclusive pass, which may have changed the locks. An empty queue counts
    // as free to run: nothing is replayed, but ScheduleShared can then clear the logical system's
    // stamp.
    bool bShared = !Waiting(pstVrCb->MsgShQID, pstLocal) || CFG_IsCanScheduleSharedQueue(pstVrCb->uiVrID, pstLocal);
    ScheduleShared(pstVrCb, bShared, pstLocal);
    return CFG_OK;
}

// Domain 0 has to reckon with the locks of all domains, a virtual system with its own and those of
// domain 0.
bool CFG_IsCanScheduleExclusiveQueue(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    return pstVrCb->uiVrID == 0 ? CFG_IsCanScheduleExclusiveQueue4LR(pstLocal)
                                : CFG_IsCanScheduleExclusiveQueue4VR(pstVrCb, pstLocal);
}

// One held lock in any domain, shared or exclusive, is enough to stop the request. The exception
// is judged domain by domain: a lock does not count if a session with a transaction lock there
// also waits in that same domain's exclusive queue.
bool CFG_IsCanScheduleExclusiveQueue4LR(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const CFG_LOCK_CB &stLock = stVrCb.stCfgLock;
        if (Held(stLock) == 0 || CFG_HasTransLockSameSessionLock(&stLock, Queue(stVrCb.MsgExQID, pstLocal)))
            continue;
        CFG_DEBUG(
            "Can't schedule LR exclusive lock wait queue on Detached, LrID = %u, uiVrID = %u, Exclusive Number = %u, "
            "Shared Number = %u \r\n",
            stVrCb.uiLrID, stVrCb.uiVrID, stLock.usExclusiveNum, stLock.usShareNum);
        return false;
    }
    return true;
}

// Two entries of the list matter, the domain itself and domain 0: for VR 3 a lock on VR 5 is
// passed over, while a shared lock on domain 0 stops it. Both locks are compared with this
// domain's queue, because the session that wants to continue waits there and not in the logical
// system's.
bool CFG_IsCanScheduleExclusiveQueue4VR(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_MSG_QUEUE *pstQueue = Queue(pstVrCb->MsgExQID, pstLocal);
    uint32_t uiVrID = pstVrCb->uiVrID;
    // The logical system's requests go first, but not before a session that continues under a
    // lock which it holds here: they could not run until that session is done.
    bool bOwnTransaction = CFG_HasTransLockSameSessionLock(&pstVrCb->stCfgLock, pstQueue);
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.uiVrID != 0 && stVrCb.uiVrID != uiVrID)
            continue;
        // bOwnTransaction lifts the two checks of the logical system's queues; the lock check
        // below applies all the same.
        if (stVrCb.uiVrID == 0 && !bOwnTransaction) {
            if (CFG_HasLrExcludeMsgWaitSchedule(stVrCb.uiLrID, 0, pstLocal)) {
                CFG_DEBUG(
                    "Can't schedule VR %u exclusive lock wait queue on Detached, because has LR exclude msg to wait "
                    "schedule.\r\n",
                    uiVrID);
                return false;
            }
            if (CFG_HasLrShareMsgWaitSchedule(stVrCb.uiLrID, 0, pstLocal)) {
                CFG_DEBUG(
                    "Can't schedule VR %u exclusive lock wait queue on Detached, because has LR shared msg to wait "
                    "schedule.\r\n",
                    uiVrID);
                return false;
            }
        }
        const CFG_LOCK_CB &stLock = stVrCb.stCfgLock;
        if (Held(stLock) && !CFG_HasTransLockSameSessionLock(&stLock, pstQueue)) {
            CFG_DEBUG(
                "Can't schedule VR %u exclusive lock wait queue on Detached, LrID = %u, uiVrID = %u, Exclusive Number "
                "= %u, Shared Number = %u \r\n",
                uiVrID, stVrCb.uiLrID, stVrCb.uiVrID, stLock.usExclusiveNum, stLock.usShareNum);
            return false;
        }
    }
    return true;
}

bool CFG_IsCanScheduleSharedQueue(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return uiVrID == 0 ? CFG_IsCanScheduleSharedQueue4LR(pstLocal) : CFG_IsCanScheduleSharedQueue4VR(uiVrID, pstLocal);
}

// Shared locks do not exclude one another, so just the exclusive count is asked: a domain with
// four shared locks and no exclusive one does not stop the request.
bool CFG_IsCanScheduleSharedQueue4LR(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.stCfgLock.usExclusiveNum == 0)
            continue;
        CFG_DEBUG(
            "Can't schedule LR shared lock wait queue on Detached, LrID = %u, uiVrID = %u, Exclusive Number = %u \r\n",
            stVrCb.uiLrID, stVrCb.uiVrID, stVrCb.stCfgLock.usExclusiveNum);
        return false;
    }
    return true;
}

// The logical system's waiting exclusive requests go first. Its waiting shared ones do not hold
// this queue back, unlike in the check for exclusive requests.
bool CFG_IsCanScheduleSharedQueue4VR(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.uiVrID != 0 && stVrCb.uiVrID != uiVrID)
            continue;
        if (stVrCb.uiVrID == 0 && CFG_HasLrExcludeMsgWaitSchedule(stVrCb.uiLrID, 0, pstLocal)) {
            CFG_DEBUG("Can't schedule VR %u share lock wait queue on Detached, because has LR exclude msg to wait "
                      "schedule.\r\n",
                      uiVrID);
            return false;
        }
        if (stVrCb.stCfgLock.usExclusiveNum) {
            CFG_DEBUG(
                "Can't schedule VR %u shared lock wait queue on Detached, LrID = %u, uiVrID = %u, Exclusive Number = "
                "%u \r\n",
                uiVrID, stVrCb.uiLrID, stVrCb.uiVrID, stVrCb.stCfgLock.usExclusiveNum);
            return false;
        }
    }
    return true;
}

bool CFG_HasLrExcludeMsgWaitSchedule(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = LrWaiting(CFG_GetExcludeQueueID, uiLrID, uiVrID, pstLocal);
    if (uiNum)
        CFG_DEBUG("LR has exclude msg(%u) to wait schedule.\r\n", uiNum);
    return uiNum != 0;
}

bool CFG_HasLrShareMsgWaitSchedule(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = LrWaiting(CFG_GetShareQueueID, uiLrID, uiVrID, pstLocal);
    if (uiNum)
        CFG_DEBUG("LR has shared msg(%u) to wait schedule.\r\n", uiNum);
    return uiNum != 0;
}

// The waiting request may stand anywhere in the queue, not just at its head: with a transaction
// lock of session 7 and sessions 4 and 7 waiting, the answer is true. Locks that do not belong to
// a transaction are passed over.
bool CFG_HasTransLockSameSessionLock(const CFG_LOCK_CB *pstLockCb, const CFG_MSG_QUEUE *pstQueue)
{
    if (!pstQueue || pstQueue->stMsgList.uiCount == 0)
        return false;
    for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(pstLockCb->stLockList)) {
        if (!stNode.IsTransLock)
            continue;
        for (const CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList))
            if (stContext.usSessionId == stNode.SessionID)
                return true;
    }
    return false;
}

// A stamp of 0 means that no wait is being measured. It has to be ruled out before the
// subtraction, or the whole time since zero would pass for a wait. A time of 599,999 gives false,
// 600,000 gives true.
bool CFG_IsShareQueueWaitOverTime(uint32_t uiVrID, uint64_t ullStamp)
{
    if (uiVrID != 0 || ullStamp == 0 || CMF_CountSpendTime(ullStamp, KEL_MillSecNow()) < SHARE_WAIT_MS)
        return false;
    Fail(CFG_OK, "ShQueWaitOverTime");
    return true;
}

/*
 * Keeps copies of requests in numbered wait queues, each copy held by a context that also carries
 * its lookup keys, its timer and the number of the queue it lies in. An insertion checks the
 * queue, marks and copies the message, lets NewContext build the context and start its timer, and
 * then links it. Lookups turn a session into a domain and the domain into a queue number, then
 * search that queue through Find. A removal unlinks the context first, ends what depends on its
 * session and transaction numbers, and leaves the freeing to CFG_MsgContextDestory. Queues, script
 * lock, flow log and timer list are shared through CFG_LOCAL_DATA.
 */
#include "frame/queue/message_context.h"

#include <cstring>

#include "backup/execute.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/name_to_index.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/queue_inspection.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade_start.h"
#include "platform/log/box.h"
#include "query/query_data.h"
#include "session/lock/lock.h"

namespace
{

constexpr uint16_t APP_FLAG_QUEUED = 0x0004; // an application's message has waited exclusively
constexpr uint32_t CROWDED = 2000;
// 1,800,000 ms: the dump is written at most once in half an hour, however long the crowd lasts.
constexpr uint64_t CROWDED_DUMP_MS = 30 * 60 * 1000;
constexpr uint32_t WIPE_BELOW = 63488; // larger copies are no requests with secrets in them
constexpr uint32_t APP_CLASS_OFFSET = 48;
// A message at least this long can have its flag word written without touching memory behind its
// end.
constexpr uint32_t FLAG_WORD_END = offsetof(CFG_CFGI_MSG_HDR, usFlag) + 2; // the same place in all messages

// Besides the range, the slot's own number must equal its index, so a slot that does not carry its
// number counts as no queue. Callers get nullptr and report it themselves.
CFG_MSG_QUEUE *Queue(uint16_t usQueueId, const CFG_LOCAL_DATA *pstLocal)
{
    bool bValid = pstLocal && pstLocal->pstWaitQueue && usQueueId < pstLocal->QueueNum &&
                  pstLocal->pstWaitQueue[usQueueId].usQueueID == usQueueId;
    return bValid ? &pstLocal->pstWaitQueue[usQueueId] : nullptr;
}

// The domain's queue number, or none; failures are the getter's to report.
using QueueGetter = uint32_t (*)(uint32_t, uint32_t, CFG_LOCAL_DATA *, uint16_t *);
// A message without a session, or one whose session has no domain, gets CFG_QUEUE_NONE and no
// error. The callers just compare the number with a queue they already have.
uint16_t DomainQueue(QueueGetter pfnGet, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (usSessionId != CFG_SESSION_NONE &&
        DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal) == CFG_OK)
        pfnGet(uiLrID, uiVrID, pstLocal, &usQueueId);
    return usQueueId;
}

// New contexts go to the tail, so the longest waiting one stands at the head, where
// CFG_GetMsgFromQueue takes it.
void Append(CFG_MSG_QUEUE &stQueue, CFG_WAIT_MSG_BUF *pstContext)
{
    stQueue.usIsFree = 0;
    PLT_ListAddTail(&stQueue.stMsgList, &pstContext->stNode);
}

// Does nothing unless the timer is marked as started, so a second call is harmless. A stop that
// fails does not hold up the caller: the state is cleared either way.
void StopWait(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (pstContext->stWaitPara.usTimerState != CFG_WAIT_TIMER_STARTED)
        return;
    Report(CFG_RelTimerStop(&pstContext->hTimer, &pstContext->stTimerPara, pstLocal), "RelTimerStop");
    pstContext->stWaitPara.usTimerState = 0;
}

// Expects stTimerPara and stWaitPara to be filled. The timer is handed the address of stWaitPara
// inside the context, so the context must stay where it is until the timer has ended. The end is
// kept as an absolute time: started at 5000 with uiMs 3000, ullWaitEnd is 8000.
uint32_t StartWait(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    pstContext->stWaitPara.usTimerState = CFG_WAIT_TIMER_STARTED;
    pstContext->ullWaitEnd = KEL_MillSecNow() + uiMs;
    return CFG_RelTimerStart(&pstContext->hTimer, pstLocal->CompHandle, uiMs, &pstContext->stTimerPara,
                             reinterpret_cast<uint64_t>(&pstContext->stWaitPara), 0, CFG_TIMER_ONCE, pstLocal);
}

// Whoever has ended the request: no timer speaks of it any more, not even one that lies elsewhere.
void ForgetTimers(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // The body unlinks and frees the node it stands on, so ListOf has to have fetched the next
    // node beforehand; keep that in mind when changing the iteration.
    for (CFG_TIMER_REG_NODE &stTimer : ListOf<CFG_TIMER_REG_NODE>(pstLocal->stTimerList)) {
        if (stTimer.pstPara->ullOwner != TimerOwnerOf(pstContext))
            continue;
        PLT_ListRemove(&pstLocal->stTimerList, &stTimer.stNode);
        FreeBlock(&stTimer);
    }
}

// Marks a context that is on its way out, together with the backup that worked for it.
void MarkDeleted(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Without its two keys the context can no longer be taken for the live request. Whatever still
    // needs session or transaction number, such as the log line or the script lock, has to run
    // before this.
    pstContext->usSessionId = CFG_SESSION_NONE;
    pstContext->uiTransNo = CFG_TRANS_NONE;
    if (pstContext->uiBakTransId != CFG_TRANS_NONE)
        CFG_PrimaryDestroyBackupTrans(pstContext->uiBakTransId, pstLocal);
    // Cleared so that a second call does not destroy the same backup transaction again.
    pstContext->uiBakTransId = CFG_TRANS_NONE;
}

// Requests with passwords in them leave nothing behind in freed memory.
void Wipe(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Reads the length out of the message itself, so it must run while pMsg is still allocated and
    // intact.
    uint32_t uiLen = CFG_CommMsgLenGet(pstContext->pMsg);
    bool bSecret =
        pstContext->usMsgType == CFG_CFGI_EDIT_CONFIG || CFG_IsScriptCheckQueryMsg(pstContext->pMsg, pstLocal);
    // explicit_bzero and not memset: the memory is freed right afterwards, and a compiler may drop
    // a plain memset whose result nobody reads.
    if (bSecret && uiLen < WIPE_BELOW && DEP_IsSystemReady())
        explicit_bzero(pstContext->pMsg, uiLen);
}

// A context for the copy, which it owns from now on; on failure both are gone.
uint32_t NewContext(DMS_MSG *pstCopy, uint16_t usQueueId, uint32_t uiMs, uint64_t ullPara, CFG_LOCAL_DATA *pstLocal,
                    CFG_WAIT_MSG_BUF **ppstContext)
{
    // Allocation and timer start share one way out, which frees the copy too. The caller must
    // therefore not free or use pstCopy after an error, and *ppstContext is written on success
    // alone.
    auto *pstContext = NewBlock<CFG_WAIT_MSG_BUF>(pstLocal);
    uint32_t uiRet = pstContext ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    if (uiRet == CFG_OK) {
        CFG_InitWaitMsgBuf(pstContext, pstCopy, pstLocal);
        // The timer is started last, when the context is already filled in, because its expiry may
        // refer to the context.
        uiRet = CFG_InitWaitMsgTimer(pstContext, usQueueId, uiMs, ullPara, pstLocal);
        if (uiRet)
            Fail(uiRet, "InitWaitMsgTimer");
    }
    if (uiRet) {
        CFG_FreeCommMsg(pstCopy, pstLocal);
        FreeBlock(pstContext);
        return uiRet;
    }
    *ppstContext = pstContext;
    return CFG_OK;
}

// Somebody should look when thousands of requests wait for one lock.
void WarnIfCrowded(const CFG_MSG_QUEUE &stQueue, CFG_LOCAL_DATA *pstLocal)
{
    uint64_t ullNow = KEL_MillSecNow();
    // Both conditions must hold: 1999 waiting requests dump nothing, and neither do 2000 if the
    // last dump was 29 minutes ago.
    if (stQueue.stMsgList.uiCount < CROWDED || CMF_CountSpendTime(pstLocal->ullLastQueueDump, ullNow) < CROWDED_DUMP_MS)
        return;
    // Noted before the dump is written, so the pause counts from its start.
    pstLocal->ullLastQueueDump = ullNow;
    const uint32_t auiTypes[] = {21, 20, 45, 11};
    CMF_SystemBoxSyncEnable();
    CMF_WriteDebugInfoToBox(0, std::size(auiTypes), auiTypes);
    CMF_SystemBoxSyncDisable();
}

void LogInserted(uint16_t usQueueId, const CFG_WAIT_MSG_BUF *pstContext)
{
    CFG_DEBUG("Insert one message to queue, queue ID is 0x%x, session id is 0x%x, trans no is 0x%x\r\n", usQueueId,
              pstContext->usSessionId, pstContext->uiTransNo);
}

// Prints session and transaction number, so it has to be called before MarkDeleted overwrites
// them.
void LogDeleted(uint16_t usQueueId, const CFG_WAIT_MSG_BUF *pstContext)
{
    CFG_DEBUG("Delete one message from wait queue, queue ID is 0x%x, session id is 0x%x, trans no is 0x%x\r\n",
              usQueueId, pstContext->usSessionId, pstContext->uiTransNo);
}

// Walks the queue from the head and returns the first context that matches. A miss is an ordinary
// answer and is returned without Fail, while a bad queue number is reported. In both cases
// *ppstContext is nullptr.
template <class Match>
uint32_t Find(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstContext, Match Matches)
{
    if (!ppstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "GET_QUEUE");
    *ppstContext = nullptr;
    const CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList)) {
        if (Matches(stContext)) {
            *ppstContext = &stContext;
            return CFG_OK;
        }
    }
    return CFG_ERR_MSG_CONTEXT_NOT_EXSIT;
}

// The context of a message's request, and where it waits.
uint32_t FindByMsg(const DMS_MSG *pstMsg, QueueGetter pfnGet, bool bByType, CFG_LOCAL_DATA *pstLocal,
                   uint16_t *pusQueueId, uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext)
{
    // Domain and queue number are written as soon as they are known, so after
    // CFG_ERR_MSG_CONTEXT_NOT_EXSIT the caller still has them, though no context. With bByType the
    // message type must match as well as session and transaction.
    if (!pstMsg || !pusQueueId || !puiLrID || !puiVrID || !ppstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetMsgContext");
    *ppstContext = nullptr;
    uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, puiLrID, puiVrID, pstLocal))
        return uiRet;
    if (uint32_t uiRet = pfnGet(*puiLrID, *puiVrID, pstLocal, pusQueueId))
        return uiRet;
    return bByType ? CFG_GetMsgContextByType(*pusQueueId, usSessionId, MsgTransNo(pstMsg), pstMsg->ucMsgType, pstLocal,
                                             ppstContext)
                   : CFG_GetMsgContext(*pusQueueId, usSessionId, MsgTransNo(pstMsg), pstLocal, ppstContext);
}

// A script's lock ends with the request that took it. Edits keep it: more of them follow.
void ReleaseScriptLock(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SCRIPT_LOCK &stLock = pstLocal->stScriptLock;
    constexpr uint32_t NO_TRANS = 65535;
    // The lock is left alone unless it is held, its flag is 0, and it belongs to exactly this
    // request. If session 5 took it in transaction 7, the end of transaction 8 in session 5 does
    // not release it. An edit request, or a session in the edit notify state, keeps it even when
    // both numbers match.
    if (stLock.usSsnId == CFG_SESSION_NONE || stLock.uiTransId == NO_TRANS || stLock.ucLockFlag != 0 ||
        stLock.usSsnId != pstContext->usSessionId || stLock.uiTransId != pstContext->uiTransNo ||
        pstContext->usMsgType == CFG_CFGI_EDIT_CONFIG || DEP_IsEditNotifyState(pstContext->usSessionId))
        return;
    Fail(CFG_OK, "LockByScript");
    // The record of the lock is reset only after CFG_UnLock succeeded; otherwise it would say that
    // nobody holds a lock that is still in place.
    if (uint32_t uiRet =
            CFG_UnLock(pstContext->uiLrId, pstContext->uiVrId, pstContext->usSessionId, CFG_UNLOCK_PLAIN, pstLocal))
        Fail(uiRet, "CFG_UnLock");
    else
        stLock = CFG_NO_SCRIPT_LOCK;
}

} // namespace

uint32_t CFG_CheckValidQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    return Queue(usQueueId, pstLocal) ? CFG_OK : Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
}

// Takes over the pointer to the copy and pulls the keys out of it, so that most lookups need not
// read the message again. The result of the domain lookup is not passed on: a context is made even
// when the session has no domain.
uint32_t CFG_InitWaitMsgBuf(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstCopy, CFG_LOCAL_DATA *pstLocal)
{
    pstContext->usSessionId = CMF_GetSessionID(pstCopy);
    if (pstContext->usSessionId != CFG_SESSION_NONE)
        DEP_SessionGetDomainIDBySessId(pstContext->usSessionId, &pstContext->uiLrId, &pstContext->uiVrId, pstLocal);
    pstContext->pMsg = pstCopy;
    pstContext->usMsgType = CMF_GetMsgType(pstCopy);
    pstContext->uiTransNo = MsgTransNo(pstCopy);
    pstContext->uiSendId = CFG_CommMsgSendIdGet(pstCopy);
    pstContext->ucIntf = CFG_CommMsgIntfGet(pstCopy);
    pstContext->ucSubIntf = CFG_CommMsgSubIntfGet(pstCopy);
    // Tells MarkDeleted that there is no backup transaction to destroy yet.
    pstContext->uiBakTransId = CFG_TRANS_NONE;
    FlowLog_InitCB(&pstContext->stFlowLog);
    return CFG_OK;
}

uint32_t CFG_InitWaitMsgTimer(CFG_WAIT_MSG_BUF *pstContext, uint16_t usQueueId, uint32_t uiMs, uint64_t ullPara,
                              CFG_LOCAL_DATA *pstLocal)
{
    // The owner set here is what ForgetTimers compares when the context is destroyed.
    pstContext->stTimerPara = {.uiEvt = CFG_TIMER_MSG_WAIT, .ullOwner = TimerOwnerOf(pstContext)};
    // The assignment resets the members it does not name, usTimerState among them. It must
    // therefore come before StartWait, which marks the timer as started.
    pstContext->stWaitPara = {
        .pstLocal = pstLocal, .pstContext = pstContext, .ullPara = ullPara, .usQueueID = usQueueId};
    pstContext->hTimer = 0;
    return StartWait(pstContext, uiMs, pstLocal);
}

// For messages with the CFG_CFGI header, which is read without a length check; application
// messages go through CFG_InsertAppMsg2QueueComm. The caller keeps pstMsg, while the queue works
// on a copy.
uint32_t CFG_Insert2Queue(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                          CFG_WAIT_MSG_BUF **ppstContext)
{
    if (!pstMsg || !pstLocal || !ppstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "Insert2Queue");
    *ppstContext = nullptr;
    CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstMsg);
    CFG_SESSION_CB *pstSession = nullptr;
    // A message that names a session is refused if that session does not exist; one with
    // CFG_SESSION_NONE passes without the check.
    if (pstHead->usSessionId != CFG_SESSION_NONE)
        if (uint32_t uiRet = DEP_GetSession(pstHead->usSessionId, &pstSession))
            return Fail(uiRet, "GetSession");
    CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    // Kept in a variable because it is needed twice: here for the flag, and after the insertion to
    // decide whether crowding is checked. The flag is set on the caller's message before copying,
    // so that the copy carries it too.
    uint16_t usExclude = DomainQueue(CFG_GetExcludeQueueID, pstHead->usSessionId, pstLocal);
    if (usQueueId == usExclude || usQueueId == DomainQueue(CFG_GetEditPipeQueueID, pstHead->usSessionId, pstLocal))
        pstHead->usFlag |= CFG_CFGI_FLAG_QUEUED;

    uint32_t uiCopyRet = CFG_OK;
    // Taken from the original message, because the copy of a by-name request has its names turned
    // into indexes. Data in stReplayed goes first whenever its length is not 0.
    const CFG_NAMED_DATA stNamed = pstLocal->stReplayed.uiLen ? pstLocal->stReplayed : NamedData(pstMsg);
    DMS_MSG *pstCopy = pstHead->usCmdFlag & CFG_CMD_FLAG_BY_NAME
                           ? CFG_CopyName2IndexMsg(pstHead->usSessionId, pstMsg, &uiCopyRet, pstLocal)
                           : CFG_CopyCommMsg(pstMsg, pstLocal);
    // A failed name conversion keeps its own code, so the caller can tell it from a failed copy.
    // Other causes, including a plain copy, for which uiCopyRet stays CFG_OK, become
    // CFG_ERR_COPY_MSG_FAILED.
    if (!pstCopy)
        return Fail(uiCopyRet == CFG_ERR_NAME2INDEXFAILED ? CFG_ERR_NAME2INDEXFAILED : CFG_ERR_COPY_MSG_FAILED,
                    "CopyMsgNull");
    // NewContext has freed the copy if it fails, so there is nothing to clean up here.
    if (uint32_t uiRet = NewContext(pstCopy, usQueueId, uiMs, 0, pstLocal, ppstContext))
        return uiRet;
    (*ppstContext)->stNamed = stNamed;
    Append(*pstQueue, *ppstContext);
    LogInserted(usQueueId, *ppstContext);
    if (usQueueId == usExclude)
        WarnIfCrowded(*pstQueue, pstLocal);
    return CFG_OK;
}

// The queue follows from the message's domain. If domain or queue cannot be found, *ppstContext is
// not written, so callers should set it to nullptr beforehand.
uint32_t CFG_InsertMsg2WaitQueue(DMS_MSG *pstMsg, uint32_t uiMs, CFG_WAIT_MSG_BUF **ppstContext,
                                 CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usQueueId = CFG_QUEUE_NONE, usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    if (uint32_t uiRet = CFG_Insert2Queue(pstMsg, pstLocal, usQueueId, uiMs, ppstContext))
        return Fail(uiRet, "Insert2Queue");
    return CFG_OK;
}

uint32_t CFG_InsertAppMsg2QueueComm(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                                    uint32_t uiMode, uint64_t ullPara, CFG_WAIT_MSG_BUF **ppstContext)
{
    if (!pstMsg || !pstLocal || !ppstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertAppMsg2Queue");
    *ppstContext = nullptr;
    CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    // Application messages can be shorter than the CFG_CFGI header, so the length is checked
    // before the flag word is written. As above, the flag goes in before the copy is made.
    if (CFG_CommMsgLenGet(pstMsg) >= FLAG_WORD_END &&
        (usQueueId == DomainQueue(CFG_GetSsnExcludeQueueID, usSessionId, pstLocal) ||
         usQueueId == DomainQueue(CFG_GetExcludeQueueID, usSessionId, pstLocal)))
        CfgiHead(pstMsg)->usFlag |= APP_FLAG_QUEUED;
    DMS_MSG *pstCopy = CFG_CopyCommMsg(pstMsg, pstLocal);
    if (!pstCopy)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyCommMsg");
    if (uint32_t uiRet = NewContext(pstCopy, usQueueId, uiMs, ullPara, pstLocal, ppstContext))
        return uiRet;

    CFG_WAIT_MSG_BUF *pstContext = *ppstContext;
    DLL_LIST &stList = pstQueue->stMsgList;
    pstQueue->usIsFree = 0;
    CFG_WAIT_MSG_BUF *pstBehind = nullptr; // the last of the leading run with the same sender
    if (uiMode == CFG_INSERT_BY_SENDER) {
        // Stops at the first other sender, so only the run at the head counts. With senders A A B
        // A waiting, a new A goes behind the second one: A A A B A. With B at the head there is no
        // run, pstBehind stays nullptr, and the new A goes to the very front.
        for (CFG_WAIT_MSG_BUF &stOther : ListOf<CFG_WAIT_MSG_BUF>(stList)) {
            if (stOther.uiSendId != pstContext->uiSendId)
                break;
            pstBehind = &stOther;
        }
    }
    // A request inserted by sender that found no run shares the last branch with CFG_INSERT_HEAD.
    if (pstBehind)
        PLT_ListInsertAfter(&stList, &pstBehind->stNode, &pstContext->stNode);
    else if (uiMode == CFG_INSERT_TAIL)
        PLT_ListAddTail(&stList, &pstContext->stNode);
    else
        PLT_ListAddHead(&stList, &pstContext->stNode);
    LogInserted(usQueueId, pstContext);
    return CFG_OK;
}

uint32_t CFG_InsertAppMsg2Queue(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                                uint64_t ullPara, CFG_WAIT_MSG_BUF **ppstContext)
{
    return CFG_InsertAppMsg2QueueComm(pstMsg, pstLocal, usQueueId, uiMs, CFG_INSERT_TAIL, ullPara, ppstContext);
}

uint32_t CFG_InsertAppMsg2QueueHead(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                                    uint64_t ullPara, CFG_WAIT_MSG_BUF **ppstContext)
{
    return CFG_InsertAppMsg2QueueComm(pstMsg, pstLocal, usQueueId, uiMs, CFG_INSERT_HEAD, ullPara, ppstContext);
}

uint32_t CFG_InsertAppMsg2QueueBySenderID(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                                          uint64_t ullPara, CFG_WAIT_MSG_BUF **ppstContext)
{
    return CFG_InsertAppMsg2QueueComm(pstMsg, pstLocal, usQueueId, uiMs, CFG_INSERT_BY_SENDER, ullPara, ppstContext);
}

uint32_t CFG_GetMsgContext(uint16_t usQueueId, uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal,
                           CFG_WAIT_MSG_BUF **ppstContext)
{
    uint32_t uiRet = Find(usQueueId, pstLocal, ppstContext, [=](const CFG_WAIT_MSG_BUF &stContext) {
        return stContext.usSessionId == usSessionId && stContext.uiTransNo == uiTransNo;
    });
    CFG_DEBUG(uiRet ? "Can not find message from wait queue, queue ID is 0x%x, session id is 0x%x, trans no is 0x%x\r\n"
                    : "Get one message from wait queue, queue ID is 0x%x, session id is 0x%x, trans no is 0x%x\r\n",
              usQueueId, usSessionId, uiTransNo);
    return uiRet;
}

// If contexts of several types share session and transaction, CFG_GetMsgContext would give the one
// nearest the head; this one looks for the right type.
uint32_t CFG_GetMsgContextByType(uint16_t usQueueId, uint16_t usSessionId, uint32_t uiTransNo, uint16_t usMsgType,
                                 CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstContext)
{
    return Find(usQueueId, pstLocal, ppstContext, [=](const CFG_WAIT_MSG_BUF &stContext) {
        return stContext.usSessionId == usSessionId && stContext.uiTransNo == uiTransNo &&
               stContext.usMsgType == usMsgType;
    });
}

// Sender and transaction are the key here; the session plays no part, so contexts of different
// sessions can match.
uint32_t CFG_GetInnerMtnMsgContextBySenderInfo(uint32_t uiSender, uint32_t uiTransNo, uint16_t usQueueId,
                                               CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = Find(usQueueId, pstLocal, ppstContext, [=](const CFG_WAIT_MSG_BUF &stContext) {
        return stContext.uiSendId == uiSender && stContext.uiTransNo == uiTransNo;
    });
    if (uiRet == CFG_OK)
        CFG_DEBUG("Get InnerMtn message from queue, queue ID is 0x%x, uiMsgSendID is 0x%x, transId is 0x%x\r\n",
                  usQueueId, uiSender, uiTransNo);
    return uiRet;
}

// An empty queue is no error: the result is CFG_OK with *ppstContext set to nullptr, so the caller
// must test the pointer as well. The context stays in the queue.
uint32_t CFG_GetFirstMsgContextFromQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstContext)
{
    const CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    *ppstContext = ListHead<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList);
    return CFG_OK;
}

uint32_t CFG_GetMsgContextAll(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId, uint32_t *puiLrID,
                              uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext)
{
    return FindByMsg(pstMsg, CFG_GetWaitQueueID, false, pstLocal, pusQueueId, puiLrID, puiVrID, ppstContext);
}

uint32_t CFG_GetMsgContextAllByType(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                                    uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext)
{
    return FindByMsg(pstMsg, CFG_GetWaitQueueID, true, pstLocal, pusQueueId, puiLrID, puiVrID, ppstContext);
}

uint32_t CFG_GetAppMsgContextAll(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                                 uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext)
{
    return FindByMsg(pstMsg, CFG_GetAppQueueID, false, pstLocal, pusQueueId, puiLrID, puiVrID, ppstContext);
}

uint32_t CFG_GetAppMsgContextAllExt(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                                    uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext,
                                    uint32_t uiFlags)
{
    uint32_t uiRet = CFG_GetAppMsgContextAll(pstMsg, pstLocal, pusQueueId, puiLrID, puiVrID, ppstContext);
    // The flow log is restored only after a hit, so a miss leaves the local one as it was.
    if (uiRet == CFG_OK && (uiFlags & CFG_CONTEXT_RECOVER_FLOWLOG))
        CFG_FlowLog_RecoverLocalFromMsgContext(*ppstContext, pstLocal);
    return uiRet;
}

CFG_WAIT_MSG_BUF *CFG_GetAppMsgContext(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    // What outlasts its session is answered all the same; the queue is that of the logical system.
    if (DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal) != CFG_OK)
        uiLrID = pstLocal->uiLrID;
    return CFG_GetAppMsgContextDetached(usSessionId, uiTransNo, uiLrID, uiVrID, pstLocal);
}

// The domain comes from the caller, so this works for a session that no longer exists. An unknown
// queue and a missing context both give nullptr.
CFG_WAIT_MSG_BUF *CFG_GetAppMsgContextDetached(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiLrID,
                                               uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId) == CFG_OK)
        CFG_GetMsgContext(usQueueId, usSessionId, uiTransNo, pstLocal, &pstContext);
    return pstContext;
}

// Finds another request of the same session, type and class. The message's own transaction is
// excluded, so it does not find itself if it is already queued.
uint32_t CFG_GetAppMsgContextByClassId(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                                       CFG_WAIT_MSG_BUF **ppstContext)
{
    if (uint32_t uiRet = CFG_GetAppQueueIDByMsg(pstMsg, pstLocal, pusQueueId))
        return Fail(uiRet, "GetAppQueue");
    auto ClassId = [](const DMS_MSG *pstOne, uint32_t *puiClassId) {
        // The class takes 4 bytes from offset 48, so a message needs at least 52; one of 51 bytes
        // has no class. memcpy avoids a read through a pointer that may not be aligned.
        if (CFG_CommMsgLenGet(pstOne) < APP_CLASS_OFFSET + sizeof(*puiClassId))
            return false;
        memcpy(puiClassId, reinterpret_cast<const uint8_t *>(pstOne) + APP_CLASS_OFFSET, sizeof(*puiClassId));
        return true;
    };
    uint32_t uiWanted = 0;
    bool bHasClass = ClassId(pstMsg, &uiWanted);
    uint16_t usSessionId = CMF_GetSessionID(pstMsg);
    return Find(*pusQueueId, pstLocal, ppstContext, [&](const CFG_WAIT_MSG_BUF &stContext) {
        uint32_t uiClassId = 0;
        // A message without a class matches nothing, and the search ends with
        // CFG_ERR_MSG_CONTEXT_NOT_EXSIT.
        return bHasClass && stContext.usSessionId == usSessionId && stContext.uiTransNo != MsgTransNo(pstMsg) &&
               stContext.usMsgType == pstMsg->ucMsgType && ClassId(stContext.pMsg, &uiClassId) && uiClassId == uiWanted;
    });
}

// Compares addresses and never looks into pstContext, which is why it can be asked about a context
// that may be gone.
bool CFG_IsMsgContextInQueue(const CFG_MSG_QUEUE *pstQueue, const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *)
{
    for (const CFG_WAIT_MSG_BUF &stOther : ListOf<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList))
        if (&stOther == pstContext)
            return true;
    return false;
}

bool CFG_IsEditPipeMsgContext(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usPipe = DomainQueue(CFG_GetEditPipeQueueID, pstContext->usSessionId, pstLocal);
    // Without the first test, a missing pipe queue would match a context whose queue number is
    // CFG_QUEUE_NONE too. The number in stWaitPara is right after a move because
    // CFG_MoveMsgContext updates it.
    return usPipe != CFG_QUEUE_NONE && usPipe == pstContext->stWaitPara.usQueueID;
}

// Does not unlink: the context must already be off its list, or the list would point to freed
// memory.
uint32_t CFG_MsgContextDestory(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return CFG_ERR_PARA_NULLPTR;
    }
    // Stopped first, so that the wait does not run out on a context that is being taken apart.
    StopWait(pstContext, pstLocal);
    if (pstContext->pMsg) {
        Wipe(pstContext, pstLocal);
        CFG_FreeCommMsg(pstContext->pMsg, pstLocal);
    }
    if (pstContext->pfnDestroy)
        pstContext->pfnDestroy(pstContext->pUserData, pstLocal);
    // Runs after the destroy callback, so a timer registered for this owner in the callback goes
    // too, and before the block is freed.
    ForgetTimers(pstContext, pstLocal);
    FreeBlock(pstContext);
    return CFG_OK;
}

// The short removal: the script lock, an upgrade action and the ECMSLT transaction are not
// touched, unlike in CFG_DeleteMsgFromQueueByContext. The caller must know that the context is in
// this queue, as it is not checked.
uint32_t CFG_DestoryMsgContext(CFG_MSG_QUEUE *pstQueue, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListRemove(&pstQueue->stMsgList, &pstContext->stNode);
    LogDeleted(pstQueue->usQueueID, pstContext);
    MarkDeleted(pstContext, pstLocal);
    return CFG_MsgContextDestory(pstContext, pstLocal);
}

uint32_t CFG_DeleteMsgFromQueueByContext(uint16_t usQueueId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteMsgFromQueue");
    CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "CFG_GET_QUEUE");
    if (!CFG_IsMsgContextInQueue(pstQueue, pstContext, pstLocal)) // it may have been freed already
        return Fail(CFG_ERR_PARA_INVALID, "IsMsgContext");
    LogDeleted(usQueueId, pstContext);
    PLT_ListRemove(&pstQueue->stMsgList, &pstContext->stNode);
    if (g_stCmfLogger.uiVTraceLevel >= 8 && pstContext->usSessionId != 1)
        MIMLIB_VTRACE_OutCmfTransEndFmt(pstContext->usSessionId, pstContext->uiTransNo);
    // From here to MarkDeleted each step still needs the context's keys or type: the lock is
    // compared with session and transaction, and the ECMSLT transaction is found by them. Moving
    // MarkDeleted up would make them miss.
    ReleaseScriptLock(pstContext, pstLocal);
    if (IsUpgradeAction(*pstContext, pstLocal))
        EndUpgradeAction(pstLocal);
    CFG_ECMSLT_DeleteTrans(pstContext->usSessionId, pstContext->uiTransNo, pstLocal);
    MarkDeleted(pstContext, pstLocal);
    return CFG_MsgContextDestory(pstContext, pstLocal);
}

// Removes all contexts with this session and transaction, not just the first, and returns CFG_OK
// if there was at least one. It takes the short way through CFG_DestoryMsgContext.
uint32_t CFG_DeleteMsgFromQueue(uint16_t usQueueId, uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    uint32_t uiRet = CFG_ERR_MSG_CONTEXT_NOT_EXSIT;
    for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList)) {
        if (stContext.usSessionId != usSessionId || stContext.uiTransNo != uiTransNo)
            continue;
        CFG_DestoryMsgContext(pstQueue, &stContext, pstLocal);
        uiRet = CFG_OK;
    }
    return uiRet;
}

// A context that lies in another queue than the domain's application queue is not removed; the
// membership check answers with CFG_ERR_PARA_INVALID.
uint32_t CFG_DeleteMsgFromAppQueue(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                   CFG_WAIT_MSG_BUF *pstContext)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return uiRet;
    return CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
}

uint32_t CFG_DeleteMsgFromWaitQueue(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                    CFG_WAIT_MSG_BUF *pstContext)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return uiRet;
    return CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
}

// Finds the queued request that has the same session and transaction as pstMsg; pstMsg itself is
// neither changed nor freed.
uint32_t CFG_DeleteOrignMsgFromWaitQueue(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = CMF_GetSessionID(pstMsg), usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetWaitQueueIDByMsg(usSessionId, pstLocal, &usQueueId))
        return Fail(uiRet, "GetNotWaitQueue");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContext(usQueueId, usSessionId, MsgTransNo(pstMsg), pstLocal, &pstContext))
        return Fail(uiRet, "NoDisComMsg");
    return CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
}

// Takes the first request out of the queue and gives the caller a copy of its message. An empty
// queue returns CFG_OK with *ppstMsg set to nullptr, so the return code alone does not say that
// there is a message.
uint32_t CFG_GetMsgFromQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg)
{
    *ppstMsg = nullptr;
    CFG_MSG_QUEUE *pstQueue = Queue(usQueueId, pstLocal);
    if (!pstQueue)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    auto *pstContext = ListHead<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList);
    if (!pstContext)
        return CFG_OK;
    // Copied first: a request must not vanish because memory is short at the moment.
    *ppstMsg = CFG_CopyRelMsg(pstContext->pMsg);
    if (!*ppstMsg)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyRelMsg");
    PLT_ListRemove(&pstQueue->stMsgList, &pstContext->stNode);
    return CFG_MsgContextDestory(pstContext, pstLocal);
}

uint32_t CFG_MoveMsgContext(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiMs, uint16_t usFrom, uint16_t usTo,
                            CFG_LOCAL_DATA *pstLocal)
{
    // Both queues are checked before anything moves, so a bad target cannot leave the context in
    // neither.
    CFG_MSG_QUEUE *pstFrom = Queue(usFrom, pstLocal), *pstTo = Queue(usTo, pstLocal);
    if (!pstFrom || !pstTo)
        return Fail(CFG_ERR_INVALID_QUEUE_ID, "GET_QUEUE");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // If the target already holds this session and transaction, that is logged and counts as done:
    // the source queue and both timers stay as they are. Moving within one queue ends here as
    // well.
    if (CFG_GetMsgContext(usTo, usSessionId, uiTransNo, pstLocal, &pstContext) == CFG_OK) {
        Fail(usSessionId, "DupTrans");
        return CFG_OK;
    }
    if (uint32_t uiRet = CFG_GetMsgContext(usFrom, usSessionId, uiTransNo, pstLocal, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    PLT_ListRemove(&pstFrom->stMsgList, &pstContext->stNode);
    Append(*pstTo, pstContext);
    // The timer was given the address of stWaitPara, so the new number is visible through it
    // without registering the context anew.
    pstContext->stWaitPara.usQueueID = usTo;
    // The context is already in the target queue at this point; an error here concerns the timeout
    // and does not undo the move.
    return CFG_AdjustMsgTimeout(pstContext, uiMs, pstLocal);
}

// The new time counts from now and is not added to what was left. A wait of 10 s changed to 5 s
// after 4 s ends 9 s after its start. A context whose timer is not running is refused, not
// started.
uint32_t CFG_AdjustMsgTimeout(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AdjustMsgTimeout");
    if (pstContext->stWaitPara.usTimerState != CFG_WAIT_TIMER_STARTED)
        return Fail(CFG_ERR_PARA_INVALID, "stWaitPara");
    if (uint32_t uiRet = CFG_RelTimerStop(&pstContext->hTimer, &pstContext->stTimerPara, pstLocal))
        return Fail(uiRet, "RelTimerStop");
    if (uint32_t uiRet = StartWait(pstContext, uiMs, pstLocal))
        return Fail(uiRet, "RelTimerStart");
    return CFG_OK;
}

uint32_t CFG_FlowLog_SaveLocalToMsgContext(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // An inactive local log is not saved, so it cannot overwrite one the context already has.
    // Without a context nothing happens, and the result is CFG_OK all the same.
    if (pstContext && pstLocal->stFlowLog.uiActive)
        pstContext->stFlowLog = pstLocal->stFlowLog;
    return CFG_OK;
}

uint32_t CFG_FlowLog_RecoverLocalFromMsgContext(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Unlike saving, this does not ask whether the log is active: the local one is replaced by
    // whatever the context holds, even by the initial state from CFG_InitWaitMsgBuf.
    if (pstContext)
        pstLocal->stFlowLog = pstContext->stFlowLog;
    return CFG_OK;
}

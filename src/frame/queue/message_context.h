// The context of a queued message: it owns a copy of the message and what a handler hangs on
// it, and lives until the request is answered or has waited too long.
#pragma once
#include "frame/queue/queue.h"
#include "frame/time/timer.h"
#include "platform/log/flow_log.h"

typedef void (*CFG_USER_DATA_FREE)(void *pvUserData, CFG_LOCAL_DATA *pstLocal);

struct CFG_WAIT_PARA {
    CFG_LOCAL_DATA *pstLocal;
    CFG_WAIT_MSG_BUF *pstContext;
    uint64_t ullPara; // the inserter's; 0 for requests of agents
    uint16_t usQueueID;
    uint16_t usTimerState; // CFG_WAIT_TIMER_STARTED once it was
};
inline constexpr uint16_t CFG_WAIT_TIMER_STARTED = 0xFFFF;

// The data of a request before indexes took the place of its names: by these its sender's
// second copy is recognised. Length 0: it named nothing.
struct CFG_NAMED_DATA {
    uint32_t uiLen;
    uint32_t uiCrc;
};

struct CFG_WAIT_MSG_BUF {
    DLL_NODE stNode;
    CFG_TIMER_PARA stTimerPara;
    uint64_t hTimer;
    CFG_WAIT_PARA stWaitPara;
    uint64_t ullWaitEnd; // when the timer runs out
    void *pUserData;
    CFG_USER_DATA_FREE pfnDestroy; // frees pUserData with the context; may be null
    uint16_t usSessionId;          // CFG_SESSION_NONE after deletion
    uint16_t usMsgType;
    uint32_t uiTransNo; // host order; CFG_TRANS_NONE after deletion
    DMS_MSG *pMsg;      // owned
    uint32_t uiSendId;
    uint8_t ucIntf;
    uint8_t ucSubIntf;
    uint8_t ucFlag;
    uint8_t ucMsgResetTime; // how often the wait was prolonged
    uint32_t uiBakTransId;  // backup transaction that works for this request; 0xFFFFFFFF none
    uint32_t uiLrId;
    uint32_t uiVrId;
    FLOWLOG_CB stFlowLog;
    uint32_t uiKeepInQueue; // set by an edit-pipeline handler that needs the context once more
    CFG_NAMED_DATA stNamed;
    uint16_t usAnswersDue; // a session's deletion: how many ECMs have still to answer
    uint16_t usOldState;   // and the state of the session, in case its agent refuses
};

// What a handler has hung on the request; null when it has none, or those of another handler. A peer's answer may name
// any request, so data are known by the function that frees them.
template <class T> T *DataOf(const CFG_WAIT_MSG_BUF *pstContext, CFG_USER_DATA_FREE pfnDestroy)
{
    return pstContext && pstContext->pfnDestroy == pfnDestroy ? static_cast<T *>(pstContext->pUserData) : nullptr;
}

enum CFG_INSERT_MODE : uint32_t {
    CFG_INSERT_TAIL = 1,
    CFG_INSERT_HEAD = 2,
    CFG_INSERT_BY_SENDER = 3, // behind the leading run of the same sender's messages
};

extern "C" {

// Queues a copy of a configuration-interface request; the message stays the caller's. The
// context's wait ends after uiMs. On failure nothing is queued. The second form finds the
// wait queue of the message's domain itself.
uint32_t CFG_Insert2Queue(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                          CFG_WAIT_MSG_BUF **ppstContext);
uint32_t CFG_InsertMsg2WaitQueue(DMS_MSG *pstMsg, uint32_t uiMs, CFG_WAIT_MSG_BUF **ppstContext,
                                 CFG_LOCAL_DATA *pstLocal);

// The same for any other message. ullPara is kept in the context for the inserter.
uint32_t CFG_InsertAppMsg2Queue(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                                uint64_t ullPara, CFG_WAIT_MSG_BUF **ppstContext);
uint32_t CFG_InsertAppMsg2QueueHead(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                                    uint64_t ullPara, CFG_WAIT_MSG_BUF **ppstContext);
uint32_t CFG_InsertAppMsg2QueueBySenderID(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                                          uint64_t ullPara, CFG_WAIT_MSG_BUF **ppstContext);
uint32_t CFG_InsertAppMsg2QueueComm(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId, uint32_t uiMs,
                                    uint32_t uiMode, uint64_t ullPara, CFG_WAIT_MSG_BUF **ppstContext);

// The parts of a new context: everything the message tells, and the running wait timer.
uint32_t CFG_InitWaitMsgBuf(CFG_WAIT_MSG_BUF *pstContext, DMS_MSG *pstCopy, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitWaitMsgTimer(CFG_WAIT_MSG_BUF *pstContext, uint16_t usQueueId, uint32_t uiMs, uint64_t ullPara,
                              CFG_LOCAL_DATA *pstLocal);

// The first context that matches. None: CFG_ERR_MSG_CONTEXT_NOT_EXSIT and null; a number that
// names no queue: CFG_ERR_INVALID_QUEUE_ID. Transaction numbers are in host order.
uint32_t CFG_GetMsgContext(uint16_t usQueueId, uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal,
                           CFG_WAIT_MSG_BUF **ppstContext);
uint32_t CFG_GetMsgContextByType(uint16_t usQueueId, uint16_t usSessionId, uint32_t uiTransNo, uint16_t usMsgType,
                                 CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstContext);
uint32_t CFG_GetInnerMtnMsgContextBySenderInfo(uint32_t uiSender, uint32_t uiTransNo, uint16_t usQueueId,
                                               CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetFirstMsgContextFromQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstContext);

// The request that a message belongs to, by session and transaction number (and type), in the
// wait queue or the application queue of the session's domain; also where it was found. Flag
// bit 0 brings back the flow log that was active when the request was queued.
uint32_t CFG_GetMsgContextAll(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId, uint32_t *puiLrID,
                              uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext);
uint32_t CFG_GetMsgContextAllByType(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                                    uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext);
uint32_t CFG_GetAppMsgContextAll(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                                 uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext);
// For other components: the same, and the context's flow log may be taken up again.
uint32_t CFG_GetAppMsgContextAllExt(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                                    uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext,
                                    uint32_t uiFlags);
inline constexpr uint32_t CFG_CONTEXT_RECOVER_FLOWLOG = 1;

// In the application queue of the session's domain, or of a domain that is known; null if none.
CFG_WAIT_MSG_BUF *CFG_GetAppMsgContext(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal);
CFG_WAIT_MSG_BUF *CFG_GetAppMsgContextDetached(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiLrID,
                                               uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Another request of the same session, type and class that waits already.
uint32_t CFG_GetAppMsgContextByClassId(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                                       CFG_WAIT_MSG_BUF **ppstContext);

bool CFG_IsMsgContextInQueue(const CFG_MSG_QUEUE *pstQueue, const CFG_WAIT_MSG_BUF *pstContext,
                             CFG_LOCAL_DATA *pstLocal);
bool CFG_IsEditPipeMsgContext(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckValidQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal);

// Done with a request: the context leaves its queue and everything it owns is freed, together
// with its backup transaction and its pinned peer. CFG_ERR_PARA_INVALID when it is elsewhere.
uint32_t CFG_DeleteMsgFromQueueByContext(uint16_t usQueueId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteMsgFromQueue(uint16_t usQueueId, uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteMsgFromAppQueue(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                   CFG_WAIT_MSG_BUF *pstContext);
uint32_t CFG_DeleteMsgFromWaitQueue(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal,
                                    CFG_WAIT_MSG_BUF *pstContext);
uint32_t CFG_DeleteOrignMsgFromWaitQueue(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// The two ways in which a context ends: still in its queue, or already out of it.
uint32_t CFG_DestoryMsgContext(CFG_MSG_QUEUE *pstQueue, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsgContextDestory(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// Takes the head out and hands over its message as a platform message; null and CFG_OK for an
// empty queue. When the message cannot be copied the context stays where it is.
uint32_t CFG_GetMsgFromQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg);

// To another queue with a new wait, and a new wait where it is.
uint32_t CFG_MoveMsgContext(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiMs, uint16_t usFrom, uint16_t usTo,
                            CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AdjustMsgTimeout(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiMs, CFG_LOCAL_DATA *pstLocal);

// The flow log goes to sleep with a request and wakes up with it.
uint32_t CFG_FlowLog_SaveLocalToMsgContext(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FlowLog_RecoverLocalFromMsgContext(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

/*
 * Keeps the table of numbered queues that hangs on the local data, and finds the number that a
 * domain uses for one kind of waiting. A queue's number is its index in the table, so
 * CFG_InitQueueList has to run before CFG_AllocQueue can hand one out. The lookups by domain or
 * session end in GetId, which reads a number from a control block and does not consult the table;
 * whether that number names a queue is settled later, in Entry. Tearing down empties the queues
 * first and frees the table last.
 */
#include "frame/queue/queue.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"

namespace
{

// One kind of queue: where the domain's control block keeps its number, and whose block it is.
struct Kind {
    // A pointer to member lets one GetId serve all kinds: pstVrCb->*pusId reads WaitQID for WAIT
    // and AppQID for APP.
    uint16_t CFG_VR_CTRL_CB::*pusId;
    CFG_VR_CTRL_CB *(*pfnDomain)(uint32_t, uint32_t, CFG_LOCAL_DATA *);
    const char *szItem;
    const char *szName; // in debug lines; null for none
};
// The lock queues and the edit pipeline get their block from CFG_GetVrCtrlCBByMode, the other
// kinds from CFG_GetLrCtrlCB. A new kind must name the function whose block really holds its
// number.
constexpr Kind SHARE = {&CFG_VR_CTRL_CB::MsgShQID, CFG_GetVrCtrlCBByMode, "GetVrCtrl", "share lock wait"};
constexpr Kind EXCLUDE = {&CFG_VR_CTRL_CB::MsgExQID, CFG_GetVrCtrlCBByMode, "GetVrCtrl", "exclusive lock wait"};
constexpr Kind WAIT = {&CFG_VR_CTRL_CB::WaitQID, CFG_GetLrCtrlCB, "GetLrCtrl", "wait"};
constexpr Kind APP = {&CFG_VR_CTRL_CB::AppQID, CFG_GetLrCtrlCB, "GetLrCtrl", "app"};
constexpr Kind COMMIT = {&CFG_VR_CTRL_CB::CmtQID, CFG_GetLrCtrlCB, "GetLrCtrl", "commit wait"};
constexpr Kind SESSION_EXCLUDE = {&CFG_VR_CTRL_CB::SsnExQID, CFG_GetLrCtrlCB, "GetLrCtrl", "session exclude"};
constexpr Kind EDIT_PIPE = {&CFG_VR_CTRL_CB::EditQID, CFG_GetVrCtrlCBByMode, "GetVrCtrl", nullptr};
constexpr Kind EDIT_TEMPLATE = {&CFG_VR_CTRL_CB::TmpltQID, CFG_GetLrCtrlCB, "GetLrCtrlCB", "session tmplt"};

// When the domain has no control block the result is still written, as CFG_QUEUE_NONE, before the
// error is returned. A caller that ignores the error is then left with a number that names no
// queue.
uint32_t GetId(const Kind &stKind, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    if (!pusQueueId)
        return Fail(CFG_ERR_PARA_NULLPTR, stKind.szItem);
    const CFG_VR_CTRL_CB *pstVrCb = stKind.pfnDomain(uiLrID, uiVrID, pstLocal);
    *pusQueueId = pstVrCb ? pstVrCb->*stKind.pusId : CFG_QUEUE_NONE;
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, stKind.szItem);
    if (stKind.szName)
        CFG_DEBUG("Get %s queue id, queueID = 0x%x, LrID = 0x%x, VrID =  0x%x\r\n", stKind.szName, *pusQueueId, uiLrID,
                  uiVrID);
    return CFG_OK;
}

// Goes from session to domain and from domain to queue number. If the first step fails,
// *pusQueueId is not written at all, so callers that look at it afterwards should set it to
// CFG_QUEUE_NONE beforehand.
uint32_t GetIdBySession(const Kind &stKind, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId,
                        const char *szNoDomain, const char *szNoQueue)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, szNoDomain);
    if (uint32_t uiRet = GetId(stKind, uiLrID, uiVrID, pstLocal, pusQueueId))
        return Fail(uiRet, szNoQueue);
    return CFG_OK;
}

// Null when there is no table or the number lies beyond it. With 180 queues, 179 is the last
// number with an entry and 180 gives null, which is also what ends the loops that count upwards.
// pstLocal itself must not be null.
CFG_MSG_QUEUE *Entry(const CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId)
{
    return pstLocal->pstWaitQueue && usQueueId < pstLocal->QueueNum ? &pstLocal->pstWaitQueue[usQueueId] : nullptr;
}

} // namespace

uint32_t CFG_InitQueueList(CFG_LOCAL_DATA *pstLocal, uint16_t usNum)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitQueueList");
    // Cleared first, so that both a count of 0 and a failed allocation leave a consistent state
    // without a table. An earlier table is not freed here; CFG_DestoryQueueList does that.
    pstLocal->pstWaitQueue = nullptr;
    pstLocal->QueueNum = 0;
    if (usNum == 0)
        return CFG_OK;
    CFG_MSG_QUEUE *pstQueues = NewBlock<CFG_MSG_QUEUE>(pstLocal, usNum);
    if (!pstQueues)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstWaitQueue");
    for (uint16_t usId = 0; usId < usNum; ++usId) {
        pstQueues[usId].usQueueID = usId;
        pstQueues[usId].usIsFree = 1;
        PLT_ListInit(&pstQueues[usId].stMsgList);
    }
    // Set only when each entry has its number, its free mark and an empty list, so Entry cannot
    // return a half-built queue.
    pstLocal->pstWaitQueue = pstQueues;
    pstLocal->QueueNum = usNum;
    return CFG_OK;
}

uint32_t CFG_DestoryQueueList(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DestoryQueueList");
    // CFG_DestoryQueue finds its entry through the table, so the queues are emptied while pointer
    // and count still stand. After a first call Entry returns null at once and the loop does
    // nothing.
    for (uint16_t usId = 0; Entry(pstLocal, usId); ++usId)
        CFG_DestoryQueue(pstLocal, usId);
    FreeBlock(pstLocal->pstWaitQueue);
    pstLocal->pstWaitQueue = nullptr;
    pstLocal->QueueNum = 0;
    return CFG_OK;
}

uint32_t CFG_AllocQueue(CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    if (!pusQueueId)
        return Fail(CFG_ERR_PARA_NULLPTR, "CFG_AllocQueue");
    // The lowest free number wins: with 0 and 1 in use and 2 free, the caller gets 2. If none is
    // free, *pusQueueId keeps its old value.
    for (uint16_t usId = 0; CFG_MSG_QUEUE *pstQueue = Entry(pstLocal, usId); ++usId) {
        if (!pstQueue->usIsFree)
            continue;
        pstQueue->usIsFree = 0;
        *pusQueueId = usId;
        return CFG_OK;
    }
    return Fail(CFG_ERR_ALLOC_QUEUE_FAILED, "CFG_AllocQueue");
}

uint32_t CFG_DestoryQueue(CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId)
{
    CFG_MSG_QUEUE *pstQueue = Entry(pstLocal, usQueueId);
    if (!pstQueue)
        return CFG_OK;
    if (!pstQueue->usIsFree) {
        // Deleting a context takes it off the list, so the head is fetched anew each time. When a
        // deletion fails the same head would come back for ever, hence the break.
        while (auto *pstContext = ListHead<CFG_WAIT_MSG_BUF>(pstQueue->stMsgList))
            if (CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal) != CFG_OK)
                break;
        pstQueue->usIsFree = 1;
    }
    PLT_ListInit(&pstQueue->stMsgList);
    return CFG_OK;
}

// Marks a queue whose number the caller already knows as in use, so that CFG_AllocQueue will not
// give it to someone else. The list is left as it is, with whatever waits in it.
void CFG_ReinitQueueOnPromPrimary(CFG_LOCAL_DATA *pstLocal, uint16_t usQueueId)
{
    if (CFG_MSG_QUEUE *pstQueue = Entry(pstLocal, usQueueId))
        pstQueue->usIsFree = 0;
}

bool CFG_IsNullQueue(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_MSG_QUEUE *pstQueue = Entry(pstLocal, usQueueId);
    return !pstQueue || pstQueue->usIsFree || pstQueue->stMsgList.uiCount == 0;
}

uint32_t CFG_GetShareQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetId(SHARE, uiLrID, uiVrID, pstLocal, pusQueueId);
}

uint32_t CFG_GetExcludeQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetId(EXCLUDE, uiLrID, uiVrID, pstLocal, pusQueueId);
}

uint32_t CFG_GetWaitQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetId(WAIT, uiLrID, uiVrID, pstLocal, pusQueueId);
}

uint32_t CFG_GetAppQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetId(APP, uiLrID, uiVrID, pstLocal, pusQueueId);
}

uint32_t CFG_GetCommitWaitQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetId(COMMIT, uiLrID, uiVrID, pstLocal, pusQueueId);
}

uint32_t CFG_GetSsnExcludeQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetId(SESSION_EXCLUDE, uiLrID, uiVrID, pstLocal, pusQueueId);
}

uint32_t CFG_GetEditPipeQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetId(EDIT_PIPE, uiLrID, uiVrID, pstLocal, pusQueueId);
}

uint32_t CFG_GetEditTmpltQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetId(EDIT_TEMPLATE, uiLrID, uiVrID, pstLocal, pusQueueId);
}

uint32_t CFG_GetWaitQueueIDByMsg(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetIdBySession(WAIT, usSessionId, pstLocal, pusQueueId, "GetDomainID", "GetWaitQueueID");
}

uint32_t CFG_GetAppQueueIDByMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetIdBySession(APP, CMF_GetSessionID(pstMsg), pstLocal, pusQueueId, "GetDomainID", "GetAppQueue");
}

uint32_t CFG_GetExcludeQueueIDByMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    return GetIdBySession(EXCLUDE, CMF_GetSessionID(pstMsg), pstLocal, pusQueueId, "GetAppQueue", "GetAppQueue");
}

// The message must be present but nothing is read from it: the number comes from the component's
// own uiLrID with uiVrID 0, so it does not depend on the message's session.
uint32_t CFG_GetCommitQueueIDByMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    if (!pstMsg || !pstLocal || !pusQueueId)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCommit");
    if (uint32_t uiRet = GetId(COMMIT, pstLocal->uiLrID, 0, pstLocal, pusQueueId))
        return Fail(uiRet, "GetCommit");
    return CFG_OK;
}

#include "platform/messaging/message_queue.h"

#include <cstdlib>

#include "platform/messaging/message_block.h"
#include "platform/result.h"

namespace
{

struct Item {
    DLL_NODE link; // first: the list hands out its address
    DMS_MSG *msg;
};

// The links are the first fields, so a node's address is its owner's.
CFG_CO_MSG_QUEUE *QueueAt(DLL_NODE *node)
{
    return reinterpret_cast<CFG_CO_MSG_QUEUE *>(node);
}
Item *ItemAt(DLL_NODE *node)
{
    return reinterpret_cast<Item *>(node);
}
static_assert(offsetof(CFG_CO_MSG_QUEUE, stLink) == 0 && offsetof(Item, link) == 0);

template <class T> T *NewBlock()
{
    return PLT_MustFail(PLT_FAIL_ALLOC) ? nullptr : static_cast<T *>(calloc(1, sizeof(T)));
}

CFG_CO_MSG_QUEUE *FindQueue(const CFG_MSG_POOL &pool, uint32_t peer, uint16_t session)
{
    for (DLL_NODE *node = PLT_ListFirst(&pool.stQueues); node; node = PLT_ListNext(&pool.stQueues, node))
        if (QueueAt(node)->uiPeerCid == peer && QueueAt(node)->usSessionId == session)
            return QueueAt(node);
    return nullptr;
}

CFG_CO_MSG_QUEUE *AddQueue(CFG_MSG_POOL &pool, uint32_t peer, uint16_t session)
{
    auto *queue = NewBlock<CFG_CO_MSG_QUEUE>();
    if (!queue)
        return nullptr;
    queue->uiPeerCid = peer;
    queue->usSessionId = session;
    PLT_ListInit(&queue->stMsgs);
    PLT_ListAddTail(&pool.stQueues, &queue->stLink);
    return queue;
}

} // namespace

uint32_t CFG_MsgPool_Construct(CFG_MSG_POOL *pstPool, CFG_LOCAL_DATA *)
{
    if (!pstPool)
        return PLT_ERR_NULL;
    PLT_ListInit(&pstPool->stQueues);
    return PLT_OK;
}

void CFG_MsgPool_Destruct(CFG_MSG_POOL *pstPool, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPool)
        return;
    while (DLL_NODE *node = PLT_ListFirst(&pstPool->stQueues)) {
        PLT_ListRemove(&pstPool->stQueues, node);
        CFG_MsgQueue_Destruct(QueueAt(node), pstLocal);
    }
}

uint32_t CFG_MsgPool_PushMsg(CFG_MSG_POOL *pstPool, uint32_t uiPeerCid, uint16_t usSessionId, DMS_MSG *pstMsg,
                             CFG_LOCAL_DATA *)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    if (!pstPool) {
        DMS_MsgFree(pstMsg);
        return PLT_ERR_NULL;
    }
    auto *item = NewBlock<Item>();
    CFG_CO_MSG_QUEUE *queue = FindQueue(*pstPool, uiPeerCid, usSessionId);
    if (item && !queue)
        queue = AddQueue(*pstPool, uiPeerCid, usSessionId);
    if (!item || !queue) {
        free(item);
        DMS_MsgFree(pstMsg);
        return PLT_ERR_MEMORY;
    }
    item->msg = pstMsg;
    PLT_ListAddTail(&queue->stMsgs, &item->link);
    return PLT_OK;
}

uint32_t CFG_MsgQueue_PopFront(CFG_CO_MSG_QUEUE *pstQueue, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *)
{
    if (!pstQueue || !ppstMsg)
        return PLT_ERR_NULL;
    *ppstMsg = nullptr;
    if (DLL_NODE *node = PLT_ListFirst(&pstQueue->stMsgs)) {
        PLT_ListRemove(&pstQueue->stMsgs, node);
        *ppstMsg = ItemAt(node)->msg;
        free(node);
    }
    return PLT_OK;
}

uint32_t CFG_MsgQueue_IsNull(const CFG_CO_MSG_QUEUE *pstQueue)
{
    return !pstQueue || !PLT_ListFirst(&pstQueue->stMsgs);
}

void CFG_MsgQueue_Destruct(CFG_CO_MSG_QUEUE *pstQueue, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQueue)
        return;
    for (;;) {
        DMS_MSG *msg = nullptr;
        CFG_MsgQueue_PopFront(pstQueue, &msg, pstLocal);
        if (!msg)
            break;
        DMS_MsgFree(msg);
    }
    free(pstQueue);
}

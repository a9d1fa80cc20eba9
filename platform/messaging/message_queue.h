// Messages that wait for a connection: a pool of queues, one for each peer and session.
// The component walks and unlinks the queues itself.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/system/system.h"

extern "C" {

struct CFG_CO_MSG_QUEUE {
    DLL_NODE stLink; // in the pool
    uint32_t uiPeerCid;
    uint16_t usSessionId /* 65535 none */, usRes;
    DLL_LIST stMsgs;
};
struct CFG_MSG_POOL {
    DLL_LIST stQueues;
};

uint32_t CFG_MsgPool_Construct(CFG_MSG_POOL *pstPool, CFG_LOCAL_DATA *pstLocal);
void CFG_MsgPool_Destruct(CFG_MSG_POOL *pstPool, CFG_LOCAL_DATA *pstLocal); // frees all messages

// Puts a message at the end of the queue of this peer and session, which is made when it is
// missing. The message is taken in any case.
uint32_t CFG_MsgPool_PushMsg(CFG_MSG_POOL *pstPool, uint32_t uiPeerCid, uint16_t usSessionId, DMS_MSG *pstMsg,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsgQueue_PopFront(CFG_CO_MSG_QUEUE *pstQueue, DMS_MSG **ppstMsg,
                               CFG_LOCAL_DATA *pstLocal);       // the oldest, or null
uint32_t CFG_MsgQueue_IsNull(const CFG_CO_MSG_QUEUE *pstQueue); // 1: empty
void CFG_MsgQueue_Destruct(CFG_CO_MSG_QUEUE *pstQueue,
                           CFG_LOCAL_DATA *pstLocal); // of an unlinked queue, with its messages

} // extern "C"

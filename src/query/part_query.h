// A query whose answer comes in parts. It waits in the application queue of its session's
// domain; each answer but the last carries the number under which the next part is asked for.
#pragma once
#include "frame/queue/message_context.h"

// Whether a waiting request is an application's query of the class.
bool IsQueryOf(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiClassId);

struct PartQuery {
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr; // null: not found, or ended

    uint32_t FindQueue(CFG_LOCAL_DATA *pstLocal); // of the domain

    // The first request is queued with a new number; a later one finds its query again.
    uint32_t Begin(DMS_MSG *pstReq, uint32_t uiWaitMs, CFG_LOCAL_DATA *pstLocal);
    uint32_t Continue(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
    static bool IsFirst(const DMS_MSG *pstReq) { return CMF_GetOptionSize(pstReq) == 0; }

    uint32_t Number() const { return pstContext->uiTransNo; }
    uint32_t End(CFG_LOCAL_DATA *pstLocal); // harmless without a context
};

// What the handle of a backup event keeps of the request that waits for it. Never a pointer: the
// standby may take longer than the request lives.
#pragma once
#include "cfg.h"

struct CFG_REQUEST_KEY {
    uint16_t usQueueId;
    uint16_t usSessionId;
    uint32_t uiTransNo;
};

CFG_REQUEST_KEY RequestKey(const CFG_WAIT_MSG_BUF &stRequest);

// Null when the request has gone. The second form is for a handle that is nothing but the key.
CFG_WAIT_MSG_BUF *FindWaitingRequest(CFG_REQUEST_KEY stKey, CFG_LOCAL_DATA *pstLocal);
CFG_WAIT_MSG_BUF *FindWaitingRequest(void *pvHandle, CFG_LOCAL_DATA *pstLocal);

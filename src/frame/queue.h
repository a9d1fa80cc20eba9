// Wait queues: one table of numbered queues for the whole component, of which every domain
// owns a few, one for each kind of waiting.
#pragma once
#include "cfg.h"

struct CFG_MSG_QUEUE {
    uint16_t usQueueID; // its own index in the table
    uint16_t usIsFree;  // 1 free, 0 in use
    DLL_LIST stMsgList; // CFG_WAIT_MSG_BUF, in the order in which they run
};
inline constexpr uint16_t CFG_QUEUE_NUM = 180;

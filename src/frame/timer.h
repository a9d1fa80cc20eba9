// Timers of the component: an owner keeps a handle and a parameter block, the layer keeps a
// registry of the blocks that run, and an expiry finds its handler by the block's event.
//
// A parameter block must stay where it is, and alive, from start to stop.
#pragma once
#include "cfg.h"

// What a timer carries back to its handler.
struct CFG_TIMER_PARA {
    uint32_t uiEvt;        // CFG_TIMER_EVT: selects the handler
    uint64_t ullOwner;     // a pointer or a value for the handler; may be 0
    uint32_t uiTimeoutLen; // milliseconds, written at every start
    uint32_t uiTimerName;  // name of this start, written at every start
};
static_assert(offsetof(CFG_TIMER_PARA, ullOwner) == 8 && sizeof(CFG_TIMER_PARA) == 24);

// A timer inside its owner. hTimer is nonzero while it runs.
struct CFG_TIMER {
    uint64_t hTimer;
    CFG_TIMER_PARA stPara;
};

// A timer that carries its own period, for CFG_StartTimer, CFG_StopTimer and CFG_ReStartTimer.
struct CFG_BASE_TIMER {
    CFG_TIMER_PARA stPara;
    uint64_t hTimer;
    uint32_t uiPeriod; // milliseconds
    uint32_t uiSpare;
    uint32_t uiLoop; // 1 repeats until it is stopped, 0 fires once
};

struct CFG_TIMER_REG_NODE {
    DLL_NODE stNode;
    CFG_TIMER_PARA *pstPara;
};

// What diagnostics and alarms keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_DEBUG_LOCAL {
    uint32_t uiSpare;
};

// What virtual systems keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_VS_LOCAL {
    // Written by life_cycle.
    uint32_t uiDettachedVsNum; // with a configuration of their own

    // Written by system_start.
    SLL_LIST stBuildrunList; // CFG_VS_BUILDRUN_NODE, in the order of their restore
};

// What high availability and consistency keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_HA_LOCAL {
    uint32_t uiSpare;
};

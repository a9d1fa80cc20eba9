// What dynamic-data distribution keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_RDM_LOCAL {
    uint32_t uiSpare;
};

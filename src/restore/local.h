// What start-up restore keep for the whole component: a member of its local data.
#pragma once
#include "cfg.h"

struct CFG_RESTORE_LOCAL {
    uint32_t uiSpare;
};
